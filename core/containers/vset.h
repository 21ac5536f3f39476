// Set in a sorted array: small, quick to walk and to copy, slow to insert into when large.
#pragma once

#include "core/containers/vector.h"

template <typename T>
class VSet {
	Vector<T> _data;

	// Where the value is, or would go.
	int _lower_bound(const T &p_val) const {
		return int(std::lower_bound(_data.begin(), _data.end(), p_val, Comparator<T>()) - _data.begin());
	}

public:
	int size() const { return _data.size(); }
	bool empty() const { return _data.empty(); }
	void clear() { _data.clear(); }

	const T *begin() const { return _data.begin(); }
	const T *end() const { return _data.end(); }
	const T &operator[](int p_index) const { return _data[p_index]; }

	// The position of the value, -1 when it is missing.
	int find(const T &p_val) const {
		const int pos = _lower_bound(p_val);
		return pos < size() && !(p_val < _data[pos]) ? pos : -1;
	}
	bool has(const T &p_val) const { return find(p_val) >= 0; }

	void insert(const T &p_val) {
		const int pos = _lower_bound(p_val);
		if (pos == size() || p_val < _data[pos]) {
			_data.insert(pos, p_val);
		}
	}

	void erase(const T &p_val) {
		const int pos = find(p_val);
		if (pos >= 0) {
			_data.remove(pos);
		}
	}
};
