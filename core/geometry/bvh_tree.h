// Dynamic trees of boxes (bounding volume hierarchies) that find, among very many items, those that a box, a segment or another volume
// meets.
//
// Two trees share one set of pools: one for items that are only found, one for those that look for others ("pairable"), which as a
// rule are the ones that move. A leaf holds up to MAX_ITEMS items with their exact boxes side by side; the boxes of nodes are a little
// larger, so that an item may move a little without a change to the tree. `BVH_Manager` adds the pairs of items that meet.
#pragma once

#include "core/containers/local_vector.h"
#include "core/geometry/bvh_aabb.h"

using BVHHandle = uint32_t;

// Records that are reached by a number. Numbers given back are used again, the last one first; the record keeps what was in it.
template <typename T>
class PooledList {
	LocalVector<T> list;
	LocalVector<uint32_t> free_ids;

public:
	T &operator[](uint32_t p_id) { return list[p_id]; }
	const T &operator[](uint32_t p_id) const { return list[p_id]; }

	uint32_t request() {
		if (free_ids.empty()) {
			list.resize(list.size() + 1);
			return list.size() - 1;
		}
		const uint32_t id = free_ids[free_ids.size() - 1];
		free_ids.resize(free_ids.size() - 1);
		return id;
	}
	void free(uint32_t p_id) {
		CRASH_IF(p_id >= list.size());
		free_ids.push_back(p_id);
	}
};

template <typename T, int MAX_ITEMS>
class BVH_Tree {
public:
	static constexpr uint32_t INVALID = 0xFFFFFFFF;

	struct ItemExtra {
		T *userdata = nullptr;
		int subindex = 0;
		bool pairable = false;
		uint32_t pairable_type = 0;
		uint32_t pairable_mask = 0;

		// Whether either of the two looks for the other.
		bool accepts(uint32_t p_mask, uint32_t p_type) const { return (pairable_type & p_mask) || (pairable_mask & p_type); }
	};

private:
	struct ItemRef {
		// INVALID while the item is inactive: it keeps its number but is in no leaf.
		uint32_t tnode_id = INVALID;
		uint32_t item_id = 0;
		uint32_t active_ref_id = 0;
	};
	struct TNode {
		BVHABB aabb;
		// INVALID in a root.
		uint32_t parent_id = INVALID;
		// INVALID in an inner node, which always has two children.
		uint32_t leaf_id = INVALID;
		uint32_t children[2] = {};
		// 0 in a leaf.
		int height = 0;

		bool is_leaf() const { return leaf_id != INVALID; }
	};
	struct TLeaf {
		uint32_t tnode_id = INVALID;
		int num_items = 0;
		// The node's box may be larger than the items need, and the leaf waits in `dirty_leaves`.
		bool dirty = false;
		BVHHandle item_ref_ids[MAX_ITEMS];
		BVHABB aabbs[MAX_ITEMS];
	};

	PooledList<ItemRef> refs;
	PooledList<ItemExtra> extra;
	PooledList<TNode> nodes;
	PooledList<TLeaf> leaves;
	// Every item, inactive ones too.
	LocalVector<BVHHandle> _active_refs;
	uint32_t _current_active_ref = 0;
	// A leaf that was freed meanwhile isn't dirty any more.
	LocalVector<uint32_t> dirty_leaves;
	uint32_t _root_node_id[2] = { INVALID, INVALID };
	real_t node_expansion = 0.5;

	uint32_t _create_leaf_node(uint32_t p_parent_id);
	void _node_take_place(uint32_t p_node_id, uint32_t p_of_id);
	void _node_refit(uint32_t p_node_id);
	void refit_upward(uint32_t p_node_id);
	void refit_upward_and_balance(uint32_t p_node_id);
	uint32_t _logic_balance(uint32_t p_node_id);
	uint32_t _logic_choose_item_add_node(uint32_t p_node_id, const BVHABB &p_box);
	void split_leaf(uint32_t p_node_id);
	bool _node_add_item(uint32_t p_node_id, BVHHandle p_handle, const BVHABB &p_box);
	void _insert(BVHHandle p_handle, const BVHABB &p_box);
	void node_remove_item(BVHHandle p_handle);

public:
	BVHHandle item_add(T *p_userdata, bool p_active, const AABB &p_aabb, int p_subindex, bool p_pairable, uint32_t p_pairable_type,
			uint32_t p_pairable_mask);
	void item_remove(BVHHandle p_handle);
	// Whether anything changed.
	bool item_move(BVHHandle p_handle, const AABB &p_aabb);
	void item_set_pairable(BVHHandle p_handle, bool p_pairable, uint32_t p_pairable_type, uint32_t p_pairable_mask);
	// An inactive item is never found.
	void item_activate(BVHHandle p_handle, const AABB &p_aabb) { _insert(p_handle, p_aabb); }
	void item_deactivate(BVHHandle p_handle) { node_remove_item(p_handle); }

	bool item_is_active(BVHHandle p_handle) const { return refs[p_handle].tnode_id != INVALID; }
	const ItemExtra &item_get_extra(BVHHandle p_handle) const { return extra[p_handle]; }
	// Of active items only.
	const BVHABB &item_get_aabb(BVHHandle p_handle) const {
		const ItemRef &ref = refs[p_handle];
		return leaves[nodes[ref.tnode_id].leaf_id].aabbs[ref.item_id];
	}

	// How far a box may move within its leaf. What is below 0 is ignored.
	void set_node_expansion(real_t p_expansion) {
		if (p_expansion >= 0) {
			node_expansion = p_expansion;
		}
	}

	// Once a frame or step: tightens the boxes that items have left, and places one item anew, so that the trees stay good while
	// everything in them moves.
	void update();

	// Calls p_visit(handle) for each item that meets the volume until it returns false; then the result is false. The volume has
	// `meets(box)` and `contains(box)`, which may always say no.
	template <typename Volume, typename Visit>
	bool cull(int p_tree, const Volume &p_volume, Visit p_visit) const;
};

#include "core/geometry/bvh_logic.h"
