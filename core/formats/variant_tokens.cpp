// Streams of characters, and the tokens in them.
#include "core/files/file_access.h"
#include "core/formats/variant_parser.h"
#include "core/text/characters.h"
#include "core/text/text_buffer.h"

// Turns files and strings into characters, and those into tokens. get_token pulls characters one
// by one through get_char, drops blanks and comments, and chooses the kind of token by its first
// character. Numbers, words and colours end only at a character that isn't theirs, which waits in
// `saved`; whoever reads the stream directly has to look there first. Files come in blocks of up
// to 4096 bytes: an empty block marks the end, and a byte order mark is dropped only at the very
// start.
bool VariantParser::StreamFile::_read_block() {
	const bool is_first = !next && file->get_position() == 0;
	next = block;
	end = block + MAX(file->get_buffer(block, sizeof(block)), 0);
	// Some text editors begin files with a byte order mark.
	if (is_first && end - next >= 3 && !memcmp(next, "\xef\xbb\xbf", 3)) {
		next += 3;
	}
	past_end = next == end;
	return !past_end;
}

// The file already stands at the end of the block, so the unread rest is taken off: with 4096
// bytes read and 100 consumed, 4096 - 3996 gives 100.
uint64_t VariantParser::StreamFile::get_position() const { return file->get_position() - (end - next); }

String VariantParser::StreamFile::get_source() const { return file->get_path(); }

// The read at `pos == length` gives 0 and still moves `pos`, which makes is_eof true. For "ab"
// that is the third read; later ones leave `pos` alone.
CharType VariantParser::StreamString::get_char() {
	if (is_eof()) {
		return 0;
	}
	return text[pos++];
}

const char *const VariantParser::token_names[TK_MAX] = { "'{'", "'}'", "'['", "']'", "'('", "')'", "identifier", "string", "number",
	"color", "':'", "','", "'.'", "'='", "EOF", "ERROR" };

static bool is_word_begin(CharType p_char) { return is_ascii_letter(p_char) || p_char == '_'; }

// The rest of a string literal, as the stream gives it. Returns what is wrong with it, or null.
static const char *read_string(VariantParser::Stream *p_stream, TextBuffer &r_text, int &r_line) {
	while (true) {
		CharType c = p_stream->get_char();
		if (c == '"') {
			return nullptr;
		}
		const bool is_escape = c == '\\';
		if (is_escape) {
			// Fetched past the check for the closing quote, so a quote behind a backslash belongs
			// to the text.
			c = p_stream->get_char();
		}
		if (c == 0) {
			return "Unterminated String";
		}
		if (c == '\n') {
			++r_line;
		} else if (is_escape) {
			switch (c) {
				case 'a': c = '\a'; break;
				case 'b': c = '\b'; break;
				case 't': c = '\t'; break;
				case 'n': c = '\n'; break;
				case 'v': c = '\v'; break;
				case 'f': c = '\f'; break;
				case 'r': c = '\r'; break;
				case 'u': {
					c = 0;
					for (int i = 0; i < 4; ++i) {
						const CharType digit = p_stream->get_char();
						if (digit == 0) {
							return "Unterminated String";
						}
						const int value = get_hex_digit(digit);
						if (value < 0) {
							return "Malformed hex constant in string";
						}
						c = CharType(c << 4 | value);
					}
					if (p_stream->is_utf8() && c >= 0x80) {
						const CharString utf8 = String::chr(c).utf8();
						for (int i = 0; i < utf8.length(); ++i) {
							r_text.append(CharType(uint8_t(utf8[i])));
						}
						continue;
					}
				} break;
				default: break;
			}
		}
		r_text.append(c);
	}
}

String VariantParser::Stream::decode(const String &p_read) const {
	const CharType *characters = p_read.c_str();
	if (!is_utf8() || std::all_of(characters, characters + p_read.length(), [](CharType p_char) { return p_char < 0x80; })) {
		return p_read;
	}
	String text;
	return text.parse_utf8(p_read.ascii(true).get_data()) ? p_read : text;
}

// The number that begins with `p_first`; the character behind it goes back to the stream.
static Variant read_number(VariantParser::Stream *p_stream, CharType p_first) {
	// The order counts, as `part <= FRACTION` lets an exponent begin only once. 1.5e-3 passes
	// through all four; a second '.' or a later sign ends the number. Whatever never leaves
	// INTEGER becomes an integer, the rest reals.
	enum { INTEGER, FRACTION, EXPONENT, EXPONENT_DIGITS } part = INTEGER;
	TextBuffer text;
	CharType c = p_first;
	if (c == '-') {
		text.append(c);
		c = p_stream->get_char();
	}
	while (true) {
		if (is_digit(c)) {
			part = part == EXPONENT ? EXPONENT_DIGITS : part;
		} else if (c == '.' && part == INTEGER) {
			part = FRACTION;
		} else if (c == 'e' && part <= FRACTION) {
			part = EXPONENT;
		} else if ((c == '+' || c == '-') && part == EXPONENT) {
			part = EXPONENT_DIGITS;
		} else {
			break;
		}
		text.append(c);
		c = p_stream->get_char();
	}
	p_stream->saved = c;
	return part == INTEGER ? Variant(String::to_int(text.c_str(), text.length())) : Variant(String::to_double(text.c_str()));
}

Error VariantParser::get_token(Stream *p_stream, Token &r_token, int &r_line, String &r_error_text) {
	const auto fail = [&](const char *p_error) {
		r_token.type = TK_ERROR;
		r_error_text = p_error;
		return ERR_PARSE_ERROR;
	};
	// Appends characters while they belong to the token; the one behind it goes back to the stream.
	const auto read_while = [p_stream](TextBuffer &r_text, auto p_belongs) {
		CharType c = p_stream->get_char();
		for (; p_belongs(c); c = p_stream->get_char()) {
			r_text.append(c);
		}
		p_stream->saved = c;
	};

	while (true) {
		// The character behind the previous token comes first. If it is a line feed, it is counted
		// only now, so an error in between still names the earlier line.
		CharType c = std::exchange(p_stream->saved, CharType(0));
		if (c == 0) {
			c = p_stream->get_char();
			if (p_stream->is_eof()) {
				r_token.type = TK_EOF;
				return OK;
			}
		}
		switch (c) {
			case 0: r_token.type = TK_EOF; return OK;
			case '{': r_token.type = TK_BRACE_OPEN; return OK;
			case '}': r_token.type = TK_BRACE_CLOSE; return OK;
			case '[': r_token.type = TK_BRACKET_OPEN; return OK;
			case ']': r_token.type = TK_BRACKET_CLOSE; return OK;
			case '(': r_token.type = TK_PAREN_OPEN; return OK;
			case ')': r_token.type = TK_PAREN_CLOSE; return OK;
			case ':': r_token.type = TK_COLON; return OK;
			case ',': r_token.type = TK_COMMA; return OK;
			case '.': r_token.type = TK_PERIOD; return OK;
			case '=': r_token.type = TK_EQUAL; return OK;
			case '\n': ++r_line; continue;
			case ';':
				while (c != '\n') {
					c = p_stream->get_char();
					// A comment may be the last thing in a text. Without this check the loop would
					// go on forever, as get_char keeps giving 0.
					if (p_stream->is_eof()) {
						r_token.type = TK_EOF;
						return OK;
					}
				}
				++r_line;
				continue;
			case '"': {
				TextBuffer text;
				if (const char *error = read_string(p_stream, text, r_line)) {
					return fail(error);
				}
				r_token.type = TK_STRING;
				r_token.value = p_stream->decode(text.take());
				return OK;
			}
			case '#': {
				TextBuffer text;
				text.append(c);
				read_while(text, [](CharType p_char) { return get_hex_digit(p_char) >= 0; });
				r_token.type = TK_COLOR;
				r_token.value = Color::html(text.take());
				return OK;
			}
			default: break;
		}
		if (c <= 32) {
			continue;
		}
		// A '.' was already taken as a token above, so ".5" is a period and then the integer 5.
		if (c == '-' || is_digit(c)) {
			r_token.type = TK_NUMBER;
			r_token.value = read_number(p_stream, c);
			return OK;
		}
		if (is_word_begin(c)) {
			TextBuffer text;
			text.append(c);
			read_while(text, [](CharType p_char) { return is_word_begin(p_char) || is_digit(p_char); });
			r_token.type = TK_IDENTIFIER;
			r_token.value = text.take();
			return OK;
		}
		return fail("Unexpected character.");
	}
}
