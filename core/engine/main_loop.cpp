/*
 * Passes each step of the program's run on to the attached script, if there is one, by calling a
 * script method whose name starts with an underscore. `init` may attach that script first,
 * `iteration` and `idle` hand back its wish to end the program, and `finish` lets it clean up
 * before detaching it. Without a script the steps do nothing and the loop goes on.
 */
#include "core/engine/main_loop.h"

#include "core/bind/thread_bind.h"
#include "core/input/input_event.h"
#include "core/object/class_db.h"

void MainLoop::_bind_methods() {
	ClassDB::bind_method({ "input_event", "event" }, &MainLoop::input_event);
	ClassDB::bind_method({ "input_text", "text" }, &MainLoop::input_text);
	ClassDB::bind_method({ "init" }, &MainLoop::init);
	ClassDB::bind_method({ "iteration", "delta" }, &MainLoop::iteration);
	ClassDB::bind_method({ "idle", "delta" }, &MainLoop::idle);
	ClassDB::bind_method({ "finish" }, &MainLoop::finish);

	// These entries only describe what a script may implement. The names have to match the strings
	// passed to `call` further down, as nothing else links the two.
	BIND_VIRTUAL(MethodInfo("_initialize"));
	BIND_VIRTUAL(MethodInfo("_input_event", PropertyInfo(Variant::OBJECT, "event", PROPERTY_HINT_RESOURCE_TYPE, "InputEvent")));
	BIND_VIRTUAL(MethodInfo("_input_text", PropertyInfo(Variant::STRING, "text")));
	BIND_VIRTUAL(MethodInfo(Variant::BOOL, "_iteration", PropertyInfo(Variant::REAL, "delta")));
	BIND_VIRTUAL(MethodInfo(Variant::BOOL, "_idle", PropertyInfo(Variant::REAL, "delta")));
	BIND_VIRTUAL(MethodInfo("_finalize"));
	BIND_VIRTUAL(MethodInfo("_drop_files", PropertyInfo(Variant::POOL_STRING_ARRAY, "files"), PropertyInfo(Variant::INT, "from_screen")));
	// NIL stands for a parameter without a fixed type: both arrive as Variants.
	BIND_VIRTUAL(MethodInfo("_global_menu_action", PropertyInfo(Variant::NIL, "id"), PropertyInfo(Variant::NIL, "meta")));

	BIND_CONSTANT(NOTIFICATION_WM_MOUSE_ENTER);
	BIND_CONSTANT(NOTIFICATION_WM_MOUSE_EXIT);
	BIND_CONSTANT(NOTIFICATION_WM_FOCUS_IN);
	BIND_CONSTANT(NOTIFICATION_WM_FOCUS_OUT);
	BIND_CONSTANT(NOTIFICATION_WM_QUIT_REQUEST);
	BIND_CONSTANT(NOTIFICATION_WM_GO_BACK_REQUEST);
	BIND_CONSTANT(NOTIFICATION_WM_UNFOCUS_REQUEST);
	BIND_CONSTANT(NOTIFICATION_OS_MEMORY_WARNING);
	BIND_CONSTANT(NOTIFICATION_TRANSLATION_CHANGED);
	BIND_CONSTANT(NOTIFICATION_WM_ABOUT);
	BIND_CONSTANT(NOTIFICATION_CRASH);
	BIND_CONSTANT(NOTIFICATION_OS_IME_UPDATE);
	BIND_CONSTANT(NOTIFICATION_APP_RESUMED);
	BIND_CONSTANT(NOTIFICATION_APP_PAUSED);

	BIND_SIGNAL(MethodInfo(
			"on_request_permissions_result", PropertyInfo(Variant::STRING, "permission"), PropertyInfo(Variant::BOOL, "granted")));
}

void MainLoop::input_event(const Ref<InputEvent> &p_event) {
	if (get_script_instance()) {
		get_script_instance()->call("_input_event", p_event);
	}
}

void MainLoop::input_text(const String &p_text) {
	if (get_script_instance()) {
		get_script_instance()->call("_input_text", p_text);
	}
}

void MainLoop::init() {
	// The script must be attached before the check below, or its own `_initialize` would be
	// missed. Without an init script, one that was attached earlier stays and is called.
	if (init_script.is_valid()) {
		set_script(init_script.get_ref_ptr());
	}
	if (get_script_instance()) {
		get_script_instance()->call("_initialize");
	}
}

// Without a script the left side is false and nothing is called, so the program goes on. A script
// method that returns nothing has the same effect, since an empty Variant converts to false.
bool MainLoop::iteration(float p_time) { return get_script_instance() && bool(get_script_instance()->call("_iteration", p_time)); }

bool MainLoop::idle(float p_time) { return get_script_instance() && bool(get_script_instance()->call("_idle", p_time)); }

void MainLoop::finish() {
	if (!get_script_instance()) {
		return;
	}
	// Has to come before the script is detached, as the call goes through its instance.
	get_script_instance()->call("_finalize");
	// Threads may run its methods, until the loop's end tells them to stop. It goes together with the loop then.
	if (_Thread::is_any_running()) {
		return;
	}
	set_script(RefPtr());
	// What is freed from now on would call methods that went with the script.
	List<Connection> connections;
	// Collected into a list of its own first, because disconnecting changes the connections being
	// walked through.
	list_incoming_connections(&connections);
	for (const Connection &c : connections) {
		// Methods of the class itself are still found and keep their connections; only those that
		// the script brought are cut. The loop repeats until the signal is really disconnected, as
		// one connection may have been made several times over.
		while (!has_method(c.method) && c.source->is_connected(c.signal, this, c.method)) {
			c.source->disconnect(c.signal, this, c.method);
		}
	}
}

void MainLoop::drop_files(const Vector<String> &p_files, int p_from_screen) {
	if (get_script_instance()) {
		get_script_instance()->call("_drop_files", p_files, p_from_screen);
	}
}

void MainLoop::global_menu_action(const Variant &p_id, const Variant &p_meta) {
	if (get_script_instance()) {
		get_script_instance()->call("_global_menu_action", p_id, p_meta);
	}
}
