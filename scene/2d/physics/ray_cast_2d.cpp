#include "scene/2d/physics/ray_cast_2d.h"

#include "scene/2d/physics/collision_object_2d.h"
#include "scene/physics/collision_bits.h"
#include "scene/tree/scene_tree.h"
#include "scene/worlds/world_2d.h"

void RayCast2D::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE:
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
			if (get_tree()->is_debugging_collisions_hint()) {
				_draw_debug();
			}
			break;
	}
}

void RayCast2D::_except_parent() {
	const CollisionObject2D *parent = Object::cast_to<CollisionObject2D>(get_parent());
	if (!parent) {
		return;
	}
	if (exclude_parent) {
		exceptions.insert(parent->get_rid());
	} else {
		exceptions.erase(parent->get_rid());
	}
}

void RayCast2D::_update_raycast_state() {
	const Ref<World2D> w2d = get_world_2d();
	FAIL_IF(w2d.is_null());
	Physics2DDirectSpaceState *dss = Physics2DServer::get_singleton()->space_get_direct_state(w2d->get_space());
	FAIL_IF(!dss);

	const Transform2D transform = get_global_transform();
	// A ray has to go somewhere.
	const Vector2 end = cast_to == Vector2() ? Vector2(0, 0.01f) : cast_to;
	Physics2DDirectSpaceState::RayResult result;
	hit = dss->intersect_ray(
			transform.get_origin(), transform.xform(end), result, exceptions, collision_mask, collide_with_bodies, collide_with_areas);
	hit_id = hit ? result.collider_id : 0;
	hit_shape = hit ? result.shape : 0;
	if (hit) {
		hit_point = result.position;
		hit_normal = result.normal;
	}
}

void RayCast2D::_draw_debug() {
	Color color = get_tree()->get_collision_debug_color();
	if (!enabled) {
		const float value = color.get_v();
		color = Color(value, value, value, color.a);
	}
	draw_line(Vector2(), cast_to, color, 2, true);
	const Transform2D head(cast_to.angle(), cast_to);
	const float half_width = 8 * Math_SQRT12;
	draw_primitive({ head.xform(Vector2(8, 0)), head.xform(Vector2(0, half_width)), head.xform(Vector2(0, -half_width)) },
			{ color, color, color }, Vector<Vector2>());
}

void RayCast2D::set_enabled(bool p_enabled) {
	enabled = p_enabled;
	update();
	if (is_inside_tree()) {
		set_physics_process_internal(p_enabled);
	}
	if (!p_enabled) {
		hit = false;
	}
}

void RayCast2D::set_cast_to(const Vector2 &p_point) {
	cast_to = p_point;
	if (is_inside_tree() && get_tree()->is_debugging_collisions_hint()) {
		update();
	}
}

void RayCast2D::add_exception(const Object *p_object) {
	FAIL_NULL(p_object);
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

void RayCast2D::set_exclude_parent_body(bool p_exclude) {
	if (exclude_parent != p_exclude) {
		exclude_parent = p_exclude;
		if (is_inside_tree()) {
			_except_parent();
		}
	}
}

void RayCast2D::set_collision_mask_bit(int p_bit, bool p_value) { set_collision_mask(with_bit(collision_mask, p_bit, p_value)); }
bool RayCast2D::get_collision_mask_bit(int p_bit) const { return has_bit(collision_mask, p_bit); }

void RayCast2D::_bind_methods() {
	ClassDB::bind_method({ "set_enabled", "enabled" }, &RayCast2D::set_enabled);
	ClassDB::bind_method({ "is_enabled" }, &RayCast2D::is_enabled);
	ClassDB::bind_method({ "set_cast_to", "local_point" }, &RayCast2D::set_cast_to);
	ClassDB::bind_method({ "get_cast_to" }, &RayCast2D::get_cast_to);
	ClassDB::bind_method({ "is_colliding" }, &RayCast2D::is_colliding);
	ClassDB::bind_method({ "force_raycast_update" }, &RayCast2D::force_raycast_update);
	ClassDB::bind_method({ "get_collider" }, &RayCast2D::get_collider);
	ClassDB::bind_method({ "get_collider_shape" }, &RayCast2D::get_collider_shape);
	ClassDB::bind_method({ "get_collision_point" }, &RayCast2D::get_collision_point);
	ClassDB::bind_method({ "get_collision_normal" }, &RayCast2D::get_collision_normal);
	ClassDB::bind_method({ "add_exception_rid", "rid" }, &RayCast2D::add_exception_rid);
	ClassDB::bind_method({ "add_exception", "node" }, &RayCast2D::add_exception);
	ClassDB::bind_method({ "remove_exception_rid", "rid" }, &RayCast2D::remove_exception_rid);
	ClassDB::bind_method({ "remove_exception", "node" }, &RayCast2D::remove_exception);
	ClassDB::bind_method({ "clear_exceptions" }, &RayCast2D::clear_exceptions);
	ClassDB::bind_method({ "set_collision_mask", "mask" }, &RayCast2D::set_collision_mask);
	ClassDB::bind_method({ "get_collision_mask" }, &RayCast2D::get_collision_mask);
	ClassDB::bind_method({ "set_collision_mask_bit", "bit", "value" }, &RayCast2D::set_collision_mask_bit);
	ClassDB::bind_method({ "get_collision_mask_bit", "bit" }, &RayCast2D::get_collision_mask_bit);
	ClassDB::bind_method({ "set_exclude_parent_body", "mask" }, &RayCast2D::set_exclude_parent_body);
	ClassDB::bind_method({ "get_exclude_parent_body" }, &RayCast2D::get_exclude_parent_body);
	ClassDB::bind_method({ "set_collide_with_areas", "enable" }, &RayCast2D::set_collide_with_areas);
	ClassDB::bind_method({ "is_collide_with_areas_enabled" }, &RayCast2D::is_collide_with_areas_enabled);
	ClassDB::bind_method({ "set_collide_with_bodies", "enable" }, &RayCast2D::set_collide_with_bodies);
	ClassDB::bind_method({ "is_collide_with_bodies_enabled" }, &RayCast2D::is_collide_with_bodies_enabled);

	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "enabled"), "set_enabled", "is_enabled");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "exclude_parent"), "set_exclude_parent_body", "get_exclude_parent_body");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "cast_to"), "set_cast_to", "get_cast_to");
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "collision_mask", PROPERTY_HINT_LAYERS_2D_PHYSICS), "set_collision_mask", "get_collision_mask");
	BIND_GROUP("Collide With", "collide_with");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "collide_with_areas", PROPERTY_HINT_LAYERS_3D_PHYSICS), "set_collide_with_areas",
			"is_collide_with_areas_enabled");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "collide_with_bodies", PROPERTY_HINT_LAYERS_3D_PHYSICS), "set_collide_with_bodies",
			"is_collide_with_bodies_enabled");
}
