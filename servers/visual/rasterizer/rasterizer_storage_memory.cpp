/*
 * Links instances to the records they are made of, hands queued changes on, frees records and
 * answers questions about counts. An instance enters a record's list through
 * instance_add_dependency. Changes to multimeshes, skeletons and captures wait in the dirty lists
 * until update_dirty_resources uploads them and tells the instances. Freeing goes the other way:
 * _forget clears the handles that others still hold, then _free has the instances let go and
 * deletes the record. The counters in info are filled elsewhere and only read or subtracted here.
 */
#include "servers/visual/rasterizer/rasterizer_storage_memory.h"

#include "servers/visual/delete_records.h"

// The next item is read after the call, so an instance must stay in the list while base_changed
// runs.
void RasterizerStorageMemory::Instantiable::instance_change_notify(bool p_aabb, bool p_materials) {
	for (SelfList<InstanceBase> *item = instance_list.first(); item; item = item->next()) {
		item->self()->base_changed(p_aabb, p_materials);
	}
}

// An instance leaves the list when it hears of it.
void RasterizerStorageMemory::Instantiable::instance_remove_deps() {
	SelfList<InstanceBase> *item = instance_list.first();
	while (item) {
		// Read before the call, because an item that has left the list no longer leads to the next
		// one.
		SelfList<InstanceBase> *next = item->next();
		item->self()->base_removed();
		item = next;
	}
}

VisualServer::InstanceType RasterizerStorageMemory::resource_get_base_type(const RID &p_rid) const {
	const std::pair<const RID_OwnerBase *, VisualServer::InstanceType> OWNERS[] = {
		{ &mesh_owner, VisualServer::INSTANCE_MESH },
		{ &multimesh_owner, VisualServer::INSTANCE_MULTIMESH },
		{ &immediate_owner, VisualServer::INSTANCE_IMMEDIATE },
		{ &particles_owner, VisualServer::INSTANCE_PARTICLES },
		{ &light_owner, VisualServer::INSTANCE_LIGHT },
		{ &reflection_probe_owner, VisualServer::INSTANCE_REFLECTION_PROBE },
		{ &gi_probe_owner, VisualServer::INSTANCE_GI_PROBE },
		{ &capture_owner, VisualServer::INSTANCE_LIGHTMAP_CAPTURE },
	};
	for (const auto &[owner, type] : OWNERS) {
		if (owner->owns(p_rid)) {
			return type;
		}
	}
	// Textures, materials, skeletons and the like end here too: they are the storage's, but no
	// instance is made of them.
	return VisualServer::INSTANCE_NONE;
}

// The type picks the owner, so a handle of another kind gives null even if it is valid. A type
// that has no owner here is reported.
RasterizerStorageMemory::Instantiable *RasterizerStorageMemory::_find_instantiable(
		VisualServer::InstanceType p_type, const RID &p_rid) const {
	switch (p_type) {
		case VisualServer::INSTANCE_MESH: return mesh_owner.getornull(p_rid);
		case VisualServer::INSTANCE_MULTIMESH: return multimesh_owner.getornull(p_rid);
		case VisualServer::INSTANCE_IMMEDIATE: return immediate_owner.getornull(p_rid);
		case VisualServer::INSTANCE_PARTICLES: return particles_owner.getornull(p_rid);
		case VisualServer::INSTANCE_LIGHT: return light_owner.getornull(p_rid);
		case VisualServer::INSTANCE_REFLECTION_PROBE: return reflection_probe_owner.getornull(p_rid);
		case VisualServer::INSTANCE_GI_PROBE: return gi_probe_owner.getornull(p_rid);
		case VisualServer::INSTANCE_LIGHTMAP_CAPTURE: return capture_owner.getornull(p_rid);
		default: FAIL_NOW_V(nullptr);
	}
}

// The instance's base_type must be set before this call and stay the same until
// instance_remove_dependency, which looks the record up by it again.
void RasterizerStorageMemory::instance_add_dependency(const RID &p_base, InstanceBase *p_instance) {
	Instantiable *inst = _find_instantiable(p_instance->base_type, p_base);
	FAIL_IF(!inst);
	inst->instance_list.add(&p_instance->dependency_item);
}

void RasterizerStorageMemory::instance_remove_dependency(const RID &p_base, InstanceBase *p_instance) {
	Instantiable *inst = _find_instantiable(p_instance->base_type, p_base);
	FAIL_IF(!inst);
	inst->instance_list.remove(&p_instance->dependency_item);
}

void RasterizerStorageMemory::update_dirty_resources() {
	++update_count;
	while (SelfList<MultiMesh> *item = dirty_multimeshes.first()) {
		// Taken out before the work: _queue skips records that are still in a list, so a change
		// made during the notification would otherwise be lost. Queued again, the record gets
		// another turn in this loop.
		dirty_multimeshes.remove(item);
		// A multimesh can be queued without new instance data. Then the upload is left out, and
		// the instances still hear that the bounds may differ.
		if (std::exchange(item->self()->dirty_data, false)) {
			item->self()->has_mirrored_copies = _has_mirrored_copies(*item->self());
			_upload_multimesh(item->self());
		}
		item->self()->instance_change_notify(true, false);
	}
	while (SelfList<Skeleton> *item = dirty_skeletons.first()) {
		dirty_skeletons.remove(item);
		_upload_skeleton(item->self());
		// Skeletons aren't Instantiable and keep a set of their own. base_changed must not take
		// the instance out of it during this walk.
		for (InstanceBase *instance : item->self()->instances) {
			instance->base_changed(true, false);
		}
	}
	while (SelfList<LightmapCapture> *item = dirty_captures.first()) {
		dirty_captures.remove(item);
		item->self()->instance_change_notify(false, true);
	}
}

template <typename T>
static bool _free(RID_Owner<T> &p_owner, const RID &p_rid) {
	if (!p_owner.owns(p_rid)) {
		return false;
	}
	T *record = p_owner.getornull(p_rid);
	if constexpr (std::is_base_of_v<RasterizerStorageMemory::Instantiable, T>) {
		// The handle still names the record here, so an instance can still find it to leave its
		// list.
		record->instance_remove_deps();
	}
	p_owner.free(p_rid);
	memdelete(record);
	return true;
}

// What others still know of something that goes.
void RasterizerStorageMemory::_forget(const RID &p_rid) {
	if (mesh_owner.owns(p_rid)) {
		_release_materials(p_rid, mesh_owner.getornull(p_rid));
		// A copy, so that the walk holds even if multimesh_set_mesh changes the mesh's own set.
		const Set<RID> multimeshes = mesh_owner.getornull(p_rid)->multimeshes;
		for (const RID &multimesh : multimeshes) {
			multimesh_set_mesh(multimesh, RID());
		}
	} else if (multimesh_owner.owns(p_rid)) {
		multimesh_set_mesh(p_rid, RID());
	} else if (skeleton_owner.owns(p_rid)) {
		for (InstanceBase *instance : skeleton_owner.getornull(p_rid)->instances) {
			instance->skeleton = RID();
		}
	} else if (immediate_owner.owns(p_rid)) {
		_replace_material(p_rid, immediate_owner.getornull(p_rid)->material, RID());
	} else if (material_owner.owns(p_rid)) {
		const Material *material = material_owner.getornull(p_rid);
		// The places are emptied directly instead of through _replace_material: the owner maps
		// walked here go with the material anyway.
		for (const auto &owner : material->geometry_owners) {
			if (Immediate *immediate = immediate_owner.owns(owner.key) ? immediate_owner.getornull(owner.key) : nullptr) {
				immediate->material = RID();
				continue;
			}
			Mesh *mesh = mesh_owner.getornull(owner.key);
			// An owner has one entry however many surfaces use the material. With surfaces 0 and 2
			// using it, the entry counts 2, and this loop has to find both.
			for (int i = 0; i < mesh->surfaces.size(); ++i) {
				if (mesh->surfaces[i]->material == p_rid) {
					mesh->surfaces[i]->material = RID();
				}
			}
		}
		for (const auto &owner : material->instance_owners) {
			InstanceBase *instance = owner.key;
			if (instance->material_override == p_rid) {
				instance->material_override = RID();
			}
			for (int i = 0; i < instance->materials.size(); ++i) {
				if (instance->materials[i] == p_rid) {
					instance->materials.set(i, RID());
				}
			}
		}
	}
}

bool RasterizerStorageMemory::free(const RID &p_rid) {
	if (texture_owner.owns(p_rid)) {
		const Texture *texture = texture_owner.getornull(p_rid);
		// A render target's texture goes only with its target. The answer is true although nothing
		// is freed, since false would mean that the handle isn't the storage's.
		FAIL_IF_V(texture->render_target, true);
	}
	// Has to come first, as it reads the record and its owner lists.
	_forget(p_rid);
	if (render_target_owner.owns(p_rid)) {
		// Read before the target's record is deleted. The texture then goes straight to _free,
		// past the refusal above.
		const RID texture = render_target_owner.getornull(p_rid)->texture;
		_free(render_target_owner, p_rid);
		return _free(texture_owner, texture);
	}
	// Each _free answers false for a handle that its owner doesn't have, so the chain stops at the
	// right owner, or ends with false for an unknown handle.
	return _free(texture_owner, p_rid) || _free(sky_owner, p_rid) || _free(shader_owner, p_rid) || _free(material_owner, p_rid) ||
			_free(mesh_owner, p_rid) || _free(multimesh_owner, p_rid) || _free(immediate_owner, p_rid) || _free(skeleton_owner, p_rid) ||
			_free(light_owner, p_rid) || _free(reflection_probe_owner, p_rid) || _free(gi_probe_owner, p_rid) ||
			_free(capture_owner, p_rid) || _free(particles_owner, p_rid) || _free(handle_owner, p_rid);
}

static uint64_t _get_count(const RasterizerStorageMemory::Info::Render &p_render, VisualServer::RenderInfo p_info) {
	switch (p_info) {
		case VisualServer::INFO_OBJECTS_IN_FRAME: return p_render.object_count;
		case VisualServer::INFO_VERTICES_IN_FRAME: return p_render.vertices_count;
		case VisualServer::INFO_MATERIAL_CHANGES_IN_FRAME: return p_render.material_switch_count;
		case VisualServer::INFO_SHADER_CHANGES_IN_FRAME: return p_render.shader_rebind_count;
		case VisualServer::INFO_SURFACE_CHANGES_IN_FRAME: return p_render.surface_switch_count;
		case VisualServer::INFO_DRAW_CALLS_IN_FRAME: return p_render.draw_call_count;
		case VisualServer::INFO_2D_ITEMS_IN_FRAME: return p_render.item_2d_count;
		case VisualServer::INFO_2D_DRAW_CALLS_IN_FRAME: return p_render.draw_call_2d_count;
		default: return 0;
	}
}

// Memory is what is in use now, while the counts are those of the last whole frame.
uint64_t RasterizerStorageMemory::get_render_info(VisualServer::RenderInfo p_info) {
	switch (p_info) {
		case VisualServer::INFO_VIDEO_MEM_USED: return info.texture_mem + info.vertex_mem;
		case VisualServer::INFO_TEXTURE_MEM_USED: return info.texture_mem;
		case VisualServer::INFO_VERTEX_MEM_USED: return info.vertex_mem;
		default: return _get_count(info.render_final, p_info);
	}
}

// Turns the counts from the beginning into differences, in place: 120 draw calls then and 150 now
// leave 30. Each end needs a begin of its own, as a second end would give 150 - 30 = 120. The
// running counts must not be reset in between, or the unsigned differences wrap around.
void RasterizerStorageMemory::render_info_end_capture() {
	Info::Render &snap = info.snap;
	const Info::Render &render = info.render;
	snap.object_count = render.object_count - snap.object_count;
	snap.draw_call_count = render.draw_call_count - snap.draw_call_count;
	snap.material_switch_count = render.material_switch_count - snap.material_switch_count;
	snap.surface_switch_count = render.surface_switch_count - snap.surface_switch_count;
	snap.shader_rebind_count = render.shader_rebind_count - snap.shader_rebind_count;
	snap.vertices_count = render.vertices_count - snap.vertices_count;
	snap.item_2d_count = render.item_2d_count - snap.item_2d_count;
	snap.draw_call_2d_count = render.draw_call_2d_count - snap.draw_call_2d_count;
}

int RasterizerStorageMemory::get_captured_render_info(VisualServer::RenderInfo p_info) {
	// Relies on the order of the enum: what comes after the 2D draw calls isn't captured and is
	// answered by get_render_info.
	if (p_info <= VisualServer::INFO_2D_DRAW_CALLS_IN_FRAME) {
		// The triangles are those of the whole frame.
		return int(p_info == VisualServer::INFO_TRIANGLES_IN_FRAME ? info.render.triangles_count : _get_count(info.snap, p_info));
	}
	return int(get_render_info(p_info));
}

String RasterizerStorageMemory::get_video_adapter_name() const { return String(); }

String RasterizerStorageMemory::get_video_adapter_vendor() const { return String(); }

bool RasterizerStorageMemory::has_os_feature(const String &p_feature) const { return false; }

// The records go while the members still live, because a texture's CountedBytes subtracts itself
// from a total by pointer when it is destroyed. A new owner needs a line here and a place in free.
RasterizerStorageMemory::~RasterizerStorageMemory() {
	delete_records(texture_owner);
	delete_records(sky_owner);
	delete_records(shader_owner);
	delete_records(material_owner);
	delete_records(mesh_owner);
	delete_records(multimesh_owner);
	delete_records(immediate_owner);
	delete_records(skeleton_owner);
	delete_records(light_owner);
	delete_records(reflection_probe_owner);
	delete_records(gi_probe_owner);
	delete_records(capture_owner);
	delete_records(particles_owner);
	delete_records(render_target_owner);
	delete_records(handle_owner);
}
