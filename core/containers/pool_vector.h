// The array type of scripts and of large data: images, meshes, sound. A handle of one pointer; copying it shares the elements,
// and the first change through a handle that shares them makes a private copy.
//
//	PoolVector<int>::Write w = numbers.write();   then w[i] = ..., or w.ptr()
//	for (int number : numbers.read()) ...
//
// Elements are reached through `Read` and `Write`. `release()` them before the array is resized: an array that shares its elements
// with nobody refuses that while one is open, and one that shares them leaves them behind. They don't keep the elements alive.
// Handles may live on different threads; one handle belongs to one thread at a time. Elements are moved as bytes when the array
// grows: a type that points into itself can't live here.
#pragma once

#include "core/base/memory.h"
#include "core/base/safe_refcount.h"

#include <algorithm>
#include <initializer_list>

class String;

// Where the elements of pool arrays come from, and the figures that the performance monitors show.
class MemoryPool {
public:
	class LockCount {
		std::atomic<uint32_t> _count = 0;

	public:
		uint32_t get() const { return _count.load(std::memory_order_acquire); }
		void lock() { _count.fetch_add(1, std::memory_order_relaxed); }
		void unlock() { _count.fetch_sub(1, std::memory_order_release); }
	};

	// Stands in front of the elements.
	struct Alloc {
		// Arrays that share the elements.
		SafeRefCount refcount;
		// Open accessors.
		LockCount lock;
		// Of the elements, in bytes.
		uint64_t size = 0;
	};
	static_assert(sizeof(Alloc) == 16);

	// Limit on the number of arrays that hold elements.
	static uint32_t alloc_count;
	static std::atomic<uint32_t> allocs_used;
	// Bytes of all elements, now and at most.
	static std::atomic<uint64_t> total_memory;
	static std::atomic<uint64_t> max_memory;

	static void setup(uint32_t p_max_allocs = 1 << 20) { alloc_count = p_max_allocs; }
	// Reports arrays that are still alive.
	static void cleanup();

	static bool is_exhausted() { return allocs_used.load(std::memory_order_relaxed) >= alloc_count; }
	// `create` and `resize` give null, after the allocator's report, when there is no memory; the old block is as it was then.
	static Alloc *create(uint64_t p_size);
	static Alloc *resize(Alloc *p_alloc, uint64_t p_size);
	static void free(Alloc *p_alloc);
};

template <typename T>
class PoolVector {
	MemoryPool::Alloc *alloc = nullptr;

	static T *_elements(MemoryPool::Alloc *p_alloc) {
		static_assert(alignof(T) <= 16);
		return reinterpret_cast<T *>(p_alloc + 1);
	}

	static void _destroy(T *p_from, T *p_to) {
		for (T *element = p_from; element != p_to; ++element) {
			element->~T();
		}
	}

	static void _release(MemoryPool::Alloc *p_alloc) {
		if (p_alloc && p_alloc->refcount.unref()) {
			_destroy(_elements(p_alloc), _elements(p_alloc) + p_alloc->size / sizeof(T));
			MemoryPool::free(p_alloc);
		}
	}

	// False when the elements are still shared: nothing may be written then.
	bool _copy_on_write() { return !alloc || alloc->refcount.get() == 1 || _copy_shared(); }
	NEVER_INLINE bool _copy_shared();

public:
	class Access {
	protected:
		MemoryPool::Alloc *alloc = nullptr;
		T *mem = nullptr;

		Access() = default;
		explicit Access(MemoryPool::Alloc *p_alloc) : alloc(p_alloc) {
			if (alloc) {
				alloc->lock.lock();
				mem = _elements(alloc);
			}
		}
		Access(Access &&p_from) noexcept : alloc(std::exchange(p_from.alloc, nullptr)), mem(std::exchange(p_from.mem, nullptr)) {}
		Access &operator=(Access &&p_from) noexcept {
			SWAP(alloc, p_from.alloc);
			SWAP(mem, p_from.mem);
			return *this;
		}
		~Access() { release(); }

	public:
		// Ends the access before its scope does.
		void release() {
			if (alloc) {
				alloc->lock.unlock();
				alloc = nullptr;
				mem = nullptr;
			}
		}
		int size() const { return alloc ? int(alloc->size / sizeof(T)) : 0; }
	};

	// Indices are not checked.
	class Read : public Access {
		friend class PoolVector;
		explicit Read(MemoryPool::Alloc *p_alloc) : Access(p_alloc) {}

	public:
		Read() = default;
		const T &operator[](int p_index) const { return this->mem[p_index]; }
		const T *ptr() const { return this->mem; }
		const T *begin() const { return this->mem; }
		const T *end() const { return this->mem + this->size(); }
	};

	class Write : public Access {
		friend class PoolVector;
		explicit Write(MemoryPool::Alloc *p_alloc) : Access(p_alloc) {}

	public:
		Write() = default;
		T &operator[](int p_index) const { return this->mem[p_index]; }
		T *ptr() const { return this->mem; }
		T *begin() const { return this->mem; }
		T *end() const { return this->mem + this->size(); }
	};

	PoolVector() = default;
	PoolVector(const PoolVector &p_from) : alloc(p_from.alloc) {
		if (alloc && !alloc->refcount.ref()) {
			alloc = nullptr;
		}
	}
	PoolVector(PoolVector &&p_from) noexcept : alloc(std::exchange(p_from.alloc, nullptr)) {}
	PoolVector(std::initializer_list<T> p_elements) {
		if (resize(int(p_elements.size())) == OK && alloc) {
			std::copy(p_elements.begin(), p_elements.end(), _elements(alloc));
		}
	}
	~PoolVector() { _release(alloc); }
	PoolVector &operator=(const PoolVector &p_from) { return *this = PoolVector(p_from); }
	PoolVector &operator=(PoolVector &&p_from) noexcept {
		SWAP(alloc, p_from.alloc);
		return *this;
	}

	int size() const { return alloc ? int(alloc->size / sizeof(T)) : 0; }
	bool empty() const { return !alloc; }
	// Whether a write would copy the elements first.
	bool is_shared() const { return alloc && alloc->refcount.get() > 1; }

	Read read() const { return Read(alloc); }
	// Leads nowhere when the array is empty, or when it is shared and can't be copied.
	Write write() { return Write(_copy_on_write() ? alloc : nullptr); }

	// An index out of range stops the program.
	T operator[](int p_index) const {
		CRASH_INDEX(p_index, size());
		return _elements(alloc)[p_index];
	}
	T get(int p_index) const { return operator[](p_index); }
	void set(int p_index, const T &p_val);

	// New elements are default-constructed; those of plain types hold whatever was there.
	Error resize(int p_size);
	void clear() { resize(0); }
	// Replaces all elements by copies of stored ones, which need not be aligned.
	Error load(const void *p_bytes, int p_count);
	void push_back(const T &p_val) { insert(size(), p_val); }
	void append(const T &p_val) { push_back(p_val); }
	void append_array(const PoolVector &p_other);
	Error insert(int p_pos, const T &p_val);
	void remove(int p_index);
	void invert();

	// Both ends are inclusive; negative indices count from the end.
	PoolVector subarray(int p_from, int p_to) const;

	// For strings only.
	String join(const String &p_delimiter) const;
};

template <>
String PoolVector<String>::join(const String &p_delimiter) const;

template <typename T>
bool PoolVector<T>::_copy_shared() {
	FAIL_IF_V(MemoryPool::is_exhausted(), false, "All memory pool allocations are in use, can't COW.");
	MemoryPool::Alloc *copy = MemoryPool::create(alloc->size);
	if (!copy) {
		return false;
	}
	const T *elements = _elements(alloc);
	if constexpr (std::is_trivially_copyable_v<T>) {
		memcpy(static_cast<void *>(_elements(copy)), elements, alloc->size);
	} else {
		for (int i = 0, count = size(); i < count; ++i) {
			new (&_elements(copy)[i]) T(elements[i]);
		}
	}
	_release(std::exchange(alloc, copy));
	return true;
}

template <typename T>
void PoolVector<T>::set(int p_index, const T &p_val) {
	FAIL_INDEX(p_index, size());
	// The value may lie in the shared elements that this array leaves.
	const PoolVector kept = alloc->refcount.get() > 1 ? *this : PoolVector();
	if (_copy_on_write()) {
		_elements(alloc)[p_index] = p_val;
	}
}

template <typename T>
Error PoolVector<T>::resize(int p_size) {
	FAIL_IF_V(p_size < 0, ERR_INVALID_PARAMETER, "Size of PoolVector cannot be negative.");
	if (!alloc) {
		if (p_size == 0) {
			return OK;
		}
		if (MemoryPool::is_exhausted()) {
			FAIL_NOW_V(ERR_OUT_OF_MEMORY, "All memory pool allocations are in use.");
		}
	} else if (!is_shared()) {
		FAIL_IF_V(alloc->lock.get() > 0, ERR_LOCKED, "Can't resize PoolVector if locked.");
	}
	const int current = size();
	if (p_size == current) {
		return OK;
	}
	if (p_size == 0) {
		_release(std::exchange(alloc, nullptr));
		return OK;
	}
	if (!_copy_on_write()) {
		return ERR_OUT_OF_MEMORY;
	}
	if (p_size < current) {
		_destroy(_elements(alloc) + p_size, _elements(alloc) + current);
	}
	const uint64_t bytes = uint64_t(p_size) * sizeof(T);
	MemoryPool::Alloc *resized = alloc ? MemoryPool::resize(alloc, bytes) : MemoryPool::create(bytes);
	if (!resized) {
		return ERR_OUT_OF_MEMORY;
	}
	alloc = resized;
	for (int i = current; i < p_size; ++i) {
		new (&_elements(alloc)[i]) T;
	}
	return OK;
}

template <typename T>
Error PoolVector<T>::load(const void *p_bytes, int p_count) {
	static_assert(std::is_trivially_copyable_v<T>);
	const Error err = resize(0);
	if (err != OK || p_count == 0) {
		return err;
	}
	FAIL_IF_V(MemoryPool::is_exhausted(), ERR_OUT_OF_MEMORY, "All memory pool allocations are in use.");
	const uint64_t bytes = uint64_t(p_count) * sizeof(T);
	alloc = MemoryPool::create(bytes);
	if (!alloc) {
		return ERR_OUT_OF_MEMORY;
	}
	memcpy(static_cast<void *>(_elements(alloc)), p_bytes, bytes);
	return OK;
}

template <typename T>
Error PoolVector<T>::insert(int p_pos, const T &p_val) {
	const int s = size();
	FAIL_INDEX_V(p_pos, s + 1, ERR_INVALID_PARAMETER);
	// The value may be one of the elements, which are about to move.
	T kept = p_val;
	const Error err = resize(s + 1);
	if (err != OK) {
		return err;
	}
	T *elements = _elements(alloc);
	std::move_backward(elements + p_pos, elements + s, elements + s + 1);
	elements[p_pos] = std::move(kept);
	return OK;
}

template <typename T>
void PoolVector<T>::remove(int p_index) {
	const int s = size();
	FAIL_INDEX(p_index, s);
	FAIL_IF(!is_shared() && alloc->lock.get() > 0, "Can't resize PoolVector if locked.");
	if (_copy_on_write()) {
		T *elements = _elements(alloc);
		std::move(elements + p_index + 1, elements + s, elements + p_index);
		resize(s - 1);
	}
}

template <typename T>
void PoolVector<T>::append_array(const PoolVector &p_other) {
	const int bs = size();
	const int ds = p_other.size();
	if (ds == 0 || resize(bs + ds) != OK) {
		return;
	}
	// The other array may be this one.
	std::copy_n(_elements(p_other.alloc), ds, _elements(alloc) + bs);
}

template <typename T>
void PoolVector<T>::invert() {
	const Write w = write();
	std::reverse(w.begin(), w.end());
}

template <typename T>
PoolVector<T> PoolVector<T>::subarray(int p_from, int p_to) const {
	p_from += p_from < 0 ? size() : 0;
	p_to += p_to < 0 ? size() : 0;
	FAIL_INDEX_V(p_from, size(), PoolVector());
	FAIL_INDEX_V(p_to, size(), PoolVector());
	PoolVector part;
	if (part.resize(p_to - p_from + 1) == OK && part.alloc) {
		std::copy(_elements(alloc) + p_from, _elements(alloc) + p_to + 1, _elements(part.alloc));
	}
	return part;
}
