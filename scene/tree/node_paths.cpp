// How nodes find each other.
#include "core/containers/local_vector.h"
#include "scene/tree/node.h"
#include "scene/tree/scene_string_names.h"
#include "scene/tree/scene_tree.h"

NodePath Node::get_path() const {
	FAIL_IF_V(!is_inside_tree(), NodePath(), "Cannot get path of node as it is not in a scene tree.");
	if (data.cached_path.is_empty()) {
		Vector<StringName> names;
		names.resize(data.depth);
		int i = data.depth;
		for (const Node *node = this; node; node = node->data.parent) {
			names.set(--i, node->data.name);
		}
		data.cached_path = NodePath(names, true);
	}
	return data.cached_path;
}

static int _count_ancestors(const Node *p_node) {
	int count = 0;
	while ((p_node = p_node->get_parent())) {
		++count;
	}
	return count;
}

const Node *Node::find_common_ancestor(const Node *p_node) const {
	FAIL_NULL_V(p_node, nullptr);
	const Node *a = this;
	const Node *b = p_node;
	int a_depth = _count_ancestors(a);
	int b_depth = _count_ancestors(b);
	for (; a_depth > b_depth; --a_depth) {
		a = a->data.parent;
	}
	for (; b_depth > a_depth; --b_depth) {
		b = b->data.parent;
	}
	while (a != b) {
		a = a->data.parent;
		b = b->data.parent;
	}
	return a;
}

NodePath Node::get_path_to(const Node *p_node) const {
	FAIL_NULL_V(p_node, NodePath());
	if (p_node == this) {
		return NodePath(".");
	}
	const Node *common_parent = find_common_ancestor(p_node);
	FAIL_IF_V(!common_parent, NodePath());
	Vector<StringName> path;
	for (const Node *node = p_node; node != common_parent; node = node->data.parent) {
		path.push_back(node->data.name);
	}
	for (const Node *node = this; node != common_parent; node = node->data.parent) {
		path.push_back(SceneStringNames::get_singleton()->doubledot);
	}
	path.invert();
	return NodePath(path, false);
}

Node *Node::_child_named(const StringName &p_name) const {
	if (data.children_by_name) {
		const Namesakes *namesakes = data.children_by_name->getptr(p_name);
		if (!namesakes || namesakes->only) {
			return namesakes ? namesakes->only : nullptr;
		}
	}
	for (Node *child : data.children) {
		if (child->data.name == p_name) {
			return child;
		}
	}
	return nullptr;
}

Node *Node::get_node_or_null(const NodePath &p_path) const {
	if (p_path.is_empty()) {
		return nullptr;
	}
	FAIL_IF_V(!data.inside_tree && p_path.is_absolute(), nullptr,
			"Can't use get_node() with absolute paths from outside the active scene tree.");
	const SceneStringNames &names = *SceneStringNames::get_singleton();
	const Node *root = nullptr;
	// Null until an absolute path has named the root.
	Node *current = const_cast<Node *>(this);
	if (p_path.is_absolute()) {
		root = this;
		while (root->data.parent) {
			root = root->data.parent;
		}
		current = nullptr;
	}
	const int count = p_path.get_name_count();
	for (int i = 0; i < count; ++i) {
		const StringName name = p_path.get_name(i);
		if (name == names.dot) {
			continue;
		}
		if (name == names.doubledot) {
			current = current ? current->data.parent : nullptr;
		} else if (!current) {
			if (name == root->data.name) {
				current = const_cast<Node *>(root);
			}
			continue;
		} else {
			current = current->_child_named(name);
		}
		if (!current) {
			return nullptr;
		}
	}
	return current;
}

Node *Node::get_node(const NodePath &p_path) const {
	Node *node = get_node_or_null(p_path);
	FAIL_IF_V(!node, nullptr,
			vformat(p_path.is_absolute() ? "(Node not found: \"%s\" (absolute path attempted from \"%s\").)"
										 : "(Node not found: \"%s\" (relative to \"%s\").)",
					p_path, data.inside_tree ? get_path() : NodePath()));
	return node;
}

Node *Node::find_node(const String &p_mask, bool p_recursive, bool p_owned) const {
	for (Node *child : data.children) {
		if (p_owned && !child->data.owner) {
			continue;
		}
		if (String(child->data.name).match(p_mask)) {
			return child;
		}
		if (p_recursive) {
			if (Node *found = child->find_node(p_mask, true, p_owned)) {
				return found;
			}
		}
	}
	return nullptr;
}

Node *Node::find_parent(const String &p_mask) const {
	for (Node *node = data.parent; node; node = node->data.parent) {
		if (String(node->data.name).match(p_mask)) {
			return node;
		}
	}
	return nullptr;
}

Node *Node::find_descendant_by_name(const String &p_name) const {
	for (Node *child : data.children) {
		if (child->is_named(p_name)) {
			return child;
		}
		if (Node *found = child->find_descendant_by_name(p_name)) {
			return found;
		}
	}
	return nullptr;
}

bool Node::is_a_parent_of(const Node *p_node) const {
	FAIL_NULL_V(p_node, false);
	for (const Node *node = p_node->data.parent; node; node = node->data.parent) {
		if (node == this) {
			return true;
		}
	}
	return false;
}

bool Node::is_greater_than(const Node *p_node) const {
	FAIL_NULL_V(p_node, false);
	FAIL_IF_V(!data.inside_tree, false);
	FAIL_IF_V(!p_node->data.inside_tree, false);
	if (p_node == this) {
		return false;
	}
	// Both nodes' ancestors are followed up to the same depth, then together until they share a parent.
	const Node *a = this;
	const Node *b = p_node;
	while (a->data.depth > b->data.depth) {
		a = a->data.parent;
		if (a == b) {
			return true;
		}
	}
	while (b->data.depth > a->data.depth) {
		b = b->data.parent;
		if (a == b) {
			return false;
		}
	}
	while (a->data.parent != b->data.parent) {
		a = a->data.parent;
		b = b->data.parent;
	}
	return a->get_index() > b->get_index();
}

Node *Node::_walk_resource_path(
		const NodePath &p_path, Ref<Resource> &r_resource, Vector<StringName> &r_leftover, bool p_last_is_property) const {
	Node *node = get_node(p_path);
	r_resource = Ref<Resource>();
	r_leftover = Vector<StringName>();
	if (!node) {
		return nullptr;
	}
	const int count = p_path.get_subname_count();
	int used = 0;
	for (; used < count - int(p_last_is_property); ++used) {
		const Variant value = used == 0 ? node->get(p_path.get_subname(0)) : r_resource->get(p_path.get_subname(used));
		if (value.get_type() == Variant::NIL) {
			return nullptr;
		}
		const Ref<Resource> resource = value;
		if (resource.is_null()) {
			break;
		}
		r_resource = resource;
	}
	for (; used < count; ++used) {
		r_leftover.push_back(p_path.get_subname(used));
	}
	return node;
}

Node *Node::get_node_and_resource(
		const NodePath &p_path, Ref<Resource> &r_resource, Vector<StringName> &r_leftover_subpath, bool p_last_is_property) const {
	return _walk_resource_path(p_path, r_resource, r_leftover_subpath, p_last_is_property);
}

Array Node::_get_node_and_resource(const NodePath &p_path) {
	Ref<Resource> resource;
	Vector<StringName> leftover;
	Node *node = _walk_resource_path(p_path, resource, leftover, false);
	Array result;
	result.push_back(node ? Variant(node) : Variant());
	result.push_back(resource.is_valid() ? Variant(resource) : Variant());
	result.push_back(NodePath(Vector<StringName>(), leftover, false));
	return result;
}

bool Node::has_node_and_resource(const NodePath &p_path) const {
	Ref<Resource> resource;
	Vector<StringName> leftover;
	return has_node(p_path) && _walk_resource_path(p_path, resource, leftover, false);
}

static void _add_node_path_hints(const Node *p_base, const Node *p_node, List<String> *r_hints) {
	if (p_node != p_base && !p_node->get_owner()) {
		return;
	}
	r_hints->push_back(String(p_base->get_path_to(p_node)).quote());
	for (int i = 0; i < p_node->get_child_count(); ++i) {
		_add_node_path_hints(p_base, p_node->get_child(i), r_hints);
	}
}

void Node::get_argument_hints(const StringName &p_function, int p_index, List<String> *r_hints) const {
	if (p_index == 0 && (p_function == "get_node" || p_function == "has_node")) {
		_add_node_path_hints(this, this, r_hints);
	} else {
		Object::get_argument_hints(p_function, p_index, r_hints);
	}
}
