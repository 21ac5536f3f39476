// Makes the nodes of one script's tree and owns them, and keeps what is reported of the script meanwhile.
//
// The parser is such a builder; the analyzer works on the same one when it replaces nodes and reports errors. All nodes are freed
// together and point at each other freely until then. The first error stays, everything after it is ignored. Nesting is bounded, so
// that no text can overflow the stack.
#pragma once

#include "core/containers/local_vector.h"
#include "modules/zbscript/parser/zbscript_tokenizer.h"
#include "modules/zbscript/parser/zbscript_tree.h"
#include "modules/zbscript/parser/zbscript_warning.h"

class ZBScriptTreeBuilder : public ZBScriptTree {
	friend class ZBScriptAnalyzer;

	// Nodes lie one behind the other in blocks: there are many, and all die together.
	static constexpr size_t NODE_BLOCK_SIZE = 1 << 16;
	LocalVector<uint8_t *> node_blocks;
	size_t node_block_used = NODE_BLOCK_SIZE;
	Node *node_list = nullptr;

	void *_take_node_memory(size_t p_size);
	void _free_nodes();

protected:
	// Counts one level of nesting while it lives; sets the error when that is one too many.
	class Nesting {
		ZBScriptTreeBuilder *tree;

	public:
		explicit Nesting(ZBScriptTreeBuilder *p_tree);
		~Nesting() { --tree->depth; }
	};

	// Nodes, errors and warnings without a place of their own get that of its current token. Set while a script is parsed.
	ZBScriptTokenizer *tokenizer = nullptr;
	// The first node that was made.
	Node *head = nullptr;
	int depth = 0;
	bool for_completion = false;
	bool error_set = false;
	String error;
	int error_line = 0;
	int error_column = 0;
	Set<int> *safe_lines = nullptr;
	// Sorted by line. They outlive the tree.
	List<ZBScriptWarning> warnings;
	String base_path;
	String self_path;

	ZBScriptTreeBuilder() = default;
	~ZBScriptTreeBuilder() { _free_nodes(); }

	// Frees the tree and forgets the error.
	void _reset();

	template <typename T>
	T *alloc_node() {
		T *node = new (_take_node_memory(sizeof(T))) T;
		node->next = node_list;
		node_list = node;
		if (!head) {
			head = node;
		}
		node->line = tokenizer->get_token_line();
		node->column = tokenizer->get_token_column();
		return node;
	}

	// Nodes that are made without a line get the current token's.
	IdentifierNode *_make_identifier(const StringName &p_name, int p_line = -1);
	ConstantNode *_make_constant(const Variant &p_value, int p_line = -1);
	OperatorNode *_make_operator(OperatorNode::Operator p_op, std::initializer_list<Node *> p_arguments, int p_line = -1);
	static DataType _type_from_variant(const Variant &p_value);
	// Both note how deep a node has become by what was put under it. False after an error.
	bool _check_depth(Node *p_parent, const Node *p_child);
	bool _check_arguments(OperatorNode *p_operator);

	// The first error stays. Negative positions are the current token's.
	void _set_error(const String &p_error, int p_line = -1, int p_column = -1);
	void _add_warning(ZBScriptWarning::Code p_code, int p_line = -1, const Vector<String> &p_symbols = Vector<String>());
	Error _apply_warning_markers();
	void _mark_safe(int p_line);
	void _mark_unsafe(int p_line);

public:
	ZBScriptTreeBuilder(const ZBScriptTreeBuilder &) = delete;
	ZBScriptTreeBuilder &operator=(const ZBScriptTreeBuilder &) = delete;

	bool has_error() const { return error_set; }
	String get_error() const { return error; }
	int get_error_line() const { return error_line; }
	int get_error_column() const { return error_column; }
	const List<ZBScriptWarning> &get_warnings() const { return warnings; }
	// The root is a `ClassNode`; null before a parse.
	const Node *get_parse_tree() const { return head; }
};
