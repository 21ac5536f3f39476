// Finds items by their boxes, and tells which items begin and cease to be near each other.
//
// Items meet as long as their boxes, each with a margin, overlap, and one of the two looks for the other: an item that is not pairable
// only meets those that are. A box that moves by less than the margin changes nothing, so most moves cost next to nothing. Moves are
// looked at in the next `update`; all other changes at once. Handles are given again after `remove`.
//
// The callbacks make no calls into the manager. The destructor calls none.
#pragma once

#include "core/geometry/bvh_tree.h"

template <typename T, int MAX_ITEMS>
class BVH_Manager {
public:
	// What it returns is kept with the pair.
	using PairCallback = void *(*)(void *p_userdata, BVHHandle p_a, T *p_item_a, int p_subindex_a, BVHHandle p_b, T *p_item_b,
			int p_subindex_b);
	using UnpairCallback = void (*)(void *p_userdata, BVHHandle p_a, T *p_item_a, int p_subindex_a, BVHHandle p_b, T *p_item_b,
			int p_subindex_b, void *p_pair_data);

private:
	struct Link {
		BVHHandle handle;
		void *pair_data;
	};
	struct ItemPairs {
		// The item's box when it was last looked at, grown by the margin.
		BVHABB expanded_aabb;
		// Each pair is listed on both sides.
		LocalVector<Link> extended_pairs;
		// Of the last search that didn't need to find it.
		uint64_t last_pass = 0;
		// The item waits in `changed_items`. One that was removed doesn't.
		bool is_changed = false;
	};

	BVH_Tree<T, MAX_ITEMS> _tree;
	// By handle.
	LocalVector<ItemPairs> _pairs;
	LocalVector<BVHHandle> changed_items;
	uint64_t pass = 0;
	real_t pairing_expansion = 0.1;
	PairCallback pair_callback = nullptr;
	void *pair_userdata = nullptr;
	UnpairCallback unpair_callback = nullptr;
	void *unpair_userdata = nullptr;

	bool _do_meet(BVHHandle p_a, BVHHandle p_b) const {
		const auto &a = _tree.item_get_extra(p_a);
		const auto &b = _tree.item_get_extra(p_b);
		return (a.userdata != b.userdata || !a.userdata) && (a.pairable || b.pairable) && a.accepts(b.pairable_mask, b.pairable_type) &&
				_pairs[p_a].expanded_aabb.meets(_pairs[p_b].expanded_aabb);
	}

	void *_make_pair_data(BVHHandle p_a, BVHHandle p_b) const {
		if (p_a > p_b) {
			SWAP(p_a, p_b);
		}
		const auto &a = _tree.item_get_extra(p_a);
		const auto &b = _tree.item_get_extra(p_b);
		return pair_callback ? pair_callback(pair_userdata, p_a, a.userdata, a.subindex, p_b, b.userdata, b.subindex) : nullptr;
	}

	void _pair(BVHHandle p_a, BVHHandle p_b) {
		void *data = _make_pair_data(p_a, p_b);
		_pairs[p_a].extended_pairs.push_back({ p_b, data });
		_pairs[p_b].extended_pairs.push_back({ p_a, data });
	}

	// Of the link to the other.
	uint32_t _find_link(BVHHandle p_handle, BVHHandle p_other) const {
		const LocalVector<Link> &links = _pairs[p_handle].extended_pairs;
		uint32_t i = 0;
		while (links[i].handle != p_other) {
			++i;
		}
		return i;
	}

	// Takes the link to the other out and returns the data of the pair.
	void *_unlink(BVHHandle p_handle, BVHHandle p_other) {
		LocalVector<Link> &links = _pairs[p_handle].extended_pairs;
		const uint32_t i = _find_link(p_handle, p_other);
		void *data = links[i].pair_data;
		links.remove_unordered(i);
		return data;
	}

	void _unpair(BVHHandle p_a, BVHHandle p_b) {
		if (p_a > p_b) {
			SWAP(p_a, p_b);
		}
		_unlink(p_a, p_b);
		void *data = _unlink(p_b, p_a);
		if (unpair_callback) {
			const auto &a = _tree.item_get_extra(p_a);
			const auto &b = _tree.item_get_extra(p_b);
			unpair_callback(unpair_userdata, p_a, a.userdata, a.subindex, p_b, b.userdata, b.subindex, data);
		}
	}

	void _unpair_all(BVHHandle p_handle) {
		const LocalVector<Link> &links = _pairs[p_handle].extended_pairs;
		while (!links.empty()) {
			_unpair(p_handle, links[0].handle);
		}
		_pairs[p_handle].is_changed = false;
	}

	void _expand(BVHHandle p_handle) { _pairs[p_handle].expanded_aabb = _tree.item_get_aabb(p_handle).grown(pairing_expansion); }

	void _check_for_collisions(BVHHandle p_handle) {
		_pairs[p_handle].last_pass = ++pass;
		const LocalVector<Link> &links = _pairs[p_handle].extended_pairs;
		for (uint32_t i = 0; i < links.size();) {
			if (_do_meet(p_handle, links[i].handle)) {
				_pairs[links[i].handle].last_pass = pass;
				++i;
			} else {
				_unpair(p_handle, links[i].handle);
			}
		}
		// The tree holds the boxes without the margin, and they may have moved within it.
		const BVHABB reach = _pairs[p_handle].expanded_aabb.grown(2 * pairing_expansion);
		for (int tree = _tree.item_get_extra(p_handle).pairable ? 0 : 1; tree < 2; ++tree) {
			_tree.cull(tree, reach, [&](BVHHandle p_other) {
				if (_pairs[p_other].last_pass != pass && _do_meet(p_handle, p_other)) {
					_pair(p_handle, p_other);
				}
				return true;
			});
		}
	}

public:
	BVHHandle create(T *p_userdata, bool p_active, const AABB &p_aabb, int p_subindex, bool p_pairable, uint32_t p_pairable_type,
			uint32_t p_pairable_mask) {
		const BVHHandle handle = _tree.item_add(p_userdata, p_active, p_aabb, p_subindex, p_pairable, p_pairable_type, p_pairable_mask);
		if (handle == _pairs.size()) {
			_pairs.resize(handle + 1);
		}
		if (p_active) {
			force_pair_check(handle);
		}
		return handle;
	}

	void remove(BVHHandle p_handle) {
		_unpair_all(p_handle);
		_tree.item_remove(p_handle);
	}

	void move(BVHHandle p_handle, const AABB &p_aabb) {
		if (!_tree.item_move(p_handle, p_aabb)) {
			return;
		}
		ItemPairs &pairs = _pairs[p_handle];
		const BVHABB &box = _tree.item_get_aabb(p_handle);
		// A box that shrank far from its margin would be missed by others when it grows again.
		if (pairs.expanded_aabb.contains(box) && box.grown(2 * pairing_expansion).contains(pairs.expanded_aabb)) {
			return;
		}
		_expand(p_handle);
		if (!pairs.is_changed) {
			pairs.is_changed = true;
			changed_items.push_back(p_handle);
		}
	}

	void set_pairable(BVHHandle p_handle, bool p_pairable, uint32_t p_pairable_type, uint32_t p_pairable_mask) {
		_tree.item_set_pairable(p_handle, p_pairable, p_pairable_type, p_pairable_mask);
		if (_tree.item_is_active(p_handle)) {
			force_pair_check(p_handle);
		}
	}

	// An inactive item is never found and meets nobody. Who one that becomes active meets is seen in the next `force_pair_check`, or
	// in the `update` after it moved.
	void activate(BVHHandle p_handle, const AABB &p_aabb) {
		if (!_tree.item_is_active(p_handle)) {
			_tree.item_activate(p_handle, p_aabb);
			_pairs[p_handle].expanded_aabb = BVHABB();
		}
	}
	void deactivate(BVHHandle p_handle) {
		if (_tree.item_is_active(p_handle)) {
			_unpair_all(p_handle);
			_tree.item_deactivate(p_handle);
		}
	}

	// Of an active item.
	void force_pair_check(BVHHandle p_handle) {
		_expand(p_handle);
		_check_for_collisions(p_handle);
	}

	// Calls back again for those near the item for whom the pair callback gave null.
	void retry_pairs(BVHHandle p_handle) {
		for (Link &link : _pairs[p_handle].extended_pairs) {
			if (!link.pair_data && (link.pair_data = _make_pair_data(p_handle, link.handle))) {
				_pairs[link.handle].extended_pairs[_find_link(link.handle, p_handle)].pair_data = link.pair_data;
			}
		}
	}

	// Looks at what moved.
	void update_pairs() {
		for (const BVHHandle handle : changed_items) {
			if (_pairs[handle].is_changed) {
				_pairs[handle].is_changed = false;
				_check_for_collisions(handle);
			}
		}
		changed_items.clear();
	}
	// Once a frame or step.
	void update() {
		_tree.update();
		update_pairs();
	}

	// Writes at most so many of the items whose type is in the mask, none twice, and returns how many. The subindices may be null.
	template <typename Volume>
	int cull(const Volume &p_volume, T **r_results, int p_max_results, int *r_subindices, uint32_t p_mask = 0xFFFFFFFF) const {
		int count = 0;
		const auto take = [&](BVHHandle p_handle) {
			const auto &item = _tree.item_get_extra(p_handle);
			if (item.pairable_type & p_mask) {
				r_results[count] = item.userdata;
				if (r_subindices) {
					r_subindices[count] = item.subindex;
				}
				++count;
			}
			return count < p_max_results;
		};
		if (p_max_results > 0 && _tree.cull(0, p_volume, take)) {
			_tree.cull(1, p_volume, take);
		}
		return count;
	}

	T *get_userdata(BVHHandle p_handle) const { return _tree.item_get_extra(p_handle).userdata; }
	int get_subindex(BVHHandle p_handle) const { return _tree.item_get_extra(p_handle).subindex; }
	bool is_pairable(BVHHandle p_handle) const { return _tree.item_get_extra(p_handle).pairable; }

	void set_pair_callback(PairCallback p_callback, void *p_userdata) {
		pair_callback = p_callback;
		pair_userdata = p_userdata;
	}
	void set_unpair_callback(UnpairCallback p_callback, void *p_userdata) {
		unpair_callback = p_callback;
		unpair_userdata = p_userdata;
	}
	// The margin, and how far boxes may move before the tree changes. What is below 0 is ignored.
	void set_pairing_expansion(real_t p_expansion) {
		if (p_expansion >= 0) {
			pairing_expansion = p_expansion;
		}
	}
	void set_node_expansion(real_t p_expansion) { _tree.set_node_expansion(p_expansion); }
};
