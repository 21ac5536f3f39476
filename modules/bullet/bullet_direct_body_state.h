// The one view through which scripts see a body of the Bullet server, which makes it and points it at a body before it hands it out. It
// shows nothing once that body is freed.
#pragma once

#include "modules/bullet/rigid_body_bullet.h"

class BulletPhysicsDirectBodyState : public PhysicsDirectBodyState {
	OBJECT_CLASS(BulletPhysicsDirectBodyState, PhysicsDirectBodyState);

public:
	// Null while there is no server.
	static BulletPhysicsDirectBodyState *singleton;

	RigidBodyBullet *body = nullptr;
	// Seconds of the current step.
	real_t step = 0;

	BulletPhysicsDirectBodyState() { singleton = this; }
	~BulletPhysicsDirectBodyState() override { singleton = nullptr; }

	Vector3 get_total_gravity() const override;
	real_t get_total_angular_damp() const override;
	real_t get_total_linear_damp() const override;
	Vector3 get_center_of_mass() const override;
	Basis get_principal_inertia_axes() const override { return Basis(); }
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
	void apply_central_impulse(const Vector3 &p_impulse) override;
	void apply_impulse(const Vector3 &p_position, const Vector3 &p_impulse) override;
	void apply_torque_impulse(const Vector3 &p_impulse) override;
	void set_sleep_state(bool p_sleep) override;
	bool is_sleeping() const override;
	int get_contact_count() const override;
	Vector3 get_contact_local_position(int p_contact_idx) const override;
	Vector3 get_contact_local_normal(int p_contact_idx) const override;
	real_t get_contact_impulse(int p_contact_idx) const override;
	int get_contact_local_shape(int p_contact_idx) const override;
	RID get_contact_collider(int p_contact_idx) const override;
	Vector3 get_contact_collider_position(int p_contact_idx) const override;
	ObjectID get_contact_collider_id(int p_contact_idx) const override;
	int get_contact_collider_shape(int p_contact_idx) const override;
	Vector3 get_contact_collider_velocity_at_position(int p_contact_idx) const override;
	real_t get_step() const override { return step; }
	// Null for a body that is in no space.
	PhysicsDirectSpaceState *get_space_state() override;
};
