// The base of the nodes that take part in 3D physics. Each owns one area or body of the physics server, and keeps it where the node is:
// in the space of its world, at its global transform. While the project's collisions are debugged it shows its shapes.
#pragma once

#include "core/containers/set.h"
#include "scene/3d/spatial.h"
#include "scene/physics/shape_owners.h"
#include "scene/shapes/shape.h"
#include "servers/physics_3d/physics_server.h"

class InputEvent;

class CollisionObject : public Spatial {
	OBJECT_CLASS(CollisionObject, Spatial);

	const RID rid;
	const bool is_area;
	bool ray_pickable;
	bool capture_input_on_drag = false;
	ShapeOwners<PhysicsServer, Shape, Transform> shapes;
	// Owners whose meshes are made anew soon, and the meshes of each, children that anybody may free.
	Set<uint32_t> debug_owners_pending;
	Map<uint32_t, LocalVector<ObjectID>> debug_shapes;

	void _send_transform();
	void _send_space(const RID &p_space);
	void _sync_pickable();
	void _mark_owner_for_debug(uint32_t p_owner);
	void _free_debug_shapes(uint32_t p_owner);
	void _update_debug_shapes();

protected:
	static void _bind_methods();
	void _notification(int p_what);

	// Takes the server's object over.
	CollisionObject(const RID &p_rid, bool p_is_area);

public:
	~CollisionObject() override;

	RID get_rid() const { return rid; }

	// Whether the pointer finds it while it is visible.
	void set_ray_pickable(bool p_ray_pickable);
	bool is_ray_pickable() const { return ray_pickable; }
	// Whether the object hears of the pointer until the button that was pressed on it is released.
	void set_capture_input_on_drag(bool p_capture) { capture_input_on_drag = p_capture; }
	bool get_capture_input_on_drag() const { return capture_input_on_drag; }
	// The viewport calls these; they tell the script and the signals.
	virtual void _input_event(
			Node *p_camera, const Ref<InputEvent> &p_input_event, const Vector3 &p_pos, const Vector3 &p_normal, int p_shape);
	virtual void _mouse_enter();
	virtual void _mouse_exit();

	String get_configuration_warning() const override;

	// Shapes belong to owners: the nodes that give this object its shapes.
	uint32_t create_shape_owner(Object *p_owner) { return shapes.create(p_owner); }
	void remove_shape_owner(uint32_t p_owner);
	Array get_shape_owners() { return shapes.get_ids(); }
	void shape_owner_set_transform(uint32_t p_owner, const Transform &p_transform);
	Transform shape_owner_get_transform(uint32_t p_owner) const { return shapes.get_transform(p_owner); }
	// Null when it is gone.
	Object *shape_owner_get_owner(uint32_t p_owner) const { return shapes.get_owner(p_owner); }
	void shape_owner_set_disabled(uint32_t p_owner, bool p_disabled);
	bool is_shape_owner_disabled(uint32_t p_owner) const { return shapes.is_disabled(p_owner); }
	void shape_owner_add_shape(uint32_t p_owner, const Ref<Shape> &p_shape);
	int shape_owner_get_shape_count(uint32_t p_owner) const { return shapes.get_shape_count(p_owner); }
	Ref<Shape> shape_owner_get_shape(uint32_t p_owner, int p_shape) const { return shapes.get_shape(p_owner, p_shape); }
	// The place in the server's list of the object's shapes.
	int shape_owner_get_shape_index(uint32_t p_owner, int p_shape) const { return shapes.get_shape_index(p_owner, p_shape); }
	void shape_owner_remove_shape(uint32_t p_owner, int p_shape);
	void shape_owner_clear_shapes(uint32_t p_owner);
	uint32_t shape_find_owner(int p_shape_index) const { return shapes.find(p_shape_index); }
};
