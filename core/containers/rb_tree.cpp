/*
 * Links nodes into a red-black tree and takes them out without comparing keys: the caller picks
 * the place, and the code restores the colours. Insertion and removal also maintain the next and
 * prev chain, through which removal finds a successor. Each then leaves the balance to a fixing
 * pass that climbs from the changed spot, recolouring and rotating. Rotations keep key order, so
 * they leave the chain alone. Nodes are neither allocated nor freed here.
 */
#include "core/containers/rb_tree.h"

static bool _is_red(const RBNode *p_node) { return p_node && p_node->is_red; }

RBNode *RBTree::first() const {
	RBNode *node = root;
	while (node && node->left) {
		node = node->left;
	}
	return node;
}

RBNode *RBTree::last() const {
	RBNode *node = root;
	while (node && node->right) {
		node = node->right;
	}
	return node;
}

// The pointer that leads down to the node.
RBNode *&RBTree::_link_to(RBNode *p_node) {
	RBNode *parent = p_node->parent;
	return !parent ? root : (parent->left == p_node ? parent->left : parent->right);
}

// The right child must exist, since it takes the place of p_node. The link from above is
// redirected first, because _link_to finds it through p_node->parent, which the last step
// overwrites.
void RBTree::_rotate_left(RBNode *p_node) {
	RBNode *up = p_node->right;
	_link_to(p_node) = up;
	up->parent = p_node->parent;
	p_node->right = up->left;
	if (up->left) {
		up->left->parent = p_node;
	}
	up->left = p_node;
	p_node->parent = up;
}

void RBTree::_rotate_right(RBNode *p_node) {
	RBNode *up = p_node->left;
	_link_to(p_node) = up;
	up->parent = p_node->parent;
	p_node->left = up->right;
	if (up->right) {
		up->right->parent = p_node;
	}
	up->right = p_node;
	p_node->parent = up;
}

void RBTree::insert(RBNode *p_node, RBNode *p_parent, bool p_left) {
	p_node->parent = p_parent;
	p_node->left = p_node->right = nullptr;
	p_node->is_red = true;
	if (!p_parent) {
		root = p_node;
		p_node->next = p_node->prev = nullptr;
	} else {
		(p_left ? p_parent->left : p_parent->right) = p_node;
		// With a parent 20 whose prev is 10, a new left child 15 gets next 20 and prev 10.
		p_node->next = p_left ? p_parent : p_parent->next;
		p_node->prev = p_left ? p_parent->prev : p_parent;
		if (p_node->next) {
			p_node->next->prev = p_node;
		}
		if (p_node->prev) {
			p_node->prev->next = p_node;
		}
	}
	++size;
	_fix_insert(p_node);
}

// A red node must not have a red parent.
void RBTree::_fix_insert(RBNode *p_node) {
	RBNode *node = p_node;
	while (_is_red(node->parent)) {
		RBNode *parent = node->parent;
		// Never null here: the root is kept black, so a red parent is not the root.
		RBNode *grandparent = parent->parent;
		const bool parent_is_left = parent == grandparent->left;
		RBNode *uncle = parent_is_left ? grandparent->right : grandparent->left;
		if (_is_red(uncle)) {
			parent->is_red = uncle->is_red = false;
			// Black counts below stay equal, but the grandparent may now clash with its own
			// parent, so the check resumes there.
			grandparent->is_red = true;
			node = grandparent;
			continue;
		}
		if (parent_is_left) {
			if (node == parent->right) {
				// An inner node is turned outward first: 30 over 10 over 20 becomes 30 over 20
				// over 10, and the next rotation lifts 20.
				_rotate_left(parent);
				parent = node;
			}
			_rotate_right(grandparent);
		} else {
			if (node == parent->left) {
				_rotate_right(parent);
				parent = node;
			}
			_rotate_left(grandparent);
		}
		parent->is_red = false;
		grandparent->is_red = true;
		break;
	}
	root->is_red = false;
}

void RBTree::erase(RBNode *p_node) {
	// A node with two children gives its place to its successor, which has no left child.
	RBNode *leaving = p_node->left && p_node->right ? p_node->next : p_node;
	RBNode *child = leaving->left ? leaving->left : leaving->right;
	RBNode *parent = leaving->parent;
	_link_to(leaving) = child;
	if (child) {
		child->parent = parent;
	}
	if (!leaving->is_red) {
		_fix_erase(child, parent);
	}
	if (leaving != p_node) {
		// Copied only now, because the fix above ran with p_node still linked and may have changed
		// its links and colour.
		leaving->parent = p_node->parent;
		leaving->left = p_node->left;
		leaving->right = p_node->right;
		leaving->is_red = p_node->is_red;
		_link_to(p_node) = leaving;
		if (leaving->left) {
			leaving->left->parent = leaving;
		}
		if (leaving->right) {
			leaving->right->parent = leaving;
		}
	}
	if (p_node->next) {
		p_node->next->prev = p_node->prev;
	}
	if (p_node->prev) {
		p_node->prev->next = p_node->next;
	}
	--size;
}

// The paths through p_node, which may be null, are one black node short.
void RBTree::_fix_erase(RBNode *p_node, RBNode *p_parent) {
	RBNode *node = p_node;
	RBNode *parent = p_parent;
	while (parent && !_is_red(node)) {
		const bool is_left = node == parent->left;
		RBNode *sibling = is_left ? parent->right : parent->left;
		if (sibling->is_red) {
			// Rotating a red sibling up leaves the shortage in place but gives the node a black
			// sibling, which the cases below need.
			sibling->is_red = false;
			parent->is_red = true;
			if (is_left) {
				_rotate_left(parent);
				sibling = parent->right;
			} else {
				_rotate_right(parent);
				sibling = parent->left;
			}
		}
		if (!_is_red(sibling->left) && !_is_red(sibling->right)) {
			// Now both sides are one short, so the shortage moves up to the parent; a red parent
			// ends the loop and is blackened below.
			sibling->is_red = true;
			node = parent;
			parent = node->parent;
			continue;
		}
		if (is_left) {
			if (!_is_red(sibling->right)) {
				sibling->left->is_red = false;
				sibling->is_red = true;
				_rotate_right(sibling);
				sibling = parent->right;
			}
			sibling->right->is_red = false;
			// The sibling takes over the parent's place and colour, and the blackened parent
			// supplies the missing black node.
			sibling->is_red = parent->is_red;
			parent->is_red = false;
			_rotate_left(parent);
		} else {
			if (!_is_red(sibling->left)) {
				sibling->right->is_red = false;
				sibling->is_red = true;
				_rotate_left(sibling);
				sibling = parent->left;
			}
			sibling->left->is_red = false;
			sibling->is_red = parent->is_red;
			parent->is_red = false;
			_rotate_right(parent);
		}
		return;
	}
	if (node) {
		node->is_red = false;
	}
}
