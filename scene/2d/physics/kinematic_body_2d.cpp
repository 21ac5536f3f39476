#include "scene/2d/physics/kinematic_body_2d.h"

static Physics2DServer *server() { return Physics2DServer::get_singleton(); }

void KinematicBody2D::_notification(int p_what) {
	if (p_what == NOTIFICATION_ENTER_TREE) {
		has_stepped = false;
		_take_places();
		motion.reset();
	} else if (p_what == NOTIFICATION_EXIT_TREE && sync_to_physics && has_stepped) {
		// The server won't get there any more. Value by value: a transform never reads as mirrored along x.
		set_notify_local_transform(false);
		set_position(own_place.position);
		set_rotation(own_place.rotation);
		set_scale(own_place.scale);
		set_notify_local_transform(true);
	} else if (p_what == NOTIFICATION_LOCAL_TRANSFORM_CHANGED && sync_to_physics) {
		_take_what_was_set();
		_move_physics();
	} else if (p_what == NOTIFICATION_TRANSFORM_CHANGED && sync_to_physics) {
		if (get_parent_transform() != parent_transform) {
			_move_physics();
		}
		// Only who has asked for the transform hears of the next change.
		get_global_transform();
	}
}

void KinematicBody2D::_take_places() {
	physics_transform = get_global_transform();
	parent_transform = get_parent_transform();
	own_place = shown_place = _get_place();
}

// Scripts and animations set one thing after the other: x and then y, the place and then the rotation. What is as it is shown wasn't set.
void KinematicBody2D::_take_what_was_set() {
	// Rotation and scale are rounded when the place is set. Places are compared exactly: far out, slow platforms go no further in a step.
	constexpr real_t MAX_ROUNDING = 1e-6;
	const Place place = _get_place();
	for (int axis = 0; axis < 2; ++axis) {
		if (place.position[axis] != shown_place.position[axis]) {
			own_place.position[axis] = place.position[axis];
		}
		if (std::abs(place.scale[axis] - shown_place.scale[axis]) > MAX_ROUNDING * std::abs(shown_place.scale[axis])) {
			own_place.scale[axis] = place.scale[axis];
		}
	}
	if (std::abs(place.rotation - shown_place.rotation) > MAX_ROUNDING) {
		own_place.rotation = place.rotation;
	}
}

Transform2D KinematicBody2D::_get_own_transform() const {
	Transform2D transform(own_place.rotation, own_place.position);
	transform[0] *= own_place.scale.x;
	transform[1] *= own_place.scale.y;
	return transform;
}

// The node goes there when the server has got there.
void KinematicBody2D::_move_physics() {
	parent_transform = get_parent_transform();
	server()->body_set_state(get_rid(), Physics2DServer::BODY_STATE_TRANSFORM, parent_transform * _get_own_transform());
	if (!has_stepped) {
		// It may be there already.
		physics_transform = server()->body_get_state(get_rid(), Physics2DServer::BODY_STATE_TRANSFORM);
	}
	_follow_physics();
}

void KinematicBody2D::_follow_physics() {
	set_notify_local_transform(false);
	set_global_transform(physics_transform);
	// A transform never reads as mirrored along x, but as turned round. Scripts go on from the scale that they have set (`scale.x *= -1`),
	// or from the one before it, until the server has turned the body there.
	const Transform2D own = _get_own_transform(), shown = get_transform();
	const bool has_turned = own[0].dot(shown[0]) > 0 && own[1].dot(shown[1]) > 0;
	const bool is_mirrored_along_x = (has_turned ? own_place : shown_place).scale.x < 0;
	shown_place = _get_place();
	if (is_mirrored_along_x) {
		shown_place.rotation += shown_place.rotation > 0 ? -Math_PI : Math_PI;
		shown_place.scale = -shown_place.scale;
		set_rotation(shown_place.rotation);
		set_scale(shown_place.scale);
	}
	set_notify_local_transform(true);
}

void KinematicBody2D::_direct_state_changed(Object *p_state) {
	const Physics2DDirectBodyState *state = cast_to<Physics2DDirectBodyState>(p_state);
	if (sync_to_physics && state) {
		has_stepped = true;
		physics_transform = state->get_transform();
		_follow_physics();
	}
}

void KinematicBody2D::set_sync_to_physics(bool p_enable) {
	if (sync_to_physics == p_enable) {
		return;
	}
	sync_to_physics = p_enable;
	if (p_enable && is_inside_tree()) {
		_take_places();
	}
	server()->body_set_force_integration_callback(
			get_rid(), p_enable ? this : nullptr, p_enable ? StringName("_direct_state_changed") : StringName());
	set_ignore_transform_changes(p_enable);
	set_notify_local_transform(p_enable);
}

bool KinematicBody2D::_test_motion(const Transform2D &p_from, const Vector2 &p_motion, bool p_infinite_inertia,
		Physics2DServer::MotionResult &r_result, bool p_exclude_rays) const {
	if (sync_to_physics) {
		PRINT_ERROR("Functions move_and_slide and move_and_collide do not work together with 'sync to physics' option. Please read the "
					"documentation.");
	}
	return server()->body_test_motion(get_rid(), p_from, p_motion, p_infinite_inertia, safe_margin, &r_result, p_exclude_rays);
}

Vector2 KinematicBody2D::_get_floor_carry() const {
	// The floor may be gone by now, or out of the world.
	const bool is_floor_there = motion.on_floor && (motion.floor_id == 0 || ObjectDB::get_instance(motion.floor_id)) &&
			server()->body_is_in_space(motion.floor_body);
	const Physics2DDirectBodyState *state = is_floor_there ? server()->body_get_direct_state(motion.floor_body) : nullptr;
	return state ? state->get_linear_velocity() : motion.floor_velocity;
}

Ref<KinematicCollision2D> KinematicBody2D::move_and_collide(
		const Vector2 &p_rel_vec, bool p_infinite_inertia, bool p_exclude_raycast_shapes, bool p_test_only) {
	Motion::Contact contact;
	if (!motion.move(p_rel_vec, p_infinite_inertia, contact, p_exclude_raycast_shapes, p_test_only)) {
		return Ref<KinematicCollision2D>();
	}
	return show_contact(move_collision_cache, this, contact);
}

Vector2 KinematicBody2D::move_and_slide(const Vector2 &p_linear_velocity, const Vector2 &p_up_direction, bool p_stop_on_slope,
		int p_max_slides, float p_floor_max_angle, bool p_infinite_inertia) {
	return motion.slide(p_linear_velocity, p_up_direction, p_stop_on_slope, p_max_slides, p_floor_max_angle, p_infinite_inertia);
}

Vector2 KinematicBody2D::move_and_slide_with_snap(const Vector2 &p_linear_velocity, const Vector2 &p_snap, const Vector2 &p_up_direction,
		bool p_stop_on_slope, int p_max_slides, float p_floor_max_angle, bool p_infinite_inertia) {
	return motion.slide_with_snap(
			p_linear_velocity, p_snap, p_up_direction, p_stop_on_slope, p_max_slides, p_floor_max_angle, p_infinite_inertia);
}

bool KinematicBody2D::test_move(const Transform2D &p_from, const Vector2 &p_rel_vec, bool p_infinite_inertia) {
	FAIL_IF_V(!is_inside_tree(), false);
	return server()->body_test_motion(get_rid(), p_from, p_rel_vec, p_infinite_inertia, safe_margin);
}

Ref<KinematicCollision2D> KinematicBody2D::_get_slide_collision(int p_bounce) {
	const auto &colliders = motion.contacts;
	FAIL_INDEX_V(p_bounce, colliders.size(), Ref<KinematicCollision2D>());
	if (slide_collision_cache.size() <= uint32_t(p_bounce)) {
		slide_collision_cache.resize(p_bounce + 1);
	}
	return show_contact(slide_collision_cache[p_bounce], this, colliders[p_bounce]);
}

void KinematicBody2D::_bind_methods() {
	bind_kinematic_motion<KinematicBody2D>();
	ClassDB::bind_method({ "set_safe_margin", "pixels" }, &KinematicBody2D::set_safe_margin);
	ClassDB::bind_method({ "get_safe_margin" }, &KinematicBody2D::get_safe_margin);
	ClassDB::bind_method({ "get_slide_count" }, &KinematicBody2D::get_slide_count);
	ClassDB::bind_method({ "get_slide_collision", "slide_idx" }, &KinematicBody2D::_get_slide_collision);
	ClassDB::bind_method({ "set_sync_to_physics", "enable" }, &KinematicBody2D::set_sync_to_physics);
	ClassDB::bind_method({ "is_sync_to_physics_enabled" }, &KinematicBody2D::is_sync_to_physics_enabled);
	ClassDB::bind_method({ "_direct_state_changed" }, &KinematicBody2D::_direct_state_changed);

	BIND_PROPERTY(PropertyInfo(Variant::REAL, "collision/safe_margin", PROPERTY_HINT_RANGE, "0.001,256,0.001"), "set_safe_margin",
			"get_safe_margin");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "motion/sync_to_physics"), "set_sync_to_physics", "is_sync_to_physics_enabled");
}
