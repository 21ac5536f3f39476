// Four numbers, or four vectors, that are worked on at once, for the few loops that are worth it. Nothing else should need them: plain
// code over `Vector3` reads better.
//
// Comparing gives a mask for `select`. Like their plain counterparts, `MIN` and `MAX` give the second operand when one is no number.
#pragma once

#include "core/math/basis.h"

#ifdef __SSE__
#include <xmmintrin.h>
#endif

using Real4 = float __attribute__((vector_size(16)));
using Mask4 = int32_t __attribute__((vector_size(16)));
static_assert(sizeof(Real4) == 4 * sizeof(real_t));

inline Real4 real4(real_t p_value) { return Real4{ p_value, p_value, p_value, p_value }; }
inline Real4 select(Mask4 p_mask, Real4 p_a, Real4 p_b) { return Real4((Mask4(p_a) & p_mask) | (Mask4(p_b) & ~p_mask)); }
inline bool any(Mask4 p_mask) {
	const auto halves = (int64_t __attribute__((vector_size(16))))(p_mask);
	return (halves[0] | halves[1]) != 0;
}

// The same names for one number and for four.
inline real_t lesser(real_t p_a, real_t p_b) { return p_a < p_b ? p_a : p_b; }
inline real_t greater(real_t p_a, real_t p_b) { return p_a > p_b ? p_a : p_b; }
inline real_t magnitude(real_t p_a) { return std::abs(p_a); }
inline real_t square_root(real_t p_a) { return std::sqrt(p_a); }
#ifdef __SSE__
inline Real4 lesser(Real4 p_a, Real4 p_b) { return _mm_min_ps(p_a, p_b); }
inline Real4 greater(Real4 p_a, Real4 p_b) { return _mm_max_ps(p_a, p_b); }
inline Real4 square_root(Real4 p_a) { return _mm_sqrt_ps(p_a); }
#else
inline Real4 lesser(Real4 p_a, Real4 p_b) { return select(p_a < p_b, p_a, p_b); }
inline Real4 greater(Real4 p_a, Real4 p_b) { return select(p_a > p_b, p_a, p_b); }
inline Real4 square_root(Real4 p_a) { return Real4{ std::sqrt(p_a[0]), std::sqrt(p_a[1]), std::sqrt(p_a[2]), std::sqrt(p_a[3]) }; }
#endif
inline Real4 magnitude(Real4 p_a) { return Real4(Mask4(p_a) & 0x7fffffff); }

struct Vector3x4 {
	Real4 x;
	Real4 y;
	Real4 z;

	void set(int p_index, const Vector3 &p_v) {
		x[p_index] = p_v.x;
		y[p_index] = p_v.y;
		z[p_index] = p_v.z;
	}
	Vector3 get(int p_index) const { return Vector3(x[p_index], y[p_index], z[p_index]); }

	Real4 dot(const Vector3x4 &p_v) const { return x * p_v.x + y * p_v.y + z * p_v.z; }
	Real4 dot(const Vector3 &p_v) const { return x * p_v.x + y * p_v.y + z * p_v.z; }
	Vector3x4 operator*(Real4 p_scalar) const { return { x * p_scalar, y * p_scalar, z * p_scalar }; }
};

// The transposed basis applied.
inline Vector3 xform_inv(const Basis &p_basis, const Vector3 &p_v) { return p_basis.xform_inv(p_v); }
inline Vector3x4 xform_inv(const Basis &p_basis, const Vector3x4 &p_v) {
	const Vector3 *rows = p_basis.elements;
	return { p_v.x * rows[0].x + p_v.y * rows[1].x + p_v.z * rows[2].x, p_v.x * rows[0].y + p_v.y * rows[1].y + p_v.z * rows[2].y,
		p_v.x * rows[0].z + p_v.y * rows[1].z + p_v.z * rows[2].z };
}
