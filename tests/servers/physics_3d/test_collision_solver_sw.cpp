/*
 * Checks the contacts, depths and distances that the collision solver finds between 3D shapes.
 * Depths are compared with a search over many directions that knows nothing of the solver's axes,
 * and contacts and closest points with values worked out by hand. Helpers make shapes from the
 * same kind of data that set_data takes, and Contacts runs the solver and collects the points from
 * its callback. The last two tests put shapes into a PhysicsWorld, where motion queries and long
 * simulation show whether the contacts hold up. Random numbers come from a fixed seed, so failures
 * can be repeated.
 */
#include "core/algorithms/random_pcg.h"
#include "core/variant/dictionary.h"
#include "core/variant/variant.h"
#include "servers/physics_3d/collision/collision_solver_sat.h"
#include "tests/reports.h"
#include "tests/servers/physics_3d/physics_3d_world.h"

#include <gtest/gtest.h>
#include <memory>
#include <vector>

namespace {

// Capsules, cylinders and rays take their data as a dictionary with two entries. The height map
// starts from one and adds a third.
Variant dictionary(const char *p_key_a, const Variant &p_a, const char *p_key_b, const Variant &p_b) {
	Dictionary d;
	d[p_key_a] = p_a;
	d[p_key_b] = p_b;
	return d;
}

template <typename T>
std::unique_ptr<ShapeSW> make_shape(const Variant &p_data) {
	std::unique_ptr<ShapeSW> shape = std::make_unique<T>();
	shape->set_data(p_data);
	return shape;
}

// Fills in the fields directly instead of going through set_data, so the normal has to be set here
// too. The order of the corners decides which way it points.
std::unique_ptr<ShapeSW> make_face(const Vector3 &p_a, const Vector3 &p_b, const Vector3 &p_c) {
	auto face = std::make_unique<FaceShapeSW>();
	face->vertex[0] = p_a;
	face->vertex[1] = p_b;
	face->vertex[2] = p_c;
	face->normal = Plane(p_a, p_b, p_c).normal;
	return face;
}

class Random {
	PcgGenerator _random{ 7 };

public:
	real_t number(real_t p_from, real_t p_to) { return p_from + (p_to - p_from) * _random.randf(); }
	Vector3 vector(real_t p_size) { return Vector3(number(-p_size, p_size), number(-p_size, p_size), number(-p_size, p_size)); }
	// Points outside the unit ball are thrown away, as the corners of the cube would otherwise be
	// favoured. Very short vectors go too, because they have hardly any direction to normalize.
	Vector3 direction() {
		Vector3 v;
		do {
			v = vector(1);
		} while (v.length() > 1 || v.length() < 0.01);
		return v.normalized();
	}
};

// How far A must go along the direction to leave B.
real_t get_depth(
		const ShapeSW &p_a, const Transform &p_ta, const ShapeSW &p_b, const Transform &p_tb, real_t p_margin, const Vector3 &p_dir) {
	real_t min_a, max_a, min_b, max_b;
	p_a.project_range(p_dir, p_ta, min_a, max_a);
	p_b.project_range(p_dir, p_tb, min_b, max_b);
	// Take balls of radius 0.5 with A at x = 0.7 and B at the origin. Along +x A begins at 0.2 and
	// B ends at 0.5, so the depth is 0.3. Along -x it is 1.7, so a direction and its opposite are
	// different answers. A negative depth is a gap. The direction must have length 1.
	return max_b - min_a + p_margin;
}

// The least depth of all directions, found by looking everywhere and then closer and closer around the best places.
real_t find_least_depth(
		const ShapeSW &p_a, const Transform &p_ta, const ShapeSW &p_b, const Transform &p_tb, real_t p_margin, Random &r_random) {
	struct Place {
		real_t depth = 1e10;
		Vector3 dir;
	};
	// The depth can have several valleys, and the deepest may be narrow, so four starting places
	// are kept. Their huge first depth lets the first four directions in.
	Place best[4];
	constexpr int DIRECTIONS = 400;
	for (int i = 0; i < DIRECTIONS; ++i) {
		// The height falls in equal steps from 0.9975 to -0.9975 while the angle turns on by the
		// same amount each time. This winds a spiral round the sphere that covers it about evenly.
		// The added half keeps it off the poles.
		const real_t y = 1 - (i + real_t(0.5)) * 2 / DIRECTIONS, across = std::sqrt(1 - y * y), angle = i * real_t(2.399963);
		const Vector3 dir(across * std::cos(angle), y, across * std::sin(angle));
		const real_t depth = get_depth(p_a, p_ta, p_b, p_tb, p_margin, dir);
		// The worst of the four kept so far makes room, and only for something better.
		Place *worst = std::max_element(best, best + 4, [](const Place &a, const Place &b) { return a.depth < b.depth; });
		if (depth < worst->depth) {
			*worst = { depth, dir };
		}
	}
	real_t least = 1e10;
	for (Place &place : best) {
		// The steps shrink from 0.2 to 0.0001 in about 35 sizes with 12 tries each. A try is kept
		// only if it is less deep, so a place never gets worse. Each result belongs to a real
		// direction, so it can be slightly above the true least depth but not below it, apart from
		// rounding.
		for (real_t size = 0.2; size > 1e-4; size *= 0.8) {
			for (int i = 0; i < 12; ++i) {
				const Vector3 dir = (place.dir + r_random.vector(size)).normalized();
				const real_t depth = get_depth(p_a, p_ta, p_b, p_tb, p_margin, dir);
				if (depth < place.depth) {
					place = { depth, dir };
				}
			}
		}
		least = MIN(least, place.depth);
	}
	return least;
}

} // namespace

// For convex shapes the least depth over all directions is the truth: the test's axes must hold it, and none may be missing. Shapes with
// flat sides only are stretched and mirrored too.
TEST(CollisionSolverSW, FindsTheLeastDepthOfEveryPair) {
	Random random;
	Vector<Vector3> points;
	// The points lie on a stretched ball, so each of them is a corner of the hull.
	for (int i = 0; i < 14; ++i) {
		points.push_back(random.direction() * Vector3(0.9, 0.5, 0.7));
	}
	const std::unique_ptr<ShapeSW> shapes[] = { make_shape<SphereShapeSW>(0.5), make_shape<BoxShapeSW>(Vector3(0.5, 0.3, 0.8)),
		make_shape<CapsuleShapeSW>(dictionary("radius", 0.3, "height", 0.9)),
		make_shape<CylinderShapeSW>(dictionary("radius", 0.4, "height", 0.9)), make_shape<ConvexPolygonShapeSW>(points),
		make_face(Vector3(-1, 0, -0.5), Vector3(0.8, 0.1, -0.4), Vector3(0.1, 0, 0.9)) };
	const char *names[] = { "sphere", "box", "capsule", "cylinder", "hull", "face" };
	constexpr int ROUNDS = 20;
	for (int a = 0; a < 6; ++a) {
		// Each pair is tried in one order only. The face against itself is left out, as the solver
		// has no function for it.
		for (int b = a; b < (a == 5 ? 5 : 6); ++b) {
			for (const real_t margin : { 0.0, 0.1 }) {
				const bool is_flat = (a == 1 || a >= 4) && (b == 1 || b >= 4);
				int wrong = 0;
				real_t largest = 0;
				for (int i = 0; i < ROUNDS; ++i) {
					// Every second round of flat shapes stretches A along x and mirrors it along
					// y, so its axes must be right for uneven and negative scale.
					const Vector3 scale = is_flat && i % 2 ? Vector3(1.5, -0.7, 1) : Vector3(1, 1, 1);
					// The scale on the right applies first, along the shape's own axes, and the
					// turn comes after it.
					const Transform ta(Basis(random.direction(), random.number(0, 6)) * Basis().scaled(scale), random.vector(0.2));
					// The centers are 0.3 to 1.6 apart, which gives pairs deep in each other as
					// well as pairs that don't touch.
					const Transform tb(
							Basis(random.direction(), random.number(0, 6)), ta.origin + random.direction() * random.number(0.3, 1.6));
					const real_t least = find_least_depth(*shapes[a], ta, *shapes[b], tb, margin, random);
					Vector3 axis;
					const bool collided =
							sat_calculate_penetration(shapes[a].get(), ta, shapes[b].get(), tb, nullptr, nullptr, false, &axis, margin, 0);
					// The depth is measured anew along the axis the solver returned, with the same
					// function as the search. So the axis itself is tested, not a depth the solver
					// claims.
					const real_t found = collided ? get_depth(*shapes[a], ta, *shapes[b], tb, margin, a <= b ? axis : -axis) : 0;
					// An axis 0.12 deep where the search found 0.10 is off by 0.02. No collision
					// where the search found 0.05 is off by 0.05. Being apart when the least depth
					// is negative counts as no error, nor does beating the search.
					const real_t error = collided ? found - MAX(least, real_t(0)) : MAX(least, real_t(0));
					if (error > 0.004) {
						++wrong;
						largest = MAX(largest, error);
					}
				}
				// Misses are counted over all rounds, so one line tells how often a pair fails and
				// how badly.
				EXPECT_EQ(wrong, 0) << names[a] << " and " << names[b] << ", margin " << margin << ", off by " << largest;
			}
		}
	}
}

namespace {

// Points in the world, a on the shape given first and b on the second.
struct Contact {
	Vector3 a;
	Vector3 b;
};

// The list fills itself while it is constructed: the solver calls back once for each contact
// before solve_static returns.
struct Contacts : std::vector<Contact> {
	bool collided = false;

	Contacts(const ShapeSW &p_a, const Transform &p_ta, const ShapeSW &p_b, const Transform &p_tb, real_t p_margin = 0) {
		// The lambda captures nothing, so it can serve as a plain function pointer. The list
		// reaches it through the user data instead.
		const auto add = [](const Vector3 &p_point_a, const Vector3 &p_point_b, const Vector3 &, void *p_contacts) {
			static_cast<Contacts *>(p_contacts)->push_back({ p_point_a, p_point_b });
		};
		collided = CollisionSolverSW::solve_static(&p_a, p_ta, &p_b, p_tb, add, this, nullptr, p_margin);
	}
};

Transform at(real_t p_x, real_t p_y, real_t p_z) { return Transform(Basis(), Vector3(p_x, p_y, p_z)); }

// A floor of two triangles at y = 0 that face up.
std::unique_ptr<ShapeSW> make_floor(real_t p_half) {
	// The triangles share the edge from b to c, which runs where x + z = 0. The order of the
	// corners makes them face up.
	const Vector3 a(-p_half, 0, -p_half), b(p_half, 0, -p_half), c(-p_half, 0, p_half), d(p_half, 0, p_half);
	return make_shape<ConcavePolygonShapeSW>(Vector<Vector3>{ a, b, c, b, d, c });
}

} // namespace

// What stands at a drum's rim is borne by all of its corners, between any two points of the rim.
TEST(CollisionSolverSW, BoxesStandAtTheRimOfADrum) {
	const std::unique_ptr<ShapeSW> drum = make_shape<CylinderShapeSW>(dictionary("radius", 10, "height", 2));
	const std::unique_ptr<ShapeSW> box = make_shape<BoxShapeSW>(Vector3(0.25, 0.25, 0.25));
	for (int i = 0; i < 16; ++i) {
		const real_t angle = i * Math_TAU / 16;
		// The drum's top is at y = 0 and the box's bottom at -0.1. The farthest a corner can be
		// from the middle is 9.6 + 0.354 = 9.954, so all four are still over the drum of radius 10
		// at each angle.
		const Contacts contacts(*box, at(std::cos(angle) * 9.6, 0.15, std::sin(angle) * 9.6), *drum, at(0, -1, 0));
		EXPECT_EQ(contacts.size(), 4u) << i;
	}
}

// Any number of corners bear a convex shape on all sides.
TEST(CollisionSolverSW, ManyCornersBearAShapeEvenly) {
	Vector<Vector3> points;
	for (int i = 0; i < 64; ++i) {
		// The division drops the remainder, so two points in a row share an angle, one below and
		// one above. That makes two rings of 32 corners.
		const real_t angle = i / 2 * Math_TAU / 32;
		points.push_back(Vector3(std::cos(angle), i % 2 ? 1 : -1, std::sin(angle)));
	}
	const std::unique_ptr<ShapeSW> hull = make_shape<ConvexPolygonShapeSW>(points), box = make_shape<BoxShapeSW>(Vector3(10, 1, 10));
	const Contacts contacts(*hull, at(0, 0.9, 0), *box, at(0, -1, 0));
	Vector3 sum;
	// If the contacts were just eight corners in a row, their middle would be about 0.9 away from
	// the center. Spread all round they cancel out.
	for (const Contact &contact : contacts) {
		sum += contact.a;
	}
	// An empty list has to stop the test here, since the next line divides by its size.
	ASSERT_FALSE(contacts.empty());
	EXPECT_LT(Vector2(sum.x, sum.z).length() / contacts.size(), 0.1);
}

// Modelling tools leave points on edges. Wherever a face's corners begin, three on one line have no normal.
TEST(CollisionSolverSW, PointsOnEdgesChangeNoSide) {
	const std::unique_ptr<ShapeSW> box = make_shape<BoxShapeSW>(Vector3(0.25, 0.25, 0.25));
	for (int i = 0; i < 12; ++i) {
		// The two low bits choose the signs, and each group of four the axis along which the edge
		// runs. For i = 5 the first step gives (1, -1, 0) and the second (1, 0, -1), the middle of
		// an edge along y. The twelve values visit each edge of the cube once.
		Vector3 middle(i & 1 ? 1 : -1, i & 2 ? 1 : -1, 0);
		middle = i < 4 ? middle : i < 8 ? Vector3(middle.x, 0, middle.y) : Vector3(0, middle.x, middle.y);
		// The middle comes before the corners, so building the hull meets the superfluous point
		// first.
		Vector<Vector3> points = { middle };
		for (int j = 0; j < 8; ++j) {
			points.push_back(Vector3(j & 1 ? 1 : -1, j & 2 ? 1 : -1, j & 4 ? 1 : -1));
		}
		const std::unique_ptr<ShapeSW> hull = make_shape<ConvexPolygonShapeSW>(points);
		// The hull must have dropped the middle and kept the eight corners.
		EXPECT_EQ(PoolVector<Vector3>(hull->get_data()).size(), 8) << i;
		for (int side = 0; side < 6; ++side) {
			Transform above;
			// The side's half picks the axis and its remainder the sign. A small box centered at
			// 1.15 reaches in to 0.9, which is 0.1 deep in the cube, and its four corners must
			// bear it on each side.
			above.origin[side / 2] = side % 2 ? 1.15 : -1.15;
			const Contacts contacts(*box, above, *hull, Transform());
			EXPECT_EQ(contacts.size(), 4u) << i << " " << side;
		}
	}
}

// Everything that lies on a floor, 0.1 deep: how many points bear it, and how far from its center they are. Each contact must be as deep,
// with the caller's own shape first, in both orders and also far from the world's origin.
TEST(CollisionSolverSW, ContactsOfWhatLiesOnAFloor) {
	const Variant can = dictionary("radius", 0.5, "height", 2.0), pill = dictionary("radius", 0.5, "height", 1.0);
	const Vector<Vector3> cube = { Vector3(1, 1, 1), Vector3(1, 1, -1), Vector3(1, -1, 1), Vector3(1, -1, -1), Vector3(-1, 1, 1),
		Vector3(-1, 1, -1), Vector3(-1, -1, 1), Vector3(-1, -1, -1) };
	// The plane, the mesh and the hull have their top at their own origin. The box and the drum
	// have it 1 above, so they are lowered by that much in the table of floors.
	const std::unique_ptr<ShapeSW> plane = make_shape<PlaneShapeSW>(Plane(0, 1, 0, 0)), mesh = make_floor(10);
	const std::unique_ptr<ShapeSW> box = make_shape<BoxShapeSW>(Vector3(10, 1, 10));
	const std::unique_ptr<ShapeSW> drum = make_shape<CylinderShapeSW>(dictionary("radius", 10, "height", 2));
	const std::unique_ptr<ShapeSW> hull = make_shape<ConvexPolygonShapeSW>(
			Vector<Vector3>{ Vector3(9, 0, 9), Vector3(-9, 0, 9), Vector3(9, 0, -9), Vector3(-9, 0, -9), Vector3(0, -9, 0) });
	struct {
		const char *name;
		std::unique_ptr<ShapeSW> shape;
		// Of its center over its lowest point.
		real_t height;
		// Only a can standing on its end has different numbers: a plane gives three points of its
		// rim, a flat side eight.
		int points_on_plane;
		int points_on_box;
		// From the center to each contact, measured along the floor. For the box it is half the
		// diagonal of its bottom.
		real_t distance;
		Basis basis = Basis();
	} cases[] = {
		{ "ball", make_shape<SphereShapeSW>(0.5), 0.5, 1, 1, 0 },
		{ "box", make_shape<BoxShapeSW>(Vector3(1, 0.5, 1)), 0.5, 4, 4, std::sqrt(2.0f) },
		{ "box on an edge", make_shape<BoxShapeSW>(Vector3(1, 1, 1)), std::sqrt(2.0f), 2, 2, 1, Basis(Vector3(1, 0, 0), Math_PI / 4) },
		{ "hull", make_shape<ConvexPolygonShapeSW>(cube), 1, 4, 4, std::sqrt(2.0f) },
		{ "standing can", make_shape<CylinderShapeSW>(can), 1, 3, 8, 0.5 },
		{ "lying can", make_shape<CylinderShapeSW>(can), 0.5, 2, 2, 1, Basis(Vector3(1, 0, 0), Math_PI / 2) },
		{ "lying capsule", make_shape<CapsuleShapeSW>(pill), 0.5, 2, 2, 0.5 },
		{ "standing capsule", make_shape<CapsuleShapeSW>(pill), 1, 1, 1, 0, Basis(Vector3(1, 0, 0), Math_PI / 2) },
	};
	struct {
		const char *name;
		const ShapeSW &shape;
		real_t height;
	} floors[] = { { "plane", *plane, 0 }, { "box", *box, -1 }, { "mesh", *mesh, 0 }, { "drum", *drum, -1 }, { "hull", *hull, 0 } };
	for (const auto &floor : floors) {
		for (const auto &c : cases) {
			// Near 3000 neighbouring floats are about 0.00024 apart. A method that loses more than
			// a few of those steps breaks the tolerance of 0.002 below.
			for (const real_t offset : { 0.0, 3000.0 }) {
				SCOPED_TRACE(std::string(c.name) + " on " + floor.name + " at " + std::to_string(int(offset)));
				const Transform floor_transform = at(offset, floor.height, offset);
				// Off the line between the floor's triangles.
				const Transform transform(c.basis, Vector3(offset + 2, c.height - real_t(0.1), offset + 4));
				const Contacts contacts(*c.shape, transform, floor.shape, floor_transform);
				// The same pair the other way round must give as many contacts, with a and b
				// exchanged.
				const Contacts swapped(floor.shape, floor_transform, *c.shape, transform);
				ASSERT_EQ(contacts.size(), swapped.size());
				// Eight points on a flat side mark the standing can. Two round ends on each other
				// give three points, as on the plane.
				const bool is_plane = &floor.shape == plane.get(), is_can_on_drum = &floor.shape == drum.get() && c.points_on_box == 8;
				EXPECT_EQ(int(contacts.size()), is_plane || is_can_on_drum ? c.points_on_plane : c.points_on_box);
				EXPECT_TRUE(contacts.collided && swapped.collided);
				for (size_t i = 0; i < contacts.size(); ++i) {
					const auto [a, b] = contacts[i];
					// The point on the thing is its lowest, 0.1 under the floor, while the point
					// on the floor is at its surface.
					EXPECT_NEAR(a.y, -0.1, 0.002);
					EXPECT_NEAR(b.y, 0, 0.002);
					EXPECT_NEAR(Vector2(a.x - transform.origin.x, a.z - transform.origin.z).length(), c.distance, 0.002);
					EXPECT_NEAR(swapped[i].b.y, -0.1, 0.002);
					EXPECT_NEAR(swapped[i].a.y, 0, 0.002);
				}
				// Raised by 0.15 from a depth of 0.1, the thing hangs 0.05 over the floor. So a
				// margin of 0.04 must not reach it, and one of 0.06 must.
				const Transform above(c.basis, transform.origin + Vector3(0, 0.15, 0));
				EXPECT_FALSE(Contacts(*c.shape, above, floor.shape, floor_transform).collided);
				for (const real_t margin : { 0.04, 0.06 }) {
					// Without a callback the solver only says whether the two meet.
					EXPECT_EQ(CollisionSolverSW::solve_static(
									  c.shape.get(), above, &floor.shape, floor_transform, nullptr, nullptr, nullptr, margin),
							margin > 0.05f);
				}
			}
		}
	}
}

// A ray pushes its end out of what it reaches: back along itself, or along the normal of a slope.
TEST(CollisionSolverSW, RaysPushTheirEnds) {
	const std::unique_ptr<ShapeSW> stick = make_shape<RayShapeSW>(dictionary("length", 2, "slips_on_slope", false));
	const std::unique_ptr<ShapeSW> ski = make_shape<RayShapeSW>(dictionary("length", 2, "slips_on_slope", true));
	const std::unique_ptr<ShapeSW> box = make_shape<BoxShapeSW>(Vector3(4, 1, 4)), floor = make_floor(5);
	// The quarter turn points the ray's z axis straight down. From a height of 1.5 and with a
	// length of 2, it ends at y = -0.5.
	const Transform down(Basis(Vector3(1, 0, 0), Math_PI / 2), Vector3(0.5, 1.5, 1));
	const Transform slope(Basis(Vector3(0, 0, 1), Math_PI / 4), Vector3());

	const Contacts straight(*stick, down, *box, at(0, -1, 0));
	ASSERT_EQ(straight.size(), 1u);
	// The first point is the ray's end. The second is where the ray enters the box, straight above
	// it, as this ray doesn't slip.
	EXPECT_TRUE(straight[0].a.is_equal_approx(Vector3(0.5, -0.5, 1)));
	EXPECT_TRUE(straight[0].b.is_equal_approx(Vector3(0.5, 0, 1)));

	// The slope runs through (0.5, 0.5, 1), one above the end of the ray.
	const Vector3 normal = Vector3(-1, 1, 0).normalized();
	for (const bool is_upside_down : { false, true }) {
		// Turned over, the triangles face away from the ray. The push must still go up the slope's
		// outer side, so the same values are expected.
		const Transform transform = is_upside_down ? slope * Transform(Basis(Vector3(0, 0, 1), Math_PI)) : slope;
		const Contacts slipping(*floor, transform, *ski, down);
		ASSERT_EQ(slipping.size(), 1u);
		EXPECT_TRUE(slipping[0].b.is_equal_approx(Vector3(0.5, -0.5, 1)));
		// The push goes along the normal but keeps the length of 1 measured along the ray. The
		// nearest point of the slope would be only about 0.71 away.
		EXPECT_TRUE(slipping[0].a.is_equal_approx(Vector3(0.5, -0.5, 1) + normal));
	}
	// The box's top is now at y = -1, half a unit under the ray's end.
	EXPECT_FALSE(Contacts(*stick, down, *box, at(0, -2, 0)).collided);
	// Two rays don't push each other, even in the same place.
	EXPECT_FALSE(Contacts(*stick, down, *ski, down).collided);
}

TEST(CollisionSolverSW, DistancesAndClosestPoints) {
	const std::unique_ptr<ShapeSW> ball = make_shape<SphereShapeSW>(0.5), box = make_shape<BoxShapeSW>(Vector3(1, 1, 1));
	const std::unique_ptr<ShapeSW> plane = make_shape<PlaneShapeSW>(Plane(0, 1, 0, 0)), floor = make_floor(5);
	const std::unique_ptr<ShapeSW> nothing = std::make_unique<ConvexPolygonShapeSW>();
	{
		Silence silence;
		// A convex shape without points: later cases expect it to be apart from the ball and to
		// collide with nothing.
		nothing->set_data(Vector<Vector3>());
	}
	struct {
		const ShapeSW &a;
		Transform ta;
		const ShapeSW &b;
		Transform tb;
		// The expected answer. It is false for shapes that overlap or touch, and also for a floor
		// given first, even with the ball nine units above it. The points are compared only where
		// it is true.
		bool is_apart;
		Vector3 on_a;
		Vector3 on_b;
	} cases[] = {
		{ *ball, at(3, 0, 0), *ball, at(0, 0, 0), true, Vector3(2.5, 0, 0), Vector3(0.5, 0, 0) },
		{ *ball, at(5003, 0, 7000), *ball, at(5000, 0, 7000), true, Vector3(5002.5, 0, 7000), Vector3(5000.5, 0, 7000) },
		{ *ball, at(0, 2, 0.5), *box, at(0, 0, 0), true, Vector3(0, 1.5, 0.5), Vector3(0, 1, 0.5) },
		{ *ball, at(0, 1.4, 0), *box, at(0, 0, 0), false, Vector3(), Vector3() },
		{ *ball, at(0, 2, 0), *plane, at(0, 1, 0), true, Vector3(0, 1.5, 0), Vector3(0, 1, 0) },
		{ *plane, at(0, 1, 0), *ball, at(0, 2, 0), true, Vector3(0, 1, 0), Vector3(0, 1.5, 0) },
		{ *plane, at(0, 1, 0), *ball, at(0, 1.5, 0), false, Vector3(), Vector3() },
		{ *ball, at(2, 0.4, 2), *floor, at(0, 0, 0), false, Vector3(), Vector3() },
		{ *floor, at(0, 0, 0), *ball, at(2, 9, 2), false, Vector3(), Vector3() },
		// No triangle near it.
		{ *ball, at(2, 3, 2), *floor, at(0, 0, 0), true, Vector3(), Vector3() },
		{ *ball, at(2, 3, 2), *nothing, at(2, 3, 2), true, Vector3(), Vector3() },
	};
	for (const auto &c : cases) {
		SCOPED_TRACE(&c - cases);
		// The points begin at zero, which is also what is expected where no triangle is near or
		// the hull is empty.
		Vector3 points[2];
		EXPECT_EQ(CollisionSolverSW::solve_distance(&c.a, c.ta, &c.b, c.tb, points), c.is_apart);
		// Leaving out the points must not change the answer.
		EXPECT_EQ(CollisionSolverSW::solve_distance(&c.a, c.ta, &c.b, c.tb, nullptr), c.is_apart);
		if (c.is_apart) {
			EXPECT_LT(points[0].distance_to(c.on_a), 0.002);
			EXPECT_LT(points[1].distance_to(c.on_b), 0.002);
		}
	}
	Vector3 points[2];
	// The same ball and floor gave no points in the table. This box reaches from y = -1 to 4 and
	// takes in both, so the triangle below is found and the nearest point is straight under the
	// ball.
	const AABB hint(Vector3(1, -1, 1), Vector3(2, 5, 2));
	EXPECT_TRUE(CollisionSolverSW::solve_distance(ball.get(), at(2, 3, 2), floor.get(), at(0, 0, 0), points, hint));
	EXPECT_LT(points[1].distance_to(Vector3(2, 0, 2)), 0.01);
	EXPECT_FALSE(Contacts(*box, at(0, 0, 0), *nothing, at(0, 0, 0)).collided);
}

// Static geometry keeps the scale of its node, also an uneven one.
TEST(CollisionSolverSW, UnevenScale) {
	const Vector<Vector3> wedge = { Vector3(-1, 0, -1), Vector3(1, 0, -1), Vector3(-1, 0, 1), Vector3(1, 0, 1), Vector3(-1, 1, -1),
		Vector3(-1, 1, 1) };
	// The wedge's upper side falls from y = 1 at x = -1 to 0 at x = 1. The mesh below has that one
	// side only, so both must give the same slope.
	const std::unique_ptr<ShapeSW> hull = make_shape<ConvexPolygonShapeSW>(wedge), box = make_shape<BoxShapeSW>(Vector3(0.1, 0.1, 0.1));
	Vector<Vector3> triangles = { Vector3(-1, 1, -1), Vector3(1, 0, -1), Vector3(1, 0, 1), Vector3(-1, 1, -1), Vector3(1, 0, 1),
		Vector3(-1, 1, 1) };
	const std::unique_ptr<ShapeSW> mesh = make_shape<ConcavePolygonShapeSW>(triangles);
	// Stretched along x, then turned, then flattened along y: the axes are not at right angles any more.
	const Basis basis = Basis(Vector3(0, 0, 1), 0.4).scaled(Vector3(1, 0.6, 1)) * Basis().scaled(Vector3(5, 1, 3));
	const Transform transform(basis, Vector3(10, 20, 30));
	// The corners are taken into the world first and the normal is made from them there. Turning
	// the shape's own normal with this basis would not leave it at a right angle to the slope.
	const Vector3 a = transform.xform(Vector3(-1, 1, -1)), b = transform.xform(Vector3(1, 0, -1)), c = transform.xform(Vector3(1, 0, 1));
	const Vector3 normal = Plane(a, b, c).normal, middle = transform.xform(Vector3(0, 0.5, 0));
	// Makes sure that the normal points out of the wedge, as the box is placed along it.
	ASSERT_GT(normal.y, 0.5);
	// The small box gets its y axis along the normal and its x axis down the slope, so it lies
	// flat with four corners.
	const Basis along_slope = Basis::from_columns((b - a).normalized(), normal, (b - a).normalized().cross(normal));
	for (const ShapeSW *slope : { hull.get(), mesh.get() }) {
		// The box is 0.1 from center to side, so at 0.09 it is 0.01 deep, and at 0.11 below it is
		// as far clear. An error in scale of a tenth would show.
		const Contacts touching(*box, Transform(along_slope, middle + normal * real_t(0.09)), *slope, transform);
		ASSERT_GE(touching.size(), 4u);
		for (const Contact &contact : touching) {
			// The way from the box's point to the slope's must be along the true normal, with no
			// sideways part.
			EXPECT_LT((contact.b - contact.a).distance_to(normal * real_t(0.01)), 0.0005);
		}
		EXPECT_FALSE(Contacts(*box, Transform(along_slope, middle + normal * real_t(0.11)), *slope, transform).collided);
	}
}

// Planes, rays and concave shapes have to be turned away by the axis test itself, before it looks
// for a function for the pair. Two faces pass those checks but have no such function.
TEST(CollisionSolverSW, RefusesWhatHasNoAxes) {
	const std::unique_ptr<ShapeSW> ball = make_shape<SphereShapeSW>(1), plane = make_shape<PlaneShapeSW>(Plane(0, 1, 0, 0));
	const std::unique_ptr<ShapeSW> ray = make_shape<RayShapeSW>(dictionary("length", 1, "slips_on_slope", false)), floor = make_floor(1);
	const std::unique_ptr<ShapeSW> face = make_face(Vector3(), Vector3(1, 0, 0), Vector3(0, 0, 1));
	struct {
		const ShapeSW &a;
		const ShapeSW &b;
		const char *condition;
	} cases[] = {
		{ *plane, *ball, "type_A == PhysicsServer::SHAPE_PLANE" },
		{ *ball, *plane, "type_B == PhysicsServer::SHAPE_PLANE" },
		{ *ray, *ball, "type_A == PhysicsServer::SHAPE_RAY" },
		{ *ball, *ray, "type_B == PhysicsServer::SHAPE_RAY" },
		{ *floor, *ball, "p_shape_A->is_concave()" },
		{ *ball, *floor, "p_shape_B->is_concave()" },
		{ *face, *face, "!collision_func" },
	};
	Silence silence;
	Reports reports;
	for (const auto &c : cases) {
		EXPECT_FALSE(sat_calculate_penetration(&c.a, Transform(), &c.b, Transform(), nullptr, nullptr, false, nullptr, 0, 0));
		// The whole report is compared, so there must be just one and it must name the right
		// condition. Taking it also empties the list for the next case.
		EXPECT_EQ(reports.take(), "sat_calculate_penetration: Condition \"" + std::string(c.condition) + "\" is true. Returned: false");
	}

	// Nonsense as a place: an answer of some kind, and no harm.
	const std::unique_ptr<ShapeSW> can = make_shape<CylinderShapeSW>(dictionary("radius", 1, "height", 1));
	const std::unique_ptr<ShapeSW> hull =
			make_shape<ConvexPolygonShapeSW>(Vector<Vector3>{ Vector3(), Vector3(1, 0, 0), Vector3(0, 1, 0), Vector3(0, 0, 1) });
	// Not a number, infinite, so large that squares overflow, and zero, which shrinks the shape to
	// a point.
	for (const real_t number : { real_t(NAN), real_t(INFINITY), real_t(1e30), real_t(0) }) {
		const Transform transform(Basis() * number, Vector3(number, 0, number));
		for (const ShapeSW *a : { ball.get(), can.get(), hull.get(), ray.get(), plane.get(), floor.get() }) {
			for (const ShapeSW *b : { ball.get(), can.get(), hull.get(), ray.get(), plane.get(), floor.get() }) {
				Vector3 points[2];
				// The results are thrown away. These calls only have to return, with the bad
				// transform on the first shape here and on the second for the distances.
				Contacts(*a, transform, *b, Transform(), 0.1);
				CollisionSolverSW::solve_distance(a, Transform(), b, transform, points);
				CollisionSolverSW::solve_distance(a, Transform(), b, transform, nullptr);
			}
		}
	}
}

TEST(CollisionSolverSW, CylindersStandOnHills) {
	PhysicsWorld world;
	// The ground rises by at most about 0.5 per unit, so its normals have a y of at least about
	// 0.89.
	const auto get_corner = [](int p_x, int p_z) { return Vector3(p_x, std::sin(p_x * 0.7) * 0.5 + std::cos(p_z * 0.9) * 0.4, p_z); };
	Vector<Vector3> faces;
	// A grid of 10 by 10 squares with two triangles each. Neighbours share their corners, so there
	// are many inner edges the cylinder could catch on.
	for (int x = -5; x < 5; ++x) {
		for (int z = -5; z < 5; ++z) {
			const Vector3 a = get_corner(x, z), b = get_corner(x + 1, z), c = get_corner(x + 1, z + 1), d = get_corner(x, z + 1);
			for (const Vector3 &corner : { a, b, c, a, c, d }) {
				faces.push_back(corner);
			}
		}
	}
	world.add_body(PhysicsServer::BODY_MODE_STATIC, world.shape<ConcavePolygonShapeSW>(faces));
	BodySW *body =
			world.add_body(PhysicsServer::BODY_MODE_KINEMATIC, world.shape<CylinderShapeSW>(dictionary("radius", 0.4, "height", 1.6)));
	world.step();
	for (int i = 0; i < 100; ++i) {
		// The starts form a grid of 10 by 10 from -3.6 to 3.6, so with a radius of 0.4 the
		// cylinder stays over the ground. Its bottom goes from 2.2 down to -1.8, while the hills
		// lie between -0.9 and 0.9, so it must hit.
		const Transform start(Basis(), Vector3(i % 10 * 0.8 - 3.6, 3, i / 10 * 0.8 - 3.6));
		PhysicsServer::MotionResult result;
		EXPECT_TRUE(world.space->body_test_motion(body, start, Vector3(0, -4, 0), true, 0.001, &result, true)) << i;
		// A lower value would mean a normal that points sideways from an inner edge or from the
		// cylinder's side, not up from a hill.
		EXPECT_GT(result.collision_normal.y, 0.7) << i;
	}
}

// Dropped a little askew, everything comes to rest on every kind of ground, at the height it should lie at.
TEST(CollisionSolverSW, EverythingComesToRest) {
	PoolVector<real_t> heights;
	for (int i = 0; i < 21 * 21; ++i) {
		heights.push_back(0);
	}
	Dictionary flat = dictionary("width", 21, "depth", 21);
	flat["heights"] = heights;
	Vector<Vector3> octagon;
	for (int i = 0; i < 8; ++i) {
		octagon.push_back(Vector3(std::cos(i * Math_PI / 4), 0.5, std::sin(i * Math_PI / 4)));
		// The corner just added is mirrored downwards, which makes a prism of height 1 with eight
		// corners at each end.
		octagon.push_back(octagon[octagon.size() - 1] * Vector3(1, -1, 1));
	}
	// Each ground gets a world of its own, so nothing is left over from the one before.
	for (int ground = 0; ground < 6; ++ground) {
		PhysicsWorld world;
		ShapeSW *grounds[] = { world.shape<PlaneShapeSW>(Plane(0, 1, 0, 0)), world.box(10, 1, 10),
			world.shape<ConcavePolygonShapeSW>(make_floor(10)->get_data()), world.shape<HeightMapShapeSW>(flat),
			world.shape<CylinderShapeSW>(dictionary("radius", 15, "height", 2)),
			world.shape<ConvexPolygonShapeSW>(Vector<Vector3>{
					Vector3(12, 0, 12), Vector3(-12, 0, 12), Vector3(12, 0, -12), Vector3(-12, 0, -12), Vector3(0, -9, 0) }) };
		// The box and the cylinder have their origin in the middle, 1 under their top. Lowering
		// them by that puts each ground's surface at y = 0.
		const real_t top = ground == 1 || ground == 4 ? 1 : 0;
		world.add_body(PhysicsServer::BODY_MODE_STATIC, grounds[ground], Vector3(0, -top, 0));
		const Variant can = dictionary("radius", 0.5, "height", 1.4);
		struct {
			const char *name;
			ShapeSW *shape;
			// The height of the center when the thing lies still. For the standing can it is half
			// of 1.4, for the lying one the radius.
			real_t height;
			Basis basis = Basis();
		} things[] = {
			{ "box", world.box(0.5, 0.3, 0.4), 0.3 },
			{ "ball", world.shape<SphereShapeSW>(0.5), 0.5 },
			{ "lying capsule", world.shape<CapsuleShapeSW>(can), 0.5 },
			{ "standing can", world.shape<CylinderShapeSW>(can), 0.7 },
			{ "lying can", world.shape<CylinderShapeSW>(can), 0.5, Basis(Vector3(1, 0, 0), Math_PI / 2) },
			{ "hull", world.shape<ConvexPolygonShapeSW>(octagon), 0.5 },
		};
		std::vector<BodySW *> bodies;
		for (const auto &thing : things) {
			// The tilt of 0.05 is about a level axis that is not along x or z, and comes after the
			// thing's own turn. No side lands flat, so the contacts have to set it right.
			const Basis basis = Basis(Vector3(0.6, 0, 0.8), 0.05) * thing.basis;
			// The count of bodies so far serves as the index, which sets them 3 apart from x =
			// -7.3 to 7.7. That is far enough that they don't disturb each other.
			bodies.push_back(world.add_body(PhysicsServer::BODY_MODE_RIGID, thing.shape,
					Transform(basis, Vector3(bodies.size() * 3.0 - 7.3, thing.height + 0.15, 0.4))));
		}
		// These 900 steps leave time for the fall, the rocking and falling asleep.
		world.step(60 * 15);
		for (size_t i = 0; i < bodies.size(); ++i) {
			SCOPED_TRACE(std::string(things[i].name) + " on ground " + std::to_string(ground));
			EXPECT_NEAR(bodies[i]->get_transform().origin.y, things[i].height, 0.02);
			// At the right height it must also have gone to sleep. Contacts that jump about from
			// step to step would keep it awake.
			EXPECT_FALSE(bodies[i]->is_active());
		}
	}
}
