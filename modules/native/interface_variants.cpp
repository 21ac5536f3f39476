// Variants: made of every other type, read as every other type, called and compared.
#include "core/object/reference.h"
#include "core/variant/variant_internal.h"
#include "modules/native/adapters.h"
#include "modules/native/interface.h"
#include "modules/native/native_module.h"

// Naming T at each use fixes which Variant constructor runs, so a bool, a signed or unsigned
// integer and a double each reach their own. With T as Variant it is a plain copy.
template <typename T>
static constexpr auto make = constructor([](const T &p_value) { return Variant(p_value); });
// The counterpart of `make`: T names the conversion that the Variant is asked for, and the result
// is returned by value.
template <typename T>
static constexpr auto convert = from([](const Variant &p_value) { return T(p_value); });

static void fill_constructors(quenra_core_api_1_0 &r_core) {
	r_core.quenra_variant_new_copy = make<Variant>;
	r_core.quenra_variant_new_nil = constructor([] { return Variant(); });
	r_core.quenra_variant_new_bool = make<bool>;
	r_core.quenra_variant_new_uint = make<uint64_t>;
	r_core.quenra_variant_new_int = make<int64_t>;
	r_core.quenra_variant_new_real = make<double>;
	r_core.quenra_variant_new_string = make<String>;
	r_core.quenra_variant_new_vector2 = make<Vector2>;
	r_core.quenra_variant_new_rect2 = make<Rect2>;
	r_core.quenra_variant_new_vector3 = make<Vector3>;
	r_core.quenra_variant_new_transform2d = make<Transform2D>;
	r_core.quenra_variant_new_plane = make<Plane>;
	r_core.quenra_variant_new_quat = make<Quat>;
	r_core.quenra_variant_new_aabb = make<AABB>;
	r_core.quenra_variant_new_basis = make<Basis>;
	r_core.quenra_variant_new_transform = make<Transform>;
	r_core.quenra_variant_new_color = make<Color>;
	r_core.quenra_variant_new_node_path = make<NodePath>;
	r_core.quenra_variant_new_rid = make<RID>;
	r_core.quenra_variant_new_dictionary = make<Dictionary>;
	r_core.quenra_variant_new_array = make<Array>;
	r_core.quenra_variant_new_pool_byte_array = make<PoolByteArray>;
	r_core.quenra_variant_new_pool_int_array = make<PoolIntArray>;
	r_core.quenra_variant_new_pool_real_array = make<PoolRealArray>;
	r_core.quenra_variant_new_pool_string_array = make<PoolStringArray>;
	r_core.quenra_variant_new_pool_vector2_array = make<PoolVector2Array>;
	r_core.quenra_variant_new_pool_vector3_array = make<PoolVector3Array>;
	r_core.quenra_variant_new_pool_color_array = make<PoolColorArray>;
}

// The twin is a template argument and not a parameter, so the lambda can use it without a capture
// and still be stored as a plain function pointer. Each twin gets its own function, whose error
// message carries that twin's symbol prefix.
template <NativeTwin TWIN>
static void fill_object_constructor(quenra_core_api_1_0 &r_core) {
	r_core.quenra_variant_new_object = constructor([](Object *p_object) {
		const Variant variant(p_object);
		// An object that isn't a Reference needs no count, and a Reference that the Variant holds
		// as one is in order, so both return at once. What is left is a Reference the Variant
		// couldn't take hold of: that is reported, and the caller gets the Variant from
		// `VariantOp::watch` instead.
		if (!Object::cast_to<Reference>(p_object) || variant.is_ref()) {
			return variant;
		}
		const String function = String(get_native_names(TWIN).symbol_prefix) + "variant_new_object";
		err_print_error_with_string_error(function.utf8().get_data(), __FILE__, __LINE__,
				"Reference object has 0 refcount in " + function + " - you lost it somewhere.");
		return VariantOp::watch(p_object);
	});
}

static void fill_conversions(quenra_core_api_1_0 &r_core) {
	// One function serves both entries, so reading as bool and booleanizing can't give different
	// answers.
	r_core.quenra_variant_as_bool = r_core.quenra_variant_booleanize = convert<bool>;
	r_core.quenra_variant_as_uint = convert<uint64_t>;
	r_core.quenra_variant_as_int = convert<int64_t>;
	r_core.quenra_variant_as_real = convert<double>;
	r_core.quenra_variant_as_string = convert<String>;
	r_core.quenra_variant_as_vector2 = convert<Vector2>;
	r_core.quenra_variant_as_rect2 = convert<Rect2>;
	r_core.quenra_variant_as_vector3 = convert<Vector3>;
	r_core.quenra_variant_as_transform2d = convert<Transform2D>;
	r_core.quenra_variant_as_plane = convert<Plane>;
	r_core.quenra_variant_as_quat = convert<Quat>;
	r_core.quenra_variant_as_aabb = convert<AABB>;
	r_core.quenra_variant_as_basis = convert<Basis>;
	r_core.quenra_variant_as_transform = convert<Transform>;
	r_core.quenra_variant_as_color = convert<Color>;
	r_core.quenra_variant_as_node_path = convert<NodePath>;
	r_core.quenra_variant_as_rid = convert<RID>;
	// The return type makes the Variant convert to an object pointer; without it the lambda would
	// return a Variant.
	r_core.quenra_variant_as_object = from([](const Variant &p_value) -> Object * { return p_value; });
	r_core.quenra_variant_as_dictionary = convert<Dictionary>;
	r_core.quenra_variant_as_array = convert<Array>;
	r_core.quenra_variant_as_pool_byte_array = convert<PoolByteArray>;
	r_core.quenra_variant_as_pool_int_array = convert<PoolIntArray>;
	r_core.quenra_variant_as_pool_real_array = convert<PoolRealArray>;
	r_core.quenra_variant_as_pool_string_array = convert<PoolStringArray>;
	r_core.quenra_variant_as_pool_vector2_array = convert<PoolVector2Array>;
	r_core.quenra_variant_as_pool_vector3_array = convert<PoolVector3Array>;
	r_core.quenra_variant_as_pool_color_array = convert<PoolColorArray>;
}

// Written by hand because the arguments come as an array of pointers with a separate count, and
// the error goes out through a struct. The method name is copied from the caller's block, so the
// caller keeps its own text. The returned block holds the result, which the caller has to destroy.
static quenra_variant call(quenra_variant *p_self, const quenra_string *p_method, const quenra_variant **p_args, quenra_int p_count,
		quenra_variant_call_error *r_error) {
	Variant::CallError error;
	const StringName method = copy_block<String>(*p_method);
	Variant result = BlockAccess<Variant>(p_self)->call(method, BlockArguments(p_args, p_count), p_count, error);
	// The caller may pass null when the reason for a failed call doesn't matter. The result is
	// returned either way.
	if (r_error) {
		*r_error = { error.error, error.argument, error.expected };
	}
	return to_block(std::move(result));
}

void fill_variants(NativeInterface &r_interface, NativeTwin p_twin) {
	quenra_core_api_1_0 &core = r_interface.core;
	fill_constructors(core);
	// The twin is known only at run time, but `fill_object_constructor` needs it as a template
	// argument, so the macro bridges the two.
	FILL_FOR_TWIN(fill_object_constructor, core, p_twin);
	fill_conversions(core);
	core.quenra_variant_get_type = method<&Variant::get_type>;
	core.quenra_variant_call = call;
	core.quenra_variant_has_method = from([](const Variant &p_value, const String &p_method) { return p_value.has_method(p_method); });
	core.quenra_variant_operator_equal = from([](const Variant &p_a, const Variant &p_b) { return p_a == p_b; });
	core.quenra_variant_operator_less = from([](const Variant &p_a, const Variant &p_b) { return p_a < p_b; });
	core.quenra_variant_hash_compare = method<&Variant::hash_compare>;
	core.quenra_variant_destroy = destructor<Variant>;

	r_interface.core_1_1.quenra_variant_get_operator_name =
			from([](Variant::Operator p_operator) { return Variant::get_operator_name(p_operator); });
	r_interface.core_1_1.quenra_variant_evaluate =
			from([](Variant::Operator p_operator, const Variant &p_a, const Variant &p_b, Variant &r_result, bool *r_valid) {
				// The result may lie where an operand does.
				Variant result;
				// Works on a local so that both operands are read before anything is written: with
				// 2 and 3 to add and the result lying over the 2, the sum 5 is complete before it
				// replaces the 2. `r_valid` must point to a bool, unlike the optional `r_error` of
				// `call`. The result is assigned even when the operation isn't valid, so check the
				// flag first.
				Variant::evaluate(p_operator, p_a, p_b, result, *r_valid);
				r_result = result;
			});
}
