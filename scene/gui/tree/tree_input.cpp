/*
 * Turns GUI events into cursor moves, selection, scrolling, folding and clicks on a tree control.
 * _gui_input sorts events by type: actions go through _act to the cursor methods, mouse presses
 * through _press to dispatch_press, which finds the row, column and button that were hit. The
 * pointer struct carries what a press found over to later motion, to the release and to the click
 * timer. Signals and scroll bar changes can run handlers that free the tree, so code after them
 * first asks an ObjectGuard or a returned bool.
 */
#include "core/engine/os.h"
#include "core/input/input.h"
#include "core/input/input_codes.h"
#include "core/input/input_event.h"
#include "core/object/object_guard.h"
#include "scene/gui/controls/look.h"
#include "scene/gui/controls/navigation.h"
#include "scene/gui/tree/tree.h"
#include "scene/gui/viewport_gui.h"

void Tree::_gui_input(const Ref<InputEvent> &p_event) {
	FAIL_IF(p_event.is_null());
	const ObjectGuard guard(this);
	if (const InputEventMouseMotion *motion = cast_to<InputEventMouseMotion>(p_event.ptr())) {
		_move(*motion);
	} else if (const InputEventMouseButton *button = cast_to<InputEventMouseButton>(p_event.ptr())) {
		button->is_pressed() ? _press(*button) : _release(*button);
	} else if (const InputEventPanGesture *pan = cast_to<InputEventPanGesture>(p_event.ptr())) {
		_scroll_step(pan->get_delta());
	} else {
		// Handlers called from here may free the tree, which is why the guard is the first thing
		// tested below. Only pressed keys on a tree with rows to show get past that test.
		_act(p_event);
		const InputEventKey *key = cast_to<InputEventKey>(p_event.ptr());
		if (!guard || !key || !key->is_pressed() || key->get_command() || (key->get_shift() && key->get_unicode() == 0) ||
				key->get_metakey() || !root || (hide_root && !root->get_next_visible())) {
			return;
		}
		// A key that yields a character is used up and leaves a waiting click edit alone. Other
		// keys, such as arrows, cancel that edit, or it would open after the cursor has moved on.
		if (key->get_unicode() != 0) {
			accept_event();
			return;
		}
		pointer.click_edit_cancelled = true;
		if (Timer *timer = left_click_timer.get()) {
			timer->stop();
		}
	}
}

// The first matching action wins. has_cell also covers cursor_left and cursor_right, which use the
// cursor item without a null test. Right accepts a selected_column of -1, from which one step
// leads to column 0.
void Tree::_act(const Ref<InputEvent> &p_event) {
	const InputEventKey *key = cast_to<InputEventKey>(p_event.ptr());
	const bool has_alt = key && key->get_alt();
	const bool has_command = key && key->get_command();
	const bool has_cell = selected_item && select_mode != SELECT_ROW && selected_column < columns.size();
	if (is_step(p_event, "ui_right"_name)) {
		if (has_cell) {
			has_alt ? _fold_all(false) : cursor_right();
		}
	} else if (is_step(p_event, "ui_left"_name)) {
		if (has_cell && selected_column >= 0) {
			has_alt ? _fold_all(true) : cursor_left();
		}
	} else if (is_step(p_event, "ui_up"_name) && !has_command) {
		cursor_up();
	} else if (is_step(p_event, "ui_down"_name) && !has_command) {
		cursor_down();
	} else if (is_step(p_event, "ui_page_down"_name)) {
		_move_page(true);
	} else if (is_step(p_event, "ui_page_up"_name)) {
		_move_page(false);
	} else if (is_step(p_event, "ui_accept"_name)) {
		accept_event();
		if (selected_item && !edit_selected()) {
			emit_signal("item_activated"_name);
		}
	} else if (is_step(p_event, "ui_select"_name)) {
		if (select_mode != SELECT_MULTI || selected_item) {
			accept_event();
			_toggle_selection();
		}
	}
}

void Tree::_toggle_selection() {
	if (select_mode != SELECT_MULTI || selected_column < 0) {
		return;
	}
	// Copies, because TreeItem::deselect clears the tree's selected_item and can set
	// selected_column to -1, while the signal still has to name the cell.
	TreeItem *const item = selected_item;
	const int column = selected_column;
	if (item->is_selected(column)) {
		item->deselect(column);
		_tell("multi_selected"_name, item, column, false);
	} else if (item->is_selectable(column)) {
		item->select(column);
		_tell("multi_selected"_name, item, column, true);
	}
}

// Follows visible order, so its reach depends on the direction. Unfolding opens each item before
// stepping on and gets through the whole branch. Folding closes each child before stepping on, so
// the walk goes from sibling to sibling and deeper items keep their state.
void Tree::_fold_all(bool p_collapsed) {
	TreeItem *const top = selected_item;
	for (TreeItem *item = top; item && item->_is_within(top);) {
		const ObjectID id = get_instance_id();
		const uint32_t before = changes;
		item->set_collapsed(p_collapsed);
		// Handlers of item_collapsed ran inside the call. If the tree is gone or changes has
		// moved, item may no longer be valid to step from.
		if (!ObjectDB::get_instance(id) || changes != before) {
			return;
		}
		item = item == top ? top->children : item->get_next_visible();
	}
}

// The cursor's, or the folded one that hides it.
TreeItem *Tree::_get_cursor_row() const {
	TreeItem *row = selected_item;
	// Goes up to the root, so the outermost folded item wins: for a cursor inside folded B inside
	// folded A, the result is A.
	for (TreeItem *item = row; item; item = item->parent) {
		row = item->collapsed ? item : row;
	}
	return row;
}

// To the first item from there on that can be selected.
void Tree::_move_cursor(TreeItem *p_item, bool p_down, int p_column) {
	TreeItem *item = p_item;
	while (item && !item->is_selectable(p_column)) {
		item = p_down ? item->get_next_visible() : item->get_prev_visible();
	}
	if (!item) {
		return;
	}
	const ObjectGuard guard(this);
	select_cell(item, root, p_column);
	if (guard) {
		update();
		accept_event();
		ensure_cursor_is_visible();
	}
}

void Tree::cursor_down() {
	TreeItem *first = root && hide_root ? root->get_next_visible() : root;
	// Starting from the folded row steps past the whole closed branch. Without a cursor the first
	// shown row is tried, and column -1 counts as 0.
	_move_cursor(selected_item ? _get_cursor_row()->get_next_visible() : first, true, MAX(selected_column, 0));
}

// Without a cursor the search starts at the bottom row, found through open last children. A cursor
// hidden in a folded branch moves to the folded row itself, which is already above it; a visible
// one needs the extra step back.
void Tree::cursor_up() {
	TreeItem *item = selected_item ? _get_cursor_row() : root;
	if (!selected_item) {
		while (item && item->last_child && !item->collapsed) {
			item = item->last_child;
		}
		selected_column = 0;
	} else if (item == selected_item) {
		item = item->get_prev_visible();
	}
	_move_cursor(item && !_is_hidden(item) ? item : nullptr, false, MAX(selected_column, 0));
}

// To the next column on that side that can be selected. False when there is none.
bool Tree::_move_along_row(int p_step) {
	// Multi mode moves the cursor by exactly one column, even onto a cell that is not selectable,
	// and leaves the selected flags alone. The other modes skip such cells and select the one they
	// reach. From column 0 with column 1 not selectable, a step of 1 ends at 1 in multi mode and
	// at 2 otherwise.
	TreeItem *const item = selected_item;
	int column = selected_column + p_step;
	while (select_mode != SELECT_MULTI && column >= 0 && column < columns.size() && !item->is_selectable(column)) {
		column += p_step;
	}
	if (column < 0 || column >= columns.size()) {
		return false;
	}
	if (select_mode == SELECT_MULTI) {
		selected_column = column;
		emit_signal("cell_selected"_name);
	} else {
		item->select(column);
	}
	return true;
}

void Tree::cursor_left() {
	const ObjectGuard guard(this);
	TreeItem *const item = selected_item;
	// False comes back before any signal is sent, so item is still valid in the fallbacks: fold an
	// open row, else go to the parent in a tree of one column, else wrap from column 0 to the last
	// column of the row above.
	if (!_move_along_row(-1)) {
		if (item->children && !item->collapsed) {
			item->set_collapsed(true);
		} else if (columns.size() == 1) {
			TreeItem *const parent = item->parent;
			if (item != root && parent && parent->is_selectable(0) && !_is_hidden(parent)) {
				select_cell(parent, root, selected_column);
			}
		} else if (selected_column == 0) {
			_move_cursor(item->get_prev_visible(), false, columns.size() - 1);
		}
	}
	if (guard) {
		update();
		accept_event();
		ensure_cursor_is_visible();
	}
}

void Tree::cursor_right() {
	const ObjectGuard guard(this);
	// The visible row, not selected_item: when the cursor is inside a folded branch, a step past
	// the last column opens the folded item that hides it.
	TreeItem *const item = _get_cursor_row();
	if (!_move_along_row(1)) {
		if (item->children && item->collapsed) {
			item->set_collapsed(false);
		} else if (selected_column == columns.size() - 1) {
			_move_cursor(item->get_next_visible(), true, 0);
		}
	}
	if (guard) {
		update();
		accept_event();
		ensure_cursor_is_visible();
	}
}

void Tree::_move_page(bool p_down) {
	constexpr int PAGE = 10;
	// Ten rows at most, fewer at either end: from row 5 of rows 0 to 11, page down lands on 11.
	// Without a cursor target and selected_item are both null, and the comparison after the loop
	// returns.
	TreeItem *target = selected_item ? _get_cursor_row() : nullptr;
	for (int i = 0; target && i < PAGE; ++i) {
		TreeItem *following = p_down ? target->get_next_visible() : target->get_prev_visible();
		if (!following) {
			break;
		}
		target = following;
	}
	if (target == selected_item) {
		return;
	}
	const int column = MAX(selected_column, 0);
	while (target && !target->is_selectable(column)) {
		target = p_down ? target->get_next_visible() : target->get_prev_visible();
	}
	if (!target) {
		return;
	}
	const ObjectGuard guard(this);
	if (select_mode == SELECT_MULTI) {
		// deselect clears the cursor if it sits on this item, so column is a local copy and both
		// cursor fields are set again. TreeItem::select sends no signal in multi mode, hence the
		// one below.
		selected_item->deselect(column);
		selected_item = target;
		target->select(column);
		selected_column = column;
		emit_signal("cell_selected"_name);
	} else {
		target->select(column);
	}
	if (guard) {
		update();
		ensure_cursor_is_visible();
	}
}

int Tree::_get_title_at(const Point2 &p_position) const {
	const Point2 point = p_position - _get_content_begin();
	if (column_titles_visible && point.y < _get_title_button_height()) {
		// The running right edge in unscrolled coordinates. With widths 100 and 50 and a scroll of
		// 30, x = 80 becomes 110, past 100 but below 150, which gives column 1. A point left of
		// the first column counts as column 0.
		int right = 0;
		for (int i = 0; i < columns.size(); ++i) {
			right += get_column_width(i);
			if (point.x + scroll_offset.x < right) {
				return i;
			}
		}
	}
	return -1;
}

void Tree::_move(const InputEventMouseMotion &p_event) {
	if (cache.font.is_null()) {
		_refresh_theme_cache();
	}
	const int title = _get_title_at(p_event.get_position());
	if (title != pointer.hovered_title) {
		pointer.hovered_title = title;
		update();
	}
	const Point2 point = _to_rows(p_event.get_position());
	if (root && point.y >= 0) {
		int column = -1, section = 0;
		TreeItem *item = find_item_at(point, column, section);
		if (drop_mode_flags && (item != pointer.drop_target_item || (item && section != pointer.drop_target_section))) {
			pointer.drop_target_item = item;
			pointer.drop_target_section = section;
			update();
		}
		if (item != pointer.hovered_item || (item && column != pointer.hovered_column)) {
			pointer.hovered_item = item;
			pointer.hovered_column = column;
			update();
		}
	}
	if (pointer.touch_dragging && !pointer.touch_decelerating) {
		// The content follows the finger, so the motion is negated and added to the scroll value
		// from the press: from 100, a finger moving 30 up gives 130.
		pointer.touch_drag_travel -= p_event.get_relative();
		const ObjectGuard guard(this);
		for (int i = 0; i < 2; ++i) {
			Range *bar = _get_bar(i);
			if (bar && bar->is_visible_in_tree()) {
				bar->set_value(pointer.touch_drag_origin[i] + pointer.touch_drag_travel[i]);
			} else {
				pointer.touch_drag_travel[i] = 0;
			}
			if (!guard) {
				return;
			}
		}
		pointer.touch_speed = -p_event.get_speed();
	}
	// Last: its handlers may free the tree.
	if (pointer.holds_editor_cell && editor_item && editor_item->get_cell_mode(editor_column) == TreeItem::CELL_MODE_RANGE) {
		_drag_range(p_event);
	}
}

void Tree::_scroll_step(const Vector2 &p_pages) {
	const Vector2 before = get_scroll();
	const ObjectGuard guard(this);
	for (int i = 0; i < 2; ++i) {
		if (Range *bar = guard ? _get_bar(i) : nullptr) {
			// One unit is an eighth of a page: with a page of 400, a wheel factor of 1 moves 50.
			bar->set_value(bar->get_value() + bar->get_page() * p_pages[i] / 8);
		}
	}
	// At the end of the range nothing moves, and the event stays unaccepted for a parent control
	// to use.
	if (guard && get_scroll() != before) {
		accept_event();
	}
}

void Tree::_end_touch() {
	pointer.touch_dragging = pointer.touch_decelerating = false;
	pointer.touch_speed = pointer.touch_drag_travel = pointer.touch_drag_origin = Vector2();
	set_physics_process_internal(false);
}

void Tree::_press(const InputEventMouseButton &p_event) {
	if (cache.font.is_null()) {
		_refresh_theme_cache();
	}
	const int button = p_event.get_button_index();
	if (pointer.range_drag_active) {
		return;
	}
	if (button == BUTTON_WHEEL_UP || button == BUTTON_WHEEL_DOWN) {
		_scroll_step(Vector2(0, button == BUTTON_WHEEL_UP ? -p_event.get_factor() : p_event.get_factor()));
		return;
	}
	if (button != BUTTON_LEFT && button != BUTTON_RIGHT) {
		return;
	}
	const Point2 event_position = p_event.get_position();
	const bool has_modifier = p_event.get_shift() || p_event.get_command();
	// Measured from the top of the rows and without scroll, so a negative y means the title bar.
	const Point2 point = event_position - _get_content_begin() - Point2(0, _get_title_button_height());
	pointer.press_kind = PRESS_NOTHING;
	pointer.press_position = event_position;
	if (button == BUTTON_LEFT) {
		pointer.click_consumed = false;
	}
	if (column_titles_visible && point.y < 0) {
		const int title = _get_title_at(event_position);
		if (button == BUTTON_LEFT && title >= 0) {
			pointer.press_kind = PRESS_TITLE;
			pointer.pressed_title = title;
			pointer.click_consumed = true;
			update();
		}
		return;
	}
	if (!root || (hide_root && !root->children)) {
		if (button == BUTTON_RIGHT && allow_rmb_select) {
			emit_signal("empty_tree_rmb_selected"_name, get_local_mouse_position());
		}
		return;
	}
	pointer.press_handled = pointer.holds_editor_cell = pointer.activate_after_press = false;
	const ObjectGuard guard(this);
	// Stays raised while dispatch_press runs handlers, and is lowered only if the tree survives.
	// The item_activated signal below waits until after that.
	++blocked;
	// The bars may have moved since the last drawing.
	const Point2 pressed = point + get_scroll();
	dispatch_press(Point2i(to_pixels(pressed.x), to_pixels(pressed.y)), p_event.is_doubleclick(), button, p_event.get_shift(),
			p_event.get_command());
	if (!guard) {
		return;
	}
	--blocked;
	if (button == BUTTON_RIGHT) {
		return;
	}
	if (pointer.touch_dragging) {
		_end_touch();
	}
	if (!pointer.press_handled) {
		pointer.touch_speed = pointer.touch_drag_travel = Vector2();
		pointer.touch_drag_origin = Vector2(h_scroll.call<&HScrollBar::get_value>(), v_scroll.call<&VScrollBar::get_value>());
		pointer.touch_dragging = OS::get_singleton()->has_touchscreen_ui_hint();
		pointer.touch_decelerating = false;
		if (pointer.touch_dragging) {
			set_physics_process_internal(true);
		}
		if (!has_modifier && !get_item_at_position(event_position)) {
			emit_signal("nothing_selected"_name);
			if (!guard) {
				return;
			}
			selected_item = nullptr;
		}
	}
	if (pointer.activate_after_press) {
		pointer.activate_after_press = false;
		emit_signal("item_activated"_name);
	}
}

void Tree::_release(const InputEventMouseButton &p_event) {
	if (p_event.get_button_index() != BUTTON_LEFT) {
		return;
	}
	const ObjectGuard guard(this);
	const int title = _get_title_at(p_event.get_position());
	if (title >= 0 && pointer.press_kind == PRESS_TITLE && !ViewportGUI::is_taking_mouse()) {
		emit_signal("column_title_pressed"_name, title);
		if (!guard) {
			return;
		}
	}
	if (TreeItem *item = pointer.deferred_select_item) {
		// Taken out before select_cell runs handlers, so the deferred selection is applied just
		// once.
		pointer.deferred_select_item = nullptr;
		select_cell(item, root, pointer.deferred_select_column);
		if (!guard) {
			return;
		}
	}
	if (Timer *timer = range_click_timer.get()) {
		timer->stop();
	}
	_click_to_edit();
	if (!guard) {
		return;
	}
	_end_range_drag();
	pointer.holds_editor_cell = false;
	// Worked out before press_kind is reset, but the signal goes out last, when no member is
	// needed after a handler that may free the tree.
	const bool is_button = pointer.press_kind == PRESS_BUTTON && pointer.button_item && !ViewportGUI::is_taking_mouse();
	pointer.press_kind = PRESS_NOTHING;
	if (pointer.touch_dragging) {
		if (pointer.touch_speed == Vector2()) {
			_end_touch();
		} else {
			pointer.touch_decelerating = true;
		}
	}
	update();
	if (is_button) {
		// The row may have been built anew since.
		emit_signal("button_pressed"_name, get_item_at_position(pointer.press_position), pointer.button_column, pointer.button_id);
	}
}

// Tells a slow second click, which edits, from a double click. The first click on row A records
// it, sets click_edit_cancelled and starts the timer, whose timeout then only clears the flag. A
// later click on A finds the timer stopped and starts it for 0.5 seconds, after which the row is
// edited. A click while the timer still runs is a double click.
void Tree::_click_to_edit() {
	Timer *const timer = left_click_timer.get();
	if (!timer) {
		return;
	}
	if (pointer.click_consumed) {
		timer->stop();
		pointer.click_consumed = false;
	} else if (selected_item && selected_item == pointer.last_clicked_item) {
		if (timer->is_stopped()) {
			timer->start(0.5f);
		} else {
			timer->stop();
			pointer.click_edit_cancelled = false;
			if (!_tell("item_double_clicked"_name)) {
				return;
			}
		}
	}
	if (selected_item != pointer.last_clicked_item) {
		pointer.last_clicked_item = selected_item;
		pointer.click_edit_cancelled = true;
		timer->start();
	}
}

void Tree::_hvk_timeout_clicked_left_button() {
	if (Timer *timer = left_click_timer.get()) {
		timer->stop();
	}
	const bool is_cancelled = pointer.click_edit_cancelled;
	pointer.click_edit_cancelled = false;
	if (!is_cancelled && selected_item && selected_column >= 0) {
		_edit_row(selected_item == pointer.last_clicked_item ? pointer.last_clicked_column : -1);
	}
}

bool Tree::dispatch_press(const Point2i &p_point, bool p_double_click, int p_button, bool p_shift, bool p_command) {
	const Row *found = _find_row(p_point.y);
	if (!found) {
		if (p_button == BUTTON_RIGHT) {
			emit_signal("empty_rmb"_name, get_local_mouse_position());
		}
		return false;
	}
	// A copy, since folding and signal handlers can drop the rows that found points into.
	const Row row = *found;
	TreeItem *const item = row.item;
	if (!range_click_timer.call<&Timer::is_stopped>() && pointer.range_click_item && item != pointer.range_click_item) {
		return true;
	}
	const bool folds = !item->disable_folding && !hide_folding;
	if (folds && p_point.x >= row.x && p_point.x < row.x + cache.item_margin) {
		pointer.click_consumed = true;
		if (item->children) {
			item->set_collapsed(!item->collapsed);
		}
		return true;
	}
	Press press = { item, 0, p_point.x, p_point.y - row.y, 0, 0, row.y, row.height, p_button, false, false };
	// Each pass takes one cell with the vacant cells it stretches over. With widths 100, 50 and 80
	// and cell 0 spread over vacant cell 1, x = 170 is past 150, so x becomes 20, the offset 150
	// and the column 2.
	for (;; ++press.column) {
		if (press.column >= columns.size()) {
			return true;
		}
		press.w = get_column_width(press.column);
		int last = press.column;
		while (std::as_const(item->cells)[press.column].expand_right && last + 1 < columns.size() &&
				std::as_const(item->cells)[last + 1].is_vacant()) {
			press.w += get_column_width(++last);
		}
		if (press.x < press.w) {
			break;
		}
		press.column_offset += press.w;
		press.x -= press.w;
		press.column = last;
	}
	// From here x and w refer to the cell's content. A press in the indent of column 0 gives a
	// negative x and selects nothing.
	const int margin = press.column == 0 ? row.x + (folds ? cache.item_margin : cache.hseparation) : cache.hseparation;
	press.w -= margin;
	press.x -= margin;
	press.column_offset += margin;
	if (press.column == 0 && press.x < 0) {
		pointer.click_consumed = true;
		return true;
	}
	if (p_button == BUTTON_LEFT) {
		pointer.last_clicked_column = press.column;
	}
	const TreeItem::Cell &cell = std::as_const(item->cells)[press.column];
	if (folds && !cell.editable && !cell.selectable && item->children) {
		pointer.click_consumed = true;
		item->set_collapsed(!item->collapsed);
		return true;
	}
	press.already_selected = cell.selected;
	press.already_cursor = item == selected_item && press.column == selected_column;
	// Buttons come first and take their width off press.w. A false result from _select_pressed
	// ends the press before cell is read again.
	if (_press_cell_button(press, press.w) || !_select_pressed(press, p_double_click, p_shift, p_command)) {
		return true;
	}
	if (cell.editable || (cell.mode == TreeItem::CELL_MODE_CHECK && cell.checkable)) {
		_press_cell(press);
	} else {
		pointer.click_consumed = true;
	}
	return true;
}

// Tests the buttons from the right edge inwards. With a width of 100, buttons of 20 and a margin
// of 2, the last takes x above 80; r_width then drops to 78 and the one before takes x above 58. A
// disabled button swallows the press but leaves PRESS_NOTHING, so no button_pressed follows.
bool Tree::_press_cell_button(const Press &p_press, int &r_width) {
	const Vector<TreeItem::Cell::Button> &buttons = std::as_const(p_press.item->cells)[p_press.column].buttons;
	for (int i = buttons.size() - 1; i >= 0; --i) {
		const TreeItem::Cell::Button &button = buttons[i];
		const int width = to_pixels(button.texture->get_size().x + get_box_size(cache.button_pressed).x);
		if (p_press.x > r_width - width) {
			pointer.click_consumed = true;
			pointer.button_index = button.disabled ? -1 : i;
			pointer.press_kind = button.disabled ? PRESS_NOTHING : PRESS_BUTTON;
			if (!button.disabled) {
				pointer.button_id = button.id;
				pointer.button_item = p_press.item;
				pointer.button_column = p_press.column;
				update();
			}
			return true;
		}
		r_width -= cache.button_margin + width;
	}
	return false;
}

// Whether the cell is to react to the press.
bool Tree::_select_pressed(const Press &p_press, bool p_double_click, bool p_shift, bool p_command) {
	TreeItem *const item = p_press.item;
	const int column = p_press.column;
	const bool is_right = p_press.button == BUTTON_RIGHT;
	const TreeItem::Cell &cell = std::as_const(item->cells)[column];
	if (is_right && !allow_rmb_select) {
		return true;
	}
	// False keeps the cell from reacting, and _press sends item_activated at its end. A cell that
	// is merely not selectable returns true below, since it may still be editable or checkable.
	if (p_double_click && (!cell.editable || cell.mode == TreeItem::CELL_MODE_ICON || cell.mode == TreeItem::CELL_MODE_CUSTOM)) {
		pointer.activate_after_press = true;
		return false;
	}
	if (!cell.selectable) {
		return true;
	}
	update();
	if (select_mode == SELECT_MULTI && p_command) {
		if (cell.selected && !is_right) {
			item->deselect(column);
			return _tell("multi_selected"_name, item, column, false);
		}
		item->select(column);
		if (!_tell("multi_selected"_name, item, column, true)) {
			return false;
		}
	} else if (select_mode == SELECT_MULTI && p_shift && selected_item && selected_item != item) {
		if (!select_cell(item, root, column, selected_item)) {
			return false;
		}
	} else if (select_mode == SELECT_MULTI && !is_right && cell.selected && count_selected_cells() > 1) {
		// The other selected cells must outlast the press, so _release does the narrowing to this
		// one.
		pointer.deferred_select_item = item;
		pointer.deferred_select_column = column;
	} else if ((!is_right || !cell.selected || (select_mode != SELECT_MULTI && selected_item != item)) &&
			!select_cell(item, root, column)) {
		return false;
	}
	return !is_right || _tell("item_rmb_selected"_name, get_local_mouse_position());
}
