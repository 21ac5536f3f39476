// A shared map of `Variant`s that keeps the order in which keys came in. Copies of the handle see the same entries;
// `duplicate` makes a map of its own. References to values stay good while other entries come and go. Not safe for two
// threads at once.
#pragma once

#include "core/containers/list.h"
#include "core/variant/array.h"

class Dictionary {
	friend struct VariantOp;

	struct Body;
	// Never null.
	Body *_p;

public:
	Dictionary();
	Dictionary(const Dictionary &p_from);
	~Dictionary();
	Dictionary &operator=(const Dictionary &p_from);
	Dictionary &operator=(Dictionary &&p_from) noexcept {
		SWAP(_p, p_from._p);
		return *this;
	}

	// Inserts a nil value when the key is missing, also when only read through.
	Variant &operator[](const Variant &p_key);
	const Variant *getptr(const Variant &p_key) const;
	Variant *getptr(const Variant &p_key);
	Variant get(const Variant &p_key, const Variant &p_default) const;
	Variant get_valid(const Variant &p_key) const;
	bool has(const Variant &p_key) const;
	bool has_all(const Array &p_keys) const;
	bool erase(const Variant &p_key);
	int size() const;
	bool empty() const;
	void clear();

	void get_key_list(List<Variant> *p_keys) const;
	Array keys() const;
	Array values() const;
	Variant get_value_at_index(int p_index) const;
	// The key after `p_key`, the first one for null; null at the end.
	const Variant *next(const Variant *p_key = nullptr) const;

	// Walks the entries without look-ups or copies. Nothing may be erased on the way, so no script may run.
	//
	//	for (Dictionary::Entry entry; dictionary.next_entry(entry);) ... *entry.key ... *entry.value ...
	struct Entry {
		const Variant *key = nullptr;
		const Variant *value = nullptr;
		const void *element = nullptr;
	};
	bool next_entry(Entry &r_entry) const;

	Dictionary duplicate(bool p_deep = false) const;
	uint32_t hash() const;
	// Identity of the entries' storage, null while there are none.
	const void *id() const;
	// The same shared body.
	bool operator==(const Dictionary &p_dictionary) const { return _p == p_dictionary._p; }
};
