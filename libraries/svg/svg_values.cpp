/*
 * Reads the values of attributes (numbers, lengths, colours and transforms) and does the
 * arithmetic of transforms and bounds. `svg_read_number` is the base of the readers: it shortens
 * the view that it is given, and the caller goes on with what is left, such as a unit, a percent
 * sign or a separator. Nothing here reports an error; what can't be read becomes a default such as
 * 0, grey or the identity. Colours come out with red in the lowest byte and alpha in the highest,
 * so hexadecimal values have red and blue swapped.
 */
#include "libraries/svg/svg_colors.h"
#include "libraries/svg/svg_parser.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

static constexpr float PI = 3.1415927f;

// Applies this transform first and p_next to its result. Order matters: scaling by 2 and then
// moving by 10 gives an e of 10, the other way round 20.
SvgTransform SvgTransform::then(const SvgTransform &p_next) const {
	return { a * p_next.a + b * p_next.c, a * p_next.b + b * p_next.d, c * p_next.a + d * p_next.c, c * p_next.b + d * p_next.d,
		e * p_next.a + f * p_next.c + p_next.e, e * p_next.b + f * p_next.d + p_next.f };
}

SvgTransform SvgTransform::inverse() const {
	const double determinant = double(a) * d - double(c) * b;
	// Written as a negation so that NaN ends up here, too. A transform that flattens nearly
	// everything, such as a scale of 0.0005 both ways, has the identity as its inverse.
	if (!(std::abs(determinant) >= 1e-6)) {
		return SvgTransform();
	}
	const auto divide = [determinant](double p_value) { return float(p_value / determinant); };
	return { divide(d), divide(-b), divide(-c), divide(a), divide(double(c) * f - double(d) * e), divide(double(b) * e - double(a) * f) };
}

void SvgBounds::merge(const SvgBounds &p_other) {
	min_x = std::min(min_x, p_other.min_x);
	min_y = std::min(min_y, p_other.min_y);
	max_x = std::max(max_x, p_other.max_x);
	max_y = std::max(max_y, p_other.max_y);
}

bool svg_is_space(char p_char) { return p_char == ' ' || (p_char >= '\t' && p_char <= '\r'); }

static bool is_digit(char p_char) { return p_char >= '0' && p_char <= '9'; }

// A lone sign or point passes as well. `svg_read_number` takes at least that character, so loops
// that ask here first always move on.
bool svg_starts_number(char p_char) { return p_char == '+' || p_char == '-' || p_char == '.' || is_digit(p_char); }

// From "1.5e2px" it reads 1, adds 5 / 10, multiplies by 100 and returns 150, leaving "px".
float svg_read_number(std::string_view &r_text) {
	size_t at = 0;
	// Past the end this gives a character that is no digit, sign or point, so the loops need no
	// check of their own.
	const auto peek = [&](size_t p_offset = 0) { return at + p_offset < r_text.size() ? r_text[at + p_offset] : '\0'; };
	const auto read_sign = [&] {
		const bool is_negative = peek() == '-';
		at += is_negative || peek() == '+';
		return is_negative ? -1 : 1;
	};

	const double sign = read_sign();
	double value = 0;
	for (; is_digit(peek()); ++at) {
		value = value * 10 + (peek() - '0');
	}
	if (peek() == '.') {
		double fraction = 0, unit = 1;
		for (++at; is_digit(peek()); ++at) {
			// What follows is less than a double tells apart.
			if (unit < 1e17) {
				fraction = fraction * 10 + (peek() - '0');
				unit *= 10;
			}
		}
		value += fraction / unit;
	}
	// Not the units em and ex.
	if ((peek() == 'e' || peek() == 'E') && peek(1) != 'm' && peek(1) != 'x') {
		++at;
		const int exponent_sign = read_sign();
		int exponent = 0;
		for (; is_digit(peek()); ++at) {
			// The limit keeps a long row of digits from overflowing the integer, and is far beyond
			// what a double can hold.
			exponent = std::min(exponent * 10 + (peek() - '0'), 9999);
		}
		// With a large exponent the power is infinite, and 0 times that would be NaN.
		if (value != 0) {
			value *= std::pow(10, exponent_sign * exponent);
		}
	}
	r_text.remove_prefix(at);
	// Infinity becomes the largest float, so the result is finite.
	return float(sign * std::min(value, double(FLT_MAX)));
}

SvgCoordinate svg_parse_coordinate(std::string_view p_text) {
	// In the order of `SvgCoordinate::Unit`, as the index is cast to it.
	static constexpr std::string_view UNITS[] = { "", "px", "pt", "pc", "mm", "cm", "in", "%", "em", "ex" };
	SvgCoordinate coordinate;
	coordinate.value = svg_read_number(p_text);
	for (int unit = SvgCoordinate::PX; unit <= SvgCoordinate::EX; ++unit) {
		// Only the start has to match; whatever follows the unit is ignored.
		if (p_text.starts_with(UNITS[unit])) {
			coordinate.unit = SvgCoordinate::Unit(unit);
		}
	}
	return coordinate;
}

// Takes three or six digits up to the first space; any other length gives 0, which the caller
// turns into black. Alpha is left at 0.
static SvgColor parse_hex_color(std::string_view p_digits) {
	const size_t length = std::find_if(p_digits.begin(), p_digits.end(), svg_is_space) - p_digits.begin();
	if (length != 3 && length != 6) {
		return 0;
	}
	uint32_t value = 0;
	for (size_t i = 0; i < length; ++i) {
		const char digit = p_digits[i], letter = digit | 0x20;
		if (is_digit(digit)) {
			value = value << 4 | (digit - '0');
		} else if (letter >= 'a' && letter <= 'f') {
			value = value << 4 | (letter - 'a' + 10);
		} else {
			break;
		}
	}
	if (length == 3) {
		// Times 17 doubles a digit: 8 becomes 0x88 and 15 becomes 255. "#f80" gives red 255, green
		// 136 and blue 0.
		return (value >> 8 & 15) * 17 | (value >> 4 & 15) * 17 << 8 | (value & 15) * 17 << 16;
	}
	return (value >> 16 & 255) | (value & 0xff00) | (value & 255) << 16;
}

// Parts that are too large spill into the next one, missing ones fill all.
static SvgColor parse_rgb_color(std::string_view &p_parts) {
	int parts[3] = { -1, -1, -1 };
	bool is_percent = false;
	for (int i = 0; i < 3; ++i) {
		p_parts.remove_prefix(std::find_if_not(p_parts.begin(), p_parts.end(), svg_is_space) - p_parts.begin());
		if (p_parts.empty() || !svg_starts_number(p_parts[0])) {
			break;
		}
		// The limits keep the conversion to an integer defined.
		const float value = std::clamp(svg_read_number(p_parts), -1e6f, 1e6f);
		const size_t gap = std::min(p_parts.find_first_not_of("%, \t"), p_parts.size());
		if (i == 0) {
			// The first part decides for all three. "100%, 50%, 0%" gives 255, 127 and 0.
			is_percent = p_parts.substr(0, gap).find('%') != p_parts.npos;
		}
		parts[i] = int(is_percent ? value * 255 / 100 : value);
		if (gap == 0) {
			break;
		}
		p_parts.remove_prefix(gap);
	}
	// A missing part is -1, which has all bits set, so a single part gives white. A red of 300
	// leaves 44 in its own byte and sets the lowest bit of green.
	return uint32_t(parts[0]) | uint32_t(parts[1]) << 8 | uint32_t(parts[2]) << 16;
}

SvgColor svg_parse_color(std::string_view p_text) {
	p_text.remove_prefix(std::min(p_text.find_first_not_of(' '), p_text.size()));
	if (p_text.starts_with('#')) {
		return SVG_BLACK | parse_hex_color(p_text.substr(1));
	}
	if (p_text.starts_with("rgb(")) {
		p_text.remove_prefix(4);
		return SVG_BLACK | parse_rgb_color(p_text);
	}
	if (p_text.starts_with("rgba(")) {
		p_text.remove_prefix(5);
		// Missing parts set the bits of alpha, too, which have to go before the real one is put
		// in.
		const SvgColor color = parse_rgb_color(p_text) & 0xffffff;
		float alpha = 1;
		if (!p_text.empty() && svg_starts_number(p_text[0])) {
			alpha = svg_read_number(p_text) / (p_text.starts_with('%') ? 100.0f : 1.0f);
		}
		return color | SvgColor(std::clamp(alpha, 0.0f, 1.0f) * 255) << 24;
	}
	if (p_text == "transparent") {
		return 0;
	}
	// The search needs SVG_COLORS sorted by name. The whole rest of the text has to match, case
	// included; a name that isn't found becomes grey.
	const auto *color = std::lower_bound(std::begin(SVG_COLORS), std::end(SVG_COLORS), p_text,
			[](const SvgNamedColor &p_color, std::string_view p_name) { return p_color.name < p_name; });
	const uint32_t rgb = color != std::end(SVG_COLORS) && color->name == p_text ? color->rgb : 0x808080;
	return SVG_BLACK | rgb >> 16 | (rgb & 0xff00) | (rgb & 255) << 16;
}

struct TransformFunction {
	std::string_view name;
	int max_arguments;
};

static constexpr TransformFunction TRANSFORM_FUNCTIONS[] = { { "matrix", 6 }, { "translate", 2 }, { "scale", 2 }, { "rotate", 3 },
	{ "skewX", 1 }, { "skewY", 1 } };

// The first letter tells matrix, translate and rotate; the others all begin with s, so the last
// letter picks out the skews and scale remains. It needs at least one argument, and those beyond
// p_count are not set and must not be read.
static SvgTransform make_transform(char p_first, char p_last, const float *p_arguments, int p_count) {
	const float *args = p_arguments;
	const float angle = args[0] / 180 * PI;
	switch (p_first) {
		case 'm': return { args[0], args[1], args[2], args[3], args[4], args[5] };
		case 't': return { 1, 0, 0, 1, args[0], p_count > 1 ? args[1] : 0 };
		case 'r': {
			const float cosine = std::cos(angle), sine = std::sin(angle);
			const SvgTransform rotation = { cosine, sine, -sine, cosine, 0, 0 };
			if (p_count == 1) {
				return rotation;
			}
			// Moves the centre to the origin, rotates and moves back. For 90 degrees around (10,
			// 0), the point (0, 0) goes to (-10, 0), (0, -10) and at last (10, -10).
			return SvgTransform{ 1, 0, 0, 1, -args[1], -args[2] }.then(rotation).then({ 1, 0, 0, 1, args[1], args[2] });
		}
	}
	switch (p_last) {
		case 'X': return { 1, 0, std::tan(angle), 1, 0, 0 };
		case 'Y': return { 1, std::tan(angle), 0, 1, 0, 0 };
	}
	// A single factor holds for both axes.
	return { args[0], 0, 0, p_count > 1 ? args[1] : args[0], 0, 0 };
}

SvgTransform svg_parse_transform(std::string_view p_text) {
	SvgTransform transform;
	while (!p_text.empty()) {
		const auto *function = std::find_if(std::begin(TRANSFORM_FUNCTIONS), std::end(TRANSFORM_FUNCTIONS),
				[p_text](const TransformFunction &p_function) { return p_text.starts_with(p_function.name); });
		if (function == std::end(TRANSFORM_FUNCTIONS)) {
			// Skips separators, unknown names and the bracket left from the last function, one
			// character at a time.
			p_text.remove_prefix(1);
			continue;
		}
		const size_t open = p_text.find('('), close = p_text.find(')', open);
		// Also true if either bracket is missing, since the search then gives the largest
		// position.
		if (close >= p_text.size()) {
			break;
		}
		std::string_view list = p_text.substr(open + 1, close - open - 1);
		p_text.remove_prefix(close);

		float arguments[6];
		int count = 0;
		// Reads one argument more than allowed, without storing it, so that a function with too
		// many can be told and left out.
		while (!list.empty() && count <= function->max_arguments) {
			if (!svg_starts_number(list[0])) {
				list.remove_prefix(1);
				continue;
			}
			const float value = svg_read_number(list);
			if (count < function->max_arguments) {
				arguments[count] = value;
			}
			++count;
		}
		const bool is_complete = function->name == "matrix" ? count == 6
				: function->name == "rotate"				? count == 1 || count == 3
															: count > 0;
		if (is_complete && count <= function->max_arguments) {
			// The function written last is applied first. "translate(10 0) scale(2)" takes an x of
			// 1 to 2 and then to 12.
			transform = make_transform(function->name.front(), function->name.back(), arguments, count).then(transform);
		}
	}
	return transform;
}
