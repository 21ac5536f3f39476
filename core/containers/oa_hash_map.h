// Hash map without an allocation per entry: keys and values lie in arrays. They move when the map changes, so no pointer
// outlives the next insertion or removal.
//
//	for (const auto &[id, point] : points) ...
#pragma once

#include "core/base/hashfuncs.h"
#include "core/base/memory.h"

// Open addressing with linear probing: an entry goes to the slot its hash gives or to a following
// one, wrapping at the end. Insertion lets an entry farther from home take the slot of a nearer
// one, and removal shifts followers back, which lets a search stop early. `insert()` grows the
// arrays before they fill up, because the probing loops need a free slot to end. The stored hashes
// tell live slots from raw memory, and `num_elements` must agree with them.
template <typename K, typename V, typename Hasher = HashMapHasherDefault, typename C = HashMapComparatorDefault<K>>
class OAHashMap {
	static constexpr uint32_t EMPTY_HASH = 0;

	V *values = nullptr;
	K *keys = nullptr;
	// 0 marks a free slot; entries lie at most as far from their home slot as the ones they pushed on.
	uint32_t *hashes = nullptr;
	HashDivisor _capacity;
	uint32_t num_elements = 0;

	static uint32_t _hash(const K &p_key) {
		// A key whose hash is 0 is stored under 1, since 0 would make its slot look free. Sharing
		// a hash does no harm: the lookup compares keys too.
		const uint32_t hash = Hasher::hash(p_key);
		return hash == EMPTY_HASH ? EMPTY_HASH + 1 : hash;
	}

	uint32_t _next_slot(uint32_t p_pos) const { return p_pos + 1 == get_capacity() ? 0 : p_pos + 1; }

	uint32_t _probe_length(uint32_t p_pos) const {
		// With 8 slots, an entry at slot 1 whose home is 6 has passed 6, 7 and 0, so its distance
		// is 1 + 8 - 6 = 3.
		const uint32_t home = _capacity.remainder(hashes[p_pos]);
		return p_pos >= home ? p_pos - home : p_pos + get_capacity() - home;
	}

	// Overwrites the three pointers without freeing, so the map must own no arrays at this point.
	// Only the hashes are cleared; keys and values stay raw until an entry is built in them.
	void _allocate(uint32_t p_capacity) {
		_capacity = HashDivisor(p_capacity);
		num_elements = 0;
		values = static_cast<V *>(Memory::alloc_static(sizeof(V) * uint64_t(p_capacity)));
		keys = static_cast<K *>(Memory::alloc_static(sizeof(K) * uint64_t(p_capacity)));
		hashes = static_cast<uint32_t *>(Memory::alloc_static(sizeof(uint32_t) * uint64_t(p_capacity)));
		CRASH_IF(!values || !keys || !hashes, "Out of memory.");
		memset(hashes, 0, sizeof(uint32_t) * size_t(p_capacity));
	}

	void _destroy_slot(uint32_t p_pos) {
		keys[p_pos].~K();
		values[p_pos].~V();
		hashes[p_pos] = EMPTY_HASH;
	}

	void _free() {
		if (hashes) {
			clear();
			Memory::free_static(values);
			Memory::free_static(keys);
			Memory::free_static(hashes);
		}
	}

	bool _lookup_pos(const K &p_key, uint32_t &r_pos) const {
		// A moved-from map has no arrays; its count of 0 keeps the search away from them.
		if (num_elements == 0) {
			return false;
		}
		const uint32_t hash = _hash(p_key);
		uint32_t pos = _capacity.remainder(hash);
		// An occupant nearer to home than the search has come proves the key absent: insertion
		// would have given that slot to the key.
		for (uint32_t distance = 0; hashes[pos] != EMPTY_HASH && distance <= _probe_length(pos); ++distance) {
			if (hashes[pos] == hash && C::compare(keys[pos], p_key)) {
				r_pos = pos;
				return true;
			}
			pos = _next_slot(pos);
		}
		return false;
	}

	// Whoever is nearer to its home slot gives way and is carried on.
	void _insert_with_hash(uint32_t p_hash, K p_key, V p_value) {
		// Expects a free slot and a key that isn't in the map; neither is checked here.
		uint32_t hash = p_hash;
		uint32_t pos = _capacity.remainder(hash);
		for (uint32_t distance = 0; hashes[pos] != EMPTY_HASH; ++distance) {
			const uint32_t occupant_distance = _probe_length(pos);
			// An entry 2 slots from home that meets one at distance 1 takes its slot; the ousted
			// one is carried on and is at distance 2 in the next slot.
			if (occupant_distance < distance) {
				SWAP(hash, hashes[pos]);
				SWAP(p_key, keys[pos]);
				SWAP(p_value, values[pos]);
				distance = occupant_distance;
			}
			pos = _next_slot(pos);
		}
		new (&keys[pos]) K(std::move(p_key));
		new (&values[pos]) V(std::move(p_value));
		hashes[pos] = hash;
		++num_elements;
	}

	void _resize_and_rehash(uint32_t p_new_capacity) {
		// `old` takes the arrays, and its destructor destroys the moved-from entries and frees
		// them. The stored hashes are used again, so no key is hashed anew.
		OAHashMap old(std::move(*this));
		_allocate(p_new_capacity);
		for (uint32_t i = 0; i < old.get_capacity(); ++i) {
			if (old.hashes[i] != EMPTY_HASH) {
				_insert_with_hash(old.hashes[i], std::move(old.keys[i]), std::move(old.values[i]));
			}
		}
	}

	template <typename M, typename Value>
	class BasicIterator {
		friend class OAHashMap;

		M *map;
		uint32_t _pos;

		void _skip_free() {
			while (_pos < map->get_capacity() && map->hashes[_pos] == EMPTY_HASH) {
				++_pos;
			}
		}
		BasicIterator(M *p_map, uint32_t p_pos) : map(p_map), _pos(p_pos) { _skip_free(); }

	public:
		struct Entry {
			const K &key;
			Value &value;
		};

		Entry operator*() const { return { map->keys[_pos], map->values[_pos] }; }
		BasicIterator &operator++() {
			++_pos;
			_skip_free();
			return *this;
		}
		// Only positions are compared, so both iterators must come from the same map.
		bool operator==(const BasicIterator &p_other) const { return _pos == p_other._pos; }
	};

public:
	explicit OAHashMap(uint32_t p_initial_capacity = 64) { _allocate(MAX(p_initial_capacity, 1u)); }
	OAHashMap(const OAHashMap &p_from) : OAHashMap(p_from.get_capacity()) { *this = p_from; }
	// Leaves the other map without room; it takes some when it is next written.
	OAHashMap(OAHashMap &&p_from) noexcept :
			values(std::exchange(p_from.values, nullptr)), keys(std::exchange(p_from.keys, nullptr)),
			hashes(std::exchange(p_from.hashes, nullptr)), _capacity(std::exchange(p_from._capacity, HashDivisor())),
			num_elements(std::exchange(p_from.num_elements, 0)) {}
	~OAHashMap() { _free(); }
	OAHashMap &operator=(const OAHashMap &p_from) {
		if (this != &p_from) {
			clear();
			for (const auto &[key, value] : p_from) {
				set(key, value);
			}
		}
		return *this;
	}
	OAHashMap &operator=(OAHashMap &&p_from) noexcept {
		SWAP(values, p_from.values);
		SWAP(keys, p_from.keys);
		SWAP(hashes, p_from.hashes);
		SWAP(_capacity, p_from._capacity);
		SWAP(num_elements, p_from.num_elements);
		return *this;
	}

	// Slots; a tenth of them stays free.
	uint32_t get_capacity() const { return _capacity.value(); }
	int size() const { return int(num_elements); }
	bool empty() const { return num_elements == 0; }

	auto begin() { return BasicIterator<OAHashMap, V>(this, 0); }
	auto end() { return BasicIterator<OAHashMap, V>(this, get_capacity()); }
	auto begin() const { return BasicIterator<const OAHashMap, const V>(this, 0); }
	auto end() const { return BasicIterator<const OAHashMap, const V>(this, get_capacity()); }

	bool has(const K &p_key) const {
		uint32_t pos;
		return _lookup_pos(p_key, pos);
	}
	// Null when there is none.
	V *lookup_ptr(const K &p_key) {
		uint32_t pos;
		return _lookup_pos(p_key, pos) ? &values[pos] : nullptr;
	}
	const V *lookup_ptr(const K &p_key) const { return const_cast<OAHashMap *>(this)->lookup_ptr(p_key); }
	// False when there is none; r_data is left alone then.
	bool lookup(const K &p_key, V &r_data) const {
		const V *value = lookup_ptr(p_key);
		if (value) {
			r_data = *value;
		}
		return value != nullptr;
	}

	// Replaces the value of a key that is there.
	void set(const K &p_key, const V &p_data) {
		if (V *value = lookup_ptr(p_key)) {
			*value = p_data;
		} else {
			insert(p_key, p_data);
		}
	}
	// For keys that are not there.
	void insert(const K &p_key, const V &p_value) {
		// Copied first, because the arguments may lie in this map's own arrays, which growing
		// frees.
		K key = p_key;
		V value = p_value;
		// 64 slots take 57 entries: the 58th makes 580 > 576 and doubles the room. The lower bound
		// of 2 serves a map without room, where doubling gives nothing.
		if (10 * (uint64_t(num_elements) + 1) > 9 * uint64_t(get_capacity())) {
			_resize_and_rehash(MAX(get_capacity() * 2, 2u));
		}
		const uint32_t hash = _hash(key);
		_insert_with_hash(hash, std::move(key), std::move(value));
	}

	// The entries behind it move one slot nearer to home.
	bool erase(const K &p_key) {
		uint32_t pos;
		if (!_lookup_pos(p_key, pos)) {
			return false;
		}
		uint32_t next = _next_slot(pos);
		// The dead key and value are swapped along until the next slot is free or holds an entry
		// at home, and are destroyed there. With homes 3, 3, 4 in slots 3 to 5, erasing slot 3
		// leaves the others in 3 and 4 and frees 5.
		while (hashes[next] != EMPTY_HASH && _probe_length(next) != 0) {
			hashes[pos] = hashes[next];
			SWAP(keys[pos], keys[next]);
			SWAP(values[pos], values[next]);
			pos = next;
			next = _next_slot(pos);
		}
		_destroy_slot(pos);
		--num_elements;
		return true;
	}

	void clear() {
		// Ends with the last entry, so a map without arrays is left untouched.
		for (uint32_t i = 0; num_elements != 0; ++i) {
			if (hashes[i] != EMPTY_HASH) {
				_destroy_slot(i);
				--num_elements;
			}
		}
	}

	// Counts slots, not entries. Asking for the present number still rehashes.
	void reserve(uint32_t p_new_capacity) {
		const uint32_t capacity = get_capacity();
		FAIL_IF(p_new_capacity < capacity);
		_resize_and_rehash(p_new_capacity);
	}
};
