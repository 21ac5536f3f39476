/*
 * Checks the 2D collision shapes directly, with no server or space around them. Two tables hold a
 * shape, its data and the expected answers per row, and a loop feeds the data in and compares
 * bounds, inertia, supports and hits. The rows create shapes with new, and the loops take them
 * over, so a row's shape lives for one pass. The remaining tests cover polygons without points,
 * the search tree of a concave outline and the counting of a shape's owners.
 */
#include "servers/physics_2d/collision/shape_2d_sw.h"
#include "tests/reports.h"

#include <gtest/gtest.h>
#include <memory>
#include <vector>

namespace {

using ShapePtr = std::unique_ptr<Shape2DSW>;

// The element type follows from a list of vectors. Lists that mix whole and fractional numbers
// must name it, as in pool<real_t>.
template <typename T>
PoolVector<T> pool(std::initializer_list<T> p_elements) {
	PoolVector<T> array;
	for (const T &element : p_elements) {
		array.push_back(element);
	}
	return array;
}

Variant ray(real_t p_length) {
	Dictionary data;
	data["length"] = p_length;
	data["slips_on_slope"] = true;
	return data;
}

// Counts how often a shape reports a change.
struct Owner : ShapeOwner2DSW {
	int changes = 0;
	void _shape_changed() override { ++changes; }
	void remove_shape(Shape2DSW *) override {}
};

struct Hit {
	bool found;
	Vector2 point;
	Vector2 normal;
};
// A miss is expected to leave point and normal at zero, which is what the tables give for shapes
// that are not hit.
Hit cast(const Shape2DSW &p_shape, const Vector2 &p_begin, const Vector2 &p_end) {
	Hit hit;
	hit.found = p_shape.intersect_segment(p_begin, p_end, hit.point, hit.normal);
	return hit;
}

} // namespace

TEST(Shape2D, data_and_what_follows_from_it) {
	const PoolVector2Array triangle = pool({ Vector2(0, 0), Vector2(4, 0), Vector2(0, 3) });
	// The other form of polygon data: four numbers a point, x and y and then its normal. The 14
	// numbers make three points, and the incomplete group 9, 9 is dropped, so the triangle is read
	// back.
	const PoolRealArray flat = pool<real_t>({ 0, 0, 0, -1, 4, 0, 0.6, 0.8, 0, 3, -1, 0, 9, 9 });
	// Ends of segments in pairs, so a shared corner appears twice: (0, 0) to (1, 0) and (1, 0) to
	// (1, 1).
	const PoolVector2Array corner = pool({ Vector2(0, 0), Vector2(1, 0), Vector2(1, 0), Vector2(1, 1) });
	// The scale applies before the inertia is taken. The rectangle of half size (1, 2) becomes 4
	// by 4, so 12 * (16 + 16) / 12 = 32. The capsule's box of 2 by 6 becomes 4 by 6, giving 52,
	// and the triangle's box of 4 by 3 becomes 8 by 3, giving 73. The segment grows from 3 to 6,
	// so 12 * 36 / 12 = 36. The circle gives 12 * 9 * (4 + 1) / 4 = 135.
	const struct {
		Shape2DSW *shape;
		Variant data;
		Variant read_back;
		Rect2 aabb;
		// Of mass 12 and scale (2, 1).
		real_t inertia;
		// Values that set_data has to report and ignore, keeping the data it was given before.
		std::vector<Variant> refused;
	} cases[] = {
		{ new LineShape2DSW, Array{ Vector2(0, 1), 5 }, Array{ Vector2(0, 1), 5.0 }, Rect2(-1e7, -1e7, 2e7, 2e7), 0,
				{ 1, Array{ Vector2() }, Variant() } },
		{ new RayShape2DSW, ray(3), ray(3), Rect2(0, 0, 0.001, 3), 0, {} },
		{ new SegmentShape2DSW, Rect2(0, 1, 3, 1), Rect2(0, 1, 3, 1), Rect2(0, 1, 3, 0.001), 36, { 1, Vector2() } },
		{ new CircleShape2DSW, 3, 3.0, Rect2(-3, -3, 6, 6), 135, { "3", Vector2() } },
		{ new RectangleShape2DSW, Vector2(1, 2), Vector2(1, 2), Rect2(-1, -2, 2, 4), 32, { 1, Rect2() } },
		// The two orders are both in use.
		{ new CapsuleShape2DSW, Vector2(1, 4), Vector2(4, 1), Rect2(-1, -3, 2, 6), 52, { 1, Array{ 1 } } },
		{ new CapsuleShape2DSW, Array{ 4, 1 }, Vector2(4, 1), Rect2(-1, -3, 2, 6), 52, {} },
		{ new ConvexPolygonShape2DSW, triangle, triangle, Rect2(0, 0, 4, 3), 73, { 1, Array{ Vector2() } } },
		{ new ConvexPolygonShape2DSW, flat, triangle, Rect2(0, 0, 4, 3), 73, {} },
		{ new ConcavePolygonShape2DSW, corner, corner, Rect2(0, 0, 1, 1), 0, { 1, pool({ Vector2() }) } },
	};
	for (const auto &[raw_shape, data, read_back, aabb, inertia, refused] : cases) {
		// Takes over the row's raw pointer, so the shape is deleted at the end of the pass.
		const ShapePtr shape(raw_shape);
		SCOPED_TRACE(shape->get_type());
		EXPECT_FALSE(shape->is_configured());
		shape->set_data(data);
		const Silence silence;
		Reports reports;
		for (const Variant &value : refused) {
			shape->set_data(value);
			// The ending shows that the value was turned away by a checked condition. The start
			// differs from shape to shape.
			EXPECT_TRUE(reports.take().ends_with("\" is true.")) << value.get_type();
		}
		EXPECT_TRUE(shape->is_configured());
		EXPECT_EQ(shape->get_aabb(), aabb);
		// Compared as text and so by content. Two dictionaries with the same entries are not equal
		// as variants unless they are the same dictionary.
		EXPECT_EQ(String(shape->get_data()), String(read_back));
		EXPECT_FLOAT_EQ(shape->get_moment_of_inertia(12, Vector2(2, 1)), inertia);
	}
}

TEST(Shape2D, polygon_without_points) {
	ConvexPolygonShape2DSW polygon;
	polygon.set_data(pool({ Vector2(0, 0), Vector2(4, 0), Vector2(0, 3) }));
	const Silence silence;
	Reports reports;
	// Unlike a value of the wrong type, an empty list is reported and still replaces the old
	// points: (1, 1) lay inside the triangle and is no longer found.
	polygon.set_data(PoolVector2Array());
	EXPECT_EQ(reports.take(), "ConvexPolygonShape2DSW::set_data: Condition \"arr.size() == 0\" is true.");
	EXPECT_FALSE(polygon.contains_point(Vector2(1, 1)));
	EXPECT_EQ(polygon.get_moment_of_inertia(1, Vector2(1, 1)), 0);
	EXPECT_EQ(polygon.get_support(Vector2(1, 0)), Vector2());
	EXPECT_TRUE(reports.has("Convex polygon shape has no points."));
	EXPECT_TRUE(reports.has("Convex polygon shape support not found."));
}

TEST(Shape2D, points_inside_supports_and_hits) {
	// Supports are the points furthest along a direction: two when it meets a flat side squarely,
	// one at a corner or a curve, none for a line. Along (0.6, 0.8) the circle of radius 0.5 gives
	// (0.3, 0.4), and the capsule adds (0.6, 0.8) to the centre (0, 2) of its upper cap. Of the
	// outline's uprights at 3, -2 and 2 the cast from the left meets -2 first, whatever their
	// order in the data.
	const struct {
		Shape2DSW *shape;
		Variant data;
		std::vector<Vector2> inside, outside;
		// Those along (1, 0) and along (0.6, 0.8).
		std::vector<Vector2> face, corner;
		// Of the segment from (-10, 0.5) to (10, 0.5).
		Hit hit;
	} cases[] = {
		{ new LineShape2DSW, Array{ Vector2(1, 0), 2 }, { Vector2(1, 9) }, { Vector2(2, 0) }, {}, {},
				{ true, Vector2(2, 0.5), Vector2(1, 0) } },
		{ new RayShape2DSW, ray(3), {}, { Vector2(0, 1) }, { Vector2() }, { Vector2(0, 3) }, { false, {}, {} } },
		{ new SegmentShape2DSW, Rect2(1, -20, 1, 20), {}, { Vector2(1, 0) }, { Vector2(1, -20), Vector2(1, 20) }, { Vector2(1, 20) },
				{ true, Vector2(1, 0.5), Vector2(-1, 0) } },
		{ new CircleShape2DSW, 0.5, { Vector2(0.4, 0) }, { Vector2(0.5, 0) }, { Vector2(0.5, 0) }, { Vector2(0.3, 0.4) },
				{ true, Vector2(0, 0.5), Vector2(0, 1) } },
		{ new RectangleShape2DSW, Vector2(1, 2), { Vector2(-1, -2) }, { Vector2(1, 2) }, { Vector2(1, 2), Vector2(1, -2) },
				{ Vector2(1, 2) }, { true, Vector2(-1, 0.5), Vector2(-1, 0) } },
		{ new CapsuleShape2DSW, Vector2(1, 4), { Vector2(0.9, 2), Vector2(0, 2.9) }, { Vector2(0.9, 2.9), Vector2(1, 0) },
				{ Vector2(1, 2), Vector2(1, -2) }, { Vector2(0.6, 2.8) }, { true, Vector2(-1, 0.5), Vector2(-1, 0) } },
		{ new ConvexPolygonShape2DSW, pool({ Vector2(1, -1), Vector2(1, 1), Vector2(-1, 1), Vector2(-1, -1) }), { Vector2(0.9, 0) },
				{ Vector2(1.1, 0) }, { Vector2(1, -1), Vector2(1, 1) }, { Vector2(1, 1) }, { true, Vector2(-1, 0.5), Vector2(-1, 0) } },
		// The other way round, too.
		{ new ConvexPolygonShape2DSW, pool({ Vector2(-1, -1), Vector2(-1, 1), Vector2(1, 1), Vector2(1, -1) }), { Vector2(0.9, 0) },
				{ Vector2(1.1, 0) }, { Vector2(-1, -1), Vector2(-1, 1) }, { Vector2(1, 1) }, { true, Vector2(-1, 0.5), Vector2(-1, 0) } },
		{ new ConcavePolygonShape2DSW, pool({ Vector2(3, 0), Vector2(3, 5), Vector2(-2, 0), Vector2(-2, 5), Vector2(2, 0), Vector2(2, 5) }),
				{}, { Vector2(0, 1) }, { Vector2(3, 0) }, { Vector2(3, 5) }, { true, Vector2(-2, 0.5), Vector2(-1, 0) } },
	};
	for (const auto &[raw_shape, data, inside, outside, face, corner, hit] : cases) {
		const ShapePtr shape(raw_shape);
		SCOPED_TRACE(shape->get_type());
		shape->set_data(data);
		for (const Vector2 &point : inside) {
			EXPECT_TRUE(shape->contains_point(point));
		}
		for (const Vector2 &point : outside) {
			EXPECT_FALSE(shape->contains_point(point));
		}
		for (const auto &[direction, expected] : { std::pair(Vector2(1, 0), face), std::pair(Vector2(0.6, 0.8), corner) }) {
			Vector2 supports[2];
			// Starts at a count no shape may return, so one that doesn't write it fails, even
			// where 0 is expected.
			int count = -1;
			shape->get_supports(direction, supports, count);
			// Has to stop the test on a mismatch, as the loop below reads expected up to count.
			ASSERT_EQ(count, int(expected.size()));
			for (int i = 0; i < count; ++i) {
				EXPECT_TRUE(supports[i].is_equal_approx(expected[i])) << supports[i].x << ", " << supports[i].y;
			}
		}
		const Hit found = cast(*shape, Vector2(-10, 0.5), Vector2(10, 0.5));
		EXPECT_EQ(found.found, hit.found);
		EXPECT_TRUE(found.point.is_equal_approx(hit.point)) << found.point.x << ", " << found.point.y;
		EXPECT_TRUE(found.normal.is_equal_approx(hit.normal)) << found.normal.x << ", " << found.normal.y;
		// The same cast cut short at x = -9, before the nearest surface in the table at x = -2.
		// For the line it stays inside the half plane and never crosses the border.
		EXPECT_FALSE(cast(*shape, Vector2(-10, 0.5), Vector2(-9, 0.5)).found);
	}
}

TEST(Shape2D, tree_of_an_outline_finds_what_a_search_of_all_finds) {
	PoolVector2Array ends;
	// Starts lie on a grid of 40 columns and 25 rows, 10 apart, so each start names one segment.
	// Where i divides by both 7 and 3, as at 21, the segment has no length.
	for (int i = 0; i < 1000; ++i) {
		const Vector2 from(i % 40 * 10, i / 40 * 10);
		ends.push_back(from);
		ends.push_back(from + Vector2(i % 7, i % 3));
	}
	ConcavePolygonShape2DSW outline;
	outline.set_data(ends);
	const auto cull = [&](const Rect2 &p_rect) {
		std::vector<Vector2> found;
		// Captures nothing, since cull takes a plain function. The list comes in through the
		// pointer.
		const auto add = [](void *p_found, const Shape2DSW *p_piece) {
			const SegmentShape2DSW *segment = static_cast<const SegmentShape2DSW *>(p_piece);
			// A segment without length has no direction, so its normal is zero.
			EXPECT_TRUE(segment->normal == Vector2() || segment->normal.is_normalized());
			static_cast<std::vector<Vector2> *>(p_found)->push_back(segment->a);
		};
		outline.cull(p_rect, add, &found);
		// The tree finds pieces in its own order, so both lists are sorted before they are
		// compared.
		std::sort(found.begin(), found.end());
		return found;
	};
	// Some of the grid, a thin strip, all of it and none. The strip lies within the box of segment
	// 410 alone, from (100, 100) to (104, 102).
	for (const Rect2 &rect : { Rect2(0, 0, 50, 50), Rect2(101, 101, 5, 0.5), Rect2(-10, -10, 1000, 1000), Rect2(-10, -10, 5, 5) }) {
		std::vector<Vector2> expected;
		for (int i = 0; i < ends.size(); i += 2) {
			if (Rect2(ends[i], ends[i + 1] - ends[i]).intersects(rect)) {
				expected.push_back(ends[i]);
			}
		}
		std::sort(expected.begin(), expected.end());
		EXPECT_EQ(cull(rect), expected);
	}
	// Rectangles that only touch don't count.
	EXPECT_TRUE(cull(Rect2(-5, -5, 5, 5)).empty());
	// Segment 77 runs upright from (370, 10) to (370, 12) and is the first one crossed from the
	// right. Segment 79, from (390, 10) to (392, 11), only touches the ray with its end and
	// doesn't count.
	EXPECT_EQ(cast(outline, Vector2(500, 11), Vector2(-500, 11)).point, Vector2(370, 11));

	// An outline may be empty, unlike a convex polygon. The old tree has to go with the old data.
	outline.set_data(PoolVector2Array());
	EXPECT_TRUE(cull(Rect2(-10, -10, 1000, 1000)).empty());
	EXPECT_FALSE(cast(outline, Vector2(500, 11), Vector2(-500, 11)).found);
	EXPECT_EQ(outline.get_aabb(), Rect2());
}

TEST(Shape2D, owners_hear_of_changes_until_their_last_use_ends) {
	const Silence silence;
	Reports reports;
	Owner owner;
	{
		CircleShape2DSW circle;
		circle.add_owner(&owner);
		// A second use by the same owner. Uses are counted, but a change is told once per owner:
		// two changes make 2, although the first came while there were two uses.
		circle.add_owner(&owner);
		circle.set_data(1);
		circle.remove_owner(&owner);
		circle.set_data(1);
		EXPECT_EQ(owner.changes, 2);
		circle.remove_owner(&owner);
		circle.set_data(1);
		EXPECT_EQ(owner.changes, 2);
		EXPECT_TRUE(reports.empty());
		// One removal more than there were additions is reported.
		circle.remove_owner(&owner);
		EXPECT_EQ(reports.take(), "Shape2DSW::remove_owner: Condition \"!E\" is true.");
		// Leaves a use open on purpose, so that the destructor at the end of the block has
		// something to report. The owner is declared outside and outlives the circle.
		circle.add_owner(&owner);
	}
	EXPECT_EQ(reports.take(), "Shape2DSW::~Shape2DSW: Condition \"owners.size()\" is true.");
}
