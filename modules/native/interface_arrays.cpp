/*
 * Fills the slots for arrays in the core tables with thin wrappers around `Array`. `fill_arrays`
 * is the way in: three helpers serve the first table, for making arrays, for their elements and
 * for searching and sorting, and the slots of later versions follow. Where a member function fits
 * as it is, `method` wraps it; lambdas stand where an index has to be checked first or the
 * arguments are passed on by hand.
 */
#include "modules/native/interface.h"
#include "modules/native/value_adapters.h"

// One template serves all pool types: the pool is put into a `Variant`, whose conversion to
// `Array` then makes the elements.
template <typename T>
static constexpr auto from_pool = constructor([](const PoolVector<T> &p_array) -> Array { return Variant(p_array); });

// Null, after a report, for an index out of range.
static const Variant *get_element(const Array &p_array, int p_index) {
	const auto size = [&] { return p_array.size(); };
	LEAVE_IF_OUTSIDE(p_index, size(), true, return nullptr);
	// The address leads into the array's own storage, so it must not be kept beyond a change of
	// the array's size.
	return &p_array[p_index];
}

// Checks through the constant version, then asks the changeable array for the address, so no
// `const` is cast away. Index 3 in an array of three elements gives null.
static Variant *change_element(Array &r_array, int p_index) { return get_element(r_array, p_index) ? &r_array[p_index] : nullptr; }

static void fill_constructors(quenra_core_api_1_0 &r_core) {
	r_core.quenra_array_new = construct<Array>;
	r_core.quenra_array_new_copy = constructor([](const Array &p_array) { return p_array; });
	r_core.quenra_array_new_pool_color_array = from_pool<Color>;
	r_core.quenra_array_new_pool_vector3_array = from_pool<Vector3>;
	r_core.quenra_array_new_pool_vector2_array = from_pool<Vector2>;
	r_core.quenra_array_new_pool_string_array = from_pool<String>;
	r_core.quenra_array_new_pool_real_array = from_pool<real_t>;
	r_core.quenra_array_new_pool_int_array = from_pool<int>;
	r_core.quenra_array_new_pool_byte_array = from_pool<uint8_t>;
	r_core.quenra_array_destroy = destructor<Array>;
}

static void fill_elements(quenra_core_api_1_0 &r_core) {
	r_core.quenra_array_set = from([](Array &r_array, int p_index, const Variant &p_value) {
		// An index out of range leaves the array as it was; it does not grow.
		if (Variant *element = change_element(r_array, p_index)) {
			*element = p_value;
		}
	});
	r_core.quenra_array_get = from([](const Array &p_array, int p_index) {
		const Variant *element = get_element(p_array, p_index);
		// A value has to be returned, so an index out of range gives an empty `Variant`. From the
		// result alone, a library cannot tell this from an empty element.
		return element ? *element : Variant();
	});
	// Here the library gets the element's address itself, and null for an index out of range, so
	// it has to test the result before it writes.
	r_core.quenra_array_operator_index = from([](Array &r_array, int p_index) { return change_element(r_array, p_index); });
	r_core.quenra_array_operator_index_const = from([](const Array &p_array, int p_index) { return get_element(p_array, p_index); });
	// Two names for one operation, so both slots get the same function.
	r_core.quenra_array_append = r_core.quenra_array_push_back = method<&Array::push_back>;
	r_core.quenra_array_push_front = method<&Array::push_front>;
	r_core.quenra_array_insert = method<&Array::insert>;
	r_core.quenra_array_remove = method<&Array::remove>;
	r_core.quenra_array_erase = method<&Array::erase>;
	r_core.quenra_array_clear = method<&Array::clear>;
	r_core.quenra_array_resize = method<&Array::resize>;
	r_core.quenra_array_size = method<&Array::size>;
	r_core.quenra_array_empty = method<&Array::empty>;
	r_core.quenra_array_front = method<&Array::front>;
	r_core.quenra_array_back = method<&Array::back>;
	r_core.quenra_array_pop_front = method<&Array::pop_front>;
	r_core.quenra_array_pop_back = method<&Array::pop_back>;
}

static void fill_order(quenra_core_api_1_0 &r_core) {
	r_core.quenra_array_count = method<&Array::count>;
	r_core.quenra_array_find = method<&Array::find>;
	r_core.quenra_array_find_last = method<&Array::find_last>;
	r_core.quenra_array_rfind = method<&Array::rfind>;
	r_core.quenra_array_has = method<&Array::has>;
	r_core.quenra_array_hash = method<&Array::hash>;
	r_core.quenra_array_invert = method<&Array::invert>;
	r_core.quenra_array_sort = method<&Array::sort>;
	// The lambda fixes the C signature to an object and a `String`; any conversion that
	// `sort_custom` needs happens in the call.
	r_core.quenra_array_sort_custom =
			from([](Array &r_array, Object *p_object, const String &p_method) { r_array.sort_custom(p_object, p_method); });
	r_core.quenra_array_bsearch = method<&Array::bsearch>;
	r_core.quenra_array_bsearch_custom =
			from([](const Array &p_array, const Variant &p_value, Object *p_object, const String &p_method, bool p_before) {
				return p_array.bsearch_custom(p_value, p_object, p_method, p_before);
			});
}

void fill_arrays(NativeInterface &r_interface) {
	fill_constructors(r_interface.core);
	fill_elements(r_interface.core);
	fill_order(r_interface.core);
	// The first table has a fixed number of slots, checked in `interface.cpp`, so later functions
	// go into the tables of later versions.
	r_interface.core_1_1.quenra_array_duplicate = method<&Array::duplicate>;
	r_interface.core_1_1.quenra_array_max = method<&Array::max>;
	r_interface.core_1_1.quenra_array_min = method<&Array::min>;
	r_interface.core_1_1.quenra_array_shuffle = method<&Array::shuffle>;
	r_interface.core_1_2.quenra_array_slice = method<&Array::slice>;
}
