// Simulated body. Static ones stay, kinematic ones go where they are told and push, rigid ones obey forces and contacts, and
// characters are rigid ones that don't turn.
//
// Lengths are in the space's units, times in seconds, angles in radians. Offsets of forces and contacts are relative to the body's
// origin, in the space's orientation.
#pragma once

#include "core/containers/vset.h"
#include "servers/physics_2d/area_2d_sw.h"
#include "servers/physics_2d/constraint_2d_sw.h"
#include "servers/physics_common/area_effects.h"
#include "servers/physics_common/deepest_contacts.h"
#include "servers/physics_common/floor_seams.h"
#include "servers/physics_common/force_integration_callback.h"

class Body2DSW : public CollisionObject2DSW {
public:
	// Positions and the normal are in the space's coordinates.
	using Contact = ReportedContact<Vector2>;

	// What the step touches most comes first, so that it lies together.
	//
	// Its islands are chains through the bodies.
	uint64_t island_tag = 0;
	Body2DSW *next_in_island = nullptr;
	Body2DSW *next_island = nullptr;
	// Contact pairs, area pairs and joints, in order of creation.
	ConstraintMap<Constraint2DSW> constraint_map;

	Vector2 linear_velocity;
	real_t angular_velocity = 0;
	// Push overlapping bodies apart for one step without lasting speed.
	Vector2 bias_linear_velocity;
	real_t bias_angular_velocity = 0;
	WaysOut<Vector2> ways_out;
	// 0 for what no impulse moves or turns.
	real_t inv_mass = 1;
	real_t inv_inertia = 0;

private:
	Physics2DServer::BodyMode mode = Physics2DServer::BODY_MODE_RIGID;
	bool active = true;
	// Until its first step, transforms place a body that has just become kinematic or come into a space; later ones are where it moves to.
	bool first_time_kinematic = false;
	// Before its first step. Who moves from the beginning stays among the active bodies, which are solved in the order of coming.
	bool is_placed_anew = false;
	Transform2D new_transform;
	// The way that the current step means to take the body.
	Vector2 motion;
	bool custom_inertia = false;
	real_t mass = 1;
	real_t inertia = 0;
	// How long the body has rested; 0, too, while it sleeps because it was told to.
	real_t still_time = 0;
	ForceIntegrationCallback *force_integration_callback = nullptr;
	SurroundingAreas<Area2DSW> areas;
	int max_contacts_reported = 0;

	void _queue_inertia_update();
	void _update_inverse_mass();
	void _update_active_link();
	// At once, whatever the mode.
	void _place(const Transform2D &p_transform);

protected:
	void _on_shapes_leaving() override { wake_up_neighbours(); }
	void _on_shapes_changed() override;

public:
	// Puts a kinematic body at once where the next step would move it: there its node is already. Not one whose node follows its steps.
	void finish_way();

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

	// The first `contact_count` are from the last step. Takes room only for contacts that there were, whatever the limit.
	LocalVector<Contact> contacts;
	int contact_count = 0;

	SelfList<Body2DSW> active_link;
	SelfList<Body2DSW> inertia_pending_link;
	SelfList<Body2DSW> state_query_link;

	Body2DSW();
	~Body2DSW() override;

	void set_space(Space2DSW *p_space) override;

	void set_mode(Physics2DServer::BodyMode p_mode);
	Physics2DServer::BodyMode get_mode() const { return mode; }
	// Whether impulses move the body.
	bool is_dynamic() const { return mode > Physics2DServer::BODY_MODE_KINEMATIC; }
	void set_param(Physics2DServer::BodyParameter p_param, real_t p_value);
	real_t get_param(Physics2DServer::BodyParameter p_param) const;
	void set_state(Physics2DServer::BodyState p_state, const Variant &p_value);
	Variant get_state(Physics2DServer::BodyState p_state) const;

	void set_active(bool p_active);
	bool is_active() const { return active; }
	// Until something touches it.
	void put_to_sleep();
	// Rigid bodies and characters in a space.
	void wake_up();
	// What held the body may hold it no longer: it wakes if it came to rest by itself.
	void notice_change();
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
	// The way of the current step, for continuous collision detection.
	const Vector2 &get_motion() const { return motion; }

	void add_exception(const RID &p_exception) { collision_exceptions.insert(p_exception); }
	void remove_exception(const RID &p_exception) { collision_exceptions.erase(p_exception); }
	bool has_exception(const RID &p_exception) const { return collision_exceptions.has(p_exception); }

	// Constraints come when they are made and leave when they are destroyed.
	void add_constraint(Constraint2DSW *p_constraint, int p_index) { constraint_map.insert(p_constraint, p_index); }
	void remove_constraint(Constraint2DSW *p_constraint) { constraint_map.erase(p_constraint); }
	const ConstraintMap<Constraint2DSW> &get_constraint_map() const { return constraint_map; }

	// Before the body is deleted: joints outlive it.
	void detach_constraints();

	// Once for every overlapping pair of shapes, of an area that overrides something.
	void add_area(Area2DSW *p_area) {
		areas.add(p_area);
		notice_change();
	}
	void remove_area(Area2DSW *p_area) {
		areas.remove(p_area);
		notice_change();
	}

	void set_max_contacts_reported(int p_size);
	int get_max_contacts_reported() const { return max_contacts_reported; }
	bool can_report_contacts() const { return max_contacts_reported > 0; }
	// When there is no room, the shallowest gives way to a deeper one.
	void add_contact(const Contact &p_contact);

	// No id, no callback.
	void set_force_integration_callback(ObjectID p_id, const StringName &p_method, const Variant &p_user_data = Variant());
	// The receiver may free or change anything, this body included: the server keeps freed records until all have been called.
	void run_state_query(const MainFirstMutex &p_lock);

	// When a change of shapes, mass or mode asks for it.
	void update_mass_properties();
	// The step's stages, in this order.
	void integrate_forces(real_t p_step);
	void integrate_velocities(real_t p_step);
	// Whether the body has rested long enough; counts the time.
	bool test_sleep(real_t p_step);
};
