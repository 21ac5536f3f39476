/*
 * Tests in `setup` whether two shapes really overlap and passes on only the changes. A pair's
 * destructor ends an overlap that still lasts, so starts and ends stay balanced.
 */
#include "servers/physics_2d/area_pair_2d_sw.h"

#include "servers/physics_2d/area_2d_sw.h"
#include "servers/physics_2d/body_2d_sw.h"
#include "servers/physics_2d/collision/collision_solver_2d_sw.h"

// The flags and the mask come first, so the costly geometric test runs only for shapes that could
// count.
static bool do_shapes_overlap(const CollisionObject2DSW *p_a, int p_shape_a, const CollisionObject2DSW *p_b, int p_shape_b) {
	return !p_b->is_shape_set_as_disabled(p_shape_b) && !p_a->is_shape_set_as_disabled(p_shape_a) && p_a->test_collision_mask(p_b) &&
			CollisionSolver2DSW::solve(p_a->get_shape(p_shape_a), p_a->get_transform() * p_a->get_shape_transform(p_shape_a), Vector2(),
					p_b->get_shape(p_shape_b), p_b->get_transform() * p_b->get_shape_transform(p_shape_b), Vector2(), nullptr, nullptr);
}

// ---- A body and an area

bool AreaPair2DSW::setup(real_t) {
	_set_overlapping(_has_effect() && do_shapes_overlap(body, body_shape, area, area_shape));
	return false;
}

// ---- Two areas

Area2Pair2DSW::Area2Pair2DSW(Area2DSW *p_area_a, int p_shape_a, Area2DSW *p_area_b, int p_shape_b) :
		area_a(p_area_a), area_b(p_area_b), shape_a(p_shape_a), shape_b(p_shape_b) {
	area_a->add_constraint(this);
	area_b->add_constraint(this);
}

Area2Pair2DSW::~Area2Pair2DSW() {
	// Must come before the pair leaves the areas, so that both still hear of the end.
	_set_overlapping(false);
	area_a->remove_constraint(this);
	area_b->remove_constraint(this);
}

void Area2Pair2DSW::_set_overlapping(bool p_overlapping) {
	if (p_overlapping == overlapping) {
		return;
	}
	overlapping = p_overlapping;
	if (overlapping) {
		// Kept until the overlap ends, because callbacks and monitorability may change meanwhile.
		// If B was told of A at the start, it is told of the end too, and an area that wasn't told
		// gets no end without a start.
		is_a_reported = area_b->has_area_monitor_callback() && area_a->is_monitorable();
		is_b_reported = area_a->has_area_monitor_callback() && area_b->is_monitorable();
		if (is_a_reported) {
			area_b->add_area_to_query(area_a, shape_a, shape_b);
		}
		if (is_b_reported) {
			area_a->add_area_to_query(area_b, shape_b, shape_a);
		}
	} else {
		if (is_a_reported) {
			area_b->remove_area_from_query(area_a, shape_a, shape_b);
		}
		if (is_b_reported) {
			area_a->remove_area_from_query(area_b, shape_b, shape_a);
		}
	}
}

bool Area2Pair2DSW::setup(real_t) {
	_set_overlapping(do_shapes_overlap(area_a, shape_a, area_b, shape_b));
	return false;
}
