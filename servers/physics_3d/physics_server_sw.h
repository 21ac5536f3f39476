// The built-in 3D physics engine: owns every shape, space, area, body and joint, and hands them out as `RID`s.
//
// The main thread steps it. Others may make objects of their own, ask in any space, and move what they have there. Changes of shape slots
// wait in a queue until the next step, or until something needs the shapes as they are; callbacks run in `flush_queries` only, where they
// may call anything, `free` included.
#pragma once

#include "core/containers/local_vector.h"
#include "core/containers/set.h"
#include "servers/physics_3d/direct_body_state_sw.h"
#include "servers/physics_3d/joints/joint_sw.h"
#include "servers/physics_3d/physics_server.h"
#include "servers/physics_3d/space_sw.h"
#include "servers/physics_3d/stepper_sw.h"
#include "servers/physics_common/guarded_record.h"
#include "servers/physics_common/physics_shared.h"

class PhysicsServerSW : public PhysicsServer {
	OBJECT_CLASS(PhysicsServerSW, PhysicsServer);

	friend class PhysicsDirectSpaceStateSW;

	bool active = true;
	int iterations = 0;
	real_t last_step = 0;
	// Of the last step, in all active spaces.
	int island_count = 0;
	int active_objects = 0;
	int collision_pairs = 0;
	// While callbacks run.
	bool flushing_queries = false;

	StepperSW *stepper = nullptr;
	PhysicsDirectBodyStateSW *direct_state = nullptr;
	Set<SpaceSW *, CreationOrder> active_spaces;

	RID_Owner<ShapeSW> shape_owner;
	RID_Owner<SpaceSW> space_owner;
	RID_Owner<AreaSW> area_owner;
	RID_Owner<BodySW> body_owner;
	RID_Owner<JointSW> joint_owner;

	template <typename T>
	static RID _register(RID_Owner<T> &r_owner, T *p_object) {
		const RID rid = r_owner.make_rid(p_object);
		p_object->set_self(rid);
		return rid;
	}
	// Threads that load scenes needn't wait for the step.
	template <typename T>
	GuardedRecord<T> _guard(T *p_object) const {
		return { p_object, p_object && p_object->get_space() ? &CollisionObjectSW::lock : nullptr };
	}
	GuardedRecord<SpaceSW> _guard(SpaceSW *p_space) const { return { p_space, &CollisionObjectSW::lock }; }
	// The area, or the default area of a space.
	AreaSW *_get_area_or_default(const RID &p_area) const;
	// When a joint no longer keeps two bodies from colliding, another one may.
	void _renew_joint_exceptions(const BodySW *p_body_a, const BodySW *p_body_b);
	bool _find_joint_bodies(RID p_body_a, RID p_body_b, BodySW *&r_body_a, BodySW *&r_body_b) const;

public:
	static PhysicsServerSW *singleton;

	// Contacts that the narrow phase finds, as pairs of points: the deepest ones when there are too many.
	struct ContactPairCollector {
		int max = 0;
		int amount = 0;
		// Holds twice as many points as there may be pairs.
		Vector3 *ptr = nullptr;
	};
	// Takes a `ContactPairCollector` as user data.
	static void collect_contact_pair(const Vector3 &p_point_A, const Vector3 &p_point_B, const Vector3 &, void *p_userdata);

	PhysicsServerSW();
	// Frees what is left.
	~PhysicsServerSW() override;

	// Shapes.
	RID shape_create(ShapeType p_type) override;
	void shape_set_data(RID p_shape, const Variant &p_data) override;
	void shape_set_custom_solver_bias(RID p_shape, real_t p_bias) override;
	ShapeType shape_get_type(RID p_shape) const override;
	Variant shape_get_data(RID p_shape) const override;
	void shape_set_margin(RID p_shape, real_t p_margin) override {}
	real_t shape_get_margin(RID p_shape) const override { return 0; }
	real_t shape_get_custom_solver_bias(RID p_shape) const override;

	// Spaces.
	RID space_create() override;
	void space_set_active(RID p_space, bool p_active) override;
	bool space_is_active(RID p_space) const override;
	void space_set_param(RID p_space, SpaceParameter p_param, real_t p_value) override;
	real_t space_get_param(RID p_space, SpaceParameter p_param) const override;
	PhysicsDirectSpaceState *space_get_direct_state(RID p_space) override;
	void space_set_debug_contacts(RID p_space, int p_max_contacts) override;
	Vector<Vector3> space_get_contacts(RID p_space) const override;
	int space_get_contact_count(RID p_space) const override;

	// Areas. Those that read or write parameters or the instance id also take a space, for its default area.
	RID area_create() override;
	void area_set_space(RID p_area, RID p_space) override;
	RID area_get_space(RID p_area) const override;
	void area_set_space_override_mode(RID p_area, AreaSpaceOverrideMode p_mode) override;
	AreaSpaceOverrideMode area_get_space_override_mode(RID p_area) const override;
	void area_add_shape(RID p_area, RID p_shape, const Transform &p_transform, bool p_disabled) override;
	void area_set_shape(RID p_area, int p_shape_idx, RID p_shape) override;
	void area_set_shape_transform(RID p_area, int p_shape_idx, const Transform &p_transform) override;
	int area_get_shape_count(RID p_area) const override;
	RID area_get_shape(RID p_area, int p_shape_idx) const override;
	Transform area_get_shape_transform(RID p_area, int p_shape_idx) const override;
	void area_remove_shape(RID p_area, int p_shape_idx) override;
	void area_clear_shapes(RID p_area) override;
	void area_set_shape_disabled(RID p_area, int p_shape_idx, bool p_disabled) override;
	void area_attach_object_instance_id(RID p_area, ObjectID p_id) override;
	ObjectID area_get_object_instance_id(RID p_area) const override;
	void area_set_param(RID p_area, AreaParameter p_param, const Variant &p_value) override;
	void area_set_transform(RID p_area, const Transform &p_transform) override;
	Variant area_get_param(RID p_area, AreaParameter p_param) const override;
	Transform area_get_transform(RID p_area) const override;
	void area_set_collision_mask(RID p_area, uint32_t p_mask) override;
	void area_set_collision_layer(RID p_area, uint32_t p_layer) override;
	void area_set_monitorable(RID p_area, bool p_monitorable) override;
	void area_set_monitor_callback(RID p_area, Object *p_receiver, const StringName &p_method) override;
	void area_set_area_monitor_callback(RID p_area, Object *p_receiver, const StringName &p_method) override;
	void area_set_ray_pickable(RID p_area, bool p_enable) override;
	bool area_is_ray_pickable(RID p_area) const override;

	// Bodies.
	RID body_create(BodyMode p_mode, bool p_init_sleeping) override;
	void body_set_space(RID p_body, RID p_space) override;
	RID body_get_space(RID p_body) const override;
	void body_set_mode(RID p_body, BodyMode p_mode) override;
	BodyMode body_get_mode(RID p_body) const override;
	void body_add_shape(RID p_body, RID p_shape, const Transform &p_transform, bool p_disabled) override;
	void body_set_shape(RID p_body, int p_shape_idx, RID p_shape) override;
	void body_set_shape_transform(RID p_body, int p_shape_idx, const Transform &p_transform) override;
	int body_get_shape_count(RID p_body) const override;
	RID body_get_shape(RID p_body, int p_shape_idx) const override;
	Transform body_get_shape_transform(RID p_body, int p_shape_idx) const override;
	void body_remove_shape(RID p_body, int p_shape_idx) override;
	void body_clear_shapes(RID p_body) override;
	void body_set_shape_disabled(RID p_body, int p_shape_idx, bool p_disabled) override;
	void body_attach_object_instance_id(RID p_body, ObjectID p_id) override;
	ObjectID body_get_object_instance_id(RID p_body) const override;
	void body_set_enable_continuous_collision_detection(RID p_body, bool p_enable) override;
	bool body_is_continuous_collision_detection_enabled(RID p_body) const override;
	void body_set_collision_layer(RID p_body, uint32_t p_layer) override;
	uint32_t body_get_collision_layer(RID p_body) const override;
	void body_set_collision_mask(RID p_body, uint32_t p_mask) override;
	uint32_t body_get_collision_mask(RID p_body) const override;
	void body_set_user_flags(RID p_body, uint32_t p_flags) override {}
	uint32_t body_get_user_flags(RID p_body) const override { return 0; }
	void body_set_param(RID p_body, BodyParameter p_param, real_t p_value) override;
	real_t body_get_param(RID p_body, BodyParameter p_param) const override;
	void body_set_kinematic_safe_margin(RID p_body, real_t p_margin) override;
	real_t body_get_kinematic_safe_margin(RID p_body) const override;
	void body_set_state(RID p_body, BodyState p_state, const Variant &p_value) override;
	Variant body_get_state(RID p_body, BodyState p_state) const override;
	void body_set_applied_force(RID p_body, const Vector3 &p_force) override;
	Vector3 body_get_applied_force(RID p_body) const override;
	void body_set_applied_torque(RID p_body, const Vector3 &p_torque) override;
	Vector3 body_get_applied_torque(RID p_body) const override;
	void body_add_central_force(RID p_body, const Vector3 &p_force) override;
	void body_add_force(RID p_body, const Vector3 &p_force, const Vector3 &p_position) override;
	void body_add_torque(RID p_body, const Vector3 &p_torque) override;
	void body_apply_central_impulse(RID p_body, const Vector3 &p_impulse) override;
	void body_apply_impulse(RID p_body, const Vector3 &p_position, const Vector3 &p_impulse) override;
	void body_apply_torque_impulse(RID p_body, const Vector3 &p_impulse) override;
	void body_set_axis_velocity(RID p_body, const Vector3 &p_axis_velocity) override;
	void body_set_axis_lock(RID p_body, BodyAxis p_axis, bool p_lock) override;
	bool body_is_axis_locked(RID p_body, BodyAxis p_axis) const override;
	void body_add_collision_exception(RID p_body, RID p_excepted_body) override;
	void body_remove_collision_exception(RID p_body, RID p_excepted_body) override;
	void body_get_collision_exceptions(RID p_body, List<RID> *r_exceptions) const override;
	void body_set_max_contacts_reported(RID p_body, int p_amount) override;
	int body_get_max_contacts_reported(RID p_body) const override;
	void body_set_contacts_reported_depth_threshold(RID p_body, real_t p_threshold) override {}
	real_t body_get_contacts_reported_depth_threshold(RID p_body) const override { return 0; }
	void body_set_omit_force_integration(RID p_body, bool p_enable) override;
	bool body_is_omitting_force_integration(RID p_body) const override;
	void body_set_force_integration_callback(
			RID p_body, Object *p_receiver, const StringName &p_method, const Variant &p_userdata) override;
	void body_set_ray_pickable(RID p_body, bool p_enable) override;
	bool body_is_ray_pickable(RID p_body) const override;
	PhysicsDirectBodyState *body_get_direct_state(RID p_body) override;
	bool body_test_motion(RID p_body, const Transform &p_from, const Vector3 &p_motion, bool p_infinite_inertia, MotionResult *r_result,
			bool p_exclude_raycast_shapes) override;
	int body_test_ray_separation(RID p_body, const Transform &p_transform, bool p_infinite_inertia, Vector3 &r_recover_motion,
			SeparationResult *r_results, int p_result_max, real_t p_margin) override;

	// Soft bodies are not simulated.
	RID soft_body_create(bool p_init_sleeping) override { return RID(); }
	void soft_body_update_visual_server(RID p_body, SoftBodyVisualServerHandler *p_handler) override {}
	void soft_body_set_space(RID p_body, RID p_space) override {}
	RID soft_body_get_space(RID p_body) const override { return RID(); }
	void soft_body_set_mesh(RID p_body, const Ref<Reference> &p_mesh) override {}
	void soft_body_set_collision_layer(RID p_body, uint32_t p_layer) override {}
	uint32_t soft_body_get_collision_layer(RID p_body) const override { return 0; }
	void soft_body_set_collision_mask(RID p_body, uint32_t p_mask) override {}
	uint32_t soft_body_get_collision_mask(RID p_body) const override { return 0; }
	void soft_body_add_collision_exception(RID p_body, RID p_excepted_body) override {}
	void soft_body_remove_collision_exception(RID p_body, RID p_excepted_body) override {}
	void soft_body_get_collision_exceptions(RID p_body, List<RID> *r_exceptions) const override {}
	void soft_body_set_state(RID p_body, BodyState p_state, const Variant &p_value) override {}
	Variant soft_body_get_state(RID p_body, BodyState p_state) const override { return Variant(); }
	void soft_body_set_transform(RID p_body, const Transform &p_transform) override {}
	Vector3 soft_body_get_vertex_position(RID p_body, int p_vertex_index) const override { return Vector3(); }
	void soft_body_set_ray_pickable(RID p_body, bool p_enable) override {}
	bool soft_body_is_ray_pickable(RID p_body) const override { return false; }
	void soft_body_set_simulation_precision(RID p_body, int p_precision) override {}
	int soft_body_get_simulation_precision(RID p_body) const override { return 0; }
	void soft_body_set_total_mass(RID p_body, real_t p_total_mass) override {}
	real_t soft_body_get_total_mass(RID p_body) const override { return 0; }
	void soft_body_set_linear_stiffness(RID p_body, real_t p_stiffness) override {}
	real_t soft_body_get_linear_stiffness(RID p_body) const override { return 0; }
	void soft_body_set_areaAngular_stiffness(RID p_body, real_t p_stiffness) override {}
	real_t soft_body_get_areaAngular_stiffness(RID p_body) const override { return 0; }
	void soft_body_set_volume_stiffness(RID p_body, real_t p_stiffness) override {}
	real_t soft_body_get_volume_stiffness(RID p_body) const override { return 0; }
	void soft_body_set_pressure_coefficient(RID p_body, real_t p_coefficient) override {}
	real_t soft_body_get_pressure_coefficient(RID p_body) const override { return 0; }
	void soft_body_set_pose_matching_coefficient(RID p_body, real_t p_coefficient) override {}
	real_t soft_body_get_pose_matching_coefficient(RID p_body) const override { return 0; }
	void soft_body_set_damping_coefficient(RID p_body, real_t p_coefficient) override {}
	real_t soft_body_get_damping_coefficient(RID p_body) const override { return 0; }
	void soft_body_set_drag_coefficient(RID p_body, real_t p_coefficient) override {}
	real_t soft_body_get_drag_coefficient(RID p_body) const override { return 0; }
	void soft_body_move_point(RID p_body, int p_point_index, const Vector3 &p_global_position) override {}
	Vector3 soft_body_get_point_global_position(RID p_body, int p_point_index) const override { return Vector3(); }
	Vector3 soft_body_get_point_offset(RID p_body, int p_point_index) const override { return Vector3(); }
	void soft_body_remove_all_pinned_points(RID p_body) override {}
	void soft_body_pin_point(RID p_body, int p_point_index, bool p_pin) override {}
	bool soft_body_is_point_pinned(RID p_body, int p_point_index) const override { return false; }

	// Joints: physics_server_sw_joints.cpp.
	JointType joint_get_type(RID p_joint) const override;
	void joint_set_solver_priority(RID p_joint, int p_priority) override;
	int joint_get_solver_priority(RID p_joint) const override;
	void joint_disable_collisions_between_bodies(RID p_joint, bool p_disable) override;
	bool joint_is_disabled_collisions_between_bodies(RID p_joint) const override;
	RID joint_create_pin(RID p_body_A, const Vector3 &p_local_A, RID p_body_B, const Vector3 &p_local_B) override;
	void pin_joint_set_param(RID p_joint, PinJointParam p_param, real_t p_value) override;
	real_t pin_joint_get_param(RID p_joint, PinJointParam p_param) const override;
	void pin_joint_set_local_a(RID p_joint, const Vector3 &p_local_A) override;
	Vector3 pin_joint_get_local_a(RID p_joint) const override;
	void pin_joint_set_local_b(RID p_joint, const Vector3 &p_local_B) override;
	Vector3 pin_joint_get_local_b(RID p_joint) const override;
	RID joint_create_hinge(RID p_body_A, const Transform &p_hinge_A, RID p_body_B, const Transform &p_hinge_B) override;
	RID joint_create_hinge_simple(RID p_body_A, const Vector3 &p_pivot_A, const Vector3 &p_axis_A, RID p_body_B, const Vector3 &p_pivot_B,
			const Vector3 &p_axis_B) override;
	void hinge_joint_set_param(RID p_joint, HingeJointParam p_param, real_t p_value) override;
	real_t hinge_joint_get_param(RID p_joint, HingeJointParam p_param) const override;
	void hinge_joint_set_flag(RID p_joint, HingeJointFlag p_flag, bool p_enabled) override;
	bool hinge_joint_get_flag(RID p_joint, HingeJointFlag p_flag) const override;
	RID joint_create_slider(RID p_body_A, const Transform &p_local_ref_A, RID p_body_B, const Transform &p_local_ref_B) override;
	void slider_joint_set_param(RID p_joint, SliderJointParam p_param, real_t p_value) override;
	real_t slider_joint_get_param(RID p_joint, SliderJointParam p_param) const override;
	RID joint_create_cone_twist(RID p_body_A, const Transform &p_local_ref_A, RID p_body_B, const Transform &p_local_ref_B) override;
	void cone_twist_joint_set_param(RID p_joint, ConeTwistJointParam p_param, real_t p_value) override;
	real_t cone_twist_joint_get_param(RID p_joint, ConeTwistJointParam p_param) const override;
	RID joint_create_generic_6dof(RID p_body_A, const Transform &p_local_ref_A, RID p_body_B, const Transform &p_local_ref_B) override;
	void generic_6dof_joint_set_param(RID p_joint, Vector3::Axis p_axis, G6DOFJointAxisParam p_param, real_t p_value) override;
	real_t generic_6dof_joint_get_param(RID p_joint, Vector3::Axis p_axis, G6DOFJointAxisParam p_param) override;
	void generic_6dof_joint_set_flag(RID p_joint, Vector3::Axis p_axis, G6DOFJointAxisFlag p_flag, bool p_enable) override;
	bool generic_6dof_joint_get_flag(RID p_joint, Vector3::Axis p_axis, G6DOFJointAxisFlag p_flag) override;

	void free(RID p_rid) override;
	void set_active(bool p_active) override { active = p_active; }
	void init() override;
	void step(real_t p_step) override;
	void flush_queries() override;
	void finish() override;
	bool is_flushing_queries() const override { return flushing_queries; }
	int get_process_info(ProcessInfo p_process_info) override;
};
