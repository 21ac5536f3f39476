// Hash map whose interface is its order: entries are walked, first to last, in the order in which their keys came in. Handles
// stay good for walking on when their entry is erased.
//
//	for (auto E = map.front(); E; E = E.next()) ...
#pragma once

#include "core/containers/hash_map.h"

template <typename K, typename V, typename Hasher = HashMapHasherDefault, typename C = HashMapComparatorDefault<K>>
class OrderedHashMap {
	using Map = HashMap<K, V, Hasher, C>;

	Map map;

	template <typename E, typename Value>
	class Handle {
		friend class OrderedHashMap;

		E *list_element = nullptr;
		E *next_element = nullptr;
		E *prev_element = nullptr;

		explicit Handle(E *p_element) : list_element(p_element) {
			if (p_element) {
				next_element = p_element->next();
				prev_element = p_element->prev();
			}
		}

	public:
		Handle() = default;

		Handle next() const { return Handle(next_element); }
		Handle prev() const { return Handle(prev_element); }
		explicit operator bool() const { return list_element != nullptr; }
		bool operator==(const Handle &p_other) const { return list_element == p_other.list_element; }

		const K &key() const {
			CRASH_IF(!list_element);
			return list_element->key();
		}
		Value &value() const {
			CRASH_IF(!list_element);
			return list_element->value();
		}
		Value &get() const { return value(); }
	};

public:
	using Element = Handle<typename Map::Element, V>;
	using ConstElement = Handle<const typename Map::Element, const V>;

	int size() const { return map.size(); }
	bool empty() const { return map.empty(); }

	Element front() { return Element(map.front()); }
	ConstElement front() const { return ConstElement(map.front()); }
	Element back() { return Element(map.back()); }
	ConstElement back() const { return ConstElement(map.back()); }
	auto begin() { return map.begin(); }
	auto end() { return map.end(); }
	auto begin() const { return map.begin(); }
	auto end() const { return map.end(); }

	Element find(const K &p_key) { return Element(map.find(p_key)); }
	ConstElement find(const K &p_key) const { return ConstElement(map.find(p_key)); }
	bool has(const K &p_key) const { return map.has(p_key); }
	V *getptr(const K &p_key) { return map.getptr(p_key); }
	const V *getptr(const K &p_key) const { return map.getptr(p_key); }

	// Inserts a default value when the key is missing.
	V &operator[](const K &p_key) { return map[p_key]; }
	// Stops the program when the key is missing.
	const V &operator[](const K &p_key) const {
		const typename Map::Element *e = map.find(p_key);
		CRASH_IF(!e);
		return e->value();
	}

	// A key that is there keeps its place.
	Element insert(const K &p_key, const V &p_value) { return Element(map.set(p_key, p_value)); }
	void erase(const Element &p_element) { map.erase(p_element.list_element); }
	bool erase(const K &p_key) { return map.erase(p_key); }
	void clear() { map.clear(); }
};
