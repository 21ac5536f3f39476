// The lexer, a stream of tokens that the parser reads: scanned from source text, or replayed from a stored buffer, the compiled form of a
// script. A tokenizer belongs to one parse on one thread.
#pragma once

#include "core/containers/map.h"
#include "core/containers/pair.h"
#include "core/containers/set.h"
#include "core/containers/vmap.h"
#include "core/variant/variant.h"
#include "modules/zbscript/runtime/zbscript_functions.h"

class ZBScriptTokenizer {
public:
	// The numbers are stored in compiled scripts.
	enum Token : int {
		TK_EMPTY,
		TK_IDENTIFIER,
		TK_CONSTANT,
		TK_SELF,
		TK_BUILT_IN_TYPE,
		TK_BUILT_IN_FUNC,
		TK_OP_IN,
		TK_OP_EQUAL,
		TK_OP_NOT_EQUAL,
		TK_OP_LESS,
		TK_OP_LESS_EQUAL,
		TK_OP_GREATER,
		TK_OP_GREATER_EQUAL,
		TK_OP_AND,
		TK_OP_OR,
		TK_OP_NOT,
		TK_OP_ADD,
		TK_OP_SUB,
		TK_OP_MUL,
		TK_OP_DIV,
		TK_OP_MOD,
		TK_OP_SHIFT_LEFT,
		TK_OP_SHIFT_RIGHT,
		TK_OP_ASSIGN,
		TK_OP_ASSIGN_ADD,
		TK_OP_ASSIGN_SUB,
		TK_OP_ASSIGN_MUL,
		TK_OP_ASSIGN_DIV,
		TK_OP_ASSIGN_MOD,
		TK_OP_ASSIGN_SHIFT_LEFT,
		TK_OP_ASSIGN_SHIFT_RIGHT,
		TK_OP_ASSIGN_BIT_AND,
		TK_OP_ASSIGN_BIT_OR,
		TK_OP_ASSIGN_BIT_XOR,
		TK_OP_BIT_AND,
		TK_OP_BIT_OR,
		TK_OP_BIT_XOR,
		TK_OP_BIT_INVERT,
		TK_CF_IF,
		TK_CF_ELIF,
		TK_CF_ELSE,
		TK_CF_FOR,
		TK_CF_WHILE,
		TK_CF_BREAK,
		TK_CF_CONTINUE,
		TK_CF_PASS,
		TK_CF_RETURN,
		TK_CF_MATCH,
		TK_PR_FUNCTION,
		TK_PR_CLASS,
		TK_PR_CLASS_NAME,
		TK_PR_EXTENDS,
		TK_PR_IS,
		TK_PR_ONREADY,
		TK_PR_TOOL,
		TK_PR_STATIC,
		TK_PR_EXPORT,
		TK_PR_SETGET,
		TK_PR_CONST,
		TK_PR_VAR,
		TK_PR_AS,
		TK_PR_VOID,
		TK_PR_ENUM,
		TK_PR_PRELOAD,
		TK_PR_ASSERT,
		TK_PR_YIELD,
		TK_PR_SIGNAL,
		TK_PR_BREAKPOINT,
		TK_PR_REMOTE,
		TK_PR_SYNC,
		TK_PR_MASTER,
		TK_PR_SLAVE,
		TK_PR_PUPPET,
		TK_PR_REMOTESYNC,
		TK_PR_MASTERSYNC,
		TK_PR_PUPPETSYNC,
		TK_BRACKET_OPEN,
		TK_BRACKET_CLOSE,
		TK_CURLY_BRACKET_OPEN,
		TK_CURLY_BRACKET_CLOSE,
		TK_PARENTHESIS_OPEN,
		TK_PARENTHESIS_CLOSE,
		TK_COMMA,
		TK_SEMICOLON,
		TK_PERIOD,
		TK_QUESTION_MARK,
		TK_COLON,
		TK_DOLLAR,
		TK_FORWARD_ARROW,
		TK_NEWLINE,
		TK_CONST_PI,
		TK_CONST_TAU,
		TK_WILDCARD,
		TK_CONST_INF,
		TK_CONST_NAN,
		TK_ERROR,
		TK_EOF,
		TK_CURSOR,
		TK_MAX,
	};

	// Offsets count tokens from the current one.
	virtual const Variant &get_token_constant(int p_offset = 0) const = 0;
	virtual Token get_token(int p_offset = 0) const = 0;
	virtual StringName get_token_identifier(int p_offset = 0) const = 0;
	virtual ZBScriptFunctions::Function get_token_built_in_func(int p_offset = 0) const = 0;
	virtual Variant::Type get_token_type(int p_offset = 0) const = 0;
	virtual int get_token_line(int p_offset = 0) const = 0;
	virtual int get_token_column(int p_offset = 0) const = 0;
	// For a line break: the leading blanks of the line that follows, and how many of them are tabs.
	virtual int get_token_line_indent(int p_offset = 0) const = 0;
	virtual int get_token_line_tab_indent(int p_offset = 0) const = 0;
	virtual String get_token_error(int p_offset = 0) const = 0;
	virtual void advance(int p_amount = 1) = 0;
	// Lines and warning names of the comments that silence one warning; names silenced in the whole file.
	virtual const Vector<Pair<int, String>> &get_warning_skips() const = 0;
	virtual const Set<String> &get_warning_global_skips() const = 0;
	virtual bool is_ignoring_warnings() const = 0;
	virtual ~ZBScriptTokenizer() = default;

	static const char *get_token_name(Token p_token);
	// Whether the token may stand where a name is expected; `p_variable_safe` leaves out what a variable can't be called.
	bool is_token_literal(int p_offset = 0, bool p_variable_safe = false) const;
	StringName get_token_literal(int p_offset = 0) const;
};

class ZBScriptTokenizerText final : public ZBScriptTokenizer {
	static constexpr int MAX_LOOKAHEAD = 4;
	static constexpr int TK_RB_SIZE = MAX_LOOKAHEAD * 2 + 1;

	struct TokenData {
		Token type = TK_EMPTY;
		StringName identifier;
		// A constant's value, an error's text, or a line break's indentation as (blanks, tabs).
		Variant constant;
		union {
			Variant::Type vtype;
			ZBScriptFunctions::Function func;
		};
		int line = 0;
		int col = 0;
		TokenData() : vtype(Variant::NIL) {}
	};

	String code;
	int len = 0;
	int code_pos = 0;
	const CharType *_code = nullptr;
	int line = 1;
	int column = 1;
	TokenData tk_rb[TK_RB_SIZE];
	int tk_rb_pos = 0;
	String last_error;
	bool error_flag = false;
	Vector<Pair<int, String>> warning_skips;
	Set<String> warning_global_skips;
	bool ignore_warnings = false;
	int line_start = -1;

	// The token starts at the current position, which the scanning functions then move past it.
	TokenData &_make_token(Token p_type);
	void _make_error(const String &p_error);
	void _consume(int p_count);
	// 0 past the end.
	CharType _peek(int p_offset) const;

	void _advance();
	bool _scan();
	bool _scan_symbol(Token p_type, int p_length);
	bool _scan_operator(CharType p_char);
	void _scan_newline();
	void _scan_comment();
	bool _scan_continuation();
	bool _scan_escape(int p_offset, CharType &r_char, int &r_length);
	void _scan_string();
	void _scan_number();
	void _scan_word();

public:
	// The text of every source line that ended, by its number.
	Map<int, String> line_texts;

	void set_code(const String &p_code);

	const Variant &get_token_constant(int p_offset = 0) const override;
	Token get_token(int p_offset = 0) const override;
	StringName get_token_identifier(int p_offset = 0) const override;
	ZBScriptFunctions::Function get_token_built_in_func(int p_offset = 0) const override;
	Variant::Type get_token_type(int p_offset = 0) const override;
	int get_token_line(int p_offset = 0) const override;
	int get_token_column(int p_offset = 0) const override;
	int get_token_line_indent(int p_offset = 0) const override;
	int get_token_line_tab_indent(int p_offset = 0) const override;
	String get_token_error(int p_offset = 0) const override;
	void advance(int p_amount = 1) override;
	const Vector<Pair<int, String>> &get_warning_skips() const override { return warning_skips; }
	const Set<String> &get_warning_global_skips() const override { return warning_global_skips; }
	bool is_ignoring_warnings() const override { return ignore_warnings; }
};

class ZBScriptTokenizerBuffer final : public ZBScriptTokenizer {
	Vector<StringName> identifiers;
	Vector<Variant> constants;
	// First token of a line: the line in the low 24 bits, the column above.
	VMap<uint32_t, uint32_t> lines;
	// The type in the low 8 bits, its datum above.
	Vector<uint32_t> tokens;
	Variant nil;
	int token = 0;

	bool _is_valid_token(uint32_t p_value) const;
	uint32_t _get_position(int p_offset) const;

public:
	// The compiled form of a source text; empty when it does not scan.
	static Vector<uint8_t> parse_code_string(const String &p_code);
	// Takes any bytes. What it accepts ends in `TK_EOF`, and all its tokens carry valid data.
	Error set_code_buffer(const Vector<uint8_t> &p_buffer);

	const Variant &get_token_constant(int p_offset = 0) const override;
	Token get_token(int p_offset = 0) const override;
	StringName get_token_identifier(int p_offset = 0) const override;
	ZBScriptFunctions::Function get_token_built_in_func(int p_offset = 0) const override;
	Variant::Type get_token_type(int p_offset = 0) const override;
	int get_token_line(int p_offset = 0) const override;
	int get_token_column(int p_offset = 0) const override;
	int get_token_line_indent(int p_offset = 0) const override;
	int get_token_line_tab_indent(int p_offset = 0) const override { return 0; }
	String get_token_error(int p_offset = 0) const override;
	void advance(int p_amount = 1) override;
	const Vector<Pair<int, String>> &get_warning_skips() const override;
	const Set<String> &get_warning_global_skips() const override;
	bool is_ignoring_warnings() const override { return true; }
};
