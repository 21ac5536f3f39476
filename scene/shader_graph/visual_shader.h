// A shader that is drawn instead of written: a graph of nodes for each function of the shader, which become its code when somebody
// asks for that. Keeps its nodes alive and hears of their changes. One thread at a time changes it, while others may use it for
// materials.
#pragma once

#include "core/containers/list.h"
#include "scene/materials/shader.h"

class ObjectGuard;
class VisualShaderNode;
class VisualShaderNodeUniform;

class VisualShader : public Shader {
	OBJECT_CLASS(VisualShader, Shader);

public:
	// The function of the shader that a graph stands for.
	enum Type : int {
		TYPE_VERTEX,
		TYPE_FRAGMENT,
		TYPE_LIGHT,
		TYPE_MAX,
	};
	enum : int {
		NODE_ID_INVALID = -1,
		// Each graph has its output node from the beginning. Others begin at 2.
		NODE_ID_OUTPUT = 0,
	};

	// What a uniform that a node declares reads as long as no material sets it.
	struct DefaultTextureParam {
		StringName name;
		// A texture or a cube map.
		Ref<Resource> texture;
	};
	// From an output port to an input port.
	struct Connection {
		int from_node;
		int from_port;
		int to_node;
		int to_port;

		bool operator==(const Connection &p_other) const = default;
	};
	struct Node {
		Ref<VisualShaderNode> node;
		Vector2 position;
	};
	struct TypeGraph {
		Map<int, Node> nodes;
		// In the order in which they were made. Of two into one port the later counts.
		List<Connection> connections;
	};
	// Render modes that begin like this exclude each other.
	struct RenderModeGroup {
		Mode mode;
		const char *prefix;
	};

	static constexpr RenderModeGroup render_mode_groups[] = {
		{ MODE_SPATIAL, "blend" },
		{ MODE_SPATIAL, "depth_draw" },
		{ MODE_SPATIAL, "cull" },
		{ MODE_SPATIAL, "diffuse" },
		{ MODE_SPATIAL, "specular" },
		{ MODE_CANVAS_ITEM, "blend" },
	};
	static constexpr const char *type_names[TYPE_MAX] = { "vertex", "fragment", "light" };

private:
	TypeGraph graphs[TYPE_MAX];
	Mode shader_mode = MODE_SPATIAL;
	String last_code;
	Vector2 graph_offset;
	// From a group's prefix to the number of the render mode in it. The first one needs no entry.
	HashMap<String, int> mode_choices;
	Set<StringName> mode_flags;
	enum CodeState {
		CODE_STALE,
		CODE_UNDER_WAY,
		CODE_CURRENT,
	};
	mutable std::atomic<CodeState> code_state = CODE_STALE;
	// Tells an update that another one has run within it.
	mutable std::atomic<uint32_t> update_count = 0;

	void _queue_update();
	// Counts how often listeners are to be told.
	Error _write_code(const ObjectGuard &p_guard, uint32_t p_update, int &r_change_count);
	void _input_type_changed(Type p_type, int p_id);
	Array _get_node_connections(Type p_type) const;
	void _connect(TypeGraph &p_graph, const Connection &p_connection);
	template <typename Condition>
	void _disconnect_if(TypeGraph &p_graph, Condition p_condition);
	void _refresh_connection_marks();
	String _get_render_modes() const;

protected:
	static void _bind_methods();
	bool _set(const StringName &p_name, const Variant &p_value);
	bool _get(const StringName &p_name, Variant &r_value) const;
	void _get_property_list(List<PropertyInfo> *p_list) const;

	void _update_shader() const override;

public:
	VisualShader();
	~VisualShader() override;

	Mode get_mode() const override { return shader_mode; }
	bool has_source_text() const override { return false; }
	// Forgets the render modes and what is wired to inputs and outputs: each kind of shader has its own.
	void set_mode(Mode p_mode);

	void add_node(Type p_type, const Ref<VisualShaderNode> &p_node, const Vector2 &p_position, int p_id);
	void remove_node(Type p_type, int p_id);
	Ref<VisualShaderNode> get_node(Type p_type, int p_id) const;
	void set_node_position(Type p_type, int p_id, const Vector2 &p_position);
	Vector2 get_node_position(Type p_type, int p_id) const;
	Vector<int> get_node_list(Type p_type) const;
	// One that is free.
	int get_valid_node_id(Type p_type) const;

	bool is_node_connection(Type p_type, int p_from_node, int p_from_port, int p_to_node, int p_to_port) const;
	Error connect_nodes(Type p_type, int p_from_node, int p_from_port, int p_to_node, int p_to_port);
	// Whatever the types of the ports.
	void connect_nodes_forced(Type p_type, int p_from_node, int p_from_port, int p_to_node, int p_to_port);
	void disconnect_nodes(Type p_type, int p_from_node, int p_from_port, int p_to_node, int p_to_port);

	void set_graph_offset(const Vector2 &p_offset) { graph_offset = p_offset; }
	Vector2 get_graph_offset() const { return graph_offset; }

	// The name made an identifier that no other uniform of the shader has.
	String validate_uniform_name(const String &p_name, const Ref<VisualShaderNodeUniform> &p_uniform) const;
};
