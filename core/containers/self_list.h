// Intrusive list: the link lies inside the object that is listed, so joining and leaving take constant time and no memory.
// Lists of things to update are made of it.
//
//	class Thing { SelfList<Thing> dirty_item{ this }; };
//	SelfList<Thing>::List dirty_things;
//	dirty_things.add(&thing->dirty_item);
//	while (SelfList<Thing> *item = dirty_things.first()) { ... dirty_things.remove(item); }
//
// A link that is destroyed leaves its list. The list must be empty when it is destroyed.
#pragma once

#include "core/base/error_macros.h"

template <typename T>
class SelfList {
public:
	class List {
		SelfList *_first = nullptr;
		SelfList *_last = nullptr;

	public:
		List() = default;
		List(const List &) = delete;
		List &operator=(const List &) = delete;
		~List() { FAIL_IF(_first != 0); }

		SelfList *first() { return _first; }
		const SelfList *first() const { return _first; }
		SelfList *last() { return _last; }
		const SelfList *last() const { return _last; }

		// At the front.
		void add(SelfList *p_elem) {
			FAIL_IF(p_elem->_root);
			p_elem->_root = this;
			p_elem->_next = _first;
			(_first ? _first->_prev : _last) = p_elem;
			_first = p_elem;
		}
		void add_last(SelfList *p_elem) {
			FAIL_IF(p_elem->_root);
			p_elem->_root = this;
			p_elem->_prev = _last;
			(_last ? _last->_next : _first) = p_elem;
			_last = p_elem;
		}
		void remove(SelfList *p_elem) {
			FAIL_IF(p_elem->_root != this);
			(p_elem->_prev ? p_elem->_prev->_next : _first) = p_elem->_next;
			(p_elem->_next ? p_elem->_next->_prev : _last) = p_elem->_prev;
			p_elem->_next = p_elem->_prev = nullptr;
			p_elem->_root = nullptr;
		}
		void clear() {
			while (_first) {
				remove(_first);
			}
		}
	};

private:
	List *_root = nullptr;
	T *_self;
	SelfList *_next = nullptr;
	SelfList *_prev = nullptr;

public:
	explicit SelfList(T *p_self) : _self(p_self) {}
	SelfList(const SelfList &) = delete;
	SelfList &operator=(const SelfList &) = delete;
	~SelfList() { remove_from_list(); }

	bool in_list() const { return _root != nullptr; }
	void remove_from_list() {
		if (_root) {
			_root->remove(this);
		}
	}
	T *self() const { return _self; }
	SelfList *next() { return _next; }
	const SelfList *next() const { return _next; }
	SelfList *prev() { return _prev; }
	const SelfList *prev() const { return _prev; }
};
