// Sorts elements into groups (union-find): two that are merged are in one group from then on, with all that were in a group with either.
//
// Everything comes out in the order of the elements' values, so that the same calls always give the same lists.
#pragma once

#include "core/containers/map.h"
#include "core/containers/vector.h"

template <typename T>
class DisjointSet {
	struct Element {
		T parent;
		// No chain of parents that leads here is longer.
		int rank = 0;
	};
	mutable Map<T, Element> elements;

	T _find_root(const T &p_value) const {
		T root = p_value;
		while (elements[root].parent != root) {
			root = elements[root].parent;
		}
		// All on the way point straight at it from now on.
		for (T value = p_value; value != root;) {
			value = std::exchange(elements[value].parent, root);
		}
		return root;
	}

public:
	void insert(const T &p_value) {
		if (!elements.has(p_value)) {
			elements.insert(p_value, Element{ p_value });
		}
	}

	void merge(const T &p_a, const T &p_b) {
		insert(p_a);
		insert(p_b);
		T root = _find_root(p_a);
		T other = _find_root(p_b);
		if (root == other) {
			return;
		}
		if (elements[root].rank < elements[other].rank) {
			SWAP(root, other);
		}
		elements[root].rank += elements[root].rank == elements[other].rank;
		elements[other].parent = root;
	}

	// One element of each group, the same that `get_groups` goes by.
	Vector<T> get_roots() const {
		Vector<T> roots;
		for (const auto &[value, element] : elements) {
			if (element.parent == value) {
				roots.push_back(value);
			}
		}
		return roots;
	}

	// The members of each group, in the order of the roots.
	Vector<Vector<T>> get_groups() const {
		Map<T, int> places;
		Vector<Vector<T>> groups;
		for (const T &root : get_roots()) {
			places.insert(root, groups.size());
			groups.push_back(Vector<T>());
		}
		for (const auto &[value, element] : elements) {
			groups.write[places[_find_root(value)]].push_back(value);
		}
		return groups;
	}
};
