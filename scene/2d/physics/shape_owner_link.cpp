/*
 * Ties a node to one shape owner of the collision object that is its parent. Being parented
 * creates the owner and being unparented removes it. The setters store their value first and pass
 * it on only while there is a parent, so what was set earlier reaches the owner with `sync`.
 */
#include "scene/2d/physics/shape_owner_link.h"

bool ShapeOwnerLink::notify(int p_what) {
	switch (p_what) {
		case Node::NOTIFICATION_PARENTED:
			// The cast gives null for a parent of another kind; the link then stays idle and the
			// result is false.
			parent = Object::cast_to<CollisionObject2D>(node->get_parent());
			if (parent) {
				owner_id = parent->create_shape_owner(node);
			}
			return parent != nullptr;
		case Node::NOTIFICATION_UNPARENTED:
			if (parent) {
				parent->remove_shape_owner(owner_id);
			}
			owner_id = 0;
			parent = nullptr;
			break;
		case Node::NOTIFICATION_ENTER_TREE:
			if (parent) {
				sync();
			}
			break;
		case CanvasItem::NOTIFICATION_LOCAL_TRANSFORM_CHANGED:
			if (parent) {
				parent->shape_owner_set_transform(owner_id, node->get_transform());
			}
			break;
	}
	return false;
}

// Reads `parent` unchecked, so it may only be called while attached.
void ShapeOwnerLink::sync() {
	parent->shape_owner_set_transform(owner_id, node->get_transform());
	parent->shape_owner_set_disabled(owner_id, disabled);
	parent->shape_owner_set_one_way_collision(owner_id, one_way_collision);
	parent->shape_owner_set_one_way_collision_margin(owner_id, one_way_collision_margin);
}

void ShapeOwnerLink::set_disabled(bool p_disabled) {
	disabled = p_disabled;
	node->update();
	if (parent) {
		parent->shape_owner_set_disabled(owner_id, p_disabled);
	}
}

void ShapeOwnerLink::set_one_way_collision(bool p_enable) {
	one_way_collision = p_enable;
	node->update();
	if (parent) {
		parent->shape_owner_set_one_way_collision(owner_id, p_enable);
	}
}

void ShapeOwnerLink::set_one_way_collision_margin(float p_margin) {
	one_way_collision_margin = p_margin;
	if (parent) {
		parent->shape_owner_set_one_way_collision_margin(owner_id, p_margin);
	}
}

void ShapeOwnerLink::draw_arrow(const Color &p_color, float p_width, bool p_antialiased) const {
	const Vector2 end(0, 20);
	// About 5.66: the head has its tip at (0, 28) and its base from (-5.66, 20) to (5.66, 20).
	const float half_width = 8 * Math_SQRT12;
	node->draw_line(Vector2(), end, p_color, p_width, p_antialiased);
	node->draw_primitive({ end + Vector2(0, 8), end + Vector2(half_width, 0), end - Vector2(half_width, 0) }, { p_color, p_color, p_color },
			Vector<Vector2>());
}
