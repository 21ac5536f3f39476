// A scene at rest: the nodes, values, groups and connections of a tree as flat tables, from which any number of live trees can be
// made, and which can be made from a live tree.
//
//	const Ref<PackedScene> scene = ResourceLoader::load("res://lamp.tscn");
//	parent->add_child(scene->instance());
//
// `PackedScene` is the resource; it owns one `SceneState`, the tables. They are filled once, by a loader or by `pack`, and only read
// from then on, on any thread.
//
// Sources: packed_scene.cpp (tables and bindings), packed_scene_dictionary.cpp (the stored form), packed_scene_instancing.cpp,
// packed_scene_packing.cpp.
#pragma once

#include "core/containers/hash_map.h"
#include "core/object/resource.h"

class Node;
class PackedScene;

class SceneState : public Reference {
	OBJECT_CLASS(SceneState, Reference);

	friend class PackedScene;

public:
	enum GenEditState : int {
		GEN_EDIT_STATE_DISABLED,
		GEN_EDIT_STATE_INSTANCE,
		GEN_EDIT_STATE_MAIN,
	};

	// Parts of the words that refer to other tables.
	enum {
		FLAG_MASK = 0xffffff,
		// In references to nodes: the rest is an index of `node_paths`, not of `nodes`.
		FLAG_INDEX_IS_PATH = 1 << 30,
		// In `instance`: the rest is the index of a scene's path, to be loaded when it is asked for.
		FLAG_INSTANCE_PLACEHOLDER = 1 << 30,
		PARENT_NOT_SAVED = 0x7fffffff,
		TYPE_FROM_INSTANCE = 0x7fffffff,
	};

private:
	struct NodeData {
		struct Property {
			int name;
			int value;
		};

		// Both refer to nodes; negative or PARENT_NOT_SAVED for none.
		int parent = -1;
		int owner = -1;
		// The class to create, or TYPE_FROM_INSTANCE: an instanced scene makes the node.
		int type = 0;
		int name = 0;
		// The scene to instance, -1 for none.
		int instance = -1;
		// Place among the parent's children, -1 for the last.
		int index = -1;
		Vector<Property> properties;
		Vector<int> groups;
	};

	struct ConnectionData {
		// Both refer to nodes.
		int from = 0;
		int to = 0;
		int signal = 0;
		int method = 0;
		int flags = 0;
		Vector<int> binds;
	};

	// Everything mentions names, values and paths by their index.
	struct Tables {
		Vector<StringName> names;
		Vector<Variant> variants;
		Vector<NodePath> node_paths;
		// Instanced scenes whose own nodes are changed by this one.
		Vector<NodePath> editable_instances;
		// The scene that this one extends; -1 for none.
		int base_scene_idx = -1;
		// The root, then every node after its parent.
		Vector<NodeData> nodes;
		Vector<ConnectionData> connections;

		bool is_sound() const;
		bool is_sound_reference(int p_word) const;
	} tables;
	// Of the `PackedScene`; for messages.
	String path;

	// The scenes that are being instanced around one that they hold.
	struct Nesting {
		const SceneState *state;
		const Nesting *outer;
		int depth;
	};
	class Instancer;
	class Packer;

	Node *_instance(const Nesting *p_outer) const;

	NodePath _get_referred_path(int p_word) const;
	Ref<PackedScene> _get_scene(int p_value) const;
	PoolStringArray _get_node_groups(int p_idx) const;

protected:
	static void _bind_methods();

public:
	// For loaders. Each gives the index of what it added.
	int add_name(const StringName &p_name);
	int add_value(const Variant &p_value);
	int add_node_path(const NodePath &p_path);
	int add_node(int p_parent, int p_owner, int p_type, int p_name, int p_instance, int p_index);
	void add_node_property(int p_node, int p_name, int p_value);
	void add_node_group(int p_node, int p_group);
	void add_connection(int p_from, int p_to, int p_signal, int p_method, int p_flags, const Vector<int> &p_binds);
	void add_editable_instance(const NodePath &p_path) { tables.editable_instances.push_back(p_path); }
	void set_base_scene(int p_idx);

	// The stored form. What is damaged changes nothing.
	Dictionary get_bundled_scene() const;
	void set_bundled_scene(const Dictionary &p_dictionary);

	void clear() { tables = Tables(); }
	// The scene's own nodes are those that have the root as their owner. Empty after an error.
	Error pack(Node *p_scene);

	// Paths count from the scene's root.
	int get_node_count() const { return tables.nodes.size(); }
	StringName get_node_type(int p_idx) const;
	StringName get_node_name(int p_idx) const;
	NodePath get_node_path(int p_idx, bool p_for_parent = false) const;
	NodePath get_node_owner_path(int p_idx) const;
	bool is_node_instance_placeholder(int p_idx) const;
	String get_node_instance_placeholder(int p_idx) const;
	// For the root: the scene that this one extends.
	Ref<PackedScene> get_node_instance(int p_idx) const;
	Vector<StringName> get_node_groups(int p_idx) const;
	int get_node_index(int p_idx) const;
	int get_node_property_count(int p_idx) const;
	StringName get_node_property_name(int p_idx, int p_prop) const;
	Variant get_node_property_value(int p_idx, int p_prop) const;
	int get_connection_count() const { return tables.connections.size(); }
	NodePath get_connection_source(int p_idx) const;
	StringName get_connection_signal(int p_idx) const;
	NodePath get_connection_target(int p_idx) const;
	StringName get_connection_method(int p_idx) const;
	int get_connection_flags(int p_idx) const;
	Array get_connection_binds(int p_idx) const;
	const Vector<NodePath> &get_editable_instances() const { return tables.editable_instances; }
};

class PackedScene : public Resource {
	OBJECT_CLASS(PackedScene, Resource);
	RESOURCE_EXTENSION("scene");

	friend class SceneState;

	const Ref<SceneState> state{ memnew(SceneState) };

	Node *_instance(const SceneState::Nesting *p_outer) const;
	void _set_bundled_scene(const Dictionary &p_scene) { state->set_bundled_scene(p_scene); }
	Dictionary _get_bundled_scene() const { return state->get_bundled_scene(); }

protected:
	static void _bind_methods();

public:
	enum GenEditState : int {
		GEN_EDIT_STATE_DISABLED,
		GEN_EDIT_STATE_INSTANCE,
		GEN_EDIT_STATE_MAIN,
	};

	Error pack(Node *p_scene) { return state->pack(p_scene); }
	bool can_instance() const { return state->get_node_count() > 0; }
	// A new tree that belongs to the caller; null after a report.
	Node *instance(GenEditState p_edit_state = GEN_EDIT_STATE_DISABLED) const;
	Ref<SceneState> get_state() { return state; }
	bool try_set_path(const String &p_path, bool p_take_over = false) override;
};
