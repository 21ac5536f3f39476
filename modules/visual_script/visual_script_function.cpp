/*
 * Implements the entry node of a function, whose arguments are at once the signature of the
 * function and the output ports of the node. Editors and files reach them through properties made
 * up at run time, such as "argument_1/type": `_get_property_list` names them, `_set` and `_get`
 * serve them. Changes to the ports are announced, and changes to the stack settings drop the
 * wiring. For running, `create_node_instance` copies the argument types into a separate object,
 * whose `step` checks the values of a call and hands them to the outputs.
 */
#include "modules/visual_script/visual_script_function.h"

#include "modules/visual_script/visual_script_node_helpers.h"

class VisualScriptNodeInstanceFunction : public VisualScriptNodeInstance {
public:
	LocalVector<Variant::Type> types;

	// Input i goes to output i; NIL as a type lets any value through. The first value that does
	// not fit ends the loop: with the types NIL and INT, a call with a text and a Vector2 fills
	// output 0 and reports argument 1 with INT as the expected type. The return value is 0 either
	// way, so only `r_error` tells of the failure. Values are not converted: one that is accepted
	// for another type keeps its own.
	int step(const Variant **p_inputs, Variant **p_outputs, StartMode p_start_mode, Variant *p_working_memory, Variant::CallError &r_error,
			String &r_error_text) override {
		for (uint32_t i = 0; i < types.size(); ++i) {
			if (types[i] != Variant::NIL && !Variant::can_convert_strict(p_inputs[i]->get_type(), types[i])) {
				r_error = { Variant::CallError::CALL_ERROR_INVALID_ARGUMENT, int(i), types[i] };
				break;
			}
			*p_outputs[i] = *p_inputs[i];
		}
		return 0;
	}
};

// The types are copied, so later edits of the node do not reach an instance that already exists.
// The caller gets the new object and has to free it.
VisualScriptNodeInstance *QNRVisualScriptFunction::create_node_instance(VisualScriptInstance *p_instance) {
	VisualScriptNodeInstanceFunction *instance = memnew(VisualScriptNodeInstanceFunction);
	for (const Argument &argument : arguments) {
		instance->types.push_back(argument.type);
	}
	return instance;
}

// The node has no input value ports, since its values come from the call. Asking for one is
// therefore an error.
PropertyInfo QNRVisualScriptFunction::get_input_value_port_info(int p_port) const { FAIL_NOW_V(PropertyInfo()); }

PropertyInfo QNRVisualScriptFunction::get_output_value_port_info(int p_idx) const {
	FAIL_INDEX_V(p_idx, arguments.size(), PropertyInfo());
	const Argument &argument = arguments[p_idx];
	PropertyInfo info(argument.type, argument.name);
	info.hint = argument.hint;
	info.hint_string = argument.hint_string;
	return info;
}

String QNRVisualScriptFunction::get_argument_name(int p_argidx) const {
	FAIL_INDEX_V(p_argidx, arguments.size(), String());
	return arguments[p_argidx].name;
}

Variant::Type QNRVisualScriptFunction::get_argument_type(int p_argidx) const {
	FAIL_INDEX_V(p_argidx, arguments.size(), Variant::NIL);
	return arguments[p_argidx].type;
}

// Shrinking drops arguments from the end. Growing names the new ones by their position from 1:
// going from one to three adds "arg2" and "arg3". An unchanged count returns early and notifies
// nobody.
void QNRVisualScriptFunction::_set_argument_count(int p_count) {
	const int old_count = arguments.size();
	if (p_count == old_count) {
		return;
	}
	FAIL_IF(p_count > MAX_PORTS, "A function takes at most " + itos(MAX_PORTS) + " arguments.");
	arguments.resize(p_count);
	for (int i = old_count; i < arguments.size(); ++i) {
		arguments.write[i].name = "arg" + itos(i + 1);
	}
	ports_changed_notify();
}

bool QNRVisualScriptFunction::_set(const StringName &p_name, const Variant &p_value) {
	if (p_name == "argument_count") {
		_set_argument_count(p_value);
		return true;
	}
	int idx;
	String field;
	// "argument_count" has the same prefix and is therefore handled before this. Names count from
	// 1 but `idx` from 0: "argument_1/type" is `arguments[0]`.
	if (parse_indexed_property(p_name, "argument_", idx, field)) {
		FAIL_INDEX_V(idx, arguments.size(), false);
		if (field == "type" || field == "name") {
			if (field == "type") {
				arguments.write[idx].type = to_variant_type(p_value);
			} else {
				arguments.write[idx].name = p_value;
			}
			ports_changed_notify();
			return true;
		}
	}
	// The stack settings go into the wiring, so a change must discard it; they leave the ports as
	// they are. Being sequenced does affect the ports, hence the other notification below.
	if (p_name == "stack/stackless") {
		stackless = p_value;
		forget_wiring();
	} else if (p_name == "stack/size") {
		stack_size = p_value;
		forget_wiring();
	} else if (p_name == "rpc/mode") {
		rpc_mode = p_value;
	} else if (p_name == "sequenced/sequenced") {
		sequenced = p_value;
		ports_changed_notify();
	} else if (p_name == "caption") {
		set_caption(p_value);
		notify_caption_changed(p_value);
	} else {
		return false;
	}
	return true;
}

bool QNRVisualScriptFunction::_get(const StringName &p_name, Variant &r_value) const {
	if (p_name == "argument_count") {
		r_value = arguments.size();
		return true;
	}
	int idx;
	String field;
	if (parse_indexed_property(p_name, "argument_", idx, field)) {
		FAIL_INDEX_V(idx, arguments.size(), false);
		if (field == "type") {
			r_value = arguments[idx].type;
			return true;
		}
		if (field == "name") {
			r_value = arguments[idx].name;
			return true;
		}
	}
	if (p_name == "stack/stackless") {
		r_value = stackless;
	} else if (p_name == "stack/size") {
		r_value = stack_size;
	} else if (p_name == "rpc/mode") {
		r_value = rpc_mode;
	} else if (p_name == "sequenced/sequenced") {
		r_value = sequenced;
	} else if (p_name == "caption") {
		r_value = get_caption();
	} else {
		return false;
	}
	return true;
}

void QNRVisualScriptFunction::_get_property_list(List<PropertyInfo> *p_list) const {
	// The count comes first, so that properties restored in this order find their arguments:
	// `_set` rejects an index beyond the current count. The range is just a hint for editors;
	// `_set_argument_count` enforces the limit.
	p_list->push_back(PropertyInfo(Variant::INT, "argument_count", PROPERTY_HINT_RANGE, "0,256"));
	const String types = get_type_choices("Any");
	for (int i = 1; i <= arguments.size(); ++i) {
		p_list->push_back(PropertyInfo(Variant::INT, "argument_" + itos(i) + "/type", PROPERTY_HINT_ENUM, types));
		p_list->push_back(PropertyInfo(Variant::STRING, "argument_" + itos(i) + "/name"));
	}
	p_list->push_back(PropertyInfo(Variant::BOOL, "sequenced/sequenced"));
	// Only the listing depends on this. `_set` and `_get` accept "stack/size" for a stackless
	// function too.
	if (!stackless) {
		p_list->push_back(PropertyInfo(Variant::INT, "stack/size", PROPERTY_HINT_RANGE, "1," + itos(MAX_STACK_SIZE)));
	}
	p_list->push_back(PropertyInfo(Variant::BOOL, "stack/stackless"));
	p_list->push_back(PropertyInfo(
			Variant::INT, "rpc/mode", PROPERTY_HINT_ENUM, "Disabled,Remote,Master,Puppet,Remote Sync,Master Sync,Puppet Sync"));
	p_list->push_back(PropertyInfo(Variant::STRING, "caption"));
}
