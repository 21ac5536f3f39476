/*
 * Looks up translations in three packed arrays that must fit one another. A first hash of the
 * UTF-8 source picks a slot of `hash_table`, which holds an offset into `bucket_table`. The seed
 * stored there gives a second hash, and the entry with that key tells `_unpack` which bytes of
 * `strings` to decode. Only hashes are compared, not the source text. The arrays come and go as
 * properties through `_set` and `_get`.
 */
#include "core/translation/compressed_translation.h"

#include "core/object/class_db.h"
#include "libraries/misc/smaz/smaz.h"

uint32_t PHashTranslation::hash(uint32_t p_seed, const char *p_text) {
	constexpr uint32_t PRIME = 0x1000193;
	// Seed 0 stands for the prime itself. Any change to this function makes existing tables
	// unreadable.
	uint32_t value = p_seed ? p_seed : PRIME;
	for (; *p_text; ++p_text) {
		// Bytes count as signed, as they did when the tables were made.
		value = value * PRIME ^ uint32_t(int32_t(int8_t(*p_text)));
	}
	return value;
}

StringName PHashTranslation::get_message(const StringName &p_src_text) const {
	// The slot is found by a remainder, which needs a size above zero.
	if (hash_table.empty()) {
		return StringName();
	}
	const CharString source = String(p_src_text).utf8();
	const PoolIntArray::Read buckets = bucket_table.read();
	const int64_t bucket = hash_table.read()[hash(0, source.get_data()) % uint32_t(hash_table.size())];
	if (bucket < 0 || bucket + 2 > buckets.size()) {
		return StringName();
	}
	const uint32_t key = hash(buckets[bucket + 1], source.get_data());
	// A bucket is a count, a seed, and four numbers for each entry. The count is limited to the
	// entries that fit: with 20 numbers and a bucket at 6, (20 - 6 - 2) / 4 = 3.
	const int64_t count = MIN<int64_t>(buckets[bucket], (buckets.size() - bucket - 2) / 4);
	for (int64_t i = 0; i < count; ++i) {
		const int *fields = buckets.ptr() + bucket + 2 + i * 4;
		if (uint32_t(fields[0]) == key) {
			return _unpack({ key, fields[1], fields[2], fields[3] });
		}
	}
	return StringName();
}

String PHashTranslation::_unpack(const Entry &p_entry) const {
	const PoolByteArray::Read bytes = strings.read();
	// The sum is made in 64 bits so that it cannot overflow, and the size is limited before memory
	// is taken for it.
	if (p_entry.offset < 0 || p_entry.stored_size < 0 || int64_t(p_entry.offset) + p_entry.stored_size > bytes.size() || p_entry.size < 0 ||
			p_entry.size > int64_t(p_entry.stored_size) * SMAZ_MAX_EXPANSION) {
		return String();
	}
	const char *stored = reinterpret_cast<const char *>(bytes.ptr()) + p_entry.offset;
	// Equal sizes mean that the text was stored uncompressed.
	if (p_entry.stored_size == p_entry.size) {
		return String::utf8(stored, p_entry.size);
	}
	Vector<char> text;
	// The extra zero ends the text for `utf8`, which gets no length here.
	text.resize(p_entry.size + 1);
	text.fill(0);
	decompress_smaz(stored, p_entry.stored_size, text.ptrw(), p_entry.size);
	return String::utf8(text.ptr());
}

bool PHashTranslation::_set(const StringName &p_name, const Variant &p_value) {
	if (p_name == "hash_table") {
		hash_table = p_value;
	} else if (p_name == "bucket_table") {
		bucket_table = p_value;
	} else if (p_name == "strings") {
		strings = p_value;
	} else {
		// "load_from" is accepted but not kept, and any other name is refused.
		return p_name == "load_from";
	}
	return true;
}

bool PHashTranslation::_get(const StringName &p_name, Variant &r_value) const {
	if (p_name == "hash_table") {
		r_value = hash_table;
	} else if (p_name == "bucket_table") {
		r_value = bucket_table;
	} else if (p_name == "strings") {
		r_value = strings;
	} else {
		return false;
	}
	return true;
}

void PHashTranslation::_get_property_list(List<PropertyInfo> *p_list) const {
	p_list->push_back(PropertyInfo(Variant::POOL_INT_ARRAY, "hash_table"));
	p_list->push_back(PropertyInfo(Variant::POOL_INT_ARRAY, "bucket_table"));
	p_list->push_back(PropertyInfo(Variant::POOL_BYTE_ARRAY, "strings"));
	p_list->push_back(PropertyInfo(Variant::OBJECT, "load_from", PROPERTY_HINT_RESOURCE_TYPE, "Translation", PROPERTY_USAGE_EDITOR));
}

void PHashTranslation::_bind_methods() { ClassDB::bind_method({ "generate", "from" }, &PHashTranslation::generate); }
