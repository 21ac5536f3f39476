// How controls show a number that moves in steps.
#pragma once

#include "core/text/ustring.h"

// With the decimals that the step has, so that a multiple of it is shown as it is. A step of 0 leaves the number its own.
String get_number_text(double p_value, double p_step);
