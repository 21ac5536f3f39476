// Hands whole values from one thread to another, and neither ever waits: the reader always has the last one that was finished.
//
// One copy is written, one waits, one is read. Whoever is done with its own swaps it for the one that waits.
#pragma once

#include <atomic>
#include <cstdint>

template <typename T>
class LatestValue {
	// Added to the number of a waiting copy that the reader hasn't seen.
	static constexpr uint32_t IS_FRESH = 4;

	T copies[3];
	uint32_t written = 0;
	std::atomic<uint32_t> waiting = 1;
	uint32_t read = 2;

public:
	// For the writer. What is there is an old value.
	T &get_written() { return copies[written]; }
	void publish() { written = waiting.exchange(written | IS_FRESH) & ~IS_FRESH; }
	// Whether the reader has the last value.
	bool is_taken() const { return !(waiting & IS_FRESH); }

	// For the reader. Good until the next call.
	const T &take() {
		if (!is_taken()) {
			read = waiting.exchange(read) & ~IS_FRESH;
		}
		return copies[read];
	}
};
