// How far a body can go, and what pushes it out of what it is in. Bullet doesn't move kinematic bodies; they ask here.
#include "modules/bullet/collision_configuration_bullet.h"
#include "modules/bullet/result_callbacks_bullet.h"
#include "modules/bullet/rigid_body_bullet.h"
#include "modules/bullet/shape_overlap_bullet.h"

#include <BulletCollision/BroadphaseCollision/btDbvt.h>
#include <BulletCollision/CollisionShapes/btCompoundShape.h>
#include <BulletDynamics/Dynamics/btDiscreteDynamicsWorld.h>

// What is too deep is pushed out in so many cycles, each by a part of the depth.
static constexpr int RECOVERY_CYCLES = 4;
static constexpr btScalar RECOVERY_SCALE = 0.4f;

static bool _is_ray(const btCollisionShape *p_shape) { return p_shape->getShapeType() == CUSTOM_CONVEX_SHAPE_TYPE; }

// Everything that a box meets, and of what has many shapes, the shapes.
struct RecoverPenetrationBroadPhaseCallback : public btBroadphaseAabbCallback {
	struct BroadphaseResult {
		const btCollisionObject *collision_object;
		// -1 when the object has one shape.
		int compound_child_index;
	};

	const btDbvtVolume bounds;
	const btCollisionObject *const self_collision_object;
	const uint32_t collision_layer;
	const uint32_t collision_mask;
	LocalVector<BroadphaseResult> results;

	RecoverPenetrationBroadPhaseCallback(const btVector3 &p_min, const btVector3 &p_max, const RigidBodyBullet *p_body) :
			bounds(btDbvtVolume::FromMM(p_min, p_max)), self_collision_object(p_body->get_bt_collision_object()),
			collision_layer(p_body->get_collision_layer()), collision_mask(p_body->get_collision_mask()) {}

	bool process(const btBroadphaseProxy *p_proxy) override {
		const btCollisionObject *object = static_cast<const btCollisionObject *>(p_proxy->m_clientObject);
		if (object->getInternalType() > btCollisionObject::CO_RIGID_BODY || object == self_collision_object ||
				!TarvoFilterCallback::test_collision_filters(
						int(collision_layer), int(collision_mask), p_proxy->m_collisionFilterGroup, p_proxy->m_collisionFilterMask)) {
			return true;
		}
		if (!object->getCollisionShape()->isCompound()) {
			results.push_back({ object, -1 });
			return true;
		}
		const btCompoundShape *compound = static_cast<const btCompoundShape *>(object->getCollisionShape());
		if (compound->getNumChildShapes() == 1) {
			results.push_back({ object, 0 });
		} else if (compound->getNumChildShapes() > 1) {
			const btDbvt *tree = compound->getDynamicAabbTree();
			FAIL_IF_V(tree == 0, true);
			struct LeafCallback : public btDbvt::ICollide {
				RecoverPenetrationBroadPhaseCallback *owner;
				const btCollisionObject *object;
				void Process(const btDbvtNode *p_leaf) override { owner->results.push_back({ object, p_leaf->dataAsInt }); }
			};
			LeafCallback callback;
			callback.owner = this;
			callback.object = object;
			const btTransform to_local = object->getWorldTransform().inverse();
			const btVector3 center = to_local * bounds.Center();
			const btMatrix3x3 spread = to_local.getBasis().absolute();
			const btVector3 extents = bounds.Extents();
			const btVector3 half(spread[0].dot(extents), spread[1].dot(extents), spread[2].dot(extents));
			tree->collideTV(tree->m_root, btDbvtVolume::FromCE(center, half), callback);
		}
		return true;
	}
};

// The broad phase of a recovery: what is around the body's shapes of one kind. False when it has none.
template <typename F>
static bool _get_bounds(const std::vector<RigidBodyBullet::KinematicShape> &p_shapes, const btTransform &p_body_position,
		const btVector3 &p_delta, F p_counts, btVector3 &r_min, btVector3 &r_max) {
	bool is_empty = true;
	for (const RigidBodyBullet::KinematicShape &entry : p_shapes) {
		if (!entry.shape || !p_counts(entry.shape.get())) {
			continue;
		}
		btTransform transform = p_body_position * entry.transform;
		transform.getOrigin() += p_delta;
		btVector3 min, max;
		entry.shape->getAabb(transform, min, max);
		if (is_empty) {
			r_min = min;
			r_max = max;
		}
		r_min.setMin(min);
		r_max.setMax(max);
		is_empty = false;
	}
	return !is_empty;
}

// Whether the body meets the object. What can be pushed is only woken when the body's inertia is infinite.
static bool _does_stop(const RigidBodyBullet *p_body, const btCollisionObject *p_other, bool p_infinite_inertia) {
	if (p_infinite_inertia && !p_other->isStaticOrKinematicObject()) {
		p_other->activate();
		return false;
	}
	const btCollisionObject *self = p_body->get_bt_collision_object();
	return !p_body->ignores(get_collision_object(p_other)) && self->checkCollideWith(p_other) && p_other->checkCollideWith(self);
}

// The shape that the broad phase has found. False, with a report, when it isn't there.
static bool _find_shape(const RecoverPenetrationBroadPhaseCallback::BroadphaseResult &p_result, PlacedShapeBullet &r_shape) {
	const btCollisionObject *object = p_result.collision_object;
	r_shape = { object->getCollisionShape(), object, 0, object->getWorldTransform() };
	if (r_shape.shape->isCompound()) {
		const btCompoundShape *cs = static_cast<const btCompoundShape *>(r_shape.shape);
		const int shape_idx = p_result.compound_child_index;
		FAIL_IF_V(shape_idx < 0 || shape_idx >= cs->getNumChildShapes(), false);
		r_shape.shape = cs->getChildShape(shape_idx);
		r_shape.index = shape_idx;
		r_shape.transform = r_shape.transform * cs->getChildTransform(shape_idx);
	}
	return true;
}

// One pair of shapes.

static void _note_penetration(const PlacedShapeBullet &p_shape, const PlacedShapeBullet &p_other, const ShapeOverlapBullet &p_overlap,
		SpaceBullet::RecoverResult *r_result) {
	if (r_result && -p_overlap.depth < r_result->penetration_distance) {
		*r_result = { true, p_overlap.normal, p_overlap.point, -p_overlap.depth, p_other.index, p_other.object, p_shape.index };
	}
}

static bool _find_ray_overlap(
		const SpaceBullet *p_space, const PlacedShapeBullet &p_ray, const PlacedShapeBullet &p_other, ShapeOverlapBullet &r_overlap) {
	const btCollisionObjectWrapper wrapper(nullptr, p_ray.shape, p_ray.object, p_ray.transform, -1, p_ray.index);
	const btCollisionObjectWrapper other_wrapper(nullptr, p_other.shape, p_other.object, p_other.transform, -1, p_other.index);
	TarvoDeepPenetrationContactResultCallback found(&wrapper, &other_wrapper);
	p_space->find_deepest_contact(found);
	r_overlap = { found.m_pointNormalWorld, found.m_pointWorld, -found.m_penetration_distance };
	return found.hasHit();
}

// What was pushed since the pair was tested counts for it, too: bodies that stand on the seam of two floors would jump.
static void _push_out(const btVector3 &p_push, const btVector3 &p_tested_delta, btScalar p_scale, btVector3 &r_delta) {
	const btScalar done = (r_delta - p_tested_delta).dot(p_push) / p_push.length2();
	if (done < p_scale) {
		r_delta += p_push * (p_scale - done);
	}
}

// All pairs.

struct ObstacleBullet {
	PlacedShapeBullet shape;
	ShapeOverlapBullet overlap;
};

static PlacedShapeBullet _get_moved(PlacedShapeBullet p_shape, const btVector3 &p_way) {
	p_shape.transform.getOrigin() += p_way;
	return p_shape;
}

// Pushes a shape that was moved by `r_delta` out of what it overlaps there. The scale says by which part of each depth.
static void _push_out_of_all(const SpaceBullet &p_space, const PlacedShapeBullet &p_shape, btScalar p_scale,
		LocalVector<ObstacleBullet> &r_obstacles, btVector3 &r_delta) {
	const btVector3 tested_delta = r_delta;
	const auto push_out = [&](ObstacleBullet &r_obstacle, btScalar p_part) {
		const btScalar rest = r_obstacle.overlap.depth * (1 - p_scale);
		// The others may have pushed it in or out meanwhile.
		if (r_delta == tested_delta || find_overlap(p_space, _get_moved(p_shape, r_delta), r_obstacle.shape, r_obstacle.overlap)) {
			r_delta += r_obstacle.overlap.normal * (btMax(r_obstacle.overlap.depth - rest, btScalar(0)) * p_part);
		}
	};
	// Out of the deepest first. Alone, the next tile of a floor would push back who steps on it; above the floor, he is out of both.
	std::sort(r_obstacles.begin(), r_obstacles.end(),
			[](const ObstacleBullet &p_a, const ObstacleBullet &p_b) { return p_a.overlap.depth > p_b.overlap.depth; });
	for (ObstacleBullet &obstacle : r_obstacles) {
		push_out(obstacle, 1);
	}
	// Who is squeezed between the deepest and another one stays in the middle. But a lift that comes down presses nobody into the floor.
	const auto is_floor_below_lift = [&](const ObstacleBullet &p_other) {
		return r_obstacles[0].shape.object->isKinematicObject() && !p_other.shape.object->isKinematicObject() &&
				p_other.overlap.normal.dot(r_obstacles[0].overlap.normal) < -0.5f;
	};
	if (r_obstacles.size() > 1 && std::none_of(r_obstacles.begin(), r_obstacles.end(), is_floor_below_lift)) {
		push_out(r_obstacles[0], 0.5f);
	}
}

bool SpaceBullet::recover_from_penetration(RigidBodyBullet *p_body, const btTransform &p_body_position, btScalar p_scale,
		bool p_infinite_inertia, btVector3 &r_delta, RecoverResult *r_result) const {
	const std::vector<RigidBodyBullet::KinematicShape> &shapes = *p_body->get_kinematic_shapes();
	btVector3 min, max;
	if (!_get_bounds(
				shapes, p_body_position, r_delta, [](const btCollisionShape *p_shape) { return !_is_ray(p_shape); }, min, max)) {
		return false;
	}
	RecoverPenetrationBroadPhaseCallback near(min, max, p_body);
	broadphase->aabbTest(min, max, near);

	LocalVector<ObstacleBullet> obstacles;
	bool has_penetration = false;
	for (int i = int(shapes.size()); i-- > 0;) {
		if (!shapes[i].shape || _is_ray(shapes[i].shape.get())) {
			continue;
		}
		const PlacedShapeBullet shape = { shapes[i].shape.get(), p_body->get_bt_collision_object(), i,
			p_body_position * shapes[i].transform };
		const PlacedShapeBullet tested_shape = _get_moved(shape, r_delta);
		obstacles.clear();
		for (uint32_t j = near.results.size(); j-- > 0;) {
			if (!_does_stop(p_body, near.results[j].collision_object, p_infinite_inertia)) {
				continue;
			}
			ObstacleBullet obstacle;
			if (!_find_shape(near.results[j], obstacle.shape)) {
				return false;
			}
			if (find_overlap(*this, tested_shape, obstacle.shape, obstacle.overlap)) {
				has_penetration = true;
				_note_penetration(tested_shape, obstacle.shape, obstacle.overlap, r_result);
				obstacles.push_back(obstacle);
			}
		}
		_push_out_of_all(*this, shape, p_scale, obstacles, r_delta);
	}
	return has_penetration;
}

static int fill_separation_result(
		PhysicsServer::SeparationResult *r_result, const SpaceBullet::RecoverResult &p_recover_result, int p_shape_id) {
	if (!(p_recover_result.penetration_distance < 0)) {
		return 0;
	}
	const CollisionObjectBullet *other = get_collision_object(p_recover_result.other_object);
	r_result->collision_depth = -p_recover_result.penetration_distance;
	r_result->collision_point = from_bullet(p_recover_result.point);
	r_result->collision_normal = from_bullet(p_recover_result.normal);
	r_result->collider_velocity = RigidBodyBullet::get_velocity_at(p_recover_result.other_object, p_recover_result.point);
	r_result->collision_local_shape = p_shape_id;
	r_result->collider_id = other->get_instance_id();
	r_result->collider = other->get_self();
	r_result->collider_shape = p_recover_result.other_shape_index;
	return 1;
}

int SpaceBullet::recover_from_penetration_ray(RigidBodyBullet *p_body, const btTransform &p_body_position, btScalar p_scale,
		bool p_infinite_inertia, int p_max_results, btVector3 &r_delta, PhysicsServer::SeparationResult *r_results) const {
	const std::vector<RigidBodyBullet::KinematicShape> &shapes = *p_body->get_kinematic_shapes();
	btVector3 min, max;
	if (!_get_bounds(shapes, p_body_position, r_delta, _is_ray, min, max)) {
		return 0;
	}
	RecoverPenetrationBroadPhaseCallback near(min, max, p_body);
	broadphase->aabbTest(min, max, near);

	int count = 0;
	for (int i = int(shapes.size()); i-- > 0 && count < p_max_results;) {
		if (!shapes[i].shape || !_is_ray(shapes[i].shape.get())) {
			continue;
		}
		PlacedShapeBullet shape = { shapes[i].shape.get(), p_body->get_bt_collision_object(), i, p_body_position * shapes[i].transform };
		const btVector3 tested_delta = r_delta;
		shape.transform.getOrigin() += tested_delta;
		for (uint32_t j = near.results.size(); j-- > 0 && count < p_max_results;) {
			if (!_does_stop(p_body, near.results[j].collision_object, p_infinite_inertia)) {
				continue;
			}
			PlacedShapeBullet other;
			if (!_find_shape(near.results[j], other)) {
				return 0;
			}
			ShapeOverlapBullet overlap;
			if (_find_ray_overlap(this, shape, other, overlap)) {
				RecoverResult found;
				_note_penetration(shape, other, overlap, &found);
				_push_out(overlap.normal * overlap.depth, tested_delta, p_scale, r_delta);
				count += fill_separation_result(&r_results[count], found, i);
			}
		}
	}
	return count;
}

// A sweep that begins at what the ray touches overlooks it now and then. Who stands on rays would drop onto his other shapes.
bool SpaceBullet::_do_rays_stop(
		RigidBodyBullet *p_body, const btTransform &p_body_position, const btVector3 &p_motion, bool p_infinite_inertia) const {
	constexpr int MAX_CONTACTS = 4;
	// Along what it touches, a ray may go on.
	constexpr btScalar MIN_DOT = 0.01f;
	PhysicsServer::SeparationResult contacts[MAX_CONTACTS];
	btVector3 push(0, 0, 0);
	recover_from_penetration_ray(p_body, p_body_position, 1, p_infinite_inertia, MAX_CONTACTS, push, contacts);
	return push.dot(p_motion) < -MIN_DOT * push.length() * p_motion.length();
}

// One of a body's shapes on its way.
struct SweptShape {
	const btCollisionWorld *const world;
	const RigidBodyBullet *const body;
	const btConvexShape *const shape;
	const btTransform from;
	const btVector3 motion;
	const bool infinite_inertia;

	TarvoKinClosestConvexResultCallback find_hit(const btVector3 &p_lift) const {
		btTransform start = from;
		start.getOrigin() += p_lift;
		btTransform end = start;
		end.getOrigin() += motion;
		TarvoKinClosestConvexResultCallback hit(start.getOrigin(), end.getOrigin(), body, infinite_inertia);
		hit.m_collisionFilterGroup = int(body->get_collision_layer());
		hit.m_collisionFilterMask = int(body->get_collision_mask());
		world->convexSweepTest(shape, start, end, hit, SpaceBullet::SWEEP_DEPTH);
		return hit;
	}

	// Who walks into a low kerb reaches into it, and is pushed up onto it. How far he does, as a part of the motion.
	btScalar get_reach_into_kerb(const TarvoKinClosestConvexResultCallback &p_hit, const btVector3 &p_up) const {
		// In metres, and in sizes of the shape: small ones would climb walls, or reach through them.
		constexpr btScalar MAX_HEIGHT = 0.04f, MAX_PART_OF_SIZE = 0.1f;
		// Of the kerb's side, by the sine.
		constexpr btScalar MAX_LEAN = 0.1f;
		if (motion.dot(p_up) > 0 || btFabs(p_hit.m_hitNormalWorld.dot(p_up)) >= MAX_LEAN) {
			return 0;
		}
		btVector3 min, max;
		shape->getAabb(btTransform::getIdentity(), min, max);
		const btVector3 size = max - min;
		const btScalar height = btMin(MAX_HEIGHT, size[size.minAxis()] * MAX_PART_OF_SIZE);
		const btScalar reach = height / motion.length();
		// A wall stops him at that height, too.
		const TarvoKinClosestConvexResultCallback hit_above = find_hit(p_up * height);
		const bool is_wall = hit_above.hasHit() && hit_above.m_closestHitFraction <= p_hit.m_closestHitFraction + reach * 0.5f;
		return is_wall ? 0 : reach;
	}

	// Which part of the motion the shape can go.
	btScalar get_free_part(const btVector3 &p_up) const {
		const TarvoKinClosestConvexResultCallback hit = find_hit(btVector3(0, 0, 0));
		return hit.hasHit() ? btMin(hit.m_closestHitFraction + get_reach_into_kerb(hit, p_up), btScalar(1)) : 1;
	}
};

// What bodies ask.

bool SpaceBullet::test_body_motion(RigidBodyBullet *p_body, const Transform &p_from, const Vector3 &p_motion, bool p_infinite_inertia,
		PhysicsServer::MotionResult *r_result, bool p_exclude_raycast_shapes) {
	const SpaceLock lock(this);
	FAIL_IF_V(!p_body->get_kinematic_shapes(), false, "Only kinematic bodies can test their motion.");
	FAIL_IF_V(!is_finite(p_from) || !is_finite(p_motion), false);
	btTransform body_transform = to_bullet_unscaled(p_from);

	btVector3 initial_recover_motion(0, 0, 0);
	for (int i = 0; i < RECOVERY_CYCLES; ++i) {
		if (!recover_from_penetration(p_body, body_transform, RECOVERY_SCALE, p_infinite_inertia, initial_recover_motion)) {
			break;
		}
	}
	body_transform.getOrigin() += initial_recover_motion;

	btVector3 motion = to_bullet(p_motion);
	if (!p_exclude_raycast_shapes && _do_rays_stop(p_body, body_transform, motion, p_infinite_inertia)) {
		motion.setZero();
	}
	for (int i = 0; i < p_body->get_shape_count(); ++i) {
		const btCollisionShape *shape = p_body->get_bt_shape(i);
		if (p_body->is_shape_disabled(i) || !shape->isConvex() || (p_exclude_raycast_shapes && _is_ray(shape))) {
			continue;
		}
		if (motion.length2() < BULLET_NO_LENGTH) {
			motion.setZero();
			break;
		}
		const SweptShape swept{ dynamics_world, p_body, static_cast<const btConvexShape *>(shape),
			body_transform * p_body->get_bt_shape_transform(i), motion, p_infinite_inertia };
		motion *= swept.get_free_part(-to_bullet(gravity_direction.normalized()));
	}
	body_transform.getOrigin() += motion;

	btVector3 recover_motion(0, 0, 0);
	RecoverResult found;
	const bool has_penetration = recover_from_penetration(p_body, body_transform, 1, p_infinite_inertia, recover_motion, &found);
	if (!r_result) {
		return has_penetration;
	}
	r_result->motion = from_bullet(motion + initial_recover_motion + recover_motion);
	r_result->remainder = Vector3();
	if (has_penetration) {
		const CollisionObjectBullet *other = get_collision_object(found.other_object);
		r_result->remainder = p_motion - from_bullet(motion);
		r_result->collision_point = from_bullet(found.point);
		r_result->collision_normal = from_bullet(found.normal);
		r_result->collider_velocity = RigidBodyBullet::get_velocity_at(found.other_object, found.point);
		r_result->collider = other->get_self();
		r_result->collider_id = other->get_instance_id();
		r_result->collider_shape = found.other_shape_index;
		r_result->collision_local_shape = found.local_shape_index;
	}
	return has_penetration;
}

int SpaceBullet::test_ray_separation(RigidBodyBullet *p_body, const Transform &p_transform, bool p_infinite_inertia,
		Vector3 &r_recover_motion, PhysicsServer::SeparationResult *r_results, int p_max_results) {
	r_recover_motion = Vector3();
	const SpaceLock lock(this);
	FAIL_IF_V(!p_body->get_kinematic_shapes(), 0, "Only kinematic bodies can test their motion.");
	FAIL_IF_V(!is_finite(p_transform), 0);
	const btTransform body_transform = to_bullet_unscaled(p_transform);
	btVector3 recover_motion(0, 0, 0);
	int count = 0;
	for (int i = 0; i < RECOVERY_CYCLES; ++i) {
		const int found = recover_from_penetration_ray(
				p_body, body_transform, RECOVERY_SCALE, p_infinite_inertia, p_max_results - count, recover_motion, r_results + count);
		if (found == 0) {
			break;
		}
		count += found;
	}
	r_recover_motion = from_bullet(recover_motion);
	return count;
}
