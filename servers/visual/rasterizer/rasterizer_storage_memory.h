// A renderer's storage in plain memory. It keeps everything that resources read back, works out bounds, and tells instances when what
// they use has changed: all that needs no graphics library. A player without a window has nothing else.
//
// The records are plain data; whoever draws reads them directly. There is a source for each family, like _textures
// or _meshes.
#pragma once

#include "core/containers/map.h"
#include "core/containers/set.h"
#include "servers/visual/rasterizer/rasterizer_storage.h"
#include "servers/visual/shader_language/shader_language.h"

class RasterizerStorageMemory : public RasterizerStorage {
public:
	using InstanceBase = RasterizerScene::InstanceBase;

	struct Info {
		// Bytes.
		uint64_t texture_mem = 0;
		uint64_t vertex_mem = 0;

		// The renderers add what they draw.
		struct Render {
			uint32_t object_count = 0;
			uint32_t draw_call_count = 0;
			uint32_t material_switch_count = 0;
			uint32_t surface_switch_count = 0;
			uint32_t shader_rebind_count = 0;
			uint64_t vertices_count = 0;
			uint64_t triangles_count = 0;
			uint32_t item_2d_count = 0;
			uint32_t draw_call_2d_count = 0;
		};
		Render render;
		// The last whole frame.
		Render render_final;
		// At the beginning of a capture, and what it counted afterwards.
		Render snap;
	};
	Info info;

	// Bytes that are part of a total as long as this lives.
	class CountedBytes {
		uint64_t *total = nullptr;
		uint64_t _bytes = 0;

	public:
		CountedBytes() = default;
		CountedBytes(const CountedBytes &) = delete;
		CountedBytes &operator=(const CountedBytes &) = delete;
		~CountedBytes() { set(nullptr, 0); }

		operator uint64_t() const { return _bytes; }
		void set(uint64_t *p_total, uint64_t p_bytes) {
			if (total) {
				*total -= _bytes;
			}
			total = p_total;
			_bytes = p_bytes;
			if (total) {
				*total += _bytes;
			}
		}
	};

	struct RenderTarget;
	struct Texture : RID_Data {
		VisualServer::TextureType type = VisualServer::TEXTURE_TYPE_2D;
		Image::Format format = Image::FORMAT_L8;
		uint32_t flags = 0;
		// What it says, which may differ from its images.
		int width = 0;
		int height = 0;
		int depth = 0;
		// The texture has room for images: their size, and the number of levels that they have.
		bool active = false;
		int alloc_width = 0;
		int alloc_height = 0;
		int alloc_depth = 0;
		int mipmaps = 1;
		// Bytes of all of them.
		CountedBytes total_data_size;
		// One for each side or layer. Some are null when the renderer keeps them elsewhere.
		Vector<Ref<Image>> images;
		RID proxy;
		String path;
		// Shows it and goes with it. Null for all others.
		RenderTarget *render_target = nullptr;
		// Whoever shows it wants to be drawn again.
		bool redraw_if_visible = false;
	};

	struct Sky : RID_Data {
		RID panorama;
		int radiance_size = 0;
	};

	struct Shader : RID_Data {
		VisualServer::ShaderMode mode = VisualServer::SHADER_SPATIAL;
		String code;
		Map<StringName, RID> default_textures;
		Map<StringName, ShaderLanguage::ShaderNode::Uniform> uniforms;
		// The uniforms are those of an older code.
		bool is_dirty = false;
	};

	struct Material : RID_Data {
		RID shader;
		Map<StringName, Variant> params;
		// The material that is drawn over this one.
		RID next_pass;
		int render_priority = 0;
		float line_width = 1;
		int stencil_op = 0;
		int stencil_func = 0;
		int polygon_mode = 2;
		bool no_stencil_test = true;
		// Of the outline around an instance.
		bool is_additional_material = false;
		// With the number of times that they use it.
		Map<InstanceBase *, int> instance_owners;
		// Meshes and immediates, with the number of surfaces.
		Map<RID, int> geometry_owners;
	};

	// What instances can be made of.
	struct Instantiable : RID_Data {
		SelfList<InstanceBase>::List instance_list;

		void instance_change_notify(bool p_aabb, bool p_materials);
		// Has all instances let go of it, before it is freed.
		void instance_remove_deps();
		~Instantiable() override { instance_list.clear(); }
	};

	// What is drawn in one go.
	struct Geometry {
		RID material;
		// The scene renderer's: a number that is the geometry's own within a pass, and that pass.
		uint64_t last_pass = 0;
		uint32_t index = 0;
	};

	struct Mesh;
	struct Surface : Geometry {
		Mesh *mesh = nullptr;
		uint32_t format = 0;
		VisualServer::PrimitiveType primitive = VisualServer::PRIMITIVE_POINTS;
		int array_len = 0;
		int index_array_len = 0;
		int array_byte_size = 0;
		int index_array_byte_size = 0;
		// As `format` says. Empty when the renderer keeps them elsewhere.
		PoolVector<uint8_t> array;
		PoolVector<uint8_t> index_array;
		Vector<PoolVector<uint8_t>> blend_shape_arrays;
		AABB aabb;
		// Negative sizes mark bones that move nothing.
		Vector<AABB> skeleton_bone_aabb;

		virtual ~Surface() = default;
		// True from 65,536 vertices on.
		bool has_long_indices() const { return array_len >= 65536; }
	};
	struct Mesh : Instantiable {
		// The mesh owns its surfaces.
		Vector<Surface *> surfaces;
		int blend_shape_count = 0;
		VisualServer::BlendShapeMode blend_shape_mode = VisualServer::BLEND_SHAPE_MODE_NORMALIZED;
		// All zero when the surfaces decide.
		AABB custom_aabb;
		Set<RID> multimeshes;

		void delete_surfaces();
		~Mesh() override { delete_surfaces(); }
	};

	struct MultiMesh : Instantiable {
		RID mesh;
		int size = 0;
		VisualServer::MultimeshTransformFormat transform_format = VisualServer::MULTIMESH_TRANSFORM_2D;
		VisualServer::MultimeshColorFormat color_format = VisualServer::MULTIMESH_COLOR_NONE;
		VisualServer::MultimeshCustomDataFormat custom_data_format = VisualServer::MULTIMESH_CUSTOM_DATA_NONE;
		// Of each instance: the rows of its transform, its colour, its own data. Colours of eight bits lie as bytes in a number that means
		// nothing, and may not even be one: they are copied, never read as such.
		int transform_floats = 0;
		int color_floats = 0;
		int custom_data_floats = 0;
		Vector<float> data;
		// -1 for all.
		int visible_instances = -1;
		AABB aabb;
		bool dirty_aabb = true;
		bool dirty_data = true;
		bool has_mirrored_copies = false;
		SelfList<MultiMesh> dirty_item{ this };

		int get_stride() const { return transform_floats + color_floats + custom_data_floats; }
	};

	struct Immediate : Instantiable, Geometry {
		// What came between a begin and an end. An attribute that came late has fewer entries than there are vertices: they belong to the
		// last ones.
		struct Chunk {
			RID texture;
			VisualServer::PrimitiveType primitive = VisualServer::PRIMITIVE_POINTS;
			Vector<Vector3> vertices;
			Vector<Vector3> normals;
			Vector<Plane> tangents;
			Vector<Color> colors;
			Vector<Vector2> uvs;
			Vector<Vector2> uvs2;
		};
		List<Chunk> chunks;
		AABB aabb;
		bool building = false;
		// The attributes that the open chunk has, as `VisualServer::ArrayFormat`.
		int mask = 0;
	};

	struct Skeleton : RID_Data {
		static constexpr int ROW_SIZE = 256 * 4;

		bool use_2d = false;
		int size = 0;
		// Rows of 256 texels with four numbers each, as shaders read them. A bone takes a texel of each of two rows in 2D and of three in
		// 3D, which are the rows of its matrix; the next 256 bones come behind them.
		Vector<float> texture_data;
		// Where it is in its canvas.
		Transform2D base_transform_2d;
		Set<InstanceBase *> instances;
		SelfList<Skeleton> dirty_item{ this };

		int get_row_count() const { return use_2d ? 2 : 3; }
		int get_offset(int p_bone) const { return p_bone / 256 * ROW_SIZE * get_row_count() + p_bone % 256 * 4; }
		// In 2D too.
		Transform get_transform(int p_bone) const;
	};

	struct Light : Instantiable {
		VisualServer::LightType type = VisualServer::LIGHT_DIRECTIONAL;
		float param[VisualServer::LIGHT_PARAM_MAX] = { 1, 1, 0.5, 1, 1, 45, 1, 45, 0, 0.1, 0.3, 0.6, 0.1, 0.1, 0.1 };
		Color color{ 1, 1, 1, 1 };
		Color shadow_color{ 0, 0, 0, 1 };
		RID projector;
		bool shadow = false;
		bool negative = false;
		bool reverse_cull_face = false;
		VisualServer::LightBakeMode bake_mode = VisualServer::LIGHT_BAKE_INDIRECT;
		uint32_t cull_mask = 0xFFFFFFFF;
		VisualServer::LightOmniShadowMode omni_shadow_mode = VisualServer::LIGHT_OMNI_SHADOW_DUAL_PARABOLOID;
		VisualServer::LightOmniShadowDetail omni_shadow_detail = VisualServer::LIGHT_OMNI_SHADOW_DETAIL_VERTICAL;
		VisualServer::LightDirectionalShadowMode directional_shadow_mode = VisualServer::LIGHT_DIRECTIONAL_SHADOW_ORTHOGONAL;
		VisualServer::LightDirectionalShadowDepthRangeMode directional_shadow_depth_range_mode =
				VisualServer::LIGHT_DIRECTIONAL_SHADOW_DEPTH_RANGE_STABLE;
		bool directional_blend_splits = false;
		uint64_t version = 0;

		// The light's shadows, or what it reaches, are no longer the same.
		void change() {
			++version;
			instance_change_notify(true, false);
		}
	};

	struct ReflectionProbe : Instantiable {
		VisualServer::ReflectionProbeUpdateMode update_mode = VisualServer::REFLECTION_PROBE_UPDATE_ONCE;
		float intensity = 1;
		Color interior_ambient;
		float interior_ambient_energy = 1;
		float interior_ambient_probe_contribution = 0;
		float max_distance = 0;
		int resolution = 128;
		Vector3 extents{ 1, 1, 1 };
		Vector3 origin_offset;
		bool interior = false;
		bool box_projection = false;
		bool enable_shadows = false;
		uint32_t cull_mask = 0xFFFFF;

		AABB get_aabb() const { return AABB(-extents, extents * 2); }
	};

	struct GIProbe : Instantiable {
		AABB bounds{ Vector3(), Vector3(1, 1, 1) };
		Transform to_cell_xform;
		float cell_size = 1;
		int dynamic_range = 1;
		float energy = 1;
		float bias = 0.4;
		float normal_bias = 0.4;
		float propagation = 1;
		bool interior = false;
		bool compress = false;
		uint32_t version = 1;
		PoolVector<int> dynamic_data;

		void change() {
			++version;
			instance_change_notify(true, false);
		}
	};

	struct LightmapCapture : Instantiable {
		PoolVector<LightmapCaptureOctree> octree;
		AABB bounds;
		Transform cell_transform;
		int cell_subdiv = 1;
		float energy = 1;
		bool interior = false;
		SelfList<LightmapCapture> dirty_item{ this };
	};

	struct Particles : Instantiable {
		bool emitting = false;
		bool one_shot = false;
		// In updates. Where nothing moves them, a single shot is over with the next one.
		uint64_t started_at = 0;
		int max_amount = 0;
		int amount = 0;
		float lifetime = 1;
		float pre_process_time = 0;
		float explosiveness = 0;
		float randomness = 0;
		float speed_scale = 1;
		int fixed_fps = 0;
		bool fractional_delta = false;
		bool use_local_coords = true;
		bool restart_request = false;
		RID process_material;
		VisualServer::ParticlesDrawOrder draw_order = VisualServer::PARTICLES_DRAW_ORDER_INDEX;
		Vector<RID> draw_passes;
		AABB custom_aabb{ Vector3(-4, -4, -4), Vector3(8, 8, 8) };
		Transform emission_transform;
	};

	struct RenderTarget : RID_Data {
		RID texture;
	};

protected:
	RID_Owner<Texture> texture_owner;
	RID_Owner<Sky> sky_owner;
	RID_Owner<Shader> shader_owner;
	RID_Owner<Material> material_owner;
	RID_Owner<Mesh> mesh_owner;
	RID_Owner<MultiMesh> multimesh_owner;
	RID_Owner<Immediate> immediate_owner;
	RID_Owner<Skeleton> skeleton_owner;
	RID_Owner<Light> light_owner;
	RID_Owner<ReflectionProbe> reflection_probe_owner;
	RID_Owner<GIProbe> gi_probe_owner;
	RID_Owner<LightmapCapture> capture_owner;
	RID_Owner<Particles> particles_owner;
	RID_Owner<RenderTarget> render_target_owner;
	// What nothing is ever read from: it only has to exist.
	RID_Owner<RID_Data> handle_owner;

	// Calls of `update_dirty_resources`.
	uint64_t update_count = 0;
	// Custom defines belong to all shaders of a kind.
	Vector<String> custom_defines[VisualServer::SHADER_MAX];

	// The attributes that vertices of immediate geometry get.
	Vector3 immediate_normal_value;
	Plane immediate_tangent_value;
	Color immediate_color_value;
	Vector2 immediate_uv_value;
	Vector2 immediate_uv2_value;

	// Changed records whose instances hear of all changes at once, when the frame begins.
	SelfList<Skeleton>::List dirty_skeletons;
	SelfList<MultiMesh>::List dirty_multimeshes;
	SelfList<LightmapCapture>::List dirty_captures;
	template <typename T>
	static void _queue(typename SelfList<T>::List &r_list, T *p_record) {
		if (!p_record->dirty_item.in_list()) {
			r_list.add_last(&p_record->dirty_item);
		}
	}

	// What a renderer does otherwise: room for images, an image of a side or layer, a part of one, and the way back. The arguments were
	// looked at.
	virtual void _allocate_texture(Texture *p_texture) {}
	virtual void _upload_image(Texture *p_texture, const Ref<Image> &p_image, int p_layer);
	virtual void _upload_part(Texture *p_texture, const Ref<Image> &p_part, int p_x, int p_y, int p_mipmap, int p_layer);
	virtual Ref<Image> _download_image(Texture *p_texture, int p_layer);
	// For renderers that work something out of shaders and materials: called when it is no longer what it was.
	virtual void _shader_changed(Shader *p_shader) { p_shader->is_dirty = true; }
	// Has another shader, or another value for the parameter if one is named.
	virtual void _material_changed(Material *p_material, const StringName &p_parameter) {}
	// Reads the code again if it is new.
	virtual void _update_shader(Shader *p_shader);
	void _update_shader(Shader *p_shader) const { const_cast<RasterizerStorageMemory *>(this)->_update_shader(p_shader); }
	// Puts another material into a place of a mesh or immediate.
	void _replace_material(const RID &p_owner, RID &r_place, const RID &p_material);
	void _release_materials(const RID &p_rid, Mesh *p_mesh);
	// Tells those who are drawn with it.
	void _material_answers_changed(const Material *p_material);
	// As scripts see it.
	static PropertyInfo _get_uniform_info(const StringName &p_name, const ShaderLanguage::ShaderNode::Uniform &p_uniform);
	// What a renderer keeps elsewhere. They come when something new is there; the last three before a frame, however much has changed.
	virtual Surface *_create_surface() { return memnew(Surface); }
	virtual void _upload_surface(Surface *p_surface) {}
	virtual void _upload_region(Surface *p_surface, int p_offset, const PoolVector<uint8_t> &p_data);
	virtual void _upload_multimesh(MultiMesh *p_multimesh) {}
	virtual void _upload_skeleton(Skeleton *p_skeleton) {}
	// Null, with a report, when there is no such surface.
	Surface *_find_surface(const RID &p_mesh, int p_surface) const;
	void _mesh_changed(Mesh *p_mesh, bool p_aabb, bool p_materials);
	static AABB _get_skinned_aabb(const Surface &p_surface, const Skeleton *p_skeleton);
	static bool _has_mirrored_copies(const MultiMesh &p_multimesh);
	void _multimesh_changed(MultiMesh *p_multimesh, bool p_data = true);
	virtual void _forget(const RID &p_rid);
	Instantiable *_find_instantiable(VisualServer::InstanceType p_type, const RID &p_rid) const;

public:
#define STORAGE_CALL(m_route, m_result, m_name, m_parameters, m_arguments) m_result m_name m_parameters override;
#include "servers/visual/visual_server_calls.inc"

	Size2 texture_size_with_proxy(const RID &p_texture) const override;
	void material_add_instance_owner(const RID &p_material, InstanceBase *p_instance) override;
	void material_remove_instance_owner(const RID &p_material, InstanceBase *p_instance) override;
	AABB mesh_get_aabb(const RID &p_mesh, const RID &p_skeleton) const override;
	AABB immediate_get_aabb(const RID &p_immediate) const override;
	bool has_skeleton(const RID &p_skeleton) const override { return skeleton_owner.owns(p_skeleton); }
	Transform2D skeleton_get_base_transform_2d(const RID &p_skeleton) const override;

	RID light_create(VisualServer::LightType p_type) override;
	VisualServer::LightType light_get_type(const RID &p_light) const override;
	AABB light_get_aabb(const RID &p_light) const override;
	float light_get_param(const RID &p_light, VisualServer::LightParam p_param) override;
	Color light_get_color(const RID &p_light) override;
	bool light_has_shadow(const RID &p_light) const override;
	bool light_get_use_gi(const RID &p_light) override;
	VisualServer::LightBakeMode light_get_bake_mode(const RID &p_light) override;
	VisualServer::LightOmniShadowMode light_omni_get_shadow_mode(const RID &p_light) override;
	VisualServer::LightDirectionalShadowMode light_directional_get_shadow_mode(const RID &p_light) override;
	VisualServer::LightDirectionalShadowDepthRangeMode light_directional_get_shadow_depth_range_mode(const RID &p_light) const override;
	bool light_directional_get_blend_splits(const RID &p_light) const override;
	uint64_t light_get_version(const RID &p_light) const override;

	AABB reflection_probe_get_aabb(const RID &p_probe) const override;
	VisualServer::ReflectionProbeUpdateMode reflection_probe_get_update_mode(const RID &p_probe) const override;
	uint32_t reflection_probe_get_cull_mask(const RID &p_probe) const override;
	Vector3 reflection_probe_get_extents(const RID &p_probe) const override;
	Vector3 reflection_probe_get_origin_offset(const RID &p_probe) const override;
	float reflection_probe_get_origin_max_distance(const RID &p_probe) const override;
	bool reflection_probe_renders_shadows(const RID &p_probe) const override;

	uint32_t gi_probe_get_version(const RID &p_probe) override;
	const PoolVector<LightmapCaptureOctree> *lightmap_capture_get_octree_ptr(const RID &p_capture) const override;

	AABB particles_get_aabb(const RID &p_particles) const override;
	int particles_get_draw_passes(const RID &p_particles) const override;
	RID particles_get_draw_pass_mesh(const RID &p_particles, int p_pass) const override;

	void instance_add_skeleton(const RID &p_skeleton, InstanceBase *p_instance) override;
	void instance_remove_skeleton(const RID &p_skeleton, InstanceBase *p_instance) override;
	void instance_add_dependency(const RID &p_base, InstanceBase *p_instance) override;
	void instance_remove_dependency(const RID &p_base, InstanceBase *p_instance) override;

	RID render_target_create() override;
	void render_target_set_size(const RID &p_render_target, int p_width, int p_height) override;
	RID render_target_get_texture(const RID &p_render_target) const override;
	RID canvas_light_shadow_buffer_create(int p_size) override { return handle_owner.make_rid(memnew(RID_Data)); }
	RID canvas_light_occluder_create() override { return handle_owner.make_rid(memnew(RID_Data)); }

	VisualServer::InstanceType resource_get_base_type(const RID &p_rid) const override;
	void render_info_begin_capture() override { info.snap = info.render; }
	void render_info_end_capture() override;
	int get_captured_render_info(VisualServer::RenderInfo p_info) override;
	void update_dirty_resources() override;
	bool free(const RID &p_rid) override;

	~RasterizerStorageMemory() override;
};
