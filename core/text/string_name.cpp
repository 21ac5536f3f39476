/*
 * Interns names: equal texts share one counted entry, found through a hash table with chained
 * entries. Constructors look a text up and add it if it is new; the last holder has its entry
 * unlinked and deleted by `_free_entry`. `setup` has to come before the first name is made.
 * `cleanup` empties the table but leaves entries to those who still hold them.
 */
#include "core/text/string_name.h"

#include "core/base/mutex.h"
#include "core/text/print_string.h"

// Guards the chains of the table: its heads, and the links of every entry.
static constinit BinaryMutex table_lock;

StringName::Entry *StringName::_table[TABLE_SIZE];
bool StringName::configured = false;

void StringName::setup() {
	FAIL_IF(configured);
	configured = true;
}

// Of static names whose entries were made from other text; under the table's lock.
static Vector<const char *> static_texts;

void StringName::cleanup() {
	Vector<String> orphans;
	{
		MutexLock lock(table_lock);
		configured = false;
		for (Entry *&head : _table) {
			// Whoever still holds these entries frees them.
			while (Entry *entry = head) {
				head = entry->next;
				// Tells `_free_entry` that the links no longer count.
				entry->in_table = false;
				entry->prev = entry->next = nullptr;
				// Variables of functions hold theirs until the program ends.
				if (!entry->static_text) {
					orphans.push_back(entry->text);
				}
			}
		}
	}
	// A static name may share an entry first made from other text, which has no `static_text` and
	// so was taken for an orphan.
	for (const char *text : static_texts) {
		orphans.erase(text);
	}
	// Printed without the table's lock, as handlers run here and may take it by making or dropping
	// names.
	for (const String &text : orphans) {
		print_verbose("Orphan StringName: " + text);
	}
	if (!orphans.empty()) {
		print_verbose("StringName: " + itos(orphans.size()) + " unclaimed string names at exit.");
	}
}

// The caller holds the table's lock. Comparing hashes first spares most comparisons of text.
template <typename Equals>
StringName::Entry *StringName::_find(uint32_t p_hash, Equals p_equals) {
	Entry *entry = _table[p_hash & TABLE_MASK];
	while (entry && (entry->hash != p_hash || !p_equals(*entry))) {
		entry = entry->next;
	}
	return entry;
}

// Searching and taking the reference happen under one lock, so an entry can't be deleted in
// between, and two threads can't both add the same text.
template <typename Equals, typename Fill>
StringName::Entry *StringName::_intern(uint32_t p_hash, Equals p_equals, Fill p_fill) {
	MutexLock lock(table_lock);
	Entry *found = _find(p_hash, p_equals);
	// Without a holder left, it is about to be unlinked by the thread that waits for this lock.
	if (found && found->refcount.ref()) {
		return found;
	}

	Entry *entry = memnew(Entry);
	entry->refcount.init();
	entry->hash = p_hash;
	p_fill(*entry);
	Entry *&head = _table[p_hash & TABLE_MASK];
	// Put in front of the chain, so later searches meet it before a dying entry with the same
	// text.
	entry->next = head;
	if (head) {
		head->prev = entry;
	}
	head = entry;
	return entry;
}

// Called when no holder is left. The entry may be deleted outside the lock, since by then no
// search can reach it.
void StringName::_free_entry(Entry *p_entry) {
	{
		MutexLock lock(table_lock);
		if (p_entry->in_table) {
			(p_entry->prev ? p_entry->prev->next : _table[p_entry->hash & TABLE_MASK]) = p_entry->next;
			if (p_entry->next) {
				p_entry->next->prev = p_entry->prev;
			}
		}
	}
	memdelete(p_entry);
}

StringName::StringName(const char *p_name) {
	FAIL_IF(!configured);
	if (p_name && *p_name) {
		data = _intern(
				String::hash(p_name), [p_name](const Entry &p_entry) { return p_entry == p_name; },
				[p_name](Entry &r_entry) { r_entry.text = p_name; });
	}
}

StringName::StringName(const String &p_name) {
	FAIL_IF(!configured);
	if (!p_name.empty()) {
		data = _intern(
				p_name.hash(), [&p_name](const Entry &p_entry) { return p_entry == p_name; },
				[&p_name](Entry &r_entry) { r_entry.text = p_name; });
	}
}

// Keeps the pointer instead of a copy, so the text has to outlive the entry.
StringName::StringName(const StaticCString &p_static) {
	FAIL_IF(!configured);
	FAIL_IF(!p_static.ptr || !p_static.ptr[0]);
	const char *name = p_static.ptr;
	data = _intern(
			String::hash(name), [name](const Entry &p_entry) { return p_entry == name; },
			[name](Entry &r_entry) { r_entry.static_text = name; });
	if (!data->static_text) {
		MutexLock lock(table_lock);
		static_texts.push_back(name);
	}
}

// Adds nothing to the table: an unknown text, or one whose last holder is just leaving, gives the
// empty name.
StringName StringName::search(const String &p_name) {
	FAIL_IF_V(!configured, StringName());
	StringName name;
	if (!p_name.empty()) {
		const uint32_t hash = p_name.hash();
		MutexLock lock(table_lock);
		Entry *found = _find(hash, [&p_name](const Entry &p_entry) { return p_entry == p_name; });
		name.data = found && found->refcount.ref() ? found : nullptr;
	}
	return name;
}

bool StringName::operator==(const String &p_name) const { return data ? *data == p_name : p_name.empty(); }

bool StringName::operator==(const char *p_name) const { return data ? *data == p_name : !*p_name; }

// Orders by text, with the empty name before all others. "ab" comes before "abc", because its
// closing zero is less than "c"; for equal texts both reach zero and neither is less. Static text
// is read in place, with its bytes taken as unsigned.
bool StringName::AlphCompare::operator()(const StringName &p_a, const StringName &p_b) const {
	const auto unit_at = [](const Entry *p_entry, int p_index) {
		return p_entry->static_text ? CharType(uint8_t(p_entry->static_text[p_index])) : p_entry->text.c_str()[p_index];
	};
	if (!p_a.data || !p_b.data) {
		return p_b.data && !p_a.data;
	}
	for (int i = 0;; ++i) {
		const CharType a = unit_at(p_a.data, i), b = unit_at(p_b.data, i);
		if (a != b || a == 0) {
			return a < b;
		}
	}
}
