/*
 * Paints a text editor from back to front: boxes and background, the minimap if there is one, then
 * the rows of text. `_draw` first brings the widths in `geometry` and the scroll bars up to date,
 * and stops if that freed the editor. `_draw_lines` walks down from the first visible line and
 * hands the rows in sight to `_draw_row`, with one `RowPen` that carries both the measures they
 * share and the state of the present row. `_draw_row` has to measure the columns before anything
 * else, since selection, caret, occurrences and letters all take their places from `edges`.
 */
#include "core/engine/os.h"
#include "core/object/object_guard.h"
#include "scene/fonts/font_drawer.h"
#include "scene/gui/controls/look.h"
#include "scene/gui/text/input_method.h"
#include "scene/gui/text/text_edit.h"
#include "servers/visual/visual_server.h"

static constexpr int CARET_WIDTH = 2;
static constexpr int BLOCK_CARET_HEIGHT = 4;

// What is drawn of a line in one row. Lengths are in pixels.
struct TextEdit::RowPen {
	FontDrawer &drawer;
	const int text_left;
	const int text_right;
	const int height;
	// What a text that can't be edited is moved by.
	const int shift;
	const int space_width;
	// The font's, and how far below the row's top a letter begins.
	const int ascent;
	const float letter_offset;
	const bool shows_caret;
	// Of the caret's line.
	const int caret_wrap;
	// The word whose other occurrences are shown. Empty for none.
	const String highlighted;
	Point2 caret_position;

	int line = 0;
	int wrap = 0;
	int top = 0;
	bool is_last = false;
	// Columns.
	int begin = 0;
	int end = 0;
	// The columns in sight. `edges` has where each of them begins, and where the last one ends.
	int first = 0;
	int stop = 0;
	LocalVector<int> edges;
	int selected_from = 0;
	int selected_to = 0;
	bool has_caret = false;

	// Columns out of sight are moved to the nearest edge, so callers may pass one from another
	// row. With `first` 3, `stop` 5 and the edges 40, 48 and 56, column 1 gives 40 and column 9
	// gives 56.
	int get_x(int p_column) const { return edges[uint32_t(CLAMP(p_column, first, stop) - first)]; }
};

// Returns false when somebody who listens to the scroll bars has freed the editor.
bool TextEdit::_update_geometry() {
	const int height = get_text_row_height();
	geometry.breakpoints_width = breakpoint_gutter ? height * 55 / 100 : 0;
	geometry.fold_width = fold_gutter ? height * 55 / 100 : 0;
	geometry.minimap_reserved = minimap_draw ? to_pixels(minimap_width) : 0;
	geometry.numbers_width = 0;
	if (show_line_numbers && cache.font.is_valid()) {
		// One character more than the highest line number has, as a gap: 120 lines get room for 4.
		geometry.numbers_width = to_pixels((itos(text.size()).length() + 1) * cache.font->get_char_size('0').x);
	}
	const ObjectGuard guard(this);
	if (is_wrap_enabled() && text.get_wrap_width() != _get_room_for_rows()) {
		_update_wrap_at();
	} else {
		_update_scrollbars();
	}
	return bool(guard);
}

void TextEdit::_draw() {
	if (std::exchange(first_draw_pending, false)) {
		const ObjectGuard guard(this);
		// The flag is already cleared here, because scrolling may free the editor and nothing of
		// it may be touched after that.
		scroll_to_cursor();
		if (!guard) {
			return;
		}
	}
	if (!_update_geometry()) {
		return;
	}
	VisualServer::get_singleton()->canvas_item_set_clip(get_canvas_item(), true);
	const Rect2 area(Point2(), get_size());
	draw_box(cache.normal, this, area);
	if (readonly) {
		draw_box(cache.read_only, this, area);
	}
	if (has_focus()) {
		draw_box(cache.focus, this, area);
	}
	// Comes after the boxes, so an opaque background covers them. One that is almost transparent
	// is left out.
	if (syntax_coloring && cache.background_color.a > 0.01f) {
		draw_rect(area, cache.background_color);
	}
	if (cache.font.is_valid()) {
		const int text_right = to_pixels(area.size.x - get_box_margin(cache.normal, MARGIN_RIGHT) - geometry.minimap_reserved);
		if (minimap_draw) {
			_draw_minimap(text_right);
		}
		_draw_lines(text_right);
	}
}

void TextEdit::_draw_lines(int p_text_right) {
	const Ref<StyleBox> &box = readonly ? cache.read_only : cache.normal;
	const Point2 offset = box.is_valid() ? box->get_offset() : Point2();
	const Point2 normal_offset = cache.normal.is_valid() ? cache.normal->get_offset() : Point2();
	const float margin = readonly ? get_box_margin(box, MARGIN_BOTTOM) : get_box_margin(box, MARGIN_TOP);
	const int height = get_text_row_height();
	const PopupMenu *popup = menu.get();
	const bool is_active = (has_focus() || (popup && popup->has_focus())) && caret.window_focused;
	// Rows show one line each, so only what lies in one can be found.
	const bool has_word = highlight_all_occurrences && selection.active && selection.from_line == selection.to_line;
	const String selected = has_word ? get_selection_text() : String();

	FontDrawer drawer(cache.font, Color(1, 1, 1));
	// Filled in the order of the members, up to `highlighted`; a member put among these needs its
	// value at the same place here. A selection of nothing but whitespace leaves `highlighted`
	// empty, and no occurrences are sought.
	RowPen pen{ drawer, to_pixels(_get_text_left()), p_text_right, height,
		readonly ? to_pixels(to_pixels(offset.x * 0.5f) - normal_offset.x * 0.5f) : 0, text.get_space_width(),
		to_pixels(cache.font->get_ascent()), 0.5f * (height - cache.font->get_height()), caret.visible && !readonly && is_active,
		get_line_wrap_index_at_col(cursor.line, cursor.column), selected.strip_edges().empty() ? String() : selected };

	// The top of row 0. What is scrolled past of it is taken off: at a fraction of 0.25, rows of
	// 20 pixels start 5 pixels higher.
	const double first_top = cache.line_spacing / 2 + to_pixels(offset.y / 2) - get_v_scroll_fraction() * height;
	const int bottom = to_pixels(to_pixels(get_size().y) - margin);
	// The row above may still be seen by a few pixels.
	int row = MIN(cursor.top_wrap, 1);
	// With a `cursor.top_wrap` of 3 this starts at wrap 2 as row -1, which makes wrap 3 row 0.
	// With 0 it starts at wrap 0 as row 0.
	pen.wrap = cursor.top_wrap - row;
	row = -row;
	for (pen.line = first_visible_line(); pen.line < text.size(); ++pen.line, pen.wrap = 0) {
		// `row` is not advanced, so the next line follows without a gap.
		if (text.is_hidden(pen.line)) {
			continue;
		}
		const LocalVector<int> ends = text.get_row_ends(pen.line);
		for (; pen.wrap < int(ends.size()); ++pen.wrap, ++row) {
			pen.top = to_pixels(row * height + first_top);
			if (pen.top > bottom) {
				break;
			}
			if (pen.top + height < margin) {
				continue;
			}
			pen.is_last = pen.wrap + 1 == int(ends.size());
			pen.begin = pen.wrap > 0 ? ends[uint32_t(pen.wrap - 1)] : 0;
			pen.end = ends[uint32_t(pen.wrap)];
			_draw_row(pen);
		}
		if (pen.top > bottom) {
			break;
		}
	}
	// Has to come after the rows, because `_draw_caret` sets the position on the way.
	if (has_focus()) {
		OS::get_singleton()->set_ime_active(true);
		place_input_method(this, pen.caret_position + Point2(0, height));
	}
}

void TextEdit::_draw_icon(const Ref<Texture> &p_icon, float p_x, const RowPen &p_pen, const Color &p_color) const {
	if (p_icon.is_valid()) {
		p_icon->draw(get_canvas_item(), Point2(p_x, p_pen.top + (p_pen.height - p_icon->get_height()) / 2), p_color);
	}
}

// The marks of a line, beside its first row.
void TextEdit::_draw_gutters(const RowPen &p_pen) {
	const int height = p_pen.height;
	const float left = get_box_margin(cache.normal, MARGIN_LEFT);
	if (is_line_set_as_breakpoint(p_pen.line)) {
		Color color = cache.breakpoint_color;
		Rect2 rect(p_pen.shift + p_pen.text_left, p_pen.top, p_pen.text_right - p_pen.text_left, height);
		if (breakpoint_gutter) {
			// For a row of 20 pixels the gutter is 11 wide, so the gaps are 8 and 3 and the mark
			// is 5 by 4.
			const int v_gap = height * 40 / 100;
			const int h_gap = geometry.breakpoints_width * 30 / 100;
			rect = Rect2(left + h_gap - 2, p_pen.top + v_gap, geometry.breakpoints_width - 2 * h_gap, height - 2 * v_gap);
			color.a = 1;
		}
		draw_rect(rect, color);
	}
	if (fold_gutter) {
		const int gap = geometry.fold_width * 30 / 100;
		const int gutter_left = to_pixels(left + geometry.breakpoints_width + geometry.numbers_width) + p_pen.shift;
		if (is_folded(p_pen.line)) {
			_draw_icon(cache.folded, gap - int(get_picture_size(cache.folded).x) / 2 + gutter_left, p_pen, cache.code_folding_color);
		} else if (can_fold(p_pen.line)) {
			_draw_icon(cache.fold, 3 - int(get_picture_size(cache.fold).x) / 2 - gap + gutter_left, p_pen, cache.code_folding_color);
		}
	}
	if (geometry.numbers_width != 0) {
		const String number = itos(p_pen.line + 1).lpad(itos(text.size()).length());
		const Point2 position(
				left + geometry.breakpoints_width + p_pen.shift, cache.font->get_ascent() + to_pixels(p_pen.top + p_pen.letter_offset));
		const bool is_safe = text.has_mark(p_pen.line, TextEditLines::MARK_SAFE);
		cache.font->draw(get_canvas_item(), position, number, is_safe ? cache.safe_line_number_color : cache.line_number_color);
	}
}

void TextEdit::_draw_row(RowPen &r_pen) {
	const CharType *characters = text[r_pen.line].c_str();
	const int origin = (r_pen.wrap > 0 ? text.get_continuation_offset(r_pen.line) : 0) - cursor.scroll_x + r_pen.text_left;
	int x = 0;
	// Reads `x` as it stands, so `x` must be brought up to date before the next column is
	// measured.
	const auto get_advance = [&](int p_column) {
		return text.char_advance(characters[p_column], p_column + 1 < r_pen.end ? characters[p_column + 1] : CharType(0), x);
	};
	r_pen.first = r_pen.begin;
	// Skips columns that start left of the text area, even if part of them would be seen. With
	// `text_left` 50, `scroll_x` 12 and letters 8 wide, the columns of a first row start at 38, 46
	// and 54, so `first` becomes 2.
	while (r_pen.first < r_pen.end && x + origin < r_pen.text_left) {
		x += get_advance(r_pen.first++);
	}
	r_pen.edges.clear();
	r_pen.edges.push_back(x + origin + r_pen.shift);
	// Ends at the first column that would reach the right edge. A column that fits adds its own
	// right edge, which keeps `edges` one longer than the number of columns in sight.
	for (r_pen.stop = r_pen.first; r_pen.stop < r_pen.end; ++r_pen.stop) {
		const int advance = get_advance(r_pen.stop);
		if (x + origin + advance >= r_pen.text_right) {
			break;
		}
		x += advance;
		r_pen.edges.push_back(x + origin + r_pen.shift);
	}

	const bool is_selected = selection.active && selection.from_line <= r_pen.line && r_pen.line <= selection.to_line;
	// Both may lie outside this row when the line is wrapped. For a row of columns 10 to 20 and a
	// selection from 25 to 30, `get_x` moves both to the edge at `stop`, and nothing is filled.
	r_pen.selected_from = is_selected && r_pen.line == selection.from_line ? selection.from_column : r_pen.begin;
	r_pen.selected_to = !is_selected ? r_pen.begin : r_pen.line == selection.to_line ? selection.to_column : r_pen.end;
	const int selected_left = r_pen.get_x(r_pen.selected_from);
	const int selected_right = MAX(r_pen.get_x(r_pen.selected_to), selected_left);
	const auto fill = [&](int p_from, int p_to, const Color &p_color) {
		if (p_from < p_to) {
			draw_rect(Rect2(p_from, r_pen.top, p_to - p_from, r_pen.height), p_color);
		}
	};

	r_pen.has_caret = r_pen.line == cursor.line && r_pen.wrap == r_pen.caret_wrap;
	const bool is_current = r_pen.has_caret && highlight_current_line;
	const int left = r_pen.text_left + r_pen.shift;
	if (is_current) {
		// Before the gutters, or it would cover their marks.
		fill(0, left, cache.current_line_color);
	}
	if (r_pen.wrap == 0) {
		_draw_gutters(r_pen);
	}
	if (is_current) {
		const bool has_selection = selected_left < selected_right;
		// Leaves out the selected part, so that the two colours don't mix. Without a selection the
		// first call fills everything and the second gets an empty range.
		fill(left, has_selection ? selected_left : r_pen.text_right, cache.current_line_color);
		fill(has_selection ? selected_right : r_pen.text_right, r_pen.text_right, cache.current_line_color);
	}
	// An empty row has no width to fill, so a strip as wide as a space shows that it is selected.
	if (is_selected && r_pen.begin == r_pen.end && origin >= r_pen.text_left) {
		fill(left, left + r_pen.space_width, cache.selection_color);
	}
	fill(selected_left, selected_right, cache.selection_color);
	if (!r_pen.highlighted.empty()) {
		_draw_occurrences(r_pen);
	}
	// Before the letters, or a block caret would hide the one it stands on.
	_draw_caret(r_pen);
	_draw_characters(r_pen);
	if (r_pen.is_last && r_pen.begin < r_pen.end && r_pen.stop == r_pen.end && is_folded(r_pen.line)) {
		Color color = cache.code_folding_color;
		color.a = 1;
		_draw_icon(cache.folded_eol, r_pen.get_x(r_pen.end) + get_picture_size(cache.folded_eol).x / 2, r_pen, color);
	}
}

// Whole words. The one at the caret is the selection itself.
void TextEdit::_draw_occurrences(const RowPen &p_pen) {
	const String shown = text[p_pen.line].substr(p_pen.begin, p_pen.end - p_pen.begin);
	const int length = p_pen.highlighted.length();
	const auto find = [&](int p_from) {
		return p_from > shown.length() ? -1 : _find_word_in_text(p_pen.highlighted, shown, SEARCH_MATCH_CASE | SEARCH_WHOLE_WORDS, p_from);
	};
	// A whole word can't be followed directly by another, so one more column is skipped. In "a
	// foo" the word is found at 2; the next search would start at 6, past the length of 5, and
	// `find` gives -1.
	for (int at = find(0); at >= 0; at = find(at + length + 1)) {
		const int column = p_pen.begin + at;
		const int left = p_pen.get_x(column);
		const int width = p_pen.get_x(column + length) - left;
		if (width > 0 && !(p_pen.has_caret && column <= cursor.column && cursor.column <= column + length)) {
			draw_rect(Rect2(left, p_pen.top, width, p_pen.height), cache.word_highlighted_color);
		}
	}
}

void TextEdit::_draw_caret(RowPen &r_pen) {
	// The last test is for a row scrolled out to the left as a whole: `first` and `stop` are then
	// both its end, and a caret there would pass the other tests.
	if (!r_pen.has_caret || cursor.column < r_pen.first || cursor.column > r_pen.stop || r_pen.get_x(r_pen.first) < r_pen.text_left) {
		return;
	}
	const float font_height = cache.font->get_height();
	Rect2 rect(r_pen.get_x(cursor.column), r_pen.top + r_pen.letter_offset, CARET_WIDTH, to_pixels(font_height));
	if (overwrite_mode || caret_block_mode) {
		const bool is_on_letter = cursor.column < r_pen.stop && text[r_pen.line][cursor.column] != '\t';
		rect.size.x = is_on_letter ? r_pen.get_x(cursor.column + 1) - rect.position.x : r_pen.space_width;
	}
	if (overwrite_mode) {
		rect.position.y += to_pixels(font_height - 3);
		rect.size.y = caret_block_mode ? BLOCK_CARET_HEIGHT : CARET_WIDTH;
	}
	// Set even when the caret itself is not shown, as the input method is placed by it.
	r_pen.caret_position = rect.position;
	if (r_pen.shows_caret) {
		draw_rect(rect, cache.caret_color);
	}
}

void TextEdit::_draw_characters(const RowPen &p_pen) {
	static const TextEditColors::LineColors NO_COLORS;
	const TextEditColors::LineColors &line_colors = syntax_coloring ? colors.get_line_colors(p_pen.line) : NO_COLORS;
	const TextEditColors::HighlighterInfo *next_color = line_colors.begin();
	const CharType *characters = text[p_pen.line].c_str();
	const int baseline = p_pen.ascent + to_pixels(p_pen.top + p_pen.letter_offset);
	const bool is_caret_over_letter = p_pen.has_caret && p_pen.shows_caret && caret_block_mode && !overwrite_mode;
	Color color = readonly ? cache.font_color_readonly : cache.font_color;
	for (int i = p_pen.first; i < p_pen.stop; ++i) {
		// Needs the entries in order of their columns. The first round also takes those left of
		// the sight: with entries at 0, 4 and 9 and `first` 6, it ends with the colour from 4, and
		// 9 waits for its column.
		for (; next_color != line_colors.end() && next_color->column <= i; ++next_color) {
			color = next_color->color;
			if (readonly) {
				color.a = MIN(color.a, cache.font_color_readonly.a);
			}
		}
		const bool is_selected = p_pen.selected_from <= i && i < p_pen.selected_to;
		const Color shown = is_selected && override_selected_font_color ? cache.font_color_selected
				: is_caret_over_letter && i == cursor.column			? cache.caret_background_color
																		: color;
		const int x = p_pen.get_x(i);
		// Control characters get no letter; a tab may still get its icon below.
		if (characters[i] >= ' ') {
			const CharType next = i + 1 < p_pen.end ? characters[i + 1] : CharType(0);
			p_pen.drawer.draw_char(get_canvas_item(), Point2(x, baseline), characters[i], next, shown);
		}
		if (characters[i] == '\t' && draw_tabs) {
			_draw_icon(cache.tab, x, p_pen, shown);
		} else if (characters[i] == ' ' && draw_spaces) {
			_draw_icon(cache.space, x, p_pen, shown);
		}
	}
}
