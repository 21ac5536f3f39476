/*
 * Reads and writes two kinds of variables. Local ones live in a single working memory slot that
 * the caller supplies to each step, so their runtime objects hold no data. Variables of the script
 * live in the script instance's map, and their runtime objects look up the entry once, on
 * creation, and then work through a pointer. The shared settings of each kind are bound by a
 * template that is instantiated for the registered classes.
 */
#include "modules/visual_script/nodes/variables.h"

#include "core/translation/translation.h"

// Local variables

class VisualScriptNodeInstanceLocalVar : public VisualScriptNodeInstance {
public:
	// This one slot is the variable. The setter below asks for the same size, as both work on the
	// same slot when their names match.
	int get_working_memory_size() const override { return 1; }
	int step(const Variant **, Variant **p_outputs, StartMode, Variant *p_working_memory, Variant::CallError &, String &) override {
		*p_outputs[0] = *p_working_memory;
		return 0;
	}
};

// Stores the input and then passes the stored value on, so the output can be used without a
// separate get node.
class VisualScriptNodeInstanceLocalVarSet : public VisualScriptNodeInstance {
public:
	int get_working_memory_size() const override { return 1; }
	int step(const Variant **p_inputs, Variant **p_outputs, StartMode, Variant *p_working_memory, Variant::CallError &, String &) override {
		*p_working_memory = *p_inputs[0];
		*p_outputs[0] = *p_working_memory;
		return 0;
	}
};

VisualScriptNodeInstance *QNRVisualScriptLocalVar::create_node_instance(VisualScriptInstance *p_instance) {
	return memnew(VisualScriptNodeInstanceLocalVar);
}

VisualScriptNodeInstance *QNRVisualScriptLocalVarSet::create_node_instance(VisualScriptInstance *p_instance) {
	return memnew(VisualScriptNodeInstanceLocalVarSet);
}

// Returning true marks the node as one whose working memory belongs to a named variable rather
// than to itself.
bool VisualScriptLocalVariableNode::get_local_variable_name(String &r_name) const {
	r_name = var_name;
	return true;
}

// The type appears in the port info of the subclasses, so the ports have to be announced as
// changed.
void VisualScriptLocalVariableNode::set_var_type(Variant::Type p_type) {
	var_type = p_type;
	ports_changed_notify();
}

// Defined here and not in the header, so it can be instantiated only in this file, where the two
// calls below do so. The accessors are bound first because the properties refer to them by name.
template <typename T>
void VisualScriptLocalVariableNode::_bind_settings() {
	using self_type = T;
	bind_base_method<T>({ "set_var_name", "name" }, &T::set_var_name);
	bind_base_method<T>({ "get_var_name" }, &T::get_var_name);
	bind_base_method<T>({ "set_var_type", "type" }, &T::set_var_type);
	bind_base_method<T>({ "get_var_type" }, &T::get_var_type);
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "var_name"), "set_var_name", "get_var_name");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "type", PROPERTY_HINT_ENUM, get_type_choices("Any")), "set_var_type", "get_var_type");
}

void QNRVisualScriptLocalVar::_bind_methods() { _bind_settings<QNRVisualScriptLocalVar>(); }
void QNRVisualScriptLocalVarSet::_bind_methods() { _bind_settings<QNRVisualScriptLocalVarSet>(); }

// Variables of the script

class VisualScriptNodeInstanceVariable : public VisualScriptNodeInstance {
protected:
	// Needed after the lookup only for the error message.
	const StringName variable;
	// Null when the script has none of that name.
	Variant *value = nullptr;

	int _fail(const String &p_text, Variant::CallError &r_error, String &r_error_text) const {
		return fail_step(r_error, r_error_text, p_text + "'" + variable + "'");
	}

public:
	// The script instance must have filled variable_values before its nodes are created, because
	// the lookup is not repeated. The pointer holds only as long as the map keeps that entry in
	// place.
	VisualScriptNodeInstanceVariable(VisualScriptInstance *p_instance, const StringName &p_variable) : variable(p_variable) {
		if (auto *found = p_instance->variable_values.find(p_variable)) {
			value = &found->value();
		}
	}
};

class VisualScriptNodeInstanceVariableGet : public VisualScriptNodeInstanceVariable {
public:
	using VisualScriptNodeInstanceVariable::VisualScriptNodeInstanceVariable;
	int step(const Variant **, Variant **p_outputs, StartMode, Variant *, Variant::CallError &r_error, String &r_error_text) override {
		// A missing variable is reported when the node runs, not when it is created. For the name
		// "speed" the text ends in 'speed', quotes included.
		if (unlikely(!value)) {
			return _fail(tr("VariableGet not found in script: "), r_error, r_error_text);
		}
		*p_outputs[0] = *value;
		return 0;
	}
};

class VisualScriptNodeInstanceVariableSet : public VisualScriptNodeInstanceVariable {
public:
	using VisualScriptNodeInstanceVariable::VisualScriptNodeInstanceVariable;
	// Writes straight into the script instance's entry, so get nodes for the same variable see the
	// new value at their next step.
	int step(const Variant **p_inputs, Variant **, StartMode, Variant *, Variant::CallError &r_error, String &r_error_text) override {
		if (unlikely(!value)) {
			return _fail(tr("VariableSet not found in script: "), r_error, r_error_text);
		}
		*value = *p_inputs[0];
		return 0;
	}
};

VisualScriptNodeInstance *QNRVisualScriptVariableGet::create_node_instance(VisualScriptInstance *p_instance) {
	return memnew(VisualScriptNodeInstanceVariableGet(p_instance, variable));
}

VisualScriptNodeInstance *QNRVisualScriptVariableSet::create_node_instance(VisualScriptInstance *p_instance) {
	return memnew(VisualScriptNodeInstanceVariableSet(p_instance, variable));
}

// An unknown variable, or a node without a script, still gets a port with the given name, but with
// no type.
PropertyInfo VisualScriptVariableNode::_get_variable_port_info(const char *p_name) const {
	PropertyInfo port(Variant::NIL, p_name);
	const Ref<QNRVisualScript> script = get_visual_script();
	if (script.is_valid() && script->has_variable(variable)) {
		const PropertyInfo declared = script->get_variable_info(variable);
		// Only type and hints are taken over. The port keeps the name from p_name, such as "set",
		// instead of the variable's own.
		port.type = declared.type;
		port.hint = declared.hint;
		port.hint_string = declared.hint_string;
	}
	return port;
}

// For other properties the reference is left null on purpose, so the one check below covers both
// them and a node without a script.
void VisualScriptVariableNode::validate_property_info(PropertyInfo &r_property) const {
	const Ref<QNRVisualScript> script = r_property.name == "var_name" ? get_visual_script() : Ref<QNRVisualScript>();
	if (script.is_null()) {
		return;
	}
	List<StringName> names;
	script->collect_variable_names(&names);
	// The names become choices in the inspector, while the property itself remains a string.
	r_property.hint = PROPERTY_HINT_ENUM;
	r_property.hint_string = join_names(names);
}

template <typename T>
void VisualScriptVariableNode::_bind_settings() {
	using self_type = T;
	bind_base_method<T>({ "set_variable", "name" }, &T::set_variable);
	bind_base_method<T>({ "get_variable" }, &T::get_variable);
	bind_unknown_flag<T>();
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "var_name"), "set_variable", "get_variable");
	// With this usage the flag is saved along with the node but not shown in the inspector.
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "hvk_unknown", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR), "hvk_set_unknown",
			"hvk_get_unknown");
}

void QNRVisualScriptVariableGet::_bind_methods() { _bind_settings<QNRVisualScriptVariableGet>(); }
void QNRVisualScriptVariableSet::_bind_methods() { _bind_settings<QNRVisualScriptVariableSet>(); }
