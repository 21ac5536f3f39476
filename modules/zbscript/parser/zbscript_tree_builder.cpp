/*
 * Hands out the memory of tree nodes, measures how deep the tree gets, and collects the first
 * error and the sorted warnings. Nodes are carved from large blocks and also chained in a list,
 * because their destructors have to run before the blocks are freed. The helpers that make nodes
 * and the reports both fall back on the tokenizer's current position, so the tokenizer must be set
 * before they are used. Warnings are gathered first and matched with the ignore markers
 * afterwards.
 */
#include "modules/zbscript/parser/zbscript_tree_builder.h"

#include "core/engine/project_settings.h"

static const char *const WARNING_SETTINGS = "debug/qnrscript/warnings/";

// A setting that is missing counts as false.
static bool get_warning_setting(const String &p_name) { return ProjectSettings::get_singleton()->get_setting(WARNING_SETTINGS + p_name); }

static constexpr const char *TOO_DEEP = "The code is nested too deeply.";

ZBScriptTreeBuilder::Nesting::Nesting(ZBScriptTreeBuilder *p_tree) : tree(p_tree) {
	// The count goes up even when the limit is passed, since the destructor lowers it in either
	// case. Level 400 is still accepted, level 401 sets the error.
	if (++tree->depth > MAX_DEPTH) {
		tree->_set_error(TOO_DEEP);
	}
}

void *ZBScriptTreeBuilder::_take_node_memory(size_t p_size) {
	// Rounds up to a multiple of 16, so that each node starts on a 16-byte boundary of its block:
	// 40 becomes 48, and 48 stays 48. A request has to fit into a single block.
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

void ZBScriptTreeBuilder::_free_nodes() {
	while (node_list) {
		Node *node = node_list;
		// The link lies inside the node, so it is read before the destructor ends the node's life.
		node_list = node->next;
		node->~Node();
	}
	for (uint8_t *block : node_blocks) {
		Memory::free_static(block);
	}
	node_blocks.clear();
	// Counts as full, so the next request takes a new block instead of indexing into the empty
	// list.
	node_block_used = NODE_BLOCK_SIZE;
}

void ZBScriptTreeBuilder::_reset() {
	_free_nodes();
	head = nullptr;
	depth = 0;
	for_completion = false;
	error_set = false;
	error = "";
	error_line = 0;
	error_column = 0;
	safe_lines = nullptr;
}

void ZBScriptTreeBuilder::_set_error(const String &p_error, int p_line, int p_column) {
	if (error_set) {
		return;
	}
	error_set = true;
	error = p_error;
	if (p_line >= 0 && p_column >= 0) {
		error_line = p_line;
		error_column = p_column;
		return;
	}
	// A line break is the first token of the next line, but what is missing there belongs to the line before.
	const int offset = tokenizer->get_token() == ZBScriptTokenizer::TK_NEWLINE && tokenizer->get_token_line(-1) > 0 ? -1 : 0;
	error_line = p_line < 0 ? tokenizer->get_token_line(offset) : p_line;
	error_column = p_column < 0 ? tokenizer->get_token_column(offset) : p_column;
}

void ZBScriptTreeBuilder::_add_warning(ZBScriptWarning::Code p_code, int p_line, const Vector<String> &p_symbols) {
	if (tokenizer->is_ignoring_warnings() || !get_warning_setting("enable") ||
			(get_warning_setting("exclude_addons") && base_path.begins_with("res://addons/"))) {
		return;
	}
	// The lower-case name serves both as the key of the setting and as the name that a skip gives.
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
Error ZBScriptTreeBuilder::_apply_warning_markers() {
	const bool are_errors = get_warning_setting("treat_warnings_as_errors");
	const Vector<Pair<int, String>> &markers = tokenizer->get_warning_skips();
	int next_marker = 0;
	Vector<String> waiting;
	for (List<ZBScriptWarning>::Element *E = warnings.front(); E;) {
		// Fetched now because erasing the warning below also frees its list element.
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

void ZBScriptTreeBuilder::_mark_safe(int p_line) {
	if (safe_lines) {
		safe_lines->insert(p_line);
	}
}

void ZBScriptTreeBuilder::_mark_unsafe(int p_line) {
	if (safe_lines) {
		safe_lines->erase(p_line);
	}
}

bool ZBScriptTreeBuilder::_check_depth(Node *p_parent, const Node *p_child) {
	p_parent->height = MAX(p_parent->height, p_child->get_depth() + 1);
	if (p_parent->get_depth() > MAX_DEPTH) {
		_set_error(TOO_DEEP);
	}
	return !error_set;
}

ZBScriptTree::OperatorNode *ZBScriptTreeBuilder::_make_operator(
		OperatorNode::Operator p_op, std::initializer_list<Node *> p_arguments, int p_line) {
	OperatorNode *made = alloc_node<OperatorNode>();
	made->op = p_op;
	made->arguments = p_arguments;
	if (p_line >= 0) {
		made->line = p_line;
	}
	_check_arguments(made);
	return made;
}

// The arguments must be in place already. In a sum of constants, the first operator has height 2
// and the 99th has height 100, which ends a piece. The 100th starts again at height 2 with a
// piece_height of 100, so its depth is 101 and stays there however long the row grows.
bool ZBScriptTreeBuilder::_check_arguments(OperatorNode *p_operator) {
	const OperatorNode *row_next = p_operator->get_row_next();
	if (row_next) {
		const bool is_piece = row_next->ends_piece();
		p_operator->height = is_piece ? 2 : row_next->height + 1;
		p_operator->piece_height = is_piece ? MAX(row_next->piece_height, row_next->height) : row_next->piece_height;
	}
	// In a row the first argument is skipped: it was counted above, and _check_depth would add its
	// full depth again and make the height grow past the piece.
	for (int i = row_next ? 1 : 0; i < p_operator->arguments.size(); ++i) {
		if (!_check_depth(p_operator, p_operator->arguments[i])) {
			return false;
		}
	}
	return true;
}

ZBScriptTree::IdentifierNode *ZBScriptTreeBuilder::_make_identifier(const StringName &p_name, int p_line) {
	IdentifierNode *made = alloc_node<IdentifierNode>();
	made->name = p_name;
	if (p_line >= 0) {
		made->line = p_line;
	}
	return made;
}

ZBScriptTree::ConstantNode *ZBScriptTreeBuilder::_make_constant(const Variant &p_value, int p_line) {
	ConstantNode *made = alloc_node<ConstantNode>();
	made->value = p_value;
	made->datatype = _type_from_variant(p_value);
	if (p_line >= 0) {
		made->line = p_line;
	}
	return made;
}

ZBScriptTree::DataType ZBScriptTreeBuilder::_type_from_variant(const Variant &p_value) {
	DataType result = DataType::make_builtin(p_value.get_type());
	result.is_constant = true;
	if (p_value.get_type() != Variant::OBJECT) {
		return result;
	}
	Object *object = p_value;
	// A null object tells nothing about its class, so the result is a type without has_type, not a
	// constant OBJECT.
	if (!object) {
		return DataType();
	}
	result.kind = DataType::NATIVE;
	result.native_type = object->get_class_name();
	Ref<Script> script(p_value);
	result.is_meta_type = script.is_valid();
	// A value that is no script itself is typed by the script attached to it, if there is one.
	// Otherwise set_script fails and the type stays NATIVE with the object's class name.
	if (script.is_null()) {
		script = Ref<Script>(object->get_script());
	}
	if (result.set_script(script)) {
		result.native_type = script->get_instance_base_type();
	}
	return result;
}
