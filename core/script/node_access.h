// What the core asks of nodes, whose class lies above it in the scene. The scene answers through one object that lives as long as
// the program; where no scene is linked there are no nodes to ask about.
#pragma once

#include "core/script/script_language.h"

class NodePath;

class NodeAccess {
	inline static const NodeAccess *singleton = nullptr;

protected:
	NodeAccess() { singleton = this; }

public:
	static const NodeAccess *get_singleton() { return singleton; }

	// Every class begins with its `Object`, also one that is not complete here.
	static Object *to_object(Node *p_node) { return reinterpret_cast<Object *>(p_node); }
	// Null when the object is null or no node.
	virtual Node *from_object(Object *p_object) const = 0;

	virtual bool is_inside_tree(const Node *p_node) const = 0;
	virtual NodePath get_path(const Node *p_node) const = 0;
	virtual Node *get_node(const Node *p_from, const NodePath &p_path) const = 0;

	virtual bool is_network_master(const Node *p_node) const = 0;
	virtual int get_network_master(const Node *p_node) const = 0;
	// What the node itself was told; disabled when its script decides.
	virtual RPCMode get_rpc_mode_entry(const Node *p_node, const StringName &p_method) const = 0;
	virtual RPCMode get_rset_mode_entry(const Node *p_node, const StringName &p_property) const = 0;
};
