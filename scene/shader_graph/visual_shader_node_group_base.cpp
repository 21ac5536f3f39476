/*
 * Edits the ports of a group node as text and rebuilds the port maps from that text. The static
 * helpers split a list into entries, change one and join them again, without touching the node;
 * the methods store the result in `inputs` or `outputs` and then call `_apply_port_changes`, which
 * reads both sides anew. The setters for a whole list parse it directly instead. Names and types
 * are read from the maps, so a changed text has no effect on them until it has been parsed.
 */
#include "scene/shader_graph/visual_shader_node_group_base.h"

#include "core/object/class_db.h"

// The order is that of the fields in an entry, as these values index the split parts directly.
// FIELD_COUNT is 3, the size a complete entry must have.
enum PortField : int {
	FIELD_ID,
	FIELD_TYPE,
	FIELD_NAME,
	FIELD_COUNT,
};

// The `false` drops empty parts; otherwise the semicolon that ends the last entry would yield an
// extra, empty port.
static Vector<String> split_ports(const String &p_text) { return p_text.split(";", false); }

// Every entry gets a semicolon, the last one too, and no entries give an empty text.
static String join_ports(const Vector<String> &p_entries) {
	String text;
	for (const String &entry : p_entries) {
		text += entry + ";";
	}
	return text;
}

// Gives each entry from `p_from` on its place as its number.
static String renumber_ports(const String &p_text, int p_from = 0) {
	// Only the part before the first comma is replaced: "0,1,a;2,0,b;" becomes "0,1,a;1,0,b;".
	// Entries before `p_from` keep their numbers, and an entry without a comma stays as it is.
	Vector<String> entries = split_ports(p_text);
	for (int i = MAX(p_from, 0); i < entries.size(); ++i) {
		const int comma = entries[i].find_char(',');
		if (comma >= 0) {
			entries.set(i, itos(i) + entries[i].substr(comma));
		}
	}
	return join_ports(entries);
}

// `p_id` is used as a position, capped at the end of the list. With two ports and a `p_id` of 7,
// the entry goes in third as "7,…" and the renumbering makes it 2; ports behind an insertion move
// up by one. A negative `p_id` adds nothing. `p_name` must contain no comma or semicolon, since
// these separate fields and entries.
static String add_port(const String &p_text, int p_id, int p_type, const String &p_name) {
	Vector<String> entries = split_ports(p_text);
	if (p_id >= 0) {
		entries.insert(MIN(p_id, entries.size()), itos(p_id) + "," + itos(p_type) + "," + p_name);
	}
	return renumber_ports(join_ports(entries));
}

static String remove_port(const String &p_text, int p_id) {
	Vector<String> entries = split_ports(p_text);
	for (int i = 0; i < entries.size(); ++i) {
		// Looks for the written number, not the position, and takes out the first match only.
		// Removing 1 from "0,1,a;1,0,b;2,3,c;" leaves "0,1,a;2,3,c;", and renumbering from 1
		// closes the gap: "0,1,a;1,3,c;".
		if (entries[i].get_slicec(',', FIELD_ID).to_int() == p_id) {
			entries.remove(i);
			break;
		}
	}
	return renumber_ports(join_ports(entries), p_id);
}

// Leaves the last entry that was read in `arr`; one that doesn't have all fields ends the search, and nothing changes.
static void change_port(String &r_text, int p_id, PortField p_field, const String &p_value, Vector<String> &arr) {
	Vector<String> entries = split_ports(r_text);
	for (int i = 0; i < entries.size(); ++i) {
		arr = entries[i].split(",");
		if (arr.size() != FIELD_COUNT) {
			return;
		}
		if (arr[FIELD_ID].to_int() == p_id) {
			arr.set(p_field, p_value);
			entries.set(i, String(",").join(arr));
			r_text = join_ports(entries);
			return;
		}
	}
}

// Clears both sides first, even if only one text changed. The key is the position of the entry,
// and the number in the text is ignored, whereas `set_inputs` and `set_outputs` use that number.
// The two agree as long as the text counts 0, 1, 2 and so on, which adding and removing ensure.
void VisualShaderNodeGroupBase::_apply_port_changes() {
	input_ports.clear();
	output_ports.clear();
	// Pairs of pointers, so that one loop body fills the members themselves and not copies.
	for (const auto &[text, ports] : { std::pair(&inputs, &input_ports), std::pair(&outputs, &output_ports) }) {
		for (const String &entry : split_ports(*text)) {
			const Vector<String> arr = entry.split(",");
			// Leaves the whole method, not just the loop: ports before the bad entry stay, and a
			// bad input entry leaves the outputs empty.
			FAIL_IF(arr.size() != 3);
			ports->insert(ports->size(), { PortType(arr[FIELD_TYPE].to_int()), arr[FIELD_NAME] });
		}
	}
}

// Names are unique across both sides, so an input and an output can't share one. An identifier
// also can't hold the separators of the port text. The loops ask for ports 0 to count - 1 and so
// rely on numbering without gaps. A port's own present name counts as taken.
bool VisualShaderNodeGroupBase::is_valid_port_name(const String &p_name) const {
	if (!p_name.is_valid_identifier()) {
		return false;
	}
	for (int i = 0; i < get_input_port_count(); ++i) {
		if (get_input_port_name(i) == p_name) {
			return false;
		}
	}
	for (int i = 0; i < get_output_port_count(); ++i) {
		if (get_output_port_name(i) == p_name) {
			return false;
		}
	}
	return true;
}

// Inputs

VisualShaderNode::PortType VisualShaderNodeGroupBase::get_input_port_type(int p_id) const {
	FAIL_IF_V(!input_ports.has(p_id), (PortType)0);
	return input_ports[p_id].type;
}

String VisualShaderNodeGroupBase::get_input_port_name(int p_id) const {
	FAIL_IF_V(!input_ports.has(p_id), "");
	return input_ports[p_id].name;
}

// Stores the text as given, without renumbering, and keys each port by its written number; if a
// number occurs twice, the later entry wins. A malformed entry ends the parsing with the text
// already stored and the earlier ports kept.
void VisualShaderNodeGroupBase::set_inputs(const String &p_inputs) {
	if (inputs == p_inputs) {
		return;
	}
	input_ports.clear();
	inputs = p_inputs;
	for (const String &entry : split_ports(inputs)) {
		const Vector<String> arr = entry.split(",");
		FAIL_IF(arr.size() != 3);
		input_ports[arr[FIELD_ID].to_int()] = { PortType(arr[FIELD_TYPE].to_int()), arr[FIELD_NAME] };
	}
}

void VisualShaderNodeGroupBase::add_input_port(int p_id, int p_type, const String &p_name) {
	inputs = add_port(inputs, p_id, p_type, p_name);
	_apply_port_changes();
}

// Later inputs move down by one, so numbers above `p_id` that a caller still holds are out of date
// afterwards.
void VisualShaderNodeGroupBase::remove_input_port(int p_id) {
	FAIL_IF(!has_input_port(p_id));
	inputs = remove_port(inputs, p_id);
	_apply_port_changes();
}

void VisualShaderNodeGroupBase::set_input_port_name(int p_id, const String &p_name) {
	FAIL_IF(!has_input_port(p_id));
	FAIL_IF(!is_valid_port_name(p_name));
	if (input_ports[p_id].name == p_name) {
		return;
	}
	// Starts with three fields so that the size check below fails only if `change_port` stopped at
	// a malformed entry; the ports are then not rebuilt.
	Vector<String> arr = { "", "", "" };
	change_port(inputs, p_id, FIELD_NAME, p_name, arr);
	FAIL_IF(arr.size() != 3);
	_apply_port_changes();
}

void VisualShaderNodeGroupBase::set_input_port_type(int p_id, int p_type) {
	FAIL_IF(!has_input_port(p_id));
	// The type is written to the text as a number and cast back unchecked when parsed, so the
	// range is enforced here.
	FAIL_IF(p_type < 0 || p_type >= PORT_TYPE_MAX);
	if (input_ports[p_id].type == p_type) {
		return;
	}
	Vector<String> arr = { "", "", "" };
	change_port(inputs, p_id, FIELD_TYPE, itos(p_type), arr);
	FAIL_IF(arr.size() != 3);
	_apply_port_changes();
}

// Outputs

VisualShaderNode::PortType VisualShaderNodeGroupBase::get_output_port_type(int p_id) const {
	FAIL_IF_V(!output_ports.has(p_id), (PortType)0);
	return output_ports[p_id].type;
}

String VisualShaderNodeGroupBase::get_output_port_name(int p_id) const {
	FAIL_IF_V(!output_ports.has(p_id), "");
	return output_ports[p_id].name;
}

void VisualShaderNodeGroupBase::set_outputs(const String &p_outputs) {
	if (outputs == p_outputs) {
		return;
	}
	output_ports.clear();
	outputs = p_outputs;
	for (const String &entry : split_ports(outputs)) {
		const Vector<String> arr = entry.split(",");
		FAIL_IF(arr.size() != 3);
		output_ports[arr[FIELD_ID].to_int()] = { PortType(arr[FIELD_TYPE].to_int()), arr[FIELD_NAME] };
	}
}

void VisualShaderNodeGroupBase::add_output_port(int p_id, int p_type, const String &p_name) {
	outputs = add_port(outputs, p_id, p_type, p_name);
	_apply_port_changes();
}

// To remove several ports, go from the highest number down: after removing 1, the former port 2
// answers to 1.
void VisualShaderNodeGroupBase::remove_output_port(int p_id) {
	FAIL_IF(!has_output_port(p_id));
	outputs = remove_port(outputs, p_id);
	_apply_port_changes();
}

void VisualShaderNodeGroupBase::set_output_port_name(int p_id, const String &p_name) {
	FAIL_IF(!has_output_port(p_id));
	FAIL_IF(!is_valid_port_name(p_name));
	if (output_ports[p_id].name == p_name) {
		return;
	}
	Vector<String> arr = { "", "", "" };
	change_port(outputs, p_id, FIELD_NAME, p_name, arr);
	FAIL_IF(arr.size() != 3);
	_apply_port_changes();
}

// Only the type field changes: setting port 1 of "0,1,a;1,0,b;" to type 2 gives "0,1,a;1,2,b;".
// Number, name and order stay.
void VisualShaderNodeGroupBase::set_output_port_type(int p_id, int p_type) {
	FAIL_IF(!has_output_port(p_id));
	FAIL_IF(p_type < 0 || p_type >= PORT_TYPE_MAX);
	if (output_ports[p_id].type == p_type) {
		return;
	}
	Vector<String> arr = { "", "", "" };
	change_port(outputs, p_id, FIELD_TYPE, itos(p_type), arr);
	FAIL_IF(arr.size() != 3);
	_apply_port_changes();
}

// The texts here are the names scripts call, independent of the C++ names. Only `size` becomes a
// property, bound after the two accessors it refers to by name; the port texts are reached through
// their methods.
void VisualShaderNodeGroupBase::_bind_methods() {
	ClassDB::bind_method({ "set_size", "size" }, &VisualShaderNodeGroupBase::set_size);
	ClassDB::bind_method({ "get_size" }, &VisualShaderNodeGroupBase::get_size);
	ClassDB::bind_method({ "set_inputs", "inputs" }, &VisualShaderNodeGroupBase::set_inputs);
	ClassDB::bind_method({ "get_inputs" }, &VisualShaderNodeGroupBase::get_inputs);
	ClassDB::bind_method({ "set_outputs", "outputs" }, &VisualShaderNodeGroupBase::set_outputs);
	ClassDB::bind_method({ "get_outputs" }, &VisualShaderNodeGroupBase::get_outputs);
	ClassDB::bind_method({ "is_valid_port_name", "name" }, &VisualShaderNodeGroupBase::is_valid_port_name);
	ClassDB::bind_method({ "add_input_port", "id", "type", "name" }, &VisualShaderNodeGroupBase::add_input_port);
	ClassDB::bind_method({ "remove_input_port", "id" }, &VisualShaderNodeGroupBase::remove_input_port);
	ClassDB::bind_method({ "get_input_port_count" }, &VisualShaderNodeGroupBase::get_input_port_count);
	ClassDB::bind_method({ "has_input_port", "id" }, &VisualShaderNodeGroupBase::has_input_port);
	ClassDB::bind_method({ "clear_input_ports" }, &VisualShaderNodeGroupBase::clear_input_ports);
	ClassDB::bind_method({ "add_output_port", "id", "type", "name" }, &VisualShaderNodeGroupBase::add_output_port);
	ClassDB::bind_method({ "remove_output_port", "id" }, &VisualShaderNodeGroupBase::remove_output_port);
	ClassDB::bind_method({ "get_output_port_count" }, &VisualShaderNodeGroupBase::get_output_port_count);
	ClassDB::bind_method({ "has_output_port", "id" }, &VisualShaderNodeGroupBase::has_output_port);
	ClassDB::bind_method({ "clear_output_ports" }, &VisualShaderNodeGroupBase::clear_output_ports);
	ClassDB::bind_method({ "set_input_port_name", "id", "name" }, &VisualShaderNodeGroupBase::set_input_port_name);
	ClassDB::bind_method({ "set_input_port_type", "id", "type" }, &VisualShaderNodeGroupBase::set_input_port_type);
	ClassDB::bind_method({ "set_output_port_name", "id", "name" }, &VisualShaderNodeGroupBase::set_output_port_name);
	ClassDB::bind_method({ "set_output_port_type", "id", "type" }, &VisualShaderNodeGroupBase::set_output_port_type);
	ClassDB::bind_method({ "get_free_input_port_id" }, &VisualShaderNodeGroupBase::get_free_input_port_id);
	ClassDB::bind_method({ "get_free_output_port_id" }, &VisualShaderNodeGroupBase::get_free_output_port_id);

	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "size"), "set_size", "get_size");
}
