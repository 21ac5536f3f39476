// The constraints that hold one body or area, in one block of memory, which is always sorted from the oldest on (an invariant that results
// depend on): the step walks them for every awake body.
//
// `Constraint` is `CreationOrdered`.
#pragma once

#include "core/containers/local_vector.h"
#include "servers/physics_common/creation_order.h"

template <typename Constraint>
class ConstraintMap {
public:
	struct Entry {
		Constraint *constraint;
		// The object's place among the constraint's bodies.
		int index;
	};

private:
	LocalVector<Entry> entries;

	uint32_t _lower_bound(const Constraint *p_constraint) const {
		return uint32_t(std::lower_bound(entries.begin(), entries.end(), p_constraint, [](const Entry &p_entry, const Constraint *p_c) {
			return CreationOrder()(p_entry.constraint, p_c);
		}) - entries.begin());
	}

public:
	uint32_t size() const { return entries.size(); }
	bool empty() const { return entries.empty(); }
	const Entry *begin() const { return entries.begin(); }
	const Entry *end() const { return entries.end(); }
	const Entry &operator[](uint32_t p_index) const { return entries[p_index]; }

	const Entry *find(const Constraint *p_constraint) const {
		const uint32_t pos = _lower_bound(p_constraint);
		return pos < size() && entries[pos].constraint == p_constraint ? &entries[pos] : nullptr;
	}
	bool has(const Constraint *p_constraint) const { return find(p_constraint) != nullptr; }
	void insert(Constraint *p_constraint, int p_index) {
		// Nearly always it was made just now.
		if (empty() || CreationOrder()(end()[-1].constraint, p_constraint)) {
			entries.push_back({ p_constraint, p_index });
			return;
		}
		const uint32_t pos = _lower_bound(p_constraint);
		if (pos < size() && entries[pos].constraint == p_constraint) {
			entries[pos].index = p_index;
		} else {
			entries.insert(pos, { p_constraint, p_index });
		}
	}
	void erase(const Constraint *p_constraint) {
		if (const Entry *entry = find(p_constraint)) {
			entries.remove(uint32_t(entry - begin()));
		}
	}
	void clear() { entries.clear(); }
};
