// Bodies, areas and the step of the built-in 2D physics, through its server.
#include "core/script/script_debugger.h"
#include "tests/servers/physics_2d/physics_2d_world.h"
#include "tests/servers/physics_2d/random_physics_2d_calls.h"

using P2D = Physics2DServer;
using Physics2DServerTest = Physics2DWorld;

// Sizes given to add_box are half extents and y points down, so the floor at y 10 has its surface
// at 0. The test covers both ways of a contact chain: the boxes must calm down together, and the
// loss of the floor must reach those that never touched it.
TEST_F(Physics2DServerTest, StacksStandFallAsleepAndWakeWhenTheFloorGoes) {
	const RID floor = add_body(P2D::BODY_MODE_STATIC, add_box(Vector2(500, 10)), Vector2(0, 10));
	const RID box = add_box(Vector2(10, 10));
	Vector<RID> stack;
	for (int i = 0; i < 6; ++i) {
		// The centres lie at -10, -30 and so on up to -110. Each box is 20 high, so the faces
		// touch exactly and nothing has to fall or be pushed apart first.
		stack.push_back(add_body(P2D::BODY_MODE_RIGID, box, Vector2(0, -10 - 20 * i)));
	}
	step(300);
	for (int i = 0; i < stack.size(); ++i) {
		EXPECT_NEAR(get_position(stack[i]).x, 0, 0.2) << i;
		EXPECT_NEAR(get_position(stack[i]).y, -10 - 20 * i, 2) << i;
		EXPECT_TRUE(is_sleeping(stack[i])) << i;
	}
	// The count covers the whole space, so it also shows that no other body is kept awake.
	EXPECT_EQ(server->get_process_info(P2D::INFO_ACTIVE_OBJECTS), 0);

	server->free(floor);
	// Half a second of free fall at a gravity of 98 is about 12 units. The top box must get from
	// -110 past -100, so it has hardly any time to lose: it has to wake with the bottom box, not
	// when the boxes below have moved away.
	step(30);
	EXPECT_GT(get_position(stack[0]).y, 0);
	EXPECT_GT(get_position(stack[5]).y, -100);
}

// Three sleepers lose their hold in three ways, none of which touches their position or speed: by
// layers, by an exception and by the end of a joint. Each of these calls has to wake the body
// itself, because a sleeping body would otherwise hang in the air.
TEST_F(Physics2DServerTest, SleepersFallWhenNothingHoldsThemAnyMore) {
	const RID floor = add_body(P2D::BODY_MODE_STATIC, add_box(Vector2(500, 10)), Vector2(0, 10));
	const RID box = add_box(Vector2(10, 10));
	const RID ghost = add_body(P2D::BODY_MODE_RIGID, box, Vector2(-100, -10));
	const RID excepted = add_body(P2D::BODY_MODE_RIGID, box, Vector2(100, -10));
	// No floor is near enough to catch it within the test: only the pin to the world at its own
	// centre keeps it at -200.
	const RID hanging = add_body(P2D::BODY_MODE_RIGID, box, Vector2(0, -200));
	const RID pin = server->pin_joint_create(Vector2(0, -200), hanging, RID());
	step(120);
	ASSERT_EQ(server->get_process_info(P2D::INFO_ACTIVE_OBJECTS), 0);

	server->body_set_collision_layer(ghost, 0);
	// Both layer and mask are cleared, so that neither side finds the other any more.
	server->body_set_collision_mask(ghost, 0);
	// The exception is entered at the floor, not at the sleeper, so waking only the body named
	// first would not be enough.
	server->body_add_collision_exception(floor, excepted);
	server->free(pin);
	step(60);
	// 10 is the height of the floor's centre. A body that lies below it has gone through the floor
	// and not just sunk in a little.
	EXPECT_GT(get_position(ghost).y, 10);
	EXPECT_GT(get_position(excepted).y, 10);
	EXPECT_GT(get_position(hanging).y, -180);
}

// The changes here are made to the floor or to a shared shape, not to the sleeper, except for the
// floating body, which gets its gravity back. Between them the scene must come to rest again, or a
// body still awake would pass the next check without having been woken.
TEST_F(Physics2DServerTest, SleepersNoticeThatTheGroundOrTheirShapeChanges) {
	const RID ground = add_box(Vector2(500, 10)), box = add_box(Vector2(10, 10));
	const RID floor = add_body(P2D::BODY_MODE_STATIC, ground, Vector2(0, 10));
	// The crate stands at 200 so that it is beyond the edge when the floor later shrinks to a half
	// width of 20.
	const RID crate = add_body(P2D::BODY_MODE_RIGID, box, Vector2(200, -10));
	const RID floating = add_body(P2D::BODY_MODE_RIGID, box, Vector2(-200, -100));
	// Without force integration no gravity reaches it, so it falls asleep in mid-air.
	server->body_set_omit_force_integration(floating, true);
	// A failed ASSERT returns from this lambda only, not from the test, which then goes on with a
	// scene that is not at rest.
	const auto rest = [&] {
		step(200);
		ASSERT_EQ(server->get_process_info(P2D::INFO_ACTIVE_OBJECTS), 0);
	};
	rest();
	// A static body does not travel with this velocity. It acts on what touches its surface and
	// carries the crate along by friction.
	server->body_set_state(floor, P2D::BODY_STATE_LINEAR_VELOCITY, Vector2(50, 0));
	step(60);
	EXPECT_GT(get_position(crate).x, 210) << "a belt starts";
	server->body_set_state(floor, P2D::BODY_STATE_LINEAR_VELOCITY, Vector2());
	rest();
	server->body_set_param(floor, P2D::BODY_PARAM_FRICTION, 0);
	// This is checked without a step in between: the setter itself has to wake what lies on the
	// floor.
	EXPECT_FALSE(is_sleeping(crate)) << "the floor gets slippery";
	rest();
	server->body_set_omit_force_integration(floating, false);
	// Gravity moves it about 12 units in these 30 steps, from -100 to about -88, so -95 leaves
	// room for damping.
	step(30);
	EXPECT_GT(get_position(floating).y, -95) << "it falls by itself again";
	rest();
	// The crate and the floating body share this shape, so one call changes both. With a half
	// height of 5 the crate has to sink until its centre is at -5.
	server->shape_set_data(box, Vector2(5, 5));
	rest();
	EXPECT_NEAR(get_position(crate).y, -5, 1) << "the crate shrinks";
	// The half height stays 10, so the surface is still at 0. Only the width changes, and the
	// crate, by now beyond x 210, has nothing under it.
	server->shape_set_data(ground, Vector2(20, 10));
	step(60);
	EXPECT_GT(get_position(crate).y, 10) << "the floor shrinks";
}

// Here the contacts stay as they are and the forces change: by a zone, the gravity scale, a spring
// and the space's own gravity. A change should wake those it concerns and leave the others asleep.
TEST_F(Physics2DServerTest, SleepersNoticeThatForcesChange) {
	add_body(P2D::BODY_MODE_STATIC, add_box(Vector2(500, 10)), Vector2(0, 10));
	// The zone spans x -150 to -50 and y -100 to 0, so it holds the first body and not the one at
	// x 100.
	const RID small = add_box(Vector2(5, 5)), zone = add_area(add_box(Vector2(50, 50)), Vector2(-100, -50));
	const RID inside = add_body(P2D::BODY_MODE_RIGID, small, Vector2(-100, -5));
	const RID outside = add_body(P2D::BODY_MODE_RIGID, small, Vector2(100, -5));
	// The hook needs no shape: it only gives the spring a fixed end 50 units above the weight.
	const RID hook = add_body(P2D::BODY_MODE_STATIC, RID(), Vector2(300, -200));
	const RID weight = add_body(P2D::BODY_MODE_RIGID, small, Vector2(300, -150));
	const RID spring = keep(server->damped_spring_joint_create(Vector2(300, -200), Vector2(300, -150), hook, weight));
	// Told to sleep, it waits to be touched.
	const RID told = add_body(P2D::BODY_MODE_RIGID, small, Vector2(200, -100));
	server->body_set_state(told, P2D::BODY_STATE_SLEEPING, true);
	const auto rest = [&] {
		step(400);
		ASSERT_EQ(server->get_process_info(P2D::INFO_ACTIVE_OBJECTS), 0);
	};
	// Since y points down, a rise is the old height minus the new one. In 15 steps, a quarter of a
	// second, a pull of 98 lifts a free body by about 3 units, well over the 1 that is asked for.
	const auto get_rise = [&](const RID &p_body) {
		const real_t from = get_position(p_body).y;
		step(15);
		return from - get_position(p_body).y;
	};

	rest();
	server->area_set_param(zone, P2D::AREA_PARAM_GRAVITY, 98);
	// No direction has been given yet, and the body is expected to rise: an area made here pulls
	// upwards until it is told otherwise. The mode comes last, so the strength is already right
	// when the zone begins to count.
	server->area_set_space_override_mode(zone, P2D::AREA_SPACE_OVERRIDE_REPLACE);
	EXPECT_GT(get_rise(inside), 1) << "a zone is switched on";
	// The pull is turned down before the rest, as a body still rising would leave the zone and
	// never settle in it.
	server->area_set_param(zone, P2D::AREA_PARAM_GRAVITY_VECTOR, Vector2(0, 1));
	rest();
	server->area_set_param(zone, P2D::AREA_PARAM_GRAVITY_VECTOR, Vector2(0, -1));
	EXPECT_GT(get_rise(inside), 1) << "a zone turns round";
	// Waking is confined to what is inside the zone.
	EXPECT_TRUE(is_sleeping(outside));
	server->free(zone);
	// With the zone gone, the space's own gravity brings the risen body back to the floor.
	rest();
	server->body_set_param(outside, P2D::BODY_PARAM_GRAVITY_SCALE, -1);
	EXPECT_GT(get_rise(outside), 1) << "a body gets lighter than air";
	// The scale is set back first. A body that goes on rising would never let the scene come to
	// rest.
	server->body_set_param(outside, P2D::BODY_PARAM_GRAVITY_SCALE, 1);
	rest();
	const real_t low = get_position(weight).y;
	// A hanging weight stretches its spring by weight divided by stiffness. With a mass of 1 and a
	// gravity of 98, a stiffness of 200 leaves about half a unit, so the weight has to come up.
	server->damped_string_joint_set_param(spring, P2D::DAMPED_STRING_STIFFNESS, 200);
	rest();
	EXPECT_GT(low - get_position(weight).y, 2) << "a spring gets stronger";
	// The space is passed where an area is expected: its parameters are the gravity and damping
	// that hold where no area overrides them.
	server->area_set_param(space, P2D::AREA_PARAM_GRAVITY_VECTOR, Vector2(0, -1));
	EXPECT_GT(get_rise(outside), 1) << "the world turns round";
	// The comparison is exact. Neither the other changes nor the turning of the world's gravity
	// may wake a body that was told to sleep and has touched nothing.
	EXPECT_EQ(get_position(told), Vector2(200, -100));
}

// Everything that may differ from run to run: addresses, the order of lists, what the memory held before.
TEST_F(Physics2DServerTest, TheSameSceneMovesAlikeOnEachRun) {
	// The shapes are made once and serve all runs. Bodies and floor are made anew, so each run
	// builds the same scene out of other objects.
	const RID box = add_box(Vector2(8, 8)), floor_shape = add_box(Vector2(1000, 10));
	Vector<Transform2D> first;
	Vector<void *> litter;
	for (int run = 0; run < 3; ++run) {
		const RID floor = add_body(P2D::BODY_MODE_STATIC, floor_shape, Vector2(0, 10));
		Vector<RID> heap;
		for (int i = 0; i < 60; ++i) {
			// The boxes are 16 wide, but neighbours are only 7 apart sideways and 12 in height, so
			// they overlap from the start. The solver has to push them apart through many contacts
			// at once, where a different order of solving soon shows in the result.
			heap.push_back(add_body(P2D::BODY_MODE_RIGID, box, Vector2(7 * (i % 8), -10 - 12 * i)));
			// The blocks lie between the allocations of the bodies and stay until the end. In run
			// 0 each has 64 bytes, in run 1 they have 64, 864 and 1664 in turn, in run 2 64, 1664
			// and 3264, so the bodies get different addresses.
			litter.push_back(Memory::alloc_static(64 + run * 800 * (i % 3)));
		}
		step(200);
		for (int i = 0; i < heap.size(); ++i) {
			// The first run only records. The later ones are compared exactly, without a
			// tolerance, since a tiny difference would grow with more steps.
			if (run == 0) {
				first.push_back(get_transform(heap[i]));
			} else {
				EXPECT_EQ(get_transform(heap[i]), first[i]) << run << " " << i;
			}
			// The next run must start in an empty space, or old bodies would lie in the way of the
			// new ones.
			server->free(heap[i]);
		}
		server->free(floor);
	}
	for (void *block : litter) {
		Memory::free_static(block);
	}
}

// Measures the peak of the memory use, not the use before and after, so that a block taken and
// given back within one step is noticed too.
TEST_F(Physics2DServerTest, AStepAllocatesNothing) {
	add_body(P2D::BODY_MODE_STATIC, add_box(Vector2(500, 10)), Vector2(0, 10));
	const RID box = add_box(Vector2(10, 10));
	for (int i = 0; i < 40; ++i) {
		// This makes ten columns of four boxes. The columns are 25 apart and the boxes 20 wide, so
		// the columns do not touch.
		const RID body = add_body(P2D::BODY_MODE_RIGID, box, Vector2(25 * (i % 10), -10 - 20 * (i / 10)));
		// A sleeping stack would leave the step nothing to solve, and the measurement would prove
		// nothing.
		server->body_set_state(body, P2D::BODY_STATE_CAN_SLEEP, false);
	}
	// Lists that grow with the number of contacts reach their size in these steps, before the
	// measurement begins.
	step(60);
	// With the peak reached again, every further byte shows.
	void *filler = Memory::alloc_static(Memory::get_mem_max_usage() - Memory::get_mem_usage());
	// The filler has lifted the use back to the highest value so far. If the use had stayed below
	// it, small allocations would fit under the old peak unseen.
	const uint64_t peak = Memory::get_mem_max_usage();
	step(10);
	EXPECT_EQ(Memory::get_mem_max_usage(), peak);
	// It is released only after the comparison, for with less memory in use the peak would no
	// longer react.
	Memory::free_static(filler);
}

TEST_F(Physics2DServerTest, NoTimeMovesNothing) {
	add_body(P2D::BODY_MODE_STATIC, add_box(Vector2(500, 10)), Vector2(0, 10));
	// The body sits 1 unit deep in the floor and slides sideways, so even a partly executed step
	// would show, by the pushing out or by the motion.
	const RID body = add_body(P2D::BODY_MODE_RIGID, add_box(Vector2(10, 10)), Vector2(0, -9));
	server->body_set_state(body, P2D::BODY_STATE_LINEAR_VELOCITY, Vector2(30, 0));
	// One ordinary step comes first, so contacts exist already when the empty steps arrive.
	step();
	const Transform2D before = get_transform(body);
	// NaN needs its own case: it compares false with everything, so a test for a length of zero or
	// less would let it through.
	for (const real_t length : { 0.f, -1.f, std::numeric_limits<real_t>::quiet_NaN() }) {
		server->step(length);
		EXPECT_EQ(get_transform(body), before);
	}
	step();
	// The velocity has survived the refused steps, and the next real one moves the body on. Index
	// 2 of a transform is its origin.
	EXPECT_GT(get_position(body).x, before[2].x);
}

// Numbers that are no use are stopped at different places: a transform and a mass in the setter, a
// velocity only when the step would move the body by it.
TEST_F(Physics2DServerTest, ABodyIsNeverLostToNumbers) {
	const real_t nan = std::numeric_limits<real_t>::quiet_NaN();
	const RID body = add_body(P2D::BODY_MODE_RIGID, add_box(Vector2(10, 10)), Vector2(5, 5));
	const Silence silence;
	Reports reports;
	server->body_set_state(body, P2D::BODY_STATE_TRANSFORM, Transform2D(0, Vector2(nan, 0)));
	// The whole text is compared, so this also shows that there was just one report.
	EXPECT_EQ(reports.take(), "Body2DSW::set_state: Condition \"!_is_finite(transform)\" is true.");
	server->body_set_state(body, P2D::BODY_STATE_LINEAR_VELOCITY, Vector2(nan, 1));
	step(2);
	EXPECT_TRUE(reports.has("A body moved beyond all numbers"));
	// The x of 5 was set at creation. It shows that the body keeps its last good place when the
	// new one cannot be computed.
	EXPECT_EQ(get_position(body).x, 5);

	server->body_set_param(body, P2D::BODY_PARAM_MASS, 0);
	EXPECT_TRUE(reports.has("Condition \"p_value <= 0\" is true."));
	// The refused value leaves the old one in place, here the 1 a new body starts with.
	EXPECT_EQ(server->body_get_param(body, P2D::BODY_PARAM_MASS), 1);
	// Far beyond what the cells of the broad phase can count.
	server->body_set_state(body, P2D::BODY_STATE_TRANSFORM, Transform2D(0, Vector2(1e30, -1e30)));
	step(2);
	server->body_set_state(body, P2D::BODY_STATE_TRANSFORM, Transform2D());
	step(2);
	// After two steps gravity has moved it by less than a tenth of a unit. A larger distance would
	// mean that the trip to 1e30 left a speed or a contact behind.
	EXPECT_NEAR(get_position(body).y, 0, 1);
}

TEST_F(Physics2DServerTest, AreasCombineGravityByPriority) {
	const RID big = add_box(Vector2(100, 100)), small = add_box(Vector2(5, 5));
	// Areas are asked from the highest priority to the lowest, and the space's own 98 and 0.1 come
	// last. REPLACE drops what was gathered and stops, COMBINE_REPLACE adds and stops,
	// REPLACE_COMBINE drops and goes on. Example: a combining high area gives 10, then a low one
	// with REPLACE_COMBINE drops it for its own 1, and the space adds 98, which makes 99.
	struct {
		// The mode of the low area stands first in each row, although the high area is asked
		// first.
		P2D::AreaSpaceOverrideMode low, high;
		real_t gravity, damp;
	} const cases[] = {
		{ P2D::AREA_SPACE_OVERRIDE_DISABLED, P2D::AREA_SPACE_OVERRIDE_DISABLED, 98, 0.1 },
		{ P2D::AREA_SPACE_OVERRIDE_COMBINE, P2D::AREA_SPACE_OVERRIDE_COMBINE, 98 + 10 + 1, 0.1 + 0.4 + 0.2 },
		{ P2D::AREA_SPACE_OVERRIDE_COMBINE, P2D::AREA_SPACE_OVERRIDE_COMBINE_REPLACE, 10, 0.4 },
		{ P2D::AREA_SPACE_OVERRIDE_COMBINE, P2D::AREA_SPACE_OVERRIDE_REPLACE, 10, 0.4 },
		{ P2D::AREA_SPACE_OVERRIDE_COMBINE, P2D::AREA_SPACE_OVERRIDE_REPLACE_COMBINE, 98 + 10 + 1, 0.1 + 0.4 + 0.2 },
		{ P2D::AREA_SPACE_OVERRIDE_REPLACE, P2D::AREA_SPACE_OVERRIDE_COMBINE, 1, 0.2 },
		{ P2D::AREA_SPACE_OVERRIDE_REPLACE_COMBINE, P2D::AREA_SPACE_OVERRIDE_COMBINE, 98 + 1, 0.1 + 0.2 },
	};
	// Both areas cover the same place, so only the priority can tell them apart.
	const RID high = add_area(big, Vector2()), low = add_area(big, Vector2());
	const auto set = [&](const RID &p_area, int p_priority, real_t p_gravity, real_t p_damp) {
		server->area_set_param(p_area, P2D::AREA_PARAM_PRIORITY, p_priority);
		server->area_set_param(p_area, P2D::AREA_PARAM_GRAVITY, p_gravity);
		// The direction is set explicitly because an area's own default points up, while the table
		// counts downward pulls as positive.
		server->area_set_param(p_area, P2D::AREA_PARAM_GRAVITY_VECTOR, Vector2(0, 1));
		server->area_set_param(p_area, P2D::AREA_PARAM_LINEAR_DAMP, p_damp);
	};
	set(high, 2, 10, 0.4);
	set(low, 1, 1, 0.2);
	for (const auto &c : cases) {
		// Each case gets a body of its own, so no speed or overlap from the previous row is
		// carried over.
		const RID body = add_body(P2D::BODY_MODE_RIGID, small, Vector2());
		server->area_set_space_override_mode(low, c.low);
		server->area_set_space_override_mode(high, c.high);
		step(2);
		const Physics2DDirectBodyState *state = server->body_get_direct_state(body);
		EXPECT_FLOAT_EQ(state->get_total_gravity().y, c.gravity) << c.low << c.high;
		EXPECT_FLOAT_EQ(state->get_total_linear_damp(), c.damp) << c.low << c.high;
		server->free(body);
	}

	// The priorities change places while the body is inside.
	const RID body = add_body(P2D::BODY_MODE_RIGID, small, Vector2());
	server->area_set_space_override_mode(low, P2D::AREA_SPACE_OVERRIDE_REPLACE);
	step(2);
	server->area_set_param(low, P2D::AREA_PARAM_PRIORITY, 3);
	step();
	EXPECT_FLOAT_EQ(server->body_get_direct_state(body)->get_total_gravity().y, 1);
	server->body_set_param(body, P2D::BODY_PARAM_LINEAR_DAMP, 0);
	server->body_set_param(body, P2D::BODY_PARAM_GRAVITY_SCALE, -2);
	step();
	EXPECT_FLOAT_EQ(server->body_get_direct_state(body)->get_total_gravity().y, -2);
	// A damping of 0 on the body counts as a value of its own and takes the place of the area's
	// 0.2, just as the scale of -2 turned a gravity of 1 into -2.
	EXPECT_EQ(server->body_get_direct_state(body)->get_total_linear_damp(), 0);
}

// Follows the reports of one area with two shapes. Each check takes one step, delivers what is
// waiting and compares all that was heard, so an extra report fails as surely as a missing one.
TEST_F(Physics2DServerTest, AreasTellWhoComesAndGoes) {
	PhysicsReceiver receiver;
	Vector<String> heard;
	// The arguments are: 0 for coming or 1 for going, the RID, the instance id, the shape of the
	// one reported, and the shape of the area. The RID is left out of the text, as it cannot be
	// written down in an expected string.
	receiver.on_call = [&](const StringName &p_method, const Variant **p_args, int p_count) {
		ASSERT_EQ(p_count, 5);
		heard.push_back(String(p_method) + " " + String(*p_args[0]) + " " + String(*p_args[2]) + " " + String(*p_args[3]) + " " +
				String(*p_args[4]));
	};
	const auto expect = [&](const char *p_expected) {
		step();
		flush();
		EXPECT_EQ(String(", ").join(heard), p_expected);
		// Each check starts from nothing, so its text lists just what happened since the last one.
		heard.clear();
	};
	const RID box = add_box(Vector2(10, 10));
	const RID area = add_area(box, Vector2());
	// The second shape is 100 units away, so the body can touch only one of the two at a time.
	server->area_add_shape(area, box, Transform2D(0, Vector2(100, 0)));
	server->area_set_monitor_callback(area, &receiver, "body");
	server->area_set_area_monitor_callback(area, &receiver, "area");

	const RID body = add_body(P2D::BODY_MODE_KINEMATIC, box, Vector2());
	// The id is given before the first step, so that the first report already carries it.
	server->body_attach_object_instance_id(body, 7);
	expect("body 0 7 0 0");
	server->body_set_state(body, P2D::BODY_STATE_TRANSFORM, Transform2D(0, Vector2(100, 0)));
	step();
	// Reports are made per pair of shapes. Moving from one shape of the area to the other is a
	// going from shape 0 and a coming to shape 1, though the body never ceases to belong to the
	// same area.
	expect("body 1 7 0 0, body 0 7 0 1");
	server->body_set_collision_layer(body, 2);
	server->body_set_collision_mask(body, 2);
	// The body has not moved. Not matching the area's mask any more counts as leaving.
	expect("body 1 7 0 1");

	// Another area counts while it can be noticed, at rest too.
	const RID other = add_area(box, Vector2(5, 0));
	server->area_attach_object_instance_id(other, 9);
	// The areas overlap from the start, but the other one is not monitorable yet.
	expect("");
	server->area_set_monitorable(other, true);
	expect("area 0 9 0 0");
	server->area_set_monitorable(other, false);
	expect("area 1 9 0 0");
	server->area_set_monitorable(other, true);
	expect("area 0 9 0 0");
	server->free(other);
	// The report still carries the id 9, although the area it speaks of has been freed by now.
	expect("area 1 9 0 0");

	// In and out between two flushes is nothing.
	server->body_set_collision_layer(body, 1);
	step();
	server->body_set_collision_layer(body, 2);
	expect("");
	server->body_set_collision_layer(body, 1);
	// Only the layer is back at 1 while the mask is still 2: what the body itself looks for does
	// not matter here.
	expect("body 0 7 0 1");
	// An area that is taken out of its space does not report those who were inside as going.
	server->area_set_space(area, RID());
	expect("");
}

// Whoever is told may free or change what it is told of.
TEST_F(Physics2DServerTest, AreasNoticeWhoLiesStill) {
	const RID ball = keep(server->circle_shape_create()), area = add_area(ball, Vector2());
	server->shape_set_data(ball, 10);
	int count = 0;
	PhysicsReceiver receiver;
	// This keeps a balance, one up for a coming and one down for a going. A report made twice or
	// forgotten leaves it wrong for the rest of the test.
	receiver.on_call = [&](const StringName &, const Variant **p_args, int) { count += int(*p_args[0]) == P2D::AREA_BODY_ADDED ? 1 : -1; };
	server->area_set_monitor_callback(area, &receiver, "tell");
	server->area_set_monitorable(area, true);
	step(2);
	// In the corner of its rectangle, but not in the circle; then in both.
	const RID body = add_body(P2D::BODY_MODE_STATIC, ball, Vector2(16, 16));
	// At (16, 16) the squares around the circles overlap, as 16 is less than 20, but the centres
	// are about 22.6 apart and the radii add up to 20. Only the exact test can tell that the
	// circles don't meet.
	step(3);
	EXPECT_EQ(count, 0);
	for (const int inside : { 1, 0, 1 }) {
		// The body is static and is moved by hand. It has no motion that could keep the pair
		// awake, so the change of place itself has to bring on a new test. At (5, 5) the distance
		// is about 7, well inside.
		server->body_set_state(body, P2D::BODY_STATE_TRANSFORM, Transform2D(0, inside ? Vector2(5, 5) : Vector2(16, 16)));
		step(3);
		EXPECT_EQ(count, inside);
	}
	add_body(P2D::BODY_MODE_STATIC, ball, Vector2());
	const RID caught = add_body(P2D::BODY_MODE_RIGID, ball, Vector2());
	step(3);
	EXPECT_EQ(count, 3);
	server->body_set_mode(caught, P2D::BODY_MODE_STATIC);
	step(3);
	// Changing the mode of a body that is inside neither drops it nor counts it a second time.
	EXPECT_EQ(count, 3);
	// The receiver is a local and dies before the fixture is torn down, so the area has to let go
	// of it here.
	server->area_set_monitor_callback(area, nullptr, "");
}

// The handler changes the area that is reporting, and does so while being told. The area has to
// begin to pull by that change without losing the body and finding it again, which would be heard
// as another coming.
TEST_F(Physics2DServerTest, AreasMayPullOnceSomebodyIsThere) {
	const RID box = add_box(Vector2(10, 10)), area = add_area(box, Vector2());
	// With the space's own gravity at 0, any vertical speed comes from the area.
	server->area_set_param(space, P2D::AREA_PARAM_GRAVITY, 0);
	server->area_set_param(area, P2D::AREA_PARAM_GRAVITY, 6);
	String heard;
	PhysicsReceiver receiver;
	receiver.on_call = [&](const StringName &, const Variant **p_args, int) {
		const bool has_come = int(*p_args[0]) == P2D::AREA_BODY_ADDED;
		heard += has_come ? "in " : "out ";
		server->area_set_space_override_mode(area, has_come ? P2D::AREA_SPACE_OVERRIDE_REPLACE : P2D::AREA_SPACE_OVERRIDE_DISABLED);
	};
	server->area_set_monitor_callback(area, &receiver, "hear");
	const RID body = add_body(P2D::BODY_MODE_RIGID, box, Vector2());
	step(20);
	EXPECT_EQ(heard, "in ");
	// 20 steps at 6 give a speed of nearly 2. It is negative because the area pulls up, its
	// direction being left as created. The distance is only about a third of a unit, so the body
	// stays inside.
	EXPECT_LT(get_velocity(body).y, -1);
	server->body_set_state(body, P2D::BODY_STATE_TRANSFORM, Transform2D(0, Vector2(100, 0)));
	step(20);
	EXPECT_EQ(heard, "in out ");
	server->area_set_monitor_callback(area, nullptr, "");
}

// For each trick the scene is built anew. The first round performs the trick from the area's
// report, the second from the force callbacks of the bodies. In both, the server is in the middle
// of a list from which the trick may remove the current entry.
TEST_F(Physics2DServerTest, ReceiversMayFreeAnything) {
	const RID box = add_box(Vector2(10, 10));
	enum Trick : int { FREE_BODY, FREE_AREA, FREE_SPACE, FREE_SHAPE, LEAVE_SPACE, CHANGE_CALLBACK, FREE_RECEIVER, TRICKS };
	for (int trick = 0; trick < TRICKS; ++trick) {
		// A space of its own is used because one trick frees it, and the fixture's space must live
		// on.
		const RID own_space = keep(server->space_create());
		server->space_set_active(own_space, true);
		const RID area = add_area(box, Vector2());
		// The two bodies overlap each other and the area, so a second report or callback is still
		// pending when the first one plays its trick.
		const RID body = add_body(P2D::BODY_MODE_RIGID, box, Vector2()), second = add_body(P2D::BODY_MODE_RIGID, box, Vector2(1, 0));
		// This shape belongs to the first body only. Freeing it leaves the body with its other
		// shape.
		const RID shape = add_box(Vector2(10, 10));
		server->body_add_shape(body, shape);
		for (const RID &moved : { body, second }) {
			server->body_set_space(moved, own_space);
		}
		server->area_set_space(area, own_space);

		PhysicsReceiver *receiver = memnew(PhysicsReceiver);
		int calls = 0;
		receiver->on_call = [&, receiver](const StringName &p_method, const Variant **, int) {
			// Only the first call in a round acts. Later ones would free the same RIDs again.
			if (calls++ > 0) {
				return;
			}
			switch (trick) {
				case FREE_BODY:
					server->free(body);
					server->free(second);
					break;
				case FREE_AREA: server->free(area); break;
				case FREE_SPACE: server->free(own_space); break;
				case FREE_SHAPE: server->free(shape); break;
				case LEAVE_SPACE:
					server->area_set_space(area, RID());
					server->body_set_space(body, RID());
					break;
				case CHANGE_CALLBACK:
					server->area_set_monitor_callback(area, nullptr, "");
					server->body_set_force_integration_callback(body, nullptr, "");
					break;
				case FREE_RECEIVER: server->area_set_monitor_callback(area, receiver, "other"); break;
			}
		};
		// The second round starts from whatever the first trick left behind, so some RIDs used
		// below may already be freed.
		for (const bool by_area : { true, false }) {
			calls = 0;
			const Silence silence;
			server->area_set_monitor_callback(area, by_area ? receiver : nullptr, "body");
			server->body_set_force_integration_callback(body, by_area ? nullptr : receiver, "integrate", 3);
			server->body_set_force_integration_callback(second, by_area ? nullptr : receiver, "integrate");
			step(3);
			// In the second round a call is demanded only from FREE_SHAPE on. After FREE_BODY, for
			// instance, there is no body left to call for, and after FREE_SPACE the bodies are in
			// no space that steps.
			if (by_area || trick > FREE_SPACE) {
				EXPECT_GT(calls, 0) << trick;
			}
		}
		// Where bodies are still registered with the receiver, it disappears without their being
		// told. The two steps that follow must notice this and not call it.
		memdelete(receiver);
		step(2);
		const Silence silence;
		// After FREE_SPACE this frees the RID a second time, which the server answers with an
		// error.
		server->free(own_space);
	}
}

// As the shapes do of what a handler adds to the scene.
TEST_F(Physics2DServerTest, HandlersMayTellWhatIsSoAlready) {
	const RID body = add_body(P2D::BODY_MODE_RIGID, add_box(Vector2(5, 5)), Vector2());
	PhysicsReceiver receiver;
	server->body_set_force_integration_callback(body, &receiver, "integrate");
	Reports reports;
	bool is_new = false;
	int calls = 0;
	// The handler runs while the server is flushing, when the shapes of a body must not change.
	// Setting the values they already have is no change and has to pass without a report.
	receiver.on_call = [&](const StringName &, const Variant **, int) {
		++calls;
		server->body_set_shape_as_one_way_collision(body, 0, is_new, 1);
		server->body_set_shape_disabled(body, 0, is_new);
	};
	step(3);
	EXPECT_GT(calls, 0);
	EXPECT_EQ(reports.take(), "");
	// The handler holds this variable by reference, so from here on the same two calls ask for a
	// real change.
	is_new = true;
	const Silence silence;
	step();
	EXPECT_TRUE(reports.has("while flushing queries"));
}

TEST_F(Physics2DServerTest, TheDirectStateOutlivesItsBody) {
	const RID body = add_body(P2D::BODY_MODE_RIGID, add_box(Vector2(10, 10)), Vector2(3, 4));
	Physics2DDirectBodyState *state = server->body_get_direct_state(body);
	ASSERT_TRUE(state);
	EXPECT_EQ(state->get_transform().get_origin(), Vector2(3, 4));
	EXPECT_EQ(state->get_space_state(), server->space_get_direct_state(space));
	// The state object is not tied to the life of the body. From here on its body can't be found,
	// and its getters answer with neutral values and a report.
	server->free(body);

	const Silence silence;
	Reports reports;
	EXPECT_EQ(state->get_transform(), Transform2D());
	EXPECT_EQ(state->get_contact_collider(0), RID());
	EXPECT_EQ(state->get_space_state(), nullptr);
	state->apply_impulse(Vector2(), Vector2(1, 1));
	EXPECT_TRUE(reports.has("Parameter \"body\" is null."));
	reports.take();
	// Asking for the state of a freed body is a valid question: it gives null without any report.
	EXPECT_EQ(server->body_get_direct_state(body), nullptr);
	EXPECT_TRUE(reports.empty());
	// The state belongs to the server, so a script that tries to free it is refused.
	state->call("free");
	EXPECT_FALSE(reports.empty());
	// The same object is handed out again for a new body. A pointer kept from earlier then speaks
	// of that body and not of the one it was asked for.
	EXPECT_EQ(server->body_get_direct_state(add_body(P2D::BODY_MODE_RIGID, RID(), Vector2())), state);
}

TEST_F(Physics2DServerTest, ForcesImpulsesAndMass) {
	// Without gravity and damping the expected speeds can be worked out exactly from impulse,
	// force and mass.
	server->area_set_param(space, P2D::AREA_PARAM_GRAVITY, 0);
	server->area_set_param(space, P2D::AREA_PARAM_LINEAR_DAMP, 0);
	server->area_set_param(space, P2D::AREA_PARAM_ANGULAR_DAMP, 0);
	const RID body = add_body(P2D::BODY_MODE_RIGID, add_box(Vector2(3, 4)), Vector2());
	server->body_set_param(body, P2D::BODY_PARAM_MASS, 2);

	// The inertia is known before the first step: m (w² + h²) / 12.
	server->body_apply_impulse(body, Vector2(0, 1), Vector2(6, 0));
	// The half extents 3 and 4 make a box of 6 by 8, so the inertia is 2 * 100 / 12, about 16.67.
	// The impulse of 6 along x, applied 1 below the centre, gives 6 / 2 = 3 in speed and -6 /
	// 16.67 = -0.36 in turning.
	const real_t inertia = 2 * (36 + 64) / 12.f;
	EXPECT_EQ(get_velocity(body), Vector2(3, 0));
	EXPECT_FLOAT_EQ(server->body_get_state(body, P2D::BODY_STATE_ANGULAR_VELOCITY), -6 / inertia);
	EXPECT_FLOAT_EQ(server->body_get_param(body, P2D::BODY_PARAM_INERTIA), inertia);

	server->body_set_state(body, P2D::BODY_STATE_LINEAR_VELOCITY, Vector2(3, -4));
	server->body_set_axis_velocity(body, Vector2(0, 5));
	// Only the part along the given axis is replaced: -4 becomes 5, and the 3 across it stays.
	EXPECT_EQ(get_velocity(body), Vector2(3, 5));

	server->body_set_state(body, P2D::BODY_STATE_LINEAR_VELOCITY, Vector2());
	// The offset comes before the force. 120 on a mass of 2 is 60 per second squared, and two
	// steps of a sixtieth make a speed of 2. At a distance of 1 the same force gives a torque of
	// 120.
	server->body_add_force(body, Vector2(1, 0), Vector2(0, 120));
	step(2);
	EXPECT_NEAR(get_velocity(body).y, 2, 1e-4);
	EXPECT_EQ(server->body_get_applied_torque(body), 120);

	// A mass given later counts beside an inertia of one's own.
	server->body_set_param(body, P2D::BODY_PARAM_INERTIA, 5);
	server->body_set_param(body, P2D::BODY_PARAM_MASS, 4);
	step();
	// The inertia stays at the given 5 and is not worked out again from the new mass: 1 / 4 and 1
	// / 5.
	EXPECT_EQ(server->body_get_direct_state(body)->get_inverse_mass(), 0.25);
	EXPECT_FLOAT_EQ(server->body_get_direct_state(body)->get_inverse_inertia(), 0.2);
	server->body_set_mode(body, P2D::BODY_MODE_STATIC);
	server->body_set_param(body, P2D::BODY_PARAM_INERTIA, 7);
	// A static body can't be turned, so the inertia given afterwards is kept out of its inverse.
	EXPECT_EQ(server->body_get_direct_state(body)->get_inverse_inertia(), 0);

	// A feeler alone has no area to share the mass by.
	const RID ray = keep(server->ray_shape_create());
	server->shape_set_data(ray, Dictionary());
	const RID feeler = add_body(P2D::BODY_MODE_RIGID, ray, Vector2(500, 0));
	server->body_apply_torque_impulse(feeler, 1);
	step(3);
	// The comparison is exact, so it fails for the slightest turn and also for a NaN, which a
	// division by an inertia of 0 could bring in.
	EXPECT_EQ(get_transform(feeler), Transform2D(0, Vector2(500, 0)));
}

// A kinematic body is moved by setting its transform, and its velocity follows from the difference
// of two places. The test checks that velocity, what it does to riders and how turns, mirroring
// and scaling are read out of the transform.
TEST_F(Physics2DServerTest, KinematicBodiesCarryAndPush) {
	const RID platform = add_body(P2D::BODY_MODE_KINEMATIC, add_box(Vector2(50, 5)), Vector2(0, 5));
	const RID rider = add_body(P2D::BODY_MODE_RIGID, add_box(Vector2(10, 10)), Vector2(0, -10));
	step(120);
	EXPECT_TRUE(is_sleeping(rider));
	for (int i = 1; i <= 60; ++i) {
		// One unit in each step of a sixtieth is a speed of 60. The rider is asleep at the start,
		// so the platform has to wake it before it can carry it.
		server->body_set_state(platform, P2D::BODY_STATE_TRANSFORM, Transform2D(0, Vector2(i, 5)));
		step();
	}
	EXPECT_EQ(get_position(platform), Vector2(60, 5));
	EXPECT_NEAR(get_velocity(platform).x, 60, 0.1);
	EXPECT_NEAR(get_velocity(rider).x, 60, 1);

	// From 170 to -170 degrees is a turn by 20.
	server->body_set_state(platform, P2D::BODY_STATE_TRANSFORM, Transform2D(Math::deg2rad(170.f), Vector2(0, 1000)));
	step();
	server->body_set_state(platform, P2D::BODY_STATE_TRANSFORM, Transform2D(Math::deg2rad(-170.f), Vector2(0, 1000)));
	step();
	// The plain difference of the angles is -340 degrees. It has to be taken the short way round.
	EXPECT_NEAR(double(server->body_get_state(platform, P2D::BODY_STATE_ANGULAR_VELOCITY)), Math::deg2rad(20.f) / STEP, 1e-3);
	step(30);
	EXPECT_GT(get_position(rider).y, 0);
	// Nor is it one by 180 to face the other way.
	for (const real_t width : { 1, -1 }) {
		// The second pass mirrors the x axis. Read as a rotation, that axis has turned by half a
		// circle, which would give a huge angular velocity.
		server->body_set_state(platform, P2D::BODY_STATE_TRANSFORM, Transform2D(width, 0, 0, 1, 0, 1000));
		step();
	}
	EXPECT_EQ(double(server->body_get_state(platform, P2D::BODY_STATE_ANGULAR_VELOCITY)), 0);

	// It grows where it stands, and what is beside it lands on it.
	const RID crate = add_body(P2D::BODY_MODE_RIGID, add_box(Vector2(10, 10)), Vector2(200, 940));
	// With a scale of 1 the platform reaches x 50 and the crate at 200 falls beside it. With 5 it
	// reaches 250, so the crate gets a platform under it without the platform's origin having
	// moved.
	for (const real_t width : { 1, 5 }) {
		server->body_set_state(platform, P2D::BODY_STATE_TRANSFORM, Transform2D(width, 0, 0, 1, 0, 1000));
		step(60);
	}
	// The surface is at 1000 - 5, and the crate's centre is 10 above it.
	EXPECT_NEAR(get_position(crate).y, 985, 1);
	step(60);
	// The crate must be asleep before the platform shrinks, or the last check would not show that
	// the change of scale wakes it.
	ASSERT_TRUE(bool(server->body_get_state(crate, P2D::BODY_STATE_SLEEPING)));
	server->body_set_state(platform, P2D::BODY_STATE_TRANSFORM, Transform2D(1, 0, 0, 1, 0, 1000));
	step(60);
	EXPECT_GT(get_position(crate).y, 1000) << "It sleeps on nothing.";
}

TEST_F(Physics2DServerTest, MirroredBodiesStaySo) {
	server->area_set_param(space, P2D::AREA_PARAM_GRAVITY, 0);
	const RID body = add_body(P2D::BODY_MODE_RIGID, add_box(Vector2(5, 5)), Vector2());
	server->body_set_state(body, P2D::BODY_STATE_TRANSFORM, Transform2D(-1, 0, 0, 1, 0, 0));
	server->body_set_state(body, P2D::BODY_STATE_ANGULAR_VELOCITY, Math_PI / 2);
	server->body_set_param(body, P2D::BODY_PARAM_ANGULAR_DAMP, 0);
	// A quarter turn per second for 60 steps takes the x axis from (-1, 0) to (0, -1) and the y
	// axis from (0, 1) to (-1, 0). A step that rebuilt the transform from the angle alone would
	// lose the mirroring and give other axes.
	step(60);
	EXPECT_LT(get_transform(body)[0].distance_to(Vector2(0, -1)), 0.05);
	EXPECT_LT(get_transform(body)[1].distance_to(Vector2(-1, 0)), 0.05);
}

// Wherever on their way the steps begin, and right at the wall, not somewhere in the air before it.
TEST_F(Physics2DServerTest, FastBodiesStopAtThinWalls) {
	server->area_set_param(space, P2D::AREA_PARAM_GRAVITY, 0);
	const RID outline = keep(server->concave_polygon_shape_create());
	// A concave shape takes its points in pairs. This one is a single segment with no thickness at
	// x 500, in line with the face of the box at 501, so both walls are expected to stop bodies at
	// the same place.
	server->shape_set_data(outline, PoolVector2Array{ Vector2(500, 1000), Vector2(500, 3000) });
	add_body(P2D::BODY_MODE_STATIC, add_box(Vector2(1, 1000)), Vector2(501, 0));
	add_body(P2D::BODY_MODE_STATIC, outline, Vector2());
	const RID ball = keep(server->circle_shape_create());
	server->shape_set_data(ball, 4);
	for (const RID &shape : { ball, add_box(Vector2(4, 4)) }) {
		for (const P2D::CCDMode mode : { P2D::CCD_MODE_CAST_RAY, P2D::CCD_MODE_CAST_SHAPE }) {
			for (int i = 0; i < 20; ++i) {
				// At 10000 a body goes about 167 units in a step, far more than the wall is thick.
				// The 20 starting points are 8 apart and cover 160 units, nearly a whole step, so
				// the wall is met at almost any part of one. Odd numbers meet the box, even ones
				// the segment.
				const RID body = add_body(P2D::BODY_MODE_RIGID, shape, Vector2(80 + 8 * i, i % 2 ? 0 : 2000));
				server->body_set_continuous_collision_detection_mode(body, mode);
				server->body_set_state(body, P2D::BODY_STATE_LINEAR_VELOCITY, Vector2(10000, 0));
				step(20);
				// Both shapes reach 4 from their centre, so touching the wall at 500 means a
				// centre at 496.
				EXPECT_NEAR(get_position(body).x, 496, 10) << mode << " from " << 80 + 8 * i;
				server->free(body);
			}
		}
	}
	// What comes askew touches with a corner first.
	const RID brick = add_box(Vector2(5, 3));
	for (int i = 0; i < 48; ++i) {
		const RID body = add_body(P2D::BODY_MODE_RIGID, brick, Vector2());
		// The angle grows by 0.3 up to about 14, more than two full turns, and the start shifts
		// with it, so corners, edges and distances come in many combinations.
		server->body_set_state(body, P2D::BODY_STATE_TRANSFORM, Transform2D(0.3 * i, Vector2(i % 12 * 7, 0)));
		server->body_set_continuous_collision_detection_mode(body, i % 2 ? P2D::CCD_MODE_CAST_RAY : P2D::CCD_MODE_CAST_SHAPE);
		server->body_set_state(body, P2D::BODY_STATE_LINEAR_VELOCITY, Vector2(500 + i * 150, 0));
		// The slowest, at 500, would go about 583 units in 70 steps without damping, enough to
		// reach the wall.
		step(70);
		EXPECT_LT(get_position(body).x, 500) << i;
		server->free(body);
	}
}

TEST_F(Physics2DServerTest, FastBallsRollOnWhereverTheyLand) {
	server->area_set_param(space, P2D::AREA_PARAM_ANGULAR_DAMP, 0);
	add_body(P2D::BODY_MODE_STATIC, add_box(Vector2(5000, 50)), Vector2(0, 50));
	const RID ball = keep(server->circle_shape_create());
	server->shape_set_data(ball, 8);
	for (const P2D::CCDMode mode : { P2D::CCD_MODE_DISABLED, P2D::CCD_MODE_CAST_RAY, P2D::CCD_MODE_CAST_SHAPE }) {
		for (int i = 0; i < 20; ++i) {
			// The ball falls about 5 units or more in a step, and the 20 starting heights are 1
			// apart, so it meets the floor at different depths.
			const RID body = add_body(P2D::BODY_MODE_RIGID, ball, Vector2(0, -60 - i));
			server->body_set_continuous_collision_detection_mode(body, mode);
			server->body_set_state(body, P2D::BODY_STATE_LINEAR_VELOCITY, Vector2(100, 300));
			step(30);
			// Friction turns sliding into rolling. A solid disc that starts without spin keeps two
			// thirds of its speed, here about 67 of 100, and damping takes a little more. A
			// landing that loses or adds speed falls out of the range.
			EXPECT_NEAR(Vector2(server->body_get_state(body, P2D::BODY_STATE_LINEAR_VELOCITY)).x, 65, 5) << mode << " from " << i;
			server->free(body);
		}
	}
}

TEST_F(Physics2DServerTest, KinematicBodiesDontTravelBetweenWorlds) {
	server->area_set_param(space, P2D::AREA_PARAM_GRAVITY, 0);
	const RID box = add_box(Vector2(5, 5)), player = add_body(P2D::BODY_MODE_KINEMATIC, box, Vector2());
	step(2);
	server->body_set_space(player, RID());
	// The crate overlaps the place the player has left, so it would be pushed if the player came
	// back there even for one step.
	const RID crate = add_body(P2D::BODY_MODE_RIGID, box, Vector2(8, 0));
	server->body_set_state(player, P2D::BODY_STATE_TRANSFORM, Transform2D(0, Vector2(1000, 0)));
	server->body_set_space(player, space);
	// The player has been moved by 1000 while outside. Coming back must count as a new start, not
	// as a motion of 1000 units in one step.
	step(2);
	EXPECT_EQ(get_position(crate), Vector2(8, 0));
	EXPECT_EQ(get_velocity(player), Vector2());
}

// The floor is solved after who came before the crate, and holds it.
TEST_F(Physics2DServerTest, WhoMovesFromTheBeginningIsSolvedInTheOrderOfComing) {
	const RID box = add_box(Vector2(8, 8));
	add_body(P2D::BODY_MODE_STATIC, add_box(Vector2(100, 20)), Vector2(0, 28));
	// The player is made before the crate and stands 4 to the side. The crate just touches the
	// floor's surface at 8.
	const RID player = add_body(P2D::BODY_MODE_KINEMATIC, box, Vector2(4, -30)), crate = add_body(P2D::BODY_MODE_RIGID, box, Vector2());
	// The player comes down by one unit a step and meets the crate at y -16. At -4 it has claimed
	// 12 units of the crate's place, so the crate is squeezed between two bodies that don't give
	// way.
	for (int y = -29; y <= -4; ++y) {
		server->body_set_state(player, P2D::BODY_STATE_TRANSFORM, Transform2D(0, Vector2(4, real_t(y))));
		step(1);
	}
	EXPECT_LT(get_position(crate).y, 4);
}

// Joints have RIDs of their own and outlast their bodies. The test takes the bodies away one after
// the other, from the space and then for good, and goes on stepping and asking the joints.
TEST_F(Physics2DServerTest, JointsLiveOnWithoutTheirBodies) {
	const RID box = add_box(Vector2(5, 5));
	const RID anchor = add_body(P2D::BODY_MODE_STATIC, box, Vector2());
	const RID a = add_body(P2D::BODY_MODE_RIGID, box, Vector2(40, 0)), b = add_body(P2D::BODY_MODE_RIGID, box, Vector2(80, 0));
	// The chain runs from the anchor over the first body to the second. The last pin has one body
	// only and holds it to a point of the world.
	const RID pins[] = { keep(server->pin_joint_create(Vector2(), anchor, a)), keep(server->pin_joint_create(Vector2(40, 0), a, b)),
		keep(server->pin_joint_create(Vector2(80, 40), b)) };
	const RID spring = keep(server->damped_spring_joint_create(Vector2(), Vector2(80, 0), anchor, b));
	// This works through collision exceptions between the two bodies, which is why the list of
	// exceptions is checked once one of them is gone.
	server->joint_disable_collisions_between_bodies(pins[1], true);
	// Nothing moves what these hold.
	const RID lift = add_body(P2D::BODY_MODE_KINEMATIC, box, Vector2(0, 300));
	// The three joints below connect a static and a kinematic body. Neither has an inverse mass,
	// so a solver that divides by the sum of the two would divide by 0.
	Reports none;
	keep(server->pin_joint_create(Vector2(), anchor, lift));
	keep(server->groove_joint_create(Vector2(), Vector2(0, 9), Vector2(), anchor, lift));
	keep(server->damped_spring_joint_create(Vector2(), Vector2(), anchor, lift));
	step(30);
	EXPECT_TRUE(none.empty()) << none.take();
	EXPECT_NEAR(get_position(a).length(), 40, 1);
	// The anchor, both bodies, the pins and the spring make one island. The joints that hold
	// nothing movable add none.
	EXPECT_EQ(server->get_process_info(P2D::INFO_ISLAND_COUNT), 1);

	// Out of its space a body hangs on nothing, and pulls nobody.
	server->body_set_space(a, RID());
	step(10);
	server->body_set_space(a, space);
	step(60);
	// While it was outside, its partners could move on. Back in the space, the pins have to pull
	// it to its distance again.
	EXPECT_NEAR(get_position(a).length(), 40, 2);

	server->free(b);
	List<RID> exceptions;
	server->body_get_collision_exceptions(a, &exceptions);
	// Freeing the other body also removes it from the exceptions of this one, so no stale RID
	// stays in the list.
	EXPECT_TRUE(exceptions.empty());
	server->free(anchor);
	step(10);
	// One of the joint's two bodies is gone by now, so the call can lift the exceptions on neither
	// side as usual.
	server->joint_disable_collisions_between_bodies(pins[1], false);
	EXPECT_EQ(server->joint_get_type(spring), P2D::JOINT_DAMPED_SPRING);
	EXPECT_EQ(server->joint_get_param(pins[0], P2D::JOINT_PARAM_BIAS), 0);
	server->free(pins[0]);
	server->free(a);
	step(2);

	const Silence silence;
	Reports reports;
	EXPECT_EQ(server->joint_get_param(pins[0], P2D::JOINT_PARAM_BIAS), -1);
	// The spring is a valid joint, but of another kind: the getter has to check that before it
	// reads pin data.
	EXPECT_EQ(server->pin_joint_get_param(spring, 0), 0);
	EXPECT_TRUE(reports.has("Condition \"j->get_type() != JOINT_PIN\" is true. Returned: 0"));
	EXPECT_FALSE(server->groove_joint_create(Vector2(), Vector2(), Vector2(), add_body(P2D::BODY_MODE_RIGID, box, Vector2())).is_valid());
	EXPECT_TRUE(reports.has("Condition \"!B\" is true. Returned: RID()"));
}

// Debug contacts, the contacts reported to a body and the profiling data are three separate
// outputs, each with a limit or switch of its own.
TEST_F(Physics2DServerTest, ContactsAndTimesAreShownToWhoeverDebugs) {
	class Profiler : public ScriptDebugger {
	public:
		Array frame;

		void debug(ScriptLanguage *, bool, bool) override {}
		void send_message(const String &, const Array &) override {}
		void send_error(const String &, const String &, int, const String &, const String &, ErrorType,
				const Vector<ScriptLanguage::StackInfo> &) override {}
		bool is_profiling() const override { return true; }
		void add_profiling_frame_data(const StringName &p_name, const Array &p_data) override {
			EXPECT_EQ(String(p_name), "physics_2d");
			frame = p_data;
		}
		void profiling_start() override {}
		void profiling_end() override {}
		void profiling_set_frame_times(float, float, float, float) override {}
	} profiler;

	const RID box = add_box(Vector2(10, 10));
	add_body(P2D::BODY_MODE_STATIC, box, Vector2(0, 20));
	// The lower face is at 10.5 and the top of the other box at 10, so they touch from the first
	// step.
	const RID body = add_body(P2D::BODY_MODE_RIGID, box, Vector2(0, 0.5));
	server->body_set_max_contacts_reported(body, 1);
	server->space_set_debug_contacts(space, 3);
	step(2);
	// Two contacts, each with a point on either body.
	EXPECT_EQ(server->space_get_contact_count(space), 3);
	// Two contacts with two points each would be 4, and the limit of 3 cuts the last one off.
	EXPECT_EQ(server->space_get_contacts(space).size(), 3);
	EXPECT_NEAR(server->space_get_contacts(space)[0].y, 10, 1);
	// The body has two contacts but asked for one.
	EXPECT_EQ(server->body_get_direct_state(body)->get_contact_count(), 1);
	// The normal points from the other body to this one, which is up.
	EXPECT_NEAR(server->body_get_direct_state(body)->get_contact_local_normal(0).y, -1, 1e-5);
	// A limit is only a limit: it takes no memory.
	server->body_set_max_contacts_reported(body, INT32_MAX);
	step();
	EXPECT_EQ(server->body_get_direct_state(body)->get_contact_count(), 2);
	server->space_set_debug_contacts(space, 0);
	EXPECT_EQ(server->space_get_contact_count(space), 0);

	// The entries come in pairs with a name first: the first name stands at 0, the last at 10.
	ASSERT_EQ(profiler.frame.size(), 12);
	EXPECT_EQ(String(profiler.frame[0]), "integrate_forces");
	EXPECT_EQ(String(profiler.frame[10]), "flush_queries");
}

// Deeper than any call stack.
TEST_F(Physics2DServerTest, LongChainsAreOneIsland) {
	server->area_set_param(space, P2D::AREA_PARAM_GRAVITY, 0);
	RID previous;
	for (int i = 0; i < 30000; ++i) {
		// The bodies have no shapes, so only the pins connect them.
		const RID body = add_body(P2D::BODY_MODE_RIGID, RID(), Vector2(i, 0));
		if (previous.is_valid()) {
			// Each pin sits halfway between two neighbours. A search that called itself for each
			// body would go 30000 calls deep along this chain.
			keep(server->pin_joint_create(Vector2(i - 0.5f, 0), previous, body));
		}
		previous = body;
	}
	step();
	EXPECT_EQ(server->get_process_info(P2D::INFO_ISLAND_COUNT), 1);
	EXPECT_EQ(server->get_process_info(P2D::INFO_ACTIVE_OBJECTS), 30000);
}

// Freeing a shape removes it from the bodies that use it, and the later shapes move down.
// Transform and metadata must move along with them.
TEST_F(Physics2DServerTest, ShapesKeepTheirPlacesAndWhatTheyCarry) {
	const RID box = add_box(Vector2(1, 1)), other = add_box(Vector2(2, 2));
	const RID body = add_body(P2D::BODY_MODE_STATIC, box, Vector2());
	server->body_add_shape(body, other, Transform2D(0, Vector2(5, 0)), true);
	server->body_add_shape(body, box, Transform2D(0, Vector2(10, 0)));
	server->body_set_shape_metadata(body, 2, "last");
	server->free(other);
	ASSERT_EQ(server->body_get_shape_count(body), 2);
	// Index 1 held the freed shape. It now shows the one that was at 2, with its offset of 10 and
	// its metadata.
	EXPECT_EQ(server->body_get_shape_transform(body, 1).get_origin(), Vector2(10, 0));
	EXPECT_EQ(String(server->body_get_shape_metadata(body, 1)), "last");
	server->free(box);
	// The same shape was used twice, and freeing it takes out both places.
	EXPECT_EQ(server->body_get_shape_count(body), 0);

	const Silence silence;
	Reports reports;
	EXPECT_FALSE(server->body_get_shape(body, 0).is_valid());
	EXPECT_TRUE(reports.has("Index p_index = 0 is out of bounds (shapes.size() = 0)"));
	server->body_set_shape_disabled(body, -1, true);
	EXPECT_TRUE(reports.has("p_shape_idx = -1"));
	server->free(box);
	EXPECT_TRUE(reports.has("Invalid ID."));
	// The new circle has not been given a radius yet, and a body does not accept a shape without
	// data.
	server->body_set_shape(body, 0, keep(server->circle_shape_create()));
	EXPECT_TRUE(reports.has("Condition \"!shape->is_configured()\" is true."));
}

// Any order of any calls ends without a fault; the sanitizers watch.
TEST_F(Physics2DServerTest, RandomCallsDoNoHarm) {
	const Silence silence;
	// Another one each time with --gtest_repeat and --gtest_shuffle.
	uint64_t seed = 5 + testing::UnitTest::GetInstance()->random_seed();
	const auto pick = [&](int p_count) {
		// The multiplication wraps at 64 bits. The shift leaves 31 bits, so the result fits an int
		// and is never negative. The count must be above 0.
		seed = seed * 6364136223846793005u + 1442695040888963407u;
		return int((seed >> 33) % p_count);
	};
	const auto place = [&] { return Vector2(pick(200) - 100, pick(200) - 100); };
	PhysicsReceiver receiver;
	Vector<RID> things[5];
	// An empty list gives a null RID, and an entry may have been freed long ago. Both are wanted
	// as input.
	const auto any = [&](int p_kind) { return things[p_kind].empty() ? RID() : things[p_kind][pick(things[p_kind].size())]; };
	// The order matters: the values index the lists above and the family names in add.
	enum { SHAPE, SPACE, AREA, BODY, JOINT };
	RandomPhysics2DCaller caller(1, &receiver);
	const auto make_space = [&] {
		const RID made = keep(server->space_create());
		server->space_set_active(made, true);
		server->area_set_param(made, P2D::AREA_PARAM_GRAVITY_VECTOR, Vector2(0, pick(3)));
		caller.add("space", made);
		return made;
	};
	things[SPACE] = Vector<RID>({ make_space(), make_space(), make_space() });
	// Some of them are freed already. When there are many, a new thing takes the place of another.
	const auto add = [&](int p_kind, const RID &p_thing) {
		constexpr const char *FAMILIES[] = { "shape", "space", "area", "body", "joint" };
		caller.add(FAMILIES[p_kind], p_thing);
		// The limit and the 40 in pick below belong together.
		if (things[p_kind].size() < 40) {
			things[p_kind].push_back(p_thing);
		} else {
			RID &old = things[p_kind].write[pick(40)];
			server->free(old);
			old = p_thing;
		}
	};

	const auto act = [&] {
		if (pick(3) == 0) {
			caller.call_any(RANDOM_PHYSICS_2D_CALLS);
			return;
		}
		const RID body = any(BODY), area = any(AREA), shape = any(SHAPE);
		// This is the fixture's member, not a local, so the choice holds on after act returns.
		space = any(SPACE);
		// The number has to match the cases, 0 to 33. A case added without raising it would never
		// be picked.
		switch (pick(34)) {
			case 0: add(SHAPE, add_box(Vector2(pick(40), pick(40)))); break;
			case 1: {
				const RID circle = keep(server->circle_shape_create());
				server->shape_set_data(circle, pick(30));
				add(SHAPE, circle);
			} break;
			case 2: {
				PoolVector2Array points;
				// There are 0 to 5 points, so also too few for a polygon and an odd number for
				// segments.
				for (int i = pick(6); i-- > 0;) {
					points.push_back(place());
				}
				const RID polygon = keep(pick(2) ? server->convex_polygon_shape_create() : server->concave_polygon_shape_create());
				server->shape_set_data(polygon, points);
				add(SHAPE, polygon);
			} break;
			case 3: server->space_set_active(space, pick(4)); break;
			case 4: add(AREA, add_area(shape, place())); break;
			case 5:
			case 6: add(BODY, add_body(P2D::BodyMode(pick(4)), shape, place())); break;
			case 7: add(JOINT, keep(server->pin_joint_create(place(), body, any(BODY)))); break;
			case 8: add(JOINT, keep(server->groove_joint_create(place(), place(), place(), body, any(BODY)))); break;
			case 9: add(JOINT, keep(server->damped_spring_joint_create(place(), place(), body, any(BODY)))); break;
			case 10: server->joint_disable_collisions_between_bodies(any(JOINT), pick(2)); break;
			case 11: {
				const int kind = pick(5);
				// Things of the other kinds stay in their lists after being freed, so later calls
				// meet dead RIDs. A space goes in only one of 20 picks and is replaced at once, as
				// little happens without one.
				if (kind != SPACE) {
					server->free(any(kind));
				} else if (pick(20) == 0) {
					server->free(space);
					// The space was taken from this list at the start of act, so find meets it.
					things[SPACE].write[things[SPACE].find(space)] = make_space();
				}
			} break;
			case 12: server->body_set_space(body, pick(4) ? space : RID()); break;
			case 13: server->area_set_space(area, pick(4) ? space : RID()); break;
			case 14: server->body_set_mode(body, P2D::BodyMode(pick(4))); break;
			case 15: server->body_set_state(body, P2D::BODY_STATE_TRANSFORM, Transform2D(pick(7), place())); break;
			case 16: server->area_set_transform(area, Transform2D(pick(7), place())); break;
			case 17: server->body_add_shape(body, shape, Transform2D(pick(7), place()), pick(4) == 0); break;
			case 18: server->body_remove_shape(body, pick(3)); break;
			case 19: server->body_set_shape_disabled(body, pick(2), pick(2)); break;
			case 20: server->body_set_shape_as_one_way_collision(body, pick(2), pick(2), pick(5)); break;
			case 21: server->body_set_collision_mask(body, pick(4)); break;
			case 22: server->area_set_collision_layer(area, pick(4)); break;
			case 23: server->area_set_monitorable(area, pick(2)); break;
			case 24: server->area_set_monitor_callback(area, pick(2) ? &receiver : nullptr, "body"); break;
			case 25: server->area_set_area_monitor_callback(area, pick(2) ? &receiver : nullptr, "area"); break;
			case 26: server->area_set_space_override_mode(area, P2D::AreaSpaceOverrideMode(pick(5))); break;
			case 27: server->body_set_force_integration_callback(body, pick(2) ? &receiver : nullptr, "integrate"); break;
			case 28: server->body_set_max_contacts_reported(body, pick(4)); break;
			case 29: server->body_set_continuous_collision_detection_mode(body, P2D::CCDMode(pick(3))); break;
			case 30: server->body_apply_impulse(body, place(), place()); break;
			case 31: server->body_set_shape(body, pick(2), shape); break;
			case 32: {
				P2D::MotionResult result;
				server->body_test_motion(body, Transform2D(pick(7), place()), place(), pick(2), pick(3), &result, pick(2));
			} break;
			// State 0 is left out. The value is a vector or a number without regard to what the
			// state expects.
			case 33: server->body_set_state(body, P2D::BodyState(1 + pick(4)), pick(2) ? Variant(place()) : Variant(pick(2))); break;
		}
	};
	// This is set last because it needs act. Only one call in three acts, so changes also come
	// from inside a step without one handler setting off an endless series.
	receiver.on_call = [&](const StringName &, const Variant **, int) {
		if (pick(3) == 0) {
			act();
		}
	};
	for (int i = 0; i < 10000; ++i) {
		act();
		// One step after every four acts lets several changes pile up before the server has to
		// deal with them.
		if (i % 4 == 0) {
			step();
		}
	}
	// This comes before the receiver and the lists go out of scope, since callbacks may still
	// point to the receiver.
	caller.free_all();
}
