/*
 * Pushes calls from one thread and runs them on another, then checks their order, their results
 * and the queue's limits. Server runs a thread that takes calls off its queue until a queued quit
 * ends the loop, so its members change on that thread and are read directly only after stop(). The
 * later tests flush a queue by hand instead, which lets them decide when calls run.
 */
#include "core/base/command_queue_mt.h"
#include "core/base/thread.h"
#include "core/engine/project_settings.h"

#include <gtest/gtest.h>

namespace {

// Notes what it is told, on its own thread.
struct Server {
	CommandQueueMT queue{ true };
	Thread thread;
	// Needs no atomic: quit runs through the queue on the same thread that reads it in the loop.
	bool running = true;
	std::string log;
	int next = 0;

	Server() {
		thread.start(
				[](void *p_server) {
					Server *server = static_cast<Server *>(p_server);
					while (server->running) {
						server->queue.wait_and_flush_one();
					}
				},
				this);
	}
	// Quit lines up behind whatever was pushed before it, so those calls still run. Call it before
	// the Server goes out of scope, as the thread uses its members.
	void stop() {
		queue.push(this, &Server::quit);
		thread.wait_to_finish();
	}

	void quit() { running = false; }
	void append(const String &p_text, int p_number) { log += std::string(p_text.utf8().get_data()) + std::to_string(p_number); }
	void push_more() { queue.push(this, &Server::append, String("later"), 2); }
	// A lost, doubled or misplaced call adds a million: if number 5 went missing, 6 would meet
	// next == 5, and the sum could no longer come out right.
	void expect(const std::array<int, 100> &p_numbers) { next += p_numbers[99] == next ? 1 : 1000000; }
	const std::string &get_log() const { return log; }
};

}

TEST(CommandQueue, CallsRunInOrder) {
	Server server;
	server.queue.push(&server, &Server::append, "a", 1);
	server.queue.push(&server, &Server::push_more);
	server.queue.push_and_sync(&server, &Server::append, String("b"), 1);
	std::string log;
	server.queue.push_and_ret(&server, &Server::get_log, &log);
	EXPECT_EQ(log.substr(0, 4), "a1b1");
	server.stop();
	// "a1", "b1" and "later2" make 2 + 2 + 6 characters.
	EXPECT_EQ(server.log.size(), 10u);
}

TEST(CommandQueue, TheRingGoesRoundWithoutLoss) {
	// Ten times what it holds, in pieces that don't fit its end evenly.
	Server server;
	std::array<int, 100> numbers{};
	for (int i = 0; i < 6000; ++i) {
		// Overwritten while earlier calls may still wait, so each push has to keep a copy of the
		// array.
		numbers[99] = i;
		server.queue.push(&server, &Server::expect, numbers);
	}
	server.stop();
	EXPECT_EQ(server.next, 6000);
}

TEST(CommandQueue, ManyCallersWaitAtOnce) {
	Server server;
	Thread callers[12];
	for (Thread &caller : callers) {
		caller.start(
				[](void *p_server) {
					Server *server = static_cast<Server *>(p_server);
					for (int i = 0; i < 200; ++i) {
						std::string log;
						server->queue.push_and_ret(server, &Server::get_log, &log);
						server->queue.push_and_sync(server, &Server::append, String(), 1);
					}
				},
				&server);
	}
	for (Thread &caller : callers) {
		caller.wait_to_finish();
	}
	server.stop();
	// 12 callers append one digit 200 times each.
	EXPECT_EQ(server.log.size(), 2400u);
}

TEST(CommandQueue, WhatNeverRanIsStillFreed) {
	CommandQueueMT queue(false);
	// Never used, since nothing flushes this queue. Its destructor has to release the String in
	// the waiting call.
	Server *nobody = nullptr;
	queue.push(nobody, &Server::append, String("a text with memory of its own"), 1);
}

TEST(CommandQueue, AFlushEndsHoweverFastOthersPush) {
	struct Work {
		CommandQueueMT queue{ false };
		std::atomic<int> pushed = 0;
		std::atomic<bool> is_over = false;
		int done = 0;
		void go_on() {
			// Pushes itself again in its first three runs. A flush that also ran what was pushed
			// meanwhile would reach 4 at once instead of i.
			if (++done <= 3) {
				queue.push(this, &Work::go_on);
			}
		}
		void take_time() {
			++done;
			// Slower than pushing, so that the other thread keeps the ring filled.
			std::this_thread::sleep_for(std::chrono::microseconds(50));
		}
	} work;
	work.queue.push(&work, &Work::go_on);
	for (int i = 1; i <= 3; ++i) {
		work.queue.flush_all();
		EXPECT_EQ(work.done, i);
	}
	work.queue.flush_all();

	// A frame flushes often, and would find a full ring each time.
	Thread thread;
	thread.start(
			[](void *p_work) {
				Work *work = static_cast<Work *>(p_work);
				while (!work->is_over) {
					work->queue.push(work, &Work::take_time);
					++work->pushed;
				}
			},
			&work);
	while (work.pushed < 100) {
		std::this_thread::yield();
	}
	const auto begin = std::chrono::steady_clock::now();
	for (int i = 0; i < 1000; ++i) {
		work.queue.flush_all();
	}
	// Leaves 5 ms for each flush, the time of about 100 calls.
	EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(5));
	work.is_over = true;
	thread.wait_to_finish();
	work.queue.flush_all();
}

TEST(CommandQueue, ThreadsWaitWhileMuchMemoryDoes) {
	struct Work {
		CommandQueueMT queue{ false };
		std::atomic<int> pushed = 0;
		int done = 0;
		void count() { ++done; }
	} work;
	Thread thread;
	thread.start(
			[](void *p_work) {
				Work *work = static_cast<Work *>(p_work);
				for (int i = 0; i < 50; ++i) {
					work->queue.push_load(1 << 20, work, &Work::count);
					++work->pushed;
				}
			},
			&work);
	std::this_thread::sleep_for(std::chrono::milliseconds(50));
	// Nothing has been flushed yet, so the declared 1 MiB per call must have stopped the thread
	// well before its 50 calls.
	EXPECT_LT(work.pushed, 10);
	while (work.done < 50) {
		work.queue.flush_all();
	}
	thread.wait_to_finish();
}
