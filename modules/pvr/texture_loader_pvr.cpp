/*
 * Reads PVR files into textures and converts images to and from PVRTC. `load` checks the header,
 * looks up the pixel format in `PIXEL_FORMATS`, decides whether the data suffices for mipmaps and
 * builds the texture, leaving compressed data compressed. `_pvrtc_decompress` and
 * `_pvrtc4_compress` are reached through function pointers in `Image`. Both prepare their result
 * in separate buffers and replace the image's contents at the end, so giving up before that leaves
 * it as it was.
 */
#include "modules/pvr/texture_loader_pvr.h"

#include "core/files/file_access.h"
#include "core/object/class_db.h"
#include "core/resources/image_loader.h"
#include "libraries/pvrtc/pvrtc_decoder.h"
#include "libraries/pvrtc/pvrtc_encoder.h"
#include "scene/textures/texture.h"

// In the lowest byte of the flags, which also tell whether PVRTC has alpha.
static constexpr uint32_t FLAG_ALPHA = 0x8000;

// The two formats of a row differ for PVRTC alone; elsewhere the alpha flag changes nothing. Flags
// of 0x0d give `FORMAT_PVRTC4`, 0x800d `FORMAT_PVRTC4A`, and 0x8005 the same `FORMAT_RGBA8` as
// 0x05.
static constexpr struct {
	uint8_t code;
	Image::Format format;
	Image::Format format_with_alpha;
} PIXEL_FORMATS[] = {
	{ 0x04, Image::FORMAT_RGB8, Image::FORMAT_RGB8 },
	{ 0x05, Image::FORMAT_RGBA8, Image::FORMAT_RGBA8 },
	{ 0x0c, Image::FORMAT_PVRTC2, Image::FORMAT_PVRTC2A },
	{ 0x0d, Image::FORMAT_PVRTC4, Image::FORMAT_PVRTC4A },
	{ 0x12, Image::FORMAT_RGBA8, Image::FORMAT_RGBA8 },
	{ 0x15, Image::FORMAT_RGB8, Image::FORMAT_RGB8 },
	{ 0x16, Image::FORMAT_L8, Image::FORMAT_L8 },
	{ 0x17, Image::FORMAT_LA8, Image::FORMAT_LA8 },
	{ 0x18, Image::FORMAT_PVRTC2, Image::FORMAT_PVRTC2A },
	{ 0x19, Image::FORMAT_PVRTC4, Image::FORMAT_PVRTC4A },
	{ 0x20, Image::FORMAT_DXT1, Image::FORMAT_DXT1 },
	{ 0x21, Image::FORMAT_DXT3, Image::FORMAT_DXT3 },
	{ 0x22, Image::FORMAT_DXT3, Image::FORMAT_DXT3 },
	{ 0x23, Image::FORMAT_DXT5, Image::FORMAT_DXT5 },
	{ 0x24, Image::FORMAT_DXT5, Image::FORMAT_DXT5 },
	{ 0x36, Image::FORMAT_ETC, Image::FORMAT_ETC },
	{ 0x80, Image::FORMAT_DXT1, Image::FORMAT_DXT1 },
	{ 0x81, Image::FORMAT_DXT1, Image::FORMAT_DXT1 },
	{ 0x82, Image::FORMAT_DXT3, Image::FORMAT_DXT3 },
	{ 0x83, Image::FORMAT_DXT3, Image::FORMAT_DXT3 },
	{ 0x84, Image::FORMAT_DXT5, Image::FORMAT_DXT5 },
	{ 0x85, Image::FORMAT_DXT5, Image::FORMAT_DXT5 },
};

static Image::Format get_pixel_format(uint32_t p_flags) {
	for (const auto &entry : PIXEL_FORMATS) {
		if (entry.code == (p_flags & 0xff)) {
			return p_flags & FLAG_ALPHA ? entry.format_with_alpha : entry.format;
		}
	}
	// Stands for an unknown code; `load` refuses it.
	return Image::FORMAT_MAX;
}

ResourceFormatPVR::ResourceFormatPVR() { Image::_image_decompress_pvrtc_func = _pvrtc_decompress; }

Ref<Resource> ResourceFormatPVR::load(const String &p_path, const String &p_original_path, Error *r_error) {
	constexpr uint32_t HEADER_SIZE = 52;
	constexpr int UNUSED_WORDS = 5;

	Error unused;
	Error &err = r_error ? *r_error : unused;
	err = ERR_CANT_OPEN;
	const FileAccessRef file(FileAccess::open(p_path, FileAccess::READ));
	if (!file) {
		return Ref<Resource>();
	}
	// Covers all the early returns below; OK is set only when the texture is complete.
	err = ERR_FILE_CORRUPT;

	const uint32_t hsize = file->get_32();
	FAIL_IF_V(hsize != HEADER_SIZE, Ref<Resource>());
	// The height comes first in the file.
	const uint32_t height = file->get_32(), width = file->get_32();
	const uint32_t mipmap_count = file->get_32();
	const uint32_t flags = file->get_32();
	const uint32_t data_size = file->get_32();
	// The header is 13 words of 4 bytes: six read so far, these five, the identifier and one last
	// word make 52. All must be consumed, as `read_rest` goes on from the current position.
	for (int i = 0; i < UNUSED_WORDS; ++i) {
		file->get_32();
	}
	uint8_t pvrid[4] = {};
	file->get_buffer(pvrid, sizeof(pvrid));
	FAIL_IF_V(memcmp(pvrid, "PVR!", sizeof(pvrid)) != 0, Ref<Resource>());
	file->get_32();

	const Image::Format format = get_pixel_format(flags);
	FAIL_IF_V(format == Image::FORMAT_MAX, Ref<Resource>(), vformat("Unsupported format in PVR texture: %d.", flags & 0xff));
	FAIL_IF_V(width == 0 || height == 0 || width > uint32_t(Image::MAX_WIDTH) || height > uint32_t(Image::MAX_HEIGHT), Ref<Resource>());

	PoolVector<uint8_t> data;
	if (ImageFormatLoader::read_rest(file.ptr(), data) != OK) {
		return Ref<Resource>();
	}
	// An image has all mipmaps or none. With less data than that the largest picture is left.
	const int64_t available = MIN(int64_t(data_size), int64_t(data.size()));
	// The header's mipmap count serves as a yes or no. An RGBA8 picture of 256 by 256 takes 262144
	// bytes alone and about a third more with mipmaps; if 300000 are available, it is loaded
	// without them.
	const bool mipmaps = mipmap_count != 0 && Image::get_image_data_size(int(width), int(height), format, true) <= available;
	const int needed = Image::get_image_data_size(int(width), int(height), format, mipmaps);
	FAIL_IF_V(needed > available, Ref<Resource>(), "The PVR texture '" + p_path + "' ends too early.");
	// Drops what follows the part in use, such as mipmaps of an incomplete chain, so that the data
	// has just the size that the format calls for.
	data.resize(needed);

	const Ref<Image> image(memnew(Image(int(width), int(height), mipmaps, format, data)));
	FAIL_IF_V(image->is_empty(), Ref<Resource>());
	const Ref<ImageTexture> texture(memnew(ImageTexture));
	texture->create_from_image(image, Texture::FLAG_FILTER | Texture::FLAG_REPEAT | (mipmaps ? Texture::FLAG_MIPMAPS : 0));
	err = OK;
	return texture;
}

bool ResourceFormatPVR::handles_type(const String &p_type) const { return ClassDB::is_parent_class(p_type, "Texture"); }

String ResourceFormatPVR::get_resource_type(const String &p_path) const {
	return p_path.get_extension().to_lower() == "pvr" ? "Texture" : "";
}

void _pvrtc_decompress(Image *p_image) {
	const Image::Format format = p_image->get_format();
	// Relies on the four PVRTC formats standing next to each other in the enum.
	FAIL_IF(format < Image::FORMAT_PVRTC2 || format > Image::FORMAT_PVRTC4A);
	const bool is_2bit = format == Image::FORMAT_PVRTC2 || format == Image::FORMAT_PVRTC2A;
	const int width = p_image->get_width(), height = p_image->get_height();
	const int64_t blocks_size = get_pvrtc_size(is_2bit, width, height);
	FAIL_IF(blocks_size == 0, "PVRTC images have a power of two of blocks on each side.");
	// The decoder gets a bare pointer without a length, so the size has to be checked here.
	FAIL_IF(blocks_size > p_image->get_data().size(), "The image is too small for PVRTC.");

	PoolVector<uint8_t> pixels;
	if (pixels.resize(width * height * 4) != OK) {
		return;
	}
	// Decodes the largest picture only; smaller ones are made anew from it below. The read and
	// write accesses are temporaries that end with this statement, before `create` replaces the
	// data.
	decompress_pvrtc(p_image->get_data().read().ptr(), is_2bit, width, height, pixels.write().ptr());
	const bool mipmaps = p_image->has_mipmaps();
	p_image->create(width, height, false, Image::FORMAT_RGBA8, pixels);
	if (mipmaps) {
		p_image->generate_mipmaps();
	}
}

void _pvrtc4_compress(Image *p_image) {
	// All work is done on a copy, since converting and resizing change an image in place.
	const Ref<Image> image = p_image->duplicate();
	const bool mipmaps = image->has_mipmaps();
	// First: not every format can be resized.
	image->convert(Image::FORMAT_RGBA8);
	if (image->get_format() != Image::FORMAT_RGBA8) {
		return;
	}
	if (!image->is_size_power_of_two() || image->get_width() != image->get_height()) {
		image->resize_to_po2(true);
	}
	FAIL_IF(!image->is_size_power_of_two() || image->get_width() != image->get_height());
	// Resizing may have lost the mipmaps. The loop below goes by the copy's levels, while `blocks`
	// is sized by `mipmaps`, so the two must agree.
	if (mipmaps && !image->has_mipmaps()) {
		image->generate_mipmaps();
	}

	// Asked of the converted pixels, so an image whose format has alpha but which is opaque
	// throughout gets the format without it.
	const Image::Format format = image->detect_alpha() == Image::ALPHA_NONE ? Image::FORMAT_PVRTC4 : Image::FORMAT_PVRTC4A;
	const int side = image->get_width();
	PoolVector<uint8_t> blocks;
	if (blocks.resize(Image::get_image_data_size(side, side, format, mipmaps)) != OK) {
		return;
	}
	{
		const PoolVector<uint8_t> pixels = image->get_data();
		const PoolVector<uint8_t>::Read r = pixels.read();
		const PoolVector<uint8_t>::Write w = blocks.write();
		// Bytes that the encoder may leave unwritten then hold zeros rather than leftovers.
		memset(w.ptr(), 0, w.size());
		// Without mipmaps the count is 0 and the loop runs once. The same level lies at different
		// offsets on each side: for a side of 256, level 1 starts at 262144 in RGBA8 but at 32768
		// in PVRTC4, and is 128 pixels wide.
		for (int level = 0; level <= image->get_mipmap_count(); ++level) {
			PvrTcEncoder::Encode4Bpp(w.ptr() + Image::get_image_mipmap_offset(side, side, format, level),
					r.ptr() + image->get_mipmap_offset(level), side >> level);
		}
	}
	// The block above has ended the read and write accesses by now. The image may have a new size
	// as well as a new format.
	p_image->create(side, side, mipmaps, format, blocks);
}
