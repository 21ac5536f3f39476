/*
 * Finds out what an OpenGL 2.1 context can do and prepares what drawing shares. `initialize` fills
 * `config` from the driver first, then reads the project's settings, starts the two shaders and
 * builds the table that `filter_cube_map` samples. The rest of the class looks into `config` when
 * it picks formats, sizes and buffers, so nothing may be allocated before that. Complaints about
 * particles and depth textures are guarded by static flags and come once per run.
 */
#include "drivers/gles2/rasterizer_storage_gles2.h"

#include "core/engine/project_settings.h"

RasterizerStorageGLES2::RasterizerStorageGLES2() : RasterizerStorageGLES(ShaderGLES2::DIALECT) {
	config.has_uniform_blocks = false;
	config.use_linear_colors = false;
}

void RasterizerStorageGLES2::particles_set_process_material(const RID &p_particles, const RID &p_material) {
	RasterizerStorageGLES::particles_set_process_material(p_particles, p_material);
	static bool is_told = false;
	// The flag is only exchanged for a valid material, so taking a material away doesn't use up
	// the one warning.
	if (p_material.is_valid() && !std::exchange(is_told, true)) {
		PRINT_WARNING("The GLES2 renderer doesn't draw the particles of \"Particles\" and \"Particles2D\". \"CPUParticles\" and "
					  "\"CPUParticles2D\" take over their settings with \"convert_from_particles\".");
	}
}

// Old drivers may only say so when asked to.
bool RasterizerStorageGLES2::_can_draw_depth_textures() const {
	constexpr int SIZE = 32;
	FramebufferName fbo;
	TextureName depth;
	gl::BindFramebuffer(GL_FRAMEBUFFER, fbo.make());
	_make_attachment(depth, GL_DEPTH_ATTACHMENT, config.depth_internalformat, SIZE, SIZE, GL_DEPTH_COMPONENT, config.depth_type);
	const bool is_complete = gl::CheckFramebufferStatus(GL_FRAMEBUFFER) == GL_FRAMEBUFFER_COMPLETE;
	// The trial framebuffer must not stay bound, or later drawing would land in it.
	gl::BindFramebuffer(GL_FRAMEBUFFER, system_fbo);
	return is_complete;
}

void RasterizerStorageGLES2::_read_capabilities() {
	const String extensions = reinterpret_cast<const char *>(gl::GetString(GL_EXTENSIONS));
	for (const String &extension : extensions.split(" ")) {
		config.extensions.insert(extension);
	}
	const auto has_any = [this](std::initializer_list<const char *> p_names) {
		return std::any_of(p_names.begin(), p_names.end(), [this](const char *p_name) { return config.extensions.has(p_name); });
	};
	config.rgtc_supported =
			has_any({ "GL_EXT_texture_compression_rgtc", "GL_ARB_texture_compression_rgtc", "EXT_texture_compression_rgtc" });
	config.bptc_supported = has_any({ "GL_ARB_texture_compression_bptc", "EXT_texture_compression_bptc" });
	// The name of an extension is not enough: a function that wasn't loaded is null, and calling
	// it would crash.
	config.multisample_supported = gl::RenderbufferStorageMultisample && gl::BlitFramebuffer &&
			has_any({ "GL_EXT_framebuffer_multisample", "GL_EXT_multisampled_render_to_texture", "GL_APPLE_framebuffer_multisample" });
	// Two calls, as a single list would be content with either extension.
	config.instancing_supported = has_any({ "GL_ARB_instanced_arrays" }) && has_any({ "GL_ARB_draw_instanced" }) &&
			gl::VertexAttribDivisor && gl::DrawArraysInstanced && gl::DrawElementsInstanced;
	config.support_half_float_vertices = !ProjectSettings::get_singleton()->get("rendering/gles2/compatibility/disable_half_float");

	config.support_depth_texture = _can_draw_depth_textures();
	// A second try with 16 bits. If that fails too, shadows are packed into colours, which is why
	// the two settings below wait for the final answer.
	if (!config.support_depth_texture) {
		config.depth_internalformat = GL_DEPTH_COMPONENT16;
		config.depth_type = GL_UNSIGNED_SHORT;
		config.support_depth_texture = _can_draw_depth_textures();
	}
	config.support_shadow_cubemaps = config.support_depth_texture;
	config.use_rgba_3d_shadows = !config.support_depth_texture;

	// Of all stages together.
	gl::GetIntegerv(GL_MAX_COMBINED_TEXTURE_IMAGE_UNITS, &config.max_texture_image_units);
	gl::GetIntegerv(GL_MAX_VERTEX_TEXTURE_IMAGE_UNITS, &config.max_vertex_texture_image_units);
	gl::GetIntegerv(GL_MAX_VIEWPORT_DIMS, config.max_viewport_dimensions);
	// Without texture units, vertex shaders can't fetch bones from a texture.
	config.use_skeleton_software = config.max_vertex_texture_image_units == 0;
}

void RasterizerStorageGLES2::initialize() {
	_read_capabilities();
	_read_config();
	shaders.copy.init();
	shaders.cubemap_filter.init();
	shaders.cubemap_filter.set_conditional(CubemapFilterShaderGLES2::LOW_QUALITY,
			!bool(ProjectSettings::get_singleton()->get("rendering/quality/reflections/high_quality_ggx")));
	_make_default_resources();

	uint8_t samples[512];
	for (int i = 0; i < 512; ++i) {
		// The bits of the number behind the point, in reverse.
		double value = 0;
		for (int bit = 0; bit < 9; ++bit) {
			// Bit 0 counts 1/2, bit 1 counts 1/4, and so on to 1/512. So 1 gives 0.5 and is stored
			// as 127, 3 gives 0.75 and 191, and 6 gives 0.375 and 95.
			value += (i >> bit & 1) / double(2 << bit);
		}
		samples[i] = uint8_t(value * 255);
	}
	gl::BindTexture(GL_TEXTURE_2D, radical_inverse_vdc_cache_tex.make());
	gl::PixelStorei(GL_UNPACK_ALIGNMENT, 1);
	gl::TexImage2D(GL_TEXTURE_2D, 0, GL_LUMINANCE, 512, 1, 0, GL_LUMINANCE, GL_UNSIGNED_BYTE, samples);
	// Neighbours in the table have nothing in common, such as 0 and 127, so blending them would
	// give wrong numbers. There is only one level, so a filter with mipmaps would make the texture
	// incomplete.
	gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
	gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
	gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
	gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
	gl::BindTexture(GL_TEXTURE_2D, 0);

	if (config.extensions.has("GL_ARB_seamless_cube_map")) {
		gl::Enable(GL_TEXTURE_CUBE_MAP_SEAMLESS);
	}
	// Later versions have these two always on.
	gl::Enable(GL_POINT_SPRITE);
	gl::Enable(GL_VERTEX_PROGRAM_POINT_SIZE);
}

void RasterizerStorageGLES2::_update_shader(RasterizerStorageMemory::Shader *p_shader) {
	RasterizerStorageGLES::_update_shader(p_shader);
	const Shader *shader = static_cast<Shader *>(p_shader);
	static bool is_reported = false;
	// Whether the shader is valid and reads depths is known only after the base class has dealt
	// with it.
	if (shader->valid && shader->spatial.uses_depth_texture && !config.support_depth_texture && !std::exchange(is_reported, true)) {
		PRINT_ERROR("Using DEPTH_TEXTURE is not permitted on this hardware, operation will fail.");
	}
}
