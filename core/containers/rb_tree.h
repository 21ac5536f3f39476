// The red-black tree under `Map` and `Set`. The links and their balancing know nothing of keys and are compiled once; only
// the search is a template.
#pragma once

#include "core/base/memory.h"
#include "core/containers/element_iterator.h"

struct RBNode {
	RBNode *parent = nullptr;
	RBNode *left = nullptr;
	RBNode *right = nullptr;
	// Neighbours in key order, so that a step of a walk takes constant time.
	RBNode *next = nullptr;
	RBNode *prev = nullptr;
	bool is_red = true;
};

class RBTree {
	RBNode *&_link_to(RBNode *p_node);
	void _rotate_left(RBNode *p_node);
	void _rotate_right(RBNode *p_node);
	void _fix_insert(RBNode *p_node);
	void _fix_erase(RBNode *p_node, RBNode *p_parent);

public:
	RBNode *root = nullptr;
	int size = 0;

	RBNode *first() const;
	RBNode *last() const;
	// Hangs a new node under p_parent, whose link on that side is free; the first node has no parent.
	void insert(RBNode *p_node, RBNode *p_parent, bool p_left);
	void erase(RBNode *p_node);
};

// What `Map` and `Set` share. E is the element, derived from RBNode, with `const K &_get_key() const`; C orders the keys.
template <typename E, typename K, typename C, typename A>
class RBContainer {
	static void _free(RBNode *p_node) {
		while (p_node) {
			_free(p_node->left);
			RBNode *right = p_node->right;
			memdelete_allocator<A>(static_cast<E *>(p_node));
			p_node = right;
		}
	}

protected:
	RBTree tree;
	[[no_unique_address]] C less;

	E *_find(const K &p_key) const {
		RBNode *node = tree.root;
		while (node) {
			const K &key = static_cast<E *>(node)->_get_key();
			if (less(p_key, key)) {
				node = node->left;
			} else if (less(key, p_key)) {
				node = node->right;
			} else {
				break;
			}
		}
		return static_cast<E *>(node);
	}

	// The element with this key; a new one is built from the arguments, and r_created tells.
	template <typename... Args>
	E *_find_or_create(const K &p_key, bool &r_created, Args &&...p_args) {
		RBNode *parent = nullptr;
		RBNode *node = tree.root;
		bool left = false;
		while (node) {
			const K &key = static_cast<E *>(node)->_get_key();
			parent = node;
			if (less(p_key, key)) {
				left = true;
				node = node->left;
			} else if (less(key, p_key)) {
				left = false;
				node = node->right;
			} else {
				r_created = false;
				return static_cast<E *>(node);
			}
		}
		r_created = true;
		E *element = memnew_allocator<E, A>(std::forward<Args>(p_args)...);
		tree.insert(element, parent, left);
		return element;
	}

	RBContainer() = default;
	RBContainer(const RBContainer &p_from) { *this = p_from; }
	RBContainer(RBContainer &&p_from) noexcept : tree(std::exchange(p_from.tree, RBTree())) {}
	~RBContainer() { clear(); }
	RBContainer &operator=(const RBContainer &p_from) {
		if (this != &p_from) {
			clear();
			RBNode *last = nullptr;
			for (const E *element = p_from.front(); element; element = element->next()) {
				RBNode *copy = memnew_allocator<E, A>(*element);
				tree.insert(copy, last, false);
				last = copy;
			}
		}
		return *this;
	}
	RBContainer &operator=(RBContainer &&p_from) noexcept {
		SWAP(tree, p_from.tree);
		return *this;
	}

public:
	int size() const { return tree.size; }
	bool empty() const { return tree.size == 0; }

	// In key order.
	E *front() { return static_cast<E *>(tree.first()); }
	const E *front() const { return static_cast<const E *>(tree.first()); }
	E *back() { return static_cast<E *>(tree.last()); }
	const E *back() const { return static_cast<const E *>(tree.last()); }
	auto begin() { return ElementIterator<E>(front()); }
	auto end() { return ElementIterator<E>(); }
	auto begin() const { return ElementIterator<const E>(front()); }
	auto end() const { return ElementIterator<const E>(); }

	// Null when there is none.
	E *find(const K &p_key) { return _find(p_key); }
	const E *find(const K &p_key) const { return _find(p_key); }
	bool has(const K &p_key) const { return _find(p_key) != nullptr; }

	// The first element whose key is not below p_key.
	E *lower_bound(const K &p_key) {
		RBNode *found = nullptr;
		for (RBNode *node = tree.root; node;) {
			if (less(static_cast<E *>(node)->_get_key(), p_key)) {
				node = node->right;
			} else {
				found = node;
				node = node->left;
			}
		}
		return static_cast<E *>(found);
	}
	const E *lower_bound(const K &p_key) const { return const_cast<RBContainer *>(this)->lower_bound(p_key); }

	void erase(E *p_element) {
		FAIL_NULL(p_element);
		tree.erase(p_element);
		memdelete_allocator<A>(p_element);
	}
	bool erase(const K &p_key) {
		E *element = _find(p_key);
		if (element) {
			erase(element);
		}
		return element != nullptr;
	}
	void clear() { _free(std::exchange(tree, RBTree()).root); }
};
