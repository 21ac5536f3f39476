// What an instance shows, where it is, and how it looks; and the queries that find instances.
#include "servers/visual/rasterizer/rasterizer_storage.h"
#include "servers/visual/scene/spatial_partitioning_scene.h"
#include "servers/visual/visual_server_globals.h"

// Keeps the state of instances: handles are looked up, the change is stored, and whatever needs
// new bounds or materials is queued for `update_dirty_instances`. What can't wait happens at once,
// such as leaving the index, moving between the scenario's lists and signing materials on and off.
// A base and a scenario may be set in either order; the instance is queued when it has both. When
// the storage drops or changes a base, it comes back through the two callbacks here, into the same
// paths as the setters. Queries carry out the queued updates before they search.
void VisualServerScene::Instance::base_removed() { VSG::scene->instance_set_base(self, RID()); }

// Only marks the instance, so many changes within a frame cost one update. Setters below use it
// too when materials or shadow casting change.
void VisualServerScene::Instance::base_changed(bool p_aabb, bool p_materials) {
	VSG::scene->_instance_queue_update(this, p_aabb, p_materials);
}

RID VisualServerScene::instance_create() {
	Instance *instance = memnew(Instance);
	// The instance keeps its own handle, because `base_removed` goes through `instance_set_base`,
	// which asks for one.
	return instance->self = instance_owner.make_rid(instance);
}

bool VisualServerScene::_is_directional_light(const Instance *p_instance) {
	// The type of the base is checked first, as only a light may be asked for its light type.
	return p_instance->base_type == VisualServer::INSTANCE_LIGHT &&
			VSG::storage->light_get_type(p_instance->base) == VisualServer::LIGHT_DIRECTIONAL;
}

// Parts it from everything that it was near.
void VisualServerScene::_leave_index(Instance *p_instance) {
	// An id other than 0 implies a scenario, so this has to run before `scenario` is reset.
	// Calling it again does no harm, since the id is 0 by then.
	if (p_instance->spatial_partition_id != 0) {
		p_instance->scenario->sps->erase(p_instance->spatial_partition_id);
		p_instance->spatial_partition_id = 0;
	}
}

// Takes the instance back to the state without a base, but leaves it in its scenario. The index
// comes before the data: the pairs that end there are linked into lists within `geometry` and
// `base_data`.
void VisualServerScene::_remove_base(Instance *p_instance) {
	VSG::storage->instance_remove_dependency(p_instance->base, p_instance);
	_leave_index(p_instance);
	// The second eye of a headset shows them again.
	instance_cull_result.clear();
	light_instance_cull_result.clear();
	reflection_probe_instance_cull_result.clear();
	switch (p_instance->base_type) {
		case VisualServer::INSTANCE_LIGHT:
			// Just this light goes; the others stay for `hvk_has_visible_light_of_type`, which
			// reads the list between views.
			light_cull_result.erase(p_instance);
			VSG::scene_render->free(p_instance->get_light()->instance);
			break;
		case VisualServer::INSTANCE_REFLECTION_PROBE: VSG::scene_render->free(p_instance->get_reflection_probe()->instance); break;
		case VisualServer::INSTANCE_GI_PROBE:
			VSG::storage->free(p_instance->get_gi_probe()->probe_data);
			VSG::scene_render->free(p_instance->get_gi_probe()->probe_instance);
			break;
		case VisualServer::INSTANCE_LIGHTMAP_CAPTURE:
			// Each call takes the first user out of the list, so the loop ends when it is empty.
			// Stepping on with `next` would start from an item that has just left.
			while (SelfList<Instance> *user = p_instance->get_lightmap_capture()->users.first()) {
				_leave_lightmap(user->self());
			}
			break;
		default: break;
	}
	p_instance->geometry.reset();
	p_instance->base_data.reset();
	p_instance->blend_values.clear();
	// Only the materials of the surfaces belong to the base. `material_override` and the skeleton
	// are the instance's own and outlast it.
	for (const RID &material : p_instance->materials) {
		if (material.is_valid()) {
			VSG::storage->material_remove_instance_owner(material, p_instance);
		}
	}
	p_instance->materials.clear();
	p_instance->base_type = VisualServer::INSTANCE_NONE;
	p_instance->base = RID();
	p_instance->aabb = AABB();
	// Has to follow the resets, so that the sums are worked out for an instance that shows
	// nothing.
	_update_draw_counts(p_instance);
}

// Expects `base_type` to be set and the former base to be gone. `base` is stored first because
// `_is_directional_light` reads it.
void VisualServerScene::_add_base(Instance *p_instance, const RID &p_base) {
	p_instance->base = p_base;
	switch (p_instance->base_type) {
		case VisualServer::INSTANCE_LIGHT: {
			p_instance->base_data = std::make_unique<InstanceLightData>(p_instance);
			InstanceLightData *light = p_instance->get_light();
			light->instance = VSG::scene_render->light_instance_create(p_base);
			// Without a scenario there is no list to join yet; `instance_set_scenario` does it
			// later. The same goes for GI probes below.
			if (p_instance->scenario && _is_directional_light(p_instance)) {
				p_instance->scenario->directional_lights.add_last(&light->directional_item);
			}
			break;
		}
		case VisualServer::INSTANCE_REFLECTION_PROBE:
			p_instance->base_data = std::make_unique<InstanceReflectionProbeData>(p_instance);
			p_instance->get_reflection_probe()->instance = VSG::scene_render->reflection_probe_instance_create(p_base);
			break;
		case VisualServer::INSTANCE_GI_PROBE: {
			p_instance->base_data = std::make_unique<InstanceGIProbeData>(p_instance);
			InstanceGIProbeData *probe = p_instance->get_gi_probe();
			probe->probe_instance = VSG::scene_render->gi_probe_instance_create();
			if (p_instance->scenario) {
				gi_probe_list.add(&probe->update_item);
			}
			break;
		}
		case VisualServer::INSTANCE_LIGHTMAP_CAPTURE: p_instance->base_data = std::make_unique<InstanceLightmapCaptureData>(); break;
		case VisualServer::INSTANCE_MESH:
			// One weight for each blend shape, all at 0, so nothing of an earlier mesh shines
			// through. A mesh then goes on to the default case, as it is geometry too.
			p_instance->blend_values.resize(VSG::storage->mesh_get_blend_shape_count(p_base));
			std::fill_n(p_instance->blend_values.ptrw(), p_instance->blend_values.size(), 0.0f);
			[[fallthrough]];
		default: p_instance->geometry.emplace(); break;
	}
	VSG::storage->instance_add_dependency(p_base, p_instance);
	_place_particles(*p_instance);
}

// At once: in a frame, particles are emitted before instances are updated.
void VisualServerScene::_place_particles(const Instance &p_instance) {
	if (p_instance.base_type == VisualServer::INSTANCE_PARTICLES) {
		VSG::storage->particles_set_emission_transform(p_instance.base, p_instance.transform);
	}
}

// Setting the same base again isn't skipped: it is removed and built anew. With an empty handle
// the instance just loses its base.
void VisualServerScene::instance_set_base(const RID &p_instance, const RID &p_base) {
	Instance *instance = instance_owner.get(p_instance);
	FAIL_IF(!instance);
	if (instance->base_type != VisualServer::INSTANCE_NONE) {
		_remove_base(instance);
	}
	if (p_base.is_null()) {
		return;
	}
	instance->base_type = VSG::storage->resource_get_base_type(p_base);
	// A handle that names no base leaves the instance empty, since the old one is gone by now.
	FAIL_IF(instance->base_type == VisualServer::INSTANCE_NONE);
	_add_base(instance, p_base);
	// Outside a scenario nothing needs an update; `instance_set_scenario` queues the instance when
	// it enters one.
	if (instance->scenario) {
		_instance_queue_update(instance, true, true);
	}
}

// Leaves the old scenario completely before the new one is looked at, even if both are the same.
// An empty or unknown handle therefore leaves the instance in none.
void VisualServerScene::instance_set_scenario(const RID &p_instance, const RID &p_scenario) {
	Instance *instance = instance_owner.get(p_instance);
	FAIL_IF(!instance);
	if (instance->scenario) {
		_leave_index(instance);
		if (instance->base_type == VisualServer::INSTANCE_LIGHT) {
			instance->get_light()->directional_item.remove_from_list();
		} else if (instance->base_type == VisualServer::INSTANCE_REFLECTION_PROBE) {
			// The atlas belongs to the scenario, so the probe's place in it can't be taken along.
			VSG::scene_render->reflection_probe_release_atlas_index(instance->get_reflection_probe()->instance);
			instance->get_reflection_probe()->update_list.remove_from_list();
		} else if (instance->base_type == VisualServer::INSTANCE_GI_PROBE) {
			instance->get_gi_probe()->update_item.remove_from_list();
		}
		instance->scenario->instances.remove(&instance->scenario_item);
		// Gives the instance's share back and sets it to 0, so that it can't be subtracted twice:
		// a sum of 1000 with a share of 300 becomes 700.
		instance->scenario->vertex_count -= std::exchange(instance->vertex_count, 0);
		instance->scenario->face_count -= std::exchange(instance->face_count, 0);
		instance->scenario = nullptr;
	}
	if (p_scenario.is_null()) {
		return;
	}
	Scenario *scenario = scenario_owner.getornull(p_scenario);
	FAIL_IF(!scenario);
	instance->scenario = scenario;
	scenario->instances.add(&instance->scenario_item);
	// The counterpart to `_add_base`, for an instance that had its base before its scenario.
	if (_is_directional_light(instance)) {
		scenario->directional_lights.add_last(&instance->get_light()->directional_item);
	} else if (instance->base_type == VisualServer::INSTANCE_GI_PROBE) {
		gi_probe_list.add(&instance->get_gi_probe()->update_item);
	}
	_instance_queue_update(instance, true, true);
}

void VisualServerScene::instance_set_transform(const RID &p_instance, const Transform &p_transform) {
	Instance *instance = instance_owner.get(p_instance);
	FAIL_IF(!instance);
	// An unchanged transform costs no update of the index.
	if (instance->transform == p_transform) {
		return;
	}
	// Goes through the three rows of the basis, then the origin. This comes before anything is
	// stored, so a transform with an infinite number leaves the old one in place.
	for (int i = 0; i < 4; ++i) {
		const Vector3 &v = i < 3 ? p_transform.basis.elements[i] : p_transform.origin;
		FAIL_IF(Math::is_inf(v.x));
		FAIL_IF(Math::is_inf(v.y));
		FAIL_IF(Math::is_inf(v.z));
	}
	instance->transform = p_transform;
	_place_particles(*instance);
	// The instance's own bounds stay as they are.
	_instance_queue_update(instance, false);
}

void VisualServerScene::instance_set_layer_mask(const RID &p_instance, uint32_t p_mask) {
	Instance *instance = instance_owner.get(p_instance);
	FAIL_IF(!instance);
	// Views compare the mask while they are prepared, so only the sums need to know.
	instance->layer_mask = p_mask;
	_update_draw_counts(instance);
}

void VisualServerScene::hvk_instance_set_not_count(const RID &p_instance, bool p_not_count) {
	Instance *instance = instance_owner.get(p_instance);
	FAIL_IF(!instance);
	instance->not_count = p_not_count;
	_update_draw_counts(instance);
}

void VisualServerScene::instance_attach_object_instance_id(const RID &p_instance, ObjectID p_id) {
	Instance *instance = instance_owner.get(p_instance);
	FAIL_IF(!instance);
	// Queries report this id; an instance with 0 is left out of their results.
	instance->object_id = p_id;
}

void VisualServerScene::instance_set_blend_shape_weight(const RID &p_instance, int p_shape, float p_weight) {
	Instance *instance = instance_owner.get(p_instance);
	FAIL_IF(!instance);
	// The pending update is done now, as it may change which lights the geometry is paired with,
	// and their shadows are marked below.
	if (instance->update_item.in_list()) {
		_update_dirty_instance(instance);
	}
	// `_add_base` gives weights to meshes only, so an index that passes here also means that
	// `geometry` exists.
	FAIL_INDEX(p_shape, instance->blend_values.size());
	if (instance->blend_values[p_shape] != p_weight) {
		instance->blend_values.set(p_shape, p_weight);
		_mark_shadows_dirty(*instance->geometry);
	}
}

void VisualServerScene::instance_set_surface_material(const RID &p_instance, int p_surface, const RID &p_material) {
	Instance *instance = instance_owner.get(p_instance);
	FAIL_IF(!instance);
	if (instance->base_type == VisualServer::INSTANCE_MESH) {
		// The mesh may have other surfaces by now while the update still waits, so the list gets
		// its size before the index is checked.
		_resize_materials(instance);
	}
	FAIL_INDEX(p_surface, instance->materials.size());
	const RID old_material = instance->materials[p_surface];
	// The old material is signed off before the new one is signed on. If both are the same, the
	// instance is still registered in the end.
	if (old_material.is_valid()) {
		VSG::storage->material_remove_instance_owner(old_material, instance);
	}
	instance->materials.set(p_surface, p_material);
	instance->base_changed(false, true);
	if (p_material.is_valid()) {
		VSG::storage->material_add_instance_owner(p_material, instance);
	}
}

void VisualServerScene::instance_geometry_set_material_override(const RID &p_instance, const RID &p_material) {
	Instance *instance = instance_owner.get(p_instance);
	FAIL_IF(!instance);
	// The same order as for surfaces: off with the old one, then on with the new one.
	if (instance->material_override.is_valid()) {
		VSG::storage->material_remove_instance_owner(instance->material_override, instance);
	}
	instance->material_override = p_material;
	instance->base_changed(false, true);
	if (p_material.is_valid()) {
		VSG::storage->material_add_instance_owner(p_material, instance);
	}
}

void VisualServerScene::hvk_instance_set_additional_material(const RID &p_instance, const RID &p_material) {
	Instance *instance = instance_owner.get(p_instance);
	FAIL_IF(!instance);
	instance->additional_material = p_material;
}

void VisualServerScene::hvk_instance_set_outline(const RID &p_instance, bool p_enable) {
	Instance *instance = instance_owner.get(p_instance);
	FAIL_IF(!instance);
	// Other types ignore the call, so the mesh has to be set before its outline.
	if (instance->base_type == VisualServer::INSTANCE_MESH) {
		instance->outline = p_enable;
	}
}

void VisualServerScene::instance_set_visible(const RID &p_instance, bool p_visible) {
	Instance *instance = instance_owner.get(p_instance);
	FAIL_IF(!instance);
	if (instance->visible == p_visible) {
		return;
	}
	instance->visible = p_visible;
	_update_draw_counts(instance);
	// Comes before the check of the index, so the renderer also hears of lights that are in none.
	if (instance->base_type == VisualServer::INSTANCE_LIGHT) {
		VSG::scene_render->light_visibility_changed(instance->base, p_visible);
	}
	if (instance->spatial_partition_id == 0) {
		return;
	}
	SpatialPartitioningScene *sps = instance->scenario->sps.get();
	// Marks the shadows while the pairs are still there: they lead to the lights, and deactivating
	// may end them.
	if (instance->geometry && instance->geometry->can_cast_shadows) {
		_mark_shadows_dirty(*instance->geometry);
	}
	if (p_visible) {
		sps->activate(instance->spatial_partition_id, instance->transformed_aabb);
	} else {
		sps->deactivate(instance->spatial_partition_id);
	}
	// Lights, probes and captures look for partners themselves, and hidden ones look for nothing,
	// hence the mask of 0. Geometry is only found by them, so when it appears its pairs have to be
	// checked instead.
	if (instance->base_data) {
		sps->set_pairable(instance->spatial_partition_id, p_visible, 1 << instance->base_type,
				p_visible ? _get_pairable_mask(instance->base_type) : 0);
	} else if (p_visible) {
		sps->force_pair_check(instance->spatial_partition_id);
	}
}

bool VisualServerScene::hvk_instance_is_visible(const RID &p_instance) const {
	const Instance *instance = instance_owner.get(p_instance);
	FAIL_IF_V(!instance, false);
	// The instance's own switch; it doesn't tell whether a view has it in sight.
	return instance->visible;
}

// Puts back the values of an instance without a lightmap: no slice and the whole texture as its
// part. Also called for the users of a capture that loses its base.
void VisualServerScene::_leave_lightmap(Instance *p_instance) {
	p_instance->lightmap = RID();
	p_instance->lightmap_slice = -1;
	p_instance->lightmap_uv_rect = Rect2(0, 0, 1, 1);
	p_instance->baked_light = false;
	p_instance->lightmap_item.remove_from_list();
	p_instance->lightmap_capture = nullptr;
}

void VisualServerScene::instance_set_use_lightmap(const RID &p_instance, const RID &p_lightmap_instance, const RID &p_lightmap,
		int p_lightmap_slice, const Rect2 &p_lightmap_uv_rect) {
	Instance *instance = instance_owner.get(p_instance);
	FAIL_IF(!instance);
	// First of all, so that an empty or wrong handle ends without a lightmap rather than with the
	// old one.
	_leave_lightmap(instance);
	if (p_lightmap_instance.is_null()) {
		return;
	}
	Instance *lightmap_instance = instance_owner.getornull(p_lightmap_instance);
	FAIL_IF(!lightmap_instance);
	// `get_lightmap_capture` casts without a check, so the type has to be certain here.
	FAIL_IF(lightmap_instance->base_type != VisualServer::INSTANCE_LIGHTMAP_CAPTURE);
	instance->lightmap_capture = lightmap_instance;
	lightmap_instance->get_lightmap_capture()->users.add(&instance->lightmap_item);
	instance->lightmap = p_lightmap;
	instance->lightmap_slice = p_lightmap_slice;
	instance->lightmap_uv_rect = p_lightmap_uv_rect;
	// The same field as INSTANCE_FLAG_USE_BAKED_LIGHT sets: the later call counts.
	instance->baked_light = true;
}

void VisualServerScene::instance_set_custom_aabb(const RID &p_instance, const AABB &p_aabb) {
	Instance *instance = instance_owner.get(p_instance);
	FAIL_IF(!instance);
	FAIL_IF(!is_geometry_instance(instance->base_type));
	// An empty box stands for none, and the bounds are worked out from the base again.
	instance->custom_aabb = p_aabb == AABB() ? std::nullopt : std::optional(p_aabb);
	if (instance->scenario) {
		_instance_queue_update(instance, true);
	}
}

void VisualServerScene::instance_attach_skeleton(const RID &p_instance, const RID &p_skeleton) {
	Instance *instance = instance_owner.get(p_instance);
	FAIL_IF(!instance);
	if (instance->skeleton == p_skeleton) {
		return;
	}
	if (instance->skeleton.is_valid()) {
		VSG::storage->instance_remove_skeleton(instance->skeleton, instance);
	}
	instance->skeleton = p_skeleton;
	if (p_skeleton.is_valid()) {
		VSG::storage->instance_add_skeleton(p_skeleton, instance);
	}
	// A skeleton can move the mesh out of its former bounds, so they are worked out again;
	// materials are not affected.
	_instance_queue_update(instance, true);
}

void VisualServerScene::instance_set_extra_visibility_margin(const RID &p_instance, float p_margin) {
	Instance *instance = instance_owner.get(p_instance);
	FAIL_IF(!instance);
	instance->extra_margin = p_margin;
	_instance_queue_update(instance, true);
}

void VisualServerScene::instance_geometry_set_flag(const RID &p_instance, VisualServer::InstanceFlags p_flag, bool p_enabled) {
	Instance *instance = instance_owner.get(p_instance);
	FAIL_IF(!instance);
	// Both flags are plain fields that need no update. `_prepare_geometry` reads the second
	// whenever the instance is in sight; other flags are ignored.
	if (p_flag == VisualServer::INSTANCE_FLAG_USE_BAKED_LIGHT) {
		instance->baked_light = p_enabled;
	} else if (p_flag == VisualServer::INSTANCE_FLAG_DRAW_NEXT_FRAME_IF_VISIBLE) {
		instance->redraw_if_visible = p_enabled;
	}
}

void VisualServerScene::instance_geometry_set_cast_shadows_setting(
		const RID &p_instance, VisualServer::ShadowCastingSetting p_shadow_casting_setting) {
	Instance *instance = instance_owner.get(p_instance);
	FAIL_IF(!instance);
	// Views go by this at once, as `_prepare_geometry` reads it; the rest is left to the queued
	// update.
	instance->cast_shadows = p_shadow_casting_setting;
	instance->base_changed(false, true);
}

// Projects may call these, but instances have no such things.
void VisualServerScene::instance_set_exterior(const RID &p_instance, bool p_enabled) {}
void VisualServerScene::instance_geometry_set_draw_range(
		const RID &p_instance, float p_min, float p_max, float p_min_margin, float p_max_margin) {}
void VisualServerScene::instance_geometry_set_as_instance_lod(const RID &p_instance, const RID &p_as_lod_of_instance) {}

bool VisualServerScene::hvk_has_visible_light_of_type(VisualServer::LightType p_type) const {
	// Speaks of the view that was prepared last. `visible` is asked again because a light may have
	// been hidden since.
	return std::any_of(light_cull_result.begin(), light_cull_result.end(),
			[p_type](const Instance *p_light) { return p_light->visible && VSG::storage->light_get_type(p_light->base) == p_type; });
}

// `p_cull` fills an array from the scenario's index and tells how many instances it found.
template <typename Cull>
Vector<ObjectID> VisualServerScene::_find_objects(const RID &p_scenario, Cull p_cull) const {
	Vector<ObjectID> instances;
	// An unknown scenario gives an empty result.
	const Scenario *scenario = scenario_owner.get(p_scenario);
	FAIL_IF_V(!scenario, instances);
	// Whoever asks sees no difference: what was changed counts already.
	const_cast<VisualServerScene *>(this)->update_dirty_instances();
	Instance *found[MAX_CULL_QUERY_RESULTS];
	const int count = p_cull(scenario->sps.get(), found);
	for (int i = 0; i < count; ++i) {
		// Skipped ones still take up room in the array, so there may be fewer ids than instances
		// found.
		if (found[i]->object_id != 0) {
			instances.push_back(found[i]->object_id);
		}
	}
	return instances;
}

Vector<ObjectID> VisualServerScene::instances_cull_aabb(const AABB &p_aabb, const RID &p_scenario) const {
	return _find_objects(p_scenario, [&](SpatialPartitioningScene *p_sps, Instance **r_found) {
		// Instances of every type count, not just geometry, and it is their bounds that are
		// compared, not their shapes.
		return p_sps->cull_aabb(p_aabb, r_found, MAX_CULL_QUERY_RESULTS, nullptr, 0xFFFFFFFF);
	});
}

// The second point is a direction.
Vector<ObjectID> VisualServerScene::instances_cull_ray(const Vector3 &p_from, const Vector3 &p_to, const RID &p_scenario) const {
	return _find_objects(p_scenario, [&](SpatialPartitioningScene *p_sps, Instance **r_found) {
		// The length of the direction counts too: from the origin, (0, 0, -1) reaches to -10000,
		// and (0, 0, -0.5) only to -5000.
		return p_sps->cull_segment(p_from, p_from + p_to * 10000, r_found, MAX_CULL_QUERY_RESULTS, nullptr, 0xFFFFFFFF);
	});
}

Vector<ObjectID> VisualServerScene::instances_cull_convex(const Vector<Plane> &p_convex, const RID &p_scenario) const {
	return _find_objects(p_scenario, [&](SpatialPartitioningScene *p_sps, Instance **r_found) {
		// The same search as for views, but without their check of visibility and layers, so
		// hidden instances can be among the results.
		return p_sps->cull_convex(p_convex, r_found, MAX_CULL_QUERY_RESULTS, 0xFFFFFFFF);
	});
}
