// Making a live tree of a scene's tables.
#include "core/object/class_db.h"
#include "core/object/held_messages.h"
#include "core/resources/resource_loader.h"
#include "core/script/script_language.h"
#include "scene/scenes/packed_scene.h"
#include "scene/tree/instance_placeholder.h"
#include "scene/tree/node.h"

// Scenes within scenes.
static constexpr int MAX_NESTING = 128;

// Scripts run on the way, in setters above all, and may free nodes: these are remembered by their ids.
class SceneState::Instancer {
	// A copy, which costs nothing: scripts may fill the scene anew.
	const Tables tables;
	const String path;
	// Inner scenes get its address and are made within `run`, while this object still lives.
	const Nesting nesting;
	const StringName script_name = "script";

	// For each record; 0 for none, and for records still to come.
	Vector<ObjectID> nodes;
	// Nodes whose parent has vanished. They live until the connections are made.
	Vector<ObjectID> strays;
	// Resources that every instance has a copy of its own of.
	Map<Ref<Resource>, Ref<Resource>> local_resources;

	// Null as well when a script has freed the node, so the result has to be tested, and asked for
	// anew after code that may run scripts. The cast holds because only ids of nodes go into
	// `nodes`.
	Node *_get_made(int p_idx) const { return static_cast<Node *>(ObjectDB::get_instance(nodes[p_idx])); }
	// Null when there is none.
	Node *_get_referred(int p_word) const;
	Node *_instance_scene(int p_value) const;
	Vector<String> _list_missing_scenes() const;
	bool _stand_in_for_scene(const StringName &p_name, const Node *p_parent, Node *&r_node) const;
	Node *_create(const NodeData &p_data, const Node *p_parent) const;
	// False after an error. Leaves `r_node` null when an instanced scene no longer has the node.
	bool _find_or_make(int p_idx, Node *p_parent, Node *&r_node) const;
	void _set_properties(Node *p_node, const NodeData &p_data);
	bool _add_node(int p_idx);
	void _connect(const ConnectionData &p_connection) const;
	void _discard();

public:
	// The outermost scene has depth 0, one within it 1.
	Instancer(const SceneState *p_state, const Nesting *p_outer) :
			tables(p_state->tables), path(p_state->path), nesting{ p_state, p_outer, p_outer ? p_outer->depth + 1 : 0 } {}

	Node *run();
};

Node *SceneState::_instance(const Nesting *p_outer) const {
	const int nc = tables.nodes.size();
	FAIL_IF_V(nc == 0, nullptr);
	// The tables may have been filled through the `add_` functions rather than
	// `set_bundled_scene`, and `Instancer` indexes them without checks.
	FAIL_IF_V(!tables.is_sound(), nullptr);
	// Compared by the state itself, not by path, so that scenes without a file are caught too.
	// Otherwise a scene that holds itself would be made again and again until the depth runs out.
	for (const Nesting *outer = p_outer; outer; outer = outer->outer) {
		FAIL_IF_V(outer->state == this, nullptr, "The scene '" + path + "' is an instance within itself.");
	}
	// Depths from 0 to 128 are let through, which makes a chain of 129 scenes.
	FAIL_IF_V(p_outer && p_outer->depth >= MAX_NESTING, nullptr, "Too many scenes within scenes: '" + path + "'.");
	const HeldMessages messages;
	return Instancer(this, p_outer).run();
}

// Nodes come first, in the order of the table, so that a parent is there before its children. Only
// then are local resources set up and connections made. A record that fails undoes the whole tree;
// one whose node has merely vanished is passed over.
Node *SceneState::Instancer::run() {
	nodes.resize(tables.nodes.size());
	nodes.fill(0);
	for (int i = 0; i < nodes.size(); ++i) {
		if (!_add_node(i)) {
			_discard();
			return nullptr;
		}
	}
	for (const auto &[original, copy] : local_resources) {
		copy->setup_local_to_scene();
	}
	for (const ConnectionData &connection : tables.connections) {
		_connect(connection);
	}
	// Looked up by id, as a script may have freed one since it was put aside.
	for (const ObjectID stray : strays) {
		if (Object *node = ObjectDB::get_instance(stray)) {
			memdelete(node);
		}
	}
	// A script may have freed the root by now; the result is null then.
	Node *root = _get_made(0);
	for (int i = 0; root && i < tables.editable_instances.size(); ++i) {
		if (Node *editable = root->get_node_or_null(tables.editable_instances[i])) {
			root->set_editable_instance(editable, true);
		}
	}
	return root;
}

Node *SceneState::Instancer::_get_referred(int p_word) const {
	// Tested before the flag, which is set in PARENT_NOT_SAVED as well. After that, 3 means record
	// 3, and 0x40000003 the node at `node_paths[3]`, counted from the root.
	if (p_word < 0 || p_word == PARENT_NOT_SAVED) {
		return nullptr;
	}
	if (!(p_word & FLAG_INDEX_IS_PATH)) {
		return _get_made(p_word & FLAG_MASK);
	}
	const Node *root = _get_made(0);
	return root ? root->get_node_or_null(tables.node_paths[p_word & FLAG_MASK]) : nullptr;
}

Node *SceneState::Instancer::_instance_scene(int p_value) const {
	const Ref<PackedScene> sdata = tables.variants[p_value];
	FAIL_IF_V(!sdata.is_valid(), nullptr);
	// This scene goes along as the outer one, so that a scene which comes round to itself is
	// found.
	Node *node = sdata->_instance(&nesting);
	FAIL_IF_V(!node, nullptr);
	return node;
}

// The files that the scene names and hasn't got.
Vector<String> SceneState::Instancer::_list_missing_scenes() const {
	List<String> dependencies;
	if (!path.empty()) {
		ResourceLoader::get_dependencies(path.get_slice("::", 0), &dependencies, true);
	}
	Vector<String> missing;
	for (const String &dependency : dependencies) {
		const String file = dependency.trim_suffix("::PackedScene");
		const auto is_it = [&](const Variant &p_value) {
			const Ref<PackedScene> scene = p_value;
			return scene.is_valid() && scene->get_path() == file;
		};
		// A name that the trimming left unchanged is no scene and doesn't count. A scene is
		// missing if no value is a scene with its path.
		if (file != dependency && std::none_of(tables.variants.begin(), tables.variants.end(), is_it)) {
			missing.push_back(file);
		}
	}
	return missing;
}

// Stands for what can't be made, so that the rest of the scene keeps its place.
static Node *make_substitute(const Node *p_parent) {
	// Below a Control it is a Control, and so on; with another parent, or none, a plain Node.
	for (const char *kind : { "Spatial", "Control", "Node2D" }) {
		if (p_parent && p_parent->is_class(kind)) {
			return static_cast<Node *>(ClassDB::instance(kind));
		}
	}
	return memnew(Node);
}

bool SceneState::Instancer::_stand_in_for_scene(const StringName &p_name, const Node *p_parent, Node *&r_node) const {
	const Vector<String> missing = _list_missing_scenes();
	// Begins with this scene, so that one which holds itself directly is caught as well. That
	// fails the whole instance, while a file that is merely missing gets a substitute.
	for (const Nesting *outer = &nesting; outer; outer = outer->outer) {
		// It wasn't loaded because it was being loaded.
		FAIL_IF_V(missing.has(outer->state->path), false, "The scene '" + outer->state->path + "' is an instance within itself.");
	}
	PRINT_WARNING(vformat("Node %s is an instance of a scene that couldn't be loaded: %s. A placeholder will be created instead.", p_name,
			String(", ").join(missing)));
	r_node = make_substitute(p_parent);
	return true;
}

Node *SceneState::Instancer::_create(const NodeData &p_data, const Node *p_parent) const {
	// The type has to be a real index here: `_find_or_make` keeps TYPE_FROM_INSTANCE away.
	const StringName &type = tables.names[p_data.type];
	Object *object = ClassDB::is_class_enabled(type) ? ClassDB::instance(type) : nullptr;
	if (Node *node = Object::cast_to<Node>(object)) {
		return node;
	}
	// The class can be made but is no node, and nobody else would free the object.
	if (object) {
		memdelete(object);
	}
	PRINT_WARNING(vformat("Node %s of type %s cannot be created. A placeholder will be created instead.", tables.names[p_data.name], type));
	return make_substitute(p_parent);
}

bool SceneState::Instancer::_find_or_make(int p_idx, Node *p_parent, Node *&r_node) const {
	const NodeData &data = tables.nodes[p_idx];
	if (p_idx == 0 && tables.base_scene_idx >= 0) {
		r_node = _instance_scene(tables.base_scene_idx);
		return r_node;
	}
	// The sign is tested first, as -1 has the flag's bit set too. This goes before the cases for
	// scenes because the value is a path here, which would look like a scene that is missing.
	if (data.instance >= 0 && data.instance & FLAG_INSTANCE_PLACEHOLDER) {
		InstancePlaceholder *placeholder = memnew(InstancePlaceholder);
		placeholder->set_instance_path(tables.variants[data.instance & FLAG_MASK]);
		placeholder->set_scene_instance_load_placeholder(true);
		r_node = placeholder;
		return true;
	}
	// The root is left out: without its scene there is nothing to build on, and the next case
	// fails.
	if (data.instance >= 0 && p_idx > 0 && Ref<PackedScene>(tables.variants[data.instance & FLAG_MASK]).is_null()) {
		return _stand_in_for_scene(tables.names[data.name], p_parent, r_node);
	}
	if (data.instance >= 0) {
		r_node = _instance_scene(data.instance & FLAG_MASK);
		return r_node;
	}
	if (data.type != TYPE_FROM_INSTANCE) {
		r_node = _create(data, p_parent);
		return r_node;
	}
	FAIL_IF_V(p_idx == 0, false, "Invalid scene: the root node has no type.");
	// Without a parent `r_node` stays null and the result is still true, so that `_add_node`
	// passes over the record and the rest goes on.
	if (p_parent) {
		const StringName &name = tables.names[data.name];
		r_node = p_parent->_child_named(name);
		if (!r_node) {
			PRINT_WARNING("Node '" + String(_get_made(0)->get_path_to(p_parent)) + "/" + name +
					"' was modified from inside an instance, but it has vanished.");
		}
	}
	return true;
}

void SceneState::Instancer::_set_properties(Node *p_node, const NodeData &p_data) {
	InstancePlaceholder *placeholder = cast_to<InstancePlaceholder>(p_node);
	for (const NodeData::Property &property : p_data.properties) {
		const StringName &name = tables.names[property.name];
		// Arrays and dictionaries are shared by whoever holds them: each instance gets its own.
		Variant value = tables.variants[property.value].duplicate(true);
		if (name == script_name && !placeholder) {
			// A script that takes another one's place goes on with its values.
			List<Pair<StringName, Variant>> old_state;
			if (ScriptInstance *instance = p_node->get_script_instance()) {
				instance->get_property_state(old_state);
			}
			p_node->set(name, value);
			for (const auto &old : old_state) {
				p_node->set(old.first, old.second);
			}
			continue;
		}
		const Ref<Resource> resource = value;
		// Looked up first, so that two nodes which hold the same resource share one copy within
		// this tree. The map belongs to this `Instancer`, so the next instance begins with an
		// empty one.
		if (resource.is_valid() && resource->is_local_to_scene()) {
			const Map<Ref<Resource>, Ref<Resource>>::Element *copy = local_resources.find(resource);
			value = copy ? copy->get() : resource->duplicate_for_local_scene(_get_made(0), local_resources);
		}
		// The values are kept under their names, and `pack` writes them out again from there.
		if (placeholder) {
			placeholder->store_value(name, value);
		} else {
			p_node->set(name, value);
		}
	}
}

bool SceneState::Instancer::_add_node(int p_idx) {
	const NodeData &n = tables.nodes[p_idx];
	const StringName &name = tables.names[n.name];
	if (p_idx == 0) {
		FAIL_IF_V(n.parent != -1, false, vformat("Invalid scene: root node %s cannot specify a parent node.", name));
	} else {
		// A parent that wasn't saved is PARENT_NOT_SAVED, not -1, and passes.
		FAIL_IF_V(n.parent == -1, false, vformat("Invalid scene: node %s does not specify its parent node.", name));
		FAIL_IF_V(!_get_made(0), false);
	}
	Node *parent = _get_referred(n.parent);
	if (!parent && n.parent >= 0 && n.parent != PARENT_NOT_SAVED && n.parent & FLAG_INDEX_IS_PATH) {
		PRINT_WARNING("Parent path '" + String(tables.node_paths[n.parent & FLAG_MASK]) + "' for node '" + name +
				"' has vanished when instancing: '" + path + "'.");
	}

	Node *node = nullptr;
	if (!_find_or_make(p_idx, parent, node)) {
		return false;
	}
	if (!node) {
		return true;
	}
	const ObjectID id = node->get_instance_id();
	// Has to come before the properties: while those of the root are set, `_set_properties` asks
	// for `_get_made(0)` to copy local resources.
	nodes.set(p_idx, id);
	// Setters may free the parent, so its id is kept and looked up again before the node is
	// attached.
	const ObjectID parent_id = parent ? parent->get_instance_id() : 0;
	_set_properties(node, n);
	if (!ObjectDB::get_instance(id)) {
		return true;
	}
	for (const int group : n.groups) {
		// Marked as persistent, or `pack` would leave the group out.
		node->add_to_group(tables.names[group], true);
	}

	if (p_idx == 0) {
		node->_set_name_raw(name);
	} else if (n.instance >= 0 || n.type != TYPE_FROM_INSTANCE) {
		parent = static_cast<Node *>(ObjectDB::get_instance(parent_id));
		if (!parent) {
			strays.push_back(id);
		} else if (!node->get_parent()) {
			parent->_attach_child(node, name);
			if (!ObjectDB::get_instance(id)) {
				return true;
			}
			// The node was added as the last, so only an earlier place needs a move: with 5
			// children, place 2 does and place 4 doesn't. A script may have moved the node
			// elsewhere, hence the look at its parent.
			if (n.index >= 0 && n.index < parent->get_child_count() - 1 && node->get_parent() == parent) {
				parent->move_child(node, n.index);
			}
		}
	}
	// `pack` gives -1 to the root and to nodes that an instanced scene makes; the latter keep the
	// owner they got there.
	Node *owner = _get_referred(n.owner);
	if (owner && owner != node) {
		node->_set_owner_nocheck(owner);
	}
	return true;
}

void SceneState::Instancer::_connect(const ConnectionData &p_connection) const {
	Node *from = _get_referred(p_connection.from);
	Node *to = _get_referred(p_connection.to);
	// Either end may have vanished; the connection is dropped without a message.
	if (!from || !to) {
		return;
	}
	const StringName &signal = tables.names[p_connection.signal];
	const StringName &method = tables.names[p_connection.method];
	// Between nodes of an editable instance, its own scene may have made it already.
	if (from->has_signal(signal) && from->is_connected(signal, to, method)) {
		return;
	}
	Vector<Variant> binds;
	for (const int bind : p_connection.binds) {
		binds.push_back(tables.variants[bind].duplicate(true));
	}
	// The flag is added whatever was stored, as `pack` skips connections without it.
	from->connect(signal, to, method, binds, p_connection.flags | CONNECT_PERSIST);
}

// The root, and whatever has not found its place.
void SceneState::Instancer::_discard() {
	// Goes by ids from the root on: a node with a parent is left to that parent, and one that went
	// with it is no longer found. Strays have no parent, so they are freed here too.
	for (int i = 0; i < nodes.size(); ++i) {
		Node *node = _get_made(i);
		if (node && !node->get_parent()) {
			memdelete(node);
		}
	}
}
