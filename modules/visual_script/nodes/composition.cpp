/*
 * Runs two nodes: one calls a constructor of a built-in type, the other splits a value into its
 * named elements. create_node_instance copies what a run needs from the node into an instance, and
 * step then works without going back to the node. The ports follow a stored argument list or
 * element list, so replacing either one changes the node's shape in the graph.
 */
#include "modules/visual_script/nodes/composition.h"

// Constructor

class VisualScriptNodeInstanceConstructor : public VisualScriptNodeInstance {
public:
	// Neither field has a default; create_node_instance fills both before it returns the instance.
	Variant::Type type;
	int argument_count;

	int step(const Variant **p_inputs, Variant **p_outputs, StartMode, Variant *, Variant::CallError &r_error,
			String &r_error_text) override {
		// The constructor reports into a local, so r_error is left to fail_step, which adds a
		// readable text.
		Variant::CallError error;
		*p_outputs[0] = Variant::construct(type, p_inputs, argument_count, error);
		return likely(error.error == Variant::CallError::CALL_OK) ? 0
																  : fail_step(r_error, r_error_text, "Invalid arguments for constructor");
	}
};

VisualScriptNodeInstance *QNRVisualScriptConstructor::create_node_instance(VisualScriptInstance *p_instance) {
	VisualScriptNodeInstanceConstructor *instance = memnew(VisualScriptNodeInstanceConstructor);
	// The setter keeps the type as it was given. to_variant_type is applied at each use instead,
	// here as in the port and the caption, so get_constructor_type returns exactly what was set.
	instance->type = to_variant_type(type);
	// The same size is the number of input ports, so construct gets one argument for each port.
	instance->argument_count = constructor.args.size();
	return instance;
}

PropertyInfo QNRVisualScriptConstructor::get_input_value_port_info(int p_idx) const {
	FAIL_INDEX_V(p_idx, constructor.args.size(), PropertyInfo());
	return constructor.args[p_idx];
}

// Works on a local copy, so a list that is too long leaves the old constructor and its ports in
// place. Exactly MAX_PORTS arguments still pass.
void QNRVisualScriptConstructor::set_constructor(const Dictionary &p_constructor) {
	MethodInfo info = MethodInfo::from_dict(p_constructor);
	FAIL_IF(info.args.size() > MAX_PORTS, "A node has at most " + itos(MAX_PORTS) + " ports.");
	// The dictionary can hold any number as a type, so each one is converted before a port shows
	// it.
	for (PropertyInfo &argument : info.args) {
		argument.type = to_variant_type(argument.type);
	}
	constructor = info;
	ports_changed_notify();
}

void QNRVisualScriptConstructor::_bind_methods() {
	ClassDB::bind_method({ "set_constructor_type", "type" }, &QNRVisualScriptConstructor::set_constructor_type);
	ClassDB::bind_method({ "get_constructor_type" }, &QNRVisualScriptConstructor::get_constructor_type);
	ClassDB::bind_method({ "set_constructor", "constructor" }, &QNRVisualScriptConstructor::set_constructor);
	ClassDB::bind_method({ "get_constructor" }, &QNRVisualScriptConstructor::get_constructor);
	// Stored with the node but kept out of the inspector.
	constexpr uint32_t USAGE = PROPERTY_USAGE_NOEDITOR | PROPERTY_USAGE_ENGINE_INTERNAL;
	BIND_PROPERTY(PropertyInfo(Variant::INT, "type", PROPERTY_HINT_NONE, "", USAGE), "set_constructor_type", "get_constructor_type");
	BIND_PROPERTY(PropertyInfo(Variant::DICTIONARY, "constructor", PROPERTY_HINT_NONE, "", USAGE), "set_constructor", "get_constructor");
}

// Deconstruct

class VisualScriptNodeInstanceDeconstruct : public VisualScriptNodeInstance {
public:
	// One name for each output port, in port order.
	Vector<StringName> output_names;

	int step(const Variant **p_inputs, Variant **p_outputs, StartMode, Variant *, Variant::CallError &r_error,
			String &r_error_text) override {
		// An object's getters may change what the input stands for.
		const Variant value = *p_inputs[0];
		// For a Vector2 with the names x and y, output 0 gets x and output 1 gets y.
		for (int i = 0; i < output_names.size(); ++i) {
			bool is_valid;
			*p_outputs[i] = value.get_named(output_names[i], &is_valid);
			// The first missing element ends the step, and outputs written before it keep their
			// values. With the names x, y and z, a Vector2 fills two outputs and fails at z.
			if (unlikely(!is_valid)) {
				return fail_step(r_error, r_error_text,
						"Can't obtain element '" + output_names[i] + "' from " + Variant::get_type_name(value.get_type()));
			}
		}
		return 0;
	}
};

VisualScriptNodeInstance *QNRVisualScriptDeconstruct::create_node_instance(VisualScriptInstance *p_instance) {
	VisualScriptNodeInstanceDeconstruct *instance = memnew(VisualScriptNodeInstanceDeconstruct);
	for (const Element &element : elements) {
		instance->output_names.push_back(element.name);
	}
	return instance;
}

PropertyInfo QNRVisualScriptDeconstruct::get_output_value_port_info(int p_idx) const {
	FAIL_INDEX_V(p_idx, elements.size(), PropertyInfo());
	return PropertyInfo(elements[p_idx].type, elements[p_idx].name);
}

// Finds the elements by building a default value of the type and listing its properties. A type
// without properties, such as int, leaves the node without outputs.
void QNRVisualScriptDeconstruct::rebuild_elements() {
	elements.clear();
	Variant::CallError error;
	List<PropertyInfo> members;
	Variant::construct(to_variant_type(type), nullptr, 0, error).get_property_list(&members);
	for (const PropertyInfo &member : members) {
		elements.push_back({ member.name, member.type });
	}
}

void QNRVisualScriptDeconstruct::set_deconstruct_type(Variant::Type p_type) {
	// Setting the same type again keeps the elements, including those that came from
	// _set_elem_cache.
	if (p_type != type) {
		type = p_type;
		rebuild_elements();
		ports_changed_notify();
	}
}

// The name and the type of each element, one after the other.

Array QNRVisualScriptDeconstruct::_get_elem_cache() const {
	// A Vector2 gives four entries: "x", REAL, "y", REAL.
	Array cache;
	for (const Element &element : elements) {
		cache.push_back(String(element.name));
		cache.push_back(element.type);
	}
	return cache;
}

void QNRVisualScriptDeconstruct::_set_elem_cache(const Array &p_elements) {
	// Entries come in pairs, so an odd count can't be read. Both checks run before elements is
	// cleared, and a refused array changes nothing.
	FAIL_IF(p_elements.size() % 2 == 1);
	FAIL_IF(p_elements.size() / 2 > MAX_PORTS, "A node has at most " + itos(MAX_PORTS) + " ports.");
	elements.clear();
	for (int i = 0; i < p_elements.size(); i += 2) {
		elements.push_back({ p_elements[i], to_variant_type(p_elements[i + 1]) });
	}
	forget_wiring();
}

void QNRVisualScriptDeconstruct::_bind_methods() {
	ClassDB::bind_method({ "set_deconstruct_type", "type" }, &QNRVisualScriptDeconstruct::set_deconstruct_type);
	ClassDB::bind_method({ "get_deconstruct_type" }, &QNRVisualScriptDeconstruct::get_deconstruct_type);
	ClassDB::bind_method({ "_set_elem_cache", "_cache" }, &QNRVisualScriptDeconstruct::_set_elem_cache);
	ClassDB::bind_method({ "_get_elem_cache" }, &QNRVisualScriptDeconstruct::_get_elem_cache);
	// In this order: what a file names holds, not what the type has by now.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "type", PROPERTY_HINT_ENUM, get_type_choices("Any")), "set_deconstruct_type",
			"get_deconstruct_type");
	BIND_PROPERTY(
			PropertyInfo(Variant::ARRAY, "elem_cache", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR | PROPERTY_USAGE_ENGINE_INTERNAL),
			"_set_elem_cache", "_get_elem_cache");
}
