// The main loop that runs a project: it owns the root viewport and through it the tree of nodes, and reaches nodes only through
// groups, so that a node that asks for nothing costs nothing per frame.
//
// A physics step (`iteration`) and an idle step (`idle`) notify the process groups, then flush deferred calls, deliver transform
// changes and free what was queued. Everything runs on the main thread except `queue_delete`.
#pragma once

#include "core/base/mutex.h"
#include "core/containers/hash_map.h"
#include "core/containers/local_vector.h"
#include "core/engine/main_loop.h"
#include "scene/network/multiplayer_api.h"
#include "scene/tree/node.h"
#include "scene/viewport/viewport.h"

// The nodes of one name; exists while there are any.
struct SceneTreeGroup {
	Vector<Node *> nodes;
	// `nodes` must be sorted before the next walk.
	bool order_dirty = false;
};

// Emits "timeout" once. The tree holds it until then.
class SceneTreeTimer : public Reference {
	OBJECT_CLASS(SceneTreeTimer, Reference);

	// Seconds; not clamped, so negative once it has fired. Precise, so that a day doesn't swallow parts of its frames.
	double time_left = 0;
	bool process_pause = true;

protected:
	static void _bind_methods();

public:
	void set_time_left(float p_time) { time_left = p_time; }
	float get_time_left() const { return time_left; }
	// Returns whether the time is over.
	bool advance(double p_time) { return (time_left -= p_time) < 0; }
	// Whether it runs on while the tree is paused.
	void set_pause_mode_process(bool p_process) { process_pause = p_process; }
	bool is_pause_mode_process() const { return process_pause; }
};

class ArrayMesh;
class Material;
class PackedScene;

class SceneTree : public MainLoop {
	OBJECT_CLASS(SceneTree, MainLoop);

public:
	using Group = SceneTreeGroup;
	using IdleCallback = void (*)();

	enum GroupCallFlags : int {
		// Through the message queue, in tree order.
		GROUP_CALL_DEFAULT = 0,
		GROUP_CALL_REVERSE = 1,
		GROUP_CALL_REALTIME = 2,
		// Once until the next flush, however often it is asked for.
		GROUP_CALL_UNIQUE = 4,
		// At every level of the class and the script that has the method.
		GROUP_CALL_ALL_LEVELS = 8,
	};

	enum StretchMode : int {
		STRETCH_MODE_DISABLED,
		STRETCH_MODE_2D,
		STRETCH_MODE_VIEWPORT,
	};

	enum StretchAspect : int {
		STRETCH_ASPECT_IGNORE,
		STRETCH_ASPECT_KEEP,
		STRETCH_ASPECT_KEEP_WIDTH,
		STRETCH_ASPECT_KEEP_HEIGHT,
		STRETCH_ASPECT_EXPAND,
	};

private:
	friend class Node;

	struct UGCall {
		StringName group_name;
		StringName method_name;
		uint32_t hash() const { return group_name.hash() * 31 + method_name.hash(); }
		bool operator==(const UGCall &p_other) const = default;
	};

	static constexpr int MAX_IDLE_CALLBACKS = 256;
	static SceneTree *singleton;
	static IdleCallback idle_callbacks[MAX_IDLE_CALLBACKS];
	static int idle_callback_count;

	Viewport *root = nullptr;
	uint64_t tree_version = 1;
	float physics_process_time = 1;
	float idle_process_time = 1;
	bool accept_quit = true;
	bool quit_on_go_back = true;
	// What debugging draws with; null until somebody asks.
	Ref<Material> collision_debug_material;
	Ref<Material> navigation_debug_material;
	Ref<Material> navigation_disabled_debug_material;
	Ref<ArrayMesh> contact_debug_mesh;
	bool debug_collisions_hint = false;
	bool debug_navigation_hint = false;
	bool paused = false;
	// Above 0 while a step or an input event runs.
	int root_lock = 0;
	Map<StringName, Group> group_map;
	bool _quit = false;
	bool initialized = false;
	bool input_handled = false;
	Vector2 last_screen_size;
	bool use_font_oversampling = false;
	int64_t current_frame = 0;
	int64_t current_event = 0;
	int node_count = 0;
	// Group walks under way, and the nodes that left the tree meanwhile.
	int call_lock = 0;
	Set<Node *> call_skip;
	StretchMode stretch_mode = STRETCH_MODE_DISABLED;
	StretchAspect stretch_aspect = STRETCH_ASPECT_IGNORE;
	Vector2 stretch_min;
	float stretch_shrink = 1;
	// Beside the stretched picture. Margins that a project has given the rendering server aren't the tree's.
	bool has_black_bars = false;
	// Guards the queue of objects to free.
	Mutex delete_mutex;
	List<ObjectID> delete_queue;
	struct ThreadDeletions;
	static thread_local ThreadDeletions thread_deletions;
	// In the order in which they were asked for.
	HashMap<UGCall, Vector<Variant>> unique_group_calls;
	bool ugc_locked = false;
	Node *current_scene = nullptr;
	// The current scene while `_change_scene` deletes it.
	const Node *outgoing_scene = nullptr;
	// Never null.
	Ref<MultiplayerAPI> multiplayer;
	bool multiplayer_poll = true;
	HashMap<ObjectID, Ref<SceneTreeTimer>> timers;
	SelfList<Node>::List transform_changes;
	// Nodes that have come in a physics frame since transform changes were told last.
	LocalVector<ObjectID> newcomers;
	// Their classes hear once for all removals what places their children have now.
	LocalVector<ObjectID> parents_after_removals;
	// Viewports that show a native window of their own, by that window. An entry may outlive its viewport.
	Map<RID, Viewport *> render_windows;

	// An editor's changes to a scene, repeated in all its instances here. Nodes and resources have the editor's numbers.
	struct LiveEdit {
		Map<int, NodePath> node_paths;
		Map<int, String> resource_paths;
		// Instances elsewhere are left alone.
		NodePath root = NodePath("/root");
		String scene;
		// Of each scene file, while somebody debugs.
		Map<String, Set<ObjectID>> instances;
		// What was taken out of an instance and may return, by the editor's number.
		Map<ObjectID, Map<ObjectID, ObjectID>> kept_nodes;
	} live_edit;

	void _refresh_group_order(Group &r_group, bool p_use_priority = false);
	// Visits the nodes that a group has now; `p_visit` returns false to stop.
	template <typename Visit>
	void _walk_group(const StringName &p_group, bool p_reverse, bool p_use_priority, Visit p_visit);
	void _notify_process_group(const StringName &p_group, int p_notification);
	void _flush_unique_group_calls();
	void _flush_deletion_queue();
	void _deliver_late_notifications();
	void _tick_timers(float p_time);
	void _update_root_rect();
	void _apply_render_settings();
	void _load_default_environment();
	void _call_viewports(const StringName &p_method, const Variant &p_arg = Variant());
	void _change_scene(Node *p_to);
	static void _run_idle_callbacks();

	void _add_live_instance(Node *p_instance);
	void _remove_live_instance(Node *p_instance);
	void _free_kept_nodes();
	// Calls `p_edit` with each instance of the edited scene and its node at the path.
	template <typename Edit>
	void _edit_instances(const NodePath &p_path, Edit p_edit);
	template <typename Edit>
	void _edit_node(int p_id, Edit p_edit);
	Ref<Resource> _get_edited_resource(int p_id) const;

	void _network_peer_connected(int p_id) { emit_signal("network_peer_connected", p_id); }
	void _network_peer_disconnected(int p_id) { emit_signal("network_peer_disconnected", p_id); }
	void _connected_to_server() { emit_signal("connected_to_server"); }
	void _connection_failed() { emit_signal("connection_failed"); }
	void _server_disconnected() { emit_signal("server_disconnected"); }

	// The arguments end at the first null where that is enough for the method.
	void _call_group_with(
			uint32_t p_call_flags, const StringName &p_group, const StringName &p_method, const Variant **p_args, int p_argcount);
	Variant _call_group(const Variant **p_args, int p_argcount, Variant::CallError &r_error);
	Variant _call_group_flags(const Variant **p_args, int p_argcount, Variant::CallError &r_error);

protected:
	static void _bind_methods();
	void _notification(int p_notification);

public:
	SceneTree();
	~SceneTree() override;
	static SceneTree *get_singleton() { return singleton; }

	void init() override;
	bool iteration(float p_time) override;
	bool idle(float p_time) override;
	void place_newcomers() override;
	void input_event(const Ref<InputEvent> &p_event) override;
	void input_text(const String &p_text) override;
	void finish() override;
	void drop_files(const Vector<String> &p_files, int p_from_screen = 0) override;
	void global_menu_action(const Variant &p_id, const Variant &p_meta) override;

	Viewport *get_root() const { return root; }
	void set_auto_accept_quit(bool p_enable) { accept_quit = p_enable; }
	void set_quit_on_go_back(bool p_enable) { quit_on_go_back = p_enable; }
	// Ends the loop after this step. -1 keeps an exit code that was set before.
	void quit(int p_exit_code = -1);
	void set_pause(bool p_enabled);
	bool is_paused() const { return paused; }
	void set_input_as_handled() { input_handled = true; }
	bool is_input_handled() const { return input_handled; }
	float get_physics_process_time() const { return physics_process_time; }
	float get_idle_process_time() const { return idle_process_time; }
	int64_t get_frame() const { return current_frame; }
	int64_t get_input_event_serial() const { return current_event; }
	int get_node_count() const { return node_count; }
	void set_debug_collisions_hint(bool p_enabled) { debug_collisions_hint = p_enabled; }
	bool is_debugging_collisions_hint() const { return debug_collisions_hint; }
	void set_debug_navigation_hint(bool p_enabled) { debug_navigation_hint = p_enabled; }
	bool is_debugging_navigation_hint() const { return debug_navigation_hint; }
	// What debugging draws in, as the project sets it.
	Color get_collision_debug_color() const;
	Color get_contact_debug_color() const;
	Color get_navigation_debug_color() const;
	Color get_navigation_disabled_debug_color() const;
	// In these colours, and the same ones with each call.
	Ref<Material> get_collision_debug_material();
	Ref<Material> get_navigation_debug_material();
	Ref<Material> get_navigation_disabled_debug_material();
	// A small diamond.
	Ref<ArrayMesh> get_contact_debug_mesh();
	void set_screen_stretch(StretchMode p_mode, StretchAspect p_aspect, const Vector2 &p_minsize, float p_shrink = 1);
	void set_use_font_oversampling(bool p_oversampling);
	bool is_using_font_oversampling() const { return use_font_oversampling; }

	// Groups.
	Group *add_to_group(const StringName &p_group, Node *p_node);
	void remove_from_group(const StringName &p_group, Node *p_node);
	void mark_group_dirty(const StringName &p_group);
	bool has_group(const StringName &p_identifier) const { return group_map.has(p_identifier); }
	Array get_nodes_in_group(const StringName &p_group);
	void get_nodes_in_group(const StringName &p_group, List<Node *> *p_list);
	void call_group_flags(uint32_t p_call_flags, const StringName &p_group, const StringName &p_function, const Variant &p1 = Variant(),
			const Variant &p2 = Variant(), const Variant &p3 = Variant(), const Variant &p4 = Variant(), const Variant &p5 = Variant());
	void notify_group_flags(uint32_t p_call_flags, const StringName &p_group, int p_notification);
	void set_group_flags(uint32_t p_call_flags, const StringName &p_group, const String &p_name, const Variant &p_value);
	void notify_group(const StringName &p_group, int p_notification) { notify_group_flags(0, p_group, p_notification); }
	void set_group(const StringName &p_group, const String &p_name, const Variant &p_value) {
		set_group_flags(0, p_group, p_name, p_value);
	}
	// Until one of the nodes handles the event.
	void _call_input_pause(const StringName &p_group, const StringName &p_method, const Ref<InputEvent> &p_input);

	// Frees the object at the end of the running step. Any thread: what one puts together outside the tree stays whole meanwhile, so nodes
	// below others wait there until they leave these or enter the tree, or until the thread ends.
	void queue_delete(Object *p_object);
	static void add_idle_callback(IdleCallback p_callback);
	Ref<SceneTreeTimer> create_timer(float p_delay_sec, bool p_process_pause = true);

	void register_render_window(const RID &p_window, Viewport *p_viewport) { render_windows[p_window] = p_viewport; }

	// The running level or screen, a child of the root.
	void install_current_scene(Node *p_current);
	// The change takes effect at the next flush of the message queue; without a scene only the old one goes.
	Error change_scene(const String &p_path);
	Error change_scene_to(const Ref<PackedScene> &p_scene);
	Error reload_current_scene();
	// The project's scenes, for `change_scene`.
	void get_argument_hints(const StringName &p_function, int p_index, List<String> *r_hints) const override;
	void set_current_scene(Node *p_scene);
	Node *get_current_scene() const { return current_scene; }
	// Whether keys are the scene's: no control has the keyboard but the one that stands for the scene.
	bool is_background_control_focus() const;
	void set_edited_scene_root(Node *p_node) {}
	Node *get_edited_scene_root() const { return nullptr; }

	// Remote calls between the players of a game; each idle step polls them unless that is switched off. The tree passes on the signals
	// of the object that it has, and what follows is the object's own.
	void set_multiplayer(const Ref<MultiplayerAPI> &p_multiplayer);
	Ref<MultiplayerAPI> get_multiplayer() const { return multiplayer; }
	void set_multiplayer_poll_enabled(bool p_enabled) { multiplayer_poll = p_enabled; }
	bool is_multiplayer_poll_enabled() const { return multiplayer_poll; }
	void set_network_peer(const Ref<NetworkedMultiplayerPeer> &p_peer) { multiplayer->set_network_peer(p_peer); }
	Ref<NetworkedMultiplayerPeer> get_network_peer() const { return multiplayer->get_network_peer(); }
	bool is_network_server() const { return multiplayer->is_network_server(); }
	bool has_network_peer() const { return multiplayer->has_network_peer(); }
	Vector<int> get_network_connected_peers() const { return multiplayer->get_network_connected_peers(); }
	int get_network_unique_id() const { return multiplayer->get_network_unique_id(); }
	int get_rpc_sender_id() const { return multiplayer->get_rpc_sender_id(); }
	void set_refuse_new_network_connections(bool p_refuse) { multiplayer->set_refuse_new_network_connections(p_refuse); }
	bool is_refusing_new_network_connections() const { return multiplayer->is_refusing_new_network_connections(); }

	// For the debugger of a running project. Paths are those in the edited scene.
	void debugger_request_tree();
	void live_edit_set_root(const NodePath &p_root, const String &p_scene_path);
	void live_edit_node_path(const NodePath &p_path, int p_id) { live_edit.node_paths[p_id] = p_path; }
	void live_edit_res_path(const String &p_path, int p_id) { live_edit.resource_paths[p_id] = p_path; }
	void live_edit_node_set(int p_id, const StringName &p_property, const Variant &p_value);
	void live_edit_node_set_res(int p_id, const StringName &p_property, const String &p_path);
	void live_edit_node_call(int p_id, const StringName &p_method, const Variant &p1 = Variant(), const Variant &p2 = Variant(),
			const Variant &p3 = Variant(), const Variant &p4 = Variant(), const Variant &p5 = Variant());
	void live_edit_res_set(int p_id, const StringName &p_property, const Variant &p_value);
	void live_edit_res_set_res(int p_id, const StringName &p_property, const String &p_path);
	void live_edit_res_call(int p_id, const StringName &p_method, const Variant &p1 = Variant(), const Variant &p2 = Variant(),
			const Variant &p3 = Variant(), const Variant &p4 = Variant(), const Variant &p5 = Variant());
	void live_edit_create_node(const NodePath &p_parent, const String &p_type, const String &p_name);
	void live_edit_instance_node(const NodePath &p_parent, const String &p_path, const String &p_name);
	void live_edit_remove_node(const NodePath &p_at);
	void live_edit_remove_and_keep_node(const NodePath &p_at, ObjectID p_keep_id);
	// The position is the editor's; here the node comes last.
	void live_edit_restore_node(ObjectID p_id, const NodePath &p_at, int p_at_pos);
	void live_edit_duplicate_node(const NodePath &p_at, const String &p_new_name);
	void live_edit_reparent_node(const NodePath &p_at, const NodePath &p_new_place, const String &p_new_name, int p_at_pos);

	// Nodes tell the tree what happens.
	void notify_tree_changed();
	void notify_node_added(Node *p_node);
	void notify_node_removed(Node *p_node);
	void notify_node_renamed(Node *p_node);
};
