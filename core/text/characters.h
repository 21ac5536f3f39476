// What single characters are, as every parser of the engine sees them: ASCII only, whatever the language.
#pragma once

#include "core/base/typedefs.h"

constexpr bool is_digit(CharType p_char) { return p_char >= '0' && p_char <= '9'; }

constexpr bool is_ascii_letter(CharType p_char) { return (p_char >= 'a' && p_char <= 'z') || (p_char >= 'A' && p_char <= 'Z'); }

// The value of a digit in either case; -1 for anything else.
constexpr int get_hex_digit(CharType p_char) {
	const CharType lower = p_char | 0x20;
	return is_digit(p_char) ? p_char - '0' : lower >= 'a' && lower <= 'f' ? lower - 'a' + 10 : -1;
}
