/*
 * Finds where two shapes touch, or will touch before the step is over, and changes the velocities
 * of their bodies so that they don't pass through each other. In each step setup has to come
 * first: it renews the place of B, sorts out old contacts, runs the collision test, looks ahead
 * for fast bodies and works out levers, masses and wanted speeds. After that solve may run many
 * times, reading those values and changing the impulse sums kept in the contacts. The flag
 * collided carries the outcome from setup to solve, and to the next step.
 */
#include "servers/physics_2d/body_pair_2d_sw.h"

#include "servers/physics_2d/body_2d_sw.h"
#include "servers/physics_2d/collision/collision_solver_2d_sw.h"
#include "servers/physics_2d/space_2d_sw.h"

BodyPair2DSW::BodyPair2DSW(Body2DSW *p_A, int p_shape_A, Body2DSW *p_B, int p_shape_B) :
		Constraint2DSW(_bodies, 2), _bodies{ p_A, p_B }, shape_A(p_shape_A), shape_B(p_shape_B), A(p_A), B(p_B), space(p_A->get_space()) {
	// 0 and 1 are the places of the two bodies in _bodies.
	A->add_constraint(this, 0);
	B->add_constraint(this, 1);
}

BodyPair2DSW::~BodyPair2DSW() {
	A->remove_constraint(this);
	B->remove_constraint(this);
}

// Turns the point with its body but doesn't move it, so the result is relative to A's origin. The
// point of B needs offset_B for the same, which _find_contacts must have renewed for this step.
Vector2 BodyPair2DSW::_get_global_A(const Contact &p_contact) const { return A->get_transform().basis_xform(p_contact.local_A); }
Vector2 BodyPair2DSW::_get_global_B(const Contact &p_contact) const { return B->get_transform().basis_xform(p_contact.local_B) + offset_B; }
Transform2D BodyPair2DSW::_get_xform_A() const { return A->get_transform().untranslated() * A->get_shape_transform(shape_A); }
Transform2D BodyPair2DSW::_get_xform_B() const {
	Transform2D xform = B->get_transform();
	xform.set_origin(offset_B);
	return xform * B->get_shape_transform(shape_B);
}
// Above zero the shapes overlap, below zero there is a gap. With the normal (0, 1), the point of A
// at (0, 3) and that of B at (0, 1), the depth is 2.
real_t BodyPair2DSW::_get_depth(const Contact &p_contact) const {
	return p_contact.normal.dot(_get_global_A(p_contact) - _get_global_B(p_contact));
}

// ---- Contacts

// Pixels: the way between points that are closer is rounding.
static constexpr real_t MIN_DEPTH = 0.001;
// One value for both searches for seams: the one during the collision test and the one on arrival.
static constexpr real_t SEAM_CLEARANCE = 0.01;

void BodyPair2DSW::_contact_added_callback(const Vector2 &p_point_A, const Vector2 &p_point_B, void *p_search) {
	Search *search = static_cast<Search *>(p_search);
	// Shapes that just touch have no side yet.
	if (p_point_A.distance_squared_to(p_point_B) >= MIN_DEPTH * MIN_DEPTH) {
		// The normal runs from the point on B to that on A, so it leads out of A and into B. The
		// distance check above also keeps a zero vector from becoming a normal.
		search->pair->_add_contact(p_point_A, p_point_B, (p_point_A - p_point_B).normalized(), search);
	}
}

void BodyPair2DSW::_add_contact(const Vector2 &p_point_A, const Vector2 &p_point_B, const Vector2 &p_normal, Search *p_search) {
	Contact contact;
	contact.normal = p_normal;
	contact.is_ahead = !p_search;
	// Kept in the frames of the bodies, so that the points turn and travel with them and later
	// steps can measure the depth anew.
	contact.local_A = A->get_inv_transform().basis_xform(p_point_A);
	contact.local_B = B->get_inv_transform().basis_xform(p_point_B - offset_B);

	const real_t recycle_radius_2 = space->contact_recycle_radius * space->contact_recycle_radius;
	// Both points have to be near their old places. A point that stays put on one body while it
	// slides along the other makes a new contact.
	Contact *known = std::find_if(contacts, contacts + contact_count, [&](const Contact &c) {
		return c.local_A.distance_squared_to(contact.local_A) < recycle_radius_2 &&
				c.local_B.distance_squared_to(contact.local_B) < recycle_radius_2;
	});
	const bool is_known = known != contacts + contact_count;
	// Repeats the collision test with A shifted by p_way, for the seams to ask what would be met
	// from there. It reads p_search, and so may run for contacts of a search only; the condition
	// below checks that first.
	const auto collide = [&](const Vector2 &p_way, CollisionSolver2DSW::ResultCallback p_callback, void *p_userdata) {
		Transform2D xform_A = p_search->xform_A;
		xform_A[2] += p_way;
		CollisionSolver2DSW::solve(
				A->get_shape(shape_A), xform_A, Vector2(), B->get_shape(shape_B), p_search->xform_B, Vector2(), p_callback, p_userdata);
	};
	// A contact that already lasts on the same surface is kept without asking about seams.
	// is_known has to be tested before known is read, since known points past the last contact
	// when nothing was found.
	if (p_search && !(is_known && is_same_surface(known->normal, p_normal)) && p_search->seams.has(p_normal, collide)) {
		return;
	}
	if (is_known) {
		// It goes on from there.
		contact.acc_normal_impulse = known->acc_normal_impulse;
		// Only the sums are carried over. Points and normal are the new ones, and reused is true
		// again because a new contact begins that way.
		contact.acc_tangent_impulse = known->acc_tangent_impulse;
		contact.acc_bias_impulse = known->acc_bias_impulse;
		*known = contact;
		return;
	}
	if (contact_count < MAX_CONTACTS) {
		contacts[contact_count++] = contact;
		return;
	}

	// One that the test didn't find again gives way, or else the least deep of all; what lies ahead needs its place.
	Contact *replaced = nullptr;
	// Contacts not found again count as -1e10 deep and so go first. Among found ones of 0.5 and
	// 0.2, a new one of 0.3 takes the place of the 0.2, while a new one of 0.1 is dropped.
	real_t min_depth = 1e10;
	for (Contact &c : contacts) {
		const real_t depth = c.reused ? _get_depth(c) : -1e10;
		if (depth < min_depth) {
			min_depth = depth;
			replaced = &c;
		}
	}
	if (replaced && (contact.is_ahead || !(_get_depth(contact) < min_depth))) {
		*replaced = contact;
	}
}

// Drops what has come apart or slid away. The test names only the deepest points: of a box that rocks on its edge, now one corner and
// now the other. Both have to hold it all the time, or a pile sinks into itself.
void BodyPair2DSW::_validate_contacts() {
	const real_t max_separation = space->contact_max_separation;
	for (int i = 0; i < contact_count;) {
		Contact &c = contacts[i];
		// Stays false unless the collision test of this step finds the contact again.
		c.reused = false;
		const Vector2 global_A = _get_global_A(c), global_B = _get_global_B(c);
		const real_t depth = c.normal.dot(global_A - global_B);
		// The second part measures how far the points have slid apart sideways. With the normal
		// (0, -1), A's point at (3, 0) and B's at (0, 1), the depth is 1 and the slide is 3.
		if (!c.is_ahead && depth >= -max_separation &&
				(global_B + c.normal * depth - global_A).length_squared() <= max_separation * max_separation) {
			++i;
		} else {
			// The last contact fills the gap, and i stays where it is so that this one is checked
			// too.
			c = contacts[--contact_count];
		}
	}
}

// A body that goes further than this in one step may pass through another before they are found to touch.
static bool _is_fast(const Vector2 &p_motion, const Shape2DSW *p_shape, const Transform2D &p_xform) {
	const real_t length = p_motion.length();
	// Without a length there is no direction to project onto, and the division below would be by
	// zero.
	if (length < 0.00001) {
		return false;
	}
	real_t min, max;
	p_shape->project_onto_axis(p_motion / length, p_xform, min, max);
	// The size that counts is the one along the motion: a shape that is 20 long that way is fast
	// when it goes more than 6 in a step.
	return length > (max - min) * 0.3;
}

// Whether a fast body touches a surface that its middle would pass within this step. The point is relative to the body's origin.
static bool _is_breaking_through(real_t p_step, const Body2DSW *p_body, int p_shape, const Vector2 &p_inwards, const Vector2 &p_point) {
	// How far the body goes into the surface in this step. Zero or less means that it slides along
	// or leaves.
	const real_t way = p_inwards.dot(p_body->linear_velocity) * p_step;
	if (p_body->ccd_mode == Physics2DServer::CCD_MODE_DISABLED || !p_body->is_dynamic() || way <= 0) {
		return false;
	}
	const Shape2DSW *shape = p_body->get_shape(p_shape);
	// Without the body's position, so that the middle is relative to its origin like p_point.
	const Transform2D xform = p_body->get_transform().untranslated() * p_body->get_shape_transform(p_shape);
	const Vector2 middle = xform.xform(shape->get_aabb().position + shape->get_aabb().size * real_t(0.5));
	// If the middle is 5 in front of the surface and the body goes 8 inwards, it ends 3 behind it.
	// For a shape that is 20 deep, 8 is also more than the limit of 6, so the answer is true.
	return p_inwards.dot(middle - p_point) + way > 0 && _is_fast(p_inwards * way, shape, xform);
}

// Looks along the way of a body's foremost point.
bool BodyPair2DSW::_cast_ray(real_t p_step, const Body2DSW *p_mover, int p_mover_shape, const Transform2D &p_mover_xform,
		const Body2DSW *p_other, int p_other_shape, const Transform2D &p_other_xform, bool p_swap) {
	if (p_mover->ccd_mode != Physics2DServer::CCD_MODE_CAST_RAY || !p_mover->is_dynamic()) {
		return false;
	}
	const Vector2 motion = p_mover->linear_velocity * p_step, direction = motion.normalized();
	const Shape2DSW *shape = p_mover->get_shape(p_mover_shape);
	if (!_is_fast(motion, shape, p_mover_xform)) {
		return false;
	}
	// A corner would catch on a floor that the body slides over.
	const Vector2 foremost = p_mover_xform.xform(shape->get_support(p_mover_xform.basis_xform_inv(direction).normalized()));
	const Vector2 to_center = p_mover_xform.xform(shape->get_aabb().position + shape->get_aabb().size * real_t(0.5)) - foremost;
	// Shifts the start sideways by a tenth of the way to the middle, without moving it back or
	// forth. Going along (1, 0) with the foremost point at (10, -10) and the middle at (0, 0), the
	// ray starts at (10, -9).
	const Vector2 from = foremost + (to_center - direction * direction.dot(to_center)) * real_t(0.1);
	const Vector2 to = from + motion;
	// The segment is tested in the frame of the other shape, and what it finds is brought back
	// below.
	const Transform2D other_inverse = p_other_xform.affine_inverse();
	// Begins a little inside the mover.
	const Vector2 local_from = other_inverse.xform(from - motion * real_t(0.1)), local_to = other_inverse.xform(to);
	Vector2 point, normal;
	if (!p_other->get_shape(p_other_shape)->intersect_segment(local_from, local_to, point, normal)) {
		return false;
	}
	const Vector2 hit = p_other_xform.xform(point);
	// What grazes a surface slides along it.
	normal = other_inverse.basis_xform_inv(normal).normalized();
	const Vector2 inwards = normal.dot(direction) > 0 ? normal : -normal;
	// The normal has to lead from A into B whichever body moves. When B is the mover, the points
	// change places and the normal turns round. The depth is then below zero while there is still
	// a gap.
	_add_contact(p_swap ? hit : from, p_swap ? from : hit, p_swap ? -inwards : inwards, nullptr);
	return true;
}

// Finds where the shapes first touch while A goes that way, and takes the contacts that they have there.
bool BodyPair2DSW::_cast_shape(
		const Vector2 &p_motion, const Shape2DSW *p_a, const Transform2D &p_xform_A, const Shape2DSW *p_b, const Transform2D &p_xform_B) {
	Transform2D start = p_xform_A;
	const auto touches = [&](real_t p_fraction) {
		return CollisionSolver2DSW::solve(p_a, start, p_motion * p_fraction, p_b, p_xform_B, Vector2(), nullptr, nullptr);
	};
	// Shapes that touch at the start are left to the collision test.
	if (touches(0)) {
		return false;
	}
	// On the surface of the floor, or the next piece of that would be in the way.
	start[2] += FloorSeams<Vector2>(*A, *B, 0).get_way();
	if (!touches(1)) {
		return false;
	}
	constexpr real_t PRECISION = 0.05;
	const real_t length = p_motion.length();
	real_t low = 0, high = 1;
	// Halves the span between low and high, and moves high only to fractions where the shapes
	// touch. A motion of 10 needs eight rounds to get from 10 down to about 0.04; the limit of 20
	// rounds ends the search for very long motions.
	for (int i = 0; i < 20 && (high - low) * length > PRECISION; ++i) {
		const real_t fraction = (low + high) * real_t(0.5);
		(touches(fraction) ? high : low) = fraction;
	}

	// A little further on they overlap enough to tell from which side.
	struct Arrival {
		BodyPair2DSW *pair;
		// Leads 0.1 past the place that was found, whatever the length of the motion, since the
		// added fraction is divided by that length.
		Vector2 way;
		int count = 0;
	} arrival{ this, p_motion * (high + 2 * PRECISION / length) };
	Transform2D there = start;
	there[2] += arrival.way;
	const auto add_contact = [](const Vector2 &p_point_A, const Vector2 &p_point_B, void *p_arrival) {
		Arrival &at = *static_cast<Arrival *>(p_arrival);
		// The normal is taken where the shapes overlap, but A's point is moved back to where A is
		// now. The depth of the contact is thereby the gap that is left.
		at.pair->_add_contact(p_point_A - at.way, p_point_B, (p_point_A - p_point_B).normalized(), nullptr);
		++at.count;
	};
	CollisionSolver2DSW::solve(p_a, there, Vector2(), p_b, p_xform_B, Vector2(), add_contact, &arrival);
	return arrival.count > 0;
}

bool BodyPair2DSW::_cast_shapes(const Transform2D &p_xform_A, const Transform2D &p_xform_B) {
	// A body in another mode counts as standing still here, however fast it is.
	const auto get_motion = [](const Body2DSW *p_body) {
		return p_body->ccd_mode == Physics2DServer::CCD_MODE_CAST_SHAPE ? p_body->get_motion() : Vector2();
	};
	const Vector2 motion_A = get_motion(A), motion_B = get_motion(B);
	const Shape2DSW *a = A->get_shape(shape_A), *b = B->get_shape(shape_B);
	if (!_is_fast(motion_A, a, p_xform_A) && !_is_fast(motion_B, b, p_xform_B)) {
		return false;
	}
	// Of A, as seen from B.
	const Vector2 motion = motion_A - motion_B;
	// If both or neither are concave they are cast as a whole, and only when nothing has touched
	// yet.
	if (a->is_concave() == b->is_concave()) {
		return !collided && _cast_shape(motion, a, p_xform_A, b, p_xform_B);
	}

	// Piece by piece: a ball that rolls along one wall still has to see the next one.
	const bool is_A_concave = a->is_concave();
	const Transform2D &convex_xform = is_A_concave ? p_xform_B : p_xform_A, &concave_xform = is_A_concave ? p_xform_A : p_xform_B;
	const Rect2 rect = convex_xform.xform((is_A_concave ? b : a)->get_aabb());
	// The rectangle of the convex shape, widened by its way as seen from the concave one. The
	// motion is that of A, so it is turned round when B is the convex shape.
	const Rect2 way = rect.merge(Rect2(rect.position + (is_A_concave ? -motion : motion), rect.size));
	bool is_found = false;
	auto cast = [&](const Shape2DSW *p_piece) {
		// The cast comes after |= and so runs for each piece, even once one is found: every piece
		// may have a contact of its own to add.
		is_found |= _cast_shape(motion, is_A_concave ? p_piece : a, p_xform_A, is_A_concave ? b : p_piece, p_xform_B);
	};
	// cull takes a plain function, so the lambda with its captures travels through the user
	// pointer.
	static_cast<const ConcaveShape2DSW *>(is_A_concave ? a : b)
			->cull(
					concave_xform.affine_inverse().xform(way),
					[](void *p_cast, const Shape2DSW *p_piece) { (*static_cast<decltype(cast) *>(p_cast))(p_piece); }, &cast);
	return is_found;
}

// Whether a shape that stops from one side only was met from the other. The side is that of its y axis.
bool BodyPair2DSW::_is_let_through(const Transform2D &p_xform_A, const Transform2D &p_xform_B) const {
	// Counts contacts found in this step, including those ahead, and no older ones. For an upright
	// B with its y axis at (0, 1), a body A on its upper side has the normal (0, 1) and is
	// stopped; from below the normal is (0, -1) and it is let through.
	const auto stops = [&](const Vector2 &p_direction) {
		for (int i = 0; i < contact_count; ++i) {
			if (contacts[i].reused && contacts[i].normal.dot(p_direction) >= 0.00001) {
				return true;
			}
		}
		return false;
	};
	return (A->is_shape_set_as_one_way_collision(shape_A) && !stops(-p_xform_A[1].normalized())) ||
			(B->is_shape_set_as_one_way_collision(shape_B) && !stops(p_xform_B[1].normalized()));
}

bool BodyPair2DSW::_find_contacts(real_t p_step) {
	// Every early return below leaves collided false unless it sets it, so that solve skips the
	// pair.
	const bool was_collided = std::exchange(collided, false);
	if (!A->test_collision_mask(B) || A->has_exception(B->get_self()) || B->has_exception(A->get_self()) ||
			(!A->is_dynamic() && !B->is_dynamic() && !A->can_report_contacts() && !B->can_report_contacts()) ||
			A->is_shape_set_as_disabled(shape_A) || B->is_shape_set_as_disabled(shape_B)) {
		return false;
	}

	// Must come before the contacts are validated, since their depths are measured with it.
	offset_B = B->get_transform().get_origin() - A->get_transform().get_origin();
	_validate_contacts();

	const Transform2D xform_A = _get_xform_A(), xform_B = _get_xform_B();
	// Holds references to the two transforms above, so it can't outlive this call.
	Search search = { this, xform_A, xform_B, { *A, *B, SEAM_CLEARANCE } };
	collided = CollisionSolver2DSW::solve(A->get_shape(shape_A), xform_A, Vector2(), B->get_shape(shape_B), xform_B, Vector2(),
			_contact_added_callback, &search, &sep_axis);
	// Happens when the points were too close for a normal or all of them were dropped as seams.
	// Earlier contacts then go on as they were, and neither casting nor the one-way test takes
	// place.
	if (collided && std::none_of(contacts, contacts + contact_count, [](const Contact &c) { return c.reused; })) {
		// Nothing tells from which side the shapes meet.
		collided = was_collided && contact_count > 0;
		return collided && !oneway_disabled;
	}
	if (!collided) {
		// Both rays are cast before the results are joined, so that a hit of A doesn't keep B from
		// adding its own contact.
		const bool is_A_stopped = _cast_ray(p_step, A, shape_A, xform_A, B, shape_B, xform_B, false);
		const bool is_B_stopped = _cast_ray(p_step, B, shape_B, xform_B, A, shape_A, xform_A, true);
		collided = is_A_stopped || is_B_stopped;
	}
	collided |= _cast_shapes(xform_A, xform_B);
	if (!collided) {
		// Once the shapes are apart, the next meeting is judged afresh.
		oneway_disabled = false;
		return false;
	}
	// The side is judged at the first touch alone. A body that is already being stopped isn't let
	// through later because its contacts turned.
	if (!oneway_disabled && !was_collided && _is_let_through(xform_A, xform_B)) {
		collided = false;
		oneway_disabled = true;
	}
	return !oneway_disabled;
}

// ---- Impulses

bool BodyPair2DSW::setup(real_t p_step) {
	if (!_find_contacts(p_step)) {
		return false;
	}

	real_t bias_coefficient = 0.3;
	const real_t bias_A = A->get_shape(shape_A)->get_custom_bias(), bias_B = B->get_shape(shape_B)->get_custom_bias();
	if (bias_A != 0 || bias_B != 0) {
		// A bias of zero means that the shape has none of its own. 0.8 and 0 give 0.8, while 0.2
		// and 0.6 give 0.4.
		bias_coefficient = bias_A == 0 ? bias_B : bias_B == 0 ? bias_A : (bias_A + bias_B) * real_t(0.5);
	}
	const real_t inv_dt = 1.0 / p_step;
	const Vector2 offset_A = A->get_transform().get_origin();
	const bool is_solvable = A->is_dynamic() || B->is_dynamic();
	bool do_process = false;
	// The smaller value wins, and its sign is dropped after that: 0.5 and 0.3 give 0.3, but -0.9
	// and 0.3 give 0.9.
	friction = std::abs(MIN(A->friction, B->friction));

	for (int i = 0; i < contact_count; ++i) {
		Contact &c = contacts[i];
		// Contacts that are passed over below must not be solved with the levers and masses of an
		// earlier step.
		c.active = false;
		const Vector2 global_A = _get_global_A(c), global_B = _get_global_B(c);
		const Vector2 n = c.normal, t = n.tangent();
		const real_t depth = n.dot(global_A - global_B);
		// A contact across a small gap is kept for later, but doesn't push.
		if (depth <= 0 && !c.is_ahead) {
			continue;
		}
		// What is stopped ahead or would break through is stopped as a whole: if it could turn about the point, its rest would go on.
		const bool is_stopped_whole = c.is_ahead || _is_breaking_through(p_step, A, shape_A, n, global_B) ||
				_is_breaking_through(p_step, B, shape_B, -n, global_A - offset_B);
		// With levers of zero the impulse goes through the body's origin and can't turn it. That
		// of B is relative to B's own origin, hence the offset.
		const Vector2 rA = is_stopped_whole ? Vector2() : global_A, rB = is_stopped_whole ? Vector2() : global_B - offset_B;

		const Vector2 world_A = global_A + offset_A, world_B = global_B + offset_A;
		if (space->is_debugging_contacts()) {
			space->add_debug_contact(world_A);
			space->add_debug_contact(world_B);
		}
		if (A->can_report_contacts()) {
			A->add_contact({ world_A, -n, depth, shape_A, world_B, shape_B, B->get_instance_id(), B->get_self(), B->get_velocity_at(rB) });
		}
		if (B->can_report_contacts()) {
			B->add_contact({ world_B, n, depth, shape_B, world_A, shape_A, A->get_instance_id(), A->get_self(), A->get_velocity_at(rA) });
		}
		// Neither body can be moved, so the contact was for reporting only. Clearing collided
		// keeps solve away.
		if (!is_solvable) {
			collided = false;
			continue;
		}

		// Overlap with a body that isn't dynamic is noted with the one that is, as the shortest
		// way out of this contact: against the normal for A, along it for B.
		if (!c.is_ahead && !B->is_dynamic()) {
			A->ways_out.add(-n * depth);
			is_arriving = A->ways_out.is_arriving();
		} else if (!c.is_ahead && !A->is_dynamic()) {
			B->ways_out.add(n * depth);
			is_arriving = B->ways_out.is_arriving();
		}

		const auto get_mass = [&](real_t p_lever_A, real_t p_lever_B) {
			// The mass that the contact feels: levers make it lighter, because part of the impulse
			// goes into turning. With inverse masses of 0.5 and 0, an inverse inertia of 0.005 for
			// A and a lever of 10, it is 1 / (0.5 + 0.5) = 1.
			return 1 / (A->inv_mass + B->inv_mass + A->inv_inertia * p_lever_A * p_lever_A + B->inv_inertia * p_lever_B * p_lever_B);
		};
		c.lever_normal_A = rA.cross(n);
		c.lever_normal_B = rB.cross(n);
		// A ball that is stopped as a whole may turn: it would stop dead if it couldn't roll on.
		const auto may_roll = [is_stopped_whole](const Body2DSW *p_body, int p_shape) {
			return is_stopped_whole && p_body->get_shape(p_shape)->get_type() == Physics2DServer::SHAPE_CIRCLE;
		};
		c.lever_tangent_A = (may_roll(A, shape_A) ? global_A : rA).cross(t);
		c.lever_tangent_B = (may_roll(B, shape_B) ? global_B - offset_B : rB).cross(t);
		c.mass_normal = get_mass(c.lever_normal_A, c.lever_normal_B);
		c.mass_tangent = get_mass(c.lever_tangent_A, c.lever_tangent_B);
		// Pushes out a part of what exceeds the allowed depth in each step, and is zero below
		// that. At 60 steps a second, a coefficient of 0.3, a depth of 1.3 and an allowance of
		// 0.3, the speed is 0.3 * 60 * 1 = 18.
		c.bias = -bias_coefficient * inv_dt * MIN(real_t(0), space->body_max_allowed_penetration - depth);

		// solve applies only changes of these sums, so their present values have to be in the
		// velocities beforehand.
		const Vector2 P = n * c.acc_normal_impulse + t * c.acc_tangent_impulse;
		A->apply_impulse(rA, -P);
		B->apply_impulse(rB, P);

		// solve aims at a normal speed of -bounce. A factor of 0.5 and an approach at -100 give a
		// bounce of -50, and so a speed of 50 apart. For a contact ahead without bounce, a gap of
		// 2, an allowance of 0.3 and 60 steps a second give 2.15 * 60 = 129, the speed at which
		// they may still close in.
		c.bounce = CLAMP(A->bounce + B->bounce, real_t(0), real_t(1));
		if (c.bounce != 0) {
			c.bounce *= (B->get_velocity_at(rB) - A->get_velocity_at(rA)).dot(n);
		} else if (c.is_ahead) {
			// They may still come together, and a little closer so that the next step finds them touching.
			c.bounce = (space->body_max_allowed_penetration * real_t(0.5) - depth) * inv_dt;
		}
		c.active = true;
		do_process = true;
	}
	return do_process;
}

// Of an outline, the box around it.
static void _project(const Shape2DSW *p_shape, const Transform2D &p_xform, const Vector2 &p_axis, real_t &r_min, real_t &r_max) {
	if (!p_shape->is_concave()) {
		p_shape->project_onto_axis(p_axis, p_xform, r_min, r_max);
		return;
	}
	const Vector2 half = p_shape->get_aabb().size * real_t(0.5);
	const real_t middle = p_axis.dot(p_xform.xform(p_shape->get_aabb().position + half));
	// Half the length of the turned box along the axis. Halves of 10 and 2 reach 10 along the
	// box's x axis, and about 8.5 at 45 degrees to it.
	const real_t reach = std::abs(p_axis.dot(p_xform[0])) * half.x + std::abs(p_axis.dot(p_xform[1])) * half.y;
	r_min = middle - reach;
	r_max = middle + reach;
}

void BodyPair2DSW::_leave_out_seams_of_arrival() {
	// Cleared first, so that this runs once after a setup that set it, however often solve is
	// called.
	is_arriving = false;
	// is_arriving is set only when one of the two isn't dynamic, so this finds the one that moves.
	// In the ranges below it has index 0 and the other has index 1.
	const int mover = A->is_dynamic() ? 0 : 1;
	const auto project = [&](const Vector2 &p_axis, real_t *r_min, real_t *r_max) {
		_project(A->get_shape(shape_A), _get_xform_A(), p_axis, r_min[mover], r_max[mover]);
		_project(B->get_shape(shape_B), _get_xform_B(), p_axis, r_min[1 - mover], r_max[1 - mover]);
	};
	// Normals are handed over as seen by the mover: in the direction in which it is pushed out.
	_bodies[mover]->ways_out.leave_out_seams_of_arrival(
			contacts, contact_count, SEAM_CLEARANCE, project, [&](const Contact &c) { return mover == 0 ? -c.normal : c.normal; });
}

void BodyPair2DSW::solve(real_t) {
	if (!collided) {
		return;
	}
	if (unlikely(is_arriving)) {
		_leave_out_seams_of_arrival();
	}
	Body2DSW &a = *_bodies[0], &b = *_bodies[1];
	const real_t m_a = a.inv_mass, i_a = a.inv_inertia, m_b = b.inv_mass, i_b = b.inv_inertia;
	// Kept out of the bodies until all contacts are solved.
	Vector2 v_a = a.linear_velocity, v_b = b.linear_velocity, bias_v_a = a.bias_linear_velocity, bias_v_b = b.bias_linear_velocity;
	real_t w_a = a.angular_velocity, w_b = b.angular_velocity, bias_w_a = a.bias_angular_velocity, bias_w_b = b.bias_angular_velocity;

	for (int i = 0; i < contact_count; ++i) {
		Contact &c = contacts[i];
		if (!c.active) {
			continue;
		}
		const Vector2 n = c.normal, t = n.tangent();
		// The speeds of B as seen from A.
		const real_t bias_vn = n.dot(bias_v_b - bias_v_a) + (bias_w_b * c.lever_normal_B - bias_w_a * c.lever_normal_A);
		const real_t vn = n.dot(v_b - v_a) + (w_b * c.lever_normal_B - w_a * c.lever_normal_A);
		const real_t vt = t.dot(v_b - v_a) + (w_b * c.lever_tangent_B - w_a * c.lever_tangent_A);

		const real_t old_bias_impulse = c.acc_bias_impulse;
		// The limit is on the sum, not on the change. A later pass may take back what an earlier
		// one gave too much, but the sum can't pull the bodies together: with a sum of 5 and a
		// wanted change of -8, only -5 is applied.
		c.acc_bias_impulse = MAX(old_bias_impulse + (c.bias - bias_vn) * c.mass_normal, real_t(0));
		const real_t jb = c.acc_bias_impulse - old_bias_impulse;
		bias_v_a -= n * (jb * m_a);
		bias_v_b += n * (jb * m_b);
		bias_w_a -= c.lever_normal_A * jb * i_a;
		bias_w_b += c.lever_normal_B * jb * i_b;

		const real_t old_normal_impulse = c.acc_normal_impulse;
		c.acc_normal_impulse = MAX(old_normal_impulse - (c.bounce + vn) * c.mass_normal, real_t(0));
		const real_t jn = c.acc_normal_impulse - old_normal_impulse;
		// Friction is bounded by the normal sum just renewed, so the normal part has to come
		// first. With a friction of 0.5 and a sum of 10, the tangent sum stays between -5 and 5.
		const real_t max_tangent_impulse = friction * c.acc_normal_impulse;
		const real_t old_tangent_impulse = c.acc_tangent_impulse;
		c.acc_tangent_impulse = CLAMP(old_tangent_impulse - vt * c.mass_tangent, -max_tangent_impulse, max_tangent_impulse);
		const real_t jt = c.acc_tangent_impulse - old_tangent_impulse;
		const Vector2 j = n * jn + t * jt;
		v_a -= j * m_a;
		v_b += j * m_b;
		w_a -= (c.lever_normal_A * jn + c.lever_tangent_A * jt) * i_a;
		w_b += (c.lever_normal_B * jn + c.lever_tangent_B * jt) * i_b;
	}

	a.linear_velocity = v_a;
	a.angular_velocity = w_a;
	a.bias_linear_velocity = bias_v_a;
	a.bias_angular_velocity = bias_w_a;
	b.linear_velocity = v_b;
	b.angular_velocity = w_b;
	b.bias_linear_velocity = bias_v_b;
	b.bias_angular_velocity = bias_w_b;
}
