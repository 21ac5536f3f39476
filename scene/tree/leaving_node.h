// A node on its way out of the tree. What is added to it meanwhile stays outside.
#pragma once

#include "scene/tree/node.h"

class LeavingNode {
	static constinit thread_local LeavingNode *innermost;

	const Node *const _node;
	LeavingNode *const outer = innermost;
	bool _in_classes = false;

public:
	explicit LeavingNode(const Node *p_node) : _node(p_node) { innermost = this; }
	~LeavingNode() { innermost = outer; }
	LeavingNode(const LeavingNode &) = delete;
	LeavingNode &operator=(const LeavingNode &) = delete;

	static bool is_leaving(const Node *p_node) {
		const LeavingNode *leaving = innermost;
		while (leaving && leaving->_node != p_node) {
			leaving = leaving->outer;
		}
		return leaving;
	}

	// Its classes take it out one after the other. What one of them emits must not take out or free a node above: the others would find
	// neither tree nor viewport.
	void enter_classes() { _in_classes = true; }
	static void finish_classes(const Node *p_node) {
		if (innermost && innermost->_node == p_node) {
			innermost->_in_classes = false;
		}
	}
	static bool is_in_classes_below(const Node *p_node) {
		const LeavingNode *leaving = innermost;
		while (leaving && !(leaving->_in_classes && p_node->is_a_parent_of(leaving->_node))) {
			leaving = leaving->outer;
		}
		return leaving;
	}
};
