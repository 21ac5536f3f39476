/*
 * Builds the matrices that take view space to clip space, and reads the shape of the view back out
 * of them. The setters start from the identity and fill in what differs, so nothing of the former
 * matrix survives. Views look along -z. No angle or distance is stored beside the matrix: the
 * getters rebuild clip planes through _get_clip_plane and measure those.
 */
#include "core/math/camera_matrix.h"

#include "core/base/error_macros.h"
#include "core/containers/vector.h"

// The basis is indexed row first, the matrix column first. The fourth row keeps the 0, 0, 0, 1 of
// the member defaults.
CameraMatrix::CameraMatrix(const Transform &p_transform) {
	for (int column = 0; column < 3; ++column) {
		for (int row = 0; row < 3; ++row) {
			matrix[column][row] = p_transform.basis[row][column];
		}
		matrix[3][column] = p_transform.origin[column];
	}
}

void CameraMatrix::set_perspective(real_t p_fovy_degrees, real_t p_aspect, real_t p_z_near, real_t p_z_far, bool p_flip_fov) {
	if (p_flip_fov) {
		// The edges of the view, not its angles, are in the ratio p_aspect, so the conversion goes
		// through the tangent. 90 degrees at an aspect of 2: tan 45 is 1, divided 0.5, which makes
		// about 53.1 degrees.
		p_fovy_degrees = Math::rad2deg(2 * std::atan(std::tan(Math::deg2rad(double(p_fovy_degrees)) * 0.5) / p_aspect));
	}
	const real_t half = Math::deg2rad(p_fovy_degrees * 0.5);
	const real_t delta_z = p_z_far - p_z_near, sine = std::sin(half);
	if (delta_z == 0 || sine == 0 || p_aspect == 0) {
		return;
	}
	const real_t cotangent = std::cos(half) / sine;
	// Comes after the checks, so that a refused call has changed nothing.
	set_identity();
	matrix[0][0] = cotangent / p_aspect;
	matrix[1][1] = cotangent;
	// After the division by w, which is -z, depth runs from -1 at the near plane to 1 at the far
	// one. For 1 and 3 the two terms are -2 and -3: z = -1 gives (2 - 3) / 1 = -1, z = -3 gives (6
	// - 3) / 3 = 1.
	matrix[2][2] = -(p_z_far + p_z_near) / delta_z;
	matrix[2][3] = -1;
	matrix[3][2] = -2 * p_z_near * p_z_far / delta_z;
	matrix[3][3] = 0;
}

void CameraMatrix::set_orthogonal(real_t p_left, real_t p_right, real_t p_bottom, real_t p_top, real_t p_z_near, real_t p_z_far) {
	set_identity();
	matrix[0][0] = 2 / (p_right - p_left);
	matrix[1][1] = 2 / (p_top - p_bottom);
	matrix[2][2] = -2 / (p_z_far - p_z_near);
	matrix[3][0] = -((p_right + p_left) / (p_right - p_left));
	matrix[3][1] = -((p_top + p_bottom) / (p_top - p_bottom));
	matrix[3][2] = -((p_z_far + p_z_near) / (p_z_far - p_z_near));
}

void CameraMatrix::set_orthogonal(real_t p_size, real_t p_aspect, real_t p_z_near, real_t p_z_far, bool p_flip_fov) {
	const real_t width = p_flip_fov ? p_size : p_size * p_aspect, height = width / p_aspect;
	set_orthogonal(-width / 2, width / 2, -height / 2, height / 2, p_z_near, p_z_far);
}

void CameraMatrix::set_frustum(real_t p_left, real_t p_right, real_t p_bottom, real_t p_top, real_t p_near, real_t p_far) {
	set_identity();
	matrix[0][0] = 2 * p_near / (p_right - p_left);
	matrix[1][1] = 2 * p_near / (p_top - p_bottom);
	// The shift sits in the column of z, so that it grows with distance and survives the division
	// by w.
	matrix[2][0] = (p_right + p_left) / (p_right - p_left);
	matrix[2][1] = (p_top + p_bottom) / (p_top - p_bottom);
	matrix[2][2] = -(p_far + p_near) / (p_far - p_near);
	matrix[2][3] = -1;
	matrix[3][2] = -2 * p_far * p_near / (p_far - p_near);
	matrix[3][3] = 0;
}

void CameraMatrix::set_frustum(real_t p_size, real_t p_aspect, const Vector2 &p_offset, real_t p_near, real_t p_far, bool p_flip_fov) {
	const real_t width = p_flip_fov ? p_size : p_size * p_aspect, height = width / p_aspect;
	set_frustum(p_offset.x - width / 2, p_offset.x + width / 2, p_offset.y - height / 2, p_offset.y + height / 2, p_near, p_far);
}

void CameraMatrix::set_for_hmd(int p_eye, real_t p_aspect, real_t p_intraocular_dist, real_t p_display_width, real_t p_display_to_lens,
		real_t p_oversample, real_t p_z_near, real_t p_z_far) {
	// Tangents of the view's edges, towards the nose, away from it and upwards.
	real_t inner = p_intraocular_dist / 2 / p_display_to_lens;
	real_t outer = (p_display_width - p_intraocular_dist) / 2 / p_display_to_lens;
	const real_t vertical = p_display_width / 4 / p_display_to_lens * p_oversample / p_aspect;
	// Both sides widen equally until the whole width is p_oversample times as large: 0.75 and 1 at
	// 1.5 gain 0.4375 each, and their sum goes from 1.75 to 2.625.
	const real_t add = (inner + outer) * (p_oversample - 1) / 2;
	inner += add;
	outer += add;
	// The nose is to the right of the left eye, so the two tangents trade sides. Times p_z_near
	// they become edges on the near plane. Another p_eye leaves the matrix alone.
	if (p_eye == 1) {
		set_frustum(-outer * p_z_near, inner * p_z_near, -vertical * p_z_near, vertical * p_z_near, p_z_near, p_z_far);
	} else if (p_eye == 2) {
		set_frustum(-inner * p_z_near, outer * p_z_near, -vertical * p_z_near, vertical * p_z_near, p_z_near, p_z_far);
	}
}

void CameraMatrix::set_light_bias() {
	set_identity();
	matrix[0][0] = matrix[1][1] = matrix[2][2] = 0.5;
	matrix[3][0] = matrix[3][1] = matrix[3][2] = 0.5;
}

void CameraMatrix::set_light_atlas_rect(const Rect2 &p_rect) {
	set_identity();
	// Expects coordinates from 0 to 1, so it has to be applied after the bias.
	matrix[0][0] = p_rect.size.x;
	matrix[1][1] = p_rect.size.y;
	matrix[3][0] = p_rect.position.x;
	matrix[3][1] = p_rect.position.y;
}

CameraMatrix CameraMatrix::operator*(const CameraMatrix &p_matrix) const {
	CameraMatrix product;
	for (int column = 0; column < 4; ++column) {
		for (int row = 0; row < 4; ++row) {
			real_t sum = 0;
			for (int k = 0; k < 4; ++k) {
				sum += matrix[k][row] * p_matrix.matrix[column][k];
			}
			product.matrix[column][row] = sum;
		}
	}
	return product;
}

// Gauss and Jordan's elimination in place. The largest element left is the pivot of each step, brought to the diagonal by
// exchanges that are undone at the end.
void CameraMatrix::invert() {
	// Worked on in a copy, so that giving up halfway leaves this matrix untouched.
	CameraMatrix result = *this;
	real_t(&m)[4][4] = result.matrix;
	int pivot_a[4], pivot_b[4];

	// One line takes the other's place, which takes its negative.
	const auto exchange_a = [&m](int p_to, int p_from) {
		for (int b = 0; b < 4; ++b) {
			const real_t kept = m[p_to][b];
			m[p_to][b] = m[p_from][b];
			m[p_from][b] = -kept;
		}
	};
	const auto exchange_b = [&m](int p_to, int p_from) {
		for (int a = 0; a < 4; ++a) {
			const real_t kept = m[a][p_to];
			m[a][p_to] = m[a][p_from];
			m[a][p_from] = -kept;
		}
	};

	for (int k = 0; k < 4; ++k) {
		pivot_a[k] = pivot_b[k] = k;
		real_t pivot = m[k][k];
		for (int a = k; a < 4; ++a) {
			for (int b = k; b < 4; ++b) {
				if (std::abs(m[a][b]) > std::abs(pivot)) {
					pivot = m[a][b];
					pivot_a[k] = a;
					pivot_b[k] = b;
				}
			}
		}
		// The largest element left is 0, so the rest is all zero and there is no inverse.
		if (pivot == 0) {
			return;
		}
		if (pivot_a[k] != k) {
			exchange_a(k, pivot_a[k]);
		}
		if (pivot_b[k] != k) {
			exchange_b(k, pivot_b[k]);
		}
		// The order matters: this column becomes the multipliers of the next loop, which also
		// needs row k undivided, so that row is scaled afterwards. In two dimensions, { 2, 1 }, {
		// 1, 1 } turns into { 0.5, 0.5 }, { -0.5, 0.5 } after the first step and { 1, -1 }, { -1,
		// 2 } after the second.
		for (int a = 0; a < 4; ++a) {
			if (a != k) {
				m[a][k] /= -m[k][k];
			}
		}
		for (int a = 0; a < 4; ++a) {
			for (int b = 0; b < 4; ++b) {
				if (a != k && b != k) {
					m[a][b] += m[a][k] * m[k][b];
				}
			}
		}
		for (int b = 0; b < 4; ++b) {
			if (b != k) {
				m[k][b] /= m[k][k];
			}
		}
		m[k][k] = 1 / m[k][k];
	}

	// Undone last to first. Inverting swaps the roles of the indices, so an exchange made along b
	// is undone along a, and the other way round. Swapped arguments also cancel the negative sign.
	// Step 3 had one candidate left and exchanged nothing.
	for (int k = 2; k >= 0; --k) {
		if (pivot_b[k] != k) {
			exchange_a(pivot_b[k], k);
		}
		if (pivot_a[k] != k) {
			exchange_b(pivot_a[k], k);
		}
	}
	*this = result;
}

CameraMatrix CameraMatrix::inverse() const {
	CameraMatrix inverted = *this;
	inverted.invert();
	return inverted;
}

Plane CameraMatrix::xform4(const Plane &p_vector) const {
	real_t result[4];
	for (int row = 0; row < 4; ++row) {
		result[row] = matrix[0][row] * p_vector.normal.x + matrix[1][row] * p_vector.normal.y + matrix[2][row] * p_vector.normal.z +
				matrix[3][row] * p_vector.d;
	}
	return Plane(result[0], result[1], result[2], result[3]);
}

Plane CameraMatrix::_get_clip_plane(Planes p_plane) const {
	// The row that bounds the view on this side, and whether at its lower end.
	static constexpr struct {
		int row;
		bool is_lower;
	} sides[PLANE_COUNT] = { { 2, true }, { 2, false }, { 0, true }, { 1, false }, { 0, false }, { 1, true } };
	const int row = sides[p_plane].row;
	const real_t sign = sides[p_plane].is_lower ? 1 : -1;
	// A point is inside when -w <= x <= w, and likewise for y and z. The lower side means w + x >=
	// 0, the upper w - x >= 0, so the fourth row plus or minus another gives the plane. The normal
	// is negated below to point outwards.
	const auto bound = [&](int p_column) { return matrix[p_column][3] + sign * matrix[p_column][row]; };
	return Plane(-bound(0), -bound(1), -bound(2), bound(3)).normalized();
}

void CameraMatrix::get_projection_planes(const Transform &p_transform, Plane r_planes[PLANE_COUNT]) const {
	for (int i = 0; i < PLANE_COUNT; ++i) {
		r_planes[i] = p_transform.xform(_get_clip_plane(Planes(i)));
	}
}

Vector<Plane> CameraMatrix::get_projection_planes(const Transform &p_transform) const {
	Vector<Plane> planes;
	planes.resize(PLANE_COUNT);
	get_projection_planes(p_transform, planes.ptrw());
	return planes;
}

bool CameraMatrix::get_endpoints(const Transform &p_transform, Vector3 r_points[8]) const {
	static constexpr Planes corners[8][3] = {
		{ PLANE_FAR, PLANE_LEFT, PLANE_TOP },
		{ PLANE_FAR, PLANE_LEFT, PLANE_BOTTOM },
		{ PLANE_FAR, PLANE_RIGHT, PLANE_TOP },
		{ PLANE_FAR, PLANE_RIGHT, PLANE_BOTTOM },
		{ PLANE_NEAR, PLANE_LEFT, PLANE_TOP },
		{ PLANE_NEAR, PLANE_LEFT, PLANE_BOTTOM },
		{ PLANE_NEAR, PLANE_RIGHT, PLANE_TOP },
		{ PLANE_NEAR, PLANE_RIGHT, PLANE_BOTTOM },
	};
	Plane planes[PLANE_COUNT];
	get_projection_planes(Transform(), planes);
	// The corners are found in view space and transformed one by one. On failure, those before the
	// failing one have already been written.
	for (int i = 0; i < 8; ++i) {
		Vector3 point;
		const bool res = planes[corners[i][0]].intersect_3(planes[corners[i][1]], planes[corners[i][2]], &point);
		FAIL_IF_V(!res, false);
		r_points[i] = p_transform.xform(point);
	}
	return true;
}

real_t CameraMatrix::get_z_near() const { return -_get_clip_plane(PLANE_NEAR).d; }

real_t CameraMatrix::get_z_far() const { return _get_clip_plane(PLANE_FAR).d; }

real_t CameraMatrix::get_aspect() const { return get_viewport_half_extents().aspect(); }

real_t CameraMatrix::get_fov() const {
	// The angle between a side plane's normal and the x axis is the angle between that side and
	// the view direction. A centred view has the same on both sides, so one is doubled.
	const auto angle = [this](Planes p_plane) { return Math::rad2deg(double(std::acos(std::abs(_get_clip_plane(p_plane).normal.x)))); };
	const double right = angle(PLANE_RIGHT);
	const bool is_symmetric = matrix[2][0] == 0 && matrix[2][1] == 0;
	return right + (is_symmetric ? right : angle(PLANE_LEFT));
}

Vector2 CameraMatrix::get_viewport_half_extents() const {
	Vector3 corner;
	_get_clip_plane(PLANE_NEAR).intersect_3(_get_clip_plane(PLANE_RIGHT), _get_clip_plane(PLANE_TOP), &corner);
	return Vector2(corner.x, corner.y);
}

int CameraMatrix::get_pixels_per_meter(int p_pixel_width) const {
	// The point one unit to the right and one ahead. Its w comes back in d, and x still has to be
	// divided by it.
	const Plane clip = xform4(Plane(1, 0, -1, 1));
	return int((clip.normal.x / clip.d * 0.5 + 0.5) * p_pixel_width);
}
