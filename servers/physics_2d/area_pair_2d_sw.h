// Tell areas, and the bodies inside them, who has come and gone. They are constraints only so that the step visits them: there is
// never anything to solve.
//
// A space makes one for each pair of shapes whose rectangles overlap when at least one belongs to an area.
#pragma once

#include "servers/physics_2d/body_2d_sw.h"
#include "servers/physics_common/body_area_pair.h"

class AreaPair2DSW : public BodyAreaPair<Constraint2DSW, Body2DSW, Area2DSW> {
public:
	AreaPair2DSW(Body2DSW *p_body, int p_body_shape, Area2DSW *p_area, int p_area_shape) :
			BodyAreaPair(p_body, p_body_shape, p_area, p_area_shape) {
		if (!body->active_link.in_list()) {
			// The step comes here only through the area.
			area->queue_moved();
		}
	}

	bool setup(real_t p_step) override;
	void solve(real_t) override {}
	void body_changed() override { area->queue_moved(); }
};

class Area2Pair2DSW : public Constraint2DSW {
	Area2DSW *const area_a;
	Area2DSW *const area_b;
	const int shape_a;
	const int shape_b;
	bool overlapping = false;
	// Whether the other area has been told of this one.
	bool is_a_reported = false;
	bool is_b_reported = false;

	void _set_overlapping(bool p_overlapping);

public:
	Area2Pair2DSW(Area2DSW *p_area_a, int p_shape_a, Area2DSW *p_area_b, int p_shape_b);
	~Area2Pair2DSW() override;

	bool setup(real_t p_step) override;
	void solve(real_t) override {}
};
