/*
 * Runs the software 3D physics server through its public calls and checks what comes back, from
 * states and query results to the text of error reports. The fixture gives each test its own
 * server with one active space, a box shape that most bodies share and a listener for callbacks.
 * Tests build bodies with the fixture's helpers and let time pass with tick, which delivers
 * pending callbacks before it steps. Queries go through the space's direct state and need no step
 * first. Bodies, shapes and spaces are known by RID only, so a test may free one and go on asking
 * about it.
 */
#include "core/algorithms/random_pcg.h"
#include "core/object/class_db.h"
#include "servers/physics_3d/physics_server_sw.h"
#include "tests/reports.h"
#include "tests/servers/physics_3d/senseless_calls.h"

#include <gtest/gtest.h>
#include <thread>

// Calls what the test wants whenever the server calls back.
class PhysicsListener : public Object {
	OBJECT_CLASS(PhysicsListener, Object);

public:
	// May stay empty; calls are then only counted.
	std::function<void(const Variant **p_args, int p_count)> on_call;
	int calls = 0;

	// Takes the place of Object's lookup by name, so any method name given to the server arrives
	// here. That is why "on_body" and "integrate" are declared nowhere.
	Variant call(const StringName &p_method, const Variant **p_args, int p_argcount, Variant::CallError &r_error) override {
		r_error.error = Variant::CallError::CALL_OK;
		++calls;
		if (on_call) {
			on_call(p_args, p_argcount);
		}
		return Variant();
	}
};

class PhysicsServerTest : public testing::Test {
protected:
	PhysicsServer *server;
	RID space;
	RID box;
	// Owned by the fixture. It is a plain Object without a reference count, so TearDown has to
	// delete it.
	PhysicsListener *listener;

	void SetUp() override {
		server = memnew(PhysicsServerSW);
		server->init();
		space = server->space_create();
		server->space_set_active(space, true);
		// The vector holds half extents: the box is 2 wide and reaches 1 to each side of its
		// origin.
		box = make_shape(PhysicsServer::SHAPE_BOX, Vector3(1, 1, 1));
		listener = memnew(PhysicsListener);
	}
	void TearDown() override {
		memdelete(listener);
		server->finish();
		memdelete(server);
	}

	RID make_shape(PhysicsServer::ShapeType p_type, const Variant &p_data) {
		const RID shape = server->shape_create(p_type);
		server->shape_set_data(shape, p_data);
		return shape;
	}
	// The body gets its shape and its place before it enters the space, so it never shows up there
	// without a shape or at the origin by mistake.
	RID make_body(PhysicsServer::BodyMode p_mode, const RID &p_shape, const Vector3 &p_origin) {
		const RID body = server->body_create(p_mode);
		server->body_add_shape(body, p_shape);
		server->body_set_state(body, PhysicsServer::BODY_STATE_TRANSFORM, Transform(Basis(), p_origin));
		server->body_set_space(body, space);
		return body;
	}
	// A wall at x = 4 fills x from 3 to 5. Many expected numbers below come from this.
	RID make_wall(const Vector3 &p_origin) { return make_body(PhysicsServer::BODY_MODE_STATIC, box, p_origin); }
	Vector3 get_origin(const RID &p_body) { return Transform(server->body_get_state(p_body, PhysicsServer::BODY_STATE_TRANSFORM)).origin; }
	// Flushing comes first, so what a step finds is told to callbacks only by the next tick. A
	// test that waits for a callback needs at least tick(2). Sixty ticks are one second.
	void tick(int p_count = 1) {
		for (int i = 0; i < p_count; i++) {
			server->flush_queries();
			server->step(1.0 / 60);
		}
	}
};

TEST_F(PhysicsServerTest, sleepers_fall_through_what_ignores_them) {
	const RID floor = make_wall(Vector3());
	// The body's underside is at y = 1, just on top of the floor, so it has nowhere to fall and
	// two seconds are enough to send it to sleep.
	const RID body = make_body(PhysicsServer::BODY_MODE_RIGID, box, Vector3(0, 2, 0));
	tick(120);
	ASSERT_TRUE(bool(server->body_get_state(body, PhysicsServer::BODY_STATE_SLEEPING)));
	// The exception is set on the floor, not on the sleeper, which must still notice that its
	// support has gone.
	server->body_add_collision_exception(floor, body);
	tick(60);
	// One second of free fall is about 4.9, which takes the body from 2 to well below 0.
	EXPECT_LT(get_origin(body).y, 0);
}

TEST_F(PhysicsServerTest, owns_what_it_makes) {
	const RID a = make_wall(Vector3());
	const RID b = make_wall(Vector3(5, 0, 0));
	// Both views are fetched before anything is freed, because the test goes on using these same
	// pointers afterwards.
	PhysicsDirectBodyState *state = server->body_get_direct_state(a);
	Object *space_state = server->space_get_direct_state(space);
	Reports reports;
	const Silence silence;

	// A shape leaves every body before it goes.
	server->free(box);
	EXPECT_EQ(server->body_get_shape_count(a), 0);
	EXPECT_EQ(server->body_get_shape_count(b), 0);
	EXPECT_TRUE(reports.empty());
	server->free(box);
	EXPECT_EQ(reports.take(), "PhysicsServerSW::free: Method failed.: Invalid ID.");
	server->body_add_shape(a, box);
	// Two reports are expected: one from the RID lookup and one from the method that got no shape.
	EXPECT_TRUE(reports.has("RID_Owner") && reports.has("PhysicsServerSW::body_add_shape: Condition \"!shape\" is true."))
			<< reports.take();
	reports.take();

	// Scripts see the views and the server, but can't delete them.
	for (Object *object : { static_cast<Object *>(state), space_state, static_cast<Object *>(server) }) {
		// Called by name, as a script would. The objects are used again below, so a deletion here
		// would break the rest of the test.
		object->call("free");
		EXPECT_TRUE(reports.has("The object belongs to the engine and can't be freed."));
		reports.take();
	}

	// The view shows nothing once its body is gone, and bodies outlive their space.
	server->free(a);
	EXPECT_EQ(state->get_linear_velocity(), Vector3());
	EXPECT_FALSE(reports.take().empty());
	server->free(space);
	// Freeing the space takes b out of it but leaves b valid: it answers with a null RID and has
	// no direct state, without any report.
	EXPECT_TRUE(server->body_get_space(b).is_null());
	EXPECT_EQ(server->body_get_direct_state(b), nullptr);
	EXPECT_TRUE(reports.empty()) << reports.take();
	tick();
}

TEST_F(PhysicsServerTest, keeps_the_deepest_contacts) {
	Vector3 points[4];
	// Room for two pairs, none stored yet. Each pair takes two entries: pair 0 is points[0] and
	// points[1], pair 1 is points[2] and points[3].
	PhysicsServerSW::ContactPairCollector collector{ 2, 0, points };
	// Depths 1 and 3 fill the two places. The first 2 replaces the 1, the shallowest, and the
	// second 2 is no deeper than what is kept. This leaves 2 in pair 0 and 3 in pair 1.
	for (const real_t depth : { 1, 3, 2, 2 }) {
		PhysicsServerSW::collect_contact_pair(Vector3(), Vector3(depth, 0, 0), Vector3(1, 0, 0), &collector);
	}
	EXPECT_EQ(collector.amount, 2);
	EXPECT_EQ(points[1].x, 2);
	EXPECT_EQ(points[3].x, 3);
	// 1.5 is less than the shallowest depth kept, 2, so nothing changes.
	PhysicsServerSW::collect_contact_pair(Vector3(), Vector3(1.5, 0, 0), Vector3(1, 0, 0), &collector);
	EXPECT_EQ(points[1].x, 2);
}

TEST_F(PhysicsServerTest, tells_callbacks_and_lets_them_free_anything) {
	const RID body = make_body(PhysicsServer::BODY_MODE_RIGID, box, Vector3(0, 10, 0));
	// Its box begins at x = 4 while the area ends at x = 1, so the area must report only the first
	// body.
	const RID other = make_body(PhysicsServer::BODY_MODE_RIGID, box, Vector3(5, 10, 0));
	const RID area = server->area_create();
	server->area_add_shape(area, box);
	server->area_set_transform(area, Transform(Basis(), Vector3(0, 10, 0)));
	server->area_set_space(area, space);
	server->area_set_monitor_callback(area, listener, "on_body");
	server->body_attach_object_instance_id(body, 77);

	Vector<Array> calls;
	listener->on_call = [&](const Variant **p_args, int p_count) {
		Array arguments;
		for (int i = 0; i < p_count; i++) {
			// Copies the values, since the checks run after the callback has returned.
			arguments.push_back(*p_args[i]);
		}
		calls.push_back(arguments);
	};
	tick(2);
	ASSERT_EQ(calls.size(), 1);
	// The status, the body, the instance ID attached above, and the indices of the two shapes that
	// meet, both 0.
	EXPECT_EQ(String(Variant(calls[0])), vformat("[%d, %s, 77, 0, 0]", PhysicsServer::AREA_BODY_ADDED, Variant(body)));

	// One argument without user data, two with them.
	calls.clear();
	// Without a listener the area is silent, so only the force integration callbacks are counted
	// below.
	server->area_set_monitor_callback(area, nullptr, "");
	server->body_set_force_integration_callback(body, listener, "integrate", Variant());
	server->body_set_force_integration_callback(other, listener, "integrate", 5);
	tick(2);
	ASSERT_EQ(calls.size(), 2);
	// The sum is 1 + 2 whichever body is called first.
	EXPECT_EQ(calls[0].size() + calls[1].size(), 3);

	// A callback that frees its body, then one that frees the whole space.
	const Silence silence;
	listener->on_call = [&](const Variant **, int) {
		EXPECT_TRUE(server->is_flushing_queries());
		// The first call finds the body in its space and frees it. After that its RID has no
		// space, so the next call frees the space itself, in the middle of a flush.
		server->free(server->body_get_space(body).is_valid() ? body : space);
	};
	tick(3);
	EXPECT_FALSE(server->is_flushing_queries());
	// This body has lost its space by now and must still be freed normally.
	server->free(other);
}

TEST_F(PhysicsServerTest, answers_queries_about_a_space) {
	const RID near = make_wall(Vector3(4, 0, 0));
	const RID far = make_wall(Vector3(8, 0, 0));
	PhysicsDirectSpaceState *state = server->space_get_direct_state(space);

	PhysicsDirectSpaceState::RayResult ray;
	ASSERT_TRUE(state->intersect_ray(Vector3(), Vector3(20, 0, 0), ray));
	EXPECT_EQ(ray.rid, near);
	// The wall at x = 4 begins at x = 3, and the normal points back towards the start of the ray.
	EXPECT_EQ(ray.position, Vector3(3, 0, 0));
	EXPECT_EQ(ray.normal, Vector3(-1, 0, 0));
	// No instance ID was attached to the wall, so there is no object to return.
	EXPECT_EQ(ray.collider, nullptr);
	ASSERT_TRUE(state->intersect_ray(Vector3(), Vector3(20, 0, 0), ray, { near }));
	EXPECT_EQ(ray.rid, far);
	// The mask 2 has no bit in common with the layer the walls are on, so the ray passes both.
	EXPECT_FALSE(state->intersect_ray(Vector3(), Vector3(20, 0, 0), ray, {}, 2));
	EXPECT_FALSE(state->intersect_ray(Vector3(), Vector3(2, 0, 0), ray));

	// The other shapes are still there when one has just gone.
	const RID tower = make_wall(Vector3(0, 50, 0));
	server->body_add_shape(tower, box, Transform(Basis(), Vector3(0, 9, 0)));
	tick();
	server->body_remove_shape(tower, 0);
	// At y = 59 the ray can only meet the second box, which fills 58 to 60. Removing shape 0 moves
	// that box to index 0, and the query must find it without another tick.
	EXPECT_TRUE(state->intersect_ray(Vector3(-9, 59, 0), Vector3(9, 59, 0), ray));

	PhysicsDirectSpaceState::ShapeResult found[2];
	EXPECT_EQ(state->intersect_point(Vector3(4.5, 0.5, 0), found, 2), 1);
	EXPECT_EQ(found[0].rid, near);
	const Transform between(Basis(), Vector3(6, 0, 0));
	// The box fills x from 5 to 7 and just touches both walls. Touching counts as a hit.
	EXPECT_EQ(state->intersect_shape(box, between, 0, found, 2), 2);
	// Without an array for results the hits are still counted, up to the limit.
	EXPECT_EQ(state->intersect_shape(box, between, 0, nullptr, 1), 1);
	// Only the margin reaches.
	const Transform beside(Basis(), Vector3(4, 2.05, 0));
	// The wall's top is at y = 1 and the box begins at 1.05. A margin of 0.1 closes that gap of
	// 0.05.
	EXPECT_EQ(state->intersect_shape(box, beside, 0, found, 2), 0);
	EXPECT_EQ(state->intersect_shape(box, beside, 0.1, found, 2), 1);

	// The way to the nearest wall is 2 of 10, found to 1/256 of the motion. What touches at the start doesn't count.
	real_t safe, unsafe;
	PhysicsDirectSpaceState::ShapeRestInfo rest;
	ASSERT_TRUE(state->cast_motion(box, Transform(), Vector3(10, 0, 0), 0, safe, unsafe, {}, 1, true, false, &rest));
	EXPECT_LE(safe, 0.2);
	EXPECT_GE(unsafe, 0.2);
	EXPECT_FLOAT_EQ(unsafe - safe, 1.0 / 256);
	EXPECT_EQ(rest.rid, near);
	EXPECT_NEAR(rest.point.x, 3, 0.01);
	// Both walls are touched at the start and so ignored. The result is true though nothing stops
	// the box: it says that the query worked, and safe = 1 says that the way is free.
	ASSERT_TRUE(state->cast_motion(box, between, Vector3(10, 0, 0), 0, safe, unsafe));
	EXPECT_EQ(safe, 1);

	const Transform overlapping(Basis(), Vector3(2.5, 0, 0));
	// Four pairs of two points.
	Vector3 points[8];
	int pair_count = 0;
	EXPECT_TRUE(state->collide_shape(box, overlapping, 0, points, 4, pair_count));
	EXPECT_EQ(pair_count, 4);
	// The box reaches to x = 3.5 and the wall begins at 3, so the points of a pair lie 0.5 apart.
	EXPECT_NEAR(points[0].x - points[1].x, 0.5, 0.001);
	ASSERT_TRUE(state->rest_info(box, overlapping, 0, &rest));
	EXPECT_EQ(rest.rid, near);
	EXPECT_NEAR(rest.normal.x, -1, 0.001);
	EXPECT_FALSE(state->rest_info(box, Transform(), 0, &rest));

	EXPECT_EQ(state->get_closest_point_to_object_volume(far, Vector3(0, 0.5, 0)), Vector3(7, 0.5, 0));
	server->body_set_shape_disabled(far, 0, true);
	// With its only shape disabled the body has no volume, and the answer falls back to its
	// origin.
	EXPECT_EQ(state->get_closest_point_to_object_volume(far, Vector3()), Vector3(8, 0, 0));

	// As scripts call it, with a limit that nobody has memory for.
	Ref<PhysicsShapeQueryParameters> query;
	query.instance();
	query->set_shape_rid(box);
	query->set_transform(between);
	query->set_exclude({ far, far });
	EXPECT_EQ(query->get_exclude().size(), 1);
	// The limit must not decide how much memory is taken. Only the near wall is found, as the far
	// one is excluded.
	EXPECT_EQ(Array(state->call("intersect_shape", query, 2000000000)).size(), 1);
	query->set_transform(overlapping);
	// One pair comes back as two points.
	EXPECT_EQ(Array(state->call("collide_shape", query, 1)).size(), 2);
	EXPECT_EQ(Array(state->call("cast_motion", query, Vector3(0, 1, 0))).size(), 2);

	Reports reports;
	const Silence silence;
	EXPECT_EQ(Array(state->call("intersect_shape", query, -1)).size(), 0);
	reports.take();
	EXPECT_EQ(Array(state->call("intersect_shape", Ref<Reference>(), 1)).size(), 0);
	EXPECT_EQ(reports.take(),
			"PhysicsDirectSpaceState::_intersect_shape: Condition \"!p_shape_query.is_valid()\" is true. Returned: Array()");
	EXPECT_FALSE(state->cast_motion(RID(), Transform(), Vector3(), 0, safe, unsafe));
	EXPECT_TRUE(reports.has("PhysicsDirectSpaceStateSW::cast_motion: Condition \"!shape\" is true. Returned: false"));
}

TEST_F(PhysicsServerTest, cast_shapes_stop_before_what_they_meet_first) {
	// The fixed seed repeats the same scene in each run, so the index printed on failure leads
	// back to the same cast.
	PcgGenerator random(4);
	const auto vector = [&](float p_range) {
		return Vector3(random.random(-p_range, p_range), random.random(-p_range, p_range), random.random(-p_range, p_range));
	};
	// 20 by 20 squares of two triangles each. For example, i = 21 gives the corner (-9, 0, -9).
	// The height depends on x and z alone, so neighbouring triangles meet without gaps.
	PoolVector<Vector3> hills;
	for (int i = 0; i < 400; ++i) {
		const Vector3 corner(i % 20 - 10, 0, i / 20 - 10);
		for (const Vector3 &offset :
				{ Vector3(), Vector3(1, 0, 0), Vector3(0, 0, 1), Vector3(1, 0, 0), Vector3(1, 0, 1), Vector3(0, 0, 1) }) {
			const Vector3 point = corner + offset;
			hills.push_back(point + Vector3(0, std::sin(point.x) + std::cos(point.z), 0));
		}
	}
	make_body(PhysicsServer::BODY_MODE_STATIC, make_shape(PhysicsServer::SHAPE_CONCAVE_POLYGON, hills), Vector3());
	const RID shapes[] = { make_shape(PhysicsServer::SHAPE_BOX, Vector3(0.3, 0.5, 0.2)), make_shape(PhysicsServer::SHAPE_SPHERE, 0.4) };
	for (int i = 0; i < 60; ++i) {
		make_body(PhysicsServer::BODY_MODE_STATIC, shapes[i % 2], vector(9));
	}
	PhysicsDirectSpaceState *state = server->space_get_direct_state(space);
	int hits = 0;
	for (int i = 0; i < 200; ++i) {
		const Transform from(Basis(vector(1).normalized(), i), vector(9));
		const Vector3 motion = vector(10);
		// The space holds 61 bodies, 60 small ones and the hills, so 64 places are enough for
		// everything that could touch.
		PhysicsDirectSpaceState::ShapeResult found[64];
		// The cast ignores what it touches at the start, so the checks below have to leave out the
		// same bodies.
		Set<RID> at_start;
		for (int j = state->intersect_shape(shapes[i % 2], from, 0, found, 64); j-- > 0;) {
			at_start.insert(found[j].rid);
		}
		// Puts the shape at a fraction of the motion and asks for an overlap there, which checks
		// the cast by a separate query. A negative margin forgives slight contact, a positive one
		// a narrow miss.
		const auto touches = [&](real_t p_fraction, real_t p_margin) {
			const Transform there(from.basis, from.origin + motion * p_fraction);
			return state->intersect_shape(shapes[i % 2], there, p_margin, found, 1, at_start) > 0;
		};
		real_t safe, unsafe;
		PhysicsDirectSpaceState::ShapeRestInfo rest;
		ASSERT_TRUE(state->cast_motion(shapes[i % 2], from, motion, 0, safe, unsafe, {}, 1, true, false, &rest));
		// Samples 17 places from the start to the safe fraction, so that a cast which jumps over a
		// thin obstacle is caught.
		for (int j = 0; j <= 16; ++j) {
			EXPECT_FALSE(touches(safe * j / 16, -0.01)) << i;
		}
		if (safe < 1) {
			++hits;
			EXPECT_TRUE(touches(unsafe, 0.05)) << i;
			// The farthest corner of the box is about 0.62 from its centre, and the contact may
			// lie one search step further on, at most about 0.07.
			EXPECT_LT(rest.point.distance_to(from.origin + motion * safe), 0.8) << i;
		}
	}
	// Without this the checks for hits could be skipped in each round and the test would still
	// pass.
	EXPECT_GT(hits, 50);
}

TEST_F(PhysicsServerTest, finds_out_how_far_a_body_can_go) {
	const RID wall = make_wall(Vector3(4, 0, 0));
	const RID body = make_body(PhysicsServer::BODY_MODE_KINEMATIC, box, Vector3());
	PhysicsServer::MotionResult result;

	// False means that nothing was in the way: the box's front goes from x = 1 to 2 and the wall
	// begins at 3.
	EXPECT_FALSE(server->body_test_motion(body, Transform(), Vector3(1, 0, 0), true, &result));
	EXPECT_EQ(result.motion, Vector3(1, 0, 0));
	EXPECT_FALSE(server->body_test_motion(body, Transform(), Vector3(), true, &result));
	EXPECT_EQ(result.motion, Vector3());

	ASSERT_TRUE(server->body_test_motion(body, Transform(), Vector3(10, 0, 0), true, &result));
	EXPECT_EQ(result.collider, wall);
	EXPECT_NEAR(result.motion.x, 2, 10.0 / 256);
	// The way gone and the rest add up to the motion asked for.
	EXPECT_NEAR(result.motion.x + result.remainder.x, 10, 0.001);
	EXPECT_NEAR(result.collision_normal.x, -1, 0.001);
	// The call only tries the motion; the body itself stays where it was.
	EXPECT_EQ(get_origin(body), Vector3());

	// Each of four attempts takes a part of the overlap away.
	ASSERT_TRUE(server->body_test_motion(body, Transform(Basis(), Vector3(2.1, 0, 0)), Vector3(), true, &result));
	EXPECT_LT(result.motion.x, -0.08);
	EXPECT_GT(result.motion.x, -0.11);

	// The ray reaches 0.5 into the floor and lifts the body by that. Nobody pushes what can move when inertia is infinite.
	const RID floor = make_wall(Vector3(0, -2.5, 0));
	const RID ray = make_shape(PhysicsServer::SHAPE_RAY, Dictionary());
	Dictionary data;
	data["length"] = 2;
	data["slips_on_slope"] = false;
	server->shape_set_data(ray, data);
	const RID walker = server->body_create(PhysicsServer::BODY_MODE_KINEMATIC);
	// A quarter turn about x points the ray from +z down to -y. Its tip is at y = -2 and the
	// floor's top at -1.5.
	server->body_add_shape(walker, ray, Transform(Basis(Vector3(1, 0, 0), Math_PI / 2), Vector3()));
	server->body_set_space(walker, space);
	// The other body sits at the origin, where the ray starts, and would be found as well.
	server->body_add_collision_exception(walker, body);
	Vector3 recover;
	PhysicsServer::SeparationResult separations[2];
	ASSERT_EQ(server->body_test_ray_separation(walker, Transform(), true, recover, separations, 2, 0), 1);
	EXPECT_NEAR(recover.y, 0.5, 0.01);
	EXPECT_NEAR(separations[0].collision_depth, 0.5, 0.01);
	EXPECT_EQ(separations[0].collider, floor);
	EXPECT_EQ(server->body_test_ray_separation(walker, Transform(), true, recover, separations, 0, 0), 0);
	EXPECT_EQ(recover, Vector3());
	server->body_set_mode(floor, PhysicsServer::BODY_MODE_RIGID);
	EXPECT_EQ(server->body_test_ray_separation(walker, Transform(), true, recover, separations, 2, 0), 0);
}

TEST_F(PhysicsServerTest, nobody_creeps_down_a_platform_that_leans) {
	const RID slab = make_shape(PhysicsServer::SHAPE_BOX, Vector3(5, 0.5, 5)), ball = make_shape(PhysicsServer::SHAPE_SPHERE, 1);
	for (const real_t lean : { -0.6, 0.6 }) {
		// The platform leans once to each side, so that a drift in either direction shows.
		const RID platform = make_body(PhysicsServer::BODY_MODE_KINEMATIC, slab, Vector3());
		server->body_set_state(platform, PhysicsServer::BODY_STATE_TRANSFORM, Transform(Basis(Vector3(0, 0, 1), lean), Vector3()));
		const RID body = make_body(PhysicsServer::BODY_MODE_KINEMATIC, ball, Vector3());
		Transform place(Basis(), Vector3(0, 2, 0));
		Vector3 landed;
		real_t fall = 0;
		for (int i = 0; i < 600; ++i) {
			PhysicsServer::MotionResult result;
			// Testing does not move the body, so place carries the position from step to step.
			const bool is_on_floor = server->body_test_motion(body, place, Vector3(0, fall, 0), true, &result);
			place.origin += result.motion;
			// In the air the fall grows by 0.003 a step, like gravity; on the floor it starts
			// again from 0.
			fall = is_on_floor ? 0 : fall - 0.003;
			// The ball has to sink about 0.18 to the slope, which takes about 11 steps. By step 60
			// it has landed, and the other 539 may not move it by 0.001 in total.
			if (i == 60) {
				landed = place.origin;
			}
		}
		EXPECT_LT(landed.distance_to(place.origin), 0.001) << lean;
		// Both go, so the next platform starts in an empty space.
		server->free(platform);
		server->free(body);
	}
}

TEST_F(PhysicsServerTest, threads_put_bodies_together_that_share_a_shape) {
	std::atomic<int> running = 3;
	std::thread threads[3];
	for (std::thread &thread : threads) {
		// These bodies never enter a space. What the threads share is the server and the box,
		// whose users change with each body made or freed.
		thread = std::thread([&] {
			for (int i = 0; i < 1000; ++i) {
				const RID body = server->body_create(PhysicsServer::BODY_MODE_RIGID);
				server->body_add_shape(body, box);
				server->body_add_shape(body, box, Transform(Basis(), Vector3(1, 0, 0)));
				server->free(body);
			}
			--running;
		});
	}
	// Meanwhile this thread steps the space and puts bodies with the same box into it, for as long
	// as a worker is running.
	while (running > 0) {
		server->free(make_body(PhysicsServer::BODY_MODE_RIGID, box, Vector3()));
		tick(1);
	}
	for (std::thread &thread : threads) {
		// A std::thread that is destroyed before it is joined ends the program, and the workers
		// use local variables of this test.
		thread.join();
	}
}

// Whatever comes in, nothing crashes and other spaces go on.
TEST_F(PhysicsServerTest, survives_senseless_calls) {
	const Silence silence;
	make_senseless_calls(server, listener, 20000);

	// The rules of this space may be anything by now; those of a new one are not.
	space = server->space_create();
	server->space_set_active(space, true);
	const RID body = make_body(PhysicsServer::BODY_MODE_RIGID, box, Vector3(0, 1000, 0));
	tick(60);
	// One second of gravity is a fall of about 4.9. The tolerance leaves room for stepping and
	// damping.
	EXPECT_NEAR(get_origin(body).y, 995, 0.5);
}
