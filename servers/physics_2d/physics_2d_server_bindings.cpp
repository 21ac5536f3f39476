// What scripts see of the 2D physics server. The order shows in the lists that they get.
#include "core/object/class_db.h"
#include "servers/physics_2d/physics_2d_server.h"

// Registers the scripting interface of the 2D physics classes in ClassDB, which turns a script's
// call by name into a call through the stored method pointer. A script starts at the server, whose
// create methods hand out RIDs for later calls. The server also leads to the direct state objects
// of a body or a space, shape queries take a parameters object, and motion tests report through a
// result object. These functions keep no state of their own; they write to the shared ClassDB
// registry. Where a class has properties, its methods are bound first, because a property refers
// to its accessors by name.
void Physics2DServer::_bind_methods() {
	// The first string is the name scripts call; the strings after it label the arguments in C++
	// parameter order, while the types come from the method pointer. If the method is virtual, a
	// call through that pointer still reaches the override of the running server. The shape create
	// methods take no arguments, so the geometry has to follow through shape_set_data.
	ClassDB::bind_method({ "line_shape_create" }, &Physics2DServer::line_shape_create);
	ClassDB::bind_method({ "ray_shape_create" }, &Physics2DServer::ray_shape_create);
	ClassDB::bind_method({ "segment_shape_create" }, &Physics2DServer::segment_shape_create);
	ClassDB::bind_method({ "circle_shape_create" }, &Physics2DServer::circle_shape_create);
	ClassDB::bind_method({ "rectangle_shape_create" }, &Physics2DServer::rectangle_shape_create);
	ClassDB::bind_method({ "capsule_shape_create" }, &Physics2DServer::capsule_shape_create);
	ClassDB::bind_method({ "convex_polygon_shape_create" }, &Physics2DServer::convex_polygon_shape_create);
	ClassDB::bind_method({ "concave_polygon_shape_create" }, &Physics2DServer::concave_polygon_shape_create);
	// One data argument serves the different shape kinds, so its content must suit the kind that
	// shape_get_type reports for this RID.
	ClassDB::bind_method({ "shape_set_data", "shape", "data" }, &Physics2DServer::shape_set_data);
	ClassDB::bind_method({ "shape_get_type", "shape" }, &Physics2DServer::shape_get_type);
	ClassDB::bind_method({ "shape_get_data", "shape" }, &Physics2DServer::shape_get_data);
	ClassDB::bind_method({ "space_create" }, &Physics2DServer::space_create);
	ClassDB::bind_method({ "space_set_active", "space", "active" }, &Physics2DServer::space_set_active);
	ClassDB::bind_method({ "space_is_active", "space" }, &Physics2DServer::space_is_active);
	// The param argument takes a SPACE_PARAM_* constant from the list further down, so a new space
	// setting needs a constant there but no new method here.
	ClassDB::bind_method({ "space_set_param", "space", "param", "value" }, &Physics2DServer::space_set_param);
	ClassDB::bind_method({ "space_get_param", "space", "param" }, &Physics2DServer::space_get_param);
	// This is the way from a space RID to the Physics2DDirectSpaceState queries that are bound
	// later.
	ClassDB::bind_method({ "space_get_direct_state", "space" }, &Physics2DServer::space_get_direct_state);
	ClassDB::bind_method({ "area_create" }, &Physics2DServer::area_create);
	ClassDB::bind_method({ "area_set_space", "area", "space" }, &Physics2DServer::area_set_space);
	ClassDB::bind_method({ "area_get_space", "area" }, &Physics2DServer::area_get_space);
	ClassDB::bind_method({ "area_set_space_override_mode", "area", "mode" }, &Physics2DServer::area_set_space_override_mode);
	ClassDB::bind_method({ "area_get_space_override_mode", "area" }, &Physics2DServer::area_get_space_override_mode);
	// Default values fill the argument list from the right. Four names and two defaults mean that
	// transform gets Transform2D() and disabled gets false, while area and shape stay required:
	// area_add_shape(a, s) adds s untransformed and enabled. Adding a parameter at the end without
	// its own default would shift both values onto the wrong arguments.
	ClassDB::bind_method(
			{ "area_add_shape", "area", "shape", "transform", "disabled" }, &Physics2DServer::area_add_shape, Transform2D(), false);
	// From here on, shape_idx picks a shape by its position in the area, not by RID. The shape RID
	// is passed as a separate argument, so the shape in a slot can be exchanged under the same
	// index.
	ClassDB::bind_method({ "area_set_shape", "area", "shape_idx", "shape" }, &Physics2DServer::area_set_shape);
	ClassDB::bind_method({ "area_set_shape_transform", "area", "shape_idx", "transform" }, &Physics2DServer::area_set_shape_transform);
	ClassDB::bind_method({ "area_set_shape_disabled", "area", "shape_idx", "disabled" }, &Physics2DServer::area_set_shape_disabled);
	ClassDB::bind_method({ "area_get_shape_count", "area" }, &Physics2DServer::area_get_shape_count);
	ClassDB::bind_method({ "area_get_shape", "area", "shape_idx" }, &Physics2DServer::area_get_shape);
	ClassDB::bind_method({ "area_get_shape_transform", "area", "shape_idx" }, &Physics2DServer::area_get_shape_transform);
	ClassDB::bind_method({ "area_remove_shape", "area", "shape_idx" }, &Physics2DServer::area_remove_shape);
	ClassDB::bind_method({ "area_clear_shapes", "area" }, &Physics2DServer::area_clear_shapes);
	// For areas, this list binds setters for layer and mask but no getters, whereas bodies have
	// both. A script that needs the values of an area later has to remember them itself.
	ClassDB::bind_method({ "area_set_collision_layer", "area", "layer" }, &Physics2DServer::area_set_collision_layer);
	ClassDB::bind_method({ "area_set_collision_mask", "area", "mask" }, &Physics2DServer::area_set_collision_mask);
	ClassDB::bind_method({ "area_set_param", "area", "param", "value" }, &Physics2DServer::area_set_param);
	ClassDB::bind_method({ "area_set_transform", "area", "transform" }, &Physics2DServer::area_set_transform);
	ClassDB::bind_method({ "area_get_param", "area", "param" }, &Physics2DServer::area_get_param);
	ClassDB::bind_method({ "area_get_transform", "area" }, &Physics2DServer::area_get_transform);
	// The attached ID ties a bare RID to a scripting object, which is what lets query and contact
	// results name an object as well as an RID. The canvas ID is a separate value and is the one
	// to match with intersect_point_on_canvas.
	ClassDB::bind_method({ "area_attach_object_instance_id", "area", "id" }, &Physics2DServer::area_attach_object_instance_id);
	ClassDB::bind_method({ "area_get_object_instance_id", "area" }, &Physics2DServer::area_get_object_instance_id);
	ClassDB::bind_method({ "area_attach_canvas_instance_id", "area", "id" }, &Physics2DServer::area_attach_canvas_instance_id);
	ClassDB::bind_method({ "area_get_canvas_instance_id", "area" }, &Physics2DServer::area_get_canvas_instance_id);
	// The callback is given as an object plus a method name, both required. AREA_BODY_ADDED and
	// AREA_BODY_REMOVED, bound below, are the values that tell such a callback whether something
	// entered or left. Overlaps with other areas have their own callback in the next binding.
	ClassDB::bind_method({ "area_set_monitor_callback", "area", "receiver", "method" }, &Physics2DServer::area_set_monitor_callback);
	ClassDB::bind_method(
			{ "area_set_area_monitor_callback", "area", "receiver", "method" }, &Physics2DServer::area_set_area_monitor_callback);
	ClassDB::bind_method({ "area_set_monitorable", "area", "monitorable" }, &Physics2DServer::area_set_monitorable);
	ClassDB::bind_method({ "body_create" }, &Physics2DServer::body_create);
	ClassDB::bind_method({ "body_set_space", "body", "space" }, &Physics2DServer::body_set_space);
	ClassDB::bind_method({ "body_get_space", "body" }, &Physics2DServer::body_get_space);
	ClassDB::bind_method({ "body_set_mode", "body", "mode" }, &Physics2DServer::body_set_mode);
	ClassDB::bind_method({ "body_get_mode", "body" }, &Physics2DServer::body_get_mode);
	// Carries the same two defaults as area_add_shape, so code that treats areas and bodies alike
	// can leave out the same arguments. Change them together.
	ClassDB::bind_method(
			{ "body_add_shape", "body", "shape", "transform", "disabled" }, &Physics2DServer::body_add_shape, Transform2D(), false);
	ClassDB::bind_method({ "body_set_shape", "body", "shape_idx", "shape" }, &Physics2DServer::body_set_shape);
	ClassDB::bind_method({ "body_set_shape_transform", "body", "shape_idx", "transform" }, &Physics2DServer::body_set_shape_transform);
	// Metadata belongs to one shape slot of the body. During a collision the other body can read
	// it through get_contact_collider_shape_metadata on its direct state.
	ClassDB::bind_method({ "body_set_shape_metadata", "body", "shape_idx", "metadata" }, &Physics2DServer::body_set_shape_metadata);
	ClassDB::bind_method({ "body_get_shape_count", "body" }, &Physics2DServer::body_get_shape_count);
	ClassDB::bind_method({ "body_get_shape", "body", "shape_idx" }, &Physics2DServer::body_get_shape);
	ClassDB::bind_method({ "body_get_shape_transform", "body", "shape_idx" }, &Physics2DServer::body_get_shape_transform);
	ClassDB::bind_method({ "body_get_shape_metadata", "body", "shape_idx" }, &Physics2DServer::body_get_shape_metadata);
	ClassDB::bind_method({ "body_remove_shape", "body", "shape_idx" }, &Physics2DServer::body_remove_shape);
	ClassDB::bind_method({ "body_clear_shapes", "body" }, &Physics2DServer::body_clear_shapes);
	ClassDB::bind_method({ "body_set_shape_disabled", "body", "shape_idx", "disabled" }, &Physics2DServer::body_set_shape_disabled);
	// There are no defaults here, so a script must pass margin even when it passes false for
	// enable.
	ClassDB::bind_method({ "body_set_shape_as_one_way_collision", "body", "shape_idx", "enable", "margin" },
			&Physics2DServer::body_set_shape_as_one_way_collision);
	ClassDB::bind_method({ "body_attach_object_instance_id", "body", "id" }, &Physics2DServer::body_attach_object_instance_id);
	ClassDB::bind_method({ "body_get_object_instance_id", "body" }, &Physics2DServer::body_get_object_instance_id);
	ClassDB::bind_method({ "body_attach_canvas_instance_id", "body", "id" }, &Physics2DServer::body_attach_canvas_instance_id);
	ClassDB::bind_method({ "body_get_canvas_instance_id", "body" }, &Physics2DServer::body_get_canvas_instance_id);
	// The mode is one of the CCD_MODE_* constants, not a bool: disabled, cast ray and cast shape
	// are three separate choices.
	ClassDB::bind_method({ "body_set_continuous_collision_detection_mode", "body", "mode" },
			&Physics2DServer::body_set_continuous_collision_detection_mode);
	ClassDB::bind_method(
			{ "body_get_continuous_collision_detection_mode", "body" }, &Physics2DServer::body_get_continuous_collision_detection_mode);
	ClassDB::bind_method({ "body_set_collision_layer", "body", "layer" }, &Physics2DServer::body_set_collision_layer);
	ClassDB::bind_method({ "body_get_collision_layer", "body" }, &Physics2DServer::body_get_collision_layer);
	ClassDB::bind_method({ "body_set_collision_mask", "body", "mask" }, &Physics2DServer::body_set_collision_mask);
	ClassDB::bind_method({ "body_get_collision_mask", "body" }, &Physics2DServer::body_get_collision_mask);
	// Params and states are two separate key sets. This pair takes BODY_PARAM_* keys such as mass
	// or friction, while body_set_state and body_get_state take BODY_STATE_* keys. Both sets are
	// plain integers to a script, so a key from the wrong set can still look like a valid number.
	ClassDB::bind_method({ "body_set_param", "body", "param", "value" }, &Physics2DServer::body_set_param);
	ClassDB::bind_method({ "body_get_param", "body", "param" }, &Physics2DServer::body_get_param);
	// The type of value depends on the key: a transform for BODY_STATE_TRANSFORM, a vector for the
	// linear velocity, a number for the angular velocity and a bool for the two sleep states.
	ClassDB::bind_method({ "body_set_state", "body", "state", "value" }, &Physics2DServer::body_set_state);
	ClassDB::bind_method({ "body_get_state", "body", "state" }, &Physics2DServer::body_get_state);
	// The impulse methods change the velocity at once, while the force and torque methods below
	// act over the time of a step. The central variants need no point, since they act on the
	// centre of mass and cause no spin.
	ClassDB::bind_method({ "body_apply_central_impulse", "body", "impulse" }, &Physics2DServer::body_apply_central_impulse);
	ClassDB::bind_method({ "body_apply_torque_impulse", "body", "impulse" }, &Physics2DServer::body_apply_torque_impulse);
	// The point comes before the impulse, and body_add_force keeps the same order with offset
	// before force. Both arguments are vectors, so swapping them in a call raises no type error.
	ClassDB::bind_method({ "body_apply_impulse", "body", "position", "impulse" }, &Physics2DServer::body_apply_impulse);
	ClassDB::bind_method({ "body_add_central_force", "body", "force" }, &Physics2DServer::body_add_central_force);
	ClassDB::bind_method({ "body_add_force", "body", "offset", "force" }, &Physics2DServer::body_add_force);
	ClassDB::bind_method({ "body_add_torque", "body", "torque" }, &Physics2DServer::body_add_torque);
	ClassDB::bind_method({ "body_set_axis_velocity", "body", "axis_velocity" }, &Physics2DServer::body_set_axis_velocity);
	ClassDB::bind_method({ "body_add_collision_exception", "body", "excepted_body" }, &Physics2DServer::body_add_collision_exception);
	ClassDB::bind_method({ "body_remove_collision_exception", "body", "excepted_body" }, &Physics2DServer::body_remove_collision_exception);
	// This amount caps how many contacts get_contact_count on the body's direct state can report,
	// so a script that reads contacts has to set it high enough first.
	ClassDB::bind_method({ "body_set_max_contacts_reported", "body", "amount" }, &Physics2DServer::body_set_max_contacts_reported);
	ClassDB::bind_method({ "body_get_max_contacts_reported", "body" }, &Physics2DServer::body_get_max_contacts_reported);
	ClassDB::bind_method({ "body_set_omit_force_integration", "body", "enable" }, &Physics2DServer::body_set_omit_force_integration);
	ClassDB::bind_method({ "body_is_omitting_force_integration", "body" }, &Physics2DServer::body_is_omitting_force_integration);
	// The single default goes to userdata, which becomes a nil Variant when left out. The receiver
	// and method name must be given.
	ClassDB::bind_method({ "body_set_force_integration_callback", "body", "receiver", "method", "userdata" },
			&Physics2DServer::body_set_force_integration_callback, Variant());
	// Binds the wrapper _body_test_motion under a name without the underscore. Six names and two
	// defaults leave body, from, motion and infinite_inertia required; margin falls back to 0.08
	// and result to nil. A caller that wants the details passes a Physics2DTestMotionResult as the
	// last argument.
	ClassDB::bind_method({ "body_test_motion", "body", "from", "motion", "infinite_inertia", "margin", "result" },
			&Physics2DServer::_body_test_motion, 0.08, Variant());
	ClassDB::bind_method({ "body_get_direct_state", "body" }, &Physics2DServer::body_get_direct_state);
	ClassDB::bind_method({ "joint_set_param", "joint", "param", "value" }, &Physics2DServer::joint_set_param);
	ClassDB::bind_method({ "joint_get_param", "joint", "param" }, &Physics2DServer::joint_get_param);
	// One default for three names means that just body_b may be left out, in which case it is an
	// empty RID. The damped spring below follows the same rule, with body_a required.
	ClassDB::bind_method({ "pin_joint_create", "anchor", "body_a", "body_b" }, &Physics2DServer::pin_joint_create, RID());
	// Here two defaults cover five names, so body_a and body_b may both be omitted; the two groove
	// points and anchor_b are required.
	ClassDB::bind_method({ "groove_joint_create", "groove1_a", "groove2_a", "anchor_b", "body_a", "body_b" },
			&Physics2DServer::groove_joint_create, RID(), RID());
	ClassDB::bind_method({ "damped_spring_joint_create", "anchor_a", "anchor_b", "body_a", "body_b" },
			&Physics2DServer::damped_spring_joint_create, RID());
	// The names say string here and in the DAMPED_STRING_* constants, but spring in
	// damped_spring_joint_create and JOINT_DAMPED_SPRING. Scripts look names up by their exact
	// text, so changing either spelling breaks existing calls.
	ClassDB::bind_method({ "damped_string_joint_set_param", "joint", "param", "value" }, &Physics2DServer::damped_string_joint_set_param);
	ClassDB::bind_method({ "damped_string_joint_get_param", "joint", "param" }, &Physics2DServer::damped_string_joint_get_param);
	ClassDB::bind_method({ "joint_get_type", "joint" }, &Physics2DServer::joint_get_type);
	// The script name differs from the C++ name because free() already has a meaning on a
	// scripting Object: it deletes the instance. This call takes an RID and releases what that RID
	// stands for.
	ClassDB::bind_method({ "free_rid", "rid" }, &Physics2DServer::free);
	ClassDB::bind_method({ "set_active", "active" }, &Physics2DServer::set_active);
	// Expects one of the INFO_* constants that close the list below.
	ClassDB::bind_method({ "get_process_info", "process_info" }, &Physics2DServer::get_process_info);

	// The macro takes both the script name and the value from the enumerator itself. Renaming an
	// enumerator in C++ therefore renames the constant for scripts, while moving a line here
	// leaves its value unchanged. An enumerator that is not listed has no name on the script side.
	BIND_ENUM_CONSTANT(SPACE_PARAM_CONTACT_RECYCLE_RADIUS);
	BIND_ENUM_CONSTANT(SPACE_PARAM_CONTACT_MAX_SEPARATION);
	BIND_ENUM_CONSTANT(SPACE_PARAM_BODY_MAX_ALLOWED_PENETRATION);
	BIND_ENUM_CONSTANT(SPACE_PARAM_BODY_LINEAR_VELOCITY_SLEEP_THRESHOLD);
	BIND_ENUM_CONSTANT(SPACE_PARAM_BODY_ANGULAR_VELOCITY_SLEEP_THRESHOLD);
	BIND_ENUM_CONSTANT(SPACE_PARAM_BODY_TIME_TO_SLEEP);
	BIND_ENUM_CONSTANT(SPACE_PARAM_CONSTRAINT_DEFAULT_BIAS);
	BIND_ENUM_CONSTANT(SPACE_PARAM_TEST_MOTION_MIN_CONTACT_DEPTH);
	BIND_ENUM_CONSTANT(SHAPE_LINE);
	BIND_ENUM_CONSTANT(SHAPE_RAY);
	BIND_ENUM_CONSTANT(SHAPE_SEGMENT);
	BIND_ENUM_CONSTANT(SHAPE_CIRCLE);
	BIND_ENUM_CONSTANT(SHAPE_RECTANGLE);
	BIND_ENUM_CONSTANT(SHAPE_CAPSULE);
	BIND_ENUM_CONSTANT(SHAPE_CONVEX_POLYGON);
	BIND_ENUM_CONSTANT(SHAPE_CONCAVE_POLYGON);
	// The eight shape kinds above each have a create method bound in this function; this one has a
	// constant but no such method here.
	BIND_ENUM_CONSTANT(SHAPE_CUSTOM);
	BIND_ENUM_CONSTANT(AREA_PARAM_GRAVITY);
	BIND_ENUM_CONSTANT(AREA_PARAM_GRAVITY_VECTOR);
	BIND_ENUM_CONSTANT(AREA_PARAM_GRAVITY_IS_POINT);
	BIND_ENUM_CONSTANT(AREA_PARAM_GRAVITY_DISTANCE_SCALE);
	BIND_ENUM_CONSTANT(AREA_PARAM_GRAVITY_POINT_ATTENUATION);
	BIND_ENUM_CONSTANT(AREA_PARAM_LINEAR_DAMP);
	BIND_ENUM_CONSTANT(AREA_PARAM_ANGULAR_DAMP);
	BIND_ENUM_CONSTANT(AREA_PARAM_PRIORITY);
	// These are values for area_set_space_override_mode. COMBINE_REPLACE and REPLACE_COMBINE are
	// two distinct modes, so the order of the words matters.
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
	BIND_ENUM_CONSTANT(BODY_PARAM_INERTIA);
	BIND_ENUM_CONSTANT(BODY_PARAM_GRAVITY_SCALE);
	BIND_ENUM_CONSTANT(BODY_PARAM_LINEAR_DAMP);
	BIND_ENUM_CONSTANT(BODY_PARAM_ANGULAR_DAMP);
	BIND_ENUM_CONSTANT(BODY_PARAM_MAX);
	BIND_ENUM_CONSTANT(BODY_STATE_TRANSFORM);
	BIND_ENUM_CONSTANT(BODY_STATE_LINEAR_VELOCITY);
	BIND_ENUM_CONSTANT(BODY_STATE_ANGULAR_VELOCITY);
	BIND_ENUM_CONSTANT(BODY_STATE_SLEEPING);
	BIND_ENUM_CONSTANT(BODY_STATE_CAN_SLEEP);
	BIND_ENUM_CONSTANT(JOINT_PIN);
	BIND_ENUM_CONSTANT(JOINT_GROOVE);
	BIND_ENUM_CONSTANT(JOINT_DAMPED_SPRING);
	// The three JOINT_PARAM_* keys go with joint_set_param and joint_get_param; the
	// DAMPED_STRING_* keys after them belong to the damped_string_joint pair.
	BIND_ENUM_CONSTANT(JOINT_PARAM_BIAS);
	BIND_ENUM_CONSTANT(JOINT_PARAM_MAX_BIAS);
	BIND_ENUM_CONSTANT(JOINT_PARAM_MAX_FORCE);
	BIND_ENUM_CONSTANT(DAMPED_STRING_REST_LENGTH);
	BIND_ENUM_CONSTANT(DAMPED_STRING_STIFFNESS);
	BIND_ENUM_CONSTANT(DAMPED_STRING_DAMPING);
	BIND_ENUM_CONSTANT(CCD_MODE_DISABLED);
	BIND_ENUM_CONSTANT(CCD_MODE_CAST_RAY);
	BIND_ENUM_CONSTANT(CCD_MODE_CAST_SHAPE);
	BIND_ENUM_CONSTANT(AREA_BODY_ADDED);
	BIND_ENUM_CONSTANT(AREA_BODY_REMOVED);
	BIND_ENUM_CONSTANT(INFO_ACTIVE_OBJECTS);
	BIND_ENUM_CONSTANT(INFO_COLLISION_PAIRS);
	BIND_ENUM_CONSTANT(INFO_ISLAND_COUNT);
}

// Binds the view of a single body that body_get_direct_state returns. Its methods take no body
// RID, since the object already stands for one body; otherwise many of them mirror the body_*
// methods of the server.
void Physics2DDirectBodyState::_bind_methods() {
	ClassDB::bind_method({ "get_total_gravity" }, &Physics2DDirectBodyState::get_total_gravity);
	ClassDB::bind_method({ "get_total_linear_damp" }, &Physics2DDirectBodyState::get_total_linear_damp);
	ClassDB::bind_method({ "get_total_angular_damp" }, &Physics2DDirectBodyState::get_total_angular_damp);
	ClassDB::bind_method({ "get_inverse_mass" }, &Physics2DDirectBodyState::get_inverse_mass);
	ClassDB::bind_method({ "get_inverse_inertia" }, &Physics2DDirectBodyState::get_inverse_inertia);
	ClassDB::bind_method({ "set_linear_velocity", "velocity" }, &Physics2DDirectBodyState::set_linear_velocity);
	ClassDB::bind_method({ "get_linear_velocity" }, &Physics2DDirectBodyState::get_linear_velocity);
	ClassDB::bind_method({ "set_angular_velocity", "velocity" }, &Physics2DDirectBodyState::set_angular_velocity);
	ClassDB::bind_method({ "get_angular_velocity" }, &Physics2DDirectBodyState::get_angular_velocity);
	ClassDB::bind_method({ "set_transform", "transform" }, &Physics2DDirectBodyState::set_transform);
	ClassDB::bind_method({ "get_transform" }, &Physics2DDirectBodyState::get_transform);
	ClassDB::bind_method({ "add_central_force", "force" }, &Physics2DDirectBodyState::add_central_force);
	ClassDB::bind_method({ "add_force", "offset", "force" }, &Physics2DDirectBodyState::add_force);
	ClassDB::bind_method({ "add_torque", "torque" }, &Physics2DDirectBodyState::add_torque);
	ClassDB::bind_method({ "apply_central_impulse", "impulse" }, &Physics2DDirectBodyState::apply_central_impulse);
	ClassDB::bind_method({ "apply_torque_impulse", "impulse" }, &Physics2DDirectBodyState::apply_torque_impulse);
	ClassDB::bind_method({ "apply_impulse", "offset", "impulse" }, &Physics2DDirectBodyState::apply_impulse);
	ClassDB::bind_method({ "set_sleep_state", "enabled" }, &Physics2DDirectBodyState::set_sleep_state);
	ClassDB::bind_method({ "is_sleeping" }, &Physics2DDirectBodyState::is_sleeping);
	// The count sets the range for contact_idx in the getters that follow: with a count of 2, the
	// valid indices are 0 and 1, and with 0 there is none to ask for.
	ClassDB::bind_method({ "get_contact_count" }, &Physics2DDirectBodyState::get_contact_count);
	ClassDB::bind_method({ "get_contact_local_position", "contact_idx" }, &Physics2DDirectBodyState::get_contact_local_position);
	ClassDB::bind_method({ "get_contact_local_normal", "contact_idx" }, &Physics2DDirectBodyState::get_contact_local_normal);
	ClassDB::bind_method({ "get_contact_local_shape", "contact_idx" }, &Physics2DDirectBodyState::get_contact_local_shape);
	// The same collider can be read in three forms: as a physics RID here, as an instance ID
	// through get_contact_collider_id and as an object through get_contact_collider_object.
	ClassDB::bind_method({ "get_contact_collider", "contact_idx" }, &Physics2DDirectBodyState::get_contact_collider);
	ClassDB::bind_method({ "get_contact_collider_position", "contact_idx" }, &Physics2DDirectBodyState::get_contact_collider_position);
	ClassDB::bind_method({ "get_contact_collider_id", "contact_idx" }, &Physics2DDirectBodyState::get_contact_collider_id);
	ClassDB::bind_method({ "get_contact_collider_object", "contact_idx" }, &Physics2DDirectBodyState::get_contact_collider_object);
	ClassDB::bind_method({ "get_contact_collider_shape", "contact_idx" }, &Physics2DDirectBodyState::get_contact_collider_shape);
	ClassDB::bind_method(
			{ "get_contact_collider_shape_metadata", "contact_idx" }, &Physics2DDirectBodyState::get_contact_collider_shape_metadata);
	ClassDB::bind_method({ "get_contact_collider_velocity_at_position", "contact_idx" },
			&Physics2DDirectBodyState::get_contact_collider_velocity_at_position);
	ClassDB::bind_method({ "get_step" }, &Physics2DDirectBodyState::get_step);
	// Lets a script run the standard force integration itself, which matters once
	// body_set_omit_force_integration has turned the automatic one off.
	ClassDB::bind_method({ "integrate_forces" }, &Physics2DDirectBodyState::integrate_forces);
	ClassDB::bind_method({ "get_space_state" }, &Physics2DDirectBodyState::get_space_state);

	// Properties hold the names of their accessors as text, so renaming a bound method above means
	// changing the string here too; the C++ compiler does not notice a mismatch. The first six
	// properties have no set_ method bound in this class, while the last four name a setter and a
	// getter.
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "step"), "", "get_step");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "inverse_mass"), "", "get_inverse_mass");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "inverse_inertia"), "", "get_inverse_inertia");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "total_angular_damp"), "", "get_total_angular_damp");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "total_linear_damp"), "", "get_total_linear_damp");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "total_gravity"), "", "get_total_gravity");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "angular_velocity"), "set_angular_velocity", "get_angular_velocity");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "linear_velocity"), "set_linear_velocity", "get_linear_velocity");
	// The accessors do not follow the set_/get_ pattern of the property name, so a search for
	// "sleeping" alone misses set_sleep_state.
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "sleeping"), "set_sleep_state", "is_sleeping");
	BIND_PROPERTY(PropertyInfo(Variant::TRANSFORM2D, "transform"), "set_transform", "get_transform");
}

// Binds the queries on one space. The bound C++ methods carry a leading underscore that the script
// names drop, so search for both spellings when changing one.
void Physics2DDirectSpaceState::_bind_methods() {
	// Six names and five defaults leave just point required. A bare intersect_point(p) runs with
	// max_results 32, an empty exclude list, layer bits 0 to 30 set and bit 31 clear, bodies
	// included and areas left out.
	ClassDB::bind_method(
			{ "intersect_point", "point", "max_results", "exclude", "collision_layer", "collide_with_bodies", "collide_with_areas" },
			&Physics2DDirectSpaceState::_intersect_point, 32, Array(), 0x7FFFFFFF, true, false);
	// The same five defaults as intersect_point, but with seven names, so canvas_instance_id is
	// required along with point.
	ClassDB::bind_method({ "intersect_point_on_canvas", "point", "canvas_instance_id", "max_results", "exclude", "collision_layer",
								 "collide_with_bodies", "collide_with_areas" },
			&Physics2DDirectSpaceState::_intersect_point_on_canvas, 32, Array(), 0x7FFFFFFF, true, false);
	// A ray query has no max_results, so its four defaults begin at exclude. Copying the 32 from
	// the point queries would push each value one argument to the left.
	ClassDB::bind_method({ "intersect_ray", "from", "to", "exclude", "collision_layer", "collide_with_bodies", "collide_with_areas" },
			&Physics2DDirectSpaceState::_intersect_ray, Array(), 0x7FFFFFFF, true, false);
	// Filters such as exclude and collision_layer are not arguments here; for shape queries they
	// are set on Physics2DShapeQueryParameters. Just the result limit stays in the call, as it
	// does in collide_shape.
	ClassDB::bind_method({ "intersect_shape", "shape", "max_results" }, &Physics2DDirectSpaceState::_intersect_shape, 32);
	ClassDB::bind_method({ "cast_motion", "shape" }, &Physics2DDirectSpaceState::_cast_motion);
	ClassDB::bind_method({ "collide_shape", "shape", "max_results" }, &Physics2DDirectSpaceState::_collide_shape, 32);
	ClassDB::bind_method({ "get_rest_info", "shape" }, &Physics2DDirectSpaceState::_get_rest_info);
}

// Binds the object that gathers the inputs of a shape query, so that one set of values can be
// prepared once and used for several queries.
void Physics2DShapeQueryParameters::_bind_methods() {
	// There are two ways to set the shape, from a shape object or from an RID, but just
	// get_shape_rid to read it back. That is why the property below is shape_rid and not shape.
	ClassDB::bind_method({ "set_shape", "shape" }, &Physics2DShapeQueryParameters::set_shape);
	ClassDB::bind_method({ "set_shape_rid", "shape" }, &Physics2DShapeQueryParameters::set_shape_rid);
	ClassDB::bind_method({ "get_shape_rid" }, &Physics2DShapeQueryParameters::get_shape_rid);
	ClassDB::bind_method({ "set_transform", "transform" }, &Physics2DShapeQueryParameters::set_transform);
	ClassDB::bind_method({ "get_transform" }, &Physics2DShapeQueryParameters::get_transform);
	ClassDB::bind_method({ "set_motion", "motion" }, &Physics2DShapeQueryParameters::set_motion);
	ClassDB::bind_method({ "get_motion" }, &Physics2DShapeQueryParameters::get_motion);
	ClassDB::bind_method({ "set_margin", "margin" }, &Physics2DShapeQueryParameters::set_margin);
	ClassDB::bind_method({ "get_margin" }, &Physics2DShapeQueryParameters::get_margin);
	ClassDB::bind_method({ "set_collision_layer", "collision_layer" }, &Physics2DShapeQueryParameters::set_collision_layer);
	ClassDB::bind_method({ "get_collision_layer" }, &Physics2DShapeQueryParameters::get_collision_layer);
	ClassDB::bind_method({ "set_exclude", "exclude" }, &Physics2DShapeQueryParameters::set_exclude);
	ClassDB::bind_method({ "get_exclude" }, &Physics2DShapeQueryParameters::get_exclude);
	ClassDB::bind_method({ "set_collide_with_bodies", "enable" }, &Physics2DShapeQueryParameters::set_collide_with_bodies);
	ClassDB::bind_method({ "is_collide_with_bodies_enabled" }, &Physics2DShapeQueryParameters::is_collide_with_bodies_enabled);
	ClassDB::bind_method({ "set_collide_with_areas", "enable" }, &Physics2DShapeQueryParameters::set_collide_with_areas);
	ClassDB::bind_method({ "is_collide_with_areas_enabled" }, &Physics2DShapeQueryParameters::is_collide_with_areas_enabled);

	// The hint makes an editor show the integer as a set of 2D physics layers; the stored value
	// remains a plain bit mask.
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "collision_layer", PROPERTY_HINT_LAYERS_2D_PHYSICS), "set_collision_layer", "get_collision_layer");
	// The hint string describes the array elements: the type number, then a colon, with nothing
	// after it as RIDs need no further hint. Building the number from Variant::_RID keeps it right
	// if the enum values move.
	BIND_PROPERTY(PropertyInfo(Variant::ARRAY, "exclude", PROPERTY_HINT_NONE, itos(Variant::_RID) + ":"), "set_exclude", "get_exclude");
	// The string gives minimum 0, maximum 100 and step 0.01 to an editor field. It is a hint for
	// editing and does not by itself limit what a script passes to set_margin.
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "margin", PROPERTY_HINT_RANGE, "0,100,0.01"), "set_margin", "get_margin");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "motion"), "set_motion", "get_motion");
	BIND_PROPERTY(PropertyInfo(Variant::_RID, "shape_rid"), "set_shape_rid", "get_shape_rid");
	BIND_PROPERTY(PropertyInfo(Variant::TRANSFORM2D, "transform"), "set_transform", "get_transform");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "collide_with_bodies"), "set_collide_with_bodies", "is_collide_with_bodies_enabled");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "collide_with_areas"), "set_collide_with_areas", "is_collide_with_areas_enabled");
}

// Results are read by index from 0 up to get_result_count() - 1. The getters need that index,
// which a plain property cannot pass, so this class binds methods alone.
void Physics2DShapeQueryResult::_bind_methods() {
	ClassDB::bind_method({ "get_result_count" }, &Physics2DShapeQueryResult::get_result_count);
	ClassDB::bind_method({ "get_result_rid", "idx" }, &Physics2DShapeQueryResult::get_result_rid);
	ClassDB::bind_method({ "get_result_object_id", "idx" }, &Physics2DShapeQueryResult::get_result_object_id);
	ClassDB::bind_method({ "get_result_object", "idx" }, &Physics2DShapeQueryResult::get_result_object);
	ClassDB::bind_method({ "get_result_object_shape", "idx" }, &Physics2DShapeQueryResult::get_result_object_shape);
}

// Binds the values a script reads after body_test_motion. No setters are bound, so scripts receive
// these values and do not supply them.
void Physics2DTestMotionResult::_bind_methods() {
	ClassDB::bind_method({ "get_motion" }, &Physics2DTestMotionResult::get_motion);
	ClassDB::bind_method({ "get_motion_remainder" }, &Physics2DTestMotionResult::get_motion_remainder);
	ClassDB::bind_method({ "get_collision_point" }, &Physics2DTestMotionResult::get_collision_point);
	ClassDB::bind_method({ "get_collision_normal" }, &Physics2DTestMotionResult::get_collision_normal);
	ClassDB::bind_method({ "get_collider_velocity" }, &Physics2DTestMotionResult::get_collider_velocity);
	ClassDB::bind_method({ "get_collider_id" }, &Physics2DTestMotionResult::get_collider_id);
	ClassDB::bind_method({ "get_collider_rid" }, &Physics2DTestMotionResult::get_collider_rid);
	ClassDB::bind_method({ "get_collider" }, &Physics2DTestMotionResult::get_collider);
	ClassDB::bind_method({ "get_collider_shape" }, &Physics2DTestMotionResult::get_collider_shape);

	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "motion"), "", "get_motion");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "motion_remainder"), "", "get_motion_remainder");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "collision_point"), "", "get_collision_point");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "collision_normal"), "", "get_collision_normal");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "collider_velocity"), "", "get_collider_velocity");
	// The collider appears in three forms: an instance ID, an RID and the object itself. The hint
	// marks this integer as an object ID, so it is not taken for an ordinary number.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "collider_id", PROPERTY_HINT_OBJECT_ID), "", "get_collider_id");
	BIND_PROPERTY(PropertyInfo(Variant::_RID, "collider_rid"), "", "get_collider_rid");
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "collider"), "", "get_collider");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "collider_shape"), "", "get_collider_shape");
}
