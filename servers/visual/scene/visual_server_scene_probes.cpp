// What is done for probes between frames: reflections are drawn a little in each, and changed lights reach the cells of GI probes. It is
// seen in the next frame.
#include "servers/visual/rasterizer/rasterizer_storage.h"
#include "servers/visual/scene/cube_sides.h"
#include "servers/visual/scene/gi_probe_baker.h"
#include "servers/visual/scene/visual_server_scene.h"
#include "servers/visual/visual_server_globals.h"

// Six sides, and as many steps as a renderer may take to blur them. One that never ends has lost its place.
static constexpr int MAX_PROBE_STEPS = 64;

// True when the probe is finished, or can't be drawn.
bool VisualServerScene::_render_reflection_probe_step(Instance *p_instance, int p_step) {
	InstanceReflectionProbeData *probe = p_instance->get_reflection_probe();
	Scenario *scenario = p_instance->scenario;
	FAIL_IF_V(!scenario, true);
	if (p_instance->is_flat()) {
		return true;
	}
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

// Renderers have one place for what probes see until it is blurred. Whoever takes several frames loses it to a probe that is drawn in each.
void VisualServerScene::_render_reflection_probes() {
	const auto is_constant = [](const SelfList<InstanceReflectionProbeData> *p_item) {
		const RID &base = p_item->self()->owner->base;
		return VSG::storage->reflection_probe_get_update_mode(base) == VisualServer::REFLECTION_PROBE_UPDATE_ALWAYS;
	};
	const auto render = [this](Instance *p_probe) {
		for (int step = 0; !_render_reflection_probe_step(p_probe, step);) {
			++step;
		}
	};
	bool is_place_taken = false;
	for (const SelfList<InstanceReflectionProbeData> *item = reflection_probe_render_list.first(); item; item = item->next()) {
		is_place_taken |= is_constant(item);
	}

	bool is_busy = false;
	// Views of probes add others that they see at the end. Those have to wait: probes that see one another would never come to an end.
	const SelfList<InstanceReflectionProbeData> *last = reflection_probe_render_list.last();
	for (SelfList<InstanceReflectionProbeData> *item = reflection_probe_render_list.first(), *next; item; item = next) {
		next = item == last ? nullptr : item->next();
		InstanceReflectionProbeData *probe = item->self();
		if (is_constant(item) || (is_place_taken && !is_busy)) {
			is_busy |= !is_constant(item);
			render(probe->owner);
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

// From the cells that the storage keeps. No light is in them yet but their own.
void VisualServerScene::_setup_gi_probe(InstanceGIProbeData *p_probe) {
	const RID &base = p_probe->owner->base;
	p_probe->data_version = VSG::storage->gi_probe_get_version(base);
	VSG::storage->free(p_probe->probe_data);
	p_probe->probe_data = RID();
	const auto compression = VSG::storage->gi_probe_is_compressed(base) ? VSG::storage->gi_probe_get_dynamic_data_compression()
																		: RasterizerStorage::GI_PROBE_UNCOMPRESSED;
	p_probe->voxels =
			std::make_shared<GIProbeVoxels>(VSG::storage->gi_probe_get_dynamic_data(base), compression == RasterizerStorage::GI_PROBE_S3TC);
	if (p_probe->voxels->is_valid()) {
		// Empty when the renderer has no use for it.
		p_probe->probe_data = VSG::storage->gi_probe_dynamic_data_create(p_probe->voxels->get_size(0), p_probe->voxels->get_size(1),
				p_probe->voxels->get_size(2), p_probe->voxels->is_compressed() ? compression : RasterizerStorage::GI_PROBE_UNCOMPRESSED);
		const Vector3 size = VSG::storage->gi_probe_get_bounds(base).size;
		VSG::scene_render->gi_probe_instance_set_bounds(p_probe->probe_instance, size / VSG::storage->gi_probe_get_cell_size(base));
	}
	if (p_probe->probe_data.is_null()) {
		p_probe->voxels.reset();
	}
	VSG::scene_render->gi_probe_instance_set_light_data(p_probe->probe_instance, base, p_probe->probe_data);
}

void VisualServerScene::_place_gi_probe(InstanceGIProbeData *p_probe) {
	const Instance *owner = p_probe->owner;
	if (owner->is_flat()) {
		return;
	}
	const Transform transform = VSG::storage->gi_probe_get_to_cell_xform(owner->base) * owner->transform.affine_inverse();
	if (transform != p_probe->world_to_cell_xform) {
		p_probe->world_to_cell_xform = transform;
		VSG::scene_render->gi_probe_instance_set_transform_to_data(p_probe->probe_instance, transform);
	}
}

void VisualServerScene::_collect_gi_probe_lights(const InstanceGIProbeData *p_probe) {
	Map<RID, GIProbeVoxels::LightCache> &lights = p_probe->voxels->pending_light_cache;
	lights.clear();
	const auto add_light = [&](const Instance *p_light) {
		const RID &base = p_light->base;
		if (VSG::storage->light_get_bake_mode(base) == VisualServer::LIGHT_BAKE_DISABLED) {
			return;
		}
		const auto get_param = [&base](VisualServer::LightParam p_param) { return VSG::storage->light_get_param(base, p_param); };
		GIProbeVoxels::LightCache &light = lights[p_light->self];
		light.type = VSG::storage->light_get_type(base);
		light.transform = p_probe->world_to_cell_xform * p_light->transform;
		light.color = VSG::storage->light_get_color(base);
		light.energy = get_param(VisualServer::LIGHT_PARAM_ENERGY) * get_param(VisualServer::LIGHT_PARAM_INDIRECT_ENERGY);
		light.range = get_param(VisualServer::LIGHT_PARAM_RANGE);
		light.attenuation = get_param(VisualServer::LIGHT_PARAM_ATTENUATION);
		light.spot_angle = get_param(VisualServer::LIGHT_PARAM_SPOT_ANGLE);
		light.spot_attenuation = get_param(VisualServer::LIGHT_PARAM_SPOT_ATTENUATION);
		light.visible = p_light->visible;
		// What isn't a number would seem to change all the time.
		if (light != light) {
			lights.erase(p_light->self);
		}
	};
	for (const SelfList<Instance> *item = p_probe->owner->scenario->directional_lights.first(); item; item = item->next()) {
		add_light(item->self());
	}
	for (const SelfList<Pair> *item = p_probe->lights.first(); item; item = item->next()) {
		add_light(item->self()->first);
	}
}

void VisualServerScene::_update_gi_probe(InstanceGIProbeData *p_probe) {
	const RID &base = p_probe->owner->base;
	GIProbeVoxels::GIProbeStage stage = p_probe->voxels ? p_probe->voxels->stage.load() : GIProbeVoxels::GI_PROBE_IDLE;
	if (stage == GIProbeVoxels::GI_PROBE_UPLOAD) {
		for (int i = 0; i < p_probe->voxels->get_mipmap_count(); ++i) {
			VSG::storage->gi_probe_dynamic_data_update(
					p_probe->probe_data, 0, p_probe->voxels->get_size(2) >> i, i, p_probe->voxels->get_mipmap(i).ptr());
		}
		p_probe->voxels->stage = GIProbeVoxels::GI_PROBE_IDLE;
	} else if (stage == GIProbeVoxels::GI_PROBE_IDLE) {
		const bool is_new = p_probe->data_version != VSG::storage->gi_probe_get_version(base);
		if (is_new) {
			_setup_gi_probe(p_probe);
		}
		if (!p_probe->voxels) {
			return;
		}
		_place_gi_probe(p_probe);
		_collect_gi_probe_lights(p_probe);
		GIProbeVoxels &voxels = *p_probe->voxels;
		const float propagation = VSG::storage->gi_probe_get_propagation(base);
		const int dynamic_range = MAX(VSG::storage->gi_probe_get_dynamic_range(base), 1);
		const bool is_other = voxels.propagation != propagation && std::isfinite(propagation);
		if (!is_new && !is_other && voxels.dynamic_range == dynamic_range && !voxels.has_changed_lights()) {
			return;
		}
		voxels.propagation = is_other ? propagation : voxels.propagation;
		voxels.dynamic_range = dynamic_range;
		gi_baker->bake(p_probe->voxels);
	}
	// For the frame that takes up what is baked, or shows it.
	VSG::request_redraw();
}

void VisualServerScene::render_probes() {
	_render_reflection_probes();
	for (SelfList<InstanceGIProbeData> *item = gi_probe_list.first(); item; item = item->next()) {
		_update_gi_probe(item->self());
	}
}
