#include "drivers/gles3/rasterizer_scene_gles3.h"

#include "core/engine/project_settings.h"
#include "servers/visual/delete_records.h"

static Variant _get_setting(const char *p_name) { return ProjectSettings::get_singleton()->get(p_name); }

static Variant _define(const char *p_name, const Variant &p_default, int p_hidden_level, bool p_restart = false) {
	return p_hidden_level > 0 ? global_def_hidden(p_name, p_hidden_level, p_default, p_restart) : global_def(p_name, p_default, p_restart);
}

static int _define_integer(const char *p_name, const Variant &p_default, PropertyHint p_hint, const char *p_values, int p_hidden_level = 0,
		bool p_restart = false) {
	const Variant value = _define(p_name, p_default, p_hidden_level, p_restart);
	ProjectSettings::get_singleton()->set_custom_property_info(p_name, PropertyInfo(Variant::INT, p_name, p_hint, p_values));
	return value;
}

static void _make_buffer(BufferName &r_buffer, GLenum p_target, GLsizeiptr p_size) {
	gl::BindBuffer(p_target, r_buffer.make());
	gl::BufferData(p_target, p_size, nullptr, GL_DYNAMIC_DRAW);
	gl::BindBuffer(p_target, 0);
}

// Of the texture that is bound.
static void _set_sampling(GLenum p_target, GLint p_filter) {
	gl::TexParameteri(p_target, GL_TEXTURE_MIN_FILTER, p_filter);
	gl::TexParameteri(p_target, GL_TEXTURE_MAG_FILTER, p_filter);
	gl::TexParameteri(p_target, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
	gl::TexParameteri(p_target, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
	if (p_target == GL_TEXTURE_CUBE_MAP) {
		gl::TexParameteri(p_target, GL_TEXTURE_WRAP_R, GL_CLAMP_TO_EDGE);
	}
}

void RasterizerSceneGLES3::_make_default_material(DefaultMaterial &r_material, const char *p_code) {
	r_material.shader = storage->shader_create();
	storage->shader_set_code(r_material.shader, p_code);
	r_material.material = storage->material_create();
	storage->material_set_shader(r_material.material, r_material.shader);
}

void RasterizerSceneGLES3::initialize() {
	state.scene_shader.init();
	storage->programs[VisualServer::SHADER_SPATIAL] = &state.scene_shader;
	for (ShaderGLES3 *shader : std::initializer_list<ShaderGLES3 *>{ &state.cube_to_dp_shader, &state.msm_blur_shader, &state.ssao_shader,
				 &state.ssao_blur_shader, &state.sss_shader, &state.ssr_shader, &state.resolve_shader, &state.exposure_shader,
				 &state.tonemap_shader }) {
		shader->init();
	}
	_make_default_material(default_material, "shader_type spatial;\n");
	_make_default_material(default_material_twosided, "shader_type spatial; render_mode cull_disabled;\n");
	_make_default_material(default_worldcoord_material, "shader_type spatial; render_mode world_vertex_coords;\n");
	_make_default_material(default_worldcoord_material_twosided, "shader_type spatial; render_mode cull_disabled,world_vertex_coords;\n");
	_make_default_material(default_overdraw_material,
			"shader_type spatial;\nrender_mode blend_add,unshaded;\n void fragment() { ALBEDO=vec3(0.4,0.8,0.8); ALPHA=0.2; }");

	_make_buffer(state.scene_ubo, GL_UNIFORM_BUFFER, sizeof(SceneDataUBO));
	_make_buffer(state.env_radiance_ubo, GL_UNIFORM_BUFFER, sizeof(EnvironmentRadianceUBO));
	_make_buffer(state.xr_draw_ubo, GL_UNIFORM_BUFFER, sizeof(XRDrawDataUBO));
	_make_buffer(state.xr_sky_ubo, GL_UNIFORM_BUFFER, sizeof(XRDrawPostProcessDataUBO));
	_make_buffer(state.xr_post_process_ubo, GL_UNIFORM_BUFFER, sizeof(XRDrawPostProcessDataUBO));

	render_list.max_elements =
			_define_integer("rendering/limits/rendering/max_renderable_elements", 65536, PROPERTY_HINT_RANGE, "1024,65536,1", 0, true);
	render_list.max_lights = _define_integer("rendering/limits/rendering/max_renderable_lights", 4096, PROPERTY_HINT_RANGE, "16,4096,1");
	render_list.max_reflections =
			_define_integer("rendering/limits/rendering/max_renderable_reflections", 1024, PROPERTY_HINT_RANGE, "8,1024,1");
	render_list.max_lights_per_object =
			_define_integer("rendering/limits/rendering/max_lights_per_object", 32, PROPERTY_HINT_RANGE, "8,1024,1", 0, true);
	// The number of a material within a pass has 16 bits.
	render_list.max_elements = CLAMP(render_list.max_elements, 0, 65536);
	render_list.base_elements.resize(render_list.max_elements);
	render_list.elements.resize(render_list.max_elements);

	constexpr GLsizei SKY_STRIDE = 6 * sizeof(float);
	_make_buffer(state.sky_verts, GL_ARRAY_BUFFER, 4 * SKY_STRIDE);
	gl::BindVertexArray(state.sky_array.make());
	gl::BindBuffer(GL_ARRAY_BUFFER, state.sky_verts);
	gl::VertexAttribPointer(VisualServer::ARRAY_VERTEX, 3, GL_FLOAT, GL_FALSE, SKY_STRIDE, nullptr);
	gl::EnableVertexAttribArray(VisualServer::ARRAY_VERTEX);
	gl::VertexAttribPointer(
			VisualServer::ARRAY_TEX_UV, 3, GL_FLOAT, GL_FALSE, SKY_STRIDE, reinterpret_cast<const void *>(3 * sizeof(float)));
	gl::EnableVertexAttribArray(VisualServer::ARRAY_TEX_UV);
	gl::BindVertexArray(0);
	gl::BindBuffer(GL_ARRAY_BUFFER, 0);

	_make_shadow_cubemaps();
	_make_directional_shadow();
	_make_light_blocks();
	_make_reflection_cubemaps();

	state.immediate_buffer_size = 1024 *
			CLAMP(_define_integer("rendering/limits/buffers/immediate_buffer_size_kb", 2048, PROPERTY_HINT_RANGE, "0,8192,1,or_greater", 2),
					0, 1 << 20);
	_make_buffer(state.immediate_buffer, GL_ARRAY_BUFFER, state.immediate_buffer_size);
	state.immediate_array.make();

	_define_integer("rendering/quality/subsurface_scattering/quality", 1, PROPERTY_HINT_ENUM, "Low,Medium,High", 2);
	_define_integer("rendering/quality/subsurface_scattering/scale", 1.0, PROPERTY_HINT_RANGE, "0.01,8,0.01", 2);
	_define("rendering/quality/subsurface_scattering/follow_surface", false, 2);
	_define("rendering/quality/subsurface_scattering/weight_samples", true, 2);
	_define("rendering/quality/voxel_cone_tracing/high_quality", false, 2);
	_make_exposure_chain();

	gl::BindFramebuffer(GL_FRAMEBUFFER, RasterizerStorageGLES3::system_fbo);
	gl::GetFloatv(GL_ALIASED_LINE_WIDTH_RANGE, state.line_width_range);
	gl::Enable(GL_PROGRAM_POINT_SIZE);
	gl::FrontFace(GL_CW);
}

int RasterizerSceneGLES3::_get_map_size(int p_size, GLenum p_internal_format) const {
	int size = next_power_of_2(CLAMP(p_size, 0, storage->config.max_texture_size));
	for (GLint width = 0; size > 0; size /= 2) {
		gl::TexImage2D(GL_PROXY_TEXTURE_2D, 0, p_internal_format, size, size, 0, GL_RGBA, GL_FLOAT, nullptr);
		gl::GetTexLevelParameteriv(GL_PROXY_TEXTURE_2D, 0, GL_TEXTURE_WIDTH, &width);
		if (width > 0) {
			break;
		}
	}
	return size;
}

void RasterizerSceneGLES3::_make_shadow_cubemaps() {
	constexpr int SMALLEST = 32;
	const int max_size = _get_setting("rendering/quality/shadow_atlas/cubemap_size");
	gl::ActiveTexture(GL_TEXTURE0);
	for (int size = MIN(max_size, storage->config.max_cubemap_texture_size); size >= SMALLEST; size /= 2) {
		ShadowCubeMap map;
		map.size = size;
		gl::BindTexture(GL_TEXTURE_CUBE_MAP, map.cubemap.make());
		for (const GLenum side : CUBE_SIDES) {
			gl::TexImage2D(side, 0, GL_DEPTH_COMPONENT24, size, size, 0, GL_DEPTH_COMPONENT, GL_UNSIGNED_INT, nullptr);
		}
		_set_sampling(GL_TEXTURE_CUBE_MAP, GL_NEAREST);
		for (int i = 0; i < 6; ++i) {
			gl::BindFramebuffer(GL_FRAMEBUFFER, map.fbo[i].make());
			gl::FramebufferTexture2D(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, CUBE_SIDES[i], map.cubemap, 0);
			gl::DrawBuffer(GL_NONE);
			const GLenum status = gl::CheckFramebufferStatus(GL_FRAMEBUFFER);
			CONTINUE_IF(status != 0x8CD5);
		}

		gl::BindTexture(GL_TEXTURE_CUBE_MAP, map.msm_cubemap.make());
		for (const GLenum side : CUBE_SIDES) {
			gl::TexImage2D(side, 0, GL_RGBA32F, size, size, 0, GL_RGBA, GL_FLOAT, nullptr);
		}
		_set_sampling(GL_TEXTURE_CUBE_MAP, GL_NEAREST);
		gl::BindRenderbuffer(GL_RENDERBUFFER, map.msm_depth.make());
		gl::RenderbufferStorage(GL_RENDERBUFFER, GL_DEPTH_COMPONENT24, size, size);
		for (int i = 0; i < 6; ++i) {
			gl::BindFramebuffer(GL_FRAMEBUFFER, map.msm_fbo[i].make());
			gl::FramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, CUBE_SIDES[i], map.msm_cubemap, 0);
			gl::FramebufferRenderbuffer(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_RENDERBUFFER, map.msm_depth);
			const GLenum status = gl::CheckFramebufferStatus(GL_FRAMEBUFFER);
			CONTINUE_IF(status != 0x8CD5);
		}
		shadow_cubemaps.push_back(std::move(map));
	}
	gl::BindTexture(GL_TEXTURE_CUBE_MAP, 0);
	gl::BindRenderbuffer(GL_RENDERBUFFER, 0);
}

void RasterizerSceneGLES3::_make_directional_shadow() {
	const int size = _get_setting("rendering/quality/directional_shadow/size");
	// Moments take more than depths.
	directional_shadow.size = _get_map_size(size, GL_RGBA32F);
	gl::BindFramebuffer(GL_FRAMEBUFFER, directional_shadow.fbo.make());
	gl::BindTexture(GL_TEXTURE_2D, directional_shadow.depth.make());
	gl::TexImage2D(GL_TEXTURE_2D, 0, GL_DEPTH_COMPONENT24, directional_shadow.size, directional_shadow.size, 0, GL_DEPTH_COMPONENT,
			GL_UNSIGNED_INT, nullptr);
	_set_sampling(GL_TEXTURE_2D, GL_LINEAR);
	gl::FramebufferTexture2D(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_TEXTURE_2D, directional_shadow.depth, 0);
	gl::DrawBuffer(GL_NONE);
	if (gl::CheckFramebufferStatus(GL_FRAMEBUFFER) != GL_FRAMEBUFFER_COMPLETE) {
		PRINT_ERROR("Directional shadow framebuffer status invalid");
	}
	gl::BindTexture(GL_TEXTURE_2D, 0);
}

// They hold as much as a block of uniforms can.
void RasterizerSceneGLES3::_make_light_blocks() {
	GLint block_size = 0;
	gl::GetIntegerv(GL_MAX_UNIFORM_BLOCK_SIZE, &block_size);
	const auto get_count = [block_size](int p_wanted, size_t p_size) { return CLAMP(p_wanted, 1, int(block_size / p_size)); };
	state.max_ubo_lights = get_count(render_list.max_lights, sizeof(LightDataUBO));
	state.max_ubo_reflections = get_count(render_list.max_reflections, sizeof(ReflectionProbeDataUBO));
	constexpr int BONE_SIZE = 48;
	state.max_skeleton_bones = get_count(2048, BONE_SIZE);
	state.omni_array_tmp.resize(state.max_ubo_lights);
	state.spot_array_tmp.resize(state.max_ubo_lights);
	state.reflection_array_tmp.resize(state.max_ubo_reflections);
	_make_buffer(state.omni_array_ubo, GL_UNIFORM_BUFFER, state.max_ubo_lights * sizeof(LightDataUBO));
	_make_buffer(state.spot_array_ubo, GL_UNIFORM_BUFFER, state.max_ubo_lights * sizeof(LightDataUBO));
	_make_buffer(state.reflection_array_ubo, GL_UNIFORM_BUFFER, state.max_ubo_reflections * sizeof(ReflectionProbeDataUBO));
	_make_buffer(state.directional_ubo, GL_UNIFORM_BUFFER, sizeof(DirectionalLightDataUBO));

	_define_integer("rendering/quality/lighting/max_forward_lights_per_object", 8, PROPERTY_HINT_RANGE, "4,16,1", 3);
	state.max_forward_lights_per_object = CLAMP(render_list.max_lights_per_object, 1, state.max_ubo_lights);

	const auto define = [this](const char *p_name, int p_value) {
		state.scene_shader.custom_defines.push_back((String("#define ") + p_name + " " + itos(p_value)).ascii());
	};
	define("MAX_LIGHT_DATA_STRUCTS", state.max_ubo_lights);
	define("MAX_FORWARD_LIGHTS", state.max_forward_lights_per_object);
	define("MAX_REFLECTION_DATA_STRUCTS", state.max_ubo_reflections);
	define("MAX_SKELETON_BONES", state.max_skeleton_bones);
}

void RasterizerSceneGLES3::_make_reflection_cubemaps() {
	gl::ActiveTexture(GL_TEXTURE0);
	for (int size = 512; size >= 32; size /= 2) {
		ReflectionCubeMap map;
		map.size = size;
		gl::BindTexture(GL_TEXTURE_2D, map.depth.make());
		gl::TexImage2D(GL_TEXTURE_2D, 0, GL_DEPTH_COMPONENT24, size, size, 0, GL_DEPTH_COMPONENT, GL_UNSIGNED_INT, nullptr);
		_set_sampling(GL_TEXTURE_2D, GL_NEAREST);
		gl::BindTexture(GL_TEXTURE_CUBE_MAP, map.cubemap.make());
		for (const GLenum side : CUBE_SIDES) {
			gl::TexImage2D(side, 0, GL_RGBA16F, size, size, 0, GL_RGBA, GL_HALF_FLOAT, nullptr);
		}
		_set_sampling(GL_TEXTURE_CUBE_MAP, GL_NEAREST);
		for (int i = 0; i < 6; ++i) {
			gl::BindFramebuffer(GL_FRAMEBUFFER, map.fbo[i].make());
			gl::FramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, CUBE_SIDES[i], map.cubemap, 0);
			gl::FramebufferTexture2D(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_TEXTURE_2D, map.depth, 0);
			const GLenum status = gl::CheckFramebufferStatus(GL_FRAMEBUFFER);
			CONTINUE_IF(status != 0x8CD5);
		}
		reflection_cubemaps.push_back(std::move(map));
	}
	gl::BindTexture(GL_TEXTURE_2D, 0);
	gl::BindTexture(GL_TEXTURE_CUBE_MAP, 0);
}

void RasterizerSceneGLES3::_make_exposure_chain() {
	const RasterizerStorageGLES3::Config &config = storage->config;
	GLenum internal_format = GL_RGB10_A2;
	GLenum type = GL_UNSIGNED_INT_2_10_10_10_REV;
	GLenum format = GL_RGBA;
	if (config.framebuffer_float_supported || config.framebuffer_half_float_supported) {
		internal_format = config.framebuffer_float_supported ? GL_R32F : GL_R16F;
		type = config.framebuffer_float_supported ? GL_FLOAT : GL_HALF_FLOAT;
		format = GL_RED;
	}
	gl::ActiveTexture(GL_TEXTURE0);
	for (int size = exposure_shrink_size; size > 0; size /= 3) {
		RenderTarget::Exposure level;
		gl::BindFramebuffer(GL_FRAMEBUFFER, level.fbo.make());
		gl::BindTexture(GL_TEXTURE_2D, level.color.make());
		gl::TexImage2D(GL_TEXTURE_2D, 0, internal_format, size, size, 0, format, type, nullptr);
		_set_sampling(GL_TEXTURE_2D, GL_NEAREST);
		gl::FramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, level.color, 0);
		exposure_shrink.push_back(std::move(level));
		const GLenum status = gl::CheckFramebufferStatus(GL_FRAMEBUFFER);
		CONTINUE_IF(status != 0x8CD5);
	}
	gl::BindTexture(GL_TEXTURE_2D, 0);
}

void RasterizerSceneGLES3::iteration() {
	shadow_filter_mode_setting =
			ShadowFilterMode(CLAMP(int(_get_setting("rendering/quality/shadows/filter_mode")), 0, int(SHADOW_FILTER_MSM_HIGH)));
	subsurface_scatter_follow_surface = _get_setting("rendering/quality/subsurface_scattering/follow_surface");
	subsurface_scatter_weight_samples = _get_setting("rendering/quality/subsurface_scattering/weight_samples");
	subsurface_scatter_quality = _get_setting("rendering/quality/subsurface_scattering/quality");
	subsurface_scatter_size = _get_setting("rendering/quality/subsurface_scattering/scale");
	storage->config.use_lightmap_filter_bicubic = _get_setting("rendering/quality/lightmapping/use_bicubic_sampling");
	state.scene_shader.set_conditional(SceneShaderGLES3::USE_LIGHTMAP_FILTER_BICUBIC, storage->config.use_lightmap_filter_bicubic);
	state.scene_shader.set_conditional(
			SceneShaderGLES3::VCT_QUALITY_HIGH, _get_setting("rendering/quality/voxel_cone_tracing/high_quality"));
	msm_light_bleed = _get_setting("rendering/quality/shadows/msm_light_bleed");
	msm_shadow_depth_bias = _get_setting("rendering/quality/shadows/msm_shadow_depth_bias");
	msm_shadow_bias = _get_setting("rendering/quality/shadows/msm_shadow_bias");
	msm_shadow_blur_size = float(_get_setting("rendering/quality/shadows/msm_shadow_blur_size"));
}

template <typename T>
static bool _free(RID_Owner<T> &p_owner, const RID &p_rid) {
	if (!p_owner.owns(p_rid)) {
		return false;
	}
	T *record = p_owner.getornull(p_rid);
	p_owner.free(p_rid);
	memdelete(record);
	return true;
}

bool RasterizerSceneGLES3::free(const RID &p_rid) {
	if (light_instance_owner.owns(p_rid)) {
		LightInstance *instance = light_instance_owner.getornull(p_rid);
		if (first_directional_light == instance) {
			first_directional_light = nullptr;
		}
		if (directional_light == instance) {
			directional_light = nullptr;
		}
		for (const RID &rid : instance->shadow_atlases) {
			ShadowAtlas *atlas = shadow_atlas_owner.getornull(rid);
			if (!atlas) {
				continue;
			}
			CONTINUE_IF(!atlas->shadow_owners.has(p_rid));
			const uint32_t key = atlas->shadow_owners[p_rid];
			atlas->quadrants[key >> ShadowAtlas::QUADRANT_SHIFT].shadows[key & ShadowAtlas::SHADOW_INDEX_MASK].owner = RID();
			atlas->shadow_owners.erase(p_rid);
		}
	}
	if (shadow_atlas_owner.owns(p_rid)) {
		shadow_atlas_set_size(p_rid, 0);
	} else if (reflection_atlas_owner.owns(p_rid)) {
		reflection_atlas_set_size(p_rid, 0);
	} else if (reflection_probe_instance_owner.owns(p_rid)) {
		reflection_probe_release_atlas_index(p_rid);
	}
	return _free(light_instance_owner, p_rid) || _free(shadow_atlas_owner, p_rid) || _free(reflection_atlas_owner, p_rid) ||
			_free(reflection_probe_instance_owner, p_rid) || _free(environment_owner, p_rid) || _free(gi_probe_instance_owner, p_rid);
}

RasterizerSceneGLES3::~RasterizerSceneGLES3() {
	for (const DefaultMaterial *material : { &default_material, &default_material_twosided, &default_worldcoord_material,
				 &default_worldcoord_material_twosided, &default_overdraw_material }) {
		if (material->material.is_valid()) {
			storage->free(material->material);
			storage->free(material->shader);
		}
	}
	// The storage lives on, and its shaders have their code there.
	storage->programs[VisualServer::SHADER_SPATIAL] = nullptr;
	delete_records(environment_owner);
	delete_records(light_instance_owner);
	delete_records(shadow_atlas_owner);
	delete_records(reflection_atlas_owner);
	delete_records(reflection_probe_instance_owner);
	delete_records(gi_probe_instance_owner);
}
