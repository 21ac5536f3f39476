// The few types and helpers that every file may use.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <utility>

// One character of text: an unsigned 16-bit unit on every system.
using CharType = char16_t;

// Scalar of every math value type.
using real_t = float;

#define ALWAYS_INLINE __attribute__((always_inline)) inline
#define NEVER_INLINE __attribute__((noinline, cold))
#define likely(m_condition) __builtin_expect(!!(m_condition), 1)
#define unlikely(m_condition) __builtin_expect(!!(m_condition), 0)

#define STRINGIFY_TOKEN(m_x) #m_x
#define STRINGIFY(m_x) STRINGIFY_TOKEN(m_x)

template <typename T>
constexpr T ABS(T p_value) {
	return p_value < 0 ? -p_value : p_value;
}

template <typename T>
constexpr T SIGN(T p_value) {
	return p_value < 0 ? T(-1) : T(1);
}

template <typename T>
constexpr T MIN(T p_a, T p_b) {
	return p_a < p_b ? p_a : p_b;
}

template <typename T>
constexpr T MAX(T p_a, T p_b) {
	return p_a > p_b ? p_a : p_b;
}

template <typename T>
constexpr T CLAMP(T p_value, T p_min, T p_max) {
	return p_value < p_min ? p_min : (p_value > p_max ? p_max : p_value);
}

template <typename T>
constexpr void SWAP(T &r_a, T &r_b) {
	T kept = std::move(r_a);
	r_a = std::move(r_b);
	r_b = std::move(kept);
}

// The smallest power of two that is not below p_value; 0 for 0.
constexpr uint32_t next_power_of_2(uint32_t p_value) {
	if (p_value == 0) {
		return 0;
	}
	--p_value;
	p_value |= p_value >> 1;
	p_value |= p_value >> 2;
	p_value |= p_value >> 4;
	p_value |= p_value >> 8;
	p_value |= p_value >> 16;
	return p_value + 1;
}

// Nesting that every walk over values (reading, writing, hashing, comparing, deep copying) stops at, with a report.
constexpr int MAX_VALUE_DEPTH = 512;

// Less-than of the type itself; what ordered containers and sorts use unless told otherwise.
template <typename T>
struct Comparator {
	ALWAYS_INLINE bool operator()(const T &p_a, const T &p_b) const { return p_a < p_b; }
};
