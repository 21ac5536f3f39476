// How the families of built-in functions are written. Only their own sources include this.
#pragma once

#include "core/translation/translation.h"
#include "core/variant/variant_internal.h"

namespace ScriptFunctions {

// One call, whose number of arguments is right. The result is stored last: it may lie where an argument does.
struct Call {
	const Variant **args;
	int count;
	Variant &ret;
	Variant::CallError &error;

	const Variant &operator[](int p_index) const { return *args[p_index]; }

	// These say whether the call may go on.
	bool fail_type(int p_index, Variant::Type p_expected) const {
		error = { Variant::CallError::CALL_ERROR_INVALID_ARGUMENT, p_index, p_expected };
		ret = Variant();
		return false;
	}
	// With a text of the function's own, which the interpreter shows in place of its general one.
	void fail(int p_index, Variant::Type p_expected, const Variant &p_text) const {
		error = { Variant::CallError::CALL_ERROR_INVALID_ARGUMENT, p_index, p_expected };
		ret = p_text;
	}
	bool check(int p_index, Variant::Type p_type) const {
		return likely(args[p_index]->get_type() == p_type) || fail_type(p_index, p_type);
	}
	bool check_numbers(int p_from, int p_to) const {
		for (int i = p_from; i < p_to; ++i) {
			if (unlikely(!args[i]->is_num())) {
				return fail_type(i, Variant::REAL);
			}
		}
		return true;
	}
	// Of an argument that is a number.
	double number(int p_index) const {
		const Variant &value = *args[p_index];
		return value.get_type() == Variant::REAL ? VariantOp::get<double>(value) : double(VariantOp::get<int64_t>(value));
	}
	bool are_integers() const {
		for (int i = 0; i < count; ++i) {
			if (args[i]->get_type() != Variant::INT) {
				return false;
			}
		}
		return true;
	}
	int64_t integer(int p_index) const { return VariantOp::get<int64_t>(*args[p_index]); }

	void give(bool p_value) const { VariantOp::store(ret, p_value); }
	void give(int64_t p_value) const { VariantOp::store(ret, p_value); }
	void give(double p_value) const { VariantOp::store(ret, p_value); }
};

// A message in the player's language.
inline String translated(const char *p_text) {
	const TranslationServer *translations = TranslationServer::get_singleton();
	return translations ? String(translations->translate(p_text)) : String(p_text);
}

using Implementation = void (*)(const Call &p_call);

#define SCRIPT_FUNCTION(m_name) void m_name(const Call &p_call);
// Mathematics.
SCRIPT_FUNCTION(sin)
SCRIPT_FUNCTION(cos)
SCRIPT_FUNCTION(tan)
SCRIPT_FUNCTION(sinh)
SCRIPT_FUNCTION(cosh)
SCRIPT_FUNCTION(tanh)
SCRIPT_FUNCTION(asin)
SCRIPT_FUNCTION(acos)
SCRIPT_FUNCTION(atan)
SCRIPT_FUNCTION(atan2)
SCRIPT_FUNCTION(sqrt)
SCRIPT_FUNCTION(fmod)
SCRIPT_FUNCTION(fposmod)
SCRIPT_FUNCTION(posmod)
SCRIPT_FUNCTION(floor)
SCRIPT_FUNCTION(ceil)
SCRIPT_FUNCTION(round)
SCRIPT_FUNCTION(abs)
SCRIPT_FUNCTION(sign)
SCRIPT_FUNCTION(pow)
SCRIPT_FUNCTION(log)
SCRIPT_FUNCTION(exp)
SCRIPT_FUNCTION(is_nan)
SCRIPT_FUNCTION(is_inf)
SCRIPT_FUNCTION(is_equal_approx)
SCRIPT_FUNCTION(is_zero_approx)
SCRIPT_FUNCTION(ease)
SCRIPT_FUNCTION(decimals)
SCRIPT_FUNCTION(step_decimals)
SCRIPT_FUNCTION(stepify)
SCRIPT_FUNCTION(lerp)
SCRIPT_FUNCTION(lerp_angle)
SCRIPT_FUNCTION(inverse_lerp)
SCRIPT_FUNCTION(range_lerp)
SCRIPT_FUNCTION(smoothstep)
SCRIPT_FUNCTION(move_toward)
SCRIPT_FUNCTION(dectime)
SCRIPT_FUNCTION(randomize)
SCRIPT_FUNCTION(randi)
SCRIPT_FUNCTION(randf)
SCRIPT_FUNCTION(rand_range)
SCRIPT_FUNCTION(seed)
SCRIPT_FUNCTION(rand_seed)
SCRIPT_FUNCTION(deg2rad)
SCRIPT_FUNCTION(rad2deg)
SCRIPT_FUNCTION(linear2db)
SCRIPT_FUNCTION(db2linear)
SCRIPT_FUNCTION(polar2cartesian)
SCRIPT_FUNCTION(cartesian2polar)
SCRIPT_FUNCTION(wrapi)
SCRIPT_FUNCTION(wrapf)
SCRIPT_FUNCTION(max)
SCRIPT_FUNCTION(min)
SCRIPT_FUNCTION(clamp)
SCRIPT_FUNCTION(nearest_po2)
// Conversion, types and text.
SCRIPT_FUNCTION(convert)
SCRIPT_FUNCTION(type_of)
SCRIPT_FUNCTION(type_exists)
SCRIPT_FUNCTION(character)
SCRIPT_FUNCTION(ord)
SCRIPT_FUNCTION(str)
SCRIPT_FUNCTION(var2str)
SCRIPT_FUNCTION(str2var)
SCRIPT_FUNCTION(hash)
SCRIPT_FUNCTION(color8)
SCRIPT_FUNCTION(color_named)
SCRIPT_FUNCTION(len)
// Objects, containers, resources and serialization.
SCRIPT_FUNCTION(weakref)
SCRIPT_FUNCTION(funcref)
SCRIPT_FUNCTION(var2bytes)
SCRIPT_FUNCTION(bytes2var)
SCRIPT_FUNCTION(range)
SCRIPT_FUNCTION(load)
SCRIPT_FUNCTION(inst2dict)
SCRIPT_FUNCTION(dict2inst)
SCRIPT_FUNCTION(validate_json)
SCRIPT_FUNCTION(parse_json)
SCRIPT_FUNCTION(to_json)
SCRIPT_FUNCTION(instance_from_id)
SCRIPT_FUNCTION(is_instance_valid)
// Printing, reports and the call stack.
SCRIPT_FUNCTION(print)
SCRIPT_FUNCTION(printt)
SCRIPT_FUNCTION(prints)
SCRIPT_FUNCTION(printerr)
SCRIPT_FUNCTION(printraw)
SCRIPT_FUNCTION(print_debug)
SCRIPT_FUNCTION(push_error)
SCRIPT_FUNCTION(push_warning)
SCRIPT_FUNCTION(print_stack)
SCRIPT_FUNCTION(get_stack)
#undef SCRIPT_FUNCTION

} // namespace ScriptFunctions
