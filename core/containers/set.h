// Ordered set. Elements never move: a pointer to an `Element` is good until that element is erased.
//
//	for (const String &name : names) ...   in order
#pragma once

#include "core/containers/rb_tree.h"

#include <initializer_list>

template <typename T>
class SetElement : public RBNode {
	T _value;

public:
	explicit SetElement(const T &p_value) : _value(p_value) {}

	const T &get() const { return _value; }
	SetElement *next() { return static_cast<SetElement *>(RBNode::next); }
	const SetElement *next() const { return static_cast<const SetElement *>(RBNode::next); }
	SetElement *prev() { return static_cast<SetElement *>(RBNode::prev); }
	const SetElement *prev() const { return static_cast<const SetElement *>(RBNode::prev); }

	const T &_get_key() const { return _value; }
	const T &_get_item() const { return _value; }
};

template <typename T, typename C = Comparator<T>, typename A = DefaultAllocator>
class Set : public RBContainer<SetElement<T>, T, C, A> {
public:
	using Element = SetElement<T>;

	Set() = default;
	Set(std::initializer_list<T> p_values) {
		for (const T &value : p_values) {
			insert(value);
		}
	}

	// The element that holds the value, also when it was there before.
	Element *insert(const T &p_value) {
		bool created;
		return this->_find_or_create(p_value, created, p_value);
	}
};
