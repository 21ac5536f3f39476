/*
 * Places the caret and the selection and announces caret moves. The setters of the caret work
 * within an `Edit`, clip what they are given to the text, and leave in `follows_caret` whether the
 * view has to go to the caret once the outermost `Edit` ends. Setting the line finds the column
 * from `cursor.preferred_x`, while setting the column renews that value. The selection is state of
 * its own: `select` doesn't move the caret, so `select_all` sees to both.
 */
#include "core/object/message_queue.h"
#include "core/object/object_guard.h"
#include "scene/gui/controls/look.h"
#include "scene/gui/text/text_edit.h"

void TextEdit::_queue_cursor_changed() {
	if (!cursor_changed_pending) {
		cursor_changed_pending = true;
		if (is_inside_tree()) {
			MessageQueue::get_singleton()->push_call(this, "_cursor_changed_emit"_name);
		}
	}
}

void TextEdit::_cursor_changed_emit() {
	if (!cursor_changed_pending) {
		return;
	}
	const ObjectGuard guard(this);
	// A handler may free the editor, hence the guard. The flag falls only after the signal, so a
	// handler that moves the caret queues no second one.
	emit_signal("cursor_changed"_name);
	if (guard) {
		cursor_changed_pending = false;
	}
}

// The next line below that isn't hidden, or the next one above.
int TextEdit::_find_shown_line(int p_line) const {
	for (int i = p_line; i < text.size(); ++i) {
		if (!text.is_hidden(i)) {
			return i;
		}
	}
	for (int i = p_line; i >= 0; --i) {
		if (!text.is_hidden(i)) {
			return i;
		}
	}
	PRINT_ERROR("Cursor set to hidden line " + itos(p_line) + " and there are no nonhidden lines.");
	return p_line;
}

void TextEdit::cursor_set_line(int p_line, bool p_adjust_viewport, bool p_can_be_hidden, int p_wrap_index) {
	const Edit edit(this);
	const int line = CLAMP(p_line, 0, text.size() - 1);
	cursor.line = p_can_be_hidden ? line : _find_shown_line(line);
	// `preferred_x` is left alone here, so passing through a short line doesn't lose the place for
	// longer ones below.
	cursor.column = _clip_to_row(cursor.line, p_wrap_index, get_char_pos_for_line(cursor.preferred_x, cursor.line, p_wrap_index));
	// A nested call that passes false must not take back what an earlier one in the same `Edit`
	// asked for.
	follows_caret = follows_caret || p_adjust_viewport;
	_queue_cursor_changed();
	update();
}

void TextEdit::cursor_set_column(int p_column, bool p_adjust_viewport) {
	const Edit edit(this);
	cursor.column = CLAMP(p_column, 0, get_line(cursor.line).length());
	cursor.preferred_x = get_column_x_offset_for_line(cursor.column, cursor.line);
	follows_caret = follows_caret || p_adjust_viewport;
	_queue_cursor_changed();
	update();
}

void TextEdit::_set_caret(int p_line, int p_column) {
	const Edit edit(this);
	// The line goes first, because the column is clipped to the length of the line the caret is
	// in.
	cursor_set_line(p_line);
	cursor_set_column(p_column);
}

void TextEdit::_set_selecting(bool p_active) {
	selection.active = p_active;
	update();
}

void TextEdit::select(int p_from_line, int p_from_column, int p_to_line, int p_to_column) {
	if (!selecting_enabled) {
		return;
	}
	const auto clip = [&](int p_line, int p_column) {
		const int line = CLAMP(p_line, 0, text.size() - 1);
		return Place{ line, CLAMP(p_column, 0, text[line].length()) };
	};
	Place from = clip(p_from_line, p_from_column);
	Place to = clip(p_to_line, p_to_column);
	// The ends are stored in text order: from (3, 5) to (1, 2) becomes (1, 2) to (3, 5), with the
	// caret at the beginning. Equal ends leave no selection active.
	selection.caret_at_end = from <= to;
	if (!selection.caret_at_end) {
		SWAP(from, to);
	}
	selection.from_line = from.line;
	selection.from_column = from.column;
	selection.to_line = to.line;
	selection.to_column = to.column;
	_set_selecting(from != to);
}

void TextEdit::select_all() {
	const int last = text.size() - 1;
	if (!selecting_enabled || (last == 0 && text[0].empty())) {
		return;
	}
	const Edit edit(this);
	select(0, 0, last, text[last].length());
	selection.mode = SELECT_SHIFT;
	selection.anchor_line = 0;
	selection.anchor_column = 0;
	cursor_set_line(last, false);
	cursor_set_column(text[last].length(), false);
}

int TextEdit::get_selection_from_line() const {
	FAIL_IF_V(!selection.active, -1);
	return selection.from_line;
}

int TextEdit::get_selection_from_column() const {
	FAIL_IF_V(!selection.active, -1);
	return selection.from_column;
}

int TextEdit::get_selection_to_line() const {
	FAIL_IF_V(!selection.active, -1);
	return selection.to_line;
}

int TextEdit::get_selection_to_column() const {
	FAIL_IF_V(!selection.active, -1);
	return selection.to_column;
}

String TextEdit::get_selection_text() const {
	return selection.active ? _base_get_text(selection.from_line, selection.from_column, selection.to_line, selection.to_column) : String();
}

String TextEdit::get_word_under_cursor() const {
	const String &line = text[cursor.line];
	int begin = cursor.column;
	int end = cursor.column;
	while (begin > 0 && !is_symbol(line[begin - 1])) {
		--begin;
	}
	while (end < line.length() && !is_symbol(line[end])) {
		++end;
	}
	// The caret has to be inside the word: for one from column 4 up to 7, columns 5 and 6 give it,
	// 4 and 7 an empty string.
	return begin == cursor.column || end == cursor.column ? String() : line.substr(begin, end - begin);
}
