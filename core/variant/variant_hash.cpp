/*
 * Boils a variant down to 32 bits in two ways and decides whether two variants are the same key.
 * `Variant::hash` works from fixed seeds, while `KeyHash::of` feeds words into a state that starts
 * from the secret. Dictionaries look a key up by the second and settle it with `hash_compare`, so
 * a change to what counts as the same in one needs its match in the other. Both descend into
 * nested arrays under a `ValueDepth`.
 */
#include "core/variant/value_depth.h"
#include "core/variant/variant_internal.h"

#include <random>

static constexpr uint32_t SCALAR_SEED = 5381;
// Of matrices and of arrays whose elements are hashed one by one. It does differ.
static constexpr uint32_t MATRIX_SEED = 5831;

// The incoming hash is the seed, so calls can be chained. Without any floats it comes back
// unchanged: an empty `PoolVector2Array` hashes to 5831.
static uint32_t _hash_components(VariantOp::Components p_components, uint32_t p_hash) {
	for (int64_t i = 0; i < p_components.count; ++i) {
		p_hash = hash_djb2_one_float(p_components.first[i], p_hash);
	}
	return p_hash;
}

template <typename T>
static uint32_t _hash_bytes(const PoolVector<T> &p_array) {
	return hash_djb2_buffer(reinterpret_cast<const uint8_t *>(p_array.read().ptr()), p_array.size() * int64_t(sizeof(T)));
}

uint32_t Variant::hash() const {
	switch (_type) {
		case BOOL: return _data.boolean;
		// Keeps the low half, so 1 and 4294967297 both give 1.
		case INT: return uint32_t(_data.integer);
		case REAL: return hash_djb2_one_float(_data.real);
		case STRING: return _as<String>().hash();
		case VECTOR2:
		case RECT2:
		case VECTOR3:
		case PLANE:
		case QUAT:
		case COLOR: return _hash_components(VariantOp::get_components(*this), SCALAR_SEED);
		case TRANSFORM2D:
		case BASIS:
		case POOL_VECTOR2_ARRAY:
		case POOL_VECTOR3_ARRAY:
		case POOL_COLOR_ARRAY: return _hash_components(VariantOp::get_components(*this), MATRIX_SEED);
		case AABB: {
			uint32_t hash = MATRIX_SEED;
			// Takes position and size in turns, axis by axis. `get_components` would give them in
			// storage order, which is another sequence and so another hash.
			for (int i = 0; i < 3; ++i) {
				hash = hash_djb2_one_float(_data.aabb->position[i], hash);
				hash = hash_djb2_one_float(_data.aabb->size[i], hash);
			}
			return hash;
		}
		case TRANSFORM: {
			uint32_t hash = MATRIX_SEED;
			for (int i = 0; i < 3; ++i) {
				hash = _hash_components({ &_data.transform->basis[i].x, 3 }, hash);
				hash = hash_djb2_one_float(_data.transform->origin[i], hash);
			}
			return hash;
		}
		case NODE_PATH: return _as<NodePath>().hash();
		case _RID: return hash_djb2_one_32(_as<RID>().get_id());
		case OBJECT: return hash_djb2_one_32(uint32_t(VariantOp::get_object_key(*this)));
		case DICTIONARY: return _as<Dictionary>().hash();
		case ARRAY: return _as<Array>().hash();
		case POOL_BYTE_ARRAY: return _as<PoolByteArray>().empty() ? hash_djb2_one_32(0) : _hash_bytes(_as<PoolByteArray>());
		case POOL_INT_ARRAY: return _as<PoolIntArray>().empty() ? hash_djb2_one_32(0) : _hash_bytes(_as<PoolIntArray>());
		case POOL_REAL_ARRAY: return _as<PoolRealArray>().empty() ? hash_djb2_one_float(0) : _hash_bytes(_as<PoolRealArray>());
		case POOL_STRING_ARRAY: {
			uint32_t hash = MATRIX_SEED;
			for (const String &text : _as<PoolStringArray>().read()) {
				hash = hash_djb2_one_32(text.hash(), hash);
			}
			return hash;
		}
		default: return 0;
	}
}

// Odd and usable even before `start` is constructed. Once a table holds keys the secret has to
// stay, or they are looked for in the wrong place.
constinit uint64_t KeyHash::secret = 1;

// 101 is the earliest priority open to programs, so this runs ahead of objects with the default
// one.
[[gnu::init_priority(101)]] const KeyHash::Start KeyHash::start;

KeyHash::Start::Start() {
	std::random_device random;
	// One draw for each half, with the last bit forced: 2 above and 4 below give 0x200000005. An
	// odd factor keeps different blocks of 64 numbers apart in the 64-bit product of `of_integer`.
	secret = uint64_t(random()) << 32 | random() | 1;
}

// Adds the whole words and then one for the rest, even if nothing is left, so an empty text adds a
// word too. With a size of 0 the pointer isn't read.
void KeyHash::add_bytes(const void *p_bytes, int64_t p_size) {
	const uint8_t *bytes = static_cast<const uint8_t *>(p_bytes);
	const auto take = [&bytes]<typename T>(T p_number) {
		// The argument only names the type and is overwritten. Copying works at any address,
		// aligned or not.
		memcpy(&p_number, bytes, sizeof(T));
		bytes += sizeof(T);
		return uint64_t(p_number);
	};
	for (int64_t i = p_size / 8; i > 0; --i) {
		add(take(uint64_t()));
	}
	// With their count, so that zeros at the end make a difference.
	uint64_t rest = p_size & 7;
	// At most 7 bytes are left, so they and their count take 59 bits. One zero byte gives 1 << 8 =
	// 256, two give 2 << 16 = 131072.
	if (p_size & 4) {
		rest = rest << 32 | take(uint32_t());
	}
	if (p_size & 2) {
		rest = rest << 16 | take(uint16_t());
	}
	if (p_size & 1) {
		rest = rest << 8 | take(uint8_t());
	}
	add(rest);
}

// Keys that `hash_compare` takes for the same have the same hash, except that a `PoolRealArray` counts as it is stored.
uint32_t KeyHash::of(const Variant &p_variant) {
	// The type isn't mixed in: `false` and 0.0 both add 0 and share a hash, and `hash_compare`
	// tells them apart by type.
	KeyHash hash;
	const auto add_real = [&hash](double p_value) {
		// Zero has two signs, and what is no number has many forms.
		hash.add(p_value == 0 ? 0 : p_value != p_value ? 1 : std::bit_cast<uint64_t>(p_value));
	};
	const auto add_text = [&hash](const String &p_text) { hash.add_bytes(p_text.c_str(), p_text.length() * int64_t(sizeof(CharType))); };
	const auto add_array = [&hash]<typename T>(const PoolVector<T> &p_array) {
		hash.add_bytes(p_array.read().ptr(), p_array.size() * int64_t(sizeof(T)));
	};
	switch (p_variant.get_type()) {
		case Variant::BOOL: hash.add(VariantOp::get<bool>(p_variant)); break;
		// `KeyHasher` goes straight to `of_integer` for integers, so this has to give the same
		// number.
		case Variant::INT: return KeyHash::of_integer(VariantOp::get<int64_t>(p_variant));
		case Variant::REAL: add_real(VariantOp::get<double>(p_variant)); break;
		case Variant::STRING: add_text(VariantOp::get<String>(p_variant)); break;
		case Variant::VECTOR2:
		case Variant::RECT2:
		case Variant::VECTOR3:
		case Variant::PLANE:
		case Variant::QUAT:
		case Variant::COLOR:
		case Variant::TRANSFORM2D:
		case Variant::AABB:
		case Variant::BASIS:
		case Variant::TRANSFORM:
		case Variant::POOL_VECTOR2_ARRAY:
		case Variant::POOL_VECTOR3_ARRAY:
		case Variant::POOL_COLOR_ARRAY: {
			const VariantOp::Components components = VariantOp::get_components(p_variant);
			std::for_each_n(components.first, components.count, add_real);
		} break;
		case Variant::NODE_PATH: {
			// Names are the same when they share their entry.
			const NodePath &path = VariantOp::get<NodePath>(p_variant);
			for (int i = 0; i < path.get_name_count(); ++i) {
				hash.add(reinterpret_cast<uintptr_t>(path.get_name(i).data_unique_pointer()));
			}
			for (int i = 0; i < path.get_subname_count(); ++i) {
				hash.add(reinterpret_cast<uintptr_t>(path.get_subname(i).data_unique_pointer()));
			}
		} break;
		case Variant::_RID: hash.add(VariantOp::get<RID>(p_variant).get_id()); break;
		case Variant::OBJECT: hash.add(VariantOp::get_object_key(p_variant)); break;
		case Variant::DICTIONARY: {
			const ValueDepth depth;
			const Dictionary &entries = VariantOp::get<Dictionary>(p_variant);
			for (Dictionary::Entry entry; !depth.is_exceeded() && entries.next_entry(entry);) {
				// One word holds both hashes, the key's in the upper half. Each word is mixed into
				// the state left by the last, so the order of entries counts.
				hash.add(uint64_t(KeyHash::of(*entry.key)) << 32 | KeyHash::of(*entry.value));
			}
		} break;
		case Variant::ARRAY: {
			const ValueDepth depth;
			for (const Variant &element : VariantOp::get<Array>(p_variant)) {
				// Without this an array that holds itself would recurse without end. Past the
				// limit the remaining elements are left out.
				if (depth.is_exceeded()) {
					break;
				}
				hash.add(KeyHash::of(element));
			}
		} break;
		case Variant::POOL_BYTE_ARRAY: add_array(VariantOp::get<PoolByteArray>(p_variant)); break;
		case Variant::POOL_INT_ARRAY: add_array(VariantOp::get<PoolIntArray>(p_variant)); break;
		case Variant::POOL_REAL_ARRAY: add_array(VariantOp::get<PoolRealArray>(p_variant)); break;
		case Variant::POOL_STRING_ARRAY:
			// Each text closes with its own rest word, so "ab", "c" doesn't run together into the
			// same words as "a", "bc".
			for (const String &text : VariantOp::get<PoolStringArray>(p_variant).read()) {
				add_text(text);
			}
			break;
		default: break;
	}
	return hash.get();
}

bool Variant::hash_compare(const Variant &p_other) const {
	if (_type != p_other._type) {
		return false;
	}
	switch (_type) {
		case INT: return _data.integer == p_other._data.integer;
		case REAL: return HashMapComparatorDefault<double>::compare(_data.real, p_other._data.real);
		case STRING: return _as<String>() == p_other._as<String>();
		case VECTOR2:
		case RECT2:
		case VECTOR3:
		case PLANE:
		case QUAT:
		case COLOR:
		case TRANSFORM2D:
		case AABB:
		case BASIS:
		case TRANSFORM:
		case POOL_REAL_ARRAY:
		case POOL_VECTOR2_ARRAY:
		case POOL_VECTOR3_ARRAY:
		case POOL_COLOR_ARRAY: {
			// NaN equals NaN here, so that a key that holds one is found again.
			const VariantOp::Components a = VariantOp::get_components(*this), b = VariantOp::get_components(p_other);
			return std::equal(a.first, a.first + a.count, b.first, b.first + b.count,
					[](real_t p_a, real_t p_b) { return HashMapComparatorDefault<real_t>::compare(p_a, p_b); });
		}
		case ARRAY: {
			const Array &a = _as<Array>(), &b = p_other._as<Array>();
			// Different sizes give false and a shared body gives true, without a look at the
			// elements. After this the sizes match, which `std::equal` below relies on, as it gets
			// no end for `b`.
			if (a.size() != b.size() || a.id() == b.id()) {
				return a.size() == b.size();
			}
			const ValueDepth depth;
			// Two separate arrays nested beyond the limit count as different.
			return !depth.is_exceeded() &&
					std::equal(a.begin(), a.end(), b.begin(), [](const Variant &p_a, const Variant &p_b) { return p_a.hash_compare(p_b); });
		}
		default: return *this == p_other;
	}
}
