/*
 * Sets up and releases what the 3D renderer keeps between views: programs, blocks of uniforms,
 * limits and the chain of pictures for exposure. `initialize` needs the context and the loaded
 * functions; `iteration` then carries changed settings into fields and shader conditionals. Limits
 * come from the settings and from the driver's block size, and reach the scene program as defines,
 * so that its limits and the buffers agree. `free` cuts the ties of a single record before it
 * goes, and the destructor deletes those that remain.
 */
#include "drivers/gles3/rasterizer_scene_gles3.h"

#include "core/engine/project_settings.h"
#include "servers/visual/delete_records.h"

static Variant _get_setting(const char *p_name) { return ProjectSettings::get_singleton()->get(p_name); }

void RasterizerSceneGLES3::initialize() {
	state.scene_shader.init();
	storage->programs[VisualServer::SHADER_SPATIAL] = &state.scene_shader;
	for (ShaderGLES3 *shader : std::initializer_list<ShaderGLES3 *>{ &state.ssao_shader, &state.ssao_blur_shader, &state.sss_shader,
				 &state.ssr_shader, &state.resolve_shader, &state.exposure_shader }) {
		shader->init();
	}
	_initialize();

	_make_buffer(state.scene_ubo, GL_UNIFORM_BUFFER, sizeof(SceneDataUBO));
	_make_buffer(state.env_radiance_ubo, GL_UNIFORM_BUFFER, sizeof(EnvironmentRadianceUBO));
	_make_buffer(state.xr_draw_ubo, GL_UNIFORM_BUFFER, sizeof(XRDrawDataUBO));
	_make_buffer(state.xr_sky_ubo, GL_UNIFORM_BUFFER, sizeof(XRDrawPostProcessDataUBO));
	_make_buffer(state.xr_post_process_ubo, GL_UNIFORM_BUFFER, sizeof(XRDrawPostProcessDataUBO));

	const int max_elements =
			_define_integer("rendering/limits/rendering/max_renderable_elements", 65536, PROPERTY_HINT_RANGE, "1024,65536,1", 0, true);
	state.max_lights = _define_integer("rendering/limits/rendering/max_renderable_lights", 4096, PROPERTY_HINT_RANGE, "16,4096,1");
	state.max_reflections = _define_integer("rendering/limits/rendering/max_renderable_reflections", 1024, PROPERTY_HINT_RANGE, "8,1024,1");
	state.max_lights_per_object =
			_define_integer("rendering/limits/rendering/max_lights_per_object", 32, PROPERTY_HINT_RANGE, "8,1024,1", 0, true);
	// The number of a material within a pass has 16 bits.
	render_list.max_elements = CLAMP(max_elements, 0, 65536);

	_make_light_blocks();

	_define_integer("rendering/quality/subsurface_scattering/quality", 1, PROPERTY_HINT_ENUM, "Low,Medium,High", 2);
	_define_integer("rendering/quality/subsurface_scattering/scale", 1.0, PROPERTY_HINT_RANGE, "0.01,8,0.01", 2);
	global_def_hidden("rendering/quality/subsurface_scattering/follow_surface", 2, false);
	global_def_hidden("rendering/quality/subsurface_scattering/weight_samples", 2, true);
	global_def_hidden("rendering/quality/voxel_cone_tracing/high_quality", 2, false);
	_make_exposure_chain();

	// Building the chain leaves the framebuffer of its last level bound, so the window's is bound
	// again.
	gl::BindFramebuffer(GL_FRAMEBUFFER, RasterizerStorageGLES3::system_fbo);
}

// Makes blocks for as many lights as a block of uniforms can hold.
void RasterizerSceneGLES3::_make_light_blocks() {
	GLint block_size = 0;
	gl::GetIntegerv(GL_MAX_UNIFORM_BLOCK_SIZE, &block_size);
	// Whole records only, and at least one. With blocks of 65536 bytes, 160 bytes a light allow
	// 409 lights, 144 bytes a probe allow 455 probes, and 48 bytes a bone allow 1365 bones instead
	// of the 2048 wanted.
	const auto get_count = [block_size](int p_wanted, size_t p_size) { return CLAMP(p_wanted, 1, int(block_size / p_size)); };
	state.max_ubo_lights = get_count(state.max_lights, sizeof(LightDataUBO));
	state.max_ubo_reflections = get_count(state.max_reflections, sizeof(ReflectionProbeDataUBO));
	constexpr int BONE_SIZE = 48;
	state.max_skeleton_bones = get_count(2048, BONE_SIZE);
	// The arrays in memory get as many entries as the buffers below, so what fits into one fits
	// into the other.
	state.omni_array_tmp.resize(state.max_ubo_lights);
	state.spot_array_tmp.resize(state.max_ubo_lights);
	state.reflection_array_tmp.resize(state.max_ubo_reflections);
	_make_buffer(state.omni_array_ubo, GL_UNIFORM_BUFFER, state.max_ubo_lights * sizeof(LightDataUBO));
	_make_buffer(state.spot_array_ubo, GL_UNIFORM_BUFFER, state.max_ubo_lights * sizeof(LightDataUBO));
	_make_buffer(state.reflection_array_ubo, GL_UNIFORM_BUFFER, state.max_ubo_reflections * sizeof(ReflectionProbeDataUBO));
	_make_buffer(state.directional_ubo, GL_UNIFORM_BUFFER, sizeof(DirectionalLightDataUBO));

	_define_integer("rendering/quality/lighting/max_forward_lights_per_object", 8, PROPERTY_HINT_RANGE, "4,16,1", 3);
	// An object can't be reached by more lights than the block holds: the default of 32 stays with
	// room for 409, but a block for 20 would lower it to 20.
	state.max_forward_lights_per_object = CLAMP(state.max_lights_per_object, 1, state.max_ubo_lights);

	const auto define = [this](const char *p_name, int p_value) {
		state.scene_shader.custom_defines.push_back((String("#define ") + p_name + " " + itos(p_value)).ascii());
	};
	// These have to be the same numbers that sized the buffers above. If a limit changes in one
	// place only, the shader and the buffers disagree about how many records there are.
	define("MAX_LIGHT_DATA_STRUCTS", state.max_ubo_lights);
	define("MAX_FORWARD_LIGHTS", state.max_forward_lights_per_object);
	define("MAX_REFLECTION_DATA_STRUCTS", state.max_ubo_reflections);
	define("MAX_SKELETON_BONES", state.max_skeleton_bones);
}

void RasterizerSceneGLES3::_make_exposure_chain() {
	const RasterizerStorageGLES3::Config &config = storage->config;
	// The fallback when no float format can be drawn to. Otherwise one red channel is enough, with
	// 32 bits preferred over 16.
	GLenum internal_format = GL_RGB10_A2;
	GLenum type = GL_UNSIGNED_INT_2_10_10_10_REV;
	GLenum format = GL_RGBA;
	if (config.framebuffer_float_supported || config.framebuffer_half_float_supported) {
		internal_format = config.framebuffer_float_supported ? GL_R32F : GL_R16F;
		type = config.framebuffer_float_supported ? GL_FLOAT : GL_HALF_FLOAT;
		format = GL_RED;
	}
	gl::ActiveTexture(GL_TEXTURE0);
	// Starting from 243, the sides are 243, 81, 27, 9, 3 and 1. Then 1 / 3 gives 0 and ends the
	// loop, so the last level is a single pixel. Another starting size should be a power of three
	// too, or the divisions round down.
	for (int size = exposure_shrink_size; size > 0; size /= 3) {
		RenderTarget::Exposure level;
		gl::BindFramebuffer(GL_FRAMEBUFFER, level.fbo.make());
		gl::BindTexture(GL_TEXTURE_2D, level.color.make());
		gl::TexImage2D(GL_TEXTURE_2D, 0, internal_format, size, size, 0, format, type, nullptr);
		// OpenGL's default filter for shrinking expects mipmaps, and a texture with a single level
		// would be incomplete with it.
		_set_sampling(GL_TEXTURE_2D, GL_NEAREST);
		gl::FramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, level.color, 0);
		// `level` is empty after the move, but the check below asks about the framebuffer that is
		// still bound. A level that fails it is reported and stays in the chain.
		exposure_shrink.push_back(std::move(level));
		LEAVE_IF("Condition \"status != 0x8CD5\" is true. Continuing.",
				gl::CheckFramebufferStatus(GL_FRAMEBUFFER) != GL_FRAMEBUFFER_COMPLETE, continue);
	}
	gl::BindTexture(GL_TEXTURE_2D, 0);
}

void RasterizerSceneGLES3::iteration() {
	_read_settings();
	subsurface_scatter_follow_surface = _get_setting("rendering/quality/subsurface_scattering/follow_surface");
	subsurface_scatter_weight_samples = _get_setting("rendering/quality/subsurface_scattering/weight_samples");
	subsurface_scatter_quality = _get_setting("rendering/quality/subsurface_scattering/quality");
	subsurface_scatter_size = _get_setting("rendering/quality/subsurface_scattering/scale");
	// Conditionals select the variant of the scene program, so a changed setting takes effect
	// without starting the renderer again.
	state.scene_shader.set_conditional(SceneShaderGLES3::USE_LIGHTMAP_FILTER_BICUBIC, storage->config.use_lightmap_filter_bicubic);
	state.scene_shader.set_conditional(
			SceneShaderGLES3::VCT_QUALITY_HIGH, _get_setting("rendering/quality/voxel_cone_tracing/high_quality"));
}

bool RasterizerSceneGLES3::free(const RID &p_rid) {
	if (light_instance_owner.owns(p_rid)) {
		// Both pointers may refer to the same light, so each is compared and cleared; otherwise
		// one would dangle once the record is gone.
		for (LightInstance **light : { &first_directional_light, &directional_light }) {
			if (*light && (*light)->self == p_rid) {
				*light = nullptr;
			}
		}
	} else if (reflection_atlas_owner.owns(p_rid)) {
		// Done while the record still exists, because the resize looks the atlas up by its RID.
		reflection_atlas_set_size(p_rid, 0);
	} else if (reflection_probe_instance_owner.owns(p_rid)) {
		// Gives the cell back first, so that the atlas doesn't keep a freed instance as its owner.
		reflection_probe_release_atlas_index(p_rid);
	}
	// The steps above only cut ties; the record is released here. The first owner that knows the
	// RID ends the chain, and false means that none did.
	return RasterizerSceneGLES::free(p_rid) || _free(reflection_atlas_owner, p_rid) || _free(reflection_probe_instance_owner, p_rid) ||
			_free(gi_probe_instance_owner, p_rid);
}

RasterizerSceneGLES3::~RasterizerSceneGLES3() {
	_finish();
	// Records that were not freed one by one go here, while the owners still exist: members are
	// destroyed only after this body.
	delete_records(reflection_atlas_owner);
	delete_records(reflection_probe_instance_owner);
	delete_records(gi_probe_instance_owner);
}
