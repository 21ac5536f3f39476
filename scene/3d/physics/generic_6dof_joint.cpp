/*
 * Stores the settings of the three axes and passes them on to a server joint that lets each axis
 * have its own limits, motors and springs. Joint calls _build_joint when bodies or tree change,
 * and that sends everything stored to the new joint. Later changes go through _set_param and
 * _set_flag, which store the value and send just that one if a joint exists. If the joint's place
 * is mirrored, _send_param turns the values along the axes round on their way out, while the
 * stored ones stay as they were set. The editor's properties come from one table that is run
 * through for each axis.
 */
#include "scene/3d/physics/generic_6dof_joint.h"

namespace {

// One row describes a property for all three axes; _bind_methods puts the axis into the group and
// into both method names.
struct Property {
	// The axis follows it: "linear_limit" becomes "linear_limit_x" and the two others.
	const char *group;
	// Comes after the slash, as in "linear_limit_x/enabled".
	const char *name;
	// Least value, greatest value and step for the editor. It is only a hint: the setters here
	// don't clamp.
	const char *range;
	// Without the axis.
	const char *setter;
	// Gets the same axis ending as the setter.
	const char *getter;
	// The Param or Flag that goes to setter and getter as their first argument. It is -1 for the
	// angle limits, whose methods take nothing but the angle.
	int index;
};

// Of each axis.
constexpr Property PROPERTIES[] = {
	{ "linear_limit", "enabled", "", "set_flag", "get_flag", Generic6DOFJoint::FLAG_ENABLE_LINEAR_LIMIT },
	{ "linear_limit", "upper_distance", "", "set_param", "get_param", Generic6DOFJoint::PARAM_LINEAR_UPPER_LIMIT },
	{ "linear_limit", "lower_distance", "", "set_param", "get_param", Generic6DOFJoint::PARAM_LINEAR_LOWER_LIMIT },
	{ "linear_limit", "softness", "0.01,16,0.01", "set_param", "get_param", Generic6DOFJoint::PARAM_LINEAR_LIMIT_SOFTNESS },
	{ "linear_limit", "restitution", "0.01,16,0.01", "set_param", "get_param", Generic6DOFJoint::PARAM_LINEAR_RESTITUTION },
	{ "linear_limit", "damping", "0.01,16,0.01", "set_param", "get_param", Generic6DOFJoint::PARAM_LINEAR_DAMPING },
	{ "linear_motor", "enabled", "", "set_flag", "get_flag", Generic6DOFJoint::FLAG_ENABLE_LINEAR_MOTOR },
	{ "linear_motor", "target_velocity", "", "set_param", "get_param", Generic6DOFJoint::PARAM_LINEAR_MOTOR_TARGET_VELOCITY },
	{ "linear_motor", "force_limit", "", "set_param", "get_param", Generic6DOFJoint::PARAM_LINEAR_MOTOR_FORCE_LIMIT },
	{ "linear_spring", "enabled", "", "set_flag", "get_flag", Generic6DOFJoint::FLAG_ENABLE_LINEAR_SPRING },
	{ "linear_spring", "stiffness", "", "set_param", "get_param", Generic6DOFJoint::PARAM_LINEAR_SPRING_STIFFNESS },
	{ "linear_spring", "damping", "", "set_param", "get_param", Generic6DOFJoint::PARAM_LINEAR_SPRING_DAMPING },
	{ "linear_spring", "equilibrium_point", "", "set_param", "get_param", Generic6DOFJoint::PARAM_LINEAR_SPRING_EQUILIBRIUM_POINT },
	{ "angular_limit", "enabled", "", "set_flag", "get_flag", Generic6DOFJoint::FLAG_ENABLE_ANGULAR_LIMIT },
	{ "angular_limit", "upper_angle", "-180,180,0.01", "_set_angular_hi_limit", "_get_angular_hi_limit", -1 },
	{ "angular_limit", "lower_angle", "-180,180,0.01", "_set_angular_lo_limit", "_get_angular_lo_limit", -1 },
	{ "angular_limit", "softness", "0.01,16,0.01", "set_param", "get_param", Generic6DOFJoint::PARAM_ANGULAR_LIMIT_SOFTNESS },
	{ "angular_limit", "restitution", "0.01,16,0.01", "set_param", "get_param", Generic6DOFJoint::PARAM_ANGULAR_RESTITUTION },
	{ "angular_limit", "damping", "0.01,16,0.01", "set_param", "get_param", Generic6DOFJoint::PARAM_ANGULAR_DAMPING },
	{ "angular_limit", "force_limit", "", "set_param", "get_param", Generic6DOFJoint::PARAM_ANGULAR_FORCE_LIMIT },
	{ "angular_limit", "erp", "", "set_param", "get_param", Generic6DOFJoint::PARAM_ANGULAR_ERP },
	{ "angular_motor", "enabled", "", "set_flag", "get_flag", Generic6DOFJoint::FLAG_ENABLE_MOTOR },
	{ "angular_motor", "target_velocity", "", "set_param", "get_param", Generic6DOFJoint::PARAM_ANGULAR_MOTOR_TARGET_VELOCITY },
	{ "angular_motor", "force_limit", "", "set_param", "get_param", Generic6DOFJoint::PARAM_ANGULAR_MOTOR_FORCE_LIMIT },
	{ "angular_spring", "enabled", "", "set_flag", "get_flag", Generic6DOFJoint::FLAG_ENABLE_ANGULAR_SPRING },
	{ "angular_spring", "stiffness", "", "set_param", "get_param", Generic6DOFJoint::PARAM_ANGULAR_SPRING_STIFFNESS },
	{ "angular_spring", "damping", "", "set_param", "get_param", Generic6DOFJoint::PARAM_ANGULAR_SPRING_DAMPING },
	{ "angular_spring", "equilibrium_point", "", "set_param", "get_param", Generic6DOFJoint::PARAM_ANGULAR_SPRING_EQUILIBRIUM_POINT },
};

}

// Fetches the singleton at each use, so no pointer to it is kept here.
static PhysicsServer *server() { return PhysicsServer::get_singleton(); }

// Creates the joint and sends it all that is stored: 22 params and 6 flags for each of the three
// axes. p_body_a must not be null; a null p_body_b is the world, which goes to the server as an
// empty RID with a frame in global coordinates.
RID Generic6DOFJoint::_build_joint(const PhysicsBody *p_body_a, const PhysicsBody *p_body_b) {
	const RID built = server()->joint_create_generic_6dof(
			p_body_a->get_rid(), _get_frame(p_body_a), p_body_b ? p_body_b->get_rid() : RID(), _get_frame(p_body_b));
	// If the server gave no joint, nothing is sent and the caller gets the invalid RID to report.
	for (int axis = 0; built.is_valid() && axis < 3; ++axis) {
		for (int i = 0; i < PARAM_MAX; ++i) {
			// The new RID is passed along, because get_joint() doesn't return it before this
			// method is done.
			_send_param(built, Vector3::Axis(axis), Param(i));
		}
		for (int i = 0; i < FLAG_MAX; ++i) {
			static_assert(int(FLAG_ENABLE_LINEAR_MOTOR) == int(PhysicsServer::G6DOF_JOINT_FLAG_ENABLE_LINEAR_MOTOR));
			// The flag crosses over by its number, so the order of the enum matters here and must
			// not be changed on one side alone.
			server()->generic_6dof_joint_set_flag(
					built, Vector3::Axis(axis), PhysicsServer::G6DOFJointAxisFlag(i), axes[axis].flag_values[i]);
		}
	}
	return built;
}

// Sends one stored value, adapted to a mirrored place. _get_frame makes such a place right-handed
// by negating all three axes, so a way of 2 along the node's axis is -2 along the server's.
// Turning needs no change: negating all axes leaves a rotation as it is.
void Generic6DOFJoint::_send_param(const RID &p_joint, Vector3::Axis p_axis, Param p_param) const {
	static_assert(int(PARAM_ANGULAR_MOTOR_FORCE_LIMIT) == int(PhysicsServer::G6DOF_JOINT_ANGULAR_MOTOR_FORCE_LIMIT));
	// Starts as the same number on the server's side; only the linear limits below are sent under
	// another.
	int param = p_param;
	float value = axes[p_axis].param_values[p_param];
	if (is_mirrored()) {
		switch (p_param) {
			case PARAM_LINEAR_LOWER_LIMIT:
			// Negating a range also swaps its ends: lower -1 and upper 3 must arrive as lower -3
			// and upper 1. The sum of both numbers minus one of them gives the other, so the lower
			// limit's 1 is sent as the upper one.
			case PARAM_LINEAR_UPPER_LIMIT: param = PARAM_LINEAR_LOWER_LIMIT + PARAM_LINEAR_UPPER_LIMIT - p_param; [[fallthrough]];
			// A velocity and a point have a direction but no partner, so these two only change
			// their sign.
			case PARAM_LINEAR_MOTOR_TARGET_VELOCITY:
			case PARAM_LINEAR_SPRING_EQUILIBRIUM_POINT: value = -value; break;
			// Softness, damping, force limits and the like have no direction along the axis, and
			// the angular ones stay as they are.
			default: break;
		}
	}
	server()->generic_6dof_joint_set_param(p_joint, p_axis, PhysicsServer::G6DOFJointAxisParam(param), value);
}

// Stores first, so that the value isn't lost without a joint: the next _build_joint sends it. The
// axis isn't checked, since the callers in the class pass fixed ones.
void Generic6DOFJoint::_set_param(Vector3::Axis p_axis, Param p_param, float p_value) {
	FAIL_INDEX(p_param, PARAM_MAX);
	axes[p_axis].param_values[p_param] = p_value;
	if (get_joint().is_valid()) {
		// One value is enough. With a mirrored place, each linear limit still lands on the
		// opposite one of the server, whichever of the two is set first.
		_send_param(get_joint(), p_axis, p_param);
	}
}

// Returns what was set, not what was sent, so a mirrored joint shows no turned values to the
// editor or to scripts.
float Generic6DOFJoint::_get_param(Vector3::Axis p_axis, Param p_param) const {
	FAIL_INDEX_V(p_param, PARAM_MAX, 0);
	return axes[p_axis].param_values[p_param];
}

// Works like _set_param, but flags have no direction and go out unchanged even for a mirrored
// joint.
void Generic6DOFJoint::_set_flag(Vector3::Axis p_axis, Flag p_flag, bool p_enabled) {
	FAIL_INDEX(p_flag, FLAG_MAX);
	axes[p_axis].flag_values[p_flag] = p_enabled;
	if (get_joint().is_valid()) {
		server()->generic_6dof_joint_set_flag(get_joint(), p_axis, PhysicsServer::G6DOFJointAxisFlag(p_flag), p_enabled);
	}
}

bool Generic6DOFJoint::_get_flag(Vector3::Axis p_axis, Flag p_flag) const {
	FAIL_INDEX_V(p_flag, FLAG_MAX, false);
	return axes[p_axis].flag_values[p_flag];
}

void Generic6DOFJoint::_bind_methods() {
	// The methods come first, since the properties below refer to them by name. Each axis needs
	// methods of its own, because a property can hand over one index, and that is taken by the
	// param or flag.
	ClassDB::bind_method({ "_set_angular_hi_limit_x", "angle" }, &Generic6DOFJoint::_set_angular_hi_limit_x);
	ClassDB::bind_method({ "_get_angular_hi_limit_x" }, &Generic6DOFJoint::_get_angular_hi_limit_x);
	ClassDB::bind_method({ "_set_angular_lo_limit_x", "angle" }, &Generic6DOFJoint::_set_angular_lo_limit_x);
	ClassDB::bind_method({ "_get_angular_lo_limit_x" }, &Generic6DOFJoint::_get_angular_lo_limit_x);
	ClassDB::bind_method({ "_set_angular_hi_limit_y", "angle" }, &Generic6DOFJoint::_set_angular_hi_limit_y);
	ClassDB::bind_method({ "_get_angular_hi_limit_y" }, &Generic6DOFJoint::_get_angular_hi_limit_y);
	ClassDB::bind_method({ "_set_angular_lo_limit_y", "angle" }, &Generic6DOFJoint::_set_angular_lo_limit_y);
	ClassDB::bind_method({ "_get_angular_lo_limit_y" }, &Generic6DOFJoint::_get_angular_lo_limit_y);
	ClassDB::bind_method({ "_set_angular_hi_limit_z", "angle" }, &Generic6DOFJoint::_set_angular_hi_limit_z);
	ClassDB::bind_method({ "_get_angular_hi_limit_z" }, &Generic6DOFJoint::_get_angular_hi_limit_z);
	ClassDB::bind_method({ "_set_angular_lo_limit_z", "angle" }, &Generic6DOFJoint::_set_angular_lo_limit_z);
	ClassDB::bind_method({ "_get_angular_lo_limit_z" }, &Generic6DOFJoint::_get_angular_lo_limit_z);
	ClassDB::bind_method({ "set_param_x", "param", "value" }, &Generic6DOFJoint::set_param_x);
	ClassDB::bind_method({ "get_param_x", "param" }, &Generic6DOFJoint::get_param_x);
	ClassDB::bind_method({ "set_param_y", "param", "value" }, &Generic6DOFJoint::set_param_y);
	ClassDB::bind_method({ "get_param_y", "param" }, &Generic6DOFJoint::get_param_y);
	ClassDB::bind_method({ "set_param_z", "param", "value" }, &Generic6DOFJoint::set_param_z);
	ClassDB::bind_method({ "get_param_z", "param" }, &Generic6DOFJoint::get_param_z);
	ClassDB::bind_method({ "set_flag_x", "flag", "value" }, &Generic6DOFJoint::set_flag_x);
	ClassDB::bind_method({ "get_flag_x", "flag" }, &Generic6DOFJoint::get_flag_x);
	ClassDB::bind_method({ "set_flag_y", "flag", "value" }, &Generic6DOFJoint::set_flag_y);
	ClassDB::bind_method({ "get_flag_y", "flag" }, &Generic6DOFJoint::get_flag_y);
	ClassDB::bind_method({ "set_flag_z", "flag", "value" }, &Generic6DOFJoint::set_flag_z);
	ClassDB::bind_method({ "get_flag_z", "flag" }, &Generic6DOFJoint::get_flag_z);

	// The axis is the outer loop, so all properties of x are registered before those of y and z.
	for (const char *axis : { "_x", "_y", "_z" }) {
		for (const Property &property : PROPERTIES) {
			// Compares as String, by content; comparing the two pointers would depend on how
			// literals are stored. Only the rows with set_flag hold a bool, the rest a number.
			const bool is_flag = String(property.setter) == "set_flag";
			// The row for the linear motor's target velocity becomes
			// "linear_motor_x/target_velocity" with set_param_x and get_param_x.
			BIND_PROPERTY(PropertyInfo(is_flag ? Variant::BOOL : Variant::REAL, String(property.group) + axis + "/" + property.name,
								  *property.range ? PROPERTY_HINT_RANGE : PROPERTY_HINT_NONE, property.range),
					String(property.setter) + axis, String(property.getter) + axis, property.index);
		}
	}

	// Scripts need these names for the first argument of the param and flag methods.
	BIND_ENUM_CONSTANT(PARAM_LINEAR_LOWER_LIMIT);
	BIND_ENUM_CONSTANT(PARAM_LINEAR_UPPER_LIMIT);
	BIND_ENUM_CONSTANT(PARAM_LINEAR_LIMIT_SOFTNESS);
	BIND_ENUM_CONSTANT(PARAM_LINEAR_RESTITUTION);
	BIND_ENUM_CONSTANT(PARAM_LINEAR_DAMPING);
	BIND_ENUM_CONSTANT(PARAM_LINEAR_MOTOR_TARGET_VELOCITY);
	BIND_ENUM_CONSTANT(PARAM_LINEAR_MOTOR_FORCE_LIMIT);
	BIND_ENUM_CONSTANT(PARAM_LINEAR_SPRING_STIFFNESS);
	BIND_ENUM_CONSTANT(PARAM_LINEAR_SPRING_DAMPING);
	BIND_ENUM_CONSTANT(PARAM_LINEAR_SPRING_EQUILIBRIUM_POINT);
	BIND_ENUM_CONSTANT(PARAM_ANGULAR_LOWER_LIMIT);
	BIND_ENUM_CONSTANT(PARAM_ANGULAR_UPPER_LIMIT);
	BIND_ENUM_CONSTANT(PARAM_ANGULAR_LIMIT_SOFTNESS);
	BIND_ENUM_CONSTANT(PARAM_ANGULAR_DAMPING);
	BIND_ENUM_CONSTANT(PARAM_ANGULAR_RESTITUTION);
	BIND_ENUM_CONSTANT(PARAM_ANGULAR_FORCE_LIMIT);
	BIND_ENUM_CONSTANT(PARAM_ANGULAR_ERP);
	BIND_ENUM_CONSTANT(PARAM_ANGULAR_MOTOR_TARGET_VELOCITY);
	BIND_ENUM_CONSTANT(PARAM_ANGULAR_MOTOR_FORCE_LIMIT);
	BIND_ENUM_CONSTANT(PARAM_ANGULAR_SPRING_STIFFNESS);
	BIND_ENUM_CONSTANT(PARAM_ANGULAR_SPRING_DAMPING);
	BIND_ENUM_CONSTANT(PARAM_ANGULAR_SPRING_EQUILIBRIUM_POINT);
	// The number of params, not a param itself: the setter and the getter refuse it.
	BIND_ENUM_CONSTANT(PARAM_MAX);
	BIND_ENUM_CONSTANT(FLAG_ENABLE_LINEAR_LIMIT);
	BIND_ENUM_CONSTANT(FLAG_ENABLE_ANGULAR_LIMIT);
	BIND_ENUM_CONSTANT(FLAG_ENABLE_LINEAR_SPRING);
	BIND_ENUM_CONSTANT(FLAG_ENABLE_ANGULAR_SPRING);
	BIND_ENUM_CONSTANT(FLAG_ENABLE_MOTOR);
	BIND_ENUM_CONSTANT(FLAG_ENABLE_LINEAR_MOTOR);
	BIND_ENUM_CONSTANT(FLAG_MAX);
}
