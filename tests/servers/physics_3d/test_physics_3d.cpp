/*
 * Checks the 3D physics from inside, on bodies, areas and spaces rather than through the server. A
 * test builds a small PhysicsWorld, steps it and compares places, speeds, contacts or reported
 * errors with numbers worked out by hand. Stepping moves the bodies, while callbacks wait until
 * run_queries() is called on the space, so tests that listen do both in that order. Two helpers
 * take part in the simulation: Listener receives the callbacks, and CountingJoint writes down how
 * often the solver visits it.
 */
#include "servers/physics_3d/broad_phase_octree.h"
#include "servers/physics_3d/joints/jacobian_entry_sw.h"
#include "servers/physics_3d/joints/joint_sw.h"
#include "tests/reports.h"
#include "tests/servers/physics_3d/physics_3d_world.h"
#include "tests/thread_costs.h"

#include <functional>
#include <gtest/gtest.h>

// The length of a step is 1 / 60, which is why a body that moves by 1 in one step has a speed of
// 60 below.
static constexpr real_t STEP = PhysicsWorld::STEP;

// Hears the callbacks of bodies and areas.
class Listener : public Object {
public:
	// May stay empty; the calls are counted all the same.
	std::function<void(const Variant **p_args, int p_count)> on_call;
	int call_count = 0;

	// Takes the place of the lookup by name, so a callback arrives here whatever method it asks
	// for, and none has to be bound.
	Variant call(const StringName &p_method, const Variant **p_args, int p_argcount, Variant::CallError &r_error) override {
		++call_count;
		if (on_call) {
			on_call(p_args, p_argcount);
		}
		return Variant();
	}
};

// Compares by distance, not axis by axis. A value that is not a number fails too, since no
// comparison with it holds.
static void expect_near(const Vector3 &p_value, const Vector3 &p_expected, real_t p_tolerance = 1e-4) {
	EXPECT_LE(p_value.distance_to(p_expected), p_tolerance)
			<< String(p_value).utf8().get_data() << " instead of " << String(p_expected).utf8().get_data();
}

// Stacks and sleep.

static std::vector<Transform> run_stacks() {
	PhysicsWorld world;
	// Its top lies at y = 0, because the half extents are 1 and the centre is at -1.
	world.add_body(PhysicsServer::BODY_MODE_STATIC, world.box(20, 1, 20), Vector3(0, -1, 0));
	ShapeSW *box = world.box(0.5, 0.5, 0.5);
	std::vector<BodySW *> bodies;
	for (int i = 0; i < 6; ++i) {
		bodies.push_back(world.add_body(PhysicsServer::BODY_MODE_RIGID, box, Vector3(-5, 0.5 + i, 0)));
	}
	// A pyramid of 4 + 3 + 2 + 1 boxes. They stand 1.05 apart, and a row is shifted by 0.525, half
	// of that, so that each box rests on two.
	for (int row = 0; row < 4; ++row) {
		for (int i = 0; i < 4 - row; ++i) {
			bodies.push_back(world.add_body(PhysicsServer::BODY_MODE_RIGID, box, Vector3(3 + i * 1.05 + row * 0.525, 0.5 + row, 0)));
		}
	}
	// Faces that touch in more points than are kept: six corners, and squares turned against each other.
	PoolVector<Vector3> corners;
	for (int i = 0; i < 12; ++i) {
		// Twelve points 30 degrees apart, by turns below and above. Top and bottom are thus
		// hexagons turned against each other, and stacked hulls meet face to face.
		corners.push_back(Vector3(std::cos(i * Math_PI / 6) * 0.5, i % 2 ? 0.5 : -0.5, std::sin(i * Math_PI / 6) * 0.5));
	}
	ShapeSW *hull = world.shape<ConvexPolygonShapeSW>(corners);
	for (int i = 0; i < 5; ++i) {
		// Fills two stacks side by side, one of hulls and one of boxes turned by 45 degrees from
		// one to the next.
		bodies.push_back(world.add_body(PhysicsServer::BODY_MODE_RIGID, hull, Vector3(-8, 0.5 + i, 0)));
		const Basis turn(Vector3(0, 1, 0), real_t(i * Math_PI / 4));
		bodies.push_back(world.add_body(PhysicsServer::BODY_MODE_RIGID, box, Transform(turn, Vector3(-11, 0.5 + i, 0))));
	}
	std::vector<Vector3> starts;
	for (BodySW *body : bodies) {
		starts.push_back(body->get_transform().origin);
	}
	// Ten seconds are enough for all of them to fall asleep, and too long for a stack that creeps
	// to stay within 0.1 of its start.
	world.step(60 * 10);
	std::vector<Transform> result;
	for (size_t i = 0; i < bodies.size(); ++i) {
		result.push_back(bodies[i]->get_transform());
		EXPECT_FALSE(bodies[i]->is_active()) << i;
		expect_near(result.back().origin, starts[i], 0.1);
	}
	return result;
}

TEST(Physics3D, StacksStandAndFallAsleepTheSameOnEveryRun) {
	const std::vector<Transform> first = run_stacks();
	// Other addresses, same result.
	const std::vector<char> ballast(12345);
	// Compared without a tolerance: one bit of difference in a place or a turn fails.
	EXPECT_TRUE(run_stacks() == first);
}

TEST(Physics3D, SleepersWakeWhenWhatTheyLieOnChanges) {
	// Six ways to take the floor from under a box that sleeps on it. None of them touches the box
	// itself, so the change has to reach it through what it lies on.
	const std::function<void(PhysicsWorld &, BodySW *)> changes[] = {
		[](PhysicsWorld &w, BodySW *floor) { w.free(floor); },
		[](PhysicsWorld &, BodySW *floor) { floor->set_space(nullptr); },
		[](PhysicsWorld &, BodySW *floor) { floor->set_shape_as_disabled(0, true); },
		[](PhysicsWorld &, BodySW *floor) { floor->remove_shape(0); },
		[](PhysicsWorld &, BodySW *floor) { floor->set_collision_layer(0), floor->set_collision_mask(0); },
		[](PhysicsWorld &, BodySW *floor) { floor->set_state(PhysicsServer::BODY_STATE_TRANSFORM, Transform(Basis(), Vector3(0, -9, 0))); },
	};
	// Steps so short that a body in free fall looks still at first.
	for (const auto &change : changes) {
		PhysicsWorld world;
		BodySW *floor = world.add_body(PhysicsServer::BODY_MODE_STATIC, world.box(5, 1, 5), Vector3(0, -1, 0));
		BodySW *box = world.add_body(PhysicsServer::BODY_MODE_RIGID, world.box(1, 1, 1), Vector3(0, 1, 0));
		world.step(120);
		// Stops here if the box is still awake, as the rest would prove nothing.
		ASSERT_FALSE(box->is_active());
		change(world, floor);
		// One second in quarter steps. The first adds just 10 / 240 = 0.04 to the speed, so a box
		// judged by speed alone would go straight back to sleep.
		world.step(240, STEP / 4);
		// The distance between the addresses is the index of the change that failed.
		EXPECT_LT(box->get_transform().origin.y, 0) << &change - changes;
	}

	PhysicsWorld world;
	BodySW *floor = world.add_body(PhysicsServer::BODY_MODE_STATIC, world.box(5, 1, 5), Vector3(0, -1, 0));
	BodySW *box = world.add_body(PhysicsServer::BODY_MODE_RIGID, world.box(1, 1, 1), Vector3(0, 1, 0));
	world.step(120);
	ASSERT_FALSE(box->is_active());
	// Nothing moves on a level floor, so the box is asked right after the change, without a step.
	floor->set_param(PhysicsServer::BODY_PARAM_FRICTION, 0);
	EXPECT_TRUE(box->is_active()) << "it may slide now";
}

// What was being pushed out of the ground doesn't push others once it is static.
TEST(Physics3D, BodiesThatBecomeStaticBearOthersQuietly) {
	PhysicsWorld world;
	ShapeSW *box = world.box(0.5, 0.5, 0.5);
	world.add_body(PhysicsServer::BODY_MODE_STATIC, world.box(5, 1, 5), Vector3(0, -1, 0));
	// Starts 0.1 deep in the floor, so after two steps it is still being pushed out.
	BodySW *sunk = world.add_body(PhysicsServer::BODY_MODE_RIGID, box, Vector3(0, 0.4, 0));
	BodySW *crate = world.add_body(PhysicsServer::BODY_MODE_RIGID, box, Vector3(0, 1.5, 0));
	world.step(2);
	sunk->set_mode(PhysicsServer::BODY_MODE_STATIC);
	world.step(120);
	EXPECT_FALSE(crate->is_active());
	// Two half heights make 1. If the push lived on in the static body, the crate would be lifted
	// off it or kept awake.
	EXPECT_NEAR(crate->get_transform().origin.y - sunk->get_transform().origin.y, 1, 0.011);
}

TEST(Physics3D, SleepersFallWhenWhatTheyLieOnGoesAtOnce) {
	// Run with both broad phases and with both kinds of support, as a lost pair has to wake the
	// sleeper in each of the four cases.
	for (const BroadPhaseSW::CreateFunction broad_phase : { BroadPhaseBVH::_create, BroadPhaseOctree::_create }) {
		for (const PhysicsServer::BodyMode mode : { PhysicsServer::BODY_MODE_KINEMATIC, PhysicsServer::BODY_MODE_RIGID }) {
			PhysicsWorld world(broad_phase);
			world.add_body(PhysicsServer::BODY_MODE_STATIC, world.box(5, 1, 5), Vector3(0, -3, 0));
			BodySW *support = world.add_body(mode, world.box(1, 1, 1), Vector3(0, -1, 0));
			BodySW *box = world.add_body(PhysicsServer::BODY_MODE_RIGID, world.box(1, 1, 1), Vector3(0, 1, 0));
			// For its sake pairs are looked for in the middle of the step as well.
			BodySW *fast = world.add_body(PhysicsServer::BODY_MODE_RIGID, world.box(1, 1, 1), Vector3(50, 0, 0));
			fast->set_continuous_collision_detection(true);
			world.step(120);
			ASSERT_FALSE(box->is_active());
			// Gone in a single move, without passing through places in between where the pair
			// might be noticed.
			support->set_state(PhysicsServer::BODY_STATE_TRANSFORM, Transform(Basis(), Vector3(0, -50, 0)));
			world.step(120);
			// The top of the ground is at -2, and the box comes to rest with its centre 1 above
			// it.
			EXPECT_NEAR(box->get_transform().origin.y, -1, 0.1) << mode;

			// One that slept and is held in the air for a while falls when it is let go, however short the steps are.
			ASSERT_FALSE(box->is_active());
			// Held as a static body while it is moved, then made rigid again while it still has no
			// speed.
			box->set_mode(PhysicsServer::BODY_MODE_STATIC);
			box->set_state(PhysicsServer::BODY_STATE_TRANSFORM, Transform(Basis(), Vector3(0, 9, 0)));
			box->set_mode(PhysicsServer::BODY_MODE_RIGID);
			world.step(240, STEP / 4);
			// A second of free fall covers about 5 from a height of 9, so being under 8 shows that
			// it woke.
			EXPECT_LT(box->get_transform().origin.y, 8) << mode;
		}
	}
}

TEST(Physics3D, StepsAllocateNothingOncePairsExist) {
	PhysicsWorld world;
	world.add_body(PhysicsServer::BODY_MODE_STATIC, world.box(20, 1, 20), Vector3(0, -1, 0));
	ShapeSW *box = world.box(0.5, 0.5, 0.5);
	for (int i = 0; i < 5; ++i) {
		BodySW *body = world.add_body(PhysicsServer::BODY_MODE_RIGID, box, Vector3(0, 0.5 + i, 0));
		// Kept awake, so that the measured steps do the full work, including the contact reports
		// asked for below.
		body->set_state(PhysicsServer::BODY_STATE_CAN_SLEEP, false);
		body->set_max_contacts_reported(8);
	}
	// The first second finds the pairs and lets the buffers grow to their size.
	world.step(60);
	const ThreadCosts before = ThreadCosts::now();
	// Between the two readings there must be nothing but the steps, or its cost would be counted
	// too.
	world.step(60);
	EXPECT_EQ(ThreadCosts::now(), before);
}

// Islands and priorities.

// Counts what the step does with it.
class CountingJoint : public JointSW {
public:
	int setup_count = 0;
	// Shared by the joints of a test, so it shows the order as well as the number of visits. It
	// has to be set before the first step, as solve() uses it unchecked.
	std::vector<const CountingJoint *> *solved = nullptr;

	CountingJoint(BodySW *p_a, BodySW *p_b) : JointSW(p_a, p_b) {}
	// Takes the joint off the bodies that are still there. A body that was freed earlier has left
	// a null in its place.
	~CountingJoint() override {
		for (int i = 0; i < get_body_count(); ++i) {
			if (get_body_ptr()[i]) {
				get_body_ptr()[i]->remove_constraint(this);
			}
		}
	}
	// Returning true asks for the joint to be solved in this step.
	bool _setup(real_t) override {
		++setup_count;
		return true;
	}
	void solve(real_t) override { solved->push_back(this); }
	PhysicsServer::JointType get_type() const override { return PhysicsServer::JOINT_PIN; }
};

TEST(Physics3D, PriorityGivesMoreRounds) {
	PhysicsWorld world;
	BodySW *a = world.add_body(PhysicsServer::BODY_MODE_RIGID, world.sphere(1));
	BodySW *b = world.add_body(PhysicsServer::BODY_MODE_RIGID, world.sphere(1), Vector3(9, 0, 0));
	std::vector<const CountingJoint *> solved;
	// Declared after the world and the list, so the joints go first and can still sign off from
	// their bodies.
	CountingJoint plain(a, b), important(a, b), negative(a, b), endless(a, b);
	for (CountingJoint *joint : { &plain, &important, &negative, &endless }) {
		joint->solved = &solved;
	}
	important.set_priority(3);
	negative.set_priority(-5);
	// The largest int: multiplied by the eight rounds of a step it would overflow, and worked off
	// in full it would hold up the test.
	endless.set_priority(0x7FFFFFFF);
	world.step();
	EXPECT_EQ(std::count(solved.begin(), solved.end(), &plain), 8);
	// A priority multiplies the eight rounds, so 3 gives 24, and a negative one counts as 1.
	EXPECT_EQ(std::count(solved.begin(), solved.end(), &important), 24);
	EXPECT_EQ(std::count(solved.begin(), solved.end(), &negative), 8);
	// The first 8 * 4 entries are the rounds in which all four take part. After them a joint of
	// priority 1 has no more turns.
	EXPECT_EQ(std::count(solved.begin() + 8 * 4, solved.end(), &plain), 0);
	EXPECT_EQ(world.space->get_island_count(), 1);
	// The value reads back as it was set, however many rounds were made of it.
	EXPECT_EQ(endless.get_priority(), 0x7FFFFFFF);
}

TEST(Physics3D, IslandsEndAtWhatDoesNotMove) {
	PhysicsWorld world;
	// With a mask of 3 the floor also meets the body that is moved to layer 2 further down.
	world.add_body(PhysicsServer::BODY_MODE_STATIC, world.box(20, 1, 20), Vector3(0, -1, 0))->set_collision_mask(3);
	ShapeSW *box = world.box(0.5, 0.5, 0.5);
	world.add_body(PhysicsServer::BODY_MODE_RIGID, box, Vector3(-5, 0.5, 0));
	BodySW *right = world.add_body(PhysicsServer::BODY_MODE_RIGID, box, Vector3(5, 0.5, 0));
	world.add_body(PhysicsServer::BODY_MODE_RIGID, box, Vector3(0, 9, 0));
	world.step(2);
	// Both boxes lie on the same floor and still form two islands, since a static body doesn't
	// link them. The third is in the air, active but touching nothing, and counts for no island.
	EXPECT_EQ(world.space->get_island_count(), 2);
	EXPECT_EQ(world.space->get_active_objects(), 3);
	EXPECT_EQ(world.space->get_collision_pairs(), 2);

	// Bodies that ignore each other share no island and cost no pair, though their boxes overlap.
	BodySW *ghost = world.add_body(PhysicsServer::BODY_MODE_RIGID, box, Vector3(5.2, 90, 0));
	ghost->set_collision_layer(2);
	ghost->set_collision_mask(2);
	// Put in with its centre 0.2 from the right box, so the two overlap by 0.8.
	ghost->set_state(PhysicsServer::BODY_STATE_TRANSFORM, Transform(Basis(), Vector3(5.2, 0.5, 0)));
	world.step(60);
	// Three boxes on the floor make three pairs; the overlap adds none.
	EXPECT_EQ(world.space->get_collision_pairs(), 3);
	expect_near(right->get_transform().origin, Vector3(5, 0.5, 0), 0.02);
	// Once they may meet they do, without parting first.
	ghost->set_collision_mask(3);
	world.step(60);
	// They are pushed apart to about one side length, 1. The new mask of the ghost covers the
	// layer of the other, and that is enough for the two to meet.
	EXPECT_GT(ghost->get_transform().origin.distance_to(right->get_transform().origin), 0.95);
}

// Ten thousand bodies in one line make one island, so a search that called itself for the next
// body would go ten thousand calls deep.
TEST(Physics3D, LongChainsAndBodiesFreedUnderJoints) {
	PhysicsWorld world;
	std::vector<const CountingJoint *> solved;
	std::vector<BodySW *> bodies;
	std::vector<std::unique_ptr<CountingJoint>> joints;
	for (int i = 0; i < 10000; ++i) {
		// Made here and not by the world, so the test has to delete them at the end.
		BodySW *body = memnew(BodySW);
		body->set_space(world.space);
		if (i > 0) {
			joints.push_back(std::make_unique<CountingJoint>(bodies.back(), body));
			joints.back()->solved = &solved;
		}
		bodies.push_back(body);
	}
	world.step();
	EXPECT_EQ(world.space->get_island_count(), 1);
	EXPECT_EQ(solved.size(), joints.size() * 8);

	// One is freed, another leaves the space: their joints rest.
	bodies[5000]->set_space(nullptr);
	// The two joints on this body still exist and must not reach for it again.
	memdelete(bodies[5000]);
	bodies[7000]->set_space(nullptr);
	solved.clear();
	world.step();
	// The gaps at 5000 and 7000 leave the runs 0 to 4999, 5001 to 6999 and 7001 to 9999.
	EXPECT_EQ(world.space->get_island_count(), 3);
	// Two joints rest at each gap, four in all, and the others get their eight rounds.
	EXPECT_EQ(solved.size(), (joints.size() - 4) * 8);
	// The joints go before the bodies, because their destructor signs off from the bodies.
	joints.clear();
	// This pointer is dead already and must not be deleted again below. Body 7000 merely left the
	// space and stays in the list.
	bodies.erase(bodies.begin() + 5000);
	for (BodySW *body : bodies) {
		body->set_space(nullptr);
		memdelete(body);
	}
}

// Bodies.

TEST(Physics3D, ForcesAndDamping) {
	PhysicsWorld world;
	BodySW *body = world.add_body(PhysicsServer::BODY_MODE_RIGID, world.box(1, 1, 1));
	body->set_param(PhysicsServer::BODY_PARAM_MASS, 2);
	body->add_central_force(Vector3(100, 0, 0));
	world.step();
	// The force of 100 is used up by this step too: the next one shows the speed from gravity
	// alone.
	EXPECT_EQ(body->get_linear_velocity(), Vector3()) << "The first step in a space applies nothing.";
	world.step();
	expect_near(body->get_linear_velocity(), Vector3(0, -10 * STEP, 0));
	EXPECT_EQ(body->get_state(PhysicsServer::BODY_STATE_LINEAR_VELOCITY), Variant(body->get_linear_velocity()));

	// A factor below 0 counts as 0.
	body->set_param(PhysicsServer::BODY_PARAM_LINEAR_DAMP, 120);
	body->set_linear_velocity(Vector3(50, 0, 0));
	// At a mass of 2 the force of 12 accelerates by 6. Its arm of 1 along z makes a torque of 12
	// about y.
	body->add_force(Vector3(12, 0, 0), Vector3(0, 0, 1));
	world.step();
	// A damping of 120 gives a factor of 1 - 120 / 60 = -1. Taken as 0 it wipes out the 50, and
	// what is left is one step of force and gravity; used as it is, the body would shoot
	// backwards.
	expect_near(body->get_linear_velocity(), Vector3(6, -10, 0) * STEP);
	// The cube's moments are 2 / 3 * mass, with a side of 2.
	expect_near(body->get_angular_velocity(), Vector3(0, 12 / (4.0 / 3) * STEP, 0));

	body->set_axis_lock(PhysicsServer::BODY_AXIS_LINEAR_Y, true);
	body->set_axis_lock(PhysicsServer::BODY_AXIS_ANGULAR_Y, true);
	const real_t y = body->get_transform().origin.y;
	world.step(5);
	// Exactly equal, since a locked axis must not creep even by rounding.
	EXPECT_EQ(body->get_transform().origin.y, y);
	EXPECT_EQ(body->get_angular_velocity(), Vector3());
}

TEST(Physics3D, AreasChangeGravityByPriority) {
	using Server = PhysicsServer;
	// Areas count from the highest priority down, with the 10 of the space last. COMBINE adds and
	// goes on, REPLACE sets and stops, COMBINE_REPLACE adds and stops, and REPLACE_COMBINE drops
	// what was gathered, sets its own and goes on. With low at REPLACE_COMBINE, the 2 of the high
	// area is dropped for 1, and 10 is added: 11.
	const struct {
		Server::AreaSpaceOverrideMode low, high;
		real_t gravity;
	} cases[] = {
		{ Server::AREA_SPACE_OVERRIDE_COMBINE, Server::AREA_SPACE_OVERRIDE_COMBINE, 10 + 1 + 2 },
		{ Server::AREA_SPACE_OVERRIDE_COMBINE, Server::AREA_SPACE_OVERRIDE_REPLACE, 2 },
		{ Server::AREA_SPACE_OVERRIDE_COMBINE, Server::AREA_SPACE_OVERRIDE_COMBINE_REPLACE, 2 },
		{ Server::AREA_SPACE_OVERRIDE_COMBINE_REPLACE, Server::AREA_SPACE_OVERRIDE_COMBINE, 1 + 2 },
		{ Server::AREA_SPACE_OVERRIDE_COMBINE, Server::AREA_SPACE_OVERRIDE_REPLACE_COMBINE, 10 + 1 + 2 },
		{ Server::AREA_SPACE_OVERRIDE_REPLACE_COMBINE, Server::AREA_SPACE_OVERRIDE_COMBINE, 10 + 1 },
		{ Server::AREA_SPACE_OVERRIDE_DISABLED, Server::AREA_SPACE_OVERRIDE_COMBINE, 10 + 2 },
	};
	PhysicsWorld world;
	BodySW *body = world.add_body(Server::BODY_MODE_RIGID, world.box(1, 1, 1));
	// Gravity is read from the body and must not carry it out of the areas meanwhile.
	body->set_axis_lock(Server::BODY_AXIS_LINEAR_Y, true);
	// Added before the low one, so the order of adding can't be mistaken for that of the
	// priorities.
	AreaSW *high = world.add_area(world.box(3, 3, 3));
	AreaSW *low = world.add_area(world.box(3, 3, 3));
	high->set_param(Server::AREA_PARAM_GRAVITY, 2);
	high->set_param(Server::AREA_PARAM_PRIORITY, 2);
	low->set_param(Server::AREA_PARAM_GRAVITY, 1);
	// Has to stay below 2; rounded up, the two areas would tie.
	low->set_param(Server::AREA_PARAM_PRIORITY, 1.7);
	for (const auto &c : cases) {
		// From one overriding mode to the next without a stop in between.
		low->set_space_override_mode(c.low);
		high->set_space_override_mode(c.high);
		world.step(3);
		expect_near(body->get_gravity(), Vector3(0, -c.gravity, 0));
	}

	// A point two metres away, with the strength a quarter at that distance.
	high->set_space_override_mode(Server::AREA_SPACE_OVERRIDE_REPLACE);
	high->set_param(Server::AREA_PARAM_GRAVITY_IS_POINT, true);
	high->set_param(Server::AREA_PARAM_GRAVITY_VECTOR, Vector3(2, 0, 0));
	high->set_param(Server::AREA_PARAM_GRAVITY_DISTANCE_SCALE, 0.5);
	world.step(2);
	// The strength is divided by (2 * 0.5 + 1) squared, which is 4, so 2 becomes 0.5. It points
	// along x, towards the point.
	expect_near(body->get_gravity(), Vector3(0.5, 0, 0));
	EXPECT_FLOAT_EQ(body->get_area_linear_damp(), 0.1);

	// Freed while the body is inside, so the body has to drop it from the areas it counts.
	world.free(high);
	low->set_space_override_mode(Server::AREA_SPACE_OVERRIDE_DISABLED);
	world.step(2);
	expect_near(body->get_gravity(), Vector3(0, -10, 0));
}

TEST(Physics3D, KinematicBodiesMoveInTheNextStep) {
	PhysicsWorld world;
	BodySW *body = world.add_body(PhysicsServer::BODY_MODE_KINEMATIC, world.box(1, 1, 1), Vector3(3, 0, 0));
	EXPECT_EQ(body->get_transform().origin, Vector3(3, 0, 0)) << "Before the first step it is placed.";
	world.step();
	// One unit along x and a quarter turn about y, to be covered in a single step.
	const Transform target(Basis(Vector3(0, 1, 0), real_t(Math_PI / 2)), Vector3(4, 0, 0));
	body->set_state(PhysicsServer::BODY_STATE_TRANSFORM, target);
	// The new transform is a target for now; reading it back still gives the old place.
	EXPECT_EQ(body->get_transform().origin, Vector3(3, 0, 0));
	world.step();
	EXPECT_EQ(body->get_transform(), target);
	// The speed follows from the way covered: 1 in 1 / 60 is 60, and a quarter turn in that time
	// is 30 * pi. Others are carried along by this speed.
	expect_near(body->get_linear_velocity(), Vector3(60, 0, 0), 1e-3);
	expect_near(body->get_angular_velocity(), Vector3(0, 30 * Math_PI, 0), 1e-2);
	world.step();
	// A step without a new target lets it come to rest.
	EXPECT_FALSE(body->is_active());
	CollisionObjectSW *found[1];
	// Asks the broad phase, so it is the bounding box in there that counts and not the exact
	// shape.
	const auto is_met_at = [&](const Vector3 &p_point) {
		return world.space->get_broadphase()->cull_point(p_point, found, 1, nullptr) > 0;
	};
	EXPECT_FALSE(is_met_at(Vector3(4, 9, 0)));
	// Ten times as high, it reaches from -10 to 10 while its origin stays. The broad phase has to
	// take in the new size although nothing moved.
	body->set_state(PhysicsServer::BODY_STATE_TRANSFORM, Transform(target.basis.scaled(Vector3(1, 10, 1)), target.origin));
	world.step(2);
	EXPECT_TRUE(is_met_at(Vector3(4, 9, 0))) << "It grows where it stands.";
	// Set down exactly on the top at 10, with a half height of 0.5.
	BodySW *crate = world.add_body(PhysicsServer::BODY_MODE_RIGID, world.box(0.5, 0.5, 0.5), Vector3(4, 10.5, 0));
	world.step(60);
	EXPECT_FALSE(crate->is_active());
	body->set_state(PhysicsServer::BODY_STATE_TRANSFORM, target);
	world.step(60);
	EXPECT_LT(crate->get_transform().origin.y, 9) << "It sleeps on nothing.";

	// A rigid body that becomes kinematic stays where it is, even when something keeps it awake.
	BodySW *other = world.add_body(PhysicsServer::BODY_MODE_RIGID, world.box(1, 1, 1), Vector3(0, 50, 0));
	// Asking for contact reports keeps the body from falling asleep.
	other->set_max_contacts_reported(1);
	world.step(20);
	const Transform before = other->get_transform();
	// It is falling fast at this moment. The speed has to be dropped, and the place it has now
	// must become its target.
	other->set_mode(PhysicsServer::BODY_MODE_KINEMATIC);
	world.step(3);
	EXPECT_EQ(other->get_transform(), before);
}

// A motion that ends inside a tilted floor has to be noticed, for a floor of 1000 as well as for
// one of 10, where coordinates are much finer.
TEST(Physics3D, MotionsEndAtFloorsOfAnySize) {
	for (const real_t size : { 10, 1000 }) {
		PhysicsWorld world;
		const Transform place(Basis(Vector3(0.3, 0.7, 0.1).normalized(), 0.4), Vector3());
		world.add_body(PhysicsServer::BODY_MODE_STATIC, world.box(size, 0.2, size * 0.4), place);
		BodySW *body = world.add_body(PhysicsServer::BODY_MODE_KINEMATIC, world.box(0.5, 0.5, 0.5), Vector3(0, 5, 0));
		world.step();
		int misses = 0;
		for (int i = 0; i < 100; ++i) {
			// Tried by turns without a margin and with a small one.
			const real_t margin = i % 2 ? 0 : 0.001;
			// In the floor's own frame. The height is 0.2 + 0.5 + 0.001, which leaves a gap of
			// 0.001 between the faces. Multiplying by 37 modulo 100 scatters z over 100 different
			// places, and x and z both stay within the floor.
			const Vector3 start(size * (i - 50) / 60, 0.701, size * (i * 37 % 100 - 50) / 150);
			// Sinks by 0.01 in the floor's frame, ten times the gap, so each of the motions has to
			// hit.
			const Vector3 motion = place.basis.xform(Vector3(real_t(1) / 60, -0.01, 0));
			// The start is turned with the floor, so that the faces lie parallel.
			misses += !world.space->body_test_motion(body, place * Transform(Basis(), start), motion, true, margin, nullptr, true);
		}
		EXPECT_EQ(misses, 0) << size;
	}
}

TEST(Physics3D, MassComesFromShapes) {
	PhysicsWorld world;
	BodySW *body = world.add_body(PhysicsServer::BODY_MODE_RIGID, nullptr);
	world.step();
	// A body without shapes gets a moment of 1 about each axis, and with it something to divide
	// by.
	EXPECT_EQ(body->get_inv_inertia(), Vector3(1, 1, 1));

	// Three times the size, three times the share.
	body->set_param(PhysicsServer::BODY_PARAM_MASS, 4);
	body->add_shape(world.box(1, 1, 1), Transform(Basis(), Vector3(4, 0, 0)));
	body->add_shape(world.box(1, 1, 3), Transform());
	world.step();
	// The volumes are as 1 to 3, so the centre lies at (1 * 4 + 3 * 0) / 4 = 1.
	expect_near(body->get_center_of_mass(), Vector3(1, 0, 0));

	// Rays have no size, planes no end.
	const std::function<ShapeSW *()> shapes[] = {
		[&] {
			Dictionary ray;
			ray["length"] = 2;
			ray["slips_on_slope"] = false;
			return world.shape<RayShapeSW>(ray);
		},
		[&] { return world.shape<PlaneShapeSW>(Plane(0, 1, 0, -100)); },
	};
	for (const auto &make_shape : shapes) {
		BodySW *odd = world.add_body(PhysicsServer::BODY_MODE_RIGID, make_shape(), Vector3(0, 300, 0));
		odd->set_angular_velocity(Vector3(0, 1, 0));
		world.step(5);
		// A sum with something infinite or not a number in it isn't finite either, so one check
		// covers both values.
		EXPECT_TRUE(std::isfinite(odd->get_transform().basis.determinant() + odd->get_center_of_mass().length()));
		EXPECT_LT(odd->get_transform().origin.y, 300);
		// The next one starts at the same place.
		world.free(odd);
	}

	const Silence silence;
	Reports reports;
	body->set_param(PhysicsServer::BODY_PARAM_MASS, 0);
	EXPECT_EQ(reports.take(), "BodySW::set_param: Condition \"p_value <= 0\" is true.");
	// The refused mass leaves the old one in force.
	EXPECT_EQ(body->get_param(PhysicsServer::BODY_PARAM_MASS), 4);
}

TEST(Physics3D, ContactsTellOfTheOtherBody) {
	PhysicsWorld world;
	BodySW *floor = world.add_body(PhysicsServer::BODY_MODE_KINEMATIC, world.box(20, 1, 20), Vector3(0, -1, 0));
	floor->set_instance_id(77);
	floor->set_max_contacts_reported(8);
	BodySW *box = world.add_body(PhysicsServer::BODY_MODE_RIGID, world.box(1, 1, 1), Vector3(2, 1, 0));
	box->set_max_contacts_reported(8);
	world.step(30);
	// A tenth in one step makes a speed of 6, which the contacts have to pass on to the box.
	floor->set_state(PhysicsServer::BODY_STATE_TRANSFORM, Transform(Basis(), Vector3(0.1, -1, 0)));
	world.step();

	// Two faces that lie on each other keep four points, and both bodies get the same number.
	ASSERT_EQ(box->get_contact_count(), 4);
	ASSERT_EQ(floor->get_contact_count(), 4);
	for (int i = 0; i < 4; ++i) {
		const BodySW::Contact &contact = box->get_contact(i);
		EXPECT_EQ(contact.collider, floor->get_self());
		EXPECT_EQ(contact.collider_instance_id, 77u);
		// Seen from the box, the normal points from the floor towards it.
		expect_near(contact.local_normal, Vector3(0, 1, 0));
		expect_near(contact.collider_velocity_at_pos, Vector3(6, 0, 0), 1e-3);
		// The points are measured from the centre of the box, so each of them is one of its lower
		// corners.
		expect_near(contact.local_pos.abs(), Vector3(1, 1, 1), 0.02);
		// Each has its own origin.
		const BodySW::Contact &other = floor->get_contact(i);
		expect_near(other.collider_pos + Vector3(0, -1, 0), contact.local_pos + Vector3(2, 1, 0), 0.02);
	}

	BodySW::Contact contact;
	box->set_max_contacts_reported(2);
	// With room for two, 0.2 takes the place of 0.1, the shallowest so far, and 0.05 finds both
	// kept ones deeper and is dropped. That leaves 0.3 and 0.2.
	for (const real_t depth : { 0.1, 0.3, 0.2, 0.05 }) {
		contact.depth = depth;
		box->add_contact(contact);
	}
	EXPECT_EQ(box->get_contact_count(), 2);
	// The sum is compared, as the order in which they are kept isn't fixed.
	EXPECT_FLOAT_EQ(box->get_contact(0).depth + box->get_contact(1).depth, 0.5);
	// No memory is taken for contacts that never come.
	box->set_max_contacts_reported(0x7FFFFFFF);
}

TEST(Physics3D, LiftAlongAWallReportsContactsOnly) {
	PhysicsWorld world;
	BodySW *wall = world.add_body(PhysicsServer::BODY_MODE_STATIC, world.box(1, 1, 1));
	// The halves add up to 2 and the centres are 1.9 apart, so the lift stands 0.1 deep in the
	// wall.
	BodySW *lift = world.add_body(PhysicsServer::BODY_MODE_KINEMATIC, world.box(1, 1, 1), Vector3(1.9, 0, 0));
	lift->set_max_contacts_reported(4);
	world.step(3);
	EXPECT_GT(lift->get_contact_count(), 0);
	// Neither of the two can be pushed, so the contact may be reported but must leave speeds and
	// places untouched to the last bit.
	EXPECT_EQ(lift->get_linear_velocity(), Vector3());
	EXPECT_EQ(wall->get_linear_velocity(), Vector3());
	EXPECT_EQ(lift->get_transform().origin, Vector3(1.9, 0, 0));
}

TEST(Physics3D, FastBodiesStopAtThinWalls) {
	for (const bool is_continuous : { false, true }) {
		// At 300 a body moves 5 in a step. From these starts it stands at about 4, 2.7 and 2.9
		// after its first step past the wall, clear of it on the far side.
		for (const real_t start : { -1.0, -2.3, -7.1 }) {
			PhysicsWorld world;
			world.default_area->set_param(PhysicsServer::AREA_PARAM_GRAVITY, 0);
			world.add_body(PhysicsServer::BODY_MODE_STATIC, world.box(0.05, 5, 5));
			// Turned by a quarter about y, so that its long side of 0.4 lies along the flight.
			BodySW *bullet = world.add_body(PhysicsServer::BODY_MODE_RIGID, world.box(0.1, 0.1, 0.2),
					Transform(Basis(Vector3(0, 1, 0), real_t(Math_PI / 2)), Vector3(start, 0, 0)));
			bullet->set_continuous_collision_detection(is_continuous);
			// The speed is set after the body has settled into the space, since the first step
			// there applies nothing.
			world.step(2);
			bullet->set_state(PhysicsServer::BODY_STATE_LINEAR_VELOCITY, Vector3(300, 0, 0));
			world.step(60);
			// Works both ways: with the setting the bullet has to stay in front, and without it it
			// has to pass. Otherwise the test would show nothing about the setting.
			EXPECT_EQ(bullet->get_transform().origin.x < 0, is_continuous) << start;
		}
	}
}

// The contacts that a ball has rolled over lie on a line, and must make room for the next.
TEST(Physics3D, BallsRollWithoutSinkingIn) {
	for (const real_t speed : { 0.3, 1.0, 2.3, 6.0 }) {
		PhysicsWorld world;
		world.add_body(PhysicsServer::BODY_MODE_STATIC, world.box(50, 1, 5), Vector3(0, -1, 0));
		BodySW *ball = world.add_body(PhysicsServer::BODY_MODE_RIGID, world.sphere(0.3), Vector3(0, 0.3, 0));
		ball->set_linear_velocity(Vector3(speed, 0, 0));
		for (int i = 0; i < 180; ++i) {
			world.step();
			// A radius of 0.3 may sink in by 0.011 at most and rise by no more than 0.001, in each
			// single step and not just at the end.
			EXPECT_NEAR(ball->get_transform().origin.y, 0.295, 0.006) << speed << " " << i;
		}
		// The ball starts out sliding, and friction turns it until it rolls. A solid ball keeps 5
		// / 7 of its speed in that.
		EXPECT_NEAR(ball->get_linear_velocity().x, speed * 5 / 7, speed * 0.03);
	}
}

// At first its point and the floor's differ by rounding alone.
TEST(Physics3D, BallsRollOnFromExactlyOnTheFloor) {
	for (const real_t radius : { 0.1, 0.2, 0.5 }) {
		PhysicsWorld world;
		world.add_body(PhysicsServer::BODY_MODE_STATIC, world.box(50, 0.1, 2));
		// Added up in real_t, as the engine would, so that the lowest point lies on the top of the
		// floor but for rounding.
		BodySW *ball = world.add_body(PhysicsServer::BODY_MODE_RIGID, world.sphere(radius), Vector3(0, real_t(0.1) + radius, 0));
		ball->set_linear_velocity(Vector3(5, 0, 0));
		// The spin fits the speed: the lowest point moves back by 5 / radius * radius = 5 and so
		// stands still on the floor. Friction has nothing to brake.
		ball->set_angular_velocity(Vector3(0, 0, -5 / radius));
		world.step(60);
		EXPECT_NEAR(ball->get_linear_velocity().x, 5, 0.1) << radius;
	}
}

TEST(Physics3D, FastBodiesSlideOnFloors) {
	PhysicsWorld world;
	world.add_body(PhysicsServer::BODY_MODE_STATIC, world.box(50, 1, 5), Vector3(0, -1, 0));
	BodySW *box = world.add_body(PhysicsServer::BODY_MODE_RIGID, world.box(0.3, 0.3, 0.3), Vector3(0, 0.3, 0));
	box->set_continuous_collision_detection(true);
	box->set_param(PhysicsServer::BODY_PARAM_FRICTION, 0);
	// About 0.27 in a step, along a floor the box touches all the time. The check for fast bodies
	// must not take that floor for a wall in the way.
	box->set_linear_velocity(Vector3(16, 0, 0));
	world.step(120);
	EXPECT_NEAR(box->get_linear_velocity().x, 16, 0.1);
}

// Along a wall, both of pieces.
TEST(Physics3D, SeamsInCornersStopNothing) {
	PhysicsWorld world;
	// Pieces with a depth of 1, laid end to end along z, so there is a seam every unit. The wall's
	// face is at x = 2, where the box with its half width of 0.4 touches it from 1.6.
	ShapeSW *floor = world.box(2, 0.5, 0.5), *wall = world.box(0.5, 1, 0.5);
	for (int i = 0; i < 12; ++i) {
		world.add_body(PhysicsServer::BODY_MODE_STATIC, floor, Vector3(0, -0.5, i));
		world.add_body(PhysicsServer::BODY_MODE_STATIC, wall, Vector3(2.5, 1, i));
	}
	BodySW *box = world.add_body(PhysicsServer::BODY_MODE_RIGID, world.box(0.4, 0.4, 0.4), Vector3(1.6, 0.4, 0));
	box->set_param(PhysicsServer::BODY_PARAM_FRICTION, 0);
	box->set_linear_velocity(Vector3(0, 0, 3.3));
	for (int i = 0; i < 180; ++i) {
		// Pushes into the wall throughout, and has to be given again for each step.
		box->add_central_force(Vector3(5, 0, 0));
		world.step();
	}
	// Without friction, three seconds at 3.3 make 9.9. A box that catches on a seam falls short of
	// that or hops.
	expect_near(box->get_transform().origin, Vector3(1.6, 0.4, 9.9), 0.1);
}

// Bad input.

TEST(Physics3D, NothingIsLostToBadNumbers) {
	PhysicsWorld world;
	world.add_body(PhysicsServer::BODY_MODE_STATIC, world.box(20, 1, 20), Vector3(0, -1, 0));
	BodySW *body = world.add_body(PhysicsServer::BODY_MODE_RIGID, world.box(1, 1, 1), Vector3(0, 1, 0));
	BodySW *above = world.add_body(PhysicsServer::BODY_MODE_RIGID, world.box(1, 1, 1), Vector3(0, 3, 0));
	BodySW *kinematic = world.add_body(PhysicsServer::BODY_MODE_KINEMATIC, world.box(1, 1, 1), Vector3(9, 5, 0));
	AreaSW *area = world.add_area(world.box(1, 1, 1), Vector3(-9, 5, 0));
	world.step(10);

	const Silence silence;
	Reports reports;
	// A pause.
	const Transform before = body->get_transform();
	// None of these lengths may move anything, and none is worth a report either.
	for (const real_t step : { real_t(0), -STEP, real_t(NAN) }) {
		world.step(3, step);
	}
	EXPECT_EQ(body->get_transform(), before);
	EXPECT_EQ(reports.take(), "");

	// The last is a proper number just beyond the limit of about 3.16e18.
	const real_t bad[] = { NAN, INFINITY, 3.2e18 };
	for (const real_t number : bad) {
		const Transform far(Basis(), Vector3(0, 0, number));
		// Kinematic bodies keep a target of their own, so they have to refuse the same values as
		// rigid ones.
		for (BodySW *moved : { body, kinematic }) {
			moved->set_state(PhysicsServer::BODY_STATE_TRANSFORM, far);
			EXPECT_TRUE(reports.has("CollisionObjectSW::_set_transform")) << reports.take();
			EXPECT_TRUE(reports.has("Object went too far away (more than '3162277660168378880' units from origin).")) << reports.take();
			reports.take();
		}
		area->set_transform(far);
		EXPECT_NE(reports.take(), "");
		// A refused transform leaves the object where it was.
		EXPECT_EQ(area->get_transform().origin, Vector3(-9, 5, 0));
	}
	body->set_state(PhysicsServer::BODY_STATE_TRANSFORM, Transform(Basis() * real_t(NAN)));
	EXPECT_NE(reports.take(), "");
	body->set_shape_transform(0, Transform(Basis(), Vector3(NAN, 0, 0)));
	EXPECT_NE(reports.take(), "");

	// What is not a number doesn't spread.
	body->set_state(PhysicsServer::BODY_STATE_LINEAR_VELOCITY, Vector3(NAN, 0, 0));
	body->set_state(PhysicsServer::BODY_STATE_ANGULAR_VELOCITY, Vector3(0, INFINITY, 0));
	// Forces gather until the next step, which has to throw this one away and report it.
	body->add_central_force(Vector3(NAN, NAN, NAN));
	world.step();
	EXPECT_NE(reports.take(), "");
	world.step(300);
	// The bodies stay put as if nothing had been set, and so does the one that rests on top.
	expect_near(body->get_transform().origin, Vector3(0, 1, 0), 0.1);
	expect_near(above->get_transform().origin, Vector3(0, 3, 0), 0.1);
	expect_near(kinematic->get_transform().origin, Vector3(9, 5, 0));

	// As far as it may go.
	body->set_state(PhysicsServer::BODY_STATE_TRANSFORM, Transform(Basis(), Vector3(0, 0, 3.1e18)));
	// Just within the limit, so it is taken over unchanged.
	EXPECT_EQ(body->get_transform().origin.z, real_t(3.1e18));
	// A step covers 1e18 / 60 = 1.7e16 and the limit is 6e16 away, so the body runs into it after
	// a few steps.
	body->set_state(PhysicsServer::BODY_STATE_LINEAR_VELOCITY, Vector3(0, 0, 1e18));
	world.step(60);
	reports.take();
	// Where it ends up is left open, and so is what was reported on the way. It just has to be a
	// number.
	EXPECT_TRUE(std::isfinite(body->get_transform().origin.length()));
}

TEST(Physics3D, RowsWithoutGivenMass) {
	const Silence silence;
	Reports reports;
	// The arm (1, 0, 0) crossed with the axis (0, 1, 0) is (0, 0, 1), which picks 4 from the
	// inverse inertia. With the inverse mass of 0.5 that makes 4.5, and the second body adds
	// nothing.
	const JacobianEntrySW linear(Basis(), Basis(), Vector3(1, 0, 0), Vector3(), Vector3(0, 1, 0), Vector3(1, 2, 4), 0.5, Vector3(), 0);
	EXPECT_EQ(linear.m_Adiag, 4.5);
	EXPECT_TRUE(reports.empty());
	const JacobianEntrySW rigid(Vector3(0, 1, 0), Basis(), Basis(), Vector3(), Vector3());
	// Without inertia on either side the sum is 0. The answer has to be 0 then, not one divided by
	// it.
	EXPECT_EQ(rigid.get_effective_mass(), 0);
	EXPECT_EQ(reports.take(), "JacobianEntrySW::JacobianEntrySW: Condition \"m_Adiag <= real_t(0.0)\" is true.");
}

// Slots.

TEST(Physics3D, SlotsKeepTheirEntries) {
	PhysicsWorld world;
	ShapeSW *box = world.box(1, 1, 1), *small = world.box(0.5, 0.5, 0.5);
	BodySW *body = world.add_body(PhysicsServer::BODY_MODE_STATIC, box);
	body->add_shape(small, Transform(Basis(), Vector3(5, 0, 0)));
	// The same shape as in slot 0, at twice the size.
	body->add_shape(box, Transform(Basis() * 2, Vector3(10, 0, 0)));
	// Changes to shapes are gathered and worked off here, or in a step.
	CollisionObjectSW::update_pending_shapes();
	// Called an area but worked out as a volume: sides of 2, doubled to 4, give 64.
	EXPECT_EQ(body->get_shape_area(2), 64);
	// The shape counts how many slots of the body use it.
	EXPECT_EQ(box->get_owners().find(body)->get(), 2);

	// Returns the slot whose box holds the point, or -1 if there is none.
	const auto find = [&](const Vector3 &p_point) {
		CollisionObjectSW *result;
		int subindex = -1;
		world.space->get_broadphase()->cull_point(p_point, &result, 1, &subindex);
		return subindex;
	};
	EXPECT_EQ(find(Vector3(5, 0, 0)), 1);
	// Taking a shape away takes it out of every slot, and the others move down.
	static_cast<ShapeOwnerSW *>(body)->remove_shape(box);
	// Until the pending changes are worked off the body can't be found at all, which is better
	// than under a slot number that has changed.
	EXPECT_EQ(find(Vector3(5, 0, 0)), -1);
	CollisionObjectSW::update_pending_shapes();
	EXPECT_EQ(find(Vector3(5, 0, 0)), 0);
	EXPECT_EQ(find(Vector3()), -1);
	EXPECT_EQ(body->get_shape_count(), 1);

	const Silence silence;
	Reports reports;
	body->remove_shape(1);
	EXPECT_TRUE(reports.has("CollisionObjectSW::remove_shape: Index p_index = 1 is out of bounds (shapes.size() = 1)")) << reports.take();
	reports.take();
	// The world has already put the body into this space.
	world.space->add_object(body);
	EXPECT_EQ(reports.take(), "SpaceSW::add_object: Condition \"objects.has(p_object)\" is true.");
	// There is no such parameter: setting it does nothing and reading gives 0.
	world.space->set_param(PhysicsServer::SpaceParameter(9), 5);
	EXPECT_EQ(world.space->get_param(PhysicsServer::SpaceParameter(9)), 0);
}

// Areas that listen.

using Events = std::vector<std::string>;

// Writes a call down as text: "+5:1>0" says that shape 1 of the object with id 5 came into shape 0
// of the area. The list is held by reference and has to outlive the calls.
static void note_events(Listener &r_listener, Events &r_events) {
	r_listener.on_call = [&r_events](const Variant **p_args, int p_count) {
		ASSERT_EQ(p_count, 5);
		r_events.push_back(std::string(int(*p_args[0]) == PhysicsServer::AREA_BODY_ADDED ? "+" : "-") +
				std::to_string(int64_t(*p_args[2])) + ":" + std::to_string(int(*p_args[3])) + ">" + std::to_string(int(*p_args[4])));
	};
}

TEST(Physics3D, AreasTellWhoComesAndGoes) {
	PhysicsWorld world;
	world.default_area->set_param(PhysicsServer::AREA_PARAM_GRAVITY, 0);
	AreaSW *area = world.add_area(world.box(1, 1, 1));
	BodySW *body = world.add_body(PhysicsServer::BODY_MODE_RIGID, world.sphere(0.5));
	body->add_shape(world.sphere(0.5), Transform(Basis(), Vector3(0.2, 0, 0)));
	body->set_instance_id(5);
	Listener listener;
	Events events;
	note_events(listener, events);
	// Steps, has the space deliver its calls, then hands over what was noted and leaves the list
	// empty for the next round.
	const auto flush = [&](int p_steps = 2) {
		world.step(p_steps);
		world.space->run_queries();
		return std::exchange(events, Events());
	};
	const auto move = [&](const Vector3 &p_origin) { body->set_state(PhysicsServer::BODY_STATE_TRANSFORM, Transform(Basis(), p_origin)); };

	EXPECT_EQ(flush(), Events());
	area->set_monitor_callback(listener.get_instance_id(), "hear");
	// The body was inside before anyone listened, so the new listener is told of it now.
	EXPECT_EQ(flush(), (Events{ "+5:0>0", "+5:1>0" }));
	EXPECT_EQ(flush(), Events());
	// Only the boxes touch.
	move(Vector3(1.45, 1.45, 0));
	// The body's first shape is 0.45 past the edge on both axes. That is 0.64 from the corner,
	// more than the radius of 0.5, though its box still overlaps.
	EXPECT_EQ(flush(), (Events{ "-5:0>0", "-5:1>0" }));
	// In and out again between two reports.
	move(Vector3());
	// Steps without delivering, so that the arrival is still waiting when the body leaves. The two
	// cancel out.
	world.step(2);
	move(Vector3(9, 0, 0));
	EXPECT_EQ(flush(), Events());

	// Sleepers are noticed too when the area comes to them, and bodies that never move.
	body->set_state(PhysicsServer::BODY_STATE_SLEEPING, true);
	area->set_transform(Transform(Basis(), Vector3(9, 0, 0)));
	EXPECT_EQ(flush(), (Events{ "+5:0>0", "+5:1>0" }));
	// Layer and mask both go, since either one alone can make a pair.
	area->set_collision_layer(0);
	area->set_collision_mask(0);
	EXPECT_EQ(flush(), (Events{ "-5:0>0", "-5:1>0" }));
	area->set_collision_mask(1);
	EXPECT_EQ(flush(), (Events{ "+5:0>0", "+5:1>0" }));
	body->set_shape_as_disabled(1, true);
	EXPECT_EQ(flush(), (Events{ "-5:1>0" }));
	body->set_collision_layer(0);
	body->set_collision_mask(0);
	EXPECT_EQ(flush(), (Events{ "-5:0>0" }));
	BodySW *wall = world.add_body(PhysicsServer::BODY_MODE_STATIC, world.sphere(0.5), Vector3(9, 0, 0));
	EXPECT_EQ(flush(), Events()) << "Two static things never meet.";
	area->set_monitorable(true);
	// The id is 0 because the wall was never given one. Being monitorable lets the area meet
	// static bodies as well.
	EXPECT_EQ(flush(), (Events{ "+0:0>0" }));
	wall->set_state(PhysicsServer::BODY_STATE_TRANSFORM, Transform(Basis(), Vector3(10.4, 1.4, 0)));
	// 1.4 away on both axes is 0.57 from the corner, just out of reach for a radius of 0.5.
	EXPECT_EQ(flush(), (Events{ "-0:0>0" }));
	wall->set_state(PhysicsServer::BODY_STATE_TRANSFORM, Transform(Basis(), Vector3(9, 0, 0)));
	// The wall comes back in; this event was checked above and is dropped here.
	flush();
	world.free(wall);
	// The departure is still told, with the old id, though the wall no longer exists.
	EXPECT_EQ(flush(), (Events{ "-0:0>0" }));
}

TEST(Physics3D, AreasNoticeMonitorableAreas) {
	PhysicsWorld world;
	AreaSW *a = world.add_area(world.box(1, 1, 1)), *b = world.add_area(world.box(1, 1, 1), Vector3(0.5, 0, 0));
	a->set_instance_id(1);
	b->set_instance_id(2);
	Listener listener_a, listener_b;
	Events heard_a, heard_b;
	note_events(listener_a, heard_a);
	note_events(listener_b, heard_b);
	// Checks both lists together, so a call that reaches the wrong listener fails too.
	const auto flush = [&](const Events &p_expected_a, const Events &p_expected_b) {
		world.step(2);
		world.space->run_queries();
		EXPECT_EQ(std::exchange(heard_a, Events()), p_expected_a);
		EXPECT_EQ(std::exchange(heard_b, Events()), p_expected_b);
	};
	a->set_area_monitor_callback(listener_a.get_instance_id(), "hear");
	b->set_area_monitor_callback(listener_b.get_instance_id(), "hear");
	flush({}, {});
	b->set_monitorable(true);
	// Being monitorable is about being seen, not about seeing: a hears of b, while b hears nothing
	// of a.
	flush({ "+2:0>0" }, {});
	a->set_monitorable(true);
	flush({}, { "+1:0>0" });
	a->set_monitorable(false);
	flush({}, { "-1:0>0" });
	// Who was never told that it came is not told that it left.
	world.free(a);
	flush({}, {});
}

TEST(Physics3D, CallbacksMayFreeEverything) {
	const Silence silence;
	// What the callback does, by number: 0 frees the body that calls, 1 takes away its callback, 2
	// frees the area, 3 takes away the area's callback, 4 frees a body from the area's call, and 5
	// takes the area out of the space.
	for (int deed = 0; deed < 6; ++deed) {
		PhysicsWorld world;
		BodySW *body = world.add_body(PhysicsServer::BODY_MODE_RIGID, world.sphere(0.5));
		BodySW *second = world.add_body(PhysicsServer::BODY_MODE_RIGID, world.sphere(0.5), Vector3(0.5, 0, 0));
		AreaSW *area = world.add_area(world.box(1, 1, 1));
		// On the heap, so that it can be deleted while the world still knows its id.
		Listener *listener = memnew(Listener);
		const ObjectID id = listener->get_instance_id();
		area->set_monitor_callback(id, "hear");
		body->set_force_integration_callback(id, "hear", "data");
		second->set_force_integration_callback(id, "hear");
		listener->on_call = [&](const Variant **p_args, int p_count) {
			// A body passes its state and, if given, one value more. An area passes five
			// arguments.
			const bool is_body_call = p_count < 5;
			if (is_body_call) {
				EXPECT_EQ(static_cast<Object *>(*p_args[0]), world.direct_state);
				// The body with "data" gets two arguments, the other one gets just its state.
				EXPECT_EQ(p_count, world.direct_state->body == body ? 2 : 1);
			}
			if (deed == 0 && is_body_call && body) {
				// The pointer is cleared before the body is freed, so later calls see that it is
				// gone.
				world.free(std::exchange(body, nullptr));
			} else if (deed == 1 && is_body_call) {
				world.direct_state->body->set_force_integration_callback(0, StringName());
			} else if (deed == 2 && !is_body_call && area) {
				world.free(std::exchange(area, nullptr));
			} else if (deed == 3 && !is_body_call) {
				area->set_monitor_callback(0, StringName());
			} else if (deed == 4 && !is_body_call && body) {
				world.free(std::exchange(body, nullptr));
			} else if (deed == 5 && !is_body_call && area) {
				area->set_space(nullptr);
			}
		};
		for (int i = 0; i < 4; ++i) {
			world.step();
			world.space->run_queries();
		}
		EXPECT_GT(listener->call_count, 2) << deed;
		memdelete(listener);
		// Nobody is left to hear it.
		world.step();
		// The callbacks that are left still hold the id of the deleted listener, and finding
		// nobody under it must do no harm.
		world.space->run_queries();
	}
}

TEST(Physics3D, TheViewOfABodyEndsWithIt) {
	PhysicsWorld world;
	BodySW *body = world.add_body(PhysicsServer::BODY_MODE_RIGID, world.sphere(1), Vector3(1, 2, 3));
	// The view has no data of its own and reads from the body it is pointed at.
	world.direct_state->body = body;
	EXPECT_EQ(world.direct_state->get_transform().origin, Vector3(1, 2, 3));
	EXPECT_EQ(world.direct_state->get_space_state(), world.space->get_direct_state());

	const Silence silence;
	Reports reports;
	// No contact reports were asked for, so even index 0 is out of range.
	EXPECT_EQ(world.direct_state->get_contact_local_shape(0), -1);
	EXPECT_TRUE(reports.has("PhysicsDirectBodyStateSW::get_contact_local_shape: Index p_contact_idx = 0 is out of bounds "
							"(body->contact_count = 0)"));
	reports.take();
	world.free(body);
	// The view has let go of the freed body and answers with a default and a report.
	EXPECT_EQ(world.direct_state->get_transform(), Transform());
	EXPECT_NE(reports.take(), "");
}
