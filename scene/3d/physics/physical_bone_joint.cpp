/*
 * Holds the settings of one joint as a flat list of floats, laid out by a constant table for its
 * type. The constructor fills the list with the table's defaults, and scripts reach the values by
 * name through a search that gives an index into it. From an index, the remainder by the table's
 * length is the row and the quotient is the axis; all methods here depend on that layout. `make`
 * creates the joint on the server and hands it every value.
 */
#include "scene/3d/physics/physical_bone_joint.h"

#include "servers/physics_3d/physics_server.h"

namespace {

// Decides how a value is converted for scripts, and whether the server gets it as a parameter or
// as a flag. A flag is kept as 0 or 1 among the floats.
enum Kind : uint8_t {
	NUMBER,
	ANGLE,
	FLAG,
};

// One row serves as default, property description and server mapping, so a new setting needs only
// a new row.
struct Setting {
	// Without the prefix and, for six degrees of freedom, without the axis.
	const char *name;
	Kind kind;
	// Degrees for angles.
	float value;
	// For editing; null for any number.
	const char *range;
	// Of the server's parameters for this joint, or of its flags.
	int param;
};

// Lets arrays of different lengths be handled alike. The default is an empty table, for a type
// without settings.
struct Table {
	const Setting *settings = nullptr;
	int count = 0;
};

// The order of the rows is the order of the values and of the listed properties. Values are found
// by name, so rows can change places but not names.
constexpr Setting PIN_SETTINGS[] = {
	{ "bias", NUMBER, 0.3f, "0.01,0.99,0.01", PhysicsServer::PIN_JOINT_BIAS },
	{ "damping", NUMBER, 1, "0.01,8.0,0.01", PhysicsServer::PIN_JOINT_DAMPING },
	{ "impulse_clamp", NUMBER, 0, "0.0,64.0,0.01", PhysicsServer::PIN_JOINT_IMPULSE_CLAMP },
};
// The angles here are converted when they are loaded: the swing span of 45 is stored as about
// 0.785.
constexpr Setting CONE_SETTINGS[] = {
	{ "swing_span", ANGLE, 45, "-180,180,0.01", PhysicsServer::CONE_TWIST_JOINT_SWING_SPAN },
	{ "twist_span", ANGLE, 180, "-40000,40000,0.1,or_lesser,or_greater", PhysicsServer::CONE_TWIST_JOINT_TWIST_SPAN },
	{ "bias", NUMBER, 0.3f, "0.01,16.0,0.01", PhysicsServer::CONE_TWIST_JOINT_BIAS },
	{ "softness", NUMBER, 0.8f, "0.01,16.0,0.01", PhysicsServer::CONE_TWIST_JOINT_SOFTNESS },
	{ "relaxation", NUMBER, 1, "0.01,16.0,0.01", PhysicsServer::CONE_TWIST_JOINT_RELAXATION },
};
// Flags and parameters are numbered by separate server enums and may share a number; the kind
// tells them apart. The limits begin at 90 and -90 degrees but are switched off.
constexpr Setting HINGE_SETTINGS[] = {
	{ "angular_limit_enabled", FLAG, 0, nullptr, PhysicsServer::HINGE_JOINT_FLAG_USE_LIMIT },
	{ "angular_limit_upper", ANGLE, 90, "-180,180,0.01", PhysicsServer::HINGE_JOINT_LIMIT_UPPER },
	{ "angular_limit_lower", ANGLE, -90, "-180,180,0.01", PhysicsServer::HINGE_JOINT_LIMIT_LOWER },
	{ "angular_limit_bias", NUMBER, 0.3f, "0.01,0.99,0.01", PhysicsServer::HINGE_JOINT_LIMIT_BIAS },
	{ "angular_limit_softness", NUMBER, 0.9f, "0.01,16,0.01", PhysicsServer::HINGE_JOINT_LIMIT_SOFTNESS },
	{ "angular_limit_relaxation", NUMBER, 1, "0.01,16,0.01", PhysicsServer::HINGE_JOINT_LIMIT_RELAXATION },
};
// Distances and angles stand side by side here; only rows marked as angles are converted.
constexpr Setting SLIDER_SETTINGS[] = {
	{ "linear_limit_upper", NUMBER, 1, nullptr, PhysicsServer::SLIDER_JOINT_LINEAR_LIMIT_UPPER },
	{ "linear_limit_lower", NUMBER, -1, nullptr, PhysicsServer::SLIDER_JOINT_LINEAR_LIMIT_LOWER },
	{ "linear_limit_softness", NUMBER, 1, "0.01,16.0,0.01", PhysicsServer::SLIDER_JOINT_LINEAR_LIMIT_SOFTNESS },
	{ "linear_limit_restitution", NUMBER, 0.7f, "0.01,16.0,0.01", PhysicsServer::SLIDER_JOINT_LINEAR_LIMIT_RESTITUTION },
	{ "linear_limit_damping", NUMBER, 1, "0,16.0,0.01", PhysicsServer::SLIDER_JOINT_LINEAR_LIMIT_DAMPING },
	{ "angular_limit_upper", ANGLE, 0, "-180,180,0.01", PhysicsServer::SLIDER_JOINT_ANGULAR_LIMIT_UPPER },
	{ "angular_limit_lower", ANGLE, 0, "-180,180,0.01", PhysicsServer::SLIDER_JOINT_ANGULAR_LIMIT_LOWER },
	{ "angular_limit_softness", NUMBER, 1, "0.01,16.0,0.01", PhysicsServer::SLIDER_JOINT_ANGULAR_LIMIT_SOFTNESS },
	{ "angular_limit_restitution", NUMBER, 0.7f, "0.01,16.0,0.01", PhysicsServer::SLIDER_JOINT_ANGULAR_LIMIT_RESTITUTION },
	{ "angular_limit_damping", NUMBER, 1, "0,16.0,0.01", PhysicsServer::SLIDER_JOINT_ANGULAR_LIMIT_DAMPING },
};
// Rows with plain numbers are the springs, for which the server has no names.
constexpr Setting SIX_DOF_SETTINGS[] = {
	{ "linear_limit_enabled", FLAG, 1, nullptr, PhysicsServer::G6DOF_JOINT_FLAG_ENABLE_LINEAR_LIMIT },
	{ "linear_limit_upper", NUMBER, 0, nullptr, PhysicsServer::G6DOF_JOINT_LINEAR_UPPER_LIMIT },
	{ "linear_limit_lower", NUMBER, 0, nullptr, PhysicsServer::G6DOF_JOINT_LINEAR_LOWER_LIMIT },
	{ "linear_limit_softness", NUMBER, 0.7f, "0.01,16,0.01", PhysicsServer::G6DOF_JOINT_LINEAR_LIMIT_SOFTNESS },
	{ "linear_spring_enabled", FLAG, 0, nullptr, 3 },
	{ "linear_spring_stiffness", NUMBER, 0, nullptr, 7 },
	{ "linear_spring_damping", NUMBER, 0, nullptr, 8 },
	{ "linear_equilibrium_point", NUMBER, 0, nullptr, 9 },
	{ "linear_restitution", NUMBER, 0.5f, "0.01,16,0.01", PhysicsServer::G6DOF_JOINT_LINEAR_RESTITUTION },
	{ "linear_damping", NUMBER, 1, "0.01,16,0.01", PhysicsServer::G6DOF_JOINT_LINEAR_DAMPING },
	{ "angular_limit_enabled", FLAG, 1, nullptr, PhysicsServer::G6DOF_JOINT_FLAG_ENABLE_ANGULAR_LIMIT },
	{ "angular_limit_upper", ANGLE, 0, "-180,180,0.01", PhysicsServer::G6DOF_JOINT_ANGULAR_UPPER_LIMIT },
	{ "angular_limit_lower", ANGLE, 0, "-180,180,0.01", PhysicsServer::G6DOF_JOINT_ANGULAR_LOWER_LIMIT },
	{ "angular_limit_softness", NUMBER, 0.5f, "0.01,16,0.01", PhysicsServer::G6DOF_JOINT_ANGULAR_LIMIT_SOFTNESS },
	{ "angular_restitution", NUMBER, 0, "0.01,16,0.01", PhysicsServer::G6DOF_JOINT_ANGULAR_RESTITUTION },
	{ "angular_damping", NUMBER, 1, "0.01,16,0.01", PhysicsServer::G6DOF_JOINT_ANGULAR_DAMPING },
	{ "erp", NUMBER, 0.5f, nullptr, PhysicsServer::G6DOF_JOINT_ANGULAR_ERP },
	{ "angular_spring_enabled", FLAG, 0, nullptr, 2 },
	{ "angular_spring_stiffness", NUMBER, 0, nullptr, 19 },
	{ "angular_spring_damping", NUMBER, 0, nullptr, 20 },
	{ "angular_equilibrium_point", NUMBER, 0, nullptr, 21 },
};

constexpr const char *PREFIX = "joint_constraints/";
// The position is the axis number, which `make` casts to `Vector3::Axis`.
constexpr const char *AXES[] = { "x", "y", "z" };

// Takes the length from the array's type, so it can't disagree with the rows.
template <int N>
constexpr Table make_table(const Setting (&p_settings)[N]) {
	return { p_settings, N };
}

Table get_table(PhysicalBoneJoint::Type p_type) {
	switch (p_type) {
		case PhysicalBoneJoint::PIN: return make_table(PIN_SETTINGS);
		case PhysicalBoneJoint::CONE: return make_table(CONE_SETTINGS);
		case PhysicalBoneJoint::HINGE: return make_table(HINGE_SETTINGS);
		case PhysicalBoneJoint::SLIDER: return make_table(SLIDER_SETTINGS);
		case PhysicalBoneJoint::SIX_DOF: return make_table(SIX_DOF_SETTINGS);
		case PhysicalBoneJoint::NONE: break;
	}
	// A count of 0. Callers divide by the count only once they have a value or a found index,
	// neither of which exists for an empty table.
	return Table();
}

}

// One pass over the table, or three for six degrees of freedom: 21 rows make 63 values, with x at
// 0 to 20, y at 21 to 41 and z at 42 to 62.
PhysicalBoneJoint::PhysicalBoneJoint(Type p_type) : type(p_type) {
	const Table table = get_table(type);
	for (int axis = 0; axis < (type == SIX_DOF ? 3 : 1); ++axis) {
		for (int i = 0; i < table.count; ++i) {
			const Setting &setting = table.settings[i];
			values.push_back(setting.kind == ANGLE ? float(Math::deg2rad(double(setting.value))) : setting.value);
		}
	}
}

// Finds the index for a full property name. For six degrees of freedom
// "joint_constraints/y/linear_limit_lower" splits into axis y, which starts at 21, and row 2,
// which gives 23.
int PhysicalBoneJoint::_find(const String &p_name) const {
	if (!p_name.begins_with(PREFIX)) {
		return -1;
	}
	const Table table = get_table(type);
	int first = 0;
	// The length asked for is longer than what remains; the string simply ends there.
	String key = p_name.substr(int(strlen(PREFIX)), p_name.length());
	if (type == SIX_DOF) {
		const String axis = key.get_slice("/", 0);
		first = axis == AXES[0] ? 0 : axis == AXES[1] ? table.count : axis == AXES[2] ? 2 * table.count : -1;
		// Refuses an unknown axis, and an axis with no setting after it, such as
		// "joint_constraints/x".
		if (first < 0 || key.get_slice_count("/") < 2) {
			return -1;
		}
		key = key.get_slice("/", 1);
	}
	for (int i = 0; i < table.count; ++i) {
		if (key == table.settings[i].name) {
			return first + i;
		}
	}
	return -1;
}

// False tells the caller that the name is no setting of this type; nothing is changed then.
bool PhysicalBoneJoint::set(const String &p_name, const Variant &p_value) {
	const int index = _find(p_name);
	if (index < 0) {
		return false;
	}
	const Table table = get_table(type);
	// Takes the axis out of the index: 23 % 21 is row 2, whichever axis was meant.
	switch (table.settings[index % table.count].kind) {
		case NUMBER: values[index] = p_value; break;
		// From degrees to radians, so 90 is kept as about 1.571. `get` turns it back.
		case ANGLE: values[index] = Math::deg2rad(double(p_value)); break;
		case FLAG: values[index] = bool(p_value); break;
	}
	return true;
}

// The reverse of `set`. An angle may return with a slight rounding error, as it is stored as a
// float. On false, `r_value` is untouched.
bool PhysicalBoneJoint::get(const String &p_name, Variant &r_value) const {
	const int index = _find(p_name);
	if (index < 0) {
		return false;
	}
	const Table table = get_table(type);
	switch (table.settings[index % table.count].kind) {
		case NUMBER: r_value = values[index]; break;
		case ANGLE: r_value = Math::rad2deg(double(values[index])); break;
		// Handed out as a bool, to agree with the type that the property list declares.
		case FLAG: r_value = values[index] != 0; break;
	}
	return true;
}

// Builds the same names that `_find` takes apart, for example "joint_constraints/z/erp"; the two
// must change together.
void PhysicalBoneJoint::get_property_list(List<PropertyInfo> *p_list) const {
	const Table table = get_table(type);
	for (int i = 0; i < int(values.size()); ++i) {
		const Setting &setting = table.settings[i % table.count];
		const String axis = type == SIX_DOF ? String(AXES[i / table.count]) + "/" : String();
		// A row without a range gets no hint and an empty text, so null never reaches the string.
		p_list->push_back(PropertyInfo(setting.kind == FLAG ? Variant::BOOL : Variant::REAL, PREFIX + axis + setting.name,
				setting.range ? PROPERTY_HINT_RANGE : PROPERTY_HINT_NONE, setting.range ? setting.range : ""));
	}
}

// The caller owns the joint that is returned and has to free it. It gets the first frame for the
// body above and the second for the bone's own.
RID PhysicalBoneJoint::make(const RID &p_body_a, const Transform &p_frame_a, const RID &p_body_b, const Transform &p_frame_b) const {
	PhysicsServer *server = PhysicsServer::get_singleton();
	RID joint;
	switch (type) {
		case NONE: break;
		// A pin holds two points together, so the rotation of the frames plays no part.
		case PIN: joint = server->joint_create_pin(p_body_a, p_frame_a.origin, p_body_b, p_frame_b.origin); break;
		case CONE: joint = server->joint_create_cone_twist(p_body_a, p_frame_a, p_body_b, p_frame_b); break;
		case HINGE: joint = server->joint_create_hinge(p_body_a, p_frame_a, p_body_b, p_frame_b); break;
		case SLIDER: joint = server->joint_create_slider(p_body_a, p_frame_a, p_body_b, p_frame_b); break;
		case SIX_DOF: joint = server->joint_create_generic_6dof(p_body_a, p_frame_a, p_body_b, p_frame_b); break;
	}
	// No joint came about, as for the type without one, so there is nothing to configure.
	if (!joint.is_valid()) {
		return joint;
	}
	const Table table = get_table(type);
	for (int i = 0; i < int(values.size()); ++i) {
		const Setting &setting = table.settings[i % table.count];
		// Only six degrees of freedom use the axis; for the other types the index stays below the
		// count and this is 0.
		const Vector3::Axis axis = Vector3::Axis(i / table.count);
		const float value = values[i];
		switch (type) {
			case NONE: break;
			case PIN: server->pin_joint_set_param(joint, PhysicsServer::PinJointParam(setting.param), value); break;
			case CONE: server->cone_twist_joint_set_param(joint, PhysicsServer::ConeTwistJointParam(setting.param), value); break;
			case HINGE:
				// The row's number belongs to a different enum for a flag, so it must go to the
				// flag call.
				if (setting.kind == FLAG) {
					server->hinge_joint_set_flag(joint, PhysicsServer::HingeJointFlag(setting.param), value != 0);
				} else {
					server->hinge_joint_set_param(joint, PhysicsServer::HingeJointParam(setting.param), value);
				}
				break;
			case SLIDER: server->slider_joint_set_param(joint, PhysicsServer::SliderJointParam(setting.param), value); break;
			case SIX_DOF:
				// As for the hinge, but set for each axis on its own: value 23 is the lower linear
				// limit of y.
				if (setting.kind == FLAG) {
					server->generic_6dof_joint_set_flag(joint, axis, PhysicsServer::G6DOFJointAxisFlag(setting.param), value != 0);
				} else {
					server->generic_6dof_joint_set_param(joint, axis, PhysicsServer::G6DOFJointAxisParam(setting.param), value);
				}
				break;
		}
	}
	return joint;
}
