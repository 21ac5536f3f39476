#include "core/base/memory.h"

#include "core/base/small_blocks.h"

#include <atomic>
#include <cstdlib>

#ifdef __linux__
#include <malloc.h>
#include <sys/mman.h>
#endif

// Below zero while one thread has handed over that it freed what another has not yet handed over.
static std::atomic<int64_t> mem_usage = 0;
static std::atomic<int64_t> max_usage = 0;

namespace {

// Shared counters would cost more than the allocation itself, so each thread counts on its own and hands over what it has when
// that matters. Other threads' counts are known to within this limit. Plain data, so that reaching it costs no check.
struct ThreadUsage {
	static constexpr int64_t LIMIT = 64 * 1024;

	// Since the last handing over: what has been added, and the most that this ever was.
	int64_t bytes = 0;
	int64_t peak = 0;
	// Below zero until the thread first takes or frees something, which sees to it that what it leaves behind is handed over, too.
	int64_t limit = -1;

	ALWAYS_INLINE void add(int64_t p_bytes) {
		bytes += p_bytes;
		peak = MAX(peak, bytes);
		if (unlikely(ABS(bytes) > limit)) {
			hand_over();
		}
	}

	NEVER_INLINE void hand_over();
};
constinit thread_local ThreadUsage thread_usage;

void ThreadUsage::hand_over() {
	const int64_t highest = mem_usage.fetch_add(bytes, std::memory_order_relaxed) + peak;
	bytes = peak = 0;
	int64_t known = max_usage.load(std::memory_order_relaxed);
	while (known < highest && !max_usage.compare_exchange_weak(known, highest, std::memory_order_relaxed)) {
	}
	static thread_local struct End {
		bool is_watched = false;

		~End() {
			thread_usage.hand_over();
			SmallBlocks::give_up_cache();
		}
	} end;
	end.is_watched = true;
	limit = LIMIT;
}

uint64_t &get_block_size(void *p_block) { return *static_cast<uint64_t *>(p_block); }

void *to_user(void *p_block) { return static_cast<uint8_t *>(p_block) + Memory::HEADER_SIZE; }

void *to_block(void *p_user) { return static_cast<uint8_t *>(p_user) - Memory::HEADER_SIZE; }

// Room for a header and at least one more word pair.
size_t get_room(uint64_t p_bytes) { return MAX<size_t>(p_bytes + Memory::HEADER_SIZE, 2 * Memory::HEADER_SIZE); }

bool is_small(uint64_t p_bytes) { return SmallBlocks::MAX_SIZE != 0 && p_bytes <= SmallBlocks::MAX_SIZE - Memory::HEADER_SIZE; }

// Memory that is touched for the first time comes page by page, which takes longer than filling it. Blocks that have pages of their
// own can have large ones.
void *use_large_pages(void *p_block, size_t p_bytes) {
#ifdef __linux__
	constexpr size_t MIN_BYTES = 2 * 1024 * 1024, PAGE = 4096, LIBRARY_HEADER = 16;
	if (SmallBlocks::MAX_SIZE != 0 && p_bytes >= MIN_BYTES && p_block) {
		char *start = static_cast<char *>(p_block) - LIBRARY_HEADER;
		if (reinterpret_cast<uintptr_t>(start) % PAGE == 0) {
			madvise(start, malloc_usable_size(p_block) + LIBRARY_HEADER, MADV_HUGEPAGE);
		}
	}
#endif
	return p_block;
}

bool is_possible(uint64_t p_bytes) { return p_bytes <= SIZE_MAX - Memory::HEADER_SIZE; }

NEVER_INLINE void *take_large(uint64_t p_bytes) {
	const size_t bytes = size_t(p_bytes + Memory::HEADER_SIZE);
	return is_possible(p_bytes) ? use_large_pages(std::malloc(bytes), bytes) : nullptr;
}

ALWAYS_INLINE void *take_block(uint64_t p_bytes) {
	return likely(is_small(p_bytes)) ? SmallBlocks::take(get_room(p_bytes)) : take_large(p_bytes);
}

ALWAYS_INLINE void give_block(void *p_block, size_t p_bytes) {
	if (likely(is_small(p_bytes))) {
		SmallBlocks::give(p_block, get_room(p_bytes));
	} else {
		std::free(p_block);
	}
}

} // namespace

void *Memory::alloc_static(uint64_t p_bytes, bool p_pad_align) {
	void *mem = take_block(p_bytes);
	FAIL_IF_V(!mem, 0);
	get_block_size(mem) = p_bytes;
	thread_usage.add(int64_t(p_bytes));
	return to_user(mem);
}

void *Memory::realloc_static(void *p_memory, uint64_t p_bytes, bool p_pad_align) {
	if (!p_memory) {
		return alloc_static(p_bytes, p_pad_align);
	}
	if (p_bytes == 0) {
		free_static(p_memory, p_pad_align);
		return nullptr;
	}
	void *mem = to_block(p_memory);
	const uint64_t old_bytes = get_block_size(mem);
	const size_t smaller = size_t(MIN(old_bytes, p_bytes));
	if (!is_small(smaller)) {
		const size_t bytes = size_t(p_bytes + HEADER_SIZE);
		mem = is_possible(p_bytes) ? use_large_pages(std::realloc(mem, bytes), bytes) : nullptr;
		FAIL_IF_V(!mem, 0);
	} else if (!is_small(p_bytes) || SmallBlocks::get_capacity(get_room(old_bytes)) != SmallBlocks::get_capacity(get_room(p_bytes))) {
		mem = take_block(p_bytes);
		FAIL_IF_V(!mem, 0);
		memcpy(mem, to_block(p_memory), smaller + HEADER_SIZE);
		give_block(to_block(p_memory), old_bytes);
	}
	get_block_size(mem) = p_bytes;
	thread_usage.add(int64_t(p_bytes - old_bytes));
	return to_user(mem);
}

void Memory::free_static(void *p_ptr, bool p_pad_align) {
	FAIL_IF(p_ptr == 0);
	void *mem = to_block(p_ptr);
	const size_t bytes = get_block_size(mem);
	thread_usage.add(-int64_t(bytes));
	give_block(mem, bytes);
}

uint64_t Memory::get_mem_usage() {
	thread_usage.hand_over();
	return uint64_t(MAX<int64_t>(mem_usage.load(std::memory_order_relaxed), 0));
}

uint64_t Memory::get_mem_max_usage() {
	thread_usage.hand_over();
	return uint64_t(max_usage.load(std::memory_order_relaxed));
}

void *operator new(size_t p_size, const char *p_description) { return Memory::alloc_static(p_size, false); }

void *operator new(size_t p_size, void *(*p_allocfunc)(size_t p_size)) { return p_allocfunc(p_size); }

void operator delete(void *p_mem, const char *p_description) { CRASH_NOW("Call to placement delete should not happen."); }

void operator delete(void *p_mem, void *(*p_allocfunc)(size_t p_size)) { CRASH_NOW("Call to placement delete should not happen."); }
