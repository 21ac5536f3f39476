// Turns a shader of the shading language into the pieces of GLSL that a renderer's programs splice in.
//
// The language checks the source; a walk over its tree writes modern GLSL. A renderer says in `ModeTables` what its programs call
// the built-ins, and overrides what its version of GLSL spells differently. One compilation at a time. Statements and expressions have
// sources of their own.
#pragma once

#include "core/containers/hash_map.h"
#include "core/containers/pair.h"
#include "core/text/text_buffer.h"
#include "servers/visual/shader_language/shader_language.h"
#include "servers/visual/visual_server.h"

class ShaderCompiler {
public:
	using ShaderNode = ShaderLanguage::ShaderNode;

	// What a caller wants to hear about a shader. The compiler sets what applies and clears nothing.
	struct CompileHooks {
		// By render mode: where its value goes, and what is true then.
		Map<StringName, Pair<int *, int>> mode_value_targets;
		Map<StringName, bool *> mode_flag_targets;
		// By built-in: whether the shader mentions it, and whether it writes it. "DISCARD" counts as one.
		Map<StringName, bool *> usage_flag_targets;
		Map<StringName, bool *> write_flag_targets;
		// Never null.
		Map<StringName, ShaderNode::Uniform> *uniforms_out = nullptr;
	};

	struct GeneratedShader {
		// Whole lines.
		Vector<CharString> define_lines;
		// By the sampler's `texture_index`, as the GLSL calls it.
		Vector<StringName> sampler_names;
		Vector<ShaderLanguage::DataType> sampler_types;
		Vector<ShaderNode::Uniform::Hint> sampler_hints;
		// The block of the other uniforms: places in bytes by `value_index`, the size, and the declarations in it.
		Vector<uint32_t> material_offsets;
		uint32_t material_block_size = 0;
		String material_members;
		// Where GLSL has no such blocks: the same uniforms as the GLSL calls them, and what they are.
		Vector<StringName> value_names;
		Vector<ShaderLanguage::DataType> value_types;
		String vertex_globals;
		// With what a renderer needs in front of it.
		String vertex_body;
		String fragment_globals;
		String fragment_body;
		String light_body;
		// What vertices read of the uniforms.
		Set<StringName> vertex_uniforms;
		bool fragment_uses_time = false;
		bool vertex_uses_time = false;
		bool fragment_uses_world_matrix = false;
	};

	// How many numbers vertices can hand to pixels.
	int max_varying_components = INT_MAX;

	ShaderCompiler();
	ShaderCompiler(const ShaderCompiler &) = delete;
	ShaderCompiler &operator=(const ShaderCompiler &) = delete;
	virtual ~ShaderCompiler() = default;

	// A failure is reported with the source's lines, and leaves r_out alone. It must be empty.
	Error compile_shader(VisualServer::ShaderMode p_mode, const String &p_code, const CompileHooks &p_hooks, const String &p_path,
			GeneratedShader &r_out);

	// What a name of the shader's own is called in GLSL.
	static String make_identifier(const StringName &p_name);

protected:
	using Node = ShaderLanguage::Node;
	using OperatorNode = ShaderLanguage::OperatorNode;

	struct ModeTables {
		// What stands for a built-in.
		HashMap<StringName, String> builtin_renames;
		// Whole lines that a render mode or the use of a built-in adds.
		HashMap<StringName, CharString> mode_defines;
		HashMap<StringName, CharString> builtin_defines;
	};
	ModeTables mode_tables[VisualServer::SHADER_MAX];
	// Fills the tables with what the programs of all renderers have in common. Reads two project settings.
	void _load_names();
	// The whole line.
	static CharString _get_define(const char *p_name);

	// Of the compilation that runs. The text begins the code of vertices.
	String vertex_start;
	GeneratedShader *out = nullptr;
	const CompileHooks *hooks = nullptr;
	const ModeTables *tables = nullptr;

	// Everything is appended to the text.
	void _dump_node_code(const Node *p_node, int p_level, TextBuffer &r_text, bool p_assigning = false, bool p_parenthesize = true);
	// Separated by commas. The function, if there is one, may write some of them.
	void _write_list(
			const Vector<Node *> &p_nodes, int p_first, TextBuffer &r_text, const ShaderLanguage::FunctionNode *p_function = nullptr);
	void _add_define(const CharString &p_line);
	// A function that reads a texture was told how much to add to its level of detail. Vertices have no level to start from: what comes on
	// top of it is all there is.
	bool _has_level_for_bias(const OperatorNode *p_call) const;
	static void _write_precision(ShaderLanguage::DataPrecision p_precision, ShaderLanguage::DataType p_type, TextBuffer &r_text);
	static void _write_type(ShaderLanguage::DataType p_type, TextBuffer &r_text);
	void _write_operand(const Node *p_node, bool p_is_base, bool p_assigning, TextBuffer &r_text);
	static void _write_float(float p_number, TextBuffer &r_text);

	// What the versions of GLSL spell differently.
	//
	// Declares the uniforms that are no samplers, which come by `value_index`.
	virtual void _declare_values(
			const Vector<Pair<StringName, ShaderNode::Uniform>> &p_values, TextBuffer &r_vertex_globals, TextBuffer &r_fragment_globals);
	virtual void _write_varying(
			const StringName &p_name, const ShaderNode::Varying &p_varying, TextBuffer &r_vertex_globals, TextBuffer &r_fragment_globals);
	virtual void _write_constant(const ShaderLanguage::ConstantNode *p_constant, TextBuffer &r_text);
	virtual void _write_function_name(const OperatorNode *p_call, const StringName &p_name, TextBuffer &r_text);
	virtual void _write_operator(const OperatorNode *p_operator, bool p_assigning, bool p_parenthesize, TextBuffer &r_text);
	// Whether the operator becomes a call of a function that the program brings, which GLSL never takes for constant.
	virtual bool _is_emulated(const OperatorNode *p_operator) const { return false; }
	virtual void _write_array_declaration(const ShaderLanguage::ArrayDeclarationNode *p_declaration, bool p_with_type, TextBuffer &r_text);

private:
	ShaderLanguage parser;
	Set<StringName> builtin_function_names;
	// The stage that is written, or nothing yet. Functions of the shader's own are written for each that calls them.
	StringName current_function;
	// The shader's constants that GLSL takes for constants too.
	Set<StringName> true_constants;
	// The shader's own functions that constants call, as they come.
	Vector<StringName> functions_of_constants;
	bool is_in_constants = false;
	// Those that the code of pixels mentions.
	Set<StringName> used_varyings;

	// Whether the function tells how its argument changes from one pixel to the next.
	static bool _is_derivative(const StringName &p_function);
	bool _is_constant(const Node *p_node) const;
	int64_t _count_varying_components(const ShaderNode *p_shader) const;
	void _dump_shader(const ShaderNode *p_shader);
	void _write_uniforms(const ShaderNode *p_shader, TextBuffer &r_vertex_globals, TextBuffer &r_fragment_globals);
	void _lay_out_values(const Vector<Pair<StringName, ShaderNode::Uniform>> &p_values);
	void _write_constants(const ShaderNode *p_shader, TextBuffer &r_globals, Set<StringName> &r_emitted);
	const ShaderNode::Function *_find_function(const StringName &p_name) const;
	void _dump_function(const StringName &p_name, TextBuffer &r_globals, Set<StringName> &r_emitted);
	void _dump_function_deps(const ShaderNode::Function *p_function, TextBuffer &r_globals, Set<StringName> &r_emitted);
	void _write_block(const ShaderLanguage::BlockNode *p_block, int p_level, TextBuffer &r_text);
	void _write_control_flow(const ShaderLanguage::ControlFlowNode *p_flow, int p_level, TextBuffer &r_text);
	static void _write_declared_type(ShaderLanguage::DataPrecision p_precision, ShaderLanguage::DataType p_type, TextBuffer &r_text);
	void _write_variable_declaration(const ShaderLanguage::VariableDeclarationNode *p_declaration, bool p_with_type, TextBuffer &r_text);
	void _write_name(const StringName &p_name, bool p_assigning, TextBuffer &r_text);
};
