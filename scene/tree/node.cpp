/*
 * Takes subtrees into and out of a scene tree and runs what depends on being there: script
 * callbacks, groups, processing, pausing and deletion. `_set_tree` is the pivot: the subtree
 * leaves its old tree, enters the new one from the top down and then becomes ready from the bottom
 * up. Callbacks on the way may remove or free nodes, so the passes ask an `ObjectGuard`, a
 * `ComingNode` or a `LeavingNode` before they go on, and raise `data.blocked` while they walk over
 * children. What must outlast a callback, such as the tree to notify, is held in locals.
 */
#include "scene/tree/node.h"

#include "core/containers/local_vector.h"
#include "core/engine/os.h"
#include "core/object/object_guard.h"
#include "core/object/shared_lists_lock.h"
#include "core/script/script_debugger.h"
#include "core/text/print_string.h"
#include "core/translation/translation.h"
#include "scene/gui/controls/control.h"
#include "scene/gui/viewport_gui.h"
#include "scene/tree/call_soon.h"
#include "scene/tree/leaving_node.h"
#include "scene/tree/scene_string_names.h"
#include "scene/tree/scene_tree.h"
#include "scene/viewport/viewport.h"

std::atomic<int> Node::orphan_node_count = 0;
constinit thread_local LeavingNode *LeavingNode::innermost = nullptr;
constinit thread_local const Parting *Parting::innermost = nullptr;
constinit thread_local ComingNode *ComingNode::innermost = nullptr;

namespace {

// Keeps a node's children in place while they are walked over.
class BlockChildren {
	// A count, not a flag, since passes nest: the end of an inner one must not unblock children
	// that an outer one still walks over.
	int &blocked;

public:
	explicit BlockChildren(int &r_blocked) : blocked(r_blocked) { ++blocked; }
	~BlockChildren() { --blocked; }
};

const SceneStringNames &names() { return *SceneStringNames::get_singleton(); }

// The list of moved nodes belongs to the tree, and threads may move nodes while the main one moves others.
bool leave_list(SelfList<Node> &r_transform_change) {
	const SharedListsLock lock(false);
	// Asked and removed under one lock, so that of several callers only one learns that the
	// notification was still due.
	const bool was_listed = r_transform_change.in_list();
	r_transform_change.remove_from_list();
	return was_listed;
}

}

Variant::operator Node *() const { return Object::cast_to<Node>(static_cast<Object *>(*this)); }

Node::Node() {
	data.locale_change = TranslationServer::get_locale_changes();
	// Counts nodes outside a tree. `_enter_tree` takes one off, `_exit_tree` puts it back and the
	// destructor takes it off for good: 1, 0, 1, 0 over a life with one stay in a tree.
	++orphan_node_count;
}

Node::~Node() {
	CallsThatWait::forget(this);
	FAIL_IF(data.parent);
	--orphan_node_count;
}

void Node::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_POSTINITIALIZE: data.constructing = false; break;
		case NOTIFICATION_PREDELETE: _leave_everybody(); break;
		case NOTIFICATION_ENTER_TREE: _enter_tree(); break;
		case NOTIFICATION_EXIT_TREE: _exit_tree(); break;
		case NOTIFICATION_READY: _ready(); break;
		case NOTIFICATION_PATH_CHANGED: data.cached_path = NodePath(); break;
		case NOTIFICATION_TRANSLATION_CHANGED: data.locale_change = TranslationServer::get_locale_changes(); break;
		case NOTIFICATION_PROCESS:
		case NOTIFICATION_PHYSICS_PROCESS: {
			ScriptInstance *instance = get_script_instance();
			const bool is_idle = p_what == NOTIFICATION_PROCESS;
			// A script without `_process` may still get here in idle time, because `_ready` turns
			// processing on for one that needs the frame sweep. It gets the sweep instead of the
			// call.
			if (instance && (!is_idle || instance->has_method(names()._process))) {
				const Variant time = is_idle ? get_process_delta_time() : get_physics_process_delta_time();
				const Variant *args[] = { &time };
				instance->call_multilevel(is_idle ? names()._process : names()._physics_process, args, 1);
			} else if (instance && instance->needs_frame_sweep()) {
				instance->run_frame_sweep();
			}
		} break;
	}
}

void Node::_enter_tree() {
	FAIL_IF(!get_viewport());
	FAIL_IF(!get_tree());
	// Parents enter first, so the parent's source is up to date here. If everything up to the root
	// inherits, it stays null.
	data.pause_source = data.pause_mode != PAUSE_MODE_INHERIT ? this : data.parent ? data.parent->data.pause_source : nullptr;
	_set_input_groups(true);
	++data.tree->node_count;
	--orphan_node_count;
	if (ScriptDebugger::get_singleton() && !data.filename.empty()) {
		data.tree->_add_live_instance(this);
	}
	CallsThatWait::send(this);
	// Queued while outside, the node went to the singleton's queue; now it is queued with the tree
	// it has entered.
	if (unlikely(is_queued_for_deletion())) {
		queue_free();
	}
}

void Node::_exit_tree() {
	// The exit notification runs in reverse, so this class comes after the derived ones. From here
	// on `is_in_classes_below` no longer counts this node.
	LeavingNode::finish_classes(this);
	FAIL_IF(!get_viewport());
	FAIL_IF(!get_tree());
	if (ScriptDebugger::get_singleton() && !data.filename.empty()) {
		data.tree->_remove_live_instance(this);
	}
	--data.tree->node_count;
	++orphan_node_count;
	// Needs `data.viewport` for the group names, which is why `_propagate_exit_tree` clears the
	// viewport only after this notification.
	_set_input_groups(false);
	data.pause_source = nullptr;
	data.cached_path = NodePath();
}

void Node::_ready() {
	// A script that the calls below put in place of this one starts with its own callbacks.
	ScriptInstance *instance = get_script_instance();
	if (!instance) {
		return;
	}
	// Having the method is enough to be switched on for it. This comes before the script's
	// `_ready`, which can therefore switch it off again.
	if (instance->has_method(names()._input)) {
		set_process_input(true);
	}
	if (instance->has_method(names()._unhandled_input)) {
		set_process_unhandled_input(true);
	}
	if (instance->has_method(names()._unhandled_key_input)) {
		set_process_unhandled_key_input(true);
	}
	if (instance->has_method(names()._process) || instance->needs_frame_sweep()) {
		set_process(true);
	}
	if (instance->has_method(names()._physics_process)) {
		set_physics_process(true);
	}
	instance->call_multilevel_reversed(names()._ready, nullptr, 0);
}

void Node::_set_tree(SceneTree *p_tree) {
	SceneTree *left = nullptr;
	if (data.tree) {
		left = data.tree;
		_propagate_exit_tree();
	}
	data.tree = p_tree;
	if (p_tree) {
		const ObjectGuard guard(this);
		_propagate_enter_tree();
		// If the parent hasn't had its ready pass yet, that pass will reach this node as well. So
		// a child added in the parent's `_enter_tree` waits for its siblings, while one added in
		// the parent's `_ready` becomes ready at once.
		if (guard && data.inside_tree && (!data.parent || data.parent->data.ready_propagated)) {
			_propagate_ready();
		}
	}
	// Only locals from here on, as a handler may have freed this node.
	if (left) {
		left->notify_tree_changed();
	}
	if (p_tree) {
		p_tree->notify_tree_changed();
	}
}

void Node::_propagate_enter_tree() {
	if (data.parent) {
		data.tree = data.parent->data.tree;
		data.depth = data.parent->data.depth + 1;
	} else {
		data.depth = 1;
	}
	// A viewport is its own; other nodes share the nearest one above them.
	data.viewport = cast_to<Viewport>(this);
	if (!data.viewport && data.parent) {
		data.viewport = data.parent->data.viewport;
	}
	data.inside_tree = true;
	for (auto &group : data.grouped) {
		// Groups joined outside have no record yet; they get the tree's before the first handler
		// runs.
		group.value.group = data.tree->add_to_group(group.key, this);
	}

	// `data.inside_tree` would not do for the checks below: if a handler takes the node out and
	// puts it back, it is true again, but the second entry has already sent the whole welcome.
	// `is_there` stays false then, and as it lives on the stack it can be asked even when the node
	// is gone.
	const ComingNode coming(this, ComingNode::TREE);
	SceneTree *tree = data.tree;
	notification(NOTIFICATION_ENTER_TREE);
	if (coming.is_there() && get_script_instance()) {
		get_script_instance()->call_multilevel_reversed(names()._enter_tree, nullptr, 0);
	}
	if (coming.is_there()) {
		emit_signal(names().tree_entered);
	}
	if (coming.is_there()) {
		tree->notify_node_added(this);
	}
	if (!coming.is_there()) {
		return;
	}
	const BlockChildren block(data.blocked);
	for (int i = 0; i < data.children.size() && coming.is_there(); ++i) {
		// Passes over children that came in by themselves while the handlers above ran, and one
		// that is just being removed.
		if (!data.children[i]->data.inside_tree && !Parting::is_leaving(data.children[i])) {
			data.children[i]->_propagate_enter_tree();
		}
	}
}

void Node::_propagate_ready() {
	data.ready_propagated = true;
	{
		const BlockChildren block(data.blocked);
		for (int i = 0; i < data.children.size() && data.inside_tree; ++i) {
			data.children[i]->_propagate_ready();
		}
	}
	if (!data.inside_tree) {
		return;
	}
	const ObjectGuard guard(this);
	_catch_up_with_locale();
	if (!guard || !data.inside_tree) {
		return;
	}
	notification(NOTIFICATION_POST_ENTER_TREE);
	// POST_ENTER_TREE comes with each entry, READY only while it is pending, so a node that leaves
	// and returns gets no second one without `request_ready`.
	if (!guard || !data.inside_tree || !data.ready_pending) {
		return;
	}
	// Cleared before the handlers run, so that a `request_ready` made in `_ready` counts for the
	// next entry.
	data.ready_pending = false;
	notification(NOTIFICATION_READY);
	if (guard) {
		emit_signal(names().ready);
	}
}

// The tree tells only those inside of a new language.
void Node::_catch_up_with_locale() {
	if (data.locale_change == TranslationServer::get_locale_changes()) {
		return;
	}
	const ObjectGuard guard(this);
	if (data.ready_pending) {
		// The script has nothing yet that it could translate.
		notification_by_class(NOTIFICATION_TRANSLATION_CHANGED, false);
	} else {
		notification(NOTIFICATION_TRANSLATION_CHANGED);
	}
}

void Node::_propagate_exit_tree() {
	{
		const BlockChildren block(data.blocked);
		for (int i = data.children.size() - 1; i >= 0; --i) {
			data.children[i]->_propagate_exit_tree();
		}
	}
	// Handlers of the children may have taken this node out already.
	if (!data.inside_tree) {
		return;
	}
	// Say the script's `_exit_tree` removes the parent. That brings a nested pass here, which
	// starts at SCRIPT, skips the script and does all the other steps. Back in this pass the node
	// is outside, so each `begin` refuses and the check below returns.
	LeavingNode leaving(this);
	if (leaving.begin(LeavingNode::SCRIPT) && get_script_instance()) {
		get_script_instance()->call_multilevel(names()._exit_tree, nullptr, 0);
	}
	if (leaving.begin(LeavingNode::SIGNAL)) {
		emit_signal(names().tree_exiting);
	}
	if (leaving.begin(LeavingNode::CLASSES)) {
		notification(NOTIFICATION_EXIT_TREE, true);
	}
	if (leaving.begin(LeavingNode::TREE)) {
		data.tree->notify_node_removed(this);
	}
	if (!data.inside_tree) {
		return;
	}
	for (auto &group : data.grouped) {
		if (data.tree) {
			data.tree->remove_from_group(group.key, this);
		}
		group.value.group = nullptr;
	}
	// The list belongs to the tree, so the entry has to go before the node forgets which tree that
	// was.
	leave_list(transform_change);
	Viewport *viewport = std::exchange(data.viewport, nullptr);
	data.inside_tree = false;
	// Makes children that are added outside wait for the ready pass of the next entry.
	data.ready_propagated = false;
	SceneTree *tree = std::exchange(data.tree, nullptr);
	data.depth = -1;
	// Tells entry passes of this node that are still running further up the stack to stop.
	ComingNode::take_away(this, ComingNode::TREE);
	// A handler that still found the control inside could give it the focus.
	if (Control *control = cast_to<Control>(this)) {
		viewport->get_gui()._gui_remove_control(control);
	}
	// A handler that still found the node inside could add it to groups of the tree.
	tree->notify_tree_changed();
}

void Node::_queue_transform_change() {
	const SharedListsLock lock(false);
	// However often the node moves before the tree sends the notification, it is listed once and
	// hears of it once.
	if (!transform_change.in_list()) {
		data.tree->transform_changes.add(&transform_change);
	}
}

void Node::_send_transform_change() {
	// Taking the entry off first keeps the tree from sending the same change again later.
	if (leave_list(transform_change)) {
		notification(NOTIFICATION_TRANSFORM_CHANGED);
	}
}

void Node::_propagate_after_exit_tree() {
	{
		const BlockChildren block(data.blocked);
		for (int i = 0; i < data.children.size(); ++i) {
			data.children[i]->_propagate_after_exit_tree();
		}
	}
	// Children report before their parent, and the block on this node's children is lifted by now.
	emit_signal(names().tree_exited);
}

SceneTree *Node::get_tree() const {
	FAIL_IF_V(!data.tree, nullptr);
	return data.tree;
}

void Node::queue_free() {
	// Outside a tree there is none of its own to ask, so the singleton's queue takes the node.
	SceneTree *tree = data.inside_tree ? data.tree : SceneTree::get_singleton();
	FAIL_NULL(tree, "Can't queue a node for deletion without a scene tree. Use free() instead.");
	tree->queue_delete(this);
}

void Node::propagate_notification(int p_notification) {
	const BlockChildren block(data.blocked);
	notification(p_notification);
	for (int i = 0; i < data.children.size(); ++i) {
		data.children[i]->propagate_notification(p_notification);
	}
}

void Node::propagate_call(const StringName &p_method, const Array &p_args, bool p_parent_first) {
	// Covers the node's own call too: the method can't add or remove children of this node
	// directly and has to defer that.
	const BlockChildren block(data.blocked);
	if (p_parent_first && has_method(p_method)) {
		callv(p_method, p_args);
	}
	for (int i = 0; i < data.children.size(); ++i) {
		data.children[i]->propagate_call(p_method, p_args, p_parent_first);
	}
	if (!p_parent_first && has_method(p_method)) {
		callv(p_method, p_args);
	}
}

void Node::print_tree() const { _print_tree(this); }

void Node::_print_tree(const Node *p_from) const {
	print_line(p_from->get_path_to(this));
	for (const Node *child : data.children) {
		child->_print_tree(p_from);
	}
}

void Node::print_tree_pretty() const { _print_tree_pretty("", true); }

void Node::_print_tree_pretty(const String &p_prefix, bool p_last) const {
	print_line(p_prefix + String(p_last ? u" ┖╴" : u" ┠╴") + String(data.name));
	// Three characters per level: a bar below a node that has later siblings, blanks below the
	// last one, so that lines run down only to where a sibling follows.
	const String prefix = p_prefix + String(p_last ? u"   " : u" ┃ ");
	for (int i = 0; i < data.children.size(); ++i) {
		data.children[i]->_print_tree_pretty(prefix, i == data.children.size() - 1);
	}
}

void Node::print_stray_nodes() const {
	// Only the ids are taken under the database's lock.
	static thread_local Vector<ObjectID> *ids = nullptr;
	Vector<ObjectID> found;
	// The lambda captures nothing and finds the list through this pointer, which is per thread so
	// that two callers don't mix their lists.
	ids = &found;
	ObjectDB::debug_objects([](Object *p_object) {
		const Node *node = cast_to<Node>(p_object);
		if (node && !node->data.inside_tree) {
			ids->push_back(node->get_instance_id());
		}
	});
	for (const ObjectID id : found) {
		// Looked up anew, as the node may have been freed since the lock was released.
		const Node *node = cast_to<Node>(ObjectDB::get_instance(id));
		if (!node) {
			continue;
		}
		const Node *top = node;
		while (top->data.parent) {
			top = top->data.parent;
		}
		const String path = top == node ? String(node->data.name) : String(top->data.name) + "/" + String(top->get_path_to(node));
		print_line(itos(int64_t(id)) + " - Stray Node: " + path + " (Type: " + node->get_class() + ")");
	}
}

void Node::_set_process_group(bool &r_flag, bool p_enable, const StringName &p_group) {
	// Keeps flag and membership in step by acting on changes only. These names are the same
	// everywhere, so a node outside joins as well, and the tree gets to know of it on entry.
	if (r_flag == p_enable) {
		return;
	}
	r_flag = p_enable;
	if (p_enable) {
		add_to_group(p_group);
	} else {
		remove_from_group(p_group);
	}
}

void Node::set_process(bool p_enable) { _set_process_group(data.idle_process, p_enable, names().idle_process); }

void Node::set_physics_process(bool p_enable) { _set_process_group(data.physics_process, p_enable, names().physics_process); }

void Node::set_process_internal(bool p_enable) { _set_process_group(data.idle_process_internal, p_enable, names().idle_process_internal); }

void Node::set_physics_process_internal(bool p_enable) {
	_set_process_group(data.physics_process_internal, p_enable, names().physics_process_internal);
}

// Each viewport has input groups of its own, named with its id.
void Node::_set_input_group(bool &r_flag, bool p_enable, const char *p_group) {
	if (r_flag == p_enable) {
		return;
	}
	r_flag = p_enable;
	// Outside there is no viewport to name the group after. Only the flag is kept then, and
	// `_enter_tree` joins by it. With a viewport id of 1234 the group for input is
	// "_vp_input1234".
	if (data.inside_tree) {
		const StringName group = p_group + uitos(data.viewport->get_instance_id());
		if (p_enable) {
			add_to_group(group);
		} else {
			remove_from_group(group);
		}
	}
}

void Node::_set_input_groups(bool p_member) {
	const struct {
		bool is_wanted;
		const char *group;
	} groups[] = {
		{ data.input, "_vp_input" },
		{ data.unhandled_input, "_vp_unhandled_input" },
		{ data.unhandled_key_input, "_vp_unhandled_key_input" },
	};
	for (const auto &group : groups) {
		if (!group.is_wanted) {
			continue;
		}
		const StringName name = group.group + uitos(data.viewport->get_instance_id());
		// Asks before leaving, because the node may have left the group through
		// `remove_from_group` while its flag stayed on.
		if (p_member) {
			add_to_group(name);
		} else if (is_in_group(name)) {
			remove_from_group(name);
		}
	}
}

void Node::set_process_input(bool p_enable) { _set_input_group(data.input, p_enable, "_vp_input"); }

void Node::set_process_unhandled_input(bool p_enable) { _set_input_group(data.unhandled_input, p_enable, "_vp_unhandled_input"); }

void Node::set_process_unhandled_key_input(bool p_enable) {
	_set_input_group(data.unhandled_key_input, p_enable, "_vp_unhandled_key_input");
}

bool Node::is_processing_notification(int p_what) const {
	switch (p_what) {
		case NOTIFICATION_PHYSICS_PROCESS: return data.physics_process;
		case NOTIFICATION_PROCESS: return data.idle_process;
		case NOTIFICATION_INTERNAL_PROCESS: return data.idle_process_internal;
		case NOTIFICATION_INTERNAL_PHYSICS_PROCESS: return data.physics_process_internal;
	}
	// Notifications without a switch of their own count as wanted.
	return true;
}

void Node::set_process_priority(int p_priority) {
	data.process_priority = p_priority;
	if (!data.tree) {
		return;
	}
	// The order within these groups depends on the priority, so each one the node is in has to be
	// sorted again.
	if (data.idle_process) {
		data.tree->mark_group_dirty(names().idle_process);
	}
	if (data.idle_process_internal) {
		data.tree->mark_group_dirty(names().idle_process_internal);
	}
	if (data.physics_process) {
		data.tree->mark_group_dirty(names().physics_process);
	}
	if (data.physics_process_internal) {
		data.tree->mark_group_dirty(names().physics_process_internal);
	}
}

float Node::get_process_delta_time() const { return data.tree ? data.tree->get_idle_process_time() : 0; }

float Node::get_physics_process_delta_time() const { return data.tree ? data.tree->get_physics_process_time() : 0; }

void Node::set_pause_mode(PauseMode p_mode) {
	if (data.pause_mode == p_mode) {
		return;
	}
	const bool could_process = data.inside_tree && can_process();
	const bool did_inherit = data.pause_mode == PAUSE_MODE_INHERIT;
	data.pause_mode = p_mode;
	if (!data.inside_tree) {
		return;
	}
	// Followers hold a pointer to the source, not a copy of its mode. From STOP to PROCESS the
	// pointer stays right and nothing is passed on; only a change from or to INHERIT gives them
	// another source.
	if (did_inherit != (p_mode == PAUSE_MODE_INHERIT)) {
		Node *source = p_mode != PAUSE_MODE_INHERIT ? this : data.parent ? data.parent->data.pause_source : nullptr;
		data.pause_source = source;
		for (Node *child : data.children) {
			child->_propagate_pause_source(source);
		}
	}
	// Compares the outcome, not the mode: while the tree isn't paused both are true and nobody is
	// told.
	if (can_process() != could_process) {
		_tell_classes_of_pause(could_process ? NOTIFICATION_PAUSED : NOTIFICATION_UNPAUSED);
	}
}

// Sounds and particles stop and go on by that, here and in all that follows this node. Scripts hear of the tree's pause only.
void Node::_tell_classes_of_pause(int p_what) {
	LocalVector<ObjectID> followers;
	followers.push_back(get_instance_id());
	// The list grows as it is walked. A node's followers are noted before it is notified, and as
	// ids, so handlers may free or move any of them.
	for (uint32_t i = 0; i < followers.size(); ++i) {
		Node *node = cast_to<Node>(ObjectDB::get_instance(followers[i]));
		if (!node || !node->data.inside_tree) {
			continue;
		}
		for (const Node *child : node->data.children) {
			if (child->data.pause_mode == PAUSE_MODE_INHERIT) {
				followers.push_back(child->get_instance_id());
			}
		}
		const ObjectGuard guard(node);
		node->notification_by_class(p_what, false);
	}
}

void Node::_propagate_pause_source(Node *p_source) {
	// A node with a mode of its own is the source for what lies below it, so the walk ends here.
	if (data.pause_mode != PAUSE_MODE_INHERIT) {
		return;
	}
	data.pause_source = p_source;
	for (Node *child : data.children) {
		child->_propagate_pause_source(p_source);
	}
}

bool Node::can_process() const {
	FAIL_IF_V(!is_inside_tree(), false);
	if (!data.tree->is_paused()) {
		return true;
	}
	const Node *source = data.pause_mode == PAUSE_MODE_INHERIT ? data.pause_source : this;
	// With no source up to the root, a paused tree stops the node, just as STOP would.
	return source && source->data.pause_mode != PAUSE_MODE_STOP;
}

void Node::hvk_set_function_property_enable(bool p_enable) {
	// Handlers of what changes may add and remove children, and free this node.
	const ObjectGuard guard(this);
	const auto tell_children = [&] {
		for (int i = 0; guard && i < data.children.size(); ++i) {
			data.children[i]->hvk_set_function_property_enable(p_enable);
		}
	};
	const uint32_t functions = get_switched_functions();
	// What comes back with the switch is how things were before it was off.
	const bool is_turned_off = !p_enable && data.function_property;
	if (!p_enable) {
		// Off goes from the children up and on from this node down, so the two orders mirror each
		// other.
		tell_children();
		if (!guard) {
			return;
		}
		if (functions & SWITCHES_PLAYING) {
			data.old_playing = is_turned_off ? bool(get("playing")) : data.old_playing;
			// A player that is switched off already ignores this.
			call("_set_playing", false);
		}
	}
	data.function_property = p_enable;
	if (functions & SWITCHES_VISIBLE) {
		if (is_turned_off) {
			data.old_visible = get("visible");
		}
		// Never shows a node that was hidden before: with `old_visible` false it stays hidden when
		// switched on.
		call("set_visible", p_enable && data.old_visible);
	}
	if (guard && functions & SWITCHES_COLLISION) {
		if (is_turned_off) {
			data.old_collision = get("disabled");
		}
		// The flag is the reverse of visible: off always disables the shape, on gives back the old
		// value, so a shape that was disabled before remains so.
		call("set_disabled", !p_enable || data.old_collision);
	}
	if (guard && p_enable) {
		if (functions & SWITCHES_PLAYING) {
			call("_set_playing", data.old_playing);
		}
		tell_children();
	}
}
