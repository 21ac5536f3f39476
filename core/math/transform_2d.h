// Placement in the plane: x axis, y axis and origin, each a column. `a * b` applies b first. Angles are radians.
#pragma once

#include "core/math/rect2.h"

struct Transform2D {
	Vector2 elements[3] = { Vector2(1, 0), Vector2(0, 1), Vector2(0, 0) };

	constexpr Transform2D() = default;
	constexpr Transform2D(const Vector2 &p_x_axis, const Vector2 &p_y_axis, const Vector2 &p_origin) :
			elements{ p_x_axis, p_y_axis, p_origin } {}
	constexpr Transform2D(real_t p_xx, real_t p_xy, real_t p_yx, real_t p_yy, real_t p_ox, real_t p_oy) :
			elements{ Vector2(p_xx, p_xy), Vector2(p_yx, p_yy), Vector2(p_ox, p_oy) } {}
	Transform2D(real_t p_rotation, const Vector2 &p_origin) {
		const real_t c = std::cos(p_rotation), s = std::sin(p_rotation);
		*this = Transform2D(Vector2(c, s), Vector2(-s, c), p_origin);
	}

	constexpr Vector2 &operator[](int p_column) { return elements[p_column]; }
	constexpr const Vector2 &operator[](int p_column) const { return elements[p_column]; }
	constexpr const Vector2 &get_origin() const { return elements[2]; }
	constexpr void set_origin(const Vector2 &p_origin) { elements[2] = p_origin; }

	constexpr bool operator==(const Transform2D &p_t) const {
		return elements[0] == p_t.elements[0] && elements[1] == p_t.elements[1] && elements[2] == p_t.elements[2];
	}
	constexpr bool operator!=(const Transform2D &p_t) const { return !(*this == p_t); }
	bool is_equal_approx(const Transform2D &p_t) const {
		return elements[0].is_equal_approx(p_t.elements[0]) && elements[1].is_equal_approx(p_t.elements[1]) &&
				elements[2].is_equal_approx(p_t.elements[2]);
	}

	constexpr real_t tdotx(const Vector2 &p_v) const { return elements[0].x * p_v.x + elements[1].x * p_v.y; }
	constexpr real_t tdoty(const Vector2 &p_v) const { return elements[0].y * p_v.x + elements[1].y * p_v.y; }

	// `basis_xform` leaves the origin out. The `_inv` forms go back by the transposed axes: exact only when those are
	// orthonormal.
	constexpr Vector2 basis_xform(const Vector2 &p_v) const { return Vector2(tdotx(p_v), tdoty(p_v)); }
	constexpr Vector2 basis_xform_inv(const Vector2 &p_v) const { return Vector2(elements[0].dot(p_v), elements[1].dot(p_v)); }
	constexpr Vector2 xform(const Vector2 &p_v) const { return basis_xform(p_v) + elements[2]; }
	constexpr Vector2 xform_inv(const Vector2 &p_v) const { return basis_xform_inv(p_v - elements[2]); }
	// The upright rectangle around the transformed one.
	constexpr Rect2 xform(const Rect2 &p_rect) const {
		const Vector2 x = elements[0] * p_rect.size.x, y = elements[1] * p_rect.size.y;
		const Vector2 position = xform(p_rect.position);
		Rect2 result(position, Size2());
		result.expand_to(position + x);
		result.expand_to(position + y);
		result.expand_to(position + x + y);
		return result;
	}
	constexpr Rect2 xform_inv(const Rect2 &p_rect) const {
		const Vector2 end = p_rect.get_end();
		Rect2 result(xform_inv(p_rect.position), Size2());
		result.expand_to(xform_inv(Vector2(p_rect.position.x, end.y)));
		result.expand_to(xform_inv(end));
		result.expand_to(xform_inv(Vector2(end.x, p_rect.position.y)));
		return result;
	}

	constexpr Transform2D operator*(const Transform2D &p_t) const {
		return Transform2D(basis_xform(p_t.elements[0]), basis_xform(p_t.elements[1]), xform(p_t.elements[2]));
	}
	constexpr Transform2D &operator*=(const Transform2D &p_t) { return *this = *this * p_t; }

	constexpr real_t basis_determinant() const { return elements[0].x * elements[1].y - elements[0].y * elements[1].x; }

	// For orthonormal axes; `affine_invert` serves everything that has an inverse and reports the rest.
	void invert();
	Transform2D inverse() const;
	void affine_invert();
	Transform2D affine_inverse() const;

	// Keeps the direction of the x axis and turns the other to it.
	void orthonormalize();
	Transform2D orthonormalized() const;

	real_t get_rotation() const { return elements[0].angle(); }
	void set_rotation(real_t p_rotation);
	// Lengths of the axes, the second negative when the transform mirrors.
	Size2 get_scale() const { return Size2(elements[0].length(), SIGN(basis_determinant()) * elements[1].length()); }
	void set_scale(const Size2 &p_scale);

	// In the parent's frame: the origin turns and scales too.
	void rotate(real_t p_phi) { *this = rotated(p_phi); }
	Transform2D rotated(real_t p_phi) const { return Transform2D(p_phi, Vector2()) * *this; }
	constexpr void scale(const Size2 &p_scale) { *this = scaled(p_scale); }
	constexpr Transform2D scaled(const Size2 &p_scale) const {
		return Transform2D(elements[0] * p_scale, elements[1] * p_scale, elements[2] * p_scale);
	}
	constexpr void scale_basis(const Size2 &p_scale) {
		elements[0] *= p_scale;
		elements[1] *= p_scale;
	}
	// Along the transform's own axes.
	constexpr void translate(const Vector2 &p_offset) { elements[2] += basis_xform(p_offset); }
	constexpr void translate(real_t p_x, real_t p_y) { translate(Vector2(p_x, p_y)); }
	constexpr Transform2D translated(const Vector2 &p_offset) const {
		return Transform2D(elements[0], elements[1], elements[2] + basis_xform(p_offset));
	}
	constexpr Transform2D untranslated() const { return Transform2D(elements[0], elements[1], Vector2()); }

	Transform2D interpolate_with(const Transform2D &p_to, real_t p_weight) const;

	operator String() const;
};
