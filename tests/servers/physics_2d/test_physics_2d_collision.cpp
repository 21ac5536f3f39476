/*
 * Checks CollisionSolver2DSW against answers reached by other ways: a search over directions, the
 * separate segments that make up an outline, and contacts known from plain geometry. A Side
 * bundles what the solver takes for one of its two shapes, and solve() unpacks two Sides into one
 * call and gathers the contacts in a vector if one is given. The random tests use generators with
 * fixed seeds, so a round that fails will fail again in the next run. The other tests fix exact
 * places, contacts and separating axes, often with the two shapes in both orders.
 */
#include "core/algorithms/random_pcg.h"
#include "servers/physics_2d/collision/collision_solver_2d_sw.h"
#include "servers/physics_2d/collision/shape_2d_sw.h"
#include "tests/reports.h"

#include <gtest/gtest.h>
#include <vector>

namespace {

struct Contact {
	Vector2 a;
	Vector2 b;
};

// The shape is borrowed, so whatever it points to has to outlive the Side. Motion and margin
// default to none, which lets a resting shape be written as { shape, transform }.
struct Side {
	const Shape2DSW *shape;
	Transform2D transform;
	Vector2 motion = {};
	real_t margin = 0;

	// How far the shape, with its way and margin, reaches along a direction.
	real_t get_reach(const Vector2 &p_direction) const {
		// The direction has to be of length 1: the margin is added as a plain distance, and would
		// be out of scale with the projection otherwise. The near end, min, isn't needed, as the
		// reach to the other side is asked for with the opposite direction.
		real_t min, max;
		shape->project_cast_onto_axis(motion, p_direction, transform, min, max);
		return max + margin;
	}
};

bool solve(const Side &p_a, const Side &p_b, std::vector<Contact> *r_contacts = nullptr, Vector2 *r_axis = nullptr) {
	// Captures nothing, so that it converts to the plain function pointer that the solver takes.
	// The vector travels through the untyped argument instead and is cast back here.
	const auto add = [](const Vector2 &p_point_a, const Vector2 &p_point_b, void *p_contacts) {
		static_cast<std::vector<Contact> *>(p_contacts)->push_back({ p_point_a, p_point_b });
	};
	// Without a vector the solver gets no callback at all, which is a case of its own: it then has
	// to say only whether the shapes touch. The tests use both ways and compare them.
	return CollisionSolver2DSW::solve(p_a.shape, p_a.transform, p_a.motion, p_b.shape, p_b.transform, p_b.motion,
			r_contacts ? CollisionSolver2DSW::ResultCallback(add) : nullptr, r_contacts, r_axis, p_a.margin, p_b.margin);
}

// Fills the shape on construction and turns into a pointer to it by itself, so that it can stand
// wherever a Side wants its shape, and be compared with such a pointer.
template <typename S>
struct Shape {
	S shape;
	explicit Shape(const Variant &p_data) { shape.set_data(p_data); }
	operator const Shape2DSW *() const { return &shape; }
};

PoolVector2Array points(std::initializer_list<Vector2> p_points) {
	PoolVector2Array array;
	for (const Vector2 &point : p_points) {
		array.push_back(point);
	}
	return array;
}

// The least way out of an overlap, found by trying every direction; below 0, the gap.
real_t search_depth(const Side &p_a, const Side &p_b) {
	const auto get_overlap = [&](real_t p_angle) {
		const Vector2 direction(std::cos(p_angle), std::sin(p_angle));
		// The first shape's far end minus the second one's near end: the way the second must go
		// along the direction to be clear. Two circles of radius 1 at x = 0 and x = 3 give 1 + (1
		// - 3) = -1 along +x, a gap of 1.
		return p_a.get_reach(direction) + p_b.get_reach(-direction);
	};
	real_t best_angle = 0, best = 1e20;
	// A coarse round of 256 directions, about 0.025 radians apart, comes first, as the overlap can
	// have several local minima and the halving below only refines the one it starts from.
	real_t step = real_t(Math_TAU) / 256;
	for (int i = 0; i < 256; ++i) {
		const real_t overlap = get_overlap(i * step);
		if (overlap < best) {
			best = overlap;
			best_angle = i * step;
		}
	}
	for (; step > 1e-6; step /= 2) {
		// Both neighbours are worked out from the old best angle before the loop body runs, so a
		// better first one doesn't shift the second.
		for (const real_t angle : { best_angle - step, best_angle + step }) {
			const real_t overlap = get_overlap(angle);
			if (overlap < best) {
				best = overlap;
				best_angle = angle;
			}
		}
	}
	return best;
}

} // namespace

// The test behind all pairs of shapes is only as good as its lists of axes. A missing one lets shapes collide at a distance, or
// pushes them apart the long way round.
TEST(CollisionSolver2D, no_pair_lacks_an_axis) {
	// The Rect2 merely carries the two ends: this segment goes from (-1, 0.5) to (2, -0.25).
	const Shape<SegmentShape2DSW> segment(Rect2(-1, 0.5, 2, -0.25));
	const Shape<CircleShape2DSW> circle(1.25);
	const Shape<RectangleShape2DSW> rectangle(Vector2(2, 0.75));
	const Shape<CapsuleShape2DSW> capsule(Vector2(0.5, 2.5));
	const Shape<ConvexPolygonShape2DSW> polygon(
			points({ Vector2(2, 0), Vector2(0.5, 1.5), Vector2(-1, 1.25), Vector2(-1.5, -0.5), Vector2(0.25, -1) }));
	const Shape2DSW *shapes[] = { segment, circle, rectangle, capsule, polygon };

	PcgGenerator random(7);
	const auto random_vector = [&](real_t p_range) { return Vector2(random.random(-p_range, p_range), random.random(-p_range, p_range)); };
	// 25 ordered pairs, 8 variants of motion and margin, 12 rounds for each combination. Round 130
	// has pair 5, a circle against a segment, and variant 5 = 1 + 4: the first shape moves and
	// both have margins. As 3 doesn't divide 200, 4 of the 12 rounds of a combination have i % 3
	// == 0.
	for (int i = 0; i < 25 * 8 * 12; ++i) {
		const int pair = i % 25, variant = i / 25 % 8;
		Side a{ shapes[pair / 5], Transform2D(random.random(-3.0f, 3.0f), Vector2(100, 50) + random_vector(3)) };
		Side b{ shapes[pair % 5], Transform2D(random.random(-3.0f, 3.0f), Vector2(100, 50)) };
		// Turned in a stretched body. Round shapes stay round.
		for (Side *side : { &a, &b }) {
			if (i % 3 == 0 && side->shape != circle && side->shape != capsule) {
				// Scales the x of both axes after the turn, so they are no longer square to each
				// other and a rectangle becomes a slanted parallelogram. Axes taken from the
				// unstretched shape would be wrong here.
				side->transform =
						Transform2D(side->transform[0] * Vector2(1.5, 1), side->transform[1] * Vector2(1.5, 1), side->transform[2]);
			}
		}
		a.motion = variant & 1 ? random_vector(2) : Vector2();
		b.motion = variant & 2 ? random_vector(2) : Vector2();
		a.margin = variant & 4 ? 0.4 : 0;
		b.margin = variant & 4 ? 0.2 : 0;

		const real_t depth = search_depth(a, b);
		std::vector<Contact> contacts;
		const bool touching = solve(a, b, &contacts);
		// When the shapes barely touch or barely miss, rounding decides, and either answer will
		// do.
		if (std::abs(depth) > 1e-3) {
			ASSERT_EQ(touching, depth > 0) << "round " << i << ", types " << a.shape->get_type() << " and " << b.shape->get_type();
			ASSERT_EQ(solve(a, b), touching);
		}
		if (touching) {
			real_t deepest = 0;
			// The longest contact has to match the least way out. If the solver reported a touch
			// without any contact, deepest would stay 0 and fail for all but the slightest
			// overlaps.
			for (const Contact &contact : contacts) {
				deepest = MAX(deepest, contact.a.distance_to(contact.b));
			}
			// An edge that is nearly a face counts as one.
			ASSERT_NEAR(deepest, depth, 0.03) << "round " << i << ", types " << a.shape->get_type() << " and " << b.shape->get_type();
		}
	}
}

// What the search in the outline's own coordinates leaves out, nothing else will find.
TEST(CollisionSolver2D, an_outline_collides_like_its_segments) {
	// Two points for each segment, so inner corners appear twice. The last segment has no length:
	// both of its ends are (3, 2).
	const PoolVector2Array ends = points({ Vector2(-4, 0), Vector2(-1, 1), Vector2(-1, 1), Vector2(0, -1), Vector2(0, -1), Vector2(3, 0),
			Vector2(3, 0), Vector2(3, 2), Vector2(3, 2), Vector2(3, 2) });
	const Shape<ConcavePolygonShape2DSW> outline(ends);
	const Shape<CapsuleShape2DSW> capsule(Vector2(0.25, 0.5));
	PcgGenerator random(3);
	int touching_count = 0;
	for (int round = 0; round < 2000; ++round) {
		const auto random_vector = [&] { return Vector2(random.random(-3.0f, 3.0f), random.random(-3.0f, 3.0f)); };
		Side mover{ capsule, Transform2D(random.random(-3.0f, 3.0f), Vector2(-70, 40) + random_vector()) };
		mover.motion = round % 2 ? random_vector() : Vector2();
		mover.margin = round % 3 ? 0.3 : 0;
		Side ground{ outline, Transform2D(random.random(-3.0f, 3.0f), Vector2(-70, 40)) };
		// Every fourth round stretches the outline by 1.5 and 0.5, unevenly; a circle or a
		// distance carried over into its own coordinates is then no longer round or equal in all
		// directions.
		ground.transform.scale_basis(Vector2(round % 4 ? 0.5 : 1.5, 0.5));
		ground.margin = round % 5 ? 0.2 : 0;

		bool expected = false;
		for (int i = 0; i < ends.size(); i += 2) {
			const Shape<SegmentShape2DSW> segment(Rect2(ends[i], ends[i + 1]));
			expected |= solve(mover, { segment, ground.transform, {}, ground.margin });
		}
		ASSERT_EQ(solve(mover, ground), expected) << round;
		ASSERT_EQ(solve(ground, mover), expected) << round;
		touching_count += expected;
	}
	// Both answers must come up often enough; if nearly all rounds touched or missed, the
	// comparison above would prove little.
	EXPECT_GT(touching_count, 500);
	EXPECT_LT(touching_count, 1900);
}

TEST(CollisionSolver2D, contacts_of_resting_shapes) {
	const Shape<LineShape2DSW> line(Array{ Vector2(0, -1), 0 });
	const Shape<SegmentShape2DSW> floor(Rect2(-5, 0, 5, 0));
	const Shape<ConcavePolygonShape2DSW> outline(points({ Vector2(-5, 0), Vector2(5, 0) }));
	// 100000 wide, with its top at y = 0 once it is placed at (0, 1). Contacts interpolated from
	// corners that far off could lose the digits that the exact comparisons below ask for.
	const Shape<RectangleShape2DSW> slab(Vector2(50000, 1));
	const Shape<RectangleShape2DSW> box(Vector2(1, 1));
	const Shape<CircleShape2DSW> ball(1);

	const Vector2 slab_center(0, 1);
	for (const Shape2DSW *ground :
			{ (const Shape2DSW *)line, (const Shape2DSW *)floor, (const Shape2DSW *)outline, (const Shape2DSW *)slab }) {
		SCOPED_TRACE(ground->get_type());
		const Side below{ ground, Transform2D(0, ground == slab ? slab_center : Vector2()) };
		for (const bool is_first : { true, false }) {
			std::vector<Contact> contacts;
			// The lower side lies at -0.75 + 1 = 0.25, so the box is a quarter deep in the ground,
			// with its corners at x = 1 and x = 3. Their order is left open, hence the sum of 4
			// below.
			const Side resting{ box, Transform2D(0, Vector2(2, -0.75)) };
			EXPECT_TRUE(is_first ? solve(resting, below, &contacts) : solve(below, resting, &contacts));
			ASSERT_EQ(contacts.size(), 2u);
			real_t x = 0;
			for (const Contact &contact : contacts) {
				// The first point of a contact belongs to the first shape given, so swapping the
				// shapes swaps the points.
				const Vector2 &on_box = is_first ? contact.a : contact.b, &on_ground = is_first ? contact.b : contact.a;
				EXPECT_EQ(on_box.y, 0.25f);
				EXPECT_EQ(on_ground, Vector2(on_box.x, 0));
				x += on_box.x;
			}
			EXPECT_EQ(x, 4);

			contacts.clear();
			const Side rolling{ ball, Transform2D(1, Vector2(2, -0.75)) };
			EXPECT_TRUE(is_first ? solve(rolling, below, &contacts) : solve(below, rolling, &contacts));
			ASSERT_EQ(contacts.size(), 1u);
			EXPECT_LT((is_first ? contacts[0].a : contacts[0].b).distance_to(Vector2(2, 0.25)), 1e-5);
			EXPECT_LT((is_first ? contacts[0].b : contacts[0].a).distance_to(Vector2(2, 0)), 1e-5);
		}
	}
}

TEST(CollisionSolver2D, rays) {
	Dictionary data;
	data["length"] = 2;
	data["slips_on_slope"] = false;
	const Shape<RayShape2DSW> ray(data);
	data["slips_on_slope"] = true;
	const Shape<RayShape2DSW> slipping(data);
	const Shape<SegmentShape2DSW> slope(Rect2(-5, -5, 5, 5));

	std::vector<Contact> contacts;
	// The ray goes from (1, 0) down to (1, 2) and crosses the slope at (1, 1), so 1 of its length
	// is too much. One that doesn't slip is pushed straight back along itself.
	EXPECT_TRUE(solve({ ray, Transform2D(0, Vector2(1, 0)) }, { slope, Transform2D() }, &contacts));
	EXPECT_TRUE(solve({ slope, Transform2D() }, { slipping, Transform2D(0, Vector2(1, 0)) }, &contacts));
	ASSERT_EQ(contacts.size(), 2u);
	EXPECT_EQ(contacts[0].a, Vector2(1, 2));
	EXPECT_EQ(contacts[0].b, Vector2(1, 1));
	// As far as along the ray, but square to the slope.
	EXPECT_LT(contacts[1].a.distance_to(Vector2(1 + Math_SQRT12, 2 - Math_SQRT12)), 1e-5);
	EXPECT_EQ(contacts[1].b, Vector2(1, 2));

	// It reaches further by the way that it goes, and no less when it draws back.
	const Transform2D above(0, Vector2(1, -1.5));
	Vector2 axis;
	// The tip is at y = 0.5 and the slope below it at y = 1. The axis tells what keeps them apart:
	// the ray's own direction.
	EXPECT_FALSE(solve({ ray, above }, { slope, Transform2D() }, nullptr, &axis));
	EXPECT_EQ(axis, Vector2(0, 1));
	// The motion's 1 along the ray brings the tip to 1.5, past the slope at x = 1.
	EXPECT_TRUE(solve({ ray, above, Vector2(3, 1) }, { slope, Transform2D() }));
	// The tip starts at 1.5, already through, and moving up by 3 doesn't undo that.
	EXPECT_TRUE(solve({ ray, Transform2D(0, Vector2(1, -0.5)), Vector2(0, -3) }, { slope, Transform2D() }));
}

TEST(CollisionSolver2D, what_never_touches) {
	const Shape<LineShape2DSW> line(Array{ Vector2(0, -1), 0 });
	const Shape<RayShape2DSW> ray(Dictionary{});
	const Shape<ConcavePolygonShape2DSW> outline(points({ Vector2(-5, 0), Vector2(5, 0) }));
	const Shape<SegmentShape2DSW> segment(Rect2(0, 0, 1, 0));
	const Shape<SegmentShape2DSW> dot(Rect2(0, 0, 0, 0));
	const Shape<CircleShape2DSW> circle(1);
	const ConvexPolygonShape2DSW no_polygon;
	const Transform2D here, further(0, Vector2(3, 0));
	// Comparisons of order with NAN are false, so a solver that only looks for a gap would never
	// find one and would take this for a touch.
	const Transform2D lost(0, Vector2(NAN, 0));

	Reports reports;
	const struct {
		Side a, b;
	} cases[] = {
		{ { line, here }, { line, here } },
		{ { line, here }, { ray, here } },
		{ { ray, here }, { ray, here } },
		{ { outline, here }, { outline, here } },
		// A feeler without length, in the middle of something.
		{ { ray, here }, { circle, here } },
		// On one line, but apart.
		{ { segment, here }, { segment, further } },
		{ { segment, here }, { dot, further } },
		{ { &no_polygon, here }, { circle, here } },
		{ { &no_polygon, here }, { &no_polygon, here } },
		{ { &no_polygon, here }, { line, here } },
		{ { &no_polygon, here }, { outline, here } },
		{ { circle, lost }, { circle, here } },
		{ { circle, lost }, { outline, here } },
	};
	for (const auto &[a, b] : cases) {
		std::vector<Contact> contacts;
		EXPECT_FALSE(solve(a, b, &contacts)) << a.shape->get_type() << " and " << b.shape->get_type();
		EXPECT_FALSE(solve(b, a, &contacts)) << b.shape->get_type() << " and " << a.shape->get_type();
		EXPECT_TRUE(contacts.empty());
	}
	EXPECT_EQ(reports.take(), "");
}

TEST(CollisionSolver2D, remembers_what_keeps_shapes_apart) {
	const Shape<CircleShape2DSW> circle(1);
	Vector2 axis;
	EXPECT_FALSE(solve({ circle, Transform2D(0, Vector2(0, 3)) }, { circle, Transform2D() }, nullptr, &axis));
	EXPECT_EQ(axis, Vector2(0, 1));
	std::vector<Contact> contacts;
	// They overlap now, and no contacts are asked for: the axis from the call before stays as it
	// was.
	EXPECT_TRUE(solve({ circle, Transform2D(0, Vector2(1, 0)) }, { circle, Transform2D() }, nullptr, &axis));
	EXPECT_EQ(axis, Vector2(0, 1));
	// With contacts asked for, the touch clears the axis.
	EXPECT_TRUE(solve({ circle, Transform2D(0, Vector2(1, 0)) }, { circle, Transform2D() }, &contacts, &axis));
	EXPECT_EQ(axis, Vector2());
}
