/*
 * Keeps track of which control has the keyboard, in key_focus, and which holds the mouse, in
 * mouse_focus with a mask of pressed buttons, and keeps the lists of root controls, subwindows and
 * modals. A control that loses the mouse is sent releases for the buttons in the mask; one that
 * leaves the tree is dropped silently. Handlers can run in the middle of a change, so
 * _drop_mouse_focus and _gui_remove_focus empty their field before they call, and longer methods
 * check guards and fields again afterwards.
 */
#include "core/input/input_event.h"
#include "core/object/message_queue.h"
#include "core/object/object_guard.h"
#include "scene/gui/controls/control.h"
#include "scene/gui/controls/hvk_background.h"
#include "scene/gui/viewport_gui.h"
#include "scene/tree/scene_string_names.h"
#include "scene/tree/scene_tree.h"

// The buttons that a control hears of when the mouse is taken from it.
static constexpr int TOLD_BUTTONS = 3;

static const SceneStringNames &names() { return *SceneStringNames::get_singleton(); }

static Ref<InputEventMouseButton> make_button_event(int p_button, const Vector2 &p_position, bool p_pressed) {
	Ref<InputEventMouseButton> event;
	event.instance();
	event->set_position(p_position);
	event->set_global_position(p_position);
	event->set_button_index(p_button);
	event->set_pressed(p_pressed);
	return event;
}

void ViewportGUI::_gui_control_grab_focus(Control *p_control) {
	if (key_focus == p_control) {
		return;
	}
	static const StringName remove_focus = StringName::create_static("_gui_remove_focus");
	static const StringName gui_focus_changed = StringName::create_static("gui_focus_changed");
	const ObjectGuard guard(viewport);
	const ObjectGuard control_guard(p_control);
	// The viewports in the group give up their key focus at once, so that two of them do not hold
	// it together. The exit handlers may free the control or move it to another viewport, which
	// the next check catches.
	viewport->get_tree()->call_group_flags(SceneTree::GROUP_CALL_REALTIME, names()._viewports, remove_focus);
	if (!guard || !control_guard || p_control->get_viewport() != viewport) {
		return;
	}
	key_focus = p_control;
	viewport->emit_signal(gui_focus_changed, p_control);
	// Unless a handler has given it to somebody else.
	if (guard && key_focus == p_control) {
		p_control->update();
		p_control->notification(Control::NOTIFICATION_FOCUS_ENTER);
	}
}

void ViewportGUI::_gui_remove_focus() {
	// Emptied first, so a handler that grabs the focus for another control is not overwritten.
	if (Control *former = std::exchange(key_focus, nullptr)) {
		former->notification(Control::NOTIFICATION_FOCUS_EXIT, true);
	}
}

void ViewportGUI::_gui_unfocus_control(Control *p_control) {
	if (key_focus == p_control) {
		p_control->release_focus();
	}
}

void ViewportGUI::_release_buttons(Control *p_control, uint32_t p_mask, const Vector2 &p_position) {
	const ObjectGuard guard(p_control);
	for (int button = 1; guard && button <= TOLD_BUTTONS; ++button) {
		// Button 1 is bit 0, so a mask of 5 sends releases for buttons 1 and 3.
		if (p_mask & (1 << (button - 1))) {
			p_control->call_multilevel(names()._gui_input, make_button_event(button, p_position, false));
		}
	}
}

// Tells the control that these buttons are up. That is no click.
void ViewportGUI::_take_mouse_from(Control *p_control, uint32_t p_mask, const Vector2 &p_position) {
	// The old value is put back rather than false, so a nested call does not end the outer one's
	// marking.
	const bool was_taking_mouse = std::exchange(taking_mouse, true);
	_release_buttons(p_control, p_mask, p_position);
	taking_mouse = was_taking_mouse;
}

void ViewportGUI::_drop_mouse_focus() {
	Control *former = std::exchange(mouse_focus, nullptr);
	const uint32_t mask = std::exchange(mouse_focus_mask, 0);
	if (former) {
		_take_mouse_from(former, mask, former->get_local_mouse_position());
	}
}

void ViewportGUI::end_input() {
	if (!is_pressing) {
		_drop_mouse_focus();
	}
}

void ViewportGUI::_gui_grab_click_focus(Control *p_control) {
	mouse_click_grabber = p_control;
	// The change waits for the message queue. With two grabs before that the later one wins, and
	// the second queued call finds no grabber and returns.
	viewport->call_deferred("_post_gui_grab_click_focus");
}

void ViewportGUI::_post_gui_grab_click_focus() {
	Control *grabber = std::exchange(mouse_click_grabber, nullptr);
	if (!grabber || !mouse_focus || mouse_focus == grabber) {
		return;
	}
	const ObjectGuard guard(viewport);
	const ObjectGuard grabber_guard(grabber);
	// Read before the releases, as their handlers may change the field. The same buttons are then
	// pressed on the grabber, so it can go on with a press that began elsewhere.
	const uint32_t mask = mouse_focus_mask;
	_release_buttons(mouse_focus, mask, mouse_focus->get_global_transform_with_canvas().affine_inverse().xform(last_mouse_pos));
	if (!guard || !grabber_guard || grabber->get_viewport() != viewport) {
		return;
	}
	mouse_focus = grabber;
	focus_inv_xform = grabber->get_global_transform_with_canvas().affine_inverse();
	const Vector2 position = focus_inv_xform.xform(last_mouse_pos);
	for (int button = 1; button <= TOLD_BUTTONS; ++button) {
		if (mask & (1 << (button - 1))) {
			grabber->call_deferred(names()._gui_input, make_button_event(button, position, true));
		}
	}
}

// A hidden control is out of sight, but still there.
void ViewportGUI::_gui_hide_control(Control *p_control) {
	const ObjectGuard guard(viewport);
	if (mouse_over == p_control) {
		mouse_over = nullptr;
	}
	if (tooltip == p_control) {
		_gui_cancel_tooltip();
	}
	if (mouse_focus == p_control) {
		_drop_mouse_focus();
	}
	if (guard && key_focus == p_control) {
		HVKBackground::let_clicks_through(viewport);
		_gui_remove_focus();
	}
}

// The control leaves the tree. Nobody is told.
void ViewportGUI::_gui_remove_control(Control *p_control) {
	if (mouse_focus == p_control) {
		mouse_focus = nullptr;
		mouse_focus_mask = 0;
	}
	if (key_focus == p_control) {
		HVKBackground::let_clicks_through(viewport);
	}
	// The tooltip timer may still run after this; _gui_show_tooltip returns when it finds no
	// control.
	for (Control **remembered : { &last_mouse_focus, &mouse_click_grabber, &key_focus, &mouse_over, &tooltip }) {
		if (*remembered == p_control) {
			*remembered = nullptr;
		}
	}
	if (tooltip_popup == p_control) {
		_gui_cancel_tooltip();
	}
}

ViewportGUI::Entry *ViewportGUI::_gui_add_root_control(Control *p_control) {
	roots_order_dirty = true;
	return roots.push_back(p_control);
}

void ViewportGUI::_gui_remove_root_control(Entry *p_entry) {
	++departures;
	roots.erase(p_entry);
}

ViewportGUI::Entry *ViewportGUI::_gui_add_subwindow_control(Control *p_control) {
	p_control->connect(names().visibility_changed, viewport, "_subwindow_visibility_changed");
	// A hidden subwindow is not put in this list, but it is in all_known_subwindows, whose entry
	// the caller gets and hands back for removal.
	if (p_control->is_visible_in_tree()) {
		subwindow_order_dirty = true;
		subwindows.push_back(p_control);
	}
	return all_known_subwindows.push_back(p_control);
}

void ViewportGUI::_gui_remove_subwindow_control(Entry *SI) {
	FAIL_IF(!SI);
	++departures;
	Control *control = SI->get();
	control->disconnect(names().visibility_changed, viewport, "_subwindow_visibility_changed");
	subwindows.erase(control);
	all_known_subwindows.erase(SI);
}

void ViewportGUI::_gui_show_modal(Control *p_control) {
	p_control->data.MI = modal_stack.push_back(p_control);
	// An id and not a pointer, since the owner may be freed while the modal is open.
	p_control->data.modal_prev_focus_owner = key_focus ? key_focus->get_instance_id() : 0;
	if (mouse_focus && mouse_focus != p_control && !p_control->is_a_parent_of(mouse_focus) && !mouse_click_grabber) {
		_drop_mouse_focus();
	}
}

void ViewportGUI::_gui_remove_from_modal_stack(Entry *p_entry, ObjectID p_previous_focus_owner) {
	const Entry *next = p_entry->next();
	Control *above = next ? next->get() : nullptr;
	modal_stack.erase(p_entry);
	if (!p_previous_focus_owner) {
		return;
	}
	if (above) {
		// A modal closed below another passes its memory up. If the lower one remembers a text
		// field and the upper one a button in the lower, closing the lower makes the upper
		// remember the text field, which can then get the focus when the upper closes.
		above->data.modal_prev_focus_owner = p_previous_focus_owner;
		return;
	}
	Control *owner = Object::cast_to<Control>(ObjectDB::get_instance(p_previous_focus_owner));
	if (owner && owner->is_visible_in_tree()) {
		owner->grab_focus();
	}
}
