#include "core/input/input_default.h"
#include "modules/mobile_vr/mobile_vr_interface.h"
#include "servers/arvr/arvr_server.h"
#include "tests/scene_view.h"

namespace {

// A phone that is turned as the test says.
struct Phone : InputDefault {
	// From the phone to the room.
	Basis pose;
	// Radians a second, around the phone's own axes.
	Vector3 turning;
	bool has_compass = true;

	Vector3 get_gravity() const override { return pose.xform_inv(Vector3(0, -9.8, 0)); }
	Vector3 get_magnetometer() const override { return has_compass ? pose.xform_inv(Vector3(0, -30, -20)) : Vector3(); }
	Vector3 get_gyroscope() const override { return turning; }
};

struct MobileVR : SceneView {
	Phone phone;
	ARVRServer arvr_server;
	const Ref<MobileVRInterface> interface { memnew(MobileVRInterface) };

	MobileVR() {
		HeadlessOS::get()->fake_ticks = 1000000;
		HeadlessOS::get()->window_size = Size2(128, 64);
	}
	~MobileVR() override {
		HeadlessOS::get()->fake_ticks = 0;
		HeadlessOS::get()->window_size = Size2();
	}
	// Degrees between what the interface says and how the phone is held.
	real_t step(int p_count) {
		for (int i = 0; i < p_count; ++i) {
			HeadlessOS::get()->fake_ticks += 10000;
			if (phone.turning != Vector3()) {
				phone.pose = phone.pose * Basis(phone.turning.normalized(), phone.turning.length() * 0.01);
			}
			arvr_server.process_interfaces();
		}
		const Basis error = phone.pose.inverse() * arvr_server.get_hmd_transform().basis;
		return Math::rad2deg(Math::acos(CLAMP((error[0][0] + error[1][1] + error[2][2] - 1) / 2, real_t(-1), real_t(1))));
	}
};

} // namespace

TEST_F(MobileVR, FollowsThePhone) {
	arvr_server.add_interface(interface);
	EXPECT_EQ(interface->get_tracking_status(), ARVRInterface::ARVR_UNKNOWN_TRACKING);
	const Transform place(Basis(), Vector3(1, 2, 3));
	EXPECT_EQ(interface->get_transform_for_eye(ARVRInterface::EYE_LEFT, place), place);
	EXPECT_TRUE(interface->initialize());
	EXPECT_TRUE(interface->is_primary());

	// Gravity and compass lead there by and by.
	phone.pose = Basis(Vector3(0, 1, 0), 1) * Basis(Vector3(1, 0, 0), 0.5);
	EXPECT_GT(step(1), 30);
	EXPECT_LT(step(100), 0.2);
	EXPECT_EQ(interface->get_tracking_status(), ARVRInterface::ARVR_NORMAL_TRACKING);
	// The gyroscope tells each turn at once. Of those around the vertical only it knows from then on.
	phone.has_compass = false;
	for (const Vector3 &turning : { Vector3(1, 0, 0), Vector3(0, -2, 0), Vector3(0.5, 1, 1), Vector3() }) {
		phone.turning = turning;
		EXPECT_LT(step(50), 1);
	}
	// Held another way after a long pause: upright again, not beyond.
	phone.pose = phone.pose * Basis(Vector3(1, 0, 0), 0.5);
	HeadlessOS::get()->fake_ticks += 3000000;
	step(1);
	EXPECT_LT((arvr_server.get_hmd_transform().basis.xform(phone.get_gravity().normalized()) - Vector3(0, -1, 0)).length(), 0.01);

	interface->uninitialize();
	EXPECT_TRUE(arvr_server.get_primary_interface().is_null());
}

TEST_F(MobileVR, LooksThroughTwoLenses) {
	interface->initialize();
	const std::pair<ARVRInterface::Eyes, real_t> EYES[] = { { ARVRInterface::EYE_MONO, 0 }, { ARVRInterface::EYE_LEFT, -0.06 },
		{ ARVRInterface::EYE_RIGHT, 0.06 } };
	arvr_server.set_world_scale(2);
	for (const auto &[eye, x] : EYES) {
		EXPECT_TRUE(interface->get_transform_for_eye(eye, Transform()).is_equal_approx(Transform(Basis(), Vector3(x, 3.7, 0)))) << eye;
	}
	EXPECT_EQ(interface->get_render_targetsize(), Size2(96, 96));

	// Both eyes' pictures lie in the window, each in its half.
	arvr_server.set_world_origin_transform(Transform(Basis(), Vector3(0, -3.7, 5)));
	add_cube(make_material("render_mode unshaded; void fragment() { ALBEDO = vec3(UV, 0.0); }"));
	server.environment_set_bg_color(environment, Color(0, 0, 1));
	server.viewport_set_use_arvr(viewport, true);
	server.viewport_attach_to_screen(viewport, Rect2(0, 0, 128, 64));
	draw();
	picture = Ref<Image>(memnew(Image));
	PoolVector<uint8_t> pixels;
	pixels.resize(128 * 64 * 3);
	gl::BindFramebuffer(GL_READ_FRAMEBUFFER, 0);
	gl::ReadPixels(0, 0, 128, 64, GL_RGB, GL_UNSIGNED_BYTE, pixels.write().ptr());
	picture->create(128, 64, false, Image::FORMAT_RGB8, pixels);
	picture->flip_y();
	picture->lock();
	for (const int x : { 37, 90 }) {
		EXPECT_EQ(get_color(x, 32).b, 0) << x;
	}
	for (const int x : { 20, 64, 107 }) {
		expect_color(x, 32, Color(0, 0, 1));
		expect_color(x, 62, x == 64 ? Color(0, 0, 0) : Color(0, 0, 1));
	}
	expect_color(2, 2, Color(0, 0, 0));
}
