/*
 * Holds the pointer to the one input object, hands the mouse mode on to OS, and registers methods,
 * constants and a signal with ClassDB, through which scripts reach them. Apart from the two for
 * the mouse mode, the bound methods are pure virtual, and calls through these pointers end up in
 * the class that implements them, so one registration serves any such class. What the platform
 * uses to feed events, accumulate_input_event and flush_buffered_events, isn't registered here.
 */
#include "core/input/input.h"

#include "core/engine/os.h"
#include "core/object/class_db.h"

// Set by the constructor, so the object made last is the one that get_singleton returns. Null
// before there is one.
Input *Input::singleton = nullptr;

Input::~Input() {
	// A newer object may have taken the place already. It has to stay reachable, so only the
	// present singleton clears the pointer.
	if (singleton == this) {
		singleton = nullptr;
	}
}

// The mode goes to OS as a number, so both enums need the same values. The check lets 0 to 3
// through, and the assertion compares the last constants, which catches a value inserted in only
// one of the enums.
void Input::set_mouse_mode(MouseMode p_mode) {
	FAIL_INDEX((int)p_mode, 4);
	static_assert(int(MOUSE_MODE_CONFINED) == int(OS::MOUSE_MODE_CONFINED));
	OS::get_singleton()->set_mouse_mode(OS::MouseMode(p_mode));
}

// Asks OS each time and keeps no copy, so a mode set there directly shows here too.
Input::MouseMode Input::get_mouse_mode() const { return MouseMode(OS::get_singleton()->get_mouse_mode()); }

// Each call gives the name of the method, those of its parameters in order, and then the defaults
// of the last ones. A member pointer doesn't carry C++ defaults, so they are repeated here and
// have to be kept equal to those that the header has.
void Input::_bind_methods() {
	ClassDB::bind_method({ "is_key_pressed", "scancode", "background_only" }, &Input::is_key_pressed, false);
	ClassDB::bind_method({ "is_mouse_button_pressed", "button", "background_only" }, &Input::is_mouse_button_pressed, false);
	ClassDB::bind_method({ "is_joy_button_pressed", "device", "button", "background_only" }, &Input::is_joy_button_pressed, false);
	ClassDB::bind_method({ "is_action_pressed", "action", "background_only" }, &Input::is_action_pressed, false);
	ClassDB::bind_method({ "is_action_just_pressed", "action", "background_only" }, &Input::is_action_just_pressed, false);
	ClassDB::bind_method({ "is_action_just_released", "action", "background_only" }, &Input::is_action_just_released, false);
	ClassDB::bind_method({ "get_action_strength", "action", "background_only" }, &Input::get_action_strength, false);
	ClassDB::bind_method({ "has_local_trigger_input" }, &Input::has_local_trigger_input);
	ClassDB::bind_method({ "set_local_trigger_input", "trigger_node_path" }, &Input::set_local_trigger_input);
	ClassDB::bind_method({ "clear_recent_local_trigger_input" }, &Input::clear_recent_local_trigger_input);
	// Takes the text out of the set as it returns it, so asking twice can give two answers.
	ClassDB::bind_method({ "get_recent_local_trigger_input" }, &Input::get_recent_local_trigger_input);
	ClassDB::bind_method({ "has_remote_trigger_input" }, &Input::has_remote_trigger_input);
	ClassDB::bind_method({ "set_remote_trigger_input", "trigger_node_path" }, &Input::set_remote_trigger_input);
	ClassDB::bind_method({ "get_recent_remote_trigger_input" }, &Input::get_recent_remote_trigger_input);
	ClassDB::bind_method({ "add_joy_mapping", "mapping", "update_existing" }, &Input::add_joy_mapping, false);
	ClassDB::bind_method({ "remove_joy_mapping", "guid" }, &Input::remove_joy_mapping);
	ClassDB::bind_method({ "joy_connection_changed", "device", "connected", "name", "guid" }, &Input::joy_connection_changed);
	ClassDB::bind_method({ "is_joy_known", "device" }, &Input::is_joy_known);
	ClassDB::bind_method({ "get_joy_axis", "device", "axis" }, &Input::get_joy_axis);
	ClassDB::bind_method({ "get_joy_name", "device" }, &Input::get_joy_name);
	ClassDB::bind_method({ "get_joy_guid", "device" }, &Input::get_joy_guid);
	ClassDB::bind_method({ "get_connected_joypads" }, &Input::get_connected_joypads);
	ClassDB::bind_method({ "get_joy_vibration_strength", "device" }, &Input::get_joy_vibration_strength);
	ClassDB::bind_method({ "get_joy_vibration_duration", "device" }, &Input::get_joy_vibration_duration);
	ClassDB::bind_method({ "get_joy_button_string", "button_index" }, &Input::get_joy_button_string);
	ClassDB::bind_method({ "get_joy_button_index_from_string", "button" }, &Input::get_joy_button_index_from_string);
	ClassDB::bind_method({ "get_joy_axis_string", "axis_index" }, &Input::get_joy_axis_string);
	ClassDB::bind_method({ "get_joy_axis_index_from_string", "axis" }, &Input::get_joy_axis_index_from_string);
	ClassDB::bind_method(
			{ "start_joy_vibration", "device", "weak_magnitude", "strong_magnitude", "duration" }, &Input::start_joy_vibration, 0);
	ClassDB::bind_method({ "stop_joy_vibration", "device" }, &Input::stop_joy_vibration);
	ClassDB::bind_method({ "vibrate_handheld", "duration_ms" }, &Input::vibrate_handheld, 500);
	ClassDB::bind_method({ "get_gravity" }, &Input::get_gravity);
	ClassDB::bind_method({ "get_accelerometer" }, &Input::get_accelerometer);
	ClassDB::bind_method({ "get_magnetometer" }, &Input::get_magnetometer);
	ClassDB::bind_method({ "get_gyroscope" }, &Input::get_gyroscope);
	ClassDB::bind_method({ "get_last_mouse_speed" }, &Input::get_last_mouse_speed);
	ClassDB::bind_method({ "get_mouse_button_mask" }, &Input::get_mouse_button_mask);
	ClassDB::bind_method({ "set_mouse_mode", "mode" }, &Input::set_mouse_mode);
	ClassDB::bind_method({ "get_mouse_mode" }, &Input::get_mouse_mode);
	ClassDB::bind_method({ "warp_mouse_position", "to" }, &Input::warp_mouse_position);
	ClassDB::bind_method({ "action_press", "action", "strength" }, &Input::action_press, 1.0f);
	ClassDB::bind_method({ "action_release", "action" }, &Input::action_release);
	// This default exists only here; in C++ the shape has to be named.
	ClassDB::bind_method({ "set_default_cursor_shape", "shape" }, &Input::set_default_cursor_shape, CURSOR_ARROW);
	ClassDB::bind_method({ "get_current_cursor_shape" }, &Input::get_current_cursor_shape);
	// Two defaults for three parameters: the image must be given, shape and hotspot may be left
	// out.
	ClassDB::bind_method(
			{ "set_custom_mouse_cursor", "image", "shape", "hotspot" }, &Input::set_custom_mouse_cursor, CURSOR_ARROW, Vector2());
	ClassDB::bind_method({ "parse_input_event", "event" }, &Input::parse_input_event);
	ClassDB::bind_method({ "set_use_accumulated_input", "enable" }, &Input::set_use_accumulated_input);

	BIND_ENUM_CONSTANT(MOUSE_MODE_VISIBLE);
	BIND_ENUM_CONSTANT(MOUSE_MODE_HIDDEN);
	BIND_ENUM_CONSTANT(MOUSE_MODE_CAPTURED);
	BIND_ENUM_CONSTANT(MOUSE_MODE_CONFINED);

	BIND_ENUM_CONSTANT(CURSOR_ARROW);
	BIND_ENUM_CONSTANT(CURSOR_IBEAM);
	BIND_ENUM_CONSTANT(CURSOR_POINTING_HAND);
	BIND_ENUM_CONSTANT(CURSOR_CROSS);
	BIND_ENUM_CONSTANT(CURSOR_WAIT);
	BIND_ENUM_CONSTANT(CURSOR_BUSY);
	BIND_ENUM_CONSTANT(CURSOR_DRAG);
	BIND_ENUM_CONSTANT(CURSOR_CAN_DROP);
	BIND_ENUM_CONSTANT(CURSOR_FORBIDDEN);
	BIND_ENUM_CONSTANT(CURSOR_VSIZE);
	BIND_ENUM_CONSTANT(CURSOR_HSIZE);
	BIND_ENUM_CONSTANT(CURSOR_BDIAGSIZE);
	BIND_ENUM_CONSTANT(CURSOR_FDIAGSIZE);
	BIND_ENUM_CONSTANT(CURSOR_MOVE);
	BIND_ENUM_CONSTANT(CURSOR_VSPLIT);
	BIND_ENUM_CONSTANT(CURSOR_HSPLIT);
	BIND_ENUM_CONSTANT(CURSOR_HELP);

	// Has the name of a method bound above but fewer parameters. A receiver that wants the name or
	// the guid asks get_joy_name or get_joy_guid with the device.
	BIND_SIGNAL(MethodInfo("joy_connection_changed", PropertyInfo(Variant::INT, "device"), PropertyInfo(Variant::BOOL, "connected")));
}
