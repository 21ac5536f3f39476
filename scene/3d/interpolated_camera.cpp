/*
 * Moves the camera a part of the remaining way towards a target node on each internal process step
 * while it is enabled. The target is kept as a path and looked up anew in _follow, which blends
 * the lens first and the transform last. Setting the target or the speed only stores a value;
 * switching interpolation on is what starts the steps.
 */
#include "scene/3d/interpolated_camera.h"

#include "core/object/class_db.h"

void InterpolatedCamera::_notification(int p_what) {
	if (p_what == NOTIFICATION_INTERNAL_PROCESS && enabled) {
		_follow();
	}
}

void InterpolatedCamera::_follow() {
	const Spatial *node = cast_to<Spatial>(get_node_or_null(target));
	// A path that leads nowhere, or to a node that isn't a Spatial, just leaves the camera where
	// it is.
	if (!node) {
		return;
	}
	// At a speed of 6 and 60 frames a second this is 0.1: a tenth of what remains, so the steps
	// get shorter as the camera comes closer.
	const float weight = get_process_delta_time() * speed;
	// Blended only between equal projections, since a size and a field of view can't be mixed.
	// With another kind of target the lens stays and just the transform follows.
	if (const Camera *camera = cast_to<Camera>(node); camera && camera->get_projection() == get_projection()) {
		const float near = Math::lerp(get_znear(), camera->get_znear(), weight);
		const float far = Math::lerp(get_zfar(), camera->get_zfar(), weight);
		if (get_projection() == PROJECTION_ORTHOGONAL) {
			set_orthogonal(Math::lerp(get_size(), camera->get_size(), weight), near, far);
		} else {
			set_perspective(Math::lerp(get_fov(), camera->get_fov(), weight), near, far);
		}
	}
	// Last, for who hears of it may free both.
	set_global_transform(get_global_transform().interpolate_with(node->get_global_transform(), weight));
}

void InterpolatedCamera::_set_target(Object *p_target) {
	FAIL_NULL(p_target);
	// An object that isn't a Spatial becomes null in the cast and is turned away by set_target.
	set_target(cast_to<Spatial>(p_target));
}

void InterpolatedCamera::set_target(const Spatial *p_target) {
	FAIL_NULL(p_target);
	// With a path instead of a pointer, a target that has been freed is simply not found by
	// _follow.
	target = get_path_to(p_target);
}

void InterpolatedCamera::set_interpolation_enabled(bool p_enable) {
	if (enabled != p_enable) {
		enabled = p_enable;
		set_process_internal(p_enable);
	}
}

void InterpolatedCamera::_bind_methods() {
	ClassDB::bind_method({ "set_target_path", "target_path" }, &InterpolatedCamera::set_target_path);
	ClassDB::bind_method({ "get_target_path" }, &InterpolatedCamera::get_target_path);
	ClassDB::bind_method({ "set_target", "target" }, &InterpolatedCamera::_set_target);
	ClassDB::bind_method({ "set_speed", "speed" }, &InterpolatedCamera::set_speed);
	ClassDB::bind_method({ "get_speed" }, &InterpolatedCamera::get_speed);
	ClassDB::bind_method({ "set_interpolation_enabled", "target_path" }, &InterpolatedCamera::set_interpolation_enabled);
	ClassDB::bind_method({ "is_interpolation_enabled" }, &InterpolatedCamera::is_interpolation_enabled);

	BIND_PROPERTY(PropertyInfo(Variant::NODE_PATH, "target"), "set_target_path", "get_target_path");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "speed"), "set_speed", "get_speed");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "enabled"), "set_interpolation_enabled", "is_interpolation_enabled");
}
