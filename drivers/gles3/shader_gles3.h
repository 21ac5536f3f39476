// The programs of the OpenGL 3.3 renderer. What materials set lies in a block of uniforms.
#pragma once

#include "drivers/gles_common/shader_gles.h"

class ShaderGLES3 : public ShaderGLES {
public:
	// Functions for both renderers say `texture2D` and the like.
	static constexpr Dialect DIALECT = { "3", "#version 330\n#define GLES_OVER_GL\n",
		"precision highp float;\nprecision highp int;\n"
		"#define texture2D texture\n#define textureCube texture\n#define texture2DLod textureLod\n#define textureCubeLod textureLod\n",
		GL_MAX_TEXTURE_IMAGE_UNITS };

protected:
	explicit ShaderGLES3(const ShaderProgram &p_program) : ShaderGLES(p_program, DIALECT) {}
};

template <typename Program>
using ProgramGLES3 = ShaderProgramOf<ShaderGLES3, Program>;
