// The 3D half of the rendering server: cameras, the scenarios that they look into, and the instances in these.
//
// This one knows no scenes: its calls change nothing and answer empty values.
#pragma once

#include "servers/visual/visual_server.h"

class StereoView;

class VisualServerScene {
public:
#define SCENE_CALL(m_route, m_result, m_name, m_parameters, m_arguments)                                                                   \
	virtual m_result m_name m_parameters { return m_result(); }
#include "servers/visual/visual_server_calls.inc"

	virtual bool has_camera(const RID &p_camera) const { return false; }
	virtual bool has_scenario(const RID &p_scenario) const { return false; }
	virtual RID scenario_get_environment(const RID &p_scenario) const { return RID(); }

	// Once a frame: before the viewports are drawn, and after them.
	virtual void update_dirty_instances() {}
	virtual void render_probes() {}

	// Into the current render target; the second one shows what an eye sees, and the last one only what is behind everything.
	virtual void render_camera(const RID &p_camera, const RID &p_scenario, const Size2 &p_viewport_size, const RID &p_shadow_atlas) {}
	virtual void render_camera(StereoView *p_view, int p_eye, const RID &p_camera, const RID &p_scenario, const Size2 &p_viewport_size,
			const RID &p_shadow_atlas) {}
	virtual void render_empty_scene(const RID &p_scenario, const RID &p_shadow_atlas) {}

	// False, without a report, when the handle names nothing of the above.
	virtual bool free(const RID &p_rid) { return false; }

	virtual ~VisualServerScene() = default;
};
