// A body: static, kinematic, rigid or character. Its mass and inertia come from its shapes.
//
// In each step the space calls `integrate_forces`, solves the constraints, and calls `integrate_velocities` and `sleep_test`. Bodies that
// sleep are left out until something wakes them. Positions that forces, impulses and contacts take or give are relative to the body's
// origin, along the axes of the world; metres, seconds, kilograms and radians.
#pragma once

#include "core/containers/vset.h"
#include "servers/physics_3d/area_sw.h"
#include "servers/physics_3d/constraint_sw.h"
#include "servers/physics_common/area_effects.h"
#include "servers/physics_common/deepest_contacts.h"
#include "servers/physics_common/floor_seams.h"
#include "servers/physics_common/force_integration_callback.h"

class BodySW : public CollisionObjectSW {
	friend class BodyPairSW;
	friend class FloorSeams<Vector3>;
	friend class PhysicsDirectBodyStateSW;
	friend class StepperSW;
	template <typename, typename, auto, auto, auto>
	friend class IslandGatherer;

public:
	// The positions are relative to this body's origin.
	using Contact = ReportedContact<Vector3>;

private:
	PhysicsServer::BodyMode mode = PhysicsServer::BODY_MODE_RIGID;

	// What the solver reads and writes lies together. The biased velocities push overlapping bodies apart: they move the body in this
	// step and are forgotten after it.
	Vector3 linear_velocity;
	Vector3 angular_velocity;
	Vector3 biased_linear_velocity;
	Vector3 biased_angular_velocity;
	// 0 for what no impulse moves.
	real_t inv_mass = 1;
	Basis _inv_inertia_tensor;
	// From the origin, along the axes of the world.
	Vector3 center_of_mass;

	real_t mass = 1;
	real_t bounce = 0;
	real_t friction = 1;
	// Below 0 the areas' damping counts.
	real_t linear_damp = -1;
	real_t angular_damp = -1;
	real_t gravity_scale = 1;
	uint16_t locked_axis = 0;
	real_t kinematic_safe_margin = 0.001;

	// In the body's own axes: the principal moments, their axes and the centre of mass.
	Vector3 inv_inertia;
	Basis principal_inertia_axes_local;
	Vector3 center_of_mass_local;
	Basis principal_inertia_axes;

	// Of the current step.
	Vector3 gravity;
	real_t area_linear_damp = 0;
	real_t area_angular_damp = 0;

	WaysOut<Vector3> ways_out;

	// How long the body has rested; 0, too, while it sleeps because it was told to.
	real_t still_time = 0;
	Vector3 applied_force;
	Vector3 applied_torque;

	SelfList<BodySW> active_list{ this };
	SelfList<BodySW> direct_state_query_list{ this };

	VSet<RID> exceptions;
	bool omit_force_integration = false;
	bool active = true;
	bool continuous_cd = false;
	bool can_sleep = true;
	// The first step in a space applies no forces.
	bool first_integration = false;
	// The first transform of a kinematic body places it, and so do all before its first step in a space. Later ones are where it moves to
	// in the next step.
	bool first_time_kinematic = false;
	Transform new_transform;

	ConstraintMap<ConstraintSW> constraint_map;
	SurroundingAreas<AreaSW> areas;

	// Grows up to the maximum as contacts come in.
	LocalVector<Contact> contacts;
	int max_contacts_reported = 0;
	int contact_count = 0;

	ForceIntegrationCallback fi_callback;

	// Written by `StepperSW` while it gathers islands, and good for that step.
	uint64_t island_step = 0;
	BodySW *island_next = nullptr;
	BodySW *island_list_next = nullptr;

	void _update_inertia();
	// Static bodies are never listed, whatever `active` says.
	void _update_active_list();
	void _update_transform_dependant();
	// Tells the joints, too, when the body is mirrored by it.
	void _place(const Transform &p_transform, bool p_update_shapes = true);
	void _shapes_changed() override;
	void _wake_up_neighbours() override;
	void _wake_up_rigid_neighbours();

public:
	BodySW();
	~BodySW() override;

	void set_mode(PhysicsServer::BodyMode p_mode);
	PhysicsServer::BodyMode get_mode() const { return mode; }
	// Whether the simulation moves it.
	bool is_dynamic() const { return mode >= PhysicsServer::BODY_MODE_RIGID; }
	void set_param(PhysicsServer::BodyParameter p_param, real_t p_value);
	real_t get_param(PhysicsServer::BodyParameter p_param) const;
	void set_state(PhysicsServer::BodyState p_state, const Variant &p_variant);
	Variant get_state(PhysicsServer::BodyState p_state) const;
	void set_space(SpaceSW *p_space) override;

	void set_active(bool p_active);
	bool is_active() const { return active; }
	// Of rigid bodies and characters in a space.
	void wakeup();
	// What held the body may hold it no longer: it wakes if it came to rest by itself.
	void notice_change();

	void set_axis_lock(PhysicsServer::BodyAxis p_axis, bool p_lock);
	bool is_axis_locked(PhysicsServer::BodyAxis p_axis) const { return locked_axis & p_axis; }
	// An id of 0 takes the callback away.
	void set_force_integration_callback(ObjectID p_id, const StringName &p_method, const Variant &p_udata = Variant());
	void set_omit_force_integration(bool p_omit) { omit_force_integration = p_omit; }
	bool get_omit_force_integration() const { return omit_force_integration; }
	void set_continuous_collision_detection(bool p_enable) { continuous_cd = p_enable; }
	bool is_continuous_collision_detection_enabled() const { return continuous_cd; }
	void set_kinematic_safe_margin(real_t p_margin) { kinematic_safe_margin = p_margin; }
	real_t get_kinematic_safe_margin() const { return kinematic_safe_margin; }

	void set_linear_velocity(const Vector3 &p_velocity) { linear_velocity = p_velocity; }
	const Vector3 &get_linear_velocity() const { return linear_velocity; }
	void set_angular_velocity(const Vector3 &p_velocity) { angular_velocity = p_velocity; }
	const Vector3 &get_angular_velocity() const { return angular_velocity; }
	const Vector3 &get_biased_linear_velocity() const { return biased_linear_velocity; }
	const Vector3 &get_biased_angular_velocity() const { return biased_angular_velocity; }
	Vector3 get_velocity_in_local_point(const Vector3 &p_position) const {
		return linear_velocity + angular_velocity.cross(p_position - center_of_mass);
	}

	// Impulses don't wake the body.
	void apply_central_impulse(const Vector3 &p_j) { linear_velocity += p_j * inv_mass; }
	void apply_impulse(const Vector3 &p_position, const Vector3 &p_j) {
		linear_velocity += p_j * inv_mass;
		angular_velocity += _inv_inertia_tensor.xform((p_position - center_of_mass).cross(p_j));
	}
	void apply_torque_impulse(const Vector3 &p_j) { angular_velocity += _inv_inertia_tensor.xform(p_j); }
	// Changes the angular part by at most so much; not at all when the limit is 0, without limit when it is below.
	void apply_bias_impulse(const Vector3 &p_position, const Vector3 &p_j, real_t p_max_delta_av = 0);

	// Forces act in the next step, and only in that.
	void add_central_force(const Vector3 &p_force) { applied_force += p_force; }
	void add_force(const Vector3 &p_force, const Vector3 &p_position) {
		applied_force += p_force;
		applied_torque += p_position.cross(p_force);
	}
	void add_torque(const Vector3 &p_torque) { applied_torque += p_torque; }
	void set_applied_force(const Vector3 &p_force) { applied_force = p_force; }
	const Vector3 &get_applied_force() const { return applied_force; }
	void set_applied_torque(const Vector3 &p_torque) { applied_torque = p_torque; }
	const Vector3 &get_applied_torque() const { return applied_torque; }

	real_t get_inv_mass() const { return inv_mass; }
	const Vector3 &get_inv_inertia() const { return inv_inertia; }
	const Basis &get_inv_inertia_tensor() const { return _inv_inertia_tensor; }
	const Vector3 &get_center_of_mass() const { return center_of_mass; }
	const Basis &get_principal_inertia_axes() const { return principal_inertia_axes; }
	real_t get_friction() const { return friction; }
	real_t get_bounce() const { return bounce; }
	const Vector3 &get_gravity() const { return gravity; }
	real_t get_area_linear_damp() const { return area_linear_damp; }
	real_t get_area_angular_damp() const { return area_angular_damp; }

	// For area pairs: once for each pair of shapes that overlap.
	void add_area(AreaSW *p_area) {
		areas.add(p_area);
		notice_change();
	}
	void remove_area(AreaSW *p_area) {
		areas.remove(p_area);
		notice_change();
	}

	void set_max_contacts_reported(int p_size);
	int get_max_contacts_reported() const { return max_contacts_reported; }
	bool can_report_contacts() const { return max_contacts_reported > 0; }
	// Keeps the deepest when there are too many.
	void add_contact(const Contact &p_contact);
	int get_contact_count() const { return contact_count; }
	const Contact &get_contact(int p_index) const { return contacts[p_index]; }

	void add_constraint(ConstraintSW *p_constraint, int p_pos) { constraint_map.insert(p_constraint, p_pos); }
	void remove_constraint(ConstraintSW *p_constraint) { constraint_map.erase(p_constraint); }
	const ConstraintMap<ConstraintSW> &get_constraint_map() const { return constraint_map; }

	// Bodies that this one never touches.
	void add_exception(const RID &p_exception) { exceptions.insert(p_exception); }
	void remove_exception(const RID &p_exception) { exceptions.erase(p_exception); }
	bool has_exception(const RID &p_exception) const { return exceptions.has(p_exception); }
	const VSet<RID> &get_exceptions() const { return exceptions; }

	// For the step.
	void integrate_forces(real_t p_step);
	void integrate_velocities(real_t p_step);
	// Whether the body is still enough; counts the time that it has been.
	bool sleep_test(real_t p_step);
	// Mass, centre of mass and inertia, from the shapes.
	void update_inertias();

	// For the space, when it flushes its queries: the force integration callback. It may free the body.
	void call_queries();
};
