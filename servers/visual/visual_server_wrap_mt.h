// Lets any thread call the rendering server. One thread has the server and calls it directly; what others change goes through a queue
// to that thread, and whoever asks for something waits for the answer. New handles need no GL, so any thread makes them at once.
//
// Without a thread of its own the server belongs to the main thread, which runs the queue before its next call, with every frame, and
// while it waits for another thread. With a thread of its own the server has the window's GL context there, and draws while the main
// thread goes on with the next frame, which is never more than one ahead. Signals and callbacks that come with a frame come on the
// main thread, which waits for the frame when somebody wants to hear that it is drawn.
#pragma once

#include "core/base/command_queue_mt.h"
#include "core/base/main_thread.h"
#include "servers/visual/frame_drawn_callbacks.h"
#include "servers/visual/visual_server.h"
#include "servers/visual/visual_server_globals.h"

#include <atomic>

class VisualServerWrapMT : public VisualServer {
	class Caller {
		std::atomic<int> &count;

	public:
		explicit Caller(std::atomic<int> &p_count) : count(p_count) { ++count; }
		~Caller() { --count; }
		Caller(const Caller &) = delete;
		Caller &operator=(const Caller &) = delete;
	};

	static constinit thread_local const VisualServerWrapMT *served_by_this_thread;

	VisualServer *const wrapped_server;
	const bool own_thread;
	mutable CommandQueueMT queue;
	// Set after a call was put into the queue, cleared before it is emptied; of use only without an own thread.
	mutable std::atomic<bool> has_calls = false;

	// Calls under way on other threads; `finish` answers them all.
	mutable std::atomic<int> caller_count = 0;
	std::atomic<bool> is_finished = false;

	Thread render_thread;
	Semaphore thread_ready;
	bool exit_requested = false;
	std::atomic<int> pending_draws = 0;
	// With an own thread: while listeners hear that a frame is about to be drawn.
	std::atomic<bool> is_announcing = false;
	// With an own thread: the main thread's.
	FrameDrawnCallbacks frame_drawn_callbacks;

	bool _is_direct() const {
		if (served_by_this_thread != this) {
			return false;
		}
		// What others ask for must not change what is just being drawn.
		if (has_calls.load(std::memory_order_relaxed) && !VSG::is_drawing) {
			answer_others();
		}
		return true;
	}
	// Each thread waits for one answer at a time.
	static const Semaphore &_get_answer_semaphore();
	void _announce_call() const;

	// The image as it is now. Its pixels are shared until somebody changes them.
	static Ref<Image> _copy(const Ref<Image> &p_image);

	template <typename F>
	void _run(const F &p_call) {
		p_call();
	}
	// Bytes of what is handed over without being copied.
	static uint64_t _count_bytes(const Ref<Image> &p_image) { return p_image.is_valid() ? p_image->get_data().size() : 0; }
	template <typename T>
	static uint64_t _count_bytes(const PoolVector<T> &p_array) {
		return p_array.size() * uint64_t(sizeof(T));
	}
	template <typename T>
	static uint64_t _count_bytes(const T &p_argument) {
		return 0;
	}
	template <typename... A>
	static uint64_t _count_all_bytes(const A &...p_arguments) {
		return (uint64_t(0) + ... + _count_bytes(p_arguments));
	}

	// False when nobody will answer any more.
	template <typename F>
	bool _push(const F &p_call, uint64_t p_load = 0) const {
		if (is_finished) {
			return false;
		}
		queue.push_load(p_load, const_cast<VisualServerWrapMT *>(this), &VisualServerWrapMT::_run<F>, p_call);
		_announce_call();
		return true;
	}
	template <typename F>
	void _send(const F &p_call, uint64_t p_load = 0) const {
		const Caller caller(caller_count);
		FAIL_IF(!_push(p_call, p_load));
	}
	template <typename F>
	void _ask(const F &p_call) const {
		const Caller caller(caller_count);
		const Semaphore &answered = _get_answer_semaphore();
		FAIL_IF(!_push([&] {
			p_call();
			answered.post();
		}));
		answered.wait();
	}
	template <typename R, typename F>
	R _ask_for(const F &p_call) const {
		if constexpr (std::is_void_v<R>) {
			_ask(p_call);
		} else {
			R result = R();
			_ask([&] { result = p_call(); });
			return result;
		}
	}

	void _run_thread();
	void _request_exit() { exit_requested = true; }
	void _draw_frame(bool p_swap_buffers, double p_frame_step);
	// Whether to tell the main thread of the next frame.
	bool _is_frame_awaited() const;

public:
	// Takes the server over.
	VisualServerWrapMT(VisualServer *p_wrapped_server, bool p_own_thread);
	~VisualServerWrapMT() override;

	// Runs what other threads have put into the queue.
	void answer_others() const;

#define CALL_create(m_result, m_name, m_parameters, m_arguments)                                                                           \
	m_result m_name m_parameters override { return wrapped_server->m_name m_arguments; }
#define CALL_send(m_result, m_name, m_parameters, m_arguments)                                                                             \
	m_result m_name m_parameters override {                                                                                                \
		if (_is_direct()) {                                                                                                                \
			wrapped_server->m_name m_arguments;                                                                                            \
		} else {                                                                                                                           \
			_send([=, this] { wrapped_server->m_name m_arguments; }, _count_all_bytes m_arguments);                                        \
		}                                                                                                                                  \
	}
#define CALL_lend(m_result, m_name, m_parameters, m_arguments)                                                                             \
	m_result m_name m_parameters override {                                                                                                \
		if (_is_direct()) {                                                                                                                \
			wrapped_server->m_name m_arguments;                                                                                            \
		} else {                                                                                                                           \
			_send([=, this, p_image = _copy(p_image)] { wrapped_server->m_name m_arguments; }, _count_all_bytes m_arguments);              \
		}                                                                                                                                  \
	}
#define CALL_ask(m_result, m_name, m_parameters, m_arguments)                                                                              \
	m_result m_name m_parameters override {                                                                                                \
		if (_is_direct()) {                                                                                                                \
			return wrapped_server->m_name m_arguments;                                                                                     \
		}                                                                                                                                  \
		return _ask_for<m_result>([&]() -> m_result { return wrapped_server->m_name m_arguments; });                                       \
	}
#define CALL_direct CALL_create
#define CALL_frame(m_result, m_name, m_parameters, m_arguments) m_result m_name m_parameters override;
#define VISUAL_CALL(m_component, m_route, m_result, m_name, m_parameters, m_arguments)                                                     \
	CALL_##m_route(m_result, m_name, m_parameters, m_arguments)
#include "servers/visual/visual_server_calls.inc"
#undef CALL_create
#undef CALL_send
#undef CALL_lend
#undef CALL_ask
#undef CALL_direct
#undef CALL_frame
};
