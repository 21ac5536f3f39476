// Holds two bodies together with limits, motors and springs of its own for each way to move and to turn: along and around the joint's
// three axes.
#pragma once

#include "scene/3d/physics/joints.h"

// The settings live here and outlast the server joint, which Joint may free and build again at any
// time. Scripts and the editor reach them through methods for each axis, which lead to one private
// setter or getter for params and one for flags.
class Generic6DOFJoint : public Joint {
	OBJECT_CLASS(Generic6DOFJoint, Joint);

public:
	// The numbers serve as index into param_values and are also what the server gets, so a new
	// entry in the middle shifts both.
	enum Param : int {
		PARAM_LINEAR_LOWER_LIMIT,
		PARAM_LINEAR_UPPER_LIMIT,
		PARAM_LINEAR_LIMIT_SOFTNESS,
		PARAM_LINEAR_RESTITUTION,
		PARAM_LINEAR_DAMPING,
		PARAM_LINEAR_MOTOR_TARGET_VELOCITY,
		PARAM_LINEAR_MOTOR_FORCE_LIMIT,
		PARAM_LINEAR_SPRING_STIFFNESS,
		PARAM_LINEAR_SPRING_DAMPING,
		PARAM_LINEAR_SPRING_EQUILIBRIUM_POINT,
		// From here on the angles are in radians; only the methods with degrees further down
		// convert.
		PARAM_ANGULAR_LOWER_LIMIT,
		PARAM_ANGULAR_UPPER_LIMIT,
		PARAM_ANGULAR_LIMIT_SOFTNESS,
		PARAM_ANGULAR_DAMPING,
		PARAM_ANGULAR_RESTITUTION,
		PARAM_ANGULAR_FORCE_LIMIT,
		PARAM_ANGULAR_ERP,
		PARAM_ANGULAR_MOTOR_TARGET_VELOCITY,
		PARAM_ANGULAR_MOTOR_FORCE_LIMIT,
		PARAM_ANGULAR_SPRING_STIFFNESS,
		PARAM_ANGULAR_SPRING_DAMPING,
		PARAM_ANGULAR_SPRING_EQUILIBRIUM_POINT,
		// Sizes the array of values and bounds the checks, so it has to stay last.
		PARAM_MAX,
	};
	// Kept apart from Param, since flags are stored as bool and sent with another call.
	enum Flag : int {
		FLAG_ENABLE_LINEAR_LIMIT,
		FLAG_ENABLE_ANGULAR_LIMIT,
		FLAG_ENABLE_ANGULAR_SPRING,
		FLAG_ENABLE_LINEAR_SPRING,
		// The one that turns.
		FLAG_ENABLE_MOTOR,
		FLAG_ENABLE_LINEAR_MOTOR,
		FLAG_MAX,
	};

private:
	// What is set for one axis; all three start out the same.
	struct AxisSettings {
		// In the order of Param, by position: 0.7 is the linear limit's softness and 300 the
		// angular motor's force limit. A param put in between needs its value at the same place
		// here.
		float param_values[PARAM_MAX] = { 0, 0, 0.7f, 0.5f, 1, 0, 0, 0.01f, 0.01f, 0, 0, 0, 0.5f, 1, 0, 0, 0.5f, 0, 300, 0, 0, 0 };
		// The first two are the linear and the angular limit; the rest start as false. As both
		// ends of each limit are 0, a new joint leaves no room on any axis.
		bool flag_values[FLAG_MAX] = { true, true };
	};
	// Indexed by Vector3::Axis: 0 is x, 1 is y, 2 is z.
	AxisSettings axes[3];

	// Takes the joint as an argument, because _build_joint uses it before get_joint() knows the
	// new one.
	void _send_param(const RID &p_joint, Vector3::Axis p_axis, Param p_param) const;
	void _set_param(Vector3::Axis p_axis, Param p_param, float p_value);
	float _get_param(Vector3::Axis p_axis, Param p_param) const;
	void _set_flag(Vector3::Axis p_axis, Flag p_flag, bool p_enabled);
	bool _get_flag(Vector3::Axis p_axis, Flag p_flag) const;

protected:
	static void _bind_methods();
	RID _build_joint(const PhysicsBody *p_body_a, const PhysicsBody *p_body_b) override;

public:
	// Takes the raw value, which for angles means radians.
	void set_param_x(Param p_param, float p_value) { _set_param(Vector3::AXIS_X, p_param, p_value); }
	float get_param_x(Param p_param) const { return _get_param(Vector3::AXIS_X, p_param); }
	void set_flag_x(Flag p_flag, bool p_enabled) { _set_flag(Vector3::AXIS_X, p_flag, p_enabled); }
	bool get_flag_x(Flag p_flag) const { return _get_flag(Vector3::AXIS_X, p_flag); }
	void set_param_y(Param p_param, float p_value) { _set_param(Vector3::AXIS_Y, p_param, p_value); }
	float get_param_y(Param p_param) const { return _get_param(Vector3::AXIS_Y, p_param); }
	void set_flag_y(Flag p_flag, bool p_enabled) { _set_flag(Vector3::AXIS_Y, p_flag, p_enabled); }
	bool get_flag_y(Flag p_flag) const { return _get_flag(Vector3::AXIS_Y, p_flag); }
	void set_param_z(Param p_param, float p_value) { _set_param(Vector3::AXIS_Z, p_param, p_value); }
	float get_param_z(Param p_param) const { return _get_param(Vector3::AXIS_Z, p_param); }
	void set_flag_z(Flag p_flag, bool p_enabled) { _set_flag(Vector3::AXIS_Z, p_flag, p_enabled); }
	bool get_flag_z(Flag p_flag) const { return _get_flag(Vector3::AXIS_Z, p_flag); }

	// Takes degrees and stores radians, so 180 becomes about 3.1416. It goes through set_param_x
	// and so reaches an existing joint at once.
	void _set_angular_hi_limit_x(float p_degrees) { set_param_x(PARAM_ANGULAR_UPPER_LIMIT, Math::deg2rad(p_degrees)); }
	// Converts back from the stored radians, so the result can differ from the degrees set by a
	// rounding error.
	float _get_angular_hi_limit_x() const { return Math::rad2deg(get_param_x(PARAM_ANGULAR_UPPER_LIMIT)); }
	void _set_angular_lo_limit_x(float p_degrees) { set_param_x(PARAM_ANGULAR_LOWER_LIMIT, Math::deg2rad(p_degrees)); }
	float _get_angular_lo_limit_x() const { return Math::rad2deg(get_param_x(PARAM_ANGULAR_LOWER_LIMIT)); }
	void _set_angular_hi_limit_y(float p_degrees) { set_param_y(PARAM_ANGULAR_UPPER_LIMIT, Math::deg2rad(p_degrees)); }
	float _get_angular_hi_limit_y() const { return Math::rad2deg(get_param_y(PARAM_ANGULAR_UPPER_LIMIT)); }
	void _set_angular_lo_limit_y(float p_degrees) { set_param_y(PARAM_ANGULAR_LOWER_LIMIT, Math::deg2rad(p_degrees)); }
	float _get_angular_lo_limit_y() const { return Math::rad2deg(get_param_y(PARAM_ANGULAR_LOWER_LIMIT)); }
	void _set_angular_hi_limit_z(float p_degrees) { set_param_z(PARAM_ANGULAR_UPPER_LIMIT, Math::deg2rad(p_degrees)); }
	float _get_angular_hi_limit_z() const { return Math::rad2deg(get_param_z(PARAM_ANGULAR_UPPER_LIMIT)); }
	void _set_angular_lo_limit_z(float p_degrees) { set_param_z(PARAM_ANGULAR_LOWER_LIMIT, Math::deg2rad(p_degrees)); }
	float _get_angular_lo_limit_z() const { return Math::rad2deg(get_param_z(PARAM_ANGULAR_LOWER_LIMIT)); }
};
