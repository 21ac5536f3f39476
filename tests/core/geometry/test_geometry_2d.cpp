// Polygons cut up, joined and packed, and questions about points and lines in the plane.
#include "core/geometry/delaunay.h"
#include "core/geometry/geometry.h"
#include "core/geometry/triangulate.h"
#include "core/variant/variant.h"
#include "libraries/misc/triangulator/triangulator.h"
#include "tests/core/math/near.h"
#include "tests/core/text/text_cases.h"
#include "tests/reports.h"

#include <limits>

using Polygon = Vector<Vector2>;

static std::string plain(const Polygon &p_polygon) { return plain(String(Variant(p_polygon))); }

static std::string plain(const Vector<Polygon> &p_polygons) {
	std::string text;
	for (const Polygon &polygon : p_polygons) {
		text += (text.empty() ? "" : " ") + plain(polygon);
	}
	return text;
}

// The corners run counter-clockwise with y pointing up, so the signed area is positive.
static Polygon box(real_t p_x, real_t p_y, real_t p_size) {
	return { { p_x, p_y }, { p_x + p_size, p_y }, { p_x + p_size, p_y + p_size }, { p_x, p_y + p_size } };
}

// Signed areas are summed, so a hole, which runs the other way, is taken off: a square of 4 with a
// hole of 1 comes to 3.
static real_t total_area(const Vector<Polygon> &p_polygons) {
	real_t area = 0;
	for (const Polygon &polygon : p_polygons) {
		area += polygon_signed_area(polygon);
	}
	return area;
}

TEST(Polygons, TriangulateByEarClipping) {
	// The triangles run counter-clockwise whichever way the contour does: for (0, 0), (0, 1), (1,
	// 0), which is clockwise, [0, 2, 1] takes the corners in the opposite order. Rows that leave
	// out succeeds get true.
	const struct {
		Polygon contour;
		const char *triangles;
		bool succeeds = true;
	} cases[] = {
		{ { { 0, 0 }, { 1, 0 }, { 0, 1 } }, "[2, 0, 1]" },
		{ { { 0, 0 }, { 0, 1 }, { 1, 0 } }, "[0, 2, 1]" },
		{ { { 0, 0 }, { 1, 0 }, { 1, 1 }, { 0, 1 } }, "[3, 0, 1, 1, 2, 3]" },
		{ { { 0, 0 }, { 0, 1 }, { 1, 1 }, { 1, 0 } }, "[0, 3, 2, 2, 1, 0]" },
		{ box(-99990, 99993, 10), "[3, 0, 1, 1, 2, 3]" },
		// The first two corners would cover the dent.
		{ { { 0, 0 }, { 4, 0 }, { 4, 4 }, { 2, 1 }, { 0, 4 } }, "[1, 2, 3, 3, 4, 0, 0, 1, 3]" },
		// Without area, but not crossed.
		{ { { 0, 0 }, { 1, 0 }, { 2, 0 } }, "[0, 2, 1]" },
		// Crossed: what was found stays.
		{ { { 0, 0 }, { 1, 1 }, { 1, 0 }, { 0, 1 } }, "[3, 2, 1]", false },
		{ { { 0, 0 }, { 1, 1 } }, "[]", false },
	};
	for (const auto &c : cases) {
		Vector<int> triangles;
		EXPECT_EQ(triangulate_by_ear_clipping(c.contour, triangles), c.succeeds);
		EXPECT_EQ(plain(String(Variant(triangles))), c.triangles);
		// This one gives an empty list on failure, although the call above has left [3, 2, 1] for
		// the crossed contour.
		EXPECT_EQ(Geometry::triangulate_polygon(c.contour).size(), c.succeeds ? triangles.size() : 0);
	}
}

TEST(Polygons, DecomposeIntoConvexPieces) {
	const Polygon l_shape = { { 0, 0 }, { 2, 0 }, { 2, 1 }, { 1, 1 }, { 1, 2 }, { 0, 2 } };
	const char *l_pieces = "[(0, 0), (2, 0), (2, 1), (1, 1)] [(0, 2), (0, 0), (1, 1), (1, 2)]";
	EXPECT_EQ(plain(Geometry::decompose_polygon_in_convex(l_shape)), l_pieces);
	Polygon reversed = l_shape;
	reversed.invert();
	// Whatever the cuts, the pieces must add up to 2 * 2 - 1 = 3, and the sum is positive only if
	// they are turned counter-clockwise.
	EXPECT_FLOAT_EQ(total_area(Geometry::decompose_polygon_in_convex(reversed)), 3);
	EXPECT_FLOAT_EQ(total_area(Geometry::decompose_polygon_in_convex(box(-99990, 99993, 10))), 100);
	EXPECT_EQ(plain(Geometry::decompose_polygon_in_convex({ { 0, 0 }, { 0, 1 }, { 1, 1 }, { 1, 0 } })), "[(1, 0), (1, 1), (0, 1), (0, 0)]");

	Reports reports;
	// The edge from (0, 4) to (3, 1) crosses the one from (1, 2) to (4, 2) at (2, 2), so no pieces
	// come back and the failure is reported.
	EXPECT_EQ(plain(Geometry::decompose_polygon_in_convex({ { 1, 2 }, { 4, 2 }, { 0, 4 }, { 3, 1 }, { 1, 1 } })), "");
	EXPECT_EQ(reports.take(), "Geometry::decompose_polygon_in_convex: Convex decomposing failed!");
}

TEST(Polygons, PartitionAroundHoles) {
	const TriangulatorPoly outline = { { { 0, 0 }, { 4, 0 }, { 4, 4 }, { 0, 4 } } };
	// The hole is listed clockwise, against the outline, and has its second field set as well.
	const TriangulatorPoly hole = { { { 1, 1 }, { 1, 3 }, { 3, 3 }, { 3, 1 } }, true };
	std::vector<TriangulatorPoly> pieces;
	ASSERT_TRUE(TriangulatorPartition::partition_convex({ outline, hole }, pieces));
	EXPECT_EQ(pieces.size(), 4u);
	Vector<Polygon> polygons;
	for (const TriangulatorPoly &piece : pieces) {
		Polygon polygon;
		for (const TriangulatorPoint &point : piece.points) {
			polygon.push_back(Vector2(point.x, point.y));
		}
		EXPECT_EQ(piece.get_orientation(), TriangulatorPoly::ORIENTATION_CCW);
		polygons.push_back(polygon);
	}
	// 16 for the outline less 4 for the hole.
	EXPECT_FLOAT_EQ(total_area(polygons), 12);
	EXPECT_FALSE(TriangulatorPartition::partition_convex({ hole }, pieces));
}

TEST(Polygons, BooleanOperations) {
	const Polygon a = box(0, 0, 2), overlapping = box(1, 1, 2), far = box(5, 5, 1), inner = box(0.5, 0.5, 1);
	// The results are worked out while the table is built. Merging gives 4 + 4 - 1 = 7, as the
	// squares share an area of 1; excluding leaves 7 - 1 = 6 in two parts. Operation number 7 acts
	// as a merge.
	const struct {
		Vector<Polygon> result;
		int count;
		real_t area;
	} cases[] = {
		{ Geometry::merge_polygons_2d(a, overlapping), 1, 7 },
		{ Geometry::merge_polygons_2d(a, far), 2, 5 },
		{ Geometry::clip_polygons_2d(a, overlapping), 1, 3 },
		{ Geometry::clip_polygons_2d(inner, a), 0, 0 },
		// The outline, and the hole the other way round.
		{ Geometry::clip_polygons_2d(a, inner), 2, 3 },
		{ Geometry::intersect_polygons_2d(a, overlapping), 1, 1 },
		{ Geometry::intersect_polygons_2d(a, far), 0, 0 },
		{ Geometry::exclude_polygons_2d(a, overlapping), 2, 6 },
		{ Geometry::_paths_boolean(Geometry::PolyBooleanOperation(7), a, overlapping), 1, 7 },
	};
	for (const auto &c : cases) {
		EXPECT_EQ(c.result.size(), c.count);
		EXPECT_FLOAT_EQ(total_area(c.result), c.area) << plain(c.result);
	}

	const Polygon line = { { -1, 1 }, { 3, 1 } };
	// The square covers x = 0 to 2 of the line. That part comes back in the opposite direction,
	// and clipping leaves the two ends, -1 to 0 and 2 to 3.
	EXPECT_EQ(plain(Geometry::intersect_polyline_with_polygon_2d(line, a)), "[(2, 1), (0, 1)]");
	EXPECT_EQ(Geometry::clip_polyline_with_polygon_2d(line, a).size(), 2);
	EXPECT_EQ(Geometry::intersect_polyline_with_polygon_2d(line, far).size(), 0);
	// Cut off towards zero, in steps of 0.00001.
	const Polygon fine = { { -1.000004, 0 }, { 1.000004, 0 }, { 1.000004, 1 }, { -1.000004, 1 } };
	// 1.000004 is 100000.4 steps and is cut to 100000, which is 1. On the left side rounding down
	// would give -1.00001 instead of -1.
	const Vector<Polygon> merged = Geometry::merge_polygons_2d(fine, fine);
	for (const Vector2 &corner : merged[0]) {
		EXPECT_EQ(std::abs(corner.x), 1);
	}
}

TEST(Polygons, Offsets) {
	const Polygon a = box(0, 0, 2);
	// One unit on every side makes 4 * 4; half a unit inwards leaves 1 * 1, and two units inwards
	// leave nothing.
	EXPECT_FLOAT_EQ(total_area(Geometry::offset_polygon_2d(a, 1, Geometry::JOIN_MITER)), 16);
	EXPECT_FLOAT_EQ(total_area(Geometry::offset_polygon_2d(a, -0.5, Geometry::JOIN_SQUARE)), 1);
	EXPECT_EQ(Geometry::offset_polygon_2d(a, -2, Geometry::JOIN_MITER).size(), 0);
	// The exact area is the square, four strips of 2 * 10 and a full circle from the four corners.
	// The arcs are made of straight chords inside that circle, so the result has to be a little
	// smaller.
	const real_t exact = 4 + 4 * 20 + 100 * Math_PI, round = total_area(Geometry::offset_polygon_2d(a, 10, Geometry::JOIN_ROUND));
	EXPECT_TRUE(round > exact * 0.95 && round < exact) << round;
	const Polygon line = { { 0, 0 }, { 10, 0 } };
	// Ten long and two wide gives 20; square ends add one unit at each end, 12 * 2 = 24.
	EXPECT_FLOAT_EQ(total_area(Geometry::offset_polyline_2d(line, 1, Geometry::JOIN_SQUARE, Geometry::END_BUTT)), 20);
	EXPECT_FLOAT_EQ(total_area(Geometry::offset_polyline_2d(line, 1, Geometry::JOIN_SQUARE, Geometry::END_SQUARE)), 24);

	Reports reports;
	EXPECT_EQ(Geometry::offset_polyline_2d(line, 1, Geometry::JOIN_SQUARE, Geometry::END_POLYGON).size(), 0);
	EXPECT_TRUE(reports.has("(use offset_polygon_2d instead)")) << reports.take();
}

TEST(Polygons, TooLargeToClip) {
	Reports reports;
	const Polygon a = box(0, 0, 2);
	// The items of the list must have one type, so this compiles only while real_t is float. In
	// steps of 0.00001, 1e14 comes to 1e19, more than the 9.2e18 of a signed 64-bit number.
	for (const real_t bad : { 1e14f, std::numeric_limits<real_t>::infinity(), std::numeric_limits<real_t>::quiet_NaN() }) {
		EXPECT_EQ(Geometry::merge_polygons_2d(a, { { 0, 0 }, { bad, 0 }, { 1, 1 } }).size(), 0);
		EXPECT_FALSE(reports.take().empty());
		EXPECT_EQ(Geometry::offset_polygon_2d(a, bad, Geometry::JOIN_MITER).size(), 0);
		EXPECT_FALSE(reports.take().empty());
	}
	// Each in range, but not the sum: here the library itself refuses.
	EXPECT_EQ(Geometry::offset_polygon_2d(box(0, 0, 4e13), 4e13, Geometry::JOIN_MITER).size(), 0);
	// The far corner moves from 4e13 to 8e13, which is 8e18 in those steps.
	EXPECT_TRUE(reports.has("range")) << reports.take();
}

TEST(Polygons, PackIntoAtlas) {
	const struct {
		// Positions follow the order of the rects, not that of placing: in the last row the rect
		// of width 4 comes second but lies at (0, 0), and the narrow ones share y = 1.
		Vector<Vector2i> rects, positions;
		Vector2i size;
	} cases[] = {
		{ { { 3, 5 } }, { { 0, 0 } }, { 3, 5 } },
		{ { { 2, 2 }, { 2, 2 } }, { { 0, 0 }, { 0, 2 } }, { 2, 4 } },
		{ { { 4, 1 }, { 2, 1 }, { 2, 1 } }, { { 0, 0 }, { 0, 1 }, { 2, 1 } }, { 4, 2 } },
		{ { { 2, 1 }, { 4, 1 }, { 2, 1 } }, { { 0, 1 }, { 0, 0 }, { 2, 1 } }, { 4, 2 } },
	};
	for (const auto &c : cases) {
		Vector<Vector2i> positions;
		Vector2i size;
		Geometry::make_atlas(c.rects, positions, size);
		EXPECT_TRUE(positions == c.positions);
		EXPECT_EQ(size, c.size);
	}

	Reports reports;
	Vector<Vector2i> positions = { { 7, 7 } };
	Vector2i size(7, 7);
	// In the last row the heights add up to INT32_MAX + 1, which an int can't hold.
	const struct {
		Vector<Vector2i> rects;
		const char *report;
	} refused[] = {
		{ {}, "p_rects.size() == 0" },
		{ { { 1, 1 }, { 0, -1 } }, "p_rects[i].width <= 0" },
		{ { { 1, -1 } }, "p_rects[i].height <= 0" },
		{ { { 5000, 1 } }, "too large" },
		{ { { 4096, INT32_MAX }, { 4096, 1 } }, "too large" },
	};
	for (const auto &c : refused) {
		Geometry::make_atlas(c.rects, positions, size);
		EXPECT_TRUE(reports.has(c.report)) << reports.take();
		// has leaves the reports in place. Without this the last row would pass on the report of
		// the row before, which has the same words.
		reports.take();
	}
	// A refused call may not touch its outputs, so the sevens set before the loop are still there.
	EXPECT_TRUE(positions == Vector<Vector2i>({ { 7, 7 } }) && size == Vector2i(7, 7));
}

TEST(Polygons, ConvexHull) {
	// From two points on, the hull is closed by repeating its first point, the one with the lowest
	// x and then y. Points inside, on an edge or given twice are left out, as (1, 1), (1, 0) and
	// the second (2, 0) in the last row.
	const struct {
		Polygon points;
		const char *hull;
	} cases[] = {
		{ {}, "[]" },
		{ { { 1, 2 } }, "[(1, 2)]" },
		{ { { 2, 0 }, { 1, 0 } }, "[(1, 0), (2, 0), (1, 0)]" },
		{ { { 1, 1 }, { 0, 2 }, { 2, 2 }, { 0, 0 }, { 1, 0 }, { 2, 0 }, { 2, 0 } }, "[(0, 0), (2, 0), (2, 2), (0, 2), (0, 0)]" },
	};
	for (const auto &c : cases) {
		EXPECT_EQ(plain(Geometry::convex_hull_2d(c.points)), c.hull);
	}
}

TEST(Polygons, Delaunay) {
	const struct {
		Polygon points;
		const char *triangles;
	} cases[] = {
		{ { { 0, 0 }, { 1, 0 } }, "" },
		{ { { 0, 0 }, { 1, 0 }, { 0, 1 } }, "1 0 2, " },
		{ { { 0, 0 }, { 1, 0 }, { 2, 0 } }, "" },
		{ { { 0, 0 }, { 40, 0.1 }, { 100, 0 } }, "0 1 2, " },
		{ { { -1, -1 }, { 1, -1 }, { 1, 1 }, { -1, 1 } }, "1 0 3, 2 1 3, " },
		{ { { -1, -1 }, { 1, -1 }, { 1, 1 }, { -1, 1 }, { 0, 0 } }, "1 0 4, 0 3 4, 2 1 4, 3 2 4, " },
	};
	for (const auto &c : cases) {
		std::string text;
		for (const auto &[points] : Delaunay2D::triangulate(c.points)) {
			text += std::to_string(points[0]) + " " + std::to_string(points[1]) + " " + std::to_string(points[2]) + ", ";
		}
		EXPECT_EQ(text, c.triangles);
	}

	// On a circle, and far away, where rounding decides: no gaps, and nothing twice.
	Polygon ring;
	for (int i = 0; i < 64; ++i) {
		ring.push_back(Vector2(5000, 8000) + Vector2(100, 0).rotated(Math_TAU * i / 64));
	}
	float area = 0;
	for (const auto &[points] : Delaunay2D::triangulate(ring)) {
		// The triangles run clockwise, as in the table above, so the cross product is negative and
		// has to lose its sign.
		area += std::abs((ring[points[1]] - ring[points[0]]).cross(ring[points[2]] - ring[points[0]])) / 2;
	}
	// 64 corners at radius 100 enclose 64 / 2 * 100 * 100 * sin(Math_TAU / 64), about 31365. A gap
	// would make the sum smaller, an overlap larger.
	EXPECT_NEAR(area, 31365, 10);
}

TEST(Geometry2D, PointsInShapes) {
	const Polygon dented = { { 0, 0 }, { 4, 0 }, { 4, 4 }, { 2, 1 }, { 0, 4 } };
	EXPECT_TRUE(Geometry::is_point_in_polygon(Vector2(0.5, 1), dented));
	EXPECT_FALSE(Geometry::is_point_in_polygon(Vector2(2, 3), dented));
	EXPECT_FALSE(Geometry::is_point_in_polygon(Vector2(-1, 1), dented));
	EXPECT_FALSE(Geometry::is_polygon_clockwise(dented));
	EXPECT_TRUE(Geometry::is_polygon_clockwise({ { 0, 0 }, { 0, 1 }, { 1, 0 } }));
	EXPECT_FALSE(Geometry::is_polygon_clockwise({ { 0, 0 }, { 0, 1 } }));

	const Vector2 a(0, 0), b(2, 0), c(0, 2);
	// The second point lies beyond the slanted side, as 1.5 + 1.5 is more than 2. The corners are
	// given in both directions, and neither may change the answer.
	for (const Vector2 &point : { Vector2(0.5, 0.5), Vector2(1.5, 1.5), Vector2(-1, 0.5) }) {
		const bool is_inside = point == Vector2(0.5, 0.5);
		EXPECT_EQ(Geometry::point_is_inside_triangle(point, a, b, c), is_inside);
		EXPECT_EQ(Geometry::point_is_inside_triangle(point, a, c, b), is_inside);
	}
	// Exactly on the circle, 3 * 3 + 4 * 4 = 5 * 5, counts as inside.
	EXPECT_TRUE(Geometry::is_point_in_circle(Vector2(3, 4), Vector2(), 5));
}

TEST(Geometry2D, Crossings) {
	const struct {
		Vector2 from_a, to_a, from_b, to_b;
		const char *segments, *lines;
	} cases[] = {
		{ { 0, 0 }, { 2, 2 }, { 0, 2 }, { 2, 0 }, "(1, 1)", "(1, 1)" },
		// Beyond the end of A; lines don't end.
		{ { 0, 0 }, { 1, 0 }, { 2, -1 }, { 2, 1 }, "none", "(2, 0)" },
		{ { 4, 0 }, { 5, 0 }, { 2, -1 }, { 2, 1 }, "none", "(2, 0)" },
		// A ends on B.
		{ { 0, 0 }, { 2, 0 }, { 2, -1 }, { 2, 1 }, "(2, 0)", "(2, 0)" },
		{ { 0, 0 }, { 2, 0 }, { 1, 0 }, { 3, 0 }, "none", "none" },
		{ { 1, 1 }, { 1, 1 }, { 0, 0 }, { 2, 2 }, "none", "none" },
	};
	for (const auto &c : cases) {
		Vector2 hit;
		// The call in the argument fills hit before the body reads it, which works because hit is
		// captured by reference.
		const auto describe = [&](bool p_is_hit) { return p_is_hit ? plain(String(Variant(hit))) : "none"; };
		EXPECT_EQ(describe(Geometry::segment_intersects_segment_2d(c.from_a, c.to_a, c.from_b, c.to_b, &hit)), c.segments);
		const Vector2 dir_a = c.to_a - c.from_a, dir_b = c.to_b - c.from_b;
		EXPECT_EQ(describe(Geometry::line_intersects_line_2d(c.from_a, dir_a, c.from_b, dir_b, &hit)), c.lines);
	}

	// The result is the fraction of the way to the crossing: from -2 to 2 the circle is met at -1,
	// a quarter of the way. From inside it is the way out, 1 of 2. A segment wholly inside or
	// without length gives -1.
	EXPECT_FLOAT_EQ(Geometry::segment_intersects_circle(Vector2(-2, 0), Vector2(2, 0), Vector2(), 1), 0.25);
	EXPECT_FLOAT_EQ(Geometry::segment_intersects_circle(Vector2(0, 0), Vector2(2, 0), Vector2(), 1), 0.5);
	EXPECT_EQ(Geometry::segment_intersects_circle(Vector2(0, 0), Vector2(0.5, 0), Vector2(), 1), -1);
	EXPECT_EQ(Geometry::segment_intersects_circle(Vector2(2, 0), Vector2(2, 0), Vector2(2, 0), 1), -1);
}

TEST(Geometry2D, ClosestPoints) {
	const Vector2 a(0, 0), b(2, 0);
	EXPECT_EQ(Geometry::get_closest_point_to_segment_2d(Vector2(1, 5), a, b), Vector2(1, 0));
	EXPECT_EQ(Geometry::get_closest_point_to_segment_2d(Vector2(3, 5), a, b), b);
	EXPECT_EQ(Geometry::get_closest_point_to_segment_uncapped_2d(Vector2(3, 5), a, b), Vector2(3, 0));
	EXPECT_EQ(Geometry::get_closest_point_to_segment_2d(Vector2(3, 5), b, b), b);

	const struct {
		// c1 lies on the first segment, c2 on the second, and the return value is their distance.
		// For the parallel pair x = 1 to 2 is equally close throughout; the answer is the start of
		// that stretch.
		Vector2 p1, q1, p2, q2, c1, c2;
	} cases[] = {
		{ a, b, { 1, -1 }, { 1, 1 }, { 1, 0 }, { 1, 0 } },
		{ a, b, { 3, 1 }, { 3, 4 }, { 2, 0 }, { 3, 1 } },
		{ a, a, { 1, -1 }, { 1, 1 }, a, { 1, 0 } },
		{ a, b, { 1, 1 }, { 1, 1 }, { 1, 0 }, { 1, 1 } },
		{ a, a, b, b, a, b },
		// Parallel.
		{ a, b, { 1, 1 }, { 5, 1 }, { 1, 0 }, { 1, 1 } },
	};
	for (const auto &c : cases) {
		Vector2 c1, c2;
		EXPECT_FLOAT_EQ(Geometry::get_closest_points_between_segments_2d(c.p1, c.q1, c.p2, c.q2, c1, c2), c.c1.distance_to(c.c2));
		EXPECT_TRUE(is_near(c1, c.c1));
		EXPECT_TRUE(is_near(c2, c.c2));
	}
}
