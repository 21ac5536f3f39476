// The 3D half of the OpenGL 3.3 renderer: environments, what it keeps for lights and probes that are in a scene, and the drawing of a
// view. Only the thread that owns the context calls it.
//
// A view goes this way (`render_scene`): its environment, lights and probes become blocks of uniforms; each surface of what is in sight
// becomes an element of the render list, whose key says how to draw it; the sorted list is drawn, opaque elements before transparent
// ones; then come the effects. Shadow passes (`render_shadow`) draw another list with the same program.
//
// There is a source for each of these steps, like _environment, _lights or _render_list.
#pragma once

#include "core/containers/map.h"
#include "drivers/gles3/rasterizer_storage_gles3.h"
#include "drivers/gles3/shaders/cube_to_dp.glsl.h"
#include "drivers/gles3/shaders/exposure.glsl.h"
#include "drivers/gles3/shaders/msm_blur.glsl.h"
#include "drivers/gles3/shaders/resolve.glsl.h"
#include "drivers/gles3/shaders/scene.glsl.h"
#include "drivers/gles3/shaders/screen_space_reflection.glsl.h"
#include "drivers/gles3/shaders/ssao.glsl.h"
#include "drivers/gles3/shaders/ssao_blur.glsl.h"
#include "drivers/gles3/shaders/subsurf_scattering.glsl.h"
#include "drivers/gles3/shaders/tonemap.glsl.h"
#include "servers/visual/rasterizer/rasterizer_scene.h"

class RasterizerSceneGLES3 : public RasterizerScene {
public:
	using Storage = RasterizerStorageGLES3;
	using Material = RasterizerStorageGLES::Material;
	using Shader = RasterizerStorageGLES::Shader;
	using RenderTarget = Storage::RenderTarget;

	// The setting "rendering/quality/shadows/filter_mode". The last two blur maps of moments instead of comparing depths.
	enum ShadowFilterMode : int {
		SHADOW_FILTER_DISABLED,
		SHADOW_FILTER_PCF5,
		SHADOW_FILTER_PCF13,
		SHADOW_FILTER_MSM_NORMAL,
		SHADOW_FILTER_MSM_HIGH,
	};
	// A background beyond `VisualServer::EnvironmentBG`: the picture of a camera.
	static constexpr int ENV_BG_CAMERA_FEED = 6;

	// Of the scene program, counted from the last unit. The textures of materials begin with unit 0.
	enum TextureUnit : int {
		UNIT_SKELETON = 1,
		UNIT_RADIANCE_MAP = 2,
		UNIT_REFLECTION_ATLAS = 3,
		UNIT_DIRECTIONAL_SHADOW = 4,
		UNIT_SHADOW_ATLAS = 5,
		UNIT_IRRADIANCE_MAP = 6,
		UNIT_SCREEN_TEXTURE = 7,
		UNIT_DEPTH_TEXTURE = 8,
		// No variant has both.
		UNIT_LIGHTMAP = 9,
		UNIT_GI_PROBE1 = 9,
		UNIT_GI_PROBE2 = 10,
		UNIT_DIRECTIONAL_SHADOW_MSM = 11,
		UNIT_SHADOW_ATLAS_MSM = 12,
	};
	enum UniformBlock : GLuint {
		BLOCK_SCENE,
		BLOCK_MATERIAL,
		BLOCK_RADIANCE,
		BLOCK_DIRECTIONAL_LIGHT,
		BLOCK_OMNI_LIGHTS,
		BLOCK_SPOT_LIGHTS,
		BLOCK_REFLECTION_PROBES,
		BLOCK_XR_DRAW,
		BLOCK_XR_SKY,
		BLOCK_XR_POST_PROCESS,
	};

	struct Environment : RID_Data {
		// Or `ENV_BG_CAMERA_FEED`.
		int background_mode = VisualServer::ENV_BG_CLEAR_COLOR;
		RID background_sky;
		// In degrees; 0 for the camera's.
		float background_sky_custom_fov = 0;
		Basis background_sky_orientation;
		Color background_color{ 0, 0, 0, 1 };
		float background_energy = 1;
		int background_camera_feed_id = 0;
		int background_canvas_max_layer = 0;
		Color ambient_light_color{ 0, 0, 0, 1 };
		float ambient_light_energy = 1;
		float ambient_light_sky_contribution = 0;

		bool ss_reflections_enabled = false;
		int ss_reflections_max_steps = 64;
		float ss_reflections_fade_in = 0.15;
		float ss_reflections_fade_out = 2;
		float ss_reflections_depth_tolerance = 0.2;
		bool ss_reflections_roughness = true;

		bool ssao_enabled = false;
		float ssao_intensity = 1;
		float ssao_radius = 1;
		float ssao_intensity2 = 1;
		float ssao_radius2 = 0;
		float ssao_bias = 0.01;
		float ssao_light_affect = 0;
		float ssao_ao_channel_affect = 0;
		Color ssao_color{ 0, 0, 0, 1 };
		VisualServer::EnvironmentSSAOQuality ssao_quality = VisualServer::ENV_SSAO_QUALITY_LOW;
		float ssao_edge_sharpness = 4;
		VisualServer::EnvironmentSSAOBlur ssao_blur = VisualServer::ENV_SSAO_BLUR_3x3;

		bool glow_enabled = false;
		// A bit for each level from the finest on: the third and the fifth.
		int glow_levels = 1 << 2 | 1 << 4;
		float glow_intensity = 0.8;
		float glow_strength = 1;
		float glow_bloom = 0;
		VisualServer::EnvironmentGlowBlendMode glow_blend_mode = VisualServer::GLOW_BLEND_MODE_SOFTLIGHT;
		float glow_hdr_threshold = 1;
		float glow_hdr_scale = 2;
		float glow_hdr_luminance_cap = 12;
		bool glow_bicubic_upscale = false;

		VisualServer::EnvironmentToneMapper tonemap_mode = VisualServer::ENV_TONE_MAPPER_LINEAR;
		float tonemap_exposure = 1;
		float tonemap_white = 1;
		bool auto_exposure_enabled = false;
		float auto_exposure_speed = 0.5;
		float auto_exposure_min_luma = 0.05;
		float auto_exposure_max_luma = 8;
		float auto_exposure_scale = 0.4;

		struct DOFBlur {
			bool enabled = false;
			float distance = 0;
			float transition = 0;
			float amount = 0.1;
			VisualServer::EnvironmentDOFBlurQuality quality = VisualServer::ENV_DOF_BLUR_QUALITY_MEDIUM;
		};
		DOFBlur dof_blur_far{ .distance = 10, .transition = 5 };
		DOFBlur dof_blur_near{ .distance = 2, .transition = 1 };

		bool adjustment_enabled = false;
		float adjustment_brightness = 1;
		float adjustment_contrast = 1;
		float adjustment_saturation = 1;
		RID adjustment_color_correction;

		bool fog_enabled = false;
		// The alpha is the density.
		Color fog_color{ 0.5, 0.5, 0.5, 1 };
		Color fog_sun_color{ 0.8, 0.8, 0, 1 };
		float fog_sun_amount = 0;
		bool fog_depth_enabled = true;
		float fog_depth_begin = 10;
		// 0 for where the camera's view ends.
		float fog_depth_end = 0;
		float fog_depth_curve = 1;
		bool fog_transmit_enabled = true;
		float fog_transmit_curve = 1;
		bool fog_height_enabled = false;
		float fog_height_min = 10;
		float fog_height_max = 0;
		float fog_height_curve = 1;
	};

	// A light that is in a scene.
	struct LightInstance : RID_Data {
		// The camera of a shadow pass, and where its range ends.
		struct ShadowTransform {
			CameraMatrix camera;
			Transform transform;
			float farplane = 0;
			float split = 0;
			float bias_scale = 0;
		};
		ShadowTransform shadow_transform[4];
		RID self;
		RID light;
		// What `light` names. The scene frees its instances first.
		Storage::Light *light_ptr = nullptr;
		Transform transform;
		// `scene_pass` when it was last in sight, and when it last got a part of the directional shadow map.
		uint64_t last_scene_pass = 0;
		uint64_t last_scene_shadow_pass = 0;
		// `render_pass` of the last view that it lights, and its place among the lights there.
		uint64_t last_pass = 0;
		uint16_t light_index = 0;
		uint16_t light_directional_index = 0;
		// In pixels of the directional shadow map.
		Rect2 directional_rect;
		// Where it has a slot.
		Set<RID> shadow_atlases;
	};

	// What the filter modes for moments need beside a map of depths: the moments, and what is left of them after each of the two passes
	// that blur them. Without names in other modes, and until the first shadow needs them: they are large.
	struct MomentMaps {
		int size = 0;
		GLenum format = 0;
		FramebufferName msm_fbo;
		RenderbufferName msm_depth;
		TextureName msm_color;
		FramebufferName msm_blur_fbo[2];
		TextureName msm_blur_color[2];
	};

	// The shadow maps of omni and spot lights: a square in four quadrants, each with as many slots across as down.
	struct ShadowAtlas : RID_Data {
		struct Quadrant {
			struct Shadow {
				// The light's instance; empty when it is free.
				RID owner;
				// Of the light, when it was last drawn.
				uint64_t version = 0;
				// In milliseconds.
				uint64_t alloc_tick = 0;
			};
			// Slots in a row; 0 for none.
			uint32_t subdivision = 0;
			LocalVector<Shadow> shadows;
		};
		// Where a slot lies.
		static constexpr int QUADRANT_SHIFT = 27;
		static constexpr uint32_t SHADOW_INDEX_MASK = (1u << QUADRANT_SHIFT) - 1;
		// For a slot that must be drawn anew. No light ever gets there.
		static constexpr uint64_t NO_VERSION = UINT64_MAX;

		Quadrant quadrants[4];
		// The quadrants from the smallest slots to the largest, and the fewest slots in a row that one has.
		int size_order[4] = { 0, 1, 2, 3 };
		int smallest_subdiv = 0;
		int size = 0;
		FramebufferName fbo;
		TextureName depth;
		MomentMaps moments;
		// Where the slots were drawn.
		bool uses_moments = false;
		// By the light's instance: the quadrant above `QUADRANT_SHIFT`, and the slot.
		Map<RID, uint32_t> shadow_owners;

		// In pixels.
		Rect2 get_slot_rect(uint32_t p_key) const {
			const uint32_t quadrant = p_key >> QUADRANT_SHIFT & 3;
			const uint32_t shadow = p_key & SHADOW_INDEX_MASK;
			const uint32_t subdivision = quadrants[quadrant].subdivision;
			const uint32_t quadrant_size = uint32_t(size) / 2;
			const uint32_t shadow_size = quadrant_size / subdivision;
			return Rect2((quadrant & 1) * quadrant_size + shadow_size * (shadow % subdivision),
					(quadrant >> 1) * quadrant_size + shadow_size * (shadow / subdivision), shadow_size, shadow_size);
		}
	};

	// What reflection probes saw: a square with a cell for each, with smaller levels for rougher surfaces.
	struct ReflectionAtlas : RID_Data {
		struct Reflection {
			// The probe's instance; empty when it is free.
			RID owner;
		};
		static constexpr int LEVEL_COUNT = 6;

		// Cells in a row.
		int subdiv = 0;
		int size = 0;
		FramebufferName fbo[LEVEL_COUNT];
		TextureName color;
		LocalVector<Reflection> reflections;
	};

	struct ReflectionProbeInstance : RID_Data {
		Storage::ReflectionProbe *probe_ptr = nullptr;
		RID probe;
		RID self;
		// Where it has a cell, which one, and how many of its levels are done; -1 without one.
		RID atlas;
		int reflection_atlas_index = -1;
		int render_step = -1;
		// `render_pass` of the last view that it is in, and its place among the probes there.
		uint64_t last_pass = 0;
		int reflection_index = 0;
		Transform transform;
	};

	struct GIProbeInstance : RID_Data {
		RID data;
		Storage::GIProbe *probe = nullptr;
		// The texture of `data`.
		GLuint tex_cache = 0;
		// One over its cells in each direction.
		Vector3 cell_size_cache;
		Vector3 bounds;
		Transform transform_to_data;
	};

	// The order of the sides of all cube maps here: -x, +x, -y, +y, -z, +z.
	static constexpr GLenum CUBE_SIDES[] = {
		GL_TEXTURE_CUBE_MAP_NEGATIVE_X,
		GL_TEXTURE_CUBE_MAP_POSITIVE_X,
		GL_TEXTURE_CUBE_MAP_NEGATIVE_Y,
		GL_TEXTURE_CUBE_MAP_POSITIVE_Y,
		GL_TEXTURE_CUBE_MAP_NEGATIVE_Z,
		GL_TEXTURE_CUBE_MAP_POSITIVE_Z,
	};

	// What an omni light sees, before it becomes two halves in an atlas.
	struct ShadowCubeMap {
		FramebufferName fbo[6];
		TextureName cubemap;
		int size = 0;
		// With moments.
		RenderbufferName msm_depth;
		FramebufferName msm_fbo[6];
		TextureName msm_cubemap;
	};

	// What a reflection probe sees, before it is filtered into an atlas.
	struct ReflectionCubeMap {
		FramebufferName fbo[6];
		TextureName cubemap;
		TextureName depth;
		int size = 0;
	};

	struct RenderList {
		// One surface with one material.
		struct Element {
			const InstanceBase *instance;
			Storage::Geometry *geometry;
			Material *material;
			// The multimesh or particles that it belongs to, or null.
			Storage::Instantiable *owner;
			// How to draw it, by `SortKey`: elements that lie next to each other need few changes.
			uint64_t sort_key;
		};
		// What is sorted instead.
		struct Order {
			uint64_t key;
			uint32_t index;

			bool operator<(const Order &p_order) const { return key != p_order.key ? key < p_order.key : index < p_order.index; }
		};

		int max_elements = 65536;
		int max_lights = 4096;
		int max_reflections = 1024;
		int max_lights_per_object = 32;

		// Both have room for `max_elements`. Opaque elements lie in front of `elements`, transparent ones at its end.
		LocalVector<Element> base_elements;
		LocalVector<Order> elements;
		int element_count = 0;
		int alpha_element_count = 0;

		void clear() { element_count = alpha_element_count = 0; }
		Order *get_alpha_elements() { return elements.ptr() + max_elements - alpha_element_count; }
		// By their keys.
		void sort_by_key();
		// The nearest first.
		void sort_by_depth();
		// Those with a higher priority last, and within it the nearest.
		void sort_alpha_by_reverse_depth_and_priority();
	};
	// The bits of a key.
	struct SortKey {
		static constexpr uint64_t MIRROR = 1;
		static constexpr uint64_t CULL_DISABLED = 1 << 2;
		static constexpr uint64_t OPAQUE_PREPASS = 1 << 3;
		static constexpr int GEOMETRY_TYPE_SHIFT = 5;
		static constexpr int GEOMETRY_INDEX_SHIFT = 8;
		static constexpr int MATERIAL_INDEX_SHIFT = 28;
		static constexpr int SHADING_SHIFT = 44;
		static constexpr uint64_t VERTEX_LIT = uint64_t(1) << 44;
		static constexpr uint64_t GI_PROBES = uint64_t(1) << 45;
		static constexpr uint64_t LIGHTMAP = uint64_t(1) << 46;
		static constexpr uint64_t LIGHTMAP_LAYERED = uint64_t(1) << 47;
		static constexpr uint64_t LIGHTMAP_CAPTURE = uint64_t(1) << 48;
		static constexpr uint64_t NO_DIRECTIONAL = uint64_t(1) << 49;
		static constexpr uint64_t UNSHADED = uint64_t(1) << 50;
		static constexpr int DEPTH_LAYER_SHIFT = 52;
		static constexpr int PRIORITY_SHIFT = 56;

		// All that decides on the conditionals for light.
		static constexpr int get_shading(uint64_t p_key) { return int(p_key >> SHADING_SHIFT & 0x7F); }
	};

	// Blocks of uniforms, as std140 has them.
	struct SceneDataUBO {
		CameraMatrix projection_matrix;
		CameraMatrix inv_projection_matrix;
		CameraMatrix camera_inverse_matrix;
		CameraMatrix camera_matrix;
		float ambient_light_color[4];
		float bg_color[4];
		float fog_color_enabled[4];
		float fog_sun_color_amount[4];
		float ambient_energy;
		float bg_energy;
		// Of the shadow pass that is drawn.
		float z_offset;
		float z_slope_scale;
		float shadow_dual_paraboloid_render_zfar;
		float shadow_dual_paraboloid_render_side;
		float viewport_size[2];
		float screen_pixel_size[2];
		float shadow_atlas_pixel_size[2];
		float directional_shadow_pixel_size[2];
		float time;
		float z_far;
		float reflection_multiplier;
		float subsurface_scatter_width;
		float ambient_occlusion_affect_light;
		float ambient_occlusion_affect_ao_channel;
		float opaque_prepass_threshold;
		uint32_t fog_depth_enabled;
		float fog_depth_begin;
		float fog_depth_end;
		float fog_density;
		float fog_depth_curve;
		uint32_t fog_transmit_enabled;
		float fog_transmit_curve;
		uint32_t fog_height_enabled;
		float fog_height_min;
		float fog_height_max;
		float fog_height_curve;
		float padding[2];
	};
	static_assert(sizeof(SceneDataUBO) == 456 && offsetof(SceneDataUBO, viewport_size) == 344 &&
			offsetof(SceneDataUBO, fog_depth_enabled) == 404 && offsetof(SceneDataUBO, fog_height_curve) == 444);

	struct EnvironmentRadianceUBO {
		CameraMatrix radiance_inverse_xform;
		float radiance_ambient_contribution;
		float padding[3];
	};
	static_assert(sizeof(EnvironmentRadianceUBO) == 80);

	// The corners of the companion viewer's window, from -1 to 1.
	struct XRDrawPostProcessDataUBO {
		float left_up_pos[2];
		float right_up_pos[2];
		float left_down_pos[2];
		float right_down_pos[2];
	};
	static_assert(sizeof(XRDrawPostProcessDataUBO) == 32);

	struct XRDrawDataUBO {
		XRDrawPostProcessDataUBO corners;
		float door_position[4];
		CameraMatrix door_world_transform;
		CameraMatrix xr_standard_projection_matrix;
		CameraMatrix xr_standard_camera_inverse_matrix;
	};
	static_assert(sizeof(XRDrawDataUBO) == 240);

	struct LightDataUBO {
		float light_pos_inv_radius[4];
		float light_direction_attenuation[4];
		float light_color_energy[4];
		// How a spot light fades to its border, the cosine of its angle, how much it shines back, and whether it has a shadow.
		float light_params[4];
		// Its part of the shadow map, from 0 to 1.
		float light_clamp[4];
		float shadow_color_contact[4];
		CameraMatrix shadow_matrix;
	};
	static_assert(sizeof(LightDataUBO) == 160);

	struct DirectionalLightDataUBO {
		// With the matrix of the first split.
		LightDataUBO light;
		CameraMatrix shadow_matrices[3];
		float shadow_split_offsets[4];
	};
	static_assert(sizeof(DirectionalLightDataUBO) == 368);

	struct ReflectionProbeDataUBO {
		float box_extents[4];
		float box_offset[4];
		// Intensity, nothing, interior, box projection.
		float params[4];
		float ambient[4];
		float atlas_clamp[4];
		CameraMatrix local_matrix;
	};
	static_assert(sizeof(ReflectionProbeDataUBO) == 144);

	explicit RasterizerSceneGLES3(RasterizerStorageGLES3 *p_storage) : storage(p_storage) {}
	~RasterizerSceneGLES3() override;

	// Once, after the storage.
	void initialize();
	// Before each frame: reads the settings that may change.
	void iteration();

#define SCENE_RENDER_CALL(m_route, m_result, m_name, m_parameters, m_arguments) m_result m_name m_parameters override;
#include "servers/visual/visual_server_calls.inc"
	bool is_environment(const RID &p_env) override { return environment_owner.owns(p_env); }
	VisualServer::EnvironmentBG environment_get_background(const RID &p_env) override;
	int environment_get_canvas_max_layer(const RID &p_env) override;

	RID light_instance_create(const RID &p_light) override;
	void light_instance_set_transform(const RID &p_light_instance, const Transform &p_transform) override;
	void light_instance_set_shadow_transform(const RID &p_light_instance, const CameraMatrix &p_projection, const Transform &p_transform,
			float p_far, float p_split, int p_pass, float p_bias_scale = 1) override;
	void light_instance_mark_visible(const RID &p_light_instance) override;
	void set_directional_shadow_count(int p_count) override;

	RID shadow_atlas_create() override { return shadow_atlas_owner.make_rid(memnew(ShadowAtlas)); }
	void shadow_atlas_set_size(const RID &p_atlas, int p_size) override;
	void shadow_atlas_set_quadrant_subdivision(const RID &p_atlas, int p_quadrant, int p_subdivision) override;
	bool shadow_atlas_update_light(const RID &p_atlas, const RID &p_light_instance, float p_coverage, uint64_t p_light_version) override;
	int get_directional_light_shadow_size(const RID &p_light_instance) override;
	void render_shadow(
			const RID &p_light_instance, const RID &p_shadow_atlas, int p_pass, InstanceBase **p_cull_result, int p_cull_count) override;
	void hvk_render_msm(const RID &p_light_instance, const RID &p_shadow_atlas) override;
	void update_shadow_filter_mode() override;

	RID reflection_atlas_create() override { return reflection_atlas_owner.make_rid(memnew(ReflectionAtlas)); }
	void reflection_atlas_set_size(const RID &p_atlas, int p_size) override;
	void reflection_atlas_set_subdivision(const RID &p_atlas, int p_subdivision) override;
	RID reflection_probe_instance_create(const RID &p_probe) override;
	void reflection_probe_instance_set_transform(const RID &p_instance, const Transform &p_transform) override;
	void reflection_probe_release_atlas_index(const RID &p_instance) override;
	bool reflection_probe_instance_needs_redraw(const RID &p_instance) override;
	bool reflection_probe_instance_has_reflection(const RID &p_instance) override;
	bool reflection_probe_instance_begin_render(const RID &p_instance, const RID &p_reflection_atlas) override;
	bool reflection_probe_instance_postprocess_step(const RID &p_instance) override;

	RID gi_probe_instance_create() override { return gi_probe_instance_owner.make_rid(memnew(GIProbeInstance)); }
	void gi_probe_instance_set_light_data(const RID &p_instance, const RID &p_probe, const RID &p_data) override;
	void gi_probe_instance_set_transform_to_data(const RID &p_instance, const Transform &p_transform) override;
	void gi_probe_instance_set_bounds(const RID &p_instance, const Vector3 &p_bounds) override;

	void set_camera_state(
			const CameraMatrix &p_projection, const Transform &p_camera, const Transform &p_door, const Vector3 &p_door_position) override;
	void before_draw_xr_camera(const RID &p_render_target, const Vector2 &p_size) override;
	void after_draw_xr_camera(const RID &p_render_target, const Vector2 &p_size) override;
	void set_flip_screen(bool p_flip) override { flip_screen = p_flip; }
	void render_scene_finish() override;
	void draw_linear_to_srgb() override;
	void set_current_eye(int p_eye) override { current_eye = p_eye; }
	int get_current_eye() const override { return current_eye; }

	void render_scene(const Transform &p_cam_transform, const CameraMatrix &p_cam_projection, bool p_cam_orthogonal,
			InstanceBase **p_cull_result, int p_cull_count, RID *p_light_cull_result, int p_light_cull_count,
			RID *p_reflection_probe_cull_result, int p_reflection_probe_cull_count, const RID &p_environment, const RID &p_shadow_atlas,
			const RID &p_reflection_atlas, const RID &p_reflection_probe, int p_reflection_probe_pass) override;
	void set_pass_context(uint64_t p_pass) override { scene_pass = p_pass; }
	void set_debug_draw_mode(VisualServer::ViewportDebugDraw p_mode) override { state.debug_draw = p_mode; }
	void geometry_get_draw_counts(const InstanceBase *p_instance, int &r_vertices, int &r_primitives) override;
	void set_render_info_value(int p_vertices, int p_primitives) override { storage->info.render.triangles_count = p_primitives; }
	bool free(const RID &p_rid) override;

protected:
	RasterizerStorageGLES3 *storage;

	// Settings, as `iteration` found them.
	ShadowFilterMode shadow_filter_mode = SHADOW_FILTER_DISABLED;
	// What `update_shadow_filter_mode` is to make of it.
	ShadowFilterMode shadow_filter_mode_setting = SHADOW_FILTER_DISABLED;
	int subsurface_scatter_quality = 1;
	float subsurface_scatter_size = 1;
	bool subsurface_scatter_follow_surface = false;
	bool subsurface_scatter_weight_samples = true;
	float msm_light_bleed = 0;
	float msm_shadow_depth_bias = 0;
	float msm_shadow_bias = 0;
	int msm_shadow_blur_size = 0;

	// Counts the passes of views and shadows. Whatever takes part in one has its number.
	uint64_t render_pass = 0;
	// The server's, for all passes of a view.
	uint64_t scene_pass = 0;

	// For surfaces without a material, and for all that only their depth counts of.
	struct DefaultMaterial {
		RID shader;
		RID material;
	};
	DefaultMaterial default_material;
	DefaultMaterial default_material_twosided;
	DefaultMaterial default_worldcoord_material;
	DefaultMaterial default_worldcoord_material_twosided;
	DefaultMaterial default_overdraw_material;

	enum Outline : int {
		OUTLINE_NONE,
		// What has one marks its place.
		OUTLINE_INSIDE,
		OUTLINE_LINES,
	};
	struct State {
		SceneShaderGLES3 scene_shader;
		CubeToDpShaderGLES3 cube_to_dp_shader;
		MsmBlurShaderGLES3 msm_blur_shader;
		SsaoShaderGLES3 ssao_shader;
		SsaoBlurShaderGLES3 ssao_blur_shader;
		SubsurfScatteringShaderGLES3 sss_shader;
		ScreenSpaceReflectionShaderGLES3 ssr_shader;
		ResolveShaderGLES3 resolve_shader;
		ExposureShaderGLES3 exposure_shader;
		TonemapShaderGLES3 tonemap_shader;

		SceneDataUBO ubo_data = {};
		BufferName scene_ubo;
		EnvironmentRadianceUBO env_radiance_data = {};
		BufferName env_radiance_ubo;
		BufferName xr_draw_ubo;
		BufferName xr_sky_ubo;
		BufferName xr_post_process_ubo;
		// A square with a direction for each corner: attributes 0 and 4, three numbers each.
		BufferName sky_verts;
		VertexArrayName sky_array;
		BufferName directional_ubo;
		BufferName omni_array_ubo;
		BufferName spot_array_ubo;
		BufferName reflection_array_ubo;
		BufferName immediate_buffer;
		VertexArrayName immediate_array;
		uint32_t immediate_buffer_size = 0;
		// Bytes that were written since it was last replaced.
		uint32_t immediate_buffer_used = 0;

		// What blocks of uniforms have room for.
		int max_ubo_lights = 0;
		int max_forward_lights_per_object = 0;
		int max_ubo_reflections = 0;
		int max_skeleton_bones = 0;
		float line_width_range[2] = { 1, 1 };

		// The lights and probes of the view.
		LocalVector<LightDataUBO> omni_array_tmp;
		LocalVector<LightDataUBO> spot_array_tmp;
		LocalVector<ReflectionProbeDataUBO> reflection_array_tmp;
		int omni_light_count = 0;
		int spot_light_count = 0;
		int directional_light_count = 0;
		int reflection_probe_count = 0;

		// What the view needs, and what of it is there already.
		bool used_contact_shadows = false;
		bool used_sss = false;
		bool used_screen_texture = false;
		bool used_depth_texture = false;
		bool used_depth_prepass = false;
		bool prepared_depth_texture = false;
		bool bound_depth_texture = false;
		VisualServer::ViewportDebugDraw debug_draw = VisualServer::VIEWPORT_DEBUG_DRAW_DISABLED;

		// What OpenGL was told last while a list is drawn.
		bool cull_front = false;
		bool cull_disabled = false;
		bool current_depth_test = true;
		int current_blend_mode = -1;
		int current_depth_draw = -1;
		Outline current_outline = OUTLINE_NONE;
		float current_line_width = -1;
	};
	State state;
	RenderList render_list;
	// Numbers for what is met first in a pass.
	uint32_t current_material_index = 0;
	uint32_t current_geometry_index = 0;

	static constexpr int MAX_DIRECTIONAL_LIGHTS = 16;
	LightInstance *directional_lights[MAX_DIRECTIONAL_LIGHTS] = {};
	// Whose data the block has.
	LightInstance *directional_light = nullptr;
	LightInstance *first_directional_light = nullptr;

	struct DirectionalShadow {
		FramebufferName fbo;
		TextureName depth;
		int size = 0;
		// How many suns share it, and how many have their part.
		int light_count = 0;
		int current_light = 0;
		MomentMaps moments;
	};
	DirectionalShadow directional_shadow;
	// The largest first.
	LocalVector<ShadowCubeMap> shadow_cubemaps;
	LocalVector<ReflectionCubeMap> reflection_cubemaps;
	// A light keeps its slot for so long, in milliseconds, even if another one fits better.
	uint64_t shadow_atlas_realloc_tolerance_msec = 500;

	// Smaller and smaller pictures of a view, down to one pixel with its brightness.
	LocalVector<RenderTarget::Exposure> exposure_shrink;
	int exposure_shrink_size = 243;

	RID_Owner<Environment> environment_owner;
	RID_Owner<LightInstance> light_instance_owner;
	RID_Owner<ShadowAtlas> shadow_atlas_owner;
	RID_Owner<ReflectionAtlas> reflection_atlas_owner;
	RID_Owner<ReflectionProbeInstance> reflection_probe_instance_owner;
	RID_Owner<GIProbeInstance> gi_probe_instance_owner;

	// The view within a viewport that the companion viewer shows: seen from a camera through a door.
	struct XRCamera {
		bool is_drawn = false;
		CameraMatrix projection;
		Transform transform;
		Transform door_transform;
		Vector3 door_position;
		// What the render target has of others, until the view is drawn.
		RenderTarget::External external;
	};
	XRCamera xr_camera;
	bool flip_screen = false;
	int current_eye = 0;

	GLuint _get_unit(TextureUnit p_unit) const { return GL_TEXTURE0 + storage->config.max_texture_image_units - p_unit; }
	void _bind_texture(TextureUnit p_unit, GLenum p_target, GLuint p_texture) {
		gl::ActiveTexture(_get_unit(p_unit));
		gl::BindTexture(p_target, p_texture);
	}
	void _make_default_material(DefaultMaterial &r_material, const char *p_code);
	// The edge of a square map: the next power of two, or what the graphics memory can hold of it.
	int _get_map_size(int p_size, GLenum p_internal_format) const;
	void _make_shadow_cubemaps();
	void _make_directional_shadow();
	void _make_reflection_cubemaps();
	void _make_exposure_chain();
	void _make_light_blocks();
	// The one whose sides have the pixels that a cell of the atlas needs.
	const ReflectionCubeMap &_get_reflection_cubemap(const ReflectionAtlas *p_atlas) const;

	void _setup_environment_data(
			const Environment *p_env, const CameraMatrix &p_projection, const Transform &p_transform, bool p_no_fog = false);
	void _setup_lights(const RID *p_lights, int p_count, const Transform &p_camera_inverse, const ShadowAtlas *p_shadow_atlas);
	void _setup_directional_light_data(int p_index, const Transform &p_camera_inverse, bool p_use_shadows);
	void _setup_reflections(const RID *p_probes, int p_count, const Transform &p_camera_inverse, const ReflectionAtlas *p_reflection_atlas,
			const Environment *p_env);
	// Of one split, in pixels of the directional shadow map.
	static Rect2 _get_split_rect(const LightInstance *p_light, int p_split);

	// Places of what reaches the element that is drawn, and those that the program has.
	struct IndexList {
		static constexpr int MAX = 1024;
		int count = 0;
		int sent_count = -1;
		GLint indices[MAX];
		GLint sent[MAX];

		void add(int p_index, int p_max_count) {
			if (count < p_max_count) {
				indices[count++] = p_index;
			}
		}
		void send(SceneShaderGLES3 &r_shader, int p_count_uniform, int p_list_uniform, bool p_force);
	};
	IndexList element_omni_lights;
	IndexList element_spot_lights;
	IndexList element_reflections;
	// The program is bound; whether its uniforms may be those of another variant.
	void _setup_element_lighting(const RenderList::Element &p_element, const Transform &p_view_transform, bool p_program_changed);
	void _setup_gi_probes(const InstanceBase *p_instance, const Transform &p_view_transform);
	void _setup_lightmap(const InstanceBase *p_instance);

	void _fill_render_list(InstanceBase **p_instances, int p_count, bool p_depth_pass, bool p_shadow_pass);
	void _add_geometry(Storage::Geometry *p_geometry, const InstanceBase *p_instance, Storage::Instantiable *p_owner, int p_material,
			bool p_depth_pass, bool p_shadow_pass);
	void _add_element(Storage::Geometry *p_geometry, const InstanceBase *p_instance, Storage::Instantiable *p_owner, Material *p_material,
			bool p_depth_pass, bool p_shadow_pass);

	struct Pass {
		Transform view_transform;
		CameraMatrix projection;
		const Storage::Sky *sky = nullptr;
		bool reverse_cull = false;
		bool alpha_pass = false;
		// Only depths count.
		bool shadow = false;
		// Adds the light of another sun.
		bool directional_add = false;
		bool directional_shadows = false;
	};
	void _draw_render_list(const RenderList::Order *p_elements, int p_count, const Pass &p_pass);
	// Of the companion viewer, on the screen.
	static XRDrawPostProcessDataUBO _get_xr_window();
	void _bind_xr_window(GLuint p_buffer, GLuint p_block);
	void _bind_xr_camera();
	void _begin_list(const Pass &p_pass);
	void _end_list(const Pass &p_pass);
	void _set_shading(uint64_t p_key, const Pass &p_pass);
	void _set_blend_mode(int p_mode, bool p_alpha_pass);
	void _set_depth_draw(const RenderList::Element &p_element, bool p_alpha_pass);
	void _set_outline(const RenderList::Element &p_element);
	void _bind_geometry(const RenderList::Element &p_element, const Transform &p_view_transform);
	void _draw_element(const RenderList::Element &p_element);
	void _draw_surface(const RenderList::Element &p_element, int p_instance_count);
	void _draw_immediate(const RenderList::Element &p_element);
	void _draw_particles(const RenderList::Element &p_element);

	// For atlases, which have as many cells in a row as in a column: room for so many at least.
	static int _get_row_length(int p_cell_count);
	void _clear_quadrant(const RID &p_atlas, ShadowAtlas *r_atlas, int p_quadrant, int p_subdivision);
	void _forget_owner(const RID &p_atlas, ShadowAtlas *r_atlas, const RID &p_light_instance);
	// The most wanted quadrant comes last. Nothing is better than one with slots of the size that the light has.
	bool _shadow_atlas_find_shadow(const ShadowAtlas *p_atlas, const int *p_quadrants, int p_quadrant_count, int p_current_subdivision,
			uint64_t p_tick, int &r_quadrant, int &r_shadow) const;
	// Where the shadows of this view go. Drawn slots are forgotten when that changes.
	void _choose_shadow_maps(ShadowAtlas *r_atlas);
	// True when they are new.
	bool _require_moment_maps(MomentMaps &r_maps, int p_size, const char *p_error) const;
	// Of what is infinitely far away, as the maps of the filter mode store it.
	const float *_get_far_moments() const;

	// Where a light's view is drawn, and how.
	struct ShadowPass {
		GLuint fbo = 0;
		int x = 0;
		int y = 0;
		int width = 0;
		int height = 0;
		float bias = 0;
		float normal_bias = 0;
		// Half of the surroundings, as seen in a curved mirror: 1 for what is ahead, -1 for what is behind, 0 for a flat view.
		float paraboloid_side = 0;
		// What an omni light sees of one side, when it comes that way.
		const ShadowCubeMap *cube_map = nullptr;
	};
	bool _setup_directional_shadow(LightInstance *r_light, int p_pass, ShadowPass &r_pass);
	bool _setup_local_shadow(const LightInstance *p_light, const RID &p_shadow_atlas, int p_pass, ShadowPass &r_pass);
	void _copy_cube_to_atlas(const LightInstance *p_light, const ShadowAtlas *p_atlas, const ShadowCubeMap &p_cube_map);

	static void _detach_probe(ReflectionProbeInstance *r_probe);
	void _clear_reflections(ReflectionAtlas *r_atlas, int p_subdivision);

	// Moments count in this view.
	bool _msm_in_use() const;
	void _set_msm_conditionals(bool p_enable);

	// Copies depths into the target's texture, unless that was done.
	void _resolve_depth_texture();
	void _bind_depth_texture();
	void _apply_post_process(const Environment *p_env, const CameraMatrix &p_projection);
	// After the opaque elements, when the target has all its buffers.
	void _render_screen_effects(const Environment *p_env, const CameraMatrix &p_projection);
	void _darken_corners(const Environment *p_env, const CameraMatrix &p_projection);
	void _scatter_below_surfaces(const CameraMatrix &p_projection);
	void _reflect_screen(const Environment *p_env, const CameraMatrix &p_projection);
	void _draw_sky(const Storage::Sky *p_sky, const CameraMatrix &p_projection, const Transform &p_transform, bool p_vflip,
			float p_custom_fov, float p_energy, const Basis &p_sky_orientation);
	// The steps of `_apply_post_process`.
	void _blur_far(const Environment *p_env, const CameraMatrix &p_projection);
	void _blur_near(const Environment *p_env, const CameraMatrix &p_projection);
	void _measure_exposure(const Environment *p_env);
	// A bit for each level that glows.
	int _make_glow(const Environment *p_env);
	void _map_tones(const Environment *p_env, int p_glow_levels);
	// Gives the companion viewer the picture that it asked for.
	void _show_to_companion(const RenderTarget *p_rt);

	// Where a view is drawn first.
	struct ViewTarget {
		GLuint fbo = 0;
		int width = 0;
		int height = 0;
		// Effects need more than colours.
		bool use_mrt = false;
	};
	bool _choose_target(const Environment *p_env, const ReflectionProbeInstance *p_probe, int p_side, ViewTarget &r_target);
	void _draw_depth_prepass(InstanceBase **p_instances, int p_count, const Pass &p_pass);
	Color _get_background_color(const Environment *p_env, bool p_is_probe);
	void _draw_background_picture();
	void _draw_canvas_background();
	void _draw_camera_background(int p_feed_id);
	void _copy_screen(const ViewTarget &p_target);
	void _draw_lit(const RenderList::Order *p_elements, int p_count, Pass &r_pass, const Transform &p_camera_inverse);
};
