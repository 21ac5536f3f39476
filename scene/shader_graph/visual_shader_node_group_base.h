// A node whose ports are made by whoever edits the graph. They are kept as a text on each side, "0,1,color;1,0,amount;": number, type
// and name of each port. Every change is made there, and the ports are read from it again.
#pragma once

#include "scene/shader_graph/visual_shader_node.h"

class VisualShaderNodeGroupBase : public VisualShaderNode {
	OBJECT_CLASS(VisualShaderNodeGroupBase, VisualShaderNode);

	struct Port {
		PortType type = PORT_TYPE_SCALAR;
		String name;
	};

	Vector2 size;
	String inputs;
	String outputs;
	// By number.
	Map<int, Port> input_ports;
	Map<int, Port> output_ports;

	void _apply_port_changes();

protected:
	static void _bind_methods();

public:
	VisualShaderNodeGroupBase() { inline_output_declaration = false; }

	String get_caption() const override { return "Group"; }
	int get_input_port_count() const override { return input_ports.size(); }
	PortType get_input_port_type(int p_id) const override;
	String get_input_port_name(int p_id) const override;
	int get_output_port_count() const override { return output_ports.size(); }
	PortType get_output_port_type(int p_id) const override;
	String get_output_port_name(int p_id) const override;
	String generate_code(Shader::Mode p_mode, VisualShader::Type p_type, int p_id, const String *p_input_vars, const String *p_output_vars,
			bool p_for_preview) const override {
		return String();
	}

	void set_size(const Vector2 &p_size) { size = p_size; }
	Vector2 get_size() const { return size; }

	void set_inputs(const String &p_inputs);
	String get_inputs() const { return inputs; }
	void set_outputs(const String &p_outputs);
	String get_outputs() const { return outputs; }

	// An identifier that no port has yet.
	bool is_valid_port_name(const String &p_name) const;

	// Goes before the port that has the number so far, or to the end.
	void add_input_port(int p_id, int p_type, const String &p_name);
	void remove_input_port(int p_id);
	bool has_input_port(int p_id) const { return input_ports.has(p_id); }
	void set_input_port_name(int p_id, const String &p_name);
	void set_input_port_type(int p_id, int p_type);
	int get_free_input_port_id() const { return input_ports.size(); }
	// Until the next change of a port: the text keeps them.
	void clear_input_ports() { input_ports.clear(); }

	void add_output_port(int p_id, int p_type, const String &p_name);
	void remove_output_port(int p_id);
	bool has_output_port(int p_id) const { return output_ports.has(p_id); }
	void set_output_port_name(int p_id, const String &p_name);
	void set_output_port_type(int p_id, int p_type);
	int get_free_output_port_id() const { return output_ports.size(); }
	void clear_output_ports() { output_ports.clear(); }
};
