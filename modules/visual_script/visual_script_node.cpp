/*
 * Common ground of the graph's nodes: it keeps the values for unconnected inputs and the negation
 * flags, fits both to the ports, and tells the scripts that hold the node when what they prepared
 * from it is out of date. A change of ports goes through ports_changed_notify, which has those
 * scripts forget their wiring and then emits the signal. The two arrays are sized by
 * conform_input_defaults or replaced whole by the stored properties. The setters for single ports
 * refuse any index beyond them, so sizing has to come first.
 */
#include "modules/visual_script/visual_script_node.h"

#include "core/object/class_db.h"
#include "modules/visual_script/visual_script.h"

// Ignores the inputs and repeats what the output port declares. The class name is filled only for
// a port with a resource type hint, and the script stays empty.
QNRVisualScriptNode::OutputTypeEstimate QNRVisualScriptNode::estimate_output_type(const OutputTypeEstimate *p_inputs, int p_output) const {
	const PropertyInfo port = get_output_value_port_info(p_output);
	OutputTypeEstimate estimate;
	estimate.type = port.type;
	if (port.hint == PROPERTY_HINT_RESOURCE_TYPE) {
		estimate.class_name = port.hint_string;
	}
	return estimate;
}

void QNRVisualScriptNode::ports_changed_notify() {
	// Comes before the signal, so that listeners run when the scripts have already been told.
	forget_wiring();
	emit_signal("ports_changed");
}

void QNRVisualScriptNode::notify_caption_changed(const String &p_caption) { emit_signal("_update_caption", p_caption); }

void QNRVisualScriptNode::forget_wiring() {
	for (QNRVisualScript *script : owner_scripts) {
		script->_forget_wiring();
	}
}

void QNRVisualScriptNode::conform_input_defaults() {
	const int port_count = get_input_value_port_count();
	// Only grows: with 3 values and 2 ports the third value stays and is there again if the port
	// returns. Both arrays have the same length afterwards.
	default_input_values.resize(MAX(default_input_values.size(), port_count));
	port_bool_negation_flags.resize(default_input_values.size());
	for (int i = 0; i < port_count; ++i) {
		const Variant::Type type = get_input_value_port_info(i).type;
		const Variant value = default_input_values[i];
		// A port of type nil takes anything, so its value is left alone.
		if (type == Variant::NIL || value.get_type() == type) {
			continue;
		}
		// Nil is what a newly added entry holds; a string port gets the empty string directly
		// instead of a converted nil.
		if (type == Variant::STRING && value.get_type() == Variant::NIL) {
			default_input_values[i] = String();
			continue;
		}
		const Variant *argument = &value;
		Variant::CallError error;
		Variant converted = Variant::construct(type, &argument, 1, error);
		// A value that can't become the port's type is given up for what that type constructs
		// without arguments.
		if (error.error != Variant::CallError::CALL_OK) {
			converted = Variant::construct(type, nullptr, 0, error);
		}
		default_input_values[i] = converted;
	}
}

void QNRVisualScriptNode::set_default_input_value(int p_port, const Variant &p_value) {
	// Measured against the array, not the ports: a port that has no entry yet is refused, and a
	// surplus entry can still be set.
	FAIL_INDEX(p_port, default_input_values.size());
	default_input_values[p_port] = p_value;
}

Variant QNRVisualScriptNode::get_default_input_value(int p_port) const {
	FAIL_INDEX_V(p_port, default_input_values.size(), Variant());
	return default_input_values[p_port];
}

void QNRVisualScriptNode::hvk_set_port_bool_negation_flag(int p_port, bool p_value) {
	FAIL_INDEX(p_port, port_bool_negation_flags.size());
	port_bool_negation_flags[p_port] = p_value;
	// A set flag takes up a value slot when the wiring is built, so existing wiring no longer
	// fits.
	forget_wiring();
}

bool QNRVisualScriptNode::hvk_get_port_bool_negation_flag(int p_port) const {
	FAIL_INDEX_V(p_port, port_bool_negation_flags.size(), false);
	// Entries added by resizing are nil, which reads as false.
	return bool(port_bool_negation_flags[p_port]);
}

// What is stored ends with the last port.

Array QNRVisualScriptNode::_get_default_input_values() {
	// Resizes the member itself, not a copy. With 4 values and 2 ports, reading this property
	// drops the last two for good.
	default_input_values.resize(get_input_value_port_count());
	return default_input_values;
}

// Takes the array at any length and with any types; conform_input_defaults has to fit it to the
// ports afterwards.
void QNRVisualScriptNode::_set_default_input_values(Array p_values) { default_input_values = p_values; }

Array QNRVisualScriptNode::_hvk_get_default_port_bool_negation_values() {
	port_bool_negation_flags.resize(get_input_value_port_count());
	return port_bool_negation_flags;
}

void QNRVisualScriptNode::_hvk_set_default_port_bool_negation_values(Array p_values) {
	port_bool_negation_flags = p_values;
	forget_wiring();
}

Ref<QNRVisualScript> QNRVisualScriptNode::get_visual_script() const {
	// With several owners the set's own order decides which is first, so callers can't choose the
	// script they get.
	return owner_scripts.empty() ? Ref<QNRVisualScript>() : Ref<QNRVisualScript>(owner_scripts.front()->get());
}

void QNRVisualScriptNode::_bind_methods() {
	ClassDB::bind_method({ "hvk_set_from_node_path", "path" }, &QNRVisualScriptNode::hvk_set_from_node_path);
	ClassDB::bind_method({ "hvk_get_from_node_path" }, &QNRVisualScriptNode::hvk_get_from_node_path);
	ClassDB::bind_method({ "hvk_set_from_node_property_type", "type" }, &QNRVisualScriptNode::hvk_set_from_node_property_type);
	ClassDB::bind_method({ "hvk_get_from_node_property_type" }, &QNRVisualScriptNode::hvk_get_from_node_property_type);
	ClassDB::bind_method({ "get_visual_script" }, &QNRVisualScriptNode::get_visual_script);
	ClassDB::bind_method({ "set_default_input_value", "port_idx", "value" }, &QNRVisualScriptNode::set_default_input_value);
	ClassDB::bind_method({ "get_default_input_value", "port_idx" }, &QNRVisualScriptNode::get_default_input_value);
	ClassDB::bind_method({ "ports_changed_notify" }, &QNRVisualScriptNode::ports_changed_notify);
	ClassDB::bind_method({ "_set_default_input_values", "values" }, &QNRVisualScriptNode::_set_default_input_values);
	ClassDB::bind_method({ "_get_default_input_values" }, &QNRVisualScriptNode::_get_default_input_values);
	ClassDB::bind_method({ "hvk_set_port_bool_negation_flag", "port_idx", "value" }, &QNRVisualScriptNode::hvk_set_port_bool_negation_flag);
	ClassDB::bind_method({ "hvk_get_port_bool_negation_flag", "port_idx" }, &QNRVisualScriptNode::hvk_get_port_bool_negation_flag);
	ClassDB::bind_method(
			{ "_hvk_set_default_port_bool_negation_values", "values" }, &QNRVisualScriptNode::_hvk_set_default_port_bool_negation_values);
	ClassDB::bind_method(
			{ "_hvk_get_default_port_bool_negation_values" }, &QNRVisualScriptNode::_hvk_get_default_port_bool_negation_values);

	// Both usages save the property without showing it in the inspector; the second also marks it
	// as the engine's own.
	constexpr uint32_t STORED = PROPERTY_USAGE_NOEDITOR;
	constexpr uint32_t INTERNAL = PROPERTY_USAGE_NOEDITOR | PROPERTY_USAGE_ENGINE_INTERNAL;
	// Properties find their methods by these strings, so a method that is renamed above must be
	// renamed here too.
	BIND_PROPERTY(PropertyInfo(Variant::NODE_PATH, "hvk_from_node", PROPERTY_HINT_NONE, "", STORED), "hvk_set_from_node_path",
			"hvk_get_from_node_path");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "hvk_from_node_property_type", PROPERTY_HINT_NONE, "", STORED),
			"hvk_set_from_node_property_type", "hvk_get_from_node_property_type");
	BIND_PROPERTY(PropertyInfo(Variant::ARRAY, "_default_input_values", PROPERTY_HINT_NONE, "", INTERNAL), "_set_default_input_values",
			"_get_default_input_values");
	BIND_PROPERTY(PropertyInfo(Variant::ARRAY, "_hvk_default_port_bool_negation_values", PROPERTY_HINT_NONE, "", INTERNAL),
			"_hvk_set_default_port_bool_negation_values", "_hvk_get_default_port_bool_negation_values");
	// The names must match those that the emit_signal calls use.
	BIND_SIGNAL(MethodInfo("ports_changed"));
	BIND_SIGNAL(MethodInfo("_update_caption", PropertyInfo(Variant::STRING, "caption")));
}
