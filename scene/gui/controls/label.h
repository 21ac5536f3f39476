// Text in one or more lines, which may break at the control's width and appear character by character.
//
// A change marks the lines as stale; they are worked out anew when something needs them. Drawing walks what was found then.
#pragma once

#include "core/containers/local_vector.h"
#include "scene/gui/controls/control.h"

class Font;

class Label : public Control {
	OBJECT_CLASS(Label, Control);

public:
	enum Align : int {
		ALIGN_LEFT,
		ALIGN_CENTER,
		ALIGN_RIGHT,
		// Lines that were broken reach from edge to edge.
		ALIGN_FILL,
	};

	enum VAlign : int {
		VALIGN_TOP,
		VALIGN_CENTER,
		VALIGN_BOTTOM,
		VALIGN_FILL,
	};

private:
	// A word; or blanks without one, at the end of a paragraph; or the end of any line but the last.
	struct WordCacheEntry {
		enum : int {
			BREAK_NEWLINE = -1,
			BREAK_WRAP = -2,
		};
		// Where the word begins in the text, or how the line ends.
		int char_pos = 0;
		int word_len = 0;
		int pixel_width = 0;
		// Blanks before the word.
		int space_count = 0;
	};

	// The look while it is drawn.
	struct Brush;

	String text;
	// What is shown.
	String translated_text;
	LocalVector<WordCacheEntry> word_cache;
	// Of all lines, without the style box.
	Size2 min_text_size;
	int line_count = 0;
	// Without blanks and line ends.
	int total_char_count = 0;
	// -1 for all.
	int visible_characters = -1;
	float percent_visible = 1;
	int lines_skipped = 0;
	// -1 for all.
	int max_lines_visible = -1;
	Align align = ALIGN_LEFT;
	VAlign valign = VALIGN_TOP;
	bool autowrap = false;
	bool clip_text = false;
	bool uppercase = false;
	bool word_cache_dirty = true;
	// From entering a container until that has given it a width. At the old one it may need so many lines that the container would grow for
	// good.
	bool awaits_width = false;

	void _rebuild_word_cache();
	// Whatever may change the lines comes here.
	void _text_changed();
	void _width_changed();
	// Whoever asks for a size may be the first to need the words.
	void _update_word_cache() const {
		if (word_cache_dirty) {
			const_cast<Label *>(this)->_rebuild_word_cache();
		}
	}
	CharType _get_char(int p_at) const { return uppercase ? String::find_upper(translated_text[p_at]) : translated_text[p_at]; }
	// How many lines fit.
	int _count_lines_in_sight(float p_height, int p_line_height, int p_line_spacing) const;
	void _draw();
	void _draw_word(Brush &r_brush, const WordCacheEntry &p_word, Point2 &r_pen) const;

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	explicit Label(const String &p_text = String());

	Size2 get_minimum_size() const override;

	void set_align(Align p_align);
	Align get_align() const { return align; }
	void set_valign(VAlign p_align);
	VAlign get_valign() const { return valign; }
	void set_text(const String &p_text);
	// As it was set.
	String get_text() const { return text; }
	void set_autowrap(bool p_enable);
	bool has_autowrap() const { return autowrap; }
	// The control may be smaller than the text, then.
	void set_clip_text(bool p_enable);
	bool is_clipping_text() const { return clip_text; }
	void set_uppercase(bool p_enable);
	bool is_uppercase() const { return uppercase; }

	int get_line_height() const;
	int get_line_count() const;
	int get_visible_line_count() const;
	int get_total_character_count() const;
	// How much is shown: a number, or a fraction. Each changes the other.
	void set_visible_characters(int p_amount);
	int get_visible_characters() const { return visible_characters; }
	void set_percent_visible(float p_percent);
	float get_percent_visible() const { return percent_visible; }
	void set_lines_skipped(int p_lines);
	int get_lines_skipped() const { return lines_skipped; }
	void set_max_lines_visible(int p_lines);
	int get_max_lines_visible() const { return max_lines_visible; }
};
