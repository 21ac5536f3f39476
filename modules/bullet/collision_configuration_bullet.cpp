/*
 * Decides which Bullet objects meet and reworks their contacts before the solver sees them. The
 * filter callback drops pairs in the broadphase, the dispatcher drops more by area and exception,
 * and the algorithms for rays and soft bodies then fill the manifolds. After that,
 * dispatchAllCollisionPairs goes through the contacts twice: first it tells moving bodies what
 * bears them, then it removes contacts with the seams between pieces of floor. The second pass
 * depends on what the bodies were told in the first. The dispatcher's m_isQuery changes both the
 * choice of pairs and the depth of ray contacts.
 */
#include "modules/bullet/collision_configuration_bullet.h"

#include "modules/bullet/bt_ray_shape.h"
#include "modules/bullet/ray_cast_bullet.h"
#include "modules/bullet/rigid_body_bullet.h"
#include "modules/bullet/space_bullet.h"
#include "servers/physics_common/floor_seams.h"

#include <BulletCollision/CollisionDispatch/btCollisionWorld.h>
#include <BulletCollision/CollisionShapes/btCompoundShape.h>
#include <BulletCollision/CollisionShapes/btScaledBvhTriangleMeshShape.h>
#include <BulletCollision/CollisionShapes/btSphereShape.h>
#include <BulletSoftBody/btSoftBody.h>
#include <algorithm>

// A ray that just touches stands, and isn't pushed. Bodies that scripts move ask for the exact depth: they would sink in and stand by
// turns.
static constexpr btScalar RAY_TOLERANCE = 0.01f;

// The memory comes from the dispatcher, hence the placement new: the algorithm must be destroyed
// by hand and its memory given back there, not deleted.
btCollisionAlgorithm *TarvoRayWorldAlgorithm::CreateFunc::CreateCollisionAlgorithm(
		btCollisionAlgorithmConstructionInfo &info, const btCollisionObjectWrapper *body0Wrap, const btCollisionObjectWrapper *body1Wrap) {
	void *memory = info.m_dispatcher1->allocateCollisionAlgorithm(sizeof(TarvoRayWorldAlgorithm));
	return new (memory) TarvoRayWorldAlgorithm(info, body0Wrap, body1Wrap, false);
}

btCollisionAlgorithm *TarvoRayWorldAlgorithm::SwappedCreateFunc::CreateCollisionAlgorithm(
		btCollisionAlgorithmConstructionInfo &info, const btCollisionObjectWrapper *body0Wrap, const btCollisionObjectWrapper *body1Wrap) {
	void *memory = info.m_dispatcher1->allocateCollisionAlgorithm(sizeof(TarvoRayWorldAlgorithm));
	return new (memory) TarvoRayWorldAlgorithm(info, body0Wrap, body1Wrap, true);
}

// The manifold handed in may be null. Then processCollision gets one on first use and this object
// owns it.
TarvoRayWorldAlgorithm::TarvoRayWorldAlgorithm(const btCollisionAlgorithmConstructionInfo &info, const btCollisionObjectWrapper *body0Wrap,
		const btCollisionObjectWrapper *body1Wrap, bool isSwapped) :
		btActivatingCollisionAlgorithm(info, body0Wrap, body1Wrap),
		m_manifoldPtr(info.m_manifold), m_isSwapped(isSwapped) {}

TarvoRayWorldAlgorithm::~TarvoRayWorldAlgorithm() {
	// A manifold that was handed in belongs to whoever made it.
	if (m_ownManifold) {
		m_dispatcher->releaseManifold(m_manifoldPtr);
	}
}

// Casts the ray from its origin to its tip and leaves at most one contact, at the place of the
// hit.
void TarvoRayWorldAlgorithm::processCollision(const btCollisionObjectWrapper *body0Wrap, const btCollisionObjectWrapper *body1Wrap,
		const btDispatcherInfo &, btManifoldResult *resultOut) {
	const btCollisionObjectWrapper *ray = m_isSwapped ? body1Wrap : body0Wrap;
	const btCollisionObjectWrapper *other = m_isSwapped ? body0Wrap : body1Wrap;
	if (!m_manifoldPtr) {
		// The ray goes first whatever the order of the pair, because the normal given below is the
		// one on the other body, pointing towards the ray.
		m_manifoldPtr = m_dispatcher->getNewManifold(ray->getCollisionObject(), other->getCollisionObject());
		m_ownManifold = true;
	}
	// Old contacts go before the cast, so a ray that has lost its floor keeps none when the method
	// returns early.
	m_manifoldPtr->clearManifold();
	resultOut->setPersistentManifold(m_manifoldPtr);

	const btRayShape *shape = static_cast<const btRayShape *>(ray->getCollisionShape());
	const btTransform from = ray->getWorldTransform();
	const btTransform to = from * shape->supportTransform();
	btScalar fraction = 1;
	btVector3 hit_normal;
	// Bullet's own ray test steps in when cast_ray_on_solid returns false.
	if (!cast_ray_on_solid(
				other->getCollisionShape(), other->getWorldTransform(), from.getOrigin(), to.getOrigin(), fraction, hit_normal)) {
		btCollisionWorld::ClosestRayResultCallback hit(from.getOrigin(), to.getOrigin());
		btCollisionWorld::rayTestSingleInternal(from, to, other, hit);
		fraction = hit.m_closestHitFraction;
		hit_normal = hit.m_hitNormalWorld;
	}
	// A fraction still at 1 means that nothing was hit, and hit_normal must not be used then.
	if (fraction >= 1) {
		return;
	}
	// The depth is negative, the length of ray beyond the surface: a ray of length 2 hit at 0.75
	// gives 2 * (0.75 - 1) = -0.5.
	btScalar depth = shape->scaledLength() * (fraction - 1);
	// With length 1 and a hit at 0.995 the depth is -0.005, which becomes 0 in a step but is kept
	// in a query. The cast requires that this algorithm runs under a TarvoCollisionDispatcher.
	if (depth > -RAY_TOLERANCE && !static_cast<TarvoCollisionDispatcher *>(m_dispatcher)->m_isQuery) {
		depth = 0;
	}
	// The body is pushed back along the ray, so it doesn't slide down slopes, unless the shape
	// asks for slipping. A ray of no length has no direction to normalize, so it takes the surface
	// normal as well.
	const btVector3 back = from.getOrigin() - to.getOrigin();
	const btVector3 normal = shape->slopeSlipping() || back.fuzzyZero() ? hit_normal : back.normalized();
	resultOut->addContactPoint(normal, from.getOrigin().lerp(to.getOrigin(), fraction), depth);
}

void TarvoRayWorldAlgorithm::getAllContactManifolds(btManifoldArray &manifoldArray) {
	// A borrowed manifold is left to its owner to report, or it would be listed twice.
	if (m_ownManifold) {
		manifoldArray.push_back(m_manifoldPtr);
	}
}

btCollisionAlgorithm *TarvoSoftRigidAlgorithm::CreateFunc::CreateCollisionAlgorithm(
		btCollisionAlgorithmConstructionInfo &info, const btCollisionObjectWrapper *body0Wrap, const btCollisionObjectWrapper *body1Wrap) {
	void *memory = info.m_dispatcher1->allocateCollisionAlgorithm(sizeof(TarvoSoftRigidAlgorithm));
	// One create function serves both orders of the pair, so the shapes tell which one is soft.
	const bool isSwapped = body1Wrap->getCollisionShape()->isSoftBody();
	return new (memory) TarvoSoftRigidAlgorithm(nullptr, info, body0Wrap, body1Wrap, isSwapped);
}

void TarvoSoftRigidAlgorithm::processCollision(const btCollisionObjectWrapper *body0Wrap, const btCollisionObjectWrapper *body1Wrap,
		const btDispatcherInfo &dispatchInfo, btManifoldResult *resultOut) {
	constexpr btScalar MAX_DISTANCE = 1e9f;
	const bool isSwapped = body1Wrap->getCollisionShape()->isSoftBody();
	const btCollisionObjectWrapper *soft = isSwapped ? body1Wrap : body0Wrap, *other = isSwapped ? body0Wrap : body1Wrap;
	btVector3 min, max;
	static_cast<const btSoftBody *>(soft->getCollisionObject())->getAabb(min, max);
	// The middle of the soft body's box, seen from the other shape. Signs are dropped, since only
	// the distance along each axis counts.
	const btVector3 place = other->getWorldTransform().invXform((min + max) * 0.5f).absolute();
	// Half the diagonal is the radius of a ball around the box, so the bound holds however the
	// shape is turned. A box with a diagonal of 10 whose middle is 100 away along the farthest
	// axis reaches 105 at most.
	if (place[place.maxAxis()] + (max - min).length() * 0.5f < MAX_DISTANCE) {
		btSoftRigidCollisionAlgorithm::processCollision(body0Wrap, body1Wrap, dispatchInfo, resultOut);
	}
}

static bool _is_area(const btCollisionObject *p_object) { return p_object->getUserIndex() == CollisionObjectBullet::TYPE_AREA; }

bool TarvoCollisionDispatcher::needsCollision(const btCollisionObject *body0, const btCollisionObject *body1) {
	// This comes before the test for areas, so a query can find them too.
	if (m_isQuery) {
		return true;
	}
	if (_is_area(body0) || _is_area(body1) || !btCollisionDispatcher::needsCollision(body0, body1)) {
		return false;
	}
	// Objects without one of ours behind them have no exceptions and so collide.
	const CollisionObjectBullet *object0 = get_collision_object(body0), *object1 = get_collision_object(body1);
	return !object0 || !object1 || !object0->ignores(object1);
}

// Areas get no response even in a query, where needsCollision lets them through.
bool TarvoCollisionDispatcher::needsResponse(const btCollisionObject *body0, const btCollisionObject *body1) {
	return !_is_area(body0) && !_is_area(body1) && btCollisionDispatcher::needsResponse(body0, body1);
}

// The one of two bodies that moves, when the other doesn't.
static RigidBodyBullet *_get_borne_body(const btPersistentManifold *p_manifold) {
	const btCollisionObject *a = p_manifold->getBody0(), *b = p_manifold->getBody1();
	// After the swap, a is the moving body if just one of them moves. Two moving bodies fail the
	// test of b and two resting ones the test of a, so both cases give null.
	if (a->isStaticOrKinematicObject()) {
		SWAP(a, b);
	}
	const bool is_borne = a->getUserIndex() == CollisionObjectBullet::TYPE_RIGID_BODY && !a->isStaticOrKinematicObject() &&
			b->isStaticOrKinematicObject();
	return is_borne ? static_cast<RigidBodyBullet *>(get_collision_object(a)) : nullptr;
}

// Of a mesh as `ConcavePolygonShapeBullet` builds it. Contacts that don't know their triangle have a negative number.
static bool _is_triangle_on_floor(const RigidBodyBullet *p_body, const btScaledBvhTriangleMeshShape *p_mesh, const btTransform &p_transform,
		int p_part, int p_index) {
	if (p_part != 0 || p_index < 0) {
		return false;
	}
	const unsigned char *corners, *indices;
	int corner_count, corner_stride, index_stride, triangle_count;
	PHY_ScalarType corner_type, index_type;
	p_mesh->getChildShape()->getMeshInterface()->getLockedReadOnlyVertexIndexBase(
			&corners, corner_count, corner_type, corner_stride, &indices, index_stride, triangle_count, index_type, p_part);
	if (p_index >= triangle_count) {
		return false;
	}
	// Strides are in bytes: at 12 bytes a triangle, number 5 begins at byte 60. The casts rely on
	// the mesh storing its indices as int and its corners as btVector3.
	const int *triangle = reinterpret_cast<const int *>(indices + p_index * index_stride);
	// All three corners must lie on the floor. A wall that rises from it has two there at most.
	return std::all_of(triangle, triangle + 3, [&](int p_corner) {
		// The child mesh holds unscaled corners, so the scaling comes before the transform.
		const btVector3 &corner = *reinterpret_cast<const btVector3 *>(corners + p_corner * corner_stride);
		return p_body->is_on_floor(p_transform * (corner * p_mesh->getLocalScaling()));
	});
}

// A body that falls on a floor is so deep in it at first that the shortest way out of the next piece may lead aside.
static bool _is_seam_of_arrival(const RigidBodyBullet *p_body, const btPersistentManifold *p_manifold, const btManifoldPoint &p_point) {
	// Bullet's normal points from the second body to the first, so it is turned round below when
	// the body is second. The part and index are likewise taken from the side of the piece.
	const bool is_first = p_manifold->getBody0() == p_body->get_bt_collision_object();
	const btVector3 &up = p_body->get_support_normal();
	// Who is deep in it needs everything that may still hold him.
	if (is_same_surface(up, is_first ? p_point.m_normalWorldOnB : -p_point.m_normalWorldOnB) || p_body->is_deep_in_floor()) {
		return false;
	}
	const btCollisionObject *piece = is_first ? p_manifold->getBody1() : p_manifold->getBody0();
	const btCollisionShape *shape = piece->getCollisionShape();
	btTransform transform = piece->getWorldTransform();
	const int part = is_first ? p_point.m_partId1 : p_point.m_partId0, index = is_first ? p_point.m_index1 : p_point.m_index0;
	if (shape->getShapeType() == SCALED_TRIANGLE_MESH_SHAPE_PROXYTYPE) {
		return _is_triangle_on_floor(p_body, static_cast<const btScaledBvhTriangleMeshShape *>(shape), transform, part, index);
	}
	if (shape->isCompound()) {
		const btCompoundShape *compound = static_cast<const btCompoundShape *>(shape);
		// A triangle tells its own number in place of its shape's.
		if (part != -1 || index < 0 || index >= compound->getNumChildShapes()) {
			return false;
		}
		// From here on the child stands for the piece, with its place in the compound applied
		// after that of the whole.
		shape = compound->getChildShape(index);
		transform *= compound->getChildTransform(index);
	}
	// Multiplying up by the basis from the left turns it into the shape's own space, where the
	// farthest point that way is its top. A box level with the floor has its top on it and is a
	// seam; one that stands higher is an obstacle, and its contact stays.
	return shape->isConvex() &&
			p_body->is_on_floor(transform * static_cast<const btConvexShape *>(shape)->localGetSupportingVertex(up * transform.getBasis()));
}

// What is foreseen takes the other body to stand still, but it may drive ahead.
static bool _is_met_in_step(const btPersistentManifold *p_manifold, const btManifoldPoint &p_point, btScalar p_step) {
	// The first body has to be a rigid body. The second may be something else, which is then taken
	// to stand still.
	const btRigidBody *body = btRigidBody::upcast(p_manifold->getBody0()), *other = btRigidBody::upcast(p_manifold->getBody1());
	btVector3 velocity = body->getLinearVelocity();
	if (other) {
		// The speed at the point of contact includes the other body's spin.
		velocity -= other->getVelocityInLocalPoint(p_point.getPositionWorldOnB() - other->getCenterOfMassPosition());
	}
	// The normal points at the first body, so the negated product is the speed of approach. At 30
	// units a second and a step of 1/60 the gap closes by 0.5: a contact 0.4 away is met, one 0.6
	// away isn't.
	return -velocity.dot(p_point.m_normalWorldOnB) * p_step >= p_point.getDistance();
}

// Bullet foresees what quick bodies will meet, and has it slow them down and rub at their middle: now and then, balls would stop dead as
// they land, and not bounce. What they really meet rubs soon enough, and balls bounce at once.
static void _ease_foreseen_contact(const btPersistentManifold *p_manifold, btManifoldPoint &r_point, btScalar p_step) {
	// Bullet places a foreseen contact at the body's own middle, so its local point is exactly
	// zero, and it is new in this step. Other contacts are left alone.
	if (r_point.getLifeTime() > 0 || !r_point.m_localPointA.isZero()) {
		return;
	}
	const btCollisionShape *shape = p_manifold->getBody0()->getCollisionShape();
	const btScalar bounce = gCalculateCombinedRestitutionCallback(p_manifold->getBody0(), p_manifold->getBody1());
	if (bounce > 0 && shape->getShapeType() == SPHERE_SHAPE_PROXYTYPE && _is_met_in_step(p_manifold, r_point, p_step)) {
		r_point.m_combinedRestitution = bounce;
		// At distance 0 the solver takes the ball to be touching already, so it bounces in this
		// step.
		r_point.setDistance(0);
		// Moves the point from the ball's middle to its surface: with radius 0.5, a normal
		// straight up and the middle at height 2, it ends at 1.5.
		r_point.m_positionWorldOnA -= r_point.m_normalWorldOnB * static_cast<const btSphereShape *>(shape)->getRadius();
	} else {
		r_point.m_combinedFriction = 0;
	}
}

void TarvoCollisionDispatcher::dispatchAllCollisionPairs(
		btOverlappingPairCache *pairCache, const btDispatcherInfo &dispatchInfo, btDispatcher *dispatcher) {
	btCollisionDispatcher::dispatchAllCollisionPairs(pairCache, dispatchInfo, dispatcher);

	// The count serves both loops. They remove contacts but no manifolds, so the numbering holds.
	const int count = getNumManifolds();
	bool has_seams = false;
	for (int i = 0; i < count; ++i) {
		btPersistentManifold *manifold = getManifoldByIndexInternal(i);
		if (manifold->getNumContacts() == 0) {
			continue;
		}
		// Looking at the first contact is enough, as Bullet gives a foreseen one a manifold to
		// itself. This must come before the notes below, which pass on the distance it may change.
		_ease_foreseen_contact(manifold, manifold->getContactPoint(0), dispatchInfo.m_timeStep);
		RigidBodyBullet *body = _get_borne_body(manifold);
		for (int j = 0; body && j < manifold->getNumContacts(); ++j) {
			const btManifoldPoint &point = manifold->getContactPoint(j);
			// Flagged contacts aren't noted, so that a seam doesn't count as something that bears
			// the body.
			if (point.m_contactPointFlags & CONTACT_FLAG_SEAM) {
				has_seams = true;
			} else {
				const bool is_first = manifold->getBody0() == body->get_bt_collision_object();
				body->note_contact_before_step(is_first ? point.getPositionWorldOnB() : point.getPositionWorldOnA(),
						is_first ? point.m_normalWorldOnB : -point.m_normalWorldOnB, point.getDistance());
				// An arriving body needs the second pass even without flagged contacts, because
				// its seams are found by their shape.
				has_seams |= body->is_arriving();
			}
		}
	}
	// This can't be joined with the first loop: a body may have several manifolds, and all of them
	// must be noted before its seams are judged.
	for (int i = 0; has_seams && i < count; ++i) {
		btPersistentManifold *manifold = getManifoldByIndexInternal(i);
		const RigidBodyBullet *body = manifold->getNumContacts() > 0 ? _get_borne_body(manifold) : nullptr;
		// Runs backwards because removal moves the last contact into the gap. Removing number 1 of
		// four puts number 3 there, which has been looked at already.
		for (int j = manifold->getNumContacts(); body && j-- > 0;) {
			const btManifoldPoint &point = manifold->getContactPoint(j);
			// An arriving body has its contacts judged by geometry. Otherwise a contact goes if it
			// is flagged and the body is still borne without it.
			if (body->is_arriving() ? _is_seam_of_arrival(body, manifold, point)
									: body->is_still_borne() && (point.m_contactPointFlags & CONTACT_FLAG_SEAM)) {
				manifold->removeContactPoint(j);
			}
		}
	}
}

// Bodies that Bullet doesn't move have nothing to tell each other, and levels are made of thousands.
static bool _is_resting_body(const btBroadphaseProxy *p_proxy) {
	const btCollisionObject *object = static_cast<const btCollisionObject *>(p_proxy->m_clientObject);
	// Areas and soft bodies don't count as resting, so they still pair with static bodies.
	return object->getUserIndex() == CollisionObjectBullet::TYPE_RIGID_BODY && object->isStaticOrKinematicObject();
}

// Apart from two resting bodies, one side's layer in the other's mask is enough. Layer 1 with mask
// 0 meets layer 2 with mask 1, since 1 & 1 isn't zero.
bool TarvoFilterCallback::needBroadphaseCollision(btBroadphaseProxy *proxy0, btBroadphaseProxy *proxy1) const {
	return !(_is_resting_body(proxy0) && _is_resting_body(proxy1)) &&
			test_collision_filters(proxy0->m_collisionFilterGroup, proxy0->m_collisionFilterMask, proxy1->m_collisionFilterGroup,
					proxy1->m_collisionFilterMask);
}
