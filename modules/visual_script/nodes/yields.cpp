/*
 * Suspends a running function until a frame, a timer or a signal of some object lets it go on. The
 * first step creates a function state, connects it to the awaited signal, leaves it in the single
 * working memory slot and returns STEP_YIELD_BIT. On resumption the same step() runs again with
 * START_MODE_RESUME_YIELD and lets the sequence continue. The signal node then also finds the
 * signal's arguments in that slot and hands them to its outputs. The settings are copied from the
 * node when the runtime object is created.
 */
#include "modules/visual_script/nodes/yields.h"

#include "core/engine/os.h"
#include "modules/visual_script/visual_script_function_state.h"
#include "scene/tree/node.h"
#include "scene/tree/scene_tree.h"

// Yield

class VisualScriptNodeInstanceYield : public VisualScriptNodeInstance {
public:
	QNRVisualScriptYield::YieldMode mode;
	float wait_time;

	// The slot through which the function state reaches the caller.
	int get_working_memory_size() const override { return 1; }
	int step(const Variant **, Variant **, StartMode p_start_mode, Variant *p_working_memory, Variant::CallError &r_error,
			String &r_error_text) override {
		// Has to come first: the same step is entered again after the wait, and would otherwise
		// start another one.
		if (p_start_mode == START_MODE_RESUME_YIELD) {
			return 0;
		}
		// The cast gives null for any other kind of main loop. The test stands before the switch,
		// so it applies to YIELD_RETURN too, which needs nothing from the tree.
		SceneTree *tree = Object::cast_to<SceneTree>(OS::get_singleton()->get_main_loop());
		if (!tree) {
			return fail_step(r_error, r_error_text, "Main Loop is not SceneTree");
		}
		Ref<VisualScriptFunctionState> state;
		state.instance();
		*p_working_memory = state;
		switch (mode) {
			// Leaves the function with the state in the slot but connected to no signal, so
			// neither a frame nor a timer will resume it.
			case QNRVisualScriptYield::YIELD_RETURN: return STEP_EXIT_FUNCTION_BIT;
			case QNRVisualScriptYield::YIELD_FRAME: state->connect_to_signal(tree, "idle_frame", Array()); break;
			case QNRVisualScriptYield::YIELD_PHYSICS_FRAME: state->connect_to_signal(tree, "physics_frame", Array()); break;
			case QNRVisualScriptYield::YIELD_WAIT:
				// The second argument keeps the timer running while the tree is paused. The tree
				// itself holds the timer until it times out, so the temporary reference may go.
				state->connect_to_signal(tree->create_timer(wait_time, true).ptr(), "timeout", Array());
				break;
		}
		return STEP_YIELD_BIT;
	}
};

VisualScriptNodeInstance *QNRVisualScriptYield::create_node_instance(VisualScriptInstance *p_instance) {
	VisualScriptNodeInstanceYield *instance = memnew(VisualScriptNodeInstanceYield);
	// Copies, so later edits to the node do not reach runtime objects that already exist.
	instance->mode = mode;
	instance->wait_time = wait_time;
	return instance;
}

// The default case is YIELD_RETURN, which has no text. A wait of 1.5 shows as "1.5 sec(s)".
String QNRVisualScriptYield::get_text() const {
	switch (mode) {
		case YIELD_FRAME: return "Next Frame";
		case YIELD_PHYSICS_FRAME: return "Next Physics Frame";
		case YIELD_WAIT: return rtos(wait_time) + " sec(s)";
		default: return String();
	}
}

void QNRVisualScriptYield::validate_property_info(PropertyInfo &r_property) const {
	if (r_property.name == "wait_time" && mode != YIELD_WAIT) {
		// Usage 0 both hides the property and keeps it from being saved, as the time has no
		// meaning in the other modes.
		r_property.usage = 0;
	}
}

void QNRVisualScriptYield::_bind_methods() {
	ClassDB::bind_method({ "set_yield_mode", "mode" }, &QNRVisualScriptYield::set_yield_mode);
	ClassDB::bind_method({ "get_yield_mode" }, &QNRVisualScriptYield::get_yield_mode);
	ClassDB::bind_method({ "set_wait_time", "sec" }, &QNRVisualScriptYield::set_wait_time);
	ClassDB::bind_method({ "get_wait_time" }, &QNRVisualScriptYield::get_wait_time);
	// The mode is saved but not shown in the inspector.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "mode", PROPERTY_HINT_ENUM, "Frame,Physics Frame,Time", PROPERTY_USAGE_NOEDITOR),
			"set_yield_mode", "get_yield_mode");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "wait_time"), "set_wait_time", "get_wait_time");
	BIND_ENUM_CONSTANT(YIELD_FRAME);
	BIND_ENUM_CONSTANT(YIELD_PHYSICS_FRAME);
	BIND_ENUM_CONSTANT(YIELD_WAIT);
}

// Yield signal

class VisualScriptNodeInstanceYieldSignal : public VisualScriptNodeInstance {
public:
	// Needed at run time to get the owner and to resolve node_path.
	VisualScriptInstance *script_instance;
	QNRVisualScriptYieldSignal::CallMode call_mode;
	NodePath node_path;
	StringName signal;

	int get_working_memory_size() const override { return 1; }
	int step(const Variant **p_inputs, Variant **p_outputs, StartMode p_start_mode, Variant *p_working_memory, Variant::CallError &r_error,
			String &r_error_text) override {
		if (p_start_mode == START_MODE_RESUME_YIELD) {
			// By now the slot no longer holds the function state but the array of arguments that
			// the signal was emitted with.
			const Array arguments = *p_working_memory;
			// The signal may carry more or fewer arguments than there are ports. With 3 arguments
			// and 2 ports the third is dropped; with 1 argument and 2 ports the second output is
			// not written.
			for (int i = 0; i < MIN(arguments.size(), get_output_port_count()); ++i) {
				*p_outputs[i] = arguments[i];
			}
			return 0;
		}
		Object *object = nullptr;
		switch (call_mode) {
			case QNRVisualScriptYieldSignal::CALL_MODE_SELF: object = script_instance->get_owner(); break;
			case QNRVisualScriptYieldSignal::CALL_MODE_NODE_PATH:
				// The error arguments are handed on to the lookup, so a null result only has to
				// end the step here.
				object = find_node(script_instance, node_path, r_error, r_error_text);
				if (!object) {
					return 0;
				}
				break;
			case QNRVisualScriptYieldSignal::CALL_MODE_INSTANCE:
				// A Variant that holds no object converts to null, so a wrong type ends up in the
				// same error as a missing instance.
				object = *p_inputs[0];
				if (!object) {
					return fail_step(r_error, r_error_text, "Supplied instance input is null.");
				}
				break;
		}
		// Concerns the owner in CALL_MODE_SELF, since the other two modes have already returned if
		// they found no object.
		if (!object) {
			r_error.error = Variant::CallError::CALL_ERROR_INSTANCE_IS_NULL;
			return 0;
		}
		Ref<VisualScriptFunctionState> state;
		state.instance();
		state->connect_to_signal(object, signal, Array());
		*p_working_memory = state;
		// The state must be in the slot before this is returned, because that is where the caller
		// gets it.
		return STEP_YIELD_BIT;
	}
};

VisualScriptNodeInstance *QNRVisualScriptYieldSignal::create_node_instance(VisualScriptInstance *p_instance) {
	VisualScriptNodeInstanceYieldSignal *instance = memnew(VisualScriptNodeInstanceYieldSignal);
	instance->script_instance = p_instance;
	instance->call_mode = call_mode;
	instance->node_path = base_path;
	instance->signal = signal;
	return instance;
}

// For the script's own object the class is the one the script extends, and base_type is ignored.
// Without a script base_type serves there as well.
StringName QNRVisualScriptYieldSignal::_get_base_type() const {
	const Ref<QNRVisualScript> script = call_mode == CALL_MODE_SELF ? get_visual_script() : Ref<QNRVisualScript>();
	return script.is_valid() ? script->get_instance_base_type() : base_type;
}

// One output for each argument that the class declares for the signal. An unknown signal gives 0
// ports, so connections to the outputs depend on both class and signal being right.
int QNRVisualScriptYieldSignal::get_output_value_port_count() const {
	MethodInfo info;
	return ClassDB::get_signal(_get_base_type(), signal, &info) ? info.args.size() : 0;
}

// Only CALL_MODE_INSTANCE takes its object from an input; the other modes find it by themselves.
PropertyInfo QNRVisualScriptYieldSignal::get_input_value_port_info(int p_idx) const {
	return call_mode == CALL_MODE_INSTANCE ? PropertyInfo(Variant::OBJECT, "instance") : PropertyInfo();
}

PropertyInfo QNRVisualScriptYieldSignal::get_output_value_port_info(int p_idx) const {
	MethodInfo info;
	// An unknown signal quietly gives an empty port, whereas a bad index for a known signal is
	// reported as an error below.
	if (!ClassDB::get_signal(_get_base_type(), signal, &info)) {
		return PropertyInfo();
	}
	FAIL_INDEX_V(p_idx, info.args.size(), PropertyInfo());
	return info.args[p_idx];
}

String QNRVisualScriptYieldSignal::get_caption() const {
	switch (call_mode) {
		case CALL_MODE_SELF: return "WaitSignal";
		case CALL_MODE_NODE_PATH: return "WaitNodeSignal";
		case CALL_MODE_INSTANCE: return "WaitInstanceSigna;";
	}
	return String();
}

// Names the class unless the object is the script's own. For "pressed" on Button the text is
// "Button.pressed()", and for self just "pressed()", each after two spaces.
String QNRVisualScriptYieldSignal::get_text() const {
	return "  " + (call_mode == CALL_MODE_SELF ? String() : _get_base_type() + ".") + signal + "()";
}

void QNRVisualScriptYieldSignal::validate_property_info(PropertyInfo &r_property) const {
	if (r_property.name == "base_type") {
		if (call_mode != CALL_MODE_INSTANCE) {
			// Hidden but still saved, because _get_base_type() uses it for node paths too. The
			// path below gets usage 0 instead, and so is not saved outside its own mode.
			r_property.usage = PROPERTY_USAGE_NOEDITOR;
		}
	} else if (r_property.name == "node_path") {
		if (call_mode != CALL_MODE_NODE_PATH) {
			r_property.usage = 0;
		}
	} else if (r_property.name == "signal") {
		List<MethodInfo> signals;
		// The list depends on the class in effect, and so on call_mode, base_type and the script.
		ClassDB::get_signal_list(_get_base_type(), &signals);
		List<String> names;
		for (const MethodInfo &info : signals) {
			// Signals that begin with an underscore count as internal and are not offered. Of the
			// others, only the part before a colon is kept, or the whole name if there is none.
			if (!info.name.begins_with("_")) {
				names.push_back(info.name.get_slice(":", 0));
			}
		}
		names.sort();
		r_property.hint = PROPERTY_HINT_ENUM;
		r_property.hint_string = join_names(names);
	}
}

void QNRVisualScriptYieldSignal::_bind_methods() {
	ClassDB::bind_method({ "set_base_type", "base_type" }, &QNRVisualScriptYieldSignal::set_base_type);
	ClassDB::bind_method({ "get_base_type" }, &QNRVisualScriptYieldSignal::get_base_type);
	ClassDB::bind_method({ "set_signal", "signal" }, &QNRVisualScriptYieldSignal::set_signal);
	ClassDB::bind_method({ "get_signal" }, &QNRVisualScriptYieldSignal::get_signal);
	ClassDB::bind_method({ "set_call_mode", "mode" }, &QNRVisualScriptYieldSignal::set_call_mode);
	ClassDB::bind_method({ "get_call_mode" }, &QNRVisualScriptYieldSignal::get_call_mode);
	ClassDB::bind_method({ "set_base_path", "base_path" }, &QNRVisualScriptYieldSignal::set_base_path);
	ClassDB::bind_method({ "get_base_path" }, &QNRVisualScriptYieldSignal::get_base_path);
	// The inspector stores the position of the choice, counted from 0, so "Node Path" sets 1.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "call_mode", PROPERTY_HINT_ENUM, "Self,Node Path,Instance"), "set_call_mode", "get_call_mode");
	BIND_PROPERTY(
			PropertyInfo(Variant::STRING, "base_type", PropertyHint(VISUAL_SCRIPT_HINT_CLASS), "Object"), "set_base_type", "get_base_type");
	// The property is called "node_path" although its accessors say base_path.
	// validate_property_info() compares with the property name, so the two strings have to stay
	// equal.
	BIND_PROPERTY(
			PropertyInfo(Variant::NODE_PATH, "node_path", PropertyHint(VISUAL_SCRIPT_HINT_NODE_PATH)), "set_base_path", "get_base_path");
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "signal"), "set_signal", "get_signal");
	BIND_ENUM_CONSTANT(CALL_MODE_SELF);
	BIND_ENUM_CONSTANT(CALL_MODE_NODE_PATH);
	BIND_ENUM_CONSTANT(CALL_MODE_INSTANCE);
}
