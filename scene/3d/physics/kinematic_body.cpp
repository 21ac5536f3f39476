/*
 * Moves a body for scripts and answers what it met on the way. The moving calls go to the shared
 * motion helper, which is a friend of the class and can call back into it for the test against the
 * physics server and for the locked axes. The contacts of a slide stay in that helper, and scripts
 * get them one by one by index. Axis locks are kept only by the server, while the safe margin is
 * kept here as well and sent on with each change.
 */
#include "scene/3d/physics/kinematic_body.h"

static PhysicsServer *server() { return PhysicsServer::get_singleton(); }

KinematicBody::KinematicBody() : PhysicsBody(PhysicsServer::BODY_MODE_KINEMATIC) {
	if (server()) {
		server()->body_set_kinematic_safe_margin(get_rid(), safe_margin);
	}
}

void KinematicBody::_notification(int p_what) {
	if (p_what == NOTIFICATION_ENTER_TREE) {
		motion.reset();
	}
}

bool KinematicBody::_test_motion(const Transform &p_from, const Vector3 &p_motion, bool p_infinite_inertia,
		PhysicsServer::MotionResult &r_result, bool p_exclude_rays) const {
	return server()->body_test_motion(get_rid(), p_from, p_motion, p_infinite_inertia, &r_result, p_exclude_rays);
}

// Takes the locked parts out of a motion, in place. The axis flags for x, y and z are successive
// bits, so shifting the x flag by the index gives the flag to ask for. With z locked, (2, 0, 3)
// becomes (2, 0, 0), and the server is not asked about y because that part is zero already.
void KinematicBody::_hold_locked_axes(Vector3 &r_motion) const {
	for (int axis = 0; axis < 3; ++axis) {
		if (r_motion[axis] != 0 && get_axis_lock(PhysicsServer::BodyAxis(PhysicsServer::BODY_AXIS_LINEAR_X << axis))) {
			r_motion[axis] = 0;
		}
	}
}

void KinematicBody::set_axis_lock(PhysicsServer::BodyAxis p_axis, bool p_lock) { server()->body_set_axis_lock(get_rid(), p_axis, p_lock); }

// The class registry reads the defaults without servers, too.
bool KinematicBody::get_axis_lock(PhysicsServer::BodyAxis p_axis) const {
	// Without a server every axis counts as unlocked.
	return server() && server()->body_is_axis_locked(get_rid(), p_axis);
}

void KinematicBody::set_safe_margin(float p_margin) {
	safe_margin = p_margin;
	server()->body_set_kinematic_safe_margin(get_rid(), safe_margin);
}

Ref<KinematicCollision> KinematicBody::move_and_collide(
		const Vector3 &p_rel_vec, bool p_infinite_inertia, bool p_exclude_raycast_shapes, bool p_test_only) {
	Motion::Contact contact;
	// The contact is used only when the move reports one; otherwise the caller gets a null
	// reference.
	if (!motion.move(p_rel_vec, p_infinite_inertia, contact, p_exclude_raycast_shapes, p_test_only)) {
		return Ref<KinematicCollision>();
	}
	return show_contact(move_collision_cache, this, contact);
}

Vector3 KinematicBody::move_and_slide(const Vector3 &p_linear_velocity, const Vector3 &p_up_direction, bool p_stop_on_slope,
		int p_max_slides, float p_floor_max_angle, bool p_infinite_inertia) {
	return motion.slide(p_linear_velocity, p_up_direction, p_stop_on_slope, p_max_slides, p_floor_max_angle, p_infinite_inertia);
}

Vector3 KinematicBody::move_and_slide_with_snap(const Vector3 &p_linear_velocity, const Vector3 &p_snap, const Vector3 &p_up_direction,
		bool p_stop_on_slope, int p_max_slides, float p_floor_max_angle, bool p_infinite_inertia) {
	return motion.slide_with_snap(
			p_linear_velocity, p_snap, p_up_direction, p_stop_on_slope, p_max_slides, p_floor_max_angle, p_infinite_inertia);
}

bool KinematicBody::test_move(const Transform &p_from, const Vector3 &p_rel_vec, bool p_infinite_inertia) {
	// Outside the tree the answer is false too, the same as for a free path.
	FAIL_IF_V(!is_inside_tree(), false);
	return server()->body_test_motion(get_rid(), p_from, p_rel_vec, p_infinite_inertia);
}

Ref<KinematicCollision> KinematicBody::_get_slide_collision(int p_bounce) {
	const auto &colliders = motion.contacts;
	// This must come before the cast below, which would turn a negative index into a huge size.
	FAIL_INDEX_V(p_bounce, colliders.size(), Ref<KinematicCollision>());
	// Each bounce has its own slot, and the cache only grows: asking for bounce 2 first makes
	// three slots.
	if (slide_collision_cache.size() <= uint32_t(p_bounce)) {
		slide_collision_cache.resize(p_bounce + 1);
	}
	return show_contact(slide_collision_cache[p_bounce], this, colliders[p_bounce]);
}

void KinematicBody::_bind_methods() {
	bind_kinematic_motion<KinematicBody>();
	ClassDB::bind_method({ "set_axis_lock", "axis", "lock" }, &KinematicBody::set_axis_lock);
	ClassDB::bind_method({ "get_axis_lock", "axis" }, &KinematicBody::get_axis_lock);
	ClassDB::bind_method({ "set_safe_margin", "pixels" }, &KinematicBody::set_safe_margin);
	ClassDB::bind_method({ "get_safe_margin" }, &KinematicBody::get_safe_margin);
	ClassDB::bind_method({ "get_slide_count" }, &KinematicBody::get_slide_count);
	ClassDB::bind_method({ "get_slide_collision", "slide_idx" }, &KinematicBody::_get_slide_collision);

	const char *const locks[] = { "move_lock_x", "move_lock_y", "move_lock_z" };
	for (int i = 0; i < 3; ++i) {
		// The flag goes along as the property's index, so one setter and one getter serve all
		// three locks.
		BIND_PROPERTY(PropertyInfo(Variant::BOOL, locks[i], PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR), "set_axis_lock",
				"get_axis_lock", PhysicsServer::BODY_AXIS_LINEAR_X << i);
	}
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "collision/safe_margin", PROPERTY_HINT_RANGE, "0.001,256,0.001"), "set_safe_margin",
			"get_safe_margin");
}
