// Nodes that a script defines, which hangs on the node itself.
#pragma once

#include "core/script/script.h"
#include "modules/visual_script/visual_script_node_helpers.h"

// The script says what the ports are and what a step does, each in a method of its own; one that it leaves out has a default answer.
class QNRVisualScriptCustomNode : public QNRVisualScriptNode {
	OBJECT_CLASS(QNRVisualScriptCustomNode, QNRVisualScriptNode);

public:
	// For the scripts; as in `VisualScriptNodeInstance`.
	enum StartMode : int {
		START_MODE_BEGIN_SEQUENCE = VisualScriptNodeInstance::START_MODE_BEGIN_SEQUENCE,
		START_MODE_CONTINUE_SEQUENCE = VisualScriptNodeInstance::START_MODE_CONTINUE_SEQUENCE,
		START_MODE_RESUME_YIELD = VisualScriptNodeInstance::START_MODE_RESUME_YIELD,
	};

private:
	// A call's values lie on the native stack.
	static constexpr int MAX_WORKING_MEMORY = 1 << 14;

	// Nil when the script has no such method.
	Variant _ask(const char *p_callback, const Variant *p_index = nullptr) const;
	String _ask_text(const char *p_callback, const char *p_default, const Variant *p_index = nullptr) const;
	int _ask_count(const char *p_callback, int p_limit) const;
	void _script_changed();

protected:
	static void _bind_methods();

public:
	int get_output_sequence_port_count() const override;
	bool has_input_sequence_port() const override;
	String get_output_sequence_port_text(int p_port) const override;
	int get_input_value_port_count() const override;
	int get_output_value_port_count() const override;
	PropertyInfo get_input_value_port_info(int p_idx) const override;
	PropertyInfo get_output_value_port_info(int p_idx) const override;
	String get_caption() const override;
	String get_text() const override;
	String get_category() const override;
	VisualScriptNodeInstance *create_node_instance(VisualScriptInstance *p_instance) override;

	QNRVisualScriptCustomNode();
};

// Calls the method "_subcall" of the script, whose arguments are the inputs.
class QNRVisualScriptSubCall : public VisualScriptSequencedNode {
	OBJECT_CLASS(QNRVisualScriptSubCall, QNRVisualScriptNode);

	// False without script or method.
	bool _find_method(MethodInfo &r_method) const;

public:
	int get_input_value_port_count() const override;
	int get_output_value_port_count() const override { return 1; }
	PropertyInfo get_input_value_port_info(int p_idx) const override;
	PropertyInfo get_output_value_port_info(int p_idx) const override;
	String get_caption() const override { return "SubCall"; }
	String get_text() const override;
	String get_category() const override { return "custom"; }
	VisualScriptNodeInstance *create_node_instance(VisualScriptInstance *p_instance) override;
};
