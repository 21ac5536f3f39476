// The points p with normal * p = d. What lies on the side of the normal is over the plane.
#pragma once

#include "core/math/vector3.h"

// Holds a plane as a normal and an offset along it, and answers on which side a point lies, how
// far away it is and where other shapes cross. Distances and projections are true only for a
// normal of length 1. The constructors that take a normal store it as given, so callers normalize
// when needed, while the one from three points does so itself.
struct Plane {
	Vector3 normal;
	real_t d = 0;

	constexpr Plane() = default;
	constexpr Plane(real_t p_a, real_t p_b, real_t p_c, real_t p_d) : normal(p_a, p_b, p_c), d(p_d) {}
	constexpr Plane(const Vector3 &p_normal, real_t p_d) : normal(p_normal), d(p_d) {}
	// The dot product picks the d that puts p_point on the plane.
	constexpr Plane(const Vector3 &p_point, const Vector3 &p_normal) : normal(p_normal), d(p_normal.dot(p_point)) {}
	// Three points on one line give a normal of 0.
	Plane(const Vector3 &p_v1, const Vector3 &p_v2, const Vector3 &p_v3, ClockDirection p_winding = CLOCKWISE) :
			normal((p_winding == CLOCKWISE ? (p_v1 - p_v3).cross(p_v1 - p_v2) : (p_v1 - p_v2).cross(p_v1 - p_v3)).normalized()),
			d(normal.dot(p_v1)) {}

	// The same points, but the other side now counts as over.
	constexpr Plane operator-() const { return Plane(-normal, -d); }
	// Compares the stored numbers, so a plane and its negation differ although they hold the same
	// points.
	constexpr bool operator==(const Plane &p_plane) const { return normal == p_plane.normal && d == p_plane.d; }
	constexpr bool operator!=(const Plane &p_plane) const { return !(*this == p_plane); }
	bool is_equal_approx(const Plane &p_plane) const {
		return normal.is_equal_approx(p_plane.normal) && Math::is_equal_approx(d, p_plane.d);
	}

	void normalize();
	Plane normalized() const {
		Plane plane = *this;
		plane.normalize();
		return plane;
	}

	// The point of the plane nearest the origin, given a unit normal.
	constexpr Vector3 center() const { return normal * d; }
	constexpr Vector3 get_any_point() const { return normal * d; }
	Vector3 get_perpendicular_normal() const;

	// Signed: with normal (0, 1, 0) and d = 2, the point (0, 5, 0) gives 3 and the origin -2.
	constexpr real_t distance_to(const Vector3 &p_point) const { return normal.dot(p_point) - d; }
	// Strict, so a point exactly on the plane is not over it.
	constexpr bool is_point_over(const Vector3 &p_point) const { return normal.dot(p_point) > d; }
	bool has_point(const Vector3 &p_point, real_t p_epsilon = CMP_EPSILON) const { return std::abs(distance_to(p_point)) <= p_epsilon; }
	constexpr Vector3 project(const Vector3 &p_point) const { return p_point - normal * distance_to(p_point); }

	// The common point of the three.
	bool intersect_3(const Plane &p_b, const Plane &p_c, Vector3 *r_point = nullptr) const;
	bool intersects_ray(const Vector3 &p_from, const Vector3 &p_dir, Vector3 *r_point = nullptr) const;
	bool intersects_segment(const Vector3 &p_begin, const Vector3 &p_end, Vector3 *r_point = nullptr) const;

	operator String() const;
};
