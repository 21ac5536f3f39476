// Looks along a line for the first body or area, once in each physics frame while it is enabled. While the project's
// collisions are debugged it shows its line, red when it hits.
#pragma once

#include "core/containers/set.h"
#include "scene/3d/spatial.h"
#include "scene/materials/spatial_material.h"

class RayCast : public Spatial {
	OBJECT_CLASS(RayCast, Spatial);

	bool enabled = false;
	bool exclude_parent = true;
	bool collide_with_areas = false;
	bool collide_with_bodies = true;
	uint32_t collision_mask = 1;
	Vector3 cast_to = Vector3(0, -1, 0);
	Set<RID> exceptions;

	bool hit = false;
	ObjectID hit_id = 0;
	int hit_shape = 0;
	// A miss leaves these two as they were.
	Vector3 hit_point;
	Vector3 hit_normal;

	// A child, which anybody may free.
	ObjectID debug_mesh_instance = 0;
	Ref<SpatialMaterial> debug_line_material;

	void _update_raycast_state();
	void _except_parent();
	bool _is_debugged() const;
	void _create_debug_line();
	void _update_debug_line();
	void _clear_debug_line();

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	void set_enabled(bool p_enabled);
	bool is_enabled() const { return enabled; }
	// From the node's origin to this, in its own space.
	void set_cast_to(const Vector3 &p_point);
	Vector3 get_cast_to() const { return cast_to; }
	// Works while disabled, too.
	void force_raycast_update() { _update_raycast_state(); }

	bool is_colliding() const { return hit; }
	Object *get_collider() const { return ObjectDB::get_instance(hit_id); }
	int get_collider_shape() const { return hit_shape; }
	Vector3 get_collision_point() const { return hit_point; }
	Vector3 get_collision_normal() const { return hit_normal; }

	void add_exception_rid(const RID &p_rid) { exceptions.insert(p_rid); }
	void add_exception(const Object *p_object);
	void remove_exception_rid(const RID &p_rid) { exceptions.erase(p_rid); }
	void remove_exception(const Object *p_object);
	// The parent is seen then, too.
	void clear_exceptions() { exceptions.clear(); }
	void set_exclude_parent_body(bool p_exclude);
	bool get_exclude_parent_body() const { return exclude_parent; }

	void set_collision_mask(uint32_t p_mask) { collision_mask = p_mask; }
	uint32_t get_collision_mask() const { return collision_mask; }
	void set_collision_mask_bit(int p_bit, bool p_value);
	bool get_collision_mask_bit(int p_bit) const;
	void set_collide_with_areas(bool p_enable) { collide_with_areas = p_enable; }
	bool is_collide_with_areas_enabled() const { return collide_with_areas; }
	void set_collide_with_bodies(bool p_enable) { collide_with_bodies = p_enable; }
	bool is_collide_with_bodies_enabled() const { return collide_with_bodies; }
};
