// What rigid bodies of both dimensions have in common: the state that goes to the server and comes back after each step, and the signals
// about what they touch. Settings that refuse values are in the classes themselves, under whose names they report.
//
// `Self` is the node's class, `Base` its parent, `Server` the interface of the physics server and `DirectState` that of its direct state;
// `V` is the vector, `Turn` what an angular velocity is.
#pragma once

#include "core/object/object_guard.h"
#include "core/script/script_language.h"
#include "scene/physics/contact_monitor.h"
#include "scene/physics/surface_override.h"

template <typename Self, typename Base, typename Server, typename DirectState, typename V, typename Turn>
class RigidBodyNode : public SurfaceOverride<Self, Base, Server> {
	bool sleeping = false;
	bool can_sleep;
	bool custom_integrator = false;
	// While the server tells the body's state; velocities then go to the direct state.
	bool is_state_told = false;
	int max_contacts_reported = 0;

	static Server *_server() { return Server::get_singleton(); }

protected:
	float mass = 1;
	float gravity_scale = 1;
	float linear_damp = -1;
	float angular_damp = -1;
	// What was last sent to the server or came from it.
	V linear_velocity;
	Turn angular_velocity = Turn();
	ContactMonitor *contact_monitor = nullptr;

	explicit RigidBodyNode(bool p_can_sleep) : SurfaceOverride<Self, Base, Server>(Server::BODY_MODE_RIGID), can_sleep(p_can_sleep) {
		if (_server()) {
			_server()->body_set_force_integration_callback(this->get_rid(), this, "_direct_state_changed");
		}
	}

	// Takes the class's `Mode`, which both number alike and differently from the server.
	void _send_mode(int p_mode) const {
		constexpr typename Server::BodyMode modes[] = { Server::BODY_MODE_RIGID, Server::BODY_MODE_STATIC, Server::BODY_MODE_CHARACTER,
			Server::BODY_MODE_KINEMATIC };
		if (p_mode >= 0 && p_mode < 4) {
			_server()->body_set_mode(this->get_rid(), modes[p_mode]);
		}
	}

	// Null while the body is in no space. Valid until a script runs: the server shows all bodies through one object.
	DirectState *_find_direct_state() const { return this->is_inside_tree() ? _server()->body_get_direct_state(this->get_rid()) : nullptr; }

	// Takes over where the body is; the server knows that transform already, and until `_end_following` nobody tells it again.
	virtual void _follow(const DirectState *p_state) = 0;
	virtual void _end_following() = 0;

	// The server's callback after a step.
	virtual void _direct_state_changed(Object *p_state) {
		DirectState *state = Object::cast_to<DirectState>(p_state);
		if (!state || !this->is_inside_tree()) {
			return;
		}
		const ObjectGuard guard(this);
		is_state_told = true;
		_follow(state);
		linear_velocity = state->get_linear_velocity();
		angular_velocity = state->get_angular_velocity();

		if (state->is_sleeping() != sleeping) {
			sleeping = !sleeping;
			this->emit_signal(SceneStringNames::get_singleton()->sleeping_state_changed);
			if (!guard) {
				return;
			}
			state = _find_direct_state();
		}
		ScriptInstance *instance = this->get_script_instance();
		if (instance && state) {
			static const StringName integrate_forces = StringName::create_static("_integrate_forces");
			instance->call(integrate_forces, state);
			if (!guard) {
				return;
			}
			state = _find_direct_state();
		}
		_end_following();
		if (contact_monitor && state && !contact_monitor->update(state)) {
			return;
		}
		is_state_told = false;
	}

	void _switch_contact_monitor(bool p_enabled) {
		if (p_enabled == is_contact_monitor_enabled()) {
			return;
		}
		if (p_enabled) {
			contact_monitor = memnew(ContactMonitor(this));
			return;
		}
		contact_monitor->disconnect_all();
		memdelete(contact_monitor);
		contact_monitor = nullptr;
	}

public:
	~RigidBodyNode() override { memdelete(contact_monitor); }

	float get_mass() const { return mass; }
	void set_gravity_scale(float p_gravity_scale) {
		gravity_scale = p_gravity_scale;
		_server()->body_set_param(this->get_rid(), Server::BODY_PARAM_GRAVITY_SCALE, gravity_scale);
	}
	float get_gravity_scale() const { return gravity_scale; }
	// -1 for what the space and its areas say.
	float get_linear_damp() const { return linear_damp; }
	float get_angular_damp() const { return angular_damp; }

	void set_linear_velocity(const V &p_velocity) {
		linear_velocity = p_velocity;
		if (DirectState *state = is_state_told ? _find_direct_state() : nullptr) {
			state->set_linear_velocity(p_velocity);
		} else {
			_server()->body_set_state(this->get_rid(), Server::BODY_STATE_LINEAR_VELOCITY, p_velocity);
		}
	}
	void set_angular_velocity(Turn p_velocity) {
		angular_velocity = p_velocity;
		if (DirectState *state = is_state_told ? _find_direct_state() : nullptr) {
			state->set_angular_velocity(p_velocity);
		} else {
			_server()->body_set_state(this->get_rid(), Server::BODY_STATE_ANGULAR_VELOCITY, p_velocity);
		}
	}
	// Replaces what the velocity has along that direction.
	void set_axis_velocity(const V &p_axis_velocity) {
		const DirectState *state = is_state_told ? _find_direct_state() : nullptr;
		const V axis = p_axis_velocity.normalized();
		V velocity = state ? state->get_linear_velocity() : linear_velocity;
		velocity += p_axis_velocity - axis * axis.dot(velocity);
		if (state) {
			set_linear_velocity(velocity);
		} else {
			_server()->body_set_axis_velocity(this->get_rid(), p_axis_velocity);
			linear_velocity = velocity;
		}
	}

	// The server then leaves gravity, damping and forces to the script.
	void set_use_custom_integrator(bool p_enable) {
		if (custom_integrator != p_enable) {
			custom_integrator = p_enable;
			_server()->body_set_omit_force_integration(this->get_rid(), p_enable);
		}
	}
	bool is_using_custom_integrator() { return custom_integrator; }
	void set_sleeping(bool p_sleeping) {
		sleeping = p_sleeping;
		_server()->body_set_state(this->get_rid(), Server::BODY_STATE_SLEEPING, sleeping);
	}
	bool is_sleeping() const { return sleeping; }
	void set_can_sleep(bool p_active) {
		can_sleep = p_active;
		_server()->body_set_state(this->get_rid(), Server::BODY_STATE_CAN_SLEEP, can_sleep);
	}
	bool is_able_to_sleep() const { return can_sleep; }

	// The signals about other bodies need the contact monitor and room for contacts.
	bool is_contact_monitor_enabled() const { return contact_monitor != nullptr; }
	void set_max_contacts_reported(int p_amount) {
		max_contacts_reported = p_amount;
		_server()->body_set_max_contacts_reported(this->get_rid(), p_amount);
	}
	int get_max_contacts_reported() const { return max_contacts_reported; }

	// Offsets are relative to the body, in the axes of the world.
	void add_central_force(const V &p_force) { _server()->body_add_central_force(this->get_rid(), p_force); }
	void add_torque(Turn p_torque) { _server()->body_add_torque(this->get_rid(), p_torque); }
	void apply_central_impulse(const V &p_impulse) { _server()->body_apply_central_impulse(this->get_rid(), p_impulse); }
	void apply_impulse(const V &p_offset, const V &p_impulse) { _server()->body_apply_impulse(this->get_rid(), p_offset, p_impulse); }
	void apply_torque_impulse(Turn p_torque) { _server()->body_apply_torque_impulse(this->get_rid(), p_torque); }
};
