// Lets the thread that empties a queue come to an end although others fill it without a pause: once it has spent long on their calls,
// they wait before they push more.
//
// That thread may itself wait for one of them, in a loop that nobody knows of. So when it gets no further for a while, nobody waits
// for it any more until it does.
#pragma once

#include <atomic>
#include <chrono>

class FlushPace {
	using Duration = std::chrono::steady_clock::duration;

	// Whether threads wait after a long flush, too, until half as much time has passed.
	const bool leaves_time;
	// Zero outside of a flush.
	std::atomic<Duration> begin = Duration::zero();
	// When the thread that flushes has had its time for itself.
	std::atomic<Duration> rest_end = Duration::zero();
	// How long a single call of a flush may take until threads wait no more. Doubles each time, or slow calls that threads ask for could
	// still go on for ever.
	std::atomic<std::chrono::milliseconds> patience;
	// Counts what has been delivered.
	std::atomic<uint64_t> progress = 1;
	std::atomic<uint64_t> flush_stall = 0;

	static void _sleep();
	bool _is_flush_long() const;

public:
	// The progress at which waiting for something was given up.
	using Stall = std::atomic<uint64_t>;

	// Held by the thread that flushes. One within another is a part of it.
	class Flush {
		FlushPace &pace;
		const bool is_outer;

	public:
		explicit Flush(FlushPace &p_pace);
		~Flush();
		Flush(const Flush &) = delete;
		Flush &operator=(const Flush &) = delete;
	};

	// Queues that are flushed many times a frame leave time.
	explicit FlushPace(bool p_leaves_time) : leaves_time(p_leaves_time) {}

	// After each call that was delivered.
	void advance() { progress.fetch_add(1, std::memory_order_relaxed); }

	// By other threads, before they push.
	void wait_for_flush();
	// Waits while `p_is_needed()`. True when there has been no progress for so long that this caller gave up for all.
	template <typename F>
	bool wait_while(const F &p_is_needed, std::chrono::milliseconds p_patience, Stall &r_stall) const;
};

template <typename F>
bool FlushPace::wait_while(const F &p_is_needed, std::chrono::milliseconds p_patience, Stall &r_stall) const {
	if (!p_is_needed()) {
		return false;
	}
	uint64_t last_progress = progress;
	auto progress_time = std::chrono::steady_clock::now();
	while (last_progress != r_stall && p_is_needed()) {
		_sleep();
		const auto now = std::chrono::steady_clock::now();
		if (const uint64_t current = progress; current != last_progress) {
			last_progress = current;
			progress_time = now;
		} else if (now - progress_time > p_patience) {
			return r_stall.exchange(current) != current;
		}
	}
	return false;
}
