/*
 * Tests that an object can be freed on one thread while another is using it, or while calls to it
 * still wait in the message queue. If nobody is inside the object it dies at once; otherwise it
 * lives on until a later flush of the queue. The tests therefore look objects up by id after
 * freeing them and count the deaths, instead of touching them.
 */
#include "core/base/semaphore.h"
#include "core/containers/local_vector.h"
#include "core/object/class_db.h"
#include "core/object/message_queue.h"
#include "core/object/object_freeing.h"

#include <functional>
#include <gtest/gtest.h>
#include <memory>
#include <thread>

namespace {

// Has a part that dies with it.
class Machine : public Object {
	OBJECT_CLASS(Machine, Object);

protected:
	static void _bind_methods() {
		ClassDB::bind_method({ "run" }, &Machine::run);
		BIND_SIGNAL(MethodInfo("rung"));
	}
	// Counts each death and takes the part along, so a whole with one part adds 2.
	void _notification(int p_what) {
		if (p_what == NOTIFICATION_PREDELETE) {
			++told;
			memdelete(part);
		}
	}

public:
	static inline int told = 0;
	Machine *part = nullptr;
	std::function<void()> work;

	void run() { work(); }
};

class FreeingFromThreads : public testing::Test {
protected:
	MessageQueue queue{ 1 << 16 };
	Machine *machine = memnew(Machine);
	const ObjectID id = machine->get_instance_id();
	const ObjectFreeing::ListDependents list_of_nodes = ObjectFreeing::list_dependents;

	FreeingFromThreads() {
		SharedListsLock::expect_threads();
		Machine::told = 0;
		// Tells the freeing code that the part dies with its whole, so that somebody busy in the
		// part holds back both. The former function is put back by the destructor.
		ObjectFreeing::list_dependents = [](const Object *p_object, LocalVector<Object *> &r_dependents) {
			if (Machine *part = static_cast<const Machine *>(p_object)->part) {
				r_dependents.push_back(part);
			}
			return true;
		};
	}
	~FreeingFromThreads() override { ObjectFreeing::list_dependents = list_of_nodes; }

	// Joins the thread, so the request to free has been made on return. The object itself may
	// still be alive.
	void free_elsewhere() {
		std::thread([&] { memdelete(machine); }).join();
	}
};

} // namespace

TEST_F(FreeingFromThreads, DropsWhatWaitsForTheObject) {
	machine->work = [] { FAIL(); };
	machine->call_deferred("run");
	free_elsewhere();
	EXPECT_EQ(ObjectDB::get_instance(id), nullptr);
	queue.flush();
}

// The main thread has a part by its id, and may go from there to the whole.
TEST_F(FreeingFromThreads, WaitsForTheMainThread) {
	machine->part = memnew(Machine);
	const ObjectID part_id = machine->part->get_instance_id();
	Machine *bell = memnew(Machine);
	bell->connect("rung", machine->part, "run");
	// The first round's request is still waiting when the second makes another for the same
	// object. The flush after the loop must carry them out once: 2 deaths, the whole and its part.
	for (const bool is_signal : { false, true }) {
		bool is_alive = false;
		machine->part->work = [&] {
			free_elsewhere();
			is_alive = ObjectDB::get_instance(id) && ObjectDB::get_instance(part_id);
		};
		if (is_signal) {
			bell->emit_signal("rung");
		} else {
			machine->part->call_deferred("run");
			queue.flush();
		}
		EXPECT_TRUE(is_alive);
		EXPECT_EQ(Machine::told, 0);
	}
	queue.flush();
	EXPECT_EQ(Machine::told, 2);
	EXPECT_EQ(ObjectDB::get_instance(id), nullptr);
	EXPECT_EQ(ObjectDB::get_instance(part_id), nullptr);
	memdelete(bell);
}

TEST_F(FreeingFromThreads, SignalsOfThreadsMayMeetTheEndOfTheirTargets) {
	memdelete(machine);
	Machine *bell = memnew(Machine);
	std::atomic<bool> is_over = false;
	std::thread other([&] {
		while (!is_over) {
			bell->emit_signal("rung");
		}
	});
	for (int i = 0; i < 300; ++i) {
		Machine *ear = memnew(Machine);
		// The closure owns the number, which goes when the ear does. A signal that arrived after
		// the end would read freed memory.
		ear->work = [text = std::make_shared<int>(1)] { EXPECT_EQ(*text, 1); };
		bell->connect("rung", ear, "run");
		std::this_thread::yield();
		memdelete(ear);
		queue.flush();
	}
	// The thread uses the bell until it is joined, so the bell is freed after that.
	is_over = true;
	other.join();
	queue.flush();
	memdelete(bell);
}

TEST_F(FreeingFromThreads, TheMainThreadWaitsForOthers) {
	Semaphore begun, end;
	machine->work = [&] {
		begun.post();
		end.wait();
	};
	std::thread other([&] { machine->call("run"); });
	// From here on the other thread is surely inside run(). Freeing the machine must then wait,
	// and a flush doesn't end it until that call has returned.
	begun.wait();
	memdelete(machine);
	queue.flush();
	EXPECT_EQ(ObjectDB::get_instance(id), machine);
	end.post();
	other.join();
	queue.flush();
	EXPECT_EQ(ObjectDB::get_instance(id), nullptr);
	EXPECT_EQ(Machine::told, 1);
}
