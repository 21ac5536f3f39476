// The queries of a space. What the broad phase finds goes into the space's own buffers, so no query allocates, and none may start while
// another one runs.
#include "servers/physics_3d/collision/collision_solver_sw.h"
#include "servers/physics_3d/physics_server_sw.h"
#include "servers/physics_3d/shape_query_sw.h"

// Where a query looks and what counts for it. Disabled shapes don't.
struct SpaceQuerySW {
	// The queries fill the members from a brace list, so their order matters: swapping the two
	// flags would still compile.
	SpaceSW *space;
	// Only a reference, so the query must not outlive the set its caller passed in.
	const Set<RID> &exclude;
	uint32_t collision_mask;
	bool collide_with_bodies;
	bool collide_with_areas;

	// Each calls `p_visit(const CollisionObjectSW *p_object, int p_shape)` for the shapes whose boxes it finds, until that returns false.
	template <typename Visit>
	void visit_point(const Vector3 &p_point, Visit p_visit) const {
		// Pending shape changes are dealt with before the broad phase is asked. This has to come
		// ahead of the cull, as its results are read straight from the buffers afterwards.
		CollisionObjectSW::update_pending_shapes();
		// The arguments are worked out before the call, so the buffers are filled by the time the
		// visit reads them. The buffers have room for INTERSECTION_QUERY_MAX shapes, counted
		// before the filters below.
		_visit(space->broadphase->cull_point(p_point, space->query_results, SpaceSW::INTERSECTION_QUERY_MAX, space->query_subindices),
				p_visit);
	}
	template <typename Visit>
	void visit_segment(const Vector3 &p_from, const Vector3 &p_to, Visit p_visit) const {
		CollisionObjectSW::update_pending_shapes();
		_visit(space->broadphase->cull_segment(
					   p_from, p_to, space->query_results, SpaceSW::INTERSECTION_QUERY_MAX, space->query_subindices),
				p_visit);
	}
	template <typename Visit>
	void visit_box(const AABB &p_box, Visit p_visit) const {
		CollisionObjectSW::update_pending_shapes();
		_visit(space->broadphase->cull_aabb(p_box, space->query_results, SpaceSW::INTERSECTION_QUERY_MAX, space->query_subindices),
				p_visit);
	}

private:
	template <typename Visit>
	void _visit(int p_amount, Visit &p_visit) const {
		for (int i = 0; i < p_amount; i++) {
			const CollisionObjectSW *object = space->query_results[i];
			// The visitor comes last in the chain, so it sees only shapes that passed every
			// filter. Only the object's layer counts against the mask, not the object's own mask:
			// layer 2 with mask 6 passes, layer 1 with mask 6 doesn't.
			if ((object->get_collision_layer() & collision_mask) &&
					(object->get_type() == CollisionObjectSW::TYPE_AREA ? collide_with_areas : collide_with_bodies) &&
					!object->is_shape_disabled(space->query_subindices[i]) && !exclude.has(object->get_self()) &&
					!p_visit(object, space->query_subindices[i])) {
				return;
			}
		}
	}
};

static PhysicsDirectSpaceState::ShapeResult to_result(const CollisionObjectSW *p_object, int p_shape) {
	const ObjectID id = p_object->get_instance_id();
	// Objects without an instance have the id 0 and get a null collider without a lookup.
	return { p_object->get_self(), id, id ? ObjectDB::get_instance(id) : nullptr, p_shape };
}

int PhysicsDirectSpaceStateSW::intersect_point(const Vector3 &p_point, ShapeResult *r_results, int p_result_max, const Set<RID> &p_exclude,
		uint32_t p_collision_mask, bool p_collide_with_bodies, bool p_collide_with_areas) {
	// Taken before anything of the space is read and held until the return, because the visit
	// works on buffers that all queries of the space share.
	const MutexLock lock(CollisionObjectSW::lock);
	FAIL_IF_V(space->locked, false);
	if (p_result_max <= 0) {
		return 0;
	}
	const SpaceQuerySW query{ space, p_exclude, p_collision_mask, p_collide_with_bodies, p_collide_with_areas };
	int count = 0;
	query.visit_point(p_point, [&](const CollisionObjectSW *p_object, int p_index) {
		const PlacedShapeSW placed(p_object, p_index);
		// The shape tests in its own space, so the point is taken there. The affine inverse also
		// undoes scale.
		if (placed.shape->intersect_point(placed.transform.affine_inverse().xform(p_point))) {
			r_results[count++] = to_result(p_object, p_index);
		}
		// Stops the visit as soon as the results are full, which is what keeps the write above in
		// range. With room for 2, the second hit makes the count 2 and ends it. An object takes
		// one place for each of its shapes that is hit.
		return count < p_result_max;
	});
	return count;
}

bool PhysicsDirectSpaceStateSW::intersect_ray(const Vector3 &p_from, const Vector3 &p_to, RayResult &r_result, const Set<RID> &p_exclude,
		uint32_t p_collision_mask, bool p_collide_with_bodies, bool p_collide_with_areas, bool p_pick_ray) {
	const MutexLock lock(CollisionObjectSW::lock);
	FAIL_IF_V(space->locked, false);
	const SpaceQuerySW query{ space, p_exclude, p_collision_mask, p_collide_with_bodies, p_collide_with_areas };
	const Vector3 direction = (p_to - p_from).normalized();
	// Measured along the direction from the origin of the world, not from the start of the ray.
	// That shifts all distances by the same amount, so their order holds, and they may be
	// negative: from x = 5 towards 0, hits at 3 and 1 have -3 and -1, and the one at 3 is nearer.
	real_t nearest = 1e10;
	bool is_hit = false;
	query.visit_segment(p_from, p_to, [&](const CollisionObjectSW *p_object, int p_index) {
		if (p_pick_ray && !p_object->is_ray_pickable()) {
			return true;
		}
		// Nothing of it lies before the nearest hit so far.
		const AABB &box = p_object->get_shape_aabb(p_index);
		if (direction.dot(box.get_support(direction)) > nearest) {
			return true;
		}
		// From the world into the space of the shape: first out of the object, then out of the
		// shape's place in it. The segment is tested there.
		const Transform inverse = p_object->get_shape_inv_transform(p_index) * p_object->get_inv_transform();
		Vector3 point;
		Vector3 normal;
		if (!p_object->get_shape(p_index)->intersect_segment(inverse.xform(p_from), inverse.xform(p_to), point, normal)) {
			return true;
		}
		// Back to the world, so that hits on different shapes can be compared.
		point = p_object->get_transform().xform(p_object->get_shape_transform(p_index).xform(point));
		const real_t distance = direction.dot(point);
		if (distance < nearest) {
			nearest = distance;
			is_hit = true;
			const ShapeResult found = to_result(p_object, p_index);
			// A normal goes back by the transpose of the inverse and not like a point, which keeps
			// it upright on the surface when the shape is scaled unevenly. The scale also changes
			// its length, so it is normalized again.
			r_result = { point, inverse.basis.xform_inv(normal).normalized(), found.rid, found.collider_id, found.collider, found.shape };
		}
		return true;
	});
	return is_hit;
}

int PhysicsDirectSpaceStateSW::intersect_shape(const RID &p_shape, const Transform &p_transform, real_t p_margin, ShapeResult *r_results,
		int p_result_max, const Set<RID> &p_exclude, uint32_t p_collision_mask, bool p_collide_with_bodies, bool p_collide_with_areas) {
	if (p_result_max <= 0) {
		return 0;
	}
	const MutexLock lock(CollisionObjectSW::lock);
	const ShapeSW *shape = PhysicsServerSW::singleton->shape_owner.get(p_shape);
	FAIL_IF_V(!shape, 0);
	const SpaceQuerySW query{ space, p_exclude, p_collision_mask, p_collide_with_bodies, p_collide_with_areas };
	int count = 0;
	// The box grows by the margin because the solver below is given the same margin; without that,
	// shapes that are only near would be dropped before it sees them.
	query.visit_box(p_transform.xform(shape->get_aabb()).grow(p_margin), [&](const CollisionObjectSW *p_object, int p_index) {
		const PlacedShapeSW placed(p_object, p_index);
		// Without a callback the solver only answers whether the two touch.
		if (CollisionSolverSW::solve_static(shape, p_transform, placed.shape, placed.transform, nullptr, nullptr, nullptr, p_margin)) {
			// With null for the results the matches are only counted, still up to the maximum.
			if (r_results) {
				r_results[count] = to_result(p_object, p_index);
			}
			++count;
		}
		return count < p_result_max;
	});
	return count;
}

bool PhysicsDirectSpaceStateSW::cast_motion(const RID &p_shape, const Transform &p_transform, const Vector3 &p_motion, real_t p_margin,
		real_t &r_closest_safe, real_t &r_closest_unsafe, const Set<RID> &p_exclude, uint32_t p_collision_mask, bool p_collide_with_bodies,
		bool p_collide_with_areas, ShapeRestInfo *r_rest_info) {
	const MutexLock lock(CollisionObjectSW::lock);
	const ShapeSW *shape = PhysicsServerSW::singleton->shape_owner.get(p_shape);
	FAIL_IF_V(!shape, false);
	const SpaceQuerySW query{ space, p_exclude, p_collision_mask, p_collide_with_bodies, p_collide_with_areas };
	const AABB start = p_transform.xform(shape->get_aabb());
	// Holds the shape at the start, at the end and on the way between. A box from 0 to 1 on an
	// axis, moved by 5 with a margin of 0.1, becomes one from -0.1 to 6.1.
	const AABB box = start.merge(AABB(start.position + p_motion, start.size)).grow(p_margin);

	// Both stay 1 when nothing is in the way. The return value is true then as well, so a caller
	// tells a hit by the parts and not by it.
	real_t best_safe = 1;
	real_t best_unsafe = 1;
	real_t best_distance = INFINITY;
	query.visit_box(box, [&](const CollisionObjectSW *p_object, int p_index) {
		const PlacedShapeSW placed(p_object, p_index);
		SweepSW sweep;
		sweep.wants_points = r_rest_info;
		// What the shape touches already doesn't hold it back.
		if (sweep.run(shape, p_transform, p_motion, placed, best_unsafe) != SweepSW::HITS || sweep.safe > best_safe) {
			return true;
		}
		const real_t distance = sweep.points[0].distance_squared_to(sweep.points[1]);
		// Of shapes that stop the motion at the same part, the one whose two points are closest
		// together gives the rest info.
		if (sweep.safe == best_safe && distance >= best_distance) {
			return true;
		}
		best_safe = sweep.safe;
		best_unsafe = sweep.unsafe;
		best_distance = distance;
		// Written anew whenever a better hit turns up and left alone without one.
		if (r_rest_info) {
			*r_rest_info = { sweep.points[1], (sweep.points[0] - sweep.points[1]).normalized(), p_object->get_self(),
				p_object->get_instance_id(), p_index, placed.get_velocity_at(sweep.points[1]) };
		}
		return true;
	});
	r_closest_safe = best_safe;
	r_closest_unsafe = best_unsafe;
	return true;
}

bool PhysicsDirectSpaceStateSW::collide_shape(const RID &p_shape, const Transform &p_transform, real_t p_margin, Vector3 *r_results,
		int p_result_max, int &r_result_count, const Set<RID> &p_exclude, uint32_t p_collision_mask, bool p_collide_with_bodies,
		bool p_collide_with_areas) {
	if (p_result_max <= 0) {
		return false;
	}
	const MutexLock lock(CollisionObjectSW::lock);
	const ShapeSW *shape = PhysicsServerSW::singleton->shape_owner.get(p_shape);
	FAIL_IF_V(!shape, 0);
	const SpaceQuerySW query{ space, p_exclude, p_collision_mask, p_collide_with_bodies, p_collide_with_areas };
	// The maximum counts pairs, and a pair is two points, so the results need room for twice as
	// many vectors.
	PhysicsServerSW::ContactPairCollector collector{ p_result_max, 0, r_results };
	bool is_touching = false;
	query.visit_box(p_transform.xform(shape->get_aabb()).grow(p_margin), [&](const CollisionObjectSW *p_object, int p_index) {
		const PlacedShapeSW placed(p_object, p_index);
		// The solver runs for each shape, also after the first that touches, since its callback
		// gathers the points. The answer is true if at least one touches.
		is_touching |= CollisionSolverSW::solve_static(
				shape, p_transform, placed.shape, placed.transform, PhysicsServerSW::collect_contact_pair, &collector, nullptr, p_margin);
		return true;
	});
	r_result_count = collector.amount;
	return is_touching;
}

bool PhysicsDirectSpaceStateSW::rest_info(const RID &p_shape, const Transform &p_transform, real_t p_margin, ShapeRestInfo *r_rest_info,
		const Set<RID> &p_exclude, uint32_t p_collision_mask, bool p_collide_with_bodies, bool p_collide_with_areas) {
	const MutexLock lock(CollisionObjectSW::lock);
	const ShapeSW *shape = PhysicsServerSW::singleton->shape_owner.get(p_shape);
	FAIL_IF_V(!shape, 0);
	const SpaceQuerySW query{ space, p_exclude, p_collision_mask, p_collide_with_bodies, p_collide_with_areas };
	RestContactSW best;
	best.min_allowed_depth = space->test_motion_min_contact_depth;
	query.visit_box(p_transform.xform(shape->get_aabb()).grow(p_margin), [&](const CollisionObjectSW *p_object, int p_index) {
		const PlacedShapeSW placed(p_object, p_index);
		// The placed shape ends with this visit. What is reported afterwards therefore comes from
		// the values kept in the contact, not through this pointer.
		best.candidate = &placed;
		CollisionSolverSW::solve_static(
				shape, p_transform, placed.shape, placed.transform, RestContactSW::add_contact, &best, nullptr, p_margin);
		return true;
	});
	// Without a contact the caller's rest info isn't written.
	if (!best.object) {
		return false;
	}
	*r_rest_info = { best.point, best.normal, best.object->get_self(), best.object->get_instance_id(), best.shape, best.velocity };
	return true;
}

Vector3 PhysicsDirectSpaceStateSW::get_closest_point_to_object_volume(const RID &p_object, const Vector3 &p_point) const {
	const PhysicsServerSW *server = PhysicsServerSW::singleton;
	const MutexLock lock(CollisionObjectSW::lock);
	const CollisionObjectSW *obj = nullptr;
	// The RID may stand for an area or a body, so the owner is asked before the object is fetched.
	// One that neither knows leaves the pointer null and fails below.
	if (server->area_owner.owns(p_object)) {
		obj = server->area_owner.get(p_object);
	} else if (server->body_owner.owns(p_object)) {
		obj = server->body_owner.get(p_object);
	}
	FAIL_IF_V(!obj, Vector3());
	// An object of another space, or of none, isn't answered for.
	FAIL_IF_V(obj->get_space() != space, Vector3());

	// Stays the answer when the object has no enabled shape.
	Vector3 closest = obj->get_transform().origin;
	real_t min_distance = 1e20;
	for (int i = 0; i < obj->get_shape_count(); i++) {
		if (obj->is_shape_disabled(i)) {
			continue;
		}
		const PlacedShapeSW placed(obj, i);
		// The closest point is sought in the space of the shape, but the distances are compared in
		// the world, because shapes of different scale couldn't be compared otherwise.
		const Vector3 point = placed.transform.xform(placed.shape->get_closest_point_to(placed.transform.affine_inverse().xform(p_point)));
		const real_t distance = point.distance_to(p_point);
		if (distance < min_distance) {
			min_distance = distance;
			closest = point;
		}
	}
	return closest;
}
