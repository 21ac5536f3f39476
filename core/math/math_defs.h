// Constants and small enumerations that the math value types share.
#pragma once

#include "core/base/typedefs.h"

// Tolerance of approximate comparisons, absolute near zero and relative above 1.
constexpr double CMP_EPSILON = 0.00001;
constexpr double CMP_EPSILON2 = 1e-10;
// Tolerance of squared lengths that should be 1.
constexpr double UNIT_EPSILON = 0.001;

// Doubles, so that angles are narrowed once, when they are stored.
constexpr double Math_PI = 3.14159265358979323846;
constexpr double Math_TAU = 6.28318530717958647692;
constexpr double Math_SQRT12 = 0.70710678118654752440;

// Winding of a triangle's corners as seen from the side its normal points to.
enum ClockDirection : int {
	CLOCKWISE,
	COUNTERCLOCKWISE,
};

enum Margin : int {
	MARGIN_LEFT,
	MARGIN_TOP,
	MARGIN_RIGHT,
	MARGIN_BOTTOM,
};
