/*
 * Wraps `malloc` and keeps count of the bytes in use and their peak. Each block starts with a
 * header that stores the requested size, and callers get the address behind it, so resizing and
 * freeing can correct the count without being told the size. The header itself is not counted.
 */
#include "core/os/memory.h"

#include <atomic>
#include <cstdlib>

static std::atomic<uint64_t> mem_usage = 0;
static std::atomic<uint64_t> max_usage = 0;

static void _add_usage(uint64_t p_bytes) {
	const uint64_t total = mem_usage.fetch_add(p_bytes, std::memory_order_relaxed) + p_bytes;
	uint64_t peak = max_usage.load(std::memory_order_relaxed);
	// A failed exchange reloads `peak`, so the loop ends once this total is stored or another
	// thread has stored one at least as high.
	while (peak < total && !max_usage.compare_exchange_weak(peak, total, std::memory_order_relaxed)) {
	}
}

static uint64_t *_block_size(void *p_block) { return static_cast<uint64_t *>(p_block); }

static void *_to_user(void *p_block) { return static_cast<uint8_t *>(p_block) + Memory::HEADER_SIZE; }

static void *_to_block(void *p_user) { return static_cast<uint8_t *>(p_user) - Memory::HEADER_SIZE; }

void *Memory::alloc_static(size_t p_bytes, bool p_pad_align) {
	// Without the check, a size near `SIZE_MAX` would wrap in the addition and yield a tiny block.
	void *mem = p_bytes <= SIZE_MAX - HEADER_SIZE ? std::malloc(p_bytes + HEADER_SIZE) : nullptr;
	FAIL_IF_V(!mem, 0);
	*_block_size(mem) = p_bytes;
	_add_usage(p_bytes);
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
	// Read before `realloc`, which may release the old block. If that fails, the old block and the
	// count stay as they were.
	const uint64_t old_bytes = *_block_size(_to_block(p_memory));
	void *mem = p_bytes <= SIZE_MAX - HEADER_SIZE ? std::realloc(_to_block(p_memory), p_bytes + HEADER_SIZE) : nullptr;
	FAIL_IF_V(!mem, 0);
	*_block_size(mem) = p_bytes;
	// The sizes are unsigned, so growing and shrinking are counted apart to keep the difference
	// from wrapping.
	if (p_bytes > old_bytes) {
		_add_usage(p_bytes - old_bytes);
	} else {
		mem_usage.fetch_sub(old_bytes - p_bytes, std::memory_order_relaxed);
	}
	return _to_user(mem);
}

void Memory::free_static(void *p_ptr, bool p_pad_align) {
	FAIL_IF(p_ptr == 0);
	void *mem = _to_block(p_ptr);
	mem_usage.fetch_sub(*_block_size(mem), std::memory_order_relaxed);
	std::free(mem);
}

uint64_t Memory::get_mem_usage() { return mem_usage.load(std::memory_order_relaxed); }

uint64_t Memory::get_mem_max_usage() { return max_usage.load(std::memory_order_relaxed); }

void *operator new(size_t p_size, const char *p_description) { return Memory::alloc_static(p_size, false); }

void *operator new(size_t p_size, void *(*p_allocfunc)(size_t p_size)) { return p_allocfunc(p_size); }

// The language calls a placement delete by itself only when a constructor throws in the matching
// `new`.
void operator delete(void *p_mem, const char *p_description) { CRASH_NOW("Call to placement delete should not happen."); }

void operator delete(void *p_mem, void *(*p_allocfunc)(size_t p_size)) { CRASH_NOW("Call to placement delete should not happen."); }
