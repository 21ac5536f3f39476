/*
 * Checks the separating axis test against a brute search for the least depth between two convex
 * shapes. Each pair gets random poses, find_least_depth tries many directions through get_depth,
 * and sat_calculate_penetration supplies an axis that is measured by the same get_depth. Both
 * numbers thus come from the same projections, and only the choice of axis is judged. One Random
 * feeds the hull, the poses and the search in turn, so an additional draw anywhere changes all
 * later cases.
 */
#include "core/dictionary.h"
#include "core/math/random_pcg.h"
#include "core/variant.h"
#include "servers/physics/collision_solver_sat.h"
#include "tests/reports.h"

#include <gtest/gtest.h>
#include <memory>

namespace {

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

std::unique_ptr<ShapeSW> make_face(const Vector3 &p_a, const Vector3 &p_b, const Vector3 &p_c) {
	auto face = std::make_unique<FaceShapeSW>();
	face->vertex[0] = p_a;
	face->vertex[1] = p_b;
	face->vertex[2] = p_c;
	// The normal follows from the order of the corners, so swapping two of them turns the face
	// around.
	face->normal = Plane(p_a, p_b, p_c).normal;
	return face;
}

class Random {
	PcgGenerator _random{ 7 };

public:
	real_t number(real_t p_from, real_t p_to) { return p_from + (p_to - p_from) * _random.randf(); }
	Vector3 vector(real_t p_size) { return Vector3(number(-p_size, p_size), number(-p_size, p_size), number(-p_size, p_size)); }
	Vector3 direction() {
		Vector3 v;
		// Points outside the unit ball are drawn again, or directions would crowd towards the
		// corners of the cube. Very short vectors are dropped because they normalize poorly.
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
	// If A spans -1 to 1 and B spans 0.5 to 2.5, A must go 3.5 this way but only 0.5 the opposite
	// way, so the sign of the direction matters. A negative result means a gap wider than the
	// margin.
	return max_b - min_a + p_margin;
}

// The least depth of all directions, found by looking everywhere and then closer and closer around the best places.
real_t find_least_depth(
		const ShapeSW &p_a, const Transform &p_ta, const ShapeSW &p_b, const Transform &p_tb, real_t p_margin, Random &r_random) {
	struct Place {
		real_t depth = 1e10;
		Vector3 dir;
	};
	Place best[4];
	constexpr int DIRECTIONS = 400;
	for (int i = 0; i < DIRECTIONS; ++i) {
		// Equal steps in y, from 0.9975 down to -0.9975, cut the sphere into bands of equal area,
		// so the directions spread evenly.
		const real_t y = 1 - (i + real_t(0.5)) * 2 / DIRECTIONS, across = std::sqrt(1 - y * y), angle = i * real_t(2.399963);
		const Vector3 dir(across * std::cos(angle), y, across * std::sin(angle));
		const real_t depth = get_depth(p_a, p_ta, p_b, p_tb, p_margin, dir);
		// Replacing the worst of the four kept places leaves the four smallest depths at the end.
		Place *worst = std::max_element(best, best + 4, [](const Place &a, const Place &b) { return a.depth < b.depth; });
		if (depth < worst->depth) {
			*worst = { depth, dir };
		}
	}
	real_t least = 1e10;
	for (Place &place : best) {
		// The depth can have several valleys, so each place is refined by itself. The reach
		// shrinks over 35 sizes with 12 tries each, and every success moves the centre of the next
		// tries.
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

// For convex shapes the least depth over all directions is the truth: the test's axes must hold it, and none may be missing.
TEST(CollisionSolverSW, FindsTheLeastDepthOfEveryPair) {
	Random random;
	Vector<Vector3> points;
	for (int i = 0; i < 14; ++i) {
		// Scaling puts the points on an ellipsoid, where each of them is a true corner of the
		// hull.
		points.push_back(random.direction() * Vector3(0.9, 0.5, 0.7));
	}
	const std::unique_ptr<ShapeSW> shapes[] = { make_shape<SphereShapeSW>(0.5), make_shape<BoxShapeSW>(Vector3(0.5, 0.3, 0.8)),
		make_shape<CapsuleShapeSW>(dictionary("radius", 0.3, "height", 0.9)),
		make_shape<CylinderShapeSW>(dictionary("radius", 0.4, "height", 0.9)), make_shape<ConvexPolygonShapeSW>(points),
		make_face(Vector3(-1, 0, -0.5), Vector3(0.8, 0.1, -0.4), Vector3(0.1, 0, 0.9)) };
	const char *names[] = { "sphere", "box", "capsule", "cylinder", "hull", "face" };
	constexpr int ROUNDS = 60;
	for (int a = 0; a < 6; ++a) {
		// Each pair is tested in one order only, and the face is not paired with itself.
		for (int b = a; b < (a == 5 ? 5 : 6); ++b) {
			for (const real_t margin : { 0.0, 0.1 }) {
				int wrong = 0;
				real_t largest = 0;
				for (int i = 0; i < ROUNDS; ++i) {
					const Transform ta(Basis(random.direction(), random.number(0, 6)), random.vector(0.2));
					// Distances from 0.3 to 1.6 give both overlapping and separate pairs.
					const Transform tb(
							Basis(random.direction(), random.number(0, 6)), ta.origin + random.direction() * random.number(0.3, 1.6));
					const real_t least = find_least_depth(*shapes[a], ta, *shapes[b], tb, margin, random);
					Vector3 axis;
					const bool collided =
							sat_calculate_penetration(shapes[a].get(), ta, shapes[b].get(), tb, nullptr, nullptr, false, &axis, margin, 0);
					const real_t found = collided ? get_depth(*shapes[a], ta, *shapes[b], tb, margin, a <= b ? axis : -axis) : 0;
					// After a hit, the error is how much deeper the found axis is than the best
					// one. After a miss it is the overlap that was overlooked: a least depth of
					// 0.2 gives 0.2, while -0.1 gives 0.
					const real_t error = collided ? found - MAX(least, real_t(0)) : MAX(least, real_t(0));
					if (error > 0.004) {
						++wrong;
						largest = MAX(largest, error);
					}
				}
				// One check for all rounds keeps a failure to a single message with the pair, the
				// margin and the largest error.
				EXPECT_EQ(wrong, 0) << names[a] << " and " << names[b] << ", margin " << margin << ", off by " << largest;
			}
		}
	}
}
