/*
 * Tests in each `setup` whether a shape of an area overlaps one of a body or of another area, and
 * passes on the result. With a body it goes to `_set_overlapping`; between two areas `_tell`
 * compares it with two flags, one for each direction, and reports the changes.
 */
#include "servers/physics_3d/area_pair_sw.h"

#include "servers/physics_3d/collision/collision_solver_sw.h"

static bool do_shapes_overlap(const CollisionObjectSW *p_a, int p_shape_a, const CollisionObjectSW *p_b, int p_shape_b) {
	// The narrow phase costs most, so it runs last. It gets no callback, as yes or no is enough.
	return !p_a->is_shape_set_as_disabled(p_shape_a) && !p_b->is_shape_set_as_disabled(p_shape_b) && p_a->test_collision_mask(p_b) &&
			CollisionSolverSW::solve_static(p_a->get_shape(p_shape_a), p_a->get_transform() * p_a->get_shape_transform(p_shape_a),
					p_b->get_shape(p_shape_b), p_b->get_transform() * p_b->get_shape_transform(p_shape_b), nullptr, nullptr);
}

AreaPairSW::AreaPairSW(BodySW *p_body, int p_body_shape, AreaSW *p_area, int p_area_shape) :
		BodyAreaPair(p_body, p_body_shape, p_area, p_area_shape) {
	// The body may be asleep.
	area->queue_moved();
}

bool AreaPairSW::setup(real_t p_step) {
	_set_overlapping(_has_effect() && do_shapes_overlap(body, body_shape, area, area_shape));
	return false;
}

Area2PairSW::Area2PairSW(AreaSW *p_area_a, int p_shape_a, AreaSW *p_area_b, int p_shape_b) :
		area_a(p_area_a), area_b(p_area_b), shape_a(p_shape_a), shape_b(p_shape_b) {
	area_a->add_constraint(this);
	area_b->add_constraint(this);
	area_a->queue_moved();
}

Area2PairSW::~Area2PairSW() {
	// Comes first, so that an area which still listens hears of the exit though no `setup`
	// follows.
	_tell(false, false);
	area_a->remove_constraint(this);
	area_b->remove_constraint(this);
}

void Area2PairSW::_tell(bool p_a_hears, bool p_b_hears) {
	if (p_b_hears != is_b_told) {
		is_b_told = p_b_hears;
		if (is_b_told) {
			area_b->add_area_to_query(area_a, uint32_t(shape_a), uint32_t(shape_b));
		} else if (area_b->has_area_monitor_callback()) {
			// If the callback is gone, clearing the flag is enough.
			area_b->remove_area_from_query(area_a, uint32_t(shape_a), uint32_t(shape_b));
		}
	}
	if (p_a_hears != is_a_told) {
		is_a_told = p_a_hears;
		if (is_a_told) {
			area_a->add_area_to_query(area_b, uint32_t(shape_b), uint32_t(shape_a));
		} else if (area_a->has_area_monitor_callback()) {
			area_a->remove_area_from_query(area_b, uint32_t(shape_b), uint32_t(shape_a));
		}
	}
}

bool Area2PairSW::setup(real_t p_step) {
	const bool a_listens = area_a->has_area_monitor_callback() && area_b->is_monitorable();
	const bool b_listens = area_b->has_area_monitor_callback() && area_a->is_monitorable();
	// Say a has a callback and b is monitorable, but b has no callback: then a alone is told.
	const bool is_overlapping = (a_listens || b_listens) && do_shapes_overlap(area_a, shape_a, area_b, shape_b);
	_tell(a_listens && is_overlapping, b_listens && is_overlapping);
	return false;
}
