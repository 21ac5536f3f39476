/*
 * Converts colours between floating point channels and packed integers, HTML text, names and hue,
 * saturation and value. Reading text is strict: what cannot be parsed is reported and gives the
 * default colour. Writing goes two ways: the packed integers share one template that lets large
 * channels wrap, while to_html clamps them. Its alpha comes first, which is the order that html
 * reads.
 */
#include "core/math/color.h"

#include "core/base/error_macros.h"
#include "core/math/color_names.h"
#include "core/text/characters.h"
#include "core/text/ustring.h"

#include <algorithm>
#include <atomic>
#include <iterator>

Color Color::hex(uint32_t p_value) {
	const auto channel = [p_value](int p_shift) { return real_t((p_value >> p_shift & 0xff) / 255.0); };
	return Color(channel(24), channel(16), channel(8), channel(0));
}

Color Color::from_rgbe9995(uint32_t p_value) {
	// The mantissas have no hidden leading one, so the 9 bits are taken off the exponent along
	// with its bias of 15. Exponent 16 gives 1/256, and a mantissa of 256 then means 1.
	const real_t scale = std::ldexp(1.0f, int(p_value >> 27) - 15 - 9);
	return Color((p_value & 0x1ff) * scale, (p_value >> 9 & 0x1ff) * scale, (p_value >> 18 & 0x1ff) * scale);
}

// 0 to 255, or -1 when a character is no digit.
static int parse_hex_pair(const CharType *p_digits) {
	const int high = get_hex_digit(p_digits[0]), low = get_hex_digit(p_digits[1]);
	return high < 0 || low < 0 ? -1 : high * 16 + low;
}

Color Color::html(const String &p_text) {
	if (p_text.empty()) {
		return Color();
	}
	const CharType *digits = p_text.c_str();
	int count = p_text.length();
	if (digits[0] == '#') {
		++digits;
		--count;
	}

	// Declared out here because digits goes on pointing into it after the block below. "f80"
	// becomes "ff8800".
	CharType doubled[8];
	if (count == 3 || count == 4) {
		for (int i = 0; i < count; ++i) {
			doubled[i * 2] = doubled[i * 2 + 1] = digits[i];
		}
		digits = doubled;
		count *= 2;
	}
	if (count != 6 && count != 8) {
		FAIL_NOW_V(Color(), "Invalid color code: " + p_text + ".");
	}

	int a = 255;
	if (count == 8) {
		a = parse_hex_pair(digits);
		// Past the alpha, so that red, green and blue have the same offsets with 6 and 8 digits.
		digits += 2;
	}
	FAIL_IF_V(a < 0, Color(), "Invalid color code: " + p_text + ".");
	const int r = parse_hex_pair(digits), g = parse_hex_pair(digits + 2), b = parse_hex_pair(digits + 4);
	FAIL_IF_V(r < 0, Color(), "Invalid color code: " + p_text + ".");
	FAIL_IF_V(g < 0, Color(), "Invalid color code: " + p_text + ".");
	FAIL_IF_V(b < 0, Color(), "Invalid color code: " + p_text + ".");
	return Color(r / 255.0, g / 255.0, b / 255.0, a / 255.0);
}

bool Color::html_is_valid(const String &p_text) {
	const CharType *digits = p_text.c_str();
	int count = p_text.length();
	if (digits[0] == '#') {
		++digits;
		--count;
	}
	return (count == 6 || count == 8) && std::all_of(digits, digits + count, [](CharType p_digit) { return get_hex_digit(p_digit) >= 0; });
}

static const Color *find_named_color(const String &p_name) {
	char key[32];
	size_t length = 0;
	// Reduces the name to the lower case letters that the table is searched by: "Light-Blue"
	// becomes "lightblue". Another character, or more than 31 letters, means that there is no
	// match.
	for (int i = 0; i < p_name.length(); ++i) {
		const CharType c = String::find_lower(p_name[i]);
		if (c == ' ' || c == '-' || c == '_' || c == '\'' || c == '.') {
			continue;
		}
		if (c < 'a' || c > 'z' || length == sizeof(key) - 1) {
			return nullptr;
		}
		key[length++] = char(c);
	}
	key[length] = 0;

	// The binary search needs the table sorted by strcmp. It yields the first entry not below the
	// key, which may be the end or another name, so both are checked.
	const NamedColor *found = std::lower_bound(std::begin(NAMED_COLORS), std::end(NAMED_COLORS), key,
			[](const NamedColor &p_entry, const char *p_key) { return strcmp(p_entry.name, p_key) < 0; });
	return found != std::end(NAMED_COLORS) && strcmp(found->name, key) == 0 ? &found->color : nullptr;
}

Color Color::named(const String &p_name) {
	const Color *color = find_named_color(p_name);
	FAIL_NULL_V(color, Color(), "Invalid color name: " + p_name + ".");
	return *color;
}

Color Color::from_hsv(float p_h, float p_s, float p_v, float p_a) {
	if (p_s == 0) {
		return Color(p_v, p_v, p_v, p_a);
	}
	// Drops whole turns and leaves the position in sixths of the colour wheel; a hue that is not
	// finite counts as 0. Hue 1.25 gives 7.5, then 1.5: sector 1, halfway through. With full
	// saturation and value, q is 0.5 and the colour 0.5, 1, 0.
	const float turned = std::isfinite(p_h) ? std::fmod(p_h * 6.0, 6) : 0;
	const float sector = std::floor(turned);
	const float f = turned - sector;
	const float p = p_v * (1 - p_s), q = p_v * (1 - p_s * f), t = p_v * (1 - p_s * (1 - f));
	switch (int(sector)) {
		case 0: return Color(p_v, t, p, p_a);
		case 1: return Color(q, p_v, p, p_a);
		case 2: return Color(p, p_v, t, p_a);
		case 3: return Color(p, q, p_v, p_a);
		case 4: return Color(t, p, p_v, p_a);
		default: return Color(p_v, p, q, p_a);
	}
}

float Color::get_h() const {
	const float max = get_v(), delta = max - MIN(r, MIN(g, b));
	if (delta == 0) {
		return 0;
	}
	// The largest channel picks the third of the wheel, centred on 0, 2 or 4 sixths, and the other
	// two shift it by up to one. For 1, 0, 0.5 that is -0.5 sixths, which wraps to about 0.917
	// turns.
	const float sixths = r == max ? (g - b) / delta : (g == max ? 2 + (b - r) / delta : 4 + (r - g) / delta);
	const float h = sixths / 6.0f;
	return h < 0 ? h + 1 : h;
}

float Color::get_s() const {
	const float max = get_v();
	return max == 0 ? 0 : (max - MIN(r, MIN(g, b))) / max;
}

float Color::gray() const {
	static std::atomic<bool> is_reported = false;
	// The exchange returns the old value, so a single caller reports even when several threads
	// arrive together.
	if (!is_reported.exchange(true)) {
		err_print_error("Color::gray", __FILE__, __LINE__, "This method has been deprecated and will be removed in the future.",
				"'Color.gray()' is deprecated and will be removed in a future version. Use 'Color.v' for a better grayscale approximation.",
				ERROR_TYPE_WARNING);
	}
	return (r + g + b) / 3.0f;
}

// The channel as a whole number of p_max parts, whatever its size. What is not finite or beyond 64 bits counts as 0.
static int64_t to_parts(float p_channel, int p_max) {
	const double parts = Math::round(p_channel * p_max);
	return std::abs(parts) < 9.2e18 ? int64_t(parts) : 0;
}

// The first channel takes the highest bits.
template <typename T>
static T pack(float p_first, float p_second, float p_third, float p_fourth) {
	constexpr int bits = sizeof(T) * 8 / 4;
	constexpr T max = (T(1) << bits) - 1;
	T packed = 0;
	for (float channel : { p_first, p_second, p_third, p_fourth }) {
		// The mask keeps a channel out of its neighbours' bits. At 8 bits, 2.0 makes 510, or
		// 0x1fe, of which 0xfe stays.
		packed = packed << bits | (T(to_parts(channel, max)) & max);
	}
	return packed;
}

uint32_t Color::to_argb32() const { return pack<uint32_t>(a, r, g, b); }

uint32_t Color::to_abgr32() const { return pack<uint32_t>(a, b, g, r); }

uint32_t Color::to_rgba32() const { return pack<uint32_t>(r, g, b, a); }

uint64_t Color::to_argb64() const { return pack<uint64_t>(a, r, g, b); }

uint64_t Color::to_abgr64() const { return pack<uint64_t>(a, b, g, r); }

uint64_t Color::to_rgba64() const { return pack<uint64_t>(r, g, b, a); }

String Color::to_html(bool p_with_alpha) const {
	static constexpr char digits[] = "0123456789abcdef";
	// Room for eight digits and the closing zero.
	char text[9];
	char *end = text;
	const auto write = [&end](float p_channel) {
		// Clamped before the conversion, which has no answer for NaN and infinity.
		const int value = p_channel > 0 ? int(Math::round(MIN(p_channel * 255, 255.0f))) : 0;
		*end++ = digits[value >> 4];
		*end++ = digits[value & 15];
	};
	if (p_with_alpha) {
		write(a);
	}
	write(r);
	write(g);
	write(b);
	*end = 0;
	return text;
}

// Moves each channel half the range away, so that mid tones change as well: 0.2 becomes 0.7, and
// 0.7 becomes 0.2. Inverting would leave 0.5 where it is.
Color Color::contrasted() const { return Color(std::fmod(r + 0.5, 1.0), std::fmod(g + 0.5, 1.0), std::fmod(b + 0.5, 1.0), a); }

Color::operator String() const { return rtos(r) + ", " + rtos(g) + ", " + rtos(b) + ", " + rtos(a); }
