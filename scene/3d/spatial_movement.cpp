/*
 * Moves, turns, scales and aims a node. Most methods here read the local or the global transform,
 * change that copy and write it back through the matching setter, so the node never holds a
 * half-made change. The `look_at` pair ends in `set_parts` instead, which takes origin, rotation
 * and scale separately.
 */
#include "scene/3d/spatial.h"

void Spatial::rotate(const Vector3 &p_axis, float p_angle) {
	Transform local = get_transform();
	local.basis.rotate(p_axis, p_angle);
	set_transform(local);
}

void Spatial::global_rotate(const Vector3 &p_axis, float p_angle) {
	Transform global = get_global_transform();
	global.basis.rotate(p_axis, p_angle);
	set_global_transform(global);
}

void Spatial::global_scale(const Vector3 &p_scale) {
	Transform global = get_global_transform();
	global.basis.scale(p_scale);
	set_global_transform(global);
}

void Spatial::global_translate(const Vector3 &p_offset) { set_global_translation(get_global_translation() + p_offset); }

void Spatial::rotate_object_local(const Vector3 &p_axis, float p_angle) {
	Transform local = get_transform();
	local.basis.rotate_local(p_axis, p_angle);
	set_transform(local);
}

void Spatial::scale_object_local(const Vector3 &p_scale) {
	Transform local = get_transform();
	local.basis.scale_local(p_scale);
	set_transform(local);
}

void Spatial::translate(const Vector3 &p_offset) { set_transform(get_transform().translated(p_offset)); }

void Spatial::look_at(const Vector3 &p_target, const Vector3 &p_up) {
	look_at_from_position(get_global_transform().origin, p_target, p_up);
}

void Spatial::look_at_from_position(const Vector3 &p_pos, const Vector3 &p_target, const Vector3 &p_up) {
	FAIL_IF(p_pos == p_target, "Node origin and target are in the same position, look_at() failed.");
	// Parallel vectors have a zero cross product. With up (0, 1, 0), a node at the origin can't
	// look at (0, 5, 0), as no sideways axis follows from the two.
	FAIL_IF(p_up.cross(p_target - p_pos) == Vector3(),
			"Up vector and direction between node origin and target are aligned, look_at() failed.");
	// Aimed in global space first, then brought into the parent's space, which is where the parts
	// are kept. The scale comes from the node, since the aimed transform starts from a plain
	// basis.
	const Transform looking = to_parent_space(Transform(Basis(), p_pos).looking_at(p_target, p_up));
	set_parts({ looking.origin, get_rotation_along(looking.basis), get_parts().scale });
}

void Spatial::set_global_translation(const Vector3 &p_global) { set_global_transform(Transform(get_global_transform().basis, p_global)); }

void Spatial::set_global_rotation_degree(const Vector3 &p_euler_degrees) {
	Transform global = get_global_transform();
	// Degrees become radians: 90 * Math_PI / 180 is about 1.571. The old scale is passed along
	// because the basis is rebuilt from scratch.
	global.basis.set_euler_scale(p_euler_degrees * Math_PI / 180, global.basis.get_scale());
	set_global_transform(global);
}
