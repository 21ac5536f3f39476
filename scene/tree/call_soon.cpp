#include "scene/tree/call_soon.h"

#include "core/base/mutex.h"
#include "core/base/thread.h"
#include "core/object/message_queue.h"

static BinaryMutex waiting_mutex;
// Few nodes ever have any.
static std::atomic<int> waiting_count = 0;

static HashMap<ObjectID, Vector<StringName>> &get_waiting() {
	// Never destroyed: nodes that nobody has freed would outlive the names.
	static HashMap<ObjectID, Vector<StringName>> &waiting = *new HashMap<ObjectID, Vector<StringName>>;
	return waiting;
}

static Vector<StringName> take_waiting(const Node *p_node) {
	Vector<StringName> methods;
	if (unlikely(waiting_count.load(std::memory_order_relaxed) != 0)) {
		const MutexLock lock(waiting_mutex);
		if (const Vector<StringName> *found = get_waiting().getptr(p_node->get_instance_id())) {
			methods = *found;
			get_waiting().erase(p_node->get_instance_id());
			--waiting_count;
		}
	}
	return methods;
}

Error call_soon(Node *p_node, const StringName &p_method) {
	if (p_node->is_inside_tree() || Thread::is_main_thread()) {
		return MessageQueue::get_singleton()->push_call(p_node->get_instance_id(), p_method, nullptr, 0);
	}
	const MutexLock lock(waiting_mutex);
	Vector<StringName> &methods = get_waiting()[p_node->get_instance_id()];
	if (methods.empty()) {
		++waiting_count;
	}
	if (!methods.has(p_method)) {
		methods.push_back(p_method);
	}
	return OK;
}

void send_calls_that_wait_for(Node *p_node) {
	for (const StringName &method : take_waiting(p_node)) {
		MessageQueue::get_singleton()->push_call(p_node->get_instance_id(), method, nullptr, 0);
	}
}

void forget_calls_that_wait_for(Node *p_node) { take_waiting(p_node); }
