/*
 * Keeps the broad phase elements of an object in step with its shapes, transform and space. Edits
 * of the shape list set `has_changed` and put the object in a server list; `_shape_changed` then
 * rewrites the rects through `_place_in_broadphase`, between the two hooks of the subclass. Layer
 * and mask changes take that path at once. An object that enters a space with shapes gets no
 * elements until `enter_broadphase`. A `broadphase_id` other than 0 implies a space, so code that
 * finds one uses `space` unchecked.
 */
#include "servers/physics_2d/collision_object_2d_sw.h"

#include "servers/physics_2d/broad_phase_2d_sw.h"
#include "servers/physics_2d/physics_2d_server_sw.h"
#include "servers/physics_2d/space_2d_sw.h"

// The link of a waiting newcomer is in a list already, so just the flag is set, and
// `enter_broadphase` acts on it.
void CollisionObject2DSW::_queue_shape_update() {
	has_changed = true;
	if (!shape_update_link.in_list()) {
		Physics2DServerSW::current->pending_shape_updates.add(&shape_update_link);
	}
}

void CollisionObject2DSW::_remove_from_broadphase(uint32_t p_first) {
	for (uint32_t i = p_first; i < shapes.size(); ++i) {
		// With the id at 0, a second removal does nothing and `_place_in_broadphase` makes a new
		// element.
		if (const uint32_t id = std::exchange(shapes[i].broadphase_id, 0)) {
			space->get_broadphase()->remove(id);
		}
	}
}

void CollisionObject2DSW::_remove_from_broadphase() { _remove_from_broadphase(0); }

template <typename GetRect>
void CollisionObject2DSW::_place_in_broadphase(const GetRect &p_get_rect) {
	if (!space) {
		return;
	}
	// The flag makes `enter_broadphase` queue one more update after it has placed the shapes.
	if (is_newcomer) {
		has_changed = true;
		return;
	}
	BroadPhase2DSW *broadphase = space->get_broadphase();
	for (uint32_t i = 0; i < shapes.size(); ++i) {
		Shape &shape = shapes[i];
		if (shape.disabled) {
			continue;
		}
		if (shape.broadphase_id == 0) {
			shape.broadphase_id = broadphase->create(this, i);
			broadphase->set_static(shape.broadphase_id, static_in_broadphase);
		}
		shape.aabb = p_get_rect((transform * shape.local_transform).xform(shape.shape->get_aabb()));
		broadphase->move(shape.broadphase_id, shape.aabb);
	}
}

// A rect of 20 by 10 grows by (20 + 10) * 0.5 * 0.05 = 0.75 on every side.
void CollisionObject2DSW::_update_broadphase_rects() {
	// The margin keeps pairs alive while bodies tremble.
	_place_in_broadphase([](const Rect2 &p_rect) { return p_rect.grow(real_t((p_rect.size.x + p_rect.size.y) * 0.5 * 0.05)); });
}

void CollisionObject2DSW::_update_broadphase_rects_swept(const Vector2 &p_motion) {
	_place_in_broadphase([&](const Rect2 &p_rect) { return p_rect.merge(Rect2(p_rect.position + p_motion, p_rect.size)); });
}

void CollisionObject2DSW::_set_broadphase_static(bool p_static) {
	if (static_in_broadphase == p_static) {
		return;
	}
	static_in_broadphase = p_static;
	for (const Shape &shape : shapes) {
		if (shape.broadphase_id != 0) {
			space->get_broadphase()->set_static(shape.broadphase_id, p_static);
		}
	}
}

// Leaves `inv_transform` alone; that has its own setter. Without p_update_shapes the elements keep
// their old rects until the next update.
void CollisionObject2DSW::_set_transform(const Transform2D &p_transform, bool p_update_shapes) {
	transform = p_transform;
	if (p_update_shapes) {
		_update_broadphase_rects();
	}
}

void CollisionObject2DSW::_change_space(Space2DSW *p_space) {
	if (space) {
		space->remove_object(this);
		// Must come before `space` changes, as the ids belong to the old space's broad phase.
		_remove_from_broadphase();
	}
	space = p_space;
	is_newcomer = space && !shapes.empty();
	if (space) {
		space->add_object(this);
	}
	if (is_newcomer) {
		// One link serves both lists, so a pending update gives way to the wait as a newcomer.
		shape_update_link.remove_from_list();
		Physics2DServerSW::current->newcomers.add_last(&shape_update_link);
	}
}

void CollisionObject2DSW::enter_broadphase() {
	// Cleared first, or `_place_in_broadphase` would turn back without placing anything.
	is_newcomer = false;
	_update_broadphase_rects();
	if (has_changed) {
		// Whom it touches now wakes up.
		_queue_shape_update();
	}
}

void CollisionObject2DSW::_shape_changed() {
	// Cleared before the update, not after: for a newcomer the update sets it again, and that must
	// last until `enter_broadphase`.
	has_changed = false;
	// The pairs still tell who lies on the old shape.
	_on_shapes_leaving();
	_update_broadphase_rects();
	_on_shapes_changed();
}

void CollisionObject2DSW::set_collision_layer(uint32_t p_layer) {
	collision_layer = p_layer;
	_shape_changed();
}

void CollisionObject2DSW::set_collision_mask(uint32_t p_mask) {
	collision_mask = p_mask;
	_shape_changed();
}

void CollisionObject2DSW::add_shape(Shape2DSW *p_shape, const Transform2D &p_transform, bool p_disabled) {
	Shape shape;
	shape.shape = p_shape;
	shape.disabled = p_disabled;
	shapes.push_back(std::move(shape));
	p_shape->add_owner(this);
	set_shape_transform(get_shape_count() - 1, p_transform);
}

void CollisionObject2DSW::set_shape(int p_index, Shape2DSW *p_shape) {
	FAIL_INDEX(p_index, shapes.size());
	Shape &shape = shapes[p_index];
	shape.shape->remove_owner(this);
	shape.shape = p_shape;
	p_shape->add_owner(this);
	_queue_shape_update();
}

void CollisionObject2DSW::set_shape_transform(int p_index, const Transform2D &p_transform) {
	FAIL_INDEX(p_index, shapes.size());
	// Comes before the check because `add_shape` relies on it: a shape added with a transform that
	// isn't finite keeps the default one and is still placed.
	_queue_shape_update();
	FAIL_IF(!_is_finite(p_transform));
	shapes[p_index].local_transform = p_transform;
	shapes[p_index].local_inv_transform = p_transform.affine_inverse();
}

void CollisionObject2DSW::set_shape_metadata(int p_index, const Variant &p_metadata) {
	FAIL_INDEX(p_index, shapes.size());
	shapes[p_index].metadata = p_metadata;
}

void CollisionObject2DSW::set_shape_as_disabled(int p_idx, bool p_disabled) {
	FAIL_INDEX(p_idx, shapes.size());
	Shape &shape = shapes[p_idx];
	if (shape.disabled == p_disabled) {
		return;
	}
	shape.disabled = p_disabled;
	// Nothing to do when disabling a shape without an element or enabling one that has it.
	// Enabling with id 0 compares false with true and goes on to the queue.
	if (!space || p_disabled == (shape.broadphase_id == 0)) {
		return;
	}
	if (p_disabled) {
		_on_shapes_leaving();
		space->get_broadphase()->remove(std::exchange(shape.broadphase_id, 0));
	}
	_queue_shape_update();
}

// Queues no update, since neither value affects the rects.
void CollisionObject2DSW::set_shape_as_one_way_collision(int p_idx, bool p_one_way_collision, real_t p_margin) {
	FAIL_INDEX(p_idx, shapes.size());
	shapes[p_idx].one_way_collision = p_one_way_collision;
	shapes[p_idx].one_way_collision_margin = p_margin;
}

void CollisionObject2DSW::remove_shape(int p_index) {
	FAIL_INDEX(p_index, shapes.size());
	if (space) {
		_on_shapes_leaving();
		// The elements of the later shapes carry indices that hold no longer.
		_remove_from_broadphase(p_index);
	}
	// Removing shape 1 of 4 has taken out the elements of 1, 2 and 3; the queued update makes the
	// last two anew as 1 and 2.
	shapes[p_index].shape->remove_owner(this);
	shapes.remove(p_index);
	_queue_shape_update();
}

void CollisionObject2DSW::remove_shape(Shape2DSW *p_shape) {
	for (int i = 0; i < get_shape_count();) {
		if (shapes[i].shape == p_shape) {
			// The next shape moves to index i, so i stays.
			remove_shape(i);
		} else {
			++i;
		}
	}
}

// In one go: a quadrant of a tile map has hundreds.
void CollisionObject2DSW::clear_shapes() {
	if (shapes.empty()) {
		return;
	}
	if (space) {
		_on_shapes_leaving();
		_remove_from_broadphase();
	}
	// Once for each use, because the shape counts the uses of an owner.
	for (const Shape &shape : shapes) {
		shape.shape->remove_owner(this);
	}
	shapes.clear();
	_queue_shape_update();
}
