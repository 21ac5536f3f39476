// A viewport that shows its content in a native window of its own. This much is what the platform and the window's users need to
// know; whoever derives from it opens the window, and sets the viewport's `win_rid` meanwhile.
#pragma once

#include "scene/viewport/viewport.h"

class WindowInterface : public Viewport {
	OBJECT_CLASS(WindowInterface, Viewport);

	String title;
	bool always_on_top = false;

protected:
	bool input_exclusive = false;
	bool opened = false;
	// Of the window, as last seen.
	Vector2 win_size;
	// Whether to say when the window opens and closes.
	bool os_notify = false;

	static void _bind_methods();

public:
	virtual void open() {}
	// Called when the native window goes; with `p_skip_native` nobody asks for that window to be closed.
	virtual void close(bool p_skip_native) {}
	// While the last click was in its window, only that window's input names its window.
	bool is_input_exclusive() const { return input_exclusive; }
	bool is_open() const { return opened; }
	bool get_os_notify() const { return os_notify; }

	// A window that opens later gets both.
	virtual void set_title(const String &p_title);
	const String &get_title() const { return title; }
	virtual void set_always_on_top(bool p_enabled);
	bool is_always_on_top() const { return always_on_top; }

	virtual void show_window();
	virtual Vector2 get_win_size() const { return win_size; }
	virtual void set_win_size(const Vector2 &p_size) {}
	virtual void set_win_position(const Vector2 &p_position) {}
	virtual void centre_window() {}
};
