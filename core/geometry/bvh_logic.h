// How `BVH_Tree` places, moves and finds its items.
#pragma once

#include "core/geometry/bvh_tree.h"

// Makes a node the child of another's parent, or the root, in the other's stead.
template <typename T, int MAX_ITEMS>
void BVH_Tree<T, MAX_ITEMS>::_node_take_place(uint32_t p_node_id, uint32_t p_of_id) {
	const uint32_t parent_id = nodes[p_of_id].parent_id;
	nodes[p_node_id].parent_id = parent_id;
	// Roots and children are both pairs, so one search serves both. The replaced node keeps its
	// own links, which the caller has to change or free.
	uint32_t *places = parent_id == INVALID ? _root_node_id : nodes[parent_id].children;
	places[places[0] == p_of_id ? 0 : 1] = p_node_id;
}

template <typename T, int MAX_ITEMS>
uint32_t BVH_Tree<T, MAX_ITEMS>::_create_leaf_node(uint32_t p_parent_id) {
	const uint32_t node_id = nodes.request();
	const uint32_t leaf_id = leaves.request();
	TNode &node = nodes[node_id];
	node.aabb = BVHABB();
	node.parent_id = p_parent_id;
	node.leaf_id = leaf_id;
	node.height = 0;
	TLeaf &leaf = leaves[leaf_id];
	leaf.tnode_id = node_id;
	leaf.num_items = 0;
	leaf.dirty = false;
	return node_id;
}

template <typename T, int MAX_ITEMS>
void BVH_Tree<T, MAX_ITEMS>::_node_refit(uint32_t p_node_id) {
	TNode &node = nodes[p_node_id];
	BVHABB box;
	if (node.is_leaf()) {
		const TLeaf &leaf = leaves[node.leaf_id];
		for (int i = 0; i < leaf.num_items; ++i) {
			box.merge(leaf.aabbs[i]);
		}
		node.aabb = leaf.num_items ? box.grown(node_expansion) : box;
	} else {
		const TNode &a = nodes[node.children[0]];
		const TNode &b = nodes[node.children[1]];
		node.aabb = a.aabb;
		node.aabb.merge(b.aabb);
		node.height = MAX(a.height, b.height) + 1;
	}
}

template <typename T, int MAX_ITEMS>
void BVH_Tree<T, MAX_ITEMS>::refit_upward(uint32_t p_node_id) {
	for (; p_node_id != INVALID; p_node_id = nodes[p_node_id].parent_id) {
		_node_refit(p_node_id);
	}
}

template <typename T, int MAX_ITEMS>
void BVH_Tree<T, MAX_ITEMS>::refit_upward_and_balance(uint32_t p_node_id) {
	for (; p_node_id != INVALID; p_node_id = nodes[p_node_id].parent_id) {
		_node_refit(p_node_id);
		// A rotation puts another node in this place; going on from that one leads to the former
		// parent.
		p_node_id = _logic_balance(p_node_id);
	}
}

// When one side is higher by more than one level, lifts its child into the node's place and gives the lower grandchild to the node.
// Returns what stands there in the end, with its box up to date.
template <typename T, int MAX_ITEMS>
uint32_t BVH_Tree<T, MAX_ITEMS>::_logic_balance(uint32_t p_node_id) {
	TNode &node = nodes[p_node_id];
	// Below 2 there is a leaf, which has no children to look at, or a node over two leaves, which
	// can't lean.
	if (node.height < 2) {
		return p_node_id;
	}
	const int difference = nodes[node.children[1]].height - nodes[node.children[0]].height;
	if (difference >= -1 && difference <= 1) {
		return p_node_id;
	}
	// With heights 0 and 2, the second child is lifted. If its own children have 0 and 1, the one
	// with 0 goes to the node, which then has height 1 like the other: the whole falls from 3 to
	// 2. The lifted child is at least 2 high, so it has children.
	const int higher = difference > 0;
	const uint32_t lifted_id = node.children[higher];
	TNode &lifted = nodes[lifted_id];
	const int lower = nodes[lifted.children[0]].height > nodes[lifted.children[1]].height;
	const uint32_t moved_id = lifted.children[lower];

	// This comes first, because it reads the node's parent, which is overwritten below.
	_node_take_place(lifted_id, p_node_id);
	lifted.children[lower] = p_node_id;
	node.parent_id = lifted_id;
	node.children[higher] = moved_id;
	nodes[moved_id].parent_id = p_node_id;
	_node_refit(p_node_id);
	_node_refit(lifted_id);
	return lifted_id;
}

// The leaf whose centre is near and that has room, made if need be.
template <typename T, int MAX_ITEMS>
uint32_t BVH_Tree<T, MAX_ITEMS>::_logic_choose_item_add_node(uint32_t p_node_id, const BVHABB &p_box) {
	// Twice the centre, whose distance is the sum over the axes.
	const Vector3 centre = p_box.min - p_box.neg_max;
	const auto get_distance = [&](uint32_t p_id) {
		const BVHABB &box = nodes[p_id].aabb;
		const Vector3 offset = (centre - (box.min - box.neg_max)).abs();
		return offset.x + offset.y + offset.z;
	};
	for (;;) {
		const TNode &node = nodes[p_node_id];
		if (!node.is_leaf()) {
			p_node_id = node.children[get_distance(node.children[1]) > get_distance(node.children[0]) ? 0 : 1];
		} else if (leaves[node.leaf_id].num_items == MAX_ITEMS) {
			// The node keeps its id and becomes an inner one; the next round goes down into one of
			// its halves, which have room.
			split_leaf(p_node_id);
		} else {
			return p_node_id;
		}
	}
}

// Turns a leaf into an inner node over two leaves with half of its items each, parted across the longest side.
template <typename T, int MAX_ITEMS>
void BVH_Tree<T, MAX_ITEMS>::split_leaf(uint32_t p_node_id) {
	struct Item {
		real_t position;
		int slot;

		// Never equal, so that the order is the same everywhere.
		bool operator<(const Item &p_item) const { return position == p_item.position ? slot < p_item.slot : position < p_item.position; }
	};
	const uint32_t leaf_id = nodes[p_node_id].leaf_id;
	const uint32_t children[2] = { _create_leaf_node(p_node_id), _create_leaf_node(p_node_id) };
	const TLeaf &leaf = leaves[leaf_id];
	const int axis = AABB(nodes[p_node_id].aabb).get_longest_axis_index();
	Item items[MAX_ITEMS];
	for (int i = 0; i < MAX_ITEMS; ++i) {
		items[i] = { leaf.aabbs[i].min[axis] - leaf.aabbs[i].neg_max[axis], i };
	}
	std::sort(items, items + MAX_ITEMS);
	for (int i = 0; i < MAX_ITEMS; ++i) {
		const int slot = items[i].slot;
		// This also points the handle's ref at its new leaf and slot. With an odd MAX_ITEMS the
		// second leaf gets one more: of 5 items, two and three.
		_node_add_item(children[i >= MAX_ITEMS / 2], leaf.item_ref_ids[slot], leaf.aabbs[slot]);
	}
	// The id may still be in `dirty_leaves`; with the flag off, `update` passes over it. The refit
	// below makes up for what was put off.
	leaves[leaf_id].dirty = false;
	leaves.free(leaf_id);

	TNode &node = nodes[p_node_id];
	node.leaf_id = INVALID;
	node.children[0] = children[0];
	node.children[1] = children[1];
	refit_upward_and_balance(p_node_id);
}

// Whether the node's box grew.
template <typename T, int MAX_ITEMS>
bool BVH_Tree<T, MAX_ITEMS>::_node_add_item(uint32_t p_node_id, BVHHandle p_handle, const BVHABB &p_box) {
	TNode &node = nodes[p_node_id];
	TLeaf &leaf = leaves[node.leaf_id];
	refs[p_handle].tnode_id = p_node_id;
	refs[p_handle].item_id = uint32_t(leaf.num_items);
	leaf.item_ref_ids[leaf.num_items] = p_handle;
	leaf.aabbs[leaf.num_items] = p_box;
	++leaf.num_items;

	// The margin lets `item_move` change an item in place for a while. If the box already holds
	// the item with its margin, the boxes above do, too, and need no refit.
	const BVHABB grown = p_box.grown(node_expansion);
	if (node.aabb.contains(grown)) {
		return false;
	}
	node.aabb.merge(grown);
	return true;
}

// The item must be in no leaf, and its `extra` filled in, since `pairable` chooses the tree. A
// split has already refitted the way up; after that, only a box that grew calls for it.
template <typename T, int MAX_ITEMS>
void BVH_Tree<T, MAX_ITEMS>::_insert(BVHHandle p_handle, const BVHABB &p_box) {
	uint32_t &root_id = _root_node_id[extra[p_handle].pairable];
	if (root_id == INVALID) {
		root_id = _create_leaf_node(INVALID);
	}
	const uint32_t node_id = _logic_choose_item_add_node(root_id, p_box);
	if (_node_add_item(node_id, p_handle, p_box)) {
		refit_upward(nodes[node_id].parent_id);
	}
}

// The handle stays, inactive.
template <typename T, int MAX_ITEMS>
void BVH_Tree<T, MAX_ITEMS>::node_remove_item(BVHHandle p_handle) {
	const ItemRef ref = refs[p_handle];
	refs[p_handle].tnode_id = INVALID;
	const TNode &node = nodes[ref.tnode_id];
	CRASH_IF(!node.is_leaf());
	const uint32_t leaf_id = node.leaf_id;
	TLeaf &leaf = leaves[leaf_id];

	// Inside the margin the item can't have held the node's box open.
	const bool is_at_border = !node.aabb.contains(leaf.aabbs[ref.item_id].grown(node_expansion + real_t(0.001)));
	// The last item fills the gap, so the slots stay without holes: when A leaves A, B, C, then C
	// moves to slot 0 and its ref follows. If the item was the last, it is only copied onto
	// itself.
	const int last = --leaf.num_items;
	leaf.aabbs[ref.item_id] = leaf.aabbs[last];
	leaf.item_ref_ids[ref.item_id] = leaf.item_ref_ids[last];
	refs[leaf.item_ref_ids[last]].item_id = ref.item_id;

	// An inner node has to have two children, so an emptied leaf goes together with its parent,
	// and the sibling moves up. Only a root may stay as an empty leaf.
	if (last == 0 && node.parent_id != INVALID) {
		const uint32_t parent_id = node.parent_id;
		const TNode &parent = nodes[parent_id];
		const uint32_t sibling_id = parent.children[parent.children[0] == ref.tnode_id ? 1 : 0];
		_node_take_place(sibling_id, parent_id);
		refit_upward(nodes[sibling_id].parent_id);
		leaf.dirty = false;
		leaves.free(leaf_id);
		nodes.free(ref.tnode_id);
		nodes.free(parent_id);
	} else if (is_at_border && !leaf.dirty) {
		leaf.dirty = true;
		dirty_leaves.push_back(leaf_id);
	}
}

// One handle is the index in both `refs` and `extra`, so the two are requested and freed together.
// An inactive item is listed in `_active_refs`, too, but is in no leaf.
template <typename T, int MAX_ITEMS>
BVHHandle BVH_Tree<T, MAX_ITEMS>::item_add(T *p_userdata, bool p_active, const AABB &p_aabb, int p_subindex, bool p_pairable,
		uint32_t p_pairable_type, uint32_t p_pairable_mask) {
	const BVHHandle handle = refs.request();
	extra.request();
	refs[handle].tnode_id = INVALID;
	refs[handle].active_ref_id = _active_refs.size();
	_active_refs.push_back(handle);
	extra[handle] = { p_userdata, p_subindex, p_pairable, p_pairable_type, p_pairable_mask };
	if (p_active) {
		_insert(handle, p_aabb);
	}
	return handle;
}

template <typename T, int MAX_ITEMS>
void BVH_Tree<T, MAX_ITEMS>::item_remove(BVHHandle p_handle) {
	if (item_is_active(p_handle)) {
		node_remove_item(p_handle);
	}
	const uint32_t place = refs[p_handle].active_ref_id;
	_active_refs.remove_unordered(place);
	if (place < _active_refs.size()) {
		refs[_active_refs[place]].active_ref_id = place;
	}
	refs.free(p_handle);
	extra.free(p_handle);
}

template <typename T, int MAX_ITEMS>
bool BVH_Tree<T, MAX_ITEMS>::item_move(BVHHandle p_handle, const AABB &p_aabb) {
	if (!item_is_active(p_handle)) {
		return false;
	}
	const BVHABB box = p_aabb;
	const ItemRef &ref = refs[p_handle];
	const TNode &node = nodes[ref.tnode_id];
	// While the new box fits in the leaf's, the tree keeps its shape. In a leaf from -0.5 to 1.5,
	// an item that goes from 0..1 to 0.4..1.4 stays; one that goes to 0.6..1.6 is taken out and
	// inserted anew.
	if (!node.aabb.contains(box)) {
		node_remove_item(p_handle);
		_insert(p_handle, box);
		return true;
	}
	BVHABB &stored = leaves[node.leaf_id].aabbs[ref.item_id];
	if (stored == box) {
		return false;
	}
	stored = box;
	return true;
}

template <typename T, int MAX_ITEMS>
void BVH_Tree<T, MAX_ITEMS>::item_set_pairable(BVHHandle p_handle, bool p_pairable, uint32_t p_pairable_type, uint32_t p_pairable_mask) {
	ItemExtra &item = extra[p_handle];
	item.pairable_type = p_pairable_type;
	item.pairable_mask = p_pairable_mask;
	if (item.pairable == p_pairable) {
		return;
	}
	// Set before `_insert`, which picks the tree by it. Removal doesn't need the old value, as
	// `_node_take_place` finds a root by its id.
	item.pairable = p_pairable;
	if (item_is_active(p_handle)) {
		const BVHABB box = item_get_aabb(p_handle);
		node_remove_item(p_handle);
		_insert(p_handle, box);
	}
}

// Catches up on the shrinking that removals put off, then takes out one item and inserts it again,
// the next one at each call. So the tree slowly adapts to items that moved in place.
template <typename T, int MAX_ITEMS>
void BVH_Tree<T, MAX_ITEMS>::update() {
	for (const uint32_t leaf_id : dirty_leaves) {
		if (leaves[leaf_id].dirty) {
			leaves[leaf_id].dirty = false;
			refit_upward(leaves[leaf_id].tnode_id);
		}
	}
	dirty_leaves.clear();

	if (_current_active_ref >= _active_refs.size()) {
		_current_active_ref = 0;
	}
	if (_active_refs.empty()) {
		return;
	}
	const BVHHandle handle = _active_refs[_current_active_ref++];
	if (item_is_active(handle)) {
		const BVHABB box = item_get_aabb(handle);
		node_remove_item(handle);
		_insert(handle, box);
		refit_upward_and_balance(refs[handle].tnode_id);
	}
}

// Visits the items whose boxes the volume meets, and returns false as soon as `p_visit` does. Once
// a node is inside the volume, everything below it is taken without a test. `p_visit` must not
// change the tree, since references into it are held meanwhile.
template <typename T, int MAX_ITEMS>
template <typename Volume, typename Visit>
bool BVH_Tree<T, MAX_ITEMS>::cull(int p_tree, const Volume &p_volume, Visit p_visit) const {
	struct Entry {
		uint32_t node_id;
		bool is_inside;
	};
	// As many as there are levels, as a rule far fewer than this.
	constexpr int STACK_SIZE = 128;
	Entry stack[STACK_SIZE];
	LocalVector<Entry> overflow;
	int depth = 0;
	const auto enter = [&](uint32_t p_node_id, bool p_is_inside) {
		if (!p_is_inside) {
			const BVHABB &box = nodes[p_node_id].aabb;
			if (!p_volume.meets(box)) {
				return;
			}
			p_is_inside = p_volume.contains(box);
		}
		if (depth < STACK_SIZE) {
			stack[depth++] = { p_node_id, p_is_inside };
		} else {
			overflow.push_back({ p_node_id, p_is_inside });
		}
	};
	if (_root_node_id[p_tree] != INVALID) {
		enter(_root_node_id[p_tree], false);
	}
	// This needs no look at `overflow`, which gets entries only while the stack is full and is
	// emptied before the stack is touched again.
	while (depth > 0) {
		Entry entry;
		if (overflow.empty()) {
			entry = stack[--depth];
		} else {
			entry = overflow[overflow.size() - 1];
			overflow.resize(overflow.size() - 1);
		}
		const TNode &node = nodes[entry.node_id];
		if (!node.is_leaf()) {
			enter(node.children[0], entry.is_inside);
			enter(node.children[1], entry.is_inside);
			continue;
		}
		const TLeaf &leaf = leaves[node.leaf_id];
		for (int i = 0; i < leaf.num_items; ++i) {
			if ((entry.is_inside || p_volume.meets(leaf.aabbs[i])) && !p_visit(leaf.item_ref_ids[i])) {
				return false;
			}
		}
	}
	return true;
}
