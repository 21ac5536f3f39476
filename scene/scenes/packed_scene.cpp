// The tables of a scene, and what scripts see of them.
#include "scene/scenes/packed_scene.h"

#include "core/object/class_db.h"
#include "scene/tree/node.h"

// A word is negative when there is no such node. `PARENT_NOT_SAVED` has a test of its own, or its
// bits would be taken for a flag and an index.
static bool refers_to_node(int p_word) { return p_word >= 0 && p_word != SceneState::PARENT_NOT_SAVED; }

// Gives the place of the new entry, 0 for the first. Equal names aren't merged: adding one twice
// makes two entries. `add_value` works the same way.
int SceneState::add_name(const StringName &p_name) {
	tables.names.push_back(p_name);
	return tables.names.size() - 1;
}

int SceneState::add_value(const Variant &p_value) {
	tables.variants.push_back(p_value);
	return tables.variants.size() - 1;
}

// The flag tells a place among the paths from a place among the nodes. The result can serve as a
// parent, an owner or an end of a connection; `_get_referred_path` takes the flag off again.
int SceneState::add_node_path(const NodePath &p_path) {
	tables.node_paths.push_back(p_path);
	return (tables.node_paths.size() - 1) | FLAG_INDEX_IS_PATH;
}

// Stores the numbers unchecked, as some carry flags or stand for "none". The getters use them as
// indices later, so they must fit the tables by then. `p_name` is a place among the names, and
// `p_type` is one too unless it is `TYPE_FROM_INSTANCE`.
int SceneState::add_node(int p_parent, int p_owner, int p_type, int p_name, int p_instance, int p_index) {
	NodeData node;
	node.parent = p_parent;
	node.owner = p_owner;
	node.type = p_type;
	node.name = p_name;
	node.instance = p_instance;
	node.index = p_index;
	tables.nodes.push_back(node);
	return tables.nodes.size() - 1;
}

// The node, the name and the value must have been added before; with a bad index nothing is
// stored.
void SceneState::add_node_property(int p_node, int p_name, int p_value) {
	FAIL_INDEX(p_node, tables.nodes.size());
	FAIL_INDEX(p_name, tables.names.size());
	FAIL_INDEX(p_value, tables.variants.size());
	// `write` gives the table a copy of its own first if its data is shared.
	tables.nodes.write[p_node].properties.push_back({ p_name, p_value });
}

void SceneState::add_node_group(int p_node, int p_group) {
	FAIL_INDEX(p_node, tables.nodes.size());
	FAIL_INDEX(p_group, tables.names.size());
	tables.nodes.write[p_node].groups.push_back(p_group);
}

// `p_from` and `p_to` may carry the path flag, so they can't be checked against the number of
// nodes like plain indices.
void SceneState::add_connection(int p_from, int p_to, int p_signal, int p_method, int p_flags, const Vector<int> &p_binds) {
	FAIL_INDEX(p_signal, tables.names.size());
	FAIL_INDEX(p_method, tables.names.size());
	// All binds are checked before the connection is stored, so a bad one leaves the table as it
	// was.
	for (int i = 0; i < p_binds.size(); ++i) {
		FAIL_INDEX(p_binds[i], tables.variants.size());
	}
	tables.connections.push_back({ p_from, p_to, p_signal, p_method, p_flags, p_binds });
}

// The base is a place among the values. `get_node_instance` gives that scene for a root without an
// instance of its own.
void SceneState::set_base_scene(int p_idx) {
	FAIL_INDEX(p_idx, tables.variants.size());
	tables.base_scene_idx = p_idx;
}

// Empty for a node whose type comes from its instanced scene, and also for a bad index.
// `TYPE_FROM_INSTANCE` must be sorted out first, as it is no place among the names.
StringName SceneState::get_node_type(int p_idx) const {
	FAIL_INDEX_V(p_idx, tables.nodes.size(), StringName());
	const int type = tables.nodes[p_idx].type;
	return type == TYPE_FROM_INSTANCE ? StringName() : tables.names[type];
}

StringName SceneState::get_node_name(int p_idx) const {
	FAIL_INDEX_V(p_idx, tables.nodes.size(), StringName());
	return tables.names[tables.nodes[p_idx].name];
}

// Climbs from the node to the root and gathers names, the root's own left out. Take a root, "Arm"
// below it and "Hand" below that: the walk from "Hand" gathers Hand, Arm and gives "./Arm/Hand",
// or "./Arm" for the parent. The root itself is ".", and its parent is an empty path.
NodePath SceneState::get_node_path(int p_idx, bool p_for_parent) const {
	FAIL_INDEX_V(p_idx, tables.nodes.size(), NodePath());
	if (!refers_to_node(tables.nodes[p_idx].parent)) {
		return p_for_parent ? NodePath() : NodePath(".");
	}
	// From the node up.
	Vector<StringName> names;
	// Stands for the root, unless the walk meets a parent that is stored as a path.
	NodePath base(".");
	int idx = p_idx;
	// Damaged parents may lead in a circle.
	for (int steps = 0; steps < tables.nodes.size(); ++steps) {
		const NodeData &node = tables.nodes[idx];
		if (!refers_to_node(node.parent)) {
			break;
		}
		// For the parent's path only the name of the starting node is left out.
		if (!p_for_parent || idx != p_idx) {
			names.push_back(tables.names[node.name]);
		}
		// A stored path leads all the way to the parent, so the climb ends here. With "Inner/Box"
		// as the parent of "Lid" the result is "Inner/Box/Lid". The name had to be gathered before
		// this, or "Lid" would be lost.
		if (node.parent & FLAG_INDEX_IS_PATH) {
			base = tables.node_paths[node.parent & FLAG_MASK];
			break;
		}
		idx = node.parent & FLAG_MASK;
	}
	names.invert();
	Vector<StringName> all = base.get_names();
	all.append_array(names);
	// Nothing is left only if the stored path has no names and none were gathered. The `false`
	// makes the path a relative one.
	return all.empty() ? NodePath(".") : NodePath(all, false);
}

// Expects a word that does refer to a node. `get_node_owner_path` makes sure of that first.
NodePath SceneState::_get_referred_path(int p_word) const {
	return p_word & FLAG_INDEX_IS_PATH ? tables.node_paths[p_word & FLAG_MASK] : get_node_path(p_word & FLAG_MASK);
}

NodePath SceneState::get_node_owner_path(int p_idx) const {
	FAIL_INDEX_V(p_idx, tables.nodes.size(), NodePath());
	const int owner = tables.nodes[p_idx].owner;
	return refers_to_node(owner) ? _get_referred_path(owner) : NodePath();
}

bool SceneState::is_node_instance_placeholder(int p_idx) const {
	FAIL_INDEX_V(p_idx, tables.nodes.size(), false);
	const int instance = tables.nodes[p_idx].instance;
	// The sign is tested first because a negative number has its high bits set: -1 has them all,
	// and would pass for a placeholder.
	return instance >= 0 && instance & FLAG_INSTANCE_PLACEHOLDER;
}

String SceneState::get_node_instance_placeholder(int p_idx) const {
	FAIL_INDEX_V(p_idx, tables.nodes.size(), String());
	// A placeholder's value is read as text, where that of any other instance is a `PackedScene`.
	return is_node_instance_placeholder(p_idx) ? String(tables.variants[tables.nodes[p_idx].instance & FLAG_MASK]) : String();
}

// Null when the index lies past the end or the value is no `PackedScene`. Both callers pass a
// number that isn't negative.
Ref<PackedScene> SceneState::_get_scene(int p_value) const {
	return p_value < tables.variants.size() ? Ref<PackedScene>(tables.variants[p_value]) : nullptr;
}

// A placeholder gives null, though it has an instance: ask `get_node_instance_placeholder` for it.
Ref<PackedScene> SceneState::get_node_instance(int p_idx) const {
	FAIL_INDEX_V(p_idx, tables.nodes.size(), nullptr);
	const NodeData &node = tables.nodes[p_idx];
	if (node.instance >= 0) {
		return node.instance & FLAG_INSTANCE_PLACEHOLDER ? Ref<PackedScene>() : _get_scene(node.instance & FLAG_MASK);
	}
	// Only the root can stand for the base scene. Any other node without an instance gives null.
	return !refers_to_node(node.parent) && tables.base_scene_idx >= 0 ? _get_scene(tables.base_scene_idx) : nullptr;
}

Vector<StringName> SceneState::get_node_groups(int p_idx) const {
	FAIL_INDEX_V(p_idx, tables.nodes.size(), Vector<StringName>());
	Vector<StringName> groups;
	for (const int group : tables.nodes[p_idx].groups) {
		groups.push_back(tables.names[group]);
	}
	return groups;
}

// The same groups as plain strings in a pool array; this is what scripts get as `get_node_groups`.
PoolStringArray SceneState::_get_node_groups(int p_idx) const {
	PoolStringArray groups;
	for (const StringName &group : get_node_groups(p_idx)) {
		groups.push_back(group);
	}
	return groups;
}

int SceneState::get_node_index(int p_idx) const {
	FAIL_INDEX_V(p_idx, tables.nodes.size(), -1);
	return tables.nodes[p_idx].index;
}

// A bad index gives -1, a node without properties 0, so a loop that counts up to the result does
// nothing in either case.
int SceneState::get_node_property_count(int p_idx) const {
	FAIL_INDEX_V(p_idx, tables.nodes.size(), -1);
	return tables.nodes[p_idx].properties.size();
}

StringName SceneState::get_node_property_name(int p_idx, int p_prop) const {
	FAIL_INDEX_V(p_idx, tables.nodes.size(), StringName());
	// Must follow the check of `p_idx`, as it already reads that node.
	FAIL_INDEX_V(p_prop, tables.nodes[p_idx].properties.size(), StringName());
	return tables.names[tables.nodes[p_idx].properties[p_prop].name];
}

Variant SceneState::get_node_property_value(int p_idx, int p_prop) const {
	FAIL_INDEX_V(p_idx, tables.nodes.size(), Variant());
	FAIL_INDEX_V(p_prop, tables.nodes[p_idx].properties.size(), Variant());
	return tables.variants[tables.nodes[p_idx].properties[p_prop].value];
}

NodePath SceneState::get_connection_source(int p_idx) const {
	FAIL_INDEX_V(p_idx, tables.connections.size(), NodePath());
	return _get_referred_path(tables.connections[p_idx].from);
}

StringName SceneState::get_connection_signal(int p_idx) const {
	FAIL_INDEX_V(p_idx, tables.connections.size(), StringName());
	return tables.names[tables.connections[p_idx].signal];
}

NodePath SceneState::get_connection_target(int p_idx) const {
	FAIL_INDEX_V(p_idx, tables.connections.size(), NodePath());
	return _get_referred_path(tables.connections[p_idx].to);
}

StringName SceneState::get_connection_method(int p_idx) const {
	FAIL_INDEX_V(p_idx, tables.connections.size(), StringName());
	return tables.names[tables.connections[p_idx].method];
}

int SceneState::get_connection_flags(int p_idx) const {
	FAIL_INDEX_V(p_idx, tables.connections.size(), -1);
	return tables.connections[p_idx].flags;
}

// A connection stores only places among the values; here they become the values themselves, in the
// order in which they were added.
Array SceneState::get_connection_binds(int p_idx) const {
	FAIL_INDEX_V(p_idx, tables.connections.size(), Array());
	Array binds;
	for (const int bind : tables.connections[p_idx].binds) {
		binds.push_back(tables.variants[bind]);
	}
	return binds;
}

// The names in braces are what scripts call, followed by those of the arguments; values after the
// method are defaults for the last arguments.
void SceneState::_bind_methods() {
	ClassDB::bind_method({ "get_node_count" }, &SceneState::get_node_count);
	ClassDB::bind_method({ "get_node_type", "idx" }, &SceneState::get_node_type);
	ClassDB::bind_method({ "get_node_name", "idx" }, &SceneState::get_node_name);
	ClassDB::bind_method({ "get_node_path", "idx", "for_parent" }, &SceneState::get_node_path, false);
	ClassDB::bind_method({ "get_node_owner_path", "idx" }, &SceneState::get_node_owner_path);
	ClassDB::bind_method({ "is_node_instance_placeholder", "idx" }, &SceneState::is_node_instance_placeholder);
	ClassDB::bind_method({ "get_node_instance_placeholder", "idx" }, &SceneState::get_node_instance_placeholder);
	ClassDB::bind_method({ "get_node_instance", "idx" }, &SceneState::get_node_instance);
	ClassDB::bind_method({ "get_node_groups", "idx" }, &SceneState::_get_node_groups);
	ClassDB::bind_method({ "get_node_index", "idx" }, &SceneState::get_node_index);
	ClassDB::bind_method({ "get_node_property_count", "idx" }, &SceneState::get_node_property_count);
	ClassDB::bind_method({ "get_node_property_name", "idx", "prop_idx" }, &SceneState::get_node_property_name);
	ClassDB::bind_method({ "get_node_property_value", "idx", "prop_idx" }, &SceneState::get_node_property_value);
	ClassDB::bind_method({ "get_connection_count" }, &SceneState::get_connection_count);
	ClassDB::bind_method({ "get_connection_source", "idx" }, &SceneState::get_connection_source);
	ClassDB::bind_method({ "get_connection_signal", "idx" }, &SceneState::get_connection_signal);
	ClassDB::bind_method({ "get_connection_target", "idx" }, &SceneState::get_connection_target);
	ClassDB::bind_method({ "get_connection_method", "idx" }, &SceneState::get_connection_method);
	ClassDB::bind_method({ "get_connection_flags", "idx" }, &SceneState::get_connection_flags);
	ClassDB::bind_method({ "get_connection_binds", "idx" }, &SceneState::get_connection_binds);

	BIND_ENUM_CONSTANT(GEN_EDIT_STATE_DISABLED);
	BIND_ENUM_CONSTANT(GEN_EDIT_STATE_INSTANCE);
	BIND_ENUM_CONSTANT(GEN_EDIT_STATE_MAIN);
}

// The state keeps the path as well, and takes it whatever the base class answers.
bool PackedScene::try_set_path(const String &p_path, bool p_take_over) {
	state->path = p_path;
	return Resource::try_set_path(p_path, p_take_over);
}

// Any state but the disabled one is reported and gives null. The null passed on means that no
// other scene encloses this one.
Node *PackedScene::instance(GenEditState p_edit_state) const {
	FAIL_IF_V(p_edit_state != GEN_EDIT_STATE_DISABLED, nullptr, "Edit state is only for editors, does not work without tools compiled.");
	return _instance(nullptr);
}

Node *PackedScene::_instance(const SceneState::Nesting *p_outer) const {
	Node *root = state->_instance(p_outer);
	if (!root) {
		return nullptr;
	}
	if (!get_path().empty() && get_path().find("::") == -1) {
		root->set_filename(get_path());
	}
	// Sent after the filename is set, so whoever handles it can already read that.
	root->notification(Node::NOTIFICATION_INSTANCED);
	return root;
}

void PackedScene::_bind_methods() {
	ClassDB::bind_method({ "pack", "path" }, &PackedScene::pack);
	ClassDB::bind_method({ "instance", "edit_state" }, &PackedScene::instance, GEN_EDIT_STATE_DISABLED);
	ClassDB::bind_method({ "can_instance" }, &PackedScene::can_instance);
	ClassDB::bind_method({ "_set_bundled_scene" }, &PackedScene::_set_bundled_scene);
	ClassDB::bind_method({ "_get_bundled_scene" }, &PackedScene::_get_bundled_scene);
	ClassDB::bind_method({ "get_state" }, &PackedScene::get_state);
	// The whole scene is saved and loaded through this one dictionary. Its setter and getter are
	// named by text, so they have to be bound above first.
	BIND_PROPERTY(PropertyInfo(Variant::DICTIONARY, "_bundled"), "_set_bundled_scene", "_get_bundled_scene");

	BIND_ENUM_CONSTANT(GEN_EDIT_STATE_DISABLED);
	BIND_ENUM_CONSTANT(GEN_EDIT_STATE_INSTANCE);
	BIND_ENUM_CONSTANT(GEN_EDIT_STATE_MAIN);
}
