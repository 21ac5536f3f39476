/*
 * Cuts the text of an expression into tokens, one for each call of `_get_token`, which reads on
 * from the shared `position`. The first character that isn't white space decides: brackets and
 * operators are finished on the spot, while strings, numbers and words go to a method of their
 * own. `_get_string` starts behind the opening quote, but `_get_number` and `_get_word` need
 * `position` back on the first character. A failure makes an error token and records its message.
 */
#include "core/algorithms/expression.h"
#include "core/math/math_funcs.h"
#include "core/text/characters.h"

#include <limits>

static bool is_word_begin(CharType p_char) { return is_ascii_letter(p_char) || p_char == '_'; }

// False when the result doesn't fit; the largest number stands for it then.
template <typename T>
static bool append_digit(T &r_number, int p_digit) {
	// At the largest number another digit overflows again, so the value stays there however many
	// follow. With `int64_t`, 922337203685477580 still takes a 7 but not an 8.
	if (__builtin_mul_overflow(r_number, T(10), &r_number) || __builtin_add_overflow(r_number, T(p_digit), &r_number)) {
		r_number = std::numeric_limits<T>::max();
		return false;
	}
	return true;
}

int Expression::record_error(const String &p_message) {
	// Keeps the first message for as long as `error_set` holds; later ones are dropped.
	if (!error_set) {
		error_text = p_message;
		error_set = true;
	}
	return -1;
}

Error Expression::_fail_token(Token &r_token, const char *p_message) {
	r_token.type = TK_ERROR;
	record_error(p_message);
	return ERR_PARSE_ERROR;
}

// 0 at the end.
CharType Expression::_peek() const { return position < expression.length() ? expression[position] : 0; }

// Stays put at the end and gives 0 each time, so callers can take on without checking the length.
CharType Expression::_take() { return position < expression.length() ? expression[position++] : 0; }

bool Expression::_take_if(CharType p_char) {
	if (_peek() != p_char) {
		return false;
	}
	++position;
	return true;
}

Error Expression::_get_token(Token &r_token) {
	const auto take_operator = [&](Variant::Operator p_operator) {
		r_token.type = TK_OPERATOR;
		r_token.index = p_operator;
		return OK;
	};

	CharType c = _take();
	while (c >= 1 && c <= 32) {
		c = _take();
	}
	switch (c) {
		case 0: r_token.type = TK_END; return OK;
		case '(':
		case ')':
		case ',':
		case ':':
		case '[':
		case ']':
		case '{':
		case '}': r_token.type = TokenType(c); return OK;
		case '+': return take_operator(Variant::OP_ADD);
		case '-': return take_operator(Variant::OP_SUBTRACT);
		case '*': return take_operator(Variant::OP_MULTIPLY);
		case '/': return take_operator(Variant::OP_DIVIDE);
		case '%': return take_operator(Variant::OP_MODULE);
		case '^': return take_operator(Variant::OP_BIT_XOR);
		case '~': return take_operator(Variant::OP_BIT_NEGATE);
		case '=': return _take() == '=' ? take_operator(Variant::OP_EQUAL) : _fail_token(r_token, "Expected '='");
		case '!': return take_operator(_take_if('=') ? Variant::OP_NOT_EQUAL : Variant::OP_NOT);
		// The longer forms are tried first, and `_take_if` consumes the second character only if
		// it matches.
		case '<': return take_operator(_take_if('=') ? Variant::OP_LESS_EQUAL : _take_if('<') ? Variant::OP_SHIFT_LEFT : Variant::OP_LESS);
		case '>':
			return take_operator(_take_if('=') ? Variant::OP_GREATER_EQUAL : _take_if('>') ? Variant::OP_SHIFT_RIGHT : Variant::OP_GREATER);
		case '&': return take_operator(_take_if('&') ? Variant::OP_AND : Variant::OP_BIT_AND);
		case '|': return take_operator(_take_if('|') ? Variant::OP_OR : Variant::OP_BIT_OR);
		case '$':
			if (!dialect->has_short_forms) {
				break;
			}
			if (!is_digit(_peek())) {
				return _fail_token(r_token, "Expected number after '$'");
			}
			r_token.type = TK_INPUT;
			// `append_digit` builds on what is there, so an index left in the token has to go
			// first. "$12" takes it through 0, 1 and 12.
			r_token.index = 0;
			while (is_digit(_peek())) {
				append_digit(r_token.index, _take() - '0');
			}
			return OK;
		case '"': return _get_string(c, r_token);
		case '\'':
			if (!dialect->has_short_forms) {
				break;
			}
			return _get_string(c, r_token);
		case '.':
			// With short forms ".5" is a number, so a period before a digit goes on to
			// `_get_number` below.
			if (!dialect->has_short_forms || !is_digit(_peek())) {
				r_token.type = TK_PERIOD;
				return OK;
			}
			break;
	}
	// The character was consumed and can't be the end, where `position` would not have moved, so
	// one step back lands exactly on it.
	--position;
	if (is_digit(c) || c == '.') {
		_get_number(r_token);
		return OK;
	}
	if (is_word_begin(c)) {
		_get_word(r_token);
		return OK;
	}
	++position;
	return _fail_token(r_token, "Unexpected character.");
}

Error Expression::_get_string(CharType p_quote, Token &r_token) {
	String text;
	while (true) {
		CharType c = _take();
		// An escaped quote never gets here: the branch below consumes it together with its
		// backslash.
		if (c == p_quote) {
			r_token.type = TK_CONSTANT;
			r_token.value = text;
			return OK;
		}
		if (c == '\\') {
			c = _take();
			// An escaped quote or backslash has no case and stands for itself. The end of the text
			// gives 0, which the check behind the switch reports.
			switch (c) {
				case 'b': c = '\b'; break;
				case 'f': c = '\f'; break;
				case 'n': c = '\n'; break;
				case 'r': c = '\r'; break;
				case 't': c = '\t'; break;
				case 'u':
					c = 0;
					for (int i = 0; i < 4; ++i) {
						const CharType digit = _take();
						// The bit 0x20 turns 'A' to 'F' into small letters. With the digits 0041
						// `c` goes through 0, 0, 4 and 65, the letter A.
						const CharType letter = digit | 0x20;
						if (digit == 0) {
							return _fail_token(r_token, "Unterminated String");
						}
						if (!is_digit(digit) && !(letter >= 'a' && letter <= 'f')) {
							return _fail_token(r_token, "Malformed hex constant in string");
						}
						c = c << 4 | (is_digit(digit) ? digit - '0' : letter - 'a' + 10);
					}
					// Appended here because the check below would take a character written as 0000
					// for the end of the text.
					text += c;
					continue;
			}
		}
		if (c == 0) {
			return _fail_token(r_token, "Unterminated String");
		}
		text += c;
	}
}

// Digits alone make an integer if it fits, also with an exponent that isn't negative.
void Expression::_get_number(Token &r_token) {
	const int begin = position;
	bool is_real = false;
	int64_t integer = 0;
	while (is_digit(_peek())) {
		// Beyond `int64_t` the number becomes a real, which is read from the text at the end;
		// `integer` no longer counts then.
		is_real |= !append_digit(integer, _take() - '0');
	}
	if (_take_if('.')) {
		is_real = true;
		while (is_digit(_peek())) {
			_take();
		}
	}
	if (_take_if('e')) {
		// A negative exponent makes a real even of a whole result: "100e-2" is 1.0, while "12e2"
		// is the integer 1200.
		is_real |= _peek() == '-';
		if (_peek() == '-' || _peek() == '+') {
			_take();
		}
		int exponent = 0;
		while (is_digit(_peek())) {
			append_digit(exponent, _take() - '0');
		}
		// One factor of ten for each step. Zero is left out and an overflow ends the loop, so even
		// a huge exponent takes at most 19 rounds.
		for (; exponent > 0 && integer != 0 && !is_real; --exponent) {
			is_real = !append_digit(integer, 0);
		}
	}
	r_token.type = TK_CONSTANT;
	r_token.value = is_real ? Variant(expression.substr(begin, position - begin).to_double()) : Variant(integer);
}

void Expression::_get_word(Token &r_token) {
	const int begin = position;
	while (is_word_begin(_peek()) || is_digit(_peek())) {
		_take();
	}
	const String word = expression.substr(begin, position - begin);

	static constexpr struct {
		const char *word;
		Variant::Operator op;
	} OPERATORS[] = { { "in", Variant::OP_IN }, { "not", Variant::OP_NOT }, { "or", Variant::OP_OR }, { "and", Variant::OP_AND } };
	// The order of these lookups decides what a word is: an identifier is only what no operator,
	// constant, type or function has claimed.
	for (const auto &entry : OPERATORS) {
		if (word == entry.word) {
			r_token.type = TK_OPERATOR;
			r_token.index = entry.op;
			return;
		}
	}

	const struct {
		const char *word;
		Variant value;
	} constants[] = { { "null", Variant() }, { "true", true }, { "false", false }, { "PI", Math_PI }, { "TAU", Math_TAU },
		{ "INF", std::numeric_limits<double>::infinity() }, { "NAN", std::numeric_limits<double>::quiet_NaN() } };
	for (const auto &entry : constants) {
		if (word == entry.word) {
			r_token.type = TK_CONSTANT;
			r_token.value = entry.value;
			return;
		}
	}

	if (word == "self") {
		r_token.type = TK_SELF;
		return;
	}
	for (int i = 0; i < Variant::VARIANT_MAX; ++i) {
		if (word == Variant::get_type_name(Variant::Type(i))) {
			r_token.type = TK_BASIC_TYPE;
			r_token.index = i;
			return;
		}
	}
	// `func_count` is the answer for a name that no function has.
	r_token.index = dialect->find_func(word);
	if (r_token.index != dialect->func_count) {
		r_token.type = TK_BUILTIN_FUNC;
		return;
	}
	r_token.type = TK_IDENTIFIER;
	r_token.value = word;
}
