// The 3D half of the OpenGL 3.3 renderer: environments, what it keeps for lights and probes that are in a scene, and the drawing of a
// view. Only the thread that owns the context calls it.
//
// A view goes this way (`render_scene`): its environment, lights and probes become blocks of uniforms; each surface of what is in sight
// becomes an element of the render list, whose key says how to draw it; the sorted list is drawn, opaque elements before transparent
// ones; then come the effects. Shadow passes (`render_shadow`) draw another list with the same program.
//
// There is a source for each of these steps, like _environment, _lights or _render_list.
#pragma once

#include "drivers/gles3/rasterizer_storage_gles3.h"
#include "drivers/gles3/shaders/exposure.glsl.h"
#include "drivers/gles3/shaders/resolve.glsl.h"
#include "drivers/gles3/shaders/scene.glsl.h"
#include "drivers/gles3/shaders/screen_space_reflection.glsl.h"
#include "drivers/gles3/shaders/ssao.glsl.h"
#include "drivers/gles3/shaders/ssao_blur.glsl.h"
#include "drivers/gles3/shaders/subsurf_scattering.glsl.h"
#include "drivers/gles_common/rasterizer_scene_gles.h"

class RasterizerSceneGLES3 final : public RasterizerSceneGLES {
public:
	using Storage = RasterizerStorageGLES3;
	using RenderTarget = Storage::RenderTarget;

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
		// Nothing is lit by a lightmap and by GI probes at once.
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
		// All levels were done once. Before that the cell is black.
		bool has_reflection = false;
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

	// What a reflection probe sees, before it is filtered into an atlas.
	struct ReflectionCubeMap {
		FramebufferName fbo[6];
		TextureName cubemap;
		TextureName depth;
		int size = 0;
	};

	struct SortKey : RasterizerSceneGLES::SortKey {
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
		// The light's part of the shadow map, from 0 to 1.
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

	explicit RasterizerSceneGLES3(RasterizerStorageGLES3 *p_storage) : RasterizerSceneGLES(p_storage, GL_LINEAR), storage(p_storage) {}
	~RasterizerSceneGLES3() override;

	// Once, after the storage.
	void initialize();
	// Before each frame: reads the settings that may change.
	void iteration();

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
	void set_debug_draw_mode(VisualServer::ViewportDebugDraw p_mode) override { debug_draw = p_mode; }
	bool free(const RID &p_rid) override;

protected:
	RasterizerStorageGLES3 *storage;

	// Settings, as `iteration` found them.
	int subsurface_scatter_quality = 1;
	float subsurface_scatter_size = 1;
	bool subsurface_scatter_follow_surface = false;
	bool subsurface_scatter_weight_samples = true;

	struct State {
		SceneShaderGLES3 scene_shader;
		SsaoShaderGLES3 ssao_shader;
		SsaoBlurShaderGLES3 ssao_blur_shader;
		SubsurfScatteringShaderGLES3 sss_shader;
		ScreenSpaceReflectionShaderGLES3 ssr_shader;
		ResolveShaderGLES3 resolve_shader;
		ExposureShaderGLES3 exposure_shader;

		SceneDataUBO ubo_data = {};
		BufferName scene_ubo;
		EnvironmentRadianceUBO env_radiance_data = {};
		BufferName env_radiance_ubo;
		BufferName xr_draw_ubo;
		BufferName xr_sky_ubo;
		BufferName xr_post_process_ubo;
		BufferName directional_ubo;
		BufferName omni_array_ubo;
		BufferName spot_array_ubo;
		BufferName reflection_array_ubo;
		// Settings.
		int max_lights = 4096;
		int max_reflections = 1024;
		int max_lights_per_object = 32;
		// What blocks of uniforms have room for.
		int max_ubo_lights = 0;
		int max_forward_lights_per_object = 0;
		int max_ubo_reflections = 0;
		int max_skeleton_bones = 0;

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
		bool used_depth_prepass = false;
		bool prepared_depth_texture = false;
		bool bound_depth_texture = false;
	};
	State state;

	static constexpr int MAX_DIRECTIONAL_LIGHTS = 16;
	LightInstance *directional_lights[MAX_DIRECTIONAL_LIGHTS] = {};
	// The light whose data is in the block of uniforms.
	LightInstance *directional_light = nullptr;
	LightInstance *first_directional_light = nullptr;

	// Of the sizes that probes have needed so far.
	LocalVector<ReflectionCubeMap> reflection_cubemaps;

	// Smaller and smaller pictures of a view, down to one pixel with its brightness.
	LocalVector<RenderTarget::Exposure> exposure_shrink;
	int exposure_shrink_size = 243;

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

	void _make_exposure_chain();
	void _make_light_blocks();
	// The one whose sides have the pixels that a cell of the atlas needs.
	const ReflectionCubeMap &_require_reflection_cubemap(const ReflectionAtlas *p_atlas);

	void _setup_environment_data(
			const Environment *p_env, const CameraMatrix &p_projection, const Transform &p_transform, bool p_no_fog = false);
	void _setup_lights(const RID *p_lights, int p_count, const Transform &p_camera_inverse, const ShadowAtlas *p_shadow_atlas);
	void _setup_directional_light_data(int p_index, const Transform &p_camera_inverse, bool p_use_shadows);
	void _setup_reflections(const RID *p_probes, int p_count, const Transform &p_camera_inverse, const ReflectionAtlas *p_reflection_atlas,
			const Environment *p_env);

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

	void _add_instance(const InstanceBase *p_instance, bool p_depth_pass, bool p_shadow_pass) override;
	void _add_pass(
			const RenderList::Element &p_element, const Shader::Spatial &p_spatial, bool p_is_transparent, bool p_depth_pass) override;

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
	void _end_list();
	void _set_shading(uint64_t p_key, const Pass &p_pass);
	void _set_depth_draw(const RenderList::Element &p_element, bool p_alpha_pass);
	// Copies come without their places.
	void _bind_geometry(const RenderList::Element &p_element, const Transform &p_view_transform, bool p_are_copies);
	void _draw_element(const RenderList::Element &p_element);
	// No instances for one without data of its own.
	void _draw_surface(const RenderList::Element &p_element, int p_instance_count);
	// Reads the buffer from one of the particles on.
	static void _set_particle_attributes(GLuint p_buffer, int p_first);
	void _draw_particles(const RenderList::Element &p_element);

	void _draw_casters(const ShadowPass &p_pass) override;

	static void _detach_probe(ReflectionProbeInstance *r_probe);
	void _clear_reflections(ReflectionAtlas *r_atlas, int p_subdivision);
	void _require_reflections(ReflectionAtlas *r_atlas) const;

	// Copies depths into the target's texture, unless that was done.
	void _resolve_depth_texture();
	void _bind_depth_texture();
	void _apply_post_process(const Environment *p_env, const CameraMatrix &p_projection);
	// After the opaque elements, when the target has all its buffers.
	void _render_screen_effects(const Environment *p_env, const CameraMatrix &p_projection);
	void _darken_corners(const Environment *p_env, const CameraMatrix &p_projection);
	void _scatter_below_surfaces(const CameraMatrix &p_projection);
	void _reflect_screen(const Environment *p_env, const CameraMatrix &p_projection);
	int _get_level_count(int p_chain) const override;
	Level _get_level(int p_chain, int p_level) const override;
	Level _get_spare_picture() override;
	GLuint _get_eye_exposure(const Environment *p_env) const override;
	void _measure_exposure(const Environment *p_env);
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
	void _bind_atlases(const ShadowAtlas *p_shadow_atlas, const ReflectionAtlas *p_reflection_atlas);
	bool _have_contact_shadows(const RID *p_lights, int p_count) const;
	void _begin_target(const ViewTarget &p_target);
	void _draw_background(const Environment *p_env, const ReflectionProbeInstance *p_probe);
	void _draw_depth_prepass(InstanceBase **p_instances, int p_count, const Pass &p_pass);
	Color _get_background_color(const Environment *p_env, bool p_is_probe);
	void _draw_canvas_background();
	void _copy_screen(const ViewTarget &p_target);
	void _draw_lit(const RenderList::Order *p_elements, int p_count, Pass &r_pass, const Transform &p_camera_inverse);
};
