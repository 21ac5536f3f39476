/*
 * Turns mouse and pan input into scrolling, caret moves, selections, folds, breakpoints and the
 * context menu. A left press is offered first to the gutters, then to the minimap, and last to the
 * text, where it sets the selection mode and the anchor. Motion and a repeating timer then call
 * _drag, which extends the selection by letters, words or lines according to that mode. Places
 * come from point_to_line_column, which adds the scroll offset to the pointer's position. Handlers
 * can run foreign code that frees the control, so an ObjectGuard is tested before members are used
 * again.
 */
#include "core/engine/os.h"
#include "core/input/input.h"
#include "core/input/input_codes.h"
#include "core/input/input_event.h"
#include "core/object/object_guard.h"
#include "scene/gui/controls/look.h"
#include "scene/gui/text/text_edit.h"
#include "scene/viewport/viewport.h"

// Counted from the double click, not from the first press.
static constexpr uint64_t TRIPLE_CLICK_MSEC = 600;
// In pixels.
static constexpr int SIDEWAYS_STEP = 100;
static constexpr int WHEEL_ROWS = 3;
// How far a gutter reaches to the left of itself, and how much its right end is left free.
static constexpr int GUTTER_REACH = 6;
static constexpr int GUTTER_GAP = 3;

void TextEdit::_gui_input(const Ref<InputEvent> &p_event) {
	FAIL_IF(p_event.is_null());
	if (const InputEventKey *key = cast_to<InputEventKey>(p_event.ptr())) {
		if (key->is_pressed()) {
			_handle_key_event(*key);
		}
		// Key events end here and never reach the comparison of scroll offsets below.
		return;
	}
	if (!is_inside_tree()) {
		return;
	}
	const ObjectGuard guard(this);
	const double former_v_scroll = get_v_scroll();
	const int former_h_scroll = get_h_scroll();
	if (const InputEventMouseButton *button = cast_to<InputEventMouseButton>(p_event.ptr())) {
		_handle_mouse_button(*button);
	} else if (const InputEventPanGesture *pan = cast_to<InputEventPanGesture>(p_event.ptr())) {
		_scroll_rows(pan->get_delta().y);
		if (guard) {
			_scroll_sideways(pan->get_delta().x * SIDEWAYS_STEP);
		}
	} else if (const InputEventMouseMotion *motion = cast_to<InputEventMouseMotion>(p_event.ptr())) {
		if (motion->get_button_mask() & BUTTON_MASK_LEFT && !get_viewport()->gui_is_dragging()) {
			caret.restart(this);
			// A selection that has begun in the text goes on as one, even when the pointer crosses
			// the map.
			if (minimap_draw && !mouse_selecting && minimap_grabbed) {
				_minimap_drag();
			}
			// After a press on the map, minimap_dragging stays set until the release, so moving
			// the pointer selects no text.
			if (guard && !minimap_dragging) {
				_drag();
			}
		}
	}
	// The event is taken when the view has moved by now; clicks that leave both offsets alone are
	// not accepted here.
	if (guard && (get_v_scroll() != former_v_scroll || get_h_scroll() != former_h_scroll)) {
		accept_event();
	}
}

void TextEdit::_scroll_sideways(float p_distance) {
	if (p_distance != 0) {
		set_h_scroll(to_pixels(get_h_scroll() + p_distance));
	}
}

void TextEdit::_handle_mouse_button(const InputEventMouseButton &p_event) {
	update();
	const int button = p_event.get_button_index();
	if (!p_event.is_pressed()) {
		if (button == BUTTON_LEFT) {
			// The release ends both kinds of dragging and stops the timer that would go on
			// extending the selection.
			mouse_selecting = false;
			minimap_dragging = false;
			minimap_grabbed = false;
			if (Timer *timer = click_select_timer.get()) {
				timer->stop();
			}
		}
		// Touching the text again brings the keyboard back.
		if (has_focus()) {
			notification(NOTIFICATION_FOCUS_ENTER);
		}
		return;
	}
	switch (button) {
		case BUTTON_WHEEL_UP:
		case BUTTON_WHEEL_DOWN: {
			// Up is negative, as rows count downwards. A factor of 1 gives 3 rows, or 100 pixels
			// sideways with Shift.
			const float turn = button == BUTTON_WHEEL_UP ? -p_event.get_factor() : p_event.get_factor();
			const VScrollBar *bar = v_scroll.get();
			// With Control held the wheel does not scroll.
			if (p_event.get_control()) {
				break;
			}
			if (p_event.get_shift()) {
				_scroll_sideways(turn * SIDEWAYS_STEP);
			} else if (bar && bar->is_visible()) {
				_scroll_rows(turn * WHEEL_ROWS);
			}
			break;
		}
		case BUTTON_WHEEL_LEFT: _scroll_sideways(-p_event.get_factor() * SIDEWAYS_STEP); break;
		case BUTTON_WHEEL_RIGHT: _scroll_sideways(p_event.get_factor() * SIDEWAYS_STEP); break;
		case BUTTON_LEFT: _press_left(p_event); break;
		case BUTTON_RIGHT:
			if (context_menu_enabled) {
				_press_right(p_event.get_position());
			}
			break;
	}
}

float TextEdit::_get_text_left() const {
	return get_box_margin(cache.normal, MARGIN_LEFT) + geometry.numbers_width + geometry.breakpoints_width + geometry.fold_width;
}

bool TextEdit::_is_over_breakpoints(float p_x) const {
	// The breakpoints come first from the left. With a margin of 4 and a width of 20, the
	// positions above -2 and up to 21 belong to them.
	const int left = to_pixels(get_box_margin(cache.normal, MARGIN_LEFT));
	return breakpoint_gutter && p_x > left - GUTTER_REACH && p_x <= left + geometry.breakpoints_width - GUTTER_GAP;
}

bool TextEdit::_is_over_folds(float p_x) const {
	// The fold marks stand to the right of breakpoints and line numbers, so both widths are added.
	const int left = to_pixels(get_box_margin(cache.normal, MARGIN_LEFT)) + geometry.breakpoints_width + geometry.numbers_width;
	return fold_gutter && p_x > left - GUTTER_REACH && p_x <= left + geometry.fold_width - GUTTER_GAP;
}

bool TextEdit::_is_over_folded_mark(float p_x, int p_line) const {
	if (!is_folded(p_line)) {
		return false;
	}
	// The mark follows the text of its line, so its place depends on the sideways scroll and the
	// width of the line.
	const int end = to_pixels(_get_text_left() - cursor.scroll_x + text.get_line_width(p_line));
	return p_x > end - GUTTER_GAP && p_x <= end + get_picture_size(cache.folded_eol).x + GUTTER_GAP;
}

bool TextEdit::_is_over_minimap(float p_x) const {
	const int right = to_pixels(get_size().x - get_box_margin(cache.normal, MARGIN_RIGHT));
	return minimap_draw && p_x > right - to_pixels(minimap_width) && p_x <= right;
}

Control::CursorShape TextEdit::get_cursor_shape(const Point2 &p_position) const {
	const int line = point_to_line_column(p_position).line;
	if (p_position.x < to_pixels(_get_text_left())) {
		// A fold gutter gives the hand only beside lines that can be folded or unfolded.
		const bool can_press = _is_over_breakpoints(p_position.x) || (_is_over_folds(p_position.x) && (is_folded(line) || can_fold(line)));
		return can_press ? CURSOR_POINTING_HAND : CURSOR_ARROW;
	}
	if (_is_over_minimap(p_position.x)) {
		return CURSOR_ARROW;
	}
	return _is_over_folded_mark(p_position.x, line) ? CURSOR_POINTING_HAND : get_default_cursor_shape();
}

TextEdit::Place TextEdit::point_to_line_column(const Point2 &p_point) const {
	// The fraction of the first row that is scrolled out counts as well. With rows of 20 pixels,
	// the view at 10.5 and a point at 35 below the margin, 1.75 + 0.5 = 2.25 gives row 10 + 2 =
	// 12. Rounding down keeps points above the text on negative rows.
	const double rows = (to_pixels(p_point.y) - get_box_margin(cache.normal, MARGIN_TOP)) / get_text_row_height() + get_v_scroll_fraction();
	const int row = _get_top_row() + int(Math::floor(rows));
	const int last = text.size() - 1;
	// Without wrapping and hiding, rows and lines have the same numbers, so a row past the last
	// line is below the text and means its end.
	if (row > last && !is_wrap_enabled() && !hiding_enabled) {
		return { last, text[last].length() };
	}
	int wrap;
	const int line = text.find_line_at_row(row, wrap);
	const int x = to_pixels(to_pixels(p_point.x) - _get_text_left()) + cursor.scroll_x;
	return { line, _clip_to_row(line, wrap, get_char_pos_for_line(x, line, wrap)) };
}

// Returns whether the press was meant for the marks beside the text, or behind a folded line.
bool TextEdit::_press_gutter(float p_x, int p_line) {
	if (_is_over_breakpoints(p_x)) {
		// A press flips the breakpoint and records the line in toggled_breakpoints.
		const Edit edit(this);
		set_line_as_breakpoint(p_line, !is_line_set_as_breakpoint(p_line));
		toggled_breakpoints.push_back(p_line);
		return true;
	}
	const bool is_over_folds = _is_over_folds(p_x);
	// Tested before folding, since the same gutter serves both ways.
	if (_is_over_folded_mark(p_x, p_line) || (is_over_folds && is_folded(p_line))) {
		unfold_line(p_line);
		return true;
	}
	if (is_over_folds) {
		fold_line(p_line);
	}
	// True even when the line could not be folded, so a press in the gutter does not move the
	// caret.
	return is_over_folds;
}

void TextEdit::_press_left(const InputEventMouseButton &p_event) {
	caret.restart(this);
	const Place place = point_to_line_column(p_event.get_position());
	if (_press_gutter(p_event.get_position().x, place.line)) {
		return;
	}
	if (minimap_draw) {
		const ObjectGuard guard(this);
		minimap_press();
		// minimap_press sets minimap_dragging when it takes the press; otherwise the press goes on
		// to the text.
		if (!guard || minimap_dragging) {
			return;
		}
	}

	const Edit edit(this);
	// Kept before the caret moves: Shift extends from here, and a triple click must stay on this
	// line.
	const Place former = { cursor.line, cursor.column };
	cursor_set_line(place.line, false, false);
	cursor_set_column(place.column);
	if (p_event.get_shift() && former != Place{ cursor.line, cursor.column }) {
		_extend_selection(former);
	} else {
		// Clearing the old selection matters for a double click as well: drag_select_words takes
		// the word under the pointer as its origin only while no selection is active.
		deselect();
		selection.mode = SELECT_DRAG;
		selection.anchor_line = cursor.line;
		selection.anchor_column = cursor.column;
	}
	const uint64_t now = OS::get_singleton()->get_ticks_msec();
	if (p_event.is_doubleclick()) {
		if (!text[cursor.line].empty()) {
			selection.mode = SELECT_WORDS;
			drag_select_words();
			was_double_clicked = true;
			last_double_click_msec = now;
		}
	} else if (was_double_clicked && now - last_double_click_msec < TRIPLE_CLICK_MSEC && cursor.line == former.line) {
		selection.mode = SELECT_LINES;
		drag_select_lines();
		was_double_clicked = false;
	}
}

// From where the caret was, or from the end that stays.
void TextEdit::_extend_selection(const Place &p_former) {
	Place anchor = p_former;
	// With 2:0 to 2:5 selected and the caret at its end, a press at 4:3 keeps 2:0 and selects up
	// to 4:3.
	if (selection.active) {
		anchor = selection.caret_at_end ? Place{ selection.from_line, selection.from_column }
										: Place{ selection.to_line, selection.to_column };
	}
	selection.mode = SELECT_DRAG;
	selection.anchor_line = anchor.line;
	selection.anchor_column = anchor.column;
	select(selection.anchor_line, selection.anchor_column, cursor.line, cursor.column);
}

void TextEdit::_press_right(const Point2 &p_position) {
	const ObjectGuard guard(this);
	caret.restart(this);
	if (right_click_moves_caret) {
		const Edit edit(this);
		const Place place = point_to_line_column(p_position);
		// A press inside the selection keeps it, so the menu can act on it; one outside drops it
		// and moves the caret. The block ends the edit before the menu opens.
		if (selection.active &&
				(place < Place{ selection.from_line, selection.from_column } || place > Place{ selection.to_line, selection.to_column })) {
			deselect();
		}
		if (!selection.active) {
			cursor_set_line(place.line, true, false);
			cursor_set_column(place.column);
		}
	}
	if (guard) {
		_open_menu(get_local_mouse_position(), false);
	}
}

void TextEdit::_open_menu(const Point2 &p_position, bool p_focus_menu) {
	const ObjectGuard guard(this);
	if (!p_focus_menu && is_inside_tree()) {
		// Whoever has the focus when the menu opens gets it back when it closes.
		grab_focus();
	}
	if (PopupMenu *popup = guard ? menu.get() : nullptr) {
		popup->open_for(this, p_position);
	}
	if (!guard || !is_inside_tree()) {
		return;
	}
	// Looked up again, because opening the menu may have removed it.
	PopupMenu *popup = menu.get();
	if (!p_focus_menu) {
		grab_focus();
	} else if (popup && popup->is_inside_tree()) {
		popup->grab_focus();
	}
}

void TextEdit::_drag() {
	switch (selection.mode) {
		case SELECT_DRAG: drag_select_chars(); break;
		case SELECT_WORDS: drag_select_words(); break;
		case SELECT_LINES: drag_select_lines(); break;
		default: break;
	}
}

// The text moves below a pointer that rests outside.
void TextEdit::_click_selection_held() {
	// Called again while the button is held, so the selection grows without any motion of the
	// pointer. Once the button is up or no mode is set, the timer is stopped.
	if (Input::get_singleton()->is_mouse_button_pressed(BUTTON_LEFT) && selection.mode != SELECT_NONE) {
		_drag();
	} else if (Timer *timer = click_select_timer.get()) {
		timer->stop();
	}
}

TextEdit::Place TextEdit::_start_mouse_selection() {
	// Keeps _gui_input from treating the motion as a drag of the minimap.
	mouse_selecting = true;
	Timer *timer = click_select_timer.get();
	if (timer && timer->is_inside_tree()) {
		timer->start();
	}
	return point_to_line_column(get_local_mouse_position());
}

void TextEdit::drag_select_chars() {
	const Edit edit(this);
	const Place place = _start_mouse_selection();
	select(selection.anchor_line, selection.anchor_column, place.line, place.column);
	cursor_set_line(place.line, false);
	cursor_set_column(place.column);
}

// Whole ones, that of the first click included.
void TextEdit::drag_select_lines() {
	const Edit edit(this);
	const int line = _start_mouse_selection().line;
	const bool goes_up = line < selection.anchor_line;
	selection.anchor_column = goes_up ? text[selection.anchor_line].length() : 0;
	cursor_set_line(goes_up ? line - 1 : line + 1, false);
	cursor_set_column(0);
	select(selection.anchor_line, selection.anchor_column, line, goes_up ? 0 : text[line].length());
}

// Letters and symbols are words of their own, blanks are none.
void TextEdit::drag_select_words() {
	const Edit edit(this);
	const Place place = _start_mouse_selection();
	const String &line = text[place.line];
	int at = CLAMP(place.column, 0, line.length());
	// A first click on blanks, or behind the last letter, looks left for a word. Later drags do
	// not, as a selection is active by then.
	while (!selection.active && at > 0 && line[at] <= ' ') {
		--at;
	}
	const bool symbol = at < line.length() && is_symbol(line[at]);
	// In "foo bar+1" a click at column 5 finds begin 4 and end 7: the blank stops it on the left
	// and the plus on the right, since a symbol never joins letters.
	const auto belongs = [&](int p_at) { return line[p_at] > ' ' && is_symbol(line[p_at]) == symbol; };
	int begin = at;
	while (begin > 0 && belongs(begin - 1)) {
		--begin;
	}
	int end = at;
	while (end < line.length() && belongs(end + 1)) {
		++end;
	}
	end = MIN(end + 1, line.length());

	bool caret_at_begin = false;
	if (!selection.active) {
		select(place.line, begin, place.line, end);
		selection.anchor_line = place.line;
		selection.anchor_column = begin;
		selection.word_begin = begin;
		selection.word_origin = begin;
		// The word of the first click is remembered, so that dragging either way keeps it
		// selected.
		selection.word_end = end;
	} else if (place.line < selection.anchor_line || (place.line == selection.anchor_line && place.column <= selection.word_origin)) {
		selection.anchor_column = selection.word_end;
		select(place.line, begin, selection.anchor_line, selection.word_end);
		caret_at_begin = true;
	} else {
		selection.anchor_column = selection.word_begin;
		select(selection.anchor_line, selection.word_begin, place.line, end);
	}
	cursor_set_line(caret_at_begin ? selection.from_line : selection.to_line, false);
	cursor_set_column(caret_at_begin ? selection.from_column : selection.to_column);
}
