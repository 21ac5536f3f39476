// A ray through a space, which finds what it enters first.
//
// Boxes, cylinders and hulls are worked out here. To Bullet a ray that begins close to one has touched it already, and passes: within a
// centimetre, or within metres of a wide floor. The others are left to Bullet.
#pragma once

#include "modules/bullet/result_callbacks_bullet.h"

#include <BulletCollision/BroadphaseCollision/btBroadphaseInterface.h>

// Whether the shape is one of those. The fraction and the normal change when the ray enters it before that fraction of its way. What it
// begins in or on, it doesn't enter.
bool cast_ray_on_solid(const btCollisionShape *p_shape, const btTransform &p_transform, const btVector3 &p_from, const btVector3 &p_to,
		btScalar &r_fraction, btVector3 &r_normal);

class RayCastBullet : public btBroadphaseRayCallback {
	// What Bullet finds.
	struct ShapeHit : public btCollisionWorld::ClosestRayResultCallback {
		int triangle = 0;

		using ClosestRayResultCallback::ClosestRayResultCallback;
		btScalar addSingleResult(btCollisionWorld::LocalRayResult &rayResult, bool normalInWorldSpace) override;
	};

	const QueryFilterBullet &filter;
	// Passes through what is not `ray_pickable`.
	const bool is_pick_ray;
	const btTransform from;
	const btTransform to;

	void _cast_on(const PlacedShapeBullet &p_shape, bool p_is_only_one);

public:
	// Of the whole way; 1 when nothing was hit.
	btScalar fraction = 1;
	btVector3 normal{ 0, 0, 0 };
	const btCollisionObject *object = nullptr;
	// Of an object that is just a mesh, the triangle.
	int shape = 0;

	RayCastBullet(const QueryFilterBullet &p_filter, bool p_is_pick_ray, const btVector3 &p_from, const btVector3 &p_to);
	bool process(const btBroadphaseProxy *p_proxy) override;
};
