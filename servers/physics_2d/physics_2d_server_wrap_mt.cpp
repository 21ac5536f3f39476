/*
 * Hands the wrapped server back and forth between the main thread and the physics thread, and
 * starts and ends the latter. `init` comes first; then each frame can queue a `step`, take the
 * server in `sync` and return it in `end_sync`. Two semaphores carry the handover: `held` says
 * that the physics thread stands still, `released` lets it go on.
 */
#include "servers/physics_2d/physics_2d_server_wrap_mt.h"

#include "core/base/main_thread.h"
#include "core/engine/os.h"

// Flushes even when `has_changes` is unset, because questions from other threads don't set it and
// their callers are waiting.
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
		// One command at a time, so that a requested hold begins before any command queued behind
		// it.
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
	// A second `sync` must not ask again: the physics thread already waits for `released` and
	// would never answer.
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
		// Set before the thread is let go. Otherwise it would not count as direct and could queue
		// a question that only it can answer.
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
		// A thread still held would never reach the exit request.
		end_sync();
	}
	// Callers count themselves before they read this flag. So once it is set and the count is 0,
	// nobody can still be adding to the queue.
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
		// A caller may have queued a change and left after the last flush in the loop.
		queue.flush_all();
		wrapped_server->finish();
	}
}

bool Physics2DServerWrapMT::is_flushing_queries() const { return is_flushing; }

bool Physics2DServerWrapMT::body_collide_shape(RID p_body, int p_body_shape, RID p_shape, const Transform2D &p_shape_xform,
		const Vector2 &p_motion, Vector2 *r_results, int p_result_max, int &r_result_count) {
	if (_is_direct()) {
		return _collide_body_shape(p_body, p_body_shape, p_shape, p_shape_xform, p_motion, r_results, p_result_max, &r_result_count);
	}
	const Caller caller(caller_count);
	// Leaves the results and their count untouched.
	FAIL_IF_V(is_finished, false);
	bool is_colliding = false;
	queue.push_and_ret(this, &Physics2DServerWrapMT::_collide_body_shape, &is_colliding, p_body, p_body_shape, p_shape, p_shape_xform,
			p_motion, r_results, p_result_max, &r_result_count);
	return is_colliding;
}
