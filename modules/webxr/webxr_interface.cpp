/*
 * Tells the class database which methods, properties and signals scripts find on the WebXR
 * interface. The methods are bound first, and the properties then refer to them by name. The bound
 * methods are pure virtual, so a call ends up in whatever class implements them.
 */
#include "modules/webxr/webxr_interface.h"

#include "core/object/class_db.h"

void WebXRInterface::_bind_methods() {
	// The first string is the name for scripts, the others name the arguments in order.
	ClassDB::bind_method({ "is_session_supported", "session_mode" }, &WebXRInterface::is_session_supported);
	ClassDB::bind_method({ "set_session_mode", "session_mode" }, &WebXRInterface::set_session_mode);
	ClassDB::bind_method({ "get_session_mode" }, &WebXRInterface::get_session_mode);
	ClassDB::bind_method({ "set_required_features", "required_features" }, &WebXRInterface::set_required_features);
	ClassDB::bind_method({ "get_required_features" }, &WebXRInterface::get_required_features);
	ClassDB::bind_method({ "set_optional_features", "optional_features" }, &WebXRInterface::set_optional_features);
	ClassDB::bind_method({ "get_optional_features" }, &WebXRInterface::get_optional_features);
	ClassDB::bind_method({ "get_reference_space_type" }, &WebXRInterface::get_reference_space_type);
	ClassDB::bind_method({ "set_requested_reference_space_types", "requested_reference_space_types" },
			&WebXRInterface::set_requested_reference_space_types);
	ClassDB::bind_method({ "get_requested_reference_space_types" }, &WebXRInterface::get_requested_reference_space_types);
	ClassDB::bind_method({ "get_controller", "controller_id" }, &WebXRInterface::get_controller);
	ClassDB::bind_method({ "get_visibility_state" }, &WebXRInterface::get_visibility_state);
	ClassDB::bind_method({ "get_bounds_geometry" }, &WebXRInterface::get_bounds_geometry);

	// Accessor names are put together from the property's: "session_mode" gives "set_session_mode"
	// and "get_session_mode". A name added here needs both methods bound above under just these
	// names.
	for (const char *name : { "session_mode", "required_features", "optional_features", "requested_reference_space_types" }) {
		BIND_PROPERTY(PropertyInfo(Variant::STRING, name), String("set_") + name, String("get_") + name);
	}
	// The empty setter makes this property and the next two read-only.
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "reference_space_type"), "", "get_reference_space_type");
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "visibility_state"), "", "get_visibility_state");
	BIND_PROPERTY(PropertyInfo(Variant::POOL_VECTOR3_ARRAY, "bounds_geometry"), "", "get_bounds_geometry");

	BIND_SIGNAL(MethodInfo("session_supported", PropertyInfo(Variant::STRING, "session_mode"), PropertyInfo(Variant::BOOL, "supported")));
	BIND_SIGNAL(MethodInfo("session_started"));
	BIND_SIGNAL(MethodInfo("session_ended"));
	BIND_SIGNAL(MethodInfo("session_failed", PropertyInfo(Variant::STRING, "message")));
	// These six share one form: the id of the controller that caused the event is their only
	// argument.
	for (const char *name : { "selectstart", "select", "selectend", "squeezestart", "squeeze", "squeezeend" }) {
		BIND_SIGNAL(MethodInfo(name, PropertyInfo(Variant::INT, "controller_id")));
	}
	BIND_SIGNAL(MethodInfo("visibility_state_changed"));
	BIND_SIGNAL(MethodInfo("reference_space_reset"));
}
