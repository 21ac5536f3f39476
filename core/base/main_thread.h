// Lets the main thread wait for another thread that may itself be waiting for an answer of the main thread: while it waits, it does
// what others ask of it.
//
//	MainThread::wait_until([&] { return semaphore.try_wait(); });
//
// Who answers other threads on the main thread adds that as a duty. Whoever lets a wait end, or has put something into a queue that
// a duty empties, calls `wake` afterwards.
#pragma once

#include "core/base/thread.h"

class MainThread {
	static void _do_duties();
	static uint64_t _get_wake_count();
	// Returns when `wake` has been called since then, or after a moment.
	static void _sleep(uint64_t p_wake_count);

public:
	using Duty = void (*)(void *p_userdata);

	// By the main thread only.
	static void add_duty(Duty p_duty, void *p_userdata);
	static void remove_duty(Duty p_duty, void *p_userdata);

	static void wake();

	// Answers others for about so long, at least once. It ends a little early, so that a plain sleep for the rest ends in time.
	static void answer_others_for(uint64_t p_usec);

	template <typename F>
	static void wait_until(const F &p_is_over) {
		const Thread::MainThreadWait waits;
		while (true) {
			const uint64_t wake_count = _get_wake_count();
			if (p_is_over()) {
				return;
			}
			_do_duties();
			_sleep(wake_count);
		}
	}
};
