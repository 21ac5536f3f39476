/*
 * Solves joints as velocity constraints. Each setup takes the bodies' present positions, works out
 * the arms and the inverse response, and applies a first impulse. Each solve then reuses those
 * stored values to correct the velocities further, so it needs a setup that returned true. Pin and
 * groove carry their summed impulse into the next setup; the spring starts afresh. Of the shared
 * limits, the groove uses all three, the pin just the bias and the spring none.
 */
#include "servers/physics_2d/joints_2d_sw.h"

#include "servers/physics_2d/body_2d_sw.h"
#include "servers/physics_2d/space_2d_sw.h"

// The two bodies at the points where a joint holds them. Without a second body it holds the first to the world.

static Vector2 _get_relative_velocity(const Body2DSW *p_A, const Vector2 &p_rA, const Body2DSW *p_B, const Vector2 &p_rB) {
	return (p_B ? p_B->get_velocity_at(p_rB) : Vector2()) - p_A->get_velocity_at(p_rA);
}

static void _apply_impulses(Body2DSW *p_A, const Vector2 &p_rA, Body2DSW *p_B, const Vector2 &p_rB, const Vector2 &p_impulse) {
	p_A->apply_impulse(p_rA, -p_impulse);
	if (p_B) {
		p_B->apply_impulse(p_rB, p_impulse);
	}
}

// Gives what impulses along x and along y do to the relative velocity.
static Transform2D _get_response(const Body2DSW *p_A, const Vector2 &p_rA, const Body2DSW *p_B, const Vector2 &p_rB) {
	const real_t mass = p_A->inv_mass + (p_B ? p_B->inv_mass : 0);
	const real_t i_A = p_A->inv_inertia, i_B = p_B ? p_B->inv_inertia : 0;
	// The arms count because an impulse off the centre also turns the body. With A alone, inverse
	// mass and inverse inertia 1 and rA (2, 0), xx is 1, xy is 0 and yy is 1 + 4 = 5: a push along
	// y moves the point five times as much as one along x.
	const real_t xx = mass + i_A * p_rA.y * p_rA.y + i_B * p_rB.y * p_rB.y;
	const real_t xy = -i_A * p_rA.x * p_rA.y - i_B * p_rB.x * p_rB.y;
	const real_t yy = mass + i_A * p_rA.x * p_rA.x + i_B * p_rB.x * p_rB.x;
	return Transform2D(xx, xy, xy, yy, 0, 0);
}

// ---- What all joints share

Joint2DSW::Joint2DSW(Body2DSW *p_A, Body2DSW *p_B) : Constraint2DSW(_bodies, p_B ? 2 : 1), _bodies{ p_A, p_B } {
	// The anchors are given for where the bodies have been put by now.
	A->finish_way();
	A->add_constraint(this, 0);
	if (B) {
		B->finish_way();
		B->add_constraint(this, 1);
	}
}

Joint2DSW::~Joint2DSW() {
	if (A) {
		A->remove_constraint(this);
	}
	if (B) {
		B->remove_constraint(this);
	}
}

// The count tells a joint to the world from one whose B was deleted. detach_body nulls the pointer
// but the count stays 2, so such a joint stops working instead of holding A to the world.
bool Joint2DSW::_can_work() const { return A && (B || body_count == 1) && (A->is_dynamic() || (B && B->is_dynamic())); }

void Joint2DSW::change(real_t &r_number, real_t p_value) {
	if (std::exchange(r_number, p_value) == p_value) {
		return;
	}
	for (Body2DSW *body : _bodies) {
		if (body) {
			body->notice_change();
		}
	}
}

Vector2 Joint2DSW::_get_bias_velocity(const Vector2 &p_error, const Space2DSW *p_space, real_t p_step) const {
	// With an error of (2, 0), a bias of 0.2 and a step of 0.1 this is (-4, 0), which over that
	// step takes back 0.4, a fifth of the error.
	return p_error * -(bias == 0 ? p_space->constraint_default_bias : bias) * real_t(1.0 / p_step);
}

// ---- Pin

PinJoint2DSW::PinJoint2DSW(const Vector2 &p_pos, Body2DSW *p_body_a, Body2DSW *p_body_b) :
		Joint2DSW(p_body_a, p_body_b), anchor_A(A->get_inv_transform().xform(p_pos)),
		anchor_B(B ? B->get_inv_transform().xform(p_pos) : p_pos) {}

bool PinJoint2DSW::setup(real_t p_step) {
	if (!_can_work()) {
		return false;
	}
	const Space2DSW *space = A->get_space();
	FAIL_IF_V(!space, false);
	rA = A->get_transform().basis_xform(anchor_A);
	rB = B ? B->get_transform().basis_xform(anchor_B) : anchor_B;

	Transform2D K = _get_response(A, rA, B, rB);
	// With softness on the diagonal, solve aims for a relative velocity plus P * softness that
	// equals bias_velocity, so the point gives way more the larger P has grown.
	K[0].x += softness;
	K[1].y += softness;
	M = K.affine_inverse();

	const Vector2 global_A = rA + A->get_transform().get_origin();
	const Vector2 global_B = B ? rB + B->get_transform().get_origin() : rB;
	bias_velocity = _get_bias_velocity(global_B - global_A, space, p_step);
	// The bodies get the P of earlier steps here, because solve applies just what it adds to P and
	// counts on the rest being in the velocities already.
	_apply_impulses(A, rA, B, rB, P);
	return true;
}

void PinJoint2DSW::solve(real_t) {
	const Vector2 impulse = M.basis_xform(bias_velocity - _get_relative_velocity(A, rA, B, rB) - P * softness);
	_apply_impulses(A, rA, B, rB, impulse);
	P += impulse;
}

void PinJoint2DSW::set_param(int p_param, real_t p_value) {
	if (p_param == 0) {
		change(softness, p_value);
	}
}

real_t PinJoint2DSW::get_param(int p_param) const {
	if (p_param == 0) {
		return softness;
	}
	FAIL_NOW_V(0);
}

// ---- Groove

GrooveJoint2DSW::GrooveJoint2DSW(
		const Vector2 &p_a_groove1, const Vector2 &p_a_groove2, const Vector2 &p_b_anchor, Body2DSW *p_body_a, Body2DSW *p_body_b) :
		Joint2DSW(p_body_a, p_body_b),
		A_groove_1(A->get_inv_transform().xform(p_a_groove1)), A_groove_2(A->get_inv_transform().xform(p_a_groove2)),
		B_anchor(B->get_inv_transform().xform(p_b_anchor)) {}

// Gives the columns of the inverse of the response; leaves them when nothing responds.
static void k_tensor(const Body2DSW *p_A, const Vector2 &p_rA, const Body2DSW *p_B, const Vector2 &p_rB, Vector2 &r_k1, Vector2 &r_k2) {
	const Transform2D k = _get_response(p_A, p_rA, p_B, p_rB);
	const real_t determinant = k.basis_determinant();
	FAIL_IF(determinant == 0.0);
	r_k1 = Vector2(k[1].y, -k[0].y) / determinant;
	r_k2 = Vector2(-k[1].x, k[0].x) / determinant;
}

bool GrooveJoint2DSW::setup(real_t p_step) {
	if (!_can_work()) {
		return false;
	}
	const Space2DSW *space = A->get_space();
	FAIL_IF_V(!space, false);
	const Vector2 origin_A = A->get_transform().get_origin(), origin_B = B->get_transform().get_origin();

	const Vector2 ta = A->get_transform().xform(A_groove_1), tb = A->get_transform().xform(A_groove_2);
	// The normal is turned so that crossing a point with it grows from ta to tb. For a groove from
	// (0, 0) to (10, 0) n is (0, 1) and td is the point's x: (4, 3) gives 4 and is held to (4, 0),
	// while (12, 3) gives 12 and is held to tb.
	const Vector2 n = -(tb - ta).tangent().normalized();
	xf_normal = n;
	rB = B->get_transform().basis_xform(B_anchor);
	// Along the groove.
	const real_t td = (origin_B + rB).cross(n);
	if (td <= ta.cross(n)) {
		clamp = 1;
		rA = ta - origin_A;
	} else if (td >= tb.cross(n)) {
		clamp = -1;
		rA = tb - origin_A;
	} else {
		clamp = 0;
		rA = n * ta.dot(n) + n.tangent() * td - origin_A;
	}

	k_tensor(A, rA, B, rB, k1, k2);
	jn_max = max_force * p_step;
	gbias = _get_bias_velocity((origin_B + rB) - (origin_A + rA), space, p_step).clamped(max_bias);
	_apply_impulses(A, rA, B, rB, jn_acc);
	return true;
}

void GrooveJoint2DSW::solve(real_t) {
	const Vector2 t = gbias - _get_relative_velocity(A, rA, B, rB);
	const Vector2 old = jn_acc;
	jn_acc += Vector2(t.dot(k1), t.dot(k2));
	// B slides freely, but is held at the ends. A groove without length is one end.
	if (!(jn_acc.cross(xf_normal) * clamp > 0) && xf_normal != Vector2()) {
		// Takes out the part along the groove. With n (0, 1) and clamp 1, a sum of (3, 2) pushes B
		// back towards the groove and stays, while (-3, 2) would push it further out and becomes
		// (0, 2).
		jn_acc = jn_acc.project(xf_normal);
	}
	jn_acc = jn_acc.clamped(jn_max);
	_apply_impulses(A, rA, B, rB, jn_acc - old);
}

// ---- Damped spring

DampedSpringJoint2DSW::DampedSpringJoint2DSW(const Vector2 &p_anchor_a, const Vector2 &p_anchor_b, Body2DSW *p_body_a, Body2DSW *p_body_b) :
		Joint2DSW(p_body_a, p_body_b), anchor_A(A->get_inv_transform().xform(p_anchor_a)),
		anchor_B(B->get_inv_transform().xform(p_anchor_b)), rest_length(p_anchor_a.distance_to(p_anchor_b)) {}

bool DampedSpringJoint2DSW::setup(real_t p_step) {
	if (!_can_work()) {
		return false;
	}
	rA = A->get_transform().basis_xform(anchor_A);
	rB = B->get_transform().basis_xform(anchor_B);
	const Vector2 delta = (B->get_transform().get_origin() + rB) - (A->get_transform().get_origin() + rA);
	const real_t distance = delta.length();
	n = distance == 0 ? Vector2() : delta / distance;

	const real_t rn_A = rA.cross(n), rn_B = rB.cross(n);
	const real_t k = A->inv_mass + B->inv_mass + A->inv_inertia * rn_A * rn_A + B->inv_inertia * rn_B * rn_B;
	if (k == 0) {
		// Neither body can be moved.
		return false;
	}
	n_mass = 1 / k;
	target_vrn = 0;
	// With damping of 0 or more this lies between 0 and 1, so even a long step can't make a round
	// overshoot and reverse vrn.
	v_coef = 1 - std::exp(-damping * p_step * k);
	// With a rest length of 10, a distance of 12, stiffness 20 and a step of 0.1 the factor is -4,
	// which draws the points together. The spring's pull is applied just here; solve only damps.
	_apply_impulses(A, rA, B, rB, n * ((rest_length - distance) * stiffness * p_step));
	return true;
}

void DampedSpringJoint2DSW::solve(real_t) {
	// Measured against the target of the round before. At a speed of 10 and a v_coef of 0.5 the
	// first round takes away 5 and stores 5; if the second still finds 5, it applies nothing.
	const real_t vrn = n.dot(_get_relative_velocity(A, rA, B, rB)) - target_vrn;
	const real_t v_damp = -vrn * v_coef;
	target_vrn = vrn + v_damp;
	_apply_impulses(A, rA, B, rB, n * (v_damp * n_mass));
}

void DampedSpringJoint2DSW::set_param(Physics2DServer::DampedStringParam p_param, real_t p_value) {
	switch (p_param) {
		case Physics2DServer::DAMPED_STRING_REST_LENGTH: change(rest_length, p_value); break;
		case Physics2DServer::DAMPED_STRING_STIFFNESS: change(stiffness, p_value); break;
		case Physics2DServer::DAMPED_STRING_DAMPING: change(damping, p_value); break;
	}
}

real_t DampedSpringJoint2DSW::get_param(Physics2DServer::DampedStringParam p_param) const {
	switch (p_param) {
		case Physics2DServer::DAMPED_STRING_REST_LENGTH: return rest_length;
		case Physics2DServer::DAMPED_STRING_STIFFNESS: return stiffness;
		case Physics2DServer::DAMPED_STRING_DAMPING: return damping;
	}
	FAIL_NOW_V(0);
}
