// Map in a sorted array: small, quick to walk and to copy, slow to insert into when large. Copies share the array until one of
// them is written.
#pragma once

#include "core/containers/vector.h"

template <typename K, typename V>
class VMap {
public:
	struct Pair {
		K key{};
		V value{};
	};

private:
	CowData<Pair> cowdata;

	// Where the key is, or would go.
	int _lower_bound(const K &p_key, bool &r_exact) const {
		int low = 0;
		int high = size();
		while (low < high) {
			const int middle = (low + high) / 2;
			if (cowdata.ptr()[middle].key < p_key) {
				low = middle + 1;
			} else {
				high = middle;
			}
		}
		r_exact = low < size() && !(p_key < cowdata.ptr()[low].key);
		return low;
	}

public:
	int size() const { return cowdata.size(); }
	bool empty() const { return cowdata.empty(); }
	void clear() { cowdata.resize(0); }

	const Pair *begin() const { return cowdata.ptr(); }
	const Pair *end() const { return cowdata.ptr() + size(); }
	const Pair *get_array() const { return cowdata.ptr(); }

	// The position of the key, -1 when it is missing.
	int find(const K &p_key) const {
		bool exact;
		const int pos = _lower_bound(p_key, exact);
		return exact ? pos : -1;
	}
	bool has(const K &p_key) const { return find(p_key) >= 0; }

	// Replaces the value of a key that is there; returns the position.
	int insert(const K &p_key, const V &p_value) {
		bool exact;
		const int pos = _lower_bound(p_key, exact);
		if (exact) {
			cowdata.get_m(pos).value = p_value;
		} else {
			cowdata.insert(pos, Pair{ p_key, p_value });
		}
		return pos;
	}

	void erase(const K &p_key) {
		const int pos = find(p_key);
		if (pos >= 0) {
			cowdata.remove(pos);
		}
	}

	const V &getv(int p_index) const { return cowdata.get(p_index).value; }
	V &getv(int p_index) { return cowdata.get_m(p_index).value; }
	const K &getk(int p_index) const { return cowdata.get(p_index).key; }

	// Inserts a default value when the key is missing.
	V &operator[](const K &p_key) {
		bool exact;
		const int pos = _lower_bound(p_key, exact);
		if (!exact) {
			cowdata.insert(pos, Pair{ p_key, V() });
		}
		return cowdata.get_m(pos).value;
	}
	// Stops the program when the key is missing.
	const V &operator[](const K &p_key) const {
		const int pos = find(p_key);
		CRASH_IF(pos < 0);
		return getv(pos);
	}
};
