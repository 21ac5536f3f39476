// Scalar functions and random numbers.
#include "core/algorithms/random_pcg.h"
#include "core/math/math_funcs.h"
#include "tests/reports.h"

#include <gtest/gtest.h>
#include <set>

TEST(Math, SteppingAndEasing) {
	// Halves go up, not away from zero: -7.5 / 5 + 0.5 = -1, hence -5. A step of 0 leaves the
	// value alone.
	EXPECT_EQ(Math::stepify(7.5, 5), 10);
	EXPECT_EQ(Math::stepify(-7.5, 5), -5);
	EXPECT_EQ(Math::stepify(3.3, 0), 3.3);

	// x is clamped to 0 to 1 first. A curve above 1 is a power, 0.25^2 = 0.0625; one below 1 is
	// mirrored, 1 - 0.75^(1 / 0.5) = 0.4375. Negative curves ease both halves, and 0 gives 0.
	const struct {
		double x, curve, result;
	} easings[] = { { 0.5, 1, 0.5 }, { 0.25, 2, 0.0625 }, { 0.25, 0.5, 0.4375 }, { 0.25, -2, 0.125 }, { 0.75, -2, 0.875 }, { 2, 3, 1 },
		{ -1, 3, 0 }, { 0.7, 0, 0 } };
	for (const auto &easing : easings) {
		EXPECT_DOUBLE_EQ(Math::ease(easing.x, easing.curve), easing.result) << easing.x << " " << easing.curve;
	}

	// Moves towards 0 by the product of the last two arguments, 1 - 0.3 * 2 = 0.4, and stops at 0
	// instead of changing sign.
	EXPECT_DOUBLE_EQ(Math::dectime(1, 0.3, 2), 0.4);
	EXPECT_DOUBLE_EQ(Math::dectime(-1, 0.3, 2), -0.4);
	EXPECT_EQ(Math::dectime(0.5, 1, 1), 0);
}

TEST(Math, RoundingAndRemainders) {
	EXPECT_EQ(Math::round(2.5), 3);
	EXPECT_EQ(Math::round(-2.5), -3);
	// The result takes the sign of the divisor.
	EXPECT_EQ(Math::fposmod(-1.0f, 3.0f), 2);
	EXPECT_EQ(Math::fposmod(1.0, -3.0), -2);
	// A comparison cannot tell -0 from 0, so the sign bit is looked at.
	EXPECT_FALSE(std::signbit(Math::fposmod(-3.0f, 3.0f)));
	EXPECT_FALSE(std::signbit(Math::fposmod(-3.0, 3.0)));
}

TEST(Math, DecimalsOfAStep) {
	// Sign and whole part do not count, and the first decimal place that is not 0 decides: 2.25
	// gives 1. 5e9 is beyond 32 bits.
	const struct {
		double step;
		int decimals;
	} steps[] = { { 0.5, 1 }, { 0.01, 2 }, { -0.001, 3 }, { 2.25, 1 }, { 1, 0 }, { 0, 0 }, { 5e9, 0 }, { 1e-9, 9 } };
	for (const auto &step : steps) {
		EXPECT_EQ(Math::step_decimals(step.step), step.decimals) << step.step;
	}
	EXPECT_EQ(Math::range_step_decimals(0), 16);
	EXPECT_EQ(Math::range_step_decimals(0.1), 1);
}

TEST(Math, PrimesEndWithAReport) {
	EXPECT_EQ(Math::larger_prime(0), 5u);
	// The result comes from a table with gaps, so 5 leads to 13 and not to 7.
	EXPECT_EQ(Math::larger_prime(5), 13u);
	EXPECT_EQ(Math::larger_prime(1610612740), 1610612741u);
	Reports reports;
	EXPECT_EQ(Math::larger_prime(1610612741), 0u);
	EXPECT_EQ(reports.take(), "Math::larger_prime: Condition \"primes[idx] == 0\" is true. Returned: 0");
}

TEST(Math, ToleranceFollowsTheFirstOperand) {
	// The tolerance grows with the first value: for 100000 it is about 1, while near 0 it stays at
	// 0.00001.
	EXPECT_TRUE(Math::is_equal_approx(100000, 100000.5));
	EXPECT_TRUE(Math::is_equal_approx(0, 0.000001));
	EXPECT_FALSE(Math::is_equal_approx(0, 0.00002));
	// The difference of two infinities is NAN, so equality has to be tested before any
	// subtraction.
	EXPECT_TRUE(Math::is_equal_approx(INFINITY, INFINITY));
	EXPECT_FALSE(Math::is_equal_approx(NAN, NAN));
	EXPECT_TRUE(Math::is_unit_squared_length(1.0009));
	EXPECT_FALSE(Math::is_unit_squared_length(1.0011));
}

TEST(Random, DrawsThePublishedSequence) {
	Pcg32State pcg;
	pcg32_seed(&pcg, 42, 54);
	// The stream number is doubled and made odd: 54 * 2 + 1 = 109.
	EXPECT_EQ(pcg.inc, 109u);
	for (uint32_t expected : { 0xa15c02b7u, 0x7b47f409u, 0xba1d3330u, 0x83d2f293u, 0xbfa4784bu, 0xcbed606eu }) {
		EXPECT_EQ(pcg32_next(&pcg), expected);
	}
}

TEST(Random, SeedsAndStates) {
	PcgGenerator a, b;
	EXPECT_EQ(a.get_seed(), PcgGenerator::DEFAULT_SEED);
	EXPECT_EQ(a.rand(), b.rand());

	const uint64_t state = a.get_state();
	const uint32_t next = a.rand();
	// After a draw the seed is the state which that draw started from.
	EXPECT_EQ(a.get_seed(), state);
	a.set_state(state);
	EXPECT_EQ(a.rand(), next);

	Math::seed(7);
	a.seed(7);
	EXPECT_EQ(Math::rand(), a.rand());
	// The seed is advanced through the pointer, and equal seeds advance alike.
	uint64_t seed = 7, same = 7;
	EXPECT_EQ(Math::rand_from_seed(&seed), Math::rand_from_seed(&same));
	EXPECT_EQ(seed, same);
	EXPECT_NE(seed, 7u);
}

TEST(Random, RandomizedAtOnceAndYetDifferent) {
	std::set<uint64_t> seeds;
	for (int i = 0; i < 100; ++i) {
		PcgGenerator generator;
		generator.randomize();
		// The rounds follow each other so fast that the time alone might repeat.
		seeds.insert(generator.get_seed());
	}
	EXPECT_EQ(seeds.size(), 100u);
}

TEST(Random, Ranges) {
	PcgGenerator generator;
	// The state 0 draws 0, which ends a real at once.
	generator.set_state(0);
	EXPECT_EQ(generator.randf(), 0);
	PcgGenerator one_draw;
	one_draw.set_state(0);
	one_draw.rand();
	EXPECT_EQ(generator.get_state(), one_draw.get_state());

	double sum = 0, squares = 0;
	constexpr int count = 20000;
	for (int i = 0; i < count; ++i) {
		const float f = generator.randf();
		const double d = generator.randd(), n = generator.randfn(3, 2);
		ASSERT_TRUE(f >= 0 && f <= 1 && d >= 0 && d <= 1);
		sum += f + d + n;
		squares += (n - 3) * (n - 3);
	}
	// The means add up to 0.5 + 0.5 + 3 = 4, and the variance of the normal draws is 2 * 2 = 4.
	// The start is fixed, so the sums do not vary between runs.
	EXPECT_NEAR(sum / count, 4, 0.05);
	EXPECT_NEAR(squares / count, 4, 0.2);

	PcgGenerator up, down, raw;
	for (int i = 0; i < 100; ++i) {
		const int drawn = up.random(-3, 6);
		ASSERT_TRUE(drawn >= -3 && drawn <= 6);
		ASSERT_EQ(drawn, down.random(6, -3));
		raw.rand();
	}
	EXPECT_EQ(up.random(5, 5), 5);
	// random(5, 5) used up a draw in the other generator, and this one brings both level again.
	down.rand();
	// Over the full range the draw is just shifted by the lower bound, with wrapping.
	EXPECT_EQ(down.random(INT32_MIN, INT32_MAX), int32_t(up.rand() + 0x80000000u));
}
