/*
 * Writes expressions as GLSL by recursion: `_dump_node_code` picks a writer by node type, and
 * operators come back to it through `_write_operand` and `_write_list`. Writing also records:
 * names set the caller's flags, add defines and note the varyings and uniforms in use, so a node
 * that is not written leaves no trace. `p_assigning` travels down to the name that an assignment
 * changes. `current_function` has to hold the stage beforehand, as both the text and the records
 * depend on it.
 */
#include "drivers/gles_common/shader_compiler.h"
#include "servers/visual/shader_language/shader_language_types.h"

#include <charconv>
#include <string_view>

using Operator = ShaderLanguage::Operator;

// Relies on the enum keeping all assignments side by side, from the plain one to the one with
// exclusive or.
static bool _is_assignment(Operator p_op) { return p_op >= ShaderLanguage::OP_ASSIGN && p_op <= ShaderLanguage::OP_ASSIGN_BIT_XOR; }

static bool _is_prefix(Operator p_op) {
	switch (p_op) {
		case ShaderLanguage::OP_NOT:
		case ShaderLanguage::OP_NEGATE:
		case ShaderLanguage::OP_BIT_INVERT:
		case ShaderLanguage::OP_INCREMENT:
		case ShaderLanguage::OP_DECREMENT: return true;
		default: return false;
	}
}

// `p_assigning` says that the expression is written to, and `p_parenthesize` matters to operators
// only.
void ShaderCompiler::_dump_node_code(const Node *p_node, int p_level, TextBuffer &r_text, bool p_assigning, bool p_parenthesize) {
	switch (p_node->type) {
		case Node::TYPE_CONTROL_FLOW:
			_write_control_flow(static_cast<const ShaderLanguage::ControlFlowNode *>(p_node), p_level, r_text);
			break;
		case Node::TYPE_VARIABLE_DECLARATION:
			_write_variable_declaration(static_cast<const ShaderLanguage::VariableDeclarationNode *>(p_node), true, r_text);
			break;
		case Node::TYPE_ARRAY_DECLARATION:
			_write_array_declaration(static_cast<const ShaderLanguage::ArrayDeclarationNode *>(p_node), true, r_text);
			break;
		case Node::TYPE_VARIABLE: _write_name(static_cast<const ShaderLanguage::VariableNode *>(p_node)->name, p_assigning, r_text); break;
		case Node::TYPE_ARRAY: {
			const ShaderLanguage::ArrayNode *array = static_cast<const ShaderLanguage::ArrayNode *>(p_node);
			_write_name(array->name, p_assigning, r_text);
			if (array->call_expression) {
				// The call comes with all that follows it in the source: parentheses would part it from the name.
				r_text.append(".");
				// `a.length() + 1` arrives as one sum after the dot. It has to become
				// `m_a.length()+1`, not `m_a.(length()+1)`.
				_dump_node_code(array->call_expression, p_level, r_text, false, false);
			} else {
				r_text.append("[");
				// Writing to an element only reads its index, so `p_assigning` is not handed on.
				_dump_node_code(array->index_expression, p_level, r_text);
				r_text.append("]");
			}
			break;
		}
		case Node::TYPE_MEMBER: {
			const ShaderLanguage::MemberNode *member = static_cast<const ShaderLanguage::MemberNode *>(p_node);
			// The dot binds tighter than a sign, hence an owner like `-v` comes out in
			// parentheses. Writing to a member writes to its owner.
			_write_operand(member->owner, true, p_assigning, r_text);
			r_text.append(".");
			// GLSL wants all letters to be of one set.
			const String name = member->name;
			for (int i = 0; i < name.length(); ++i) {
				// `rgz` becomes `xyz`: `r` is found at 0 and `g` at 1, while `z` is not found and
				// stays.
				const size_t colour = std::u16string_view(u"rgba").find(name[i]);
				r_text.append(colour == std::u16string_view::npos ? name[i] : CharType(u"xyzw"[colour]));
			}
			break;
		}
		case Node::TYPE_CONSTANT: _write_constant(static_cast<const ShaderLanguage::ConstantNode *>(p_node), r_text); break;
		case Node::TYPE_OPERATOR: _write_operator(static_cast<const OperatorNode *>(p_node), p_assigning, p_parenthesize, r_text); break;
		// These are no expressions, and nothing is written for them.
		case Node::TYPE_SHADER:
		case Node::TYPE_FUNCTION:
		case Node::TYPE_BLOCK: break;
	}
}

void ShaderCompiler::_write_name(const StringName &p_name, bool p_assigning, TextBuffer &r_text) {
	// Only writes set this flag, but they also set the one for usage below.
	if (p_assigning) {
		if (const auto *flag = hooks->write_flag_targets.find(p_name)) {
			*flag->value() = true;
		}
	}
	if (const CharString *line = tables->builtin_defines.getptr(p_name)) {
		_add_define(*line);
	}
	if (const auto *flag = hooks->usage_flag_targets.find(p_name)) {
		*flag->value() = true;
	}
	// Added up with `|=`, so a later name or stage never takes back what an earlier one has set.
	if (p_name == "TIME") {
		out->vertex_uses_time |= current_function == "vertex";
		out->fragment_uses_time |= current_function == "fragment" || current_function == "light";
	} else if (p_name == "WORLD_MATRIX") {
		out->fragment_uses_world_matrix |= current_function != "vertex";
	}
	// Holds for `fragment`, `light` and the functions and constants written for them.
	// `_count_varying_components` reads the set after the walk.
	if (current_function != "vertex" && parser.get_shader()->varyings.has(p_name)) {
		used_varyings.insert(p_name);
	}
	if (current_function == "vertex" && parser.get_shader()->uniforms.has(p_name)) {
		out->vertex_uniforms.insert(p_name);
	}
	// A name without an entry in the table is taken for one of the shader's own and gets the
	// prefix.
	const String *text = tables->builtin_renames.getptr(p_name);
	r_text.append(text ? *text : make_identifier(p_name));
}

// Operands of stronger operators. Most expressions bring their own parentheses.
void ShaderCompiler::_write_operand(const Node *p_node, bool p_is_base, bool p_assigning, TextBuffer &r_text) {
	// `OP_MAX` stands for "no operator" here, and neither test below matches it.
	const Operator op = p_node->type == Node::TYPE_OPERATOR ? static_cast<const OperatorNode *>(p_node)->op : ShaderLanguage::OP_MAX;
	// Assignments are written bare and bind weakest, so they need parentheses in any operand:
	// `(a=b)*2`. A prefix needs them only where something follows that binds tighter, as in
	// `(-v).x`.
	const bool needs_parentheses = _is_assignment(op) || (p_is_base && _is_prefix(op));
	r_text.append(needs_parentheses ? "(" : "");
	_dump_node_code(p_node, 0, r_text, p_assigning);
	r_text.append(needs_parentheses ? ")" : "");
}

void ShaderCompiler::_write_list(
		const Vector<Node *> &p_nodes, int p_first, TextBuffer &r_text, const ShaderLanguage::FunctionNode *p_function) {
	for (int i = p_first; i < p_nodes.size(); ++i) {
		r_text.append(i > p_first ? ", " : "");
		// In a call the nodes begin with the callee, so node 1 belongs to the function's argument
		// 0. Arguments for `out` and `inout` count as written; without a function all count as
		// read.
		const bool is_written = p_function && p_function->arguments[i - p_first].qualifier != ShaderLanguage::QUALIFIER_IN;
		_dump_node_code(p_nodes[i], 0, r_text, is_written);
	}
}

// The callee is one of the four: `texture(s, uv, b)` has three arguments of its own.
bool ShaderCompiler::_has_level_for_bias(const OperatorNode *p_call) const {
	return p_call->arguments.size() == 4 && current_function == "vertex";
}

void ShaderCompiler::_write_function_name(const OperatorNode *p_call, const StringName &p_name, TextBuffer &r_text) {
	if (builtin_function_names.has(p_name)) {
		r_text.append(p_name);
		const bool is_texture = p_name == "texture" || p_name == "textureProj";
		// In the vertex stage `texture(s, uv, b)` becomes `textureLod(s, uv, b)`, with the bias as
		// the level.
		r_text.append(is_texture && _has_level_for_bias(p_call) ? "Lod" : "");
		return;
	}
	// Remembered once each, for `_write_constants` to write the functions after the constants.
	if (is_in_constants && !functions_of_constants.has(p_name)) {
		functions_of_constants.push_back(p_name);
	}
	r_text.append(make_identifier(p_name));
}

void ShaderCompiler::_write_operator(const OperatorNode *p_operator, bool p_assigning, bool p_parenthesize, TextBuffer &r_text) {
	const Vector<Node *> &arguments = p_operator->arguments;
	const Operator op = p_operator->op;
	if (_is_prefix(op)) {
		// The blank keeps signs apart: `a - -b`.
		r_text.append(op == ShaderLanguage::OP_NOT || op == ShaderLanguage::OP_BIT_INVERT ? "" : " ");
		r_text.append(ShaderLanguage::get_operator_text(op));
		// Increment and decrement change their operand; the other prefixes just read it.
		_write_operand(arguments[0], false, op == ShaderLanguage::OP_INCREMENT || op == ShaderLanguage::OP_DECREMENT, r_text);
		return;
	}
	if (_is_assignment(op)) {
		// No parentheses here, as a whole statement needs none; `_write_operand` adds them where
		// the assignment is part of something larger.
		_dump_node_code(arguments[0], 0, r_text, true);
		r_text.append(ShaderLanguage::get_operator_text(op));
		_dump_node_code(arguments[1], 0, r_text, p_assigning);
		return;
	}
	switch (op) {
		case ShaderLanguage::OP_POST_INCREMENT:
		case ShaderLanguage::OP_POST_DECREMENT:
			// What follows an operand binds tighter than a prefix before it, so it counts as a
			// base.
			_write_operand(arguments[0], true, true, r_text);
			r_text.append(ShaderLanguage::get_operator_text(op));
			break;
		case ShaderLanguage::OP_CALL:
		case ShaderLanguage::OP_CONSTRUCT: {
			FAIL_IF(arguments[0]->type != Node::TYPE_VARIABLE);
			const StringName &name = static_cast<const ShaderLanguage::VariableNode *>(arguments[0])->name;
			// A vec3 derivative becomes `vec3(0.0)`, one number filling all components. The
			// arguments are dropped, and the names in them are not recorded as used.
			if (current_function == "vertex" && _is_derivative(name)) {
				// GLSL has derivatives only between neighbouring pixels.
				_write_type(p_operator->return_type, r_text);
				r_text.append("(0.0)");
				break;
			}
			// Looked up for the qualifiers of its arguments, which only the shader's own functions
			// have in the tree.
			const ShaderNode::Function *function = builtin_function_names.has(name) ? nullptr : _find_function(name);
			_write_function_name(p_operator, name, r_text);
			r_text.append("(");
			_write_list(arguments, 1, r_text, function ? function->function : nullptr);
			r_text.append(")");
			break;
		}
		case ShaderLanguage::OP_INDEX:
			_write_operand(arguments[0], true, p_assigning, r_text);
			// On a matrix the index picks a column and may be any expression.
			if (is_matrix_type(arguments[0]->get_datatype())) {
				r_text.append("[");
				_dump_node_code(arguments[1], 0, r_text);
				r_text.append("]");
			} else {
				// The index is always a constant. Written as one, a component of a new vector crashes a common driver where it decides an
				// `if`.
				r_text.append(".");
				// `v[2]` becomes `v.z`. The index has to be less than the vector's size.
				r_text.append("xyzw"[static_cast<const ShaderLanguage::ConstantNode *>(arguments[1])->values[0].uint]);
			}
			break;
		case ShaderLanguage::OP_SELECT_IF:
			// The choice binds weaker than most operators, so it always brings its parentheses.
			r_text.append("(");
			_write_operand(arguments[0], false, false, r_text);
			r_text.append("?");
			_write_operand(arguments[1], false, false, r_text);
			r_text.append(":");
			_write_operand(arguments[2], false, false, r_text);
			r_text.append(")");
			break;
		default:
			// Parentheses around each operation keep the tree's order whatever GLSL's precedence
			// is: `a * (b + c)` becomes `(a*(b+c))`.
			r_text.append(p_parenthesize ? "(" : "");
			if (p_parenthesize) {
				_write_operand(arguments[0], false, false, r_text);
			} else {
				// Only the leftmost operand touches the dot before it, so the wish for no
				// parentheses goes down on the left alone; the right operand keeps its own.
				_dump_node_code(arguments[0], 0, r_text, false, false);
			}
			r_text.append(ShaderLanguage::get_operator_text(op));
			_write_operand(arguments[1], false, false, r_text);
			r_text.append(p_parenthesize ? ")" : "");
			break;
	}
}

// `a__b` becomes `m_a_dus_b`. The second pass catches pairs that the prefix or the first pass
// makes: `_a` gives `m__a`, then `m_dus_a`, and `a___b` gives `m_a_dus__b`, then `m_a_dus_dus_b`.
String ShaderCompiler::make_identifier(const StringName &p_name) {
	// GLSL keeps names with two underscores in a row for itself.
	return ("m_" + String(p_name).replace("__", "_dus_")).replace("__", "_dus_");
}

void ShaderCompiler::_write_precision(ShaderLanguage::DataPrecision p_precision, ShaderLanguage::DataType p_type, TextBuffer &r_text) {
	// GLSL has none for truth values.
	if (p_precision != ShaderLanguage::PRECISION_DEFAULT && p_type > ShaderLanguage::TYPE_BVEC4) {
		r_text.append(ShaderLanguage::get_precision_name(p_precision));
		r_text.append(" ");
	}
}

void ShaderCompiler::_write_type(ShaderLanguage::DataType p_type, TextBuffer &r_text) {
	// OpenGL on a desktop has no external textures; the picture comes in an ordinary one.
	r_text.append(SHADER_DATA_TYPES[p_type == ShaderLanguage::TYPE_SAMPLEREXT ? ShaderLanguage::TYPE_SAMPLER2D : p_type].name);
}

void ShaderCompiler::_write_float(float p_number, TextBuffer &r_text) {
	// GLSL has no literals for infinity or NaN, so divisions stand for them.
	if (!std::isfinite(p_number)) {
		r_text.append(std::isnan(p_number) ? "(0.0/0.0)" : p_number > 0 ? "(1.0/0.0)" : "(-1.0/0.0)");
		return;
	}
	// As many digits as it takes to tell it from its neighbours.
	char text[32];
	// `to_chars` puts no zero at the end, so the length comes from the pointer it returns.
	const std::string_view digits(text, std::to_chars(text, std::end(text), p_number).ptr - text);
	r_text.append(text, int(digits.size()));
	// 1 is printed as `1`, which GLSL would take for an integer, so it becomes `1.0`. `0.5` and
	// `1e+10` stay as they are.
	r_text.append(digits.find_first_of(".e") == std::string_view::npos ? ".0" : "");
}

void ShaderCompiler::_write_constant(const ShaderLanguage::ConstantNode *p_constant, TextBuffer &r_text) {
	const ShaderDataType &type = SHADER_DATA_TYPES[p_constant->datatype];
	// Types without components have no value to write.
	FAIL_IF(type.component_count == 0);
	const bool is_scalar = type.component_count == 1;
	if (!is_scalar) {
		r_text.append(type.name);
		r_text.append("(");
	}
	for (int i = 0; i < type.component_count; ++i) {
		const ShaderLanguage::ConstantNode::Value value = p_constant->values[i];
		r_text.append(i > 0 ? "," : "");
		switch (type.scalar) {
			case ShaderLanguage::TYPE_BOOL: r_text.append(value.boolean ? "true" : "false"); break;
			case ShaderLanguage::TYPE_INT:
				// Keeps a minus in front from joining the sign into `--`. Inside a constructor a
				// bracket or comma already stands between them.
				r_text.append(is_scalar && value.sint < 0 ? " " : "");
				r_text.append_int(value.sint);
				break;
			case ShaderLanguage::TYPE_UINT:
				r_text.append_int(value.uint);
				r_text.append("u");
				break;
			default:
				// `signbit` also finds negative zero, which is printed with a sign but is not less
				// than 0.
				r_text.append(is_scalar && std::signbit(value.real) ? " " : "");
				_write_float(value.real, r_text);
				break;
		}
	}
	if (!is_scalar) {
		r_text.append(")");
	}
}
