// Where a body can go, without moving it: for bodies that their owner moves.
#include "servers/physics_3d/collision/collision_solver_sw.h"
#include "servers/physics_3d/physics_server_sw.h"
#include "servers/physics_3d/shape_query_sw.h"
#include "servers/physics_common/step_aside.h"

// Each attempt takes back only a part of an overlap, so several are needed. A single pair 1 deep
// that stays the only one is left with 0.6, 0.36, 0.216 and at last about 0.13.
static constexpr int RECOVER_ATTEMPTS = 4;
static constexpr int MAX_CONTACT_PAIRS = 32;

// Around the enabled shapes of the body, as if it stood at the transform. False when there are none.
static bool get_body_box(const BodySW *p_body, const Transform &p_transform, real_t p_margin, AABB &r_box) {
	// The shape boxes are in world space for the body's present place, so they are merged there,
	// taken into the body's own space and from there to the asked transform. Boxes around turned
	// boxes only get larger: this may bring in more candidates but loses none. With no enabled
	// shape the box means nothing, so callers must look at the return value first.
	bool is_found = false;
	for (int i = 0; i < p_body->get_shape_count(); i++) {
		if (!p_body->is_shape_disabled(i)) {
			r_box = is_found ? r_box.merge(p_body->get_shape_aabb(i)) : p_body->get_shape_aabb(i);
			is_found = true;
		}
	}
	r_box = p_transform.xform(p_body->get_inv_transform().xform(r_box)).grow(p_margin);
	return is_found;
}

// Each pair pushes back a part of the overlap that the pairs before it have left.
static Vector3 get_recover_motion(const PhysicsServerSW::ContactPairCollector &p_contacts) {
	constexpr real_t RECOVERED_PART = 0.4;
	Vector3 motion;
	for (int i = 0; i < p_contacts.amount; i++) {
		const Vector3 &a = p_contacts.ptr[i * 2];
		const Vector3 &b = p_contacts.ptr[i * 2 + 1];
		const Vector3 normal = (a - b).normalized();
		// The motion so far is counted in, so pairs that tell of the same overlap don't add up in
		// full. Two pairs with the same normal, both 1 deep: the first pushes 0.4, the second
		// still sees 0.6 and pushes 0.24, together 0.64 and not 0.8. Where both points are the
		// same the normal is zero, and so is the push.
		const real_t depth = normal.dot(a + motion) - normal.dot(b);
		if (depth > 0) {
			motion -= normal * (depth * RECOVERED_PART);
		}
	}
	return motion;
}

bool SpaceSW::body_test_motion(BodySW *p_body, const Transform &p_from, const Vector3 &p_motion, bool, real_t p_margin,
		PhysicsServer::MotionResult *r_result, bool p_exclude_raycast_shapes) {
	PhysicsServer::MotionResult ignored_result;
	PhysicsServer::MotionResult &result = r_result ? *r_result : ignored_result;
	// Only these two are cleared up front. When the test ends without a contact, the other fields
	// about the collider keep what the caller had in them.
	result.collider_id = 0;
	result.collider_shape = 0;
	AABB box;
	if (!get_body_box(p_body, p_from, p_margin, box)) {
		result = PhysicsServer::MotionResult();
		result.motion = p_motion;
		return false;
	}
	const int shape_count = p_body->get_shape_count();
	const auto is_tested = [&](int p_shape) {
		return !p_body->is_shape_disabled(p_shape) &&
				!(p_exclude_raycast_shapes && p_body->get_shape(p_shape)->get_type() == PhysicsServer::SHAPE_RAY);
	};
	// Where a shape counts as standing, for another one.
	const auto step_aside = [&](int p_shape, Transform p_place, const PlacedShapeSW &p_other) {
		// Only bodies are among the candidates.
		if (static_cast<const BodySW *>(p_other.object)->get_mode() == PhysicsServer::BODY_MODE_KINEMATIC) {
			// The comparison of the RIDs comes out the other way round when the other body tests
			// against this one, so two kinematic bodies that test each other don't both get the
			// same answer.
			p_place.origin += get_step_aside(p_place.origin - p_other.transform.origin, p_body->get_shape_aabb(p_shape).size,
					p_other.object->get_shape_aabb(p_other.index).size, p_margin, p_body->get_self() < p_other.object->get_self());
		}
		return p_place;
	};

	// Out of what the body overlaps at the start.
	Transform transform = p_from;
	bool is_pushed = false;
	for (int attempt = 0; attempt < RECOVER_ATTEMPTS; attempt++) {
		Vector3 points[MAX_CONTACT_PAIRS * 2];
		PhysicsServerSW::ContactPairCollector contacts{ MAX_CONTACT_PAIRS, 0, points };
		// Asked again in each attempt, because the last push has moved the box and the buffers
		// hold only the latest cull.
		const int amount = collect_candidates_for_body(p_body, box);
		for (int j = 0; j < shape_count; j++) {
			if (!is_tested(j)) {
				continue;
			}
			const Transform shape_transform = transform * p_body->get_shape_transform(j);
			for (int i = 0; i < amount; i++) {
				const PlacedShapeSW other(query_results[i], query_subindices[i]);
				CollisionSolverSW::solve_static(p_body->get_shape(j), step_aside(j, shape_transform, other), other.shape, other.transform,
						PhysicsServerSW::collect_contact_pair, &contacts, nullptr, p_margin);
			}
		}
		const Vector3 recover_motion = get_recover_motion(contacts);
		// Exactly zero means that no pair had any depth left, so further attempts would find the
		// same.
		if (recover_motion == Vector3()) {
			break;
		}
		is_pushed = true;
		transform.origin += recover_motion;
		// The box has to follow the transform, since the later culls start from it.
		box.position += recover_motion;
	}

	// Along the motion, up to the first contact.
	real_t safe = 1;
	real_t unsafe = 1;
	int best_shape = -1;
	// Covers the way from start to end. The box itself stays at the start, as the rest test below
	// moves it on its own.
	const AABB motion_box = box.merge(AABB(box.position + p_motion, box.size));
	const int amount = collect_candidates_for_body(p_body, motion_box);
	for (int j = 0; j < shape_count && unsafe > 0; j++) {
		if (!is_tested(j)) {
			continue;
		}
		const Transform shape_transform = transform * p_body->get_shape_transform(j);
		for (int i = 0; i < amount; i++) {
			const PlacedShapeSW other(query_results[i], query_subindices[i]);
			SweepSW sweep;
			const SweepSW::Result found = sweep.run(p_body->get_shape(j), shape_transform, p_motion, other, unsafe);
			if (found == SweepSW::TOUCHES_AT_START) {
				safe = 0;
				// The break leaves only the loop over the candidates; an unsafe part of 0 ends the
				// loop over the shapes too.
				unsafe = 0;
				best_shape = j;
				break;
			}
			// Strictly less, so of several shapes stopped at the same part the first one found
			// stays.
			if (found == SweepSW::HITS && sweep.safe < safe) {
				safe = sweep.safe;
				unsafe = sweep.unsafe;
				best_shape = j;
			}
		}
	}

	// A body that was only pushed has no best shape and an unsafe part of 1, so all its tested
	// shapes are looked at where the whole motion ends. After a hit only the shape that was
	// stopped first is looked at, at its unsafe part.
	if (is_pushed || safe < 1) {
		// What the body rests against where it touches for sure.
		const Vector3 to_contact = p_motion * unsafe;
		box.position += to_contact;
		// Shapes count as touching a little before they do.
		const real_t rest_margin = MAX(p_margin, real_t(0.0005));
		// The box has grown by the margin already, so only the difference is added: 0.0003 for a
		// margin of 0.0002, nothing for one of 0.001.
		box = box.grow(rest_margin - p_margin);
		RestContactSW best;
		// A motion shorter than the threshold lowers it to its own length.
		best.min_allowed_depth = MIN(test_motion_min_contact_depth, p_motion.length());
		const int rest_amount = collect_candidates_for_body(p_body, box);
		for (int j = best_shape == -1 ? 0 : best_shape; j < (best_shape == -1 ? shape_count : best_shape + 1); j++) {
			if (!is_tested(j)) {
				continue;
			}
			const Transform shape_transform = Transform(transform.basis, transform.origin + to_contact) * p_body->get_shape_transform(j);
			best.local_shape = j;
			for (int i = 0; i < rest_amount; i++) {
				const PlacedShapeSW other(query_results[i], query_subindices[i]);
				// Points to a local of this turn of the loop, so it must be set anew for each
				// candidate and not be followed after the loop.
				best.candidate = &other;
				CollisionSolverSW::solve_static(p_body->get_shape(j), step_aside(j, shape_transform, other), other.shape, other.transform,
						RestContactSW::add_contact, &best, nullptr, rest_margin);
			}
		}
		if (best.object) {
			result.collider = best.object->get_self();
			result.collider_id = best.object->get_instance_id();
			result.collider_shape = best.shape;
			result.collision_local_shape = best.best_local_shape;
			result.collision_normal = best.normal;
			result.collision_point = best.point;
			result.collider_velocity = best.velocity;
			// The push at the start counts as motion but isn't taken off the remainder. With a
			// motion of (10, 0, 0), a safe part of 0.3 and a push of (0, 0.2, 0), the motion is
			// (3, 0.2, 0) and the remainder (7, 0, 0).
			result.motion = p_motion * safe + (transform.origin - p_from.origin);
			result.remainder = p_motion - p_motion * safe;
			return true;
		}
	}
	result.motion = p_motion + (transform.origin - p_from.origin);
	result.remainder = Vector3();
	return false;
}

int SpaceSW::body_test_ray_separation(BodySW *p_body, const Transform &p_transform, bool p_infinite_inertia, Vector3 &r_recover_motion,
		PhysicsServer::SeparationResult *r_results, int p_result_max, real_t p_margin) {
	AABB box;
	if (!get_body_box(p_body, p_transform, p_margin, box)) {
		return 0;
	}
	Transform transform = p_transform;
	int result_count = 0;
	// One result for each ray: the deepest contact of all attempts.
	const auto get_result = [&](int p_shape) -> PhysicsServer::SeparationResult * {
		for (int i = 0; i < result_count; i++) {
			if (r_results[i].collision_local_shape == p_shape) {
				return &r_results[i];
			}
		}
		// A ray that finds no room gets null and is passed over below, so it doesn't push the body
		// either.
		if (result_count >= p_result_max) {
			return nullptr;
		}
		r_results[result_count] = PhysicsServer::SeparationResult();
		r_results[result_count].collision_local_shape = p_shape;
		return &r_results[result_count++];
	};

	for (int attempt = 0; attempt < RECOVER_ATTEMPTS; attempt++) {
		Vector3 recover_motion;
		const int amount = collect_candidates_for_body(p_body, box);
		for (int j = 0; j < p_body->get_shape_count(); j++) {
			const ShapeSW *ray = p_body->get_shape(j);
			if (p_body->is_shape_disabled(j) || ray->get_type() != PhysicsServer::SHAPE_RAY) {
				continue;
			}
			const Transform ray_transform = transform * p_body->get_shape_transform(j);
			for (int i = 0; i < amount; i++) {
				const PlacedShapeSW other(query_results[i], query_subindices[i]);
				// Only bodies are among the candidates.
				if (p_infinite_inertia && static_cast<const BodySW *>(other.object)->is_dynamic()) {
					continue;
				}
				Vector3 points[MAX_CONTACT_PAIRS * 2];
				PhysicsServerSW::ContactPairCollector contacts{ MAX_CONTACT_PAIRS, 0, points };
				CollisionSolverSW::solve_static(ray, ray_transform, other.shape, other.transform, PhysicsServerSW::collect_contact_pair,
						&contacts, nullptr, p_margin);
				PhysicsServer::SeparationResult *result = contacts.amount ? get_result(j) : nullptr;
				if (!result) {
					continue;
				}
				for (int k = 0; k < contacts.amount; k++) {
					const Vector3 &point = points[k * 2 + 1];
					const Vector3 way = point - points[k * 2];
					add_missing_way(recover_motion, way);
					const real_t depth = way.length();
					// Points and normals stay those of the attempt that was deepest, though the
					// body has moved since. The first of equal depths is kept.
					if (depth > result->collision_depth) {
						*result = { depth, point, way / depth, other.get_velocity_at(point), j, other.object->get_instance_id(),
							other.object->get_self(), other.index, Variant() };
					}
				}
			}
		}
		if (recover_motion == Vector3()) {
			break;
		}
		// The next attempt measures from the new place, so the pushes of the attempts add up.
		transform.origin += recover_motion;
		box.position += recover_motion;
	}

	// Rays that only touched have nothing to tell.
	for (int i = 0; i < result_count;) {
		if (r_results[i].collision_depth == 0) {
			// The last result takes the free place and hasn't been checked yet, so the index
			// stays. The order of the results may change.
			SWAP(r_results[i], r_results[--result_count]);
		} else {
			++i;
		}
	}
	r_recover_motion = transform.origin - p_transform.origin;
	return result_count;
}
