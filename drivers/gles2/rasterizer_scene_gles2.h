// The 3D half of the OpenGL 2.1 renderer. Only the thread that owns the context calls it.
//
// A program knows one light at a time: a surface is drawn once with its first light and all that comes from around it, and once more for
// each other light. Each of these passes is an element of the render list. What a surface shows is added up in the target itself, whose
// colours are those of the screen.
#pragma once

#include "drivers/gles2/rasterizer_storage_gles2.h"
#include "drivers/gles2/shaders/scene.glsl.h"
#include "drivers/gles_common/rasterizer_scene_gles.h"

class RasterizerSceneGLES2 final : public RasterizerSceneGLES {
public:
	using Storage = RasterizerStorageGLES2;
	using RenderTarget = Storage::RenderTarget;

	// Of the scene program, counted from the last unit. The textures of materials begin with unit 0.
	enum TextureUnit : int {
		UNIT_SKELETON = 1,
		UNIT_RADIANCE_MAP = 2,
		UNIT_SHADOW_MAP = 3,
		UNIT_SCREEN_TEXTURE = 4,
		UNIT_REFLECTION_PROBE1 = 5,
		UNIT_REFLECTION_PROBE2 = 6,
		UNIT_LIGHTMAP = 7,
		UNIT_DEPTH_TEXTURE = 8,
	};

	// A reflection probe in a scene, with the cube map that surfaces read: the rougher they are the smaller the level. Sides come in the
	// order of `CUBE_SIDES`.
	struct ReflectionProbeInstance : RID_Data {
		Storage::ReflectionProbe *probe_ptr = nullptr;
		RID probe;
		RID self;
		// What the probe sees.
		FramebufferName fbo[6];
		TextureName color[6];
		RenderbufferName depth;
		TextureName cubemap;
		// The one that the probe had, and what the context made of it.
		int requested_resolution = 0;
		int current_resolution = 0;
		int render_step = -1;
		// The cube map shows something.
		bool is_filtered = false;
		bool dirty = true;
		// `render_pass` of the last view that it is in.
		uint64_t last_pass = 0;
		Transform transform;
	};

	struct SortKey : RasterizerSceneGLES::SortKey {
		static constexpr int GEOMETRY_INDEX_SHIFT = 8;
		static constexpr int MATERIAL_INDEX_SHIFT = 22;
		static constexpr uint64_t INDEX_MASK = (1 << 14) - 1;
		// The light's place in `view_lights`.
		static constexpr int LIGHT_SHIFT = 36;
		static constexpr uint64_t NO_LIGHT = 255;
		// Lights that take away come last: nothing gets darker than black before.
		static constexpr int PASS_SHIFT = 44;
		enum Pass : uint64_t {
			PASS_FIRST,
			PASS_ADD,
			PASS_SUBTRACT,
		};

		static constexpr uint64_t get_light(uint64_t p_key) { return p_key >> LIGHT_SHIFT & 255; }
		static constexpr Pass get_pass(uint64_t p_key) { return Pass(p_key >> PASS_SHIFT & 3); }
	};

	explicit RasterizerSceneGLES2(RasterizerStorageGLES2 *p_storage) : RasterizerSceneGLES(p_storage, GL_NEAREST), storage(p_storage) {}
	~RasterizerSceneGLES2() override;

	// Once, after the storage.
	void initialize();
	// Before each frame: reads the settings that may change.
	void iteration();

	RID reflection_probe_instance_create(const RID &p_probe) override;
	void reflection_probe_instance_set_transform(const RID &p_instance, const Transform &p_transform) override;
	bool reflection_probe_instance_needs_redraw(const RID &p_instance) override;
	bool reflection_probe_instance_has_reflection(const RID &) override { return true; }
	bool reflection_probe_instance_begin_render(const RID &p_instance, const RID &) override;
	bool reflection_probe_instance_postprocess_step(const RID &p_instance) override;

	void render_scene(const Transform &p_cam_transform, const CameraMatrix &p_cam_projection, bool p_cam_orthogonal,
			InstanceBase **p_cull_result, int p_cull_count, RID *p_light_cull_result, int p_light_cull_count,
			RID *p_reflection_probe_cull_result, int p_reflection_probe_cull_count, const RID &p_environment, const RID &p_shadow_atlas,
			const RID &p_reflection_atlas, const RID &p_reflection_probe, int p_reflection_probe_pass) override;
	bool free(const RID &p_rid) override;

private:
	using Element = RenderList::Element;

	RasterizerStorageGLES2 *storage;
	SceneShaderGLES2 scene_shader;
	RID_Owner<ReflectionProbeInstance> reflection_probe_instance_owner;

	// Suns come first.
	LocalVector<LightInstance *> view_lights;
	int view_sun_count = 0;
	// Lights that reach the element that is being added: those with light, and those with less than none.
	LocalVector<uint32_t> element_lights;
	LocalVector<uint32_t> element_shades;

	// Rows that move vertices, for cards whose vertices can't read textures, and what they were made for.
	BufferName bone_buffer;
	LocalVector<float> bone_rows;

	// What all elements of a list have in common.
	struct Pass {
		Transform view_transform;
		Transform camera_inverse;
		CameraMatrix projection;
		Vector2 size;
		const Environment *environment = nullptr;
		const ShadowAtlas *shadow_atlas = nullptr;
		GLuint radiance_map = 0;
		// Where there is no environment.
		Color background{ 0, 0, 0, 1 };
		bool shadows = true;
		bool reverse_cull = false;
		bool is_transparent = false;
		// Materials that read depths read those that are drawn into, and may not change them.
		bool shares_depth = false;
		// Only depths count.
		const ShadowPass *caster = nullptr;
	};
	// What decides on the conditionals of an element.
	struct Shading {
		bool is_unshaded = false;
		bool is_first = false;
		bool is_vertex_lit = false;
		bool has_prepass = false;
		bool is_instanced = false;
		bool has_captured_light = false;
		const Storage::Skeleton *skeleton = nullptr;
		const LightInstance *light = nullptr;
		const ReflectionProbeInstance *probes[2] = {};
		const Storage::Texture *lightmap = nullptr;

		bool operator==(const Shading &) const = default;
	};

	void _add_pass(const Element &p_element, const Shader::Spatial &p_spatial, bool p_is_transparent, bool p_depth_pass) override;
	void _draw_casters(const ShadowPass &p_pass) override;

	void _draw_render_list(const LocalVector<RenderList::Order> &p_elements, const Pass &p_pass);
	Shading _get_shading(const Element &p_element, const Pass &p_pass) const;
	void _set_shading(const Shading &p_shading, const Pass &p_pass);
	void _set_blending(const Element &p_element, const Pass &p_pass);
	void _set_depth_draw(const Element &p_element, const Pass &p_pass);
	static bool _reads_own_depth(const Element &p_element, const Pass &p_pass) {
		return p_pass.shares_depth && p_element.material->shader_record->spatial.uses_depth_texture;
	}
	void _send_pass(const Pass &p_pass);
	void _send_light(const LightInstance *p_light, const Pass &p_pass);
	void _send_probe(int p_index, const ReflectionProbeInstance *p_probe, const Pass &p_pass);
	void _send_baked_light(const Element &p_element, const Shading &p_shading);
	// Copies come without their places.
	void _bind_geometry(const Element &p_element, const Storage::Skeleton *p_skeleton, bool p_are_copies);
	// No instances for one without data of its own.
	void _draw_surface(const Element &p_element, int p_instance_count);
	void _draw_element(const Element &p_element);
	void _move_bones(const Storage::Surface *p_surface, const Storage::Skeleton *p_skeleton);

	// Where a view is drawn.
	struct ViewTarget {
		GLuint fbo = 0;
		int width = 0;
		int height = 0;
	};
	// The framebuffer and the viewport; for one that lies in the window, the scissor too.
	void _select(const ViewTarget &p_target) const;
	void _setup_lights(const RID *p_lights, int p_count, const Environment *p_env);
	Color _get_background_color(const Environment *p_env, bool p_is_transparent);
	void _copy_picture(GLuint p_texture, GLuint p_fbo, bool p_is_turned = false);
	// Turns what the target shows upside down, by way of its spare picture.
	void _turn_picture();
	// From the buffer of a view with smooth edges.
	void _blit(GLuint p_fbo, GLbitfield p_mask) const;
	// What materials read of the view so far. False when depths are those of the target itself.
	bool _copy_view(const ViewTarget &p_target);
	void _apply_post_process(const Environment *p_env, const CameraMatrix &p_projection);
	int _get_level_count(int p_chain) const override { return storage->get_current_rt()->mip_maps[p_chain].sizes.size(); }
	Level _get_level(int p_chain, int p_level) const override;
	Level _get_spare_picture() override;
};
