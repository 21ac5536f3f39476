/*
 * Checks Image by building small pictures from lists of byte values, running an operation and
 * comparing the raw bytes that come out. Most tests walk a table of cases and print the row or
 * format when one fails. Pixels are read and written between lock() and unlock(), while creating,
 * resizing, cropping and making mipmaps are refused during a lock, so the order of these calls
 * matters throughout. Refused calls are checked twice: by the messages gathered in Reports, which
 * take() hands over and clears, and by the image staying as it was.
 */
#include "core/image/image.h"
#include "core/math/half_float.h"
#include "core/object/class_db.h"
#include "tests/reports.h"

#include <functional>
#include <gtest/gtest.h>

namespace {

using Bytes = std::vector<int>;

PoolVector<uint8_t> to_pool(const Bytes &p_bytes) {
	PoolVector<uint8_t> pool;
	for (const int byte : p_bytes) {
		pool.push_back(uint8_t(byte));
	}
	return pool;
}

Bytes from_pool(const PoolVector<uint8_t> &p_pool) {
	const PoolVector<uint8_t>::Read r = p_pool.read();
	// The bytes are copied out while the read access is still held, so the result does not depend
	// on the pool afterwards.
	return Bytes(r.begin(), r.end());
}

Bytes bytes_of(const Ref<Image> &p_image) { return from_pool(p_image->get_data()); }

// The list must hold exactly the bytes of one level without mipmaps, or the image rejects it.
Ref<Image> make(int p_width, int p_height, Image::Format p_format, const Bytes &p_bytes) {
	return Ref<Image>(memnew(Image(p_width, p_height, false, p_format, to_pool(p_bytes))));
}

// Grey pixels, each with its own value, counted from 1.
Ref<Image> make_numbered(int p_width, int p_height) {
	Bytes bytes(p_width * p_height);
	for (size_t i = 0; i < bytes.size(); ++i) {
		// Starting at 1 keeps 0 free to mean "nothing written here". Above 255 pixels the values
		// would wrap in to_pool().
		bytes[i] = int(i) + 1;
	}
	return make(p_width, p_height, Image::FORMAT_L8, bytes);
}

} // namespace

// Excess bits are dropped, not rounded: 65535 becomes 65504, the largest finite half, instead of
// infinity. The step above 1 is 1/1024, about 0.00098, so 1.0009 falls back to 1.
TEST(Image, HalfFloatsAreCutOffAndReadExactly) {
	const struct {
		float value;
		uint16_t half;
		float back;
	} cases[] = {
		{ 1, 0x3c00, 1 },
		{ -2, 0xc000, -2 },
		{ 0.00001f, 0, 0 },
		{ 65535, 0x7bff, 65504 },
		{ 70000, 0x7c00, INFINITY },
		{ 1.0009f, 0x3c00, 1 },
	};
	for (const auto &test : cases) {
		EXPECT_EQ(float_to_half(test.value), test.half) << test.value;
		EXPECT_EQ(half_to_float(test.half), test.back) << test.value;
	}
	// Writing turns tiny values into 0, as 0.00001 above shows, but halves below the normal range
	// must still be read: 0x0001 is the smallest of them, and 0x83ff the largest with its sign
	// set.
	EXPECT_EQ(half_to_float(0x0001), std::ldexp(1.0f, -24));
	EXPECT_EQ(half_to_float(0x83ff), -1023 * std::ldexp(1.0f, -24));
	// NaN differs from itself, so it cannot be a row of the table.
	EXPECT_TRUE(std::isnan(half_to_float(float_to_half(NAN))));
}

TEST(Image, LevelsFollowEachOther) {
	const struct {
		int width;
		int height;
		Image::Format format;
		// Bytes of the first level. 16384 x 16384 pixels of 16 bytes need 4 GiB, more than an int
		// holds, and the answer stops at INT32_MAX instead of wrapping.
		int size;
		// Levels below the first one, down to 1 x 1. Halving rounds down, so 3 x 5 goes to 1 x 2
		// and then 1 x 1.
		int levels;
		// Bytes of the first level and its mipmaps together. For 64 x 64 in DXT1 that is 2048 +
		// 512 + 128 + 32 + 8 + 8 + 8 = 2744: levels smaller than 4 x 4 still take a whole block of
		// 8 bytes.
		int chain;
	} cases[] = {
		{ 256, 128, Image::FORMAT_RGBA8, 131072, 8, 174764 },
		{ 64, 64, Image::FORMAT_DXT1, 2048, 6, 2744 },
		{ 3, 5, Image::FORMAT_RGB8, 45, 2, 54 },
		{ 1, 1, Image::FORMAT_DXT1, 8, 0, 8 },
		{ 1, 1, Image::FORMAT_PVRTC2, 4, 0, 4 },
		{ 16384, 16384, Image::FORMAT_RGBAF, INT32_MAX, 14, INT32_MAX },
	};
	for (const auto &test : cases) {
		EXPECT_EQ(Image::get_image_data_size(test.width, test.height, test.format), test.size);
		EXPECT_EQ(Image::get_image_data_size(test.width, test.height, test.format, true), test.chain);
		EXPECT_EQ(Image::get_image_full_mipmap_count(test.width, test.height, test.format), test.levels);
	}

	Reports reports;
	const Ref<Image> small(memnew(Image(16, 16, true, Image::FORMAT_PVRTC2)));
	// Two bits a pixel with at least 4 bytes a level: 64 + 16 + 4 + 4 + 4.
	EXPECT_EQ(small->get_data().size(), 92);
	EXPECT_EQ(small->get_mipmap_offset(2), 96);
	EXPECT_EQ(Image::get_image_mipmap_offset(16, 16, Image::FORMAT_PVRTC2, 2), 80);
	// With mipmaps present the first level is dropped and the rest moves up, which leaves the 8 x
	// 8 chain of 28 bytes.
	small->shrink_x2();
	EXPECT_EQ(small->get_data().size(), Image::get_image_data_size(8, 8, Image::FORMAT_PVRTC2, true));
	EXPECT_EQ(reports.take(), "");
	// Three mipmaps are left, so 3 is the last valid index; beyond it the answer is -1 and a
	// report.
	EXPECT_EQ(small->get_mipmap_offset(4), -1);
	EXPECT_EQ(reports.take(), "Image::get_mipmap_offset: Index p_mipmap = 4 is out of bounds (get_mipmap_count() + 1 = 4).");
}

TEST(Image, OnlyFittingDataMakesAnImage) {
	Reports reports;
	const Silence silence;
	const Ref<Image> image = make(1, 1, Image::FORMAT_R8, { 7 });
	// Takes the format as an int so that values outside the enum can be tried. The last number is
	// how many zero bytes are passed, and the reports are emptied for the next call.
	const auto create = [&](int p_width, int p_height, int p_format, int p_bytes) {
		image->create(p_width, p_height, false, Image::Format(p_format), to_pool(Bytes(p_bytes)));
		return reports.take();
	};
	EXPECT_NE(create(0, 1, 0, 1).find("Image width must be greater than 0."), std::string::npos);
	EXPECT_NE(create(1, 16385, 0, 1).find("Image height cannot be greater than 16384."), std::string::npos);
	EXPECT_NE(create(2, 2, Image::FORMAT_RGB8, 11).find("The image needs 12 bytes of data, but was given 11."), std::string::npos);
	EXPECT_NE(create(2, 2, 99, 0), "");
	// The form without data has to refuse a size that does not fit into an int as well.
	image->create(16384, 16384, false, Image::FORMAT_RGBAF);
	EXPECT_FALSE(reports.empty());
	reports.take();
	image->lock();
	EXPECT_NE(create(1, 1, 0, 1).find("Cannot create image when it is locked."), std::string::npos);
	// Taking over another image's contents counts as a change too, so the lock forbids it.
	image->copy_internals_from(make(1, 1, Image::FORMAT_R8, { 8 }));
	EXPECT_NE(reports.take(), "");
	image->unlock();
	// One look at the end covers the failures above: had one of them changed the image before
	// giving up, the 7 or the format would be gone.
	EXPECT_EQ(bytes_of(image), Bytes{ 7 });
	EXPECT_EQ(image->get_format(), Image::FORMAT_R8);
}

TEST(Image, StoresItselfInADictionary) {
	Reports reports;
	const Silence silence;
	const Ref<Image> image = make(2, 1, Image::FORMAT_RGBA8, { 1, 2, 3, 4, 5, 6, 7, 8 });
	const Dictionary stored = image->get("data");
	// The order of the keys is part of what is compared, not just their presence.
	EXPECT_EQ(String(Variant(stored.keys())), "[width, height, format, mipmaps, data]");
	EXPECT_EQ(stored.get_valid("format"), Variant("RGBA8"));

	const Ref<Image> other(memnew(Image));
	other->set("data", stored);
	EXPECT_EQ(bytes_of(other), bytes_of(image));

	// Each row spoils one entry of a good dictionary. A value of NIL means that the key is taken
	// out.
	const struct {
		const char *key;
		Variant value;
		const char *report;
	} damages[] = {
		{ "format", "rgba8", "Image::_set_data: Condition \"ddformat == FORMAT_MAX\" is true." },
		{ "width", 3, "Image::create: Condition \"p_data.size() != size\" is true.: The image needs 12 bytes of data, but was given 8." },
		{ "mipmaps", Variant(), "Image::_set_data: Condition \"!p_data.has(\"mipmaps\")\" is true." },
	};
	for (const auto &damage : damages) {
		// A duplicate keeps the damage of one row from reaching the next.
		Dictionary damaged = stored.duplicate();
		if (damage.value.get_type() == Variant::NIL) {
			damaged.erase(damage.key);
		} else {
			damaged[damage.key] = damage.value;
		}
		other->set("data", damaged);
		EXPECT_EQ(reports.take(), damage.report);
		// The width of 3 would need 3 * 4 = 12 bytes. It is refused before anything is stored, so
		// the 2 of the earlier good load remains.
		EXPECT_EQ(other->get_width(), 2);
	}
}

TEST(Image, PixelsOfEveryFormat) {
	const Color color(0.5, 0.9, 0.25, 1);
	const struct {
		Image::Format format;
		Color color;
		// Bytes of one pixel. Channels are limited to 0 to 1 and cut off: 0.9 * 255 = 229.5 gives
		// 229, and NaN gives 0. L8 and LA8 store the brightest channel. RGBE9995 shares one
		// exponent: 1 is stored as 256 with exponent 16, which reads back as 256 * 2^(16 - 24),
		// and 100000 is held at 511 * 128 = 65408.
		Bytes bytes;
		// What the stored bytes give back. Channels that the format lacks read as 0 and a missing
		// alpha as 1, while the grey formats repeat their value in red, green and blue.
		Color read;
	} cases[] = {
		{ Image::FORMAT_L8, Color(0.2, 0.9, 0.4), { 229 }, Color(229 / 255.0, 229 / 255.0, 229 / 255.0) },
		{ Image::FORMAT_LA8, Color(0, 1, 0, 0.5), { 255, 127 }, Color(1, 1, 1, 127 / 255.0) },
		{ Image::FORMAT_R8, color, { 127 }, Color(127 / 255.0, 0, 0) },
		{ Image::FORMAT_RG8, color, { 127, 229 }, Color(127 / 255.0, 229 / 255.0, 0) },
		{ Image::FORMAT_RGB8, Color(2, -1, NAN), { 255, 0, 0 }, Color(1, 0, 0) },
		{ Image::FORMAT_RGBA8, Color(0, 1, 0, 0), { 0, 255, 0, 0 }, Color(0, 1, 0, 0) },
		{ Image::FORMAT_RGBA4444, Color(1, 0, 0, 1), { 0x0f, 0xf0 }, Color(1, 0, 0, 1) },
		{ Image::FORMAT_RGBA5551, Color(1, 1, 1, 0.5), { 0xfe, 0xff }, Color(1, 1, 1, 0) },
		{ Image::FORMAT_RF, Color(-1, 5, 5), { 0, 0, 0x80, 0xbf }, Color(-1, 0, 0) },
		{ Image::FORMAT_RGH, Color(1, 70000, 0), { 0, 0x3c, 0, 0x7c }, Color(1, INFINITY, 0) },
		{ Image::FORMAT_RGBE9995, Color(1, 1, 1, 0), { 0, 1, 2, 0x84 }, Color(1, 1, 1) },
		{ Image::FORMAT_RGBE9995, Color(100000, -1, 0), { 0xff, 1, 0, 0xf8 }, Color(65408, 0, 0) },
		{ Image::FORMAT_RGBE9995, Color(0.5, 0, 0), { 0, 1, 0, 0x78 }, Color(0.5, 0, 0) },
		{ Image::FORMAT_RGBE9995, Color(0, 0, 0), { 0, 0, 0, 0 }, Color(0, 0, 0) },
	};
	for (const auto &test : cases) {
		const Ref<Image> image(memnew(Image(2, 2, false, test.format)));
		image->lock();
		// Fractions of a position are dropped, so 1.9 means column 1.
		image->set_pixelv(Vector2(1.9, 1), test.color);
		EXPECT_EQ(image->get_pixel(1, 1), test.read) << test.format << " " << String(image->get_pixel(1, 1)).utf8().get_data();
		image->unlock();
		// The written pixel is the last of four. The three before it must still be zero, which
		// shows that the write did not spill over.
		Bytes bytes(3 * test.bytes.size());
		bytes.insert(bytes.end(), test.bytes.begin(), test.bytes.end());
		EXPECT_EQ(bytes_of(image), bytes) << test.format;
	}

	Reports reports;
	const Silence silence;
	const Ref<Image> image = make(1, 1, Image::FORMAT_L8, { 9 });
	// Without a lock the read reports an error and returns the default colour instead of touching
	// the bytes.
	EXPECT_EQ(image->get_pixel(0, 0), Color());
	EXPECT_TRUE(reports.has("Image must be locked with 'lock()' before using get_pixel()."));
	reports.take();
	// A copy keeps its pixels, and its name.
	image->set_name("dot");
	const Ref<Image> copy = image->duplicate();
	EXPECT_TRUE(copy->get_name() == "dot");
	copy->lock();
	copy->set_pixel(0, 0, Color());
	// Outside the image: the call is reported and writes nothing. The exact comparison below also
	// shows that the valid call before it reported nothing.
	copy->set_pixel(1, 0, Color());
	EXPECT_EQ(reports.take(), "Image::set_pixel: Index p_x = 1 is out of bounds (width = 1).");
	// The duplicate may share its bytes with the original until one of them is written, so the
	// original has to be looked at again.
	EXPECT_EQ(bytes_of(image), Bytes{ 9 });
	EXPECT_EQ(bytes_of(copy), Bytes{ 0 });
}

TEST(Image, ConvertsBetweenFormats) {
	const Bytes colors = { 30, 60, 90, 10 };
	const struct {
		Image::Format from;
		Bytes bytes;
		Image::Format to;
		// Between formats of whole bytes, grey is the average of three channels, with missing ones
		// as 0: (30 + 60 + 90) / 3 = 60, and a lone red of 77 gives 77 / 3 = 25. From grey to red
		// the value is copied.
		Bytes result;
	} cases[] = {
		{ Image::FORMAT_RGBA8, colors, Image::FORMAT_L8, { 60 } },
		{ Image::FORMAT_RGBA8, colors, Image::FORMAT_LA8, { 60, 10 } },
		{ Image::FORMAT_RGBA8, colors, Image::FORMAT_RGB8, { 30, 60, 90 } },
		{ Image::FORMAT_RG8, { 10, 20 }, Image::FORMAT_RGBA8, { 10, 20, 0, 255 } },
		{ Image::FORMAT_RG8, { 10, 20 }, Image::FORMAT_L8, { 10 } },
		{ Image::FORMAT_LA8, { 77, 5 }, Image::FORMAT_RGBA8, { 77, 77, 77, 5 } },
		{ Image::FORMAT_LA8, { 77, 5 }, Image::FORMAT_R8, { 77 } },
		{ Image::FORMAT_R8, { 77 }, Image::FORMAT_LA8, { 25, 255 } },
		// The brightest channel, as soon as other formats take part.
		{ Image::FORMAT_RGBF, { 0, 0, 0x80, 0x3f, 0, 0, 0, 0, 0, 0, 0, 0 }, Image::FORMAT_L8, { 255 } },
		{ Image::FORMAT_RGBA8, { 255, 0, 0, 255 }, Image::FORMAT_RGBA4444, { 0x0f, 0xf0 } },
	};
	for (const auto &test : cases) {
		const Ref<Image> image = make(1, 1, test.from, test.bytes);
		image->convert(test.to);
		EXPECT_EQ(bytes_of(image), test.result) << test.from << " to " << test.to;
	}

	Reports reports;
	const Silence silence;
	const Ref<Image> image(memnew(Image(4, 2, true, Image::FORMAT_RGBA8)));
	image->convert(Image::FORMAT_RGBAF);
	// The mipmaps are converted along with the first level, so the size is that of a whole chain.
	EXPECT_EQ(image->get_data().size(), Image::get_image_data_size(4, 2, Image::FORMAT_RGBAF, true));
	image->convert(Image::FORMAT_DXT1);
	EXPECT_TRUE(reports.has("Use compress() and decompress() instead."));
	EXPECT_EQ(reports.take().find("locked"), std::string::npos);
	// These have no mipmaps.
	image->convert(Image::FORMAT_RGBA5551);
	EXPECT_TRUE(reports.has("Cannot generate mipmaps in custom image formats."));
	EXPECT_FALSE(image->has_mipmaps());
	// 4 x 2 pixels of 2 bytes, and nothing behind them.
	EXPECT_EQ(image->get_data().size(), 16);
}

TEST(Image, TellsWhatItHolds) {
	const struct {
		Image::Format format;
		Bytes bytes;
		// Alpha of 0 and 255 alone is ALPHA_BIT, and something between makes it ALPHA_BLEND. 254
		// still passes as opaque here.
		Image::AlphaMode alpha;
		bool invisible;
		// Stricter about alpha than the field above: the row with 254 has ALPHA_NONE, yet its
		// alpha channel is detected. Equal red, green and blue count as grey, even where the pixel
		// is clear.
		Image::DetectedChannels channels;
		// The smallest rectangle around pixels whose alpha is not 0, and an empty one if there are
		// none. Formats without alpha use their whole area.
		Rect2 used;
	} cases[] = {
		{ Image::FORMAT_RGBA8, { 255, 0, 0, 255, 255, 0, 0, 255 }, Image::ALPHA_NONE, false, Image::DETECTED_R, Rect2(0, 0, 2, 1) },
		{ Image::FORMAT_RGBA8, { 9, 9, 9, 0, 9, 9, 9, 255 }, Image::ALPHA_BIT, false, Image::DETECTED_LA, Rect2(1, 0, 1, 1) },
		{ Image::FORMAT_RGBA8, { 9, 9, 9, 0, 9, 9, 9, 0 }, Image::ALPHA_BIT, true, Image::DETECTED_LA, Rect2() },
		{ Image::FORMAT_RGBA8, { 0, 9, 0, 254, 0, 9, 0, 255 }, Image::ALPHA_NONE, false, Image::DETECTED_RGBA, Rect2(0, 0, 2, 1) },
		{ Image::FORMAT_LA8, { 1, 128, 1, 0 }, Image::ALPHA_BLEND, false, Image::DETECTED_LA, Rect2(0, 0, 1, 1) },
		{ Image::FORMAT_RGBA4444, { 0x88, 0xf0, 0xff, 0xf0 }, Image::ALPHA_BLEND, false, Image::DETECTED_RGBA, Rect2(0, 0, 2, 1) },
		{ Image::FORMAT_RGBA5551, { 0, 0, 0, 0 }, Image::ALPHA_BIT, true, Image::DETECTED_LA, Rect2() },
		{ Image::FORMAT_RGBAH, { 0, 0x3c, 0, 0, 0, 0, 0, 0x38, 0, 0, 0, 0, 0, 0, 0, 0x3c }, Image::ALPHA_BLEND, false, Image::DETECTED_RGBA,
				Rect2(0, 0, 2, 1) },
		{ Image::FORMAT_RH, { 0, 0x3c, 0, 0x3c }, Image::ALPHA_NONE, false, Image::DETECTED_R, Rect2(0, 0, 2, 1) },
		{ Image::FORMAT_RG8, { 9, 9, 9, 9 }, Image::ALPHA_NONE, false, Image::DETECTED_RG, Rect2(0, 0, 2, 1) },
		{ Image::FORMAT_RGB8, { 9, 8, 9, 9, 9, 9 }, Image::ALPHA_NONE, false, Image::DETECTED_RGB, Rect2(0, 0, 2, 1) },
	};
	for (const auto &test : cases) {
		const Ref<Image> image = make(2, 1, test.format, test.bytes);
		// The rows have no names, so a failure prints the row's index, taken from its address in
		// the table.
		EXPECT_EQ(image->detect_alpha(), test.alpha) << (&test - cases);
		EXPECT_EQ(image->is_invisible(), test.invisible) << (&test - cases);
		EXPECT_EQ(image->get_detected_channels(), test.channels) << (&test - cases);
		EXPECT_EQ(image->get_used_rect(), test.used) << (&test - cases);
	}
}

// Whoever shares the bytes of a locked image keeps them as they were, and the lock stays with the image.
TEST(Image, WritesItsOwnBytesWhileLocked) {
	const Bytes pixels = { 1, 2, 3, 255, 0, 0, 0, 0, 5, 6, 7, 128, 9, 9, 9, 9 };
	const Ref<Image> other = make(2, 2, Image::FORMAT_RGBA8, pixels);
	// The first entry changes nothing and serves as the baseline. The others write to the bytes in
	// different ways, and each may have to move a locked image to bytes of its own.
	const std::function<void(Image *)> changes[] = {
		[](Image *) {},
		[&](Image *p_image) { p_image->blit_rect(other, Rect2(0, 0, 1, 1), Point2(1, 1)); },
		[&](Image *p_image) { p_image->blit_rect_mask(other, other, Rect2(0, 0, 1, 1), Point2(1, 1)); },
		[](Image *p_image) { p_image->flip_x(); },
		[](Image *p_image) { p_image->flip_y(); },
		[](Image *p_image) { p_image->fix_alpha_edges(); },
		[](Image *p_image) { p_image->premultiply_alpha(); },
		[](Image *p_image) { p_image->srgb_to_linear(); },
	};
	for (const auto &change : changes) {
		const int index = int(&change - changes);
		for (const bool has_copy : { false, true }) {
			const Ref<Image> image = make(2, 2, Image::FORMAT_RGBA8, pixels);
			image->lock();
			// The copy is made after locking, so sharing begins while the lock already points at
			// the bytes.
			Ref<Image> copy = has_copy ? image->duplicate() : Ref<Resource>();
			change(image.ptr());
			image->set_pixel(0, 0, Color(1, 1, 1, 1));
			if (has_copy) {
				EXPECT_EQ(bytes_of(copy), pixels) << index;
				// Once the copy is gone the sharing ends, and the next write must still land in
				// the bytes that the image holds now.
				copy.unref();
			}
			image->set_pixel(1, 0, Color(1, 0, 1, 0));
			EXPECT_EQ(image->get_pixel(0, 0), Color(1, 1, 1, 1)) << index;
			// A duplicate does not inherit the lock: a locked image would answer ERR_LOCKED.
			EXPECT_EQ(Ref<Image>(image->duplicate())->generate_mipmaps(), OK);
			image->unlock();
			Bytes written = bytes_of(image);
			// Both pixels of the upper row were overwritten after the change, so that row is the
			// same for each entry. The lower row differs and is cut away.
			written.resize(8);
			EXPECT_EQ(written, (Bytes{ 255, 255, 255, 255, 255, 0, 255, 0 })) << index;
		}
	}
}

TEST(Image, ChangesItsColors) {
	const Bytes half = { 255, 128, 0, 128 };
	Ref<Image> image = make(1, 1, Image::FORMAT_RGBA8, half);
	image->premultiply_alpha();
	// 255 * 128 / 256 = 127.5 is cut to 127, and 128 * 128 / 256 is 64. The alpha itself is kept.
	EXPECT_EQ(bytes_of(image), (Bytes{ 127, 64, 0, 128 }));

	image = make(1, 2, Image::FORMAT_RGBA8, { 128, 12, 13, 77, 0, 64, 255, 1 });
	image->srgb_to_linear();
	// The curve is steep at the dark end: 12 still becomes 0 and 13 becomes 1. Alpha, here 77 and
	// 1, is not a colour and passes unchanged.
	EXPECT_EQ(bytes_of(image), (Bytes{ 55, 0, 1, 77, 0, 13, 255, 1 }));

	image = make(1, 1, Image::FORMAT_RGB8, { 10, 20, 30 });
	image->normalmap_to_xy();
	// Green comes first and red second, and blue is dropped.
	EXPECT_EQ(bytes_of(image), (Bytes{ 20, 10 }));

	image = make(2, 1, Image::FORMAT_L8, { 9, 9 });
	image->bumpmap_to_normalmap();
	// Equal heights have no slope, so the normal points straight out: 0, 0, 1 is stored as 127,
	// 127, 255.
	EXPECT_EQ(bytes_of(image), (Bytes{ 127, 127, 255, 255, 127, 127, 255, 255 }));

	image.instance();
	image->create(2, 1, false, Image::FORMAT_RGBE9995);
	image->lock();
	image->set_pixel(0, 0, Color(1, 1, 1));
	image->set_pixel(1, 0, Color(0.0031, 0, 0));
	// Dark values follow the straight part of the sRGB curve: 0.0031 * 12.92 * 255 is about 10.2,
	// stored as 10.
	EXPECT_EQ(bytes_of(image->rgbe_to_srgb()), (Bytes{ 255, 255, 255, 10, 0, 0 }));

	// Only the four nearest pixels take the colour, and their alpha stays.
	Bytes row(40);
	row[0] = 200;
	row[3] = 255;
	image = make(10, 1, Image::FORMAT_RGBA8, row);
	image->fix_alpha_edges();
	// Pixels 5 to 9 are too far from the opaque one and stay black.
	for (const int x : { 1, 2, 3, 4 }) {
		row[x * 4] = 200;
	}
	EXPECT_EQ(bytes_of(image), row);

	// A compressed image is left alone.
	Reports reports;
	const Silence silence;
	image->create(4, 4, false, Image::FORMAT_DXT1, to_pool({ 1, 2, 3, 4, 5, 6, 7, 8 }));
	image->normalmap_to_xy();
	EXPECT_EQ(bytes_of(image), (Bytes{ 1, 2, 3, 4, 5, 6, 7, 8 }));
}

TEST(Image, Resizes) {
	const struct {
		int width;
		int height;
		Bytes bytes;
		int new_width;
		int new_height;
		Image::Interpolation interpolation;
		// Bilinear samples lie at pixel centres: for 2 to 4 pixels they fall at -0.25, 0.25, 0.75
		// and 1.25, which gives 0, 63, 191 and 255 after holding the ends and cutting off. Lanczos
		// may overshoot, as 118 shows, and is held at 0 below.
		Bytes result;
	} cases[] = {
		{ 3, 1, { 10, 20, 30 }, 2, 1, Image::INTERPOLATE_NEAREST, { 10, 20 } },
		{ 3, 1, { 10, 20, 30 }, 5, 1, Image::INTERPOLATE_NEAREST, { 10, 10, 20, 20, 30 } },
		{ 2, 1, { 0, 255 }, 4, 1, Image::INTERPOLATE_BILINEAR, { 0, 63, 191, 255 } },
		{ 2, 1, { 0, 255 }, 4, 1, Image::INTERPOLATE_TRILINEAR, { 0, 63, 191, 255 } },
		{ 4, 1, { 0, 0, 200, 200 }, 2, 1, Image::INTERPOLATE_TRILINEAR, { 0, 200 } },
		{ 2, 2, { 200, 200, 200, 200 }, 3, 3, Image::INTERPOLATE_CUBIC, { 226, 213, 213, 213, 200, 200, 213, 200, 200 } },
		{ 3, 2, { 7, 7, 7, 7, 7, 7 }, 2, 3, Image::INTERPOLATE_LANCZOS, { 7, 7, 7, 7, 7, 7 } },
		{ 2, 1, { 0, 100 }, 4, 1, Image::INTERPOLATE_LANCZOS, { 0, 23, 77, 118 } },
	};
	for (const auto &test : cases) {
		const Ref<Image> image = make(test.width, test.height, Image::FORMAT_R8, test.bytes);
		image->resize(test.new_width, test.new_height, test.interpolation);
		EXPECT_EQ(bytes_of(image), test.result) << (&test - cases);
	}
	// Falling values are rounded down too.
	Ref<Image> image = make(2, 2, Image::FORMAT_L8, { 1, 1, 0, 10 });
	image->resize(5, 5);
	// Index 6 is column 1 of row 1 in the new 5 x 5 image, whose value falls just short of 1.
	EXPECT_EQ(bytes_of(image)[6], 0);

	// Floats and halves take the same way as bytes.
	for (const Image::Format format : { Image::FORMAT_RGBF, Image::FORMAT_RGBAH, Image::FORMAT_RGBA4444 }) {
		for (int interpolation = 0; interpolation <= Image::INTERPOLATE_LANCZOS; ++interpolation) {
			// A new image for each turn also gets rid of the lock that the previous turn left
			// behind.
			image.instance();
			image->create(6, 5, true, Image::FORMAT_RGBF);
			image->fill(Color(1, 0, 0.2));
			image->generate_mipmaps();
			const Silence silence;
			image->convert(format);
			image->resize(4, 3, Image::Interpolation(interpolation));
			// Read back as floats, so that one tolerance serves the three formats. 0.07 is just
			// above 1/15, the step of a channel with 4 bits.
			image->convert(Image::FORMAT_RGBF);
			image->lock();
			const Color middle = image->get_pixel(2, 2);
			// Packed channels lose up to a fifteenth.
			EXPECT_NEAR(middle.r, 1, 0.07) << format << " " << interpolation;
			EXPECT_NEAR(middle.b, 0.2, 0.07) << format << " " << interpolation;
		}
	}

	const struct {
		int width;
		int height;
		bool square;
		Vector2 size;
	} powers[] = { { 100, 60, false, Vector2(128, 64) }, { 100, 60, true, Vector2(128, 128) }, { 64, 64, true, Vector2(64, 64) } };
	for (const auto &test : powers) {
		// The loops above leave the image locked, and a locked image can be neither created anew
		// nor resized.
		image->unlock();
		image->create(test.width, test.height, false, Image::FORMAT_L8);
		// Sides go up to the next power of two and stay if they are one already. With square set,
		// both take the larger: 100 x 60 becomes 128 x 128.
		image->resize_to_po2(test.square);
		EXPECT_EQ(image->get_size(), test.size);
	}

	Reports reports;
	const Silence silence;
	image->resize(16385, 1);
	EXPECT_TRUE(reports.has("Image::resize: Condition \"p_width > MAX_WIDTH\" is true.: Image width cannot be greater than 16384."));
	// No interpolation has the number 7, and the size must survive this call as well.
	image->resize(3, 3, Image::Interpolation(7));
	image->lock();
	image->resize(3, 3);
	EXPECT_TRUE(reports.has("Cannot resize image when it is locked."));
	EXPECT_EQ(image->get_size(), Vector2(64, 64));
}

TEST(Image, TrilinearResizingMixesTwoLevels) {
	Bytes bytes(256 * 256, 0);
	const Ref<Image> image = make(256, 256, Image::FORMAT_R8, bytes);
	image->generate_mipmaps();
	// Levels 1 and 2 get values of their own.
	PoolVector<uint8_t> data = image->get_data();
	// Level 1 follows the 256 * 256 = 65536 bytes of the first level and has 128 * 128 = 16384
	// bytes. Level 2 stays 0.
	for (int i = 65536; i < 65536 + 16384; ++i) {
		data.set(i, 200);
	}
	image->create(256, 256, true, Image::FORMAT_R8, data);
	const Ref<Image> half = image->duplicate();
	half->resize(128, 128, Image::INTERPOLATE_TRILINEAR);
	// Exactly half the size is level 1 alone, with nothing mixed in.
	EXPECT_EQ(half->get_data()[0], 200);
	image->resize(96, 96, Image::INTERPOLATE_TRILINEAR);
	// 256 / 96 is 2.67, whose logarithm to base 2 is 1.415. Level 1 therefore weighs 0.585, or 149
	// of 256 parts, and level 2 adds 0.
	EXPECT_EQ(image->get_data()[0], 200 * 149 / 256);
	EXPECT_EQ(image->get_data().size(), Image::get_image_data_size(96, 96, Image::FORMAT_R8, true));
}

TEST(Image, HalvesItselfForMipmaps) {
	Ref<Image> image = make(5, 3, Image::FORMAT_L8, { 1, 1, 10, 20, 99, 2, 2, 30, 40, 99, 99, 99, 99, 99, 99 });
	EXPECT_EQ(image->generate_mipmaps(), OK);
	const Bytes with_levels = bytes_of(image);
	// Skips the 5 * 3 bytes of the first level. The odd last column and row are left out, and
	// averages round half up: (1 + 1 + 2 + 2) / 4 = 1.5 gives 2, and (2 + 25) / 2 = 13.5 gives 14.
	EXPECT_EQ(Bytes(with_levels.begin() + 15, with_levels.end()), (Bytes{ 2, 25, 14 }));
	image->shrink_x2();
	EXPECT_EQ(bytes_of(image), (Bytes{ 2, 25, 14 }));
	image->clear_mipmaps();
	EXPECT_EQ(bytes_of(image), (Bytes{ 2, 25 }));

	image = make_numbered(3, 3);
	// Without mipmaps the halves are computed: 1, 2, 4 and 5 average to 3.
	image->shrink_x2();
	EXPECT_EQ(bytes_of(image), Bytes{ 3 });

	// Normals are made as long as they were.
	image.instance();
	image->create(2, 1, false, Image::FORMAT_RGBF);
	image->lock();
	image->set_pixel(0, 0, Color(3, 0, 4));
	image->set_pixel(1, 0, Color(3, 0, 4));
	image->unlock();
	// The average (3, 0, 4) has length 5 and is divided by it, which gives (0.6, 0, 0.8).
	image->generate_mipmaps(true);
	// get_pixel() reads the first level, so the mipmap has to become that level to be looked at.
	image->shrink_x2();
	image->lock();
	EXPECT_TRUE(image->get_pixel(0, 0).is_equal_approx(Color(0.6, 0, 0.8)));
	image->unlock();

	Reports reports;
	const Silence silence;
	image->shrink_x2();
	EXPECT_EQ(reports.take(), "Image::shrink_x2: Condition \"new_img.size() == 0\" is true.");
	// A width of 1 halves to 0, so a narrow image cannot shrink even though its height could.
	image = make_numbered(1, 4);
	image->shrink_x2();
	EXPECT_EQ(reports.take(), "Image::shrink_x2: Condition \"new_img.size() == 0\" is true.");
	image->lock();
	EXPECT_EQ(image->generate_mipmaps(), ERR_LOCKED);
	EXPECT_FALSE(image->has_mipmaps());
	image->unlock();
	image->create(1, 1, false, Image::FORMAT_RGBA4444);
	EXPECT_EQ(image->generate_mipmaps(), ERR_UNAVAILABLE);
}

TEST(Image, CopiesRegions) {
	// Beyond the range of a 32-bit int, so converting such a coordinate without limiting it first
	// would be undefined.
	const float far = 3e9;
	const struct {
		Rect2 from;
		Vector2 to;
		// Of a 5 x 2 image, 0 where nothing was written.
		Bytes result;
	} cases[] = {
		{ Rect2(0, 0, 4, 2), Vector2(1, 0), { 0, 1, 2, 3, 4, 0, 5, 6, 7, 8 } },
		{ Rect2(1.9, 1, 2.9, 1), Vector2(0, 1), { 0, 0, 0, 0, 0, 6, 7, 0, 0, 0 } },
		// The target takes the place of the source position.
		{ Rect2(0, 0, 4, 2), Vector2(-2, 0), { 3, 4, 0, 0, 0, 7, 8, 0, 0, 0 } },
		{ Rect2(2, 0, 2, 1), Vector2(-0.5, 0), { 1, 2, 0, 0, 0, 0, 0, 0, 0, 0 } },
		// A negative source position moves the target.
		{ Rect2(-3, 0, 5, 1), Vector2(), { 0, 0, 0, 1, 2, 0, 0, 0, 0, 0 } },
		// Both: what would lie beyond the source is left out.
		{ Rect2(-3, 0, 7, 1), Vector2(-2, 0), { 0, 3, 4, 0, 0, 0, 0, 0, 0, 0 } },
		{ Rect2(4, 0, 4, 1), Vector2(), Bytes(10) },
		{ Rect2(-far, -far, 2 * far, 2 * far), Vector2(), Bytes(10) },
		{ Rect2(0, 0, far, far), Vector2(far, -far), Bytes(10) },
		{ Rect2(0, 0, NAN, 1), Vector2(NAN, 0), Bytes(10) },
	};
	const Ref<Image> source = make_numbered(4, 2);
	// The alphas are 1, 255, 0, 9 and 1, 0, 1, 1. A pixel is copied if its alpha is not 0, however
	// small, so the source values 3 and 6 are left out.
	const Ref<Image> mask = make(4, 2, Image::FORMAT_LA8, { 0, 1, 0, 255, 0, 0, 0, 9, 0, 1, 0, 0, 0, 1, 0, 1 });
	for (const auto &test : cases) {
		const Ref<Image> image(memnew(Image(5, 2, false, Image::FORMAT_L8)));
		image->blit_rect(source, test.from, test.to);
		EXPECT_EQ(bytes_of(image), test.result) << (&test - cases);
		image->fill(Color(0, 0, 0));
		image->blend_rect(source, test.from, test.to);
		for (size_t i = 0; i < test.result.size(); ++i) {
			// Grey sources are opaque, so blending should equal copying. It goes through colours,
			// though, which may cost one step.
			EXPECT_NEAR(bytes_of(image)[i], test.result[i], 1) << (&test - cases);
		}
		image->fill(Color(0, 0, 0));
		image->blit_rect_mask(source, mask, test.from, test.to);
		Bytes masked = test.result;
		for (int &value : masked) {
			value = value == 3 || value == 6 ? 0 : value;
		}
		EXPECT_EQ(bytes_of(image), masked) << (&test - cases);
	}

	// Within one image what was written is read again.
	const Ref<Image> smeared = make_numbered(3, 2);
	// Copying runs from left to right: the 1 lands in column 1 and is then read from there for
	// column 2.
	smeared->blit_rect(smeared, Rect2(0, 0, 2, 2), Vector2(1, 0));
	EXPECT_EQ(bytes_of(smeared), (Bytes{ 1, 1, 1, 4, 4, 4 }));
}

TEST(Image, BlendsAlpha) {
	const struct {
		Color under;
		Color over;
		// The last row has alphas beyond 1: 2 * (1 - 2) + 2 = 0. A resulting alpha of 0 must give
		// a clear black pixel, not a division by it.
		Color result;
	} cases[] = {
		{ Color(0, 0, 0, 1), Color(1, 0, 0, 0.5), Color(0.5, 0, 0, 1) },
		{ Color(0, 1, 0, 0), Color(1, 0, 0, 0.5), Color(1, 0, 0, 0.5) },
		{ Color(0, 1, 0, 0.5), Color(1, 0, 0, 0), Color(0, 1, 0, 0.5) },
		{ Color(1, 1, 1, 2), Color(1, 1, 1, 2), Color(0, 0, 0, 0) },
	};
	for (const auto &test : cases) {
		const Ref<Image> under(memnew(Image(1, 1, false, Image::FORMAT_RGBAF)));
		const Ref<Image> over = under->duplicate();
		under->fill(test.under);
		over->fill(test.over);
		under->blend_rect(over, Rect2(0, 0, 1, 1), Vector2());
		under->lock();
		EXPECT_EQ(under->get_pixel(0, 0), test.result);
	}

	// Bytes are what the colours that they stand for give.
	const Ref<Image> under(memnew(Image(256, 256, false, Image::FORMAT_RGBA8)));
	const Ref<Image> over = under->duplicate();
	under->lock();
	over->lock();
	// The lower alpha follows the column and the upper alpha the row, so the 65536 pixels cover
	// each pair of alpha bytes once.
	for (int i = 0; i < 256 * 256; ++i) {
		under->set_pixel(i % 256, i / 256, Color((i * 7 % 256) / 255.0, (i * 11 % 256) / 255.0, 0.3, (i % 256) / 255.0));
		over->set_pixel(i % 256, i / 256, Color((i * 13 % 256) / 255.0, 0.6, (i * 17 % 256) / 255.0, (i / 256) / 255.0));
	}
	const Ref<Image> expected = under->duplicate();
	expected->lock();
	// The first row of the upper one is clear and leaves all as it is.
	for (int i = 256; i < 256 * 256; ++i) {
		// The expected colours have to be computed before blend_rect() overwrites the lower image.
		expected->set_pixel(i % 256, i / 256, under->get_pixel(i % 256, i / 256).blend(over->get_pixel(i % 256, i / 256)));
	}
	under->blend_rect(over, Rect2(0, 0, 256, 256), Vector2());
	EXPECT_EQ(bytes_of(under), bytes_of(expected));
}

TEST(Image, CropsAndFlips) {
	Ref<Image> image = make_numbered(3, 2);
	image->flip_x();
	EXPECT_EQ(bytes_of(image), (Bytes{ 3, 2, 1, 6, 5, 4 }));
	image->flip_y();
	EXPECT_EQ(bytes_of(image), (Bytes{ 6, 5, 4, 3, 2, 1 }));
	image->crop(4, 1);
	// Cropping can also grow: the fourth column is new and filled with 0, while the second row is
	// cut away.
	EXPECT_EQ(bytes_of(image), (Bytes{ 6, 5, 4, 0 }));
	image->crop_from_point(2, 0, 3, 2);
	EXPECT_EQ(bytes_of(image), (Bytes{ 4, 0, 0, 0, 0, 0 }));
	EXPECT_EQ(bytes_of(make_numbered(3, 2)->get_rect(Rect2(1, 1, 2, 1))), (Bytes{ 5, 6 }));

	Reports reports;
	const Silence silence;
	// Start plus width does not fit into an int, and must still be seen as too large.
	image->crop_from_point(INT32_MAX, 0, INT32_MAX, 1);
	EXPECT_TRUE(reports.has("End x position cannot be greater than 16384."));
	EXPECT_TRUE(make_numbered(3, 2)->get_rect(Rect2(0, 0, 0, 1))->is_empty());
	image->lock();
	image->crop(1, 1);
	image->unlock();
	EXPECT_EQ(image->get_size(), Vector2(3, 2));
	// Leaves the image unlocked.
	image->lock();
	image->fill(Color());
	// Clears earlier messages, so the one found below can only come from set_pixel().
	reports.take();
	image->set_pixel(0, 0, Color());
	EXPECT_TRUE(reports.has("Image must be locked"));
}

TEST(Image, DoublesPixelArt) {
	// One grey of a 3 x 3 picture for each case; the result are the four pixels of the middle.
	const struct {
		Bytes bytes;
		// Upper left, upper right, lower left and lower right. The sums show the weights: (3 * 200
		// + 190) / 4 is three parts of the middle and one of its left neighbour.
		Bytes result;
	} cases[] = {
		{ Bytes(9, 50), { 50, 50, 50, 50 } },
		// Up left, up and right differ from the middle, and up from right.
		{ { 0, 0, 180, 190, 200, 100, 200, 170, 160 }, { (3 * 200 + 190) / 4, (3 * 200 + 180) / 4, 190, (400 + 170 + 160) / 4 } },
		// The same, but up is like right.
		{ { 0, 100, 180, 190, 200, 100, 200, 170, 160 }, { (1000 + 200 + 190) / 8, (400 + 600) / 8, 190, (400 + 170 + 160) / 4 } },
		// All around differ.
		{ { 0, 0, 0, 0, 255, 0, 0, 0, 0 }, { 223, 223, 223, 223 } },
		// Only the sides differ.
		{ { 80, 80, 80, 0, 80, 0, 80, 80, 80 }, { 80, 80, 80, 80 } },
		// 48 is no difference.
		{ { 100, 52, 100, 52, 100, 100, 100, 100, 100 }, { 76, 88, 88, 100 } },
	};
	for (const auto &test : cases) {
		const Ref<Image> image = make(3, 3, Image::FORMAT_L8, test.bytes);
		image->expand_x2_hq2x();
		const Bytes bytes = bytes_of(image);
		// Stops the test here on a wrong size, because the indices below would run past the end.
		ASSERT_EQ(bytes.size(), 36u);
		// The middle pixel covers columns and rows 2 and 3 of the 6 x 6 result: 2 * 6 + 2 = 14 and
		// 3 * 6 + 2 = 20.
		EXPECT_EQ((Bytes{ bytes[14], bytes[15], bytes[20], bytes[21] }), test.result) << (&test - cases);
	}

	const Ref<Image> image(memnew(Image(4, 4, true, Image::FORMAT_RGB8)));
	image->expand_x2_hq2x();
	EXPECT_EQ(image->get_size(), Vector2(8, 8));
	EXPECT_EQ(image->get_data().size(), Image::get_image_data_size(8, 8, Image::FORMAT_RGB8, true));
}

TEST(Image, SaysWhichCodecsAreMissing) {
	Reports reports;
	const Silence silence;
	const Ref<Image> image = make(1, 1, Image::FORMAT_RGBA8, { 1, 2, 3, 4 });
	// Codecs are functions that have to be registered first. The test relies on this program
	// having no ETC2 compressor.
	EXPECT_EQ(image->compress(Image::COMPRESS_ETC2, Image::COMPRESS_SOURCE_GENERIC, 1), ERR_UNAVAILABLE);
	EXPECT_EQ(reports.take(), "Image::compress: Condition \"!_image_compress_etc2_func\" is true. Returned: ERR_UNAVAILABLE");
	EXPECT_EQ(image->compress(Image::CompressMode(9), Image::COMPRESS_SOURCE_GENERIC, 1), OK);
	EXPECT_EQ(image->decompress(), ERR_UNAVAILABLE);
	EXPECT_EQ(image->save_exr("x.exr", false), ERR_UNAVAILABLE);
	// Covers the three calls above: they answer with their return value alone.
	EXPECT_EQ(reports.take(), "");
	EXPECT_EQ(image->load_tga_from_buffer(PoolVector<uint8_t>()), ERR_UNAVAILABLE);
	// The empty buffer is refused before the loader is looked for, whereas the TGA call notices
	// the missing loader first.
	EXPECT_EQ(image->load_webp_from_buffer(PoolVector<uint8_t>()), ERR_INVALID_PARAMETER);
}
