// The dynamic array. Copying one shares its elements; the first write through a shared one makes them private.
//
//	names.push_back("a");
//	names.write[0] = "b";                   writes go through `write`, `set` or `ptrw()`
//	for (const String &name : names) ...    loops only read, so they never copy
//
// A pointer or reference to an element is good until the vector is next changed. Elements are moved as bytes when the vector
// grows: a type that points into itself can't live here.
#pragma once

#include "core/containers/cowdata.h"
#include "core/containers/sort_array.h"

#include <initializer_list>

template <typename T>
class Vector;

template <typename T>
class VectorWriteProxy {
public:
	ALWAYS_INLINE T &operator[](int p_index) {
		CRASH_INDEX(p_index, ((Vector<T> *)(this))->_cowdata.size());
		return ((Vector<T> *)(this))->_cowdata.ptrw()[p_index];
	}
};

template <typename T>
class Vector {
	friend class VectorWriteProxy<T>;

public:
	[[no_unique_address]] VectorWriteProxy<T> write;

private:
	CowData<T> _cowdata;

public:
	Vector() = default;
	Vector(const Vector &p_from) : _cowdata(p_from._cowdata) {}
	Vector(Vector &&p_from) noexcept : _cowdata(std::move(p_from._cowdata)) {}
	Vector(std::initializer_list<T> p_elements) {
		if (resize(int(p_elements.size())) == OK) {
			std::copy(p_elements.begin(), p_elements.end(), ptrw());
		}
	}
	Vector &operator=(const Vector &p_from) {
		_cowdata = p_from._cowdata;
		return *this;
	}
	Vector &operator=(Vector &&p_from) noexcept {
		_cowdata = std::move(p_from._cowdata);
		return *this;
	}

	ALWAYS_INLINE int size() const { return _cowdata.size(); }
	ALWAYS_INLINE bool empty() const { return _cowdata.empty(); }
	ALWAYS_INLINE const T *ptr() const { return _cowdata.ptr(); }
	ALWAYS_INLINE T *ptrw() { return _cowdata.ptrw(); }
	ALWAYS_INLINE const T *begin() const { return ptr(); }
	ALWAYS_INLINE const T *end() const { return ptr() + size(); }

	// An index out of range stops the program.
	ALWAYS_INLINE const T &operator[](int p_index) const { return _cowdata.get(p_index); }
	ALWAYS_INLINE const T &get(int p_index) const { return _cowdata.get(p_index); }
	void set(int p_index, const T &p_elem) { _cowdata.set(p_index, p_elem); }

	// New elements are default-constructed; those of plain types hold whatever was there.
	Error resize(int p_size) { return _cowdata.resize(p_size); }
	void clear() { resize(0); }
	Error insert(int p_pos, T p_val) { return _cowdata.insert(p_pos, std::move(p_val)); }
	void remove(int p_index) { _cowdata.remove(p_index); }

	// True on failure.
	bool push_back(T p_elem) {
		const Error err = _cowdata.push_back(std::move(p_elem));
		FAIL_IF_V(err, true);
		return false;
	}

	void append_array(Vector p_other) {
		const int count = size();
		if (p_other.empty()) {
			return;
		}
		if (count == 0) {
			*this = std::move(p_other);
		} else if (resize(count + p_other.size()) == OK) {
			std::copy(p_other.begin(), p_other.end(), ptrw() + count);
		}
	}

	// Removes the first element that equals the value.
	bool erase(const T &p_val) {
		const int index = find(p_val);
		if (index < 0) {
			return false;
		}
		remove(index);
		return true;
	}

	// -1 when there is none.
	int find(const T &p_val, int p_from = 0) const {
		for (int i = MAX(p_from, 0); i < size(); ++i) {
			if (ptr()[i] == p_val) {
				return i;
			}
		}
		return -1;
	}
	bool has(const T &p_val) const { return find(p_val) >= 0; }

	void fill(const T &p_val) {
		// The value may be one of the elements.
		const T kept = p_val;
		std::fill_n(ptrw(), size(), kept);
	}

	void invert() {
		T *elements = ptrw();
		for (int i = 0, j = size() - 1; i < j; ++i, --j) {
			SWAP(elements[i], elements[j]);
		}
	}

	// Both ends are inclusive; negative indices count from the end.
	Vector subarray(int p_from, int p_to) const {
		p_from += p_from < 0 ? size() : 0;
		p_to += p_to < 0 ? size() : 0;
		FAIL_INDEX_V(p_from, size(), Vector());
		FAIL_INDEX_V(p_to, size(), Vector());
		Vector part;
		if (part.resize(p_to - p_from + 1) == OK && !part.empty()) {
			std::copy(ptr() + p_from, ptr() + p_to + 1, part.ptrw());
		}
		return part;
	}

	void sort() { sort_custom<Comparator<T>>(); }

	template <typename C>
	void sort_custom(const C &p_comparator = C()) {
		if (!empty()) {
			SortArray<T, C>{ p_comparator }.sort(ptrw(), size());
		}
	}

	bool operator==(const Vector &p_other) const {
		return ptr() == p_other.ptr() || (size() == p_other.size() && std::equal(begin(), end(), p_other.begin()));
	}
};
