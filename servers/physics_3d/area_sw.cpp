/*
 * Queues an area with its space when its pairs must be looked at again or it has news to tell, and
 * passes changed forces on to the bodies concerned. Both queues are linked through members of the
 * area itself, so it has to leave them when it leaves the space.
 */
#include "servers/physics_3d/area_sw.h"

#include "servers/physics_3d/space_sw.h"

AreaSW::AreaSW() : AreaBase(0.1, TYPE_AREA) { set_ray_pickable(false); }

void AreaSW::_shapes_changed() { queue_moved(); }

void AreaSW::queue_moved() {
	if (get_space() && !moved_list.in_list()) {
		get_space()->add_to_moved_area_list(&moved_list);
	}
}

void AreaSW::set_transform(const Transform &p_transform) {
	queue_moved();
	_set_transform(p_transform);
	_set_inv_transform(get_transform().affine_inverse());
}

void AreaSW::set_space(SpaceSW *p_space) {
	if (get_space()) {
		_set_space(nullptr);
		// The pairs that ended have left their news.
		monitor_query_list.remove_from_list();
		moved_list.remove_from_list();
		_forget_overlaps();
	}
	if (p_space) {
		_set_space(p_space);
	}
}

void AreaSW::set_monitorable(bool p_monitorable) {
	if (monitorable == p_monitorable) {
		return;
	}
	monitorable = p_monitorable;
	_set_static(!monitorable);
	queue_moved();
}

void AreaSW::_on_forces_changed() {
	// Nothing overlaps the default area, so going through its pairs would reach nobody: the bodies
	// of the space are told directly.
	if (get_space() && get_space()->get_default_area() == this) {
		for (CollisionObjectSW *object : get_space()->get_objects()) {
			if (object->get_type() == TYPE_BODY) {
				static_cast<BodySW *>(object)->notice_change();
			}
		}
	}
	for (const ConstraintMap<ConstraintSW>::Entry &entry : constraints) {
		entry.constraint->area_forces_changed();
	}
}

void AreaSW::_queue_monitor_update() {
	FAIL_IF(!get_space());
	if (!monitor_query_list.in_list()) {
		get_space()->add_to_monitor_query_list(&monitor_query_list);
	}
}
