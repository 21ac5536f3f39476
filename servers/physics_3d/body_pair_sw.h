// The contact between a shape of one body and a shape of another.
//
// The space makes it while the boxes of the two shapes overlap, and deletes it afterwards. In between the points of contact persist from
// step to step with the impulses that held them apart (warm starting), which is what lets stacks stand still.
#pragma once

#include "servers/physics_3d/body_sw.h"
#include "servers/physics_3d/constraint_sw.h"

class BodyPairSW final : public ConstraintSW {
	static constexpr int MAX_CONTACTS = 4;

	// A vector in one register, for the solver. The fourth number is 0.
	using Quad = float __attribute__((vector_size(16)));

	struct Contact {
		// From the point on B to the point on A, in the world.
		Quad normal;
		// The points from each body's centre of mass, along the axes of the world; of this step.
		Quad rA;
		Quad rB;
		// What an impulse of 1 along the normal does to each angular velocity, and to the velocity of B's point against A's; of this step.
		Quad angular_A;
		Quad angular_B;
		Quad response;

		// What was applied so far, to be applied at once in the next step: never below 0 along the normal. The other two are of this step.
		Quad acc_tangent_impulse = {};
		real_t acc_normal_impulse = 0;
		real_t acc_bias_impulse = 0;
		real_t acc_bias_impulse_center_of_mass = 0;

		// Of this step. The effective mass along the normal and its inverse; velocities to reach, by the biased ones and as bounce.
		real_t mass_normal = 0;
		real_t inv_mass_normal = 0;
		real_t bias = 0;
		real_t bounce = 0;
		// Whether there is anything left to solve.
		bool active = false;

		// Each in its body's own frame.
		Vector3 local_A;
		Vector3 local_B;
	};

	SpaceSW *space;
	int shape_A;
	int shape_B;
	// From A's origin to B's. All here is relative to A's origin, so that it stays exact far out.
	Vector3 offset_B;
	// Kept for the narrow phase.
	Vector3 sep_axis;
	Contact contacts[MAX_CONTACTS];
	int contact_count = 0;
	bool collided = false;
	// Nothing bore the body that moves until this step.
	bool is_arriving = false;

	// The narrow phase of one step, between the shapes relative to A's origin.
	struct Search {
		BodyPairSW *pair;
		Transform xform_A;
		Transform xform_B;
		FloorSeams<Vector3> seams;
	};

	static void _contact_added_callback(const Vector3 &p_point_A, const Vector3 &p_point_B, const Vector3 &, void *p_search);
	void contact_added_callback(const Vector3 &p_point_A, const Vector3 &p_point_B, Search &r_search);
	// Of the known contacts and a new one, the one whose loss leaves the widest support. The deepest stays if it is much deeper.
	int _find_spare_contact(const Contact &p_new) const;
	void validate_contacts();
	bool _can_collide() const;
	void _test_ccd(real_t p_step, BodySW *p_A, int p_shape_A, const Transform &p_xform_A, const BodySW *p_B, int p_shape_B,
			const Transform &p_xform_B) const;
	real_t _get_bias_factor() const;
	void _leave_out_seams_of_arrival();
	void _report_contact(const Contact &p_contact, const Vector3 &p_global_A, const Vector3 &p_global_B, real_t p_depth) const;

public:
	BodyPairSW(BodySW *p_A, int p_shape_A, BodySW *p_B, int p_shape_B);
	~BodyPairSW() override;

	bool setup(real_t p_step) override;
	void solve(real_t p_step) override;
};
