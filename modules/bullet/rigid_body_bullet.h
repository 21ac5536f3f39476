// A body: static, kinematic, rigid or character, each made of the same Bullet body.
//
// Gravity and damping come from the areas that it is in and from the space; they are worked out again when something about them
// changes. Contacts are kept for scripts, as many as they ask for. Kinematic bodies have shapes of their own for testing motions,
// which are a little larger.
#pragma once

#include "modules/bullet/collision_object_bullet.h"
#include "servers/physics_common/deletion_watch.h"
#include "servers/physics_common/force_integration_callback.h"

#include <BulletCollision/CollisionShapes/btConvexShape.h>
#include <BulletDynamics/Dynamics/btRigidBody.h>
#include <LinearMath/btMotionState.h>
#include <memory>
#include <vector>

class ConstraintBullet;
class RigidBodyBullet;

// Through which Bullet tells where it has moved a body.
class TarvoMotionState : public btMotionState {
	btTransform bt_kinematic_transform = btTransform::getIdentity();
	btTransform bt_current_transform = btTransform::getIdentity();
	RigidBodyBullet *const owner;

public:
	explicit TarvoMotionState(RigidBodyBullet *p_owner) : owner(p_owner) {}
	void getWorldTransform(btTransform &worldTrans) const override { worldTrans = bt_kinematic_transform; }
	void setWorldTransform(const btTransform &worldTrans) override;
	void set_kinematic_transform(const btTransform &p_transform) { bt_kinematic_transform = p_transform; }
	void set_current_transform(const btTransform &p_transform) { bt_current_transform = p_transform; }
	const btTransform &get_current_transform() const { return bt_current_transform; }
};

class RigidBodyBullet : public RigidCollisionObjectBullet {
public:
	// The other body may be gone when scripts ask.
	struct CollisionData {
		RID other_object;
		ObjectID other_id = 0;
		// At the point.
		Vector3 other_velocity;
		int other_object_shape = 0;
		int local_shape = 0;
		// From the other body's origin.
		Vector3 hit_local_location;
		Vector3 hit_world_location;
		Vector3 hit_normal;
		real_t applied_impulse = 0;
	};
	struct KinematicShape {
		// Null for a shape that is disabled, or of a kind that can't move.
		std::unique_ptr<btConvexShape> shape;
		btTransform transform;
	};

private:
	// One more than are ever recorded.
	static constexpr int AREA_SLOTS = 10;

	struct KinematicUtilities {
		RigidBodyBullet *const owner;
		real_t safe_margin = 0.001;
		// By the body's shape index.
		std::vector<KinematicShape> shapes;

		explicit KinematicUtilities(RigidBodyBullet *p_owner) : owner(p_owner) { copyAllOwnerShapes(); }
		void copyAllOwnerShapes();
	};

	std::unique_ptr<KinematicUtilities> kinematic_utilities;
	PhysicsServer::BodyMode mode = PhysicsServer::BODY_MODE_RIGID;
	TarvoMotionState motion_state;
	btRigidBody *bt_body;
	// `BodyAxis` bits.
	uint16_t locked_axis = 0;
	// Kept while the body doesn't move and Bullet has 0.
	real_t mass = 1;
	real_t gravity_scale = 1;
	real_t linear_damp = 0;
	real_t angular_damp = 0;
	bool can_sleep = true;
	bool omit_force_integration = false;
	// Nothing is told of a body that hasn't moved.
	bool can_integrate_forces = false;
	bool previous_active_state = true;
	ForceIntegrationCallback force_integration_callback;
	DeletionWatch deletion_watch;

	// Grows up to the maximum as contacts come in.
	LocalVector<CollisionData> collisions;
	int max_collisions = 0;
	int collision_count = 0;
	// With whom, in this step and the one before.
	LocalVector<RID> collision_traces;
	LocalVector<RID> previous_collision_traces;

	// The areas that the body is in; the highest priority comes last.
	LocalVector<AreaBullet *> areas_where_im;
	bool area_overrides_dirty = false;
	// Gravity depends on where the body is.
	bool is_in_point_gravity = false;
	bool is_told_to_sleep = false;
	// A kinematic body's velocity comes from its last motion, and ends with it.
	bool has_motion_velocity = false;
	// How it went from the step before the last to the last one. It may have been moved several times between them, or not at all.
	btVector3 last_step_velocity{ 0, 0, 0 };
	// Until this step of its space is over, the body is placed, not moved.
	uint64_t entered_in_step = 0;
	// What a static body does to those that touch it.
	btVector3 surface_linear_velocity{ 0, 0, 0 };
	btVector3 surface_angular_velocity{ 0, 0, 0 };
	LocalVector<ConstraintBullet *> constraints;

	// Where the body was borne most in the last step, of all that Bullet doesn't move. The normal is 0 when there was nothing.
	btVector3 support_point{ 0, 0, 0 };
	btVector3 support_normal{ 0, 0, 0 };
	btScalar support_impulse = 0;
	// To the surface that it has just met, if nothing bore it in the last step. Until this one is over, the point and the normal above are
	// that surface's.
	btScalar arrival_distance = BT_LARGE_FLOAT;
	// Whether the same surface bears it in this step, too.
	bool is_borne = false;

	bool has_surface_velocity() const { return !surface_linear_velocity.isZero() || !surface_angular_velocity.isZero(); }
	void _update_surface_velocity();
	btVector3 _get_inertia(btScalar p_mass) const;
	void _internal_set_mass(real_t p_mass);
	// Out of the Bullet world and back in: it forgets all contacts.
	void reinsert_in_world();
	void _reload_axis_lock();
	void _update_point_gravity();
	void _call_force_integration();
	// Wakes the body for something that moves it. False, with a report, for what no body bears.
	bool _wake_for(const Vector3 &p_change);

protected:
	void main_shape_changed() override;

public:
	RigidBodyBullet();
	~RigidBodyBullet() override;

	btRigidBody *get_bt_rigid_body() const { return bt_body; }
	const std::vector<KinematicShape> *get_kinematic_shapes() const { return kinematic_utilities ? &kinematic_utilities->shapes : nullptr; }

	void set_mode(PhysicsServer::BodyMode p_mode);
	PhysicsServer::BodyMode get_mode() const { return mode; }
	void set_param(PhysicsServer::BodyParameter p_param, real_t p_value);
	real_t get_param(PhysicsServer::BodyParameter p_param) const;
	void set_state(PhysicsServer::BodyState p_state, const Variant &p_variant);
	Variant get_state(PhysicsServer::BodyState p_state) const;
	// Asleep once Bullet lets it.
	void set_active(bool p_active);
	// What held the body may hold it no longer: it wakes if it came to rest by itself.
	void wake_from_rest();
	bool is_sleeping() const { return !bt_body->isActive(); }

	void add_central_force(const Vector3 &p_force);
	void add_force(const Vector3 &p_force, const Vector3 &p_position);
	void add_torque(const Vector3 &p_torque);
	void apply_central_impulse(const Vector3 &p_impulse);
	void apply_impulse(const Vector3 &p_position, const Vector3 &p_impulse);
	void apply_torque_impulse(const Vector3 &p_impulse);
	void set_applied_force(const Vector3 &p_force);
	Vector3 get_applied_force() const { return from_bullet(bt_body->getTotalForce()); }
	void set_applied_torque(const Vector3 &p_torque);
	Vector3 get_applied_torque() const { return from_bullet(bt_body->getTotalTorque()); }
	void set_linear_velocity(const Vector3 &p_velocity);
	Vector3 get_linear_velocity() const { return from_bullet(bt_body->getLinearVelocity()); }
	void set_angular_velocity(const Vector3 &p_velocity);
	Vector3 get_angular_velocity() const { return from_bullet(bt_body->getAngularVelocity()); }
	// Of what stands on an object at a point in the world. Only bodies have one.
	static Vector3 get_velocity_at(const btCollisionObject *p_object, const btVector3 &p_point);

	void set_axis_lock(PhysicsServer::BodyAxis p_axis, bool p_lock);
	bool is_axis_locked(PhysicsServer::BodyAxis p_axis) const { return locked_axis & p_axis; }
	void set_continuous_collision_detection(bool p_enable);
	bool is_continuous_collision_detection_enabled() const;
	void set_omit_force_integration(bool p_omit) { omit_force_integration = p_omit; }
	bool get_omit_force_integration() const { return omit_force_integration; }
	void set_force_integration_callback(ObjectID p_id, const StringName &p_method, const Variant &p_udata = Variant());
	void set_kinematic_safe_margin(real_t p_margin);
	real_t get_kinematic_safe_margin() const { return kinematic_utilities ? kinematic_utilities->safe_margin : 0; }

	void set_max_collisions_detection(int p_maxCollisionsDetection);
	int get_max_collisions_detection() const { return max_collisions; }
	bool has_contact_room() const { return collision_count < max_collisions; }
	bool record_contact(const RigidBodyBullet *p_other, const Vector3 &p_hit_world_location, const Vector3 &p_hit_normal,
			real_t p_applied_impulse, int p_other_shape_index, int p_local_shape_index);
	bool collided_last_step(const RigidBodyBullet *p_other) const { return previous_collision_traces.find(p_other->get_self()) >= 0; }
	int get_contact_count() const { return collision_count; }
	// For all contacts of a step, after it.
	void note_support(const btVector3 &p_point, const btVector3 &p_normal, btScalar p_impulse);
	void note_contact_before_step(const btVector3 &p_point, const btVector3 &p_normal, btScalar p_distance);
	bool is_still_borne() const { return is_borne; }
	bool is_arriving() const { return arrival_distance < BT_LARGE_FLOAT; }
	// Of who is arriving: by more than a quarter of his height.
	bool is_deep_in_floor() const;
	// Whether a point rises so little over the surface that bears the body that it is no obstacle. The body rocks a little, and the surface
	// with it.
	bool is_on_floor(const btVector3 &p_point) const;
	const btVector3 &get_support_normal() const { return support_normal; }
	const CollisionData &get_contact(int p_index) const { return collisions[p_index]; }

	// For the constraints, when they come and go.
	void add_constraint(ConstraintBullet *p_constraint) { constraints.push_back(p_constraint); }
	void remove_constraint(ConstraintBullet *p_constraint) { constraints.erase(p_constraint); }
	const LocalVector<ConstraintBullet *> &get_constraints() const { return constraints; }

	// Gravity and damping of the body, of its space, or of an area that it is in have changed.
	void area_overrides_changed();
	void reload_space_override_modificator();

	void set_space(SpaceBullet *p_space) override;
	void mark_transform_changed() override;
	void set_bullet_transform(const btTransform &p_transform) override;
	void mirrored_anew(const btMatrix3x3 &p_old_basis) override;
	btTransform get_bullet_transform() const override;
	void apply_collision_filters() override;
	bool takes_part_in_steps() const override;
	void deliver_step_events() override;
	void begin_step_checks() override;
	void end_step_checks() override;
	void on_enter_area(AreaBullet *p_area) override;
	void on_exit_area(AreaBullet *p_area) override;
};
