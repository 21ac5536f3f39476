// How deep calls may go on a thread. Script languages keep the values of their calls on the native stack, so they ask before each
// call whether there is room, and end it with an error when there is not:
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
};
