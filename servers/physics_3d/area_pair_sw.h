// Pairs of shapes that involve an area. They push nothing: `setup` finds out whether the shapes overlap and passes on what changed.
//
// The space makes them while the boxes of the two shapes overlap, and deletes them afterwards.
#pragma once

#include "servers/physics_3d/area_sw.h"
#include "servers/physics_3d/body_sw.h"
#include "servers/physics_3d/constraint_sw.h"
#include "servers/physics_common/body_area_pair.h"

class AreaPairSW final : public BodyAreaPair<ConstraintSW, BodySW, AreaSW> {
public:
	AreaPairSW(BodySW *p_body, int p_body_shape, AreaSW *p_area, int p_area_shape);

	bool setup(real_t p_step) override;
	void solve(real_t p_step) override {}
	void body_changed() override { area->queue_moved(); }
};

class Area2PairSW final : public ConstraintSW {
	AreaSW *area_a;
	AreaSW *area_b;
	int shape_a;
	int shape_b;
	// Whether each area was told that the other came, and has yet to hear that it left.
	bool is_a_told = false;
	bool is_b_told = false;

	void _tell(bool p_a_hears, bool p_b_hears);

public:
	Area2PairSW(AreaSW *p_area_a, int p_shape_a, AreaSW *p_area_b, int p_shape_b);
	~Area2PairSW() override;

	bool setup(real_t p_step) override;
	void solve(real_t p_step) override {}
};
