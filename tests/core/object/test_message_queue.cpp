/*
 * Sends calls, notifications and property changes to a Clerk through a message queue and compares
 * what it wrote down after a flush. Each test of the queue makes its own one first, and the
 * deferred calls of the objects then land in it. The later tests push from other threads while the
 * main thread waits, flushes or is inside a delivered call. There the danger is two threads that
 * wait for each other, or messages that are lost or change their order.
 */
#include "core/base/thread.h"
#include "core/object/class_db.h"
#include "core/object/held_messages.h"
#include "core/object/message_queue.h"
#include "core/object/queued_call.h"
#include "tests/reports.h"

#include <functional>
#include <gtest/gtest.h>
#include <thread>

namespace {

class Clerk : public Object {
	OBJECT_CLASS(Clerk, Object);

protected:
	static void _bind_methods() {
		ClassDB::bind_method({ "note", "text" }, &Clerk::note);
		ClassDB::bind_method({ "note_again" }, &Clerk::note_again);
		ClassDB::bind_method({ "set_text", "text" }, &Clerk::set_text);
		ClassDB::bind_method({ "get_text" }, &Clerk::get_text);
		ClassDB::bind_method({ "count" }, &Clerk::count);
		BIND_PROPERTY(PropertyInfo(Variant::STRING, "text"), "set_text", "get_text");
		BIND_SIGNAL(MethodInfo("written"));
	}
	// Leaves out the notifications of creation and deletion, so that only pushed numbers such as
	// 40 show up among the notes.
	void _notification(int p_what) {
		if (p_what > NOTIFICATION_PREDELETE) {
			notes += itos(p_what) + " ";
		}
	}

public:
	String notes;
	int counted = 0;

	void note(const String &p_text) { notes += p_text + " "; }
	// Pushes a message while the queue is being flushed, which has to land behind all that wait
	// already.
	void note_again() {
		notes += "again ";
		call_deferred("note", "later");
	}
	void set_text(const String &p_text) { notes += "text=" + p_text + " "; }
	String get_text() const { return String(); }
	std::function<void()> work;
	void count() {
		++counted;
		// The exchange empties work before it runs, so a later count() only counts and doesn't
		// start it again.
		if (const auto once = std::exchange(work, nullptr)) {
			once();
		}
	}
};

} // namespace

TEST(MessageQueue, DeliversInOrderAlsoWhatComesMeanwhile) {
	MessageQueue queue(1 << 16);
	Clerk *clerk = memnew(Clerk);
	Clerk *late = memnew(Clerk);
	// Its reference count shows whether the queue still holds the argument: 2 while the message
	// waits, 1 after the flush, although the target of that message is dead.
	Ref<WeakRef> argument;
	argument.instance();

	clerk->call_deferred("note_again");
	queue.push_notification(clerk, 40);
	clerk->set_deferred("text", "new");
	late->call_deferred("note", argument);
	clerk->call_deferred("note", "last");
	EXPECT_EQ(argument->get_reference_count(), 2);
	memdelete(late);
	EXPECT_EQ(clerk->notes, "");
	queue.flush();
	// The call with "later" was pushed during the flush, so it comes after "last" but still in the
	// same flush. Nothing is left of the message to the deleted Clerk.
	EXPECT_EQ(clerk->notes, "again 40 text=new last later ");
	EXPECT_EQ(argument->get_reference_count(), 1);
	EXPECT_GT(queue.get_peak_usage(), 0);

	const Reports reports;
	// A missing method is passed over silently when C++ code defers the call, but reported at the
	// flush when the deferring itself went through call().
	clerk->call_deferred("missing");
	queue.flush();
	EXPECT_TRUE(reports.empty());
	clerk->call("call_deferred", "missing");
	queue.flush();
	EXPECT_TRUE(reports.has("Error calling deferred method"));
	EXPECT_EQ(queue.push_notification(clerk, -1), ERR_INVALID_PARAMETER);
	memdelete(clerk);
}

TEST(QueuedCall, IsSentOnceUntilItIsMade) {
	QueuedCall call;
	int sent = 0;
	const auto send = [&] { return ++sent, OK; };
	// A send that fails doesn't count as sent, so the next ask tries again and the one after it
	// does nothing: sent is 1.
	call.ask([] { return ERR_OUT_OF_MEMORY; });
	call.ask(send);
	call.ask(send);
	EXPECT_EQ(sent, 1);
	call.end();
	// The main thread may make it before the one that asks has returned.
	call.ask([&] { return call.end(), send(); });
	// end() ran before the send above returned, and that still has to count. So this ask sends as
	// well, and sent goes from 2 to 3.
	call.ask(send);
	EXPECT_EQ(sent, 3);
}

TEST(MessageQueue, RefusesWhatHasNoRoom) {
	MessageQueue queue(1024);
	Clerk *clerk = memnew(Clerk);
	const Reports reports;
	int statistics = 0;
	PrintHandler counter;
	// Adds 1 for a printed text that begins with these words and 0 for others. The lambda captures
	// nothing, so the number reaches it through user_data.
	counter.callback = [](void *p_count, const String &p_text, bool) { *static_cast<int *>(p_count) += p_text.begins_with("TOTAL BYTES"); };
	counter.user_data = &statistics;
	add_print_handler(&counter);
	Vector<const Variant *> args;
	const Variant number = 1;
	args.resize(100);
	args.fill(&number);
	// Nor does another thread wait for room that can't come.
	std::thread([&] { EXPECT_EQ(queue.push_call(clerk->get_instance_id(), "count", args.ptrw(), args.size()), ERR_OUT_OF_MEMORY); }).join();
	int pushed = 0;
	// Pushes until the queue refuses. Those accepted before that are still delivered by the flush,
	// so counted has to equal pushed.
	while (queue.push_call(clerk, "count") == OK) {
		++pushed;
	}
	EXPECT_TRUE(reports.has("Message queue out of memory"));
	queue.flush();
	EXPECT_EQ(clerk->counted, pushed);
	// For both that were lost.
	EXPECT_EQ(statistics, 1);
	// The handler is a local variable and has to leave the list of handlers before the test
	// returns.
	remove_print_handler(&counter);
	// Still waits in the queue when its target is deleted and the queue itself goes, without
	// another flush.
	clerk->call_deferred("count");
	memdelete(clerk);
}

TEST(MessageQueue, NobodyWaitsForAMainThreadThatWaits) {
	MessageQueue queue(1 << 14);
	Clerk *clerk = memnew(Clerk);
	Thread thread;
	const Silence silence;
	thread.start(
			[](void *p_clerk) {
				for (int i = 0; i < 1000; ++i) {
					static_cast<Clerk *>(p_clerk)->call_deferred("count");
				}
			},
			clerk);
	// From here on the main thread can't flush. A push that finds the buffer full must give up
	// instead of waiting for room, or both threads would stand still. That is why fewer than 1000
	// calls may arrive.
	thread.wait_to_finish();
	queue.flush();
	// The whole buffer is full.
	EXPECT_GT(clerk->counted, 200);
	memdelete(clerk);
}

// One that the queue knows nothing of: the call asks again and again whether the thread is ready.
TEST(MessageQueue, ThreadsGoOnWhileACallWaitsForThem) {
	MessageQueue queue(1 << 14);
	Clerk *clerk = memnew(Clerk);
	// Runs inside the flush, on the thread that delivers. It doesn't return before the other
	// thread has pushed three calls, so a push that waited for the end of the flush would block
	// both.
	clerk->work = [clerk] {
		std::atomic<bool> is_over = false;
		std::thread other([&] {
			std::this_thread::sleep_for(std::chrono::milliseconds(20));
			for (int i = 0; i < 3; ++i) {
				clerk->call_deferred("count");
			}
			is_over = true;
		});
		while (!is_over) {
			std::this_thread::yield();
		}
		other.join();
	};
	clerk->call_deferred("count");
	const auto begin = std::chrono::steady_clock::now();
	queue.flush();
	EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(3));
	// One call started the work and three came from the other thread, all delivered by the single
	// flush.
	EXPECT_EQ(clerk->counted, 4);
	memdelete(clerk);
}

TEST(MessageQueue, GetsWhatAnotherThreadHoldsBackAtOnce) {
	MessageQueue queue(1 << 16);
	Clerk *clerk = memnew(Clerk);
	std::thread([&] {
		{
			// While this lives, the messages of this thread stay out of the queue, so the flush
			// below finds nothing.
			const HeldMessages outer;
			clerk->call_deferred("note", "first");
			{
				// Its end hands nothing over, because the outer one still holds.
				const HeldMessages inner;
				queue.push_notification(clerk, 40);
			}
			clerk->set_deferred("text", "new");
			queue.flush();
			EXPECT_EQ(clerk->notes, "");
			// Passes on what was held so far, in the order of pushing. The holding itself goes on,
			// as "second" shows.
			HeldMessages::hand_over();
			queue.flush();
			EXPECT_EQ(clerk->notes, "first 40 text=new ");
			clerk->call_deferred("note", "second");
			queue.flush();
			EXPECT_EQ(clerk->notes, "first 40 text=new ");
		}
		// The end of the outer block has handed over "second", so this one comes after it.
		clerk->call_deferred("note", "last");
	}).join();
	queue.flush();
	EXPECT_EQ(clerk->notes, "first 40 text=new second last ");
	memdelete(clerk);
}

TEST(MessageQueue, CarriesSignalsOfOtherThreads) {
	constexpr int COUNT = 20000;
	// Three threads emit 60000 signals in all, far more than the queue has room for at once.
	// Writers that find it full have to wait until the main thread has flushed, for none may be
	// lost.
	MessageQueue queue(1 << 14);
	Clerk *clerk = memnew(Clerk);
	Clerk *writers[3];
	std::atomic<int> running = 3;
	std::thread threads[3];
	for (int i = 0; i < 3; ++i) {
		writers[i] = memnew(Clerk);
		writers[i]->connect("written", clerk, "count", {}, Object::CONNECT_DEFERRED);
	}
	for (int i = 0; i < 3; ++i) {
		threads[i] = std::thread([&, i] {
			for (int j = 0; j < COUNT; ++j) {
				writers[i]->emit_signal("written");
			}
			--running;
		});
	}
	while (running > 0) {
		queue.flush();
	}
	// Takes what was pushed between the last flush of the loop and the end of the last writer.
	queue.flush();
	EXPECT_EQ(clerk->counted, COUNT * 3);
	for (int i = 0; i < 3; ++i) {
		threads[i].join();
		memdelete(writers[i]);
	}
	memdelete(clerk);
}
