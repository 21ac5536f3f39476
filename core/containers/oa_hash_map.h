// Hash map without an allocation per entry: keys and values lie in arrays. They move when the map changes, so no pointer
// outlives the next insertion or removal.
//
//	for (const auto &[id, point] : points) ...
#pragma once

#include "core/base/hashfuncs.h"
#include "core/base/memory.h"

template <typename K, typename V, typename Hasher = HashMapHasherDefault, typename C = HashMapComparatorDefault<K>>
class OAHashMap {
	static constexpr uint32_t EMPTY_HASH = 0;

	V *_values = nullptr;
	K *_keys = nullptr;
	// 0 marks a free slot; entries lie at most as far from their home slot as the ones they pushed on.
	uint32_t *_hashes = nullptr;
	HashDivisor _capacity;
	uint32_t _num_elements = 0;

	static uint32_t _hash(const K &p_key) {
		const uint32_t hash = Hasher::hash(p_key);
		return hash == EMPTY_HASH ? EMPTY_HASH + 1 : hash;
	}

	uint32_t _next_slot(uint32_t p_pos) const { return p_pos + 1 == get_capacity() ? 0 : p_pos + 1; }

	uint32_t _probe_length(uint32_t p_pos) const {
		const uint32_t home = _capacity.remainder(_hashes[p_pos]);
		return p_pos >= home ? p_pos - home : p_pos + get_capacity() - home;
	}

	void _allocate(uint32_t p_capacity) {
		_capacity = HashDivisor(p_capacity);
		_num_elements = 0;
		_values = static_cast<V *>(Memory::alloc_static(sizeof(V) * size_t(p_capacity)));
		_keys = static_cast<K *>(Memory::alloc_static(sizeof(K) * size_t(p_capacity)));
		_hashes = static_cast<uint32_t *>(Memory::alloc_static(sizeof(uint32_t) * size_t(p_capacity)));
		CRASH_IF(!_values || !_keys || !_hashes, "Out of memory.");
		memset(_hashes, 0, sizeof(uint32_t) * size_t(p_capacity));
	}

	void _destroy_slot(uint32_t p_pos) {
		_keys[p_pos].~K();
		_values[p_pos].~V();
		_hashes[p_pos] = EMPTY_HASH;
	}

	void _free() {
		if (_hashes) {
			clear();
			Memory::free_static(_values);
			Memory::free_static(_keys);
			Memory::free_static(_hashes);
		}
	}

	bool _lookup_pos(const K &p_key, uint32_t &r_pos) const {
		if (_num_elements == 0) {
			return false;
		}
		const uint32_t hash = _hash(p_key);
		uint32_t pos = _capacity.remainder(hash);
		for (uint32_t distance = 0; _hashes[pos] != EMPTY_HASH && distance <= _probe_length(pos); ++distance) {
			if (_hashes[pos] == hash && C::compare(_keys[pos], p_key)) {
				r_pos = pos;
				return true;
			}
			pos = _next_slot(pos);
		}
		return false;
	}

	// Whoever is nearer to its home slot gives way and is carried on.
	void _insert_with_hash(uint32_t p_hash, K p_key, V p_value) {
		uint32_t hash = p_hash;
		uint32_t pos = _capacity.remainder(hash);
		for (uint32_t distance = 0; _hashes[pos] != EMPTY_HASH; ++distance) {
			const uint32_t occupant_distance = _probe_length(pos);
			if (occupant_distance < distance) {
				SWAP(hash, _hashes[pos]);
				SWAP(p_key, _keys[pos]);
				SWAP(p_value, _values[pos]);
				distance = occupant_distance;
			}
			pos = _next_slot(pos);
		}
		new (&_keys[pos]) K(std::move(p_key));
		new (&_values[pos]) V(std::move(p_value));
		_hashes[pos] = hash;
		++_num_elements;
	}

	void _resize_and_rehash(uint32_t p_new_capacity) {
		OAHashMap old(std::move(*this));
		_allocate(p_new_capacity);
		for (uint32_t i = 0; i < old.get_capacity(); ++i) {
			if (old._hashes[i] != EMPTY_HASH) {
				_insert_with_hash(old._hashes[i], std::move(old._keys[i]), std::move(old._values[i]));
			}
		}
	}

	template <typename M, typename Value>
	class _Iterator {
		friend class OAHashMap;

		M *_map;
		uint32_t _pos;

		void _skip_free() {
			while (_pos < _map->get_capacity() && _map->_hashes[_pos] == EMPTY_HASH) {
				++_pos;
			}
		}
		_Iterator(M *p_map, uint32_t p_pos) : _map(p_map), _pos(p_pos) { _skip_free(); }

	public:
		struct Entry {
			const K &key;
			Value &value;
		};

		Entry operator*() const { return { _map->_keys[_pos], _map->_values[_pos] }; }
		_Iterator &operator++() {
			++_pos;
			_skip_free();
			return *this;
		}
		bool operator==(const _Iterator &p_other) const { return _pos == p_other._pos; }
	};

public:
	explicit OAHashMap(uint32_t p_initial_capacity = 64) { _allocate(MAX(p_initial_capacity, 1u)); }
	OAHashMap(const OAHashMap &p_from) : OAHashMap(p_from.get_capacity()) { *this = p_from; }
	// Leaves the other map without room; it takes some when it is next written.
	OAHashMap(OAHashMap &&p_from) noexcept :
			_values(std::exchange(p_from._values, nullptr)), _keys(std::exchange(p_from._keys, nullptr)),
			_hashes(std::exchange(p_from._hashes, nullptr)), _capacity(std::exchange(p_from._capacity, HashDivisor())),
			_num_elements(std::exchange(p_from._num_elements, 0)) {}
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
		SWAP(_values, p_from._values);
		SWAP(_keys, p_from._keys);
		SWAP(_hashes, p_from._hashes);
		SWAP(_capacity, p_from._capacity);
		SWAP(_num_elements, p_from._num_elements);
		return *this;
	}

	// Slots; a tenth of them stays free.
	uint32_t get_capacity() const { return _capacity.value(); }
	uint32_t get_num_elements() const { return _num_elements; }
	int size() const { return int(_num_elements); }
	bool empty() const { return _num_elements == 0; }

	auto begin() { return _Iterator<OAHashMap, V>(this, 0); }
	auto end() { return _Iterator<OAHashMap, V>(this, get_capacity()); }
	auto begin() const { return _Iterator<const OAHashMap, const V>(this, 0); }
	auto end() const { return _Iterator<const OAHashMap, const V>(this, get_capacity()); }

	bool has(const K &p_key) const {
		uint32_t pos;
		return _lookup_pos(p_key, pos);
	}
	// Null when there is none.
	V *lookup_ptr(const K &p_key) {
		uint32_t pos;
		return _lookup_pos(p_key, pos) ? &_values[pos] : nullptr;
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
		K key = p_key;
		V value = p_value;
		if (10 * (uint64_t(_num_elements) + 1) > 9 * uint64_t(get_capacity())) {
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
		while (_hashes[next] != EMPTY_HASH && _probe_length(next) != 0) {
			_hashes[pos] = _hashes[next];
			SWAP(_keys[pos], _keys[next]);
			SWAP(_values[pos], _values[next]);
			pos = next;
			next = _next_slot(pos);
		}
		_destroy_slot(pos);
		--_num_elements;
		return true;
	}

	void clear() {
		for (uint32_t i = 0; _num_elements != 0; ++i) {
			if (_hashes[i] != EMPTY_HASH) {
				_destroy_slot(i);
				--_num_elements;
			}
		}
	}

	void reserve(uint32_t p_new_capacity) {
		const uint32_t capacity = get_capacity();
		FAIL_IF(p_new_capacity < capacity);
		_resize_and_rehash(p_new_capacity);
	}
};
