// 4x4 projection matrix, kept the way OpenGL reads it: matrix[column][row]. Its clip planes are the sides of the view frustum.
#pragma once

#include "core/math/rect2.h"
#include "core/math/transform.h"

template <typename T>
class Vector;

struct CameraMatrix {
	// Order of the clip planes, whose normals point out of the view.
	enum Planes : int {
		PLANE_NEAR,
		PLANE_FAR,
		PLANE_LEFT,
		PLANE_TOP,
		PLANE_RIGHT,
		PLANE_BOTTOM,
		PLANE_COUNT,
	};

	real_t matrix[4][4] = { { 1, 0, 0, 0 }, { 0, 1, 0, 0 }, { 0, 0, 1, 0 }, { 0, 0, 0, 1 } };

	constexpr CameraMatrix() = default;
	explicit CameraMatrix(const Transform &p_transform);

	void set_identity() { *this = CameraMatrix(); }
	// The angle is vertical, or horizontal with p_flip_fov. Values that allow no view leave the matrix as it is.
	void set_perspective(real_t p_fovy_degrees, real_t p_aspect, real_t p_z_near, real_t p_z_far, bool p_flip_fov = false);
	// The size is the height of the view, or its width with p_flip_fov.
	void set_orthogonal(real_t p_left, real_t p_right, real_t p_bottom, real_t p_top, real_t p_z_near, real_t p_z_far);
	void set_orthogonal(real_t p_size, real_t p_aspect, real_t p_z_near, real_t p_z_far, bool p_flip_fov = false);
	void set_frustum(real_t p_left, real_t p_right, real_t p_bottom, real_t p_top, real_t p_near, real_t p_far);
	void set_frustum(real_t p_size, real_t p_aspect, const Vector2 &p_offset, real_t p_near, real_t p_far, bool p_flip_fov = false);
	// One eye of a head-mounted display, 1 the left and 2 the right one. Distances share one unit of the caller's choice.
	void set_for_hmd(int p_eye, real_t p_aspect, real_t p_intraocular_dist, real_t p_display_width, real_t p_display_to_lens,
			real_t p_oversample, real_t p_z_near, real_t p_z_far);
	// From clip space to texture coordinates, and from there into a part of the shadow atlas.
	void set_light_bias();
	void set_light_atlas_rect(const Rect2 &p_rect);

	// Applies p_matrix first.
	CameraMatrix operator*(const CameraMatrix &p_matrix) const;
	// A matrix without an inverse stays as it is.
	void invert();
	CameraMatrix inverse() const;

	// The matrix times the four numbers of p_vector.
	Plane xform4(const Plane &p_vector) const;

	// The clip planes carried by the transform.
	Vector<Plane> get_projection_planes(const Transform &p_transform) const;
	void get_projection_planes(const Transform &p_transform, Plane r_planes[PLANE_COUNT]) const;
	// Corners of the view, the far ones first: left top, left bottom, right top, right bottom.
	bool get_endpoints(const Transform &p_transform, Vector3 r_points[8]) const;

	real_t get_z_near() const;
	real_t get_z_far() const;
	real_t get_aspect() const;
	// Horizontal, in degrees.
	real_t get_fov() const;
	// Half the size of the view at the near plane.
	Vector2 get_viewport_half_extents() const;
	bool is_orthogonal() const { return matrix[3][3] == 1; }
	// Pixels that a metre takes at a distance of a metre.
	int get_pixels_per_meter(int p_pixel_width) const;

private:
	Plane _get_clip_plane(Planes p_plane) const;
};
