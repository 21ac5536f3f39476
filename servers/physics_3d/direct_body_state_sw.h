// The one view through which scripts see a body of this engine. The server makes it and points it at a body before it hands it out; it
// shows nothing once that body is freed.
//
// What changes the body here neither wakes it nor looks at shapes that changed since the last step: `set_sleep_state` wakes it.
#pragma once

#include "servers/physics_3d/body_sw.h"

class PhysicsDirectBodyStateSW : public PhysicsDirectBodyState {
	OBJECT_CLASS(PhysicsDirectBodyStateSW, PhysicsDirectBodyState);

public:
	// Null while there is no server.
	static PhysicsDirectBodyStateSW *singleton;

	BodySW *body = nullptr;
	// Seconds of the current step.
	real_t step = 0;

	PhysicsDirectBodyStateSW();
	~PhysicsDirectBodyStateSW() override;

	Vector3 get_total_gravity() const override;
	real_t get_total_angular_damp() const override;
	real_t get_total_linear_damp() const override;
	Vector3 get_center_of_mass() const override;
	Basis get_principal_inertia_axes() const override;
	real_t get_inverse_mass() const override;
	Vector3 get_inverse_inertia() const override;
	Basis get_inverse_inertia_tensor() const override;
	void set_linear_velocity(const Vector3 &p_velocity) override;
	Vector3 get_linear_velocity() const override;
	void set_angular_velocity(const Vector3 &p_velocity) override;
	Vector3 get_angular_velocity() const override;
	void set_transform(const Transform &p_transform) override;
	Transform get_transform() const override;
	void add_central_force(const Vector3 &p_force) override;
	void add_force(const Vector3 &p_force, const Vector3 &p_position) override;
	void add_torque(const Vector3 &p_torque) override;
	void apply_central_impulse(const Vector3 &p_j) override;
	void apply_impulse(const Vector3 &p_position, const Vector3 &p_j) override;
	void apply_torque_impulse(const Vector3 &p_j) override;
	void set_sleep_state(bool p_sleep) override;
	bool is_sleeping() const override;
	int get_contact_count() const override;
	Vector3 get_contact_local_position(int p_contact_idx) const override;
	Vector3 get_contact_local_normal(int p_contact_idx) const override;
	// Not kept: always 0.
	real_t get_contact_impulse(int p_contact_idx) const override { return 0; }
	int get_contact_local_shape(int p_contact_idx) const override;
	RID get_contact_collider(int p_contact_idx) const override;
	Vector3 get_contact_collider_position(int p_contact_idx) const override;
	ObjectID get_contact_collider_id(int p_contact_idx) const override;
	int get_contact_collider_shape(int p_contact_idx) const override;
	Vector3 get_contact_collider_velocity_at_position(int p_contact_idx) const override;
	real_t get_step() const override { return step; }
	PhysicsDirectSpaceState *get_space_state() override;
};
