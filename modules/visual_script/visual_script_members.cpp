// The variables and signals that a script declares.

#include "modules/visual_script/visual_script_node_helpers.h"

template <typename V>
static void collect_names(const QNRVisualScript::ByName<V> &p_members, List<StringName> *r_names) {
	for (const auto &[name, member] : p_members) {
		r_names->push_back(name);
	}
	r_names->sort_custom<StringName::AlphCompare>();
}

// Variables.

void QNRVisualScript::add_variable(const StringName &p_name, const Variant &p_default_value, bool p_export) {
	FAIL_IF(instances.size());
	FAIL_IF(!String(p_name).is_valid_identifier());
	FAIL_IF(variables.has(p_name));
	variables.insert(p_name, { PropertyInfo(p_default_value.get_type(), p_name), p_default_value, p_export });
}

void QNRVisualScript::remove_variable(const StringName &p_name) {
	FAIL_IF(!variables.has(p_name));
	variables.erase(p_name);
}

void QNRVisualScript::set_variable_default_value(const StringName &p_name, const Variant &p_value) {
	FAIL_IF(!variables.has(p_name));
	variables[p_name].default_value = p_value;
}

Variant QNRVisualScript::get_variable_default_value(const StringName &p_name) const {
	FAIL_IF_V(!variables.has(p_name), Variant());
	return variables[p_name].default_value;
}

void QNRVisualScript::set_variable_info(const StringName &p_name, const PropertyInfo &p_info) {
	FAIL_IF(instances.size());
	FAIL_IF(!variables.has(p_name));
	PropertyInfo &info = variables[p_name].property_info;
	info = p_info;
	info.name = p_name;
}

PropertyInfo QNRVisualScript::get_variable_info(const StringName &p_name) const {
	FAIL_IF_V(!variables.has(p_name), PropertyInfo());
	return variables[p_name].property_info;
}

void QNRVisualScript::_set_variable_info(const StringName &p_name, const Dictionary &p_info) {
	PropertyInfo info;
	if (p_info.has("type")) {
		info.type = to_variant_type(p_info.get_valid("type"));
	}
	if (p_info.has("name")) {
		info.name = p_info.get_valid("name");
	}
	if (p_info.has("hint")) {
		info.hint = PropertyHint(int(p_info.get_valid("hint")));
	}
	if (p_info.has("hint_string")) {
		info.hint_string = p_info.get_valid("hint_string");
	}
	if (p_info.has("usage")) {
		info.usage = p_info.get_valid("usage");
	}
	set_variable_info(p_name, info);
}

Dictionary QNRVisualScript::_get_variable_info(const StringName &p_name) const {
	const PropertyInfo info = get_variable_info(p_name);
	Dictionary d;
	d["type"] = info.type;
	d["name"] = info.name;
	d["hint"] = info.hint;
	d["hint_string"] = info.hint_string;
	d["usage"] = info.usage;
	return d;
}

void QNRVisualScript::set_variable_export(const StringName &p_name, bool p_enable) {
	FAIL_IF(!variables.has(p_name));
	variables[p_name].exported = p_enable;
}

bool QNRVisualScript::get_variable_export(const StringName &p_name) const {
	FAIL_IF_V(!variables.has(p_name), false);
	return variables[p_name].exported;
}

// The description keeps the old name.
void QNRVisualScript::rename_variable(const StringName &p_name, const StringName &p_new_name) {
	FAIL_IF(instances.size());
	FAIL_IF(!variables.has(p_name));
	if (p_new_name == p_name) {
		return;
	}
	FAIL_IF(!String(p_new_name).is_valid_identifier());
	FAIL_IF(functions.has(p_new_name));
	FAIL_IF(variables.has(p_new_name));
	FAIL_IF(custom_signals.has(p_new_name));
	const Variable variable = variables[p_name];
	variables[p_new_name] = variable;
	variables.erase(p_name);
}

void QNRVisualScript::collect_variable_names(List<StringName> *r_names) const { collect_names(variables, r_names); }

// Signals.

void QNRVisualScript::add_custom_signal(const StringName &p_name) {
	FAIL_IF(instances.size());
	FAIL_IF(!String(p_name).is_valid_identifier());
	FAIL_IF(custom_signals.has(p_name));
	custom_signals[p_name];
}

void QNRVisualScript::_refresh_emit_signal_nodes(const StringName &p_signal) {
	// Handlers may change the graph.
	List<Ref<QNRVisualScriptNode>> nodes;
	for (const auto &[name, function] : functions) {
		for (const auto &[id, data] : function.nodes) {
			nodes.push_back(data.node);
		}
	}
	for (const Ref<QNRVisualScriptNode> &node : nodes) {
		const_cast<QNRVisualScriptNode *>(node.ptr())->custom_signal_changed(p_signal);
	}
}

void QNRVisualScript::custom_signal_add_argument(const StringName &p_func, Variant::Type p_type, const String &p_argname, int p_index) {
	FAIL_IF(instances.size());
	FAIL_IF(!custom_signals.has(p_func));
	custom_signals[p_func].insert(p_index < 0 ? custom_signals[p_func].size() : 0, { p_argname, p_type });
	_refresh_emit_signal_nodes(p_func);
}

void QNRVisualScript::custom_signal_set_argument_type(const StringName &p_func, int p_argidx, Variant::Type p_type) {
	FAIL_IF(instances.size());
	FAIL_IF(!custom_signals.has(p_func));
	FAIL_INDEX(p_argidx, custom_signals[p_func].size());
	custom_signals[p_func].write[p_argidx].type = p_type;
}

Variant::Type QNRVisualScript::custom_signal_get_argument_type(const StringName &p_func, int p_argidx) const {
	FAIL_IF_V(!custom_signals.has(p_func), Variant::NIL);
	FAIL_INDEX_V(p_argidx, custom_signals[p_func].size(), Variant::NIL);
	return Variant::Type(custom_signals[p_func][p_argidx].type);
}

void QNRVisualScript::custom_signal_set_argument_name(const StringName &p_func, int p_argidx, const String &p_argname) {
	FAIL_IF(instances.size());
	FAIL_IF(!custom_signals.has(p_func));
	FAIL_INDEX(p_argidx, custom_signals[p_func].size());
	custom_signals[p_func].write[p_argidx].argname = p_argname;
}

String QNRVisualScript::custom_signal_get_argument_name(const StringName &p_func, int p_argidx) const {
	FAIL_IF_V(!custom_signals.has(p_func), String());
	FAIL_INDEX_V(p_argidx, custom_signals[p_func].size(), String());
	return custom_signals[p_func][p_argidx].argname;
}

void QNRVisualScript::custom_signal_remove_argument(const StringName &p_func, int p_argidx) {
	FAIL_IF(instances.size());
	FAIL_IF(!custom_signals.has(p_func));
	FAIL_INDEX(p_argidx, custom_signals[p_func].size());
	custom_signals[p_func].remove(p_argidx);
	_refresh_emit_signal_nodes(p_func);
}

int QNRVisualScript::custom_signal_get_argument_count(const StringName &p_func) const {
	FAIL_IF_V(!custom_signals.has(p_func), 0);
	return custom_signals[p_func].size();
}

void QNRVisualScript::custom_signal_swap_argument(const StringName &p_func, int p_argidx, int p_with_argidx) {
	FAIL_IF(instances.size());
	FAIL_IF(!custom_signals.has(p_func));
	FAIL_INDEX(p_argidx, custom_signals[p_func].size());
	FAIL_INDEX(p_with_argidx, custom_signals[p_func].size());
	SWAP(custom_signals[p_func].write[p_argidx], custom_signals[p_func].write[p_with_argidx]);
}

void QNRVisualScript::remove_custom_signal(const StringName &p_name) {
	FAIL_IF(instances.size());
	FAIL_IF(!custom_signals.has(p_name));
	custom_signals.erase(p_name);
}

void QNRVisualScript::rename_custom_signal(const StringName &p_name, const StringName &p_new_name) {
	FAIL_IF(instances.size());
	FAIL_IF(!custom_signals.has(p_name));
	if (p_new_name == p_name) {
		return;
	}
	FAIL_IF(!String(p_new_name).is_valid_identifier());
	FAIL_IF(functions.has(p_new_name));
	FAIL_IF(variables.has(p_new_name));
	FAIL_IF(custom_signals.has(p_new_name));
	const Vector<Argument> arguments = custom_signals[p_name];
	custom_signals[p_new_name] = arguments;
	custom_signals.erase(p_name);
}

void QNRVisualScript::collect_custom_signal_names(List<StringName> *r_names) const { collect_names(custom_signals, r_names); }
