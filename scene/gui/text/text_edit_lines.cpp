/*
 * Keeps the text as lines in blocks and answers which rows they take up, how wide they are and
 * where colour keys stand. Each block knows its first line's index, so a line is found by a binary
 * search over blocks. Changes only mark cached values as unknown, with -1, and the queries fill
 * them in again: measuring a line also finds its keys, and breaking it into rows needs its width
 * first. Every change that adds or removes lines has to end with `_lines_moved`, as all lookups
 * rest on the blocks' indices.
 */
#include "scene/gui/text/text_edit_lines.h"

#include "scene/gui/controls/look.h"

// A block with more than 512 lines is split into count / 256 parts. 513 lines make parts of 256
// and 257, and 1000 lines make 333, 333 and 334.
static constexpr int BLOCK_SIZE = 256;
static constexpr int MAX_BLOCK_SIZE = 2 * BLOCK_SIZE;

TextEditLines::TextEditLines() {
	blocks.resize(1);
	blocks[0].lines.resize(1);
}

uint32_t TextEditLines::_find_block(int p_line) const {
	// Finds the first block that begins behind the line; the one before it holds the line. The
	// first block begins at 0, so there is one for any line that isn't negative. An index equal to
	// `size()` gives the last block, which lets `insert_lines` append.
	const Block *after =
			std::upper_bound(blocks.begin(), blocks.end(), p_line, [](int p_at, const Block &p_block) { return p_at < p_block.first; });
	return uint32_t(after - blocks.begin() - 1);
}

TextEditLines::Line &TextEditLines::_get(int p_line) const {
	Block &block = blocks[_find_block(p_line)];
	return block.lines[uint32_t(p_line - block.first)];
}

void TextEditLines::_line_changed(int p_line) {
	blocks[_find_block(p_line)].forget_sums();
	broken_line = -1;
}

// Runs over the blocks, not over their lines. The row ends kept for one line are dropped as well,
// since its index may now mean another line.
void TextEditLines::_lines_moved() {
	int first = 0;
	for (Block &block : blocks) {
		block.first = first;
		first += int(block.lines.size());
	}
	broken_line = -1;
}

void TextEditLines::set(int p_line, const String &p_text) {
	Line &line = _get(p_line);
	line.text = p_text;
	// An unknown width also makes the colour keys be searched again, as `_measure` does both.
	line.cached_width = -1;
	line.cached_wrap_count = -1;
	_line_changed(p_line);
}

void TextEditLines::insert_lines(int p_at, const String *p_texts, int p_count) {
	const uint32_t index = _find_block(p_at);
	LocalVector<Line> &lines = blocks[index].lines;
	const uint32_t count = lines.size() + uint32_t(p_count);
	lines.reserve(count);
	for (int i = 0; i < p_count; ++i) {
		lines.push_back(Line{ p_texts[i] });
	}
	// The new lines are added at the end and then turned into place. With A, B, C in a block that
	// begins at 10 and X inserted at 11, A B C X becomes A X B C. They carry no marks, so the
	// counts stay.
	std::rotate(lines.begin() + (p_at - blocks[index].first), lines.end() - p_count, lines.end());
	blocks[index].forget_sums();
	if (count > MAX_BLOCK_SIZE) {
		// The lines are moved out before `blocks` grows, because growing may move the blocks and
		// leave the reference `lines` dangling. From here on blocks are reached by index.
		LocalVector<Line> all = std::move(lines);
		const uint32_t parts = count / BLOCK_SIZE;
		const uint32_t old_size = blocks.size();
		blocks.resize(old_size + parts - 1);
		// Brings the empty blocks from the end to just behind the one that is split.
		std::rotate(blocks.begin() + index + 1, blocks.begin() + old_size, blocks.end());
		for (uint32_t i = 0; i < parts; ++i) {
			LocalVector<Line> &part = blocks[index + i].lines;
			part.clear();
			// Multiplied in 64 bits so that large counts don't overflow. Each part begins where
			// the former ended and the last ends at `count`, so no line is lost.
			const uint32_t end = uint32_t(uint64_t(count) * (i + 1) / parts);
			for (uint32_t j = uint32_t(uint64_t(count) * i / parts); j < end; ++j) {
				part.push_back(std::move(all[j]));
			}
		}
	}
	_lines_moved();
}

void TextEditLines::remove_lines(int p_at, int p_count) {
	uint32_t index = _find_block(p_at);
	uint32_t from = uint32_t(p_at - blocks[index].first);
	// Goes on from block to block, and after the first one from its beginning. Removing 20 lines
	// at 290 from a first block of 300 takes ten there and ten from the next block.
	for (int left = p_count; left > 0; ++index, from = 0) {
		Block &block = blocks[index];
		const uint32_t to = uint32_t(MIN(int64_t(from) + left, int64_t(block.lines.size())));
		for (uint32_t i = from; i < to; ++i) {
			// Has to happen before the lines behind are moved over these, or the counts would keep
			// marks that no longer exist.
			_count_marks(block.lines[i], -1);
		}
		std::move(block.lines.begin() + to, block.lines.end(), block.lines.begin() + from);
		block.lines.resize(block.lines.size() - (to - from));
		block.forget_sums();
		left -= int(to - from);
	}
	// Emptied blocks go. If no line remained there would be no block left, and `size()` reads the
	// last one.
	Block *end = std::remove_if(blocks.begin(), blocks.end(), [](const Block &p_block) { return p_block.lines.empty(); });
	blocks.resize(uint32_t(end - blocks.begin()));
	_lines_moved();
}

String TextEditLines::get_text(int p_from_line, int p_from_column, int p_to_line, int p_to_column) const {
	// The end column isn't included, and breaks stand only between lines. From column 1 of "abc"
	// to column 1 of "de" below it gives "bc", a break and "d".
	if (p_from_line == p_to_line) {
		return (*this)[p_from_line].substr(p_from_column, p_to_column - p_from_column);
	}
	String all = (*this)[p_from_line].substr(p_from_column);
	for (int i = p_from_line + 1; i < p_to_line; ++i) {
		all += CharType('\n');
		all += (*this)[i];
	}
	all += CharType('\n');
	all += (*this)[p_to_line].substr(0, p_to_column);
	return all;
}

void TextEditLines::_count_marks(const Line &p_line, int p_change) {
	breakpoint_count += p_line.marks & MARK_BREAKPOINT ? p_change : 0;
	hidden_count += p_line.marks & MARK_HIDDEN ? p_change : 0;
}

void TextEditLines::set_mark(int p_line, Mark p_mark, bool p_enable) {
	Line &line = _get(p_line);
	// The old marks are taken out of the counts and the new ones added, so setting a mark that is
	// already there changes nothing.
	_count_marks(line, -1);
	line.marks = uint8_t(p_enable ? line.marks | p_mark : line.marks & ~p_mark);
	_count_marks(line, 1);
	// Rows and the widest line count only lines that are shown. The other marks don't touch these
	// sums, and row ends don't depend on being hidden.
	if (p_mark == MARK_HIDDEN) {
		blocks[_find_block(p_line)].forget_sums();
	}
}

void TextEditLines::clear_marks(Mark p_mark) {
	// `find_marked` hands out a finished list, so it doesn't matter that the counts it stops by
	// change in the loop.
	for (const int line : find_marked(p_mark)) {
		set_mark(line, p_mark, false);
	}
}

LocalVector<int> TextEditLines::find_marked(Mark p_mark) const {
	LocalVector<int> found;
	// For the counted marks the search ends with the last one, and looks at no line when there are
	// none. For the others the number of lines is a limit that never cuts it short.
	const int count = p_mark == MARK_BREAKPOINT ? breakpoint_count : p_mark == MARK_HIDDEN ? hidden_count : size();
	for (const Block &block : blocks) {
		for (uint32_t i = 0; i < block.lines.size() && int(found.size()) < count; ++i) {
			if (block.lines[i].marks & p_mark) {
				found.push_back(block.first + int(i));
			}
		}
	}
	return found;
}

void TextEditLines::shift_marks(int p_line) {
	for (const Mark mark : { MARK_BREAKPOINT, MARK_HIDDEN }) {
		// The next line has to exist, and its own two marks are overwritten. Its icon is replaced
		// only when this line has one to pass on.
		set_mark(p_line + 1, mark, has_mark(p_line, mark));
		set_mark(p_line, mark, false);
	}
	if (has_info_icon(p_line)) {
		set_icon_and_info(p_line + 1, get_info_icon(p_line), get_info_text(p_line));
		set_icon_and_info(p_line, Ref<Texture>(), String());
	}
}

void TextEditLines::set_icon_and_info(int p_line, const Ref<Texture> &p_icon, const String &p_info) {
	Line &line = _get(p_line);
	line.has_info_icon = p_icon.is_valid();
	if (line.has_info_icon) {
		line.info_icon = p_icon;
		line.info_text = p_info;
	}
}

void TextEditLines::set_font(const Ref<Font> &p_font) {
	if (font != p_font) {
		font = p_font;
		forget_widths();
	}
}

void TextEditLines::forget_widths() {
	broken_line = -1;
	for (Block &block : blocks) {
		block.forget_sums();
		for (Line &line : block.lines) {
			line.cached_width = -1;
		}
	}
}

int TextEditLines::get_space_width() const { return font.is_valid() ? to_pixels(font->get_char_size(' ').x) : 0; }

int TextEditLines::char_advance(CharType p_char, CharType p_next, int p_x) const {
	if (font.is_null()) {
		return 0;
	}
	if (p_char == '\t') {
		// At least one pixel, as a space without width would lead to a division by zero. With
		// stops 32 apart, a tab at 40 advances 24 and one at 32 a full 32.
		const int stop = MAX(to_pixels(tab_spaces * font->get_char_size(' ').x), 1);
		return stop - p_x % stop;
	}
	return to_pixels(font->get_char_size(p_char, p_next).x);
}

int TextEditLines::_measure(Line &r_line) const {
	if (r_line.cached_width < 0) {
		_refresh_line_cache(r_line);
	}
	return r_line.cached_width;
}

void TextEditLines::_refresh_line_cache(Line &r_line) const {
	int width = 0;
	const CharType *characters = r_line.text.c_str();
	for (int i = 0; i < r_line.text.length(); ++i) {
		// The width so far is passed as the position, on which a tab's advance depends. Behind the
		// last character the string's closing null is read.
		width += char_advance(characters[i], characters[i + 1], width);
	}
	r_line.cached_width = width;
	// The number of rows follows from the text and its width, so it can't outlive them.
	r_line.cached_wrap_count = -1;
	_find_keys(r_line);
}

// Keys begin with a symbol. What stands behind a backslash is no key.
void TextEditLines::_find_keys(Line &r_line) const {
	r_line.region_markers.clear();
	const String &text = r_line.text;
	const CharType *characters = text.c_str();
	const auto is_at = [&](const String &p_key, int p_column) {
		const int length = p_key.length();
		return length > 0 && length <= text.length() - p_column && std::equal(p_key.ptr(), p_key.ptr() + length, characters + p_column);
	};
	for (int i = 0; !color_regions.empty() && i < text.length(); ++i) {
		if (characters[i] == '\\') {
			// Together with the loop's own step this passes the backslash and the character behind
			// it.
			++i;
			continue;
		}
		for (uint32_t j = 0; is_symbol(characters[i]) && j < color_regions.size(); ++j) {
			const ColorRegion &region = color_regions[j];
			// The first region with a matching key wins, and its begin key is tried first. Where
			// both keys are equal each of them is therefore recorded as a beginning.
			const bool is_begin = is_at(region.begin_key, i);
			if (is_begin || is_at(region.end_key, i)) {
				r_line.region_markers.push_back({ i, int(j), !is_begin });
				// The loop's step adds the last one. A key of two characters at column 3 lets the
				// search go on at 5.
				i += (is_begin ? region.begin_key : region.end_key).length() - 1;
				break;
			}
		}
	}
}

int TextEditLines::get_widest_line() const {
	int widest = 0;
	for (Block &block : blocks) {
		if (block.widest < 0) {
			// Zero rather than -1, so that a block with only hidden lines counts as known.
			block.widest = 0;
			for (Line &line : block.lines) {
				if (!(line.marks & MARK_HIDDEN)) {
					block.widest = MAX(block.widest, _measure(line));
				}
			}
		}
		widest = MAX(widest, block.widest);
	}
	return widest;
}

void TextEditLines::set_wrap_enabled(bool p_enabled) {
	if (wrap_enabled != p_enabled) {
		wrap_enabled = p_enabled;
		broken_line = -1;
		for (Block &block : blocks) {
			// The lines' own numbers of rows depend on the wrap width and not on this switch, so
			// they are kept.
			block.rows = -1;
		}
	}
}

void TextEditLines::set_wrap_width(int p_width) {
	wrap_width = p_width;
	broken_line = -1;
	for (Block &block : blocks) {
		block.rows = -1;
		for (Line &line : block.lines) {
			line.cached_wrap_count = -1;
		}
	}
}

int TextEditLines::_get_continuation_offset(const String &p_text) const {
	const int offset = font.is_valid() ? to_pixels(_get_indent_level(p_text) * font->get_char_size(' ').x) : 0;
	// Rows after the first are indented by at most half the width. With 200 pixels and spaces of
	// 8, two tabs give 64; four would give 128, more than 100, and so none.
	return offset <= wrap_width / 2 ? offset : 0;
}

// Returns how many rows there are beyond the first.
int TextEditLines::_break_line(const String &p_text, LocalVector<int> *r_ends) const {
	int x = 0;
	int breaks = 0;
	int room = wrap_width;
	const CharType *characters = p_text.c_str();
	for (int i = 0; i < p_text.length(); ++i) {
		int advance = char_advance(characters[i], characters[i + 1], x);
		// Breaks before the character that doesn't fit. With 100 pixels, no indentation and seven
		// characters of 30, the ends are 3, 6 and 7, and 2 is returned. A character breaks at most
		// once, so one that is wider than the room still gets a place.
		if (x + advance > room) {
			if (breaks++ == 0) {
				// Only once: all rows after the first share the same smaller room.
				room -= _get_continuation_offset(p_text);
			}
			if (r_ends) {
				r_ends->push_back(i);
			}
			x = 0;
			// Measured again because a tab is as wide as its place in the row makes it.
			advance = char_advance(characters[i], characters[i + 1], 0);
		}
		x += advance;
	}
	if (r_ends) {
		r_ends->push_back(p_text.length());
	}
	return breaks;
}

int TextEditLines::_get_wrap_count(Line &r_line) const {
	// Has to come before the cached number is read, as measuring a changed line resets it.
	if (!_wraps(r_line)) {
		return 0;
	}
	if (r_line.cached_wrap_count < 0) {
		r_line.cached_wrap_count = _break_line(r_line.text, nullptr);
	}
	return r_line.cached_wrap_count;
}

const LocalVector<int> &TextEditLines::get_row_ends(int p_line) const {
	// Only one line's ends are kept, in a list that all calls share, so asking for another line
	// overwrites what a caller still refers to.
	if (broken_line != p_line) {
		broken_line = p_line;
		row_ends.clear();
		const String &text = (*this)[p_line];
		if (wraps(p_line)) {
			_break_line(text, &row_ends);
		} else {
			row_ends.push_back(text.length());
		}
	}
	return row_ends;
}

int TextEditLines::_get_rows(Block &r_block) const {
	if (r_block.rows < 0) {
		r_block.rows = 0;
		for (Line &line : r_block.lines) {
			r_block.rows += line.marks & MARK_HIDDEN ? 0 : 1 + _get_wrap_count(line);
		}
	}
	return r_block.rows;
}

int TextEditLines::get_row_count() const {
	// Without wrapping and hidden lines a row's index is its line's index, and nothing has to be
	// measured.
	if (_has_one_row_each()) {
		return size();
	}
	int rows = 0;
	for (Block &block : blocks) {
		rows += _get_rows(block);
	}
	return rows;
}

int TextEditLines::get_row_of_line(int p_line) const {
	if (_has_one_row_each()) {
		return p_line;
	}
	const uint32_t index = _find_block(p_line);
	int rows = 0;
	// Whole blocks are added by their sums, and only the block with the line is counted line by
	// line.
	for (uint32_t i = 0; i < index; ++i) {
		rows += _get_rows(blocks[i]);
	}
	for (int i = blocks[index].first; i < p_line; ++i) {
		rows += is_hidden(i) ? 0 : 1 + get_line_wrap_amount(i);
	}
	return rows;
}

int TextEditLines::find_line_at_row(int p_row, int &r_wrap) const {
	r_wrap = 0;
	if (_has_one_row_each()) {
		return CLAMP(p_row, 0, size() - 1);
	}
	int row = MAX(p_row, 0);
	for (Block &block : blocks) {
		if (row >= _get_rows(block)) {
			// `block.rows` is known here, since `_get_rows` has just filled it in.
			row -= block.rows;
			continue;
		}
		// Needs no end, because the row is less than the block's sum and so lies in one of its
		// lines. With lines of 1, 3 and 1 rows, row 2 is the second line's row 1. Hidden lines
		// have no rows and never match.
		for (int i = block.first;; ++i) {
			const int rows = is_hidden(i) ? 0 : 1 + get_line_wrap_amount(i);
			if (row < rows) {
				r_wrap = row;
				return i;
			}
			row -= rows;
		}
	}
	int last = size() - 1;
	while (last > 0 && is_hidden(last)) {
		--last;
	}
	r_wrap = get_line_wrap_amount(last);
	return last;
}

void TextEditLines::add_color_region(const ColorRegion &p_region) {
	color_regions.push_back(p_region);
	// Keys are found while measuring, so lines have to be measured again to notice the new region.
	forget_widths();
}

void TextEditLines::clear_color_regions() {
	color_regions.clear();
	forget_widths();
}

const LocalVector<TextEditLines::ColorRegionInfo> &TextEditLines::get_color_region_info(int p_line) const {
	Line &line = _get(p_line);
	// Brings the keys up to date first; the returned list belongs to the line.
	_measure(line);
	return line.region_markers;
}

bool TextEditLines::is_comment(int p_line) const {
	const String &text = (*this)[p_line];
	const LocalVector<ColorRegionInfo> &keys = get_color_region_info(p_line);
	if (keys.empty()) {
		return false;
	}
	for (int i = 0; i < keys[0].column; ++i) {
		if (text[i] != '\t' && text[i] != ' ') {
			return false;
		}
	}
	// Only the line's first key counts, and only when nothing but blanks precedes it. A comment is
	// recognised only if a colour region begins with one of these two keys.
	const String &key = color_regions[uint32_t(keys[0].region_index)].begin_key;
	return key == "#" || key == "//";
}

int TextEditLines::_get_indent_level(const String &p_text) {
	int level = 0;
	for (const CharType *at = p_text.c_str(); *at == '\t' || *at == ' '; ++at) {
		// A tab counts as four here whatever `tab_spaces` says: a tab and two spaces give 6.
		level += *at == '\t' ? 4 : 1;
	}
	return level;
}

bool TextEditLines::is_blank(int p_line) const {
	const CharType *at = (*this)[p_line].c_str();
	while (*at == '\t' || *at == ' ') {
		++at;
	}
	return *at == 0;
}
