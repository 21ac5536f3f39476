// Nodes that come and go just now. Their handlers may send them, or the nodes above, the other way. `Node` asks after each handler:
//
//	ComingNode     is the node still where it came to, or is the rest of its welcome off?
//	LeavingNode    which steps of leaving the tree has the node behind it? Each happens once.
//	Parting        who is losing a child, or dying, and must neither be freed nor begin that again?
//
// All three are lists of what stands on this thread's stack, so that nodes that stay where they are carry nothing for it. Others
// nearly always do with an `ObjectGuard`.
#pragma once

#include "scene/tree/node.h"

// A node on its way out of the tree. What is added to it meanwhile stays outside.
class LeavingNode {
public:
	enum Step {
		NOTHING,
		SCRIPT,
		SIGNAL,
		// Its classes take it out one after the other. What one of them emits must not take out or free a node above: the others would find
		// neither tree nor viewport.
		CLASSES,
		AFTER_CLASSES,
		TREE,
	};

private:
	static constinit thread_local LeavingNode *innermost;

	const Node *const _node;
	LeavingNode *const outer = innermost;
	Step _step;

	static LeavingNode *find(const Node *p_node) {
		LeavingNode *leaving = innermost;
		while (leaving && leaving->_node != p_node) {
			leaving = leaving->outer;
		}
		return leaving;
	}

public:
	// A handler may take a node above out, and this one with it: that goes on where the first time stands.
	explicit LeavingNode(const Node *p_node) : _node(p_node) {
		const LeavingNode *earlier = find(p_node);
		_step = earlier ? earlier->_step : NOTHING;
		innermost = this;
	}
	~LeavingNode() { innermost = outer; }
	LeavingNode(const LeavingNode &) = delete;
	LeavingNode &operator=(const LeavingNode &) = delete;

	static bool is_leaving(const Node *p_node) { return find(p_node); }
	static bool has_begun(const Node *p_node, Step p_step) {
		const LeavingNode *leaving = find(p_node);
		return leaving && leaving->_step >= p_step;
	}

	// False when that has begun already, or is no longer due.
	bool begin(Step p_step) {
		if (!_node->is_inside_tree() || _step >= p_step) {
			return false;
		}
		_step = p_step;
		return true;
	}
	static void finish_classes(const Node *p_node) {
		if (LeavingNode *leaving = find(p_node)) {
			leaving->_step = AFTER_CLASSES;
		}
	}
	static bool is_in_classes_below(const Node *p_node) {
		const LeavingNode *leaving = innermost;
		while (leaving && !(leaving->_step == CLASSES && p_node->is_a_parent_of(leaving->_node))) {
			leaving = leaving->outer;
		}
		return leaving;
	}
};

// A parent that is losing a child, or a dying one that is losing all. Handlers that run meanwhile must neither start the same again nor
// free the two, nor take a dying one in. The child stays outside, whatever happens to its parent.
class Parting {
	static constinit thread_local const Parting *innermost;

	const Parting *const outer = innermost;
	const Node *const _parent;
	const Node *const _child;
	bool _has_parted = false;

	template <typename Test>
	static bool _is_any(Test p_test) {
		const Parting *parting = innermost;
		while (parting && !p_test(*parting)) {
			parting = parting->outer;
		}
		return parting;
	}

public:
	explicit Parting(const Node *p_parent, const Node *p_child = nullptr) : _parent(p_parent), _child(p_child) { innermost = this; }
	~Parting() { innermost = outer; }
	Parting(const Parting &) = delete;
	Parting &operator=(const Parting &) = delete;

	// From now on the child may get another parent, while this one still tells its children that they have moved.
	void end_leaving() { _has_parted = true; }

	static bool is_leaving(const Node *p_child) {
		return _is_any([=](const Parting &p_any) { return p_any._child == p_child && !p_any._has_parted; });
	}
	static bool is_dying(const Node *p_node) {
		return _is_any([=](const Parting &p_any) { return !p_any._child && p_any._parent == p_node; });
	}
	static bool concerns(const Node *p_node) {
		return _is_any([=](const Parting &p_any) { return p_any._child == p_node || p_any._parent == p_node; });
	}
};

// A node that comes to a parent or into the tree. Handlers may take it away again, free it, or have it come a second time.
class ComingNode {
public:
	enum Place { PARENT, TREE };

private:
	static constinit thread_local ComingNode *innermost;

	const Node *const _node;
	ComingNode *const outer = innermost;
	const Place _place;
	bool _is_there = true;

public:
	ComingNode(const Node *p_node, Place p_place) : _node(p_node), _place(p_place) { innermost = this; }
	~ComingNode() { innermost = outer; }
	ComingNode(const ComingNode &) = delete;
	ComingNode &operator=(const ComingNode &) = delete;

	// Whether it has been there all the time since.
	bool is_there() const { return _is_there; }

	static void take_away(const Node *p_node, Place p_place) {
		for (ComingNode *coming = innermost; coming; coming = coming->outer) {
			if (coming->_node == p_node && coming->_place == p_place) {
				coming->_is_there = false;
			}
		}
	}
};
