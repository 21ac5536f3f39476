// What the nodes of task flows have in common. Those are nodes that watch and change the running scene: they wait, look at keys and
// the mouse, play animations, and share the scene with other players.
//
// Scenes come and go while objects keep their scripts, and any handler may free any node. So nothing here keeps a pointer to a node
// from one step to the next: a `NodeLink` forgets what is gone.
#pragma once

#include "modules/visual_script/visual_script_node_helpers.h"
#include "scene/tree/node.h"

template <typename T>
class NodeLink {
	ObjectID id = 0;

public:
	T *get() const { return id ? Object::cast_to<T>(ObjectDB::get_instance(id)) : nullptr; }
	explicit operator bool() const { return get() != nullptr; }
	NodeLink &operator=(const T *p_node) {
		id = p_node ? p_node->get_instance_id() : 0;
		return *this;
	}
	bool is_set() const { return id != 0; }
	bool operator==(const NodeLink &p_other) const { return id == p_other.id; }

	NodeLink() = default;
	NodeLink(const T *p_node) { *this = p_node; }
};

// Not registered: the classes below it name the node base as their parent.
class HVKCustomNodeBase : public QNRVisualScriptNode {
public:
	bool has_input_sequence_port() const override { return true; }
	String get_output_sequence_port_text(int p_port) const override { return String(); }
	String get_caption() const override { return String(); }
	String get_category() const override { return "custom"; }
};

class CustomNodeInstance : public VisualScriptNodeInstance {
protected:
	VisualScriptInstance *const script_instance;

	// The object that has the script, when it is a node.
	Node *get_owner_node() const { return Object::cast_to<Node>(script_instance->get_owner()); }
	// What many of them answer when they fail or stop: the call ends, with the first input as its result.
	static int end_call(const Variant **p_inputs, Variant *p_working_memory);
	static int end_call(
			const Variant **p_inputs, Variant *p_working_memory, Variant::CallError &r_error, String &r_error_text, const char *p_text);

public:
	explicit CustomNodeInstance(VisualScriptInstance *p_instance) : script_instance(p_instance) {}
	int get_working_memory_size() const override { return 1; }
};

// Null without one, and after a report for a node outside the tree.
Node *find_current_scene(const Node *p_node);
// Of the mouse, since the last frame: 1 is up, -1 down.
int get_wheel_turn();
bool is_in_subtree(const Node *p_node, const Node *p_root);
