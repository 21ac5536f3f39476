// Quaternions and bases. What a constructor can't make of its arguments is the identity.
#include "core/math/basis.h"
#include "core/math/quat.h"
#include "modules/native/interface.h"
#include "modules/native/value_adapters.h"

// Most entries name an engine function as a template argument, and the template makes the function
// for the table out of it. An entry must go into the table of its own version, since libraries
// find it by its place there.
static void fill_quats(quenra_core_api_1_0 &r_core, quenra_core_api_1_1 &r_core_1_1) {
	r_core.quenra_quat_new = construct<Quat, real_t, real_t, real_t, real_t>;
	r_core.quenra_quat_new_with_axis_angle = construct<Quat, const Vector3 &, real_t>;
	// The pointer to the field is part of the template, so each field gets its own pair of
	// functions without any written code.
	r_core.quenra_quat_get_x = getter<&Quat::x>;
	r_core.quenra_quat_set_x = setter<&Quat::x>;
	r_core.quenra_quat_get_y = getter<&Quat::y>;
	r_core.quenra_quat_set_y = setter<&Quat::y>;
	r_core.quenra_quat_get_z = getter<&Quat::z>;
	r_core.quenra_quat_set_z = setter<&Quat::z>;
	r_core.quenra_quat_get_w = getter<&Quat::w>;
	r_core.quenra_quat_set_w = setter<&Quat::w>;
	r_core.quenra_quat_as_string = to_text<Quat>;
	r_core.quenra_quat_length = method<&Quat::length>;
	r_core.quenra_quat_length_squared = method<&Quat::length_squared>;
	r_core.quenra_quat_normalized = method<&Quat::normalized>;
	r_core.quenra_quat_is_normalized = method<&Quat::is_normalized>;
	r_core.quenra_quat_inverse = method<&Quat::inverse>;
	r_core.quenra_quat_dot = method<&Quat::dot>;
	r_core.quenra_quat_xform = method<&Quat::xform>;
	r_core.quenra_quat_slerp = method<&Quat::slerp>;
	r_core.quenra_quat_slerpni = method<&Quat::slerpni>;
	r_core.quenra_quat_cubic_slerp = method<&Quat::cubic_slerp>;
	// The second type is that of the other operand: here a number, so this scales the quaternion.
	// The same goes for the division below.
	r_core.quenra_quat_operator_multiply = multiply<Quat, real_t>;
	r_core.quenra_quat_operator_add = add<Quat>;
	r_core.quenra_quat_operator_subtract = subtract<Quat>;
	r_core.quenra_quat_operator_divide = divide<Quat, real_t>;
	r_core.quenra_quat_operator_equal = is_equal<Quat>;
	r_core.quenra_quat_operator_neg = negate<Quat>;

	r_core_1_1.quenra_quat_set_axis_angle = method<&Quat::set_axis_angle>;
	// Written out because the quaternion comes from a method of the basis, not from a constructor
	// of its own.
	r_core_1_1.quenra_quat_new_with_basis = constructor([](const Basis &p_basis) { return p_basis.get_quat(); });
	// A single vector picks the constructor for Euler angles. A vector with a number, as in the
	// 1.0 table, picks the one for an axis and an angle.
	r_core_1_1.quenra_quat_new_with_euler = construct<Quat, const Vector3 &>;
}

// The index comes from the library, so it is checked before the basis is asked. 0, 1 and 2 are
// valid; -1 or 3 gives a zero vector.
static Vector3 get_axis(const Basis &p_basis, int p_axis) {
	FAIL_INDEX_V(p_axis, 3, Vector3());
	return p_basis.get_axis(p_axis);
}

// An index outside 0 to 2 leaves the basis as it was.
static void set_axis(Basis &r_basis, int p_axis, const Vector3 &p_value) {
	FAIL_INDEX(p_axis, 3);
	r_basis.set_axis(p_axis, p_value);
}

// Indexing a basis gives its rows: one made from the rows (1, 2, 3), (4, 5, 6) and (7, 8, 9) gives
// (4, 5, 6) for row 1. The check keeps an index such as 3 from reading past the last row.
static Vector3 get_row(const Basis &p_basis, int p_row) {
	FAIL_INDEX_V(p_row, 3, Vector3());
	return p_basis[p_row];
}

// Indexing gives the stored row itself, so the value is written in place. Without the check, a
// wrong index would write into memory beyond the basis.
static void set_row(Basis &r_basis, int p_row, const Vector3 &p_value) {
	FAIL_INDEX(p_row, 3);
	r_basis[p_row] = p_value;
}

static void fill_basis(quenra_core_api_1_0 &r_core, quenra_core_api_1_1 &r_core_1_1) {
	// The rows go through a named function of the basis, which is no constructor, so the call is
	// written out.
	r_core.quenra_basis_new_with_rows = constructor(
			[](const Vector3 &p_row0, const Vector3 &p_row1, const Vector3 &p_row2) { return Basis::from_rows(p_row0, p_row1, p_row2); });
	r_core.quenra_basis_new_with_axis_and_angle = construct<Basis, const Vector3 &, real_t>;
	r_core.quenra_basis_new_with_euler = construct<Basis, const Vector3 &>;
	r_core.quenra_basis_as_string = to_text<Basis>;
	r_core.quenra_basis_inverse = method<&Basis::inverse>;
	r_core.quenra_basis_transposed = method<&Basis::transposed>;
	r_core.quenra_basis_orthonormalized = method<&Basis::orthonormalized>;
	r_core.quenra_basis_determinant = method<&Basis::determinant>;
	// Written out with an axis and an angle, so that these arguments decide which form of
	// `rotated` is called.
	r_core.quenra_basis_rotated =
			from([](const Basis &p_basis, const Vector3 &p_axis, real_t p_phi) { return p_basis.rotated(p_axis, p_phi); });
	r_core.quenra_basis_scaled = method<&Basis::scaled>;
	r_core.quenra_basis_get_scale = method<&Basis::get_scale>;
	// The angles are taken apart in YXZ order. Another order would give other angles for the same
	// basis.
	r_core.quenra_basis_get_euler = method<&Basis::get_euler_yxz>;
	r_core.quenra_basis_tdotx = method<&Basis::tdotx>;
	r_core.quenra_basis_tdoty = method<&Basis::tdoty>;
	r_core.quenra_basis_tdotz = method<&Basis::tdotz>;
	r_core.quenra_basis_xform = method<&Basis::xform>;
	r_core.quenra_basis_xform_inv = method<&Basis::xform_inv>;
	r_core.quenra_basis_get_orthogonal_index = method<&Basis::get_orthogonal_index>;
	r_core.quenra_basis_new = construct<Basis>;
	r_core.quenra_basis_new_with_euler_quat = construct<Basis, const Quat &>;
	// Copies the bytes as they lie in memory, so the library must bring room for the whole basis,
	// which is three vectors. Neither pointer is checked.
	r_core.quenra_basis_get_elements = [](const quenra_basis *p_self, quenra_vector3 *r_rows) { memcpy(r_rows, p_self, sizeof(*p_self)); };
	// The functions with the index checks are wrapped here and in the next three entries, so a
	// library can't reach the rows or axes without them.
	r_core.quenra_basis_get_axis = from([](const Basis &p_basis, int p_axis) { return get_axis(p_basis, p_axis); });
	r_core.quenra_basis_set_axis = from([](Basis &r_basis, int p_axis, const Vector3 &p_value) { set_axis(r_basis, p_axis, p_value); });
	r_core.quenra_basis_get_row = from([](const Basis &p_basis, int p_row) { return get_row(p_basis, p_row); });
	r_core.quenra_basis_set_row = from([](Basis &r_basis, int p_row, const Vector3 &p_value) { set_row(r_basis, p_row, p_value); });
	r_core.quenra_basis_operator_equal = is_equal<Basis>;
	r_core.quenra_basis_operator_add = add<Basis>;
	r_core.quenra_basis_operator_subtract = subtract<Basis>;
	r_core.quenra_basis_operator_multiply_vector = multiply<Basis>;
	r_core.quenra_basis_operator_multiply_scalar = multiply<Basis, real_t>;

	// Later additions, kept in the table of version 1.1 so that the places in the 1.0 table stay
	// as they are.
	r_core_1_1.quenra_basis_slerp = method<&Basis::slerp>;
	r_core_1_1.quenra_basis_get_quat = method<&Basis::get_quat>;
	r_core_1_1.quenra_basis_set_quat = method<&Basis::set_quat>;
	r_core_1_1.quenra_basis_set_axis_angle_scale = method<&Basis::set_axis_angle_scale>;
	r_core_1_1.quenra_basis_set_euler_scale = method<&Basis::set_euler_scale>;
	r_core_1_1.quenra_basis_set_quat_scale = method<&Basis::set_quat_scale>;
}

// Both halves write to the same two tables but to different entries, so their order doesn't
// matter.
void fill_bases(NativeInterface &r_interface) {
	fill_quats(r_interface.core, r_interface.core_1_1);
	fill_basis(r_interface.core, r_interface.core_1_1);
}
