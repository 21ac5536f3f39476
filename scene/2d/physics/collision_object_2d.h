// The base of the nodes that take part in 2D physics. Each owns one area or body of the physics server, and keeps it where the node
// is: in the space of its world, at its global transform.
#pragma once

#include "scene/2d/node_2d.h"
#include "scene/physics/shape_owners.h"
#include "scene/shapes/shape_2d.h"

class CollisionObject2D : public Node2D {
	OBJECT_CLASS(CollisionObject2D, Node2D);

	const RID rid;
	const bool is_area;
	bool pickable = true;
	bool ignore_transform_changes = false;
	ShapeOwners<Physics2DServer, Shape2D, Transform2D> shapes;

	void _send_canvas(ObjectID p_canvas);
	void _update_server_pickable();
	void _set_space(const RID &p_space);
	void _update_transform();

protected:
	static void _bind_methods();
	void _notification(int p_what);

	// Takes the server's object over.
	CollisionObject2D(const RID &p_rid, bool p_is_area);

public:
	~CollisionObject2D() override;

	RID get_rid() const { return rid; }

	// Whether the pointer finds it while it is visible.
	void set_pickable(bool p_enabled);
	bool is_pickable() const { return pickable; }
	// The viewport calls these; they tell the script and the signals.
	void _input_event(Node *p_viewport, const Ref<InputEvent> &p_event, int p_shape_idx);
	void _mouse_enter();
	void _mouse_exit();

	String get_configuration_warning() const override;

	// While it is on, the server isn't told where the node goes.
	void set_ignore_transform_changes(bool p_ignore);

	// Shapes belong to owners: the nodes that give this object its shapes.
	uint32_t create_shape_owner(Object *p_owner) { return shapes.create(p_owner); }
	void remove_shape_owner(uint32_t p_owner) { shapes.remove(p_owner); }
	Array get_shape_owners() { return shapes.get_ids(); }
	void shape_owner_set_transform(uint32_t p_owner, const Transform2D &p_transform) { shapes.set_transform(p_owner, p_transform); }
	Transform2D shape_owner_get_transform(uint32_t p_owner) const { return shapes.get_transform(p_owner); }
	// Null when it is gone.
	Object *shape_owner_get_owner(uint32_t p_owner) const { return shapes.get_owner(p_owner); }
	void shape_owner_set_disabled(uint32_t p_owner, bool p_disabled) { shapes.set_disabled(p_owner, p_disabled); }
	bool is_shape_owner_disabled(uint32_t p_owner) const { return shapes.is_disabled(p_owner); }
	// These two reach the shapes that are there, not those added later.
	void shape_owner_set_one_way_collision(uint32_t p_owner, bool p_enable) { shapes.set_one_way(p_owner, p_enable); }
	bool is_shape_owner_one_way_collision_enabled(uint32_t p_owner) const { return shapes.is_one_way(p_owner); }
	void shape_owner_set_one_way_collision_margin(uint32_t p_owner, float p_margin) { shapes.set_one_way_margin(p_owner, p_margin); }
	float get_shape_owner_one_way_collision_margin(uint32_t p_owner) const { return shapes.get_one_way_margin(p_owner); }
	void shape_owner_add_shape(uint32_t p_owner, const Ref<Shape2D> &p_shape) { shapes.add_shape(p_owner, p_shape); }
	int shape_owner_get_shape_count(uint32_t p_owner) const { return shapes.get_shape_count(p_owner); }
	Ref<Shape2D> shape_owner_get_shape(uint32_t p_owner, int p_shape) const { return shapes.get_shape(p_owner, p_shape); }
	// The place in the server's list of the object's shapes.
	int shape_owner_get_shape_index(uint32_t p_owner, int p_shape) const { return shapes.get_shape_index(p_owner, p_shape); }
	void shape_owner_remove_shape(uint32_t p_owner, int p_shape) { shapes.remove_shape(p_owner, p_shape); }
	void shape_owner_clear_shapes(uint32_t p_owner) { shapes.clear_shapes(p_owner); }
	uint32_t shape_find_owner(int p_shape_index) const { return shapes.find(p_shape_index); }
};
