#include "servers/physics/shape_query_sw.h"

#include "servers/physics/body_sw.h"
#include "servers/physics/collision_solver_sw.h"

Vector3 PlacedShapeSW::get_velocity_at(const Vector3 &p_point) const {
	if (object->get_type() != CollisionObjectSW::TYPE_BODY) {
		return Vector3();
	}
	return static_cast<const BodySW *>(object)->get_velocity_in_local_point(p_point - object->get_transform().origin);
}

void RestContactSW::add_contact(const Vector3 &p_point_a, const Vector3 &p_point_b, void *p_userdata) {
	RestContactSW *best = static_cast<RestContactSW *>(p_userdata);
	const Vector3 way = p_point_b - p_point_a;
	const real_t length = way.length();
	if (length < best->min_allowed_depth || length <= best->depth) {
		return;
	}
	best->depth = length;
	best->point = p_point_b;
	best->normal = way / length;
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
		const ShapeSW *p_shape, const Transform &p_transform, const Vector3 &p_motion, const PlacedShapeSW &p_other, const AABB &p_hint) {
	const auto is_apart = [&](const ShapeSW *p_moved) {
		return CollisionSolverSW::solve_distance(p_moved, p_transform, p_other.shape, p_other.transform, point_a, point_b, p_hint);
	};
	MotionShapeSW swept(p_shape);
	const Vector3 local_motion = p_transform.affine_inverse().basis.xform(p_motion);
	swept.motion = local_motion;
	if (is_apart(&swept)) {
		return MISSES;
	}
	if (!is_apart(p_shape)) {
		return TOUCHES_AT_START;
	}
	constexpr int HALVINGS = 8;
	safe = 0;
	unsafe = 1;
	for (int i = 0; i < HALVINGS; i++) {
		const real_t middle = (safe + unsafe) * real_t(0.5);
		swept.motion = local_motion * middle;
		(is_apart(&swept) ? safe : unsafe) = middle;
	}
	return HITS;
}
