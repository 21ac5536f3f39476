// How reflection probes are drawn again, a little in each frame. What they draw is seen in the next one.
#include "servers/visual/rasterizer/rasterizer_storage.h"
#include "servers/visual/scene/cube_sides.h"
#include "servers/visual/scene/visual_server_scene.h"
#include "servers/visual/visual_server_globals.h"

// Six sides, and as many steps as a renderer may take to blur them. One that never ends has lost its place.
static constexpr int MAX_PROBE_STEPS = 64;

// True when the probe is finished, or can't be drawn.
bool VisualServerScene::_render_reflection_probe_step(Instance *p_instance, int p_step) {
	InstanceReflectionProbeData *probe = p_instance->get_reflection_probe();
	Scenario *scenario = p_instance->scenario;
	FAIL_IF_V(!scenario, true);
	VSG::request_redraw();
	if (p_step == 0 && !VSG::scene_render->reflection_probe_instance_begin_render(probe->instance, scenario->reflection_atlas)) {
		return true;
	}
	if (p_step >= 6) {
		// Whoever sees it next lets it begin anew.
		probe->reflection_dirty |= p_step == MAX_PROBE_STEPS;
		return VSG::scene_render->reflection_probe_instance_postprocess_step(probe->instance) || p_step == MAX_PROBE_STEPS;
	}

	const CubeSide &side = CUBE_SIDES[p_step];
	const Vector3 origin_offset = VSG::storage->reflection_probe_get_origin_offset(p_instance->base);
	const Vector3 edge = side.direction * VSG::storage->reflection_probe_get_extents(p_instance->base);
	const real_t distance = std::abs(side.direction.dot(edge) - side.direction.dot(origin_offset));
	const real_t max_distance = VSG::storage->reflection_probe_get_origin_max_distance(p_instance->base);

	View view{ scenario, p_instance->transform * side.looking_from(origin_offset) };
	view.projection.set_perspective(90, 1, 0.01, MAX(max_distance, distance));
	view.visible_layers = VSG::storage->reflection_probe_get_cull_mask(p_instance->base);
	view.reflection_probe = probe->instance;
	view.reflection_probe_pass = p_step;
	if (VSG::storage->reflection_probe_renders_shadows(p_instance->base)) {
		RID &atlas = scenario->reflection_probe_shadow_atlas;
		if (atlas.is_null()) {
			atlas = VSG::scene_render->shadow_atlas_create();
			VSG::scene_render->shadow_atlas_set_size(atlas, 1024);
			for (int quadrant = 0; quadrant < 4; ++quadrant) {
				VSG::scene_render->shadow_atlas_set_quadrant_subdivision(atlas, quadrant, quadrant == 3 ? 8 : 4);
			}
		}
		view.shadow_atlas = atlas;
	}
	_prepare_scene(view);
	_render_scene(view);
	return false;
}

void VisualServerScene::_render_reflection_probes() {
	bool is_busy = false;
	// Views of probes may add others at the end.
	for (SelfList<InstanceReflectionProbeData> *item = reflection_probe_render_list.first(), *next; item; item = next) {
		next = item->next();
		InstanceReflectionProbeData *probe = item->self();
		if (VSG::storage->reflection_probe_get_update_mode(probe->owner->base) == VisualServer::REFLECTION_PROBE_UPDATE_ALWAYS) {
			for (int step = 0; !_render_reflection_probe_step(probe->owner, step);) {
				++step;
			}
			item->remove_from_list();
		} else if (!std::exchange(is_busy, true)) {
			if (_render_reflection_probe_step(probe->owner, probe->render_step)) {
				item->remove_from_list();
			} else {
				++probe->render_step;
			}
		}
	}
}

void VisualServerScene::render_probes() { _render_reflection_probes(); }
