/*
 * Resets the parser and drives one run from source text or stored tokens to an analyzed tree. Each
 * entry point clears the state, hands a tokenizer to the shared `_parse` and takes it back when
 * that returns. `_parse` makes the main class, has its body read, lets the analyzer check the
 * result and turns the error flag into a return code. The readers of single statements share the
 * state that is reset here, such as the current class and the indent levels.
 */
#include "modules/zbscript/parser/zbscript_parser.h"

#include "modules/zbscript/analyzer/zbscript_analyzer.h"

ZBScriptParser::ZBScriptParser() { clear(); }

void ZBScriptParser::clear() {
	_reset();
	completion_type = COMPLETION_NONE;
	completion_node = nullptr;
	completion_class = nullptr;
	completion_function = nullptr;
	completion_block = nullptr;
	completion_found = false;
	current_class = nullptr;
	current_function = nullptr;
	current_block = nullptr;
	rpc_mode = RPC_MODE_DISABLED;
	validating = false;
	indent_level.clear();
	// The outermost level stays at the bottom, so the main class has a level to compare with from
	// its first line.
	indent_level.push_back(IndentLevel());
	pending_newline = -1;
	parenthesis = 0;
	current_export.type = Variant::NIL;
	dependencies_only = false;
	dependencies.clear();
}

ZBScriptParser::ClassNode *ZBScriptParser::_make_class(ClassNode *p_owner) {
	ClassNode *made = alloc_node<ClassNode>();
	made->owner = p_owner;
	made->initializer = alloc_node<BlockNode>();
	made->initializer->parent_class = made;
	made->ready = alloc_node<BlockNode>();
	made->ready->parent_class = made;
	return made;
}

Error ZBScriptParser::_parse(const String &p_base_path) {
	base_path = p_base_path;
	ClassNode *main_class = _make_class(nullptr);
	current_class = main_class;
	_parse_class(main_class);

	if (tokenizer->get_token() == ZBScriptTokenizer::TK_ERROR) {
		// What the parser made of the broken token is of no interest.
		error_set = false;
		_set_error("Parse error: " + tokenizer->get_token_error());
	}
	const bool has_syntax_error = error_set;
	// Completion needs an analyzed tree even for broken code. The flag is lowered so that the
	// check can run, and raised again after it, so such a parse still ends in an error.
	if (has_syntax_error) {
		if (!for_completion) {
			return ERR_PARSE_ERROR;
		}
		error_set = false;
	}
	// Paths were collected while the class was read, so the analysis can be left out.
	if (dependencies_only) {
		return OK;
	}

	ZBScriptAnalyzer(*this).check(main_class);
	error_set |= has_syntax_error;
	return error_set ? ERR_PARSE_ERROR : _apply_warning_markers();
}

Error ZBScriptParser::_parse_text(const String &p_code, Map<int, String> *r_line_texts, const String &p_base_path, bool p_just_validate,
		const String &p_self_path, bool p_for_completion, Set<int> *r_safe_lines, bool p_dependencies_only) {
	clear();
	self_path = p_self_path;
	validating = p_just_validate;
	for_completion = p_for_completion;
	dependencies_only = p_dependencies_only;
	safe_lines = r_safe_lines;

	ZBScriptTokenizerText text;
	text.set_code(p_code);
	tokenizer = &text;
	const Error err = _parse(p_base_path);
	// The tokenizer is a local of this function, so the pointer must not outlive the call.
	tokenizer = nullptr;
	if (r_line_texts) {
		*r_line_texts = text.line_texts;
	}
	return err;
}

Error ZBScriptParser::parse(const String &p_code, const String &p_base_path, bool p_just_validate, const String &p_self_path,
		bool p_for_completion, Set<int> *r_safe_lines, bool p_dependencies_only) {
	return _parse_text(p_code, nullptr, p_base_path, p_just_validate, p_self_path, p_for_completion, r_safe_lines, p_dependencies_only);
}

Error ZBScriptParser::parse_with_line_texts(const String &p_code, Map<int, String> &r_line_texts, const String &p_base_path,
		bool p_just_validate, const String &p_self_path, bool p_for_completion, Set<int> *r_safe_lines, bool p_dependencies_only) {
	return _parse_text(
			p_code, &r_line_texts, p_base_path, p_just_validate, p_self_path, p_for_completion, r_safe_lines, p_dependencies_only);
}

Error ZBScriptParser::parse_tokens(const Vector<uint8_t> &p_tokens, const String &p_base_path, const String &p_self_path) {
	clear();
	self_path = p_self_path;
	ZBScriptTokenizerBuffer buffer;
	Error err = buffer.set_code_buffer(p_tokens);
	if (err != OK) {
		// No tokenizer is set yet that could tell a position, so zeros are passed.
		_set_error("The compiled script is damaged.", 0, 0);
		return err;
	}
	tokenizer = &buffer;
	err = _parse(p_base_path);
	tokenizer = nullptr;
	return err;
}

bool ZBScriptParser::is_tool_script() const { return head && head->type == Node::TYPE_CLASS && static_cast<const ClassNode *>(head)->tool; }
