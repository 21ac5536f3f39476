// What Bullet's queries call for each object and each hit: who counts, and what is kept of it.
#pragma once

#include "core/containers/set.h"
#include "modules/bullet/collision_object_bullet.h"
#include "servers/physics_3d/physics_server.h"

#include <BulletCollision/CollisionDispatch/btCollisionWorld.h>
#include <BulletCollision/CollisionDispatch/btManifoldResult.h>

class RigidBodyBullet;

// What a query of a space looks for.
struct QueryFilterBullet {
	// Only a reference, as is m_filter in the callbacks, so the caller's set and filter must
	// outlive the query.
	const Set<RID> &exclude;
	// Matched against the group bits of an object. 0 finds nothing.
	uint32_t collision_mask;
	bool collide_with_bodies;
	bool collide_with_areas;

	bool accepts(const btBroadphaseProxy *p_proxy) const;
};

// Contacts of a temporary object with what is in the world.
struct ContactResultCallbackBullet : public btCollisionWorld::ContactResultCallback {
	const QueryFilterBullet &m_filter;
	// Tells which side of a contact is the query's own.
	const btCollisionObject *m_self_object;

	ContactResultCallbackBullet(const QueryFilterBullet &p_filter, const btCollisionObject *p_self_object) :
			m_filter(p_filter), m_self_object(p_self_object) {}
	// Takes the place of Bullet's own test, so the group and mask of the base class have no effect
	// in these queries.
	bool needsCollision(btBroadphaseProxy *proxy0) const override { return m_filter.accepts(proxy0); }
};

// Lists what the query's object touches, one entry for each contact, so the same shape may turn up
// more than once.
struct TarvoAllContactResultCallback : public ContactResultCallbackBullet {
	// Belongs to the caller and needs room for m_result_max entries.
	PhysicsDirectSpaceState::ShapeResult *const m_results;
	const int m_result_max;
	// Only this many entries at the start of m_results are written.
	int m_count = 0;

	TarvoAllContactResultCallback(const QueryFilterBullet &p_filter, const btCollisionObject *p_self_object,
			PhysicsDirectSpaceState::ShapeResult *p_results, int p_result_max) :
			ContactResultCallbackBullet(p_filter, p_self_object),
			m_results(p_results), m_result_max(p_result_max) {}
	// When the array is full, further objects are turned away before their shapes are tested.
	bool needsCollision(btBroadphaseProxy *proxy0) const override {
		return m_count < m_result_max && ContactResultCallbackBullet::needsCollision(proxy0);
	}
	btScalar addSingleResult(btManifoldPoint &cp, const btCollisionObjectWrapper *colObj0Wrap, int partId0, int index0,
			const btCollisionObjectWrapper *colObj1Wrap, int partId1, int index1) override;
};

// Pairs of points, each in its own object's space: first the query's.
struct TarvoContactPairContactResultCallback : public ContactResultCallbackBullet {
	// Belongs to the caller and needs room for twice m_result_max vectors, as a pair takes two.
	Vector3 *const m_results;
	const int m_result_max;
	// Counts pairs, not vectors: 3 means that six vectors are filled.
	int m_count = 0;

	TarvoContactPairContactResultCallback(
			const QueryFilterBullet &p_filter, const btCollisionObject *p_self_object, Vector3 *p_results, int p_result_max) :
			ContactResultCallbackBullet(p_filter, p_self_object),
			m_results(p_results), m_result_max(p_result_max) {}
	bool needsCollision(btBroadphaseProxy *proxy0) const override {
		return m_count < m_result_max && ContactResultCallbackBullet::needsCollision(proxy0);
	}
	btScalar addSingleResult(btManifoldPoint &cp, const btCollisionObjectWrapper *colObj0Wrap, int partId0, int index0,
			const btCollisionObjectWrapper *colObj1Wrap, int partId1, int index1) override;
};

// The deepest contact.
struct TarvoRestInfoContactResultCallback : public ContactResultCallbackBullet {
	// Belongs to the caller and stays as it was when no contact counts.
	PhysicsDirectSpaceState::ShapeRestInfo *const m_result;
	// Starts at 0, so a contact with a gap doesn't count. Later it is the distance of the kept
	// contact, negative where the objects overlap.
	btScalar m_min_distance = 0;
	// Null while there is none.
	const btCollisionObject *m_rest_info_collision_object = nullptr;
	// In world space, on the found object's surface. It means something only when
	// m_rest_info_collision_object is set.
	btVector3 m_rest_info_bt_point{ 0, 0, 0 };

	TarvoRestInfoContactResultCallback(
			const QueryFilterBullet &p_filter, const btCollisionObject *p_self_object, PhysicsDirectSpaceState::ShapeRestInfo *p_result) :
			ContactResultCallbackBullet(p_filter, p_self_object),
			m_result(p_result) {}
	btScalar addSingleResult(btManifoldPoint &cp, const btCollisionObjectWrapper *colObj0Wrap, int partId0, int index0,
			const btCollisionObjectWrapper *colObj1Wrap, int partId1, int index1) override;
};

// Finds the first hit of a shape that is swept from one place to another. The base class keeps the
// fraction, point and normal, and this adds the shape's id.
struct TarvoClosestConvexResultCallback : public btCollisionWorld::ClosestConvexResultCallback {
	const QueryFilterBullet &m_filter;
	// Also 0 when nothing was hit, so ask hasHit() before using it.
	int m_shape_id = 0;

	TarvoClosestConvexResultCallback(const QueryFilterBullet &p_filter, const btVector3 &p_from, const btVector3 &p_to) :
			btCollisionWorld::ClosestConvexResultCallback(p_from, p_to), m_filter(p_filter) {}
	bool needsCollision(btBroadphaseProxy *proxy0) const override { return m_filter.accepts(proxy0); }
	btScalar addSingleResult(btCollisionWorld::LocalConvexResult &convexResult, bool normalInWorldSpace) override;
};

// What stops a moving body.
struct TarvoKinClosestConvexResultCallback : public btCollisionWorld::ClosestConvexResultCallback {
	const CollisionObjectBullet *const m_self_object;
	// With infinite inertia a body isn't stopped by anything that can be pushed.
	const bool m_infinite_inertia;

	// The base class starts with Bullet's default group and a mask of all groups. The body's own
	// have to be set after construction to count in needsCollision.
	TarvoKinClosestConvexResultCallback(
			const btVector3 &p_from, const btVector3 &p_to, const CollisionObjectBullet *p_self_object, bool p_infinite_inertia) :
			btCollisionWorld::ClosestConvexResultCallback(p_from, p_to),
			m_self_object(p_self_object), m_infinite_inertia(p_infinite_inertia) {}
	bool needsCollision(btBroadphaseProxy *proxy0) const override;
	// Drops hits at the very start that don't oppose the motion, and leaves the others to the base
	// class.
	btScalar addSingleResult(btCollisionWorld::LocalConvexResult &convexResult, bool normalInWorldSpace) override;
};

// The deepest point of one pair of shapes, seen from the first.
struct TarvoDeepPenetrationContactResultCallback : public btManifoldResult {
	// On the second object.
	btVector3 m_pointNormalWorld{ 0, 0, 0 };
	// In world space. Moving the first object along the normal by the overlap parts the two here:
	// a distance of -0.1 asks for 0.1.
	btVector3 m_pointWorld{ 0, 0, 0 };
	// Negative for an overlap, and 0 while there is none.
	btScalar m_penetration_distance = 0;
	int m_other_compound_shape_index = 0;

	TarvoDeepPenetrationContactResultCallback(const btCollisionObjectWrapper *body0Wrap, const btCollisionObjectWrapper *body1Wrap) :
			btManifoldResult(body0Wrap, body1Wrap) {}
	// A mere touch at a distance of 0 is no hit.
	bool hasHit() const { return m_penetration_distance < 0; }
	// Doesn't call the base class, so no point enters the manifold. It reads m_manifoldPtr, which
	// must be set before the first point comes.
	void addContactPoint(const btVector3 &normalOnBInWorld, const btVector3 &pointInWorldOnB, btScalar depth) override;
};
