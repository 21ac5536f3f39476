// The files that become textures, and PVRTC.
#include "core/resources/resource_loader.h"
#include "modules/dds/register_types.h"
#include "modules/pvr/register_types.h"
#include "scene/textures/texture.h"
#include "servers/visual/rasterizer/rasterizer_headless.h"
#include "servers/visual/visual_server_raster.h"
#include "tests/reports.h"
#include "tests/temporary_dir.h"

#include <gtest/gtest.h>

namespace {

// Copies the words as they lie in memory, which gives the little-endian order both file formats
// use on a little-endian machine. The explicit length keeps zero bytes: 52 becomes one byte of 52
// and three zeros.
std::string words(std::initializer_list<uint32_t> p_words) {
	return std::string(reinterpret_cast<const char *>(std::data(p_words)), p_words.size() * 4);
}

// The pixel format part of a DDS header. Members left out of the braces are zero, so { 4 } is a
// format with flags and no masks. In the cases bit 1 of the flags goes with an alpha mask, 4 with
// a four-letter code and 0x20 with a palette.
struct DDSFormat {
	uint32_t flags;
	uint32_t bits;
	uint32_t red;
	uint32_t green;
	uint32_t blue;
	uint32_t alpha;
};

// Builds a header of 128 bytes and appends the data: 4 of magic, 28 of sizes with height before
// width, 44 of zeros, 32 of pixel format and 20 of zeros. p_code has to be exactly four
// characters, or the masks behind it shift. The flag for mipmaps is set only when p_mipmaps is not
// 0.
std::string dds(
		int p_width, int p_height, const DDSFormat &p_format, const std::string &p_data, int p_mipmaps = 0, const char *p_code = "    ") {
	return "DDS " + words({ 124, p_mipmaps ? 0x20000u : 0u, uint32_t(p_height), uint32_t(p_width), 0, 0, uint32_t(p_mipmaps) }) +
			std::string(44, '\0') + words({ 32, p_format.flags }) + p_code +
			words({ p_format.bits, p_format.red, p_format.green, p_format.blue, p_format.alpha }) + std::string(20, '\0') + p_data;
}

std::string dds_blocks(int p_size, const char *p_code, const std::string &p_data, int p_mipmaps = 0) {
	return dds(p_size, p_size, { 4 }, p_data, p_mipmaps, p_code);
}

// Eleven words, the tag and one more word make the 52 bytes the first word announces. p_mipmaps
// counts the levels after the first. With a p_size of 0 the header tells the true size of the
// data; another value lets a case claim a wrong one.
std::string pvr(int p_width, int p_height, uint32_t p_flags, const std::string &p_data, int p_mipmaps = 0, uint32_t p_size = 0) {
	return words({ 52, uint32_t(p_height), uint32_t(p_width), uint32_t(p_mipmaps), p_flags, p_size ? p_size : uint32_t(p_data.size()), 0, 0,
				   0, 0, 0 }) +
			"PVR!" + words({ 1 }) + p_data;
}

class TextureFiles : public testing::Test {
	// Members are built in the order they are declared, so this runs before the constructor of the
	// server below. The comma expression merely turns the call into something a member can be
	// initialized with.
	const bool made_current = (RasterizerHeadless::make_current(), true);
	VisualServerRaster server;

protected:
	const TemporaryDir files;
	Reports reports;
	Silence silence;

	// gtest calls this once before the first test of the fixture and its counterpart once after
	// the last, so the loaders are not registered anew for each test.
	static void SetUpTestSuite() {
		register_dds_types();
		register_pvr_types();
	}
	static void TearDownTestSuite() {
		unregister_dds_types();
		unregister_pvr_types();
	}

	struct Case {
		const char *name;
		std::string file;
		Image::Format format;
		// The expected bytes of the loaded image, with those of its smaller levels where mipmaps
		// is true.
		std::string data;
		bool mipmaps = false;
		uint32_t flags = Texture::FLAGS_DEFAULT;
	};

	void check(const Case &p_case) {
		files.write(p_case.name, p_case.file);
		Error err;
		const Ref<ImageTexture> texture = ResourceLoader::load(files.path(p_case.name), "Texture", true, &err);
		EXPECT_EQ(err, OK) << p_case.name;
		// ASSERT leaves check() before the null texture is used below; the caller's loop still
		// goes on to the next case.
		ASSERT_TRUE(texture.is_valid()) << p_case.name << reports.take();
		const Ref<Image> image = texture->get_data();
		EXPECT_EQ(image->get_format(), p_case.format) << p_case.name;
		EXPECT_EQ(image->has_mipmaps(), p_case.mipmaps) << p_case.name;
		EXPECT_EQ(texture->get_flags(), p_case.flags) << p_case.name;
		const PoolVector<uint8_t> data = image->get_data();
		const PoolVector<uint8_t>::Read r = data.read();
		// Built with its length because pixels may hold zero bytes, at which a plain C string
		// would end.
		EXPECT_EQ(std::string(reinterpret_cast<const char *>(r.ptr()), r.size()), p_case.data) << p_case.name;
	}

	void check_refused(const char *p_name, const std::string &p_file, const char *p_report) {
		files.write(p_name, p_file);
		Error err;
		EXPECT_TRUE(ResourceLoader::load(files.path(p_name), "Texture", true, &err).is_null()) << p_name;
		EXPECT_EQ(err, ERR_FILE_CORRUPT) << p_name;
		EXPECT_TRUE(reports.has(p_report)) << p_name << reports.take();
		// Leaves nothing behind that could satisfy the next call, whose expected report may be the
		// same text.
		reports.take();
	}
};

} // namespace

TEST_F(TextureFiles, DDSOfEveryLayout) {
	// The name gives the order of the bytes in the file. The blue mask 0xff is the lowest byte and
	// so comes first, which is why abcd has to load as cbad in RGBA.
	constexpr DDSFormat BGRA8 = { 0x41, 32, 0xff0000, 0xff00, 0xff, 0xff000000 };
	constexpr DDSFormat BGR10A2 = { 0x41, 32, 0x3ff00000, 0xffc00, 0x3ff, 0xc0000000 };
	const std::string block(8, 'b');
	// 256 entries of four bytes, blue first. Entry 1 becomes 1, 2, 3 and opaque, so a pixel of 1
	// loads as 3, 2, 1.
	std::string palette(1024, '\xff');
	palette.replace(4, 4, "\1\2\3\xff");
	std::string translucent = palette;
	// Byte 7 is the alpha of entry 1. One entry that is not opaque is enough to make the result
	// RGBA8 instead of RGB8.
	translucent[7] = 4;
	// A 4 by 4 image has three levels, 4, 2 and 1, and each takes one whole block. A file that
	// announces two, or announces three but holds two, keeps just the first level. Narrow channels
	// are shifted up without filling the low bits, so five bits of ones give f8 and six give fc,
	// while ten bits lose their lowest two: a blue of 4 gives 1. Strings with zero bytes are given
	// with their length.
	const Case cases[] = {
		{ "dxt1.dds", dds_blocks(4, "DXT1", block), Image::FORMAT_DXT1, block },
		{ "dxt3.dds", dds_blocks(4, "DXT3", block + block), Image::FORMAT_DXT3, block + block },
		{ "dxt5.dds", dds_blocks(4, "DXT5", block + block), Image::FORMAT_DXT5, block + block },
		{ "ati1.dds", dds_blocks(4, "ATI1", block), Image::FORMAT_RGTC_R, block },
		{ "ati2.dds", dds_blocks(4, "ATI2", block + block), Image::FORMAT_RGTC_RG, block + block },
		{ "a2xy.DDS", dds_blocks(4, "A2XY", block + block), Image::FORMAT_RGTC_RG, block + block },
		{ "all_levels.dds", dds_blocks(4, "DXT1", block + block + block, 3), Image::FORMAT_DXT1, block + block + block, true },
		{ "some_levels.dds", dds_blocks(4, "DXT1", block + block, 2), Image::FORMAT_DXT1, block },
		{ "short_levels.dds", dds_blocks(4, "DXT1", block + block, 3), Image::FORMAT_DXT1, block },
		{ "bgra8.dds", dds(1, 2, BGRA8, "abcdefghijkl", 2), Image::FORMAT_RGBA8, "cbadgfehkjil", true },
		{ "bgr8.dds", dds(1, 1, { 0x40, 24, 0xff0000, 0xff00, 0xff }, "abc"), Image::FORMAT_RGB8, "cba" },
		{ "rgba8.dds", dds(1, 1, { 0x41, 32, 0xff, 0xff00, 0xff0000, 0xff000000 }, "abcd"), Image::FORMAT_RGBA8, "abcd" },
		{ "rgb8.dds", dds(1, 1, { 0x40, 24, 0xff, 0xff00, 0xff0000 }, "abc"), Image::FORMAT_RGB8, "abc" },
		{ "bgr5a1.dds", dds(2, 1, { 0x41, 16, 0x7c00, 0x3e0, 0x1f, 0x8000 }, { "\xff\xff\x01\x04", 4 }), Image::FORMAT_RGBA8,
				{ "\xf8\xf8\xf8\xff\x08\x00\x08\x00", 8 } },
		{ "bgr565.dds", dds(1, 1, { 0x40, 16, 0xf800, 0x7e0, 0x1f }, "\xff\xff"), Image::FORMAT_RGB8, "\xf8\xfc\xf8" },
		{ "bgr10a2.dds", dds(2, 1, BGR10A2, words({ 0x7ff00000, 0xc0000004 })), Image::FORMAT_RGBA8,
				{ "\xff\x00\x00\x40\x00\x00\x01\xff", 8 } },
		{ "grey.dds", dds(2, 1, { 0, 8, 0xff, 0xff, 0xff }, "ab"), Image::FORMAT_L8, "ab" },
		{ "grey_alpha.dds", dds(1, 1, { 1, 16, 0xff, 0xff, 0xff, 0xff00 }, "ab"), Image::FORMAT_LA8, "ab" },
		{ "palette.dds", dds(2, 1, { 0x20, 8 }, palette + "\1\2"), Image::FORMAT_RGB8, "\3\2\1\xff\xff\xff" },
		{ "translucent.dds", dds(1, 1, { 0x20, 8 }, translucent + "\1"), Image::FORMAT_RGBA8, "\3\2\1\4" },
	};
	for (const Case &test : cases) {
		check(test);
	}
	// Dropping an incomplete chain of levels is not reported either.
	EXPECT_EQ(reports.take(), "");

	check_refused("dx10.dds", dds_blocks(4, "DX10", block), "Unrecognized or unsupported color layout in DDS '");
	check_refused("no_alpha.dds", dds(1, 1, { 0x40, 16, 0x7c00, 0x3e0, 0x1f }, "ab"), "Unrecognized or unsupported color layout in DDS '");
	check_refused("magic.dds", "DDX ", "Invalid or unsupported DDS texture file '");
	check_refused("no_size.dds", dds_blocks(0, "DXT1", block), "Invalid or unsupported DDS texture file '");
	// 16384 is 2 to the 14th, so 15 levels are a full chain, but there is one block of data. The
	// header alone must not be enough for an image to be made.
	check_refused("boastful.dds", dds_blocks(16384, "DXT1", block, 15), "ends too early");
	check_refused("short.dds", dds(1, 1, BGRA8, "abc"), "ends too early");
	// The palette is whole; what is missing is the one index byte behind it.
	check_refused("short_palette.dds", dds(1, 1, { 0x20, 8 }, palette), "ends too early");
}

TEST_F(TextureFiles, PVR) {
	// A texture without mipmaps is expected to lose the flag for them, while the case with levels
	// keeps FLAGS_DEFAULT.
	constexpr uint32_t ONLY_FILTERED = Texture::FLAG_FILTER | Texture::FLAG_REPEAT;
	// 32 bytes are exactly one level in the block formats below: 8 by 8 at four bits per pixel, 16
	// by 8 at two bits, or two DXT3 blocks of 16. Bytes beyond that, as in etc.pvr, are ignored. A
	// 2 by 2 L8 image with one further level needs 4 + 1 bytes, so with four only the first level
	// stays.
	const std::string blocks(32, 'b');
	const Case cases[] = {
		{ "pvrtc4.pvr", pvr(8, 8, 0x0019, blocks), Image::FORMAT_PVRTC4, blocks, false, ONLY_FILTERED },
		{ "pvrtc4a.pvr", pvr(8, 8, 0x8019, blocks), Image::FORMAT_PVRTC4A, blocks, false, ONLY_FILTERED },
		{ "pvrtc2.pvr", pvr(16, 8, 0x000c, blocks), Image::FORMAT_PVRTC2, blocks, false, ONLY_FILTERED },
		{ "dxt3.pvr", pvr(4, 8, 0x0083, blocks), Image::FORMAT_DXT3, blocks, false, ONLY_FILTERED },
		{ "etc.pvr", pvr(8, 8, 0x0036, blocks + "more"), Image::FORMAT_ETC, blocks, false, ONLY_FILTERED },
		{ "levels.pvr", pvr(2, 2, 0x0016, "abcde", 1), Image::FORMAT_L8, "abcde", true },
		{ "short_levels.pvr", pvr(2, 2, 0x0016, "abcd", 1), Image::FORMAT_L8, "abcd", false, ONLY_FILTERED },
	};
	for (const Case &test : cases) {
		check(test);
	}
	EXPECT_EQ(reports.take(), "");

	check_refused("header.pvr", words({ 44 }), "hsize");
	check_refused("name.pvr", words({ 52 }) + std::string(60, 'a'), "PVR!");
	check_refused("format.pvr", pvr(1, 1, 1, "abcd"), "Unsupported format in PVR texture: 1.");
	check_refused("boastful.pvr", pvr(16384, 16384, 0x0005, "abcd", 0, UINT32_MAX), "ends too early");
	// All four bytes are present but the header admits three. The size field limits the reading as
	// much as the end of the file does.
	check_refused("size_field.pvr", pvr(2, 2, 0x0016, "abcd", 0, 3), "ends too early");
}

TEST_F(TextureFiles, PVRTCHoldsPictures) {
	const struct {
		int width, height;
		Image::Format format;
		Color colors[2];
		Image::Format result;
		// The side of the square the result is padded or scaled to, a power of two not below the
		// longer side: 100 by 60 gives 128.
		int side;
	} cases[] = {
		{ 16, 16, Image::FORMAT_RGB8, { Color(1, 1, 1), Color(0, 0, 0) }, Image::FORMAT_PVRTC4, 16 },
		{ 32, 32, Image::FORMAT_RGBA8, { Color(1, 0, 0, 0), Color(0, 0, 1, 1) }, Image::FORMAT_PVRTC4A, 32 },
		{ 100, 60, Image::FORMAT_L8, { Color(0.5, 0.5, 0.5), Color(0.5, 0.5, 0.5) }, Image::FORMAT_PVRTC4, 128 },
	};
	// A format with a shared exponent has to be converted before it can be encoded. The longer
	// side of 300 leads to 512.
	const Ref<Image> shared_exponent(memnew(Image(300, 20, false, Image::FORMAT_RGBE9995)));
	shared_exponent->compress(Image::COMPRESS_PVRTC4, Image::COMPRESS_SOURCE_GENERIC, 1);
	EXPECT_EQ(shared_exponent->get_format(), Image::FORMAT_PVRTC4);
	EXPECT_EQ(shared_exponent->get_size(), Size2(512, 512));
	for (const auto &test : cases) {
		// One colour on the left, another on the right.
		const Ref<Image> image(memnew(Image(test.width, test.height, false, test.format)));
		image->fill(test.colors[0]);
		const Ref<Image> half(memnew(Image(test.width / 2, test.height, false, test.format)));
		half->fill(test.colors[1]);
		image->blit_rect(half, Rect2(Point2(), half->get_size()), Point2(test.width / 2, 0));
		image->generate_mipmaps();
		// Asks for two bits per pixel, yet the expected result is one of the four-bit formats,
		// just as for the mode used above. Whether it is the one with alpha follows from the
		// source image.
		EXPECT_EQ(image->compress(Image::COMPRESS_PVRTC2, Image::COMPRESS_SOURCE_GENERIC, 1), OK);
		EXPECT_EQ(image->get_format(), test.result);
		EXPECT_EQ(image->get_size(), Size2(test.side, test.side));
		EXPECT_EQ(image->decompress(), OK);
		EXPECT_EQ(image->get_format(), Image::FORMAT_RGBA8);
		EXPECT_TRUE(image->has_mipmaps());
		image->lock();
		for (int side = 0; side < 2; ++side) {
			// The middle of each half, for a side of 16 the pixels 4,8 and 12,8. Near the seam
			// PVRTC blends the colours of neighbouring blocks, so values there would match neither
			// side.
			const Color color = image->get_pixel(test.side / 4 + side * test.side / 2, test.side / 2);
			for (int channel = 0; channel < 4; ++channel) {
				EXPECT_NEAR(color[channel], test.colors[side][channel], 0.04) << (&test - cases) << " " << side << " " << channel;
			}
		}
		image->unlock();
	}
	EXPECT_EQ(reports.take(), "");
}

TEST_F(TextureFiles, PVRTCReadsBlocksOfEveryKind) {
	// An opaque black and an opaque white.
	constexpr uint32_t COLORS = 0xffff8000;
	// Fills four equal blocks, each a word of modulation and then a word of colours, lowest byte
	// first: byte 5 is the colours shifted right by 8. Because the blocks are equal, blending
	// colours between them changes nothing and the modulation alone decides a pixel.
	const auto decompress = [](Image::Format p_format, int p_width, uint32_t p_modulation, uint32_t p_colors) {
		PoolVector<uint8_t> data;
		data.resize(32);
		for (int i = 0; i < 32; ++i) {
			data.set(i, uint8_t((i & 4 ? p_colors : p_modulation) >> i % 4 * 8));
		}
		const Ref<Image> image(memnew(Image(p_width, 8, false, p_format, data)));
		image->decompress();
		image->lock();
		return image;
	};
	const auto grey_of = [](const Ref<Image> &p_image, int p_x) { return int(std::lround(p_image->get_pixel(p_x, 0).g * 255)); };

	const Ref<Image> steps = decompress(Image::FORMAT_PVRTC4, 8, 0xe4e4e4e4, COLORS);
	// The byte e4 holds 0, 1, 2 and 3 in pairs of bits from the lowest up, one for each of the
	// first four pixels. They stand for 0, 3/8, 5/8 and 1 of white, and 255 * 3 / 8 is cut off to
	// 95.
	const int greys[] = { 0, 95, 159, 255 };
	// The lowest bit of the colour word switches the block to its other mode: 1 and 2 both mean
	// half, and 2 is also fully transparent.
	const Ref<Image> holes = decompress(Image::FORMAT_PVRTC4, 8, 0xe4e4e4e4, COLORS | 1);
	const int hole_greys[] = { 0, 127, 127, 255 };
	for (int x = 0; x < 4; ++x) {
		EXPECT_EQ(grey_of(steps, x), greys[x]);
		EXPECT_EQ(steps->get_pixel(x, 0).a, 1);
		EXPECT_EQ(grey_of(holes, x), hole_greys[x]);
		EXPECT_EQ(holes->get_pixel(x, 0).a, x == 2 ? 0 : 1);
	}
	// One bit per pixel here. The lowest bits of aa are 0 and then 1, so the row starts black,
	// white.
	const Ref<Image> bits = decompress(Image::FORMAT_PVRTC2, 16, 0xaaaaaaaa, COLORS);
	EXPECT_EQ(grey_of(bits, 0), 0);
	EXPECT_EQ(grey_of(bits, 1), 255);
	// Every other pixel is kept, the others lie between their neighbours.
	const Ref<Image> between = decompress(Image::FORMAT_PVRTC2, 16, 0xffff0000, COLORS | 1);
	EXPECT_EQ(grey_of(between, 4), 0);
	// Left, right and below are black. The row above wraps round to the bottom of the image, where
	// the upper half of the modulation word makes it white, so the mean is 255 / 4, cut off to 63.
	EXPECT_EQ(grey_of(between, 5), 63);
	EXPECT_EQ(reports.take(), "");

	// 12 pixels are three blocks, which is no power of two. The 4 by 4 image below is a single
	// block, too few for blending between neighbours.
	const Ref<Image> odd(memnew(Image(12, 8, false, Image::FORMAT_PVRTC4)));
	odd->decompress();
	EXPECT_TRUE(reports.has("PVRTC images have a power of two of blocks on each side."));
	const Ref<Image> small(memnew(Image(4, 4, false, Image::FORMAT_PVRTC4)));
	small->decompress();
	EXPECT_TRUE(reports.has("The image is too small for PVRTC."));
}
