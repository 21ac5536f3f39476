/*
 * Keeps a window's title and on-top flag and passes them, and requests to show the window, to the
 * operating system layer.
 */
#include "scene/viewport/window_interface.h"

#include "core/engine/os.h"
#include "core/object/class_db.h"

void WindowInterface::set_title(const String &p_title) {
	if (title != p_title) {
		title = p_title;
		OS::get_singleton()->window_set_title(get_win_rid(), title);
	}
}

void WindowInterface::set_always_on_top(bool p_enabled) {
	// Unlike the title, this is sent even when unchanged.
	always_on_top = p_enabled;
	OS::get_singleton()->window_set_always_on_top(get_win_rid(), always_on_top);
}

void WindowInterface::show_window() { OS::get_singleton()->window_show_and_focus(get_win_rid()); }

void WindowInterface::_bind_methods() { ClassDB::bind_method({ "set_title", "title" }, &WindowInterface::set_title); }
