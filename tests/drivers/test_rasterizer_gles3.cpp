#include "drivers/gles3/rasterizer_gles3.h"
#include "tests/gl_context.h"
#include "tests/headless_os.h"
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
