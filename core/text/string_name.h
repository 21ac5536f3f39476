// Interned names. Equal names share one entry of a process-wide table, so copying, comparing and hashing a name touches no
// text. The empty name has no entry.
//
// `setup` runs before the first name is made; `cleanup` takes the table down and reports the names that are still held. Those
// stay valid: static containers may release them after it. Names may be made, copied and released on any thread; only making
// one and releasing its last holder take a lock.
#pragma once

#include "core/base/safe_refcount.h"
#include "core/text/ustring.h"

// Wraps text that lives as long as the program, so that a new name can point at it instead of copying it.
struct StaticCString {
	const char *ptr;
	static StaticCString create(const char *p_ptr) { return StaticCString{ p_ptr }; }
};

class StringName {
	static constexpr uint32_t TABLE_BITS = 16;
	static constexpr uint32_t TABLE_SIZE = 1 << TABLE_BITS;
	static constexpr uint32_t TABLE_MASK = TABLE_SIZE - 1;

	struct Entry {
		SafeRefCount refcount;
		// Set instead of `text` for names made from static text.
		const char *static_text = nullptr;
		String text;
		uint32_t hash = 0;
		// Cleared when the table is taken down under a name that is still held.
		bool in_table = true;
		Entry *prev = nullptr;
		Entry *next = nullptr;

		String get_text() const { return static_text ? String(static_text) : text; }
		bool operator==(const String &p_text) const { return static_text ? p_text == static_text : text == p_text; }
		bool operator==(const char *p_text) const { return static_text ? strcmp(static_text, p_text) == 0 : text == p_text; }
	};

	static Entry *_table[TABLE_SIZE];
	static bool configured;

	Entry *data = nullptr;

	// Expects the table's lock. The entry may be losing its last holder.
	template <typename Equals>
	static Entry *_find(uint32_t p_hash, Equals p_equals);
	// Finds the entry whose text `p_equals` recognises, or makes one with the text that `p_fill` gives it. The caller gets one
	// reference.
	template <typename Equals, typename Fill>
	static Entry *_intern(uint32_t p_hash, Equals p_equals, Fill p_fill);
	// The last holder's part of `unref`.
	NEVER_INLINE static void _free_entry(Entry *p_entry);

public:
	static void setup();
	static void cleanup();

	constexpr StringName() = default;
	StringName(const char *p_name);
	StringName(const String &p_name);
	StringName(const StaticCString &p_static);
	StringName(const StringName &p_name) : data(p_name.data && p_name.data->refcount.ref() ? p_name.data : nullptr) {}
	StringName(StringName &&p_name) noexcept : data(std::exchange(p_name.data, nullptr)) {}
	~StringName() { unref(); }
	// The name of the text if there is one already, else the empty name. For look-ups that mostly miss: makes nothing.
	static StringName search(const String &p_name);
	static StringName create_static(const char *p_name) { return *p_name ? StringName(StaticCString::create(p_name)) : StringName(); }

	StringName &operator=(const StringName &p_name) {
		if (data != p_name.data) {
			StringName copy(p_name);
			SWAP(data, copy.data);
		}
		return *this;
	}
	StringName &operator=(StringName &&p_name) noexcept {
		SWAP(data, p_name.data);
		return *this;
	}

	void unref() {
		Entry *entry = std::exchange(data, nullptr);
		if (entry && entry->refcount.unref()) {
			_free_entry(entry);
		}
	}

	bool operator==(const StringName &p_name) const { return data == p_name.data; }
	bool operator==(const String &p_name) const;
	bool operator==(const char *p_name) const;
	// By address: stable within one run, unrelated to the text. Sort with `AlphCompare` what people or files see.
	bool operator<(const StringName &p_name) const { return data < p_name.data; }

	explicit operator bool() const { return data != nullptr; }
	bool empty() const { return data == nullptr; }
	operator String() const { return data ? data->get_text() : String(); }
	uint32_t hash() const { return data ? data->hash : 0; }
	const void *data_unique_pointer() const { return data; }

	struct AlphCompare {
		bool operator()(const StringName &p_a, const StringName &p_b) const;
	};

	// Inside the class, so that they are only looked at when one side is a name.
	friend String operator+(const String &p_text, const StringName &p_name) { return p_text + String(p_name); }
	friend String operator+(const char *p_text, const StringName &p_name) { return p_text + String(p_name); }
	friend String operator+(const StringName &p_name, const String &p_text) { return String(p_name) + p_text; }
	friend String operator+(const StringName &p_name, const char *p_text) { return String(p_name) + String(p_text); }
	friend String operator+(const StringName &p_a, const StringName &p_b) { return String(p_a) + String(p_b); }
};
