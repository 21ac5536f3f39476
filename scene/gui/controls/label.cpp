/*
 * Breaks a text into a flat list of words and line ends, measures it for the layout and draws it
 * from that list. Setters and notifications only mark the list as stale; the first call that needs
 * lines, sizes or character counts rebuilds it through _update_word_cache. Drawing then gathers
 * the entries up to the next line end, places that line by the alignment and hands its words to
 * _draw_word. The limits on lines and characters are applied while drawing, so the list holds the
 * whole text whatever part of it is shown.
 */
#include "scene/gui/controls/label.h"

#include "core/object/class_db.h"
#include "scene/fonts/font_drawer.h"
#include "scene/gui/controls/container.h"
#include "scene/gui/controls/look.h"
#include "scene/gui/text/visible_part.h"

// An empty text equals the initial one, so set_text returns at once; the list starts out stale and
// is built on demand all the same.
Label::Label(const String &p_text) {
	set_mouse_filter(MOUSE_FILTER_IGNORE);
	set_v_size_flags(SIZE_SHRINK_CENTER);
	set_text(p_text);
}

// Lines may break between such characters without a blank.
static bool is_separable(CharType p_char) { return (p_char >= 0x2E08 && p_char <= 0xFAFF) || (p_char >= 0xFE30 && p_char <= 0xFE4F); }

// Without a font nothing has a size.
static float get_char_width(const Ref<Font> &p_font, CharType p_char, CharType p_next) {
	return p_font.is_valid() ? p_font->get_char_size(p_char, p_next).x : 0;
}

// Reads the text once and adds a word when the character after it is reached. With room for 50
// pixels and 10 for each character, "abc defg" gives the word at 0 with length 3, then BREAK_WRAP,
// because the "d" brings the line to 50, then the word at 4 with length 4. Without a font each
// width is 0, so no words are added, only the line ends of the text.
void Label::_rebuild_word_cache() {
	word_cache.clear();
	const Ref<Font> font = get_font("font"_name);
	const int line_spacing = get_constant("line_spacing"_name);
	const int length = translated_text.length();
	const float room =
			autowrap ? std::trunc(MAX(get_size().x, get_custom_minimum_size().x) - get_box_size(get_stylebox("normal"_name)).x) : 0;
	// A label that nobody has given more than the pixel it asks for would want a line for each character, and what holds it would stay
	// that tall.
	const bool breaks_lines = room > 1;
	const float space_width = get_char_width(font, ' ', 0);
	line_count = 1;
	total_char_count = 0;

	// Of the word that is being read, and of its line.
	int word_pos = 0;
	// Blanks are not entries of their own but are counted here and stored with the word that
	// follows them.
	int space_count = 0;
	float word_width = 0;
	float line_width = 0;
	// Of lines that don't break.
	float paragraph_width = 0;
	float longest = 0;
	const auto add_word = [&](int p_end, float p_width) {
		word_cache.push_back({ word_pos, p_end - word_pos, to_pixels(p_width), space_count });
		space_count = 0;
	};
	// One step beyond the text, where a blank is made up, so that the last word is closed like the
	// others.
	for (int i = 0; i <= length; ++i) {
		const CharType current = i < length ? _get_char(i) : u' ';
		// Control characters such as a line end have no width. The next character is passed along
		// because a font may kern the pair.
		const float char_width = i < length && current >= ' ' ? get_char_width(font, current, translated_text[i + 1]) : 0;
		paragraph_width += char_width;
		const WordCacheEntry *last = word_cache.empty() ? nullptr : &word_cache[word_cache.size() - 1];
		bool can_break = is_separable(current);
		if (current <= ' ') {
			if (word_width > 0) {
				add_word(i, word_width);
				word_width = 0;
			} else if ((i == length || current == '\n') && last && space_count > 0) {
				// Blanks at the end of a paragraph have no word to carry them, so they get an
				// entry of length 0. "a  " becomes the word "a" and an entry with two blanks,
				// which count in the width of the line when it is aligned.
				word_cache.push_back({ 0, 0, 0, std::exchange(space_count, 0) });
			}
			// Adding an entry may have moved the storage, so the pointer is taken again.
			last = word_cache.empty() ? nullptr : &word_cache[word_cache.size() - 1];
			if (current != ' ' && current != '\n') {
				++total_char_count;
			}
			// Asks the text itself, as the blank made up for the last step must not be counted.
			if (i < length && translated_text[i] == ' ') {
				// Blanks at the beginning of a broken line are dropped.
				if (line_width > 0 || !last || last->char_pos != WordCacheEntry::BREAK_WRAP) {
					++space_count;
					line_width += space_width;
				} else {
					space_count = 0;
				}
			}
		} else {
			// No width yet means that a new word begins here.
			if (word_width == 0) {
				word_pos = i;
			}
			word_width += char_width;
			line_width += char_width;
			++total_char_count;
			// A word that is longer than a line breaks anywhere.
			can_break = can_break || (breaks_lines && word_width > room);
		}

		const bool is_paragraph_end = current == '\n';
		// A line that is full breaks only if it has a word already, which leaves the current one
		// to the next line, or if the current word can be cut. Otherwise a word that just fills
		// the room would be pushed down from an empty line.
		if (!is_paragraph_end && !(breaks_lines && line_width >= room && ((last && last->char_pos >= 0) || can_break))) {
			continue;
		}
		// The word is cut before the current character, which begins the rest. With room for 50
		// and characters of 10, "abcdefgh" is cut at the "f", where the word reaches 60: "abcde"
		// stays and "fgh" goes on.
		if (can_break && word_width > 0) {
			add_word(i, word_width - char_width);
			word_width = char_width;
			word_pos = i;
		}
		word_cache.push_back({ is_paragraph_end ? WordCacheEntry::BREAK_NEWLINE : WordCacheEntry::BREAK_WRAP });
		// What has been read of the current word moves to the new line, without the blanks before
		// it.
		line_width = word_width;
		space_count = 0;
		++line_count;
		if (is_paragraph_end) {
			longest = MAX(longest, paragraph_width);
			paragraph_width = 0;
		}
	}

	// With autowrap the width follows from the control, not from the text, and get_minimum_size
	// doesn't use this value.
	if (!autowrap) {
		min_text_size.x = std::ceil(MAX(longest, paragraph_width));
	}
	const int lines = max_lines_visible > 0 ? MIN(line_count, max_lines_visible) : line_count;
	// The spacing lies only between lines: three lines of height 14 with a spacing of 3 need 2 * 3
	// + 3 * 14 = 48.
	min_text_size.y = float(lines - 1) * line_spacing + lines * (font.is_valid() ? font->get_height() : 0);
	word_cache_dirty = false;
}

void Label::_text_changed() {
	word_cache_dirty = true;
	minimum_size_changed();
	update();
}

// With autowrap or clipping the text asks for a single pixel of width, so that a container can
// make the label narrower. The height is given up only when both are on, since wrapped text
// otherwise needs all its lines.
Size2 Label::get_minimum_size() const {
	_update_word_cache();
	const Size2 size(autowrap || clip_text ? 1 : min_text_size.x, autowrap && clip_text ? 1 : min_text_size.y);
	return size + get_box_size(get_stylebox("normal"_name));
}

// At least 1, whatever the theme says.
static int get_line_distance(const Ref<Font> &p_font, int p_line_spacing) {
	// The result is used as a divisor, so a negative spacing that eats up the font's height must
	// not bring it to 0.
	return p_font.is_valid() ? MAX(to_pixels(p_font->get_height() + p_line_spacing), 1) : 1;
}

int Label::_count_lines_in_sight(float p_height, int p_line_distance, int p_line_spacing) const {
	// The last line needs no spacing after it, so one is added to the height. With a distance of
	// 17 and a spacing of 3, a height of 48 holds 51 / 17 = 3 lines and a height of 47 only 2. The
	// result never exceeds the lines there are.
	const int lines = to_pixels(CLAMP((p_height + p_line_spacing) / p_line_distance, -1.0f, float(line_count)));
	return max_lines_visible >= 0 ? MIN(lines, max_lines_visible) : lines;
}

// Lives for one call of _draw. It refers to the drawer, which must outlive it, and chars_drawn
// runs on from word to word so that visible_characters limits the whole text and not each word.
struct Label::Brush {
	RID item;
	FontDrawer &drawer;
	Color color;
	Color shadow_color;
	Vector2 shadow_offset;
	bool has_shadow_all_around;
	int chars_drawn = 0;
};

// Draws what visible_characters leaves of one word and moves r_pen behind it. With a limit of 5,
// words of 3, 4 and 2 characters show 3, 2 and 0.
void Label::_draw_word(Brush &r_brush, const WordCacheEntry &p_word, Point2 &r_pen) const {
	const int count = visible_characters < 0 ? p_word.word_len : CLAMP(visible_characters - r_brush.chars_drawn, 0, p_word.word_len);
	const int end = p_word.char_pos + count;
	if (r_brush.shadow_color.a > 0) {
		// The shadow has a pen of its own, since the text must start at the same place. It is
		// drawn first so that it lies below the characters of its word.
		Point2 pen = r_pen;
		for (int i = p_word.char_pos; i < end; ++i) {
			const CharType current = _get_char(i), next = _get_char(i + 1);
			const auto draw = [&](float p_x, float p_y) {
				return r_brush.drawer.draw_char(r_brush.item, pen + Vector2(p_x, p_y), current, next, r_brush.shadow_color);
			};
			const Vector2 offset = r_brush.shadow_offset;
			const float advance = draw(offset.x, offset.y);
			// The offset is mirrored on both axes: (1, 2) gives copies at (-1, 2), (1, -2) and
			// (-1, -2) as well. Only the first copy tells how far to go on.
			if (r_brush.has_shadow_all_around) {
				draw(-offset.x, offset.y);
				draw(offset.x, -offset.y);
				draw(-offset.x, -offset.y);
			}
			pen.x += advance;
		}
	}
	for (int i = p_word.char_pos; i < end; ++i) {
		r_pen.x += r_brush.drawer.draw_char(r_brush.item, r_pen, _get_char(i), _get_char(i + 1), r_brush.color);
	}
	r_brush.chars_drawn += count;
}

void Label::_draw() {
	const RID item = get_canvas_item();
	if (clip_text) {
		VisualServer::get_singleton()->canvas_item_set_clip(item, true);
	}
	_update_word_cache();
	const Size2 size = get_size();
	const Ref<StyleBox> style = get_stylebox("normal"_name);
	if (style.is_valid()) {
		style->draw(item, Rect2(Point2(), size));
	}
	const Ref<Font> font = get_font("font"_name);
	// Comes before the return below, so that a label that loses its font leaves this mode too.
	VisualServer::get_singleton()->canvas_item_set_distance_field_mode(item, font.is_valid() && font->is_distance_field_hint());
	if (font.is_null() || word_cache.empty()) {
		return;
	}

	const int line_spacing = get_constant("line_spacing"_name);
	const int line_distance = get_line_distance(font, line_spacing);
	const float space_width = get_char_width(font, ' ', 0);
	const int lines_visible = _count_lines_in_sight(size.y, line_distance, line_spacing);
	float top = 0;
	float between = 0;
	if (lines_visible > 0) {
		// The height that the lines leave over. For 3 lines with a distance of 17 and a spacing of
		// 3 in a height of 100 it is 100 - 48 = 52: centered text starts 26 lower, text at the
		// bottom 52 lower, and filling puts 26 into each of the two gaps.
		const float rest = size.y - (float(lines_visible) * line_distance - line_spacing);
		if (valign == VALIGN_CENTER) {
			top = std::trunc(rest * 0.5f);
		} else if (valign == VALIGN_BOTTOM) {
			top = std::trunc(rest);
		} else if (valign == VALIGN_FILL && lines_visible > 1) {
			// The condition on more than one line also keeps the divisor from being 0.
			between = std::trunc(rest / (lines_visible - 1));
		}
	}
	const Point2 offset = style.is_valid() ? style->get_offset() : Point2();
	const float right_margin = style.is_valid() ? style->get_margin(MARGIN_RIGHT) : 0;

	FontDrawer drawer(font, get_color("font_outline_modulate"_name));
	Brush brush{ item, drawer, get_color("font_color"_name), get_color("font_color_shadow"_name),
		Vector2(get_constant("shadow_offset_x"_name), get_constant("shadow_offset_y"_name)), get_constant("shadow_as_outline"_name) != 0 };
	// One line is shown even when none fits.
	const int64_t line_to = int64_t(lines_skipped) + MAX(lines_visible, 1);
	uint32_t begin = 0;
	// Each round takes the entries of one line. The numbers are 64 bits wide because lines_skipped
	// plus the visible lines may exceed an int.
	for (int64_t line = 0; begin < word_cache.size() && line < line_to; ++line) {
		uint32_t end = begin;
		int space_count = 0;
		float width = 0;
		for (; end < word_cache.size() && word_cache[end].char_pos >= 0; ++end) {
			space_count += word_cache[end].space_count;
			width += word_cache[end].pixel_width;
		}
		// Steps over the line end. This must happen before skipped lines are left, or the next
		// round would read the same line again.
		const uint32_t first = std::exchange(begin, end + 1);
		// Skipped lines add nothing to chars_drawn, so visible_characters counts from the first
		// line that is shown.
		if (line < lines_skipped) {
			continue;
		}
		width += space_count * space_width;
		const int64_t shown_line = line - lines_skipped;
		// The pen stands on the baseline, hence the ascent. A line's number counts from the first
		// one shown, so skipping lines moves the rest up.
		Point2 pen(offset.x, shown_line * line_distance + font->get_ascent() + offset.y + (shown_line * between + top));
		float stretch = 0;
		switch (align) {
			case ALIGN_LEFT: break;
			case ALIGN_CENTER: pen.x = std::trunc(std::trunc(size.x - width) / 2); break;
			case ALIGN_RIGHT: pen.x = std::trunc(size.x - right_margin - width); break;
			case ALIGN_FILL:
				// Only lines broken for want of room are stretched; the last line of a paragraph
				// stays as it is. With a size of 100, a width of 80 and four single blanks, each
				// gap grows by 5.
				if (end < word_cache.size() && word_cache[end].char_pos == WordCacheEntry::BREAK_WRAP && space_count > 0) {
					stretch = std::trunc((size.x - width) / space_count);
				}
		}
		for (uint32_t i = first; i < end; ++i) {
			if (word_cache[i].space_count > 0) {
				pen.x += word_cache[i].space_count * space_width + stretch;
			}
			_draw_word(brush, word_cache[i], pen);
		}
	}
}

// Without autowrap the width has no influence on the minimum size, so the parent need not hear of
// it.
void Label::_width_changed() {
	awaits_width = false;
	word_cache_dirty = true;
	if (autowrap) {
		// Whoever asks before the next drawing is to hear of the lines at this width.
		minimum_size_changed();
	}
}

void Label::_notification(int p_what) {
	// Of no class; whoever sends it wants the text gone.
	constexpr int NOTIFICATION_CLEAR = 28;

	switch (p_what) {
		case NOTIFICATION_TRANSLATION_CHANGED: {
			// The source text stays in `text`, so each change of language translates from it and
			// not from the last translation.
			const String translated = tr(text);
			if (translated != translated_text) {
				translated_text = translated;
				_text_changed();
			}
		} break;
		case NOTIFICATION_DRAW:
			if (awaits_width) {
				// The container has left it as it was.
				_width_changed();
			}
			_draw();
			break;
		case NOTIFICATION_ENTER_TREE:
			// Nobody tells of a size that was set outside of the tree.
			awaits_width = cast_to<Container>(get_parent());
			// In a container the width is still to come, and the rebuild waits for the resize or,
			// at the latest, for the drawing.
			if (!awaits_width) {
				_width_changed();
			}
			break;
		case NOTIFICATION_RESIZED: _width_changed(); break;
		case NOTIFICATION_THEME_CHANGED:
			// Fonts and spacing come from the theme, so the measured widths no longer hold.
			word_cache_dirty = true;
			update();
			break;
		case NOTIFICATION_CLEAR: set_text(""); break;
	}
}

void Label::set_align(Align p_align) {
	FAIL_INDEX((int)p_align, 4);
	align = p_align;
	update();
}

void Label::set_valign(VAlign p_align) {
	FAIL_INDEX((int)p_align, 4);
	valign = p_align;
	update();
}

void Label::set_text(const String &p_text) {
	if (text == p_text) {
		return;
	}
	text = p_text;
	translated_text = tr(p_text);
	_text_changed();
	// The fraction is kept and the number follows the new text. This must come after
	// _text_changed, or the total would still be that of the old one.
	if (percent_visible < 1) {
		visible_characters = count_visible_characters(get_total_character_count(), percent_visible);
	}
}

void Label::set_autowrap(bool p_enable) {
	if (autowrap != p_enable) {
		autowrap = p_enable;
		_text_changed();
	}
}

void Label::set_clip_text(bool p_enable) {
	clip_text = p_enable;
	update();
	// The lines stay as they are; only what get_minimum_size makes of them changes, so the list
	// isn't marked as stale.
	minimum_size_changed();
}

void Label::set_uppercase(bool p_enable) {
	uppercase = p_enable;
	// Capitals have other widths, so lines may break elsewhere.
	_text_changed();
}

int Label::get_line_height() const {
	const Ref<Font> font = get_font("font"_name);
	return font.is_valid() ? int(font->get_height()) : 0;
}

int Label::get_line_count() const {
	// Outside the tree the text isn't measured.
	if (!is_inside_tree()) {
		return 1;
	}
	_update_word_cache();
	return line_count;
}

int Label::get_visible_line_count() const {
	const int line_spacing = get_constant("line_spacing"_name);
	// The margins of the style box are no room for lines.
	const float height = get_size().y - get_box_size(get_stylebox("normal"_name)).y;
	return _count_lines_in_sight(height, get_line_distance(get_font("font"_name), line_spacing), line_spacing);
}

int Label::get_total_character_count() const {
	_update_word_cache();
	return total_char_count;
}

void Label::set_visible_characters(int p_amount) {
	visible_characters = p_amount;
	if (p_amount < 0) {
		// Showing 5 of 20 characters makes the fraction 0.25. A text without characters leaves it
		// as it was, since there is nothing to divide by.
		percent_visible = 1;
	} else if (const int total = get_total_character_count(); total > 0) {
		percent_visible = float(p_amount) / total;
	}
	update();
}

void Label::set_percent_visible(float p_percent) {
	// A fraction below 0, from 1 on, or that is no number shows everything, which is kept as -1
	// and 1.
	if (p_percent >= 0 && p_percent < 1) {
		_update_word_cache();
		visible_characters = count_visible_characters(total_char_count, p_percent);
		percent_visible = p_percent;
	} else {
		visible_characters = -1;
		percent_visible = 1;
	}
	update();
}

void Label::set_lines_skipped(int p_lines) {
	FAIL_IF(p_lines < 0);
	lines_skipped = p_lines;
	update();
}

void Label::set_max_lines_visible(int p_lines) {
	max_lines_visible = p_lines;
	// The limit counts in the minimum height, which the rebuild works out, so a redraw alone
	// wouldn't do.
	_text_changed();
}

void Label::_bind_methods() {
	ClassDB::bind_method({ "set_align", "align" }, &Label::set_align);
	ClassDB::bind_method({ "get_align" }, &Label::get_align);
	ClassDB::bind_method({ "set_valign", "valign" }, &Label::set_valign);
	ClassDB::bind_method({ "get_valign" }, &Label::get_valign);
	ClassDB::bind_method({ "set_text", "text" }, &Label::set_text);
	ClassDB::bind_method({ "get_text" }, &Label::get_text);
	ClassDB::bind_method({ "set_autowrap", "enable" }, &Label::set_autowrap);
	ClassDB::bind_method({ "has_autowrap" }, &Label::has_autowrap);
	ClassDB::bind_method({ "set_clip_text", "enable" }, &Label::set_clip_text);
	ClassDB::bind_method({ "is_clipping_text" }, &Label::is_clipping_text);
	ClassDB::bind_method({ "set_uppercase", "enable" }, &Label::set_uppercase);
	ClassDB::bind_method({ "is_uppercase" }, &Label::is_uppercase);
	ClassDB::bind_method({ "get_line_height" }, &Label::get_line_height);
	ClassDB::bind_method({ "get_line_count" }, &Label::get_line_count);
	ClassDB::bind_method({ "get_visible_line_count" }, &Label::get_visible_line_count);
	ClassDB::bind_method({ "get_total_character_count" }, &Label::get_total_character_count);
	ClassDB::bind_method({ "set_visible_characters", "amount" }, &Label::set_visible_characters);
	ClassDB::bind_method({ "get_visible_characters" }, &Label::get_visible_characters);
	ClassDB::bind_method({ "set_percent_visible", "percent_visible" }, &Label::set_percent_visible);
	ClassDB::bind_method({ "get_percent_visible" }, &Label::get_percent_visible);
	ClassDB::bind_method({ "set_lines_skipped", "lines_skipped" }, &Label::set_lines_skipped);
	ClassDB::bind_method({ "get_lines_skipped" }, &Label::get_lines_skipped);
	ClassDB::bind_method({ "set_max_lines_visible", "lines_visible" }, &Label::set_max_lines_visible);
	ClassDB::bind_method({ "get_max_lines_visible" }, &Label::get_max_lines_visible);

	BIND_PROPERTY(
			PropertyInfo(Variant::STRING, "text", PROPERTY_HINT_MULTILINE_TEXT, "", PROPERTY_USAGE_DEFAULT_INTL), "set_text", "get_text");
	// The names must follow the order of Align, as the editor takes their position for the value:
	// Left is 0 and Fill is 3.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "align", PROPERTY_HINT_ENUM, "Left,Center,Right,Fill"), "set_align", "get_align");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "valign", PROPERTY_HINT_ENUM, "Top,Center,Bottom,Fill"), "set_valign", "get_valign");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "autowrap"), "set_autowrap", "has_autowrap");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "clip_text"), "set_clip_text", "is_clipping_text");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "uppercase", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_MARKED), "set_uppercase", "is_uppercase");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "visible_characters", PROPERTY_HINT_RANGE, "-1,128000,1",
						  PROPERTY_USAGE_EDITOR | PROPERTY_USAGE_BIT_27),
			"set_visible_characters", "get_visible_characters");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "percent_visible", PROPERTY_HINT_RANGE, "0,1,0.001", PROPERTY_USAGE_MARKED),
			"set_percent_visible", "get_percent_visible");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "lines_skipped", PROPERTY_HINT_RANGE, "0,999,1", PROPERTY_USAGE_MARKED), "set_lines_skipped",
			"get_lines_skipped");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "max_lines_visible", PROPERTY_HINT_RANGE, "-1,999,1", PROPERTY_USAGE_MARKED),
			"set_max_lines_visible", "get_max_lines_visible");

	BIND_ENUM_CONSTANT(ALIGN_LEFT);
	BIND_ENUM_CONSTANT(ALIGN_CENTER);
	BIND_ENUM_CONSTANT(ALIGN_RIGHT);
	BIND_ENUM_CONSTANT(ALIGN_FILL);
	BIND_ENUM_CONSTANT(VALIGN_TOP);
	BIND_ENUM_CONSTANT(VALIGN_CENTER);
	BIND_ENUM_CONSTANT(VALIGN_BOTTOM);
	BIND_ENUM_CONSTANT(VALIGN_FILL);
}
