/*
 * Fills the interface tables with the functions on Vector2 and Vector3. `fill_vectors` runs one
 * filler per type for the core table and then adds the later entries to the 1.2 table itself. The
 * entries are function pointers that templates make from constructors, members, fields and
 * operators, so the arithmetic stays in the vector types and a change there shows through the
 * table. The fillers share no entry and can run in either order.
 */
#include "core/math/basis.h"
#include "modules/native/interface.h"
#include "modules/native/value_adapters.h"

static void fill_vector2(quenra_core_api_1_0 &r_core) {
	r_core.quenra_vector2_new = construct<Vector2, real_t, real_t>;
	r_core.quenra_vector2_as_string = to_text<Vector2>;
	r_core.quenra_vector2_normalized = method<&Vector2::normalized>;
	r_core.quenra_vector2_length = method<&Vector2::length>;
	r_core.quenra_vector2_angle = method<&Vector2::angle>;
	// Skips the square root, so it is the cheaper choice for comparing lengths: (3, 4) has length
	// 5 and squared length 25.
	r_core.quenra_vector2_length_squared = method<&Vector2::length_squared>;
	r_core.quenra_vector2_is_normalized = method<&Vector2::is_normalized>;
	r_core.quenra_vector2_distance_to = method<&Vector2::distance_to>;
	r_core.quenra_vector2_distance_squared_to = method<&Vector2::distance_squared_to>;
	r_core.quenra_vector2_angle_to = method<&Vector2::angle_to>;
	r_core.quenra_vector2_angle_to_point = method<&Vector2::angle_to_point>;
	r_core.quenra_vector2_linear_interpolate = method<&Vector2::linear_interpolate>;
	r_core.quenra_vector2_cubic_interpolate = method<&Vector2::cubic_interpolate>;
	r_core.quenra_vector2_rotated = method<&Vector2::rotated>;
	r_core.quenra_vector2_tangent = method<&Vector2::tangent>;
	r_core.quenra_vector2_floor = method<&Vector2::floor>;
	r_core.quenra_vector2_snapped = method<&Vector2::snapped>;
	r_core.quenra_vector2_aspect = method<&Vector2::aspect>;
	r_core.quenra_vector2_dot = method<&Vector2::dot>;
	r_core.quenra_vector2_slide = method<&Vector2::slide>;
	r_core.quenra_vector2_bounce = method<&Vector2::bounce>;
	r_core.quenra_vector2_reflect = method<&Vector2::reflect>;
	r_core.quenra_vector2_abs = method<&Vector2::abs>;
	r_core.quenra_vector2_clamped = method<&Vector2::clamped>;
	r_core.quenra_vector2_operator_add = add<Vector2>;
	r_core.quenra_vector2_operator_subtract = subtract<Vector2>;
	r_core.quenra_vector2_operator_multiply_vector = multiply<Vector2>;
	// The second template argument is the type of the right side; left out, it is the vector type
	// itself. So (2, 3) times the vector (4, 5) gives (8, 15) by component, and times the number 2
	// it gives (4, 6). Division follows the same pattern.
	r_core.quenra_vector2_operator_multiply_scalar = multiply<Vector2, real_t>;
	r_core.quenra_vector2_operator_divide_vector = divide<Vector2>;
	r_core.quenra_vector2_operator_divide_scalar = divide<Vector2, real_t>;
	r_core.quenra_vector2_operator_equal = is_equal<Vector2>;
	r_core.quenra_vector2_operator_less = is_less<Vector2>;
	r_core.quenra_vector2_operator_neg = negate<Vector2>;
	// These reach the fields directly, one entry for each of x and y. Vector3 has a single pair of
	// axis entries instead.
	r_core.quenra_vector2_set_x = setter<&Vector2::x>;
	r_core.quenra_vector2_set_y = setter<&Vector2::y>;
	r_core.quenra_vector2_get_x = getter<&Vector2::x>;
	r_core.quenra_vector2_get_y = getter<&Vector2::y>;
}

static void fill_vector3(quenra_core_api_1_0 &r_core) {
	r_core.quenra_vector3_new = construct<Vector3, real_t, real_t, real_t>;
	r_core.quenra_vector3_as_string = to_text<Vector3>;
	// Answers which axis holds the smallest component, not its value. For (3, 1, 2) that is axis
	// 1, and `max_axis` gives 0; `get_axis` then reads the component.
	r_core.quenra_vector3_min_axis = method<&Vector3::min_axis>;
	r_core.quenra_vector3_max_axis = method<&Vector3::max_axis>;
	r_core.quenra_vector3_length = method<&Vector3::length>;
	r_core.quenra_vector3_length_squared = method<&Vector3::length_squared>;
	r_core.quenra_vector3_is_normalized = method<&Vector3::is_normalized>;
	r_core.quenra_vector3_normalized = method<&Vector3::normalized>;
	r_core.quenra_vector3_inverse = method<&Vector3::inverse>;
	r_core.quenra_vector3_snapped = method<&Vector3::snapped>;
	r_core.quenra_vector3_rotated = method<&Vector3::rotated>;
	r_core.quenra_vector3_linear_interpolate = method<&Vector3::linear_interpolate>;
	r_core.quenra_vector3_cubic_interpolate = method<&Vector3::cubic_interpolate>;
	r_core.quenra_vector3_dot = method<&Vector3::dot>;
	// The three products differ in what they return: `dot` gives a number, `cross` a vector and
	// `outer` a matrix.
	r_core.quenra_vector3_cross = method<&Vector3::cross>;
	r_core.quenra_vector3_outer = method<&Vector3::outer>;
	// Puts the components on the diagonal and zeros elsewhere, so multiplying by the matrix of (2,
	// 3, 4) scales x by 2, y by 3 and z by 4.
	r_core.quenra_vector3_to_diagonal_matrix = method<&Vector3::to_diagonal_matrix>;
	r_core.quenra_vector3_abs = method<&Vector3::abs>;
	r_core.quenra_vector3_floor = method<&Vector3::floor>;
	r_core.quenra_vector3_ceil = method<&Vector3::ceil>;
	r_core.quenra_vector3_distance_to = method<&Vector3::distance_to>;
	r_core.quenra_vector3_distance_squared_to = method<&Vector3::distance_squared_to>;
	r_core.quenra_vector3_angle_to = method<&Vector3::angle_to>;
	r_core.quenra_vector3_slide = method<&Vector3::slide>;
	r_core.quenra_vector3_bounce = method<&Vector3::bounce>;
	r_core.quenra_vector3_reflect = method<&Vector3::reflect>;
	r_core.quenra_vector3_operator_add = add<Vector3>;
	r_core.quenra_vector3_operator_subtract = subtract<Vector3>;
	r_core.quenra_vector3_operator_multiply_vector = multiply<Vector3>;
	r_core.quenra_vector3_operator_multiply_scalar = multiply<Vector3, real_t>;
	r_core.quenra_vector3_operator_divide_vector = divide<Vector3>;
	r_core.quenra_vector3_operator_divide_scalar = divide<Vector3, real_t>;
	r_core.quenra_vector3_operator_equal = is_equal<Vector3>;
	r_core.quenra_vector3_operator_less = is_less<Vector3>;
	r_core.quenra_vector3_operator_neg = negate<Vector3>;
	// Changes the caller's vector in place, and the axis is a parameter, so this one entry does
	// the work of three setters.
	r_core.quenra_vector3_set_axis = method<&Vector3::set_axis>;
	r_core.quenra_vector3_get_axis = method<&Vector3::get_axis>;
}

void fill_vectors(NativeInterface &r_interface) {
	fill_vector2(r_interface.core);
	fill_vector3(r_interface.core);
	// Has to be a reference: with a copy of the table, the pointers below would be stored in the
	// copy and lost at the end of the function.
	quenra_core_api_1_2 &core_1_2 = r_interface.core_1_2;
	core_1_2.quenra_vector2_move_toward = method<&Vector2::move_toward>;
	// Gives a direction and not a distance: from (1, 1) to (4, 5) the difference is (3, 4), which
	// scaled to length 1 is (0.6, 0.8).
	core_1_2.quenra_vector2_direction_to = method<&Vector2::direction_to>;
	core_1_2.quenra_vector3_move_toward = method<&Vector3::move_toward>;
	core_1_2.quenra_vector3_direction_to = method<&Vector3::direction_to>;
}
