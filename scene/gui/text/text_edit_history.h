// What was done to the text of a `TextEdit`, for undo and redo. Letters that are typed or erased in a row become one entry; entries of one
// command form a group, which is undone, redone and forgotten as a whole.
#pragma once

#include "core/containers/list.h"
#include "core/text/ustring.h"

class TextEditHistory {
public:
	struct TextOperation {
		enum Type : uint8_t {
			TYPE_NONE,
			TYPE_INSERT,
			TYPE_REMOVE,
		};

		Type type = TYPE_NONE;
		int from_line = 0;
		int from_column = 0;
		// Where the text ends, or ended.
		int to_line = 0;
		int to_column = 0;
		String text;
		bool opens_group = false;
		bool closes_group = false;
		// Undone together with the one before.
		bool continues_group = false;
	};

private:
	// The last operation, which may still grow.
	TextOperation current_op;
	List<TextOperation> undo_stack;
	// The oldest one that was undone. Null when none is.
	List<TextOperation>::Element *undo_stack_pos = nullptr;
	// In steps: a group is one, and so is each entry outside of groups.
	int max_steps;
	int step_count = 0;
	int group_depth = 0;
	bool next_op_starts_group = false;

	void _discard_redo_entries();
	void _drop_oldest();
	void _erase(List<TextOperation>::Element *p_entry);

public:
	explicit TextEditHistory(int p_max_steps) : max_steps(MAX(p_max_steps, 0)) {}

	void add(const TextOperation &p_operation);
	// What comes next is an entry of its own.
	void push_current_op();
	// Groups within groups belong to the outermost one.
	void start_complex_operation();
	void end_complex_operation();
	void clear();

	// The next one to undo or redo, null at either end. Good until the history changes.
	const TextOperation *step_back();
	const TextOperation *step_forward();
};
