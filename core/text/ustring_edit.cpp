// Text made from text: replacing, padding, trimming and reflowing.
#include "core/text/ustring.h"

#include <algorithm>

// `p_find` gives the next occurrence from a position on.
template <typename F>
String String::_replace(int p_what_length, const String &p_with, F p_find) const {
	// An empty search text returns the text as it is: with a length of 0 `from` would never move
	// past a match, and the loop below would not end.
	int at = p_what_length ? p_find(0) : -1;
	if (at < 0) {
		return *this;
	}
	String result;
	int from = 0;
	// Each round copies the stretch before the match and then the replacement, and searches on
	// behind the match in the source. Matches so never overlap and inserted text is not searched
	// again: "aaa" with "aa" replaced by "b" gives "ba".
	for (; at >= 0; at = p_find(from)) {
		result._append_units(ptr() + from, at - from);
		result._append_units(p_with.c_str(), p_with.length());
		from = at + p_what_length;
	}
	result._append_units(ptr() + from, length() - from);
	return result;
}

String String::replace(const String &p_what, const String &p_with) const {
	return _replace(p_what.length(), p_with, [&](int p_from) { return find(p_what, p_from); });
}

String String::replace(const char *p_what, const char *p_with) const {
	// A null `p_what` counts as an empty one, so the text comes back unchanged.
	return _replace(p_what ? int(strlen(p_what)) : 0, p_with, [&](int p_from) { return find(p_what, p_from); });
}

String String::replacen(const String &p_what, const String &p_with) const {
	return _replace(p_what.length(), p_with, [&](int p_from) { return findn(p_what, p_from); });
}

String String::replace_first(const String &p_what, const String &p_with) const {
	const int at = find(p_what);
	// `right` takes a position and gives the text from there on, not a number of characters
	// counted from the end.
	return at < 0 ? *this : left(at) + p_with + right(at + p_what.length());
}

String String::insert(int p_position, const String &p_what) const {
	return p_position < 0 ? *this : left(p_position) + p_what + right(p_position);
}

void String::erase(int p_position, int p_chars) {
	// The sum is taken in 64 bits, so that a huge `p_chars` cannot wrap. With position 2 and
	// INT32_MAX characters the rest lies behind the end, and just the first two characters remain.
	const int64_t rest = int64_t(p_position) + p_chars;
	*this = left(p_position) + (rest < 0 || rest >= length() ? String() : right(int(rest)));
}

String String::repeat(int p_count) const {
	FAIL_IF_V(p_count < 0, "", "Parameter count should be a positive number.");
	const int64_t total = int64_t(length()) * p_count;
	// The length with its final zero has to fit an int, so a total of INT32_MAX is already one too
	// many.
	FAIL_IF_V(total >= INT32_MAX, "", "The text is too long.");
	String repeated;
	if (total == 0 || repeated.resize(int(total) + 1) != OK) {
		return String();
	}
	CharType *unit = repeated.ptrw();
	// `fill_n` and `copy_n` both return the place behind what they wrote, which is where the final
	// zero goes.
	if (length() == 1) {
		unit = std::fill_n(unit, p_count, ptr()[0]);
	} else {
		for (int i = 0; i < p_count; ++i) {
			unit = std::copy_n(ptr(), length(), unit);
		}
	}
	*unit = 0;
	return repeated;
}

String String::quote(const String &p_quote) const { return p_quote + *this + p_quote; }

// The text without the characters at its ends that the test picks.
template <typename F>
static String strip(const String &p_text, bool p_left, bool p_right, F p_strips) {
	const CharType *units = p_text.c_str();
	int begin = 0, end = p_text.length();
	// Testing `begin < end` in both loops keeps them from crossing when every character is to be
	// stripped; the first then eats the whole text and the second finds nothing left.
	while (p_left && begin < end && p_strips(units[begin])) {
		++begin;
	}
	while (p_right && begin < end && p_strips(units[end - 1])) {
		--end;
	}
	return begin == end ? String() : p_text.substr(begin, end - begin);
}

String String::strip_edges(bool p_left, bool p_right) const {
	// Besides the blank this takes every control character, since they all lie below 32.
	return strip(*this, p_left, p_right, [](CharType p_char) { return p_char <= 32; });
}

// Not the final zero, which `find_char` would find.
static bool holds(const String &p_chars, CharType p_char) { return p_char && p_chars.find_char(p_char) >= 0; }

String String::lstrip(const String &p_chars) const {
	return strip(*this, true, false, [&](CharType p_char) { return holds(p_chars, p_char); });
}

String String::rstrip(const String &p_chars) const {
	return strip(*this, false, true, [&](CharType p_char) { return holds(p_chars, p_char); });
}

// Takes the prefix away once, not repeatedly: "aab" without "a" is "ab".
String String::trim_prefix(const String &p_prefix) const { return begins_with(p_prefix) ? right(p_prefix.length()) : *this; }

String String::trim_suffix(const String &p_suffix) const { return ends_with(p_suffix) ? left(length() - p_suffix.length()) : *this; }

// The pad is added once for every missing character, however long it is.
static String pad_for(const String &p_text, int p_min_length, const String &p_pad) {
	const int64_t missing = int64_t(p_min_length) - p_text.length();
	if (missing <= 0) {
		return String();
	}
	// Checks the length of the finished text, not just of the padding. "xyz" padded to 5 with "ab"
	// misses 2 characters, gets "abab" and ends up 7 long.
	FAIL_IF_V(missing * p_pad.length() + p_text.length() >= INT32_MAX, String(), "The text is too long.");
	return p_pad.repeat(int(missing));
}

// When the result would be too long the padding is empty, and the text comes back unpadded.
String String::lpad(int p_min_length, const String &p_pad) const { return pad_for(*this, p_min_length, p_pad) + *this; }

String String::rpad(int p_min_length, const String &p_pad) const { return *this + pad_for(*this, p_min_length, p_pad); }

String String::camelcase_to_underscore(bool p_lowercase) const {
	const CharType *units = c_str();
	const int count = length();
	// The final zero is neither of these, so looking past the end is looking at it.
	const auto is_upper = [&](int p_index) { return units[MIN(p_index, count)] >= 'A' && units[MIN(p_index, count)] <= 'Z'; };
	const auto is_lower = [&](int p_index) { return units[MIN(p_index, count)] >= 'a' && units[MIN(p_index, count)] <= 'z'; };
	const auto is_digit = [&](int p_index) { return units[MIN(p_index, count)] >= '0' && units[MIN(p_index, count)] <= '9'; };

	String result;
	int start = 0;
	// Starts at 1 because each test looks at the character before; the tests that look ahead rely
	// on `MIN` to stay on the final zero.
	for (int i = 1; i < count; ++i) {
		// Splits "fooBar" before the 'B'. A capital behind a digit is left to `number_ends`.
		const bool word_begins = is_upper(i) && !is_upper(i - 1) && !is_digit(i - 1);
		// The last capital of a run belongs to the next word: "HTTPServer" becomes "HTTP_Server".
		// Two small letters must follow, so "URLs" stays whole.
		const bool acronym_ends = is_upper(i - 1) && is_upper(i) && is_lower(i + 1) && is_lower(i + 2);
		const bool number_begins = is_digit(i) && !is_digit(i - 1);
		// One letter alone behind a number stays with it, as in "2D", while "12abc" becomes
		// "12_abc" and "4x4" becomes "4_x_4".
		const bool number_ends = !is_digit(i) && is_digit(i - 1) && (is_lower(i + 1) || is_digit(i + 1));
		if (word_begins || acronym_ends || number_begins || number_ends) {
			result += substr(start, i - start) + "_";
			start = i;
		}
	}
	result += right(start);
	return p_lowercase ? result.to_lower() : result;
}

String String::capitalize() const {
	// Goes by way of the underscores to find the words: "player2Name" is split into "player", "2"
	// and "name" and ends as "Player 2 Name". The loop writes to index 0 of each word, so no empty
	// word may get into the list.
	Vector<String> words = camelcase_to_underscore().replace("_", " ").strip_edges().split(" ", false);
	for (int i = 0; i < words.size(); ++i) {
		words.write[i].set(0, find_upper(words[i][0]));
	}
	return String(" ").join(words);
}

// Takes the indentation of the first line that holds text away from every line.
String String::dedent() const {
	String result, indent;
	bool has_indent = false, has_text = false;
	// `cut` is where the kept part of the current line begins, or -1 while that is still open.
	// `has_text` starts anew with each line, whereas `has_indent` and `indent` are settled once.
	int line_start = 0, cut = -1;
	for (int i = 0; i < length(); ++i) {
		const CharType c = ptr()[i];
		if (c == '\n') {
			// A line of nothing but blanks leaves just its newline behind.
			if (has_text) {
				result += substr(cut, i - cut);
			}
			result += u'\n';
			has_text = false;
			line_start = i + 1;
			cut = -1;
		} else if (!has_text) {
			if (c > 32) {
				has_text = true;
				if (!has_indent) {
					has_indent = true;
					indent = substr(line_start, i - line_start);
					cut = i;
				}
			}
			// Runs for the first text character too, so `cut` is set by the time a line has text.
			// With an indentation of two tabs, a line with three keeps one, and a line with one
			// tab is cut at its first character that differs, losing no text.
			if (has_indent && cut < 0) {
				const int column = i - line_start;
				if (column >= indent.length() || c != indent[column]) {
					cut = i;
				}
			}
		}
	}
	return has_text ? result += right(cut) : result;
}

String String::word_wrap(int p_chars_per_line) const {
	String result;
	int from = 0, last_space = 0;
	for (int i = 0; i < length(); ++i) {
		const CharType c = ptr()[i];
		if (i - from >= p_chars_per_line) {
			if (last_space == -1) {
				result += substr(from, i - from + 1) + "\n";
			} else {
				result += substr(from, last_space - from) + "\n";
				// Goes back to the space, so that what follows it is measured again as part of the
				// next line. "ab cd" at 4 characters is full at the 'd', breaks at index 2 and
				// goes on from 'c'; the newline takes the place of the space.
				i = last_space;
			}
			// The line that began without a space starts again.
			from = result == "\n" ? i : i + 1;
			last_space = -1;
		} else if (c == ' ' || c == '\t') {
			last_space = i;
		} else if (c == '\n') {
			result += substr(from, i - from) + "\n";
			// A newline in the text starts a fresh line, and a space from before it must not be
			// used for a break.
			last_space = -1;
			from = i + 1;
		}
	}
	return result += right(from);
}
