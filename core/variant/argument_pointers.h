// The pointers to its arguments that a call by name takes; on the stack unless there are very many.
#pragma once

#include "core/variant/variant.h"

class ArgumentPointers {
	static constexpr int FEW = 16;

	const Variant *few[FEW];
	const Variant **pointers;

public:
	explicit ArgumentPointers(int p_count) : pointers(p_count <= FEW ? few : memnew_arr(const Variant *, p_count)) {}
	~ArgumentPointers() {
		if (pointers != few) {
			memdelete_arr(pointers);
		}
	}
	ArgumentPointers(const ArgumentPointers &) = delete;
	ArgumentPointers &operator=(const ArgumentPointers &) = delete;

	operator const Variant **() { return pointers; }
};

// Counts the arguments up to the first nil one: how the convenience forms of calls know where their arguments end.
inline int count_arguments(const Variant *const *p_args, int p_max) {
	int count = 0;
	while (count < p_max && p_args[count]->get_type() != Variant::NIL) {
		++count;
	}
	return count;
}
