/*
 * Drives the running scene: it owns the root viewport and passes frames, input, pausing and
 * quitting on to the nodes below it. A physics step goes through iteration() and a drawn frame
 * through idle(); both run the nodes' process groups, flush deferred calls, deliver notifications
 * that were held back, and only then free the objects queued for deletion. Both return _quit, so a
 * request to quit takes effect at the end of a step. Timers and the deletion queue are shared with
 * other threads, each behind its own mutex that is let go before handlers or destructors run. The
 * root's size and black bars are worked out again when the window or a stretch setting changes.
 */
#include "scene/tree/scene_tree.h"

#include "core/base/thread.h"
#include "core/engine/engine.h"
#include "core/engine/os.h"
#include "core/engine/project_settings.h"
#include "core/files/dir_access.h"
#include "core/input/input_event.h"
#include "core/input/keyboard.h"
#include "core/math/truncation.h"
#include "core/object/message_queue.h"
#include "core/object/object_freeing.h"
#include "core/object/shared_lists_lock.h"
#include "core/resources/resource_loader.h"
#include "core/script/script_debugger.h"
#include "scene/fonts/dynamic_font.h"
#include "scene/fonts/dynamic_font_at_size.h"
#include "scene/gui/controls/hvk_background.h"
#include "scene/gui/viewport_gui.h"
#include "scene/materials/material.h"
#include "scene/meshes/array_mesh.h"
#include "scene/scenes/packed_scene.h"
#include "scene/tree/scene_string_names.h"
#include "scene/viewport/viewport.h"
#include "scene/worlds/environment.h"
#include "scene/worlds/world.h"
#include "servers/physics_2d/physics_2d_server.h"
#include "servers/physics_3d/physics_server.h"
#include "servers/visual/visual_server.h"

SceneTree *SceneTree::singleton = nullptr;
SceneTree::IdleCallback SceneTree::idle_callbacks[MAX_IDLE_CALLBACKS];
int SceneTree::idle_callback_count = 0;

SceneTree::SceneTree() {
	// The first tree takes the singleton and a further one leaves it alone, which is why the
	// destructor clears it only if it is its own.
	if (!singleton) {
		singleton = this;
	}
	global_def("debug/shapes/collision/shape_color", Color(0.0, 0.6, 0.7, 0.42));
	global_def("debug/shapes/collision/contact_color", Color(1.0, 0.2, 0.1, 0.8));
	global_def("debug/shapes/navigation/geometry_color", Color(0.1, 1.0, 0.7, 0.4));
	global_def("debug/shapes/navigation/disabled_geometry_color", Color(1.0, 0.7, 0.1, 0.4));
	global_def("debug/shapes/collision/max_contacts_displayed", 10000);
	ProjectSettings::get_singleton()->set_custom_property_info("debug/shapes/collision/max_contacts_displayed",
			PropertyInfo(Variant::INT, "debug/shapes/collision/max_contacts_displayed", PROPERTY_HINT_RANGE, "0,20000,1"));
	global_def("debug/shapes/collision/draw_2d_outlines", true);

	// The order matters from here on: set_multiplayer() hands the root on, the default environment
	// goes into the root's world, and _update_root_rect() reads last_screen_size.
	root = memnew(Viewport);
	root->set_engine_owned();
	root->set_name("root");
	root->set_handle_input_locally(false);
	root->set_world(Ref<World>(memnew(World)));
	set_multiplayer(Ref<MultiplayerAPI>(memnew(MultiplayerAPI)));
	root->set_as_audio_listener(true);
	root->set_as_audio_listener_2d(true);
	root->set_main_viewport(true);
	_apply_render_settings();
	_load_default_environment();
	last_screen_size = OS::get_singleton()->get_window_size();
	_update_root_rect();
	root->set_physics_object_picking(global_def("physics/common/enable_object_picking", true));
	global_def("physics/common/enable_pause_aware_picking", false);
	HVKBackground::attach_to(root);
}

void SceneTree::_apply_render_settings() {
	ProjectSettings *settings = ProjectSettings::get_singleton();
	constexpr const char *MSAA = "rendering/quality/filters/msaa";
	// The value is an index into the names of the enum hint below, so the default of 2 stands for
	// "4x". The cast to Viewport::MSAA needs that list to keep the order of the enum.
	const int msaa = global_def(MSAA, 2);
	settings->set_custom_property_info(
			MSAA, PropertyInfo(Variant::INT, MSAA, PROPERTY_HINT_ENUM, "Disabled,2x,4x,8x,16x,AndroidVR 2x,AndroidVR 4x"));
	root->set_msaa(Viewport::MSAA(msaa));
	root->set_use_fxaa(global_def("rendering/quality/filters/use_fxaa", false));
	root->set_use_debanding(global_def("rendering/quality/filters/use_debanding", false));
	global_def_hidden("rendering/quality/depth/hdr", 2, true);
	global_def_hidden("rendering/quality/depth/hdr.mobile", 2, true);
	root->set_hdr(settings->get("rendering/quality/depth/hdr"));
}

// For worlds that bring none.
void SceneTree::_load_default_environment() {
	constexpr const char *SETTING = "rendering/environment/default_environment";
	const String path = String(global_def(SETTING, "")).strip_edges();
	List<String> extensions;
	ResourceLoader::get_recognized_extensions_for_type("Environment", &extensions);
	String patterns;
	// Builds the filter for the file dialog: the extensions "tres" and "res" give "*.tres,*.res".
	// This comes before the check for an empty path, since the setting needs its hint even while
	// no environment is chosen.
	for (const String &extension : extensions) {
		patterns += (patterns.empty() ? "*." : ",*.") + extension;
	}
	ProjectSettings::get_singleton()->set_custom_property_info(
			SETTING, PropertyInfo(Variant::STRING, SETTING, PROPERTY_HINT_FILE, patterns));
	if (path.empty()) {
		return;
	}
	const Ref<Environment> environment = ResourceLoader::load(path);
	FAIL_IF(environment.is_null(),
			tr("Default Environment as specified in Project Settings (Rendering -> Environment -> Default Environment) could not be "
			   "loaded."));
	root->get_world()->set_fallback_environment(environment);
}

SceneTree::~SceneTree() {
	_free_kept_nodes();
	// finish() sets root to null once it has freed it, so this branch serves a tree that goes
	// without having been finished. The nodes leave the tree before they are deleted, so that they
	// hear of it while they are still whole.
	if (root) {
		root->_set_tree(nullptr);
		root->_propagate_after_exit_tree();
		memdelete(root);
	}
	if (singleton == this) {
		singleton = nullptr;
	}
}

void SceneTree::_notification(int p_notification) {
	// Only the window and application notifications in this range are passed on to the nodes. The
	// check relies on their numbers lying next to each other.
	if (p_notification < NOTIFICATION_WM_MOUSE_ENTER || p_notification > NOTIFICATION_APP_PAUSED || !root) {
		return;
	}
	if (p_notification == NOTIFICATION_WM_UNFOCUS_REQUEST) {
		notify_group_flags(GROUP_CALL_REALTIME | GROUP_CALL_ALL_LEVELS, "input", p_notification);
	}
	root->propagate_notification(p_notification);
	// The nodes have heard of the request by now, so a handler that changes accept_quit or
	// quit_on_go_back still decides whether this very request ends the program.
	if ((p_notification == NOTIFICATION_WM_QUIT_REQUEST && accept_quit) ||
			(p_notification == NOTIFICATION_WM_GO_BACK_REQUEST && quit_on_go_back)) {
		_quit = true;
	}
}

void SceneTree::init() {
	// A finished tree has no root any more and can't be started again.
	FAIL_IF(!root);
	initialized = true;
	root->_set_tree(this);
	MainLoop::init();
}

bool SceneTree::iteration(float p_time) {
	++root_lock;
	++current_frame;
	// Tells of what has moved since the last delivery before the handlers of this step run.
	_deliver_late_notifications();
	MainLoop::iteration(p_time);
	physics_process_time = p_time;
	emit_signal("physics_frame");
	_notify_process_group(SceneStringNames::get_singleton()->physics_process_internal, Node::NOTIFICATION_INTERNAL_PHYSICS_PROCESS);
	if (ProjectSettings::get_singleton()->get("physics/common/enable_pause_aware_picking")) {
		_call_viewports("_process_picking", true);
	}
	_notify_process_group(SceneStringNames::get_singleton()->physics_process, Node::NOTIFICATION_PHYSICS_PROCESS);
	_flush_unique_group_calls();
	MessageQueue::get_singleton()->flush();
	_deliver_late_notifications();
	_call_viewports("update_worlds");
	// Deletions wait until the lock is released and the nodes have been processed, so that an
	// object queued by a handler stays valid for the rest of the step.
	--root_lock;
	_flush_deletion_queue();
	_run_idle_callbacks();
	return _quit;
}

// The viewports rest then, but not the menus in them.
static void step_tooltips_in_pause(SceneTree *p_tree, float p_time) {
	for (const Variant &entry : p_tree->get_nodes_in_group(SceneStringNames::get_singleton()->_viewports)) {
		Viewport *viewport = Object::cast_to<Viewport>(static_cast<Object *>(entry));
		if (viewport && !viewport->can_process()) {
			viewport->get_gui().step_tooltip(p_time);
		}
	}
}

bool SceneTree::idle(float p_time) {
	++root_lock;
	MainLoop::idle(p_time);
	idle_process_time = p_time;
	if (multiplayer_poll) {
		multiplayer->poll();
	}
	emit_signal("idle_frame");
	MessageQueue::get_singleton()->flush();
	_deliver_late_notifications();
	_notify_process_group(SceneStringNames::get_singleton()->idle_process_internal, Node::NOTIFICATION_INTERNAL_PROCESS);
	if (paused) {
		step_tooltips_in_pause(this, p_time);
	}
	_notify_process_group(SceneStringNames::get_singleton()->idle_process, Node::NOTIFICATION_PROCESS);
	const Vector2 window_size = OS::get_singleton()->get_window_size();
	// The size is compared once a frame, so several changes in between give one signal. The root
	// is fitted first, and handlers of "screen_resized" already find its new size.
	if (window_size != last_screen_size) {
		last_screen_size = window_size;
		_update_root_rect();
		emit_signal("screen_resized");
	}
	_flush_unique_group_calls();
	MessageQueue::get_singleton()->flush();
	_deliver_late_notifications();
	_call_viewports("update_worlds");
	--root_lock;
	_flush_deletion_queue();
	// Timers run after the queued deletions, so an object that was freed there no longer hears a
	// timeout. Their handlers may move nodes in turn, hence one more delivery.
	_tick_timers(p_time);
	_deliver_late_notifications();
	_run_idle_callbacks();
	return _quit;
}

// Scripts ask for timers on any thread.
static BinaryMutex timers_mutex;

// Works in two stages: it copies the references under the lock, then advances the timers without
// it. The copies keep a timer alive after it has been erased, and the map may change while
// handlers run.
void SceneTree::_tick_timers(float p_time) {
	// Timers made meanwhile, by any thread, wait for the next step.
	LocalVector<Ref<SceneTreeTimer>> present;
	{
		const MutexLock lock(timers_mutex);
		present.reserve(timers.size());
		for (const auto &[id, timer] : timers) {
			present.push_back(timer);
		}
	}
	for (const Ref<SceneTreeTimer> &timer : present) {
		if ((paused && !timer->is_pause_mode_process()) || !timer->advance(p_time)) {
			continue;
		}
		// A handler may take further steps, in which others end.
		bool is_waiting;
		{
			const MutexLock lock(timers_mutex);
			// Whoever erases the timer emits its signal. If A and B end together and A's handler
			// takes a step that ends B, that inner step erases B, and the outer loop finds nothing
			// to erase and stays silent. The lock is gone before the signal, as a handler that
			// calls create_timer() would otherwise wait for itself.
			is_waiting = timers.erase(timer->get_instance_id());
		}
		if (is_waiting) {
			timer->emit_signal("timeout");
		}
	}
}

// Offers an event in two stages: first to "_vp_input" and then, unless someone has set
// input_handled, to "_vp_unhandled_input". Calls to groups that were queued in the first stage are
// flushed before the flag is read, so they can still claim the event.
void SceneTree::input_event(const Ref<InputEvent> &p_event) {
	++current_event;
	++root_lock;
	input_handled = false;
	// A reference of its own keeps the event alive even if a handler makes the caller let go of
	// it.
	const Ref<InputEvent> event = p_event;
	MainLoop::input_event(event);
	_call_viewports("_vp_input", event);
	_flush_unique_group_calls();
	// Ends a run that an editor watches.
	ScriptDebugger *debugger = ScriptDebugger::get_singleton();
	const InputEventKey *key = debugger && debugger->is_remote() ? cast_to<InputEventKey>(event.ptr()) : nullptr;
	// Only the first press counts, not the echoes of a key held down. It counts even if a node has
	// handled the event.
	if (key && key->is_pressed() && !key->is_echo() && key->get_scancode() == KEY_F8) {
		debugger->request_quit();
	}
	if (!input_handled) {
		_call_viewports("_vp_unhandled_input", event);
		_flush_unique_group_calls();
	}
	--root_lock;
	_run_idle_callbacks();
}

void SceneTree::input_text(const String &p_text) {
	++root_lock;
	_call_viewports("_vp_input_text", p_text);
	--root_lock;
}

// Deletions and group calls that still wait are carried out while the nodes exist. Setting root to
// null afterwards keeps the destructor from freeing it a second time.
void SceneTree::finish() {
	_flush_deletion_queue();
	_flush_unique_group_calls();
	initialized = false;
	MainLoop::finish();
	if (root) {
		root->_set_tree(nullptr);
		root->_propagate_after_exit_tree();
		memdelete(root);
		root = nullptr;
	}
	for (const auto &[id, timer] : timers) {
		// Others may hold references to a timer, so clearing the map need not end it; cutting its
		// connections makes sure that it calls nobody. They are gathered in a list first, since
		// disconnecting changes what the timer holds.
		List<Connection> connections;
		timer->get_all_signal_connections(&connections);
		for (const Connection &c : connections) {
			timer->disconnect(c.signal, c.target, c.method);
		}
	}
	timers.clear();
}

void SceneTree::drop_files(const Vector<String> &p_files, int p_from_screen) {
	emit_signal("files_dropped", p_files, p_from_screen);
	MainLoop::drop_files(p_files, p_from_screen);
}

void SceneTree::global_menu_action(const Variant &p_id, const Variant &p_meta) {
	const Variant *args[] = { &p_id, &p_meta };
	emit_signal("global_menu_action", args, 2);
	MainLoop::global_menu_action(p_id, p_meta);
}

// Only raises the flag; the step under way runs to its end. A negative code means "keep what is
// set": after quit(3), quit(-1) still exits with 3, while quit(-1) alone exits with 0.
void SceneTree::quit(int p_exit_code) {
	if (p_exit_code >= 0) {
		OS::get_singleton()->set_exit_code(p_exit_code);
	} else if (!OS::get_singleton()->is_exit_code_set()) {
		OS::get_singleton()->set_exit_code(0);
	}
	_quit = true;
}

void SceneTree::set_pause(bool p_enabled) {
	if (p_enabled == paused) {
		return;
	}
	// The flag changes before the nodes are told, so their handlers already see the new state. It
	// also holds back the timers that aren't set to run in a pause.
	paused = p_enabled;
	if (PhysicsServer *server = PhysicsServer::get_singleton()) {
		server->set_active(!p_enabled);
	}
	if (Physics2DServer *server = Physics2DServer::get_singleton()) {
		server->set_active(!p_enabled);
	}
	if (root) {
		root->propagate_notification(p_enabled ? Node::NOTIFICATION_PAUSED : Node::NOTIFICATION_UNPAUSED);
	}
}

void SceneTree::_deliver_late_notifications() {
	// The size is read anew on each turn and the entries are reached by index, because a handler
	// may add parents while this runs; those are served in the same pass.
	for (uint32_t i = 0; i < parents_after_removals.size(); ++i) {
		if (Node *parent = cast_to<Node>(ObjectDB::get_instance(parents_after_removals[i]))) {
			parent->_tell_classes_of_removals();
		}
	}
	parents_after_removals.clear();
	newcomers.clear();
	// What handlers move hears of it at once: physics would put back a body that it doesn't know to have moved. But a node may move itself
	// each time, or two each other.
	constexpr int MAX_ROUNDS = 4;
	// Each round takes the whole list away, so what handlers move is listed afresh for the next
	// round. A node that moves itself each time is told four times here, and its fifth change
	// waits for the next delivery.
	for (int i = 0; i < MAX_ROUNDS; ++i) {
		SelfList<Node>::List listed;
		{
			const SharedListsLock lock(false);
			while (SelfList<Node> *node = transform_changes.first()) {
				transform_changes.remove(node);
				listed.add_last(node);
			}
		}
		if (!listed.first()) {
			return;
		}
		const auto take_first = [&listed] {
			const SharedListsLock lock(false);
			SelfList<Node> *first = listed.first();
			if (first) {
				listed.remove(first);
			}
			return first;
		};
		// Handlers may free other nodes.
		while (SelfList<Node> *first = take_first()) {
			first->self()->notification(Node::NOTIFICATION_TRANSFORM_CHANGED);
		}
	}
}

// Only them: a coin that sticks to a moving magnet as its child would begin to fall if it were placed before each step, too.
void SceneTree::place_newcomers() {
	// The member is emptied before the walk, so nodes that handlers add are gathered in a new list
	// and don't disturb this one. Ids rather than pointers let nodes that have been freed
	// meanwhile drop out.
	for (const ObjectID id : std::exchange(newcomers, {})) {
		if (Node *node = cast_to<Node>(ObjectDB::get_instance(id))) {
			node->_send_transform_change();
		}
	}
}

// Holds back the deletions that a thread asks for in branches outside the tree, and hands them to
// the tree's queue when the thread ends. Without a tree by then, or with nothing held, it does
// nothing.
struct SceneTree::ThreadDeletions {
	LocalVector<ObjectID> ids;
	uint32_t max_size = 256;

	void add(ObjectID p_id) {
		if (ids.size() == max_size) {
			// Most have gone with what they were below of.
			uint32_t kept = 0;
			for (const ObjectID id : ids) {
				if (ObjectDB::get_instance(id)) {
					ids[kept++] = id;
				}
			}
			ids.resize(kept);
			// Leaves room for at least as many again as were kept, so that a full list isn't
			// searched at every add. With 200 of 256 alive the limit becomes 400; with 100 alive
			// it stays at 256.
			max_size = MAX(max_size, kept * 2);
		}
		ids.push_back(p_id);
	}

	~ThreadDeletions() {
		if (SceneTree *tree = ids.empty() ? nullptr : singleton) {
			const MutexLock lock(tree->delete_mutex);
			for (const ObjectID id : ids) {
				tree->delete_queue.push_back(id);
			}
		}
	}
};

thread_local SceneTree::ThreadDeletions SceneTree::thread_deletions;

void SceneTree::queue_delete(Object *p_object) {
	FAIL_NULL(p_object);
	FAIL_IF(p_object->is_reference, "Can't 'free' a reference.");
	FAIL_IF(p_object->belongs_to_engine(), "The object belongs to the engine and can't be freed.");
	p_object->queued_for_deletion = true;
	// Off the main thread, a node that has a parent but isn't in the tree is held until its thread
	// ends. Otherwise the main thread could free it while this thread still works on the branch.
	// Anything else goes straight into the shared queue.
	const Node *node = Thread::is_main_thread() ? nullptr : cast_to<Node>(p_object);
	if (node && node->get_parent() && !node->is_inside_tree()) {
		thread_deletions.add(node->get_instance_id());
		return;
	}
	const MutexLock lock(delete_mutex);
	delete_queue.push_back(p_object->get_instance_id());
}

// The lock is not held while objects die: their destructors may wait for a thread that queues another one.
void SceneTree::_flush_deletion_queue() {
	while (true) {
		ObjectID id;
		{
			const MutexLock lock(delete_mutex);
			if (delete_queue.empty()) {
				return;
			}
			id = delete_queue.front()->get();
			delete_queue.erase(delete_queue.front());
		}
		if (const CallTarget object{ id }) {
			memdelete(object.get());
		}
	}
}

void SceneTree::add_idle_callback(IdleCallback p_callback) {
	FAIL_IF(idle_callback_count >= MAX_IDLE_CALLBACKS);
	idle_callbacks[idle_callback_count++] = p_callback;
}

void SceneTree::_run_idle_callbacks() {
	// The count is read on each turn, so a callback that adds another has it run in the same pass.
	for (int i = 0; i < idle_callback_count; ++i) {
		idle_callbacks[i]();
	}
}

Ref<SceneTreeTimer> SceneTree::create_timer(float p_delay_sec, bool p_process_pause) {
	Ref<SceneTreeTimer> timer;
	timer.instance();
	timer->set_pause_mode_process(p_process_pause);
	timer->set_time_left(p_delay_sec);
	// The timer is set up completely before it enters the map, since another thread may be
	// creating it while the main loop steps. From then on the map keeps it alive until it ends,
	// even if the caller drops the reference.
	const MutexLock lock(timers_mutex);
	timers.insert(timer->get_instance_id(), timer);
	return timer;
}

void SceneTree::install_current_scene(Node *p_current) {
	// Set before the node is added, so that code which runs as the scene enters already finds it
	// as the current one.
	current_scene = p_current;
	root->add_child(p_current);
	HVKBackground::fit(last_screen_size);
}

Error SceneTree::change_scene(const String &p_path) {
	const Ref<PackedScene> new_scene = ResourceLoader::load(p_path);
	return new_scene.is_valid() ? change_scene_to(new_scene) : ERR_CANT_OPEN;
}

// Makes the new scene at once, so that the caller learns of a failure, but swaps it in later: the
// caller may well belong to the scene that gets deleted. OK therefore doesn't mean that
// current_scene has changed yet. An empty reference removes the current scene and puts none in its
// place.
Error SceneTree::change_scene_to(const Ref<PackedScene> &p_scene) {
	Node *new_scene = nullptr;
	if (p_scene.is_valid()) {
		new_scene = p_scene->instance();
		FAIL_IF_V(!new_scene, ERR_CANT_CREATE);
	}
	call_deferred("_change_scene", new_scene);
	HVKBackground::fit(last_screen_size);
	return OK;
}

Error SceneTree::reload_current_scene() {
	// One that makes room for another doesn't come back.
	const Node *const current_scene = this->current_scene == outgoing_scene ? nullptr : this->current_scene;
	FAIL_IF_V(!current_scene, ERR_UNCONFIGURED);
	return change_scene(current_scene->get_filename());
}

void SceneTree::get_argument_hints(const StringName &p_function, int p_index, List<String> *r_hints) const {
	if (p_function != "change_scene") {
		MainLoop::get_argument_hints(p_function, p_index, r_hints);
		return;
	}
	List<String> folders{ "res://" };
	// Searches the project with a list of open folders instead of recursion. A folder that can't
	// be read is skipped. Folders that are links aren't entered, as one that leads back to a
	// parent would keep the search going forever.
	while (!folders.empty()) {
		const String folder = folders.back()->get();
		folders.pop_back();
		const DirAccessRef dir(DirAccess::open(folder));
		if (!dir || dir->list_dir_begin() != OK) {
			continue;
		}
		for (String name = dir->get_next(); !name.empty(); name = dir->get_next()) {
			if (dir->current_is_dir() && name != "." && name != ".." && !dir->current_is_link()) {
				folders.push_back(folder.plus_file(name));
			} else if (!dir->current_is_dir() && name.ends_with(".scene")) {
				r_hints->push_back(folder.plus_file(name).quote());
			}
		}
		dir->list_dir_end();
	}
}

void SceneTree::set_current_scene(Node *p_scene) {
	// The current scene has to be a direct child of the root; null is allowed and means that there
	// is none.
	FAIL_IF(p_scene && p_scene->get_parent() != root);
	current_scene = p_scene;
	HVKBackground::fit(last_screen_size);
}

bool SceneTree::is_background_control_focus() const { return HVKBackground::is_background_focus(); }

void SceneTree::_change_scene(Node *p_to) {
	if (Node *old = current_scene) {
		outgoing_scene = old;
		memdelete(old);
		outgoing_scene = nullptr;
		// Handlers may have chosen another scene while the old one was dying. Only a pointer that
		// still leads to the deleted node is cleared.
		if (current_scene == old) {
			current_scene = nullptr;
		}
	}
	if (_quit) {
		// After a request to quit the new scene isn't shown any more. It has no parent that would
		// free it, so that happens here.
		memdelete(p_to);
	} else if (p_to) {
		install_current_scene(p_to);
	}
}

void SceneTree::set_multiplayer(const Ref<MultiplayerAPI> &p_multiplayer) {
	// Null is refused because idle() polls the object without a check.
	FAIL_IF(!p_multiplayer.is_valid());
	static constexpr const char *relays[][2] = {
		{ "network_peer_connected", "_network_peer_connected" },
		{ "network_peer_disconnected", "_network_peer_disconnected" },
		{ "connected_to_server", "_connected_to_server" },
		{ "connection_failed", "_connection_failed" },
		{ "server_disconnected", "_server_disconnected" },
	};
	// The old object may live on elsewhere. Without this its signals would still reach the tree,
	// next to those of the new one. Both loops use the same table, so that what was connected is
	// also disconnected.
	if (multiplayer.is_valid()) {
		for (const auto &[signal, method] : relays) {
			multiplayer->disconnect(signal, this, method);
		}
	}
	multiplayer = p_multiplayer;
	multiplayer->set_root_node(root);
	for (const auto &[signal, method] : relays) {
		multiplayer->connect(signal, this, method);
	}
}

void SceneTree::notify_tree_changed() {
	++tree_version;
	emit_signal(SceneStringNames::get_singleton()->tree_changed);
}

void SceneTree::notify_node_added(Node *p_node) {
	// Nobody asks for the others, of which a tool may add any number in one go.
	if (Engine::get_singleton()->is_in_physics_frame()) {
		newcomers.push_back(p_node->get_instance_id());
	}
	emit_signal(SceneStringNames::get_singleton()->node_added, p_node);
}

void SceneTree::notify_node_removed(Node *p_node) {
	// Cleared before the signal, so that handlers don't find a current scene that has already
	// left.
	if (current_scene == p_node) {
		current_scene = nullptr;
	}
	emit_signal(SceneStringNames::get_singleton()->node_removed, p_node);
	if (call_lock > 0) {
		call_skip.insert(p_node);
	}
}

void SceneTree::notify_node_renamed(Node *p_node) { emit_signal("node_renamed", p_node); }

void SceneTree::set_screen_stretch(StretchMode p_mode, StretchAspect p_aspect, const Vector2 &p_minsize, float p_shrink) {
	stretch_mode = p_mode;
	stretch_aspect = p_aspect;
	stretch_min = truncate_to_int(p_minsize);
	// The sizes are divided by this, so zero and negative values fall back to 1.
	stretch_shrink = p_shrink > 0 ? p_shrink : 1;
	_update_root_rect();
}

void SceneTree::set_use_font_oversampling(bool p_oversampling) {
	if (use_font_oversampling != p_oversampling) {
		use_font_oversampling = p_oversampling;
		_update_root_rect();
	}
}

// Derives three things from the window: the size of the content, the part of the screen that it
// covers, and the margins left for black bars. The 2D mode gives the root the size on screen and
// overrides its coordinates with the content's size; the other mode renders at the content's size
// and stretches the picture.
void SceneTree::_update_root_rect() {
	const auto set_font_scale = [this](float p_scale) {
		if (use_font_oversampling) {
			DynamicFontAtSize::global_oversampling = p_scale;
			DynamicFont::apply_oversampling();
		}
	};
	VisualServer *server = VisualServer::get_singleton();
	const Vector2 window = OS::get_singleton()->get_window_size();
	// A window without width or height goes this way too, since the aspects below divide by both.
	if (stretch_mode == STRETCH_MODE_DISABLED || window.x <= 0 || window.y <= 0) {
		if (std::exchange(has_black_bars, false)) {
			server->black_bars_set_margins(0, 0, 0, 0);
		}
		set_font_scale(1);
		// A shrink of 2 gives a window of 1280x720 a root of 640x360, which is still attached to
		// the whole window.
		root->set_size((last_screen_size / stretch_shrink).floor());
		root->set_attach_to_screen_rect(Rect2(Vector2(), last_screen_size));
		root->set_size_override_stretch(false);
		root->set_size_override(false, Vector2());
		root->update_canvas_items();
		return;
	}

	// Without a size of its own the content has the window's.
	const Vector2 base = stretch_min.x > 0 && stretch_min.y > 0 ? stretch_min : window;
	const float base_aspect = base.x / base.y;
	const float window_aspect = window.x / window.y;
	Vector2 viewport_size = base;
	Vector2 screen_size = window;
	// Nearly equal aspects count as equal, so that rounding doesn't cause thin bars. The content
	// then fills the whole window.
	if (stretch_aspect == STRETCH_ASPECT_IGNORE || Math::is_equal_approx(base_aspect, window_aspect)) {
		if (use_font_oversampling && stretch_aspect == STRETCH_ASPECT_IGNORE) {
			PRINT_WARNING("Font oversampling only works with the stretch modes \"Keep Width\", \"Keep Height\" and \"Expand\", not "
						  "\"Ignore\". To "
						  "remove this warning, disable Rendering > Quality > Dynamic Fonts > Use Oversampling in the Project Settings.");
		}
	} else if (base_aspect < window_aspect) {
		if (stretch_aspect == STRETCH_ASPECT_KEEP_HEIGHT || stretch_aspect == STRETCH_ASPECT_EXPAND) {
			viewport_size = Vector2(base.y * window_aspect, base.y);
		} else {
			screen_size = Vector2(window.y * base_aspect, window.y);
		}
	} else {
		if (stretch_aspect == STRETCH_ASPECT_KEEP_WIDTH || stretch_aspect == STRETCH_ASPECT_EXPAND) {
			viewport_size = Vector2(base.x, base.x / window_aspect);
		} else {
			screen_size = Vector2(window.x, window.x / base_aspect);
		}
	}
	screen_size = screen_size.floor();
	viewport_size = viewport_size.floor();

	Vector2 margin;
	if (stretch_aspect != STRETCH_ASPECT_EXPAND) {
		if (screen_size.x < window.x) {
			margin.x = std::round((window.x - screen_size.x) * 0.5f);
		} else if (screen_size.y < window.y) {
			margin.y = std::round((window.y - screen_size.y) * 0.5f);
		}
	}
	if (server) {
		server->black_bars_set_margins(margin.x, margin.y, margin.x, margin.y);
		has_black_bars = margin != Vector2();
	}
	const bool is_2d = stretch_mode == STRETCH_MODE_2D;
	// Fonts are drawn at the scale of the content: 1000 units across 2000 pixels give 2. In the
	// other mode the finished picture is stretched, so their scale stays 1.
	set_font_scale(is_2d && viewport_size.x > 0 && screen_size.x > 0 ? screen_size.x / viewport_size.x : 1);
	root->set_size(((is_2d ? screen_size : viewport_size) / stretch_shrink).floor());
	root->set_attach_to_screen_rect(Rect2(margin, screen_size));
	root->set_size_override_stretch(is_2d);
	root->set_size_override(is_2d, is_2d ? (viewport_size / stretch_shrink).floor() : Vector2());
	root->update_canvas_items();
	if (!is_2d && use_font_oversampling) {
		PRINT_WARNING(
				"Font oversampling does not work in \"Viewport\" stretch mode, only \"2D\". To remove this warning, disable Rendering > "
				"Quality > Dynamic Fonts > Use Oversampling in the Project Settings.");
	}
}
