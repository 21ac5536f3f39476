/*
 * Normalizing a plane and finding where it meets other planes, rays and segments. The three
 * intersection tests return false before dividing when the denominator is nearly 0, which means
 * parallel, and write the optional r_point only on a hit.
 */
#include "core/math/plane.h"

#include "core/text/ustring.h"

void Plane::normalize() {
	// d shrinks with the normal, so the same points stay on the plane.
	const real_t l = normal.length();
	*this = l == 0 ? Plane() : Plane(normal / l, d / l);
}

Vector3 Plane::get_perpendicular_normal() const {
	const Vector3 x(1, 0, 0);
	// An axis almost along the normal would leave next to nothing after the projection below.
	const Vector3 p = std::abs(normal.dot(x)) > 0.99 ? Vector3(0, 1, 0) : x;
	return (p - normal * normal.dot(p)).normalized();
}

bool Plane::intersect_3(const Plane &p_b, const Plane &p_c, Vector3 *r_point) const {
	const Vector3 ab = normal.cross(p_b.normal);
	const real_t denominator = ab.dot(p_c.normal);
	if (std::abs(denominator) < CMP_EPSILON2) {
		return false;
	}
	if (r_point) {
		*r_point = (p_b.normal.cross(p_c.normal) * d + p_c.normal.cross(normal) * p_b.d + ab * p_c.d) / denominator;
	}
	return true;
}

bool Plane::intersects_ray(const Vector3 &p_from, const Vector3 &p_dir, Vector3 *r_point) const {
	const real_t denominator = normal.dot(p_dir);
	if (std::abs(denominator) < CMP_EPSILON2) {
		return false;
	}
	// Negative means ahead: from height 2 straight down onto y = 0 it is 2 / -1 = -2.
	const real_t behind = distance_to(p_from) / denominator;
	if (behind > CMP_EPSILON) {
		return false;
	}
	if (r_point) {
		*r_point = p_from - p_dir * behind;
	}
	return true;
}

bool Plane::intersects_segment(const Vector3 &p_begin, const Vector3 &p_end, Vector3 *r_point) const {
	const Vector3 back = p_begin - p_end;
	const real_t denominator = normal.dot(back);
	if (std::abs(denominator) < CMP_EPSILON2) {
		return false;
	}
	// Runs from 0 at p_begin to 1 at p_end.
	const real_t part = distance_to(p_begin) / denominator;
	if (part < -CMP_EPSILON || part > 1 + CMP_EPSILON) {
		return false;
	}
	if (r_point) {
		*r_point = p_begin - back * part;
	}
	return true;
}

Plane::operator String() const { return String(normal) + ", " + rtos(d); }
