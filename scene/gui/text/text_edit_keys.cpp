/*
 * Turns a key press into edits, caret moves, scrolling or a menu. `_handle_key_event` first
 * rewrites alternative keys into the usual ones, then `_handle_key` picks the command; its result
 * says whether the key is used up, and a key that isn't may still be typed as text by `_type`. The
 * erasing methods find a range and pass it to `_undoable_remove_text`, while the moving ones set
 * the caret from the rows that `text` works out. Text and caret changes run under an `Edit` that
 * lives as long as the method. With Shift, a move stands between `begin_shift_selection` and
 * `end_shift_selection`, which need the caret from before and after it.
 */
#include "core/input/input_event.h"
#include "core/input/keyboard.h"
#include "core/object/object_guard.h"
#include "scene/gui/controls/look.h"
#include "scene/gui/text/text_edit.h"

static constexpr int INDENT_WIDTH = 4;
static constexpr int LAST_ROW = 9999;

static bool is_blank(CharType p_char) { return p_char == ' ' || p_char == '\t'; }

void TextEdit::_handle_key_event(const InputEventKey &p_event) {
	Key key = { p_event.get_scancode(), p_event.get_unicode(), p_event.get_shift(), p_event.get_alt(), p_event.get_control(),
		p_event.get_metakey() };
	// Exactly one of Control and Shift has to be held: Control+Insert becomes Control+C, and
	// Shift+Insert becomes Control+V. Shift is cleared so that the rest sees a plain shortcut.
	// With both or neither, Insert stays as it is and toggles overwriting further down.
	if (key.code == KEY_INSERT && !key.alt && !key.meta && key.control != key.shift) {
		key.code = key.control ? KEY_C : KEY_V;
		key.control = true;
		key.shift = false;
	}
	// The keypad's digits move when they type nothing.
	static constexpr struct {
		uint32_t digit, key;
	} KEYPAD[] = { { KEY_KP_1, KEY_END }, { KEY_KP_2, KEY_DOWN }, { KEY_KP_3, KEY_PAGEDOWN }, { KEY_KP_4, KEY_LEFT },
		{ KEY_KP_6, KEY_RIGHT }, { KEY_KP_7, KEY_HOME }, { KEY_KP_8, KEY_UP }, { KEY_KP_9, KEY_PAGEUP } };
	for (const auto &entry : KEYPAD) {
		if (key.code == entry.digit && key.unicode == 0) {
			key.code = entry.key;
			break;
		}
	}

	caret.restart(this);
	// A command can end with this editor deleted, so the guard is asked before any member is
	// touched again.
	const ObjectGuard guard(this);
	if (_handle_key(key)) {
		if (guard) {
			accept_event();
		}
	} else if (guard && key.code == KEY_INSERT) {
		overwrite_mode = !overwrite_mode;
		update();
		// Codes below the space are control characters and never typed. Delete is named because
		// `_handle_key` can refuse it, with Shift and a selection for example, and a key event may
		// carry 127 for it, which would pass the test for the space.
		accept_event();
	} else if (guard && !key.control && key.unicode >= ' ' && key.code != KEY_DELETE && !readonly) {
		accept_event();
		const bool is_letter_of_shortcut = key.code == KEY_C || key.code == KEY_X;
		// With Alt or Meta held, the selection isn't deleted before the character goes in, except
		// for C and X.
		_type(CharType(key.unicode), selection.active && (is_letter_of_shortcut || (!key.alt && !key.meta)));
	}
}

void TextEdit::_type(CharType p_char, bool p_replaces) {
	const bool overwrites = overwrite_mode && !selection.active;
	// The flag is set where one key can both remove and insert text.
	const Edit edit(this, p_replaces || overwrites);
	if (p_replaces) {
		// At the end of a line there is nothing to overwrite. The character is then only added,
		// and the line break stays.
		_delete_selection();
	} else if (overwrites && cursor.column < text[cursor.line].length()) {
		_undoable_remove_text(cursor.line, cursor.column, cursor.line, cursor.column + 1);
	}
	_insert_at_cursor(String::chr(p_char));
}

// What isn't handled here may be text.
bool TextEdit::_handle_key(const Key &p_key) {
	// While the editor is read-only a selection counts as none here, so the branches below have to
	// test `readonly` once more before they fall back to editing at the caret.
	const bool edits_selection = selection.active && !readonly;
	switch (p_key.code) {
		case KEY_A:
		case KEY_C:
			// Without the shortcut the letter goes back to the caller to be typed. With it the key
			// is used up even when shortcuts are turned off, so that no letter appears in the
			// text.
			if (!p_key.is_shortcut()) {
				return false;
			}
			if (shortcut_keys_enabled) {
				p_key.code == KEY_A ? select_all() : copy();
			}
			return true;
		case KEY_V:
		case KEY_X:
			// A read-only editor uses up V and X in any case, as pasting and cutting would change
			// the text.
			if (!readonly && !p_key.is_shortcut()) {
				return false;
			}
			if (!readonly && shortcut_keys_enabled) {
				p_key.code == KEY_V ? paste() : cut();
			}
			return true;
		case KEY_Y:
		case KEY_Z:
			if (!readonly && !p_key.control) {
				return false;
			}
			if (!readonly && shortcut_keys_enabled) {
				// Control+Y and Control+Shift+Z redo, Control+Z undoes.
				p_key.code == KEY_Y || p_key.shift ? redo() : undo();
			}
			return true;
		case KEY_TAB:
			if (edits_selection) {
				p_key.shift ? unindent_selected_lines() : indent_selected_lines();
			} else if (!readonly && !p_key.control) {
				p_key.shift ? _unindent_line() : _insert_at_cursor("\t");
			}
			return true;
		case KEY_BACKSPACE:
			if (edits_selection) {
				_delete_selection();
			} else if (!readonly) {
				if (p_key.alt) {
					return false;
				}
				_erase_back(p_key.control);
			}
			return true;
		case KEY_DELETE:
			if (readonly) {
				return true;
			}
			// Has to come before the selection is looked at, because the branch below refuses
			// Delete with Shift.
			if (p_key.shift && !p_key.control && !p_key.alt && shortcut_keys_enabled) {
				cut();
				return true;
			}
			if (edits_selection) {
				if (!p_key.shift) {
					_delete_selection();
				}
				return !p_key.shift;
			}
			// Nothing follows the end of the text. `_erase_forward` relies on this test: at the
			// end of a line it joins the next one without asking whether there is one.
			if (cursor.line == text.size() - 1 && cursor.column == text[cursor.line].length()) {
				return true;
			}
			if (p_key.alt) {
				return false;
			}
			_erase_forward(p_key.control);
			return true;
		case KEY_ENTER:
		case KEY_KP_ENTER:
			if (!readonly) {
				_break_line(p_key);
			}
			return true;
		case KEY_MENU:
			if (context_menu_enabled) {
				// Scrolling comes first, since the menu's place is worked out from the caret's row
				// within the view. The guard covers the case that scrolling leads to the editor's
				// deletion.
				const ObjectGuard guard(this);
				scroll_to_cursor();
				if (guard) {
					_open_menu(cursor_popup_position(), true);
				}
			}
			return true;
		case KEY_LEFT:
		case KEY_RIGHT:
		case KEY_UP:
		case KEY_DOWN:
		case KEY_PAGEUP:
		case KEY_PAGEDOWN:
		case KEY_HOME:
		case KEY_END: return _move_caret(p_key);
	}
	return false;
}

// The new line begins like the one before, with tabs.
void TextEdit::_break_line(const Key &p_key) {
	String added = "\n";
	int spaces = 0;
	// Only blanks left of the caret count, and this has to be done before the caret moves below.
	// Each tab gives a tab and each four spaces in a row give one; a rest is dropped. A tab and
	// six spaces become two tabs, and two spaces are lost.
	for (int i = 0; i < cursor.column && is_blank(text[cursor.line][i]); ++i) {
		if (text[cursor.line][i] == '\t' || ++spaces == INDENT_WIDTH) {
			added += CharType('\t');
			spaces = 0;
		}
	}
	const Edit edit(this, true);
	// The lines below a folded one are hidden, and the new line would otherwise come between them
	// and the line they belong to.
	if (is_folded(cursor.line)) {
		unfold_line(cursor.line);
	}
	// Enter alone splits the line at the caret. Control adds a line below, by going to the end of
	// this one first, and Control+Shift adds one above, by going to the end of the line before.
	if (!p_key.control) {
		insert_text_at_cursor(added);
	} else if (!p_key.shift) {
		cursor_set_column(text[cursor.line].length());
		insert_text_at_cursor(added);
	} else if (cursor.line > 0) {
		_set_caret(cursor.line - 1, text[cursor.line - 1].length());
		insert_text_at_cursor(added);
	} else {
		// The first line has no line before it to append to. The break goes in at its beginning
		// instead, which pushes the text down, and the caret returns to the new empty line.
		cursor_set_column(0);
		insert_text_at_cursor("\n");
		cursor_set_line(0);
	}
}

// Takes one step of the indentation away that is before the caret, or at least a tab.
void TextEdit::_unindent_line() {
	const String &line = text[cursor.line];
	int left = 0;
	// Ends at the end of the line too, as the null there is no blank.
	while (is_blank(line[left])) {
		++left;
	}
	int column = MIN(cursor.column, left);
	// A caret within the first four columns takes the whole first step with it. With six spaces
	// and the caret at column 2, `column` goes on to 4 and columns 0 to 4 are removed. With the
	// caret at 6 it stays 6, and the two spaces beyond the last multiple of four go.
	while (column < INDENT_WIDTH && column < left && line[column] == ' ') {
		++column;
	}
	int removed = 1;
	// Leading spaces would have moved `column` on, so zero means that the line begins with a tab
	// or with no blank at all. Only the tab can be removed.
	if (column == 0) {
		if (line[0] != '\t') {
			return;
		}
		column = 1;
	} else if (line[column - 1] != '\t') {
		removed = column % INDENT_WIDTH ? column % INDENT_WIDTH : INDENT_WIDTH;
	}
	const Edit edit(this);
	const int caret_column = cursor.column;
	_undoable_remove_text(cursor.line, column - removed, cursor.line, column);
	cursor_set_column(caret_column > left - removed ? caret_column - removed : caret_column);
}

// With Control: a word and the blank next to it, or several blanks, or a run of symbols.
int TextEdit::_find_erased_edge(int p_direction) const {
	// Looks at two characters, so callers make sure that there are two in that direction. Going
	// back from the end of "foo " the single blank is passed and then the word, down to column 0.
	// From the end of "x  " both blanks go and the letter stays, at column 1.
	const String &line = text[cursor.line];
	int at = cursor.column;
	const auto next = [&](int p_offset = 0) { return line[p_direction < 0 ? at - 1 - p_offset : at + p_offset]; };
	const bool only_blanks = is_blank(next()) && is_blank(next(1));
	// A single blank is passed before the kind is chosen, so that the character behind it decides
	// between a word and symbols.
	if (!only_blanks && is_blank(next())) {
		at += p_direction;
	}
	const bool only_word = !only_blanks && !is_symbol(next());
	while (p_direction < 0 ? at > 0 : at < line.length()) {
		const CharType character = next();
		if (only_blanks ? !is_blank(character) : only_word ? is_symbol(character) : is_blank(character) || !is_symbol(character)) {
			break;
		}
		at += p_direction;
	}
	return at;
}

void TextEdit::_erase_back(bool p_word) {
	const Edit edit(this);
	// `_find_erased_edge` needs two characters before the caret. With fewer, Control makes no
	// difference and one character or the line break is erased.
	if (p_word && cursor.column >= 2) {
		const int column = _find_erased_edge(-1);
		_undoable_remove_text(cursor.line, column, cursor.line, cursor.column);
		cursor_set_column(column);
		return;
	}
	// A hidden line above is shown first, since at column 0 the text is about to be joined to it.
	if (cursor.line > 0 && text.is_hidden(cursor.line - 1)) {
		unfold_line(cursor.line - 1);
	}
	erase_before_cursor();
}

void TextEdit::_erase_forward(bool p_word) {
	const Edit edit(this);
	const int length = text[cursor.line].length();
	// Again two characters are needed for the search. One that is left alone is erased singly, and
	// at the end of the line the range up to the next line's beginning is just the line break.
	if (p_word && cursor.column < length - 1) {
		_undoable_remove_text(cursor.line, cursor.column, cursor.line, _find_erased_edge(1));
	} else if (cursor.column < length) {
		_undoable_remove_text(cursor.line, cursor.column, cursor.line, cursor.column + 1);
	} else {
		_undoable_remove_text(cursor.line, cursor.column, cursor.line + 1, 0);
	}
}

// When lines are joined, a breakpoint and being hidden go to the line above.
void TextEdit::erase_before_cursor() {
	if (readonly || (cursor.line == 0 && cursor.column == 0)) {
		return;
	}
	const Edit edit(this);
	const Place former = { cursor.line, cursor.column };
	const Place place =
			former.column > 0 ? Place{ former.line, former.column - 1 } : Place{ former.line - 1, text[former.line - 1].length() };
	// The marks have to be read before the removal, which takes the former line and its marks
	// away. Within a line both places share it, and its marks are only set again.
	if (text.is_hidden(former.line)) {
		set_line_as_hidden(place.line, true);
	}
	if (is_line_set_as_breakpoint(former.line)) {
		// Asked before the breakpoint is set, so that only a line that didn't have one is noted as
		// toggled.
		if (!is_line_set_as_breakpoint(place.line)) {
			toggled_breakpoints.push_back(place.line);
		}
		set_line_as_breakpoint(place.line, true);
	}
	_undoable_remove_text(place.line, place.column, former.line, former.column);
	_set_caret(place.line, place.column);
}

void TextEdit::begin_shift_selection() {
	// A selection made with Shift keeps its anchor, so that further moves grow or shrink it from
	// the same end. Otherwise it starts at the caret, which must not have moved yet.
	if (!selection.active || selection.mode == SELECT_NONE) {
		selection.anchor_line = cursor.line;
		selection.anchor_column = cursor.column;
	}
	selection.mode = SELECT_SHIFT;
}

void TextEdit::end_shift_selection() {
	if (selection.mode == SELECT_SHIFT) {
		select(selection.anchor_line, selection.anchor_column, cursor.line, cursor.column);
	}
}

bool TextEdit::_move_caret(const Key &p_key) {
	const bool is_sideways = p_key.code == KEY_LEFT || p_key.code == KEY_RIGHT;
	const bool is_vertical = p_key.code == KEY_UP || p_key.code == KEY_DOWN;
	if (p_key.alt && (is_sideways || is_vertical)) {
		return false;
	}
	// Only scrolls, and returns before the selection is dropped below.
	if (p_key.control && is_vertical) {
		_scroll_past_caret(p_key.code == KEY_UP ? -1 : 1);
		return true;
	}
	const Edit edit(this);
	if (p_key.shift) {
		begin_shift_selection();
	} else if (p_key.is_plain() || is_sideways || p_key.code == KEY_HOME || p_key.code == KEY_END) {
		selection.mode = SELECT_NONE;
		deselect();
	}
	switch (p_key.code) {
		case KEY_LEFT: _move_left(p_key.control); break;
		case KEY_RIGHT: _move_right(p_key.control); break;
		case KEY_UP: _move_up(); break;
		case KEY_DOWN: _move_down(); break;
		case KEY_PAGEUP: _move_page(-1); break;
		case KEY_PAGEDOWN: _move_page(1); break;
		case KEY_HOME: _move_home(p_key.control); break;
		case KEY_END: _move_end(p_key.control); break;
	}
	if (p_key.shift) {
		end_shift_selection();
	}
	return true;
}

// Blanks and symbols next to the caret, and the word behind them.
int TextEdit::_find_word_edge(int p_direction) const {
	const String &line = text[cursor.line];
	int at = cursor.column;
	bool is_in_word = false;
	// Symbols end the walk only once a word was entered. From column 3 of "foo..bar" it goes
	// forward over the dots and the word to 8; from 8 it goes back to 5, and from there to 0.
	while (p_direction < 0 ? at > 0 : at < line.length()) {
		const bool is_of_word = !is_symbol(line[p_direction < 0 ? at - 1 : at]);
		if (is_in_word && !is_of_word) {
			break;
		}
		is_in_word = is_of_word;
		at += p_direction;
	}
	return at;
}

void TextEdit::_move_left(bool p_word) {
	if (cursor.column > 0) {
		cursor_set_column(p_word ? _find_word_edge(-1) : cursor.column - 1);
	} else if (cursor.line > 0) {
		const int line = _find_next_shown_line(cursor.line, -1);
		// Getting the same line back means that no other one is shown in that direction, and the
		// caret stays.
		if (line != cursor.line) {
			_set_caret(line, text[line].length());
		}
	}
}

void TextEdit::_move_right(bool p_word) {
	if (cursor.column < text[cursor.line].length()) {
		cursor_set_column(p_word ? _find_word_edge(1) : cursor.column + 1);
	} else if (cursor.line < text.size() - 1) {
		const int line = _find_next_shown_line(cursor.line, 1);
		if (line != cursor.line) {
			_set_caret(line, 0);
		}
	}
}

void TextEdit::_move_up() {
	// Moves by rows, so a line that is broken is left only from its first row. The line above is
	// entered at its last row: with three rows its wrap amount is 2, which is also that row's
	// index. With no line above, the caret goes to the line's beginning.
	const int row = get_line_wrap_index_at_col(cursor.line, cursor.column);
	const int above = _find_next_shown_line(cursor.line, -1);
	if (row > 0) {
		cursor_set_line(cursor.line, true, false, row - 1);
	} else if (above == cursor.line) {
		cursor_set_column(0);
	} else {
		cursor_set_line(above, true, false, text.get_line_wrap_amount(above));
	}
}

void TextEdit::_move_down() {
	const int row = get_line_wrap_index_at_col(cursor.line, cursor.column);
	const int below = _find_next_shown_line(cursor.line, 1);
	if (row < text.get_line_wrap_amount(cursor.line)) {
		cursor_set_line(cursor.line, true, false, row + 1);
	} else if (below == cursor.line) {
		cursor_set_column(text[cursor.line].length());
	} else {
		cursor_set_line(below, true, false);
	}
}

void TextEdit::_move_page(int p_direction) {
	int wrap;
	// One row less than the view shows, so that a row of the old page stays in sight: 19 of 20. A
	// target before or behind the text gives the first or last line that is shown.
	const int line = text.find_line_at_row(_get_caret_row() + p_direction * MAX(get_visible_row_count() - 1, 1), wrap);
	cursor_set_line(line, true, false, wrap);
}

// To the beginning of the row, and in the first one to the first letter, then to the beginning of the line.
void TextEdit::_move_home(bool p_to_top) {
	if (p_to_top) {
		_set_caret(0, 0);
		return;
	}
	const String &line = text[cursor.line];
	const int row = get_line_wrap_index_at_col(cursor.line, cursor.column);
	// A row begins where the one before ends. With ends at 30 and 58, column 40 is in row 1, which
	// begins at 30.
	const int begin = row > 0 ? text.get_row_ends(cursor.line)[uint32_t(row - 1)] : 0;
	if (row > 0 && cursor.column != begin) {
		cursor_set_column(begin);
		return;
	}
	int first = 0;
	while (is_blank(line[first])) {
		++first;
	}
	// Repeated presses switch between the first letter and column 0. From a lower row the first
	// press went to the beginning of that row, and the next one comes here.
	cursor_set_column(cursor.column == first ? 0 : first);
}

void TextEdit::_move_end(bool p_to_bottom) {
	if (p_to_bottom) {
		cursor_set_line(last_unhidden_line(), true, false, LAST_ROW);
	}
	const LocalVector<int> &ends = text.get_row_ends(cursor.line);
	const uint32_t row = uint32_t(get_line_wrap_index_at_col(cursor.line, cursor.column));
	// The column at which a row ends already belongs to the next row, so the caret stops one
	// before. With ends at 30 and 58, column 10 goes to 29, and from 29 a second press goes to 58,
	// the end of the line.
	const int end = ends[row] - 1;
	cursor_set_column(row + 1 == ends.size() || cursor.column == end ? text[cursor.line].length() : end);
}

// Scrolls by a row. The caret moves only when it would leave the view.
void TextEdit::_scroll_past_caret(int p_direction) {
	_stop_scrolling();
	const ObjectGuard guard(this);
	set_v_scroll(get_v_scroll() + p_direction);
	// With a selection the caret stays where it is, even out of view.
	if (!guard || selection.active) {
		return;
	}
	const int top = _get_top_row();
	const int last = top + MAX(get_visible_row_count() - 1, 0);
	const int row = _get_caret_row();
	// Scrolling up can lose the caret only at the bottom, and scrolling down only at the top. When
	// the top goes from row 10 to 9 with 20 rows in view, the last is 28, and a caret in row 29
	// moves there.
	if (p_direction < 0 ? row > last : row < top) {
		int wrap;
		const int line = text.find_line_at_row(p_direction < 0 ? last : top, wrap);
		cursor_set_line(line, false, false, wrap);
	}
}

// Below the caret.
Point2 TextEdit::cursor_popup_position() const {
	// One row is added to get below the caret's own. Caret row 12, top row 10 and half a row
	// scrolled give 2.5 rows.
	const double rows = _get_caret_row() - _get_top_row() - get_v_scroll_fraction() + 1;
	const int x = get_column_x_offset_for_line(cursor.column, cursor.line) - cursor.scroll_x;
	return Point2(to_pixels(_get_text_left()) + x, to_pixels(rows * get_text_row_height()));
}
