// Making a scene's tables of a live tree.
#include "core/object/class_db.h"
#include "core/resources/resource_loader.h"
#include "core/script/script.h"
#include "core/variant/value_depth.h"
#include "scene/scenes/packed_scene.h"
#include "scene/tree/instance_placeholder.h"

class SceneState::Packer {
	Tables &tables;
	const Node *root;

	// Indices in the order of first use, which is the order of the tables.
	HashMap<StringName, int> names;
	HashMap<Variant, int, VariantHasher, VariantComparator> values;
	HashMap<const Node *, int> nodes;
	HashMap<const Node *, int> node_paths;

	// What other scenes say of their nodes, by the nodes' paths.
	using NodesByPath = HashMap<NodePath, Vector<int>>;
	HashMap<Ref<PackedScene>, NodesByPath> nodes_of_scenes;

	template <typename M, typename K>
	static int _intern(M &r_indices, const K &p_key) {
		if (const int *index = r_indices.getptr(p_key)) {
			return *index;
		}
		const int index = r_indices.size();
		r_indices[p_key] = index;
		return index;
	}
	int _refer_to(const Node *p_node) {
		const int *index = nodes.getptr(p_node);
		return index ? *index : _intern(node_paths, p_node) | FLAG_INDEX_IS_PATH;
	}

	enum class Origin {
		ELSEWHERE,
		// The saved scene makes it.
		OWN,
		// A scene that it instances makes it.
		INSTANCE,
	};
	Origin _get_origin(const Node *p_node) const;
	bool _is_own(const Node *p_node) const { return _get_origin(p_node) == Origin::OWN; }
	// Instanced scenes make their nodes themselves; where they may be edited here, they take the changes.
	bool _is_saved_here(const Node *p_node) const {
		const Origin origin = _get_origin(p_node);
		return origin == Origin::OWN || (origin == Origin::INSTANCE && root->is_editable_instance(p_node->get_owner()));
	}
	Vector<int> _find_nodes(const Ref<PackedScene> &p_scene, const NodePath &p_path);
	void _collect_set_properties(const Ref<PackedScene> &p_scene, const NodePath &p_path, HashMap<StringName, Variant> &r_properties);
	void _pack_properties(Node *p_node, const HashMap<StringName, Variant> &p_set_by_scene, NodeData &r_data);
	Error _pack_node(Node *p_node, int p_parent, int p_place);
	Error _pack_children(const Node *p_parent, int p_parent_index);
	void _pack_connections(const Node *p_node);

public:
	Packer(Tables &r_tables, const Node *p_root) : tables(r_tables), root(p_root) {}
	Error run(Node *p_root);
};

Error SceneState::pack(Node *p_scene) {
	FAIL_NULL_V(p_scene, ERR_INVALID_PARAMETER);
	clear();
	// Scripts may look at this scene while it is packed.
	Tables packed;
	const Error err = Packer(packed, p_scene).run(p_scene);
	FAIL_IF_V(err != OK, err);
	tables = packed;
	return OK;
}

Error SceneState::Packer::run(Node *p_root) {
	const Error err = _pack_node(p_root, -1, -1);
	if (err != OK) {
		return err;
	}
	_pack_connections(p_root);
	for (const auto &[name, index] : names) {
		tables.names.push_back(name);
	}
	for (const auto &[value, index] : values) {
		// The live tree goes on changing its own.
		tables.variants.push_back(value.duplicate(true));
	}
	for (const auto &[node, index] : node_paths) {
		tables.node_paths.push_back(root->get_path_to(node));
	}
	return OK;
}

// What belongs to a node that was made from a scene without a file belongs to the saved scene, as no other file has it.
SceneState::Packer::Origin SceneState::Packer::_get_origin(const Node *p_node) const {
	if (p_node == root) {
		return Origin::OWN;
	}
	const Node *owner = p_node->get_owner();
	const Origin origin = owner ? _get_origin(owner) : Origin::ELSEWHERE;
	return origin == Origin::OWN && owner != root && !owner->get_filename().empty() ? Origin::INSTANCE : origin;
}

// The entries of a scene that speak of one of its nodes.
Vector<int> SceneState::Packer::_find_nodes(const Ref<PackedScene> &p_scene, const NodePath &p_path) {
	const SceneState &state = *p_scene.ptr()->get_state().ptr();
	if (p_path == NodePath(".") && state.get_node_count() > 0) {
		return { 0 };
	}
	NodesByPath *nodes_by_path = nodes_of_scenes.getptr(p_scene);
	if (!nodes_by_path) {
		nodes_by_path = &nodes_of_scenes[p_scene];
		for (int i = 0; i < state.get_node_count(); ++i) {
			(*nodes_by_path)[state.get_node_path(i).simplified()].push_back(i);
		}
	}
	return (*nodes_by_path)[p_path];
}

// What a scene sets on one of its nodes; after that, what the scenes that it instances set.
void SceneState::Packer::_collect_set_properties(
		const Ref<PackedScene> &p_scene, const NodePath &p_path, HashMap<StringName, Variant> &r_properties) {
	const ValueDepth depth;
	if (p_scene.is_null() || depth.is_exceeded()) {
		return;
	}
	const NodePath root_path(".");
	const SceneState &state = *p_scene.ptr()->get_state().ptr();
	for (const int i : _find_nodes(p_scene, p_path)) {
		for (int j = 0; j < state.get_node_property_count(i); ++j) {
			const StringName name = state.get_node_property_name(i, j);
			if (!r_properties.has(name)) {
				r_properties[name] = state.get_node_property_value(i, j);
			}
		}
		_collect_set_properties(state.get_node_instance(i), root_path, r_properties);
	}
	if (!(p_path == root_path) && state.get_node_count() > 0) {
		_collect_set_properties(state.get_node_instance(0), p_path, r_properties);
	}
}

void SceneState::Packer::_pack_properties(Node *p_node, const HashMap<StringName, Variant> &p_set_by_scene, NodeData &r_data) {
	if (const InstancePlaceholder *placeholder = cast_to<InstancePlaceholder>(p_node)) {
		for (const InstancePlaceholder::StoredValue &stored : placeholder->list_stored_values()) {
			const int name = _intern(names, stored.name);
			r_data.properties.push_back({ name, _intern(values, stored.value) });
		}
		return;
	}
	using Receiver = Node::Receiver;
	const Receiver receiver = !_is_own(p_node) ? Receiver::PLACED_CHILD : p_node == root ? Receiver::ROOT : Receiver::CHILD;
	const StringName type = p_node->get_class();
	const Ref<Script> script = p_node->get_script();
	List<PropertyInfo> properties;
	p_node->get_property_list(&properties);
	for (const PropertyInfo &property : properties) {
		if (!(property.usage & PROPERTY_USAGE_STORAGE)) {
			continue;
		}
		const Variant value = p_node->get_stored_value(property.name, receiver);
		bool is_default = false;
		Variant initial = ClassDB::get_property_default_value(type, property.name, &is_default);
		is_default = (is_default && initial == value) ||
				(script.is_valid() && script->get_property_default_value(property.name, initial) && initial == value);
		// A default has to be stored where the instanced scene would set something else. What isn't default is stored even when that
		// scene sets the same: it may be changed later.
		const Variant *set_by_scene = p_set_by_scene.getptr(property.name);
		if (is_default && (!set_by_scene || *set_by_scene == value)) {
			continue;
		}
		const int name = _intern(names, StringName(property.name));
		r_data.properties.push_back({ name, _intern(values, value) });
	}
}

Error SceneState::Packer::_pack_node(Node *p_node, int p_parent, int p_place) {
	const Origin origin = _get_origin(p_node);
	if (origin == Origin::ELSEWHERE) {
		return OK;
	}
	if (!_is_saved_here(p_node)) {
		return _pack_children(p_node, PARENT_NOT_SAVED);
	}
	const bool is_root = p_node == root;
	const bool is_own = origin == Origin::OWN;
	const String &filename = p_node->get_filename();
	if (!is_root && !filename.empty() && root->is_editable_instance(p_node)) {
		tables.editable_instances.push_back(root->get_path_to(p_node));
	}

	NodeData data;
	data.name = _intern(names, p_node->get_name());
	data.index = p_place;
	HashMap<StringName, Variant> set_by_scene;
	const Node *owner = p_node->get_owner();
	if (!is_own && !owner->get_filename().empty()) {
		_collect_set_properties(ResourceLoader::load(owner->get_filename()), owner->get_path_to(p_node), set_by_scene);
	} else if (!is_root && is_own && !filename.empty()) {
		if (p_node->get_scene_instance_load_placeholder()) {
			data.instance = _intern(values, Variant(filename)) | FLAG_INSTANCE_PLACEHOLDER;
		} else {
			const Ref<PackedScene> scene = ResourceLoader::load(filename);
			if (scene.is_null()) {
				return ERR_CANT_OPEN;
			}
			data.instance = _intern(values, Variant(scene));
			_collect_set_properties(scene, ".", set_by_scene);
		}
	}
	_pack_properties(p_node, set_by_scene, data);
	List<Node::GroupInfo> groups;
	p_node->get_groups(&groups);
	for (const Node::GroupInfo &group : groups) {
		if (group.persistent) {
			data.groups.push_back(_intern(names, group.name));
		}
	}
	data.owner = is_own && !is_root ? nodes[owner] : -1;
	// The instanced scene makes its own nodes; they only take the changes.
	data.type = is_own ? _intern(names, StringName(p_node->get_class())) : int(TYPE_FROM_INSTANCE);

	int idx = PARENT_NOT_SAVED;
	if (is_own || !data.properties.empty() || !data.groups.empty()) {
		idx = tables.nodes.size();
		nodes[p_node] = idx;
		data.parent = p_parent == PARENT_NOT_SAVED ? _intern(node_paths, p_node->get_parent()) | FLAG_INDEX_IS_PATH : p_parent;
		tables.nodes.push_back(data);
	}
	return _pack_children(p_node, idx);
}

// Whoever makes the scene adds its nodes behind those that instances have made already, unless they have a place of their own.
Error SceneState::Packer::_pack_children(const Node *p_parent, int p_parent_index) {
	const bool is_own = _is_own(p_parent);
	int last_made = is_own ? p_parent->get_child_count() - 1 : -1;
	while (last_made >= 0 && _get_origin(p_parent->get_child(last_made)) != Origin::INSTANCE) {
		--last_made;
	}
	for (int i = 0, place = 0; i < p_parent->get_child_count(); ++i) {
		Node *child = p_parent->get_child(i);
		// Others come, if ever, after the scene was made.
		const bool is_counted = child->is_created_by_parent() || _get_origin(child) != Origin::ELSEWHERE;
		const Error err = _pack_node(child, p_parent_index, is_own && i > last_made ? -1 : place);
		if (err != OK) {
			return err;
		}
		place += is_counted;
	}
	return OK;
}

void SceneState::Packer::_pack_connections(const Node *p_node) {
	const bool is_foreign = p_node->get_owner() && !_is_saved_here(p_node);
	if (is_foreign && _get_origin(p_node) == Origin::ELSEWHERE) {
		return;
	}
	List<MethodInfo> signals;
	if (!is_foreign) {
		p_node->get_signal_list(&signals);
	}
	signals.sort();
	for (const MethodInfo &signal : signals) {
		List<Connection> connections;
		p_node->get_signal_connection_list(signal.name, &connections);
		for (const Connection &c : connections) {
			const Node *target = cast_to<Node>(c.target);
			if (!(c.flags & CONNECT_PERSIST) || !target) {
				continue;
			}
			const Node *common_parent = p_node->find_common_ancestor(target);
			CONTINUE_IF(!common_parent);
			ConnectionData data;
			data.from = _refer_to(p_node);
			data.to = _refer_to(target);
			data.method = _intern(names, c.method);
			data.signal = _intern(names, c.signal);
			data.flags = int(c.flags);
			for (const Variant &bind : c.binds) {
				data.binds.push_back(_intern(values, bind));
			}
			tables.connections.push_back(data);
		}
	}
	for (int i = 0; i < p_node->get_child_count(); ++i) {
		_pack_connections(p_node->get_child(i));
	}
}
