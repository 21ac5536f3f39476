/*
 * Decides which function a call or constructor in a shader refers to and gives the call node its
 * return type. Signatures of built-in functions come from a table, reached through a hash index
 * that is built on first use. Validation tries the built-in signatures in table order, then the
 * shader's own functions, and takes the first one that the arguments fit. Constant arguments are
 * replaced by ones of the parameter's type only after a signature has been accepted, so a rejected
 * call keeps its arguments.
 */
#include "servers/visual/shader_language/shader_language_builtins.h"

// Leads from a name to its signatures. They don't all lie together, and their order counts: each knows the next one of its name.
struct BuiltinIndex {
	// Probing stops at a free place, so there must be fewer different names than places; otherwise
	// the search for an unknown name would never end.
	static constexpr int SIZE = 256;
	static constexpr int16_t NONE = -1;

	struct Place {
		uint32_t hash = 0;
		int16_t first = NONE;
		int16_t last = NONE;
	};

	Place places[SIZE];
	// Indexed by signature, not by place. If signatures 4, 5 and 9 share a name, first is 4 and
	// the links run 4 to 5, 5 to 9, 9 to NONE.
	int16_t next_of_same_name[builtin_table::SIGNATURE_COUNT];

	// Where the name is or would be.
	template <typename T>
	int find_place(uint32_t p_hash, const T &p_name) const {
		uint32_t place = p_hash % SIZE;
		// Linear probing, which wraps from place 255 to 0. Names are compared only when the full
		// hashes agree.
		while (places[place].first != NONE && (places[place].hash != p_hash || !(p_name == builtin_signatures[places[place].first].name))) {
			place = (place + 1) % SIZE;
		}
		return int(place);
	}

	BuiltinIndex() {
		for (int16_t i = 0; i < builtin_table::SIGNATURE_COUNT; ++i) {
			next_of_same_name[i] = NONE;
			const char *name = builtin_signatures[i].name;
			// Has to give the same value as StringName::hash(), which find_first() searches with.
			const uint32_t hash = String::hash(name);
			Place &place = places[find_place(hash, String(name))];
			if (place.first == NONE) {
				place = { hash, i, i };
			} else {
				// The link written here belongs to an earlier signature, so its reset to NONE is
				// already done and can't wipe it out.
				next_of_same_name[place.last] = i;
				place.last = i;
			}
		}
	}

	// NONE when no built-in function has the name.
	int find_first(const StringName &p_name) const { return places[find_place(p_name.hash(), p_name)].first; }
};

static const BuiltinIndex &get_index() {
	static const BuiltinIndex index;
	return index;
}

void ShaderLanguage::get_builtin_funcs(List<String> *r_names) {
	// Places lie in hash order; the set hands the names out sorted.
	Set<String> names;
	for (const BuiltinIndex::Place &place : get_index().places) {
		if (place.first != BuiltinIndex::NONE) {
			names.insert(builtin_signatures[place.first].name);
		}
	}
	for (const String &name : names) {
		r_names->push_back(name);
	}
}

// Constants also go where a number of another kind is expected that can hold them. Nothing fits where no argument is expected, not even
// a call without a result.
bool ShaderLanguage::_fits(const Node *p_argument, DataType p_type) {
	// An int constant 1 fits float and uint, but -1 fits only int and float. Variables need the
	// exact type.
	return (p_argument->get_datatype() == p_type && p_type != TYPE_VOID) ||
			(p_argument->type == Node::TYPE_CONSTANT && _cast_constant(static_cast<const ConstantNode *>(p_argument), p_type));
}

void ShaderLanguage::_convert_argument(OperatorNode *p_func, int p_index, DataType p_type) {
	// Argument 0 is the function's name, hence the + 1. The caller must have checked _fits(): a
	// differing type then means a scalar constant, which the cast below relies on.
	const Node *argument = p_func->arguments[p_index + 1];
	if (argument->get_datatype() != p_type) {
		ConstantNode::Value value;
		_cast_constant(static_cast<const ConstantNode *>(argument), p_type, &value);
		p_func->arguments.write[p_index + 1] = _new_constant(p_type, value);
	}
}

bool ShaderLanguage::_check_builtin_out_arguments(const BlockNode *p_block, const OperatorNode *p_func, const StringName &p_name) {
	for (const BuiltinOutArgument &out : builtin_out_arguments) {
		// The table goes by name alone, so an entry may point past the end of a shorter overload's
		// arguments.
		if (out.argument >= p_func->arguments.size() - 1 || !(p_name == out.name)) {
			continue;
		}
		const Node *argument = p_func->arguments[out.argument + 1];
		const String description = "Argument " + itos(out.argument + 1) + " of function '" + p_name + "' ";
		if (argument->type != Node::TYPE_VARIABLE) {
			return _record_error(description + "is not a variable");
		}
		Identifier identifier;
		_find_identifier(p_block, BuiltIns(), static_cast<const VariableNode *>(argument)->name, &identifier);
		if (identifier.kind != IDENTIFIER_KIND_LOCAL && identifier.kind != IDENTIFIER_KIND_ARGUMENT) {
			return _record_error(description + "can only take a local variable");
		}
	}
	return true;
}

// Finds what a call or constructor means, converts its constant arguments and sets its type. Not every failure is recorded here.
bool ShaderLanguage::_validate_function_call(const BlockNode *p_block, OperatorNode *p_func) {
	FAIL_IF_V(p_func->op != OP_CALL && p_func->op != OP_CONSTRUCT, false);
	FAIL_IF_V(p_func->arguments[0]->type != Node::TYPE_VARIABLE, false);
	const StringName name = static_cast<const VariableNode *>(p_func->arguments[0])->name;
	// Points into the vector's own storage, which writing may move. Don't read it after
	// _convert_argument().
	Node *const *arguments = p_func->arguments.ptr() + 1;
	const int count = p_func->arguments.size() - 1;

	bool is_builtin = false;
	const BuiltinSignature *unsupported = nullptr;
	const BuiltinIndex &index = get_index();
	// The limit keeps argument_types[count] below at index 4 or less. Longer calls skip the
	// built-in functions altogether.
	for (int i = count <= 4 ? index.find_first(name) : BuiltinIndex::NONE; i != BuiltinIndex::NONE; i = index.next_of_same_name[i]) {
		const BuiltinSignature &signature = builtin_signatures[i];
		if (signature.scope != active_call_scope) {
			continue;
		}
		is_builtin = true;
		int fitting = 0;
		// Unused parameters are TYPE_VOID, which nothing fits, so a call with too many arguments
		// stops here as well.
		while (fitting < count && _fits(arguments[fitting], signature.argument_types[fitting])) {
			++fitting;
		}
		if (fitting < count) {
			continue;
		}
		if (signature.gles3_only && _is_using_gles2()) {
			// Only remembered, since a later signature may fit and be supported.
			unsupported = &signature;
			continue;
		}
		// All arguments fit, but the signature expects more of them.
		if (signature.argument_types[count] != TYPE_VOID) {
			continue;
		}
		if (!_check_builtin_out_arguments(p_block, p_func, name)) {
			return false;
		}
		// The first fit wins: a constant 1 fits both a float and an int overload, and the one
		// earlier in the table is taken.
		for (int j = 0; j < count; ++j) {
			_convert_argument(p_func, j, signature.argument_types[j]);
		}
		p_func->return_type = signature.return_type;
		return true;
	}

	if (unsupported) {
		Vector<String> types;
		for (int i = 0; i < count; ++i) {
			types.push_back(get_datatype_name(unsupported->argument_types[i]));
		}
		return _record_error("Built-in function \"" + name + "(" + String(", ").join(types) +
				")\" is only supported on the GLES3 backend, but your project is using GLES2.");
	}
	// A built-in name in the active scope ends the search here, so a shader function of the same
	// name isn't considered.
	if (is_builtin) {
		Vector<String> types;
		for (int i = 0; i < count; ++i) {
			// The sign tells why an argument such as -1 didn't fit a uint parameter.
			const bool is_negative = arguments[i]->type == Node::TYPE_CONSTANT && arguments[i]->get_datatype() == TYPE_INT &&
					static_cast<const ConstantNode *>(arguments[i])->values[0].sint < 0;
			types.push_back((is_negative ? "-" : "") + get_datatype_name(arguments[i]->get_datatype()));
		}
		return _record_error("Invalid arguments for built-in function: " + name + "(" + String(",").join(types) + ")");
	}

	if (name == current_function_name) {
		return _record_error("Recursion is not allowed");
	}
	for (const ShaderNode::Function &entry : shader->functions) {
		if (entry.name != name) {
			continue;
		}
		if (!entry.source_callable) {
			return _record_error("Function '" + name + " can't be called from source code.");
		}
		const Vector<FunctionNode::Argument> &parameters = entry.function->arguments;
		// Comparing the counts first keeps parameters[i] within bounds.
		bool is_match = parameters.size() == count;
		for (int i = 0; is_match && i < count; ++i) {
			is_match = _fits(arguments[i], parameters[i].type);
		}
		if (is_match) {
			for (int i = 0; i < count; ++i) {
				_convert_argument(p_func, i, parameters[i].type);
			}
			p_func->return_type = entry.function->return_type;
			return true;
		}
	}
	// Nothing is recorded on this path; the caller learns only that no function matched.
	return false;
}
