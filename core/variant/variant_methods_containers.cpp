// Arrays, dictionaries, node paths and RIDs.
#include "core/variant/variant_call.h"

// The tables are constant-initialized, so they are complete before any constructor of a global
// object runs. The empty entry closes a table: new methods go in front of it.
constinit const _VariantCall::FuncData _VariantCall::rid_methods[] = {
	METHOD(RID, get_id),
	{},
};

// The first braces name the arguments in their order. Methods without arguments, such as
// `is_absolute`, have none.
constinit const _VariantCall::FuncData _VariantCall::node_path_methods[] = {
	METHOD(NodePath, is_absolute),
	METHOD(NodePath, get_name_count),
	METHOD(NodePath, get_name, { "idx" }),
	METHOD(NodePath, get_subname_count),
	METHOD(NodePath, get_subname, { "idx" }),
	METHOD(NodePath, get_concatenated_subnames),
	METHOD(NodePath, get_as_property_path),
	METHOD(NodePath, is_empty),
	{},
};

// The second braces hold default values and belong to the last arguments: `get` can be called with
// a key alone, and `duplicate` is shallow unless asked otherwise.
constinit const _VariantCall::FuncData _VariantCall::dictionary_methods[] = {
	METHOD(Dictionary, size),
	METHOD(Dictionary, empty),
	METHOD(Dictionary, clear),
	METHOD(Dictionary, has, { "key" }),
	METHOD(Dictionary, has_all, { "keys" }),
	METHOD(Dictionary, erase, { "key" }),
	METHOD(Dictionary, hash),
	METHOD(Dictionary, keys),
	METHOD(Dictionary, values),
	METHOD(Dictionary, duplicate, { "deep" }, { false }),
	METHOD(Dictionary, get, { "key", "default" }, { nullptr }),
	{},
};

// The comparing method may do anything, even assign to the variable that holds the array: these two work on a handle of their own.
static void sort_custom(Array p_array, Object *p_object, const StringName &p_function) { p_array.sort_custom(p_object, p_function); }
// Taking the array by value is what makes the handle. With a reference the search would run on the
// caller's variable, which the comparing method may overwrite meanwhile.
static int bsearch_custom(Array p_array, const Variant &p_value, Object *p_object, const StringName &p_function, bool p_before) {
	return p_array.bsearch_custom(p_value, p_object, p_function, p_before);
}

// The lambdas around `resize`, `sort` and `invert` return nothing, whatever the array's own method
// gives back. In `slice` the two defaults fall to `step` and `deep`, so `begin` and `end` must be
// passed.
constinit const _VariantCall::FuncData _VariantCall::array_methods[] = {
	METHOD(Array, size),
	METHOD(Array, empty),
	METHOD(Array, clear),
	METHOD(Array, hash),
	METHOD(Array, push_back, { "value" }),
	METHOD(Array, push_front, { "value" }),
	METHOD(Array, append, { "value" }),
	METHOD(Array, append_array, { "array" }),
	method("resize", [](Array &array, int size) { array.resize(size); }, { "size" }),
	METHOD(Array, insert, { "position", "value" }),
	METHOD(Array, remove, { "position" }),
	METHOD(Array, erase, { "value" }),
	METHOD(Array, front),
	METHOD(Array, back),
	METHOD(Array, find, { "what", "from" }, { 0 }),
	METHOD(Array, rfind, { "what", "from" }, { -1 }),
	METHOD(Array, find_last, { "value" }),
	METHOD(Array, count, { "value" }),
	METHOD(Array, has, { "value" }),
	METHOD(Array, pop_back),
	METHOD(Array, pop_front),
	method("sort", [](Array &array) { array.sort(); }),
	method("sort_custom", [](Array &array, Object *obj, const StringName &func) { sort_custom(array, obj, func); }, { "obj", "func" }),
	METHOD(Array, shuffle),
	METHOD(Array, bsearch, { "value", "before" }, { true }),
	method("bsearch_custom",
			[](const Array &array, const Variant &value, Object *obj, const StringName &func, bool before) {
				// The handle is copied here, before the first comparison. A direct call of
				// `array.bsearch_custom` would go without it.
				return bsearch_custom(array, value, obj, func, before);
			},
			{ "value", "obj", "func", "before" }, { true }),
	method("invert", [](Array &array) { array.invert(); }),
	METHOD(Array, duplicate, { "deep" }, { false }),
	METHOD(Array, slice, { "begin", "end", "step", "deep" }, { 1, false }),
	METHOD(Array, max),
	METHOD(Array, min),
	{},
};
