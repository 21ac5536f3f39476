// The picture files that are neither PNG nor JPEG.
#include "core/files/file_access_memory.h"
#include "core/resources/image_loader.h"
#include "modules/bmp/register_types.h"
#include "modules/hdr/register_types.h"
#include "modules/tga/register_types.h"
#include "modules/tiff/register_types.h"
#include "modules/webp/register_types.h"
#include "tests/reports.h"

#include <gtest/gtest.h>

namespace {

// Every two digits make one byte, so "ff05" gives two. std::stoi throws on characters that are no
// hex digits, so a typing error in a case ends the test instead of passing as a zero.
std::string hex(const std::string &p_digits) {
	std::string bytes;
	for (size_t i = 0; i < p_digits.size(); i += 2) {
		bytes += char(std::stoi(p_digits.substr(i, 2), nullptr, 16));
	}
	return bytes;
}

// A count of zero or less gives an empty string.
std::string repeat(const std::string &p_text, int p_count) {
	std::string text;
	while (p_count-- > 0) {
		text += p_text;
	}
	return text;
}

// Writes the lowest byte first: number(54, 4) gives 36 00 00 00. Each round shifts the value down
// by eight bits, so sizes beyond four bytes are filled up with zeros, which bmp() uses for the
// last 20 bytes of its header. A negative int wraps on the way in, so -1 becomes ff ff ff ff.
std::string number(uint32_t p_value, int p_size) {
	std::string bytes;
	for (; p_size-- > 0; p_value >>= 8) {
		bytes += char(p_value);
	}
	return bytes;
}

// The caller pads each row to four bytes and gives the bottom row first. In 24.bmp the first row
// is ff0000 00ff00 0000, two pixels and two bytes of padding, and its pixels come out as the lower
// row, with blue and red swapped.
std::string bmp(int p_width, int p_height, int p_bits, const std::string &p_colors, const std::string &p_rows, int p_compression = 0) {
	const std::string colors = hex(p_colors), rows = hex(p_rows);
	// 14 bytes of file header and 40 of picture header make the 54 that the size and the offset of
	// the rows start from. Palette entries take four bytes each and push the rows back by as much.
	return "BM" + number(54 + colors.size() + rows.size(), 4) + number(0, 4) + number(54 + colors.size(), 4) + number(40, 4) +
			number(p_width, 4) + number(p_height, 4) + number(1, 2) + number(p_bits, 2) + number(p_compression, 4) + number(0, 20) +
			colors + rows;
}

// p_pixels begins with the palette where p_color_count is above zero, three bytes for each color.
// p_origin 0x10 means that rows run from right to left and 0x20 that they run from the top down,
// so with 0 the first pixel given ends up in the bottom row.
std::string tga(int p_type, int p_width, int p_height, int p_depth, int p_origin, const std::string &p_pixels, int p_color_count = 0) {
	// The first number is the length of "a name", which lies between the 18 bytes of header and
	// the palette. Both have to change together, or the loader takes part of the name for pixels.
	return number(6, 1) + number(p_color_count > 0, 1) + number(p_type, 1) + number(0, 2) + number(p_color_count, 2) +
			number(p_color_count ? 24 : 0, 1) + number(0, 4) + number(p_width, 2) + number(p_height, 2) + number(p_depth, 1) +
			number(p_origin, 1) + "a name" + hex(p_pixels);
}

std::string hdr(const std::string &p_size, const std::string &p_pixels) {
	// The empty line ends the header, and the line after it holds the size. Rows may follow as
	// plain pixels of four bytes or as runs: 02 02 and the width in two bytes, then each of the
	// four channels on its own. A count above 128 repeats one byte, so 88 ff stands for eight
	// times ff.
	return "#?RADIANCE\n# A comment\nFORMAT=32-bit_rle_rgbe\n\n" + p_size + "\n" + hex(p_pixels);
}

// Grey, in one strip.
std::string tiff(int p_width, int p_height, int p_bits, int p_compression, const std::string &p_pixels) {
	const std::string pixels = hex(p_pixels);
	// The tags have to stay in ascending order. The pixels start at 110: 8 bytes of header, 2 for
	// the number of entries, 8 entries of 12 bytes and 4 that end the directory. Another entry
	// would move them by 12.
	const int values[][2] = { { 256, p_width }, { 257, p_height }, { 258, p_bits }, { 259, p_compression }, { 262, 1 }, { 273, 110 },
		{ 278, p_height }, { 279, int(pixels.size()) } };
	// The header asks for the lowest byte first and places the directory right behind itself, at
	// 8.
	std::string file = hex("49492a0008000000") + number(std::size(values), 2);
	for (const auto &value : values) {
		file += number(value[0], 2) + number(4, 2) + number(1, 4) + number(value[1], 4);
	}
	// The zero says that no other directory follows.
	return file + number(0, 4) + pixels;
}

// One pixel, half transparent. The colour is meant as it stands, or darkened by the alpha already.
std::string transparent_tiff(bool p_is_darkened) {
	// The directory has 11 entries and ends at 146, where four sample sizes follow, and the pixel
	// comes at 154. Only the value of the last entry and the pixel differ between the two kinds: 1
	// says that the color is multiplied by alpha, 2 that it is not. Dividing 100 by 128 / 255
	// gives 199, so the darkened picture is read as c7 where the other has c8.
	return hex("49492a00080000000b0000010400010000000100000001010400010000000100000002010300040000009200000003010300010000000100000006"
			   "010300010000000200000011010400010000009a0000001501030001000000040000001601040001000000010000001701040001000000040000001c01"
			   "030001000000010000005201030001000000") +
			number(p_is_darkened ? 1 : 2, 4) + hex("000000000800080008000800") + hex(p_is_darkened ? "64321980" : "c8643280");
}

std::string webp(const std::string &p_lossless_data) {
	const std::string data = hex(p_lossless_data);
	// The 12 counts "WEBP", "VP8L" and the length of the data, since the size in a RIFF header
	// leaves out the first eight bytes. No padding is added, so p_lossless_data should have an
	// even number of bytes.
	return "RIFF" + number(12 + data.size(), 4) + "WEBPVP8L" + number(data.size(), 4) + data;
}

// 2 x 2 pixels without what tells of alpha.
const char *const WEBP_PIXELS = "1f201048de1f3a8df9171014fc1fddfc47640fe0060c11fd0f0100";

// The loaders are registered once for the whole suite. What a test provokes is caught by its own
// reports, so nothing carries over to the next one.
class ImageCodecs : public testing::Test {
protected:
	Reports reports;
	Silence silence;

	static void SetUpTestSuite() {
		register_bmp_types();
		register_hdr_types();
		register_tga_types();
		register_tiff_types();
		register_webp_types();
	}
	static void TearDownTestSuite() {
		unregister_bmp_types();
		unregister_hdr_types();
		unregister_tga_types();
		unregister_tiff_types();
		unregister_webp_types();
	}

	// Behind other bytes, as in a file that wraps a picture.
	static Error load(const std::string &p_name, const std::string &p_bytes, const Ref<Image> &p_image, bool p_force_linear = false) {
		// Declared before the file, so the bytes outlive it even if it keeps no more than the
		// pointer.
		const std::string bytes = "other" + p_bytes;
		FileAccessMemory file;
		file.open_custom(reinterpret_cast<const uint8_t *>(bytes.data()), int(bytes.size()));
		// Skips "other". A loader that counts offsets from the start of the file, and not from
		// where it was called, reads five bytes too early and fails here.
		file.seek(5);
		// The name is not opened, as the bytes come from the file in memory. Its extension chooses
		// the loader, and 8.BMP shows that case does not matter.
		return ImageLoader::load_image(p_name.c_str(), p_image, &file, p_force_linear);
	}
};

} // namespace

TEST_F(ImageCodecs, ReadPixels) {
	const struct {
		const char *name;
		// Small enough to follow by hand. In runs.tga 82 repeats the next pixel three times and 00
		// is followed by a single one, together the four pixels of 2 x 2. In 1.bmp the bit 0x40 is
		// the second pixel of the bottom row, hence 7 * 8 + 1 = 57 black pixels before the white
		// one.
		std::string file;
		int width, height;
		// The raw bytes of the image, so their number checks the format too: opaque.webp has 12
		// bytes for four pixels and must be RGB without alpha. HDR pixels come as RGBE9995.
		// ff000081 is a red of 255 / 255 * 2 = 2 and becomes 00010088, a mantissa of 256 with the
		// exponent 17: 256 * 2^(17 - 24) = 2.
		std::string pixels;
	} cases[] = {
		{ "24.bmp", bmp(2, 2, 24, "", "ff000000ff0000000000ffffffff0000"), 2, 2, "ff0000ffffffffff0000ffff00ff00ff" },
		{ "32.bmp", bmp(1, 1, 32, "", "01020300", 3), 1, 1, "03020100" },
		{ "8.BMP", bmp(1, 1, 8, "00000000010203aa", "01000000"), 1, 1, "030201ff" },
		{ "4.bmp", bmp(2, 2, 4, "00000000010203aa040506aa", "1200000021000000"), 2, 2, "060504ff030201ff030201ff060504ff" },
		{ "1.bmp", bmp(8, 8, 1, "00000000ffffff00", "40000000" + repeat("00000000", 7)), 8, 8,
				repeat("000000ff", 57) + "ffffffff" + repeat("000000ff", 6) },
		{ "no_file_size.bmp", bmp(1, 1, 24, "", "01020300").replace(2, 4, 4, '\0'), 1, 1, "030201ff" },

		{ "bottom_left.tga", tga(2, 1, 2, 24, 0x00, "010203040506"), 1, 2, "060504ff030201ff" },
		{ "bottom_right.tga", tga(2, 2, 1, 24, 0x10, "010203040506"), 2, 1, "060504ff030201ff" },
		{ "top_left.tga", tga(3, 2, 2, 8, 0x20, "01020304"), 2, 2, "010101ff020202ff030303ff040404ff" },
		{ "top_right.tga", tga(3, 2, 2, 8, 0x30, "01020304"), 2, 2, "020202ff010101ff040404ff030303ff" },
		{ "runs.tga", tga(10, 2, 2, 32, 0x20, "82010203040005060708"), 2, 2, "03020104030201040302010407060508" },
		{ "short_palette.tga", tga(1, 3, 1, 8, 0, "010203040506010002", 2), 3, 1, "060504ff030201ff000000ff" },
		{ "palette_runs.tga", tga(9, 2, 1, 8, 0, "0102038100", 1), 2, 1, "030201ff030201ff" },

		{ "plain.hdr", hdr("-Y 3 +X 1", "ff000081ffffff00ffffffff"), 1, 3, "0001008800000000ffffffff" },
		{ "narrow.hdr", hdr("-Y 1 +X 2", "0202000202020002"), 2, 1, "0000000000000000" },
		{ "runs.hdr", hdr("-Y 2 +X 8", "0202000888ff080000000000000000880084810481818181" + repeat("ff000081", 8)), 8, 2,
				repeat("00010088", 16) },

		{ "grey.tif", tiff(2, 2, 8, 1, "01020304"), 2, 2, "010101ff020202ff030303ff040404ff" },
		{ "deep.tiff", tiff(1, 1, 16, 1, "0080"), 1, 1, "808080ff" },
		{ "runs.tif", tiff(2, 1, 8, 32773, "ff05"), 2, 1, "050505ff050505ff" },
		{ "fax.tif", tiff(8, 2, 1, 4, "c0"), 8, 2, repeat("000000ff", 16) },
		{ "transparent.tif", transparent_tiff(false), 1, 1, "c8643280" },
		{ "darkened.tif", transparent_tiff(true), 1, 1, "c7643280" },
		{ "opaque.webp", webp("2f014000" + std::string("00") + WEBP_PIXELS), 2, 2, "ff000000ff000000ffffffff" },
	};
	for (const auto &test : cases) {
		// A new image for each case, so a failed load can't pass with the pixels of the one
		// before.
		const Ref<Image> image(memnew(Image));
		EXPECT_EQ(load(test.name, test.file, image), OK) << test.name;
		EXPECT_EQ(image->get_width(), test.width) << test.name;
		EXPECT_EQ(image->get_height(), test.height) << test.name;
		const PoolVector<uint8_t> data = image->get_data();
		const PoolVector<uint8_t>::Read r = data.read();
		EXPECT_EQ(String::hex_encode_buffer(r.ptr(), r.size()), test.pixels.c_str()) << test.name;
	}
	// A picture that loads must do so without any complaint.
	EXPECT_EQ(reports.take(), "");
}

TEST_F(ImageCodecs, RefuseWhatTheyCantRead) {
	// The boastful cases claim 16384 x 16384 pixels with a few bytes behind them. At four bytes a
	// pixel that is 1 GiB, while the run in boastful.tga covers just 128 pixels. Others miss by
	// one: 84 in a TGA file repeats a pixel five times in a row of four, and 89 in an HDR file
	// fills nine places of eight.
	const struct {
		const char *name;
		std::string file;
		Error error;
		const char *report;
	} cases[] = {
		{ "headers_only.bmp", bmp(1, 1, 24, "", ""), ERR_INVALID_DATA, "" },
		{ "runs.bmp", bmp(8, 1, 8, "", "08010000", 1), ERR_UNAVAILABLE, "Compressed BMP files are not supported: " },
		{ "width.bmp", bmp(7, 8, 1, "", repeat("00000000", 8)), ERR_UNAVAILABLE, "the imported BMP is 7 pixels wide." },
		{ "height.bmp", bmp(2, 3, 4, "", repeat("00000000", 3)), ERR_UNAVAILABLE, "the imported BMP is 3 pixels tall." },
		{ "16.bmp", bmp(2, 1, 16, "", "00000000"), ERR_UNAVAILABLE, "16-bpp BMP images are not supported." },
		{ "nothing.bmp", bmp(0, 1, 24, "", "00000000"), ERR_BUG, "Couldn't parse the BMP image data." },
		{ "top_down.bmp", bmp(1, -1, 24, "", "00000000"), ERR_FILE_CORRUPT, "can't be right" },
		{ "short.bmp", bmp(1, 2, 24, "", "00000000"), ERR_FILE_CORRUPT, "can't be right" },

		{ "header_only.tga", tga(2, 1, 1, 24, 0, "").substr(0, 23), ERR_FILE_CORRUPT, "src_image_len < (int64_t)sizeof(tga_header_s)" },
		{ "16.tga", tga(2, 1, 1, 16, 0, "0000"), FAILED, "" },
		{ "palette.tga", tga(1, 1, 1, 8, 0, "00", 257), FAILED, "" },
		{ "no_palette.tga", tga(2, 1, 1, 8, 0, "00"), ERR_INVALID_DATA, "" },
		{ "short.tga", tga(2, 2, 1, 24, 0, "0102030405"), ERR_PARSE_ERROR, "" },
		{ "run_past_the_image.tga", tga(10, 4, 1, 32, 0, "8401020304"), ERR_PARSE_ERROR, "" },
		{ "run_past_the_file.tga", tga(10, 4, 1, 32, 0, "0301020304"), ERR_PARSE_ERROR, "" },
		{ "boastful.tga", tga(10, 16384, 16384, 32, 0, "ff01020304"), ERR_PARSE_ERROR, "" },

		{ "signature.hdr", "#?RGB\n\n-Y 1 +X 1\n1234", ERR_FILE_UNRECOGNIZED, "Unsupported header information in HDR: #?RGB." },
		{ "format.hdr", "#?RGBE\nFORMAT=32-bit_rle_xyze\n\n-Y 1 +X 1\n1234", ERR_FILE_UNRECOGNIZED, "Only 32-bit_rle_rgbe is supported" },
		{ "endless.hdr", "#?RGBE\n# A comment", ERR_FILE_UNRECOGNIZED, "f->eof_reached()" },
		{ "upwards.hdr", hdr("+Y 1 +X 1", "00000000"), ERR_FILE_CORRUPT, "-Y" },
		{ "length.hdr", hdr("-Y 1 +X 8", "020200098800880088008800"), ERR_FILE_CORRUPT, "Invalid decoded scanline length, corrupt HDR." },
		{ "long_run.hdr", hdr("-Y 1 +X 8", "020200088900880088008800"), ERR_FILE_CORRUPT, "" },
		{ "empty_run.hdr", hdr("-Y 1 +X 8", "020200080000000000000000"), ERR_FILE_CORRUPT, "" },
		{ "short_run.hdr", hdr("-Y 1 +X 8", "020200088800880088000800"), ERR_FILE_CORRUPT, "" },
		{ "boastful.hdr", hdr("-Y 16384 +X 16384", "02024000ff00ff00"), ERR_FILE_CORRUPT, "The HDR file ends too early." },

		{ "nothing.tif", "", ERR_FILE_CORRUPT, "TIFF: " },
		{ "large.tif", tiff(16385, 1, 1, 4, "c0"), ERR_FILE_CORRUPT, "" },
		{ "boastful.tif", tiff(16384, 16384, 8, 1, "01020304"), ERR_FILE_CORRUPT, "" },
		{ "boastful_fax.tif", tiff(16384, 16384, 1, 4, "c0"), ERR_FILE_CORRUPT, "" },
		{ "unknown_compression.tif", tiff(2, 2, 8, 77, "01020304"), ERR_FILE_CORRUPT, "" },

		{ "nothing.webp", "", ERR_FILE_CORRUPT, "src_image_len == 0" },
		{ "header.webp", "RIFF", ERR_FILE_CORRUPT, "" },
		{ "short.webp", webp(std::string("2f01400000") + WEBP_PIXELS).substr(0, 30), ERR_FILE_CORRUPT, "" },
		{ "boastful.webp", webp(std::string("2fffffff0f") + WEBP_PIXELS), ERR_FILE_CORRUPT, "claims a size that can't be right." },
	};
	for (const auto &test : cases) {
		const Ref<Image> image(memnew(Image));
		EXPECT_EQ(load(test.name, test.file, image), test.error) << test.name;
		// A loader that gives up halfway must not leave the part that it has read.
		EXPECT_TRUE(image->is_empty()) << test.name;
		EXPECT_TRUE(reports.has(test.report)) << test.name << ": " << reports.take();
		// The message above is built only if the check fails, so the reports are cleared here as
		// well. Otherwise a report of this case could satisfy the next one.
		reports.take();
	}
}

TEST_F(ImageCodecs, HDRTakesColorsForSRGBWhenAsked) {
	const Ref<Image> image(memnew(Image));
	// Without FORMAT the file is still read, and the unknown line is reported and skipped.
	// 80808080 is 128 / 255 = 0.502 for each channel, which as sRGB becomes ((0.502 + 0.055) /
	// 1.055)^2.4 = 0.216 in linear light.
	EXPECT_EQ(load("grey.hdr", "#?RGBE\nEXPOSURE=1.0\n\n-Y 1 +X 1\n" + hex("80808080"), image, true), OK);
	EXPECT_TRUE(reports.has("Ignoring unsupported header information in HDR: EXPOSURE=1.0."));
	// Pixels can only be read one by one while the image is locked.
	image->lock();
	EXPECT_NEAR(image->get_pixel(0, 0).g, 0.216, 0.001);
	image->unlock();
}

TEST_F(ImageCodecs, ReadBuffers) {
	const auto to_pool = [](const std::string &p_bytes) {
		PoolVector<uint8_t> bytes;
		bytes.load(p_bytes.data(), int(p_bytes.size()));
		return bytes;
	};
	const Ref<Image> image(memnew(Image));
	EXPECT_EQ(image->load_bmp_from_buffer(to_pool(bmp(1, 1, 24, "", "00000000"))), OK);
	EXPECT_EQ(image->load_tga_from_buffer(to_pool(tga(3, 2, 1, 8, 0, "0102"))), OK);
	EXPECT_EQ(image->load_bmp_from_buffer(to_pool("BM")), ERR_PARSE_ERROR);
	EXPECT_TRUE(reports.has("Failed to load BMP image."));
	// The TGA picture is two pixels wide and the BMP picture before it one, so the buffer that
	// failed has left the image as it was.
	EXPECT_EQ(image->get_width(), 2);
}

TEST_F(ImageCodecs, WebPPacksWithLoss) {
	// Qualities above 1 and below 0 have to work as well. What is read back is RGB8 when the
	// picture was opaque and RGBA8 otherwise, whatever format went in.
	const struct {
		Image::Format format;
		Color color;
		Image::Format read_format;
		float quality;
	} cases[] = {
		{ Image::FORMAT_LA8, Color(0.5, 0.5, 0.5, 1), Image::FORMAT_RGB8, 0.8f },
		{ Image::FORMAT_LA8, Color(0.5, 0.5, 0.5, 0.5), Image::FORMAT_RGBA8, 1.5f },
		{ Image::FORMAT_RGBAF, Color(0.5, 0.5, 0.5, 0.5), Image::FORMAT_RGBA8, -1 },
	};
	for (const auto &test : cases) {
		const Ref<Image> image(memnew(Image(20, 10, false, test.format)));
		image->fill(test.color);
		const PoolVector<uint8_t> packed = Image::lossy_packer(image, test.quality);
		// The packer puts four bytes of its own before the RIFF file, and the unpacker wants them
		// back.
		EXPECT_EQ(memcmp(packed.read().ptr(), "WEBPRIFF", 8), 0);
		const Ref<Image> read = Image::lossy_unpacker(packed);
		EXPECT_EQ(read->get_format(), test.read_format);
		EXPECT_EQ(read->get_size(), Size2(20, 10));
		read->lock();
		EXPECT_NEAR(read->get_pixel(3, 3).r, 0.5, 0.02);
		EXPECT_NEAR(read->get_pixel(3, 3).a, test.read_format == Image::FORMAT_RGBA8 ? 0.5 : 1, 0.02);
		read->unlock();
		// The end of subarray() is included, so this leaves the four bytes of the mark and no
		// picture behind them. Further down the mark itself is missing, and then the file is cut
		// after 17 of its bytes.
		EXPECT_TRUE(Image::lossy_unpacker(packed.subarray(0, 3)).is_null());
		EXPECT_TRUE(reports.has("size <= 0"));
		EXPECT_TRUE(Image::lossy_unpacker(packed.subarray(4, packed.size() - 1)).is_null());
		EXPECT_TRUE(Image::lossy_unpacker(packed.subarray(0, 20)).is_null());
		EXPECT_TRUE(reports.has("Error unpacking WEBP image."));
	}
	// Neither a picture that is already compressed nor one without pixels can be packed, and both
	// give an empty buffer.
	EXPECT_TRUE(Image::lossy_packer(Ref<Image>(memnew(Image(4, 4, false, Image::FORMAT_ETC))), 1).empty());
	EXPECT_TRUE(Image::lossy_packer(Ref<Image>(memnew(Image)), 1).empty());
}
