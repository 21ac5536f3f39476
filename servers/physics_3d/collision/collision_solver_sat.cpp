#include "servers/physics_3d/collision/collision_solver_sat.h"

#include "servers/physics_3d/collision/gjk_epa.h"

namespace {

// Two shapes, the one of the lesser type first.
struct SatPair {
	const ShapeSW *shape_A;
	const Transform &transform_A;
	real_t margin_A;
	const ShapeSW *shape_B;
	const Transform &transform_B;
	real_t margin_B;
	ContactPairCallback &callback;
};

// One test of a pair: it is shown axis after axis and keeps the one with the least overlap. Among equal ones the first stays, so the
// order of axes decides what contacts look like. Axes wait until there are four, which cost hardly more than one.
template <typename ShapeA, typename ShapeB, bool with_margin>
class SatPairTest {
	real_t best_depth = 1e15;
	// The way out for A.
	Vector3 best_axis;
	// Axes that wait to be tried, of any length.
	Vector3x4 _axes;
	int axis_count = 0;
	const Vector3 _offset;
	const real_t margin;
	const real_t _margin_A;
	const real_t _margin_B;
	ContactPairCallback &_callback;

	// How far A must go, along each axis and against it, to leave B: below 0 when the axis separates the shapes. What is no number
	// separates nothing.
	template <typename V, typename S>
	void _get_ways_out(const V &p_axis, S &r_along, S &r_against) const {
		S min_A, max_A, min_B, max_B;
		shape_A.get_range(xform_inv(transform_A.basis, p_axis), min_A, max_A);
		shape_B.get_range(xform_inv(transform_B.basis, p_axis), min_B, max_B);
		const S distance = p_axis.dot(_offset);
		r_along = max_B - min_A + distance;
		r_against = max_A - min_B - distance;
		if constexpr (with_margin) {
			r_along += margin;
			r_against += margin;
		}
	}

	bool _take_axis(const Vector3 &p_axis) {
		real_t along, against;
		_get_ways_out(p_axis, along, against);
		if (along < 0 || against < 0) {
			return false;
		}
		if (MIN(along, against) < best_depth) {
			best_depth = MIN(along, against);
			best_axis = along < against ? p_axis : -p_axis;
		}
		return true;
	}

	// False when one of the axes that wait separates the shapes. The depths are those of the first axes.
	bool _take_waiting_axes(Real4 &r_depths, Real4 &r_longer_ways) {
		for (int i = axis_count; i < 4; ++i) {
			_axes.set(i, _axes.get(0));
		}
		axis_count = 0;
		const Real4 squared = _axes.dot(_axes);
		const Mask4 is_zero = !(squared > real4(0));
		if (any(is_zero)) {
			// Points on top of each other, edges that run the same way: any axis will do.
			_axes.x = select(is_zero, real4(0), _axes.x);
			_axes.y = select(is_zero, real4(1), _axes.y);
			_axes.z = select(is_zero, real4(0), _axes.z);
		}
		const Vector3x4 axes = _axes * (real4(1) / square_root(select(is_zero, real4(1), squared)));
		Real4 along, against;
		_get_ways_out(axes, along, against);
		r_depths = lesser(along, against);
		r_longer_ways = greater(along, against);
		if (any(r_depths < real4(0))) {
			return false;
		}
		if (any(r_depths < real4(best_depth))) {
			for (int i = 0; i < 4; ++i) {
				if (r_depths[i] < best_depth) {
					best_depth = r_depths[i];
					best_axis = along[i] < against[i] ? axes.get(i) : -axes.get(i);
				}
			}
		}
		return true;
	}
	bool _take_waiting_axes() {
		Real4 depths, longer_ways;
		return axis_count == 0 || _take_waiting_axes(depths, longer_ways);
	}

	// An axis that the penetration query found. One that separates is no proof: the query has its own accuracy.
	static void check_witness_axis(const Vector3 &p_point_A, const Vector3 &p_point_B, const Vector3 &, void *p_test) {
		SatPairTest &test = *static_cast<SatPairTest *>(p_test);
		const Vector3 line = p_point_B - p_point_A;
		const real_t length = line.length();
		if (length > 0 && test.best_depth - length > 0.001) {
			test._take_axis(line / length);
		}
	}

	void _get_supports(
			const ShapeSW &p_shape, const Transform &p_transform, const Vector3 &p_direction, real_t p_margin, SupportSet &r_set) {
		p_shape.get_supports(
				p_transform.basis.xform_inv(p_direction).normalized(), ShapeSW::MAX_SUPPORTS, r_set.points, r_set.count, r_set.type);
		for (int i = 0; i < r_set.count; ++i) {
			r_set.points[i] = p_transform.xform(r_set.points[i]);
			if constexpr (with_margin) {
				r_set.points[i] += p_direction * p_margin;
			}
		}
	}

public:
	const ShapeA &shape_A;
	const Transform &transform_A;
	const ShapeB &shape_B;
	const Transform &transform_B;

	explicit SatPairTest(const SatPair &p_pair) :
			_offset(p_pair.transform_B.origin - p_pair.transform_A.origin), margin(p_pair.margin_A + p_pair.margin_B),
			_margin_A(p_pair.margin_A), _margin_B(p_pair.margin_B), _callback(p_pair.callback),
			shape_A(*static_cast<const ShapeA *>(p_pair.shape_A)), transform_A(p_pair.transform_A),
			shape_B(*static_cast<const ShapeB *>(p_pair.shape_B)), transform_B(p_pair.transform_B) {}

	// All of these say false when an axis separates the shapes, which ends the test.

	// Where the shapes parted last time, they are often still apart.
	bool check_cached_axis() {
		return !_callback.cached_axis || *_callback.cached_axis == Vector3() || _take_axis(Vector3(*_callback.cached_axis));
	}
	// Of any length.
	bool check_axis(const Vector3 &p_axis) {
		_axes.set(axis_count++, p_axis);
		return axis_count < 4 || _take_waiting_axes();
	}
	// Between a point and the line of an edge: at right angles to the edge, with the offset from any of its points.
	bool check_point_to_edge(const Vector3 &p_offset, const Vector3 &p_edge) { return check_axis(p_offset.cross(p_edge).cross(p_edge)); }
	// What the least overlap can't exceed, after all axes so far and one that is no candidate itself.
	bool find_depth_bound(const Vector3 &p_axis, real_t &r_bound) {
		if (!_take_waiting_axes()) {
			return false;
		}
		real_t along, against;
		_get_ways_out(p_axis.normalized(), along, against);
		r_bound = MIN(MIN(along, against), best_depth);
		return !(r_bound < 0);
	}
	// The three directions of a box.
	bool check_box_faces(const Basis &p_basis) {
		return check_axis(p_basis.get_axis(0)) && check_axis(p_basis.get_axis(1)) && check_axis(p_basis.get_axis(2));
	}
	// Across an edge of one shape, between it and the round parts of the other: no list has the axis, but a search around the edge finds
	// the least overlap.
	bool check_around_edge(const Vector3 &p_edge) {
		if (!_take_waiting_axes()) {
			return false;
		}
		constexpr int COUNT = 8;
		constexpr real_t STEP = Math_PI / COUNT;
		const Vector3 edge = p_edge.normalized();
		const Vector3 u = edge.cross(std::abs(edge.x) < real_t(0.6) ? Vector3(1, 0, 0) : Vector3(0, 1, 0)).normalized(), v = edge.cross(u);
		// Half the way round is enough: an axis counts in both directions.
		Vector3 axes[COUNT];
		real_t depths[COUNT];
		real_t extent = 0;
		for (int i = 0; i < COUNT; i += 4) {
			for (int j = i; j < i + 4; ++j) {
				axes[j] = u * std::cos(j * STEP) + v * std::sin(j * STEP);
				_axes.set(j - i, axes[j]);
			}
			axis_count = 4;
			Real4 four_depths, longer_ways;
			if (!_take_waiting_axes(four_depths, longer_ways)) {
				return false;
			}
			for (int j = 0; j < 4; ++j) {
				depths[i + j] = four_depths[j];
				extent = MAX(longer_ways[j], extent);
			}
		}
		for (int i = 0; i < COUNT; ++i) {
			// Turning an axis changes the overlap by no more than the angle times the extent.
			if (depths[i] > depths[(i + 1) % COUNT] || depths[i] > depths[(i + COUNT - 1) % COUNT] ||
					depths[i] - extent * STEP * real_t(0.5) > best_depth) {
				continue;
			}
			Vector3 best = axes[i];
			real_t least = depths[i];
			for (real_t step = STEP * real_t(0.5); step > real_t(0.005); step *= real_t(0.3)) {
				const Vector3 center = best, side = edge.cross(best) * step;
				const Vector3 tries[] = { center + side, center - side, center + side * real_t(0.5), center - side * real_t(0.5) };
				for (int j = 0; j < 4; ++j) {
					_axes.set(j, tries[j]);
				}
				axis_count = 4;
				Real4 four_depths, longer_ways;
				if (!_take_waiting_axes(four_depths, longer_ways)) {
					return false;
				}
				for (int j = 0; j < 4; ++j) {
					if (four_depths[j] < least) {
						least = four_depths[j];
						best = tries[j].normalized();
					}
				}
			}
		}
		return true;
	}
	// Between the points where the shapes come closest. It counts for round shapes and margins only: they can be apart where their
	// cores have no face or edge to show for it. A sphere's core is its center, a capsule's its axis.
	bool check_closest_points(real_t p_radius_A = 0) {
		Vector3 point_A, point_B;
		return !gjk_epa_calculate_distance(&shape_A, transform_A, &shape_B, transform_B, point_A, point_B, -p_radius_A) ||
				check_axis(point_A - point_B);
	}
	// For curved shapes that no list of axes serves. False when the query finds them apart.
	bool check_penetration() {
		if (!_take_waiting_axes()) {
			return false;
		}
		// Where they hardly touch, the query may miss it: only an axis proves that they are apart.
		if (!gjk_epa_calculate_penetration(
					&shape_A, transform_A, &shape_B, transform_B, check_witness_axis, this, false, _margin_A, _margin_B, 0.002) &&
				!(check_closest_points() && _take_waiting_axes())) {
			return false;
		}
		// The query looks at curves as polytopes, and needs no fine ones.
		return refine_axis();
	}
	// Looks for a better axis near the best one.
	bool refine_axis() {
		if (!_take_waiting_axes()) {
			return false;
		}
		constexpr int MAX_STEPS = 24;
		real_t step = 0.1;
		for (int i = 0; i < MAX_STEPS && step > real_t(0.003); ++i) {
			const Vector3 axis = best_axis;
			const real_t depth = best_depth;
			const Vector3 u = axis.cross(std::abs(axis.x) < real_t(0.6) ? Vector3(1, 0, 0) : Vector3(0, 1, 0)).normalized() * step;
			const Vector3 v = axis.cross(u);
			if (!check_axis(axis + u) || !check_axis(axis - u) || !check_axis(axis + v) || !check_axis(axis - v)) {
				return false;
			}
			step *= best_depth < depth ? real_t(1) : real_t(0.4);
		}
		return true;
	}

	// Ends a test that no axis has ended.
	void emit_contacts() {
		if (!_take_waiting_axes() || best_axis == Vector3()) {
			return;
		}
		_callback.collided = true;
		if (_callback.cached_axis) {
			*_callback.cached_axis = best_axis;
		}
		if (!_callback.result_function) {
			return;
		}
		SupportSet supports_A, supports_B;
		_get_supports(shape_A, transform_A, -best_axis, _margin_A, supports_A);
		_get_supports(shape_B, transform_B, best_axis, _margin_B, supports_B);
		_callback.normal = best_axis;
		_generate_contacts_from_supports(supports_A, supports_B, _callback);
	}
};

// The corners of a box that is placed.
struct BoxCorners {
	Vector3 corners[8];

	BoxCorners(const BoxShapeSW &p_box, const Transform &p_transform) {
		const Vector3 &h = p_box.get_half_extents();
		for (int i = 0; i < 8; ++i) {
			corners[i] = p_transform.xform(Vector3(i & 4 ? h.x : -h.x, i & 2 ? h.y : -h.y, i & 1 ? h.z : -h.z));
		}
	}
};

struct PlacedFace {
	Vector3 corners[3];
	Vector3 edges[3];
	// Of any length.
	Vector3 normal;

	PlacedFace(const FaceShapeSW &p_face, const Transform &p_transform) {
		for (int i = 0; i < 3; ++i) {
			corners[i] = p_transform.xform(p_face.vertex[i]);
		}
		for (int i = 0; i < 3; ++i) {
			edges[i] = corners[(i + 1) % 3] - corners[i];
		}
		normal = edges[0].cross(edges[2]);
	}
};

// Turns the normals of faces: under uneven scale they don't go where the corners go.
struct NormalBasis {
	Basis cofactors;

	explicit NormalBasis(const Basis &p_basis) {
		const Vector3 x = p_basis.get_axis(0), y = p_basis.get_axis(1), z = p_basis.get_axis(2);
		// A mirroring basis turns cross products round.
		const real_t side = x.cross(y).dot(z) < 0 ? -1 : 1;
		cofactors = Basis::from_columns(y.cross(z) * side, z.cross(x) * side, x.cross(y) * side);
	}
	Vector3 xform(const Vector3 &p_normal) const { return cofactors.xform(p_normal); }
};

} // namespace

// The corner of a box that looks at a point.
static Vector3 get_corner_towards(const BoxShapeSW &p_box, const Transform &p_transform, const Vector3 &p_point) {
	return p_transform.xform(p_box.get_support(p_transform.xform_inv(p_point)));
}

static Vector3 get_capsule_half_axis(const CapsuleShapeSW &p_capsule, const Transform &p_transform) {
	return p_transform.basis.get_axis(2) * (p_capsule.get_height() * real_t(0.5));
}

// Whether the axes of two cylinders run the same way.
static bool are_parallel(const Vector3 &p_axis_A, const Vector3 &p_axis_B) {
	return std::abs(p_axis_A.cross(p_axis_B).cross(p_axis_B).dot(p_axis_A)) < CMP_EPSILON2;
}

// A ball inside a shape, the larger the better.
struct InnerBall {
	Vector3 center;
	real_t radius = 0;

	explicit InnerBall(const SphereShapeSW &p_sphere) : radius(p_sphere.get_radius()) {}
	explicit InnerBall(const BoxShapeSW &p_box) :
			radius(MIN(MIN(p_box.get_half_extents().x, p_box.get_half_extents().y), p_box.get_half_extents().z)) {}
	explicit InnerBall(const CapsuleShapeSW &p_capsule) : radius(p_capsule.get_radius()) {}
	explicit InnerBall(const CylinderShapeSW &p_cylinder) : radius(MIN(p_cylinder.get_radius(), p_cylinder.get_height() * real_t(0.5))) {}
	explicit InnerBall(const ConvexPolygonShapeSW &p_hull) : center(p_hull.get_inner_center()), radius(p_hull.get_inner_radius()) {}
	explicit InnerBall(const FaceShapeSW &p_face) : center((p_face.vertex[0] + p_face.vertex[1] + p_face.vertex[2]) / real_t(3)) {}
};

// Where a hull can face another shape with less overlap than is known already: its own directions that go far enough towards the other.
// Both shapes hold a ball, and those overlap too deeply along all others. A resting hull has few faces and edges there.
struct HullFront {
	Vector3 towards;
	real_t least;

	bool has(const Vector3 &p_normal) const { return p_normal.dot(towards) >= least; }
	// Some direction between the faces of each edge.
	Mask4 has(const ConvexPolygonShapeSW::Edges &p_edges) const {
		const Real4 most = greater(p_edges.normals[0].dot(towards), p_edges.normals[1].dot(towards));
		return greater(most, most * p_edges.reach) >= real4(least);
	}
};

// The fronts of two shapes, as far as they are hulls. False when the shapes are apart.
template <typename Test>
static bool find_fronts(Test &p_test, HullFront &r_front_A, HullFront &r_front_B) {
	const InnerBall ball_A(p_test.shape_A), ball_B(p_test.shape_B);
	const Vector3 towards_B = p_test.transform_B.xform(ball_B.center) - p_test.transform_A.xform(ball_A.center);
	real_t bound;
	if (!p_test.find_depth_bound(towards_B, bound)) {
		return false;
	}
	// A little less, for rounding. Scale would change the balls: then everything is in front.
	const bool is_rigid = p_test.transform_A.basis.is_orthogonal() && p_test.transform_B.basis.is_orthogonal();
	const real_t least = is_rigid ? ball_A.radius + ball_B.radius - bound - real_t(1e-4) * towards_B.length() : real_t(-1e20);
	r_front_A = { p_test.transform_A.basis.xform_inv(towards_B), least };
	r_front_B = { p_test.transform_B.basis.xform_inv(-towards_B), least };
	return true;
}

template <typename Test>
static bool check_hull_faces(Test &p_test, const ConvexPolygonShapeSW &p_hull, const Transform &p_transform, const HullFront &p_front) {
	const NormalBasis normals(p_transform.basis);
	for (const ConvexMesh::Face &face : p_hull.get_mesh().faces) {
		if (p_front.has(face.plane.normal) && !p_test.check_axis(normals.xform(face.plane.normal))) {
			return false;
		}
	}
	return true;
}

// The axes across the edges of a hull and another edge. They can touch only where that runs between the two faces at the hull's edge, and
// where those look at it: against a vector that leads out of the other shape there, if it has but one edge this way.
template <typename Test>
static bool check_hull_edges(Test &p_test, const ConvexPolygonShapeSW &p_hull, const Transform &p_transform, const HullFront &p_front,
		const Vector3 &p_edge, const Vector3 &p_outwards = Vector3()) {
	const NormalBasis normals(p_transform.basis);
	const Vector3 edge = normals.cofactors.xform_inv(p_edge), outwards = normals.cofactors.xform_inv(p_outwards);
	for (const ConvexPolygonShapeSW::Edges &edges : p_hull.get_edges()) {
		const Mask4 can_touch = (edges.normals[0].dot(edge) * edges.normals[1].dot(edge) < real4(0)) &
				(lesser(edges.normals[0].dot(outwards), edges.normals[1].dot(outwards)) <= real4(0)) & p_front.has(edges);
		if (!any(can_touch)) {
			continue;
		}
		for (int i = 0; i < 4; ++i) {
			if (can_touch[i] && !p_test.check_axis(p_transform.basis.xform(edges.direction.get(i)).cross(p_edge))) {
				return false;
			}
		}
	}
	return true;
}

// The axes of two hulls. Two edges can touch only where the faces of one lie on both sides of the other's edge, and look at it.
template <typename Test>
static bool check_hulls(Test &p_test) {
	const Basis &basis_A = p_test.transform_A.basis, &basis_B = p_test.transform_B.basis;
	const NormalBasis normals_A(basis_A), normals_B(basis_B);
	HullFront front_A, front_B;
	if (!find_fronts(p_test, front_A, front_B) || !check_hull_faces(p_test, p_test.shape_A, p_test.transform_A, front_A) ||
			!check_hull_faces(p_test, p_test.shape_B, p_test.transform_B, front_B)) {
		return false;
	}

	const bool is_mirrored = basis_A.determinant() * basis_B.determinant() < 0;
	for (const ConvexPolygonShapeSW::Edges &edges_A : p_test.shape_A.get_edges()) {
		const Mask4 is_in_front = front_A.has(edges_A);
		if (!any(is_in_front)) {
			continue;
		}
		for (int i = 0; i < 4; ++i) {
			if (!is_in_front[i]) {
				continue;
			}
			const Vector3 edge = basis_A.xform(edges_A.direction.get(i));
			// In B's frame, as its normals and edges see them.
			const Vector3 local_edge = normals_B.cofactors.xform_inv(edge);
			const Vector3 normals[] = { basis_B.xform_inv(normals_A.xform(edges_A.normals[0].get(i))),
				basis_B.xform_inv(normals_A.xform(edges_A.normals[1].get(i))) };
			for (const ConvexPolygonShapeSW::Edges &edges_B : p_test.shape_B.get_edges()) {
				const Real4 a = edges_B.direction.dot(normals[0]), b = edges_B.direction.dot(normals[1]);
				const Real4 c = edges_B.normals[0].dot(local_edge), d = edges_B.normals[1].dot(local_edge);
				const Mask4 can_touch = (a * b < real4(0)) & (c * d < real4(0)) & (c * (is_mirrored ? a : b) < real4(0));
				if (!any(can_touch)) {
					continue;
				}
				for (int j = 0; j < 4; ++j) {
					if (can_touch[j] && !p_test.check_axis(edge.cross(basis_B.xform(edges_B.direction.get(j))))) {
						return false;
					}
				}
			}
		}
	}
	return true;
}

// The caps of a cylinder that is placed.
struct CylinderCaps {
	Vector3 axis;
	real_t radius;
	Vector3 centers[2];

	CylinderCaps(const CylinderShapeSW &p_cylinder, const Transform &p_transform) :
			axis(p_transform.basis.get_axis(1).normalized()), radius(p_transform.basis.get_axis(0).length() * p_cylinder.get_radius()) {
		const Vector3 half_axis = p_transform.basis.get_axis(1) * (p_cylinder.get_height() * real_t(0.5));
		centers[0] = p_transform.origin + half_axis;
		centers[1] = p_transform.origin - half_axis;
	}
};

// Between a point and the nearest place of each rim.
template <typename Test>
static bool check_rims_to_point(Test &p_test, const CylinderCaps &p_caps, const Vector3 &p_point) {
	for (const Vector3 &center : p_caps.centers) {
		const Vector3 offset = p_point - center;
		const Vector3 across = offset - p_caps.axis * p_caps.axis.dot(offset);
		const real_t distance = across.length();
		// On the cylinder's axis all of the rim is as near.
		if (distance >= CMP_EPSILON2 && !p_test.check_axis(center + across * (p_caps.radius / distance) - p_point)) {
			return false;
		}
	}
	return true;
}

// The pairs. Each shows its test the axes that the shapes' faces, edges, corners and round parts can be apart along.

template <bool with_margin>
static void collide_sphere_sphere(const SatPair &p_pair) {
	SatPairTest<SphereShapeSW, SphereShapeSW, with_margin> test(p_pair);
	if (test.check_cached_axis() && test.check_axis(test.transform_A.origin - test.transform_B.origin)) {
		test.emit_contacts();
	}
}

template <bool with_margin>
static void collide_sphere_box(const SatPair &p_pair) {
	SatPairTest<SphereShapeSW, BoxShapeSW, with_margin> test(p_pair);
	const Basis &box = test.transform_B.basis;
	if (!test.check_cached_axis() || !test.check_box_faces(box)) {
		return;
	}
	const Vector3 center = test.transform_A.origin;
	const Vector3 corner_axis = center - get_corner_towards(test.shape_B, test.transform_B, center);
	if (!test.check_axis(corner_axis)) {
		return;
	}
	for (int i = 0; i < 3; ++i) {
		if (!test.check_point_to_edge(corner_axis, box.get_axis(i))) {
			return;
		}
	}
	test.emit_contacts();
}

template <bool with_margin>
static void collide_sphere_capsule(const SatPair &p_pair) {
	SatPairTest<SphereShapeSW, CapsuleShapeSW, with_margin> test(p_pair);
	const Vector3 center = test.transform_A.origin, capsule = test.transform_B.origin;
	const Vector3 half_axis = get_capsule_half_axis(test.shape_B, test.transform_B);
	if (test.check_cached_axis() && test.check_axis(capsule + half_axis - center) && test.check_axis(capsule - half_axis - center) &&
			test.check_point_to_edge(center - capsule, half_axis)) {
		test.emit_contacts();
	}
}

template <bool with_margin>
static void collide_sphere_cylinder(const SatPair &p_pair) {
	SatPairTest<SphereShapeSW, CylinderShapeSW, with_margin> test(p_pair);
	const Vector3 center = test.transform_A.origin;
	const CylinderCaps caps(test.shape_B, test.transform_B);
	if (test.check_cached_axis() && test.check_axis(caps.axis) && test.check_point_to_edge(center - test.transform_B.origin, caps.axis) &&
			check_rims_to_point(test, caps, center)) {
		test.emit_contacts();
	}
}

template <bool with_margin>
static void collide_sphere_convex_polygon(const SatPair &p_pair) {
	SatPairTest<SphereShapeSW, ConvexPolygonShapeSW, with_margin> test(p_pair);
	HullFront front_A, front_B;
	if (test.check_cached_axis() && find_fronts(test, front_A, front_B) &&
			check_hull_faces(test, test.shape_B, test.transform_B, front_B) && test.check_closest_points(test.shape_A.get_radius())) {
		test.emit_contacts();
	}
}

template <bool with_margin>
static void collide_sphere_face(const SatPair &p_pair) {
	SatPairTest<SphereShapeSW, FaceShapeSW, with_margin> test(p_pair);
	const PlacedFace face(test.shape_B, test.transform_B);
	// The face's own closest point says which corner or edge the sphere could pass.
	const Vector3 center = test.transform_A.origin;
	const Vector3 closest = Face3(face.corners[0], face.corners[1], face.corners[2]).get_closest_point_to(center);
	if (test.check_axis(face.normal) && test.check_axis(center - closest)) {
		test.emit_contacts();
	}
}

template <bool with_margin>
static void collide_box_box(const SatPair &p_pair) {
	SatPairTest<BoxShapeSW, BoxShapeSW, with_margin> test(p_pair);
	const Basis &a = test.transform_A.basis, &b = test.transform_B.basis;
	if (!test.check_cached_axis() || !test.check_box_faces(a) || !test.check_box_faces(b)) {
		return;
	}
	for (int i = 0; i < 3; ++i) {
		for (int j = 0; j < 3; ++j) {
			if (!test.check_axis(a.get_axis(i).cross(b.get_axis(j)))) {
				return;
			}
		}
	}
	if (!with_margin || test.check_closest_points()) {
		test.emit_contacts();
	}
}

template <bool with_margin>
static void collide_box_capsule(const SatPair &p_pair) {
	SatPairTest<BoxShapeSW, CapsuleShapeSW, with_margin> test(p_pair);
	const Basis &box = test.transform_A.basis;
	if (!test.check_cached_axis() || !test.check_box_faces(box)) {
		return;
	}
	const Vector3 half_axis = get_capsule_half_axis(test.shape_B, test.transform_B);
	const Vector3 axis = test.transform_B.basis.get_axis(2).normalized();
	for (int i = 0; i < 3; ++i) {
		if (!test.check_axis(box.get_axis(i).cross(axis))) {
			return;
		}
	}
	for (const Vector3 &corner : BoxCorners(test.shape_A, test.transform_A).corners) {
		if (!test.check_point_to_edge(corner - test.transform_B.origin, axis)) {
			return;
		}
	}
	for (const Vector3 &end : { test.transform_B.origin + half_axis, test.transform_B.origin - half_axis }) {
		const Vector3 corner_axis = end - get_corner_towards(test.shape_A, test.transform_A, end);
		if (!test.check_axis(corner_axis)) {
			return;
		}
		for (int i = 0; i < 3; ++i) {
			if (!test.check_point_to_edge(corner_axis, box.get_axis(i))) {
				return;
			}
		}
	}
	test.emit_contacts();
}

template <bool with_margin>
static void collide_box_cylinder(const SatPair &p_pair) {
	SatPairTest<BoxShapeSW, CylinderShapeSW, with_margin> test(p_pair);
	const Basis &box = test.transform_A.basis;
	const CylinderCaps caps(test.shape_B, test.transform_B);
	if (!test.check_cached_axis() || !test.check_box_faces(box) || !test.check_axis(caps.axis)) {
		return;
	}
	for (int i = 0; i < 3; ++i) {
		if (!test.check_axis(box.get_axis(i).cross(caps.axis))) {
			return;
		}
	}
	for (const Vector3 &corner : BoxCorners(test.shape_A, test.transform_A).corners) {
		if (!test.check_point_to_edge(corner - test.transform_B.origin, caps.axis)) {
			return;
		}
	}
	for (int i = 0; i < 3; ++i) {
		if (!test.check_around_edge(box.get_axis(i))) {
			return;
		}
	}
	if (!with_margin || (test.check_closest_points() && test.refine_axis())) {
		test.emit_contacts();
	}
}

template <bool with_margin>
static void collide_box_convex_polygon(const SatPair &p_pair) {
	SatPairTest<BoxShapeSW, ConvexPolygonShapeSW, with_margin> test(p_pair);
	const Basis &box = test.transform_A.basis;
	HullFront front_A, front_B;
	if (!test.check_cached_axis() || !test.check_box_faces(box) || !find_fronts(test, front_A, front_B) ||
			!check_hull_faces(test, test.shape_B, test.transform_B, front_B)) {
		return;
	}
	for (int i = 0; i < 3; ++i) {
		if (!check_hull_edges(test, test.shape_B, test.transform_B, front_B, box.get_axis(i))) {
			return;
		}
	}
	if (!with_margin || test.check_closest_points()) {
		test.emit_contacts();
	}
}

template <bool with_margin>
static void collide_box_face(const SatPair &p_pair) {
	SatPairTest<BoxShapeSW, FaceShapeSW, with_margin> test(p_pair);
	const Basis &box = test.transform_A.basis;
	const PlacedFace face(test.shape_B, test.transform_B);
	if (!test.check_axis(face.normal) || !test.check_box_faces(box)) {
		return;
	}
	for (const Vector3 &edge : face.edges) {
		for (int i = 0; i < 3; ++i) {
			if (!test.check_axis(edge.cross(box.get_axis(i)))) {
				return;
			}
		}
	}
	if (!with_margin || test.check_closest_points()) {
		test.emit_contacts();
	}
}

template <bool with_margin>
static void collide_capsule_capsule(const SatPair &p_pair) {
	SatPairTest<CapsuleShapeSW, CapsuleShapeSW, with_margin> test(p_pair);
	const Vector3 half_axis_A = get_capsule_half_axis(test.shape_A, test.transform_A);
	const Vector3 half_axis_B = get_capsule_half_axis(test.shape_B, test.transform_B);
	const Vector3 offset = test.transform_A.origin - test.transform_B.origin;
	if (!test.check_cached_axis()) {
		return;
	}
	for (const real_t side_A : { 1, -1 }) {
		for (const real_t side_B : { 1, -1 }) {
			if (!test.check_axis(offset + half_axis_A * side_A - half_axis_B * side_B)) {
				return;
			}
		}
	}
	if (test.check_point_to_edge(offset - half_axis_B, half_axis_A) && test.check_point_to_edge(offset + half_axis_B, half_axis_A) &&
			test.check_point_to_edge(offset + half_axis_A, half_axis_B) && test.check_point_to_edge(offset - half_axis_A, half_axis_B) &&
			test.check_axis(half_axis_A.cross(half_axis_B))) {
		test.emit_contacts();
	}
}

template <bool with_margin>
static void collide_capsule_cylinder(const SatPair &p_pair) {
	SatPairTest<CapsuleShapeSW, CylinderShapeSW, with_margin> test(p_pair);
	const Vector3 half_axis = get_capsule_half_axis(test.shape_A, test.transform_A);
	const CylinderCaps caps(test.shape_B, test.transform_B);
	if (!test.check_cached_axis() || !test.check_axis(caps.axis)) {
		return;
	}
	const Vector3 ends[] = { test.transform_A.origin + half_axis, test.transform_A.origin - half_axis };
	for (const Vector3 &end : ends) {
		if (!test.check_point_to_edge(test.transform_B.origin - end, caps.axis) || !check_rims_to_point(test, caps, end)) {
			return;
		}
	}
	if (test.check_axis(half_axis.cross(caps.axis)) && test.check_around_edge(test.transform_A.basis.get_axis(2))) {
		test.emit_contacts();
	}
}

template <bool with_margin>
static void collide_capsule_convex_polygon(const SatPair &p_pair) {
	SatPairTest<CapsuleShapeSW, ConvexPolygonShapeSW, with_margin> test(p_pair);
	HullFront front_A, front_B;
	if (test.check_cached_axis() && find_fronts(test, front_A, front_B) &&
			check_hull_faces(test, test.shape_B, test.transform_B, front_B) &&
			check_hull_edges(test, test.shape_B, test.transform_B, front_B, test.transform_A.basis.get_axis(2)) &&
			test.check_closest_points(test.shape_A.get_radius())) {
		test.emit_contacts();
	}
}

template <bool with_margin>
static void collide_capsule_face(const SatPair &p_pair) {
	SatPairTest<CapsuleShapeSW, FaceShapeSW, with_margin> test(p_pair);
	const Vector3 half_axis = get_capsule_half_axis(test.shape_A, test.transform_A);
	const PlacedFace face(test.shape_B, test.transform_B);
	if (!test.check_axis(face.normal)) {
		return;
	}
	for (int i = 0; i < 3; ++i) {
		const Vector3 offset = test.transform_A.origin - face.corners[i];
		if (!test.check_axis(face.edges[i].cross(half_axis)) || !test.check_point_to_edge(offset, half_axis)) {
			return;
		}
		for (const Vector3 &end : { offset + half_axis, offset - half_axis }) {
			if (!test.check_axis(end) || !test.check_point_to_edge(end, face.edges[i])) {
				return;
			}
		}
	}
	test.emit_contacts();
}

template <bool with_margin>
static void collide_cylinder_cylinder(const SatPair &p_pair) {
	SatPairTest<CylinderShapeSW, CylinderShapeSW, with_margin> test(p_pair);
	const Vector3 axis_A = test.transform_A.basis.get_axis(1), axis_B = test.transform_B.basis.get_axis(1);
	const Vector3 offset = test.transform_B.origin - test.transform_A.origin;
	if (test.check_cached_axis() && test.check_axis(axis_A) && test.check_axis(axis_B) && test.check_point_to_edge(offset, axis_A) &&
			test.check_point_to_edge(offset, axis_B) && (are_parallel(axis_A, axis_B) || test.check_penetration())) {
		test.emit_contacts();
	}
}

template <bool with_margin>
static void collide_cylinder_convex_polygon(const SatPair &p_pair) {
	SatPairTest<CylinderShapeSW, ConvexPolygonShapeSW, with_margin> test(p_pair);
	HullFront front_A, front_B;
	if (test.check_cached_axis() && test.check_axis(test.transform_A.basis.get_axis(1)) && find_fronts(test, front_A, front_B) &&
			check_hull_faces(test, test.shape_B, test.transform_B, front_B) && test.check_penetration()) {
		test.emit_contacts();
	}
}

template <bool with_margin>
static void collide_cylinder_face(const SatPair &p_pair) {
	SatPairTest<CylinderShapeSW, FaceShapeSW, with_margin> test(p_pair);
	const PlacedFace face(test.shape_B, test.transform_B);
	const CylinderCaps caps(test.shape_A, test.transform_A);
	if (!test.check_cached_axis() || !test.check_axis(face.normal) || !test.check_axis(caps.axis)) {
		return;
	}
	for (int i = 0; i < 3; ++i) {
		if (!test.check_axis(face.edges[i].cross(caps.axis)) ||
				!test.check_point_to_edge(face.corners[i] - test.transform_A.origin, caps.axis) || !test.check_around_edge(face.edges[i])) {
			return;
		}
	}
	if (!with_margin || (test.check_closest_points() && test.refine_axis())) {
		test.emit_contacts();
	}
}

template <bool with_margin>
static void collide_convex_polygon_convex_polygon(const SatPair &p_pair) {
	SatPairTest<ConvexPolygonShapeSW, ConvexPolygonShapeSW, with_margin> test(p_pair);
	if (test.check_cached_axis() && check_hulls(test) && (!with_margin || test.check_closest_points())) {
		test.emit_contacts();
	}
}

template <bool with_margin>
static void collide_convex_polygon_face(const SatPair &p_pair) {
	SatPairTest<ConvexPolygonShapeSW, FaceShapeSW, with_margin> test(p_pair);
	const PlacedFace face(test.shape_B, test.transform_B);
	HullFront front_A, front_B;
	if (!test.check_axis(face.normal) || !find_fronts(test, front_A, front_B) ||
			!check_hull_faces(test, test.shape_A, test.transform_A, front_A)) {
		return;
	}
	for (int i = 0; i < 3; ++i) {
		const Vector3 outwards = face.corners[i] - face.corners[(i + 2) % 3];
		if (!check_hull_edges(test, test.shape_A, test.transform_A, front_A, face.edges[i], outwards)) {
			return;
		}
	}
	if (!with_margin || test.check_closest_points()) {
		test.emit_contacts();
	}
}

using CollisionFunction = void (*)(const SatPair &p_pair);

// By the type of A, then B, from the sphere on. A face never meets a face.
template <bool m>
static constexpr CollisionFunction collision_table[6][6] = {
	{ collide_sphere_sphere<m>, collide_sphere_box<m>, collide_sphere_capsule<m>, collide_sphere_cylinder<m>,
			collide_sphere_convex_polygon<m>, collide_sphere_face<m> },
	{ nullptr, collide_box_box<m>, collide_box_capsule<m>, collide_box_cylinder<m>, collide_box_convex_polygon<m>, collide_box_face<m> },
	{ nullptr, nullptr, collide_capsule_capsule<m>, collide_capsule_cylinder<m>, collide_capsule_convex_polygon<m>,
			collide_capsule_face<m> },
	{ nullptr, nullptr, nullptr, collide_cylinder_cylinder<m>, collide_cylinder_convex_polygon<m>, collide_cylinder_face<m> },
	{ nullptr, nullptr, nullptr, nullptr, collide_convex_polygon_convex_polygon<m>, collide_convex_polygon_face<m> },
	{},
};

bool sat_calculate_penetration(const ShapeSW *p_shape_A, const Transform &p_transform_A, const ShapeSW *p_shape_B,
		const Transform &p_transform_B, CollisionSolverSW::ContactResultFunction p_result_function, void *p_userdata, bool p_swap,
		Vector3 *r_cached_axis, real_t p_margin_A, real_t p_margin_B) {
	const PhysicsServer::ShapeType type_A = p_shape_A->get_type();
	FAIL_IF_V(type_A == PhysicsServer::SHAPE_PLANE, false);
	FAIL_IF_V(type_A == PhysicsServer::SHAPE_RAY, false);
	FAIL_IF_V(p_shape_A->is_concave(), false);
	const PhysicsServer::ShapeType type_B = p_shape_B->get_type();
	FAIL_IF_V(type_B == PhysicsServer::SHAPE_PLANE, false);
	FAIL_IF_V(type_B == PhysicsServer::SHAPE_RAY, false);
	FAIL_IF_V(p_shape_B->is_concave(), false);

	const bool is_A_first = type_A <= type_B;
	const Vector3 origin = p_transform_A.origin;
	ContactPairCallback callback = { p_result_function, p_userdata, p_swap != !is_A_first, false, Vector3(), r_cached_axis, origin };
	const Transform transform_A(p_transform_A.basis), transform_B(p_transform_B.basis, p_transform_B.origin - origin);
	const SatPair pair = is_A_first ? SatPair{ p_shape_A, transform_A, p_margin_A, p_shape_B, transform_B, p_margin_B, callback }
									: SatPair{ p_shape_B, transform_B, p_margin_B, p_shape_A, transform_A, p_margin_A, callback };

	const bool has_margin = p_margin_A != 0 || p_margin_B != 0;
	const int row = MIN(type_A, type_B) - PhysicsServer::SHAPE_SPHERE, column = MAX(type_A, type_B) - PhysicsServer::SHAPE_SPHERE;
	FAIL_IF_V(column >= 6, false);
	const CollisionFunction collision_func = has_margin ? collision_table<true>[row][column] : collision_table<false>[row][column];
	FAIL_IF_V(!collision_func, false);
	collision_func(pair);
	return callback.collided;
}
