// Numbers out of text and into it.
#include "core/text/characters.h"
#include "core/text/ustring.h"
#include "core/translation/translation.h"

#include <charconv>
#include <climits>
#include <cmath>

// Gathers the digits of an integer and stops at the end of its range.
class IntegerReader {
	// The positive end of the range; the negative end lies one further from zero.
	uint64_t largest;
	// Kept without its sign and unsigned, so that even 2^63, the magnitude of INT64_MIN, fits.
	uint64_t _magnitude = 0;

public:
	// Has to be settled before the first digit that counts, because `add` takes its limit from it.
	bool negative = false;
	bool overflow = false;

	explicit IntegerReader(int64_t p_largest) : largest(uint64_t(p_largest)) {}

	bool is_zero() const { return _magnitude == 0; }

	// False when the number would leave its range; it is then the end of that range.
	bool add(int p_digit, int p_base = 10) {
		const uint64_t limit = largest + negative;
		// Checked before multiplying, as the product itself might wrap. With INT32_MAX, 214748364
		// followed by an 8 is too much, since (2147483647 - 8) / 10 is 214748363. As a negative
		// number it just fits. The flag tells of the last digit alone, so callers stop adding once
		// it is set.
		overflow = _magnitude > (limit - p_digit) / p_base;
		_magnitude = overflow ? limit : _magnitude * p_base + p_digit;
		return !overflow;
	}
	// The subtraction is unsigned and wraps as intended, which gives INT64_MIN without signed
	// overflow.
	int64_t get() const { return int64_t(negative ? 0 - _magnitude : _magnitude); }

	String describe_overflow(const String &p_text, const char *p_kind) const {
		return "Cannot represent " + p_text + " as " + p_kind + ", provided value is " + (negative ? "too small." : "too big.");
	}
};

// Picks the digits out of whatever stands in front of the first dot.
static IntegerReader read_digits(const String &p_text, int64_t p_largest) {
	IntegerReader number(p_largest);
	const CharType *unit = p_text.c_str();
	// Other characters are skipped, even between digits: "a1b2.5" gives 12. A '-' flips the sign
	// while the number is still 0, so "--5" is 5, and one behind a digit other than 0 is ignored.
	for (const CharType *end = unit + p_text.length(); unit != end && *unit != '.'; ++unit) {
		if (is_digit(*unit)) {
			if (!number.add(*unit - '0')) {
				break;
			}
		} else if (*unit == '-' && number.is_zero()) {
			number.negative = !number.negative;
		}
	}
	return number;
}

int String::to_int() const {
	const IntegerReader number = read_digits(*this, INT32_MAX);
	// Out of range means an error and the nearest end: "3000000000" gives 2147483647.
	FAIL_IF_V(number.overflow, int(number.get()), number.describe_overflow(*this, "integer"));
	return int(number.get());
}

int64_t String::to_int64() const {
	const IntegerReader number = read_digits(*this, INT64_MAX);
	FAIL_IF_V(number.overflow, number.get(), number.describe_overflow(*this, "64-bit integer"));
	return number.get();
}

int String::to_int(const char *p_text, int p_length) {
	IntegerReader number(INT32_MAX);
	// A negative length reads up to the final zero or a dot; otherwise exactly `p_length`
	// characters may be read, and the text needs no final zero.
	const auto at_end = [&](int p_index) { return p_length < 0 ? p_text[p_index] == 0 || p_text[p_index] == '.' : p_index == p_length; };
	for (int i = 0; !at_end(i); ++i) {
		const char c = p_text[i];
		if (is_digit(c)) {
			if (!number.add(c - '0')) {
				break;
			}
		} else if (c == '-' && number.is_zero()) {
			number.negative = !number.negative;
		} else if (c != ' ') {
			// Blanks are passed over, even between digits, and anything else ends the number. "1
			// 2x3" gives 12.
			break;
		}
	}
	if (number.overflow) {
		// The text is put together for the message alone, so a number in range costs no
		// allocation.
		String text;
		for (int i = 0; !at_end(i); ++i) {
			text += CharType((signed char)p_text[i]);
		}
		FAIL_IF_V(number.overflow, int(number.get()), number.describe_overflow(text, "integer"));
	}
	return int(number.get());
}

int64_t String::to_int(const CharType *p_text, int p_length) {
	const CharType *unit = p_text;
	// With no length given `end` is null, which `unit` never equals, so the final zero is what
	// stops the reading.
	const CharType *end = p_length < 0 ? nullptr : p_text + p_length;
	const auto at_end = [&] { return unit == end || *unit == 0; };
	IntegerReader number(INT64_MAX);
	// Skips to the first digit or sign. The digits have to follow at once from there: "abc-12xyz"
	// gives -12, but "- 5" gives 0.
	while (!at_end() && !is_digit(*unit) && *unit != '-' && *unit != '+') {
		++unit;
	}
	if (!at_end() && !is_digit(*unit)) {
		number.negative = *unit++ == '-';
	}
	for (; !at_end() && is_digit(*unit); ++unit) {
		FAIL_IF_V(!number.add(*unit - '0'), number.get(), number.describe_overflow(String(p_text, p_length), "integer"));
	}
	return number.get();
}

// An optional '-', then "0x" or "0b" when asked for, then nothing but digits; everything else is 0.
static IntegerReader read_radix(const String &p_text, int p_base, CharType p_prefix, bool p_with_prefix, int64_t p_largest) {
	const IntegerReader none(p_largest);
	IntegerReader number(p_largest);
	// Three characters are a prefix and one digit. They also make sure that, behind a '-', there
	// are still two to compare with the prefix.
	if (p_text.empty() || (p_with_prefix && p_text.length() < 3)) {
		return none;
	}
	const CharType *unit = p_text.c_str(), *end = unit + p_text.length();
	if (*unit == '-') {
		number.negative = true;
		++unit;
	}
	if (p_with_prefix) {
		if (unit[0] != '0' || unit[1] != p_prefix) {
			return none;
		}
		unit += 2;
	}
	for (; unit != end; ++unit) {
		const int digit = get_hex_digit(*unit);
		// One wrong character makes the whole text 0, unlike in `read_digits`: "0xfg" is 0 and not
		// 15. The comparison with the base lets the same digit reader serve binary numbers.
		if (digit < 0 || digit >= p_base) {
			return none;
		}
		if (!number.add(digit, p_base)) {
			break;
		}
	}
	return number;
}

int String::hex_to_int(bool p_with_prefix) const {
	const IntegerReader number = read_radix(*this, 16, 'x', p_with_prefix, INT32_MAX);
	FAIL_IF_V(number.overflow, int(number.get()), number.describe_overflow(*this, "integer"));
	return int(number.get());
}

int64_t String::hex_to_int64(bool p_with_prefix) const {
	const IntegerReader number = read_radix(*this, 16, 'x', p_with_prefix, INT64_MAX);
	FAIL_IF_V(number.overflow, number.get(), number.describe_overflow(*this, "64-bit integer"));
	return number.get();
}

int64_t String::bin_to_int64(bool p_with_prefix) const {
	const IntegerReader number = read_radix(*this, 2, 'b', p_with_prefix, INT64_MAX);
	FAIL_IF_V(number.overflow, number.get(), number.describe_overflow(*this, "64-bit integer"));
	return number.get();
}

// The number nearest to digits x 10^exponent.
static double scale_by_ten(uint64_t p_digits, int p_exponent) {
	// These powers are exact, and so is a number of up to 53 bits: one operation rounds once.
	static constexpr double POWERS[] = { 1e0, 1e1, 1e2, 1e3, 1e4, 1e5, 1e6, 1e7, 1e8, 1e9, 1e10, 1e11, 1e12, 1e13, 1e14, 1e15, 1e16, 1e17,
		1e18, 1e19, 1e20, 1e21, 1e22 };
	constexpr int MAX_EXACT_POWER = std::size(POWERS) - 1;
	if (p_digits >> 53 == 0 && ABS(p_exponent) <= MAX_EXACT_POWER) {
		// A negative power divides by its positive one because 0.1 and its like are not exact: 15
		// and -1 give 15 / 10 = 1.5.
		return p_exponent < 0 ? double(p_digits) / POWERS[-p_exponent] : double(p_digits) * POWERS[p_exponent];
	}
	// Everything else is written as "digits e exponent" and left to `from_chars`, which rounds
	// correctly. Twenty digits, the 'e' and any int fit well within 48 characters.
	char text[48];
	char *end = std::to_chars(text, text + sizeof(text), p_digits).ptr;
	*end++ = 'e';
	end = std::to_chars(end, text + sizeof(text), p_exponent).ptr;
	double value = 0;
	const bool is_out_of_range = std::from_chars(text, end, value).ec == std::errc::result_out_of_range;
	// `from_chars` leaves `value` alone when the number is out of range, so what is too small
	// stays 0, and what is too large becomes infinity.
	return is_out_of_range && p_exponent > 0 ? double(INFINITY) : value;
}

// The same on every machine and in every language. More digits than fit are cut off.
template <typename C>
static double built_in_strtod(const C *p_text, const C **r_end) {
	// Any number of 19 digits fits 64 bits; one of 20 may not.
	constexpr int MAX_DIGITS = 19;
	// Far enough outside a double's range that, even with 19 digits, the result is already 0 or
	// infinity. Limiting the exponent to it changes no value.
	constexpr int MAX_EXPONENT = 511;

	const C *c = p_text;
	while (*c == ' ' || *c == '\t' || *c == '\n') {
		++c;
	}
	const bool negative = *c == '-';
	if (*c == '-' || *c == '+') {
		++c;
	}

	// Digits from the first that is not 0, and what they are to be multiplied with.
	uint64_t digits = 0;
	int digit_count = 0;
	int64_t exponent = 0;
	bool has_digits = false, has_point = false;
	for (; is_digit(*c) || (*c == '.' && !has_point); ++c) {
		if (*c == '.') {
			has_point = true;
			continue;
		}
		has_digits = true;
		const bool is_used = digit_count < MAX_DIGITS;
		if (is_used) {
			digits = digits * 10 + (*c - '0');
			// Leading zeros are not counted and so take no room from the digits that matter.
			digit_count += digits != 0;
		}
		// A digit cut off before the point raises the exponent, a used one behind the point lowers
		// it, and one cut off behind the point does neither. "12.5" becomes 125 and -1, "0.05"
		// becomes 5 and -2.
		exponent += int(!is_used) - int(has_point);
	}
	// As with `strtod`, the end is set to the start to show that there was no number.
	if (!has_digits) {
		if (r_end) {
			*r_end = p_text;
		}
		return 0.0;
	}

	if (*c == 'e' || *c == 'E') {
		const C *digit = c + 1;
		const bool negative_exponent = *digit == '-';
		if (*digit == '-' || *digit == '+') {
			++digit;
		}
		// The 'e' belongs to the number only when digits follow. In "2em" reading ends in front of
		// the 'e', with the value 2.
		if (is_digit(*digit)) {
			int64_t written = 0;
			for (; is_digit(*digit); ++digit) {
				// Held at INT32_MAX, so a long row of digits cannot overflow.
				written = MIN<int64_t>(written * 10 + (*digit - '0'), INT32_MAX);
			}
			exponent += negative_exponent ? -written : written;
			c = digit;
		}
	}
	if (r_end) {
		*r_end = c;
	}

	// A zero stays zero whatever its exponent, and "0e999" gives no warning.
	if (digits != 0 && ABS(exponent) > MAX_EXPONENT) {
		PRINT_WARNING("Exponent too high");
		exponent = CLAMP(exponent, int64_t(-MAX_EXPONENT), int64_t(MAX_EXPONENT));
	}
	const double value = digits == 0 ? 0 : scale_by_ten(digits, int(exponent));
	return negative ? -value : value;
}

double String::to_double(const CharType *p_text, const CharType **r_end) { return built_in_strtod(p_text, r_end); }

double String::to_double(const char *p_text, const char **r_end) { return built_in_strtod(p_text, r_end); }

// The cast is needed: the template cannot deduce its type from a bare `nullptr`.
double String::to_double() const { return built_in_strtod(c_str(), (const CharType **)nullptr); }

float String::to_float() const { return float(to_double()); }

static String widen(const char *p_text, const char *p_end) {
	String text;
	if (text.resize(int(p_end - p_text) + 1) == OK) {
		CharType *unit = text.ptrw();
		while (p_text != p_end) {
			*unit++ = CharType(*p_text++);
		}
		*unit = 0;
	}
	return text;
}

// `to_chars` writes what `printf` does, whatever the locale.
static constexpr int LONGEST_REAL = 1 + 309 + 1 + 16;

String String::num(double p_num, int p_decimals) {
	// Has to match the last part of LONGEST_REAL: a sign, the 309 digits of the largest double,
	// the point and these 16.
	constexpr int MAX_DECIMALS = 16;
	// Handled apart because `to_chars` may put a sign in front of a NaN.
	if (std::isnan(p_num)) {
		return "nan";
	}
	const int decimals = p_decimals < 0 ? 6 : MIN(p_decimals, MAX_DECIMALS);
	char text[LONGEST_REAL];
	char *end = std::to_chars(text, text + sizeof(text), p_num, std::chars_format::fixed, decimals).ptr;
	// Without decimals there is no point to stop at, and 100 would be trimmed to "1". With them
	// 2.500000 becomes "2.5", and 2.000000 loses its point as well.
	if (decimals > 0 && std::isfinite(p_num)) {
		while (end[-1] == '0') {
			--end;
		}
		end -= end[-1] == '.';
	}
	return widen(text, end);
}

String String::num_scientific(double p_num) {
	if (std::isnan(p_num)) {
		return "nan";
	}
	char text[LONGEST_REAL];
	// Six significant digits, not six decimals: 1234567 becomes "1.23457e+06".
	return widen(text, std::to_chars(text, text + sizeof(text), p_num, std::chars_format::general, 6).ptr);
}

// At least one decimal, so that it reads back as a real number, and no more than six.
String String::num_real(double p_num) {
	constexpr int MAX_DIGITS = 6;
	constexpr double SETTLED = 0.000001;
	const double magnitude = std::fabs(p_num);
	// Written as a negation so that NaN, which fails every comparison, takes this way too.
	if (!(magnitude < 2147483648.0)) {
		const String text = num(p_num);
		return std::isfinite(p_num) && text.find_char('.') < 0 ? text + ".0" : text;
	}

	int64_t whole = int64_t(magnitude);
	// These values stand for a number without a fraction, so 5 becomes "5.0".
	int digit_count = 1;
	int64_t digits = 0;
	if (magnitude != double(whole)) {
		double rest = magnitude - double(whole);
		int64_t nines = 0;
		digit_count = 0;
		// `rest` keeps the digits it has already given in front of its point, hence the `% 10`.
		// 0.25 goes to 2.5, then to 25, and stops there because nothing is left behind the point.
		do {
			rest *= 10;
			digits = digits * 10 + int64_t(rest) % 10;
			nines = nines * 10 + 9;
			++digit_count;
		} while (digit_count < MAX_DIGITS && rest - double(int64_t(rest)) >= SETTLED);
		if (int64_t(rest * 10) % 10 > 5) {
			// When all digits are nines, rounding up carries into the whole part: 0.9999999
			// becomes "1.000000". `whole` must come first, as the next line changes the `digits`
			// it is compared with.
			whole += digits == nines;
			digits = digits == nines ? 0 : digits + 1;
		}
	}

	char text[32];
	char *c = text;
	if (p_num < 0) {
		*c++ = '-';
	}
	c = std::to_chars(c, text + sizeof(text), whole).ptr;
	*c++ = '.';
	// Filled from the back to a fixed count, which keeps leading zeros: the digits 5 with a count
	// of 2 are "05".
	for (int i = digit_count - 1; i >= 0; --i, digits /= 10) {
		c[i] = char('0' + digits % 10);
	}
	return widen(text, c + digit_count);
}

template <typename T>
static String format_integer(T p_num, int p_base, bool p_capitalize_hex) {
	// The bases that `to_chars` accepts.
	FAIL_IF_V(p_base < 2 || p_base > 36, String());
	// Room for 64 binary digits and a sign.
	char text[65];
	char *end = std::to_chars(text, text + sizeof(text), p_num, p_base).ptr;
	if (p_capitalize_hex) {
		for (char *c = text; c != end; ++c) {
			*c -= *c >= 'a' ? 'a' - 'A' : 0;
		}
	}
	return widen(text, end);
}

String String::num_int64(int64_t p_num, int p_base, bool p_capitalize_hex) { return format_integer(p_num, p_base, p_capitalize_hex); }

String String::num_uint64(uint64_t p_num, int p_base, bool p_capitalize_hex) { return format_integer(p_num, p_base, p_capitalize_hex); }

String itos(int64_t p_num) { return format_integer(p_num, 10, false); }

String uitos(uint64_t p_num) { return format_integer(p_num, 10, false); }

String rtos(double p_num) { return String::num(p_num); }

String String::humanize_size(uint64_t p_size) {
	static constexpr const char *units[] = { "B", "KiB", "MiB", "GiB", "TiB", "PiB", "EiB" };
	int unit = 0;
	uint64_t divisor = 1;
	// The comparison is strict, so 1024 bytes are still shown in "B". Testing `unit` first ends
	// the loop at "EiB", before the product could overflow.
	while (unit < 6 && p_size > divisor * 1024) {
		divisor *= 1024;
		++unit;
	}
	const uint64_t whole = p_size / divisor;
	// Fewer decimals the longer the whole part is, and none for plain bytes: 1536 is shown as
	// "1.50 KiB".
	const int digits = unit == 0 ? 0 : whole < 100 ? 2 : whole < 1024 ? 1 : 0;
	return num(double(p_size) / double(divisor)).pad_decimals(digits) + " " + tr(units[unit]);
}

String String::pad_decimals(int p_digits) const {
	const int point = find_char('.');
	if (p_digits <= 0) {
		// Without decimals the point goes as well.
		return point < 0 ? *this : left(point);
	}
	const int64_t missing = p_digits - (point < 0 ? int64_t(0) : length() - point - 1);
	if (missing <= 0) {
		// Cuts and does not round: "2.567" with 2 digits gives "2.56". There is a point whenever
		// this is reached, since without one all `p_digits` would be missing.
		return left(point + 1 + p_digits);
	}
	return (point < 0 ? *this + "." : *this) + String("0").repeat(int(missing));
}

String String::pad_zeros(int p_digits) const {
	const int point = find_char('.');
	const int end = point < 0 ? length() : point;
	int begin = 0;
	// Steps over a sign, so that the zeros go behind it: "-5" with 3 digits becomes "-005".
	while (begin < end && !is_digit((*this)[begin])) {
		++begin;
	}
	// Just the digits before the point count towards the length, so "7.25" with 3 becomes
	// "007.25". A text without a digit there stays as it is.
	return begin == end || end - begin >= p_digits ? *this : insert(begin, String("0").repeat(p_digits - (end - begin)));
}
