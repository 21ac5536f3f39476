// What the value types have in common, for the tables of C functions.
//
//	core.quenra_vector2_get_x = getter<&Vector2::x>;
//	core.quenra_vector2_operator_multiply_scalar = multiply<Vector2, real_t>;
#pragma once

#include "modules/native/adapters.h"

namespace native_adapters {

template <typename M>
struct FieldOf;
template <typename T, typename F>
struct FieldOf<F T::*> {
	using Owner = T;
	using Type = F;
};

} // namespace native_adapters

template <auto FIELD, typename F = native_adapters::FieldOf<decltype(FIELD)>>
constexpr auto getter = from([](const typename F::Owner &p_self) -> typename F::Type { return p_self.*FIELD; });
template <auto FIELD, typename F = native_adapters::FieldOf<decltype(FIELD)>>
constexpr auto setter = from([](typename F::Owner &p_self, const typename F::Type &p_value) { p_self.*FIELD = p_value; });

template <typename T>
constexpr auto is_equal = from([](const T &p_a, const T &p_b) { return p_a == p_b; });
template <typename T>
constexpr auto is_less = from([](const T &p_a, const T &p_b) { return p_a < p_b; });
template <typename T>
constexpr auto negate = from([](const T &p_value) { return -p_value; });
template <typename T>
constexpr auto add = from([](const T &p_a, const T &p_b) { return p_a + p_b; });
template <typename T>
constexpr auto subtract = from([](const T &p_a, const T &p_b) { return p_a - p_b; });
template <typename T, typename U = T>
constexpr auto multiply = from([](const T &p_a, const U &p_b) { return p_a * p_b; });
template <typename T, typename U = T>
constexpr auto divide = from([](const T &p_a, const U &p_b) { return p_a / p_b; });

template <typename T>
constexpr auto to_text = from([](const T &p_value) { return String(p_value); });

// `T` in the library's memory, from the arguments of one of its constructors.
template <typename T, typename... P>
constexpr auto construct = constructor([](P... p_args) { return T(p_args...); });
