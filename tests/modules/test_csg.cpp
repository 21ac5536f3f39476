// Solids: what primitives are made of, and what becomes of two of them.
#include "modules/csg/build_2d_faces.h"
#include "modules/csg/csg_box.h"
#include "modules/csg/csg_cylinder.h"
#include "modules/csg/csg_polygon.h"
#include "modules/csg/csg_sphere.h"
#include "modules/csg/csg_torus.h"
#include "scene/materials/spatial_material.h"
#include "tests/reports.h"
#include "tests/scene/scene_types.h"

#include <functional>

// Builds solids from primitive nodes and checks them by measuring them. Open makes _build_brush
// callable, build returns the brush by value, and get_volume and count_open_edges tell whether it
// encloses space without gaps. Later tests place a second brush with copy_transformed, hand both
// to combine_brushes, and compare the volume that is left with one worked out by hand or by
// counting cells. The remaining ones look at what single faces carry, at cuts without a merging
// distance and at input arrays of the wrong length.
template <typename T>
struct Open : T {
	using T::_build_brush;
};

// p_set runs before the brush is built. A null brush comes back as an empty one, so callers can
// expect zero faces and zero volume without a special case.
template <typename T>
static CSGBrush build(const std::function<void(T &)> &p_set = [](T &) {}) {
	Open<T> node;
	p_set(node);
	const std::unique_ptr<CSGBrush> brush = node._build_brush();
	return brush ? *brush : CSGBrush();
}

static CSGBrush build_box(const Vector3 &p_size) {
	return build<CSGBox>([&](CSGBox &r_box) {
		r_box.set_width(p_size.x);
		r_box.set_height(p_size.y);
		r_box.set_depth(p_size.z);
	});
}

// Only a closed solid has the same one wherever it is measured from.
static double get_volume(const CSGBrush &p_brush, const Vector3 &p_from = Vector3()) {
	// Adds up signed tetrahedra between p_from and each face. Corners run clockwise seen from
	// outside, hence c.cross(b): a = (1, 0, 0), b = (0, 0, 1), c = (0, 1, 0) add 1/6. Faces turned
	// the other way subtract, so a solid that is inside out has a negative volume.
	double volume = 0;
	for (const CSGBrush::Face &face : p_brush.faces) {
		const Vector3 a = face.vertices[0] - p_from, b = face.vertices[1] - p_from, c = face.vertices[2] - p_from;
		volume += a.dot(c.cross(b)) / 6;
	}
	return volume;
}

// Edges that don't run both ways to the last digit.
static int count_open_edges(const CSGBrush &p_brush) {
	// An edge adds one in its own direction and takes one from the opposite, so neighbours that
	// are wound alike cancel to zero. An unmatched edge leaves two entries, one for each
	// direction: a lone triangle counts 6.
	Map<Vector3, Map<Vector3, int>> edges;
	for (const CSGBrush::Face &face : p_brush.faces) {
		for (int i = 0; i < 3; ++i) {
			const Vector3 from = face.vertices[i], to = face.vertices[(i + 1) % 3];
			++edges[from][to];
			--edges[to][from];
		}
	}
	int open_count = 0;
	for (const auto &[from, ends] : edges) {
		for (const auto &[to, count] : ends) {
			open_count += count != 0;
		}
	}
	return open_count;
}

TEST(CSGPrimitives, AreClosedAndTurnedOutwards) {
	// The triangle has area 0.5 and its centroid at x = 5/3. Eight steps of 45 degrees give 4 *
	// sin(45°) * 5/3 = 4.714045, eight of 11.25 degrees give 4 * sin(11.25°) * 5/3 = 1.300602.
	// Both have 8 * 3 * 2 = 48 faces around, and the partial turn needs a cap at either end, which
	// makes 50.
	const auto spin = [](float p_degrees) {
		return build<CSGPolygon>([=](CSGPolygon &r_polygon) {
			r_polygon.set_mode(CSGPolygon::MODE_SPIN);
			r_polygon.set_polygon({ Vector2(1, 0), Vector2(2, 0), Vector2(2, 1) });
			r_polygon.set_spin_degrees(p_degrees);
		});
	};
	// One ring must give an empty brush whatever the segment count is. INT_MAX makes a count that
	// is multiplied out in int overflow.
	const auto flatten = [](CSGSphere &r_sphere) {
		r_sphere.set_rings(1);
		r_sphere.set_radial_segments(INT_MAX);
	};
	const struct {
		const char *name;
		CSGBrush brush;
		int face_count;
		double volume;
	} cases[] = {
		{ "box", build<CSGBox>(), 12, 1 },
		{ "cylinder", build<CSGCylinder>(), 32, 0.707107 },
		{ "cone", build<CSGCylinder>([](CSGCylinder &r_cone) { r_cone.set_cone(true); }), 16, 0.235702 },
		{ "sphere", build<CSGSphere>(), 120, 0.466506 },
		{ "one ring", build<CSGSphere>(flatten), 0, 0 },
		{ "torus", build<CSGTorus>(), 96, 9.185587 },
		{ "no tube", build<CSGTorus>([](CSGTorus &r_torus) { r_torus.set_inner_radius(3); }), 0, 0 },
		{ "polygon", build<CSGPolygon>(), 12, 1 },
		{ "spun", spin(360), 48, 4.714045 },
		{ "partly spun", spin(90), 50, 1.300602 },
	};
	// Empty brushes go through the same checks, since without faces the volume and the open edges
	// are both 0.
	for (const auto &c : cases) {
		SCOPED_TRACE(c.name);
		EXPECT_EQ(c.brush.faces.size(), c.face_count);
		EXPECT_NEAR(get_volume(c.brush), c.volume, 1e-5);
		EXPECT_EQ(count_open_edges(c.brush), 0);
	}
}

TEST(CSGPrimitives, RefuseWhatHasNoForm) {
	const Silence silence;
	Reports reports;
	// The setter turns down two sides and the old 8 stays. The large values are refused only when
	// the brush is built, because of their product: 2^20 * 2^20 = 2^40 is more than an int can
	// count.
	const CSGBrush torus = build<CSGTorus>([](CSGTorus &r_torus) {
		r_torus.set_sides(2);
		EXPECT_EQ(r_torus.get_sides(), 8);
		r_torus.set_sides(1 << 20);
		r_torus.set_ring_sides(1 << 20);
	});
	EXPECT_TRUE(torus.faces.empty());
	EXPECT_TRUE(reports.has("Condition \"p_sides < 3\" is true."));
	EXPECT_TRUE(reports.has("The solid would have too many faces."));
}

TEST(CSGOperation, KeepsTheRightVolume) {
	const CSGBrush cube = build_box(Vector3(2, 2, 2));
	const Basis turned(Vector3(0, 1, 0), Math_PI / 4), askew(Vector3(0.3, 0.5, 0.7));
	const CSGBrush ball = build<CSGSphere>([](CSGSphere &r_sphere) { r_sphere.set_radius(1.2); });
	// For the corner through a side, the turned corner lies at x = 1.5 - 1.4142 = 0.0858 and so
	// reaches d = 0.9142 behind the side at x = 1. That wedge has area d * d and height 2, about
	// 1.6716 in all. Far away, a plate 2 thick crosses a block of 100 by 100, hence 20000.
	const struct {
		const char *name;
		CSGBrush a;
		CSGBrush b;
		Transform place;
		// Below 0 when only the sums are known.
		double common;
	} cases[] = {
		{ "apart", cube, cube, Transform(Basis(), Vector3(3, 0, 0)), 0 },
		{ "on a side", cube, cube, Transform(Basis(), Vector3(2, 0, 0)), 0 },
		{ "on part of a side", cube, build_box(Vector3(1, 1, 1)), Transform(Basis(), Vector3(0.25, 1.5, 0)), 0 },
		{ "on an edge", cube, cube, Transform(Basis(), Vector3(2, 2, 0)), 0 },
		{ "the same", cube, cube, Transform(), 8 },
		{ "moved along a side", cube, cube, Transform(Basis(), Vector3(0.5, 0, 0)), 6 },
		{ "flush in a corner", cube, build_box(Vector3(1, 1, 1)), Transform(Basis(), Vector3(0.5, 0.5, 0.5)), 1 },
		{ "inside", cube, build_box(Vector3(1, 1, 1)), Transform(), 1 },
		{ "around", build_box(Vector3(1, 1, 1)), cube, Transform(), 1 },
		{ "a rod through it", cube, build_box(Vector3(1, 6, 1)), Transform(turned, Vector3()), 2 },
		{ "a corner through a side", cube, cube, Transform(turned, Vector3(1.5, 0, 0)), 2 * (M_SQRT2 - 0.5) * (M_SQRT2 - 0.5) },
		{ "far away", build_box(Vector3(2000, 2, 2000)), build_box(Vector3(100, 100, 100)), Transform(turned, Vector3(900, 40, 0)), 20000 },
		{ "a ball", cube, ball, Transform(askew, Vector3(0.2, 0.3, 0.4)), -1 },
		{ "two balls", ball, ball, Transform(askew, Vector3(0.5, 0, 0)), -1 },
		{ "a ring", ball, build<CSGTorus>(), Transform(askew, Vector3(2, 0, 0)), -1 },
		{ "nothing", cube, CSGBrush(), Transform(), 0 },
	};
	for (const auto &c : cases) {
		SCOPED_TRACE(c.name);
		CSGBrush b, results[3];
		b.copy_transformed(c.b, c.place);
		double volumes[3];
		// The tolerance grows with the solids: two cubes of volume 8 allow 0.0016.
		const double volume_a = get_volume(c.a), volume_b = get_volume(b), tolerance = 1e-4 * (volume_a + volume_b);
		// i is both the operation and the index into volumes, so the three CSGShape operations
		// read below have to lie between 0 and 2.
		for (int i = 0; i < 3; ++i) {
			// The result may be what it is made of.
			results[i] = c.a;
			CSGBrushOperation::combine_brushes(i, results[i], b, results[i], 0.001);
			volumes[i] = get_volume(results[i]);
			EXPECT_NEAR(volumes[i], get_volume(results[i], Vector3(3, 5, 7)), tolerance) << "open";
		}
		// Where the common volume is unknown, the measured intersection takes its place. Its own
		// check then holds by itself, but union and subtraction must still agree with it, and the
		// limit of 0.1 keeps an empty intersection from passing.
		const double common = c.common < 0 ? volumes[CSGShape::OPERATION_INTERSECTION] : c.common;
		EXPECT_TRUE(c.common >= 0 || common > 0.1);
		EXPECT_NEAR(volumes[CSGShape::OPERATION_UNION], volume_a + volume_b - common, tolerance);
		EXPECT_NEAR(volumes[CSGShape::OPERATION_INTERSECTION], common, tolerance);
		EXPECT_NEAR(volumes[CSGShape::OPERATION_SUBTRACTION], volume_a - common, tolerance);
	}
}

// A room without floor and ceiling, and a window as deep as its wall.
TEST(CSGOperation, CutsWindowsIntoTurnedRooms) {
	for (int degrees = 1; degrees < 90; degrees += 3) {
		const Transform turn(Basis(Vector3(0, 1, 0), degrees * Math_PI / 180), Vector3());
		// The shift comes before the turn, so p_position is given along the room's own axes.
		const auto place = [&](const Vector3 &p_size, const Vector3 &p_position) {
			CSGBrush brush;
			brush.copy_transformed(build_box(p_size), turn * Transform(Basis(), p_position));
			return brush;
		};
		CSGBrush room = place(Vector3(6, 3, 5), Vector3());
		// The first part is as high as the room and leaves walls 0.1 thick. The second spans z
		// from 2.4 to 2.5, so both its large sides lie in the planes of a wall.
		for (const CSGBrush &part : { place(Vector3(5.8, 3, 4.8), Vector3()), place(Vector3(1.5, 1.2, 0.1), Vector3(0.2, 0, 2.45)) }) {
			CSGBrushOperation::combine_brushes(CSGShape::OPERATION_SUBTRACTION, room, part, room, 0.001);
		}
		// The walls have 3 * (30 - 27.84) = 6.48, and without the window's 0.18 there are 6.3
		// left.
		EXPECT_NEAR(get_volume(room), 3 * (6 * 5 - 5.8 * 4.8) - 1.5 * 1.2 * 0.1, 0.003) << degrees;
	}
}

// Boxes on a grid of quarters, each flush with others: what is left must fill whole cells, also after many steps.
TEST(CSGOperation, StaysExactAlongAChain) {
	constexpr int SIZE = 12, CELL_COUNT = SIZE * SIZE * SIZE;
	const CSGBrush box = build<CSGBox>();
	// A fixed seed gives the same boxes on each run. The product wraps, as state is unsigned, and
	// the upper half is used because the low bits of such a generator repeat soon.
	uint32_t state = 1;
	const auto get_random = [&](int p_limit) {
		state = state * 1664525 + 1013904223;
		return int((state >> 16) % p_limit);
	};
	for (int chain = 0; chain < 3; ++chain) {
		CSGBrush solid;
		bool cells[CELL_COUNT] = {};
		for (int step = 0; step < 9; ++step) {
			int from[3], to[3];
			Vector3 begin, end;
			for (int i = 0; i < 3; ++i) {
				// from is 0 to 5 and the length 2 to 6 cells, so to is at most 11 and the box
				// stays within the grid. Quarters are exact as floats.
				from[i] = get_random(SIZE / 2);
				to[i] = from[i] + 2 + get_random(SIZE / 2 - 1);
				begin[i] = from[i] * 0.25f;
				end[i] = to[i] * 0.25f;
			}
			// The first step has to add, as there is nothing to cut from yet.
			const bool is_added = step == 0 || get_random(2) == 0;
			CSGBrush part;
			part.copy_transformed(box, Transform(Basis().scaled(end - begin), (begin + end) / 2));
			CSGBrushOperation::combine_brushes(
					is_added ? CSGShape::OPERATION_UNION : CSGShape::OPERATION_SUBTRACTION, solid, part, solid, 0.001);
			int filled_count = 0;
			for (int i = 0; i < CELL_COUNT; ++i) {
				// x runs fastest, then y, then z: 157 = 1 + 1 * 12 + 1 * 144 is the cell (1, 1,
				// 1).
				const int cell[3] = { i % SIZE, i / SIZE % SIZE, i / SIZE / SIZE };
				bool is_in = true;
				for (int j = 0; j < 3; ++j) {
					is_in = is_in && cell[j] >= from[j] && cell[j] < to[j];
				}
				cells[i] = is_in ? is_added : cells[i];
				filled_count += cells[i];
			}
			// A cell has 0.25^3 = 1/64 of a unit. A mismatch ends the test at once, because solid
			// is the input of the next step. From the farther point larger terms cancel out, so
			// more rounding is allowed there.
			ASSERT_NEAR(get_volume(solid), filled_count / 64.0, 0.001) << chain << " " << step;
			ASSERT_NEAR(get_volume(solid, Vector3(3, 5, 7)), filled_count / 64.0, 0.01) << chain << " " << step;
		}
	}
}

TEST(CSGOperation, FacesKeepWhatTheyHave) {
	const Ref<SpatialMaterial> stone(memnew(SpatialMaterial)), wood(memnew(SpatialMaterial));
	const CSGBrush box = build<CSGBox>([&](CSGBox &r_box) { r_box.set_material(stone); });
	CSGBrush drill, result;
	// A quarter turn about x lays the drill along z, where it sticks out of the box at both ends.
	drill.copy_transformed(build<CSGCylinder>([&](CSGCylinder &r_drill) {
		r_drill.set_radius(0.2);
		r_drill.set_height(3);
		r_drill.set_invert_faces(true);
		r_drill.set_material(wood);
	}),
			Transform(Basis(Vector3(1, 0, 0), Math_PI / 2)));
	CSGBrushOperation::combine_brushes(CSGBrushOperation::OPERATION_SUBTRACTION, box, drill, result, 0.001);
	ASSERT_EQ(result.materials.size(), 2);
	EXPECT_EQ(result.materials[0], stone);
	int wall_count = 0;
	for (const CSGBrush::Face &face : result.faces) {
		// The materials of the first brush come first, so index 1 is wood and marks the wall of
		// the hole.
		const bool is_wall = face.material == 1;
		wall_count += is_wall;
		EXPECT_EQ(face.smooth, is_wall);
		EXPECT_EQ(face.invert, is_wall);
		for (int i = 0; i < 3; ++i) {
			const Vector3 vertex = face.vertices[i];
			// Corners made by the cut need coordinates that fit their place on the old face: one
			// at (0.2, 0) must have (0.3, 0.5).
			const Vector2 expected(0.5 - vertex.x, 0.5 - vertex.y);
			if (!is_wall && face.get_normal().z > 0.9) {
				EXPECT_LT(face.uvs[i].distance_to(expected), 0.001);
			} else if (is_wall) {
				// The drill is three units long, and its pictures are as high.
				EXPECT_NEAR(face.uvs[i].y, 0.5 + vertex.z / 3, 0.001);
			}
		}
	}
	// The drill has eight sides of at least two triangles each.
	EXPECT_GE(wall_count, 16);
}

// Without a distance at which corners are one, cuts may make new ones for ever.
TEST(CSGOperation, ComesToAnEnd) {
	const Silence silence;
	Reports reports;
	const CSGBrush box = build<CSGBox>();
	CSGBrush other, result;
	other.copy_transformed(box, Transform(Basis(Vector3(0.3, 0.2, 0)), Vector3(0.2, 0.3, 0.1)));
	CSGBrushOperation::FaceSplitCollection collection;
	// Goes through the 12 * 12 pairs of faces with one shared collection, so that pieces add up
	// until the limit is reported.
	for (int i = 0; i < 144 && reports.empty(); ++i) {
		CSGBrushOperation::update_faces(box, i / 12, other, i % 12, collection, 0);
	}
	EXPECT_TRUE(reports.has("A face would be cut into too many pieces."));
	// Emptying the reports here lets the last check speak for the combine_brushes calls alone.
	reports.take();

	CSGBrushOperation::combine_brushes(CSGBrushOperation::OPERATION_UNION, box, other, result, 0);
	EXPECT_NEAR(get_volume(result), get_volume(result, Vector3(3, 5, 7)), 1e-4);
	// Numbers that aren't finite cost their face only.
	for (const float number : { NAN, INFINITY }) {
		CSGBrush broken = other;
		broken.faces.write[0].vertices[1].x = number;
		// Writing to a vertex directly leaves the bounds of its face as they were, so they have to
		// be renewed before combining.
		broken.update_face_bounds();
		CSGBrushOperation::combine_brushes(CSGBrushOperation::OPERATION_UNION, box, broken, result, 0.001);
		// The box alone has 12 faces; more of them show that the other brush still took part.
		EXPECT_GT(result.faces.size(), 12);
	}
	EXPECT_EQ(reports.take(), "");
}

TEST(CSGBrush, IgnoresArraysThatDontFit) {
	const Silence silence;
	Reports reports;
	const Ref<Material> stone(memnew(SpatialMaterial)), wood(memnew(SpatialMaterial));
	PoolVector<Vector3> vertices;
	vertices.resize(9);
	CSGBrush brush;
	// Nine vertices make three faces. One texture coordinate and two smooth flags are too few and
	// are ignored as a whole, so even the first faces don't get them. Stone is listed once, and
	// the third face refers back to index 0.
	brush.build_from_faces(vertices, { Vector2(1, 1) }, { true, true }, { stone, wood, stone }, { false, true, false });
	ASSERT_EQ(brush.faces.size(), 3);
	EXPECT_EQ(brush.materials, Vector<Ref<Material>>({ stone, wood }));
	EXPECT_EQ(brush.faces[2].material, 0);
	EXPECT_EQ(brush.faces[0].uvs[0], Vector2());
	EXPECT_TRUE(brush.faces[1].invert && !brush.faces[1].smooth);
	// Four vertices don't make whole triangles. The call drops the faces, but the materials of the
	// call before stay.
	vertices.resize(4);
	brush.build_from_faces(vertices, {}, {}, {}, {});
	EXPECT_TRUE(brush.faces.empty());
	EXPECT_EQ(brush.materials.size(), 2);
	EXPECT_TRUE(reports.has("CSGBrush::build_from_faces: Condition \"(vc % 3) != 0\" is true."));
}
