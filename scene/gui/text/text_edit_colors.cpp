#include "scene/gui/text/text_edit_colors.h"

void TextEditColors::add_keyword(const String &p_keyword, const Color &p_color) {
	keywords.set(p_keyword, p_color);
	longest_keyword = MAX(longest_keyword, p_keyword.length());
	// Keywords have no bearing on where regions start, so those starts are kept.
	line_color_cache.clear();
}

Color TextEditColors::get_keyword_color(const String &p_keyword) const {
	FAIL_IF_V(!keywords.has(p_keyword), Color());
	return keywords[p_keyword];
}

void TextEditColors::add_color_region(const ColorRegion &p_region) {
	text.add_color_region(p_region);
	text_changed_from(0);
}

void TextEditColors::clear() {
	keywords.clear();
	longest_keyword = 0;
	text.clear_color_regions();
	text_changed_from(0);
}

void TextEditColors::text_changed_from(int p_line) {
	region_start_cache.resize(MIN(region_start_cache.size(), uint32_t(p_line)));
	while (!line_color_cache.empty() && line_color_cache.back()->key() >= p_line - 1) {
		line_color_cache.erase(line_color_cache.back());
	}
}

const Color *TextEditColors::_find_keyword(const CharType *p_word, int p_length) const {
	// The length is checked first to spare building a string for words too long to be keywords.
	return p_length > longest_keyword ? nullptr : keywords.getptr(String(String::CharRange{ p_word, p_length }));
}

static bool closes(const TextEditLines::ColorRegion &p_region, const TextEditLines::ColorRegionInfo &p_key) {
	// Where both keys are equal, as with quotes, the begin key closes the region too. No key
	// closes a region that is for one line only.
	return !p_region.line_only && (p_key.is_end || p_region.keys_equal);
}

// The region that is in force behind the line, when this one is before it.
int TextEditColors::_region_after_line(int p_line, int p_region) const {
	const LocalVector<ColorRegion> &regions = text.get_color_regions();
	int region = p_region;
	for (const TextEditLines::ColorRegionInfo &key : text.get_color_region_info(p_line)) {
		// Inside a region the keys of other regions count for nothing, and outside one an end key
		// does nothing.
		if (region < 0) {
			region = key.is_end ? -1 : key.region_index;
		} else if (region == key.region_index && closes(regions[uint32_t(region)], key)) {
			region = -1;
		}
	}
	return region >= 0 && regions[uint32_t(region)].line_only ? -1 : region;
}

int TextEditColors::_region_at_line_start(int p_line) {
	if (region_start_cache.empty()) {
		region_start_cache.push_back(-1);
	}
	for (int i = int(region_start_cache.size()); i <= p_line; ++i) {
		region_start_cache.push_back(_region_after_line(i - 1, region_start_cache[uint32_t(i - 1)]));
	}
	return region_start_cache[uint32_t(p_line)];
}

// Most changes leave the lines below as they are.
void TextEditColors::line_changed(int p_line) {
	line_color_cache.erase(p_line);
	const uint32_t next = uint32_t(p_line + 1);
	// If the region behind the line is still the one the next line was cached with, everything
	// below holds. Without a cached start there is nothing to compare, and `get_line_colors` gets
	// the start before it stores colours.
	if (next < region_start_cache.size() && _region_after_line(p_line, region_start_cache[next - 1]) != region_start_cache[next]) {
		text_changed_from(p_line + 1);
	}
}

static bool is_digit(CharType p_char) { return p_char >= '0' && p_char <= '9'; }
static bool is_hex_letter(CharType p_char) { return (p_char >= 'a' && p_char <= 'f') || (p_char >= 'A' && p_char <= 'F'); }
static bool starts_word(CharType p_char) { return (p_char >= 'a' && p_char <= 'z') || (p_char >= 'A' && p_char <= 'Z') || p_char == '_'; }
static bool is_in_numbers(CharType p_char) { return p_char == '.' || p_char == 'x' || p_char == '_' || p_char == 'f' || p_char == 'e'; }

const TextEditColors::LineColors &TextEditColors::get_line_colors(int p_line) {
	if (const Map<int, LineColors>::Element *known = line_color_cache.find(p_line)) {
		return known->value();
	}
	LineColors colors;
	const LocalVector<ColorRegion> &regions = text.get_color_regions();
	int region = _region_at_line_start(p_line);
	const LocalVector<TextEditLines::ColorRegionInfo> &keys = text.get_color_region_info(p_line);
	const TextEditLines::ColorRegionInfo *key = keys.begin();
	const String &line = text[p_line];
	const CharType *characters = line.c_str();
	const int length = line.length();

	// The run of letters, digits and the like that the character is in: its end, and what is around it.
	int run_end = 0;
	bool run_is_called = false;
	bool run_follows_dot = false;
	// Characters of an end key that are still to come.
	int skip = 0;
	bool in_word = false, in_keyword = false, in_function_name = false, in_member = false, in_hexadecimal = false;
	bool previous_was_text = false, previous_was_number = false;
	Color keyword_color;
	Color previous_color;

	for (int j = 0; j < length; ++j) {
		// The end key keeps the colour of its region, which ends at the first character behind it:
		// for a key of two characters at column 8, that is column 10.
		if (skip > 0) {
			if (--skip > 0) {
				continue;
			}
			region = -1;
		}
		const CharType c = characters[j];
		bool symbol = is_symbol(c);
		bool is_text = !symbol;
		bool number = is_digit(c);
		if (is_text && j >= run_end) {
			run_follows_dot = j > 0 && characters[j - 1] == '.';
			for (run_end = j; run_end < length && !is_symbol(characters[run_end]); ++run_end) {
			}
			int next = run_end;
			// The null at the end of the string stops this loop at the latest.
			while (characters[next] == '\t' || characters[next] == ' ') {
				++next;
			}
			run_is_called = characters[next] == '(';
		}

		if (in_hexadecimal) {
			in_hexadecimal = number = is_hex_letter(c) || is_digit(c);
		}
		// Keeps numbers such as `1.5` and `0x1F` whole: the dot isn't taken for a symbol, and the
		// `x` after a 0 lets hexadecimal letters follow.
		if (is_in_numbers(c) && !in_word && previous_was_number && !number) {
			number = true;
			symbol = false;
			is_text = false;
			in_hexadecimal = c == 'x' && characters[j - 1] == '0';
		}
		if (!in_word && starts_word(c) && !number) {
			in_word = true;
		}
		if ((in_keyword || in_word) && !in_hexadecimal) {
			number = false;
		}
		if (symbol) {
			// A dot doesn't end the word, so the 2 in `a.2` gets the colour of a member and not
			// that of a number.
			if (c != '.') {
				in_word = false;
			}
			// Passes over keys that lie behind, such as those within a skipped end key.
			while (key != keys.end() && key->column < j) {
				++key;
			}
			if (key != keys.end() && key->column == j) {
				if (region < 0) {
					region = key->is_end ? -1 : key->region_index;
				} else if (region == key->region_index && closes(regions[uint32_t(region)], *key)) {
					const ColorRegion &closed = regions[uint32_t(region)];
					skip = (closed.keys_equal ? closed.begin_key : closed.end_key).length();
				}
			}
		}
		// Keywords are looked up only at the start of a run and with the whole run, so `int` isn't
		// found in `print`.
		if (!is_text) {
			in_keyword = false;
		} else if (region < 0 && !in_keyword && !previous_was_text) {
			if (const Color *found = _find_keyword(characters + j, run_end - j)) {
				in_keyword = true;
				keyword_color = *found;
			}
		}
		if (in_word && !in_keyword && !symbol) {
			// Being called goes before following a dot: `size` in `a.size()` is a function, in
			// `a.size` a member.
			if (run_is_called) {
				in_function_name = true;
			} else if (!in_function_name && run_follows_dot && !number) {
				in_member = true;
			}
		}
		if (symbol) {
			in_function_name = false;
			in_member = false;
		}

		// The order decides: a region covers everything in it, and a keyword stays one even when
		// it is called or follows a dot.
		const Color color = region >= 0 ? regions[uint32_t(region)].color
				: in_keyword			? keyword_color
				: in_member				? palette.member_variable_color
				: in_function_name		? palette.function_color
				: symbol				? palette.symbol_color
				: number				? palette.number_color
										: palette.font_color;
		previous_was_text = is_text;
		previous_was_number = number;
		// Only changes are stored, and each colour holds until the next entry. Where neighbours
		// differ in colour, `foo(1)` gives entries at columns 0, 3, 4 and 5.
		if (color != previous_color) {
			previous_color = color;
			colors.push_back({ j, color });
		}
	}
	// The caller gets a reference into the cache, which must not be used after the entry is
	// erased.
	return line_color_cache.insert(p_line, colors)->value();
}
