/*
 * Computes the value of an animation at time t, which starts near b and has changed by about c
 * when t reaches d. A call to run picks a curve from a constant table, by transition and then by
 * ease, and passes its arguments straight on. The curves are pure functions without shared state.
 * Most scale t to a fraction of d, or to a range of 0 to 2 where two halves have their own
 * formulas. Curves that start fast and also end fast are put together from two others by halves.
 */
#include "libraries/misc/easing/easing_equations.h"

#include <cmath>

namespace easing {

using Function = float (*)(float t, float b, float c, float d);

constexpr float PI = 3.14159274f;
constexpr float HALF_PI = 1.57079637f;
constexpr float TWO_PI = 6.28318548f;

// The second half of each curve mirrors the first one.
template <Function FIRST, Function SECOND>
static float halves(float t, float b, float c, float d) {
	const float half = c * 0.5f;
	// Each half runs over the full d at double speed but covers half of c. With b = 0, c = 10, d =
	// 2 and t = 1.5, SECOND gets (1, 5, 5, 2); a power_in<2> there gives 5 * 0.25 + 5 = 6.25. The
	// exact middle belongs to SECOND, which starts at b + half.
	return t < d * 0.5f ? FIRST(t + t, b, half, d) : SECOND(t + t - d, b + half, half, d);
}

static float linear(float t, float b, float c, float d) { return t * c / d + b; }

static float sine_in(float t, float b, float c, float d) { return c - c * std::cos(double(t / d * HALF_PI)) + b; }
static float sine_out(float t, float b, float c, float d) { return c * std::sin(double(t / d * HALF_PI)) + b; }
static float sine_in_out(float t, float b, float c, float d) { return b - double(c * 0.5f) * (std::cos(double(t * PI / d)) - 1); }

template <int POWER>
static float power_in(float t, float b, float c, float d) {
	return c * std::pow(double(t / d), double(POWER)) + b;
}

template <int POWER>
static float power_out(float t, float b, float c, float d) {
	// An even power takes the sign away.
	const double power = std::pow(double(t / d - 1), double(POWER));
	// The base runs from -1 to 0. Halfway, a POWER of 5 gives -0.03125 and thus 0.96875 of c,
	// while 4 gives 0.0625 and 0.9375 of c.
	return POWER % 2 ? c * (power + 1) + b : b - c * (power - 1);
}

template <int POWER>
static float power_in_out(float t, float b, float c, float d) {
	const float u = (t + t) / d;
	const double half = c * 0.5f;
	if (u < 1) {
		return half * std::pow(double(u), double(POWER)) + b;
	}
	const double power = std::pow(double(u - 2), double(POWER));
	// At u = 1 the power is -1 when odd and 1 when even; either way the result is b + half, where
	// the first half arrives too.
	return POWER % 2 ? half * (power + 2) + b : b - half * (power - 2);
}

static float quad_out(float t, float b, float c, float d) {
	const float s = t / d;
	return b - s * c * (s - 2);
}

static float quad_in_out(float t, float b, float c, float d) {
	const float u = (t + t) / d;
	// The second formula continues the first without a jump: at u = 1 the bracket is -1, which
	// gives b + c / 2, and at u = 2 it is -2, which gives b + c.
	return u < 1 ? float(double(c * 0.5f) * std::pow(double(u), 2.0) + b) : b - c * 0.5f * ((u - 1) * (u - 3) - 1);
}

// Next to its ends an exponential curve lies a little beyond them.
static float expo_in(float t, float b, float c, float d) {
	// The formula never yields b exactly at the start: 2^-10 - 0.001 is about -0.00002 of c, so t
	// = 0 is handled apart.
	return t == 0 ? b : float(c * std::pow(2.0, double(10 * (t / d - 1))) + b - c * 0.001);
}

static float expo_out(float t, float b, float c, float d) {
	// At t = d the formula would give 1.001 * (1 - 2^-10), about 1.00002 of c, so the end is
	// returned directly.
	return t == d ? b + c : float(c * 1.001 * (1 - std::pow(2.0, double(t * -10 / d))) + b);
}

static float expo_in_out(float t, float b, float c, float d) {
	if (t == 0) {
		return b;
	}
	if (t == d) {
		return b + c;
	}
	const float u = (t + t) / d;
	const double half = c * 0.5f;
	if (u < 1) {
		return half * std::pow(2.0, double((u - 1) * 10)) + b - c * 0.0005;
	}
	return half * 1.0005 * (2 - std::pow(2.0, double((u - 1) * -10))) + b;
}

static float elastic_in(float t, float b, float c, float d) {
	const float s = t / d;
	if (t == 0 || s == 1) {
		return t == 0 ? b : b + c;
	}
	const float period = d * 0.3f;
	// The swing doubles with each tenth of d and reaches c at the end.
	const float amplitude = c * std::pow(2.0, double(10 * (s - 1)));
	// The quarter period shifts the sine to -1 at s = 1, so that the curve arrives at b + c on a
	// peak.
	return b - amplitude * std::sin(double(((s - 1) * d - period * 0.25f) * TWO_PI / period));
}

static float elastic_out(float t, float b, float c, float d) {
	const float s = t / d;
	if (t == 0 || s == 1) {
		return t == 0 ? b : b + c;
	}
	const float period = d * 0.3f;
	// The sine starts at -1, which cancels the added c and leaves b. It first crosses b + c at s =
	// 0.075, a quarter of the period, and then swings around it ever more weakly.
	return c * std::pow(2.0, double(-10 * s)) * std::sin(double((s * d - period * 0.25f) * TWO_PI / period)) + c + b;
}

static float elastic_in_out(float t, float b, float c, float d) {
	const float u = (t + t) / d;
	if (t == 0 || u == 2) {
		return t == 0 ? b : b + c;
	}
	const float period = d * (0.3f * 1.5f);
	const double wave = std::sin(double(((u - 1) * d - period * 0.25f) * TWO_PI / period));
	// The exponent is negative on both sides of the middle, so the swing is widest at u = 1. There
	// the sine is -1 and both formulas below give b + c / 2.
	const float amplitude = c * std::pow(2.0, double((u < 1 ? 10 : -10) * (u - 1)));
	return u < 1 ? float(b - 0.5 * amplitude * wave) : float(0.5 * amplitude * wave + c + b);
}

static float cubic_in(float t, float b, float c, float d) {
	const float s = t / d;
	return s * c * s * s + b;
}

static float cubic_out(float t, float b, float c, float d) {
	const float s = t / d - 1;
	return (s * s * s + 1) * c + b;
}

static float cubic_in_out(float t, float b, float c, float d) {
	const float u = (t + t) / d;
	const float rest = u - 2;
	return u < 1 ? c * 0.5f * (u * u * u) + b : c * 0.5f * (rest * rest * rest + 2) + b;
}

static float circ_in(float t, float b, float c, float d) {
	const float s = t / d;
	// Needs t within d, as the root of a negative number is NaN. For s = 0.6 the root is 0.8,
	// which gives b + 0.2 * c.
	return b - c * (std::sqrt(double(1 - s * s)) - 1);
}

static float circ_out(float t, float b, float c, float d) {
	const float s = t / d - 1;
	return c * std::sqrt(double(1 - s * s)) + b;
}

static float circ_in_out(float t, float b, float c, float d) {
	const float u = (t + t) / d;
	const double half = c * 0.5f;
	const float rest = u - 2;
	return u < 1 ? float(b - half * (std::sqrt(double(1 - u * u)) - 1)) : float(half * (std::sqrt(double(1 - rest * rest)) + 1) + b);
}

static float bounce_out(float t, float b, float c, float d) {
	float s = t / d;
	float height = 0;
	if (s < 4 / 11.0f) {
		// The first fall.
	} else if (s < 8 / 11.0f) {
		// Each later branch moves s so that 0 is the lowest point of its bounce, and height is the
		// share of c there. The pieces meet at exactly 1: 7.5625 * (4 / 11)^2 is 1, and so is
		// 7.5625 * (2 / 11)^2 + 0.75. Changing one constant alone tears the curve apart.
		s -= 6 / 11.0f;
		height = 0.75f;
	} else if (s < 10 / 11.0) {
		s -= 9 / 11.0f;
		height = 0.9375f;
	} else {
		s -= 21 / 22.0f;
		height = 0.984375f;
	}
	return c * (7.5625f * s * s + height) + b;
}

// Plays bounce_out backwards. It passes 0 as the start because b is added here; at t = 0 the inner
// call gives c, which leaves b.
static float bounce_in(float t, float b, float c, float d) { return c - bounce_out(d - t, 0, c, d) + b; }

static float bounce_in_out(float t, float b, float c, float d) { return halves<bounce_in, bounce_out>(t, b, c, d); }

// Makes the curve go about 10% of c past its end: back_in is lowest near s = 0.42, at roughly b -
// 0.1 * c.
constexpr float OVERSHOOT = 1.70158f;

static float back_in(float t, float b, float c, float d) {
	const float s = t / d;
	return s * c * s * ((OVERSHOOT + 1) * s - OVERSHOOT) + b;
}

static float back_out(float t, float b, float c, float d) {
	const float s = t / d - 1;
	return c * (s * s * ((OVERSHOOT + 1) * s + OVERSHOOT) + 1) + b;
}

static float back_in_out(float t, float b, float c, float d) {
	// Each half covers only half of c, so the constant has to grow for the curve to still go about
	// 10% of the whole c too far.
	constexpr float overshoot = OVERSHOOT * 1.525f;
	const float u = (t + t) / d;
	const float rest = u - 2;
	return u < 1 ? c * 0.5f * (((overshoot + 1) * u - overshoot) * u * u) + b
				 : c * 0.5f * (((overshoot + 1) * rest + overshoot) * rest * rest + 2) + b;
}

// The columns are slow start, slow end, both, and fast start and end with a slow middle. Indexes
// passed to run select by position, so reordering rows or columns changes which curve a caller
// gets.
constexpr Function FUNCTIONS[TRANSITION_COUNT][EASE_COUNT] = {
	{ linear, linear, linear, linear },
	{ sine_in, sine_out, sine_in_out, halves<sine_out, sine_in> },
	{ power_in<5>, power_out<5>, power_in_out<5>, halves<power_out<5>, power_in<5>> },
	{ power_in<4>, power_out<4>, power_in_out<4>, halves<power_out<4>, power_in<4>> },
	{ power_in<2>, quad_out, quad_in_out, halves<quad_out, power_in<2>> },
	{ expo_in, expo_out, expo_in_out, halves<expo_out, expo_in> },
	{ elastic_in, elastic_out, elastic_in_out, halves<elastic_out, elastic_in> },
	{ cubic_in, cubic_out, cubic_in_out, halves<cubic_out, cubic_in> },
	{ circ_in, circ_out, circ_in_out, halves<circ_out, circ_in> },
	{ bounce_in, bounce_out, bounce_in_out, halves<bounce_out, bounce_in> },
	{ back_in, back_out, back_in_out, halves<back_out, back_in> },
};

// Both indexes must lie within the table, and d must not be 0, since the curves divide by it.
// Nothing limits t to the range from 0 to d here.
float run(int p_transition, int p_ease, float t, float b, float c, float d) { return FUNCTIONS[p_transition][p_ease](t, b, c, d); }

}
