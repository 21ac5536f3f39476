// A random number generator as a plain value: PCG32 and what turns its draws into reals and ranges. The same seed gives
// the same sequence everywhere. There is no lock.
#pragma once

#include "core/math/math_defs.h"
#include "libraries/misc/pcg/pcg.h"

class PcgGenerator {
	Pcg32State pcg;
	uint64_t current_seed = 0;
	uint64_t current_inc = 0;

public:
	static constexpr uint64_t DEFAULT_SEED = 12047754176567800795u;
	static constexpr uint64_t DEFAULT_INC = 1442695040888963407u;

	constexpr explicit PcgGenerator(uint64_t p_seed = DEFAULT_SEED, uint64_t p_inc = DEFAULT_INC) : current_inc(p_inc) { seed(p_seed); }

	constexpr void seed(uint64_t p_seed) {
		current_seed = p_seed;
		pcg32_seed(&pcg, p_seed, current_inc);
	}
	// The last seed given or, once something was drawn, the state before the last draw.
	constexpr uint64_t get_seed() const { return current_seed; }
	// Setting a state that was read earlier continues the sequence from there.
	constexpr void set_state(uint64_t p_state) { pcg.state = p_state; }
	constexpr uint64_t get_state() const { return pcg.state; }
	// Seeds from the clock.
	void randomize();

	constexpr uint32_t rand() {
		current_seed = pcg.state;
		return pcg32_next(&pcg);
	}
	// 0 to 1, both included, with small numbers as finely spread as the type allows. One to three draws.
	float randf();
	double randd();
	// Normally distributed.
	float randfn(float p_mean, float p_deviation);

	float random(float p_from, float p_to) { return (p_to - p_from) * randf() + p_from; }
	double random(double p_from, double p_to) { return (p_to - p_from) * randd() + p_from; }
	// Both ends included, in either order. One draw.
	int random(int p_from, int p_to);
};

namespace Math {

// Behind `Math::rand` and its like.
extern PcgGenerator default_rand;

} // namespace Math
