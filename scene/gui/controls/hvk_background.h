// Stands for the scene behind the GUI where the keyboard focus is concerned: an invisible control over the whole root viewport, the
// first child of the root.
//
// While it has the focus the pointer goes through it. When another control takes the focus, it catches the next click beside the GUI
// and takes it back. Questions to `Input` with `p_background_only` ask `is_background_focus`.
#pragma once

#include "scene/gui/controls/control.h"

class HVKBackground : public Control {
	OBJECT_CLASS(HVKBackground, Control);

	static HVKBackground *singleton;

	void focus_entered() { set_mouse_filter(MOUSE_FILTER_IGNORE); }
	void focus_exited() {}
	void on_gui_focus_changed(Control *p_control);

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	HVKBackground();
	~HVKBackground() override;

	// Wherever a camera moves the canvas.
	bool has_point(const Point2 &p_point) const override { return true; }

	// Made by the first call, and anew when the tree that had it is gone.
	static HVKBackground *get_singleton();
	// Whether no other control has the keyboard. Makes none.
	static bool is_background_focus();
	// Adds the control unless it hangs somewhere already. The tree frees it then.
	static void attach_to(Node *p_root);
	// The size of the window.
	static void fit(const Size2 &p_size);
	// When the control with the focus has gone or is hidden: the next click is the scene's.
	static void let_clicks_through();
	// Controls in layers below the background get their clicks through it. One that takes no focus leaves that to the background.
	static void notice_click_on_scenery(const Control *p_control);
	// Null when there is none.
	static Control *find() { return singleton; }
};
