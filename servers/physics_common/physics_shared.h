// What the interfaces of the 2D and the 3D physics server share.
#pragma once

#include "core/containers/rid.h"
#include "core/containers/set.h"
#include "core/containers/vector.h"

// Why bodies and areas refuse to be switched by those whom they call back.
inline constexpr const char *FLUSHING_MESSAGE =
		"Can't change this state while flushing queries. Use call_deferred() or set_deferred() to change monitoring state instead.";

// What is left of a velocity after the step.
inline real_t get_damping_factor(real_t p_step, real_t p_damp) { return MAX(real_t(0), real_t(1.0 - p_step * p_damp)); }

// Adds what the sum doesn't hold yet of a way: a body on two legs that are both too deep by as much is lifted once.
template <typename V>
void add_missing_way(V &r_sum, const V &p_way) {
	const V direction = p_way.normalized();
	r_sum += direction * MAX(real_t(0), direction.dot(p_way - r_sum));
}

inline Set<RID> to_set(const Vector<RID> &p_rids) {
	Set<RID> set;
	for (const RID &rid : p_rids) {
		set.insert(rid);
	}
	return set;
}

inline Vector<RID> to_list(const Set<RID> &p_rids) {
	Vector<RID> list;
	for (const RID &rid : p_rids) {
		list.push_back(rid);
	}
	return list;
}

// Makes room for the results of a space query when only a script's word says how many there may be. `p_query(T *r_results, int
// p_result_max)` returns how many results it wrote, each `p_width` elements long. It runs again with more room while it fills all that it
// has: a limit of a billion takes no more memory than what is found.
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
