// An element that is counted, so that a container which loses, copies once too often or destroys twice is caught.
#pragma once

#include "core/base/typedefs.h"

struct Tracked {
	static inline int alive = 0;

	int value = -1;

	Tracked(int p_value = -1) : value(p_value) { ++alive; }
	Tracked(const Tracked &p_from) : value(p_from.value) { ++alive; }
	Tracked &operator=(const Tracked &p_from) = default;
	~Tracked() {
		--alive;
		value = -2;
	}
	bool operator==(const Tracked &p_other) const = default;
	bool operator<(const Tracked &p_other) const { return value < p_other.value; }
	uint32_t hash() const { return uint32_t(value); }
};
