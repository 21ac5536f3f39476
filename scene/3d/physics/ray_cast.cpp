#include "scene/3d/physics/ray_cast.h"

#include "scene/3d/drawing/mesh_instance.h"
#include "scene/3d/physics/collision_object.h"
#include "scene/meshes/array_mesh.h"
#include "scene/physics/collision_bits.h"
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
				if (hit != had_hit && debug_line_material.is_valid() && _is_debugged()) {
					debug_line_material->set_albedo(hit ? HIT_COLOR : MISS_COLOR);
				}
			}
			break;
	}
}

void RayCast::_except_parent() {
	const CollisionObject *parent = Object::cast_to<CollisionObject>(get_parent());
	if (!parent) {
		return;
	}
	if (exclude_parent) {
		exceptions.insert(parent->get_rid());
	} else {
		exceptions.erase(parent->get_rid());
	}
}

void RayCast::_update_raycast_state() {
	const Ref<World> w3d = get_world();
	FAIL_IF(w3d.is_null());
	PhysicsDirectSpaceState *dss = PhysicsServer::get_singleton()->space_get_direct_state(w3d->get_space());
	FAIL_IF(!dss);

	const Transform transform = get_global_transform();
	// A ray has to go somewhere.
	const Vector3 end = cast_to == Vector3() ? Vector3(0, 0.01f, 0) : cast_to;
	PhysicsDirectSpaceState::RayResult result;
	hit = dss->intersect_ray(
			transform.origin, transform.xform(end), result, exceptions, collision_mask, collide_with_bodies, collide_with_areas);
	hit_id = hit ? result.collider_id : 0;
	hit_shape = hit ? result.shape : 0;
	if (hit) {
		hit_point = result.position;
		hit_normal = result.normal;
	}
}

bool RayCast::_is_debugged() const { return is_inside_tree() && get_tree()->is_debugging_collisions_hint(); }

void RayCast::_create_debug_line() {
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
		const float points[] = { 0, 0, 0, float(cast_to.x), float(cast_to.y), float(cast_to.z) };
		PoolVector<uint8_t> bytes;
		bytes.resize(sizeof(points));
		memcpy(bytes.write().ptr(), points, sizeof(points));
		mesh->surface_update_region(0, 0, bytes);
	}
	// The surface still has the box of its first line.
	AABB box;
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
	enabled = p_enabled;
	if (is_inside_tree()) {
		set_physics_process_internal(p_enabled);
	}
	if (!p_enabled) {
		hit = false;
	}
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

void RayCast::set_exclude_parent_body(bool p_exclude) {
	if (exclude_parent != p_exclude) {
		exclude_parent = p_exclude;
		if (is_inside_tree()) {
			_except_parent();
		}
	}
}

void RayCast::set_collision_mask_bit(int p_bit, bool p_value) { set_collision_mask(with_bit(collision_mask, p_bit, p_value)); }
bool RayCast::get_collision_mask_bit(int p_bit) const { return has_bit(collision_mask, p_bit); }

void RayCast::_bind_methods() {
	ClassDB::bind_method({ "set_enabled", "enabled" }, &RayCast::set_enabled);
	ClassDB::bind_method({ "is_enabled" }, &RayCast::is_enabled);
	ClassDB::bind_method({ "set_cast_to", "local_point" }, &RayCast::set_cast_to);
	ClassDB::bind_method({ "get_cast_to" }, &RayCast::get_cast_to);
	ClassDB::bind_method({ "is_colliding" }, &RayCast::is_colliding);
	ClassDB::bind_method({ "force_raycast_update" }, &RayCast::force_raycast_update);
	ClassDB::bind_method({ "get_collider" }, &RayCast::get_collider);
	ClassDB::bind_method({ "get_collider_shape" }, &RayCast::get_collider_shape);
	ClassDB::bind_method({ "get_collision_point" }, &RayCast::get_collision_point);
	ClassDB::bind_method({ "get_collision_normal" }, &RayCast::get_collision_normal);
	ClassDB::bind_method({ "add_exception_rid", "rid" }, &RayCast::add_exception_rid);
	ClassDB::bind_method({ "add_exception", "node" }, &RayCast::add_exception);
	ClassDB::bind_method({ "remove_exception_rid", "rid" }, &RayCast::remove_exception_rid);
	ClassDB::bind_method({ "remove_exception", "node" }, &RayCast::remove_exception);
	ClassDB::bind_method({ "clear_exceptions" }, &RayCast::clear_exceptions);
	ClassDB::bind_method({ "set_collision_mask", "mask" }, &RayCast::set_collision_mask);
	ClassDB::bind_method({ "get_collision_mask" }, &RayCast::get_collision_mask);
	ClassDB::bind_method({ "set_collision_mask_bit", "bit", "value" }, &RayCast::set_collision_mask_bit);
	ClassDB::bind_method({ "get_collision_mask_bit", "bit" }, &RayCast::get_collision_mask_bit);
	ClassDB::bind_method({ "set_exclude_parent_body", "mask" }, &RayCast::set_exclude_parent_body);
	ClassDB::bind_method({ "get_exclude_parent_body" }, &RayCast::get_exclude_parent_body);
	ClassDB::bind_method({ "set_collide_with_areas", "enable" }, &RayCast::set_collide_with_areas);
	ClassDB::bind_method({ "is_collide_with_areas_enabled" }, &RayCast::is_collide_with_areas_enabled);
	ClassDB::bind_method({ "set_collide_with_bodies", "enable" }, &RayCast::set_collide_with_bodies);
	ClassDB::bind_method({ "is_collide_with_bodies_enabled" }, &RayCast::is_collide_with_bodies_enabled);

	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "enabled"), "set_enabled", "is_enabled");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "exclude_parent"), "set_exclude_parent_body", "get_exclude_parent_body");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR3, "cast_to"), "set_cast_to", "get_cast_to");
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "collision_mask", PROPERTY_HINT_LAYERS_3D_PHYSICS), "set_collision_mask", "get_collision_mask");
	BIND_GROUP("Collide With", "collide_with");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "collide_with_areas", PROPERTY_HINT_LAYERS_3D_PHYSICS), "set_collide_with_areas",
			"is_collide_with_areas_enabled");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "collide_with_bodies", PROPERTY_HINT_LAYERS_3D_PHYSICS), "set_collide_with_bodies",
			"is_collide_with_bodies_enabled");
}
