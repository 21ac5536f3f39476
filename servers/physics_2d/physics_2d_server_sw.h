// The built-in 2D physics engine behind the interface: it owns every shape, space, area, body and joint, and steps the active spaces.
//
// One thread runs it: the main thread, or that of the wrapper around it. Others may use the direct states of spaces meanwhile. During
// `flush_queries` the receivers of bodies and areas may free anything; the records of bodies, areas and spaces are then deleted when all
// receivers have been called.
#pragma once

#include "core/containers/set.h"
#include "servers/physics_2d/joints_2d_sw.h"
#include "servers/physics_2d/physics_2d_direct_body_state_sw.h"
#include "servers/physics_2d/space_2d_sw.h"
#include "servers/physics_2d/step_2d_sw.h"
#include "servers/physics_common/guarded_record.h"
#include "servers/physics_common/physics_shared.h"

// Collects the contacts of one or more collision tests. When it is full, the deepest stay.
struct ShapeContactBuffer {
	// Lets through only contacts that push this way; (0, 0) lets all through.
	Vector2 one_way_dir;
	// Deeper contacts are refused too; from 1e21 on there is no limit.
	real_t one_way_depth = 0;
	int capacity = 0;
	int count = 0;
	// Contacts that were stored, those in the place of others included.
	int accepted = 0;
	int rejected_by_direction = 0;
	// Point on A, then point on B, of each contact: twice the capacity.
	Vector2 *pairs = nullptr;
};

class Physics2DServerSW : public Physics2DServer {
	OBJECT_CLASS(Physics2DServerSW, Physics2DServer)

	struct CreationOrder {
		bool operator()(const Space2DSW *p_a, const Space2DSW *p_b) const { return p_a->get_self() < p_b->get_self(); }
	};

	// Held by whatever changes a space or asks. Queries bring the shapes of all spaces up to date.
	const MainFirstMutex mutex{};
	bool active = true;
	int iterations = 8;
	// Between `sync` and `end_sync`, when the scene may look into the spaces.
	bool doing_sync = false;
	const bool using_threads;
	bool flushing_queries = false;
	// Of the last step; any thread may ask for them.
	std::atomic<int> island_count = 0;
	std::atomic<int> active_object_count = 0;
	std::atomic<int> collision_pair_count = 0;

	StepSolver2DSW *stepper = nullptr;
	Physics2DDirectBodyStateSW *direct_state = nullptr;
	Set<Space2DSW *, CreationOrder> active_spaces;
	LocalVector<Space2DSW *> flushed_spaces;
	// Freed while queries are flushed.
	LocalVector<RID_Data *> freed_records;

	mutable RID_Owner<Shape2DSW> shapes;
	mutable RID_Owner<Space2DSW> spaces;
	mutable RID_Owner<Area2DSW> areas;
	mutable RID_Owner<Body2DSW> bodies;
	mutable RID_Owner<Joint2DSW> joints;

	template <typename T>
	RID _create_shape();
	template <typename T>
	static RID _register(RID_Owner<T> &p_owner, T *p_record) {
		const RID rid = p_owner.make_rid(p_record);
		p_record->set_self(rid);
		return rid;
	}
	RID _register_joint(Joint2DSW *p_joint);
	void _delete_after_flush(RID_Data *p_record);
	template <typename T>
	GuardedRecord<T> _guard(T *p_record) const {
		return { p_record, &mutex };
	}
	// The area, or the default area of a space.
	Area2DSW *_get_area_or_default(const RID &p_area) const;
	// Brings a body's shapes and inertia up to what was last set.
	void _update_body(Body2DSW *p_body);

public:
	static inline Physics2DServerSW *current = nullptr;

	const MainFirstMutex &get_lock() const { return mutex; }

	// Objects whose shapes changed since the last step.
	SelfList<CollisionObject2DSW>::List pending_shape_updates;
	// Before whatever needs the shapes as they are now.
	void flush_pending_shape_updates();

	// For the space queries; null with a report when there is no such shape.
	Shape2DSW *get_shape(RID p_shape) const { return shapes.get(p_shape); }
	// Null when there is none.
	Body2DSW *find_body(RID p_body) const { return bodies.owns(p_body) ? bodies.getornull(p_body) : nullptr; }
	real_t get_last_step() const { return direct_state ? direct_state->step : 0; }

	// A callback of the collision solver; the user data is a `ShapeContactBuffer`.
	static void shape_contact_callback(const Vector2 &p_point_a, const Vector2 &p_point_b, void *p_userdata);

	Physics2DServerSW();

	RID line_shape_create() override;
	RID ray_shape_create() override;
	RID segment_shape_create() override;
	RID circle_shape_create() override;
	RID rectangle_shape_create() override;
	RID capsule_shape_create() override;
	RID convex_polygon_shape_create() override;
	RID concave_polygon_shape_create() override;
	void shape_set_data(RID p_shape, const Variant &p_data) override;
	void shape_set_custom_solver_bias(RID p_shape, real_t p_bias) override;
	ShapeType shape_get_type(RID p_shape) const override;
	Variant shape_get_data(RID p_shape) const override;
	real_t shape_get_custom_solver_bias(RID p_shape) const override;
	bool shape_collide(RID p_shape_a, const Transform2D &p_xform_a, const Vector2 &p_motion_a, RID p_shape_b, const Transform2D &p_xform_b,
			const Vector2 &p_motion_b, Vector2 *r_results, int p_result_max, int &r_result_count) override;

	RID space_create() override;
	void space_set_active(RID p_space, bool p_active) override;
	bool space_is_active(RID p_space) const override;
	void space_set_param(RID p_space, SpaceParameter p_param, real_t p_value) override;
	real_t space_get_param(RID p_space, SpaceParameter p_param) const override;
	Physics2DDirectSpaceState *space_get_direct_state(RID p_space) override;
	void space_set_debug_contacts(RID p_space, int p_max_contacts) override;
	Vector<Vector2> space_get_contacts(RID p_space) const override;
	int space_get_contact_count(RID p_space) const override;

	RID area_create() override;
	void area_set_space(RID p_area, RID p_space) override;
	RID area_get_space(RID p_area) const override;
	void area_set_space_override_mode(RID p_area, AreaSpaceOverrideMode p_mode) override;
	AreaSpaceOverrideMode area_get_space_override_mode(RID p_area) const override;
	void area_add_shape(RID p_area, RID p_shape, const Transform2D &p_transform, bool p_disabled) override;
	void area_set_shape(RID p_area, int p_shape_idx, RID p_shape) override;
	void area_set_shape_transform(RID p_area, int p_shape_idx, const Transform2D &p_transform) override;
	int area_get_shape_count(RID p_area) const override;
	RID area_get_shape(RID p_area, int p_shape_idx) const override;
	Transform2D area_get_shape_transform(RID p_area, int p_shape_idx) const override;
	void area_remove_shape(RID p_area, int p_shape_idx) override;
	void area_clear_shapes(RID p_area) override;
	void area_set_shape_disabled(RID p_area, int p_shape, bool p_disabled) override;
	void area_attach_object_instance_id(RID p_area, ObjectID p_id) override;
	ObjectID area_get_object_instance_id(RID p_area) const override;
	void area_attach_canvas_instance_id(RID p_area, ObjectID p_id) override;
	ObjectID area_get_canvas_instance_id(RID p_area) const override;
	void area_set_param(RID p_area, AreaParameter p_param, const Variant &p_value) override;
	void area_set_transform(RID p_area, const Transform2D &p_transform) override;
	Variant area_get_param(RID p_area, AreaParameter p_param) const override;
	Transform2D area_get_transform(RID p_area) const override;
	void area_set_collision_mask(RID p_area, uint32_t p_mask) override;
	void area_set_collision_layer(RID p_area, uint32_t p_layer) override;
	void area_set_monitorable(RID p_area, bool p_monitorable) override;
	void area_set_pickable(RID p_area, bool p_pickable) override;
	void area_set_monitor_callback(RID p_area, Object *p_receiver, const StringName &p_method) override;
	void area_set_area_monitor_callback(RID p_area, Object *p_receiver, const StringName &p_method) override;

	RID body_create() override;
	void body_set_space(RID p_body, RID p_space) override;
	RID body_get_space(RID p_body) const override;
	void body_set_mode(RID p_body, BodyMode p_mode) override;
	BodyMode body_get_mode(RID p_body) const override;
	void body_add_shape(RID p_body, RID p_shape, const Transform2D &p_transform, bool p_disabled) override;
	void body_set_shape(RID p_body, int p_shape_idx, RID p_shape) override;
	void body_set_shape_transform(RID p_body, int p_shape_idx, const Transform2D &p_transform) override;
	void body_set_shape_metadata(RID p_body, int p_shape_idx, const Variant &p_metadata) override;
	int body_get_shape_count(RID p_body) const override;
	RID body_get_shape(RID p_body, int p_shape_idx) const override;
	Transform2D body_get_shape_transform(RID p_body, int p_shape_idx) const override;
	Variant body_get_shape_metadata(RID p_body, int p_shape_idx) const override;
	void body_set_shape_disabled(RID p_body, int p_shape_idx, bool p_disabled) override;
	void body_set_shape_as_one_way_collision(RID p_body, int p_shape_idx, bool p_enable, real_t p_margin) override;
	void body_remove_shape(RID p_body, int p_shape_idx) override;
	void body_clear_shapes(RID p_body) override;
	void body_attach_object_instance_id(RID p_body, ObjectID p_id) override;
	ObjectID body_get_object_instance_id(RID p_body) const override;
	void body_attach_canvas_instance_id(RID p_body, ObjectID p_id) override;
	ObjectID body_get_canvas_instance_id(RID p_body) const override;
	void body_set_continuous_collision_detection_mode(RID p_body, CCDMode p_mode) override;
	CCDMode body_get_continuous_collision_detection_mode(RID p_body) const override;
	void body_set_collision_layer(RID p_body, uint32_t p_layer) override;
	uint32_t body_get_collision_layer(RID p_body) const override;
	void body_set_collision_mask(RID p_body, uint32_t p_mask) override;
	uint32_t body_get_collision_mask(RID p_body) const override;
	void body_set_param(RID p_body, BodyParameter p_param, real_t p_value) override;
	real_t body_get_param(RID p_body, BodyParameter p_param) const override;
	void body_set_state(RID p_body, BodyState p_state, const Variant &p_value) override;
	Variant body_get_state(RID p_body, BodyState p_state) const override;
	void body_set_applied_force(RID p_body, const Vector2 &p_force) override;
	Vector2 body_get_applied_force(RID p_body) const override;
	void body_set_applied_torque(RID p_body, real_t p_torque) override;
	real_t body_get_applied_torque(RID p_body) const override;
	void body_add_central_force(RID p_body, const Vector2 &p_force) override;
	void body_add_force(RID p_body, const Vector2 &p_offset, const Vector2 &p_force) override;
	void body_add_torque(RID p_body, real_t p_torque) override;
	void body_apply_central_impulse(RID p_body, const Vector2 &p_impulse) override;
	void body_apply_torque_impulse(RID p_body, real_t p_impulse) override;
	void body_apply_impulse(RID p_body, const Vector2 &p_position, const Vector2 &p_impulse) override;
	void body_set_axis_velocity(RID p_body, const Vector2 &p_axis_velocity) override;
	void body_add_collision_exception(RID p_body, RID p_excepted_body) override;
	void body_remove_collision_exception(RID p_body, RID p_excepted_body) override;
	void body_get_collision_exceptions(RID p_body, List<RID> *r_exceptions) const override;
	void body_set_max_contacts_reported(RID p_body, int p_amount) override;
	int body_get_max_contacts_reported(RID p_body) const override;
	void body_set_contacts_reported_depth_threshold(RID p_body, real_t p_threshold) override;
	real_t body_get_contacts_reported_depth_threshold(RID p_body) const override;
	void body_set_omit_force_integration(RID p_body, bool p_enable) override;
	bool body_is_omitting_force_integration(RID p_body) const override;
	void body_set_force_integration_callback(
			RID p_body, Object *p_receiver, const StringName &p_method, const Variant &p_userdata) override;
	bool body_collide_shape(RID p_body, int p_body_shape, RID p_shape, const Transform2D &p_shape_xform, const Vector2 &p_motion,
			Vector2 *r_results, int p_result_max, int &r_result_count) override;
	void body_set_pickable(RID p_body, bool p_pickable) override;
	Physics2DDirectBodyState *body_get_direct_state(RID p_body) override;
	bool body_test_motion(RID p_body, const Transform2D &p_from, const Vector2 &p_motion, bool p_infinite_inertia, real_t p_margin,
			MotionResult *r_result, bool p_exclude_ray_shapes) override;
	int body_test_ray_separation(RID p_body, const Transform2D &p_transform, bool p_infinite_inertia, Vector2 &r_recover_motion,
			SeparationResult *r_results, int p_result_max, real_t p_margin) override;

	void joint_set_param(RID p_joint, JointParam p_param, real_t p_value) override;
	real_t joint_get_param(RID p_joint, JointParam p_param) const override;
	void joint_disable_collisions_between_bodies(RID p_joint, bool p_disable) override;
	bool joint_is_disabled_collisions_between_bodies(RID p_joint) const override;
	RID pin_joint_create(const Vector2 &p_anchor, RID p_body_a, RID p_body_b) override;
	RID groove_joint_create(
			const Vector2 &p_groove1_a, const Vector2 &p_groove2_a, const Vector2 &p_anchor_b, RID p_body_a, RID p_body_b) override;
	RID damped_spring_joint_create(const Vector2 &p_anchor_a, const Vector2 &p_anchor_b, RID p_body_a, RID p_body_b) override;
	void pin_joint_set_param(RID p_joint, int p_param, real_t p_value) override;
	real_t pin_joint_get_param(RID p_joint, int p_param) const override;
	void damped_string_joint_set_param(RID p_joint, DampedStringParam p_param, real_t p_value) override;
	real_t damped_string_joint_get_param(RID p_joint, DampedStringParam p_param) const override;
	JointType joint_get_type(RID p_joint) const override;

	void free(RID p_rid) override;
	void set_active(bool p_active) override;
	void init() override;
	void step(real_t p_step) override;
	void sync() override;
	void flush_queries() override;
	void end_sync() override;
	void finish() override;
	bool is_flushing_queries() const override;
	int get_process_info(ProcessInfo p_process_info) override;
};
