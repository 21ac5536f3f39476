// The element of the scene tree. A node belongs to its parent, which frees it; it is inside the tree while its ancestors lead up
// to the root of a `SceneTree`.
//
// Order of events. Entering goes from parents to children (ENTER_TREE, the script's `_enter_tree`, "tree_entered"), becoming ready
// from children to parents (READY, `_ready`, "ready"), leaving from the last child up. While a pass walks over children, adding,
// moving and removing them is refused: defer such calls. Whatever a pass calls may take nodes out of the tree, so each step looks
// again. Who was outside when the language changed hears of that before POST_ENTER_TREE. All of it runs on the main thread.
#pragma once

#include "core/containers/map.h"
#include "core/containers/self_list.h"
#include "core/object/resource.h"
#include "core/script/rpc_mode.h"

#include <climits>
#include <memory>

class MultiplayerAPI;
class SceneState;
class SceneTree;
class Viewport;
struct SceneTreeGroup;

class Node : public Object {
	OBJECT_CLASS(Node, Object);

public:
	enum PauseMode : int {
		PAUSE_MODE_INHERIT,
		PAUSE_MODE_STOP,
		PAUSE_MODE_PROCESS,
	};

	enum DuplicateFlags : int {
		DUPLICATE_SIGNALS = 1,
		DUPLICATE_GROUPS = 2,
		DUPLICATE_SCRIPTS = 4,
		DUPLICATE_USE_INSTANCING = 8,
	};

	enum {
		NOTIFICATION_ENTER_TREE = 10,
		NOTIFICATION_EXIT_TREE = 11,
		NOTIFICATION_MOVED_IN_PARENT = 12,
		NOTIFICATION_READY = 13,
		NOTIFICATION_PAUSED = 14,
		NOTIFICATION_UNPAUSED = 15,
		NOTIFICATION_PHYSICS_PROCESS = 16,
		NOTIFICATION_PROCESS = 17,
		NOTIFICATION_PARENTED = 18,
		NOTIFICATION_UNPARENTED = 19,
		NOTIFICATION_INSTANCED = 20,
		NOTIFICATION_DRAG_BEGIN = 21,
		NOTIFICATION_DRAG_END = 22,
		NOTIFICATION_PATH_CHANGED = 23,
		NOTIFICATION_INTERNAL_PROCESS = 25,
		NOTIFICATION_INTERNAL_PHYSICS_PROCESS = 26,
		NOTIFICATION_POST_ENTER_TREE = 27,
		NOTIFICATION_WM_MOUSE_ENTER = 1002,
		NOTIFICATION_WM_MOUSE_EXIT = 1003,
		NOTIFICATION_WM_FOCUS_IN = 1004,
		NOTIFICATION_WM_FOCUS_OUT = 1005,
		NOTIFICATION_WM_QUIT_REQUEST = 1006,
		NOTIFICATION_WM_GO_BACK_REQUEST = 1007,
		NOTIFICATION_WM_UNFOCUS_REQUEST = 1008,
		NOTIFICATION_OS_MEMORY_WARNING = 1009,
		NOTIFICATION_TRANSLATION_CHANGED = 1010,
		NOTIFICATION_WM_ABOUT = 1011,
		NOTIFICATION_CRASH = 1012,
		NOTIFICATION_OS_IME_UPDATE = 1013,
		NOTIFICATION_APP_RESUMED = 1014,
		NOTIFICATION_APP_PAUSED = 1015,
		NOTIFICATION_TRANSFORM_CHANGED = 2000,
	};

	struct GroupInfo {
		StringName name;
		bool persistent = false;
	};

	// Tree order: a node before its descendants, children in their order.
	struct Comparator {
		bool operator()(const Node *p_a, const Node *p_b) const { return p_b->is_greater_than(p_a); }
	};
	struct ComparatorWithPriority {
		bool operator()(const Node *p_a, const Node *p_b) const {
			return p_a->data.process_priority == p_b->data.process_priority ? p_b->is_greater_than(p_a)
																			: p_a->data.process_priority < p_b->data.process_priority;
		}
	};

	static std::atomic<int> orphan_node_count;

private:
	friend class SceneTree;
	friend class SceneState;
	class Duplicator;

	struct GroupData {
		bool persistent = false;
		// The tree's record; null outside a tree.
		SceneTreeGroup *group = nullptr;
	};

	// The children of one name: names that were not checked may clash.
	struct Namesakes {
		int count = 0;
		// Null when it is not known which one it is.
		Node *only = nullptr;
		// The number that the last other child got that wanted this name; empty when a smaller one may be free.
		String last_number;
	};

	struct Data {
		String filename;
		Node *parent = nullptr;
		// An ancestor, normally the root of the scene that this node was saved in.
		Node *owner = nullptr;
		Vector<Node *> children;
		// Once there are many children, so that adding and finding one needn't look at all the others.
		std::unique_ptr<HashMap<StringName, Namesakes>> children_by_name;
		// Removals leave it to the next question to number those that stay. Any thread may ask.
		std::atomic<int> position_in_parent = -1;
		mutable std::atomic<bool> are_children_numbered = true;
		// The first child whose classes haven't heard yet that a removal has moved it; none when there aren't so many.
		int first_untold_child = INT_MAX;
		// No child has a script while `ScriptInstance::attached_count` is still this.
		uint64_t scriptless_at = UINT64_MAX;
		// 1 for the root, -1 outside a tree.
		int depth = -1;
		// Above 0 while a pass walks over the children.
		int blocked = 0;
		StringName name;
		SceneTree *tree = nullptr;
		bool inside_tree = false;
		// The ready pass has been here since the node entered the tree.
		bool ready_propagated = false;
		// READY is still to be delivered.
		bool ready_pending = true;
		// The last change of the language that the node has heard of.
		uint32_t locale_change = 0;
		Viewport *viewport = nullptr;
		Map<StringName, GroupData> grouped;
		List<Node *>::Element *owner_entry = nullptr;
		List<Node *> owned_nodes;

		PauseMode pause_mode = PAUSE_MODE_INHERIT;
		// The node whose pause mode governs this one; null when there is none up to the root.
		Node *pause_source = nullptr;

		int network_master = 1;
		Map<StringName, RPCMode> rpc_modes;
		Map<StringName, RPCMode> rset_modes;
		// Takes the place of the tree's.
		Ref<MultiplayerAPI> custom_multiplayer;

		int process_priority = 0;
		bool physics_process = false;
		bool idle_process = false;
		bool physics_process_internal = false;
		bool idle_process_internal = false;
		bool input = false;
		bool unhandled_input = false;
		bool unhandled_key_input = false;

		// Made by its parent's constructor; a copy of the parent makes its own.
		bool created_by_parent = false;
		bool constructing = true;
		bool load_placeholder = false;
		bool display_folded = false;
		bool editable_instance = false;

		bool sync = true;
		bool sync_transform = true;
		bool sync_visible = true;
		bool sync_albedo = true;
		bool sync_albedo_tex = true;
		bool function_property = true;
		// What the function switch restores; the collision flag holds a shape's "disabled".
		bool old_visible = true;
		bool old_collision = true;
		bool old_playing = false;
		bool trans_flag = false;

		// Where the node was when it last left the tree or changed its name.
		NodePath recorded_path;
		mutable NodePath cached_path;
	} data;

	// In the tree's list of nodes that wait for a transform notification.
	SelfList<Node> transform_change{ this };

	void _set_tree(SceneTree *p_tree);
	void _propagate_enter_tree();
	void _propagate_ready();
	void _propagate_exit_tree();
	void _propagate_after_exit_tree();
	void _enter_tree();
	void _exit_tree();
	void _ready();
	void _catch_up_with_locale();
	void _leave_everybody();
	int _find_child(const Node *p_child) const;
	void _number_children() const;
	void _tell_scripts_of_removal(int p_from);
	void _tell_classes_of_removals();
	void _propagate_order_change();
	void _set_input_groups(bool p_member);
	void _set_input_group(bool &r_flag, bool p_enable, const char *p_group);
	void _set_process_group(bool &r_flag, bool p_enable, const StringName &p_group);
	void _propagate_pause_source(Node *p_source);
	void _tell_classes_of_pause(int p_what);
	void _propagate_owner_check();
	void _propagate_owner_swap(Node *p_old, Node *p_new);
	void _collect_owned_by(Node *p_owner, List<Node *> *p_list);
	void _record_paths();
	bool _is_name_taken(const StringName &p_name, const Node *p_except) const;
	void _validate_child_name(Node *p_child, bool p_readable);
	void _make_readable_child_name(Node *p_child, StringName &r_name) const;
	void _list_child_name(Node *p_child);
	void _unlist_child_name(const Node *p_child);
	void _replace_connections_target(Node *p_new_target);
	void _print_tree(const Node *p_from) const;
	void _print_tree_pretty(const String &p_prefix, bool p_last) const;
	Node *_walk_resource_path(
			const NodePath &p_path, Ref<Resource> &r_resource, Vector<StringName> &r_leftover, bool p_last_is_property) const;
	Variant _rpc_call(const Variant **p_args, int p_argcount, Variant::CallError &r_error, bool p_has_peer_id, bool p_unreliable);
	static void _bind_network_methods();
	static void _bind_remote_calls();
	template <bool HAS_PEER_ID, bool UNRELIABLE>
	Variant _rpc_bind(const Variant **p_args, int p_argcount, Variant::CallError &r_error) {
		return _rpc_call(p_args, p_argcount, r_error, HAS_PEER_ID, UNRELIABLE);
	}

	Array _get_children() const;
	Array _get_groups() const;
	Array _get_node_and_resource(const NodePath &p_path);
	void _set_editor_description(const String &p_description) { set_meta("_editor_description_", p_description); }
	String _get_editor_description() const;
	void _set_import_path(const NodePath &p_path) {}
	NodePath _get_import_path() const { return NodePath(); }

protected:
	static void _bind_methods();
	void _notification(int p_what);

	// What `hvk_set_function_property_enable` finds to turn off in nodes of this class.
	enum SwitchedFunction : uint32_t {
		SWITCHES_VISIBLE = 1,
		SWITCHES_COLLISION = 2,
		SWITCHES_PLAYING = 4,
	};
	virtual uint32_t get_switched_functions() const { return 0; }

	virtual void on_child_added(Node *p_child) {}
	virtual void on_child_removed(Node *p_child) {}
	virtual void on_child_moved(Node *p_child) {}
	// The node, or one above it, has another place among its siblings. Only inside the tree.
	virtual void on_order_changed() {}

	// For scene instancing, whose names are known to be good.
	void _attach_child(Node *p_child, const StringName &p_name);
	void _set_name_raw(const StringName &p_name);
	void _set_owner_nocheck(Node *p_owner);
	// While a pass walks over the children, adding, moving and removing them is refused.
	void _begin_children_pass() { ++data.blocked; }
	void _end_children_pass() { --data.blocked; }

	// For nodes with a place in space: the tree sends NOTIFICATION_TRANSFORM_CHANGED later, once. Only inside the tree.
	void _queue_transform_change();
	// Sends what is queued at once.
	void _send_transform_change();
	Node *_child_named(const StringName &p_name) const;

public:
	Node();
	~Node() override;

	// Names and children. `p_legible_unique_name` numbers clashing names the way people do.
	const StringName &get_name() const { return data.name; }
	void set_name(const String &p_name);
	void add_child(Node *p_child, bool p_legible_unique_name = false);
	void add_child_below_node(Node *p_node, Node *p_child, bool p_legible_unique_name = false);
	void remove_child(Node *p_child);
	void move_child(Node *p_child, int p_pos);
	void raise();
	// Leaves its place to the children that were saved with it.
	void remove_and_skip();
	void replace_by(Node *p_node, bool p_keep_data = false);
	int get_child_count() const { return data.children.size(); }
	Node *get_child(int p_index) const;
	int get_index() const {
		if (data.parent && unlikely(!data.parent->data.are_children_numbered)) {
			data.parent->_number_children();
		}
		return data.position_in_parent;
	}
	int get_position_in_parent() const { return get_index(); }
	Node *get_parent() const { return data.parent; }

	// Finding nodes.
	NodePath get_path() const;
	NodePath get_path_to(const Node *p_node) const;
	// Where it was when it last left the tree, or before it or an ancestor last changed its name; empty for none.
	NodePath get_previous_path() const { return data.recorded_path; }
	Node *get_node_or_null(const NodePath &p_path) const;
	Node *get_node(const NodePath &p_path) const;
	bool has_node(const NodePath &p_path) const { return get_node_or_null(p_path) != nullptr; }
	Node *find_node(const String &p_mask, bool p_recursive = true, bool p_owned = true) const;
	Node *find_parent(const String &p_mask) const;
	Node *find_descendant_by_name(const String &p_name) const;
	const Node *find_common_ancestor(const Node *p_node) const;
	bool is_named(const String &p_name) const { return data.name == p_name; }
	bool is_a_parent_of(const Node *p_node) const;
	bool is_greater_than(const Node *p_node) const;
	// Follows the subnames into resources; what is left of them names a property.
	Node *get_node_and_resource(const NodePath &p_path, Ref<Resource> &r_resource, Vector<StringName> &r_leftover_subpath,
			bool p_last_is_property = true) const;
	bool has_node_and_resource(const NodePath &p_path) const;

	// The tree.
	bool is_inside_tree() const { return data.inside_tree; }
	SceneTree *get_tree() const;
	Viewport *get_viewport() const { return data.viewport; }
	void request_ready() { data.ready_pending = true; }
	void queue_free();
	void propagate_notification(int p_notification);
	void propagate_call(const StringName &p_method, const Array &p_args = Array(), bool p_parent_first = false);
	void print_tree() const;
	void print_tree_pretty() const;
	void print_stray_nodes() const;

	// Groups, owner and the scene that this node came from. Copies join the same groups, but for those of a place, which
	// `is_group_of_place` in node_duplication.cpp knows: a new one for what lies in one canvas, viewport or world belongs there, too.
	void add_to_group(const StringName &p_identifier, bool p_persistent = false);
	void remove_from_group(const StringName &p_identifier);
	bool is_in_group(const StringName &p_identifier) const { return data.grouped.has(p_identifier); }
	void get_groups(List<GroupInfo> *p_groups) const;
	void set_owner(Node *p_owner);
	Node *get_owner() const { return data.owner; }
	// A copy of the parent leaves the node out, as if the parent's constructor had made it.
	void set_created_by_parent() { data.created_by_parent = true; }
	bool is_created_by_parent() const { return data.created_by_parent; }
	void set_filename(const String &p_filename) { data.filename = p_filename; }
	const String &get_filename() const { return data.filename; }
	void set_scene_instance_load_placeholder(bool p_enable) { data.load_placeholder = p_enable; }
	bool get_scene_instance_load_placeholder() const { return data.load_placeholder; }
	void set_display_folded(bool p_folded) { data.display_folded = p_folded; }
	bool is_displayed_folded() const { return data.display_folded; }
	void set_editable_instance(Node *p_node, bool p_editable);
	bool is_editable_instance(const Node *p_node) const;
	Node *duplicate(int p_flags = DUPLICATE_GROUPS | DUPLICATE_SIGNALS | DUPLICATE_SCRIPTS) const;
	// Who gets a stored value: the topmost node of a scene or copy, which may come to any parent; a node below it; or one below it that has
	// its parent already.
	enum class Receiver { ROOT, CHILD, PLACED_CHILD };
	// What scenes and copies keep of a property, where that isn't its present value.
	virtual Variant get_stored_value(const StringName &p_property, Receiver p_receiver) const { return get(p_property); }

	// Processing. A node that does not ask for it costs nothing per frame.
	void set_process(bool p_enable);
	void set_physics_process(bool p_enable);
	void set_process_internal(bool p_enable);
	void set_physics_process_internal(bool p_enable);
	void set_process_input(bool p_enable);
	void set_process_unhandled_input(bool p_enable);
	void set_process_unhandled_key_input(bool p_enable);
	bool is_processing() const { return data.idle_process; }
	bool is_physics_processing() const { return data.physics_process; }
	bool is_processing_internal() const { return data.idle_process_internal; }
	bool is_physics_processing_internal() const { return data.physics_process_internal; }
	bool is_processing_input() const { return data.input; }
	bool is_processing_unhandled_input() const { return data.unhandled_input; }
	bool is_processing_unhandled_key_input() const { return data.unhandled_key_input; }
	bool is_processing_notification(int p_what) const;
	void set_process_priority(int p_priority);
	int get_process_priority() const { return data.process_priority; }
	// Seconds.
	float get_process_delta_time() const;
	float get_physics_process_delta_time() const;
	void set_pause_mode(PauseMode p_mode);
	PauseMode get_pause_mode() const { return data.pause_mode; }
	bool can_process() const;

	// Who rules the node among the peers of a game, and what they may call. A peer's id of 0 means all of them.
	void set_network_master(int p_peer_id, bool p_recursive = true);
	int get_network_master() const { return data.network_master; }
	bool is_network_master() const;
	Ref<MultiplayerAPI> get_multiplayer() const;
	Ref<MultiplayerAPI> get_custom_multiplayer() const;
	void set_custom_multiplayer(const Ref<MultiplayerAPI> &p_multiplayer);
	void rpc_config(const StringName &p_method, RPCMode p_mode);
	void rset_config(const StringName &p_property, RPCMode p_mode);
	RPCMode get_rpc_mode_entry(const StringName &p_method) const;
	RPCMode get_rset_mode_entry(const StringName &p_property) const;
	void rpcp(int p_peer_id, bool p_unreliable, const StringName &p_method, const Variant **p_arg, int p_argcount);
	void rsetp(int p_peer_id, bool p_unreliable, const StringName &p_property, const Variant &p_value);
	void rset(const StringName &p_property, const Variant &p_value) { rsetp(0, false, p_property, p_value); }
	void rset_id(int p_peer_id, const StringName &p_property, const Variant &p_value) { rsetp(p_peer_id, false, p_property, p_value); }
	void rset_unreliable(const StringName &p_property, const Variant &p_value) { rsetp(0, true, p_property, p_value); }
	void rset_unreliable_id(int p_peer_id, const StringName &p_property, const Variant &p_value) {
		rsetp(p_peer_id, true, p_property, p_value);
	}

	virtual String get_configuration_warning() const { return String(); }
	void update_configuration_warning() {}
	void get_argument_hints(const StringName &p_function, int p_index, List<String> *r_hints) const override;

	// Switches that project scripts read and write; only the function switch acts, on the whole subtree.
	void hvk_set_multiplayer_sync_enable(bool p_enable) { data.sync = p_enable; }
	bool hvk_get_multiplayer_sync_enable() const { return data.sync; }
	void hvk_set_multiplayer_sync_transform_enable(bool p_enable) { data.sync_transform = p_enable; }
	bool hvk_get_multiplayer_sync_transform_enable() const { return data.sync_transform; }
	void hvk_set_multiplayer_sync_visible_enable(bool p_enable) { data.sync_visible = p_enable; }
	bool hvk_get_multiplayer_sync_visible_enable() const { return data.sync_visible; }
	void hvk_set_multiplayer_sync_albedo_enable(bool p_enable) { data.sync_albedo = p_enable; }
	bool hvk_get_multiplayer_sync_albedo_enable() const { return data.sync_albedo; }
	void hvk_set_multiplayer_sync_albedo_tex_enable(bool p_enable) { data.sync_albedo_tex = p_enable; }
	bool hvk_get_multiplayer_sync_albedo_tex_enable() const { return data.sync_albedo_tex; }
	// Turns what the subtree shows, collides with and plays off, and back to what it was.
	void hvk_set_function_property_enable(bool p_enable);
	bool hvk_get_function_property_enable() const { return data.function_property; }
	void hvk_set_function_old_visible_flag(bool p_flag) { data.old_visible = p_flag; }
	bool hvk_get_function_old_visible_flag() const { return data.old_visible; }
	void hvk_set_function_old_collision_flag(bool p_flag) { data.old_collision = p_flag; }
	bool hvk_get_function_old_collision_flag() const { return data.old_collision; }
	void hvk_set_function_old_playing_state(bool p_flag) { data.old_playing = p_flag; }
	bool hvk_get_function_old_playing_state() const { return data.old_playing; }
	// The next readable naming drops the name.
	void hvk_set_trans_flag(bool p_flag) { data.trans_flag = p_flag; }
	bool hvk_get_trans_flag() const { return data.trans_flag; }
};
