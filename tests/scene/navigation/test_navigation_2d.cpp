// Ways over polygons in 2D, and the nodes that place them.
#include "scene/navigation/navigation_2d.h"
#include "scene/navigation/navigation_polygon_instance.h"
#include "tests/reports.h"
#include "tests/scene/drawn_item.h"
#include "tests/scene/scene_stage.h"

using Points = Vector<Vector2>;

// The corners run so that get_area() comes out positive: for 0 to 100 the cross products of the
// edges are 0, 10000, 10000 and 0, and half their sum is 10000.
static PoolVector<Vector2> make_square(float p_from, float p_to) {
	return { Vector2(p_from, p_from), Vector2(p_to, p_from), Vector2(p_to, p_to), Vector2(p_from, p_to) };
}

static Ref<NavigationPolygon> make_ground(const PoolVector<Vector2> &p_vertices, const std::vector<Vector<int>> &p_polygons) {
	const Ref<NavigationPolygon> ground(memnew(NavigationPolygon));
	ground->set_vertices(p_vertices);
	for (const Vector<int> &polygon : p_polygons) {
		ground->add_polygon(polygon);
	}
	return ground;
}

static Ref<NavigationPolygon> make_tile() { return make_ground(make_square(0, 10), { { 0, 1, 2, 3 } }); }

static Transform2D at(float p_x, float p_y) { return Transform2D(0, Vector2(p_x, p_y)); }

// Adds half the cross product of each edge. The sum has a sign, so a polygon that ran the other
// way round would be taken off, and polygons that overlap would count twice.
static float get_area(NavigationPolygon &p_ground) {
	const PoolVector<Vector2> vertices = p_ground.get_vertices();
	float area = 0;
	for (int i = 0; i < p_ground.get_polygon_count(); ++i) {
		const Vector<int> corners = p_ground.get_polygon(i);
		for (int j = 0; j < corners.size(); ++j) {
			area += vertices[corners[j]].cross(vertices[corners[(j + 1) % corners.size()]]) / 2;
		}
	}
	return area;
}

TEST(NavigationPolygon, IsMadeOfOutlines) {
	const Ref<NavigationPolygon> ground(memnew(NavigationPolygon));
	SignalCounter *changes = memnew(SignalCounter);
	ground->connect("changed", changes, "count");
	PoolVector<Vector2> backwards = make_square(0, 100);
	// The area below must still be positive: the direction of an outline doesn't matter.
	backwards.invert();
	ground->add_outline(backwards);
	// Neither count can be negative, so a sum of 0 means that an outline alone makes no polygon
	// and sends no signal.
	EXPECT_EQ(ground->get_polygon_count() + changes->take(), 0);
	ground->make_polygons_from_outlines();
	EXPECT_TRUE(ground->get_polygon(0) == Vector<int>({ 0, 1, 2, 3 }));
	EXPECT_EQ(get_area(*ground), 10000);
	EXPECT_EQ(changes->take(), 1);

	// A hole, an island in it, and what is no area.
	ground->add_outline_at_index(make_square(20, 80), 0);
	// The order is now hole, outline, island, so what lies in what can't be told from the order.
	ground->add_outline_at_index(make_square(40, 60), 2);
	ground->add_outline({ Vector2(), Vector2(500, 500) });
	ground->make_polygons_from_outlines();
	// The square of 60 is cut out and that of 20 put back. The outline of two points adds nothing
	// to the area or to the 12 vertices.
	EXPECT_EQ(get_area(*ground), 10000 - 3600 + 400);
	EXPECT_EQ(ground->get_vertices().size(), 12);
	const Ref<NavigationPolygon> copy = ground->duplicate();
	EXPECT_EQ(get_area(*copy), 6800);
	EXPECT_EQ(copy->get_outline(3).size(), 2);
	changes->take();

	const Silence silence;
	Reports reports;
	// The edge from (200, 4) to (203, 1) crosses the first one at (202, 2). After the failure the
	// old polygons stay and no signal is sent.
	ground->add_outline({ Vector2(201, 2), Vector2(204, 2), Vector2(200, 4), Vector2(203, 1), Vector2(201, 1) });
	ground->make_polygons_from_outlines();
	EXPECT_TRUE(reports.has("NavigationPolygon: Convex partition failed!"));
	EXPECT_EQ(get_area(*ground), 6800);
	EXPECT_EQ(changes->take(), 0);
	// There are five outlines, so -1 and 5 are the nearest indices outside. For polygons the upper
	// one is their own count.
	for (const int index : { -1, 5 }) {
		EXPECT_TRUE(ground->get_outline(index).empty());
		ground->set_outline(index, make_square(0, 1));
		ground->remove_outline(index);
		EXPECT_TRUE(ground->get_polygon(index < 0 ? index : ground->get_polygon_count()).empty());
	}
	ground->add_outline_at_index(make_square(0, 1), 6);
	EXPECT_EQ(ground->get_outline_count(), 5);
	ground->clear_outlines();
	ground->make_polygons_from_outlines();
	EXPECT_EQ(ground->get_polygon_count() + ground->get_vertices().size(), 0);
	EXPECT_EQ(changes->take(), 1);
	memdelete(changes);
}

TEST(NavigationPolygon, KnowsHolesThatTouchTheOutline) {
	static const struct {
		const char *name;
		std::vector<Vector2> outline;
		// What get_area() must give together with the square from 0 to 10: a second room of 100
		// makes 200, while a pillar with diagonals of 4 takes 8 away and leaves 92.
		float area;
	} CASES[] = {
		{ "the next room", { { 10, 0 }, { 20, 0 }, { 20, 10 }, { 10, 10 } }, 200 },
		{ "a room at the corner", { { 10, 10 }, { 20, 10 }, { 20, 20 }, { 10, 20 } }, 200 },
		{ "a pillar that touches the wall", { { 0, 5 }, { 2, 3 }, { 4, 5 }, { 2, 7 } }, 92 },
		{ "a pillar along the wall", { { 0, 3 }, { 2, 3 }, { 2, 5 }, { 0, 5 } }, 96 },
		{ "a pillar between all walls", { { 5, 0 }, { 10, 5 }, { 5, 10 }, { 0, 5 } }, 50 },
	};
	for (const auto &test : CASES) {
		// Each corner gets to be the first one. The outline goes before the square for an even
		// start and after it for an odd one.
		for (size_t first = 0; first < 4; ++first) {
			PoolVector<Vector2> outline;
			for (size_t i = 0; i < 4; ++i) {
				outline.push_back(test.outline[(first + i) % 4]);
			}
			const Ref<NavigationPolygon> ground(memnew(NavigationPolygon));
			ground->add_outline(make_square(0, 10));
			ground->add_outline_at_index(outline, int(first % 2));
			ground->make_polygons_from_outlines();
			EXPECT_EQ(get_area(*ground), test.area) << test.name << " from corner " << first;
		}
	}
	// In a room beside a higher one, along their common wall's end.
	const Ref<NavigationPolygon> ground(memnew(NavigationPolygon));
	ground->add_outline({ Vector2(0, 0), Vector2(20, 0), Vector2(20, 15), Vector2(0, 15) });
	ground->add_outline(make_square(20, 40));
	ground->add_outline({ Vector2(25, 20), Vector2(30, 20), Vector2(30, 25), Vector2(25, 25) });
	ground->make_polygons_from_outlines();
	EXPECT_EQ(get_area(*ground), 300 + 400 - 25);
}

class Navigation2Ds : public testing::Test {
protected:
	SceneStage stage;
	Navigation2D *navigation = stage.add<Navigation2D>();

	// The tile gets its polygon and place before it enters the tree. Without a parent it goes
	// right below the navigation.
	NavigationPolygonInstance *add_tile(float p_x, float p_y, Node *p_parent = nullptr) {
		NavigationPolygonInstance *tile = memnew(NavigationPolygonInstance);
		tile->set_navigation_polygon(make_tile());
		tile->set_position(Vector2(p_x, p_y));
		(p_parent ? p_parent : navigation)->add_child(tile);
		return tile;
	}
	void expect_path(const Vector2 &p_from, const Vector2 &p_to, bool p_optimize, const Points &p_expected) {
		const Points path = navigation->get_simple_path(p_from, p_to, p_optimize);
		EXPECT_TRUE(path == p_expected) << String(Variant(path)).utf8().get_data();
	}
};

TEST_F(Navigation2Ds, FindWaysAroundWalls) {
	// Without any ground there is no path, and the closest point falls back to the origin.
	expect_path(Vector2(), Vector2(1, 1), true, {});
	EXPECT_EQ(navigation->get_closest_point(Vector2(3, 4)), Vector2());
	// Two grounds around a wall that reaches from (10, 0) to (20, 20).
	const Ref<NavigationPolygon> left =
			make_ground({ Vector2(0, 0), Vector2(10, 0), Vector2(10, 20), Vector2(0, 20), Vector2(10, 30), Vector2(0, 30) },
					{ { 0, 1, 2, 3 }, { 3, 2, 4, 5 } });
	// Moved by about 10, it covers x from 10 to 30 for y from 20 to 30, and x from 20 to 30 for y
	// from 0 to 20. A way from left to right must go round the wall's end at y = 20.
	const Ref<NavigationPolygon> right = make_ground({ Vector2(0, 20), Vector2(10, 20), Vector2(10, 30), Vector2(0, 30), Vector2(20, 20),
															 Vector2(20, 30), Vector2(10, 0), Vector2(20, 0) },
			{ { 0, 1, 2, 3 }, { 4, 1, 2, 5 }, { 6, 7, 4, 1 } });
	NavigationPolygonInstance *instances[2];
	for (int i = 0; i < 2; ++i) {
		instances[i] = memnew(NavigationPolygonInstance);
		instances[i]->set_navigation_polygon(i ? right : left);
		// Almost at the same place is near enough.
		instances[i]->set_position(i ? Vector2(10.25f, 0.5f) : Vector2());
		navigation->add_child(instances[i]);
	}
	const Vector2 from(2, 1), to(28, 3);
	expect_path(from, to, true, { from, Vector2(10, 20), Vector2(20, 20), to });
	expect_path(to, from, true, { to, Vector2(20, 20), Vector2(10, 20), from });
	// Without optimizing, the path takes the middle of each edge it crosses, such as (5, 20)
	// between (0, 20) and (10, 20).
	expect_path(from, to, false, { from, Vector2(5, 20), Vector2(10, 25), Vector2(20, 25), Vector2(25, 20), to });
	// Ends outside are moved to the nearest edge.
	expect_path(Vector2(-5, 1), Vector2(4, 2), true, { Vector2(0, 1), Vector2(4, 2) });
	EXPECT_EQ(navigation->get_closest_point(Vector2(18, 10)), Vector2(20, 10));
	EXPECT_EQ(navigation->get_closest_point_owner(Vector2(18, 10)), instances[1]);
	EXPECT_EQ(navigation->get_closest_point_owner(from), instances[0]);

	// A gap of 2 is too wide to join. Both ends still lie on ground, but nothing links them, so
	// the path is empty. Once the right ground is gone, the end moves to the edge of the left one
	// instead.
	instances[1]->set_position(Vector2(12, 0));
	stage.step();
	expect_path(from, to, true, {});
	instances[1]->set_position(Vector2(10, 0));
	// The step passes the new place on to the navigation before it is asked.
	stage.step();
	EXPECT_EQ(navigation->get_simple_path(from, to).size(), 4);
	memdelete(instances[1]);
	expect_path(from, to, true, { from, Vector2(10, 3) });
	const float nan = std::numeric_limits<float>::quiet_NaN(), inf = std::numeric_limits<float>::infinity();
	// Nothing is compared here: the calls merely have to return. The value 1e30 is finite but too
	// big for a 64-bit integer.
	for (const Vector2 &nowhere : { Vector2(nan, 0), Vector2(inf, -inf), Vector2(1e30f, 0) }) {
		navigation->get_simple_path(nowhere, from);
		navigation->get_simple_path(Vector2(2, 25), nowhere);
		navigation->navpoly_add(left, Transform2D(0, nowhere));
	}
}

// Also when they begin or end on edges and corners.
TEST_F(Navigation2Ds, FindStraightWaysInARow) {
	for (int i = 0; i < 3; ++i) {
		add_tile(i * 10, 0);
	}
	for (int i = 0; i < 21 * 21; ++i) {
		// Splits i into one of 7 columns and 3 rows for each end. For i = 200 these are column 4,
		// row 1 and column 2, row 1, so the way goes from (20, 5) to (10, 5).
		const Vector2 from(i % 7 * 5, i / 7 % 3 * 5), to(i / 21 % 7 * 5, i / 147 * 5);
		const Points path = navigation->get_simple_path(from, to);
		float length = 0;
		for (int j = 1; j < path.size(); ++j) {
			length += path[j - 1].distance_to(path[j]);
		}
		// A path may hold further points on the straight line, so its length is compared instead
		// of its points.
		EXPECT_NEAR(length, from.distance_to(to), 1e-4) << String(Variant(path)).utf8().get_data();
		EXPECT_EQ(path[0], from);
		EXPECT_EQ(path[path.size() - 1], to);
	}
}

TEST_F(Navigation2Ds, JoinTheFirstTwoAtAnEdge) {
	Object owner;
	const int left = navigation->navpoly_add(make_tile(), at(0, 0), &owner);
	const int middle = navigation->navpoly_add(make_tile(), at(10, 0));
	// Lies in the same place as the middle one, while an edge joins just two polygons. Its turn at
	// x = 10 comes when the middle one is removed.
	const int waiting = navigation->navpoly_add(make_tile(), at(10, 0));
	EXPECT_EQ(waiting, 3);
	const Vector2 from(2, 5), to(18, 5);
	expect_path(from, to, true, { from, to });
	navigation->navpoly_remove(middle);
	expect_path(from, to, true, { from, to });
	// Turned by a quarter, where rounding moves its corners.
	navigation->navpoly_set_transform(left, Transform2D(Math_PI / 2, Vector2(10, 0)));
	expect_path(from, to, true, { from, to });
	navigation->navpoly_set_transform(left, at(0, 50));
	expect_path(Vector2(2, 55), to, true, {});
	EXPECT_EQ(navigation->get_closest_point_owner(Vector2(2, 55)), &owner);

	const Silence silence;
	Reports reports;
	navigation->navpoly_remove(middle);
	navigation->navpoly_set_transform(middle, at(0, 0));
	EXPECT_EQ(reports.take(),
			"Navigation2D::navpoly_remove: Condition \"!navpoly_map.has(p_id)\" is true.\n"
			"Navigation2D::navpoly_set_transform: Condition \"!navpoly_map.has(p_id)\" is true.");
	EXPECT_EQ(navigation->navpoly_add(Ref<NavigationPolygon>(), at(0, 0)), -1);
	// Polygons with corners that don't exist are left out, those with few corners are no ground.
	const int broken = navigation->navpoly_add(
			make_ground(make_square(0, 10), { { 0, 1, 4 }, { -1, 0, 1 }, {}, { 1 }, { 0, 2 }, { 3, 2, 1, 0 } }), at(20, 0));
	// The refused call used up no id, and the id of the removed tile isn't given out again.
	EXPECT_EQ(broken, 4);
	EXPECT_TRUE(reports.has("Condition \"!valid\" is true. Continuing."));
	// The last of the six polygons is a whole square. It is joined at x = 20 although its corners
	// run backwards.
	expect_path(to, Vector2(28, 5), true, { to, Vector2(28, 5) });
	navigation->navpoly_remove(broken);
	reports.take();
	// Ground without vertices is taken quietly but not linked, so it is the removal that reports.
	const int empty = navigation->navpoly_add(make_ground({}, { { 0, 1, 2 } }), at(0, 0));
	EXPECT_TRUE(reports.empty());
	navigation->navpoly_remove(empty);
	EXPECT_TRUE(reports.has("Condition \"!nm.linked\" is true."));
}

TEST_F(Navigation2Ds, HearOfTheNearestInstances) {
	const Vector2 place(105, 5);
	const auto get_owner = [&] { return navigation->get_closest_point_owner(place); };
	Node2D *group = stage.add<Node2D>(navigation);
	// Group and tile add up to x = 100, so the tile holds the place. With the group at 0 the tile
	// ends at x = 60.
	group->set_position(Vector2(50, 0));
	NavigationPolygonInstance *tile = add_tile(50, 0, group);
	EXPECT_EQ(get_owner(), tile);
	EXPECT_EQ(navigation->get_closest_point(place), place);
	group->set_position(Vector2(0, 0));
	stage.step();
	EXPECT_EQ(navigation->get_closest_point(place), Vector2(60, 5));
	tile->set_enabled(false);
	EXPECT_EQ(get_owner(), nullptr);
	tile->set_enabled(true);
	EXPECT_EQ(get_owner(), tile);
	tile->set_navigation_polygon(Ref<NavigationPolygon>());
	EXPECT_EQ(get_owner(), nullptr);
	tile->set_navigation_polygon(make_tile());
	EXPECT_EQ(get_owner(), tile);
	group->remove_child(tile);
	EXPECT_EQ(get_owner(), nullptr);
	// What is no place in 2D hides what is above, and so does a nearer navigation.
	stage.add<Node>(navigation)->add_child(tile);
	EXPECT_EQ(get_owner(), nullptr);
	Navigation2D *nearer = stage.add<Navigation2D>(navigation);
	NavigationPolygonInstance *other = add_tile(0, 0, nearer);
	EXPECT_EQ(get_owner(), nullptr);
	EXPECT_EQ(nearer->get_closest_point_owner(place), other);
}

TEST_F(Navigation2Ds, AreShownForDebugging) {
	using Command = RasterizerCanvas::Item::CommandPolygon;
	stage.tree->set_debug_navigation_hint(true);
	NavigationPolygonInstance *tile = add_tile(0, 0);
	stage.step();
	const Color enabled_color = get_only_command<Command>(tile->get_canvas_item()).colors[3];
	EXPECT_EQ(enabled_color, Color(0.1f, 1, 0.7f, 0.4f));
	// The four corners are drawn as a fan of two triangles around corner 0.
	EXPECT_TRUE(get_only_command<Command>(tile->get_canvas_item()).indices == Vector<int>({ 0, 1, 2, 0, 2, 3 }));
	tile->set_enabled(false);
	stage.step();
	EXPECT_EQ(get_only_command<Command>(tile->get_canvas_item()).colors[0], Color(1, 0.7f, 0.1f, 0.4f));

	const Silence silence;
	Reports reports;
	// The first triangle is whole, but the one bad index leaves the item without any drawing
	// commands.
	tile->set_navigation_polygon(make_ground(make_square(0, 10), { { 0, 1, 2 }, { 0, 1, 4 } }));
	stage.step();
	EXPECT_TRUE(reports.has("Index idx = 4 is out of bounds (vsize = 4)."));
	EXPECT_TRUE(VSG::canvas->canvas_item_owner.getornull(tile->get_canvas_item())->commands.empty());
}
