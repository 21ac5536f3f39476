/*
 * Creates 3D and 2D collision shapes, changes them and checks what follows: the data that reaches
 * the physics server, the lines or commands drawn, and the answers to hit and contact queries. A
 * recorder derived from each real server keeps the latest data and passes it on, so collisions are
 * still computed. Shapes are local references in the tests, so they are released before the
 * fixture finishes the servers. Since just the latest send is kept, it must be read before another
 * one replaces it.
 */
#include "core/engine/project_settings.h"
#include "scene/meshes/array_mesh.h"
#include "scene/shapes/concave_polygon_shape.h"
#include "scene/shapes/convex_polygon_shape.h"
#include "scene/shapes/height_map_shape.h"
#include "scene/shapes/physics_material.h"
#include "scene/shapes/polygon_shapes_2d.h"
#include "scene/shapes/primitive_shapes.h"
#include "scene/shapes/primitive_shapes_2d.h"
#include "servers/physics_2d/physics_2d_server_sw.h"
#include "servers/physics_3d/physics_server_sw.h"
#include "tests/reports.h"
#include "tests/scene/drawn_item.h"
#include "tests/scene/scene_types.h"
#include "tests/scene/signal_counter.h"

// Keeps what the last shape sent.
template <typename Server>
struct Recorder : Server {
	// Overwritten by each send; the loops reset it so that data from the previous shape can't pass
	// for the next one's.
	Variant data;

	void shape_set_data(RID p_shape, const Variant &p_data) override {
		data = p_data;
		// Without this the server would hold no data for the shape, and the collision tests would
		// have nothing to work on.
		Server::shape_set_data(p_shape, p_data);
	}
};

class Shapes : public testing::Test {
protected:
	DrawnItem item;
	Recorder<Physics2DServerSW> *const server_2d = memnew(Recorder<Physics2DServerSW>);
	Recorder<PhysicsServerSW> *const server = memnew(Recorder<PhysicsServerSW>);
	SignalCounter *const changes = memnew(SignalCounter);

	void SetUp() override {
		server_2d->init();
		server->init();
	}
	void TearDown() override {
		memdelete(changes);
		server->finish();
		memdelete(server);
		server_2d->finish();
		memdelete(server_2d);
	}

	static Dictionary make_data(const char *p_a, const Variant &p_value_a, const char *p_b, const Variant &p_value_b) {
		Dictionary data;
		data[p_a] = p_value_a;
		data[p_b] = p_value_b;
		return data;
	}
};

TEST_F(Shapes, SendTheirNumbers) {
	Dictionary ground = make_data("width", 2, "depth", 2);
	ground["heights"] = PoolVector<real_t>{ 0, 0, 0, 0 };
	ground["min_height"] = 0.0f;
	ground["max_height"] = 0.0f;
	const Dictionary round = make_data("radius", 0.5f, "height", 1.0f);
	// Points come in pairs, two for each line: a box has 12 edges and so 24 points, and a 2 by 2
	// height map has 4 edges and so 8.
	const struct {
		const char *name;
		Variant data;
		int points;
	} cases[] = {
		{ "BoxShape", Vector3(0.5, 0.5, 0.5), 24 },
		{ "SphereShape", 0.5f, 2166 },
		{ "PlaneShape", Plane(0, 1, 0, 0), 10 },
		{ "RayShape", make_data("length", 1.0f, "slips_on_slope", false), 2 },
		{ "CapsuleShape", round, 2888 },
		{ "CylinderShape", round, 1448 },
		{ "ConvexPolygonShape", Variant(), 0 },
		{ "ConcavePolygonShape", Variant(), 0 },
		{ "HeightMapShape", ground, 8 },
	};
	for (const auto &c : cases) {
		SCOPED_TRACE(c.name);
		server->data = Variant();
		const Ref<Shape> shape(Object::cast_to<Shape>(ClassDB::instance(c.name)));
		EXPECT_EQ(String(server->data), String(c.data));
		EXPECT_EQ(shape->get_debug_mesh_lines().size(), c.points);
		const Ref<ArrayMesh> mesh = shape->get_debug_mesh();
		// The comparison gives 0 or 1: a shape without lines still returns a mesh, but one with no
		// surface.
		EXPECT_EQ(mesh->get_surface_count(), c.points > 0);
		shape->set_margin(-1);
		// The same object, not merely an equal one: the mesh is cached, and the margin call
		// doesn't discard it.
		EXPECT_EQ(mesh, shape->get_debug_mesh());
		EXPECT_EQ(shape->get_class_for_save(), "Shape");
	}

	const Ref<SphereShape> sphere(memnew(SphereShape));
	sphere->connect("changed", changes, "count");
	const Ref<ArrayMesh> old_mesh = sphere->get_debug_mesh();
	sphere->set_radius(2);
	sphere->set_radius(2);
	// Setting the same radius again is signalled too.
	EXPECT_EQ(changes->take(), 2);
	EXPECT_EQ(float(server->data), 2);
	EXPECT_NE(sphere->get_debug_mesh(), old_mesh);
	EXPECT_NEAR(sphere->get_debug_mesh()->get_aabb().size.x, 4, 1e-5);
	// One point is there beforehand to show that vertices are appended: 1 + 2166 = 2167. The first
	// new one, (0, 0, 2) on the sphere, is moved by the transform to (0, 1, 2).
	PoolVector<Vector3> lines{ Vector3(9, 9, 9) };
	sphere->add_vertices_to_array(lines, Transform(Basis(), Vector3(0, 1, 0)));
	EXPECT_EQ(lines.size(), 2167);
	EXPECT_EQ(lines[0], Vector3(9, 9, 9));
	EXPECT_EQ(lines[1], Vector3(0, 1, 2));
}

TEST_F(Shapes, OfAnyPoints) {
	const Ref<ConcavePolygonShape> concave(memnew(ConcavePolygonShape));
	concave->connect("changed", changes, "count");
	const Vector3 o, x(1, 0, 0), y(0, 1, 0);
	concave->set_faces({ o, x, y });
	const Ref<ArrayMesh> mesh = concave->get_debug_mesh();
	// In each pair the greater end comes first, comparing x before y.
	EXPECT_TRUE(concave->get_debug_mesh_lines() == Vector<Vector3>({ y, o, x, o, x, y }));
	// The second triangle runs along the edge between x and y the other way, yet that edge is
	// drawn once: 5 edges, 10 points.
	concave->set_faces({ o, x, y, y, x, Vector3(1, 1, 0) });
	EXPECT_EQ(concave->get_debug_mesh_lines().size(), 10);
	EXPECT_NE(concave->get_debug_mesh(), mesh);
	EXPECT_EQ(changes->take(), 0);

	const Ref<ConvexPolygonShape> convex(memnew(ConvexPolygonShape));
	// Three points span no volume and give no lines; a fourth makes a tetrahedron, whose 6 edges
	// need 12 points.
	convex->set_points({ o, x, y });
	EXPECT_EQ(convex->get_debug_mesh_lines().size(), 0);
	convex->set_points({ o, x, y, Vector3(0, 0, 1) });
	EXPECT_EQ(convex->get_debug_mesh_lines().size(), 12);

	const Ref<HeightMapShape> ground(memnew(HeightMapShape));
	const auto get = [&](const char *p_key) -> float { return Dictionary(server->data).get(p_key, Variant()); };
	// The map starts as 2 by 2, so three heights don't fit and the old zeros stay.
	ground->set_map_data({ 5, 2, 7 });
	EXPECT_EQ(ground->get_map_data()[0], 0);
	ground->set_map_data({ 5, 2, 7, 3 });
	EXPECT_EQ(get("min_height"), 2);
	// The new ones lie lower.
	ground->set_map_width(3);
	EXPECT_EQ(get("min_height"), 0);
	EXPECT_EQ(get("max_height"), 7);
	// Heights keep their flat order, not their rows: 5 2 / 7 3 becomes 5 2 7 / 3 0 0.
	EXPECT_EQ(String(Variant(ground->get_map_data())), "[5, 2, 7, 3, 0, 0]");
	ground->set_map_width(1);
	ground->set_map_depth(0);
	EXPECT_EQ(String(Variant(ground->get_map_data())), "[5, 2]");
	const Silence silence;
	Reports reports;
	// Together these ask for 2^40 cells, more than a 32-bit int can count, so the depth stays at
	// 2.
	ground->set_map_width(1 << 20);
	ground->set_map_depth(1 << 20);
	EXPECT_TRUE(reports.has("too large"));
	EXPECT_EQ(ground->get_map_depth(), 2);
}

TEST_F(Shapes, SendTheirNumbersIn2D) {
	const auto make_array = [](const Variant &p_a, const Variant &p_b) {
		Array array;
		array.push_back(p_a);
		array.push_back(p_b);
		return array;
	};
	// Points are tried with a tolerance of 0.5, and an inside point at infinity marks a shape that
	// has no inside. Both capsule points lie within its rectangle, but (9, 19) is about 12.7 from
	// the centre of the cap at (0, 10), beyond 10 + 0.5.
	const struct {
		const char *name;
		Variant data;
		Rect2 rect;
		Point2 inside;
		Point2 outside;
		int commands;
	} cases[] = {
		{ "RectangleShape2D", Vector2(10, 10), Rect2(-10, -10, 20, 20), Point2(-10, -10), Point2(10, 0), 2 },
		{ "CircleShape2D", 10.0f, Rect2(-10, -10, 20, 20), Point2(0, 10.4), Point2(0, 10.5), 3 },
		{ "CapsuleShape2D", Vector2(10, 20), Rect2(-10, -20, 20, 40), Point2(9, 9), Point2(9, 19), 3 },
		{ "LineShape2D", make_array(Vector2(0, -1), 0.0f), Rect2(-100, -30, 200, 30), Point2(0, -29), Point2(50, -29), 2 },
		{ "RayShape2D", make_data("length", 20.0f, "slips_on_slope", false), Rect2(-2.8284271, -2.8284271, 5.6568542, 25.656854),
				Point2(1, 1), Point2(3, 1), 2 },
		{ "SegmentShape2D", Rect2(0, 0, 0, 10), Rect2(0, 0, 0, 10), Point2(0.4, 5), Point2(0.5, 5), 1 },
		{ "ConvexPolygonShape2D", Variant(), Rect2(), Point2(INFINITY, 0), Point2(), 0 },
		{ "ConcavePolygonShape2D", PoolVector<Vector2>(), Rect2(), Point2(INFINITY, 0), Point2(), 0 },
	};
	for (const auto &c : cases) {
		SCOPED_TRACE(c.name);
		server_2d->data = Variant();
		const Ref<Shape2D> shape(Object::cast_to<Shape2D>(ClassDB::instance(c.name)));
		EXPECT_EQ(String(server_2d->data), String(c.data));
		EXPECT_TRUE(shape->get_rect().is_equal_approx(c.rect)) << String(shape->get_rect()).utf8().get_data();
		EXPECT_EQ(shape->_edit_hit_test(c.inside, 0.5), c.inside.x < 1000);
		EXPECT_FALSE(shape->_edit_hit_test(c.outside, 0.5));
		shape->draw(item.rid, Color(1, 0, 0));
		EXPECT_EQ(VSG::canvas->canvas_item_owner.getornull(item.rid)->commands.size(), c.commands);
		// Otherwise the commands of one shape would add to the count of the next.
		item.server.canvas_item_clear(item.rid);
	}

	const Ref<CapsuleShape2D> capsule(memnew(CapsuleShape2D));
	capsule->connect("changed", changes, "count");
	// Clamped to 0, and signalled once.
	capsule->set_height(-5);
	EXPECT_EQ(capsule->get_height(), 0);
	EXPECT_EQ(changes->take(), 1);
}

TEST_F(Shapes, Touch) {
	const Ref<ConvexPolygonShape2D> polygon(memnew(ConvexPolygonShape2D));
	polygon->connect("changed", changes, "count");
	{
		const Silence silence;
		Reports reports;
		// One point can't form a hull of three corners, so the call is reported and sends no
		// signal.
		polygon->set_point_cloud({ Vector2(1, 1) });
		EXPECT_TRUE(reports.has("hull.size() < 3"));
		EXPECT_FALSE(polygon->collide(Transform2D(), Ref<Shape2D>(), Transform2D()));
		EXPECT_TRUE(polygon->collide_and_get_contacts(Transform2D(), Ref<Shape2D>(), Transform2D()).empty());
	}
	EXPECT_EQ(changes->take(), 0);
	polygon->set_point_cloud({ Vector2(), Vector2(10, 0), Vector2(10, 10), Vector2(0, 10), Vector2(5, 5) });
	// (5, 5) lies inside the hull; the fifth point is a corner repeated to close the outline.
	EXPECT_EQ(polygon->get_points().size(), 5);
	EXPECT_TRUE(polygon->_edit_hit_test(Vector2(5, 5), 0));
	// Given the other way round, it touches the same.
	const Ref<CircleShape2D> circle(memnew(CircleShape2D));
	circle->set_radius(1);
	for (const bool is_inverted : { false, true }) {
		Vector<Vector2> points{ Vector2(), Vector2(10, 0), Vector2(10, 10), Vector2(0, 10) };
		if (is_inverted) {
			points.invert();
		}
		polygon->set_points(points);
		EXPECT_EQ(polygon->get_points()[0], points[0]);
		// The polygon's right side is at x = 10. A circle of radius 1 at 10.5 reaches back to 9.5
		// and overlaps it; at 14 it reaches 13 and misses, until the motion of -4 carries it to
		// 10.
		const Transform2D near(0, Vector2(10.5, 5)), far(0, Vector2(14, 5));
		EXPECT_TRUE(polygon->collide(Transform2D(), circle, near));
		EXPECT_FALSE(polygon->collide(Transform2D(), circle, far));
		EXPECT_TRUE(polygon->collide_with_motion(Transform2D(), Vector2(), circle, far, Vector2(-4, 0)));
		const Array contacts = polygon->collide_and_get_contacts(Transform2D(), circle, near);
		ASSERT_EQ(contacts.size(), 2);
		// Contacts come in pairs: the point on the polygon, then the one on the circle.
		EXPECT_TRUE(Vector2(contacts[0]).is_equal_approx(Vector2(10, 5)));
		EXPECT_TRUE(Vector2(contacts[1]).is_equal_approx(Vector2(9.5, 5)));
	}

	const Ref<ConcavePolygonShape2D> segments(memnew(ConcavePolygonShape2D));
	segments->set_segments({ Vector2(), Vector2(10, 0), Vector2(20, 5), Vector2(10, 5) });
	EXPECT_EQ(segments->get_rect(), Rect2(0, 0, 20, 5));
	// (15, 5.5) is 0.5 away from the second segment; (15, 1) is 4 away from it and farther still
	// from the first.
	EXPECT_TRUE(segments->_edit_hit_test(Vector2(15, 5.5), 1));
	EXPECT_FALSE(segments->_edit_hit_test(Vector2(15, 1), 1));
	segments->draw(item.rid, Color());
	EXPECT_EQ(item.take<RasterizerCanvas::Item::CommandLine>().size(), 2u);
}

// A minus sign carries the flag, rough for friction and absorbent for bounce, while the plain
// getter still returns the positive value.
TEST(PhysicsMaterial, SendsItsFlagsAsSigns) {
	const Ref<PhysicsMaterial> material(memnew(PhysicsMaterial));
	EXPECT_EQ(material->signed_friction(), 1);
	EXPECT_EQ(material->signed_bounce(), 0);
	material->set_friction(0.4f);
	material->set_rough(true);
	material->set_bounce(2.5f);
	material->set_absorbent(true);
	EXPECT_EQ(material->signed_friction(), -0.4f);
	EXPECT_EQ(material->signed_bounce(), -2.5f);
	EXPECT_EQ(material->get_friction(), 0.4f);
}
