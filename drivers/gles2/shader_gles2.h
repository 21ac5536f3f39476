// The programs of the OpenGL 2.1 renderer. What materials set are uniforms of their own.
#pragma once

#include "drivers/gles_common/rasterizer_storage_gles.h"

class ShaderGLES2 : public ShaderGLES {
public:
	static constexpr Dialect DIALECT = { "2",
		"#version 120\n#define USE_GLES_OVER_GL\n"
		"#ifdef GL_ARB_shader_texture_lod\n#extension GL_ARB_shader_texture_lod : enable\n#endif\n"
		"#ifdef GL_EXT_gpu_shader4\n#extension GL_EXT_gpu_shader4 : enable\n#define flat_varying flat varying\n"
		"#else\n#define flat_varying varying\n#endif\n",
		"#define lowp\n#define mediump\n#define highp\n", GL_MAX_COMBINED_TEXTURE_IMAGE_UNITS };

	// Sends what the material sets to the variant that is bound.
	void use_material(const RasterizerStorageGLES::Material *p_material) { send_values(p_material->uniform_block); }

protected:
	explicit ShaderGLES2(const ShaderProgram &p_program) : ShaderGLES(p_program, DIALECT) {}
};

template <typename Program>
using ProgramGLES2 = ShaderProgramOf<ShaderGLES2, Program>;
