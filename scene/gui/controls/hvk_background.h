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

	// Null unless it stands behind the controls of this viewport.
	static HVKBackground *_find_in(const Viewport *p_viewport);
	void focus_entered() { set_mouse_filter(MOUSE_FILTER_IGNORE); }
	void focus_exited() {}
	void on_gui_focus_changed(Control *p_control);

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	HVKBackground();
	~HVKBackground() override;

	// Made by the first call, and anew when the tree that had it is gone.
	static HVKBackground *get_singleton();
	// Whether no other control has the keyboard. Makes none.
	static bool is_background_focus();
	// Adds the control unless it hangs somewhere already. The tree frees it then.
	static void attach_to(Node *p_root);
	// The size of the window.
	static void fit(const Size2 &p_size);
	// When the viewport's control with the focus has gone or is hidden: the next click is the scene's.
	static void let_clicks_through(const Viewport *p_viewport);
	// The scene gets its clicks where a camera has moved the background away, and controls in layers below it always do. Such a click on
	// nothing, or on a control that takes no focus, still gives the focus to the background.
	static void notice_click_on_scenery(const Viewport *p_viewport, const Control *p_control);
	// Null when there is none.
	static Control *find() { return singleton; }
};
