/*
 * Turns the input events of a viewport into calls on its controls. Each event is sorted by type;
 * presses and free motion search the tree from the topmost control down, and the control that is
 * found is kept together with the transform into its coordinates, so that later events can go to
 * it without a new search. Delivery then runs the other way, from that control up through its
 * parents. Handlers and overridden methods can free what is being worked on, so guards are checked
 * after such calls and members are read again. The drag is shared by all viewports, while focus,
 * hovering and popups belong to one.
 */
#include "scene/gui/viewport_gui.h"

#include "core/engine/engine.h"
#include "core/engine/os.h"
#include "core/engine/project_settings.h"
#include "core/input/input.h"
#include "core/input/input_codes.h"
#include "core/object/object_guard.h"
#include "core/script/script_debugger.h"
#include "scene/gui/containers/viewport_container.h"
#include "scene/gui/controls/base_button.h"
#include "scene/gui/controls/hvk_background.h"
#include "scene/gui/controls/navigation.h"
#include "scene/gui/popups/popup_menu.h"
#include "scene/tree/scene_string_names.h"
#include "scene/viewport/viewport.h"

static const SceneStringNames &names() { return *SceneStringNames::get_singleton(); }

// Buttons that no mouse has are not held.
static uint32_t button_bit(int p_button) { return p_button >= 1 && p_button <= 32 ? 1u << (p_button - 1) : 0; }
// Relies on the wheel buttons having consecutive codes, from up to right.
static bool is_wheel(int p_button) { return p_button >= BUTTON_WHEEL_UP && p_button <= BUTTON_WHEEL_RIGHT; }

static Transform2D to_local(const CanvasItem *p_item) { return p_item->get_global_transform_with_canvas().affine_inverse(); }

// A copy for one control, which may be changed.
static Ref<InputEvent> localised(const Ref<InputEvent> &p_event, const Transform2D &p_xform) {
	Ref<InputEvent> copy = p_event->xformed_by(p_xform);
	if (InputEventMouse *mouse = Object::cast_to<InputEventMouse>(copy.ptr())) {
		// The global position is the one from before the transform, so a control gets the point
		// both in its own coordinates and in the viewport's.
		mouse->set_global_position(Object::cast_to<InputEventMouse>(p_event.ptr())->get_position());
	}
	return copy;
}

ViewportGUI::Drag ViewportGUI::drag;
std::atomic<int> ViewportGUI::gui_count = 0;
bool ViewportGUI::taking_mouse = false;

ViewportGUI::ViewportGUI(Viewport *p_viewport) : viewport(p_viewport) {
	constexpr const char *delay = "gui/timers/tooltip_delay_sec";
	tooltip_delay = global_def_hidden(delay, 2, 0.5);
	ProjectSettings::get_singleton()->set_custom_property_info(
			delay, PropertyInfo(Variant::REAL, delay, PROPERTY_HINT_RANGE, "0,5,0.01,or_greater"));
	tooltip_vr_mode = global_def("gui/timers/tooltip_vr_mode", false);
	++gui_count;
}

ViewportGUI::~ViewportGUI() {
	if (--gui_count == 0) {
		// Nobody is left who could drop it.
		drag = Drag();
	}
}

void ViewportGUI::_gui_input_event(const Ref<InputEvent> &p_event) {
	FAIL_IF(p_event.is_null());
	// A flag left over from the event before would end the climb in `_gui_call_input` after the
	// first control that hears this one.
	event_accepted = false;
	const Ref<InputEventMouseButton> button = p_event;
	if (button.is_valid()) {
		button->is_pressed() ? _press(button) : _release(button);
		return;
	}
	const Ref<InputEventMouseMotion> motion = p_event;
	if (motion.is_valid()) {
		_move(motion);
	} else if (!_touch(p_event) && p_event->is_action_type()) {
		_action(p_event);
	}
}

void ViewportGUI::input_text(const String &p_text) {
	// While a container around the viewport is hidden the focus stays where it is, but text is
	// dropped, just as `_action` drops new keys.
	if (key_focus && !_is_in_hidden_container()) {
		key_focus->call("set_text", p_text);
	}
}

void ViewportGUI::_gui_accept_event() {
	event_accepted = true;
	if (viewport->is_inside_tree()) {
		viewport->set_input_as_handled();
	}
}

// Only the first button that goes down chooses a control; more of them follow it. With button 1
// held the mask is 1; button 2 makes it 3 and goes to the same control, even if the pointer has
// moved on to another, and closes no popups.
void ViewportGUI::_press(const Ref<InputEventMouseButton> &p_event) {
	const ObjectGuard guard(viewport);
	const Vector2 position = p_event->get_position();
	const int button = p_event->get_button_index();
	// Has to come first: a button whose release was never seen would leave the mask set, and this
	// press would go to the old control instead of the one under the pointer.
	_drop_released_buttons(button, p_event->get_device());
	if (!guard) {
		return;
	}
	if (mouse_focus_mask == 0) {
		const bool goes_on = _close_popups_for_press(position, button);
		if (!guard) {
			return;
		}
		// If the pointer is elsewhere the press still closes popups here, but it is not marked as
		// handled: the search below then yields null and the function ends there.
		if (!goes_on && !is_pointer_elsewhere) {
			viewport->set_input_as_handled();
			return;
		}
		Control *pressed = _find_pointed_at(position);
		if (!guard) {
			return;
		}
		mouse_focus = last_mouse_focus = pressed;
		if (!pressed) {
			if (button == BUTTON_LEFT) {
				HVKBackground::notice_click_on_scenery(viewport, nullptr);
			}
			return;
		}
		// A new left press allows one more attempt to drag, with the distance counted from zero.
		if (button == BUTTON_LEFT) {
			drag.accum = Vector2();
			drag.attempted = false;
		}
	}
	// `_release` leaves its bit in `heard_mask`, so bits of buttons that are up are removed here,
	// before the new one joins the mask. Otherwise an old bit could make a press that was met in a
	// pause look as if it had been heard.
	heard_mask &= mouse_focus_mask;
	mouse_focus_mask |= button_bit(button);
	last_press_device = p_event->get_device();

	// Cleared before handlers run. A drag that one of them forces sets it again and survives the
	// check further down; a drag that was under way before is ended by this left press.
	drag.is_new = false;
	// Made before any handler runs, because a search that one of them causes would overwrite
	// `focus_inv_xform`.
	const Ref<InputEvent> event = localised(p_event, focus_inv_xform);
	if (ScriptDebugger *debugger = ScriptDebugger::get_singleton(); debugger && mouse_focus) {
		Array clicked;
		clicked.push_back(mouse_focus->get_path());
		clicked.push_back(mouse_focus->get_class());
		debugger->send_message("click_ctrl", clicked);
	}
	// May run scripts that free the pressed control or take the mouse from it, which is why
	// `mouse_focus` is read again below.
	if (button == BUTTON_LEFT) {
		_give_click_focus();
	}
	// In a pause the control still gets the mouse but not the press. Its bit in `heard_mask` stays
	// unset, so that it isn't told of a release without a press.
	if (guard && mouse_focus && mouse_focus->can_process()) {
		heard_mask |= button_bit(button);
		is_pressing = true;
		_gui_call_input(mouse_focus, event);
	}
	if (guard) {
		is_pressing = false;
		viewport->set_input_as_handled();
	}
	// A drag can go on with no button held; the next left press then drops it. The control hears
	// of the press first.
	if (guard && drag.data.get_type() != Variant::NIL && !drag.is_new && button == BUTTON_LEFT) {
		_end_drag(mouse_focus, focus_inv_xform.xform(position));
	}
	if (guard) {
		_gui_cancel_tooltip();
	}
}

// Of what was held until now, a script may have kept the release for itself.
void ViewportGUI::_drop_released_buttons(int p_pressed, int p_device) {
	const Input *input = Input::get_singleton();
	const uint32_t pressed = button_bit(p_pressed);
	const uint32_t known = input ? input->get_mouse_button_mask() : 0;
	// Scripts also send presses of which the input knows nothing.
	uint32_t held = known & pressed ? known : UINT32_MAX;
	if (p_device == last_press_device) {
		// It can't press twice what it holds.
		held &= ~pressed;
	}
	// Say buttons 1 and 2 are held, mask 3, and the same device presses 1 again. If the input
	// reports 3, held is 2 and the control keeps the mouse for button 2. If it reports 1, held is
	// 0 and the focus is dropped. A first press finds mask 0 and drops the focus, too.
	if (mouse_focus_mask & held) {
		mouse_focus_mask &= held;
	} else {
		_drop_mouse_focus();
	}
}

// Closes those that the press is outside of. Returns whether the press goes on to what lies below.
bool ViewportGUI::_close_popups_for_press(const Vector2 &p_position, int p_button) {
	const ObjectGuard guard(viewport);
	modal_stack.sort_custom<Control::CComparator>();
	bool goes_on = true;
	// The top is read anew each round, since closing one popup may close or free others. Popups
	// below the one that contains the press stay open.
	while (Control *top = get_modal_stack_top()) {
		const ObjectGuard top_guard(top);
		const bool is_inside = top->has_point(to_local(top).xform(p_position));
		if (!guard) {
			return false;
		}
		if (!top_guard) {
			continue;
		}
		if (is_inside) {
			break;
		}
		// What was opened by this very press stays.
		if (top->data.modal_exclusive || top->data.modal_frame == Engine::get_singleton()->get_frames_drawn() || is_wheel(p_button)) {
			// The press is swallowed: turning the wheel outside a popup neither closes it nor
			// scrolls what lies below.
			return false;
		}
		// One popup that keeps the click to itself is enough to stop the press, but the loop goes
		// on and closes the rest that it is outside of.
		goes_on = goes_on && top->get_pass_on_modal_close_click();
		_close_popup(top);
		if (!guard) {
			return false;
		}
	}
	return goes_on;
}

void ViewportGUI::_close_popup(Control *p_popup) {
	const ObjectGuard guard(p_popup);
	// The popup is told first, then leaves the stack, then is hidden. Each step can run handlers
	// that free it or take it out of the tree, hence the repeated checks.
	p_popup->notification(Control::NOTIFICATION_MODAL_CLOSE);
	if (guard && p_popup->is_inside_tree()) {
		p_popup->_modal_stack_remove();
	}
	if (guard) {
		p_popup->hide();
	}
}

// Climbs from the pressed control to the first that accepts the focus. If there is none before a
// control that stops the mouse, the click counts as one on the scenery.
void ViewportGUI::_give_click_focus() {
	for (CanvasItem *item = mouse_focus; item; item = item->get_parent_item()) {
		Control *control = Object::cast_to<Control>(item);
		if (control && control->get_focus_mode() != Control::FOCUS_NONE) {
			if (control != key_focus) {
				control->grab_focus();
			}
			return;
		}
		// A button that takes no focus leaves it where it is, so that clicking one beside a text
		// field doesn't end the typing.
		if (Object::cast_to<BaseButton>(control)) {
			return;
		}
		if (control && control->get_mouse_filter() == Control::MOUSE_FILTER_STOP) {
			break;
		}
	}
	if (mouse_focus) {
		HVKBackground::notice_click_on_scenery(viewport, mouse_focus);
	}
}

void ViewportGUI::_release(const Ref<InputEventMouseButton> &p_event) {
	const ObjectGuard guard(viewport);
	const Vector2 position = p_event->get_position();
	const int button = p_event->get_button_index();
	// Where a viewport in a container has no control, the drag is left to the viewports around it.
	const bool may_drop = !_get_container() || (mouse_over && !is_pointer_elsewhere);
	if (drag.data.get_type() != Variant::NIL && button == BUTTON_LEFT && may_drop) {
		_end_drag(mouse_over, focus_inv_xform.xform(position));
		if (!guard) {
			return;
		}
	}
	mouse_focus_mask &= ~button_bit(button);
	if (!mouse_focus) {
		return;
	}
	const Ref<InputEvent> event = localised(p_event, focus_inv_xform);
	const bool was_captured = Viewport::is_mouse_captured();
	Control *target = mouse_focus;
	if (mouse_focus_mask == 0) {
		// Forgotten before the control hears of the release. A handler that gives the mouse to a
		// control is then not undone, and the hovering below follows its choice.
		mouse_focus = nullptr;
		// Opened by this click, which was too short to be handed over.
		if (PopupMenu *menu = Object::cast_to<PopupMenu>(std::exchange(mouse_click_grabber, nullptr))) {
			menu->end_opening_click();
		}
	}
	// A control that can't process and never heard the press hears nothing of the release either.
	if (target->can_process()) {
		_gui_call_input(target, event);
	} else if (heard_mask & button_bit(button)) {
		// Pressed before the pause.
		_take_mouse_from(target, button_bit(button), focus_inv_xform.xform(position));
	}
	if (!guard) {
		return;
	}
	// A pointer that was captured until now returns to its old place, which its next motion tells.
	const bool is_pointer_coming_back = was_captured && !Viewport::is_mouse_captured();
	if (mouse_focus_mask != 0) {
		mouse_over = mouse_focus;
	} else if (!is_pointer_coming_back) {
		// While a button was held the pressed control counted as hovered. Now the one that is
		// really under the pointer is looked up, without waiting for the next motion.
		Control *over = mouse_focus ? mouse_focus : _find_pointed_at(position);
		if (guard) {
			_hover(over);
		}
	}
	if (guard) {
		viewport->set_input_as_handled();
	}
}

void ViewportGUI::miss_event(const Ref<InputEvent> &p_event) {
	const InputEventMouseButton *button = Object::cast_to<InputEventMouseButton>(p_event.ptr());
	// Only buttons that are held here count. With mask 3, the release of button 2 gives 2, and the
	// control keeps the mouse for button 1; the release of button 3 gives 4 & 3 = 0 and is
	// ignored.
	const uint32_t released = button && !button->is_pressed() ? button_bit(button->get_button_index()) & mouse_focus_mask : 0;
	// If the viewport isn't cut off, its container may still hand the release on, and it is dealt
	// with in `_release`.
	if (released == 0 || !_is_cut_off()) {
		return;
	}
	mouse_focus_mask &= ~released;
	Control *target = mouse_focus_mask == 0 ? std::exchange(mouse_focus, nullptr) : mouse_focus;
	// A drag that a script began has none.
	if (target && heard_mask & released) {
		_take_mouse_from(target, released, target->get_local_mouse_position());
	}
}

void ViewportGUI::_move(const Ref<InputEventMouseMotion> &p_event) {
	const ObjectGuard guard(viewport);
	const Vector2 position = p_event->get_position();
	const bool is_left_held = p_event->get_button_mask() & BUTTON_MASK_LEFT;
	last_mouse_pos = position;
	if (!drag.attempted && mouse_focus && is_left_held) {
		_try_drag(p_event);
		if (!guard) {
			return;
		}
	}
	// Comes after the attempt to drag, which can take the mouse from the pressed control; from
	// then on what lies under the pointer counts. As long as a control has the mouse, no search is
	// made.
	Control *found = mouse_focus ? mouse_focus : _find_pointed_at(position);
	if (!guard) {
		return;
	}
	// Moves to the menu that opens where the pointer is.
	if (drag.data.get_type() == Variant::NIL && found && !_is_in_top_modal(found) && found->get_class() == "MenuButton") {
		// There is a top popup here: with none open, `_is_in_top_modal` returns true.
		const String popup_class = get_modal_stack_top()->get_class();
		if (popup_class == "PopupMenu" || popup_class == "PopupPanel") {
			const ObjectGuard found_guard(found);
			_switch_menu(found, popup_class);
			if (!guard) {
				return;
			}
			if (!found_guard || !found->is_inside_tree()) {
				found = nullptr;
			}
		}
	}
	_hover(found);
	if (!guard) {
		return;
	}
	// The drag is shared, so a viewport in a container that has no control under the pointer
	// leaves the preview to the viewports around it.
	if (mouse_over || !_get_container()) {
		_move_drag_preview(position);
		if (!guard) {
			return;
		}
	}
	OS *os = OS::get_singleton();
	if (!mouse_over) {
		const Input *input = Input::get_singleton();
		os->set_cursor_shape(input ? OS::CursorShape(input->get_default_cursor_shape()) : OS::CURSOR_ARROW);
		return;
	}

	// Computed anew, because `focus_inv_xform` still dates from the press while a button is held,
	// and the control may have moved since.
	const Transform2D inverse = to_local(mouse_over);
	const Ref<InputEvent> event = localised(p_event, inverse);
	if (p_event->get_button_mask() == 0) {
		_track_tooltip(mouse_over, position);
	}
	if (guard && mouse_over) {
		_update_cursor(mouse_over, inverse.xform(position));
	}
	if (guard && mouse_over && mouse_over->can_process()) {
		_gui_call_input(mouse_over, event);
	}
	if (guard) {
		viewport->set_input_as_handled();
	}
	// Comes after `_update_cursor` and so replaces the shape that was set there.
	if (guard && mouse_over && drag.data.get_type() != Variant::NIL && is_left_held) {
		const bool can_drop = _gui_drop(mouse_over, inverse.xform(position), true);
		os->set_cursor_shape(can_drop ? OS::CURSOR_CAN_DROP : OS::CURSOR_FORBIDDEN);
	}
}

// From an open menu to that of a neighbouring button.
void ViewportGUI::_switch_menu(Control *p_button, const String &p_popup_class) {
	Control *popup = get_modal_stack_top();
	Node *owner = popup->get_parent();
	// Climbs from a submenu to the outermost popup, whose parent is the menu button. With two
	// submenus open inside a menu this takes two steps, and the whole menu is closed rather than
	// its last part.
	while (owner && !owner->is_class("MenuButton") && owner->is_class(p_popup_class)) {
		popup = Object::cast_to<Control>(owner);
		owner = popup->get_parent();
	}
	BaseButton *button = Object::cast_to<BaseButton>(p_button);
	if (!owner || !owner->is_class("MenuButton") || !button || button->is_disabled()) {
		return;
	}
	const Node *owner_bar = owner->get_parent();
	const Node *button_bar = button->get_parent();
	// Either button may lie deeper than the other. With A in the bar and B in a box in the bar,
	// A's parent contains B. With A in the box and B in the bar, it is B's parent that contains
	// A's popup.
	if (!(owner_bar && owner_bar->is_a_parent_of(button)) && !(button_bar && button_bar->is_a_parent_of(popup))) {
		return;
	}
	const ObjectGuard guard(button);
	_close_popup(popup);
	if (guard) {
		button->on_pressed();
	}
}

void ViewportGUI::_update_cursor(Control *p_over, const Vector2 &p_position) {
	Vector2 position = p_position;
	Control::CursorShape shape = Control::CURSOR_ARROW;
	for (Control *control = p_over; control; control = control->get_parent_control()) {
		shape = control->get_cursor_shape(position);
		// The first control with a shape of its own decides. One that stops the mouse or is
		// top-level ends the search even with the plain arrow.
		if (shape != Control::CURSOR_ARROW || control->get_mouse_filter() == Control::MOUSE_FILTER_STOP || control->is_set_as_toplevel()) {
			break;
		}
		// Into the parent's coordinates: (5, 5) in an unscaled control placed at (10, 20) becomes
		// (15, 25).
		position = control->get_transform().xform(position);
	}
	// The cast below takes the number of one enum for that of the other, so both must keep their
	// shapes in the same order.
	static_assert(int(Control::CURSOR_HELP) == int(OS::CURSOR_HELP));
	OS::get_singleton()->set_cursor_shape(OS::CursorShape(shape));
}

void ViewportGUI::_hover(Control *p_over) {
	if (p_over == mouse_over) {
		return;
	}
	const ObjectGuard guard(viewport);
	// Remembered at once, so that it is forgotten again when a handler takes it away.
	Control *left = std::exchange(mouse_over, p_over);
	if (left) {
		_gui_call_notification(left, Control::NOTIFICATION_MOUSE_EXIT);
	}
	if (guard) {
		_gui_cancel_tooltip();
		// Read again instead of using `p_over`, which the exit handlers may have freed or
		// replaced.
		if (mouse_over) {
			_gui_call_notification(mouse_over, Control::NOTIFICATION_MOUSE_ENTER);
		}
	}
}

// Null stands for nothing open.
bool ViewportGUI::_is_in_top_modal(const Control *p_control) const {
	const Control *top = get_modal_stack_top();
	return !top || top == p_control || top->is_a_parent_of(p_control);
}

// Touches, gestures and drags on a screen. Returns whether the event is dealt with.
bool ViewportGUI::_touch(const Ref<InputEvent> &p_event) {
	const ObjectGuard guard(viewport);
	const InputEventScreenTouch *touch = Object::cast_to<InputEventScreenTouch>(p_event.ptr());
	const InputEventGesture *gesture = Object::cast_to<InputEventGesture>(p_event.ptr());
	const InputEventScreenDrag *screen_drag = Object::cast_to<InputEventScreenDrag>(p_event.ptr());
	Control *over = nullptr;
	if (touch && !touch->is_pressed()) {
		// Only the first finger has a control that is remembered, and it gets the release wherever
		// the finger is lifted. The release of another finger finds none.
		over = touch->get_index() == 0 ? last_mouse_focus : nullptr;
	} else if (touch) {
		over = _find_pointed_at(touch->get_position());
		if (!over && touch->get_index() == 0) {
			// Otherwise a touch on empty space would send its release to the control that was
			// pressed before.
			last_mouse_focus = nullptr;
		}
	} else if (gesture) {
		_gui_cancel_tooltip();
		over = _find_pointed_at(gesture->get_position());
	} else if (screen_drag) {
		over = mouse_focus ? mouse_focus : _find_pointed_at(screen_drag->get_position());
	}
	if (!guard || !over) {
		// Without a control, true means that the viewport is gone and the caller must not go on;
		// false means that nothing was hit.
		return !guard;
	}
	// Outside the top popup, new touches and screen drags are dropped, while gestures and releases
	// pass.
	if (!gesture && !(touch && !touch->is_pressed()) && !_is_in_top_modal(over)) {
		return true;
	}
	if (over->can_process()) {
		// A screen drag may go to the control that has the mouse, for which no search was made
		// just now, so its transform is computed here.
		_gui_call_input(over, p_event->xformed_by(screen_drag ? to_local(over) : focus_inv_xform));
	}
	if (guard) {
		viewport->set_input_as_handled();
	}
	return true;
}

// Keys, joypads and actions.
void ViewportGUI::_action(const Ref<InputEvent> &p_event) {
	const ObjectGuard guard(viewport);
	// The release of what a control heard going down gets through even if a container has been
	// hidden since. Without it the control would take the key for held.
	const bool ends_press = !p_event->is_pressed() && heard_press.is_valid() && heard_press->action_match(p_event, nullptr, nullptr, 0);
	if (ends_press) {
		heard_press.unref();
	} else if (_is_in_hidden_container()) {
		// What is typed now is for others. The focus waits here.
		return;
	}
	if (key_focus && !key_focus->is_visible_in_tree()) {
		key_focus->release_focus();
		if (!guard) {
			return;
		}
	}
	if (Control *focused = key_focus) {
		if (focused->can_process()) {
			if (p_event->is_pressed()) {
				heard_press = p_event;
			}
			// Unlike in `_gui_call_input`, the method comes before the signal, and the event
			// doesn't climb. If the method moved the focus, the signal is left out.
			focused->call_multilevel(names()._gui_input, p_event);
			if (guard && key_focus == focused) {
				focused->emit_signal(names().gui_input, p_event);
			}
			if (!guard) {
				return;
			}
		}
		if (event_accepted) {
			viewport->set_input_as_handled();
			return;
		}
	}

	static const StringName ui_cancel = StringName::create_static("ui_cancel");
	if (!modal_stack.empty() && is_step(p_event, ui_cancel)) {
		modal_stack.sort_custom<Control::CComparator>();
		Control *top = get_modal_stack_top();
		// An exclusive popup ignores the cancel action, and the event goes on to the step that
		// moves the focus.
		if (!top->data.modal_exclusive) {
			_close_popup(top);
			if (guard) {
				viewport->set_input_as_handled();
			}
			return;
		}
	}
	// The dead zone of an action may end before a stick counts as pressed.
	if (key_focus && (p_event->is_pressed() || Object::cast_to<InputEventJoypadMotion>(p_event.ptr()))) {
		_move_focus(p_event);
	}
}

void ViewportGUI::_move_focus(const Ref<InputEvent> &p_event) {
	static const StringName focus_next = StringName::create_static("ui_focus_next");
	static const StringName focus_prev = StringName::create_static("ui_focus_prev");
	static const struct {
		StringName action;
		Margin side;
	} directions[] = {
		{ StringName::create_static("ui_up"), MARGIN_TOP },
		{ StringName::create_static("ui_left"), MARGIN_LEFT },
		{ StringName::create_static("ui_right"), MARGIN_RIGHT },
		{ StringName::create_static("ui_down"), MARGIN_BOTTOM },
	};
	const auto is_just_pressed = [&](const StringName &p_action) {
		// A stick that is held over can send many events that match the action. Asking the input
		// as well limits the focus to one move each time the action goes down.
		return p_event->is_action_pressed(p_action) && Input::get_singleton()->is_action_just_pressed(p_action);
	};

	// The last one that matches counts.
	Control *next = nullptr;
	if (is_just_pressed(focus_next)) {
		next = key_focus->find_next_valid_focus();
	}
	if (is_just_pressed(focus_prev)) {
		next = key_focus->find_prev_valid_focus();
	}
	const InputEventKey *key = Object::cast_to<InputEventKey>(p_event.ptr());
	// Modifiers rule out only the four directions, since the actions above may need one, such as
	// Shift+Tab for the previous control.
	if (!key || key->get_modifier_mask() == 0) {
		for (const auto &direction : directions) {
			if (is_just_pressed(direction.action)) {
				next = key_focus->_get_focus_neighbour(direction.side);
			}
		}
	}
	if (next) {
		const ObjectGuard guard(viewport);
		next->grab_focus();
		if (guard) {
			viewport->set_input_as_handled();
		}
	}
}

// Delivers the event to the control and those above it, until it is accepted or stopped.
void ViewportGUI::_gui_call_input(Control *p_control, const Ref<InputEvent> &p_event) {
	const ObjectGuard guard(viewport);
	const InputEventMouseButton *button = Object::cast_to<InputEventMouseButton>(p_event.ptr());
	const bool is_scroll = (button && is_wheel(button->get_button_index())) || Object::cast_to<InputEventPanGesture>(p_event.ptr());
	Ref<InputEvent> event = p_event;
	for (CanvasItem *item = p_control; item;) {
		const ObjectGuard item_guard(item);
		if (Control *control = Object::cast_to<Control>(item)) {
			// The order matters: the flag belongs to this object and the control may be freed, so
			// both guards are asked before either is touched.
			const auto is_over = [&] { return !guard || !item_guard || event_accepted || !control->is_inside_tree(); };
			if (control->get_mouse_filter() != Control::MOUSE_FILTER_IGNORE) {
				control->emit_signal(names().gui_input, event);
				if (is_over()) {
					return;
				}
			}
			// The signal may have changed it.
			if (control->get_mouse_filter() != Control::MOUSE_FILTER_IGNORE) {
				control->call_multilevel(names()._gui_input, event);
				if (is_over()) {
					return;
				}
			}
			// Wheel and pan events climb past a control that stops the mouse, so that a scrolling
			// parent can still hear them.
			if (control->get_mouse_filter() == Control::MOUSE_FILTER_STOP && !is_scroll) {
				return;
			}
		}
		if (item->is_set_as_toplevel()) {
			return;
		}
		// Each step up turns the position into the parent's coordinates. It starts from the event
		// of the step before, so the transforms add up.
		event = event->xformed_by(item->get_transform());
		item = item->get_parent_item();
	}
}

// Uses no member of this object, so only the control needs a guard. Parents are told as well: when
// the pointer goes from one child to another and neither stops the mouse, the parent hears an exit
// and then an enter.
void ViewportGUI::_gui_call_notification(Control *p_control, int p_what) {
	for (CanvasItem *item = p_control; item; item = item->get_parent_item()) {
		if (Control *control = Object::cast_to<Control>(item)) {
			const ObjectGuard guard(control);
			if (control->get_mouse_filter() != Control::MOUSE_FILTER_IGNORE) {
				control->notification(p_what);
			}
			if (!guard || !control->is_inside_tree() || control->get_mouse_filter() == Control::MOUSE_FILTER_STOP) {
				return;
			}
		}
	}
}

// To all nodes of a viewport.
void ViewportGUI::_propagate_viewport_notification(Node *p_node, int p_what) {
	const ObjectGuard guard(p_node);
	p_node->notification(p_what);
	// The count is read each round because handlers may remove children. Viewports inside are
	// skipped with all that they contain.
	for (int i = 0; guard && i < p_node->get_child_count(); ++i) {
		Node *child = p_node->get_child(i);
		if (!Object::cast_to<Viewport>(child)) {
			_propagate_viewport_notification(child, p_what);
		}
	}
}

// The topmost control at the point.
Control *ViewportGUI::_gui_find_control(const Vector2 &p_point) {
	if (subwindow_visibility_dirty) {
		// Clearing the list destroys entries that a search further up the call chain may be
		// standing on, if a script it asked has led here. The changed count makes that search end.
		++departures;
		subwindows.clear();
		for (Control *subwindow : all_known_subwindows) {
			if (subwindow->is_visible_in_tree()) {
				subwindows.push_back(subwindow);
			}
		}
		subwindow_visibility_dirty = false;
		subwindow_order_dirty = true;
	}
	if (subwindow_order_dirty) {
		modal_stack.sort_custom<Control::CComparator>();
		subwindows.sort_custom<Control::CComparator>();
		subwindow_order_dirty = false;
	}
	const ObjectGuard guard(viewport);
	Control *found = _find_in_list(subwindows, p_point);
	if (found || !guard) {
		return found;
	}
	if (roots_order_dirty) {
		roots.sort_custom<Control::CComparator>();
		if (Entry *background = roots.find(HVKBackground::find())) {
			// The front of the list is searched last, so the background is hit only where no other
			// root is.
			roots.move_to_front(background);
		}
		roots_order_dirty = false;
	}
	return _find_in_list(roots, p_point);
}

Control *ViewportGUI::_find_in_list(const List<Control *> &p_list, const Vector2 &p_point) {
	const ObjectGuard guard(viewport);
	const uint32_t known_departures = departures;
	for (const Entry *entry = p_list.back(); entry; entry = entry->prev()) {
		Control *control = entry->get();
		if (!control->is_visible_in_tree()) {
			continue;
		}
		const CanvasItem *parent = control->get_parent_item();
		// The transform of what the control hangs in, without its own, which
		// `_gui_find_control_at_pos` multiplies in.
		const Transform2D xform = parent ? parent->get_global_transform_with_canvas() : control->get_canvas_transform();
		Control *found = _gui_find_control_at_pos(control, p_point, xform, focus_inv_xform);
		// Scripts were asked, and may have changed the list.
		if (found || !guard || departures != known_departures) {
			return found;
		}
	}
	return nullptr;
}

// Children are searched before their parent, and the last child first, as it is drawn on top.
// `r_inv_xform` is written only on a hit. Example: an item at (100, 50) with scale 2 turns the
// point (120, 70) into its own (10, 10).
Control *ViewportGUI::_gui_find_control_at_pos(
		CanvasItem *p_item, const Vector2 &p_point, const Transform2D &p_xform, Transform2D &r_inv_xform) {
	if (!p_item->is_visible() || p_item->get_instance_id() == last_tooltip_popup) {
		return nullptr;
	}
	const Transform2D matrix = p_xform * p_item->get_transform();
	// A scale of zero can't be inverted, and nothing below such an item has an area to hit.
	if (matrix.basis_determinant() == 0) {
		return nullptr;
	}
	const ObjectGuard viewport_guard(viewport);
	const ObjectGuard guard(p_item);
	Control *control = Object::cast_to<Control>(p_item);
	const Transform2D inverse = matrix.affine_inverse();
	const Vector2 point = inverse.xform(p_point);
	const bool clips = control && control->clips_input();
	// A control that clips hides children outside its own area, so they aren't searched there.
	// Children of others can be hit even beyond the parent's edge.
	if (guard && (!clips || control->has_point(point))) {
		for (int i = guard && viewport_guard ? p_item->get_child_count() - 1 : -1; i >= 0; --i) {
			CanvasItem *child = Object::cast_to<CanvasItem>(p_item->get_child(i));
			if (!child || child->is_set_as_toplevel()) {
				continue;
			}
			Control *found = _gui_find_control_at_pos(child, p_point, matrix, r_inv_xform);
			if (found || !viewport_guard || !guard) {
				return found;
			}
			// Scripts may have removed children. If two of five are left after the search at index
			// 4, i becomes 2, and the loop goes on with index 1, the last one.
			i = MIN(i, p_item->get_child_count());
		}
	}
	if (!guard || !control || (control->get_mouse_filter() == Control::MOUSE_FILTER_IGNORE && control != looked_for) ||
			!control->has_point(point)) {
		return nullptr;
	}
	// Checked again, because `has_point` can run a script.
	if (!viewport_guard || !guard || !control->is_inside_tree()) {
		return nullptr;
	}
	const Control *preview = _get_drag_preview();
	// The preview follows the pointer and would otherwise be hit in place of the control that it
	// is dropped on.
	if (preview && (control == preview || preview->is_a_parent_of(control))) {
		return nullptr;
	}
	r_inv_xform = inverse;
	return control;
}

ViewportContainer *ViewportGUI::_get_container() const { return Object::cast_to<ViewportContainer>(viewport->get_parent()); }

bool ViewportGUI::_is_in_hidden_container() const {
	const ViewportContainer *container = _get_container();
	// Asks the viewport around the container as well, so that a container hidden further out
	// counts, too.
	return container && (!container->is_visible_in_tree() || container->get_viewport()->get_gui()._is_in_hidden_container());
}

bool ViewportGUI::_is_cut_off() const {
	const ViewportContainer *container = _get_container();
	return viewport->is_input_disabled() ||
			(container && (!container->can_process() || container->get_viewport()->get_gui()._is_cut_off()));
}

bool ViewportGUI::keeps_pointer_from(Control *p_container, const Vector2 &p_point, bool p_is_mouse) {
	if (is_pointer_elsewhere || !_is_in_top_modal(p_container)) {
		return true;
	}
	const auto holds = [=](const CanvasItem *p_item) { return p_item == p_container || p_item->is_a_parent_of(p_container); };
	if (mouse_focus && p_is_mouse) {
		// The control that has the mouse decides, wherever the pointer is: it lets the container
		// have the event only if it is the container or lies above it in the tree.
		return !holds(mouse_focus);
	}
	const ObjectGuard guard(viewport);
	const ObjectGuard container_guard(p_container);
	// This is only a question, so the search must not leave its transform behind: a held button
	// still needs the one from its press.
	const Transform2D known_inv_xform = focus_inv_xform;
	looked_for = p_container;
	CanvasItem *item = _gui_find_control(p_point);
	if (!guard) {
		return true;
	}
	// Reset before any return that follows, or later searches would go on finding a container that
	// ignores the mouse.
	looked_for = nullptr;
	focus_inv_xform = known_inv_xform;
	if (!container_guard) {
		return true;
	}
	// Climbs from what was hit until it meets the container or a parent of it. Coming that far
	// means that nothing in between wants the pointer.
	for (; item && !holds(item); item = item->get_parent_item()) {
		Control *control = Object::cast_to<Control>(item);
		if (!control) {
			continue;
		}
		if (control->get_focus_mode() != Control::FOCUS_NONE || Object::cast_to<BaseButton>(control)) {
			return true;
		}
		if (drag.data.get_type() != Variant::NIL) {
			const ObjectGuard control_guard(control);
			// A script may answer here, so the guards are asked after it. If something is gone,
			// the function ends without touching it again.
			if (control->can_drop_data(to_local(control).xform(p_point), drag.data) || !guard || !container_guard || !control_guard) {
				return true;
			}
		}
		// Nothing above this control would hear the event, and the control itself wants neither
		// clicks nor the drag, so the pointer is let through.
		if (control->get_mouse_filter() == Control::MOUSE_FILTER_STOP) {
			return false;
		}
	}
	return false;
}
