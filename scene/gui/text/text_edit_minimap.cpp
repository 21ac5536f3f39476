/*
 * Draws a narrow map of the text and turns presses and drags on it into scrolling. Drawing and hit
 * testing both start from _get_minimap_top, so a point on the map leads back to the line drawn
 * there. A press on the marker stores the bar's ratio and the pointer's height, from which
 * _minimap_drag works out each new position; a press elsewhere on the map scrolls to the pressed
 * row.
 */
#include "core/object/object_guard.h"
#include "scene/gui/controls/look.h"
#include "scene/gui/text/text_edit.h"

// In pixels: a letter, and from row to row.
static constexpr int LETTER_WIDTH = 1;
static constexpr int LETTER_HEIGHT = 2;
static constexpr int ROW_PITCH = LETTER_HEIGHT + 1;
// Added to the letter that a tab is.
static constexpr int TAB_WIDTH = 4 * LETTER_WIDTH;
static constexpr int LEFT_GAP = 2;
static constexpr float LETTER_ALPHA = 0.6f;

// Of the part that stands for the view.
int TextEdit::_get_marker_height() const {
	return (get_visible_row_count() + (smooth_scrolling ? 1 : 0) + text.get_line_wrap_amount(first_visible_line())) * ROW_PITCH;
}

// Returns the first row that the map shows. A text that is longer than the map moves through it while the view moves down the text.
int TextEdit::_get_minimap_top(int &r_marker_y) const {
	const int rows = text_area_height() / ROW_PITCH;
	const int marker_height = _get_marker_height();
	const double row_count = text.get_row_count() + visible_rows_fraction();
	const int top = text.get_row_of_line(first_visible_line());
	// With 200 rows, 20 in view, a fraction of 1 and a map of 300 pixels, the marker is 60 high
	// and travel is 201 - 20 - 1 = 180. At top row 90 the marker stands at 90 * 240 / 180 = 120,
	// which is 40 map rows down, so the map begins with row 50.
	const double travel = MAX(double(rows), row_count) - marker_height / ROW_PITCH - 1;
	r_marker_y = travel > 0 ? to_pixels(Math::round(top * double(text_area_height() - marker_height)) / travel) : 0;
	if (rows >= row_count) {
		return 0;
	}
	const int first = MAX(top - r_marker_y / ROW_PITCH, 0);
	return first > 0 && smooth_scrolling ? first - 1 : first;
}

void TextEdit::_draw_minimap(int p_text_right) {
	int marker_y;
	int wrap;
	int line = text.find_line_at_row(_get_minimap_top(marker_y), wrap);
	const int left = p_text_right + LEFT_GAP;
	const int right = p_text_right + geometry.minimap_reserved;
	const float shade = cache.background_color.get_v() < 0.5f ? 1 : 0;
	draw_rect(Rect2(left, marker_y, geometry.minimap_reserved, _get_marker_height()), Color(shade, shade, shade, 0.1f));

	const int caret_wrap = get_line_wrap_index_at_col(cursor.line, cursor.column);
	const int height = text_area_height();
	// Only the first line can begin at a later wrapped row; the loop step sets wrap back to 0, for
	// hidden lines too.
	for (int y = 0; line < text.size() && y < height; ++line, wrap = 0) {
		if (text.is_hidden(line)) {
			continue;
		}
		const LocalVector<int> ends = text.get_row_ends(line);
		for (; wrap < int(ends.size()) && y < height; ++wrap, y += ROW_PITCH) {
			if (highlight_current_line && line == cursor.line && wrap == caret_wrap) {
				draw_rect(Rect2(left, y, geometry.minimap_reserved, LETTER_HEIGHT), cache.current_line_color);
			}
			const int begin = wrap > 0 ? ends[uint32_t(wrap - 1)] : 0;
			const int level = wrap > 0 ? text.get_indent_level(line) : 0;
			// An indent as wide as the wrap width is dropped, so the row starts at the left edge.
			const int indent = level < text.get_wrap_width() ? level * LETTER_WIDTH : 0;
			_draw_minimap_row(line, begin, ends[uint32_t(wrap)], left + indent, right, y);
		}
	}
}

// A rectangle for each run of letters in one colour.
void TextEdit::_draw_minimap_row(int p_line, int p_begin, int p_end, int p_left, int p_right, int p_y) {
	static const TextEditColors::LineColors NO_COLORS;
	const TextEditColors::LineColors &line_colors = syntax_coloring ? colors.get_line_colors(p_line) : NO_COLORS;
	const TextEditColors::HighlighterInfo *next_color = line_colors.begin();
	const CharType *characters = text[p_line].c_str();
	Color color = readonly ? cache.font_color_readonly : cache.font_color;
	int x = p_left;
	int run_begin = x;
	const auto end_run = [&] {
		if (run_begin < x) {
			Color shown = color;
			shown.a = (readonly ? cache.font_color_readonly.a : color.a) * LETTER_ALPHA;
			draw_rect(Rect2(run_begin, p_y, x - run_begin, LETTER_HEIGHT), shown);
		}
		run_begin = x;
	};
	for (int i = p_begin; i < p_end && x < p_right; ++i) {
		// Catches up with every colour that starts at or before this character. A wrapped row that
		// begins in mid-line thus gets the colour set further left, and the empty runs on the way
		// draw nothing.
		for (; next_color != line_colors.end() && next_color->column <= i; ++next_color) {
			end_run();
			color = next_color->color;
		}
		const bool is_tab = characters[i] == '\t';
		if (is_tab || characters[i] == ' ') {
			end_run();
			// Blanks leave a gap: 1 pixel for a space, 1 + 4 = 5 for a tab.
			run_begin = x + LETTER_WIDTH + (is_tab ? TAB_WIDTH : 0);
			x = run_begin;
		} else {
			x += LETTER_WIDTH;
		}
	}
	end_run();
}

int TextEdit::minimap_point_to_line(const Point2 &p_point) const {
	const double rows = (p_point.y - get_box_margin(cache.normal, MARGIN_TOP)) / ROW_PITCH + get_v_scroll_fraction();
	int marker_y;
	int wrap;
	return text.find_line_at_row(_get_minimap_top(marker_y) + int(Math::floor(rows)), wrap);
}

// On the part that is shown it takes hold of the view, elsewhere it brings the view there.
void TextEdit::minimap_press() {
	const Point2 point = get_local_mouse_position();
	if (!minimap_dragging && !_is_over_minimap(point.x)) {
		minimap_click_scrolling = false;
		return;
	}
	minimap_click_scrolling = true;
	minimap_dragging = true;
	const int row = text.get_row_of_line(minimap_point_to_line(point));
	const int top = _get_top_row();
	const int visible = get_visible_row_count();
	// The last visible row counts as outside the marker, unless the text ends there.
	if (row >= top && (row < top + visible - 1 || row >= text.get_row_count() - 1)) {
		minimap_grabbed = true;
		minimap_grab_ratio = v_scroll.call<&VScrollBar::get_as_ratio>();
		minimap_grab_y = point.y;
		return;
	}
	// Puts the pressed row near the middle: with 20 rows in view, row 100 and the view at 10, the
	// distance is 100 - 9 - 10 = 81.
	_scroll_rows(row - MAX(visible / 2 - 1, 0) - get_v_scroll());
}

void TextEdit::_minimap_drag() {
	VScrollBar *bar = v_scroll.get();
	// Without a bar the height is 0, which also keeps the code below from using a null bar. A map
	// of 300 pixels that is full turns a drag of 30 pixels into a tenth of the ratio.
	const int height = MIN(text_area_height(), bar ? to_pixels(bar->get_max() * ROW_PITCH) : 0);
	if (height > 0) {
		bar->set_as_ratio(minimap_grab_ratio + (get_local_mouse_position().y - minimap_grab_y) / height);
	}
}
