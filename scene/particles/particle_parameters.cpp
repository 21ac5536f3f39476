/*
 * Registers the properties of the particle parameters from one table, for the 2D node, the 3D node
 * and the material alike. The row number doubles as the parameter's index in the accessors, so the
 * table ties the property names to the enumeration. Differences between the owners are settled
 * while the rows are walked through.
 */
#include "scene/particles/particle_parameters.h"

namespace {

struct ParameterRow {
	// Null when the row goes on with the group of the one before.
	const char *group;
	// Names that begin with it belong to the group; an empty one takes in what follows until the
	// next group.
	const char *prefix;
	const char *name;
	const char *hint;
	// Carries PROPERTY_USAGE_BIT_27, except in the plane.
	bool is_marked;
	ParticleCurveRange curve_range;
};

// In the order of PARTICLE_PARAMETERS: row 6 is PARAM_DAMPING, for instance. A row moved or
// inserted here alone would send properties to the wrong parameter.
constexpr ParameterRow ROWS[] = {
	{ "Initial Velocity", "initial_", "initial_velocity", "0,1000,0.01,or_greater", false, {} },
	{ "Angular Velocity", "angular_", "angular_velocity", "-720,720,0.01,or_lesser,or_greater", true, { -360, 360 } },
	{ "Orbit Velocity", "orbit_", "orbit_velocity", "-1000,1000,0.01,or_lesser,or_greater", true, { -500, 500 } },
	{ "Linear Accel", "linear_", "linear_accel", "-100,100,0.01,or_lesser,or_greater", false, { -200, 200 } },
	{ "Radial Accel", "radial_", "radial_accel", "-100,100,0.01,or_lesser,or_greater", true, { -200, 200 } },
	{ "Tangential Accel", "tangential_", "tangential_accel", "-100,100,0.01,or_lesser,or_greater", true, { -200, 200 } },
	{ "Damping", "", "damping", "0,100,0.01", true, { 0, 100 } },
	{ "Angle", "", "angle", "-720,720,0.1,or_lesser,or_greater", true, { -360, 360 } },
	{ "Scale", "", "scale_amount", "0,1000,0.01,or_greater", false, {} },
	{ "Hue Variation", "hue_", "hue_variation", "-1,1,0.01", true, { -1, 1 } },
	{ "Animation", "anim_", "anim_speed", "0,128,0.01,or_greater", false, { 0, 200 } },
	{ nullptr, "", "anim_offset", "0,1,0.01", false, {} },
};
// Row numbers, to be changed along with the table.
constexpr int INITIAL_VELOCITY = 0, DAMPING = 6, SCALE = 8;

}

// Takes 0 to 11; PARAM_MAX is already past the last row.
ParticleCurveRange get_particle_curve_range(int p_parameter) { return ROWS[p_parameter].curve_range; }

void bind_particle_parameters(const StringName &p_class, ParticleOwner p_owner) {
	const bool is_material = p_owner == PARTICLE_OWNER_MATERIAL;
	// With an index, many properties share one accessor pair: "damping" calls set_param with 6.
	// The default of -1 stands for accessors without an index.
	const auto add = [&](const PropertyInfo &p_info, const char *p_accessor, int p_index = -1) {
		ClassDB::add_property(p_class, p_info, "set_" + String(p_accessor), "get_" + String(p_accessor), p_index);
	};
	for (int i = 0; i < int(std::size(ROWS)); ++i) {
		const ParameterRow &row = ROWS[i];
		if (row.group) {
			ClassDB::add_property_group(p_class, row.group, row.prefix);
		}
		String name = row.name, hint = row.hint;
		if (is_material && i == INITIAL_VELOCITY) {
			hint = "0,1000,0.01,or_lesser,or_greater";
		} else if (is_material && i == DAMPING) {
			hint = "0,100,0.01,or_greater";
		} else if (is_material && i == SCALE) {
			// The names derived below follow, so the material has scale_random where the nodes
			// have scale_amount_random.
			name = "scale";
		}
		const uint32_t usage = row.is_marked && p_owner != PARTICLE_OWNER_NODE_2D ? PROPERTY_USAGE_MARKED : PROPERTY_USAGE_DEFAULT;
		add(PropertyInfo(Variant::REAL, name, PROPERTY_HINT_RANGE, hint, usage), "param", i);
		add(PropertyInfo(Variant::REAL, name + "_random", PROPERTY_HINT_RANGE, "0,1,0.01", usage), "param_randomness", i);
		// The initial velocity gets no curve property.
		if (i != INITIAL_VELOCITY) {
			add(PropertyInfo(Variant::OBJECT, name + "_curve", PROPERTY_HINT_RESOURCE_TYPE, is_material ? "CurveTexture" : "Curve", usage),
					is_material ? "param_texture" : "param_curve", i);
		}
		if (i == SCALE) {
			// Opened after the scale, so the colour stands between it and the hue, whose row opens
			// a group again.
			ClassDB::add_property_group(p_class, "Color", "");
			add(PropertyInfo(Variant::COLOR, "color"), "color");
			add(PropertyInfo(Variant::OBJECT, "color_ramp", PROPERTY_HINT_RESOURCE_TYPE, is_material ? "GradientTexture" : "Gradient"),
					"color_ramp");
		}
	}
}
