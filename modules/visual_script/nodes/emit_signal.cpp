/*
 * Emits a signal that the script declares, on the object the script runs for. The node keeps only
 * the signal's name and asks the script for the arguments whenever its ports are read, so a new
 * name or a changed declaration needs no more than a notice that the ports have changed.
 * `create_node_instance` copies the name into the runtime object, whose `step` passes its inputs
 * on in port order.
 */
#include "modules/visual_script/nodes/emit_signal.h"

#include "modules/visual_script/visual_script_language.h"
#include "modules/visual_script/visual_script_node_helpers.h"

class VisualScriptNodeInstanceEmitSignal : public VisualScriptNodeInstance {
public:
	// Borrowed, not owned: it has to live at least as long as this object is stepped.
	VisualScriptInstance *script_instance;
	StringName signal;

	int step(const Variant **p_inputs, Variant **, StartMode, Variant *, Variant::CallError &, String &) override {
		// Without an owner nothing is emitted and no error is set. The sequence goes on through
		// exit 0 either way.
		if (Object *owner = script_instance->get_owner()) {
			owner->emit_signal(signal, p_inputs, get_input_port_count());
		}
		return 0;
	}
};

VisualScriptNodeInstance *QNRVisualScriptEmitSignal::create_node_instance(VisualScriptInstance *p_instance) {
	VisualScriptNodeInstanceEmitSignal *instance = memnew(VisualScriptNodeInstanceEmitSignal);
	instance->script_instance = p_instance;
	instance->signal = signal;
	return instance;
}

int QNRVisualScriptEmitSignal::get_input_value_port_count() const {
	const Ref<QNRVisualScript> script = get_visual_script();
	// An unknown signal, or a node outside a script, has no inputs.
	return script.is_valid() && script->has_custom_signal(signal) ? script->custom_signal_get_argument_count(signal) : 0;
}

PropertyInfo QNRVisualScriptEmitSignal::get_input_value_port_info(int p_idx) const {
	const Ref<QNRVisualScript> script = get_visual_script();
	if (script.is_null() || !script->has_custom_signal(signal)) {
		return PropertyInfo();
	}
	return PropertyInfo(script->custom_signal_get_argument_type(signal, p_idx), script->custom_signal_get_argument_name(signal, p_idx));
}

void QNRVisualScriptEmitSignal::custom_signal_changed(const StringName &p_signal) {
	// Changes of other signals leave these ports alone.
	if (p_signal == signal) {
		signal_arguments_changed();
	}
}

void QNRVisualScriptEmitSignal::set_signal(const StringName &p_name) {
	if (p_name != signal) {
		// The name has to change before the notice, since whoever reads the ports in answer to it
		// looks them up by this name.
		signal = p_name;
		ports_changed_notify();
	}
}

void QNRVisualScriptEmitSignal::validate_property_info(PropertyInfo &r_property) const {
	if (r_property.name != "signal") {
		return;
	}
	List<StringName> names;
	const Ref<QNRVisualScript> script = get_visual_script();
	if (script.is_valid()) {
		// Without a script the list stays empty, and so do the choices.
		script->collect_custom_signal_names(&names);
	}
	r_property.hint = PROPERTY_HINT_ENUM;
	r_property.hint_string = join_names(names);
}

void QNRVisualScriptEmitSignal::_bind_methods() {
	ClassDB::bind_method({ "set_signal", "name" }, &QNRVisualScriptEmitSignal::set_signal);
	ClassDB::bind_method({ "get_signal" }, &QNRVisualScriptEmitSignal::get_signal);
	bind_unknown_flag<QNRVisualScriptEmitSignal>();
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "signal"), "set_signal", "get_signal");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "hvk_unknown", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR), "hvk_set_unknown",
			"hvk_get_unknown");
}

void register_emit_signal_node() { VisualScriptLanguage::singleton->add_node_class<QNRVisualScriptEmitSignal>("functions/emit_signal"); }
