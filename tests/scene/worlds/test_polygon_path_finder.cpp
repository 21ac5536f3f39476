/*
 * Checks a path finder on one L-shaped yard: routes between points inside and outside it, then
 * containment, bounds and wall crossings, and last whether the walls survive duplication and bad
 * data. Each test builds its own yard, so penalties set in one don't reach the other. Paths are
 * compared as text, which makes a failure show the whole route.
 */
#include "scene/worlds/polygon_path_finder.h"
#include "tests/reports.h"
#include "tests/scene/scene_types.h"

// A yard in the shape of an L, 10 wide and high; what is missing is its upper right quarter.
static Ref<PolygonPathFinder> make_yard() {
	const Ref<PolygonPathFinder> finder(memnew(PolygonPathFinder));
	// The second list holds pairs of indices into the first, one pair for each wall: 0-1, 1-2 and
	// so on, until 5-0 closes the outline.
	finder->setup({ Vector2(0, 0), Vector2(10, 0), Vector2(10, 5), Vector2(5, 5), Vector2(5, 10), Vector2(0, 10) },
			{ 0, 1, 1, 2, 2, 3, 3, 4, 4, 5, 5, 0 });
	return finder;
}

static std::string tell(const Vector<Vector2> &p_path) { return String(Variant(p_path)).utf8().get_data(); }

TEST(PolygonPathFinder, GoesAroundCorners) {
	const Ref<PolygonPathFinder> yard = make_yard();
	const struct {
		Vector2 from;
		Vector2 to;
		const char *path;
	} cases[] = {
		{ Vector2(1, 1), Vector2(9, 1), "[(1, 1), (9, 1)]" },
		{ Vector2(9, 4), Vector2(4, 9), "[(9, 4), (5, 5), (4, 9)]" },
		// From outside: the nearest wall is as far as one gets, and no wall of the notch is gone through.
		{ Vector2(-3, 2), Vector2(9, 1), "[(0, 2), (9, 1)]" },
		{ Vector2(9, 7), Vector2(6, 9), "[(9, 5), (5, 5), (5, 9)]" },
		{ Vector2(12, 4), Vector2(4, 12), "[(10, 4), (5, 5), (4, 10)]" },
		{ Vector2(2, -1), Vector2(8, -1), "[(2, 0), (8, 0)]" },
		{ Vector2(9, 7), Vector2(9, 4), "[(9, 5), (9, 4)]" },
	};
	for (const auto &c : cases) {
		EXPECT_EQ(tell(yard->find_path(c.from, c.to)), c.path);
	}
	// (7, 7) is within the bounds but in the notch, so the bounds alone don't decide.
	EXPECT_FALSE(yard->is_point_inside(Vector2(7, 7)));
	EXPECT_EQ(yard->get_bounds(), Rect2(0, 0, 10, 10));
	// The line at x = 7 meets the walls at y = 0 and y = 5; the one at y = 10 ends at x = 5.
	EXPECT_EQ(yard->get_intersections(Vector2(7, -1), Vector2(7, 20)).size(), 2);
	EXPECT_EQ(yard->get_closest_point(Vector2(20, 2)), Vector2(10, 2));

	// Everything costs too much.
	for (int i = 0; i < 6; ++i) {
		// The straight way from (9, 4) to (4, 9) runs through the notch, so a path needs a corner,
		// and each of the six is now penalized.
		yard->set_point_penalty(i, 1e30f);
	}
	const Silence silence;
	EXPECT_TRUE(yard->find_path(Vector2(9, 4), Vector2(4, 9)).empty());
}

TEST(PolygonPathFinder, IsStoredWithItsWalls) {
	const Ref<PolygonPathFinder> yard = make_yard();
	yard->set_point_penalty(2, 3);
	const Ref<PolygonPathFinder> copy = yard->duplicate();
	EXPECT_EQ(tell(copy->find_path(Vector2(9, 4), Vector2(4, 9))), "[(9, 4), (5, 5), (4, 9)]");
	EXPECT_EQ(copy->get_point_penalty(2), 3);

	// Points that aren't there.
	Dictionary data = yard->get("data");
	// Of the three pairs only 0-1 names two existing points. The wall from (0, 0) to (10, 0) is
	// left, hence the closest point (5, 0) below.
	data["segments"] = PoolVector<int>{ 0, 1, 1, 99, -5, 2 };
	// Arrays are shared by reference, so entry 0 is replaced in a copy.
	Array connections = Array(data["connections"]).duplicate();
	connections[0] = PoolVector<int>{ 99, -1 };
	data["connections"] = connections;
	copy->set("data", data);
	EXPECT_EQ(copy->get_closest_point(Vector2(5, 5)), Vector2(5, 0));

	const Ref<PolygonPathFinder> empty(memnew(PolygonPathFinder));
	// Without a setup the path is two default points, not an empty list.
	EXPECT_EQ(tell(empty->find_path(Vector2(1, 1), Vector2(2, 2))), "[(0, 0), (0, 0)]");
	const Silence silence;
	EXPECT_EQ(empty->get_closest_point(Vector2(1, 1)), Vector2());
	empty->setup({ Vector2() }, { 0 });
	EXPECT_EQ(empty->get_point_penalty(0), 0);
}
