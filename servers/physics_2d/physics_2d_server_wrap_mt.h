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

	// May be gone when its turn comes, so the queue carries its id.
	class Receiver {
		ObjectID id;

	public:
		explicit Receiver(const Object *p_receiver) : id(p_receiver ? p_receiver->get_instance_id() : 0) {}
		operator Object *() const { return ObjectDB::get_instance(id); }
	};
	template <typename F>
	void _run(const F &p_call) {
		p_call();
	}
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

#define WITHOUT_PARENTHESES(...) __VA_ARGS__
#define CALL_direct(m_result, m_name, m_parameters, m_arguments, ...)                                                                      \
	m_result m_name m_parameters override { return wrapped_server->m_name m_arguments; }
#define CALL_send(m_result, m_name, m_parameters, m_arguments, ...)                                                                        \
	m_result m_name m_parameters override { _send(&Physics2DServer::m_name, WITHOUT_PARENTHESES m_arguments); }
#define CALL_listen(m_result, m_name, m_parameters, m_arguments, ...)                                                                      \
	m_result m_name m_parameters override {                                                                                                \
		const auto call = [=, this, p_receiver = Receiver(p_receiver)] { wrapped_server->m_name m_arguments; };                            \
		_send_to(this, &Physics2DServerWrapMT::_run<decltype(call)>, call);                                                                \
	}
#define CALL_ask(m_result, m_name, m_parameters, m_arguments, ...)                                                                         \
	m_result m_name m_parameters override { return _ask(&Physics2DServer::m_name, WITHOUT_PARENTHESES m_arguments); }
#define CALL_hold(m_result, m_name, m_parameters, m_arguments, m_missing)                                                                  \
	m_result m_name m_parameters override {                                                                                                \
		FAIL_IF_V(main_thread != Thread::get_caller_id(), m_missing);                                                                      \
		const Hold hold(this);                                                                                                             \
		return wrapped_server->m_name m_arguments;                                                                                         \
	}
#define CALL_own(m_result, m_name, m_parameters, ...) m_result m_name m_parameters override;
#define CALL_frame CALL_own
#define PHYSICS_CALL(m_route, ...) CALL_##m_route(__VA_ARGS__)
#include "servers/physics_2d/physics_2d_calls.inc"
#undef WITHOUT_PARENTHESES
#undef CALL_direct
#undef CALL_send
#undef CALL_listen
#undef CALL_ask
#undef CALL_hold
#undef CALL_own
#undef CALL_frame
};
