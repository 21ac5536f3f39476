// Ordered map. Elements never move: a pointer to an `Element` or a value is good until that element is erased.
//
//	for (const auto &[name, value] : map) ...                             in key order
//	if (const Map<int, String>::Element *E = map.find(id)) use(E->value());
//
// `StringName` keys are ordered by address, which changes from run to run: sort them before they reach a file or a reader.
#pragma once

#include "core/containers/pair.h"
#include "core/containers/rb_tree.h"

template <typename K, typename V>
class MapElement : public RBNode {
	KeyValue<K, V> item;

public:
	explicit MapElement(const K &p_key) : item{ p_key, V() } {}
	MapElement(const K &p_key, const V &p_value) : item{ p_key, p_value } {}

	const K &key() const { return item.key; }
	V &value() { return item.value; }
	const V &value() const { return item.value; }
	V &get() { return item.value; }
	const V &get() const { return item.value; }
	MapElement *next() { return static_cast<MapElement *>(RBNode::next); }
	const MapElement *next() const { return static_cast<const MapElement *>(RBNode::next); }
	MapElement *prev() { return static_cast<MapElement *>(RBNode::prev); }
	const MapElement *prev() const { return static_cast<const MapElement *>(RBNode::prev); }

	const K &_get_key() const { return item.key; }
	KeyValue<K, V> &_get_item() { return item; }
	const KeyValue<K, V> &_get_item() const { return item; }
};

template <typename K, typename V, typename C = Comparator<K>, typename A = DefaultAllocator>
class Map : public RBContainer<MapElement<K, V>, K, C, A> {
public:
	using Element = MapElement<K, V>;

	// Replaces the value of a key that is there.
	Element *insert(const K &p_key, const V &p_value) {
		bool created;
		Element *element = this->_find_or_create(p_key, created, p_key, p_value);
		if (!created) {
			element->value() = p_value;
		}
		return element;
	}

	// Inserts a default value when the key is missing.
	V &operator[](const K &p_key) {
		bool created;
		return this->_find_or_create(p_key, created, p_key)->value();
	}
	// Stops the program when the key is missing.
	const V &operator[](const K &p_key) const {
		const Element *e = this->find(p_key);
		CRASH_IF(!e);
		return e->value();
	}
};
