/*
 * Inverts, straightens, rescales and blends 2D transforms. The in-place methods do the work, and
 * their const twins call them on a copy. Both inversions change the axes before the origin,
 * because the new origin is computed through the new axes.
 */
#include "core/math/transform_2d.h"

#include "core/base/error_macros.h"
#include "core/text/ustring.h"

void Transform2D::invert() {
	SWAP(elements[0].y, elements[1].x);
	elements[2] = basis_xform(-elements[2]);
}

Transform2D Transform2D::inverse() const {
	Transform2D transform = *this;
	transform.invert();
	return transform;
}

void Transform2D::affine_invert() {
	const real_t det = basis_determinant();
	FAIL_IF(det == 0);
	const real_t idet = 1 / det;
	// Axes (2, 0) and (0, 4) with origin (6, 8) have determinant 8: the axes become (0.5, 0) and
	// (0, 0.25), and the origin (-3, -2).
	SWAP(elements[0].x, elements[1].y);
	elements[0] *= Vector2(idet, -idet);
	elements[1] *= Vector2(-idet, idet);
	elements[2] = basis_xform(-elements[2]);
}

Transform2D Transform2D::affine_inverse() const {
	Transform2D transform = *this;
	transform.affine_invert();
	return transform;
}

void Transform2D::orthonormalize() {
	elements[0].normalize();
	elements[1] = (elements[1] - elements[0] * elements[0].dot(elements[1])).normalized();
}

Transform2D Transform2D::orthonormalized() const {
	Transform2D transform = *this;
	transform.orthonormalize();
	return transform;
}

void Transform2D::set_rotation(real_t p_rotation) {
	// Read before the axes are replaced. A negative second scale brings the mirroring back; skew
	// is lost.
	const Size2 scale = get_scale();
	*this = Transform2D(p_rotation, elements[2]);
	set_scale(scale);
}

void Transform2D::set_scale(const Size2 &p_scale) {
	elements[0] = elements[0].normalized() * p_scale.x;
	elements[1] = elements[1].normalized() * p_scale.y;
}

Transform2D Transform2D::interpolate_with(const Transform2D &p_to, real_t p_weight) const {
	const real_t r1 = get_rotation(), r2 = p_to.get_rotation();
	const Vector2 from(std::cos(r1), std::sin(r1)), to(std::cos(r2), std::sin(r2));
	// Rounding can push the dot product past 1, where `acos` gives NaN.
	const real_t cosine = CLAMP(from.dot(to), real_t(-1), real_t(1));

	Vector2 direction;
	// Nearly equal directions leave too little for `across` to be normalized well, so they are
	// mixed in a straight line.
	if (cosine > 0.9995) {
		direction = from.linear_interpolate(to, p_weight).normalized();
	} else {
		const real_t angle = p_weight * std::acos(cosine);
		const Vector2 across = (to - from * cosine).normalized();
		direction = from * std::cos(angle) + across * std::sin(angle);
	}

	Transform2D transform(direction.angle(), elements[2].linear_interpolate(p_to.elements[2], p_weight));
	const Size2 scale = get_scale().linear_interpolate(p_to.get_scale(), p_weight);
	transform[0] *= scale.x;
	transform[1] *= scale.y;
	return transform;
}

Transform2D::operator String() const { return String(elements[0]) + ", " + String(elements[1]) + ", " + String(elements[2]); }
