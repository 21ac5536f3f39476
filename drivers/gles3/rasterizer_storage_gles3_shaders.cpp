/*
 * Hands the custom code of shaders to the program that serves their mode, found in the table
 * shaders.programs. An id is created first, code is then stored under it, and at last it is freed;
 * a mode without a program gets id 0, and the other two calls do nothing.
 */
#include "drivers/gles3/rasterizer_storage_gles3.h"

uint32_t RasterizerStorageGLES3::_create_custom_code(VisualServer::ShaderMode p_mode) {
	ShaderGLES3 *program = shaders.programs[p_mode];
	return program ? program->create_custom_shader() : 0;
}

void RasterizerStorageGLES3::_set_custom_code(const Shader *p_shader, const ShaderCompiler::GeneratedShader &p_code) {
	if (ShaderGLES3 *program = shaders.programs[p_shader->mode]) {
		program->set_custom_shader_code(p_shader->custom_code_id, p_code.vertex_body, p_code.vertex_globals, p_code.fragment_body,
				p_code.light_body, p_code.fragment_globals, p_code.material_members, p_code.sampler_names, p_code.define_lines);
	}
}

void RasterizerStorageGLES3::_free_custom_code(VisualServer::ShaderMode p_mode, uint32_t p_id) {
	if (ShaderGLES3 *program = shaders.programs[p_mode]) {
		program->free_custom_shader(p_id);
	}
}
