#include "servers/physics_2d/collision/collision_solver_2d_sat.h"

#include "core/geometry/geometry.h"
#include "servers/physics_2d/collision/shape_2d_sw.h"

// ---- Contacts

// What one test was asked for, and its answer.
struct SatCollector2D {
	CollisionSolver2DSW::ResultCallback result_callback;
	void *userdata;
	// Contacts are reported with their points exchanged.
	bool swap;
	Vector2 *sep_axis_cache;
	bool collided = false;
	// From B to A.
	Vector2 normal;

	void report(const Vector2 &p_point_A, const Vector2 &p_point_B) const {
		if (swap) {
			result_callback(p_point_B, p_point_A, userdata);
		} else {
			result_callback(p_point_A, p_point_B, userdata);
		}
	}
};

// Of the four ends along the contact, the two in the middle bound what the edges share. Each is paired with the line of the other
// edge, as far as it lies behind that.
static void _generate_contacts_edge_edge(const Vector2 *p_supports_A, const Vector2 *p_supports_B, const SatCollector2D &p_collector) {
	struct End {
		Vector2 point;
		bool is_A;
		real_t tangent_projection;
		bool operator<(const End &p_end) const { return tangent_projection < p_end.tangent_projection; }
	};
	const Vector2 n = p_collector.normal, t = n.tangent();
	const real_t d_A = n.dot(p_supports_A[0]), d_B = n.dot(p_supports_B[0]);
	End ends[4] = {
		{ p_supports_A[0], true, t.dot(p_supports_A[0]) },
		{ p_supports_A[1], true, t.dot(p_supports_A[1]) },
		{ p_supports_B[0], false, t.dot(p_supports_B[0]) },
		{ p_supports_B[1], false, t.dot(p_supports_B[1]) },
	};
	SortArray<End>().insertion_sort(ends, ends + 4);
	for (const End &end : { ends[1], ends[2] }) {
		const Vector2 opposite = end.point - n * (n.dot(end.point) - (end.is_A ? d_B : d_A));
		const Vector2 &a = end.is_A ? end.point : opposite, &b = end.is_A ? opposite : end.point;
		if (!(n.dot(a) > n.dot(b) - 1e-5)) {
			p_collector.report(a, b);
		}
	}
}

static void _generate_contacts_from_supports(
		const Vector2 *p_supports_A, int p_point_count_A, const Vector2 *p_supports_B, int p_point_count_B, SatCollector2D &p_collector) {
	FAIL_IF(p_point_count_A < 1);
	FAIL_IF(p_point_count_B < 1);
	if (p_point_count_A > p_point_count_B) {
		SWAP(p_supports_A, p_supports_B);
		SWAP(p_point_count_A, p_point_count_B);
		p_collector.swap = !p_collector.swap;
		p_collector.normal = -p_collector.normal;
	}
	if (p_point_count_B == 1) {
		p_collector.report(p_supports_A[0], p_supports_B[0]);
	} else if (p_point_count_A == 1) {
		// The nearest point is rounded to a hair aside, and what is dropped ball upon ball falls in a heap in place of standing as a tower.
		// On a long edge it would lie pixels aside: there, straight across.
		constexpr real_t LONG_EDGE = 8192;
		const Vector2 &point = p_supports_A[0], &a = p_supports_B[0], &b = p_supports_B[1];
		if (a.distance_squared_to(b) < LONG_EDGE * LONG_EDGE) {
			p_collector.report(point, Geometry::get_closest_point_to_segment_uncapped_2d(point, a, b));
		} else {
			const Vector2 across = SegmentShape2DSW::normal_of(a, b);
			p_collector.report(point, point - across * across.dot(point - a));
		}
	} else {
		_generate_contacts_edge_edge(p_supports_A, p_supports_B, p_collector);
	}
}

// ---- Shapes in their places

// A shape where the test finds it. Those with corners place them once, for all axes.
template <typename S>
struct PlacedShape2D {
	const S &shape;
	const Transform2D &xform;

	PlacedShape2D(const S &p_shape, const Transform2D &p_xform) : shape(p_shape), xform(p_xform) {}

	void project(const Vector2 &p_axis, real_t &r_min, real_t &r_max) const { shape.project_onto_axis_inline(p_axis, xform, r_min, r_max); }
};

template <>
struct PlacedShape2D<SegmentShape2DSW> {
	const SegmentShape2DSW &shape;
	const Transform2D &xform;
	const Vector2 a, b;

	PlacedShape2D(const SegmentShape2DSW &p_shape, const Transform2D &p_xform) :
			shape(p_shape), xform(p_xform), a(p_xform.xform(p_shape.a)), b(p_xform.xform(p_shape.b)) {}

	Vector2 get_normal() const { return SegmentShape2DSW::normal_of(a, b); }

	void project(const Vector2 &p_axis, real_t &r_min, real_t &r_max) const {
		const real_t d_a = p_axis.dot(a), d_b = p_axis.dot(b);
		r_min = MIN(d_a, d_b);
		r_max = MAX(d_a, d_b);
	}
};

template <>
struct PlacedShape2D<RectangleShape2DSW> {
	const RectangleShape2DSW &shape;
	const Transform2D &xform;
	Vector2 corners[4];

	PlacedShape2D(const RectangleShape2DSW &p_shape, const Transform2D &p_xform) : shape(p_shape), xform(p_xform) {
		for (int i = 0; i < 4; ++i) {
			corners[i] = p_xform.xform(p_shape.get_corner(i));
		}
	}

	// Of the sides at the end of an axis. In a stretched body it isn't the axis itself.
	Vector2 get_normal(int p_axis) const {
		const Vector2 normal = xform[1 - p_axis].tangent().normalized();
		return normal.dot(xform[p_axis]) < 0 ? -normal : normal;
	}

	// The corner on the point's side of both axes. The inverse is the transform's.
	const Vector2 &get_corner_towards(const Vector2 &p_point, const Transform2D &p_inverse) const {
		const Vector2 local = p_inverse.xform(p_point);
		return corners[(local.x < 0 ? 0 : 1) + (local.y < 0 ? 0 : 2)];
	}

	void project(const Vector2 &p_axis, real_t &r_min, real_t &r_max) const {
		const real_t d0 = p_axis.dot(corners[0]), d1 = p_axis.dot(corners[1]), d2 = p_axis.dot(corners[2]), d3 = p_axis.dot(corners[3]);
		r_min = MIN(MIN(d0, d1), MIN(d2, d3));
		r_max = MAX(MAX(d0, d1), MAX(d2, d3));
	}
};

template <>
struct PlacedShape2D<CapsuleShape2DSW> {
	const CapsuleShape2DSW &shape;
	const Transform2D &xform;
	// Of the end circles, the one on the side of the y axis first.
	const Vector2 centers[2];

	PlacedShape2D(const CapsuleShape2DSW &p_shape, const Transform2D &p_xform) :
			shape(p_shape), xform(p_xform), centers{ p_xform[2] + p_xform[1] * p_shape.height * real_t(0.5),
				p_xform[2] + p_xform[1] * p_shape.height * real_t(-0.5) } {}

	// Across its straight sides.
	Vector2 get_normal() const { return xform[0].normalized(); }

	void project(const Vector2 &p_axis, real_t &r_min, real_t &r_max) const { shape.project_onto_axis_inline(p_axis, xform, r_min, r_max); }
};

template <>
struct PlacedShape2D<ConvexPolygonShape2DSW> {
	// Polygons with more points place the rest again on each axis.
	static constexpr int MAX_PLACED = 64;

	const ConvexPolygonShape2DSW &shape;
	const Transform2D &xform;
	const int point_count;
	const int placed_count;
	// Left unset beyond placed_count.
	real_t placed[MAX_PLACED][2];

	PlacedShape2D(const ConvexPolygonShape2DSW &p_shape, const Transform2D &p_xform) :
			shape(p_shape), xform(p_xform), point_count(p_shape.points.size()), placed_count(MIN(point_count, MAX_PLACED)) {
		for (int i = 0; i < placed_count; ++i) {
			const Vector2 point = p_xform.xform(p_shape.points.ptr()[i].position);
			placed[i][0] = point.x;
			placed[i][1] = point.y;
		}
	}

	Vector2 get_point(int p_index) const {
		return p_index < placed_count ? Vector2(placed[p_index][0], placed[p_index][1]) : xform.xform(shape.points.ptr()[p_index].position);
	}
	Vector2 get_edge_normal(int p_index) const {
		return SegmentShape2DSW::normal_of(get_point(p_index), get_point(p_index + 1 < point_count ? p_index + 1 : 0));
	}

	void project(const Vector2 &p_axis, real_t &r_min, real_t &r_max) const {
		r_min = r_max = p_axis.dot(get_point(0));
		for (int i = 1; i < placed_count; ++i) {
			const real_t d = p_axis.x * placed[i][0] + p_axis.y * placed[i][1];
			r_min = MIN(r_min, d);
			r_max = MAX(r_max, d);
		}
		for (int i = placed_count; i < point_count; ++i) {
			const real_t d = p_axis.dot(get_point(i));
			r_min = MIN(r_min, d);
			r_max = MAX(r_max, d);
		}
	}
};

// ---- The test

// Runs one pair of shapes. Whether they move and have margins is settled when it is compiled, so that the plain case pays for
// neither.
template <typename ShapeA, typename ShapeB, bool cast_A, bool cast_B, bool with_margin>
class SatTester2D {
	const Vector2 motion_a;
	const Vector2 motion_b;
	const real_t margin_a;
	const real_t margin_b;
	SatCollector2D &collector;
	real_t min_depth = 1e15;
	// From B to A. Zero until an axis overlaps.
	Vector2 min_depth_axis;

	// Covers the whole way of a moving shape.
	static void _sweep(const Vector2 &p_axis, const Vector2 &p_motion, real_t &r_min, real_t &r_max) {
		const real_t way = p_axis.dot(p_motion);
		r_min += MIN(way, real_t(0));
		r_max += MAX(way, real_t(0));
	}

	// The points of the shape that lie furthest along a direction. Where a shape moves across the direction, they become the edge
	// that it draws; otherwise they are taken where it gets furthest.
	template <bool cast, typename S>
	static int _get_supports(const PlacedShape2D<S> &p_placed, const Vector2 &p_direction, const Vector2 &p_motion, real_t p_margin,
			Vector2 (&r_supports)[2]) {
		int count = 0;
		p_placed.shape.get_supports(p_placed.xform.basis_xform_inv(p_direction).normalized(), r_supports, count);
		for (int i = 0; i < count; ++i) {
			r_supports[i] = p_placed.xform.xform(r_supports[i]);
		}
		if (cast) {
			if (std::abs(p_direction.dot(p_motion.normalized())) < 1 - 0.99998) {
				if (count == 1) {
					r_supports[1] = r_supports[0] + p_motion;
					count = 2;
				} else {
					r_supports[(r_supports[1] - r_supports[0]).dot(p_motion) > 0 ? 1 : 0] += p_motion;
				}
			} else if (p_motion.dot(p_direction) > 0) {
				r_supports[0] += p_motion;
				r_supports[1] += p_motion;
			}
		}
		if (with_margin) {
			r_supports[0] += p_direction * p_margin;
			r_supports[1] += p_direction * p_margin;
		}
		return count;
	}

public:
	static constexpr bool has_margin = with_margin;

	const PlacedShape2D<ShapeA> a;
	const PlacedShape2D<ShapeB> b;

	SatTester2D(const Shape2DSW *p_shape_A, const Transform2D &p_transform_A, const Shape2DSW *p_shape_B, const Transform2D &p_transform_B,
			SatCollector2D &p_collector, const Vector2 &p_motion_A, const Vector2 &p_motion_B, real_t p_margin_A, real_t p_margin_B) :
			motion_a(p_motion_A),
			motion_b(p_motion_B), margin_a(p_margin_A), margin_b(p_margin_B), collector(p_collector),
			a(*static_cast<const ShapeA *>(p_shape_A), p_transform_A), b(*static_cast<const ShapeB *>(p_shape_B), p_transform_B) {}

	// All checks are false when an axis keeps the shapes apart, and the test is over then. The axis has length 1.
	bool check_axis(Vector2 p_axis) {
		if (std::abs(p_axis.x) < 1e-10 && std::abs(p_axis.y) < 1e-10) {
			// What two equal points give.
			p_axis = Vector2(0, 1);
		}
		real_t min_a, max_a, min_b, max_b;
		a.project(p_axis, min_a, max_a);
		b.project(p_axis, min_b, max_b);
		if (cast_A) {
			_sweep(p_axis, motion_a, min_a, max_a);
		}
		if (cast_B) {
			_sweep(p_axis, motion_b, min_b, max_b);
		}
		if (with_margin) {
			min_a -= margin_a;
			max_a += margin_a;
			min_b -= margin_b;
			max_b += margin_b;
		}

		// B as seen from the middle of A, grown by half of A: they overlap where this holds 0.
		const double center = (min_a + max_a) * 0.5, half = (max_a - min_a) * 0.5;
		const real_t low = real_t(min_b - half) - center;
		const real_t high = real_t(max_b + half) - center;
		if (low > 0 || high < 0) {
			if (collector.sep_axis_cache) {
				*collector.sep_axis_cache = p_axis;
			}
			return false;
		}
		if (high < std::abs(low)) {
			if (high < min_depth) {
				min_depth = high;
				min_depth_axis = p_axis;
			}
		} else if (std::abs(low) < min_depth) {
			min_depth = std::abs(low);
			min_depth_axis = -p_axis;
		}
		return true;
	}

	// What kept the two apart last time will often do so again.
	bool check_cached_axis() {
		return !collector.sep_axis_cache || *collector.sep_axis_cache == Vector2() || check_axis(*collector.sep_axis_cache);
	}

	bool check_motion_axes() {
		const Vector2 n_a = motion_a.normalized(), n_b = motion_b.normalized();
		return (!cast_A || (check_axis(n_a) && check_axis(n_a.tangent()))) && (!cast_B || (check_axis(n_b) && check_axis(n_b.tangent())));
	}

	// Asks for each placement of the two that counts: both at rest, A moved, B moved, both moved. The argument is how far A has
	// gone by then, seen from B.
	template <typename Check>
	bool check_placements(Check p_check) {
		return p_check(Vector2()) && (!cast_A || p_check(motion_a)) && (!cast_B || p_check(-motion_b)) &&
				(!(cast_A && cast_B) || p_check(motion_a - motion_b));
	}

	// Between a point of A and one of B.
	bool check_point_axis(const Vector2 &p_point_A, const Vector2 &p_point_B) {
		return check_placements([&](const Vector2 &p_way) { return check_axis((p_point_A - p_point_B + p_way).normalized()); });
	}

	void build_contacts() {
		if (min_depth_axis == Vector2()) {
			return;
		}
		collector.collided = true;
		if (!collector.result_callback) {
			return;
		}
		Vector2 supports_A[2], supports_B[2];
		const int count_A = _get_supports<cast_A>(a, -min_depth_axis, motion_a, margin_a, supports_A);
		const int count_B = _get_supports<cast_B>(b, min_depth_axis, motion_b, margin_b, supports_B);
		collector.normal = min_depth_axis;
		_generate_contacts_from_supports(supports_A, count_A, supports_B, count_B, collector);
		if (collector.sep_axis_cache) {
			*collector.sep_axis_cache = Vector2();
		}
	}
};

// ---- The axes of each pair
//
// Their order is part of the result: of two equally shallow axes, the first becomes the contact's normal. Margins round corners
// off, which then need axes of their own.

template <typename Tester>
static bool sat_segment_segment(Tester &t) {
	return t.check_axis(t.a.get_normal()) && t.check_axis(t.b.get_normal()) &&
			// On one line, only the line itself can part them.
			t.check_axis((t.a.b - t.a.a).normalized()) && t.check_axis((t.b.b - t.b.a).normalized()) &&
			(!Tester::has_margin ||
					(t.check_point_axis(t.a.a, t.b.a) && t.check_point_axis(t.a.a, t.b.b) && t.check_point_axis(t.a.b, t.b.a) &&
							t.check_point_axis(t.a.b, t.b.b)));
}

template <typename Tester>
static bool sat_segment_circle(Tester &t) {
	return t.check_axis(t.a.get_normal()) && t.check_point_axis(t.a.a, t.b.xform[2]) && t.check_point_axis(t.a.b, t.b.xform[2]);
}

template <typename Tester>
static bool sat_segment_rectangle(Tester &t) {
	if (!t.check_axis(t.a.get_normal()) || !t.check_axis(t.b.get_normal(0)) || !t.check_axis(t.b.get_normal(1))) {
		return false;
	}
	if (!Tester::has_margin) {
		return true;
	}
	const Transform2D inverse = t.b.xform.affine_inverse();
	const auto check_corner = [&](const Vector2 &p_point) {
		return t.check_axis((t.b.get_corner_towards(p_point, inverse) - p_point).normalized());
	};
	return t.check_placements([&](const Vector2 &p_way) { return check_corner(t.a.a + p_way) && check_corner(t.a.b + p_way); });
}

template <typename Tester>
static bool sat_segment_capsule(Tester &t) {
	return t.check_axis(t.a.get_normal()) && t.check_axis(t.b.get_normal()) && t.check_point_axis(t.a.a, t.b.centers[0]) &&
			t.check_point_axis(t.a.a, t.b.centers[1]) && t.check_point_axis(t.a.b, t.b.centers[0]) &&
			t.check_point_axis(t.a.b, t.b.centers[1]);
}

template <typename Tester>
static bool sat_segment_convex_polygon(Tester &t) {
	if (!t.check_axis(t.a.get_normal())) {
		return false;
	}
	for (int i = 0; i < t.b.point_count; ++i) {
		if (!t.check_axis(t.b.get_edge_normal(i))) {
			return false;
		}
		if (Tester::has_margin && !(t.check_point_axis(t.a.a, t.b.get_point(i)) && t.check_point_axis(t.a.b, t.b.get_point(i)))) {
			return false;
		}
	}
	return true;
}

template <typename Tester>
static bool sat_circle_circle(Tester &t) {
	return t.check_point_axis(t.a.xform[2], t.b.xform[2]);
}

template <typename Tester>
static bool sat_circle_rectangle(Tester &t) {
	if (!t.check_axis(t.b.get_normal(0)) || !t.check_axis(t.b.get_normal(1))) {
		return false;
	}
	const Transform2D inverse = t.b.xform.affine_inverse();
	return t.check_placements([&](const Vector2 &p_way) {
		const Vector2 center = t.a.xform[2] + p_way;
		return t.check_axis((t.b.get_corner_towards(center, inverse) - center).normalized());
	});
}

template <typename Tester>
static bool sat_circle_capsule(Tester &t) {
	return t.check_axis(t.b.get_normal()) && t.check_point_axis(t.a.xform[2], t.b.centers[0]) &&
			t.check_point_axis(t.a.xform[2], t.b.centers[1]);
}

template <typename Tester>
static bool sat_circle_convex_polygon(Tester &t) {
	for (int i = 0; i < t.b.point_count; ++i) {
		if (!t.check_point_axis(t.a.xform[2], t.b.get_point(i)) || !t.check_axis(t.b.get_edge_normal(i))) {
			return false;
		}
	}
	return true;
}

template <typename Tester>
static bool sat_rectangle_rectangle(Tester &t) {
	if (!t.check_axis(t.a.get_normal(0)) || !t.check_axis(t.a.get_normal(1)) || !t.check_axis(t.b.get_normal(0)) ||
			!t.check_axis(t.b.get_normal(1))) {
		return false;
	}
	if (!Tester::has_margin) {
		return true;
	}
	const Transform2D inverse_A = t.a.xform.affine_inverse(), inverse_B = t.b.xform.affine_inverse();
	return t.check_placements([&](const Vector2 &p_way) {
		const Vector2 &corner_A = t.a.get_corner_towards(t.b.xform[2] - p_way, inverse_A);
		const Vector2 &corner_B = t.b.get_corner_towards(t.a.xform[2] + p_way, inverse_B);
		return t.check_axis((corner_A + p_way - corner_B).normalized());
	});
}

template <typename Tester>
static bool sat_rectangle_capsule(Tester &t) {
	if (!t.check_axis(t.a.get_normal(0)) || !t.check_axis(t.a.get_normal(1)) || !t.check_axis(t.b.get_normal())) {
		return false;
	}
	const Transform2D inverse = t.a.xform.affine_inverse();
	for (const Vector2 &center : t.b.centers) {
		const bool overlaps = t.check_placements([&](const Vector2 &p_way) {
			const Vector2 point = center - p_way;
			return t.check_axis((t.a.get_corner_towards(point, inverse) - point).normalized());
		});
		if (!overlaps) {
			return false;
		}
	}
	return true;
}

template <typename Tester>
static bool sat_rectangle_convex_polygon(Tester &t) {
	if (!t.check_axis(t.a.get_normal(0)) || !t.check_axis(t.a.get_normal(1))) {
		return false;
	}
	const Transform2D inverse = Tester::has_margin ? t.a.xform.affine_inverse() : Transform2D();
	for (int i = 0; i < t.b.point_count; ++i) {
		if (!t.check_axis(t.b.get_edge_normal(i))) {
			return false;
		}
		const bool overlaps = !Tester::has_margin || t.check_placements([&](const Vector2 &p_way) {
			const Vector2 point = t.b.get_point(i) - p_way;
			return t.check_axis((t.a.get_corner_towards(point, inverse) - point).normalized());
		});
		if (!overlaps) {
			return false;
		}
	}
	return true;
}

template <typename Tester>
static bool sat_capsule_capsule(Tester &t) {
	if (!t.check_axis(t.b.get_normal()) || !t.check_axis(t.a.get_normal())) {
		return false;
	}
	for (const Vector2 &center : t.a.centers) {
		if (!t.check_point_axis(center, t.b.centers[0]) || !t.check_point_axis(center, t.b.centers[1])) {
			return false;
		}
	}
	return true;
}

template <typename Tester>
static bool sat_capsule_convex_polygon(Tester &t) {
	if (!t.check_axis(t.a.get_normal())) {
		return false;
	}
	for (int i = 0; i < t.b.point_count; ++i) {
		const Vector2 point = t.b.get_point(i);
		if (!t.check_point_axis(t.a.centers[0], point) || !t.check_point_axis(t.a.centers[1], point) ||
				!t.check_axis(t.b.get_edge_normal(i))) {
			return false;
		}
	}
	return true;
}

template <typename Tester>
static bool sat_convex_polygon_convex_polygon(Tester &t) {
	for (int i = 0; i < t.a.point_count; ++i) {
		if (!t.check_axis(t.a.get_edge_normal(i))) {
			return false;
		}
	}
	for (int i = 0; i < t.b.point_count; ++i) {
		if (!t.check_axis(t.b.get_edge_normal(i))) {
			return false;
		}
	}
	for (int i = 0; Tester::has_margin && i < t.a.point_count; ++i) {
		for (int j = 0; j < t.b.point_count; ++j) {
			if (!t.check_point_axis(t.a.get_point(i), t.b.get_point(j))) {
				return false;
			}
		}
	}
	return true;
}

// ---- Choosing the test

using SatPairTest2D = void (*)(const Shape2DSW *p_shape_A, const Transform2D &p_transform_A, const Shape2DSW *p_shape_B,
		const Transform2D &p_transform_B, SatCollector2D &p_collector, const Vector2 &p_motion_A, const Vector2 &p_motion_B,
		real_t p_margin_A, real_t p_margin_B);

template <bool... Flags>
struct SatPairTests2D {
	template <typename A, typename B, bool (*check_pair_axes)(SatTester2D<A, B, Flags...> &)>
	static void run(const Shape2DSW *p_shape_A, const Transform2D &p_transform_A, const Shape2DSW *p_shape_B,
			const Transform2D &p_transform_B, SatCollector2D &p_collector, const Vector2 &p_motion_A, const Vector2 &p_motion_B,
			real_t p_margin_A, real_t p_margin_B) {
		SatTester2D<A, B, Flags...> tester(
				p_shape_A, p_transform_A, p_shape_B, p_transform_B, p_collector, p_motion_A, p_motion_B, p_margin_A, p_margin_B);
		if (tester.check_cached_axis() && tester.check_motion_axes() && check_pair_axes(tester)) {
			tester.build_contacts();
		}
	}

	using Segment = SegmentShape2DSW;
	using Circle = CircleShape2DSW;
	using Rectangle = RectangleShape2DSW;
	using Capsule = CapsuleShape2DSW;
	using Polygon = ConvexPolygonShape2DSW;

	// By the types of A and of B, which is never the lower one.
	static constexpr SatPairTest2D TABLE[5][5] = {
		{ run<Segment, Segment, sat_segment_segment>, run<Segment, Circle, sat_segment_circle>,
				run<Segment, Rectangle, sat_segment_rectangle>, run<Segment, Capsule, sat_segment_capsule>,
				run<Segment, Polygon, sat_segment_convex_polygon> },
		{ nullptr, run<Circle, Circle, sat_circle_circle>, run<Circle, Rectangle, sat_circle_rectangle>,
				run<Circle, Capsule, sat_circle_capsule>, run<Circle, Polygon, sat_circle_convex_polygon> },
		{ nullptr, nullptr, run<Rectangle, Rectangle, sat_rectangle_rectangle>, run<Rectangle, Capsule, sat_rectangle_capsule>,
				run<Rectangle, Polygon, sat_rectangle_convex_polygon> },
		{ nullptr, nullptr, nullptr, run<Capsule, Capsule, sat_capsule_capsule>, run<Capsule, Polygon, sat_capsule_convex_polygon> },
		{ nullptr, nullptr, nullptr, nullptr, run<Polygon, Polygon, sat_convex_polygon_convex_polygon> },
	};
};

bool sat_2d_calculate_penetration(const Shape2DSW *p_shape_A, const Transform2D &p_transform_A, const Vector2 &p_motion_A,
		const Shape2DSW *p_shape_B, const Transform2D &p_transform_B, const Vector2 &p_motion_B,
		CollisionSolver2DSW::ResultCallback p_result_callback, void *p_userdata, bool p_swap, Vector2 *r_sep_axis_cache, real_t p_margin_A,
		real_t p_margin_B) {
	const int type_A = p_shape_A->get_type();
	FAIL_IF_V(type_A == Physics2DServer::SHAPE_LINE, false);
	FAIL_IF_V(p_shape_A->is_concave(), false);
	const int type_B = p_shape_B->get_type();
	FAIL_IF_V(type_B == Physics2DServer::SHAPE_LINE, false);
	FAIL_IF_V(p_shape_B->is_concave(), false);
	if (type_A > type_B) {
		return sat_2d_calculate_penetration(p_shape_B, p_transform_B, p_motion_B, p_shape_A, p_transform_A, p_motion_A, p_result_callback,
				p_userdata, !p_swap, r_sep_axis_cache, p_margin_B, p_margin_A);
	}
	FAIL_IF_V(type_A < Physics2DServer::SHAPE_SEGMENT || type_B > Physics2DServer::SHAPE_CONVEX_POLYGON, false);

	// By what moves (A 1, B 2) and whether there are margins (4).
	static constexpr const SatPairTest2D(*TABLES[8])[5] = {
		SatPairTests2D<false, false, false>::TABLE,
		SatPairTests2D<true, false, false>::TABLE,
		SatPairTests2D<false, true, false>::TABLE,
		SatPairTests2D<true, true, false>::TABLE,
		SatPairTests2D<false, false, true>::TABLE,
		SatPairTests2D<true, false, true>::TABLE,
		SatPairTests2D<false, true, true>::TABLE,
		SatPairTests2D<true, true, true>::TABLE,
	};
	const int variant =
			(p_motion_A != Vector2() ? 1 : 0) + (p_motion_B != Vector2() ? 2 : 0) + (p_margin_A != 0 || p_margin_B != 0 ? 4 : 0);
	SatCollector2D collector{ p_result_callback, p_userdata, p_swap, r_sep_axis_cache };
	const int first = Physics2DServer::SHAPE_SEGMENT;
	TABLES[variant][type_A - first][type_B - first](
			p_shape_A, p_transform_A, p_shape_B, p_transform_B, collector, p_motion_A, p_motion_B, p_margin_A, p_margin_B);
	return collector.collided;
}
