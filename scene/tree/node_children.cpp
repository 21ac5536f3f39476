// Children, names, owners and groups of nodes.
#include "core/containers/local_vector.h"
#include "core/engine/project_settings.h"
#include "core/object/object_freeing.h"
#include "core/object/object_guard.h"
#include "core/text/characters.h"
#include "scene/gui/viewport_gui.h"
#include "scene/tree/leaving_node.h"
#include "scene/tree/scene_tree.h"

#include <atomic>

// Stands in the last name that was made in place of an empty one or one that was taken. The first is "@Sprite@2".
static std::atomic<uint32_t> last_name_number = 1;

// Fewer children are faster to look through than to keep in a map.
static constexpr int MANY_CHILDREN = 32;

// What `blocked` is for a node that has left everybody. Its script and its destructors may still call handlers.
static constexpr int DYING = 1 << 30;

// Shared by remove_and_skip() and replace_by(), which change the children of the node as well as
// those of its parent and so need both to be unblocked.
static constexpr const char *BUSY = "The node or its parent is busy setting up children. Consider using call_deferred() instead.";

// Methods that run handlers between their steps keep ids instead of pointers. A node that was
// freed meanwhile comes back as null here, where a kept pointer would dangle.
static Node *find_node_by_id(ObjectID p_id) { return Object::cast_to<Node>(ObjectDB::get_instance(p_id)); }

// All conditions are checked before anything changes, so a refused child keeps its name and place.
// The name is made unique before the child is attached, while it still has no parent.
void Node::add_child(Node *p_child, bool p_legible_unique_name) {
	FAIL_NULL(p_child);
	FAIL_IF(p_child == this, "Can't add child '" + p_child->get_name() + "' to itself.");
	FAIL_IF(p_child->data.parent,
			"Can't add child '" + p_child->get_name() + "' to '" + get_name() + "', already has a parent '" +
					p_child->data.parent->get_name() + "'.");
	// Without this check the tree could contain a cycle, and the recursive walks below would not
	// end.
	FAIL_IF(p_child->is_a_parent_of(this), "Can't add '" + p_child->get_name() + "' to '" + get_name() + "', which is below it.");
	// There are two marks for a dying child: Parting knows it while _leave_everybody() runs, and
	// the DYING value stays behind afterwards.
	FAIL_IF(Parting::is_dying(p_child) || p_child->data.blocked >= DYING,
			"Can't add child '" + p_child->get_name() + "' to '" + get_name() + "', it is being freed.");
	FAIL_IF(data.blocked > 0,
			"Parent node is busy setting up children, add_node() failed. Consider using call_deferred(\"add_child\", child) instead.");
	_validate_child_name(p_child, p_legible_unique_name);
	_attach_child(p_child, p_child->data.name);
}

// Attaches a child whose name is already settled. The links come first, so that callbacks see a
// complete relation. Entering the tree and on_child_added() can run foreign code, hence the
// repeated question whether the child is still there.
void Node::_attach_child(Node *p_child, const StringName &p_name) {
	const ComingNode coming(p_child, ComingNode::PARENT);
	p_child->data.name = p_name;
	// The size before the push is the index the child is about to get, so this is right even while
	// the numbers of its siblings are out of date.
	p_child->data.position_in_parent = data.children.size();
	data.children.push_back(p_child);
	p_child->data.parent = this;
	// Children arrive one at a time, so the comparison with exactly MANY_CHILDREN catches the
	// moment the list grows to 32. From then on the map stays, even if the count falls to 31 or
	// less, until the last child has gone.
	if (data.children_by_name) {
		_list_child_name(p_child);
	} else if (data.children.size() == MANY_CHILDREN) {
		data.children_by_name = std::make_unique<HashMap<StringName, Namesakes>>();
		for (Node *child : data.children) {
			_list_child_name(child);
		}
	}
	// The remembered finding that no child has a script no longer holds, and this value forces a
	// new look.
	if (p_child->get_script_instance()) {
		data.scriptless_at = UINT64_MAX;
	}
	if (data.tree && !LeavingNode::is_leaving(this)) {
		// Siblings that moved up after earlier removals hear of it before the new child enters the
		// tree.
		_tell_classes_of_removals();
		p_child->_set_tree(data.tree);
	}
	if (!coming.is_there()) {
		return;
	}
	// Remembers whether the child came while this node was constructing. replace_by() doesn't hand
	// such children to the replacement.
	p_child->data.created_by_parent = data.constructing;
	on_child_added(p_child);
	if (coming.is_there()) {
		p_child->notification(NOTIFICATION_PARENTED);
	}
}

// The child is first appended and then moved. With three children and p_node at 0, it starts at 3
// and goes to 1. If p_node has another parent, the child stays at the end and a warning is
// printed.
void Node::add_child_below_node(Node *p_node, Node *p_child, bool p_legible_unique_name) {
	FAIL_NULL(p_node);
	FAIL_NULL(p_child);
	const ObjectGuard guard(this);
	const ObjectGuard sibling(p_node);
	const ObjectGuard child(p_child);
	add_child(p_child, p_legible_unique_name);
	if (!guard || !sibling || !child) {
		return; // Whoever heard of the child has freed one of them.
	}
	if (p_node->data.parent == this) {
		move_child(p_child, p_node->get_index() + 1);
	} else {
		PRINT_WARNING("Cannot move under node " + p_node->get_name() + " as " + p_child->get_name() + " does not share a parent.");
	}
}

// Takes the child out in a fixed order: paths are recorded, the child leaves the tree, callbacks
// run, and only then are list, name map and parent updated. Callbacks therefore still find the
// child below its parent. The child is not freed; it belongs to the caller afterwards.
void Node::remove_child(Node *p_child) {
	FAIL_NULL(p_child);
	FAIL_IF(data.blocked > 0,
			"Parent node is busy setting up children, remove_node() failed. Consider using call_deferred(\"remove_child\", child) "
			"instead.");
	int idx = _find_child(p_child);
	FAIL_IF(idx == -1, "Cannot remove child node " + p_child->get_name() + " as it is not a child of this node.");

	FAIL_IF(Parting::is_leaving(p_child), "Child node " + p_child->get_name() + " is being removed already.");
	FAIL_IF(LeavingNode::is_in_classes_below(p_child),
			"A node below child node " + p_child->get_name() +
					" is just leaving the tree. Consider using call_deferred(\"remove_child\", child) instead.");

	{
		// Marks the child as leaving until the end of the block, so that a callback that tries to
		// remove it again is refused above.
		Parting parting(this, p_child);
		// Has to come before the child leaves the tree, because paths are only recorded for nodes
		// inside it.
		p_child->_record_paths();
		p_child->_set_tree(nullptr);
		on_child_removed(p_child);
		p_child->notification(NOTIFICATION_UNPARENTED);

		// The callbacks may have changed the order.
		idx = _find_child(p_child);
		// The index was looked up again just before, as the first one may be out of date after the
		// callbacks.
		data.children.remove(idx);
		_unlist_child_name(p_child);
		if (data.children.empty()) {
			data.children_by_name.reset();
		}
		p_child->data.parent = nullptr;
		// With -1 here, _find_child() gives up at once for a node without a parent.
		p_child->data.position_in_parent = -1;
		parting.end_leaving();
		ComingNode::take_away(p_child, ComingNode::PARENT);
		// Only children behind the gap have moved. Taking index 2 of five leaves four, and 2 < 4
		// makes the numbers stale; taking index 4 leaves 4 < 4, which is false, and nothing needs
		// telling.
		if (idx < data.children.size()) {
			data.are_children_numbered = false;
			if (data.inside_tree) {
				// The others stay in their order: it is soon enough when their classes hear of the places before the next picture.
				if (data.first_untold_child == INT_MAX) {
					// INT_MAX means that nothing is pending, so the parent is entered in the list
					// once, however many children go before it is worked off.
					data.tree->parents_after_removals.push_back(get_instance_id());
				}
				data.first_untold_child = MIN(data.first_untold_child, idx);
			}
			_tell_scripts_of_removal(idx);
		}
		// Runs after the parent link is cut, so owners above the cut no longer count as parents
		// and are dropped. Owners inside the removed branch stay.
		p_child->_propagate_owner_check();
	}
	if (data.inside_tree) {
		p_child->_propagate_after_exit_tree();
	} else if (unlikely(p_child->is_queued_for_deletion()) && !Parting::is_dying(p_child)) {
		p_child->queue_free();
	}
}

// Searches from both ends, because children are mostly taken from the front or the back. Removals
// only shift children down, so the stored position is an upper limit. With a stored 5 and four
// children left, it looks at 0, 3, 1 and 2. A node that is not among them gives -1.
int Node::_find_child(const Node *p_child) const {
	// Where it was before the last removals.
	int last = MIN(p_child->data.position_in_parent.load(), data.children.size() - 1);
	Node *const *children = data.children.ptr();
	for (int first = 0; first <= last; ++first, --last) {
		if (children[first] == p_child) {
			return first;
		}
		if (children[last] == p_child) {
			return last;
		}
	}
	return -1;
}

// Renumbers all children in one go, so a series of removals need not pay for it each time. The
// relaxed stores keep each number whole but order no other data between threads.
void Node::_number_children() const {
	for (int i = 0; i < data.children.size(); ++i) {
		data.children[i]->data.position_in_parent.store(i, std::memory_order_relaxed);
	}
	data.are_children_numbered = true;
}

// Only scripts are told at once; classes hear of it later through _tell_classes_of_removals(). A
// search that finds no script at all remembers the global count of attached scripts, and later
// removals return immediately until that count changes or a child with a script is added.
void Node::_tell_scripts_of_removal(int p_from) {
	const uint64_t attached = ScriptInstance::attached_count;
	if (data.scriptless_at == attached) {
		return;
	}
	bool has_scripts = false;
	for (int i = p_from; i < data.children.size(); ++i) {
		if (ScriptInstance *instance = data.children[i]->get_script_instance()) {
			has_scripts = true;
			instance->notification(NOTIFICATION_MOVED_IN_PARENT);
		}
	}
	// The children before the gap haven't moved and get no notification. They are only looked at
	// to find out whether the shortcut may be taken next time.
	for (int i = 0; i < p_from && !has_scripts; ++i) {
		has_scripts = data.children[i]->get_script_instance();
	}
	if (!has_scripts) {
		data.scriptless_at = attached;
	}
}

void Node::_tell_classes_of_removals() {
	// The mark is reset before anybody is told, so a second call does nothing until another child
	// is removed.
	const int first = std::exchange(data.first_untold_child, INT_MAX);
	if (first == INT_MAX || !data.inside_tree) {
		return;
	}
	// While this is above 0, adding, removing and moving children is refused, which keeps the list
	// steady during the walk.
	++data.blocked;
	for (int i = first; i < data.children.size(); ++i) {
		const ObjectGuard guard(data.children[i]);
		data.children[i]->notification_by_class(NOTIFICATION_MOVED_IN_PARENT, false);
	}
	--data.blocked;
}

// Whoever keeps nodes in the order of the tree sorts them when next asked.
void Node::_propagate_order_change() {
	if (!data.inside_tree) {
		return;
	}
	// Entries hold a null group while the node has no tree, see add_to_group(), so the check above
	// also protects this access.
	for (auto &group : data.grouped) {
		group.value.group->order_dirty = true;
	}
	on_order_changed();
	for (Node *child : data.children) {
		child->_propagate_order_change();
	}
}

// Lists the direct children of a node and nothing for other objects. The result is true for
// objects that are no nodes and for nodes outside the tree.
static bool list_children(const Object *p_object, LocalVector<Object *> &r_dependents) {
	const Node *node = Object::cast_to<Node>(p_object);
	for (int i = 0; node && i < node->get_child_count(); ++i) {
		r_dependents.push_back(node->get_child(i));
	}
	return !node || !node->is_inside_tree();
}

// The variable exists only for its initialiser, which installs the hook during static
// initialisation.
[[maybe_unused]] static const bool are_children_known_to_die = (ObjectFreeing::list_dependents = list_children, true);

// A dying node leaves its owner, parent and children. While one of its neighbours is being walked over or leaves it can't, and stays
// alive.
void Node::_leave_everybody() {
	if (data.blocked > 0 || (data.parent && data.parent->data.blocked > 0) || Parting::concerns(this) ||
			LeavingNode::is_in_classes_below(this)) {
		cancel_delete();
		FAIL_NOW("Can't free node '" + data.name + "' while it or its parent is busy with its children. Use queue_free() instead.");
	}
	const Parting dying(this);
	set_owner(nullptr);
	// The entry is taken out here and the owner cleared by hand, since set_owner(nullptr) would
	// erase the same entry a second time.
	while (!data.owned_nodes.empty()) {
		Node *owned = data.owned_nodes.front()->get();
		data.owned_nodes.erase(data.owned_nodes.front());
		owned->data.owner = nullptr;
		owned->data.owner_entry = nullptr;
	}
	if (data.parent) {
		data.parent->remove_child(this);
	}
	while (data.children.size()) {
		// Starting with the last child means that no sibling changes its place, so nobody has to
		// be told of a move.
		Node *child = data.children[data.children.size() - 1];
		const ObjectGuard guard(child);
		remove_child(child);
		// Unless somebody has freed it, or taken it in.
		if (guard && !child->data.parent) {
			memdelete(child);
		}
	}
	data.blocked = DYING;
}

// Accepts 0 up to and including the child count; the count itself means the last place. Moving
// index 1 to 3 among four children renumbers and notifies only places 1 to 3, as the others stay
// where they were.
void Node::move_child(Node *p_child, int p_pos) {
	FAIL_NULL(p_child);
	FAIL_INDEX(p_pos, data.children.size() + 1, "Invalid new child position: " + itos(p_pos) + ".");
	FAIL_IF(p_child->data.parent != this, "Child is not a child of this node.");
	FAIL_IF(data.blocked > 0,
			"Parent node is busy setting up children, move_child() failed. Consider using call_deferred(\"move_child\") instead (or "
			"\"popup\" "
			"if this is from a popup).");
	const int old_pos = p_child->get_index();
	const int new_pos = MIN(p_pos, data.children.size() - 1);
	if (old_pos == new_pos) {
		return;
	}
	const int from = MIN(old_pos, new_pos);
	int to = MAX(old_pos, new_pos);
	data.children.remove(old_pos);
	data.children.insert(new_pos, p_child);
	for (int i = from; i <= to; ++i) {
		data.children[i]->data.position_in_parent.store(i, std::memory_order_relaxed);
	}
	if (data.tree) {
		// The node isn't blocked during this signal, so handlers may free either node or move the
		// child elsewhere.
		const ObjectGuard guard(this);
		const ObjectGuard child(p_child);
		data.tree->notify_tree_changed();
		if (!guard || !child || p_child->data.parent != this) {
			return;
		}
		// Handlers of the signal may have taken children away.
		to = MIN(to, data.children.size() - 1);
	}

	++data.blocked;
	on_child_moved(p_child);
	for (int i = from; i <= to; ++i) {
		data.children[i]->notification(NOTIFICATION_MOVED_IN_PARENT);
	}
	if (data.inside_tree) {
		// Only the branch of the moved child needs marking, because the other nodes keep their
		// order among themselves.
		p_child->_propagate_order_change();
		data.viewport->get_gui()._gui_set_order_dirty();
	}
	--data.blocked;
}

void Node::raise() {
	if (data.parent) {
		data.parent->move_child(this, data.parent->data.children.size() - 1);
	}
}

// Dissolves this node: children with an owner go to the end of the parent's list, children without
// one stay, and the node itself is taken out but not freed.
void Node::remove_and_skip() {
	FAIL_IF(!data.parent);
	FAIL_IF(data.blocked > 0 || data.parent->data.blocked > 0, BUSY);
	// Handlers may free or move any of them.
	const ObjectGuard guard(this);
	Node *parent = data.parent;
	const ObjectGuard parent_guard(parent);
	const ObjectID owner_id = data.owner ? data.owner->get_instance_id() : 0;
	Vector<ObjectID> skipped;
	for (int i = 0; guard && i < data.children.size();) {
		Node *child = data.children[i];
		if (!child->data.owner || Parting::is_leaving(child)) {
			++i;
			continue;
		}
		const ObjectGuard child_guard(child);
		remove_child(child);
		if (child_guard && child->data.parent == this) {
			++i;
			continue;
		}
		if (child_guard) {
			child->_propagate_owner_swap(this, nullptr);
			skipped.push_back(child->get_instance_id());
		}
		// Handlers may have rearranged the list, so the search begins again at the front. Children
		// that have to stay are simply passed over once more.
		i = 0;
	}
	for (const ObjectID id : skipped) {
		Node *child = find_node_by_id(id);
		if (!child || !parent_guard) {
			continue;
		}
		const ObjectGuard child_guard(child);
		parent->add_child(child);
		if (child_guard) {
			// By now whatever was owned by the dissolved node has no owner. Such nodes in the
			// branch get the one the dissolved node had.
			child->_propagate_owner_swap(nullptr, find_node_by_id(owner_id));
		}
	}
	if (guard && data.parent == parent) {
		parent->remove_child(this);
	}
}

// Puts p_node in the place of this node. Ownership is written down first, because leaving the tree
// of an owner clears it, and is restored at the end, when the nodes are below their owners again.
// This node is left without a parent and is not freed.
void Node::replace_by(Node *p_node, bool p_keep_data) {
	FAIL_NULL(p_node);
	FAIL_IF(p_node->data.parent);
	FAIL_IF(p_node == this || p_node->is_a_parent_of(this), "A node can't be replaced by itself or by what it is below of.");
	FAIL_IF(data.blocked > 0 || (data.parent && data.parent->data.blocked > 0), BUSY);

	// Handlers may free any of them.
	const ObjectGuard guard(this);
	const ObjectGuard replacement(p_node);
	Vector<ObjectID> owned;
	for (const Node *node : data.owned_nodes) {
		owned.push_back(node->get_instance_id());
	}
	const Node *owner = data.owner == this ? p_node : data.owner;
	const ObjectID owner_id = owner ? owner->get_instance_id() : 0;
	List<Pair<StringName, Variant>> kept;
	if (p_keep_data) {
		List<PropertyInfo> properties;
		get_property_list(&properties);
		for (const PropertyInfo &property : properties) {
			if (property.usage & PROPERTY_USAGE_STORAGE) {
				// Values are read before anything moves and are set on the replacement last.
				kept.push_back({ property.name, get(property.name) });
			}
		}
		for (const auto &group : data.grouped) {
			p_node->add_to_group(group.key, group.value.persistent);
		}
	}
	_replace_connections_target(p_node);

	List<Node *> owned_by_owner;
	if (data.owner) {
		for (Node *child : data.children) {
			child->_collect_owned_by(data.owner, &owned_by_owner);
		}
	}
	Vector<ObjectID> owned_beside;
	for (const Node *node : owned_by_owner) {
		owned_beside.push_back(node->get_instance_id());
	}
	if (Node *parent = data.parent) {
		const ObjectGuard parent_guard(parent);
		const int position = get_index();
		parent->remove_child(this);
		if (parent_guard && replacement) {
			parent->add_child(p_node);
		}
		if (parent_guard && replacement && p_node->data.parent == parent) {
			// The replacement was appended, so it has to be brought to the old index, say from 2
			// back to 1 among three children.
			parent->move_child(p_node, position);
		}
	}
	while (guard && replacement && data.children.size()) {
		Node *child = data.children[0];
		const ObjectGuard child_guard(child);
		const int count = data.children.size();
		remove_child(child);
		// A removal that was refused leaves the count unchanged, and without this exit the loop
		// would try the same child forever.
		if (!guard || data.children.size() == count) {
			break;
		}
		if (child_guard && !child->data.parent && (!replacement || !child->data.created_by_parent)) {
			(replacement ? p_node : this)->add_child(child);
		}
	}
	if (!guard || !replacement) {
		return;
	}
	p_node->set_owner(find_node_by_id(owner_id));
	for (const ObjectID id : owned) {
		if (Node *node = find_node_by_id(id)) {
			node->set_owner(p_node);
		}
	}
	for (const ObjectID id : owned_beside) {
		if (Node *node = find_node_by_id(id)) {
			node->set_owner(find_node_by_id(owner_id));
		}
	}
	p_node->data.filename = data.filename;
	for (const auto &property : kept) {
		if (replacement) {
			p_node->set(property.first, property.second);
		}
	}
}

// Moves only persistent incoming connections; the others stay with this node. Each is disconnected
// first, so one whose method the new target's script lacks is dropped with an error.
void Node::_replace_connections_target(Node *p_new_target) {
	List<Connection> incoming;
	list_incoming_connections(&incoming);
	for (const Connection &c : incoming) {
		if (!(c.flags & CONNECT_PERSIST)) {
			continue;
		}
		c.source->disconnect(c.signal, this, c.method);
		const Ref<Script> script = p_new_target->get_script();
		const bool valid = p_new_target->has_method(c.method) || script.is_null() || script->has_method(c.method);
		CONTINUE_IF(!valid,
				"Attempt to connect signal '" + c.source->get_class() + "." + c.signal + "' to nonexistent method '" +
						c.target->get_class() + "." + c.method + "'.");
		c.source->connect(c.signal, p_new_target, c.method, c.binds, c.flags);
	}
}

Node *Node::get_child(int p_index) const {
	FAIL_INDEX_V(p_index, data.children.size(), nullptr);
	return data.children[p_index];
}

Array Node::_get_children() const {
	Array children;
	for (Node *child : data.children) {
		children.push_back(child);
	}
	return children;
}

// The name is cleaned first and refused if nothing remains. Old paths are recorded before the
// change, for the whole branch, as every path below contains this name. If a sibling has the name,
// a generated one takes its place.
void Node::set_name(const String &p_name) {
	const String name = p_name.validate_node_name();
	FAIL_IF(name == "");
	_record_paths();
	_set_name_raw(name);
	if (data.parent) {
		data.parent->_validate_child_name(this, false);
	}
	propagate_notification(NOTIFICATION_PATH_CHANGED);
	// The tree is fetched early because a handler of "renamed" may free this node, and the tree
	// still has to hear of the change.
	if (SceneTree *tree = data.tree; data.inside_tree) {
		const ObjectGuard guard(this);
		emit_signal("renamed");
		if (guard) {
			tree->notify_node_renamed(this);
		}
		tree->notify_tree_changed();
	}
}

void Node::_record_paths() {
	if (data.inside_tree) {
		data.recorded_path = get_path();
		for (Node *child : data.children) {
			child->_record_paths();
		}
	}
}

// Two children can share a name for a moment while one is being renamed, hence the count. The
// pointer is only filled when the count rises to 1.
void Node::_list_child_name(Node *p_child) {
	Namesakes &namesakes = (*data.children_by_name)[p_child->data.name];
	namesakes.only = ++namesakes.count == 1 ? p_child : nullptr;
}

void Node::_unlist_child_name(const Node *p_child) {
	if (!data.children_by_name) {
		return;
	}
	// Looks up the current name, so it has to run before that name changes. After a fall from 2 to
	// 1 it isn't known here which child remains, so the pointer stays null.
	auto *entry = data.children_by_name->find(p_child->data.name);
	if (--entry->value().count == 0) {
		data.children_by_name->erase(entry);
	} else {
		entry->value().only = nullptr;
	}

	// The number in the child's name is free again. How it was put behind the name is a setting.
	String name = p_child->data.name;
	int end = name.length();
	while (end > 0 && is_digit(name[end - 1])) {
		--end;
	}
	// Tries the name without its digits and then also without one character before them:
	// "Sprite_2" leads to "Sprite_" and "Sprite". Forgetting the last number there lets the next
	// search find the gap.
	for (int cut = 0; cut < 2 && end < name.length() && end > cut; ++cut) {
		if (Namesakes *namesakes = data.children_by_name->getptr(name.left(end - cut))) {
			namesakes->last_number = String();
		}
	}
}

// Every change of a name has to go through here once the parent has a map, or the counts would no
// longer fit the children.
void Node::_set_name_raw(const StringName &p_name) {
	if (!data.parent || !data.parent->data.children_by_name) {
		data.name = p_name;
		return;
	}
	data.parent->_unlist_child_name(this);
	data.name = p_name;
	data.parent->_list_child_name(this);
}

bool Node::_is_name_taken(const StringName &p_name, const Node *p_except) const {
	if (data.children_by_name) {
		const Namesakes *namesakes = data.children_by_name->getptr(p_name);
		// The node may be counted under this name itself. A count of 1 is then no conflict, but
		// for a node that is not yet a child it is.
		const bool is_counted = p_except->data.parent == this && p_except->data.name == p_name;
		return namesakes && namesakes->count > int(is_counted);
	}
	for (const Node *child : data.children) {
		if (child != p_except && child->data.name == p_name) {
			return true;
		}
	}
	return false;
}

void Node::_validate_child_name(Node *p_child, bool p_readable) {
	if (p_readable) {
		StringName name = p_child->data.name;
		_make_readable_child_name(p_child, name);
		p_child->_set_name_raw(name);
	} else if (p_child->data.name.empty() || _is_name_taken(p_child->data.name, p_child)) {
		p_child->_set_name_raw("@" + String(p_child->data.name) + "@" + itos(++last_name_number));
	}
}

// The digits plus one; leading zeros stay.
static String _increment_digits(const String &p_digits) {
	// Works on text, so long numbers can't overflow: "19" gives "20", "09" gives "10", and "99"
	// turns into "00" and then "100".
	String digits = p_digits;
	for (int i = digits.length() - 1; i >= 0; --i) {
		if (digits[i] != '9') {
			digits.set(i, digits[i] + 1);
			return digits;
		}
		digits.set(i, '0');
	}
	return "1" + digits;
}

// Finds a free name with a number a person would choose. It only changes r_name and the flag; the
// caller stores the result.
void Node::_make_readable_child_name(Node *p_child, StringName &r_name) const {
	// The flag discards the present name once, so that the child is named after its class.
	if (!r_name.empty() && p_child->data.trans_flag) {
		r_name = StringName();
		p_child->data.trans_flag = false;
	}
	if (r_name.empty()) {
		const String name = p_child->get_class();
		switch (int(ProjectSettings::get_singleton()->get("node/name_casing"))) {
			case 1: r_name = name.left(1).to_lower() + name.right(1); break;
			case 2: r_name = name.camelcase_to_underscore(true); break;
			default: r_name = name; break;
		}
	}
	if (!_is_name_taken(r_name, p_child)) {
		return;
	}

	static const char *const separators[] = { "", " ", "_", "-" };
	const int setting = ProjectSettings::get_singleton()->get("node/name_num_separator");
	const String separator = separators[setting >= 0 && setting < 4 ? setting : 1];
	String base = r_name;
	String digits;
	int digits_start = base.length();
	while (digits_start > 0 && is_digit(base[digits_start - 1])) {
		--digits_start;
	}
	// Digits count as a number only behind the separator. With an underscore, "Sprite_2" splits
	// into "Sprite_" and "2", while "Sprite2" is taken whole and continues as "Sprite2_2".
	if (digits_start < base.length() && base.left(digits_start).ends_with(separator)) {
		digits = base.right(digits_start);
		base = base.left(digits_start);
	} else if (digits_start < base.length() && separator.empty()) {
		digits = base.right(digits_start);
		base = base.left(digits_start);
	}
	StringName attempt = base + digits;
	Namesakes *numbered = digits.empty() && data.children_by_name ? data.children_by_name->getptr(r_name) : nullptr;
	// Continues where the last search for this name ended. If that was "7", the first new attempt
	// is "8", which spares trying 2 to 7 again.
	if (numbered && !numbered->last_number.empty()) {
		digits = numbered->last_number;
		base += separator;
	}
	while (_is_name_taken(attempt, p_child)) {
		if (digits.empty()) {
			digits = "2";
			base += separator;
		} else {
			digits = _increment_digits(digits);
		}
		attempt = base + digits;
	}
	if (numbered) {
		numbered->last_number = digits;
	}
	r_name = attempt;
}

// Joining a group twice has no effect, so a different persistent flag in the second call is
// ignored.
void Node::add_to_group(const StringName &p_identifier, bool p_persistent) {
	FAIL_IF(!p_identifier.operator String().length());
	if (data.grouped.has(p_identifier)) {
		return;
	}
	data.grouped[p_identifier] = GroupData{ p_persistent, data.tree ? data.tree->add_to_group(p_identifier, this) : nullptr };
}

void Node::remove_from_group(const StringName &p_identifier) {
	FAIL_IF(!data.grouped.has(p_identifier));
	// The caller's name may be the key that is erased.
	const StringName name = p_identifier;
	if (data.tree) {
		data.tree->remove_from_group(name, this);
	}
	data.grouped.erase(name);
}

void Node::get_groups(List<GroupInfo> *p_groups) const {
	for (const auto &group : data.grouped) {
		p_groups->push_back({ group.key, group.value.persistent });
	}
}

Array Node::_get_groups() const {
	Array groups;
	for (const auto &group : data.grouped) {
		groups.push_back(group.key);
	}
	return groups;
}

// The old owner is given up first, so a refused new one leaves the node without any. An owner has
// to be above the node.
void Node::set_owner(Node *p_owner) {
	if (data.owner) {
		data.owner->data.owned_nodes.erase(data.owner_entry);
		data.owner_entry = nullptr;
		data.owner = nullptr;
	}
	FAIL_IF(p_owner == this);
	if (!p_owner) {
		return;
	}
	const bool owner_valid = p_owner->is_a_parent_of(this);
	FAIL_IF(!owner_valid);
	_set_owner_nocheck(p_owner);
}

void Node::_set_owner_nocheck(Node *p_owner) {
	if (data.owner == p_owner) {
		return;
	}
	FAIL_IF(data.owner);
	data.owner = p_owner;
	// The list entry is kept so that the node can be erased from its owner's list without a
	// search.
	data.owner_entry = p_owner->data.owned_nodes.push_back(this);
}

void Node::_propagate_owner_check() {
	if (data.owner && !data.owner->is_a_parent_of(this)) {
		set_owner(nullptr);
	}
	for (Node *child : data.children) {
		child->_propagate_owner_check();
	}
}

// With null as p_old it fills in an owner wherever there is none; with null as p_new it clears
// one.
void Node::_propagate_owner_swap(Node *p_old, Node *p_new) {
	if (data.owner == p_old) {
		set_owner(p_new);
	}
	for (Node *child : data.children) {
		child->_propagate_owner_swap(p_old, p_new);
	}
}

void Node::_collect_owned_by(Node *p_owner, List<Node *> *p_list) {
	if (data.owner == p_owner) {
		p_list->push_back(this);
	}
	for (Node *child : data.children) {
		child->_collect_owned_by(p_owner, p_list);
	}
}

void Node::set_editable_instance(Node *p_node, bool p_editable) {
	FAIL_NULL(p_node);
	FAIL_IF(!is_a_parent_of(p_node));
	// The flag is stored in the instance itself, though it is set and asked through a node above
	// it.
	p_node->data.editable_instance = p_editable;
	if (!p_editable) {
		data.display_folded = false;
	}
}

bool Node::is_editable_instance(const Node *p_node) const {
	if (!p_node) {
		return false;
	}
	FAIL_IF_V(!is_a_parent_of(p_node), false);
	return p_node->data.editable_instance;
}

String Node::_get_editor_description() const { return has_meta("_editor_description_") ? get_meta("_editor_description_") : Variant(""); }
