// Has the main thread call a method that a node's own class has bound, with the next flush of its message queue.
//
// Nodes outside the tree belong to the thread that puts them together: what another one than the main thread asks for there waits until
// the node enters the tree.
#pragma once

#include "scene/tree/node.h"

Error call_soon(Node *p_node, const StringName &p_method);

// For `Node` itself.
class CallsThatWait {
	friend Error call_soon(Node *p_node, const StringName &p_method);

	// Few nodes ever have any.
	static inline std::atomic<int> node_count = 0;

	static Vector<StringName> _take(const Node *p_node);
	static void _send(const Node *p_node);

public:
	// When the node enters the tree.
	static void send(const Node *p_node) {
		if (unlikely(node_count.load(std::memory_order_relaxed) != 0)) {
			_send(p_node);
		}
	}
	// When it dies.
	static void forget(const Node *p_node) {
		if (unlikely(node_count.load(std::memory_order_relaxed) != 0)) {
			_take(p_node);
		}
	}
};
