// What decides in a Bullet world who meets whom, and how rays push bodies out of what they stand on.
//
// Areas never collide: the space finds out what is in them.
#pragma once

#include <BulletCollision/BroadphaseCollision/btOverlappingPairCache.h>
#include <BulletCollision/CollisionDispatch/btActivatingCollisionAlgorithm.h>
#include <BulletCollision/CollisionDispatch/btCollisionCreateFunc.h>
#include <BulletCollision/CollisionDispatch/btCollisionDispatcher.h>
#include <BulletSoftBody/btSoftBodyRigidBodyCollisionConfiguration.h>
#include <BulletSoftBody/btSoftRigidCollisionAlgorithm.h>

// Contacts of a `btRayShape` with anything else.
class TarvoRayWorldAlgorithm : public btActivatingCollisionAlgorithm {
	btPersistentManifold *m_manifoldPtr;
	bool m_ownManifold = false;
	// The ray is the second object.
	const bool m_isSwapped;

public:
	struct CreateFunc : public btCollisionAlgorithmCreateFunc {
		btCollisionAlgorithm *CreateCollisionAlgorithm(btCollisionAlgorithmConstructionInfo &info,
				const btCollisionObjectWrapper *body0Wrap, const btCollisionObjectWrapper *body1Wrap) override;
	};
	struct SwappedCreateFunc : public btCollisionAlgorithmCreateFunc {
		btCollisionAlgorithm *CreateCollisionAlgorithm(btCollisionAlgorithmConstructionInfo &info,
				const btCollisionObjectWrapper *body0Wrap, const btCollisionObjectWrapper *body1Wrap) override;
	};

	TarvoRayWorldAlgorithm(const btCollisionAlgorithmConstructionInfo &info, const btCollisionObjectWrapper *body0Wrap,
			const btCollisionObjectWrapper *body1Wrap, bool isSwapped);
	~TarvoRayWorldAlgorithm() override;

	void processCollision(const btCollisionObjectWrapper *body0Wrap, const btCollisionObjectWrapper *body1Wrap,
			const btDispatcherInfo &dispatchInfo, btManifoldResult *resultOut) override;
	btScalar calculateTimeOfImpact(btCollisionObject *, btCollisionObject *, const btDispatcherInfo &, btManifoldResult *) override {
		return 1;
	}
	void getAllContactManifolds(btManifoldArray &manifoldArray) override;
};

// Contacts of a soft body with a convex shape. Bullet counts the cells around a shape in 32 bits, so a soft body that is too far from
// the shape's origin touches nothing.
class TarvoSoftRigidAlgorithm : public btSoftRigidCollisionAlgorithm {
public:
	struct CreateFunc : public btCollisionAlgorithmCreateFunc {
		btCollisionAlgorithm *CreateCollisionAlgorithm(btCollisionAlgorithmConstructionInfo &info,
				const btCollisionObjectWrapper *body0Wrap, const btCollisionObjectWrapper *body1Wrap) override;
	};

	using btSoftRigidCollisionAlgorithm::btSoftRigidCollisionAlgorithm;
	void processCollision(const btCollisionObjectWrapper *body0Wrap, const btCollisionObjectWrapper *body1Wrap,
			const btDispatcherInfo &dispatchInfo, btManifoldResult *resultOut) override;
};

// Sends the pairs of a soft body and a convex shape to the algorithm above.
class TarvoSoftRigidCollisionConfiguration : public btSoftBodyRigidBodyCollisionConfiguration {
	TarvoSoftRigidAlgorithm::CreateFunc m_softRigidCF;

public:
	btCollisionAlgorithmCreateFunc *getCollisionAlgorithmCreateFunc(int proxyType0, int proxyType1) override {
		const bool isSoftRigid = (btBroadphaseProxy::isSoftBody(proxyType0) && btBroadphaseProxy::isConvex(proxyType1)) ||
				(btBroadphaseProxy::isSoftBody(proxyType1) && btBroadphaseProxy::isConvex(proxyType0));
		return isSoftRigid ? &m_softRigidCF
						   : btSoftBodyRigidBodyCollisionConfiguration::getCollisionAlgorithmCreateFunc(proxyType0, proxyType1);
	}
};

// Sends the pairs with a ray to the first algorithm. The base is Bullet's own configuration, with soft bodies or without.
template <typename T>
class TarvoRayCollisionConfiguration : public T {
	TarvoRayWorldAlgorithm::CreateFunc m_rayWorldCF;
	TarvoRayWorldAlgorithm::SwappedCreateFunc m_swappedRayWorldCF;

	btCollisionAlgorithmCreateFunc *_find(int proxyType0, int proxyType1) {
		const bool isRay0 = proxyType0 == CUSTOM_CONVEX_SHAPE_TYPE, isRay1 = proxyType1 == CUSTOM_CONVEX_SHAPE_TYPE;
		if (isRay0 && isRay1) {
			return this->m_emptyCreateFunc;
		}
		return isRay0 ? &m_rayWorldCF : isRay1 ? static_cast<btCollisionAlgorithmCreateFunc *>(&m_swappedRayWorldCF) : nullptr;
	}

public:
	btCollisionAlgorithmCreateFunc *getCollisionAlgorithmCreateFunc(int proxyType0, int proxyType1) override {
		btCollisionAlgorithmCreateFunc *found = _find(proxyType0, proxyType1);
		return found ? found : T::getCollisionAlgorithmCreateFunc(proxyType0, proxyType1);
	}
	btCollisionAlgorithmCreateFunc *getClosestPointsAlgorithmCreateFunc(int proxyType0, int proxyType1) override {
		btCollisionAlgorithmCreateFunc *found = _find(proxyType0, proxyType1);
		return found ? found : T::getClosestPointsAlgorithmCreateFunc(proxyType0, proxyType1);
	}
};
using TarvoCollisionConfiguration = TarvoRayCollisionConfiguration<btDefaultCollisionConfiguration>;
using TarvoSoftCollisionConfiguration = TarvoRayCollisionConfiguration<TarvoSoftRigidCollisionConfiguration>;

class TarvoCollisionDispatcher : public btCollisionDispatcher {
public:
	// While a query runs every pair counts: whoever asks has chosen them. Planes else find nothing for what is at rest.
	bool m_isQuery = false;

	// Marks contacts with the side of the next piece of a body's floor. They go when the floor itself still bears the body.
	static constexpr int CONTACT_FLAG_SEAM = 1 << 16;

	explicit TarvoCollisionDispatcher(btCollisionConfiguration *configuration) : btCollisionDispatcher(configuration) {}
	bool needsCollision(const btCollisionObject *body0, const btCollisionObject *body1) override;
	bool needsResponse(const btCollisionObject *body0, const btCollisionObject *body1) override;
	void dispatchAllCollisionPairs(
			btOverlappingPairCache *pairCache, const btDispatcherInfo &dispatchInfo, btDispatcher *dispatcher) override;
};

// By the layers and masks of the objects.
struct TarvoFilterCallback : public btOverlapFilterCallback {
	static bool test_collision_filters(int p_layer_a, int p_mask_a, int p_layer_b, int p_mask_b) {
		return (p_layer_a & p_mask_b) || (p_layer_b & p_mask_a);
	}
	bool needBroadphaseCollision(btBroadphaseProxy *proxy0, btBroadphaseProxy *proxy1) const override;
};
