/*
 * Keeps edits as a list of operations that can be stepped through backwards and forwards. `add`
 * merges adjoining edits in `current_op`, and `push_current_op` moves that to `undo_stack` once
 * something else begins. `undo_stack_pos` is the first undone entry, or null if nothing is undone;
 * a new edit drops it and what follows.
 */
#include "scene/gui/text/text_edit_history.h"

// Entries of all steps together, so that commands on huge texts don't fill the memory.
static constexpr int MAX_ENTRIES = 1 << 18;

void TextEditHistory::_erase(List<TextOperation>::Element *p_entry) {
	step_count -= !p_entry->get().continues_group;
	undo_stack.erase(p_entry);
}

void TextEditHistory::_discard_redo_entries() {
	while (undo_stack_pos) {
		List<TextOperation>::Element *next = undo_stack_pos->next();
		_erase(undo_stack_pos);
		undo_stack_pos = next;
	}
}

void TextEditHistory::add(const TextOperation &p_operation) {
	if (p_operation.text.empty()) {
		return;
	}
	_discard_redo_entries();
	TextOperation &op = current_op;
	// Typing "a" at column 0 and "b" at 1 gives one insertion of "ab" from 0 to 2.
	if (op.type == p_operation.type && op.type == TextOperation::TYPE_INSERT && op.to_line == p_operation.from_line &&
			op.to_column == p_operation.from_column) {
		op.text += p_operation.text;
		op.to_line = p_operation.to_line;
		op.to_column = p_operation.to_column;
	} else if (op.type == p_operation.type && op.type == TextOperation::TYPE_REMOVE && op.from_line == p_operation.to_line &&
			op.from_column == p_operation.to_column) {
		// Erasing backwards, "b" from 1 to 2 and then "a" from 0 to 1, gives one removal of "ab",
		// so the new text goes in front.
		op.text = p_operation.text + op.text;
		op.from_line = p_operation.from_line;
		op.from_column = p_operation.from_column;
	} else {
		push_current_op();
		op = p_operation;
	}
}

// Whole groups, or undoing one would leave half of what it did.
void TextEditHistory::_drop_oldest() {
	while (step_count > max_steps || (undo_stack.size() > MAX_ENTRIES && step_count > 1)) {
		do {
			_erase(undo_stack.front());
		} while (!undo_stack.empty() && undo_stack.front()->get().continues_group);
	}
}

void TextEditHistory::push_current_op() {
	if (current_op.type == TextOperation::TYPE_NONE) {
		return;
	}
	current_op.opens_group = std::exchange(next_op_starts_group, false);
	current_op.continues_group = group_depth > 0 && !current_op.opens_group;
	step_count += !current_op.continues_group;
	undo_stack.push_back(std::exchange(current_op, TextOperation()));
	// Within a group nothing is dropped, or its first entry could go while later ones are still to
	// come.
	if (group_depth == 0) {
		_drop_oldest();
	}
}

void TextEditHistory::start_complex_operation() {
	if (group_depth == 0) {
		push_current_op();
		next_op_starts_group = true;
	}
	++group_depth;
}

void TextEditHistory::end_complex_operation() {
	if (group_depth == 1) {
		// Done while the depth is still 1, so that the entry counts as part of the group.
		push_current_op();
	}
	if (--group_depth > 0) {
		return;
	}
	// Nothing was done.
	if (std::exchange(next_op_starts_group, false) || undo_stack.empty()) {
		return;
	}
	TextOperation &last = undo_stack.back()->get();
	if (last.opens_group) {
		// A group of one entry becomes a plain step: with both flags set, `undo` would step back
		// past it in search of the opening one.
		last.opens_group = false;
	} else {
		last.closes_group = true;
	}
	_drop_oldest();
}

void TextEditHistory::clear() {
	current_op = TextOperation();
	undo_stack_pos = nullptr;
	undo_stack.clear();
	step_count = 0;
}

const TextEditHistory::TextOperation *TextEditHistory::step_back() {
	push_current_op();
	List<TextOperation>::Element *entry = undo_stack_pos ? undo_stack_pos->prev() : undo_stack.back();
	if (!entry) {
		return nullptr;
	}
	undo_stack_pos = entry;
	return &entry->get();
}

const TextEditHistory::TextOperation *TextEditHistory::step_forward() {
	if (!undo_stack_pos) {
		return nullptr;
	}
	const TextOperation *operation = &undo_stack_pos->get();
	undo_stack_pos = undo_stack_pos->next();
	return operation;
}
