/*
 * Decides which objects Bullet's queries test, and turns the hits into the engine's results.
 * Bullet first asks needsCollision about an object's broadphase proxy, and for what passes it
 * calls addSingleResult with the hits, which the callback stores, replaces or drops. Bullet may
 * hand over a pair in either order, so the contact callbacks compare the first object with
 * m_self_object and swap indexes, points and normals to suit. The last class works on a manifold
 * result instead and keeps the deepest point of one pair.
 */
#include "modules/bullet/result_callbacks_bullet.h"

#include "modules/bullet/collision_configuration_bullet.h"
#include "modules/bullet/soft_body_bullet.h"
#include "modules/bullet/space_bullet.h"

#include <BulletCollision/CollisionShapes/btBoxShape.h>
#include <BulletCollision/CollisionShapes/btCompoundShape.h>

static CollisionObjectBullet *_get_object(const btBroadphaseProxy *p_proxy) {
	return get_collision_object(static_cast<const btCollisionObject *>(p_proxy->m_clientObject));
}

// The mask is tested against the object's group only, its own mask plays no part: a mask of 0b0110
// finds group 0b0100 but not 0b0001.
bool QueryFilterBullet::accepts(const btBroadphaseProxy *p_proxy) const {
	if (!(uint32_t(p_proxy->m_collisionFilterGroup) & collision_mask)) {
		return false;
	}
	const CollisionObjectBullet *object = _get_object(p_proxy);
	const bool is_wanted = object->get_type() == CollisionObjectBullet::TYPE_AREA ? collide_with_areas : collide_with_bodies;
	return is_wanted && !exclude.has(object->get_self());
}

btScalar TarvoAllContactResultCallback::addSingleResult(
		btManifoldPoint &cp, const btCollisionObjectWrapper *colObj0Wrap, int, int, const btCollisionObjectWrapper *colObj1Wrap, int, int) {
	// A positive distance is a gap, not a touch. The room is checked here too, since one object
	// can give several contacts after needsCollision has let it through.
	if (m_count < m_result_max && cp.getDistance() <= 0) {
		// True when the found object comes first, which is the opposite of is_query_first further
		// down.
		const bool is_first = colObj0Wrap->getCollisionObject() != m_self_object;
		const CollisionObjectBullet *object = get_collision_object((is_first ? colObj0Wrap : colObj1Wrap)->getCollisionObject());
		PhysicsDirectSpaceState::ShapeResult &result = m_results[m_count++];
		result.shape = is_first ? cp.m_index0 : cp.m_index1;
		result.collider_id = object->get_instance_id();
		result.collider = result.collider_id ? ObjectDB::get_instance(result.collider_id) : nullptr;
		result.rid = object->get_self();
	}
	return cp.getDistance();
}

btScalar TarvoContactPairContactResultCallback::addSingleResult(
		btManifoldPoint &cp, const btCollisionObjectWrapper *colObj0Wrap, int, int, const btCollisionObjectWrapper *, int, int) {
	if (m_count < m_result_max) {
		const bool is_query_first = colObj0Wrap->getCollisionObject() == m_self_object;
		// A pair takes two slots: the one with index 3 goes to slots 6 and 7.
		m_results[m_count * 2] = from_bullet(is_query_first ? cp.m_localPointA : cp.m_localPointB);
		m_results[m_count * 2 + 1] = from_bullet(is_query_first ? cp.m_localPointB : cp.m_localPointA);
		++m_count;
	}
	return 1;
}

btScalar TarvoRestInfoContactResultCallback::addSingleResult(
		btManifoldPoint &cp, const btCollisionObjectWrapper *colObj0Wrap, int, int, const btCollisionObjectWrapper *colObj1Wrap, int, int) {
	// Each kept contact raises the bar: after -0.02 one at -0.01 is dropped and one at -0.03
	// replaces it. Of equal depths the last stays.
	if (cp.getDistance() <= m_min_distance) {
		m_min_distance = cp.getDistance();
		const bool is_query_first = colObj0Wrap->getCollisionObject() == m_self_object;
		m_rest_info_collision_object = (is_query_first ? colObj1Wrap : colObj0Wrap)->getCollisionObject();
		m_rest_info_bt_point = is_query_first ? cp.getPositionWorldOnB() : cp.getPositionWorldOnA();
		const CollisionObjectBullet *object = get_collision_object(m_rest_info_collision_object);
		m_result->shape = is_query_first ? cp.m_index1 : cp.m_index0;
		// Bullet's normal points from B to A. Turned round when the query is B, it points towards
		// the query's object in both cases.
		m_result->normal = from_bullet(is_query_first ? cp.m_normalWorldOnB : -cp.m_normalWorldOnB);
		m_result->collider_id = object->get_instance_id();
		m_result->rid = object->get_self();
	}
	return 1;
}

btScalar TarvoClosestConvexResultCallback::addSingleResult(btCollisionWorld::LocalConvexResult &convexResult, bool normalInWorldSpace) {
	// Bullet reports no hit farther than the closest so far, so the latest id belongs to the hit
	// that the base class keeps. Without shape info it is 0.
	m_shape_id = convexResult.m_localShapeInfo ? convexResult.m_localShapeInfo->m_triangleIndex : 0;
	return btCollisionWorld::ClosestConvexResultCallback::addSingleResult(convexResult, normalInWorldSpace);
}

bool TarvoKinClosestConvexResultCallback::needsCollision(btBroadphaseProxy *proxy0) const {
	const CollisionObjectBullet *object = _get_object(proxy0);
	return object != m_self_object && object->get_type() != CollisionObjectBullet::TYPE_AREA &&
			TarvoFilterCallback::test_collision_filters(
					m_collisionFilterGroup, m_collisionFilterMask, proxy0->m_collisionFilterGroup, proxy0->m_collisionFilterMask) &&
			(!m_infinite_inertia || object->get_bt_collision_object()->isStaticOrKinematicObject()) && !m_self_object->ignores(object);
}

btScalar TarvoKinClosestConvexResultCallback::addSingleResult(btCollisionWorld::LocalConvexResult &convexResult, bool normalInWorldSpace) {
	// Who is as tall as a doorway touches floor and ceiling, and his way along them may lead into one by a rounding error.
	constexpr btScalar MIN_DOT = 0.001f;
	const btVector3 motion = m_convexToWorld - m_convexFromWorld;
	const btVector3 normal = normalInWorldSpace
			? convexResult.m_hitNormalLocal
			: convexResult.m_hitCollisionObject->getWorldTransform().getBasis() * convexResult.m_hitNormalLocal;
	// A fraction of 0 means touching from the start. On a floor with normal (0, 1, 0) the motion
	// (1, 0, 0) gives 0, more than -0.001, and the hit is dropped. The motion (0, -1, 0) gives -1
	// and is stopped.
	if (convexResult.m_hitFraction == 0 && normal.dot(motion) > -MIN_DOT * motion.length()) {
		return m_closestHitFraction;
	}
	return btCollisionWorld::ClosestConvexResultCallback::addSingleResult(convexResult, normalInWorldSpace);
}

void TarvoDeepPenetrationContactResultCallback::addContactPoint(
		const btVector3 &normalOnBInWorld, const btVector3 &pointInWorldOnB, btScalar depth) {
	// Written as a negation so that a depth that is not a number is dropped as well.
	if (!(depth < m_penetration_distance)) {
		return;
	}
	m_penetration_distance = depth;
	// The manifold may hold the pair in the other order than the constructor got it.
	const bool is_swapped = m_manifoldPtr->getBody0() != m_body0Wrap->getCollisionObject();
	m_other_compound_shape_index = is_swapped ? m_index0 : m_index1;
	m_pointNormalWorld = is_swapped ? -normalOnBInWorld : normalOnBInWorld;
	// The way from B's point to A's is the normal times the depth: from y = 1 with normal (0, 1,
	// 0) and depth -0.1 it leads to y = 0.9.
	m_pointWorld = is_swapped ? pointInWorldOnB + normalOnBInWorld * depth : pointInWorldOnB;
}
