#include "scene/gui/controls/number_text.h"

#include "core/math/math_funcs.h"

#include <limits>

// Digits that only the rounding to `p_precision` has brought don't count: 1/3 has as many as a float tells apart.
static int count_decimals(double p_number, double p_precision) {
	constexpr int MAX_DECIMALS = 16;
	int decimals = 0;
	for (double digits = std::abs(p_number); decimals < MAX_DECIMALS && std::abs(digits - std::round(digits)) > digits * p_precision;
			digits *= 10) {
		++decimals;
	}
	return decimals;
}

String get_number_text(double p_value, double p_step) {
	constexpr double SMALLEST_STEP = 1e-13;
	constexpr double FLOAT_PRECISION = std::numeric_limits<float>::epsilon() / 2;
	constexpr double VALUE_PRECISION = 1e-14;
	const int decimals = p_step < SMALLEST_STEP ? count_decimals(p_value, VALUE_PRECISION) : count_decimals(p_step, FLOAT_PRECISION);
	return String::num(p_value, decimals);
}
