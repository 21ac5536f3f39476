/*
 * Builds small scenes of floors, boxes, balls and joints through the server, lets the space run
 * for a number of steps, and then compares where bodies are, how fast they go or what contacts
 * they report with values from plain mechanics. Sixty steps make one second, and a body under
 * gravity gains 98 a second unless a test sets another value. Tests that try many bodies in one
 * scene take each out of the space when it is done, so that it can't get in the way of the next.
 * Box sizes are half extents.
 */
#include "tests/servers/physics_2d/physics_2d_world.h"

using P2D = Physics2DServer;

// Contacts and joints, as seen through the server. Gravity pulls along +y, so bodies rest on what has a greater y.
class Physics2DConstraints : public Physics2DWorld {
protected:
	// Its upper side is at y = 0, so a body rests with its centre at minus its half height.
	RID add_floor() { return add_body(P2D::BODY_MODE_STATIC, add_box(Vector2(500, 10)), Vector2(0, 10)); }
	RID add_ball(const Vector2 &p_position) {
		const RID shape = keep(server->circle_shape_create());
		server->shape_set_data(shape, 5);
		return add_body(P2D::BODY_MODE_RIGID, shape, p_position);
	}
};

// The narrow phase finds one corner at a time of a box that leans a little.
TEST_F(Physics2DConstraints, TallPilesDoNotSinkIntoThemselves) {
	add_floor();
	// Gravity is about twice the usual and damping is off, so nothing but the contacts themselves
	// can bring the pile to rest.
	server->area_set_param(space, P2D::AREA_PARAM_GRAVITY, 200);
	server->area_set_param(space, P2D::AREA_PARAM_LINEAR_DAMP, 0);
	server->area_set_param(space, P2D::AREA_PARAM_ANGULAR_DAMP, 0);
	const RID box = add_box(Vector2(10, 10));
	std::vector<RID> tower;
	for (int i = 0; i < 20; ++i) {
		// The boxes start out exactly touching, with centres at -10, -30 and so on up to -390, and
		// share one shape.
		tower.push_back(add_body(P2D::BODY_MODE_RIGID, box, Vector2(0, -10 - i * 20)));
		server->body_set_param(tower[i], P2D::BODY_PARAM_FRICTION, 0.6);
	}
	step(120);
	for (int i = 0; i < 20; ++i) {
		// Each box may sink a little into the one below, and these add up with height: 1 is
		// allowed at the bottom and 10.5 at the top, about half a box.
		EXPECT_NEAR(get_position(tower[i]).y, -10 - i * 20, 1 + i * 0.5) << i;
	}
}

// Places that aren't round numbers do it: nothing else pushes them aside.
TEST_F(Physics2DConstraints, BallsDroppedOnOneAnotherFallInAHeap) {
	add_body(P2D::BODY_MODE_STATIC, add_box(Vector2(2000, 10)), Vector2(0, 10));
	server->area_set_param(space, P2D::AREA_PARAM_GRAVITY, 98);
	int towers = 0;
	for (const real_t x : { 3.3, 100.7, 222.2, 511.3, 777.1 }) {
		std::vector<RID> balls;
		for (int i = 0; i < 8; ++i) {
			// The second of falling before the next ball takes this one up to 49 down, well clear
			// of the place where the next appears, as a ball is 10 across.
			balls.push_back(add_ball(Vector2(x, -150)));
			step(60);
		}
		step(120);
		// Eight balls standing on each other have centres from -5 to -75. Only a full tower gets
		// its last ball above -70, as seven would end at -65.
		towers += get_position(balls.back()).y < -70;
		for (const RID &ball : balls) {
			server->body_set_space(ball, RID());
		}
	}
	EXPECT_LE(towers, 1);
}

TEST_F(Physics2DConstraints, FrictionAndBounce) {
	// A slope of 30 degrees holds what has more friction than tan(30) = 0.58.
	const RID slope = add_body(P2D::BODY_MODE_STATIC, add_box(Vector2(500, 10)), Vector2());
	const Transform2D turned(real_t(Math_PI / 6), Vector2(0, 10));
	server->body_set_state(slope, P2D::BODY_STATE_TRANSFORM, turned);
	const RID box = add_box(Vector2(10, 5));
	for (const auto &[friction, slides] : { std::pair(0.3, true), std::pair(0.7, false) }) {
		const RID body = add_body(P2D::BODY_MODE_RIGID, box, Vector2());
		// The slope's surface is at -10 in its own coordinates and the box is 5 more in half
		// height, so at -15 it lies on it. The one that slides starts 50 further down, so it moves
		// away from where the other is put.
		const Vector2 start = turned.xform(Vector2(slides ? 50 : 0, -15));
		server->body_set_param(body, P2D::BODY_PARAM_FRICTION, friction);
		server->body_set_state(body, P2D::BODY_STATE_TRANSFORM, Transform2D(real_t(Math_PI / 6), start));
		step(60);
		// With friction 0.3 the box gains about 98 * (0.5 - 0.3 * 0.87) = 23 a second and slides
		// some 12 in the first one, well over 5.
		EXPECT_EQ(get_position(body).distance_to(start) > 5, slides) << friction;
	}

	// Both bounces add up.
	server->body_set_param(slope, P2D::BODY_PARAM_BOUNCE, 0.3);
	// The slope becomes a level floor with its top at y = 0, and the ball starts with its
	// underside 100 above it.
	server->body_set_state(slope, P2D::BODY_STATE_TRANSFORM, Transform2D(0, Vector2(1000, 10)));
	const RID ball = add_ball(Vector2(1000, -105));
	server->body_set_param(ball, P2D::BODY_PARAM_BOUNCE, 0.5);
	server->body_set_param(ball, P2D::BODY_PARAM_LINEAR_DAMP, 0);
	real_t fastest = 0;
	// The ball starts at rest, so 0 has to count as falling or the loop would end at once. It
	// stops after the first step that sends the ball up, and fastest then holds the speed from the
	// step before.
	while (get_velocity(ball).y >= 0) {
		fastest = get_velocity(ball).y;
		step();
	}
	// 0.3 + 0.5 = 0.8 of the speed comes back: a fall of 100 gives about 140, and 112 on the way
	// up. The 2 allows for one step of gravity, about 1.6.
	EXPECT_NEAR(-get_velocity(ball).y, fastest * 0.8, 2);
}

TEST_F(Physics2DConstraints, ReportedContacts) {
	const RID floor = add_floor();
	const RID body = add_body(P2D::BODY_MODE_RIGID, add_box(Vector2(10, 10)), Vector2(100, -10));
	server->body_set_max_contacts_reported(body, 4);
	// A static body stays in place with a velocity, but its contacts report it, as a conveyor
	// belt's would.
	server->body_set_state(floor, P2D::BODY_STATE_LINEAR_VELOCITY, Vector2(7, 0));
	step(5);
	const Physics2DDirectBodyState *state = server->body_get_direct_state(body);
	ASSERT_EQ(state->get_contact_count(), 2);
	EXPECT_EQ(state->get_contact_collider(0), floor);
	// The positions are in the coordinates of the space, whatever "local" suggests. The corners
	// are at x = 90 and x = 110, and either may come first.
	EXPECT_NEAR(std::abs(state->get_contact_local_position(0).x - 100), 10, 0.5);
	EXPECT_NEAR(state->get_contact_local_position(0).y, 0, 0.5);
	// The normal points from the floor to the body, and up is -y.
	EXPECT_NEAR(state->get_contact_local_normal(0).y, -1, 1e-3);
	EXPECT_EQ(state->get_contact_collider_velocity_at_position(0), Vector2(7, 0));
}

TEST_F(Physics2DConstraints, OneWayShapesStopWhatComesFromAbove) {
	const RID platform = add_body(P2D::BODY_MODE_STATIC, add_box(Vector2(50, 5)), Vector2());
	server->body_set_shape_as_one_way_collision(platform, 0, true, 0);
	const RID jumper = add_ball(Vector2(0, 40));
	// Enough to rise by about 115 without damping, through the platform and far above it.
	server->body_set_state(jumper, P2D::BODY_STATE_LINEAR_VELOCITY, Vector2(0, -150));
	real_t highest = 0;
	for (int i = 0; i < 300; ++i) {
		step();
		highest = MIN(highest, get_position(jumper).y);
	}
	EXPECT_LT(highest, -30);
	// The platform's top is at -5 and the ball's radius is 5.
	EXPECT_NEAR(get_position(jumper).y, -10, 0.5);
}

// Slowly and fast, over pieces that stop from above only as well: a body that met the side of one would fall through.
TEST_F(Physics2DConstraints, SeamsOfFloorsStopNothing) {
	server->area_set_param(space, P2D::AREA_PARAM_LINEAR_DAMP, 0);
	const RID tile = add_box(Vector2(16, 10)), box = add_box(Vector2(10, 10)), capsule = keep(server->capsule_shape_create());
	server->shape_set_data(capsule, Vector2(10, 8));
	for (int i = 0; i < 120; ++i) {
		// Two floors of 60 tiles, each 32 wide: the first, with its top at y = 0, stops from above
		// only; the second, at y = 1000, is solid.
		const RID piece = add_body(P2D::BODY_MODE_STATIC, tile, Vector2(i % 60 * 32, i < 60 ? 10 : 1010));
		server->body_set_shape_as_one_way_collision(piece, 0, i < 60, 0);
	}
	for (const real_t speed : { 23, 317, 570 }) {
		for (int i = 0; i < 12; ++i) {
			const real_t height = i < 6 ? 0 : 1000;
			// The capsule has radius 10 and 8 between its round ends, so it reaches 8 / 2 + 10 =
			// 14 from its centre; the box reaches 10.
			const RID body = add_body(P2D::BODY_MODE_RIGID, i % 2 ? box : capsule, Vector2(40, height - (i % 2 ? 10 : 14)));
			server->body_set_collision_layer(body, 0);
			server->body_set_param(body, P2D::BODY_PARAM_FRICTION, 0);
			// i % 6 / 2 goes through 0, 1 and 2, and i % 2 picks the shape, so each floor sees
			// both shapes with each of the three modes.
			server->body_set_continuous_collision_detection_mode(body, P2D::CCDMode(i % 6 / 2));
			server->body_set_state(body, P2D::BODY_STATE_LINEAR_VELOCITY, Vector2(speed, 0));
			step(120);
			// There is neither friction nor damping, so two seconds must bring it twice its speed
			// further. What is missing was lost at a seam.
			EXPECT_NEAR(get_position(body).x, 40 + speed * 2, 5 + speed * 0.02) << speed << " " << i;
			EXPECT_NEAR(get_position(body).y, height - (i % 2 ? 10 : 14), 1) << speed << " " << i;
			server->body_set_space(body, RID());
		}
	}
}

// At first they are deep in the floor.
TEST_F(Physics2DConstraints, BodiesThatFallOnSeamsGoOn) {
	server->area_set_param(space, P2D::AREA_PARAM_GRAVITY, 600);
	server->area_set_param(space, P2D::AREA_PARAM_LINEAR_DAMP, 0);
	const RID tile = add_box(Vector2(8, 8)), box = add_box(Vector2(6, 6)), circle = keep(server->circle_shape_create());
	server->shape_set_data(circle, 6);
	for (int i = 0; i < 20; ++i) {
		add_body(P2D::BODY_MODE_STATIC, tile, Vector2(i * 16, 8));
	}
	for (int i = 0; i < 40; ++i) {
		// The starts are 1 apart over more than the 16 of a tile, so bodies land at every whole
		// offset from a seam. The growing height varies the speed of the landing and how deep the
		// first contact is.
		const RID body = add_body(P2D::BODY_MODE_RIGID, i % 2 ? box : circle, Vector2(40 + i, -8 - i * real_t(0.5)));
		server->body_set_param(body, P2D::BODY_PARAM_FRICTION, 0);
		server->body_set_state(body, P2D::BODY_STATE_LINEAR_VELOCITY, Vector2(120, 0));
		step(60);
		EXPECT_NEAR(get_position(body).x, 160 + i, 1) << i;
		server->body_set_space(body, RID());
	}
}

// Whose wall isn't a seam, whichever of the two came first.
TEST_F(Physics2DConstraints, BodiesThatFallIntoCornersStayInside) {
	const RID corner = keep(server->concave_polygon_shape_create());
	const Vector2 bottom(200, -50);
	// Placed at (0, 50), the outline has its floor at y = 0 and its wall at x = 200, which meet in
	// the corner.
	server->shape_set_data(corner, PoolVector<Vector2>({ Vector2(-200, -50), bottom, bottom, Vector2(200, -250) }));
	for (int i = 0; i < 120; ++i) {
		// In odd rounds the ground is added before the ball, in even ones after it, so the pair is
		// met in both orders.
		const RID first = i % 2 ? add_body(P2D::BODY_MODE_STATIC, corner, Vector2(0, 50)) : RID();
		const RID ball = add_ball(Vector2(175, -25) - Vector2(i, i) * real_t(0.1));
		const RID ground = i % 2 ? first : add_body(P2D::BODY_MODE_STATIC, corner, Vector2(0, 50));
		// The ball has equally far to go to the floor and to the wall, and meets both at once. It
		// moves 4.8 a step, and the starts spread over 11.9, so the meeting falls at different
		// points within a step.
		server->body_set_state(ball, P2D::BODY_STATE_LINEAR_VELOCITY, Vector2(290, 290));
		step(30);
		EXPECT_LT(get_position(ball).x, 200) << i;
		server->body_set_space(ball, RID());
		server->body_set_space(ground, RID());
	}
}

// At first its point and the floor's differ by rounding alone.
TEST_F(Physics2DConstraints, BallsRollOnFromExactlyOnTheFloor) {
	const RID tile = add_box(Vector2(25, 25));
	for (int i = 0; i < 4; ++i) {
		add_body(P2D::BODY_MODE_STATIC, tile, Vector2(25 + 50 * i, 25));
	}
	for (int i = 0; i < 40; ++i) {
		// 7 and 50 have no common divisor, so the 40 starts all differ and lie at many distances
		// from the seams.
		const real_t radius = 5 + i % 20, start = i * 7 % 50;
		const RID circle = keep(server->circle_shape_create());
		server->shape_set_data(circle, radius);
		const RID ball = add_body(P2D::BODY_MODE_RIGID, circle, Vector2(start, -radius));
		server->body_set_state(ball, P2D::BODY_STATE_LINEAR_VELOCITY, Vector2(60, 0));
		step(30);
		// Rolling up costs some speed, so much less than the full 30 of half a second is asked
		// for; a ball caught at a seam would not get 5 far.
		EXPECT_GT(get_position(ball).x, start + 5) << radius;
		server->body_set_space(ball, RID());
	}
}

TEST_F(Physics2DConstraints, PinsHold) {
	const RID a = add_ball(Vector2(30, 0)), b = add_ball(Vector2(60, 0));
	// The point is given in the coordinates of the space, and no second body means a pin to the
	// world. From the ball's centre it lies at (-30, 0), which is the point followed below.
	const RID to_world = keep(server->pin_joint_create(Vector2(), a, RID()));
	keep(server->pin_joint_create(Vector2(45, 0), a, b));
	for (int i = 0; i < 120; ++i) {
		step();
		EXPECT_LT(get_transform(a).xform(Vector2(-30, 0)).length(), 1);
		EXPECT_LT(get_transform(a).xform(Vector2(15, 0)).distance_to(get_transform(b).xform(Vector2(-15, 0))), 1);
	}
	EXPECT_GT(get_position(b).y, 20);

	// Who was moved just before holds on from there.
	const RID hero = add_body(P2D::BODY_MODE_KINEMATIC, RID(), Vector2(500, 0));
	step(2);
	// No step runs between the move and the joint. A pin measured from the old place would be 200
	// off and would drag the lamp away, which otherwise hangs at rest from the start.
	server->body_set_state(hero, P2D::BODY_STATE_TRANSFORM, Transform2D(0, Vector2(700, 0)));
	const RID lamp = add_ball(Vector2(700, 30));
	keep(server->pin_joint_create(Vector2(700, 0), hero, lamp));
	step(60);
	EXPECT_LT(get_position(lamp).distance_to(Vector2(700, 30)), 1);

	server->pin_joint_set_param(to_world, 0, 0.5);
	EXPECT_EQ(server->pin_joint_get_param(to_world, 0), 0.5);
	const Silence silence;
	Reports reports;
	// A pin has no parameter 1: the call reports a failure and gives back 0.
	EXPECT_EQ(server->pin_joint_get_param(to_world, 1), 0);
	EXPECT_EQ(reports.take(), "PinJoint2DSW::get_param: Method failed. Returning: 0");
}

TEST_F(Physics2DConstraints, GroovesLetSlideAndHoldAtTheirEnds) {
	const RID rail = add_body(P2D::BODY_MODE_STATIC, RID(), Vector2());
	// Down a slope, from the left end to the right one.
	const RID rider = add_ball(Vector2());
	// The first body carries the groove, the second the point that slides in it.
	keep(server->groove_joint_create(Vector2(0, 0), Vector2(100, 50), Vector2(), rail, rider));
	step(60);
	const Vector2 on_way = get_position(rider);
	EXPECT_GT(on_way.x, 5);
	EXPECT_LT(on_way.x, 95);
	// The groove falls by 50 over 100, so its y is half its x. After one second the rider should
	// have come about 20 along x, still far from both ends.
	EXPECT_NEAR(on_way.y, on_way.x / 2, 0.5);
	step(300);
	EXPECT_LT(get_position(rider).distance_to(Vector2(100, 50)), 2);

	// Without length it is a pin.
	const RID hanging = add_ball(Vector2(500, 0));
	keep(server->groove_joint_create(Vector2(500, 0), Vector2(500, 0), Vector2(500, 0), rail, hanging));
	step(60);
	EXPECT_LT(get_position(hanging).distance_to(Vector2(500, 0)), 2);
}

TEST_F(Physics2DConstraints, SpringsPullToTheirRestLength) {
	const RID anchor = add_body(P2D::BODY_MODE_STATIC, RID(), Vector2());
	const RID ball = add_ball(Vector2(0, 50));
	const RID spring = keep(server->damped_spring_joint_create(Vector2(), Vector2(0, 50), anchor, ball));
	server->damped_string_joint_set_param(spring, P2D::DAMPED_STRING_STIFFNESS, 98);
	server->damped_string_joint_set_param(spring, P2D::DAMPED_STRING_REST_LENGTH, 70);
	server->damped_string_joint_set_param(spring, P2D::DAMPED_STRING_DAMPING, 5);
	step(600);
	// The ball's weight, 98, stretches it by 1.
	EXPECT_NEAR(get_position(ball).y, 71, 0.1);
	EXPECT_EQ(server->damped_string_joint_get_param(spring, P2D::DAMPED_STRING_REST_LENGTH), 70);

	// Nothing that it could move.
	keep(server->damped_spring_joint_create(Vector2(), Vector2(0, 50), anchor, add_body(P2D::BODY_MODE_KINEMATIC, RID(), Vector2())));
	// Neither body can be moved, so their inverse masses add up to 0, which a spring must not
	// divide by. The first spring has to go on undisturbed beside it.
	step(10);
	EXPECT_NEAR(get_position(ball).y, 71, 0.1);
}
