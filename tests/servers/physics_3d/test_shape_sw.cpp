/*
 * Checks collision shapes through the ShapeSW interface, partly against worked values and partly
 * by making independent answers agree. The helpers pack parameters into a Dictionary, and
 * make_shape hands them to a new shape through set_data. Solids are compared with themselves at
 * random points and segments. A height map is culled into triangles and rebuilt as a mesh, and
 * both are then held against a plain search over those triangles. Tests that provoke errors read
 * the messages back from Reports, and fixed seeds keep the random cases repeatable.
 */
#include "core/algorithms/random_pcg.h"
#include "core/geometry/geometry.h"
#include "core/variant/dictionary.h"
#include "core/variant/variant.h"
#include "servers/physics_3d/collision/shape_sw.h"
#include "tests/reports.h"

#include <gtest/gtest.h>
#include <memory>
#include <vector>

namespace {

Variant size(real_t p_radius, real_t p_height) {
	Dictionary d;
	d["radius"] = p_radius;
	d["height"] = p_height;
	return d;
}

Variant ray(real_t p_length) {
	Dictionary d;
	d["length"] = p_length;
	return d;
}

Variant height_map(int p_width, int p_depth, const PoolVector<real_t> &p_heights, const Variant &p_cell_size = Variant()) {
	Dictionary d;
	d["width"] = p_width;
	d["depth"] = p_depth;
	d["heights"] = p_heights;
	// The key is left out altogether when no size is given, so data without a cell size can be
	// tried too.
	if (p_cell_size.get_type() != Variant::NIL) {
		d["cell_size"] = p_cell_size;
	}
	return d;
}

template <typename T>
std::unique_ptr<ShapeSW> make_shape(const Variant &p_data) {
	std::unique_ptr<ShapeSW> shape = std::make_unique<T>();
	shape->set_data(p_data);
	return shape;
}

// The eight corners of a cube from -1 to 1 and, at index 1, a point inside it that a hull has to
// drop.
const Vector<Vector3> cube = { Vector3(1, 1, 1), Vector3(0, 0.2, 0.1), Vector3(1, 1, -1), Vector3(1, -1, 1), Vector3(1, -1, -1),
	Vector3(-1, 1, 1), Vector3(-1, 1, -1), Vector3(-1, -1, 1), Vector3(-1, -1, -1) };

// Counts the notices that a shape sends when its data change. It holds no shapes, so there is
// nothing to undo in remove_shape.
struct Owner : ShapeOwnerSW {
	int changes = 0;
	void _shape_changed() override { ++changes; }
	void remove_shape(ShapeSW *p_shape) override {}
};

std::vector<Vector3> cull(const ShapeSW &p_shape, const AABB &p_box) {
	std::vector<Vector3> corners;
	// The lambda captures nothing, so it can become a plain function pointer; the list of corners
	// travels through the void pointer instead.
	const auto add = [](void *p_corners, ShapeSW *p_face) {
		const FaceShapeSW &face = *static_cast<const FaceShapeSW *>(p_face);
		// The stored normal must be the one that the order of the corners gives, so every cull
		// checks the winding as well.
		EXPECT_TRUE(face.normal.is_equal_approx(Plane(face.vertex[0], face.vertex[1], face.vertex[2]).normal));
		auto &to = *static_cast<std::vector<Vector3> *>(p_corners);
		to.insert(to.end(), face.vertex, face.vertex + 3);
	};
	// The cast is not checked at run time: callers may pass nothing but a ConcaveShapeSW.
	static_cast<const ConcaveShapeSW &>(p_shape).cull(p_box, add, &corners);
	return corners;
}

} // namespace

TEST(ShapeSW, OwnersAreCountedAndToldOfChanges) {
	RID_Owner<ShapeOwnerSW> ids;
	Owner once, twice;
	const RID rids[] = { ids.make_rid(&once), ids.make_rid(&twice) };
	Reports reports;
	Silence silence;
	{
		// The shape has a block of its own so that it is destroyed while an owner is still
		// registered, and the destructor's report can be read after it.
		SphereShapeSW shape;
		EXPECT_FALSE(shape.is_configured());
		shape.add_owner(&twice);
		shape.add_owner(&once);
		shape.add_owner(&twice);
		ASSERT_EQ(shape.get_owners().size(), 2);
		// The first owner in the map is not the one added first.
		EXPECT_EQ(shape.get_owners().front()->key(), &once);
		shape.set_data(2);
		// Three adds made two distinct owners, so one change gives two notices in total, not
		// three.
		EXPECT_EQ(once.changes + twice.changes, 2);
		EXPECT_EQ(shape.get_aabb(), AABB(Vector3(-2, -2, -2), Vector3(4, 4, 4)));

		// Owners are counted: once goes from 1 to 0 and leaves the map, while twice goes from 2 to
		// 1 and stays.
		shape.remove_owner(&once);
		shape.remove_owner(&twice);
		EXPECT_EQ(shape.get_owners().size(), 1);
		EXPECT_TRUE(reports.empty());
		// This owner has already left, so removing it again is an error and must not touch the
		// count of the other.
		shape.remove_owner(&once);
		EXPECT_EQ(reports.take(), "ShapeSW::remove_owner: Condition \"!E\" is true.");
	}
	EXPECT_EQ(reports.take(), "ShapeSW::~ShapeSW: Condition \"owners.size()\" is true.");
	for (const RID &rid : rids) {
		ids.free(rid);
	}
}

TEST(ShapeSW, Supports) {
	// The half extent of -2 is meant to act as 2: the expected corners below lie at y = 2 and y =
	// -2.
	const std::unique_ptr<ShapeSW> box = make_shape<BoxShapeSW>(Vector3(1, -2, 3)), hull = make_shape<ConvexPolygonShapeSW>(cube);
	const std::unique_ptr<ShapeSW> can = make_shape<CylinderShapeSW>(size(1, 4)), pill = make_shape<CapsuleShapeSW>(size(1, 4));
	const std::unique_ptr<ShapeSW> stick = make_shape<RayShapeSW>(ray(2));
	// The first corner keeps its default of zero. The normal is set by hand and agrees with the
	// order of the corners.
	FaceShapeSW face;
	face.normal = Vector3(0, 1, 0);
	face.vertex[1] = Vector3(1, 0, 0);
	face.vertex[2] = Vector3(0, 0, 1);
	const real_t s = Math_SQRT12;
	// Points are compared index by index, so their order is part of what is expected. Directions
	// need not have unit length: for the pill, (0.5, 0, 0.5) times radius 1 plus the cap centre
	// (0, 0, 2) gives (0.5, 0, 2.5). The pill's height of 4 is the stretch between its cap
	// centres, without the caps. A circle is given as its centre and two points on its rim, a
	// quarter turn apart.
	struct {
		const ShapeSW &shape;
		Vector3 direction;
		ShapeSW::FeatureType type;
		Vector<Vector3> points;
	} cases[] = {
		{ *box, Vector3(0, 0, 1), ShapeSW::FEATURE_FACE, { Vector3(-1, 2, 3), Vector3(1, 2, 3), Vector3(1, -2, 3), Vector3(-1, -2, 3) } },
		{ *box, Vector3(0, 0, -1), ShapeSW::FEATURE_FACE,
				{ Vector3(1, 2, -3), Vector3(-1, 2, -3), Vector3(-1, -2, -3), Vector3(1, -2, -3) } },
		{ *box, Vector3(s, 0.0001, -s), ShapeSW::FEATURE_EDGE, { Vector3(1, 2, -3), Vector3(1, -2, -3) } },
		{ *box, Vector3(-0.5, 0.5, s), ShapeSW::FEATURE_POINT, { Vector3(-1, 2, 3) } },
		{ *hull, Vector3(s, s, 0), ShapeSW::FEATURE_EDGE, { Vector3(1, 1, 1), Vector3(1, 1, -1) } },
		{ *hull, Vector3(0.5, 0.5, s), ShapeSW::FEATURE_POINT, { Vector3(1, 1, 1) } },
		{ *can, Vector3(0, -1, 0), ShapeSW::FEATURE_CIRCLE, { Vector3(0, -2, 0), Vector3(1, -2, 0), Vector3(0, -2, 1) } },
		{ *can, Vector3(1, 0.001, 0), ShapeSW::FEATURE_EDGE, { Vector3(1, 2, 0), Vector3(1, -2, 0) } },
		{ *can, Vector3(s, s, 0), ShapeSW::FEATURE_POINT, { Vector3(1, 2, 0) } },
		{ *pill, Vector3(1, 0, 0), ShapeSW::FEATURE_EDGE, { Vector3(1, 0, 2), Vector3(1, 0, -2) } },
		{ *pill, Vector3(0.5, 0, 0.5), ShapeSW::FEATURE_POINT, { Vector3(0.5, 0, 2.5) } },
		{ *stick, Vector3(1, 0, 0), ShapeSW::FEATURE_EDGE, { Vector3(), Vector3(0, 0, 2) } },
		{ *stick, Vector3(0, s, -s), ShapeSW::FEATURE_POINT, { Vector3() } },
		{ face, Vector3(0, 1, 0), ShapeSW::FEATURE_FACE, { Vector3(), Vector3(1, 0, 0), Vector3(0, 0, 1) } },
		// A face has a front only.
		{ face, Vector3(0, -1, 0), ShapeSW::FEATURE_EDGE, { Vector3(), Vector3(1, 0, 0) } },
	};
	for (const auto &c : cases) {
		// The difference is the index of the case, which works only because the loop takes a
		// reference into the array and not a copy.
		SCOPED_TRACE(&c - cases);
		Vector3 points[ShapeSW::MAX_SUPPORTS];
		int amount = 0;
		ShapeSW::FeatureType type = ShapeSW::FEATURE_POINT;
		c.shape.get_supports(c.direction, ShapeSW::MAX_SUPPORTS, points, amount, type);
		EXPECT_EQ(type, c.type);
		// This has to stop the test on a mismatch, or the loop below could read past the expected
		// points.
		ASSERT_EQ(amount, c.points.size());
		for (int i = 0; i < amount; ++i) {
			EXPECT_TRUE(points[i].is_equal_approx(c.points[i]));
		}
	}
	Vector3 points[ShapeSW::MAX_SUPPORTS];
	int amount = 0;
	ShapeSW::FeatureType type = ShapeSW::FEATURE_POINT;
	// The cube's face at z = 1 has four corners but there is room for three: the list is cut short
	// and the type remains a face.
	hull->get_supports(Vector3(0, 0, 1), 3, points, amount, type);
	EXPECT_EQ(amount, 3);
	EXPECT_EQ(type, ShapeSW::FEATURE_FACE);
}

// Closest points, points inside and hits of segments must agree with each other for every solid.
TEST(ShapeSW, SolidsAnswerAlike) {
	const std::unique_ptr<ShapeSW> solids[] = { make_shape<SphereShapeSW>(1.5), make_shape<BoxShapeSW>(Vector3(1, 0.5, 2)),
		make_shape<CapsuleShapeSW>(size(0.7, 1.5)), make_shape<CylinderShapeSW>(size(1, 2)), make_shape<ConvexPolygonShapeSW>(cube) };
	PcgGenerator random(3);
	// The range of 3 reaches beyond every solid, whose farthest extent along an axis is 2, so
	// points fall both inside and outside.
	const auto random_point = [&] { return Vector3(random.random(-3.f, 3.f), random.random(-3.f, 3.f), random.random(-3.f, 3.f)); };
	for (const std::unique_ptr<ShapeSW> &solid : solids) {
		SCOPED_TRACE(solid->get_type());
		for (int i = 0; i < 300; ++i) {
			const Vector3 point = random_point(), other = random_point();
			const Vector3 closest = solid->get_closest_point_to(point);
			const bool is_inside = solid->intersect_point(point);
			// Exact equality is intended: a point inside must come back unchanged, and a point
			// outside must not.
			ASSERT_EQ(is_inside, closest == point);
			// The closest point is the support against the line that leads to it.
			if (!is_inside) {
				// For a sphere of radius 1.5 and a point at (3, 0, 0), the closest point is (1.5,
				// 0, 0), out is (1, 0, 0) and both the projection and the support must reach 1.5.
				const Vector3 out = (point - closest).normalized();
				real_t min, max;
				solid->project_range(out, Transform(), min, max);
				ASSERT_NEAR(out.dot(closest), max, 1e-4);
				ASSERT_NEAR(solid->get_support(out).dot(out), max, 1e-4);
			}
			Vector3 hit, normal;
			if (!is_inside && solid->intersect_segment(point, other, hit, normal)) {
				ASSERT_LT(solid->get_closest_point_to(hit).distance_to(hit), 1e-4);
				// A step of 0.01 along the normal must lead back to the hit. On a flat side a
				// tilted normal shifts the closest point by 0.01 times the sine of the tilt, so a
				// sine above 0.2 fails.
				ASSERT_TRUE(solid->get_closest_point_to(hit + normal * real_t(0.01)).distance_to(hit) < 0.002);
				ASSERT_LT(normal.dot(other - point), 0);
			} else if (!is_inside) {
				// The start is known to be outside, so a segment that ends or has its middle
				// inside would have had to cross the surface.
				ASSERT_FALSE(solid->intersect_point(other));
				ASSERT_FALSE(solid->intersect_point((point + other) * real_t(0.5)));
			}
		}
	}
}

TEST(ShapeSW, DataThatAreRefusedChangeNothing) {
	const PoolVector<real_t> two = { 1, 2 };
	Dictionary no_heights, only_radius;
	no_heights["width"] = 1;
	no_heights["depth"] = 1;
	// The radius is valid and only the height is lacking. Storing the radius before finding that
	// out would widen the cylinder and show up in its bounds.
	only_radius["radius"] = 2;
	const std::unique_ptr<ShapeSW> can = make_shape<CylinderShapeSW>(size(1, 2)), pill = make_shape<CapsuleShapeSW>(size(1, 2));
	const std::unique_ptr<ShapeSW> mesh =
			make_shape<ConcavePolygonShapeSW>(Vector<Vector3>{ Vector3(), Vector3(1, 0, 0), Vector3(0, 0, 1) });
	const std::unique_ptr<ShapeSW> map = make_shape<HeightMapShapeSW>(height_map(1, 2, two, 1));
	// The range in subarray includes its end, so the mesh gets 7 points, and 7 % 3 leaves 1. In
	// the last case 65536 * 65536 is 2^32, which wraps to 0 in 32 bits and would then match the
	// empty list of heights.
	struct {
		ShapeSW &shape;
		Variant data;
		const char *report;
	} cases[] = {
		{ *can, 3, "CylinderShapeSW::set_data: Condition \"!d.has(\"radius\")\" is true." },
		{ *can, only_radius, "CylinderShapeSW::set_data: Condition \"!d.has(\"height\")\" is true." },
		{ *pill, Dictionary(), "CapsuleShapeSW::set_data: Condition \"!d.has(\"radius\")\" is true." },
		{ *mesh, cube.subarray(0, 6), "ConcavePolygonShapeSW::_setup: Condition \"src_face_count % 3\" is true." },
		{ *map, two, "HeightMapShapeSW::set_data: Condition \"p_data.get_type() != Variant::DICTIONARY\" is true." },
		{ *map, Dictionary(), "HeightMapShapeSW::set_data: Condition \"!d.has(\"width\")\" is true." },
		{ *map, no_heights, "HeightMapShapeSW::set_data: Condition \"!d.has(\"heights\")\" is true." },
		{ *map, height_map(0, 2, two), "HeightMapShapeSW::set_data: Condition \"width <= 0\" is true." },
		{ *map, height_map(2, -1, two), "HeightMapShapeSW::set_data: Condition \"depth <= 0\" is true." },
		{ *map, height_map(2, 1, two, 0.00001), "HeightMapShapeSW::set_data: Condition \"cell_size <= 0.00001\" is true." },
		{ *map, height_map(3, 1, two), "HeightMapShapeSW::set_data: Condition \"heights.size() != (width * depth)\" is true." },
		{ *map, height_map(65536, 65536, {}), "HeightMapShapeSW::set_data: Condition \"heights.size() != (width * depth)\" is true." },
	};
	Reports reports;
	Silence silence;
	for (const auto &c : cases) {
		// Shapes are shared between cases, so the state is taken anew before each attempt.
		const Variant before = c.shape.get_data();
		const AABB box = c.shape.get_aabb();
		c.shape.set_data(c.data);
		EXPECT_EQ(reports.take(), c.report);
		// Text is compared so that the contents count, not which Dictionary object holds them.
		EXPECT_EQ(String(c.shape.get_data()), String(before));
		EXPECT_EQ(c.shape.get_aabb(), box);
	}
}

TEST(ShapeSW, HullsKeepTheirCornersOnly) {
	const std::unique_ptr<ShapeSW> hull = make_shape<ConvexPolygonShapeSW>(cube);
	EXPECT_EQ(PoolVector<Vector3>(hull->get_data()).size(), 8);
	EXPECT_EQ(hull->get_aabb(), AABB(Vector3(-1, -1, -1), Vector3(2, 2, 2)));
	Reports reports;
	Silence silence;
	// Two points cannot span a solid, so the build fails. Unlike the refused data above, this
	// replaces the old hull with an empty one.
	hull->set_data(cube.subarray(0, 1));
	EXPECT_TRUE(reports.has("Failed to build QuickHull"));
	reports.take();
	// Starting from 5 proves that an empty hull does write its range. The result is 0 to 0 even
	// though the transform moves it by 3.
	real_t min = 5, max = 5;
	hull->project_range(Vector3(1, 0, 0), Transform(Basis(), Vector3(3, 0, 0)), min, max);
	EXPECT_EQ(min, 0);
	EXPECT_EQ(max, 0);
	EXPECT_FALSE(hull->intersect_point(Vector3()));
	EXPECT_TRUE(hull->is_configured() && hull->is_empty());
}

// A height map is the same surface as the mesh of its triangles.
TEST(ShapeSW, ConcaveShapesAreCulledAndHit) {
	constexpr int WIDTH = 9, DEPTH = 6;
	PcgGenerator random(5);
	PoolVector<real_t> heights;
	for (int i = 0; i < WIDTH * DEPTH; ++i) {
		heights.push_back(random.randf());
	}
	const std::unique_ptr<ShapeSW> map = make_shape<HeightMapShapeSW>(height_map(WIDTH, DEPTH, heights, 0.5));
	const AABB bounds = map->get_aabb();
	// The grid is centred on the origin: 8 cells of 0.5 span 4 from -2, and 5 cells span 2.5 from
	// -1.25. Heights are random, so y is masked out.
	EXPECT_EQ(Vector3(bounds.position.x, 0, bounds.position.z), Vector3(-2, 0, -1.25));
	EXPECT_EQ(Vector3(bounds.size.x, 0, bounds.size.z), Vector3(4, 0, 2.5));
	Vector<Vector3> triangles;
	// The box is grown so that triangles on the border are surely found. Each of the 8 * 5 cells
	// gives two triangles, which makes 240 corners.
	for (const Vector3 &corner : cull(*map, bounds.grow(1))) {
		triangles.push_back(corner);
	}
	ASSERT_EQ(triangles.size(), (WIDTH - 1) * (DEPTH - 1) * 6);
	const std::unique_ptr<ShapeSW> mesh = make_shape<ConcavePolygonShapeSW>(triangles);
	EXPECT_EQ(PoolVector<Vector3>(mesh->get_data()).size(), triangles.size());

	int hits = 0;
	for (int i = 0; i < 2000; ++i) {
		const auto random_point = [&] { return Vector3(random.random(-3.f, 3.f), random.random(-2.f, 3.f), random.random(-2.f, 2.f)); };
		// Every fifth segment runs parallel to the y axis and so stays within one column of the
		// grid.
		const Vector3 from = random_point(), to = i % 5 ? random_point() : Vector3(from.x, -2, from.z);
		// The nearest of all triangles.
		bool is_hit = false;
		Vector3 nearest;
		for (int j = 0; j < triangles.size(); j += 3) {
			Vector3 point;
			if (Geometry::segment_intersects_triangle(from, to, triangles[j], triangles[j + 1], triangles[j + 2], &point) &&
					(!is_hit || point.distance_to(from) < nearest.distance_to(from))) {
				is_hit = true;
				nearest = point;
			}
		}
		hits += is_hit;
		for (const ShapeSW *shape : { map.get(), mesh.get() }) {
			Vector3 point, normal;
			ASSERT_EQ(shape->intersect_segment(from, to, point, normal), is_hit) << i;
			if (is_hit) {
				ASSERT_LT(point.distance_to(nearest), 1e-4);
				// Segments may come from below as well, and the normal must still point up.
				ASSERT_GT(normal.y, 0);
			}
		}

		// The extent can be negative, and abs turns it into a proper box before it is tested for
		// overlap.
		const AABB box = AABB(from, (to - from) * real_t(0.2)).abs();
		std::vector<Vector3> expected;
		for (int j = 0; j < triangles.size(); j += 3) {
			// Growing starts at a corner, because a default box would wrongly take in the origin.
			// A triangle counts when its bounds touch the box, even if the triangle itself does
			// not.
			AABB triangle(triangles[j], Vector3());
			triangle.expand_to(triangles[j + 1]);
			triangle.expand_to(triangles[j + 2]);
			if (triangle.intersects(box)) {
				expected.insert(expected.end(), &triangles[j], &triangles[j] + 3);
			}
		}
		for (const ShapeSW *shape : { map.get(), mesh.get() }) {
			std::vector<Vector3> found = cull(*shape, box);
			ASSERT_EQ(found.size(), expected.size());
			// The two shapes may visit their triangles in different orders, so the corners are
			// sorted before they are compared.
			std::sort(found.begin(), found.end());
			std::sort(expected.begin(), expected.end());
			ASSERT_EQ(found, expected);
		}
	}
	// Guards against a run in which almost everything misses and the checks on hits prove little.
	EXPECT_GT(hits, 300);

	// An empty mesh is valid data and must clear the triangles and bounds of the old one.
	mesh->set_data(Vector<Vector3>());
	EXPECT_TRUE(cull(*mesh, bounds).empty());
	EXPECT_EQ(mesh->get_aabb(), AABB());
}
