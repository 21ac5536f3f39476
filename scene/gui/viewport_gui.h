// The GUI of a viewport: it finds the control that an event is meant for, and remembers which one has the mouse, the keyboard and the
// tooltip, and which popups are open. The viewport owns it and hands it the events that no `_input` took; controls tell it when they
// come, go and want something.
//
// A control that is hit keeps the mouse until all buttons are up. Events then climb from control to control until one accepts them or
// stops them. Keys go to the control with the focus; what it leaves moves the focus on.
//
// Handlers may free any control, and the viewport. What is remembered here goes when the control leaves the tree
// (`_gui_remove_control`); functions that call handlers look after each call what is left.
//
// Main thread only. Sources: viewport_gui.cpp (events), viewport_gui_focus.cpp (focus, popups, subwindows), viewport_gui_drag.cpp,
// viewport_gui_tooltip.cpp.
#pragma once

#include "core/containers/list.h"
#include "core/math/transform_2d.h"
#include "core/object/reference.h"

#include <atomic>

class CanvasItem;
class Control;
class InputEvent;
class InputEventMouseButton;
class InputEventMouseMotion;
class Label;
class Node;
class Viewport;
class ViewportContainer;

class ViewportGUI {
public:
	using Entry = List<Control *>::Element;

private:
	Viewport *const viewport;

	// Of the event that is being delivered.
	bool event_accepted = false;
	// Gets all that the mouse does while a button is held.
	Control *mouse_focus = nullptr;
	// The one that was pressed last; gets the release of a touch.
	Control *last_mouse_focus = nullptr;
	// Wants to be `mouse_focus` at the next flush of the message queue.
	Control *mouse_click_grabber = nullptr;
	// A bit for each button that is held.
	uint32_t mouse_focus_mask = 0;
	// Those of them whose press a control has heard, and not only met in a pause.
	uint32_t heard_mask = 0;
	// A mouse, or the finger that plays one.
	int last_press_device = 0;
	// While a control is told of a press.
	bool is_pressing = false;
	Control *key_focus = nullptr;
	// The last key, joypad button or action that it has heard going down, until that is let go.
	Ref<InputEvent> heard_press;
	Control *mouse_over = nullptr;
	Vector2 last_mouse_pos;
	// From the viewport to the control that was found last.
	Transform2D focus_inv_xform;
	// The event that is being delivered happens beside the container that shows the viewport, or on something in front of it. Only a
	// control that holds the mouse gets it.
	bool is_pointer_elsewhere = false;
	// Found even if it ignores the mouse.
	const Control *looked_for = nullptr;

	// The topmost control of each list is the last one, once it is sorted.
	List<Control *> modal_stack;
	// Controls that no other control holds.
	List<Control *> roots;
	bool roots_order_dirty = false;
	// Top-level controls and what lies directly below them: above all roots. Only the visible ones, and all.
	List<Control *> subwindows;
	List<Control *> all_known_subwindows;
	bool subwindow_order_dirty = false;
	bool subwindow_visibility_dirty = false;
	// Counts the controls that left these lists: a walk that asked a script ends when it has changed.
	uint32_t departures = 0;

	// What is dragged, and may be dropped in another viewport than it comes from.
	struct Drag {
		// Motion since the press.
		Vector2 accum;
		// Controls are asked once for each press.
		bool attempted = false;
		// True even while a control is being asked for its data.
		bool dragging = false;
		// Forced since the last press, which then doesn't end it.
		bool is_new = false;
		// Nil unless something is dragged.
		Variant data;
		// Belongs to the drag, but hangs in the tree, where anybody may free it.
		ObjectID preview_id = 0;
		RID preview_viewport;
		// The viewport whose nodes were told, and have to hear of the end.
		ObjectID began_in = 0;
	};
	static Drag drag;
	// Threads make and free viewports, too.
	static std::atomic<int> gui_count;
	// While a control is told that the mouse is taken from it.
	static bool taking_mouse;

	// What the pointer rests on, and since when it does not move.
	Control *tooltip = nullptr;
	Control *tooltip_popup = nullptr;
	// The pointer reaches what lies below it, also while it waits to be deleted.
	ObjectID last_tooltip_popup = 0;
	// In the popup, unless the control made its own.
	Label *tooltip_label = nullptr;
	Vector2 tooltip_pos;
	// Seconds until the tooltip shows; negative while there is nothing to show.
	float tooltip_timer = -1;
	float tooltip_delay = 0;
	// For pointers that are never still: they don't restart the timer.
	bool tooltip_vr_mode = false;

	Control *_find_pointed_at(const Vector2 &p_point) { return is_pointer_elsewhere ? nullptr : _gui_find_control(p_point); }
	// The one that shows the viewport and hands it its events; may be null.
	ViewportContainer *_get_container() const;
	bool _is_in_hidden_container() const;
	// Whether its events are kept from it: by a pause of the container, or because the viewport or one around it takes no input.
	bool _is_cut_off() const;
	void _press(const Ref<InputEventMouseButton> &p_event);
	void _drop_released_buttons(int p_pressed, int p_device);
	void _release(const Ref<InputEventMouseButton> &p_event);
	void _move(const Ref<InputEventMouseMotion> &p_event);
	bool _touch(const Ref<InputEvent> &p_event);
	void _action(const Ref<InputEvent> &p_event);

	bool _close_popups_for_press(const Vector2 &p_position, int p_button);
	static void _close_popup(Control *p_popup);
	void _give_click_focus();
	void _switch_menu(Control *p_button, const String &p_popup_class);
	void _update_cursor(Control *p_over, const Vector2 &p_position);
	void _hover(Control *p_over);
	void _move_focus(const Ref<InputEvent> &p_event);
	bool _is_in_top_modal(const Control *p_control) const;

	void _gui_call_input(Control *p_control, const Ref<InputEvent> &p_event);
	void _gui_call_notification(Control *p_control, int p_what);
	static void _propagate_viewport_notification(Node *p_node, int p_what);
	Control *_gui_find_control(const Vector2 &p_point);
	Control *_find_in_list(const List<Control *> &p_list, const Vector2 &p_point);
	Control *_gui_find_control_at_pos(CanvasItem *p_item, const Vector2 &p_point, const Transform2D &p_xform, Transform2D &r_inv_xform);
	// Buttons 1 to 3 of those held.
	static void _release_buttons(Control *p_control, uint32_t p_mask, const Vector2 &p_position);
	static void _take_mouse_from(Control *p_control, uint32_t p_mask, const Vector2 &p_position);

	void _try_drag(const Ref<InputEventMouseMotion> &p_event);
	void _end_drag(Control *p_over, const Vector2 &p_position);
	static void _forget_drag();
	static Control *_get_drag_preview();
	static void _delete_drag_preview();
	void _move_drag_preview(const Vector2 &p_position);
	bool _gui_drop(Control *p_at_control, Vector2 p_at_position, bool p_just_check);

	void _track_tooltip(Control *p_over, const Vector2 &p_position);
	static String _gui_get_tooltip(Control *p_control, Vector2 p_position, Control *&r_owner);
	bool _is_tooltip_shown(const String &p_text) const;
	Control *_make_tooltip(const Control *p_owner, const String &p_text);

public:
	// Reads the project's settings.
	explicit ViewportGUI(Viewport *p_viewport);
	~ViewportGUI();

	// Events are in the viewport's coordinates.
	void _gui_input_event(const Ref<InputEvent> &p_event);
	// For what the viewport doesn't take from the window itself. Where nobody hands it on either, the control that has the mouse still
	// hears of the release.
	void miss_event(const Ref<InputEvent> &p_event);
	// The viewport takes no input any more. What the press itself has brought about leaves the control the mouse until the release.
	void end_input();
	// From the container that shows the viewport, for one event.
	void set_pointer_elsewhere(bool p_enable) { is_pointer_elsewhere = p_enable; }
	bool is_pointer_here() const { return !is_pointer_elsewhere; }
	// Whether the pointer at this point belongs to controls beside the container or in front of it. Those that take neither clicks nor what
	// is dragged let it through to viewports. The mouse belongs to the control that was pressed, each finger to what it touches.
	bool keeps_pointer_from(Control *p_container, const Vector2 &p_point, bool p_is_mouse);
	// What an input method has put together, for the control with the keyboard.
	void input_text(const String &p_text);
	void _gui_accept_event();

	// The keyboard focus. Taking it takes it from all other viewports.
	void _gui_control_grab_focus(Control *p_control);
	void _gui_remove_focus();
	void _gui_unfocus_control(Control *p_control);
	bool _gui_control_has_focus(const Control *p_control) const { return key_focus == p_control; }
	Control *_gui_get_focus_owner() const { return key_focus; }

	// The mouse focus. Who loses it is told that the buttons are up. That chooses nothing: nobody has let go of a button.
	static bool is_taking_mouse() { return taking_mouse; }
	// What is dragged takes the mouse from the control that was pressed, which still counts here.
	bool _gui_is_mouse_focus(const Control *p_control) const { return (drag.dragging ? last_mouse_focus : mouse_focus) == p_control; }
	void _drop_mouse_focus();
	void _gui_grab_click_focus(Control *p_control);
	void _post_gui_grab_click_focus();

	// From controls: who is there. The entries are theirs to keep.
	Entry *_gui_add_root_control(Control *p_control);
	void _gui_remove_root_control(Entry *p_entry);
	Entry *_gui_add_subwindow_control(Control *p_control);
	void _gui_remove_subwindow_control(Entry *p_entry);
	void _subwindow_visibility_changed() { subwindow_visibility_dirty = true; }
	// Something else lies in front.
	void _gui_set_order_dirty() { roots_order_dirty = subwindow_order_dirty = true; }
	void _gui_hide_control(Control *p_control);
	void _gui_remove_control(Control *p_control);

	// Popups. The last one to go gives the focus back to who had it.
	void _gui_show_modal(Control *p_control);
	void _gui_remove_from_modal_stack(Entry *p_entry, ObjectID p_previous_focus_owner);
	void _gui_remove_modal_control(Entry *p_entry) { modal_stack.erase(p_entry); }
	bool _gui_is_modal_on_top(const Control *p_control) const { return get_modal_stack_top() == p_control; }
	Control *get_modal_stack_top() const { return modal_stack.empty() ? nullptr : modal_stack.back()->get(); }
	bool gui_has_modal_stack() const { return !modal_stack.empty(); }

	void _gui_force_drag(Control *p_base, const Variant &p_data, Control *p_preview);
	void _gui_set_drag_preview(Control *p_base, Control *p_control);
	Variant gui_get_drag_data() const { return drag.data; }
	bool gui_is_dragging() const { return drag.dragging; }

	void _gui_show_tooltip();
	void _gui_cancel_tooltip();
	// Each frame.
	void step_tooltip(float p_delta);
};
