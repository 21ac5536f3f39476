// What both OpenGL renderers do for 3D scenes: environments, the lights that are in them and the maps of their shadows, the choice of
// surfaces and materials for a pass, the drawing of a surface, the sky, and the effects that both have. Only the thread that owns the
// context calls it.
//
// A renderer brings the program for surfaces. It turns what `_add_pass` is told into elements of the render list, whose key says how to
// draw them, and draws the sorted list: for shadows when `_draw_casters` is called, for views in its own `render_scene`.
//
// There is a source for each family, like _shadow_atlas or _drawing.
#pragma once

#include "core/containers/map.h"
#include "drivers/gles_common/programs/cube_to_dp.glsl.h"
#include "drivers/gles_common/programs/effect_blur.glsl.h"
#include "drivers/gles_common/programs/msm_blur.glsl.h"
#include "drivers/gles_common/programs/tonemap.glsl.h"
#include "drivers/gles_common/rasterizer_storage_gles.h"
#include "servers/visual/rasterizer/rasterizer_scene.h"

class RasterizerSceneGLES : public RasterizerScene {
public:
	using Material = RasterizerStorageGLES::Material;
	using Shader = RasterizerStorageGLES::Shader;
	using Light = RasterizerStorageGLES::Light;
	using Geometry = RasterizerStorageGLES::Geometry;
	using Instantiable = RasterizerStorageGLES::Instantiable;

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
			// The part of the map that the view sees, from 0 to 1.
			Rect2 seen;
		};
		ShadowTransform shadow_transform[4];
		RID self;
		RID light;
		// What `light` names. The scene frees its instances first.
		Light *light_ptr = nullptr;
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
		// What was drawn there in each pass. All around it the map may hold anything.
		Rect2 drawn_rects[4];
		// Later ones have higher numbers.
		uint32_t creation_index = 0;
		// The atlases in which the light has a slot.
		Set<RID> shadow_atlases;
	};

	// What the filter modes for moments draw into in place of a map of depths. Both kinds have no names until a shadow needs them: they
	// are large.
	struct MomentMap {
		int size = 0;
		GLenum format = 0;
		FramebufferName msm_fbo;
		RenderbufferName msm_depth;
		TextureName msm_color;
	};

	// How far away what a light sees is.
	struct ShadowMap {
		FramebufferName fbo;
		TextureName depth;
		// Where depth can't lie in textures it is written as a colour.
		TextureName color;
		RenderbufferName depth_buffer;

		GLuint get_texture() const { return color ? color : depth; }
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
		ShadowMap map;
		MomentMap moments;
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

	// The order of the sides of all cube maps here: -x, +x, -y, +y, -z, +z.
	static constexpr GLenum CUBE_SIDES[] = {
		GL_TEXTURE_CUBE_MAP_NEGATIVE_X,
		GL_TEXTURE_CUBE_MAP_POSITIVE_X,
		GL_TEXTURE_CUBE_MAP_NEGATIVE_Y,
		GL_TEXTURE_CUBE_MAP_POSITIVE_Y,
		GL_TEXTURE_CUBE_MAP_NEGATIVE_Z,
		GL_TEXTURE_CUBE_MAP_POSITIVE_Z,
	};

	// What an omni light sees, before it becomes two halves in an atlas. A light that needs it makes what is missing.
	struct ShadowCubeMap {
		FramebufferName fbo[6];
		TextureName cubemap;
		int size = 0;
		// The same for shadows that keep moments of their depths.
		RenderbufferName msm_depth;
		FramebufferName msm_fbo[6];
		TextureName msm_cubemap;
	};

	struct RenderList {
		// One surface with one material.
		struct Element {
			const InstanceBase *instance;
			Geometry *geometry;
			Material *material;
			// The multimesh or particles that it belongs to, or null.
			Instantiable *owner;
			// How to draw it, by `SortKey`: elements that lie next to each other need few changes.
			uint64_t sort_key;
		};
		// Sorted in place of the elements, which are larger.
		struct Order {
			uint64_t key;
			uint32_t index;

			bool operator<(const Order &p_order) const { return key != p_order.key ? key < p_order.key : index < p_order.index; }
		};

		uint32_t max_elements = UINT32_MAX;
		LocalVector<Element> base_elements;
		// Elements that hide what is behind them, and the others.
		LocalVector<Order> elements;
		LocalVector<Order> alpha_elements;

		void clear();
		void add(const Element &p_element, bool p_is_transparent);
		// By their keys.
		void sort_by_key();
		// The nearest first.
		void sort_by_depth();
		// A higher priority comes later, and within a priority the nearest.
		void sort_alpha_by_reverse_depth_and_priority();
	};
	// What both renderers have in their keys; the bits between belong to them.
	struct SortKey {
		static constexpr uint64_t MIRROR = 1;
		static constexpr uint64_t CULL_DISABLED = 1 << 2;
		static constexpr uint64_t OPAQUE_PREPASS = 1 << 3;
		static constexpr int DEPTH_LAYER_SHIFT = 52;
		static constexpr int PRIORITY_SHIFT = 56;
	};

#define SCENE_RENDER_CALL(m_route, m_result, m_name, m_parameters, m_arguments) m_result m_name m_parameters override;
#include "servers/visual/visual_server_calls.inc"
	bool is_environment(const RID &p_env) override { return environment_owner.owns(p_env); }
	VisualServer::EnvironmentBG environment_get_background(const RID &p_env) override;
	int environment_get_canvas_max_layer(const RID &p_env) override;

	RID light_instance_create(const RID &p_light) override;
	void light_instance_set_transform(const RID &p_light_instance, const Transform &p_transform) override;
	void light_instance_set_shadow_transform(const RID &p_light_instance, const CameraMatrix &p_projection, const Transform &p_transform,
			float p_far, float p_split, int p_pass, float p_bias_scale = 1, const Rect2 &p_seen_part = Rect2(0, 0, 1, 1)) override;
	void light_instance_mark_visible(const RID &p_light_instance) override;
	void set_directional_shadow_count(int p_count) override;
	bool can_render_omni_shadow_cube() const override { return !shadow_cubemaps.empty(); }

	RID shadow_atlas_create() override { return shadow_atlas_owner.make_rid(memnew(ShadowAtlas)); }
	void shadow_atlas_set_size(const RID &p_atlas, int p_size) override;
	void shadow_atlas_set_quadrant_subdivision(const RID &p_atlas, int p_quadrant, int p_subdivision) override;
	bool shadow_atlas_update_light(const RID &p_atlas, const RID &p_light_instance, float p_coverage, uint64_t p_light_version) override;
	int get_directional_light_shadow_size(const RID &p_light_instance) override;
	void render_shadow(
			const RID &p_light_instance, const RID &p_shadow_atlas, int p_pass, InstanceBase **p_cull_result, int p_cull_count) override;
	void hvk_render_msm(const RID &p_light_instance, const RID &p_shadow_atlas) override;
	void update_shadow_filter_mode() override;

	void set_pass_context(uint64_t p_pass) override { scene_pass = p_pass; }
	void geometry_get_draw_counts(const InstanceBase *p_instance, int &r_vertices, int &r_primitives) override;
	void set_render_info_value(int p_vertices, int p_primitives) override { storage->info.render.triangles_count = p_primitives; }
	bool free(const RID &p_rid) override;

protected:
	// Shadow maps are read with this filter.
	RasterizerSceneGLES(RasterizerStorageGLES *p_storage, GLint p_shadow_map_filter);
	~RasterizerSceneGLES() override;

	RasterizerStorageGLES *storage;
	const GLint shadow_map_filter;

	CubeToDpShaderGLES cube_to_dp_shader;
	MsmBlurShaderGLES msm_blur_shader;
	EffectBlurShaderGLES effect_blur_shader;
	TonemapShaderGLES tonemap_shader;

	// Settings, as `_read_settings` found them.
	ShadowFilterMode shadow_filter_mode = SHADOW_FILTER_DISABLED;
	// What `update_shadow_filter_mode` is to make of it.
	ShadowFilterMode shadow_filter_mode_setting = SHADOW_FILTER_DISABLED;
	float msm_light_bleed = 0;
	float msm_shadow_depth_bias = 0;
	float msm_shadow_bias = 0;
	int msm_shadow_blur_size = 0;

	// Counts the passes of views and shadows. Whatever takes part in one has its number.
	uint64_t render_pass = 0;
	// The server's, for all passes of a view.
	uint64_t scene_pass = 0;
	uint32_t light_instance_count = 0;

	// For surfaces without a material, and for all that only their depth counts of.
	struct DefaultMaterial {
		RID shader;
		RID material;
	};
	DefaultMaterial default_material;
	DefaultMaterial default_material_twosided;
	DefaultMaterial default_worldcoord_material;
	DefaultMaterial default_overdraw_material;

	RenderList render_list;
	// Numbers for what is met first in a pass.
	uint32_t current_material_index = 0;
	uint32_t current_geometry_index = 0;
	// What any material in the list needs.
	bool used_sss = false;
	bool used_screen_texture = false;
	bool used_depth_texture = false;
	VisualServer::ViewportDebugDraw debug_draw = VisualServer::VIEWPORT_DEBUG_DRAW_DISABLED;

	enum Outline : int {
		OUTLINE_NONE,
		// What has one marks its place.
		OUTLINE_INSIDE,
		OUTLINE_LINES,
	};
	// What OpenGL was told last while a list is drawn.
	struct DrawState {
		bool cull_front = false;
		bool cull_disabled = false;
		bool depth_test = true;
		int blend_mode = -1;
		int depth_draw = -1;
		Outline outline = OUTLINE_NONE;
		float line_width = -1;
	};
	DrawState draw_state;
	float line_width_range[2] = { 1, 1 };
	BufferName immediate_buffer;
	VertexArrayName immediate_array;
	uint32_t immediate_buffer_size = 0;
	// Bytes that were written since it was last replaced.
	uint32_t immediate_buffer_used = 0;
	// Places of instances that are drawn at once, and what is written there.
	BufferName copy_buffer;
	LocalVector<float> copy_rows;
	// A square with a direction for each corner: attributes 0 and 4, three numbers each.
	BufferName sky_verts;
	VertexArrayName sky_array;

	struct DirectionalShadow {
		ShadowMap map;
		int size = 0;
		// How many suns share it, and how many have their part.
		int light_count = 0;
		int current_light = 0;
		MomentMap moments;
	};
	DirectionalShadow directional_shadow;
	// Between the two passes that blur a map of moments. Maps of one size share it.
	Map<int, MomentMap> msm_blurs;
	// The largest first.
	LocalVector<ShadowCubeMap> shadow_cubemaps;
	// A light keeps its slot for so long, in milliseconds, even if another one fits better.
	uint64_t shadow_atlas_realloc_tolerance_msec = 500;

	RID_Owner<Environment> environment_owner;
	RID_Owner<LightInstance> light_instance_owner;
	RID_Owner<ShadowAtlas> shadow_atlas_owner;

	// Once, after the storage, and with the program for surfaces in its place.
	void _initialize();
	// While that program is still there.
	void _finish();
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
	void _read_settings();
	static int _define_integer(const char *p_name, const Variant &p_default, PropertyHint p_hint, const char *p_values,
			int p_hidden_level = 0, bool p_restart = false);
	static void _make_buffer(BufferName &r_buffer, GLenum p_target, GLsizeiptr p_size);
	// Of the texture that is bound.
	static void _set_sampling(GLenum p_target, GLint p_filter);
	static void _set_enabled(GLenum p_capability, bool p_enable) { (p_enable ? gl::Enable : gl::Disable)(p_capability); }
	// The edge of a square map: the next power of two, or what the graphics memory can hold of it.
	int _get_map_size(int p_size, GLenum p_internal_format) const;
	// Warns when a shadow map can't be as large as somebody wants it.
	void _report_map_size(int p_size, const char *p_name) const;

	// Unit 1 is the last one.
	GLuint _get_unit(int p_unit) const { return GL_TEXTURE0 + storage->config.max_texture_image_units - p_unit; }
	void _bind_texture(int p_unit, GLenum p_target, GLuint p_texture) const {
		gl::ActiveTexture(_get_unit(p_unit));
		gl::BindTexture(p_target, p_texture);
	}

	// Fills the render list.
	void _fill_render_list(InstanceBase **p_instances, int p_count, bool p_depth_pass, bool p_shadow_pass);
	virtual void _add_instance(const InstanceBase *p_instance, bool p_depth_pass, bool p_shadow_pass);
	void _add_surfaces(const RID &p_mesh, const InstanceBase *p_instance, Instantiable *p_owner, bool p_depth_pass, bool p_shadow_pass);
	void _add_geometry(Geometry *p_geometry, const InstanceBase *p_instance, Instantiable *p_owner, int p_material, bool p_depth_pass,
			bool p_shadow_pass);
	void _add_element(Geometry *p_geometry, const InstanceBase *p_instance, Instantiable *p_owner, Material *p_material, bool p_depth_pass,
			bool p_shadow_pass);
	// The key has what both renderers need. The material may stand in for the one whose shader it is.
	virtual void _add_pass(
			const RenderList::Element &p_element, const Shader::Spatial &p_spatial, bool p_is_transparent, bool p_depth_pass) = 0;

	// Tells OpenGL what differs from the element before.
	void _begin_drawing();
	void _end_drawing() const;
	void _set_blend_mode(int p_mode, bool p_alpha_pass);
	void _set_depth_test(bool p_enable);
	void _set_cull(uint64_t p_key, bool p_is_reversed);
	// True where lines are drawn, which nothing hides.
	bool _set_outline(const RenderList::Element &p_element);
	// What counts for geometry without normals or colours. Nobody knows what is left of it after a draw that had them in an array.
	static void _set_absent_attributes();
	// Whether two instances that the same material draws are lit by the same things.
	using LightComparison = bool (*)(const InstanceBase *p_a, const InstanceBase *p_b);
	// How many elements from the first on differ in nothing but where they are, so that one call can draw them. Null where light doesn't
	// matter.
	int _count_copies(const RenderList::Order *p_elements, int p_count, LightComparison p_are_lit_alike) const;
	// Fewer are quicker drawn one by one.
	bool _is_worth_instancing(int p_copy_count) const { return p_copy_count >= 4 && storage->config.instancing_supported; }
	// Tell programs where an instance is: a single one, or all copies for the vertex array that is bound.
	static void _set_place(const Transform &p_transform);
	void _bind_copies(const RenderList::Order *p_elements, int p_count);
	// No indices for vertices as they come; no instances for one without data of its own.
	void _draw_primitives(
			VisualServer::PrimitiveType p_primitive, int p_vertex_count, int p_index_count, GLenum p_index_type, int p_instance_count);
	void _draw_immediate(const RenderList::Element &p_element);

	// For atlases, which have as many cells in a row as in a column: room for so many at least.
	static int _get_row_length(int p_cell_count);
	void _clear_quadrant(const RID &p_atlas, ShadowAtlas *r_atlas, int p_quadrant, int p_subdivision);
	void _forget_owner(const RID &p_atlas, ShadowAtlas *r_atlas, const RID &p_light_instance);
	// The most wanted quadrant comes last. Nothing is better than one with slots of the size that the light has.
	bool _shadow_atlas_find_shadow(const ShadowAtlas *p_atlas, const int *p_quadrants, int p_quadrant_count, int p_current_subdivision,
			uint64_t p_tick, int &r_quadrant, int &r_shadow) const;
	// Where the shadows of this view go. Drawn slots are forgotten when that changes.
	void _choose_shadow_maps(ShadowAtlas *r_atlas);
	// Moments count in this view.
	bool _msm_in_use() const;
	template <typename Program>
	void _set_msm_conditionals(Program &r_shader, bool p_enable) const {
		const bool is_msm = p_enable && _msm_in_use();
		const bool is_normal = p_enable && shadow_filter_mode == SHADOW_FILTER_MSM_NORMAL;
		r_shader.set_conditional(Program::SHADOW_MODE_MSM, is_msm);
		r_shader.set_conditional(Program::SHADOW_MODE_MSM_NORMAL, is_msm && is_normal);
		if (is_normal && !is_msm) {
			r_shader.set_conditional(Program::SHADOW_MODE_PCF_13, true);
		}
	}
	// GL_DEPTH_COMPONENT alone leaves the size to the driver.
	GLint _get_depth_format() const {
		const GLenum format = storage->config.depth_internalformat;
		return format == GL_DEPTH_COMPONENT ? GL_DEPTH_COMPONENT24 : format;
	}
	void _require_shadow_map(ShadowMap &r_map, int p_size, const char *p_error) const;
	// True when it is new.
	bool _require_moments(MomentMap &r_map, int p_size, bool p_has_depth, const char *p_error) const;
	void _require_cube_map(ShadowCubeMap &r_map, bool p_has_moments) const;
	// Of what is infinitely far away, as the maps of the filter mode store it.
	void _clear_moments() const;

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
		// Where paraboloids end.
		float range = 0;
		// What an omni light sees of one side, when it comes that way.
		const ShadowCubeMap *cube_map = nullptr;
		Transform view_transform;
		CameraMatrix projection;
		bool reverse_cull = false;
	};
	bool _is_cube(const Light *p_light) const;
	bool _setup_directional_shadow(LightInstance *r_light, int p_pass, ShadowPass &r_pass);
	bool _setup_local_shadow(const LightInstance *p_light, const RID &p_shadow_atlas, int p_pass, ShadowPass &r_pass);
	void _copy_cube_to_atlas(const LightInstance *p_light, const ShadowAtlas *p_atlas, const ShadowCubeMap &p_cube_map);
	// Draws the opaque elements of the list, only their depths.
	virtual void _draw_casters(const ShadowPass &p_pass) = 0;
	static int _get_split_count(const Light *p_light);
	// Of one split, in pixels of the directional shadow map.
	static Rect2 _get_split_rect(const LightInstance *p_light, int p_split);
	// With the neighbours that filters read, too.
	Rect2 _get_seen_rect(const LightInstance *p_light, int p_split) const;
	// From the view into the shadow map, and the split's part of the map from 0 to 1.
	CameraMatrix _get_split_matrix(const LightInstance *p_light, int p_split, const Transform &p_camera_inverse, Rect2 &r_part) const;
	// The same for an atlas, or null. An omni light's matrix leads into its own space, and its part is that of its first half. False when
	// the light has no slot there.
	static bool _get_slot(const LightInstance *p_light, const ShadowAtlas *p_atlas, const Transform &p_camera_inverse,
			CameraMatrix &r_matrix, Rect2 &r_part);

	// Binds the panorama to unit 0 and fills `sky_verts`. The answer is the camera that sees the sky.
	CameraMatrix _begin_sky(const RID &p_panorama, const CameraMatrix &p_projection, const Transform &p_transform, float p_custom_fov);
	// With the storage's program for copies.
	template <typename Copy>
	void _draw_sky(
			Copy &r_copy, const RID &p_panorama, const CameraMatrix &p_projection, const Transform &p_transform, const Environment *p_env);

	// Over everything, with the program and textures that are bound.
	void _draw_background_picture() const;
	struct CameraPicture {
		bool is_ycbcr;
		// The colours have a texture of their own.
		bool is_separate;
		Transform2D transform;
	};
	// On units 0 and 1. False when there is none.
	bool _bind_camera_picture(int p_feed_id, CameraPicture &r_picture) const;
	// With the storage's program for copies, and what it calls the way from YCbCr.
	template <typename Copy>
	void _draw_camera_background(Copy &r_copy, typename Copy::Conditional p_from_ycbcr, int p_feed_id) const;

	// A level of one of the two chains of smaller pictures that the render target has. Several may share a texture.
	struct Level {
		GLuint fbo;
		GLuint texture;
		int lod;
		int width;
		int height;
	};
	virtual int _get_level_count(int p_chain) const = 0;
	virtual Level _get_level(int p_chain, int p_level) const = 0;
	// As large as the picture, with an alpha.
	virtual Level _get_spare_picture() = 0;
	// The texture with the brightness that eyes got used to; 0 for none.
	virtual GLuint _get_eye_exposure(const Environment *p_env) const { return 0; }
	// What is done to the picture in the first level of the first chain.
	void _blur_out_of_focus(const Environment *p_env, const CameraMatrix &p_projection);
	// A bit for each level that glows.
	int _make_glow(const Environment *p_env);
	// Brings it into the render target. The program has its other conditionals.
	void _map_tones(const Environment *p_env, int p_glow_levels);
};

template <typename Copy>
void RasterizerSceneGLES::_draw_sky(
		Copy &r_copy, const RID &p_panorama, const CameraMatrix &p_projection, const Transform &p_transform, const Environment *p_env) {
	const RasterizerStorageGLES::Texture *tex = storage->get_texture(p_panorama);
	FAIL_IF(!tex);
	const CameraMatrix camera = _begin_sky(p_panorama, p_projection, p_transform, p_env->background_sky_custom_fov);
	const bool is_asymmetric = camera.matrix[2][0] != 0 || camera.matrix[2][1] != 0;
	r_copy.set_conditional(Copy::USE_ASYM_PANO, is_asymmetric);
	r_copy.set_conditional(Copy::USE_PANORAMA, !is_asymmetric);
	r_copy.set_conditional(Copy::USE_MULTIPLIER, true);
	r_copy.bind();
	r_copy.set_uniform(Copy::MULTIPLIER, p_env->background_energy);
	r_copy.set_uniform(Copy::SKY_TRANSFORM, Transform(p_env->background_sky_orientation).affine_inverse());
	if (is_asymmetric) {
		r_copy.set_uniform(Copy::ASYM_PROJ, Color(camera.matrix[2][0], camera.matrix[0][0], camera.matrix[2][1], camera.matrix[1][1]));
		r_copy.set_uniform(Copy::PANO_TRANSFORM, p_transform);
	}
	gl::BindVertexArray(sky_array);
	gl::DrawArrays(GL_TRIANGLE_FAN, 0, 4);
	gl::BindVertexArray(0);
	// Repeats as its flags say.
	storage->texture_set_flags(p_panorama, tex->flags);
	r_copy.set_conditional(Copy::USE_ASYM_PANO, false);
	r_copy.set_conditional(Copy::USE_PANORAMA, false);
	r_copy.set_conditional(Copy::USE_MULTIPLIER, false);
}

template <typename Copy>
void RasterizerSceneGLES::_draw_camera_background(Copy &r_copy, typename Copy::Conditional p_from_ycbcr, int p_feed_id) const {
	CameraPicture picture;
	if (!_bind_camera_picture(p_feed_id, picture)) {
		return;
	}
	r_copy.set_conditional(Copy::USE_DISPLAY_TRANSFORM, true);
	r_copy.set_conditional(p_from_ycbcr, picture.is_ycbcr);
	r_copy.set_conditional(Copy::SEP_CBCR_TEXTURE, picture.is_separate);
	r_copy.bind();
	r_copy.set_uniform(Copy::DISPLAY_TRANSFORM, picture.transform);
	_draw_background_picture();
	for (const typename Copy::Conditional conditional : { Copy::USE_DISPLAY_TRANSFORM, p_from_ycbcr, Copy::SEP_CBCR_TEXTURE }) {
		r_copy.set_conditional(conditional, false);
	}
}
