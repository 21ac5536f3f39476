/*
 * Turns PVRTC blocks of 8 bytes back into pixels by blending colours between the middles of
 * neighbouring blocks. `get_pvrtc_size` tells whether the blocks form a grid that can be
 * addressed; `decompress_pvrtc` doesn't check this itself, so callers have to ask first. It walks
 * the picture in windows, has `load_window` unpack the colours and modulations of four blocks for
 * each, and lets `decompress_pixel` mix the two blended colours by the pixel's weight.
 */
#include "libraries/pvrtc/pvrtc_decoder.h"

#include "libraries/pvrtc/pvrtc_blocks.h"

#include <bit>

namespace {

constexpr int BLOCK_HEIGHT = 4;

// At least 2, so that even a 4 x 4 picture takes 2 x 2 blocks, or 32 bytes.
int get_column_count(bool p_is_2bit, int p_width) { return std::max(2, p_width / (p_is_2bit ? 8 : 4)); }
int get_row_count(int p_height) { return std::max(2, p_height / BLOCK_HEIGHT); }

struct Color {
	// Red, green and blue of 5 bits, alpha of 4.
	int channels[4];
};

// What four neighbouring blocks say, their pixels side by side.
struct Window {
	Color first[4];
	Color second[4];
	// Room for two blocks of 8 x 4 pixels each way; blocks of 4 x 4 use the left 8 columns.
	uint8_t modulations[8][16];
	uint8_t modes[8][16];
};

uint32_t load_word(const uint8_t *p_bytes) {
	// Lowest byte first on any machine and at any address.
	return uint32_t(p_bytes[0]) | uint32_t(p_bytes[1]) << 8 | uint32_t(p_bytes[2]) << 16 | uint32_t(p_bytes[3]) << 24;
}

bool is_opaque(uint32_t p_half) { return p_half & 0x8000; }

Color unpack_color(uint32_t p_half) {
	if (is_opaque(p_half)) {
		return { { int(p_half >> 10 & 31), int(p_half >> 5 & 31), int(p_half & 31), 15 } };
	}
	const int red = p_half >> 8 & 15, green = p_half >> 4 & 15, blue = p_half & 15, alpha = p_half >> 12 & 7;
	// Widens 4 bits to 5 by repeating the highest: 15 becomes 30 | 1 = 31, and 8 becomes 16 | 1 =
	// 17.
	return { { red << 1 | red >> 3, green << 1 | green >> 3, blue << 1, alpha << 1 } };
}

void unpack_colors(uint32_t p_word, Color &r_first, Color &r_second) {
	// Bit 0 is the mode of the block, not a part of the colour.
	const uint32_t first = p_word & 0xfffe, second = p_word >> 16;
	r_first = unpack_color(first);
	r_second = unpack_color(second);
	// The first colour's blue lacks bits, which are made of its highest ones.
	int &blue = r_first.channels[2];
	// One bit is missing in an opaque colour, two in the other kind: 30 | 1 and 28 | 3 are both
	// 31.
	blue |= is_opaque(first) ? blue >> 4 : blue >> 3;
	if (!is_opaque(second)) {
		blue |= blue >> 4;
	}
}

void unpack_modulations(const uint8_t *p_block, bool p_is_2bit, int p_column, int p_row, Window &r_window) {
	uint32_t bits = load_word(p_block);
	const uint8_t mode = load_word(p_block + 4) & 1;
	const int width = p_is_2bit ? 8 : 4;
	for (int y = 0; y < BLOCK_HEIGHT; ++y) {
		for (int x = 0; x < width; ++x) {
			uint8_t &modulation = r_window.modulations[p_row + y][p_column + x];
			r_window.modes[p_row + y][p_column + x] = mode;
			if (p_is_2bit && !mode) {
				// One bit for each of 32 pixels, so only the outer steps occur.
				modulation = bits & 1 ? 3 : 0;
				bits >>= 1;
			} else if (!p_is_2bit || ((x ^ y) & 1) == 0) {
				// Two bits for each of 16 pixels: the whole of a 4 x 4 block, or every other pixel
				// of an 8 x 4 one, like a chessboard. The skipped ones stay 0, and
				// `decompress_pixel` uses their neighbours instead.
				modulation = bits & 3;
				bits >>= 2;
			}
		}
	}
}

// Between the same colour of four blocks, as values of 8 bits. The place is counted from the middle of the upper left one.
Color interpolate_colors(const Color (&p_colors)[4], bool p_is_2bit, int p_x, int p_y) {
	const int scale = p_is_2bit ? 8 : 4;
	Color color;
	for (int i = 0; i < 4; ++i) {
		const int upper = p_colors[0].channels[i] * scale + p_x * (p_colors[1].channels[i] - p_colors[0].channels[i]);
		const int lower = p_colors[2].channels[i] * scale + p_x * (p_colors[3].channels[i] - p_colors[2].channels[i]);
		int value = upper * 4 + p_y * (lower - upper);
		if (i < 3) {
			// The shift leaves 8 bits whose lowest ones are refilled from the highest: 31 * 16 =
			// 496, then 248, then 248 + 7 = 255.
			value >>= p_is_2bit ? 2 : 1;
			value += value >> 5;
		} else {
			value >>= p_is_2bit ? 1 : 0;
			value += value >> 4;
		}
		color.channels[i] = value;
	}
	return color;
}

// In eighths, from the first colour to the second.
constexpr int WEIGHTS[] = { 0, 3, 5, 8 };
constexpr int PUNCH_THROUGH_WEIGHTS[] = { 0, 4, 4, 8 };

} // namespace

int64_t get_pvrtc_size(bool p_is_2bit, int p_width, int p_height) {
	const uint32_t columns = get_column_count(p_is_2bit, p_width), rows = get_row_count(p_height);
	// With 4 bits a pixel, 16 x 8 has 4 x 2 blocks and takes 64 bytes, while a width of 12 makes 3
	// columns and so gives 0.
	return std::has_single_bit(columns) && std::has_single_bit(rows) ? int64_t(columns) * rows * 8 : 0;
}

static Window load_window(const uint8_t *p_blocks, bool p_is_2bit, int p_columns, int p_rows, int p_column, int p_row) {
	Window window = {};
	for (int i = 0; i < 4; ++i) {
		const int column = std::min(p_column + (i & 1), p_columns - 1), row = std::min(p_row + (i >> 1), p_rows - 1);
		const uint8_t *block = p_blocks + int64_t(twiddle_uv(p_rows, p_columns, row, column)) * 8;
		unpack_colors(load_word(block + 4), window.first[i], window.second[i]);
		unpack_modulations(block, p_is_2bit, (i & 1) * (p_is_2bit ? 8 : 4), (i >> 1) * BLOCK_HEIGHT, window);
	}
	return window;
}

static void decompress_pixel(const Window &p_window, bool p_is_2bit, int p_x, int p_y, uint8_t *r_pixel) {
	// In the right half of the left blocks, or the left half of the right ones.
	const int u = p_is_2bit ? (p_x & 7) | (~p_x & 4) << 1 : (p_x & 3) | (~p_x & 2) << 1;
	// Places 0 and 1 become 4 and 5; 2 and 3 stay. As v runs from 2 to 5, and u from 2 to 5 or
	// from 4 to 11, the neighbours read below are inside of the window.
	const int v = (p_y & 3) | (~p_y & 2) << 1;
	const int x = u - (p_is_2bit ? 4 : 2), y = v - BLOCK_HEIGHT / 2;
	const Color first = interpolate_colors(p_window.first, p_is_2bit, x, y);
	const Color second = interpolate_colors(p_window.second, p_is_2bit, x, y);

	const uint8_t(*modulations)[16] = p_window.modulations;
	const int modulation = modulations[v][u];
	const bool mode = p_window.modes[v][u];
	int weight = WEIGHTS[modulation];
	if (mode && !p_is_2bit) {
		weight = PUNCH_THROUGH_WEIGHTS[modulation];
	} else if (mode && ((u ^ v) & 1)) {
		// A pixel without bits of its own takes the rounded mean of the four around it: 0, 3, 5
		// and 8 give 18 / 4 = 4.
		weight = (WEIGHTS[modulations[v - 1][u]] + WEIGHTS[modulations[v + 1][u]] + WEIGHTS[modulations[v][u - 1]] +
						 WEIGHTS[modulations[v][u + 1]] + 2) /
				4;
	}
	for (int i = 0; i < 4; ++i) {
		r_pixel[i] = uint8_t((first.channels[i] * 8 + weight * (second.channels[i] - first.channels[i])) >> 3);
	}
	// In this mode the step 2 stands for a transparent pixel.
	if (mode && !p_is_2bit && modulation == 2) {
		r_pixel[3] = 0;
	}
}

void decompress_pvrtc(const uint8_t *p_blocks, bool p_is_2bit, int p_width, int p_height, uint8_t *r_pixels) {
	const int block_width = p_is_2bit ? 8 : 4;
	const int columns = get_column_count(p_is_2bit, p_width), rows = get_row_count(p_height);
	// From the middle of each block to the middle of the next one the same four blocks count; those at the edges reach on to them.
	for (int row = 0, top = 0; top < p_height; ++row) {
		// For a height of 16 the windows end at 6, 10, 14 and 16. The last one also takes the rows
		// left over when the height is no multiple of 4.
		const int bottom = row == rows - 1 ? p_height : std::min(p_height, (row + 1) * BLOCK_HEIGHT + BLOCK_HEIGHT / 2);
		for (int column = 0, left = 0; left < p_width; ++column) {
			const int right = column == columns - 1 ? p_width : std::min(p_width, (column + 1) * block_width + block_width / 2);
			const Window window = load_window(p_blocks, p_is_2bit, columns, rows, column, row);
			for (int y = top; y < bottom; ++y) {
				for (int x = left; x < right; ++x) {
					decompress_pixel(window, p_is_2bit, x, y, r_pixels + (int64_t(y) * p_width + x) * 4);
				}
			}
			left = right;
		}
		top = bottom;
	}
}
