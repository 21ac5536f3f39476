/*
 * Asks pthreads for the bounds of the calling thread's stack, and maps further stacks straight
 * from the system.
 */
#include "core/base/native_stack.h"

#include "core/base/error_macros.h"

#include <pthread.h>
#include <sys/mman.h>

void NativeStack::measure() {
	pthread_attr_t attributes;
	void *lowest = nullptr;
	size_t bytes = 0;
	if (pthread_getattr_np(pthread_self(), &attributes) == 0) {
		pthread_attr_getstack(&attributes, &lowest, &bytes);
		pthread_attr_destroy(&attributes);
	}
	size = bytes;
	// At most half is held back, so a small stack keeps room for calls: of 128 KiB, 64, not 256.
	// Stays null when the query failed.
	limit = static_cast<char *>(lowest) + MIN(size / 2, RESERVE);
}

char *NativeStack::reserve(uint64_t p_bytes) {
	void *stack = mmap(nullptr, p_bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
	CRASH_IF(stack == MAP_FAILED, "Out of memory.");
	return static_cast<char *>(stack);
}

void NativeStack::release(char *p_stack, uint64_t p_bytes) { munmap(p_stack, p_bytes); }
