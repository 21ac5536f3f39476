// A piece of a ragdoll: the body of one bone of the `Skeleton` above it. The skeleton starts and stops the simulation. While it runs the
// bone follows the body; a bone that takes part without being simulated has the body follow it.
#pragma once

#include "scene/3d/physics/physical_bone_joint.h"
#include "scene/3d/physics/physics_body.h"

class Skeleton;

class PhysicalBone : public PhysicsBody {
	OBJECT_CLASS(PhysicalBone, PhysicsBody);

public:
	enum JointType : int {
		JOINT_TYPE_NONE,
		JOINT_TYPE_PIN,
		JOINT_TYPE_CONE,
		JOINT_TYPE_HINGE,
		JOINT_TYPE_SLIDER,
		JOINT_TYPE_6DOF,
	};

private:
	std::unique_ptr<PhysicalBoneJoint> joint_settings;
	// Valid while there is a joint to the physical bone above.
	RID server_joint;
	// In this bone's own space.
	Transform joint_offset;
	// Of the body, relative to the bone's pose.
	Transform body_offset;
	Transform inverse_body_offset;
	// Only inside the tree.
	Skeleton *skeleton = nullptr;
	String bone_name;
	int bone_id = -1;
	// What the skeleton asks for, and what is so.
	bool static_body = false;
	bool simulate_physics = false;
	bool simulating = false;
	bool bound_as_static = false;
	// Until it is first simulated the body follows nobody: it stands where it was put, as long as the skeleton is there, too.
	bool is_standing = false;
	Transform skeleton_place;
	// Bodies above the skeleton that don't collide with this one meanwhile.
	LocalVector<ObjectID> wearers;
	float mass = 1;
	float friction = 1;
	float bounce = 0;
	float gravity_scale = 1;

	Skeleton *_find_enclosing_skeleton() const;
	void _release_bone();
	void _refresh_bone_index();
	void _set_bone_name(const String &p_name);
	void _align_joint_origin();
	void _move_to_rest_pose();
	void _move_silently();
	void _send_collision_layer(uint32_t p_layer) override;
	void _send_collision_mask(uint32_t p_mask) override;
	void _set_collisions_enabled(bool p_enabled);
	// Scripts often add who wears the bone first and place him afterwards: until the next step it collides with nothing.
	bool _is_arriving() const { return is_physics_processing_internal() && !is_standing; }
	void _set_standing(bool p_standing);
	void _apply_simulation_state();
	void _update_static_binding();
	void _free_joint();
	void _rebuild_joint();
	void _direct_state_changed(Object *p_state);

protected:
	static void _bind_methods();
	void _notification(int p_what);
	bool _set(const StringName &p_name, const Variant &p_value);
	bool _get(const StringName &p_name, Variant &r_value) const;
	void _get_property_list(List<PropertyInfo> *p_list) const;
	void _exception_was_asked_for(const PhysicsBody *p_by) override { wearers.erase(p_by->get_instance_id()); }

public:
	PhysicalBone();

	void apply_central_impulse(const Vector3 &p_impulse);
	void apply_impulse(const Vector3 &p_pos, const Vector3 &p_impulse);

	// A new type begins with its default settings.
	void set_joint_type(JointType p_joint_type);
	JointType get_joint_type() const { return joint_settings ? JointType(joint_settings->get_type()) : JOINT_TYPE_NONE; }
	// Under a skeleton the joint is at the bone's origin, and only the rotation counts. Both offsets wait for the next joint.
	void set_joint_offset(const Transform &p_offset);
	Transform get_joint_offset() const { return joint_offset; }
	void set_body_offset(const Transform &p_offset);
	Transform get_body_offset() const { return body_offset; }

	void set_mass(float p_mass);
	float get_mass() const { return mass; }
	// The mass under the project's gravity.
	void set_weight(float p_weight);
	float get_weight() const;
	void set_friction(float p_friction);
	float get_friction() const { return friction; }
	void set_bounce(float p_bounce);
	float get_bounce() const { return bounce; }
	void set_gravity_scale(float p_gravity_scale);
	float get_gravity_scale() const { return gravity_scale; }

	int get_bone_id() const { return bone_id; }
	bool is_static_body() const { return static_body; }
	bool get_simulate_physics() const { return simulate_physics; }
	bool is_simulating_physics() const { return simulating && !bound_as_static; }

	// For the skeleton.
	void set_simulate_physics(bool p_simulate);
	void set_static_body(bool p_static);
	void physical_parent_changed() { _rebuild_joint(); }
};
