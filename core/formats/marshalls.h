// The binary form of values, which files, packets and the debugger carry, and the numbers it is made of.
//
// A value is a 32-bit header with its type and flags, then its body, padded to a multiple of 4 bytes. Everything is
// little-endian.
//
//	Vector<uint8_t> bytes;
//	Error err = encode_variant(value, bytes);
//	err = decode_variant(copy, bytes.ptr(), bytes.size());
//
// The calls keep no state and may run on any thread.
#pragma once

#include "core/base/error_list.h"
#include "core/base/typedefs.h"

#include <bit>

class Variant;
template <typename T>
class Vector;

static_assert(std::endian::native == std::endian::little, "Stored numbers are copied as they are.");

inline void encode_uint32(uint32_t p_uint, uint8_t *p_arr) { memcpy(p_arr, &p_uint, sizeof(p_uint)); }

template <typename T>
T _decode_number(const uint8_t *p_arr) {
	T number;
	memcpy(&number, p_arr, sizeof(number));
	return number;
}
inline uint16_t decode_uint16(const uint8_t *p_arr) { return _decode_number<uint16_t>(p_arr); }
inline uint32_t decode_uint32(const uint8_t *p_arr) { return _decode_number<uint32_t>(p_arr); }

// Puts the encoding behind what the bytes hold. Objects travel whole, as their class and stored properties, or as their instance
// id. What is nested too deeply becomes nil. Fails, with the bytes as they were, only when they would pass 2 GiB.
Error encode_variant(const Variant &p_variant, Vector<uint8_t> &r_bytes, bool p_full_objects = false);
// Into the caller's own buffer, in two passes: without a buffer it only measures. With whole objects, whose getters may answer
// differently each time, the second pass may need more room than the first one said: use the form above.
Error encode_variant(const Variant &p_variant, uint8_t *r_buffer, int &r_len, bool p_full_objects = false);
// How long the encoding is. Stops when it passes the limit and says one byte more than that.
int measure_variant(const Variant &p_variant, int p_limit, bool p_full_objects = false);

// Takes any bytes. `r_len` receives how many of them the value occupied. Whole objects are refused unless they are allowed:
// whoever sends them creates instances of any class and sets their properties. An id becomes an `EncodedObjectAsID`.
Error decode_variant(Variant &r_variant, const uint8_t *p_buffer, int p_len, int *r_len = nullptr, bool p_allow_objects = false);
