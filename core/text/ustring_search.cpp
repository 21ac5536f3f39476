// Finding, counting and matching inside text.
#include "core/text/ustring.h"

#include <string_view>

// Stands in for a case fold where case matters, so that one template serves both kinds of search.
static CharType same(CharType p_char) { return p_char; }

// Checks no lengths: the caller must make sure that both sides have `p_count` units. A count of
// zero is equal.
template <CharType (*FOLD)(CharType) = same, typename C>
static bool equal(const CharType *p_units, const C *p_key, int p_count) {
	for (int i = 0; i < p_count; ++i) {
		if (FOLD(p_units[i]) != FOLD(p_key[i])) {
			return false;
		}
	}
	return true;
}

template <CharType (*FOLD)(CharType)>
static int find_forward(const String &p_text, const String &p_what, int p_from) {
	// An empty key is not found, unlike in the `const char *` overload of `find`.
	// `count_occurrences` relies on this, as it would not move on after an empty match.
	if (p_from < 0 || p_what.empty() || p_text.empty()) {
		return -1;
	}
	const int what_length = p_what.length();
	// Negative when the key is longer than the text, and then the loop does not run.
	const int last = p_text.length() - what_length;
	const CharType *units = p_text.ptr(), *what = p_what.ptr();
	const CharType first = FOLD(what[0]);
	for (int i = p_from; i <= last; ++i) {
		// The first unit is compared alone, with its key side folded once beforehand, so most
		// places are left without a call to `equal`.
		if (FOLD(units[i]) == first && equal<FOLD>(units + i + 1, what + 1, what_length - 1)) {
			return i;
		}
	}
	return -1;
}

template <CharType (*FOLD)(CharType)>
static int find_backward(const String &p_text, const String &p_what, int p_from) {
	const int last = p_text.length() - p_what.length();
	if (last < 0 || p_what.empty()) {
		return -1;
	}
	// `p_from` is the highest index where a match may begin, not where it ends. A negative one, or
	// one too near the end for the key to fit, means the last possible place. In "a/b/c", "/" from
	// 2 is found at 1.
	for (int i = p_from < 0 || p_from > last ? last : p_from; i >= 0; --i) {
		if (equal<FOLD>(p_text.ptr() + i, p_what.ptr(), p_what.length())) {
			return i;
		}
	}
	return -1;
}

int String::find(const String &p_what, int p_from) const { return find_forward<same>(*this, p_what, p_from); }

int String::findn(const String &p_what, int p_from) const { return find_forward<find_lower>(*this, p_what, p_from); }

int String::rfind(const String &p_what, int p_from) const { return find_backward<same>(*this, p_what, p_from); }

int String::rfindn(const String &p_what, int p_from) const { return find_backward<find_lower>(*this, p_what, p_from); }

// Bytes above 127 are negative and equal no character.
static bool equal_bytes(const CharType *p_units, const char *p_key, size_t p_count) {
	for (size_t i = 0; i < p_count; ++i) {
		// Plain `char` is unsigned on some platforms. The cast gives the same result on all of
		// them: byte 0xE9 becomes -23, and a 16-bit unit is never negative.
		if (p_units[i] != (signed char)p_key[i]) {
			return false;
		}
	}
	return true;
}

// Unlike a `String`, an empty key is found where the search begins.
int String::find(const char *p_what, int p_from) const {
	// This comes before the empty key is looked at, so an empty text gives -1 even for "".
	if (p_from < 0 || empty() || !p_what) {
		return -1;
	}
	const size_t what_length = strlen(p_what);
	for (size_t i = p_from; i + what_length <= size_t(length()); ++i) {
		if (equal_bytes(ptr() + i, p_what, what_length)) {
			return int(i);
		}
	}
	return -1;
}

// The final zero can be found too.
int String::find_char(CharType p_char, int p_from) const {
	// `size()` counts the final zero and `length()` does not, so searching "abc" for 0 gives 3.
	if (p_from < 0 || p_from >= size()) {
		return -1;
	}
	const size_t index = std::u16string_view(ptr(), size()).find(p_char, p_from);
	return index == std::u16string_view::npos ? -1 : int(index);
}

int String::find_any(const Vector<String> &p_keys, int p_from, int *r_key) const {
	if (p_from < 0) {
		return -1;
	}
	// The earliest place wins, and among keys that match at the same place the first in the list.
	// An empty key matches at once, which is why `split_numbers` removes such keys.
	for (int i = p_from; i < length(); ++i) {
		for (int j = 0; j < p_keys.size(); ++j) {
			const String &key = p_keys[j];
			// Written for every key that is tried, so it means something only when the result is
			// not -1.
			if (r_key) {
				*r_key = j;
			}
			if (key.length() <= length() - i && equal(ptr() + i, key.c_str(), key.length())) {
				return i;
			}
		}
	}
	return -1;
}

int String::find_last(const String &p_what) const { return rfind(p_what); }

template <CharType (*FOLD)(CharType)>
static int count_occurrences(const String &p_text, const String &p_what, int p_from, int p_to) {
	// A `p_to` of 0 stands for the end of the text, so only a positive one can be at fault for
	// lying before `p_from`.
	if (p_from < 0 || p_to < 0 || (p_to > 0 && p_from >= p_to)) {
		return 0;
	}
	const int end = p_to == 0 ? p_text.length() : MIN(p_to, p_text.length());
	int count = 0;
	int at = find_forward<FOLD>(p_text, p_what, p_from);
	// A match must end by `end`, not merely begin before it.
	while (at >= 0 && at <= end - p_what.length()) {
		++count;
		// Goes on behind the whole match, so matches do not overlap: "aa" is counted twice in
		// "aaaa".
		at = find_forward<FOLD>(p_text, p_what, at + p_what.length());
	}
	return count;
}

int String::count(const String &p_what, int p_from, int p_to) const { return count_occurrences<same>(*this, p_what, p_from, p_to); }

int String::countn(const String &p_what, int p_from, int p_to) const { return count_occurrences<find_lower>(*this, p_what, p_from, p_to); }

bool String::begins_with(const String &p_text) const {
	// An empty `String` begins any text, even an empty one, whereas the overload below says no for
	// an empty text.
	return p_text.length() <= length() && equal(c_str(), p_text.c_str(), p_text.length());
}

bool String::begins_with(const char *p_text) const {
	if (empty() || !p_text) {
		return false;
	}
	// The text's final zero stops a key that is longer.
	const CharType *unit = ptr();
	for (int i = 0; p_text[i]; ++i) {
		if (i == length() || unit[i] != (signed char)p_text[i]) {
			return false;
		}
	}
	return true;
}

bool String::ends_with(const String &p_text) const {
	// The length is tested first, as the pointer would otherwise lie before the text.
	return p_text.length() <= length() && equal(c_str() + length() - p_text.length(), p_text.c_str(), p_text.length());
}

// '*' stands for any run of characters, '?' for any one but a dot. Only the last '*' ever has to be tried again.
template <CharType (*FOLD)(CharType)>
static bool match_wildcards(const String &p_text, const String &p_pattern) {
	// An empty text matches nothing, not even "*".
	if (p_text.empty() || p_pattern.empty()) {
		return false;
	}
	const CharType *text = p_text.ptr(), *pattern = p_pattern.ptr();
	// `after_star` is the pattern behind the last '*', and `retry` is where the text behind that
	// star's run is now taken to begin.
	const CharType *after_star = nullptr, *retry = nullptr;
	while (*text) {
		if (*pattern == '*') {
			after_star = ++pattern;
			retry = text;
		} else if (*pattern && (*pattern == '?' ? *text != '.' : FOLD(*pattern) == FOLD(*text))) {
			++pattern;
			++text;
		} else if (after_star) {
			// Gives the star one more character and starts over behind it. With "*.png" and
			// "a.b.png" the first dot fails at 'b', and the second one leads to the end.
			pattern = after_star;
			text = ++retry;
		} else {
			return false;
		}
	}
	// The text is used up. Stars that are left can stand for nothing, but any other character
	// means no match.
	while (*pattern == '*') {
		++pattern;
	}
	return !*pattern;
}

bool String::match(const String &p_pattern) const { return match_wildcards<same>(*this, p_pattern); }

bool String::matchn(const String &p_pattern) const { return match_wildcards<find_upper>(*this, p_pattern); }

// Whether the text's words, parted by blanks or commas, occur in this order.
template <CharType (*FOLD)(CharType)>
static bool occurs_in_order(const String &p_words, const String &p_text) {
	if (p_words.empty()) {
		return true;
	}
	const Vector<String> words = p_words.replace(",", " ").split(" ", false);
	int from = 0;
	for (const String &word : words) {
		const int at = find_forward<FOLD>(p_text, word, from);
		if (at < 0) {
			return false;
		}
		// Moves on by one character, not by the word, so words may overlap: "ab ba" occurs in
		// "aba".
		from = at + 1;
	}
	// Words made of blanks and commas alone find nothing, though an empty text was accepted above.
	return !words.empty();
}

bool String::is_subsequence_of(const String &p_text) const { return occurs_in_order<same>(*this, p_text); }

bool String::is_subsequence_ofi(const String &p_text) const { return occurs_in_order<find_lower>(*this, p_text); }

Vector<String> String::bigrams() const {
	Vector<String> pairs;
	// A text of n characters has n - 1 pairs: "abc" gives "ab" and "bc".
	if (length() > 1 && pairs.resize(length() - 1) == OK) {
		String *pair = pairs.ptrw();
		for (int i = 0; i < length() - 1; ++i) {
			pair[i] = substr(i, 2);
		}
	}
	return pairs;
}

// The share of pairs of neighbours that both texts have.
float String::similarity(const String &p_text) const {
	if (*this == p_text) {
		return 1.0f;
	}
	const int pairs = length() - 1, other_pairs = p_text.length() - 1;
	// Also keeps the divisor below from being zero.
	if (pairs < 1 || other_pairs < 1) {
		return 0.0f;
	}
	float matches = 0.0f;
	for (int i = 0; i < pairs; ++i) {
		for (int j = 0; j < other_pairs; ++j) {
			if (equal(ptr() + i, p_text.ptr() + j, 2)) {
				++matches;
				// A pair counts once however often the other text has it. "night" and "nacht"
				// share only "ht" of 4 pairs each, so the result is 2 * 1 / 8 = 0.25.
				break;
			}
		}
	}
	return 2.0f * matches / float(pairs + other_pairs);
}

// A word is a run of symbols or of anything else that is not blank.
bool String::select_word(int p_cursor, int *r_begin, int *r_end) const {
	const CharType *units = c_str();
	const int count = length();
	const int cursor = CLAMP(p_cursor, 0, count);
	// The results are left untouched when the cursor is on a blank. A cursor behind the last
	// character is allowed, and looks for a word that ends there.
	if (cursor < count && units[cursor] <= 32) {
		return false;
	}
	const bool symbol = cursor < count && is_symbol(units[cursor]);
	const auto belongs = [&](int p_index) { return units[p_index] > 32 && is_symbol(units[p_index]) == symbol; };
	int begin = cursor;
	while (begin > 0 && belongs(begin - 1)) {
		--begin;
	}
	int end = cursor;
	// At the last character this reads the final zero, which counts as blank and ends the run.
	// `end` thus stays on the word's last character and is made exclusive below: in "foo bar" a
	// cursor at 5 gives 4 and 7.
	while (end < count && belongs(end + 1)) {
		++end;
	}
	*r_begin = begin;
	*r_end = end < count ? end + 1 : end;
	return true;
}
