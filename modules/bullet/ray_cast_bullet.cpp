/*
 * Finds the first surface that a ray enters. The constructor prepares what Bullet's broadphase
 * needs to walk its tree, and the broadphase calls process() for the objects it comes upon. That
 * drops what the filter refuses, takes compounds apart into their children and gives each shape to
 * _cast_on(). There cast_ray_on_solid() is tried first, and Bullet's own test is used where it
 * returns false. The result is kept in fraction, object, normal and shape; fraction never grows,
 * so objects may come in any order.
 */
#include "modules/bullet/ray_cast_bullet.h"

#include "modules/bullet/soft_body_bullet.h"
#include "modules/bullet/space_bullet.h"

#include <BulletCollision/BroadphaseCollision/btDbvt.h>
#include <BulletCollision/CollisionShapes/btBoxShape.h>
#include <BulletCollision/CollisionShapes/btCompoundShape.h>
#include <BulletCollision/CollisionShapes/btConvexPointCloudShape.h>
#include <BulletCollision/CollisionShapes/btCylinderShape.h>
#include <BulletCollision/CollisionShapes/btScaledBvhTriangleMeshShape.h>
#include <BulletSoftBody/btSoftRigidDynamicsWorld.h>

// A ray's way through the planes around a solid, as shares of that way.
struct SolidCrossing {
	// Any start below 0 will do: an entry that stays negative means that the ray began inside.
	btScalar enters = -1;
	// The end of the ray. A plane that is entered only after it makes enters larger than leaves,
	// and the ray misses.
	btScalar leaves = 1;
	btVector3 entered_normal{ 0, 0, 0 };

	// The height is where the ray begins over the plane; the rise is what it gains to its end. False when it passes by.
	bool cross(const btVector3 &p_normal, btScalar p_height, btScalar p_rise) {
		// Along the plane the ray stays on one side for its whole way, and there is nothing to
		// divide by.
		if (p_rise == 0) {
			return p_height <= 0;
		}
		// A ray from x = -3 that goes 8 along x, against a box from -1 to 1: the near side has
		// height 2 and rise -8, entered at 0.25; the far side has height -4 and rise 8, left at
		// 0.5.
		const btScalar fraction = -p_height / p_rise;
		if (p_rise > 0) {
			leaves = btMin(leaves, fraction);
		} else if (fraction > enters) {
			enters = fraction;
			entered_normal = p_normal;
		}
		return enters <= leaves;
	}
};

static bool _cross_box(const btBoxShape &p_box, const btVector3 &p_from, const btVector3 &p_way, SolidCrossing &r_crossing) {
	const btVector3 half = p_box.getHalfExtentsWithMargin();
	for (int i = 0; i < 3; ++i) {
		btVector3 normal(0, 0, 0);
		normal[i] = 1;
		// Two opposite sides for each axis. The last side to be entered is where the ray gets into
		// the box, and gives the normal.
		if (!r_crossing.cross(normal, p_from[i] - half[i], p_way[i]) || !r_crossing.cross(-normal, -p_from[i] - half[i], -p_way[i])) {
			return false;
		}
	}
	return true;
}

// Along y.
static bool _cross_cylinder(const btCylinderShape &p_cylinder, const btVector3 &p_from, const btVector3 &p_way, SolidCrossing &r_crossing) {
	const btVector3 half = p_cylinder.getHalfExtentsWithMargin(), up(0, 1, 0);
	if (!r_crossing.cross(up, p_from.y() - half.y(), p_way.y()) || !r_crossing.cross(-up, -p_from.y() - half.y(), -p_way.y())) {
		return false;
	}
	// Seen from above, where it is nearest to the axis, and how far it goes inside of the circle to both sides of that.
	const btVector3 from(p_from.x(), 0, p_from.z()), way(p_way.x(), 0, p_way.z());
	const btScalar length2 = way.length2();
	// Straight along the axis the ray never meets the round side. The ends have been dealt with,
	// so it only has to be within the circle.
	if (length2 == 0) {
		return from.length2() <= half.x() * half.x();
	}
	const btScalar nearest = -from.dot(way) / length2;
	// The radius squared less the squared distance from the axis at the nearest point. A ray that
	// only grazes the side gives 0 and counts as a miss.
	const btScalar inside = half.x() * half.x() - (from + way * nearest).length2();
	if (inside <= 0) {
		return false;
	}
	// With radius 1, from x = -3 and a way of 4 along x, nearest is 12 / 16 = 0.75 and reach is
	// 0.25, so the side is entered at 0.5, where x is -1.
	const btScalar reach = btSqrt(inside / length2);
	// The side gives the normal only when it is entered after the end plane; otherwise the ray
	// came in through the end.
	if (nearest - reach > r_crossing.enters) {
		r_crossing.enters = nearest - reach;
		r_crossing.entered_normal = from + way * r_crossing.enters;
	}
	r_crossing.leaves = btMin(r_crossing.leaves, nearest + reach);
	return r_crossing.enters <= r_crossing.leaves;
}

static bool _cross_hull(const Vector<Plane> &p_planes, const btVector3 &p_scale, btScalar p_margin, const btVector3 &p_from,
		const btVector3 &p_way, SolidCrossing &r_crossing) {
	for (const Plane &plane : p_planes) {
		// The planes are those of the hull without its scale. Dividing the normal instead of the
		// point gives the same height: at scale 2, the plane x = 1 gets the normal 0.5, and x = 2
		// lies on it.
		const btVector3 normal = to_bullet(plane.normal) / p_scale;
		// These normals are not of length 1, and heights grow with them, so the margin is
		// multiplied by the length too.
		if (!r_crossing.cross(normal, normal.dot(p_from) - plane.d - p_margin * normal.length(), normal.dot(p_way))) {
			return false;
		}
	}
	return true;
}

bool cast_ray_on_solid(const btCollisionShape *p_shape, const btTransform &p_transform, const btVector3 &p_from, const btVector3 &p_to,
		btScalar &r_fraction, btVector3 &r_normal) {
	// A vector times the basis is turned back by it, as the basis is a rotation. Shares of the way
	// are the same in both spaces.
	const btVector3 from = p_transform.invXform(p_from), way = (p_to - p_from) * p_transform.getBasis();
	SolidCrossing crossing;
	bool is_crossed;
	if (p_shape->getShapeType() == BOX_SHAPE_PROXYTYPE) {
		is_crossed = _cross_box(*static_cast<const btBoxShape *>(p_shape), from, way, crossing);
	} else if (p_shape->getShapeType() == CYLINDER_SHAPE_PROXYTYPE) {
		is_crossed = _cross_cylinder(*static_cast<const btCylinderShape *>(p_shape), from, way, crossing);
	} else if (p_shape->getShapeType() == CONVEX_POINT_CLOUD_SHAPE_PROXYTYPE) {
		const btConvexPointCloudShape *cloud = static_cast<const btConvexPointCloudShape *>(p_shape);
		const Vector<Plane> planes = ConvexPolygonShapeBullet::get_planes(*cloud);
		const btVector3 &scale = cloud->getLocalScaling();
		// A scale of 0 on any axis can't be divided by, and without planes nothing would stop the
		// ray. Both are left to the caller's other test.
		if (planes.empty() || scale.x() * scale.y() * scale.z() == 0) {
			return false;
		}
		is_crossed = _cross_hull(planes, scale, cloud->getMargin(), from, way, crossing);
	} else {
		return false;
	}
	// True says that the shape was dealt with here, not that it was hit. A hit shows in r_fraction
	// alone.
	if (!is_crossed || crossing.enters < 0 || crossing.enters >= r_fraction) {
		return true;
	}
	// What begins where another ray has ended begins on the surface, however the numbers were rounded.
	constexpr btScalar MIN_HEIGHT = 0.0002f, ROUNDING = 4 * SIMD_EPSILON;
	// The normals of hulls and cylinders have other lengths than 1, and the height below needs a
	// length of 1.
	const btVector3 normal = (p_transform.getBasis() * crossing.entered_normal).normalized();
	// The left side is how high the ray began over the surface it enters. Going 10 straight down
	// and entering at 0.00001, it began 0.0001 above, which is too little to count. The allowance
	// grows with the distance from the origin, as rounding does.
	if (crossing.enters * normal.dot(p_from - p_to) > MIN_HEIGHT + ROUNDING * normal.absolute().dot(p_from.absolute())) {
		r_fraction = crossing.enters;
		r_normal = normal;
	}
	return true;
}

// Shapes without triangles come with no shape info and give 0. Bullet reports only hits nearer
// than the last, so the triangle always belongs to the hit that is kept.
btScalar RayCastBullet::ShapeHit::addSingleResult(btCollisionWorld::LocalRayResult &rayResult, bool normalInWorldSpace) {
	triangle = rayResult.m_localShapeInfo ? rayResult.m_localShapeInfo->m_triangleIndex : 0;
	return ClosestRayResultCallback::addSingleResult(rayResult, normalInWorldSpace);
}

RayCastBullet::RayCastBullet(const QueryFilterBullet &p_filter, bool p_is_pick_ray, const btVector3 &p_from, const btVector3 &p_to) :
		filter(p_filter), is_pick_ray(p_is_pick_ray), from(btQuaternion::getIdentity(), p_from), to(btQuaternion::getIdentity(), p_to) {
	const btVector3 way = p_to - p_from;
	// A ray without length can't be normalized; it keeps a zero direction, and m_lambda_max
	// becomes 0.
	const btVector3 direction = way.isZero() ? way : way.normalized();
	for (int i = 0; i < 3; ++i) {
		m_rayDirectionInverse[i] = direction[i] == 0 ? btScalar(BT_LARGE_FLOAT) : 1 / direction[i];
		m_signs[i] = m_rayDirectionInverse[i] < 0;
	}
	m_lambda_max = direction.dot(way);
}

void RayCastBullet::_cast_on(const PlacedShapeBullet &p_shape, bool p_is_only_one) {
	// A box is preferred to what it is flush with, and the last of several.
	const btScalar end = p_shape.shape->getShapeType() == BOX_SHAPE_PROXYTYPE ? std::nextafter(fraction, btScalar(1)) : fraction;
	btScalar reached = end;
	int triangle = 0;
	if (!cast_ray_on_solid(p_shape.shape, p_shape.transform, from.getOrigin(), to.getOrigin(), reached, normal)) {
		ShapeHit hit(from.getOrigin(), to.getOrigin());
		// Bullet then passes over whatever is not nearer than what has been found.
		hit.m_closestHitFraction = reached;
		// Soft bodies are known to this function alone.
		btSoftRigidDynamicsWorld::rayTestSingle(
				from, to, const_cast<btCollisionObject *>(p_shape.object), p_shape.shape, p_shape.transform, hit);
		if (hit.m_closestHitFraction < reached) {
			reached = hit.m_closestHitFraction;
			normal = hit.m_hitNormalWorld;
			triangle = hit.triangle;
			if (p_shape.shape->getShapeType() == SCALED_TRIANGLE_MESH_SHAPE_PROXYTYPE) {
				// That of the mesh without its scale.
				const btMatrix3x3 &basis = p_shape.transform.getBasis();
				// Turned back into the mesh's space, divided by the scale and turned out again.
				// With scale (2, 1, 1) a normal (0.7, 0.7, 0) becomes (0.35, 0.7, 0), as the slope
				// is stretched flatter.
				normal = basis * (normal * basis / p_shape.shape->getLocalScaling());
			}
		}
	}
	if (reached < end) {
		fraction = reached;
		object = p_shape.object;
		shape = p_is_only_one ? triangle : p_shape.index;
	}
}

bool RayCastBullet::process(const btBroadphaseProxy *p_proxy) {
	const btCollisionObject *bt_object = static_cast<const btCollisionObject *>(p_proxy->m_clientObject);
	CollisionObjectBullet *met = get_collision_object(bt_object);
	if (!filter.accepts(p_proxy) || (is_pick_ray && !met->is_ray_pickable())) {
		return true;
	}
	// Has to come before the shape and the transform are read for the cast.
	if (met->get_type() == CollisionObjectBullet::TYPE_SOFT_BODY) {
		static_cast<SoftBodyBullet *>(met)->prepare_for_ray();
	}
	const btTransform &transform = bt_object->getWorldTransform();
	const btCollisionShape *main_shape = bt_object->getCollisionShape();
	if (!main_shape->isCompound()) {
		_cast_on({ main_shape, bt_object, 0, transform }, true);
		return true;
	}
	// Bullet's tree calls Process() for each child whose bounds the ray meets; the leaf carries
	// the child's index.
	struct Part : public btDbvt::ICollide {
		RayCastBullet &cast;
		const btCollisionObject *object;
		const btCompoundShape *compound;

		Part(RayCastBullet &p_cast, const btCollisionObject *p_object) :
				cast(p_cast), object(p_object), compound(static_cast<const btCompoundShape *>(p_object->getCollisionShape())) {}
		void Process(const btDbvtNode *p_leaf) override {
			const int index = p_leaf->dataAsInt;
			cast._cast_on(
					{ compound->getChildShape(index), object, index, object->getWorldTransform() * compound->getChildTransform(index) },
					false);
		}
	};
	Part part(*this, bt_object);
	// The tree holds the children in the compound's own space, so the ray is brought there. The
	// casts themselves are done in the world's space.
	btDbvt::rayTest(
			part.compound->getDynamicAabbTree()->m_root, transform.invXform(from.getOrigin()), transform.invXform(to.getOrigin()), part);
	return true;
}
