// Whole numbers from what scripts and files give: a plain cast is undefined for what no int can hold.
#pragma once

#include "core/math/vector2.h"

#include <cmath>
#include <cstdint>

// Towards zero. What no int can hold becomes the nearest that can.
inline int truncate_to_int(double p_value) { return std::isnan(p_value) ? 0 : int(CLAMP(p_value, double(INT32_MIN), double(INT32_MAX))); }

inline Vector2i truncate_to_int(const Vector2 &p_value) { return Vector2i(truncate_to_int(p_value.x), truncate_to_int(p_value.y)); }
