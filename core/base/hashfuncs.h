// Hash functions, and what hash maps use for a key type unless told otherwise.
#pragma once

#include "core/base/typedefs.h"

#include <bit>
#include <iterator>
#include <type_traits>

// djb2: hash * 33 + next.
constexpr uint32_t hash_djb2_one_32(uint32_t p_in, uint32_t p_prev = 5381) { return p_prev * 33 + p_in; }

constexpr uint32_t hash_djb2_buffer(const uint8_t *p_bytes, int64_t p_count, uint32_t p_prev = 5381) {
	uint32_t hash = p_prev;
	for (int64_t i = 0; i < p_count; ++i) {
		hash = hash_djb2_one_32(p_bytes[i], hash);
	}
	return hash;
}

// Thomas Wang's mix of 64 bits into 32.
constexpr uint32_t hash_one_uint64(uint64_t p_int) {
	uint64_t v = p_int;
	v = (~v) + (v << 18);
	v = v ^ (v >> 31);
	v = v * 21;
	v = v ^ (v >> 11);
	v = v * 65;
	v = v ^ (v >> 22);
	return uint32_t(v);
}

// Zero and negative zero hash alike, and so do all NaNs.
constexpr uint32_t hash_djb2_one_float(double p_in, uint32_t p_prev = 5381) {
	uint64_t bits = std::bit_cast<uint64_t>(p_in);
	if (p_in == 0.0) {
		bits = 0;
	} else if (p_in != p_in) {
		bits = 0xFFF8000000000000;
	}
	return hash_djb2_one_32(hash_one_uint64(bits), p_prev);
}

// The size of a hash table, with the remainder of a hash by it without a division.
class HashDivisor {
	uint32_t _value = 0;
	uint64_t reciprocal = 0;

	// The largest primes below the powers of two from 8 on.
	static constexpr uint32_t PRIMES[] = { 7, 13, 31, 61, 127, 251, 509, 1021, 2039, 4093, 8191, 16381, 32749, 65521, 131071, 262139,
		524287, 1048573, 2097143, 4194301, 8388593, 16777213, 33554393, 67108859, 134217689, 268435399, 536870909, 1073741789, 2147483647 };

public:
	constexpr HashDivisor() = default;
	constexpr explicit HashDivisor(uint32_t p_value) : _value(p_value), reciprocal(UINT64_MAX / p_value + 1) {}

	// A prime: it spreads keys that share a factor, and keys that follow each other stay side by side.
	static constexpr HashDivisor prime_at_least(uint32_t p_value) {
		for (const uint32_t prime : PRIMES) {
			if (prime >= p_value) {
				return HashDivisor(prime);
			}
		}
		return HashDivisor(PRIMES[std::size(PRIMES) - 1]);
	}

	constexpr uint32_t value() const { return _value; }
	constexpr uint32_t remainder(uint32_t p_hash) const {
#ifdef __SIZEOF_INT128__
		return uint32_t((static_cast<unsigned __int128>(reciprocal * p_hash) * _value) >> 64);
#else
		// The same in halves.
		const uint64_t fraction = reciprocal * p_hash;
		return uint32_t(((fraction >> 32) * _value + ((fraction & UINT32_MAX) * _value >> 32)) >> 32);
#endif
	}
};

// Classes hash themselves: `uint32_t hash() const`.
struct HashMapHasherDefault {
	template <typename T>
	static ALWAYS_INLINE uint32_t hash(const T &p_key) {
		if constexpr (std::is_pointer_v<T>) {
			// Most things are 8-byte aligned; neighbours in memory stay neighbours in a table.
			const uint64_t address = reinterpret_cast<uintptr_t>(p_key);
			return uint32_t(address >> 3) ^ uint32_t(address >> 35);

		} else if constexpr (std::is_floating_point_v<T>) {
			return hash_djb2_one_float(p_key);
		} else if constexpr (std::is_integral_v<T> || std::is_enum_v<T>) {
			if constexpr (sizeof(T) > 4) {
				return hash_one_uint64(uint64_t(p_key));
			} else {
				return uint32_t(p_key);
			}
		} else {
			return p_key.hash();
		}
	}
};

template <typename T>
struct HashMapComparatorDefault {
	static ALWAYS_INLINE bool compare(const T &p_a, const T &p_b) {
		if constexpr (std::is_floating_point_v<T>) {
			return p_a == p_b || (p_a != p_a && p_b != p_b);
		} else {
			return p_a == p_b;
		}
	}
};
