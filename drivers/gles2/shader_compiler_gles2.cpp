/*
 * Writes the parts of a shader where GLSL 1.20 departs from the shader language and leaves the
 * rest to the base compiler. The constructor fills tables of names and defines; the overrides
 * consult them while the base walks the parsed shader. Text goes into the buffers that are passed
 * in, and into `out` and `vertex_start`, which are shared with the base. Where the target lacks a
 * function or operator, a call is written in its place or under its own name, and for those in the
 * table and for remainders the matching define is added along with it.
 */
#include "drivers/gles2/shader_compiler_gles2.h"

#include "servers/visual/shader_language/shader_language_types.h"

ShaderCompilerGLES2::ShaderCompilerGLES2() {
	// Runs first, so that the entries below replace whatever it may set under the same names.
	_load_names();
	// Particles are left to the processor.
	mode_tables[VisualServer::SHADER_PARTICLES] = ModeTables();
	ModeTables &spatial = mode_tables[VisualServer::SHADER_SPATIAL];
	spatial.builtin_renames["INV_PROJECTION_MATRIX"] = "projection_inverse_matrix";
	// Core GLSL 1.20 has no built-in instance number, so shaders read the constant 0 for each
	// copy.
	spatial.builtin_renames["INSTANCE_ID"] = "0";
	spatial.builtin_renames["DEPTH_TEXTURE"] = "depth_texture";
	// Later passes could not find the surface again.
	spatial.builtin_renames["DEPTH"] = "ignored_depth";
	spatial.builtin_defines["DEPTH_TEXTURE"] = _get_define("DEPTH_TEXTURE_USED");

	// `mix` is not in this table because only its form with truth values is lacking;
	// `_get_select_size` decides that for each call.
	constexpr const char *FUNCTIONS[][2] = {
		{ "sinh", "SINH_USED" },
		{ "cosh", "COSH_USED" },
		{ "tanh", "TANH_USED" },
		{ "asinh", "ASINH_USED" },
		{ "acosh", "ACOSH_USED" },
		{ "atanh", "ATANH_USED" },
		{ "determinant", "DETERMINANT_USED" },
		{ "round", "ROUND_USED" },
		{ "roundEven", "ROUND_EVEN_USED" },
		{ "inverse", "INVERSE_USED" },
		{ "isinf", "IS_INF_USED" },
		{ "isnan", "IS_NAN_USED" },
		{ "trunc", "TRUNC_USED" },
	};
	for (const auto &[function, define] : FUNCTIONS) {
		// The keys double as the set that `_is_emulated` asks, so an entry here changes its answer
		// too.
		function_defines[function] = _get_define(define);
	}
}

// Declares each value as a plain uniform in both stages, with equal type and precision, because a
// uniform that two stages share must match when they are linked. `value_names` and `value_types`
// grow together: the same index means the same value in both.
void ShaderCompilerGLES2::_declare_values(
		const Vector<Pair<StringName, ShaderNode::Uniform>> &p_values, TextBuffer &r_vertex_globals, TextBuffer &r_fragment_globals) {
	for (const auto &[name, uniform] : p_values) {
		const String identifier = make_identifier(name);
		out->value_names.push_back(identifier);
		out->value_types.push_back(uniform.type);
		for (TextBuffer *globals : { &r_vertex_globals, &r_fragment_globals }) {
			globals->append("uniform ");
			_write_precision(uniform.precision, uniform.type, *globals);
			_write_type(uniform.type, *globals);
			globals->append(" ");
			globals->append(identifier);
			globals->append(";\n");
		}
	}
}

void ShaderCompilerGLES2::_write_varying(
		const StringName &p_name, const ShaderNode::Varying &p_varying, TextBuffer &r_vertex_globals, TextBuffer &r_fragment_globals) {
	for (TextBuffer *globals : { &r_vertex_globals, &r_fragment_globals }) {
		// `flat_varying` is a macro from the dialect in shader_gles2.h. It falls back to a smooth
		// `varying` without GL_EXT_gpu_shader4.
		globals->append(p_varying.interpolation == ShaderLanguage::INTERPOLATION_FLAT ? "flat_varying " : "varying ");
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
	// Programs are refused when pixels read what vertices never set.
	const String name = make_identifier(p_name);
	// A constructor with a single 0 suits scalars, vectors and matrices alike: `vec3(0)` clears
	// three components, `mat3(0)` all nine.
	const String value = String(" = ") + SHADER_DATA_TYPES[p_varying.type].name + "(0);\n";
	if (p_varying.array_size > 0) {
		// An array of 4 gets one loop that runs `i` from 0 to 3. As `i` is local to its loop, the
		// loops of several arrays can follow one another.
		vertex_start += "for (int i = 0; i < " + itos(p_varying.array_size) + "; ++i) " + name + "[i]" + value;
	} else {
		vertex_start += name + value;
	}
}

// Between two values, by truth values: how many there are of them.
static int _get_select_size(const ShaderLanguage::OperatorNode *p_call, const StringName &p_name) {
	if (p_name != "mix") {
		return 0;
	}
	// Argument 0 is the function's name, so argument 3 is the selector. It is read only once the
	// name is known, as other calls may have fewer arguments. A `bvec3` selector gives 3, a
	// `float` one gives 0.
	const ShaderDataType &type = SHADER_DATA_TYPES[p_call->arguments[3]->get_datatype()];
	return type.scalar == ShaderLanguage::TYPE_BOOL ? type.component_count : 0;
}

bool ShaderCompilerGLES2::_is_emulated(const OperatorNode *p_operator) const {
	if (p_operator->op != ShaderLanguage::OP_CALL) {
		return p_operator->op == ShaderLanguage::OP_MOD;
	}
	// The cast relies on the check above: only in a call is argument 0 the node with the
	// function's name.
	const StringName &name = static_cast<const ShaderLanguage::VariableNode *>(p_operator->arguments[0])->name;
	return function_defines.has(name) || _get_select_size(p_operator, name) > 0;
}

void ShaderCompilerGLES2::_write_function_name(const OperatorNode *p_call, const StringName &p_name, TextBuffer &r_text) {
	if (p_name == "texture" || p_name == "textureLod") {
		const bool is_cube = p_call->arguments[1]->get_datatype() == ShaderLanguage::TYPE_SAMPLERCUBE;
		r_text.append(is_cube ? "textureCube" : "texture2D");
		// `textureLod` on a cube map thus becomes `textureCubeLod`, while a plain `texture` on a
		// 2D sampler without a level stays `texture2D`.
		r_text.append(p_name == "textureLod" || _has_level_for_bias(p_call) ? "Lod" : "");
		return;
	}
	// Zero falls through to the ordinary names; a `mix` by `bvec3` is written as `select3`.
	if (const int size = _get_select_size(p_call, p_name)) {
		r_text.append("select");
		r_text.append_int(size);
		return;
	}
	if (const CharString *define = function_defines.getptr(p_name)) {
		_add_define(*define);
	}
	ShaderCompiler::_write_function_name(p_call, p_name, r_text);
}

void ShaderCompilerGLES2::_write_operator(const OperatorNode *p_operator, bool p_assigning, bool p_parenthesize, TextBuffer &r_text) {
	const bool is_assignment = p_operator->op == ShaderLanguage::OP_ASSIGN_MOD;
	// GLSL 1.20 reserves `%` without supporting it, so `a % b` becomes `remainder(a, b)` and `a %=
	// b` becomes `set_remainder(a, b)`. A call needs no parentheses around it, which is why
	// `p_parenthesize` matters only to the base.
	if (p_operator->op != ShaderLanguage::OP_MOD && !is_assignment) {
		ShaderCompiler::_write_operator(p_operator, p_assigning, p_parenthesize, r_text);
		return;
	}
	_add_define(_get_define("REMAINDER_USED"));
	r_text.append(is_assignment ? "set_remainder(" : "remainder(");
	_write_operand(p_operator->arguments[0], false, is_assignment, r_text);
	r_text.append(", ");
	_write_operand(p_operator->arguments[1], false, false, r_text);
	r_text.append(")");
}
