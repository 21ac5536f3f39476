/*
 * Turns pointer, wheel, pan and key events into changes of the selection, the current item and the
 * scroll position, and into signals. Events enter at _gui_input; _handle_event sends presses
 * through _press to _press_item and hands what remains to _navigate, whose moves end in _move_to.
 * State outlives an event in two places: pending_select links a press to its release, and the
 * search text and its time link typed letters to each other and to the up and down keys. A
 * signal's receiver may free the list or change its items, so code that goes on after one needs a
 * guard, and indices must be checked again.
 */
#include "core/engine/os.h"
#include "core/engine/project_settings.h"
#include "core/input/input_codes.h"
#include "core/object/object_guard.h"
#include "scene/gui/controls/look.h"
#include "scene/gui/controls/navigation.h"
#include "scene/gui/lists/item_list.h"

// Of a page, for a step of the wheel.
static constexpr double SCROLL_FRACTION = 0.125;
// In rows.
static constexpr int PAGE_JUMP = 4;

// The longest pause between letters of one search, in milliseconds.
static uint64_t get_search_interval() { return global_def_hidden("gui/timers/incremental_search_max_interval_msec", 2, 2000); }

void ItemList::_gui_input(const Ref<InputEvent> &p_event) {
	FAIL_IF(p_event.is_null());
	// The list may be freed inside _handle_event, whose own guard is gone by the time it returns,
	// so this one is asked before the scroll position is read again.
	const ObjectGuard guard(this);
	const double scroll = _get_scroll();
	_handle_event(p_event);
	// At the ends the wheel is left to whoever is above.
	if (guard && _get_scroll() != scroll) {
		accept_event();
	}
}

// Any signal may change the items, or free the list.
void ItemList::_handle_event(const Ref<InputEvent> &p_event) {
	const ObjectGuard guard(this);
	if (const InputEventMouseMotion *motion = cast_to<InputEventMouseMotion>(p_event.ptr())) {
		const int hovered = get_item_at_position(motion->get_position(), true);
		if (std::exchange(hovered_item, hovered) != hovered) {
			update();
		}
		// With the pointer moved, letting go no longer reduces the selection to the pressed item,
		// so several selected items stay selected through a drag.
		pending_select = -1;
	} else if (const InputEventMouseButton *button = cast_to<InputEventMouseButton>(p_event.ptr())) {
		const int index = button->get_button_index();
		if (!button->is_pressed()) {
			if (index == BUTTON_LEFT && pending_select >= 0) {
				// Cleared before the signal, so that a receiver finds no press still waiting.
				const int selected = std::exchange(pending_select, -1);
				select(selected);
				emit_signal("multi_selected"_name, selected, true);
			}
			return;
		}
		// A left press beside the items is the one case that goes on to the actions below. The
		// guard is asked because _press emits signals, after which no member may be touched if the
		// list is gone.
		if ((index == BUTTON_LEFT || (index == BUTTON_RIGHT && allow_rmb_select)) && (_press(button) || !guard)) {
			return;
		}
		if (index == BUTTON_WHEEL_UP || index == BUTTON_WHEEL_DOWN) {
			_scroll_by(index == BUTTON_WHEEL_UP ? -button->get_factor() : button->get_factor());
		}
	} else if (const InputEventPanGesture *pan = cast_to<InputEventPanGesture>(p_event.ptr())) {
		_scroll_by(pan->get_delta().y);
	}
	if (guard && p_event->is_action_type() && !items.empty()) {
		_navigate(p_event);
	}
}

void ItemList::_scroll_by(double p_steps) {
	if (VScrollBar *bar = v_scroll.get()) {
		// With a page of 400 and a step of 1 the value changes by 400 * 0.125 = 50.
		bar->set_value(bar->get_value() + p_steps * bar->get_page() * SCROLL_FRACTION);
	}
}

// Returns whether that was all.
bool ItemList::_press(const InputEventMouseButton *p_button) {
	incremental_search_text = "";
	const int index = get_item_at_position(p_button->get_position(), true);
	if (index >= 0) {
		// Items are drawn at whole pixels.
		const double scroll = _get_scroll();
		// The shifted position serves only to meet the download button, whose rectangle is kept as
		// drawn; the item itself was found with the plain position.
		_press_item(index, p_button, p_button->get_position() + Vector2(0, scroll - to_pixels(scroll)));
		return true;
	}
	if (p_button->get_button_index() == BUTTON_RIGHT) {
		emit_signal("rmb_clicked"_name, p_button->get_position());
		return true;
	}
	emit_signal("nothing_selected"_name);
	return false;
}

void ItemList::_press_item(int p_index, const InputEventMouseButton *p_button, const Point2 &p_position) {
	const bool is_multi = select_mode == SELECT_MULTI;
	const bool is_right = p_button->get_button_index() == BUTTON_RIGHT;
	const bool adds = is_multi && p_button->get_control();
	// Both states are copied now, since after select() or a signal the item may differ or be gone.
	const bool was_selected = items[p_index].selected;
	const bool is_disabled = items[p_index].disabled;
	if (adds && was_selected) {
		unselect(p_index);
		emit_signal("multi_selected"_name, p_index, false);
		return;
	}
	if (is_multi && p_button->get_shift() && _is_item(current) && current != p_index) {
		_select_range(p_index, is_right);
		return;
	}
	// Selecting it alone right now would drop the others before a drag could begin, so this waits
	// for the release. A double click is not held back, as it has to reach the activation below.
	if (is_multi && was_selected && items[p_index].can_be_selected() && !is_right && !p_button->is_doubleclick()) {
		pending_select = p_index;
		return;
	}
	const Vector2 pointer = is_right ? get_local_mouse_position() : Vector2();
	const ObjectGuard guard(this);
	// A right press on a selected item leaves the selection alone, so that what follows can apply
	// to all of it.
	if (!is_right || !was_selected) {
		select(p_index, !adds);
		if (!was_selected || allow_reselect) {
			if (is_multi && !is_disabled) {
				emit_signal("multi_selected"_name, p_index, true);
			} else if (!is_disabled) {
				emit_signal("item_selected"_name, p_index);
			}
			// Reached for a disabled item too, which emits no selection signal but can still have
			// its asset requested.
			if (guard && !is_multi) {
				_press_download_button(p_index, p_position);
			}
		}
	}
	if (!guard) {
		return;
	}
	if (is_right) {
		emit_signal("item_rmb_selected"_name, p_index, pointer);
	} else if (p_button->is_doubleclick() && !is_disabled) {
		emit_signal("item_activated"_name, p_index);
	}
}

// From the current item, which stays the current one.
void ItemList::_select_range(int p_to, bool p_by_right_button) {
	const Vector2 pointer = p_by_right_button ? get_local_mouse_position() : Vector2();
	const int last = MAX(current, p_to);
	const ObjectGuard guard(this);
	// Runs upwards whichever end is current: with 5 current and 2 pressed, it takes 2, 3, 4, 5.
	// What was selected outside the range stays so, and only newly selected items are announced.
	for (int i = MIN(current, p_to); i <= last; ++i) {
		// Checked at each turn, because a receiver of the last signal may have removed items.
		if (!_is_item(i)) {
			return;
		}
		const bool was_selected = items[i].selected;
		select(i, false);
		if (!was_selected && !items[i].disabled) {
			emit_signal("multi_selected"_name, i, true);
			if (!guard) {
				return;
			}
		}
	}
	if (p_by_right_button) {
		emit_signal("item_rmb_selected"_name, p_to, pointer);
	}
}

void ItemList::_press_download_button(int p_index, const Point2 &p_position) {
	if (_is_item(p_index) && items[p_index].download_state == -1 && items[p_index].download_button_rect.has_point(p_position)) {
		// Set before the signal, so that another press doesn't ask for the same asset twice.
		items[p_index].download_state = 0;
		update();
		// A copy, since the receiver may remove the item that holds the id.
		const String id = items[p_index].asset_id;
		emit_signal("item_download_asset"_name, id);
	}
}

void ItemList::_move_to(int p_index, bool p_accept) {
	const ObjectGuard guard(this);
	set_current(p_index);
	ensure_current_is_visible();
	if (p_accept) {
		accept_event();
	}
	// Where several can be selected, moving is not selecting, so nothing is announced.
	if (select_mode == SELECT_SINGLE) {
		emit_signal("item_selected"_name, current);
	}
}

void ItemList::_navigate(const Ref<InputEvent> &p_event) {
	const int count = get_item_count();
	// To the next item that can be current, as long as there are any more in the direction.
	const auto step = [&](int p_by, auto p_has_more) {
		// The condition is asked before each step, so the index stays within the list. Items that
		// can't be current are passed over, and if none is found the current item stays.
		for (int at = current; p_has_more(at);) {
			at += p_by;
			if (_can_be_current(at)) {
				_move_to(at);
				return;
			}
		}
	};
	const auto step_up = [&] { step(-column_count, [&](int p_at) { return p_at >= column_count; }); };
	// Subtracting keeps this within range when column_count is the largest int, where p_at +
	// column_count would overflow.
	const auto step_down = [&] { step(column_count, [&](int p_at) { return p_at < count - column_count; }); };
	// Returns whether there was an item to jump to.
	const auto jump = [&](int p_direction) {
		for (int rows = PAGE_JUMP; rows > 0; --rows) {
			// In 64 bits because column_count can be the largest int. With 3 columns, 20 items and
			// 10 current, four rows down would be 22, which is too far, so three rows lead to 19.
			const int64_t target = current + int64_t(p_direction) * rows * column_count;
			if (target >= 0 && target < count && _can_be_current(int(target))) {
				_move_to(int(target));
				return true;
			}
		}
		return false;
	};

	if (is_step(p_event, "ui_up"_name)) {
		// During a search the key goes to the next match; without one it moves by a row as usual.
		if (!_step_search(-1)) {
			step_up();
		}
		return;
	}
	if (is_step(p_event, "ui_down"_name)) {
		if (!_step_search(1)) {
			step_down();
		}
		return;
	}
	const InputEventKey *key = cast_to<InputEventKey>(p_event.ptr());
	if (is_step(p_event, "ui_page_up"_name)) {
		incremental_search_text = "";
		// When none of the rows within the jump will do, a plain step may still find an item
		// further away.
		if (!jump(-1)) {
			step_up();
		}
	} else if (is_step(p_event, "ui_page_down"_name)) {
		incremental_search_text = "";
		if (!jump(1)) {
			step_down();
		}
	} else if (is_step(p_event, "ui_left"_name)) {
		incremental_search_text = "";
		// Stays in the row: with 3 columns, 3 % 3 is 0, so item 3 has nothing to its left, and 5 %
		// 3 is 2, so item 5 has nothing to its right.
		step(-1, [&](int p_at) { return p_at > 0 && p_at % column_count != 0; });
	} else if (is_step(p_event, "ui_right"_name)) {
		incremental_search_text = "";
		step(1, [&](int p_at) { return p_at % column_count != column_count - 1 && p_at + 1 < count; });
	} else if (is_step(p_event, "ui_cancel"_name)) {
		incremental_search_text = "";
	} else if (select_mode == SELECT_MULTI && is_step(p_event, "ui_select"_name)) {
		if (_is_item(current)) {
			const bool was_selected = items[current].selected;
			// A selected item can be unselected even if it could no longer be selected.
			if (was_selected || items[current].can_be_selected()) {
				was_selected ? unselect(current) : select(current, false);
				emit_signal("multi_selected"_name, current, !was_selected);
			}
		}
	} else if (is_step(p_event, "ui_accept"_name)) {
		incremental_search_text = "";
		if (_is_item(current) && !items[current].disabled) {
			emit_signal("item_activated"_name, current);
		}
	} else if (key && key->is_pressed() && key->get_unicode()) {
		_search(CharType(key->get_unicode()));
	}
}

// To the next match in a direction, while the search isn't long ago. Returns whether there is one.
bool ItemList::_step_search(int p_step) {
	const uint64_t now = OS::get_singleton()->get_ticks_msec();
	// Counted from the last typed letter, as stepping doesn't renew the time. An interval of 2000
	// leaves 4000 milliseconds for it.
	if (incremental_search_text.empty() || now - incremental_search_time >= 2 * get_search_interval()) {
		return false;
	}
	for (int i = current + p_step; _is_item(i); i += p_step) {
		// The text has to begin with what was typed, in upper or lower case.
		if (_can_be_current(i) && items[i].text.findn(incremental_search_text) == 0) {
			_move_to(i);
			return true;
		}
	}
	return false;
}

void ItemList::_search(CharType p_character) {
	const uint64_t now = OS::get_singleton()->get_ticks_msec();
	// Stores the new time while comparing with the old one, so each letter starts the pause anew.
	if (now - std::exchange(incremental_search_time, now) > get_search_interval()) {
		incremental_search_text = "";
	}
	// The same letter again goes on to the next item with it.
	const String typed = String::chr(p_character);
	if (incremental_search_text != typed) {
		incremental_search_text += typed;
	}
	const int count = get_item_count();
	const int start = _is_item(current) ? current : -1;
	for (int i = 1; i <= count; ++i) {
		// Wraps around: from 2 of 5 items it tries 3, 4, 0, 1. Without a current item, start is -1
		// and the first one tried is 0.
		const int index = (start + i) % count;
		if (index != start && _can_be_current(index) && items[index].text.findn(incremental_search_text) == 0) {
			// The event is not accepted here, unlike for the other moves.
			_move_to(index, false);
			return;
		}
	}
}
