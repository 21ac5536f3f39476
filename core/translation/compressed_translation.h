// A `Translation` that answers from packed tables, which tools write into resource files: two hashes lead to a message, and its
// text is unpacked when it is asked for.
//
// `hash_table` holds, for the first hash modulo its size, where the message's bucket starts in `bucket_table`, or -1. A bucket is
// a count and a seed for the second hash, then for each message the second hash and where its text lies in `strings`: offset,
// stored size, unpacked size. Source texts are not kept. Nothing in the tables is trusted: what leads outside them is "not found".
#pragma once

#include "core/translation/translation.h"

class PHashTranslation : public Translation {
	OBJECT_CLASS(PHashTranslation, Translation);

	struct Entry {
		uint32_t key;
		int32_t offset;
		int32_t stored_size;
		int32_t size;
	};

	PoolIntArray hash_table;
	PoolIntArray bucket_table;
	PoolByteArray strings;

	String _unpack(const Entry &p_entry) const;

protected:
	static void _bind_methods();
	bool _set(const StringName &p_name, const Variant &p_value);
	bool _get(const StringName &p_name, Variant &r_value) const;
	void _get_property_list(List<PropertyInfo> *p_list) const;

public:
	// Seed 0 is the first hash.
	static uint32_t hash(uint32_t p_seed, const char *p_text);

	StringName get_message(const StringName &p_src_text) const override;
	// The tables are made by tools.
	void generate(const Ref<Translation> &p_from) {}
};
