/*
 * Decodes a TIFF held in memory through libtiff. `load_image` reads the bytes, and `read_tiff`
 * gives them to the library through the callbacks of `Source`, with its messages going to
 * `report`. Before pixels are allocated, `can_hold_rows` weighs the promised size against the
 * file's. `keep_colors` has to run before decoding, since it changes a tag that the decoder looks
 * at, and `brighten` after it.
 */
#include "modules/tiff/image_loader_tiff.h"

#include "core/text/print_string.h"

#include <tiffio.h>
#include <vector>

namespace {

// The library reads through this, so that pictures in packs and behind other data are read like any other.
struct Source {
	// Borrowed: `read_tiff` holds the read access to these bytes until the library has closed the
	// file.
	const uint8_t *bytes;
	tmsize_t size;
	toff_t position = 0;

	static tmsize_t read(thandle_t p_source, void *r_buffer, tmsize_t p_size) {
		Source *source = static_cast<Source *>(p_source);
		// A position past the end counts as the end. At position 150 of 100 bytes the rest is 0,
		// where a plain subtraction would wrap round to a huge number.
		const toff_t rest = source->size - MIN(source->position, toff_t(source->size));
		const tmsize_t count = MIN(p_size, tmsize_t(rest));
		if (count > 0) {
			memcpy(r_buffer, source->bytes + source->position, count);
			source->position += count;
		}
		return count;
	}
	static tmsize_t write(thandle_t, void *, tmsize_t) { return -1; }
	static toff_t seek(thandle_t p_source, toff_t p_offset, int p_whence) {
		Source *source = static_cast<Source *>(p_source);
		// Offsets are unsigned, so a step back arrives as a huge number and the sum wraps round to
		// the right place. Positions past the end are accepted here and dealt with in `read`.
		source->position = p_offset + (p_whence == SEEK_CUR ? source->position : p_whence == SEEK_END ? toff_t(source->size) : 0);
		return source->position;
	}
	static int close(thandle_t) { return 0; }
	static toff_t get_size(thandle_t p_source) { return static_cast<Source *>(p_source)->size; }
	// Hands out the buffer itself instead of a copy, which is why `unmap` has nothing to free.
	static int map(thandle_t p_source, void **r_base, toff_t *r_size) {
		*r_base = const_cast<uint8_t *>(static_cast<Source *>(p_source)->bytes);
		*r_size = static_cast<Source *>(p_source)->size;
		return 1;
	}
	static void unmap(thandle_t, void *, toff_t) {}
};

// The template argument picks the error log or the verbose one. Text beyond 511 characters is cut
// off. Returning 1 tells the library that the message is dealt with, so its global handlers aren't
// called.
template <bool IS_ERROR>
int report(TIFF *, void *, const char *p_module, const char *p_format, va_list p_arguments) {
	char text[512];
	vsnprintf(text, sizeof(text), p_format, p_arguments);
	const String message = vformat("TIFF: %s: %s", p_module, text);
	if constexpr (IS_ERROR) {
		PRINT_ERROR(message);
	} else {
		print_verbose(message);
	}
	return 1;
}

// How many bytes of rows one byte of the file can stand for at most.
int64_t get_max_expansion(uint16_t p_compression, int64_t p_row_size) {
	switch (p_compression) {
		case COMPRESSION_NONE: return 1;
		// A row that is like the one above takes a bit.
		case COMPRESSION_CCITTRLE:
		case COMPRESSION_CCITTRLEW:
		case COMPRESSION_CCITTFAX3:
		// A byte has eight such bits, so with rows of 216 bytes it can stand for 1728.
		case COMPRESSION_CCITTFAX4: return p_row_size * 8;
		case COMPRESSION_LZMA:
		case COMPRESSION_ZSTD:
		case COMPRESSION_WEBP: return 1 << 16;
		// Deflate, which ends up here, reaches about 1032 to 1 at best, below this 2048.
		default: return 1 << 11;
	}
}

// Whether the rows that the header promises can come out of a file of this size.
bool can_hold_rows(TIFF *p_tiff, int64_t p_height, int64_t p_file_size) {
	uint16_t compression = COMPRESSION_NONE;
	TIFFGetFieldDefaulted(p_tiff, TIFFTAG_COMPRESSION, &compression);
	const int64_t row_size = TIFFScanlineSize64(p_tiff);
	// `row_size` is bounded before it is multiplied, and `read_tiff` has bounded the height by
	// then. A picture of 1000 rows of 3000 bytes needs a file of 3000000 bytes when it is
	// uncompressed, but only 1464 with deflate.
	if (!TIFFIsCODECConfigured(compression) || row_size <= 0 || row_size > INT32_MAX / 8 ||
			row_size * p_height / get_max_expansion(compression, row_size) > p_file_size) {
		return false;
	}
	// Tiles may reach over the edges, but not by much.
	return !TIFFIsTiled(p_tiff) || TIFFTileSize64(p_tiff) <= uint64_t(row_size * p_height * 4 + (1 << 22));
}

// Keeps the library from darkening colours by their alpha. True when the file has darkened them itself.
bool keep_colors(TIFF *p_tiff) {
	uint16_t count = 0, *types = nullptr;
	if (!TIFFGetField(p_tiff, TIFFTAG_EXTRASAMPLES, &count, &types) || count == 0) {
		return false;
	}
	if (types[0] != EXTRASAMPLE_UNASSALPHA) {
		return types[0] == EXTRASAMPLE_ASSOCALPHA;
	}
	// `types` points into the library's own storage, which setting the tag replaces, so the list
	// is copied first.
	std::vector<uint16_t> changed(types, types + count);
	// The decoder passes colours through unchanged when alpha is called associated. They never
	// were multiplied, so the result is false and `brighten` isn't run.
	changed[0] = EXTRASAMPLE_ASSOCALPHA;
	TIFFSetField(p_tiff, TIFFTAG_EXTRASAMPLES, count, changed.data());
	return false;
}

// Divides colours by alpha, rounded: 64 at alpha 128 becomes (64 * 255 + 64) / 128 = 128. The cap
// catches colours that exceed their alpha. Alpha 0 can't be divided by and 255 changes nothing, so
// both are skipped.
void brighten(uint8_t *r_pixels, size_t p_size) {
	for (uint8_t *pixel = r_pixels; pixel < r_pixels + p_size; pixel += 4) {
		const int alpha = pixel[3];
		for (int i = 0; i < 3 && alpha > 0 && alpha < 255; i++) {
			pixel[i] = uint8_t(MIN((pixel[i] * 255 + alpha / 2) / alpha, 255));
		}
	}
}

} // namespace

Error ImageLoaderTIFF::read_tiff(const Ref<Image> &p_image, const PoolVector<uint8_t> &p_file) {
	const PoolVector<uint8_t>::Read r = p_file.read();
	Source source{ r.ptr(), p_file.size() };
	TIFFOpenOptions *options = TIFFOpenOptionsAlloc();
	TIFFOpenOptionsSetErrorHandlerExtR(options, report<true>, nullptr);
	TIFFOpenOptionsSetWarningHandlerExtR(options, report<false>, nullptr);
	TIFF *tiff = TIFFClientOpenExt("image", "r", &source, Source::read, Source::write, Source::seek, Source::close, Source::get_size,
			Source::map, Source::unmap, options);
	// The library is done with the options once the open call returns, whether it succeeded or
	// not.
	TIFFOpenOptionsFree(options);
	if (!tiff) {
		return ERR_FILE_CORRUPT;
	}

	// A tag that is absent leaves its 0 here, which the size check refuses.
	uint32_t width = 0, height = 0;
	TIFFGetField(tiff, TIFFTAG_IMAGEWIDTH, &width);
	TIFFGetField(tiff, TIFFTAG_IMAGELENGTH, &height);
	PoolVector<uint8_t> pixels;
	Error err = ERR_FILE_CORRUPT;
	if (width > 0 && height > 0 && width <= Image::MAX_WIDTH && height <= Image::MAX_HEIGHT && can_hold_rows(tiff, height, p_file.size())) {
		err = pixels.resize(int(width * height * 4));
	}
	if (err == OK) {
		// What can't be decoded stays invisible.
		const PoolVector<uint8_t>::Write w = pixels.write();
		memset(w.ptr(), 0, w.size());
		const bool is_darkened = keep_colors(tiff);
		// The last 0 lets the library go on after damaged data. It packs pixels as ABGR words,
		// which lie in memory as R, G, B, A on little-endian machines.
		if (!TIFFReadRGBAImageOriented(tiff, width, height, reinterpret_cast<uint32_t *>(w.ptr()), ORIENTATION_TOPLEFT, 0)) {
			err = ERR_FILE_CORRUPT;
		} else if (is_darkened) {
			brighten(w.ptr(), w.size());
		}
	}
	// Both success and failure come through here, while `source` still exists.
	TIFFClose(tiff);
	if (err == OK) {
		p_image->create(int(width), int(height), false, Image::FORMAT_RGBA8, pixels);
	}
	return err;
}

Error ImageLoaderTIFF::load_image(const Ref<Image> &p_image, FileAccess *p_file, bool p_force_linear, float p_scale) {
	PoolVector<uint8_t> src_image;
	const Error err = read_rest(p_file, src_image);
	return err == OK ? read_tiff(p_image, src_image) : err;
}

void ImageLoaderTIFF::get_recognized_extensions(List<String> *p_extensions) const {
	p_extensions->push_back("tif");
	p_extensions->push_back("tiff");
}
