// Whether text has the form of something.
#include "core/math/color.h"
#include "core/text/characters.h"
#include "core/text/ustring.h"

static bool is_sign(CharType p_char) { return p_char == '+' || p_char == '-'; }

template <typename F>
static bool all_from(const String &p_text, int p_from, F p_test) {
	// Nothing left to test counts as success, so callers handle empty text themselves. Units are
	// tested in order up to the first failure, which the tests that keep state depend on.
	for (int i = p_from; i < p_text.length(); ++i) {
		if (!p_test(p_text.ptr()[i])) {
			return false;
		}
	}
	return true;
}

bool is_symbol(CharType p_char) {
	// The underscore lies between '[' and '`' and has to be taken out, so that `select_word` keeps
	// "foo_bar" together.
	return p_char != '_' &&
			((p_char >= '!' && p_char <= '/') || (p_char >= ':' && p_char <= '@') || (p_char >= '[' && p_char <= '`') ||
					(p_char >= '{' && p_char <= '~') || p_char == '\t' || p_char == ' ');
}

// Besides letters and digits, the scripts from CJK radicals to compatibility ideographs.
bool String::is_valid_identifier() const {
	return !empty() && !is_digit(ptr()[0]) && all_from(*this, 0, [](CharType p_char) {
		return is_digit(p_char) || is_ascii_letter(p_char) || p_char == '_' || (p_char >= 0x2E80 && p_char <= 0xFAD9);
	});
}

// The condition serves as the start index, 0 or 1. A lone sign is not skipped and fails as a
// digit.
bool String::is_valid_integer() const { return !empty() && all_from(*this, length() > 1 && is_sign(ptr()[0]), is_digit); }

bool String::is_valid_float() const {
	if (empty()) {
		return false;
	}
	// What was seen so far. `digits` covers only those before the exponent and is read after the
	// whole text was tested: ".5" and "1e-5" pass, "." and ".e5" do not.
	bool digits = false, period = false, exponent = false, exponent_digits = false, exponent_sign = false;
	return all_from(*this, is_sign(ptr()[0]), [&](CharType p_char) {
		if (is_digit(p_char)) {
			(exponent ? exponent_digits : digits) = true;
		} else if (p_char == 'e' && digits && !exponent) {
			exponent = true;
		} else if (p_char == '.' && !period && !exponent) {
			period = true;
		} else if (is_sign(p_char) && exponent && !exponent_sign && !exponent_digits) {
			exponent_sign = true;
		} else {
			return false;
		}
		return true;
	}) && digits;
}

bool String::is_valid_hex_number(bool p_with_prefix) const {
	if (empty()) {
		return false;
	}
	int from = length() > 1 && is_sign(ptr()[0]);
	if (p_with_prefix) {
		// With a sign the prefix reaches index 2, so three characters are needed before it is
		// read.
		if (length() < 3 || ptr()[from] != '0' || ptr()[from + 1] != 'x') {
			return false;
		}
		from += 2;
	}
	return all_from(*this, from, [](CharType p_char) { return get_hex_digit(p_char) >= 0; });
}

bool String::is_valid_html_color() const { return Color::html_is_valid(*this); }

bool String::is_numeric() const { return !empty() && all_from(*this, ptr()[0] == '-', is_digit); }

// The value of digits that were found valid, without a report when it is out of any range.
static bool is_at_most(const String &p_digits, int p_base, int p_largest) {
	int value = 0;
	return all_from(p_digits, is_sign(p_digits[0]), [&](CharType p_char) {
		// The test stops at the first value above the limit, so the sum cannot overflow: with a
		// limit of 255 it reaches 2559 at most. A sign is skipped, not applied.
		value = value * p_base + get_hex_digit(p_char);
		return value <= p_largest;
	});
}

static bool is_ipv4_address(const String &p_text) {
	const Vector<String> pieces = p_text.split(".");
	for (const String &piece : pieces) {
		// The sign is ignored by `is_at_most`, so a minus gets a limit of 0: "-0" passes and "-1"
		// does not.
		if (!piece.is_valid_integer() || !is_at_most(piece, 10, piece.begins_with("-") ? 0 : 255)) {
			return false;
		}
	}
	return pieces.size() == 4;
}

bool String::is_valid_ip_address() const {
	if (find_char(':') < 0) {
		return is_ipv4_address(*this);
	}
	for (const String &piece : split(":", false)) {
		if (piece.is_valid_hex_number() ? !piece.begins_with("-") && !is_at_most(piece, 16, 0xFFFF) : !is_ipv4_address(piece)) {
			return false;
		}
	}
	return true;
}

bool String::is_valid_filename() const {
	// `strchr` narrows its argument to `char`, so 0x013A would pass for ':' if larger units were
	// not let through first. It also finds a zero, which is thereby refused.
	return !empty() && ptr()[0] > 32 && ptr()[length() - 1] > 32 &&
			all_from(*this, 0, [](CharType p_char) { return p_char > 126 || !strchr(":/\\?*\"|%<>", p_char); });
}

// Takes the characters out instead of reporting them: "a.b@c" becomes "abc", and a name of nothing
// else becomes empty.
String String::validate_node_name() const {
	String name = *this;
	for (const char *character : { ".", ":", "@", "/", "\"" }) {
		name = name.replace(character, "");
	}
	return name;
}
