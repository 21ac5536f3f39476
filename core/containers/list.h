// Doubly linked list whose elements never move: a pointer to an `Element` is good until that element is erased, and serves to
// erase, move or insert next to it.
//
//	for (const String &name : names) ...
//	for (List<String>::Element *E = names.front(); E; E = E->next()) ...
#pragma once

#include "core/base/memory.h"
#include "core/containers/element_iterator.h"
#include "core/containers/sort_array.h"

#include <initializer_list>

// Keeps values in separately allocated nodes chained both ways. The ends and the count sit in a
// small block of their own, which the first insertion allocates and each node points back to, so a
// node can be checked against its owner and can leave the list by itself. Insertions share one
// path that allocates, links and counts; moving, inverting and sorting only rewire nodes and leave
// the count alone. Erasing through the list frees the block once it is empty, so code here must
// expect a null block.
template <typename T, typename A = DefaultAllocator>
class List {
	struct _Data;

public:
	class Element {
		friend class List;

		T _value;
		Element *_next = nullptr;
		Element *_prev = nullptr;
		// Tells which list the element is in.
		_Data *data = nullptr;

	public:
		explicit Element(const T &p_value) : _value(p_value) {}
		explicit Element(T &&p_value) : _value(std::move(p_value)) {}

		T &get() { return _value; }
		const T &get() const { return _value; }
		void set(const T &p_value) { _value = p_value; }
		Element *next() { return _next; }
		const Element *next() const { return _next; }
		Element *prev() { return _prev; }
		const Element *prev() const { return _prev; }
		// The element can't reach the list's own pointer to the shared block, so the block stays
		// behind, with a count of 0, when this was the last element. The element itself is gone on
		// return.
		void erase() { data->erase(this); }

		T &_get_item() { return _value; }
		const T &_get_item() const { return _value; }
	};

private:
	// Exists while the list has elements, or has had one that erased itself.
	struct _Data {
		Element *first = nullptr;
		Element *last = nullptr;
		int size_cache = 0;

		// Overwrites the links of p_I without mending its old neighbours, so those must be settled
		// before. p_prev and p_next must be adjacent; a null one makes p_I that end of the list.
		// Counting is left to the caller.
		void link(Element *p_I, Element *p_prev, Element *p_next) {
			p_I->data = this;
			p_I->_prev = p_prev;
			p_I->_next = p_next;
			(p_prev ? p_prev->_next : first) = p_I;
			(p_next ? p_next->_prev : last) = p_I;
		}

		// Closes the gap around p_I but leaves its own pointers and the count as they were:
		// `erase()` lowers the count, while the move methods link the element again at once.
		void unlink(const Element *p_I) {
			(p_I->_prev ? p_I->_prev->_next : first) = p_I->_next;
			(p_I->_next ? p_I->_next->_prev : last) = p_I->_prev;
		}

		bool erase(const Element *p_I) {
			FAIL_IF_V(!p_I, false);
			// Turns away an element of another list before any pointer changes.
			FAIL_IF_V(p_I->data != this, false);
			unlink(p_I);
			--size_cache;
			memdelete_allocator<A>(const_cast<Element *>(p_I));
			return true;
		}
	};

	_Data *_data = nullptr;

	template <typename V>
	Element *_insert(V &&p_value, Element *p_prev, Element *p_next) {
		if (!_data) {
			_data = memnew_allocator<_Data, A>();
		}
		Element *element = memnew_allocator<Element, A>(std::forward<V>(p_value));
		_data->link(element, p_prev, p_next);
		++_data->size_cache;
		return element;
	}

	// Null for an empty list, which `_insert()` takes as no neighbour, so that the first element
	// becomes both ends.
	Element *_last() const { return _data ? _data->last : nullptr; }

	template <typename C>
	struct AuxiliaryComparator {
		[[no_unique_address]] C compare;
		bool operator()(const Element *p_a, const Element *p_b) const { return compare(p_a->_value, p_b->_value); }
	};

public:
	List() = default;
	List(const List &p_list) { *this = p_list; }
	List(List &&p_list) noexcept : _data(std::exchange(p_list._data, nullptr)) {}
	List(std::initializer_list<T> p_values) {
		for (const T &value : p_values) {
			push_back(value);
		}
	}
	~List() { clear(); }

	List &operator=(const List &p_list) {
		if (this != &p_list) {
			clear();
			for (const T &value : p_list) {
				push_back(value);
			}
		}
		return *this;
	}
	List &operator=(List &&p_list) noexcept {
		// The old elements go to p_list and live until it is destroyed or changed.
		swap(p_list);
		return *this;
	}
	void swap(List &p_list) { SWAP(_data, p_list._data); }

	int size() const { return _data ? _data->size_cache : 0; }
	bool empty() const { return size() == 0; }
	Element *front() { return _data ? _data->first : nullptr; }
	const Element *front() const { return _data ? _data->first : nullptr; }
	Element *back() { return _last(); }
	const Element *back() const { return _last(); }

	auto begin() { return ElementIterator<Element>(front()); }
	auto end() { return ElementIterator<Element>(); }
	auto begin() const { return ElementIterator<const Element>(front()); }
	auto end() const { return ElementIterator<const Element>(); }

	Element *push_back(const T &p_value) { return _insert(p_value, _last(), nullptr); }
	Element *push_back(T &&p_value) { return _insert(std::move(p_value), _last(), nullptr); }
	Element *push_front(const T &p_value) { return _insert(p_value, nullptr, front()); }
	Element *push_front(T &&p_value) { return _insert(std::move(p_value), nullptr, front()); }
	void pop_back() {
		if (Element *element = back()) {
			erase(element);
		}
	}
	void pop_front() {
		if (Element *element = front()) {
			erase(element);
		}
	}

	// A null element stands for the end of the list.
	Element *insert_after(Element *p_element, const T &p_value) {
		CRASH_IF(p_element && (!_data || p_element->data != _data));
		return p_element ? _insert(p_value, p_element, p_element->_next) : push_back(p_value);
	}

	bool erase(const Element *p_I) {
		// Without a block the list owns nothing, so a null and an element of another list both
		// fail here, before the block is used.
		if (!_data) {
			FAIL_IF_V(!p_I, false);
			FAIL_IF_V(p_I->data != _data, false);
		}
		const bool erased = _data->erase(p_I);
		if (_data->size_cache == 0) {
			memdelete_allocator<A>(std::exchange(_data, nullptr));
		}
		return erased;
	}
	// Erases the first element with this value.
	bool erase(const T &p_value) {
		// p_value may be a reference into the element itself; it isn't read again after the
		// search.
		Element *element = find(p_value);
		return element && erase(element);
	}
	void clear() {
		while (Element *element = front()) {
			erase(element);
		}
		// The block is still there only if the last elements erased themselves; otherwise the
		// final erase in the loop has taken it.
		memdelete_allocator<A>(std::exchange(_data, nullptr));
	}

	template <typename V>
	Element *find(const V &p_val) {
		Element *element = front();
		while (element && !(element->_value == p_val)) {
			element = element->_next;
		}
		return element;
	}
	template <typename V>
	const Element *find(const V &p_val) const {
		return const_cast<List *>(this)->find(p_val);
	}
	template <typename V>
	bool has(const V &p_val) const {
		return find(p_val) != nullptr;
	}

	// Walks from the front.
	T &operator[](int p_index) {
		CRASH_INDEX(p_index, size());
		Element *element = front();
		while (p_index-- > 0) {
			element = element->_next;
		}
		return element->_value;
	}
	const T &operator[](int p_index) const { return const_cast<List &>(*this)[p_index]; }

	void move_to_back(Element *p_I) {
		FAIL_IF(p_I->data != _data);
		// An element without a successor is at the back already.
		if (p_I->_next) {
			_data->unlink(p_I);
			_data->link(p_I, _data->last, nullptr);
		}
	}
	void move_to_front(Element *p_I) {
		FAIL_IF(p_I->data != _data);
		if (p_I->_prev) {
			_data->unlink(p_I);
			_data->link(p_I, nullptr, _data->first);
		}
	}

	void invert() {
		// After the swap `_prev` holds the old successor, so following it walks on towards the old
		// end.
		for (Element *element = front(); element; element = element->_prev) {
			SWAP(element->_next, element->_prev);
		}
		if (_data) {
			SWAP(_data->first, _data->last);
		}
	}

	void sort() { sort_custom<Comparator<T>>(); }

	// Relinks the elements; none of them moves.
	template <typename C>
	void sort_custom(const C &p_comparator = C()) {
		const int count = size();
		if (count < 2) {
			return;
		}
		Element **elements = memnew_arr(Element *, count);
		// Nothing has been relinked yet, so the list keeps its old order when there is no memory.
		FAIL_NULL(elements);
		Element **end = elements;
		for (Element *element = front(); element; element = element->_next) {
			*end++ = element;
		}
		SortArray<Element *, AuxiliaryComparator<C>>{ { p_comparator } }.sort(elements, count);
		// With the ends cleared, each link appends to a new chain and overwrites the stale
		// pointers of its element: when c, a, b is sorted, a becomes both ends, b follows a, then
		// c follows b. The count stays right throughout.
		_data->first = _data->last = nullptr;
		for (int i = 0; i < count; ++i) {
			_data->link(elements[i], _data->last, nullptr);
		}
		memdelete_arr(elements);
	}
};
