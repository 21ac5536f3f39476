/*
 * Turns TGA bytes into an RGBA8 `Image`. `load_image` reads the rest of the file, builds the
 * header, lets `_is_supported` turn down layouts it can't handle, copies the palette and, for the
 * run-length types, unpacks the pixels with `decode_rle`. `convert_to_image` then puts the pixels
 * in their places and swaps blue and red. `_tga_mem_loader_func` takes the same path for bytes in
 * memory.
 */
#include "modules/tga/image_loader_tga.h"

#include "core/files/file_access_memory.h"
#include "core/formats/marshalls.h"

static constexpr int FILE_HEADER_SIZE = 18;
static constexpr int MAX_PACKET_PIXELS = 128;

// Only type 0 is refused by its number, so plain true-colour files, type 2, pass although the enum
// has no name for them.
bool ImageLoaderTGA::_is_supported(const tga_header_s &p_header) {
	const bool is_indexed = p_header.image_type == TGA_TYPE_INDEXED || p_header.image_type == TGA_TYPE_RLE_INDEXED;
	// `palette` in `load_image` has room for 256 entries of three bytes; a longer map or another
	// entry size wouldn't fit it.
	if (is_indexed && (p_header.color_map_length > 256 || p_header.color_map_depth != 24)) {
		return false;
	}
	return p_header.image_type != TGA_TYPE_NO_DATA && p_header.color_map_type == (is_indexed ? 1 : 0) && p_header.image_width > 0 &&
			p_header.image_height > 0 && (p_header.pixel_depth == 8 || p_header.pixel_depth == 24 || p_header.pixel_depth == 32);
}

Error ImageLoaderTGA::load_image(const Ref<Image> &p_image, FileAccess *p_file, bool p_force_linear, float p_scale) {
	PoolVector<uint8_t> bytes;
	Error err = read_rest(p_file, bytes);
	if (err != OK) {
		return err;
	}
	const int64_t src_image_len = bytes.size();
	FAIL_IF_V(src_image_len == 0, ERR_FILE_CORRUPT);
	// With its padding the struct is larger than the 18 bytes in the file, so this also covers the
	// reads up to `file[17]`.
	FAIL_IF_V(src_image_len < (int64_t)sizeof(tga_header_s), ERR_FILE_CORRUPT);

	const PoolVector<uint8_t>::Read r = bytes.read();
	const uint8_t *file = r.ptr();
	const tga_header_s header = { file[0], file[1], tga_type_e(file[2]), decode_uint16(file + 3), decode_uint16(file + 5), file[7],
		decode_uint16(file + 8), decode_uint16(file + 10), decode_uint16(file + 12), decode_uint16(file + 14), file[16], file[17] };
	if (!_is_supported(header)) {
		return FAILED;
	}
	FAIL_IF_V(header.image_width > Image::MAX_WIDTH || header.image_height > Image::MAX_HEIGHT, ERR_FILE_CORRUPT);
	const bool is_encoded = header.image_type == TGA_TYPE_RLE_INDEXED || header.image_type == TGA_TYPE_RLE_RGB ||
			header.image_type == TGA_TYPE_RLE_MONOCHROME;
	const bool is_indexed = header.color_map_type == 1;
	const bool is_monochrome = header.image_type == TGA_TYPE_MONOCHROME || header.image_type == TGA_TYPE_RLE_MONOCHROME;

	// Colours that the file doesn't have are black.
	uint8_t palette[256 * 3] = {};
	// The id lies between header and palette. With an `id_length` of 255 in a file of 100 bytes,
	// the offset is held at 100 and no input is left, rather than a negative amount.
	int64_t offset = MIN<int64_t>(FILE_HEADER_SIZE + header.id_length, src_image_len);
	if (is_indexed) {
		const int64_t size = MIN<int64_t>(header.color_map_length * 3, src_image_len - offset);
		memcpy(palette, file + offset, size);
		offset += size;
	}

	const uint8_t *pixels = file + offset;
	int64_t input_size = src_image_len - offset;
	PoolVector<uint8_t> decoded;
	// Declared outside the block because `pixels` may point into it until the conversion is done.
	PoolVector<uint8_t>::Write w;
	if (is_encoded) {
		const int64_t pixel_count = int64_t(header.image_width) * header.image_height;
		const int pixel_size = header.pixel_depth / 8;
		// A packet gives at most 128 pixels and takes at least its head byte and one pixel. So
		// 1000 x 1000 pixels of 3 bytes need 7813 packets or 31252 bytes, and a shorter input is
		// refused before memory is taken.
		if ((pixel_count + MAX_PACKET_PIXELS - 1) / MAX_PACKET_PIXELS * (1 + pixel_size) > input_size) {
			return ERR_PARSE_ERROR;
		}
		err = decoded.resize(int(pixel_count * pixel_size));
		if (err != OK) {
			return err;
		}
		w = decoded.write();
		err = decode_rle(pixels, pixel_size, w.ptr(), w.size(), input_size);
		if (err != OK) {
			return err;
		}
		pixels = w.ptr();
		input_size = w.size();
	}
	return convert_to_image(p_image, pixels, header, is_indexed ? palette : nullptr, is_monochrome, input_size);
}

// Packets may go on in the next row.
Error ImageLoaderTGA::decode_rle(
		const uint8_t *p_compressed, int p_pixel_size, uint8_t *r_pixels, int64_t p_output_size, int64_t p_input_size) {
	const uint8_t *source = p_compressed, *source_end = p_compressed + p_input_size;
	uint8_t *target = r_pixels, *target_end = r_pixels + p_output_size;
	while (target < target_end) {
		if (source == source_end) {
			return ERR_PARSE_ERROR;
		}
		const uint8_t packet = *source++;
		// The low seven bits are the pixel count less one, the top bit marks a run. With 3-byte
		// pixels, 0x82 writes 9 bytes from 3 stored ones, and 0x02 copies 9 bytes.
		const int size = ((packet & 0x7f) + 1) * p_pixel_size;
		const bool is_run = packet & 0x80;
		const int stored_size = is_run ? p_pixel_size : size;
		if (size > target_end - target || stored_size > source_end - source) {
			return ERR_PARSE_ERROR;
		}
		// A run reads the same pixel again on each pass; a raw packet is copied whole in a single
		// pass.
		for (int i = 0; i < size; i += stored_size) {
			memcpy(target + i, source, stored_size);
		}
		source += stored_size;
		target += size;
	}
	return OK;
}

Error ImageLoaderTGA::convert_to_image(const Ref<Image> &p_image, const uint8_t *p_pixels, const tga_header_s &p_header,
		const uint8_t *p_palette, bool p_is_monochrome, int64_t p_input_size) {
	const int width = p_header.image_width, height = p_header.image_height, pixel_size = p_header.pixel_depth / 8;
	// 8-bit pixels need grey or a palette to get a colour from. A true-colour type with this depth
	// gets through `_is_supported` and ends here.
	if (pixel_size == 1 && !p_is_monochrome && !p_palette) {
		return ERR_INVALID_DATA;
	}
	// The loops below move `source` on without looking at the end, so the whole picture must be
	// there.
	if (int64_t(width) * height * pixel_size > p_input_size) {
		return ERR_PARSE_ERROR;
	}
	PoolVector<uint8_t> data;
	const Error err = data.resize(width * height * 4);
	if (err != OK) {
		return err;
	}
	{
		const PoolVector<uint8_t>::Write w = data.write();
		// These bits tell the corner at which the data starts. With neither set it is the bottom
		// left: in a picture of 10 rows, the first stored row goes to y = 9.
		const bool is_right_first = p_header.image_descriptor & 0x10, is_top_first = p_header.image_descriptor & 0x20;
		const uint8_t *source = p_pixels;
		for (int row = 0; row < height; ++row) {
			const int y = is_top_first ? row : height - 1 - row;
			for (int column = 0; column < width; ++column, source += pixel_size) {
				const int x = is_right_first ? width - 1 - column : column;
				uint8_t *pixel = w.ptr() + (y * width + x) * 4;
				if (pixel_size == 1 && p_is_monochrome) {
					pixel[0] = pixel[1] = pixel[2] = *source;
				} else {
					const uint8_t *color = pixel_size == 1 ? p_palette + *source * 3 : source;
					pixel[0] = color[2];
					pixel[1] = color[1];
					pixel[2] = color[0];
				}
				// Only 32-bit pixels bring their own alpha; the others become opaque.
				pixel[3] = pixel_size == 4 ? source[3] : 255;
			}
		}
	}
	p_image->create(width, height, false, Image::FORMAT_RGBA8, data);
	return OK;
}

// Wraps the bytes as a file to share `load_image`. Failure gives a null reference, not an empty
// image.
Ref<Image> ImageLoaderTGA::_tga_mem_loader_func(const uint8_t *p_tga, int p_size) {
	FileAccessMemory file;
	const Error open_memfile_error = file.open_custom(p_tga, p_size);
	FAIL_IF_V(open_memfile_error, Ref<Image>(), "Could not create memfile for TGA image buffer.");
	const Ref<Image> image(memnew(Image));
	const Error load_error = ImageLoaderTGA().load_image(image, &file, false, 1);
	FAIL_IF_V(load_error, Ref<Image>(), "Failed to load TGA image.");
	return image;
}
