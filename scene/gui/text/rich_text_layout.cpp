/*
 * Breaks rich text into rows of pixels and keeps the result, then reads it back to draw the text
 * or to find what lies under a point. A Typesetter carries what one pass shares (mode, search
 * result, stop flag), and a LineSetter walks the items of one line; tables call set_line again for
 * the lines of their cells. _update_line_caches has to run first: it stores rows, heights and
 * running sums, on which _draw, _locate_point and the size getters rely. Scroll bar listeners and
 * effect scripts can change or free the label in the middle of this, so guards and content_version
 * are checked after such calls.
 */
#include "core/math/math_funcs.h"
#include "core/object/object_guard.h"
#include "scene/fonts/font_drawer.h"
#include "scene/gui/controls/look.h"
#include "scene/gui/text/rich_text_typesetter.h"
#include "scene/gui/text/visible_part.h"

// Tables inside of tables go no deeper: each level takes room on the stack.
static constexpr int MAX_TABLE_DEPTH = 50;

static int get_char_width(const Ref<Font> &p_font, CharType p_char, CharType p_next = 0) {
	return p_font.is_valid() ? to_pixels(p_font->get_char_size(p_char, p_next).x) : 0;
}
static int get_ascent(const Ref<Font> &p_font) { return p_font.is_valid() ? to_pixels(p_font->get_ascent()) : 0; }
static int get_descent(const Ref<Font> &p_font) { return p_font.is_valid() ? to_pixels(p_font->get_descent()) : 0; }

// Keeps a reference to the label and the content version it starts with. _apply_effects compares
// that version after each script to learn whether the items being walked may still be used.
RichTextLabel::Typesetter::Typesetter(RichTextLabel &p_label, Mode p_mode, const Point2 &p_point) :
		label(p_label), mode(p_mode), point(p_point), guard(&p_label), version(p_label.content_version), item(p_label.get_canvas_item()),
		control_height(p_label.get_size().y), base_font(p_label.get_font("normal_font"_name)),
		line_separation(p_label.get_constant("line_separation"_name)),
		cell_separation(p_label.get_constant("table_hseparation"_name), p_label.get_constant("table_vseparation"_name)) {
	// Only drawing puts colours to use, so measuring and finding skip these theme lookups.
	if (mode == DRAW) {
		base_color = label.get_color("default_color"_name);
		shadow_color = label.get_color("font_color_shadow"_name);
		shadow_as_outline = label.get_constant("shadow_as_outline"_name) != 0;
		shadow_offset = Vector2(label.get_constant("shadow_offset_x"_name), label.get_constant("shadow_offset_y"_name));
		selected_color = label.get_color("font_color_selected"_name);
		selection_color = label.get_color("selection_color"_name);
	}
}

// What is placed in one line, and where the pen is.
class RichTextLabel::Typesetter::LineSetter {
	using Row = Line::Row;

	Typesetter &setter;
	// May differ from the setter's own mode: _measure_columns sets cells with MEASURE in the
	// middle of a CACHE pass, so the methods here must ask this one.
	const Mode mode;
	ItemFrame &frame;
	Line &line;
	const Point2 origin;
	const int width;
	const int depth;
	// For the lines of the main frame, _draw starts this at the line's place in the whole text.
	// Cells and searches start at 0.
	int64_t character_number;
	Ref<Font> line_font;
	Align align;
	// Where each new row begins, in pixels right of the origin, as the indents demand.
	int margin = 0;
	int x = 0;
	// The top of the current row, counted from the origin.
	int y;
	uint32_t row = 0;
	// Words ending in a blank that the row holds so far. For filled rows this is the number of
	// gaps to widen.
	int spaces = 0;
	// The shift of the current word in a filled row. It stays out of x, so that widened gaps don't
	// change where rows break.
	int align_offset = 0;
	int row_height;
	int row_ascent;
	int row_descent;
	int glyph_height = 0;
	// Of the row, as it was measured.
	int band_height = 0;
	// What effects have hidden in this row.
	int backtrack = 0;
	bool row_is_blank = true;
	int character = 0;
	// True while the line is aligned left and holds no table. Such a line, if it has one row, can
	// be kept when the width changes.
	bool is_simple;

	// Drawing and finding read the rows that CACHE has stored; the other two modes build them.
	bool _places() const { return mode == DRAW || mode == FIND; }
	const Row &_get_row(uint32_t p_row) const {
		static const Row beyond = { 0, 1, 1, 1, 0 };
		return p_row < line.rows.size() ? line.rows[p_row] : beyond;
	}
	// Before the row's text.
	int _get_row_offset() const { return _places() && align != ALIGN_FILL ? _get_row(row).offset : 0; }
	const Ref<Font> &_get_font(const Item *p_item) const {
		return p_item && p_item->look.font ? p_item->look.font->font : setter.base_font;
	}
	bool _is_in_band() const {
		const float top = origin.y + y;
		return setter.point.y >= top && setter.point.y <= top + band_height;
	}
	// Returns true in every case, so that callers can pass on "the search is over" in the same
	// expression. It must stand last in a condition, since it records the result.
	bool _find(Item *p_item, bool p_outside) {
		setter.found = { p_item, character, p_outside };
		setter.is_done = true;
		return true;
	}
	// The left edge belongs to the item and the right edge doesn't, so a point between two
	// neighbours is found in just one of them.
	bool _find_between(Item *p_item, int p_width) {
		const float left = origin.x + x + align_offset;
		return mode == FIND && _is_in_band() && setter.point.x >= left && setter.point.x < left + p_width && _find(p_item, false);
	}
	// Only the vertical extent counts. With a top of -10, a height of 10 ends at -1 and is out of
	// view, while a height of 11 ends at 0 and is in.
	bool _is_in_view(float p_top, float p_height) const {
		const float bottom = p_top + p_height - 1;
		return p_top < setter.control_height && bottom >= 0;
	}

	// Worked out as a double and held between 0 and the row's width, so large levels or tab sizes
	// can't overflow. Level 2 with a tab size of 4 and blanks of 5 pixels gives 40.
	int _get_indent(const ItemIndent &p_item, const Ref<Font> &p_font) const {
		const double indent = double(setter.label.tab_size) * p_item.level * get_char_width(p_font, ' ');
		return to_pixels(CLAMP(indent, 0.0, double(MAX(width, 0))));
	}
	// min_width becomes the widest piece that can't be broken, max_width the furthest that a row
	// reaches from the origin, up to the given width. Call it before x moves past the piece. The
	// cap at half of the int range leaves room for later additions.
	void _add_width(int64_t p_min, int64_t p_max) {
		line.min_width = int(MAX(int64_t(line.min_width), MIN(p_min, int64_t(INT32_MAX / 2))));
		line.max_width = int(MAX(int64_t(line.max_width), MIN(int64_t(width), x + p_max)));
	}
	void _stretch();
	// For an item that doesn't fit, or at the end of the line. Whether the search is over.
	bool _break_row(Item *p_next, bool p_is_end);

	// This, _set_image and _set_table return true when the line must be left at once: the point is
	// found, or a script has stopped the drawing.
	bool _set_text(ItemText &p_run);
	void _find_character(const RunState &p_run, int p_from, int p_to);
	// False when a script has changed or freed the label.
	bool _draw_word(RunState &r_run, int p_from, int p_to);
	bool _set_image(ItemImage &p_image);
	bool _set_table(ItemTable &p_table);
	void _measure_columns(ItemTable &p_table);

public:
	// The members are initialized in the order of their declaration: _get_font needs setter, and
	// is_simple needs align. The height starts with the font of the first item, so an empty line
	// still takes room.
	LineSetter(Typesetter &p_setter, Mode p_mode, ItemFrame &p_frame, const Point2 &p_origin, int p_y, int p_width, uint32_t p_line,
			int64_t p_character_number, int p_depth) :
			setter(p_setter),
			mode(p_mode), frame(p_frame), line(p_frame.lines[p_line]), origin(p_origin), width(p_width), depth(p_depth),
			character_number(p_character_number), line_font(_get_font(line.first_item)),
			align(line.first_item && line.first_item->look.align ? line.first_item->look.align->align : ALIGN_LEFT), y(p_y),
			row_height(line_font.is_valid() ? to_pixels(line_font->get_height()) : 0), row_ascent(get_ascent(line_font)),
			row_descent(get_descent(line_font)), is_simple(align == ALIGN_LEFT) {}

	// Where the next line begins.
	int set(const Item *p_end);
};

int RichTextLabel::Typesetter::set_line(
		Mode p_mode, ItemFrame &p_frame, const Point2 &p_origin, int p_y, int p_width, uint32_t p_line, int64_t p_character, int p_depth) {
	// A line holds no end of its own: it runs up to the first item of the next one, or to the end
	// of the frame for the last.
	const Item *end = p_line + 1 < p_frame.lines.size() ? p_frame.lines[p_line + 1].first_item : nullptr;
	return LineSetter(*this, p_mode, p_frame, p_origin, p_y, p_width, p_line, p_character, p_depth).set(end);
}

int RichTextLabel::Typesetter::LineSetter::set(const Item *p_end) {
	// A cell's lines are measured first and cached afterwards, so what an earlier pass has left
	// must go before rows are added again.
	if (!_places()) {
		line.rows.clear();
		line.character_count = line.min_width = line.max_width = 0;
	}
	// Goes outward through the nested indents and adds up each one, measured in the font that
	// holds at that indent. It stops as soon as nothing of the width is left.
	for (const Item *item = line.first_item; item && item->look.indent && margin < width; item = item->look.indent->parent) {
		margin += _get_indent(*item->look.indent, _get_font(item->look.indent));
	}
	margin = MIN(margin, MAX(width, 0));
	x = margin + _get_row_offset();
	if (_places()) {
		band_height = _get_row(0).height;
	}

	Item *item = line.first_item;
	while (item) {
		bool is_over = false;
		switch (item->type) {
			case ITEM_ALIGN:
				// The alignment can change within a row: the shift of the old one is taken back
				// before that of the new one is added. While measuring, both are 0.
				x -= _get_row_offset();
				align = static_cast<ItemAlign *>(item)->align;
				x += _get_row_offset();
				is_simple &= align == ALIGN_LEFT;
				break;
			case ITEM_INDENT:
				// The margin of the first item comes from the loop above; only indents that begin
				// later in the line move the pen here.
				if (item != line.first_item) {
					const int indent = _get_indent(*static_cast<ItemIndent *>(item), line_font);
					margin += indent;
					x += indent;
				}
				break;
			case ITEM_TEXT: is_over = _set_text(*static_cast<ItemText *>(item)); break;
			case ITEM_IMAGE: is_over = _set_image(*static_cast<ItemImage *>(item)); break;
			case ITEM_TABLE:
				is_over = _set_table(*static_cast<ItemTable *>(item));
				is_simple = false;
				break;
			case ITEM_NEWLINE: band_height = _places() ? _get_row(row).height : 0; break;
			default: break;
		}
		// The row isn't closed and y stays as it is. Callers look at is_done or the found item
		// before they use what is returned.
		if (is_over) {
			return y;
		}
		Item *next = _get_next(item, false);
		// Behind the last item of the main frame there is no next item to compare with. A point to
		// the right of the pen then counts as behind the text; within a cell it doesn't, as
		// another cell may stand there.
		const bool is_right_of_all = !next && !frame.outer_frame && setter.point.x >= origin.x + x;
		if (next ? next == p_end : is_right_of_all) {
			if (mode == FIND && _is_in_band()) {
				_find(item, true);
				return y;
			}
			item = next;
			break;
		}
		item = next;
	}
	// Closes the last row, which also stores it when measuring and moves y to where the next line
	// begins.
	_break_row(item, true);
	if (!_places()) {
		line.is_simple = is_simple && line.rows.size() == 1;
	}
	return y;
}

bool RichTextLabel::Typesetter::LineSetter::_break_row(Item *p_next, bool p_is_end) {
	// A point to the right of a wrapped row gets the item that goes on in the next row. In a cell
	// this holds only up to the cell's width.
	if (mode == FIND && !p_is_end && _is_in_band() && setter.point.x > origin.x + x &&
			(!frame.outer_frame || setter.point.x < origin.x + width)) {
		return _find(p_next, true);
	}
	if (!_places()) {
		// The blank at which the row breaks is no gap between words: a row "aa bb cc " has counted
		// 3 and keeps 2.
		if (!p_is_end && spaces > 0) {
			--spaces;
		}
		// With a width of 200 and the pen at 140, 60 pixels are left: centred text moves by 30,
		// right-aligned text by 60, and filled text shares 60 among its gaps. The last row of a
		// filled line gets 0 and stays at the left.
		const int rest = width - x;
		const int offset = align == ALIGN_CENTER ? rest / 2 : align == ALIGN_RIGHT || (align == ALIGN_FILL && !p_is_end) ? rest : 0;
		line.rows.push_back({ offset, row_height, row_ascent, row_descent, spaces });
	} else {
		++row;
		backtrack = 0;
		setter.visible_rows += row_is_blank ? 0 : 1;
		row_is_blank = true;
	}
	// Added as doubles, since the sum of ints could overflow in a very long text.
	y = to_pixels(double(y) + row_height + setter.line_separation);
	row_height = row_ascent = row_descent = spaces = align_offset = 0;
	x = margin + _get_row_offset();
	// When placing, the baseline must be known before the tallest item of the row turns up, so the
	// measures come from the stored row. When measuring, they grow from 0 with each item.
	if (_places()) {
		const Row &next = _get_row(row);
		band_height = next.height;
		row_ascent = next.ascent;
		row_descent = next.descent;
	}
	// A point to the left of the new row's start gets the item that opens this row. At the end of
	// the text there may be none.
	return mode == FIND && _is_in_band() && setter.point.x < origin.x + x && p_next && _find(p_next, true);
}

// Filled rows share what is left among their blanks.
void RichTextLabel::Typesetter::LineSetter::_stretch() {
	// With 60 pixels for 2 gaps, the words of "aa bb cc " move by 0, 30 and 60, so the last takes
	// up all the room. Multiplying before dividing keeps rounding errors from adding up from gap
	// to gap.
	if (_places() && align == ALIGN_FILL && !line.rows.empty()) {
		const Row &current = line.rows[MIN(row, line.rows.size() - 1)];
		if (current.spaces != 0) {
			align_offset = int(int64_t(spaces) * current.offset / current.spaces);
		}
	}
	++spaces;
}

// What is the same for all characters of a run.
struct RichTextLabel::Typesetter::RunState {
	// Drawing may run scripts that change everything: this stays.
	const Ref<Font> font;
	// Belongs to the label's items, unlike the font: don't touch it once _apply_effects has
	// returned false.
	const ItemText &run;
	const int64_t first_character;
	const Color color;
	const int tab_width;
	// Selected from here to there, both included.
	int selected_from = INT32_MAX;
	int selected_to = -1;
	// Turns false when a script returns false. The remaining characters of the run then go without
	// custom effects.
	bool custom_effects = true;
	FontDrawer drawer;

	RunState(const Ref<Font> &p_font, const ItemText &p_run, int64_t p_first, const Color &p_color, int p_tab_size) :
			font(p_font), run(p_run), first_character(p_first), color(p_color),
			tab_width(font.is_valid() ? MAX(to_pixels(double(p_tab_size) * font->get_char_size(' ').x), 0) : 0),
			drawer(font, Color(1, 1, 1)) {}

	// For the last character, the one behind it is the zero that closes the string. A tab has a
	// fixed width and doesn't reach for the next tab stop.
	int get_advance(int p_at) const {
		return run.text[p_at] == '\t' ? tab_width : get_char_width(font, run.text[p_at], run.text[p_at + 1]);
	}
};

// One character on its way through the effects.
struct RichTextLabel::Typesetter::Glyph {
	CharType character;
	Color color;
	bool visible;
	Vector2 offset;
	// Counted from the beginning of the whole text.
	int64_t number;
	// Where it stands before effects move it.
	float x;
};

// The sine and cosine of a random direction.
static Vector2 get_shake(uint64_t p_random, int p_shift) {
	// Rotating the bits gives each character its own direction from one random number. A shift of
	// 0 is kept apart, because shifting 64 bits by 64 is undefined.
	const uint64_t value = p_shift ? (p_random >> p_shift) | (p_random << (64 - p_shift)) : p_random;
	const float angle = float(value % 2147483647) / 2147483648.0f * float(Math_TAU);
	return Vector2(std::sin(angle), std::cos(angle));
}

// False when a script has changed or freed the label.
bool RichTextLabel::Typesetter::_apply_effects(RunState &r_run, Glyph &r_glyph) {
	// Goes from the nearest effect outward through the parents. They work on the same glyph, so
	// each one starts from what those before it have left.
	for (ItemFX *effect = r_run.run.look.effect; effect; effect = effect->parent->look.effect) {
		const double time = effect->elapsed_time;
		// Neighbours move out of step because the phase grows with the place on the row: one full
		// wave spans about 314 pixels.
		const float phase = r_glyph.x / 50;
		switch (effect->type) {
			case ITEM_SHAKE: {
				const ItemShake &shake = *static_cast<ItemShake *>(effect);
				// Directions repeat after 64 characters: numbers 3 and 67 of a run shake alike.
				const int shift = int((r_glyph.number - r_run.first_character) % 64);
				const Vector2 from = get_shake(shake.previous_random, shift);
				const Vector2 to = get_shake(shake.current_random, shift);
				// The move takes half of a step and rests for the other half. At a rate of 5 a
				// step lasts 0.2 seconds, and the share reaches 1 after 0.1.
				const float share = shake.rate > 0 ? MIN(1.0, time * 2 * shake.rate) : 0;
				r_glyph.offset += (from + (to - from) * share) * (shake.level / 10.0f);
			} break;
			case ITEM_WAVE: {
				const ItemWave &wave = *static_cast<ItemWave *>(effect);
				r_glyph.offset.y += std::sin(wave.frequency * time + phase) * (wave.amplitude / 10);
			} break;
			case ITEM_TORNADO: {
				const ItemTornado &tornado = *static_cast<ItemTornado *>(effect);
				const double angle = tornado.frequency * time + phase;
				r_glyph.offset += Vector2(std::sin(angle), std::cos(angle)) * tornado.radius;
			} break;
			case ITEM_RAINBOW: {
				const ItemRainbow &rainbow = *static_cast<ItemRainbow *>(effect);
				const double hue = std::fmod((time + phase) * rainbow.frequency, 1);
				r_glyph.color = Color::from_hsv(hue, rainbow.saturation, rainbow.value, r_glyph.color.a);
			} break;
			default: {
				// Held by references of their own, since the script may remove the item that owns
				// them while it runs.
				const Ref<CharFXTransform> transform = static_cast<ItemCustomFX *>(effect)->char_fx;
				const Ref<RichTextEffect> script = static_cast<ItemCustomFX *>(effect)->effect;
				if (!r_run.custom_effects || script.is_null()) {
					break;
				}
				transform->elapsed_time = time;
				transform->relative_index = uint64_t(r_glyph.number - r_run.first_character);
				transform->absolute_index = uint64_t(r_glyph.number);
				transform->visibility = r_glyph.visible;
				transform->offset = r_glyph.offset;
				transform->color = r_glyph.color;
				transform->character = r_glyph.character;
				r_run.custom_effects = script->run_custom_fx(transform);
				// The guard is asked first, as the label can't be read once it is freed. From here
				// on the items may be gone too, so callers have to leave without touching the run.
				if (!guard || label.content_version != version) {
					is_done = true;
					return false;
				}
				r_glyph.offset += transform->offset;
				r_glyph.color = transform->color;
				// A script can hide a character but can't show one that was hidden before.
				r_glyph.visible = r_glyph.visible && transform->visibility;
				r_glyph.character = transform->character;
			}
		}
	}
	return true;
}

void RichTextLabel::Typesetter::_draw_glyph(
		RunState &r_run, const Glyph &p_glyph, CharType p_next, const Point2 &p_position, bool p_is_selected) {
	// The shadow is drawn first to lie beneath the glyph. As an outline it is drawn four times: an
	// offset of (1, 1) gives copies at all four diagonals.
	if (shadow_color.a > 0) {
		const Point2 position = p_position + p_glyph.offset;
		const auto draw = [&](float p_x, float p_y) {
			r_run.font->draw_char(item, position + Vector2(p_x, p_y), p_glyph.character, p_next, shadow_color);
		};
		draw(shadow_offset.x, shadow_offset.y);
		if (shadow_as_outline) {
			draw(-shadow_offset.x, shadow_offset.y);
			draw(shadow_offset.x, -shadow_offset.y);
			draw(-shadow_offset.x, -shadow_offset.y);
		}
	}
	const bool has_own_color = p_is_selected && label.override_selected_font_color;
	// A selected glyph ignores the offset of the effects, so it stays on the selection's
	// rectangle, which doesn't move.
	r_run.drawer.draw_char(item, p_is_selected ? p_position : p_position + p_glyph.offset, p_glyph.character, p_next,
			has_own_color ? selected_color : p_glyph.color);
}

// The last one that the point is right of.
void RichTextLabel::Typesetter::LineSetter::_find_character(const RunState &p_run, int p_from, int p_to) {
	int pen = x;
	for (int i = p_from; i < p_to; ++i) {
		const int advance = p_run.get_advance(i);
		// Compares with the middle of each character: one that begins at 100 and is 10 wide is
		// taken from 106 on. If none fits, the character keeps its earlier value. The search
		// itself goes on until _find_between or a break of the row ends it.
		if (setter.point.x - advance / 2 > origin.x + align_offset + pen) {
			character = i;
		}
		pen += advance;
	}
}

bool RichTextLabel::Typesetter::LineSetter::_draw_word(RunState &r_run, int p_from, int p_to) {
	const String &text = r_run.run.text;
	const Look &look = r_run.run.look;
	const int visible_characters = setter.label.visible_characters;
	const bool underline = look.underline || (look.meta && setter.label.meta_underlined);
	const float baseline = origin.y + y + band_height - row_descent;
	// Characters that effects have hidden take no room, so the word moves left by their width.
	const int begin = x - backtrack;
	int pen = begin;
	int visible_end = begin;
	for (int i = p_from; i < p_to; ++i) {
		Glyph glyph{ text[i], r_run.color, true, Vector2(), character_number, origin.x + pen };
		if (look.fade) {
			// Sets the alpha by the place in the run. With a start of 5 and a length of 10,
			// character 5 is still opaque, character 10 is at 0.5, and from 15 on nothing is seen.
			// A length of 0 cuts off right behind the start.
			const int64_t position = character_number - r_run.first_character - look.fade->start;
			const int fade_length = look.fade->length;
			glyph.color.a = position <= 0 ? 1 : fade_length > 0 ? MAX(0.0f, 1 - float(position) / fade_length) : 0;
		}
		// A negative limit means no limit, and the test for the view is skipped too. Otherwise a
		// character must be within the limit, have height and alpha, and lie in view.
		glyph.visible = visible_characters < 0 ||
				(character_number < visible_characters && glyph_height > 0 && glyph.color.a > 0 &&
						_is_in_view(baseline - row_ascent, glyph_height));
		// Taken before the effects run, to tell characters that they hide from those beyond the
		// limit: only the former add to the backtrack.
		const bool was_visible = glyph.visible;
		const bool is_tab = text[i] == '\t';
		if (!setter._apply_effects(r_run, glyph)) {
			return false;
		}
		int advance = 0;
		// A script may have replaced the character, so the width is that of the one to be drawn.
		const int glyph_width = get_char_width(r_run.font, glyph.character, text[i + 1]);
		if (is_tab) {
			advance = r_run.tab_width;
			// A tab makes up for hidden characters, as far as its width goes, so the following
			// words come back towards their measured places.
			backtrack = MAX(0, backtrack - r_run.tab_width);
		} else if (glyph.visible) {
			row_is_blank = false;
			advance = glyph_width;
			const bool is_selected = i >= r_run.selected_from && i <= r_run.selected_to;
			if (is_selected) {
				// Must come before the glyph, or it would cover it.
				setter.label.draw_rect(Rect2(origin.x + align_offset + pen, origin.y + y, advance, band_height), setter.selection_color);
			}
			setter._draw_glyph(r_run, glyph, text[i + 1], Point2(origin.x + align_offset + pen, baseline), is_selected);
		} else if (was_visible) {
			backtrack += glyph_width;
		}
		pen += advance;
		// Trailing characters that are hidden get no underline.
		visible_end = glyph.visible ? pen : visible_end;
		++character_number;
	}
	if ((underline || look.strikethrough) && visible_end > begin) {
		// When both are set, only the underline is drawn. A strike with an ascent of 12 and a
		// descent of 4 lies 4 pixels above the baseline.
		const float height = underline ? baseline + 2 : baseline - (get_ascent(r_run.font) - get_descent(r_run.font)) / 2;
		const float left = origin.x + align_offset;
		Color color = r_run.color;
		color.a *= 0.5f;
		setter.label.draw_line(Point2(left + begin, height), Point2(left + visible_end, height), color);
	}
	return true;
}

bool RichTextLabel::Typesetter::LineSetter::_set_text(ItemText &p_run) {
	const String &text = p_run.text;
	const int length = text.length();
	const Look &look = p_run.look;
	// Takes the character number now, because _draw_word raises it and the effects count from the
	// start of the run.
	RunState run(_get_font(&p_run), p_run, character_number, look.color ? look.color->color : setter.base_color, setter.label.tab_size);
	const Selection &selection = setter.label.selection;
	if (mode == DRAW && selection.active && p_run.index >= selection.from.item->index && p_run.index <= selection.to.item->index) {
		// If the selection goes from character 2 of run 3 to character 4 of run 5, run 3 is
		// selected from 2 on, run 4 as a whole, and run 5 from 0 to 4.
		run.selected_from = p_run.index == selection.from.item->index ? selection.from.character : 0;
		run.selected_to = p_run.index == selection.to.item->index ? selection.to.character : INT32_MAX;
	}
	if (!_places()) {
		line.character_count += length;
	}
	// Without a font nothing can be measured or drawn. The characters have been counted above, and
	// the line goes on with the next item.
	if (run.font.is_null()) {
		return false;
	}
	const int ascent = get_ascent(run.font);
	const int descent = get_descent(run.font);
	character = 0;

	for (int at = 0; at < length;) {
		if (_places()) {
			const Row &current = _get_row(row);
			band_height = current.height;
			row_ascent = current.ascent;
			row_descent = current.descent;
		}
		// A word with its blanks, or as much of it as a row can hold.
		int end = at;
		int word_width = 0;
		// A word ends where a blank is followed by something else: "ab  cd" gives "ab  " and "cd".
		// The first character is taken even if it is wider than the row, so each turn of the outer
		// loop moves on.
		while (end < length && !(end > at && text[end - 1] == ' ' && text[end] != ' ')) {
			const int advance = run.get_advance(end);
			if (end > at && int64_t(margin) + word_width + advance > width) {
				break;
			}
			word_width += advance;
			++end;
		}
		// Has to happen before the break below, which stores the height of the row that ends.
		row_height = MAX(row_height, glyph_height);
		if (!_places()) {
			_add_width(word_width, word_width);
		}
		// The width includes the word's trailing blanks. Ascent, descent and gaps are updated only
		// after this, so that they count for the row in which the word ends up.
		if (int64_t(x) - backtrack + word_width > width && _break_row(&p_run, false)) {
			return true;
		}
		row_ascent = MAX(row_ascent, ascent);
		row_descent = MAX(row_descent, descent);
		glyph_height = row_ascent + row_descent;
		if (text[end - 1] == ' ') {
			// Sets the shift that finding and drawing use right below.
			_stretch();
		}

		if (mode == FIND && _is_in_band()) {
			_find_character(run, at, end);
		} else if (mode == DRAW && !_draw_word(run, at, end)) {
			return true;
		}
		if (_find_between(&p_run, word_width)) {
			return true;
		}
		x += word_width;
		row_height = MAX(row_height, glyph_height);
		at = end;
	}
	return false;
}

bool RichTextLabel::Typesetter::LineSetter::_set_image(ItemImage &p_image) {
	const Size2 size = p_image.size;
	const int image_width = to_pixels(size.x);
	const int descent = get_descent(_get_font(&p_image));
	if (!_places()) {
		// An image counts as one character, both here and against the limit of visible ones.
		++line.character_count;
		_add_width(image_width, image_width);
	}
	if (int64_t(x) - backtrack + image_width > width && _break_row(&p_image, false)) {
		return true;
	}
	if (_places()) {
		band_height = _get_row(row).height;
	}
	// The bottom edge stands on the baseline of the image's font: with a descent of 4 and a height
	// of 20, a row of 24 has its top at the image's top.
	const float top = origin.y + y + band_height - descent - size.y;
	const int visible_characters = setter.label.visible_characters;
	if (visible_characters < 0 || (character_number < visible_characters && size.y > 0 && _is_in_view(top, size.y))) {
		row_is_blank = false;
		if (mode == DRAW) {
			p_image.image->draw_rect(setter.item, Rect2(Point2(origin.x + align_offset + x, top), size), false);
		}
	}
	++character_number;
	if (_find_between(&p_image, image_width)) {
		return true;
	}
	x = int(MIN(int64_t(x) + image_width, int64_t(INT32_MAX / 2)));
	row_height = MAX(row_height, to_pixels(descent + size.y));
	return false;
}

// The columns get what their words need, and share the rest.
void RichTextLabel::Typesetter::LineSetter::_measure_columns(ItemTable &p_table) {
	const int separation = to_pixels(setter.cell_separation.x);
	const uint32_t count = p_table.columns.size();
	// May be negative in a narrow label. It stays signed for the shares below, while the cells are
	// measured with at least 0.
	const int64_t available = int64_t(width) - int64_t(p_table.column_count - 1) * separation - x;
	const int room = int(CLAMP(available, int64_t(0), int64_t(INT32_MAX / 2)));
	for (ItemTable::Column &column : p_table.columns) {
		column.min_width = column.max_width = column.width = 0;
	}
	uint32_t at = 0;
	for (Item *child = p_table.first_child; child; child = child->next) {
		CONTINUE_IF(child->type != ITEM_FRAME);
		ItemFrame &cell = *static_cast<ItemFrame *>(child);
		// Cells fill the table row by row: with 3 columns, the fifth cell belongs to the second
		// column.
		ItemTable::Column &column = p_table.columns[at++ % p_table.column_count];
		for (uint32_t i = 0; i < cell.lines.size(); ++i) {
			setter.set_line(MEASURE, cell, Point2(), 0, room, i, 0, depth + 1);
			column.min_width = MAX(column.min_width, cell.lines[i].min_width);
			column.max_width = MAX(column.max_width, cell.lines[i].max_width);
		}
	}
	// Separations stand on both sides of each column: widths of 30 and 50 with a separation of 3
	// make 89.
	int64_t total = separation + int64_t(p_table.column_count - count) * separation;
	int64_t widest = total;
	int64_t narrowest = total;
	int64_t ratio = 0;
	int64_t remaining = available;
	for (ItemTable::Column &column : p_table.columns) {
		remaining -= column.min_width;
		narrowest += column.min_width + separation;
		widest += MAX(column.min_width, column.max_width) + separation;
		column.expand = column.expand || column.max_width > column.min_width;
		ratio += column.expand ? column.ratio : 0;
	}
	_add_width(narrowest, widest);
	// An outer table only needs to know how wide this one could be, so the final widths are left
	// to the CACHE pass.
	if (mode == MEASURE) {
		p_table.total_width = int(MIN(widest, int64_t(INT32_MAX / 2)));
		return;
	}
	for (ItemTable::Column &column : p_table.columns) {
		// With 200 pixels, minimum widths of 40 and 60 and ratios of 1 and 3, the remaining 100
		// are shared as 25 and 75, which gives 65 and 135. If the minimum widths don't fit, the
		// share is negative and the columns shrink.
		const int64_t share = column.expand && ratio > 0 ? remaining * column.ratio / ratio : 0;
		column.width = int(CLAMP(column.min_width + share, int64_t(0), int64_t(INT32_MAX / 2)));
		total += column.width + separation;
	}
	// Takes back what a column can't use and gives it to the others. If 65 is capped to a maximum
	// of 50, the 15 go to the column of 135. Growth stops at each maximum, so the second round
	// finds nothing to cap and ends the loop.
	for (bool is_capped = true; is_capped;) {
		is_capped = false;
		for (ItemTable::Column &column : p_table.columns) {
			if (column.expand && column.width > column.max_width) {
				is_capped = true;
				total -= column.width - column.max_width;
				column.width = column.max_width;
				ratio -= column.ratio;
			}
		}
		const int64_t spare = available - total;
		for (ItemTable::Column &column : p_table.columns) {
			if (is_capped && spare > 0 && ratio > 0 && column.expand && column.ratio > 0 && column.max_width > column.width) {
				const int64_t growth = MIN(int64_t(column.max_width - column.width), spare * column.ratio / ratio);
				column.width += int(growth);
				total += growth;
			}
		}
	}
	p_table.total_width = int(CLAMP(total, int64_t(0), int64_t(INT32_MAX / 2)));
}

bool RichTextLabel::Typesetter::LineSetter::_set_table(ItemTable &p_table) {
	// The table takes no room, and the line goes on behind it.
	if (depth >= MAX_TABLE_DEPTH) {
		return false;
	}
	band_height = 0;
	if (!_places()) {
		_measure_columns(p_table);
	}
	const Vector2 separation = setter.cell_separation;
	Vector2 offset(align_offset + separation.x, separation.y);
	int tallest = 0;
	int column = 0;
	// For MEASURE, the widths from _measure_columns are enough.
	for (Item *child = mode == MEASURE ? nullptr : p_table.first_child; child; child = child->next) {
		if (child->type != ITEM_FRAME) {
			continue;
		}
		ItemFrame &cell = *static_cast<ItemFrame *>(child);
		const int cell_width = p_table.columns[column].width;
		int height = 0;
		if (mode == CACHE) {
			for (uint32_t i = 0; i < cell.lines.size(); ++i) {
				// Replaces the rows that measuring has left with those for the final width. The
				// returned y is the line's height, since it starts at 0.
				cell.lines[i].line_height = setter.set_line(CACHE, cell, Point2(), 0, cell_width, i, 0, depth + 1);
				height = to_pixels(double(height) + cell.lines[i].line_height);
			}
		} else {
			for (const Line &cell_line : cell.lines) {
				height = to_pixels(double(height) + cell_line.line_height);
			}
			const Point2 corner = origin + offset + Vector2(x, y);
			// Cells above or below the control are passed over, but their height still counts for
			// the table's row.
			if (corner.y < setter.control_height && corner.y + height >= 0) {
				row_is_blank = false;
				int top = 0;
				for (uint32_t i = 0; i < cell.lines.size(); ++i) {
					setter.set_line(mode, cell, corner + Vector2(0, top), 0, cell_width, i, 0, depth + 1);
					if (setter.is_done) {
						return true;
					}
					top += cell.lines[i].line_height;
				}
			}
		}
		tallest = MAX(tallest, height);
		offset.x += cell_width + separation.x;
		if (++column == p_table.column_count) {
			// The row is full: the next one begins below its tallest cell.
			offset = Vector2(align_offset + separation.x, offset.y + tallest + separation.y);
			tallest = column = 0;
		}
	}
	// A last row with fewer cells than columns still needs its height.
	if (column > 0) {
		offset.y += tallest + separation.y;
	}
	// The table stands in the row like one large item. Unlike text and images, it doesn't break
	// the row when it is too wide.
	x = int(MIN(int64_t(x) + p_table.total_width, int64_t(INT32_MAX / 2)));
	row_height = MAX(row_height, to_pixels(offset.y));
	return false;
}

bool RichTextLabel::_is_stale() const { return height_changed || width_changed || first_dirty_line < int(main->lines.size()); }

Rect2 RichTextLabel::_get_content_rect() const {
	const Ref<StyleBox> box = get_stylebox("normal"_name);
	// A new minimum size becomes the size only later.
	const Size2 size(MAX(get_size().x, get_custom_minimum_size().x), get_size().y);
	Rect2 area(box.is_valid() ? box->get_offset() : Point2(), size - get_box_size(box));
	if (fit_content_height && area.size.x <= 0) {
		// Lines don't break before it has a width: the boxes around it would stay as high as a letter in each line needs.
		area.size.x = INFINITY;
	}
	return area;
}

void RichTextLabel::_update_line_caches() {
	if (!_is_stale()) {
		return;
	}
	const Rect2 area = _get_content_rect();
	LocalVector<Line> &lines = main->lines;
	{
		// Lives only in this block, so it is gone before the scroll bar's listeners run.
		Typesetter setter(*this, Typesetter::CACHE);
		const int width = to_pixels(area.size.x - scroll_bar_width);
		for (uint32_t i = uint32_t(height_changed || width_changed ? 0 : first_dirty_line); i < lines.size(); ++i) {
			Line &line = lines[i];
			// When the width changes, a simple line that still fits keeps its rows: one of 120
			// pixels stays at a width of 130 and is set again at 110.
			if (int(i) >= first_dirty_line || (width_changed && !(line.is_simple && line.max_width <= width))) {
				line.line_height = setter.set_line(Typesetter::CACHE, *main, area.position, 0, width, i, 0, 0);
			}
			// The sums include the line itself and build on the one before, so they have to be
			// renewed in order. _find_line_at needs them to rise.
			line.height_sum = to_pixels(double(line.line_height) + (i ? lines[i - 1].height_sum : 0));
			line.character_sum = line.character_count + (i ? lines[i - 1].character_sum : 0);
		}
	}
	// Marked as up to date before listeners are called, so a call that comes back here returns at
	// once.
	first_dirty_line = int(lines.size());
	height_changed = width_changed = false;
	if (std::exchange(is_part_uncounted, false)) {
		visible_characters = count_visible_characters(_count_characters(), percent_visible);
	}
	const ObjectGuard guard(this);
	if (VScrollBar *bar = scroll_bar.get()) {
		const int total = _sum_heights();
		const float height = get_size().y;
		// Whoever listens to the bar may free it.
		updating_scroll_bar = true;
		bar->set_max(total);
		if (guard && scroll_bar.get()) {
			bar->set_page(height);
		}
		// The value is set last, because the bar limits it by its maximum and page.
		if (guard && scroll_bar.get() && follow_end && following_end) {
			bar->set_value(total - height);
		}
		// The flag below is a member and can't be written once the label is freed.
		if (!guard) {
			return;
		}
		updating_scroll_bar = false;
	}
	if (fit_content_height) {
		minimum_size_changed();
	}
}

// For whoever asks what the text takes before it is drawn. False when handlers have freed the label.
bool RichTextLabel::_lay_out() const {
	// The layout is filled in on demand, so getters that are const have to cast that away.
	RichTextLabel *const self = const_cast<RichTextLabel *>(this);
	if (is_markup_pending) {
		// It stays pending: a scene may still set the text behind it.
		self->_show_markup(use_bbcode);
	}
	const ObjectGuard guard(self);
	self->_update_line_caches();
	return bool(guard);
}

int RichTextLabel::get_total_character_count() const { return _lay_out() ? _count_characters() : 0; }
int RichTextLabel::get_content_height() const { return _lay_out() ? _sum_heights() : 0; }

// Right only when the line caches are up to date: it reads the sum in the last line.
int RichTextLabel::_sum_heights() const {
	return to_pixels(main->get_last_line().height_sum + get_box_size(get_stylebox("normal"_name)).y);
}

Size2 RichTextLabel::get_minimum_size() const {
	if (!fit_content_height) {
		return Size2();
	}
	const_cast<RichTextLabel *>(this)->_update_line_caches();
	return Size2(0, _sum_heights());
}

// The first line that ends there or below.
uint32_t RichTextLabel::_find_line_at(int p_y) const {
	const LocalVector<Line> &lines = main->lines;
	return uint32_t(
			std::partition_point(lines.begin(), lines.end(), [&](const Line &p_line) { return p_line.height_sum < p_y; }) - lines.begin());
}

void RichTextLabel::_show_scroll_bar(bool p_show) {
	scroll_bar_shown = p_show;
	scroll_bar_width = 0;
	width_changed = true;
	if (VScrollBar *bar = scroll_bar.get()) {
		const int width = to_pixels(bar->get_combined_minimum_size().x);
		scroll_bar_width = p_show ? width : 0;
		// Guards the bar, not the label. The label's members are all set before, since hiding or
		// showing the bar can run handlers.
		const ObjectGuard guard(bar);
		bar->set_visible(p_show);
		if (guard && p_show) {
			bar->set_anchor_and_margin(MARGIN_LEFT, 1, -width, true);
		}
	}
}

void RichTextLabel::_draw() {
	const ObjectGuard guard(this);
	_update_line_caches();
	if (!guard) {
		return;
	}
	// The bar takes width from the text, so a change lays out the lines again. This is done once
	// for each drawing and not repeated until it settles.
	const bool exceeds = scroll_active && _sum_heights() > get_size().y;
	if (exceeds != scroll_bar_shown) {
		_show_scroll_bar(exceeds);
		if (guard) {
			_update_line_caches();
		}
		if (!guard) {
			return;
		}
	}
	const Rect2 all(Point2(), get_size());
	draw_box(get_stylebox("normal"_name), this, all);
	if (has_focus()) {
		// Lets the focus box reach beyond the area to which the control is clipped.
		VisualServer::get_singleton()->canvas_item_add_clip_ignore(get_canvas_item(), true);
		draw_box(get_stylebox("focus"_name), this, all);
		VisualServer::get_singleton()->canvas_item_add_clip_ignore(get_canvas_item(), false);
	}

	const Rect2 area = _get_content_rect();
	const int scroll = to_pixels(scroll_bar.call<&VScrollBar::get_value>());
	// One that ends where the view begins shows nothing.
	uint32_t line = _find_line_at(to_pixels(scroll - area.position.y) + 1);
	visible_line_count = 0;
	// Handlers may have changed the text since it was laid out; the stored rows would then not
	// match the items.
	if (line >= main->lines.size() || _is_stale()) {
		return;
	}
	// The top of the first line in view: with a sum of 50, a height of 30 and a scroll of 25 it
	// lies at -5.
	int y = main->lines[line].height_sum - main->lines[line].line_height - scroll;
	Typesetter setter(*this, Typesetter::DRAW);
	for (; y < all.size.y && line < main->lines.size(); ++line) {
		const int64_t character = main->lines[line].character_sum - main->lines[line].character_count;
		y = setter.set_line(Typesetter::DRAW, *main, area.position, y, to_pixels(area.size.x - scroll_bar_width), line, character, 0);
		if (setter.is_done) {
			// An effect has changed the text: the next frame shows it.
			if (guard) {
				// Internal processing leads to _advance_effects, which asks for the drawing.
				set_process_internal(true);
			}
			return;
		}
	}
	visible_line_count = setter.visible_rows;
}

// Reads the rows as they are stored and doesn't renew them, so the caches must be up to date.
// Without a hit, the place has no item.
RichTextLabel::Place RichTextLabel::_locate_point(const Point2 &p_point) {
	const Rect2 area = _get_content_rect();
	const int scroll = to_pixels(scroll_bar.call<&VScrollBar::get_value>());
	uint32_t line = _find_line_at(scroll);
	if (line >= main->lines.size()) {
		return Place();
	}
	int y = main->lines[line].height_sum - main->lines[line].line_height - scroll;
	Typesetter setter(*this, Typesetter::FIND, Point2(to_pixels(p_point.x), to_pixels(p_point.y)));
	for (; y < area.size.y && line < main->lines.size() && !setter.found.item; ++line) {
		y = setter.set_line(Typesetter::FIND, *main, area.position, y, to_pixels(area.size.x - scroll_bar_width), line, 0, 0);
	}
	return setter.found;
}

void RichTextLabel::_advance_effects() {
	const float delta = get_process_delta_time();
	for (ItemFX *effect : moving_items) {
		effect->elapsed_time += delta;
		if (effect->type == ITEM_SHAKE) {
			ItemShake &shake = *static_cast<ItemShake *>(effect);
			if (shake.rate > 0 && shake.elapsed_time > 1 / shake.rate) {
				// Takes off one step instead of starting at 0, to keep the surplus: at a rate of
				// 5, a time of 0.21 becomes 0.01. The old target becomes the new start, so the
				// glyphs don't jump.
				shake.elapsed_time -= 1 / shake.rate;
				shake.previous_random = shake.current_random;
				shake.current_random = Math::rand();
			}
		}
	}
	update();
}

void RichTextLabel::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE:
			source.may_grow = false;
			if (_has_only_markup()) {
				set_bbcode(bbcode_text);
			}
			_invalidate_all();
			break;
		case NOTIFICATION_RESIZED:
			// Only marks the layout as outdated; it is renewed when the label is drawn or its size
			// is asked for.
			width_changed = true;
			if (fit_content_height) {
				// Popups ask again before the next drawing.
				minimum_size_changed();
			}
			update();
			break;
		case NOTIFICATION_THEME_CHANGED:
			// Markup takes its fonts from the theme.
			source.may_grow = false;
			_invalidate_all();
			break;
		case NOTIFICATION_EXIT_TREE: selection.anchor = Place(); break;
		case NOTIFICATION_INTERNAL_PROCESS: _advance_effects(); break;
		case NOTIFICATION_DRAW: _draw(); break;
		case NOTIFICATION_MOUSE_EXIT:
			if (hovering) {
				update();
				_end_hover();
			}
			break;
	}
}
