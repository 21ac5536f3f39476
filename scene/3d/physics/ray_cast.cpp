/*
 * Casts one ray in each physics frame while enabled and, when collisions are being debugged, draws
 * it through a child mesh that is found by ID. Entering the tree starts the casting and the line,
 * and leaving it stops both. The setters redraw the line, while the physics step only changes its
 * colour.
 */
#include "scene/3d/physics/ray_cast.h"

#include "scene/3d/drawing/mesh_instance.h"
#include "scene/meshes/array_mesh.h"
#include "scene/tree/scene_tree.h"
#include "scene/worlds/world.h"

static const Color HIT_COLOR(1, 0, 0);
static const Color MISS_COLOR(1, 0.8f, 0.6f);

void RayCast::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE:
			set_physics_process_internal(enabled);
			if (_is_debugged()) {
				_update_debug_line();
			}
			_except_parent();
			break;
		case NOTIFICATION_EXIT_TREE:
			if (enabled) {
				set_physics_process_internal(false);
			}
			_clear_debug_line();
			break;
		case NOTIFICATION_INTERNAL_PHYSICS_PROCESS:
			if (enabled) {
				const bool had_hit = hit;
				_update_raycast_state();
				// The colour is sent only when the result changes. The material can still be
				// missing if debugging was switched on after the node entered the tree.
				if (hit != had_hit && debug_line_material.is_valid() && _is_debugged()) {
					debug_line_material->set_albedo(hit ? HIT_COLOR : MISS_COLOR);
				}
			}
			break;
	}
}

// Without a world or a space state this returns before casting, so it leaves the last result as it
// was.
void RayCast::_update_raycast_state() {
	const Ref<World> w3d = get_world();
	FAIL_IF(w3d.is_null());
	PhysicsDirectSpaceState *dss = PhysicsServer::get_singleton()->space_get_direct_state(w3d->get_space());
	FAIL_IF(!dss);

	const Transform transform = get_global_transform();
	_cast(dss, transform, transform.origin);
}

bool RayCast::_is_debugged() const { return is_inside_tree() && get_tree()->is_debugging_collisions_hint(); }

void RayCast::_create_debug_line() {
	// The material outlives the line: a line built again after `_clear_debug_line` keeps the last
	// colour.
	if (debug_line_material.is_null()) {
		debug_line_material = Ref<SpatialMaterial>(memnew(SpatialMaterial));
		debug_line_material->set_flag(SpatialMaterial::FLAG_UNSHADED, true);
		debug_line_material->set_line_width(3);
		debug_line_material->set_albedo(MISS_COLOR);
	}
	MeshInstance *instance = memnew(MeshInstance);
	instance->set_mesh(Ref<Mesh>(memnew(ArrayMesh)));
	debug_mesh_instance = instance->get_instance_id();
	add_child(instance);
}

void RayCast::_update_debug_line() {
	if (!enabled) {
		return;
	}
	if (!ObjectDB::get_instance(debug_mesh_instance)) {
		_create_debug_line();
	}
	// Looked up again because the child or its mesh may have been replaced or freed by others;
	// then there is nothing to draw on.
	const MeshInstance *instance = Object::cast_to<MeshInstance>(ObjectDB::get_instance(debug_mesh_instance));
	ArrayMesh *mesh = instance ? Object::cast_to<ArrayMesh>(instance->get_mesh().ptr()) : nullptr;
	if (!mesh) {
		return;
	}
	if (mesh->get_surface_count() == 0) {
		PoolVector<Vector3> points;
		points.push_back(Vector3());
		points.push_back(cast_to);
		Array arrays;
		arrays.resize(Mesh::ARRAY_MAX);
		arrays[Mesh::ARRAY_VERTEX] = points;
		mesh->add_surface_from_arrays(Mesh::PRIMITIVE_LINES, arrays, Array(), Mesh::ARRAY_FLAG_USE_DYNAMIC_BUFFERS);
		mesh->surface_set_material(0, debug_line_material);
	} else {
		// Two vertices of three floats, 24 bytes in all, overwrite the buffer from its start. The
		// casts keep that layout whatever type the vector's parts have.
		const float points[] = { 0, 0, 0, float(cast_to.x), float(cast_to.y), float(cast_to.z) };
		PoolVector<uint8_t> bytes;
		bytes.resize(sizeof(points));
		memcpy(bytes.write().ptr(), points, sizeof(points));
		mesh->surface_update_region(0, 0, bytes);
	}
	// The surface still has the box of its first line.
	AABB box;
	// The box starts as a point at the origin: a target of (0, -1, 0) gives position (0, -1, 0)
	// and size (0, 1, 0).
	box.expand_to(cast_to);
	mesh->set_custom_aabb(box);
}

void RayCast::_clear_debug_line() {
	if (MeshInstance *instance = Object::cast_to<MeshInstance>(ObjectDB::get_instance(debug_mesh_instance))) {
		if (instance->is_inside_tree()) {
			instance->queue_free();
		} else {
			memdelete(instance);
		}
	}
	debug_mesh_instance = 0;
}

void RayCast::set_enabled(bool p_enabled) {
	// Goes first, since `_update_debug_line` draws nothing while `enabled` is false.
	_switch(p_enabled);
	if (_is_debugged()) {
		if (enabled) {
			_update_debug_line();
		} else {
			_clear_debug_line();
		}
	}
}

void RayCast::set_cast_to(const Vector3 &p_point) {
	cast_to = p_point;
	if (_is_debugged()) {
		_update_debug_line();
	}
}

void RayCast::add_exception(const Object *p_object) {
	FAIL_NULL(p_object);
	// Other kinds of objects are passed over silently; only null is an error.
	if (const CollisionObject *object = Object::cast_to<CollisionObject>(p_object)) {
		add_exception_rid(object->get_rid());
	}
}

void RayCast::remove_exception(const Object *p_object) {
	FAIL_NULL(p_object);
	if (const CollisionObject *object = Object::cast_to<CollisionObject>(p_object)) {
		remove_exception_rid(object->get_rid());
	}
}

void RayCast::_bind_methods() { _bind_ray_cast(Variant::VECTOR3, PROPERTY_HINT_LAYERS_3D_PHYSICS); }
