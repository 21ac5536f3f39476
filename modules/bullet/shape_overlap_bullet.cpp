#include "modules/bullet/shape_overlap_bullet.h"

#include "core/math/face3.h"
#include "servers/physics_common/step_aside.h"

#include <BulletCollision/CollisionShapes/btBoxShape.h>
#include <BulletCollision/CollisionShapes/btCapsuleShape.h>
#include <BulletCollision/CollisionShapes/btConcaveShape.h>
#include <BulletCollision/CollisionShapes/btConvexPointCloudShape.h>
#include <BulletCollision/CollisionShapes/btCylinderShape.h>
#include <BulletCollision/CollisionShapes/btStaticPlaneShape.h>
#include <BulletCollision/CollisionShapes/btTriangleShape.h>
#include <BulletCollision/NarrowPhaseCollision/btGjkEpa2.h>
#include <BulletCollision/NarrowPhaseCollision/btPointCollector.h>

// Depths that differ by less are the same.
static constexpr btScalar ROUNDING = 0.99f;
// How much the search for a certain corner of a flat foot leans.
static constexpr btScalar LEAN = 0.001f;

static Vector3 _get_size(const PlacedShapeBullet &p_shape) {
	btVector3 min, max;
	p_shape.shape->getAabb(p_shape.transform, min, max);
	return from_bullet(max - min);
}

// How far from its place a shape counts as standing, for another one.
static btVector3 _get_step_aside(const PlacedShapeBullet &p_shape, const PlacedShapeBullet &p_other) {
	// Metres: the safe margin that bodies have unless scripts change it.
	constexpr float MARGIN = 0.001f;
	if (!p_other.object->isKinematicObject()) {
		return btVector3(0, 0, 0);
	}
	const bool is_first = get_collision_object(p_shape.object)->get_self() < get_collision_object(p_other.object)->get_self();
	return to_bullet(get_step_aside(from_bullet(p_shape.transform.getOrigin() - p_other.transform.getOrigin()), _get_size(p_shape),
			_get_size(p_other), MARGIN, is_first));
}

// A convex shape, placed in the space of the other one.
struct GuestShape {
	const btConvexShape *shape;
	btTransform place;
	btVector3 min, max;

	GuestShape(const PlacedShapeBullet &p_shape, const PlacedShapeBullet &p_host) :
			shape(static_cast<const btConvexShape *>(p_shape.shape)), place(p_host.transform.inverseTimes(p_shape.transform)) {
		place.getOrigin() += _get_step_aside(p_shape, p_host) * p_host.transform.getBasis();
		shape->getAabb(place, min, max);
	}
	btVector3 get_middle() const { return (min + max) * 0.5f; }
	btScalar get_size() const { return (max - min).length(); }
	// The point that has the longest way to go in a direction.
	btVector3 get_last(const btVector3 &p_out) const { return place * shape->localGetSupportingVertex(-p_out * place.getBasis()); }
	// Of several such points, which a flat foot has, the middle. Who stands on a turntable would else be carried as his corner is.
	btVector3 get_middle_of_last(const btVector3 &p_out) const {
		btVector3 aside, across;
		btPlaneSpace1(p_out, aside, across);
		// Along no side of most feet.
		const btVector3 lean = (aside + across * 0.3f) * LEAN;
		return (get_last(p_out + lean) + get_last(p_out - lean)) * 0.5f;
	}
};

// Solids.

// A solid is what lies below all of its sides.
struct SolidSide {
	btVector3 normal;
	btScalar height;

	btScalar get_depth(const btVector3 &p_point) const { return height - normal.dot(p_point); }
};

static btVector3 _get_direction(const btVector3 &p_way) { return p_way.fuzzyZero() ? btVector3(1, 0, 0) : p_way.normalized(); }

// Visits the sides; of a round one, the part towards a point. Triangles have no back.
template <typename F>
static void _visit_sides(const btConvexShape *p_solid, const btVector3 &p_towards, F p_visit) {
	const btScalar margin = p_solid->getMargin();
	switch (p_solid->getShapeType()) {
		case BOX_SHAPE_PROXYTYPE: {
			const btVector3 half = static_cast<const btBoxShape *>(p_solid)->getHalfExtentsWithMargin();
			for (int i = 0; i < 3; ++i) {
				btVector3 normal(0, 0, 0);
				normal[i] = 1;
				p_visit(SolidSide{ normal, half[i] });
				p_visit(SolidSide{ -normal, half[i] });
			}
			break;
		}
		case CYLINDER_SHAPE_PROXYTYPE: {
			const btVector3 half = static_cast<const btCylinderShape *>(p_solid)->getHalfExtentsWithMargin(), up(0, 1, 0);
			p_visit(SolidSide{ up, half.y() });
			p_visit(SolidSide{ -up, half.y() });
			p_visit(SolidSide{ _get_direction(btVector3(p_towards.x(), 0, p_towards.z())), half.x() });
			break;
		}
		case SPHERE_SHAPE_PROXYTYPE: p_visit(SolidSide{ _get_direction(p_towards), margin }); break;
		case CAPSULE_SHAPE_PROXYTYPE: {
			const btCapsuleShape *capsule = static_cast<const btCapsuleShape *>(p_solid);
			const int axis = capsule->getUpAxis();
			const btScalar half_height = capsule->getHalfHeight();
			btVector3 nearest(0, 0, 0);
			nearest[axis] = btClamped(p_towards[axis], -half_height, half_height);
			const btVector3 out = _get_direction(p_towards - nearest);
			p_visit(SolidSide{ out, btFabs(out[axis]) * half_height + capsule->getRadius() });
			break;
		}
		case CONVEX_POINT_CLOUD_SHAPE_PROXYTYPE: {
			const btConvexPointCloudShape *cloud = static_cast<const btConvexPointCloudShape *>(p_solid);
			const btVector3 &scale = cloud->getLocalScaling();
			if (scale.x() * scale.y() * scale.z() == 0) {
				break;
			}
			for (const Plane &plane : ConvexPolygonShapeBullet::get_planes(*cloud)) {
				const btVector3 normal = to_bullet(plane.normal) / scale;
				const btScalar length = normal.length();
				p_visit(SolidSide{ normal / length, plane.d / length + margin });
			}
			break;
		}
		case TRIANGLE_SHAPE_PROXYTYPE: {
			const btVector3 *corners = static_cast<const btTriangleShape *>(p_solid)->m_vertices1;
			const btVector3 normal = (corners[1] - corners[0]).cross(corners[2] - corners[0]).normalized();
			const Face3 face(from_bullet(corners[0]), from_bullet(corners[1]), from_bullet(corners[2]));
			const btVector3 towards = p_towards - to_bullet(face.get_closest_point_to(from_bullet(p_towards)));
			// Most triangles that are near don't reach the guest, which this shows at once.
			if (towards.dot(normal) > 0) {
				const btVector3 out = towards.normalized();
				p_visit(SolidSide{ out, btMax(out.dot(corners[0]), btMax(out.dot(corners[1]), out.dot(corners[2]))) + margin });
			}
			p_visit(SolidSide{ normal, normal.dot(corners[0]) + margin });
			for (int i = 0; i < 3; ++i) {
				const btVector3 out = (corners[(i + 1) % 3] - corners[i]).cross(normal).normalized();
				p_visit(SolidSide{ out, out.dot(corners[i]) + margin });
			}
			break;
		}
		default: break;
	}
}

// Where Bullet looks for the way out of a solid. Of a box that may be as wide as the world, that is the part around the guest.
class SearchedSolid {
	btTransform place = btTransform::getIdentity();
	btBoxShape piece{ btVector3(1, 1, 1) };
	const btConvexShape *shape;

public:
	SearchedSolid(const btConvexShape *p_solid, const GuestShape &p_guest, btScalar p_room) : shape(p_solid) {
		if (p_solid->getShapeType() != BOX_SHAPE_PROXYTYPE) {
			return;
		}
		const btVector3 half = static_cast<const btBoxShape *>(p_solid)->getHalfExtentsWithMargin(), room(p_room, p_room, p_room);
		btVector3 min = p_guest.min - room, max = p_guest.max + room;
		min.setMax(-half);
		max.setMin(half);
		place.setOrigin((max + min) * 0.5f);
		piece = btBoxShape((max - min) * 0.5f);
		piece.setMargin(p_solid->getMargin());
		shape = &piece;
	}

	bool find_way_out(const SpaceBullet &p_space, const GuestShape &p_guest, ShapeOverlapBullet &r_overlap) const {
		btPointCollector found;
		p_space.measure_distance({ p_guest.shape, nullptr, 0, p_guest.place }, { shape, nullptr, 0, place }, found);
		if (!found.m_hasResult) {
			return false;
		}
		r_overlap = { found.m_normalOnBInWorld, found.m_pointInWorld, -found.m_distance };
		const auto measure = [&](const btVector3 &p_out) {
			return p_out.dot(place * shape->localGetSupportingVertex(p_out) - p_guest.get_last(p_out));
		};
		// Where the shapes just touch, the direction leans a little, and what is measured along it is too much. Where it is much more than
		// what Bullet says, it has only guessed, and must look more closely.
		constexpr btScalar MAX_LEAN = 0.02f;
		if (measure(r_overlap.normal) - r_overlap.depth > p_guest.get_size() * MAX_LEAN) {
			btGjkEpaSolver2::sResults result;
			if (!btGjkEpaSolver2::Penetration(
						p_guest.shape, p_guest.place, shape, place, place.getOrigin() - p_guest.get_middle(), result)) {
				return false;
			}
			// It tells the direction as the guest sees it.
			const btVector3 out = p_guest.place.getBasis() * result.normal;
			r_overlap = { out, result.witnesses[1], measure(out) };
		}
		return r_overlap.depth > 0;
	}
};

// Takes the way out of a solid when it is longer than the one that is there.
static void _take_deeper(
		const SpaceBullet &p_space, const GuestShape &p_guest, const btConvexShape *p_solid, ShapeOverlapBullet &r_deepest) {
	// No way out is longer than that through the nearest side.
	btVector3 side(0, 0, 0), last(0, 0, 0);
	btScalar depth = BT_LARGE_FLOAT;
	_visit_sides(p_solid, p_guest.get_middle(), [&](const SolidSide &p_side) {
		// The last point is at least as deep as any other.
		if (depth <= r_deepest.depth || (depth < BT_LARGE_FLOAT && p_side.get_depth(last) >= depth)) {
			return;
		}
		const btVector3 point = p_guest.get_last(p_side.normal);
		if (p_side.get_depth(point) < depth) {
			side = p_side.normal;
			last = point;
			depth = p_side.get_depth(point);
		}
	});
	if (depth <= r_deepest.depth) {
		return;
	}
	if (depth < BT_LARGE_FLOAT) {
		// And none is shorter when a point lies as deep below all of them. Of a foot that stands out over an edge, that may be a corner.
		btVector3 nearer(0, 0, 0);
		const auto is_below_all = [&](const btVector3 &p_point) {
			bool is_below = true;
			_visit_sides(p_solid, p_point, [&](const SolidSide &p_side) {
				if (p_side.get_depth(p_point) < depth * ROUNDING) {
					nearer += p_side.normal;
					is_below = false;
				}
			});
			return is_below;
		};
		btVector3 point = p_guest.get_middle_of_last(side);
		bool is_by_side = is_below_all(point);
		if (!is_by_side) {
			point = p_guest.get_last(side + nearer * LEAN);
			is_by_side = is_below_all(point);
		}
		if (is_by_side) {
			r_deepest = { side, point + side * depth, depth };
			return;
		}
	}
	ShapeOverlapBullet found;
	if (!SearchedSolid(p_solid, p_guest, depth + p_guest.get_size()).find_way_out(p_space, p_guest, found) ||
			found.depth <= r_deepest.depth) {
		return;
	}
	if (found.depth >= depth * ROUNDING) {
		found.normal = side;
		found.depth = depth;
	}
	r_deepest = found;
}

// Surfaces.

// A triangle, from the side of a point.
struct SurfaceFace {
	btVector3 corners[3];
	// Zero when the corners lie on a line.
	btVector3 normal;

	SurfaceFace(const btVector3 *p_corners, const btVector3 &p_viewer) : corners{ p_corners[0], p_corners[1], p_corners[2] } {
		normal = (corners[1] - corners[0]).cross(corners[2] - corners[0]);
		if (normal.dot(p_viewer - corners[0]) < 0) {
			SWAP(corners[1], corners[2]);
			normal = -normal;
		}
		if (!normal.isZero()) {
			normal.normalize();
		}
	}
	btScalar get_depth(const btVector3 &p_point) const { return normal.dot(corners[0] - p_point); }
	btVector3 get_edge_normal(int p_edge) const { return (corners[(p_edge + 1) % 3] - corners[p_edge]).cross(normal).normalized(); }
};

// Looks for a triangle that has a point below it.
struct SurfaceCover : public btTriangleCallback {
	const btVector3 point, viewer;
	bool is_found = false;

	SurfaceCover(const btVector3 &p_point, const btVector3 &p_viewer) : point(p_point), viewer(p_viewer) {}
	void processTriangle(btVector3 *p_corners, int, int) override {
		const SurfaceFace face(p_corners, viewer);
		is_found |= face.get_depth(point) > 0 && face.get_edge_normal(0).dot(point - face.corners[0]) <= 0 &&
				face.get_edge_normal(1).dot(point - face.corners[1]) <= 0 && face.get_edge_normal(2).dot(point - face.corners[2]) <= 0;
	}
};

// Finds where a shape is deepest in a surface made of triangles.
struct SurfaceOverlapFinder : public btTriangleCallback {
	const SpaceBullet &space;
	const GuestShape &guest;
	const btConcaveShape *const surface;
	ShapeOverlapBullet deepest;

	SurfaceOverlapFinder(const SpaceBullet &p_space, const GuestShape &p_guest, const btConcaveShape *p_surface) :
			space(p_space), guest(p_guest), surface(p_surface) {}

	// Whether a point below a triangle has no shorter way out by an edge. Most edges are seams, behind which the surface goes on.
	bool is_below(const SurfaceFace &p_face, const btVector3 &p_point, btScalar p_depth) const {
		for (int i = 0; i < 3; ++i) {
			const btVector3 out = p_face.get_edge_normal(i);
			const btScalar room = out.dot(p_face.corners[i] - p_point);
			if (room < 0) {
				return false;
			}
			if (room < p_depth) {
				const btVector3 reach(p_depth, p_depth, p_depth);
				SurfaceCover cover(p_point + out * (room + p_depth), guest.get_middle());
				surface->processAllTriangles(&cover, cover.point - reach, cover.point + reach);
				if (!cover.is_found) {
					return false;
				}
			}
		}
		return true;
	}

	void processTriangle(btVector3 *p_corners, int, int) override {
		const SurfaceFace face(p_corners, guest.get_middle());
		const btScalar depth = face.get_depth(guest.get_last(face.normal)) + surface->getMargin();
		if (face.normal.isZero() || depth <= deepest.depth) {
			return;
		}
		const btVector3 point = guest.get_middle_of_last(face.normal);
		if (is_below(face, point, depth)) {
			deepest = { face.normal, point + face.normal * depth, depth };
			return;
		}
		btTriangleShape triangle(face.corners[0], face.corners[1], face.corners[2]);
		triangle.setMargin(surface->getMargin());
		_take_deeper(space, guest, &triangle, deepest);
	}
};

bool find_overlap(
		const SpaceBullet &p_space, const PlacedShapeBullet &p_shape, const PlacedShapeBullet &p_other, ShapeOverlapBullet &r_overlap) {
	const GuestShape guest(p_shape, p_other);
	r_overlap = ShapeOverlapBullet();
	if (p_other.shape->isConvex()) {
		_take_deeper(p_space, guest, static_cast<const btConvexShape *>(p_other.shape), r_overlap);
	} else if (p_other.shape->getShapeType() == STATIC_PLANE_PROXYTYPE) {
		const btStaticPlaneShape *plane = static_cast<const btStaticPlaneShape *>(p_other.shape);
		const btVector3 &normal = plane->getPlaneNormal();
		const btScalar depth = plane->getPlaneConstant() - normal.dot(guest.get_last(normal));
		r_overlap = { normal, guest.get_middle_of_last(normal) + normal * depth, depth };
	} else {
		const btConcaveShape *surface = static_cast<const btConcaveShape *>(p_other.shape);
		SurfaceOverlapFinder finder(p_space, guest, surface);
		surface->processAllTriangles(&finder, guest.min, guest.max);
		r_overlap = finder.deepest;
	}
	r_overlap.normal = p_other.transform.getBasis() * r_overlap.normal;
	r_overlap.point = p_other.transform * r_overlap.point;
	return r_overlap.depth > 0;
}
