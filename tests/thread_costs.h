// Counts what the calling thread allocates and locks, to show that real-time code does neither. Allocations are only seen with the
// address sanitizer, under which `./test` runs.
//
//	const ThreadCosts before = ThreadCosts::now();
//	mix();
//	EXPECT_EQ(ThreadCosts::now(), before);
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <dlfcn.h>
#include <ostream>
#include <pthread.h>

#ifndef __has_feature
#define __has_feature(m_feature) 0
#endif

#if defined(__SANITIZE_ADDRESS__) || __has_feature(address_sanitizer)
extern "C" int __sanitizer_install_malloc_and_free_hooks(
		void (*p_malloc)(const volatile void *, size_t), void (*p_free)(const volatile void *));
#endif

struct ThreadCosts {
	uint64_t allocations = 0;
	uint64_t locks = 0;

	bool operator==(const ThreadCosts &) const = default;
	friend std::ostream &operator<<(std::ostream &p_stream, const ThreadCosts &p_costs) {
		return p_stream << p_costs.allocations << " allocations, " << p_costs.locks << " locks";
	}

	static inline constinit thread_local uint64_t allocation_count = 0;
	static inline constinit thread_local uint64_t lock_count = 0;

	static ThreadCosts now() {
#if defined(__SANITIZE_ADDRESS__) || __has_feature(address_sanitizer)
		static const int is_installed = __sanitizer_install_malloc_and_free_hooks(
				[](const volatile void *, size_t) { ++allocation_count; }, [](const volatile void *) { ++allocation_count; });
		static_cast<void>(is_installed);
#endif
		return { allocation_count, lock_count };
	}
};

// Stands before the one of the C library for everything that is linked into the program.
extern "C" inline __attribute__((used)) int pthread_mutex_lock(pthread_mutex_t *p_mutex) noexcept {
	using Lock = int (*)(pthread_mutex_t *);
	static std::atomic<Lock> lock = nullptr;
	if (!lock) {
		lock = reinterpret_cast<Lock>(dlsym(RTLD_NEXT, "pthread_mutex_lock"));
	}
	++ThreadCosts::lock_count;
	return lock.load()(p_mutex);
}
