#include "core/base/memory.h"

#include "core/base/small_blocks.h"

#include <atomic>
#include <cstdlib>

// Below zero while one thread has handed over that it freed what another has not yet handed over.
static std::atomic<int64_t> mem_usage = 0;
static std::atomic<int64_t> max_usage = 0;

namespace {
// Shared counters would cost more than the allocation itself, so each thread counts on its own and hands over what it has when
// that matters. Other threads' counts are known to within this limit.
struct ThreadUsage {
	static constexpr int64_t LIMIT = 64 * 1024;

	// Since the last handing over: what has been added, and the most that this ever was.
	int64_t bytes = 0;
	int64_t peak = 0;

	~ThreadUsage() { hand_over(); }

	void add(int64_t p_bytes) {
		bytes += p_bytes;
		peak = MAX(peak, bytes);
		if (unlikely(ABS(bytes) > LIMIT)) {
			hand_over();
		}
	}

	NEVER_INLINE void hand_over() {
		const int64_t highest = mem_usage.fetch_add(bytes, std::memory_order_relaxed) + peak;
		bytes = peak = 0;
		int64_t known = max_usage.load(std::memory_order_relaxed);
		while (known < highest && !max_usage.compare_exchange_weak(known, highest, std::memory_order_relaxed)) {
		}
	}
};
} // namespace

static thread_local ThreadUsage thread_usage;

static uint64_t *_block_size(void *p_block) { return static_cast<uint64_t *>(p_block); }

static void *_to_user(void *p_block) { return static_cast<uint8_t *>(p_block) + Memory::HEADER_SIZE; }

static void *_to_block(void *p_user) { return static_cast<uint8_t *>(p_user) - Memory::HEADER_SIZE; }

// Room for a header and at least one more word pair.
static size_t _get_room(size_t p_bytes) { return MAX<size_t>(p_bytes + Memory::HEADER_SIZE, 2 * Memory::HEADER_SIZE); }

static bool _is_small(size_t p_bytes) { return SmallBlocks::MAX_SIZE != 0 && p_bytes <= SmallBlocks::MAX_SIZE - Memory::HEADER_SIZE; }

static void *_take_block(size_t p_bytes) {
	if (_is_small(p_bytes)) {
		return SmallBlocks::take(_get_room(p_bytes));
	}
	return p_bytes <= SIZE_MAX - Memory::HEADER_SIZE ? std::malloc(p_bytes + Memory::HEADER_SIZE) : nullptr;
}

static void _give_block(void *p_block, size_t p_bytes) {
	if (_is_small(p_bytes)) {
		SmallBlocks::give(p_block, _get_room(p_bytes));
	} else {
		std::free(p_block);
	}
}

void *Memory::alloc_static(size_t p_bytes, bool p_pad_align) {
	void *mem = _take_block(p_bytes);
	FAIL_IF_V(!mem, 0);
	*_block_size(mem) = p_bytes;
	thread_usage.add(int64_t(p_bytes));
	return _to_user(mem);
}

void *Memory::realloc_static(void *p_memory, size_t p_bytes, bool p_pad_align) {
	if (!p_memory) {
		return alloc_static(p_bytes, p_pad_align);
	}
	if (p_bytes == 0) {
		free_static(p_memory, p_pad_align);
		return nullptr;
	}
	const uint64_t old_bytes = *_block_size(_to_block(p_memory));
	void *mem = _to_block(p_memory);
	const size_t smaller = MIN<size_t>(old_bytes, p_bytes);
	if (!_is_small(smaller)) {
		mem = p_bytes <= SIZE_MAX - HEADER_SIZE ? std::realloc(mem, p_bytes + HEADER_SIZE) : nullptr;
		FAIL_IF_V(!mem, 0);
	} else if (SmallBlocks::get_capacity(_get_room(old_bytes)) != SmallBlocks::get_capacity(_get_room(p_bytes))) {
		mem = _take_block(p_bytes);
		FAIL_IF_V(!mem, 0);
		memcpy(mem, _to_block(p_memory), smaller + HEADER_SIZE);
		_give_block(_to_block(p_memory), old_bytes);
	}
	*_block_size(mem) = p_bytes;
	thread_usage.add(int64_t(p_bytes - old_bytes));
	return _to_user(mem);
}

void Memory::free_static(void *p_ptr, bool p_pad_align) {
	FAIL_IF(p_ptr == 0);
	void *mem = _to_block(p_ptr);
	const size_t bytes = *_block_size(mem);
	thread_usage.add(-int64_t(bytes));
	_give_block(mem, bytes);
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
