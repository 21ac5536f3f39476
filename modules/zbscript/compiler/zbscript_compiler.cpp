/*
 * Fills the tables of a script and its inner classes from a parse tree, then turns their functions
 * into lists of integer words. `compile` first makes a script object for each inner class. It then
 * goes through the tree twice, `_parse_class_level` for bases, members, constants and signals,
 * `_parse_class_functions` for code, so that a function body can rely on the tables of the other
 * classes. `_parse_function` collects words, constants and names in a CodeGenState, which
 * `_make_function` copies into the finished function. Failures travel up as return values, while
 * the first message stays in `error`.
 */
#include "modules/zbscript/compiler/zbscript_compiler.h"

#include "core/object/class_db.h"
#include "core/script/script_debugger.h"
#include "modules/zbscript/zbscript_instance.h"
#include "modules/zbscript/zbscript_language.h"

#include <algorithm>

using Parser = ZBScriptParser;
using ParseNode = Parser::Node;
using Function = ZBScriptFunction;

// The state of one function.

int ZBScriptCompiler::CodeGenState::get_constant_pos(const Variant &p_constant) {
	// Equal constants share one entry. A new one gets the size before insertion, which numbers the
	// entries 0, 1, 2 without a gap. `_make_function` depends on that when it sizes its vector by
	// the count and writes by position.
	if (const int *position = constant_map.getptr(p_constant)) {
		return *position;
	}
	const int position = constant_map.size();
	constant_map[p_constant] = position;
	return position;
}

int ZBScriptCompiler::CodeGenState::get_name_map_pos(const StringName &p_identifier) {
	if (const auto *found = name_map.find(p_identifier)) {
		return found->value();
	}
	const int position = name_map.size();
	name_map[p_identifier] = position;
	return position;
}

void ZBScriptCompiler::CodeGenState::add_stack_identifier(const StringName &p_id, int p_stackpos) {
	stack_identifiers[p_id] = p_stackpos;
	if (debug_stack) {
		block_identifiers[p_id] = p_stackpos;
		stack_debug.push_back({ current_line, p_stackpos, true, p_id });
	}
}

// Writes into the newest debug record, so no other record may be added between the declaration and
// this call. With 12 words emitted so far, `value_word` becomes 12, the index of the next
// instruction.
void ZBScriptCompiler::CodeGenState::end_declaration() {
	if (debug_stack) {
		stack_debug.back()->get().value_word = opcodes.size();
	}
}

void ZBScriptCompiler::CodeGenState::push_stack_identifiers() {
	scope_stack.push_back(stack_identifiers);
	if (debug_stack) {
		block_scope_stack.push_back(block_identifiers);
		block_identifiers.clear();
	}
}

// Needs a matching push, as `back()` is used unchecked. Arguments are added before the first push,
// so they get no closing record here.
void ZBScriptCompiler::CodeGenState::pop_stack_identifiers() {
	stack_identifiers = scope_stack.back()->get();
	scope_stack.pop_back();
	if (debug_stack) {
		for (const auto &[name, slot] : block_identifiers) {
			stack_debug.push_back({ current_line, slot, false, name });
		}
		block_identifiers = block_scope_stack.back()->get();
		block_scope_stack.pop_back();
	}
}

// Keeps the first error, so a later report from further out cannot cover the message and line of
// the place that failed.
void ZBScriptCompiler::_set_error(const String &p_error, const ParseNode *p_node) {
	if (error.empty()) {
		error = p_error;
		err_line = p_node ? p_node->line : 0;
	}
}

// Types and names.

ZBScriptDataType ZBScriptCompiler::_zbtype_from_datatype(const Parser::DataType &p_datatype, QNRScript *p_owner) const {
	ZBScriptDataType type;
	if (!p_datatype.has_type) {
		return type;
	}
	switch (p_datatype.kind) {
		case Parser::DataType::BUILTIN:
			type.kind = ZBScriptDataType::BUILTIN;
			type.builtin_type = p_datatype.builtin_type;
			break;
		case Parser::DataType::NATIVE:
			type.kind = ZBScriptDataType::NATIVE;
			type.native_type = p_datatype.native_type;
			break;
		case Parser::DataType::SCRIPT:
		case Parser::DataType::ZBSCRIPT:
			type.kind = p_datatype.kind == Parser::DataType::SCRIPT ? ZBScriptDataType::SCRIPT : ZBScriptDataType::QNRSCRIPT;
			type.script_type_ref = p_datatype.script_type;
			break;
		case Parser::DataType::CLASS: {
			type.kind = ZBScriptDataType::QNRSCRIPT;
			Vector<StringName> names;
			// The class is found by its path of names. For B inside A inside the main class, the
			// walk outward gives [B, A] and stops at the main class, which has no owner. Read
			// backwards from `main_script`, that is A, then B. For the main class itself the list
			// stays empty. The script objects must exist by now, so `_create_subclass_scripts` has
			// to run first.
			for (const Parser::ClassNode *inner = p_datatype.class_type; inner->owner; inner = inner->owner) {
				names.push_back(inner->name);
			}
			Ref<QNRScript> script(main_script);
			for (int i = names.size() - 1; i >= 0; --i) {
				const auto *inner = script->subclasses.find(names[i]);
				FAIL_IF_V(!inner, ZBScriptDataType(), "Parser bug: Cannot locate datatype class.");
				script = Ref<QNRScript>(inner->value());
			}
			type.script_type_ref = script;
			break;
		}
		default: FAIL_NOW_V(ZBScriptDataType(), "Parser bug: converting unresolved type.");
	}
	type.has_type = true;
	if (type.script_type_ref.is_valid()) {
		type.script_type = type.script_type_ref.ptr();
		type.native_type = type.script_type->get_instance_base_type();
		// A script that held itself would never go.
		if (type.script_type == p_owner) {
			type.script_type_ref = Ref<Script>();
		}
	}
	return type;
}

bool ZBScriptCompiler::_is_class_member_property(CodeGenState &codegen, const StringName &p_name) const {
	// A local of the same name hides the property. The implicit functions have no node and count
	// as not static.
	if ((codegen.function_node && codegen.function_node->is_static) || codegen.stack_identifiers.has(p_name)) {
		return false;
	}
	const ZBScriptNativeClass *nc = codegen.script->get_native_base();
	FAIL_IF_V(!nc, false);
	return ClassDB::has_property(nc->get_name(), p_name);
}

// Functions.

// Gives the places in the code where a call begins that leaves out no argument, one, two ...
bool ZBScriptCompiler::_compile_default_arguments(CodeGenState &codegen, const Parser::FunctionNode *p_func, Vector<int> &r_places) {
	// Take three arguments of which the last two have defaults. The places are p0 before the first
	// default, p1 behind it and p2 behind the second. Reversed they are [p2, p1, p0], so the
	// number of arguments left out is the index: with one left out, the call begins at p1 and
	// computes just the last default.
	const int argument_count = p_func->arguments.size(), default_count = p_func->default_values.size();
	if (default_count == 0) {
		return true;
	}
	codegen.emit({ Function::OPCODE_JUMP_TO_DEFAULT_ARGUMENT });
	r_places.push_back(codegen.opcodes.size());
	for (int i = 0; i < default_count; ++i) {
		// Just the sign of the result is looked at, so the expression itself has to store into the
		// argument's slot. Its temporaries start at `argument_count`, behind the arguments, and
		// overwrite none of them.
		if (_parse_expression(codegen, p_func->default_values[i], argument_count, true) < 0) {
			return false;
		}
		// A default becomes what a passed value would have become.
		const int argument = argument_count - default_count + i;
		const ZBScriptDataType type = _zbtype_from_datatype(p_func->argument_types[argument]);
		if (type.kind == ZBScriptDataType::BUILTIN) {
			codegen.emit(
					{ Function::OPCODE_TYPED_ASSIGN_BUILTIN, type.builtin_type, codegen.variable(argument), codegen.variable(argument) });
		}
		r_places.push_back(codegen.opcodes.size());
	}
	r_places.invert();
	return true;
}

Error ZBScriptCompiler::_parse_function(
		QNRScript *p_script, const Parser::ClassNode *p_class, const Parser::FunctionNode *p_func, bool p_for_ready) {
	// The pieces are emitted in the order in which they run: the class's initializer or ready
	// block, the default arguments, then the written body. A null `p_func` leaves just the first.
	CodeGenState codegen;
	codegen.class_node = p_class;
	codegen.script = p_script;
	codegen.function_node = p_func;
	codegen.debug_stack = ScriptDebugger::get_singleton() != nullptr;

	const int argument_count = p_func ? p_func->arguments.size() : 0;
	for (int i = 0; i < argument_count; ++i) {
		codegen.add_stack_identifier(p_func->arguments[i], i);
	}
	// Arguments take slots 0 to count - 1. Three of them make `stack_max` 3; with none the level
	// is -1 and it stays 0.
	codegen.alloc_stack(argument_count - 1);

	const StringName name = p_func ? p_func->name : StringName(p_for_ready ? "_ready" : "_init");
	const bool is_initializer = !p_for_ready && name == "_init";
	if (is_initializer) {
		// An implicit `_init` has to call that of its base itself. `native` is null here when the
		// base is a script, as `_parse_class_level` sets one or the other. The call passes no
		// arguments.
		if (!p_func && p_class->extends_used && p_script->native.is_null()) {
			codegen.emit({ Function::OPCODE_CALL_SUPER, codegen.get_name_map_pos("_init"), 0, codegen.temporary(0) });
		}
		// Stands before the jump of the default arguments, so member initializers run however many
		// arguments were passed.
		if (const Error error = _parse_block(codegen, p_class->initializer, argument_count); error != OK) {
			return error;
		}
	}
	if (name == "_ready" && !p_class->ready->statements.empty()) {
		if (const Error error = _parse_block(codegen, p_class->ready, argument_count); error != OK) {
			return error;
		}
	}
	Vector<int> default_arguments;
	if (p_func) {
		if (!_compile_default_arguments(codegen, p_func, default_arguments)) {
			return ERR_PARSE_ERROR;
		}
		if (const Error error = _parse_block(codegen, p_func->body, argument_count); error != OK) {
			return error;
		}
	}
	// Stops code that runs off the end of the body, and gives jumps that land behind the last
	// statement an instruction to land on.
	codegen.emit({ Function::OPCODE_END });

	Function *function = _make_function(codegen, name, default_arguments);
	p_script->functions[name] = function;
	if (is_initializer) {
		p_script->init_function = function;
	}
	return OK;
}

// Of what has been compiled.
ZBScriptFunction *ZBScriptCompiler::_make_function(
		const CodeGenState &codegen, const StringName &p_name, const Vector<int> &p_default_arguments) const {
	const Parser::FunctionNode *node = codegen.function_node;
	Function *function = memnew(Function);
	function->name = p_name;
	function->source = source;
	function->_script = codegen.script;
	function->_stack_size = codegen.stack_max;
	function->_call_size = codegen.call_max;
	if (node) {
		function->argument_count = node->arguments.size();
		function->_static = node->is_static;
		function->rpc_mode = node->rpc_mode;
		function->_initial_line = node->line;
		for (const Parser::DataType &type : node->argument_types) {
			function->argument_types.push_back(_zbtype_from_datatype(type, codegen.script));
		}
		function->return_type = _zbtype_from_datatype(node->return_type, codegen.script);
	} else {
		function->return_type.has_type = true;
		function->return_type.kind = ZBScriptDataType::BUILTIN;
	}
	// The order of the map does not matter, since a value goes to the position that the code was
	// emitted with. The raw pointers are taken after their vectors are filled; resizing a vector
	// later could leave its pointer stale.
	function->constants.resize(codegen.constant_map.size());
	for (const auto &[value, position] : codegen.constant_map) {
		function->constants.write[position] = value;
	}
	function->_constant_count = function->constants.size();
	function->_constants_ptr = function->constants.ptrw();
	function->global_names.resize(codegen.name_map.size());
	for (const auto &[identifier, position] : codegen.name_map) {
		function->global_names.write[position] = identifier;
	}
	function->_global_names_count = function->global_names.size();
	function->_global_names_ptr = function->global_names.ptr();
	function->default_arguments = p_default_arguments;
	// There is one more place than there are defaults, for the call that leaves nothing out: two
	// defaults give three places and a count of 2. An empty list would give -1, hence the limit.
	function->_default_arg_count = MAX(p_default_arguments.size() - 1, 0);
	function->_default_arg_ptr = function->default_arguments.ptr();
	function->code = codegen.opcodes;
	function->_code_size = function->code.size();
	function->_code_ptr = function->code.ptr();
	function->func_cname = (String(source) + " - " + p_name).utf8();
	function->_func_cname = function->func_cname.get_data();
	if (codegen.debug_stack) {
		function->stack_debug = codegen.stack_debug;
		const String class_name = codegen.class_node->name;
		function->profile.signature = codegen.script->get_path() + "::" + itos(node ? node->body->line : 0) +
				"::" + (class_name.empty() ? class_name : class_name + ".") + p_name;
	}
	return function;
}

// Classes.

void ZBScriptCompiler::_create_subclass_scripts(QNRScript *p_script, const Parser::ClassNode *p_class, bool p_keep_state) {
	// An inner script is taken from `former` when state is kept, else from the orphans, and made
	// new as the last resort. Reuse keeps the same object, so existing references to it stay good.
	HashMap<StringName, Ref<QNRScript>> former = std::exchange(p_script->subclasses, {});
	for (const Parser::ClassNode *inner_class : p_class->subclasses) {
		const String qualified_name = p_script->qualified_name + "::" + inner_class->name;
		Ref<QNRScript> inner;
		if (auto *found = p_keep_state ? former.find(inner_class->name) : nullptr) {
			inner = found->value();
			former.erase(found);
		} else {
			inner = ZBScriptLanguage::get_singleton()->get_orphan_subclass(qualified_name);
		}
		if (inner.is_null()) {
			inner.instance();
		}
		inner->owner_class = p_script;
		inner->qualified_name = qualified_name;
		p_script->subclasses.insert(inner_class->name, inner);
		// Deeper names are built from this one, path::A giving path::A::B, so `qualified_name` has
		// to be set before. With false, deeper levels skip `former` and begin with the orphan
		// lookup.
		_create_subclass_scripts(inner.ptr(), inner_class, false);
	}
	for (const auto &[name, inner] : former) {
		inner->former_owner_class = Ref<QNRScript>(p_script);
	}
}

// Behind those that the base has.
void ZBScriptCompiler::_add_members(QNRScript *p_script, const Parser::ClassNode *p_class) const {
	for (const Parser::ClassNode::Member &variable : p_class->variables) {
		QNRScript::MemberInfo member;
		// `member_indices` already holds the members of a script base. If there are 3, the first
		// variable here gets 3 and the next 4, and the base's indices stay as they are.
		member.index = p_script->member_indices.size();
		member.setter = variable.setter;
		member.getter = variable.getter;
		member.rpc_mode = variable.rpc_mode;
		member.data_type = _zbtype_from_datatype(variable.data_type, p_script);
		PropertyInfo property = member.data_type;
		property.name = variable.identifier;
		const PropertyInfo &exported = variable.export_info;
		if (exported.type == Variant::NIL) {
			property.usage = PROPERTY_USAGE_SCRIPT_VARIABLE;
		} else {
			property.hint = exported.hint;
			property.hint_string = exported.hint_string;
			property.usage = exported.usage;
			// A declared type wins over that of the export, which fills in just where the variable
			// has none.
			if (!member.data_type.has_type) {
				property.type = exported.type;
				property.class_name = exported.class_name;
			}
		}
		p_script->member_properties[variable.identifier] = property;
		p_script->member_indices[variable.identifier] = member;
		p_script->member_names.insert(variable.identifier);
	}

	p_script->member_layout.resize(p_script->member_indices.size());
	for (const auto &[name, member] : p_script->member_indices) {
		p_script->member_layout.write[member.index] = name;
	}
}

// False when there is one of that name already.
bool ZBScriptCompiler::_add_signals(QNRScript *p_script, const Parser::ClassNode *p_class) {
	for (const Parser::ClassNode::Signal &signal : p_class->signals) {
		// The walk begins with the script itself, whose table grows as the loop goes on, so a
		// signal written twice in one class is found too. The base must be set by now.
		for (const QNRScript *script = p_script; script; script = script->base.ptr()) {
			if (script->signals.has(signal.name)) {
				_set_error("Signal '" + signal.name + "' redefined (in current or parent class)", p_class);
				return false;
			}
		}
		if (p_script->native.is_valid() && ClassDB::has_signal(p_script->native->get_name(), signal.name)) {
			_set_error("Signal '" + signal.name + "' redefined (original in native class '" + p_script->native->get_name() + "')", p_class);
			return false;
		}
		Vector<Pair<StringName, Parser::DataType>> arguments = signal.arguments;
		for (int i = 0; i < arguments.size(); ++i) {
			Parser::DataType &type = arguments.write[i].second;
			if (type.kind == Parser::DataType::CLASS && type.class_type) {
				// The tree goes, its name stays.
				type.native_type = type.class_type->name;
				type.class_type = nullptr;
			}
		}
		p_script->signals.insert(signal.name, arguments);
	}
	return true;
}

Error ZBScriptCompiler::_parse_class_level(QNRScript *p_script, const Parser::ClassNode *p_class, bool p_keep_state) {
	// A class that this one needs is compiled first, unless that is what led here.
	const auto need = [&](QNRScript *p_needed, const Parser::ClassNode *p_needed_class) {
		// A class in `parsing_classes` has begun and waits for this one, as when A extends B and B
		// extends A. Going on would never end.
		if (parsed_classes.has(p_needed)) {
			return OK;
		}
		if (parsing_classes.has(p_needed)) {
			_set_error("Cyclic class reference for '" + p_class->name + "'.", p_class);
			return ERR_PARSE_ERROR;
		}
		return _parse_class_level(p_needed, p_needed_class, p_keep_state);
	};

	parsing_classes.insert(p_script);
	// The main class is left out: `compile` starts with it, so it has at least begun when an inner
	// class gets here. While it still waits for its base, `need` would call that a cycle.
	if (p_class->owner && p_class->owner->owner) {
		if (const Error error = need(p_script->owner_class, p_class->owner); error != OK) {
			return error;
		}
	}

	// A reused script still has the tables of its last compile. Left in place, its old signals
	// would count as redefined and its old members could shift the new indices.
	p_script->_retire_functions();
	p_script->native = Ref<ZBScriptNativeClass>();
	p_script->_set_base(Ref<QNRScript>());
	p_script->member_names.clear();
	p_script->constants.clear();
	p_script->member_indices.clear();
	p_script->member_properties.clear();
	p_script->signals.clear();
	p_script->tool = p_class->tool;
	p_script->name = p_class->name;

	const ZBScriptDataType base_type = _zbtype_from_datatype(p_class->base_type);
	if (base_type.kind == ZBScriptDataType::NATIVE) {
		const ZBScriptLanguage *language = ZBScriptLanguage::get_singleton();
		const auto *global = language->globals.find(base_type.native_type);
		const Ref<ZBScriptNativeClass> native =
				global ? Ref<ZBScriptNativeClass>(language->global_array[global->value()]) : Ref<ZBScriptNativeClass>();
		FAIL_IF_V(native.is_null(), ERR_BUG);
		p_script->native = native;
	} else if (base_type.kind == ZBScriptDataType::QNRSCRIPT) {
		const Ref<QNRScript> base = base_type.script_type_ref;
		p_script->_set_base(base);
		if (p_class->base_type.kind == Parser::DataType::CLASS) {
			if (const Error error = need(base.ptr(), p_class->base_type.class_type); error != OK) {
				return error;
			}
		}
		// Must follow `need`, which completes the indices of a base from this tree, and precede
		// `_add_members`, which counts on from them.
		p_script->member_indices = base->member_indices;
	} else {
		_set_error("Parser bug: invalid inheritance.", p_class);
		return ERR_BUG;
	}

	_add_members(p_script, p_class);
	for (const auto &[name, constant] : p_class->constant_expressions) {
		CONTINUE_IF(constant.expression->type != ParseNode::TYPE_CONSTANT);
		p_script->constants.insert(name, static_cast<const Parser::ConstantNode *>(constant.expression)->value);
	}

	if (!_add_signals(p_script, p_class)) {
		return ERR_ALREADY_EXISTS;
	}

	// Marked as done before the inner classes are visited, so that one which extends its outer
	// class, or needs it as its owner, finds it finished instead of reporting a cycle.
	parsed_classes.insert(p_script);
	parsing_classes.erase(p_script);

	for (const Parser::ClassNode *inner_class : p_class->subclasses) {
		const Ref<QNRScript> inner = p_script->subclasses[inner_class->name];
		// An inner class may be done already, as the base of another, or have led here by needing
		// its owner. In that case it goes on once this call returns.
		if (!parsed_classes.has(inner.ptr()) && !parsing_classes.has(inner.ptr())) {
			if (const Error error = _parse_class_level(inner.ptr(), inner_class, p_keep_state); error != OK) {
				return error;
			}
		}
		p_script->constants.insert(inner_class->name, inner);
	}
	return OK;
}

Error ZBScriptCompiler::_parse_class_functions(QNRScript *p_script, const Parser::ClassNode *p_class, bool p_keep_state) {
	bool has_init = false, has_ready = false;
	// In the order of the script, which is that of its list of methods.
	Vector<Parser::FunctionNode *> functions = p_class->functions;
	functions.append_array(p_class->static_functions);
	std::inplace_merge(functions.ptrw(), functions.ptrw() + p_class->functions.size(), functions.ptrw() + functions.size(),
			[](const Parser::FunctionNode *p_a, const Parser::FunctionNode *p_b) { return p_a->line < p_b->line; });
	for (const Parser::FunctionNode *function : functions) {
		has_init |= function->name == "_init";
		has_ready |= function->name == "_ready";
		if (const Error error = _parse_function(p_script, p_class, function); error != OK) {
			return error;
		}
	}
	if (!has_init) {
		if (const Error error = _parse_function(p_script, p_class, nullptr); error != OK) {
			return error;
		}
	}
	if (!has_ready && !p_class->ready->statements.empty()) {
		if (const Error error = _parse_function(p_script, p_class, nullptr, true); error != OK) {
			return error;
		}
	}
	for (const Parser::ClassNode *inner_class : p_class->subclasses) {
		const Ref<QNRScript> inner = p_script->subclasses[inner_class->name];
		if (const Error error = _parse_class_functions(inner.ptr(), inner_class, p_keep_state); error != OK) {
			return error;
		}
	}
	// Reached once the inner classes have succeeded too, so an error inside one of them returns
	// before the outer classes are marked.
	p_script->valid = true;
	return OK;
}

Error ZBScriptCompiler::compile(const Parser *p_parser, QNRScript *p_script, bool p_keep_state) {
	err_line = -1;
	error = "";
	parser = p_parser;
	main_script = p_script;
	const ParseNode *root = parser->get_parse_tree();
	FAIL_IF_V(root->type != ZBScriptParser::Node::TYPE_CLASS, ERR_INVALID_DATA);
	const Parser::ClassNode *main_class = static_cast<const Parser::ClassNode *>(root);
	source = p_script->get_path();
	p_script->qualified_name = p_script->script_path;
	_create_subclass_scripts(p_script, main_class, p_keep_state);
	p_script->owner_class = nullptr;
	Error error = _parse_class_level(p_script, main_class, p_keep_state);
	if (error == OK) {
		error = _parse_class_functions(p_script, main_class, p_keep_state);
	}
	// Runs after a failure as well, and is told of it. `error` is the local result here, not the
	// member that holds the message.
	p_script->_follow_new_members(error != OK);
	if (!p_script->subclasses.empty()) {
		ZBScriptLanguage::get_singleton()->hold_file(Ref<QNRScript>(p_script));
	}
	return error;
}
