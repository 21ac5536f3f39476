/*
 * Converts between columns, pixels and wrapped rows, and folds lines by hiding those below them.
 * Each line has a list of row ends, where one row's end is the next row's first column; the
 * conversions here search that list and add the offset by which continued rows are indented. A
 * fold has no record of its own: it is a shown line followed by hidden ones, so folding and
 * unfolding only set and clear the hidden marks. Code that changes many marks also sets
 * rows_changed.
 */
#include "core/object/object_guard.h"
#include "scene/gui/controls/look.h"
#include "scene/gui/text/text_edit.h"

// At the right end of rows.
static constexpr int WRAP_RIGHT_MARGIN = 10;
static constexpr int BEHIND_ALL = 9999;

int TextEdit::_get_room_for_rows() const {
	const float width = get_size().x - get_box_size(cache.normal).x;
	return to_pixels(width - geometry.numbers_width - geometry.breakpoints_width - geometry.fold_width - geometry.minimap_reserved -
			WRAP_RIGHT_MARGIN);
}

// The view keeps its first line.
void TextEdit::_update_wrap_at() {
	text.set_wrap_width(_get_room_for_rows());
	// A wider view can leave the first line with fewer rows, so the row at the top must not lie
	// past its last one.
	cursor.top_wrap = MIN(cursor.top_wrap, text.get_line_wrap_amount(first_visible_line()));
	_update_scrollbars();
}

int TextEdit::_char_index_at_x(int p_x, const String &p_text, int p_begin, int p_end) const {
	const CharType *characters = p_text.c_str();
	int x = 0;
	for (int i = p_begin; i < p_end; ++i) {
		const int advance = text.char_advance(characters[i], i + 1 < p_end ? characters[i + 1] : CharType(0), x);
		// The nearer edge of a letter wins. With letters 10 wide, 14 gives column 1 and 16 gives
		// column 2; anything past the last half gives p_end.
		if (p_x < x + advance / 2) {
			return i;
		}
		x += advance;
	}
	return p_end;
}

int TextEdit::column_x_offset(const String &p_text, int p_begin, int p_column) const {
	const CharType *characters = p_text.c_str();
	int x = 0;
	for (int i = p_begin; i < MIN(p_column, p_text.length()); ++i) {
		x += text.char_advance(characters[i], characters[i + 1], x);
	}
	return x;
}

int TextEdit::get_line_wrap_index_at_col(int p_line, int p_column) const {
	FAIL_INDEX_V(p_line, text.size(), 0);
	const LocalVector<int> &ends = text.get_row_ends(p_line);
	// Finds the first end greater than the column. With ends 10, 18 and 25, column 9 is in row 0
	// and column 10 in row 1; column 25 is past them all and is brought back to row 2.
	const int *end = std::upper_bound(ends.begin(), ends.end(), p_column);
	return MIN(int(end - ends.begin()), int(ends.size()) - 1);
}

int TextEdit::get_char_pos_for_line(int p_x, int p_line, int p_wrap_index) const {
	FAIL_INDEX_V(p_line, text.size(), 0);
	const LocalVector<int> &ends = text.get_row_ends(p_line);
	const uint32_t row = uint32_t(CLAMP(p_wrap_index, 0, int(ends.size()) - 1));
	// Continued rows are drawn shifted, so the shift is taken off before letters are measured from
	// the row's start.
	const int x = p_x - (row > 0 ? text.get_continuation_offset(p_line) : 0);
	return _char_index_at_x(x, text[p_line], row > 0 ? ends[row - 1] : 0, ends[row]);
}

int TextEdit::get_column_x_offset_for_line(int p_column, int p_line) const {
	FAIL_INDEX_V(p_line, text.size(), 0);
	const int row = get_line_wrap_index_at_col(p_line, p_column);
	if (row == 0) {
		return column_x_offset(text[p_line], 0, p_column);
	}
	return column_x_offset(text[p_line], text.get_row_ends(p_line)[uint32_t(row - 1)], p_column) + text.get_continuation_offset(p_line);
}

// The column behind a row's last character is the first one of the next row.
int TextEdit::_clip_to_row(int p_line, int p_wrap_index, int p_column) const {
	const LocalVector<int> &ends = text.get_row_ends(p_line);
	const uint32_t row = uint32_t(MAX(p_wrap_index, 0));
	// With ends 10 and 18, column 10 asked for in row 0 becomes 9, or the caret would show up one
	// row lower. The last row keeps its end column.
	return p_column > 0 && row + 1 < ends.size() && p_column >= ends[row] ? p_column - 1 : p_column;
}

void TextEdit::set_hiding_enabled(bool p_enable) {
	const Edit edit(this);
	// Lines are shown before the switch goes off, so none stays hidden while hiding is disabled.
	if (!p_enable) {
		unhide_all_lines();
	}
	hiding_enabled = p_enable;
	update();
}

void TextEdit::set_line_as_hidden(int p_line, bool p_enable) {
	FAIL_INDEX(p_line, text.size());
	// Showing a line is allowed even when hiding is disabled.
	if (hiding_enabled || !p_enable) {
		text.set_mark(p_line, TextEditLines::MARK_HIDDEN, p_enable);
	}
	update();
}

bool TextEdit::is_line_hidden(int p_line) const {
	FAIL_INDEX_V(p_line, text.size(), false);
	return text.is_hidden(p_line);
}

void TextEdit::unhide_all_lines() {
	const Edit edit(this);
	text.clear_marks(TextEditLines::MARK_HIDDEN);
	rows_changed = true;
	update();
}

bool TextEdit::is_folded(int p_line) const {
	FAIL_INDEX_V(p_line, text.size(), false);
	return p_line + 1 < text.size() && !text.is_hidden(p_line) && text.is_hidden(p_line + 1);
}

bool TextEdit::can_fold(int p_line) const {
	FAIL_INDEX_V(p_line, text.size(), false);
	const auto is_empty = [&](int p_at) { return text[p_at].strip_edges().empty() || text.is_comment(p_at); };
	if (!hiding_enabled || text.is_hidden(p_line) || is_folded(p_line) || is_empty(p_line)) {
		return false;
	}
	const int level = text.get_indent_level(p_line);
	// The first line below that is neither blank nor a comment decides: it must be indented
	// deeper.
	for (int i = p_line + 1; i < text.size(); ++i) {
		if (!is_empty(i)) {
			return text.get_indent_level(i) > level;
		}
	}
	return false;
}

void TextEdit::fold_line(int p_line) {
	FAIL_INDEX(p_line, text.size());
	if (!can_fold(p_line)) {
		return;
	}
	const Edit edit(this);
	const int level = text.get_indent_level(p_line);
	int last = p_line;
	for (int i = p_line + 1; i < text.size(); ++i) {
		if (text[i].strip_edges().empty() || text.is_comment(i)) {
			continue;
		}
		if (text.get_indent_level(i) <= level) {
			break;
		}
		last = i;
	}
	for (int i = p_line + 1; i <= last; ++i) {
		text.set_mark(i, TextEditLines::MARK_HIDDEN, true);
	}
	// An end of the selection that is now hidden moves to the folded line; a selection hidden at
	// both ends is dropped.
	if (selection.active) {
		const bool hides_from = text.is_hidden(selection.from_line);
		const bool hides_to = text.is_hidden(selection.to_line);
		if (hides_from && hides_to) {
			deselect();
		} else if (hides_from) {
			select(p_line, BEHIND_ALL, selection.to_line, selection.to_column);
		} else if (hides_to) {
			select(selection.from_line, selection.from_column, p_line, BEHIND_ALL);
		}
	}
	if (text.is_hidden(cursor.line)) {
		cursor_set_line(p_line, false, false);
		cursor_set_column(text[p_line].length(), false);
	}
	rows_changed = true;
	update();
}

void TextEdit::unfold_line(int p_line) {
	FAIL_INDEX(p_line, text.size());
	if (!is_folded(p_line) && !text.is_hidden(p_line)) {
		return;
	}
	const Edit edit(this);
	int start = p_line;
	while (start > 0 && !is_folded(start)) {
		--start;
	}
	if (!is_folded(start)) {
		start = p_line;
	}
	for (int i = start + 1; i < text.size() && text.is_hidden(i); ++i) {
		text.set_mark(i, TextEditLines::MARK_HIDDEN, false);
	}
	rows_changed = true;
	update();
}

void TextEdit::toggle_fold_line(int p_line) {
	FAIL_INDEX(p_line, text.size());
	if (is_folded(p_line)) {
		unfold_line(p_line);
	} else {
		fold_line(p_line);
	}
}

void TextEdit::fold_all_lines() {
	const Edit edit(this);
	for (int i = 0; i < text.size(); ++i) {
		// Lines hidden by an earlier fold cannot be folded again, so only the outermost blocks get
		// folded.
		fold_line(i);
	}
}
