/*
 * Holds what the 2D engines have in common: the calls for scripts and the choice of an engine. The
 * script versions of the queries turn lists into sets, unpack the query parameters, have the
 * engine's virtual method fill a buffer or a result, and describe that as arrays and dictionaries.
 * The manager keeps a name and a creator function for each engine; an engine must be registered
 * before it can become the default. Making a server also enters it as the singleton.
 */
#include "servers/physics_2d/physics_2d_server.h"

#include "core/object/class_db.h"
#include "servers/physics_common/query_results.h"

// Physics2DDirectBodyState

Physics2DDirectBodyState::Physics2DDirectBodyState() {
	// Scripts hold the object, but only the server may delete it.
	set_engine_owned();
}

// The engine supplies just the ID, and the object is looked up now, so a collider deleted since
// the contact gives null and not a stale pointer.
Object *Physics2DDirectBodyState::get_contact_collider_object(int p_contact_idx) const {
	return ObjectDB::get_instance(get_contact_collider_id(p_contact_idx));
}

void Physics2DDirectBodyState::integrate_forces() { integrate_body_forces(this); }

// Physics2DShapeQueryParameters

void Physics2DShapeQueryParameters::set_shape(const Ref<Resource> &p_shape) {
	// A null resource is refused, and the shape that was set before stays.
	FAIL_IF(p_shape.is_null());
	shape = p_shape->get_rid();
	shape_resource = p_shape;
}

void Physics2DShapeQueryParameters::set_shape_rid(const RID &p_shape) {
	shape = p_shape;
	// Lets go of a resource given earlier, which no longer belongs to the shape. From here on
	// nothing in the query keeps the shape alive; whoever gave the RID has to.
	shape_resource = Ref<Resource>();
}

// A set drops duplicates: a list of three that names one RID twice comes back from get_exclude as
// two.
void Physics2DShapeQueryParameters::set_exclude(const Vector<RID> &p_exclude) { exclude = to_set(p_exclude); }

Vector<RID> Physics2DShapeQueryParameters::get_exclude() const { return to_list(exclude); }

// Physics2DDirectSpaceState

Physics2DDirectSpaceState::Physics2DDirectSpaceState() { set_engine_owned(); }

Array Physics2DDirectSpaceState::_intersect_point_filtered(const Vector2 &p_point, int p_max_results, const Vector<RID> &p_exclude,
		uint32_t p_collision_layer, bool p_collide_with_bodies, bool p_collide_with_areas, bool p_on_canvas,
		ObjectID p_canvas_instance_id) {
	const Set<RID> exclude = to_set(p_exclude);
	Vector<ShapeResult> results;
	// The 1 is the number of buffer entries that one result takes; _collide_shape needs 2. The
	// count that the query returns says how much of the buffer to describe.
	const int count = query_into_buffer(results, p_max_results, 1, [&](ShapeResult *r_results, int p_result_max) {
		// Neither call passes p_pick_point, so things that can't be picked are found too.
		return p_on_canvas ? intersect_point_on_canvas(p_point, p_canvas_instance_id, r_results, p_result_max, exclude, p_collision_layer,
									 p_collide_with_bodies, p_collide_with_areas)
						   : intersect_point(p_point, r_results, p_result_max, exclude, p_collision_layer, p_collide_with_bodies,
									 p_collide_with_areas);
	});
	return describe_shapes(results, count);
}

Array Physics2DDirectSpaceState::_intersect_point(const Vector2 &p_point, int p_max_results, const Vector<RID> &p_exclude,
		uint32_t p_collision_layer, bool p_collide_with_bodies, bool p_collide_with_areas) {
	return _intersect_point_filtered(
			p_point, p_max_results, p_exclude, p_collision_layer, p_collide_with_bodies, p_collide_with_areas, false, 0);
}

Array Physics2DDirectSpaceState::_intersect_point_on_canvas(const Vector2 &p_point, ObjectID p_canvas_instance_id, int p_max_results,
		const Vector<RID> &p_exclude, uint32_t p_collision_layer, bool p_collide_with_bodies, bool p_collide_with_areas) {
	return _intersect_point_filtered(
			p_point, p_max_results, p_exclude, p_collision_layer, p_collide_with_bodies, p_collide_with_areas, true, p_canvas_instance_id);
}

Dictionary Physics2DDirectSpaceState::_intersect_ray(const Vector2 &p_from, const Vector2 &p_to, const Vector<RID> &p_exclude,
		uint32_t p_collision_layer, bool p_collide_with_bodies, bool p_collide_with_areas) {
	RayResult result;
	if (!intersect_ray(p_from, p_to, result, to_set(p_exclude), p_collision_layer, p_collide_with_bodies, p_collide_with_areas)) {
		// A miss is no error, so nothing is reported; a script tells it by the empty Dictionary.
		return Dictionary();
	}
	return describe_ray_hit(result);
}

Array Physics2DDirectSpaceState::_intersect_shape(const Ref<Physics2DShapeQueryParameters> &p_shape_query, int p_max_results) {
	FAIL_IF_V(!p_shape_query.is_valid(), Array());
	Vector<ShapeResult> results;
	const int count = query_into_buffer(results, p_max_results, 1, [&](ShapeResult *r_results, int p_result_max) {
		return intersect_shape(p_shape_query->shape, p_shape_query->transform, p_shape_query->motion, p_shape_query->margin, r_results,
				p_result_max, p_shape_query->exclude, p_shape_query->collision_mask, p_shape_query->collide_with_bodies,
				p_shape_query->collide_with_areas);
	});
	return describe_shapes(results, count);
}

Array Physics2DDirectSpaceState::_cast_motion(const Ref<Physics2DShapeQueryParameters> &p_shape_query) {
	FAIL_IF_V(!p_shape_query.is_valid(), Array());
	// Both start at the whole motion. For a motion of (10, 0), results of 0.4 and 0.5 mean that
	// the shape is free for 4 and touches at 5. The array holds them in that order, or nothing
	// when the cast returns false.
	real_t closest_safe = 1;
	real_t closest_unsafe = 1;
	Array fractions;
	if (cast_motion(p_shape_query->shape, p_shape_query->transform, p_shape_query->motion, p_shape_query->margin, closest_safe,
				closest_unsafe, p_shape_query->exclude, p_shape_query->collision_mask, p_shape_query->collide_with_bodies,
				p_shape_query->collide_with_areas)) {
		fractions.push_back(closest_safe);
		fractions.push_back(closest_unsafe);
	}
	return fractions;
}

Array Physics2DDirectSpaceState::_collide_shape(const Ref<Physics2DShapeQueryParameters> &p_shape_query, int p_max_results) {
	FAIL_IF_V(!p_shape_query.is_valid(), Array());
	Vector<Vector2> points;
	// The limit counts pairs: 4 of them need room for 8 points. For the same reason the count is
	// doubled again before the points are described.
	const int pair_count = query_into_buffer(points, p_max_results, 2, [&](Vector2 *r_results, int p_result_max) {
		int count = 0;
		const bool found = collide_shape(p_shape_query->shape, p_shape_query->transform, p_shape_query->motion, p_shape_query->margin,
				r_results, p_result_max, count, p_shape_query->exclude, p_shape_query->collision_mask, p_shape_query->collide_with_bodies,
				p_shape_query->collide_with_areas);
		// When the query returns false its count is ignored, whatever it has written there.
		return found ? count : 0;
	});
	return describe_points(points, pair_count * 2);
}

Dictionary Physics2DDirectSpaceState::_get_rest_info(const Ref<Physics2DShapeQueryParameters> &p_shape_query) {
	FAIL_IF_V(!p_shape_query.is_valid(), Dictionary());
	ShapeRestInfo info;
	if (!rest_info(p_shape_query->shape, p_shape_query->transform, p_shape_query->motion, p_shape_query->margin, &info,
				p_shape_query->exclude, p_shape_query->collision_mask, p_shape_query->collide_with_bodies,
				p_shape_query->collide_with_areas)) {
		return Dictionary();
	}
	return describe_rest(info);
}

// Physics2DShapeQueryResult

RID Physics2DShapeQueryResult::get_result_rid(int p_idx) const {
	FAIL_INDEX_V(p_idx, result.size(), RID());
	return result[p_idx].rid;
}

ObjectID Physics2DShapeQueryResult::get_result_object_id(int p_idx) const {
	FAIL_INDEX_V(p_idx, result.size(), 0);
	return result[p_idx].collider_id;
}

Object *Physics2DShapeQueryResult::get_result_object(int p_idx) const {
	FAIL_INDEX_V(p_idx, result.size(), nullptr);
	return result[p_idx].collider;
}

int Physics2DShapeQueryResult::get_result_object_shape(int p_idx) const {
	FAIL_INDEX_V(p_idx, result.size(), -1);
	return result[p_idx].shape;
}

// Physics2DTestMotionResult

Object *Physics2DTestMotionResult::get_collider() const { return ObjectDB::get_instance(result.collider_id); }

// Physics2DServer

Physics2DServer *Physics2DServer::singleton = nullptr;

Physics2DServer::Physics2DServer() {
	set_engine_owned();
	// The base is constructed before the engine that derives from it, so get_singleton gives this
	// server while the engine's constructor has yet to run. Calls to the engine must wait until
	// that is done.
	singleton = this;
}

Physics2DServer::~Physics2DServer() { singleton = nullptr; }

bool Physics2DServer::_body_test_motion(RID p_body, const Transform2D &p_from, const Vector2 &p_motion, bool p_infinite_inertia,
		real_t p_margin, const Ref<Physics2DTestMotionResult> &p_result) {
	// The engine writes straight into the script's result object, or gets null when there is none.
	// The true at the end is what leaves out rays.
	return body_test_motion(
			p_body, p_from, p_motion, p_infinite_inertia, p_margin, p_result.is_valid() ? &p_result->result : nullptr, true);
}

// Physics2DServerManager

void Physics2DServerManager::register_server(const String &p_name, Physics2DServerCreator p_creat_callback) {
	FAIL_IF(!p_creat_callback);
	// Here -1 means not found. A name that is taken is refused, because the setting picks an
	// engine by its name alone.
	FAIL_IF(find_server_id(p_name) != -1);
	registered_servers.push_back({ p_name, p_creat_callback });
	// Comes after the push_back, so that the new name is among the choices.
	refresh_engine_setting_hint();
}

void Physics2DServerManager::set_default_server(const String &p_name, int p_priority) {
	const int id = find_server_id(p_name);
	// The engine must be registered by now; a name that is registered later doesn't become the
	// default through this call.
	FAIL_IF(id == -1);
	_prefer(id, p_priority);
}

String Physics2DServerManager::get_server_name(int p_id) {
	FAIL_INDEX_V(p_id, get_servers_count(), "");
	return registered_servers[p_id].name;
}

Physics2DServer *Physics2DServerManager::new_default_server() {
	// The ID is a position in registered_servers, and -1 means that there is no default. The
	// creator runs on each call, so nothing here hands out an earlier server again.
	FAIL_IF_V(default_server_id == -1, 0);
	return registered_servers[default_server_id].creator();
}
