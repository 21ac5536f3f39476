// The storage of the OpenGL 3.3 renderer: what lies in graphics memory for the records of its bases, and the programs that work on it.
// Only the thread that owns the context calls it, but for creating records, which touches no OpenGL.
//
// There is a source for each family of records, like _shaders or _materials.
#pragma once

#include "drivers/gles3/shader_compiler_gles3.h"
#include "drivers/gles3/shaders/blend_shape.glsl.h"
#include "drivers/gles3/shaders/copy.glsl.h"
#include "drivers/gles3/shaders/cubemap_filter.glsl.h"
#include "drivers/gles3/shaders/particles.glsl.h"
#include "drivers/gles_common/rasterizer_storage_gles.h"

class RasterizerStorageGLES3 : public RasterizerStorageGLES {
public:
	struct Shaders {
		CopyShaderGLES3 copy;
		ShaderCompilerGLES3 compiler;
		CubemapFilterShaderGLES3 cubemap_filter;
		BlendShapeShaderGLES3 blend_shapes;
		ParticlesShaderGLES3 particles;
		// What draws each kind of shader. The renderers of scenes and canvases put theirs here before the first shader comes; without one
		// the shaders of its kind are only checked.
		ShaderGLES3 *programs[VisualServer::SHADER_MAX] = { nullptr, nullptr, &particles };
	};
	Shaders shaders;

	String get_video_adapter_name() const override;
	String get_video_adapter_vendor() const override;

	// Once, with the context current.
	void initialize();

protected:
	ShaderCompiler &_get_compiler() override { return shaders.compiler; }
	uint32_t _create_custom_code(VisualServer::ShaderMode p_mode) override;
	void _set_custom_code(const Shader *p_shader, const ShaderCompiler::GeneratedShader &p_code) override;
	void _free_custom_code(VisualServer::ShaderMode p_mode, uint32_t p_id) override;
	void _update_uniform_buffer(Material *p_material) override;
};
