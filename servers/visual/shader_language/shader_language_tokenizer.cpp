/*
 * Turns the shader source into tokens, one at a time as the parser asks for them. _read_token
 * keeps the last token, so stepping back by one costs no new scan; otherwise _scan_token skips
 * blanks and comments and hands names and numbers to their own scanners. Names are looked up in a
 * hash table of keywords that is built at compile time. token_position and token_line say where
 * reading stands, and _save_position and _restore_position let the parser look ahead. A scanning
 * error becomes both a token and the recorded error.
 */
#include "core/text/characters.h"
#include "servers/visual/shader_language/shader_language_types.h"

#include <array>
#include <string_view>

using TokenType = ShaderLanguage::TokenType;

// Only messages show these.
static constexpr const char *TOKEN_NAMES[] = {
	"EMPTY",
	"IDENTIFIER",
	"TRUE",
	"FALSE",
	"REAL_CONSTANT",
	"INT_CONSTANT",
	"TYPE_VOID",
	"TYPE_BOOL",
	"TYPE_BVEC2",
	"TYPE_BVEC3",
	"TYPE_BVEC4",
	"TYPE_INT",
	"TYPE_IVEC2",
	"TYPE_IVEC3",
	"TYPE_IVEC4",
	"TYPE_UINT",
	"TYPE_UVEC2",
	"TYPE_UVEC3",
	"TYPE_UVEC4",
	"TYPE_FLOAT",
	"TYPE_VEC2",
	"TYPE_VEC3",
	"TYPE_VEC4",
	"TYPE_MAT2",
	"TYPE_MAT3",
	"TYPE_MAT4",
	"TYPE_SAMPLER2D",
	"TYPE_ISAMPLER2D",
	"TYPE_USAMPLER2D",
	"TYPE_SAMPLER2DARRAY",
	"TYPE_ISAMPLER2DARRAY",
	"TYPE_USAMPLER2DARRAY",
	"TYPE_SAMPLER3D",
	"TYPE_ISAMPLER3D",
	"TYPE_USAMPLER3D",
	"TYPE_SAMPLERCUBE",
	"TYPE_SAMPLEREXT",
	"INTERPOLATION_FLAT",
	"INTERPOLATION_SMOOTH",
	"CONST",
	"PRECISION_LOW",
	"PRECISION_MID",
	"PRECISION_HIGH",
	"OP_EQUAL",
	"OP_NOT_EQUAL",
	"OP_LESS",
	"OP_LESS_EQUAL",
	"OP_GREATER",
	"OP_GREATER_EQUAL",
	"OP_AND",
	"OP_OR",
	"OP_NOT",
	"OP_ADD",
	"OP_SUB",
	"OP_MUL",
	"OP_DIV",
	"OP_MOD",
	"OP_SHIFT_LEFT",
	"OP_SHIFT_RIGHT",
	"OP_ASSIGN",
	"OP_ASSIGN_ADD",
	"OP_ASSIGN_SUB",
	"OP_ASSIGN_MUL",
	"OP_ASSIGN_DIV",
	"OP_ASSIGN_MOD",
	"OP_ASSIGN_SHIFT_LEFT",
	"OP_ASSIGN_SHIFT_RIGHT",
	"OP_ASSIGN_BIT_AND",
	"OP_ASSIGN_BIT_OR",
	"OP_ASSIGN_BIT_XOR",
	"OP_BIT_AND",
	"OP_BIT_OR",
	"OP_BIT_XOR",
	"OP_BIT_INVERT",
	"OP_INCREMENT",
	"OP_DECREMENT",
	"CF_IF",
	"CF_ELSE",
	"CF_FOR",
	"CF_WHILE",
	"CF_DO",
	"CF_SWITCH",
	"CF_CASE",
	"CF_DEFAULT",
	"CF_BREAK",
	"CF_CONTINUE",
	"CF_RETURN",
	"CF_DISCARD",
	"BRACKET_OPEN",
	"BRACKET_CLOSE",
	"CURLY_BRACKET_OPEN",
	"CURLY_BRACKET_CLOSE",
	"PARENTHESIS_OPEN",
	"PARENTHESIS_CLOSE",
	"QUESTION",
	"COMMA",
	"COLON",
	"SEMICOLON",
	"PERIOD",
	"UNIFORM",
	"VARYING",
	"IN",
	"OUT",
	"INOUT",
	"RENDER_MODE",
	"HINT_WHITE_TEXTURE",
	"HINT_BLACK_TEXTURE",
	"HINT_NORMAL_TEXTURE",
	"HINT_ANISO_TEXTURE",
	"HINT_ALBEDO_TEXTURE",
	"HINT_BLACK_ALBEDO_TEXTURE",
	"HINT_COLOR",
	"HINT_RANGE",
	"SHADER_TYPE",
	"CURSOR",
	"ERROR",
	"EOF",
};
// Only the count is checked. The order must follow TokenType as well, because describe_token uses
// the type as index.
static_assert(std::size(TOKEN_NAMES) == ShaderLanguage::TK_MAX);

// An empty text marks a free place in KeywordTable.
struct Keyword {
	std::string_view text;
	TokenType token;
};

// The names of data types are missing here because KeywordTable takes them from SHADER_DATA_TYPES.
static constexpr Keyword OTHER_KEYWORDS[] = {
	{ "true", ShaderLanguage::TK_TRUE },
	{ "false", ShaderLanguage::TK_FALSE },
	{ "flat", ShaderLanguage::TK_INTERPOLATION_FLAT },
	{ "smooth", ShaderLanguage::TK_INTERPOLATION_SMOOTH },
	{ "const", ShaderLanguage::TK_CONST },
	{ "lowp", ShaderLanguage::TK_PRECISION_LOW },
	{ "mediump", ShaderLanguage::TK_PRECISION_MID },
	{ "highp", ShaderLanguage::TK_PRECISION_HIGH },
	{ "if", ShaderLanguage::TK_CF_IF },
	{ "else", ShaderLanguage::TK_CF_ELSE },
	{ "for", ShaderLanguage::TK_CF_FOR },
	{ "while", ShaderLanguage::TK_CF_WHILE },
	{ "do", ShaderLanguage::TK_CF_DO },
	{ "switch", ShaderLanguage::TK_CF_SWITCH },
	{ "case", ShaderLanguage::TK_CF_CASE },
	{ "default", ShaderLanguage::TK_CF_DEFAULT },
	{ "break", ShaderLanguage::TK_CF_BREAK },
	{ "continue", ShaderLanguage::TK_CF_CONTINUE },
	{ "return", ShaderLanguage::TK_CF_RETURN },
	{ "discard", ShaderLanguage::TK_CF_DISCARD },
	{ "uniform", ShaderLanguage::TK_UNIFORM },
	{ "varying", ShaderLanguage::TK_VARYING },
	{ "in", ShaderLanguage::TK_IN },
	{ "out", ShaderLanguage::TK_OUT },
	{ "inout", ShaderLanguage::TK_INOUT },
	{ "render_mode", ShaderLanguage::TK_RENDER_MODE },
	{ "hint_white", ShaderLanguage::TK_HINT_WHITE_TEXTURE },
	{ "hint_black", ShaderLanguage::TK_HINT_BLACK_TEXTURE },
	{ "hint_normal", ShaderLanguage::TK_HINT_NORMAL_TEXTURE },
	{ "hint_aniso", ShaderLanguage::TK_HINT_ANISO_TEXTURE },
	{ "hint_albedo", ShaderLanguage::TK_HINT_ALBEDO_TEXTURE },
	{ "hint_black_albedo", ShaderLanguage::TK_HINT_BLACK_ALBEDO_TEXTURE },
	{ "hint_color", ShaderLanguage::TK_HINT_COLOR },
	{ "hint_range", ShaderLanguage::TK_HINT_RANGE },
	{ "shader_type", ShaderLanguage::TK_SHADER_TYPE },
};

// Keywords and type names by the hash of their text; a taken place sends the next one a place further.
struct KeywordTable {
	// Must stay larger than the number of entries, since both add and find run on until they meet
	// a free place.
	static constexpr uint32_t SIZE = 256;
	std::array<Keyword, SIZE> places{};

	// The table and _scan_identifier have to compute the same hash, so both use this step. For
	// "in" it gives 105 * 33 + 110 = 3575, which is place 247 of 256.
	static constexpr uint32_t add_to_hash(uint32_t p_hash, CharType p_char) { return p_hash * 33 + p_char; }

	constexpr void add(const Keyword &p_keyword) {
		uint32_t hash = 0;
		for (const char character : p_keyword.text) {
			hash = add_to_hash(hash, character);
		}
		// Place 255 is followed by place 0. The stored hash isn't kept, so find has to walk the
		// same way.
		while (!places[hash % SIZE].text.empty()) {
			++hash;
		}
		places[hash % SIZE] = p_keyword;
	}

	constexpr KeywordTable() {
		for (int i = 0; i < ShaderLanguage::TYPE_MAX; ++i) {
			// The type tokens must stand in the order of SHADER_DATA_TYPES, starting at
			// TK_TYPE_VOID.
			add({ SHADER_DATA_TYPES[i].name, TokenType(ShaderLanguage::TK_TYPE_VOID + i) });
		}
		for (const Keyword &keyword : OTHER_KEYWORDS) {
			add(keyword);
		}
	}

	// TK_IDENTIFIER when it is none.
	TokenType find(const CharType *p_text, int p_length, uint32_t p_hash) const {
		// p_hash must be the hash of exactly these characters. A free place proves that the text
		// is no keyword, as add would have used it. Comparing lengths first keeps a keyword from
		// matching a longer name that starts with it, such as "in" and "index".
		for (;; ++p_hash) {
			const Keyword &keyword = places[p_hash % SIZE];
			if (keyword.text.empty()) {
				return ShaderLanguage::TK_IDENTIFIER;
			}
			if (int(keyword.text.size()) == p_length && std::equal(keyword.text.begin(), keyword.text.end(), p_text)) {
				return keyword.token;
			}
		}
	}
};

static constexpr KeywordTable KEYWORDS;

String ShaderLanguage::describe_token(const Token &p_token) {
	const String name = TOKEN_NAMES[p_token.type];
	switch (p_token.type) {
		case TK_REAL_CONSTANT:
		case TK_INT_CONSTANT: return name + "(" + rtos(p_token.constant) + ")";
		case TK_IDENTIFIER:
		case TK_ERROR: return name + "(" + p_token.text + ")";
		default: return name;
	}
}

// Making an error token records its text at once. Since _record_error keeps the first message, the
// complaint the parser makes about that token afterwards doesn't replace it.
ShaderLanguage::Token ShaderLanguage::_build_token(TokenType p_type, StringName p_text) {
	if (p_type == TK_ERROR) {
		_record_error(p_text);
	}
	return { p_type, uint16_t(token_line), std::move(p_text) };
}

const ShaderLanguage::Token &ShaderLanguage::_read_token() {
	// The parser has gone back to where the last token began, so that token is returned and
	// position and line jump behind it. The match is by position alone, so last_token_begin must
	// not survive a change of source. The reference returned here is overwritten by the next scan.
	if (token_position == last_token_begin) {
		_restore_position(last_token_end);
		return last_token;
	}
	last_token_begin = token_position;
	last_token = _scan_token();
	last_token_end = _save_position();
	return last_token;
}

// The token is used up even if it is the wrong one.
bool ShaderLanguage::_expect(TokenType p_type, const char *p_message) { return _read_token().type == p_type || _record_error(p_message); }

// The source ends in a zero, and so does whatever follows a zero inside it: reading on is only safe behind another character.
ShaderLanguage::Token ShaderLanguage::_scan_token() {
	const CharType *text = source.c_str();
	// Steps over the next character only if it is the given one. This is how operators grow to
	// their longest form: `<<=` takes '<' and then '='.
	const auto take = [&](CharType p_char) {
		const bool found = text[token_position] == p_char;
		token_position += found;
		return found;
	};
	while (true) {
		const CharType character = text[token_position];
		if (is_ascii_letter(character) || character == '_') {
			return _scan_identifier();
		}
		// A period begins a number only before a digit: `.5` is one number, while the period in
		// `a.x` is a token of its own.
		if (is_digit(character) || (character == '.' && is_digit(text[token_position + 1]))) {
			return _scan_number();
		}
		// The position stays on the zero, so reading again yields the end again.
		if (character == 0) {
			return _build_token(TK_EOF);
		}
		++token_position;
		switch (character) {
			case '\n': ++token_line; continue;
			case '\t':
			case '\r':
			case ' ': continue;
			case '/':
				if (take('*')) {
					while (text[token_position] != 0 && (text[token_position] != '*' || text[token_position + 1] != '/')) {
						token_line += text[token_position++] == '\n';
					}
					token_position += text[token_position] != 0 ? 2 : 0;
					continue;
				}
				if (take('/')) {
					// The line break is left for the main loop, which counts it.
					while (text[token_position] != 0 && text[token_position] != '\n') {
						++token_position;
					}
					continue;
				}
				return _build_token(take('=') ? TK_OP_ASSIGN_DIV : TK_OP_DIV);
			case '!': return _build_token(take('=') ? TK_OP_NOT_EQUAL : TK_OP_NOT);
			case '%': return _build_token(take('=') ? TK_OP_ASSIGN_MOD : TK_OP_MOD);
			case '&': return _build_token(take('=') ? TK_OP_ASSIGN_BIT_AND : take('&') ? TK_OP_AND : TK_OP_BIT_AND);
			case '|': return _build_token(take('=') ? TK_OP_ASSIGN_BIT_OR : take('|') ? TK_OP_OR : TK_OP_BIT_OR);
			case '^': return _build_token(take('=') ? TK_OP_ASSIGN_BIT_XOR : TK_OP_BIT_XOR);
			case '*': return _build_token(take('=') ? TK_OP_ASSIGN_MUL : TK_OP_MUL);
			case '+': return _build_token(take('=') ? TK_OP_ASSIGN_ADD : take('+') ? TK_OP_INCREMENT : TK_OP_ADD);
			case '-': return _build_token(take('=') ? TK_OP_ASSIGN_SUB : take('-') ? TK_OP_DECREMENT : TK_OP_SUB);
			case '=': return _build_token(take('=') ? TK_OP_EQUAL : TK_OP_ASSIGN);
			case '<':
				if (take('<')) {
					return _build_token(take('=') ? TK_OP_ASSIGN_SHIFT_LEFT : TK_OP_SHIFT_LEFT);
				}
				return _build_token(take('=') ? TK_OP_LESS_EQUAL : TK_OP_LESS);
			case '>':
				if (take('>')) {
					return _build_token(take('=') ? TK_OP_ASSIGN_SHIFT_RIGHT : TK_OP_SHIFT_RIGHT);
				}
				return _build_token(take('=') ? TK_OP_GREATER_EQUAL : TK_OP_GREATER);
			case '~': return _build_token(TK_OP_BIT_INVERT);
			case '(': return _build_token(TK_PARENTHESIS_OPEN);
			case ')': return _build_token(TK_PARENTHESIS_CLOSE);
			case '[': return _build_token(TK_BRACKET_OPEN);
			case ']': return _build_token(TK_BRACKET_CLOSE);
			case '{': return _build_token(TK_CURLY_BRACKET_OPEN);
			case '}': return _build_token(TK_CURLY_BRACKET_CLOSE);
			case ',': return _build_token(TK_COMMA);
			case ':': return _build_token(TK_COLON);
			case ';': return _build_token(TK_SEMICOLON);
			case '.': return _build_token(TK_PERIOD);
			case '?': return _build_token(TK_QUESTION);
			// Marks where an editor's cursor stands.
			case 0xFFFF: return _build_token(TK_CURSOR);
			default:
				// Goes back onto the character, so the error token comes again if reading
				// continues. For '@' the message ends in "#64: '@'"; control characters show only
				// their number.
				--token_position;
				return _build_token(TK_ERROR,
						"Tokenizer: Unknown character #" + itos(character) + (character > 32 ? ": '" + String::chr(character) + "'" : ""));
		}
	}
}

// Walks over the characters that can belong to a number and notes what it has met, then checks the
// whole. token_position moves only on success.
ShaderLanguage::Token ShaderLanguage::_scan_number() {
	const CharType *text = source.c_str() + token_position;
	bool has_period = false, is_hexadecimal = false, has_exponent = false, has_suffix = false;
	int length = 0;
	for (;; ++length) {
		const CharType character = text[length];
		bool is_valid = true;
		if (character == '.') {
			is_valid = !has_period && !has_exponent && !is_hexadecimal && !has_suffix;
			has_period = true;
		} else if (character == 'x') {
			// The x is valid only as second character behind a 0. From then on e and f are digits
			// and no longer exponent or suffix.
			is_valid = length == 1 && text[0] == '0';
			is_hexadecimal = true;
		} else if (character == 'e' && !is_hexadecimal) {
			is_valid = !has_exponent && !has_suffix;
			has_exponent = true;
		} else if (character == 'f' && !is_hexadecimal) {
			// No suffix may follow an exponent: `1.5f` is a number, `1e3f` is an error.
			is_valid = !has_exponent;
			has_suffix = true;
		} else if (is_digit(character)) {
			is_valid = !has_suffix;
		} else if (has_exponent && text[length - 1] == 'e' && (character == '-' || character == '+')) {
			// A sign belongs to the number only right behind the e, as in `1e-5`. In `1-5` the
			// loop ends at the minus.
			continue;
		} else if (!is_hexadecimal || get_hex_digit(character) < 0) {
			break;
		}
		if (!is_valid) {
			return _build_token(TK_ERROR, "Invalid numeric constant");
		}
	}

	const String number = String::CharRange{ text, length - has_suffix };
	const bool is_real = has_period || has_exponent || has_suffix;
	// Ten characters are "0x" and eight digits, so 0xFFFFFFFF is the largest value that fits.
	if (is_hexadecimal && (length > 10 || !number.is_valid_hex_number(true))) {
		return _build_token(TK_ERROR, "Invalid (hexadecimal) numeric constant");
	}
	// With both period and exponent the last character must be a digit, which refuses `1.0e` and
	// `1.0e+`.
	if (is_real && (!number.is_valid_float() || (has_period && has_exponent && !is_digit(text[length - 1])))) {
		return _build_token(TK_ERROR, "Invalid (float) numeric constant");
	}
	token_position += length;
	Token token = _build_token(is_real ? TK_REAL_CONSTANT : TK_INT_CONSTANT);
	token.constant = is_hexadecimal ? double(number.hex_to_int64()) : number.to_double();
	return token;
}

// The caller has checked that the first character is a letter or underscore, so the length is at
// least 1. The hash is built in the same pass.
ShaderLanguage::Token ShaderLanguage::_scan_identifier() {
	const CharType *text = source.c_str() + token_position;
	int length = 0;
	uint32_t hash = 0;
	while (is_ascii_letter(text[length]) || is_digit(text[length]) || text[length] == '_') {
		hash = KeywordTable::add_to_hash(hash, text[length++]);
	}
	token_position += length;
	const TokenType keyword = KEYWORDS.find(text, length, hash);
	if (keyword != TK_IDENTIFIER) {
		return _build_token(keyword);
	}
	// The shader compilers write "_dus_" for the double underscores that GLSL keeps for itself.
	char name[64];
	// Names of up to 63 characters fit the buffer with their closing zero and need no String,
	// unless they contain the text to be replaced.
	if (length < int(std::size(name))) {
		*std::copy(text, text + length, name) = 0;
		if (!strstr(name, "dus_")) {
			return _build_token(TK_IDENTIFIER, name);
		}
	}
	// `a_dus_b` becomes `a__b`.
	return _build_token(TK_IDENTIFIER, String(String::CharRange{ text, length }).replace("dus_", "_"));
}

// Returns true when the editor's cursor stands at this name, and notes kind, line and block for
// the completion. With the cursor inside `abc`, or right before or behind it, r_identifier is the
// whole name; with the cursor alone it is empty. Without a cursor the result is false, and
// r_identifier holds the name if there was one.
bool ShaderLanguage::_read_completable_identifier(BlockNode *p_block, CompletionKind p_kind, StringName &r_identifier) {
	r_identifier = StringName();
	if (_read_token().type == TK_IDENTIFIER) {
		// Copied now, because the next read overwrites last_token.
		r_identifier = last_token.text;
		const TokenPosition end = _save_position();
		if (_read_token().type != TK_CURSOR) {
			_restore_position(end);
			return false;
		}
	}
	// Here last_token is either the cursor or a first token that was no name; the latter has been
	// consumed and can still be seen in last_token.
	if (last_token.type != TK_CURSOR) {
		return false;
	}
	completion_kind = p_kind;
	completion_line = token_line;
	completion_block = p_block;
	const TokenPosition end = _save_position();
	if (_read_token().type == TK_IDENTIFIER) {
		// The cursor stands inside the name.
		r_identifier = r_identifier + last_token.text;
	} else {
		_restore_position(end);
	}
	return true;
}
