// A shared list of `Variant`s. Copies of the handle see the same elements; `duplicate` makes a list of its own. Not safe for
// two threads at once.
#pragma once

#include "core/base/error_list.h"
#include "core/base/typedefs.h"

#include <initializer_list>

class Object;
class StringName;
class Variant;
template <typename T>
class Vector;

class Array {
	struct Body;
	// Never null.
	Body *_p;

	Vector<Variant> &_close_gap();
	int _clamp_slice_index(int64_t p_index) const;

public:
	Array();
	Array(const Array &p_from);
	// Compilers differ on one element that is itself an `Array`: some copy it instead. Use `push_back` for that.
	Array(std::initializer_list<Variant> p_values);
	// Shares the elements until either is changed.
	explicit Array(const Vector<Variant> &p_elements);
	~Array();
	Array &operator=(const Array &p_from);
	Array &operator=(Array &&p_from) noexcept {
		SWAP(_p, p_from._p);
		return *this;
	}

	int size() const;
	bool empty() const;
	Variant &operator[](int p_index);
	const Variant &operator[](int p_index) const;
	void set(int p_index, const Variant &p_value);
	const Variant &get(int p_index) const;

	// Shares the elements, so they stay as they are whatever happens to the array.
	Vector<Variant> get_elements() const;
	const Variant *begin() const;
	const Variant *end() const;

	Error resize(int p_size);
	void clear();
	void push_back(const Variant &p_value);
	void append(const Variant &p_value) { push_back(p_value); }
	void push_front(const Variant &p_value);
	void append_array(const Array &p_array);
	void insert(int p_position, const Variant &p_value);
	void remove(int p_position);
	void erase(const Variant &p_value);
	Variant front() const;
	Variant back() const;
	Variant pop_front();
	Variant pop_back();

	int find(const Variant &p_value, int p_from = 0) const;
	int find_last(const Variant &p_value) const;
	int rfind(const Variant &p_value, int p_from = -1) const;
	int count(const Variant &p_value) const;
	bool has(const Variant &p_value) const;
	int bsearch(const Variant &p_value, bool p_before = true) const;
	int bsearch_custom(const Variant &p_value, Object *p_object, const StringName &p_method, bool p_before = true) const;

	Array &sort();
	Array &sort_custom(Object *p_object, const StringName &p_method);
	Array &invert();
	void shuffle();
	Variant max() const;
	Variant min() const;

	Array duplicate(bool p_deep = false) const;
	// Both ends are inclusive; negative indices count from the end.
	Array slice(int p_begin, int p_end, int p_step = 1, bool p_deep = false) const;

	uint32_t hash() const;
	// Identity of the elements' storage, null while there are none.
	const void *id() const;
	// Equal elements, element by element.
	bool operator==(const Array &p_array) const;
};
