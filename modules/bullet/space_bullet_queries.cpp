/*
 * Answers one-off questions about a space: what is at a point, along a ray, in or around a shape,
 * how far a shape can move, and which point of an object is nearest. The shape queries share one
 * path: the RID is resolved to a shape, a temporary convex Bullet shape is built from it in the
 * scale of the transform, and that shape is swept or put into a collision object on the stack for
 * the contact test. The filter goes into the result callback, which collects what is found; the
 * methods then turn it into the engine's types. A SpaceLock is held while the space is being
 * asked.
 */
#include "modules/bullet/bullet_direct_space_state.h"
#include "modules/bullet/bullet_physics_server.h"
#include "modules/bullet/ray_cast_bullet.h"
#include "modules/bullet/rigid_body_bullet.h"

#include <BulletCollision/CollisionShapes/btSphereShape.h>
#include <BulletDynamics/Dynamics/btDiscreteDynamicsWorld.h>

// "Inside" a point has a size.
static constexpr btScalar POINT_RADIUS = 0.001f;
// A cast shape is safe so far from what it hits.
static constexpr real_t SAFE_DISTANCE = 0.01f;

// A shape for one query, in the scale of its transform. Null, with a report, when Bullet can't use it so.
static std::unique_ptr<btConvexShape> _build_query_shape(
		const ErrorSite &p_site, const ShapeBullet *p_shape, const Vector3 &p_scale, real_t p_margin) {
	// The scale has to go into the shape here, because callers place it with to_bullet_unscaled
	// and it would otherwise be lost.
	std::unique_ptr<btCollisionShape> shape(p_shape->build_bullet_shape(to_bullet(p_scale), p_margin));
	if (!shape->isConvex()) {
		// The site comes from the caller, so the report points at the query that was given the
		// shape and not at this helper.
		err_print_message(p_site, "The shape is not a convex shape, then is not supported: shape type: " + itos(p_shape->get_type()),
				ERROR_TYPE_ERROR);
		return nullptr;
	}
	// The check above makes the downcast valid. Without release(), both pointers would own the
	// shape and it would be deleted twice.
	return std::unique_ptr<btConvexShape>(static_cast<btConvexShape *>(shape.release()));
}

int BulletPhysicsDirectSpaceState::intersect_point(const Vector3 &p_point, ShapeResult *r_results, int p_result_max,
		const Set<RID> &p_exclude, uint32_t p_collision_mask, bool p_collide_with_bodies, bool p_collide_with_areas) {
	// Without room for a result nothing may be written to r_results, so the test isn't even
	// started.
	if (p_result_max <= 0) {
		return 0;
	}
	FAIL_IF_V(!is_finite(p_point), 0);
	const SpaceLock lock(space);
	// The collision object keeps only a pointer to its shape, so the sphere is declared first and
	// outlives it.
	btSphereShape sphere(POINT_RADIUS);
	btCollisionObject point;
	point.setCollisionShape(&sphere);
	point.setWorldTransform(btTransform(btQuaternion::getIdentity(), to_bullet(p_point)));
	const QueryFilterBullet filter = { p_exclude, p_collision_mask, p_collide_with_bodies, p_collide_with_areas };
	TarvoAllContactResultCallback result(filter, &point, r_results, p_result_max);
	space->test_contacts(&point, result);
	return result.m_count;
}

bool BulletPhysicsDirectSpaceState::intersect_ray(const Vector3 &p_from, const Vector3 &p_to, RayResult &r_result,
		const Set<RID> &p_exclude, uint32_t p_collision_mask, bool p_collide_with_bodies, bool p_collide_with_areas, bool p_pick_ray) {
	FAIL_IF_V(!is_finite(p_from) || !is_finite(p_to), false);
	const btVector3 from = to_bullet(p_from);
	btVector3 to = to_bullet(p_to);
	const btVector3 way = (to - from).absolute();
	// The length is that of the longest axis, not the Euclidean one, which would square large
	// components and could overflow. With a limit of L, a way of (3L, 4L, 0) has length 4L and is
	// cut to (0.75L, L, 0): the direction stays, and the longest component is exactly L.
	if (const btScalar length = way[way.maxAxis()]; length > BULLET_MAX_RAY_LENGTH) {
		to = from + (to / length - from / length) * BULLET_MAX_RAY_LENGTH;
	}
	const QueryFilterBullet filter = { p_exclude, p_collision_mask, p_collide_with_bodies, p_collide_with_areas };
	const SpaceLock lock(space);
	RayCastBullet hit(filter, p_pick_ray, from, to);
	// The broad phase goes by bounding boxes only, so the exact hit has to come from the callback,
	// which holds the object, shape, fraction and normal afterwards.
	space->get_broadphase()->rayTest(from, to, hit);
	if (!hit.object) {
		return false;
	}
	// The fraction counts along the ray that was cast, so this needs the shortened end and not
	// p_to. From 0 to 8 on an axis, a fraction of 0.25 gives 2.
	r_result.position = from_bullet(from.lerp(to, hit.fraction));
	r_result.normal = from_bullet(hit.normal).normalized();
	const CollisionObjectBullet *object = get_collision_object(hit.object);
	// An object without a counterpart in the engine still counts as a hit, but then only position
	// and normal are filled in, and the other fields keep what the caller had in them.
	if (object) {
		r_result.shape = hit.shape;
		r_result.rid = object->get_self();
		r_result.collider_id = object->get_instance_id();
		// An id of 0 means that no instance is attached, so there is nothing to look up.
		r_result.collider = r_result.collider_id ? ObjectDB::get_instance(r_result.collider_id) : nullptr;
	} else {
		PRINT_WARNING("The raycast performed has hit a collision object that is not part of Quenra scene, please check it.");
	}
	return true;
}

int BulletPhysicsDirectSpaceState::intersect_shape(const RID &p_shape, const Transform &p_transform, real_t p_margin,
		ShapeResult *r_results, int p_result_max, const Set<RID> &p_exclude, uint32_t p_collision_mask, bool p_collide_with_bodies,
		bool p_collide_with_areas) {
	if (p_result_max <= 0) {
		return 0;
	}
	const ShapeBullet *shape = space->get_server()->shape_owner.get(p_shape);
	FAIL_IF_V(!shape, 0);
	FAIL_IF_V(!is_finite(p_transform), 0);
	// Locals are destroyed in reverse order: as the lock comes before the shape and the object, it
	// is let go only after both are gone.
	const SpaceLock lock(space);
	const std::unique_ptr<btConvexShape> bt_shape = _build_query_shape(ERROR_SITE, shape, get_bullet_scale(p_transform.basis), p_margin);
	if (!bt_shape) {
		return 0;
	}
	btCollisionObject object;
	object.setCollisionShape(bt_shape.get());
	// The scale is already in the shape; here only position and rotation may follow.
	object.setWorldTransform(to_bullet_unscaled(p_transform));
	const QueryFilterBullet filter = { p_exclude, p_collision_mask, p_collide_with_bodies, p_collide_with_areas };
	TarvoAllContactResultCallback result(filter, &object, r_results, p_result_max);
	space->test_contacts(&object, result);
	return result.m_count;
}

// The return value tells whether the query could be run, not whether something was hit. A failure
// gives false and fractions of 0, a free way gives true and fractions of 1, and a hit gives true
// and the fractions around it. r_rest_info is written on a hit only.
bool BulletPhysicsDirectSpaceState::cast_motion(const RID &p_shape, const Transform &p_transform, const Vector3 &p_motion, real_t p_margin,
		real_t &r_closest_safe, real_t &r_closest_unsafe, const Set<RID> &p_exclude, uint32_t p_collision_mask, bool p_collide_with_bodies,
		bool p_collide_with_areas, ShapeRestInfo *r_rest_info) {
	r_closest_safe = 0;
	r_closest_unsafe = 0;
	const ShapeBullet *shape = space->get_server()->shape_owner.get(p_shape);
	FAIL_IF_V(!shape, false);
	FAIL_IF_V(!is_finite(p_transform) || !is_finite(p_motion), false);
	const SpaceLock lock(space);
	const std::unique_ptr<btConvexShape> bt_shape = _build_query_shape(ERROR_SITE, shape, get_bullet_scale(p_transform.basis), p_margin);
	if (!bt_shape) {
		return false;
	}
	// Set only now, so that the failures above leave both at 0, which means no movement at all.
	r_closest_safe = 1;
	r_closest_unsafe = 1;
	const btTransform from = to_bullet_unscaled(p_transform);
	btTransform to = from;
	to.getOrigin() += to_bullet(p_motion);
	// Measured between the two origins and not by p_motion, so a motion that is lost in rounding
	// far from the world's origin counts as none. It also keeps the division by the motion's
	// length below away from zero.
	if ((to.getOrigin() - from.getOrigin()).length2() < BULLET_NO_LENGTH) {
		return true;
	}
	const QueryFilterBullet filter = { p_exclude, p_collision_mask, p_collide_with_bodies, p_collide_with_areas };
	TarvoClosestConvexResultCallback hit(filter, from.getOrigin(), to.getOrigin());
	// Both transforms have the same basis, so the shape is moved but not turned on its way.
	space->get_dynamics_world()->convexSweepTest(bt_shape.get(), from, to, hit, SpaceBullet::SWEEP_DEPTH);
	if (!hit.hasHit()) {
		return true;
	}
	r_closest_unsafe = hit.m_closestHitFraction;
	// The distance is turned into a part of the motion. With a motion 2 long and a hit at 0.5,
	// this is 0.5 - 0.01 / 2 = 0.495. With one 0.02 long and a hit at 0.3, it would be 0.3 - 0.5,
	// so it is held at 0.
	r_closest_safe = MAX(r_closest_unsafe - SAFE_DISTANCE / p_motion.length(), real_t(0));
	if (r_rest_info) {
		const CollisionObjectBullet *object = get_collision_object(hit.m_hitCollisionObject);
		r_rest_info->linear_velocity = RigidBodyBullet::get_velocity_at(hit.m_hitCollisionObject, hit.m_hitPointWorld);
		r_rest_info->point = from_bullet(hit.m_hitPointWorld);
		r_rest_info->normal = from_bullet(hit.m_hitNormalWorld);
		r_rest_info->rid = object->get_self();
		r_rest_info->collider_id = object->get_instance_id();
		r_rest_info->shape = hit.m_shape_id;
	}
	return true;
}

bool BulletPhysicsDirectSpaceState::collide_shape(const RID &p_shape, const Transform &p_transform, real_t p_margin, Vector3 *r_results,
		int p_result_max, int &r_result_count, const Set<RID> &p_exclude, uint32_t p_collision_mask, bool p_collide_with_bodies,
		bool p_collide_with_areas) {
	if (p_result_max <= 0) {
		return false;
	}
	const ShapeBullet *shape = space->get_server()->shape_owner.get(p_shape);
	FAIL_IF_V(!shape, false);
	FAIL_IF_V(!is_finite(p_transform), false);
	const SpaceLock lock(space);
	const std::unique_ptr<btConvexShape> bt_shape = _build_query_shape(ERROR_SITE, shape, get_bullet_scale(p_transform.basis), p_margin);
	if (!bt_shape) {
		return false;
	}
	btCollisionObject object;
	object.setCollisionShape(bt_shape.get());
	object.setWorldTransform(to_bullet_unscaled(p_transform));
	const QueryFilterBullet filter = { p_exclude, p_collision_mask, p_collide_with_bodies, p_collide_with_areas };
	TarvoContactPairContactResultCallback result(filter, &object, r_results, p_result_max);
	space->test_contacts(&object, result);
	r_result_count = result.m_count;
	// False stands for no contact as well as for a query that couldn't be run.
	return result.m_count > 0;
}

bool BulletPhysicsDirectSpaceState::rest_info(const RID &p_shape, const Transform &p_transform, real_t p_margin, ShapeRestInfo *r_rest_info,
		const Set<RID> &p_exclude, uint32_t p_collision_mask, bool p_collide_with_bodies, bool p_collide_with_areas) {
	const ShapeBullet *shape = space->get_server()->shape_owner.get(p_shape);
	FAIL_IF_V(!shape, false);
	FAIL_IF_V(!is_finite(p_transform), false);
	const SpaceLock lock(space);
	const std::unique_ptr<btConvexShape> bt_shape = _build_query_shape(ERROR_SITE, shape, get_bullet_scale(p_transform.basis), p_margin);
	if (!bt_shape) {
		return false;
	}
	btCollisionObject object;
	object.setCollisionShape(bt_shape.get());
	object.setWorldTransform(to_bullet_unscaled(p_transform));
	const QueryFilterBullet filter = { p_exclude, p_collision_mask, p_collide_with_bodies, p_collide_with_areas };
	TarvoRestInfoContactResultCallback result(filter, &object, r_rest_info);
	space->test_contacts(&object, result);
	// The object doubles as the sign of a contact: while it is null, nothing was touched, and
	// there is no body whose velocity could be asked for.
	if (!result.m_rest_info_collision_object) {
		return false;
	}
	// The velocity is that of the touched object at the contact point, so on a turning body it
	// depends on where the contact is.
	r_rest_info->linear_velocity = RigidBodyBullet::get_velocity_at(result.m_rest_info_collision_object, result.m_rest_info_bt_point);
	r_rest_info->point = from_bullet(result.m_rest_info_bt_point);
	return true;
}

Vector3 BulletPhysicsDirectSpaceState::get_closest_point_to_object_volume(const RID &p_object, const Vector3 &p_point) const {
	const SpaceLock lock(space);
	const RigidCollisionObjectBullet *rigid_object = space->get_server()->get_rigid_collision_object(p_object);
	FAIL_IF_V(!rigid_object, Vector3());
	// Without shapes there is no volume to measure, so the object's own origin is the answer.
	if (rigid_object->get_shape_count() == 0) {
		return rigid_object->get_transform().origin;
	}
	// With a radius of 0 the sphere is the point itself, and the distance to it needs no
	// correction.
	const btSphereShape sphere(0);
	const PlacedShapeBullet point = { &sphere, nullptr, 0, btTransform(btQuaternion::getIdentity(), to_bullet(p_point)) };
	btScalar closest_distance = 1e20f;
	btVector3 closest(0, 0, 0);
	// The nearest of all convex shapes wins; others are passed over. With distances of 3 and then
	// 2, the second replaces the first. At equal distances the one with the higher index stays, as
	// the loop runs downwards and the comparison is strict. If no shape gives a result, the zero
	// vector is returned.
	for (int i = rigid_object->get_shape_count(); i-- > 0;) {
		const PlacedShapeBullet shape = rigid_object->place_shape(i);
		if (!shape.shape->isConvex()) {
			continue;
		}
		// A new collector for each shape, because it remembers its nearest result and m_hasResult
		// would stay set from the shape before.
		btPointCollector found;
		const btScalar distance = space->measure_distance(point, shape, found);
		if (found.m_hasResult && distance < closest_distance) {
			closest_distance = distance;
			closest = found.m_pointInWorld;
		}
	}
	return from_bullet(closest);
}
