/*
 * Implements the shared handle: copies count references on one body, and the last to let go
 * deletes it. Look-ups that must not insert go through `getptr`; only `operator[]` adds entries.
 * `keys`, `values` and the two walks follow the same entry order. `duplicate` and `hash` descend
 * into contained values under a `ValueDepth`, so a dictionary that holds itself ends the walk.
 */
#include "core/variant/dictionary.h"

#include "core/variant/value_depth.h"
#include "core/variant/variant_internal.h"

Dictionary::Dictionary() : _p(memnew(Body)) {}

Dictionary::Dictionary(const Dictionary &p_from) : _p(p_from._p) { _p->refcount.ref(); }

Dictionary::~Dictionary() {
	if (_p->refcount.unref()) {
		// This may be the last holder of further dictionaries, level after level; what lies too
		// deep is queued instead of recursing.
		delete_nested(_p);
	}
}

Dictionary &Dictionary::operator=(const Dictionary &p_from) {
	// The copy counts the new body before the old one is given up, as `p_from` may lie inside the
	// old one.
	if (_p != p_from._p) {
		Dictionary copy(p_from);
		SWAP(_p, copy._p);
	}
	return *this;
}

Variant &Dictionary::operator[](const Variant &p_key) {
	if (_p->entries.empty()) {
		// Few dictionaries stay smaller, and growing costs more than the room.
		_p->entries.reserve(8);
	}
	return _p->entries[p_key];
}

const Variant *Dictionary::getptr(const Variant &p_key) const { return _p->entries.getptr(p_key); }

Variant *Dictionary::getptr(const Variant &p_key) { return _p->entries.getptr(p_key); }

Variant Dictionary::get(const Variant &p_key, const Variant &p_default) const {
	const Variant *value = getptr(p_key);
	return value ? *value : p_default;
}

Variant Dictionary::get_valid(const Variant &p_key) const { return get(p_key, Variant()); }

bool Dictionary::has(const Variant &p_key) const { return getptr(p_key) != nullptr; }

bool Dictionary::has_all(const Array &p_keys) const {
	for (const Variant &key : p_keys) {
		if (!has(key)) {
			return false;
		}
	}
	return true;
}

// Releasing a key or a value may run code that changes this very dictionary. So whatever leaves it is taken out first and
// released when the dictionary is whole again.

bool Dictionary::erase(const Variant &p_key) {
	auto *entry = _p->entries.find(p_key);
	if (!entry) {
		return false;
	}
	// The move leaves nil in the entry. Locals die in reverse order, so the value goes first, then
	// the key, both after the entry is gone.
	const Variant released_key = entry->key();
	const Variant released_value = std::move(entry->value());
	_p->entries.erase(entry);
	return true;
}

void Dictionary::clear() { const auto released = std::move(_p->entries); }

int Dictionary::size() const { return _p->entries.size(); }

bool Dictionary::empty() const { return _p->entries.empty(); }

void Dictionary::get_key_list(List<Variant> *p_keys) const { _p->entries.get_key_list(p_keys); }

Array Dictionary::keys() const {
	Array keys;
	keys.resize(size());
	int i = 0;
	for (const auto &entry : _p->entries) {
		keys[i++] = entry.key;
	}
	return keys;
}

Array Dictionary::values() const {
	Array values;
	values.resize(size());
	int i = 0;
	for (const auto &entry : _p->entries) {
		values[i++] = entry.value;
	}
	return values;
}

Variant Dictionary::get_value_at_index(int p_index) const {
	if (p_index < 0 || p_index >= size()) {
		return Variant();
	}
	return std::next(_p->entries.begin(), p_index)->value;
}

const Variant *Dictionary::next(const Variant *p_key) const {
	const auto *entry = _p->entries.front();
	if (p_key) {
		// A key that is not there gives null just like the end, so erasing the current key before
		// this call stops the walk.
		entry = _p->entries.find(*p_key);
		entry = entry ? entry->next() : nullptr;
	}
	return entry ? &entry->key() : nullptr;
}

bool Dictionary::next_entry(Entry &r_entry) const {
	using Element = decltype(_p->entries)::Element;
	const Element *element = r_entry.element ? static_cast<const Element *>(r_entry.element)->next() : _p->entries.front();
	if (!element) {
		return false;
	}
	r_entry = { &element->key(), &element->value(), element };
	return true;
}

Dictionary Dictionary::duplicate(bool p_deep) const {
	const ValueDepth depth;
	// What lies too deep stays shared.
	const bool is_deep = p_deep && !depth.is_exceeded();
	Dictionary copy;
	copy._p->entries.reserve(size());
	// Keys are shared either way. From {"a": [1]} a deep copy gets a list of its own, a shallow
	// one the same list.
	for (const auto &entry : _p->entries) {
		copy[entry.key] = is_deep ? entry.value.duplicate(true) : entry.value;
	}
	return copy;
}

uint32_t Dictionary::hash() const {
	uint32_t hash = hash_djb2_one_32(Variant::DICTIONARY);
	const ValueDepth depth;
	if (!depth.is_exceeded()) {
		// Entries are folded in order, so the same pairs inserted in another order generally hash
		// differently. Past the depth limit the contents are left out.
		for (const auto &entry : _p->entries) {
			hash = hash_djb2_one_32(entry.key.hash(), hash);
			hash = hash_djb2_one_32(entry.value.hash(), hash);
		}
	}
	return hash;
}

// The address of the first entry, so erasing that entry changes the identity.
const void *Dictionary::id() const { return _p->entries.front(); }
