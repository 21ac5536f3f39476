// The joints of the 3D physics, through the server.
#include "servers/physics_3d/physics_server_sw.h"
#include "tests/reports.h"

#include <gtest/gtest.h>

using PS = PhysicsServer;

// Each test gets a fresh server with one active space and one box shape that its bodies share.
// Bodies come from make_body(), joints are created on the server directly, and step() moves time
// on. Settings changed between two calls of step() take effect together in the next one.
class JointTest : public testing::Test {
protected:
	PhysicsServer *server;
	RID space;
	RID box;

	void SetUp() override {
		server = memnew(PhysicsServerSW);
		server->init();
		space = server->space_create();
		server->space_set_active(space, true);
		// The default area holds the rules of the space.
		server->area_set_param(space, PS::AREA_PARAM_GRAVITY, 10);
		box = server->shape_create(PS::SHAPE_BOX);
		// Half extents, so the cube has a side of 1 and its faces lie 0.5 from the centre.
		server->shape_set_data(box, Vector3(0.5, 0.5, 0.5));
	}
	void TearDown() override {
		// finish() pairs with init() and has to run while the server still exists.
		server->finish();
		memdelete(server);
	}

	// The shape and the transform are set before the body enters the space, so it appears at
	// p_origin complete and doesn't travel there.
	RID make_body(const Vector3 &p_origin, PS::BodyMode p_mode = PS::BODY_MODE_RIGID) {
		const RID body = server->body_create(p_mode);
		server->body_add_shape(body, box);
		server->body_set_state(body, PS::BODY_STATE_TRANSFORM, Transform(Basis(), p_origin));
		// With sleep off, a body that has come to rest still answers when a test changes a limit
		// or a motor later on.
		server->body_set_state(body, PS::BODY_STATE_CAN_SLEEP, false);
		server->body_set_space(body, space);
		return body;
	}
	// The server returns a Variant, which the return type turns into a Transform; get_spin() does
	// the same for a vector.
	Transform get_transform(const RID &p_body) { return server->body_get_state(p_body, PS::BODY_STATE_TRANSFORM); }
	Vector3 get_spin(const RID &p_body) { return server->body_get_state(p_body, PS::BODY_STATE_ANGULAR_VELOCITY); }
	// The time is rounded to whole steps of 1 / 60: 0.5 gives int(30.5) = 30 and 1.0 / 60 gives
	// int(1.5) = 1. Without the added half, a product that rounding leaves just under 1 would make
	// no step at all.
	void step(real_t p_seconds) {
		for (int i = 0; i < int(p_seconds * 60 + 0.5); ++i) {
			server->step(1.0 / 60);
		}
	}
	static Transform at(real_t p_x, real_t p_y, real_t p_z) { return Transform(Basis(), Vector3(p_x, p_y, p_z)); }
};

// Six cubes hang in a row from a fixed point, with centres 2 apart and the pins halfway between
// them. They start out level, swing down for ten seconds and must keep their pins together all the
// while. Then a link is taken out.
TEST_F(JointTest, pins_hold_a_chain) {
	// Far from the origin, where places are coarse.
	const Vector3 anchor(3000, 100, 0);
	Vector<RID> bodies;
	for (int i = 0; i < 6; ++i) {
		bodies.push_back(make_body(anchor + Vector3(2 * i + 1, 0, 0)));
		// Body i has its left pin where body i - 1 has its right one: for i = 2 the centre is at
		// 3005 and the pin at 3004, which is 3003 + 1. The first body has no neighbour, so an
		// empty RID stands for the world and the second point is a place in the world.
		const RID joint = i ? server->joint_create_pin(bodies[i - 1], Vector3(1, 0, 0), bodies[i], Vector3(-1, 0, 0))
							: server->joint_create_pin(bodies[0], Vector3(-1, 0, 0), RID(), anchor);
		EXPECT_EQ(server->joint_get_type(joint), PS::JOINT_PIN);
	}
	// Damping at the loose end takes energy out of the swing.
	server->body_set_param(bodies[5], PS::BODY_PARAM_LINEAR_DAMP, 1);
	real_t lowest = anchor.y;
	for (int i = 0; i < 600; ++i) {
		step(1.0 / 60);
		// Walks down the chain: place is where the previous link ends, beginning at the anchor,
		// and the next link has to start within 0.25 of it.
		Vector3 place = anchor;
		for (const RID &body : bodies) {
			const Transform transform = get_transform(body);
			EXPECT_LT(transform.xform(Vector3(-1, 0, 0)).distance_to(place), 0.25) << i;
			place = transform.xform(Vector3(1, 0, 0));
		}
		lowest = MIN(lowest, place.y);
	}
	// Stretched out, the chain reaches 6 * 2 = 12 down. Coming below 11 shows that it did swing
	// and wasn't held stiff.
	EXPECT_LT(lowest, anchor.y - 11);

	// What hung on a joint falls when it goes, and the rest stays.
	server->free(bodies[3]);
	step(2);
	// Link 4 hung about 9 below the anchor, and two seconds of free fall add 0.5 * 10 * 4 = 20.
	// The bound of 25 leaves room for what is left of the swing.
	EXPECT_LT(get_transform(bodies[4]).origin.y, anchor.y - 25);
	// Link 2 hangs about 5 below when at rest. Had it come loose as well, it would be far under 8.
	EXPECT_GT(get_transform(bodies[2]).origin.y, anchor.y - 8);
}

// The pin sits in the centre of the body, so gravity pulls on it without turning anything, and the
// spin has no lever to act on the pin.
TEST_F(JointTest, pins_clamp_their_impulses_and_let_bodies_spin) {
	const RID body = make_body(Vector3());
	const RID joint = server->joint_create_pin(body, Vector3(), RID(), Vector3());
	server->body_set_state(body, PS::BODY_STATE_ANGULAR_VELOCITY, Vector3(0, 3, 0));
	// Without damping, a change of the spin could come from the joint alone.
	server->body_set_param(body, PS::BODY_PARAM_ANGULAR_DAMP, 0);
	step(1);
	EXPECT_NEAR(get_transform(body).origin.length(), 0, 0.01);
	// A pin holds a point and not a direction, so the spin has to survive 60 steps.
	EXPECT_NEAR(get_spin(body).y, 3, 0.001);
	// Eight iterations a step, and gravity takes 1 / 6.
	server->pin_joint_set_param(joint, PS::PIN_JOINT_IMPULSE_CLAMP, 0.01);
	step(1);
	// Gravity adds 10 / 60 to the speed in a step, and the pin may give back 8 * 0.01 = 0.08 at a
	// mass of 1. Over a second that is 10 - 4.8 = 5.2 of acceleration, which makes a fall of 2.6.
	EXPECT_NEAR(get_transform(body).origin.y, -0.5 * (10 - 0.08 * 60), 0.1);
}

TEST_F(JointTest, hinges_turn_about_one_axis) {
	// A flap that hangs out to the side and falls until the limit. The axis is z.
	const RID flap = make_body(Vector3(1, 0, 0));
	// The flap's centre is 1 away from the hinge, so its origin runs on a circle of radius 1 and
	// tells the angle directly.
	const RID hinge = server->joint_create_hinge_simple(RID(flap), Vector3(-1, 0, 0), Vector3(0, 0, 1), RID(), Vector3(), Vector3(0, 0, 1));
	EXPECT_EQ(server->joint_get_type(hinge), PS::JOINT_HINGE);
	server->hinge_joint_set_param(hinge, PS::HINGE_JOINT_LIMIT_LOWER, -Math_PI / 4);
	server->hinge_joint_set_param(hinge, PS::HINGE_JOINT_LIMIT_UPPER, Math_PI / 4);
	// The two limits have no effect until this flag is set.
	server->hinge_joint_set_flag(hinge, PS::HINGE_JOINT_FLAG_USE_LIMIT, true);
	// The kick is off centre and twists the flap about x, out of the plane it may turn in. The
	// hinge has to take that up, which the checks of z below confirm.
	server->body_apply_impulse(flap, Vector3(0, 1, 0), Vector3(0, 0, 2));
	step(5);
	Transform transform = get_transform(flap);
	// At rest on the lower limit the flap points 45 degrees down, so x is cos(45°) = 0.707 and y
	// is the negative of it.
	EXPECT_NEAR(transform.origin.x, Math_SQRT12, 0.05);
	EXPECT_NEAR(transform.origin.y, -Math_SQRT12, 0.05);
	EXPECT_NEAR(transform.origin.z, 0, 0.01);
	// The flap's own z axis must still lie along the hinge.
	EXPECT_GT(transform.basis.get_axis(2).z, 0.999);

	// A motor needs the strength for it, and stops at the limit on the other side.
	server->hinge_joint_set_flag(hinge, PS::HINGE_JOINT_FLAG_ENABLE_MOTOR, true);
	// Which sign lifts the flap is left open. One of the two presses it against the lower limit,
	// where it stays, and the other carries it to the upper one.
	for (const real_t speed : { -2, 2 }) {
		server->hinge_joint_set_param(hinge, PS::HINGE_JOINT_MOTOR_TARGET_VELOCITY, speed);
		// With no impulse to spend the motor can't lift anything, so the flap has to rest on the
		// lower limit whatever speed is asked for.
		server->hinge_joint_set_param(hinge, PS::HINGE_JOINT_MOTOR_MAX_IMPULSE, 0);
		step(0.5);
		EXPECT_NEAR(get_transform(flap).origin.y, -Math_SQRT12, 0.05);
		server->hinge_joint_set_param(hinge, PS::HINGE_JOINT_MOTOR_MAX_IMPULSE, 5);
		step(3);
		// Holds for both directions, since the limits lie the same distance above and below.
		EXPECT_NEAR(std::abs(get_transform(flap).origin.y), Math_SQRT12, 0.1);
		// Another round would begin by expecting the flap at the bottom, so the loop has to end
		// once it is up.
		if (get_transform(flap).origin.y > 0) {
			break;
		}
	}
	EXPECT_GT(get_transform(flap).origin.y, 0.6);

	// Without limits it goes on turning.
	server->hinge_joint_set_flag(hinge, PS::HINGE_JOINT_FLAG_USE_LIMIT, false);
	step(2);
	// The motor is still on and keeps its target of 2 either way round. Gravity slows and speeds
	// the flap during a turn, and the motor has to even that out.
	EXPECT_NEAR(std::abs(get_spin(flap).z), 2, 0.1);
	EXPECT_NEAR(get_transform(flap).origin.length(), 1, 0.02);
}

// The same hinge is made in three ways: from two frames, from a pivot with the axis z, and with
// the axis turned round. All three flaps must fall alike.
TEST_F(JointTest, hinges_from_frames_and_opposite_axes_agree) {
	// The rows are 9 apart along the axis, so the flaps can't touch, and each centre is 1 beside
	// its pivot.
	const RID bodies[] = { make_body(Vector3(1, 5, 0)), make_body(Vector3(1, 5, 9)), make_body(Vector3(1, 5, 18)) };
	for (int i = 0; i < 3; ++i) {
		const Vector3 pivot(0, 5, 9 * i);
		if (i == 0) {
			server->joint_create_hinge(bodies[i], at(-1, 0, 0), RID(), Transform(Basis(), pivot));
		} else {
			const Vector3 axis(0, 0, i == 1 ? 1 : -1);
			server->joint_create_hinge_simple(bodies[i], Vector3(-1, 0, 0), axis, RID(), pivot, axis);
		}
	}
	step(0.5);
	const Vector3 place = get_transform(bodies[0]).origin;
	// Makes sure that they fell at all; three flaps that hang still would agree as well.
	EXPECT_LT(place.y, 4.6);
	EXPECT_NEAR(place.distance_to(Vector3(0, 5, 0)), 1, 0.02);
	for (int i = 1; i < 3; ++i) {
		// Shifted back by 9 for each row, the others have to be where the first is.
		EXPECT_LT(get_transform(bodies[i]).origin.distance_to(place + Vector3(0, 0, 9 * i)), 0.02);
	}
}

TEST_F(JointTest, sliders_slide_within_their_limits) {
	// The axis is x in the frames, and down in the world.
	const Transform down(Basis(Vector3(0, 0, 1), -Math_PI / 2), Vector3());
	const RID rail = make_body(Vector3(), PS::BODY_MODE_STATIC);
	const RID cart = make_body(Vector3(0, -2, 0));
	// The cart's frame is 2 above its centre and the cart starts at -2, so both frames meet at the
	// origin and the slide begins at 0.
	const RID slider = server->joint_create_slider(rail, down, cart, Transform(down.basis, Vector3(0, 2, 0)));
	EXPECT_EQ(server->joint_get_type(slider), PS::JOINT_SLIDER);
	// Free along the axis alone.
	server->body_set_state(cart, PS::BODY_STATE_LINEAR_VELOCITY, Vector3(3, 0, 3));
	server->body_set_state(cart, PS::BODY_STATE_ANGULAR_VELOCITY, Vector3(2, 2, 2));
	step(0.5);
	// Free fall for half a second: 0.5 * 10 * 0.25 = 1.25 below the start at -2.
	EXPECT_NEAR(get_transform(cart).origin.y, -2 - 0.5 * 10 * 0.25, 0.15);
	EXPECT_LT(Vector2(get_transform(cart).origin.x, get_transform(cart).origin.z).length(), 0.05);
	// The spin about the slide axis has to go as well, as no range to turn in has been set yet.
	EXPECT_LT(get_spin(cart).length(), 0.1);

	server->slider_joint_set_param(slider, PS::SLIDER_JOINT_LINEAR_LIMIT_LOWER, -1);
	server->slider_joint_set_param(slider, PS::SLIDER_JOINT_LINEAR_LIMIT_UPPER, 3);
	step(3);
	// The slide counts downwards from where the frames met, with the cart at -2. An upper limit of
	// 3 therefore puts it at -5.
	EXPECT_NEAR(get_transform(cart).origin.y, -5, 0.1);
	// Turned about the axis up to its limit, either way.
	server->slider_joint_set_param(slider, PS::SLIDER_JOINT_ANGULAR_LIMIT_LOWER, -Math_PI / 4);
	server->slider_joint_set_param(slider, PS::SLIDER_JOINT_ANGULAR_LIMIT_UPPER, Math_PI / 4);
	for (const int side : { -1, 1 }) {
		for (int i = 0; i < 120; ++i) {
			// Added anew before each step; two seconds of it turn the cart against the limit on
			// that side and hold it there.
			server->body_add_torque(cart, Vector3(0, side, 0));
			step(1.0 / 60);
		}
		// A turn by an angle about y takes the x axis to z = -sin(angle), so 45 degrees to the
		// positive side gives -0.707.
		EXPECT_NEAR(get_transform(cart).basis.get_axis(0).z, -side * Math_SQRT12, 0.1);
	}
}

// Whatever leaves a limit faster than the joint would push it is braked. Games have tuned their doors and lifts to how far that lets them
// bounce.
TEST_F(JointTest, sliders_brake_what_comes_back) {
	server->area_set_param(space, PS::AREA_PARAM_GRAVITY, 0);
	const RID cart = make_body(Vector3(1.5, 0, 0));
	// Without gravity and damping, the joint alone changes the speed.
	server->body_set_param(cart, PS::BODY_PARAM_LINEAR_DAMP, 0);
	// The rail's body stands 9 to the side, out of the cart's way, and its frame leads back to the
	// origin. The cart at 1.5 is thus 0.5 past the upper limit of 1.
	const RID slider = server->joint_create_slider(make_body(Vector3(0, 9, 0), PS::BODY_MODE_STATIC), at(0, -9, 0), cart, Transform());
	server->slider_joint_set_param(slider, PS::SLIDER_JOINT_LINEAR_LIMIT_LOWER, -1);
	server->slider_joint_set_param(slider, PS::SLIDER_JOINT_LINEAR_LIMIT_UPPER, 1);
	server->body_set_state(cart, PS::BODY_STATE_LINEAR_VELOCITY, Vector3(-60, 0, 0));
	step(1.0 / 60);
	// Being 0.5 too far asks for a speed of 0.5 * 60 = 30 to get back within a step, and a factor
	// of 0.7 leaves 21. The cart comes back with 60 and has to be slowed to that.
	EXPECT_NEAR(Vector3(server->body_get_state(cart, PS::BODY_STATE_LINEAR_VELOCITY)).x, -0.7 * 0.5 * 60, 0.5);
}

// Joints with little or no damping must not feed energy into the pair until it spins up or flies
// apart.
TEST_F(JointTest, sliders_hold_what_they_hardly_damp) {
	server->area_set_param(space, PS::AREA_PARAM_GRAVITY, 0);
	for (const real_t damping : { 0., 0.25 }) {
		const RID a = make_body(Vector3()), b = make_body(Vector3(1.5, 0, 0));
		// A crooked frame, so that the slide axis lies along none of the axes of the bodies.
		const Basis turned(Vector3(1, 2, 3).normalized(), real_t(0.7));
		// Both frames meet at x = 0.6, since 1.5 - 0.9 = 0.6. The arms to the two centres differ
		// in length.
		const RID slider = server->joint_create_slider(a, Transform(turned, Vector3(0.6, 0, 0)), b, Transform(turned, Vector3(-0.9, 0, 0)));
		server->slider_joint_set_param(slider, PS::SLIDER_JOINT_LINEAR_ORTHOGONAL_DAMPING, damping);
		server->slider_joint_set_param(slider, PS::SLIDER_JOINT_ANGULAR_LIMIT_DAMPING, damping);
		server->body_apply_impulse(a, Vector3(0.3, 0.1, 0), Vector3(0, 1, 1));
		step(4);
		// Loose bounds: how the pair moves isn't laid down, just that four seconds later it is
		// slow and still together.
		EXPECT_LT(get_spin(a).length(), 2) << damping;
		EXPECT_LT(get_transform(a).origin.distance_to(get_transform(b).origin), 5) << damping;
		// The next pair starts in the same place, so this one has to be gone first.
		server->free(a);
		server->free(b);
	}
}

TEST_F(JointTest, cones_limit_swing_and_twist) {
	// A lamp that hangs from its cable, pushed to the side and turned.
	const Transform down(Basis(Vector3(0, 0, 1), -Math_PI / 2), Vector3(0, 10, 0));
	const RID lamp = make_body(Vector3(0, 8, 0));
	// The lamp's frame is 2 above its centre and meets the world's at (0, 10, 0). Its x axis
	// points down the cable, and the lamp twists about that.
	const RID joint = server->joint_create_cone_twist(lamp, Transform(down.basis, Vector3(0, 2, 0)), RID(), down);
	EXPECT_EQ(server->joint_get_type(joint), PS::JOINT_CONE_TWIST);
	// Pushes sideways for five seconds and returns the arm from the pivot to the lamp. With 30 to
	// the side against 10 of gravity, a free lamp would settle at atan(3) = 1.25 from the
	// vertical, beyond each of the three spans tried first.
	const auto push = [&] {
		for (int i = 0; i < 300; ++i) {
			server->body_add_central_force(lamp, Vector3(30, 0, 0));
			step(1.0 / 60);
		}
		return get_transform(lamp).origin - Vector3(0, 10, 0);
	};
	// The spans shrink, so the later ones also have to pull the lamp back from where the one
	// before let it go.
	for (const real_t span : { Math_PI / 4, Math_PI / 8, Math_PI / 32 }) {
		server->cone_twist_joint_set_param(joint, PS::CONE_TWIST_JOINT_SWING_SPAN, span);
		const Vector3 arm = push();
		EXPECT_NEAR(arm.length(), 2, 0.05);
		// The angle from hanging straight down, which is 0 for an arm of (0, -2, 0).
		EXPECT_NEAR(std::atan2(arm.x, -arm.y), span, 0.12);
	}
	server->cone_twist_joint_set_param(joint, PS::CONE_TWIST_JOINT_SWING_SPAN, Math_PI);
	const Vector3 arm = push();
	// With the span opened, the same force has to carry the lamp past 1.0, so it was the limit
	// that held it before.
	EXPECT_GT(std::atan2(arm.x, -arm.y), 1.0);

	server->cone_twist_joint_set_param(joint, PS::CONE_TWIST_JOINT_TWIST_SPAN, Math_PI / 4);
	// Hung straight again and stopped, so that the swing of the last push doesn't mix with the
	// twist.
	server->body_set_state(lamp, PS::BODY_STATE_TRANSFORM, at(0, 8, 0));
	server->body_set_state(lamp, PS::BODY_STATE_LINEAR_VELOCITY, Vector3());
	for (int i = 0; i < 300; ++i) {
		server->body_add_torque(lamp, Vector3(0, 1, 0));
		step(1.0 / 60);
	}
	// Turned by 45 degrees about the cable, the lamp's x axis has a z of sin(45°), with a sign
	// that depends on the direction.
	EXPECT_NEAR(std::abs(get_transform(lamp).basis.get_axis(0).z), Math_SQRT12, 0.15);
}

TEST_F(JointTest, six_degrees_of_freedom) {
	const RID body = make_body(Vector3(1, 0, 0));
	const RID joint = server->joint_create_generic_6dof(body, at(-1, 0, 0), RID(), Transform());
	EXPECT_EQ(server->joint_get_type(joint), PS::JOINT_6DOF);
	// Places are locked at first, turns are free.
	step(0.4);
	// The frame's origin is locked to the pivot while the body swings about it like a pendulum of
	// length 1.
	EXPECT_NEAR(get_transform(body).origin.length(), 1, 0.05);
	EXPECT_LT(get_transform(body).origin.y, -0.3);

	// All locked.
	for (const Vector3::Axis axis : { Vector3::AXIS_X, Vector3::AXIS_Y, Vector3::AXIS_Z }) {
		// Equal limits lock an axis. The body has already swung down by now, so the lock also has
		// to lift it back to where it started.
		server->generic_6dof_joint_set_param(joint, axis, PS::G6DOF_JOINT_ANGULAR_LOWER_LIMIT, 0);
		server->generic_6dof_joint_set_param(joint, axis, PS::G6DOF_JOINT_ANGULAR_UPPER_LIMIT, 0);
		server->generic_6dof_joint_set_flag(joint, axis, PS::G6DOF_JOINT_FLAG_ENABLE_ANGULAR_LIMIT, true);
	}
	step(5);
	EXPECT_LT(get_transform(body).origin.distance_to(Vector3(1, 0, 0)), 0.1);

	// A motor about y, whose lower limit above the upper one means none.
	server->generic_6dof_joint_set_param(joint, Vector3::AXIS_Y, PS::G6DOF_JOINT_ANGULAR_LOWER_LIMIT, 1);
	server->generic_6dof_joint_set_flag(joint, Vector3::AXIS_Y, PS::G6DOF_JOINT_FLAG_ENABLE_MOTOR, true);
	server->generic_6dof_joint_set_param(joint, Vector3::AXIS_Y, PS::G6DOF_JOINT_ANGULAR_MOTOR_TARGET_VELOCITY, 0.5);
	server->generic_6dof_joint_set_param(joint, Vector3::AXIS_Y, PS::G6DOF_JOINT_ANGULAR_MOTOR_FORCE_LIMIT, 100);
	step(0.5);
	// The speed has to match the target; its sign is left open.
	EXPECT_NEAR(std::abs(get_spin(body).y), 0.5, 0.05);
	server->generic_6dof_joint_set_flag(joint, Vector3::AXIS_Y, PS::G6DOF_JOINT_FLAG_ENABLE_MOTOR, false);
	// Both limits are 0 again, and the next four seconds bring the body back to its first angle.
	server->generic_6dof_joint_set_param(joint, Vector3::AXIS_Y, PS::G6DOF_JOINT_ANGULAR_LOWER_LIMIT, 0);
	step(4);

	// A range to turn in, which lets go at its ends.
	server->generic_6dof_joint_set_param(joint, Vector3::AXIS_Y, PS::G6DOF_JOINT_ANGULAR_LOWER_LIMIT, -0.5);
	server->generic_6dof_joint_set_param(joint, Vector3::AXIS_Y, PS::G6DOF_JOINT_ANGULAR_UPPER_LIMIT, 0.25);
	// The same push is used twice, with the opposite one in between, so the body has to come off
	// both ends of the range.
	for (const auto &[force, angle] : { std::pair(-4, 0.25), std::pair(4, -0.5), std::pair(-4, 0.25) }) {
		for (int i = 0; i < 180; ++i) {
			server->body_add_central_force(body, Vector3(0, 0, force));
			step(1.0 / 60);
		}
		const Vector3 place = get_transform(body).origin;
		// A turn by an angle about y takes (1, 0, 0) to z = -sin(angle), hence the minus.
		EXPECT_NEAR(std::atan2(-place.z, place.x), angle, 0.05);
	}

	// A range in y, measured from the body's frame, then no limit at all.
	server->generic_6dof_joint_set_param(joint, Vector3::AXIS_Y, PS::G6DOF_JOINT_LINEAR_UPPER_LIMIT, 2);
	step(4);
	// The limit is +2 and yet the body hangs at -2: seen from its frame, the pivot in the world
	// may rise by 2.
	EXPECT_NEAR(get_transform(body).origin.y, -2, 0.1);
	server->generic_6dof_joint_set_flag(joint, Vector3::AXIS_Y, PS::G6DOF_JOINT_FLAG_ENABLE_LINEAR_LIMIT, false);
	step(2);
	EXPECT_LT(get_transform(body).origin.y, -10);
	// Letting y go must leave x locked.
	EXPECT_NEAR(get_transform(body).origin.x, 1, 0.05);
}

// Who is pushed past a limit at half a turn would be measured on the other side, far beyond the other limit.
TEST_F(JointTest, limits_at_half_a_turn_hold) {
	server->area_set_param(space, PS::AREA_PARAM_GRAVITY, 0);
	// One lid for each kind of joint, centred on it. All three turn about the world's z and may go
	// from 0 to half a turn.
	const RID lids[] = { make_body(Vector3()), make_body(Vector3(10, 0, 0)), make_body(Vector3(20, 0, 0)) };
	const RID hinge = server->joint_create_hinge(lids[0], Transform(), RID(), Transform());
	server->hinge_joint_set_param(hinge, PS::HINGE_JOINT_LIMIT_LOWER, 0);
	server->hinge_joint_set_param(hinge, PS::HINGE_JOINT_LIMIT_UPPER, Math_PI);
	server->hinge_joint_set_flag(hinge, PS::HINGE_JOINT_FLAG_USE_LIMIT, true);
	// A slider turns about its x axis, and this frame lays that along the world's z.
	const Transform frame(Basis(Vector3(0, 1, 0), -Math_PI / 2), Vector3());
	const RID slider = server->joint_create_slider(lids[1], frame, RID(), Transform(frame.basis, Vector3(10, 0, 0)));
	server->slider_joint_set_param(slider, PS::SLIDER_JOINT_ANGULAR_LIMIT_LOWER, 0);
	server->slider_joint_set_param(slider, PS::SLIDER_JOINT_ANGULAR_LIMIT_UPPER, Math_PI);
	const RID axle = server->joint_create_generic_6dof(lids[2], Transform(), RID(), at(20, 0, 0));
	server->generic_6dof_joint_set_param(axle, Vector3::AXIS_Z, PS::G6DOF_JOINT_ANGULAR_LOWER_LIMIT, 0);
	server->generic_6dof_joint_set_param(axle, Vector3::AXIS_Z, PS::G6DOF_JOINT_ANGULAR_UPPER_LIMIT, Math_PI);
	server->generic_6dof_joint_set_flag(axle, Vector3::AXIS_Z, PS::G6DOF_JOINT_FLAG_ENABLE_ANGULAR_LIMIT, true);
	real_t angles[3] = {}, least[3] = {}, most[3] = {};
	for (int i = 0; i < 360; ++i) {
		for (int j = 0; j < 3; ++j) {
			// Three seconds one way, then three the other with twice the torque, so that each lid
			// is driven against both ends.
			server->body_add_torque(lids[j], Vector3(0, 0, i < 180 ? 0.7 : -1.4));
			// The spin is added up step by step, because a transform can't tell a little over half
			// a turn from a little under it on the other side.
			angles[j] += get_spin(lids[j]).z / 60;
			least[j] = MIN(least[j], angles[j]);
			most[j] = MAX(most[j], angles[j]);
		}
		step(1.0 / 60);
	}
	for (int j = 0; j < 3; ++j) {
		// The way covered from end to end has to be half a turn. A lid that sticks covers less,
		// one that slips through a limit covers more.
		EXPECT_NEAR(most[j] - least[j], Math_PI, 0.3) << j;
	}
}

TEST_F(JointTest, parameters_belong_to_their_kind) {
	const RID body = make_body(Vector3());
	const RID pin = server->joint_create_pin(body, Vector3(1, 2, 3), RID(), Vector3(4, 5, 6));
	const RID hinge = server->joint_create_hinge(body, Transform(), RID(), Transform());
	const RID slider = server->joint_create_slider(body, Transform(), RID(), Transform());
	const RID cone = server->joint_create_cone_twist(body, Transform(), RID(), Transform());
	const RID generic = server->joint_create_generic_6dof(body, Transform(), RID(), Transform());

	// Wraps the getter and setter of one kind of joint, so that the loops below can treat the five
	// kinds alike by plain index.
	struct Kind {
		const char *name;
		std::function<real_t(int)> get;
		std::function<void(int, real_t)> set;
		// Followed by one that doesn't exist.
		std::vector<real_t> defaults;
	};
	const real_t pi = Math_PI;
	const Kind kinds[] = {
		{ "pin", [&](int i) { return server->pin_joint_get_param(pin, PS::PinJointParam(i)); },
				[&](int i, real_t v) { server->pin_joint_set_param(pin, PS::PinJointParam(i), v); }, { 0.3, 1, 0 } },
		{ "hinge", [&](int i) { return server->hinge_joint_get_param(hinge, PS::HingeJointParam(i)); },
				[&](int i, real_t v) { server->hinge_joint_set_param(hinge, PS::HingeJointParam(i), v); },
				{ 0.3, -pi, pi, 0.3, 0.9, 1, 1, 1 } },
		{ "slider", [&](int i) { return server->slider_joint_get_param(slider, PS::SliderJointParam(i)); },
				[&](int i, real_t v) { server->slider_joint_set_param(slider, PS::SliderJointParam(i), v); },
				{ -1, 1, 1, 0.7, 1, 1, 0.7, 0, 1, 0.7, 1, 0, 0, 1, 0.7, 1, 1, 0.7, 0, 1, 0.7, 1 } },
		{ "cone", [&](int i) { return server->cone_twist_joint_get_param(cone, PS::ConeTwistJointParam(i)); },
				[&](int i, real_t v) { server->cone_twist_joint_set_param(cone, PS::ConeTwistJointParam(i), v); },
				{ pi / 4, pi * 2, 0.3, 0.8, 1 } },
		{ "6dof", [&](int i) { return server->generic_6dof_joint_get_param(generic, Vector3::AXIS_Z, PS::G6DOFJointAxisParam(i)); },
				[&](int i, real_t v) { server->generic_6dof_joint_set_param(generic, Vector3::AXIS_Z, PS::G6DOFJointAxisParam(i), v); },
				{ 0, 0, 0.7, 0.5, 1, 0, 0, 0, 0, 0, -1e30, 1e30, 0.5, 1, 0, 300, 0.5, 0, 0.1 } },
	};
	for (const Kind &kind : kinds) {
		const int count = int(kind.defaults.size());
		// The defaults are read before anything is written.
		for (int i = 0; i < count; ++i) {
			EXPECT_EQ(kind.get(i), kind.defaults[i]) << kind.name << i;
		}
		// Goes one below and one above the indices that exist. Each index gets its own value, so
		// one that lands in the wrong place shows.
		for (int i = -1; i <= count; ++i) {
			kind.set(i, i + 10);
		}
		for (int i = -1; i <= count; ++i) {
			// For the pin, index 2 reads 12 and index 3 reads 0. The list of 19 belongs to the
			// joint with six degrees of freedom, where 5 to 9 take no value and read 0 whatever
			// was set.
			const bool exists = i >= 0 && i < count && !(count == 19 && i >= 5 && i <= 9);
			EXPECT_EQ(kind.get(i), exists ? i + 10 : 0) << kind.name << i;
		}
	}
	// The loop wrote to the z axis; x must still have its default.
	EXPECT_EQ(server->generic_6dof_joint_get_param(generic, Vector3::AXIS_X, PS::G6DOF_JOINT_LINEAR_DAMPING), 1);
	for (int i = 0; i < 7; ++i) {
		server->generic_6dof_joint_set_flag(generic, Vector3::AXIS_X, PS::G6DOFJointAxisFlag(i), true);
		server->hinge_joint_set_flag(hinge, PS::HingeJointFlag(i), true);
		// Setting all seven leaves 0, 1 and 4 on, and the others keep reading false. On y, which
		// wasn't touched, flag 0 alone is on from the start.
		EXPECT_EQ(server->generic_6dof_joint_get_flag(generic, Vector3::AXIS_X, PS::G6DOFJointAxisFlag(i)), i < 2 || i == 4) << i;
		EXPECT_EQ(server->generic_6dof_joint_get_flag(generic, Vector3::AXIS_Y, PS::G6DOFJointAxisFlag(i)), i == 0) << i;
		EXPECT_EQ(server->hinge_joint_get_flag(hinge, PS::HingeJointFlag(i)), i < 2) << i;
	}
	server->pin_joint_set_local_a(pin, Vector3(7, 8, 9));
	EXPECT_EQ(server->pin_joint_get_local_a(pin), Vector3(7, 8, 9));
	// The two anchors are separate: setting the first leaves the second as it was created.
	EXPECT_EQ(server->pin_joint_get_local_b(pin), Vector3(4, 5, 6));

	Reports reports;
	const Silence silence;
	// A valid joint of another kind is refused with a report. Getters return 0 in that case.
	server->hinge_joint_set_param(pin, PS::HINGE_JOINT_BIAS, 1);
	EXPECT_EQ(reports.take(), "PhysicsServerSW::hinge_joint_set_param: Condition \"joint->get_type() != JOINT_HINGE\" is true.");
	EXPECT_EQ(server->slider_joint_get_param(cone, PS::SLIDER_JOINT_LINEAR_LIMIT_SOFTNESS), 0);
	EXPECT_EQ(reports.take(),
			"PhysicsServerSW::slider_joint_get_param: Condition \"joint->get_type() != JOINT_SLIDER\" is true. Returned: 0");
	EXPECT_EQ(server->generic_6dof_joint_get_param(generic, Vector3::Axis(3), PS::G6DOF_JOINT_LINEAR_DAMPING), 0);
	EXPECT_EQ(reports.take(), "Generic6DOFJointSW::get_param: Index p_axis = 3 is out of bounds (3 = 3).");
	// For an RID that is no joint the answer is true.
	EXPECT_TRUE(server->joint_is_disabled_collisions_between_bodies(body));
}

TEST_F(JointTest, who_can_be_joined) {
	const RID a = make_body(Vector3());
	const RID b = make_body(Vector3(2, 0, 0));
	// It exists but is never put into a space.
	const RID outside = server->body_create(PS::BODY_MODE_RIGID);
	Reports reports;
	const Silence silence;
	// An empty RID is refused as the first body, though as the second it would mean the world. The
	// RID of a space is valid and still no body.
	const struct {
		RID a;
		RID b;
		const char *report;
	} failures[] = {
		{ RID(), b, "Condition \"!body_A\" is true." },
		{ outside, RID(), "Condition \"!body_A->get_space()\" is true." },
		{ a, space, "Condition \"!body_B\" is true." },
		{ a, a, "Condition \"body_A == body_B\" is true." },
	};
	for (const auto &failure : failures) {
		EXPECT_TRUE(server->joint_create_hinge(failure.a, Transform(), failure.b, Transform()).is_null());
		EXPECT_TRUE(reports.has(failure.report)) << reports.take();
		// Emptied each time, so that a report can't count for the next case.
		reports.take();
	}

	const RID joint = server->joint_create_pin(a, Vector3(), b, Vector3());
	EXPECT_EQ(server->joint_get_solver_priority(joint), 1);
	EXPECT_TRUE(server->joint_is_disabled_collisions_between_bodies(joint));
	// Adds up the lists of both bodies, so one excluded pair counts as 2: a names b and b names a.
	const auto count_exceptions = [&] {
		List<RID> exceptions;
		server->body_get_collision_exceptions(a, &exceptions);
		server->body_get_collision_exceptions(b, &exceptions);
		return exceptions.size();
	};
	EXPECT_EQ(count_exceptions(), 0);
	server->joint_disable_collisions_between_bodies(joint, true);
	EXPECT_EQ(count_exceptions(), 2);
	server->joint_disable_collisions_between_bodies(joint, false);
	EXPECT_EQ(count_exceptions(), 0);
	server->body_add_collision_exception(a, outside);
	server->free(outside);
	// The freed body has to vanish from the list of a, which would otherwise keep a dead RID.
	EXPECT_EQ(count_exceptions(), 0);
}

// Whatever a joint hangs between, the bodies are still there afterwards.
TEST_F(JointTest, joints_without_anything_to_move) {
	const RID lift = make_body(Vector3(), PS::BODY_MODE_KINEMATIC);
	const RID wall = make_body(Vector3(3, 0, 0), PS::BODY_MODE_STATIC);
	const RID character = make_body(Vector3(0, 9, 0), PS::BODY_MODE_CHARACTER);
	// The one rigid body here. It is freed below with five joints still on it.
	const RID gone = make_body(Vector3(0, 20, 0));
	Vector<RID> joints;
	for (const RID &body : { wall, character, gone }) {
		joints.push_back(server->joint_create_pin(lift, Vector3(), body, Vector3()));
		joints.push_back(server->joint_create_hinge(lift, Transform(), body, Transform()));
		joints.push_back(server->joint_create_slider(lift, Transform(), body, Transform()));
		joints.push_back(server->joint_create_cone_twist(lift, Transform(), body, Transform()));
		joints.push_back(server->joint_create_generic_6dof(lift, Transform(), body, Transform()));
	}
	// The sixth joint is the pin between the lift and the character. The two may overlap from now
	// on, which the joints need to draw their centres together.
	server->joint_disable_collisions_between_bodies(joints[5], true);
	server->free(gone);
	Reports reports;
	for (int i = 0; i < 60; ++i) {
		server->body_set_state(lift, PS::BODY_STATE_TRANSFORM, at(0, i * 0.01, 0));
		server->step(1.0 / 60);
		// A step without length must neither report anything nor disturb the next one.
		server->step(0);
	}
	EXPECT_TRUE(reports.empty()) << reports.take();
	EXPECT_NEAR(get_transform(lift).origin.y, 0.59, 0.001);
	EXPECT_EQ(get_transform(wall).origin, Vector3(3, 0, 0));
	// The character alone can give way, so the joints pull it over the 9 units to the lift.
	EXPECT_LT(get_transform(character).origin.distance_to(get_transform(lift).origin), 0.2);
	// A third of these have lost a body already and have to be freed like the rest.
	for (const RID &joint : joints) {
		server->free(joint);
	}
}
