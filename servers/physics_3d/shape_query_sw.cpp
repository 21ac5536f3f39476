#include "servers/physics_3d/shape_query_sw.h"

#include "servers/physics_3d/body_sw.h"
#include "servers/physics_3d/collision/collision_solver_sw.h"

Vector3 PlacedShapeSW::get_velocity_at(const Vector3 &p_point) const {
	if (object->get_type() != CollisionObjectSW::TYPE_BODY) {
		return Vector3();
	}
	return static_cast<const BodySW *>(object)->get_velocity_in_local_point(p_point - object->get_transform().origin);
}

void RestContactSW::add_contact(const Vector3 &p_point_a, const Vector3 &p_point_b, const Vector3 &p_way_out, void *p_userdata) {
	RestContactSW *best = static_cast<RestContactSW *>(p_userdata);
	const Vector3 way = p_point_b - p_point_a;
	const real_t length = way.length();
	// Below 0 when the points don't face each other: the shapes touch all the same.
	const real_t depth = p_way_out.dot(way);
	if (length == 0 || length < best->min_allowed_depth || (best->object && depth <= best->depth)) {
		return;
	}
	best->depth = depth;
	best->point = p_point_b;
	best->normal = p_way_out;
	best->object = best->candidate->object;
	best->shape = best->candidate->index;
	best->best_local_shape = best->local_shape;
	best->velocity = best->candidate->get_velocity_at(p_point_b);
}

// The space that a convex shape passes through on its way, for distance tests only.
class MotionShapeSW final : public ShapeSW {
	const ShapeSW *shape;

public:
	// In the shape's own axes.
	Vector3 motion;

	explicit MotionShapeSW(const ShapeSW *p_shape) : shape(p_shape) { configure(AABB()); }

	PhysicsServer::ShapeType get_type() const override { return PhysicsServer::SHAPE_CONVEX_POLYGON; }
	void project_range(const Vector3 &p_normal, const Transform &p_transform, real_t &r_min, real_t &r_max) const override {
		real_t end_min, end_max;
		shape->project_range(p_normal, p_transform, r_min, r_max);
		shape->project_range(p_normal, p_transform.translated(motion), end_min, end_max);
		r_min = MIN(r_min, end_min);
		r_max = MAX(r_max, end_max);
	}
	Vector3 get_support(const Vector3 &p_direction) const override {
		const Vector3 support = shape->get_support(p_direction);
		return p_direction.dot(motion) > 0 ? support + motion : support;
	}
	void get_supports(const Vector3 &p_direction, int p_max, Vector3 *r_points, int &r_amount, FeatureType &r_type) const override {
		r_amount = 0;
	}
	Vector3 get_closest_point_to(const Vector3 &p_point) const override { return p_point; }
	bool intersect_segment(const Vector3 &p_begin, const Vector3 &p_end, Vector3 &r_point, Vector3 &r_normal) const override {
		return false;
	}
	bool intersect_point(const Vector3 &p_point) const override { return false; }
	Vector3 get_moment_of_inertia(real_t p_mass) const override { return Vector3(); }
	void set_data(const Variant &p_data) override {}
	Variant get_data() const override { return Variant(); }
};

SweepSW::Result SweepSW::run(
		const ShapeSW *p_shape, const Transform &p_transform, const Vector3 &p_motion, const PlacedShapeSW &p_other, real_t p_limit) {
	constexpr real_t PRECISION = real_t(1) / 256;
	const AABB start = p_transform.xform(p_shape->get_aabb());
	// Most of what lies in the box around the way is not in the way of the shape's own box.
	const AABB &other_box = p_other.object->get_shape_aabb(p_other.index);
	const Vector3 center = start.position + start.size * real_t(0.5);
	const AABB obstacle(other_box.position - start.size * real_t(0.5), other_box.size + start.size);
	if (!obstacle.grow(CMP_EPSILON).intersects_segment(center, center + p_motion * p_limit)) {
		return MISSES;
	}

	MotionShapeSW swept(p_shape);
	const Vector3 local_motion = p_transform.affine_inverse().basis.xform(p_motion);
	// A contact lies within the precision of the way to it.
	const real_t reach = p_motion.length() * PRECISION + real_t(0.01);

	const auto is_apart = [&](real_t p_from, real_t p_to, real_t p_reach, Vector3 *r_points) {
		swept.motion = local_motion * (p_to - p_from);
		const AABB box(start.position + p_motion * p_from, start.size);
		return CollisionSolverSW::solve_distance(&swept, Transform(p_transform.basis, p_transform.origin + p_motion * p_from),
				p_other.shape, p_other.transform, r_points, box.merge(AABB(start.position + p_motion * p_to, start.size)).grow(p_reach));
	};
	// Where the last part that is known to be free begins.
	real_t free_from = 0;
	const auto is_free = [&](real_t p_to) {
		if (!is_apart(safe, p_to, reach, nullptr)) {
			return false;
		}
		free_from = safe;
		safe = p_to;
		return true;
	};
	// The box around a whole way may hold many triangles that lie far from it, those around its parts hold few.
	const real_t part = p_other.shape->is_concave() ? real_t(1) / 16 : real_t(1);
	safe = 0;
	while (safe < p_limit && is_free(MIN(safe + part, p_limit))) {
	}
	if (safe >= p_limit) {
		return MISSES;
	}
	if (safe == 0 &&
			!CollisionSolverSW::solve_distance(
					p_shape, p_transform, p_other.shape, p_other.transform, wants_points ? points : nullptr, start.grow(reach))) {
		return TOUCHES_AT_START;
	}
	unsafe = safe + part;
	while (unsafe - safe > PRECISION) {
		const real_t middle = (safe + unsafe) * real_t(0.5);
		if (middle >= p_limit || !is_free(middle)) {
			unsafe = middle;
		}
	}
	if (wants_points && safe > 0) {
		// The search for points takes the smallest gaps for none: then they are those from a little before.
		real_t from = free_from, to = safe, point_reach = reach;
		while (!is_apart(from, to, point_reach, points) && to > 0) {
			from = to = MAX(to - PRECISION, real_t(0));
			point_reach += reach;
		}
	}
	return HITS;
}
