// Between the engine's math types and those of the Bullet library, which wants transforms without scale.
#pragma once

#include "core/math/transform.h"

#include <LinearMath/btTransform.h>

// What is shorter than this, squared, has no direction.
inline constexpr float BULLET_NO_LENGTH = 1.4210855e-14f;

inline btVector3 to_bullet(const Vector3 &p_vector) { return btVector3(p_vector.x, p_vector.y, p_vector.z); }
inline Vector3 from_bullet(const btVector3 &p_vector) { return Vector3(p_vector.x(), p_vector.y(), p_vector.z()); }

inline Basis from_bullet(const btMatrix3x3 &p_basis) {
	return Basis::from_rows(from_bullet(p_basis[0]), from_bullet(p_basis[1]), from_bullet(p_basis[2]));
}

inline btTransform to_bullet(const Transform &p_transform) {
	const Vector3 *rows = p_transform.basis.elements;
	return btTransform(btMatrix3x3(rows[0].x, rows[0].y, rows[0].z, rows[1].x, rows[1].y, rows[1].z, rows[2].x, rows[2].y, rows[2].z),
			to_bullet(p_transform.origin));
}
inline Transform from_bullet(const btTransform &p_transform) {
	return Transform(from_bullet(p_transform.getBasis()), from_bullet(p_transform.getOrigin()));
}

// Just the turn and the place. Axes that have no length are made from the others. Bullet knows no mirrored ones: all three axes of such a
// basis are turned round, which the scale tells.
btTransform to_bullet_unscaled(const Transform &p_transform);
inline Vector3 get_bullet_scale(const Basis &p_basis) {
	return p_basis.determinant() < 0 ? -p_basis.get_scale_abs() : p_basis.get_scale_abs();
}

// Bullet bears neither: one such number spreads to everything it touches, and some of its loops never end.
inline bool is_finite(const Vector3 &p_vector) {
	return std::isfinite(p_vector.x) && std::isfinite(p_vector.y) && std::isfinite(p_vector.z);
}
inline bool is_finite(const Transform &p_transform) {
	const Basis &basis = p_transform.basis;
	return is_finite(basis[0]) && is_finite(basis[1]) && is_finite(basis[2]) && is_finite(p_transform.origin);
}

// Bullet walks over a height map cell by cell, along the whole of a ray.
inline constexpr float BULLET_MAX_RAY_LENGTH = 1e6f;
