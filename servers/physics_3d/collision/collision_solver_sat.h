// The separating-axis test (SAT) of convex shapes, and the contacts of those that overlap.
//
// Two convex shapes are apart exactly when there is an axis on which what they cover doesn't overlap. Each pair of shape kinds has a
// short list of axes among which one must be if there is any; the axis with the least overlap tells how to part the shapes. Along it,
// each shape shows the feature that faces the other one, and every pair of features has its own way to make contact points.
//
// Sources: collision_solver_sat.cpp (axes), collision_solver_sat_contacts.cpp (features).
#pragma once

#include "servers/physics_3d/collision/collision_solver_sw.h"
#include "servers/physics_3d/collision/shape_sw.h"

// True when the shapes, grown by their margins, overlap or touch. The contacts' points come swapped when that is asked for. The cached
// axis may be null; it is tried first and replaced by the axis of least overlap. Planes, rays and concave shapes are refused with a
// report.
bool sat_calculate_penetration(const ShapeSW *p_shape_A, const Transform &p_transform_A, const ShapeSW *p_shape_B,
		const Transform &p_transform_B, CollisionSolverSW::ContactResultFunction p_result_function, void *p_userdata, bool p_swap,
		Vector3 *r_cached_axis, real_t p_margin_A, real_t p_margin_B);

// Where the result of one test goes. The test works near the world's origin, whatever place the shapes are at: floats are exact there.
struct ContactPairCallback {
	CollisionSolverSW::ContactResultFunction result_function;
	void *userdata;
	// Whether the caller's shape A is the test's B.
	bool swap;
	bool collided = false;
	// The way out for A.
	Vector3 normal;
	Vector3 *cached_axis;
	// What the test took off all positions.
	Vector3 origin;

	void report(const Vector3 &p_point_A, const Vector3 &p_point_B) const {
		const Vector3 a = p_point_A + origin, b = p_point_B + origin;
		result_function(swap ? b : a, swap ? a : b, swap ? -normal : normal, userdata);
	}
};

// What a shape shows along a direction, as `ShapeSW::get_supports` gives it, but placed.
struct SupportSet {
	Vector3 points[ShapeSW::MAX_SUPPORTS];
	int count = 0;
	ShapeSW::FeatureType type = ShapeSW::FEATURE_POINT;
};

void _generate_contacts_from_supports(const SupportSet &p_supports_A, const SupportSet &p_supports_B, ContactPairCallback &p_callback);
