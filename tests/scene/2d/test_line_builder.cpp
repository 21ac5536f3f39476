/*
 * Checks the triangles that LineBuilder makes of a row of points. Each test fills in the public
 * fields, calls build() once and then reads vertices, indices, colours and texture coordinates.
 * get_area() serves several tests twice over, as a measure of the shape and as a check that the
 * lists have matching sizes. The caps below show the width to be 10, so a segment reaches 5 to
 * either side.
 */
#include "core/geometry/geometry.h"
#include "scene/2d/drawing/line_builder.h"
#include "servers/visual/outline.h"
#include "tests/reports.h"
#include "tests/scene/scene_types.h"

#include <gtest/gtest.h>

// The area that the triangles cover, overlaps counted twice. Also checks that the lists fit together.
static float get_area(const LineBuilder &p_line) {
	EXPECT_EQ(p_line.indices.size() % 3, 0);
	EXPECT_EQ(p_line.colors.size(), p_line.gradient ? p_line.vertices.size() : 1);
	EXPECT_EQ(p_line.uvs.size(), p_line.texture_mode == Line2D::LINE_TEXTURE_NONE ? 0 : p_line.vertices.size());
	float area = 0;
	for (int i = 0; i + 2 < p_line.indices.size(); i += 3) {
		const Vector2 a = p_line.vertices[p_line.indices[i]];
		// Half the cross product is the area of a triangle. Its sign depends on the winding, so
		// without the absolute value triangles turned the other way would be subtracted.
		area += std::abs((p_line.vertices[p_line.indices[i + 1]] - a).cross(p_line.vertices[p_line.indices[i + 2]] - a)) / 2;
	}
	return area;
}

TEST(LineBuilder, JoinsSegments) {
	const Vector2 start, corner(100, 0);
	// Two segments of 100 by 10 cover 2000. A bevel cuts a triangle with sides of 5 off the outer
	// corner, 2000 - 12.5 = 1987.5. The tip of a right angle lies 1.41 half widths from the
	// corner, between the limits 1 and 2, so a limit of 1 gives the same area as a bevel. Turning
	// back adds half a disc of eight triangles, 8 * 12.5 * sin(22.5°) = 38.3.
	const struct {
		const char *name;
		Vector2 end;
		Line2D::LineJointMode joint;
		float sharp_limit;
		int vertices;
		float area;
	} cases[] = {
		{ "sharp", Vector2(100, 100), Line2D::LINE_JOINT_SHARP, 2, 6, 2000 },
		{ "cut off", Vector2(100, 100), Line2D::LINE_JOINT_SHARP, 1, 7, 1987.5f },
		{ "bevel", Vector2(100, 100), Line2D::LINE_JOINT_BEVEL, 2, 7, 1987.5f },
		{ "to the other side", Vector2(100, -100), Line2D::LINE_JOINT_BEVEL, 2, 7, 1987.5f },
		// Four steps and the end.
		{ "round", Vector2(100, 100), Line2D::LINE_JOINT_ROUND, 2, 11, 1994.1f },
		{ "straight on", Vector2(200, 0), Line2D::LINE_JOINT_SHARP, 2, 9, 2000 },
		{ "back", Vector2(0, 0), Line2D::LINE_JOINT_ROUND, 2, 17, 2038.3f },
		{ "shorter than wide", Vector2(100, 2), Line2D::LINE_JOINT_SHARP, 2, 9, 1045 },
		{ "nowhere", corner, Line2D::LINE_JOINT_SHARP, 2, 9, 1000 },
	};
	for (const auto &c : cases) {
		SCOPED_TRACE(c.name);
		LineBuilder line;
		line.points = { start, corner, c.end };
		line.joint_mode = c.joint;
		line.sharp_limit = c.sharp_limit;
		line.build();
		EXPECT_EQ(line.vertices.size(), c.vertices);
		EXPECT_NEAR(get_area(line), c.area, 0.2f);
	}
}

TEST(LineBuilder, PutsCapsOnTheEnds) {
	LineBuilder line;
	line.points = { Vector2(0, 0), Vector2(100, 0) };
	line.begin_cap_mode = Line2D::LINE_CAP_ROUND;
	line.end_cap_mode = Line2D::LINE_CAP_BOX;
	line.texture_mode = Line2D::LINE_TEXTURE_STRETCH;
	line.build();
	// The fan first, from the upper side round the back.
	ASSERT_EQ(line.vertices.size(), 14);
	// The middle of the fan. Vertices 1 to 9 lie on the half circle in eight steps of 22.5
	// degrees, which makes 5 the tip. The last four belong to the segment.
	EXPECT_EQ(line.vertices[0], Vector2(0, 0));
	EXPECT_TRUE(line.vertices[1].is_equal_approx(Vector2(0, -5)));
	EXPECT_TRUE(line.vertices[5].is_equal_approx(Vector2(-5, 0)));
	EXPECT_TRUE(line.vertices[9].is_equal_approx(Vector2(0, 5)));
	EXPECT_EQ(
			line.indices, (Vector<int>{ 0, 1, 2, 0, 2, 3, 0, 3, 4, 0, 4, 5, 0, 5, 6, 0, 6, 7, 0, 7, 8, 0, 8, 9, 10, 13, 11, 10, 12, 13 }));
	// The box cap has no vertices of its own but moves the end of the segment out by half the
	// width.
	EXPECT_EQ(line.vertices[12], Vector2(105, -5));
	// The texture goes from tip to tip.
	EXPECT_NEAR(line.uvs[5].x, 0, 1e-6);
	// The whole way is 5 + 100 + 5 = 110, and the segment starts 5 behind the tip.
	EXPECT_NEAR(line.uvs[10].x, 5 / 110.0f, 1e-6);
	EXPECT_NEAR(get_area(line), 1050 + 38.3f, 0.1f);
}

TEST(LineBuilder, HasNothingInsideItsOutline) {
	LineBuilder line;
	// Straight on, round a corner, and at a slant.
	line.points = { Vector2(1000, 1), Vector2(1050, 1), Vector2(1100, 1), Vector2(1100, 77), Vector2(1033, 133) };
	line.begin_cap_mode = line.end_cap_mode = Line2D::LINE_CAP_ROUND;
	line.joint_mode = Line2D::LINE_JOINT_ROUND;
	line.build();
	// The result holds two vertex indices for each edge, so it is read in steps of two.
	const Vector<int> outline = find_outline(line.vertices, line.indices, line.indices.size());
	// Two round caps of eight edges with two indices each are 32, and the sides come on top.
	ASSERT_GT(outline.size(), 2 * 2 * 8);
	for (int i = 0; i < outline.size(); i += 2) {
		const Vector2 middle = (line.vertices[outline[i]] + line.vertices[outline[i + 1]]) / 2;
		float distance = 100;
		for (int j = 0; j + 1 < line.points.size(); ++j) {
			const Vector2 closest = Geometry::get_closest_point_to_segment_2d(middle, line.points[j], line.points[j + 1]);
			distance = MIN(distance, closest.distance_to(middle));
		}
		// An edge left inside the line would be nearer than 5. The middle of an edge on an arc is
		// at 5 * cos(11.25°) = 4.9, which the tolerance lets through.
		EXPECT_NEAR(distance, 5, 0.2) << middle.x << ", " << middle.y;
	}
	const Vector2 unknown(NAN, INFINITY);
	// NAN doesn't equal itself, so points can't be matched by comparing them. Still the three
	// edges of the triangle must come out, with two indices each.
	EXPECT_EQ(find_outline({ unknown, unknown, Vector2() }, { 0, 1, 2 }, 3).size(), 6);
}

TEST(LineBuilder, FollowsCurvesAndGradients) {
	const Ref<Curve> curve(memnew(Curve));
	curve->add_point(Vector2(0, 0), 0, 1);
	curve->add_point(Vector2(1, 1), 1, 0);
	const Ref<Gradient> gradient(memnew(Gradient));
	LineBuilder line;
	line.points = { Vector2(0, 0), Vector2(50, 0), Vector2(100, 0) };
	// The builder gets plain pointers, so the references above have to live until build() is done.
	line.curve = curve.ptr();
	line.gradient = gradient.ptr();
	line.texture_mode = Line2D::LINE_TEXTURE_TILE;
	line.tile_aspect = 2;
	line.build();
	// Called for its checks of the lists; the area itself doesn't matter here.
	get_area(line);
	EXPECT_EQ(line.vertices[0], Vector2(0, 0));
	// The curve is at one half here, and so is the half width, 5 * 0.5 = 2.5. At the start it is
	// 0, which puts vertex 0 on the line itself.
	EXPECT_NEAR(line.vertices[2].y, -2.5f, 0.1f);
	EXPECT_NEAR(line.colors[2].r, 0.5f, 1e-5);
	// One tile is width times aspect long, 10 * 2 = 20, so 50 is 2.5 tiles on.
	EXPECT_EQ(line.uvs[2].x, 2.5f);
	EXPECT_EQ(line.colors[line.colors.size() - 1], Color(1, 1, 1));
}

TEST(LineBuilder, BearsAnyInput) {
	const Silence silence;
	Reports reports;
	LineBuilder flat;
	flat.points = { Vector2(), Vector2(1, 0) };
	flat.tile_aspect = 0;
	flat.build();
	EXPECT_EQ(reports.take(), "LineBuilder::build: Condition \"tile_aspect <= 0.f\" is true.");
	EXPECT_TRUE(flat.vertices.empty());

	// Everything in one place.
	const Ref<Gradient> gradient(memnew(Gradient));
	LineBuilder point;
	point.points = { Vector2(), Vector2(), Vector2() };
	point.gradient = gradient.ptr();
	point.texture_mode = Line2D::LINE_TEXTURE_STRETCH;
	point.build();
	EXPECT_EQ(get_area(point), 0);
	for (const Vector2 &uv : point.uvs) {
		// There is no length to divide by, and 0 / 0 would give NAN.
		EXPECT_EQ(uv.x, 0);
	}

	// Nobody can ask for more vertices than there is room for.
	LineBuilder fine;
	fine.points.resize(1000);
	for (int i = 0; i < fine.points.size(); ++i) {
		// A zigzag that turns by 90 degrees at each inner point, so that 998 joints ask for as
		// many steps as an int can hold.
		fine.points.set(i, Vector2(i * 20, i % 2 * 20));
	}
	fine.joint_mode = Line2D::LINE_JOINT_ROUND;
	fine.round_precision = INT_MAX;
	fine.build();
	EXPECT_LT(fine.vertices.size(), 1 << 21);
}
