// A fuzz program is one file of this folder. It gives a few small valid inputs to start from, and reads whatever the fuzzer makes
// of them; anything that the sanitizers or `expect` object to stops it and leaves the input in a file.
//
//	void make_seeds() { add_seed("[1, 2]"); }
//	void read_input(const uint8_t *p_data, int p_size) { ... }
//
// scripts/fuzz builds and runs them.
#pragma once

#include "core/variant/variant.h"

#include <string_view>

void make_seeds();
void read_input(const uint8_t *p_data, int p_size);

void add_seed(std::string_view p_input);
void add_seed(const Vector<uint8_t> &p_input);

inline void expect(bool p_condition) {
	if (!p_condition) {
		__builtin_trap();
	}
}

// The input's bytes, each as a character.
String widen_input(const uint8_t *p_data, int p_size);
