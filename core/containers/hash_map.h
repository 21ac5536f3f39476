// Hash map. Entries never move, so a pointer to a key or a value is good until that entry is erased, and they are walked in the
// order in which their keys came in.
//
//	for (const auto &[name, method] : methods) ...
//	if (const Method *method = methods.getptr(name)) ...
#pragma once

#include "core/base/hashfuncs.h"
#include "core/containers/element_pool.h"
#include "core/containers/list.h"
#include "core/containers/pair.h"

template <typename K, typename V, typename Hasher = HashMapHasherDefault, typename C = HashMapComparatorDefault<K>>
class HashMap {
public:
	class Element {
		friend class HashMap;
		friend class ElementPool<Element>;

		// In the same bucket.
		Element *_chain = nullptr;
		Element *_next = nullptr;
		Element *_prev = nullptr;
		uint32_t _hash;
		KeyValue<K, V> _item;

		Element(uint32_t p_hash, const K &p_key) : _hash(p_hash), _item{ p_key, V() } {}
		Element(uint32_t p_hash, const K &p_key, const V &p_value) : _hash(p_hash), _item{ p_key, p_value } {}

	public:
		const K &key() const { return _item.key; }
		V &value() { return _item.value; }
		const V &value() const { return _item.value; }
		Element *next() { return _next; }
		const Element *next() const { return _next; }
		Element *prev() { return _prev; }
		const Element *prev() const { return _prev; }

		KeyValue<K, V> &_get_item() { return _item; }
		const KeyValue<K, V> &_get_item() const { return _item; }
	};

private:
	// Null while the map is empty. There are at least as many buckets as entries.
	Element **_buckets = nullptr;
	Element *_first = nullptr;
	Element *_last = nullptr;
	ElementPool<Element> _elements;
	HashDivisor _bucket_count;

	Element *&_bucket(uint32_t p_hash) const { return _buckets[_bucket_count.remainder(p_hash)]; }

	Element *_find_hashed(const K &p_key, uint32_t p_hash) const {
		if (!_buckets) {
			return nullptr;
		}
		Element *element = _bucket(p_hash);
		while (element && !(element->_hash == p_hash && C::compare(element->_item.key, p_key))) {
			element = element->_chain;
		}
		return element;
	}
	Element *_find(const K &p_key) const { return _buckets ? _find_hashed(p_key, Hasher::hash(p_key)) : nullptr; }

	_NO_INLINE_ bool _rehash(uint32_t p_min_buckets) {
		const HashDivisor bucket_count = HashDivisor::prime_at_least(p_min_buckets);
		Element **new_hash_table = memnew_arr(Element *, bucket_count.value());
		FAIL_IF_V(!new_hash_table, false, "Out of memory.");
		std::fill_n(new_hash_table, bucket_count.value(), nullptr);
		memdelete_arr(_buckets);
		_buckets = new_hash_table;
		_bucket_count = bucket_count;
		for (Element *element = _first; element; element = element->_next) {
			element->_chain = std::exchange(_bucket(element->_hash), element);
		}
		return true;
	}

	template <typename... Args>
	Element *_create(uint32_t p_hash, const K &p_key, const Args &...p_args) {
		if (_elements.count() == _bucket_count.value()) {
			// Without memory for more buckets the map goes on with longer chains.
			const bool rehashed = _rehash(_elements.count() + 1);
			CRASH_IF(!rehashed && !_buckets);
		}
		Element *e = _elements.create(p_hash, p_key, p_args...);
		CRASH_IF(!e, "Out of memory.");
		e->_chain = std::exchange(_bucket(p_hash), e);
		e->_prev = _last;
		(_last ? _last->_next : _first) = e;
		_last = e;
		return e;
	}

public:
	HashMap() = default;
	HashMap(const HashMap &p_from) { *this = p_from; }
	HashMap(HashMap &&p_from) noexcept { swap(p_from); }
	~HashMap() { clear(); }

	HashMap &operator=(const HashMap &p_from) {
		if (this != &p_from) {
			clear();
			reserve(p_from.size());
			for (const Element *element = p_from._first; element; element = element->_next) {
				_create(element->_hash, element->_item.key, element->_item.value);
			}
		}
		return *this;
	}
	HashMap &operator=(HashMap &&p_from) noexcept {
		swap(p_from);
		return *this;
	}
	void swap(HashMap &p_map) {
		SWAP(_buckets, p_map._buckets);
		SWAP(_first, p_map._first);
		SWAP(_last, p_map._last);
		_elements.swap(p_map._elements);
		SWAP(_bucket_count, p_map._bucket_count);
	}

	int size() const { return int(_elements.count()); }
	bool empty() const { return !_first; }

	Element *front() { return _first; }
	const Element *front() const { return _first; }
	Element *back() { return _last; }
	const Element *back() const { return _last; }
	auto begin() { return ElementIterator<Element>(_first); }
	auto end() { return ElementIterator<Element>(); }
	auto begin() const { return ElementIterator<const Element>(_first); }
	auto end() const { return ElementIterator<const Element>(); }

	// Null when there is none.
	Element *find(const K &p_key) { return _find(p_key); }
	const Element *find(const K &p_key) const { return _find(p_key); }
	bool has(const K &p_key) const { return _find(p_key) != nullptr; }
	V *getptr(const K &p_key) {
		Element *element = _find(p_key);
		return element ? &element->_item.value : nullptr;
	}
	const V *getptr(const K &p_key) const { return const_cast<HashMap *>(this)->getptr(p_key); }

	// Stops the program when the key is missing.
	V &get(const K &p_key) {
		V *res = getptr(p_key);
		CRASH_IF(!res, "Map key not found.");
		return *res;
	}
	const V &get(const K &p_key) const { return const_cast<HashMap *>(this)->get(p_key); }
	const V &operator[](const K &p_key) const { return get(p_key); }

	// Inserts a default value when the key is missing.
	V &operator[](const K &p_key) {
		const uint32_t hash = Hasher::hash(p_key);
		Element *element = _find_hashed(p_key, hash);
		return (element ? element : _create(hash, p_key))->_item.value;
	}

	// Replaces the value of a key that is there; the key keeps its place in the order.
	Element *set(const K &p_key, const V &p_value) {
		const uint32_t hash = Hasher::hash(p_key);
		if (Element *element = _find_hashed(p_key, hash)) {
			element->_item.value = p_value;
			return element;
		}
		return _create(hash, p_key, p_value);
	}
	Element *insert(const K &p_key, const V &p_value) { return set(p_key, p_value); }

	void erase(Element *p_element) {
		FAIL_NULL(p_element);
		Element **link = &_bucket(p_element->_hash);
		while (*link != p_element) {
			link = &(*link)->_chain;
		}
		*link = p_element->_chain;
		(p_element->_prev ? p_element->_prev->_next : _first) = p_element->_next;
		(p_element->_next ? p_element->_next->_prev : _last) = p_element->_prev;
		_elements.destroy(p_element);
		if (empty()) {
			clear();
		}
	}
	bool erase(const K &p_key) {
		Element *element = _find(p_key);
		if (element) {
			erase(element);
		}
		return element != nullptr;
	}

	void clear() {
		if constexpr (!std::is_trivially_destructible_v<KeyValue<K, V>>) {
			for (Element *element = _first; element;) {
				std::exchange(element, element->_next)->~Element();
			}
		}
		_elements.free_blocks();
		_first = _last = nullptr;
		memdelete_arr(std::exchange(_buckets, nullptr));
		_bucket_count = HashDivisor();
	}

	// Makes room for this many entries.
	void reserve(uint32_t p_count) {
		if (p_count > _bucket_count.value()) {
			_rehash(p_count);
		}
	}

	// The key after p_key, the first one for null; null at the end.
	const K *next(const K *p_key) const {
		const Element *element = _first;
		if (p_key) {
			const Element *e = _find(*p_key);
			FAIL_IF_V(!e, nullptr, "Invalid key supplied.");
			element = e->_next;
		}
		return element ? &element->_item.key : nullptr;
	}

	void get_key_list(List<K> *r_keys) const {
		for (const Element *element = _first; element; element = element->_next) {
			r_keys->push_back(element->_item.key);
		}
	}
};
