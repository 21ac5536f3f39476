// A call that an object has sent to itself through the message queue: it goes there once, however often and by whichever threads it is
// asked for, until it is made.
//
//	redraw.ask([this] { return MessageQueue::get_singleton()->push_call(get_instance_id(), "_redraw", nullptr, 0); });
//
// `_redraw` says `redraw.end()`: what is asked for from then on takes another call.
#pragma once

#include "core/base/error_list.h"

#include <atomic>

class QueuedCall {
	std::atomic<bool> is_waiting = false;

public:
	// What `p_push` doesn't send, as when the queue is full, the next one who asks tries again.
	template <typename Push>
	void ask(Push p_push) {
		// Before the call is sent: the main thread may make it at once.
		if (!is_waiting.exchange(true) && p_push() != OK) {
			is_waiting = false;
		}
	}
	// Returns whether it was waiting.
	bool end() { return is_waiting.exchange(false); }
	// For whoever makes the call by itself.
	void begin() { is_waiting = true; }
};
