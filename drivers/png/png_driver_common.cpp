/*
 * Decodes PNG bytes into 8-bit images and encodes images as PNG bytes, mostly with libpng's
 * simplified API. Reading takes the size and format from the header, checks the size against the
 * length of the file, and only then allocates and decodes. Interlaced files with 16 bits a channel
 * go through libpng's row interface instead. Writing works on a copy, which it brings into one of
 * four formats, and appends to the caller's buffer, with a second try when the estimated room was
 * too small.
 */
#include "drivers/png/png_driver_common.h"

#include <png.h>

namespace PNGDriverCommon {

// Failures show in the result of each call; this tells people why.
static void check_error(const png_image &p_image) {
	// The two low bits are 0 for success, 1 for a warning, 2 for an error and 3 for an error after
	// a warning, so warnings alone stay silent.
	const png_uint_32 failed = p_image.warning_or_error & 3;
	if (failed > 1) {
		PRINT_WARNING(p_image.message);
	}
}

// The most that a compressed byte can stand for, when each of its bits is a pixel of the palette.
static constexpr int64_t MAX_EXPANSION = 1032 * 8 * 4;

struct Bytes {
	const uint8_t *at;
	size_t left;
};

// Row by row: the short way mixes up interlaced rows while it brings 16 bits a channel down to 8.
static bool read_deep_rows(Bytes p_bytes, bool p_is_linear, uint8_t *r_pixels, size_t p_stride, uint32_t p_height) {
	// libpng requires that an error handler doesn't return. The jump lands at the `setjmp` below,
	// which cleans up and returns false.
	const auto fail = [](png_structp p_png, png_const_charp p_message) {
		PRINT_WARNING(p_message);
		png_longjmp(p_png, 1);
	};
	const auto read = [](png_structp p_png, png_bytep r_to, size_t p_size) {
		Bytes &bytes = *static_cast<Bytes *>(png_get_io_ptr(p_png));
		if (p_size > bytes.left) {
			png_error(p_png, "read beyond end of data");
		}
		memcpy(r_to, bytes.at, p_size);
		bytes.at += p_size;
		bytes.left -= p_size;
	};
	png_structp png = png_create_read_struct(PNG_LIBPNG_VER_STRING, nullptr, fail, [](png_structp, png_const_charp) {});
	if (!png) {
		return false;
	}
	png_infop info = png_create_info_struct(png);
	// Each later `png_error`, those of libpng itself included, comes back here with a value other
	// than 0, so there is one place that frees the structures.
	if (!info || setjmp(png_jmpbuf(png))) {
		png_destroy_read_struct(&png, &info, nullptr);
		return false;
	}
	png_set_read_fn(png, &p_bytes, read);
	png_read_info(png, info);
	double gamma = 0;
	// Without a gamma of its own, the file counts as linear (1) or as already encoded for the
	// screen. In the second case 2.2 * 1 / 2.2 is 1, and the values stay as they are.
	if (!png_get_gAMA(png, info, &gamma)) {
		gamma = p_is_linear ? 1 : 1 / 2.2;
	}
	png_set_gamma(png, 2.2, gamma);
	png_set_expand(png);
	png_set_scale_16(png);
	// 7 passes for an interlaced file. It has to be asked for before `png_read_update_info`, which
	// fixes the row size that is compared next.
	int passes = png_set_interlace_handling(png);
	png_read_update_info(png, info);
	if (png_get_rowbytes(png, info) != p_stride) {
		png_error(png, "unexpected row size");
	}
	// Each pass goes over the whole image and fills in only its own pixels, so the rows must keep
	// what earlier passes left in them.
	for (; passes > 0; --passes) {
		for (uint32_t y = 0; y < p_height; ++y) {
			png_read_row(png, r_pixels + y * p_stride, nullptr);
		}
	}
	png_destroy_read_struct(&png, &info, nullptr);
	return true;
}

Error png_to_image(const uint8_t *p_source, int64_t p_size, bool p_force_linear, const Ref<Image> &p_image) {
	png_image png_img = {};
	png_img.version = PNG_IMAGE_VERSION;
	int success = png_image_begin_read_from_memory(&png_img, p_source, p_size < 0 ? SIZE_MAX : size_t(p_size));
	check_error(png_img);
	FAIL_IF_V(!success, ERR_FILE_CORRUPT);

	// 8 bits a channel, red first, palettes resolved.
	png_img.format &= ~(PNG_FORMAT_FLAG_LINEAR | PNG_FORMAT_FLAG_COLORMAP | PNG_FORMAT_FLAG_BGR | PNG_FORMAT_FLAG_AFIRST);
	// With those flags gone, only colour and alpha tell the formats apart, which leaves the four
	// cases below.
	Image::Format format;
	switch (png_img.format) {
		case PNG_FORMAT_GRAY: format = Image::FORMAT_L8; break;
		case PNG_FORMAT_GA: format = Image::FORMAT_LA8; break;
		case PNG_FORMAT_RGB: format = Image::FORMAT_RGB8; break;
		case PNG_FORMAT_RGBA: format = Image::FORMAT_RGBA8; break;
		default: png_image_free(&png_img); FAIL_NOW_V(ERR_UNAVAILABLE, "Unsupported png format.");
	}
	if (!p_force_linear) {
		png_img.flags |= PNG_IMAGE_FLAG_16BIT_sRGB;
	}

	// Bytes a row, in 64 bits so that the product with the height can be checked before it is
	// narrowed to `int`. A file of 100 bytes that claims 1000 x 1000 pixels of RGBA would need
	// 4000000 bytes; divided by 33024 that is 121, more than 100, so it is refused without
	// allocating.
	const int64_t stride = int64_t(png_img.width) * PNG_IMAGE_SAMPLE_CHANNELS(png_img.format);
	const bool is_too_large = png_img.width > Image::MAX_WIDTH || png_img.height > Image::MAX_HEIGHT ||
			(p_size >= 0 && stride * png_img.height / MAX_EXPANSION > p_size);
	PoolVector<uint8_t> buffer;
	const Error err = is_too_large ? ERR_FILE_CORRUPT : buffer.resize(int(stride * png_img.height));
	if (err != OK) {
		png_image_free(&png_img);
		FAIL_IF_V(is_too_large, err, "The PNG image claims a size that can't be right.");
		return err;
	}
	{
		// The block ends the write access before the image is given the buffer.
		const PoolVector<uint8_t>::Write w = buffer.write();
		// The file's header: bits a channel, and whether it is interlaced.
		if (p_source[24] == 16 && p_source[28] != 0) {
			// The other reader starts again from the first byte, so what the simplified API holds
			// is released here. `png_image_finish_read` does that by itself in the other branch.
			png_image_free(&png_img);
			success = read_deep_rows({ p_source, p_size < 0 ? SIZE_MAX : size_t(p_size) }, p_force_linear, w.ptr(), stride, png_img.height);
		} else {
			success = png_image_finish_read(&png_img, nullptr, w.ptr(), png_int_32(stride), nullptr);
			check_error(png_img);
		}
		FAIL_IF_V(!success, ERR_FILE_CORRUPT);
	}
	p_image->create(int(png_img.width), int(png_img.height), false, format, buffer);
	return OK;
}

// On failure the buffer may be left longer than it was, so callers have to discard it.
Error image_to_png(const Ref<Image> &p_image, PoolVector<uint8_t> &p_buffer) {
	const Ref<Image> source_image = p_image->duplicate();
	if (source_image->is_compressed()) {
		source_image->decompress();
	}
	FAIL_IF_V(source_image->is_compressed(), FAILED);

	png_image png_img = {};
	png_img.version = PNG_IMAGE_VERSION;
	png_img.width = source_image->get_width();
	png_img.height = source_image->get_height();
	switch (source_image->get_format()) {
		case Image::FORMAT_L8: png_img.format = PNG_FORMAT_GRAY; break;
		case Image::FORMAT_LA8: png_img.format = PNG_FORMAT_GA; break;
		case Image::FORMAT_RGB8: png_img.format = PNG_FORMAT_RGB; break;
		case Image::FORMAT_RGBA8: png_img.format = PNG_FORMAT_RGBA; break;
		// Other formats become RGBA8 or RGB8, depending on whether the pixels really use alpha.
		// The conversion changes the duplicate and not the caller's image.
		default: {
			const bool has_alpha = source_image->detect_alpha() != Image::ALPHA_NONE;
			source_image->convert(has_alpha ? Image::FORMAT_RGBA8 : Image::FORMAT_RGB8);
			png_img.format = has_alpha ? PNG_FORMAT_RGBA : PNG_FORMAT_RGB;
			break;
		}
	}

	const PoolVector<uint8_t> pixels = source_image->get_data();
	const PoolVector<uint8_t>::Read reader = pixels.read();
	const int buffer_offset = p_buffer.size();
	const size_t png_size_estimate = PNG_IMAGE_PNG_SIZE_MAX(png_img);
	// Makes room behind what the buffer already holds and encodes into it. The result says whether
	// there was memory; `r_success` says whether libpng succeeded. When the room was too small,
	// libpng leaves the size that it needs in `r_size`.
	const auto write = [&](size_t p_room, size_t &r_size, int &r_success) {
		// Buffer sizes are `int`: behind a tag of 4 bytes, at most 2147483643 more fit.
		if (p_room > size_t(INT32_MAX - buffer_offset)) {
			return ERR_OUT_OF_MEMORY;
		}
		const Error err = p_buffer.resize(buffer_offset + int(p_room));
		if (err == OK) {
			r_size = p_room;
			const PoolVector<uint8_t>::Write w = p_buffer.write();
			r_success = png_image_write_to_memory(&png_img, w.ptr() + buffer_offset, &r_size, 0, reader.ptr(), 0, nullptr);
			check_error(png_img);
		}
		return err;
	};

	size_t compressed_size = 0;
	int success = 0;
	Error err = write(png_size_estimate, compressed_size, success);
	FAIL_IF_V(err, err);
	if (!success) {
		// The memory was enough, so writing failed for another reason.
		FAIL_IF_V(compressed_size <= png_size_estimate, FAILED);
		// The size is both the room and the result. That works because the room is passed by
		// value.
		err = write(compressed_size, compressed_size, success);
		FAIL_IF_V(err, err);
		FAIL_IF_V(!success, FAILED);
	}
	// Cuts off the unused part of the estimate: with 4 bytes in front and 70 written, 74 remain.
	err = p_buffer.resize(buffer_offset + int(compressed_size));
	FAIL_IF_V(err, err);
	return OK;
}

} // namespace PNGDriverCommon
