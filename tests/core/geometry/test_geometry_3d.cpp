// Rays and segments against bodies, bodies made of planes and of points, and the triangle mesh.
#include "core/algorithms/random_pcg.h"
#include "core/algorithms/triangle_mesh.h"
#include "core/geometry/geometry.h"
#include "core/geometry/quick_hull.h"
#include "core/variant/variant.h"
#include "tests/core/math/near.h"
#include "tests/core/text/text_cases.h"
#include "tests/reports.h"

#include <limits>

TEST(Geometry3D, SegmentsAgainstBodies) {
	// The argument is half the size: the box reaches from -1 to 1 on each axis, so a segment down
	// the z axis meets it at z = 1.
	const PoolVector<Plane> planes = Geometry::build_box_planes(Vector3(1, 1, 1));
	const auto sphere = [](const Vector3 &p_from, const Vector3 &p_to, Vector3 *r_point, Vector3 *r_normal) {
		return Geometry::segment_intersects_sphere(p_from, p_to, Vector3(), 1, r_point, r_normal);
	};
	// A height of 2 puts the flat ends at -1 and 1. With no axis given the cylinder lies along z.
	const auto cylinder = [](const Vector3 &p_from, const Vector3 &p_to, Vector3 *r_point, Vector3 *r_normal) {
		return Geometry::segment_intersects_cylinder(p_from, p_to, 2, 1, r_point, r_normal);
	};
	const auto upright_cylinder = [](const Vector3 &p_from, const Vector3 &p_to, Vector3 *r_point, Vector3 *r_normal) {
		return Geometry::segment_intersects_cylinder(p_from, p_to, 2, 1, r_point, r_normal, Vector3::AXIS_Y);
	};
	const auto convex = [&](const Vector3 &p_from, const Vector3 &p_to, Vector3 *r_point, Vector3 *r_normal) {
		return Geometry::segment_intersects_convex(p_from, p_to, planes.read().ptr(), planes.size(), r_point, r_normal);
	};
	const struct {
		std::function<bool(const Vector3 &, const Vector3 &, Vector3 *, Vector3 *)> test;
		Vector3 from, to;
		// A start inside is treated differently: the sphere and the convex body give no hit, the
		// cylinder gives the start itself with the normal of the side by which the segment leaves.
		// Merely touching the sphere, at y = 1, is no hit either.
		const char *hit;
	} cases[] = {
		{ sphere, { -2, 0, 0 }, { 2, 0, 0 }, "(-1, 0, 0) (-1, 0, 0)" },
		{ sphere, { 2, 0, 0 }, { -2, 0, 0 }, "(1, 0, 0) (1, 0, 0)" },
		{ sphere, { 0, 0, 0 }, { 2, 0, 0 }, "none" },
		{ sphere, { -2, 1, 0 }, { 2, 1, 0 }, "none" },
		{ sphere, { -3, 0, 0 }, { -2, 0, 0 }, "none" },
		{ cylinder, { 2, 0, 0 }, { -2, 0, 0 }, "(1, 0, 0) (1, 0, 0)" },
		{ cylinder, { 0, 0, 3 }, { 0, 0, -3 }, "(0, 0, 1) (0, 0, 1)" },
		{ cylinder, { 0.25, 0, -0.5 }, { 5, 0, 0 }, "(0.25, 0, -0.5) (1, 0, 0)" },
		{ cylinder, { 2, 0, 3 }, { -2, 0, 2 }, "none" },
		{ cylinder, { 2, 2, 0 }, { -2, 2, 0 }, "none" },
		{ upright_cylinder, { 0, 3, 0 }, { 0, -3, 0 }, "(0, 1, 0) (0, 1, 0)" },
		{ upright_cylinder, { -3, 0, 0 }, { 3, 0, 0 }, "(-1, 0, 0) (-1, 0, 0)" },
		{ convex, { 0, 0, 5 }, { 0, 0, -5 }, "(0, 0, 1) (0, 0, 1)" },
		{ convex, { 0, 0, 0 }, { 0, 0, -5 }, "none" },
		{ convex, { 0, 3, 5 }, { 0, 2, -5 }, "none" },
	};
	for (const auto &c : cases) {
		Vector3 point, normal;
		const bool is_hit = c.test(c.from, c.to, &point, &normal);
		EXPECT_EQ(is_hit ? plain(String(Variant(point)) + " " + String(Variant(normal))) : "none", c.hit) << &c - cases;
	}
	Reports reports;
	EXPECT_FALSE(Geometry::segment_intersects_cylinder(Vector3(), Vector3(1, 0, 0), 2, 1, nullptr, nullptr, 3));
	EXPECT_TRUE(reports.has("p_cylinder_axis > 2"));
}

TEST(Geometry3D, ClosestPointsBetweenSegments) {
	const struct {
		// In the second row the line through q, x + y = 4, meets the x axis at 4, beyond p's end
		// at 1. From (1, 0) the nearest point is 1.5 further in both x and y, (2.5, 1.5). The next
		// row swaps the segments and so the results.
		Vector3 p1, p2, q1, q2, on_p, on_q;
	} cases[] = {
		{ { -1, 0, 0 }, { 1, 0, 0 }, { 0, -1, 2 }, { 0, 1, 2 }, { 0, 0, 0 }, { 0, 0, 2 } },
		// The lines come closest beyond an end.
		{ { 0, 0, 0 }, { 1, 0, 0 }, { 3, 1, 0 }, { 0, 4, 0 }, { 1, 0, 0 }, { 2.5, 1.5, 0 } },
		{ { 3, 1, 0 }, { 0, 4, 0 }, { 0, 0, 0 }, { 1, 0, 0 }, { 2.5, 1.5, 0 }, { 1, 0, 0 } },
		// Parallel ones, and ones without length.
		{ { 0, 0, 0 }, { 4, 0, 0 }, { -1, 1, 0 }, { 3, 1, 0 }, { 0, 0, 0 }, { 0, 1, 0 } },
		{ { 0, 0, 0 }, { 4, 0, 0 }, { 1, 1, 0 }, { 1, 1, 0 }, { 1, 0, 0 }, { 1, 1, 0 } },
		{ { 1, 1, 0 }, { 1, 1, 0 }, { 0, 0, 0 }, { 4, 0, 0 }, { 1, 1, 0 }, { 1, 0, 0 } },
	};
	for (const auto &c : cases) {
		Vector3 on_p, on_q;
		Geometry::get_closest_points_between_segments(c.p1, c.p2, c.q1, c.q2, on_p, on_q);
		EXPECT_TRUE(is_near(on_p, c.on_p));
		EXPECT_TRUE(is_near(on_q, c.on_q));
	}
}

TEST(Geometry3D, DirectionsAndClipping) {
	const struct {
		Vector3 normal;
		// From -z, which is 8, each quarter turn adds two: -x is 10, +z 12, +x 14. Raised by 45
		// degrees, +x becomes 14 - 8 = 6. A normal that is not a number gets 24, the same as
		// straight up.
		int bit;
	} cases[] = { { { 0, 1, 0 }, 24 }, { { 0, -1, 0 }, 25 }, { { 0, 0, 1 }, 12 }, { { 1, 0, 0 }, 14 }, { { 0, 0, -1 }, 8 },
		{ { -1, 0, 0 }, 10 }, { { 0.7071, 0.7071, 0 }, 6 }, { { NAN, NAN, NAN }, 24 } };
	for (const auto &c : cases) {
		EXPECT_EQ(Geometry::get_uv84_normal_bit(c.normal), c.bit) << plain(String(c.normal));
	}

	const Vector<Vector3> square = { { 0, 0, 0 }, { 2, 0, 0 }, { 2, 2, 0 }, { 0, 2, 0 } };
	const struct {
		Plane plane;
		// What lies behind the plane is kept, here x up to 1. With the plane at x = 0 only an edge
		// touches it and nothing is left, but a square lying wholly in the plane is kept as it is.
		const char *clipped;
	} clips[] = {
		{ Plane(1, 0, 0, 1), "[(0, 0, 0), (1, 0, 0), (1, 2, 0), (0, 2, 0)]" },
		{ Plane(1, 0, 0, 2), "[(0, 0, 0), (2, 0, 0), (2, 2, 0), (0, 2, 0)]" },
		{ Plane(1, 0, 0, 0), "[]" },
		{ Plane(0, 0, 1, 0), "[(0, 0, 0), (2, 0, 0), (2, 2, 0), (0, 2, 0)]" },
	};
	for (const auto &c : clips) {
		EXPECT_EQ(plain(String(Variant(Geometry::clip_polygon(square, c.plane)))), c.clipped);
	}
}

TEST(Geometry3D, BodiesFromPlanes) {
	// Four sides and two caps make six planes, sides first. The caps lie at half the height, 4 / 2
	// = 2.
	const PoolVector<Plane> cylinder = Geometry::build_cylinder_planes(1, 4, 2 * 2, Vector3::AXIS_Y);
	ASSERT_EQ(cylinder.size(), 6);
	EXPECT_TRUE(is_near(cylinder[0], Plane(0, 0, 1, 1)));
	EXPECT_TRUE(is_near(cylinder[1], Plane(1, 0, 0, 1)));
	EXPECT_EQ(cylinder[4], Plane(0, 1, 0, 2));
	EXPECT_EQ(cylinder[5], Plane(0, -1, 0, 2));
	const PoolVector<Plane> capsule = Geometry::build_capsule_planes(1, 4, 8, 2);
	// Each of the 8 sides has one upright plane and two tilted ones towards either end, 8 * (1 + 2
	// * 2) = 40. Planes 3 and 4 are the last tilted ones of the first side: they point along the
	// axis, at 4 / 2 + 1 = 3.
	ASSERT_EQ(capsule.size(), 40);
	EXPECT_TRUE(is_near(capsule[3], Plane(0, 0, 1, 3)));
	EXPECT_TRUE(is_near(capsule[4], Plane(0, 0, -1, 3)));
	EXPECT_EQ(Geometry::build_capsule_planes(1, 4, 0, 2).size(), 0);
	// The sides are left out, but the two caps remain.
	EXPECT_EQ(Geometry::build_cylinder_planes(1, 4, -1).size(), 2);
	Reports reports;
	EXPECT_EQ(Geometry::build_cylinder_planes(1, 4, 8, 3).size(), 0);
	EXPECT_EQ(Geometry::build_capsule_planes(1, 4, INT32_MAX, INT32_MAX).size(), 0);
	EXPECT_TRUE(reports.has("p_axis = 3") && reports.has("too many sides")) << reports.take();

	const PoolVector<Plane> box = Geometry::build_box_planes(Vector3(1, 2, 3));
	const ConvexMesh mesh = Geometry::convex_mesh_from_planes(box);
	EXPECT_EQ(mesh.vertices.size(), 8);
	EXPECT_EQ(mesh.edges.size(), 12);
	ASSERT_EQ(mesh.faces.size(), 6);
	for (const ConvexMesh::Face &face : mesh.faces) {
		EXPECT_EQ(face.indices.size(), 4);
		for (const int index : face.indices) {
			EXPECT_NEAR(face.plane.distance_to(mesh.vertices[index]), 0, 1e-3);
		}
	}

	const Vector<Vector3> corners = Geometry::convex_points_from_planes(box.read().ptr(), box.size());
	EXPECT_EQ(corners.size(), 8);
	for (const Vector3 &corner : corners) {
		// abs folds the corners onto one, so a single comparison serves for all of them.
		EXPECT_EQ(corner.abs(), Vector3(1, 2, 3));
	}
}

static std::string describe_edges(const ConvexMesh &p_mesh) {
	std::string text;
	for (const ConvexMesh::Edge &edge : p_mesh.edges) {
		text += std::to_string(edge.a) + "-" + std::to_string(edge.b) + " ";
	}
	return text;
}

TEST(QuickHull, FacesEdgesAndVertices) {
	ConvexMesh mesh;
	// The centre and a second copy of a corner stay among the vertices and change nothing else.
	const Vector<Vector3> tetrahedron = { { 0, 0, 0 }, { 1, 0, 0 }, { 0, 1, 0 }, { 0, 0, 1 }, { 0.2, 0.2, 0.2 }, { 1, 0, 0.00001 } };
	ASSERT_EQ(QuickHull::build(tetrahedron, mesh), OK);
	// Edges name points by their index in the input; 4, inside, and 5, the copy, are in none.
	EXPECT_EQ(describe_edges(mesh), "0-1 0-2 1-2 0-3 1-3 2-3 ");
	EXPECT_EQ(mesh.faces.size(), 4);
	EXPECT_EQ(mesh.vertices.size(), 6);

	// A cube, and a wide floor.
	for (const Vector3 &size : { Vector3(1, 1, 1), Vector3(100, 0.4, 100) }) {
		Vector<Vector3> box;
		for (int i = 0; i < 8; ++i) {
			// The bits of i pick the corner: 5 is 101, so x and z are at the far side and y is at
			// 0. i >> 2 needs no mask, as i stays below 8.
			box.push_back(size * Vector3(i & 1, i >> 1 & 1, i >> 2));
		}
		ASSERT_EQ(QuickHull::build(box, mesh), OK);
		EXPECT_EQ(mesh.edges.size(), 12);
		ASSERT_EQ(mesh.faces.size(), 6);
		for (const ConvexMesh::Face &face : mesh.faces) {
			// The triangles of a side have to be joined into one face of four corners, and its
			// plane has to point outwards, which leaves the middle of the body behind it.
			EXPECT_EQ(face.indices.size(), 4);
			EXPECT_FALSE(face.plane.is_point_over(size / 2));
		}
	}
}

TEST(QuickHull, HoldsAllPoints) {
	PcgGenerator random;
	Vector<Vector3> points;
	for (int i = 0; i < 500; ++i) {
		points.push_back(Vector3(random.randfn(0, 1), random.randfn(0, 1), random.randfn(0, 1)).normalized() * 10);
	}
	ConvexMesh mesh;
	ASSERT_EQ(QuickHull::build(points, mesh), OK);
	// Every closed surface.
	Set<int> used;
	for (const ConvexMesh::Edge &edge : mesh.edges) {
		used.insert(edge.a);
		used.insert(edge.b);
	}
	// Euler's formula: corners - edges + faces is 2, as 8 - 12 + 6 for a cube. The corners are
	// counted from the edges, because mesh.vertices also keeps points the hull doesn't use.
	EXPECT_EQ(used.size() - mesh.edges.size() + mesh.faces.size(), 2);
	for (const ConvexMesh::Face &face : mesh.faces) {
		for (const Vector3 &point : points) {
			EXPECT_LT(face.plane.distance_to(point), 0.003 * 61);
		}
	}
}

TEST(QuickHull, NeedsABody) {
	const real_t nan = std::numeric_limits<real_t>::quiet_NaN(), inf = std::numeric_limits<real_t>::infinity();
	Vector<Vector3> tilted, line;
	for (int i = 0; i < 100; ++i) {
		// a and b span a plane, so the points of tilted form a flat grid of 10 x 10, level only up
		// to rounding, and those of line lie along a alone.
		const Vector3 a = Vector3(0.3, 0.7, -0.2), b = Vector3(-0.1, 0.33, 0.9);
		tilted.push_back(Vector3(100, 50, 7) + a * (i % 10) + b * (i / 10));
		line.push_back(Vector3(1, 2, 3) + a * i);
	}
	const Vector<Vector3> cases[] = {
		{},
		{ { 1, 1, 1 }, { 1, 1, 1 }, { 1, 1, 1 } },
		{ { 0, 0, 0 }, { 1, 0, 0 }, { 1, 1, 0 }, { 0, 1, 0 } },
		tilted,
		line,
		{ { 0, 0, 0 }, { 1, 0, 0 }, { 0, 1, 0 }, { 0, 0, nan } },
		{ { 0, 0, 0 }, { 1, 0, 0 }, { 0, 1, 0 }, { 0, 0, inf } },
	};
	Reports reports;
	ConvexMesh mesh;
	// A failed build must leave the mesh as it was, so this one vertex has to outlast the whole
	// loop.
	mesh.vertices.push_back(Vector3());
	for (const Vector<Vector3> &points : cases) {
		EXPECT_EQ(QuickHull::build(points, mesh), ERR_CANT_CREATE) << &points - cases;
	}
	EXPECT_EQ(mesh.vertices.size(), 1);
	EXPECT_EQ(reports.take(), "");
	// Thin is not flat.
	EXPECT_EQ(QuickHull::build({ { 0, 0, 0 }, { 1, 0, 0 }, { 0, 1, 0 }, { 0, 0, 0.001 } }, mesh), OK);
}

TEST(TriangleMesh, Rays) {
	// A grid of 40 x 40 squares, each of two triangles, wavy so that rays hit it in one place.
	const auto height = [](int p_x, int p_z) { return std::sin(p_x * 0.5f) + std::cos(p_z * 0.3f); };
	const auto corner = [&](int p_x, int p_z) { return Vector3(p_x, height(p_x, p_z), p_z); };
	PoolVector<Vector3> corners;
	for (int x = 0; x < 40; ++x) {
		for (int z = 0; z < 40; ++z) {
			for (const Vector3 &v :
					{ corner(x, z), corner(x + 1, z), corner(x, z + 1), corner(x + 1, z), corner(x + 1, z + 1), corner(x, z + 1) }) {
				corners.push_back(v);
			}
		}
	}
	Ref<TriangleMesh> mesh;
	mesh.instance();
	mesh->create(corners);
	const PoolVector<Face3> faces = mesh->get_faces();
	ASSERT_EQ(faces.size(), 3200);
	// Face 1 is the second half of the first square, so the order is kept. The tolerance is needed
	// because create can shift corners slightly, as the next test shows with 1.00002.
	EXPECT_LT(faces[1].vertex[0].distance_to(corner(1, 0)), 1e-4);

	for (int i = 0; i < 200; ++i) {
		// Starts lie at y = 9, above heights of at most 2, and reach x = 40.3 and z = 42.2, so
		// some begin beyond the grid's edge at 40 and may miss it.
		const Vector3 from(i % 41 + 0.3, 9, i * 7 % 43 + 0.2), dir = Vector3((i % 5 - 2) * 0.5, -1, (i % 3 - 1) * 0.5);
		real_t nearest = 1e20;
		for (const Face3 &face : faces.read()) {
			Vector3 point;
			// dir.dot(point) grows along the ray, so the smallest value belongs to the first hit.
			// 1e20 stands for none.
			nearest = face.intersects_ray(from, dir, &point) ? MIN(nearest, dir.dot(point)) : nearest;
		}
		Vector3 point, normal;
		EXPECT_EQ(mesh->intersect_ray(from, dir, point, normal), nearest < 1e20);
		if (nearest < 1e20) {
			EXPECT_EQ(dir.dot(point), nearest);
			EXPECT_GT(normal.y, 0);
		}
	}
}

TEST(TriangleMesh, RefusesHalfTriangles) {
	Ref<TriangleMesh> mesh;
	mesh.instance();
	const PoolVector<Vector3> triangle = { { 0, 0, 0 }, { 1, 0, 0 }, { 0, 0, 1.00002 } };
	mesh->create(triangle);
	Vector3 point, normal;
	EXPECT_TRUE(mesh->intersect_ray(Vector3(0.2, -1, 0.2), Vector3(0, 1, 0), point, normal));
	// The normal is turned against the ray: the corners run the same way round as in the grid,
	// whose hits from above give a positive y, but this ray comes from below.
	EXPECT_EQ(normal, Vector3(0, -1, 0));
	EXPECT_EQ(mesh->get_faces()[0].vertex[2], Vector3(0, 0, 1));

	Reports reports;
	PoolVector<Vector3> bad = triangle;
	bad.push_back(Vector3());
	mesh->create(bad);
	EXPECT_TRUE(reports.has("!fc || ((fc % 3) != 0)")) << reports.take();
	// The refused call also drops the old triangle, so the ray that hit before finds nothing.
	EXPECT_FALSE(mesh->intersect_ray(Vector3(0.2, -1, 0.2), Vector3(0, 1, 0), point, normal));
	EXPECT_EQ(mesh->get_faces().size(), 0);

	// Not numbers: the tree is in some order, and nothing else happens.
	PoolVector<Vector3> broken;
	for (int i = 0; i < 300; ++i) {
		// Every seventh corner, the first among them, has NaN as its x. Comparisons of order with
		// NaN are false, so sorting by position can't rely on a consistent order.
		broken.push_back(i % 7 ? Vector3(i, i * i % 31, i % 5) : Vector3(std::numeric_limits<real_t>::quiet_NaN(), 0, 0));
	}
	mesh->create(broken);
	// The result isn't checked; the call only has to come back.
	mesh->intersect_ray(Vector3(0.2, -1, 0.2), Vector3(0, 1, 0), point, normal);
}
