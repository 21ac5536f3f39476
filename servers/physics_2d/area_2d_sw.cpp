/*
 * Passes on what changes about an area. Moves, new shapes and a new space only queue it with the
 * space, so its pairs are looked at in the next step, while changed forces are told at once to the
 * bodies and constraints concerned.
 */
#include "servers/physics_2d/area_2d_sw.h"

#include "servers/physics_2d/space_2d_sw.h"

void Area2DSW::queue_moved() {
	if (get_space() && !moved_link.in_list()) {
		get_space()->moved_areas.add(&moved_link);
	}
}

void Area2DSW::_on_shapes_changed() { queue_moved(); }

void Area2DSW::set_space(Space2DSW *p_space) {
	_change_space(p_space);
	// Pairs that ended just now have counted their overlaps and queued the area with the space that it left.
	monitor_query_link.remove_from_list();
	moved_link.remove_from_list();
	_forget_overlaps();
	queue_moved();
}

void Area2DSW::set_transform(const Transform2D &p_transform) {
	FAIL_IF(!_is_finite(p_transform));
	queue_moved();
	_set_transform(p_transform);
	_set_inv_transform(p_transform.affine_inverse());
}

void Area2DSW::set_monitorable(bool p_monitorable) {
	if (monitorable == p_monitorable) {
		return;
	}
	monitorable = p_monitorable;
	_set_broadphase_static(!p_monitorable);
	queue_moved();
}

void Area2DSW::_on_forces_changed() {
	// The default area also acts on bodies that have no pair with it, so the constraints below
	// would not reach them all.
	if (get_space() && get_space()->get_default_area() == this) {
		for (CollisionObject2DSW *object : get_space()->objects) {
			if (object->get_kind() == KIND_BODY) {
				static_cast<Body2DSW *>(object)->notice_change();
			}
		}
	}
	// Constraints tell the bodies that do overlap.
	for (const ConstraintMap<Constraint2DSW>::Entry &entry : constraints) {
		entry.constraint->area_forces_changed();
	}
}

void Area2DSW::_queue_monitor_update() {
	FAIL_IF(!get_space());
	if (!monitor_query_link.in_list()) {
		get_space()->monitor_query_areas.add(&monitor_query_link);
	}
}
