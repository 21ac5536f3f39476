// A graph of nodes that feed each other: what feeds its output is what it plays. Each node's output feeds one input at most.
#pragma once

#include "core/containers/map.h"
#include "scene/animation/tree/animation_node.h"

class AnimationNodeOutput : public AnimationNode {
	OBJECT_CLASS(AnimationNodeOutput, AnimationNode);

public:
	float process(float p_time, bool p_seek) override { return blend_input(0, p_time, p_seek, 1); }
	String get_caption() const override { return "Output"; }

	AnimationNodeOutput() { add_input("output"); }
};

class AnimationNodeBlendTree : public AnimationRootNode {
	OBJECT_CLASS(AnimationNodeBlendTree, AnimationRootNode);

	struct Node {
		Ref<AnimationNode> node;
		Vector2 position;
		// For each input the node that feeds it, or nothing.
		Vector<StringName> connections;
	};
	Map<StringName, Node> nodes;
	Vector2 graph_offset;
	const StringName output = "output";

	void _node_changed(const StringName &p_node);
	Vector<StringName> _get_sorted_names() const;
	// Whether what the first node plays comes from the other.
	bool _is_fed_by(const StringName &p_node, const StringName &p_source) const;

protected:
	static void _bind_methods();
	bool _set(const StringName &p_name, const Variant &p_value);
	bool _get(const StringName &p_name, Variant &r_value) const;
	void _get_property_list(List<PropertyInfo> *p_list) const;

public:
	enum {
		CONNECTION_OK,
		CONNECTION_ERROR_NO_INPUT,
		CONNECTION_ERROR_NO_INPUT_INDEX,
		CONNECTION_ERROR_NO_OUTPUT,
		CONNECTION_ERROR_SAME_NODE,
		CONNECTION_ERROR_CONNECTION_EXISTS,
	};

	void add_node(const StringName &p_name, const Ref<AnimationNode> &p_node, const Vector2 &p_position = Vector2());
	Ref<AnimationNode> get_node(const StringName &p_name) const;
	void remove_node(const StringName &p_name);
	void rename_node(const StringName &p_name, const StringName &p_new_name);
	bool has_node(const StringName &p_name) const { return nodes.has(p_name); }
	StringName get_node_name(const Ref<AnimationNode> &p_node) const;
	Vector<StringName> get_node_connection_array(const StringName &p_name) const;
	void connect_node(const StringName &p_input_node, int p_input_index, const StringName &p_output_node);
	void disconnect_node(const StringName &p_node, int p_input_index);

	// For those who draw the graph.
	void set_node_position(const StringName &p_node, const Vector2 &p_position);
	Vector2 get_node_position(const StringName &p_node) const;
	void set_graph_offset(const Vector2 &p_offset) { graph_offset = p_offset; }
	Vector2 get_graph_offset() const { return graph_offset; }

	float process(float p_time, bool p_seek) override;
	String get_caption() const override { return "BlendTree"; }
	void get_child_nodes(List<ChildNode> *r_child_nodes) const override;
	Ref<AnimationNode> get_child_by_name(const StringName &p_name) const override { return get_node(p_name); }

	AnimationNodeBlendTree();
};
