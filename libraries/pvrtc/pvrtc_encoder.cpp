#include "libraries/pvrtc/pvrtc_encoder.h"

#include "libraries/pvrtc/pvrtc_blocks.h"

#include <vector>

// A block keeps two colours, and each pixel a step between them. Both are blended with those of the blocks around, so that the
// colours of a block reach over its edges.

// The least and the greatest value of each channel, red to alpha, as a decoder will see them.
struct PvrTcEncoder::Colors {
	uint8_t min[4];
	uint8_t max[4];
};

namespace {

// Of the four blocks around each of a block's 16 pixels: the upper left one, its right neighbour, and the two below. In sixteenths.
constexpr uint8_t FACTORS[16][4] = {
	{ 4, 4, 4, 4 },
	{ 2, 6, 2, 6 },
	{ 8, 0, 8, 0 },
	{ 6, 2, 6, 2 },
	{ 2, 2, 6, 6 },
	{ 1, 3, 3, 9 },
	{ 4, 0, 12, 0 },
	{ 3, 1, 9, 3 },
	{ 8, 8, 0, 0 },
	{ 4, 12, 0, 0 },
	{ 16, 0, 0, 0 },
	{ 12, 4, 0, 0 },
	{ 6, 6, 2, 2 },
	{ 3, 9, 1, 3 },
	{ 12, 0, 4, 0 },
	{ 9, 3, 3, 1 },
};

// Packs a colour into 16 bits, whose highest tells whether it is opaque, and changes it to what these bits mean. `p_blue_bits` is 5,
// or 4 for the first colour of a block, whose lowest bit belongs to someone else. Values are cut, or rounded up with `p_up`.
uint32_t pack_color(uint8_t *r_color, int p_blue_bits, bool p_up) {
	const auto quantize = [p_up](uint8_t &r_value, int p_bits) {
		const uint32_t top = (1 << p_bits) - 1;
		const uint32_t value = (r_value * top + (p_up ? 254 : 0)) / 255;
		r_value = uint8_t(value * 255 / top);
		return value;
	};
	const uint32_t alpha = quantize(r_color[3], 3);
	const bool is_opaque = alpha == 7;
	const int bits = is_opaque ? 5 : 4;
	const uint32_t red = quantize(r_color[0], bits);
	const uint32_t green = quantize(r_color[1], bits);
	const uint32_t blue = quantize(r_color[2], p_blue_bits - (is_opaque ? 0 : 1)) << (5 - p_blue_bits);
	return is_opaque ? 1 << 15 | red << 10 | green << 5 | blue : alpha << 12 | red << 8 | green << 4 | blue;
}

void store_word(uint8_t *r_bytes, uint32_t p_word) {
	for (int i = 0; i < 4; ++i) {
		r_bytes[i] = uint8_t(p_word >> i * 8);
	}
}

} // namespace

PvrTcEncoder::Colors PvrTcEncoder::BlockMinMax(const uint8_t *p_pixels, int p_size, int p_x, int p_y) {
	Colors colors = { { 255, 255, 255, 255 }, {} };
	for (int y = p_y * 4; y < p_y * 4 + 4; ++y) {
		const uint8_t *pixel = p_pixels + (int64_t(y) * p_size + p_x * 4) * 4;
		for (int i = 0; i < 16; ++i) {
			colors.min[i % 4] = std::min(colors.min[i % 4], pixel[i]);
			colors.max[i % 4] = std::max(colors.max[i % 4], pixel[i]);
		}
	}
	return colors;
}

void PvrTcEncoder::Encode4Bpp(uint8_t *r_blocks, const uint8_t *p_pixels, int p_size) {
	const int count = p_size / 4, mask = count - 1;
	std::vector<Colors> colors(size_t(count) * count);
	for (int y = 0; y < count; ++y) {
		for (int x = 0; x < count; ++x) {
			Colors &block = colors[size_t(y) * count + x];
			block = BlockMinMax(p_pixels, p_size, x, y);
			const uint32_t first = pack_color(block.min, 4, false), second = pack_color(block.max, 5, true);
			store_word(r_blocks + size_t(twiddle_uv(count, count, y, x)) * 8 + 4, second << 16 | first);
		}
	}

	for (int y = 0; y < count; ++y) {
		for (int x = 0; x < count; ++x) {
			uint32_t modulation = 0;
			for (int i = 0; i < 16; ++i) {
				// The picture goes on at its other side.
				const int y0 = (i / 4 < 2 ? y - 1 : y) & mask, y1 = (y0 + 1) & mask;
				const int x0 = (i % 4 < 2 ? x - 1 : x) & mask, x1 = (x0 + 1) & mask;
				const Colors *around[4] = { &colors[size_t(y0) * count + x0], &colors[size_t(y0) * count + x1],
					&colors[size_t(y1) * count + x0], &colors[size_t(y1) * count + x1] };
				const uint8_t *pixel = p_pixels + (int64_t(y * 4 + i / 4) * p_size + x * 4 + i % 4) * 4;
				int projection = 0, length = 0;
				for (int channel = 0; channel < 4; ++channel) {
					int first = 0, second = 0;
					for (int k = 0; k < 4; ++k) {
						first += around[k]->min[channel] * FACTORS[i][k];
						second += around[k]->max[channel] * FACTORS[i][k];
					}
					projection += (pixel[channel] * 16 - first) * (second - first);
					length += (second - first) * (second - first);
				}
				// The steps mean 0, 3, 5 and 8 eighths of the way.
				projection *= 16;
				const uint32_t step = (projection > length * 3) + (projection > length * 8) + (projection > length * 13);
				modulation |= step << i * 2;
			}
			store_word(r_blocks + size_t(twiddle_uv(count, count, y, x)) * 8, modulation);
		}
	}
}
