/*
 * Reports excessive depth once for each walk, and deletes nested owners with bounded recursion by
 * queueing the deepest.
 */
#include "core/variant/value_depth.h"

void ValueDepth::_exceed() {
	if (!_exceeded) {
		_exceeded = true;
		if (!_is_silent) {
			PRINT_ERROR("Values are nested too deeply, or a container holds itself.");
		}
	}
}

namespace {

struct Waiting {
	void *owner;
	void (*deleter)(void *p_owner);
	Waiting *next;
};

constinit thread_local int delete_depth = 0;
constinit thread_local Waiting *first_waiting = nullptr;

}

void delete_nested(void *p_owner, void (*p_delete)(void *p_owner)) {
	if (unlikely(delete_depth >= MAX_VALUE_DEPTH)) {
		Waiting *waiting = memnew(Waiting);
		*waiting = { p_owner, p_delete, first_waiting };
		first_waiting = waiting;
		return;
	}
	++delete_depth;
	p_delete(p_owner);
	// Only the outermost call drains the queue. Each node is unlinked before its deleter runs, as
	// that may queue more in front.
	while (unlikely(delete_depth == 1 && first_waiting)) {
		const Waiting waiting = *first_waiting;
		memdelete(std::exchange(first_waiting, waiting.next));
		waiting.deleter(waiting.owner);
	}
	--delete_depth;
}
