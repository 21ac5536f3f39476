/*
 * Carries calls to the one thread that serves the wrapped server, and takes that thread through
 * start, frames and shutdown. served_by_this_thread, which has a value of its own in each thread,
 * decides whether a call runs at once or goes through the queue. With its own thread, init hands
 * the GL context over and waits until the server is ready, and finish ends the thread and takes
 * the context back. Without one, the constructing thread serves, and answer_others empties the
 * queue there.
 */
#include "servers/visual/visual_server_wrap_mt.h"

#include "core/engine/os.h"
#include "core/text/print_string.h"

constinit thread_local const VisualServerWrapMT *VisualServerWrapMT::served_by_this_thread = nullptr;

static void _answer_others(void *p_self) { static_cast<VisualServerWrapMT *>(p_self)->answer_others(); }

VisualServerWrapMT::VisualServerWrapMT(VisualServer *p_wrapped_server, bool p_own_thread) :
		wrapped_server(p_wrapped_server), own_thread(p_own_thread), queue(p_own_thread) {
	if (!own_thread) {
		served_by_this_thread = this;
		MainThread::add_duty(_answer_others, this);
	}
	OS::get_singleton()->set_use_vsync_hook([](bool p_enable) { VisualServer::get_singleton()->apply_use_vsync(p_enable); });
}

VisualServerWrapMT::~VisualServerWrapMT() {
	OS::get_singleton()->set_use_vsync_hook(nullptr);
	// The duty has to go before the wrapped server is deleted, or the main thread could still run
	// queued calls on it.
	MainThread::remove_duty(_answer_others, this);
	served_by_this_thread = nullptr;
	memdelete(wrapped_server);
}

// Made on a thread's first question and reused afterwards. _ask fetches it before queueing, so the
// serving thread posts the asker's semaphore and not its own.
const Semaphore &VisualServerWrapMT::_get_answer_semaphore() {
	static thread_local Semaphore answered;
	return answered;
}

// Null stays null. Otherwise the queued call gets an Image object of its own, so the caller may go
// on changing the one it passed.
Ref<Image> VisualServerWrapMT::_copy(const Ref<Image> &p_image) {
	if (p_image.is_null()) {
		return p_image;
	}
	const Ref<Image> copy(memnew(Image));
	copy->copy_internals_from(p_image);
	return copy;
}

void VisualServerWrapMT::answer_others() const {
	// Clearing comes first: a call that arrives during the flush sets the flag again. The other
	// way round, its flag could be wiped while it still waits in the queue.
	has_calls = false;
	queue.flush_all();
}

void VisualServerWrapMT::_announce_call() const {
	if (!own_thread) {
		has_calls = true;
		MainThread::wake();
	}
}

void VisualServerWrapMT::_run_thread() {
	served_by_this_thread = this;
	OS::get_singleton()->make_gl_context_current();
	wrapped_server->init();
	thread_ready.post();
	// exit_requested needs no lock, because _request_exit sets it from the queue, on this same
	// thread. Calls queued behind that request are run by the flush after the loop, while the
	// server still exists.
	while (!exit_requested) {
		queue.wait_and_flush_one();
	}
	queue.flush_all();
	wrapped_server->finish();
	OS::get_singleton()->release_gl_context();
}

void VisualServerWrapMT::init() {
	if (!own_thread) {
		wrapped_server->init();
		return;
	}
	print_verbose("VisualServerWrapMT: Creating render thread");
	// A GL context can be current on only one thread at a time, so it is let go before the new
	// thread takes it.
	OS::get_singleton()->release_gl_context();
	render_thread.start([](void *p_self) { static_cast<VisualServerWrapMT *>(p_self)->_run_thread(); }, this);
	print_verbose("VisualServerWrapMT: Starting render thread");
	thread_ready.wait();
	print_verbose("VisualServerWrapMT: Finished render thread");
}

void VisualServerWrapMT::finish() {
	// Callers count themselves before they look at this flag. So once the count is zero, any later
	// caller sees the flag and is refused, and nobody is left waiting for an answer.
	is_finished = true;
	while (caller_count > 0) {
		if (!own_thread) {
			answer_others();
		}
		OS::get_singleton()->delay_usec(100);
	}
	if (!own_thread) {
		answer_others();
		wrapped_server->finish();
		return;
	}
	// Pushed directly, since _push refuses everything by now.
	queue.push(this, &VisualServerWrapMT::_request_exit);
	render_thread.wait_to_finish();
	// What is still to be freed is the main thread's business now.
	OS::get_singleton()->make_gl_context_current();
	served_by_this_thread = this;
}

void VisualServerWrapMT::draw(bool p_swap_buffers, double p_frame_step) {
	if (own_thread) {
		// A listener may ask for the frame that it is part of.
		if (is_announcing.exchange(true)) {
			return;
		}
		emit_signal("frame_pre_draw");
		is_announcing = false;
		++pending_draws;
		if (!_is_frame_awaited()) {
			queue.push(this, &VisualServerWrapMT::_draw_frame, p_swap_buffers, p_frame_step);
			return;
		}
		// This frame is drawn whatever the count says, because listeners will be told of it. Older
		// queued frames still see it in the count and are left out.
		_ask([&] {
			--pending_draws;
			wrapped_server->draw(p_swap_buffers, p_frame_step);
		});
		// Now, before scripts begin to wait for the next frame.
		frame_drawn_callbacks.call_all();
		emit_signal("frame_post_draw");
	} else if (_is_direct()) {
		wrapped_server->draw(p_swap_buffers, p_frame_step);
	} else {
		_send([=, this] { wrapped_server->draw(p_swap_buffers, p_frame_step); });
	}
}

bool VisualServerWrapMT::_is_frame_awaited() const {
	List<Connection> listeners;
	get_signal_connection_list("frame_post_draw", &listeners);
	return Thread::is_main_thread() && (!listeners.empty() || !frame_drawn_callbacks.empty());
}

// A thread that can't keep up leaves out the frames that a newer one has overtaken.
void VisualServerWrapMT::_draw_frame(bool p_swap_buffers, double p_frame_step) {
	// With two frames queued the count is 2: the first lowers it to 1 and is skipped, the second
	// reaches 0 and is drawn.
	if (--pending_draws == 0) {
		wrapped_server->draw(p_swap_buffers, p_frame_step);
	}
}

void VisualServerWrapMT::sync() {
	if (served_by_this_thread != this) {
		// An empty question is enough: its answer comes after the calls queued before it. The
		// serving thread must not ask, as it would wait for itself.
		_ask([] {});
	} else if (!own_thread) {
		answer_others();
	}
}

void VisualServerWrapMT::request_frame_drawn_callback(Object *p_where, const StringName &p_method, const Variant &p_userdata) {
	FAIL_NULL(p_where);
	// The object may be gone when its turn comes.
	const ObjectID id = p_where->get_instance_id();
	if (own_thread) {
		if (Thread::is_main_thread()) {
			// The list belongs to the main thread and has no lock here, so other threads defer the
			// whole request instead.
			frame_drawn_callbacks.add(id, p_method, p_userdata);
		} else {
			call_deferred("request_frame_drawn_callback", p_where, p_method, p_userdata);
		}
	} else if (_is_direct()) {
		wrapped_server->request_frame_drawn_callback(p_where, p_method, p_userdata);
	} else {
		_send([=, this] {
			if (Object *where = ObjectDB::get_instance(id)) {
				wrapped_server->request_frame_drawn_callback(where, p_method, p_userdata);
			}
		});
	}
}
