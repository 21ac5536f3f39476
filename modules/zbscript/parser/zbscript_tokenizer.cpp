/*
 * Cuts script source into tokens, one at a time, and keeps the latest ones in a ring, so that the
 * parser can look a few tokens ahead and back. `advance` scans one more token at the far end of
 * the ring, and the queries address tokens by their offset from the current one. Each scanner
 * writes its token through _make_token and moves the position in the code. Indentation travels
 * inside the line break tokens; the tokenizer itself opens and closes no blocks. After an error
 * the same error token comes again for every further step, and after the end of the code TK_EOF
 * does.
 */
#include "modules/zbscript/parser/zbscript_tokenizer.h"

#include "core/containers/local_vector.h"
#include "core/math/vector2.h"
#include "core/text/characters.h"

#include <algorithm>

using Tokenizer = ZBScriptTokenizer;

// Indexed by token, so the order must be that of the `Token` enum.
static constexpr const char *TOKEN_NAMES[Tokenizer::TK_MAX] = {
	"Empty",
	"Identifier",
	"Constant",
	"Self",
	"Built-In Type",
	"Built-In Func",
	"In",
	"'=='",
	"'!='",
	"'<'",
	"'<='",
	"'>'",
	"'>='",
	"'and'",
	"'or'",
	"'not'",
	"'+'",
	"'-'",
	"'*'",
	"'/'",
	"'%'",
	"'<<'",
	"'>>'",
	"'='",
	"'+='",
	"'-='",
	"'*='",
	"'/='",
	"'%='",
	"'<<='",
	"'>>='",
	"'&='",
	"'|='",
	"'^='",
	"'&'",
	"'|'",
	"'^'",
	"'~'",
	"if",
	"elif",
	"else",
	"for",
	"while",
	"break",
	"continue",
	"pass",
	"return",
	"match",
	"func",
	"class",
	"class_name",
	"extends",
	"is",
	"onready",
	"tool",
	"static",
	"export",
	"setget",
	"const",
	"var",
	"as",
	"void",
	"enum",
	"preload",
	"assert",
	"yield",
	"signal",
	"breakpoint",
	"rpc",
	"sync",
	"master",
	"slave",
	"puppet",
	"remotesync",
	"mastersync",
	"puppetsync",
	"'['",
	"']'",
	"'{'",
	"'}'",
	"'('",
	"')'",
	"','",
	"';'",
	"'.'",
	"'?'",
	"':'",
	"'$'",
	"'->'",
	"'\\n'",
	"PI",
	"TAU",
	"_",
	"INF",
	"NAN",
	"Error",
	"EOF",
	"Cursor",
};
// The array has TK_MAX places whatever the list holds. If a name is missing, the last place is
// null and this fails; two names in the wrong order go unnoticed.
static_assert(TOKEN_NAMES[Tokenizer::TK_MAX - 1]);

struct Keyword {
	const char *text;
	Tokenizer::Token token;
};

// Read in both directions: KnownWords looks up the token for a text, and get_token_literal the
// text for a token. The order is free, since KnownWords sorts its own copy.
static constexpr Keyword KEYWORDS[] = {
	{ "in", Tokenizer::TK_OP_IN },
	{ "not", Tokenizer::TK_OP_NOT },
	{ "or", Tokenizer::TK_OP_OR },
	{ "and", Tokenizer::TK_OP_AND },
	{ "func", Tokenizer::TK_PR_FUNCTION },
	{ "class", Tokenizer::TK_PR_CLASS },
	{ "class_name", Tokenizer::TK_PR_CLASS_NAME },
	{ "extends", Tokenizer::TK_PR_EXTENDS },
	{ "is", Tokenizer::TK_PR_IS },
	{ "onready", Tokenizer::TK_PR_ONREADY },
	{ "tool", Tokenizer::TK_PR_TOOL },
	{ "static", Tokenizer::TK_PR_STATIC },
	{ "export", Tokenizer::TK_PR_EXPORT },
	{ "setget", Tokenizer::TK_PR_SETGET },
	{ "var", Tokenizer::TK_PR_VAR },
	{ "as", Tokenizer::TK_PR_AS },
	{ "void", Tokenizer::TK_PR_VOID },
	{ "preload", Tokenizer::TK_PR_PRELOAD },
	{ "assert", Tokenizer::TK_PR_ASSERT },
	{ "yield", Tokenizer::TK_PR_YIELD },
	{ "signal", Tokenizer::TK_PR_SIGNAL },
	{ "breakpoint", Tokenizer::TK_PR_BREAKPOINT },
	{ "remote", Tokenizer::TK_PR_REMOTE },
	{ "master", Tokenizer::TK_PR_MASTER },
	{ "slave", Tokenizer::TK_PR_SLAVE },
	{ "puppet", Tokenizer::TK_PR_PUPPET },
	{ "sync", Tokenizer::TK_PR_SYNC },
	{ "remotesync", Tokenizer::TK_PR_REMOTESYNC },
	{ "mastersync", Tokenizer::TK_PR_MASTERSYNC },
	{ "puppetsync", Tokenizer::TK_PR_PUPPETSYNC },
	{ "const", Tokenizer::TK_PR_CONST },
	{ "enum", Tokenizer::TK_PR_ENUM },
	{ "if", Tokenizer::TK_CF_IF },
	{ "elif", Tokenizer::TK_CF_ELIF },
	{ "else", Tokenizer::TK_CF_ELSE },
	{ "for", Tokenizer::TK_CF_FOR },
	{ "while", Tokenizer::TK_CF_WHILE },
	{ "break", Tokenizer::TK_CF_BREAK },
	{ "continue", Tokenizer::TK_CF_CONTINUE },
	{ "return", Tokenizer::TK_CF_RETURN },
	{ "match", Tokenizer::TK_CF_MATCH },
	{ "pass", Tokenizer::TK_CF_PASS },
	{ "self", Tokenizer::TK_SELF },
	{ "PI", Tokenizer::TK_CONST_PI },
	{ "TAU", Tokenizer::TK_CONST_TAU },
	{ "_", Tokenizer::TK_WILDCARD },
	{ "INF", Tokenizer::TK_CONST_INF },
	{ "NAN", Tokenizer::TK_CONST_NAN },
};

struct BuiltInType {
	const char *text;
	Variant::Type type;
};

static constexpr BuiltInType BUILT_IN_TYPES[] = {
	{ "bool", Variant::BOOL },
	{ "int", Variant::INT },
	{ "float", Variant::REAL },
	{ "String", Variant::STRING },
	{ "Vector2", Variant::VECTOR2 },
	{ "Rect2", Variant::RECT2 },
	{ "Transform2D", Variant::TRANSFORM2D },
	{ "Vector3", Variant::VECTOR3 },
	{ "AABB", Variant::AABB },
	{ "Plane", Variant::PLANE },
	{ "Quat", Variant::QUAT },
	{ "Basis", Variant::BASIS },
	{ "Transform", Variant::TRANSFORM },
	{ "Color", Variant::COLOR },
	{ "RID", Variant::_RID },
	{ "Object", Variant::OBJECT },
	{ "NodePath", Variant::NODE_PATH },
	{ "Dictionary", Variant::DICTIONARY },
	{ "Array", Variant::ARRAY },
	{ "PoolByteArray", Variant::POOL_BYTE_ARRAY },
	{ "PoolIntArray", Variant::POOL_INT_ARRAY },
	{ "PoolRealArray", Variant::POOL_REAL_ARRAY },
	{ "PoolStringArray", Variant::POOL_STRING_ARRAY },
	{ "PoolVector2Array", Variant::POOL_VECTOR2_ARRAY },
	{ "PoolVector3Array", Variant::POOL_VECTOR3_ARRAY },
	{ "PoolColorArray", Variant::POOL_COLOR_ARRAY },
};

namespace {
// A word that is no plain name. `datum` is the type or the function that the token carries, or a bool constant's value.
struct KnownWord {
	const char *text;
	Tokenizer::Token token;
	int datum;
};

// All known words, sorted by text: a script looks up each of its words once.
class KnownWords {
	// The size must match what the constructor writes: "null", "true" and "false" plus the three
	// tables. A place left over would have a null text, which the sort hands to strcmp.
	KnownWord words[3 + std::size(BUILT_IN_TYPES) + ZBScriptFunctions::FUNC_MAX + std::size(KEYWORDS)];

	// Orders `p_text`, which ends in a 0, against a piece of the source, which has just a length.
	// "in" against "int" differs at the third character, 0 against 't', and gives -1; "int"
	// against "in" runs through both characters and gives 1 for the 't' left over.
	static int _compare(const char *p_text, const CharType *p_word, int p_length) {
		for (int i = 0; i < p_length; ++i) {
			// The end of `p_text` is a 0, which differs from every character of a word.
			if (p_text[i] != p_word[i]) {
				return p_text[i] < p_word[i] ? -1 : 1;
			}
		}
		return p_text[p_length] ? 1 : 0;
	}

public:
	// Keeps null apart from the 0 and 1 of the bool constants.
	static constexpr int NULL_CONSTANT = -1;

	KnownWords() {
		KnownWord *word = words;
		*word++ = { "null", Tokenizer::TK_CONSTANT, NULL_CONSTANT };
		*word++ = { "true", Tokenizer::TK_CONSTANT, true };
		*word++ = { "false", Tokenizer::TK_CONSTANT, false };
		for (const BuiltInType &type : BUILT_IN_TYPES) {
			*word++ = { type.text, Tokenizer::TK_BUILT_IN_TYPE, type.type };
		}
		for (int i = 0; i < ZBScriptFunctions::FUNC_MAX; ++i) {
			*word++ = { ZBScriptFunctions::get_func_name(ZBScriptFunctions::Function(i)), Tokenizer::TK_BUILT_IN_FUNC, i };
		}
		for (const Keyword &keyword : KEYWORDS) {
			*word++ = { keyword.text, keyword.token, 0 };
		}
		// The order by strcmp must agree with _compare, or the binary search in `find` would miss
		// words.
		std::sort(std::begin(words), std::end(words),
				[](const KnownWord &p_a, const KnownWord &p_b) { return strcmp(p_a.text, p_b.text) < 0; });
	}

	// Binary search over the places from `low` up to but not including `high`. A null result means
	// that the word is a plain identifier.
	const KnownWord *find(const CharType *p_word, int p_length) const {
		int low = 0, high = std::size(words);
		while (low < high) {
			const int middle = (low + high) / 2;
			const int order = _compare(words[middle].text, p_word, p_length);
			if (order == 0) {
				return &words[middle];
			}
			if (order < 0) {
				low = middle + 1;
			} else {
				high = middle;
			}
		}
		return nullptr;
	}
};
}

const char *ZBScriptTokenizer::get_token_name(Token p_token) {
	FAIL_INDEX_V(p_token, TK_MAX, "<error>");
	return TOKEN_NAMES[p_token];
}

// The way back from a token to its text, for places where a keyword may serve as a name. Among the
// constants just null, true and false have a text here; numbers and strings end in the failure
// below.
StringName ZBScriptTokenizer::get_token_literal(int p_offset) const {
	const Token token = get_token(p_offset);
	switch (token) {
		case TK_IDENTIFIER: return get_token_identifier(p_offset);
		case TK_BUILT_IN_FUNC: return ZBScriptFunctions::get_func_name(get_token_built_in_func(p_offset));
		case TK_CONSTANT: {
			const Variant &constant = get_token_constant(p_offset);
			if (constant.get_type() == Variant::NIL) {
				return "null";
			}
			if (constant.get_type() == Variant::BOOL) {
				return bool(constant) ? "true" : "false";
			}
			break;
		}
		case TK_BUILT_IN_TYPE:
			for (const BuiltInType &type : BUILT_IN_TYPES) {
				if (type.type == get_token_type(p_offset)) {
					return type.text;
				}
			}
			break;
		// These can also be written `&&` and `||`, so the token doesn't tell what stood in the
		// source.
		case TK_OP_AND:
		case TK_OP_OR: break;
		default:
			for (const Keyword &keyword : KEYWORDS) {
				if (keyword.token == token) {
					return keyword.text;
				}
			}
	}
	FAIL_NOW_V("", "Failed to get token literal.");
}

// Tells whether a token may be used as a name. The first group may name a variable too, as in `var
// tool`; the words of the second group, such as `if`, are accepted only when `p_variable_safe` is
// false.
bool ZBScriptTokenizer::is_token_literal(int p_offset, bool p_variable_safe) const {
	switch (get_token(p_offset)) {
		case TK_IDENTIFIER:
		case TK_PR_ONREADY:
		case TK_PR_TOOL:
		case TK_PR_STATIC:
		case TK_PR_EXPORT:
		case TK_PR_SETGET:
		case TK_PR_SIGNAL:
		case TK_PR_REMOTE:
		case TK_PR_SYNC:
		case TK_PR_MASTER:
		case TK_PR_PUPPET:
		case TK_PR_REMOTESYNC:
		case TK_PR_MASTERSYNC:
		case TK_PR_PUPPETSYNC: return true;
		case TK_CONSTANT: {
			const Variant::Type type = get_token_constant(p_offset).get_type();
			return type == Variant::NIL || type == Variant::BOOL;
		}
		case TK_SELF:
		case TK_BUILT_IN_TYPE:
		case TK_BUILT_IN_FUNC:
		case TK_OP_IN:
		case TK_CF_IF:
		case TK_CF_ELIF:
		case TK_CF_ELSE:
		case TK_CF_FOR:
		case TK_CF_WHILE:
		case TK_CF_BREAK:
		case TK_CF_CONTINUE:
		case TK_CF_PASS:
		case TK_CF_RETURN:
		case TK_CF_MATCH:
		case TK_PR_FUNCTION:
		case TK_PR_CLASS:
		case TK_PR_EXTENDS:
		case TK_PR_CONST:
		case TK_PR_VAR:
		case TK_PR_ENUM:
		case TK_PR_PRELOAD:
		case TK_PR_ASSERT:
		case TK_PR_YIELD:
		case TK_CONST_PI:
		case TK_CONST_TAU:
		case TK_WILDCARD:
		case TK_CONST_INF:
		case TK_CONST_NAN:
		case TK_ERROR: return !p_variable_safe;
		default: return false;
	}
}

// What stands where code completion was asked for.
static constexpr CharType CURSOR_CHARACTER = 0xffff;

// The cursor character lies outside these ranges, so a word ends in front of it. Digits are
// included, but _scan tests for a number first and no word begins with one.
static bool is_word_char(CharType p_char) {
	return is_ascii_letter(p_char) || is_digit(p_char) || p_char == '_' || (p_char >= 0x2e80 && p_char <= 0xfad9);
}

void ZBScriptTokenizerText::set_code(const String &p_code) {
	code = p_code;
	len = code.length();
	// Points into `code`, which must not change while it is being scanned.
	_code = len ? code.ptr() : nullptr;
	code_pos = 0;
	line = 1;
	column = 1;
	tk_rb_pos = 0;
	error_flag = false;
	ignore_warnings = false;
	last_error = "";
	// Fills the ring with the current token and MAX_LOOKAHEAD more. FIND_TOKEN then places offset
	// 0 at 2 * MAX_LOOKAHEAD + 1, which wraps to the first token written if the ring has exactly
	// that many places.
	for (int i = 0; i <= MAX_LOOKAHEAD; ++i) {
		_advance();
	}
}

// Overwrites the oldest token and returns the new one for the caller to fill in. Fields that the
// caller doesn't set keep what an earlier token left, which is why the queries check the type
// first. The position is that of the moment: a word's token is made before its characters are
// consumed, a line break's after the line was counted.
ZBScriptTokenizerText::TokenData &ZBScriptTokenizerText::_make_token(Token p_type) {
	TokenData &token = tk_rb[tk_rb_pos];
	token.type = p_type;
	token.line = line;
	token.col = column;
	tk_rb_pos = (tk_rb_pos + 1) % TK_RB_SIZE;
	return token;
}

void ZBScriptTokenizerText::_make_error(const String &p_error) {
	error_flag = true;
	last_error = p_error;
	_make_token(TK_ERROR).constant = p_error;
}

// For characters within a line: `line` isn't touched, so callers that pass a line break count it
// themselves.
void ZBScriptTokenizerText::_consume(int p_count) {
	code_pos += p_count;
	column += p_count;
}

// Gives 0 behind the end, so scanners may look ahead without a length check, and their loops have
// to stop at 0.
CharType ZBScriptTokenizerText::_peek(int p_offset) const { return code_pos + p_offset < len ? _code[code_pos + p_offset] : CharType(0); }

// One token, or none when only blanks or a continued line were passed.
bool ZBScriptTokenizerText::_scan() {
	const CharType c = _code[code_pos];
	switch (c) {
		case CURSOR_CHARACTER: return _scan_symbol(TK_CURSOR, 1);
		case 0: return _scan_symbol(TK_EOF, 1);
		case ' ':
		case '\t':
		case '\r': _consume(1); return false;
		case '\n': _scan_newline(); return true;
		case '#': _scan_comment(); return true;
		case '\\': return _scan_continuation();
		case '"':
		case '\'':
		case '@': _scan_string(); return true;
		default: break;
	}
	// Numbers come before words, because is_word_char accepts digits as well. `.5` is a number,
	// while a "." without a digit behind it is left to the operators.
	if (is_digit(c) || (c == '.' && is_digit(_peek(1)))) {
		_scan_number();
	} else if (is_word_char(c)) {
		_scan_word();
	} else if (!_scan_operator(c)) {
		_make_error("Unknown character");
	}
	return true;
}

// Adds exactly one token in each call, also after an error or behind the end of the code. The ring
// therefore stays filled and the lookahead stays valid.
void ZBScriptTokenizerText::_advance() {
	if (error_flag) {
		_make_error(last_error);
		return;
	}
	while (code_pos < len) {
		if (_scan()) {
			return;
		}
	}
	_make_token(TK_EOF);
}

// Returns true so that callers can pass the answer on as "a token was made".
bool ZBScriptTokenizerText::_scan_symbol(Token p_type, int p_length) {
	_make_token(p_type);
	_consume(p_length);
	return true;
}

// Takes the longest operator that fits. For `<<=` the next character repeats the first and the
// third is "=", so it is one token of length 3; `<<` has length 2, and `<=` goes through
// `assigning`. False means that no operator begins with this character.
bool ZBScriptTokenizerText::_scan_operator(CharType p_char) {
	const CharType next = _peek(1);
	// Most operators have a form that assigns.
	const auto assigning = [&](Token p_plain, Token p_assigning) {
		return next == '=' ? _scan_symbol(p_assigning, 2) : _scan_symbol(p_plain, 1);
	};
	const auto doubled = [&](Token p_plain, Token p_assigning, Token p_doubled) {
		return next == p_char ? _scan_symbol(p_doubled, 2) : assigning(p_plain, p_assigning);
	};
	const auto shifting = [&](Token p_plain, Token p_equal, Token p_shift, Token p_shift_assign) {
		if (next != p_char) {
			return assigning(p_plain, p_equal);
		}
		return _peek(2) == '=' ? _scan_symbol(p_shift_assign, 3) : _scan_symbol(p_shift, 2);
	};

	switch (p_char) {
		case '!': return assigning(TK_OP_NOT, TK_OP_NOT_EQUAL);
		case '=': return assigning(TK_OP_ASSIGN, TK_OP_EQUAL);
		case '<': return shifting(TK_OP_LESS, TK_OP_LESS_EQUAL, TK_OP_SHIFT_LEFT, TK_OP_ASSIGN_SHIFT_LEFT);
		case '>': return shifting(TK_OP_GREATER, TK_OP_GREATER_EQUAL, TK_OP_SHIFT_RIGHT, TK_OP_ASSIGN_SHIFT_RIGHT);
		case '&': return doubled(TK_OP_BIT_AND, TK_OP_ASSIGN_BIT_AND, TK_OP_AND);
		case '|': return doubled(TK_OP_BIT_OR, TK_OP_ASSIGN_BIT_OR, TK_OP_OR);
		case '-': return next == '>' ? _scan_symbol(TK_FORWARD_ARROW, 2) : assigning(TK_OP_SUB, TK_OP_ASSIGN_SUB);
		case '+': return assigning(TK_OP_ADD, TK_OP_ASSIGN_ADD);
		case '*': return assigning(TK_OP_MUL, TK_OP_ASSIGN_MUL);
		case '/': return assigning(TK_OP_DIV, TK_OP_ASSIGN_DIV);
		case '%': return assigning(TK_OP_MOD, TK_OP_ASSIGN_MOD);
		case '^': return assigning(TK_OP_BIT_XOR, TK_OP_ASSIGN_BIT_XOR);
		case '~': return _scan_symbol(TK_OP_BIT_INVERT, 1);
		case '{': return _scan_symbol(TK_CURLY_BRACKET_OPEN, 1);
		case '}': return _scan_symbol(TK_CURLY_BRACKET_CLOSE, 1);
		case '[': return _scan_symbol(TK_BRACKET_OPEN, 1);
		case ']': return _scan_symbol(TK_BRACKET_CLOSE, 1);
		case '(': return _scan_symbol(TK_PARENTHESIS_OPEN, 1);
		case ')': return _scan_symbol(TK_PARENTHESIS_CLOSE, 1);
		case ',': return _scan_symbol(TK_COMMA, 1);
		case ';': return _scan_symbol(TK_SEMICOLON, 1);
		case '.': return _scan_symbol(TK_PERIOD, 1);
		case '?': return _scan_symbol(TK_QUESTION_MARK, 1);
		// `:=` is no token of its own: the parser looks for a ":" with a "=" behind it.
		case ':': return _scan_symbol(TK_COLON, 1);
		case '$': return _scan_symbol(TK_DOLLAR, 1);
		default: return false;
	}
}

void ZBScriptTokenizerText::_scan_newline() {
	// Counted before the token is made, so a line break has the number of the line that it begins.
	++line;
	++code_pos;
	column = 1;

	// `blanks` counts spaces and tabs together. They are looked at but not consumed; _scan skips
	// them afterwards as ordinary blanks.
	int blanks = 0, tabs = 0;
	for (CharType c = _peek(0); c == ' ' || c == '\t'; c = _peek(++blanks)) {
		if (c == '\t') {
			// A tab may only follow tabs. Two tabs and two spaces give 4 and 2; for a space and
			// then a tab, `blanks` is 1 while `tabs` is 0, which is the error.
			if (blanks != tabs) {
				_make_error("Spaces used before tabs on a line");
				return;
			}
			++tabs;
		}
	}

	// Stores the text of the line that just ended, under its own number, without its tabs.
	// `code_pos` is already behind the line break, so the piece includes that character and it has
	// to be removed.
	line_start = MAX(line_start, 0);
	String text = code.substr(line_start, code_pos - line_start);
	line_texts[line - 1] = text.replace("\n", "").replace("\t", "");
	line_start = code_pos;

	// x is the count of blanks and y that of tabs, as the two queries for indentation read them.
	_make_token(TK_NEWLINE).constant = Vector2(blanks, tabs);
}

// A comment and the line break behind it make a single TK_NEWLINE. To the parser a line with
// nothing but a comment is therefore an empty line, and its indentation doesn't matter.
void ZBScriptTokenizerText::_scan_comment() {
	const int start = code_pos;
	while (_peek(0) != '\n') {
		// A comment on the last line has no line break to give, so the end of the code takes its
		// place.
		if (_peek(0) == 0) {
			_make_token(TK_EOF);
			return;
		}
		++code_pos;
	}

	const String content = code.substr(start + 1, code_pos - start - 1).trim_prefix(" ");
	// For "warning-ignore: Some_Name" this is "some_name": the part behind the colon, without
	// blanks around it and in lower case.
	const auto warning_name = [&] { return content.get_slice(":", 1).strip_edges().to_lower(); };
	if (content.begins_with("warning-ignore:")) {
		// `line` is still the comment's own line here; _scan_newline, which counts on, has to come
		// after this.
		warning_skips.push_back({ line, warning_name() });
	} else if (content.begins_with("warning-ignore-all:")) {
		warning_global_skips.insert(warning_name());
	} else if (content.strip_edges() == "warnings-disable") {
		ignore_warnings = true;
	}
	_scan_newline();
}

// A backslash joins the next line to this one.
bool ZBScriptTokenizerText::_scan_continuation() {
	// A carriage return between the backslash and the line break is passed as well. No token is
	// made, so the parser sees one line, and the blanks that begin the next one don't count as
	// indentation.
	_consume(_peek(1) == '\r' ? 2 : 1);
	if (_peek(0) != '\n') {
		_make_error("Expected newline after '\\'.");
		// True although nothing was joined, because the error is a token.
		return true;
	}
	_consume(1);
	++line;
	return false;
}

// The character that an escape sequence stands for; `r_length` counts what follows the backslash.
bool ZBScriptTokenizerText::_scan_escape(int p_offset, CharType &r_char, int &r_length) {
	// `p_offset` is the place behind the backslash. When this returns false, the error token has
	// been made already and the caller must just stop.
	const CharType c = _peek(p_offset);
	r_length = 1;
	switch (c) {
		case 0: _make_error("Unterminated String"); return false;
		case 'a': r_char = '\a'; return true;
		case 'b': r_char = '\b'; return true;
		case 't': r_char = '\t'; return true;
		case 'n': r_char = '\n'; return true;
		case 'v': r_char = '\v'; return true;
		case 'f': r_char = '\f'; return true;
		case 'r': r_char = '\r'; return true;
		case '\'':
		case '"':
		case '\\':
		case '/': r_char = c; return true;
		case 'u': break;
		default: _make_error("Invalid escape sequence"); return false;
	}

	constexpr int DIGITS = 4;
	r_length += DIGITS;
	r_char = 0;
	for (int i = 1; i <= DIGITS; ++i) {
		const int digit = get_hex_digit(_peek(p_offset + i));
		if (digit < 0) {
			_make_error(_peek(p_offset + i) == 0 ? "Unterminated String" : "Malformed hex constant in string");
			return false;
		}
		r_char = CharType(r_char << 4 | digit);
	}
	return true;
}

void ZBScriptTokenizerText::_scan_string() {
	// An "@" in front of the quotes makes the text a NodePath.
	const bool is_node_path = _peek(0) == '@';
	if (is_node_path) {
		if (_peek(1) != '"' && _peek(1) != '\'') {
			_make_error("Unexpected '@'");
			return;
		}
		_consume(1);
	}

	const CharType quote = _peek(0);
	// Just double quotes have the tripled form. `""` with something else behind it is an empty
	// string: the loop meets the closing quote at once.
	const bool is_multiline = quote == '"' && _peek(1) == '"' && _peek(2) == '"';
	const int quote_length = is_multiline ? 3 : 1;
	LocalVector<CharType> text;
	// Counts from the opening quote; nothing is consumed until the string has ended.
	int i = quote_length;
	while (true) {
		CharType c = _peek(i);
		if (c == 0) {
			_make_error("Unterminated String");
			return;
		}
		// Inside tripled quotes, one or two quotes in a row are plain text.
		if (c == quote && (!is_multiline || (_peek(i + 1) == quote && _peek(i + 2) == quote))) {
			break;
		}
		// For an open quote, `ab` and the cursor, `i` is 3 and becomes 2. The two calls of
		// `_consume` below then pass 2 and 1 characters, which ends exactly at the cursor, and the
		// cursor becomes the next token.
		if (c == CURSOR_CHARACTER) {
			// The text ends in front of it, with no quotes to pass.
			i -= quote_length;
			break;
		}
		int length = 1;
		// An escaped line break is replaced in this branch and doesn't reach the one below, so it
		// neither counts a line nor ends a string with single quotes around it.
		if (c == '\\') {
			if (!_scan_escape(i + 1, c, length)) {
				return;
			}
			++length;
		} else if (c == '\n') {
			if (!is_multiline) {
				_make_error("Unexpected EOL at String.");
				return;
			}
			// Line breaks in the text make no token, so the indentation of these lines means
			// nothing to the parser.
			++line;
			column = 1;
		}
		text.push_back(c);
		i += length;
	}

	// Stops on the last closing quote, where the token takes its position, and the last `_consume`
	// passes it. For tripled quotes around `a`, `i` is 4: 6 characters and then 1 make up the 7.
	_consume(i + quote_length - 1);
	const String value = String(String::CharRange{ text.ptr(), int(text.size()) });
	_make_token(TK_CONSTANT).constant = is_node_path ? Variant(NodePath(value)) : Variant(value);
	_consume(1);
}

// _scan comes here at a digit, or at a "." with a digit behind it, so `digits` has a character by
// the time that the tests look back at it. Letters and signs are checked as they come; what can't
// continue the number ends it.
void ZBScriptTokenizerText::_scan_number() {
	enum Notation {
		DECIMAL,
		HEXADECIMAL,
		BINARY,
	};
	Notation notation = DECIMAL;
	bool has_period = false, has_exponent = false, has_sign = false;
	LocalVector<CharType> digits;
	int i = 0;
	for (;; ++i) {
		const CharType c = _peek(i);
		const char *error = nullptr;
		// Left out of `digits` but counted in `i`: `1_000` is read as 1000 and consumes 5
		// characters.
		if (c == '_') {
			continue;
		}
		if (c == '.') {
			if (has_period || has_exponent) {
				error = "Invalid numeric constant at '.'";
			} else if (notation != DECIMAL) {
				error = notation == BINARY ? "Invalid binary constant at '.'" : "Invalid hexadecimal constant at '.'";
			}
			// "b" and "e" are digits in a hexadecimal number, so they have their special meaning
			// outside it alone. A prefix must be the second character behind a 0, as in `0x1f`;
			// `12b` is an error.
			has_period = true;
		} else if (c == 'x' || (c == 'b' && notation != HEXADECIMAL)) {
			if (notation != DECIMAL || i != 1 || digits[0] != '0') {
				error = c == 'x' ? "Invalid numeric constant at 'x'" : "Invalid numeric constant at 'b'";
			}
			notation = c == 'x' ? HEXADECIMAL : BINARY;
		} else if (c == 'e' && notation != HEXADECIMAL) {
			if (has_exponent || notation == BINARY) {
				error = "Invalid numeric constant at 'e'";
			}
			// A sign belongs to the number only directly behind the "e". In `1e-5` the last
			// character before it is "e"; in `1e5-2` it is a digit, so the number ends there and
			// the "-" becomes an operator.
			has_exponent = true;
		} else if ((c == '-' || c == '+') && has_exponent && !is_digit(digits[digits.size() - 1])) {
			if (has_sign) {
				error = "Invalid numeric constant at '-'";
			}
			has_sign = true;
		} else if (!is_digit(c) && !(notation == HEXADECIMAL && get_hex_digit(c) >= 0)) {
			break;
		}
		if (error) {
			_make_error(error);
			return;
		}
		digits.push_back(c);
	}

	const String text(String::CharRange{ digits.ptr(), int(digits.size()) });
	const CharType last = digits[digits.size() - 1];
	// Catches numbers that break off, such as `1.`, `1e` and `0x`.
	if (!is_digit(last) && !(notation == HEXADECIMAL && get_hex_digit(last) >= 0)) {
		_make_error("Invalid numeric constant: " + text);
		return;
	}
	_consume(i);
	Variant value;
	if (notation == HEXADECIMAL) {
		value = text.hex_to_int64();
	} else if (notation == BINARY) {
		value = text.bin_to_int64();
	} else if (has_period || has_exponent) {
		value = text.to_double();
	} else {
		value = text.to_int64();
	}
	_make_token(TK_CONSTANT).constant = value;
}

void ZBScriptTokenizerText::_scan_word() {
	// Built and sorted at the first word, then kept for all later scans.
	static const KnownWords known_words;

	int length = 1;
	// The whole run of characters is taken before the lookup, so `index` isn't split at the
	// keyword `in`.
	while (is_word_char(_peek(length))) {
		++length;
	}
	const CharType *text = _code + code_pos;
	const KnownWord *word = known_words.find(text, length);
	TokenData &token = _make_token(word ? word->token : TK_IDENTIFIER);
	if (!word) {
		token.identifier = String(String::CharRange{ text, length });
	} else if (word->token == TK_CONSTANT) {
		token.constant = word->datum == KnownWords::NULL_CONSTANT ? Variant() : Variant(bool(word->datum));
	} else if (word->token == TK_BUILT_IN_TYPE) {
		token.vtype = Variant::Type(word->datum);
	} else if (word->token == TK_BUILT_IN_FUNC) {
		token.func = ZBScriptFunctions::Function(word->datum);
	}
	_consume(length);
}

// For the queries about a token: returns `m_fallback` when the offset is out of reach, else sets `ofs` to the token's place in the ring.
#define FIND_TOKEN(m_fallback)                                                                                                             \
	FAIL_IF_V(p_offset <= -MAX_LOOKAHEAD, m_fallback);                                                                                     \
	FAIL_IF_V(p_offset >= MAX_LOOKAHEAD, m_fallback);                                                                                      \
	const int ofs = (tk_rb_pos + p_offset + MAX_LOOKAHEAD) % TK_RB_SIZE

// Returns a reference into the ring, which stays good until its place is overwritten by a later
// token. The fallback is a place in the ring too, so that the reference has something to refer to.
const Variant &ZBScriptTokenizerText::get_token_constant(int p_offset) const {
	FIND_TOKEN(tk_rb[0].constant);
	FAIL_IF_V(tk_rb[ofs].type != TK_CONSTANT, tk_rb[0].constant);
	return tk_rb[ofs].constant;
}

ZBScriptTokenizer::Token ZBScriptTokenizerText::get_token(int p_offset) const {
	FIND_TOKEN(TK_ERROR);
	return tk_rb[ofs].type;
}

StringName ZBScriptTokenizerText::get_token_identifier(int p_offset) const {
	FIND_TOKEN(StringName());
	FAIL_IF_V(tk_rb[ofs].type != TK_IDENTIFIER, StringName());
	return tk_rb[ofs].identifier;
}

ZBScriptFunctions::Function ZBScriptTokenizerText::get_token_built_in_func(int p_offset) const {
	FIND_TOKEN(ZBScriptFunctions::FUNC_MAX);
	FAIL_IF_V(tk_rb[ofs].type != TK_BUILT_IN_FUNC, ZBScriptFunctions::FUNC_MAX);
	return tk_rb[ofs].func;
}

Variant::Type ZBScriptTokenizerText::get_token_type(int p_offset) const {
	FIND_TOKEN(Variant::NIL);
	FAIL_IF_V(tk_rb[ofs].type != TK_BUILT_IN_TYPE, Variant::NIL);
	return tk_rb[ofs].vtype;
}

// Negative offsets reach tokens that were passed but are still in the ring; the parser uses -1 for
// errors at the end of a header.
int ZBScriptTokenizerText::get_token_line(int p_offset) const {
	FIND_TOKEN(-1);
	return tk_rb[ofs].line;
}

int ZBScriptTokenizerText::get_token_column(int p_offset) const {
	FIND_TOKEN(-1);
	return tk_rb[ofs].col;
}

// Counts tabs as one blank each, like the token.
int ZBScriptTokenizerText::get_token_line_indent(int p_offset) const {
	FIND_TOKEN(0);
	FAIL_IF_V(tk_rb[ofs].type != TK_NEWLINE, 0);
	return int(Vector2(tk_rb[ofs].constant).x);
}

int ZBScriptTokenizerText::get_token_line_tab_indent(int p_offset) const {
	FIND_TOKEN(0);
	FAIL_IF_V(tk_rb[ofs].type != TK_NEWLINE, 0);
	return int(Vector2(tk_rb[ofs].constant).y);
}

// The message is kept in `constant`, but get_token_constant refuses it because of the token's
// type.
String ZBScriptTokenizerText::get_token_error(int p_offset) const {
	FIND_TOKEN(String());
	FAIL_IF_V(tk_rb[ofs].type != TK_ERROR, String());
	return tk_rb[ofs].constant;
}

// Every step shifts the offsets by one: what was at 1 is now at 0, and a newly scanned token is at
// the far end.
void ZBScriptTokenizerText::advance(int p_amount) {
	FAIL_IF(p_amount <= 0);
	for (int i = 0; i < p_amount; ++i) {
		_advance();
	}
}
