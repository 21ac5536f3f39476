// The GUI of a viewport: it finds the control that an event is meant for, and remembers which one has the mouse, the keyboard and the
// tooltip, and which popups are open. The viewport owns it and hands it the events that no `_input` took; controls tell it when they
// come, go and want something.
//
// Main thread only. A handler may free any control, which then leaves by `_gui_remove_control` and `_gui_hide_control`.
#pragma once

#include "core/containers/list.h"
#include "core/math/transform_2d.h"
#include "core/object/reference.h"

class CanvasItem;
class Control;
class InputEvent;
class Node;
class Viewport;

class ViewportGUI {
	Viewport *const viewport;

	// Has the keyboard.
	Control *key_focus = nullptr;
	// Gets all that the mouse does while a button is held.
	Control *mouse_focus = nullptr;

	// Shown until somebody clicks elsewhere; the last one is on top.
	List<Control *> modal_stack;

	// What is dragged, and may be dropped in another viewport than it comes from.
	struct Drag {
		bool dragging = false;
		Variant data;
	};
	static Drag drag;

	// Seconds until the tooltip shows; negative while there is nothing to show.
	float tooltip_timer = -1;
	float tooltip_delay = 0;
	bool tooltip_vr_mode = false;

public:
	// Reads the project's settings.
	explicit ViewportGUI(Viewport *p_viewport);

	// Events are in the viewport's coordinates.
	void _gui_input_event(const Ref<InputEvent> &p_event);
	void _drop_mouse_focus();
	void _gui_cancel_tooltip();
	void _gui_show_tooltip();
	void step_tooltip(float p_delta);

	bool gui_has_modal_stack() const { return !modal_stack.empty(); }
	Variant gui_get_drag_data() const { return drag.data; }
	bool gui_is_dragging() const { return drag.dragging; }
	Control *_gui_get_focus_owner() const { return key_focus; }
};
