// What areas of both dimensions have in common: the forces that they change, their layers, and whom the server tells of what comes and
// goes. What refuses to be switched is in the classes themselves, under whose names it reports.
//
// `Base` is the parent of the node's class, `Server` the interface of the physics server, `V` the vector.
#pragma once

#include "scene/physics/layered_node.h"
#include "scene/tree/scene_string_names.h"

template <typename Base, typename Server, typename V>
class AreaNode : public LayeredNode<Base> {
	V gravity_vec;
	float gravity;
	bool gravity_is_point = false;
	float gravity_distance_scale = 0;
	float linear_damp = 0.1f;
	float angular_damp;
	float priority = 0;

	void _set_param(typename Server::AreaParameter p_param, const Variant &p_value) {
		Server::get_singleton()->area_set_param(this->get_rid(), p_param, p_value);
	}
	// The class registry makes areas without servers, too.
	static RID _create_area() { return Server::get_singleton() ? Server::get_singleton()->area_create() : RID(); }

	void _send_collision_layer(uint32_t p_layer) override { Server::get_singleton()->area_set_collision_layer(this->get_rid(), p_layer); }
	void _send_collision_mask(uint32_t p_mask) override { Server::get_singleton()->area_set_collision_mask(this->get_rid(), p_mask); }

protected:
	bool monitoring = true;
	bool monitorable = true;

	AreaNode(const V &p_gravity_vec, float p_gravity, float p_angular_damp) :
			LayeredNode<Base>(_create_area(), true), gravity_vec(p_gravity_vec), gravity(p_gravity), angular_damp(p_angular_damp) {
		if (Server::get_singleton()) {
			set_gravity(gravity);
			set_gravity_vector(gravity_vec);
			_update_monitor_callbacks();
			Server::get_singleton()->area_set_monitorable(this->get_rid(), true);
		}
	}

	void _update_monitor_callbacks() {
		const SceneStringNames &names = *SceneStringNames::get_singleton();
		Object *receiver = monitoring ? this : nullptr;
		Server::get_singleton()->area_set_monitor_callback(this->get_rid(), receiver, monitoring ? names._body_inout : StringName());
		Server::get_singleton()->area_set_area_monitor_callback(this->get_rid(), receiver, monitoring ? names._area_inout : StringName());
	}

public:
	// The vector is then where things are drawn to, in the area's own space.
	void set_gravity_is_point(bool p_enabled) { _set_param(Server::AREA_PARAM_GRAVITY_IS_POINT, gravity_is_point = p_enabled); }
	bool is_gravity_a_point() const { return gravity_is_point; }
	void set_gravity_distance_scale(float p_scale) {
		_set_param(Server::AREA_PARAM_GRAVITY_DISTANCE_SCALE, gravity_distance_scale = p_scale);
	}
	float get_gravity_distance_scale() const { return gravity_distance_scale; }
	void set_gravity_vector(const V &p_vec) { _set_param(Server::AREA_PARAM_GRAVITY_VECTOR, gravity_vec = p_vec); }
	V get_gravity_vector() const { return gravity_vec; }
	void set_gravity(float p_gravity) { _set_param(Server::AREA_PARAM_GRAVITY, gravity = p_gravity); }
	float get_gravity() const { return gravity; }
	void set_linear_damp(float p_linear_damp) { _set_param(Server::AREA_PARAM_LINEAR_DAMP, linear_damp = p_linear_damp); }
	float get_linear_damp() const { return linear_damp; }
	void set_angular_damp(float p_angular_damp) { _set_param(Server::AREA_PARAM_ANGULAR_DAMP, angular_damp = p_angular_damp); }
	float get_angular_damp() const { return angular_damp; }
	// The node keeps whole numbers.
	void set_priority(float p_priority) {
		priority = std::trunc(p_priority);
		_set_param(Server::AREA_PARAM_PRIORITY, p_priority);
	}
	float get_priority() const { return priority; }

	// Whether the area tells what comes and goes. Handlers of that can't switch this one or the next.
	bool is_monitoring() const { return monitoring; }
	// Whether other areas tell of this one.
	bool is_monitorable() const { return monitorable; }
};
