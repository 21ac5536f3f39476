// Handles to what the servers keep: textures, bodies, viewports, windows.
//
// A server derives its records from `RID_Data` and registers each with a `RID_Owner`, which answers with the `RID` that the rest
// of the engine uses. The owner checks every `RID` it is given, so one whose record was freed, or that belongs to another
// owner, is refused and never leads to memory.
#pragma once

#include "core/base/mutex.h"
#include "core/containers/list.h"

#include <atomic>
#include <bit>
#include <compare>

class RID_Data {
	friend class RID_OwnerBase;

	uint32_t _id = 0;

public:
	virtual ~RID_Data() = default;
	uint32_t get_id() const { return _id; }
};

class RID {
	friend class RID_OwnerBase;

	// The record's id, which no other record ever had, in the upper half; its place in the owner's table in the lower.
	uint64_t handle = 0;

	RID(uint32_t p_id, uint32_t p_slot) : handle(uint64_t(p_id) << 32 | p_slot) {}
	uint32_t _slot() const { return uint32_t(handle); }

public:
	RID() = default;

	// Whether the handle names anything at all; only the owner knows whether that still exists.
	bool is_valid() const { return handle != 0; }
	bool is_null() const { return handle == 0; }
	uint32_t get_id() const { return uint32_t(handle >> 32); }
	uint32_t hash() const { return get_id(); }

	// In the order in which the records were registered.
	auto operator<=>(const RID &p_rid) const = default;
};

// The part of an owner that does not depend on the type of its records. Any thread may call it; a lookup takes no lock.
class RID_OwnerBase {
	struct Slot {
		std::atomic<uint32_t> id = 0;
		uint32_t next_free = 0;
		RID_Data *data = nullptr;
	};

	// Block n has FIRST_BLOCK_SIZE << n slots. Blocks never move, so that lookups can go on while the table grows.
	static constexpr uint32_t FIRST_BLOCK_SIZE = 16;
	static constexpr uint32_t MAX_BLOCKS = 27;

	std::atomic<Slot *> blocks[MAX_BLOCKS] = {};
	uint32_t slot_count = 0;
	// One more than the index of the first free slot, 0 when there is none.
	uint32_t first_free = 0;
	BinaryMutex mutex;

	Slot *_get_slot(uint32_t p_index) const {
		const uint32_t shifted = p_index + FIRST_BLOCK_SIZE;
		const uint32_t block = std::bit_width(shifted) - std::bit_width(FIRST_BLOCK_SIZE);
		Slot *slots = block < MAX_BLOCKS ? blocks[block].load(std::memory_order_acquire) : nullptr;
		return slots ? slots + (shifted - (FIRST_BLOCK_SIZE << block)) : nullptr;
	}

protected:
	// Null when the RID names no record of this owner.
	RID_Data *_lookup(const RID &p_rid) const {
		const Slot *slot = _get_slot(p_rid._slot());
		return slot && p_rid.is_valid() && slot->id.load(std::memory_order_acquire) == p_rid.get_id() ? slot->data : nullptr;
	}
	RID _register(RID_Data *p_data);

	RID_OwnerBase() = default;
	~RID_OwnerBase();

public:
	RID_OwnerBase(const RID_OwnerBase &) = delete;
	RID_OwnerBase &operator=(const RID_OwnerBase &) = delete;

	bool owns(const RID &p_rid) const { return _lookup(p_rid) != nullptr; }
	// Forgets the record; whoever made it deletes it.
	void free(const RID &p_rid);
	// Appends the RID of every record.
	void get_owned_list(List<RID> *p_owned) const;
};

template <typename T>
class RID_Owner : public RID_OwnerBase {
public:
	RID make_rid(T *p_data) { return _register(p_data); }

	// Null, with a report, for an empty or unknown RID.
	T *get(const RID &p_rid) const {
		FAIL_IF_V(!p_rid.is_valid(), 0);
		return getornull(p_rid);
	}
	// Null for an empty RID; null with a report for an unknown one.
	T *getornull(const RID &p_rid) const {
		RID_Data *data = _lookup(p_rid);
		FAIL_AS_V("Condition \"!id_map.has(p_rid.get_data())\" is true. Returned: 0", !data && p_rid.is_valid(), nullptr);
		return static_cast<T *>(data);
	}
};
