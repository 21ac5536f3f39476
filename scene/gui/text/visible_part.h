// For labels that show their text bit by bit: how many of its characters a part of it has.
#pragma once

#include <cmath>

inline int count_visible_characters(int p_total, float p_part) {
	// A part that was worked out from a number of characters gives the same number again, though both sums are rounded.
	return int(std::nextafter(float(p_total) * p_part, INFINITY));
}
