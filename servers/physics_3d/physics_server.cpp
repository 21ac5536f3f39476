/*
 * Puts the script-facing side of the 3D physics on top of the virtual calls that an engine
 * implements. A query from a script takes its settings from a `PhysicsShapeQueryParameters`, runs
 * the engine's typed query and packs what it wrote into a dictionary or an array, which is empty
 * when nothing was found. The manager keeps the engines' creators by name; an engine must be
 * registered before it can be made the default, and the default before `new_default_server` can
 * make it.
 */
#include "servers/physics_3d/physics_server.h"

#include "core/object/class_db.h"
#include "servers/physics_common/query_results.h"

// PhysicsDirectBodyState

PhysicsDirectBodyState::PhysicsDirectBodyState() {
	// Scripts hold the object, but only the server may delete it.
	set_engine_owned();
}

Object *PhysicsDirectBodyState::get_contact_collider_object(int p_contact_idx) const {
	return ObjectDB::get_instance(get_contact_collider_id(p_contact_idx));
}

void PhysicsDirectBodyState::integrate_forces() { integrate_body_forces(this); }

// PhysicsShapeQueryParameters

void PhysicsShapeQueryParameters::set_shape(const Ref<Resource> &p_shape) {
	FAIL_IF(p_shape.is_null());
	shape = p_shape->get_rid();
	// The reference keeps the resource, and with it the shape behind the `RID`, for as long as the
	// query may use it.
	shape_resource = p_shape;
}

void PhysicsShapeQueryParameters::set_shape_rid(const RID &p_shape) {
	shape = p_shape;
	// Lets go of the resource of an earlier `set_shape`; from here on the caller has to keep the
	// shape alive.
	shape_resource = Ref<Resource>();
}

// A set holds a `RID` once, so duplicates in the list don't come back from `get_exclude`.
void PhysicsShapeQueryParameters::set_exclude(const Vector<RID> &p_exclude) { exclude = to_set(p_exclude); }

Vector<RID> PhysicsShapeQueryParameters::get_exclude() const { return to_list(exclude); }

// PhysicsDirectSpaceState

PhysicsDirectSpaceState::PhysicsDirectSpaceState() { set_engine_owned(); }

Dictionary PhysicsDirectSpaceState::_intersect_ray(const Vector3 &p_from, const Vector3 &p_to, const Vector<RID> &p_exclude,
		uint32_t p_collision_mask, bool p_collide_with_bodies, bool p_collide_with_areas) {
	RayResult result;
	if (!intersect_ray(p_from, p_to, result, to_set(p_exclude), p_collision_mask, p_collide_with_bodies, p_collide_with_areas)) {
		return Dictionary();
	}
	return describe_ray_hit(result);
}

Array PhysicsDirectSpaceState::_intersect_shape(const Ref<PhysicsShapeQueryParameters> &p_shape_query, int p_max_results) {
	FAIL_IF_V(!p_shape_query.is_valid(), Array());
	Vector<ShapeResult> results;
	// The 1 is the number of elements that one result takes in the buffer; `_collide_shape` passes
	// 2. Just the first `count` results are described.
	const int count = query_into_buffer(results, p_max_results, 1, [&](ShapeResult *r_results, int p_result_max) {
		return intersect_shape(p_shape_query->shape, p_shape_query->transform, p_shape_query->margin, r_results, p_result_max,
				p_shape_query->exclude, p_shape_query->collision_mask, p_shape_query->collide_with_bodies,
				p_shape_query->collide_with_areas);
	});
	return describe_shapes(results, count);
}

Array PhysicsDirectSpaceState::_cast_motion(const Ref<PhysicsShapeQueryParameters> &p_shape_query, const Vector3 &p_motion) {
	FAIL_IF_V(!p_shape_query.is_valid(), Array());
	real_t closest_safe = 1;
	real_t closest_unsafe = 1;
	Array fractions;
	if (cast_motion(p_shape_query->shape, p_shape_query->transform, p_motion, p_shape_query->margin, closest_safe, closest_unsafe,
				p_shape_query->exclude, p_shape_query->collision_mask, p_shape_query->collide_with_bodies,
				p_shape_query->collide_with_areas)) {
		// The safe fraction comes first. For a motion of 10, fractions of 0.4 and 0.45 mean that 4
		// is free and that the shape touches at 4.5.
		fractions.push_back(closest_safe);
		fractions.push_back(closest_unsafe);
	}
	return fractions;
}

Array PhysicsDirectSpaceState::_collide_shape(const Ref<PhysicsShapeQueryParameters> &p_shape_query, int p_max_results) {
	FAIL_IF_V(!p_shape_query.is_valid(), Array());
	Vector<Vector3> points;
	const int pair_count = query_into_buffer(points, p_max_results, 2, [&](Vector3 *r_results, int p_result_max) {
		int count = 0;
		const bool found = collide_shape(p_shape_query->shape, p_shape_query->transform, p_shape_query->margin, r_results, p_result_max,
				count, p_shape_query->exclude, p_shape_query->collision_mask, p_shape_query->collide_with_bodies,
				p_shape_query->collide_with_areas);
		// The engine reports success and number apart; without success the number doesn't count.
		return found ? count : 0;
	});
	// Three pairs make six points, in which the two of a pair stand side by side.
	return describe_points(points, pair_count * 2);
}

Dictionary PhysicsDirectSpaceState::_get_rest_info(const Ref<PhysicsShapeQueryParameters> &p_shape_query) {
	FAIL_IF_V(!p_shape_query.is_valid(), Dictionary());
	ShapeRestInfo info;
	if (!rest_info(p_shape_query->shape, p_shape_query->transform, p_shape_query->margin, &info, p_shape_query->exclude,
				p_shape_query->collision_mask, p_shape_query->collide_with_bodies, p_shape_query->collide_with_areas)) {
		return Dictionary();
	}
	return describe_rest(info);
}

// PhysicsShapeQueryResult

RID PhysicsShapeQueryResult::get_result_rid(int p_idx) const {
	FAIL_INDEX_V(p_idx, result.size(), RID());
	return result[p_idx].rid;
}

ObjectID PhysicsShapeQueryResult::get_result_object_id(int p_idx) const {
	FAIL_INDEX_V(p_idx, result.size(), 0);
	return result[p_idx].collider_id;
}

Object *PhysicsShapeQueryResult::get_result_object(int p_idx) const {
	FAIL_INDEX_V(p_idx, result.size(), nullptr);
	return result[p_idx].collider;
}

int PhysicsShapeQueryResult::get_result_object_shape(int p_idx) const {
	// 0 is the index of a real shape, so a bad index gives -1.
	FAIL_INDEX_V(p_idx, result.size(), -1);
	return result[p_idx].shape;
}

// PhysicsServer

PhysicsServer *PhysicsServer::singleton = nullptr;

PhysicsServer::PhysicsServer() {
	set_engine_owned();
	// A second server doesn't take the place of the first, which stays the singleton.
	FAIL_IF(singleton != 0);
	singleton = this;
}

PhysicsServer::~PhysicsServer() { singleton = nullptr; }

// PhysicsServerManager

void PhysicsServerManager::register_server(const String &p_name, PhysicsServerCreator p_creat_callback) {
	FAIL_IF(!p_creat_callback);
	// Names are the keys by which engines are chosen, so a second engine of the same name is
	// refused and the first one stays.
	FAIL_IF(find_server_id(p_name) != -1);
	// An id is a place in this list. Adding at the end keeps earlier ids valid, also that of the
	// default.
	registered_servers.push_back({ p_name, p_creat_callback });
	update_engine_setting_hint();
}

void PhysicsServerManager::set_default_server(const String &p_name, int p_priority) {
	const int id = find_server_id(p_name);
	// -1 is no place in the list, so an unknown name leaves the default as it was.
	FAIL_IF(id == -1);
	_prefer(id, p_priority);
}

String PhysicsServerManager::get_server_name(int p_id) {
	FAIL_INDEX_V(p_id, get_servers_count(), "");
	return registered_servers[p_id].name;
}

PhysicsServer *PhysicsServerManager::new_default_server() {
	FAIL_IF_V(default_server_id == -1, 0);
	// Each call makes another server, and the constructor of `PhysicsServer` enters it as the
	// singleton if there is none yet.
	return registered_servers[default_server_id].creator();
}
