/*
 * On each internal physics frame in the tree, casts a shape or a ray along the node's z axis and
 * puts its Spatial children where the free part ends. `_find_free_fraction` answers with a share
 * of the whole motion, and `_update_spring` turns that share into both the reported length and the
 * point in the world. The children's global basis is kept; just their origin is set.
 */
#include "scene/3d/spring_arm.h"

#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "scene/worlds/world.h"
#include "servers/physics_3d/physics_server.h"

void SpringArm::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE: set_physics_process_internal(true); break;
		case NOTIFICATION_EXIT_TREE: set_physics_process_internal(false); break;
		case NOTIFICATION_INTERNAL_PHYSICS_PROCESS: _update_spring(); break;
	}
}

float SpringArm::_find_free_fraction(const Transform &p_from, const Vector3 &p_motion) const {
	const Ref<World> world = get_world();
	// Without a world or a space to ask, the arm counts as wholly free.
	FAIL_IF_V(world.is_null(), 1);
	PhysicsDirectSpaceState *space = world->get_direct_space_state();
	FAIL_NULL_V(space, 1);
	if (shape.is_valid()) {
		// Both start at 1, so the arm has its full length if the cast leaves them unwritten.
		// `margin` shortens only the ray's result, not this one.
		real_t safe = 1;
		real_t unsafe = 1;
		space->cast_motion(shape->get_rid(), p_from, p_motion, 0, safe, unsafe, excluded_objects, collision_mask, true, false);
		return safe;
	}
	PhysicsDirectSpaceState::RayResult result;
	const float length = p_motion.length();
	// An arm of no length skips the ray, and with it the division by `length` below.
	const bool is_hit = length != 0 &&
			space->intersect_ray(p_from.origin, p_from.origin + p_motion, result, excluded_objects, collision_mask, true, false, false);
	// With a length of 4 and a hit at distance 2, a margin of 0.01 gives 1.99 / 4 = 0.4975. A hit
	// at 0.005 gives -0.00125, just behind the start.
	return is_hit ? (p_from.origin.distance_to(result.position) - margin) / length : 1;
}

void SpringArm::_update_spring() {
	if (mouse_drag_active) {
		return;
	}
	const Transform from = get_global_transform();
	const Vector3 motion = from.basis.get_axis(2) * spring_length;
	const float fraction = _find_free_fraction(from, motion);
	// In the arm's own units. If the global scale doubles the z axis, an arm of 3 spans 6 units of
	// the world, and half of it free is reported as 1.5.
	hit_length = fraction * spring_length;
	const Vector3 end = from.origin + motion * fraction;
	// Who hears that a child moves may free any of them.
	const ObjectGuard guard(this);
	// Runs from the end and compares the index with the current count again each time, because
	// moving one child can remove others. The guard ends the loop if the arm itself is freed.
	for (int i = get_child_count() - 1; guard && i >= 0; --i) {
		if (Spatial *child = i < get_child_count() ? cast_to<Spatial>(get_child(i)) : nullptr) {
			child->set_global_transform(Transform(child->get_global_transform().basis, end));
		}
	}
}

void SpringArm::_bind_methods() {
	ClassDB::bind_method({ "get_hit_length" }, &SpringArm::get_hit_length);
	ClassDB::bind_method({ "set_length", "length" }, &SpringArm::set_length);
	ClassDB::bind_method({ "get_length" }, &SpringArm::get_length);
	ClassDB::bind_method({ "set_shape", "shape" }, &SpringArm::set_shape);
	ClassDB::bind_method({ "get_shape" }, &SpringArm::get_shape);
	ClassDB::bind_method({ "add_excluded_object", "RID" }, &SpringArm::add_excluded_object);
	ClassDB::bind_method({ "remove_excluded_object", "RID" }, &SpringArm::remove_excluded_object);
	ClassDB::bind_method({ "clear_excluded_objects" }, &SpringArm::clear_excluded_objects);
	ClassDB::bind_method({ "set_collision_mask", "mask" }, &SpringArm::set_collision_mask);
	ClassDB::bind_method({ "get_collision_mask" }, &SpringArm::get_collision_mask);
	ClassDB::bind_method({ "set_margin", "margin" }, &SpringArm::set_margin);
	ClassDB::bind_method({ "get_margin" }, &SpringArm::get_margin);

	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "collision_mask", PROPERTY_HINT_LAYERS_3D_PHYSICS), "set_collision_mask", "get_collision_mask");
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "shape", PROPERTY_HINT_RESOURCE_TYPE, "Shape"), "set_shape", "get_shape");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "spring_length"), "set_length", "get_length");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "margin"), "set_margin", "get_margin");
}
