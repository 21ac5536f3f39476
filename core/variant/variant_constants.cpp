/*
 * Holds the named constants of the math types and of colors as constant data, copies them into the
 * per-type tables and answers lookups by type and name. `register_constants` has to run before the
 * lookups, which only read the tables. Integer axes and values of the type itself sit in separate
 * arrays, as their element types differ, but end up in the same table.
 */
#include "core/math/color_names.h"
#include "core/variant/variant_call.h"

#include <limits>

static constexpr real_t INF = std::numeric_limits<real_t>::infinity();

template <typename T>
struct NamedValue {
	const char *name;
	T value;
};

static constexpr NamedValue<int> VECTOR3_AXES[] = {
	{ "AXIS_X", Vector3::AXIS_X },
	{ "AXIS_Y", Vector3::AXIS_Y },
	{ "AXIS_Z", Vector3::AXIS_Z },
};

// UP is positive y here, while it is negative y in `VECTOR2_CONSTANTS`.
static constexpr NamedValue<Vector3> VECTOR3_CONSTANTS[] = {
	{ "ZERO", { 0, 0, 0 } },
	{ "ONE", { 1, 1, 1 } },
	{ "INF", { INF, INF, INF } },
	{ "LEFT", { -1, 0, 0 } },
	{ "RIGHT", { 1, 0, 0 } },
	{ "UP", { 0, 1, 0 } },
	{ "DOWN", { 0, -1, 0 } },
	{ "FORWARD", { 0, 0, -1 } },
	{ "BACK", { 0, 0, 1 } },
};

static constexpr NamedValue<int> VECTOR2_AXES[] = {
	{ "AXIS_X", Vector2::AXIS_X },
	{ "AXIS_Y", Vector2::AXIS_Y },
};

// The y axis points down in the plane.
static constexpr NamedValue<Vector2> VECTOR2_CONSTANTS[] = {
	{ "ZERO", { 0, 0 } },
	{ "ONE", { 1, 1 } },
	{ "INF", { INF, INF } },
	{ "LEFT", { -1, 0 } },
	{ "RIGHT", { 1, 0 } },
	{ "UP", { 0, -1 } },
	{ "DOWN", { 0, 1 } },
};

// The numbers are the x axis, the y axis and the origin, two each, so FLIP_X negates the first
// number and FLIP_Y the fourth.
static constexpr NamedValue<Transform2D> TRANSFORM2D_CONSTANTS[] = {
	{ "IDENTITY", { 1, 0, 0, 1, 0, 0 } },
	{ "FLIP_X", { -1, 0, 0, 1, 0, 0 } },
	{ "FLIP_Y", { 1, 0, 0, -1, 0, 0 } },
};

// Nine numbers of the basis row by row, then the origin. Each flip negates one number on the
// diagonal: the first, fifth or ninth.
static constexpr NamedValue<Transform> TRANSFORM_CONSTANTS[] = {
	{ "IDENTITY", { 1, 0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0 } },
	{ "FLIP_X", { -1, 0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0 } },
	{ "FLIP_Y", { 1, 0, 0, 0, -1, 0, 0, 0, 1, 0, 0, 0 } },
	{ "FLIP_Z", { 1, 0, 0, 0, 1, 0, 0, 0, -1, 0, 0, 0 } },
};

static constexpr NamedValue<Basis> BASIS_CONSTANTS[] = {
	{ "IDENTITY", { 1, 0, 0, 0, 1, 0, 0, 0, 1 } },
	{ "FLIP_X", { -1, 0, 0, 0, 1, 0, 0, 0, 1 } },
	{ "FLIP_Y", { 1, 0, 0, 0, -1, 0, 0, 0, 1 } },
	{ "FLIP_Z", { 1, 0, 0, 0, 1, 0, 0, 0, -1 } },
};

// The first three numbers are the normal, so the plane is named after the two axes it contains:
// PLANE_YZ has its normal along x.
static constexpr NamedValue<Plane> PLANE_CONSTANTS[] = {
	{ "PLANE_YZ", { 1, 0, 0, 0 } },
	{ "PLANE_XZ", { 0, 1, 0, 0 } },
	{ "PLANE_XY", { 0, 0, 1, 0 } },
};

static constexpr NamedValue<Quat> QUAT_CONSTANTS[] = {
	{ "IDENTITY", { 0, 0, 0, 1 } },
};

// `Named` is left open so that `NAMED_COLORS` fits too; an entry only has to unpack into a name
// and a value.
template <typename Named, size_t N>
static void add_constants(Variant::Type p_type, const Named (&p_constants)[N]) {
	for (const auto &[name, value] : p_constants) {
		_VariantCall::constant_tables[p_type].insert(StringName::create_static(name), value);
	}
}

void _VariantCall::register_constants() {
	add_constants(Variant::COLOR, NAMED_COLORS);
	add_constants(Variant::VECTOR3, VECTOR3_AXES);
	add_constants(Variant::VECTOR3, VECTOR3_CONSTANTS);
	add_constants(Variant::VECTOR2, VECTOR2_AXES);
	add_constants(Variant::VECTOR2, VECTOR2_CONSTANTS);
	add_constants(Variant::TRANSFORM2D, TRANSFORM2D_CONSTANTS);
	add_constants(Variant::TRANSFORM, TRANSFORM_CONSTANTS);
	add_constants(Variant::BASIS, BASIS_CONSTANTS);
	add_constants(Variant::PLANE, PLANE_CONSTANTS);
	add_constants(Variant::QUAT, QUAT_CONSTANTS);
}

bool Variant::has_constant(Type p_type, const StringName &p_name) {
	FAIL_INDEX_V(p_type, VARIANT_MAX, false);
	return _VariantCall::constant_tables[p_type].has(p_name);
}

// The result alone can't show a failure: a type out of range gives 0 and an unknown name gives -1,
// which could both be real constants. Only `r_valid` tells.
Variant Variant::get_constant_value(Type p_type, const StringName &p_name, bool *r_valid) {
	// Cleared first, because the range check below may return at once.
	if (r_valid) {
		*r_valid = false;
	}
	FAIL_INDEX_V(p_type, VARIANT_MAX, 0);
	const Variant *value = _VariantCall::constant_tables[p_type].getptr(p_name);
	if (!value) {
		return -1;
	}
	if (r_valid) {
		*r_valid = true;
	}
	return *value;
}

void Variant::get_constants_for_type(Type p_type, List<StringName> *p_constants) {
	FAIL_INDEX(p_type, VARIANT_MAX);
	_VariantCall::constant_tables[p_type].get_key_list(p_constants);
}
