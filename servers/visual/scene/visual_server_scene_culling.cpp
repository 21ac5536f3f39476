// What a view shows: the geometry in sight with the lights and probes that reach it, and all lights that count.
#include "servers/visual/rasterizer/rasterizer.h"
#include "servers/visual/rasterizer/rasterizer_storage.h"
#include "servers/visual/scene/spatial_partitioning_scene.h"
#include "servers/visual/visual_server_globals.h"

// Fills `found_instances`.
int VisualServerScene::_cull(const Scenario *p_scenario, const Vector<Plane> &p_planes, uint32_t p_mask) {
	// The index writes straight into the array, so it has to have its full size beforehand. Only
	// the entries below the returned count mean anything, and the next cull overwrites them.
	found_instances.resize(MAX_INSTANCE_CULL);
	return p_scenario->sps->cull_convex(p_planes, found_instances.ptr(), MAX_INSTANCE_CULL, p_mask);
}

// Sorts what the index found within the planes into the result lists, then brings the shadows up
// to date. Without `p_cull_planes` the planes come from the view's own projection.
void VisualServerScene::_prepare_scene(const View &p_view, const Vector<Plane> *p_cull_planes) {
	// The sums have 64 bits, but the renderer takes an int: 3,000,000,000 vertices are reported as
	// 2,147,483,647 instead of turning negative.
	constexpr int64_t MAX_COUNT = INT32_MAX;
	VSG::scene_render->set_render_info_value(
			int(MIN(p_view.scenario->vertex_count, MAX_COUNT)), int(MIN(p_view.scenario->face_count, MAX_COUNT)));
	VSG::scene_render->set_pass_context(++render_pass);

	instance_cull_result.clear();
	light_cull_result.clear();
	light_instance_cull_result.clear();
	reflection_probe_instance_cull_result.clear();
	const int count =
			_cull(p_view.scenario, p_cull_planes ? *p_cull_planes : p_view.projection.get_projection_planes(p_view.transform), 0xFFFFFFFF);
	// The view looks along its negative Z axis. Normalized, so that depths are distances even when
	// the camera is scaled.
	const Vector3 forward = -p_view.transform.basis.get_axis(2).normalized();
	const Plane camera_plane(p_view.transform.origin, forward);
	const real_t layers_per_metre = 16 / p_view.projection.get_z_far();
	for (int i = 0; i < count; ++i) {
		Instance *instance = found_instances[i];
		// An octree finds hidden ones too.
		if (!instance->visible || !(instance->layer_mask & p_view.visible_layers)) {
			continue;
		}
		if (instance->geometry) {
			instance->depth = camera_plane.distance_to(instance->transform.origin);
			const real_t layer = instance->depth * layers_per_metre;
			// Sixteen layers up to the far plane. With that at 100, a depth of 30 gives 30 * 0.16
			// = 4.8, so layer 4; what lies beyond stays in 15, what lies behind the camera in 0.
			// The limit comes before the conversion, as a huge float doesn't fit an int.
			instance->depth_layer = layer > 0 ? int(MIN(layer, real_t(15))) : 0;
			_prepare_geometry(p_view, instance);
		} else if (instance->base_type == VisualServer::INSTANCE_LIGHT) {
			_prepare_light(p_view, instance);
		} else if (instance->base_type == VisualServer::INSTANCE_REFLECTION_PROBE) {
			_prepare_reflection_probe(p_view, instance);
		}
	}
	// Only after the loop: the lamps have to be complete before the suns are appended behind them.
	_update_shadows(p_view);
}

// Puts the renderer's instances of all partners into the list that the renderer reads.
template <typename Get>
static void list_partners(const VisualServerScene::PairList &p_pairs, Vector<RID> &r_instances, Get p_get) {
	r_instances.clear();
	for (const SelfList<VisualServerScene::Pair> *item = p_pairs.first(); item; item = item->next()) {
		// Geometry is the first of its pairs, so the partner is the second.
		r_instances.push_back(p_get(item->self()->second));
	}
}

void VisualServerScene::_prepare_geometry(const View &p_view, Instance *p_instance) {
	// Left out before its flags are looked at, so its lists stay dirty until it is drawn itself.
	if (p_instance->cast_shadows == VisualServer::SHADOW_CASTING_SETTING_SHADOWS_ONLY) {
		return;
	}
	if (p_instance->redraw_if_visible) {
		VSG::request_redraw();
	}
	if (p_instance->base_type == VisualServer::INSTANCE_PARTICLES) {
		if (VSG::storage->particles_is_inactive(p_instance->base)) {
			return;
		}
		VSG::storage->particles_request_process(p_instance->base);
		VSG::request_redraw();
	}
	InstanceGeometryData &geometry = *p_instance->geometry;
	// Reads and clears the flag in one step. The list is rebuilt once, however many pairs have
	// changed since the last drawing, and not at all for geometry out of sight.
	if (std::exchange(geometry.lighting_dirty, false)) {
		list_partners(geometry.lighting, p_instance->light_instances, [](const Instance *p_it) { return p_it->get_light()->instance; });
	}
	if (std::exchange(geometry.reflection_dirty, false)) {
		list_partners(geometry.reflection_probes, p_instance->reflection_probe_instances,
				[](const Instance *p_it) { return p_it->get_reflection_probe()->instance; });
	}
	if (std::exchange(geometry.gi_probes_dirty, false)) {
		list_partners(geometry.gi_probes, p_instance->gi_probe_instances,
				[](const Instance *p_it) { return p_it->get_gi_probe()->probe_instance; });
	}
	instance_cull_result.push_back(p_instance);
}

void VisualServerScene::_prepare_light(const View &p_view, Instance *p_instance) {
	const InstanceLightData *light = p_instance->get_light();
	// A light without geometry in reach would light nothing, and leaving it out spares its shadow
	// as well.
	if (light_cull_result.size() == MAX_LIGHTS_CULLED || !light->geometries.first()) {
		return;
	}
	light_cull_result.push_back(p_instance);
	light_instance_cull_result.push_back(light->instance);
	if (p_view.shadow_atlas.is_valid() && VSG::storage->light_has_shadow(p_instance->base)) {
		VSG::scene_render->light_instance_mark_visible(light->instance);
	}
}

void VisualServerScene::_prepare_reflection_probe(const View &p_view, Instance *p_instance) {
	InstanceReflectionProbeData *probe = p_instance->get_reflection_probe();
	// A probe must not show up in its own sides, and one scaled to 0 has no inverse transform.
	if (reflection_probe_instance_cull_result.size() == MAX_REFLECTION_PROBES_CULLED || !probe->geometries.first() ||
			probe->instance == p_view.reflection_probe || p_instance->is_flat()) {
		return;
	}
	if (probe->reflection_dirty || VSG::scene_render->reflection_probe_instance_needs_redraw(probe->instance)) {
		// A probe that already waits keeps its step. Starting over in every view could keep it
		// from ever being finished.
		if (!probe->update_list.in_list()) {
			probe->render_step = 0;
			reflection_probe_render_list.add_last(&probe->update_list);
		}
		probe->reflection_dirty = false;
	}
	// A new probe is queued above, but adds nothing to the view until it has been rendered once.
	if (VSG::scene_render->reflection_probe_instance_has_reflection(probe->instance)) {
		reflection_probe_instance_cull_result.push_back(probe->instance);
	}
}

// The part of the screen that a light takes, as a measure of how fine its shadow has to be.
static float get_light_coverage(
		const VisualServerScene::Instance *p_light, const Transform &p_camera, const CameraMatrix &p_projection, bool p_is_orthogonal) {
	const float range = VSG::storage->light_get_param(p_light->base, VisualServer::LIGHT_PARAM_RANGE);
	// From its middle to its rim.
	Vector3 points[2] = { p_light->transform.origin };
	float radius = range;
	if (VSG::storage->light_get_type(p_light->base) == VisualServer::LIGHT_SPOT) {
		// The middle of a spot light is that of the cone's far end. With a range of 10 and an
		// angle of 30 degrees it lies 8.66 ahead of the light, and the radius is 5.
		const double angle = Math::deg2rad(double(VSG::storage->light_get_param(p_light->base, VisualServer::LIGHT_PARAM_SPOT_ANGLE)));
		radius = float(range * std::sin(angle));
		points[0] -= p_light->transform.basis.get_axis(2).normalized() * real_t(range * std::cos(angle));
	}
	// Sideways as the camera sees it, so the radius isn't foreshortened.
	points[1] = points[0] + p_camera.basis.get_axis(0) * radius;
	if (!p_is_orthogonal) {
		const Vector3 forward = -p_camera.basis.get_axis(2);
		const Plane near(p_camera.origin + forward * p_projection.get_z_near(), forward);
		for (Vector3 &point : points) {
			// What is behind the camera keeps its size, as if it were on the screen.
			if (near.distance_to(point) < 0) {
				point = near.project(point);
			}
			// Moves the point along the line of sight onto the near plane. A radius of 5 at a
			// depth of 10 becomes 0.05 when the near plane is at 0.1.
			near.intersects_segment(p_camera.origin, point, &point);
		}
	}
	const Vector2 half_extents = p_projection.get_viewport_half_extents();
	// Relative to the mean of the half extents: 0.05 with extents of 0.1 and 0.1 gives 0.5.
	return points[0].distance_to(points[1]) * 2 / (half_extents.x + half_extents.y);
}

void VisualServerScene::_update_shadows(const View &p_view) {
	const bool has_atlas = p_view.shadow_atlas.is_valid();
	// The older renderer needs one for lamps only; a probe has none because it wants no shadows.
	const bool has_sun_shadows = has_atlas || (VSG::rasterizer->is_low_end() && p_view.reflection_probe.is_null());
	LocalVector<const Instance *> suns;
	for (const SelfList<Instance> *item = p_view.scenario->directional_lights.first(); item; item = item->next()) {
		// Suns share the limit with the lamps, which are in the list already.
		if (light_instance_cull_result.size() == MAX_LIGHTS_CULLED) {
			break;
		}
		const Instance *sun = item->self();
		if (!sun->visible) {
			continue;
		}
		light_instance_cull_result.push_back(sun->get_light()->instance);
		if (has_sun_shadows && VSG::storage->light_has_shadow(sun->base)) {
			suns.push_back(sun);
		}
	}
	// All suns share one map, so the renderer has to know how many there will be.
	VSG::scene_render->set_directional_shadow_count(suns.size());
	// The result is dropped, as suns have neither version nor dirty flag to look after here: their
	// shadows are drawn for every view.
	for (const Instance *sun : suns) {
		_light_instance_update_shadow(p_view, sun);
	}

	if (!has_atlas) {
		return;
	}
	for (const Instance *instance : light_cull_result) {
		if (!VSG::storage->light_has_shadow(instance->base)) {
			continue;
		}
		InstanceLightData *light = instance->get_light();
		// Adds 1 when the shadow is dirty, else 0. The flag is used up by the first view, but the
		// number stays for other atlases to compare.
		light->last_version += std::exchange(light->shadow_dirty, false);
		const float coverage = get_light_coverage(instance, p_view.transform, p_view.projection, p_view.is_orthogonal);
		if (VSG::scene_render->shadow_atlas_update_light(p_view.shadow_atlas, light->instance, coverage, light->last_version)) {
			// True when a caster will look different in the next frame; the version then grows
			// again.
			light->shadow_dirty = _light_instance_update_shadow(p_view, instance);
		}
	}
}
