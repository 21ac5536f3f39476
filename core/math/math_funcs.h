// Scalar functions: the C library's under this name, and what it lacks.
#pragma once

#include "core/math/math_defs.h"

#include <cmath>

namespace Math {

using std::abs;
using std::acos;
using std::asin;
using std::atan;
using std::atan2;
using std::ceil;
using std::cos;
using std::cosh;
using std::exp;
using std::floor;
using std::fmod;
using std::log;
using std::pow;
using std::sin;
using std::sinh;
using std::sqrt;
using std::tan;
using std::tanh;

inline bool is_nan(double p_value) { return std::isnan(p_value); }
// True for everything that is not finite, NaN included.
inline bool is_inf(double p_value) { return !std::isfinite(p_value); }

constexpr float deg2rad(float p_degrees) { return p_degrees * Math_PI / 180.0; }
constexpr double deg2rad(double p_degrees) { return p_degrees * Math_PI / 180.0; }
constexpr float rad2deg(float p_radians) { return p_radians * 180.0 / Math_PI; }
constexpr double rad2deg(double p_radians) { return p_radians * 180.0 / Math_PI; }

inline double linear2db(double p_linear) { return std::log(p_linear) * 8.6858896380650365530225783783321; }
inline double db2linear(double p_db) { return std::exp(p_db * 0.11512925464970228420089957273422); }

constexpr float lerp(float p_from, float p_to, float p_weight) { return p_from + (p_to - p_from) * p_weight; }
constexpr double lerp(double p_from, double p_to, double p_weight) { return p_from + (p_to - p_from) * p_weight; }

// Halves go away from zero.
inline double round(double p_value) { return p_value >= 0 ? std::floor(p_value + 0.5) : -std::floor(0.5 - p_value); }

// The remainder with the sign of the divisor, and never a negative zero.
inline float fposmod(float p_value, float p_divisor) {
	float rest = std::fmod(p_value, p_divisor);
	if ((rest < 0 && p_divisor > 0) || (rest > 0 && p_divisor < 0)) {
		rest += p_divisor;
	}
	return rest + 0.0f;
}
inline double fposmod(double p_value, double p_divisor) {
	double rest = std::fmod(p_value, p_divisor);
	if ((rest < 0 && p_divisor > 0) || (rest > 0 && p_divisor < 0)) {
		rest += p_divisor;
	}
	return rest + 0.0;
}

// The tolerance follows the first operand only: `is_equal_approx(a, b)` and `is_equal_approx(b, a)` may differ.
inline bool is_equal_approx(real_t p_a, real_t p_b) {
	if (p_a == p_b) {
		return true;
	}
	real_t tolerance = CMP_EPSILON * std::abs(p_a);
	if (tolerance < CMP_EPSILON) {
		tolerance = CMP_EPSILON;
	}
	return std::abs(p_a - p_b) < tolerance;
}
inline bool is_zero_approx(real_t p_value) { return std::abs(p_value) < real_t(CMP_EPSILON2); }

// Near in absolute terms, or near compared with the mean magnitude of both.
inline bool is_equal_approx_ratio(real_t p_a, real_t p_b) {
	const real_t difference = std::abs(p_a - p_b);
	if (difference == 0 || difference < CMP_EPSILON) {
		return true;
	}
	const real_t mean = (std::abs(p_a) + std::abs(p_b)) * 0.5f;
	return difference / mean < UNIT_EPSILON;
}

// What `is_normalized` of every vector and quaternion asks of its squared length.
inline bool is_unit_squared_length(real_t p_length_squared) {
	return p_length_squared == 1 || std::abs(p_length_squared - 1) < UNIT_EPSILON;
}

// The nearest multiple of the step, halves upwards; a step of 0 changes nothing.
inline double stepify(double p_value, double p_step) { return p_step == 0 ? p_value : std::floor(p_value / p_step + 0.5) * p_step; }
// Easing of p_x in 0 .. 1: above 0 eases in (or out, below 1), below 0 in and out, 1 is a straight line and 0 always gives 0.
double ease(double p_x, double p_curve);
// The value moved towards zero by `p_amount * p_step`, stopping there.
double dectime(double p_value, double p_amount, double p_step);

// The first of a list of primes, each about twice the last, that is above the value: sizes for hash tables. 0 past its end.
uint32_t larger_prime(uint32_t p_value);

// How many decimals a value shows that moves in this step. The second form takes a step of 0 as "all of them", 16.
int step_decimals(double p_step);
int range_step_decimals(double p_step);

// The engine's own generator (core/algorithms/random_pcg.h). It has no lock: callers on several threads take turns themselves.
uint32_t rand();
void seed(uint64_t p_seed);
void randomize();
float random(float p_from, float p_to);
double random(double p_from, double p_to);
int random(int p_from, int p_to);
// One draw from a sequence of the caller's own; the seed moves on to the next draw.
uint32_t rand_from_seed(uint64_t *r_seed);

} // namespace Math
