/*
 * Implements an array whose copies share one counted body, so a change made through one copy shows
 * in all; `slice` and `duplicate` make new bodies. Elements taken from the front leave a gap of
 * free_in_front unused places, which indexes, `size` and `begin` leave out. What works on the
 * vector itself calls _close_gap first. Code that can run scripts, by releasing elements or by
 * custom comparison, works on values held outside the array until the array is whole.
 */
#include "core/variant/array.h"

#include "core/object/object.h"
#include "core/variant/value_depth.h"

// Which of two elements comes first; elements that can't be compared count as equal.
struct VariantLess {
	bool operator()(const Variant &p_a, const Variant &p_b) const {
		Variant result;
		bool valid;
		Variant::evaluate(Variant::OP_LESS, p_a, p_b, result, valid);
		return valid && result;
	}
};

// Keeps only a reference to the method name, so it must not outlive the call it is made for. A
// call that fails counts as "not less".
struct VariantLessCustom {
	Object *object;
	const StringName &method;

	bool operator()(const Variant &p_a, const Variant &p_b) const {
		const Variant *args[] = { &p_a, &p_b };
		Variant::CallError error;
		const Variant result = object->call(method, args, 2, error);
		return error.error == Variant::CallError::CALL_OK && result;
	}
};

Array::Array() : _p(memnew(Body)) {}

Array::Array(const Array &p_from) : _p(p_from._p) { _p->refcount.ref(); }

Array::Array(std::initializer_list<Variant> p_values) : Array() { _p->elements = Vector<Variant>(p_values); }

Array::Array(const Vector<Variant> &p_elements) : Array() { _p->elements = p_elements; }

Array::~Array() {
	if (_p->refcount.unref()) {
		delete_nested(_p);
	}
}

Array &Array::operator=(const Array &p_from) {
	if (_p != p_from._p) {
		// The new body is counted before the old one is let go. The old one is released by `copy`
		// after the swap, when this array is already complete.
		Array copy(p_from);
		SWAP(_p, copy._p);
	}
	return *this;
}

// For what counts places from the start of the storage.
Vector<Variant> &Array::_close_gap() {
	if (_p->free_in_front > 0) {
		Variant *const storage = _p->elements.ptrw();
		// With a gap of 2, [-, -, c, d] becomes [c, d] and two leftovers, which the resize to 4 -
		// 2 cuts off. The gap is set to 0 in the same step, before the vector shrinks.
		std::move(storage + _p->free_in_front, storage + _p->elements.size(), storage);
		_p->elements.resize(_p->elements.size() - std::exchange(_p->free_in_front, 0));
	}
	return _p->elements;
}

Vector<Variant> Array::get_elements() const { return _p->free_in_front > 0 ? _p->elements.subarray(_p->free_in_front, -1) : _p->elements; }

void Array::set(int p_index, const Variant &p_value) {
	CRASH_INDEX(p_index, size());
	_p->elements.set(_p->free_in_front + p_index, p_value);
}

const Variant &Array::get(int p_index) const { return operator[](p_index); }

// Releasing an element may run code that changes this very array. So whatever leaves it is taken out first and released when
// the array is whole again.

Error Array::resize(int p_size) {
	Vector<Variant> released;
	Vector<Variant> &elements = _close_gap();
	// From 5 elements to 3, `cut` is 2 and the last two are moved out. A negative size moves
	// nothing and is left to the vector to refuse. If there is no memory for `released`, the
	// resize below releases the elements itself.
	const int cut = p_size < 0 ? 0 : size() - p_size;
	if (cut > 0 && released.resize(cut) == OK) {
		Variant *first = elements.ptrw() + size() - cut;
		for (int i = 0; i < cut; ++i) {
			released.write[i] = std::move(first[i]);
		}
	}
	return elements.resize(p_size);
}

void Array::clear() {
	// Reset together with the storage: a gap left over an empty vector would make the size
	// negative.
	_p->free_in_front = 0;
	const Vector<Variant> released = std::move(_p->elements);
}

void Array::push_front(const Variant &p_value) { insert(0, p_value); }

// get_elements returns a vector by value, so an array can also be appended to itself.
void Array::append_array(const Array &p_array) { _close_gap().append_array(p_array.get_elements()); }

void Array::insert(int p_position, const Variant &p_value) { _close_gap().insert(p_position, p_value); }

void Array::remove(int p_position) {
	Variant released;
	Vector<Variant> &elements = _close_gap();
	// A position outside the array moves nothing and is passed on to the vector's own check.
	if (p_position >= 0 && p_position < size()) {
		released = std::move(elements.write[p_position]);
	}
	elements.remove(p_position);
}

// Removes only the first match.
void Array::erase(const Variant &p_value) {
	const int index = find(p_value);
	if (index >= 0) {
		remove(index);
	}
}

#define FAIL_IF_EMPTY(m_array)                                                                                                             \
	FAIL_AS_V("Condition \"_p->array.size() == 0\" is true. Returned: Variant()", (m_array).empty(), Variant(),                            \
			"Can't take value from empty array.")

Variant Array::front() const {
	FAIL_IF_EMPTY(*this);
	return *begin();
}

Variant Array::back() const {
	FAIL_IF_EMPTY(*this);
	return end()[-1];
}

Variant Array::pop_front() {
	// Unlike `front` and `back`, taking from an empty array gives nil without an error.
	if (empty()) {
		return Variant();
	}
	Variant element = std::move(operator[](0));
	// The gap closes once it is larger than what remains, so each closing moves fewer elements
	// than were taken since the last. Of 4 elements, the third removal leaves a gap of 3 and one
	// element, and that one moves.
	if (++_p->free_in_front > size()) {
		_close_gap();
	}
	return element;
}

Variant Array::pop_back() {
	if (empty()) {
		return Variant();
	}
	Variant element = std::move(operator[](size() - 1));
	_p->elements.resize(_p->elements.size() - 1);
	// Taking from the back shrinks the rest, so the gap can become the larger part here as well.
	if (_p->free_in_front > size()) {
		_close_gap();
	}
	return element;
}

int Array::find(const Variant &p_value, int p_from) const {
	// A negative start finds nothing; it does not count from the end as in `rfind`.
	for (int i = p_from; i >= 0 && i < size(); ++i) {
		if (begin()[i] == p_value) {
			return i;
		}
	}
	return -1;
}

int Array::find_last(const Variant &p_value) const { return rfind(p_value); }

int Array::rfind(const Variant &p_value, int p_from) const {
	// Negative starts count from the end, and those still outside begin at the last element: for
	// size 3, -2 starts at 1, while 7 and -5 start at 2. An empty array gives -1.
	int i = p_from < 0 ? size() + p_from : p_from;
	if (i < 0 || i >= size()) {
		i = size() - 1;
	}
	while (i >= 0 && !(begin()[i] == p_value)) {
		--i;
	}
	return i;
}

int Array::count(const Variant &p_value) const {
	int amount = 0;
	for (const Variant &element : *this) {
		amount += element == p_value;
	}
	return amount;
}

bool Array::has(const Variant &p_value) const { return find(p_value) >= 0; }

// Gives the place where the value can be inserted, from 0 to the count, not whether it was found.
// The elements must be sorted by the same comparison. For 3 in [1, 3, 3, 5] it is 1 with p_before,
// ahead of the equal ones, and 3 without, behind them.
template <typename Less>
static int _bisect(const Variant *p_elements, int p_count, const Variant &p_value, bool p_before, const Less &p_less) {
	int lo = 0;
	int hi = p_count;
	while (lo < hi) {
		const int mid = lo + (hi - lo) / 2;
		// True when the place lies behind `mid`: then `lo` becomes mid + 1, otherwise `hi` becomes
		// mid, so the range shrinks at each step.
		const bool is_after = p_before ? p_less(p_elements[mid], p_value) : !p_less(p_value, p_elements[mid]);
		(is_after ? lo : hi) = mid + is_after;
	}
	return lo;
}

int Array::bsearch(const Variant &p_value, bool p_before) const { return _bisect(begin(), size(), p_value, p_before, VariantLess()); }

// The methods that compare are script code, which may change this array or drop it. They get elements that only the call holds.

int Array::bsearch_custom(const Variant &p_value, Object *p_obj, const StringName &p_method, bool p_before) const {
	FAIL_NULL_V(p_obj, 0);
	const Vector<Variant> elements = get_elements();
	// The value is copied as well, since it may be an element of the array that the script
	// changes.
	return _bisect(elements.ptr(), elements.size(), Variant(p_value), p_before, VariantLessCustom{ p_obj, p_method });
}

Array &Array::sort() {
	_close_gap().sort_custom<VariantLess>();
	return *this;
}

Array &Array::sort_custom(Object *p_obj, const StringName &p_method) {
	FAIL_NULL_V(p_obj, *this);
	// Holds the body while scripts run, even if this array is given another one meanwhile.
	const Array kept = *this;
	Vector<Variant> elements = get_elements();
	elements.sort_custom(VariantLessCustom{ p_obj, p_method });
	// The sorted elements replace whatever the script did to the body during the sort. The
	// replaced ones end with `elements`, while `kept` still holds the body.
	kept._p->free_in_front = 0;
	SWAP(kept._p->elements, elements);
	return *this;
}

Array &Array::invert() {
	_close_gap().invert();
	return *this;
}

void Array::shuffle() {
	if (size() < 2) {
		return;
	}
	Variant *elements = _close_gap().ptrw();
	for (int i = size() - 1; i >= 1; --i) {
		// The range includes i itself, so an element can stay where it is.
		SWAP(elements[Math::rand() % uint32_t(i + 1)], elements[i]);
	}
}

// The first element that no other one beats; nil when two can't be compared.
static Variant _find_extreme(const Array &p_array, Variant::Operator p_beats) {
	const Variant *best = p_array.begin();
	for (const Variant &element : p_array) {
		Variant beats;
		bool valid;
		Variant::evaluate(p_beats, element, *best, beats, valid);
		// The first element is compared with itself; that this may be impossible is no reason to
		// give up. On a tie the earlier element stays.
		if (!valid && &element != best) {
			return Variant();
		}
		if (valid && beats) {
			best = &element;
		}
	}
	return best ? *best : Variant();
}

Variant Array::max() const { return _find_extreme(*this, Variant::OP_GREATER); }

Variant Array::min() const { return _find_extreme(*this, Variant::OP_LESS); }

// The end is inclusive and -1 is the last index, so this takes everything.
Array Array::duplicate(bool p_deep) const { return slice(0, -1, 1, p_deep); }

// For size 4, -1 gives 3, 9 gives 3 and -7 gives 0. The array must not be empty; `slice` returns
// before that.
int Array::_clamp_slice_index(int64_t p_index) const {
	const int64_t index = CLAMP<int64_t>(p_index, -size(), size() - 1);
	return int(index < 0 ? index + size() : index);
}

Array Array::slice(int p_begin, int p_end, int p_step, bool p_deep) const {
	Array new_arr;
	FAIL_IF_V(p_step == 0, new_arr, "Array slice step size cannot be zero.");
	// Clamping would pull a range that lies wholly outside onto an end element, so such ranges are
	// sorted out first. With a negative step the two ends change roles.
	const int low = p_step > 0 ? p_end : p_begin, high = p_step > 0 ? p_begin : p_end;
	if (empty() || high >= size() || low < -size()) {
		return new_arr;
	}
	const ValueDepth depth;
	// What lies too deep stays shared.
	const bool is_deep = p_deep && !depth.is_exceeded();

	const int64_t begin = _clamp_slice_index(p_begin);
	// Both ends count. For size 5, slice(0, -1, 2) gives (4 - 0 + 2) / 2 = 3 elements: 0, 2 and 4.
	// A step that leads away from the end gives 0 or less, and the result is empty.
	const int64_t count = (_clamp_slice_index(p_end) - begin + p_step) / p_step;
	if (count > 0 && new_arr.resize(int(count)) == OK) {
		Variant *copies = new_arr._p->elements.ptrw();
		for (int64_t i = 0; i < count; ++i) {
			const Variant &element = operator[](int(begin + i * p_step));
			copies[i] = is_deep ? element.duplicate(true) : element;
		}
	}
	return new_arr;
}

uint32_t Array::hash() const {
	uint32_t hash = hash_djb2_one_32(0);
	const ValueDepth depth;
	// An array that lies too deep adds only the start value, so hashing one that holds itself
	// comes to an end.
	if (!depth.is_exceeded()) {
		for (const Variant &element : *this) {
			hash = hash_djb2_one_32(element.hash(), hash);
		}
	}
	return hash;
}

const void *Array::id() const { return _p->elements.ptr(); }

bool Array::operator==(const Array &p_array) const {
	const ValueDepth depth;
	// Too deep counts as unequal. The sizes are compared first because std::equal is given no end
	// for the second array.
	return !depth.is_exceeded() && size() == p_array.size() && std::equal(begin(), end(), p_array.begin());
}
