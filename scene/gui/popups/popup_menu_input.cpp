/*
 * Turns events into highlights, scrolling and choices, and opens and closes submenus. popup() and
 * the notification after it record how the menu was opened, so that the release of that same click
 * can be told from a later one. Pointer motion highlights an item and starts the timer for its
 * submenu; keys and typing move the same highlight. Choices by key, click or shortcut all end in
 * activate_item(), which closes the parent menus, emits the signals and then closes this one.
 * Handlers may free the menu during many of these calls, so an ObjectGuard is tested before
 * members are used again.
 */
#include "core/engine/os.h"
#include "core/engine/project_settings.h"
#include "core/input/input.h"
#include "core/input/input_codes.h"
#include "core/object/object_guard.h"
#include "scene/gui/controls/look.h"
#include "scene/gui/controls/navigation.h"
#include "scene/gui/popups/popup_menu.h"
#include "scene/gui/viewport_gui.h"

// How far the pointer moves before the release of the opening click chooses something.
static constexpr float GUARDED_DISTANCE = 4;

void PopupMenu::popup(const Rect2 &p_bounds) {
	if (is_inside_tree()) {
		grab_click_focus();
		opening_point = get_global_mouse_position();
	}
	// Set before the base class shows the menu, so that handlers and events during the opening
	// already find the guard in place.
	guard_motion = Vector2();
	release_guard = true;
	Popup::popup(p_bounds);
}

// Does for the opening click what _release() would have done. It works once for each opening, and
// does nothing if no button was held when the menu appeared.
void PopupMenu::end_opening_click() {
	if (std::exchange(popup_click_held, false)) {
		popup_button_mask = 0;
		release_guard = false;
	}
}

void PopupMenu::open_for(const Control *p_owner, const Point2 &p_position, const Size2 &p_size) {
	const ObjectGuard guard(this);
	// Copied first, because the setters below may run handlers that free the owner. An owner at
	// (100, 50) with a scale of 2 puts the position (10, 0) at (120, 50); the size stays unscaled,
	// as the menu takes over the scale.
	const Transform2D transform = p_owner->get_global_transform();
	set_position(transform.xform(p_position));
	if (guard) {
		set_size(p_size);
	}
	if (guard) {
		set_scale(transform.get_scale());
	}
	if (guard) {
		popup();
	}
}

// Accepting the zones brings motion over the parent menu to this one, where _move() closes it.
bool PopupMenu::has_point(const Point2 &p_point) const {
	if (opener_rect.has_point(p_point)) {
		return true;
	}
	for (const Rect2 &zone : hide_zones) {
		if (zone.has_point(p_point)) {
			return true;
		}
	}
	return Popup::has_point(p_point);
}

String PopupMenu::get_tooltip(const Point2 &p_at_position) const {
	const int index = _item_index_at(p_at_position);
	return index < 0 ? String() : items[index].tooltip;
}

// Keys reach all items of a menu that is higher than the viewport.
void PopupMenu::_move_into_view(int p_index) {
	// The end of an item is the top of the next one, and for the last item the bottom of the menu,
	// so that the panel's margin comes into view, too. The first item likewise counts from 0. With
	// the menu at -100, an end of 740 and a room of 600, 40 are missing below and the menu moves
	// up to -140.
	const int end = p_index < get_item_count() - 1 ? items[p_index + 1].y_offset : to_pixels(get_size().y);
	const float scale = get_global_transform().get_scale().y;
	const Rect2 room = get_shown_canvas_rect();
	const float top = get_global_position().y - room.position.y;
	const float above = top + (p_index > 0 ? items[p_index].y_offset : 0) * scale;
	const float below = top + end * scale - room.size.y;
	if (above < 0 || below > 0) {
		set_position(get_position() - Vector2(0, above < 0 ? above : below));
	}
}

// The handler may free the menu.
void PopupMenu::_highlight(int p_index) {
	current_index = p_index;
	const ObjectGuard guard(this);
	if (is_inside_tree()) {
		_move_into_view(p_index);
	}
	if (guard) {
		emit_signal("id_focused"_name, p_index);
	}
	if (guard) {
		update();
		accept_event();
	}
}

// Both ends included, in either direction; -1 when there is none.
int PopupMenu::_find_selectable(int p_from, int p_to) const {
	const int step = p_from <= p_to ? 1 : -1;
	// In an empty menu "ui_down" searches from 0 to -1; the check of the range ends the loop
	// before an item is read.
	for (int i = p_from; i >= 0 && i < get_item_count(); i += step) {
		if (items[i].is_selectable()) {
			return i;
		}
		if (i == p_to) {
			break;
		}
	}
	return -1;
}

void PopupMenu::_navigate(const Ref<InputEvent> &p_event) {
	const int last = get_item_count() - 1;
	const bool is_on_item = current_index >= 0 && !items[current_index].separator;
	// Typing finds disabled items, too.
	const bool can_use_item = is_on_item && !items[current_index].disabled;
	const bool opens_submenu = can_use_item && !items[current_index].submenu.empty() && pending_submenu != current_index;
	if (is_step(p_event, "ui_down"_name)) {
		// Searches to the end, then from the beginning up to the current item. With five items, 3
		// highlighted and 4 disabled, it tries 4, then 0 to 3.
		const int start = current_index < last ? current_index + 1 : 0;
		int found = _find_selectable(start, last);
		if (found < 0 && start > 0) {
			found = _find_selectable(0, start - 1);
		}
		if (found >= 0) {
			_highlight(found);
		}
	} else if (is_step(p_event, "ui_up"_name)) {
		const int start = current_index > 0 ? current_index - 1 : last;
		int found = _find_selectable(start, 0);
		if (found < 0) {
			found = _find_selectable(last, start);
		}
		if (found >= 0) {
			_highlight(found);
		}
	} else if (is_step(p_event, "ui_left"_name)) {
		// Only a submenu closes on this key; in a topmost menu the event is not accepted.
		if (cast_to<PopupMenu>(get_parent())) {
			const ObjectGuard guard(this);
			accept_event();
			if (guard) {
				hide();
			}
		}
	} else if (is_step(p_event, "ui_right"_name)) {
		if (opens_submenu) {
			accept_event();
			_activate_submenu(current_index);
		}
	} else if (is_step(p_event, "ui_accept"_name)) {
		// A disabled item takes the key as well, though nothing is chosen.
		if (is_on_item) {
			accept_event();
		}
		if (can_use_item) {
			opens_submenu ? _activate_submenu(current_index) : activate_item(current_index);
		}
	}
}

void PopupMenu::_release(int p_button, const Point2 &p_position) {
	// Button n has bit n - 1 in the mask, and the range keeps the shift valid. A menu opened with
	// button 2 held has the mask 2, and 2 >> 1 & 1 is 1, so releasing that button chooses like the
	// left one.
	const bool was_held_then = p_button >= 1 && p_button <= 32 && (uint32_t(popup_button_mask) >> (p_button - 1) & 1);
	if (p_button != BUTTON_LEFT && !was_held_then) {
		return;
	}
	const bool was_opened_held = std::exchange(popup_click_held, false);
	popup_button_mask = 0;
	const int index = _item_index_at(p_position);
	// The guard is cleared by the first release that gets here, so it can swallow only one.
	if (std::exchange(release_guard, false) || ViewportGUI::is_taking_mouse()) {
		return;
	}
	if (index < 0) {
		// A release beside the rows closes the menu, except when it ends the click that opened it.
		if (!was_opened_held) {
			hide();
		}
	} else if (items[index].is_selectable()) {
		items[index].submenu.empty() ? activate_item(index) : _activate_submenu(index);
	}
}

void PopupMenu::_move(const Point2 &p_position, const Vector2 &p_relative) {
	if (release_guard) {
		// The motions are added as vectors, so the distance from the start counts, not the path: 3
		// to the right and 3 back make 0, while 3 and 2 to the right make 5 and lift the guard.
		guard_motion += p_relative;
		release_guard = guard_motion.length() <= GUARDED_DISTANCE;
	}
	// The menu's own area goes first, so a zone that it overlaps does not close it there.
	if (!Rect2(Point2(), get_size()).has_point(p_position)) {
		for (const Rect2 &zone : hide_zones) {
			if (zone.has_point(p_position)) {
				// Deferred, so that handlers that free the menu do not run in the middle of the
				// event.
				call_deferred("hide"_name);
				return;
			}
		}
	}
	const int index = _item_index_at(p_position);
	if (index < 0 || !items[index].is_selectable()) {
		// pending_submenu may stay set: _submenu_timeout() compares it with the highlight and then
		// opens nothing.
		current_index = -1;
		update();
		return;
	}
	// The timer starts once on entering the item; starting it with each motion would put off the
	// submenu for as long as the pointer moves.
	if (!items[index].submenu.empty() && pending_submenu != index) {
		pending_submenu = index;
		Timer *timer = submenu_timer.get();
		if (timer && timer->is_inside_tree()) {
			timer->start();
		}
	}
	if (index != current_index) {
		current_index = index;
		update();
	}
}

void PopupMenu::_search(char32_t p_character) {
	constexpr const char *setting = "gui/timers/incremental_search_max_interval_msec";
	const uint64_t now = OS::get_singleton()->get_ticks_msec();
	const uint64_t limit = global_def(setting, 2000);
	// The interval runs from the previous character, not from the first one.
	if (now - std::exchange(search_time, now) > limit) {
		search_text = "";
	}
	// The same letter again goes on to the next item with it.
	const String typed = String::chr(CharType(p_character));
	if (search_text != typed) {
		search_text += typed;
	}
	const String wanted = search_text.to_lower();
	// Goes once around the menu, from the item after the highlighted one, and stops on coming back
	// to it. With item 0 or none highlighted, the end of the list already completes the round.
	for (int i = current_index + 1;; ++i) {
		if (i >= get_item_count()) {
			if (current_index <= 0) {
				return;
			}
			i = 0;
		} else if (i == current_index) {
			return;
		}
		if (items[i].text.to_lower().begins_with(wanted)) {
			_highlight(i);
			return;
		}
	}
}

// Moves a menu that is higher than the viewport, and the items under the pointer with it.
void PopupMenu::_scroll_menu(float p_factor, const Point2 &p_position) {
	const float scale = get_global_transform().get_scale().y;
	const Rect2 room = get_shown_canvas_rect();
	const float top = get_global_position().y - room.position.y;
	const float bottom = top + get_size().y * scale;
	const Ref<Font> font = get_font("font"_name);
	const float row = (font.is_valid() ? font->get_height() : 0) + get_constant("vseparation"_name);
	// A negative step moves the menu up, at most until its bottom is in view; a positive one moves
	// it down, at most until its top is. With the top at -30, the bottom at 620, a room of 600 and
	// rows of 20, a factor of 1 asks for 60 and gets 30, and -1 gets -20.
	const float step = CLAMP(row * 3 * p_factor * scale, -MAX(bottom - room.size.y, 0.0f), MAX(-top, 0.0f));
	const ObjectGuard guard(this);
	set_position(get_position() + Vector2(0, step));
	if (guard) {
		// The pointer has not moved but the rows have, so a motion at its new place in the menu's
		// coordinates updates the highlight. A step of 30 at a scale of 2 shifts that place by 15.
		const Ref<InputEventMouseMotion> motion(memnew(InputEventMouseMotion));
		motion->set_position(p_position - Vector2(0, step / scale));
		_gui_input(motion);
	}
}

void PopupMenu::_gui_input(const Ref<InputEvent> &p_event) {
	FAIL_IF(p_event.is_null());
	const ObjectGuard guard(this);
	if (p_event->is_action_type()) {
		_navigate(p_event);
		if (!guard) {
			return;
		}
	}
	const auto reaches_below = [&] {
		return get_global_position().y + get_size().y * get_global_transform().get_scale().y > get_shown_canvas_rect().get_end().y;
	};
	const auto reaches_above = [&] { return get_global_position().y < get_shown_canvas_rect().position.y; };
	if (const InputEventMouseButton *button = cast_to<InputEventMouseButton>(p_event.ptr())) {
		const int index = button->get_button_index();
		if (button->is_pressed()) {
			// Fingers come from one place to the next without a motion.
			if (button->get_device() == -1 &&
					get_global_transform().xform(button->get_position()).distance_to(opening_point) > GUARDED_DISTANCE) {
				release_guard = false;
			}
			// Choices and wheel steps happen on the release, so a press does nothing more.
			return;
		}
		if (index == BUTTON_WHEEL_DOWN || index == BUTTON_WHEEL_UP) {
			if (index == BUTTON_WHEEL_DOWN ? reaches_below() : reaches_above()) {
				_scroll_menu(index == BUTTON_WHEEL_DOWN ? -button->get_factor() : button->get_factor(), button->get_position());
			}
		} else {
			_release(index, button->get_position());
		}
	} else if (const InputEventMouseMotion *motion = cast_to<InputEventMouseMotion>(p_event.ptr())) {
		_move(motion->get_position(), motion->get_relative());
	} else if (const InputEventPanGesture *pan = cast_to<InputEventPanGesture>(p_event.ptr())) {
		if (reaches_below() || reaches_above()) {
			_scroll_menu(-pan->get_delta().y, pan->get_position());
		}
	} else if (const InputEventKey *key = cast_to<InputEventKey>(p_event.ptr())) {
		if (allow_search && key->get_unicode() && key->is_pressed()) {
			_search(key->get_unicode());
		}
	}
}

// The check type goes before the states: an item with both follows the setting for checkable
// items.
bool PopupMenu::_hides_after(CheckType p_check_type, bool p_has_states) const {
	return p_check_type != CHECK_NONE ? hide_on_checkable_item_selection
			: p_has_states			  ? hide_on_state_item_selection
									  : hide_on_item_selection;
}

// Disabled items are not refused here; the callers in the input code test for them.
void PopupMenu::activate_item(int p_item) {
	FAIL_INDEX(p_item, items.size());
	FAIL_IF(items[p_item].separator);
	// The item may be gone after the first handler.
	const int id = items[p_item].id >= 0 ? items[p_item].id : p_item;
	const CheckType check_type = items[p_item].check_type;
	const bool has_states = items[p_item].max_states > 0;
	const ObjectGuard guard(this);

	PopupMenu *above = cast_to<PopupMenu>(get_parent());
	// Closes the parents from the nearest upwards and stops at the first that stays open after
	// such an item. This happens before the signals, while this menu closes after them.
	while (above && _hides_after(check_type, has_states) && above->_hides_after(check_type, has_states)) {
		const ObjectGuard above_guard(above);
		above->hide();
		if (!guard) {
			return;
		}
		above = above_guard ? cast_to<PopupMenu>(above->get_parent()) : nullptr;
	}
	emit_signal("id_pressed"_name, id);
	if (guard) {
		emit_signal("index_pressed"_name, p_item);
	}
	if (guard && _hides_after(check_type, has_states)) {
		hide();
	}
}

bool PopupMenu::activate_item_for_event(const Ref<InputEvent> &p_event, bool p_global_only) {
	uint32_t code = 0;
	if (const InputEventKey *key = cast_to<InputEventKey>(p_event.ptr())) {
		// Built like Item::accel, the key combined with its modifiers, so that one comparison is
		// enough. For other events the code stays 0, which matches no accelerator, but shortcuts
		// are still tried.
		code = (key->get_scancode() ? key->get_scancode() : key->get_unicode()) | key->get_modifier_mask();
	}
	LocalVector<const PopupMenu *> visited;
	return _activate_for_event(p_event, code, p_global_only, visited);
}

// Paths to submenus may lead in circles.
bool PopupMenu::_activate_for_event(
		const Ref<InputEvent> &p_event, uint32_t p_code, bool p_global_only, LocalVector<const PopupMenu *> &r_visited) {
	r_visited.push_back(this);
	for (uint32_t i = 0; i < items.size(); ++i) {
		const Item &item = items[i];
		// A disabled item hides its whole submenu from the search, too.
		if (item.disabled || item.shortcut_disabled) {
			continue;
		}
		// Being global matters to shortcuts only; an accelerator is heard in either case.
		const bool is_heard = item.shortcut_global || !p_global_only;
		if ((item.shortcut.is_valid() && is_heard && item.shortcut->is_shortcut(p_event)) || (p_code && item.accel == p_code)) {
			// Nothing of the menu may be touched after this, since a handler may have freed it.
			activate_item(int(i));
			return true;
		}
		PopupMenu *submenu = item.submenu.empty() ? nullptr : cast_to<PopupMenu>(get_node_or_null(item.submenu));
		if (submenu && r_visited.find(submenu) < 0 && submenu->_activate_for_event(p_event, p_code, p_global_only, r_visited)) {
			return true;
		}
	}
	return false;
}

void PopupMenu::_activate_submenu(int p_index) {
	const String path = items[p_index].submenu;
	Node *n = get_node_or_null(path);
	FAIL_IF(!n, "Item subnode does not exist: " + path + ".");
	Popup *pm = cast_to<Popup>(n);
	FAIL_IF(!pm, "Item subnode is not a Popup: " + path + ".");
	if (pm->is_visible_in_tree()) {
		return;
	}
	const Point2 origin = get_global_position();
	const Size2 size = get_size();
	const Size2 scale = get_global_transform().get_scale();
	const Ref<StyleBox> panel = get_stylebox("panel"_name);
	const float first_row = panel.is_valid() ? panel->get_offset().y : 0;
	const int top = items[p_index].y_offset;
	// Beside the menu, with the submenu's first row level with the item. A menu at (200, 100), 150
	// wide, with the item at 64 and a panel offset of 4 gives (350, 160) at a scale of 1.
	Point2 position = origin + Vector2(size.x, top - first_row) * scale;
	const float width = MAX(pm->get_size().x, pm->get_combined_minimum_size().x) * scale.x;
	// Without room on the right it goes to the left side: with a canvas that ends at 400, a
	// submenu 120 wide moves from 350 to 80.
	if (position.x + width > get_shown_canvas_rect().get_end().x) {
		position.x = origin.x - width;
	}
	const ObjectGuard guard(this);
	const ObjectGuard submenu_guard(pm);
	pm->set_position(position);
	if (submenu_guard) {
		pm->set_scale(scale);
	}
	if (submenu_guard) {
		pm->popup();
	}
	PopupMenu *menu = submenu_guard ? cast_to<PopupMenu>(pm) : nullptr;
	if (!menu || !guard) {
		return;
	}
	// What lies above and below the item that opened it.
	const Point2 here = (origin - menu->get_global_position()) / scale;
	menu->clear_hide_zones();
	// The row of the opening item belongs to neither zone, so that the pointer can cross it to the
	// submenu. In a menu 200 high, with the item at 64 and the next at 88, the zones are 64 and
	// 112 high.
	menu->add_hide_zone(Rect2(here.x, here.y, size.x, top));
	if (p_index < get_item_count() - 1) {
		const int next = items[p_index + 1].y_offset;
		menu->add_hide_zone(Rect2(here.x, here.y + next, size.x, size.y - next));
	}
}

void PopupMenu::_submenu_timeout() {
	// Reset before anything is opened, so that the item can start the timer again later.
	const int index = std::exchange(pending_submenu, -1);
	if (index >= 0 && index == current_index && !items[index].submenu.empty()) {
		_activate_submenu(index);
	}
}

void PopupMenu::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE:
			if (const PopupMenu *above = cast_to<PopupMenu>(get_parent())) {
				// A submenu gives up its own delay for that of the menu above whenever it enters
				// the tree.
				set_submenu_popup_delay(above->get_submenu_popup_delay());
			}
			break;
		case NOTIFICATION_TRANSLATION_CHANGED:
			for (Item &item : items) {
				item.translated_text = tr(item.text);
			}
			_items_changed();
			break;
		case NOTIFICATION_DRAW: _draw(); break;
		case NOTIFICATION_MOUSE_ENTER: grab_focus(); break;
		// A timer that still waits means that the submenu is not open yet; clearing the highlight
		// then keeps it from opening.
		case NOTIFICATION_MOUSE_EXIT:
			// The item whose submenu is open stays marked.
			if (current_index >= 0 && (items[current_index].submenu.empty() || pending_submenu != -1)) {
				current_index = -1;
				update();
			}
			break;
		case NOTIFICATION_POST_POPUP: {
			const Input *input = Input::get_singleton();
			popup_button_mask = input ? input->get_mouse_button_mask() : 0;
			// A menu opened without a mouse button, such as by a key, has no opening click to wait
			// for.
			popup_click_held = popup_button_mask != 0;
			break;
		}
		case NOTIFICATION_POPUP_HIDE: {
			if (current_index >= 0) {
				current_index = -1;
				update();
			}
			const ObjectGuard guard(this);
			// Submenus close theirs in the same way. The guard and the size are tested at every
			// turn, because the handlers of a closing submenu may free this menu or change its
			// items.
			for (uint32_t i = 0; guard && i < items.size(); ++i) {
				PopupMenu *submenu = items[i].submenu.empty() ? nullptr : cast_to<PopupMenu>(get_node_or_null(items[i].submenu));
				if (submenu && submenu->is_visible()) {
					submenu->hide();
				}
			}
			break;
		}
		case NOTIFICATION_WM_FOCUS_OUT:
			if (hide_on_window_lose_focus) {
				hide();
			}
			break;
	}
}
