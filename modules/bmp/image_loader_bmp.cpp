/*
 * Turns a BMP file, read into memory as a whole, into an RGBA8 image. `load_image` checks the
 * headers, copies out the color table and finds the pixels; `convert_to_image` then checks the
 * sizes against the bytes present and writes the rows. `get_part` cuts ranges down to what the
 * file holds, so offsets from the headers can't lead outside it. The loader for memory buffers
 * wraps its buffer as a file and takes the same path.
 */
#include "modules/bmp/image_loader_bmp.h"

#include "core/files/file_access_memory.h"
#include "core/formats/marshalls.h"

static constexpr int FILE_HEADER_SIZE = 14;

// As much of a part as the file holds.
static std::span<const uint8_t> get_part(std::span<const uint8_t> p_file, uint64_t p_offset, uint64_t p_size) {
	// In a file of 100 bytes, offset 90 and size 50 give the last 10 bytes; offset 200 gives an
	// empty part.
	const std::span<const uint8_t> rest = p_file.subspan(MIN<uint64_t>(p_offset, p_file.size()));
	return rest.first(MIN<uint64_t>(p_size, rest.size()));
}

Error ImageLoaderBMP::load_image(const Ref<Image> &p_image, FileAccess *p_file, bool p_force_linear, float p_scale) {
	PoolVector<uint8_t> bytes;
	const Error err = read_rest(p_file, bytes);
	if (err != OK) {
		return err;
	}
	// Must outlive `file` and its parts, which point into it.
	const PoolVector<uint8_t>::Read r = bytes.read();
	const std::span<const uint8_t> file(r.ptr(), r.size());
	if (file.size() <= FILE_HEADER_SIZE + BITMAP_INFO_HEADER_MIN_SIZE || file[0] != 'B' || file[1] != 'M') {
		return ERR_INVALID_DATA;
	}

	BMPHeader bmp_header;
	// The size check above leaves at least 55 bytes, so these fixed offsets, up to byte 33, are
	// within the file.
	bmp_header.bmp_file_header = { decode_uint32(&file[2]), decode_uint32(&file[10]) };
	bmp_header.bmp_info_header = { decode_uint32(&file[14]), decode_uint32(&file[18]), decode_uint32(&file[22]), decode_uint16(&file[26]),
		decode_uint16(&file[28]), decode_uint32(&file[30]) };
	FAIL_IF_V(bmp_header.bmp_info_header.bmp_header_size < BITMAP_INFO_HEADER_MIN_SIZE, ERR_FILE_CORRUPT,
			vformat("Couldn't parse the BMP info header. The file is likely corrupt: %s", p_file->get_path()));
	FAIL_IF_V(bmp_header.bmp_info_header.bmp_planes != 1, ERR_FILE_CORRUPT,
			vformat("Couldn't parse the BMP planes. The file is likely corrupt: %s", p_file->get_path()));
	switch (bmp_header.bmp_info_header.bmp_compression) {
		case 1:	 // RLE8
		case 2:	 // RLE4
		case 12: // CMYK, RLE8
		case 13: // CMYK, RLE4
			FAIL_NOW_V(ERR_UNAVAILABLE, vformat("Compressed BMP files are not supported: %s", p_file->get_path()));
	}

	// The table follows the info header: with a header of 40 bytes it starts at byte 54. Entries
	// the file is too short for stay 0. Above 8 bits a pixel, whatever is copied here goes unused.
	ColorTable colors = {};
	const std::span<const uint8_t> table =
			get_part(file, uint64_t(FILE_HEADER_SIZE) + bmp_header.bmp_info_header.bmp_header_size, sizeof(colors));
	memcpy(colors, table.data(), table.size());

	// Writers that don't know the size of the file say 0, which wraps around to more than there is.
	const uint32_t offset = bmp_header.bmp_file_header.bmp_data_offset;
	// A size of 0 and an offset of 54 give 4294967242, which `get_part` cuts to the rest of the
	// file.
	return convert_to_image(p_image, get_part(file, offset, bmp_header.bmp_file_header.bmp_file_size - offset), colors, bmp_header);
}

// Fills `p_image` only at the very end, so a failure leaves it as it was.
Error ImageLoaderBMP::convert_to_image(
		const Ref<Image> &p_image, std::span<const uint8_t> p_pixels, const ColorTable &p_colors, const BMPHeader &p_header) {
	if (p_pixels.empty()) {
		return FAILED;
	}
	const uint32_t width = p_header.bmp_info_header.bmp_width, height = p_header.bmp_info_header.bmp_height;
	const uint32_t bits = p_header.bmp_info_header.bmp_bit_count;
	switch (bits) {
		case 1:
			// With 8 pixels to a byte, this makes each row's pixels end on a whole byte, as the
			// division in `line_width` needs.
			FAIL_IF_V(width % 8 != 0, ERR_UNAVAILABLE,
					vformat("1-bpp BMP images must have a width that is a multiple of 8, but the imported BMP is %d pixels wide.", width));
			FAIL_IF_V(height % 8 != 0, ERR_UNAVAILABLE,
					vformat("1-bpp BMP images must have a height that is a multiple of 8, but the imported BMP is %d pixels tall.",
							height));
			break;
		case 4:
			FAIL_IF_V(width % 2 != 0, ERR_UNAVAILABLE,
					vformat("4-bpp BMP images must have a width that is a multiple of 2, but the imported BMP is %d pixels wide.", width));
			FAIL_IF_V(height % 2 != 0, ERR_UNAVAILABLE,
					vformat("4-bpp BMP images must have a height that is a multiple of 2, but the imported BMP is %d pixels tall.",
							height));
			break;
		case 8:
		case 24:
		case 32: break;
		default: FAIL_NOW_V(ERR_UNAVAILABLE, vformat("%d-bpp BMP images are not supported.", bits));
	}
	// In 64 bits, as the product of two 32-bit sizes may not fit into 32.
	const uint64_t data_len = uint64_t(width) * height;
	FAIL_IF_V(data_len == 0, ERR_BUG, "Couldn't parse the BMP image data.");
	// Rows are padded to a multiple of 4 bytes: 5 pixels of 24 bits take 15 bytes, stored as 16.
	const uint64_t line_width = (uint64_t(width) * bits / 8 + 3) / 4 * 4;
	// The height of images stored from the top down is negative, and so too large here.
	FAIL_IF_V(width > Image::MAX_WIDTH || height > Image::MAX_HEIGHT || line_width * height > p_pixels.size(), ERR_FILE_CORRUPT,
			"The BMP image claims a size that can't be right.");

	PoolVector<uint8_t> data;
	const Error err = data.resize(int(data_len * 4));
	if (err != OK) {
		return err;
	}
	{
		// Write access ends with this block, before the image is given the data.
		const PoolVector<uint8_t>::Write w = data.write();
		uint8_t *pixel = w.ptr();
		// The file stores the bottom row first, so the last stored row is written first.
		for (uint32_t y = height; y-- > 0;) {
			const uint8_t *row = p_pixels.data() + y * line_width;
			for (uint32_t bit = 0; bit < width * bits; bit += bits, pixel += 4) {
				const uint8_t *color = row + bit / 8;
				if (bits <= 8) {
					// The leftmost pixel is in the highest bits. With 4 bits a pixel, bit 0 gives
					// a shift of 4 and bit 4 a shift of 0; the mask is 15 for both. An index can't
					// exceed 255, the table's last entry.
					color = p_colors[*color >> (8 - bits - bit % 8) & ((1 << bits) - 1)];
				}
				pixel[0] = color[2];
				pixel[1] = color[1];
				pixel[2] = color[0];
				// Only 32-bit pixels bring their own alpha; a table color's fourth byte is
				// ignored.
				pixel[3] = bits == 32 ? color[3] : 255;
			}
		}
	}
	p_image->create(int(width), int(height), false, Image::FORMAT_RGBA8, data);
	return OK;
}

// Returns a null reference on failure.
Ref<Image> ImageLoaderBMP::_bmp_mem_loader_func(const uint8_t *p_bmp, int p_size) {
	FileAccessMemory file;
	const Error open_memfile_error = file.open_custom(p_bmp, p_size);
	FAIL_IF_V(open_memfile_error, Ref<Image>(), "Could not create memfile for BMP image buffer.");
	const Ref<Image> image(memnew(Image));
	const Error load_error = ImageLoaderBMP().load_image(image, &file, false, 1);
	FAIL_IF_V(load_error, Ref<Image>(), "Failed to load BMP image.");
	return image;
}
