// Each pixel becomes four. A pattern of 8 bits says which neighbours differ from the pixel, and a table of rules says for each
// pattern how the top left one of the four is mixed; the other three use the same table on a mirrored neighbourhood.
//
// The neighbourhood is counted in reading order, the pixel itself in the middle: 0 to 8. The pattern leaves the middle out.
#include "libraries/misc/hq2x/hq2x.h"

#include <array>
#include <cstddef>

// Named after the mix; the letters stand in `BOTH_DIFFER`.
enum Rule : uint8_t {
	CENTER_UP_SIDE = 'A',
	CENTER_CORNER_SIDE = 'B',
	CENTER_SIDE = 'C',
	CENTER_CORNER_UP = 'D',
	CENTER_UP = 'E',
	// From here on also by whether two neighbours differ from each other.
	CORNER_OR_HALF = 'F',
	CENTER_OR_HALF = 'G',
	CORNER_OR_STRONG = 'H',
	CENTER_OR_STRONG = 'I',
	SIDE_OR_UP = 'J',
	CENTER_CORNER = 'K',
	CORNER_OR_WEAK = 'L',
	CENTER_OR_FAINT = 'M',
	UP_OR_SIDE = 'N',
};

// When the pixels above and beside differ: rows by 2, 5 and 8, columns by 0, 6 and 7, the first as the highest bit.
static constexpr const char *BOTH_DIFFER[8] = {
	"FGHKGGIG",
	"FLHLGGIG",
	"GLLLGGGG",
	"LLLKGGIG",
	"HLLKIGMM",
	"HLLKIIMM",
	"KLKKGGMM",
	"LKKKGGMM",
};

static constexpr int pattern_bit(int p_neighbor) { return p_neighbor < 4 ? p_neighbor : p_neighbor - 1; }

static constexpr Rule find_rule(int p_pattern) {
	const auto differs = [&](int p_neighbor) { return p_pattern >> pattern_bit(p_neighbor) & 1; };
	if (!differs(1) && !differs(3)) {
		return CENTER_UP_SIDE;
	}
	if (!differs(3)) {
		const bool is_flat = p_pattern == 19 || p_pattern == 23 || p_pattern == 51 || p_pattern == 55 || p_pattern == 119;
		return !differs(0) ? CENTER_CORNER_SIDE : is_flat ? SIDE_OR_UP : CENTER_SIDE;
	}
	if (!differs(1)) {
		const bool is_steep = p_pattern == 73 || p_pattern == 77 || p_pattern == 105 || p_pattern == 109 || p_pattern == 125;
		return !differs(0) ? CENTER_CORNER_UP : is_steep ? UP_OR_SIDE : CENTER_UP;
	}
	return Rule(BOTH_DIFFER[differs(2) << 2 | differs(5) << 1 | differs(8)][differs(0) << 2 | differs(6) << 1 | differs(7)]);
}

// For each of the four pixels, the neighbours that take the places 0, 1, 3, 5 and 7 of the top left one.
struct View {
	int corner;
	int up;
	int side;
	int far_side;
	int down;
};
static constexpr View VIEWS[4] = { { 0, 1, 3, 5, 7 }, { 2, 1, 5, 3, 7 }, { 6, 7, 3, 5, 1 }, { 8, 7, 5, 3, 1 } };

static constexpr std::array<std::array<Rule, 4>, 256> make_rules() {
	std::array<std::array<Rule, 4>, 256> rules{};
	for (int pattern = 0; pattern < 256; ++pattern) {
		for (int view = 0; view < 4; ++view) {
			int mirrored = 0;
			for (int neighbor = 0; neighbor < 9; ++neighbor) {
				const int x = view & 1 ? 2 - neighbor % 3 : neighbor % 3;
				const int y = view & 2 ? 2 - neighbor / 3 : neighbor / 3;
				if (neighbor != 4 && (pattern >> pattern_bit(y * 3 + x) & 1)) {
					mirrored |= 1 << pattern_bit(neighbor);
				}
			}
			rules[pattern][view] = find_rule(mirrored);
		}
	}
	return rules;
}
static constexpr std::array<std::array<Rule, 4>, 256> RULES = make_rules();

// Rounded half away from zero, after a step through single precision.
static int32_t round_to_int(double p_value) {
	const float value = float(p_value);
	return int32_t(value > 0 ? value + 0.5 : value - 0.5);
}

// Alpha, luma and the two chromas, a byte each from the top. Added, not masked: the chroma of pure red or blue carries into the field
// above.
static uint32_t to_yuv(uint32_t p_pixel) {
	const double r = p_pixel & 0xff, g = p_pixel >> 8 & 0xff, b = p_pixel >> 16 & 0xff;
	const int32_t y = round_to_int(0.587 * g + 0.299 * b + 0.114 * r);
	const int32_t u = round_to_int(-0.169 * b - 0.331 * g + 0.5 * r);
	const int32_t v = round_to_int(0.5 * b - 0.419 * g - 0.081 * r);
	return (p_pixel & 0xff000000) + (uint32_t(y) << 16) + (uint32_t(u) << 8) + uint32_t(v) + 0x8080;
}

struct Thresholds {
	// In the places of their fields.
	uint32_t y;
	uint32_t u;
	uint32_t v;
	uint32_t a;

	bool differs(uint32_t p_pixel, uint32_t p_other) const {
		const uint32_t p = to_yuv(p_pixel), q = to_yuv(p_other);
		const auto exceeds = [&](uint32_t p_mask, uint32_t p_threshold) {
			const uint32_t a = p & p_mask, b = q & p_mask;
			return (a > b ? a - b : b - a) > p_threshold;
		};
		return exceeds(0xff0000, y) || exceeds(0xff00, u) || exceeds(0xff, v) || exceeds(0xff000000, a);
	}
};

// Weights that add up to 1 << p_shift. Two channels at a time, in lanes of 16 bits.
static uint32_t mix(
		int p_shift, uint32_t p_weight_a, uint32_t p_a, uint32_t p_weight_b, uint32_t p_b, uint32_t p_weight_c = 0, uint32_t p_c = 0) {
	constexpr uint32_t LANES = 0x00ff00ff;
	const uint32_t low = p_weight_a * (p_a & LANES) + p_weight_b * (p_b & LANES) + p_weight_c * (p_c & LANES);
	const uint32_t high = p_weight_a * (p_a >> 8 & LANES) + p_weight_b * (p_b >> 8 & LANES) + p_weight_c * (p_c >> 8 & LANES);
	return (low >> p_shift & LANES) | (high >> p_shift & LANES) << 8;
}

static uint32_t apply(Rule p_rule, const uint32_t *p_window, const View &p_view, const Thresholds &p_thresholds) {
	const uint32_t center = p_window[4], corner = p_window[p_view.corner], up = p_window[p_view.up], side = p_window[p_view.side];
	const auto is_edge = [&] { return p_thresholds.differs(up, side); };
	switch (p_rule) {
		case CENTER_UP_SIDE: return mix(2, 2, center, 1, up, 1, side);
		case CENTER_CORNER_SIDE: return mix(2, 2, center, 1, corner, 1, side);
		case CENTER_SIDE: return mix(2, 3, center, 1, side);
		case CENTER_CORNER_UP: return mix(2, 2, center, 1, corner, 1, up);
		case CENTER_UP: return mix(2, 3, center, 1, up);
		case CORNER_OR_HALF: return is_edge() ? mix(2, 3, center, 1, corner) : mix(2, 2, center, 1, up, 1, side);
		case CENTER_OR_HALF: return is_edge() ? center : mix(2, 2, center, 1, up, 1, side);
		case CORNER_OR_STRONG: return is_edge() ? mix(2, 3, center, 1, corner) : mix(3, 2, center, 3, up, 3, side);
		case CENTER_OR_STRONG: return is_edge() ? center : mix(3, 2, center, 3, up, 3, side);
		case SIDE_OR_UP:
			return p_thresholds.differs(up, p_window[p_view.far_side]) ? mix(2, 3, center, 1, side) : mix(3, 5, center, 2, up, 1, side);
		case CENTER_CORNER: return mix(2, 3, center, 1, corner);
		case CORNER_OR_WEAK: return is_edge() ? mix(2, 3, center, 1, corner) : mix(3, 6, center, 1, up, 1, side);
		case CENTER_OR_FAINT: return is_edge() ? center : mix(4, 14, center, 1, up, 1, side);
		case UP_OR_SIDE:
			return p_thresholds.differs(side, p_window[p_view.down]) ? mix(2, 3, center, 1, up) : mix(3, 5, center, 1, up, 2, side);
	}
	return center;
}

uint32_t *hq2x_scale(const uint32_t *p_source, uint32_t p_width, uint32_t p_height, uint32_t *p_destination, uint32_t p_threshold_y,
		uint32_t p_threshold_u, uint32_t p_threshold_v, uint32_t p_threshold_a, bool p_wrap_x, bool p_wrap_y) {
	const Thresholds thresholds = { p_threshold_y << 16, p_threshold_u << 8, p_threshold_v, p_threshold_a << 24 };
	const size_t width = p_width;
	uint32_t *to = p_destination;
	for (size_t y = 0; y < p_height; ++y, to += 4 * width) {
		const size_t above = y > 0 ? y - 1 : p_wrap_y ? p_height - 1 : y;
		const size_t below = y + 1 < p_height ? y + 1 : p_wrap_y ? 0 : y;
		const uint32_t *rows[3] = { p_source + above * width, p_source + y * width, p_source + below * width };
		for (size_t x = 0; x < width; ++x) {
			const size_t columns[3] = { x > 0 ? x - 1 : p_wrap_x ? width - 1 : x, x, x + 1 < width ? x + 1 : p_wrap_x ? 0 : x };
			uint32_t window[9];
			for (int i = 0; i < 9; ++i) {
				window[i] = rows[i / 3][columns[i % 3]];
			}
			int pattern = 0;
			for (int i = 0; i < 9; ++i) {
				if (window[i] != window[4] && thresholds.differs(window[4], window[i])) {
					pattern |= 1 << pattern_bit(i);
				}
			}
			for (int i = 0; i < 4; ++i) {
				to[(i >> 1) * 2 * width + 2 * x + (i & 1)] = apply(RULES[pattern][i], window, VIEWS[i], thresholds);
			}
		}
	}
	return to;
}
