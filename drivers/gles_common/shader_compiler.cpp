#include "drivers/gles_common/shader_compiler.h"

#include "servers/visual/shader_language/shader_language_types.h"
#include "servers/visual/shader_language/shader_types.h"

using Operator = ShaderLanguage::Operator;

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

static void _indent(int p_level, TextBuffer &r_text) {
	for (int i = 0; i < p_level; ++i) {
		r_text.append('\t');
	}
}

ShaderCompiler::ShaderCompiler() {
	List<String> names;
	ShaderLanguage::get_builtin_funcs(&names);
	for (const String &name : names) {
		builtin_function_names.insert(name);
	}
}

Error ShaderCompiler::compile_shader(
		VisualServer::ShaderMode p_mode, const String &p_code, const CompileHooks &p_hooks, const String &p_path, GeneratedShader &r_out) {
	ShaderTypes *types = ShaderTypes::get_singleton();
	const Error err = parser.compile_source(p_code, types->get_functions(p_mode), types->get_modes(p_mode), types->get_types());
	if (err != OK) {
		parser.report_error(p_path);
		return err;
	}
	out = &r_out;
	hooks = &p_hooks;
	tables = &mode_tables[p_mode];
	current_function = StringName();
	true_constants.clear();
	functions_of_constants.clear();
	_dump_shader(parser.get_shader());
	return OK;
}

void ShaderCompiler::_add_define(const CharString &p_line) {
	if (!out->define_lines.has(p_line)) {
		out->define_lines.push_back(p_line);
	}
}

// The shader as a whole.

void ShaderCompiler::_dump_shader(const ShaderNode *p_shader) {
	for (const StringName &mode : p_shader->render_modes) {
		if (const CharString *line = tables->mode_defines.getptr(mode)) {
			_add_define(*line);
		}
		if (const auto *flag = hooks->mode_flag_targets.find(mode)) {
			*flag->value() = true;
		}
		if (const auto *value = hooks->mode_value_targets.find(mode)) {
			*value->value().first = value->value().second;
		}
	}

	TextBuffer vertex_globals;
	TextBuffer fragment_globals;
	_write_uniforms(p_shader, vertex_globals, fragment_globals);
	for (const auto &[name, varying] : p_shader->varyings) {
		_write_varying(name, varying, vertex_globals, fragment_globals);
	}
	// `fragment` and `light` share their globals.
	Set<StringName> emitted_in_vertex;
	Set<StringName> emitted_in_fragment;
	const auto write_stage = [&](const char *p_name, TextBuffer &r_globals, Set<StringName> &r_emitted) {
		current_function = p_name;
		const ShaderNode::Function *function = _find_function(p_name);
		if (!function) {
			return String();
		}
		_dump_function_deps(function, r_globals, r_emitted);
		TextBuffer body;
		_write_block(function->function->body, 1, body);
		return body.take();
	};
	current_function = "vertex";
	_write_constants(p_shader, vertex_globals, emitted_in_vertex);
	out->vertex_body = write_stage("vertex", vertex_globals, emitted_in_vertex);
	current_function = "fragment";
	_write_constants(p_shader, fragment_globals, emitted_in_fragment);
	out->fragment_body = write_stage("fragment", fragment_globals, emitted_in_fragment);
	out->light_body = write_stage("light", fragment_globals, emitted_in_fragment);
	out->vertex_globals = vertex_globals.take();
	out->fragment_globals = fragment_globals.take();
}

void ShaderCompiler::_write_uniforms(const ShaderNode *p_shader, TextBuffer &r_vertex_globals, TextBuffer &r_fragment_globals) {
	Vector<Pair<StringName, ShaderNode::Uniform>> values;
	int sampler_count = 0;
	for (const auto &[name, uniform] : p_shader->uniforms) {
		hooks->uniforms_out->insert(name, uniform);
		sampler_count += uniform.texture_index >= 0;
	}
	values.resize(p_shader->uniforms.size() - sampler_count);
	out->sampler_names.resize(sampler_count);
	out->sampler_types.resize(sampler_count);
	out->sampler_hints.resize(sampler_count);
	for (const auto &[name, uniform] : p_shader->uniforms) {
		if (uniform.texture_index < 0) {
			values.write[uniform.value_index] = { name, uniform };
			continue;
		}
		const String identifier = make_identifier(name);
		out->sampler_names.write[uniform.texture_index] = identifier;
		out->sampler_types.write[uniform.texture_index] = uniform.type;
		out->sampler_hints.write[uniform.texture_index] = uniform.hint;
		for (TextBuffer *globals : { &r_vertex_globals, &r_fragment_globals }) {
			globals->append("uniform ");
			_write_precision(uniform.precision, uniform.type, *globals);
			_write_type(uniform.type, *globals);
			globals->append(" ");
			globals->append(identifier);
			globals->append(";\n");
		}
	}
	if (!values.empty()) {
		_write_values(values, r_vertex_globals, r_fragment_globals);
	}
}

// The rules of std140: vectors of three take the room of four, but a number fits behind them; columns of matrices start anew.
static uint32_t _get_size(ShaderLanguage::DataType p_type) {
	return is_matrix_type(p_type) ? 16 * get_index_count(p_type) : 4 * SHADER_DATA_TYPES[p_type].component_count;
}

static uint32_t _get_alignment(ShaderLanguage::DataType p_type) {
	const int count = SHADER_DATA_TYPES[p_type].component_count;
	return is_matrix_type(p_type) || count > 2 ? 16 : 4 * count;
}

static uint32_t _align(uint32_t p_offset, uint32_t p_alignment) { return (p_offset + p_alignment - 1) & ~(p_alignment - 1); }

void ShaderCompiler::_write_values(
		const Vector<Pair<StringName, ShaderNode::Uniform>> &p_values, TextBuffer &r_vertex_globals, TextBuffer &r_fragment_globals) {
	_add_define("#define USE_MATERIAL\n");
	TextBuffer members;
	uint32_t offset = 0;
	for (const auto &[name, uniform] : p_values) {
		_write_precision(uniform.precision, uniform.type, members);
		_write_type(uniform.type, members);
		members.append(" ");
		members.append(make_identifier(name));
		members.append(";\n");
		offset = _align(offset, _get_alignment(uniform.type));
		out->material_offsets.push_back(offset);
		offset += _get_size(uniform.type);
	}
	out->material_members = members.take();
	// Drivers differ in how far they round it up.
	out->material_block_size = _align(offset, 16) + 16;
}

void ShaderCompiler::_write_varying(
		const StringName &p_name, const ShaderNode::Varying &p_varying, TextBuffer &r_vertex_globals, TextBuffer &r_fragment_globals) {
	for (TextBuffer *globals : { &r_vertex_globals, &r_fragment_globals }) {
		globals->append(p_varying.interpolation == ShaderLanguage::INTERPOLATION_FLAT ? "flat " : "");
		globals->append(globals == &r_vertex_globals ? "out " : "in ");
		_write_precision(p_varying.precision, p_varying.type, *globals);
		_write_type(p_varying.type, *globals);
		globals->append(" ");
		globals->append(make_identifier(p_name));
		if (p_varying.array_size > 0) {
			globals->append("[");
			globals->append_int(p_varying.array_size);
			globals->append("]");
		}
		globals->append(";\n");
	}
}

void ShaderCompiler::_write_constants(const ShaderNode *p_shader, TextBuffer &r_globals, Set<StringName> &r_emitted) {
	functions_of_constants.clear();
	is_in_constants = true;
	for (const ShaderNode::Constant &constant : p_shader->ordered_constants) {
		// The language also takes uniforms and functions of the shader for constant, GLSL doesn't.
		const bool is_constant = _is_constant(constant.initializer);
		if (is_constant) {
			true_constants.insert(constant.name);
			r_globals.append("const ");
			_write_declared_type(constant.precision, constant.type, r_globals);
		} else {
			r_globals.append("#define ");
		}
		r_globals.append(make_identifier(constant.name));
		r_globals.append(is_constant ? "=" : " (");
		_dump_node_code(constant.initializer, 0, r_globals);
		r_globals.append(is_constant ? ";\n" : ")\n");
	}
	is_in_constants = false;
	for (const StringName &name : functions_of_constants) {
		_dump_function(name, r_globals, r_emitted);
	}
}

static bool _is_derivative(const StringName &p_function) { return p_function == "dFdx" || p_function == "dFdy" || p_function == "fwidth"; }

bool ShaderCompiler::_is_constant(const Node *p_node) const {
	switch (p_node->type) {
		case Node::TYPE_CONSTANT: return true;
		case Node::TYPE_VARIABLE: return true_constants.has(static_cast<const ShaderLanguage::VariableNode *>(p_node)->name);
		case Node::TYPE_MEMBER: return _is_constant(static_cast<const ShaderLanguage::MemberNode *>(p_node)->owner);
		case Node::TYPE_OPERATOR: break;
		default: return false;
	}
	const OperatorNode *op = static_cast<const OperatorNode *>(p_node);
	const bool has_callee = op->op == ShaderLanguage::OP_CALL || op->op == ShaderLanguage::OP_CONSTRUCT;
	if (has_callee) {
		const StringName &name = static_cast<const ShaderLanguage::VariableNode *>(op->arguments[0])->name;
		if (!builtin_function_names.has(name) || _is_derivative(name)) {
			return false;
		}
	}
	for (int i = has_callee; i < op->arguments.size(); ++i) {
		if (!_is_constant(op->arguments[i])) {
			return false;
		}
	}
	return true;
}

const ShaderCompiler::ShaderNode::Function *ShaderCompiler::_find_function(const StringName &p_name) const {
	for (const ShaderNode::Function &function : parser.get_shader()->functions) {
		if (function.name == p_name) {
			return &function;
		}
	}
	return nullptr;
}

// One of the shader's own, behind those that it calls.
void ShaderCompiler::_dump_function(const StringName &p_name, TextBuffer &r_globals, Set<StringName> &r_emitted) {
	if (r_emitted.has(p_name)) {
		return;
	}
	r_emitted.insert(p_name);
	const ShaderNode::Function *function = _find_function(p_name);
	_dump_function_deps(function, r_globals, r_emitted);
	const ShaderLanguage::FunctionNode *fnode = function->function;
	r_globals.append("\n");
	_write_type(fnode->return_type, r_globals);
	r_globals.append(" ");
	r_globals.append(make_identifier(p_name));
	r_globals.append("(");
	const char *separator = "";
	for (const ShaderLanguage::FunctionNode::Argument &argument : fnode->arguments) {
		static constexpr const char *QUALIFIERS[] = { "", "out ", "inout " };
		r_globals.append(separator);
		r_globals.append(QUALIFIERS[argument.qualifier]);
		_write_declared_type(argument.precision, argument.type, r_globals);
		r_globals.append(make_identifier(argument.name));
		separator = ", ";
	}
	r_globals.append(")\n");
	_write_block(fnode->body, 1, r_globals);
}

void ShaderCompiler::_dump_function_deps(const ShaderNode::Function *p_function, TextBuffer &r_globals, Set<StringName> &r_emitted) {
	for (const StringName &called : p_function->called_functions) {
		_dump_function(called, r_globals, r_emitted);
	}
}

// Statements. They stand at the level, and the braces around them one further out.

void ShaderCompiler::_write_block(const ShaderLanguage::BlockNode *p_block, int p_level, TextBuffer &r_text) {
	_indent(p_level - 1, r_text);
	r_text.append("{\n");
	for (const Node *statement : p_block->statements) {
		if (statement->type == Node::TYPE_BLOCK) {
			_write_block(static_cast<const ShaderLanguage::BlockNode *>(statement), p_level + 1, r_text);
			continue;
		}
		_indent(p_level, r_text);
		_dump_node_code(statement, p_level, r_text);
		r_text.append(statement->type == Node::TYPE_CONTROL_FLOW ? "\n" : ";\n");
	}
	_indent(p_level - 1, r_text);
	r_text.append("}\n");
}

// The line that it begins on is indented, and the one that it ends on goes on.
void ShaderCompiler::_write_control_flow(const ShaderLanguage::ControlFlowNode *p_flow, int p_level, TextBuffer &r_text) {
	const Vector<Node *> &expressions = p_flow->expressions;
	const auto write_head = [&](const char *p_keyword) {
		r_text.append(p_keyword);
		r_text.append(" (");
		// Any number will do for a loop here, but not in GLSL.
		const bool is_number =
				p_flow->operation != ShaderLanguage::FLOW_SWITCH && expressions[0]->get_datatype() != ShaderLanguage::TYPE_BOOL;
		r_text.append(is_number ? "bool(" : "");
		_dump_node_code(expressions[0], p_level, r_text);
		r_text.append(is_number ? "))" : ")");
	};
	const auto write_block = [&](int p_index) {
		r_text.append("\n");
		_write_block(p_flow->blocks[p_index], p_level + 1, r_text);
	};
	switch (p_flow->operation) {
		case ShaderLanguage::FLOW_IF:
			write_head("if");
			write_block(0);
			if (p_flow->blocks.size() == 2) {
				_indent(p_level, r_text);
				r_text.append("else");
				write_block(1);
			}
			break;
		case ShaderLanguage::FLOW_RETURN:
			r_text.append("return");
			if (!expressions.empty()) {
				r_text.append(" ");
				_dump_node_code(expressions[0], p_level, r_text);
			}
			r_text.append(";");
			break;
		case ShaderLanguage::FLOW_FOR: {
			r_text.append("for (");
			bool is_first = true;
			for (const Node *statement : p_flow->blocks[0]->statements) {
				// Each name comes as a declaration of its own.
				if (!is_first) {
					r_text.append(",");
				}
				if (statement->type == Node::TYPE_VARIABLE_DECLARATION) {
					_write_variable_declaration(static_cast<const ShaderLanguage::VariableDeclarationNode *>(statement), is_first, r_text);
				} else if (statement->type == Node::TYPE_ARRAY_DECLARATION) {
					_write_array_declaration(static_cast<const ShaderLanguage::ArrayDeclarationNode *>(statement), is_first, r_text);
				} else {
					_dump_node_code(statement, p_level, r_text);
				}
				is_first = false;
			}
			r_text.append(";");
			_dump_node_code(expressions[0], p_level, r_text);
			r_text.append(";");
			_dump_node_code(expressions[1], p_level, r_text);
			r_text.append(")");
			write_block(1);
			break;
		}
		case ShaderLanguage::FLOW_WHILE:
			write_head("while");
			write_block(0);
			break;
		case ShaderLanguage::FLOW_DO:
			r_text.append("do");
			write_block(0);
			_indent(p_level, r_text);
			write_head("while");
			r_text.append(";");
			break;
		case ShaderLanguage::FLOW_SWITCH:
			write_head("switch");
			write_block(0);
			break;
		case ShaderLanguage::FLOW_CASE:
			r_text.append("case ");
			_dump_node_code(expressions[0], p_level, r_text);
			r_text.append(":");
			write_block(0);
			break;
		case ShaderLanguage::FLOW_DEFAULT:
			r_text.append("default:");
			write_block(0);
			break;
		case ShaderLanguage::FLOW_BREAK: r_text.append("break;"); break;
		case ShaderLanguage::FLOW_CONTINUE: r_text.append("continue;"); break;
		case ShaderLanguage::FLOW_DISCARD:
			if (const auto *flag = hooks->usage_flag_targets.find("DISCARD")) {
				*flag->value() = true;
			}
			r_text.append("discard;");
			break;
	}
}

// Constants are no different: the language keeps them from being changed, also where GLSL wouldn't take them for constant.
void ShaderCompiler::_write_declared_type(ShaderLanguage::DataPrecision p_precision, ShaderLanguage::DataType p_type, TextBuffer &r_text) {
	_write_precision(p_precision, p_type, r_text);
	_write_type(p_type, r_text);
	r_text.append(" ");
}

void ShaderCompiler::_write_variable_declaration(
		const ShaderLanguage::VariableDeclarationNode *p_declaration, bool p_with_type, TextBuffer &r_text) {
	if (p_with_type) {
		_write_declared_type(p_declaration->precision, p_declaration->datatype, r_text);
	}
	const char *separator = "";
	for (const ShaderLanguage::VariableDeclarationNode::Declaration &declaration : p_declaration->declarations) {
		r_text.append(separator);
		r_text.append(make_identifier(declaration.name));
		if (declaration.initializer) {
			r_text.append("=");
			_dump_node_code(declaration.initializer, 0, r_text);
		}
		separator = ",";
	}
}

void ShaderCompiler::_write_array_declaration(
		const ShaderLanguage::ArrayDeclarationNode *p_declaration, bool p_with_type, TextBuffer &r_text) {
	if (p_with_type) {
		_write_declared_type(p_declaration->precision, p_declaration->datatype, r_text);
	}
	const char *separator = "";
	for (const ShaderLanguage::ArrayDeclarationNode::Declaration &declaration : p_declaration->declarations) {
		r_text.append(separator);
		r_text.append(make_identifier(declaration.name));
		r_text.append("[");
		r_text.append_int(declaration.size);
		r_text.append("]");
		if (!declaration.initializer.empty()) {
			r_text.append("=");
			_write_type(p_declaration->datatype, r_text);
			r_text.append("[");
			r_text.append_int(declaration.initializer.size());
			r_text.append("](");
			_write_list(declaration.initializer, 0, r_text);
			r_text.append(")");
		}
		separator = ",";
	}
}

// Expressions.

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
				_dump_node_code(array->call_expression, p_level, r_text, false, false);
			} else {
				r_text.append("[");
				_dump_node_code(array->index_expression, p_level, r_text);
				r_text.append("]");
			}
			break;
		}
		case Node::TYPE_MEMBER: {
			const ShaderLanguage::MemberNode *member = static_cast<const ShaderLanguage::MemberNode *>(p_node);
			_write_operand(member->owner, true, p_assigning, r_text);
			r_text.append(".");
			// GLSL wants all letters to be of one set.
			const String name = member->name;
			for (int i = 0; i < name.length(); ++i) {
				const size_t colour = std::u16string_view(u"rgba").find(name[i]);
				r_text.append(colour == std::u16string_view::npos ? name[i] : CharType(u"xyzw"[colour]));
			}
			break;
		}
		case Node::TYPE_CONSTANT: _write_constant(static_cast<const ShaderLanguage::ConstantNode *>(p_node), r_text); break;
		case Node::TYPE_OPERATOR: _write_operator(static_cast<const OperatorNode *>(p_node), p_assigning, p_parenthesize, r_text); break;
		case Node::TYPE_SHADER:
		case Node::TYPE_FUNCTION:
		case Node::TYPE_BLOCK: break;
	}
}

void ShaderCompiler::_write_name(const StringName &p_name, bool p_assigning, TextBuffer &r_text) {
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
	if (p_name == "TIME") {
		out->vertex_uses_time |= current_function == "vertex";
		out->fragment_uses_time |= current_function == "fragment" || current_function == "light";
	}
	const String *text = tables->builtin_renames.getptr(p_name);
	r_text.append(text ? *text : make_identifier(p_name));
}

// Operands of stronger operators. Most expressions bring their own parentheses.
void ShaderCompiler::_write_operand(const Node *p_node, bool p_is_base, bool p_assigning, TextBuffer &r_text) {
	const Operator op = p_node->type == Node::TYPE_OPERATOR ? static_cast<const OperatorNode *>(p_node)->op : ShaderLanguage::OP_MAX;
	const bool needs_parentheses = _is_assignment(op) || (p_is_base && _is_prefix(op));
	r_text.append(needs_parentheses ? "(" : "");
	_dump_node_code(p_node, 0, r_text, p_assigning);
	r_text.append(needs_parentheses ? ")" : "");
}

void ShaderCompiler::_write_list(
		const Vector<Node *> &p_nodes, int p_first, TextBuffer &r_text, const ShaderLanguage::FunctionNode *p_function) {
	for (int i = p_first; i < p_nodes.size(); ++i) {
		r_text.append(i > p_first ? ", " : "");
		const bool is_written = p_function && p_function->arguments[i - p_first].qualifier != ShaderLanguage::QUALIFIER_IN;
		_dump_node_code(p_nodes[i], 0, r_text, is_written);
	}
}

void ShaderCompiler::_write_function_name(const OperatorNode *p_call, const StringName &p_name, TextBuffer &r_text) {
	if (builtin_function_names.has(p_name)) {
		r_text.append(p_name);
		// Vertices have no level of detail to start from: what comes on top of it is all there is.
		const bool has_bias = p_call->arguments.size() == 4 && (p_name == "texture" || p_name == "textureProj");
		r_text.append(has_bias && current_function == "vertex" ? "Lod" : "");
		return;
	}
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
		_write_operand(arguments[0], false, op == ShaderLanguage::OP_INCREMENT || op == ShaderLanguage::OP_DECREMENT, r_text);
		return;
	}
	if (_is_assignment(op)) {
		_dump_node_code(arguments[0], 0, r_text, true);
		r_text.append(ShaderLanguage::get_operator_text(op));
		_dump_node_code(arguments[1], 0, r_text, p_assigning);
		return;
	}
	switch (op) {
		case ShaderLanguage::OP_POST_INCREMENT:
		case ShaderLanguage::OP_POST_DECREMENT:
			_write_operand(arguments[0], true, true, r_text);
			r_text.append(ShaderLanguage::get_operator_text(op));
			break;
		case ShaderLanguage::OP_CALL:
		case ShaderLanguage::OP_CONSTRUCT: {
			FAIL_IF(arguments[0]->type != Node::TYPE_VARIABLE);
			const StringName &name = static_cast<const ShaderLanguage::VariableNode *>(arguments[0])->name;
			if (current_function == "vertex" && _is_derivative(name)) {
				// Nor have they neighbours.
				_write_type(p_operator->return_type, r_text);
				r_text.append("(0.0)");
				break;
			}
			const ShaderNode::Function *function = builtin_function_names.has(name) ? nullptr : _find_function(name);
			_write_function_name(p_operator, name, r_text);
			r_text.append("(");
			_write_list(arguments, 1, r_text, function ? function->function : nullptr);
			r_text.append(")");
			break;
		}
		case ShaderLanguage::OP_INDEX:
			_write_operand(arguments[0], true, p_assigning, r_text);
			if (is_matrix_type(arguments[0]->get_datatype())) {
				r_text.append("[");
				_dump_node_code(arguments[1], 0, r_text);
				r_text.append("]");
			} else {
				// The index is always a constant. Written as one, a component of a new vector crashes a common driver where it decides an
				// `if`.
				r_text.append(".");
				r_text.append("xyzw"[static_cast<const ShaderLanguage::ConstantNode *>(arguments[1])->values[0].uint]);
			}
			break;
		case ShaderLanguage::OP_SELECT_IF:
			r_text.append("(");
			_write_operand(arguments[0], false, false, r_text);
			r_text.append("?");
			_write_operand(arguments[1], false, false, r_text);
			r_text.append(":");
			_write_operand(arguments[2], false, false, r_text);
			r_text.append(")");
			break;
		default:
			r_text.append(p_parenthesize ? "(" : "");
			if (p_parenthesize) {
				_write_operand(arguments[0], false, false, r_text);
			} else {
				_dump_node_code(arguments[0], 0, r_text, false, false);
			}
			r_text.append(ShaderLanguage::get_operator_text(op));
			_write_operand(arguments[1], false, false, r_text);
			r_text.append(p_parenthesize ? ")" : "");
			break;
	}
}

// Words.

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
	// There are no external textures here; the picture comes in an ordinary one.
	r_text.append(SHADER_DATA_TYPES[p_type == ShaderLanguage::TYPE_SAMPLEREXT ? ShaderLanguage::TYPE_SAMPLER2D : p_type].name);
}

void ShaderCompiler::_write_float(float p_number, TextBuffer &r_text) {
	if (!std::isfinite(p_number)) {
		r_text.append(std::isnan(p_number) ? "(0.0/0.0)" : p_number > 0 ? "(1.0/0.0)" : "(-1.0/0.0)");
		return;
	}
	const String text = String::num_scientific(p_number);
	r_text.append(text);
	r_text.append(text.find(".") < 0 && text.find("e") < 0 ? ".0" : "");
}

void ShaderCompiler::_write_constant(const ShaderLanguage::ConstantNode *p_constant, TextBuffer &r_text) {
	const ShaderDataType &type = SHADER_DATA_TYPES[p_constant->datatype];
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
				r_text.append(is_scalar && value.sint < 0 ? " " : "");
				r_text.append_int(value.sint);
				break;
			case ShaderLanguage::TYPE_UINT:
				r_text.append_int(value.uint);
				r_text.append("u");
				break;
			default:
				r_text.append(is_scalar && std::signbit(value.real) ? " " : "");
				_write_float(value.real, r_text);
				break;
		}
	}
	if (!is_scalar) {
		r_text.append(")");
	}
}
