// The states that a line of text went through, for undo and redo. Kept as what differs between neighbours: a long text is not stored
// once for each letter typed.
#pragma once

#include "core/containers/local_vector.h"
#include "core/text/ustring.h"

class TextHistory {
public:
	struct View {
		int cursor_position = 0;
		int scroll_offset = 0;
	};

private:
	struct Step {
		View view;
		// What makes the previous text into this one.
		int at = 0;
		String removed;
		String added;
	};

	LocalVector<Step> steps;
	// The one that is shown, and its text.
	int current = -1;
	String text;

public:
	void clear() {
		steps.clear();
		current = -1;
		text = "";
	}

	// Forgets what was undone.
	void push(const String &p_text, const View &p_view) {
		steps.resize(uint32_t(current + 1));
		const int shorter = MIN(text.length(), p_text.length());
		int begin = 0;
		while (begin < shorter && text[begin] == p_text[begin]) {
			++begin;
		}
		int end = 0;
		while (end < shorter - begin && text[text.length() - 1 - end] == p_text[p_text.length() - 1 - end]) {
			++end;
		}
		steps.push_back(
				{ p_view, begin, text.substr(begin, text.length() - begin - end), p_text.substr(begin, p_text.length() - begin - end) });
		text = p_text;
		++current;
	}

	// Null at either end.
	const View *undo() {
		if (current <= 0) {
			return nullptr;
		}
		const Step &step = steps[current--];
		text = text.substr(0, step.at) + step.removed + text.substr(step.at + step.added.length());
		return &steps[current].view;
	}
	const View *redo() {
		if (current + 1 >= int(steps.size())) {
			return nullptr;
		}
		const Step &step = steps[++current];
		text = text.substr(0, step.at) + step.added + text.substr(step.at + step.removed.length());
		return &step.view;
	}
	const String &get_text() const { return text; }
};
