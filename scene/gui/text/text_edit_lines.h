// The lines of a `TextEdit`, with what is known of each: its marks, its width, the rows that it breaks into, and where keys of colour
// regions stand. Needs a font, but no editor. Widths and all that follows from them are lazy, worked out when somebody asks.
//
// Lines lie in blocks that remember their sums, so that a change costs one block, however long the text is.
//
// What scrolls are rows: a line, or one part of a line that is too wide. Hidden lines have none.
#pragma once

#include "core/containers/local_vector.h"
#include "core/text/ustring.h"
#include "scene/fonts/font.h"
#include "scene/textures/texture.h"

class TextEditLines {
public:
	// What lies between two keys, both included.
	struct ColorRegion {
		Color color;
		String begin_key;
		// When it is empty the region ends with its line.
		String end_key;
		bool line_only = true;
		bool keys_equal = true;

		ColorRegion() = default;
		ColorRegion(const String &p_begin_key, const String &p_end_key, const Color &p_color, bool p_line_only) :
				color(p_color), begin_key(p_begin_key), end_key(p_end_key), line_only(p_line_only || p_end_key.empty()),
				keys_equal(p_begin_key == p_end_key) {}
	};

	// A key that a line has.
	struct ColorRegionInfo {
		int column;
		int region_index;
		bool is_end;
	};

	enum Mark : uint8_t {
		MARK_BREAKPOINT = 1,
		MARK_BOOKMARK = 2,
		MARK_SAFE = 4,
		MARK_HIDDEN = 8,
	};

private:
	struct Line {
		String text;
		// In pixels; -1 when it isn't known, like the next one.
		int cached_width = -1;
		// Rows beyond the first.
		int cached_wrap_count = -1;
		uint8_t marks = 0;
		bool has_info_icon = false;
		// Where colour regions begin and end in the text as it was when the width was measured.
		LocalVector<ColorRegionInfo> region_markers;
		Ref<Texture> info_icon;
		String info_text;
	};

	struct Block {
		LocalVector<Line> lines;
		// The index of the first line.
		int first = 0;
		// Of the lines that are shown; -1 when they aren't known.
		int rows = -1;
		int widest = -1;

		void forget_sums() { rows = widest = -1; }
	};

	// Never empty: a text has at least one line.
	mutable LocalVector<Block> blocks;
	// Lines with each of these marks.
	int breakpoint_count = 0;
	int hidden_count = 0;
	Ref<Font> font;
	int tab_spaces = 4;
	bool wrap_enabled = false;
	int wrap_width = 0;
	LocalVector<ColorRegion> color_regions;
	// Where the rows of one line end: that which was asked for last.
	mutable int broken_line = -1;
	mutable LocalVector<int> row_ends;

	uint32_t _find_block(int p_line) const;
	Line &_get(int p_line) const;
	void _line_changed(int p_line);
	void _lines_moved();
	void _count_marks(const Line &p_line, int p_change);
	void _refresh_line_cache(Line &r_line) const;
	void _find_keys(Line &r_line) const;
	int _measure(Line &r_line) const;
	bool _wraps(Line &r_line) const { return wrap_enabled && _measure(r_line) > wrap_width; }
	int _get_wrap_count(Line &r_line) const;
	static int _get_indent_level(const String &p_text);
	int _get_continuation_offset(const String &p_text) const;
	int _break_line(const String &p_text, LocalVector<int> *r_ends) const;
	int _get_rows(Block &r_block) const;
	bool _has_one_row_each() const { return !wrap_enabled && hidden_count == 0; }

public:
	TextEditLines();

	int size() const { return blocks[blocks.size() - 1].first + int(blocks[blocks.size() - 1].lines.size()); }
	const String &operator[](int p_line) const { return _get(p_line).text; }
	// Keeps the marks.
	void set(int p_line, const String &p_text);
	void insert_lines(int p_at, const String *p_texts, int p_count);
	// One line has to remain.
	void remove_lines(int p_at, int p_count);
	String get_text(int p_from_line, int p_from_column, int p_to_line, int p_to_column) const;

	bool has_mark(int p_line, Mark p_mark) const { return _get(p_line).marks & p_mark; }
	void set_mark(int p_line, Mark p_mark, bool p_enable);
	void clear_marks(Mark p_mark);
	// In ascending order.
	LocalVector<int> find_marked(Mark p_mark) const;
	bool is_hidden(int p_line) const { return hidden_count && has_mark(p_line, MARK_HIDDEN); }
	// The breakpoint, whether it is hidden, and the icon go to the next line.
	void shift_marks(int p_line);
	// A null icon only stops showing the former one.
	void set_icon_and_info(int p_line, const Ref<Texture> &p_icon, const String &p_info);
	bool has_info_icon(int p_line) const { return _get(p_line).has_info_icon; }
	Ref<Texture> get_info_icon(int p_line) const { return _get(p_line).info_icon; }
	String get_info_text(int p_line) const { return _get(p_line).info_text; }

	void set_font(const Ref<Font> &p_font);
	// Whoever changes the font itself has them measured again. Rows and keys go with them.
	void forget_widths();
	// How far the next character is, in whole pixels. Tabs reach to the next stop, so it matters where in its row the character stands.
	int char_advance(CharType p_char, CharType p_next, int p_x) const;
	int get_space_width() const;
	int get_line_width(int p_line) const { return _measure(_get(p_line)); }
	// The widest line of those that are shown.
	int get_widest_line() const;

	void set_wrap_enabled(bool p_enabled);
	bool is_wrap_enabled() const { return wrap_enabled; }
	// Lines are broken anew.
	void set_wrap_width(int p_width);
	int get_wrap_width() const { return wrap_width; }
	bool wraps(int p_line) const { return _wraps(_get(p_line)); }
	int get_line_wrap_amount(int p_line) const { return _get_wrap_count(_get(p_line)); }
	// The columns before which the rows end. Good until the next call for another line.
	const LocalVector<int> &get_row_ends(int p_line) const;
	// Rows after the first begin below the line's own text, when that leaves them room.
	int get_continuation_offset(int p_line) const { return _get_continuation_offset((*this)[p_line]); }
	int get_row_count() const;
	// How many are above the line.
	int get_row_of_line(int p_line) const;
	// The last one that is shown when there are fewer rows. `r_wrap` is the row within the line.
	int find_line_at_row(int p_row, int &r_wrap) const;

	void add_color_region(const ColorRegion &p_region);
	void clear_color_regions();
	const LocalVector<ColorRegion> &get_color_regions() const { return color_regions; }
	// In the order of their columns.
	const LocalVector<ColorRegionInfo> &get_color_region_info(int p_line) const;
	// Whether the line has nothing before a comment; not for empty ones.
	bool is_comment(int p_line) const;
	// Tabs count as four spaces.
	int get_indent_level(int p_line) const { return _get_indent_level((*this)[p_line]); }
	// Nothing, or only spaces and tabs.
	bool is_blank(int p_line) const;
};
