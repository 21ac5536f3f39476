#include "servers/physics_2d/physics_2d_server_wrap_mt.h"

#include "core/base/main_thread.h"
#include "core/engine/os.h"

void Physics2DServerWrapMT::_answer_others(void *p_self) {
	Physics2DServerWrapMT *self = static_cast<Physics2DServerWrapMT *>(p_self);
	if (self->_is_direct()) {
		self->queue.flush_all();
	}
}

Physics2DServerWrapMT::Physics2DServerWrapMT(Physics2DServer *p_wrapped_server, bool p_own_thread) :
		wrapped_server(p_wrapped_server), own_thread(p_own_thread), main_thread(Thread::get_caller_id()), direct_thread(main_thread),
		queue(p_own_thread) {
	MainThread::add_duty(_answer_others, this);
}

Physics2DServerWrapMT::~Physics2DServerWrapMT() {
	MainThread::remove_duty(_answer_others, this);
	memdelete(wrapped_server);
}

void Physics2DServerWrapMT::_take_server() const {
	// What was sent before has run when the thread gets there.
	queue.push(const_cast<Physics2DServerWrapMT *>(this), &Physics2DServerWrapMT::_request_hold);
	held.wait();
}

void Physics2DServerWrapMT::_run_thread() {
	direct_thread = Thread::get_caller_id();
	wrapped_server->init();
	thread_ready.post();
	while (!exit_requested) {
		queue.wait_and_flush_one();
		if (std::exchange(is_hold_requested, false)) {
			// Not inside a command, which would keep its room in the queue from others.
			held.post();
			released.wait();
		}
	}
	queue.flush_all();
	wrapped_server->finish();
}

void Physics2DServerWrapMT::init() {
	if (!own_thread) {
		wrapped_server->init();
		return;
	}
	physics_thread.start([](void *p_self) { static_cast<Physics2DServerWrapMT *>(p_self)->_run_thread(); }, this, { 1 });
	thread_ready.wait();
}

void Physics2DServerWrapMT::step(real_t p_step) {
	if (own_thread) {
		_send(&Physics2DServer::step, p_step);
	} else {
		queue.flush_all();
		wrapped_server->step(p_step);
	}
}

void Physics2DServerWrapMT::sync() {
	if (own_thread && !is_main_thread_in) {
		// After the last step.
		_take_server();
		is_main_thread_in = true;
		direct_thread = main_thread;
	}
	wrapped_server->sync();
}

void Physics2DServerWrapMT::end_sync() {
	wrapped_server->end_sync();
	if (is_main_thread_in) {
		is_main_thread_in = false;
		direct_thread = physics_thread.get_id();
		_give_back_server();
	}
}

void Physics2DServerWrapMT::flush_queries() {
	const Hold hold(this);
	is_flushing = true;
	wrapped_server->flush_queries();
	is_flushing = false;
}

void Physics2DServerWrapMT::finish() {
	if (is_main_thread_in) {
		end_sync();
	}
	is_finished = true;
	while (caller_count > 0) {
		if (!own_thread) {
			queue.flush_all();
		}
		OS::get_singleton()->delay_usec(100);
	}
	if (own_thread) {
		queue.push(this, &Physics2DServerWrapMT::_request_exit);
		physics_thread.wait_to_finish();
		// What is still to be freed is the main thread's business now.
		direct_thread = main_thread;
	} else {
		queue.flush_all();
		wrapped_server->finish();
	}
}

// Receivers.

void Physics2DServerWrapMT::_set_monitor_callback(RID p_area, ObjectID p_receiver, const StringName &p_method) {
	wrapped_server->area_set_monitor_callback(p_area, ObjectDB::get_instance(p_receiver), p_method);
}

void Physics2DServerWrapMT::_set_area_monitor_callback(RID p_area, ObjectID p_receiver, const StringName &p_method) {
	wrapped_server->area_set_area_monitor_callback(p_area, ObjectDB::get_instance(p_receiver), p_method);
}

void Physics2DServerWrapMT::_set_force_integration_callback(
		RID p_body, ObjectID p_receiver, const StringName &p_method, const Variant &p_userdata) {
	wrapped_server->body_set_force_integration_callback(p_body, ObjectDB::get_instance(p_receiver), p_method, p_userdata);
}

void Physics2DServerWrapMT::area_set_monitor_callback(RID p_area, Object *p_receiver, const StringName &p_method) {
	_send_to(this, &Physics2DServerWrapMT::_set_monitor_callback, p_area, p_receiver ? p_receiver->get_instance_id() : 0, p_method);
}

void Physics2DServerWrapMT::area_set_area_monitor_callback(RID p_area, Object *p_receiver, const StringName &p_method) {
	_send_to(this, &Physics2DServerWrapMT::_set_area_monitor_callback, p_area, p_receiver ? p_receiver->get_instance_id() : 0, p_method);
}

void Physics2DServerWrapMT::body_set_force_integration_callback(
		RID p_body, Object *p_receiver, const StringName &p_method, const Variant &p_userdata) {
	_send_to(this, &Physics2DServerWrapMT::_set_force_integration_callback, p_body, p_receiver ? p_receiver->get_instance_id() : 0,
			p_method, p_userdata);
}

// Calls that hold the server.

bool Physics2DServerWrapMT::shape_collide(RID p_shape_a, const Transform2D &p_xform_a, const Vector2 &p_motion_a, RID p_shape_b,
		const Transform2D &p_xform_b, const Vector2 &p_motion_b, Vector2 *r_results, int p_result_max, int &r_result_count) {
	FAIL_IF_V(main_thread != Thread::get_caller_id(), false);
	const Hold hold(this);
	return wrapped_server->shape_collide(
			p_shape_a, p_xform_a, p_motion_a, p_shape_b, p_xform_b, p_motion_b, r_results, p_result_max, r_result_count);
}

Physics2DDirectSpaceState *Physics2DServerWrapMT::space_get_direct_state(RID p_space) {
	FAIL_IF_V(main_thread != Thread::get_caller_id(), 0);
	const Hold hold(this);
	return wrapped_server->space_get_direct_state(p_space);
}

Vector<Vector2> Physics2DServerWrapMT::space_get_contacts(RID p_space) const {
	FAIL_IF_V(main_thread != Thread::get_caller_id(), Vector<Vector2>());
	const Hold hold(this);
	return wrapped_server->space_get_contacts(p_space);
}

int Physics2DServerWrapMT::space_get_contact_count(RID p_space) const {
	FAIL_IF_V(main_thread != Thread::get_caller_id(), 0);
	const Hold hold(this);
	return wrapped_server->space_get_contact_count(p_space);
}

bool Physics2DServerWrapMT::body_collide_shape(RID p_body, int p_body_shape, RID p_shape, const Transform2D &p_shape_xform,
		const Vector2 &p_motion, Vector2 *r_results, int p_result_max, int &r_result_count) {
	if (_is_direct()) {
		return _collide_body_shape(p_body, p_body_shape, p_shape, p_shape_xform, p_motion, r_results, p_result_max, &r_result_count);
	}
	const Caller caller(caller_count);
	FAIL_IF_V(is_finished, false);
	bool is_colliding = false;
	queue.push_and_ret(this, &Physics2DServerWrapMT::_collide_body_shape, &is_colliding, p_body, p_body_shape, p_shape, p_shape_xform,
			p_motion, r_results, p_result_max, &r_result_count);
	return is_colliding;
}

Physics2DDirectBodyState *Physics2DServerWrapMT::body_get_direct_state(RID p_body) {
	FAIL_IF_V(main_thread != Thread::get_caller_id(), 0);
	const Hold hold(this);
	return wrapped_server->body_get_direct_state(p_body);
}

bool Physics2DServerWrapMT::body_test_motion(RID p_body, const Transform2D &p_from, const Vector2 &p_motion, bool p_infinite_inertia,
		real_t p_margin, MotionResult *r_result, bool p_exclude_ray_shapes) {
	FAIL_IF_V(main_thread != Thread::get_caller_id(), false);
	const Hold hold(this);
	return wrapped_server->body_test_motion(p_body, p_from, p_motion, p_infinite_inertia, p_margin, r_result, p_exclude_ray_shapes);
}

int Physics2DServerWrapMT::body_test_ray_separation(RID p_body, const Transform2D &p_transform, bool p_infinite_inertia,
		Vector2 &r_recover_motion, SeparationResult *r_results, int p_result_max, real_t p_margin) {
	FAIL_IF_V(main_thread != Thread::get_caller_id(), false);
	const Hold hold(this);
	return wrapped_server->body_test_ray_separation(
			p_body, p_transform, p_infinite_inertia, r_recover_motion, r_results, p_result_max, p_margin);
}
