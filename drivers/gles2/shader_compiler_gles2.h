// The shader compiler of the OpenGL 2.1 renderer: it writes GLSL 1.20, which has other words for many things and none for some.
#pragma once

#include "drivers/gles_common/shader_compiler.h"

class ShaderCompilerGLES2 : public ShaderCompiler {
	// By function: the line that gives it to programs, which bring what this GLSL lacks.
	HashMap<StringName, CharString> function_defines;

	void _declare_values(const Vector<Pair<StringName, ShaderNode::Uniform>> &p_values, TextBuffer &r_vertex_globals,
			TextBuffer &r_fragment_globals) override;
	void _write_varying(const StringName &p_name, const ShaderNode::Varying &p_varying, TextBuffer &r_vertex_globals,
			TextBuffer &r_fragment_globals) override;
	void _write_function_name(const OperatorNode *p_call, const StringName &p_name, TextBuffer &r_text) override;
	bool _is_emulated(const OperatorNode *p_operator) const override;
	void _write_operator(const OperatorNode *p_operator, bool p_assigning, bool p_parenthesize, TextBuffer &r_text) override;

public:
	ShaderCompilerGLES2();
};
