#include "core/base/thread.h"

#include "core/base/main_thread.h"
#include "core/script/script_language.h"

#include <atomic>
#include <chrono>
#include <mutex>
#include <unordered_set>

// FNV-1a of the serial number's four bytes, the lowest first.
static constexpr Thread::ID _hash_serial(uint32_t p_serial) {
	Thread::ID hash = 0xcbf29ce484222325;
	for (int i = 0; i < 4; ++i) {
		hash = (hash ^ (p_serial >> (i * 8) & 0xff)) * 0x100000001b3;
	}
	return hash;
}

// Ids are made from our own serial numbers instead of the system's thread ids: they are known before the thread runs.
static Thread::ID _next_id() {
	static std::atomic<uint32_t> last_serial = 0;
	return _hash_serial(last_serial.fetch_add(1, std::memory_order_relaxed) + 1);
}

const Thread::ID Thread::UNASSIGNED_ID = _hash_serial(0);

static thread_local Thread::ID caller_id = _hash_serial(0);

constinit thread_local bool Thread::on_main_thread = false;

// Asks for the thread so that it happens at run time: clang works out a plain assignment while compiling, for every thread.
static bool _mark(bool &r_flag) {
	r_flag = std::this_thread::get_id() != std::thread::id();
	return r_flag;
}
const bool Thread::is_main_thread_marked = _mark(on_main_thread);

Error (*Thread::set_name_func)(const String &p_name) = nullptr;
void (*Thread::set_priority_func)(int p_priority) = nullptr;
void (*Thread::init_func)() = nullptr;
void (*Thread::term_func)() = nullptr;

void Thread::_set_platform_funcs(Error (*p_set_name)(const String &), void (*p_set_priority)(int), void (*p_init)(), void (*p_term)()) {
	set_name_func = p_set_name;
	set_priority_func = p_set_priority;
	init_func = p_init;
	term_func = p_term;
}

// The ids of the threads that have not ended yet.
static std::mutex running_mutex;
static std::unordered_set<Thread::ID> running;

static bool _is_running(Thread::ID p_id) {
	const std::lock_guard lock(running_mutex);
	return running.count(p_id) != 0;
}

void Thread::_run(ID p_id, const Settings &p_settings, Callback p_callback, void *p_userdata) {
	caller_id = p_id;
	if (set_priority_func) {
		set_priority_func(p_settings.priority);
	}
	if (init_func) {
		init_func();
	}
	ScriptServer::thread_enter();
	p_callback(p_userdata);
	ScriptServer::thread_exit();
	if (term_func) {
		term_func();
	}
	{
		const std::lock_guard lock(running_mutex);
		running.erase(p_id);
	}
	MainThread::wake();
}

void Thread::start(Callback p_callback, void *p_userdata, const Settings &p_settings) {
	if (is_started()) {
		PRINT_WARNING("A Thread object has been re-started without wait_to_finish() having been called on it. "
					  "Please do so to ensure correct cleanup of the thread.");
		thread.detach();
	}
	id = _next_id();
	{
		const std::lock_guard lock(running_mutex);
		running.insert(id);
	}
	thread = std::thread(&Thread::_run, id, p_settings, p_callback, p_userdata);
}

// In microseconds; 0 while the main thread runs.
static std::atomic<uint64_t> main_thread_waits_since = 0;
// What the main thread does for others while it waits may wait as well.
static int main_thread_waits = 0;

static uint64_t _get_usec() {
	return uint64_t(std::chrono::duration_cast<std::chrono::microseconds>(std::chrono::steady_clock::now().time_since_epoch()).count());
}

Thread::MainThreadWait::MainThreadWait() {
	if (on_main_thread) {
		if (main_thread_waits++ == 0) {
			main_thread_waits_since = _get_usec();
		}
	}
}

Thread::MainThreadWait::~MainThreadWait() {
	if (on_main_thread) {
		if (--main_thread_waits == 0) {
			main_thread_waits_since = 0;
		}
	}
}

uint64_t Thread::get_main_thread_wait_usec() {
	const uint64_t since = main_thread_waits_since;
	return since ? _get_usec() - since : 0;
}

void Thread::wait_to_finish() {
	if (!is_started()) {
		return;
	}
	FAIL_IF(id == get_caller_id(), "A Thread can't wait for itself to finish.");
	if (on_main_thread) {
		MainThread::wait_until([this] { return !_is_running(id); });
	}
	thread.join();
	thread = std::thread();
	id = UNASSIGNED_ID;
}

Thread::ID Thread::get_caller_id() {
	if (unlikely(caller_id == UNASSIGNED_ID)) {
		caller_id = _next_id();
	}
	return caller_id;
}

Error Thread::set_name(const String &p_name) { return set_name_func ? set_name_func(p_name) : ERR_UNAVAILABLE; }

Thread::~Thread() {
	if (is_started()) {
		PRINT_WARNING("A Thread object has been destroyed without wait_to_finish() having been called on it. "
					  "Please do so to ensure correct cleanup of the thread.");
		thread.detach();
	}
}
