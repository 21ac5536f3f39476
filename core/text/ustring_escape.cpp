// Making text safe for another syntax and back, and digests of it.
#include "core/crypto/crypto_core.h"
#include "core/text/characters.h"
#include "core/text/ustring.h"

#include <string_view>

// The escapes are looked up character by character; an empty one leaves the character as it is.
template <typename F>
static String escape(const String &p_text, F p_escape_of) {
	const int count = p_text.length();
	const CharType *units = p_text.c_str();
	// The first pass adds up the length and the second writes, so the text is allocated once.
	// `p_escape_of` is asked twice for each character and has to give the same answer both times,
	// or the second pass would miss the measured length.
	int64_t escaped_length = 0;
	for (int i = 0; i < count; ++i) {
		escaped_length += MAX<size_t>(1, p_escape_of(units[i]).size());
	}
	// Every escape is longer than what it stands for.
	if (escaped_length == count) {
		return p_text;
	}
	FAIL_IF_V(escaped_length >= INT32_MAX, String(), "The text is too long.");
	String escaped;
	if (escaped.resize(int(escaped_length) + 1) != OK) {
		return String();
	}
	CharType *unit = escaped.ptrw();
	for (int i = 0; i < count; ++i) {
		// The view is not copied, so the callbacks have to return text that outlives the call;
		// they use literals and a static table.
		const std::string_view replacement = p_escape_of(units[i]);
		if (replacement.empty()) {
			*unit++ = units[i];
		}
		for (char c : replacement) {
			*unit++ = CharType(c);
		}
	}
	*unit = 0;
	return escaped;
}

String String::c_escape() const {
	return escape(*this, [](CharType p_char) -> std::string_view {
		switch (p_char) {
			case '\a': return "\\a";
			case '\b': return "\\b";
			case '\f': return "\\f";
			case '\n': return "\\n";
			case '\r': return "\\r";
			case '\t': return "\\t";
			case '\v': return "\\v";
			case '\\': return "\\\\";
			case '\'': return "\\'";
			case '\"': return "\\\"";
			// An escaped question mark cannot become part of a trigraph when the text is pasted
			// into C or older C++ source.
			case '?': return "\\?";
		}
		return {};
	});
}

String String::c_escape_multiline() const {
	// Line breaks and tabs stay as they are, which is what lets the result span several lines.
	return escape(*this, [](CharType p_char) -> std::string_view { return p_char == '\\' ? "\\\\" : p_char == '"' ? "\\\"" : ""; });
}

String String::json_escape() const {
	static constexpr char control_escapes[32][7] = { "\\u0000", "\\u0001", "\\u0002", "\\u0003", "\\u0004", "\\u0005", "\\u0006",
		"\\u0007",																				//
		"\\b", "\\t", "\\n", "\\u000b", "\\f", "\\r", "\\u000e", "\\u000f",						//
		"\\u0010", "\\u0011", "\\u0012", "\\u0013", "\\u0014", "\\u0015", "\\u0016", "\\u0017", //
		"\\u0018", "\\u0019", "\\u001a", "\\u001b", "\\u001c", "\\u001d", "\\u001e", "\\u001f" };
	return escape(*this, [](CharType p_char) -> std::string_view {
		return p_char < 32 ? control_escapes[p_char] : p_char == '\\' ? "\\\\" : p_char == '"' ? "\\\"" : "";
	});
}

String String::xml_escape(bool p_escape_quotes) const {
	return escape(*this, [p_escape_quotes](CharType p_char) -> std::string_view {
		switch (p_char) {
			// Each character of the source is looked up once and the output is not read again, so
			// the '&' that begins an escape is not escaped in turn.
			case '&': return "&amp;";
			case '<': return "&lt;";
			case '>': return "&gt;";
			// Quotes need an escape inside attribute values but not in the text between tags, so
			// the caller decides.
			case '\'': return p_escape_quotes ? "&apos;" : "";
			case '"': return p_escape_quotes ? "&quot;" : "";
		}
		return {};
	});
}

String String::c_unescape() const {
	if (find_char('\\') < 0) {
		return *this;
	}
	// The copy has the full length and is overwritten from the front. An escape takes two
	// characters and gives one, so `to` cannot run past the room there is; what is left over is
	// cut off at the end.
	String plain = *this;
	const CharType *from = c_str(), *end = from + length();
	CharType *to = plain.ptrw();
	while (from != end) {
		CharType unit = *from++;
		// A backslash as the last character has nothing to escape and is written as it is.
		if (unit == '\\' && from != end) {
			// Takes the character behind the backslash along. For an unknown escape it is given
			// back, so "\q" puts out the backslash now and the 'q' in the next round.
			switch (*from++) {
				case 'a': unit = '\a'; break;
				case 'b': unit = '\b'; break;
				case 'f': unit = '\f'; break;
				case 'n': unit = '\n'; break;
				case 'r': unit = '\r'; break;
				case 't': unit = '\t'; break;
				case 'v': unit = '\v'; break;
				case '\'': unit = '\''; break;
				case '"': unit = '"'; break;
				case '?': unit = '?'; break;
				case '\\': break;
				// The backslash stands for itself.
				default: --from; break;
			}
		}
		*to++ = unit;
	}
	return plain.left(int(to - plain.ptr()));
}

// Reads "&#65;" or "&#x41;" from behind the '#'; the end of the text ends it too.
static CharType read_character_reference(const CharType *&r_unit, const CharType *p_end) {
	// Reads a character without asking for the end, so the caller has to make sure that one is
	// there. The 'x' is not stepped over: as it is no digit, the loop passes it by.
	const bool hexadecimal = *r_unit == 'x';
	CharType value = 0;
	while (r_unit != p_end) {
		const CharType unit = *r_unit++;
		if (unit == ';') {
			break;
		}
		// Characters that are no digit of the base are skipped and do not end the number. "x41;"
		// gives 4, then 4 * 16 + 1 = 65, an 'A'.
		const int digit = get_hex_digit(unit), base = hexadecimal ? 16 : 10;
		if (digit >= 0 && digit < base) {
			value = CharType(value * base + digit);
		}
	}
	return value;
}

String String::xml_unescape() const {
	if (find_char('&') < 0) {
		return *this;
	}
	struct Entity {
		std::u16string_view text;
		CharType character;
	};
	// The names contain their semicolon, so "&amp" without one stays plain text.
	static constexpr Entity entities[] = { { u"gt;", '>' }, { u"lt;", '<' }, { u"amp;", '&' }, { u"quot;", '"' }, { u"apos;", '\'' } };

	String plain = *this;
	const CharType *from = c_str(), *end = from + length();
	CharType *to = plain.ptrw();
	while (from != end) {
		CharType unit = *from++;
		if (unit == '&') {
			const std::u16string_view rest(from, end - from);
			// Asks for at least two characters behind the '#', so "&#5" at the end of the text is
			// left alone. The increment below steps over the '#'.
			if (rest.size() >= 3 && rest[0] == '#') {
				unit = read_character_reference(++from, end);
			} else {
				for (const Entity &entity : entities) {
					if (rest.starts_with(entity.text)) {
						unit = entity.character;
						// Moving behind the entity keeps its result from being read again:
						// "&amp;lt;" becomes "&lt;" and not '<'. With no entity found, the '&' is
						// written and the rest follows as ordinary text.
						from += entity.text.size();
						break;
					}
				}
			}
		}
		*to++ = unit;
	}
	return plain.left(int(to - plain.ptr()));
}

// Everything but the characters that may stand unescaped in a URL becomes its UTF-8 bytes, two digits each.
static String escape_bytes(const String &p_text, const char *p_digits) {
	const CharString bytes = p_text.utf8();
	String escaped;
	for (int i = 0; i < bytes.length(); ++i) {
		// `char` may be signed, and a negative value shifted by 4 would be no index into the
		// digits.
		const uint8_t byte = uint8_t(bytes.ptr()[i]);
		if (is_digit(byte) || is_ascii_letter(byte) || byte == '-' || byte == '.' || byte == '_' || byte == '~') {
			escaped += CharType(byte);
		} else {
			// The upper half of the byte comes first, so a blank, 0x20, becomes "%20". A character
			// beyond ASCII gives one such group for each of its bytes: U+00E9 becomes "%C3%A9".
			const CharType sequence[] = { '%', CharType(p_digits[byte >> 4]), CharType(p_digits[byte & 0xF]), 0 };
			escaped += sequence;
		}
	}
	return escaped;
}

String String::http_escape() const { return escape_bytes(*this, "0123456789ABCDEF"); }

// Differs from `http_escape` in the case of the digits: a slash is "%2f" here and "%2F" there.
String String::percent_encode() const { return escape_bytes(*this, "0123456789abcdef"); }

// Turns "%41" into the byte it stands for; `p_decode` looks at the two characters and gives the byte, KEEP for an escape that
// is none, or DROP to leave out its '%'.
enum { KEEP = -1, DROP = -2 };

template <typename F>
static String unescape_bytes(const String &p_text, F p_decode) {
	CharString bytes = p_text.utf8();
	if (bytes.empty()) {
		return String();
	}
	const int count = bytes.length();
	char *data = bytes.ptrw();
	int written = 0;
	for (int i = 0; i < count; ++i) {
		// An escape needs both characters inside the text; a '%' closer to the end is copied like
		// any other byte.
		const int byte = data[i] == '%' && i + 2 < count ? p_decode(data[i + 1], data[i + 2]) : KEEP;
		if (byte >= 0) {
			data[written++] = char(byte);
			// With the loop's own step this moves past all three characters. A DROP moves by one,
			// so the two behind the '%' are then read as plain text. At most one byte is written
			// for each byte read, which makes it possible to work in place.
			i += 2;
		} else if (byte == KEEP) {
			data[written++] = data[i];
		}
	}
	// Back to characters only when all bytes are there, because one character can be spread over
	// several escapes, as in "%C3%A9".
	return String::utf8(data, written);
}

// Strict about case, and lax about letters: 'G' to 'Z' end the number.
String String::http_unescape() const {
	return unescape_bytes(*this, [](char p_high, char p_low) -> int {
		const auto is_upper_or_digit = [](char p_char) { return (p_char >= '0' && p_char <= '9') || (p_char >= 'A' && p_char <= 'Z'); };
		// The case of the first digit decides between the two refusals: "%aF" stays whole, while
		// "%2f" loses its '%' and becomes "2f".
		if (!is_upper_or_digit(p_high)) {
			return KEEP;
		}
		if (!is_upper_or_digit(p_low)) {
			return DROP;
		}
		const int high = get_hex_digit(p_high), low = get_hex_digit(p_low);
		// "%41" gives 65, "%4G" gives 4 and "%G4" gives 0.
		return high < 0 ? 0 : low < 0 ? high : high * 16 + low;
	});
}

String String::percent_decode() const {
	return unescape_bytes(*this, [](char p_high, char p_low) -> int {
		const int high = get_hex_digit(p_high), low = get_hex_digit(p_low);
		// One bad digit is enough to refuse the escape, so "%4G" becomes "4G" here, unlike in
		// `http_unescape`.
		return high < 0 || low < 0 ? DROP : high * 16 + low;
	});
}

bool String::is_quoted() const { return (begins_with("\"") && ends_with("\"")) || (begins_with("'") && ends_with("'")); }

// A single quote mark both begins and ends with itself and so counts as quoted; `MAX` keeps its
// length from becoming -1.
String String::unquote() const { return is_quoted() ? substr(1, MAX(length() - 2, 0)) : *this; }

String String::property_name_encode() const {
	for (const CharType *unit = c_str(); *unit; ++unit) {
		// A '[' matters just as the first character. A backslash alone does not call for quotes,
		// and is then not doubled either.
		if (*unit == '=' || *unit == '"' || *unit == ';' || *unit < 33 || *unit > 126 || (*unit == '[' && unit == c_str())) {
			return c_escape_multiline().quote();
		}
	}
	return *this;
}

String String::strip_escapes() const {
	String kept = *this;
	const CharType *from = c_str(), *end = from + length();
	// Looks for the first control character before asking for write access, so a text without any
	// is returned as it is.
	while (from != end && *from >= 32) {
		++from;
	}
	if (from == end) {
		return kept;
	}
	CharType *to = kept.ptrw() + (from - ptr());
	for (; from != end; ++from) {
		if (*from >= 32) {
			*to++ = *from;
		}
	}
	return kept.left(int(to - kept.ptr()));
}

String String::hex_encode_buffer(const uint8_t *p_buffer, int p_length) {
	static constexpr char digits[] = "0123456789abcdef";
	// Two digits for each byte and the final zero have to fit an int.
	FAIL_IF_V(p_length > INT32_MAX / 2 - 1, String(), "The buffer is too long.");
	String text;
	if (p_length <= 0 || text.resize(p_length * 2 + 1) != OK) {
		return String();
	}
	CharType *unit = text.ptrw();
	for (int i = 0; i < p_length; ++i) {
		*unit++ = CharType(digits[p_buffer[i] >> 4]);
		*unit++ = CharType(digits[p_buffer[i] & 0xF]);
	}
	*unit = 0;
	return text;
}

// Computes nothing: it writes out a digest that is already there, and `p_digest` must point to its
// 16 bytes.
String String::md5(const uint8_t *p_digest) { return hex_encode_buffer(p_digest, 16); }

template <int SIZE>
struct Digest {
	uint8_t bytes[SIZE] = {};

	// `SIZE` has to be what the function writes, since it gets no size to check against: 16 bytes
	// for MD5, 20 for SHA-1 and 32 for SHA-256. The digest is taken of the UTF-8 form, not of the
	// string's own units.
	Digest(const String &p_text, Error (*p_function)(const uint8_t *, int, uint8_t *)) {
		const CharString utf8 = p_text.utf8();
		p_function(reinterpret_cast<const uint8_t *>(utf8.get_data()), utf8.length(), bytes);
	}
	String text() const { return String::hex_encode_buffer(bytes, SIZE); }
	Vector<uint8_t> buffer() const {
		Vector<uint8_t> copy;
		copy.resize(SIZE);
		memcpy(copy.ptrw(), bytes, SIZE);
		return copy;
	}
};

String String::md5_text() const { return Digest<16>(*this, CryptoCore::md5).text(); }

String String::sha1_text() const { return Digest<20>(*this, CryptoCore::sha1).text(); }

String String::sha256_text() const { return Digest<32>(*this, CryptoCore::sha256).text(); }

Vector<uint8_t> String::md5_buffer() const { return Digest<16>(*this, CryptoCore::md5).buffer(); }

Vector<uint8_t> String::sha1_buffer() const { return Digest<20>(*this, CryptoCore::sha1).buffer(); }

Vector<uint8_t> String::sha256_buffer() const { return Digest<32>(*this, CryptoCore::sha256).buffer(); }
