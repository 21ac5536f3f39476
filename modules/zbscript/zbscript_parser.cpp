/*
 * Runs a parse from start to end and owns what it leaves behind. The entry points clear the old
 * state, point `tokenizer` at a local object and call _parse(), which reads the syntax, resolves
 * inheritance and then checks declarations and bodies; a stage that leaves an error keeps the next
 * from starting, except that completion goes on after a syntax error. Warnings are collected in
 * line order and matched with their markers last. The nodes lie in blocks of the parser, so the
 * tree is gone after the next clear() or with the parser.
 */
#include "modules/zbscript/zbscript_parser.h"

#include "core/engine/project_settings.h"
#include "modules/zbscript/zbscript.h"

static const char *const WARNING_SETTINGS = "debug/qnrscript/warnings/";

// A setting that is missing counts as false.
static bool get_warning_setting(const String &p_name) { return ProjectSettings::get_singleton()->get_setting(WARNING_SETTINGS + p_name); }

String ZBScriptParser::DataType::to_string() const {
	if (!has_type) {
		return "var";
	}
	switch (kind) {
		case BUILTIN: return builtin_type == Variant::NIL ? "null" : Variant::get_type_name(builtin_type);
		case NATIVE: return is_meta_type ? "ZBScriptNativeClass" : String(native_type);
		case ZBSCRIPT:
		case SCRIPT: {
			const QNRScript *own_script = Object::cast_to<QNRScript>(script_type.ptr());
			if (kind == ZBSCRIPT && own_script && !own_script->get_script_class_name().empty()) {
				return own_script->get_script_class_name();
			}
			if (script_type.is_null()) {
				return native_type;
			}
			if (is_meta_type) {
				return script_type->get_class_name();
			}
			const String name = script_type->get_name();
			const String file = script_type->get_path().get_file();
			return !name.empty() ? name : (!file.empty() ? file : String(native_type));
		}
		case CLASS:
			FAIL_IF_V(!class_type, String());
			if (is_meta_type) {
				return "QNRScript";
			}
			return class_type->name ? String(class_type->name) : "self";
		case UNRESOLVED: break;
	}
	return "Unresolved";
}

// An unknown type equals everything, so this is not transitive: int equals var and var equals
// String, but int does not equal String. Unresolved types differ even from each other.
bool ZBScriptParser::DataType::operator==(const DataType &p_other) const {
	if (!has_type || !p_other.has_type) {
		return true;
	}
	if (kind != p_other.kind) {
		return false;
	}
	switch (kind) {
		case BUILTIN: return builtin_type == p_other.builtin_type;
		case NATIVE: return native_type == p_other.native_type;
		case SCRIPT:
		case ZBSCRIPT: return script_type == p_other.script_type;
		case CLASS: return class_type == p_other.class_type;
		case UNRESOLVED: break;
	}
	return false;
}

ZBScriptParser::DataType ZBScriptParser::DataType::make_builtin(Variant::Type p_type) {
	DataType type;
	type.has_type = true;
	type.kind = BUILTIN;
	type.builtin_type = p_type;
	return type;
}

ZBScriptParser::ArrayNode::ArrayNode() : TypedNode(TYPE_ARRAY) { datatype = DataType::make_builtin(Variant::ARRAY); }

ZBScriptParser::DictionaryNode::DictionaryNode() : TypedNode(TYPE_DICTIONARY) { datatype = DataType::make_builtin(Variant::DICTIONARY); }

// Going too deep only records an error. The parsing code has to look at error_set and stop by
// itself.
ZBScriptParser::Nesting::Nesting(ZBScriptParser *p_parser) : _parser(p_parser) {
	if (++_parser->depth > MAX_DEPTH) {
		_parser->_set_error(TOO_DEEP);
	}
}

ZBScriptParser::ZBScriptParser() { clear(); }

ZBScriptParser::~ZBScriptParser() { clear(); }

void *ZBScriptParser::_take_node_memory(size_t p_size) {
	// Rounds up to a multiple of 16 to keep the next node aligned: 40 becomes 48. A request must
	// fit into one block, since a new block is used without a further check.
	const size_t size = (p_size + 15) & ~size_t(15);
	if (node_block_used + size > NODE_BLOCK_SIZE) {
		uint8_t *block = static_cast<uint8_t *>(Memory::alloc_static(NODE_BLOCK_SIZE));
		CRASH_IF(!block, "Out of memory.");
		node_blocks.push_back(block);
		node_block_used = 0;
	}
	uint8_t *memory = node_blocks[node_blocks.size() - 1] + node_block_used;
	node_block_used += size;
	return memory;
}

void ZBScriptParser::clear() {
	while (node_list) {
		// Memory is given back by the block, so destructors are called by hand, and `next` has to
		// be read before the node is destroyed.
		Node *node = node_list;
		node_list = node->next;
		node->~Node();
	}
	for (uint8_t *block : node_blocks) {
		Memory::free_static(block);
	}
	node_blocks.clear();
	// Counts as a full block, so that the first request allocates one.
	node_block_used = NODE_BLOCK_SIZE;
	head = nullptr;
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
	for_completion = false;
	error_set = false;
	error = "";
	error_line = 0;
	error_column = 0;
	indent_level.clear();
	indent_level.push_back(IndentLevel());
	pending_newline = -1;
	parenthesis = 0;
	depth = 0;
	folded_piece = {};
	current_export.type = Variant::NIL;
	check_types = true;
	dependencies_only = false;
	dependencies.clear();
	safe_lines = nullptr;
}

void ZBScriptParser::_set_error(const String &p_error, int p_line, int p_column) {
	// The first error wins, as later ones are often only its consequences.
	if (error_set) {
		return;
	}
	error_set = true;
	error = p_error;
	// A negative position means the current token, which needs a tokenizer. Without one, both
	// numbers have to be passed.
	error_line = p_line < 0 ? tokenizer->get_token_line() : p_line;
	error_column = p_column < 0 ? tokenizer->get_token_column() : p_column;
}

void ZBScriptParser::_add_warning(ZBScriptWarning::Code p_code, int p_line, const Vector<String> &p_symbols) {
	if (tokenizer->is_ignoring_warnings() || !get_warning_setting("enable") ||
			(get_warning_setting("exclude_addons") && base_path.begins_with("res://addons/"))) {
		return;
	}
	// The name in lower case is both the word used in skip comments and the last part of the
	// setting's key.
	const String name = ZBScriptWarning::get_name_from_code(p_code).to_lower();
	if (tokenizer->get_warning_global_skips().has(name) || !get_warning_setting(name)) {
		return;
	}

	ZBScriptWarning warning;
	warning.code = p_code;
	warning.symbols = p_symbols;
	warning.line = p_line == -1 ? tokenizer->get_token_line() : p_line;
	List<ZBScriptWarning>::Element *before = warnings.back();
	while (before && before->get().line > warning.line) {
		before = before->prev();
	}
	if (before) {
		warnings.insert_after(before, warning);
	} else {
		warnings.push_front(warning);
	}
}

// A "warning-ignore" comment is used up by the first warning on a later line, and silences it when the names agree. What is left
// may count as an error.
Error ZBScriptParser::_apply_warning_markers() {
	const bool are_errors = get_warning_setting("treat_warnings_as_errors");
	const Vector<Pair<int, String>> &markers = tokenizer->get_warning_skips();
	int next_marker = 0;
	Vector<String> waiting;
	for (List<ZBScriptWarning>::Element *E = warnings.front(); E;) {
		List<ZBScriptWarning>::Element *next = E->next();
		const ZBScriptWarning &warning = E->get();
		while (next_marker < markers.size() && markers[next_marker].first < warning.line) {
			waiting.push_back(markers[next_marker++].second);
		}
		bool is_ignored = false;
		if (!waiting.empty()) {
			is_ignored = waiting[waiting.size() - 1] == warning.get_name().to_lower();
			waiting.resize(waiting.size() - 1);
		}
		if (is_ignored) {
			warnings.erase(E);
		} else if (are_errors) {
			_set_error(warning.get_message() + " (warning treated as error)", warning.line);
			return ERR_PARSE_ERROR;
		}
		E = next;
	}
	return OK;
}

void ZBScriptParser::_mark_safe(int p_line) {
	if (safe_lines) {
		safe_lines->insert(p_line);
	}
}

void ZBScriptParser::_mark_unsafe(int p_line) {
	if (safe_lines) {
		safe_lines->erase(p_line);
	}
}

// Carries the height of the tree upwards: a child of depth 4 gives its parent a height of at least
// 5. The result is also false when an earlier error is set.
bool ZBScriptParser::_check_depth(Node *p_parent, const Node *p_child) {
	p_parent->height = MAX(p_parent->height, p_child->get_depth() + 1);
	if (p_parent->get_depth() > MAX_DEPTH) {
		_set_error(TOO_DEEP);
	}
	return !error_set;
}

// Both blocks exist from the start, even if the class puts nothing into them.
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
		// Clearing the flag above is what lets this message replace the first one.
		_set_error("Parse error: " + tokenizer->get_token_error());
	}
	// Completion works on unfinished text, so the later stages still run. The flag has to be
	// cleared for them, or they would stop at once, and it is put back after the bodies are
	// checked.
	const bool has_syntax_error = error_set;
	if (has_syntax_error) {
		if (!for_completion) {
			return ERR_PARSE_ERROR;
		}
		error_set = false;
	}
	if (dependencies_only) {
		return OK;
	}

	_determine_inheritance(main_class);
	if (error_set) {
		return ERR_PARSE_ERROR;
	}
	current_class = main_class;
	current_function = nullptr;
	current_block = nullptr;
	check_types = !for_completion;
	_check_class_declarations(main_class);
	if (error_set) {
		return ERR_PARSE_ERROR;
	}
	_check_class_bodies(main_class);
	error_set |= has_syntax_error;
	return error_set ? ERR_PARSE_ERROR : _apply_warning_markers();
}

Error ZBScriptParser::_parse_text(const String &p_code, Map<int, String> *r_line_texts, const String &p_base_path, bool p_just_validate,
		const String &p_self_path, bool p_for_completion, Set<int> *r_safe_lines, bool p_dependencies_only) {
	// Has to come before the options are stored, because it resets several of them.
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
	// The tokenizer is a local object, so the pointer must not outlive this call.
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
		// No tokenizer is set yet, so the position is given as 0 and not taken from a token.
		_set_error("The compiled script is damaged.", 0, 0);
		return err;
	}
	tokenizer = &buffer;
	err = _parse(p_base_path);
	tokenizer = nullptr;
	return err;
}

// False as well when there is no tree, as after clear().
bool ZBScriptParser::is_tool_script() const { return head && head->type == Node::TYPE_CLASS && static_cast<const ClassNode *>(head)->tool; }
