// The base of the nodes that take part in 2D physics. Each owns one area or body of the physics server, and keeps it where the node
// is: in the space of its world, at its global transform.
#pragma once

#include "scene/2d/node_2d.h"

class CollisionObject2D : public Node2D {
	OBJECT_CLASS(CollisionObject2D, Node2D);

	const RID rid;
	const bool is_area;
	bool pickable = true;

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
};
