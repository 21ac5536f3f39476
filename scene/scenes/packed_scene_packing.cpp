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

	// Nodes of instanced scenes belong to those, unless they may be edited here.
	bool _is_saved_here(const Node *p_node) const {
		const Node *owner = p_node->get_owner();
		return p_node == root || owner == root || (owner && root->is_a_parent_of(owner) && root->is_editable_instance(owner));
	}
	static void _collect_set_properties(
			const Ref<PackedScene> &p_scene, const NodePath &p_path, HashMap<StringName, Variant> &r_properties);
	void _pack_properties(Node *p_node, const HashMap<StringName, Variant> &p_set_by_scene, NodeData &r_data);
	Error _pack_node(Node *p_node, int p_parent);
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
	const Error err = _pack_node(p_root, -1);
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

// What a scene sets on one of its nodes; after that, what the scenes that it instances set.
void SceneState::Packer::_collect_set_properties(
		const Ref<PackedScene> &p_scene, const NodePath &p_path, HashMap<StringName, Variant> &r_properties) {
	const ValueDepth depth;
	if (p_scene.is_null() || depth.is_exceeded()) {
		return;
	}
	const NodePath root_path(".");
	const SceneState &state = *p_scene.ptr()->get_state().ptr();
	for (int i = 0; i < state.get_node_count(); ++i) {
		if (state.get_node_path(i).simplified() == p_path) {
			for (int j = 0; j < state.get_node_property_count(i); ++j) {
				const StringName name = state.get_node_property_name(i, j);
				if (!r_properties.has(name)) {
					r_properties[name] = state.get_node_property_value(i, j);
				}
			}
			_collect_set_properties(state.get_node_instance(i), root_path, r_properties);
		}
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
	const StringName type = p_node->get_class();
	const Ref<Script> script = p_node->get_script();
	List<PropertyInfo> properties;
	p_node->get_property_list(&properties);
	for (const PropertyInfo &property : properties) {
		if (!(property.usage & PROPERTY_USAGE_STORAGE)) {
			continue;
		}
		const Variant value = p_node->get(property.name);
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

Error SceneState::Packer::_pack_node(Node *p_node, int p_parent) {
	if (!_is_saved_here(p_node)) {
		return OK;
	}
	const bool is_root = p_node == root;
	const bool is_own = p_node->get_owner() == root;
	const String &filename = p_node->get_filename();
	if (!is_root && !filename.empty() && root->is_editable_instance(p_node)) {
		tables.editable_instances.push_back(root->get_path_to(p_node));
	}

	NodeData data;
	data.name = _intern(names, p_node->get_name());
	const Node *parent = p_node->get_parent();
	const bool is_in_order = is_root || (is_own && (parent == root || parent->get_owner() == root));
	data.index = is_in_order ? -1 : p_node->get_index();
	HashMap<StringName, Variant> set_by_scene;
	const Node *owner = p_node->get_owner();
	if (!is_root && !is_own && !owner->get_filename().empty()) {
		_collect_set_properties(ResourceLoader::load(owner->get_filename()), owner->get_path_to(p_node), set_by_scene);
	} else if (is_own && !filename.empty()) {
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
	data.owner = is_own ? 0 : -1;
	// The instanced scene makes its own nodes; they only take the changes.
	data.type = is_root || is_own ? _intern(names, StringName(p_node->get_class())) : int(TYPE_FROM_INSTANCE);

	int idx = PARENT_NOT_SAVED;
	if (is_root || is_own || !data.properties.empty() || !data.groups.empty()) {
		idx = tables.nodes.size();
		nodes[p_node] = idx;
		data.parent = p_parent == PARENT_NOT_SAVED ? _intern(node_paths, parent) | FLAG_INDEX_IS_PATH : p_parent;
		tables.nodes.push_back(data);
	}
	for (int i = 0; i < p_node->get_child_count(); ++i) {
		const Error err = _pack_node(p_node->get_child(i), idx);
		if (err != OK) {
			return err;
		}
	}
	return OK;
}

void SceneState::Packer::_pack_connections(const Node *p_node) {
	if (p_node->get_owner() && !_is_saved_here(p_node)) {
		return;
	}
	List<MethodInfo> signals;
	p_node->get_signal_list(&signals);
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
