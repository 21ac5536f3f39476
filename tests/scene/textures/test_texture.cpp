/*
 * Follows textures from an image in memory through saving and loading to files in the stream
 * format, which are built byte by byte. The fixture provides a headless renderer and an
 * ImageTexture whose "changed" signals are counted. Test images are transparent on the left and
 * red on the right, so the opacity of a pixel tells which column a lookup reached. The file tests
 * go through ResourceLoader and compare size, flags and pixel data with what was written.
 */
#include "core/object/message_queue.h"
#include "core/resources/resource_loader.h"
#include "core/resources/resource_saver.h"
#include "drivers/register_driver_types.h"
#include "scene/textures/gradient_texture.h"
#include "scene/textures/stream_texture.h"
#include "servers/visual/rasterizer/rasterizer_headless.h"
#include "servers/visual/visual_server_raster.h"
#include "tests/reports.h"
#include "tests/scene/scene_types.h"
#include "tests/scene/signal_counter.h"
#include "tests/temporary_dir.h"

class Textures : public testing::Test {
	// Has to stay above the server and the texture: members are built in order of declaration, and
	// those two need a current rasterizer.
	const bool made_current = (RasterizerHeadless::make_current(), true);

protected:
	VisualServerRaster server;
	const Ref<ImageTexture> texture{ memnew(ImageTexture) };
	SignalCounter *const changes = memnew(SignalCounter);

	void SetUp() override { texture->connect("changed", changes, "count"); }
	// Runs before the members are destroyed, so the counter goes while the texture it is connected
	// to still exists.
	void TearDown() override { memdelete(changes); }

	// The left half is invisible.
	static Ref<Image> make_image(int p_width, int p_height, Image::Format p_format) {
		const Ref<Image> image(memnew(Image(p_width, p_height, false, p_format)));
		image->lock();
		// The rest keeps the zeros of a new image, alpha included. With a width of 1 the loop
		// starts at 1 / 2 = 0, so that image is red throughout.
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
	// Without a picture the lookup answers opaque, and setting flags sends no signal.
	EXPECT_TRUE(texture->is_pixel_opaque(0, 0));
	texture->set("flags", Texture::FLAG_FILTER);
	EXPECT_EQ(changes->take(), 0);

	texture->create_from_image(make_image(64, 32, Image::FORMAT_RGBA8), Texture::FLAG_FILTER);
	EXPECT_EQ(changes->take(), 1);
	EXPECT_EQ(texture->get_size(), Size2(64, 32));
	EXPECT_TRUE(texture->has_alpha());
	// Coordinates outside the picture are answered like the nearest edge: -5 like the transparent
	// column 0, and (64, 40) like the red pixel (63, 31).
	EXPECT_FALSE(texture->is_pixel_opaque(-5, 0));
	EXPECT_TRUE(texture->is_pixel_opaque(64, 40));

	texture->set_flags(Texture::FLAG_REPEAT);
	// Setting the same flags again must not signal, so the two calls count as one change.
	texture->set_flags(Texture::FLAG_REPEAT);
	EXPECT_EQ(changes->take(), 1);
	EXPECT_EQ(server.texture_get_flags(texture->get_rid()), uint32_t(Texture::FLAG_REPEAT));

	// Another size changes what is said, not the pixels.
	texture->set_size_override(Size2(128, 0));
	// A zero in the override keeps that side of the picture, here the height of 32.
	EXPECT_EQ(texture->get_size(), Size2(128, 32));
	EXPECT_EQ(texture->get_data()->get_size(), Size2(64, 32));
	// Lookups use the overridden size and are scaled back: 63 * 64 / 128 gives column 31, still
	// transparent, and 64 gives column 32, the first red one.
	EXPECT_FALSE(texture->is_pixel_opaque(63, 0));
	EXPECT_TRUE(texture->is_pixel_opaque(64, 0));

	texture->set_data(make_image(64, 32, Image::FORMAT_RGBA8));
	// RGB8 has no alpha, so (0, 0), which was transparent in the larger picture, has to be opaque
	// now. An answer kept from the earlier picture would fail here.
	texture->create_from_image(make_image(4, 4, Image::FORMAT_RGB8));
	EXPECT_FALSE(texture->has_alpha());
	EXPECT_TRUE(texture->is_pixel_opaque(0, 0));

	const Silence silence;
	Reports reports;
	texture->create_from_image(Ref<Image>(memnew(Image)));
	texture->set_data(Ref<Image>());
	EXPECT_TRUE(reports.has("Invalid image"));
	// Unlike set_size_override() above, the property takes zeros as they are. There is then no
	// size to scale coordinates by, and the lookup has to answer without dividing by it.
	texture->set("size", Size2());
	EXPECT_TRUE(texture->is_pixel_opaque(0, 0));
	EXPECT_EQ(texture->get_size(), Size2());
}

TEST_F(Textures, LeaveTheOrderOfTheirGradientAlone) {
	MessageQueue queue;
	const Ref<GradientTexture> shown(memnew(GradientTexture));
	const Ref<Gradient> gradient(memnew(Gradient));
	shown->set_gradient(gradient);
	// The offsets run backwards and the colors are matched to them by index, so red belongs to 1
	// and blue to 0. Had the texture sorted the gradient's points between the two calls, red would
	// end up at 0.
	gradient->set_offsets({ 1, 0 });
	gradient->set_colors({ Color(1, 0, 0), Color(0, 0, 1) });
	EXPECT_EQ(gradient->get_color_at_offset(0), Color(0, 0, 1));
}

TEST_F(Textures, AreStoredWithTheirPixels) {
	const TemporaryDir files;
	texture->create_from_image(make_image(4, 2, Image::FORMAT_RGBA8), Texture::FLAG_FILTER);
	texture->set_storage(ImageTexture::STORAGE_COMPRESS_LOSSLESS);
	texture->set_size_override(Size2(40, 20));
	for (const char *name : { "a.tresource", "a.resource", "a.tex" }) {
		EXPECT_EQ(ResourceSaver::save(files.path(name), texture), OK) << name;
		// The last argument bypasses the resource cache, so the file is really read instead of an
		// instance in memory being handed back.
		const Ref<ImageTexture> loaded = ResourceLoader::load(files.path(name), "Texture", true);
		ASSERT_TRUE(loaded.is_valid()) << name;
		EXPECT_EQ(loaded->get_size(), Size2(40, 20));
		EXPECT_EQ(loaded->get_flags(), uint32_t(Texture::FLAG_FILTER));
		EXPECT_EQ(loaded->get_storage(), ImageTexture::STORAGE_COMPRESS_LOSSLESS);
		EXPECT_EQ(Variant(loaded->get_data()->get_data()), Variant(texture->get_data()->get_data()));
	}
}

// Little-endian.
static std::string number(uint32_t p_value, int p_size) {
	std::string bytes;
	// The low byte goes first and bytes beyond p_size are dropped: number(300, 2) gives 0x2C,
	// 0x01.
	for (; p_size-- > 0; p_value >>= 8) {
		bytes += char(p_value);
	}
	return bytes;
}

// Builds a header of 20 bytes and adds the data: magic, width, display width, height, display
// height, flags and format. A display size of 0 means the real one, so a width of 2 shown as 10
// with a height of 1 loads as 10x1.
static std::string stream_texture(int p_width, int p_height, uint32_t p_format, const std::string &p_data, int p_display_width = 0) {
	return "ZBST" + number(p_width, 2) + number(p_display_width, 2) + number(p_height, 2) + number(0, 2) + number(Texture::FLAG_FILTER, 4) +
			number(p_format, 4) + p_data;
}

TEST_F(Textures, ComeFromImportedPictures) {
	constexpr uint32_t LOSSLESS = 0x100000, MIPMAPS = 0x800000;
	// Has to come before the cases are built, since these pack their pictures through
	// Image::lossless_packer.
	register_core_driver_types();
	const auto pack = [](int p_size) {
		// A packed level is preceded by its length in bytes, which lets several follow one
		// another.
		const PoolVector<uint8_t> packed = Image::lossless_packer(make_image(p_size, p_size, Image::FORMAT_RGBA8));
		const PoolVector<uint8_t>::Read r = packed.read();
		return number(packed.size(), 4) + std::string(reinterpret_cast<const char *>(r.ptr()), r.size());
	};
	const TemporaryDir files;
	// data_size counts decoded bytes: a full 4x4 chain in RGBA8 has (16 + 4 + 1) * 4 = 84, even if
	// the file holds only 70 of them. Packed files need one level or the complete chain, each
	// level half the one before. For "one picture" the size comes from the header, 7x7, and the
	// pixels from the 2x2 level, 16 bytes. "short" asks for 16384 * 16384 * 16 = 2^32 bytes, which
	// 32 bits can't count.
	const struct {
		const char *name;
		std::string file;
		// 0 for what can't be loaded.
		int data_size;
		Size2 size;
	} cases[] = {
		{ "raw", stream_texture(2, 1, Image::FORMAT_LA8, "abcd", 10), 4, Size2(10, 1) },
		{ "raw with a short chain", stream_texture(4, 4, Image::FORMAT_RGBA8 | MIPMAPS, std::string(70, 'a')), 84, Size2(4, 4) },
		{ "one picture", stream_texture(7, 7, LOSSLESS, number(1, 4) + pack(2)), 16, Size2(7, 7) },
		{ "levels", stream_texture(4, 4, LOSSLESS, number(3, 4) + pack(4) + pack(2) + pack(1)), 84, Size2(4, 4) },
		{ "too few levels", stream_texture(4, 4, LOSSLESS, number(2, 4) + pack(4) + pack(2)), 0, Size2() },
		{ "wrong levels", stream_texture(4, 4, LOSSLESS, number(3, 4) + pack(4) + pack(4) + pack(1)), 0, Size2() },
		{ "no level", stream_texture(4, 4, LOSSLESS, number(0, 4)), 0, Size2() },
		{ "short level", stream_texture(4, 4, LOSSLESS, number(1, 4) + number(UINT32_MAX, 4) + "PNG "), 0, Size2() },
		{ "short", stream_texture(16384, 16384, Image::FORMAT_RGBAF, "abcd"), 0, Size2() },
		{ "unknown format", stream_texture(1, 1, Image::FORMAT_MAX, "abcd"), 0, Size2() },
		{ "no size", stream_texture(0, 1, Image::FORMAT_L8, ""), 0, Size2() },
		{ "something else", "ZBSX", 0, Size2() },
	};
	const Silence silence;
	const Ref<StreamTexture> kept(memnew(StreamTexture));
	for (const auto &test : cases) {
		files.write("picture.stex", test.file);
		const String path = files.path("picture.stex");
		Error err;
		const Ref<StreamTexture> loaded = ResourceLoader::load(path, "StreamTexture", true, &err);
		EXPECT_EQ(err, test.data_size ? OK : ERR_FILE_CORRUPT) << test.name;
		ASSERT_EQ(loaded.is_valid(), test.data_size != 0) << test.name;
		EXPECT_EQ(kept->load(path), err);
		if (loaded.is_valid()) {
			EXPECT_EQ(loaded->get_size(), test.size) << test.name;
			EXPECT_EQ(loaded->get_data()->get_data().size(), test.data_size) << test.name;
			EXPECT_EQ(loaded->get_flags(), uint32_t(Texture::FLAG_FILTER));
		} else {
			// A failed load must leave the texture as it was. The failing cases follow "levels",
			// so the 4x4 picture from there is still shown.
			EXPECT_EQ(kept->get_size(), Size2(4, 4)) << test.name;
		}
	}
	unregister_core_driver_types();
}
