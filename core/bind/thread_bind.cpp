/*
 * Runs script methods on native threads and gives scripts a lock and a semaphore to coordinate
 * them. `start` packs the call into a `Run`, `_start_func` carries it out on the new thread and
 * stores the result, and `wait_to_finish` joins the thread before handing that result out. For
 * locks and semaphores the main thread doesn't block but waits on a condition through
 * `MainThread::wait_until`, which is why `unlock` and `post` wake it.
 */
#include "core/bind/thread_bind.h"

#include "core/base/main_thread.h"
#include "core/engine/os.h"
#include "core/object/class_db.h"
#include "core/object/held_messages.h"
#include "core/object/shared_lists_lock.h"

// What the new thread is to do. It owns this.
struct _Thread::Run {
	Ref<_Thread> thread;
	Variant target;
	StringName method;
	Variant userdata;
};

std::atomic<int> _Thread::run_count = 0;

// The run holds a reference to this object, so `active` is still set here when the method has
// ended but nobody called `wait_to_finish`.
_Thread::~_Thread() { FAIL_IF(active, "Reference to a Thread object was lost while the thread is still running..."); }

Error _Thread::start(Object *p_instance, const StringName &p_method, const Variant &p_userdata, Priority p_priority) {
	FAIL_IF_V(active, ERR_ALREADY_IN_USE, "Thread already started.");
	FAIL_IF_V(!p_instance, ERR_INVALID_PARAMETER);
	FAIL_IF_V(p_method == StringName(), ERR_INVALID_PARAMETER);
	// Accepts 0 to 2; `PRIORITY_MAX` itself is refused. All checks come before the first change,
	// so a refused start leaves the object as it was.
	FAIL_INDEX_V(p_priority, PRIORITY_MAX, ERR_INVALID_PARAMETER);

	result = Variant();
	active = true;
	Run *run = memnew(Run);
	*run = { Ref<_Thread>(this), p_instance, p_method, p_userdata };
	// Counted before the thread starts: it may finish before `start` returns, and would then take
	// the count from 0 to -1.
	++run_count;
	SharedListsLock::expect_threads();
	native_thread.start(&_Thread::_start_func, run, { p_priority });
	return OK;
}

void _Thread::_start_func(void *p_run) {
	Run *run = static_cast<Run *>(p_run);
	Thread::set_name(run->method);

	const Variant *argument = &run->userdata;
	Variant::CallError error;
	// The method is always called with one argument, an empty Variant if the script gave none, so
	// it must accept one.
	run->thread->result = run->target.call(run->method, &argument, 1, error);
	if (error.error != Variant::CallError::CALL_OK) {
		String reason;
		switch (error.error) {
			case Variant::CallError::CALL_ERROR_INVALID_METHOD: reason = "Method Not Found"; break;
			case Variant::CallError::CALL_ERROR_INVALID_ARGUMENT: reason = "Invalid Argument #" + itos(error.argument); break;
			case Variant::CallError::CALL_ERROR_TOO_MANY_ARGUMENTS: reason = "Too Many Arguments"; break;
			case Variant::CallError::CALL_ERROR_TOO_FEW_ARGUMENTS: reason = "Too Few Arguments"; break;
			case Variant::CallError::CALL_ERROR_INSTANCE_IS_NULL: reason = "The instance is gone"; break;
			default: break;
		}
		PRINT_ERROR("Could not call function '" + String(run->method) + "' to start thread " + itos(Thread::get_caller_id()) + ": " +
				reason + ".");
	}
	// May drop the last reference to the thread object, so only the static count is touched
	// afterwards. Lowering it last means that a count of 0 finds every run's references released.
	memdelete(run);
	--run_count;
}

bool _Thread::wait_for_all(uint64_t p_msec) {
	const uint64_t end = OS::get_singleton()->get_ticks_msec() + p_msec;
	MainThread::wait_until([=] { return run_count == 0 || OS::get_singleton()->get_ticks_msec() >= end; });
	// Read again because the wait also ends at the deadline: started at tick 5000 with 200, it
	// gives up at 5200.
	return run_count == 0;
}

String _Thread::get_id() const { return itos(native_thread.get_id()); }

Variant _Thread::wait_to_finish() {
	FAIL_IF_V(!active, Variant(), "Thread must be active to wait for its completion.");
	native_thread.wait_to_finish();
	// Cleared only after the join, since `start` may reset `result` once this is false. A second
	// call without a new start fails and returns an empty Variant.
	active = false;
	return result;
}

void _Thread::_bind_methods() {
	ClassDB::bind_method({ "start", "instance", "method", "userdata", "priority" }, &_Thread::start, Variant(), PRIORITY_NORMAL);
	ClassDB::bind_method({ "get_id" }, &_Thread::get_id);
	ClassDB::bind_method({ "is_active" }, &_Thread::is_active);
	ClassDB::bind_method({ "wait_to_finish" }, &_Thread::wait_to_finish);

	BIND_ENUM_CONSTANT(PRIORITY_LOW);
	BIND_ENUM_CONSTANT(PRIORITY_NORMAL);
	BIND_ENUM_CONSTANT(PRIORITY_HIGH);
}

void _Mutex::_bind_methods() {
	ClassDB::bind_method({ "lock" }, &_Mutex::lock);
	ClassDB::bind_method({ "try_lock" }, &_Mutex::try_lock);
	ClassDB::bind_method({ "unlock" }, &_Mutex::unlock);
}

void _Mutex::lock() {
	if (Thread::is_main_thread()) {
		// The condition takes the lock itself, so the main thread owns the mutex when the wait
		// ends.
		MainThread::wait_until([this] { return mutex.try_lock(); });
	} else {
		mutex.lock();
	}
}

void _Mutex::unlock() {
	mutex.unlock();
	// Must follow the unlock: woken earlier, the main thread could find the mutex still taken and
	// go back to waiting.
	MainThread::wake();
}

Error _Semaphore::wait() {
	if (Thread::is_main_thread()) {
		// A successful `try_wait` uses up one post, just as the blocking `wait` does.
		MainThread::wait_until([this] { return semaphore.try_wait(); });
	} else {
		// Done before blocking, because this thread can't hand over anything while it sleeps.
		HeldMessages::hand_over();
		semaphore.wait();
	}
	return OK;
}

Error _Semaphore::post() {
	semaphore.post();
	MainThread::wake();
	return OK;
}

void _Semaphore::_bind_methods() {
	ClassDB::bind_method({ "wait" }, &_Semaphore::wait);
	ClassDB::bind_method({ "post" }, &_Semaphore::post);
}
