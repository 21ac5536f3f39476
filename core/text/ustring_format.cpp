// Values put into text: "%5.2f" and "{name}".
#include "core/variant/variant.h"

#include <cmath>

namespace {

// What stands between a "%" and its letter.
struct Directive {
	int width = 0;
	// What "%f" uses when no dot is given, as in C.
	int decimals = 6;
	// Set by the dot. From then on digits and a '*' go to `decimals` instead of `width`.
	bool reading_decimals = false;
	bool pad_with_zeros = false;
	bool left_justified = false;
	bool show_sign = false;

	void add_digit(int p_digit) {
		int &number = reading_decimals ? decimals : width;
		// Stops at INT32_MAX however many digits follow. "12" comes in as 1, then 1 * 10 + 2.
		number = int(MIN<int64_t>(int64_t(number) * 10 + p_digit, INT32_MAX));
	}

	String pad_text(const String &p_text) const { return left_justified ? p_text.rpad(width) : p_text.lpad(width); }

	// The sign stands in front of padding zeros, but behind padding blanks.
	String pad_number(const String &p_digits, bool p_negative) const {
		const String sign = p_negative ? "-" : show_sign ? "+" : "";
		if (pad_with_zeros) {
			// The sign takes its share of the width: "%+05d" with 42 pads the digits to 4 and
			// gives "+0042", where "%+5d" gives "+42" behind two blanks.
			return sign + p_digits.lpad(width - sign.length(), "0");
		}
		return pad_text(sign + p_digits);
	}
};

}

// Gives the error's text, or null when the value was added to the result.
static const char *append_value(const Directive &p_directive, CharType p_letter, const Variant &p_value, String &r_result) {
	const bool is_integer = p_letter == 'd' || p_letter == 'o' || p_letter == 'x' || p_letter == 'X';
	if (is_integer || p_letter == 'f') {
		if (!p_value.is_num()) {
			return "a number is required";
		}
		if (p_directive.left_justified && p_directive.pad_with_zeros) {
			return "left justification cannot be used with zeros as the padding";
		}
		if (is_integer) {
			const int64_t value = p_value;
			const int base = p_letter == 'd' ? 10 : p_letter == 'o' ? 8 : 16;
			// Negating in unsigned arithmetic works for INT64_MIN too, whose magnitude does not
			// fit an int64_t. The sign is written apart from the digits, so -255 as "%x" is "-ff"
			// and not its two's complement.
			const uint64_t magnitude = value < 0 ? 0 - uint64_t(value) : uint64_t(value);
			r_result += p_directive.pad_number(String::num_uint64(magnitude, base, p_letter == 'X'), value < 0);
		} else {
			const double value = p_value;
			String digits = String::num(std::fabs(value), p_directive.decimals);
			if (std::isfinite(value)) {
				// `num` drops trailing zeros and `pad_decimals` puts them back: 2.5 with three
				// decimals becomes "2.5" and then "2.500". Infinity and NaN have no decimals to
				// fill.
				digits = digits.pad_decimals(p_directive.decimals);
			}
			r_result += p_directive.pad_number(digits, value < 0);
		}
		return nullptr;
	}
	if (p_letter == 's') {
		r_result += p_directive.pad_text(p_value);
		return nullptr;
	}

	// Of the letters that `sprintf` hands over, just 'c' gets this far.
	String character;
	if (p_value.is_num()) {
		const int64_t code = p_value;
		if (code < 0) {
			return "unsigned byte integer is lower than maximum";
		}
		if (code > 255) {
			return "unsigned byte integer is greater than maximum";
		}
		character = String::chr(CharType(code));
	} else {
		if (p_value.get_type() == Variant::STRING) {
			character = p_value;
		}
		// A value that is neither a number nor a string leaves `character` empty and fails here as
		// well.
		if (character.length() != 1) {
			return "%c requires number or single-character string";
		}
	}
	r_result += p_directive.pad_text(character);
	return nullptr;
}

// `r_error` must not be null. It is set at the start and cleared right before the last return, so
// each early return counts as a failure, and the returned text is then the message.
String String::sprintf(const Array &p_values, bool *r_error) const {
	*r_error = true;
	String result;
	int value_index = 0;
	const CharType *unit = c_str();
	while (*unit) {
		const CharType *literal = unit;
		while (*unit && *unit != '%') {
			++unit;
		}
		result._append_units(literal, int(unit - literal));
		if (!*unit) {
			break;
		}

		Directive directive;
		// Begins on the '%' and steps on before each look. The letter that closes the directive is
		// left for the step at the bottom of the outer loop.
		for (bool open = true; open;) {
			const CharType letter = *++unit;
			switch (letter) {
				case 0: return "incomplete format";
				case '%':
					// Takes no value, and whatever was read between the two signs has no effect.
					result += letter;
					open = false;
					break;
				case '-': directive.left_justified = true; break;
				case '+': directive.show_sign = true; break;
				case '.':
					if (directive.reading_decimals) {
						return "too many decimal points in format";
					}
					directive.reading_decimals = true;
					// The digits behind the dot build up from 0 and not from the default 6, so
					// "%.f" means no decimals.
					directive.decimals = 0;
					break;
				case '0':
					// A zero is a flag until a width has begun: it pads in "%05d" but is a digit
					// in "%10d".
					if (!directive.reading_decimals && directive.width == 0) {
						directive.pad_with_zeros = true;
						break;
					}
					[[fallthrough]];
				case '1' ... '9': directive.add_digit(letter - '0'); break;
				case '*':
				case 'd':
				case 'o':
				case 'x':
				case 'X':
				case 'f':
				case 's':
				case 'c': {
					// A '*' uses up a value just like a letter does, so both need this check.
					if (value_index >= p_values.size()) {
						return "not enough arguments for format string";
					}
					const Variant &value = p_values[value_index++];
					if (letter != '*') {
						if (const char *error = append_value(directive, letter, value, result)) {
							return error;
						}
						open = false;
						break;
					}
					// The value becomes the width, or the decimals behind a dot, and the directive
					// stays open: "%*d" with 5 and 42 gives 42 behind three blanks. The lower
					// bound leaves room for `pad_number` to subtract the sign's length without
					// overflow.
					if (!value.is_num()) {
						return "* wants number";
					}
					(directive.reading_decimals ? directive.decimals : directive.width) =
							int(CLAMP<int64_t>(value, INT32_MIN / 2, INT32_MAX));
					break;
				}
				default: return "unsupported format character";
			}
		}
		++unit;
	}
	if (value_index != p_values.size()) {
		return "not all arguments converted during string formatting";
	}
	*r_error = false;
	return result;
}

String vformat(const String &p_text, const Variant &p1, const Variant &p2, const Variant &p3, const Variant &p4, const Variant &p5) {
	Array values;
	// The first NIL ends the list, so values behind one are not passed on.
	for (const Variant *value : { &p1, &p2, &p3, &p4, &p5 }) {
		if (value->get_type() == Variant::NIL) {
			break;
		}
		values.push_back(*value);
	}
	bool error = false;
	const String text = p_text.sprintf(values, &error);
	// After a failure `text` is the error message, so it is reported, and the caller gets an empty
	// text.
	FAIL_IF_V(error, String(), text);
	return text;
}

// The value's text without the quotes around it.
static String placeholder_text(const Variant &p_value) {
	const String text = p_value;
	return text.begins_with("\"") && text.ends_with("\"") ? text.unquote() : text;
}

String String::format(const Variant &p_values, const String &p_placeholder) const {
	String result = *this;
	const auto fill = [&](const String &p_key, const String &p_value) {
		// With the placeholder "{_}" and the key "name" this replaces each "{name}". Every call
		// works on the result of the one before, so a value that contains a later placeholder has
		// it filled in too, and the order of the values counts.
		result = result.replace(p_placeholder.replace("_", p_key), p_value);
	};

	if (p_values.get_type() == Variant::ARRAY) {
		const Array values = p_values;
		// Without a '_' there is no place for a key, and each value goes to the first placeholder
		// still left: "? + ?" with 1 and 2 becomes "1 + 2".
		const bool in_order = p_placeholder.find_char('_') < 0;
		for (int i = 0; i < values.size(); ++i) {
			if (values[i].get_type() == Variant::ARRAY) {
				const Array pair = values[i];
				if (pair.size() == 2) {
					fill(placeholder_text(pair[0]), placeholder_text(pair[1]));
				} else {
					PRINT_ERROR("STRING.format Inner Array size != 2 ");
				}
			} else if (in_order) {
				result = result.replace_first(p_placeholder, placeholder_text(values[i]));
			} else {
				// The position serves as the key, so the first value fills "{0}".
				fill(itos(i), placeholder_text(values[i]));
			}
		}
	} else if (p_values.get_type() == Variant::DICTIONARY) {
		const Dictionary values = p_values;
		// Key and content are paired by index, which needs both lists in the same order.
		const Array keys = values.keys(), contents = values.values();
		for (int i = 0; i < keys.size(); ++i) {
			fill(placeholder_text(keys[i]), placeholder_text(contents[i]));
		}
	} else {
		PRINT_ERROR("Invalid type: use Array or Dictionary.");
	}
	return result;
}
