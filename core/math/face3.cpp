#include "core/math/face3.h"

// Möller and Trumbore's test. On a hit, how many times p_dir leads from p_from to the triangle's plane.
static bool hit_triangle(const Face3 &p_face, const Vector3 &p_from, const Vector3 &p_dir, real_t &r_t) {
	const Vector3 e1 = p_face.vertex[1] - p_face.vertex[0], e2 = p_face.vertex[2] - p_face.vertex[0];
	const Vector3 h = p_dir.cross(e2);
	const real_t det = e1.dot(h);
	if (std::abs(det) < CMP_EPSILON2) {
		return false;
	}
	const real_t f = 1 / det;
	const Vector3 s = p_from - p_face.vertex[0];
	const real_t u = f * s.dot(h);
	if (u < 0 || u > 1) {
		return false;
	}
	const Vector3 q = s.cross(e1);
	const real_t v = f * p_dir.dot(q);
	if (v < 0 || u + v > 1) {
		return false;
	}
	r_t = f * e2.dot(q);
	return r_t > CMP_EPSILON;
}

bool Face3::intersects_ray(const Vector3 &p_from, const Vector3 &p_dir, Vector3 *r_point) const {
	real_t t;
	if (!hit_triangle(*this, p_from, p_dir, t)) {
		return false;
	}
	if (r_point) {
		*r_point = p_from + p_dir * t;
	}
	return true;
}

bool Face3::intersects_segment(const Vector3 &p_from, const Vector3 &p_to, Vector3 *r_point) const {
	real_t t;
	if (!hit_triangle(*this, p_from, p_to - p_from, t) || t > 1) {
		return false;
	}
	if (r_point) {
		*r_point = p_from + (p_to - p_from) * t;
	}
	return true;
}

// The triangle is vertex 0 plus s and t times its two edges there. The signs of s, t and s + t - 1 at the plane's closest
// point tell which corner or edge is nearest; s and t are scaled by `det` until they are needed.
Vector3 Face3::get_closest_point_to(const Vector3 &p_point) const {
	const Vector3 e0 = vertex[1] - vertex[0], e1 = vertex[2] - vertex[0], w = vertex[0] - p_point;
	const real_t a = e0.dot(e0), b = e0.dot(e1), c = e1.dot(e1), d = e0.dot(w), e = e1.dot(w);
	const real_t det = a * c - b * b;
	real_t s = b * e - c * d, t = b * d - a * e;

	// 0 too for the 0 / 0 of a triangle whose corners coincide.
	const auto clamp = [](real_t p_value) { return p_value > 0 ? MIN(p_value, real_t(1)) : real_t(0); };
	const auto on_e0 = [&] {
		s = clamp(-d / a);
		t = 0;
	};
	const auto on_e1 = [&] {
		s = 0;
		t = clamp(-e / c);
	};
	const auto on_far_edge = [&] {
		s = clamp((c + e - b - d) / (a - 2 * b + c));
		t = 1 - s;
	};

	if (s + t < det) {
		if (s < 0) {
			t < 0 && d < 0 ? on_e0() : on_e1();
		} else if (t < 0) {
			on_e0();
		} else {
			const real_t inv = 1 / det;
			s *= inv;
			t *= inv;
		}
	} else if (s < 0) {
		c + e > b + d ? on_far_edge() : on_e1();
	} else if (t < 0 && !(a + d > b + e)) {
		on_e0();
	} else {
		on_far_edge();
	}
	return vertex[0] + s * e0 + t * e1;
}
