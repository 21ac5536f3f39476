/*
 * Builds small JPEG files from hex digits and checks what the decoder and the image loader make of
 * them. jpg() puts the same beginning before the segments of each picture, and the fixture loads
 * the result from memory. Two complete pictures, one sequential and one progressive, are compared
 * with each other and then serve as raw material: replace() swaps a few of their bytes to get
 * damaged files. Whoever changes their bytes has to keep the patterns that replace() looks for.
 * Damaged files go to the decoder itself for its exact code, and to the loader for the error that
 * callers see.
 */
#include "core/files/file_access_memory.h"
#include "core/resources/image_loader.h"
#include "libraries/jpeg/jpeg_decoder.h"
#include "modules/jpg/register_types.h"
#include "tests/reports.h"

#include <gtest/gtest.h>

namespace {

// Two digits make one byte, which replace() relies on when it halves the length of a pattern.
std::string hex(const std::string &p_digits) {
	std::string bytes;
	for (size_t i = 0; i < p_digits.size(); i += 2) {
		bytes += char(std::stoi(p_digits.substr(i, 2), nullptr, 16));
	}
	return bytes;
}

// With quantisation tables 0 and 1 full of ones.
std::string jpg(const std::string &p_segments) {
	// Ones leave the coefficients as they stand in the scan, so the pixels can be worked out from
	// the bits by hand.
	const std::string ones(64, '\1');
	// The length 0084 is 132: two bytes for itself and two tables of 65, each a number and 64
	// values. The last 00 of the digits is the number of the first table and the '\1' between the
	// ones that of the second.
	return hex("ffd8ffdb008400") + ones + '\1' + ones + hex(p_segments);
}

// Both show the same 18 x 18 pixels at half the chroma: red above, blue and green below.
const std::string restarts =
		jpg("ffc00011080012001203012200021101031101ffc4001800010100030000000000000000000000000009060708ffc4002a100000050302020b0000000000"
			"00000000000304050602071301121415161737555676a4a5b5d4d5ffc400160101010100000000000000000000000000090806ffc4003011000004050003"
			"1100000000000000000001020304000506070809112113151922313537535775769296b4b6d3d7ffdd00040001ffda000c03010002110311003f0097e034"
			"6f4c647de3e9107d514860d6d212f109873bb932f12e2eb168fb92f51cc9d89ceb5734a454a8ec442f2882b29e6995e324a2caa376d2cba28d29a74cc64f"
			"61cdcdc4e9152f50dc59ed093a6556cdde49a5c951533a8262e9074c5995f2aa3d24f698a7124db992301533a0bb95054d6064885e3c225556999c60a41b"
			"b47332a12fd2e478b1d04818d2f6f55394e9937411501c5d16c00510d802531875f28006d8ffd097e03b63aa3b79e1ff00767cfd201066ff0033eadcf912"
			"fba2dce1d5c48ecef233d236cff5d8ffd184e2c0db3ecdedf792229f028000201a69ba30b29e3ca87e3c9c15f7c39aa47de0e7db047fffd2c7c0001bf00f"
			"c7ffd9");
// 0800120012 gives 8 bits and 18 x 18 pixels, as in the picture above, with ffc2 for progressive
// where that one has ffc0. At half the chroma a unit covers 16 x 16 pixels, so the picture takes 2
// x 2 units and most of the right and lower ones lies outside. With a restart after each unit, the
// sequential file holds the three markers ffd0 to ffd2.
const std::string progressive =
		jpg("ffc20011080012001203012200021101031101ffc4001800010101010100000000000000000000000008070506ffc4001701000301000000000000000000"
			"0000000005070809ffda000c0301000210031000000197de1a901744e50db0990923d805f59d3dc19deb7fffc4001b100001040300000000000000000000"
			"00000400030510141535ffda0008010100010502bcc21031a13c16a23ea339abffc400291100000404010d00000000000000000000010203060004050713"
			"0810121821223456717495b3d6ffda0008010301013f01aae5996c2909a4a4cd09fa7058e242e052dbc610128696f623a13d9d04635eab49cbb71bc4367e"
			"ba1f1c2c8f70a7af37ffc400281100010301030d0000000000000000000002030405010006070810111214213136527591b5d2ffda0008010201013f01c4"
			"fc1cbcd84ec62e42f13e827a8cb3b599b71857320e150550468b912d47d191c229d46ba06a06a16b711a537db6f47a54f03f76cb4f962e577e90f5e39bff"
			"c400271000020101030d00000000000000000000010203040010110512132133345174a2a3b3d2d3ffda0008010100063f02bf69d29eb6a3964873a49696"
			"9e476d24a317789598e01c01892750007016ddfbb3fd2ec9fc952f812effc40017100101010100000000000000000000000011012051ffda000801010001"
			"3f21c2fd6b837bf6904242132a8fffda000c03010002000300000010182700ffc4001a1101000300030000000000000000000000011011213151f0ffda00"
			"08010301013f101dacf635206230517c81b187c9eb1fffc400161101010100000000000000000000000000011120ffda0008010201013f100ef77d417e24"
			"f51868e6dfffc400161001010100000000000000000000000000200181ffda0008010100013f101f6633c8647fd2c38040efffd9");

// One grey block; its DC codes are 0 for no difference and 10 for one of 11 bits, its only AC code ends the block.
const std::string grey_frame = "ffc0000b080008000801011100";
// The counts 01 01 make one code of one bit, 0, and one of two bits, 10, for the symbols 00 and
// 0b. The second table has the single code 0, which ends a block.
const std::string grey_tables = "ffc400150001010000000000000000000000000000000b"
								"ffc40014100100000000000000000000000000000000";
// One component with tables 0, and the coefficients 0 to 3f, which is all 64, in one pass.
const std::string scan = "ffda0008010100003f00";

// Swaps the first match only, so a pattern has to be long enough not to turn up earlier by chance.
// If it is missing, the check names it, and std::string::replace then throws because the position
// is past the end. A replacement of the same length keeps the lengths in the segments right.
std::string replace(std::string p_text, const std::string &p_what, const std::string &p_by) {
	const size_t position = p_text.find(hex(p_what));
	EXPECT_NE(position, std::string::npos) << p_what;
	return p_text.replace(position, p_what.size() / 2, hex(p_by));
}

class JPG : public testing::Test {
protected:
	Reports reports;
	Silence silence;

	static void SetUpTestSuite() { register_jpg_types(); }
	static void TearDownTestSuite() { unregister_jpg_types(); }

	static Error load(const std::string &p_bytes, const Ref<Image> &p_image) {
		FileAccessMemory file;
		file.open_custom(reinterpret_cast<const uint8_t *>(p_bytes.data()), int(p_bytes.size()));
		return ImageLoader::load_image("picture.jpeg", p_image, &file);
	}

	static std::string get_pixels(const Ref<Image> &p_image) {
		const PoolVector<uint8_t> data = p_image->get_data();
		// The size is passed along because pixels may be zero, which would end a plain C string.
		return std::string(reinterpret_cast<const char *>(data.read().ptr()), data.size());
	}
};

} // namespace

TEST_F(JPG, SequentialAndProgressivePicturesAreTheSame) {
	const Ref<Image> image(memnew(Image)), other(memnew(Image));
	// Asserted, since the lookups below need all 18 * 18 * 3 = 972 bytes.
	ASSERT_EQ(load(restarts, image), OK);
	ASSERT_EQ(load(progressive, other), OK);
	EXPECT_EQ(image->get_format(), Image::FORMAT_RGB8);
	EXPECT_EQ(image->get_width(), 18);
	const std::string pixels = get_pixels(image);
	EXPECT_EQ(pixels, get_pixels(other));
	const struct {
		int x, y;
		const char *color;
	} cases[] = {
		{ 0, 0, "c82828" },
		{ 4, 5, "c82828" },
		{ 4, 10, "4432aa" }, // A quarter of the red above.
		{ 8, 15, "0d548a" },
		{ 0, 17, "1e3cdc" },
		{ 17, 17, "28b33c" },
	};
	for (const auto &test : cases) {
		// Three bytes a pixel and 18 pixels a row: the pixel at 17, 17 starts at (17 * 18 + 17) *
		// 3 = 969 and is the last one.
		EXPECT_EQ(pixels.substr((test.y * 18 + test.x) * 3, 3), hex(test.color)) << test.x << ", " << test.y;
	}
}

// Red on the left and blue on the right, as various programs store them.
TEST_F(JPG, ColorsAndBlocksMayLieInAnyOrder) {
	// The frames differ in the order and number of their components, in sampling and in how scans
	// share them out. Where the component numbers are the letters R, G and B, or C, M, Y and K, a
	// marker of Adobe's says that the colors are not converted to YCbCr. All of them must come out
	// as RGB8, CMYK too.
	const struct {
		const char *name, *segments;
	} cases[] = {
		{ "stored as RGB",
				"ffee000e41646f626500640000000000ffc00011080008001003521100471100421100ffc4001600010101000000000000000000000000000a0b08"
				"ffc40014100100000000000000000000000000000000ffda000c03520047004200003f0048027e27e957b502b40fffd9" },
		{ "CMYK",
				"ffee000e41646f626500640000000000ffc000140800080010044311004d11005911004b1100ffc4001700010101010000000000000000000000000a0b"
				"0008ffc40014100100000000000000000000000000000000ffda000e0443004d0059004b00003f0048027e27e7f0957ba815a067ffd9" },
		{ "a quarter of the chroma",
				"ffc00011080008001003014100021101031101ffc400160001010100000000000000000000000000000809ffc400141001000000000000000000000000"
				"0000"
				"0000ffc4001501010100000000000000000000000000000409ffc4001a1100000700000000000000000000000000000607093887b7ffda000c03010002"
				"1103"
				"11003f00cbf4ce0b90dc10c11ab0f563c83b8acc8586becb0903ffd9" },
		{ "a scan for each component, all of them with two blocks",
				"ffc00011080008001003011200021201031201ffc4001500010100000000000000000000000000000809ffc40014100100000000000000000000000000"
				"00"
				"0000ffda0008010100003f0097e33bffc400150101010000000000000000000000000000080affc40014110100000000000000000000000000000000ff"
				"da"
				"0008010211003f0013ae01ffc4001401010000000000000000000000000000000affc40014110100000000000000000000000000000000ffda00080103"
				"1100"
				"3f0050013effd9" },
	};
	for (const auto &test : cases) {
		const Ref<Image> image(memnew(Image));
		ASSERT_EQ(load(jpg(test.segments), image), OK) << test.name;
		EXPECT_EQ(image->get_format(), Image::FORMAT_RGB8);
		const std::string pixels = get_pixels(image);
		// Stops before a short buffer would be read past its end.
		ASSERT_EQ(pixels.size(), 16u * 8 * 3) << test.name;
		static constexpr uint8_t COLORS[2][3] = { { 200, 40, 40 }, { 30, 60, 220 } };
		for (int i = 0; i < 6; ++i) {
			// The first three rounds look at the first pixel and the others at the last one of the
			// top row, which starts at 15 * 3 = 45. With i = 4 that is byte 46, a green of 60. The
			// tolerance is for rounding in the transform and in the conversion of colors.
			EXPECT_NEAR(uint8_t(pixels[i / 3 * 45 + i % 3]), COLORS[i / 3][i % 3], 4) << test.name << ", " << i;
		}
	}
}

TEST_F(JPG, GreyBlocksHoldTheirMean) {
	// The bits of 9ffb are 10, 01111111111, 0 and two of padding. Eleven bits that start with 0
	// stand for a negative number, 1023 - 2047 = -1024. An eighth of it is added to 128, which
	// gives 0. a003 holds 1024, and 128 + 128 = 256 is clamped to 255.
	const struct {
		const char *data;
		uint8_t grey;
	} cases[] = {
		{ "3f", 128 },	 // No difference.
		{ "9ffb", 0 },	 // -1024
		{ "a003", 255 }, // 1024
	};
	for (const auto &test : cases) {
		const Ref<Image> image(memnew(Image));
		// Bytes ahead of the start marker are skipped.
		ASSERT_EQ(load("before" + jpg(grey_frame + grey_tables + scan + test.data + "ffd9"), image), OK) << test.data;
		EXPECT_EQ(image->get_format(), Image::FORMAT_L8);
		EXPECT_EQ(get_pixels(image), std::string(64, char(test.grey))) << test.data;
	}
}

TEST_F(JPG, RefusesDamagedFiles) {
	// Each scan goes through 65536 blocks with three codes.
	std::string passes = "ffc2000b080800080001011100ffc400141001000000000000000000000000000000e0";
	// The picture has 2048 x 2048 pixels, which is 256 x 256 blocks. Symbol e0 with 14 ones behind
	// it skips 16384 + 16383 = 32767 blocks, so two codes cover 65534 and the third the rest. 600
	// such scans would visit over 39 million blocks for a few thousand bytes, and the decoder must
	// give up before that.
	for (int i = 0; i < 600; ++i) {
		passes += "ffda0008010100013f007ffeff00fdff00ff00";
	}
	const struct {
		const char *name;
		std::string file;
		// The decoder's own number. Which error the loader returns depends on when the fault
		// shows: the same -231 is ERR_CANT_OPEN for a component three blocks across and
		// ERR_FILE_CORRUPT for units of 4 + 4 + 4 = 12 blocks, where JPEG allows ten.
		int code;
		Error error;
	} cases[] = {
		{ "another format", "\x89PNG" + std::string(5000, ' '), -239, ERR_CANT_OPEN },
		{ "end before start", hex("00ffd9") + restarts, -239, ERR_CANT_OPEN },
		{ "arithmetic coding", replace(restarts, "ffc00011", "ffc90011"), -241, ERR_CANT_OPEN },
		{ "lossless", replace(restarts, "ffc00011", "ffc30011"), -238, ERR_CANT_OPEN },
		{ "12 bits", replace(restarts, "ffc0001108", "ffc000110c"), -251, ERR_CANT_OPEN },
		{ "no height", replace(restarts, "0800120012", "0800000012"), -250, ERR_CANT_OPEN },
		{ "too wide", replace(restarts, "0800120012", "0800128001"), -249, ERR_CANT_OPEN },
		{ "three across", replace(restarts, "03012200", "03013200"), -231, ERR_CANT_OPEN },
		{ "quantisation table 4", replace(restarts, "ffdb008400", "ffdb008404"), -252, ERR_CANT_OPEN },
		{ "too many blocks at once", replace(restarts, "021101031101", "022201032201"), -231, ERR_FILE_CORRUPT },
		{ "missing quantisation table", replace(restarts, "02110103", "02110203"), -235, ERR_FILE_CORRUPT },
		{ "missing symbols", replace(restarts, "ffc40018", "ffc40017"), -254, ERR_FILE_CORRUPT },
		{ "too many codes", replace(restarts, "ffc400180001010003", "ffc400180005000000"), -230, ERR_FILE_CORRUPT },
		{ "missing Huffman table", jpg(grey_frame + scan + "3f"), -234, ERR_FILE_CORRUPT },
		{ "no scan for the colours", jpg("ffc00011080008001003011100021101031101" + grey_tables + "ffda0008010100003f00ffd9"), -240,
				ERR_FILE_CORRUPT },
		{ "restarts out of order", replace(restarts, "ffd1", "ffd2"), -229, ERR_FILE_CORRUPT },
		{ "large picture with hundreds of scans", jpg(passes + "ffd9"), -224, ERR_FILE_CORRUPT },
		{ "band that ends before it starts", replace(progressive, "0310000001", "0310010001"), -228, ERR_FILE_CORRUPT },
	};
	for (const auto &test : cases) {
		jpgd::jpeg_decoder_mem_stream stream(reinterpret_cast<const uint8_t *>(test.file.data()), uint32_t(test.file.size()));
		jpgd::jpeg_decoder decoder(&stream, 0);
		const uint8_t *line;
		uint32_t length;
		decoder.begin_decoding();
		// decode() returns 0 for each line that it hands out, so the loop ends at the end of the
		// picture or at the first failure. The code tells which it was, and this is why the result
		// of begin_decoding() can be ignored.
		while (decoder.decode(&line, &length) == 0) {
		}
		EXPECT_EQ(decoder.get_error_code(), test.code) << test.name;

		const Ref<Image> image(memnew(Image));
		EXPECT_EQ(load(test.file, image), test.error) << test.name;
		EXPECT_TRUE(image->is_empty()) << test.name;
	}
}

TEST_F(JPG, BelievesNoSizeThatTheFileCantHold) {
	const Ref<Image> image(memnew(Image));
	for (const std::string &file : { restarts, progressive }) {
		// The first size is 16384 x 16384, which would take 768 MiB as RGB8, the second 32768 rows
		// of 18 pixels. The format allows both, so only the shortness of the file gives them away.
		for (const char *size : { "0840004000", "0880000012" }) {
			EXPECT_EQ(load(replace(file, "0800120012", size), image), ERR_FILE_CORRUPT) << size;
		}
		// What a torn file lacks is grey or a failure, never a crash.
		for (size_t length = 0; length < file.size(); length++) {
			// The result is not checked, since a cut near the end may still give a picture. It is
			// enough that each call returns.
			load(file.substr(0, length), image);
		}
	}
	// Comes from the first round, which loads no bytes at all.
	EXPECT_TRUE(reports.has("src_image_len == 0"));
}

TEST_F(JPG, ReadsBuffers) {
	PoolVector<uint8_t> bytes;
	bytes.load(restarts.data(), int(restarts.size()));
	const Ref<Image> image(memnew(Image));
	EXPECT_EQ(image->load_jpg_from_buffer(bytes), OK);
	EXPECT_EQ(image->get_height(), 18);
	// The quantisation tables alone reach to byte 136, so this cuts the file in the middle of
	// them.
	bytes.resize(100);
	EXPECT_EQ(image->load_jpg_from_buffer(bytes), ERR_PARSE_ERROR);
	EXPECT_TRUE(reports.has("_jpegd_mem_loader_func"));
}
