/*
 * Turns a DDS file into an ImageTexture. load() reads the header words, checks them and takes the
 * rest of the file as bytes; Reader then looks for a layout that fits and makes the Image. Block
 * data is copied unchanged, plain pixels go one by one through a convert function, and indexed
 * pixels are looked up in the palette. An unknown layout makes Reader::read return false, while
 * too little data gives true with a null image.
 */
#include "modules/dds/texture_loader_dds.h"

#include "core/files/file_access.h"
#include "core/formats/marshalls.h"
#include "core/object/class_db.h"
#include "core/resources/image_loader.h"
#include "core/text/print_string.h"
#include "scene/textures/texture.h"

namespace {

// What a file begins with: words of 32 bits.
enum HeaderWord {
	WORD_MAGIC = 0,
	WORD_HEADER_SIZE = 1,
	WORD_FLAGS = 2,
	WORD_HEIGHT = 3,
	WORD_WIDTH = 4,
	WORD_MIPMAP_COUNT = 7,
	WORD_FORMAT_FLAGS = 20,
	WORD_CODE = 21,
	WORD_BITS = 22,
	WORD_RED_MASK = 23,
	WORD_GREEN_MASK = 24,
	WORD_BLUE_MASK = 25,
	WORD_ALPHA_MASK = 26,
	WORD_COUNT = 32,
};

// Packs four letters into a word with the first one lowest, as get_32 yields them from the file:
// "DXT1" becomes 0x31545844. The array length of 5 counts the closing zero, so a text of another
// length doesn't compile.
constexpr uint32_t code(const char (&p_letters)[5]) {
	return uint32_t(p_letters[0]) | uint32_t(p_letters[1]) << 8 | uint32_t(p_letters[2]) << 16 | uint32_t(p_letters[3]) << 24;
}

constexpr uint32_t HEADER_SIZE = 124;
constexpr uint32_t HAS_MIPMAP_COUNT = 0x20000;

enum FormatFlags : uint32_t {
	HAS_ALPHA = 0x1,
	HAS_CODE = 0x4,
	IS_INDEXED = 0x20,
	IS_RGB = 0x40,
};

struct BlockLayout {
	uint32_t code;
	Image::Format format;
};

constexpr BlockLayout BLOCK_LAYOUTS[] = {
	{ code("DXT1"), Image::FORMAT_DXT1 },
	{ code("DXT3"), Image::FORMAT_DXT3 },
	{ code("DXT5"), Image::FORMAT_DXT5 },
	{ code("ATI1"), Image::FORMAT_RGTC_R },
	{ code("ATI2"), Image::FORMAT_RGTC_RG },
	{ code("A2XY"), Image::FORMAT_RGTC_RG },
};

void copy_2(const uint8_t *p_from, uint8_t *r_to) { memcpy(r_to, p_from, 2); }
void copy_1(const uint8_t *p_from, uint8_t *r_to) { *r_to = *p_from; }
void copy_3(const uint8_t *p_from, uint8_t *r_to) { memcpy(r_to, p_from, 3); }
void copy_4(const uint8_t *p_from, uint8_t *r_to) { memcpy(r_to, p_from, 4); }

void swap_3(const uint8_t *p_from, uint8_t *r_to) {
	r_to[0] = p_from[2];
	r_to[1] = p_from[1];
	r_to[2] = p_from[0];
}

void swap_4(const uint8_t *p_from, uint8_t *r_to) {
	swap_3(p_from, r_to);
	r_to[3] = p_from[3];
}

// The lowest three bits of each colour stay 0, so the highest value is 31 << 3 = 248. The single
// alpha bit becomes 0 or 255: 0xfc00 gives 248, 0, 0, 255.
void expand_bgr5a1(const uint8_t *p_from, uint8_t *r_to) {
	const int value = decode_uint16(p_from);
	r_to[0] = (value >> 10 & 31) << 3;
	r_to[1] = (value >> 5 & 31) << 3;
	r_to[2] = (value & 31) << 3;
	r_to[3] = value >> 15 ? 255 : 0;
}

// Green has 6 bits and moves by 2, the others have 5 and move by 3: 0xffff gives 248, 252, 248.
void expand_bgr565(const uint8_t *p_from, uint8_t *r_to) {
	const int value = decode_uint16(p_from);
	r_to[0] = (value >> 11) << 3;
	r_to[1] = (value >> 5 & 63) << 2;
	r_to[2] = (value & 31) << 3;
}

// Keeps the upper 8 of each colour's 10 bits; storing into a byte cuts off what lies above. Red
// sits in bits 20 to 29, so a shift by 22 brings its upper 8 to the bottom. Alpha 0, 1, 2 and 3
// become 0, 64, 128 and 255.
void cut_bgr10a2(const uint8_t *p_from, uint8_t *r_to) {
	const uint32_t value = decode_uint32(p_from);
	r_to[0] = value >> 22;
	r_to[1] = value >> 12;
	r_to[2] = value >> 2;
	r_to[3] = value >> 30 == 3 ? 255 : value >> 24 & 0xc0;
}

struct PixelLayout {
	uint32_t flags;
	uint32_t bits;
	uint32_t red;
	uint32_t green;
	uint32_t blue;
	// Looked at only if the flags say that there is alpha.
	uint32_t alpha;
	Image::Format format;
	// Reads bits / 8 bytes and writes one pixel of `format`, so it must fit both.
	void (*convert)(const uint8_t *p_from, uint8_t *r_to);
};

constexpr PixelLayout PIXEL_LAYOUTS[] = {
	{ IS_RGB | HAS_ALPHA, 32, 0xff0000, 0xff00, 0xff, 0xff000000, Image::FORMAT_RGBA8, swap_4 },
	{ IS_RGB | HAS_ALPHA, 32, 0xff, 0xff00, 0xff0000, 0xff000000, Image::FORMAT_RGBA8, copy_4 },
	{ IS_RGB | HAS_ALPHA, 16, 0x7c00, 0x3e0, 0x1f, 0x8000, Image::FORMAT_RGBA8, expand_bgr5a1 },
	{ IS_RGB | HAS_ALPHA, 32, 0x3ff00000, 0xffc00, 0x3ff, 0xc0000000, Image::FORMAT_RGBA8, cut_bgr10a2 },
	{ IS_RGB, 24, 0xff0000, 0xff00, 0xff, 0, Image::FORMAT_RGB8, swap_3 },
	{ IS_RGB, 24, 0xff, 0xff00, 0xff0000, 0, Image::FORMAT_RGB8, copy_3 },
	{ IS_RGB, 16, 0xf800, 0x7e0, 0x1f, 0, Image::FORMAT_RGB8, expand_bgr565 },
	{ 0, 8, 0xff, 0xff, 0xff, 0, Image::FORMAT_L8, copy_1 },
	{ HAS_ALPHA, 16, 0xff, 0xff, 0xff, 0xff00, Image::FORMAT_LA8, copy_2 },
};

class Reader {
	const uint32_t *header;
	// What follows the header.
	const uint8_t *bytes;
	int64_t size;
	int width;
	int height;

	// Images have all mipmaps or none. A file with only some of them, or with less data than it promises, gives its largest picture.
	bool _has_all_mipmaps(int64_t p_chain_size, Image::Format p_format) const {
		// Without the flag the count in the header isn't looked at, and the file is taken to hold
		// one picture.
		const uint32_t count = header[WORD_FLAGS] & HAS_MIPMAP_COUNT ? header[WORD_MIPMAP_COUNT] : 1;
		return count > 1 && count > uint32_t(Image::get_image_full_mipmap_count(width, height, p_format)) && p_chain_size <= size;
	}

	// Null when the data doesn't even hold the largest picture.
	Ref<Image> _read_blocks(Image::Format p_format) const {
		const bool mipmaps = _has_all_mipmaps(Image::get_image_data_size(width, height, p_format, true), p_format);
		const int data_size = Image::get_image_data_size(width, height, p_format, mipmaps);
		PoolVector<uint8_t> data;
		if (data_size > size || data.resize(data_size) != OK) {
			return Ref<Image>();
		}
		memcpy(data.write().ptr(), bytes, data_size);
		return memnew(Image(width, height, mipmaps, p_format, data));
	}

	// Converts the largest picture and its mipmaps in one run, as they follow each other without
	// gaps. `p_pixel_size` is what a pixel takes in the file, which may differ from its size in
	// `p_format`.
	template <typename Convert>
	Ref<Image> _read_pixels(Image::Format p_format, int p_pixel_size, const Convert &p_convert) const {
		// L8 has one byte per pixel, so its data size is the number of pixels. A 4 by 4 picture
		// alone has 16, which take 48 bytes in a file of 24 bits.
		const int64_t chain_size = int64_t(Image::get_image_data_size(width, height, Image::FORMAT_L8, true)) * p_pixel_size;
		const bool mipmaps = _has_all_mipmaps(chain_size, p_format);
		const int count = Image::get_image_data_size(width, height, Image::FORMAT_L8, mipmaps);
		PoolVector<uint8_t> data;
		if (int64_t(count) * p_pixel_size > size || data.resize(Image::get_image_data_size(width, height, p_format, mipmaps)) != OK) {
			return Ref<Image>();
		}
		{
			const PoolVector<uint8_t>::Write w = data.write();
			const int target_size = Image::get_format_pixel_size(p_format);
			const uint8_t *from = bytes;
			uint8_t *to = w.ptr();
			for (int i = 0; i < count; ++i, from += p_pixel_size, to += target_size) {
				p_convert(from, to);
			}
		}
		return memnew(Image(width, height, mipmaps, p_format, data));
	}

	// 256 colours of blue, green, red and alpha lie before the pixels.
	Ref<Image> _read_indices() {
		constexpr int PALETTE_SIZE = 256 * 4;
		if (size < PALETTE_SIZE) {
			return Ref<Image>();
		}
		const uint8_t *palette = bytes;
		// The pixels begin behind the palette, and the size checks in _read_pixels must count them
		// alone. `palette` still points to the colours for the conversions below.
		bytes += PALETTE_SIZE;
		size -= PALETTE_SIZE;
		// A single alpha other than 255 is enough for RGBA8; otherwise the alpha bytes are
		// dropped.
		for (int i = 3; i < PALETTE_SIZE; i += 4) {
			if (palette[i] != 255) {
				return _read_pixels(
						Image::FORMAT_RGBA8, 1, [palette](const uint8_t *p_from, uint8_t *r_to) { swap_4(palette + *p_from * 4, r_to); });
			}
		}
		return _read_pixels(
				Image::FORMAT_RGB8, 1, [palette](const uint8_t *p_from, uint8_t *r_to) { swap_3(palette + *p_from * 4, r_to); });
	}

public:
	Reader(const uint32_t *p_header, const uint8_t *p_bytes, int64_t p_size) :
			header(p_header), bytes(p_bytes), size(p_size), width(int(p_header[WORD_WIDTH])), height(int(p_header[WORD_HEIGHT])) {}

	// False for a layout that nobody here knows.
	bool read(Ref<Image> &r_image) {
		const uint32_t flags = header[WORD_FORMAT_FLAGS], bits = header[WORD_BITS];
		for (const BlockLayout &layout : BLOCK_LAYOUTS) {
			// The code counts only if the flags announce it. One that isn't in the table falls
			// through to the layouts below.
			if (flags & HAS_CODE && header[WORD_CODE] == layout.code) {
				// A null image still counts as read, so that load() can tell a short file from an
				// unknown layout.
				r_image = _read_blocks(layout.format);
				return true;
			}
		}
		for (const PixelLayout &layout : PIXEL_LAYOUTS) {
			// HAS_ALPHA is part of the test even for layouts without it, so that a file with alpha
			// can't match one of those and lose its alpha. The file's alpha mask is compared only
			// when that flag is set.
			if ((flags & (layout.flags | HAS_ALPHA)) == layout.flags && bits == layout.bits && header[WORD_RED_MASK] == layout.red &&
					header[WORD_GREEN_MASK] == layout.green && header[WORD_BLUE_MASK] == layout.blue &&
					(!(flags & HAS_ALPHA) || header[WORD_ALPHA_MASK] == layout.alpha)) {
				r_image = _read_pixels(layout.format, int(bits / 8), layout.convert);
				return true;
			}
		}
		if (flags & IS_INDEXED && bits == 8) {
			r_image = _read_indices();
			return true;
		}
		return false;
	}
};

} // namespace

Ref<Resource> ResourceFormatDDS::load(const String &p_path, const String &p_original_path, Error *r_error) {
	Error unused;
	Error &err = r_error ? *r_error : unused;
	err = ERR_CANT_OPEN;
	const FileAccessRef file(FileAccess::open(p_path, FileAccess::READ));
	if (!file) {
		return Ref<Resource>();
	}
	// Stands for every failure from here on, until the texture is made.
	err = ERR_FILE_CORRUPT;

	uint32_t header[WORD_COUNT];
	for (uint32_t &word : header) {
		word = file->get_32();
	}
	const uint32_t width = header[WORD_WIDTH], height = header[WORD_HEIGHT];
	// The sizes are compared unsigned, before Reader turns them into int, so that a huge one can't
	// become negative there.
	FAIL_IF_V(header[WORD_MAGIC] != code("DDS ") || header[WORD_HEADER_SIZE] != HEADER_SIZE || width == 0 || height == 0 ||
					width > uint32_t(Image::MAX_WIDTH) || height > uint32_t(Image::MAX_HEIGHT),
			Ref<Resource>(), "Invalid or unsupported DDS texture file '" + p_path + "'.");

	PoolVector<uint8_t> data;
	if (ImageFormatLoader::read_rest(file.ptr(), data) != OK) {
		return Ref<Resource>();
	}
	Ref<Image> image;
	// Reader keeps only the pointer, so this access has to last until the image is read.
	const PoolVector<uint8_t>::Read r = data.read();
	if (!Reader(header, r.ptr(), data.size()).read(image)) {
		print_line(vformat("unrecognized fourcc %x format_flags: %x - rgbbits %d", header[WORD_CODE], header[WORD_FORMAT_FLAGS],
						   header[WORD_BITS]) +
				vformat(" - red_mask %x green mask %x blue mask %x alpha mask %x", header[WORD_RED_MASK], header[WORD_GREEN_MASK],
						header[WORD_BLUE_MASK], header[WORD_ALPHA_MASK]));
		FAIL_NOW_V(Ref<Resource>(), "Unrecognized or unsupported color layout in DDS '" + p_path + "'.");
	}
	FAIL_IF_V(image.is_null() || image->is_empty(), Ref<Resource>(), "The DDS texture file '" + p_path + "' ends too early.");

	const Ref<ImageTexture> texture(memnew(ImageTexture));
	texture->create_from_image(image);
	err = OK;
	return texture;
}

bool ResourceFormatDDS::handles_type(const String &p_type) const { return ClassDB::is_parent_class(p_type, "Texture"); }

// Judges by the extension alone, in upper or lower case, without opening the file.
String ResourceFormatDDS::get_resource_type(const String &p_path) const {
	return p_path.get_extension().to_lower() == "dds" ? "ImageTexture" : "";
}
