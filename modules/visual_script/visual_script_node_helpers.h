// What many node classes need.
#pragma once

#include "core/object/class_db.h"
#include "modules/visual_script/visual_script_instance.h"
#include "modules/visual_script/visual_script_node.h"

class Node;

// Hints that only the tools for visual scripts know: where the names on offer are found. Their numbers mean other things elsewhere.
enum VisualScriptHint : int {
	// The hint text names the class from which the offered ones derive.
	VISUAL_SCRIPT_HINT_CLASS = 24,
	VISUAL_SCRIPT_HINT_NODE_PATH = 25,
	// Methods of a built-in type, a class, an object and a script: the text is the name or the instance id.
	VISUAL_SCRIPT_HINT_METHOD_OF_TYPE = 26,
	VISUAL_SCRIPT_HINT_METHOD_OF_CLASS = 27,
	VISUAL_SCRIPT_HINT_METHOD_OF_INSTANCE = 28,
	VISUAL_SCRIPT_HINT_METHOD_OF_SCRIPT = 29,
	// Properties likewise.
	VISUAL_SCRIPT_HINT_PROPERTY_OF_TYPE = 30,
	VISUAL_SCRIPT_HINT_PROPERTY_OF_CLASS = 31,
	VISUAL_SCRIPT_HINT_PROPERTY_OF_SCRIPT = 33,
};

// A node without flow that gives one value: no sequence ports and no inputs, one output. Registered classes name the node base as
// their parent: `class Thing : public VisualScriptValueNode { OBJECT_CLASS(Thing, QNRVisualScriptNode);`
class VisualScriptValueNode : public QNRVisualScriptNode {
public:
	int get_output_sequence_port_count() const override { return 0; }
	bool has_input_sequence_port() const override { return false; }
	String get_output_sequence_port_text(int p_port) const override { return String(); }
	int get_input_value_port_count() const override { return 0; }
	int get_output_value_port_count() const override { return 1; }
	PropertyInfo get_input_value_port_info(int p_port) const override { return PropertyInfo(); }
};

// A node in the flow that goes on at its one sequence output, without value ports unless the class has some.
class VisualScriptSequencedNode : public QNRVisualScriptNode {
public:
	int get_output_sequence_port_count() const override { return 1; }
	bool has_input_sequence_port() const override { return true; }
	String get_output_sequence_port_text(int p_port) const override { return String(); }
	int get_input_value_port_count() const override { return 0; }
	int get_output_value_port_count() const override { return 0; }
	PropertyInfo get_input_value_port_info(int p_port) const override { return PropertyInfo(); }
	PropertyInfo get_output_value_port_info(int p_port) const override { return PropertyInfo(); }
};

// What runs of nodes whose value is known as soon as an object has the script. With a failure text each step fails after giving it.
class VisualScriptNodeInstanceConstant : public VisualScriptNodeInstance {
	const Variant constant;
	const char *const failure;

public:
	explicit VisualScriptNodeInstanceConstant(const Variant &p_constant, const char *p_failure = nullptr) :
			constant(p_constant), failure(p_failure) {}
	int step(const Variant **p_inputs, Variant **p_outputs, StartMode p_start_mode, Variant *p_working_memory, Variant::CallError &r_error,
			String &r_error_text) override;
};

// Sets what a node shows in its ports or texts, and tells when that has changed.
template <typename V>
void change_setting(QNRVisualScriptNode *p_node, V &r_setting, const std::type_identity_t<V> &p_value) {
	if (r_setting != p_value) {
		r_setting = p_value;
		p_node->ports_changed_notify();
	}
}

// The hint of properties that hold the type of a value: the text for nil ("Any" or "Null"), then the names of all other types.
String get_type_choices(const char *p_nil);

// The hint of properties that hold one of these names.
template <typename T>
String join_names(const List<T> &p_names) {
	String names;
	for (const T &name : p_names) {
		names += (names.empty() ? "" : ",") + String(name);
	}
	return names;
}

// The file endings of all script languages that there are so far, each behind the prefix ("*." or ".").
String get_script_file_choices(const char *p_prefix);

// Takes names like "argument_3/type" apart: with the prefix "argument_" that is index 2 and the field "type". False without the
// prefix. The index is -1 for a number below 1 or no number at all.
bool parse_indexed_property(const String &p_name, const char *p_prefix, int &r_index, String &r_field);

// A type that comes from a file or a script as any number; nil for those that don't exist.
inline Variant::Type to_variant_type(int p_type) {
	return p_type >= 0 && p_type < Variant::VARIANT_MAX ? Variant::Type(p_type) : Variant::NIL;
}

// For `return fail_step(...)` in a step.
int fail_step(Variant::CallError &r_error, String &r_error_text, const String &p_text);

// The node at the path, seen from the object that has the script. Null after the step has failed with "Base object is not a Node!"
// or "Path does not lead Node!".
Node *find_node(VisualScriptInstance *p_instance, const NodePath &p_path, Variant::CallError &r_error, String &r_error_text);

// Binds a method of a base that isn't registered as one of the class T.
template <typename T, typename M, typename B>
void bind_base_method(const MethodDefinition &p_definition, M B::*p_method) {
	ClassDB::bind_method(p_definition, static_cast<M T::*>(p_method));
}

// The methods behind the property "hvk_unknown", which the class binds among its own.
template <typename T>
void bind_unknown_flag() {
	void (T::*setter)(bool) = &T::hvk_set_unknown;
	bool (T::*getter)() const = &T::hvk_get_unknown;
	ClassDB::bind_method({ "hvk_set_unknown", "is_unknown" }, setter);
	ClassDB::bind_method({ "hvk_get_unknown" }, getter);
}
