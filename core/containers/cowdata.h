// The shared element buffer under `Vector`, `String` and `CharString`. Copying a handle shares the buffer; the first write through a handle
// whose buffer is shared makes a private copy (copy-on-write).
//
// In front of element 0 stand two 32-bit words, the reference count and the element count, inside the head room that
// `Memory` keeps before every block. The buffer holds the next power of two of its bytes, so appending is amortised
// constant time. Elements are moved as bytes when the buffer grows: a type that points into itself can't live here.
#pragma once

#include "core/base/memory.h"
#include "core/base/safe_refcount.h"

#include <algorithm>
#include <bit>

template <typename T>
class CowData {
	static_assert(alignof(T) <= 16);

	mutable T *_ptr = nullptr;

	struct Header {
		SafeRefCount refcount;
		uint32_t size;
	};
	static_assert(sizeof(Header) == 8 && sizeof(Header) <= Memory::HEADER_SIZE - sizeof(uint64_t));

	static Header *_header(T *p_ptr) { return reinterpret_cast<Header *>(p_ptr) - 1; }
	Header *_header() const { return _header(_ptr); }

	static uint64_t _alloc_size(uint64_t p_elements) { return std::bit_ceil(p_elements * sizeof(T)); }

	static T *_new_buffer(uint64_t p_bytes, uint32_t p_size) {
		T *ptr = static_cast<T *>(Memory::alloc_static(p_bytes, true));
		if (ptr) {
			Header *header = new (_header(ptr)) Header;
			header->refcount.init();
			header->size = p_size;
		}
		return ptr;
	}

	static void _destroy(T *p_from, T *p_to) {
		if constexpr (!std::is_trivially_destructible_v<T>) {
			for (T *element = p_from; element != p_to; ++element) {
				element->~T();
			}
		}
	}

	// Gives back one reference to a buffer. Destructors may look at the handle it came from, so that has let go before.
	static void _release(T *p_ptr) {
		// A sole holder needs no atomic step: nobody else can reach the buffer.
		if (p_ptr && (_header(p_ptr)->refcount.get() == 1 || _header(p_ptr)->refcount.unref())) {
			_destroy(p_ptr, p_ptr + _header(p_ptr)->size);
			Memory::free_static(p_ptr, true);
		}
	}

	// Leaves a shared buffer for a private one with room for p_size elements and copies of the first p_count.
	NEVER_INLINE bool _copy_shared(uint32_t p_size, uint32_t p_count) {
		T *copy = _new_buffer(_alloc_size(p_size), p_count);
		if (!copy) {
			return false;
		}
		if constexpr (std::is_trivially_copyable_v<T>) {
			memcpy(static_cast<void *>(copy), _ptr, p_count * sizeof(T));
		} else {
			for (uint32_t i = 0; i < p_count; ++i) {
				new (&copy[i]) T(_ptr[i]);
			}
		}
		_release(std::exchange(_ptr, copy));
		return true;
	}
	void _copy_shared() { CRASH_IF(!_copy_shared(size(), size())); }
	bool _is_shared() const { return _header()->refcount.get() > 1; }

public:
	CowData() = default;
	CowData(const CowData &p_from) { ref(p_from); }
	CowData(CowData &&p_from) noexcept : _ptr(std::exchange(p_from._ptr, nullptr)) {}
	~CowData() { _release(_ptr); }
	CowData &operator=(const CowData &p_from) {
		ref(p_from);
		return *this;
	}
	CowData &operator=(CowData &&p_from) noexcept {
		if (this != &p_from) {
			_release(std::exchange(_ptr, std::exchange(p_from._ptr, nullptr)));
		}
		return *this;
	}

	// Shares the other's buffer. Stays empty when that buffer is being freed by its last holder.
	void ref(const CowData &p_from) {
		if (_ptr != p_from._ptr) {
			// The other handle may live inside the buffer that is released here.
			T *shared = p_from._ptr && p_from._header()->refcount.ref() ? p_from._ptr : nullptr;
			_release(std::exchange(_ptr, shared));
		}
	}
	void unref() { _release(std::exchange(_ptr, nullptr)); }

	ALWAYS_INLINE int size() const { return _ptr ? int(_header()->size) : 0; }
	ALWAYS_INLINE bool empty() const { return _ptr == nullptr; }
	ALWAYS_INLINE const T *ptr() const { return _ptr; }
	ALWAYS_INLINE T *ptrw() {
		copy_on_write();
		return _ptr;
	}

	// Makes the buffer private; returns its reference count afterwards, 0 for an empty handle.
	ALWAYS_INLINE uint32_t copy_on_write() {
		if (!_ptr) {
			return 0;
		}
		if (unlikely(_is_shared())) {
			_copy_shared();
		}
		return 1;
	}

	ALWAYS_INLINE const T &get(int p_index) const {
		CRASH_INDEX(p_index, size());
		return _ptr[p_index];
	}
	ALWAYS_INLINE T &get_m(int p_index) {
		CRASH_INDEX(p_index, size());
		copy_on_write();
		return _ptr[p_index];
	}
	void set(int p_index, const T &p_elem) {
		CRASH_INDEX(p_index, size());
		if (unlikely(_is_shared())) {
			// The element may lie in the shared buffer that this handle leaves.
			T kept = p_elem;
			_copy_shared();
			_ptr[p_index] = std::move(kept);
			return;
		}
		_ptr[p_index] = p_elem;
	}

	// The quick way to grow: room for more elements, not constructed yet, behind the others. Null, and nothing done, unless the
	// buffer is private and has the room.
	ALWAYS_INLINE T *extend(uint32_t p_count) {
		if (!_ptr || _is_shared()) {
			return nullptr;
		}
		const uint64_t count = _header()->size;
		const uint64_t last_byte = count * sizeof(T) - 1, new_last_byte = (count + p_count) * sizeof(T) - 1;
		// The buffer ends at a power of two: there is room when both have the same highest bit.
		if ((last_byte ^ new_last_byte) > (last_byte & new_last_byte)) {
			return nullptr;
		}
		_header()->size += p_count;
		return _ptr + count;
	}

	Error resize(int p_size);
	Error push_back(T p_val);
	Error insert(int p_pos, T p_val);
	void remove(int p_index);
};

template <typename T>
Error CowData<T>::resize(int p_size) {
	FAIL_IF_V(p_size < 0, ERR_INVALID_PARAMETER);
	const int current = size();
	if (p_size == current) {
		return OK;
	}
	if (p_size == 0) {
		unref();
		return OK;
	}
	const uint64_t bytes = _alloc_size(p_size);
	if (!_ptr) {
		T *ptr = _new_buffer(bytes, 0);
		FAIL_IF_V(!ptr, ERR_OUT_OF_MEMORY);
		_ptr = ptr;
	} else if (_is_shared()) {
		const bool copied = _copy_shared(p_size, MIN(current, p_size));
		FAIL_IF_V(!copied, ERR_OUT_OF_MEMORY);
	} else {
		if (p_size < current) {
			_destroy(_ptr + p_size, _ptr + current);
			_header()->size = p_size;
		}
		if (bytes != _alloc_size(current)) {
			T *_ptrnew = static_cast<T *>(Memory::realloc_static(static_cast<void *>(_ptr), bytes, true));
			FAIL_IF_V(!_ptrnew, ERR_OUT_OF_MEMORY);
			_ptr = _ptrnew;
		}
	}
	if constexpr (!std::is_trivially_default_constructible_v<T>) {
		for (int i = current; i < p_size; ++i) {
			new (&_ptr[i]) T;
		}
	}
	_header()->size = p_size;
	return OK;
}

template <typename T>
Error CowData<T>::push_back(T p_val) {
	if (T *place = extend(1)) {
		new (place) T(std::move(p_val));
		return OK;
	}
	const int count = size();
	const Error err = resize(count + 1);
	if (err == OK) {
		_ptr[count] = std::move(p_val);
	}
	return err;
}

// The value comes as a copy: it may be one of the elements that move.
template <typename T>
Error CowData<T>::insert(int p_pos, T p_val) {
	FAIL_INDEX_V(p_pos, size() + 1, ERR_INVALID_PARAMETER);
	const Error err = resize(size() + 1);
	if (err == OK) {
		std::move_backward(_ptr + p_pos, _ptr + size() - 1, _ptr + size());
		_ptr[p_pos] = std::move(p_val);
	}
	return err;
}

template <typename T>
void CowData<T>::remove(int p_index) {
	FAIL_INDEX(p_index, size());
	T *elements = ptrw();
	std::move(elements + p_index + 1, elements + size(), elements + p_index);
	resize(size() - 1);
}
