// Set in an array that is always sorted (the invariant): small, quick to walk and to copy, slow to insert into when large.
#pragma once

#include "core/containers/vector.h"

template <typename T>
class VSet {
	Vector<T> data;

	// Where the value is, or would go.
	int _lower_bound(const T &p_val) const {
		return int(std::lower_bound(data.begin(), data.end(), p_val, Comparator<T>()) - data.begin());
	}

public:
	int size() const { return data.size(); }
	bool empty() const { return data.empty(); }
	void clear() { data.clear(); }

	const T *begin() const { return data.begin(); }
	const T *end() const { return data.end(); }
	const T &operator[](int p_index) const { return data[p_index]; }

	// The position of the value, -1 when it is missing.
	int find(const T &p_val) const {
		const int pos = _lower_bound(p_val);
		return pos < size() && !(p_val < data[pos]) ? pos : -1;
	}
	bool has(const T &p_val) const { return find(p_val) >= 0; }

	void insert(const T &p_val) {
		const int pos = _lower_bound(p_val);
		if (pos == size() || p_val < data[pos]) {
			data.insert(pos, p_val);
		}
	}

	void erase(const T &p_val) {
		const int pos = find(p_val);
		if (pos >= 0) {
			data.remove(pos);
		}
	}
};
