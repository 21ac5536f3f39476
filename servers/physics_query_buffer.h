// Room for the results of a space query when only a script's word says how many there may be.
#pragma once

#include "core/vector.h"

// `p_query(T *r_results, int p_result_max)` returns how many results it wrote, each `p_width` elements long. It runs again with more
// room while it fills all that it has: a limit of a billion takes no more memory than what is found.
template <typename T, typename Query>
int query_into_buffer(Vector<T> &r_buffer, int p_max_results, int p_width, Query p_query) {
	constexpr int FIRST_CAPACITY = 64;
	for (int capacity = MIN(p_max_results, FIRST_CAPACITY);; capacity = MIN(p_max_results, capacity * 4)) {
		if (r_buffer.resize(capacity * p_width) != OK) {
			return 0;
		}
		const int count = p_query(r_buffer.ptrw(), capacity);
		if (count < capacity || capacity == p_max_results) {
			return count;
		}
	}
}
