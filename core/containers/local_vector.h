// The dynamic array of inner loops: never shared, writable through plain indexing, and it keeps its room when it shrinks.
// An index out of range stops the program, and so does a lack of memory.
#pragma once

#include "core/base/memory.h"
#include "core/containers/sort_array.h"

#include <initializer_list>

// Keeps its elements in one block, of which the first `count` slots hold live objects and the rest
// is raw memory, so elements are built in place and destroyed by hand. Growth goes through
// `_set_capacity()`, which may move the block and so ends the use of earlier pointers and
// iterators. Shrinking only destroys elements; `reset()`, which the destructor calls, gives the
// block back.
template <typename T>
class LocalVector {
	uint32_t count = 0;
	uint32_t capacity = 0;
	T *data = nullptr;

	// p_capacity must be at least `count`. Plain types are carried over as bytes by the
	// reallocation; others are move-constructed into a new block, and each old object is destroyed
	// before the old block is freed.
	void _set_capacity(uint32_t p_capacity) {
		if constexpr (std::is_trivially_copyable_v<T>) {
			data = static_cast<T *>(Memory::realloc_static(data, uint64_t(p_capacity) * sizeof(T)));
			CRASH_IF(!data, "Out of memory");
		} else {
			T *old = data;
			data = static_cast<T *>(Memory::alloc_static(uint64_t(p_capacity) * sizeof(T)));
			CRASH_IF(!data, "Out of memory");
			for (uint32_t i = 0; i < count; ++i) {
				new (&data[i]) T(std::move(old[i]));
				old[i].~T();
			}
			if (old) {
				Memory::free_static(old);
			}
		}
		capacity = p_capacity;
	}

public:
	LocalVector() = default;
	LocalVector(std::initializer_list<T> p_elements) {
		reserve(uint32_t(p_elements.size()));
		for (const T &element : p_elements) {
			push_back(element);
		}
	}
	LocalVector(const LocalVector &p_from) { *this = p_from; }
	LocalVector(LocalVector &&p_from) noexcept { *this = std::move(p_from); }
	~LocalVector() { reset(); }
	LocalVector &operator=(const LocalVector &p_from) {
		if (this != &p_from) {
			clear();
			reserve(p_from.count);
			for (const T &element : p_from) {
				new (&data[count++]) T(element);
			}
		}
		return *this;
	}
	LocalVector &operator=(LocalVector &&p_from) noexcept {
		SWAP(count, p_from.count);
		SWAP(capacity, p_from.capacity);
		SWAP(data, p_from.data);
		return *this;
	}

	uint32_t size() const { return count; }
	bool empty() const { return count == 0; }
	T *ptr() { return data; }
	const T *ptr() const { return data; }
	T *begin() { return data; }
	T *end() { return data + count; }
	const T *begin() const { return data; }
	const T *end() const { return data + count; }

	T &operator[](uint32_t p_index) {
		CRASH_INDEX(p_index, count);
		return data[p_index];
	}
	const T &operator[](uint32_t p_index) const {
		CRASH_INDEX(p_index, count);
		return data[p_index];
	}

	// Taking the value by copy keeps it good when it comes from this array and growth moves the
	// block. Room grows 0, 1, 2, 4, 8.
	void push_back(T p_elem) {
		if (unlikely(count == capacity)) {
			_set_capacity(capacity == 0 ? 1 : capacity * 2);
		}
		new (&data[count++]) T(std::move(p_elem));
	}

	void remove(uint32_t p_index) {
		CRASH_INDEX(p_index, count);
		// Shifting the tail leaves a moved-from object at the end: removing index 1 of a, b, c, d
		// gives a, c, d and destroys slot 3.
		std::move(data + p_index + 1, data + count, data + p_index);
		data[--count].~T();
	}
	// The last element takes the place of the removed one.
	void remove_unordered(uint32_t p_index) {
		CRASH_INDEX(p_index, count);
		// The count drops in the test itself, so `data[count]` is the last element from here on.
		// Removing that one skips a move onto itself.
		if (p_index != --count) {
			data[p_index] = std::move(data[count]);
		}
		data[count].~T();
	}
	// Removes the first element that equals the value.
	bool erase(const T &p_val) {
		const int64_t index = find(p_val);
		if (index < 0) {
			return false;
		}
		remove(uint32_t(index));
		return true;
	}
	void insert(uint32_t p_pos, T p_val) {
		// One past the end is allowed and appends. The sum is taken in 64 bits so that it can't
		// wrap.
		CRASH_INDEX(p_pos, int64_t(count) + 1);
		push_back(std::move(p_val));
		// Inserting x at 1 into a, b, c first gives a, b, c, x; the rotation then makes it a, x,
		// b, c.
		std::rotate(data + p_pos, data + count - 1, data + count);
	}

	// -1 when there is none.
	int64_t find(const T &p_val, uint32_t p_from = 0) const {
		for (uint32_t i = p_from; i < count; ++i) {
			if (data[i] == p_val) {
				return i;
			}
		}
		return -1;
	}
	bool has(const T &p_val) const { return find(p_val) >= 0; }

	// New elements are value-initialised, plain ones too.
	void resize(uint32_t p_size) {
		while (count > p_size) {
			data[--count].~T();
		}
		reserve(p_size);
		// `clear()` and the destructor come through this method too, so T needs a default
		// constructor.
		while (count < p_size) {
			new (&data[count++]) T();
		}
	}
	void reserve(uint32_t p_capacity) {
		if (p_capacity > capacity) {
			_set_capacity(next_power_of_2(p_capacity));
		}
	}
	void clear() { resize(0); }
	// Gives the memory back as well.
	void reset() {
		clear();
		if (data) {
			Memory::free_static(std::exchange(data, nullptr));
			capacity = 0;
		}
	}

	void invert() { std::reverse(begin(), end()); }
	void sort() { sort_custom<Comparator<T>>(); }
	template <typename C>
	void sort_custom(const C &p_comparator = C()) {
		SortArray<T, C>{ p_comparator }.sort(data, count);
	}
};
