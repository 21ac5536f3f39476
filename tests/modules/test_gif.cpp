// GIF files, and the prepared animations that the module loads.
#include "core/object/class_db.h"
#include "core/resources/resource_loader.h"
#include "modules/gif/image_frames.h"
#include "modules/gif/register_types.h"
#include "scene/textures/animated_texture.h"
#include "scene/textures/sprite_frames.h"
#include "servers/visual/rasterizer/rasterizer_headless.h"
#include "servers/visual/visual_server_raster.h"
#include "tests/reports.h"
#include "tests/scene/scene_types.h"
#include "tests/temporary_dir.h"

#include <gtest/gtest.h>

namespace {

// Writes the lowest byte first, as GIF does, and drops what doesn't fit: number(258, 2) gives the
// bytes 2 and 1. Sizes above 4 are filled up with zeros.
std::string number(uint32_t p_value, int p_size = 4) {
	std::string bytes;
	for (; p_size-- > 0; p_value >>= 8) {
		bytes += char(p_value);
	}
	return bytes;
}

// Colours 0 to 3 are red, green, blue and white.
const std::string COLORS("\xff\0\0\0\xff\0\0\0\xff\xff\xff\xff", 12);

// 0x81 announces a global table of 2^(1 + 1) = 4 colours, which is what COLORS holds. The other
// two of the three bytes are the background index and the aspect ratio, both 0.
std::string screen(int p_width, int p_height, bool p_has_colors = true) {
	return "GIF89a" + number(p_width, 2) + number(p_height, 2) + (p_has_colors ? number(0x81, 3) + COLORS : number(0, 3));
}

// The disposal sits above the transparency bit: control(2, 0) writes the flags 8, control(0, 1, 1)
// writes 1. Without a transparent index the bit is clear, and the 0xff written for -1 has no
// meaning. Delays are in hundredths of a second.
std::string control(int p_disposal, int p_delay, int p_transparent = -1) {
	return "!\xf9\x04" + number(p_disposal << 2 | (p_transparent >= 0), 1) + number(p_delay, 2) + number(p_transparent, 1) + number(0, 1);
}

// Pixels are digits, in the order of the file. Codes have 3 bits, and a 4 before each keeps it so.
std::string picture(int p_left, int p_top, int p_width, const std::string &p_pixels, int p_flags = 0) {
	// With 2 bits per pixel, 4 clears the code table and 5 ends the data, so only the digits 0 to
	// 3 are pixels. Codes are packed from the lowest bit up: a single "1" becomes 4, 1, 5, that is
	// 4 + (1 << 3) + (5 << 6) = 0x14c, stored as 4c 01.
	std::string data;
	uint32_t bits = 0;
	int count = 0;
	const auto add = [&](int p_code) {
		bits |= p_code << count;
		for (count += 3; count >= 8; count -= 8, bits >>= 8) {
			data += char(bits);
		}
	};
	for (const char pixel : p_pixels) {
		add(4);
		add(pixel - '0');
	}
	add(5);
	// An odd number of codes with 3 bits each never fills whole bytes, so there is always a rest
	// to write. Everything goes into one block, whose length has to fit into a byte.
	data += char(bits);
	return "," + number(p_left, 2) + number(p_top, 2) + number(p_width, 2) + number(p_pixels.size() / p_width, 2) + number(p_flags, 1) +
			"\x02" + number(data.size(), 1) + data + number(0, 1);
}

// Gives each test an empty ImageFrames, a headless visual server and a directory of its own. Tests
// put files together from the functions above, load them and compare the text from get_pixels.
class Gif : public testing::Test {
	// Members are initialized in the order they are declared, so the headless rasterizer is
	// current before server is constructed. The comma only turns the call into an initial value.
	const bool made_current = (RasterizerHeadless::make_current(), true);

protected:
	Silence silence;
	Reports reports;
	VisualServerRaster server;
	TemporaryDir dir;
	const Ref<ImageFrames> frames{ memnew(ImageFrames) };

	static void SetUpTestSuite() {
		ClassDB::register_virtual_class<VisualServer>();
		register_gif_types();
	}
	static void TearDownTestSuite() { unregister_gif_types(); }

	// Passes the bytes on from memory, without a file. With 0 as p_max_frames all frames are
	// loaded.
	Error load(const std::string &p_file, int p_max_frames = 0) {
		PoolVector<uint8_t> data;
		data.resize(int(p_file.size()));
		std::copy(p_file.begin(), p_file.end(), data.write().ptr());
		return frames->load_gif_from_buffer(data, p_max_frames);
	}
	// A letter for each pixel, '.' for transparent ones, with spaces between frames.
	std::string get_pixels() const {
		std::string text;
		for (int i = 0; i < frames->get_frame_count(); ++i) {
			const PoolVector<uint8_t> data = frames->get_frame_image(i)->get_data();
			text += i > 0 ? " " : "";
			for (int j = 0; j < data.size(); j += 4) {
				// Pixels have four bytes, and alpha is looked at first because the colour of a
				// transparent pixel doesn't count. Red and green together are enough to tell
				// white, as COLORS has no yellow.
				text += data[j + 3] == 0 ? '.' : data[j] && data[j + 1] ? 'w' : data[j] ? 'r' : data[j + 1] ? 'g' : 'b';
			}
		}
		return text;
	}
};

} // namespace

TEST_F(Gif, ComposesFrames) {
	const std::string red = picture(0, 0, 2, "0000");
	// Disposal acts after its frame was shown. In "cleared", the green column is seen in the
	// second frame, then becomes transparent, and the blue pixel lands on "r.r." to give "b.r.";
	// "restored" brings back the red below it. The entries with own colours write the descriptor
	// by hand, with width and height at bytes 4 and 6 after the comma, and substr(10) skips the
	// one that picture made.
	const struct {
		const char *name;
		std::string records;
		const char *pixels;
	} cases[] = {
		{ "transparent", control(0, 1, 1) + picture(0, 0, 2, "0120"), "r.br" },
		{ "control serves one image", control(0, 1, 1) + picture(0, 0, 2, "0120") + picture(0, 0, 2, "0120"), "r.br rgbr" },
		{ "kept", red + picture(1, 1, 1, "1") + picture(0, 1, 1, "2"), "rrrr rrrg rrbg" },
		{ "cleared", red + control(2, 0) + picture(1, 0, 1, "11") + picture(0, 0, 1, "2"), "rrrr rgrg b.r." },
		{ "restored", red + control(3, 0) + picture(1, 0, 1, "11") + picture(0, 0, 1, "2"), "rrrr rgrg brrr" },
		{ "nothing to restore", control(3, 0) + red + picture(0, 0, 1, "2"), "rrrr b..." },
		{ "outside", picture(1, 1, 3, "012012") + picture(9, 9, 1, "0"), "...r ...r" },
		{ "own colors", "," + number(0, 8).replace(4, 1, "\2").replace(6, 1, "\2") + "\x80" + std::string(6, '\xff') + red.substr(10),
				"wwww" },
		{ "colors that aren't there",
				"," + number(0, 8).replace(4, 1, "\2").replace(6, 1, "\2") + "\x80" + std::string(6, '\xff') +
						picture(0, 0, 2, "0123").substr(10),
				"ww.." },
		{ "other extensions", "!\xfe\2hi" + number(0, 1) + red, "rrrr" },
	};
	for (const auto &test : cases) {
		EXPECT_EQ(load(screen(2, 2) + test.records + ";"), OK) << test.name;
		EXPECT_EQ(get_pixels(), test.pixels) << test.name;
	}
	// Interlaced rows are stored as 0, 8, then 4, then 2, 6, then 1, 3, 5, 7. The second digit,
	// green, therefore ends up in the last row.
	EXPECT_EQ(load(screen(1, 9) + picture(0, 0, 1, "012301230", 0x40) + ";"), OK);
	EXPECT_EQ(get_pixels(), "rgwbbwrrg");

	// The delays differ on purpose: 7 hundredths are kept as 0.07, while 0 is replaced by 0.05.
	const std::string file = screen(1, 1) + control(0, 7) + picture(0, 0, 1, "0") + control(0, 0) + picture(0, 0, 1, "1") + ";";
	EXPECT_EQ(load(file, 1), OK);
	EXPECT_EQ(get_pixels(), "r");
	dir.write("a.GIF", file);
	// A limit of -1 loads all frames just as 0 does, and the extension may be in capitals.
	EXPECT_EQ(frames->load(dir.path("a.GIF"), -1), OK);
	EXPECT_EQ(frames->get_frame_delay(0), 0.07f);
	EXPECT_EQ(frames->get_frame_delay(1), 0.05f);
	EXPECT_EQ(reports.take(), "");
}

TEST_F(Gif, RefusesDamagedFiles) {
	const std::string red = picture(0, 0, 1, "0");
	const struct {
		std::string file;
		Error error;
		int frame_count;
		const char *report;
	} cases[] = {
		{ "", ERR_INVALID_DATA, 1, "Invalid GIF data" },
		{ "PNG", ERR_FILE_UNRECOGNIZED, 0, "Unrecognized image." },
		{ "GIF", ERR_FILE_CORRUPT, 0, "Failed to read from given file" },
		{ screen(1, 1) + ";", ERR_FILE_CORRUPT, 0, "No frames found." },
		{ screen(1, 1) + red + red + picture(0, 0, 1, "0123").substr(0, 13), ERR_FILE_CORRUPT, 2, "gif_error" },
		{ screen(1, 1, false) + red + ";", ERR_FILE_CORRUPT, 0, "The GIF has no colors." },
		{ screen(0, 1) + red + ";", ERR_FILE_CORRUPT, 0, "width < 1" },
		{ screen(16385, 1) + red + ";", ERR_FILE_CORRUPT, 0, "width > Image::MAX_WIDTH" },
		{ screen(16384, 16384) + red + ";", ERR_FILE_CORRUPT, 0, "too large for its data" },
		{ screen(1, 1) + picture(0, 0, 1, "0").replace(5, 4, std::string("\0\x40\0\x40", 4)) + ";", ERR_FILE_CORRUPT, 0,
				"too large for its data" },
		{ screen(1, 1) + picture(0, 0, 1, "0").replace(5, 2, "\xff\xff") + ";", ERR_FILE_CORRUPT, 0, "image.Width > Image::MAX_WIDTH" },
	};
	for (const auto &test : cases) {
		frames->clear();
		// This frame shows whether a failed load threw away the old ones: it survives empty data,
		// but is gone once other data was looked at. The file that breaks off in its third image
		// keeps the two before it.
		frames->add_frame(Ref<Image>(memnew(Image)));
		EXPECT_EQ(load(test.file), test.error) << test.report;
		EXPECT_EQ(frames->get_frame_count(), test.frame_count) << test.report;
		EXPECT_TRUE(reports.has(test.report)) << test.report << ": " << reports.take();
		// Without this, a message from one case could satisfy the next.
		reports.take();
	}
	EXPECT_EQ(frames->load(dir.path("none.gif")), ERR_FILE_NOT_FOUND);
	// Neither file exists, so the different errors show that the extension is judged first.
	EXPECT_EQ(frames->load(dir.path("a.png")), ERR_FILE_UNRECOGNIZED);
}

TEST_F(Gif, FramesCanBeEdited) {
	for (const Size2 size : { Size2(16, 8), Size2(4, 20), Size2(1, 1) }) {
		frames->call("add_frame", Ref<Image>(memnew(Image(int(size.x), int(size.y), false, Image::FORMAT_L8))));
	}
	EXPECT_EQ(frames->get_frame_delay(0), -1);
	// The rectangle takes the largest width and the largest height, which may come from different
	// frames: 16 from the first, 20 from the second.
	EXPECT_EQ(frames->get_bounding_rect(), Rect2(0, 0, 16, 20));
	frames->remove_frame(0);
	// A frame may lose its image. It still counts as a frame, but adds nothing to the rectangle.
	frames->set_frame_image(1, Ref<Image>());
	EXPECT_EQ(frames->get_bounding_rect(), Rect2(0, 0, 4, 20));
	EXPECT_EQ(reports.take(), "");
	// Unlike set_frame_image, add_frame refuses null, so the count stays at 2 as the second report
	// says.
	frames->add_frame(Ref<Image>());
	EXPECT_EQ(frames->get_frame_delay(5), 0);
	EXPECT_TRUE(reports.has("p_image.is_null()"));
	EXPECT_TRUE(reports.has("Index p_idx = 5 is out of bounds (frames.size() = 2)."));
}

TEST_F(Gif, LoadsPreparedAnimations) {
	const std::string gif = screen(1, 1) + picture(0, 0, 1, "0") + picture(0, 0, 1, "1") + ";";
	// The size comes before the data: 2 * 2 pixels with 4 bytes each are 16.
	const std::string pixels = number(16) + std::string(16, 'x');
	const std::string sprites = "ZBSF" + number(Texture::FLAG_FILTER) + number(2) + number(2) + number(2) + pixels + pixels;
	const std::string textures = "ZBAT" + number(0) + number(2) + number(0) + number(0) + "a line\n";
	const std::string frame = dir.native("a.sframes") + "\n" + std::string("\0\0\0\x3f", 4);
	// In d.sframes the sides of 0x8000 need 2^32 bytes, which is 0 in 32 bits and would match the
	// size of 0 given there. c.sframes promises far more frames than it holds, and b.sframes lacks
	// the speed at its end.
	const struct {
		const char *name;
		std::string file;
		const char *type; // Null if it can't be loaded.
		Error error;
	} cases[] = {
		{ "a.imageframes", "ZBIMF" + number(3) + "GIF" + gif, "ImageFrames", OK },
		{ "b.imageframes", "ZBIMF" + number(3) + "png" + gif, nullptr, ERR_FILE_UNRECOGNIZED },
		{ "c.imageframes", "ZBIMF" + number(3) + "gif" + gif.substr(0, 30), nullptr, ERR_FILE_CORRUPT },
		{ "d.imageframes", "ZBIM", nullptr, ERR_FILE_UNRECOGNIZED },
		{ "a.SFRAMES", sprites + std::string("\0\0\x40\x41", 4), "SpriteFrames", OK },
		{ "b.sframes", sprites, nullptr, ERR_FILE_CORRUPT },
		{ "c.sframes", "ZBSF" + number(0) + number(0xffffffff) + number(2) + number(2) + pixels, nullptr, ERR_FILE_CORRUPT },
		{ "d.sframes", "ZBSF" + number(0) + number(1) + number(0x8000) + number(0x8000) + number(0), nullptr, ERR_FILE_CORRUPT },
		{ "a.atex", "ZBAT" + number(0) + number(0) + number(0) + number(0) + "\n", "AnimatedTexture", OK },
		// What it names is no texture.
		{ "b.atex", textures + frame + frame, nullptr, ERR_FILE_MISSING_DEPENDENCIES },
		{ "c.atex", textures, nullptr, ERR_FILE_MISSING_DEPENDENCIES },
	};
	for (const auto &test : cases) {
		dir.write(test.name, test.file);
		// Starts with an error that no case expects, so a loader that doesn't set it is noticed.
		Error err = ERR_BUG;
		const Ref<Resource> resource = ResourceLoader::load(dir.path(test.name), "", true, &err);
		EXPECT_EQ(resource.is_valid(), test.type != nullptr) << test.name;
		EXPECT_EQ(err, test.error) << test.name;
		if (resource.is_valid() && test.type) {
			EXPECT_EQ(resource->get_class(), test.type);
		}
	}

	// Reads files that the loop has written, now for their content. The speed of 12 comes from the
	// last four bytes of a.SFRAMES, the float 0x41400000.
	const Ref<ImageFrames> image_frames = ResourceLoader::load(dir.path("a.imageframes"));
	EXPECT_EQ(image_frames->get_frame_count(), 2);
	const Ref<SpriteFrames> sprite_frames = ResourceLoader::load(dir.path("a.SFRAMES"));
	EXPECT_EQ(sprite_frames->get_frame_count("default"), 2);
	EXPECT_EQ(sprite_frames->get_animation_speed("default"), 12);
	EXPECT_EQ(sprite_frames->get_frame("default", 1)->get_size(), Size2(2, 2));
	EXPECT_EQ(sprite_frames->get_frame("default", 1)->get_flags(), uint32_t(Texture::FLAG_FILTER));
}
