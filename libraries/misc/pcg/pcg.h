// PCG32: a 64-bit linear congruential generator whose 32-bit output is shifted and rotated by its own top bits.
#pragma once

#include <cstdint>

struct Pcg32State {
	uint64_t state = 0;
	// Selects one of 2^63 sequences. Odd after seeding; the step takes it as odd in any case.
	uint64_t inc = 0;
};

constexpr uint32_t pcg32_next(Pcg32State *r_state) {
	const uint64_t old = r_state->state;
	r_state->state = old * 6364136223846793005u + (r_state->inc | 1);
	const uint32_t shifted = uint32_t(((old >> 18) ^ old) >> 27);
	const uint32_t rotation = uint32_t(old >> 59);
	return (shifted >> rotation) | (shifted << (-rotation & 31));
}

constexpr void pcg32_seed(Pcg32State *r_state, uint64_t p_initial_state, uint64_t p_sequence) {
	r_state->inc = (p_sequence << 1) | 1;
	r_state->state = (r_state->inc + p_initial_state) * 6364136223846793005u + r_state->inc;
}
