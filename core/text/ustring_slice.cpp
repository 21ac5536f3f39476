// Taking text apart and putting it together.
#include "core/text/ustring.h"

#include <algorithm>

String String::substr(int p_from, int p_length) const {
	const int count = length();
	// A length of -1 means up to the end; other negative lengths, zero, and a start outside the
	// text give an empty text.
	if (p_from < 0 || p_from >= count || p_length < -1 || p_length == 0) {
		return String();
	}
	const int rest = count - p_from;
	const int taken = p_length == -1 ? rest : MIN(p_length, rest);
	if (taken == count) {
		return *this;
	}
	String part;
	part._copy_units(ptr() + p_from, taken);
	return part;
}

// The test is needed because `substr` would take -1 as the whole text.
String String::left(int p_position) const { return p_position <= 0 ? String() : substr(0, p_position); }

// Takes a position, not a count: `right(2)` of "abcdef" is "cdef".
String String::right(int p_position) const { return substr(MAX(p_position, 0)); }

String String::get_slice(const String &p_delimiter, int p_slice) const {
	if (empty() || p_delimiter.empty() || p_slice < 0) {
		return String();
	}
	int end = find(p_delimiter);
	// Without a delimiter the whole text is returned for any slice number, whereas `get_slicec`
	// has only slice 0 then.
	if (end < 0) {
		return *this;
	}
	int from = 0;
	// After each step the slice runs from `from` to `end`, and a negative `end` marks the last
	// one. Slice 1 of "a,b,c" runs from 2 to 3.
	for (int i = 0; i < p_slice; ++i) {
		if (end < 0) {
			return String();
		}
		from = end + p_delimiter.length();
		end = find(p_delimiter, from);
	}
	return substr(from, (end < 0 ? length() : end) - from);
}

String String::get_slicec(CharType p_delimiter, int p_slice) const {
	if (empty() || p_slice < 0) {
		return String();
	}
	int from = 0;
	// Runs one past the last character, so that the end closes the last slice just as a delimiter
	// would.
	for (int i = 0; i <= length(); ++i) {
		if (i == length() || ptr()[i] == p_delimiter) {
			if (p_slice-- == 0) {
				return substr(from, i - from);
			}
			from = i + 1;
		}
	}
	return String();
}

int String::get_slice_count(const String &p_delimiter) const { return empty() || p_delimiter.empty() ? 0 : count(p_delimiter) + 1; }

Vector<String> String::split(const String &p_delimiter, bool p_allow_empty, int p_maxsplit) const {
	Vector<String> pieces;
	int from = 0;
	while (true) {
		// An empty delimiter is never found, so the text stays in one piece and the loop ends.
		const int found = find(p_delimiter, from);
		const int end = found < 0 ? length() : found;
		if (p_allow_empty || from < end) {
			// `p_maxsplit` is the number of cuts, and the rest follows uncut: "a,b,c" with 1 gives
			// "a" and "b,c". Skipped empty pieces do not count. Zero or less sets no limit.
			if (p_maxsplit > 0 && pieces.size() == p_maxsplit) {
				pieces.push_back(substr(from));
				return pieces;
			}
			pieces.push_back(substr(from, end - from));
		}
		if (found < 0) {
			return pieces;
		}
		from = end + p_delimiter.length();
	}
}

Vector<String> String::rsplit(const String &p_delimiter, bool p_allow_empty, int p_maxsplit) const {
	Vector<String> pieces;
	int remaining = length();
	// `remaining` is the length of the part not yet cut. It must be able to hold the delimiter,
	// because a negative start would make `rfind` begin again at the end of the text.
	while (remaining >= p_delimiter.length() && (p_maxsplit <= 0 || pieces.size() < p_maxsplit)) {
		// The match has to end within the remaining part, hence the subtraction.
		const int found = rfind(p_delimiter, remaining - p_delimiter.length());
		if (found < 0) {
			break;
		}
		const int start = found + p_delimiter.length();
		if (p_allow_empty || start < remaining) {
			pieces.push_back(substr(start, remaining - start));
		}
		remaining = found;
	}
	// What lies before the last cut made is the first piece: "a,b,c" with one cut gives "a,b" and
	// "c".
	if (p_allow_empty || remaining > 0) {
		pieces.push_back(left(remaining));
	}
	// The pieces were gathered from the end.
	pieces.invert();
	return pieces;
}

Vector<String> String::split_spaces() const {
	Vector<String> words;
	int from = 0;
	for (int i = 0; i <= length(); ++i) {
		// Every unit up to 32 parts words, including tabs and line breaks. The end of the text
		// does too, and is tested first so that no unit is read there.
		if (i == length() || ptr()[i] <= 32) {
			if (from < i) {
				words.push_back(substr(from, i - from));
			}
			from = i + 1;
		}
	}
	return words;
}

// `p_parse` gets each piece's first character and length. An empty delimiter parts nothing.
template <typename T, typename F>
static Vector<T> split_numbers(const String &p_text, const Vector<String> &p_delimiters, bool p_allow_empty, F p_parse) {
	// An empty key would be found at every place without moving `from`, and the loop below would
	// not end.
	Vector<String> delimiters;
	for (const String &delimiter : p_delimiters) {
		if (!delimiter.empty()) {
			delimiters.push_back(delimiter);
		}
	}
	Vector<T> numbers;
	int from = 0;
	while (true) {
		int key = 0;
		const int found = p_text.find_any(delimiters, from, &key);
		const int end = found < 0 ? p_text.length() : found;
		if (p_allow_empty || from < end) {
			numbers.push_back(T(p_parse(p_text.c_str() + from, end - from)));
		}
		if (found < 0) {
			return numbers;
		}
		// `key` belongs to the filtered list, not to `p_delimiters`, and was set by the match just
		// found.
		from = end + delimiters[key].length();
	}
}

// A number is read as far as it goes, even over a delimiter that may be part of one.
static double parse_real(const CharType *p_text, int p_length) { return String::to_double(p_text); }

// Gets the length of the piece, unlike `parse_real`.
static int64_t parse_integer(const CharType *p_text, int p_length) { return String::to_int(p_text, p_length); }

Vector<float> String::split_floats(const String &p_delimiter, bool p_allow_empty) const {
	return split_numbers<float>(*this, { p_delimiter }, p_allow_empty, parse_real);
}

Vector<float> String::split_floats_any(const Vector<String> &p_delimiters, bool p_allow_empty) const {
	return split_numbers<float>(*this, p_delimiters, p_allow_empty, parse_real);
}

Vector<int> String::split_ints(const String &p_delimiter, bool p_allow_empty) const {
	return split_numbers<int>(*this, { p_delimiter }, p_allow_empty, parse_integer);
}

Vector<int> String::split_ints_any(const Vector<String> &p_delimiters, bool p_allow_empty) const {
	return split_numbers<int>(*this, p_delimiters, p_allow_empty, parse_integer);
}

String String::join(const Vector<String> &p_parts) const {
	if (p_parts.size() < 2) {
		return p_parts.empty() ? String() : p_parts[0];
	}
	// This text is the separator. The sum is kept in 64 bits because many parts could overflow an
	// `int`: ", " between "a", "b" and "c" gives 2 * 2 + 3 = 7.
	int64_t total = int64_t(length()) * (p_parts.size() - 1);
	for (const String &part : p_parts) {
		total += part.length();
	}
	// One more unit is needed for the final zero, so the largest `int` itself is too much.
	FAIL_IF_V(total >= INT32_MAX, String(), "The text is too long.");
	String joined;
	if (total == 0 || joined.resize(int(total) + 1) != OK) {
		return String();
	}
	CharType *unit = joined.ptrw();
	for (const String &part : p_parts) {
		// The first part is known by its address, so the loop must go by reference.
		if (&part != p_parts.begin()) {
			unit = std::copy_n(c_str(), length(), unit);
		}
		// `copy_n` returns the place behind what it wrote, where the next part or the final zero
		// goes.
		unit = std::copy_n(part.c_str(), part.length(), unit);
	}
	*unit = 0;
	return joined;
}
