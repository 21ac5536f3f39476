/*
 * Flattens a tree of values into one byte buffer and then answers lookups, sizes and iteration
 * straight from those bytes. Packing appends records depth first with a `Packer`, whose result
 * replaces the container's data only when it is complete. Reading starts from an offset:
 * `_get_record` decides whether a container or a plain value lies there, and `_get_at_ofs` turns
 * the offset into a handle or a decoded value. The container itself reads at offset 0, while a
 * handle passes its own offset to the same methods.
 */
#include "core/formats/packed_data_container.h"

#include "core/formats/marshalls.h"
#include "core/object/class_db.h"
#include "core/variant/value_depth.h"

// Writes records, those of a container's elements behind its own.
struct PackedDataContainer::Packer {
	Vector<uint8_t> bytes;
	// Offset of the record for each text written so far. A string met again, as key or value,
	// costs just another offset.
	HashMap<String, uint32_t> strings;
	// The first failure stays. Later steps then write nothing and the offsets they return mean
	// nothing, so it has to be checked before the bytes are used.
	Error error = OK;

	// Ordered by hash alone, which is what the lookup bisects on. Keys with equal hashes may stand
	// in any order, as the lookup compares each of them.
	struct DictKey {
		uint32_t hash;
		Variant key;
		bool operator<(const DictKey &p_other) const { return hash < p_other.hash; }
	};

	// The place of that many new bytes; they start as zeros.
	uint32_t _reserve(int64_t p_count) {
		const uint32_t pos = bytes.size();
		if (error == OK) {
			// The sum is made in 64 bits, so it can't wrap before it is compared with the limit.
			error = pos + p_count > INT32_MAX ? ERR_OUT_OF_MEMORY : bytes.resize(int(pos + p_count));
		}
		if (error == OK) {
			memset(bytes.ptrw() + pos, 0, p_count);
		}
		return pos;
	}
	void _put(uint32_t p_pos, uint32_t p_value) {
		if (error == OK) {
			// The pointer is fetched anew for each write, because records packed in between make
			// the buffer grow and may move it.
			encode_uint32(p_value, bytes.ptrw() + p_pos);
		}
	}

	uint32_t _pack_plain(const Variant &p_value) {
		const uint32_t pos = bytes.size();
		if (error == OK) {
			error = encode_variant(p_value, bytes);
		}
		return pos;
	}

	// The table of offsets is reserved first and the elements' records follow it. For two elements
	// at position 0 it takes 8 + 2 * 4 = 16 bytes, so the first new record stands at 16 and the
	// word at 8 receives 16.
	uint32_t _pack_array(const Array &p_array) {
		const int count = p_array.size();
		const uint32_t pos = _reserve(8 + int64_t(count) * 4);
		_put(pos, ARRAY_MARK);
		_put(pos + 4, count);
		for (int i = 0; i < count; ++i) {
			_put(pos + 8 + i * 4, _pack_value(p_array.get(i)));
		}
		return pos;
	}

	// Works like `_pack_array`, with three words for each entry: two entries at position 0 take 8
	// + 2 * 12 = 32 bytes, with the entries at 8 and 20.
	uint32_t _pack_dictionary(const Dictionary &p_dictionary) {
		const int count = p_dictionary.size();
		const uint32_t pos = _reserve(8 + int64_t(count) * 12);
		_put(pos, DICTIONARY_MARK);
		_put(pos + 4, count);
		Vector<DictKey> keys;
		for (const Variant &key : p_dictionary.keys()) {
			keys.push_back({ key.hash(), key });
		}
		keys.sort();
		uint32_t entry = pos + 8;
		for (const DictKey &key : keys) {
			_put(entry, key.hash);
			_put(entry + 4, _pack_value(key.key));
			_put(entry + 8, _pack_value(p_dictionary.get_valid(key.key)));
			entry += 12;
		}
		return pos;
	}

	// Returns where the record stands.
	uint32_t _pack_value(const Variant &p_value) {
		// Past the depth limit nil is written in place of the value, which ends the recursion.
		const ValueDepth depth;
		if (depth.is_exceeded()) {
			return _pack_plain(Variant());
		}
		switch (p_value.get_type()) {
			case Variant::STRING: {
				const String text = p_value;
				if (const uint32_t *known = strings.getptr(text)) {
					return *known;
				}
				return strings[text] = _pack_plain(text);
			}
			case Variant::OBJECT:
			case Variant::_RID: return _pack_plain(Variant());
			case Variant::ARRAY: return _pack_array(p_value);
			case Variant::DICTIONARY: return _pack_dictionary(p_value);
			default: return _pack_plain(p_value);
		}
	}
};

// The root is packed first and so lies at offset 0, where `size` and `get_keyed` look for it.
// After a failure the container still holds its former data.
Error PackedDataContainer::pack(const Variant &p_data) {
	Packer packer;
	packer._pack_value(p_data);
	FAIL_IF_V(packer.error != OK, packer.error, "The value is too large to be packed.");
	PoolByteArray packed;
	FAIL_IF_V(packed.resize(packer.bytes.size()) != OK, ERR_OUT_OF_MEMORY);
	memcpy(packed.write().ptr(), packer.bytes.ptr(), packer.bytes.size());
	data = packed;
	return OK;
}

// Word 1 of entry 2 in a dictionary lies (2 * 3 + 1) * 4 = 28 bytes behind `entries`. Nothing is
// checked here: callers keep the entry below `count`.
uint32_t PackedDataContainer::Record::get_word(int p_entry, int p_word) const {
	const int words = mark == DICTIONARY_MARK ? 3 : 1;
	return decode_uint32(entries + (int64_t(p_entry) * words + p_word) * 4);
}

// The buffer may come from a file: a container that does not fit into it is taken for a plain value, which then fails to decode.
PackedDataContainer::Record PackedDataContainer::_get_record(const PoolByteArray::Read &p_read, uint32_t p_ofs) const {
	Record record;
	// Negative when the offset points behind the buffer, which the next check catches as well.
	const int64_t left = p_read.size() - int64_t(p_ofs);
	if (left < 8) {
		return record;
	}
	const uint8_t *start = p_read.ptr() + p_ofs;
	const uint32_t mark = decode_uint32(start);
	const uint32_t count = decode_uint32(start + 4);
	const int64_t entry_size = mark == DICTIONARY_MARK ? 12 : 4;
	// Both marks are the highest 32-bit values, so one comparison finds either. The product is
	// made in 64 bits, so a huge count can't wrap and pass; one that passes also fits into an int.
	if (mark >= ARRAY_MARK && count * entry_size <= left - 8) {
		record.mark = mark;
		record.count = int(count);
		// Points into the memory of `p_read`, which must outlive any use of the entries.
		record.entries = start + 8;
	}
	return record;
}

// A nested container costs no decoding, just a handle with its offset. `r_err` is set on failure
// but not cleared, so callers begin with false.
Variant PackedDataContainer::_get_at_ofs(uint32_t p_ofs, const PoolByteArray::Read &p_read, bool &r_err) const {
	if (_get_record(p_read, p_ofs).count >= 0) {
		Ref<PackedDataContainerRef> reference;
		reference.instance();
		reference->from = Ref<PackedDataContainer>(const_cast<PackedDataContainer *>(this));
		reference->offset = p_ofs;
		return reference;
	}
	Variant value;
	// With 100 bytes, offset 40 leaves 60 and decoding starts at 40. Offset 140 leaves 0 and the
	// pointer stays at the end, not behind it.
	const int64_t left = MAX<int64_t>(p_read.size() - int64_t(p_ofs), 0);
	const Error err = decode_variant(value, p_read.ptr() + p_read.size() - left, int(left));
	if (err != OK) {
		r_err = true;
		FAIL_IF_V(err != OK, Variant(), "Error when trying to decode Variant.");
	}
	return value;
}

// 0 without a buffer and -1 for a plain value; the iterator methods treat both as nothing to walk.
int PackedDataContainer::_size(uint32_t p_ofs) const {
	const PoolByteArray::Read rd = data.read();
	FAIL_IF_V(!rd.ptr(), 0);
	return _get_record(rd, p_ofs).count;
}

Variant PackedDataContainer::_lookup_at_ofs(uint32_t p_ofs, const Variant &p_key, bool &r_err) const {
	const PoolByteArray::Read rd = data.read();
	const Record record = _get_record(rd, p_ofs);
	if (record.mark == ARRAY_MARK && p_key.is_num()) {
		const int64_t idx = p_key;
		// Negative indices are errors and don't count from the end.
		if (idx >= 0 && idx < record.count) {
			return _get_at_ofs(record.get_word(int(idx), 0), rd, r_err);
		}
	} else if (record.mark == DICTIONARY_MARK) {
		// Bisects for the first entry whose hash is not below the wanted one. With hashes 3, 7, 7,
		// 9 and 7 wanted, `end` goes to 2 and 1, then `first` to 1.
		const uint32_t hash = p_key.hash();
		int first = 0;
		for (int end = record.count; first < end;) {
			const int middle = first + (end - first) / 2;
			if (record.get_word(middle, 0) < hash) {
				first = middle + 1;
			} else {
				end = middle;
			}
		}
		// Walks the run of equal hashes, since different keys may share one. A key that can't be
		// decoded ends the search with an error.
		for (int i = first; i < record.count && record.get_word(i, 0) == hash && !r_err; ++i) {
			const Variant key = _get_at_ofs(record.get_word(i, 1), rd, r_err);
			if (!r_err && key == p_key) {
				return _get_at_ofs(record.get_word(i, 2), rd, r_err);
			}
		}
	}
	r_err = true;
	return Variant();
}

// `r_valid` tells a stored nil from a key that isn't there.
Variant PackedDataContainer::get_keyed(const Variant &p_key, bool *r_valid) const {
	bool err = false;
	const Variant value = _lookup_at_ofs(0, p_key, err);
	if (r_valid) {
		*r_valid = !err;
	}
	return value;
}

// The iterator is the index of the element.

Variant PackedDataContainer::_iter_init_ofs(const Array &p_iter, uint32_t p_offset) {
	// Copies of an Array share their elements, so writing to this one changes the caller's
	// iterator.
	Array iter = p_iter;
	if (_size(p_offset) <= 0 || iter.size() != 1) {
		return false;
	}
	iter[0] = 0;
	return true;
}

// For three elements, 0 and 1 advance to 1 and 2 and return true; 2 advances to 3 and returns
// false.
Variant PackedDataContainer::_iter_next_ofs(const Array &p_iter, uint32_t p_offset) {
	Array iter = p_iter;
	const int size = _size(p_offset);
	if (iter.size() != 1) {
		return false;
	}
	const int pos = iter[0];
	if (pos < 0 || pos >= size) {
		return false;
	}
	iter[0] = pos + 1;
	return pos + 1 != size;
}

Variant PackedDataContainer::_iter_get_ofs(const Variant &p_iter, uint32_t p_offset) {
	const int pos = p_iter;
	if (pos < 0 || pos >= _size(p_offset)) {
		return Variant();
	}
	const PoolByteArray::Read rd = data.read();
	const Record record = _get_record(rd, p_offset);
	bool err = false;
	// Walking a dictionary yields its keys, the second word of an entry, and walking an array
	// yields its elements. What fails to decode comes back as nil.
	return _get_at_ofs(record.get_word(pos, record.mark == DICTIONARY_MARK ? 1 : 0), rd, err);
}

void PackedDataContainer::_bind_methods() {
	ClassDB::bind_method({ "_set_data" }, &PackedDataContainer::_set_data);
	ClassDB::bind_method({ "_get_data" }, &PackedDataContainer::_get_data);
	ClassDB::bind_method({ "_iter_init" }, &PackedDataContainer::_iter_init);
	ClassDB::bind_method({ "_iter_get" }, &PackedDataContainer::_iter_get);
	ClassDB::bind_method({ "_iter_next" }, &PackedDataContainer::_iter_next);
	ClassDB::bind_method({ "pack", "value" }, &PackedDataContainer::pack);
	ClassDB::bind_method({ "size" }, &PackedDataContainer::size);

	BIND_PROPERTY(PropertyInfo(Variant::POOL_BYTE_ARRAY, "__data__"), "_set_data", "_get_data");
}

// One made by a script reads nothing.

Variant PackedDataContainerRef::_iter_init(const Array &p_iter) {
	return from.is_valid() ? from->_iter_init_ofs(p_iter, offset) : Variant(false);
}

Variant PackedDataContainerRef::_iter_next(const Array &p_iter) {
	return from.is_valid() ? from->_iter_next_ofs(p_iter, offset) : Variant(false);
}

Variant PackedDataContainerRef::_iter_get(const Variant &p_iter) {
	return from.is_valid() ? from->_iter_get_ofs(p_iter, offset) : Variant();
}

Variant PackedDataContainerRef::get_keyed(const Variant &p_key, bool *r_valid) const {
	// Starts as an error when there is no container, which also skips the lookup.
	bool err = from.is_null();
	const Variant value = err ? Variant() : from->_lookup_at_ofs(offset, p_key, err);
	if (r_valid) {
		*r_valid = !err;
	}
	return value;
}

bool PackedDataContainerRef::_is_dictionary() const {
	return from.is_valid() && from->_get_record(from->data.read(), offset).mark == PackedDataContainer::DICTIONARY_MARK;
}

int PackedDataContainerRef::size() const { return from.is_valid() ? from->_size(offset) : 0; }

void PackedDataContainerRef::_bind_methods() {
	ClassDB::bind_method({ "size" }, &PackedDataContainerRef::size);
	ClassDB::bind_method({ "_iter_init" }, &PackedDataContainerRef::_iter_init);
	ClassDB::bind_method({ "_iter_get" }, &PackedDataContainerRef::_iter_get);
	ClassDB::bind_method({ "_iter_next" }, &PackedDataContainerRef::_iter_next);
	ClassDB::bind_method({ "_is_dictionary" }, &PackedDataContainerRef::_is_dictionary);
}
