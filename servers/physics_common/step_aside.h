// Bodies that their owners move see each other where they were before the step. Two that stand on one spot must not both go out on the same
// side, again and again: to each other, the first one counts as standing a little to one side, the second one to the other.
#pragma once

#include "core/base/typedefs.h"

#include <algorithm>
#include <cmath>

// How far a shape counts as standing aside. `p_offset` leads from the middle of the other shape to its own; the sizes are those of the
// boxes around them. Only for who has the middle of the other one within him: who touches the other one, or stands on it, stays there.
template <typename V>
V get_step_aside(const V &p_offset, const V &p_size, const V &p_other_size, real_t p_margin, bool p_is_first) {
	// In margins: by a whole one, somebody would stay in what he touches. Neither along a side of most shapes, nor as far as scripts put
	// two places apart.
	constexpr real_t STEP[] = { 0.17, 0.07, 0.05 };
	V step;
	for (int axis = 0; axis < int(sizeof(V) / sizeof(real_t)); ++axis) {
		if (std::abs(p_offset[axis]) * 2 >= std::max(p_size[axis], p_other_size[axis])) {
			return V();
		}
		step[axis] = STEP[axis] * (p_is_first ? p_margin : -p_margin);
	}
	return step;
}
