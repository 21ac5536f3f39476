/*
 * Renders views into a target as a headset would and checks three results: the picture in the
 * memory shared with the companion, the change from linear to sRGB, and the picture of each eye.
 * The fixture maps the companion's block a second time, so tests can write its header and read its
 * pixels directly. For the headset's camera the order matters: the framebuffer is created, the
 * target is switched to it, the camera state is set, the view is drawn and the target is switched
 * back.
 */
#include "servers/visual/companion_memory.h"
#include "servers/visual/scene/visual_server_scene.h"
#include "servers/visual/visual_server_globals.h"
#include "tests/companion_block.h"
#include "tests/scene_view.h"
#include "tests/servers/arvr/headset.h"

// What the viewport does for a headset whose view is also shown by the companion viewer.
class GLES3SceneXR : public SceneView {
protected:
	const RID red = make_material("render_mode unshaded; void fragment() { ALBEDO = vec3(1.0, 0.0, 0.0); }");
	const RID green = make_material("render_mode unshaded; void fragment() { ALBEDO = vec3(0.0, 1.0, 0.0); }");
	const CompanionBlock companion{ sizeof(TanoruSharedBlock) };
	TanoruSharedBlock *block = nullptr;
	const RID target = VSG::storage->render_target_create();

	// What the camera sees.
	void draw_view(const Size2 &p_size) { VSG::scene->render_camera(camera, scenario, p_size, RID()); }
	// GL keeps the bottom row first, so the picture is turned over to count from the top. It stays
	// locked for expect_color.
	void read_picture() {
		picture = server.texture_get_data(VSG::storage->render_target_get_texture(target), 0);
		picture->flip_y();
		picture->lock();
	}

	GLES3SceneXR() {
		VSG::storage->render_target_set_size(target, SIZE, SIZE);
		void *memory = mmap(nullptr, sizeof(TanoruSharedBlock), PROT_READ | PROT_WRITE, MAP_SHARED, companion.get_file(), 0);
		// A failed mapping becomes null, which the test that uses the block checks before anything
		// else.
		block = memory == MAP_FAILED ? nullptr : static_cast<TanoruSharedBlock *>(memory);
	}
	~GLES3SceneXR() override {
		VSG::storage->free(target);
		munmap(block, sizeof(TanoruSharedBlock));
	}
};

TEST_F(GLES3SceneXR, shows_the_companion_what_is_behind_its_door) {
	ASSERT_TRUE(block);
	// The door is between the cube and the wall, the window in the left half of the picture.
	add_cube(red);
	add(server.get_test_cube(), Transform(Basis().scaled(Vector3(20, 20, 0.1)), Vector3(0, 0, -4)), green);
	draw();
	const float corners[4][2] = { { -1, 1 }, { -1, -1 }, { 0, -1 }, { 0, 1 } };
	memcpy(block->header.window_corners, corners, sizeof(corners));
	block->header.state = 3;
	EXPECT_TRUE(TanoruSharedMemory::get_singleton()->update_header());

	RasterizerScene *renderer = VSG::scene_render;
	const Size2 size(32, 16);
	CameraMatrix projection;
	projection.set_perspective(60, 1, 0.1, 100);
	VSG::rasterizer->set_current_render_target(target);
	// Gives the target a picture of its own size first. The checks at the end find it unchanged by
	// the headset's smaller one.
	draw_view(Size2(SIZE, SIZE));
	VSG::storage->hvk_create_xr_fbo(target, size);
	renderer->before_draw_xr_camera(target, size);
	renderer->set_camera_state(projection, Transform(Basis(), Vector3(0, 0, 5)), Transform(Basis(), Vector3(0, 0, -2)), Vector3());
	draw_view(size);
	renderer->after_draw_xr_camera(target, size);
	VSG::rasterizer->set_current_render_target(RID());

	// The state was set to 3 above; drawing the headset's view has to move it on to 2.
	EXPECT_EQ(block->header.state, 2);
	const auto expect_pixel = [this](int p_x, int p_y, const std::vector<int> &p_bgr) {
		// Rows have 32 pixels of 4 bytes, so (17, 8) starts at (8 * 32 + 17) * 4 = 1092. Blue
		// comes first, and the fourth byte is not compared.
		const uint8_t *pixel = block->capture_pixels + (p_y * 32 + p_x) * 4;
		EXPECT_EQ(std::vector<int>(pixel, pixel + 3), p_bgr) << p_x << ", " << p_y;
	};
	expect_pixel(17, 8, { 0, 0, 255 });
	expect_pixel(2, 8, { 0, 255, 0 });
	expect_pixel(29, 8, { 0, 0, 0 });

	// The target has its own picture again.
	read_picture();
	EXPECT_EQ(picture->get_width(), SIZE);
	expect_color(32, 32, Color(1, 0, 0));
	expect_color(60, 32, Color(0, 1, 0));
}

TEST_F(GLES3SceneXR, turns_linear_pictures_into_srgb) {
	add_cube(make_material("render_mode unshaded; void fragment() { ALBEDO = vec3(0.5, 0.0, 0.0); }"));
	draw();
	VSG::storage->render_target_set_flag(target, RasterizerStorage::RENDER_TARGET_KEEP_3D_LINEAR, true);
	for (const float red : { 0.5f, 0.735f }) {
		VSG::rasterizer->set_current_render_target(target);
		draw_view(Size2(SIZE, SIZE));
		// The first round shows that the target keeps the linear 0.5. The second converts while
		// the target is still current: 1.055 * 0.5^(1 / 2.4) - 0.055 is about 0.735.
		if (red != 0.5f) {
			VSG::scene_render->draw_linear_to_srgb();
		}
		VSG::rasterizer->set_current_render_target(RID());
		read_picture();
		expect_color(32, 32, Color(red, 0, 0));
	}
}

TEST_F(GLES3SceneXR, shows_each_eye_what_is_in_front_of_it) {
	ARVRServer arvr_server;
	arvr_server.set_world_origin_transform(Transform(Basis(), Vector3(0, 0, 5)));
	const Ref<Headset> headset(memnew(Headset));
	arvr_server.set_primary_interface(headset);
	std::map<int, Ref<Image>> pictures;
	// Fetches each eye's picture as it is committed, under the eye's number. Two eyes come as 1
	// and 2, a single view as 0.
	headset->on_commit = [&](int p_eye, const RID &p_target) {
		pictures[p_eye] = server.texture_get_data(VSG::storage->render_target_get_texture(p_target), 0);
	};
	const Basis small = Basis().scaled(Vector3(0.5, 0.5, 0.5));
	// The cubes stand to the left and right of the middle, so the centre of each picture shows
	// which side its eye was drawn from.
	add(server.get_test_cube(), Transform(small, Vector3(-1, 0, 0)), red);
	add(server.get_test_cube(), Transform(small, Vector3(1, 0, 0)), green);
	server.viewport_set_use_arvr(viewport, true);
	draw();
	ASSERT_EQ(pictures.size(), 2u);
	for (const auto &[eye, color] : { std::pair(1, Color(1, 0, 0)), std::pair(2, Color(0, 1, 0)) }) {
		picture = pictures[eye];
		picture->lock();
		expect_color(32, 32, color);
		picture->unlock();
	}
	headset->stereo = false;
	draw();
	EXPECT_EQ(pictures.count(0), 1u);
}
