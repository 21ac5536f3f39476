// How changes of instances arrive: at their bounds, in the scenario's index, and at the lights and probes around them.
#include "servers/visual/rasterizer/rasterizer_storage.h"
#include "servers/visual/scene/lightmap_capture.h"
#include "servers/visual/scene/spatial_partitioning_scene.h"
#include "servers/visual/visual_server_globals.h"

// Requests to update an instance are merged into flags and a list, which update_dirty_instances
// drains later. An instance first gets its local box, materials and draw counts if those were
// asked for, and then its place in the world, which goes to the scenario's index. The index
// answers with pairs of instances that came near each other or parted. The pairs link geometry
// with lights, probes and captures, and those links decide whose shadows, reflections or captured
// light must be renewed. A pair with a capture queues its geometry again, so instances and indexes
// take turns until both lists are empty.
static bool is_finite(const AABB &p_aabb) {
	const Vector3 end = p_aabb.get_end();
	return std::isfinite(end.x) && std::isfinite(end.y) && std::isfinite(end.z) && std::isfinite(p_aabb.position.x) &&
			std::isfinite(p_aabb.position.y) && std::isfinite(p_aabb.position.z);
}

// Requests add up until the instance is updated: one for the box and a later one for the materials
// leave both flags set and a single entry in the list. With both flags false, only the work of
// _update_instance is asked for.
void VisualServerScene::_instance_queue_update(Instance *p_instance, bool p_update_aabb, bool p_update_materials) {
	p_instance->update_aabb |= p_update_aabb;
	p_instance->update_materials |= p_update_materials;
	if (!p_instance->update_item.in_list()) {
		_instance_update_list.add(&p_instance->update_item);
	}
}

void VisualServerScene::update_dirty_instances() {
	VSG::storage->update_dirty_resources();
	// Indexes tell of captures that came near, and then their light has to be taken up.
	while (_instance_update_list.first()) {
		// The list may grow while it is drained, since a capture queues its geometries. They are
		// taken up in this same loop, before the indexes are updated.
		while (SelfList<Instance> *item = _instance_update_list.first()) {
			_update_dirty_instance(item->self());
		}
		while (SelfList<Scenario> *item = scenario_update_list.first()) {
			item->remove_from_list();
			item->self()->sps->update();
		}
	}
}

void VisualServerScene::_update_dirty_instance(Instance *p_instance) {
	// Taken off before the work, so that the caller's loop moves on and a request made from here
	// on enters the list anew.
	p_instance->update_item.remove_from_list();
	// Has to be read before the exchanges below clear both flags.
	const bool is_base_changed = p_instance->update_aabb || p_instance->update_materials;
	if (std::exchange(p_instance->update_aabb, false)) {
		_update_instance_aabb(p_instance);
	}
	// The flag is cleared for lights and probes too, because the exchange comes before the test
	// for geometry.
	if (std::exchange(p_instance->update_materials, false) && p_instance->geometry) {
		_update_instance_materials(p_instance);
	}
	if (is_base_changed) {
		_update_draw_counts(p_instance);
	}
	_update_instance(p_instance);
}

void VisualServerScene::_update_instance_aabb(Instance *p_instance) {
	const RID &base = p_instance->base;
	AABB aabb;
	switch (p_instance->base_type) {
		case VisualServer::INSTANCE_MESH: aabb = VSG::storage->mesh_get_aabb(base, p_instance->skeleton); break;
		case VisualServer::INSTANCE_MULTIMESH: aabb = VSG::storage->multimesh_get_aabb(base); break;
		case VisualServer::INSTANCE_IMMEDIATE: aabb = VSG::storage->immediate_get_aabb(base); break;
		case VisualServer::INSTANCE_PARTICLES: aabb = VSG::storage->particles_get_aabb(base); break;
		case VisualServer::INSTANCE_LIGHT: aabb = VSG::storage->light_get_aabb(base); break;
		case VisualServer::INSTANCE_REFLECTION_PROBE: aabb = VSG::storage->reflection_probe_get_aabb(base); break;
		case VisualServer::INSTANCE_GI_PROBE: aabb = VSG::storage->gi_probe_get_bounds(base); break;
		case VisualServer::INSTANCE_LIGHTMAP_CAPTURE: aabb = VSG::storage->lightmap_capture_get_bounds(base); break;
		default: break;
	}
	// A custom box replaces that of the base, but the margin still applies to it: a box from 0 to
	// 2 with a margin of 0.5 reaches from -0.5 to 2.5 on each axis.
	if (p_instance->geometry && p_instance->custom_aabb) {
		aabb = *p_instance->custom_aabb;
	}
	if (p_instance->extra_margin != 0) {
		aabb = aabb.grow(p_instance->extra_margin);
	}
	// Emptied first, so that a box that isn't finite leaves no old one behind. Instances without a
	// base and directional lights stay empty as well, and _update_instance stops at an empty box
	// before it gets to the index.
	p_instance->aabb = AABB();
	// In the index it would hide others.
	FAIL_IF(!is_finite(aabb));
	if (p_instance->base_type != VisualServer::INSTANCE_NONE && !_is_directional_light(p_instance)) {
		p_instance->aabb = aabb;
	}
}

// One for each surface of the mesh.
void VisualServerScene::_resize_materials(Instance *p_instance) {
	const int count = VSG::storage->mesh_get_surface_count(p_instance->base);
	// Surfaces that are gone give up their materials before the resize drops the handles. From 5
	// to 3 surfaces, slots 4 and 3 are released and 0 to 2 stay; when the count grows, the loop
	// doesn't run.
	for (int i = p_instance->materials.size() - 1; i >= count; --i) {
		if (p_instance->materials[i].is_valid()) {
			VSG::storage->material_remove_instance_owner(p_instance->materials[i], p_instance);
		}
	}
	p_instance->materials.resize(count);
}

namespace {

// Gathers over all materials of an instance: one that casts shadows or is animated is enough to
// set the flag for the whole.
struct ShadowCaster {
	bool casts_shadows = false;
	bool is_animated = false;

	void add_material(const RID &p_material) {
		// A missing material counts as one that casts shadows and isn't animated.
		casts_shadows |= p_material.is_null() || VSG::storage->material_casts_shadows(p_material);
		is_animated |= p_material.is_valid() && VSG::storage->material_is_animated(p_material);
	}
	// Without a mesh of its own, the instance's materials may be empty.
	void add_mesh(const RID &p_mesh, const Vector<RID> &p_materials) {
		const int surface_count = p_mesh.is_valid() ? VSG::storage->mesh_get_surface_count(p_mesh) : 0;
		for (int i = 0; i < surface_count; ++i) {
			// The size is tested first, as the list may be shorter than the mesh has surfaces. An
			// empty slot falls back to the material of the mesh.
			const bool has_own = i < p_materials.size() && p_materials[i].is_valid();
			add_material(has_own ? p_materials[i] : VSG::storage->mesh_surface_get_material(p_mesh, i));
		}
	}
};

} // namespace

// Expects an instance with geometry. When casting is switched off, the result also says that
// nothing is animated, whatever the materials are.
static ShadowCaster get_shadow_caster(const VisualServerScene::Instance *p_instance) {
	ShadowCaster caster;
	const RID &base = p_instance->base;
	if (p_instance->cast_shadows == VisualServer::SHADOW_CASTING_SETTING_OFF) {
		return caster;
	}
	// An override stands for all surfaces, so the materials below it aren't asked.
	if (p_instance->material_override.is_valid()) {
		caster.add_material(p_instance->material_override);
	} else if (p_instance->base_type == VisualServer::INSTANCE_MESH) {
		caster.add_mesh(base, p_instance->materials);
	} else if (p_instance->base_type == VisualServer::INSTANCE_MULTIMESH) {
		const RID mesh = VSG::storage->multimesh_get_mesh(base);
		// Without a mesh there are no surfaces to add, and the multimesh counts as casting
		// shadows.
		caster.casts_shadows = mesh.is_null();
		caster.add_mesh(mesh, Vector<RID>());
	} else if (p_instance->base_type == VisualServer::INSTANCE_IMMEDIATE) {
		caster.add_material(VSG::storage->immediate_get_material(base));
	} else {
		// Geometry of any remaining type is treated as particles. Without draw passes it casts no
		// shadows.
		const int pass_count = VSG::storage->particles_get_draw_passes(base);
		for (int i = 0; i < pass_count; ++i) {
			caster.add_mesh(VSG::storage->particles_get_draw_pass_mesh(base, i), Vector<RID>());
		}
	}
	return caster;
}

void VisualServerScene::_update_instance_materials(Instance *p_instance) {
	if (p_instance->base_type == VisualServer::INSTANCE_MESH) {
		_resize_materials(p_instance);
		const int shape_count = VSG::storage->mesh_get_blend_shape_count(p_instance->base);
		// Weights survive an update as long as the number of shapes stays the same. When it
		// changes, all of them start again at 0, also those that had a place before.
		if (shape_count != p_instance->blend_values.size()) {
			p_instance->blend_values.resize(shape_count);
			std::fill_n(p_instance->blend_values.ptrw(), shape_count, 0.0f);
		}
	}
	const ShadowCaster caster = get_shadow_caster(p_instance);
	// Compared before the new value is stored. An instance that just stopped casting has to be
	// caught here, since _update_instance marks lights only for those that cast now.
	if (caster.casts_shadows != p_instance->geometry->can_cast_shadows) {
		_mark_shadows_dirty(*p_instance->geometry);
	}
	p_instance->geometry->can_cast_shadows = caster.casts_shadows;
	p_instance->geometry->material_is_animated = caster.is_animated;
}

// Keeps the sums of the scenario, so that no view has to walk over what is out of sight.
void VisualServerScene::_update_draw_counts(Instance *p_instance) {
	if (!p_instance->scenario) {
		return;
	}
	// Outside the mode the counts below stay 0, which takes the instance's former share out of the
	// sums.
	const bool is_in_mode = scene_count_mode == COUNT_ALL || (scene_count_mode == COUNT_VISIBLE && p_instance->visible);
	int vertex_count = 0;
	int face_count = 0;
	// Higher layers belong to tools.
	if (is_in_mode && p_instance->geometry && !p_instance->not_count && p_instance->layer_mask < 1 << 24) {
		VSG::scene_render->geometry_get_draw_counts(p_instance, vertex_count, face_count);
	}
	// Only the difference is added: going from 300 vertices to 500 adds 200, and hiding the
	// instance afterwards in COUNT_VISIBLE takes 500 away. This holds only while the instance's
	// own counts are what it last gave to this scenario.
	p_instance->scenario->vertex_count += vertex_count - std::exchange(p_instance->vertex_count, vertex_count);
	p_instance->scenario->face_count += face_count - std::exchange(p_instance->face_count, face_count);
}

// Reaches the lights that are paired with the geometry at this moment; in these pairs the light is
// the second.
void VisualServerScene::_mark_shadows_dirty(const InstanceGeometryData &p_geometry) {
	for (const SelfList<Pair> *item = p_geometry.lighting.first(); item; item = item->next()) {
		item->self()->second->get_light()->shadow_dirty = true;
	}
}

// Names the types that an instance looks for. Geometry looks for none, so its pairs come from the
// mask of the other side. A GI probe looks for lights besides geometry.
uint32_t VisualServerScene::_get_pairable_mask(VisualServer::InstanceType p_type) {
	if (is_geometry_instance(p_type) || p_type == VisualServer::INSTANCE_NONE) {
		return 0;
	}
	return p_type == VisualServer::INSTANCE_GI_PROBE ? INSTANCE_GEOMETRY_MASK | 1 << VisualServer::INSTANCE_LIGHT : INSTANCE_GEOMETRY_MASK;
}

// Lights, probes and shadows are told before the empty box ends the method, so a directional light
// gets its transform although it never enters the index.
void VisualServerScene::_update_instance(Instance *p_instance) {
	switch (p_instance->base_type) {
		case VisualServer::INSTANCE_LIGHT:
			VSG::scene_render->light_instance_set_transform(p_instance->get_light()->instance, p_instance->get_light_transform());
			p_instance->get_light()->shadow_dirty = true;
			break;
		case VisualServer::INSTANCE_REFLECTION_PROBE:
			VSG::scene_render->reflection_probe_instance_set_transform(p_instance->get_reflection_probe()->instance, p_instance->transform);
			p_instance->get_reflection_probe()->reflection_dirty = true;
			break;
		case VisualServer::INSTANCE_LIGHTMAP_CAPTURE:
			// The light that these geometries took from the capture is out of date. Being queued
			// is enough to have it sampled again.
			for (const SelfList<Pair> *item = p_instance->base_data->geometries.first(); item; item = item->next()) {
				_instance_queue_update(item->self()->first, false, true);
			}
			break;
		default: break;
	}
	// Also when nothing is left that throws them.
	if (p_instance->geometry && p_instance->geometry->can_cast_shadows) {
		_mark_shadows_dirty(*p_instance->geometry);
	}
	if (p_instance->aabb.has_no_surface()) {
		return;
	}
	if (p_instance->geometry) {
		// Captured light is used only by an instance that has no lightmap_capture set and is
		// paired with at least one capture. Otherwise old samples are cleared.
		if (!p_instance->lightmap_capture && p_instance->geometry->lightmap_captures.first()) {
			_update_instance_lightmap_captures(p_instance);
		} else {
			p_instance->lightmap_capture_data.clear();
		}
	}
	// A scale of (-1, 1, 1) has a determinant of -1 and mirrors; (-1, -1, 1) has 1 and is only a
	// half turn.
	p_instance->mirror = p_instance->transform.basis.determinant() < 0;
	const AABB box = p_instance->transform.xform(p_instance->aabb);
	// A finite local box can still become infinite through the transform. The last good
	// transformed_aabb is kept then.
	FAIL_IF(!is_finite(box));
	p_instance->transformed_aabb = box;

	Scenario *scenario = p_instance->scenario;
	if (!scenario) {
		return;
	}
	// An id of 0 means that the instance isn't in the index yet. An invisible one enters with an
	// empty mask. Type and mask are given here only; a later move passes just the box.
	if (p_instance->spatial_partition_id == 0) {
		const uint32_t mask = p_instance->visible ? _get_pairable_mask(p_instance->base_type) : 0;
		p_instance->spatial_partition_id =
				scenario->sps->create(p_instance, box, 0, !p_instance->geometry, 1 << p_instance->base_type, mask);
	} else {
		scenario->sps->move(p_instance->spatial_partition_id, box);
	}
	// Many instances may move in one scenario, but its index is updated once for all of them,
	// after the list of instances is empty.
	if (!scenario->update_item.in_list()) {
		scenario_update_list.add(&scenario->update_item);
	}
}

void VisualServerScene::_update_instance_lightmap_captures(Instance *p_instance) {
	Vector<Color> &data = p_instance->lightmap_capture_data;
	data.resize(LightmapCaptureSampler::DIRECTION_COUNT);
	Color *light = data.ptrw();
	std::fill_n(light, data.size(), Color(0, 0, 0, 1));
	// Stays true only if no valid capture lies outside. One interior capture and one that isn't
	// give an alpha of 1 at the end; two interior ones give 0, and so does having no valid
	// capture.
	bool is_interior = true;
	for (const SelfList<Pair> *item = p_instance->geometry->lightmap_captures.first(); item; item = item->next()) {
		const Instance *capture = item->self()->second;
		const LightmapCaptureSampler sampler(capture->base, capture->transform);
		if (sampler.is_valid()) {
			is_interior = is_interior && VSG::storage->lightmap_capture_is_interior(capture->base);
			// The whole instance is lit by what arrives at its origin, summed over the captures.
			sampler.add_light(p_instance->transform.origin, light);
		}
	}
	light[0].a = is_interior ? 0 : 1;
}

// The one with the lower type is the first. Of two geometries there is no pair.
void *VisualServerScene::_instance_pair(
		void *p_self, uint32_t p_id_a, Instance *p_a, int p_subindex_a, uint32_t p_id_b, Instance *p_b, int p_subindex_b) {
	VisualServerScene *self = static_cast<VisualServerScene *>(p_self);
	// The index may report the two in either order. After the swap a geometry, if there is one,
	// has to be first, which relies on geometry types having lower numbers than lights, probes and
	// captures.
	if (p_a->base_type > p_b->base_type) {
		SWAP(p_a, p_b);
	}
	// Without geometry, only a light with a GI probe makes a pair, and just the probe keeps a list
	// of it.
	if (!p_a->geometry) {
		if (p_a->base_type != VisualServer::INSTANCE_LIGHT || p_b->base_type != VisualServer::INSTANCE_GI_PROBE) {
			return nullptr;
		}
		Pair *pair = self->pairs.create(p_a, p_b);
		p_b->get_gi_probe()->lights.add_last(&pair->second_item);
		return pair;
	}
	InstanceGeometryData &geometry = *p_a->geometry;
	PairList *list = nullptr;
	switch (p_b->base_type) {
		case VisualServer::INSTANCE_LIGHT: list = &geometry.lighting; break;
		case VisualServer::INSTANCE_REFLECTION_PROBE: list = &geometry.reflection_probes; break;
		case VisualServer::INSTANCE_GI_PROBE: list = &geometry.gi_probes; break;
		case VisualServer::INSTANCE_LIGHTMAP_CAPTURE: list = &geometry.lightmap_captures; break;
		default: return nullptr;
	}
	// Created only once the list is known, so the null returned above leaves nothing to destroy.
	Pair *pair = self->pairs.create(p_a, p_b);
	list->add_last(&pair->first_item);
	// The pair is linked from both ends: the geometry finds its partner through first_item, and
	// the partner finds the geometry through second_item.
	p_b->base_data->geometries.add_last(&pair->second_item);
	self->_pair_changed(pair);
	return pair;
}

void VisualServerScene::_instance_unpair(void *p_self, uint32_t p_id_a, Instance *p_a, int p_subindex_a, uint32_t p_id_b, Instance *p_b,
		int p_subindex_b, void *p_pair_data) {
	// Null is what _instance_pair returned for two instances that don't concern each other.
	if (Pair *pair = static_cast<Pair *>(p_pair_data)) {
		VisualServerScene *self = static_cast<VisualServerScene *>(p_self);
		// Comes before the destruction, as it still reads both ends of the pair.
		self->_pair_changed(pair);
		self->pairs.destroy(pair);
	}
}

// Serves the making and the breaking of a pair alike, since either changes what reaches the
// geometry. A light with a GI probe marks nothing here.
void VisualServerScene::_pair_changed(const Pair *p_pair) {
	if (!p_pair->first->geometry) {
		return;
	}
	InstanceGeometryData &geometry = *p_pair->first->geometry;
	switch (p_pair->second->base_type) {
		case VisualServer::INSTANCE_LIGHT:
			geometry.lighting_dirty = true;
			// Geometry that casts nothing leaves the shadow as it is, and a mark set earlier is
			// kept.
			p_pair->second->get_light()->shadow_dirty |= geometry.can_cast_shadows;
			break;
		case VisualServer::INSTANCE_REFLECTION_PROBE: geometry.reflection_dirty = true; break;
		case VisualServer::INSTANCE_GI_PROBE: geometry.gi_probes_dirty = true; break;
		// Captures remain. This runs while an index is being updated, so the sampling is left to
		// the next round of update_dirty_instances.
		default: _instance_queue_update(p_pair->first, false); break;
	}
}
