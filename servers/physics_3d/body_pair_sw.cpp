/*
 * Finds the points where two shapes overlap and turns them into impulses that stop the bodies, let
 * them bounce, rub and push them apart. `setup` drops points that have drifted, lets the narrow
 * phase add or refresh up to four through the callbacks, then works out the values of the step and
 * applies the impulses of the last one again. `solve` refines the sums kept in the contacts and
 * may run many times after one `setup`. If nothing overlaps yet, `_test_ccd` may slow a fast body
 * instead.
 */
#include "servers/physics_3d/body_pair_sw.h"

#include "servers/physics_3d/collision/collision_solver_sw.h"
#include "servers/physics_3d/space_sw.h"

// Metres a second: what is slower counts as solved.
static constexpr real_t MIN_VELOCITY = 0.0001;
// Newton seconds: friction below is not limited.
static constexpr real_t MIN_FRICTION = 0.00001;
// How far pushing bodies apart may turn them in one step, in radians.
static constexpr real_t MAX_BIAS_ROTATION = Math_PI / 8;
// The part of the overlap that is taken back in one step.
static constexpr real_t DEFAULT_BIAS_FACTOR = 0.3;
// What a contact must be deeper than all others, in metres, to stay in any case.
static constexpr real_t MIN_DEPTH_ADVANTAGE = 0.001;
// How much more of the square of the area a new contact must add to take the place of a known one.
static constexpr real_t MIN_AREA_ADVANTAGE = 1.1;
// Of less than a square centimetre the area tells nothing.
static constexpr real_t MIN_AREA_SQUARED = 1e-8;
// Metres: what is less deep bears nothing.
static constexpr real_t MIN_DEPTH = 1e-5;
// Metres.
static constexpr real_t SEAM_CLEARANCE = 0.0002;

using Quad = float __attribute__((vector_size(16)));

static inline Quad load(const Vector3 &p_v) { return Quad{ p_v.x, p_v.y, p_v.z, 0 }; }
static inline Vector3 store(Quad p_v) { return Vector3(p_v[0], p_v[1], p_v[2]); }
static inline real_t dot(Quad p_a, Quad p_b) {
	const Quad product = p_a * p_b;
	return product[0] + product[1] + product[2];
}
// The difference comes out with its axes shifted by one place, and the last shuffle puts them
// right: x cross y gives (1, 0, 0) first, then (0, 0, 1).
static inline Quad cross(Quad p_a, Quad p_b) {
	const Quad result = p_a * __builtin_shufflevector(p_b, p_b, 1, 2, 0, 3) - __builtin_shufflevector(p_a, p_a, 1, 2, 0, 3) * p_b;
	return __builtin_shufflevector(result, result, 1, 2, 0, 3);
}

static Quad limit(Quad p_v, real_t p_max_length) {
	const real_t length = std::sqrt(dot(p_v, p_v));
	return length > p_max_length ? p_v * (p_max_length / length) : p_v;
}

// A tensor is symmetric: its rows are its columns.
struct Inertia {
	Quad columns[3];

	explicit Inertia(const Basis &p_tensor) : columns{ load(p_tensor[0]), load(p_tensor[1]), load(p_tensor[2]) } {}
	Quad xform(Quad p_v) const { return columns[0] * p_v[0] + columns[1] * p_v[1] + columns[2] * p_v[2]; }
};

BodyPairSW::BodyPairSW(BodySW *p_A, int p_shape_A, BodySW *p_B, int p_shape_B) :
		ConstraintSW(p_A, p_B), space(p_A->get_space()), shape_A(p_shape_A), shape_B(p_shape_B) {
	p_A->add_constraint(this, 0);
	p_B->add_constraint(this, 1);
	// Taken at once, so that the first `setup` can already solve if the bodies may collide from
	// the start.
	is_link = _can_collide();
}

BodyPairSW::~BodyPairSW() {
	bodies[0]->remove_constraint(this);
	bodies[1]->remove_constraint(this);
}

bool BodyPairSW::_can_collide() const {
	const BodySW *A = bodies[0], *B = bodies[1];
	return A->test_collision_mask(B) && !A->has_exception(B->get_self()) && !B->has_exception(A->get_self()) &&
			!A->is_shape_set_as_disabled(shape_A) && !B->is_shape_set_as_disabled(shape_B);
}

// Returns the index to give up among five candidates, where `MAX_CONTACTS` stands for the new
// contact. It needs all four places filled.
int BodyPairSW::_find_spare_contact(const Contact &p_new) const {
	const Basis &basis_A = bodies[0]->get_transform().basis, &basis_B = bodies[1]->get_transform().basis;
	Quad points[MAX_CONTACTS + 1];
	real_t depths[MAX_CONTACTS + 1];
	int deepest = 0, second_deepest = 1, shallowest = 0;
	for (int i = 0; i <= MAX_CONTACTS; ++i) {
		const Contact &contact = i < MAX_CONTACTS ? contacts[i] : p_new;
		const Vector3 point = basis_A.xform(contact.local_A);
		points[i] = load(point);
		depths[i] = (point - basis_B.xform(contact.local_B) - offset_B).dot(store(contact.normal));
		// Depths of 3, 5 and 4 make 0 the deepest, then 1 with 0 as second, then 2 the second. In
		// the first round `depths[1]` is not set yet, which is why the other branch asks for i >
		// 0.
		if (depths[i] > depths[deepest]) {
			second_deepest = deepest;
			deepest = i;
		} else if (i > 0 && depths[i] > depths[second_deepest]) {
			second_deepest = i;
		}
		shallowest = depths[i] < depths[shallowest] ? i : shallowest;
	}

	int spare = MAX_CONTACTS;
	real_t max_area = 0;
	// Going down from the new contact makes the area of the four known ones the first to beat. If
	// losing the new one gives 1, losing another at 1.05 changes nothing, while 1.2 does. A new
	// contact that is much deeper than the rest is skipped here, so a known one goes.
	for (int i = MAX_CONTACTS; i >= 0; --i) {
		if (i == deepest && depths[i] > depths[second_deepest] + MIN_DEPTH_ADVANTAGE) {
			continue;
		}
		// The diagonals of the four that would stay.
		const Quad a = points[(i + 1) % 5], b = points[(i + 2) % 5], c = points[(i + 3) % 5], d = points[(i + 4) % 5];
		// The order of the four points around their outline is unknown, so each of the three ways
		// to pair them is tried and the largest counts. For a square with sides of 1 the true
		// diagonals give a product of length 2, squared 4, and the other pairings give 0.
		const Quad products[3] = { cross(a - b, c - d), cross(a - c, b - d), cross(a - d, b - c) };
		real_t area = 0;
		for (const Quad &product : products) {
			area = MAX(area, dot(product, product));
		}
		if (area > max_area * MIN_AREA_ADVANTAGE) {
			max_area = area;
			spare = i;
		}
	}
	// What rolls leaves its contacts on a line.
	return max_area > MIN_AREA_SQUARED ? spare : shallowest;
}

void BodyPairSW::_contact_added_callback(const Vector3 &p_point_A, const Vector3 &p_point_B, const Vector3 &, void *p_search) {
	Search &search = *static_cast<Search *>(p_search);
	// Points that nearly meet have no side yet.
	if (p_point_A.distance_squared_to(p_point_B) >= MIN_DEPTH * MIN_DEPTH) {
		search.pair->contact_added_callback(p_point_A, p_point_B, search);
	}
}

void BodyPairSW::contact_added_callback(const Vector3 &p_point_A, const Vector3 &p_point_B, Search &r_search) {
	const BodySW *A = bodies[0], *B = bodies[1];
	Contact contact;
	// The points come relative to A's origin, along the axes of the world, so A's needs just the
	// rotation undone and B's also the offset. Kept in the bodies' frames they move along with
	// them, and later steps can measure how far they drifted.
	contact.local_A = A->get_inv_transform().basis.xform(p_point_A);
	contact.local_B = B->get_inv_transform().basis.xform(p_point_B - offset_B);
	contact.normal = load((p_point_A - p_point_B).normalized());

	const real_t recycle_radius = space->get_contact_recycle_radius();
	const real_t recycle_radius_2 = recycle_radius * recycle_radius;
	int new_index = 0;
	// Both points must lie close to those of a known contact. If one body slides over the other,
	// one of the two moves away in its frame, and the contact counts as new.
	while (new_index < contact_count &&
			!(contacts[new_index].local_A.distance_squared_to(contact.local_A) < recycle_radius_2 &&
					contacts[new_index].local_B.distance_squared_to(contact.local_B) < recycle_radius_2)) {
		++new_index;
	}
	const bool is_known = new_index < contact_count;
	const Vector3 normal = store(contact.normal);
	// Runs the narrow phase again with A moved by `p_way` and B left in place.
	const auto collide = [&](const Vector3 &p_way, CollisionSolverSW::ContactResultFunction p_callback, void *p_userdata) {
		CollisionSolverSW::solve_static(A->get_shape(shape_A), Transform(r_search.xform_A.basis, r_search.xform_A.origin + p_way),
				B->get_shape(shape_B), r_search.xform_B, p_callback, p_userdata);
	};
	// A known contact whose normal still fits its surface skips the seam check. One that is turned
	// down here leaves the stored contacts as they were, even if it was close to one of them.
	if (!(is_known && is_same_surface(store(contacts[new_index].normal), normal)) && r_search.seams.has(normal, collide)) {
		return;
	}
	// The new points and normal replace the old ones, but the impulses stay, or `setup` would have
	// nothing to start from.
	if (is_known) {
		contact.acc_normal_impulse = contacts[new_index].acc_normal_impulse;
		contact.acc_tangent_impulse = contacts[new_index].acc_tangent_impulse;
	}

	if (new_index == MAX_CONTACTS) {
		new_index = _find_spare_contact(contact);
		if (new_index == MAX_CONTACTS) {
			return;
		}
	}
	contacts[new_index] = contact;
	// Grows when a contact is appended, not when one is replaced: with two contacts, index 2 makes
	// three, while index 0 leaves two.
	contact_count = MAX(contact_count, new_index + 1);
}

// Splits the way between the two points, as the bodies stand now, into a depth along the stored
// normal and a slide across it. If 0.05 is allowed, a gap of 0.06 or a slide of 0.06 ends the
// contact, while an overlap may be of any depth. `offset_B` must be up to date.
void BodyPairSW::validate_contacts() {
	const Basis &basis_A = bodies[0]->get_transform().basis, &basis_B = bodies[1]->get_transform().basis;
	const real_t max_separation = space->get_contact_max_separation();
	for (int i = 0; i < contact_count;) {
		const Contact &contact = contacts[i];
		const Vector3 global_A = basis_A.xform(contact.local_A);
		const Vector3 global_B = basis_B.xform(contact.local_B) + offset_B;
		const Vector3 normal = store(contact.normal);
		const real_t depth = (global_A - global_B).dot(normal);
		const Vector3 slide = global_B + normal * depth - global_A;
		if (depth < -max_separation || slide.length_squared() > max_separation * max_separation) {
			// The last contact fills the gap, so i stays where it is and that one is tested next.
			contacts[i] = contacts[--contact_count];
		} else {
			++i;
		}
	}
}

// Here `p_A` is the body that moves fast, which may be either body of the pair. If a ray from its
// front hits the other shape within the step, its velocity is cut so that it ends just short of
// the surface, and the narrow phase can find the contact later.
void BodyPairSW::_test_ccd(real_t p_step, BodySW *p_A, int p_shape_A, const Transform &p_xform_A, const BodySW *p_B, int p_shape_B,
		const Transform &p_xform_B) const {
	const Vector3 motion = p_A->get_linear_velocity() * p_step;
	const real_t motion_length = motion.length();
	if (motion_length < CMP_EPSILON) {
		return;
	}
	const Vector3 direction = motion / motion_length;
	const ShapeSW *shape = p_A->get_shape(p_shape_A);
	real_t min, max;
	shape->project_range(direction, p_xform_A, min, max);
	const real_t extent = max - min;
	// A body that moves by less than 0.3 of its own length along the motion will still overlap
	// what it meets, and is left to the normal contacts.
	if (!(motion_length > extent * 0.3)) {
		return;
	}

	// The foremost point leads, but no corner: that would catch on a floor that the body slides over. It starts a little behind, so that a
	// surface that it has just reached stops it too.
	const Vector3 foremost = p_xform_A.xform(shape->get_support(p_xform_A.basis.xform_inv(direction).normalized()));
	const Vector3 to_center = p_xform_A.xform(shape->get_aabb().position + shape->get_aabb().size * real_t(0.5)) - foremost;
	// Just the part across the motion is shortened, so the start stays level with the foremost
	// point: a corner 0.5 beside the centre gives a ray at 0.45.
	const Vector3 from = foremost + (to_center - direction * direction.dot(to_center)) * real_t(0.1);
	const Transform to_local = p_xform_B.affine_inverse();
	Vector3 hit, normal;
	if (!p_B->get_shape(p_shape_B)->intersect_segment(
				to_local.xform(from - motion * real_t(0.1)), to_local.xform(from + motion), hit, normal)) {
		return;
	}
	// With an extent of 1, a hit 0.4 ahead leaves 0.39 to go, which in a step of 1/60 second is a
	// velocity of 23.4.
	const real_t free_length = p_xform_B.xform(hit).distance_to(from) - extent * real_t(0.01);
	p_A->set_linear_velocity(direction * (free_length / p_step));
}

// A bias of 0 means that the shape sets none. So 0 and 0.8 give 0.8, 0.2 and 0.8 give 0.5, and two
// zeros give the default.
real_t BodyPairSW::_get_bias_factor() const {
	const real_t bias_A = bodies[0]->get_shape(shape_A)->get_custom_bias();
	const real_t bias_B = bodies[1]->get_shape(shape_B)->get_custom_bias();
	if (bias_A == 0 && bias_B == 0) {
		return DEFAULT_BIAS_FACTOR;
	}
	return bias_A == 0 ? bias_B : (bias_B == 0 ? bias_A : (bias_A + bias_B) * real_t(0.5));
}

// Each body gets the contact from its own side: the normal is turned for A, and B's points are
// made relative to B's origin. The velocity is that of the other body at its point, so `rA` and
// `rB` must be set before the call.
void BodyPairSW::_report_contact(const Contact &p_contact, const Vector3 &p_global_A, const Vector3 &p_global_B, real_t p_depth) const {
	BodySW *A = bodies[0], *B = bodies[1];
	const Vector3 normal = store(p_contact.normal);
	if (A->can_report_contacts()) {
		A->add_contact({ p_global_A, -normal, p_depth, shape_A, p_global_B, shape_B, B->get_instance_id(), B->get_self(),
				B->angular_velocity.cross(store(p_contact.rB)) + B->linear_velocity });
	}
	if (B->can_report_contacts()) {
		B->add_contact({ p_global_B - offset_B, normal, p_depth, shape_B, p_global_A - offset_B, shape_A, A->get_instance_id(),
				A->get_self(), A->angular_velocity.cross(store(p_contact.rA)) + A->linear_velocity });
	}
}

// Returns true if the shapes overlap. The order matters: `offset_B` is used by `validate_contacts`
// and the callbacks, and old contacts must be sorted out before new ones compete for their places.
bool BodyPairSW::setup(real_t p_step) {
	collided = false;
	const bool was_link = is_link;
	is_link = _can_collide();
	// What just began to collide waits for the next step, which puts both bodies into one island.
	if (!is_link || !was_link) {
		return false;
	}
	BodySW *A = bodies[0], *B = bodies[1];
	// Two bodies that are not dynamic are still tested if one reports contacts. Their contacts
	// then stay inactive, and `solve` passes over them.
	const bool is_solvable = A->is_dynamic() || B->is_dynamic();
	if (!is_solvable && !A->can_report_contacts() && !B->can_report_contacts()) {
		return false;
	}

	offset_B = B->get_transform().origin - A->get_transform().origin;
	validate_contacts();

	const Transform xform_Au(A->get_transform().basis);
	const Transform xform_Bu(B->get_transform().basis, offset_B);
	const Transform xform_A = xform_Au * A->get_shape_transform(shape_A);
	const Transform xform_B = xform_Bu * B->get_shape_transform(shape_B);
	Search search = { this, xform_A, xform_B, { *A, *B, SEAM_CLEARANCE } };
	collided = CollisionSolverSW::solve_static(
			A->get_shape(shape_A), xform_A, B->get_shape(shape_B), xform_B, _contact_added_callback, &search, &sep_axis);
	if (!collided) {
		// Applies just against a body that is not dynamic. The contacts are kept, and may serve
		// again if the shapes overlap soon.
		if (A->continuous_cd && A->is_dynamic() && !B->is_dynamic()) {
			_test_ccd(p_step, A, shape_A, xform_A, B, shape_B, xform_B);
		}
		if (B->continuous_cd && B->is_dynamic() && !A->is_dynamic()) {
			_test_ccd(p_step, B, shape_B, xform_B, A, shape_A, xform_A);
		}
		return false;
	}

	const real_t max_penetration = space->get_contact_max_allowed_penetration();
	// Turns a depth into the velocity that takes back its share in one step: a factor of 0.3 and a
	// step of 1/60 second give 18 for each metre.
	const real_t bias_per_depth = _get_bias_factor() / p_step;
	const real_t inv_mass = A->inv_mass + B->inv_mass;
	const real_t bounce = CLAMP(A->bounce + B->bounce, real_t(0), real_t(1));

	for (int i = 0; i < contact_count; ++i) {
		Contact &contact = contacts[i];
		contact.active = false;
		const Vector3 global_A = xform_Au.basis.xform(contact.local_A);
		const Vector3 global_B = xform_Bu.xform(contact.local_B);
		const Vector3 normal = store(contact.normal);
		const real_t depth = normal.dot(global_A - global_B);
		// The points may have come apart a little without being dropped. Such a contact stays in
		// the list but takes no part in this step.
		if (!(depth > 0)) {
			continue;
		}
		if (space->is_debugging_contacts()) {
			space->add_debug_contact(global_A + A->get_transform().origin);
			space->add_debug_contact(global_B + A->get_transform().origin);
		}
		const Vector3 rA = global_A - A->center_of_mass, rB = global_B - B->center_of_mass - offset_B;
		contact.rA = load(rA);
		contact.rB = load(rB);
		_report_contact(contact, global_A, global_B, depth);
		if (!is_solvable) {
			continue;
		}

		// The normal leads from B's point to A's, so A gets out against it and B along it. If both
		// are dynamic, neither gets an entry.
		if (!B->is_dynamic()) {
			A->ways_out.add(-normal * depth);
			is_arriving = A->ways_out.is_arriving();
		} else if (!A->is_dynamic()) {
			B->ways_out.add(normal * depth);
			is_arriving = B->ways_out.is_arriving();
		}

		contact.active = true;
		const Vector3 lever_A = rA.cross(normal), lever_B = rB.cross(normal);
		const Vector3 angular_A = A->_inv_inertia_tensor.xform(lever_A), angular_B = B->_inv_inertia_tensor.xform(lever_B);
		contact.angular_A = load(angular_A);
		contact.angular_B = load(angular_B);
		contact.response = load(normal * inv_mass + angular_A.cross(rA) + angular_B.cross(rB));
		// This is the part of `response` along the normal. Two bodies of mass 1 that meet in line
		// with their centres have no lever, which gives 2 here and an effective mass of 0.5.
		contact.inv_mass_normal = inv_mass + lever_A.dot(angular_A) + lever_B.dot(angular_B);
		contact.mass_normal = 1 / contact.inv_mass_normal;
		// The allowed penetration is left alone, so that resting bodies keep touching. With 0.01
		// allowed and 18 per metre, a depth of 0.05 gives 0.72, and a depth of 0.01 gives 0.
		contact.bias = -bias_per_depth * MIN(real_t(0), max_penetration - depth);
		// The biased sums start anew, while the normal and tangent sums go on from the last step.
		contact.acc_bias_impulse = 0;
		contact.acc_bias_impulse_center_of_mass = 0;

		// What held them apart in the last step most likely does so in this one.
		const Vector3 impulse = normal * contact.acc_normal_impulse + store(contact.acc_tangent_impulse);
		if (A->inv_mass > 0) {
			A->apply_impulse(rA + A->center_of_mass, -impulse);
		}
		if (B->inv_mass > 0) {
			B->apply_impulse(rB + B->center_of_mass, impulse);
		}

		contact.bounce = bounce;
		// Approaching counts as negative. At 5 metres a second and a bounce of 0.5 this becomes
		// -2.5; `solve` then adds both, and its impulse changes the velocity by 7.5, from -5 to
		// 2.5.
		if (bounce != 0) {
			contact.bounce *=
					(B->linear_velocity + B->angular_velocity.cross(rB) - A->linear_velocity - A->angular_velocity.cross(rA)).dot(normal);
		}
	}
	return true;
}

void BodyPairSW::_leave_out_seams_of_arrival() {
	// Cleared first, so that further rounds of `solve` in this step do not come here again.
	is_arriving = false;
	const int mover = bodies[0]->is_dynamic() ? 0 : 1;
	// Fills index 0 with the range of the body that moves and index 1 with that of the other,
	// whichever of them is A. Places are relative to A's origin, as in `setup`.
	const auto project = [&](const Vector3 &p_axis, real_t *r_min, real_t *r_max) {
		for (int i = 0; i < 2; ++i) {
			const BodySW *body = bodies[i == 0 ? mover : 1 - mover];
			const int index = body == bodies[0] ? shape_A : shape_B;
			const ShapeSW *shape = body->get_shape(index);
			const Transform xform =
					Transform(body->get_transform().basis, body == bodies[0] ? Vector3() : offset_B) * body->get_shape_transform(index);
			if (!shape->is_concave()) {
				shape->project_range(p_axis, xform, r_min[i], r_max[i]);
				continue;
			}
			// The box around it: going through all faces would take long.
			const Vector3 axis = xform.basis.xform_inv(p_axis);
			r_min[i] = p_axis.dot(xform.xform(shape->get_aabb().get_support(axis)));
			r_max[i] = p_axis.dot(xform.xform(shape->get_aabb().get_support(-axis)));
		}
	};
	bodies[mover]->ways_out.leave_out_seams_of_arrival(contacts, contact_count, SEAM_CLEARANCE, project,
			[&](const Contact &p_contact) { return store(mover == 0 ? -p_contact.normal : p_contact.normal); });
}

// One round over the contacts, each of which sees what those before it changed. Pushing apart
// works on the biased velocities alone, so that it leaves no speed in the real ones. The sums of
// the impulses are limited, not the single changes, so a later round can take back what an earlier
// one gave too much.
void BodyPairSW::solve(real_t p_step) {
	if (!collided) {
		return;
	}
	if (unlikely(is_arriving)) {
		_leave_out_seams_of_arrival();
	}
	BodySW *A = bodies[0], *B = bodies[1];
	const real_t inv_mass_A = A->inv_mass, inv_mass_B = B->inv_mass;
	const real_t inv_mass = inv_mass_A + inv_mass_B;
	const real_t friction = std::abs(MIN(A->friction, B->friction));
	const real_t max_rotation = MAX_BIAS_ROTATION / p_step;
	const Inertia inv_inertia_A(A->_inv_inertia_tensor), inv_inertia_B(B->_inv_inertia_tensor);

	Quad linear_A = load(A->linear_velocity), angular_A = load(A->angular_velocity);
	Quad linear_B = load(B->linear_velocity), angular_B = load(B->angular_velocity);
	Quad biased_linear_A = load(A->biased_linear_velocity), biased_angular_A = load(A->biased_angular_velocity);
	Quad biased_linear_B = load(B->biased_linear_velocity), biased_angular_B = load(B->biased_angular_velocity);

	for (int i = 0; i < contact_count; ++i) {
		Contact &contact = contacts[i];
		if (!contact.active) {
			continue;
		}
		// Set again below if something is still to be done. A contact that finds nothing is passed
		// over until the next `setup`.
		contact.active = false;
		const Quad normal = contact.normal, rA = contact.rA, rB = contact.rB;

		// Push overlapping bodies apart.
		const auto get_missing_bias = [&] {
			return contact.bias -
					dot(biased_linear_B + cross(biased_angular_B, rB) - biased_linear_A - cross(biased_angular_A, rA), normal);
		};
		real_t missing = get_missing_bias();
		if (std::abs(missing) > MIN_VELOCITY) {
			contact.active = true;
			const real_t old = contact.acc_bias_impulse;
			// Contacts push but never pull: with a sum of 2 and a change of -3, the sum becomes 0
			// and just -2 is applied.
			contact.acc_bias_impulse = MAX(old + missing * contact.mass_normal, real_t(0));
			const real_t j = contact.acc_bias_impulse - old;
			Quad rotation_A = contact.angular_A * j, rotation_B = contact.angular_B * j;
			const real_t rotation = MAX(dot(rotation_A, rotation_A), dot(rotation_B, rotation_B));
			const bool is_limited = rotation > max_rotation * max_rotation;
			// The limit is a rotation for each step, so as a velocity it grows when the step
			// shrinks. Cutting the rotations breaks the simple relation between `j` and the
			// velocity, which is why the missing part is measured again afterwards.
			if (unlikely(is_limited)) {
				rotation_A = limit(rotation_A, max_rotation);
				rotation_B = limit(rotation_B, max_rotation);
			}
			biased_linear_A -= normal * (j * inv_mass_A);
			biased_linear_B += normal * (j * inv_mass_B);
			biased_angular_A -= rotation_A;
			biased_angular_B += rotation_B;

			// What turning them could not do is done without it.
			missing = unlikely(is_limited) ? get_missing_bias() : missing - j * contact.inv_mass_normal;
			// Without a limit on the rotation or the sum nothing is left here. The rest goes
			// through the centres of mass, where no lever counts and the plain masses are enough.
			if (std::abs(missing) > MIN_VELOCITY) {
				const real_t old_center = contact.acc_bias_impulse_center_of_mass;
				contact.acc_bias_impulse_center_of_mass = MAX(old_center + missing / inv_mass, real_t(0));
				const real_t j_center = contact.acc_bias_impulse_center_of_mass - old_center;
				biased_linear_A -= normal * (j_center * inv_mass_A);
				biased_linear_B += normal * (j_center * inv_mass_B);
			}
		}

		// Stop them along the normal, or let them bounce.
		Quad velocity = linear_B + cross(angular_B, rB) - linear_A - cross(angular_A, rA);
		real_t normal_velocity = dot(velocity, normal);
		if (std::abs(normal_velocity) > MIN_VELOCITY) {
			contact.active = true;
			const real_t old = contact.acc_normal_impulse;
			contact.acc_normal_impulse = MAX(old - (contact.bounce + normal_velocity) * contact.mass_normal, real_t(0));
			const real_t j = contact.acc_normal_impulse - old;
			linear_A -= normal * (j * inv_mass_A);
			linear_B += normal * (j * inv_mass_B);
			angular_A -= contact.angular_A * j;
			angular_B += contact.angular_B * j;
			// Keeps both values in step with the impulse just applied, since friction works with
			// what is left after it.
			velocity += contact.response * j;
			normal_velocity += contact.inv_mass_normal * j;
		}

		// Friction.
		const Quad slide = velocity - normal * normal_velocity;
		const real_t slide_squared = dot(slide, slide);
		if (slide_squared > MIN_VELOCITY * MIN_VELOCITY) {
			contact.active = true;
			const Quad old = contact.acc_tangent_impulse;
			// Without pressure there is no friction to give, but an old sum must still be taken
			// back. The contact stays active, as a later round may bring pressure.
			if (contact.acc_normal_impulse == 0 && dot(old, old) == 0) {
				continue;
			}
			const Quad lever_A = cross(rA, slide), lever_B = cross(rB, slide);
			Quad rotation_A = inv_inertia_A.xform(lever_A), rotation_B = inv_inertia_B.xform(lever_B);
			// The slide is used at its full length, which saves a root. With a length of 2, an
			// inverse mass of 1 and no levers, this is -4 / 4 = -1, and the impulse cancels the
			// slide.
			const real_t j = -slide_squared / (inv_mass * slide_squared + dot(lever_A, rotation_A) + dot(lever_B, rotation_B));
			Quad impulse = slide * j;
			rotation_A *= j;
			rotation_B *= j;

			Quad total = old + impulse;
			const real_t total_squared = dot(total, total);
			const real_t max_length = friction * contact.acc_normal_impulse;
			// With a friction of 0.5 and a normal impulse of 10 the sum may reach 5, so one of 8
			// is scaled by 0.625. The change then no longer points along the slide, and the
			// rotations have to be worked out anew.
			if (total_squared > MIN_FRICTION * MIN_FRICTION && total_squared > max_length * max_length) {
				total *= max_length / std::sqrt(total_squared);
				impulse = total - old;
				rotation_A = inv_inertia_A.xform(cross(rA, impulse));
				rotation_B = inv_inertia_B.xform(cross(rB, impulse));
			}
			contact.acc_tangent_impulse = total;
			linear_A -= impulse * inv_mass_A;
			linear_B += impulse * inv_mass_B;
			angular_A -= rotation_A;
			angular_B += rotation_B;
		}
	}

	// Static and kinematic bodies belong to several islands, and nothing changes them.
	if (inv_mass_A > 0) {
		A->linear_velocity = store(linear_A);
		A->angular_velocity = store(angular_A);
		A->biased_linear_velocity = store(biased_linear_A);
		A->biased_angular_velocity = store(biased_angular_A);
	}
	if (inv_mass_B > 0) {
		B->linear_velocity = store(linear_B);
		B->angular_velocity = store(angular_B);
		B->biased_linear_velocity = store(biased_linear_B);
		B->biased_angular_velocity = store(biased_angular_B);
	}
}
