#include "libraries/yuv/yuv.h"

#include <array>
#include <bit>
#include <cstring>

// What each sample adds to the three colours lies in one word, so that two additions make a pixel. Blue begins at bit 0, red at 11 and
// green at 22 with half a unit below it. Above the 8 bits of a colour is one that says that it is too bright, and then a bias, which
// is gone where the colour is negative.
static constexpr int BLUE = 0, RED = 11, GREEN = 22;
static constexpr uint32_t ONES = 1u << BLUE | 1u << RED | 1u << GREEN;
static constexpr uint32_t TOO_BRIGHT = ONES << 8;
static constexpr uint32_t BIAS = ONES << 9;

struct YuvTables {
	std::array<uint32_t, 256> y, u, v;
};

static constexpr int round_to_int(double p_value) { return int(p_value < 0 ? p_value - 0.5 : p_value + 0.5); }

static constexpr uint32_t pack(double p_red, double p_green, double p_blue) {
	return (uint32_t(round_to_int(p_red)) << RED) + (uint32_t(round_to_int(p_green * 2)) << (GREEN - 1)) +
			(uint32_t(round_to_int(p_blue)) << BLUE);
}

static constexpr YuvTables make_tables() {
	YuvTables tables = {};
	for (int i = 0; i < 256; ++i) {
		const double luma = 1.164 * (i - 16) < 260 ? 1.164 * (i - 16) : 260;
		const double above_black = luma > 0 ? luma : 0;
		const double color = i - 128;
		tables.y[i] = pack(above_black, above_black, luma) + (1u << (GREEN + 9));
		tables.u[i] = pack(0, -0.383 * color, 1.976 * color) + (1u << (BLUE + 9));
		tables.v[i] = pack(1.596 * color, -0.813 * color, 0) + (1u << (RED + 9));
	}
	return tables;
}

static constexpr YuvTables TABLES = make_tables();

template <typename T>
static T make_pixels(T p_words) {
	const T positive = (p_words & BIAS) >> 9;
	const T bright = (p_words & TOO_BRIGHT) >> 8;
	const T words = (p_words | ((bright << 8) - bright)) & ((positive << 8) - positive);
	return (words >> RED & 255) | (words >> GREEN & 255) << 8 | (words & 255) << 16 | 255u << 24;
}

// Makes pixels of the words that lie in their place.
static void finish_row(uint8_t *r_pixels, int p_width) {
	static_assert(std::endian::native == std::endian::little);
	using FourWords = uint32_t __attribute__((vector_size(16)));
	int x = 0;
	for (; x + 4 <= p_width; x += 4, r_pixels += 16) {
		FourWords words;
		memcpy(&words, r_pixels, 16);
		words = make_pixels(words);
		memcpy(r_pixels, &words, 16);
	}
	for (; x < p_width; ++x, r_pixels += 4) {
		uint32_t word;
		memcpy(&word, r_pixels, 4);
		word = make_pixels(word);
		memcpy(r_pixels, &word, 4);
	}
}

// The shifts say how often colour is halved. Rows and columns that share it are made together.
template <int ShiftX, int ShiftY>
static void convert(uint8_t *r_pixels, const YuvPicture &p_picture, ptrdiff_t p_stride) {
	constexpr int COLUMNS = 1 << ShiftX, ROWS = 1 << ShiftY;
	for (int top = 0; top < p_picture.height; top += ROWS) {
		const uint8_t *u = p_picture.u + (top >> ShiftY) * p_picture.uv_stride;
		const uint8_t *v = p_picture.v + (top >> ShiftY) * p_picture.uv_stride;
		const uint8_t *y = p_picture.y + top * p_picture.y_stride;
		uint8_t *pixels = r_pixels + top * p_stride;
		const auto make_block = [&](int p_left, int p_columns, int p_rows) {
			const uint32_t uv = TABLES.u[u[p_left >> ShiftX]] + TABLES.v[v[p_left >> ShiftX]];
			for (int row = 0; row < p_rows; ++row) {
				for (int x = p_left; x < p_left + p_columns; ++x) {
					const uint32_t word = TABLES.y[y[row * p_picture.y_stride + x]] + uv;
					memcpy(pixels + row * p_stride + ptrdiff_t(x) * 4, &word, 4);
				}
			}
		};
		const int rows = p_picture.height - top < ROWS ? 1 : ROWS;
		const int whole = p_picture.width & ~(COLUMNS - 1);
		if (rows == ROWS) {
			for (int x = 0; x < whole; x += COLUMNS) {
				make_block(x, COLUMNS, ROWS);
			}
		} else {
			for (int x = 0; x < whole; x += COLUMNS) {
				make_block(x, COLUMNS, 1);
			}
		}
		if (whole < p_picture.width) {
			make_block(whole, 1, rows);
		}
		for (int row = 0; row < rows; ++row) {
			finish_row(pixels + row * p_stride, p_picture.width);
		}
	}
}

void yuv420_to_rgba(uint8_t *r_pixels, const YuvPicture &p_picture, ptrdiff_t p_stride) { convert<1, 1>(r_pixels, p_picture, p_stride); }
void yuv422_to_rgba(uint8_t *r_pixels, const YuvPicture &p_picture, ptrdiff_t p_stride) { convert<1, 0>(r_pixels, p_picture, p_stride); }
void yuv444_to_rgba(uint8_t *r_pixels, const YuvPicture &p_picture, ptrdiff_t p_stride) { convert<0, 0>(r_pixels, p_picture, p_stride); }
