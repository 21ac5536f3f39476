#include "scene/tree/resting_nodes.h"

#include "core/object/object_guard.h"
#include "scene/tree/scene_string_names.h"

bool RestingNodes::_can_rest(const Node *p_node) const {
	for (int i = 0; i < kind_count; ++i) {
		if (p_node->is_class(kinds[i].class_name)) {
			const int mode = kinds[i].is_body ? int(p_node->get("mode")) : 0;
			return mode == 0 || mode == 2;
		}
	}
	return false;
}

void RestingNodes::_set_awake(Node *p_node, bool p_is_awake) const {
	for (int i = 0; i < kind_count; ++i) {
		if (enablers[kinds[i].enabler] && p_node->is_class(kinds[i].class_name)) {
			kinds[i].set_awake(p_node, p_is_awake);
			return;
		}
	}
}

void RestingNodes::collect() {
	Node *scene = owner;
	while (scene->get_parent() && scene->get_filename().empty()) {
		scene = scene->get_parent();
	}
	_collect(scene);
}

void RestingNodes::_collect(Node *p_node) {
	if (_can_rest(p_node)) {
		p_node->connect(SceneStringNames::get_singleton()->tree_exiting, owner, "_node_removed", { p_node }, Object::CONNECT_ONESHOT);
		nodes.insert(p_node->get_instance_id());
		_set_awake(p_node, false);
	}
	for (int i = 0; i < p_node->get_child_count(); ++i) {
		if (p_node->get_child(i)->get_filename().empty()) {
			_collect(p_node->get_child(i));
		}
	}
}

void RestingNodes::release() {
	const bool are_resting = !is_awake;
	const Set<ObjectID> released_nodes = std::exchange(nodes, Set<ObjectID>());
	const ObjectGuard guard(owner);
	for (const ObjectID id : released_nodes) {
		Node *node = Object::cast_to<Node>(ObjectDB::get_instance(id));
		if (!node || !guard) {
			continue;
		}
		node->disconnect(SceneStringNames::get_singleton()->tree_exiting, owner, "_node_removed");
		if (are_resting) {
			_set_awake(node, true);
		}
	}
}

void RestingNodes::remove(Node *p_node) {
	FAIL_NULL(p_node);
	FAIL_IF(!nodes.has(p_node->get_instance_id()));
	nodes.erase(p_node->get_instance_id());
	if (!is_awake) {
		_set_awake(p_node, true);
	}
}

bool RestingNodes::set_awake(bool p_is_awake) {
	const ObjectGuard guard(owner);
	const Set<ObjectID> changed_nodes = nodes;
	for (const ObjectID id : changed_nodes) {
		if (Node *node = Object::cast_to<Node>(ObjectDB::get_instance(id))) {
			_set_awake(node, p_is_awake);
			if (!guard) {
				return false;
			}
		}
	}
	is_awake = p_is_awake;
	return true;
}
