// Screens that show each eye a picture: what is seen of the scene, and in which order the pictures are drawn.
#include "modules/hvk_seewo_stereo/seewo_quad_buffered_stereo.h"
#include "servers/arvr/arvr_server.h"
#include "servers/arvr/stereo_output.h"
#include "servers/visual/hvk_cave_info.h"
#include "tests/headless_os.h"
#include "tests/servers/visual/recording_renderer.h"

namespace {

// Tells which wall each eye sees: the edges of its picture, at a distance of 1.
struct World : VisualServerScene {
	bool has_camera(const RID &) const override { return true; }
	bool has_scenario(const RID &) const override { return true; }
	RID scenario_get_environment(const RID &) const override { return RID(); }
	void render_camera(ARVRInterface *p_interface, int p_eye, const RID &, const RID &, const Size2 &, const RID &) override {
		real_t edges[2];
		const CameraMatrix projection = p_interface->get_projection_for_eye(ARVRInterface::Eyes(p_eye), 1, 1, 10);
		for (const int side : { 0, 1 }) {
			edges[side] = ((side ? 1 : -1) + projection.matrix[2][0]) / projection.matrix[0][0];
		}
		RecordingRenderer::write(std::string(String(Variant(Vector2(edges[0], edges[1]))).utf8().get_data()));
	}
};

struct StereoScreens : RecordedDrawing {
	ARVRServer arvr_server;
	World world;
	VisualServerScene *const previous = std::exchange(VSG::scene, &world);

	StereoScreens() { HeadlessOS::get()->window_size = Size2(40, 30); }
	~StereoScreens() override {
		VSG::scene = previous;
		HeadlessOS::get()->window_size = Size2();
	}
	RID add_stereo_viewport(int p_wall) {
		const RID viewport = add_viewport(RID());
		server.viewport_attach_camera(viewport, viewport);
		server.viewport_set_scenario(viewport, viewport);
		server.viewport_set_use_arvr(viewport, true);
		server.viewport_set_cave_id(viewport, p_wall);
		return viewport;
	}
};

struct MadeUpOutput final : StereoOutput {
	bool is_wanted = false;

	MadeUpOutput() { singleton = this; }
	~MadeUpOutput() { singleton = nullptr; }
	void set_enabled(bool p_enabled) override { is_wanted = p_enabled; }
	bool is_active() override { return is_wanted; }
	uint32_t get_framebuffer(ARVRInterface::Eyes p_eye) const override { return 10 + p_eye; }
	uint32_t get_color_texture(ARVRInterface::Eyes p_eye) const override { return 20 + p_eye; }
	uint32_t get_depth_texture() const override { return 30; }
	void bind_eye_target(ARVRInterface::Eyes p_eye) override { RecordingRenderer::write("bind" + std::to_string(p_eye)); }
	void unbind_eye_targets() override { RecordingRenderer::write("unbind"); }
	void present_stereo_frame() override { RecordingRenderer::write("present"); }
};

} // namespace

// What lies in the plane of the screen is seen at the same place of it by both eyes, wherever the head is.
TEST_F(StereoScreens, AreWindowsIntoTheScene) {
	struct {
		Ref<HVKQuadBufferedStereo> interface;
		real_t left_eye;
	} cases[] = {
		{ Ref<HVKQuadBufferedStereo>(memnew(HVKQuadBufferedStereo)), -0.5 },
		{ Ref<HVKQuadBufferedStereo>(memnew(HVKVoxelSenseQuadBufferedStereo)), 0.5 },
		{ Ref<HVKQuadBufferedStereo>(memnew(HVKSeeWoQuadBufferedStereo)), -0.5 },
	};
	for (auto &[interface, left_eye] : cases) {
		SCOPED_TRACE(String(interface->get_name()).utf8().get_data());
		const Transform origin(Basis(), Vector3(7, 8, 9));
		EXPECT_EQ(interface->get_transform_for_eye(ARVRInterface::EYE_LEFT, origin), Transform());
		EXPECT_TRUE(interface->initialize());
		EXPECT_TRUE(interface->is_primary());
		interface->set_interocular(0.5);
		interface->set_head_position(Vector3(0.25, 1, 2));
		EXPECT_TRUE(interface->initialize());
		interface->set_display_size(Size2(4, 3));
		interface->set_display_center(Vector3(1, 0, 0));
		for (const auto eye : { ARVRInterface::EYE_MONO, ARVRInterface::EYE_LEFT, ARVRInterface::EYE_RIGHT }) {
			const Transform place = interface->get_transform_for_eye(eye, origin);
			EXPECT_EQ(place.origin, Vector3(7.25 + (eye == ARVRInterface::EYE_LEFT ? left_eye : -left_eye), 9, 11));
			const CameraMatrix projection = interface->get_projection_for_eye(eye, 1, 0.1, 100);
			for (const Vector2 &corner : { Vector2(-1, -1), Vector2(1, 1) }) {
				const Vector3 p = place.xform_inv(origin.xform(Vector3(1 + corner.x * 2, corner.y * 1.5, 0)));
				const auto &m = projection.matrix;
				EXPECT_NEAR((m[0][0] * p.x + m[2][0] * p.z) / -p.z, corner.x, 1e-5);
				EXPECT_NEAR((m[1][1] * p.y + m[2][1] * p.z) / -p.z, corner.y, 1e-5);
			}
		}
		interface->uninitialize();
		EXPECT_TRUE(arvr_server.get_primary_interface().is_null());
	}
}

TEST_F(StereoScreens, AreTheWallsOfARoom) {
	const Ref<HVKQuadBufferedStereo> interface(memnew(HVKQuadBufferedStereo));
	interface->initialize();
	interface->set_interocular(0);
	const auto get_edges = [&](int p_wall) {
		interface->set_current_cave_id(p_wall);
		const CameraMatrix projection = interface->get_projection_for_eye(ARVRInterface::EYE_LEFT, 1, 1, 10);
		const auto &m = projection.matrix;
		return Quat((m[2][0] - 1) / m[0][0], (m[2][0] + 1) / m[0][0], (m[2][1] - 1) / m[1][1], (m[2][1] + 1) / m[1][1]);
	};
	// Whoever stands in a wall sees it from 1 away.
	EXPECT_EQ(get_edges(1), Quat(-1, 1, -0.5, 0.5));

	// The one to the left, with the head in front of its right half.
	interface->set_viewport_id(2);
	EXPECT_EQ(interface->get_own_cave_id(), 2);
	interface->set_display_size(Size2(2, 1));
	interface->set_display_center(Vector3(-1, 0, 0));
	interface->set_head_rotation(Vector3(0, 90, 0));
	interface->set_head_position(Vector3(1, 0.5, -0.25));
	EXPECT_TRUE(get_edges(2).is_equal_approx(Quat(-0.625, 0.375, -0.5, 0)));
	EXPECT_TRUE(interface->get_transform_for_eye(ARVRInterface::EYE_LEFT, Transform())
						.basis.is_equal_approx(Basis(Vector3(0, 1, 0), Math_PI / 2)));
	EXPECT_EQ(get_edges(1), Quat(-8, 0, -4, 0)) << "The others are where they were.";
	// The viewer looks along this wall, so one eye is nearer to it.
	interface->set_interocular(0.25);
	EXPECT_TRUE(get_edges(2).is_equal_approx(Quat(-1.25, 0.75, -1, 0) / 1.75));

	// A wall that is chosen gets the size that was set last, but isn't turned.
	server.hvk_get_cave_info(3)->head_rotation = Vector3(5, 6, 7);
	interface->set_viewport_id(3);
	EXPECT_EQ(server.hvk_get_cave_info(3)->display_center, Vector3(-1, 0, 0));
	EXPECT_EQ(server.hvk_get_cave_info(3)->head_rotation, Vector3(5, 6, 7));
}

TEST_F(StereoScreens, GetAPictureForEachEye) {
	const Ref<HVKQuadBufferedStereo> interface(memnew(HVKQuadBufferedStereo));
	interface->initialize();
	interface->set_interocular(0.25);
	server.hvk_get_cave_info(5)->display_size = Size2(6, 1);
	const RID first = add_stereo_viewport(4);
	EXPECT_EQ(draw(), "( clear (-0.75, 1.25) ) left ( clear (-1.25, 0.75) ) right ) end");
	add_stereo_viewport(5);
	server.viewport_set_active(first, false);
	EXPECT_EQ(draw(), "( clear (-2.75, 3.25) ) left ( clear (-3.25, 2.75) ) right ) end");

	Reports reports;
	const Silence silence;
	interface->commit_for_eye(ARVRInterface::EYE_LEFT, RID(), Rect2());
	EXPECT_TRUE(reports.has("Condition \"!p_render_target.is_valid()\" is true."));
}

TEST_F(StereoScreens, MayHaveADriverThatPresentsThem) {
	const Ref<HVKVoxelSenseQuadBufferedStereo> voxelsense(memnew(HVKVoxelSenseQuadBufferedStereo));
	const Ref<HVKSeeWoQuadBufferedStereo> seewo(memnew(HVKSeeWoQuadBufferedStereo));
	const Silence silence;
	voxelsense->set_use_voxelsense_quad_buffer(true);
	EXPECT_EQ(voxelsense->get_external_texture_for_eye(ARVRInterface::EYE_LEFT), 0u);
	add_stereo_viewport(4);
	seewo->initialize();
	seewo->set_interocular(0.25);
	EXPECT_EQ(draw(), "( clear (-0.75, 1.25) ( left ( clear (-1.25, 0.75) ( right ) end");

	MadeUpOutput output;
	seewo->set_use_seewo_quad_buffer(true);
	EXPECT_EQ(seewo->hvk_get_external_fbo_for_eye(ARVRInterface::EYE_RIGHT), 12u);
	EXPECT_EQ(seewo->get_external_texture_for_eye(ARVRInterface::EYE_LEFT), 21u);
	EXPECT_EQ(seewo->get_external_depth_for_eye(ARVRInterface::EYE_LEFT), 30u);
	EXPECT_EQ(draw(), "( bind1 clear (-0.75, 1.25) ( left ( bind2 clear (-1.25, 0.75) ( right unbind present ) end");
	seewo->set_use_seewo_quad_buffer(false);
	EXPECT_EQ(draw(), "( clear (-0.75, 1.25) ( left ( clear (-1.25, 0.75) ( right ) end");
}
