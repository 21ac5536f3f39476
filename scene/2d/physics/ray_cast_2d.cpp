/*
 * Casts a ray in each internal physics step while the node is enabled and in the tree, and draws
 * it as an arrow when collision debugging is on. The base class does the cast; this code hands it
 * the space of the node's world and the global transform.
 */
#include "scene/2d/physics/ray_cast_2d.h"

#include "scene/tree/scene_tree.h"
#include "scene/worlds/world_2d.h"

void RayCast2D::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE:
			// Also switches processing off for a disabled ray. The parent is excepted on each
			// entry, since the node may come back under another one.
			set_physics_process_internal(enabled);
			_except_parent();
			break;
		case NOTIFICATION_EXIT_TREE:
			if (enabled) {
				set_physics_process_internal(false);
			}
			break;
		case NOTIFICATION_INTERNAL_PHYSICS_PROCESS:
			if (enabled) {
				_update_raycast_state();
			}
			break;
		case NOTIFICATION_DRAW:
			if (is_inside_tree() && get_tree()->is_debugging_collisions_hint()) {
				_draw_debug();
			}
			break;
	}
}

void RayCast2D::_update_raycast_state() {
	const Ref<World2D> w2d = get_world_2d();
	FAIL_IF(w2d.is_null());
	Physics2DDirectSpaceState *dss = Physics2DServer::get_singleton()->space_get_direct_state(w2d->get_space());
	FAIL_IF(!dss);

	const Transform2D transform = get_global_transform();
	_cast(dss, transform, transform.get_origin());
}

void RayCast2D::_draw_debug() {
	Color color = get_tree()->get_collision_debug_color();
	if (!enabled) {
		// Grey as bright as the strongest channel, with the same alpha: (0, 0.6, 0.7, 0.4) becomes
		// (0.7, 0.7, 0.7, 0.4).
		const float value = color.get_v();
		color = Color(value, value, value, color.a);
	}
	draw_line(Vector2(), cast_to, color, 2, true);
	// A frame at the ray's end with x along the ray. For the default (0, 50), the tip is at (0,
	// 58) and the other corners are at about (-5.7, 50) and (5.7, 50).
	const Transform2D head(cast_to.angle(), cast_to);
	const float half_width = 8 * Math_SQRT12;
	draw_primitive({ head.xform(Vector2(8, 0)), head.xform(Vector2(0, half_width)), head.xform(Vector2(0, -half_width)) },
			{ color, color, color }, Vector<Vector2>());
}

void RayCast2D::set_enabled(bool p_enabled) {
	_switch(p_enabled);
	update();
}

void RayCast2D::set_cast_to(const Vector2 &p_point) {
	cast_to = p_point;
	if (is_inside_tree() && get_tree()->is_debugging_collisions_hint()) {
		update();
	}
}

void RayCast2D::add_exception(const Object *p_object) {
	FAIL_NULL(p_object);
	// Null is an error, but an object of another kind is passed over silently.
	if (const CollisionObject2D *object = Object::cast_to<CollisionObject2D>(p_object)) {
		add_exception_rid(object->get_rid());
	}
}

void RayCast2D::remove_exception(const Object *p_object) {
	FAIL_NULL(p_object);
	if (const CollisionObject2D *object = Object::cast_to<CollisionObject2D>(p_object)) {
		remove_exception_rid(object->get_rid());
	}
}

void RayCast2D::_bind_methods() { _bind_ray_cast(Variant::VECTOR2, PROPERTY_HINT_LAYERS_2D_PHYSICS); }
