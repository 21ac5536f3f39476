// A tree of arrays and dictionaries in one flat buffer that is read in place: nothing is unpacked but the value asked for.
//
// `pack` fills it; the buffer is all that is saved. Nested containers come back as `PackedDataContainerRef`, small handles into
// the same buffer that keep it alive. Both are indexed and walked like the containers they stand for. Objects are packed as nil.
//
// The buffer holds records, each at a multiple of 4 bytes and each beginning with a 32-bit word:
//
//	ARRAY_MARK, count, then the offset of each element's record
//	DICTIONARY_MARK, count, then for each entry the key's hash and the offsets of key and value, in the order of the hashes
//	anything else: a value as `encode_variant` writes it
//
// The root's record is the first. Equal strings share one.
#pragma once

#include "core/object/resource.h"

class PackedDataContainer : public Resource {
	OBJECT_CLASS(PackedDataContainer, Resource);

	friend class PackedDataContainerRef;

	static constexpr uint32_t ARRAY_MARK = 0xFFFFFFFE;
	static constexpr uint32_t DICTIONARY_MARK = 0xFFFFFFFF;

	// A container's record, all of which lies inside the buffer.
	struct Record {
		uint32_t mark = 0;
		// -1 for a plain value.
		int count = -1;
		const uint8_t *entries = nullptr;

		uint32_t get_word(int p_entry, int p_word) const;
	};

	PoolByteArray data;

	struct Packer;

	Record _get_record(const PoolByteArray::Read &p_read, uint32_t p_ofs) const;
	Variant _get_at_ofs(uint32_t p_ofs, const PoolByteArray::Read &p_read, bool &r_err) const;
	int _size(uint32_t p_ofs) const;
	Variant _lookup_at_ofs(uint32_t p_ofs, const Variant &p_key, bool &r_err) const;
	Variant _iter_init_ofs(const Array &p_iter, uint32_t p_offset);
	Variant _iter_next_ofs(const Array &p_iter, uint32_t p_offset);
	Variant _iter_get_ofs(const Variant &p_iter, uint32_t p_offset);

	Variant _iter_init(const Array &p_iter) { return _iter_init_ofs(p_iter, 0); }
	Variant _iter_next(const Array &p_iter) { return _iter_next_ofs(p_iter, 0); }
	Variant _iter_get(const Variant &p_iter) { return _iter_get_ofs(p_iter, 0); }

protected:
	static void _bind_methods();

	void _set_data(const PoolByteArray &p_data) { data = p_data; }
	PoolByteArray _get_data() const { return data; }

public:
	Variant get_keyed(const Variant &p_key, bool *r_valid = nullptr) const override;

	Error pack(const Variant &p_data);
	int size() const { return _size(0); }
};

class PackedDataContainerRef : public Reference {
	OBJECT_CLASS(PackedDataContainerRef, Reference);

	friend class PackedDataContainer;

	Ref<PackedDataContainer> from;
	uint32_t offset = 0;

	Variant _iter_init(const Array &p_iter);
	Variant _iter_next(const Array &p_iter);
	Variant _iter_get(const Variant &p_iter);

protected:
	static void _bind_methods();

public:
	Variant get_keyed(const Variant &p_key, bool *r_valid = nullptr) const override;

	bool _is_dictionary() const;
	int size() const;
};
