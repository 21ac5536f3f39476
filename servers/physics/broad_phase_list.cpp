#include "servers/physics/broad_phase_list.h"

static bool do_boxes_touch(const AABB &p_a, const AABB &p_b) {
	const Vector3 a_end = p_a.get_end();
	const Vector3 b_end = p_b.get_end();
	return p_a.position.x <= b_end.x && p_a.position.y <= b_end.y && p_a.position.z <= b_end.z && p_b.position.x <= a_end.x &&
			p_b.position.y <= a_end.y && p_b.position.z <= a_end.z;
}

BroadPhaseSW *BroadPhaseList::_create() { return memnew(BroadPhaseList); }

void *BroadPhaseList::_forget_pair(ID p_id, ID p_other) {
	LocalVector<Pair> &pairs = _get(p_id).pairs;
	for (uint32_t i = 0; i < pairs.size(); i++) {
		if (pairs[i].other == p_other) {
			void *data = pairs[i].data;
			pairs.remove(i);
			return data;
		}
	}
	return nullptr;
}

void BroadPhaseList::_update_pair(ID p_a, ID p_b) {
	Entry &a = _get(p_a);
	Entry &b = _get(p_b);
	const bool may_pair = a.object && b.object && a.object != b.object && !(a.is_static && b.is_static);
	const bool is_pair = may_pair && do_boxes_touch(a.aabb, b.aabb);
	bool was_pair = false;
	for (const Pair &pair : a.pairs) {
		was_pair |= pair.other == p_b;
	}
	if (is_pair && !was_pair) {
		void *data = _pair_callback ? _pair_callback(a.object, a.subindex, b.object, b.subindex, _pair_userdata) : nullptr;
		a.pairs.push_back({ p_b, data });
		b.pairs.push_back({ p_a, data });
	} else if (was_pair && !is_pair) {
		_forget_pair(p_b, p_a);
		void *data = _forget_pair(p_a, p_b);
		if (_unpair_callback) {
			_unpair_callback(a.object, a.subindex, b.object, b.subindex, data, _unpair_userdata);
		}
	}
}

void BroadPhaseList::_update_pairs(ID p_id) {
	for (ID other = 1; other <= _entries.size(); other++) {
		_update_pair(p_id, other);
	}
}

BroadPhaseSW::ID BroadPhaseList::create(CollisionObjectSW *p_object, int p_subindex, const AABB &p_aabb) {
	ID id = _entries.size() + 1;
	if (_free_ids.empty()) {
		_entries.push_back(Entry());
	} else {
		id = _free_ids[_free_ids.size() - 1];
		_free_ids.resize(_free_ids.size() - 1);
	}
	Entry &entry = _get(id);
	entry.object = p_object;
	entry.subindex = p_subindex;
	entry.is_static = true;
	entry.aabb = p_aabb;
	_update_pairs(id);
	return id;
}

void BroadPhaseList::move(ID p_id, const AABB &p_aabb) {
	_get(p_id).aabb = p_aabb;
	_update_pairs(p_id);
}

void BroadPhaseList::set_static(ID p_id, bool p_static) {
	_get(p_id).is_static = p_static;
	_update_pairs(p_id);
}

void BroadPhaseList::remove(ID p_id) {
	Entry &entry = _get(p_id);
	while (!entry.pairs.empty()) {
		const Pair pair = entry.pairs[entry.pairs.size() - 1];
		const Entry &other = _get(pair.other);
		_forget_pair(p_id, pair.other);
		_forget_pair(pair.other, p_id);
		if (_unpair_callback) {
			_unpair_callback(entry.object, entry.subindex, other.object, other.subindex, pair.data, _unpair_userdata);
		}
	}
	entry.object = nullptr;
	_free_ids.push_back(p_id);
}

template <typename Test>
int BroadPhaseList::_cull(Test p_test, CollisionObjectSW **r_results, int p_max_results, int *r_subindices) const {
	int count = 0;
	for (uint32_t i = 0; i < _entries.size() && count < p_max_results; i++) {
		if (_entries[i].object && p_test(_entries[i].aabb)) {
			r_results[count] = _entries[i].object;
			if (r_subindices) {
				r_subindices[count] = _entries[i].subindex;
			}
			++count;
		}
	}
	return count;
}

int BroadPhaseList::cull_point(const Vector3 &p_point, CollisionObjectSW **r_results, int p_max_results, int *r_subindices) {
	return _cull([&](const AABB &p_box) { return p_box.has_point(p_point); }, r_results, p_max_results, r_subindices);
}

int BroadPhaseList::cull_segment(
		const Vector3 &p_from, const Vector3 &p_to, CollisionObjectSW **r_results, int p_max_results, int *r_subindices) {
	return _cull([&](const AABB &p_box) { return p_box.intersects_segment(p_from, p_to); }, r_results, p_max_results, r_subindices);
}

int BroadPhaseList::cull_aabb(const AABB &p_aabb, CollisionObjectSW **r_results, int p_max_results, int *r_subindices) {
	return _cull([&](const AABB &p_box) { return do_boxes_touch(p_box, p_aabb); }, r_results, p_max_results, r_subindices);
}

void BroadPhaseList::set_pair_callback(PairCallback p_callback, void *p_userdata) {
	_pair_callback = p_callback;
	_pair_userdata = p_userdata;
}

void BroadPhaseList::set_unpair_callback(UnpairCallback p_callback, void *p_userdata) {
	_unpair_callback = p_callback;
	_unpair_userdata = p_userdata;
}
