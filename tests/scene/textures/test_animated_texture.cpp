/*
 * Plays an animated texture against a fake clock and checks which frame is shown, what is refused
 * and which properties are stored. Each step first advances the clock and then draws, because it
 * is the server's draw that makes the texture move on; the getters then answer for the current
 * frame. Errors are collected and compared as text.
 */
#include "core/engine/os.h"
#include "core/object/class_db.h"
#include "scene/textures/animated_texture.h"
#include "servers/visual/rasterizer/rasterizer_headless.h"
#include "servers/visual/visual_server_raster.h"
#include "tests/headless_os.h"
#include "tests/reports.h"
#include "tests/scene/scene_types.h"

class AnimatedTextures : public testing::Test {
	const bool made_current = (RasterizerHeadless::make_current(), true);

protected:
	Silence silence;
	Reports reports;
	VisualServerRaster server;
	const Ref<AnimatedTexture> texture{ memnew(AnimatedTexture) };

	static void SetUpTestSuite() { ClassDB::register_virtual_class<VisualServer>(); }
	// Ticks count microseconds, so the clock starts at one second.
	void SetUp() override { HeadlessOS::get()->fake_ticks = 1000000; }
	void TearDown() override { HeadlessOS::get()->fake_ticks = 0; }

	static Ref<Texture> make_texture(int p_width) {
		const Ref<ImageTexture> result(memnew(ImageTexture));
		result->create_from_image(Ref<Image>(memnew(Image(p_width, 2, false, Image::FORMAT_RGBA8))), Texture::FLAG_FILTER);
		return result;
	}
	// The frame that is shown after so many milliseconds.
	int draw_after(int p_msec) {
		HeadlessOS::get()->fake_ticks += p_msec * 1000;
		server.draw(false, 0);
		return texture->get_current_frame();
	}
};

TEST_F(AnimatedTextures, ShowTheCurrentFrame) {
	EXPECT_EQ(texture->get_size(), Size2(1, 1));
	EXPECT_FALSE(texture->has_alpha());
	EXPECT_TRUE(texture->is_pixel_opaque(0, 0));
	EXPECT_TRUE(texture->get_data().is_null());

	texture->set_frames(3);
	texture->set_frame_texture(0, make_texture(10));
	texture->set_frame_texture(1, make_texture(20));
	EXPECT_EQ(texture->get_size(), Size2(10, 2));
	EXPECT_TRUE(texture->has_alpha());
	EXPECT_EQ(texture->get_flags(), uint32_t(Texture::FLAG_FILTER));
	// This draw just starts the clock, so that the next one has a time to measure from.
	draw_after(0);
	EXPECT_EQ(draw_after(42), 1);
	EXPECT_EQ(texture->get_data()->get_width(), 20);
	EXPECT_EQ(draw_after(42), 2);
	// Frame 2 has no texture, so the size falls back to 1.
	EXPECT_EQ(texture->get_width(), 1);
	EXPECT_EQ(reports.take(), "");
}

TEST_F(AnimatedTextures, KeepTime) {
	texture->set_frames(4);
	texture->set_fps(2);
	// At 2 frames per second a frame lasts 0.5 s, and the delay makes frame 1 last 1 s.
	texture->set_frame_delay(1, 0.5f);
	EXPECT_EQ(draw_after(5000), 0); // The clock starts with the first frame.
	EXPECT_EQ(draw_after(500), 0);
	// A frame ends when its time is exceeded, not when it is reached: at 0.5 s frame 0 stays, at
	// 0.75 s it gives way and 0.25 s is carried over. Another 0.75 s makes exactly 1 s, still
	// frame 1, and 0.125 s more leads to frame 2.
	EXPECT_EQ(draw_after(250), 1);
	EXPECT_EQ(draw_after(750), 1);
	EXPECT_EQ(draw_after(125), 2);

	texture->set_pause(true);
	EXPECT_EQ(draw_after(10000), 2);
	// From frame 2, four steps run through 3, 0 and 1 and end on 2 again.
	texture->set_pause(false);
	// As many steps as there are frames, then the rest.
	EXPECT_EQ(draw_after(0), 2);
	// A one-shot stays on its last frame instead of wrapping to 0.
	texture->set_oneshot(true);
	EXPECT_EQ(draw_after(10000), 3);
	EXPECT_EQ(draw_after(10000), 3);

	// Lies behind the last frame until the next step.
	texture->set_frames(2);
	EXPECT_EQ(texture->get_current_frame(), 3);
	EXPECT_EQ(draw_after(1000), 1);
	EXPECT_EQ(reports.take(), "");
}

TEST_F(AnimatedTextures, RefuseWhatTheyCantShow) {
	// Refused, so there is still one frame, and that puts frame 1 out of range in the next call.
	texture->set_frames(257);
	texture->set_current_frame(1);
	texture->set_fps(1000);
	// Index 300 is out of bounds as well, but the texture is compared first, so that is what gets
	// reported.
	texture->set_frame_texture(300, texture);
	texture->set_frame_delay(256, 1);
	EXPECT_TRUE(texture->get_frame_texture(-1).is_null());
	const Ref<AnimatedTexture> other(memnew(AnimatedTexture));
	// Slot 7 lies beyond the single frame in use and still counts: accepting this texture's user
	// as a frame would close a circle.
	other->set_frame_texture(7, texture);
	texture->set_frame_texture(0, other);
	EXPECT_EQ(reports.take(),
			"AnimatedTexture::set_frames: Condition \"p_frames < 1 || p_frames > MAX_FRAMES\" is true.\n"
			"AnimatedTexture::set_current_frame: Condition \"p_frame < 0 || p_frame >= frame_count\" is true.\n"
			"AnimatedTexture::set_fps: Condition \"p_fps < 0 || p_fps >= 1000\" is true.\n"
			"AnimatedTexture::set_frame_texture: Condition \"p_texture == this\" is true.\n"
			"AnimatedTexture::set_frame_delay: Index p_frame = 256 is out of bounds (MAX_FRAMES = 256).\n"
			"AnimatedTexture::get_frame_texture: Index p_frame = -1 is out of bounds (MAX_FRAMES = 256).\n"
			"AnimatedTexture::set_frame_texture: Condition \"p_texture.is_valid() && p_texture->stands_on(this)\" is true.: The texture "
			"shows this one.");
	EXPECT_EQ(texture->get_width(), 1);
}

TEST_F(AnimatedTextures, SaveTheFramesInUse) {
	texture->set("frames", 2);
	texture->set("frame_1/delay_sec", 0.25);
	// Frame 2 comes after the two in use, so its delay can be read back but isn't listed for
	// storage.
	texture->set("frame_2/delay_sec", 0.5);
	EXPECT_EQ(texture->get_frame_delay(2), 0.5f);
	List<PropertyInfo> properties;
	texture->get_property_list(&properties);
	std::string saved;
	for (const PropertyInfo &property : properties) {
		if (property.usage & PROPERTY_USAGE_STORAGE && property.name.begins_with("fr")) {
			saved += std::string(property.name.utf8().get_data()) + " ";
		}
	}
	EXPECT_EQ(saved, "frames frame_0/texture frame_0/delay_sec frame_1/texture frame_1/delay_sec ");
}
