// Keeps two shapes of two bodies from sinking into each other. A space makes one for each pair of shapes whose rectangles overlap.
//
// Up to two contacts last from step to step with the impulses that they needed, so that the solver begins each step where it ended the last
// one (warm starting). All points are relative to the origin of A, so that far out in the world they are as exact as near its middle.
#pragma once

#include "core/math/transform_2d.h"
#include "servers/physics_2d/constraint_2d_sw.h"
#include "servers/physics_common/floor_seams.h"

class Shape2DSW;
class Space2DSW;

class BodyPair2DSW : public Constraint2DSW {
	static constexpr int MAX_CONTACTS = 2;

	struct Contact {
		// From the point on B to the point on A, which lies inside B.
		Vector2 normal;
		// Levers of the impulses along the normal and across it, about each body's origin.
		real_t lever_normal_A = 0;
		real_t lever_normal_B = 0;
		real_t lever_tangent_A = 0;
		real_t lever_tangent_B = 0;
		real_t mass_normal = 0;
		real_t mass_tangent = 0;
		// Speed at which the bodies are pushed apart.
		real_t bias = 0;
		real_t bounce = 0;
		// Sums over the steps that the contact has lasted.
		real_t acc_normal_impulse = 0;
		real_t acc_tangent_impulse = 0;
		real_t acc_bias_impulse = 0;
		// Solved in this step.
		bool active = false;
		// Found by the last collision test.
		bool reused = true;
		// The bodies don't touch yet, but will before the step is over. Lasts only for that step.
		bool is_ahead = false;
		// In each body's own frame.
		Vector2 local_A;
		Vector2 local_B;
	};

	// The solver passes through all pairs again and again: what it needs stands together at the front.
	Body2DSW *_bodies[2];
	real_t friction = 0;
	int contact_count = 0;
	Contact contacts[MAX_CONTACTS];

	bool collided = false;
	// The shapes met from the side that lets through, and go on doing so until they part.
	bool oneway_disabled = false;
	// Nothing bore the body that moves until this step.
	bool is_arriving = false;
	const int shape_A;
	const int shape_B;
	Body2DSW *const A;
	Body2DSW *const B;
	Space2DSW *const space;
	// From the origin of A to that of B.
	Vector2 offset_B;
	Vector2 sep_axis;

	Vector2 _get_global_A(const Contact &p_contact) const;
	Vector2 _get_global_B(const Contact &p_contact) const;
	// Of the shapes, relative to A's origin.
	Transform2D _get_xform_A() const;
	Transform2D _get_xform_B() const;
	real_t _get_depth(const Contact &p_contact) const;

	// The collision test of one step, between the shapes relative to A's origin.
	struct Search {
		BodyPair2DSW *pair;
		const Transform2D &xform_A;
		const Transform2D &xform_B;
		FloorSeams<Vector2> seams;
	};

	static void _contact_added_callback(const Vector2 &p_point_A, const Vector2 &p_point_B, void *p_search);
	// Without a search, what lies ahead.
	void _add_contact(const Vector2 &p_point_A, const Vector2 &p_point_B, const Vector2 &p_normal, Search *p_search);
	void _validate_contacts();
	bool _cast_ray(real_t p_step, const Body2DSW *p_mover, int p_mover_shape, const Transform2D &p_mover_xform, const Body2DSW *p_other,
			int p_other_shape, const Transform2D &p_other_xform, bool p_swap);
	bool _cast_shapes(const Transform2D &p_xform_A, const Transform2D &p_xform_B);
	bool _cast_shape(const Vector2 &p_motion, const Shape2DSW *p_a, const Transform2D &p_xform_A, const Shape2DSW *p_b,
			const Transform2D &p_xform_B);
	bool _is_let_through(const Transform2D &p_xform_A, const Transform2D &p_xform_B) const;
	bool _find_contacts(real_t p_step);
	void _leave_out_seams_of_arrival();

public:
	BodyPair2DSW(Body2DSW *p_A, int p_shape_A, Body2DSW *p_B, int p_shape_B);
	~BodyPair2DSW() override;

	bool setup(real_t p_step) override;
	void solve(real_t p_step) override;
};
