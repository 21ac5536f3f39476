// How deep calls may go on a thread. Calls of scripts take room on the native stack, so their languages ask before each call whether
// there is any, and end it with an error when there is not:
//
//	static thread_local NativeStack stack; ... stack.measure() at the first call
#pragma once

#include "core/base/typedefs.h"

struct NativeStack {
	// What native code that a script calls may need below it.
	static constexpr uint64_t RESERVE = 256 * 1024;

	// The stack grows down to it. Null until it was measured.
	char *limit = nullptr;
	uint64_t size = 0;

	// Of the calling thread.
	void measure();

	// A stack of a language's own. It takes memory only where it was used, and never from what the allocator manages.
	static char *reserve(uint64_t p_bytes);
	static void release(char *p_stack, uint64_t p_bytes);
};
