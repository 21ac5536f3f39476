/*
 * Drives the whole renderer on a real OpenGL context without a window. One test compares the
 * pixels of a boot image with blending done on the CPU. The others throw random calls at a visual
 * server, draw now and then, and demand that OpenGL never complains. The context has to exist
 * before the server and outlive it, since taking down the server calls OpenGL as well.
 */
#include "drivers/gles3/rasterizer_gles3.h"
#include "servers/visual/shader_language/shader_types.h"
#include "servers/visual/visual_server_raster.h"
#include "tests/gl_context.h"
#include "tests/headless_os.h"
#include "tests/random_visual_calls.h"
#include "tests/reports.h"

#include <gtest/gtest.h>

TEST(RasterizerGLES3, shows_boot_images_over_their_background) {
	const Silence silence;
	GLContext context;
	RasterizerGLES3 rasterizer;
	// The image is centered in the window, so the size must be known before it is shown.
	HeadlessOS::get()->window_size = Vector2(64, 64);
	const Color background(0.2, 0.4, 0.6);
	const Ref<Image> image(memnew(Image(4, 1, false, Image::FORMAT_RGBA8)));
	image->lock();
	const Color colors[] = { Color(1, 0, 0, 1), Color(1, 1, 1, 0), Color(1, 0, 0, 0.4), Color(0, 0, 1, 1) };
	for (int i = 0; i < 4; ++i) {
		image->set_pixel(i, 0, colors[i]);
	}
	image->unlock();
	rasterizer.set_boot_image(image, background, false, false);
	uint8_t pixels[4][4];
	// Four pixels in the middle of 64 start at 32 - 2 = 30.
	gl::ReadPixels(30, 32, 4, 1, GL_RGBA, GL_UNSIGNED_BYTE, pixels);
	for (int i = 0; i < 4; ++i) {
		// For the third color, red is 0.2 * 0.6 + 0.4 = 0.52, or 132.6 of 255. A tolerance of 0.51
		// leaves room for rounding to whole numbers and nothing else.
		const Color blended = background.blend(colors[i]);
		for (int j = 0; j < 3; ++j) {
			EXPECT_NEAR(pixels[i][j], blended[j] * 255, 0.51) << i << ", " << j;
		}
	}

	Reports reports;
	rasterizer.set_boot_image(Ref<Image>(memnew(Image(2048, 2048, false, Image::FORMAT_ETC2_RGB8))), Color(), true, true);
	EXPECT_TRUE(reports.has("The boot image can't be decompressed."));
	// The OS object is shared with other tests, so the size is put back.
	HeadlessOS::get()->window_size = Vector2();
	EXPECT_EQ(context.take_messages(), "");
}

TEST(RasterizerGLES3, bears_all_calls_in_any_order) {
	const Silence silence;
	const ShaderTypes types;
	GLContext context;
	// Chooses which rasterizer the server below will create, so it comes first.
	RasterizerGLES3::make_current();
	{
		VisualServerRaster server;
		server.init();
		RandomCaller<VisualServer> caller;
		const RID viewport = server.viewport_create();
		server.viewport_set_size(viewport, 20, 20);
		server.viewport_set_active(viewport, true);
		server.viewport_set_update_mode(viewport, VisualServer::VIEWPORT_UPDATE_ALWAYS);
		// Random calls may now change this viewport as well.
		caller.add("viewport", viewport);
		for (int i = 0; i < 20000; ++i) {
			caller.call_any(RANDOM_CALLS);
			if (i % 500 == 0) {
				server.draw(false, 0.1);
			}
			// Stops at the first complaint, and the number tells which round caused it. Later
			// messages would often be mere consequences.
			ASSERT_EQ(context.take_messages(), "") << i;
		}
	}
	// The server is gone by now but the context isn't, so this covers what was said during the
	// cleanup.
	EXPECT_EQ(context.take_messages(), "");
}

TEST(RasterizerGLES3, draws_3d_scenes_after_all_calls_in_any_order) {
	const Silence silence;
	const ShaderTypes types;
	GLContext context;
	RasterizerGLES3::make_current();
	{
		VisualServerRaster server;
		server.init();
		RandomCaller<VisualServer> caller;
		// The order matters: pick(10) below chooses a base for instances by its index in this
		// list. Material, skeleton and scenario can't be bases and therefore stand last.
		caller.partners = { "mesh", "omni_light", "spot_light", "directional_light", "multimesh", "immediate", "particles",
			"reflection_probe", "gi_probe", "lightmap_capture", "material", "skeleton", "scenario" };
		const RID scenario = server.scenario_create();
		const RID camera = server.camera_create();
		const RID viewport = server.viewport_create();
		server.viewport_set_size(viewport, 20, 20);
		server.viewport_set_active(viewport, true);
		server.viewport_set_update_mode(viewport, VisualServer::VIEWPORT_UPDATE_ALWAYS);
		server.viewport_set_scenario(viewport, scenario);
		server.viewport_attach_camera(viewport, camera);
		// Only the scenario is handed to the caller. The viewport and the camera stay out of its
		// hands, so that there is still a view to draw.
		caller.add("scenario", scenario);
		for (int i = 0; i < 2000; ++i) {
			caller.call_any(RANDOM_SCENE_CALLS);
			// Fresh meshes and lights join regularly, as random calls may leave older ones in a
			// state that shows nothing.
			if (i % 100 == 0) {
				caller.add("mesh", server.make_sphere_mesh(4, 4, 1));
				caller.add("omni_light", server.omni_light_create());
				caller.add("directional_light", server.directional_light_create());
			}
			if (i % 10 == 0) {
				const RID instance = server.instance_create();
				server.instance_set_base(instance, caller.pick(caller.partners[caller.pick(10)]));
				server.instance_set_scenario(instance, scenario);
				// The camera stays at the origin and looks along negative z, so instances go
				// there, close to the middle.
				server.instance_set_transform(
						instance, Transform(Basis(), Vector3(caller.pick(3) - 1, caller.pick(3) - 1, -caller.pick(9))));
				caller.add("instance", instance);
			}
			if (i % 200 == 0) {
				server.draw(false, 0.1);
			}
			ASSERT_EQ(context.take_messages(), "") << i;
		}
	}
	EXPECT_EQ(context.take_messages(), "");
}
