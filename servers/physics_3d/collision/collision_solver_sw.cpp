/*
 * Tells whether two placed shapes overlap and reports the contacts, or finds the points where they
 * come closest. Solve_static and solve_distance sort out empty shapes, planes and concave shapes
 * first and leave pairs of convex ones to the SAT and GJK functions. A concave shape is asked for
 * its triangles around a box in its own frame, and a callback tests them against the other shape,
 * gathering the outcome in a record on the caller's stack. The two results run opposite ways:
 * solve_static returns true for an overlap, solve_distance for shapes that are apart.
 */
#include "servers/physics_3d/collision/collision_solver_sw.h"

#include "servers/physics_3d/collision/collision_solver_sat.h"
#include "servers/physics_3d/collision/gjk_epa.h"

namespace {

// A convex shape on its way through the triangles of a concave one.
struct ConcaveCullInfo {
	// The fields from here on are filled by position where the record is made, so their order must
	// match those lists.
	const ShapeSW *shape_A;
	// Only references: both transforms must outlive the record, which holds as long as the cull
	// ends before its caller returns.
	const Transform &transform_A;
	const Transform &transform_B;
	CollisionSolverSW::ContactResultFunction result_function = nullptr;
	void *userdata = nullptr;
	bool swap = false;
	real_t margin_A = 0;
	real_t margin_B = 0;

	bool collided = false;
	// Whether the closest points are wanted, and whether there are any yet.
	bool wants_points = false;
	// While this is false, the closest points below mean nothing and mustn't be compared with.
	bool tested = false;
	Vector3 closest_A;
	Vector3 closest_B;
};

// What a shape shows to a plane, placed; for a shape without faces and edges, its farthest point.
struct PlaneSupports : SupportSet {
	PlaneSupports(const ShapeSW *p_shape, const Transform &p_transform, const Plane &p_plane) {
		// Multiplies by the transposed basis, not the inverse one. That is what finds the right
		// farthest point when the basis scales, since a placed point's dot product with a
		// direction equals the local point's with the transposed product.
		const Vector3 direction = p_transform.basis.xform_inv(-p_plane.normal).normalized();
		p_shape->get_supports(direction, ShapeSW::MAX_SUPPORTS, points, count, type);
		if (count == 0 && !p_shape->is_concave() && !p_shape->is_empty()) {
			points[0] = p_shape->get_support(direction);
			count = 1;
		}
		// The set holds the center and two rim points, which lie to one side of the disc. Points
		// at 0, 120 and 240 degrees spread evenly instead. This happens before placing, so that
		// the basis stretches them along with the disc.
		if (type == ShapeSW::FEATURE_CIRCLE && count == 3) {
			// Three points of the rim stand for it.
			const Vector3 center = points[0], u = points[1] - center, v = points[2] - center;
			for (int i = 0; i < 3; ++i) {
				const double angle = i * Math_TAU / 3;
				points[i] = center + u * real_t(std::cos(angle)) + v * real_t(std::sin(angle));
			}
		}
		for (int i = 0; i < count; ++i) {
			points[i] = p_transform.xform(points[i]);
		}
	}
};

// The box of a convex shape, or of a box in the world, in the frame of a concave shape.
class LocalBox {
	// Along each row of the way back a point shows its local coordinate, whatever the axes look like.
	Basis _inverse;

	template <typename F>
	AABB _get(F p_project_range, real_t p_margin) const {
		Vector3 begin, end;
		for (int i = 0; i < 3; ++i) {
			// The margin is a length in the world, but a row of the inverse shrinks or grows
			// lengths. If the concave shape is scaled by 2 along x, that row is 0.5 long and a
			// margin of 0.1 becomes 0.05.
			const real_t margin = _inverse[i].length() * p_margin;
			p_project_range(_inverse[i], begin[i], end[i]);
			begin[i] -= margin;
			end[i] += margin;
		}
		return AABB(begin, end - begin);
	}

public:
	const Transform &transform;

	explicit LocalBox(const Transform &p_transform) : _inverse(p_transform.affine_inverse().basis), transform(p_transform) {}

	AABB of_shape(const ShapeSW *p_shape, const Transform &p_transform, real_t p_margin) const {
		// The rows have no translation in them, so the concave shape's origin is taken off
		// beforehand.
		const Transform relative(p_transform.basis, p_transform.origin - transform.origin);
		return _get([&](const Vector3 &p_axis, real_t &r_min, real_t &r_max) { p_shape->project_range(p_axis, relative, r_min, r_max); },
				p_margin);
	}
	AABB of_box(const AABB &p_box) const {
		const Vector3 half = p_box.size * real_t(0.5), center = p_box.position - transform.origin + half;
		const auto project_range = [&](const Vector3 &p_axis, real_t &r_min, real_t &r_max) {
			// The extent is how far the box's farthest corner reaches along the axis. With the
			// axis (0.5, 0, 0), a center at x = 4 and a half size of 1, the range is 2 - 0.5 to 2
			// + 0.5.
			const real_t distance = p_axis.dot(center), extent = p_axis.abs().dot(half);
			r_min = distance - extent;
			r_max = distance + extent;
		};
		return _get(project_range, 0);
	}
};

} // namespace

bool CollisionSolverSW::solve_static_plane(const PlaneShapeSW *p_plane, const Transform &p_plane_transform, const ShapeSW *p_shape,
		const Transform &p_transform, ContactResultFunction p_result_function, void *p_userdata, bool p_swap, real_t p_margin) {
	const Plane plane = p_plane_transform.xform(p_plane->get_plane());
	const PlaneSupports supports(p_shape, p_transform, plane);
	const int support_count = supports.count;
	if (supports.type == ShapeSW::FEATURE_CIRCLE) {
		FAIL_IF_V(support_count != 3, false);
	}
	bool collided = false;
	for (int i = 0; i < support_count; ++i) {
		// The plane stays in place and the shape's point takes the whole margin. Over a plane at y
		// = 0, a point at y = 0.05 with a margin of 0.1 moves to y = -0.05 and becomes a contact
		// with a depth of 0.05.
		const Vector3 point = supports.points[i] - plane.normal * p_margin;
		// Mere touching is no collision here, and a NaN distance is skipped as well.
		if (!(plane.distance_to(point) < 0)) {
			continue;
		}
		collided = true;
		if (p_result_function) {
			const Vector3 on_plane = plane.project(point);
			// The normal is the way out for the caller's first shape: against the plane's normal
			// if that shape is the plane, along it if it is the other one.
			p_result_function(p_swap ? point : on_plane, p_swap ? on_plane : point, p_swap ? plane.normal : -plane.normal, p_userdata);
		}
	}
	return collided;
}

bool CollisionSolverSW::solve_static_ray(const RayShapeSW *p_ray, const Transform &p_ray_transform, const ShapeSW *p_shape,
		const Transform &p_transform, ContactResultFunction p_result_function, void *p_userdata, bool p_swap) {
	const Vector3 from = p_ray_transform.origin, to = p_ray_transform.xform(Vector3(0, 0, p_ray->get_length()));
	// The segment is tested in the shape's own frame, so the shape's scale needs no further care;
	// the hit is placed back in the world afterwards.
	const Transform inverse = p_transform.affine_inverse();
	Vector3 point, normal;
	if (!p_shape->intersect_segment(inverse.xform(from), inverse.xform(to), point, normal)) {
		return false;
	}
	// The end of the ray is the point that went too far.
	Vector3 on_shape = p_transform.xform(point);
	if (p_ray->get_slips_on_slope()) {
		// Normals need the inverse transposed; with the plain basis, uneven scale would tilt them
		// off the surface.
		normal = inverse.basis.xform_inv(normal).normalized();
		// Triangles are hit from behind too.
		const real_t side = normal.dot(to - from) > 0 ? -1 : 1;
		// Keeps the depth along the ray but turns the push to the surface's normal. With a depth
		// of 0.3 and the normal (0.6, 0.8, 0), the end is moved by (0.18, 0.24, 0). Without
		// slipping, it is pushed straight back along the ray.
		on_shape = to + normal * (side * to.distance_to(on_shape));
	}
	if (p_result_function) {
		const Vector3 way_out = (on_shape - to).normalized();
		p_result_function(p_swap ? on_shape : to, p_swap ? to : on_shape, p_swap ? -way_out : way_out, p_userdata);
	}
	return true;
}

void CollisionSolverSW::concave_face_static_callback(void *p_info, ShapeSW *p_face) {
	ConcaveCullInfo &info = *static_cast<ConcaveCullInfo *>(p_info);
	// Whoever wants no contacts has the answer with the first face.
	if (info.collided && !info.result_function) {
		return;
	}
	// Adds to the result, as a face that misses mustn't undo an earlier hit. There is no cached
	// axis to pass, because an axis found for one face says little about the next.
	info.collided |= sat_calculate_penetration(info.shape_A, info.transform_A, p_face, info.transform_B, info.result_function,
			info.userdata, info.swap, nullptr, info.margin_A, info.margin_B);
}

bool CollisionSolverSW::solve_static_concave(const ShapeSW *p_shape_a, const Transform &p_transform_a, const ShapeSW *p_shape_b,
		const Transform &p_transform_b, ContactResultFunction p_result_function, void *p_userdata, bool p_swap, real_t p_margin_a,
		real_t p_margin_b) {
	ConcaveCullInfo info = { p_shape_a, p_transform_a, p_transform_b, p_result_function, p_userdata, p_swap, p_margin_a, p_margin_b };
	const AABB box = LocalBox(p_transform_b).of_shape(p_shape_a, p_transform_a, p_margin_a);
	static_cast<const ConcaveShapeSW *>(p_shape_b)->cull(box, concave_face_static_callback, &info);
	return info.collided;
}

bool CollisionSolverSW::solve_static(const ShapeSW *p_shape_a, const Transform &p_transform_a, const ShapeSW *p_shape_b,
		const Transform &p_transform_b, ContactResultFunction p_result_function, void *p_userdata, Vector3 *r_sep_axis, real_t p_margin_a,
		real_t p_margin_b) {
	if (p_shape_a->is_empty() || p_shape_b->is_empty()) {
		return false;
	}
	// The branches below look for planes and rays only in the first place and for concave shapes
	// in the second, so they depend on planes and rays having the lowest type values and concave
	// shapes the highest.
	const bool swap = p_shape_a->get_type() > p_shape_b->get_type();
	const ShapeSW *first = swap ? p_shape_b : p_shape_a, *second = swap ? p_shape_a : p_shape_b;
	const Transform &first_transform = swap ? p_transform_b : p_transform_a, &second_transform = swap ? p_transform_a : p_transform_b;
	const PhysicsServer::ShapeType type = first->get_type(), second_type = second->get_type();

	if (type == PhysicsServer::SHAPE_PLANE) {
		// Two planes, or a plane and a ray, never collide; neither do two rays or two concave
		// shapes further down.
		return second_type != PhysicsServer::SHAPE_PLANE && second_type != PhysicsServer::SHAPE_RAY &&
				solve_static_plane(static_cast<const PlaneShapeSW *>(first), first_transform, second, second_transform, p_result_function,
						p_userdata, swap, p_margin_a + p_margin_b);
	}
	if (type == PhysicsServer::SHAPE_RAY) {
		return second_type != PhysicsServer::SHAPE_RAY &&
				solve_static_ray(static_cast<const RayShapeSW *>(first), first_transform, second, second_transform, p_result_function,
						p_userdata, swap);
	}
	if (second->is_concave()) {
		// The margins stay with the caller's order: it grows the shape that it asks for, and only that.
		return !first->is_concave() &&
				solve_static_concave(
						first, first_transform, second, second_transform, p_result_function, p_userdata, swap, p_margin_a, p_margin_b);
	}
	// Takes the caller's order, not the sorted one, so that the cached axis keeps its meaning
	// between calls. The other branches leave that axis untouched.
	return sat_calculate_penetration(
			p_shape_a, p_transform_a, p_shape_b, p_transform_b, p_result_function, p_userdata, false, r_sep_axis, p_margin_a, p_margin_b);
}

// Returns true when the shape reaches the plane, which solve_distance turns around for its own
// result.
bool CollisionSolverSW::solve_distance_plane(const PlaneShapeSW *p_plane, const Transform &p_plane_transform, const ShapeSW *p_shape,
		const Transform &p_transform, Vector3 &r_on_plane, Vector3 &r_on_shape) {
	const Plane plane = p_plane_transform.xform(p_plane->get_plane());
	const PlaneSupports supports(p_shape, p_transform, plane);
	const int support_count = supports.count;
	if (supports.type == ShapeSW::FEATURE_CIRCLE) {
		FAIL_IF_V(support_count != 3, false);
	}
	Vector3 closest;
	real_t closest_distance = 0;
	bool collided = false;
	for (int i = 0; i < support_count; ++i) {
		const real_t distance = plane.distance_to(supports.points[i]);
		// The lowest signed distance wins, so for a shape that went through, this is the deepest
		// point. Distances of 0.5, -0.2 and 0.1 end with -0.2 and a collision. Unlike in
		// solve_static_plane, touching counts.
		if (i == 0 || distance < closest_distance) {
			closest = supports.points[i];
			closest_distance = distance;
			collided |= distance <= 0;
		}
	}
	r_on_plane = plane.project(closest);
	r_on_shape = closest;
	return collided;
}

void CollisionSolverSW::concave_face_distance_callback(void *p_info, ShapeSW *p_face) {
	ConcaveCullInfo &info = *static_cast<ConcaveCullInfo *>(p_info);
	if (info.collided) {
		return;
	}
	if (!info.wants_points) {
		// Most triangles lie on the far side of their own plane.
		const FaceShapeSW *face = static_cast<const FaceShapeSW *>(p_face);
		const Vector3 normal = info.transform_B.basis.xform(face->normal);
		const bool is_above = normal.dot(info.transform_A.origin - info.transform_B.xform(face->vertex[0])) > 0;
		// The direction leads from A towards the triangle: its normal, turned away from the side
		// where A's origin is. The convex pair in solve_distance passes B's origin as seen from A
		// for the same role.
		info.collided = !gjk_epa_is_apart(info.shape_A, info.transform_A, face, info.transform_B, is_above ? -normal : normal);
		return;
	}
	Vector3 a, b;
	info.collided = !gjk_epa_calculate_distance(info.shape_A, info.transform_A, p_face, info.transform_B, a, b);
	// Keeps the nearest pair over all faces; the first one has nothing to be compared with.
	if (!info.collided && (!info.tested || a.distance_squared_to(b) < info.closest_A.distance_squared_to(info.closest_B))) {
		info.closest_A = a;
		info.closest_B = b;
		info.tested = true;
	}
}

bool CollisionSolverSW::solve_distance(const ShapeSW *p_shape_a, const Transform &p_transform_a, const ShapeSW *p_shape_b,
		const Transform &p_transform_b, Vector3 *r_points, const AABB &p_concave_hint) {
	// Only B may be concave. The false returned here looks the same as an overlap.
	if (p_shape_a->is_concave()) {
		return false;
	}
	Vector3 unwanted_points[2];
	// Gives the plane and empty cases somewhere to write, so they needn't ask whether points are
	// wanted.
	Vector3 *points = r_points ? r_points : unwanted_points;
	if (p_shape_a->is_empty() || p_shape_b->is_empty()) {
		points[0] = points[1] = Vector3();
		return true;
	}
	if (p_shape_b->get_type() == PhysicsServer::SHAPE_PLANE) {
		return !solve_distance_plane(
				static_cast<const PlaneShapeSW *>(p_shape_b), p_transform_b, p_shape_a, p_transform_a, points[1], points[0]);
	}
	if (p_shape_a->get_type() == PhysicsServer::SHAPE_PLANE) {
		return !solve_distance_plane(
				static_cast<const PlaneShapeSW *>(p_shape_a), p_transform_a, p_shape_b, p_transform_b, points[0], points[1]);
	}

	// Near the world's origin, where floats are exact.
	const Vector3 origin = p_transform_a.origin;
	const Transform transform_a(p_transform_a.basis), transform_b(p_transform_b.basis, p_transform_b.origin - origin);
	if (p_shape_b->is_concave()) {
		ConcaveCullInfo info = { p_shape_a, transform_a, transform_b };
		info.wants_points = r_points;
		const LocalBox local_box(transform_b);
		// A hint equal to the default box counts as none. A real one is moved along with the
		// shapes, and only triangles the cull finds for it can supply the closest points.
		const AABB box = p_concave_hint == AABB() ? local_box.of_shape(p_shape_a, transform_a, 0)
												  : local_box.of_box(AABB(p_concave_hint.position - origin, p_concave_hint.size));
		static_cast<const ConcaveShapeSW *>(p_shape_b)->cull(box, concave_face_distance_callback, &info);
		if (info.collided) {
			return false;
		}
		// Either the cull brought no triangle or no points were wanted, in which case this is
		// never set. Both mean apart, with zeros for points.
		if (!info.tested) {
			points[0] = points[1] = Vector3();
			return true;
		}
		points[0] = info.closest_A;
		points[1] = info.closest_B;
	} else if (!r_points) {
		return gjk_epa_is_apart(p_shape_a, transform_a, p_shape_b, transform_b, transform_b.origin);
	} else if (!gjk_epa_calculate_distance(p_shape_a, transform_a, p_shape_b, transform_b, points[0], points[1])) {
		return false;
	}
	// Takes the points back to the world, undoing the shift that put A at zero.
	points[0] += origin;
	points[1] += origin;
	return true;
}
