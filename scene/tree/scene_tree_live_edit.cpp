// What an editor sees of the running tree, and how its changes to a scene reach the instances of that scene.
#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "core/resources/resource_loader.h"
#include "core/script/script_debugger.h"
#include "scene/scenes/packed_scene.h"
#include "scene/tree/scene_tree.h"

// Parents before their children, with how many of these follow.
static void list_tree(Node *p_node, Array &r_list) {
	// Each node takes four entries: child count, name, class and instance id. The counts alone let
	// the receiver rebuild the nesting: a root with children A and B, where A has a child C, gives
	// counts 2, 1, 0, 0 in 16 entries.
	r_list.push_back(p_node->get_child_count());
	r_list.push_back(String(p_node->get_name()));
	r_list.push_back(p_node->get_class());
	r_list.push_back(p_node->get_instance_id());
	for (int i = 0; i < p_node->get_child_count(); ++i) {
		list_tree(p_node->get_child(i), r_list);
	}
}

void SceneTree::debugger_request_tree() {
	FAIL_NULL(ScriptDebugger::get_singleton());
	Array list;
	list_tree(root, list);
	ScriptDebugger::get_singleton()->send_message("scene_tree", list);
}

void SceneTree::_add_live_instance(Node *p_instance) {
	// Ids are kept instead of pointers, so an instance that has been deleted is looked up as null.
	// The file name is the key that live_edit.scene is matched against, and it must be the same
	// when the instance is removed.
	live_edit.instances[p_instance->get_filename()].insert(p_instance->get_instance_id());
}

// Null when the project has freed it, or uses it again.
static Node *find_kept_node(ObjectID p_id) {
	// A kept node is one outside any parent, so having a parent means it no longer belongs to the
	// editor's store.
	Node *node = Object::cast_to<Node>(ObjectDB::get_instance(p_id));
	return node && !node->get_parent() ? node : nullptr;
}

void SceneTree::_remove_live_instance(Node *p_instance) {
	const ObjectID id = p_instance->get_instance_id();
	if (Map<String, Set<ObjectID>>::Element *instances = live_edit.instances.find(p_instance->get_filename())) {
		instances->get().erase(id);
		// A scene without instances has no entry, so _edit_instances stops early for it.
		if (instances->get().empty()) {
			live_edit.instances.erase(instances);
		}
	}
	if (Map<ObjectID, Map<ObjectID, ObjectID>>::Element *kept = live_edit.kept_nodes.find(id)) {
		// The nodes are copied and the entry erased before anything is deleted, so the loop
		// doesn't depend on a map that may change during the deletions.
		const Map<ObjectID, ObjectID> nodes = kept->get();
		live_edit.kept_nodes.erase(kept);
		for (const auto &[keep_id, node] : nodes) {
			memdelete(find_kept_node(node));
		}
	}
}

// At the end nobody debugs any more, so that the instances don't see to it.
void SceneTree::_free_kept_nodes() {
	// Swapping in an empty map first means that whatever a deletion sets off finds nothing left to
	// free a second time.
	const Map<ObjectID, Map<ObjectID, ObjectID>> kept_nodes = std::exchange(live_edit.kept_nodes, Map<ObjectID, Map<ObjectID, ObjectID>>());
	for (const auto &[instance, nodes] : kept_nodes) {
		for (const auto &[keep_id, node] : nodes) {
			memdelete(find_kept_node(node));
		}
	}
}

// Runs the edit once for each instance of the edited scene in this tree that has a node at the
// path, which is relative to the instance. Instances lacking that node are passed over, as the
// project may have changed them.
template <typename Edit>
void SceneTree::_edit_instances(const NodePath &p_path, Edit p_edit) {
	const Map<String, Set<ObjectID>>::Element *found = live_edit.instances.find(live_edit.scene);
	if (!found) {
		return;
	}
	// An edit may add instances of the scene, and delete others.
	const Set<ObjectID> instances = found->get();
	for (const ObjectID id : instances) {
		// Looked up anew each round, because an earlier edit may have deleted this instance or
		// taken it out of the tree.
		Node *instance = Object::cast_to<Node>(ObjectDB::get_instance(id));
		if (!instance || instance->get_tree() != this) {
			continue;
		}
		// When live_edit.root leads to a node, only instances below it are edited; when it leads
		// nowhere, all in the tree are. An edit may delete this node too, so it is found again for
		// each instance.
		const Node *base = root->get_node_or_null(live_edit.root);
		Node *target = !base || base->is_a_parent_of(instance) ? instance->get_node_or_null(p_path) : nullptr;
		if (target) {
			p_edit(instance, target);
		}
	}
}

template <typename Edit>
void SceneTree::_edit_node(int p_id, Edit p_edit) {
	// The editor names nodes by number; a number without a path is ignored.
	if (const Map<int, NodePath>::Element *path = live_edit.node_paths.find(p_id)) {
		_edit_instances(path->get(), [&](Node *, Node *p_node) { p_edit(p_node); });
	}
}

// Null when it isn't in use.
Ref<Resource> SceneTree::_get_edited_resource(int p_id) const {
	// Looks only in the cache and loads nothing: a resource that nobody holds has no running copy
	// to change.
	const Map<int, String>::Element *path = live_edit.resource_paths.find(p_id);
	return path ? ResourceCache::get(path->get()) : Ref<Resource>();
}

void SceneTree::live_edit_set_root(const NodePath &p_root, const String &p_scene_path) {
	live_edit.root = p_root;
	live_edit.scene = p_scene_path;
}

void SceneTree::live_edit_node_set(int p_id, const StringName &p_property, const Variant &p_value) {
	_edit_node(p_id, [&](Node *p_node) { p_node->set(p_property, p_value); });
}

void SceneTree::live_edit_node_set_res(int p_id, const StringName &p_property, const String &p_path) {
	// Loaded once, so all instances share the same resource. If loading fails, the property keeps
	// its value.
	const Ref<Resource> resource = ResourceLoader::load(p_path);
	if (resource.is_valid()) {
		live_edit_node_set(p_id, p_property, resource);
	}
}

void SceneTree::live_edit_node_call(int p_id, const StringName &p_method, const Variant &p1, const Variant &p2, const Variant &p3,
		const Variant &p4, const Variant &p5) {
	_edit_node(p_id, [&](Node *p_node) { p_node->call(p_method, p1, p2, p3, p4, p5); });
}

void SceneTree::live_edit_res_set(int p_id, const StringName &p_property, const Variant &p_value) {
	// A cached resource is shared by its users, so a single change reaches them without a walk
	// over the instances.
	const Ref<Resource> edited = _get_edited_resource(p_id);
	if (edited.is_valid()) {
		edited.ptr()->set(p_property, p_value);
	}
}

void SceneTree::live_edit_res_set_res(int p_id, const StringName &p_property, const String &p_path) {
	const Ref<Resource> resource = ResourceLoader::load(p_path);
	if (resource.is_valid()) {
		live_edit_res_set(p_id, p_property, resource);
	}
}

void SceneTree::live_edit_res_call(int p_id, const StringName &p_method, const Variant &p1, const Variant &p2, const Variant &p3,
		const Variant &p4, const Variant &p5) {
	const Ref<Resource> edited = _get_edited_resource(p_id);
	if (edited.is_valid()) {
		edited.ptr()->call(p_method, p1, p2, p3, p4, p5);
	}
}

void SceneTree::live_edit_create_node(const NodePath &p_parent, const String &p_type, const String &p_name) {
	// Tested before creating anything, since an object of another class would become null in the
	// cast below and nobody could free it.
	if (!ClassDB::is_parent_class(p_type, "Node")) {
		return;
	}
	_edit_instances(p_parent, [&](Node *, Node *p_node) {
		if (Node *node = Object::cast_to<Node>(ClassDB::instance(p_type))) {
			node->set_name(p_name);
			p_node->add_child(node);
		}
	});
}

void SceneTree::live_edit_instance_node(const NodePath &p_parent, const String &p_path, const String &p_name) {
	// One load serves every instance, but each gets its own copy of the nodes.
	const Ref<PackedScene> scene = ResourceLoader::load(p_path);
	if (scene.is_null()) {
		return;
	}
	_edit_instances(p_parent, [&](Node *, Node *p_node) {
		if (Node *node = scene->instance()) {
			node->set_name(p_name);
			p_node->add_child(node);
		}
	});
}

void SceneTree::live_edit_remove_node(const NodePath &p_at) {
	_edit_instances(p_at, [&](Node *, Node *p_node) {
		// The path may climb out of the instance up to the tree's root, which has to stay.
		if (p_node != root) {
			memdelete(p_node);
		}
	});
}

void SceneTree::live_edit_remove_and_keep_node(const NodePath &p_at, ObjectID p_keep_id) {
	_edit_instances(p_at, [&](Node *p_instance, Node *p_node) {
		// The instance itself could not return to itself.
		if (p_node == p_instance || !p_node->get_parent()) {
			return;
		}
		const ObjectID id = p_node->get_instance_id(), instance_id = p_instance->get_instance_id();
		// Removal comes first because find_kept_node accepts only nodes without a parent. It also
		// shows whether the node has survived leaving the tree.
		p_node->get_parent()->remove_child(p_node);
		if (find_kept_node(id)) {
			// Kept nodes are stored per instance and then per keep id, as one editor action takes
			// a node out of several instances.
			memdelete(find_kept_node(std::exchange(live_edit.kept_nodes[instance_id][p_keep_id], id)));
		}
	});
}

void SceneTree::live_edit_restore_node(ObjectID p_id, const NodePath &p_at, int p_at_pos) {
	_edit_instances(p_at, [&](Node *p_instance, Node *p_node) {
		Map<ObjectID, Map<ObjectID, ObjectID>>::Element *kept = live_edit.kept_nodes.find(p_instance->get_instance_id());
		Map<ObjectID, ObjectID>::Element *entry = kept ? kept->get().find(p_id) : nullptr;
		if (!entry) {
			return;
		}
		Node *node = find_kept_node(entry->get());
		// The entry goes even if its node has been freed, and before add_child, which can run
		// scripts that change these maps.
		kept->get().erase(entry);
		if (kept->get().empty()) {
			live_edit.kept_nodes.erase(kept);
		}
		if (node) {
			p_node->add_child(node);
		}
	});
}

void SceneTree::live_edit_duplicate_node(const NodePath &p_at, const String &p_new_name) {
	_edit_instances(p_at, [&](Node *, Node *p_node) {
		// Duplicating can run scripts that free the original, so the guard is asked before p_node
		// is used again.
		const ObjectGuard guard(p_node);
		Node *copy = p_node->get_parent() ? p_node->duplicate() : nullptr;
		// Scripts of the copy have run.
		Node *parent = guard ? p_node->get_parent() : nullptr;
		if (copy && parent) {
			copy->set_name(p_new_name);
			parent->add_child(copy);
		} else {
			// Without a parent to take it, the copy would belong to nobody.
			memdelete(copy);
		}
	});
}

void SceneTree::live_edit_reparent_node(const NodePath &p_at, const NodePath &p_new_place, const String &p_new_name, int p_at_pos) {
	_edit_instances(p_at, [&](Node *p_instance, Node *p_node) {
		Node *new_parent = p_instance->get_node_or_null(p_new_place);
		if (!new_parent || !p_node->get_parent()) {
			return;
		}
		// Such a move would cut the branch off from the tree and make it its own ancestor.
		FAIL_IF(new_parent == p_node || p_node->is_a_parent_of(new_parent),
				"Can't move '" + String(p_node->get_name()) + "' below itself.");
		p_node->get_parent()->remove_child(p_node);
		p_node->set_name(p_new_name);
		new_parent->add_child(p_node);
		// The position counts after the removal: moving A to 1 among A, B, C gives B, C, A first
		// and then B, A, C. A negative one leaves the node last.
		if (p_at_pos >= 0) {
			new_parent->move_child(p_node, p_at_pos);
		}
	});
}
