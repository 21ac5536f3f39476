#include "scene/gui/text/text_edit_history.h"

void TextEditHistory::_discard_redo_entries() {
	while (undo_stack_pos) {
		List<TextOperation>::Element *next = undo_stack_pos->next();
		undo_stack.erase(undo_stack_pos);
		undo_stack_pos = next;
	}
}

void TextEditHistory::add(const TextOperation &p_operation) {
	if (p_operation.text.empty()) {
		return;
	}
	_discard_redo_entries();
	TextOperation &op = current_op;
	if (op.type == p_operation.type && op.type == TextOperation::TYPE_INSERT && op.to_line == p_operation.from_line &&
			op.to_column == p_operation.from_column) {
		op.text += p_operation.text;
		op.to_line = p_operation.to_line;
		op.to_column = p_operation.to_column;
	} else if (op.type == p_operation.type && op.type == TextOperation::TYPE_REMOVE && op.from_line == p_operation.to_line &&
			op.from_column == p_operation.to_column) {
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
	while (undo_stack.size() > undo_stack_max_size) {
		bool is_group = undo_stack.front()->get().opens_group;
		do {
			is_group = is_group && !undo_stack.front()->get().closes_group;
			undo_stack.pop_front();
		} while (is_group);
	}
}

void TextEditHistory::push_current_op() {
	if (current_op.type == TextOperation::TYPE_NONE) {
		return;
	}
	current_op.opens_group = std::exchange(next_op_starts_group, false);
	undo_stack.push_back(std::exchange(current_op, TextOperation()));
	if (group_depth == 0) {
		_drop_oldest();
	}
}

void TextEditHistory::start_complex_operation() {
	if (group_depth++ == 0) {
		push_current_op();
		next_op_starts_group = true;
	}
}

void TextEditHistory::end_complex_operation() {
	if (group_depth == 1) {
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
