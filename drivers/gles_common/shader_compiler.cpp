/*
 * Parses a shader, then walks its tree once and appends GLSL text to the fields of a
 * `GeneratedShader`. `compile_shader` sets the pointers and empties the sets that the walk shares;
 * `_dump_shader` then writes uniforms and varyings, the vertex stage, and last `fragment` and
 * `light`. Functions go into the globals of a stage while its body grows in a buffer apart, so
 * whatever a body calls stands before it. The limit on varyings is checked at the end, because
 * only the walk tells which of them pixels read.
 */
#include "drivers/gles_common/shader_compiler.h"

#include "servers/visual/shader_language/shader_language_types.h"
#include "servers/visual/shader_language/shader_types.h"

// Names in this set keep their spelling in GLSL; functions outside it count as the shader's own
// and get a prefix.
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
	// Parsing comes before anything touches `r_out`, so a syntax error leaves it as it was.
	const Error err = parser.compile_source(p_code, types->get_functions(p_mode), types->get_modes(p_mode), types->get_types());
	if (err != OK) {
		parser.report_error(p_path);
		return err;
	}
	// Borrowed from the arguments: helpers may use these pointers only until this call returns.
	out = &r_out;
	hooks = &p_hooks;
	tables = &mode_tables[p_mode];
	current_function = StringName();
	// Left over from the shader before, this text would begin the new vertex body.
	vertex_start = String();
	true_constants.clear();
	functions_of_constants.clear();
	used_varyings.clear();
	_dump_shader(parser.get_shader());
	// Over far too many some drivers crash.
	const int64_t component_count = _count_varying_components(parser.get_shader());
	// A count equal to the limit passes: with a limit of 60, 60 compiles and 61 fails.
	if (component_count > max_varying_components) {
		// The walk has already filled both, so they are emptied for the caller to find nothing
		// half usable.
		r_out = GeneratedShader();
		p_hooks.uniforms_out->clear();
		FAIL_NOW_V(ERR_UNAVAILABLE,
				"The shader's varyings hold " + itos(component_count) + " numbers, and " + itos(max_varying_components) +
						" are possible here.");
	}
	return OK;
}

int64_t ShaderCompiler::_count_varying_components(const ShaderNode *p_shader) const {
	int64_t count = 0;
	for (const auto &[name, varying] : p_shader->varyings) {
		// A plain varying has an array size of 0 and counts once: a vec3 gives 3, an array of five
		// gives 15. The 64 bits keep the product of a huge array from overflowing.
		const int64_t size = int64_t(SHADER_DATA_TYPES[varying.type].component_count) * MAX(varying.array_size, 1);
		// Drivers leave out what pixels don't read, but take minutes for a large array.
		if (used_varyings.has(name) || size > max_varying_components) {
			// With a limit of 60, an unread array of ten vec4 (40) adds nothing, but an unread one
			// of twenty (80) counts and alone exceeds the limit.
			count += size;
		}
	}
	return count;
}

// Names ask for their line at each mention. The search keeps one copy, in the order of first use.
void ShaderCompiler::_add_define(const CharString &p_line) {
	if (!out->define_lines.has(p_line)) {
		out->define_lines.push_back(p_line);
	}
}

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
	// Declared ahead of constants and functions, since GLSL wants a name declared before code uses
	// it.
	for (const auto &[name, varying] : p_shader->varyings) {
		_write_varying(name, varying, vertex_globals, fragment_globals);
	}
	// `fragment` and `light` share their globals.
	Set<StringName> emitted_in_vertex;
	Set<StringName> emitted_in_fragment;
	// The stage is set first because `_write_name` credits what it meets to `current_function`,
	// also inside functions that the stage calls. A shader without this stage gets an empty body.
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
	// Constants are written before `write_stage` runs, and their names have to count for the right
	// stage too.
	current_function = "vertex";
	_write_constants(p_shader, vertex_globals, emitted_in_vertex);
	out->vertex_body = vertex_start + write_stage("vertex", vertex_globals, emitted_in_vertex);
	current_function = "fragment";
	_write_constants(p_shader, fragment_globals, emitted_in_fragment);
	out->fragment_body = write_stage("fragment", fragment_globals, emitted_in_fragment);
	out->light_body = write_stage("light", fragment_globals, emitted_in_fragment);
	// Taken only now: `light` may still have added functions to the globals it shares with
	// `fragment`.
	out->vertex_globals = vertex_globals.take();
	out->fragment_globals = fragment_globals.take();
}

// Goes over the uniforms twice: first to copy them out and count the samplers, then to put each at
// its index. Of five uniforms with two samplers, `values` gets three places and the sampler lists
// two. The indices of each kind have to run from 0 without gaps.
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
			// The map's order is not that of `value_index`, which offsets and declarations both
			// follow.
			values.write[uniform.value_index] = { name, uniform };
			continue;
		}
		const String identifier = make_identifier(name);
		out->sampler_names.write[uniform.texture_index] = identifier;
		out->sampler_types.write[uniform.texture_index] = uniform.type;
		out->sampler_hints.write[uniform.texture_index] = uniform.hint;
		// GLSL allows no samplers in a uniform block, so they are declared one by one, in both
		// stages.
		for (TextBuffer *globals : { &r_vertex_globals, &r_fragment_globals }) {
			globals->append("uniform ");
			_write_precision(uniform.precision, uniform.type, *globals);
			_write_type(uniform.type, *globals);
			globals->append(" ");
			globals->append(identifier);
			globals->append(";\n");
		}
	}
	// Without such uniforms the block's size stays 0 and nothing is declared.
	if (!values.empty()) {
		_lay_out_values(values);
		_declare_values(values, r_vertex_globals, r_fragment_globals);
	}
}

// The rules of std140: vectors of three take the room of four, but a number fits behind them; columns of matrices start anew.
static uint32_t _get_size(ShaderLanguage::DataType p_type) {
	// A mat3 takes three columns of 16 bytes, 48 in all; a vec3 takes 12.
	return is_matrix_type(p_type) ? 16 * get_index_count(p_type) : 4 * SHADER_DATA_TYPES[p_type].component_count;
}

// One number aligns to 4 bytes, two to 8, anything larger to 16.
static uint32_t _get_alignment(ShaderLanguage::DataType p_type) {
	const int count = SHADER_DATA_TYPES[p_type].component_count;
	return is_matrix_type(p_type) || count > 2 ? 16 : 4 * count;
}

// Works for powers of two only: 20 aligned to 16 gives 35 & ~15 = 32, and 32 stays 32.
static uint32_t _align(uint32_t p_offset, uint32_t p_alignment) { return (p_offset + p_alignment - 1) & ~(p_alignment - 1); }

// Float, vec3, float, vec2 land at 0, 16, 28 and 32. They end at 40, which rounds up to 48, and
// with the spare 16 the block takes 64 bytes.
void ShaderCompiler::_lay_out_values(const Vector<Pair<StringName, ShaderNode::Uniform>> &p_values) {
	uint32_t offset = 0;
	for (const auto &[name, uniform] : p_values) {
		offset = _align(offset, _get_alignment(uniform.type));
		out->material_offsets.push_back(offset);
		offset += _get_size(uniform.type);
	}
	// Drivers differ in how far they round it up.
	out->material_block_size = _align(offset, 16) + 16;
}

void ShaderCompiler::_declare_values(
		const Vector<Pair<StringName, ShaderNode::Uniform>> &p_values, TextBuffer &r_vertex_globals, TextBuffer &r_fragment_globals) {
	_add_define("#define USE_MATERIAL\n");
	TextBuffer members;
	// The same order as in `_lay_out_values`; otherwise the offsets would point at other members.
	for (const auto &[name, uniform] : p_values) {
		_write_precision(uniform.precision, uniform.type, members);
		_write_type(uniform.type, members);
		members.append(" ");
		members.append(make_identifier(name));
		members.append(";\n");
	}
	out->material_members = members.take();
}

void ShaderCompiler::_write_varying(
		const StringName &p_name, const ShaderNode::Varying &p_varying, TextBuffer &r_vertex_globals, TextBuffer &r_fragment_globals) {
	// Both stages get the same declaration but for the direction, as GLSL matches the two sides by
	// name and type.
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

// An initializer that GLSL accepts gives `const float m_A=2.0;`. One that reads a uniform `u`
// becomes a macro such as `#define m_B ((m_u*2.0))`, whose outer parentheses keep it whole
// wherever it is expanded.
void ShaderCompiler::_write_constants(const ShaderNode *p_shader, TextBuffer &r_globals, Set<StringName> &r_emitted) {
	functions_of_constants.clear();
	is_in_constants = true;
	for (const ShaderNode::Constant &constant : p_shader->ordered_constants) {
		// The language also takes uniforms and functions of the shader for constant, GLSL doesn't.
		const bool is_constant = _is_constant(constant.initializer);
		if (is_constant) {
			// Later constants built on this one can then be true constants too; those built on a
			// macro become macros.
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
	// Off before the functions are written: a call in their bodies would otherwise grow the list
	// that the loop goes through.
	is_in_constants = false;
	// Functions can follow the macros that call them, since a macro is expanded only where it is
	// used, and their bodies can read the constants above.
	for (const StringName &name : functions_of_constants) {
		_dump_function(name, r_globals, r_emitted);
	}
}

bool ShaderCompiler::_is_derivative(const StringName &p_function) {
	return p_function == "dFdx" || p_function == "dFdy" || p_function == "fwidth";
}

// Recursive: an expression is constant if all its parts are. Node types not named here, such as
// array accesses, are not.
bool ShaderCompiler::_is_constant(const Node *p_node) const {
	switch (p_node->type) {
		case Node::TYPE_CONSTANT: return true;
		case Node::TYPE_VARIABLE: return true_constants.has(static_cast<const ShaderLanguage::VariableNode *>(p_node)->name);
		case Node::TYPE_MEMBER: return _is_constant(static_cast<const ShaderLanguage::MemberNode *>(p_node)->owner);
		case Node::TYPE_OPERATOR: break;
		default: return false;
	}
	const OperatorNode *op = static_cast<const OperatorNode *>(p_node);
	if (_is_emulated(op)) {
		return false;
	}
	// Argument 0 of a call is the callee's name, no value. As an index, `has_callee` makes the
	// loop below start at 1 and skip it.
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

// Null if the shader has no such function, as with a stage it leaves out. The pointer leads into
// the parser's tree and lasts no longer than that.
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
	// One set per stage: a function that several others call is written once there. If `a` calls
	// `b` and `c`, and both call `d`, the order is `d`, `b`, `c`, `a`.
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
		// Indexed by the qualifier's value, so the order has to match the enum: in, out, inout.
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

// Apart from `_dump_function` because stages need it too: their callees go to the globals, but
// their own bodies do not.
void ShaderCompiler::_dump_function_deps(const ShaderNode::Function *p_function, TextBuffer &r_globals, Set<StringName> &r_emitted) {
	for (const StringName &called : p_function->called_functions) {
		_dump_function(called, r_globals, r_emitted);
	}
}
