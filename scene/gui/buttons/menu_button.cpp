/*
 * Ties a button to a popup menu that is its child. A press sends "about_to_show", which lets
 * listeners fill the menu, then puts the popup under the button and opens it. The popup's own
 * signals set the pressed state, so the button stays down as long as the menu is open. The popup
 * can be gone before the button, so the methods here test `menu` before they use it.
 */
#include "scene/gui/buttons/menu_button.h"

#include "core/input/input_event.h"
#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "scene/gui/controls/look.h"
#include "scene/gui/viewport_gui.h"
#include "scene/viewport/viewport.h"

MenuButton::MenuButton() {
	set_flat(true);
	set_toggle_mode(true);
	set_focus_mode(FOCUS_NONE);
	set_process_unhandled_key_input(true);
	// The menu opens as the pointer goes down, not on release.
	set_action_mode(ACTION_MODE_BUTTON_PRESS);

	PopupMenu *popup = memnew(PopupMenu);
	add_child(popup);
	menu = ChildPart<PopupMenu>(popup);
	// The click that closes it must not open it again.
	popup->set_pass_on_modal_close_click(false);
	// The bound value becomes the argument of `set_pressed`: true when the popup is about to show,
	// false when it hides.
	for (const bool pressed : { true, false }) {
		Vector<Variant> binds;
		binds.push_back(pressed);
		popup->connect(pressed ? "about_to_show"_name : "popup_hide"_name, this, "set_pressed"_name, binds);
	}
}

void MenuButton::on_pressed() {
	// Listeners may free the button or the popup, so `menu` is read only after the signal and only
	// if the button still exists.
	const ObjectGuard button_guard(this);
	emit_signal("about_to_show"_name);
	PopupMenu *popup = button_guard ? menu.get() : nullptr;
	if (!popup) {
		return;
	}
	const ObjectGuard guard(popup);
	const Size2 size = get_size();
	const Point2 position = get_global_position();
	const Size2 scale = get_global_transform().get_scale();
	// The size is in the button's own units, hence the scale: at y 100, 30 high and scaled by 2,
	// the popup starts at 160.
	popup->set_global_position(position + Vector2(0, size.y * scale.y));
	if (guard) {
		popup->set_size(Size2(size.x, 0));
	}
	if (guard) {
		popup->set_scale(scale);
		// The button's rectangle as the popup sees it, so position and scale must be set before.
		// In the example above it starts at (100 - 160) / 2 = -30 and ends at 0, the popup's upper
		// edge.
		popup->set_opener_rect(Rect2((position - popup->get_global_position()) / popup->get_scale(), size));
		popup->popup();
	}
}

void MenuButton::_unhandled_key_input(const Ref<InputEvent> &p_event) {
	FAIL_IF(p_event.is_null());
	const bool is_for_shortcuts = cast_to<InputEventKey>(p_event.ptr()) || cast_to<InputEventJoypadButton>(p_event.ptr()) ||
			cast_to<InputEventAction>(p_event.ptr());
	PopupMenu *popup = menu.get();
	// Echoes are left out, so a key held down activates an item once.
	if (disable_shortcuts || !popup || !p_event->is_pressed() || p_event->is_echo() || !is_for_shortcuts) {
		return;
	}
	if (!get_parent() || !is_visible_in_tree() || is_disabled()) {
		return;
	}
	const Control *top = get_viewport()->get_gui().get_modal_stack_top();
	const ObjectGuard guard(this);
	// The second argument is true while the topmost modal control doesn't contain this button.
	// Activating an item may free the button, hence the guard before `accept_event`.
	if (popup->activate_item_for_event(p_event, top && !top->is_a_parent_of(this)) && guard) {
		accept_event();
	}
}

void MenuButton::_notification(int p_what) {
	// Also reached when a parent is hidden; the menu would otherwise stay open without its button.
	if (p_what == NOTIFICATION_VISIBILITY_CHANGED && !is_visible_in_tree()) {
		if (PopupMenu *popup = menu.get()) {
			popup->hide();
		}
	}
}

void MenuButton::_set_items(const Array &p_items) {
	if (PopupMenu *popup = menu.get()) {
		// The button keeps no items itself: they live in the popup, and the property only passes
		// them on.
		popup->set("items"_name, p_items);
	}
}

Array MenuButton::_get_items() const {
	const PopupMenu *popup = menu.get();
	return popup ? Array(popup->get("items"_name)) : Array();
}

void MenuButton::_bind_methods() {
	ClassDB::bind_method({ "get_popup" }, &MenuButton::get_popup);
	ClassDB::bind_method({ "_unhandled_key_input" }, &MenuButton::_unhandled_key_input);
	ClassDB::bind_method({ "_set_items" }, &MenuButton::_set_items);
	ClassDB::bind_method({ "_get_items" }, &MenuButton::_get_items);
	ClassDB::bind_method({ "set_switch_on_hover", "enable" }, &MenuButton::set_switch_on_hover);
	ClassDB::bind_method({ "is_switch_on_hover" }, &MenuButton::is_switch_on_hover);
	ClassDB::bind_method({ "set_disable_shortcuts", "disabled" }, &MenuButton::set_disable_shortcuts);

	// Saved with the scene, but not shown in the inspector.
	BIND_PROPERTY(PropertyInfo(Variant::ARRAY, "items", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR | PROPERTY_USAGE_ENGINE_INTERNAL),
			"_set_items", "_get_items");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "switch_on_hover"), "set_switch_on_hover", "is_switch_on_hover");

	BIND_SIGNAL(MethodInfo("about_to_show"));
}
