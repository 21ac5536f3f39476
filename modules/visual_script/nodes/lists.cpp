/*
 * Keeps the editable input and output ports of a node in two vectors and offers two ways to change
 * them: bound methods, and properties such as "input_count" and "input_1/type". Both ways first
 * ask the is_..._editable methods whether the change is allowed, and announce what they changed
 * through ports_changed_notify. The property list, _get and _set share one naming scheme and have
 * to stay in step. At the end stands the runtime instance of the array node, which gathers its
 * inputs into one Array.
 */
#include "modules/visual_script/nodes/lists.h"

// Ports

PropertyInfo VisualScriptLists::get_input_value_port_info(int p_idx) const {
	// An index out of range gives an empty PropertyInfo.
	FAIL_INDEX_V(p_idx, inputports.size(), PropertyInfo());
	return PropertyInfo(inputports[p_idx].type, inputports[p_idx].name);
}

PropertyInfo VisualScriptLists::get_output_value_port_info(int p_idx) const {
	FAIL_INDEX_V(p_idx, outputports.size(), PropertyInfo());
	return PropertyInfo(outputports[p_idx].type, outputports[p_idx].name);
}

void VisualScriptLists::_add_port(Vector<Port> &r_ports, Variant::Type p_type, const String &p_name, int p_index) {
	// Refuses at the limit itself, since one more port is about to be added. _set_count compares
	// with > instead, because it is given the final count.
	FAIL_IF(r_ports.size() >= MAX_PORTS, "A node has at most " + itos(MAX_PORTS) + " ports.");
	// A negative index becomes the current size, which appends: with three ports, -1 inserts at 3.
	// The type passes through to_variant_type before it is stored, as it does in the type setters
	// and in _set_field.
	r_ports.insert(p_index < 0 ? r_ports.size() : p_index, { p_name, to_variant_type(p_type) });
	ports_changed_notify();
}

void VisualScriptLists::add_input_data_port(Variant::Type p_type, const String &p_name, int p_index) {
	// Without permission this returns silently, and neither the vector nor its listeners notice
	// anything.
	if (is_input_port_editable()) {
		_add_port(inputports, p_type, p_name, p_index);
	}
}

void VisualScriptLists::set_input_data_port_name(int p_idx, const String &p_name) {
	if (is_input_port_name_editable()) {
		// Checked only once the edit is allowed, so on a node with fixed names a wrong index is
		// not reported either.
		FAIL_INDEX(p_idx, inputports.size());
		inputports.write[p_idx].name = p_name;
		ports_changed_notify();
	}
}

void VisualScriptLists::set_input_data_port_type(int p_idx, Variant::Type p_type) {
	if (is_input_port_type_editable()) {
		FAIL_INDEX(p_idx, inputports.size());
		inputports.write[p_idx].type = to_variant_type(p_type);
		ports_changed_notify();
	}
}

void VisualScriptLists::remove_input_data_port(int p_argidx) {
	if (is_input_port_editable()) {
		FAIL_INDEX(p_argidx, inputports.size());
		// Later ports move down by one, so indices that a caller kept for them no longer fit.
		inputports.remove(p_argidx);
		ports_changed_notify();
	}
}

void VisualScriptLists::add_output_data_port(Variant::Type p_type, const String &p_name, int p_index) {
	if (is_output_port_editable()) {
		_add_port(outputports, p_type, p_name, p_index);
	}
}

void VisualScriptLists::set_output_data_port_name(int p_idx, const String &p_name) {
	if (is_output_port_name_editable()) {
		FAIL_INDEX(p_idx, outputports.size());
		outputports.write[p_idx].name = p_name;
		ports_changed_notify();
	}
}

void VisualScriptLists::set_output_data_port_type(int p_idx, Variant::Type p_type) {
	if (is_output_port_type_editable()) {
		FAIL_INDEX(p_idx, outputports.size());
		outputports.write[p_idx].type = to_variant_type(p_type);
		ports_changed_notify();
	}
}

void VisualScriptLists::remove_output_data_port(int p_argidx) {
	if (is_output_port_editable()) {
		FAIL_INDEX(p_argidx, outputports.size());
		outputports.remove(p_argidx);
		ports_changed_notify();
	}
}

// Stored properties

void VisualScriptLists::_set_count(Vector<Port> &r_ports, int p_count) {
	const int old_count = r_ports.size();
	// Setting the count that already holds changes nothing and sends no notification.
	if (p_count == old_count) {
		return;
	}
	FAIL_IF(p_count > MAX_PORTS, "A node has at most " + itos(MAX_PORTS) + " ports.");
	r_ports.resize(p_count);
	// Runs only when the list grew. Going from 2 to 4 ports names the new ones "arg3" and "arg4",
	// and their type stays Nil from Port's default. When the list shrinks, the last ports are
	// dropped and the rest keep their names and types.
	for (int i = old_count; i < r_ports.size(); ++i) {
		r_ports.write[i].name = "arg" + itos(i + 1);
	}
	ports_changed_notify();
}

bool VisualScriptLists::_set_field(Port &r_port, const String &p_field, const Variant &p_value) {
	if (p_field == "type") {
		r_port.type = to_variant_type(p_value);
	} else if (p_field == "name") {
		r_port.name = p_value;
	} else {
		// An unknown field leaves the port as it was and skips the notification.
		return false;
	}
	ports_changed_notify();
	return true;
}

// Returns true only for a property that belongs to this class. Port properties depend on whether
// ports may be added and removed, so for a node with fixed ports their names fall through to the
// final false.
bool VisualScriptLists::_set(const StringName &p_name, const Variant &p_value) {
	int idx;
	String field;
	if (is_input_port_editable()) {
		if (p_name == "input_count") {
			_set_count(inputports, p_value);
			return true;
		}
		if (parse_indexed_property(p_name, "input_", idx, field)) {
			// The port has to exist already: the count must be set before the fields of the ports
			// it makes room for.
			FAIL_INDEX_V(idx, inputports.size(), false);
			return _set_field(inputports.write[idx], field, p_value);
		}
	}
	if (is_output_port_editable()) {
		if (p_name == "output_count") {
			_set_count(outputports, p_value);
			return true;
		}
		if (parse_indexed_property(p_name, "output_", idx, field)) {
			FAIL_INDEX_V(idx, outputports.size(), false);
			return _set_field(outputports.write[idx], field, p_value);
		}
	}
	if (p_name == "sequenced/sequenced") {
		sequenced = p_value;
		// Sequence ports appear or vanish with this setting, so it counts as a change of ports
		// too.
		ports_changed_notify();
		return true;
	}
	return false;
}

bool VisualScriptLists::_get(const StringName &p_name, Variant &r_value) const {
	int idx;
	String field;
	// Stays null unless the name is that of an existing port, so the field tests further down are
	// skipped for other properties.
	const Port *port = nullptr;
	if (is_input_port_editable()) {
		if (p_name == "input_count") {
			r_value = inputports.size();
			return true;
		}
		if (parse_indexed_property(p_name, "input_", idx, field)) {
			FAIL_INDEX_V(idx, inputports.size(), false);
			port = &inputports[idx];
		}
	}
	if (is_output_port_editable()) {
		if (p_name == "output_count") {
			r_value = outputports.size();
			return true;
		}
		if (parse_indexed_property(p_name, "output_", idx, field)) {
			FAIL_INDEX_V(idx, outputports.size(), false);
			port = &outputports[idx];
		}
	}
	// Inputs and outputs meet here, as both only had to find their port.
	if (port && field == "type") {
		r_value = port->type;
	} else if (port && field == "name") {
		r_value = port->name;
	} else if (p_name == "sequenced/sequenced") {
		r_value = sequenced;
	} else {
		return false;
	}
	return true;
}

void VisualScriptLists::_get_property_list(List<PropertyInfo> *p_list) const {
	const String types = get_type_choices("Any");
	// Names count from 1 while the vectors count from 0. For two inputs this lists input_count,
	// input_1/type, input_1/name, input_2/type and input_2/name. The count comes first so that
	// whoever applies the properties in this order sizes the vector before filling it.
	const auto list_ports = [&](const String &p_prefix, int p_count) {
		p_list->push_back(PropertyInfo(Variant::INT, p_prefix + "count", PROPERTY_HINT_RANGE, "0," + itos(MAX_PORTS)));
		for (int i = 1; i <= p_count; ++i) {
			p_list->push_back(PropertyInfo(Variant::INT, p_prefix + itos(i) + "/type", PROPERTY_HINT_ENUM, types));
			p_list->push_back(PropertyInfo(Variant::STRING, p_prefix + itos(i) + "/name"));
		}
	};
	if (is_input_port_editable()) {
		list_ports("input_", inputports.size());
	}
	if (is_output_port_editable()) {
		list_ports("output_", outputports.size());
	}
	p_list->push_back(PropertyInfo(Variant::BOOL, "sequenced/sequenced"));
}

void VisualScriptLists::_bind_methods() {
	// No default is bound for the index, so a script passes it too, with -1 to append.
	ClassDB::bind_method({ "add_input_data_port", "type", "name", "index" }, &VisualScriptLists::add_input_data_port);
	ClassDB::bind_method({ "set_input_data_port_name", "index", "name" }, &VisualScriptLists::set_input_data_port_name);
	ClassDB::bind_method({ "set_input_data_port_type", "index", "type" }, &VisualScriptLists::set_input_data_port_type);
	ClassDB::bind_method({ "remove_input_data_port", "index" }, &VisualScriptLists::remove_input_data_port);
	ClassDB::bind_method({ "add_output_data_port", "type", "name", "index" }, &VisualScriptLists::add_output_data_port);
	ClassDB::bind_method({ "set_output_data_port_name", "index", "name" }, &VisualScriptLists::set_output_data_port_name);
	ClassDB::bind_method({ "set_output_data_port_type", "index", "type" }, &VisualScriptLists::set_output_data_port_type);
	ClassDB::bind_method({ "remove_output_data_port", "index" }, &VisualScriptLists::remove_output_data_port);
}

// Compose array

class VisualScriptComposeArrayNode : public VisualScriptNodeInstance {
public:
	// Has to equal the number of input pointers that step receives, as it is the only bound on
	// reading them.
	int input_count;

	int step(const Variant **p_inputs, Variant **p_outputs, StartMode, Variant *, Variant::CallError &, String &) override {
		if (input_count > 0) {
			Array array;
			// Sized up front because the loop assigns by index. Inputs keep their port order, so
			// 1, "a" and true become [1, "a", true].
			array.resize(input_count);
			for (int i = 0; i < input_count; ++i) {
				array[i] = *p_inputs[i];
			}
			*p_outputs[0] = array;
		}
		return 0;
	}
};

VisualScriptNodeInstance *VisualScriptComposeArray::create_node_instance(VisualScriptInstance *p_instance) {
	VisualScriptComposeArrayNode *instance = memnew(VisualScriptComposeArrayNode);
	instance->input_count = inputports.size();
	return instance;
}
