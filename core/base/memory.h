// The engine's allocator, and how objects and arrays are created and destroyed.
//
//	Thing *thing = memnew(Thing(argument));    memdelete(thing);
//	Thing *things = memnew_arr(Thing, count);  memdelete_arr(things);
//
// Every block has a 16-byte header: its size in bytes, then 8 bytes that arrays use for their element count. Blocks are
// 16-byte aligned. All calls may run on any thread.
#pragma once

#include "core/base/error_macros.h"

#include <new>
#include <type_traits>

class Object;

class Memory {
public:
	// Bytes in front of every block.
	static constexpr size_t HEADER_SIZE = 16;

	// `p_pad_align` marks blocks whose caller uses the free half of the header; the layout is the same either way. Sizes have 64 bits
	// in 32-bit programs, too: one that is too large must not come out as a small one.
	static void *alloc_static(uint64_t p_bytes, bool p_pad_align = false);
	// The old block stays as it was when the result is null for a size above 0.
	static void *realloc_static(void *p_memory, uint64_t p_bytes, bool p_pad_align = false);
	static void free_static(void *p_ptr, bool p_pad_align = false);

	static uint64_t get_mem_usage();
	static uint64_t get_mem_max_usage();
};

void *operator new(size_t p_size, const char *p_description);
void *operator new(size_t p_size, void *(*p_allocfunc)(size_t p_size));
// Makes a `char` where containers want it. Without this the place would pass for a description.
inline void *operator new(size_t p_size, char *p_place) noexcept { return p_place; }
// Only there because the language pairs them with the operators above.
void operator delete(void *p_mem, const char *p_description);
void operator delete(void *p_mem, void *(*p_allocfunc)(size_t p_size));

// An `Object` is told that it is complete and may veto its own deletion; everything else is neither.
inline void postinitialize_handler(void *) {}
inline bool predelete_handler(void *) { return true; }
void postinitialize_handler(Object *p_object);
bool predelete_handler(Object *p_object);

template <typename T>
ALWAYS_INLINE T *_post_initialize(T *p_object) {
	postinitialize_handler(p_object);
	return p_object;
}

#define memnew(m_class) _post_initialize(new ("") m_class)

template <typename T>
void memdelete(T *p_object) {
	if (!p_object || !predelete_handler(p_object)) {
		return;
	}
	if constexpr (!std::is_trivially_destructible_v<T>) {
		p_object->~T();
	}
	Memory::free_static(const_cast<std::remove_const_t<T> *>(p_object), false);
}

// Array element counts stand in the 8 bytes in front of element 0.
inline uint64_t *_array_count(void *p_array) { return static_cast<uint64_t *>(p_array) - 1; }

template <typename T>
T *memnew_arr_template(size_t p_elements) {
	static_assert(alignof(T) <= 16);
	if (p_elements == 0) {
		return nullptr;
	}
	size_t bytes = 0;
	T *mem = nullptr;
	if (!__builtin_mul_overflow(p_elements, sizeof(T), &bytes)) {
		mem = static_cast<T *>(Memory::alloc_static(bytes, true));
	}
	FAIL_AS_V("Condition \"!mem\" is true. Returned: failptr", !mem, nullptr);
	*_array_count(mem) = p_elements;
	if constexpr (!std::is_trivially_default_constructible_v<T>) {
		for (size_t i = 0; i < p_elements; ++i) {
			new (&mem[i]) T;
		}
	}
	return mem;
}

template <typename T>
size_t memarr_len(const T *p_array) {
	return p_array ? *_array_count(const_cast<T *>(p_array)) : 0;
}

template <typename T>
void memdelete_arr(T *p_array) {
	if (!p_array) {
		return;
	}
	if constexpr (!std::is_trivially_destructible_v<T>) {
		const size_t count = memarr_len(p_array);
		for (size_t i = 0; i < count; ++i) {
			p_array[i].~T();
		}
	}
	Memory::free_static(p_array, true);
}

#define memnew_arr(m_class, m_count) memnew_arr_template<m_class>(m_count)

// What node-based containers allocate with.
class DefaultAllocator {
public:
	static void *alloc(size_t p_bytes) { return Memory::alloc_static(p_bytes, false); }
	static void free(void *p_ptr) { Memory::free_static(p_ptr, false); }
};

template <typename T, typename A, typename... Args>
T *memnew_allocator(Args &&...p_args) {
	return new (A::alloc(sizeof(T))) T(std::forward<Args>(p_args)...);
}

template <typename A, typename T>
void memdelete_allocator(T *p_object) {
	if (p_object) {
		p_object->~T();
		A::free(p_object);
	}
}
