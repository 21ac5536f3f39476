/*
 * Keeps the broad-phase entries of an object's shape slots in step with its slots, its transform
 * and its space. Changes to slots only mark and queue the object; `update_pending_shapes` later
 * works off two lists, newcomers first, and `_move_shape` creates or moves the entry of each slot.
 * A slot's `bpid` is nonzero only while the object is in a space, so code that finds one uses
 * `space` unchecked. `_set_transform` skips the queue and moves the boxes at once, unless the
 * object is a newcomer.
 */
#include "servers/physics_3d/collision_object_sw.h"

#include "core/text/ustring.h"
#include "servers/physics_3d/space_sw.h"

const MainFirstMutex CollisionObjectSW::lock{};
SelfList<CollisionObjectSW>::List CollisionObjectSW::pending_shape_updates;
SelfList<CollisionObjectSW>::List CollisionObjectSW::newcomers;

CollisionObjectSW::~CollisionObjectSW() = default;

void CollisionObjectSW::update_pending_shapes() {
	while (SelfList<CollisionObjectSW> *item = newcomers.first()) {
		CollisionObjectSW *object = item->self();
		newcomers.remove(item);
		object->is_newcomer = false;
		object->_update_shapes();
		// A change made while it waited could not put it in the second list, as both lists use the
		// same link in the object. The flag carries the change over.
		if (object->has_changed) {
			// Whom it touches now wakes up.
			object->_queue_shape_update();
		}
	}
	while (SelfList<CollisionObjectSW> *item = pending_shape_updates.first()) {
		item->self()->has_changed = false;
		item->self()->_shape_changed();
		pending_shape_updates.remove(item);
	}
}

void CollisionObjectSW::_queue_shape_update() {
	has_changed = true;
	if (space && !pending_shape_update_list.in_list()) {
		pending_shape_updates.add(&pending_shape_update_list);
	}
}

void CollisionObjectSW::_shape_changed() {
	_wake_up_neighbours();
	_update_shapes();
	_shapes_changed();
}

void CollisionObjectSW::add_shape(ShapeSW *p_shape, const Transform &p_transform, bool p_disabled) {
	Shape slot;
	slot.shape = p_shape;
	slot.disabled = p_disabled;
	shapes.push_back(slot);
	p_shape->add_owner(this);
	set_shape_transform(int(shapes.size()) - 1, p_transform);
	// Needed although the call above queues too: that one returns early when it refuses the
	// transform, and the slot then stays with its default one.
	_queue_shape_update();
}

void CollisionObjectSW::set_shape(int p_index, ShapeSW *p_shape) {
	FAIL_INDEX(p_index, shapes.size());
	shapes[p_index].shape->remove_owner(this);
	shapes[p_index].shape = p_shape;
	p_shape->add_owner(this);
	_queue_shape_update();
}

void CollisionObjectSW::set_shape_transform(int p_index, const Transform &p_transform) {
	FAIL_INDEX(p_index, shapes.size());
	FAIL_IF(!_is_in_reach(p_transform));
	shapes[p_index].xform = p_transform;
	shapes[p_index].xform_inv = p_transform.affine_inverse();
	_queue_shape_update();
}

void CollisionObjectSW::set_shape_as_disabled(int p_index, bool p_disabled) {
	FAIL_INDEX(p_index, shapes.size());
	shapes[p_index].disabled = p_disabled;
	_queue_shape_update();
}

// With slots 0 to 3, removing 1 drops the entries of 1, 2 and 3. The old 2 and 3 become 1 and 2
// and get new entries at the next update.
void CollisionObjectSW::remove_shape(int p_index) {
	FAIL_INDEX(p_index, shapes.size());
	_wake_up_neighbours();
	// The entries of later slots hold their old index.
	_unregister_shapes_from(uint32_t(p_index));
	shapes[p_index].shape->remove_owner(this);
	shapes.remove(uint32_t(p_index));
	_queue_shape_update();
}

void CollisionObjectSW::remove_shape(ShapeSW *p_shape) {
	for (uint32_t i = 0; i < shapes.size();) {
		if (shapes[i].shape == p_shape) {
			// `i` stays, since the next slot has moved into this place: with A, B, B, both
			// removals of B happen at 1.
			remove_shape(int(i));
		} else {
			++i;
		}
	}
}

void CollisionObjectSW::_unregister_shapes_from(uint32_t p_index) {
	for (uint32_t i = p_index; i < shapes.size(); ++i) {
		if (shapes[i].bpid) {
			space->get_broadphase()->remove(shapes[i].bpid);
			shapes[i].bpid = 0;
		}
	}
}

void CollisionObjectSW::_move_shape(int p_index, const AABB &p_aabb) {
	Shape &slot = shapes[p_index];
	// A shape that is not finite touches nothing; its box would touch everything.
	const Vector3 end = p_aabb.get_end();
	// One sum tests all three: an infinity or NaN in any term leaves the sum infinite or NaN.
	const bool is_finite = std::isfinite(end.x + end.y + end.z);
	slot.aabb_cache = is_finite ? p_aabb : AABB(transform.origin, Vector3());
	BroadPhaseSW *broadphase = space->get_broadphase();
	if (slot.bpid == 0) {
		slot.bpid = broadphase->create(this, p_index, slot.aabb_cache);
		broadphase->set_static(slot.bpid, _static);
	}
	broadphase->move(slot.bpid, slot.aabb_cache);
}

void CollisionObjectSW::_update_shapes() {
	if (!space) {
		return;
	}
	if (is_newcomer) {
		// Tells `update_pending_shapes` that the object was placed after it entered, so that it
		// goes through the second list as well.
		has_changed = true;
		return;
	}
	for (uint32_t i = 0; i < shapes.size(); ++i) {
		const AABB box = (transform * shapes[i].xform).xform(shapes[i].shape->get_aabb());
		// A box that measures 2 along x and 4 along y grows by (2 + 4) * 0.5 * 0.05 = 0.15 on each
		// side. `aabb_cache` includes this.
		_move_shape(int(i), box.grow(real_t((box.size.x + box.size.y) * 0.5 * 0.05)));
	}
}

void CollisionObjectSW::_update_shapes_with_motion(const Vector3 &p_motion) {
	if (!space) {
		return;
	}
	for (uint32_t i = 0; i < shapes.size(); ++i) {
		const AABB box = (transform * shapes[i].xform).xform(shapes[i].shape->get_aabb());
		_move_shape(int(i), box.merge(AABB(box.position + p_motion, box.size)));
	}
}

real_t CollisionObjectSW::get_shape_area(int p_index) const {
	const Vector3 scale = (transform.basis * shapes[p_index].xform.basis).get_scale_abs();
	return shapes[p_index].shape->get_area() * scale.x * scale.y * scale.z;
}

bool CollisionObjectSW::_is_in_reach(const Transform &p_transform) {
	// Its square, 1e37, still fits a 32-bit float, which ends at about 3.4e38. The basis must have
	// finite squares too: an entry of 1e20 is finite but squares to 1e40, and is refused.
	constexpr double MAX_DISTANCE = 3.1622776601683791e+18;
	const Vector3 *rows = p_transform.basis.elements;
	// Written so that what is not a number fails too.
	return p_transform.origin.length_squared() <= MAX_DISTANCE * MAX_DISTANCE &&
			std::isfinite(rows[0].length_squared() + rows[1].length_squared() + rows[2].length_squared());
}

void CollisionObjectSW::_set_transform(const Transform &p_transform, bool p_update_shapes) {
	// Comes before the assignment, so a refused transform leaves the old one and the boxes as they
	// were.
	FAIL_AS("Condition \"p_transform.origin.length_squared() > (3.1622776601683791e+18 * 3.1622776601683791e+18)\" is true.",
			!_is_in_reach(p_transform), "Object went too far away (more than '3162277660168378880' units from origin).");
	transform = p_transform;
	if (p_update_shapes) {
		_update_shapes();
	}
}

void CollisionObjectSW::_set_space(SpaceSW *p_space) {
	if (space) {
		space->remove_object(this);
		// Needs the old `space`, whose broad phase holds the entries, so it comes before the
		// assignment.
		_unregister_shapes();
		pending_shape_update_list.remove_from_list();
	}
	space = p_space;
	if (space) {
		space->add_object(this);
		is_newcomer = !shapes.empty();
		if (is_newcomer) {
			newcomers.add_last(&pending_shape_update_list);
		} else if (has_changed) {
			_queue_shape_update();
		}
	}
}

void CollisionObjectSW::_set_static(bool p_static) {
	if (_static == p_static) {
		return;
	}
	_static = p_static;
	for (const Shape &slot : shapes) {
		if (slot.bpid) {
			space->get_broadphase()->set_static(slot.bpid, _static);
		}
	}
}

void CollisionObjectSW::_filter_changed() {
	// The boxes have not moved, so the broad phase has to be asked to look at their pairs again.
	for (const Shape &slot : shapes) {
		if (slot.bpid) {
			space->get_broadphase()->retry_pairs(slot.bpid);
		}
	}
	_wake_up_neighbours();
}

void CollisionObjectSW::set_collision_layer(uint32_t p_layer) {
	if (collision_layer != p_layer) {
		collision_layer = p_layer;
		_filter_changed();
	}
}

void CollisionObjectSW::set_collision_mask(uint32_t p_mask) {
	if (collision_mask != p_mask) {
		collision_mask = p_mask;
		_filter_changed();
	}
}
