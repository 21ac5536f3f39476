// The 3D physics engine on the Bullet library, and what it has in common with the built-in one.
#include "core/engine/project_settings.h"
#include "modules/bullet/register_types.h"
#include "servers/physics_3d/physics_server_sw.h"
#include "tests/reports.h"
#include "tests/servers/physics_3d/senseless_calls.h"

#include <functional>
#include <gtest/gtest.h>
#include <thread>

using Server = PhysicsServer;

// Calls what the test wants whenever the server calls back.
class BulletListener : public Object {
	OBJECT_CLASS(BulletListener, Object);

public:
	// May stay empty. Tests capture their own variables by reference, which are gone when TearDown
	// runs; that is no danger as long as the listener is deleted there before anything steps the
	// server again.
	std::function<void(const Variant **p_args, int p_count)> on_call;
	// Counted before on_call runs, so a handler finds 1 here in its first call. Some handlers
	// choose what to do by this number.
	int calls = 0;

	// Takes a call under any name, so the "hear" that tests pass needs no method behind it. The
	// error is set to CALL_OK first, as the caller looks there to learn whether the call worked.
	Variant call(const StringName &p_method, const Variant **p_args, int p_argcount, Variant::CallError &r_error) override {
		r_error.error = Variant::CallError::CALL_OK;
		++calls;
		if (on_call) {
			on_call(p_args, p_argcount);
		}
		return Variant();
	}
};

// Gives a test a fresh server with one active space. Gravity is 10 and nothing is damped, so that
// results can be worked out by hand: a body that falls for a second moves by 5 and is 10 fast.
// Lengths of boxes are given as halves, so the common box is 2 wide.
class BulletServerTest : public testing::Test {
protected:
	Server *server = nullptr;
	RID space;
	RID box;
	BulletListener *listener = nullptr;

	// Virtual, so that the same tests can run with another engine. SetUp calls it once for each
	// test.
	virtual Server *make_server() {
		// A static is initialized once in a process, however many tests follow, so the types are
		// registered a single time. The comma operator keeps the order: the setting exists before
		// the registration runs.
		[[maybe_unused]] static const bool is_registered =
				(global_def(PhysicsServerManager::engine_setting_name, "DEFAULT"), register_bullet_types(), true);
		return PhysicsServerManager::new_named_server("Bullet");
	}
	// The server has to be initialized before it makes a space. The area functions take the space
	// itself here, which sets what holds wherever no area says otherwise.
	void SetUp() override {
		server = make_server();
		server->init();
		space = server->space_create();
		server->space_set_active(space, true);
		server->area_set_param(space, Server::AREA_PARAM_GRAVITY, 10);
		server->area_set_param(space, Server::AREA_PARAM_LINEAR_DAMP, 0);
		server->area_set_param(space, Server::AREA_PARAM_ANGULAR_DAMP, 0);
		box = make_shape(Server::SHAPE_BOX, Vector3(1, 1, 1));
		listener = memnew(BulletListener);
	}
	// The listener goes first, while nothing steps the server any more. Finishing comes before
	// deleting, as it still needs the server.
	void TearDown() override {
		memdelete(listener);
		server->finish();
		memdelete(server);
	}

	// What the data has to be depends on the type: half the lengths for a box, a radius for a
	// sphere, a dictionary for a capsule or cylinder, corners for polygons.
	RID make_shape(Server::ShapeType p_type, const Variant &p_data) {
		const RID shape = server->shape_create(p_type);
		server->shape_set_data(shape, p_data);
		return shape;
	}
	// The body gets its shape and its place before it enters the space, so it is never seen at the
	// origin and doesn't seem to have moved from there.
	RID make_body(Server::BodyMode p_mode, const RID &p_shape, const Vector3 &p_origin) {
		const RID body = server->body_create(p_mode);
		server->body_add_shape(body, p_shape);
		place(body, p_origin);
		server->body_set_space(body, space);
		return body;
	}
	// Its top is 1 above the given origin, so another box comes to rest 2 above it.
	RID make_wall(const Vector3 &p_origin) { return make_body(Server::BODY_MODE_STATIC, box, p_origin); }
	// Of 10 by 10 squares.
	void make_mesh_floor() {
		// Two triangles for each square, 600 corners in all, from -5 to 5 at height 0. Square 37
		// begins at x = 37 % 10 - 5 = 2 and z = 37 / 10 - 5 = -2.
		PoolVector<Vector3> faces;
		for (int i = 0; i < 100; ++i) {
			const Vector3 corner(i % 10 - 5, 0, i / 10 - 5);
			for (const Vector3 &offset : { Vector3(), Vector3(1, 0, 0), Vector3(1, 0, 1), Vector3(), Vector3(1, 0, 1), Vector3(0, 0, 1) }) {
				faces.push_back(corner + offset);
			}
		}
		make_body(Server::BODY_MODE_STATIC, make_shape(Server::SHAPE_CONCAVE_POLYGON, faces), Vector3());
	}
	// Has the size of a wall, but no callback and no effect on gravity until a test asks for that.
	RID make_area(const Vector3 &p_origin) {
		const RID area = server->area_create();
		server->area_add_shape(area, box);
		server->area_set_transform(area, Transform(Basis(), p_origin));
		server->area_set_space(area, space);
		return area;
	}
	// Also undoes any turning and stretching, as the basis is a new one.
	void place(const RID &p_body, const Vector3 &p_origin) {
		server->body_set_state(p_body, Server::BODY_STATE_TRANSFORM, Transform(Basis(), p_origin));
	}
	Vector3 get_origin(const RID &p_body) { return Transform(server->body_get_state(p_body, Server::BODY_STATE_TRANSFORM)).origin; }
	Vector3 get_velocity(const RID &p_body) { return server->body_get_state(p_body, Server::BODY_STATE_LINEAR_VELOCITY); }
	bool is_asleep(const RID &p_body) { return server->body_get_state(p_body, Server::BODY_STATE_SLEEPING); }
	// Callbacks are flushed before the step, so what a step finds is told in the next tick. Tests
	// that wait for a callback therefore need at least one tick more. With the usual step, 60
	// ticks are a second.
	void tick(int p_count = 1, real_t p_step = 1.0 / 60) {
		for (int i = 0; i < p_count; i++) {
			server->flush_queries();
			server->step(p_step);
		}
	}
};

// The same worlds under both engines.
class BothPhysicsServersTest : public BulletServerTest, public testing::WithParamInterface<bool> {
protected:
	// True stands for Bullet and false for the built-in engine, as in the names of the tests
	// below.
	Server *make_server() override { return GetParam() ? BulletServerTest::make_server() : memnew(PhysicsServerSW); }
};

INSTANTIATE_TEST_SUITE_P(Engines, BothPhysicsServersTest, testing::Bool(),
		[](const testing::TestParamInfo<bool> &p_info) { return p_info.param ? "Bullet" : "BuiltIn"; });

// Three stacks of four, one for each shape, on a floor whose top is at 0. All the shapes are 1
// high, so body 6 starts at x = 6 / 4 * 5 = 5 and y = 0.5 + 6 % 4 = 2.5. After 10 seconds each has
// to be where it began, and asleep.
TEST_P(BothPhysicsServersTest, stacks_stand_and_fall_asleep) {
	make_body(Server::BODY_MODE_STATIC, make_shape(Server::SHAPE_BOX, Vector3(20, 1, 20)), Vector3(0, -1, 0));
	Dictionary round;
	round["radius"] = 0.5;
	round["height"] = 1;
	PoolVector<Vector3> corners;
	for (int i = 0; i < 8; ++i) {
		// The three bits of i choose the signs, so that all eight corners come up: 5 gives (0.5,
		// -0.5, 0.5).
		corners.push_back(Vector3(i & 1 ? 0.5 : -0.5, i & 2 ? 0.5 : -0.5, i & 4 ? 0.5 : -0.5));
	}
	const RID shapes[] = { make_shape(Server::SHAPE_BOX, Vector3(0.5, 0.5, 0.5)), make_shape(Server::SHAPE_CYLINDER, round),
		make_shape(Server::SHAPE_CONVEX_POLYGON, corners) };
	std::vector<RID> bodies;
	std::vector<Vector3> starts;
	for (int i = 0; i < 12; ++i) {
		starts.push_back(Vector3(i / 4 * 5, 0.5 + i % 4, 0));
		bodies.push_back(make_body(Server::BODY_MODE_RIGID, shapes[i / 4], starts.back()));
	}
	tick(600);
	for (size_t i = 0; i < bodies.size(); ++i) {
		EXPECT_LT(get_origin(bodies[i]).distance_to(starts[i]), 0.1) << i;
		EXPECT_TRUE(is_asleep(bodies[i])) << i;
	}
}

// The plane is a body that can move, tilted by 30 degrees and free of gravity. The crate begins
// about 1.4 above it and so lands after some 0.53 seconds; within the second it must have pushed
// the plane down without passing through it.
TEST_P(BothPhysicsServersTest, endless_bodies_can_be_hit) {
	const RID body = server->body_create(Server::BODY_MODE_RIGID);
	server->body_set_param(body, Server::BODY_PARAM_GRAVITY_SCALE, 0);
	server->body_set_state(body, Server::BODY_STATE_CAN_SLEEP, false);
	// The shape is tilted inside of the body, so the body's own origin shows how far it was
	// pushed.
	server->body_add_shape(
			body, make_shape(Server::SHAPE_PLANE, Plane(0, 1, 0, 0)), Transform(Basis(Vector3(0, 0, 1), Math_PI / 6), Vector3()));
	server->body_set_space(body, space);
	const RID crate = make_body(Server::BODY_MODE_RIGID, box, Vector3(0, 3, 0));
	tick(60);
	EXPECT_LT(get_origin(body).y, -0.1);
	EXPECT_GT(get_origin(crate).y, get_origin(body).y);
}

// The crate lies across the corner where four squares meet, so it rests on several triangles at
// once. Contacts that come and go between them would make it tremble.
TEST_P(BothPhysicsServersTest, boxes_do_not_rock_on_meshes) {
	make_mesh_floor();
	const RID crate = make_body(Server::BODY_MODE_RIGID, make_shape(Server::SHAPE_BOX, Vector3(0.5, 0.5, 0.5)), Vector3(0, 0.6, 0));
	// A sleeping crate would have no speed at all, and the measuring would prove nothing.
	server->body_set_state(crate, Server::BODY_STATE_CAN_SLEEP, false);
	tick(120);
	// The first two seconds are for landing from 0.1 above the floor. Then the greatest speed of
	// 300 single steps counts, as the last one alone could be still by chance.
	real_t fastest = 0;
	for (int i = 0; i < 300; ++i) {
		tick();
		fastest = MAX(fastest, Vector3(server->body_get_state(crate, Server::BODY_STATE_ANGULAR_VELOCITY)).length());
	}
	// Bullet's library for 32-bit x86 has other roundings.
	EXPECT_LT(fastest, sizeof(void *) == 8 ? 0.01 : 0.03);
	EXPECT_NEAR(get_origin(crate).y, 0.5, 0.02);
}

// What slides or rolls goes on as on one floor, but stops at a curb, and lies on a gap that it is too large for.
TEST_P(BothPhysicsServersTest, seams_of_floors_stop_nothing) {
	// Lanes 0 and 1 run over twenty boxes side by side, lanes 2 and 3 over one mesh of strips.
	// Even lanes have a ball and odd ones a crate. Both shapes reach 0.3 down from their middle,
	// so they begin in touch with the floor at 0.
	const RID piece = make_shape(Server::SHAPE_BOX, Vector3(0.5, 0.5, 2)), ball = make_shape(Server::SHAPE_SPHERE, 0.3);
	const RID crate = make_shape(Server::SHAPE_BOX, Vector3(0.3, 0.3, 0.3));
	PoolVector<Vector3> faces;
	for (int i = 0; i < 20; ++i) {
		for (const Vector3 &offset :
				{ Vector3(0, 0, -2), Vector3(1, 0, -2), Vector3(1, 0, 2), Vector3(0, 0, -2), Vector3(1, 0, 2), Vector3(0, 0, 2) }) {
			faces.push_back(Vector3(i, 0, 0) + offset);
		}
	}
	const RID mesh = make_shape(Server::SHAPE_CONCAVE_POLYGON, faces);
	std::vector<RID> travellers;
	for (int lane = 0; lane < 4; ++lane) {
		const real_t z = lane * 10;
		if (lane < 2) {
			for (int i = 0; i < 20; ++i) {
				make_body(Server::BODY_MODE_STATIC, piece, Vector3(i + 0.5, -0.5, z));
			}
		} else {
			make_body(Server::BODY_MODE_STATIC, mesh, Vector3(0, 0, z));
		}
		// A bit beside the middle of the lane. Without friction nothing but a seam could take
		// speed away.
		travellers.push_back(make_body(Server::BODY_MODE_RIGID, lane % 2 ? crate : ball, Vector3(1.3, 0.3, z + 0.2)));
		server->body_set_param(travellers[lane], Server::BODY_PARAM_FRICTION, 0);
		server->body_set_state(travellers[lane], Server::BODY_STATE_LINEAR_VELOCITY, Vector3(5.7, 0, 0));
	}
	// The curb lies in lane 1 only. Its top is at -0.4 + 0.5 = 0.1 and its side at 17.5, so the
	// crate meets it at 17.2, after the first measuring and before the second.
	make_body(Server::BODY_MODE_STATIC, piece, Vector3(18, -0.4, 10));
	// These two pieces leave a gap from 0.5 to 0.6. A ball with a radius of 0.3 sinks into it by
	// 0.3 - sqrt(0.09 - 0.0025), which is about 0.004.
	make_body(Server::BODY_MODE_STATIC, piece, Vector3(0, -0.5, 40));
	make_body(Server::BODY_MODE_STATIC, piece, Vector3(1.1, -0.5, 40));
	const RID resting = make_body(Server::BODY_MODE_RIGID, ball, Vector3(0.55, 0.3, 40));
	for (int i = 0; i < 150; ++i) {
		tick();
		for (int lane = 0; lane < 4; ++lane) {
			// Looked at after each step, since a hop at a seam would be over by the end.
			EXPECT_NEAR(get_origin(travellers[lane]).y, 0.3, 0.02) << lane << " " << i;
		}
	}
	for (int lane = 0; lane < 4; ++lane) {
		// 150 ticks are 2.5 seconds, so a traveller that nothing slowed is at 1.3 + 14.25 = 15.55.
		EXPECT_NEAR(get_origin(travellers[lane]).x, 1.3 + 5.7 * 2.5, 0.3) << lane;
	}
	tick(60);
	EXPECT_LT(get_velocity(travellers[1]).x, 4);
	EXPECT_NEAR(get_origin(resting).y, 0.3, 0.02);
}

// At first they are deep in the floor.
TEST_P(BothPhysicsServersTest, what_falls_on_seams_goes_on) {
	// The same floor twice: boxes around z = 0 and a mesh around z = 10.
	const RID piece = make_shape(Server::SHAPE_BOX, Vector3(0.5, 0.5, 2)), ball = make_shape(Server::SHAPE_SPHERE, 0.25);
	PoolVector<Vector3> faces;
	for (int i = 0; i < 12; ++i) {
		make_body(Server::BODY_MODE_STATIC, piece, Vector3(i + 0.5, -0.5, 0));
		for (const Vector3 &corner :
				{ Vector3(0, 0, 8), Vector3(1, 0, 8), Vector3(1, 0, 12), Vector3(0, 0, 8), Vector3(1, 0, 12), Vector3(0, 0, 12) }) {
			faces.push_back(Vector3(i, 0, 0) + corner);
		}
	}
	make_body(Server::BODY_MODE_STATIC, make_shape(Server::SHAPE_CONCAVE_POLYGON, faces), Vector3());
	for (int i = 0; i < 80; ++i) {
		// Pairs of balls, one over the boxes and one over the mesh. From pair to pair they begin
		// 0.025 further and 0.01 higher, so they land at other parts of a seam and at other
		// depths. They touch down at more than 4 a second, which is about 0.07 in a step.
		const RID body = make_body(Server::BODY_MODE_RIGID, ball, Vector3(1 + i / 2 * 0.025, 1.2 + i / 2 * 0.01, i % 2 * 10));
		server->body_set_param(body, Server::BODY_PARAM_FRICTION, 0);
		server->body_set_state(body, Server::BODY_STATE_LINEAR_VELOCITY, Vector3(5, 0, 0));
		tick(60);
		// Some loss is allowed, but hitting the side of a seam would stop or turn the ball. In a
		// second it gets no further than about 7 of the 12 that the floor is long.
		EXPECT_GT(get_velocity(body).x, 3.5) << i;
		// Each ball has to be alone, or the next ones could meet it.
		server->free(body);
	}
}

// They are so deep in it that the way out of a neighbouring triangle may be all that holds them.
TEST_P(BothPhysicsServersTest, what_is_thrown_at_a_mesh_stays_above) {
	make_mesh_floor();
	Dictionary size;
	size["radius"] = 0.3;
	size["height"] = 0.6;
	const RID capsule = make_shape(Server::SHAPE_CAPSULE, size);
	std::vector<RID> bodies;
	for (int i = 0; i < 400; ++i) {
		// A grid of 20 by 20 with 0.1 between the capsules. Each begins 0.005 higher than the one
		// before, so they meet the floor at different moments of a step. At 15 a second a step
		// moves them by 0.25, almost their radius of 0.3.
		const RID body = make_body(Server::BODY_MODE_RIGID, capsule, Vector3(i % 20 * 0.1 - 1, 1 + i * 0.005, i / 20 * 0.1 - 1));
		// They overlap from the beginning; in a layer of their own they meet the floor and don't
		// push each other away.
		server->body_set_collision_layer(body, 2);
		server->body_set_state(body, Server::BODY_STATE_LINEAR_VELOCITY, Vector3(i % 7 - 3, -15, i % 5 - 2));
		bodies.push_back(body);
	}
	// Half a second is plenty: the highest begins below 3 and needs about 0.2 seconds. Sideways
	// they get at most 1.5 far, so they stay over the floor.
	tick(30);
	for (const RID &body : bodies) {
		EXPECT_GT(get_origin(body).y, 0);
	}
}

// A ball that lands without turning slides until friction has made it roll. For a solid ball 5 / 7
// of its speed is left then, whatever the friction is. The heights differ by 0.06 so that the
// balls touch down at different depths.
TEST_P(BothPhysicsServersTest, balls_roll_on_wherever_they_land) {
	make_body(Server::BODY_MODE_STATIC, make_shape(Server::SHAPE_BOX, Vector3(100, 1, 100)), Vector3(0, -1, 0));
	const RID ball = make_shape(Server::SHAPE_SPHERE, 0.25);
	RID bodies[60];
	for (int i = 0; i < 60; ++i) {
		bodies[i] = make_body(Server::BODY_MODE_RIGID, ball, Vector3(0, 1 + i * 0.06, i));
		server->body_set_state(bodies[i], Server::BODY_STATE_LINEAR_VELOCITY, Vector3(1, 0, 0));
	}
	// The highest ball falls 4.29 and lands after about 0.93 seconds, which leaves it half a
	// second to begin rolling.
	tick(90);
	for (const RID &body : bodies) {
		EXPECT_NEAR(get_velocity(body).x, 5.0 / 7, 0.1) << &body - bodies;
	}
}

TEST_P(BothPhysicsServersTest, balls_bounce_wherever_they_land) {
	make_body(Server::BODY_MODE_STATIC, make_shape(Server::SHAPE_BOX, Vector3(100, 1, 100)), Vector3(0, -1, 0));
	const RID small = make_shape(Server::SHAPE_SPHERE, 0.1), large = make_shape(Server::SHAPE_SPHERE, 0.3);
	struct {
		RID body;
		// The greatest speed upwards so far. It is enough to see it once, as a ball that bounced
		// soon falls again.
		real_t speed = 0;
		bool is_told = false;
	} balls[120];
	for (int i = 0; i < 120; ++i) {
		balls[i].body = make_body(Server::BODY_MODE_RIGID, i % 2 ? small : large, Vector3(i % 2 * 5, 2 + i * 0.01, i * 0.8));
		server->body_set_param(balls[i].body, Server::BODY_PARAM_BOUNCE, 0.8);
		// Contacts are kept only for bodies that ask for some.
		server->body_set_max_contacts_reported(balls[i].body, 1);
	}
	for (int step = 0; step < 60; ++step) {
		tick();
		for (auto &ball : balls) {
			ball.speed = MAX(ball.speed, get_velocity(ball.body).y);
			// Asked after each step, because a bounce may touch the floor in a single one.
			ball.is_told |= server->body_get_direct_state(ball.body)->get_contact_count() > 0;
		}
	}
	for (const auto &ball : balls) {
		// The lowest large ball falls 1.7 and arrives with sqrt(2 * 10 * 1.7) = 5.8, of which a
		// bounce of 0.8 leaves 4.7. The others fall further and so come back faster.
		EXPECT_GT(ball.speed, 4) << &ball - balls;
		EXPECT_TRUE(ball.is_told) << &ball - balls;
	}
}

TEST_P(BothPhysicsServersTest, balls_reach_the_walls_of_what_drives) {
	server->area_set_param(space, Server::AREA_PARAM_GRAVITY, 0);
	const RID wall = make_body(Server::BODY_MODE_RIGID, box, Vector3(3, 0, 0));
	server->body_set_param(wall, Server::BODY_PARAM_MASS, 1000);
	server->body_set_state(wall, Server::BODY_STATE_LINEAR_VELOCITY, Vector3(25, 0, 0));
	const RID ball = make_body(Server::BODY_MODE_RIGID, make_shape(Server::SHAPE_SPHERE, 0.2), Vector3());
	server->body_set_param(ball, Server::BODY_PARAM_BOUNCE, 0.5);
	server->body_set_state(ball, Server::BODY_STATE_LINEAR_VELOCITY, Vector3(28, 0, 0));
	// The smallest distance between the middles. It has to come down to the sum of wall half and
	// radius, so the ball neither turns back in the air nor sinks in.
	real_t least_way = 3;
	for (int i = 0; i < 90; ++i) {
		tick();
		least_way = MIN(least_way, get_origin(wall).x - get_origin(ball).x);
	}
	EXPECT_NEAR(least_way, 1 + 0.2, 0.1);
}

// What lies across a ridge is borne by both of its sides.
TEST_P(BothPhysicsServersTest, capsules_lie_on_bumpy_ground) {
	PoolVector<Vector3> faces;
	for (int i = 0; i < 400; ++i) {
		for (const Vector3 &offset : { Vector3(), Vector3(1, 0, 0), Vector3(1, 0, 1), Vector3(), Vector3(1, 0, 1), Vector3(0, 0, 1) }) {
			// The height is taken at the corner itself and not at its square, so that neighbouring
			// triangles meet without a step.
			const Vector3 corner = Vector3(i % 20 - 10, 0, i / 20 - 10) + offset;
			faces.push_back(corner + Vector3(0, std::sin(corner.x * 0.5f) * std::cos(corner.z * 0.4f) * 0.6f, 0));
		}
	}
	make_body(Server::BODY_MODE_STATIC, make_shape(Server::SHAPE_CONCAVE_POLYGON, faces), Vector3());
	Dictionary round;
	round["radius"] = 0.2;
	round["height"] = 0.5;
	const RID capsule = make_shape(Server::SHAPE_CAPSULE, round);
	std::vector<RID> capsules;
	for (int i = 0; i < 36; ++i) {
		// Six by six, 1.7 apart, which puts them from -5 to 3.5 in both directions.
		capsules.push_back(make_body(Server::BODY_MODE_RIGID, capsule, Vector3(i % 6 * 1.7 - 5, 1.5, i / 6 * 1.7 - 5)));
	}
	for (int i = 0; i < 400; ++i) {
		tick();
		for (const RID &body : capsules) {
			const Vector3 at = get_origin(body);
			// Some roll over the border.
			const real_t ground = std::sin(at.x * 0.5f) * std::cos(at.z * 0.4f) * 0.6f;
			// The middle of a capsule should be 0.2 or more above the ground. The wave is compared
			// with flat triangles that only touch it at their corners, so 0.1 below it is still
			// let pass.
			EXPECT_TRUE(at.y > ground - 0.1 || std::abs(at.x) > 9.7 || std::abs(at.z) > 9.7) << String(at).utf8().get_data();
		}
	}
}

// Eight crates of height 1, so the middle of the top one is at 7.5. As none may sleep, the solver
// has to hold the tower for 40 seconds, and small errors have time to add up.
TEST_P(BothPhysicsServersTest, towers_stand) {
	make_body(Server::BODY_MODE_STATIC, make_shape(Server::SHAPE_BOX, Vector3(20, 1, 20)), Vector3(0, -1, 0));
	const RID crate_shape = make_shape(Server::SHAPE_BOX, Vector3(0.5, 0.5, 0.5));
	RID top;
	for (int i = 0; i < 8; ++i) {
		top = make_body(Server::BODY_MODE_RIGID, crate_shape, Vector3(0, 0.5 + i, 0));
		server->body_set_state(top, Server::BODY_STATE_CAN_SLEEP, false);
	}
	tick(2400);
	EXPECT_LT(get_origin(top).distance_to(Vector3(0, 7.5, 0)), 0.3);
}

TEST_P(BothPhysicsServersTest, strong_damping_slows_bodies_down) {
	const struct { real_t damping, min_way, max_way; } cases[] = { { 0.5, 6, 8.5 }, { 1, 3, 7 }, { 2, 1.5, 5 }, { 100, 0, 0.2 } };
	for (const auto &c : cases) {
		// The heights are 5, 10, 20 and 1000, so no body is in the way of another.
		const RID body = make_body(Server::BODY_MODE_RIGID, box, Vector3(0, c.damping * 10, 0));
		server->body_set_param(body, Server::BODY_PARAM_GRAVITY_SCALE, 0);
		server->body_set_param(body, Server::BODY_PARAM_LINEAR_DAMP, c.damping);
		server->body_set_state(body, Server::BODY_STATE_LINEAR_VELOCITY, Vector3(10, 0, 0));
		tick(60);
		EXPECT_GE(get_origin(body).x, c.min_way) << c.damping;
		EXPECT_LE(get_origin(body).x, c.max_way) << c.damping;
	}
}

// A body that becomes a character or a rigid body again keeps its speed. One that was static has
// none to give back, so it starts at rest.
TEST_F(BulletServerTest, characters_fly_on) {
	const RID body = make_body(Server::BODY_MODE_RIGID, box, Vector3(0, 100, 0));
	server->body_set_state(body, Server::BODY_STATE_LINEAR_VELOCITY, Vector3(3, 0, 0));
	for (const Server::BodyMode mode : { Server::BODY_MODE_RIGID, Server::BODY_MODE_CHARACTER, Server::BODY_MODE_RIGID }) {
		tick(10);
		server->body_set_mode(body, mode);
		EXPECT_EQ(get_velocity(body).x, 3);
	}
	server->body_set_mode(body, Server::BODY_MODE_STATIC);
	server->body_set_mode(body, Server::BODY_MODE_RIGID);
	EXPECT_EQ(get_velocity(body), Vector3());
	// A column.
	server->body_set_param(body, Server::BODY_PARAM_ANGULAR_DAMP, 1);
	// Bullet takes the damping as the part of the speed that is lost in a second, so 1 leaves
	// nothing after a single step, however short that is.
	server->body_set_state(body, Server::BODY_STATE_ANGULAR_VELOCITY, Vector3(3, 0, 0));
	tick(2);
	EXPECT_EQ(Vector3(server->body_get_state(body, Server::BODY_STATE_ANGULAR_VELOCITY)), Vector3());
}

// The crate is put to sleep while it falls. It has to hang in the air until it is woken, and then
// fall onto the wall, where 2 is its place of rest. There it may not fall asleep on its own.
TEST_P(BothPhysicsServersTest, bodies_that_never_tire_sleep_when_told) {
	make_wall(Vector3());
	const RID crate = make_body(Server::BODY_MODE_RIGID, box, Vector3(0, 3, 0));
	server->body_set_state(crate, Server::BODY_STATE_CAN_SLEEP, false);
	tick(5);
	server->body_set_state(crate, Server::BODY_STATE_SLEEPING, true);
	const Vector3 place = get_origin(crate);
	tick(30);
	EXPECT_TRUE(is_asleep(crate));
	EXPECT_NEAR(get_origin(crate).y, place.y, 0.01);
	server->body_set_state(crate, Server::BODY_STATE_SLEEPING, false);
	tick(400);
	EXPECT_NEAR(get_origin(crate).y, 2, 0.01);
	EXPECT_FALSE(is_asleep(crate));
}

// Each of the changes takes the floor away from under a sleeping crate in its own way. An engine
// that leaves sleepers alone would let the crate hang in the air.
TEST_P(BothPhysicsServersTest, sleepers_wake_when_what_they_lie_on_changes) {
	const std::function<void(RID floor, RID crate)> changes[] = {
		[&](RID floor, RID) { server->free(floor); },
		[&](RID floor, RID) { server->body_set_space(floor, RID()); },
		[&](RID floor, RID) { server->body_set_shape_disabled(floor, 0, true); },
		[&](RID floor, RID) { server->body_remove_shape(floor, 0); },
		[&](RID floor, RID) { server->body_set_collision_layer(floor, 0), server->body_set_collision_mask(floor, 0); },
		[&](RID floor, RID) { place(floor, Vector3(0, -9, 0)); },
		[&](RID floor, RID crate) { server->body_add_collision_exception(floor, crate); },
	};
	// A new pair for each change, because most of the changes can't be undone. Awake, the crate
	// falls about 5 in the second, from 2 to far below 0.
	for (const auto &change : changes) {
		const RID floor = make_wall(Vector3());
		const RID crate = make_body(Server::BODY_MODE_RIGID, box, Vector3(0, 2, 0));
		tick(240);
		ASSERT_TRUE(is_asleep(crate));
		EXPECT_NEAR(get_origin(crate).y, 2, 0.05);
		change(floor, crate);
		tick(60);
		EXPECT_LT(get_origin(crate).y, 0) << &change - changes;
		server->free(crate);
		// The first change has already freed the floor, so freeing it again is reported as an
		// error.
		const Silence silence;
		server->free(floor);
	}
}

// Here nothing that touches the sleeper changes, only the forces on it. Three changes concern the
// crate that lies in the area; the last one starts the motor of a hinge, which moves the door.
TEST_P(BothPhysicsServersTest, sleepers_wake_when_forces_change) {
	make_wall(Vector3());
	const RID area = make_area(Vector3(0, 2, 0));
	server->area_set_monitor_callback(area, listener, "hear");
	// The area pulls upwards, but has no effect until its override mode is set.
	server->area_set_param(area, Server::AREA_PARAM_GRAVITY_VECTOR, Vector3(0, 1, 0));
	const RID crate = make_body(Server::BODY_MODE_RIGID, box, Vector3(0, 2, 0));
	const RID door = make_body(Server::BODY_MODE_RIGID, box, Vector3(20, 0, 0));
	// Without gravity the door can rest on its hinge beside the floor and fall asleep.
	server->body_set_param(door, Server::BODY_PARAM_GRAVITY_SCALE, 0);
	const RID hinge = server->joint_create_hinge(door, Transform(), RID(), Transform(Basis(), Vector3(20, 0, 0)));
	const auto set_gravity = [&](real_t p_y) { server->area_set_param(space, Server::AREA_PARAM_GRAVITY_VECTOR, Vector3(0, p_y, 0)); };
	const std::function<void(bool is_on)> changes[] = {
		[&](bool is_on) {
			server->area_set_space_override_mode(area, is_on ? Server::AREA_SPACE_OVERRIDE_REPLACE : Server::AREA_SPACE_OVERRIDE_DISABLED);
		},
		[&](bool is_on) { set_gravity(is_on ? 1 : -1); },
		[&](bool is_on) { server->body_set_param(crate, Server::BODY_PARAM_GRAVITY_SCALE, is_on ? -1 : 1); },
		[&](bool is_on) {
			server->hinge_joint_set_param(hinge, Server::HINGE_JOINT_MOTOR_TARGET_VELOCITY, 1);
			server->hinge_joint_set_param(hinge, Server::HINGE_JOINT_MOTOR_MAX_IMPULSE, 10);
			server->hinge_joint_set_flag(hinge, Server::HINGE_JOINT_FLAG_ENABLE_MOTOR, is_on);
		},
	};
	for (const auto &change : changes) {
		// Only the last change is about the door.
		const RID sleeper = &change == std::end(changes) - 1 ? door : crate;
		tick(400);
		ASSERT_TRUE(is_asleep(sleeper)) << &change - changes;
		change(true);
		tick(10);
		EXPECT_FALSE(is_asleep(sleeper)) << &change - changes;
		// Takes the change back, so that the crate falls down again and the next round finds it
		// asleep.
		change(false);
	}
	// Not what was told to sleep.
	tick(400);
	place(crate, Vector3(0, 2.5, 0));
	// The crate is 0.5 above its place of rest and sleeps only because it was told to. Gravity
	// that turns around must not wake it, unlike a crate that fell asleep by itself.
	server->body_set_state(crate, Server::BODY_STATE_SLEEPING, true);
	tick(5);
	set_gravity(1);
	tick(10);
	EXPECT_TRUE(is_asleep(crate));
}

// The platform moves by 1 / 40 in a tick, which is 1.5 a second. It reaches the crate when it is
// at 1 and ends at 3, so the crate has to be at 5 by then. Being pushed has to wake it.
TEST_P(BothPhysicsServersTest, moving_platforms_push_what_sleeps) {
	make_body(Server::BODY_MODE_STATIC, make_shape(Server::SHAPE_BOX, Vector3(20, 1, 20)), Vector3(0, -1, 0));
	const RID crate = make_body(Server::BODY_MODE_RIGID, box, Vector3(3, 1, 0));
	const RID platform = make_body(Server::BODY_MODE_KINEMATIC, box, Vector3(0, 1, 0));
	tick(240);
	ASSERT_TRUE(is_asleep(crate));
	for (int i = 1; i <= 120; ++i) {
		place(platform, Vector3(i / 40.0, 1, 0));
		tick();
	}
	EXPECT_GT(get_origin(crate).x, 4.9);
	// It stands, and so does what touches it.
	tick(60);
	const real_t x = get_origin(crate).x;
	tick(60);
	EXPECT_NEAR(get_origin(crate).x, x, 0.01);
	// The speed of a kinematic body comes from its moves, so it is zero once nobody places it any
	// more.
	EXPECT_EQ(get_velocity(platform), Vector3());
}

// A static body with a speed works like a conveyor belt: it stays where it is and drags along what
// lies on it. Setting the speed has to wake the crate, which then moves by about 1 * 2 seconds.
TEST_P(BothPhysicsServersTest, floors_that_only_seem_to_move_carry_crates) {
	const RID belt = make_body(Server::BODY_MODE_STATIC, make_shape(Server::SHAPE_BOX, Vector3(20, 1, 5)), Vector3(0, -1, 0));
	const RID crate = make_body(Server::BODY_MODE_RIGID, box, Vector3(0, 1, 0));
	tick(240);
	ASSERT_TRUE(is_asleep(crate));
	server->body_set_state(belt, Server::BODY_STATE_LINEAR_VELOCITY, Vector3(1, 0, 0));
	tick(120);
	EXPECT_NEAR(get_origin(crate).x, 2, 0.3);
	EXPECT_EQ(get_origin(belt), Vector3(0, -1, 0));
	EXPECT_EQ(get_velocity(belt), Vector3(1, 0, 0));
	server->body_set_state(belt, Server::BODY_STATE_LINEAR_VELOCITY, Vector3());
	tick(240);
	// With the belt at rest again nothing may keep the crate awake.
	EXPECT_TRUE(is_asleep(crate));
}

// The area with the higher priority comes first, then the other, then the space. COMBINE adds and
// goes on, REPLACE sets and ends it, COMBINE_REPLACE adds and ends it, REPLACE_COMBINE drops what
// was gathered so far and goes on. So with REPLACE_COMBINE in the low area the 2 of the high one
// is dropped, and 1 + 10 remain.
TEST_P(BothPhysicsServersTest, areas_change_gravity_by_priority) {
	const struct {
		Server::AreaSpaceOverrideMode low, high;
		real_t gravity;
	} cases[] = {
		{ Server::AREA_SPACE_OVERRIDE_COMBINE, Server::AREA_SPACE_OVERRIDE_COMBINE, 10 + 1 + 2 },
		{ Server::AREA_SPACE_OVERRIDE_COMBINE, Server::AREA_SPACE_OVERRIDE_REPLACE, 2 },
		{ Server::AREA_SPACE_OVERRIDE_COMBINE_REPLACE, Server::AREA_SPACE_OVERRIDE_COMBINE, 1 + 2 },
		{ Server::AREA_SPACE_OVERRIDE_COMBINE, Server::AREA_SPACE_OVERRIDE_REPLACE_COMBINE, 10 + 1 + 2 },
		{ Server::AREA_SPACE_OVERRIDE_REPLACE_COMBINE, Server::AREA_SPACE_OVERRIDE_COMBINE, 10 + 1 },
		{ Server::AREA_SPACE_OVERRIDE_DISABLED, Server::AREA_SPACE_OVERRIDE_COMBINE, 10 + 2 },
	};
	for (const auto &c : cases) {
		const RID areas[] = { make_area(Vector3()), make_area(Vector3()) };
		for (int i = 0; i < 2; ++i) {
			// The low area has gravity and priority 1, the high one 2, and the space pulls with
			// 10, so each sum in the table shows who took part.
			server->area_set_param(areas[i], Server::AREA_PARAM_GRAVITY, i + 1);
			server->area_set_param(areas[i], Server::AREA_PARAM_PRIORITY, i + 1);
			server->area_set_space_override_mode(areas[i], i ? c.high : c.low);
			server->area_set_monitor_callback(areas[i], listener, "hear");
		}
		const RID body = make_body(Server::BODY_MODE_RIGID, box, Vector3());
		// Keeps the body inside of the areas. The gravity that acts on it is still told.
		server->body_set_axis_lock(body, Server::BODY_AXIS_LINEAR_Y, true);
		tick(4);
		EXPECT_NEAR(server->body_get_direct_state(body)->get_total_gravity().y, -c.gravity, 1e-3) << &c - cases;
		server->free(body);
		server->free(areas[0]);
		server->free(areas[1]);
	}
}

TEST_P(BothPhysicsServersTest, bodies_follow_gravity_that_changes_around_them) {
	const RID area = make_area(Vector3()), other = make_area(Vector3());
	for (const RID &listened : { area, other }) {
		server->area_set_monitor_callback(listened, listener, "hear");
	}
	server->area_set_param(area, Server::AREA_PARAM_GRAVITY, 1);
	server->area_set_param(other, Server::AREA_PARAM_GRAVITY, 2);
	server->area_set_space_override_mode(other, Server::AREA_SPACE_OVERRIDE_REPLACE);
	const RID body = make_body(Server::BODY_MODE_RIGID, box, Vector3());
	server->body_set_axis_lock(body, Server::BODY_AXIS_LINEAR_Y, true);
	// Waits before it asks, since a change reaches the body with a step.
	const auto get_gravity = [&] {
		tick(2);
		return -server->body_get_direct_state(body)->get_total_gravity().y;
	};
	tick(4);
	EXPECT_NEAR(get_gravity(), 2, 1e-3);
	server->area_set_param(other, Server::AREA_PARAM_GRAVITY, 3);
	EXPECT_NEAR(get_gravity(), 3, 1e-3);
	server->area_set_space_override_mode(area, Server::AREA_SPACE_OVERRIDE_REPLACE);
	// Both areas replace the gravity now, so the priority has to decide between them.
	server->area_set_param(area, Server::AREA_PARAM_PRIORITY, 5);
	EXPECT_NEAR(get_gravity(), 1, 1e-3);
	server->area_set_space_override_mode(area, Server::AREA_SPACE_OVERRIDE_DISABLED);
	server->area_set_space_override_mode(other, Server::AREA_SPACE_OVERRIDE_DISABLED);
	server->area_set_param(space, Server::AREA_PARAM_GRAVITY, 4);
	EXPECT_NEAR(get_gravity(), 4, 1e-3);
}

// The handler changes the mass in each step and pushes only when it is 1. Gravity must pull as if
// nothing had changed, so the body falls as fast as the other one.
TEST_P(BothPhysicsServersTest, handlers_change_how_bodies_fall) {
	const RID body = make_body(Server::BODY_MODE_RIGID, box, Vector3()), other = make_body(Server::BODY_MODE_RIGID, box, Vector3(5, 0, 0));
	const real_t masses[] = { 100, 1, 50 };
	real_t pushed_speed = 0;
	listener->on_call = [&](const Variant **, int) {
		// The first call gives mass 1, the next ones 50 and 100, and then it begins again. The
		// force is added before the mass is set, yet it must act on the new mass: 30 on a mass of
		// 1 gives 30 / 60 = 0.5 more speed in a step.
		const real_t mass = masses[listener->calls % 3], force = mass == 1 ? 30 : 0;
		server->body_add_central_force(body, Vector3(force, 0, 0));
		server->body_set_param(body, Server::BODY_PARAM_MASS, mass);
		pushed_speed += force / 60;
	};
	server->body_set_force_integration_callback(body, listener, "hear");
	tick(30);
	EXPECT_GT(listener->calls, 20);
	EXPECT_NEAR(get_velocity(body).y, get_velocity(other).y, 0.001);
	// The allowance of 0.5 is one push, in case the last call and the last step don't match.
	EXPECT_NEAR(get_velocity(body).x, pushed_speed, 0.5);

	// One call stops the body and takes its weight. Both have to hold for the same step and stay
	// so after the callback is removed.
	listener->on_call = [&](const Variant **, int) {
		server->body_set_param(body, Server::BODY_PARAM_GRAVITY_SCALE, 0);
		server->body_set_state(body, Server::BODY_STATE_LINEAR_VELOCITY, Vector3());
	};
	tick();
	server->body_set_force_integration_callback(body, nullptr, "");
	tick(10);
	EXPECT_NEAR(get_velocity(body).y, 0, 0.001);

	server->body_set_force_integration_callback(body, listener, "hear");
	// Gravity is on in one call and off in the next, so in a second the body gets half of it and
	// is 5 fast.
	listener->on_call = [&](const Variant **, int) { server->body_set_param(body, Server::BODY_PARAM_GRAVITY_SCALE, listener->calls % 2); };
	tick(60);
	EXPECT_NEAR(get_velocity(body).y, -5, 0.2);
}

// Follows an area through all that can bring a body in or out. The signs and ids are gathered in a
// string, "+7" for body 7 that came and "-7" for one that went.
TEST_P(BothPhysicsServersTest, areas_tell_who_comes_and_goes) {
	const RID area = make_area(Vector3());
	const RID wall = make_wall(Vector3(0.5, 0, 0));
	server->body_attach_object_instance_id(wall, 7);
	std::string heard;
	listener->on_call = [&](const Variant **p_args, int p_count) {
		// An area's callback gets five arguments. Used here are the first, which says whether
		// something came or went, and the third, which is the id attached to the body.
		ASSERT_EQ(p_count, 5);
		heard += int(*p_args[0]) == Server::AREA_BODY_ADDED ? "+" : "-";
		heard += std::to_string(int64_t(*p_args[2]));
	};
	const auto listen = [&] {
		// One step has to find the change and a later flush has to tell it. The string is emptied
		// as it is read, so each check sees just what is new.
		tick(3);
		return std::exchange(heard, "");
	};
	EXPECT_EQ(listen(), "");
	// It lay there before.
	server->area_set_monitorable(area, true);
	server->area_set_monitor_callback(area, listener, "hear");
	EXPECT_EQ(listen(), "+7");
	EXPECT_EQ(listen(), "");
	// The wall spans 2 to 4 in height now and the area -1 to 1. With the area at 2 they overlap
	// again between 2 and 3.
	place(wall, Vector3(0, 3, 0));
	EXPECT_EQ(listen(), "-7");
	server->area_set_transform(area, Transform(Basis(), Vector3(0, 2, 0)));
	EXPECT_EQ(listen(), "+7");
	// Who stops listening isn't told that the body went, and who listens again hears of it as new.
	server->area_set_monitor_callback(area, nullptr, "");
	EXPECT_EQ(listen(), "");
	server->area_set_monitor_callback(area, listener, "hear");
	EXPECT_EQ(listen(), "+7");
	server->area_set_shape_disabled(area, 0, true);
	EXPECT_EQ(listen(), "-7");
	server->area_set_shape_disabled(area, 0, false);
	EXPECT_EQ(listen(), "+7");
	// The area has to leave the wall's layer with both its layer and its mask, as one match would
	// be enough for them to meet.
	server->area_set_collision_layer(area, 2);
	server->area_set_collision_mask(area, 2);
	EXPECT_EQ(listen(), "-7");

	// Areas notice those that want to be noticed.
	const RID other = make_area(Vector3(0, 2, 0));
	server->area_attach_object_instance_id(other, 8);
	// The area looks for layer 2 by now, so the other one has to be there to be noticed at all.
	server->area_set_collision_layer(other, 2);
	server->area_set_monitorable(other, false);
	server->area_set_area_monitor_callback(area, listener, "hear");
	EXPECT_EQ(listen(), "");
	server->area_set_monitorable(other, true);
	EXPECT_EQ(listen(), "+8");
	server->area_set_monitorable(other, false);
	EXPECT_EQ(listen(), "-8");
}

// The near wall fills 3 to 5 and the far one 7 to 9 along x, so a ray from the origin meets the
// sides at 3 and 7.
TEST_P(BothPhysicsServersTest, queries_find_the_same) {
	const RID near = make_wall(Vector3(4, 0, 0));
	const RID far = make_wall(Vector3(8, 0, 0));
	tick();
	PhysicsDirectSpaceState *state = server->space_get_direct_state(space);
	PhysicsDirectSpaceState::RayResult ray;
	ASSERT_TRUE(state->intersect_ray(Vector3(), Vector3(20, 0, 0), ray));
	EXPECT_EQ(ray.rid, near);
	EXPECT_NEAR(ray.position.x, 3, 1e-3);
	EXPECT_NEAR(ray.normal.x, -1, 1e-3);
	// With the near wall left out the ray goes on to the far one. With a mask of 2 it finds
	// neither, as they are in the default layer.
	ASSERT_TRUE(state->intersect_ray(Vector3(), Vector3(20, 0, 0), ray, { near }));
	EXPECT_EQ(ray.rid, far);
	EXPECT_FALSE(state->intersect_ray(Vector3(), Vector3(20, 0, 0), ray, {}, 2));
	server->body_set_shape_disabled(near, 0, true);
	ASSERT_TRUE(state->intersect_ray(Vector3(), Vector3(20, 0, 0), ray));
	EXPECT_EQ(ray.rid, far);
	server->body_set_shape_disabled(near, 0, false);
	// The floor is 1000 wide with its top at -9. Far from its middle the hit must still be exact.
	make_body(Server::BODY_MODE_STATIC, make_shape(Server::SHAPE_BOX, Vector3(500, 1, 500)), Vector3(0, -10, 0));
	ASSERT_TRUE(state->intersect_ray(Vector3(70, 0, 30), Vector3(90, -20, 30), ray));
	EXPECT_NEAR(ray.position.y, -9, 1e-3);

	PhysicsDirectSpaceState::ShapeResult found[2];
	EXPECT_EQ(state->intersect_point(Vector3(4.5, 0.5, 0), found, 2), 1);
	EXPECT_EQ(found[0].rid, near);
	// At 6 the box spans 5 to 7 and just touches both walls; the margin of 0.01 makes sure that
	// both are found. The two checks below have a gap of 0.05, which a margin of 0 misses and one
	// of 0.1 bridges.
	EXPECT_EQ(state->intersect_shape(box, Transform(Basis(), Vector3(6, 0, 0)), 0.01, found, 2), 2);
	EXPECT_EQ(state->intersect_shape(box, Transform(Basis(), Vector3(4, 2.05, 0)), 0, found, 2), 0);
	EXPECT_EQ(state->intersect_shape(box, Transform(Basis(), Vector3(4, 2.05, 0)), 0.1, found, 2), 1);

	real_t safe, unsafe;
	PhysicsDirectSpaceState::ShapeRestInfo rest;
	// The wall doesn't turn, but gives what touches it the speed of a turning one. At its side, 1
	// before its middle, a turn of 2 around y is a speed of 2 along z, as the rest info has to say
	// further down.
	server->body_set_state(near, Server::BODY_STATE_ANGULAR_VELOCITY, Vector3(0, 2, 0));
	ASSERT_TRUE(state->cast_motion(box, Transform(), Vector3(10, 0, 0), 0, safe, unsafe, {}, 1, true, false, &rest));
	// The front of the box is at 1 and the wall at 3, so it gets 2 of 10 far. The safe part has to
	// be a little smaller than the unsafe one, so that the box stops before it touches.
	EXPECT_NEAR(unsafe, 0.2, 0.01);
	EXPECT_NEAR(safe, 0.2, 0.01);
	EXPECT_LT(safe, unsafe);
	EXPECT_EQ(rest.rid, near);
	ASSERT_TRUE(state->rest_info(box, Transform(Basis(), Vector3(2.5, 0, 0)), 0, &rest));
	EXPECT_EQ(rest.rid, near);
	EXPECT_NEAR(rest.normal.x, -1, 0.01);
	EXPECT_NEAR(rest.linear_velocity.z, 2, 0.01);
	EXPECT_FALSE(state->rest_info(box, Transform(), 0, &rest));
	// Points come in pairs, one on each shape, so 4 pairs need room for 8.
	Vector3 points[8];
	int pair_count = 0;
	EXPECT_TRUE(state->collide_shape(box, Transform(Basis(), Vector3(2.5, 0, 0)), 0, points, 4, pair_count));
	EXPECT_GT(pair_count, 0);
	const Vector3 closest = state->get_closest_point_to_object_volume(far, Vector3(0, 0.5, 0));
	EXPECT_LT(closest.distance_to(Vector3(7, 0.5, 0)), 0.01);
}

// Large flat solids of three kinds, with their tops at 0. At this size small errors of a ray test
// grow until feet seem to stand above or below the ground.
TEST_F(BulletServerTest, rays_meet_solids) {
	PoolVector<Vector3> corners;
	for (int i = 0; i < 8; ++i) {
		corners.push_back(Vector3(i & 1 ? 500 : -500, i & 2 ? 1 : -1, i & 4 ? 500 : -500));
	}
	Dictionary round;
	round["radius"] = 500;
	round["height"] = 2;
	const RID floors[] = { make_shape(Server::SHAPE_BOX, Vector3(500, 1, 500)), make_shape(Server::SHAPE_CONVEX_POLYGON, corners),
		make_shape(Server::SHAPE_CYLINDER, round) };
	PhysicsDirectSpaceState *state = server->space_get_direct_state(space);
	PhysicsDirectSpaceState::RayResult ray;
	for (const RID &shape : floors) {
		const RID floor = make_body(Server::BODY_MODE_STATIC, shape, Vector3(0, -1, 0));
		for (const Vector3 &feet : { Vector3(0.3, 0, 0.2), Vector3(-220, 0, 170) }) {
			// From 2 millimetres to 3 above the ground, as a ray may begin very near to the
			// surface and still has to hit it.
			for (const real_t height : { 0.002, 0.01, 0.1, 3. }) {
				ASSERT_TRUE(state->intersect_ray(feet + Vector3(0, height, 0), feet - Vector3(0, 1, 0), ray)) << height;
				EXPECT_NEAR(ray.position.y, 0, 0.0011);
				EXPECT_NEAR(ray.normal.y, 1, 1e-4);
			}
			// Who goes on from a hit meets what comes next.
			EXPECT_FALSE(state->intersect_ray(ray.position, feet - Vector3(0, 5, 0), ray));
			// A ray that begins inside of a solid doesn't meet it on its way out. One that runs
			// along 0.01 above the top doesn't meet it either, so no margin may be added to the
			// surface.
			EXPECT_FALSE(state->intersect_ray(feet - Vector3(0, 1, 0), feet - Vector3(0, 5, 0), ray));
			EXPECT_FALSE(state->intersect_ray(feet + Vector3(0, 0.01, 0), feet + Vector3(5, 0.01, 0), ray));
		}
		server->free(floor);
	}

	// A plate in a ground that is a mesh.
	const RID plate = make_body(Server::BODY_MODE_STATIC, make_shape(Server::SHAPE_BOX, Vector3(1, 1, 1)), Vector3(0, -1, 0));
	const PoolVector<Vector3> ground = { Vector3(-9, 0, -9), Vector3(9, 0, -9), Vector3(0, 0, 9) };
	const RID mesh = make_body(Server::BODY_MODE_STATIC, make_shape(Server::SHAPE_CONCAVE_POLYGON, ground), Vector3());
	ASSERT_TRUE(state->intersect_ray(Vector3(0.1, 1, 0), Vector3(0.1, -1, 0), ray));
	EXPECT_EQ(ray.rid, plate);
	server->free(plate);
	server->free(mesh);

	// The margin of a sharp edge or point is round.
	const PoolVector<Vector3> axe = { Vector3(0, 0, -1), Vector3(0, 0, 1), Vector3(2, 0.1, 0), Vector3(2, -0.1, 0) };
	const PoolVector<Vector3> needle = { Vector3(0, 0, 0), Vector3(2, 0.1, 0.1), Vector3(2, -0.1, 0.1), Vector3(2, 0, -0.1) };
	for (const PoolVector<Vector3> &points : { axe, needle }) {
		const RID shape = make_shape(Server::SHAPE_CONVEX_POLYGON, points);
		server->shape_set_margin(shape, 0.05);
		const RID body = make_body(Server::BODY_MODE_STATIC, shape, Vector3());
		// 0.1 behind the edge the shape is hit, but 0.11 before it there must be nothing, as the
		// margin is 0.05. If the sides were just moved outwards by the margin they would meet far
		// out: the axe rises by 0.05 for each 1, so its edge would move by about 1.
		EXPECT_TRUE(state->intersect_ray(Vector3(0.1, 1, 0), Vector3(0.1, -1, 0), ray));
		EXPECT_FALSE(state->intersect_ray(Vector3(-0.11, 1, 0), Vector3(-0.11, -1, 0), ray));
		server->free(body);
	}
}

// The body is stretched to three times its height. The box is turned so that its half length of 2
// points up, which gives 6. For the capsule only the straight part grows, so its top is at 1 * 3 +
// 0.5 = 3.5. The cylinder and the plane go from 1 to 3.
TEST_F(BulletServerTest, shapes_are_stretched_with_their_bodies) {
	Dictionary round;
	round["radius"] = 0.5;
	round["height"] = 2;
	const Transform turned(Basis(Vector3(1, 0, 0), Math_PI / 2), Vector3());
	const struct {
		Server::ShapeType type;
		Variant data;
		Transform transform;
		real_t top;
	} cases[] = { { Server::SHAPE_BOX, Vector3(0.5, 0.5, 2), turned, 6 }, { Server::SHAPE_CAPSULE, round, turned, 3.5 },
		{ Server::SHAPE_CYLINDER, round, Transform(), 3 }, { Server::SHAPE_PLANE, Plane(Vector3(0, 1, 0), 1), Transform(), 3 } };
	for (const auto &c : cases) {
		const RID body = server->body_create(Server::BODY_MODE_STATIC);
		server->body_add_shape(body, make_shape(c.type, c.data), c.transform);
		// The stretching is set after the shape was added and before the body enters the space, so
		// it has to reach shapes that are already there.
		server->body_set_state(body, Server::BODY_STATE_TRANSFORM, Transform(Basis().scaled(Vector3(1, 3, 1)), Vector3()));
		server->body_set_space(body, space);
		PhysicsDirectSpaceState::RayResult ray;
		// A little beside the middle, where edges of a shape might meet.
		ASSERT_TRUE(server->space_get_direct_state(space)->intersect_ray(Vector3(0.01, 20, 0), Vector3(0.01, -20, 0), ray)) << c.type;
		EXPECT_NEAR(ray.position.y, c.top, 0.01) << c.type;
		server->free(body);
	}
}

// Whatever stands in a room is met at the same place in the room's mirrored copy. Shapes may be turned inside of bodies that are stretched.
TEST_F(BulletServerTest, mirrored_things_lie_where_they_are_seen) {
	Dictionary round, map;
	round["radius"] = 0.5;
	round["height"] = 2;
	map["width"] = 4;
	map["depth"] = 3;
	map["heights"] = PoolRealArray{ 0, 0.5, 0.2, 0.8, 0.3, 0.1, 0.9, 0.4, 0.6, 0.2, 0.1, 0.7 };
	const PoolVector<Vector3> points = { Vector3(-1, -1, -1), Vector3(2, -1, -1), Vector3(0, 1, -1), Vector3(-1, -1, 2), Vector3(1, 1, 1),
		Vector3(-1, 1, 2) };
	const PoolVector<Vector3> sheet = { Vector3(-2, 0, -1), Vector3(1, 0, -1), Vector3(0, 0, 2) };
	const struct {
		Server::ShapeType type;
		Variant data;
	} cases[] = { { Server::SHAPE_PLANE, Plane(Vector3(0.6, 0.8, 0), 0.3) }, { Server::SHAPE_SPHERE, 0.8 },
		{ Server::SHAPE_BOX, Vector3(1, 0.5, 2) }, { Server::SHAPE_CAPSULE, round }, { Server::SHAPE_CYLINDER, round },
		{ Server::SHAPE_CONVEX_POLYGON, points }, { Server::SHAPE_CONVEX_POLYGON, sheet }, { Server::SHAPE_CONCAVE_POLYGON, points },
		{ Server::SHAPE_HEIGHTMAP, map } };
	// The mirror is its own inverse, so the same transform brings a result from the mirrored room
	// back to the first one.
	const Transform mirror(Basis().scaled(Vector3(-1, 1, 1)), Vector3());
	// Waits at a height of 50, out of the way of the rays. The motion tests say themselves where
	// it starts.
	const RID ball = make_body(Server::BODY_MODE_KINEMATIC, make_shape(Server::SHAPE_SPHERE, 0.2), Vector3(0, 50, 0));
	PhysicsDirectSpaceState *state = server->space_get_direct_state(space);
	for (const auto &c : cases) {
		const RID shape = make_shape(c.type, c.data);
		for (const Vector3 &scale : { Vector3(1, 1, 1), Vector3(1.5, 0.7, 2) }) {
			// The body is turned and stretched and the shape is turned once more inside of it.
			// With an uneven scale this slants the shape, which length, width and height alone
			// can't express.
			const Transform place(Basis(Vector3(1, 2, 0.5).normalized(), real_t(0.4)) * Basis().scaled(scale), Vector3(0.1, 0.2, 0.1));
			const Transform inner(Basis(Vector3(0, 1, 1).normalized(), real_t(0.3)), Vector3(0, 0.3, 0));
			LocalVector<Vector3> found[2];
			for (const bool is_mirrored : { false, true }) {
				const Transform room = is_mirrored ? mirror : Transform();
				const RID body = server->body_create(Server::BODY_MODE_STATIC);
				server->body_add_shape(body, shape, inner);
				server->body_set_state(body, Server::BODY_STATE_TRANSFORM, room * place);
				server->body_set_space(body, space);
				// The body has to give back the transform it was given, with its mirroring and
				// stretching. A point away from the origin would show a difference in either.
				EXPECT_LT(Transform(server->body_get_state(body, Server::BODY_STATE_TRANSFORM))
								  .xform(points[1])
								  .distance_to((room * place).xform(points[1])),
						1e-4);
				// A grid of 5 by 5 rays that go down slightly slanted, from x = -0.75 to 0.85, so
				// that they don't run along axes or through the middle of a shape.
				for (int i = 0; i < 25; ++i) {
					const Vector3 from(0.4 * (i % 5) - 0.75, 6, 0.4 * (i / 5) - 0.85), way(0.3, -12, 0.2);
					PhysicsDirectSpaceState::RayResult ray;
					Server::MotionResult result;
					const bool is_hit = state->intersect_ray(room.xform(from), room.xform(from + way), ray);
					// A miss is written down as zeros. This keeps both lists in step, with three
					// entries for each ray: where it hit, the normal there and how far the ball
					// got.
					found[is_mirrored].push_back(is_hit ? room.xform(ray.position) : Vector3());
					found[is_mirrored].push_back(is_hit ? room.basis.xform(ray.normal) : Vector3());
					server->body_test_motion(ball, Transform(Basis(), room.xform(from)), room.xform(way), true, &result);
					found[is_mirrored].push_back(room.xform(result.motion));
				}
				server->free(body);
			}
			for (uint32_t i = 0; i < found[0].size(); ++i) {
				// The last number printed is the entry: divided by 3 it gives the ray, and the
				// remainder says which of the three values differs.
				ASSERT_LT(found[0][i].distance_to(found[1][i]), 0.01) << c.type << " " << scale.x << " " << i;
			}
		}
	}
}

// Mirrors bodies that are already in a space, with loads on them and joints between them. A
// mirrored basis isn't a rotation, so an engine has to keep it apart from the turning that it
// works with, or bodies and joints would be thrown about.
TEST_P(BothPhysicsServersTest, bodies_are_mirrored_with_what_they_hold) {
	const Transform mirror(Basis().scaled(Vector3(-1, 1, 1)), Vector3());
	const RID small_box = make_shape(Server::SHAPE_BOX, Vector3(0.2, 0.2, 0.2));
	const auto get_transform = [this](const RID &p_body) {
		return Transform(server->body_get_state(p_body, Server::BODY_STATE_TRANSFORM));
	};
	// The five kinds of joints by number. Except for the pin, which takes points, both sides get
	// the same slanted frame, so that it can't fit by chance when an axis is turned around.
	const auto join = [this](int p_kind, const RID &p_a, const Vector3 &p_place_a, const RID &p_b, const Vector3 &p_place_b) {
		const Basis turned(Vector3(1, 2, 3).normalized(), real_t(0.7));
		const Transform a(turned, p_place_a), b(turned, p_place_b);
		switch (p_kind) {
			case 0: return server->joint_create_pin(p_a, p_place_a, p_b, p_place_b);
			case 1: return server->joint_create_cone_twist(p_a, a, p_b, b);
			case 2: return server->joint_create_generic_6dof(p_a, a, p_b, b);
			case 3: return server->joint_create_slider(p_a, a, p_b, b);
			default: return server->joint_create_hinge(p_a, a, p_b, b);
		}
	};

	// A load lies on a hero and a lamp hangs on his hand, which goes over to his other side. Both stay upright.
	for (int kind = 0; kind < 5; ++kind) {
		const RID hero = make_body(Server::BODY_MODE_KINEMATIC, box, Vector3());
		const RID load = make_body(Server::BODY_MODE_RIGID, small_box, Vector3(0, 1.2, 0));
		// The hook is 2 above the lamp, at -3 + 2 = -1, where the hero's hand is. The load lies
		// right on top of him, at 1 + 0.2.
		const RID lamp = make_body(Server::BODY_MODE_RIGID, small_box, Vector3(1.5, -3, 0));
		server->body_set_param(lamp, Server::BODY_PARAM_LINEAR_DAMP, 0.9);
		const RID joint = join(kind, hero, Vector3(1.5, -1, 0), lamp, Vector3(0, 2, 0));
		tick(30);
		// The hand jumps from x = 1.5 to x = -1.5 at once, and the lamp has to be drawn after it
		// within the next two and a half seconds.
		server->body_set_state(hero, Server::BODY_STATE_TRANSFORM, mirror);
		tick(150);
		EXPECT_LT(get_origin(load).distance_to(Vector3(0, 1.2, 0)), 0.1) << kind;
		EXPECT_LT(get_transform(lamp).xform(Vector3(0, 2, 0)).y, -0.5) << kind;
		EXPECT_GT(get_transform(lamp).basis.get_axis(1).y, 0.7) << kind;
		// The joint is freed before the bodies that it ties.
		for (const RID &rid : { joint, hero, load, lamp }) {
			server->free(rid);
		}
	}

	// A leg that is mirrored before it falls does so as seen in a mirror: its knee bends the right way.
	Transform shins[2];
	for (const bool is_mirrored : { false, true }) {
		const RID thigh = make_body(Server::BODY_MODE_RIGID, small_box, Vector3(0, 0, 0));
		const RID shin = make_body(Server::BODY_MODE_RIGID, small_box, Vector3(1, 0, 0));
		const RID knee = join(4, thigh, Vector3(0.5, 0, 0), shin, Vector3(-0.5, 0, 0));
		// The knee bends from 0 to 1 and not to the other side. This uneven range shows whether a
		// mirrored joint knows which way is which.
		server->hinge_joint_set_param(knee, Server::HINGE_JOINT_LIMIT_LOWER, 0);
		server->hinge_joint_set_param(knee, Server::HINGE_JOINT_LIMIT_UPPER, 1);
		server->hinge_joint_set_flag(knee, Server::HINGE_JOINT_FLAG_USE_LIMIT, true);
		const Transform side = is_mirrored ? mirror : Transform();
		for (const RID &body : { thigh, shin }) {
			server->body_set_state(body, Server::BODY_STATE_TRANSFORM, side * get_transform(body));
		}
		// The shin is pushed up and then down, so it comes to both ends of its range. In the
		// mirrored round the push is mirrored, too.
		for (const real_t push : { 2, -2 }) {
			server->body_set_state(shin, Server::BODY_STATE_LINEAR_VELOCITY, side.xform(Vector3(0, push, push)));
			tick(40);
		}
		// Brings the mirrored shin back, so both should be the same. The second check uses a point
		// away from the origin and so compares how they are turned.
		shins[is_mirrored] = side * get_transform(shin);
	}
	EXPECT_LT(shins[0].origin.distance_to(shins[1].origin), 0.01);
	EXPECT_LT(shins[0].xform(Vector3(1, 1, 1)).distance_to(shins[1].xform(Vector3(1, 1, 1))), 0.01);
}

// A shape may get new data while a body that has it is in no space. The body has to notice when it
// comes back, so the ray must find the new tip at 4 and not the old one at 1.
TEST_P(BothPhysicsServersTest, shapes_may_change_outside_of_a_space) {
	const PoolVector<Vector3> points = { Vector3(-1, -1, -1), Vector3(1, -1, -1), Vector3(0, -1, 1), Vector3(0, 1, 0) };
	const RID shape = make_shape(Server::SHAPE_CONVEX_POLYGON, points);
	const RID body = make_body(Server::BODY_MODE_RIGID, shape, Vector3());
	server->body_set_space(body, RID());
	PoolVector<Vector3> higher = points;
	higher.set(3, Vector3(0, 4, 0));
	server->shape_set_data(shape, higher);
	// The mass is spread over what is there.
	server->body_set_param(body, Server::BODY_PARAM_MASS, 2);
	server->body_set_space(body, space);
	PhysicsDirectSpaceState::RayResult ray;
	ASSERT_TRUE(server->space_get_direct_state(space)->intersect_ray(Vector3(0, 9, 0), Vector3(0, -9, 0), ray));
	EXPECT_NEAR(ray.position.y, 4, 0.05);

	// Threads prepare the next room, where others have the same shape.
	std::atomic<int> running = 2;
	std::thread threads[2];
	for (std::thread &thread : threads) {
		// Both threads make bodies, give them the shared shape twice and free them, while the main
		// thread changes that shape and steps the space. The shape's list of its users is thus
		// changed from several sides at once.
		thread = std::thread([&] {
			for (int i = 0; i < 1000; ++i) {
				const RID other = server->body_create(Server::BODY_MODE_RIGID);
				server->body_add_shape(other, shape);
				server->body_add_shape(other, shape, Transform(Basis(), Vector3(1, 0, 0)));
				server->free(other);
			}
			--running;
		});
	}
	// Goes on until both threads have counted themselves out. The shape grows by a corner at its
	// tip each time, and from 100 corners on it gets the first four again.
	while (running > 0) {
		higher.push_back(Vector3(0, 4, 0));
		server->shape_set_data(shape, higher.size() < 100 ? higher : points);
		tick();
	}
	// The threads use variables of this test by reference, so they have to end before it does.
	for (std::thread &thread : threads) {
		thread.join();
	}
}

TEST_P(BothPhysicsServersTest, bodies_find_out_how_far_they_can_go) {
	const RID wall = make_wall(Vector3(4, 0, 0));
	const RID body = make_body(Server::BODY_MODE_KINEMATIC, box, Vector3());
	Server::MotionResult result;
	// Nothing is in the way for the first 1, so the whole motion is given back. Of 10 only 2 are
	// free, from the body's side at 1 to the wall's at 3.
	EXPECT_FALSE(server->body_test_motion(body, Transform(), Vector3(1, 0, 0), true, &result));
	EXPECT_EQ(result.motion, Vector3(1, 0, 0));
	ASSERT_TRUE(server->body_test_motion(body, Transform(), Vector3(10, 0, 0), true, &result));
	EXPECT_EQ(result.collider, wall);
	EXPECT_NEAR(result.motion.x, 2, 0.05);
	EXPECT_NEAR(result.collision_normal.x, -1, 0.01);
	// Out of what it is in.
	ASSERT_TRUE(server->body_test_motion(body, Transform(Basis(), Vector3(2.1, 0, 0)), Vector3(), true, &result));
	EXPECT_NEAR(result.motion.x, -0.1, 0.02);
	// Small things stop, too.
	const PoolVector<Vector3> triangles = PoolVector3Array{ Vector3(0, -9, -9), Vector3(0, -9, 9), Vector3(0, 9, 0) };
	const RID paper = make_body(Server::BODY_MODE_STATIC, make_shape(Server::SHAPE_CONCAVE_POLYGON, triangles), Vector3(-20, 0, 0));
	const RID pellet = make_body(Server::BODY_MODE_KINEMATIC, make_shape(Server::SHAPE_SPHERE, 0.01), Vector3());
	// The pellet goes 2 towards a triangle that is 1 away, from either side. With its radius of
	// 0.01 it has to stop just short of 1; looking only at the end of the way would miss the
	// paper.
	for (const int side : { 1, -1 }) {
		ASSERT_TRUE(
				server->body_test_motion(pellet, Transform(Basis(), Vector3(-20 + side, 0, 0)), Vector3(-2 * side, 0, 0), true, &result));
		EXPECT_EQ(result.collider, paper);
		EXPECT_GT(result.motion.x * -side, 0.95);
		EXPECT_LT(result.motion.x * -side, 1);
	}
	// Also at what larger ones would step on.
	make_body(Server::BODY_MODE_STATIC, make_shape(Server::SHAPE_BOX, Vector3(0.01, 0.0175, 1)), Vector3(-18, 0, 0));
	ASSERT_TRUE(server->body_test_motion(pellet, Transform(Basis(), Vector3(-17.9, 0, 0)), Vector3(-0.2, 0, 0), true, &result));
	EXPECT_NEAR(result.motion.x, -0.08, 0.002);
	server->free(pellet);
	// Two floors side by side push no further than one.
	make_wall(Vector3(20, 0, 0));
	make_wall(Vector3(22, 0, 0));
	// The body is 0.05 deep in the floor. At 20 it lies on one wall and at 21 on two, where adding
	// up both ways out would lift it by 0.1.
	for (const real_t x : { 20, 21 }) {
		ASSERT_TRUE(server->body_test_motion(body, Transform(Basis(), Vector3(x, 1.95, 0)), Vector3(), true, &result));
		EXPECT_NEAR(result.motion.y, 0.05, 0.01) << x;
	}

	// A ray reaches 0.5 into the floor and lifts the body by that.
	const RID floor = make_wall(Vector3(0, -2.5, 0));
	Dictionary data;
	data["length"] = 2;
	data["slips_on_slope"] = false;
	const RID walker = server->body_create(Server::BODY_MODE_KINEMATIC);
	// A ray shape points along z, and the quarter turn makes it point down. Its tip is at -2 and
	// the floor's top at -1.5, which gives the 0.5.
	server->body_add_shape(walker, make_shape(Server::SHAPE_RAY, data), Transform(Basis(Vector3(1, 0, 0), Math_PI / 2), Vector3()));
	server->body_set_space(walker, space);
	// The walker stands at the origin, inside of the body from before, which would push it as
	// well.
	server->body_add_collision_exception(walker, body);
	Vector3 recover;
	Server::SeparationResult separations[8];
	const int count = server->body_test_ray_separation(walker, Transform(), true, recover, separations, 8, 0);
	ASSERT_GT(count, 0);
	EXPECT_NEAR(recover.y, 0.5, 0.1);
	EXPECT_NEAR(separations[0].collision_depth, 0.5, 0.01);
	EXPECT_EQ(separations[0].collider, floor);
	// With room for no results none are counted, and nothing may be written to the array.
	EXPECT_EQ(server->body_test_ray_separation(walker, Transform(), true, recover, separations, 0, 0), 0);
	// However little that is, it stands.
	ASSERT_GT(server->body_test_ray_separation(walker, Transform(Basis(), Vector3(0, 0.497, 0)), true, recover, separations, 8, 0), 0);
	EXPECT_NEAR(separations[0].collision_depth, 0.003, 1e-3);
	// Nobody pushes what can move when inertia is infinite.
	server->body_set_mode(floor, Server::BODY_MODE_RIGID);
	EXPECT_EQ(server->body_test_ray_separation(walker, Transform(), true, recover, separations, 8, 0), 0);
}

// A jump before the first step is a placing and not a motion, so whoever stands on the platform
// must not be told of a speed.
TEST_P(BothPhysicsServersTest, platforms_are_placed_before_they_move) {
	const RID platform = make_body(Server::BODY_MODE_KINEMATIC, box, Vector3());
	place(platform, Vector3(0, 5, 0));
	const RID rider = make_body(Server::BODY_MODE_KINEMATIC, box, Vector3(0, 7.05, 0));
	Server::MotionResult result;
	for (int i = 0; i < 4; ++i) {
		// The rider is 0.05 above the platform, whose top is at 6, and moves down onto it to learn
		// the platform's speed.
		ASSERT_TRUE(server->body_test_motion(rider, Transform(Basis(), Vector3(0, 7.05, 0)), Vector3(0, -1, 0), true, &result)) << i;
		EXPECT_EQ(result.collider_velocity, Vector3()) << i;
		tick();
	}
	// Nodes are moved once a frame, which is more or less often than there are steps.
	place(platform, Vector3(0, 5, 0.07));
	// Two moves before one step count together: from 0 to 0.1 in 1 / 60 of a second is a speed of
	// 6. The move to 0.11 after the step hasn't been stepped yet, so it must not change that.
	place(platform, Vector3(0, 5, 0.1));
	tick();
	place(platform, Vector3(0, 5, 0.11));
	ASSERT_TRUE(server->body_test_motion(rider, Transform(Basis(), Vector3(0, 7.05, 0)), Vector3(0, -1, 0), true, &result));
	EXPECT_NEAR(result.collider_velocity.z, 6, 0.01);
	// It turns by 6 degrees a second.
	server->body_set_state(platform, Server::BODY_STATE_TRANSFORM, Transform(Basis(Vector3(0, 1, 0), 0.1 / 60), Vector3(0, 5, 0.11)));
	tick();
	EXPECT_NEAR(Vector3(server->body_get_state(platform, Server::BODY_STATE_ANGULAR_VELOCITY)).y, 0.1, 0.01);
}

// Each deed frees something, or takes it out of its space, in the middle of a callback, while the
// server is still going through what it has to call. It must neither call what is gone nor lose
// its place.
TEST_P(BothPhysicsServersTest, callbacks_may_free_everything) {
	const Silence silence;
	for (int deed = 0; deed < 7; ++deed) {
		const RID world = server->space_create();
		server->space_set_active(world, true);
		// The helpers build in the member space, so the new world takes its place for this round
		// and the old one comes back at the end.
		std::swap(space, const_cast<RID &>(world));
		// The bodies overlap each other and the area, and a joint ties them, so freeing one of
		// them touches contacts, the area's list and the joint.
		const RID bodies[] = { make_body(Server::BODY_MODE_RIGID, box, Vector3()),
			make_body(Server::BODY_MODE_RIGID, box, Vector3(0.5, 0, 0)) };
		const RID area = make_area(Vector3());
		server->joint_create_pin(bodies[0], Vector3(), bodies[1], Vector3());
		for (const RID &body : bodies) {
			// Odd deeds pass data along, so both forms of the callback are used.
			server->body_set_force_integration_callback(body, listener, "hear", deed % 2 ? Variant("data") : Variant());
		}
		server->area_set_monitor_callback(area, listener, "hear");
		listener->calls = 0;
		listener->on_call = [&](const Variant **, int p_count) {
			// Tells the two kinds of callbacks apart: an area's has five arguments and a body's
			// has fewer.
			const bool is_body_call = p_count < 5;
			switch (deed) {
				case 0: is_body_call ? server->free(bodies[0]) : void(); break;
				case 1: is_body_call ? server->free(bodies[1]) : void(); break;
				case 2: is_body_call ? void() : server->free(area); break;
				case 3: is_body_call ? void() : server->free(bodies[0]); break;
				case 4: is_body_call ? void() : server->area_set_space(area, RID()); break;
				case 5: is_body_call ? void() : server->free(space); break;
				case 6: is_body_call ? server->free(space) : void(); break;
			}
		};
		tick(5);
		EXPECT_GT(listener->calls, 0) << deed;
		listener->on_call = nullptr;
		// The deeds 5 and 6 have freed the space already, and deeds may be done more than once, so
		// errors are expected here and kept silent.
		server->free(space);
		std::swap(space, const_cast<RID &>(world));
	}
	// The others go on.
	const RID body = make_body(Server::BODY_MODE_RIGID, box, Vector3(0, 1000, 0));
	tick(60);
	// The first space was left alone and still has its gravity of 10, so a second of falling takes
	// 5 from the 1000.
	EXPECT_NEAR(get_origin(body).y, 995, 0.5);
}

// What only this engine has.

TEST_F(BulletServerTest, shapes_keep_what_they_are_told) {
	Dictionary ray, round;
	ray["length"] = 2.5;
	ray["slips_on_slope"] = true;
	round["radius"] = 0.5;
	round["height"] = 3;
	const PoolVector<Vector3> triangle = { Vector3(), Vector3(1, 0, 0), Vector3(0, 0, 1) };
	const std::pair<Server::ShapeType, Variant> cases[] = {
		{ Server::SHAPE_PLANE, Plane(0, 1, 0, 2) },
		{ Server::SHAPE_RAY, ray },
		{ Server::SHAPE_SPHERE, 2.5 },
		{ Server::SHAPE_BOX, Vector3(1, 2, 3) },
		{ Server::SHAPE_CAPSULE, round },
		{ Server::SHAPE_CYLINDER, round },
		{ Server::SHAPE_CONVEX_POLYGON, triangle },
		{ Server::SHAPE_CONCAVE_POLYGON, triangle },
	};
	// What was set has to come back the same for each type. It is compared as text, which shows
	// what is inside of dictionaries and arrays.
	for (const auto &[type, data] : cases) {
		const RID shape = make_shape(type, data);
		EXPECT_EQ(server->shape_get_type(shape), type);
		EXPECT_EQ(String(server->shape_get_data(shape)), String(data));
	}

	const Silence silence;
	Reports reports;
	EXPECT_FALSE(server->shape_create(Server::SHAPE_CUSTOM).is_valid());
	EXPECT_EQ(reports.take(), "BulletPhysicsServer::shape_create: Method failed. Returning: RID()");
	// Sizes whose product doesn't fit, and a size that isn't there.
	const RID map = server->shape_create(Server::SHAPE_HEIGHTMAP);
	// 65536 * 65536 is 2^32, which is 0 in 32 bits and would match the empty heights. With 3 there
	// are 9 heights missing, and 1 is too narrow to have any ground between two points.
	for (const int side : { 65536, 3, 1 }) {
		Dictionary data;
		data["width"] = side;
		data["depth"] = side;
		data["heights"] = PoolRealArray();
		server->shape_set_data(map, data);
		EXPECT_TRUE(reports.has(side == 1 ? "l_width < 2" : "l_heights.size() != (l_width * l_depth)")) << side;
		reports.take();
	}
	// Two corners don't make a triangle, so the data is refused.
	server->shape_set_data(make_shape(Server::SHAPE_CONCAVE_POLYGON, triangle), PoolVector<Vector3>{ Vector3(), Vector3() });
	EXPECT_TRUE(reports.has("Condition \"src_face_count % 3\" is true."));
	// Without data there is nothing to fall on, and nothing that breaks.
	make_body(Server::BODY_MODE_STATIC, map, Vector3());
	tick(2);
}

// Two places of one body have the same shape, and its heights are changed over and over. Both
// places have to follow each time, also where memory for the old heights is gone.
TEST_F(BulletServerTest, users_of_a_shape_follow_its_data) {
	// A valley from 0 to 8 in both places; Bullet reads the heights where the shape keeps them.
	const auto set_heights = [&](const RID &p_map, real_t p_height) {
		// Three by three points, whose middle row has the given height. The rays go down at z = 0
		// and so meet that row.
		Dictionary data;
		data["width"] = data["depth"] = 3;
		data["heights"] = PoolRealArray{ 8, 8, 8, p_height, p_height, p_height, 8, 8, 8 };
		server->shape_set_data(p_map, data);
	};
	const RID map = server->shape_create(Server::SHAPE_HEIGHTMAP);
	set_heights(map, 4);
	const RID ground = make_body(Server::BODY_MODE_STATIC, map, Vector3());
	server->body_add_shape(ground, map, Transform(Basis(), Vector3(10, 0, 0)));
	PhysicsDirectSpaceState *state = server->space_get_direct_state(space);
	for (const real_t height : { 4, 2, 0, 6 }) {
		set_heights(map, height);
		for (const real_t x : { 0, 10 }) {
			PhysicsDirectSpaceState::RayResult hit;
			ASSERT_TRUE(state->intersect_ray(Vector3(x, 20, 0), Vector3(x, -20, 0), hit));
			EXPECT_NEAR(hit.position.y, height, 0.01);
			// The shapes were added in the order of their places, so the one at 0 has index 0 and
			// the one at 10 has index 1.
			EXPECT_EQ(hit.shape, x / 10);
		}
	}
	// Ground that is flat for a moment.
	for (int axis = 0; axis < 3; ++axis) {
		Vector3 scale(1, 1, 1);
		// A scale of 0 can't be inverted. The ground then has to be missed, and it must not spoil
		// the reckoning of the ray.
		scale[axis] = 0;
		server->body_set_state(ground, Server::BODY_STATE_TRANSFORM, Transform(Basis().scaled(scale), Vector3()));
		PhysicsDirectSpaceState::RayResult hit;
		EXPECT_FALSE(state->intersect_ray(Vector3(-9, 5, 3), Vector3(9, 4, -2), hit));
	}
	// Freeing a shape takes it off the bodies that use it, here both times that it was added.
	server->free(map);
	EXPECT_EQ(server->body_get_shape_count(ground), 0);
}

TEST_F(BulletServerTest, shapes_move_up_when_one_goes) {
	const RID wall = make_wall(Vector3());
	std::string found;
	// Looks down at five places that are 10 apart and writes the index of the shape found there,
	// or a dash. So the string shows in one view which shape has which index.
	const auto look = [&] {
		found.clear();
		for (int i = 0; i < 5; ++i) {
			PhysicsDirectSpaceState::RayResult hit;
			const Vector3 place(i * 10, 0, 0);
			const bool is_there = server->space_get_direct_state(space)->intersect_ray(place + Vector3(0, 9, 0), place, hit);
			found += is_there ? std::to_string(hit.shape) : "-";
		}
		return found;
	};
	for (int i = 1; i < 5; ++i) {
		server->body_add_shape(wall, box, Transform(Basis(), Vector3(i * 10, 0, 0)));
	}
	EXPECT_EQ(look(), "01234");
	server->body_remove_shape(wall, 1);
	// The shape at 10 is gone, and those behind it have moved up by one.
	EXPECT_EQ(look(), "0-123");
	// Index 1 is the shape at 20 by now. That it is disabled belongs to the shape and has to move
	// with it: after the next removal it is index 0 and still isn't found.
	server->body_set_shape_disabled(wall, 1, true);
	EXPECT_EQ(look(), "0--23");
	server->body_remove_shape(wall, 0);
	// The removal before has moved the indices, so 2 is the shape at 40 here. What is left is the
	// disabled one at 20 and the one at 30.
	server->body_remove_shape(wall, 2);
	EXPECT_EQ(look(), "---1-");
	server->body_remove_shape(wall, 0);
	EXPECT_EQ(look(), "---0-");
}

// The floor has a second shape at 9, and the ball lies on that one, so the contact has to name
// shape 1. Touching happens at 1, the top of the wall, with a normal that points up.
TEST_F(BulletServerTest, rigid_bodies_report_contacts) {
	const RID floor = make_wall(Vector3());
	server->body_add_shape(floor, box, Transform(Basis(), Vector3(9, 0, 0)));
	server->body_attach_object_instance_id(floor, 5);
	const RID body = make_body(Server::BODY_MODE_RIGID, make_shape(Server::SHAPE_SPHERE, 1), Vector3(9, 2, 0));
	// Only contacts take memory.
	server->body_set_max_contacts_reported(body, INT_MAX);
	server->space_set_debug_contacts(space, 2);
	tick(5);
	PhysicsDirectBodyState *state = server->body_get_direct_state(body);
	ASSERT_EQ(state->get_contact_count(), 1);
	EXPECT_EQ(server->space_get_contact_count(space), 1);
	EXPECT_EQ(state->get_contact_collider(0), floor);
	EXPECT_EQ(state->get_contact_collider_id(0), 5);
	EXPECT_EQ(state->get_contact_collider_shape(0), 1);
	EXPECT_NEAR(state->get_contact_local_normal(0).y, 1, 0.01);
	EXPECT_NEAR(state->get_contact_collider_position(0).y, 1, 0.05);
	// What it touched is gone, what it knows of it isn't.
	server->free(floor);
	EXPECT_EQ(state->get_contact_collider(0), floor);
	const Silence silence;
	// There is one contact, so index 1 is out of range and gives -1 with an error.
	EXPECT_EQ(state->get_contact_collider_shape(1), -1);
	server->free(body);
	// The state may be held for longer than its body and then has no contacts to tell of.
	EXPECT_EQ(state->get_contact_count(), 0);
}

// The pin ties a point 5 above the lamp to the middle of the anchor at 10, so the lamp hangs still
// from the beginning.
TEST_F(BulletServerTest, joints_hold_until_a_body_goes) {
	const RID anchor = make_wall(Vector3(0, 10, 0));
	const RID lamp = make_body(Server::BODY_MODE_RIGID, box, Vector3(0, 5, 0));
	const Transform frame(Basis(Vector3(1, 2, 3).normalized(), real_t(0.7)));
	const RID joint = server->joint_create_pin(lamp, Vector3(0, 5, 0), anchor, Vector3());
	Reports reports;
	// A slider to the world in a slanted frame has to be made without complaints. It is freed at
	// once, as it would hold the lamp as well and the pin would prove nothing.
	const RID slider = server->joint_create_slider(lamp, frame, RID(), frame);
	EXPECT_EQ(reports.take(), "");
	EXPECT_EQ(server->joint_get_type(slider), Server::JOINT_SLIDER);
	server->free(slider);
	tick(300);
	EXPECT_NEAR(get_origin(lamp).y, 5, 0.05);
	EXPECT_TRUE(is_asleep(lamp));

	const Silence silence;
	EXPECT_FALSE(server->joint_create_pin(lamp, Vector3(), lamp, Vector3()).is_valid());
	EXPECT_EQ(reports.take(), "BulletPhysicsServer::joint_create_pin: Condition \"body_A == body_B\" is true. Returned: RID()");
	// This body has no space, and a joint can't be made before it is in one.
	EXPECT_FALSE(server->joint_create_pin(server->body_create(), Vector3(), lamp, Vector3()).is_valid());
	EXPECT_EQ(reports.take(), "BulletPhysicsServer::joint_create_pin: Before create a joint the BodyA must be added to a space!");
	server->free(anchor);
	EXPECT_TRUE(reports.has("A body connected to joints was removed.")) << reports.take();
	reports.take();
	tick(60);
	// Without the anchor nothing holds the lamp, which falls about 5 in the second, from 5 to
	// around 0.
	EXPECT_LT(get_origin(lamp).y, 2);
	// The joint is still there, and ties nothing.
	server->joint_disable_collisions_between_bodies(joint, false);
	EXPECT_EQ(server->pin_joint_get_local_a(joint), Vector3(0, 5, 0));
	server->free(joint);
	EXPECT_EQ(reports.take(), "");
}

// Joints between a body and the world, made while the body is turned by 1. Where the body is then
// counts as the joint's place of rest, so neither the place nor the turning may be pulled to the
// origin of the world.
TEST_F(BulletServerTest, joints_let_bodies_turn_as_far_as_they_may) {
	const auto make_weightless = [this](const Vector3 &p_origin, real_t p_angle) {
		const RID body = make_body(Server::BODY_MODE_RIGID, box, p_origin);
		server->body_set_param(body, Server::BODY_PARAM_GRAVITY_SCALE, 0);
		server->body_set_state(body, Server::BODY_STATE_CAN_SLEEP, false);
		// Sets the place again along with the angle, since make_body knows no turning.
		server->body_set_state(body, Server::BODY_STATE_TRANSFORM, Transform(Basis(Vector3(0, 1, 0), p_angle), p_origin));
		return body;
	};
	const auto get_transform = [this](const RID &p_body) {
		return Transform(server->body_get_state(p_body, Server::BODY_STATE_TRANSFORM));
	};

	// What hangs on the world has no reason to move.
	LocalVector<RID> hung;
	for (int i = 0; i < 6; ++i) {
		const RID body = make_weightless(Vector3(10 * i, 0, 0), 1);
		const Transform frame(Basis(Vector3(1, 0, 0), real_t(Math_PI / 2)), Vector3(1, 0, 0));
		// All six kinds are made for each body, and then those other than number i are freed
		// again. So the ones that are gone may not have left any hold on the body either.
		const RID joints[] = { server->joint_create_pin(body, frame.origin, RID(), Vector3()),
			server->joint_create_slider(body, frame, RID(), Transform()), server->joint_create_cone_twist(body, frame, RID(), Transform()),
			server->joint_create_generic_6dof(body, frame, RID(), Transform()), server->joint_create_hinge(body, frame, RID(), Transform()),
			server->joint_create_hinge_simple(body, frame.origin, Vector3(0, 1, 0), RID(), Vector3(), Vector3()) };
		for (int j = 0; j < 6; ++j) {
			if (j != i) {
				server->free(joints[j]);
			}
		}
		if (i >= 4) {
			// One hinge gets a limit of 0.2, which is less than the body's angle of 1. This only
			// fits if the hinge counts from where the body was when it was made. The other limit
			// is a full half turn to each side.
			const real_t limit = i == 4 ? 0.2 : Math_PI;
			server->hinge_joint_set_param(joints[i], Server::HINGE_JOINT_LIMIT_UPPER, limit);
			server->hinge_joint_set_param(joints[i], Server::HINGE_JOINT_LIMIT_LOWER, -limit);
		}
		hung.push_back(body);
	}
	// A fan turns on, and a turntable stays level.
	const RID fan = make_weightless(Vector3(0, 10, 0), 0), table = make_weightless(Vector3(0, 20, 0), 0);
	const RID hinge = server->joint_create_hinge(fan, Transform(), RID(), Transform());
	server->hinge_joint_set_flag(hinge, Server::HINGE_JOINT_FLAG_USE_LIMIT, false);
	server->hinge_joint_set_param(hinge, Server::HINGE_JOINT_MOTOR_TARGET_VELOCITY, 2);
	server->hinge_joint_set_param(hinge, Server::HINGE_JOINT_MOTOR_MAX_IMPULSE, 100);
	server->hinge_joint_set_flag(hinge, Server::HINGE_JOINT_FLAG_ENABLE_MOTOR, true);
	// The table may turn around y alone. At 2 a second it turns by 8 in the 4 seconds, more than
	// once around, and must not tilt or stop at the half turn, where angles change their sign.
	const RID axle = server->joint_create_generic_6dof(table, Transform(), RID(), Transform());
	server->generic_6dof_joint_set_flag(axle, Vector3::AXIS_Y, Server::G6DOF_JOINT_FLAG_ENABLE_ANGULAR_LIMIT, false);
	server->body_set_state(table, Server::BODY_STATE_ANGULAR_VELOCITY, Vector3(0, 2, 0));
	for (int i = 0; i < 240; ++i) {
		tick();
		// The table's own upright axis has to stay upright. It is checked after each step, as a
		// short wobble would be gone by the end.
		ASSERT_GT(get_transform(table).basis.get_axis(1).y, 0.99) << i;
	}
	EXPECT_NEAR(Vector3(server->body_get_state(fan, Server::BODY_STATE_ANGULAR_VELOCITY)).length(), 2, 0.1);
	EXPECT_NEAR(Vector3(server->body_get_state(table, Server::BODY_STATE_ANGULAR_VELOCITY)).length(), 2, 0.1);
	for (uint32_t i = 0; i < hung.size(); ++i) {
		const Transform transform = get_transform(hung[i]);
		EXPECT_LT(transform.origin.distance_to(Vector3(10 * int(i), 0, 0)), 0.01) << i;
		// Compares the body's x axis with that of the turning by 1 that it began with. 0.999
		// allows for about 2.5 degrees.
		EXPECT_GT(transform.basis.get_axis(0).dot(Basis(Vector3(0, 1, 0), 1).get_axis(0)), 0.999) << i;
	}
}

// What is set has to be read back unchanged, even where Bullet works with other numbers inside.
TEST_F(BulletServerTest, joints_keep_their_numbers) {
	const RID a = make_wall(Vector3()), b = make_body(Server::BODY_MODE_RIGID, box, Vector3(0, 5, 0));
	const Transform frame;
	const RID free_joint = server->joint_create_generic_6dof(a, frame, b, frame);
	const Vector3::Axis axis = Vector3::AXIS_Y;
	// The value outlives the limit, and is not brought into Bullet's range.
	server->generic_6dof_joint_set_flag(free_joint, axis, Server::G6DOF_JOINT_FLAG_ENABLE_ANGULAR_LIMIT, false);
	// 4 is more than half a turn, so it would come back as another angle if it were wrapped.
	server->generic_6dof_joint_set_param(free_joint, axis, Server::G6DOF_JOINT_ANGULAR_UPPER_LIMIT, 4);
	EXPECT_EQ(server->generic_6dof_joint_get_param(free_joint, axis, Server::G6DOF_JOINT_ANGULAR_UPPER_LIMIT), 4);
	for (const int spring : { 5, 6, 7, 8, 9, 14, 16, 17, 18, 19, 20, 21 }) {
		// Each parameter gets its own number as its value, so two that share a place would be
		// noticed.
		server->generic_6dof_joint_set_param(free_joint, axis, Server::G6DOFJointAxisParam(spring), spring);
		EXPECT_EQ(server->generic_6dof_joint_get_param(free_joint, axis, Server::G6DOFJointAxisParam(spring)), spring);
	}
	const RID hinge = server->joint_create_hinge(a, frame, b, frame);
	server->hinge_joint_set_param(hinge, Server::HINGE_JOINT_LIMIT_LOWER, -1);
	server->hinge_joint_set_param(hinge, Server::HINGE_JOINT_LIMIT_UPPER, 2);
	EXPECT_FLOAT_EQ(server->hinge_joint_get_param(hinge, Server::HINGE_JOINT_LIMIT_LOWER), -1);
	server->hinge_joint_set_flag(hinge, Server::HINGE_JOINT_FLAG_USE_LIMIT, false);
	// Turning the limit off widens it to half a turn on each side. The flag still reads as true,
	// and the upper limit that was set is not kept.
	EXPECT_TRUE(server->hinge_joint_get_flag(hinge, Server::HINGE_JOINT_FLAG_USE_LIMIT));
	EXPECT_FLOAT_EQ(server->hinge_joint_get_param(hinge, Server::HINGE_JOINT_LIMIT_UPPER), Math_PI);
	const RID slider = server->joint_create_slider(a, frame, b, frame);
	for (int i = 0; i < Server::SLIDER_JOINT_MAX; ++i) {
		server->slider_joint_set_param(slider, Server::SliderJointParam(i), i * 0.1);
		EXPECT_FLOAT_EQ(server->slider_joint_get_param(slider, Server::SliderJointParam(i)), i * 0.1) << i;
	}
	// As much as editors offer doesn't throw bodies away.
	const RID lamp = make_body(Server::BODY_MODE_RIGID, box, Vector3(20, 0, 0));
	// The pin is 2 above the lamp, right over its middle, so that nothing but the damping could
	// move it.
	const RID pin = server->joint_create_pin(lamp, Vector3(0, 2, 0), RID(), Vector3());
	server->pin_joint_set_param(pin, Server::PIN_JOINT_DAMPING, 8);
	EXPECT_EQ(server->pin_joint_get_param(pin, Server::PIN_JOINT_DAMPING), 8);
	tick(120);
	EXPECT_LT(get_origin(lamp).distance_to(Vector3(20, 0, 0)), 0.1);

	const Silence silence;
	Reports reports;
	EXPECT_EQ(server->slider_joint_get_param(slider, Server::SLIDER_JOINT_MAX), 0);
	// The joint is a slider. Asking it as a pin gives 0 and an error that names the check.
	EXPECT_EQ(server->pin_joint_get_param(slider, Server::PIN_JOINT_BIAS), 0);
	EXPECT_EQ(
			reports.take(), "BulletPhysicsServer::pin_joint_get_param: Condition \"joint->get_type() != JOINT_PIN\" is true. Returned: 0");
	// The warning comes with the first call only; the second one has to be silent.
	for (const char *expected : { "HingeJointBullet::set_param: This method has been deprecated and will be removed in the future.: "
								  "The HingeJoint parameter 0 is deprecated.",
				 "" }) {
		server->hinge_joint_set_param(hinge, Server::HINGE_JOINT_BIAS, 1);
		EXPECT_EQ(reports.take(), expected);
	}
}

// The floor may not go on ignoring a body that is gone. A crate made right after the ghost may get
// what the ghost had, such as its place in memory, and would then fall through the floor. Three
// rounds make that more likely.
TEST_F(BulletServerTest, exceptions_end_with_the_body) {
	const RID floor = make_wall(Vector3());
	for (int i = 0; i < 3; ++i) {
		const RID ghost = make_body(Server::BODY_MODE_RIGID, box, Vector3(0, 2.1, 0));
		server->body_add_collision_exception(floor, ghost);
		tick(60);
		// The ghost falls about 5 and so ends far below the floor, while the crate rests on it at
		// 2.
		EXPECT_LT(get_origin(ghost).y, 0);
		server->free(ghost);
		const RID crate = make_body(Server::BODY_MODE_RIGID, box, Vector3(0, 2.1, 0));
		tick(60);
		EXPECT_NEAR(get_origin(crate).y, 2, 0.05);
		server->free(crate);
	}
}

// The body is falling when the pause begins, so a single step that gets through would move it.
// Steps of zero, negative and NaN length have to be passed over as well.
TEST_F(BulletServerTest, nothing_moves_in_a_pause) {
	const RID body = make_body(Server::BODY_MODE_RIGID, box, Vector3());
	tick(2);
	EXPECT_LT(get_origin(body).y, 0);
	const Vector3 before = get_origin(body);
	server->set_active(false);
	tick(2);
	server->set_active(true);
	for (const real_t step : { real_t(0), real_t(-1), real_t(NAN) }) {
		tick(1, step);
	}
	EXPECT_EQ(get_origin(body), before);
}

// The last one, as it uses up the warnings that come once.
TEST_F(BulletServerTest, survives_senseless_calls) {
	const Silence silence;
	// The calls may have freed or changed the space of the fixture, so the check that the server
	// still works needs a new one.
	make_senseless_calls(server, listener, 20000);
	space = server->space_create();
	server->space_set_active(space, true);
	const RID body = make_body(Server::BODY_MODE_RIGID, make_shape(Server::SHAPE_SPHERE, 1), Vector3(0, 1000, 0));
	tick(60);
	// The new space has its default gravity and not the 10 from SetUp. The allowance of 0.5 covers
	// the difference.
	EXPECT_NEAR(get_origin(body).y, 995, 0.5);
}
