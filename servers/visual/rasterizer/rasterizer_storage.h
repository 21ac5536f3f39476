// Keeps what handles name on the renderer's side: textures, shaders, materials, meshes, lights, probes, particles, render targets.
//
// The calls that the rendering server passes on come first, as visual_server_calls.inc tells them; behind them stands what only the
// server's other parts ask. A renderer overrides what it can do. The rest does nothing and answers an empty value.
#pragma once

#include "servers/visual/baked_cells.h"
#include "servers/visual/rasterizer/rasterizer_scene.h"

class RasterizerStorage {
public:
	using LightmapCaptureOctree = VoxelLightBakerOctree;

	enum RenderTargetFlags : int {
		RENDER_TARGET_VFLIP,
		RENDER_TARGET_TRANSPARENT,
		RENDER_TARGET_NO_3D_EFFECTS,
		RENDER_TARGET_NO_3D,
		RENDER_TARGET_NO_SAMPLING,
		RENDER_TARGET_HDR,
		RENDER_TARGET_KEEP_3D_LINEAR,
		RENDER_TARGET_DIRECT_TO_SCREEN,
		RENDER_TARGET_FLAG_MAX,
	};

	enum GIProbeCompression : int {
		GI_PROBE_UNCOMPRESSED,
		GI_PROBE_S3TC,
	};

#define STORAGE_CALL(m_route, m_result, m_name, m_parameters, m_arguments)                                                                 \
	virtual m_result m_name m_parameters { return m_result(); }
#include "servers/visual/visual_server_calls.inc"

	virtual RID texture_create_radiance_cubemap(const RID &p_source, int p_resolution = -1) const { return RID(); }
	// Of the texture whose pixels it shows.
	virtual Size2 texture_size_with_proxy(const RID &p_texture) const { return Size2(); }

	virtual bool material_is_animated(const RID &p_material) { return false; }
	virtual bool material_casts_shadows(const RID &p_material) { return false; }
	virtual bool material_uses_tangents(const RID &p_material) { return false; }
	virtual bool material_uses_ensure_correct_normals(const RID &p_material) { return false; }
	// Instances hear of it when one of the answers above changes. One may use a material several times.
	virtual void material_add_instance_owner(const RID &p_material, RasterizerScene::InstanceBase *p_instance) {}
	virtual void material_remove_instance_owner(const RID &p_material, RasterizerScene::InstanceBase *p_instance) {}

	// As the skeleton moves it, where one is given.
	virtual AABB mesh_get_aabb(const RID &p_mesh, const RID &p_skeleton) const { return AABB(); }
	virtual AABB immediate_get_aabb(const RID &p_immediate) const { return AABB(); }

	// Where a 2D skeleton is in its canvas.
	virtual bool has_skeleton(const RID &p_skeleton) const { return false; }
	virtual Transform2D skeleton_get_base_transform_2d(const RID &p_skeleton) const { return Transform2D(); }

	virtual RID light_create(VisualServer::LightType p_type) { return RID(); }
	virtual VisualServer::LightType light_get_type(const RID &p_light) const { return VisualServer::LIGHT_DIRECTIONAL; }
	virtual AABB light_get_aabb(const RID &p_light) const { return AABB(); }
	virtual float light_get_param(const RID &p_light, VisualServer::LightParam p_param) { return 0; }
	virtual Color light_get_color(const RID &p_light) { return Color(); }
	virtual bool light_has_shadow(const RID &p_light) const { return false; }
	virtual bool light_get_use_gi(const RID &p_light) { return false; }
	virtual VisualServer::LightBakeMode light_get_bake_mode(const RID &p_light) { return VisualServer::LIGHT_BAKE_DISABLED; }
	virtual VisualServer::LightOmniShadowMode light_omni_get_shadow_mode(const RID &p_light) {
		return VisualServer::LIGHT_OMNI_SHADOW_DUAL_PARABOLOID;
	}
	virtual VisualServer::LightDirectionalShadowMode light_directional_get_shadow_mode(const RID &p_light) {
		return VisualServer::LIGHT_DIRECTIONAL_SHADOW_ORTHOGONAL;
	}
	virtual VisualServer::LightDirectionalShadowDepthRangeMode light_directional_get_shadow_depth_range_mode(const RID &p_light) const {
		return VisualServer::LIGHT_DIRECTIONAL_SHADOW_DEPTH_RANGE_STABLE;
	}
	virtual bool light_directional_get_blend_splits(const RID &p_light) const { return false; }
	// Grows with every change that its shadow shows.
	virtual uint64_t light_get_version(const RID &p_light) const { return 0; }

	virtual AABB reflection_probe_get_aabb(const RID &p_probe) const { return AABB(); }
	virtual VisualServer::ReflectionProbeUpdateMode reflection_probe_get_update_mode(const RID &p_probe) const {
		return VisualServer::REFLECTION_PROBE_UPDATE_ONCE;
	}
	virtual uint32_t reflection_probe_get_cull_mask(const RID &p_probe) const { return 0; }
	virtual Vector3 reflection_probe_get_extents(const RID &p_probe) const { return Vector3(); }
	virtual Vector3 reflection_probe_get_origin_offset(const RID &p_probe) const { return Vector3(); }
	virtual float reflection_probe_get_origin_max_distance(const RID &p_probe) const { return 0; }
	virtual bool reflection_probe_renders_shadows(const RID &p_probe) const { return false; }

	// The instance's `base_changed` and `base_removed` are called when something happens to what it uses.
	virtual void instance_add_skeleton(const RID &p_skeleton, RasterizerScene::InstanceBase *p_instance) {}
	virtual void instance_remove_skeleton(const RID &p_skeleton, RasterizerScene::InstanceBase *p_instance) {}
	virtual void instance_add_dependency(const RID &p_base, RasterizerScene::InstanceBase *p_instance) {}
	virtual void instance_remove_dependency(const RID &p_base, RasterizerScene::InstanceBase *p_instance) {}

	// Grows with every change of bounds or cells.
	virtual uint32_t gi_probe_get_version(const RID &p_probe) { return 0; }
	// The best that the renderer can use.
	virtual GIProbeCompression gi_probe_get_dynamic_data_compression() const { return GI_PROBE_UNCOMPRESSED; }
	// A texture for the light in a probe's cells, with all its mipmaps. Slices of one mipmap are replaced at a time.
	virtual RID gi_probe_dynamic_data_create(int p_width, int p_height, int p_depth, GIProbeCompression p_compression) { return RID(); }
	virtual void gi_probe_dynamic_data_update(const RID &p_data, int p_depth_slice, int p_slice_count, int p_mipmap, const void *p_texels) {
	}

	// Null when there is no such capture.
	virtual const PoolVector<LightmapCaptureOctree> *lightmap_capture_get_octree_ptr(const RID &p_capture) const { return nullptr; }

	virtual AABB particles_get_aabb(const RID &p_particles) const { return AABB(); }
	virtual int particles_get_draw_passes(const RID &p_particles) const { return 0; }
	virtual RID particles_get_draw_pass_mesh(const RID &p_particles, int p_pass) const { return RID(); }

	// What viewports are drawn into; empty until it has a size. Its texture shows the picture elsewhere, and goes with it.
	virtual RID render_target_create() { return RID(); }
	virtual void render_target_set_size(const RID &p_render_target, int p_width, int p_height) {}
	// In the window, for one that is drawn there directly.
	virtual void render_target_set_position(const RID &p_render_target, int p_x, int p_y) {}
	virtual RID render_target_get_texture(const RID &p_render_target) const { return RID(); }
	virtual void render_target_set_flag(const RID &p_render_target, RenderTargetFlags p_flag, bool p_value) {}
	virtual void render_target_set_msaa(const RID &p_render_target, VisualServer::ViewportMSAA p_msaa) {}
	virtual void render_target_set_use_fxaa(const RID &p_render_target, bool p_fxaa) {}
	virtual void render_target_set_use_debanding(const RID &p_render_target, bool p_debanding) {}
	// Whether its texture was drawn with since the mark was cleared.
	virtual bool render_target_was_used(const RID &p_render_target) { return false; }
	virtual void render_target_clear_used(const RID &p_render_target) {}
	// Whether that happened since the last call of this one, which tells who it was.
	virtual bool render_target_take_use(const RID &p_render_target) { return false; }
	// Of several windows, the one that shows it.
	virtual void hvk_render_target_set_win_rid(const RID &p_render_target, const RID &p_window) {}

	// Headsets bring textures and frame buffers of their own: names of the graphics library, 0 for none.
	virtual uint32_t render_target_get_depth_texture_id(const RID &p_render_target) const { return 0; }
	virtual void render_target_set_external_texture(const RID &p_render_target, uint32_t p_texture_id, uint32_t p_depth_id) {}
	virtual void hvk_render_target_set_external_fbo(const RID &p_render_target, uint32_t p_fbo) {}
	virtual void set_stereo_rendering(bool p_enabled) {}
	virtual void hvk_set_3dvision_state(const RID &p_render_target, bool p_state) {}
	// Around the drawing of a headset's camera: the target takes that size, and its own again afterwards.
	virtual void hvk_create_xr_fbo(const RID &p_render_target, const Vector2 &p_size) {}
	virtual void hvk_before_draw_xr_camera(const RID &p_render_target, const Vector2 &p_size) {}
	virtual void after_draw_xr_camera(const RID &p_render_target, const Vector2 &p_size) {}

	// For 2D lights: what a light sees, so many pixels wide, and the outlines that throw shadows, two points for each line.
	virtual RID canvas_light_shadow_buffer_create(int p_size) { return RID(); }
	virtual RID canvas_light_occluder_create() { return RID(); }
	virtual void canvas_light_occluder_set_polylines(const RID &p_occluder, const PoolVector<Vector2> &p_lines) {}

	// INSTANCE_NONE for everything that isn't the storage's.
	virtual VisualServer::InstanceType resource_get_base_type(const RID &p_rid) const { return VisualServer::INSTANCE_NONE; }
	// False, without a report, when the handle isn't the storage's.
	virtual bool free(const RID &p_rid) { return false; }

	// Does what changes have left to do; instances may hear of it.
	virtual void update_dirty_resources() {}
	// For meshes that come afterwards.
	virtual void set_debug_generate_wireframes(bool p_generate) {}

	// What is drawn between the two, by the numbers of `VisualServer::RenderInfo` up to the 2D draw calls.
	virtual void render_info_begin_capture() {}
	virtual void render_info_end_capture() {}
	virtual int get_captured_render_info(VisualServer::RenderInfo p_info) { return 0; }

	virtual ~RasterizerStorage() = default;
};
