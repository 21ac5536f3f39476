// Colours the text of a `TextEdit` by simple rules: regions between keys, which may reach over many lines, keywords, numbers, symbols,
// functions and members. What was worked out is kept until the text or the rules change.
#pragma once

#include "core/containers/hash_map.h"
#include "core/containers/map.h"
#include "scene/gui/text/text_edit_lines.h"

class TextEditColors {
public:
	// For what no region and no keyword colours.
	struct Palette {
		Color font_color;
		Color member_variable_color;
		Color function_color;
		Color symbol_color;
		Color number_color;
	};
	// From this column on.
	struct HighlighterInfo {
		int column;
		Color color;
	};
	using LineColors = LocalVector<HighlighterInfo>;

private:
	using ColorRegion = TextEditLines::ColorRegion;

	TextEditLines &text;
	Palette palette;
	HashMap<String, Color> keywords;
	int longest_keyword = 0;
	Map<int, LineColors> line_color_cache;
	// The regions in force where the first lines begin; -1 for none.
	LocalVector<int> region_start_cache;

	int _region_after_line(int p_line, int p_region) const;
	int _region_at_line_start(int p_line);
	const Color *_find_keyword(const CharType *p_word, int p_length) const;

public:
	explicit TextEditColors(TextEditLines &p_text) : text(p_text) {}

	void set_palette(const Palette &p_palette) {
		palette = p_palette;
		line_color_cache.clear();
	}
	void add_keyword(const String &p_keyword, const Color &p_color);
	bool has_keyword(const String &p_keyword) const { return keywords.has(p_keyword); }
	Color get_keyword_color(const String &p_keyword) const;
	void add_color_region(const ColorRegion &p_region);
	void clear();

	// Entries where the colour changes. Good until the next call.
	const LineColors &get_line_colors(int p_line);
	// The one line, or all from there on.
	void line_changed(int p_line);
	void text_changed_from(int p_line);
};
