// Questions to a 2D space, and tests of how far a body can go.
#include "core/algorithms/random_pcg.h"
#include "tests/servers/physics_2d/physics_2d_world.h"

using P2D = Physics2DServer;

// Each test asks a space that already holds a wall, through the direct state for rays, points and
// shapes, or through the server for the motions of a body. Bodies given to test_motion() are tried
// from the place passed in, not from where they are.
class Physics2DQueryTest : public Physics2DWorld {
protected:
	Physics2DDirectSpaceState *state = nullptr;
	RID wall, box, ball_shape;

	// A wall from x = 100 to 120 with its top at y = -50, and a shape to ask with.
	void SetUp() override {
		// Has to come first: the server and the space used below belong to the base class.
		Physics2DWorld::SetUp();
		wall = add_body(P2D::BODY_MODE_STATIC, add_box(Vector2(10, 50)), Vector2(110, 0));
		box = add_box(Vector2(10, 10));
		ball_shape = keep(server->circle_shape_create());
		server->shape_set_data(ball_shape, 10);
		step();
		state = server->space_get_direct_state(space);
	}

	P2D::MotionResult test_motion(const RID &p_body, const Vector2 &p_from, const Vector2 &p_motion, bool p_expected,
			bool p_infinite_inertia = true, real_t p_margin = 0.08) {
		// Checks the answer itself and hands back the details, so callers only look at what
		// matters to them. By default bodies that could be pushed don't count as obstacles,
		// because of the infinite inertia.
		P2D::MotionResult result;
		EXPECT_EQ(server->body_test_motion(p_body, Transform2D(0, p_from), p_motion, p_infinite_inertia, p_margin, &result), p_expected);
		return result;
	}
};

TEST_F(Physics2DQueryTest, RaysHitTheNearestAndLeaveOutWhatIsExcluded) {
	const RID near = add_area(box, Vector2(50, 0));
	server->area_attach_object_instance_id(near, 12345);
	step();
	Physics2DDirectSpaceState::RayResult hit;
	// The last two arguments let in bodies and areas. Left to their defaults, as below, areas are
	// passed through and the wall behind is hit.
	ASSERT_TRUE(state->intersect_ray(Vector2(), Vector2(200, 0), hit, Set<RID>(), 1, true, true));
	EXPECT_EQ(hit.rid, near);
	EXPECT_EQ(hit.collider_id, 12345u);
	// The number attached belongs to no object, so the hit has the id but nothing to point to.
	EXPECT_EQ(hit.collider, nullptr);
	EXPECT_EQ(hit.position, Vector2(40, 0));
	EXPECT_EQ(hit.normal, Vector2(-1, 0));
	ASSERT_TRUE(state->intersect_ray(Vector2(), Vector2(200, 0), hit));
	EXPECT_EQ(hit.rid, wall);
	EXPECT_EQ(hit.position, Vector2(100, 0));
	// Four ways to miss the wall: it is excluded, the mask has another layer, the ray ends 1 short
	// of it, or the ray has no length and so no direction.
	EXPECT_FALSE(state->intersect_ray(Vector2(), Vector2(200, 0), hit, Set<RID>{ wall }));
	EXPECT_FALSE(state->intersect_ray(Vector2(), Vector2(200, 0), hit, Set<RID>(), 2));
	EXPECT_FALSE(state->intersect_ray(Vector2(), Vector2(99, 0), hit));
	EXPECT_FALSE(state->intersect_ray(Vector2(), Vector2(), hit));

	// Turned and stretched, the normal still stands on the surface.
	server->body_set_state(wall, P2D::BODY_STATE_TRANSFORM, Transform2D(Math_PI / 4, Vector2(110, 0)));
	// No step has run since the wall was turned, so the query must already see its new place.
	ASSERT_TRUE(state->intersect_ray(Vector2(), Vector2(200, 0), hit));
	EXPECT_NEAR(hit.normal.x, -std::sqrt(0.5), 1e-5);
	EXPECT_NEAR(std::abs(hit.normal.y), std::sqrt(0.5), 1e-5);

	// The other shapes are still there when one has just gone.
	server->body_add_shape(wall, box, Transform2D(0, Vector2(0, 200)));
	server->body_set_state(wall, P2D::BODY_STATE_TRANSFORM, Transform2D());
	step();
	// The box was shape 1 and moves up to 0. The ray, again without a step in between, must find
	// it under its new index.
	server->body_remove_shape(wall, 0);
	ASSERT_TRUE(state->intersect_ray(Vector2(-50, 200), Vector2(50, 200), hit));
	EXPECT_EQ(hit.shape, 0);
}

TEST_F(Physics2DQueryTest, CastShapesStopBeforeWhatTheyMeetFirst) {
	PcgGenerator random(4);
	const auto vector = [&](float p_range) { return Vector2(random.random(-p_range, p_range), random.random(-p_range, p_range)); };
	const RID shapes[] = { box, ball_shape };
	for (int i = 0; i < 60; ++i) {
		const RID body = add_body(P2D::BODY_MODE_STATIC, shapes[i % 2], Vector2());
		server->body_set_state(body, P2D::BODY_STATE_TRANSFORM, Transform2D(i, vector(300)));
	}
	step();
	int hits = 0;
	for (int i = 0; i < 200; ++i) {
		const Transform2D from(i, vector(300));
		const Vector2 motion = vector(400);
		Physics2DDirectSpaceState::ShapeResult found[64];
		Set<RID> at_start;
		// A cast ignores what the shape touches where it starts, so these have to be left out of
		// the checks as well. The 64 places are enough for the 61 bodies in the space.
		for (int j = state->intersect_shape(shapes[i % 2], from, Vector2(), 0, found, 64); j-- > 0;) {
			at_start.insert(found[j].rid);
		}
		const auto touches = [&](real_t p_fraction, real_t p_margin) {
			// i serves as the angle in radians, the same as at the start: the shape moves along
			// but doesn't turn.
			const Transform2D there(i, from.get_origin() + motion * p_fraction);
			return state->intersect_shape(shapes[i % 2], there, Vector2(), p_margin, found, 1, at_start) > 0;
		};
		real_t safe, unsafe;
		ASSERT_TRUE(state->cast_motion(shapes[i % 2], from, motion, 0, safe, unsafe));
		for (int j = 0; j <= 16; ++j) {
			// Looks at 17 places from the start to the last free one. The slightly negative margin
			// shrinks the shape, so that mere grazing isn't taken for a hit.
			EXPECT_FALSE(touches(safe * j / 16, -0.01)) << i;
		}
		// It may have passed a corner in the last step.
		EXPECT_TRUE(safe == 1 || touches(unsafe, motion.length() / 256)) << i;
		// Makes sure that a good part of the casts met something; with free ways alone the checks
		// above would say little.
		hits += safe < 1;
	}
	EXPECT_GT(hits, 50);
}

TEST_F(Physics2DQueryTest, LongRaysHitTheNearestWhereverItIs) {
	// A leaning beam, whose rectangle begins long before the ray meets it, and posts behind each other.
	const RID beam = add_body(P2D::BODY_MODE_STATIC, add_box(Vector2(3000, 1)), Vector2(1500, 0));
	server->body_set_state(beam, P2D::BODY_STATE_TRANSFORM, Transform2D(0.1, Vector2(1500, 0)));
	// Added mostly from the far end, so a query that took the first hit it came upon would name
	// the wrong post.
	for (const real_t x : { 9000, 3000, 1400, 700, 250, 200 }) {
		add_body(P2D::BODY_MODE_STATIC, box, Vector2(x, 0));
	}
	step();
	Set<RID> passed;
	// The wall and the posts are met at their near sides, 10 before their centres. The beam,
	// turned by 0.1 about x = 1500 and 1 thick to each side, is met at 1500 - 1 / sin(0.1), about
	// 1490.
	for (const real_t x : { 100, 190, 240, 690, 1390, 1490, 2990, 8990 }) {
		Physics2DDirectSpaceState::RayResult hit;
		ASSERT_TRUE(state->intersect_ray(Vector2(), Vector2(1e6, 0), hit, passed)) << x;
		EXPECT_NEAR(hit.position.x, x, 0.1);
		// What was hit is left out of the next ray, which has to find the one behind it.
		passed.insert(hit.rid);
	}
}

TEST_F(Physics2DQueryTest, PointsAndShapesFindWhatTheyMeet) {
	Physics2DDirectSpaceState::ShapeResult results[4];
	const RID canvas_area = add_area(box, Vector2(110, 0));
	server->area_attach_canvas_instance_id(canvas_area, 7);
	server->area_set_pickable(canvas_area, false);
	step();
	const Set<RID> none;
	// The area lies over the wall. It counts only when areas are let in, and drops out again when
	// just pickable things are asked for.
	EXPECT_EQ(state->intersect_point(Vector2(110, 0), results, 4), 1);
	EXPECT_EQ(state->intersect_point(Vector2(110, 0), results, 4, none, 1, true, true), 2);
	EXPECT_EQ(state->intersect_point(Vector2(110, 0), results, 4, none, 1, true, true, true), 1);
	// The number of results never goes beyond the room given, even with none at all.
	EXPECT_EQ(state->intersect_point(Vector2(110, 0), results, 1, none, 1, true, true), 1);
	EXPECT_EQ(state->intersect_point(Vector2(110, 0), results, 0), 0);
	// The wall is attached to no canvas, so only the area is found on canvas 7, and nothing on
	// canvas 8.
	EXPECT_EQ(state->intersect_point_on_canvas(Vector2(110, 0), 7, results, 4, none, 1, true, true), 1);
	EXPECT_EQ(results[0].rid, canvas_area);
	EXPECT_EQ(state->intersect_point_on_canvas(Vector2(110, 0), 8, results, 4, none, 1, true, true), 0);

	const auto at = [](real_t p_x) { return Transform2D(0, Vector2(p_x, 0)); };
	// The radius is 10 and the wall begins at 100: from 91 the ball reaches 101, from 89 only 99.
	// A margin of 2 makes up for that.
	EXPECT_EQ(state->intersect_shape(ball_shape, at(91), Vector2(), 0, results, 4), 1);
	EXPECT_EQ(state->intersect_shape(ball_shape, at(89), Vector2(), 0, results, 4), 0);
	EXPECT_EQ(state->intersect_shape(ball_shape, at(89), Vector2(), 2, results, 4), 1);

	real_t safe = 0, unsafe = 0;
	EXPECT_TRUE(state->cast_motion(ball_shape, at(50), Vector2(80, 0), 0, safe, unsafe));
	// The gap is 40 of the 80 to go. The answer comes in steps of 1 / 256, or 0.0039, hence the
	// tolerance.
	EXPECT_NEAR(safe, 0.5, 0.004);
	EXPECT_FLOAT_EQ(unsafe - safe, 1 / 256.f);
	// The ball is in the wall from the start, so the wall doesn't stop it and the whole way counts
	// as free.
	EXPECT_TRUE(state->cast_motion(ball_shape, at(95), Vector2(80, 0), 0, safe, unsafe));
	EXPECT_EQ(safe, 1);

	Vector2 pairs[2];
	int count = -1;
	// A pair takes two places in the array: first the point on the shape asked about, whose side
	// is at 105, then the one on the wall at 100. Two boxes side to side have more contacts, but
	// there is room for one.
	EXPECT_TRUE(state->collide_shape(box, at(95), Vector2(), 0, pairs, 1, count));
	EXPECT_EQ(count, 1);
	EXPECT_EQ(pairs[0].x, 105);
	EXPECT_EQ(pairs[1].x, 100);
	Physics2DDirectSpaceState::ShapeRestInfo info;
	EXPECT_TRUE(state->rest_info(ball_shape, at(92), Vector2(), 0, &info));
	EXPECT_EQ(info.rid, wall);
	EXPECT_NEAR(info.normal.x, -1, 1e-5);
	// Overlaps by 0.001 only, too little to count as resting on the wall.
	EXPECT_FALSE(state->rest_info(ball_shape, at(90.001), Vector2(), 0, &info));

	const Silence silence;
	Reports reports;
	EXPECT_FALSE(state->cast_motion(RID(), at(0), Vector2(), 0, safe, unsafe));
	EXPECT_TRUE(reports.has("Physics2DDirectSpaceStateSW::cast_motion: Condition \"!shape\" is true. Returned: false"));
	// The wall is a body and not a shape, so looking it up as one fails just as for an empty RID.
	EXPECT_EQ(state->intersect_shape(wall, at(0), Vector2(), 0, results, 4), 0);
	EXPECT_TRUE(reports.has("intersect_shape: Condition \"!shape\" is true. Returned: 0"));
}

TEST_F(Physics2DQueryTest, MotionsStopAtWallsAndRecoverFromThem) {
	const RID body = add_body(P2D::BODY_MODE_KINEMATIC, box, Vector2());
	P2D::MotionResult result = test_motion(body, Vector2(), Vector2(50, 0), false);
	EXPECT_EQ(result.motion, Vector2(50, 0));
	EXPECT_EQ(result.remainder, Vector2());

	result = test_motion(body, Vector2(), Vector2(180, 0), true);
	// The box's right side meets the wall when its centre is at 90. Motion and remainder add up to
	// the 180 asked for, and the box must stop before the wall, never in it.
	EXPECT_NEAR(result.motion.x, 90, 1);
	EXPECT_LE(result.motion.x, 90);
	EXPECT_NEAR(result.remainder.x, 90, 1);
	EXPECT_EQ(result.collision_normal, Vector2(-1, 0));
	EXPECT_EQ(result.collider, wall);

	// First out of the wall, then on its way.
	result = test_motion(body, Vector2(92, 0), Vector2(-10, 0), false);
	// Starts 2 deep in the wall: the way out, -2, is part of the motion, together with the -10
	// asked for.
	EXPECT_NEAR(result.motion.x, -12, 0.1);
	// No motion at all still finds what it touches.
	result = test_motion(body, Vector2(90, 0), Vector2(), true);
	// At 90 the box touches the wall within the margin. A motion without length has no direction,
	// and dividing by that length would give NAN.
	EXPECT_FALSE(std::isnan(result.motion.x));

	// Several shapes: each is tested where the motion ends.
	server->body_add_shape(body, box, Transform2D(0, Vector2(-40, 0)));
	server->body_add_shape(body, box, Transform2D(0, Vector2(-40, -30)));
	// The first box overlaps the wall's right side at 120 by 1, while the two others, 40 to the
	// left, end 1 short of its left side. The body straddles the wall, and going left must be
	// stopped by it.
	result = test_motion(body, Vector2(129, 0), Vector2(-40, 0), true);
	EXPECT_EQ(result.collider, wall);

	const RID loose = add_body(P2D::BODY_MODE_RIGID, box, Vector2(0, 300));
	server->body_set_shape_metadata(loose, 0, "loose");
	// A rigid body gives way under infinite inertia, so the motion is free; in the next call,
	// without it, the same body stops it.
	test_motion(body, Vector2(0, 200), Vector2(0, 100), false);
	result = test_motion(body, Vector2(0, 200), Vector2(0, 100), true, false);
	EXPECT_EQ(String(result.collider_metadata), "loose");
	// The exception is entered on the other body, yet it holds for this one's motion too.
	server->body_add_collision_exception(loose, body);
	test_motion(body, Vector2(0, 200), Vector2(0, 100), false, false);

	const RID shapeless = add_body(P2D::BODY_MODE_KINEMATIC, RID(), Vector2());
	// Without shapes there is nothing to meet the wall with, and the motion comes back whole.
	EXPECT_EQ(test_motion(shapeless, Vector2(), Vector2(500, 0), false).motion, Vector2(500, 0));
	server->body_set_space(body, RID());
	const Silence silence;
	test_motion(body, Vector2(), Vector2(500, 0), false);
}

TEST_F(Physics2DQueryTest, OneWayPlatformsHoldFromAboveOnly) {
	const RID platform = add_body(P2D::BODY_MODE_STATIC, add_box(Vector2(50, 5)), Vector2(-200, 0));
	server->body_set_shape_as_one_way_collision(platform, 0, true, 1);
	const RID body = add_body(P2D::BODY_MODE_KINEMATIC, box, Vector2());
	// The platform's top is at -5, so the box stops with its centre at -15, 25 below its start.
	EXPECT_NEAR(test_motion(body, Vector2(-200, -40), Vector2(0, 60), true).motion.y, 25, 0.5);
	EXPECT_EQ(test_motion(body, Vector2(-200, 40), Vector2(0, -80), false).motion, Vector2(0, -80));
	// This one starts inside the platform, reaching from -2 to 18. It must neither be stopped nor
	// pushed out, or the motion would differ from what was asked.
	EXPECT_EQ(test_motion(body, Vector2(-200, 8), Vector2(0, -30), false).motion, Vector2(0, -30));

	// The same for bodies that the step moves.
	const RID above = add_body(P2D::BODY_MODE_RIGID, box, Vector2(-220, -30)),
			  below = add_body(P2D::BODY_MODE_RIGID, box, Vector2(-180, 40));
	// It rises to about -23 in half a second, clear of the platform, and then falls back onto it.
	// The two boxes are 40 apart along x and don't meet.
	server->body_set_state(below, P2D::BODY_STATE_LINEAR_VELOCITY, Vector2(0, -150));
	step(30);
	EXPECT_LT(get_position(below).y, -10);
	step(180);
	EXPECT_NEAR(get_position(above).y, -15, 1);
	EXPECT_NEAR(get_position(below).y, -15, 1);
}

TEST_F(Physics2DQueryTest, RaysLiftTheirBodyOutOfTheFloor) {
	const RID feeler = keep(server->ray_shape_create());
	Dictionary data;
	data["length"] = 20;
	server->shape_set_data(feeler, data);
	const RID body = add_body(P2D::BODY_MODE_KINEMATIC, feeler, Vector2(110, -60));
	// The second feeler stands at x = 105, still over the wall, so both report a hit.
	server->body_add_shape(body, feeler, Transform2D(0, Vector2(-5, 0)));
	step();
	P2D::SeparationResult results[4];
	Vector2 recovery;
	// The top of the wall is at -50: the ends lie 10 inside.
	EXPECT_EQ(server->body_test_ray_separation(body, Transform2D(0, Vector2(110, -60)), true, recovery, results, 4, 0.08), 2);
	EXPECT_NEAR(results[0].collision_depth, 10, 0.2);
	EXPECT_EQ(results[1].collision_local_shape, 1);
	// Both feelers ask for the same 10 up. The recovery mustn't add them, or the body would be
	// lifted by 20.
	EXPECT_NEAR(recovery.y, -10, 0.1);
	EXPECT_EQ(server->body_test_ray_separation(body, Transform2D(0, Vector2(110, -60)), true, recovery, results, 1, 0.08), 1);
	EXPECT_EQ(server->body_test_ray_separation(body, Transform2D(0, Vector2(0, 0)), true, recovery, results, 4, 0.08), 0);
	// Without a hit the recovery is set back to nothing, whatever the call before left in it.
	EXPECT_EQ(recovery, Vector2());
}

TEST_F(Physics2DQueryTest, FullCollectorsKeepTheDeepest) {
	Vector2 pairs[4];
	ShapeContactBuffer buffer;
	buffer.capacity = 2;
	buffer.pairs = pairs;
	// The depth of a contact is the distance between its two points; a negative number turns it
	// the other way.
	const auto add = [&](real_t p_depth) { Physics2DServerSW::shape_contact_callback(Vector2(0, p_depth), Vector2(), &buffer); };
	for (const real_t depth : { 1.f, 4.f, 2.f, 0.5f, 2.f }) {
		add(depth);
	}
	// The buffer fills with 1 and 4, then 2 takes the place of 1, the least deep, and 0.5 is
	// turned away. The last 2 is as deep as the least one kept and is still accepted, which makes
	// 4 in all.
	EXPECT_EQ(pairs[0].y, 2);
	EXPECT_EQ(pairs[2].y, 4);
	EXPECT_EQ(buffer.count, 2);
	EXPECT_EQ(buffer.accepted, 4);

	buffer = ShapeContactBuffer();
	buffer.capacity = 2;
	buffer.pairs = pairs;
	buffer.one_way_dir = Vector2(0, 1);
	buffer.one_way_depth = 3;
	for (const real_t depth : { 4.f, -1.f, 0.f, 2.f }) {
		add(depth);
	}
	EXPECT_EQ(buffer.count, 2);
	// 4 is deeper than the 3 allowed and -1 points against the direction, so both are counted as
	// rejected. 0, which has no direction, and 2 are kept.
	EXPECT_EQ(buffer.rejected_by_direction, 2);
	buffer.one_way_depth = 1e21;
	// With so large a depth, a contact against the direction is still not accepted, but it is no
	// longer counted as rejected either.
	add(-1);
	EXPECT_EQ(buffer.rejected_by_direction, 2);
	EXPECT_EQ(buffer.accepted, 2);
}
