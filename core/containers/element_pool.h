// Where a container keeps elements that must not move: blocks that grow with it, instead of one allocation for each. Memory of
// destroyed elements is used again, and given back when the last one goes.
#pragma once

#include "core/base/memory.h"

#include <sanitizer/asan_interface.h>

template <typename T>
class ElementPool {
	union Slot {
		Slot *next_free;
		alignas(T) char element[sizeof(T)];
	};
	struct alignas(16) Block {
		Block *next;
	};
	static_assert(alignof(T) <= 16);

	static constexpr uint32_t FIRST_COUNT = sizeof(Slot) <= 128 ? 4 : 2;

	Block *blocks = nullptr;
	Slot *_free = nullptr;
	uint32_t _count = 0;

	NEVER_INLINE bool _grow() {
		const uint32_t slot_count = CLAMP(_count, FIRST_COUNT, uint32_t(65536 / sizeof(Slot)) + 2u);
		Block *block = static_cast<Block *>(Memory::alloc_static(sizeof(Block) + slot_count * sizeof(Slot)));
		if (!block) {
			return false;
		}
		block->next = blocks;
		blocks = block;
		Slot *slots = reinterpret_cast<Slot *>(block + 1);
		for (uint32_t i = 0; i < slot_count; ++i) {
			slots[i].next_free = i + 1 < slot_count ? &slots[i + 1] : nullptr;
			ASAN_POISON_MEMORY_REGION(&slots[i], sizeof(Slot));
		}
		_free = slots;
		return true;
	}

public:
	ElementPool() = default;
	ElementPool(const ElementPool &) = delete;
	ElementPool &operator=(const ElementPool &) = delete;

	uint32_t count() const { return _count; }

	// Null when there is no memory.
	template <typename... Args>
	T *create(Args &&...p_args) {
		if (unlikely(!_free) && !_grow()) {
			return nullptr;
		}
		Slot *slot = _free;
		ASAN_UNPOISON_MEMORY_REGION(slot, sizeof(Slot));
		_free = slot->next_free;
		++_count;
		return new (slot) T(std::forward<Args>(p_args)...);
	}

	void destroy(T *p_element) {
		p_element->~T();
		Slot *slot = reinterpret_cast<Slot *>(p_element);
		slot->next_free = _free;
		ASAN_POISON_MEMORY_REGION(slot, sizeof(Slot));
		_free = slot;
		if (--_count == 0) {
			free_blocks();
		}
	}

	// For elements that are destroyed already, or need no destruction.
	void free_blocks() {
		while (Block *block = blocks) {
			blocks = block->next;
			Memory::free_static(block);
		}
		_free = nullptr;
		_count = 0;
	}

	void swap(ElementPool &p_pool) {
		SWAP(blocks, p_pool.blocks);
		SWAP(_free, p_pool._free);
		SWAP(_count, p_pool._count);
	}
};
