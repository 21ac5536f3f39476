// Works out what a script's tree means, without reading a token: which values are constant, what classes extend, and the static types.
// Puts values and conversions into the tree, notes the types there, and refuses what can never work.
//
// The parser makes an analyzer for each question: constants while it still reads, everything else once the tree is complete.
#pragma once

#include "modules/zbscript/parser/zbscript_tree_builder.h"

struct ZBScriptDataType;

class ZBScriptAnalyzer : public ZBScriptTree {
	// What is known of a function that is called.
	struct Signature {
		DataType return_type;
		Vector<DataType> arguments;
		int default_count = 0;
		bool is_static = false;
		bool is_vararg = false;
	};

	ZBScriptTreeBuilder &tree;
	// The last piece of a row, and what has become of it.
	Pair<Node *, Node *> folded_piece;
	bool check_types = true;
	ClassNode *current_class = nullptr;
	FunctionNode *current_function = nullptr;

	// Constant folding.
	Node *_reduce_expression(Node *p_node, bool p_to_const);
	Node *_reduce_array(ArrayNode *p_array, bool p_to_const);
	Node *_reduce_dictionary(DictionaryNode *p_dictionary, bool p_to_const);
	Node *_reduce_operator(OperatorNode *p_operator, bool p_to_const);
	Node *_reduce_call(OperatorNode *p_call);
	void _set_folding_error(const String &p_error, const OperatorNode *p_operator);

	// Base classes.
	void _determine_inheritance(ClassNode *p_class, bool p_recursive = true);
	bool _resolve_base(ClassNode *p_class);
	bool _resolve_base_file(ClassNode *p_class);
	bool _resolve_base_name(ClassNode *p_class);
	static String _get_autoload_path(const StringName &p_name);
	static ClassNode *_find_subclass(const ClassNode *p_class, const StringName &p_name);

	// Types.
	DataType _resolve_type(const DataType &p_source, int p_line);
	bool _find_type(const ClassNode *p_scope, const DataType &p_base, const StringName &p_name, DataType &r_type) const;
	static DataType _make_class_type(ClassNode *p_class);
	DataType _type_from_zbtype(const ZBScriptDataType &p_type) const;
	DataType _type_from_property(const PropertyInfo &p_property, bool p_nil_is_variant = true) const;
	bool _is_type_compatible(const DataType &p_container, const DataType &p_expression, bool p_allow_implicit_conversion = false) const;
	bool _get_function_signature(DataType &r_base_type, const StringName &p_function, Signature &r_signature) const;
	bool _get_native_signature(const StringName &p_class, const StringName &p_function, Signature &r_signature) const;
	void _set_signature(const MethodInfo &p_method, Signature &r_signature) const;
	bool _get_member_type(
			const DataType &p_base_type, const StringName &p_member, DataType &r_member_type, bool *r_is_const = nullptr) const;
	bool _get_native_member_type(
			const StringName &p_class, const StringName &p_member, bool p_only_constants, DataType &r_member_type) const;

	// Types of expressions.
	DataType _reduce_node_type(Node *p_node);
	bool _reduce_identifier(IdentifierNode *p_identifier, DataType &r_type);
	bool _reduce_operator_type(OperatorNode *p_operator, DataType &r_type);
	bool _reduce_yield(OperatorNode *p_yield);
	bool _reduce_type_test(OperatorNode *p_test, DataType &r_type);
	bool _reduce_subscript(OperatorNode *p_subscript, DataType &r_type);
	bool _reduce_member_access(OperatorNode *p_access, DataType &r_type);
	bool _reduce_cast_type(CastNode *p_cast, DataType &r_type);
	static Variant::Operator _to_variant_operator(OperatorNode::Operator p_op);
	DataType _operation_result_type(Variant::Operator p_operator, const DataType &p_left, const DataType &p_right, bool &r_ok) const;
	DataType _type_of_identifier(const DataType *p_base, const StringName &p_name, int p_line, bool p_indexing);
	bool _find_global_type(const StringName &p_name, int p_line, DataType &r_type);
	DataType _reduce_function_call_type(OperatorNode *p_call);
	DataType _reduce_constructor_call(OperatorNode *p_call);
	bool _find_method(OperatorNode *p_call, String &r_name, Signature &r_signature);
	void _count_emission(const Variant &p_signal, Signature &r_signature);
	DataType _check_call_arguments(OperatorNode *p_call, const String &p_name, int p_first_argument, const Signature &p_signature);
	String _call_target_name(const OperatorNode *p_call) const;
	void _warn_of_yield(const DataType &p_type, const Node *p_value, int p_line);

	// Declarations, then bodies.
	void _check_class_declarations(ClassNode *p_class);
	Node *_copy_container(Node *p_value);
	bool _check_member_variable(const ClassNode *p_class, ClassNode::Member &r_member);
	bool _check_accessors(const ClassNode *p_class, const ClassNode::Member &p_member);
	bool _check_signals(const ClassNode *p_class);
	bool _check_parent_member(const ClassNode *p_class, const StringName &p_name, int p_line);
	void _check_function_signature(FunctionNode *p_function);
	bool _check_parent_signature(const FunctionNode *p_function);
	bool _fit_value(const DataType &p_type, const DataType &p_value_type, int p_line, const char *p_error, Node *&r_value);
	bool _infer_type(const DataType &p_value_type, int p_line, DataType &r_type);
	void _check_class_bodies(ClassNode *p_class);
	void _check_block_statements(BlockNode *p_block);
	bool _check_statement(Node *p_statement, const Node *&r_checked_value);
	bool _check_local_variable(LocalVarNode *p_local, const Node *&r_checked_value);
	bool _check_assignment(OperatorNode *p_assignment);
	bool _check_control_flow(ControlFlowNode *p_statement);
	bool _check_return(ControlFlowNode *p_return);
	OperatorNode *_make_conversion(Node *p_value, Variant::Type p_type, int p_line);

	// Match statements.
	void _generate_pattern_test(PatternNode *p_pattern, Node *p_node_to_match, Node *&r_test, Map<StringName, Node *> &r_bindings);
	bool _generate_container_test(const PatternNode *p_pattern, Node *p_node_to_match, Variant::Type p_type, const char *p_global,
			const char *p_error, Node *&r_test);
	Node *_generate_size_test(Node *p_node_to_match, int p_size, bool p_or_more);
	void _and_test(Node *&r_test, Node *p_test);
	void _transform_match_statment(MatchNode *p_match);

public:
	explicit ZBScriptAnalyzer(ZBScriptTreeBuilder &p_tree) : tree(p_tree) {}

	// The expression with the value in place of what is made of constants. Arrays and dictionaries become constants only when
	// `p_to_const` is set: elsewhere each evaluation makes a new one.
	Node *fold(Node *p_expression, bool p_to_const = false) { return _reduce_expression(p_expression, p_to_const); }
	// Works out what a class extends, but not what the classes inside it do.
	void find_base(ClassNode *p_class) { _determine_inheritance(p_class, false); }
	// Finds all base classes and types of a complete tree.
	void check(ClassNode *p_main_class);

	// Scripts leave out the underscore that some class names begin with. Empty when there is no such class.
	static StringName get_registered_name(const StringName &p_class);
	// What the project loads at start-up under a name, as the setting has it: with a "*" when scripts can use the name. Empty when
	// there is nothing.
	static String get_autoload(const StringName &p_name);
};
