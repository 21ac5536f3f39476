// Holds its children at the end of an arm along its own z axis, and pulls them in where something is in the way. A camera behind a
// character hangs on one.
#pragma once

#include "core/containers/set.h"
#include "scene/3d/spatial.h"
#include "scene/shapes/shape.h"

class SpringArm : public Spatial {
	OBJECT_CLASS(SpringArm, Spatial);

	// Goes along the arm in place of a ray.
	Ref<Shape> shape;
	Set<RID> excluded_objects;
	float spring_length = 1;
	float hit_length = 0;
	uint32_t collision_mask = 1;
	// Between the children and what a ray hits.
	float margin = 0.01f;

	void _update_spring();
	// The part of the arm that is free.
	float _find_free_fraction(const Transform &p_from, const Vector3 &p_motion) const;

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	// Set while the mouse drags an object of the world: all arms rest.
	static inline bool mouse_drag_active = false;

	// As of the last physics frame. Negative when something is nearer than the margin.
	float get_hit_length() const { return hit_length; }
	void set_length(float p_length) { spring_length = p_length; }
	float get_length() const { return spring_length; }
	void set_shape(const Ref<Shape> &p_shape) { shape = p_shape; }
	Ref<Shape> get_shape() const { return shape; }
	// Not even the body that carries the arm is passed by unless it is named here.
	void add_excluded_object(const RID &p_rid) { excluded_objects.insert(p_rid); }
	bool remove_excluded_object(const RID &p_rid) { return excluded_objects.erase(p_rid); }
	void clear_excluded_objects() { excluded_objects.clear(); }
	void set_collision_mask(uint32_t p_mask) { collision_mask = p_mask; }
	uint32_t get_collision_mask() const { return collision_mask; }
	void set_margin(float p_margin) { margin = p_margin; }
	float get_margin() const { return margin; }
};
