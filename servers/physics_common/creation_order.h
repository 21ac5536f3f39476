// Spaces, objects and constraints are ordered by when they were made. Results depend on the order in which they are visited, and
// addresses differ from run to run.
#pragma once

#include "core/base/typedefs.h"

#include <atomic>

class CreationOrdered {
	// The 2D server may run on a thread of its own.
	static inline std::atomic<uint64_t> _last_number = 0;
	const uint64_t creation_number = _last_number.fetch_add(1, std::memory_order_relaxed) + 1;

public:
	CreationOrdered() = default;
	CreationOrdered(const CreationOrdered &) = delete;
	CreationOrdered &operator=(const CreationOrdered &) = delete;

	// No two things ever have the same one.
	uint64_t get_creation_number() const { return creation_number; }
};

// Compares pointers to such things: `Set<SpaceSW *, CreationOrder>`.
struct CreationOrder {
	template <typename T>
	bool operator()(const T *p_a, const T *p_b) const {
		return p_a->get_creation_number() < p_b->get_creation_number();
	}
};
