// A script that was drawn: functions are graphs of nodes, joined by sequence connections (what runs next) and data connections
// (where an input comes from).
//
// The graph changes only while no object has the script. What calls need to know of it is worked out once, when the first object
// gets the script (`VisualScriptWiring`).
#pragma once

#include "core/base/safe_refcount.h"
#include "core/containers/map.h"
#include "core/containers/set.h"
#include "core/script/script.h"
#include "modules/visual_script/visual_script_node.h"

class QNRVisualScriptFunction;
class SceneTree;
class VisualScriptInstance;
struct VisualScriptWiring;

class QNRVisualScript : public Script {
	OBJECT_CLASS(QNRVisualScript, Script);
	RESOURCE_EXTENSION("qvs");

	friend class QNRVisualScriptNode;
	friend class VisualScriptInstance;
	friend struct VisualScriptWiring;

public:
	// Connections are ordered by their keys: by target first. Fields that are too large are cut.
	struct SequenceConnection {
		uint64_t connection_key = 0;

		SequenceConnection() = default;
		SequenceConnection(int p_from_node, int p_from_output, int p_to_node) :
				connection_key(
						uint64_t(p_from_node & 0xFFFFFF) | uint64_t(p_from_output & 0xFFFF) << 24 | uint64_t(p_to_node & 0xFFFFFF) << 40) {}
		int get_from_node() const { return connection_key & 0xFFFFFF; }
		int get_from_output() const { return connection_key >> 24 & 0xFFFF; }
		int get_to_node() const { return connection_key >> 40 & 0xFFFFFF; }
		bool operator<(const SequenceConnection &p_other) const { return connection_key < p_other.connection_key; }
	};

	struct DataConnection {
		uint64_t connection_key = 0;

		DataConnection() = default;
		DataConnection(int p_from_node, int p_from_port, int p_to_node, int p_to_port) :
				connection_key(uint64_t(p_from_node & 0xFFFFFF) | uint64_t(p_from_port & 0xFF) << 24 |
						uint64_t(p_to_node & 0xFFFFFF) << 32 | uint64_t(p_to_port & 0xFF) << 56) {}
		int get_from_node() const { return connection_key & 0xFFFFFF; }
		int get_from_port() const { return connection_key >> 24 & 0xFF; }
		int get_to_node() const { return connection_key >> 32 & 0xFFFFFF; }
		int get_to_port() const { return connection_key >> 56 & 0xFF; }
		bool operator<(const DataConnection &p_other) const { return connection_key < p_other.connection_key; }
	};

	struct Function {
		struct NodeData {
			Vector2 position;
			Ref<QNRVisualScriptNode> node;
		};

		// By node id, which is unique in the whole script.
		Map<int, NodeData> nodes;
		Set<SequenceConnection> sequence_connections;
		Set<DataConnection> data_connections;
		// Of the entry node; -1 without one.
		int function_id = -1;
		// Where an editor shows the graph.
		Vector2 scroll;

		// Null when there is none.
		const QNRVisualScriptFunction *get_entry() const;
	};

	struct Variable {
		PropertyInfo property_info;
		Variant default_value;
		bool exported = false;
	};

	struct Argument {
		String argname;
		int type = Variant::NIL;
	};

	// By text: files and lists have the same order in every run.
	template <typename V>
	using ByName = Map<StringName, V, StringName::AlphCompare>;

private:
	StringName instance_base_type = "Object";
	ByName<Function> functions;
	ByName<Variable> variables;
	ByName<Vector<Argument>> custom_signals;
	// By their owners; under the language's lock.
	Map<Object *, VisualScriptInstance *> instances;
	bool is_tool_script = false;
	// Null until an object needs it, and again when something changes that it depends on. Under the language's lock.
	VisualScriptWiring *wiring = nullptr;

	void _forget_wiring();
	void _node_ports_changed(int p_id);
	void _attach_node(int p_id, const Ref<QNRVisualScriptNode> &p_node);
	void _detach_node(const Ref<QNRVisualScriptNode> &p_node);
	void _refresh_emit_signal_nodes(const StringName &p_signal);

	void _set_data(const Dictionary &p_data);
	Dictionary _get_data() const;
	void _set_variable_info(const StringName &p_name, const Dictionary &p_info);
	Dictionary _get_variable_info(const StringName &p_name) const;

protected:
	static void _bind_methods();

public:
	// Where nodes wait that belong to no function. It never runs.
	static const char *const HOLDING_FUNCTION;

	void add_function(const StringName &p_name);
	bool has_function(const StringName &p_name) const { return functions.has(p_name); }
	void remove_function(const StringName &p_name);
	void rename_function(const StringName &p_name, const StringName &p_new_name);
	void set_function_scroll(const StringName &p_name, const Vector2 &p_scroll);
	Vector2 get_function_scroll(const StringName &p_name) const;
	int get_function_node_id(const StringName &p_name) const;
	const ByName<Function> &get_functions() const { return functions; }

	void add_node(const StringName &p_func, int p_id, const Ref<QNRVisualScriptNode> &p_node, const Vector2 &p_position = Vector2());
	void remove_node(const StringName &p_func, int p_id);
	Ref<QNRVisualScriptNode> get_node(const StringName &p_func, int p_id) const;
	bool has_node(const StringName &p_func, int p_id) const;
	void set_node_position(const StringName &p_func, int p_id, const Vector2 &p_position);
	Vector2 get_node_position(const StringName &p_func, int p_id) const;

	// The nodes need not exist yet.
	void sequence_connect(const StringName &p_func, int p_from_node, int p_from_output, int p_to_node);
	void sequence_disconnect(const StringName &p_func, int p_from_node, int p_from_output, int p_to_node);
	bool has_sequence_connection(const StringName &p_func, int p_from_node, int p_from_output, int p_to_node) const;
	void collect_sequence_connections(const StringName &p_func, List<SequenceConnection> *r_connections) const;
	void data_connect(const StringName &p_func, int p_from_node, int p_from_port, int p_to_node, int p_to_port);
	void data_disconnect(const StringName &p_func, int p_from_node, int p_from_port, int p_to_node, int p_to_port);
	bool has_data_connection(const StringName &p_func, int p_from_node, int p_from_port, int p_to_node, int p_to_port) const;
	void collect_data_connections(const StringName &p_func, List<DataConnection> *r_connections) const;

	void add_variable(const StringName &p_name, const Variant &p_default_value = Variant(), bool p_export = false);
	bool has_variable(const StringName &p_name) const { return variables.has(p_name); }
	void remove_variable(const StringName &p_name);
	void set_variable_default_value(const StringName &p_name, const Variant &p_value);
	Variant get_variable_default_value(const StringName &p_name) const;
	void set_variable_info(const StringName &p_name, const PropertyInfo &p_info);
	PropertyInfo get_variable_info(const StringName &p_name) const;
	void set_variable_export(const StringName &p_name, bool p_enable);
	bool get_variable_export(const StringName &p_name) const;
	void rename_variable(const StringName &p_name, const StringName &p_new_name);
	// Adds them to the list and sorts it by text.
	void collect_variable_names(List<StringName> *r_names) const;

	void add_custom_signal(const StringName &p_name);
	bool has_custom_signal(const StringName &p_name) const { return custom_signals.has(p_name); }
	// At the end for an index of -1, in front of all others for any other.
	void custom_signal_add_argument(const StringName &p_func, Variant::Type p_type, const String &p_argname, int p_index = -1);
	void custom_signal_set_argument_type(const StringName &p_func, int p_argidx, Variant::Type p_type);
	Variant::Type custom_signal_get_argument_type(const StringName &p_func, int p_argidx) const;
	void custom_signal_set_argument_name(const StringName &p_func, int p_argidx, const String &p_argname);
	String custom_signal_get_argument_name(const StringName &p_func, int p_argidx) const;
	void custom_signal_remove_argument(const StringName &p_func, int p_argidx);
	int custom_signal_get_argument_count(const StringName &p_func) const;
	void custom_signal_swap_argument(const StringName &p_func, int p_argidx, int p_with_argidx);
	void remove_custom_signal(const StringName &p_name);
	void rename_custom_signal(const StringName &p_name, const StringName &p_new_name);
	void collect_custom_signal_names(List<StringName> *r_names) const;

	// A new function with the chain of nodes that starts at a node of the holding function.
	void hvk_add_visual_fun(const StringName &p_name, int p_id);
	// The function's nodes go to the holding function, but for the entry.
	void hvk_remove_visual_fun(const StringName &p_name);
	void _hvk_move_nodes_with_rescan(const StringName &p_from, const StringName &p_to, int p_start);
	// Of the first object with this script that is in one.
	SceneTree *hvk_get_tree() const;
	void hvk_set_vsn_nodepath_of_specified_port(int p_id, int p_port, const NodePath &p_path);
	void hvk_set_vsn_nodepath_property(int p_id, const String &p_property, const NodePath &p_path);

	void set_instance_base_type(const StringName &p_type);

	bool can_instance() const override { return true; }
	Ref<Script> get_base_script() const override { return Ref<Script>(); }
	StringName get_instance_base_type() const override { return instance_base_type; }
	ScriptInstance *instance_create(Object *p_this) override;
	bool instance_has(const Object *p_this) const override;
	bool has_source_code() const override { return false; }
	String get_source_code() const override { return String(); }
	void set_source_code(const String &p_code) override {}
	Error reload(bool p_keep_state = false) override { return OK; }
	bool has_method(const StringName &p_method) const override { return functions.has(p_method); }
	MethodInfo get_method_info(const StringName &p_method) const override;
	bool is_tool() const override { return is_tool_script; }
	bool is_valid() const override { return true; }
	ScriptLanguage *get_language() const override;
	bool has_script_signal(const StringName &p_signal) const override { return custom_signals.has(p_signal); }
	void get_script_signal_list(List<MethodInfo> *r_signals) const override;
	bool get_property_default_value(const StringName &p_property, Variant &r_value) const override;
	void get_script_method_list(List<MethodInfo> *p_list) const override;
	void get_script_property_list(List<PropertyInfo> *p_list) const override;

	QNRVisualScript() = default;
	~QNRVisualScript() override;
};
