// Vectors, rectangles, planes, boxes and triangles.
#include "core/math/face3.h"
#include "core/math/transform.h"
#include "core/math/transform_2d.h"
#include "tests/core/math/near.h"
#include "tests/reports.h"

#include <type_traits>

// Holds when T takes exactly Size bytes and can be copied as raw memory, so an added member,
// padding or virtual method turns it false.
template <typename T, size_t Size>
constexpr bool is_plain = sizeof(T) == Size &&std::is_trivially_copyable_v<T>;
// Breaks the build, not the test run, when a layout changes. Transform, for one, is a Basis of
// nine 4-byte floats (36) plus a Vector3 (12), 48 bytes in all.
static_assert(is_plain<Vector2, 8> && is_plain<Vector2i, 8> && is_plain<Vector3, 12> && is_plain<Rect2, 16> && is_plain<Plane, 16> &&
		is_plain<Transform2D, 24> && is_plain<AABB, 24> && is_plain<Basis, 36> && is_plain<Transform, 48>);

TEST(Vector2, Directions) {
	// The dot product with the normal (0, 1) is 1, so reflect gives 2n - v = (-1, 1), bounce the
	// negative of that, and slide v - n = (1, 0).
	const Vector2 v(1, 1);
	EXPECT_EQ(v.reflect(Vector2(0, 1)), Vector2(-1, 1));
	EXPECT_EQ(v.bounce(Vector2(0, 1)), Vector2(1, -1));
	EXPECT_EQ(v.slide(Vector2(0, 1)), Vector2(1, 0));
	EXPECT_EQ(Vector2(3, 4).tangent(), Vector2(4, -3));
	// Measured along the way from the argument back to this point, (-1, 0), hence pi and not 0.
	EXPECT_FLOAT_EQ(Vector2().angle_to_point(Vector2(1, 0)), Math_PI);
	EXPECT_FLOAT_EQ(Vector2(1, 0).angle_to(Vector2(0, -2)), -Math_PI / 2);
	EXPECT_TRUE(is_near(Vector2(0, 2).rotated(Math_PI / 2), Vector2(-2, 0)));
	EXPECT_TRUE(is_near(Vector2(1, 0).slerp(Vector2(0, 1), 0.5), Vector2(Math_SQRT12, Math_SQRT12)));
}

TEST(Vector2, LengthsAndSteps) {
	EXPECT_EQ(Vector2(3, 4).clamped(5), Vector2(3, 4));
	EXPECT_TRUE(is_near(Vector2(3, 4).clamped(1), Vector2(0.6, 0.8)));
	EXPECT_EQ(Vector2().normalized(), Vector2());
	EXPECT_EQ(Vector2(-1, 4).posmod(3), Vector2(2, 1));
	// The result takes the sign of the divisor: 1 becomes 1 - 3 = -2, and -4 becomes -1.
	EXPECT_EQ(Vector2(1, -4).posmod(-3), Vector2(-2, -1));
	// Zero counts as positive.
	EXPECT_EQ(Vector2(0, -0.5).sign(), Vector2(1, -1));
	EXPECT_EQ(Vector2(-2.5, 2.5).round(), Vector2(-3, 3));
	EXPECT_EQ(Vector2(1, 0).move_toward(Vector2(0, 0), 5), Vector2());
	// The arguments are the end point, then the points before and after the span. (-1, -2), (0,
	// 0), (1, 2) and (2, 4) lie evenly on a line, so the middle is exactly (0.5, 1).
	EXPECT_EQ(Vector2().cubic_interpolate(Vector2(1, 2), Vector2(-1, -2), Vector2(2, 4), 0.5), Vector2(0.5, 1));
	// Division and conversion to integers both cut towards zero: -3.5 becomes -3, not -4.
	EXPECT_EQ(Vector2i(-7, 7) / 2, Vector2i(-3, 3));
	EXPECT_EQ(Vector2i(Vector2(-1.9, 1.9)), Vector2i(-1, 1));
	// x decides and y only breaks ties; equal vectors are not less than each other, as sorted
	// containers require.
	EXPECT_TRUE(Vector2(1, 5) < Vector2(2, 0) && Vector2(1, 0) < Vector2(1, 1) && !(Vector2(1, 1) < Vector2(1, 1)));
}

TEST(Vector2, WantsUnitNormals) {
	Reports reports;
	// A length of 1.0002 still passes as a unit normal, and the normal is used as it is, not
	// normalized first, so the factor 1.0002 enters twice.
	EXPECT_EQ(Vector2(1, 1).slide(Vector2(0, 1.0002)), Vector2(1, 1) - Vector2(0, 1.0002) * 1.0002f);
	EXPECT_EQ(reports.take(), "");
	// The report names reflect because bounce hands its normal on to it and returns the negated
	// result, here still zero.
	EXPECT_EQ(Vector2(1, 1).bounce(Vector2(0, 2)), Vector2());
	EXPECT_EQ(reports.take(),
			"Vector2::reflect: Condition \"!p_normal.is_normalized()\" is true. Returned: Vector2(): "
			"The normal Vector2 must be normalized.");
	EXPECT_EQ(Vector2(2, 0).slerp(Vector2(0, 1), 0.5), Vector2());
	EXPECT_EQ(reports.take(),
			"Vector2::slerp: Condition \"!is_normalized()\" is true. Returned: Vector2(): The start Vector2 must be normalized.");
}

TEST(Vector3, AxesOfEqualLength) {
	// On a tie min_axis takes the last of the equal axes and max_axis the first, so a zero vector
	// gives 2 and 0.
	const struct {
		Vector3 v;
		int min, max;
	} cases[] = { { { 1, 1, 0 }, 2, 0 }, { { 0, 2, 2 }, 0, 1 }, { { 1, 1, 2 }, 1, 2 }, { { 1, 2, 1 }, 2, 1 }, { { 2, 1, 1 }, 2, 0 },
		{ { 0, 0, 0 }, 2, 0 } };
	for (const auto &c : cases) {
		EXPECT_EQ(c.v.min_axis(), c.min) << c.v.x << c.v.y << c.v.z;
		EXPECT_EQ(c.v.max_axis(), c.max) << c.v.x << c.v.y << c.v.z;
	}
	Reports reports;
	EXPECT_EQ(Vector3(1, 2, 3).get_axis(-1), 0);
	EXPECT_EQ(reports.take(), "Vector3::get_axis: Index p_axis = -1 is out of bounds (3 = 3).");
}

TEST(Vector3, Turning) {
	EXPECT_TRUE(is_near(Vector3(0, 1, 0).rotated(Vector3(1, 0, 0), Math_PI / 2), Vector3(0, 0, 1)));
	EXPECT_TRUE(is_near(Vector3(1, 0, 0).slerp(Vector3(0, 1, 0), 0.5), Vector3(Math_SQRT12, Math_SQRT12, 0)));
	// Row i is component i of the left vector times the whole right one: 2 * (4, 5, 6) = (8, 10,
	// 12).
	EXPECT_EQ(Vector3(1, 2, 3).outer(Vector3(4, 5, 6)), Basis(4, 5, 6, 8, 10, 12, 12, 15, 18));
	EXPECT_EQ(Vector3(1, 2, 3).cross(Vector3(4, 5, 6)), Vector3(-3, 6, -3));
	Reports reports;
	// Parallel vectors have a zero cross product and so no axis to turn about. The report comes
	// from the basis, and the start vector is returned unchanged.
	EXPECT_EQ(Vector3(1, 0, 0).slerp(Vector3(2, 0, 0), 0.5), Vector3(1, 0, 0));
	EXPECT_EQ(
			reports.take(), "Basis::set_axis_angle: Condition \"!p_axis.is_normalized()\" is true.: The axis Vector3 must be normalized.");
}

TEST(Rect2, EdgesAndOverlaps) {
	const Rect2 rect(0, 0, 2, 2), beside(2, 0, 2, 2), across(1, 1, 4, 0.5);
	// The near edges belong to the rectangle, the far ones do not: x = 2 is outside of 0 to 2.
	EXPECT_TRUE(rect.has_point(Vector2()) && !rect.has_point(Vector2(2, 1)));
	EXPECT_TRUE(rect.encloses(rect) && !rect.encloses(across));
	// A shared edge counts as an overlap only when borders are asked for.
	EXPECT_TRUE(!rect.intersects(beside) && rect.intersects(beside, true));
	EXPECT_EQ(rect.clip(beside), Rect2());
	EXPECT_EQ(rect.clip(across), Rect2(1, 1, 1, 0.5));
	EXPECT_EQ(rect.merge(across), Rect2(0, 0, 5, 2));
	EXPECT_EQ(rect.expand(Vector2(-1, 3)), Rect2(-1, 0, 3, 3));
	// A width of -3 from x = 4 covers 1 to 4, so the position moves to 1.
	EXPECT_EQ(Rect2(4, 4, -3, 2).abs(), Rect2(1, 4, 3, 2));
	EXPECT_EQ(rect.grow_margin(MARGIN_TOP, 1), Rect2(0, -1, 2, 3));
	EXPECT_EQ(rect.grow_margin(4, 1), rect);

	// Unlike Rect2, touching integer rectangles give a strip of zero width at the shared edge;
	// only a real gap gives the empty Rect2i.
	EXPECT_EQ(Rect2i(0, 0, 4, 4).clip(Rect2i(4, 1, 9, 9)), Rect2i(4, 1, 0, 3));
	EXPECT_EQ(Rect2i(0, 0, 4, 4).clip(Rect2i(5, 1, 9, 9)), Rect2i());
	// The far edge, 1 + INT32_MAX, does not fit into 32 bits, so the sum needs a wider type for
	// the clip to end at 8.
	EXPECT_EQ(Rect2i(1, 1, INT32_MAX, INT32_MAX).clip(Rect2i(0, 0, 8, 8)), Rect2i(1, 1, 7, 7));
}

TEST(Rect2, AgainstPlacedRectangles) {
	const Rect2 unit(0, 0, 1, 1);
	// Turned by 45 degrees its corner reaches 0.7 to both sides, but the space beside the corner stays free.
	const Transform2D turned(Math_PI / 4, Vector2(2, 0));
	EXPECT_TRUE(unit.intersects_transformed(turned, Rect2(0, 0, 1.5, 1.5)));
	// The upright bounds overlap from x = 0.94 to 1.2. The near edge of the turned rectangle runs
	// along x + y = 2, though, and the corner (1.2, 0.5) reaches only 1.7, so only a test along
	// the turned axes separates them.
	EXPECT_FALSE(Rect2(0, 0, 1.2, 0.5).intersects_transformed(turned, Rect2(0, 0, 1.5, 1.5)));
	EXPECT_FALSE(unit.intersects_transformed(Transform2D(0, Vector2(1, 0)), unit));
}

TEST(Rect2, Segments) {
	const Rect2 rect(0, 0, 2, 2);
	Vector2 point, normal;
	EXPECT_TRUE(rect.intersects_segment(Vector2(3, 1), Vector2(-1, 1), &point, &normal));
	EXPECT_EQ(point, Vector2(2, 1));
	EXPECT_EQ(normal, Vector2(1, 0));
	// A segment that starts inside reports its own start and a zero normal, as it crosses no edge
	// on the way in.
	EXPECT_TRUE(rect.intersects_segment(Vector2(1, 1), Vector2(5, 5), &point, &normal));
	EXPECT_EQ(point, Vector2(1, 1));
	EXPECT_EQ(normal, Vector2());
	EXPECT_FALSE(rect.intersects_segment(Vector2(-1, 3), Vector2(5, 3)));
	// The segment is within the x range in its last third and within the y range in its first,
	// never in both at once.
	EXPECT_FALSE(rect.intersects_segment(Vector2(-2, 1), Vector2(1, 4)));
}

TEST(Plane, Intersections) {
	// The points with y = 1: the fourth number is the distance along the normal.
	const Plane ground(0, 1, 0, 1);
	Vector3 point;
	EXPECT_TRUE(ground.intersects_ray(Vector3(0, 5, 0), Vector3(1, -1, 0), &point));
	EXPECT_EQ(point, Vector3(4, 1, 0));
	EXPECT_FALSE(ground.intersects_ray(Vector3(0, 5, 0), Vector3(1, 1, 0)));
	EXPECT_FALSE(ground.intersects_ray(Vector3(0, 5, 0), Vector3(1, 0, 0)));
	// A ray that starts on the plane hits it even when it leads away.
	EXPECT_TRUE(ground.intersects_ray(Vector3(0, 1, 0), Vector3(0, 1, 0), &point));
	EXPECT_TRUE(ground.intersects_segment(Vector3(0, 3, 0), Vector3(0, 1, 0), &point));
	EXPECT_EQ(point, Vector3(0, 1, 0));
	EXPECT_FALSE(ground.intersects_segment(Vector3(0, 3, 0), Vector3(0, 1.001, 0)));

	EXPECT_TRUE(ground.intersect_3(Plane(1, 0, 0, 2), Plane(0, 0, 1, 3), &point));
	EXPECT_EQ(point, Vector3(2, 1, 3));
	// The three normals all have z = 0, so the planes share no single point.
	EXPECT_FALSE(ground.intersect_3(Plane(1, 0, 0, 2), Plane(1, 1, 0, 3)));

	EXPECT_EQ(Plane(0, 0, 0, 5).normalized(), Plane());
	// The distance is divided by the normal's length as well: 2 / 4 = 0.5.
	EXPECT_EQ(Plane(0, 4, 0, 2).normalized(), Plane(0, 1, 0, 0.5));
	// The normal lies almost along x, so the y axis is made perpendicular to it instead. Starting
	// from x would give the opposite direction.
	EXPECT_TRUE(is_near(Plane(0.995, 0.0998, 0, 0).get_perpendicular_normal(), Vector3(-0.0998, 0.995, 0).normalized()));
	EXPECT_EQ(Plane(Vector3(), Vector3(1, 1, 1), Vector3(2, 2, 2)), Plane());
}

TEST(AABB, FacesAndOverlaps) {
	const AABB unit(Vector3(), Vector3(1, 1, 1)), beside(Vector3(1, 0, 0), Vector3(1, 1, 1));
	// Far faces hold points here, unlike in Rect2, yet a box does not enclose itself.
	EXPECT_TRUE(unit.has_point(Vector3(1, 1, 1)) && !unit.encloses(unit) && !unit.intersects(beside));
	// Although intersects is false for touching boxes, the intersection is their shared face, with
	// size 0 in x.
	EXPECT_EQ(unit.intersection(beside), AABB(Vector3(1, 0, 0), Vector3(0, 1, 1)));
	EXPECT_EQ(unit.intersection(AABB(Vector3(3, 0, 0), Vector3(1, 1, 1))), AABB());
	EXPECT_EQ(unit.merge(beside), AABB(Vector3(), Vector3(2, 1, 1)));
	EXPECT_EQ(unit.expand(Vector3(2, -1, 0.5)), AABB(Vector3(0, -1, 0), Vector3(2, 2, 1)));
	// Picks the corner farthest against the direction: x = 0 for a positive component, z = 1 for a
	// negative one, and the far end for a zero.
	EXPECT_EQ(unit.get_support(Vector3(1, 0, -1)), Vector3(0, 1, 1));
	EXPECT_EQ(AABB(Vector3(), Vector3(2, -3, 4)).get_area(), -24);
	EXPECT_EQ(AABB(Vector3(), Vector3(2, -3, 4)).abs(), AABB(Vector3(0, -3, 0), Vector3(2, 3, 4)));

	// Both queries take the first of equal axes, whereas Vector3::min_axis takes the last.
	const struct {
		Vector3 size;
		int longest, shortest;
	} cases[] = { { { 2, 2, 1 }, 0, 2 }, { { 1, 2, 2 }, 1, 0 }, { { 1, 1, 2 }, 2, 0 }, { { 2, 1, 1 }, 0, 1 } };
	for (const auto &c : cases) {
		EXPECT_EQ(AABB(Vector3(), c.size).get_longest_axis_index(), c.longest);
		EXPECT_EQ(AABB(Vector3(), c.size).get_shortest_axis_index(), c.shortest);
	}
}

TEST(AABB, CornersAndEdges) {
	const AABB box(Vector3(), Vector3(1, 2, 3));
	EXPECT_EQ(box.get_endpoint(5), Vector3(1, 0, 3));
	// Every edge runs along one axis, and each axis has four of them.
	int edges[3] = {};
	Vector3 from, to;
	for (int i = 0; i < 12; ++i) {
		box.get_edge(i, from, to);
		const Vector3 way = (to - from).abs();
		// The sum equals the size along the longest axis only if the other two differences are
		// zero.
		EXPECT_EQ(way.x + way.y + way.z, box.size[way.max_axis()]) << i;
		++edges[way.max_axis()];
	}
	EXPECT_TRUE(edges[0] == 4 && edges[1] == 4 && edges[2] == 4);
	box.get_edge(6, from, to);
	EXPECT_EQ(from, Vector3(1, 2, 3));
	EXPECT_EQ(to, Vector3(0, 2, 3));

	Reports reports;
	// A refused index leaves both outputs alone, so they still hold edge 6.
	box.get_edge(12, from, to);
	EXPECT_EQ(reports.take(), "AABB::get_edge: Index p_edge = 12 is out of bounds (12 = 12).");
	EXPECT_EQ(to, Vector3(0, 2, 3));
	EXPECT_EQ(box.get_endpoint(8), Vector3());
	EXPECT_EQ(reports.take(), "AABB::get_endpoint: Method failed. Returning: Vector3()");
}

TEST(AABB, PlanesRaysAndSegments) {
	const AABB unit(Vector3(), Vector3(1, 1, 1));
	// Corners on the plane count as below it. With y = 0 the upper corners lie above, but with y =
	// 1, or with the normal turned down, none do.
	EXPECT_TRUE(unit.intersects_plane(Plane(0, 1, 0, 0)) && !unit.intersects_plane(Plane(0, 1, 0, 1)));
	EXPECT_TRUE(!unit.intersects_plane(Plane(0, -1, 0, 0)) && unit.intersects_plane(Plane(-1, 1, 0, 0)));

	EXPECT_TRUE(unit.intersects_ray(Vector3(-1, 0, 0.5), Vector3(1, 0, 0)));
	EXPECT_TRUE(unit.intersects_ray(Vector3(0.5, 0.5, 0.5), Vector3(0, -1, 0)));
	EXPECT_FALSE(unit.intersects_ray(Vector3(-1, -0.01, 0.5), Vector3(1, 0, 0)));
	EXPECT_FALSE(unit.intersects_ray(Vector3(-1, 0.5, 0.5), Vector3(-1, 0, 0)));

	Vector3 clip, normal;
	EXPECT_TRUE(unit.intersects_segment(Vector3(-1, 0.5, 0.5), Vector3(2, 0.5, 0.5), &clip, &normal));
	EXPECT_TRUE(is_near(clip, Vector3(0, 0.5, 0.5)));
	EXPECT_EQ(normal, Vector3(-1, 0, 0));
	EXPECT_FALSE(unit.intersects_segment(Vector3(-1, 0.5, 0.5), Vector3(-0.1, 0.5, 0.5)));
}

TEST(Face3, Queries) {
	const Face3 face(Vector3(), Vector3(1, 0, 0), Vector3(0, 1, 0));
	// Covers the inside, the three edges and the three corners, since each region finds its
	// closest point differently.
	const struct {
		Vector3 point, closest;
	} cases[] = { { { 0.2, 0.2, 5 }, { 0.2, 0.2, 0 } }, { { 3, -1, 0 }, { 1, 0, 0 } }, { { 2, -0.5, 0 }, { 1, 0, 0 } },
		{ { 0.5, -1, 0 }, { 0.5, 0, 0 } }, { { 1, 1, 0 }, { 0.5, 0.5, 0 } }, { { 0, 2, 0 }, { 0, 1, 0 } }, { { -1, -1, 0 }, { 0, 0, 0 } },
		{ { -1, 0.5, 0 }, { 0, 0.5, 0 } } };
	for (const auto &c : cases) {
		EXPECT_TRUE(is_near(face.get_closest_point_to(c.point), c.closest));
	}
	const Vector3 spot(1, 2, 3);
	EXPECT_EQ(Face3(spot, spot, spot).get_closest_point_to(Vector3()), spot);

	// The corners run counterclockwise seen from +z, so the default, clockwise order gives a
	// normal along -z.
	EXPECT_EQ(face.get_plane(), Plane(0, 0, -1, 0));
	EXPECT_EQ(face.get_plane(COUNTERCLOCKWISE), Plane(0, 0, 1, 0));

	Vector3 hit;
	EXPECT_TRUE(face.intersects_ray(Vector3(0.25, 0.25, 2), Vector3(0, 0, -0.5), &hit));
	EXPECT_EQ(hit, Vector3(0.25, 0.25, 0));
	// Ending on the face is a hit, but starting on it and leaving is not.
	EXPECT_TRUE(face.intersects_segment(Vector3(0.25, 0.25, -2), Vector3(0.25, 0.25, 0)));
	EXPECT_FALSE(face.intersects_segment(Vector3(0.25, 0.25, 0), Vector3(0.25, 0.25, 1)));
	EXPECT_FALSE(face.intersects_segment(Vector3(0.25, 0.25, 2), Vector3(0.25, 0.25, 0.1)));
	EXPECT_FALSE(face.intersects_ray(Vector3(0.8, 0.8, 2), Vector3(0, 0, -1)));
}
