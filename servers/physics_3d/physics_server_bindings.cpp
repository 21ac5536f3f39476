// What scripts see of the 3D physics server. The order shows in the lists that they get.
#include "core/object/class_db.h"
#include "servers/physics_3d/physics_server.h"

// Registers the 3D physics classes with ClassDB so that scripts can reach them by name. Each class
// has its own _bind_methods, which ties a script name and argument names to a C++ member pointer
// and may then add constants or properties; no simulation work happens here. Scripts start from
// PhysicsServer, which deals in handles, and move on to the direct state of a body or space for
// closer work, while the two shape query classes carry settings and results. Script code depends
// on these names, so renaming or dropping an entry breaks callers, and moving one changes the
// listing.
void PhysicsServer::_bind_methods() {
	// In the braces the first string is the script name and the rest label the arguments in order.
	// The labels are plain text that the compiler does not compare with the C++ signature, so
	// change both together. An overload of a bound method would make its bare address ambiguous
	// and stop the build here.
	ClassDB::bind_method({ "shape_create", "type" }, &PhysicsServer::shape_create);
	// Creation takes a type but no dimensions, so a script follows shape_create with this call.
	// What data must hold depends on the type of the shape, and shape_get_type lets a caller find
	// that out from the handle alone.
	ClassDB::bind_method({ "shape_set_data", "shape", "data" }, &PhysicsServer::shape_set_data);
	ClassDB::bind_method({ "shape_get_type", "shape" }, &PhysicsServer::shape_get_type);
	ClassDB::bind_method({ "shape_get_data", "shape" }, &PhysicsServer::shape_get_data);
	ClassDB::bind_method({ "space_create" }, &PhysicsServer::space_create);
	// space_create has no argument for the active state, so switching a space on or off is a
	// separate step.
	ClassDB::bind_method({ "space_set_active", "space", "active" }, &PhysicsServer::space_set_active);
	ClassDB::bind_method({ "space_is_active", "space" }, &PhysicsServer::space_is_active);
	ClassDB::bind_method({ "space_set_param", "space", "param", "value" }, &PhysicsServer::space_set_param);
	ClassDB::bind_method({ "space_get_param", "space", "param" }, &PhysicsServer::space_get_param);
	ClassDB::bind_method({ "space_get_direct_state", "space" }, &PhysicsServer::space_get_direct_state);
	ClassDB::bind_method({ "area_create" }, &PhysicsServer::area_create);
	// area_create takes no arguments, so the space, shapes, layers and callbacks of an area are
	// all supplied by later calls on its handle.
	ClassDB::bind_method({ "area_set_space", "area", "space" }, &PhysicsServer::area_set_space);
	ClassDB::bind_method({ "area_get_space", "area" }, &PhysicsServer::area_get_space);
	ClassDB::bind_method({ "area_set_space_override_mode", "area", "mode" }, &PhysicsServer::area_set_space_override_mode);
	ClassDB::bind_method({ "area_get_space_override_mode", "area" }, &PhysicsServer::area_get_space_override_mode);
	// Default values fill the last parameters. The two here belong to transform and disabled, so
	// area_add_shape(area, shape) runs as area_add_shape(area, shape, Transform(), false), an
	// enabled shape with no offset. A new parameter added at the end without its own default would
	// shift these two onto the wrong arguments.
	ClassDB::bind_method(
			{ "area_add_shape", "area", "shape", "transform", "disabled" }, &PhysicsServer::area_add_shape, Transform(), false);
	// shape_idx is a position in the area's own list of shapes, not a shape handle, and runs from
	// 0 to area_get_shape_count - 1. Do not assume that an index kept from before
	// area_remove_shape still means the same shape.
	ClassDB::bind_method({ "area_set_shape", "area", "shape_idx", "shape" }, &PhysicsServer::area_set_shape);
	ClassDB::bind_method({ "area_set_shape_transform", "area", "shape_idx", "transform" }, &PhysicsServer::area_set_shape_transform);
	ClassDB::bind_method({ "area_set_shape_disabled", "area", "shape_idx", "disabled" }, &PhysicsServer::area_set_shape_disabled);
	ClassDB::bind_method({ "area_get_shape_count", "area" }, &PhysicsServer::area_get_shape_count);
	ClassDB::bind_method({ "area_get_shape", "area", "shape_idx" }, &PhysicsServer::area_get_shape);
	ClassDB::bind_method({ "area_get_shape_transform", "area", "shape_idx" }, &PhysicsServer::area_get_shape_transform);
	ClassDB::bind_method({ "area_remove_shape", "area", "shape_idx" }, &PhysicsServer::area_remove_shape);
	ClassDB::bind_method({ "area_clear_shapes", "area" }, &PhysicsServer::area_clear_shapes);
	// For areas the layer and mask are bound as setters with no getter beside them, unlike the
	// body versions below. A script that needs the values again has to remember them.
	ClassDB::bind_method({ "area_set_collision_layer", "area", "layer" }, &PhysicsServer::area_set_collision_layer);
	ClassDB::bind_method({ "area_set_collision_mask", "area", "mask" }, &PhysicsServer::area_set_collision_mask);
	ClassDB::bind_method({ "area_set_param", "area", "param", "value" }, &PhysicsServer::area_set_param);
	ClassDB::bind_method({ "area_set_transform", "area", "transform" }, &PhysicsServer::area_set_transform);
	ClassDB::bind_method({ "area_get_param", "area", "param" }, &PhysicsServer::area_get_param);
	ClassDB::bind_method({ "area_get_transform", "area" }, &PhysicsServer::area_get_transform);
	// The id is how a bare handle is linked back to a scripting object. It is a number rather than
	// a pointer, so holding it does not keep the object alive.
	ClassDB::bind_method({ "area_attach_object_instance_id", "area", "id" }, &PhysicsServer::area_attach_object_instance_id);
	ClassDB::bind_method({ "area_get_object_instance_id", "area" }, &PhysicsServer::area_get_object_instance_id);
	// The callback is given as a receiver and a method name in two arguments. As the method is
	// found by name, a misspelt one is not caught when the script is compiled into a call to this
	// server. Overlaps with other areas use the separate callback bound next.
	ClassDB::bind_method({ "area_set_monitor_callback", "area", "receiver", "method" }, &PhysicsServer::area_set_monitor_callback);
	ClassDB::bind_method(
			{ "area_set_area_monitor_callback", "area", "receiver", "method" }, &PhysicsServer::area_set_area_monitor_callback);
	ClassDB::bind_method({ "area_set_monitorable", "area", "monitorable" }, &PhysicsServer::area_set_monitorable);
	ClassDB::bind_method({ "area_set_ray_pickable", "area", "enable" }, &PhysicsServer::area_set_ray_pickable);
	ClassDB::bind_method({ "area_is_ray_pickable", "area" }, &PhysicsServer::area_is_ray_pickable);
	// Both arguments have defaults, so body_create() asks for a rigid body that does not start
	// asleep, and body_create(BODY_MODE_STATIC) changes the mode alone. The default uses the C++
	// enumerator directly, so it does not matter that the script constant of that name is bound
	// further down.
	ClassDB::bind_method({ "body_create", "mode", "init_sleeping" }, &PhysicsServer::body_create, BODY_MODE_RIGID, false);
	ClassDB::bind_method({ "body_set_space", "body", "space" }, &PhysicsServer::body_set_space);
	ClassDB::bind_method({ "body_get_space", "body" }, &PhysicsServer::body_get_space);
	ClassDB::bind_method({ "body_set_mode", "body", "mode" }, &PhysicsServer::body_set_mode);
	ClassDB::bind_method({ "body_get_mode", "body" }, &PhysicsServer::body_get_mode);
	ClassDB::bind_method({ "body_set_collision_layer", "body", "layer" }, &PhysicsServer::body_set_collision_layer);
	ClassDB::bind_method({ "body_get_collision_layer", "body" }, &PhysicsServer::body_get_collision_layer);
	ClassDB::bind_method({ "body_set_collision_mask", "body", "mask" }, &PhysicsServer::body_set_collision_mask);
	ClassDB::bind_method({ "body_get_collision_mask", "body" }, &PhysicsServer::body_get_collision_mask);
	// The defaults match those of area_add_shape, so a script can treat bodies and areas alike
	// when it adds shapes. Keep the two in step.
	ClassDB::bind_method(
			{ "body_add_shape", "body", "shape", "transform", "disabled" }, &PhysicsServer::body_add_shape, Transform(), false);
	ClassDB::bind_method({ "body_set_shape", "body", "shape_idx", "shape" }, &PhysicsServer::body_set_shape);
	ClassDB::bind_method({ "body_set_shape_transform", "body", "shape_idx", "transform" }, &PhysicsServer::body_set_shape_transform);
	ClassDB::bind_method({ "body_set_shape_disabled", "body", "shape_idx", "disabled" }, &PhysicsServer::body_set_shape_disabled);
	ClassDB::bind_method({ "body_get_shape_count", "body" }, &PhysicsServer::body_get_shape_count);
	ClassDB::bind_method({ "body_get_shape", "body", "shape_idx" }, &PhysicsServer::body_get_shape);
	ClassDB::bind_method({ "body_get_shape_transform", "body", "shape_idx" }, &PhysicsServer::body_get_shape_transform);
	ClassDB::bind_method({ "body_remove_shape", "body", "shape_idx" }, &PhysicsServer::body_remove_shape);
	ClassDB::bind_method({ "body_clear_shapes", "body" }, &PhysicsServer::body_clear_shapes);
	ClassDB::bind_method({ "body_attach_object_instance_id", "body", "id" }, &PhysicsServer::body_attach_object_instance_id);
	ClassDB::bind_method({ "body_get_object_instance_id", "body" }, &PhysicsServer::body_get_object_instance_id);
	ClassDB::bind_method({ "body_set_enable_continuous_collision_detection", "body", "enable" },
			&PhysicsServer::body_set_enable_continuous_collision_detection);
	ClassDB::bind_method(
			{ "body_is_continuous_collision_detection_enabled", "body" }, &PhysicsServer::body_is_continuous_collision_detection_enabled);
	// One setter covers every BODY_PARAM_ setting, so a new body parameter needs a new constant
	// below but no new method here.
	ClassDB::bind_method({ "body_set_param", "body", "param", "value" }, &PhysicsServer::body_set_param);
	ClassDB::bind_method({ "body_get_param", "body", "param" }, &PhysicsServer::body_get_param);
	ClassDB::bind_method({ "body_set_kinematic_safe_margin", "body", "margin" }, &PhysicsServer::body_set_kinematic_safe_margin);
	ClassDB::bind_method({ "body_get_kinematic_safe_margin", "body" }, &PhysicsServer::body_get_kinematic_safe_margin);
	// One pair of methods carries values of different types, and the state argument decides which
	// is meant: a transform for BODY_STATE_TRANSFORM, a vector for the velocities, a boolean for
	// the sleeping states. The caller must therefore pick a value that fits the state.
	ClassDB::bind_method({ "body_set_state", "body", "state", "value" }, &PhysicsServer::body_set_state);
	ClassDB::bind_method({ "body_get_state", "body", "state" }, &PhysicsServer::body_get_state);
	ClassDB::bind_method({ "body_add_central_force", "body", "force" }, &PhysicsServer::body_add_central_force);
	// Here the force comes first and the position second, the reverse of body_apply_impulse below.
	// Both are vectors, so swapping them raises no type error and simply gives the wrong push.
	ClassDB::bind_method({ "body_add_force", "body", "force", "position" }, &PhysicsServer::body_add_force);
	ClassDB::bind_method({ "body_add_torque", "body", "torque" }, &PhysicsServer::body_add_torque);
	ClassDB::bind_method({ "body_apply_central_impulse", "body", "impulse" }, &PhysicsServer::body_apply_central_impulse);
	// Position comes before impulse. Changing the order to match body_add_force would silently
	// alter the meaning of existing script calls, since arguments are passed by position.
	ClassDB::bind_method({ "body_apply_impulse", "body", "position", "impulse" }, &PhysicsServer::body_apply_impulse);
	ClassDB::bind_method({ "body_apply_torque_impulse", "body", "impulse" }, &PhysicsServer::body_apply_torque_impulse);
	ClassDB::bind_method({ "body_set_axis_velocity", "body", "axis_velocity" }, &PhysicsServer::body_set_axis_velocity);
	// The axis is one of the BODY_AXIS_ constants bound at the end of this method, with separate
	// entries for moving along and turning about X, Y and Z. Locking a body in place fully takes
	// six calls.
	ClassDB::bind_method({ "body_set_axis_lock", "body", "axis", "lock" }, &PhysicsServer::body_set_axis_lock);
	ClassDB::bind_method({ "body_is_axis_locked", "body", "axis" }, &PhysicsServer::body_is_axis_locked);
	// The second argument is another body, not a shape, so an exception covers the excepted body
	// as a whole. The remove call needs the same pair of handles.
	ClassDB::bind_method({ "body_add_collision_exception", "body", "excepted_body" }, &PhysicsServer::body_add_collision_exception);
	ClassDB::bind_method({ "body_remove_collision_exception", "body", "excepted_body" }, &PhysicsServer::body_remove_collision_exception);
	ClassDB::bind_method({ "body_set_max_contacts_reported", "body", "amount" }, &PhysicsServer::body_set_max_contacts_reported);
	ClassDB::bind_method({ "body_get_max_contacts_reported", "body" }, &PhysicsServer::body_get_max_contacts_reported);
	ClassDB::bind_method({ "body_set_omit_force_integration", "body", "enable" }, &PhysicsServer::body_set_omit_force_integration);
	ClassDB::bind_method({ "body_is_omitting_force_integration", "body" }, &PhysicsServer::body_is_omitting_force_integration);
	// Four arguments are named but one default is given, so it belongs to userdata: leaving that
	// out passes an empty Variant. The receiver and method must still be given.
	ClassDB::bind_method({ "body_set_force_integration_callback", "body", "receiver", "method", "userdata" },
			&PhysicsServer::body_set_force_integration_callback, Variant());
	ClassDB::bind_method({ "body_set_ray_pickable", "body", "enable" }, &PhysicsServer::body_set_ray_pickable);
	ClassDB::bind_method({ "body_is_ray_pickable", "body" }, &PhysicsServer::body_is_ray_pickable);
	ClassDB::bind_method({ "body_get_direct_state", "body" }, &PhysicsServer::body_get_direct_state);

	// BIND_ENUM_CONSTANT uses the enumerator's own name as the script name, so renaming one in the
	// C++ enum also renames it for scripts. The JOINT_ values name the kinds of joint that
	// joint_get_type tells apart.
	BIND_ENUM_CONSTANT(JOINT_PIN);
	BIND_ENUM_CONSTANT(JOINT_HINGE);
	BIND_ENUM_CONSTANT(JOINT_SLIDER);
	BIND_ENUM_CONSTANT(JOINT_CONE_TWIST);
	BIND_ENUM_CONSTANT(JOINT_6DOF);

	// Each body is followed by its own anchor, giving the order body, anchor, body, anchor. The
	// pin joint is the one kind whose anchors can also be read and changed afterwards through the
	// bindings here; the other kinds take their frames at creation.
	ClassDB::bind_method({ "joint_create_pin", "body_A", "local_A", "body_B", "local_B" }, &PhysicsServer::joint_create_pin);
	ClassDB::bind_method({ "pin_joint_set_param", "joint", "param", "value" }, &PhysicsServer::pin_joint_set_param);
	ClassDB::bind_method({ "pin_joint_get_param", "joint", "param" }, &PhysicsServer::pin_joint_get_param);
	ClassDB::bind_method({ "pin_joint_set_local_a", "joint", "local_A" }, &PhysicsServer::pin_joint_set_local_a);
	ClassDB::bind_method({ "pin_joint_get_local_a", "joint" }, &PhysicsServer::pin_joint_get_local_a);
	ClassDB::bind_method({ "pin_joint_set_local_b", "joint", "local_B" }, &PhysicsServer::pin_joint_set_local_b);
	ClassDB::bind_method({ "pin_joint_get_local_b", "joint" }, &PhysicsServer::pin_joint_get_local_b);

	// Pin and hinge constants sit in one run but belong to different setters. Scripts see them as
	// integers, so a hinge constant handed to pin_joint_set_param would not be told apart by its
	// type in a loosely typed call.
	BIND_ENUM_CONSTANT(PIN_JOINT_BIAS);
	BIND_ENUM_CONSTANT(PIN_JOINT_DAMPING);
	BIND_ENUM_CONSTANT(PIN_JOINT_IMPULSE_CLAMP);
	BIND_ENUM_CONSTANT(HINGE_JOINT_BIAS);
	BIND_ENUM_CONSTANT(HINGE_JOINT_LIMIT_UPPER);
	BIND_ENUM_CONSTANT(HINGE_JOINT_LIMIT_LOWER);
	BIND_ENUM_CONSTANT(HINGE_JOINT_LIMIT_BIAS);
	BIND_ENUM_CONSTANT(HINGE_JOINT_LIMIT_SOFTNESS);
	BIND_ENUM_CONSTANT(HINGE_JOINT_LIMIT_RELAXATION);
	BIND_ENUM_CONSTANT(HINGE_JOINT_MOTOR_TARGET_VELOCITY);
	BIND_ENUM_CONSTANT(HINGE_JOINT_MOTOR_MAX_IMPULSE);
	// The two FLAG entries go with hinge_joint_set_flag, which takes an on or off value, and not
	// with hinge_joint_set_param. Setting a limit and turning the limit on are thus separate
	// calls.
	BIND_ENUM_CONSTANT(HINGE_JOINT_FLAG_USE_LIMIT);
	BIND_ENUM_CONSTANT(HINGE_JOINT_FLAG_ENABLE_MOTOR);

	ClassDB::bind_method({ "joint_create_hinge", "body_A", "hinge_A", "body_B", "hinge_B" }, &PhysicsServer::joint_create_hinge);
	ClassDB::bind_method({ "hinge_joint_set_param", "joint", "param", "value" }, &PhysicsServer::hinge_joint_set_param);
	ClassDB::bind_method({ "hinge_joint_get_param", "joint", "param" }, &PhysicsServer::hinge_joint_get_param);
	ClassDB::bind_method({ "hinge_joint_set_flag", "joint", "flag", "enabled" }, &PhysicsServer::hinge_joint_set_flag);
	ClassDB::bind_method({ "hinge_joint_get_flag", "joint", "flag" }, &PhysicsServer::hinge_joint_get_flag);
	// Slider joints have parameters but no flag methods, so everything a script can adjust on one
	// goes through slider_joint_set_param.
	ClassDB::bind_method({ "joint_create_slider", "body_A", "local_ref_A", "body_B", "local_ref_B" }, &PhysicsServer::joint_create_slider);
	ClassDB::bind_method({ "slider_joint_set_param", "joint", "param", "value" }, &PhysicsServer::slider_joint_set_param);
	ClassDB::bind_method({ "slider_joint_get_param", "joint", "param" }, &PhysicsServer::slider_joint_get_param);

	BIND_ENUM_CONSTANT(SLIDER_JOINT_LINEAR_LIMIT_UPPER);
	BIND_ENUM_CONSTANT(SLIDER_JOINT_LINEAR_LIMIT_LOWER);
	BIND_ENUM_CONSTANT(SLIDER_JOINT_LINEAR_LIMIT_SOFTNESS);
	BIND_ENUM_CONSTANT(SLIDER_JOINT_LINEAR_LIMIT_RESTITUTION);
	BIND_ENUM_CONSTANT(SLIDER_JOINT_LINEAR_LIMIT_DAMPING);
	BIND_ENUM_CONSTANT(SLIDER_JOINT_LINEAR_MOTION_SOFTNESS);
	BIND_ENUM_CONSTANT(SLIDER_JOINT_LINEAR_MOTION_RESTITUTION);
	BIND_ENUM_CONSTANT(SLIDER_JOINT_LINEAR_MOTION_DAMPING);
	BIND_ENUM_CONSTANT(SLIDER_JOINT_LINEAR_ORTHOGONAL_SOFTNESS);
	BIND_ENUM_CONSTANT(SLIDER_JOINT_LINEAR_ORTHOGONAL_RESTITUTION);
	BIND_ENUM_CONSTANT(SLIDER_JOINT_LINEAR_ORTHOGONAL_DAMPING);
	BIND_ENUM_CONSTANT(SLIDER_JOINT_ANGULAR_LIMIT_UPPER);
	BIND_ENUM_CONSTANT(SLIDER_JOINT_ANGULAR_LIMIT_LOWER);
	BIND_ENUM_CONSTANT(SLIDER_JOINT_ANGULAR_LIMIT_SOFTNESS);
	BIND_ENUM_CONSTANT(SLIDER_JOINT_ANGULAR_LIMIT_RESTITUTION);
	BIND_ENUM_CONSTANT(SLIDER_JOINT_ANGULAR_LIMIT_DAMPING);
	BIND_ENUM_CONSTANT(SLIDER_JOINT_ANGULAR_MOTION_SOFTNESS);
	BIND_ENUM_CONSTANT(SLIDER_JOINT_ANGULAR_MOTION_RESTITUTION);
	BIND_ENUM_CONSTANT(SLIDER_JOINT_ANGULAR_MOTION_DAMPING);
	BIND_ENUM_CONSTANT(SLIDER_JOINT_ANGULAR_ORTHOGONAL_SOFTNESS);
	BIND_ENUM_CONSTANT(SLIDER_JOINT_ANGULAR_ORTHOGONAL_RESTITUTION);
	BIND_ENUM_CONSTANT(SLIDER_JOINT_ANGULAR_ORTHOGONAL_DAMPING);
	// This marks the end of the slider parameters and is not a setting itself. Its number moves
	// when a parameter is added before it, so scripts should use the name and not a stored number.
	BIND_ENUM_CONSTANT(SLIDER_JOINT_MAX);

	ClassDB::bind_method(
			{ "joint_create_cone_twist", "body_A", "local_ref_A", "body_B", "local_ref_B" }, &PhysicsServer::joint_create_cone_twist);
	ClassDB::bind_method({ "cone_twist_joint_set_param", "joint", "param", "value" }, &PhysicsServer::cone_twist_joint_set_param);
	ClassDB::bind_method({ "cone_twist_joint_get_param", "joint", "param" }, &PhysicsServer::cone_twist_joint_get_param);

	// The cone twist group ends with CONE_TWIST_JOINT_RELAXATION; the G6DOF entries after it are
	// for the generic joint, whose methods are bound further down.
	BIND_ENUM_CONSTANT(CONE_TWIST_JOINT_SWING_SPAN);
	BIND_ENUM_CONSTANT(CONE_TWIST_JOINT_TWIST_SPAN);
	BIND_ENUM_CONSTANT(CONE_TWIST_JOINT_BIAS);
	BIND_ENUM_CONSTANT(CONE_TWIST_JOINT_SOFTNESS);
	BIND_ENUM_CONSTANT(CONE_TWIST_JOINT_RELAXATION);
	BIND_ENUM_CONSTANT(G6DOF_JOINT_LINEAR_LOWER_LIMIT);
	BIND_ENUM_CONSTANT(G6DOF_JOINT_LINEAR_UPPER_LIMIT);
	BIND_ENUM_CONSTANT(G6DOF_JOINT_LINEAR_LIMIT_SOFTNESS);
	BIND_ENUM_CONSTANT(G6DOF_JOINT_LINEAR_RESTITUTION);
	BIND_ENUM_CONSTANT(G6DOF_JOINT_LINEAR_DAMPING);
	BIND_ENUM_CONSTANT(G6DOF_JOINT_LINEAR_MOTOR_TARGET_VELOCITY);
	BIND_ENUM_CONSTANT(G6DOF_JOINT_LINEAR_MOTOR_FORCE_LIMIT);
	BIND_ENUM_CONSTANT(G6DOF_JOINT_ANGULAR_LOWER_LIMIT);
	BIND_ENUM_CONSTANT(G6DOF_JOINT_ANGULAR_UPPER_LIMIT);
	BIND_ENUM_CONSTANT(G6DOF_JOINT_ANGULAR_LIMIT_SOFTNESS);
	BIND_ENUM_CONSTANT(G6DOF_JOINT_ANGULAR_DAMPING);
	BIND_ENUM_CONSTANT(G6DOF_JOINT_ANGULAR_RESTITUTION);
	BIND_ENUM_CONSTANT(G6DOF_JOINT_ANGULAR_FORCE_LIMIT);
	BIND_ENUM_CONSTANT(G6DOF_JOINT_ANGULAR_ERP);
	BIND_ENUM_CONSTANT(G6DOF_JOINT_ANGULAR_MOTOR_TARGET_VELOCITY);
	BIND_ENUM_CONSTANT(G6DOF_JOINT_ANGULAR_MOTOR_FORCE_LIMIT);
	// These flags switch features on for one axis at a time through generic_6dof_joint_set_flag.
	// The limit and motor values above are set separately, through the matching param method.
	BIND_ENUM_CONSTANT(G6DOF_JOINT_FLAG_ENABLE_LINEAR_LIMIT);
	BIND_ENUM_CONSTANT(G6DOF_JOINT_FLAG_ENABLE_ANGULAR_LIMIT);
	BIND_ENUM_CONSTANT(G6DOF_JOINT_FLAG_ENABLE_MOTOR);
	BIND_ENUM_CONSTANT(G6DOF_JOINT_FLAG_ENABLE_LINEAR_MOTOR);

	// This and the two solver priority methods take a handle to any kind of joint, whereas the
	// param and flag methods are tied to one kind. A caller holding an unknown joint can ask for
	// its type first and then choose the method.
	ClassDB::bind_method({ "joint_get_type", "joint" }, &PhysicsServer::joint_get_type);
	ClassDB::bind_method({ "joint_set_solver_priority", "joint", "priority" }, &PhysicsServer::joint_set_solver_priority);
	ClassDB::bind_method({ "joint_get_solver_priority", "joint" }, &PhysicsServer::joint_get_solver_priority);
	ClassDB::bind_method(
			{ "joint_create_generic_6dof", "body_A", "local_ref_A", "body_B", "local_ref_B" }, &PhysicsServer::joint_create_generic_6dof);
	// The axis comes before the param, so a value applies to a single axis. Giving X, Y and Z the
	// same lower linear limit takes three calls that differ only in the axis.
	ClassDB::bind_method(
			{ "generic_6dof_joint_set_param", "joint", "axis", "param", "value" }, &PhysicsServer::generic_6dof_joint_set_param);
	ClassDB::bind_method({ "generic_6dof_joint_get_param", "joint", "axis", "param" }, &PhysicsServer::generic_6dof_joint_get_param);
	ClassDB::bind_method({ "generic_6dof_joint_set_flag", "joint", "axis", "flag", "enable" }, &PhysicsServer::generic_6dof_joint_set_flag);
	ClassDB::bind_method({ "generic_6dof_joint_get_flag", "joint", "axis", "flag" }, &PhysicsServer::generic_6dof_joint_get_flag);
	// The script name differs from the C++ one because free is already a method of Object in
	// scripts. No other release call is bound here, so shapes, spaces, areas, bodies and joints
	// all go through this one.
	ClassDB::bind_method({ "free_rid", "rid" }, &PhysicsServer::free);
	ClassDB::bind_method({ "set_active", "active" }, &PhysicsServer::set_active);
	ClassDB::bind_method({ "get_process_info", "process_info" }, &PhysicsServer::get_process_info);

	// From here on come the constants for the methods above, grouped by prefix. The SHAPE_ group
	// supplies the type for shape_create.
	BIND_ENUM_CONSTANT(SHAPE_PLANE);
	BIND_ENUM_CONSTANT(SHAPE_RAY);
	BIND_ENUM_CONSTANT(SHAPE_SPHERE);
	BIND_ENUM_CONSTANT(SHAPE_BOX);
	BIND_ENUM_CONSTANT(SHAPE_CAPSULE);
	BIND_ENUM_CONSTANT(SHAPE_CYLINDER);
	BIND_ENUM_CONSTANT(SHAPE_CONVEX_POLYGON);
	BIND_ENUM_CONSTANT(SHAPE_CONCAVE_POLYGON);
	BIND_ENUM_CONSTANT(SHAPE_HEIGHTMAP);
	BIND_ENUM_CONSTANT(SHAPE_CUSTOM);
	BIND_ENUM_CONSTANT(AREA_PARAM_GRAVITY);
	BIND_ENUM_CONSTANT(AREA_PARAM_GRAVITY_VECTOR);
	BIND_ENUM_CONSTANT(AREA_PARAM_GRAVITY_IS_POINT);
	BIND_ENUM_CONSTANT(AREA_PARAM_GRAVITY_DISTANCE_SCALE);
	BIND_ENUM_CONSTANT(AREA_PARAM_GRAVITY_POINT_ATTENUATION);
	BIND_ENUM_CONSTANT(AREA_PARAM_LINEAR_DAMP);
	BIND_ENUM_CONSTANT(AREA_PARAM_ANGULAR_DAMP);
	BIND_ENUM_CONSTANT(AREA_PARAM_PRIORITY);
	// These are values for area_set_space_override_mode, not for area_set_param, although they
	// follow the area parameters directly.
	BIND_ENUM_CONSTANT(AREA_SPACE_OVERRIDE_DISABLED);
	BIND_ENUM_CONSTANT(AREA_SPACE_OVERRIDE_COMBINE);
	BIND_ENUM_CONSTANT(AREA_SPACE_OVERRIDE_COMBINE_REPLACE);
	BIND_ENUM_CONSTANT(AREA_SPACE_OVERRIDE_REPLACE);
	BIND_ENUM_CONSTANT(AREA_SPACE_OVERRIDE_REPLACE_COMBINE);
	BIND_ENUM_CONSTANT(BODY_MODE_STATIC);
	BIND_ENUM_CONSTANT(BODY_MODE_KINEMATIC);
	BIND_ENUM_CONSTANT(BODY_MODE_RIGID);
	BIND_ENUM_CONSTANT(BODY_MODE_CHARACTER);
	BIND_ENUM_CONSTANT(BODY_PARAM_BOUNCE);
	BIND_ENUM_CONSTANT(BODY_PARAM_FRICTION);
	BIND_ENUM_CONSTANT(BODY_PARAM_MASS);
	BIND_ENUM_CONSTANT(BODY_PARAM_GRAVITY_SCALE);
	BIND_ENUM_CONSTANT(BODY_PARAM_LINEAR_DAMP);
	BIND_ENUM_CONSTANT(BODY_PARAM_ANGULAR_DAMP);
	// An end marker like SLIDER_JOINT_MAX, not a parameter to pass to body_set_param.
	BIND_ENUM_CONSTANT(BODY_PARAM_MAX);
	BIND_ENUM_CONSTANT(BODY_STATE_TRANSFORM);
	BIND_ENUM_CONSTANT(BODY_STATE_LINEAR_VELOCITY);
	BIND_ENUM_CONSTANT(BODY_STATE_ANGULAR_VELOCITY);
	BIND_ENUM_CONSTANT(BODY_STATE_SLEEPING);
	BIND_ENUM_CONSTANT(BODY_STATE_CAN_SLEEP);
	BIND_ENUM_CONSTANT(AREA_BODY_ADDED);
	BIND_ENUM_CONSTANT(AREA_BODY_REMOVED);
	// The INFO_ entries are the choices for get_process_info, which reports one figure per call.
	BIND_ENUM_CONSTANT(INFO_ACTIVE_OBJECTS);
	BIND_ENUM_CONSTANT(INFO_COLLISION_PAIRS);
	BIND_ENUM_CONSTANT(INFO_ISLAND_COUNT);
	BIND_ENUM_CONSTANT(SPACE_PARAM_CONTACT_RECYCLE_RADIUS);
	BIND_ENUM_CONSTANT(SPACE_PARAM_CONTACT_MAX_SEPARATION);
	BIND_ENUM_CONSTANT(SPACE_PARAM_BODY_MAX_ALLOWED_PENETRATION);
	BIND_ENUM_CONSTANT(SPACE_PARAM_BODY_LINEAR_VELOCITY_SLEEP_THRESHOLD);
	BIND_ENUM_CONSTANT(SPACE_PARAM_BODY_ANGULAR_VELOCITY_SLEEP_THRESHOLD);
	BIND_ENUM_CONSTANT(SPACE_PARAM_BODY_TIME_TO_SLEEP);
	BIND_ENUM_CONSTANT(SPACE_PARAM_BODY_ANGULAR_VELOCITY_DAMP_RATIO);
	BIND_ENUM_CONSTANT(SPACE_PARAM_CONSTRAINT_DEFAULT_BIAS);
	BIND_ENUM_CONSTANT(SPACE_PARAM_TEST_MOTION_MIN_CONTACT_DEPTH);
	BIND_ENUM_CONSTANT(BODY_AXIS_LINEAR_X);
	BIND_ENUM_CONSTANT(BODY_AXIS_LINEAR_Y);
	BIND_ENUM_CONSTANT(BODY_AXIS_LINEAR_Z);
	BIND_ENUM_CONSTANT(BODY_AXIS_ANGULAR_X);
	BIND_ENUM_CONSTANT(BODY_AXIS_ANGULAR_Y);
	BIND_ENUM_CONSTANT(BODY_AXIS_ANGULAR_Z);
}

// The methods here act on the body that the state object stands for, so they need no body handle,
// unlike the body_ methods of PhysicsServer.
void PhysicsDirectBodyState::_bind_methods() {
	ClassDB::bind_method({ "get_total_gravity" }, &PhysicsDirectBodyState::get_total_gravity);
	ClassDB::bind_method({ "get_total_linear_damp" }, &PhysicsDirectBodyState::get_total_linear_damp);
	ClassDB::bind_method({ "get_total_angular_damp" }, &PhysicsDirectBodyState::get_total_angular_damp);
	ClassDB::bind_method({ "get_center_of_mass" }, &PhysicsDirectBodyState::get_center_of_mass);
	ClassDB::bind_method({ "get_principal_inertia_axes" }, &PhysicsDirectBodyState::get_principal_inertia_axes);
	ClassDB::bind_method({ "get_inverse_mass" }, &PhysicsDirectBodyState::get_inverse_mass);
	ClassDB::bind_method({ "get_inverse_inertia" }, &PhysicsDirectBodyState::get_inverse_inertia);
	ClassDB::bind_method({ "set_linear_velocity", "velocity" }, &PhysicsDirectBodyState::set_linear_velocity);
	ClassDB::bind_method({ "get_linear_velocity" }, &PhysicsDirectBodyState::get_linear_velocity);
	ClassDB::bind_method({ "set_angular_velocity", "velocity" }, &PhysicsDirectBodyState::set_angular_velocity);
	ClassDB::bind_method({ "get_angular_velocity" }, &PhysicsDirectBodyState::get_angular_velocity);
	ClassDB::bind_method({ "set_transform", "transform" }, &PhysicsDirectBodyState::set_transform);
	ClassDB::bind_method({ "get_transform" }, &PhysicsDirectBodyState::get_transform);
	ClassDB::bind_method({ "add_central_force", "force" }, &PhysicsDirectBodyState::add_central_force);
	ClassDB::bind_method({ "add_force", "force", "position" }, &PhysicsDirectBodyState::add_force);
	ClassDB::bind_method({ "add_torque", "torque" }, &PhysicsDirectBodyState::add_torque);
	ClassDB::bind_method({ "apply_central_impulse", "j" }, &PhysicsDirectBodyState::apply_central_impulse);
	// As on the server, the position comes first here while add_force takes it second.
	ClassDB::bind_method({ "apply_impulse", "position", "j" }, &PhysicsDirectBodyState::apply_impulse);
	ClassDB::bind_method({ "apply_torque_impulse", "j" }, &PhysicsDirectBodyState::apply_torque_impulse);
	ClassDB::bind_method({ "set_sleep_state", "enabled" }, &PhysicsDirectBodyState::set_sleep_state);
	ClassDB::bind_method({ "is_sleeping" }, &PhysicsDirectBodyState::is_sleeping);
	ClassDB::bind_method({ "get_contact_count" }, &PhysicsDirectBodyState::get_contact_count);
	// contact_idx runs from 0 to get_contact_count - 1. All the contact getters share this
	// numbering, so using one index across them describes a single contact. The server's
	// body_set_max_contacts_reported sets how many contacts may be reported.
	ClassDB::bind_method({ "get_contact_local_position", "contact_idx" }, &PhysicsDirectBodyState::get_contact_local_position);
	ClassDB::bind_method({ "get_contact_local_normal", "contact_idx" }, &PhysicsDirectBodyState::get_contact_local_normal);
	ClassDB::bind_method({ "get_contact_impulse", "contact_idx" }, &PhysicsDirectBodyState::get_contact_impulse);
	ClassDB::bind_method({ "get_contact_local_shape", "contact_idx" }, &PhysicsDirectBodyState::get_contact_local_shape);
	ClassDB::bind_method({ "get_contact_collider", "contact_idx" }, &PhysicsDirectBodyState::get_contact_collider);
	ClassDB::bind_method({ "get_contact_collider_position", "contact_idx" }, &PhysicsDirectBodyState::get_contact_collider_position);
	ClassDB::bind_method({ "get_contact_collider_id", "contact_idx" }, &PhysicsDirectBodyState::get_contact_collider_id);
	ClassDB::bind_method({ "get_contact_collider_object", "contact_idx" }, &PhysicsDirectBodyState::get_contact_collider_object);
	ClassDB::bind_method({ "get_contact_collider_shape", "contact_idx" }, &PhysicsDirectBodyState::get_contact_collider_shape);
	ClassDB::bind_method({ "get_contact_collider_velocity_at_position", "contact_idx" },
			&PhysicsDirectBodyState::get_contact_collider_velocity_at_position);
	ClassDB::bind_method({ "get_step" }, &PhysicsDirectBodyState::get_step);
	ClassDB::bind_method({ "integrate_forces" }, &PhysicsDirectBodyState::integrate_forces);
	ClassDB::bind_method({ "get_space_state" }, &PhysicsDirectBodyState::get_space_state);

	// Accessors are given as strings and looked up in ClassDB, so their methods must be bound
	// first and the spelling must match; the compiler checks neither. No setter method is bound
	// for the eight quantities from step to principal_inertia_axes, so scripts can read but not
	// assign them.
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "step"), "", "get_step");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "inverse_mass"), "", "get_inverse_mass");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "total_angular_damp"), "", "get_total_angular_damp");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "total_linear_damp"), "", "get_total_linear_damp");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR3, "inverse_inertia"), "", "get_inverse_inertia");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR3, "total_gravity"), "", "get_total_gravity");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR3, "center_of_mass"), "", "get_center_of_mass");
	BIND_PROPERTY(PropertyInfo(Variant::BASIS, "principal_inertia_axes"), "", "get_principal_inertia_axes");
	// The last four properties have a bound setter as well, so assigning state.linear_velocity
	// does the same as calling set_linear_velocity.
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR3, "angular_velocity"), "set_angular_velocity", "get_angular_velocity");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR3, "linear_velocity"), "set_linear_velocity", "get_linear_velocity");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "sleeping"), "set_sleep_state", "is_sleeping");
	BIND_PROPERTY(PropertyInfo(Variant::TRANSFORM, "transform"), "set_transform", "get_transform");
}

void PhysicsDirectSpaceState::_bind_methods() {
	// Six arguments and four defaults leave from and to required. The mask 0x7FFFFFFF has bits 0
	// to 30 set and bit 31 clear, so the thirty-second layer is left out unless the caller passes
	// a mask. Bodies are tested and areas are not; to include areas a script must spell out all
	// the arguments before that last one.
	ClassDB::bind_method({ "intersect_ray", "from", "to", "exclude", "collision_mask", "collide_with_bodies", "collide_with_areas" },
			&PhysicsDirectSpaceState::_intersect_ray, Array(), 0x7FFFFFFF, true, false);
	// The script name drops the leading underscore of the bound C++ method, as do the others in
	// this class. The default lets a caller leave out max_results and get at most 32 hits, so a
	// crowded spot may need a larger number.
	ClassDB::bind_method({ "intersect_shape", "shape", "max_results" }, &PhysicsDirectSpaceState::_intersect_shape, 32);
	// Unlike the ray query, the shape queries take no mask, transform or exclusion list as
	// arguments. Those settings are what PhysicsShapeQueryParameters carries, so one prepared
	// object can serve several queries.
	ClassDB::bind_method({ "cast_motion", "shape", "motion" }, &PhysicsDirectSpaceState::_cast_motion);
	ClassDB::bind_method({ "collide_shape", "shape", "max_results" }, &PhysicsDirectSpaceState::_collide_shape, 32);
	ClassDB::bind_method({ "get_rest_info", "shape" }, &PhysicsDirectSpaceState::_get_rest_info);
}

void PhysicsShapeQueryParameters::_bind_methods() {
	// set_shape has no getter beside it and backs no property. Reading the shape back, or using it
	// as a property, goes through the shape_rid pair.
	ClassDB::bind_method({ "set_shape", "shape" }, &PhysicsShapeQueryParameters::set_shape);
	ClassDB::bind_method({ "set_shape_rid", "shape" }, &PhysicsShapeQueryParameters::set_shape_rid);
	ClassDB::bind_method({ "get_shape_rid" }, &PhysicsShapeQueryParameters::get_shape_rid);
	ClassDB::bind_method({ "set_transform", "transform" }, &PhysicsShapeQueryParameters::set_transform);
	ClassDB::bind_method({ "get_transform" }, &PhysicsShapeQueryParameters::get_transform);
	ClassDB::bind_method({ "set_margin", "margin" }, &PhysicsShapeQueryParameters::set_margin);
	ClassDB::bind_method({ "get_margin" }, &PhysicsShapeQueryParameters::get_margin);
	ClassDB::bind_method({ "set_collision_mask", "collision_mask" }, &PhysicsShapeQueryParameters::set_collision_mask);
	ClassDB::bind_method({ "get_collision_mask" }, &PhysicsShapeQueryParameters::get_collision_mask);
	ClassDB::bind_method({ "set_exclude", "exclude" }, &PhysicsShapeQueryParameters::set_exclude);
	ClassDB::bind_method({ "get_exclude" }, &PhysicsShapeQueryParameters::get_exclude);
	ClassDB::bind_method({ "set_collide_with_bodies", "enable" }, &PhysicsShapeQueryParameters::set_collide_with_bodies);
	ClassDB::bind_method({ "is_collide_with_bodies_enabled" }, &PhysicsShapeQueryParameters::is_collide_with_bodies_enabled);
	ClassDB::bind_method({ "set_collide_with_areas", "enable" }, &PhysicsShapeQueryParameters::set_collide_with_areas);
	ClassDB::bind_method({ "is_collide_with_areas_enabled" }, &PhysicsShapeQueryParameters::is_collide_with_areas_enabled);

	// The hint makes the editor show the integer as a set of named 3D physics layers; the stored
	// value is still a plain bit mask.
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "collision_mask", PROPERTY_HINT_LAYERS_3D_PHYSICS), "set_collision_mask", "get_collision_mask");
	// The hint string tells the editor the element type of the array, written as the type's number
	// and a colon. Building it from the enum keeps it right if the numbering changes: were the
	// value 16, the string would be "16:".
	BIND_PROPERTY(PropertyInfo(Variant::ARRAY, "exclude", PROPERTY_HINT_NONE, itos(Variant::_RID) + ":"), "set_exclude", "get_exclude");
	// The three numbers are the lowest value, the highest value and the step. They guide the
	// editor's field and do not clamp a script's call, so set_margin(150) is not stopped by this
	// hint.
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "margin", PROPERTY_HINT_RANGE, "0,100,0.01"), "set_margin", "get_margin");
	BIND_PROPERTY(PropertyInfo(Variant::_RID, "shape_rid"), "set_shape_rid", "get_shape_rid");
	BIND_PROPERTY(PropertyInfo(Variant::TRANSFORM, "transform"), "set_transform", "get_transform");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "collide_with_bodies"), "set_collide_with_bodies", "is_collide_with_bodies_enabled");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "collide_with_areas"), "set_collide_with_areas", "is_collide_with_areas_enabled");
}

// Results are read by index, with no properties bound. A caller gets the count first and uses idx
// from 0 to count - 1; with a count of zero there is no valid index.
void PhysicsShapeQueryResult::_bind_methods() {
	ClassDB::bind_method({ "get_result_count" }, &PhysicsShapeQueryResult::get_result_count);
	ClassDB::bind_method({ "get_result_rid", "idx" }, &PhysicsShapeQueryResult::get_result_rid);
	// The same idx gives the handle, the object's id, the object itself and the shape index of one
	// hit. The id can be kept as a number, while get_result_object is for a caller that wants to
	// use the object straight away.
	ClassDB::bind_method({ "get_result_object_id", "idx" }, &PhysicsShapeQueryResult::get_result_object_id);
	ClassDB::bind_method({ "get_result_object", "idx" }, &PhysicsShapeQueryResult::get_result_object);
	ClassDB::bind_method({ "get_result_object_shape", "idx" }, &PhysicsShapeQueryResult::get_result_object_shape);
}
