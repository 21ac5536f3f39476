/*
 * Keeps a picture as one run of bytes, the full-size level first and its mipmaps behind it,
 * described by width, height, format and a mipmap flag. Byte counts come from one table of
 * formats, through get_level_size and the sums over levels built on it. Whole new contents enter
 * through create or copy_internals_from, which refuse while the image is locked; _replace_level
 * swaps in a new base level and rebuilds the rest. Codecs and block compressors are static
 * function pointers that start out null, so the methods that call them test them first.
 * _bind_methods offers the class to scripts.
 */
#include "core/image/image.h"

#include "core/image/image_pixels.h"
#include "core/object/class_db.h"
#include "core/resources/image_loader.h"

// The loaders take raw bytes and their count and return a new image, or a null reference when they
// can't read them. One set of pointers serves all images.
Image::MemLoaderFunc Image::_png_mem_loader_func = nullptr;
Image::MemLoaderFunc Image::_jpg_mem_loader_func = nullptr;
Image::MemLoaderFunc Image::_webp_mem_loader_func = nullptr;
Image::MemLoaderFunc Image::_tga_mem_loader_func = nullptr;
Image::MemLoaderFunc Image::_bmp_mem_loader_func = nullptr;
Error (*Image::save_png_func)(const String &, const Ref<Image> &) = nullptr;
PoolVector<uint8_t> (*Image::save_png_to_buffer_func)(const Ref<Image> &) = nullptr;
Error (*Image::save_exr_func)(const String &, const Ref<Image> &, bool) = nullptr;
// The compressors and decompressors return nothing and change the image they are given, so
// compress() and decompress() can't tell whether the work succeeded.
void (*Image::_image_compress_bc_func)(Image *, float, CompressSource) = nullptr;
void (*Image::_image_compress_bptc_func)(Image *, float, CompressSource) = nullptr;
void (*Image::_image_compress_pvrtc2_func)(Image *) = nullptr;
void (*Image::_image_compress_pvrtc4_func)(Image *) = nullptr;
void (*Image::_image_compress_etc1_func)(Image *, float) = nullptr;
void (*Image::_image_compress_etc2_func)(Image *, float, CompressSource) = nullptr;
void (*Image::_image_decompress_bc_func)(Image *) = nullptr;
void (*Image::_image_decompress_bptc_func)(Image *) = nullptr;
void (*Image::_image_decompress_pvrtc_func)(Image *) = nullptr;
void (*Image::_image_decompress_etc1_func)(Image *) = nullptr;
void (*Image::_image_decompress_etc2_func)(Image *) = nullptr;
PoolVector<uint8_t> (*Image::lossy_packer)(const Ref<Image> &, float) = nullptr;
Ref<Image> (*Image::lossy_unpacker)(const PoolVector<uint8_t> &) = nullptr;
PoolVector<uint8_t> (*Image::lossless_packer)(const Ref<Image> &) = nullptr;
Ref<Image> (*Image::lossless_unpacker)(const PoolVector<uint8_t> &) = nullptr;

// The names are those of stored images.
const Image::FormatInfo &Image::get_format_info(Format p_format) {
	// Rows are indexed by the Format value, so their order must be that of the enum. After the
	// name come the bytes per pixel, a right shift for formats below one byte per pixel, the edge
	// of a block, and the smallest width and height of a level. "DXT1 RGB8" has 1 byte shifted by
	// 1, half a byte per pixel, so a 4x4 block takes 16 * 1 >> 1 = 8 bytes.
	static constexpr FormatInfo FORMATS[FORMAT_MAX + 1] = {
		{ "Lum8", 1, 0, 1, 1, 1 },
		{ "LumAlpha8", 2, 0, 1, 1, 1 },
		{ "Red8", 1, 0, 1, 1, 1 },
		{ "RedGreen", 2, 0, 1, 1, 1 },
		{ "RGB8", 3, 0, 1, 1, 1 },
		{ "RGBA8", 4, 0, 1, 1, 1 },
		{ "RGBA4444", 2, 0, 1, 1, 1 },
		{ "RGBA5551", 2, 0, 1, 1, 1 },
		{ "RFloat", 4, 0, 1, 1, 1 },
		{ "RGFloat", 8, 0, 1, 1, 1 },
		{ "RGBFloat", 12, 0, 1, 1, 1 },
		{ "RGBAFloat", 16, 0, 1, 1, 1 },
		{ "RHalf", 2, 0, 1, 1, 1 },
		{ "RGHalf", 4, 0, 1, 1, 1 },
		{ "RGBHalf", 6, 0, 1, 1, 1 },
		{ "RGBAHalf", 8, 0, 1, 1, 1 },
		{ "RGBE9995", 4, 0, 1, 1, 1 },
		{ "DXT1 RGB8", 1, 1, 4, 4, 4 },
		{ "DXT3 RGBA8", 1, 0, 4, 4, 4 },
		{ "DXT5 RGBA8", 1, 0, 4, 4, 4 },
		{ "RGTC Red8", 1, 1, 4, 4, 4 },
		{ "RGTC RedGreen8", 1, 0, 4, 4, 4 },
		{ "BPTC_RGBA", 1, 0, 4, 4, 4 },
		{ "BPTC_RGBF", 1, 0, 4, 4, 4 },
		{ "BPTC_RGBFU", 1, 0, 4, 4, 4 },
		{ "PVRTC2", 1, 2, 4, 16, 8 },
		{ "PVRTC2A", 1, 2, 4, 16, 8 },
		{ "PVRTC4", 1, 1, 4, 8, 8 },
		{ "PVRTC4A", 1, 1, 4, 8, 8 },
		{ "ETC", 1, 1, 4, 4, 4 },
		{ "ETC2_R11", 1, 1, 4, 4, 4 },
		{ "ETC2_R11S", 1, 1, 4, 4, 4 },
		{ "ETC2_RG11", 1, 0, 4, 4, 4 },
		{ "ETC2_RG11S", 1, 0, 4, 4, 4 },
		{ "ETC2_RGB8", 1, 1, 4, 4, 4 },
		{ "ETC2_RGBA8", 1, 0, 4, 4, 4 },
		{ "ETC2_RGB8A1", 1, 1, 4, 4, 4 },
		// Stands for everything that is no format.
		{ "", 0, 0, 1, 1, 1 },
	};
	// A negative or too large value lands on the last row instead of outside the table. Its pixel
	// size of 0 makes all sizes 0, and its block size of 1 keeps the division in get_level_size
	// valid.
	return FORMATS[p_format >= 0 && p_format < FORMAT_MAX ? p_format : FORMAT_MAX];
}

String Image::get_format_name(Format p_format) {
	FAIL_INDEX_V(p_format, FORMAT_MAX, String());
	return get_format_info(p_format).name;
}

void Image::get_format_min_level_size(Format p_format, int &r_width, int &r_height) {
	r_width = get_format_info(p_format).min_width;
	r_height = get_format_info(p_format).min_height;
}

// In 64 bits, and never near their end: sizes also come from files.
static int64_t get_level_size(int p_width, int p_height, const Image::FormatInfo &p_info) {
	// Sides are rounded up to whole blocks, because a block is stored in full even when the
	// picture covers only a part of it: with blocks of 4, a width of 5 becomes (5 + 3) / 4 * 4 =
	// 8. Negative sides count as 0.
	const int64_t block = p_info.block_size;
	const int64_t columns = (MAX(p_width, 0) + block - 1) / block * block;
	const int64_t rows = (MAX(p_height, 0) + block - 1) / block * block;
	// The cap comes before the multiplication: 2^48 pixels of at most 16 bytes make 2^52, far from
	// overflow. The shift comes last, since 1 byte shifted by 1 would be 0 before it is
	// multiplied.
	return MIN(columns * rows, int64_t(1) << 48) * p_info.pixel_size >> p_info.pixel_shift;
}

// INT32_MAX doubles as the mark for "too large", which _resize_data looks for. A plain cast could
// turn a huge size into a small or negative one.
static int saturate(int64_t p_size) { return int(MIN(p_size, int64_t(INT32_MAX))); }

// Adds up the bytes of levels 0 to p_last, or down to 1x1 when p_last is negative. r_levels ends
// as the index of the last level added, which is also the number of mipmaps below the base. A 4x4
// image with 4 bytes per pixel gives 64 + 16 + 4 = 84 bytes and r_levels 2.
int64_t Image::_get_chain_size(int p_width, int p_height, Format p_format, int &r_levels, int p_last) {
	const FormatInfo &info = get_format_info(p_format);
	int64_t size = 0;
	for (r_levels = 0;; ++r_levels) {
		size += get_level_size(p_width, p_height, info);
		// Both sides must have reached 1, so a long image goes on after its short side is done:
		// 8x2, 4x1, 2x1, 1x1. An empty image ends at once with level 0 and no bytes.
		if (p_last >= 0 ? r_levels == p_last : p_width <= 1 && p_height <= 1) {
			return size;
		}
		// Halving rounds down but stops at 1; a side of 0 would make the remaining levels of a
		// narrow image vanish.
		p_width = MAX(1, p_width >> 1);
		p_height = MAX(1, p_height >> 1);
	}
}

// Passing 0 as the last level counts the base alone, -1 the whole chain. Sizes beyond an int come
// back as INT32_MAX.
int Image::get_image_data_size(int p_width, int p_height, Format p_format, bool p_mipmaps) {
	int levels;
	return saturate(_get_chain_size(p_width, p_height, p_format, levels, p_mipmaps ? -1 : 0));
}

Error Image::_resize_data(PoolVector<uint8_t> &r_data, int p_width, int p_height, Format p_format, bool p_mipmaps) {
	// The size is tested before the resize, so a refused request leaves r_data as it was. At 16
	// bytes per pixel, 16384x16384 would need 2^32 bytes and is turned down.
	const int size = get_image_data_size(p_width, p_height, p_format, p_mipmaps);
	FAIL_IF_V(size == INT32_MAX, ERR_OUT_OF_MEMORY, "The image is too large for its format.");
	return r_data.resize(size);
}

int Image::get_image_mipmap_offset(int p_width, int p_height, Format p_format, int p_mipmap) {
	int levels;
	// A level starts where all earlier ones end, so its offset is the size of levels 0 to p_mipmap
	// - 1. Level 0 needs its own answer: a last level of -1 would mean the whole chain.
	return p_mipmap <= 0 ? 0 : saturate(_get_chain_size(p_width, p_height, p_format, levels, p_mipmap - 1));
}

// The base is not counted: 256x256 gives 8, and 1x1 gives 0.
int Image::get_image_full_mipmap_count(int p_width, int p_height, Format p_format) {
	int levels;
	_get_chain_size(p_width, p_height, p_format, levels);
	return levels;
}

// Only a flag is stored, never a count: an image has either the full chain or no mipmaps at all.
int Image::get_mipmap_count() const { return mipmaps ? get_image_full_mipmap_count(width, height, format) : 0; }

// Walks down from the base, adding the size of each level it passes. It checks no range, so
// callers should keep p_mipmap between 0 and get_mipmap_count().
void Image::_get_level(int p_mipmap, int &r_offset, int &r_size, int &r_width, int &r_height) const {
	const FormatInfo &info = get_format_info(format);
	int64_t offset = 0;
	r_width = width;
	r_height = height;
	for (int i = 0; i < p_mipmap; ++i) {
		offset += get_level_size(r_width, r_height, info);
		// Sides stop at the format's smallest level, not at 1. For a format with a minimum of 4x4,
		// the levels of an 8x8 image are reported as 8x8, 4x4, 4x4 and 4x4.
		r_width = MAX(int(info.min_width), r_width >> 1);
		r_height = MAX(int(info.min_height), r_height >> 1);
	}
	r_offset = saturate(offset);
	r_size = saturate(get_level_size(r_width, r_height, info));
}

int Image::get_mipmap_offset(int p_mipmap) const {
	// One more than the mipmap count is allowed, since level 0 is the image itself. Without
	// mipmaps, 0 is the only valid level; others give -1.
	FAIL_INDEX_V(p_mipmap, get_mipmap_count() + 1, -1);
	int offset, size, level_width, level_height;
	_get_level(p_mipmap, offset, size, level_width, level_height);
	return offset;
}

void Image::get_mipmap_offset_and_size(int p_mipmap, int &r_offset, int &r_size) const {
	int level_width, level_height;
	_get_level(p_mipmap, r_offset, r_size, level_width, level_height);
}

void Image::get_mipmap_offset_size_and_dimensions(int p_mipmap, int &r_offset, int &r_size, int &r_width, int &r_height) const {
	_get_level(p_mipmap, r_offset, r_size, r_width, r_height);
}

// Taking away 1 flips the lowest set bit and those below it, so the AND is 0 when no other bit is
// set: 64 & 63 is 0, but 96 & 95 is 64. A side of 0 passes, too.
bool Image::is_size_power_of_two() const { return (width & (width - 1)) == 0 && (height & (height - 1)) == 0; }

// A constructor returns no error: when create refuses the arguments, the fields simply keep their
// initial values.
Image::Image(int p_width, int p_height, bool p_use_mipmaps, Format p_format) { create(p_width, p_height, p_use_mipmaps, p_format); }

Image::Image(int p_width, int p_height, bool p_use_mipmaps, Format p_format, const PoolVector<uint8_t> &p_data) {
	create(p_width, p_height, p_use_mipmaps, p_format, p_data);
}

// The format is found by trial: PNG first, then JPG if the image is still empty. Other formats are
// not tried. A null result from a loader is turned down by copy_internals_from and leaves the
// image empty, which is what lets the second attempt run.
Image::Image(const uint8_t *p_mem_png_jpg, int p_len) {
	if (_png_mem_loader_func) {
		copy_internals_from(_png_mem_loader_func(p_mem_png_jpg, p_len));
	}
	if (is_empty() && _jpg_mem_loader_func) {
		copy_internals_from(_jpg_mem_loader_func(p_mem_png_jpg, p_len));
	}
}

void Image::create(int p_width, int p_height, bool p_use_mipmaps, Format p_format) {
	FAIL_IF_BAD_IMAGE_SIZE(p_width, p_height);
	FAIL_IF(write_lock.ptr(), "Cannot create image when it is locked.");
	FAIL_INDEX(p_format, FORMAT_MAX);
	// The new bytes are prepared in a separate vector, and the fields change only after the last
	// step that can fail. A failed create therefore keeps the old picture whole.
	PoolVector<uint8_t> new_data;
	if (_resize_data(new_data, p_width, p_height, p_format, p_use_mipmaps) != OK) {
		return;
	}
	const PoolVector<uint8_t>::Write w = new_data.write();
	memset(w.ptr(), 0, w.size());

	width = p_width;
	height = p_height;
	mipmaps = p_use_mipmaps;
	format = p_format;
	data = new_data;
}

void Image::create(int p_width, int p_height, bool p_use_mipmaps, Format p_format, const PoolVector<uint8_t> &p_data) {
	FAIL_IF_BAD_IMAGE_SIZE(p_width, p_height);
	FAIL_IF(write_lock.ptr(), "Cannot create image when it is locked.");
	FAIL_INDEX(p_format, FORMAT_MAX);
	const int size = get_image_data_size(p_width, p_height, p_format, p_use_mipmaps);
	// The count must match exactly, mipmaps included, because offsets are later computed from the
	// fields and not from the data. A 2x2 image with 3 bytes per pixel needs 12 bytes, or 12 + 3 =
	// 15 with mipmaps.
	FAIL_IF(p_data.size() != size, vformat("The image needs %d bytes of data, but was given %d.", size, p_data.size()));

	width = p_width;
	height = p_height;
	mipmaps = p_use_mipmaps;
	format = p_format;
	data = p_data;
}

// Takes over the five fields that make up the picture, but neither the resource's name nor the
// lock. It returns nothing, so callers that must report a failure have to test for null and for
// the lock beforehand, as _load_from_buffer does.
void Image::copy_internals_from(const Ref<Image> &p_image) {
	FAIL_IF(p_image.is_null(), "It's not a reference to a valid Image object.");
	FAIL_IF_IMAGE_LOCKED();
	format = p_image->format;
	width = p_image->width;
	height = p_image->height;
	mipmaps = p_image->mipmaps;
	data = p_image->data;
}

Ref<Resource> Image::duplicate(bool p_subresources) const {
	const Ref<Image> copy(memnew(Image));
	// The cast is needed because a Ref wants a non-const object; the source is only read. The name
	// is set separately since copy_internals_from leaves it out. p_subresources has no effect.
	copy->copy_internals_from(Ref<Image>(const_cast<Image *>(this)));
	copy->set_name(get_name());
	return copy;
}

// p_data holds the base level alone, in the new size and format. If the image had mipmaps, they
// are made anew from it.
void Image::_replace_level(int p_width, int p_height, Format p_format, const PoolVector<uint8_t> &p_data) {
	const bool had_mipmaps = mipmaps;
	width = p_width;
	height = p_height;
	format = p_format;
	data = p_data;
	// Cleared before generate_mipmaps runs: at this point the data has no levels behind the base,
	// and a set flag would claim that it does.
	mipmaps = false;
	if (had_mipmaps) {
		generate_mipmaps();
	}
}

// May be called on an image that is already locked, which renews the hold; _write_data relies on
// that. While write_lock has a pointer, create, copy_internals_from and the loads from a buffer
// refuse to replace the data.
void Image::lock() {
	FAIL_IF(data.size() == 0);
	// First: nothing else may keep the old bytes alive.
	write_lock.release();
	write_lock = data.write();
}

PoolVector<uint8_t>::Write Image::_write_data() {
	// When the bytes of a locked image have come to be shared, the lock is renewed first, so that
	// write_lock and the access returned here reach the same bytes.
	if (write_lock.ptr() && data.is_shared()) {
		lock();
	}
	return data.write();
}

// The counterpart of _get_data: both must agree on the five keys, and each key is required.
// Anything missing or unknown leaves the image unchanged.
void Image::_set_data(const Dictionary &p_data) {
	FAIL_IF(!p_data.has("width"));
	FAIL_IF(!p_data.has("height"));
	FAIL_IF(!p_data.has("format"));
	FAIL_IF(!p_data.has("mipmaps"));
	FAIL_IF(!p_data.has("data"));

	const String name = p_data.get_valid("format");
	int ddformat = 0;
	// Formats are stored by name, so the search goes through the table until the text matches
	// exactly. Renaming a row would make images stored under the old name unreadable. Reaching
	// FORMAT_MAX means that no row matched.
	while (ddformat < FORMAT_MAX && name != get_format_info(Format(ddformat)).name) {
		++ddformat;
	}
	FAIL_IF(ddformat == FORMAT_MAX);
	// create checks the sides and compares the byte count with the one computed from them, so
	// stored values that don't fit together are refused there.
	create(p_data.get_valid("width"), p_data.get_valid("height"), p_data.get_valid("mipmaps"), Format(ddformat),
			PoolVector<uint8_t>(p_data.get_valid("data")));
}

Dictionary Image::_get_data() const {
	Dictionary stored;
	stored["width"] = width;
	stored["height"] = height;
	stored["format"] = get_format_name(format);
	stored["mipmaps"] = mipmaps;
	stored["data"] = data;
	return stored;
}

Error Image::load(const String &p_path) {
	// This only warns; the file is loaded all the same.
	if (p_path.begins_with("res://") && ResourceLoader::exists(p_path)) {
		PRINT_WARNING("Loaded resource as image file, this will not work on export: '" + p_path +
				"'. Instead, import the image file as an Image resource and load it normally as a resource.");
	}
	return ImageLoader::load_image(p_path, Ref<Image>(this));
}

// An empty buffer and a missing loader both give ERR_INVALID_PARAMETER, while bytes that the
// loader can't read give ERR_PARSE_ERROR. In each failure the image keeps its contents.
Error Image::_load_from_buffer(const PoolVector<uint8_t> &p_array, MemLoaderFunc p_loader) {
	const int buffer_size = p_array.size();
	FAIL_IF_V(buffer_size == 0, ERR_INVALID_PARAMETER);
	FAIL_IF_V(!p_loader, ERR_INVALID_PARAMETER);
	// Tested here because copy_internals_from would refuse a locked image without telling its
	// caller, and this method would then return OK with nothing loaded.
	FAIL_IF_V(write_lock.ptr(), ERR_LOCKED, "Cannot modify image when it is locked.");
	// The read access has to outlive the call of the loader, which gets only a bare pointer into
	// it.
	const PoolVector<uint8_t>::Read r = p_array.read();
	const Ref<Image> image = p_loader(r.ptr(), buffer_size);
	FAIL_IF_V(!image.is_valid(), ERR_PARSE_ERROR);
	copy_internals_from(image);
	return OK;
}

Error Image::load_png_from_buffer(const PoolVector<uint8_t> &p_array) { return _load_from_buffer(p_array, _png_mem_loader_func); }

Error Image::load_jpg_from_buffer(const PoolVector<uint8_t> &p_array) { return _load_from_buffer(p_array, _jpg_mem_loader_func); }

Error Image::load_webp_from_buffer(const PoolVector<uint8_t> &p_array) { return _load_from_buffer(p_array, _webp_mem_loader_func); }

// TGA and BMP test their loader first, to return ERR_UNAVAILABLE with a message; for PNG, JPG and
// WebP a missing loader shows up as ERR_INVALID_PARAMETER from the helper.
Error Image::load_tga_from_buffer(const PoolVector<uint8_t> &p_array) {
	FAIL_NULL_V(_tga_mem_loader_func, ERR_UNAVAILABLE, "TGA module was not installed.");
	return _load_from_buffer(p_array, _tga_mem_loader_func);
}

Error Image::load_bmp_from_buffer(const PoolVector<uint8_t> &p_array) {
	FAIL_NULL_V(_bmp_mem_loader_func, ERR_UNAVAILABLE, "The BMP module isn't enabled. Build the player again with it.");
	return _load_from_buffer(p_array, _bmp_mem_loader_func);
}

Error Image::save_png(const String &p_path) const {
	return save_png_func ? save_png_func(p_path, Ref<Image>(const_cast<Image *>(this))) : ERR_UNAVAILABLE;
}

PoolVector<uint8_t> Image::save_png_to_buffer() const {
	// There is no error code here: without an encoder the result is an empty vector.
	return save_png_to_buffer_func ? save_png_to_buffer_func(Ref<Image>(const_cast<Image *>(this))) : PoolVector<uint8_t>();
}

Error Image::save_exr(const String &p_path, bool p_grayscale) const {
	return save_exr_func ? save_exr_func(p_path, Ref<Image>(const_cast<Image *>(this)), p_grayscale) : ERR_UNAVAILABLE;
}

// Each mode needs its own hook, and a missing one gives ERR_UNAVAILABLE with the image untouched.
// The PVRTC hooks take neither quality nor source, and the ETC one takes no source. OK says that
// the hook was run, not that it succeeded; the image's format afterwards tells more.
Error Image::compress(CompressMode p_mode, CompressSource p_source, float p_lossy_quality) {
	switch (p_mode) {
		case COMPRESS_S3TC:
			FAIL_IF_V(!_image_compress_bc_func, ERR_UNAVAILABLE);
			_image_compress_bc_func(this, p_lossy_quality, p_source);
			break;
		case COMPRESS_PVRTC2:
			FAIL_IF_V(!_image_compress_pvrtc2_func, ERR_UNAVAILABLE);
			_image_compress_pvrtc2_func(this);
			break;
		case COMPRESS_PVRTC4:
			FAIL_IF_V(!_image_compress_pvrtc4_func, ERR_UNAVAILABLE);
			_image_compress_pvrtc4_func(this);
			break;
		case COMPRESS_ETC:
			FAIL_IF_V(!_image_compress_etc1_func, ERR_UNAVAILABLE);
			_image_compress_etc1_func(this, p_lossy_quality);
			break;
		case COMPRESS_ETC2:
			FAIL_IF_V(!_image_compress_etc2_func, ERR_UNAVAILABLE);
			_image_compress_etc2_func(this, p_lossy_quality, p_source);
			break;
		case COMPRESS_BPTC:
			FAIL_IF_V(!_image_compress_bptc_func, ERR_UNAVAILABLE);
			_image_compress_bptc_func(this, p_lossy_quality, p_source);
			break;
	}
	return OK;
}

Error Image::decompress() {
	// The hook is chosen by ranges of Format values, so the members of a family must stay next to
	// each other in the enum. ETC, between PVRTC4A and ETC2_R11, has a hook of its own.
	void (*decompressor)(Image *) = nullptr;
	if (format >= FORMAT_DXT1 && format <= FORMAT_RGTC_RG) {
		decompressor = _image_decompress_bc_func;
	} else if (format >= FORMAT_BPTC_RGBA && format <= FORMAT_BPTC_RGBFU) {
		decompressor = _image_decompress_bptc_func;
	} else if (format >= FORMAT_PVRTC2 && format <= FORMAT_PVRTC4A) {
		decompressor = _image_decompress_pvrtc_func;
	} else if (format == FORMAT_ETC) {
		decompressor = _image_decompress_etc1_func;
	} else if (format >= FORMAT_ETC2_R11 && format <= FORMAT_ETC2_RGB8A1) {
		decompressor = _image_decompress_etc2_func;
	}
	// Null stands for two cases: the format is not compressed, or its decompressor is not set.
	// Callers get the same error for both.
	if (!decompressor) {
		return ERR_UNAVAILABLE;
	}
	decompressor(this);
	return OK;
}

// In the braces, the script's name for the method comes first, then those of its arguments. Values
// after the method pointer are defaults for the last arguments: resize has one, for interpolation,
// while width and height must be given.
void Image::_bind_methods() {
	ClassDB::bind_method({ "get_width" }, &Image::get_width);
	ClassDB::bind_method({ "get_height" }, &Image::get_height);
	ClassDB::bind_method({ "get_size" }, &Image::get_size);
	ClassDB::bind_method({ "has_mipmaps" }, &Image::has_mipmaps);
	ClassDB::bind_method({ "get_format" }, &Image::get_format);
	ClassDB::bind_method({ "get_data" }, &Image::get_data);
	ClassDB::bind_method({ "convert", "format" }, &Image::convert);
	ClassDB::bind_method({ "get_mipmap_offset", "mipmap" }, &Image::get_mipmap_offset);
	ClassDB::bind_method({ "resize_to_po2", "square", "interpolation" }, &Image::resize_to_po2, false, INTERPOLATE_BILINEAR);
	ClassDB::bind_method({ "resize", "width", "height", "interpolation" }, &Image::resize, INTERPOLATE_BILINEAR);
	ClassDB::bind_method({ "shrink_x2" }, &Image::shrink_x2);
	ClassDB::bind_method({ "expand_x2_hq2x" }, &Image::expand_x2_hq2x);
	ClassDB::bind_method({ "crop", "width", "height" }, &Image::crop);
	ClassDB::bind_method({ "flip_x" }, &Image::flip_x);
	ClassDB::bind_method({ "flip_y" }, &Image::flip_y);
	ClassDB::bind_method({ "generate_mipmaps", "renormalize" }, &Image::generate_mipmaps, false);
	ClassDB::bind_method({ "clear_mipmaps" }, &Image::clear_mipmaps);
	// create has two overloads, and a plain &Image::create would be ambiguous, so scripts get two
	// names that lead to separate wrappers.
	ClassDB::bind_method({ "create", "width", "height", "use_mipmaps", "format" }, &Image::_create_empty);
	ClassDB::bind_method({ "create_from_data", "width", "height", "use_mipmaps", "format", "data" }, &Image::_create_from_data);
	ClassDB::bind_method({ "is_empty" }, &Image::is_empty);
	ClassDB::bind_method({ "load", "path" }, &Image::load);
	ClassDB::bind_method({ "save_png", "path" }, &Image::save_png);
	ClassDB::bind_method({ "save_png_to_buffer" }, &Image::save_png_to_buffer);
	ClassDB::bind_method({ "save_exr", "path", "grayscale" }, &Image::save_exr, false);
	ClassDB::bind_method({ "detect_alpha" }, &Image::detect_alpha);
	ClassDB::bind_method({ "is_invisible" }, &Image::is_invisible);
	ClassDB::bind_method({ "compress", "mode", "source", "lossy_quality" }, &Image::compress);
	ClassDB::bind_method({ "decompress" }, &Image::decompress);
	ClassDB::bind_method({ "is_compressed" }, &Image::is_compressed);
	ClassDB::bind_method({ "fix_alpha_edges" }, &Image::fix_alpha_edges);
	ClassDB::bind_method({ "premultiply_alpha" }, &Image::premultiply_alpha);
	ClassDB::bind_method({ "srgb_to_linear" }, &Image::srgb_to_linear);
	ClassDB::bind_method({ "normalmap_to_xy" }, &Image::normalmap_to_xy);
	ClassDB::bind_method({ "rgbe_to_srgb" }, &Image::rgbe_to_srgb);
	ClassDB::bind_method({ "bumpmap_to_normalmap", "bump_scale" }, &Image::bumpmap_to_normalmap, 1.0f);
	ClassDB::bind_method({ "blit_rect", "src", "src_rect", "dst" }, &Image::blit_rect);
	ClassDB::bind_method({ "blit_rect_mask", "src", "mask", "src_rect", "dst" }, &Image::blit_rect_mask);
	ClassDB::bind_method({ "blend_rect", "src", "src_rect", "dst" }, &Image::blend_rect);
	ClassDB::bind_method({ "blend_rect_mask", "src", "mask", "src_rect", "dst" }, &Image::blend_rect_mask);
	ClassDB::bind_method({ "fill", "color" }, &Image::fill);
	ClassDB::bind_method({ "get_used_rect" }, &Image::get_used_rect);
	ClassDB::bind_method({ "get_rect", "rect" }, &Image::get_rect);
	ClassDB::bind_method({ "copy_from", "src" }, &Image::copy_internals_from);
	ClassDB::bind_method({ "_set_data", "data" }, &Image::_set_data);
	ClassDB::bind_method({ "_get_data" }, &Image::_get_data);
	ClassDB::bind_method({ "lock" }, &Image::lock);
	ClassDB::bind_method({ "unlock" }, &Image::unlock);
	ClassDB::bind_method({ "get_pixelv", "src" }, &Image::get_pixelv);
	ClassDB::bind_method({ "get_pixel", "x", "y" }, &Image::get_pixel);
	ClassDB::bind_method({ "set_pixelv", "dst", "color" }, &Image::set_pixelv);
	ClassDB::bind_method({ "set_pixel", "x", "y", "color" }, &Image::set_pixel);
	ClassDB::bind_method({ "load_png_from_buffer", "buffer" }, &Image::load_png_from_buffer);
	ClassDB::bind_method({ "load_jpg_from_buffer", "buffer" }, &Image::load_jpg_from_buffer);
	ClassDB::bind_method({ "load_webp_from_buffer", "buffer" }, &Image::load_webp_from_buffer);
	ClassDB::bind_method({ "load_tga_from_buffer", "buffer" }, &Image::load_tga_from_buffer);
	ClassDB::bind_method({ "load_bmp_from_buffer", "buffer" }, &Image::load_bmp_from_buffer);

	// Saving and loading go through this one property. Its usage is storage only, which keeps the
	// raw bytes out of the editor's inspector.
	BIND_PROPERTY(PropertyInfo(Variant::DICTIONARY, "data", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_STORAGE), "_set_data", "_get_data");

	BIND_CONSTANT(MAX_WIDTH);
	BIND_CONSTANT(MAX_HEIGHT);

	// A new format needs an entry here, a row at the same position in get_format_info and, if it
	// is compressed, a place in the ranges of decompress.
	BIND_ENUM_CONSTANT(FORMAT_L8);
	BIND_ENUM_CONSTANT(FORMAT_LA8);
	BIND_ENUM_CONSTANT(FORMAT_R8);
	BIND_ENUM_CONSTANT(FORMAT_RG8);
	BIND_ENUM_CONSTANT(FORMAT_RGB8);
	BIND_ENUM_CONSTANT(FORMAT_RGBA8);
	BIND_ENUM_CONSTANT(FORMAT_RGBA4444);
	BIND_ENUM_CONSTANT(FORMAT_RGBA5551);
	BIND_ENUM_CONSTANT(FORMAT_RF);
	BIND_ENUM_CONSTANT(FORMAT_RGF);
	BIND_ENUM_CONSTANT(FORMAT_RGBF);
	BIND_ENUM_CONSTANT(FORMAT_RGBAF);
	BIND_ENUM_CONSTANT(FORMAT_RH);
	BIND_ENUM_CONSTANT(FORMAT_RGH);
	BIND_ENUM_CONSTANT(FORMAT_RGBH);
	BIND_ENUM_CONSTANT(FORMAT_RGBAH);
	BIND_ENUM_CONSTANT(FORMAT_RGBE9995);
	BIND_ENUM_CONSTANT(FORMAT_DXT1);
	BIND_ENUM_CONSTANT(FORMAT_DXT3);
	BIND_ENUM_CONSTANT(FORMAT_DXT5);
	BIND_ENUM_CONSTANT(FORMAT_RGTC_R);
	BIND_ENUM_CONSTANT(FORMAT_RGTC_RG);
	BIND_ENUM_CONSTANT(FORMAT_BPTC_RGBA);
	BIND_ENUM_CONSTANT(FORMAT_BPTC_RGBF);
	BIND_ENUM_CONSTANT(FORMAT_BPTC_RGBFU);
	BIND_ENUM_CONSTANT(FORMAT_PVRTC2);
	BIND_ENUM_CONSTANT(FORMAT_PVRTC2A);
	BIND_ENUM_CONSTANT(FORMAT_PVRTC4);
	BIND_ENUM_CONSTANT(FORMAT_PVRTC4A);
	BIND_ENUM_CONSTANT(FORMAT_ETC);
	BIND_ENUM_CONSTANT(FORMAT_ETC2_R11);
	BIND_ENUM_CONSTANT(FORMAT_ETC2_R11S);
	BIND_ENUM_CONSTANT(FORMAT_ETC2_RG11);
	BIND_ENUM_CONSTANT(FORMAT_ETC2_RG11S);
	BIND_ENUM_CONSTANT(FORMAT_ETC2_RGB8);
	BIND_ENUM_CONSTANT(FORMAT_ETC2_RGBA8);
	BIND_ENUM_CONSTANT(FORMAT_ETC2_RGB8A1);
	// The number of formats rather than a format; methods that check their format argument refuse
	// it.
	BIND_ENUM_CONSTANT(FORMAT_MAX);

	BIND_ENUM_CONSTANT(INTERPOLATE_NEAREST);
	BIND_ENUM_CONSTANT(INTERPOLATE_BILINEAR);
	BIND_ENUM_CONSTANT(INTERPOLATE_CUBIC);
	BIND_ENUM_CONSTANT(INTERPOLATE_TRILINEAR);
	BIND_ENUM_CONSTANT(INTERPOLATE_LANCZOS);

	BIND_ENUM_CONSTANT(ALPHA_NONE);
	BIND_ENUM_CONSTANT(ALPHA_BIT);
	BIND_ENUM_CONSTANT(ALPHA_BLEND);

	BIND_ENUM_CONSTANT(COMPRESS_S3TC);
	BIND_ENUM_CONSTANT(COMPRESS_PVRTC2);
	BIND_ENUM_CONSTANT(COMPRESS_PVRTC4);
	BIND_ENUM_CONSTANT(COMPRESS_ETC);
	BIND_ENUM_CONSTANT(COMPRESS_ETC2);

	BIND_ENUM_CONSTANT(COMPRESS_SOURCE_GENERIC);
	BIND_ENUM_CONSTANT(COMPRESS_SOURCE_SRGB);
	BIND_ENUM_CONSTANT(COMPRESS_SOURCE_NORMAL);
}
