// A ray as a Bullet shape: from the origin along z. Bodies stand on it; `TarvoRayWorldAlgorithm` finds what it touches.
#pragma once

#include <BulletCollision/CollisionShapes/btConvexInternalShape.h>

ATTRIBUTE_ALIGNED16(class)
btRayShape : public btConvexInternalShape {
	btScalar m_length;
	bool m_slipsOnSlope = false;
	btVector3 m_shapeAxis{ 0, 0, 1 };
	// From the origin to the far end.
	btTransform m_cacheSupportPoint;
	btScalar m_cacheScaledLength = 0;

	void reloadCache();

public:
	BT_DECLARE_ALIGNED_ALLOCATOR();

	explicit btRayShape(btScalar length);

	// Whether a body on a slope is pushed along the slope's normal instead of straight back along the ray.
	void setSlopeSlipping(bool slips) { m_slipsOnSlope = slips; }
	bool slopeSlipping() const { return m_slipsOnSlope; }
	const btTransform &supportTransform() const { return m_cacheSupportPoint; }
	btScalar scaledLength() const { return m_cacheScaledLength; }

	void getAabb(const btTransform &t, btVector3 &aabbMin, btVector3 &aabbMax) const override;
	void calculateLocalInertia(btScalar mass, btVector3 & inertia) const override;
	const char *getName() const override { return "RayZ"; }
	void setMargin(btScalar margin) override;
	btVector3 localGetSupportingVertex(const btVector3 &vec) const override;
	btVector3 localGetSupportingVertexWithoutMargin(const btVector3 &vec) const override;
	void batchedUnitVectorGetSupportingVertexWithoutMargin(const btVector3 *vectors, btVector3 *supportVerticesOut, int numVectors)
			const override;
	int getNumPreferredPenetrationDirections() const override { return 0; }
	void getPreferredPenetrationDirection(int index, btVector3 &penetrationVector) const override;
};
