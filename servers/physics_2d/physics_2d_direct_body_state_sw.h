// The one view of a body that the server hands out, to force integration callbacks and to whoever asks for a body's direct state.
// It shows another body each time. When its body is freed it shows none: everything then reports and returns nothing.
#pragma once

#include "servers/physics_2d/body_2d_sw.h"

class Physics2DDirectBodyStateSW : public Physics2DDirectBodyState {
	OBJECT_CLASS(Physics2DDirectBodyStateSW, Physics2DDirectBodyState)

public:
	// The server's, null outside of its `init` and `finish`.
	static inline Physics2DDirectBodyStateSW *singleton = nullptr;

	Body2DSW *body = nullptr;
	// Length of the last step.
	real_t step = 0;

	Physics2DDirectBodyStateSW() { singleton = this; }
	~Physics2DDirectBodyStateSW() override { singleton = nullptr; }

	Vector2 get_total_gravity() const override;
	real_t get_total_linear_damp() const override;
	real_t get_total_angular_damp() const override;
	real_t get_inverse_mass() const override;
	real_t get_inverse_inertia() const override;

	// Velocities, forces and impulses don't wake the body.
	void set_linear_velocity(const Vector2 &p_velocity) override;
	Vector2 get_linear_velocity() const override;
	void set_angular_velocity(real_t p_velocity) override;
	real_t get_angular_velocity() const override;
	void set_transform(const Transform2D &p_transform) override;
	Transform2D get_transform() const override;
	void add_central_force(const Vector2 &p_force) override;
	void add_force(const Vector2 &p_offset, const Vector2 &p_force) override;
	void add_torque(real_t p_torque) override;
	void apply_central_impulse(const Vector2 &p_impulse) override;
	void apply_torque_impulse(real_t p_impulse) override;
	void apply_impulse(const Vector2 &p_offset, const Vector2 &p_impulse) override;
	void set_sleep_state(bool p_enabled) override;
	bool is_sleeping() const override;

	int get_contact_count() const override;
	Vector2 get_contact_local_position(int p_contact_idx) const override;
	Vector2 get_contact_local_normal(int p_contact_idx) const override;
	int get_contact_local_shape(int p_contact_idx) const override;
	RID get_contact_collider(int p_contact_idx) const override;
	Vector2 get_contact_collider_position(int p_contact_idx) const override;
	ObjectID get_contact_collider_id(int p_contact_idx) const override;
	int get_contact_collider_shape(int p_contact_idx) const override;
	Variant get_contact_collider_shape_metadata(int p_contact_idx) const override;
	Vector2 get_contact_collider_velocity_at_position(int p_contact_idx) const override;

	real_t get_step() const override { return step; }
	Physics2DDirectSpaceState *get_space_state() override;
};
