// The one owner of something that was made with `memnew`; deletes it at the end of the scope.
#pragma once

#include "core/base/memory.h"

template <typename T>
class ScopedPtr {
	T *_pointer;

public:
	ScopedPtr(T *p_pointer = nullptr) : _pointer(p_pointer) {}
	ScopedPtr(ScopedPtr &&p_from) noexcept : _pointer(p_from.release()) {}
	~ScopedPtr() { memdelete(_pointer); }
	ScopedPtr &operator=(ScopedPtr &&p_from) noexcept {
		reset(p_from.release());
		return *this;
	}

	T *ptr() const { return _pointer; }
	T *operator->() const { return _pointer; }
	T &operator*() const { return *_pointer; }
	explicit operator bool() const { return _pointer != nullptr; }

	// The caller owns it from now on.
	T *release() { return std::exchange(_pointer, nullptr); }
	void reset(T *p_pointer = nullptr) { memdelete(std::exchange(_pointer, p_pointer)); }
};
