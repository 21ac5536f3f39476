/*
 * Hands out handles for records and keeps the table that checks them. Registering takes a freed
 * slot or a new one, and freeing puts the slot on a list for reuse. Ids come from one counter
 * shared by all owners.
 */
#include "core/containers/rid.h"

// 0 stands for "nothing" in a RID, so it is passed over.
static uint32_t _next_id() {
	static std::atomic<uint32_t> last_id = 1;
	uint32_t id;
	do {
		id = last_id.fetch_add(1, std::memory_order_relaxed) + 1;
	} while (id == 0);
	return id;
}

RID_OwnerBase::~RID_OwnerBase() {
	for (std::atomic<Slot *> &block : blocks) {
		memdelete_arr(block.load());
	}
}

RID RID_OwnerBase::_register(RID_Data *p_data) {
	FAIL_NULL_V(p_data, RID());
	const uint32_t id = _next_id();
	MutexLock lock(mutex);
	uint32_t index = slot_count;
	if (first_free) {
		index = first_free - 1;
	} else {
		// Indices 0 to 15 fall in block 0 and 16 to 47 in block 1: 16 + 16 is 32, one bit wider
		// than 16.
		const uint32_t block = std::bit_width(index + FIRST_BLOCK_SIZE) - std::bit_width(FIRST_BLOCK_SIZE);
		CRASH_IF(block >= MAX_BLOCKS);
		if (!blocks[block].load(std::memory_order_relaxed)) {
			Slot *slots = memnew_arr(Slot, FIRST_BLOCK_SIZE << block);
			CRASH_IF(!slots);
			blocks[block].store(slots, std::memory_order_release);
		}
		++slot_count;
	}
	Slot *slot = _get_slot(index);
	if (first_free) {
		first_free = slot->next_free;
	}
	p_data->_id = id;
	slot->data = p_data;
	// Stored last, so that a lookup without the lock that sees this id also sees the data.
	slot->id.store(id, std::memory_order_release);
	return RID(id, index);
}

void RID_OwnerBase::free(const RID &p_rid) {
	MutexLock lock(mutex);
	// A stale RID fails here, so freeing twice cannot list a slot twice.
	if (_lookup(p_rid)) {
		Slot *slot = _get_slot(p_rid._slot());
		slot->id.store(0, std::memory_order_relaxed);
		slot->data = nullptr;
		slot->next_free = first_free;
		first_free = p_rid._slot() + 1;
	}
}

void RID_OwnerBase::get_owned_list(List<RID> *p_owned) const {
	MutexLock lock(mutex);
	for (uint32_t i = 0; i < slot_count; ++i) {
		const uint32_t id = _get_slot(i)->id.load(std::memory_order_relaxed);
		if (id != 0) {
			p_owned->push_back(RID(id, i));
		}
	}
}
