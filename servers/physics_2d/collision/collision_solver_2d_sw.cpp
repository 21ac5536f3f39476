/*
 * Tells whether two placed shapes touch by handing the pair to the routine that fits their types.
 * solve puts the shape of the lower type first, so that a routine knows what its first side is,
 * and the report turns the points back to the caller's order. Lines are measured against the other
 * shape's support points and rays are cut with its outline. A concave shape is taken apart into
 * pieces, which go through the same separating-axis test as a plain convex pair.
 */
#include "servers/physics_2d/collision/collision_solver_2d_sw.h"

#include "servers/physics_2d/collision/collision_solver_2d_sat.h"
#include "servers/physics_2d/collision/shape_2d_sw.h"

// One side of the call.
struct SolverSide2D {
	const Shape2DSW *shape;
	const Transform2D &transform;
	const Vector2 &motion;
	real_t margin;
};

struct SolverReport2D {
	CollisionSolver2DSW::ResultCallback result_callback;
	void *userdata;
	// The first side here is the caller's second.
	bool swap;

	void operator()(const Vector2 &p_first, const Vector2 &p_second) const {
		// Without a callback the contacts end here, so the routines can report freely and still
		// return the answer.
		if (result_callback) {
			result_callback(swap ? p_second : p_first, swap ? p_first : p_second, userdata);
		}
	}
};

// A line stands still.
static bool solve_static_line(const SolverSide2D &p_line, const SolverSide2D &p_other, const SolverReport2D &p_report) {
	const LineShape2DSW *line = static_cast<const LineShape2DSW *>(p_line.shape);
	const Vector2 n = p_line.transform.basis_xform(line->normal).normalized();
	const real_t d = n.dot(p_line.transform.xform(line->normal * line->distance));
	Vector2 supports[2];
	int support_count = 0;
	// The direction goes into the other shape's space and back to length one, because get_supports
	// compares it with thresholds for unit vectors.
	p_other.shape->get_supports(p_other.transform.basis_xform_inv(-n).normalized(), supports, support_count);
	bool found = false;
	// Where the other one comes nearest on its way, by as much nearer as the margins say.
	const Vector2 reach = (n.dot(p_other.motion) < 0 ? p_other.motion : Vector2()) - n * (p_line.margin + p_other.margin);
	for (int i = 0; i < support_count; ++i) {
		const Vector2 point = p_other.transform.xform(supports[i]) + reach;
		const real_t height = n.dot(point);
		// With n = (0, -1), d = 0 and a point at (3, 2) the height is -2, so the contact joins (3,
		// 0) on the line with (3, 2).
		if (height < d) {
			found = true;
			p_report(point + n * (d - height), point);
		}
	}
	return found;
}

static bool solve_ray_shape(
		const SolverSide2D &p_ray, const SolverSide2D &p_other, const SolverReport2D &p_report, Vector2 *r_separation_axis) {
	const RayShape2DSW *ray = static_cast<const RayShape2DSW *>(p_ray.shape);
	const Vector2 from = p_ray.transform[2];
	Vector2 to = from + p_ray.transform[1] * ray->length;
	if (p_ray.motion != Vector2()) {
		// The ray's way lengthens it, but a way back doesn't shorten it.
		const Vector2 direction = (to - from).normalized();
		// A ray from (0, 0) to (0, 10) that moves by (3, 4) reaches to (0, 14); moved by (0, -4)
		// it still ends at (0, 10).
		to += direction * MAX(real_t(0), direction.dot(p_ray.motion));
	}
	const Transform2D inverse = p_other.transform.affine_inverse();
	Vector2 point, normal;
	if (!p_other.shape->intersect_segment(inverse.xform(from), inverse.xform(to), point, normal)) {
		if (r_separation_axis) {
			*r_separation_axis = p_ray.transform[1].normalized();
		}
		return false;
	}
	point = p_other.transform.xform(point);
	// The normal goes through the transposed inverse, which keeps it upright on the surface even
	// under uneven scale.
	if (ray->slips_on_slope) {
		// Leaves along the surface's normal instead of along the ray.
		point = to + inverse.basis_xform_inv(normal).normalized() * to.distance_to(point);
	}
	p_report(to, point);
	return true;
}

struct ConcaveTestContext2D {
	const SolverSide2D &convex;
	const SolverSide2D &concave;
	const SolverReport2D &report;
	Vector2 *separation_axis;
	bool collided;
};

static void concave_shape_callback(void *p_userdata, const Shape2DSW *p_piece) {
	ConcaveTestContext2D &context = *static_cast<ConcaveTestContext2D *>(p_userdata);
	const SolverReport2D &report = context.report;
	// Once a piece has touched and nobody listens, further pieces can't change the answer. With a
	// callback they are still tested, since they may add contacts.
	if (context.collided && !report.result_callback) {
		return;
	}
	context.collided |= sat_2d_calculate_penetration(context.convex.shape, context.convex.transform, context.convex.motion, p_piece,
			context.concave.transform, Vector2(), report.result_callback, report.userdata, report.swap, context.separation_axis,
			context.convex.margin, context.concave.margin);
}

// Tests the pieces under the rectangle that the convex shape covers on its way, seen from the concave one.
static bool solve_concave_shape(
		const SolverSide2D &p_convex, const SolverSide2D &p_concave, const SolverReport2D &p_report, Vector2 *r_separation_axis) {
	Transform2D relative = p_convex.transform;
	relative[2] -= p_concave.transform[2];
	const real_t margin = p_convex.margin + p_concave.margin;
	const Transform2D &xform = p_concave.transform;
	const real_t determinant = xform.basis_determinant();
	// Of the inverse.
	const Vector2 rows[2] = { xform[1].tangent() / determinant, xform[0].tangent() / -determinant };
	Rect2 local_aabb;
	for (int i = 0; i < 2; ++i) {
		const real_t scale = rows[i].length();
		real_t min = 0, max = 0;
		// The margin is a world length, so the projection uses an axis of length one, and scale
		// then brings both into the concave shape's units. When that shape is scaled by 2, the
		// first row is (0.5, 0): a stretch from 10 to 14 with margin 1 becomes position 4.5 and
		// size 3.
		p_convex.shape->project_cast_onto_axis(p_convex.motion, rows[i] / scale, relative, min, max);
		local_aabb.position[i] = (min - margin) * scale;
		local_aabb.size[i] = (max - min + 2 * margin) * scale;
	}
	ConcaveTestContext2D context{ p_convex, p_concave, p_report, r_separation_axis, false };
	static_cast<const ConcaveShape2DSW *>(p_concave.shape)->cull(local_aabb, concave_shape_callback, &context);
	return context.collided;
}

// A polygon that was given no points lies nowhere.
static bool _is_nowhere(const Shape2DSW *p_shape, int p_type) {
	return (p_type == Physics2DServer::SHAPE_CONVEX_POLYGON && static_cast<const ConvexPolygonShape2DSW *>(p_shape)->points.empty()) ||
			(p_type == Physics2DServer::SHAPE_CONCAVE_POLYGON && static_cast<const ConcavePolygonShape2DSW *>(p_shape)->points.empty());
}

bool CollisionSolver2DSW::solve(const Shape2DSW *p_shape_a, const Transform2D &p_transform_a, const Vector2 &p_motion_a,
		const Shape2DSW *p_shape_b, const Transform2D &p_transform_b, const Vector2 &p_motion_b, ResultCallback p_result_callback,
		void *p_userdata, Vector2 *r_separation_axis, real_t p_margin_a, real_t p_margin_b) {
	const SolverSide2D a{ p_shape_a, p_transform_a, p_motion_a, p_margin_a };
	const SolverSide2D b{ p_shape_b, p_transform_b, p_motion_b, p_margin_b };
	// In the order of their types: lines, rays, what is convex, what is concave.
	const SolverReport2D report{ p_result_callback, p_userdata, p_shape_a->get_type() > p_shape_b->get_type() };
	// A circle given as A and a line given as B go on as second and first. Equal types keep the
	// caller's order.
	const SolverSide2D &first = report.swap ? b : a, &second = report.swap ? a : b;
	const int type = first.shape->get_type(), second_type = second.shape->get_type();
	// This has to come before the routines, since get_supports fails on a polygon without points.
	if (_is_nowhere(first.shape, type) || _is_nowhere(second.shape, second_type)) {
		return false;
	}
	if (type == Physics2DServer::SHAPE_LINE) {
		return second_type > Physics2DServer::SHAPE_RAY && solve_static_line(first, second, report);
	}
	if (type == Physics2DServer::SHAPE_RAY) {
		return second_type > Physics2DServer::SHAPE_RAY && solve_ray_shape(first, second, report, r_separation_axis);
	}
	// The order of types puts a lone concave shape second, so a concave first side means that both
	// are, and such a pair counts as apart.
	if (second.shape->is_concave()) {
		return !first.shape->is_concave() && solve_concave_shape(first, second, report, r_separation_axis);
	}
	// The bare callback goes along with swap, because this test exchanges the points itself.
	return sat_2d_calculate_penetration(first.shape, first.transform, first.motion, second.shape, second.transform, second.motion,
			p_result_callback, p_userdata, report.swap, r_separation_axis, first.margin, second.margin);
}
