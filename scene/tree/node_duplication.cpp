// Copies of nodes and of what is below them.
#include "core/containers/local_vector.h"
#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "core/resources/resource_loader.h"
#include "scene/3d/proximity_group.h"
#include "scene/scenes/packed_scene.h"
#include "scene/textures/viewport_texture.h"
#include "scene/tree/instance_placeholder.h"
#include "scene/viewport/viewport.h"

// Scripts of the originals and of the copies run on the way, in setters above all, and may free nodes: these are remembered by their ids.
class Node::Duplicator {
	// A node that is copied whole.
	struct Branch {
		ObjectID original = 0;
		// 0 when the parent has no copy.
		ObjectID parent_copy = 0;
	};
	// A property that shows a viewport, which is copied, too.
	struct View {
		ObjectID copy = 0;
		StringName property;
		Ref<ViewportTexture> texture;
	};

	const Node *const root;
	const ObjectGuard root_guard;
	const int flags;
	// By the originals' ids.
	HashMap<ObjectID, ObjectID> copies;
	LocalVector<View> views;
	// Resources of the copy that have taken over the values of the original's.
	Set<ObjectID> filled_resources;
	bool has_lost_node = false;

	static Node *_find(ObjectID p_id) { return cast_to<Node>(ObjectDB::get_instance(p_id)); }
	static ObjectGuard _guard(const Node *p_node) { return ObjectGuard(const_cast<Node *>(p_node)); }

	Node *_find_copy(const Node *p_original, const Node *p_root_copy) const;
	bool _shows_copied_viewport(const Ref<ViewportTexture> &p_texture) const;
	Node *_create(const Node *p_original, bool &r_is_instance) const;
	void _fill_resource(const Ref<Resource> &p_original, const Ref<Resource> &p_copy);
	bool _keep_local_resource(const Variant &p_original, const Variant &p_present);
	void _copy_properties(const Node *p_original, Node *p_copy, bool p_is_nested);
	void _copy_groups(const Node *p_original, Node *p_copy) const;
	static List<Node *> _find_renamed(const Node *p_parent, const Node *p_parent_copy);
	static Node *_take_match(const Node *p_child, List<Node *> &r_nodes);
	static Node *_find_remade(const Node *p_child, const Node *p_parent_copy, int &r_next);
	void _copy_made_nodes(const Node *p_original, Node *p_copy, LocalVector<Branch> &r_added);
	bool _copy_branch(const Branch &p_branch);
	bool _fill(const Node *p_original, Node *p_copy, bool p_is_instance);
	Node *_copy(const Node *p_original);
	void _connect(Node *p_root_copy) const;
	void _show_own_viewports(Node *p_root_copy);

public:
	Duplicator(const Node *p_root, int p_flags) : root(p_root), root_guard(const_cast<Node *>(p_root)), flags(p_flags) {}

	Node *run();
};

Node *Node::duplicate(int p_flags) const { return Duplicator(this, p_flags).run(); }

Node *Node::Duplicator::run() {
	Node *copy = _copy(root);
	FAIL_IF_V(has_lost_node, nullptr, "A node was freed while it was copied.");
	if (!copy) {
		return nullptr;
	}
	const ObjectGuard guard(copy);
	_show_own_viewports(copy);
	if (guard && root_guard && flags & DUPLICATE_SIGNALS) {
		_connect(copy);
	}
	return guard ? copy : nullptr;
}

// Nodes that scenes or constructors made again weren't copied one by one: they stand in the same place.
Node *Node::Duplicator::_find_copy(const Node *p_original, const Node *p_root_copy) const {
	const ObjectID *copy = copies.getptr(p_original->get_instance_id());
	if (copy || !root->is_a_parent_of(p_original)) {
		return copy ? _find(*copy) : nullptr;
	}
	return p_root_copy->get_node_or_null(root->get_path_to(p_original));
}

bool Node::Duplicator::_shows_copied_viewport(const Ref<ViewportTexture> &p_texture) const {
	const Viewport *viewport = p_texture.is_valid() && root_guard ? p_texture->get_viewport() : nullptr;
	return viewport && (viewport == root || root->is_a_parent_of(viewport));
}

Node *Node::Duplicator::_create(const Node *p_original, bool &r_is_instance) const {
	if (const InstancePlaceholder *placeholder = cast_to<InstancePlaceholder>(p_original)) {
		InstancePlaceholder *copy = memnew(InstancePlaceholder);
		copy->set_instance_path(placeholder->get_instance_path());
		for (const InstancePlaceholder::StoredValue &stored : placeholder->list_stored_values()) {
			copy->store_value(stored.name, stored.value.duplicate(true));
		}
		return copy;
	}
	if (flags & DUPLICATE_USE_INSTANCING && !p_original->data.filename.empty()) {
		const Ref<PackedScene> res = ResourceLoader::load(p_original->data.filename);
		FAIL_IF_V(res.is_null(), nullptr);
		Node *node = res->instance();
		FAIL_IF_V(!node, nullptr);
		r_is_instance = true;
		return node;
	}
	Object *obj = ClassDB::instance(p_original->get_class());
	FAIL_IF_V(!obj, nullptr);
	Node *node = cast_to<Node>(obj);
	if (!node) {
		memdelete(obj);
		FAIL_IF_V(!node, nullptr);
	}
	return node;
}

static bool _is_same(const Variant &p_a, const Variant &p_b) { return p_a.get_type() == p_b.get_type() && p_a == p_b; }

void Node::Duplicator::_fill_resource(const Ref<Resource> &p_original, const Ref<Resource> &p_copy) {
	// Resources may hold each other.
	if (filled_resources.has(p_copy->get_instance_id())) {
		return;
	}
	filled_resources.insert(p_copy->get_instance_id());
	List<PropertyInfo> properties;
	p_original->get_property_list(&properties);
	for (const PropertyInfo &property : properties) {
		if (!(property.usage & PROPERTY_USAGE_STORAGE)) {
			continue;
		}
		const Variant value = p_original->get(property.name).duplicate(true);
		const Variant present = p_copy->get(property.name);
		if (!_is_same(present, value) && !_keep_local_resource(value, present)) {
			p_copy->set(property.name, value);
		}
	}
}

// Whether both have a resource that each instance of their scene has of its own. The copy's takes the values over.
bool Node::Duplicator::_keep_local_resource(const Variant &p_original, const Variant &p_present) {
	const Ref<Resource> original = p_original;
	const Ref<Resource> present = p_present;
	if (original.is_null() || present.is_null() || !original->is_local_to_scene() || !present->is_local_to_scene() ||
			original->get_class() != present->get_class()) {
		return false;
	}
	_fill_resource(original, present);
	return true;
}

void Node::Duplicator::_copy_properties(const Node *p_original, Node *p_copy, bool p_is_nested) {
	const ObjectGuard original = _guard(p_original);
	const ObjectGuard copy(p_copy);
	// Servers begin bodies with other values than the nodes have. Copies are told all of these but one: a ball that was never told to do
	// without continuous detection doesn't fly through walls.
	const bool is_body = p_copy->is_class("PhysicsBody") || p_copy->is_class("PhysicsBody2D");
	const StringName type = p_copy->get_class();
	if (flags & DUPLICATE_SCRIPTS) {
		p_copy->set_script(p_original->get_script());
	}
	List<PropertyInfo> properties;
	if (original) {
		p_original->get_property_list(&properties);
	}
	for (const PropertyInfo &property : properties) {
		if (!(property.usage & PROPERTY_USAGE_STORAGE) || property.name == "script") {
			continue;
		}
		const bool is_placed = copy && p_copy->data.parent;
		const Receiver receiver = is_placed ? Receiver::PLACED_CHILD : p_original == root ? Receiver::ROOT : Receiver::CHILD;
		const Variant value = original ? p_original->get_stored_value(property.name, receiver).duplicate(true) : Variant();
		if (!original || !copy) {
			return;
		}
		const Ref<Resource> resource = value;
		if (property.usage & PROPERTY_USAGE_DO_NOT_SHARE_ON_DUPLICATE) {
			if (resource.is_valid()) {
				p_copy->set(property.name, resource->duplicate());
			}
		} else if (const Ref<ViewportTexture> view = resource; _shows_copied_viewport(view)) {
			views.push_back({ p_copy->get_instance_id(), property.name, view });
		} else {
			// Setters may do more than to store the value: only what differs is set, apart from the variables of scripts, and from what
			// comes into being by that, such as bones.
			const bool is_always_set =
					!p_is_nested && (!ClassDB::has_property(type, property.name) || (is_body && property.name != "continuous_cd"));
			const Variant present = is_always_set ? Variant() : p_copy->get(property.name);
			const bool is_kept = !is_always_set && (_is_same(present, value) || (p_is_nested && _keep_local_resource(value, present)));
			if (copy && !is_kept) {
				p_copy->set(property.name, value);
			}
		}
	}
}

// The engine's groups for those in one canvas, viewport or world, or near each other. The copy joins those of its own place.
static bool is_group_of_place(const Node *p_member, const StringName &p_group) {
	const String name = p_group;
	for (const char *prefix : { "root_canvas", "__cameras_", "_vp_", "_canvas_modulate_", "_world_environment_" }) {
		if (name.begins_with(prefix)) {
			return true;
		}
	}
	const ProximityGroup *proximity = Object::cast_to<ProximityGroup>(p_member);
	return proximity && proximity->is_near(p_group);
}

void Node::Duplicator::_copy_groups(const Node *p_original, Node *p_copy) const {
	if (!(flags & DUPLICATE_GROUPS)) {
		return;
	}
	for (const auto &[group, data] : p_original->data.grouped) {
		if (!is_group_of_place(p_original, group)) {
			p_copy->add_to_group(group, data.persistent);
		}
	}
}

// In a scene within the scene, scripts have made their nodes again, too. Null for a child that came otherwise.
Node *Node::Duplicator::_find_remade(const Node *p_child, const Node *p_parent_copy, int &r_next) {
	const auto is_numbered = [](const Node *p_node) { return String(p_node->data.name).begins_with("@"); };
	const auto is_remade = [&](const Node *p_node) {
		return p_node && !p_node->data.owner && !p_node->data.created_by_parent && p_node->get_class() == p_child->get_class();
	};
	if (!is_numbered(p_child)) {
		Node *namesake = p_parent_copy->_child_named(p_child->data.name);
		return is_remade(namesake) ? namesake : nullptr;
	}
	// Those without a name of their own come in the same order.
	for (int i = r_next; i < p_parent_copy->data.children.size(); ++i) {
		Node *node = p_parent_copy->data.children[i];
		if (is_numbered(node) && is_remade(node)) {
			r_next = i + 1;
			return node;
		}
	}
	return nullptr;
}

// Copies of the scene's nodes that have got another name since: nothing in the original's place has the one that the copy has. The copy
// keeps it, as the scene's own scripts and animations know the node by that name, and may be the ones that rename it.
List<Node *> Node::Duplicator::_find_renamed(const Node *p_parent, const Node *p_parent_copy) {
	List<Node *> renamed;
	for (Node *node : p_parent_copy->data.children) {
		if (node->data.owner && !p_parent->_child_named(node->data.name)) {
			renamed.push_back(node);
		}
	}
	return renamed;
}

// One that was made like the child.
Node *Node::Duplicator::_take_match(const Node *p_child, List<Node *> &r_nodes) {
	for (List<Node *>::Element *E = r_nodes.front(); E; E = E->next()) {
		Node *node = E->get();
		if (node->get_class() == p_child->get_class() && node->data.filename == p_child->data.filename) {
			E->erase();
			return node;
		}
	}
	return nullptr;
}

// The scene has made its nodes again, and those of the scenes in it: they take the values over. What was added below them since is copied
// like any child, unless the scene owns it.
void Node::Duplicator::_copy_made_nodes(const Node *p_original, Node *p_copy, LocalVector<Branch> &r_added) {
	struct Made {
		ObjectID original = 0;
		ObjectID copy = 0;
	};
	const ObjectGuard original = _guard(p_original);
	const ObjectGuard copy(p_copy);
	LocalVector<Made> made;
	made.push_back({ p_original->get_instance_id(), p_copy->get_instance_id() });
	for (uint32_t i = 0; i < made.size() && original && copy; ++i) {
		const auto [id, copy_id] = made[i];
		const Node *node = _find(id);
		Node *current_node = _find(copy_id);
		const bool is_nested = node && node != p_original && node->data.owner != p_original;
		if (!node || (is_nested && !current_node)) {
			continue;
		}
		if (node != p_original && current_node) {
			copies[id] = copy_id;
			_copy_properties(node, current_node, is_nested);
			if (!_find(id) || !_find(copy_id) || !original) {
				continue;
			}
			_copy_groups(node, current_node);
		}
		// The scene owns it, but hasn't made it: it is left out, with all that is below it. Scripts that gave it to the scene do so again.
		CONTINUE_IF(!current_node);
		int next_remade = 0;
		List<Node *> renamed = _find_renamed(node, current_node);
		for (const Node *child : node->data.children) {
			const Node *owner = child->data.owner;
			Node *child_copy = nullptr;
			if (owner == p_original || (owner && !owner->data.filename.empty() && p_original->is_a_parent_of(owner))) {
				child_copy = current_node->_child_named(child->data.name);
				if (!child_copy) {
					child_copy = _take_match(child, renamed);
				}
			} else if (node == p_original || owner == node || child->data.created_by_parent) {
				continue;
			} else if (child_copy = is_nested ? _find_remade(child, current_node, next_remade) : nullptr; !child_copy) {
				r_added.push_back({ child->get_instance_id(), copy_id });
				continue;
			}
			made.push_back({ child->get_instance_id(), child_copy ? child_copy->get_instance_id() : 0 });
		}
	}
}

// False when there is no copy.
bool Node::Duplicator::_copy_branch(const Branch &p_branch) {
	const Node *original = _find(p_branch.original);
	if (!original) {
		return true;
	}
	if (!p_branch.parent_copy) {
		return false;
	}
	Node *copy = _copy(original);
	if (!copy) {
		return false;
	}
	Node *parent = _find(p_branch.parent_copy);
	if (!parent) {
		memdelete(copy);
		return true;
	}
	const ObjectGuard original_guard = _guard(original);
	const ObjectGuard copy_guard(copy);
	const ObjectGuard parent_guard(parent);
	parent->add_child(copy);
	if (original_guard && copy_guard && parent_guard && copy->data.parent == parent &&
			original->get_index() < parent->get_child_count() - 1) {
		parent->move_child(copy, original->get_index());
	}
	return true;
}

bool Node::Duplicator::_fill(const Node *p_original, Node *p_copy, bool p_is_instance) {
	const ObjectGuard original = _guard(p_original);
	const ObjectGuard copy(p_copy);
	const ObjectID copy_id = p_copy->get_instance_id();
	copies[p_original->get_instance_id()] = copy_id;
	p_copy->data.filename = p_original->data.filename;
	if (!cast_to<InstancePlaceholder>(p_original)) {
		_copy_properties(p_original, p_copy, false);
	}
	LocalVector<Branch> added;
	if (original && copy && p_is_instance) {
		_copy_made_nodes(p_original, p_copy, added);
	}
	if (original && copy && !p_original->data.name.empty()) {
		p_copy->set_name(p_original->data.name);
	}
	if (!original || !copy) {
		has_lost_node = true;
		return false;
	}
	_copy_groups(p_original, p_copy);
	LocalVector<Branch> branches;
	for (const Node *child : p_original->data.children) {
		if (!child->data.created_by_parent && !(p_is_instance && child->data.owner == p_original)) {
			branches.push_back({ child->get_instance_id(), copy_id });
		}
	}
	for (const LocalVector<Branch> *list : { &branches, &added }) {
		for (const Branch &branch : *list) {
			if (!_copy_branch(branch)) {
				return false;
			}
		}
	}
	has_lost_node = !original || !copy;
	return !has_lost_node;
}

// Null when it isn't complete.
Node *Node::Duplicator::_copy(const Node *p_original) {
	const ObjectGuard original = _guard(p_original);
	bool is_instance = false;
	Node *copy = _create(p_original, is_instance);
	if (!copy) {
		return nullptr;
	}
	const ObjectID id = copy->get_instance_id();
	has_lost_node = !original;
	if (original) {
		// What is below it can't free it by name.
		const CallLock lock(copy);
		if (_fill(p_original, copy, is_instance)) {
			return copy;
		}
	}
	if (Object *incomplete = ObjectDB::get_instance(id)) {
		memdelete(incomplete);
	}
	return nullptr;
}

// Each copy shows the viewport in its own branch: by the texture that its scene has made, or by one for the whole copy.
void Node::Duplicator::_show_own_viewports(Node *p_root_copy) {
	const ObjectGuard guard(p_root_copy);
	Map<Ref<Resource>, Ref<Resource>> textures;
	for (const View &view : views) {
		Node *node = _find(view.copy);
		if (!guard || !root_guard || !node) {
			continue;
		}
		const Viewport *original = view.texture->get_viewport();
		const Viewport *viewport = original ? cast_to<Viewport>(_find_copy(original, p_root_copy)) : nullptr;
		if (!viewport) {
			node->set(view.property, view.texture);
			continue;
		}
		const Ref<ViewportTexture> present = node->get(view.property);
		if (present.is_valid() && present->get_viewport() == viewport) {
			continue;
		}
		if (!textures.has(view.texture)) {
			const Ref<ViewportTexture> texture = Ref<Resource>(view.texture)->duplicate_for_local_scene(p_root_copy, textures);
			texture->set_viewport_path_in_scene(p_root_copy->get_path_to(viewport));
			texture->setup_local_to_scene();
		}
		node->set(view.property, textures[view.texture]);
	}
}

// Connections that are saved with the scene, once every copy stands. Targets outside the copied nodes stay the same.
void Node::Duplicator::_connect(Node *p_root_copy) const {
	List<const Node *> nodes;
	nodes.push_back(root);
	for (auto *e = nodes.front(); e; e = e->next()) {
		for (const Node *child : e->get()->data.children) {
			nodes.push_back(child);
		}
		Node *copy = nullptr;
		List<Connection> connections;
		e->get()->get_all_signal_connections(&connections);
		for (const Connection &c : connections) {
			Node *target = cast_to<Node>(c.target);
			if (!(c.flags & CONNECT_PERSIST) || !target) {
				continue;
			}
			copy = copy ? copy : _find_copy(e->get(), p_root_copy);
			if (!copy) {
				break;
			}
			Node *target_copy = _find_copy(target, p_root_copy);
			target = target_copy ? target_copy : target;
			if (!copy->is_connected(c.signal, target, c.method)) {
				copy->connect(c.signal, target, c.method, c.binds, c.flags);
			}
		}
	}
}
