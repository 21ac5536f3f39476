// The types that declarations name. A name that is no engine class is resolved by the analyzer.
#include "modules/zbscript/analyzer/zbscript_analyzer.h"
#include "modules/zbscript/parser/zbscript_parser.h"

using Token = ZBScriptTokenizer::Token;

// An optional ": type", or the ":" of ":=", which leaves the type to the value.
bool ZBScriptParser::_parse_declared_type(DataType &r_type, const char *p_missing) {
	if (tokenizer->get_token() != Token::TK_COLON) {
		return true;
	}
	// The tokenizer has no token for ":=" but gives ":" and "=". The ":" alone is passed, so the
	// caller finds the "=" and reads the value as usual.
	if (tokenizer->get_token(1) == Token::TK_OP_ASSIGN) {
		r_type = DataType();
		r_type.infer_type = true;
		tokenizer->advance();
		return true;
	}
	if (!_parse_type_hint(r_type)) {
		_set_error(p_missing);
		return false;
	}
	return true;
}

// Begins at the ":", "->" or "as" in front of the type. False without an error when no type follows.
bool ZBScriptParser::_parse_type_hint(DataType &r_type, bool p_can_be_void) {
	// `r_type` is filled step by step, so after a failure it may be half set: `has_type` is true
	// before a type was seen.
	tokenizer->advance();
	r_type.has_type = true;
	if (tokenizer->get_token() == Token::TK_CURSOR) {
		_record_completion(COMPLETION_TYPE_HINT);
		completion_ident_is_call = p_can_be_void;
		tokenizer->advance();
	}

	switch (tokenizer->get_token()) {
		case Token::TK_PR_VOID:
			if (!p_can_be_void) {
				return false;
			}
			r_type.kind = DataType::BUILTIN;
			r_type.builtin_type = Variant::NIL;
			break;
		case Token::TK_BUILT_IN_TYPE:
			r_type.builtin_type = tokenizer->get_token_type();
			r_type.kind = DataType::BUILTIN;
			// "Object" is in the tokenizer's table of built-in types, but here it counts as an
			// engine class.
			if (r_type.builtin_type == Variant::OBJECT) {
				r_type.kind = DataType::NATIVE;
				r_type.native_type = "Object";
			}
			break;
		case Token::TK_IDENTIFIER:
			r_type.native_type = tokenizer->get_token_identifier();
			r_type.kind = ZBScriptAnalyzer::get_registered_name(r_type.native_type) ? DataType::NATIVE : DataType::UNRESOLVED;
			break;
		default: return false;
	}
	tokenizer->advance();
	if (tokenizer->get_token() == Token::TK_CURSOR) {
		_record_completion(COMPLETION_TYPE_HINT, r_type.native_type);
		completion_ident_is_call = p_can_be_void;
		tokenizer->advance();
	}
	// A path is read behind unresolved names alone. A "." behind an engine class or a built-in
	// type is left to the caller.
	return r_type.kind != DataType::UNRESOLVED || _parse_type_path(r_type, p_can_be_void);
}

// Outer.Inner
bool ZBScriptParser::_parse_type_path(DataType &r_type, bool p_can_be_void) {
	// `may_index` is true behind a name, where a "." may follow, and false behind a ".", where a
	// name must. For `A.B` it goes true, false, true, and the next other token ends the path with
	// "A.B". `A.` and `A B` are errors.
	String full_name = r_type.native_type;
	for (bool may_index = true;;) {
		const Token token = tokenizer->get_token();
		if (token == Token::TK_PERIOD) {
			if (!may_index) {
				_set_error("Unexpected \".\".");
				return false;
			}
			may_index = false;
			tokenizer->advance();
		} else if (token == Token::TK_IDENTIFIER || (token == Token::TK_CURSOR && !may_index)) {
			if (may_index) {
				_set_error("Unexpected identifier.");
				return false;
			}
			StringName name;
			const bool is_completed = _read_completable_identifier(COMPLETION_TYPE_HINT_INDEX, name);
			// With the cursor directly behind the ".", there may be no name yet; a placeholder
			// keeps the path complete.
			full_name += "." + (name ? String(name) : "@temp");
			may_index = true;
			if (is_completed) {
				completion_cursor = full_name;
				completion_ident_is_call = p_can_be_void;
			}
		} else {
			if (!may_index) {
				_set_error("Expected a subclass identifier.");
				return false;
			}
			r_type.native_type = full_name;
			return true;
		}
	}
}
