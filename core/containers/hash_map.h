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
		Element *chain = nullptr;
		Element *_next = nullptr;
		Element *_prev = nullptr;
		uint32_t _hash;
		KeyValue<K, V> item;

		Element(uint32_t p_hash, const K &p_key) : _hash(p_hash), item{ p_key, V() } {}
		Element(uint32_t p_hash, const K &p_key, const V &p_value) : _hash(p_hash), item{ p_key, p_value } {}

	public:
		const K &key() const { return item.key; }
		V &value() { return item.value; }
		const V &value() const { return item.value; }
		Element *next() { return _next; }
		const Element *next() const { return _next; }
		Element *prev() { return _prev; }
		const Element *prev() const { return _prev; }

		KeyValue<K, V> &_get_item() { return item; }
		const KeyValue<K, V> &_get_item() const { return item; }
	};

private:
	// Null while the map is empty. There are at least as many buckets as entries.
	Element **buckets = nullptr;
	Element *first = nullptr;
	Element *last = nullptr;
	ElementPool<Element> elements;
	HashDivisor _bucket_count;

	Element *&_bucket(uint32_t p_hash) const { return buckets[_bucket_count.remainder(p_hash)]; }

	Element *_find_hashed(const K &p_key, uint32_t p_hash) const {
		if (!buckets) {
			return nullptr;
		}
		Element *element = _bucket(p_hash);
		while (element && !(element->_hash == p_hash && C::compare(element->item.key, p_key))) {
			element = element->chain;
		}
		return element;
	}
	Element *_find(const K &p_key) const { return buckets ? _find_hashed(p_key, Hasher::hash(p_key)) : nullptr; }

	NEVER_INLINE bool _rehash(uint32_t p_min_buckets) {
		const HashDivisor bucket_count = HashDivisor::prime_at_least(p_min_buckets);
		Element **new_hash_table = memnew_arr(Element *, bucket_count.value());
		FAIL_IF_V(!new_hash_table, false, "Out of memory.");
		std::fill_n(new_hash_table, bucket_count.value(), nullptr);
		memdelete_arr(buckets);
		buckets = new_hash_table;
		_bucket_count = bucket_count;
		for (Element *element = first; element; element = element->_next) {
			element->chain = std::exchange(_bucket(element->_hash), element);
		}
		return true;
	}

	template <typename... Args>
	Element *_create(uint32_t p_hash, const K &p_key, const Args &...p_args) {
		if (elements.count() == _bucket_count.value()) {
			// Without memory for more buckets the map goes on with longer chains.
			const bool rehashed = _rehash(elements.count() + 1);
			CRASH_IF(!rehashed && !buckets);
		}
		Element *e = elements.create(p_hash, p_key, p_args...);
		CRASH_IF(!e, "Out of memory.");
		e->chain = std::exchange(_bucket(p_hash), e);
		e->_prev = last;
		(last ? last->_next : first) = e;
		last = e;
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
			for (const Element *element = p_from.first; element; element = element->_next) {
				_create(element->_hash, element->item.key, element->item.value);
			}
		}
		return *this;
	}
	HashMap &operator=(HashMap &&p_from) noexcept {
		swap(p_from);
		return *this;
	}
	void swap(HashMap &p_map) {
		SWAP(buckets, p_map.buckets);
		SWAP(first, p_map.first);
		SWAP(last, p_map.last);
		elements.swap(p_map.elements);
		SWAP(_bucket_count, p_map._bucket_count);
	}

	int size() const { return int(elements.count()); }
	bool empty() const { return !first; }

	Element *front() { return first; }
	const Element *front() const { return first; }
	Element *back() { return last; }
	const Element *back() const { return last; }
	auto begin() { return ElementIterator<Element>(first); }
	auto end() { return ElementIterator<Element>(); }
	auto begin() const { return ElementIterator<const Element>(first); }
	auto end() const { return ElementIterator<const Element>(); }

	// Null when there is none.
	Element *find(const K &p_key) { return _find(p_key); }
	const Element *find(const K &p_key) const { return _find(p_key); }
	bool has(const K &p_key) const { return _find(p_key) != nullptr; }
	V *getptr(const K &p_key) {
		Element *element = _find(p_key);
		return element ? &element->item.value : nullptr;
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
		return (element ? element : _create(hash, p_key))->item.value;
	}

	// Replaces the value of a key that is there; the key keeps its place in the order.
	Element *set(const K &p_key, const V &p_value) {
		const uint32_t hash = Hasher::hash(p_key);
		if (Element *element = _find_hashed(p_key, hash)) {
			element->item.value = p_value;
			return element;
		}
		return _create(hash, p_key, p_value);
	}
	Element *insert(const K &p_key, const V &p_value) { return set(p_key, p_value); }

	void erase(Element *p_element) {
		FAIL_NULL(p_element);
		Element **link = &_bucket(p_element->_hash);
		while (*link != p_element) {
			link = &(*link)->chain;
		}
		*link = p_element->chain;
		(p_element->_prev ? p_element->_prev->_next : first) = p_element->_next;
		(p_element->_next ? p_element->_next->_prev : last) = p_element->_prev;
		elements.destroy(p_element);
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
			for (Element *element = first; element;) {
				std::exchange(element, element->_next)->~Element();
			}
		}
		elements.free_blocks();
		first = last = nullptr;
		memdelete_arr(std::exchange(buckets, nullptr));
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
		const Element *element = first;
		if (p_key) {
			const Element *e = _find(*p_key);
			FAIL_IF_V(!e, nullptr, "Invalid key supplied.");
			element = e->_next;
		}
		return element ? &element->item.key : nullptr;
	}

	void get_key_list(List<K> *r_keys) const {
		for (const Element *element = first; element; element = element->_next) {
			r_keys->push_back(element->item.key);
		}
	}
};
