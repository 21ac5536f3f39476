// Lets any thread call a 2D physics server. One thread at a time has the server and calls it directly; calls of the others go through
// a queue to that thread. What changes something returns at once, what asks for something waits for the answer.
//
// Without a thread of its own the server belongs to the main thread, which runs the queue before its next call and before each step. With a
// thread of its own the server is stepped while the main thread goes on with the frame; from `sync` to `end_sync` it belongs to the main
// thread. While that has the server and waits for another thread, it runs the queue, too.
#pragma once

#include "core/base/command_queue_mt.h"
#include "core/base/thread.h"
#include "servers/physics_2d/physics_2d_server.h"

class Physics2DServerWrapMT : public Physics2DServer {
	// For calls of the main thread that can't go through the queue: the server's thread stands still as long as this lives.
	class Hold {
		const Physics2DServerWrapMT *wrapper;

	public:
		explicit Hold(const Physics2DServerWrapMT *p_wrapper) : wrapper(p_wrapper->_is_direct() ? nullptr : p_wrapper) {
			if (wrapper) {
				wrapper->_take_server();
			}
		}
		~Hold() {
			if (wrapper) {
				wrapper->_give_back_server();
			}
		}
		Hold(const Hold &) = delete;
		Hold &operator=(const Hold &) = delete;
	};

	// Counts the calls under way on other threads: `finish` answers them all.
	class Caller {
		std::atomic<int> &count;

	public:
		explicit Caller(std::atomic<int> &p_count) : count(p_count) { ++count; }
		~Caller() { --count; }
		Caller(const Caller &) = delete;
		Caller &operator=(const Caller &) = delete;
	};

	Physics2DServer *const wrapped_server;
	const bool own_thread;
	const Thread::ID main_thread;
	// The one that has the server.
	std::atomic<Thread::ID> direct_thread;
	Thread physics_thread;
	Semaphore thread_ready;
	// Only the physics thread's.
	bool exit_requested = false;
	mutable bool is_hold_requested = false;

	mutable CommandQueueMT queue;
	mutable std::atomic<int> caller_count = 0;
	std::atomic<bool> is_finished = false;
	std::atomic<bool> is_flushing = false;
	// Set after a change was put into the queue, cleared before the main thread empties it.
	mutable std::atomic<bool> has_changes = false;

	mutable Semaphore held;
	mutable Semaphore released;
	bool is_main_thread_in = false;

	bool _is_direct() const {
		if (Thread::get_caller_id() != direct_thread.load(std::memory_order_acquire)) {
			return false;
		}
		// What another thread has made and handed over is to be as that one left it.
		if (has_changes.load(std::memory_order_relaxed) && (!own_thread || is_main_thread_in) && !is_flushing) {
			has_changes = false;
			queue.flush_all();
		}
		return true;
	}
	static void _answer_others(void *p_self);
	// Main thread only.
	void _take_server() const;
	void _give_back_server() const { released.post(); }
	void _request_hold() { is_hold_requested = true; }
	void _run_thread();
	void _request_exit() { exit_requested = true; }

	template <typename T, typename M, typename... A>
	void _send_to(T *p_target, M p_method, const A &...p_args) {
		if (_is_direct()) {
			(p_target->*p_method)(p_args...);
			return;
		}
		const Caller caller(caller_count);
		FAIL_IF(is_finished);
		queue.push(p_target, p_method, p_args...);
		has_changes = true;
	}
	template <typename M, typename... A>
	void _send(M p_method, const A &...p_args) {
		_send_to(wrapped_server, p_method, p_args...);
	}

	template <typename R, typename M, typename... A>
	R _ask_through_queue(M p_method, const A &...p_args) const {
		const Caller caller(caller_count);
		if constexpr (std::is_void_v<R>) {
			FAIL_IF(is_finished);
			queue.push_and_sync(wrapped_server, p_method, p_args...);
		} else {
			R result = R();
			FAIL_IF_V(is_finished, result);
			queue.push_and_ret(wrapped_server, p_method, &result, p_args...);
			return result;
		}
	}
	template <typename R, typename... P, typename... A>
	R _ask(R (Physics2DServer::*p_method)(P...), const A &...p_args) const {
		return _is_direct() ? (wrapped_server->*p_method)(p_args...) : _ask_through_queue<R>(p_method, p_args...);
	}
	template <typename R, typename... P, typename... A>
	R _ask(R (Physics2DServer::*p_method)(P...) const, const A &...p_args) const {
		return _is_direct() ? (wrapped_server->*p_method)(p_args...) : _ask_through_queue<R>(p_method, p_args...);
	}

	// Receivers may be gone when their turn comes, so the queue carries their ids.
	void _set_monitor_callback(RID p_area, ObjectID p_receiver, const StringName &p_method);
	void _set_area_monitor_callback(RID p_area, ObjectID p_receiver, const StringName &p_method);
	void _set_force_integration_callback(RID p_body, ObjectID p_receiver, const StringName &p_method, const Variant &p_userdata);
	// Fills what belongs to a thread that waits for it.
	bool _collide_body_shape(RID p_body, int p_body_shape, RID p_shape, const Transform2D &p_shape_xform, const Vector2 &p_motion,
			Vector2 *r_results, int p_result_max, int *r_result_count) {
		return wrapped_server->body_collide_shape(
				p_body, p_body_shape, p_shape, p_shape_xform, p_motion, r_results, p_result_max, *r_result_count);
	}

public:
	// Takes the server over.
	Physics2DServerWrapMT(Physics2DServer *p_wrapped_server, bool p_own_thread);
	~Physics2DServerWrapMT() override;

	// New things are nobody else's yet, so any thread may make them at once.
	RID line_shape_create() override { return wrapped_server->line_shape_create(); }
	RID ray_shape_create() override { return wrapped_server->ray_shape_create(); }
	RID segment_shape_create() override { return wrapped_server->segment_shape_create(); }
	RID circle_shape_create() override { return wrapped_server->circle_shape_create(); }
	RID rectangle_shape_create() override { return wrapped_server->rectangle_shape_create(); }
	RID capsule_shape_create() override { return wrapped_server->capsule_shape_create(); }
	RID convex_polygon_shape_create() override { return wrapped_server->convex_polygon_shape_create(); }
	RID concave_polygon_shape_create() override { return wrapped_server->concave_polygon_shape_create(); }
	RID space_create() override { return wrapped_server->space_create(); }
	RID area_create() override { return wrapped_server->area_create(); }
	RID body_create() override { return wrapped_server->body_create(); }

	// Changes.
	void shape_set_data(RID p_shape, const Variant &p_data) override { _send(&Physics2DServer::shape_set_data, p_shape, p_data); }
	void shape_set_custom_solver_bias(RID p_shape, real_t p_bias) override {
		_send(&Physics2DServer::shape_set_custom_solver_bias, p_shape, p_bias);
	}
	void space_set_active(RID p_space, bool p_active) override { _send(&Physics2DServer::space_set_active, p_space, p_active); }
	void space_set_param(RID p_space, SpaceParameter p_param, real_t p_value) override {
		_send(&Physics2DServer::space_set_param, p_space, p_param, p_value);
	}
	void space_set_debug_contacts(RID p_space, int p_max_contacts) override {
		_send(&Physics2DServer::space_set_debug_contacts, p_space, p_max_contacts);
	}
	void area_set_space(RID p_area, RID p_space) override { _send(&Physics2DServer::area_set_space, p_area, p_space); }
	void area_set_space_override_mode(RID p_area, AreaSpaceOverrideMode p_mode) override {
		_send(&Physics2DServer::area_set_space_override_mode, p_area, p_mode);
	}
	void area_add_shape(RID p_area, RID p_shape, const Transform2D &p_transform, bool p_disabled) override {
		_send(&Physics2DServer::area_add_shape, p_area, p_shape, p_transform, p_disabled);
	}
	void area_set_shape(RID p_area, int p_shape_idx, RID p_shape) override {
		_send(&Physics2DServer::area_set_shape, p_area, p_shape_idx, p_shape);
	}
	void area_set_shape_transform(RID p_area, int p_shape_idx, const Transform2D &p_transform) override {
		_send(&Physics2DServer::area_set_shape_transform, p_area, p_shape_idx, p_transform);
	}
	void area_remove_shape(RID p_area, int p_shape_idx) override { _send(&Physics2DServer::area_remove_shape, p_area, p_shape_idx); }
	void area_clear_shapes(RID p_area) override { _send(&Physics2DServer::area_clear_shapes, p_area); }
	void area_set_shape_disabled(RID p_area, int p_shape_idx, bool p_disabled) override {
		_send(&Physics2DServer::area_set_shape_disabled, p_area, p_shape_idx, p_disabled);
	}
	void area_attach_object_instance_id(RID p_area, ObjectID p_id) override {
		_send(&Physics2DServer::area_attach_object_instance_id, p_area, p_id);
	}
	void area_attach_canvas_instance_id(RID p_area, ObjectID p_id) override {
		_send(&Physics2DServer::area_attach_canvas_instance_id, p_area, p_id);
	}
	void area_set_param(RID p_area, AreaParameter p_param, const Variant &p_value) override {
		_send(&Physics2DServer::area_set_param, p_area, p_param, p_value);
	}
	void area_set_transform(RID p_area, const Transform2D &p_transform) override {
		_send(&Physics2DServer::area_set_transform, p_area, p_transform);
	}
	void area_set_collision_mask(RID p_area, uint32_t p_mask) override { _send(&Physics2DServer::area_set_collision_mask, p_area, p_mask); }
	void area_set_collision_layer(RID p_area, uint32_t p_layer) override {
		_send(&Physics2DServer::area_set_collision_layer, p_area, p_layer);
	}
	void area_set_monitorable(RID p_area, bool p_monitorable) override {
		_send(&Physics2DServer::area_set_monitorable, p_area, p_monitorable);
	}
	void area_set_pickable(RID p_area, bool p_pickable) override { _send(&Physics2DServer::area_set_pickable, p_area, p_pickable); }
	void body_set_space(RID p_body, RID p_space) override { _send(&Physics2DServer::body_set_space, p_body, p_space); }
	void body_set_mode(RID p_body, BodyMode p_mode) override { _send(&Physics2DServer::body_set_mode, p_body, p_mode); }
	void body_add_shape(RID p_body, RID p_shape, const Transform2D &p_transform, bool p_disabled) override {
		_send(&Physics2DServer::body_add_shape, p_body, p_shape, p_transform, p_disabled);
	}
	void body_set_shape(RID p_body, int p_shape_idx, RID p_shape) override {
		_send(&Physics2DServer::body_set_shape, p_body, p_shape_idx, p_shape);
	}
	void body_set_shape_transform(RID p_body, int p_shape_idx, const Transform2D &p_transform) override {
		_send(&Physics2DServer::body_set_shape_transform, p_body, p_shape_idx, p_transform);
	}
	void body_set_shape_metadata(RID p_body, int p_shape_idx, const Variant &p_metadata) override {
		_send(&Physics2DServer::body_set_shape_metadata, p_body, p_shape_idx, p_metadata);
	}
	void body_set_shape_disabled(RID p_body, int p_shape_idx, bool p_disabled) override {
		_send(&Physics2DServer::body_set_shape_disabled, p_body, p_shape_idx, p_disabled);
	}
	void body_set_shape_as_one_way_collision(RID p_body, int p_shape_idx, bool p_enable, real_t p_margin) override {
		_send(&Physics2DServer::body_set_shape_as_one_way_collision, p_body, p_shape_idx, p_enable, p_margin);
	}
	void body_remove_shape(RID p_body, int p_shape_idx) override { _send(&Physics2DServer::body_remove_shape, p_body, p_shape_idx); }
	void body_clear_shapes(RID p_body) override { _send(&Physics2DServer::body_clear_shapes, p_body); }
	void body_attach_object_instance_id(RID p_body, ObjectID p_id) override {
		_send(&Physics2DServer::body_attach_object_instance_id, p_body, p_id);
	}
	void body_attach_canvas_instance_id(RID p_body, ObjectID p_id) override {
		_send(&Physics2DServer::body_attach_canvas_instance_id, p_body, p_id);
	}
	void body_set_continuous_collision_detection_mode(RID p_body, CCDMode p_mode) override {
		_send(&Physics2DServer::body_set_continuous_collision_detection_mode, p_body, p_mode);
	}
	void body_set_collision_layer(RID p_body, uint32_t p_layer) override {
		_send(&Physics2DServer::body_set_collision_layer, p_body, p_layer);
	}
	void body_set_collision_mask(RID p_body, uint32_t p_mask) override { _send(&Physics2DServer::body_set_collision_mask, p_body, p_mask); }
	void body_set_param(RID p_body, BodyParameter p_param, real_t p_value) override {
		_send(&Physics2DServer::body_set_param, p_body, p_param, p_value);
	}
	void body_set_state(RID p_body, BodyState p_state, const Variant &p_value) override {
		_send(&Physics2DServer::body_set_state, p_body, p_state, p_value);
	}
	void body_set_applied_force(RID p_body, const Vector2 &p_force) override {
		_send(&Physics2DServer::body_set_applied_force, p_body, p_force);
	}
	void body_set_applied_torque(RID p_body, real_t p_torque) override {
		_send(&Physics2DServer::body_set_applied_torque, p_body, p_torque);
	}
	void body_add_central_force(RID p_body, const Vector2 &p_force) override {
		_send(&Physics2DServer::body_add_central_force, p_body, p_force);
	}
	void body_add_force(RID p_body, const Vector2 &p_offset, const Vector2 &p_force) override {
		_send(&Physics2DServer::body_add_force, p_body, p_offset, p_force);
	}
	void body_add_torque(RID p_body, real_t p_torque) override { _send(&Physics2DServer::body_add_torque, p_body, p_torque); }
	void body_apply_central_impulse(RID p_body, const Vector2 &p_impulse) override {
		_send(&Physics2DServer::body_apply_central_impulse, p_body, p_impulse);
	}
	void body_apply_torque_impulse(RID p_body, real_t p_impulse) override {
		_send(&Physics2DServer::body_apply_torque_impulse, p_body, p_impulse);
	}
	void body_apply_impulse(RID p_body, const Vector2 &p_position, const Vector2 &p_impulse) override {
		_send(&Physics2DServer::body_apply_impulse, p_body, p_position, p_impulse);
	}
	void body_set_axis_velocity(RID p_body, const Vector2 &p_axis_velocity) override {
		_send(&Physics2DServer::body_set_axis_velocity, p_body, p_axis_velocity);
	}
	void body_add_collision_exception(RID p_body, RID p_excepted_body) override {
		_send(&Physics2DServer::body_add_collision_exception, p_body, p_excepted_body);
	}
	void body_remove_collision_exception(RID p_body, RID p_excepted_body) override {
		_send(&Physics2DServer::body_remove_collision_exception, p_body, p_excepted_body);
	}
	void body_set_max_contacts_reported(RID p_body, int p_amount) override {
		_send(&Physics2DServer::body_set_max_contacts_reported, p_body, p_amount);
	}
	void body_set_contacts_reported_depth_threshold(RID p_body, real_t p_threshold) override {
		_send(&Physics2DServer::body_set_contacts_reported_depth_threshold, p_body, p_threshold);
	}
	void body_set_omit_force_integration(RID p_body, bool p_enable) override {
		_send(&Physics2DServer::body_set_omit_force_integration, p_body, p_enable);
	}
	void body_set_pickable(RID p_body, bool p_pickable) override { _send(&Physics2DServer::body_set_pickable, p_body, p_pickable); }
	void joint_set_param(RID p_joint, JointParam p_param, real_t p_value) override {
		_send(&Physics2DServer::joint_set_param, p_joint, p_param, p_value);
	}
	void joint_disable_collisions_between_bodies(RID p_joint, bool p_disable) override {
		_send(&Physics2DServer::joint_disable_collisions_between_bodies, p_joint, p_disable);
	}
	void pin_joint_set_param(RID p_joint, int p_param, real_t p_value) override {
		_send(&Physics2DServer::pin_joint_set_param, p_joint, p_param, p_value);
	}
	void damped_string_joint_set_param(RID p_joint, DampedStringParam p_param, real_t p_value) override {
		_send(&Physics2DServer::damped_string_joint_set_param, p_joint, p_param, p_value);
	}
	void free(RID p_rid) override { _send(&Physics2DServer::free, p_rid); }
	void set_active(bool p_active) override { _send(&Physics2DServer::set_active, p_active); }
	void area_set_monitor_callback(RID p_area, Object *p_receiver, const StringName &p_method) override;
	void area_set_area_monitor_callback(RID p_area, Object *p_receiver, const StringName &p_method) override;
	void body_set_force_integration_callback(
			RID p_body, Object *p_receiver, const StringName &p_method, const Variant &p_userdata) override;

	// Questions.
	ShapeType shape_get_type(RID p_shape) const override { return _ask(&Physics2DServer::shape_get_type, p_shape); }
	Variant shape_get_data(RID p_shape) const override { return _ask(&Physics2DServer::shape_get_data, p_shape); }
	real_t shape_get_custom_solver_bias(RID p_shape) const override {
		return _ask(&Physics2DServer::shape_get_custom_solver_bias, p_shape);
	}
	bool space_is_active(RID p_space) const override { return _ask(&Physics2DServer::space_is_active, p_space); }
	real_t space_get_param(RID p_space, SpaceParameter p_param) const override {
		return _ask(&Physics2DServer::space_get_param, p_space, p_param);
	}
	RID area_get_space(RID p_area) const override { return _ask(&Physics2DServer::area_get_space, p_area); }
	AreaSpaceOverrideMode area_get_space_override_mode(RID p_area) const override {
		return _ask(&Physics2DServer::area_get_space_override_mode, p_area);
	}
	int area_get_shape_count(RID p_area) const override { return _ask(&Physics2DServer::area_get_shape_count, p_area); }
	RID area_get_shape(RID p_area, int p_shape_idx) const override { return _ask(&Physics2DServer::area_get_shape, p_area, p_shape_idx); }
	Transform2D area_get_shape_transform(RID p_area, int p_shape_idx) const override {
		return _ask(&Physics2DServer::area_get_shape_transform, p_area, p_shape_idx);
	}
	ObjectID area_get_object_instance_id(RID p_area) const override { return _ask(&Physics2DServer::area_get_object_instance_id, p_area); }
	ObjectID area_get_canvas_instance_id(RID p_area) const override { return _ask(&Physics2DServer::area_get_canvas_instance_id, p_area); }
	Variant area_get_param(RID p_area, AreaParameter p_param) const override {
		return _ask(&Physics2DServer::area_get_param, p_area, p_param);
	}
	Transform2D area_get_transform(RID p_area) const override { return _ask(&Physics2DServer::area_get_transform, p_area); }
	RID body_get_space(RID p_body) const override { return _ask(&Physics2DServer::body_get_space, p_body); }
	BodyMode body_get_mode(RID p_body) const override { return _ask(&Physics2DServer::body_get_mode, p_body); }
	int body_get_shape_count(RID p_body) const override { return _ask(&Physics2DServer::body_get_shape_count, p_body); }
	RID body_get_shape(RID p_body, int p_shape_idx) const override { return _ask(&Physics2DServer::body_get_shape, p_body, p_shape_idx); }
	Transform2D body_get_shape_transform(RID p_body, int p_shape_idx) const override {
		return _ask(&Physics2DServer::body_get_shape_transform, p_body, p_shape_idx);
	}
	Variant body_get_shape_metadata(RID p_body, int p_shape_idx) const override {
		return _ask(&Physics2DServer::body_get_shape_metadata, p_body, p_shape_idx);
	}
	ObjectID body_get_object_instance_id(RID p_body) const override { return _ask(&Physics2DServer::body_get_object_instance_id, p_body); }
	ObjectID body_get_canvas_instance_id(RID p_body) const override { return _ask(&Physics2DServer::body_get_canvas_instance_id, p_body); }
	CCDMode body_get_continuous_collision_detection_mode(RID p_body) const override {
		return _ask(&Physics2DServer::body_get_continuous_collision_detection_mode, p_body);
	}
	uint32_t body_get_collision_layer(RID p_body) const override { return _ask(&Physics2DServer::body_get_collision_layer, p_body); }
	uint32_t body_get_collision_mask(RID p_body) const override { return _ask(&Physics2DServer::body_get_collision_mask, p_body); }
	real_t body_get_param(RID p_body, BodyParameter p_param) const override {
		return _ask(&Physics2DServer::body_get_param, p_body, p_param);
	}
	Variant body_get_state(RID p_body, BodyState p_state) const override { return _ask(&Physics2DServer::body_get_state, p_body, p_state); }
	Vector2 body_get_applied_force(RID p_body) const override { return _ask(&Physics2DServer::body_get_applied_force, p_body); }
	real_t body_get_applied_torque(RID p_body) const override { return _ask(&Physics2DServer::body_get_applied_torque, p_body); }
	void body_get_collision_exceptions(RID p_body, List<RID> *r_exceptions) const override {
		_ask(&Physics2DServer::body_get_collision_exceptions, p_body, r_exceptions);
	}
	int body_get_max_contacts_reported(RID p_body) const override { return _ask(&Physics2DServer::body_get_max_contacts_reported, p_body); }
	real_t body_get_contacts_reported_depth_threshold(RID p_body) const override {
		return _ask(&Physics2DServer::body_get_contacts_reported_depth_threshold, p_body);
	}
	bool body_is_omitting_force_integration(RID p_body) const override {
		return _ask(&Physics2DServer::body_is_omitting_force_integration, p_body);
	}
	real_t joint_get_param(RID p_joint, JointParam p_param) const override {
		return _ask(&Physics2DServer::joint_get_param, p_joint, p_param);
	}
	bool joint_is_disabled_collisions_between_bodies(RID p_joint) const override {
		return _ask(&Physics2DServer::joint_is_disabled_collisions_between_bodies, p_joint);
	}
	RID pin_joint_create(const Vector2 &p_anchor, RID p_body_a, RID p_body_b) override {
		return _ask(&Physics2DServer::pin_joint_create, p_anchor, p_body_a, p_body_b);
	}
	RID groove_joint_create(
			const Vector2 &p_groove1_a, const Vector2 &p_groove2_a, const Vector2 &p_anchor_b, RID p_body_a, RID p_body_b) override {
		return _ask(&Physics2DServer::groove_joint_create, p_groove1_a, p_groove2_a, p_anchor_b, p_body_a, p_body_b);
	}
	RID damped_spring_joint_create(const Vector2 &p_anchor_a, const Vector2 &p_anchor_b, RID p_body_a, RID p_body_b) override {
		return _ask(&Physics2DServer::damped_spring_joint_create, p_anchor_a, p_anchor_b, p_body_a, p_body_b);
	}
	real_t pin_joint_get_param(RID p_joint, int p_param) const override {
		return _ask(&Physics2DServer::pin_joint_get_param, p_joint, p_param);
	}
	real_t damped_string_joint_get_param(RID p_joint, DampedStringParam p_param) const override {
		return _ask(&Physics2DServer::damped_string_joint_get_param, p_joint, p_param);
	}
	JointType joint_get_type(RID p_joint) const override { return _ask(&Physics2DServer::joint_get_type, p_joint); }

	// All but the last are for the main thread alone: they hand out or fill what belongs to the caller.
	bool shape_collide(RID p_shape_a, const Transform2D &p_xform_a, const Vector2 &p_motion_a, RID p_shape_b, const Transform2D &p_xform_b,
			const Vector2 &p_motion_b, Vector2 *r_results, int p_result_max, int &r_result_count) override;
	Physics2DDirectSpaceState *space_get_direct_state(RID p_space) override;
	Vector<Vector2> space_get_contacts(RID p_space) const override;
	int space_get_contact_count(RID p_space) const override;
	Physics2DDirectBodyState *body_get_direct_state(RID p_body) override;
	bool body_test_motion(RID p_body, const Transform2D &p_from, const Vector2 &p_motion, bool p_infinite_inertia, real_t p_margin,
			MotionResult *r_result, bool p_exclude_ray_shapes) override;
	int body_test_ray_separation(RID p_body, const Transform2D &p_transform, bool p_infinite_inertia, Vector2 &r_recover_motion,
			SeparationResult *r_results, int p_result_max, real_t p_margin) override;
	bool body_collide_shape(RID p_body, int p_body_shape, RID p_shape, const Transform2D &p_shape_xform, const Vector2 &p_motion,
			Vector2 *r_results, int p_result_max, int &r_result_count) override;

	void init() override;
	void step(real_t p_step) override;
	void sync() override;
	void flush_queries() override;
	void end_sync() override;
	void finish() override;
	bool is_flushing_queries() const override { return is_flushing; }
	// The server keeps these numbers readable at any time.
	int get_process_info(ProcessInfo p_process_info) override { return wrapped_server->get_process_info(p_process_info); }
};
