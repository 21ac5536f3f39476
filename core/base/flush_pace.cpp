/*
 * Times each flush and holds back threads that want to push while it has lasted over 10 ms, unless
 * the main thread is itself waiting. The outermost Flush sets and clears the start; waiters only
 * read atomics and sleep in short steps.
 */
#include "core/base/flush_pace.h"

#include "core/base/thread.h"

#include <algorithm>

static constexpr std::chrono::milliseconds MAX_FLUSH(10);
static constexpr std::chrono::milliseconds FIRST_PATIENCE(500);

static std::chrono::steady_clock::duration _get_time() { return std::chrono::steady_clock::now().time_since_epoch(); }

FlushPace::Flush::Flush(FlushPace &p_pace) : pace(p_pace), is_outer(p_pace.begin.load() == Duration::zero()) {
	if (is_outer) {
		const Duration now = _get_time();
		// What is left of earlier flushes counts as if it had been spent just before.
		pace.begin = now - std::max(pace.rest_end.load() - now, Duration::zero());
		pace.patience = FIRST_PATIENCE;
	}
}

FlushPace::Flush::~Flush() {
	if (is_outer) {
		// Time that the main thread would only have waited is no loss.
		if (pace.leaves_time && Thread::get_main_thread_wait_usec() == 0) {
			const Duration now = _get_time();
			// A flush of 20 ms leaves 10 ms of rest. If the next one begins 4 ms later, it counts
			// as 6 ms old already.
			pace.rest_end = now + (now - pace.begin.load()) / 2;
		}
		pace.begin = Duration::zero();
	}
}

bool FlushPace::_is_flush_long() const {
	const Duration begun = begin, rest = rest_end;
	if (begun == Duration::zero() && rest == Duration::zero()) {
		return false;
	}
	const Duration now = _get_time();
	return (begun != Duration::zero() ? now - begun : rest - now) > MAX_FLUSH && Thread::get_main_thread_wait_usec() == 0;
}

void FlushPace::_sleep() { std::this_thread::sleep_for(std::chrono::microseconds(500)); }

void FlushPace::wait_for_flush() {
	if (wait_while([this] { return _is_flush_long(); }, patience, flush_stall)) {
		// Only the caller that records the stall gets true, so many waiters double it once.
		patience = patience.load() * 2;
	}
}
