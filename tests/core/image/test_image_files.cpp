#include "core/files/file_access.h"
#include "core/resources/image_loader.h"
#include "drivers/register_driver_types.h"
#include "tests/make_pack.h"
#include "tests/reports.h"
#include "tests/temporary_dir.h"

#include <gtest/gtest.h>

namespace {

using Bytes = std::vector<int>;

PoolVector<uint8_t> from_hex(const std::string &p_hex) {
	PoolVector<uint8_t> bytes;
	for (size_t i = 0; i < p_hex.size(); i += 2) {
		bytes.push_back(uint8_t(std::stoi(p_hex.substr(i, 2), nullptr, 16)));
	}
	return bytes;
}

Bytes bytes_of(const PoolVector<uint8_t> &p_pool) {
	const PoolVector<uint8_t>::Read r = p_pool.read();
	return Bytes(r.begin(), r.end());
}

std::string text_of(const PoolVector<uint8_t> &p_pool) {
	const Bytes bytes = bytes_of(p_pool);
	return std::string(bytes.begin(), bytes.end());
}

const char DEEP_PNG[] = "89504e470d0a1a0a0000000d4948445200000001000000011002000000c0e78f9d0000000f4944415478da6368687070f8ff1f000a44037f"
						"4f6f4fa60000000049454e44ae426082";
const char PALETTE_PNG[] =
		"89504e470d0a1a0a0000000d4948445200000002000000010103000000ceecedc900000006504c544501020304050695536f48000000027452"
		"4e53ff077bd3a5e90000000a4944415478da637000000042004184bf8e620000000049454e44ae426082";
const char GREY_PNG[] = "89504e470d0a1a0a0000000d4948445200000002000000010800000000d14920560000000274524e53000506f939b70000000b4944415478da"
						"63606503000013000c9d32cf400000000049454e44ae426082";
const char DEEP_INTERLACED_PNG[] =
		"89504e470d0a1a0a0000000d49484452000000010000000310000000015021d68b0000001149444154789c631060603060605060000001b9"
		"0061ce4078e30000000049454e44ae426082";
// Claims 16384 x 16384 pixels and holds two bytes.
const char BOASTFUL_PNG[] = "89504e470d0a1a0a0000000d4948445200004000000040000806000000a9c810840000000b4944415478da63606503000013000c9d32cf"
							"400000000049454e44ae426082";

class ImageFiles : public testing::Test {
protected:
	TemporaryDir dir;
	Reports reports;
	Silence silence;

	static void SetUpTestSuite() { register_core_driver_types(); }
	static void TearDownTestSuite() { unregister_core_driver_types(); }
};

// Reads a byte; says whatever it is told to.
class FakeLoader : public ImageFormatLoader {
public:
	Error result = OK;
	std::string read;

	FakeLoader(Error p_result) : result(p_result) { ImageLoader::add_image_format_loader(this); }
	~FakeLoader() override { ImageLoader::remove_image_format_loader(this); }
	Error load_image(const Ref<Image> &p_image, FileAccess *p_file, bool p_force_linear, float p_scale) override {
		read += char(p_file->get_8());
		return result;
	}
	void get_recognized_extensions(List<String> *p_extensions) const override { p_extensions->push_back("fake"); }
};

} // namespace

TEST_F(ImageFiles, PNGKeepsWhatItCanHold) {
	const struct {
		Image::Format format;
		Color color;
		Image::Format read_format;
		Bytes pixel;
	} cases[] = {
		{ Image::FORMAT_L8, Color(1, 1, 1), Image::FORMAT_L8, { 255 } },
		{ Image::FORMAT_LA8, Color(1, 1, 1, 0), Image::FORMAT_LA8, { 255, 0 } },
		{ Image::FORMAT_RGB8, Color(1, 0, 1), Image::FORMAT_RGB8, { 255, 0, 255 } },
		{ Image::FORMAT_RGBA8, Color(1, 0, 1, 0), Image::FORMAT_RGBA8, { 255, 0, 255, 0 } },
		{ Image::FORMAT_RGBAF, Color(1, 0, 1, 0.5), Image::FORMAT_RGBA8, { 255, 0, 255, 127 } },
	};
	for (const auto &test : cases) {
		const Ref<Image> image(memnew(Image(2, 2, false, test.format)));
		image->fill(test.color);
		if (test.format != Image::FORMAT_RGBA8) {
			image->generate_mipmaps();
		}
		const Ref<Image> read(memnew(Image));
		EXPECT_EQ(read->load_png_from_buffer(image->save_png_to_buffer()), OK);
		EXPECT_EQ(read->get_format(), test.read_format);
		EXPECT_EQ(read->get_size(), Vector2(2, 2));
		EXPECT_EQ(bytes_of(read->get_rect(Rect2(1, 1, 1, 1))->get_data()), test.pixel) << test.format;
		EXPECT_EQ(image->get_format(), test.format);
	}
	EXPECT_EQ(reports.take(), "");
	const Ref<Image> compressed(memnew(Image(4, 4, false, Image::FORMAT_ETC)));
	EXPECT_TRUE(compressed->save_png_to_buffer().empty());
	EXPECT_TRUE(reports.has("Condition \"source_image->is_compressed()\" is true."));
	EXPECT_TRUE(Ref<Image>(memnew(Image))->save_png_to_buffer().empty());
}

TEST_F(ImageFiles, PNGOfEveryKindBecomesBytes) {
	const struct {
		const char *file;
		Image::Format format;
		Bytes pixels;
	} cases[] = {
		{ DEEP_PNG, Image::FORMAT_RGB8, { 128, 64, 255 } },
		{ DEEP_INTERLACED_PNG, Image::FORMAT_L8, { 16, 32, 48 } },
		{ PALETTE_PNG, Image::FORMAT_RGBA8, { 1, 2, 3, 255, 4, 5, 6, 7 } },
		{ GREY_PNG, Image::FORMAT_LA8, { 5, 0, 6, 255 } },
	};
	for (const auto &test : cases) {
		const PoolVector<uint8_t> file = from_hex(test.file);
		const Ref<Image> image(memnew(Image));
		EXPECT_EQ(image->load_png_from_buffer(file), OK);
		EXPECT_EQ(image->get_format(), test.format);
		EXPECT_EQ(bytes_of(image->get_data()), test.pixels);
		// From bytes whose end is not known.
		EXPECT_EQ(bytes_of(Ref<Image>(memnew(Image(file.read().ptr())))->get_data()), test.pixels);

		// Cut short anywhere, it changes nothing.
		for (int size = 1; size < file.size() - 16; ++size) {
			image->create(1, 1, false, Image::FORMAT_L8);
			EXPECT_EQ(image->load_png_from_buffer(file.subarray(0, size - 1)), ERR_PARSE_ERROR) << size;
			EXPECT_EQ(bytes_of(image->get_data()), Bytes{ 0 });
		}
	}
	const Ref<Image> image(memnew(Image));
	const TemporaryDir files;
	files.write("a.png", text_of(from_hex(DEEP_PNG)));
	EXPECT_EQ(ImageLoader::load_image(files.path("a.png"), image, nullptr, true), OK);
	EXPECT_NEAR(image->get_data()[0], 187, 2);
	reports.take();
	EXPECT_EQ(image->load_png_from_buffer(from_hex(BOASTFUL_PNG)), ERR_PARSE_ERROR);
	EXPECT_TRUE(reports.has("The PNG image claims a size that can't be right."));
}

TEST_F(ImageFiles, PacksWithoutLoss) {
	const Ref<Image> image(memnew(Image(1, 1, false, Image::FORMAT_L8)));
	image->fill(Color(1, 1, 1));
	const PoolVector<uint8_t> packed = Image::lossless_packer(image);
	EXPECT_EQ(text_of(packed).substr(0, 12), "PNG \x89PNG\r\n\x1a\n");
	EXPECT_EQ(bytes_of(Image::lossless_unpacker(packed)->get_data()), Bytes{ 255 });
	EXPECT_EQ(reports.take(), "");
	EXPECT_TRUE(Image::lossless_unpacker(from_hex("504e47")).is_null());
	EXPECT_TRUE(Image::lossless_unpacker(from_hex("504e4709")).is_null());
	EXPECT_TRUE(Image::lossless_unpacker(from_hex("504e4720")).is_null());
}

TEST_F(ImageFiles, SavingKeepsTheOldFileWhenItFails) {
	const Ref<Image> image(memnew(Image(1, 1, false, Image::FORMAT_L8)));
	EXPECT_EQ(image->save_png(dir.path("a.png")), OK);
	const Ref<Image> read(memnew(Image));
	EXPECT_EQ(read->load(dir.path("a.png")), OK);
	EXPECT_EQ(reports.take(), "");
	EXPECT_NE(image->save_png(dir.path("missing/a.png")), OK);
	EXPECT_TRUE(reports.has("Can't save PNG at path: '"));
	const std::string old = dir.read("a.png");
	EXPECT_NE(Ref<Image>(memnew(Image))->save_png(dir.path("a.png")), OK);
	EXPECT_EQ(dir.read("a.png"), old);
	EXPECT_EQ(dir.list(), "a.png");
}

TEST_F(ImageFiles, LoadersAreAskedInTurn) {
	dir.write("a.FAKE", "xyz");
	const Ref<Image> image(memnew(Image));
	FakeLoader first(ERR_FILE_UNRECOGNIZED), second(OK);
	EXPECT_EQ(ImageLoader::load_image(dir.path("a.FAKE"), image), OK);
	EXPECT_EQ(first.read + second.read, "xx");
	EXPECT_TRUE(reports.has("Error loading image: "));

	// Another failure is the last word; an open file stays open and is read from where it stands.
	first.result = ERR_FILE_CORRUPT;
	const FileAccessRef file(FileAccess::open(dir.path("a.FAKE"), FileAccess::READ));
	file->seek(1);
	EXPECT_EQ(ImageLoader::load_image("b.fake", image, file.ptr()), ERR_FILE_CORRUPT);
	EXPECT_EQ(first.read + second.read, "xyx");
	EXPECT_TRUE(file->is_open());

	reports.take();
	EXPECT_EQ(ImageLoader::load_image("b.other", image, file.ptr()), ERR_FILE_UNRECOGNIZED);
	EXPECT_EQ(reports.take(), "");
	EXPECT_EQ(ImageLoader::load_image(dir.path("missing.png"), image), ERR_FILE_NOT_FOUND);
	EXPECT_EQ(ImageLoader::load_image(dir.path("a.FAKE"), Ref<Image>()), ERR_INVALID_PARAMETER);
}

TEST_F(ImageFiles, ImagesAreResourcesBehindAHeader) {
	const std::string png = text_of(from_hex(GREY_PNG));
	const struct {
		std::string file;
		Error error;
	} cases[] = {
		{ "ZBIM" + little_endian(3, 4) + "PNG" + png, OK },
		{ "ZBIM" + little_endian(3, 4) + "png" + png.substr(0, 50), ERR_FILE_CORRUPT },
		{ "ZBIM" + little_endian(3, 4) + "gif" + png, ERR_FILE_UNRECOGNIZED },
		{ "ZBIM" + little_endian(0xffffffff, 4) + "png" + png, ERR_FILE_UNRECOGNIZED },
		{ "ZBIN" + little_endian(3, 4) + "png" + png, ERR_FILE_UNRECOGNIZED },
		{ "ZB", ERR_FILE_UNRECOGNIZED },
	};
	const Ref<ResourceFormatLoaderImage> loader(memnew(ResourceFormatLoaderImage));
	for (const auto &test : cases) {
		dir.write("a.image", test.file);
		Error err = FAILED;
		const Ref<Image> image = loader->load(dir.path("a.image"), "", &err);
		EXPECT_EQ(err, test.error) << (&test - cases);
		EXPECT_EQ(image.is_valid(), test.error == OK);
	}
	EXPECT_EQ(loader->get_resource_type("a.IMAGE"), "Image");
	EXPECT_EQ(loader->get_resource_type("a.png"), "");
}
