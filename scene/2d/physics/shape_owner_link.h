// What the nodes that give shapes to their parent have in common: one shape owner there, kept where the node is and with its flags.
#pragma once

#include "scene/2d/physics/collision_object_2d.h"

class ShapeOwnerLink {
	Node2D *const node;
	// Null while the node's parent is no collision object.
	CollisionObject2D *parent = nullptr;
	uint32_t owner_id = 0;
	bool disabled = false;
	bool one_way_collision = false;
	float one_way_collision_margin = 1;

public:
	explicit ShapeOwnerLink(Node2D *p_node) : node(p_node) { p_node->set_notify_local_transform(true); }

	bool is_attached() const { return parent != nullptr; }
	// For the node's notifications. True when it has just got a parent that waits for its shapes; `sync` follows.
	bool notify(int p_what);
	void clear_shapes() { parent->shape_owner_clear_shapes(owner_id); }
	void add_shape(const Ref<Shape2D> &p_shape) { parent->shape_owner_add_shape(owner_id, p_shape); }
	// The flags must be sent again after shapes were added.
	void sync();

	void set_disabled(bool p_disabled);
	bool is_disabled() const { return disabled; }
	void set_one_way_collision(bool p_enable);
	bool is_one_way_collision_enabled() const { return one_way_collision; }
	void set_one_way_collision_margin(float p_margin);
	float get_one_way_collision_margin() const { return one_way_collision_margin; }

	// Along +Y, the way that bodies pass.
	void draw_arrow(const Color &p_color, float p_width, bool p_antialiased) const;

	template <typename T>
	static void bind_methods() {
		ClassDB::bind_method({ "set_disabled", "disabled" }, &T::set_disabled);
		ClassDB::bind_method({ "is_disabled" }, &T::is_disabled);
		ClassDB::bind_method({ "set_one_way_collision", "enabled" }, &T::set_one_way_collision);
		ClassDB::bind_method({ "is_one_way_collision_enabled" }, &T::is_one_way_collision_enabled);
		ClassDB::bind_method({ "set_one_way_collision_margin", "margin" }, &T::set_one_way_collision_margin);
		ClassDB::bind_method({ "get_one_way_collision_margin" }, &T::get_one_way_collision_margin);
	}
	template <typename T>
	static void bind_properties() {
		using self_type = T;
		BIND_PROPERTY(PropertyInfo(Variant::BOOL, "disabled"), "set_disabled", "is_disabled");
		BIND_PROPERTY(PropertyInfo(Variant::BOOL, "one_way_collision"), "set_one_way_collision", "is_one_way_collision_enabled");
		BIND_PROPERTY(PropertyInfo(Variant::REAL, "one_way_collision_margin", PROPERTY_HINT_RANGE, "0,128,0.1"),
				"set_one_way_collision_margin", "get_one_way_collision_margin");
	}
};
