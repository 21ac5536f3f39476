/*
 * Gives images to a texture on a headless visual server and checks its size, flags, opacity and
 * change signals, then saves it in three file formats and compares what is loaded. Opacity is
 * looked up in the image through the size that the texture claims to have.
 */
#include "core/io/resource_loader.h"
#include "core/io/resource_saver.h"
#include "scene/resources/texture.h"
#include "servers/visual/rasterizer_headless.h"
#include "servers/visual/visual_server_raster.h"
#include "tests/reports.h"
#include "tests/scene/scene_types.h"
#include "tests/scene/signal_counter.h"
#include "tests/temporary_dir.h"

class Textures : public testing::Test {
	// The comma expression calls make_current for its effect. Being the first member, it runs
	// before the server is constructed.
	const bool made_current = (RasterizerHeadless::make_current(), true);

protected:
	// Members are destroyed in reverse order, so the texture goes while the server still stands.
	VisualServerRaster server;
	const Ref<ImageTexture> texture{ memnew(ImageTexture) };
	SignalCounter *const changes = memnew(SignalCounter);

	void SetUp() override { texture->connect("changed", changes, "count"); }
	void TearDown() override { memdelete(changes); }

	// The left half is invisible.
	static Ref<Image> make_image(int p_width, int p_height, Image::Format p_format) {
		const Ref<Image> image(memnew(Image(p_width, p_height, false, p_format)));
		image->lock();
		for (int x = p_width / 2; x < p_width; ++x) {
			for (int y = 0; y < p_height; ++y) {
				image->set_pixel(x, y, Color(1, 0, 0, 1));
			}
		}
		image->unlock();
		return image;
	}
};

TEST_F(Textures, ShowAnImage) {
	EXPECT_EQ(texture->get_size(), Size2());
	EXPECT_TRUE(texture->get_data().is_null());
	EXPECT_TRUE(texture->is_pixel_opaque(0, 0));
	texture->set("flags", Texture::FLAG_FILTER);
	EXPECT_EQ(changes->take(), 0);

	texture->create_from_image(make_image(64, 32, Image::FORMAT_RGBA8), Texture::FLAG_FILTER);
	EXPECT_EQ(changes->take(), 1);
	EXPECT_EQ(texture->get_size(), Size2(64, 32));
	EXPECT_TRUE(texture->has_alpha());
	// Points outside are moved to the nearest edge: x = -5 lands in the invisible left half, x =
	// 64 in the right one.
	EXPECT_FALSE(texture->is_pixel_opaque(-5, 0));
	EXPECT_TRUE(texture->is_pixel_opaque(64, 40));

	texture->set_flags(Texture::FLAG_REPEAT);
	texture->set_flags(Texture::FLAG_REPEAT);
	EXPECT_EQ(changes->take(), 1);
	EXPECT_EQ(server.texture_get_flags(texture->get_rid()), uint32_t(Texture::FLAG_REPEAT));

	// Another size changes what is said, not the pixels.
	texture->set_size_override(Size2(128, 0));
	EXPECT_EQ(texture->get_size(), Size2(128, 32));
	EXPECT_EQ(texture->get_data()->get_size(), Size2(64, 32));
	// Scaled back to the image, 63 * 64 / 128 gives column 31, still invisible, and 64 gives 32,
	// the first opaque one.
	EXPECT_FALSE(texture->is_pixel_opaque(63, 0));
	EXPECT_TRUE(texture->is_pixel_opaque(64, 0));

	texture->set_data(make_image(64, 32, Image::FORMAT_RGBA8));
	texture->create_from_image(make_image(4, 4, Image::FORMAT_RGB8));
	EXPECT_FALSE(texture->has_alpha());
	// This pixel was invisible in the previous image, so nothing of that one may linger.
	EXPECT_TRUE(texture->is_pixel_opaque(0, 0));

	const Silence silence;
	Reports reports;
	texture->create_from_image(Ref<Image>(memnew(Image)));
	texture->set_data(Ref<Image>());
	EXPECT_TRUE(reports.has("Invalid image"));
	texture->set("size", Size2());
	EXPECT_TRUE(texture->is_pixel_opaque(0, 0));
	EXPECT_EQ(texture->get_size(), Size2());
}

TEST_F(Textures, AreStoredWithTheirPixels) {
	const TemporaryDir files;
	texture->create_from_image(make_image(4, 2, Image::FORMAT_RGBA8), Texture::FLAG_FILTER);
	texture->set_storage(ImageTexture::STORAGE_COMPRESS_LOSSLESS);
	texture->set_size_override(Size2(40, 20));
	for (const char *name : { "a.tresource", "a.resource", "a.tex" }) {
		EXPECT_EQ(ResourceSaver::save(files.path(name), texture), OK) << name;
		// The last argument bypasses the cache; the saved object itself could come back otherwise,
		// and the comparisons would prove nothing.
		const Ref<ImageTexture> loaded = ResourceLoader::load(files.path(name), "Texture", true);
		ASSERT_TRUE(loaded.is_valid()) << name;
		EXPECT_EQ(loaded->get_size(), Size2(40, 20));
		EXPECT_EQ(loaded->get_flags(), uint32_t(Texture::FLAG_FILTER));
		EXPECT_EQ(loaded->get_storage(), ImageTexture::STORAGE_COMPRESS_LOSSLESS);
		EXPECT_EQ(Variant(loaded->get_data()->get_data()), Variant(texture->get_data()->get_data()));
	}
}
