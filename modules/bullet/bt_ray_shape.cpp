/*
 * Gives Bullet's convex code a line segment along local z, from the origin to a cached end point.
 * `reloadCache` computes that point from length and scale, and the support functions and the
 * bounding box read it.
 */
#include "modules/bullet/bt_ray_shape.h"

#include <LinearMath/btAabbUtil2.h>

btRayShape::btRayShape(btScalar length) : m_length(length) {
	m_shapeType = CUSTOM_CONVEX_SHAPE_TYPE;
	reloadCache();
}

void btRayShape::reloadCache() {
	// A length of 3 at a z scale of 2 gives 6.
	m_cacheScaledLength = m_length * m_localScaling[2];
	m_cacheSupportPoint.setIdentity();
	m_cacheSupportPoint.setOrigin(m_shapeAxis * m_cacheScaledLength);
}

void btRayShape::setMargin(btScalar margin) {
	btConvexInternalShape::setMargin(margin);
	reloadCache();
}

btVector3 btRayShape::localGetSupportingVertex(const btVector3 &vec) const {
	return localGetSupportingVertexWithoutMargin(vec) + m_shapeAxis * m_collisionMargin;
}

btVector3 btRayShape::localGetSupportingVertexWithoutMargin(const btVector3 &vec) const {
	// The farthest point of a segment is one of its ends, so the sign of z decides; the vector's
	// length doesn't matter.
	return vec.z() > 0 ? m_cacheSupportPoint.getOrigin() : btVector3(0, 0, 0);
}

void btRayShape::batchedUnitVectorGetSupportingVertexWithoutMargin(
		const btVector3 *vectors, btVector3 *supportVerticesOut, int numVectors) const {
	for (int i = 0; i < numVectors; ++i) {
		supportVerticesOut[i] = localGetSupportingVertexWithoutMargin(vectors[i]);
	}
}

void btRayShape::getAabb(const btTransform &t, btVector3 &aabbMin, btVector3 &aabbMax) const {
	btVector3 near(0, 0, 0), far = m_cacheSupportPoint.getOrigin();
	// Sorts the ends: with the end at z = -2, the box runs from -2 to 0.
	near.setMin(far);
	far.setMax(btVector3(0, 0, 0));
	btTransformAabb(near, far, m_collisionMargin, t, aabbMin, aabbMax);
}

void btRayShape::calculateLocalInertia(btScalar, btVector3 &inertia) const { inertia.setZero(); }

void btRayShape::getPreferredPenetrationDirection(int, btVector3 &penetrationVector) const { penetrationVector.setZero(); }
