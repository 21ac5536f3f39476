/*
 * Scalar helpers that keep no state of their own, and random draws that do. The draws forward to
 * one shared default_rand, so seeding it affects each later draw from it. rand_from_seed stays
 * apart: it builds a generator from the caller's seed and hands the advanced seed back.
 */
#include "core/math/math_funcs.h"

#include "core/algorithms/random_pcg.h"
#include "core/base/error_macros.h"

#include <iterator>

double Math::ease(double p_x, double p_curve) {
	const double x = CLAMP(p_x, 0.0, 1.0);
	if (p_curve > 0) {
		// At x = 0.5 a curve of 2 gives 0.25 and one of 0.5 gives 1 - 0.5^2 = 0.75.
		return p_curve < 1 ? 1 - std::pow(1 - x, 1 / p_curve) : std::pow(x, p_curve);
	}
	if (p_curve < 0) {
		// Two mirrored halves meet at 0.5: with -2, x = 0.25 gives 0.125 and x = 0.75 gives 0.875.
		return x < 0.5 ? std::pow(x * 2, -p_curve) * 0.5 : (1 - std::pow(1 - (x - 0.5) * 2, -p_curve)) * 0.5 + 0.5;
	}
	return 0;
}

double Math::dectime(double p_value, double p_amount, double p_step) {
	return MAX(std::abs(p_value) - p_amount * p_step, 0.0) * SIGN(p_value);
}

uint32_t Math::larger_prime(uint32_t p_value) {
	static constexpr uint32_t primes[] = { 5, 13, 23, 47, 97, 193, 389, 769, 1543, 3079, 6151, 12289, 24593, 49157, 98317, 196613, 393241,
		786433, 1572869, 3145739, 6291469, 12582917, 25165843, 50331653, 100663319, 201326611, 402653189, 805306457, 1610612741, 0 };
	int idx = 0;
	// A value that is itself in the list moves on to the next, 13 to 23; the closing 0 stops the
	// search.
	while (primes[idx] != 0 && primes[idx] <= p_value) {
		++idx;
	}
	FAIL_IF_V(primes[idx] == 0, 0);
	return primes[idx];
}

int Math::step_decimals(double p_step) {
	// Just under powers of ten, so a rounded 0.01 still reaches index 2, and a fraction of 0.99999
	// counts as whole.
	static constexpr double thresholds[] = { 0.9999, 0.09999, 0.009999, 0.0009999, 9.999e-05, 9.999e-06, 9.999e-07, 9.999e-08, 9.999e-09,
		9.999e-10 };
	const double magnitude = std::abs(p_step);
	const double fraction = magnitude - std::trunc(magnitude);
	for (size_t i = 0; i < std::size(thresholds); ++i) {
		if (fraction >= thresholds[i]) {
			return int(i);
		}
	}
	return 0;
}

// Tiny steps are caught here because step_decimals would give 0 for them.
int Math::range_step_decimals(double p_step) { return p_step < 0.0000000000001 ? 16 : step_decimals(p_step); }

uint32_t Math::rand() { return default_rand.rand(); }

void Math::seed(uint64_t p_seed) { default_rand.seed(p_seed); }

void Math::randomize() { default_rand.randomize(); }

float Math::random(float p_from, float p_to) { return default_rand.random(p_from, p_to); }

double Math::random(double p_from, double p_to) { return default_rand.random(p_from, p_to); }

int Math::random(int p_from, int p_to) { return default_rand.random(p_from, p_to); }

uint32_t Math::rand_from_seed(uint64_t *r_seed) {
	PcgGenerator generator(*r_seed);
	const uint32_t drawn = generator.rand();
	*r_seed = generator.get_seed();
	return drawn;
}
