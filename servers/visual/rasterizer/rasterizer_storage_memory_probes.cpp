// Probes that light surfaces by what is around them.
#include "servers/visual/rasterizer/rasterizer_storage_memory.h"
#include "servers/visual/rasterizer/storage_accessors.h"

#include <cstring>

// The probe starts with the defaults of its type and is reached only through the RID returned
// here, which each accessor below looks up anew.
RID RasterizerStorageMemory::reflection_probe_create() { return reflection_probe_owner.make_rid(memnew(ReflectionProbe)); }

// Update mode, maximum distance, extents, origin offset, interior, shadows and cull mask notify
// the instances. They raise the flag for changed bounds even where the value isn't a size, as with
// the cull mask, and leave the one for materials down. Resolution, intensity, the ambient values
// and box projection are just stored, so code that needs them has to read them again. When adding
// a setter, decide which of the two groups it belongs to.
STORAGE_SETTER(reflection_probe_set_update_mode, VisualServer::ReflectionProbeUpdateMode, reflection_probe, update_mode,
		reflection_probe->instance_change_notify(true, false))
STORAGE_SETTER(reflection_probe_set_resolution, int, reflection_probe, resolution, )
STORAGE_SETTER(reflection_probe_set_intensity, float, reflection_probe, intensity, )
STORAGE_SETTER(reflection_probe_set_interior_ambient, const Color &, reflection_probe, interior_ambient, )
STORAGE_SETTER(reflection_probe_set_interior_ambient_energy, float, reflection_probe, interior_ambient_energy, )
STORAGE_SETTER(reflection_probe_set_interior_ambient_probe_contribution, float, reflection_probe, interior_ambient_probe_contribution, )
STORAGE_SETTER(
		reflection_probe_set_max_distance, float, reflection_probe, max_distance, reflection_probe->instance_change_notify(true, false))
STORAGE_SETTER(
		reflection_probe_set_extents, const Vector3 &, reflection_probe, extents, reflection_probe->instance_change_notify(true, false))
STORAGE_SETTER(reflection_probe_set_origin_offset, const Vector3 &, reflection_probe, origin_offset,
		reflection_probe->instance_change_notify(true, false))
STORAGE_SETTER(reflection_probe_set_as_interior, bool, reflection_probe, interior, reflection_probe->instance_change_notify(true, false))
STORAGE_SETTER(reflection_probe_set_enable_box_projection, bool, reflection_probe, box_projection, )
STORAGE_SETTER(
		reflection_probe_set_enable_shadows, bool, reflection_probe, enable_shadows, reflection_probe->instance_change_notify(true, false))
STORAGE_SETTER(reflection_probe_set_cull_mask, uint32_t, reflection_probe, cull_mask, reflection_probe->instance_change_notify(true, false))

STORAGE_GETTER(AABB, reflection_probe_get_aabb, const, reflection_probe, get_aabb(), AABB())
STORAGE_GETTER(VisualServer::ReflectionProbeUpdateMode, reflection_probe_get_update_mode, const, reflection_probe, update_mode,
		VisualServer::REFLECTION_PROBE_UPDATE_ALWAYS)
STORAGE_GETTER(uint32_t, reflection_probe_get_cull_mask, const, reflection_probe, cull_mask, 0)
STORAGE_GETTER(Vector3, reflection_probe_get_extents, const, reflection_probe, extents, Vector3())
STORAGE_GETTER(Vector3, reflection_probe_get_origin_offset, const, reflection_probe, origin_offset, Vector3())
STORAGE_GETTER(float, reflection_probe_get_origin_max_distance, const, reflection_probe, max_distance, 0)
STORAGE_GETTER(bool, reflection_probe_renders_shadows, const, reflection_probe, enable_shadows, false)

RID RasterizerStorageMemory::gi_probe_create() { return gi_probe_owner.make_rid(memnew(GIProbe)); }

// Bounds, cell size and dynamic data call change() once the value is in; the other setters only
// store theirs. A cell transform set after those three therefore doesn't call change() again, so
// set it first if it has to be in place by then. The getters hand out the stored values, or the
// default given last when the probe is unknown.
STORAGE_SETTER(gi_probe_set_bounds, const AABB &, gi_probe, bounds, gi_probe->change())
STORAGE_SETTER(gi_probe_set_cell_size, float, gi_probe, cell_size, gi_probe->change())
STORAGE_SETTER(gi_probe_set_to_cell_xform, const Transform &, gi_probe, to_cell_xform, )
STORAGE_SETTER(gi_probe_set_dynamic_data, const PoolVector<int> &, gi_probe, dynamic_data, gi_probe->change())
STORAGE_SETTER(gi_probe_set_dynamic_range, int, gi_probe, dynamic_range, )
STORAGE_SETTER(gi_probe_set_energy, float, gi_probe, energy, )
STORAGE_SETTER(gi_probe_set_bias, float, gi_probe, bias, )
STORAGE_SETTER(gi_probe_set_normal_bias, float, gi_probe, normal_bias, )
STORAGE_SETTER(gi_probe_set_propagation, float, gi_probe, propagation, )
STORAGE_SETTER(gi_probe_set_interior, bool, gi_probe, interior, )
STORAGE_SETTER(gi_probe_set_compress, bool, gi_probe, compress, )

STORAGE_GETTER(AABB, gi_probe_get_bounds, const, gi_probe, bounds, AABB())
STORAGE_GETTER(float, gi_probe_get_cell_size, const, gi_probe, cell_size, 0)
STORAGE_GETTER(Transform, gi_probe_get_to_cell_xform, const, gi_probe, to_cell_xform, Transform())
STORAGE_GETTER(PoolVector<int>, gi_probe_get_dynamic_data, const, gi_probe, dynamic_data, PoolVector<int>())
STORAGE_GETTER(int, gi_probe_get_dynamic_range, const, gi_probe, dynamic_range, 0)
STORAGE_GETTER(float, gi_probe_get_energy, const, gi_probe, energy, 0)
STORAGE_GETTER(float, gi_probe_get_bias, const, gi_probe, bias, 0)
STORAGE_GETTER(float, gi_probe_get_normal_bias, const, gi_probe, normal_bias, 0)
STORAGE_GETTER(float, gi_probe_get_propagation, const, gi_probe, propagation, 0)
STORAGE_GETTER(bool, gi_probe_is_interior, const, gi_probe, interior, false)
STORAGE_GETTER(bool, gi_probe_is_compressed, const, gi_probe, compress, false)
STORAGE_GETTER(uint32_t, gi_probe_get_version, , gi_probe, version, 0)

RID RasterizerStorageMemory::lightmap_capture_create() { return capture_owner.make_rid(memnew(LightmapCapture)); }

// Changes reach others in three ways here. New bounds notify the instances at once, while energy
// and interior put the capture into dirty_captures to be dealt with later. The cell transform and
// subdivision are stored silently, so setting them alone makes nobody look at the octree again.
STORAGE_SETTER(lightmap_capture_set_bounds, const AABB &, capture, bounds, capture->instance_change_notify(true, false))
STORAGE_SETTER(lightmap_capture_set_octree_cell_transform, const Transform &, capture, cell_transform, )
STORAGE_SETTER(lightmap_capture_set_octree_cell_subdiv, int, capture, cell_subdiv, )
STORAGE_SETTER(lightmap_capture_set_energy, float, capture, energy, _queue(dirty_captures, capture))
STORAGE_SETTER(lightmap_capture_set_interior, bool, capture, interior, _queue(dirty_captures, capture))

STORAGE_GETTER(AABB, lightmap_capture_get_bounds, const, capture, bounds, AABB())
STORAGE_GETTER(Transform, lightmap_capture_get_octree_cell_transform, const, capture, cell_transform, Transform())
STORAGE_GETTER(int, lightmap_capture_get_octree_cell_subdiv, const, capture, cell_subdiv, 0)
STORAGE_GETTER(float, lightmap_capture_get_energy, const, capture, energy, 0)
STORAGE_GETTER(bool, lightmap_capture_is_interior, const, capture, interior, false)

void RasterizerStorageMemory::lightmap_capture_set_octree(const RID &p_capture, const PoolVector<uint8_t> &p_octree) {
	LightmapCapture *capture = capture_owner.getornull(p_capture);
	FAIL_IF(!capture);
	// The bytes must make up whole cells. If a cell took 16 bytes, 48 would give three and 40
	// would be refused. Empty input is refused too, so an octree can be replaced but not emptied
	// this way.
	FAIL_IF(p_octree.size() == 0 || (p_octree.size() % sizeof(LightmapCaptureOctree)) != 0);
	// The vector is sized in cells, not bytes. If there is no memory for it, nothing is copied and
	// no instance is notified.
	FAIL_IF(capture->octree.resize(p_octree.size() / sizeof(LightmapCaptureOctree)) != OK);
	// The cells are taken over as raw memory, so the input must have the exact layout of
	// LightmapCaptureOctree, padding and byte order included. Changing that struct changes what
	// stored data means, and it has to stay a type that can be copied byte by byte.
	memcpy(capture->octree.write().ptr(), p_octree.read().ptr(), p_octree.size());
	// The notification comes last, so that whoever reacts to it finds the new cells in place.
	capture->instance_change_notify(true, false);
}

// Gives back the same bytes that lightmap_capture_set_octree took, as a separate array that
// callers can change without touching the capture.
PoolVector<uint8_t> RasterizerStorageMemory::lightmap_capture_get_octree(const RID &p_capture) const {
	const LightmapCapture *capture = capture_owner.getornull(p_capture);
	FAIL_IF_V(!capture, PoolVector<uint8_t>());
	PoolVector<uint8_t> bytes;
	// A capture that never got an octree gives an empty array, and the copy is skipped as there is
	// nothing to point to. Such a result can't be passed back to the setter, which refuses empty
	// input.
	if (capture->octree.size() > 0) {
		FAIL_IF_V(bytes.resize(capture->octree.size() * sizeof(LightmapCaptureOctree)) != OK, PoolVector<uint8_t>());
		memcpy(bytes.write().ptr(), capture->octree.read().ptr(), bytes.size());
	}
	return bytes;
}

const PoolVector<RasterizerStorage::LightmapCaptureOctree> *RasterizerStorageMemory::lightmap_capture_get_octree_ptr(
		const RID &p_capture) const {
	const LightmapCapture *capture = capture_owner.getornull(p_capture);
	FAIL_IF_V(!capture, nullptr);
	// This is the capture's own vector and not a copy, so the pointer holds only as long as the
	// capture does, and its cells change with the next lightmap_capture_set_octree. It is null
	// only for an unknown capture; one without an octree gives a pointer to an empty vector, so
	// callers have to check the size as well.
	return &capture->octree;
}
