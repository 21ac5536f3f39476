/*
 * Hands out the blocks behind pool arrays, keeps the figures about them, and joins arrays of
 * strings. A block is a header followed by raw room: building and destroying the elements is left
 * to the arrays. The figures count the bytes of elements, not of the rounded blocks.
 */
#include "core/containers/pool_vector.h"

#include "core/text/ustring.h"

#include <bit>

uint32_t MemoryPool::alloc_count = 1 << 20;
std::atomic<uint32_t> MemoryPool::allocs_used = 0;
std::atomic<uint64_t> MemoryPool::total_memory = 0;
std::atomic<uint64_t> MemoryPool::max_memory = 0;

// What a block takes for this size: an eighth of spare room at most, so that appending one by one moves it seldom.
static uint64_t _block_size(uint64_t p_size) {
	// The step is a power of two, as the mask needs. 1000 bytes give a step of 512 / 8 = 64 and
	// round up to 1024, plus the header, so growing to 1024 keeps the block.
	const uint64_t step = MAX<uint64_t>(std::bit_floor(p_size) / 8, 16);
	return sizeof(MemoryPool::Alloc) + ((p_size + step - 1) & ~(step - 1));
}

static void _count_memory(uint64_t p_old_size, uint64_t p_new_size) {
	// Shrinking wraps the unsigned difference, and the sum wraps back: going from 100 to 40 lowers
	// the total by 60.
	const uint64_t total = MemoryPool::total_memory.fetch_add(p_new_size - p_old_size, std::memory_order_relaxed) + p_new_size - p_old_size;
	uint64_t peak = MemoryPool::max_memory.load(std::memory_order_relaxed);
	// A failed exchange reloads `peak`, so the loop ends once this or another thread has stored at
	// least this total.
	while (peak < total && !MemoryPool::max_memory.compare_exchange_weak(peak, total, std::memory_order_relaxed)) {
	}
}

void MemoryPool::cleanup() { FAIL_IF(allocs_used > 0, "There are still MemoryPool allocs in use at exit!"); }

MemoryPool::Alloc *MemoryPool::create(uint64_t p_size) {
	void *block = Memory::alloc_static(_block_size(p_size));
	if (!block) {
		return nullptr;
	}
	Alloc *alloc = new (block) Alloc;
	alloc->refcount.init();
	alloc->size = p_size;
	allocs_used.fetch_add(1, std::memory_order_relaxed);
	_count_memory(0, p_size);
	return alloc;
}

// The block may move, header included, so the caller must be its only owner and go on with the
// returned pointer.
MemoryPool::Alloc *MemoryPool::resize(Alloc *p_alloc, uint64_t p_size) {
	const uint64_t old_size = p_alloc->size;
	Alloc *alloc = p_alloc;
	if (_block_size(p_size) != _block_size(old_size)) {
		alloc = static_cast<Alloc *>(Memory::realloc_static(static_cast<void *>(p_alloc), _block_size(p_size)));
		if (!alloc) {
			return nullptr;
		}
	}
	alloc->size = p_size;
	_count_memory(old_size, p_size);
	return alloc;
}

void MemoryPool::free(Alloc *p_alloc) {
	_count_memory(p_alloc->size, 0);
	allocs_used.fetch_sub(1, std::memory_order_relaxed);
	Memory::free_static(p_alloc);
}

template <>
String PoolVector<String>::join(const String &p_delimiter) const {
	const Read parts = read();
	String joined;
	for (int i = 0; i < parts.size(); ++i) {
		// The delimiter goes before each part but the first, so three parts get two.
		if (i > 0) {
			joined += p_delimiter;
		}
		joined += parts[i];
	}
	return joined;
}
