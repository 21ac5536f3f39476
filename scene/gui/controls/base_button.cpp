/*
 * Brings the mouse, "ui_accept" and the shortcut together in process_press_event, which keeps the
 * held flags and decides whether a press counts. One that counts goes out through notify_toggled,
 * in toggle mode, and then notify_pressed; both call the script, the virtual method and the signal
 * in that order. Handlers may free the button on the way, so an ObjectGuard is asked before
 * members are touched again. A group knows its members by plain pointers, which the buttons enter
 * and erase themselves, while the buttons hold the group by reference.
 */
#include "scene/gui/controls/base_button.h"

#include "core/input/input_codes.h"
#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "core/script/script_language.h"
#include "scene/gui/controls/navigation.h"
#include "scene/gui/short_cut.h"
#include "scene/gui/viewport_gui.h"
#include "scene/tree/scene_string_names.h"
#include "scene/viewport/viewport.h"

static const SceneStringNames &names() { return *SceneStringNames::get_singleton(); }

BaseButton::BaseButton() { set_focus_mode(FOCUS_ALL); }

BaseButton::~BaseButton() {
	// The group may outlive the button, and its plain pointer would dangle.
	if (button_group.is_valid()) {
		button_group->members.erase(this);
	}
}

void BaseButton::_gui_input(const Ref<InputEvent> &p_event) {
	FAIL_IF(p_event.is_null());
	if (status.disabled) {
		return;
	}
	static const StringName ui_accept = StringName::create_static("ui_accept");
	const InputEventMouseButton *button = cast_to<InputEventMouseButton>(p_event.ptr());
	const int index = button ? button->get_button_index() : 0;
	// Mouse button 1 has bit 0, so a mask of 5 takes the buttons 1 and 3. The range keeps the
	// shift within an int, and 0 stands for events that are no mouse button.
	const bool is_masked = index >= 1 && index <= 31 && button_mask & (1 << (index - 1));
	// Echoes are dropped, or a key kept down would press again and again.
	if (is_masked || (is_change(p_event, ui_accept) && !p_event->is_echo())) {
		process_press_event(p_event, is_masked ? p_event->is_pressed() : p_event->is_action_pressed(ui_accept));
		return;
	}
	const InputEventMouseMotion *motion = cast_to<InputEventMouseMotion>(p_event.ptr());
	if (motion && status.held) {
		const bool was_inside = status.held_inside;
		// Sliding off the button does not end the press: held stays, so coming back before the
		// release lets it fire after all.
		status.held_inside = has_point(motion->get_position());
		if (was_inside != status.held_inside) {
			update();
		}
	}
}

void BaseButton::_unhandled_input(const Ref<InputEvent> &p_event) {
	FAIL_IF(p_event.is_null());
	if (status.disabled || !is_visible_in_tree() || p_event->is_echo() || shortcut.is_null()) {
		return;
	}
	const InputEventKey *key = cast_to<InputEventKey>(p_event.ptr());
	const bool is_press = p_event->is_pressed();
	bool ends_press = false;
	// For a shortcut of Ctrl+S the press stores S. If Ctrl goes up first, the release of S no
	// longer matches the shortcut, but it matches the stored key and so still ends the press.
	if (key && shortcut_key != 0 && key->get_scancode() == shortcut_key) {
		// When it goes down again, its release went elsewhere.
		shortcut_key = 0;
		ends_press = !is_press;
	}
	if (!ends_press && !shortcut->is_shortcut(p_event)) {
		return;
	}
	// Not from behind an open popup.
	const Control *top = get_viewport()->get_gui().get_modal_stack_top();
	// A popup that holds the button itself does not block it. When a popup has opened since the
	// press, the release is still let through to end it, but with held cleared it fires nothing.
	if (top && !top->is_a_parent_of(this)) {
		if (!ends_press) {
			return;
		}
		status.held = false;
	}
	// Stored only after the popup check, so that a press that was turned away leaves no key
	// behind.
	if (key && is_press) {
		shortcut_key = key->get_scancode();
	}
	process_press_event(p_event, is_press);
}

void BaseButton::process_press_event(const Ref<InputEvent> &p_event, bool p_is_press) {
	const InputEventMouseButton *button = cast_to<InputEventMouseButton>(p_event.ptr());
	// Whatever comes of it. The drawing waits until the handlers are through.
	update();
	// A right press leaves held alone, so it does not start a press that its release could fire.
	if (p_is_press && button && button->get_button_index() == BUTTON_RIGHT) {
		emit_signal("right_pressed", p_event);
		return;
	}
	const ObjectGuard guard(this);
	if (p_is_press) {
		status.held = status.held_inside = true;
		emit_signal("button_down");
		if (!guard) {
			return;
		}
	}
	// Such a release must not fire, so held is cleared ahead of the test below. "button_up" is
	// still emitted.
	if (!p_is_press && button && ViewportGUI::is_taking_mouse()) {
		status.held = false;
	}
	// One test serves both modes, as the event has to be the kind that the mode waits for.
	// Dragging, scrolling, losing the focus and disabling clear held, and a release after them
	// does nothing here.
	if (status.held && status.held_inside && action_mode == (p_is_press ? ACTION_MODE_BUTTON_PRESS : ACTION_MODE_BUTTON_RELEASE)) {
		if (toggle_mode) {
			// The toggle is complete with the press. If held stayed set, get_draw_mode would take
			// the new state for one about to flip and draw it the wrong way round.
			if (p_is_press) {
				status.held = status.held_inside = false;
			}
			status.pressed = !status.pressed;
			// May set the state back to true: a click on the pressed member of a group makes it
			// false here and true again there. Therefore the field is read again for
			// notify_toggled.
			unpress_group_peers();
			if (guard) {
				notify_toggled(status.pressed);
			}
		}
		if (guard) {
			notify_pressed();
		}
	}
	if (!guard || p_is_press) {
		return;
	}
	// The hover ends with a release outside, without waiting for NOTIFICATION_MOUSE_EXIT.
	if (button && !has_point(button->get_position())) {
		status.hovered = false;
	}
	// Cleared before the signal, so that handlers of "button_up" find a button without toggle mode
	// no longer pressed.
	status.held = status.held_inside = false;
	emit_signal("button_up");
}

// In toggle mode this runs after notify_toggled, so its handlers already meet the new state.
void BaseButton::notify_pressed() {
	const ObjectGuard guard(this);
	if (ScriptInstance *instance = get_script_instance()) {
		instance->call(names()._pressed);
	}
	if (guard) {
		on_pressed();
	}
	if (guard) {
		emit_signal("pressed");
	}
}

// The value is passed along rather than read from the status, so all three listeners hear the same
// one even if a handler changes the state between them.
void BaseButton::notify_toggled(bool p_pressed) {
	const ObjectGuard guard(this);
	if (ScriptInstance *instance = get_script_instance()) {
		instance->call(names()._toggled, p_pressed);
	}
	if (guard) {
		on_toggled(p_pressed);
	}
	if (guard) {
		emit_signal("toggled", p_pressed);
	}
}

void BaseButton::unpress_group_peers() {
	if (button_group.is_null()) {
		return;
	}
	if (toggle_mode) {
		// Clicks never leave a group without a pressed member.
		status.pressed = true;
	}
	// The handlers may take members away, and this one with its group.
	const Ref<ButtonGroup> group = button_group;
	// Ids are collected first, because a handler may change the set while it is being walked.
	Vector<ObjectID> members;
	for (const BaseButton *member : group->members) {
		if (member != this) {
			members.push_back(member->get_instance_id());
		}
	}
	for (const ObjectID id : members) {
		BaseButton *member = cast_to<BaseButton>(ObjectDB::get_instance(id));
		// Checked at its turn, since handlers of an earlier peer may have freed this one, moved it
		// to another group or released it. The loop uses local variables and no fields of this
		// button, so it can finish even if this button is gone.
		if (member && member->button_group == group && member->toggle_mode && member->status.pressed) {
			member->status.pressed = false;
			member->update();
			member->notify_toggled(false);
		}
	}
}

void BaseButton::set_pressed(bool p_pressed) {
	// Setting the state it already has ends here, which also stops handlers that set each other's
	// buttons from going round forever.
	if (!toggle_mode || status.pressed == p_pressed) {
		return;
	}
	const ObjectGuard guard(this);
	status.pressed = p_pressed;
	update();
	// Setting false leaves the peers alone, so code can empty a group where a click can't.
	if (p_pressed) {
		unpress_group_peers();
	}
	if (guard) {
		notify_toggled(status.pressed);
	}
}

void BaseButton::set_disabled(bool p_disabled) {
	if (status.disabled == p_disabled) {
		return;
	}
	status.disabled = p_disabled;
	if (p_disabled) {
		// A toggle keeps its state while disabled. A press under way is given up, and its release
		// is ignored by _gui_input.
		status.pressed = status.pressed && toggle_mode;
		status.held = status.held_inside = false;
	}
	update();
}

BaseButton::DrawMode BaseButton::get_draw_mode() const {
	if (status.disabled) {
		return DRAW_DISABLED;
	}
	if (!status.held) {
		if (status.hovered) {
			return status.pressed ? DRAW_HOVER_PRESSED : DRAW_HOVER;
		}
		return status.pressed ? DRAW_PRESSED : DRAW_NORMAL;
	}
	// What the release would make of it.
	const bool is_down = status.held_inside || keep_pressed_outside;
	// A pressed toggle that is held with the pointer on it draws as normal, as true equals true;
	// once the pointer slides off, it draws as pressed again. When pressed is false, the look just
	// follows is_down.
	return is_down != status.pressed ? DRAW_PRESSED : DRAW_NORMAL;
}

void BaseButton::set_shortcut(const Ref<ShortCut> &p_shortcut) {
	shortcut = p_shortcut;
	// Without a shortcut there is nothing to listen for. This switches the callback for overrides
	// in subclasses as well.
	set_process_unhandled_input(shortcut.is_valid());
}

Ref<ShortCut> BaseButton::get_shortcut() const { return shortcut; }

String BaseButton::get_tooltip(const Point2 &p_at_position) const {
	const String tooltip = Control::get_tooltip(p_at_position);
	if (!shortcut_in_tooltip || shortcut.is_null() || !shortcut->is_valid()) {
		return tooltip;
	}
	const String text = shortcut->get_name() + " (" + shortcut->get_as_text() + ")";
	// Case is ignored, so a tooltip "save" for a shortcut named "Save" is not shown twice. A
	// different tooltip goes on a line of its own below.
	return shortcut->get_name().nocasecmp_to(tooltip) == 0 ? text : text + "\n" + tooltip;
}

void BaseButton::set_button_group(const Ref<ButtonGroup> &p_group) {
	// The old group is left first, so setting the same group again still ends with one entry. The
	// pressed states of the members stay as they are.
	if (button_group.is_valid()) {
		button_group->members.erase(this);
	}
	button_group = p_group;
	if (button_group.is_valid()) {
		button_group->members.insert(this);
	}
	update();
}

void BaseButton::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_MOUSE_ENTER:
			status.hovered = true;
			update();
			emit_signal("mouse_enter");
			break;
		case NOTIFICATION_MOUSE_EXIT:
			status.hovered = false;
			update();
			emit_signal("mouse_exit");
			break;
		case NOTIFICATION_DRAG_BEGIN:
		case NOTIFICATION_SCROLL_BEGIN:
			// The gesture takes over the press, and the later release finds nothing held.
			// held_inside may stay, as it is read only together with held.
			if (status.held) {
				status.held = false;
				update();
			}
			break;
		case NOTIFICATION_FOCUS_ENTER:
			// A button reached by keyboard is drawn like one under the pointer.
			status.hovered = true;
			update();
			break;
		case NOTIFICATION_FOCUS_EXIT:
			if (status.held || status.hovered) {
				status.held = status.hovered = false;
				update();
			}
			break;
		case NOTIFICATION_EXIT_TREE:
		case NOTIFICATION_VISIBILITY_CHANGED:
			// The visibility notification comes for showing, too, and must not reset anything
			// then. A button that is hidden or out of the tree may miss its release and the
			// pointer's exit, and would otherwise come back held or hovered.
			if (p_what == NOTIFICATION_EXIT_TREE || !is_visible_in_tree()) {
				status.pressed = status.pressed && toggle_mode;
				status.hovered = status.held = status.held_inside = false;
			}
			break;
	}
}

void BaseButton::_bind_methods() {
	ClassDB::bind_method({ "_gui_input" }, &BaseButton::_gui_input);
	ClassDB::bind_method({ "_unhandled_input" }, &BaseButton::_unhandled_input);
	ClassDB::bind_method({ "set_pressed", "pressed" }, &BaseButton::set_pressed);
	ClassDB::bind_method({ "is_pressed" }, &BaseButton::is_pressed);
	ClassDB::bind_method({ "is_hovered" }, &BaseButton::is_hovered);
	ClassDB::bind_method({ "set_toggle_mode", "enabled" }, &BaseButton::set_toggle_mode);
	ClassDB::bind_method({ "is_toggle_mode" }, &BaseButton::is_toggle_mode);
	ClassDB::bind_method({ "set_shortcut_in_tooltip", "enabled" }, &BaseButton::set_shortcut_in_tooltip);
	ClassDB::bind_method({ "is_shortcut_in_tooltip_enabled" }, &BaseButton::is_shortcut_in_tooltip_enabled);
	ClassDB::bind_method({ "set_disabled", "disabled" }, &BaseButton::set_disabled);
	ClassDB::bind_method({ "is_disabled" }, &BaseButton::is_disabled);
	ClassDB::bind_method({ "set_action_mode", "mode" }, &BaseButton::set_action_mode);
	ClassDB::bind_method({ "get_action_mode" }, &BaseButton::get_action_mode);
	ClassDB::bind_method({ "set_button_mask", "mask" }, &BaseButton::set_button_mask);
	ClassDB::bind_method({ "get_button_mask" }, &BaseButton::get_button_mask);
	ClassDB::bind_method({ "get_draw_mode" }, &BaseButton::get_draw_mode);
	ClassDB::bind_method({ "set_keep_pressed_outside", "enabled" }, &BaseButton::set_keep_pressed_outside);
	ClassDB::bind_method({ "is_keep_pressed_outside" }, &BaseButton::is_keep_pressed_outside);
	ClassDB::bind_method({ "set_shortcut", "shortcut" }, &BaseButton::set_shortcut);
	ClassDB::bind_method({ "get_shortcut" }, &BaseButton::get_shortcut);
	ClassDB::bind_method({ "set_button_group", "button_group" }, &BaseButton::set_button_group);
	ClassDB::bind_method({ "get_button_group" }, &BaseButton::get_button_group);

	BIND_SIGNAL(MethodInfo("pressed"));
	BIND_SIGNAL(MethodInfo("right_pressed", PropertyInfo(Variant::OBJECT, "event")));
	BIND_SIGNAL(MethodInfo("button_up"));
	BIND_SIGNAL(MethodInfo("button_down"));
	BIND_SIGNAL(MethodInfo("toggled", PropertyInfo(Variant::BOOL, "button_pressed")));
	BIND_SIGNAL(MethodInfo("mouse_enter"));
	BIND_SIGNAL(MethodInfo("mouse_exit"));

	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "disabled"), "set_disabled", "is_disabled");
	// Before the state, which counts only in toggle mode.
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "toggle_mode"), "set_toggle_mode", "is_toggle_mode");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "shortcut_in_tooltip"), "set_shortcut_in_tooltip", "is_shortcut_in_tooltip_enabled");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "pressed"), "set_pressed", "is_pressed");
	// The names in the hint follow the order of ActionMode, as their position is the value that is
	// stored.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "action_mode", PROPERTY_HINT_ENUM, "Button Press,Button Release"), "set_action_mode",
			"get_action_mode");
	// The flags take the bits from the lowest up, left 1, right 2 and middle 4, which is the
	// layout that _gui_input tests.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "button_mask", PROPERTY_HINT_FLAGS, "Mouse Left, Mouse Right, Mouse Middle"),
			"set_button_mask", "get_button_mask");
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "shortcut", PROPERTY_HINT_RESOURCE_TYPE, "ShortCut"), "set_shortcut", "get_shortcut");
	BIND_PROPERTY(
			PropertyInfo(Variant::OBJECT, "group", PROPERTY_HINT_RESOURCE_TYPE, "ButtonGroup"), "set_button_group", "get_button_group");

	BIND_ENUM_CONSTANT(DRAW_NORMAL);
	BIND_ENUM_CONSTANT(DRAW_PRESSED);
	BIND_ENUM_CONSTANT(DRAW_HOVER);
	BIND_ENUM_CONSTANT(DRAW_DISABLED);
	BIND_ENUM_CONSTANT(DRAW_HOVER_PRESSED);
	BIND_ENUM_CONSTANT(ACTION_MODE_BUTTON_PRESS);
	BIND_ENUM_CONSTANT(ACTION_MODE_BUTTON_RELEASE);
}

BaseButton *ButtonGroup::get_pressed_button() const {
	for (BaseButton *member : members) {
		// A member without toggle mode counts as pressed just while it is held.
		if (member->is_pressed()) {
			return member;
		}
	}
	return nullptr;
}

// Appends to the list, and leaves what is already in it.
void ButtonGroup::get_buttons(List<BaseButton *> *r_buttons) const {
	for (BaseButton *member : members) {
		r_buttons->push_back(member);
	}
}

Array ButtonGroup::_get_buttons() const {
	Array buttons;
	for (BaseButton *member : members) {
		buttons.push_back(member);
	}
	return buttons;
}

void ButtonGroup::_bind_methods() {
	ClassDB::bind_method({ "get_pressed_button" }, &ButtonGroup::get_pressed_button);
	// Scripts get the version that returns an Array, under the name of the one that fills a List.
	ClassDB::bind_method({ "get_buttons" }, &ButtonGroup::_get_buttons);
}
