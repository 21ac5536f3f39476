// Small blocks of memory, in sizes of whole 16 bytes. For the engine's allocator alone.
//
// Each thread keeps what it frees for what it allocates next, in two lists a size: one in use and one in reserve, so that going
// back and forth costs nothing. Full lists go to a store that all threads share, and come from there; only that takes a lock.
// New blocks are cut from pieces that are never given back.
//
// With the address sanitizer every block comes from the C library, which then sees each wrong access.
#pragma once

#include "core/base/mutex.h"

#include <atomic>
#include <cstdlib>

#ifndef __has_feature
#define __has_feature(m_feature) 0
#endif

namespace SmallBlocks {

constexpr size_t STEP = 16;
constexpr size_t SIZE_COUNT = 64;
constexpr size_t PIECE_SIZE = 64 * 1024;

#if defined(__SANITIZE_ADDRESS__) || __has_feature(address_sanitizer)
constexpr size_t MAX_SIZE = 0;
#else
constexpr size_t MAX_SIZE = SIZE_COUNT * STEP;
#endif

struct Free {
	Free *next;
	// In the first block of a list that lies in the store.
	Free *next_list;
};

struct List {
	Free *first = nullptr;
	uint32_t count = 0;
};

// Of one thread. Plain data, so that reaching it costs no check.
struct Cache {
	List current[SIZE_COUNT];
	List reserve[SIZE_COUNT];
	char *piece = nullptr;
	char *piece_end = nullptr;
};

struct Store {
	BinaryMutex lock;
	// Changes under the lock only.
	std::atomic<Free *> first_list = nullptr;
};

inline constinit thread_local Cache cache;
inline Store stores[SIZE_COUNT];

constexpr uint32_t get_full_count(size_t p_index) { return uint32_t(PIECE_SIZE / ((p_index + 1) * STEP)); }

inline void store(size_t p_index, const List &p_list) {
	if (p_list.first) {
		const MutexLock lock(stores[p_index].lock);
		p_list.first->next_list = stores[p_index].first_list.exchange(p_list.first, std::memory_order_relaxed);
	}
}

// Gives all blocks of the calling thread, which ends, to the others.
inline void give_up_cache() {
	for (size_t i = 0; i < SIZE_COUNT; ++i) {
		store(i, std::exchange(cache.current[i], List()));
		store(i, std::exchange(cache.reserve[i], List()));
	}
}

NEVER_INLINE inline void *take_more(size_t p_index) {
	List &current = cache.current[p_index], &reserve = cache.reserve[p_index];
	if (!reserve.first && stores[p_index].first_list.load(std::memory_order_relaxed)) {
		const MutexLock lock(stores[p_index].lock);
		if (Free *first = stores[p_index].first_list) {
			stores[p_index].first_list = first->next_list;
			// A list that a thread left behind may be shorter: counts only say when to give one away.
			reserve = { first, get_full_count(p_index) };
		}
	}
	if (reserve.first) {
		current = std::exchange(reserve, List());
		Free *block = current.first;
		current.first = block->next;
		--current.count;
		return block;
	}
	const size_t size = (p_index + 1) * STEP;
	if (size_t(cache.piece_end - cache.piece) < size) {
		cache.piece = static_cast<char *>(std::malloc(PIECE_SIZE));
		cache.piece_end = cache.piece ? cache.piece + PIECE_SIZE : nullptr;
		if (!cache.piece) {
			return nullptr;
		}
	}
	return std::exchange(cache.piece, cache.piece + size);
}

// Sizes from 32 to `MAX_SIZE`. A block goes back with a size of the same capacity as it was taken with.
inline void *take(size_t p_size) {
	const size_t index = (p_size - 1) / STEP;
	List &current = cache.current[index];
	Free *block = current.first;
	if (unlikely(!block)) {
		return take_more(index);
	}
	current.first = block->next;
	--current.count;
	return block;
}

inline void give(void *p_block, size_t p_size) {
	const size_t index = (p_size - 1) / STEP;
	List &current = cache.current[index];
	if (unlikely(current.count >= get_full_count(index))) {
		store(index, std::exchange(cache.reserve[index], std::exchange(current, List())));
	}
	Free *block = static_cast<Free *>(p_block);
	block->next = current.first;
	current.first = block;
	++current.count;
}

constexpr size_t get_capacity(size_t p_size) { return (p_size + STEP - 1) / STEP * STEP; }

} // namespace SmallBlocks
