// Remembers which member of a class or its ancestors a name stands for, so that calls and property accesses by name take no lock
// and walk no ancestors.
//
// Any thread may look up and add. An entry can change its member, but goes only with `clear`, which must run alone. The names must
// live until then: they are compared by identity.
#pragma once

#include "core/text/string_name.h"

template <typename T>
class ClassMemberCache {
	struct Entry {
		const void *class_name;
		const void *name;
		std::atomic<T *> member;
		Entry *next;
	};

	static constexpr uint32_t BUCKET_COUNT = 1 << 12;

	std::atomic<Entry *> buckets[BUCKET_COUNT] = {};

	std::atomic<Entry *> &_bucket(const StringName &p_class, const StringName &p_name) {
		const uint64_t key =
				reinterpret_cast<uintptr_t>(p_class.data_unique_pointer()) * 31 + reinterpret_cast<uintptr_t>(p_name.data_unique_pointer());
		return buckets[(key * 0x9E3779B97F4A7C15u) >> 52];
	}

	static Entry *_find(Entry *p_first, const StringName &p_class, const StringName &p_name) {
		Entry *entry = p_first;
		while (entry && !(entry->name == p_name.data_unique_pointer() && entry->class_name == p_class.data_unique_pointer())) {
			entry = entry->next;
		}
		return entry;
	}

public:
	// Null when the pair is not known here.
	T *find(const StringName &p_class, const StringName &p_name) {
		const Entry *entry = _find(_bucket(p_class, p_name).load(std::memory_order_acquire), p_class, p_name);
		return entry ? entry->member.load(std::memory_order_acquire) : nullptr;
	}

	void add(const StringName &p_class, const StringName &p_name, T *p_member) {
		std::atomic<Entry *> &bucket = _bucket(p_class, p_name);
		// Two threads may add the same pair; the second entry is never reached.
		Entry *entry = memnew(Entry);
		entry->class_name = p_class.data_unique_pointer();
		entry->name = p_name.data_unique_pointer();
		entry->member = p_member;
		entry->next = bucket.load();
		while (!bucket.compare_exchange_weak(entry->next, entry, std::memory_order_release, std::memory_order_relaxed)) {
		}
	}

	// When a class gets a member that hides one of an ancestor's.
	void replace(const StringName &p_class, const StringName &p_name, T *p_member) {
		for (Entry *entry = _bucket(p_class, p_name).load(std::memory_order_acquire); entry; entry = entry->next) {
			entry = _find(entry, p_class, p_name);
			if (!entry) {
				return;
			}
			entry->member.store(p_member, std::memory_order_release);
		}
	}

	void clear() {
		for (std::atomic<Entry *> &bucket : buckets) {
			Entry *entry = bucket.exchange(nullptr);
			while (entry) {
				memdelete(std::exchange(entry, entry->next));
			}
		}
	}
};
