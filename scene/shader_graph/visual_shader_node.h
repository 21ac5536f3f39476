// A node in the graph of a `VisualShader`: typed ports on both sides, and the code that makes the outputs of the inputs. Lives as long
// as a graph or somebody else holds it.
#pragma once

#include "scene/shader_graph/visual_shader.h"

class VisualShaderNode : public Resource {
	OBJECT_CLASS(VisualShaderNode, Resource);

	// Keeps the marks of what is connected.
	friend class VisualShader;

public:
	enum PortType : int {
		PORT_TYPE_SCALAR,
		PORT_TYPE_VECTOR,
		PORT_TYPE_BOOLEAN,
		PORT_TYPE_TRANSFORM,
		PORT_TYPE_SAMPLER,
		PORT_TYPE_MAX,
	};

private:
	int output_port_for_preview = -1;
	// By input port.
	Map<int, Variant> default_input_values;
	Map<int, bool> connected_inputs;
	// By output port.
	Map<int, int> output_connection_counts;

protected:
	static void _bind_methods();

	// An input's expression as it can stand next to an operator.
	static String as_operand(const String &p_input);

public:
	// Whether `generate_code` gets "float n_out5p0" for an output, which its first assignment declares, or just the name of a variable
	// that is there already.
	bool inline_output_declaration = true;

	virtual String get_caption() const = 0;
	virtual int get_input_port_count() const = 0;
	virtual PortType get_input_port_type(int p_port) const = 0;
	virtual String get_input_port_name(int p_port) const = 0;
	virtual int get_output_port_count() const = 0;
	virtual PortType get_output_port_type(int p_port) const = 0;
	virtual String get_output_port_name(int p_port) const = 0;

	// For those who show the graph: what an unconnected input reads, where a new group of ports begins, which properties belong on the
	// node, and what is wrong with it.
	virtual String get_input_port_fallback_hint(int p_port) const { return String(); }
	virtual bool starts_port_group(int p_port) const { return false; }
	virtual Vector<StringName> get_inline_properties() const { return Vector<StringName>(); }
	virtual String get_graph_warning(Shader::Mode p_mode, VisualShader::Type p_type) const { return String(); }

	// Whether an unconnected input with a default value gets a variable that holds it.
	virtual bool writes_default_input_variable(int p_port) const { return true; }
	// Whether the node adds more than global code.
	virtual bool produces_code() const { return true; }
	virtual Vector<VisualShader::DefaultTextureParam> collect_default_texture_params(VisualShader::Type p_type, int p_id) const {
		return Vector<VisualShader::DefaultTextureParam>();
	}
	// Global code of this node, and of all nodes of its class together.
	virtual String generate_global_per_instance(Shader::Mode p_mode, VisualShader::Type p_type, int p_id) const { return String(); }
	virtual String generate_global_per_node(Shader::Mode p_mode, VisualShader::Type p_type, int p_id) const { return String(); }
	// What all nodes of the class together add at the end of each function.
	virtual String generate_function_epilogue(Shader::Mode p_mode, VisualShader::Type p_type, int p_id) const { return String(); }
	// Statements that assign the outputs. Each port has an entry: an expression of its type, or nothing for an input that is neither
	// connected nor has a default value.
	virtual String generate_code(Shader::Mode p_mode, VisualShader::Type p_type, int p_id, const String *p_input_vars,
			const String *p_output_vars, bool p_for_preview) const = 0;

	void set_output_port_for_preview(int p_port) { output_port_for_preview = p_port; }
	int get_output_port_for_preview() const { return output_port_for_preview; }

	virtual void set_input_port_default_value(int p_port, const Variant &p_value);
	Variant get_input_port_default_value(int p_port) const;
	// Port, value, port, value ...; other ports keep theirs.
	virtual void set_default_input_values(const Array &p_values);
	Array get_default_input_values() const;

	void set_input_connected(int p_port, bool p_connected) { connected_inputs[p_port] = p_connected; }
	bool is_input_connected(int p_port) const;
	bool is_output_connected(int p_port) const;
};
