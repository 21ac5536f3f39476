// What files hold of a script, and what the engine and other scripts see of it.

#include "core/object/class_db.h"
#include "modules/visual_script/visual_script.h"
#include "modules/visual_script/visual_script_function.h"
#include "modules/visual_script/visual_script_language.h"
#include "scene/tree/scene_tree.h"

// Files.

Dictionary QNRVisualScript::_get_data() const {
	// The three lists come out in text order because the maps are `ByName`, so an unchanged script
	// gives its entries in the same order each time. `_set_data` reads these keys back by the same
	// names: a key renamed here must be renamed there too.
	Array variable_list;
	for (const auto &[name, variable] : variables) {
		// The dictionary from `_get_variable_info` is extended, not nested. On loading, the whole
		// of it goes back to `_set_variable_info`, with the three keys added here still in it.
		Dictionary d = _get_variable_info(name);
		d["name"] = String(name);
		d["default_value"] = variable.default_value;
		d["export"] = variable.exported;
		variable_list.push_back(d);
	}
	Array signal_list;
	for (const auto &[name, arguments] : custom_signals) {
		Array list;
		// Flat pairs, name before type: two arguments make four entries, with the names at 0 and
		// 2. `custom_signal_add_argument` takes the type first, so `_set_data` swaps them on the
		// way back.
		for (const Argument &argument : arguments) {
			list.push_back(argument.argname);
			list.push_back(argument.type);
		}
		Dictionary d;
		d["name"] = String(name);
		d["arguments"] = list;
		signal_list.push_back(d);
	}
	Array function_list;
	for (const auto &[name, function] : functions) {
		Array nodes, sequence_connections, data_connections;
		// Flat triples of id, position and node: two nodes make six entries, with the ids at 0 and
		// 3. `_set_data` steps through them by three.
		for (const auto &[id, data] : function.nodes) {
			nodes.push_back(id);
			nodes.push_back(data.position);
			nodes.push_back(data.node);
		}
		// The fields are written one by one and not as `connection_key`, so the bit layout of the
		// key can change without changing the data. The set is ordered by that key, hence the
		// connections are listed by target node first.
		for (const SequenceConnection &sc : function.sequence_connections) {
			sequence_connections.push_back(sc.get_from_node());
			sequence_connections.push_back(sc.get_from_output());
			sequence_connections.push_back(sc.get_to_node());
		}
		for (const DataConnection &dc : function.data_connections) {
			data_connections.push_back(dc.get_from_node());
			data_connections.push_back(dc.get_from_port());
			data_connections.push_back(dc.get_to_node());
			data_connections.push_back(dc.get_to_port());
		}
		Dictionary d;
		d["name"] = String(name);
		d["function_id"] = function.function_id;
		d["scroll"] = function.scroll;
		d["nodes"] = nodes;
		d["sequence_connections"] = sequence_connections;
		d["data_connections"] = data_connections;
		function_list.push_back(d);
	}
	Dictionary data;
	data["base_type"] = String(instance_base_type);
	data["variables"] = variable_list;
	data["signals"] = signal_list;
	data["functions"] = function_list;
	data["is_tool_script"] = is_tool_script;
	// Tells `_set_data` that the positions are already laid out. Only the presence of the key
	// counts there, not its value; without it, the graphs would be shifted again on every load.
	data["vs_unify"] = true;
	return data;
}

// Replaces the whole content of the script, and refuses to do so while any object has it, since
// the graph must not change under a running instance. The parts are rebuilt through the same
// methods that editors call, not by writing to the maps.
void QNRVisualScript::_set_data(const Dictionary &p_data) {
	FAIL_IF(instances.size());
	// Without this key the current base type stays. The tool flag at the end differs: when its key
	// is missing, it becomes false.
	if (p_data.has("base_type")) {
		set_instance_base_type(p_data.get_valid("base_type"));
	}

	variables.clear();
	const Array variable_list = p_data.get_valid("variables");
	for (int i = 0; i < variable_list.size(); ++i) {
		const Dictionary d = variable_list[i];
		const StringName name = d.get_valid("name");
		// The variable is first made with a null default and without export, then the three calls
		// below fill it in by name.
		add_variable(name);
		_set_variable_info(name, d);
		set_variable_default_value(name, d.get_valid("default_value"));
		set_variable_export(name, d.has("export") && bool(d.get_valid("export")));
	}

	custom_signals.clear();
	const Array signal_list = p_data.get_valid("signals");
	for (int i = 0; i < signal_list.size(); ++i) {
		const Dictionary d = signal_list[i];
		const StringName name = d.get_valid("name");
		add_custom_signal(name);
		const Array arguments = d.get_valid("arguments");
		// The condition drops a last name that has no type: five entries give two arguments. No
		// index is passed, so each argument goes to the end and the order of the file is kept.
		for (int j = 0; j + 1 < arguments.size(); j += 2) {
			custom_signal_add_argument(name, Variant::Type(int(arguments[j + 1])), arguments[j]);
		}
	}

	// Each removal changes the map, so the loop takes the front element anew instead of iterating.
	// The name is a copy because the key itself goes away with the element.
	while (!functions.empty()) {
		const StringName name = functions.front()->key();
		remove_function(name);
	}
	const Array function_list = p_data.get_valid("functions");
	// Graphs of older files lie on top of each other: they are laid out along a diagonal.
	const bool is_laid_out = p_data.has("vs_unify");
	// The diagonal begins further up and left the more functions there are: three of them start it
	// at (-300, -300).
	const float start = -100 * float(function_list.size());
	Vector2 last_position(start, start), last_size;
	for (int i = 0; i < function_list.size(); ++i) {
		const Dictionary d = function_list[i];
		const StringName name = d.get_valid("name");
		add_function(name);
		set_function_scroll(name, d.get_valid("scroll"));

		const Array nodes = d.get_valid("nodes");
		Vector2 offset;
		// Each graph's offset lies half the previous box plus half its own box further along the
		// diagonal. With two functions the start is (-200, -200); a first box of 400 x 200 gets
		// the offset (0, -100), and a second of 200 x 100 gets (0, -100) + (200, 100) + (100, 50)
		// = (300, 50). Boxes centred on the origin would then touch at their corners.
		if (!is_laid_out && nodes.size() >= 3) {
			Rect2 bounds(nodes[1], Vector2());
			// The first node's position already is the box, so this begins at the second triple.
			// Only positions count, not the sizes of nodes: a graph with a single node has an
			// empty box.
			for (int j = 3; j + 2 < nodes.size(); j += 3) {
				bounds.expand_to(nodes[j + 1]);
			}
			offset = last_position + last_size * 0.5f + bounds.size * 0.5f;
			last_position = offset;
			last_size = bounds.size;
		}
		// The offset is zero for data that is already laid out or for a function without nodes.
		// All nodes of a function move by the same amount, so the shape of its graph is kept.
		for (int j = 0; j + 2 < nodes.size(); j += 3) {
			add_node(name, nodes[j], Ref<QNRVisualScriptNode>(nodes[j + 2]), nodes[j + 1].operator Vector2() + offset);
		}
		// Triples in the order of the parameters of `sequence_connect`; a rest of fewer than three
		// entries is ignored. The data connections below work alike, with four entries each.
		const Array sequence_connections = d.get_valid("sequence_connections");
		for (int j = 0; j + 2 < sequence_connections.size(); j += 3) {
			sequence_connect(name, sequence_connections[j], sequence_connections[j + 1], sequence_connections[j + 2]);
		}
		const Array data_connections = d.get_valid("data_connections");
		for (int j = 0; j + 3 < data_connections.size(); j += 4) {
			data_connect(name, data_connections[j], data_connections[j + 1], data_connections[j + 2], data_connections[j + 3]);
		}
	}
	is_tool_script = p_data.has("is_tool_script") && bool(p_data.get_valid("is_tool_script"));
}

// What the engine asks.

bool QNRVisualScript::instance_has(const Object *p_this) const { return instances.has(const_cast<Object *>(p_this)); }

ScriptLanguage *QNRVisualScript::get_language() const { return VisualScriptLanguage::singleton; }

// The arguments come from the entry node. Without one the loop does not run, and the result has
// just the name.
static MethodInfo describe_function(const StringName &p_name, const QNRVisualScriptFunction *p_entry) {
	MethodInfo info(p_name);
	for (int i = 0; p_entry && i < p_entry->get_argument_count(); ++i) {
		info.args.push_back(PropertyInfo(p_entry->get_argument_type(i), p_entry->get_argument_name(i)));
	}
	return info;
}

// An unknown method gives an empty `MethodInfo`, while a function without an entry gives one with
// its name but no arguments.
MethodInfo QNRVisualScript::get_method_info(const StringName &p_method) const {
	const auto *found = functions.find(p_method);
	if (!found) {
		return MethodInfo();
	}
	const QNRVisualScriptFunction *entry = found->value().get_entry();
	MethodInfo info = describe_function(p_method, entry);
	// A function whose entry is not sequenced is reported as const. `describe_function` does not
	// set flags, so this is done on its result.
	if (entry && !entry->is_sequenced()) {
		info.flags |= METHOD_FLAG_CONST;
	}
	return info;
}

// Functions without an entry are left out here, although `has_method` and `get_method_info` still
// find them by name.
void QNRVisualScript::get_script_method_list(List<MethodInfo> *p_list) const {
	for (const auto &[name, function] : functions) {
		if (const QNRVisualScriptFunction *entry = function.get_entry()) {
			p_list->push_back(describe_function(name, entry));
		}
	}
}

// Signals are described like methods. The type is kept as a plain int in `Argument`, hence the
// cast.
void QNRVisualScript::get_script_signal_list(List<MethodInfo> *r_signals) const {
	for (const auto &[name, arguments] : custom_signals) {
		MethodInfo info(name);
		for (const Argument &argument : arguments) {
			info.args.push_back(PropertyInfo(Variant::Type(argument.type), argument.argname));
		}
		r_signals->push_back(info);
	}
}

// `r_value` is left untouched when there is no such variable, so callers must look at the result
// first. Variables that are not exported are found as well.
bool QNRVisualScript::get_property_default_value(const StringName &p_property, Variant &r_value) const {
	const auto *found = variables.find(p_property);
	if (found) {
		r_value = found->value().default_value;
	}
	return found != nullptr;
}

void QNRVisualScript::get_script_property_list(List<PropertyInfo> *p_list) const {
	List<StringName> names;
	collect_variable_names(&names);
	for (const StringName &name : names) {
		// This is a copy: the usage flag added below reaches the caller but not the stored
		// variable, and so it does not get into files either.
		PropertyInfo info = variables[name].property_info;
		info.usage |= PROPERTY_USAGE_SCRIPT_VARIABLE;
		p_list->push_back(info);
	}
}

void QNRVisualScript::_bind_methods() {
	using Self = QNRVisualScript;
	ClassDB::bind_method({ "_node_ports_changed" }, &Self::_node_ports_changed);
	ClassDB::bind_method({ "add_function", "name" }, &Self::add_function);
	ClassDB::bind_method({ "hvk_add_visual_fun", "name" }, &Self::hvk_add_visual_fun);
	ClassDB::bind_method({ "has_function", "name" }, &Self::has_function);
	ClassDB::bind_method({ "remove_function", "name" }, &Self::remove_function);
	ClassDB::bind_method({ "hvk_remove_visual_fun", "name" }, &Self::hvk_remove_visual_fun);
	ClassDB::bind_method({ "rename_function", "name", "new_name" }, &Self::rename_function);
	ClassDB::bind_method({ "set_function_scroll", "name", "ofs" }, &Self::set_function_scroll);
	ClassDB::bind_method({ "get_function_scroll", "name" }, &Self::get_function_scroll);
	// Default arguments of C++ are not part of a method pointer, so they are repeated here for
	// callers that go through `ClassDB`. They belong to the last parameters. Whoever changes one
	// in the header must change it here too, as with `add_variable` and
	// `custom_signal_add_argument`.
	ClassDB::bind_method({ "add_node", "func", "id", "node", "position" }, &Self::add_node, Vector2());
	ClassDB::bind_method({ "remove_node", "func", "id" }, &Self::remove_node);
	ClassDB::bind_method({ "get_function_node_id", "name" }, &Self::get_function_node_id);
	ClassDB::bind_method({ "get_node", "func", "id" }, &Self::get_node);
	ClassDB::bind_method({ "has_node", "func", "id" }, &Self::has_node);
	ClassDB::bind_method({ "set_node_position", "func", "id", "position" }, &Self::set_node_position);
	ClassDB::bind_method({ "get_node_position", "func", "id" }, &Self::get_node_position);
	ClassDB::bind_method({ "sequence_connect", "func", "from_node", "from_output", "to_node" }, &Self::sequence_connect);
	ClassDB::bind_method({ "sequence_disconnect", "func", "from_node", "from_output", "to_node" }, &Self::sequence_disconnect);
	ClassDB::bind_method({ "has_sequence_connection", "func", "from_node", "from_output", "to_node" }, &Self::has_sequence_connection);
	ClassDB::bind_method({ "data_connect", "func", "from_node", "from_port", "to_node", "to_port" }, &Self::data_connect);
	ClassDB::bind_method({ "data_disconnect", "func", "from_node", "from_port", "to_node", "to_port" }, &Self::data_disconnect);
	ClassDB::bind_method({ "has_data_connection", "func", "from_node", "from_port", "to_node", "to_port" }, &Self::has_data_connection);
	ClassDB::bind_method({ "add_variable", "name", "default_value", "export" }, &Self::add_variable, Variant(), false);
	ClassDB::bind_method({ "has_variable", "name" }, &Self::has_variable);
	ClassDB::bind_method({ "remove_variable", "name" }, &Self::remove_variable);
	ClassDB::bind_method({ "set_variable_default_value", "name", "value" }, &Self::set_variable_default_value);
	ClassDB::bind_method({ "get_variable_default_value", "name" }, &Self::get_variable_default_value);
	// These two public names lead to the private variants, which use a `Dictionary`: a
	// `PropertyInfo` is not something that a `Variant` can hold.
	ClassDB::bind_method({ "set_variable_info", "name", "value" }, &Self::_set_variable_info);
	ClassDB::bind_method({ "get_variable_info", "name" }, &Self::_get_variable_info);
	ClassDB::bind_method({ "set_variable_export", "name", "enable" }, &Self::set_variable_export);
	ClassDB::bind_method({ "get_variable_export", "name" }, &Self::get_variable_export);
	ClassDB::bind_method({ "rename_variable", "name", "new_name" }, &Self::rename_variable);
	ClassDB::bind_method({ "add_custom_signal", "name" }, &Self::add_custom_signal);
	ClassDB::bind_method({ "has_custom_signal", "name" }, &Self::has_custom_signal);
	ClassDB::bind_method({ "custom_signal_add_argument", "name", "type", "argname", "index" }, &Self::custom_signal_add_argument, -1);
	ClassDB::bind_method({ "custom_signal_set_argument_type", "name", "argidx", "type" }, &Self::custom_signal_set_argument_type);
	ClassDB::bind_method({ "custom_signal_get_argument_type", "name", "argidx" }, &Self::custom_signal_get_argument_type);
	ClassDB::bind_method({ "custom_signal_set_argument_name", "name", "argidx", "argname" }, &Self::custom_signal_set_argument_name);
	ClassDB::bind_method({ "custom_signal_get_argument_name", "name", "argidx" }, &Self::custom_signal_get_argument_name);
	ClassDB::bind_method({ "custom_signal_remove_argument", "name", "argidx" }, &Self::custom_signal_remove_argument);
	ClassDB::bind_method({ "custom_signal_get_argument_count", "name" }, &Self::custom_signal_get_argument_count);
	ClassDB::bind_method({ "custom_signal_swap_argument", "name", "argidx", "withidx" }, &Self::custom_signal_swap_argument);
	ClassDB::bind_method({ "remove_custom_signal", "name" }, &Self::remove_custom_signal);
	ClassDB::bind_method({ "rename_custom_signal", "name", "new_name" }, &Self::rename_custom_signal);
	ClassDB::bind_method({ "set_instance_base_type", "type" }, &Self::set_instance_base_type);
	// The property "data" below names its setter and getter as text, so both have to be bound
	// although they are private.
	ClassDB::bind_method({ "_set_data", "data" }, &Self::_set_data);
	ClassDB::bind_method({ "_get_data" }, &Self::_get_data);
	ClassDB::bind_method({ "hvk_get_tree" }, &Self::hvk_get_tree);
	ClassDB::bind_method(
			{ "hvk_set_vsn_nodepath_of_specified_port", "vsn_id", "port_index", "path" }, &Self::hvk_set_vsn_nodepath_of_specified_port);
	ClassDB::bind_method({ "hvk_set_vsn_nodepath_property", "vsn_id", "property_name", "path" }, &Self::hvk_set_vsn_nodepath_property);
	// The whole script is stored as this one property, which editors do not show: saving calls
	// `_get_data`, loading calls `_set_data`.
	BIND_PROPERTY(
			PropertyInfo(Variant::DICTIONARY, "data", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR | PROPERTY_USAGE_ENGINE_INTERNAL),
			"_set_data", "_get_data");
	BIND_SIGNAL(MethodInfo("node_ports_changed", PropertyInfo(Variant::STRING, "function"), PropertyInfo(Variant::INT, "id")));
	BIND_SIGNAL(MethodInfo("hvk_vsn_default_nodepath_changed", PropertyInfo(Variant::INT, "id")));
}
