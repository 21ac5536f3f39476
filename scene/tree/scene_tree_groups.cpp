// Groups, calls to groups, and what scripts see of the tree.
#include "core/containers/sort_array.h"
#include "core/input/input_event.h"
#include "core/object/call_up_to_null.h"
#include "core/object/class_db.h"
#include "core/object/message_queue.h"
#include "scene/scenes/packed_scene.h"
#include "scene/tree/scene_string_names.h"
#include "scene/tree/scene_tree.h"

// What follows is left out.
static constexpr int MAX_GROUP_CALL_ARGS = 5;

// The first node creates the group. The returned pointer leads into `group_map` and is good until
// the last node leaves, when `remove_from_group` erases the entry.
SceneTree::Group *SceneTree::add_to_group(const StringName &p_group, Node *p_node) {
	Group &group = group_map[p_group];
	// Asks the node's own record instead of searching the group. An entry whose `group` is still
	// null doesn't count as membership, so such a node is added.
	const auto *membership = p_node->data.grouped.find(p_group);
	FAIL_IF_V(membership && membership->value().group, &group, "Already in group: " + p_group + ".");
	group.nodes.push_back(p_node);
	// The node was put at the end, wherever it is in the tree. Sorting waits for the next use, so
	// a hundred nodes that join in a row cost one sort.
	group.order_dirty = true;
	return &group;
}

void SceneTree::remove_from_group(const StringName &p_group, Node *p_node) {
	Map<StringName, Group>::Element *E = group_map.find(p_group);
	FAIL_IF(!E);
	// Nodes mostly leave in the order in which they came, or the other way round.
	Vector<Node *> &nodes = E->value().nodes;
	// Searches from both ends towards the middle: with five nodes it compares 4 and 0, then 3 and
	// 1, then 2. The others keep their order, so the group needn't be marked dirty. A node that
	// isn't found changes nothing.
	for (int first = 0, last = nodes.size() - 1; first <= last; ++first, --last) {
		if (nodes[last] == p_node || nodes[first] == p_node) {
			nodes.remove(nodes[last] == p_node ? last : first);
			break;
		}
	}
	// `has_group` looks just for the entry, so an empty group must not stay behind. `nodes` refers
	// into the entry and is dead after this.
	if (nodes.empty()) {
		group_map.erase(E);
	}
}

// A group that doesn't exist is passed over silently, whereas `remove_from_group` reports it.
void SceneTree::mark_group_dirty(const StringName &p_group) {
	if (Map<StringName, Group>::Element *E = group_map.find(p_group)) {
		E->value().order_dirty = true;
	}
}

void SceneTree::_refresh_group_order(Group &r_group, bool p_use_priority) {
	if (!r_group.order_dirty || r_group.nodes.empty()) {
		return;
	}
	if (p_use_priority) {
		r_group.nodes.sort_custom<Node::ComparatorWithPriority>();
	} else {
		r_group.nodes.sort_custom<Node::Comparator>();
	}
	r_group.order_dirty = false;
}

// The common way to the nodes for calls, notifications, properties and input. Visits run foreign
// code that may add, remove or free nodes and start walks of their own. So the walk goes over a
// copy of the list: who joins meanwhile waits for the next walk, and who leaves the tree is passed
// over by `call_skip`. A group that doesn't exist is simply not visited.
template <typename Visit>
void SceneTree::_walk_group(const StringName &p_group, bool p_reverse, bool p_use_priority, Visit p_visit) {
	Map<StringName, Group>::Element *E = group_map.find(p_group);
	if (!E) {
		return;
	}
	// Has to come before the copy, which would otherwise keep the old order.
	_refresh_group_order(E->value(), p_use_priority);
	// Shares the group's storage until the group changes.
	const Vector<Node *> nodes = E->value().nodes;
	// Counts nested walks, too: a visit that walks another group raises it from 1 to 2.
	++call_lock;
	for (int i = 0; i < nodes.size(); ++i) {
		Node *node = nodes[p_reverse ? nodes.size() - 1 - i : i];
		// A node in the copy may be gone by now, so its pointer is looked up here before anything
		// follows it. Testing for an empty set first spares the lookup in the usual case.
		if ((call_skip.empty() || !call_skip.has(node)) && !p_visit(node)) {
			break;
		}
	}
	// Only the outermost walk clears the set. If an inner one did, going from 2 to 1, the outer
	// one could still visit nodes that have left. Breaking off the loop leads here as well, so the
	// count stays balanced.
	if (--call_lock == 0) {
		call_skip.clear();
	}
}

void SceneTree::call_group_flags(uint32_t p_call_flags, const StringName &p_group, const StringName &p_function, const Variant &p1,
		const Variant &p2, const Variant &p3, const Variant &p4, const Variant &p5) {
	// Pointers to the parameters, good until this returns. Where a unique call has to wait,
	// `_call_group_with` copies the values.
	const Variant *args[] = { &p1, &p2, &p3, &p4, &p5 };
	_call_group_with(p_call_flags, p_group, p_function, args, count_arguments(args, 5));
}

void SceneTree::_call_group_with(
		uint32_t p_call_flags, const StringName &p_group, const StringName &p_method, const Variant **p_args, int p_argcount) {
	// GROUP_CALL_REALTIME wins over GROUP_CALL_UNIQUE: flags 4 store the call for the flush, flags
	// 6 run it at once.
	if ((p_call_flags & GROUP_CALL_UNIQUE) && !(p_call_flags & GROUP_CALL_REALTIME)) {
		// Nothing is stored for a group without nodes, even if some join before the flush.
		if (!has_group(p_group)) {
			return;
		}
		// What a unique call adds to a canvas takes its place there, too. That asks for nothing more.
		if (p_method != SceneStringNames::get_singleton()->_toplevel_raise_self) {
			// Two methods that ask for each other would otherwise refill the map forever, and the
			// loop in `_flush_unique_group_calls` would never end.
			FAIL_IF(ugc_locked);
		}
		const UGCall call{ p_group, p_method };
		// Group and method make the key, not the arguments, so the first request wins: asked for
		// with 1 and then with 2, the method runs once, with 1.
		if (!unique_group_calls.has(call)) {
			Vector<Variant> &kept = unique_group_calls[call];
			for (int i = 0; i < p_argcount; ++i) {
				kept.push_back(*p_args[i]);
			}
		}
		return;
	}
	_walk_group(p_group, p_call_flags & GROUP_CALL_REVERSE, false, [&](Node *p_node) {
		// GROUP_CALL_ALL_LEVELS matters only together with GROUP_CALL_REALTIME: flags 10 call
		// every level at once, while 8 alone is queued as 0 is.
		if (!(p_call_flags & GROUP_CALL_REALTIME)) {
			// Queued by ID rather than by pointer, since the node may be freed before the queue is
			// flushed.
			MessageQueue::get_singleton()->push_call_up_to_null(p_node->get_instance_id(), p_method, p_args, p_argcount);
		} else if (p_call_flags & GROUP_CALL_ALL_LEVELS) {
			// The count is cut at this point, whereas the two other ways pass it whole to calls
			// that deal with nulls themselves.
			p_node->call_multilevel(p_method, p_args, count_arguments(p_args, p_argcount));
		} else {
			Variant::CallError error;
			// Nobody reads the error, so a node without the method doesn't keep the rest from
			// being called.
			call_up_to_null(p_node, p_method, p_args, p_argcount, error);
		}
		return true;
	});
}

// Of the flags, only GROUP_CALL_REVERSE and GROUP_CALL_REALTIME count here. With 0, each node's
// notification goes through the message queue.
void SceneTree::notify_group_flags(uint32_t p_call_flags, const StringName &p_group, int p_notification) {
	_walk_group(p_group, p_call_flags & GROUP_CALL_REVERSE, false, [&](Node *p_node) {
		if (p_call_flags & GROUP_CALL_REALTIME) {
			p_node->notification(p_notification);
		} else {
			MessageQueue::get_singleton()->push_notification(p_node->get_instance_id(), p_notification);
		}
		return true;
	});
}

void SceneTree::set_group_flags(uint32_t p_call_flags, const StringName &p_group, const String &p_name, const Variant &p_value) {
	// Converted once for the whole group instead of once for each node.
	const StringName name = p_name;
	_walk_group(p_group, p_call_flags & GROUP_CALL_REVERSE, false, [&](Node *p_node) {
		if (p_call_flags & GROUP_CALL_REALTIME) {
			p_node->set(name, p_value);
		} else {
			MessageQueue::get_singleton()->push_set(p_node->get_instance_id(), name, p_value);
		}
		return true;
	});
}

// Returns a copy in tree order, which the caller may go through while the group changes. An
// unknown group gives an empty array.
Array SceneTree::get_nodes_in_group(const StringName &p_group) {
	Array nodes;
	if (Map<StringName, Group>::Element *E = group_map.find(p_group)) {
		_refresh_group_order(E->value());
		for (Node *node : E->value().nodes) {
			nodes.push_back(node);
		}
	}
	return nodes;
}

// Appends to the list, so what it held before stays in front.
void SceneTree::get_nodes_in_group(const StringName &p_group, List<Node *> *p_list) {
	if (Map<StringName, Group>::Element *E = group_map.find(p_group)) {
		_refresh_group_order(E->value());
		for (Node *node : E->value().nodes) {
			p_list->push_back(node);
		}
	}
}

// Nodes are notified directly, in the order that takes their priority into account. Both
// conditions are tested when a node's turn comes, so one that an earlier node has just stopped is
// left out of this very step.
void SceneTree::_notify_process_group(const StringName &p_group, int p_notification) {
	_walk_group(p_group, false, true, [&](Node *p_node) {
		if (p_node->can_process() && p_node->is_processing_notification(p_notification)) {
			p_node->notification(p_notification);
		}
		return true;
	});
}

// Goes through the tree backwards, so later nodes get the event before earlier ones.
// `input_handled` isn't reset here: if it is set at the start, no node hears of the event.
void SceneTree::_call_input_pause(const StringName &p_group, const StringName &p_method, const Ref<InputEvent> &p_input) {
	const Variant event = p_input;
	const Variant *args[] = { &event };
	_walk_group(p_group, true, false, [&](Node *p_node) {
		// Tested before each node, so that a call to `set_input_as_handled` in one keeps the event
		// from the next.
		if (input_handled) {
			return false;
		}
		if (p_node->can_process()) {
			p_node->call_multilevel(p_method, args, 1);
		}
		return true;
	});
}

// Calls at once, so the viewports have been told when this returns.
void SceneTree::_call_viewports(const StringName &p_method, const Variant &p_arg) {
	call_group_flags(GROUP_CALL_REALTIME, SceneStringNames::get_singleton()->_viewports, p_method, p_arg);
}

// Takes the front entry anew in each round instead of iterating, so a call that is added during
// the flush still runs in it, after those that were waiting.
void SceneTree::_flush_unique_group_calls() {
	// A method that is called below may send an input event, which comes here, too. The loop goes on with what is left.
	if (ugc_locked) {
		return;
	}
	ugc_locked = true;
	while (auto *E = unique_group_calls.front()) {
		const Vector<Variant> &kept = E->value();
		// Large enough because everything that leads to `_call_group_with` passes at most
		// MAX_GROUP_CALL_ARGS arguments. Whoever adds another caller must keep to that.
		const Variant *args[MAX_GROUP_CALL_ARGS];
		for (int i = 0; i < kept.size(); ++i) {
			args[i] = &kept[i];
		}
		_call_group_with(GROUP_CALL_REALTIME, E->key().group_name, E->key().method_name, args, kept.size());
		// Comes after the call because `args` points into this entry.
		unique_group_calls.erase(E);
	}
	ugc_locked = false;
}

// Scripts pass flags, group and method, then the method's own arguments. Wrong ones are reported
// here and give null; `r_error` stays CALL_OK, so the script's call itself doesn't count as
// failed.
Variant SceneTree::_call_group_flags(const Variant **p_args, int p_argcount, Variant::CallError &r_error) {
	r_error.error = Variant::CallError::CALL_OK;
	FAIL_IF_V(p_argcount < 3, Variant());
	FAIL_IF_V(!p_args[0]->is_num(), Variant());
	FAIL_IF_V(p_args[1]->get_type() != Variant::STRING, Variant());
	FAIL_IF_V(p_args[2]->get_type() != Variant::STRING, Variant());
	// With ten arguments, 10 - 3 = 7 are left for the method, and the first five of them are
	// passed on.
	_call_group_with(int(*p_args[0]), *p_args[1], *p_args[2], p_args + 3, MIN(p_argcount - 3, MAX_GROUP_CALL_ARGS));
	return Variant();
}

// Like `_call_group_flags` but without flags, so these calls always go through the message queue.
// Here the method's arguments start at the third.
Variant SceneTree::_call_group(const Variant **p_args, int p_argcount, Variant::CallError &r_error) {
	r_error.error = Variant::CallError::CALL_OK;
	FAIL_IF_V(p_argcount < 2, Variant());
	FAIL_IF_V(p_args[0]->get_type() != Variant::STRING, Variant());
	FAIL_IF_V(p_args[1]->get_type() != Variant::STRING, Variant());
	_call_group_with(GROUP_CALL_DEFAULT, *p_args[0], *p_args[1], p_args + 2, MIN(p_argcount - 2, MAX_GROUP_CALL_ARGS));
	return Variant();
}

// Whether a timer runs on during a pause isn't bound here; scripts decide that in `create_timer`.
void SceneTreeTimer::_bind_methods() {
	ClassDB::bind_method({ "set_time_left", "time" }, &SceneTreeTimer::set_time_left);
	ClassDB::bind_method({ "get_time_left" }, &SceneTreeTimer::get_time_left);
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "time_left"), "set_time_left", "get_time_left");
	BIND_SIGNAL(MethodInfo("timeout"));
}

void SceneTree::_bind_methods() {
	ClassDB::bind_method({ "get_root" }, &SceneTree::get_root);
	ClassDB::bind_method({ "has_group", "name" }, &SceneTree::has_group);
	ClassDB::bind_method({ "set_auto_accept_quit", "enabled" }, &SceneTree::set_auto_accept_quit);
	ClassDB::bind_method({ "set_quit_on_go_back", "enabled" }, &SceneTree::set_quit_on_go_back);
	ClassDB::bind_method({ "set_debug_collisions_hint", "enable" }, &SceneTree::set_debug_collisions_hint);
	ClassDB::bind_method({ "is_debugging_collisions_hint" }, &SceneTree::is_debugging_collisions_hint);
	ClassDB::bind_method({ "set_debug_navigation_hint", "enable" }, &SceneTree::set_debug_navigation_hint);
	ClassDB::bind_method({ "is_debugging_navigation_hint" }, &SceneTree::is_debugging_navigation_hint);
	ClassDB::bind_method({ "set_edited_scene_root", "scene" }, &SceneTree::set_edited_scene_root);
	ClassDB::bind_method({ "get_edited_scene_root" }, &SceneTree::get_edited_scene_root);
	ClassDB::bind_method({ "set_pause", "enable" }, &SceneTree::set_pause);
	ClassDB::bind_method({ "is_paused" }, &SceneTree::is_paused);
	ClassDB::bind_method({ "set_input_as_handled" }, &SceneTree::set_input_as_handled);
	ClassDB::bind_method({ "is_input_handled" }, &SceneTree::is_input_handled);
	// The values after the method pointer are defaults for the last arguments. They repeat those
	// of the C++ declaration, so the two must be changed together.
	ClassDB::bind_method({ "create_timer", "time_sec", "pause_mode_process" }, &SceneTree::create_timer, true);
	ClassDB::bind_method({ "get_node_count" }, &SceneTree::get_node_count);
	ClassDB::bind_method({ "get_frame" }, &SceneTree::get_frame);
	ClassDB::bind_method({ "quit", "exit_code" }, &SceneTree::quit, -1);
	ClassDB::bind_method({ "set_screen_stretch", "mode", "aspect", "minsize", "shrink" }, &SceneTree::set_screen_stretch, 1);
	ClassDB::bind_method({ "queue_delete", "obj" }, &SceneTree::queue_delete);
	// Describes the fixed arguments of the two variadic calls; `_call_group_flags` and
	// `_call_group` check them on their own.
	const PropertyInfo flags_arg(Variant::INT, "flags"), group_arg(Variant::STRING, "group"), method_arg(Variant::STRING, "method");
	ClassDB::bind_vararg_method(METHOD_FLAGS_DEFAULT, "call_group_flags", &SceneTree::_call_group_flags,
			MethodInfo("call_group_flags", flags_arg, group_arg, method_arg));
	ClassDB::bind_method({ "notify_group_flags", "call_flags", "group", "notification" }, &SceneTree::notify_group_flags);
	ClassDB::bind_method({ "set_group_flags", "call_flags", "group", "property", "value" }, &SceneTree::set_group_flags);
	ClassDB::bind_vararg_method(
			METHOD_FLAGS_DEFAULT, "call_group", &SceneTree::_call_group, MethodInfo("call_group", group_arg, method_arg));
	ClassDB::bind_method({ "notify_group", "group", "notification" }, &SceneTree::notify_group);
	ClassDB::bind_method({ "set_group", "group", "property", "value" }, &SceneTree::set_group);
	// The cast picks the overload that returns an array, since the name alone would be ambiguous.
	ClassDB::bind_method(
			{ "get_nodes_in_group", "group" }, static_cast<Array (SceneTree::*)(const StringName &)>(&SceneTree::get_nodes_in_group));
	ClassDB::bind_method({ "set_current_scene", "child_node" }, &SceneTree::set_current_scene);
	ClassDB::bind_method({ "get_current_scene" }, &SceneTree::get_current_scene);
	ClassDB::bind_method({ "is_background_control_focus" }, &SceneTree::is_background_control_focus);
	ClassDB::bind_method({ "change_scene", "path" }, &SceneTree::change_scene);
	ClassDB::bind_method({ "change_scene_to", "packed_scene" }, &SceneTree::change_scene_to);
	ClassDB::bind_method({ "reload_current_scene" }, &SceneTree::reload_current_scene);
	// Bound so that it can be called by name, as a deferred change of scene needs.
	ClassDB::bind_method({ "_change_scene" }, &SceneTree::_change_scene);
	ClassDB::bind_method({ "set_multiplayer", "multiplayer" }, &SceneTree::set_multiplayer);
	ClassDB::bind_method({ "get_multiplayer" }, &SceneTree::get_multiplayer);
	ClassDB::bind_method({ "set_multiplayer_poll_enabled", "enabled" }, &SceneTree::set_multiplayer_poll_enabled);
	ClassDB::bind_method({ "is_multiplayer_poll_enabled" }, &SceneTree::is_multiplayer_poll_enabled);
	ClassDB::bind_method({ "set_network_peer", "peer" }, &SceneTree::set_network_peer);
	ClassDB::bind_method({ "get_network_peer" }, &SceneTree::get_network_peer);
	ClassDB::bind_method({ "is_network_server" }, &SceneTree::is_network_server);
	ClassDB::bind_method({ "has_network_peer" }, &SceneTree::has_network_peer);
	ClassDB::bind_method({ "get_network_connected_peers" }, &SceneTree::get_network_connected_peers);
	ClassDB::bind_method({ "get_network_unique_id" }, &SceneTree::get_network_unique_id);
	ClassDB::bind_method({ "get_rpc_sender_id" }, &SceneTree::get_rpc_sender_id);
	ClassDB::bind_method({ "set_refuse_new_network_connections", "refuse" }, &SceneTree::set_refuse_new_network_connections);
	ClassDB::bind_method({ "is_refusing_new_network_connections" }, &SceneTree::is_refusing_new_network_connections);
	// These five pass on the multiplayer object's signals and are bound so that they can be
	// connected by name.
	ClassDB::bind_method({ "_network_peer_connected" }, &SceneTree::_network_peer_connected);
	ClassDB::bind_method({ "_network_peer_disconnected" }, &SceneTree::_network_peer_disconnected);
	ClassDB::bind_method({ "_connected_to_server" }, &SceneTree::_connected_to_server);
	ClassDB::bind_method({ "_connection_failed" }, &SceneTree::_connection_failed);
	ClassDB::bind_method({ "_server_disconnected" }, &SceneTree::_server_disconnected);
	ClassDB::bind_method({ "set_use_font_oversampling", "enable" }, &SceneTree::set_use_font_oversampling);
	ClassDB::bind_method({ "is_using_font_oversampling" }, &SceneTree::is_using_font_oversampling);

	// Properties name their setters and getters by the strings bound above, so they come after
	// them.
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "debug_collisions_hint"), "set_debug_collisions_hint", "is_debugging_collisions_hint");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "debug_navigation_hint"), "set_debug_navigation_hint", "is_debugging_navigation_hint");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "paused"), "set_pause", "is_paused");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "refuse_new_network_connections"), "set_refuse_new_network_connections",
			"is_refusing_new_network_connections");
	// Asking a tree without a peer would report an error.
	ClassDB::set_property_default_value(get_class_static(), "refuse_new_network_connections", false);
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "use_font_oversampling"), "set_use_font_oversampling", "is_using_font_oversampling");
	// The 0 clears the usage flags: neither stored nor shown in an inspector.
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "edited_scene_root", PROPERTY_HINT_RESOURCE_TYPE, "Node", 0), "set_edited_scene_root",
			"get_edited_scene_root");
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "current_scene", PROPERTY_HINT_RESOURCE_TYPE, "Node", 0), "set_current_scene",
			"get_current_scene");
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "network_peer", PROPERTY_HINT_RESOURCE_TYPE, "NetworkedMultiplayerPeer", 0),
			"set_network_peer", "get_network_peer");
	// The empty setter makes the root read-only for scripts.
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "root", PROPERTY_HINT_RESOURCE_TYPE, "Node", 0), "", "get_root");
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "multiplayer", PROPERTY_HINT_RESOURCE_TYPE, "MultiplayerAPI", 0), "set_multiplayer",
			"get_multiplayer");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "multiplayer_poll"), "set_multiplayer_poll_enabled", "is_multiplayer_poll_enabled");

	const PropertyInfo node(Variant::OBJECT, "node", PROPERTY_HINT_RESOURCE_TYPE, "Node");
	BIND_SIGNAL(MethodInfo("tree_changed"));
	for (const char *signal : { "node_added", "node_removed", "node_renamed" }) {
		BIND_SIGNAL(MethodInfo(signal, node));
	}
	BIND_SIGNAL(MethodInfo("screen_resized"));
	BIND_SIGNAL(MethodInfo("node_configuration_warning_changed", node));
	BIND_SIGNAL(MethodInfo("idle_frame"));
	BIND_SIGNAL(MethodInfo("physics_frame"));
	BIND_SIGNAL(MethodInfo("files_dropped", PropertyInfo(Variant::POOL_STRING_ARRAY, "files"), PropertyInfo(Variant::INT, "screen")));
	// NIL stands for a value of any type here.
	BIND_SIGNAL(MethodInfo("global_menu_action", PropertyInfo(Variant::NIL, "id"), PropertyInfo(Variant::NIL, "meta")));
	BIND_SIGNAL(MethodInfo("network_peer_connected", PropertyInfo(Variant::INT, "id")));
	BIND_SIGNAL(MethodInfo("network_peer_disconnected", PropertyInfo(Variant::INT, "id")));
	for (const char *signal : { "connected_to_server", "connection_failed", "server_disconnected" }) {
		BIND_SIGNAL(MethodInfo(signal));
	}

	// The first three after the default are bits that scripts can combine: 1 + 2 = 3 calls at once
	// and in reverse order.
	BIND_ENUM_CONSTANT(GROUP_CALL_DEFAULT);
	BIND_ENUM_CONSTANT(GROUP_CALL_REVERSE);
	BIND_ENUM_CONSTANT(GROUP_CALL_REALTIME);
	BIND_ENUM_CONSTANT(GROUP_CALL_UNIQUE);
	BIND_ENUM_CONSTANT(STRETCH_MODE_DISABLED);
	BIND_ENUM_CONSTANT(STRETCH_MODE_2D);
	BIND_ENUM_CONSTANT(STRETCH_MODE_VIEWPORT);
	BIND_ENUM_CONSTANT(STRETCH_ASPECT_IGNORE);
	BIND_ENUM_CONSTANT(STRETCH_ASPECT_KEEP);
	BIND_ENUM_CONSTANT(STRETCH_ASPECT_KEEP_WIDTH);
	BIND_ENUM_CONSTANT(STRETCH_ASPECT_KEEP_HEIGHT);
	BIND_ENUM_CONSTANT(STRETCH_ASPECT_EXPAND);
}
