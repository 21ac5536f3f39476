/*
 * Counts the owners of shapes and tells them of changes, under one lock for all shapes. The new
 * box is stored before the owners are called, so they already see it.
 */
#include "servers/physics_3d/collision/shape_sw.h"

#include "core/base/mutex.h"

// Threads that put bodies together, or free them, share their shapes. None goes while it is told of a change.
static const Mutex owners_mutex;

ShapeSW::~ShapeSW() { FAIL_IF(owners.size()); }

void ShapeSW::configure(const AABB &p_aabb) {
	aabb = p_aabb;
	configured = true;
	const MutexLock lock(owners_mutex);
	// The map is being walked here, so an owner must not add or remove owners of this shape from
	// its callback.
	for (const auto &[owner, uses] : owners) {
		owner->_shape_changed();
	}
}

Vector3 ShapeSW::_get_box_moment_of_inertia(real_t p_mass) const {
	const Vector3 half = aabb.size * real_t(0.5);
	const Vector3 squared = half * half;
	// With half extents, mass / 12 becomes mass / 3: mass 3 and size (2, 4, 6) give (13, 10, 5).
	const double third = p_mass / 3.0;
	return Vector3(third * (squared.y + squared.z), third * (squared.x + squared.z), third * (squared.x + squared.y));
}

Vector3 ShapeSW::get_support(const Vector3 &p_direction) const {
	Vector3 points[MAX_SUPPORTS];
	int amount = 0;
	FeatureType type = FEATURE_POINT;
	get_supports(p_direction, 1, points, amount, type);
	return points[0];
}

void ShapeSW::add_owner(ShapeOwnerSW *p_owner) {
	const MutexLock lock(owners_mutex);
	++owners[p_owner];
}

void ShapeSW::remove_owner(ShapeOwnerSW *p_owner) {
	const MutexLock lock(owners_mutex);
	OwnerMap::Element *E = owners.find(p_owner);
	FAIL_IF(!E);
	if (--E->value() == 0) {
		owners.erase(E);
	}
}

void ConcaveShapeSW::get_supports(const Vector3 &p_direction, int p_max, Vector3 *r_points, int &r_amount, FeatureType &r_type) const {
	r_amount = 0;
}
