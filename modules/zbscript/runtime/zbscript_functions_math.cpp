/*
 * Computes the numeric built-ins of the script language: each function reads its arguments from a
 * `Call`, works on doubles or 64-bit integers, and stores the result as the last step. Plain
 * formulas are made by three macros that check the arguments before reading them; the functions
 * written out in full treat integers apart, take vectors, wrap around or draw random numbers. A
 * failed check has already filled in the error and a nil result, so the function just returns. The
 * random functions share the generator behind `Math`, so a seed set by one call shapes the later
 * draws of the others.
 */
#include "core/algorithms/random_pcg.h"
#include "modules/zbscript/runtime/zbscript_functions_internal.h"

#include <bit>

namespace ScriptFunctions {

// Functions of numbers alone, each an expression of its arguments x, y and z.
#define OF_ONE(m_name, m_result)                                                                                                           \
	void m_name(const Call &p_call) {                                                                                                      \
		if (p_call.check_numbers(0, 1)) {                                                                                                  \
			const double x = p_call.number(0);                                                                                             \
			p_call.give(m_result);                                                                                                         \
		}                                                                                                                                  \
	}
// The type of the expression picks the overload of `give`: a bool stays a bool, a double a real. A
// plain int would fit the three overloads equally badly and not compile, hence the `int64_t` casts
// in some of the expressions below.
#define OF_TWO(m_name, m_result)                                                                                                           \
	void m_name(const Call &p_call) {                                                                                                      \
		if (p_call.check_numbers(0, 2)) {                                                                                                  \
			const double x = p_call.number(0), y = p_call.number(1);                                                                       \
			p_call.give(m_result);                                                                                                         \
		}                                                                                                                                  \
	}
#define OF_THREE(m_name, m_result)                                                                                                         \
	void m_name(const Call &p_call) {                                                                                                      \
		if (p_call.check_numbers(0, 3)) {                                                                                                  \
			const double x = p_call.number(0), y = p_call.number(1), z = p_call.number(2);                                                 \
			p_call.give(m_result);                                                                                                         \
		}                                                                                                                                  \
	}

// The `std::` and `Math::` prefixes are needed: inside a function called `sin`, the bare name
// means that function itself, which takes a `Call`.
OF_ONE(sin, std::sin(x))
OF_ONE(cos, std::cos(x))
OF_ONE(tan, std::tan(x))
OF_ONE(sinh, std::sinh(x))
OF_ONE(cosh, std::cosh(x))
OF_ONE(tanh, std::tanh(x))
OF_ONE(asin, std::asin(x))
OF_ONE(acos, std::acos(x))
OF_ONE(atan, std::atan(x))
OF_ONE(sqrt, std::sqrt(x))
OF_ONE(floor, std::floor(x))
OF_ONE(ceil, std::ceil(x))
OF_ONE(round, Math::round(x))
OF_ONE(log, std::log(x))
OF_ONE(exp, std::exp(x))
OF_ONE(is_nan, Math::is_nan(x))
OF_ONE(is_inf, Math::is_inf(x))
OF_ONE(step_decimals, int64_t(Math::step_decimals(x)))
OF_ONE(deg2rad, Math::deg2rad(x))
OF_ONE(rad2deg, Math::rad2deg(x))
OF_ONE(linear2db, Math::linear2db(x))
OF_ONE(db2linear, Math::db2linear(x))
// The square of the usual tolerance.
OF_ONE(is_zero_approx, std::fabs(double(real_t(x))) < 1.0000000000000002e-10)

OF_TWO(atan2, std::atan2(x, y))
OF_TWO(fmod, std::fmod(x, y))
OF_TWO(fposmod, Math::fposmod(x, y))
OF_TWO(pow, std::pow(x, y))
OF_TWO(is_equal_approx, Math::is_equal_approx(real_t(x), real_t(y)))
OF_TWO(ease, Math::ease(x, y))
OF_TWO(stepify, Math::stepify(x, y))
OF_TWO(rand_range, Math::random(x, y))

OF_THREE(inverse_lerp, (z - x) / (y - x))
OF_THREE(dectime, Math::dectime(x, y, z))

#undef OF_ONE
#undef OF_TWO
#undef OF_THREE

void decimals(const Call &p_call) {
	// The result and any error are stored by the function that took this one's place; what follows
	// adds only the warning.
	step_decimals(p_call);
	static bool warned = false;
	// The flag is exchanged only after a call that succeeded, so a call with a wrong argument does
	// not use up the single warning.
	if (p_call.error.error == Variant::CallError::CALL_OK && !std::exchange(warned, true)) {
		err_print_error("ZBScriptFunctions::call", "modules/zbscript/zbscript_functions", __LINE__,
				"This method has been deprecated and will be removed in the future.",
				"ZBScript method 'decimals' is deprecated and has been renamed to 'step_decimals', please update your code accordingly.",
				ERROR_TYPE_WARNING);
	}
}

void posmod(const Call &p_call) {
	if (!p_call.check_numbers(0, 2)) {
		return;
	}
	// Both are read as int but kept in 64 bits, so that the smallest int divided by -1 cannot
	// overflow. A zero divisor gives 0 instead of dividing.
	const int64_t value = int(p_call[0]), divisor = int(p_call[1]);
	int64_t rest = divisor ? value % divisor : 0;
	// The remainder in C++ takes the sign of the value; here it must take that of the divisor. For
	// -7 and 3 the rest is -1, which becomes 2; for 7 and -3 it is 1, which becomes -2.
	if ((rest < 0 && divisor > 0) || (rest > 0 && divisor < 0)) {
		rest += divisor;
	}
	p_call.give(rest);
}

void abs(const Call &p_call) {
	if (p_call[0].get_type() == Variant::INT) {
		const int64_t value = p_call.integer(0);
		// Negated without sign, since the smallest integer has no positive counterpart: it comes
		// back as itself instead of overflowing.
		p_call.give(value < 0 ? int64_t(-uint64_t(value)) : value);
	} else if (p_call.check(0, Variant::REAL)) {
		p_call.give(std::fabs(p_call.number(0)));
	}
}

void sign(const Call &p_call) {
	if (p_call[0].get_type() == Variant::INT) {
		p_call.give(int64_t((p_call.integer(0) > 0) - (p_call.integer(0) < 0)));
	} else if (p_call.check(0, Variant::REAL)) {
		const double value = p_call.number(0);
		// Not-a-number fails both comparisons and therefore gives 0.
		p_call.give(value < 0 ? -1.0 : (value > 0 ? 1.0 : 0.0));
	}
}

void lerp(const Call &p_call) {
	// The weight is checked first because the vector and colour cases need it too. Their own
	// arguments count only when both have the same type; any other pair has to be two numbers, or
	// the check further down fails the call.
	if (!p_call.check_numbers(2, 3)) {
		return;
	}
	const double weight = p_call.number(2);
	if (p_call[0].get_type() == p_call[1].get_type()) {
		switch (p_call[0].get_type()) {
			case Variant::VECTOR2: p_call.ret = Vector2(p_call[0]).linear_interpolate(p_call[1], weight); return;
			case Variant::VECTOR3: p_call.ret = Vector3(p_call[0]).linear_interpolate(p_call[1], weight); return;
			case Variant::COLOR: p_call.ret = Color(p_call[0]).linear_interpolate(p_call[1], weight); return;
			default: break;
		}
	}
	if (p_call.check_numbers(0, 2)) {
		p_call.give(Math::lerp(p_call.number(0), p_call.number(1), weight));
	}
}

void lerp_angle(const Call &p_call) {
	if (p_call.check_numbers(0, 3)) {
		const double from = p_call.number(0), difference = std::fmod(p_call.number(1) - from, Math_TAU);
		// Picks the shorter way round. From 0 to three quarters of a turn the difference is 1.5
		// pi; doubled and reduced by a full turn that leaves pi, and pi minus 1.5 pi is -0.5 pi, a
		// quarter turn backwards.
		const double distance = std::fmod(2.0 * difference, Math_TAU) - difference;
		p_call.give(from + distance * p_call.number(2));
	}
}

void range_lerp(const Call &p_call) {
	if (p_call.check_numbers(0, 5)) {
		const double from = p_call.number(1), to_start = p_call.number(3);
		// The place in the first range is carried over to the second without clamping: 5 in 0 to
		// 10 becomes 150 in 100 to 200, and 15 becomes 250.
		p_call.give((p_call.number(4) - to_start) * ((p_call.number(0) - from) / (p_call.number(2) - from)) + to_start);
	}
}

void smoothstep(const Call &p_call) {
	if (!p_call.check_numbers(0, 3)) {
		return;
	}
	const double from = p_call.number(0), to = p_call.number(1);
	// Without this test, ends that are nearly equal would make the division below blow up.
	if (Math::is_equal_approx(real_t(from), real_t(to))) {
		p_call.give(from);
		return;
	}
	const double t = CLAMP((p_call.number(2) - from) / (to - from), 0.0, 1.0);
	// For 2.5 between 0 and 10, t is 0.25 and the result 0.0625 * 2.5 = 0.15625.
	p_call.give(t * t * (3.0 - 2.0 * t));
}

void move_toward(const Call &p_call) {
	if (p_call.check_numbers(0, 3)) {
		const double from = p_call.number(0), to = p_call.number(1), delta = p_call.number(2), difference = to - from;
		// Lands exactly on the target when the step would reach or pass it. From 5 to 2 by 2 gives
		// 3, and from there 2, not 1. A negative step moves away from the target.
		p_call.give(delta >= std::fabs(difference) ? to : from + (difference < 0 ? -delta : delta));
	}
}

void randomize(const Call &p_call) {
	Math::randomize();
	p_call.ret = Variant();
}

void randi(const Call &p_call) { p_call.give(int64_t(Math::rand())); }

// Scales a draw of 32 bits by 2 to the power of -32, so a draw of 2147483648 gives 0.5. The
// product is made in single precision and only then widened.
void randf(const Call &p_call) { p_call.give(double(float(Math::rand()) * 0x1p-32f)); }

void seed(const Call &p_call) {
	if (p_call.check_numbers(0, 1)) {
		Math::seed(p_call[0]);
		p_call.ret = Variant();
	}
}

void rand_seed(const Call &p_call) {
	if (p_call.check_numbers(0, 1)) {
		uint64_t seed = p_call[0];
		// The draw must come before the array is built: it gets the seed's address, and the array
		// passes on the seed as the draw leaves it.
		const int drawn = int(Math::rand_from_seed(&seed));
		p_call.ret = Array{ drawn, seed };
	}
}

void polar2cartesian(const Call &p_call) {
	if (p_call.check_numbers(0, 2)) {
		const double radius = p_call.number(0), angle = p_call.number(1);
		p_call.ret = Vector2(radius * std::cos(angle), radius * std::sin(angle));
	}
}

void cartesian2polar(const Call &p_call) {
	if (p_call.check_numbers(0, 2)) {
		const double x = p_call.number(0), y = p_call.number(1);
		p_call.ret = Vector2(std::sqrt(x * x + y * y), std::atan2(y, x));
	}
}

void wrapi(const Call &p_call) {
	const int64_t value = p_call[0], min = p_call[1], max = p_call[2];
	// Lengths fit into 64 bits without a sign, whatever the numbers are.
	const auto get_distance = [min](int64_t p_to) { return p_to >= min ? uint64_t(p_to) - uint64_t(min) : uint64_t(min) - uint64_t(p_to); };
	const uint64_t range = get_distance(max);
	uint64_t place = range == 0 ? 0 : get_distance(value) % range;
	// Counted from the other end, when the value lies on the other side.
	if (place != 0 && (value > min) != (max > min)) {
		// For -1 in 0 to 5 the distance is 1, but the value lies below the start, so the place
		// becomes 5 - 1 = 4.
		place = range - place;
	}
	// With the ends swapped the place is counted downwards: 6 in 5 to 0 has distance 1, place 4
	// and result 1.
	p_call.give(int64_t(max > min ? uint64_t(min) + place : uint64_t(min) - place));
}

void wrapf(const Call &p_call) {
	const double value = p_call[0], min = p_call[1], max = p_call[2], range = max - min;
	const bool is_empty = std::fabs(double(real_t(range))) < 1.0000000000000002e-10;
	// Rounding down keeps negative values inside: for -1 in 0 to 5 the quotient -0.2 becomes -1,
	// and the result is 4. A range of nearly no length gives its start, as there is nothing to
	// divide by.
	p_call.give(is_empty ? min : value - range * std::floor((value - min) / range));
}

void max(const Call &p_call) {
	// Integers are compared as such, because a double cannot tell large neighbours apart. One real
	// argument makes the result real: 3 and 2.5 give 3.0.
	if (p_call.are_integers()) {
		p_call.give(MAX(p_call.integer(0), p_call.integer(1)));
	} else if (p_call.check_numbers(0, 2)) {
		p_call.give(MAX(p_call.number(0), p_call.number(1)));
	}
}

void min(const Call &p_call) {
	if (p_call.are_integers()) {
		p_call.give(MIN(p_call.integer(0), p_call.integer(1)));
	} else if (p_call.check_numbers(0, 2)) {
		p_call.give(MIN(p_call.number(0), p_call.number(1)));
	}
}

void clamp(const Call &p_call) {
	// The limits count as well: an integer value with one real limit is clamped and returned as a
	// real.
	if (p_call.are_integers()) {
		p_call.give(CLAMP(p_call.integer(0), p_call.integer(1), p_call.integer(2)));
	} else if (p_call.check_numbers(0, 3)) {
		p_call.give(CLAMP(p_call.number(0), p_call.number(1), p_call.number(2)));
	}
}

void nearest_po2(const Call &p_call) {
	if (p_call.check_numbers(0, 1)) {
		// Only the low 32 bits of the integer take part; 5 gives 8.
		p_call.give(int64_t(next_power_of_2(uint32_t(int64_t(p_call[0])))));
	}
}

} // namespace ScriptFunctions
