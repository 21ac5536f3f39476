// The one owner of something that was made with `memnew`; deletes it at the end of the scope.
#pragma once

#include "core/base/memory.h"

template <typename T>
class ScopedPtr {
	T *pointer;

public:
	ScopedPtr(T *p_pointer = nullptr) : pointer(p_pointer) {}
	ScopedPtr(ScopedPtr &&p_from) noexcept : pointer(p_from.release()) {}
	~ScopedPtr() { memdelete(pointer); }
	ScopedPtr &operator=(ScopedPtr &&p_from) noexcept {
		reset(p_from.release());
		return *this;
	}

	T *ptr() const { return pointer; }
	T *operator->() const { return pointer; }
	T &operator*() const { return *pointer; }
	explicit operator bool() const { return pointer != nullptr; }

	// The caller owns it from now on.
	T *release() { return std::exchange(pointer, nullptr); }
	void reset(T *p_pointer = nullptr) { memdelete(std::exchange(pointer, p_pointer)); }
};
