// The 3D half of a renderer: environments, what it keeps for lights and probes that are in a scene, the atlases of shadows and
// reflections, and the drawing of a view.
//
// `VisualServerScene` decides what is in sight and hands it over. An operation that a renderer leaves out does nothing and answers an
// empty value.
#pragma once

#include "core/containers/rid.h"
#include "core/containers/self_list.h"
#include "core/math/camera_matrix.h"
#include "servers/visual/visual_server.h"

class RasterizerScene {
public:
	// Something in a scene, as the renderer sees it. What culling reads comes first.
	struct InstanceBase : RID_Data {
		VisualServer::InstanceType base_type = VisualServer::INSTANCE_NONE;
		uint32_t layer_mask = 1;
		VisualServer::ShadowCastingSetting cast_shadows = VisualServer::SHADOW_CASTING_SETTING_ON;
		bool visible = true;
		bool receive_shadows = true;
		// Whether the transform mirrors.
		bool mirror = false;
		bool baked_light = false;
		bool redraw_if_visible = false;
		bool outline = false;
		// Left out of the counts of what was drawn.
		bool not_count = false;
		// From the camera, and the same as a step from 0 to 15 for sorting.
		float depth = 0;
		int depth_layer = 0;

		RID base;
		RID skeleton;
		RID material_override;
		RID additional_material;
		Transform transform;

		// One for each surface; an empty one leaves it to the mesh.
		Vector<RID> materials;
		// What reaches it: instances of the renderer.
		Vector<RID> light_instances;
		Vector<RID> reflection_probe_instances;
		Vector<RID> gi_probe_instances;
		Vector<float> blend_values;

		// Among those that use the same base.
		SelfList<InstanceBase> dependency_item{ this };

		InstanceBase *lightmap_capture = nullptr;
		RID lightmap;
		// Light from twelve directions, or empty. The alpha of the first is 0 inside of buildings.
		Vector<Color> lightmap_capture_data;
		// Of an array of lightmaps; -1 where there is none.
		int lightmap_slice = -1;
		Rect2 lightmap_uv_rect{ 0, 0, 1, 1 };

		// The storage calls them when the base goes, or when its bounds or its materials are no longer the same.
		virtual void base_removed() = 0;
		virtual void base_changed(bool p_aabb, bool p_materials) = 0;
	};

	virtual RID shadow_atlas_create() { return RID(); }
	virtual void shadow_atlas_set_size(const RID &p_atlas, int p_size) {}
	virtual void shadow_atlas_set_quadrant_subdivision(const RID &p_atlas, int p_quadrant, int p_subdivision) {}
	// True when the light has a place and its shadow must be drawn anew. Coverage is the part of the screen that the light takes.
	virtual bool shadow_atlas_update_light(const RID &p_atlas, const RID &p_light_instance, float p_coverage, uint64_t p_light_version) {
		return false;
	}

	virtual int get_directional_light_shadow_size(const RID &p_light_instance) { return 0; }
	// How many suns throw shadows in the view that follows.
	virtual void set_directional_shadow_count(int p_count) {}

	// Environments: what is behind a view, the light that comes from there, fog, and what is done to the finished picture.
#define SCENE_RENDER_CALL(m_route, m_result, m_name, m_parameters, m_arguments)                                                            \
	virtual m_result m_name m_parameters { return m_result(); }
#include "servers/visual/visual_server_calls.inc"
	// Without reports, like `free`.
	virtual bool is_environment(const RID &p_env) { return false; }
	virtual VisualServer::EnvironmentBG environment_get_background(const RID &p_env) { return VisualServer::ENV_BG_CLEAR_COLOR; }
	// The highest layer of canvases that is drawn behind the 3D view when the canvas is the background.
	virtual int environment_get_canvas_max_layer(const RID &p_env) { return 0; }

	// A light that is in a scene. An empty RID when the storage has no such light.
	virtual RID light_instance_create(const RID &p_light) { return RID(); }
	virtual void light_instance_set_transform(const RID &p_light_instance, const Transform &p_transform) {}
	// The camera of one pass, 0 to 3, and where its range ends. Nobody reads more than `p_seen_part` of its map, which is one unit wide.
	virtual void light_instance_set_shadow_transform(const RID &p_light_instance, const CameraMatrix &p_projection,
			const Transform &p_transform, float p_far, float p_split, int p_pass, float p_bias_scale = 1,
			const Rect2 &p_seen_part = Rect2(0, 0, 1, 1)) {}
	virtual void light_instance_mark_visible(const RID &p_light_instance) {}
	virtual bool can_render_omni_shadow_cube() const { return true; }

	virtual RID reflection_atlas_create() { return RID(); }
	virtual void reflection_atlas_set_size(const RID &p_atlas, int p_size) {}
	virtual void reflection_atlas_set_subdivision(const RID &p_atlas, int p_subdivision) {}
	virtual RID reflection_probe_instance_create(const RID &p_probe) { return RID(); }
	virtual void reflection_probe_instance_set_transform(const RID &p_instance, const Transform &p_transform) {}
	virtual void reflection_probe_release_atlas_index(const RID &p_instance) {}
	virtual bool reflection_probe_instance_needs_redraw(const RID &p_instance) { return false; }
	virtual bool reflection_probe_instance_has_reflection(const RID &p_instance) { return false; }
	// False when the atlas has no room.
	virtual bool reflection_probe_instance_begin_render(const RID &p_instance, const RID &p_reflection_atlas) { return false; }
	// True when the reflection is done.
	virtual bool reflection_probe_instance_postprocess_step(const RID &p_instance) { return true; }

	virtual RID gi_probe_instance_create() { return RID(); }
	virtual void gi_probe_instance_set_light_data(const RID &p_instance, const RID &p_probe, const RID &p_data) {}
	// From the world into cells.
	virtual void gi_probe_instance_set_transform_to_data(const RID &p_instance, const Transform &p_transform) {}
	// In cells.
	virtual void gi_probe_instance_set_bounds(const RID &p_instance, const Vector3 &p_bounds) {}

	// For cameras that show a headset's view within a viewport: seen from the camera through a door.
	virtual void set_camera_state(
			const CameraMatrix &p_projection, const Transform &p_camera, const Transform &p_door, const Vector3 &p_door_position) {}
	// Around the drawing of such a camera, with the size of its picture. The render target's own picture is kept.
	virtual void before_draw_xr_camera(const RID &p_render_target, const Vector2 &p_size) {}
	virtual void after_draw_xr_camera(const RID &p_render_target, const Vector2 &p_size) {}
	// The next view is to be turned upside down when it is finished; `render_scene` then calls the other one.
	virtual void set_flip_screen(bool p_flip) {}
	virtual void render_scene_finish() {}
	// For headsets that take sRGB, when the current render target keeps 3D linear.
	virtual void draw_linear_to_srgb() {}
	// An eye of `ARVRInterface`, 0 while there is only one.
	virtual void set_current_eye(int p_eye) {}
	virtual int get_current_eye() const { return 0; }

	// Shadows that are blurred before they are used: after the last pass of a light, when a light comes or goes, when the atlas was
	// changed, and when the setting was.
	virtual void hvk_render_msm(const RID &p_light_instance, const RID &p_shadow_atlas) {}
	virtual void light_visibility_changed(const RID &p_light, bool p_visible) {}
	virtual void update_shadow_atlas_msm() {}
	virtual void update_shadow_filter_mode() {}

	// Draws a view into the current render target; for a reflection probe, one of its six sides.
	virtual void render_scene(const Transform &p_cam_transform, const CameraMatrix &p_cam_projection, bool p_cam_orthogonal,
			InstanceBase **p_cull_result, int p_cull_count, RID *p_light_cull_result, int p_light_cull_count,
			RID *p_reflection_probe_cull_result, int p_reflection_probe_cull_count, const RID &p_environment, const RID &p_shadow_atlas,
			const RID &p_reflection_atlas, const RID &p_reflection_probe, int p_reflection_probe_pass) {}
	// A split of a sun, a side or a half of the space around an omni light, or all that a spot light sees.
	virtual void render_shadow(
			const RID &p_light_instance, const RID &p_shadow_atlas, int p_pass, InstanceBase **p_cull_result, int p_cull_count) {}

	// The number that marks what is visible in the view to come.
	virtual void set_pass_context(uint64_t p_pass) {}
	virtual void set_debug_draw_mode(VisualServer::ViewportDebugDraw p_mode) {}

	// False, without a report, when the handle isn't the scene renderer's.
	virtual bool free(const RID &p_rid) { return false; }

	// Of its triangles; whatever has none leaves both as they are.
	virtual void geometry_get_draw_counts(const InstanceBase *p_instance, int &r_vertices, int &r_primitives) {}
	// What so many vertices or indices amount to.
	static int get_primitive_count(VisualServer::PrimitiveType p_primitive, int p_count);
	virtual void set_render_info_value(int p_vertices, int p_primitives) {}

	virtual ~RasterizerScene() = default;
};
