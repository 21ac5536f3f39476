// 3x3 matrix: rotation, scale and shear of everything placed in space.
//
// Rows are stored; vectors are columns. Column j is where axis j ends up, and its length is the scale along that axis.
// `a * b` applies b first. Angles are radians, Euler angles mean Y * X * Z unless a name says otherwise.
//
// Changes act in the parent's frame (they multiply from the left); those named `_local` act in the basis's own.
#pragma once

#include "core/math/vector3.h"

struct Quat;

struct Basis {
	Vector3 elements[3] = { Vector3(1, 0, 0), Vector3(0, 1, 0), Vector3(0, 0, 1) };

	constexpr Basis() = default;
	// Row after row.
	constexpr Basis(real_t p_xx, real_t p_xy, real_t p_xz, real_t p_yx, real_t p_yy, real_t p_yz, real_t p_zx, real_t p_zy, real_t p_zz) :
			elements{ Vector3(p_xx, p_xy, p_xz), Vector3(p_yx, p_yy, p_yz), Vector3(p_zx, p_zy, p_zz) } {}
	static constexpr Basis from_rows(const Vector3 &p_row0, const Vector3 &p_row1, const Vector3 &p_row2) {
		return Basis(p_row0.x, p_row0.y, p_row0.z, p_row1.x, p_row1.y, p_row1.z, p_row2.x, p_row2.y, p_row2.z);
	}
	static constexpr Basis from_columns(const Vector3 &p_x_axis, const Vector3 &p_y_axis, const Vector3 &p_z_axis) {
		return Basis(p_x_axis.x, p_y_axis.x, p_z_axis.x, p_x_axis.y, p_y_axis.y, p_z_axis.y, p_x_axis.z, p_y_axis.z, p_z_axis.z);
	}
	explicit Basis(const Quat &p_quat) { set_quat(p_quat); }
	Basis(const Quat &p_quat, const Vector3 &p_scale) { set_quat_scale(p_quat, p_scale); }
	explicit Basis(const Vector3 &p_euler) { set_euler_yxz(p_euler); }
	Basis(const Vector3 &p_euler, const Vector3 &p_scale) { set_euler_scale(p_euler, p_scale); }
	Basis(const Vector3 &p_axis, real_t p_phi) { set_axis_angle(p_axis, p_phi); }
	Basis(const Vector3 &p_axis, real_t p_phi, const Vector3 &p_scale) { set_axis_angle_scale(p_axis, p_phi, p_scale); }

	constexpr Vector3 &operator[](int p_row) { return elements[p_row]; }
	constexpr const Vector3 &operator[](int p_row) const { return elements[p_row]; }
	Vector3 get_axis(int p_column) const { return Vector3(elements[0][p_column], elements[1][p_column], elements[2][p_column]); }
	void set_axis(int p_column, const Vector3 &p_value) {
		elements[0][p_column] = p_value.x;
		elements[1][p_column] = p_value.y;
		elements[2][p_column] = p_value.z;
	}

	constexpr bool operator==(const Basis &p_basis) const {
		return elements[0] == p_basis.elements[0] && elements[1] == p_basis.elements[1] && elements[2] == p_basis.elements[2];
	}
	constexpr bool operator!=(const Basis &p_basis) const { return !(*this == p_basis); }
	bool is_equal_approx(const Basis &p_basis) const {
		return elements[0].is_equal_approx(p_basis.elements[0]) && elements[1].is_equal_approx(p_basis.elements[1]) &&
				elements[2].is_equal_approx(p_basis.elements[2]);
	}

	// Column * vector.
	constexpr real_t tdotx(const Vector3 &p_v) const { return elements[0].x * p_v.x + elements[1].x * p_v.y + elements[2].x * p_v.z; }
	constexpr real_t tdoty(const Vector3 &p_v) const { return elements[0].y * p_v.x + elements[1].y * p_v.y + elements[2].y * p_v.z; }
	constexpr real_t tdotz(const Vector3 &p_v) const { return elements[0].z * p_v.x + elements[1].z * p_v.y + elements[2].z * p_v.z; }

	constexpr Vector3 xform(const Vector3 &p_v) const { return Vector3(elements[0].dot(p_v), elements[1].dot(p_v), elements[2].dot(p_v)); }
	// The transposed basis applied: the way back only when the axes are orthonormal.
	constexpr Vector3 xform_inv(const Vector3 &p_v) const { return Vector3(tdotx(p_v), tdoty(p_v), tdotz(p_v)); }

	constexpr Basis operator*(const Basis &p_basis) const {
		return Basis(p_basis.tdotx(elements[0]), p_basis.tdoty(elements[0]), p_basis.tdotz(elements[0]), p_basis.tdotx(elements[1]),
				p_basis.tdoty(elements[1]), p_basis.tdotz(elements[1]), p_basis.tdotx(elements[2]), p_basis.tdoty(elements[2]),
				p_basis.tdotz(elements[2]));
	}
	constexpr Basis &operator*=(const Basis &p_basis) { return *this = *this * p_basis; }
	constexpr Basis operator+(const Basis &p_basis) const {
		return from_rows(elements[0] + p_basis.elements[0], elements[1] + p_basis.elements[1], elements[2] + p_basis.elements[2]);
	}
	constexpr Basis operator-(const Basis &p_basis) const {
		return from_rows(elements[0] - p_basis.elements[0], elements[1] - p_basis.elements[1], elements[2] - p_basis.elements[2]);
	}
	constexpr Basis operator*(real_t p_scalar) const {
		return from_rows(elements[0] * p_scalar, elements[1] * p_scalar, elements[2] * p_scalar);
	}
	constexpr Basis &operator+=(const Basis &p_basis) { return *this = *this + p_basis; }
	constexpr Basis &operator-=(const Basis &p_basis) { return *this = *this - p_basis; }
	constexpr Basis &operator*=(real_t p_scalar) { return *this = *this * p_scalar; }

	constexpr real_t determinant() const {
		return elements[0].x * (elements[1].y * elements[2].z - elements[2].y * elements[1].z) -
				elements[1].x * (elements[0].y * elements[2].z - elements[2].y * elements[0].z) +
				elements[2].x * (elements[0].y * elements[1].z - elements[1].y * elements[0].z);
	}
	bool is_orthogonal() const;
	bool is_diagonal() const;
	bool is_symmetric() const;
	// Orthonormal axes and no mirroring.
	bool is_rotation() const;

	constexpr void transpose() { *this = transposed(); }
	constexpr Basis transposed() const { return from_columns(elements[0], elements[1], elements[2]); }
	// A basis that can't be inverted is reported and stays as it is.
	void invert();
	Basis inverse() const;
	// Keeps the direction of the x axis and turns the others to it.
	void orthonormalize();
	Basis orthonormalized() const;
	// With the x axis turned round when the basis mirrors: whoever looks along the z axis goes on doing so.
	Basis unmirrored() const;
	// The rotation that has the direction of the z axis and takes the y axis as near to its own as that allows, whatever the scale.
	Basis get_turn() const;

	void set_diagonal(const Vector3 &p_diagonal) { *this = Basis(p_diagonal.x, 0, 0, 0, p_diagonal.y, 0, 0, 0, p_diagonal.z); }
	void scale(const Vector3 &p_scale) {
		elements[0] *= p_scale.x;
		elements[1] *= p_scale.y;
		elements[2] *= p_scale.z;
	}
	Basis scaled(const Vector3 &p_scale) const {
		Basis basis = *this;
		basis.scale(p_scale);
		return basis;
	}
	void scale_local(const Vector3 &p_scale) {
		elements[0] *= p_scale;
		elements[1] *= p_scale;
		elements[2] *= p_scale;
	}
	// Lengths of the columns, all negative when the basis mirrors.
	Vector3 get_scale() const;
	Vector3 get_scale_abs() const;
	// Goes with `get_turn`: negative along x alone when the basis mirrors.
	Vector3 get_turned_scale() const;
	// The same of the rows.
	Vector3 get_scale_local() const;

	// An axis whose length is not 1 is reported, and the basis stays as it is.
	void set_axis_angle(const Vector3 &p_axis, real_t p_phi);
	void set_axis_angle_scale(const Vector3 &p_axis, real_t p_phi, const Vector3 &p_scale);
	void get_axis_angle(Vector3 &r_axis, real_t &r_angle) const;
	void rotate(const Vector3 &p_axis, real_t p_phi);
	Basis rotated(const Vector3 &p_axis, real_t p_phi) const;
	void rotate(const Quat &p_quat);
	Basis rotated(const Quat &p_quat) const;
	void rotate_local(const Vector3 &p_axis, real_t p_phi);

	void set_quat(const Quat &p_quat);
	void set_quat_scale(const Quat &p_quat, const Vector3 &p_scale);
	// The first wants a pure rotation, the second takes the rotation out of any basis.
	Quat get_quat() const;
	Quat get_rotation_quat() const;

	void set_euler_yxz(const Vector3 &p_euler);
	void set_euler_scale(const Vector3 &p_euler, const Vector3 &p_scale);
	// The getters of angles want a pure rotation, except `get_rotation_euler`, which takes the rotation out of any basis.
	Vector3 get_euler_yxz() const;
	Vector3 get_euler_xyz() const;
	Vector3 get_rotation_euler() const;

	// The 24 orientations that map axes to axes, as cells of a grid use them.
	int get_orthogonal_index() const;
	void set_orthogonal_index(int p_index);

	// Between two rotations; each row gets the length between both.
	Basis slerp(const Basis &p_target, real_t p_t) const;

	// Leaves the eigenvalues of a symmetric matrix on its diagonal and returns the rotation that did it.
	Basis diagonalize();
	// Splits the basis into a pure rotation and a positive scale, which is returned. Mirroring is lost.
	Vector3 rotref_posscale_decomposition(Basis &r_rotref) const;

	operator String() const;
};
