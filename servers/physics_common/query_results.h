// How scripts get what space queries of both dimensions find. Results in 2D also have the metadata of the shape that was hit. Colliders are
// looked up here: a thread may have asked, and the main thread free them.
#pragma once

#include "core/containers/vector.h"
#include "core/object/object_freeing.h"
#include "core/variant/array.h"
#include "core/variant/dictionary.h"
#include "core/variant/variant.h"
#include "servers/physics_common/physics_shared.h"

// The keys of what was found. Made once, as games cast thousands of rays a second.
struct ResultKeys {
	const Variant position = "position";
	const Variant point = "point";
	const Variant normal = "normal";
	const Variant rid = "rid";
	const Variant collider_id = "collider_id";
	const Variant collider = "collider";
	const Variant shape = "shape";
	const Variant metadata = "metadata";
	const Variant linear_velocity = "linear_velocity";

	static const ResultKeys &get() {
		static const ResultKeys keys;
		return keys;
	}
};

template <typename Result>
void add_shape_metadata(Dictionary &r_description, const Result &p_result) {
	if constexpr (requires { p_result.metadata; }) {
		r_description[ResultKeys::get().metadata] = p_result.metadata;
	}
}

template <typename ShapeResult>
Array describe_shapes(const Vector<ShapeResult> &p_results, int p_count) {
	const ResultKeys &keys = ResultKeys::get();
	Array list;
	list.resize(p_count);
	for (int i = 0; i < p_count; i++) {
		const ShapeResult &result = p_results[i];
		Dictionary entry;
		entry[keys.rid] = result.rid;
		entry[keys.collider_id] = result.collider_id;
		entry[keys.collider] = CallTarget(result.collider_id).get();
		entry[keys.shape] = result.shape;
		add_shape_metadata(entry, result);
		list[i] = entry;
	}
	return list;
}

template <typename RayResult>
Dictionary describe_ray_hit(const RayResult &p_result) {
	const ResultKeys &keys = ResultKeys::get();
	Dictionary hit;
	hit[keys.position] = p_result.position;
	hit[keys.normal] = p_result.normal;
	hit[keys.collider_id] = p_result.collider_id;
	hit[keys.collider] = CallTarget(p_result.collider_id).get();
	hit[keys.shape] = p_result.shape;
	hit[keys.rid] = p_result.rid;
	add_shape_metadata(hit, p_result);
	return hit;
}

template <typename ShapeRestInfo>
Dictionary describe_rest(const ShapeRestInfo &p_info) {
	const ResultKeys &keys = ResultKeys::get();
	Dictionary contact;
	contact[keys.point] = p_info.point;
	contact[keys.normal] = p_info.normal;
	contact[keys.rid] = p_info.rid;
	contact[keys.collider_id] = p_info.collider_id;
	contact[keys.shape] = p_info.shape;
	contact[keys.linear_velocity] = p_info.linear_velocity;
	add_shape_metadata(contact, p_info);
	return contact;
}

template <typename V>
Array describe_points(const Vector<V> &p_points, int p_count) {
	Array list;
	list.resize(p_count);
	for (int i = 0; i < p_count; i++) {
		list[i] = p_points[i];
	}
	return list;
}

// What a body's direct state does when a script wants the usual gravity and damping in a step of its own.
template <typename DirectState>
void integrate_body_forces(DirectState *p_state) {
	const real_t step = p_state->get_step();
	const auto linear = p_state->get_linear_velocity() + p_state->get_total_gravity() * step;
	const auto angular = p_state->get_angular_velocity();
	const real_t linear_factor = get_damping_factor(step, p_state->get_total_linear_damp());
	const real_t angular_factor = get_damping_factor(step, p_state->get_total_angular_damp());
	p_state->set_linear_velocity(linear * linear_factor);
	p_state->set_angular_velocity(angular * angular_factor);
}
