// What effects share: conversions of their settings that hold for any value a script can store, and memories that never go bad.
#pragma once

#include "core/math/math_funcs.h"

#include <bit>

namespace AudioMath {

inline float db_to_gain(float p_db) { return float(Math::db2linear(p_db)); }
// For every sample: in single precision.
inline float gain_to_db(float p_gain) { return float(std::log(p_gain) * 8.685889638065037); }

// What may stay in a filter or a delay line: 0 in place of a magnitude that no sound has. Arithmetic gets slow below 2^-111; what
// lies above 2^32 or is no number would go round for ever.
inline float settle(float p_value) {
	const uint32_t exponent = std::bit_cast<uint32_t>(p_value) >> 23 & 0xFF;
	return exponent - 16 < 143 ? p_value : 0;
}

// A distance in frames for counters that wrap, towards zero.
inline uint32_t to_frames(double p_count) { return std::abs(p_count) < double(1ull << 62) ? uint32_t(int64_t(p_count)) : 0; }

// The length of a ring with room for more than this many seconds. A power of two, so that a mask wraps its counters.
inline uint32_t get_ring_length(float p_mix_rate, float p_seconds) { return 1u << std::bit_width(to_frames(p_mix_rate * p_seconds)); }

// Of one side. A sound in the middle has its full volume on both.
inline float get_pan_gain(float p_gain, double p_towards) { return float(p_gain * CLAMP(1 + p_towards, 0.0, 1.0)); }

}
