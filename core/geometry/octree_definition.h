// An octree, cubes in cubes, each divided into eight: finds the items whose boxes meet a volume, and with USE_PAIRS tells at once which
// items begin and cease to overlap.
//
// An item lies in every octant of its own size that it touches. A box without any extent lies in none, and is never found. The tree
// grows and shrinks with what is in it. IDs count up from 1 and are never used again.
//
// The callbacks make no calls into the tree. The destructor calls none.
#pragma once

#include "core/containers/hash_map.h"
#include "core/containers/local_vector.h"
#include "core/geometry/bvh_aabb.h"

template <typename T, bool USE_PAIRS>
class Octree {
public:
	using ElementID = uint32_t;
	// What it returns is kept with the pair.
	using PairCallback = void *(*)(void *p_userdata, ElementID p_a, T *p_item_a, int p_subindex_a, ElementID p_b, T *p_item_b,
			int p_subindex_b);
	using UnpairCallback = void (*)(void *p_userdata, ElementID p_a, T *p_item_a, int p_subindex_a, ElementID p_b, T *p_item_b,
			int p_subindex_b, void *p_pair_data);

private:
	struct Octant;
	struct Element;

	// Where an element is listed.
	struct OctantOwner {
		Octant *octant;
		uint32_t index;
	};
	struct PairData {
		Element *other;
		void *ud;
	};
	struct Element {
		ElementID id = 0;
		T *userdata = nullptr;
		int subindex = 0;
		bool pairable = false;
		uint32_t pairable_type = 0;
		uint32_t pairable_mask = 0;
		AABB aabb;
		// The octants that hold the element, together.
		AABB container_aabb;
		// Of the last search that found it: it may be listed in many octants.
		uint64_t last_pass = 0;
		LocalVector<OctantOwner> octant_owners;
		// Each pair is listed on both sides.
		LocalVector<PairData> pair_list;

		// Whether either of the two looks for the other.
		bool accepts(uint32_t p_mask, uint32_t p_type) const { return (pairable_type & p_mask) || (pairable_mask & p_type); }
	};
	struct Item {
		BVHABB aabb;
		Element *element;
		// The place of this octant among those of the element.
		uint32_t owner_index;
	};
	struct Octant {
		AABB aabb;
		Octant *parent = nullptr;
		// Bit 0 of the place takes the far half in x, bit 1 in y, bit 2 in z.
		Octant *children[8] = {};
		int children_count = 0;
		int parent_index = -1;
		// The first list has what can't be paired, the second what can.
		LocalVector<Item> elements[2];

		bool has_elements() const { return !elements[0].empty() || !elements[1].empty(); }
		AABB get_child_aabb(int p_index) const {
			const Vector3 half = aabb.size * real_t(0.5);
			return AABB(aabb.position + half * Vector3(p_index & 1, p_index >> 1 & 1, p_index >> 2), half);
		}
		void set_child(int p_index, Octant *p_child) {
			children[p_index] = p_child;
			++children_count;
			p_child->parent = this;
			p_child->parent_index = p_index;
		}
	};

	HashMap<ElementID, Element> element_map;
	ElementID last_element_id = 1;
	uint64_t pass = 1;
	Octant *root = nullptr;
	// An octant with fewer elements than this takes any, however small.
	uint32_t octant_elements_limit = 0;
	PairCallback pair_callback = nullptr;
	void *pair_callback_userdata = nullptr;
	UnpairCallback unpair_callback = nullptr;
	void *unpair_callback_userdata = nullptr;

	void _ensure_valid_root(const AABB &p_aabb);
	void _store_element(Element &p_element, Octant *p_octant);
	void _insert_element(Element &p_element, Octant *p_octant);
	void _remove_from_octants(const Element &p_element, const LocalVector<OctantOwner> &p_owners);
	void _remove_element(Element &p_element) {
		const LocalVector<OctantOwner> owners = std::move(p_element.octant_owners);
		_remove_from_octants(p_element, owners);
	}
	void _remove_empty_octants(Octant *p_octant);
	void _optimize();
	static void _free_subtree(Octant *p_octant);

	static bool _do_meet(const Element &p_a, const Element &p_b) {
		return (p_a.userdata != p_b.userdata || !p_a.userdata) && p_a.accepts(p_b.pairable_mask, p_b.pairable_type) &&
				BVHABB(p_a.aabb).meets(p_b.aabb);
	}
	static uint32_t _find_pair(const Element &p_element, const Element &p_other) {
		uint32_t i = 0;
		while (p_element.pair_list[i].other != &p_other) {
			++i;
		}
		return i;
	}
	void *_make_pair_data(const Element &p_a, const Element &p_b) const {
		return pair_callback ? pair_callback(pair_callback_userdata, p_a.id, p_a.userdata, p_a.subindex, p_b.id, p_b.userdata, p_b.subindex)
							 : nullptr;
	}
	void _unpair(Element &p_element, uint32_t p_index);
	void _element_check_pairs(Element &p_element);

	template <typename Volume, typename Visit>
	bool _cull_octant(const Octant *p_octant, const Volume &p_volume, const Visit &p_visit) const;

public:
	Octree() = default;
	Octree(const Octree &) = delete;
	Octree &operator=(const Octree &) = delete;
	~Octree() { _free_subtree(root); }

	// These two refuse a box that is too large, too far away or no box at all, with a report. `create` then returns 0.
	ElementID create(T *p_userdata, const AABB &p_aabb = AABB(), int p_subindex = 0, bool p_pairable = false, uint32_t p_pairable_type = 0,
			uint32_t p_pairable_mask = 1);
	void move(ElementID p_id, const AABB &p_aabb);
	void set_pairable(ElementID p_id, bool p_pairable, uint32_t p_pairable_type, uint32_t p_pairable_mask);
	void erase(ElementID p_id);
	// Calls back again for those that overlap the item for whom the pair callback gave null.
	void retry_pairs(ElementID p_id);

	T *get(ElementID p_id) const;
	int get_subindex(ElementID p_id) const;
	bool is_pairable(ElementID p_id) const;

	// Writes at most so many of the items whose type is in the mask, none twice, and returns how many. The subindices may be null, and
	// without USE_PAIRS the mask doesn't count.
	template <typename Volume>
	int cull(const Volume &p_volume, T **r_results, int p_max_results, int *r_subindices, uint32_t p_mask = 0xFFFFFFFF);

	// From 0, where every element lies as deep as its size allows, to 1, where octants are divided late.
	void set_balance(real_t p_balance) { octant_elements_limit = uint32_t(pow(CLAMP(p_balance, real_t(0), real_t(1)), 4) * 8096.0); }
	void set_pair_callback(PairCallback p_callback, void *p_userdata) {
		pair_callback = p_callback;
		pair_callback_userdata = p_userdata;
	}
	void set_unpair_callback(UnpairCallback p_callback, void *p_userdata) {
		unpair_callback = p_callback;
		unpair_callback_userdata = p_userdata;
	}
};

#define OCTREE_CHECK_AABB(m_fail_if, ...)                                                                                                  \
	m_fail_if(p_aabb.position.x > 1e15 || p_aabb.position.x < -1e15 __VA_OPT__(, ) __VA_ARGS__);                                           \
	m_fail_if(p_aabb.position.y > 1e15 || p_aabb.position.y < -1e15 __VA_OPT__(, ) __VA_ARGS__);                                           \
	m_fail_if(p_aabb.position.z > 1e15 || p_aabb.position.z < -1e15 __VA_OPT__(, ) __VA_ARGS__);                                           \
	m_fail_if(p_aabb.size.x > 1e15 || p_aabb.size.x < 0.0 __VA_OPT__(, ) __VA_ARGS__);                                                     \
	m_fail_if(p_aabb.size.y > 1e15 || p_aabb.size.y < 0.0 __VA_OPT__(, ) __VA_ARGS__);                                                     \
	m_fail_if(p_aabb.size.z > 1e15 || p_aabb.size.z < 0.0 __VA_OPT__(, ) __VA_ARGS__);                                                     \
	m_fail_if(Math::is_nan(p_aabb.size.x) __VA_OPT__(, ) __VA_ARGS__);                                                                     \
	m_fail_if(Math::is_nan(p_aabb.size.y) __VA_OPT__(, ) __VA_ARGS__);                                                                     \
	m_fail_if(Math::is_nan(p_aabb.size.z) __VA_OPT__(, ) __VA_ARGS__);                                                                     \
	m_fail_if(Math::is_nan(p_aabb.position.x + p_aabb.position.y + p_aabb.position.z) __VA_OPT__(, ) __VA_ARGS__)

template <typename T, bool USE_PAIRS>
typename Octree<T, USE_PAIRS>::ElementID Octree<T, USE_PAIRS>::create(
		T *p_userdata, const AABB &p_aabb, int p_subindex, bool p_pairable, uint32_t p_pairable_type, uint32_t p_pairable_mask) {
	OCTREE_CHECK_AABB(FAIL_IF_V, 0);
	const ElementID id = last_element_id++;
	Element &element = element_map[id];
	element.id = id;
	element.userdata = p_userdata;
	element.subindex = p_subindex;
	element.pairable = p_pairable;
	element.pairable_type = p_pairable_type;
	element.pairable_mask = p_pairable_mask;
	element.aabb = p_aabb;
	if (!p_aabb.has_no_surface()) {
		_ensure_valid_root(p_aabb);
		_insert_element(element, root);
		_element_check_pairs(element);
	}
	return id;
}

template <typename T, bool USE_PAIRS>
void Octree<T, USE_PAIRS>::move(ElementID p_id, const AABB &p_aabb) {
	OCTREE_CHECK_AABB(FAIL_IF);
	auto *E = element_map.find(p_id);
	FAIL_IF(!E);
	Element &element = E->value();
	const bool had_surface = !element.aabb.has_no_surface();
	const bool has_surface = !p_aabb.has_no_surface();
	// Octants that share an element may differ in size where they aren't filled evenly, and then leave gaps between them.
	const bool has_gaps = octant_elements_limit > 0 && element.octant_owners.size() > 1;
	element.aabb = p_aabb;
	if (had_surface && has_surface && !has_gaps && element.container_aabb.encloses(p_aabb)) {
		for (const OctantOwner &owner : element.octant_owners) {
			owner.octant->elements[element.pairable][owner.index].aabb = p_aabb;
		}
	} else {
		// The old octants go last, so that those still needed aren't made anew.
		const LocalVector<OctantOwner> old_owners = std::move(element.octant_owners);
		if (has_surface) {
			_ensure_valid_root(p_aabb);
			Octant *octant = had_surface ? old_owners[0].octant : root;
			while (octant->parent && !octant->aabb.encloses(p_aabb)) {
				octant = octant->parent;
			}
			_insert_element(element, octant);
		}
		_remove_from_octants(element, old_owners);
		_optimize();
	}
	_element_check_pairs(element);
}

#undef OCTREE_CHECK_AABB

template <typename T, bool USE_PAIRS>
void Octree<T, USE_PAIRS>::set_pairable(ElementID p_id, bool p_pairable, uint32_t p_pairable_type, uint32_t p_pairable_mask) {
	auto *E = element_map.find(p_id);
	FAIL_IF(!E);
	Element &element = E->value();
	element.pairable_type = p_pairable_type;
	element.pairable_mask = p_pairable_mask;
	if (element.pairable != p_pairable) {
		_remove_element(element);
		element.pairable = p_pairable;
		if (!element.aabb.has_no_surface()) {
			_ensure_valid_root(element.aabb);
			_insert_element(element, root);
		}
	}
	_element_check_pairs(element);
}

template <typename T, bool USE_PAIRS>
void Octree<T, USE_PAIRS>::erase(ElementID p_id) {
	auto *E = element_map.find(p_id);
	FAIL_IF(!E);
	Element &element = E->value();
	while (!element.pair_list.empty()) {
		_unpair(element, element.pair_list.size() - 1);
	}
	_remove_element(element);
	element_map.erase(E);
	_optimize();
}

template <typename T, bool USE_PAIRS>
void Octree<T, USE_PAIRS>::retry_pairs(ElementID p_id) {
	auto *E = element_map.find(p_id);
	FAIL_IF(!E);
	for (PairData &pair : E->value().pair_list) {
		if (!pair.ud && (pair.ud = _make_pair_data(E->value(), *pair.other))) {
			pair.other->pair_list[_find_pair(*pair.other, E->value())].ud = pair.ud;
		}
	}
}

template <typename T, bool USE_PAIRS>
T *Octree<T, USE_PAIRS>::get(ElementID p_id) const {
	const auto *E = element_map.find(p_id);
	FAIL_IF_V(!E, 0);
	return E->value().userdata;
}

template <typename T, bool USE_PAIRS>
int Octree<T, USE_PAIRS>::get_subindex(ElementID p_id) const {
	const auto *E = element_map.find(p_id);
	FAIL_IF_V(!E, -1);
	return E->value().subindex;
}

template <typename T, bool USE_PAIRS>
bool Octree<T, USE_PAIRS>::is_pairable(ElementID p_id) const {
	const auto *E = element_map.find(p_id);
	FAIL_IF_V(!E, false);
	return E->value().pairable;
}

// Doubles the root until it encloses the box, towards the side of the origin where it reaches less far.
template <typename T, bool USE_PAIRS>
void Octree<T, USE_PAIRS>::_ensure_valid_root(const AABB &p_aabb) {
	AABB base = root ? root->aabb : AABB(Vector3(), Vector3(1, 1, 1));
	while (!base.encloses(p_aabb)) {
		if (base.size.x > 1e15) {
			PRINT_ERROR("Octree upper size limit reached, does the AABB supplied contain NAN?");
			break;
		}
		const bool grows_down = ABS(base.position.x) < ABS(base.position.x + base.size.x);
		if (grows_down) {
			base.position -= base.size;
		}
		base.size *= 2;
		if (root) {
			Octant *grown = memnew(Octant);
			grown->aabb = base;
			grown->set_child(grows_down ? 7 : 0, root);
			root = grown;
		}
	}
	if (!root) {
		root = memnew(Octant);
		root->aabb = base;
	}
}

template <typename T, bool USE_PAIRS>
void Octree<T, USE_PAIRS>::_store_element(Element &p_element, Octant *p_octant) {
	LocalVector<Item> &items = p_octant->elements[p_element.pairable];
	if (p_element.octant_owners.empty()) {
		p_element.container_aabb = p_octant->aabb;
	} else {
		p_element.container_aabb.merge_with(p_octant->aabb);
	}
	items.push_back({ p_element.aabb, &p_element, p_element.octant_owners.size() });
	p_element.octant_owners.push_back({ p_octant, items.size() - 1 });
}

template <typename T, bool USE_PAIRS>
void Octree<T, USE_PAIRS>::_insert_element(Element &p_element, Octant *p_octant) {
	const real_t edge = p_octant->aabb.size.x;
	const real_t size = p_element.aabb.get_longest_axis_size() * real_t(1.01);
	// Very far out numbers are too coarse for smaller octants: all eight would be the same.
	const Vector3 corner = p_octant->aabb.position.abs();
	const bool is_too_far = edge < MAX(MAX(corner.x, corner.y), corner.z) * real_t(4e-6);
	// The root takes what the tree can't grow to.
	const bool sticks_out = !p_octant->parent && !p_octant->aabb.encloses(p_element.aabb);
	if (size > edge * real_t(0.25) || p_octant->elements[p_element.pairable].size() < octant_elements_limit || is_too_far || sticks_out) {
		_store_element(p_element, p_octant);
		return;
	}
	const uint32_t owner_count = p_element.octant_owners.size();
	for (int i = 0; i < 8; ++i) {
		const AABB child_aabb = p_octant->get_child_aabb(i);
		if (!BVHABB(child_aabb).meets(p_element.aabb)) {
			continue;
		}
		if (!p_octant->children[i]) {
			Octant *child = memnew(Octant);
			child->aabb = child_aabb;
			p_octant->set_child(i, child);
		}
		_insert_element(p_element, p_octant->children[i]);
	}
	// Rounding may leave a gap at the far side.
	if (p_element.octant_owners.size() == owner_count) {
		_store_element(p_element, p_octant);
	}
}

template <typename T, bool USE_PAIRS>
void Octree<T, USE_PAIRS>::_remove_from_octants(const Element &p_element, const LocalVector<OctantOwner> &p_owners) {
	for (const OctantOwner &owner : p_owners) {
		LocalVector<Item> &items = owner.octant->elements[p_element.pairable];
		items.remove_unordered(owner.index);
		if (owner.index < items.size()) {
			const Item &moved = items[owner.index];
			moved.element->octant_owners[moved.owner_index].index = owner.index;
		}
		_remove_empty_octants(owner.octant);
	}
}

template <typename T, bool USE_PAIRS>
void Octree<T, USE_PAIRS>::_remove_empty_octants(Octant *p_octant) {
	while (p_octant && p_octant->children_count == 0 && !p_octant->has_elements()) {
		Octant *parent = p_octant->parent;
		if (parent) {
			parent->children[p_octant->parent_index] = nullptr;
			--parent->children_count;
		} else {
			root = nullptr;
		}
		memdelete(p_octant);
		p_octant = parent;
	}
}

// Takes away roots that only hold one octant.
template <typename T, bool USE_PAIRS>
void Octree<T, USE_PAIRS>::_optimize() {
	while (root && root->children_count == 1 && !root->has_elements()) {
		Octant *child = *std::find_if(root->children, root->children + 8, [](const Octant *p_child) { return p_child; });
		child->parent = nullptr;
		child->parent_index = -1;
		memdelete(root);
		root = child;
	}
}

template <typename T, bool USE_PAIRS>
void Octree<T, USE_PAIRS>::_free_subtree(Octant *p_octant) {
	if (p_octant) {
		for (Octant *child : p_octant->children) {
			_free_subtree(child);
		}
		memdelete(p_octant);
	}
}

template <typename T, bool USE_PAIRS>
void Octree<T, USE_PAIRS>::_unpair(Element &p_element, uint32_t p_index) {
	const PairData pair = p_element.pair_list[p_index];
	p_element.pair_list.remove_unordered(p_index);
	pair.other->pair_list.remove_unordered(_find_pair(*pair.other, p_element));
	if (unpair_callback) {
		unpair_callback(unpair_callback_userdata, p_element.id, p_element.userdata, p_element.subindex, pair.other->id,
				pair.other->userdata, pair.other->subindex, pair.ud);
	}
}

template <typename T, bool USE_PAIRS>
void Octree<T, USE_PAIRS>::_element_check_pairs(Element &p_element) {
	if constexpr (USE_PAIRS) {
		// The search leaves out what it seems to have found.
		p_element.last_pass = ++pass;
		for (uint32_t i = 0; i < p_element.pair_list.size();) {
			Element &other = *p_element.pair_list[i].other;
			if (!p_element.octant_owners.empty() && _do_meet(p_element, other)) {
				other.last_pass = pass;
				++i;
			} else {
				_unpair(p_element, i);
			}
		}
		if (p_element.octant_owners.empty()) {
			return;
		}
		_cull_octant(root, BVHABB(p_element.aabb), [&](Element &p_other) {
			if (_do_meet(p_element, p_other)) {
				void *data = _make_pair_data(p_element, p_other);
				p_element.pair_list.push_back({ &p_other, data });
				p_other.pair_list.push_back({ &p_element, data });
			}
			return true;
		});
	}
}

// Ends with false when p_visit does.
template <typename T, bool USE_PAIRS>
template <typename Volume, typename Visit>
bool Octree<T, USE_PAIRS>::_cull_octant(const Octant *p_octant, const Volume &p_volume, const Visit &p_visit) const {
	for (const LocalVector<Item> &items : p_octant->elements) {
		for (const Item &item : items) {
			if (p_volume.meets(item.aabb) && item.element->last_pass != pass) {
				item.element->last_pass = pass;
				if (!p_visit(*item.element)) {
					return false;
				}
			}
		}
	}
	for (const Octant *child : p_octant->children) {
		if (child && p_volume.meets(child->aabb) && !_cull_octant(child, p_volume, p_visit)) {
			return false;
		}
	}
	return true;
}

template <typename T, bool USE_PAIRS>
template <typename Volume>
int Octree<T, USE_PAIRS>::cull(const Volume &p_volume, T **r_results, int p_max_results, int *r_subindices, uint32_t p_mask) {
	int count = 0;
	if (root && p_max_results > 0) {
		++pass;
		_cull_octant(root, p_volume, [&](const Element &p_element) {
			if (!USE_PAIRS || (p_element.pairable_type & p_mask)) {
				r_results[count] = p_element.userdata;
				if (r_subindices) {
					r_subindices[count] = p_element.subindex;
				}
				++count;
			}
			return count < p_max_results;
		});
	}
	return count;
}
