// Simulated body. Static ones stay, kinematic ones go where they are told and push, rigid ones obey forces and contacts, and
// characters are rigid ones that don't turn.
//
// Lengths are in the space's units, times in seconds, angles in radians. Offsets of forces and contacts are relative to the body's
// origin, in the space's orientation.
#pragma once

#include "core/containers/vset.h"
#include "servers/physics_2d/collision_object_2d_sw.h"
#include "servers/physics_2d/physics_2d_server.h"

class Area2DSW;
class Constraint2DSW;

class Body2DSW : public CollisionObject2DSW {
public:
	// An overlapping area that changes gravity or damping, once for all overlaps of their shapes.
	struct AreaCMP {
		Area2DSW *area;
		int ref_count;
	};

	// Contact kept for whoever asks the body's direct state. Positions and the normal are in the space's coordinates.
	struct Contact {
		Vector2 local_pos;
		Vector2 local_normal;
		real_t depth = 0;
		int local_shape = 0;
		Vector2 collider_pos;
		int collider_shape = 0;
		ObjectID collider_instance_id = 0;
		RID collider;
		Vector2 collider_velocity_at_pos;
	};

	struct ConstraintEntry {
		Constraint2DSW *constraint;
		// Of this body among the constraint's bodies.
		int index;
	};

	// What the step touches most comes first, so that it lies together.
	//
	// Its islands are chains through the bodies.
	uint64_t island_tag = 0;
	Body2DSW *next_in_island = nullptr;
	Body2DSW *next_island = nullptr;
	// Contact pairs, area pairs and joints, in order of creation.
	LocalVector<ConstraintEntry> constraint_map;

	Vector2 linear_velocity;
	real_t angular_velocity = 0;
	// Push overlapping bodies apart for one step without lasting speed.
	Vector2 bias_linear_velocity;
	real_t bias_angular_velocity = 0;
	// 0 for what no impulse moves or turns.
	real_t inv_mass = 1;
	real_t inv_inertia = 0;

private:
	struct ForceIntegrationCallback {
		ObjectID object_id;
		StringName method;
		Variant user_data;
	};

	Physics2DServer::BodyMode _mode = Physics2DServer::BODY_MODE_RIGID;
	bool _active = true;
	// The next transform places a body that has just become kinematic; later ones are where it moves to.
	bool _kinematic_transform_pending = false;
	Transform2D _next_transform;
	// The way that the current step means to take the body.
	Vector2 _motion;
	bool _custom_inertia = false;
	real_t _mass = 1;
	real_t _inertia = 0;
	real_t _idle_time = 0;
	ForceIntegrationCallback *_force_integration_callback = nullptr;
	// Highest priority last.
	LocalVector<AreaCMP> _areas;

	void _add_area_effects(const Area2DSW *p_area);
	void _combine_area_effects(const Area2DSW *p_default_area);
	void _queue_inertia_update();
	void _update_inverse_mass();
	void _update_active_link();
	// At once, whatever the mode.
	void _place(const Transform2D &p_transform);

protected:
	void _on_shapes_leaving() override { wake_up_neighbours(); }
	void _on_shapes_changed() override;

public:
	real_t bounce = 0;
	real_t friction = 1;
	real_t gravity_scale = 1;
	// Below 0 the areas decide.
	real_t linear_damp = -1;
	real_t angular_damp = -1;

	// Act at every step until they are changed.
	Vector2 applied_force;
	real_t applied_torque = 0;

	// What the areas added up to at the last step.
	Vector2 total_gravity;
	real_t total_linear_damp = 0;
	real_t total_angular_damp = 0;

	Physics2DServer::CCDMode ccd_mode = Physics2DServer::CCD_MODE_DISABLED;
	bool omit_force_integration = false;
	bool can_sleep = true;

	VSet<RID> collision_exceptions;

	// As many as may be reported; the first `contact_count` are from the last step.
	Vector<Contact> contacts;
	int contact_count = 0;

	SelfList<Body2DSW> active_link;
	SelfList<Body2DSW> inertia_pending_link;
	SelfList<Body2DSW> state_query_link;

	Body2DSW();
	~Body2DSW() override;

	void set_space(Space2DSW *p_space) override;

	void set_mode(Physics2DServer::BodyMode p_mode);
	Physics2DServer::BodyMode get_mode() const { return _mode; }
	// Whether impulses move it.
	bool is_dynamic() const { return _mode > Physics2DServer::BODY_MODE_KINEMATIC; }
	void set_param(Physics2DServer::BodyParameter p_param, real_t p_value);
	real_t get_param(Physics2DServer::BodyParameter p_param) const;
	void set_state(Physics2DServer::BodyState p_state, const Variant &p_value);
	Variant get_state(Physics2DServer::BodyState p_state) const;

	void set_active(bool p_active);
	bool is_active() const { return _active; }
	// Rigid bodies and characters in a space.
	void wake_up();
	// The rigid bodies that a constraint ties to this one.
	void wake_up_neighbours();

	void add_force(const Vector2 &p_offset, const Vector2 &p_force) {
		applied_force += p_force;
		applied_torque += p_offset.cross(p_force);
	}
	void apply_central_impulse(const Vector2 &p_impulse) { linear_velocity += p_impulse * inv_mass; }
	void apply_torque_impulse(real_t p_impulse) { angular_velocity += inv_inertia * p_impulse; }
	void apply_impulse(const Vector2 &p_offset, const Vector2 &p_impulse) {
		linear_velocity += p_impulse * inv_mass;
		angular_velocity += inv_inertia * p_offset.cross(p_impulse);
	}
	void apply_bias_impulse(const Vector2 &p_offset, const Vector2 &p_impulse) {
		bias_linear_velocity += p_impulse * inv_mass;
		bias_angular_velocity += inv_inertia * p_offset.cross(p_impulse);
	}
	// Replaces the part of the velocity that goes the same way.
	void set_axis_velocity(const Vector2 &p_axis_velocity);

	Vector2 get_velocity_at(const Vector2 &p_offset) const {
		return linear_velocity + Vector2(-angular_velocity * p_offset.y, angular_velocity * p_offset.x);
	}
	Vector2 get_bias_velocity_at(const Vector2 &p_offset) const {
		return bias_linear_velocity + Vector2(-bias_angular_velocity * p_offset.y, bias_angular_velocity * p_offset.x);
	}
	// The way of the current step, for continuous collision detection.
	const Vector2 &get_motion() const { return _motion; }

	void add_exception(const RID &p_exception) { collision_exceptions.insert(p_exception); }
	void remove_exception(const RID &p_exception) { collision_exceptions.erase(p_exception); }
	bool has_exception(const RID &p_exception) const { return collision_exceptions.has(p_exception); }

	// Constraints come when they are made and leave when they are destroyed.
	void add_constraint(Constraint2DSW *p_constraint, int p_index) { constraint_map.push_back({ p_constraint, p_index }); }
	void remove_constraint(Constraint2DSW *p_constraint);

	// Before the body is deleted: joints outlive it.
	void detach_constraints();

	// Once for every overlapping pair of shapes, of an area that overrides something.
	void add_area(Area2DSW *p_area);
	void remove_area(Area2DSW *p_area);

	void set_max_contacts_reported(int p_size);
	bool can_report_contacts() const { return !contacts.empty(); }
	// When there is no room, the shallowest gives way to a deeper one.
	void add_contact(const Vector2 &p_local_pos, const Vector2 &p_local_normal, real_t p_depth, int p_local_shape,
			const Vector2 &p_collider_pos, int p_collider_shape, ObjectID p_collider_instance_id, const RID &p_collider,
			const Vector2 &p_collider_velocity_at_pos);

	// No id, no callback.
	void set_force_integration_callback(ObjectID p_id, const StringName &p_method, const Variant &p_user_data = Variant());
	// The receiver may free or change anything, this body included: the server keeps freed records until all have been called.
	void run_state_query();

	// When a change of shapes, mass or mode asks for it.
	void update_mass_properties();
	// The step's stages, in this order.
	void integrate_forces(real_t p_step);
	void integrate_velocities(real_t p_step);
	// Whether the body has rested long enough; counts the time.
	bool test_sleep(real_t p_step);
};
