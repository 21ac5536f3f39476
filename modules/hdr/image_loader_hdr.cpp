/*
 * Decodes a Radiance file into RGBE9995 pixels. `load_image` reads the text header and the size,
 * takes the rest of the file into memory, then unpacks it row by row and converts each row in
 * place. One source pointer, passed by reference, runs through the rows, so they must be decoded
 * in order. The image is created after the last row, so a failure before that leaves it as it was.
 */
#include "modules/hdr/image_loader_hdr.h"

#include "core/files/file_access.h"
#include "core/image/image_pixels.h"

// A run's code is 128 plus its length and must fit a byte: 255 - 128 = 127.
static constexpr int MAX_RUN = 127;

// The widths that scanlines with runs may have; narrower ones are always plain.
static constexpr int MIN_ENCODED_WIDTH = 8;

// To the line with the size.
static Error read_header(const FileAccess *f) {
	const String signature = f->get_word();
	FAIL_IF_V(signature != "#?RADIANCE" && signature != "#?RGBE", ERR_FILE_UNRECOGNIZED,
			"Unsupported header information in HDR: " + signature + ".");
	while (true) {
		const String line = f->get_line();
		// Checked before the empty line, so that a file that stops here isn't taken for one with a
		// finished header.
		FAIL_IF_V(f->eof_reached(), ERR_FILE_UNRECOGNIZED);
		if (line.empty()) {
			return OK;
		}
		if (line.begins_with("FORMAT=")) {
			FAIL_IF_V(line != "FORMAT=32-bit_rle_rgbe", ERR_FILE_UNRECOGNIZED, "Only 32-bit_rle_rgbe is supported for HDR files.");
		} else if (!line.begins_with("#")) {
			PRINT_WARNING("Ignoring unsupported header information in HDR: " + line + ".");
		}
	}
}

// One of the four bytes of each pixel in a row. Moves the source behind what it read.
static Error decode_channel(const uint8_t *&r_source, const uint8_t *p_end, int p_width, uint8_t *r_row) {
	for (int x = 0; x < p_width;) {
		FAIL_IF_V(r_source == p_end, ERR_FILE_CORRUPT);
		const int code = *r_source++;
		// Codes up to 128 announce that many separate bytes, larger ones a run of a single byte:
		// 131, 7 gives 7 three times; 2, 5, 6 gives 5 and 6.
		const bool is_run = code > 128;
		const int count = is_run ? code - 128 : code;
		const int stored_count = is_run ? 1 : count;
		// Must come before the copy, which checks neither the end of the row nor that of the
		// source.
		FAIL_IF_V(count == 0 || count > p_width - x || stored_count > p_end - r_source, ERR_FILE_CORRUPT);
		for (int i = 0; i < count; ++i, ++x) {
			r_row[x * 4] = r_source[is_run ? 0 : i];
		}
		r_source += stored_count;
	}
	return OK;
}

static Error decode_scanline(const uint8_t *&r_source, const uint8_t *p_end, int width, uint8_t *r_row) {
	FAIL_IF_V(p_end - r_source < 4, ERR_FILE_CORRUPT);
	// A row with runs starts with 2, 2 and its width, high byte first: 2, 2, 4, 0 means 4 << 8 | 0
	// = 1024. Otherwise these four bytes are already the first pixel.
	if (width < MIN_ENCODED_WIDTH || r_source[0] != 2 || r_source[1] != 2 || r_source[2] >= 128) {
		FAIL_IF_V(p_end - r_source < width * 4, ERR_FILE_CORRUPT);
		memcpy(r_row, r_source, width * 4);
		r_source += width * 4;
		return OK;
	}
	const int len = r_source[2] << 8 | r_source[3];
	FAIL_IF_V(len != width, ERR_FILE_CORRUPT, "Invalid decoded scanline length, corrupt HDR.");
	r_source += 4;
	// Each channel is stored for the whole row before the next; the offset interleaves them.
	for (int channel = 0; channel < 4; ++channel) {
		const Error err = decode_channel(r_source, p_end, width, r_row + channel);
		if (err != OK) {
			return err;
		}
	}
	return OK;
}

static float srgb_to_linear(float p_channel) {
	return p_channel < 0.04045f ? p_channel / 12.92f : std::pow((p_channel + 0.055f) / 1.055f, 2.4f);
}

// The fourth byte is an exponent for all three colours: 255 with exponent 129 gives 255 * 2 / 255
// = 2. The colour is complete before the result overwrites the same four bytes.
static void convert_pixel(uint8_t *p_pixel, bool p_force_linear) {
	const double scale = std::ldexp(1.0, p_pixel[3] - 128);
	Color color;
	for (int i = 0; i < 3; ++i) {
		const float channel = float(p_pixel[i] * scale / 255.0);
		color[i] = p_force_linear ? srgb_to_linear(channel) : channel;
	}
	encode_pixel(Image::FORMAT_RGBE9995, p_pixel, color);
}

Error ImageLoaderHDR::load_image(const Ref<Image> &p_image, FileAccess *p_file, bool p_force_linear, float p_scale) {
	Error err = read_header(p_file);
	if (err != OK) {
		return err;
	}
	FAIL_IF_V(p_file->get_word() != "-Y", ERR_FILE_CORRUPT);
	const int height = p_file->get_word().to_int();
	FAIL_IF_V(p_file->get_word() != "+X", ERR_FILE_CORRUPT);
	const int width = p_file->get_line().to_int();
	FAIL_IF_V(width <= 0 || width > Image::MAX_WIDTH || height <= 0 || height > Image::MAX_HEIGHT, ERR_FILE_CORRUPT);

	PoolVector<uint8_t> bytes;
	err = read_rest(p_file, bytes);
	if (err != OK) {
		return err;
	}
	// The fewest bytes that a row can take, all in longest runs: for width 1024, 4 + 4 * 2 * 9 =
	// 76. This refuses a short file before memory is taken for the size it claims.
	const int min_encoded_size = 4 + 4 * 2 * ((width + MAX_RUN - 1) / MAX_RUN);
	const int min_row_size = width < MIN_ENCODED_WIDTH ? width * 4 : MIN(width * 4, min_encoded_size);
	FAIL_IF_V(int64_t(min_row_size) * height > bytes.size(), ERR_FILE_CORRUPT, "The HDR file ends too early.");

	PoolVector<uint8_t> data;
	err = data.resize(width * height * 4);
	if (err != OK) {
		return err;
	}
	{
		const PoolVector<uint8_t>::Read r = bytes.read();
		const PoolVector<uint8_t>::Write w = data.write();
		const uint8_t *source = r.begin();
		for (int y = 0; y < height; ++y) {
			uint8_t *row = w.ptr() + y * width * 4;
			err = decode_scanline(source, r.end(), width, row);
			if (err != OK) {
				return err;
			}
			for (int x = 0; x < width; ++x) {
				convert_pixel(row + x * 4, p_force_linear);
			}
		}
	}
	p_image->create(width, height, false, Image::FORMAT_RGBE9995, data);
	return OK;
}
