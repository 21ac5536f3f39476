#include "drivers/gles3/rasterizer_gles3.h"
#include "servers/visual/shader_language/shader_types.h"
#include "servers/visual/visual_server_raster.h"
#include "tests/gl_context.h"
#include "tests/headless_os.h"
#include "tests/random_caller.h"
#include "tests/reports.h"

#include <gtest/gtest.h>

TEST(RasterizerGLES3, refuses_boot_images_that_it_cannot_read) {
	const Silence silence;
	GLContext context;
	RasterizerGLES3 rasterizer;
	HeadlessOS::get()->window_size = Vector2(64, 64);
	Reports reports;
	rasterizer.set_boot_image(Ref<Image>(memnew(Image(2048, 2048, false, Image::FORMAT_ETC2_RGB8))), Color(), true, true);
	EXPECT_TRUE(reports.has("The boot image can't be decompressed."));
	HeadlessOS::get()->window_size = Vector2();
	EXPECT_EQ(context.take_messages(), "");
}

TEST(RasterizerGLES3, bears_all_calls_in_any_order) {
	const Silence silence;
	const ShaderTypes types;
	GLContext context;
	RasterizerGLES3::make_current();
	{
		VisualServerRaster server;
		server.init();
		RandomCaller caller;
		const RID viewport = server.viewport_create();
		server.viewport_set_size(viewport, 20, 20);
		server.viewport_set_active(viewport, true);
		server.viewport_set_update_mode(viewport, VisualServer::VIEWPORT_UPDATE_ALWAYS);
		caller.add("viewport", viewport);
		for (int i = 0; i < 20000; ++i) {
			caller.call_any(RANDOM_CALLS);
			if (i % 500 == 0) {
				server.draw(false, 0.1);
			}
			ASSERT_EQ(context.take_messages(), "") << i;
		}
	}
	EXPECT_EQ(context.take_messages(), "");
}
