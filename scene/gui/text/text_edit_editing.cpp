/*
 * Changes the text and keeps caret, selection, colours and undo history in step with it. New edits
 * go through `_undoable_insert_text` and `_undoable_remove_text`, which call the `_base_` methods
 * and hand an operation to `history`; undo and redo call the `_base_` methods directly, so they
 * record nothing. The `_base_` methods also note what is still due: `_end_edit` works off
 * `rows_changed` and `toggled_breakpoints`, and `_text_changed_emit` sends the one signal that
 * several edits share.
 */
#include "core/engine/os.h"
#include "core/object/message_queue.h"
#include "core/object/object_guard.h"
#include "scene/gui/controls/look.h"
#include "scene/gui/text/text_edit.h"

static constexpr int INDENT_WIDTH = 4;

void TextEdit::_end_edit() {
	const ObjectGuard guard(this);
	// The flags are cleared before they are acted on, so that edits made by a listener can set
	// them anew. The scroll bars and the signals may free the editor, hence the guard after each.
	if (std::exchange(rows_changed, false)) {
		_clip_places();
		_update_scrollbars();
		if (!guard) {
			return;
		}
	}
	if (std::exchange(follows_caret, false)) {
		scroll_to_cursor();
		if (!guard) {
			return;
		}
	}
	// Taken out of the member, so that a handler that edits doesn't change the list being walked.
	const LocalVector<int> toggled = std::move(toggled_breakpoints);
	for (const int row : toggled) {
		emit_signal("breakpoint_toggled"_name, row);
		if (!guard) {
			return;
		}
	}
}

// Scripts may change lines that the caret and the selection are in.
void TextEdit::_clip_places() {
	const auto clip = [&](int &r_line, int &r_column) {
		// The line comes first, since the column's limit is the length of that line.
		r_line = CLAMP(r_line, 0, text.size() - 1);
		r_column = CLAMP(r_column, 0, text[r_line].length());
	};
	clip(cursor.line, cursor.column);
	if (selection.active) {
		clip(selection.from_line, selection.from_column);
		clip(selection.to_line, selection.to_column);
		selection.active = Place{ selection.from_line, selection.from_column } < Place{ selection.to_line, selection.to_column };
	}
}

void TextEdit::_text_edited(int p_line, bool p_moves_lines) {
	if (p_moves_lines) {
		colors.text_changed_from(p_line);
	} else {
		colors.line_changed(p_line);
	}
	rows_changed = true;
	update();
	// Further edits find the flag set and queue nothing, so they share one signal. Outside the
	// tree only the flag is set here.
	if (!text_changed_pending && !in_set_text) {
		text_changed_pending = true;
		if (is_inside_tree()) {
			MessageQueue::get_singleton()->push_call(this, "_text_changed_emit"_name);
		}
	}
}

// What handlers edit is not told again.
void TextEdit::_text_changed_emit() {
	// Asked for twice by an editor that changed its place in the tree.
	if (!text_changed_pending) {
		return;
	}
	const ObjectGuard guard(this);
	emit_signal("text_changed"_name);
	if (guard) {
		text_changed_pending = false;
	}
}

String TextEdit::_base_get_text(int p_from_line, int p_from_column, int p_to_line, int p_to_column) const {
	FAIL_INDEX_V(p_from_line, text.size(), String());
	// The column behind the last character is valid too, hence the 1. The line has to be checked
	// before its length is asked for.
	FAIL_INDEX_V(p_from_column, text[p_from_line].length() + 1, String());
	FAIL_INDEX_V(p_to_line, text.size(), String());
	FAIL_INDEX_V(p_to_column, text[p_to_line].length() + 1, String());
	FAIL_IF_V(p_to_line < p_from_line, String());
	FAIL_IF_V(p_to_line == p_from_line && p_to_column < p_from_column, String());
	return text.get_text(p_from_line, p_from_column, p_to_line, p_to_column);
}

// Without carriage returns. There is always a line.
static Vector<String> split_lines(const String &p_text) {
	// "a\r\nb\n" gives "a", "b" and an empty line, since a break at the end starts one more.
	Vector<String> lines;
	const CharType *at = p_text.c_str();
	const CharType *const end = at + p_text.length();
	for (;; ++at) {
		const CharType *const line_end = std::find(at, end, CharType('\n'));
		String line(String::CharRange{ at, int(line_end - at) });
		lines.push_back(line.find_char('\r') < 0 ? line : line.replace("\r", ""));
		if (line_end == end) {
			return lines;
		}
		at = line_end;
	}
}

// A column behind the line's end is reached with spaces.
void TextEdit::_base_insert_text(int p_line, int p_column, const String &p_text, int &r_end_line, int &r_end_column) {
	FAIL_INDEX(p_line, text.size());
	FAIL_IF(p_column < 0);
	Vector<String> lines = split_lines(p_text);
	const int breaks = lines.size() - 1;
	// The whole line moves down, with its marks.
	const bool shifts_line = p_column == 0 && breaks == 1 && lines[0].empty() && lines[1].empty();
	if (breaks > 0) {
		// Finds the rows whose breakpoint comes or goes, while the marks are still at their old
		// places. With breakpoints at 5 and 6 and one break put in further up, 5 loses its own, 6
		// gets the one from 5, and 7 gets the one from 6: only 5 and 7 are told.
		const auto has_breakpoint = [&](int p_at) { return p_at < text.size() && text.has_mark(p_at, TextEditLines::MARK_BREAKPOINT); };
		for (const int row : text.find_marked(TextEditLines::MARK_BREAKPOINT)) {
			if (row < p_line + (shifts_line ? 0 : 1)) {
				continue;
			}
			const int source = row - breaks;
			if (source < p_line || !has_breakpoint(source) || (source == p_line && !shifts_line)) {
				toggled_breakpoints.push_back(row);
			}
			if (!has_breakpoint(row + breaks)) {
				toggled_breakpoints.push_back(row + breaks);
			}
		}
	}

	const String line = text[p_line];
	const String head = line.substr(0, p_column) + String(" ").repeat(MAX(p_column - line.length(), 0));
	const String tail = line.substr(MIN(p_column, line.length()));
	r_end_line = p_line + breaks;
	// Must be worked out before `tail` is added. Putting "x\nyz" into "abcd" at column 2 gives
	// "abx" and "yzcd", and the end is column 2 of the second line.
	r_end_column = (breaks == 0 ? head.length() : 0) + lines[breaks].length();
	lines.write[0] = head + lines[0];
	// Without a break this is the same line as above: "x" put into "abcd" at 2 gives first "abx",
	// then "abxcd".
	lines.write[breaks] += tail;
	text.set(p_line, lines[0]);
	if (breaks > 0) {
		text.insert_lines(p_line + 1, lines.ptr() + 1, breaks);
	}
	if (shifts_line) {
		// Only now is there a second line for the marks to move to.
		text.shift_marks(p_line);
	}
	_text_edited(p_line, breaks > 0);
}

void TextEdit::_base_remove_text(int p_from_line, int p_from_column, int p_to_line, int p_to_column) {
	FAIL_INDEX(p_from_line, text.size());
	FAIL_INDEX(p_from_column, text[p_from_line].length() + 1);
	FAIL_INDEX(p_to_line, text.size());
	FAIL_INDEX(p_to_column, text[p_to_line].length() + 1);
	FAIL_IF(p_to_line < p_from_line);
	FAIL_IF(p_to_line == p_from_line && p_to_column < p_from_column);
	const int breaks = p_to_line - p_from_line;
	if (breaks > 0) {
		const auto has_breakpoint = [&](int p_at) { return p_at < text.size() && text.has_mark(p_at, TextEditLines::MARK_BREAKPOINT); };
		for (const int row : text.find_marked(TextEditLines::MARK_BREAKPOINT)) {
			if (row <= p_from_line) {
				continue;
			}
			if (!has_breakpoint(row + breaks)) {
				toggled_breakpoints.push_back(row);
			}
			if (row > p_to_line && !has_breakpoint(row - breaks)) {
				toggled_breakpoints.push_back(row - breaks);
			}
		}
	}
	// Put together before the lines are removed, as the last of them holds the tail.
	const String joined = text[p_from_line].substr(0, p_from_column) + text[p_to_line].substr(p_to_column);
	if (breaks > 0) {
		text.remove_lines(p_from_line + 1, breaks);
	}
	text.set(p_from_line, joined);
	_text_edited(p_from_line, breaks > 0);
}

// A pause ends what is undone at once.
void TextEdit::_edit_recorded() {
	Timer *timer = idle_detect_timer.get();
	if (!in_set_text && timer && timer->is_inside_tree()) {
		// Starting a timer that runs begins its wait anew, so it runs out only after a pause in
		// editing.
		timer->start();
	}
}

void TextEdit::_undoable_insert_text(int p_line, int p_column, const String &p_text, int *r_end_line, int *r_end_column) {
	TextOperation operation;
	operation.type = TextOperation::TYPE_INSERT;
	operation.from_line = p_line;
	operation.from_column = p_column;
	operation.text = p_text;
	_base_insert_text(p_line, p_column, p_text, operation.to_line, operation.to_column);
	history.add(operation);
	_edit_recorded();
	// Both results are wanted or neither: `r_end_column` must be given whenever `r_end_line` is.
	if (r_end_line) {
		*r_end_line = operation.to_line;
		*r_end_column = operation.to_column;
	}
}

void TextEdit::_undoable_remove_text(int p_from_line, int p_from_column, int p_to_line, int p_to_column) {
	TextOperation operation;
	operation.type = TextOperation::TYPE_REMOVE;
	operation.from_line = p_from_line;
	operation.from_column = p_from_column;
	operation.to_line = p_to_line;
	operation.to_column = p_to_column;
	// Has to be read before the text is removed, or undoing would have nothing to put back.
	operation.text = _base_get_text(p_from_line, p_from_column, p_to_line, p_to_column);
	_base_remove_text(p_from_line, p_from_column, p_to_line, p_to_column);
	history.add(operation);
	_edit_recorded();
}

void TextEdit::_insert_at_cursor(const String &p_text) {
	const Edit edit(this);
	int line, column;
	_undoable_insert_text(cursor.line, cursor.column, p_text, &line, &column);
	_set_caret(line, column);
}

void TextEdit::set_text(const String &p_text) {
	const Edit edit(this, true);
	// Until it is reset, edits neither ask for `text_changed` nor restart the idle timer.
	in_set_text = true;
	const int last = text.size() - 1;
	_undoable_remove_text(0, 0, last, text[last].length());
	_undoable_insert_text(0, 0, p_text);
	selection.active = false;
	_set_caret(0, 0);
	in_set_text = false;
}

void TextEdit::_clear_text() {
	const Edit edit(this);
	const int last = text.size() - 1;
	_undoable_remove_text(0, 0, last, text[last].length());
	selection.active = false;
	_set_caret(0, 0);
}

void TextEdit::set_line(int p_line, const String &p_new_text) {
	if (p_line < 0 || p_line >= text.size()) {
		return;
	}
	const Edit edit(this);
	_undoable_remove_text(p_line, 0, p_line, text[p_line].length());
	_undoable_insert_text(p_line, 0, p_new_text);
}

void TextEdit::insert_text_at_cursor(const String &p_text) {
	const Edit edit(this);
	if (selection.active) {
		_delete_selection();
	}
	_insert_at_cursor(p_text);
}

void TextEdit::_delete_selection() {
	const Edit edit(this);
	// A copy, because the selection is given up before its text is removed.
	const Selection former = selection;
	selection.active = false;
	selection.mode = SELECT_NONE;
	_undoable_remove_text(former.from_line, former.from_column, former.to_line, former.to_column);
	_set_caret(former.from_line, former.from_column);
}

void TextEdit::_do_text_op(const TextOperation &p_operation, bool p_reverse) {
	// An insertion that is repeated and a removal that is undone both insert; the other two cases
	// remove.
	if ((p_operation.type == TextOperation::TYPE_INSERT) != p_reverse) {
		int line, column;
		_base_insert_text(p_operation.from_line, p_operation.from_column, p_operation.text, line, column);
	} else {
		_base_remove_text(p_operation.from_line, p_operation.from_column, p_operation.to_line, p_operation.to_column);
	}
}

void TextEdit::undo() {
	const Edit edit(this);
	const TextOperation *operation = history.step_back();
	if (!operation) {
		return;
	}
	deselect();
	_do_text_op(*operation, true);
	const bool is_character = operation->from_line == operation->to_line && operation->to_column == operation->from_column + 1;
	// Text that comes back is selected, but a single character is not.
	if (operation->type == TextOperation::TYPE_REMOVE && !is_character) {
		select(operation->from_line, operation->from_column, operation->to_line, operation->to_column);
	}
	// Going backwards, the entry that closes a group is met first, and the rest follows up to the
	// one that opens it. No check for null is needed, because `_drop_oldest` removes whole groups.
	if (operation->closes_group) {
		do {
			operation = history.step_back();
			_do_text_op(*operation, true);
		} while (!operation->opens_group);
	}
	// `operation` is now the earliest of the step. Text that was put back has the caret behind it;
	// where text was taken out, the caret goes to its start.
	if (operation->type == TextOperation::TYPE_REMOVE) {
		_set_caret(operation->to_line, operation->to_column);
	} else {
		_set_caret(operation->from_line, operation->from_column);
	}
}

void TextEdit::redo() {
	const Edit edit(this);
	const TextOperation *operation = history.step_forward();
	if (!operation) {
		return;
	}
	deselect();
	_do_text_op(*operation, false);
	if (operation->opens_group) {
		do {
			operation = history.step_forward();
			_do_text_op(*operation, false);
		} while (!operation->closes_group);
	}
	_set_caret(operation->to_line, operation->to_column);
}

void TextEdit::copy() {
	if (selection.active) {
		// Emptied, so that `paste` doesn't take the selected text for a whole line.
		whole_line_clipboard = "";
		OS::get_singleton()->set_clipboard(get_selection_text());
	} else if (!text[cursor.line].empty()) {
		whole_line_clipboard = text[cursor.line];
		OS::get_singleton()->set_clipboard(whole_line_clipboard);
	}
}

void TextEdit::cut() {
	const Edit edit(this);
	if (selection.active) {
		copy();
		_delete_selection();
		return;
	}
	const int line = cursor.line;
	whole_line_clipboard = text[line];
	OS::get_singleton()->set_clipboard(whole_line_clipboard);
	_set_caret(line, 0);
	if (line == 0 && text.size() > 1) {
		// The first line has no break before it, so the one behind it goes. Other lines are
		// emptied, and with the caret at column 0 the break before them is what
		// `erase_before_cursor` meets.
		_undoable_remove_text(0, 0, 1, 0);
	} else {
		_undoable_remove_text(line, 0, line, text[line].length());
		erase_before_cursor();
		cursor_set_line(line);
	}
}

void TextEdit::paste() {
	String pasted = OS::get_singleton()->get_clipboard();
	const Edit edit(this, true);
	if (selection.active) {
		_delete_selection();
	} else if (!whole_line_clipboard.empty() && whole_line_clipboard == pasted) {
		cursor_set_column(0);
		pasted += CharType('\n');
	}
	_insert_at_cursor(pasted);
}

// The last of those that Tab moves: not one that the selection only touches.
int TextEdit::_get_last_indented_line() const {
	if (!selection.active) {
		return cursor.line;
	}
	return selection.to_line - (selection.to_column == 0 ? 1 : 0);
}

void TextEdit::indent_selected_lines() {
	const Edit edit(this, true);
	const Selection former = selection;
	const int column = cursor.column;
	const int last = _get_last_indented_line();
	for (int i = former.active ? former.from_line : cursor.line; i <= last; ++i) {
		// Empty lines within a selection get no tab, but the caret's line without a selection
		// does.
		if (!former.active || !text[i].empty()) {
			set_line(i, "\t" + text[i]);
		}
	}
	// A selection that ends at column 0 leaves that last line alone, so no column is moved. From
	// (2, 3) to (5, 4) becomes (2, 4) to (5, 5).
	const int shift = former.active && former.to_column == 0 ? 0 : 1;
	if (former.active) {
		select(former.from_line, former.from_column + shift, former.to_line, former.to_column + shift);
	}
	cursor_set_column(column + shift, false);
}

static int leading_whitespace_length(const String &p_text) {
	const CharType *at = p_text.c_str();
	while (*at == '\t' || *at == ' ') {
		++at;
	}
	return int(at - p_text.c_str());
}

void TextEdit::unindent_selected_lines() {
	const Edit edit(this, true);
	const Selection former = selection;
	const int column = cursor.column;
	const int last = _get_last_indented_line();
	const String last_text = text[last];
	int removed = 0;
	for (int i = former.active ? former.from_line : cursor.line; i <= last; ++i) {
		const String line = text[i];
		if (line.begins_with("\t")) {
			removed = 1;
		} else if (line.begins_with(" ")) {
			// Goes back to the next lower multiple of the width: 6 spaces lose 2, 3 lose 3, and 8,
			// with nothing over, lose 4.
			const int surplus = leading_whitespace_length(line) % INDENT_WIDTH;
			removed = surplus ? surplus : INDENT_WIDTH;
		} else {
			continue;
		}
		set_line(i, line.substr(removed));
	}
	if (former.active && text[last] != last_text) {
		select(former.from_line, former.from_column - removed, former.to_line, former.to_column - removed);
	}
	cursor_set_column(column - removed, false);
}
