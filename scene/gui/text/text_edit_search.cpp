/*
 * Finds a key in a single string or across the lines of the text, with flags for case, whole words
 * and direction. search() walks the lines in a ring and has search_line() pick the match in each;
 * _search() packs its result into an array. _find_word_in_text() stands apart, goes forwards only
 * and shares just the whole-word test.
 */
#include "scene/gui/text/text_edit.h"

static bool is_whole_word(const String &p_text, int p_at, int p_length) {
	const int end = p_at + p_length;
	return (p_at == 0 || is_symbol(p_text[p_at - 1])) && (end >= p_text.length() || is_symbol(p_text[end]));
}

int TextEdit::_find_word_in_text(const String &p_key, const String &p_text, int p_flags, int p_from) const {
	if (p_key.empty() || p_text.empty()) {
		return -1;
	}
	const auto find = [&](int p_at) { return p_flags & SEARCH_MATCH_CASE ? p_text.find(p_key, p_at) : p_text.findn(p_key, p_at); };
	// A start outside the text counts as 0 rather than as a failure.
	int at = find(p_from < 0 || p_from > p_text.length() ? 0 : p_from);
	while (at >= 0 && p_flags & SEARCH_WHOLE_WORDS && !is_whole_word(p_text, at, p_key.length())) {
		at = find(at + 1);
	}
	return at;
}

// The first match at or behind `p_start`, or backwards the last one at or before it; -1 when there is none. Matches don't overlap.
static int search_line(const String &p_line, const String &p_key, uint32_t p_flags, int p_start) {
	const bool backwards = p_flags & TextEdit::SEARCH_BACKWARDS;
	const bool match_case = p_flags & TextEdit::SEARCH_MATCH_CASE;
	const int step = backwards ? -1 : 1;
	// Scans from the end of the line, not from p_start, so that matches fall in the same places
	// wherever the search begins.
	int from = backwards ? p_line.length() : 0;
	while (from >= 0 && from <= p_line.length()) {
		const int at = backwards ? (match_case ? p_line.rfind(p_key, from) : p_line.rfindn(p_key, from))
								 : (match_case ? p_line.find(p_key, from) : p_line.findn(p_key, from));
		if (at < 0) {
			return -1;
		}
		// Multiplying by step turns the comparison round for backwards. With key "aa" in "aaaa"
		// and start 1, the match at 0 is skipped, from becomes 2, and 2 is returned.
		if (step * at < step * p_start) {
			from = at + step * p_key.length();
		} else if (p_flags & TextEdit::SEARCH_WHOLE_WORDS && !is_whole_word(p_line, at, p_key.length())) {
			from = at + step;
		} else {
			return at;
		}
	}
	return -1;
}

bool TextEdit::search(const String &p_key, uint32_t p_flags, int p_from_line, int p_from_column, int &r_line, int &r_column) const {
	if (p_key.empty()) {
		return false;
	}
	FAIL_INDEX_V(p_from_line, text.size(), false);
	FAIL_INDEX_V(p_from_column, text[p_from_line].length() + 1, false);
	const bool backwards = p_flags & SEARCH_BACKWARDS;
	const int count = text.size();
	int line = p_from_line;
	// The first line comes again at the end: for what lies on the other side of the column.
	for (int i = 0; i <= count; ++i) {
		const String &searched = text[line];
		const int start = i == 0 ? p_from_column : backwards ? searched.length() : 0;
		const int at = search_line(searched, p_key, p_flags, start);
		if (at >= 0) {
			r_line = line;
			r_column = at;
			return true;
		}
		// Adding count - 1 steps back without a negative remainder: of 3 lines, 0 leads to 2.
		line = (line + (backwards ? count - 1 : 1)) % count;
	}
	r_line = -1;
	r_column = -1;
	return false;
}

PoolVector<int> TextEdit::_search(const String &p_key, uint32_t p_flags, int p_from_line, int p_from_column) const {
	PoolVector<int> found;
	int line, column;
	// line and column are read only on success, as search() can return false without setting them.
	if (search(p_key, p_flags, p_from_line, p_from_column, line, column)) {
		found.resize(2);
		found.set(SEARCH_RESULT_COLUMN, column);
		found.set(SEARCH_RESULT_LINE, line);
	}
	return found;
}
