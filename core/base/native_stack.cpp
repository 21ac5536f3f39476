#include "core/base/native_stack.h"

#include <pthread.h>

void NativeStack::measure() {
	pthread_attr_t attributes;
	void *lowest = nullptr;
	size_t bytes = 0;
	if (pthread_getattr_np(pthread_self(), &attributes) == 0) {
		pthread_attr_getstack(&attributes, &lowest, &bytes);
		pthread_attr_destroy(&attributes);
	}
	size = bytes;
	limit = static_cast<char *>(lowest) + MIN(size / 2, RESERVE);
}
