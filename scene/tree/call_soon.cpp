/*
 * Queues a method call on a node, or keeps the method's name under the node's id when another
 * thread asks while the node is outside the tree. Entering the tree moves the kept names to the
 * message queue, and the node's death drops them. One mutex guards the table.
 */
#include "scene/tree/call_soon.h"

#include "core/base/mutex.h"
#include "core/base/thread.h"
#include "core/object/message_queue.h"

static BinaryMutex waiting_mutex;

static HashMap<ObjectID, Vector<StringName>> &get_waiting() {
	// Never destroyed: nodes that nobody has freed would outlive the names.
	static HashMap<ObjectID, Vector<StringName>> &waiting = *new HashMap<ObjectID, Vector<StringName>>;
	return waiting;
}

Error call_soon(Node *p_node, const StringName &p_method) {
	if (p_node->is_inside_tree() || Thread::is_main_thread()) {
		return MessageQueue::get_singleton()->push_call(p_node->get_instance_id(), p_method, nullptr, 0);
	}
	const MutexLock lock(waiting_mutex);
	Vector<StringName> &methods = get_waiting()[p_node->get_instance_id()];
	// An empty list means that the entry is new, so a node counts once however many methods wait
	// for it.
	if (methods.empty()) {
		++CallsThatWait::node_count;
	}
	if (!methods.has(p_method)) {
		methods.push_back(p_method);
	}
	return OK;
}

Vector<StringName> CallsThatWait::_take(const Node *p_node) {
	Vector<StringName> methods;
	const MutexLock lock(waiting_mutex);
	if (const Vector<StringName> *found = get_waiting().getptr(p_node->get_instance_id())) {
		// Copied before the erase, which destroys the list that `found` points to.
		methods = *found;
		get_waiting().erase(p_node->get_instance_id());
		--node_count;
	}
	return methods;
}

void CallsThatWait::_send(const Node *p_node) {
	// _take has released the mutex by the time the calls are pushed.
	for (const StringName &method : _take(p_node)) {
		MessageQueue::get_singleton()->push_call(p_node->get_instance_id(), method, nullptr, 0);
	}
}
