/*
 * Paints the tree and scrolls it while something is dragged. A draw notification runs _draw, which
 * renews the theme cache and the scroll bars, then paints the background, the rows and lastly the
 * titles, so that these cover rows scrolled beneath them. A row is split into cell rectangles,
 * which give up room to buttons on the right and to pictures on the left before the text is drawn.
 * Scroll bar handlers and custom draw callbacks may change or free the tree on the way, so methods
 * return false or ask an ObjectGuard before they touch members again.
 */
#include "core/input/input.h"
#include "core/input/input_codes.h"
#include "core/object/object_guard.h"
#include "scene/gui/controls/look.h"
#include "scene/gui/controls/number_text.h"
#include "scene/gui/tree/tree.h"
#include "scene/gui/viewport_gui.h"
#include "scene/tree/scene_tree.h"
#include "scene/viewport/viewport.h"

static Point2i to_pixels(const Vector2 &p_vector) { return Point2i(to_pixels(p_vector.x), to_pixels(p_vector.y)); }
static Rect2 to_rect(const Rect2i &p_rect) { return Rect2(p_rect.position.x, p_rect.position.y, p_rect.size.x, p_rect.size.y); }
// Halves the spare room and rounds down: a height of 16 in a room of 24 that begins at 10 gives
// 14. What is higher than its room sticks out on both sides: 21 in 16 from 10 adds floor(-2.5),
// which gives 7.
static int centre(int p_begin, int p_room, float p_height) { return to_pixels(p_begin + Math::floor((p_room - p_height) * 0.5)); }
// Moves the left edge and leaves the right one in place: x 20 and width 100 cut by 16 become 36
// and 84. A negative width moves the edge outwards, which callers use to take in the gap before a
// column. The width may fall below zero here.
static void cut_left(Rect2i &r_rect, int p_width) {
	r_rect.position.x += p_width;
	r_rect.size.x -= p_width;
}

// Runs on entering the tree, on a theme change and again at the start of _draw. Fetching the
// values is harmless to repeat, but dropping the rows isn't, so that depends on the comparison
// near the end.
void Tree::_refresh_theme_cache() {
	cache.font = get_font("font"_name);
	cache.title_button_font = get_font("title_button_font"_name);
	cache.bg = get_stylebox("bg"_name);
	cache.selected = get_stylebox("selected"_name);
	cache.selected_focus = get_stylebox("selected_focus"_name);
	cache.hover = get_stylebox("hover"_name);
	cache.button_pressed = get_stylebox("button_pressed"_name);
	cache.title_button = get_stylebox("title_button_normal"_name);
	cache.title_button_hover = get_stylebox("title_button_hover"_name);
	cache.title_button_pressed = get_stylebox("title_button_pressed"_name);
	cache.custom_button = get_stylebox("custom_button"_name);
	cache.custom_button_hover = get_stylebox("custom_button_hover"_name);
	cache.custom_button_pressed = get_stylebox("custom_button_pressed"_name);
	cache.item_mode_range_bg = get_stylebox("item_mode_range_bg"_name);
	cache.checked = get_icon("checked"_name);
	cache.unchecked = get_icon("unchecked"_name);
	cache.arrow_collapsed = get_icon("arrow_collapsed"_name);
	cache.arrow = get_icon("arrow"_name);
	cache.select_arrow = get_icon("select_arrow"_name);
	cache.updown = get_icon("updown"_name);
	cache.title_button_color = get_color("title_button_color"_name);
	cache.guide_color = get_color("guide_color"_name);
	cache.drop_position_color = get_color("drop_position_color"_name);
	cache.relationship_line_color = get_color("relationship_line_color"_name);
	cache.custom_button_font_highlight = get_color("custom_button_font_highlight"_name);
	cache.font_color = get_color("font_color"_name);
	cache.font_color_selected = get_color("font_color_selected"_name);
	cache.hseparation = get_constant("hseparation"_name);
	cache.vseparation = get_constant("vseparation"_name);
	cache.item_margin = get_constant("item_margin"_name);
	cache.button_margin = get_constant("button_margin"_name);
	cache.draw_relationship_lines = get_constant("draw_relationship_lines"_name);
	cache.draw_guides = get_constant("draw_guides"_name);
	cache.scroll_border = get_constant("scroll_border"_name);
	cache.scroll_speed = get_constant("scroll_speed"_name);
	cache.item_min_height = get_constant("item_min_height"_name);
	// A missing font counts as -1, which no real height equals, so gaining or losing the font also
	// shows in the comparison below.
	const float step = cache.font.is_valid() ? cache.font->get_height() : -1;
	const std::array<float, 6> measures = { step, float(cache.item_min_height), float(cache.vseparation), float(cache.item_margin),
		get_picture_size(cache.checked).y, get_box_size(cache.custom_button).y };
	// New colours, or boxes of the same size, leave the rows alone. A check picture that grows
	// from 16 to 20 pixels in height differs here and drops them.
	if (measures != row_measures) {
		row_measures = measures;
		_drop_rows(0);
	}
	if (VScrollBar *bar = v_scroll.get()) {
		bar->set_custom_step(step);
	}
	if (HScrollBar *bar = h_scroll.get()) {
		bar->set_custom_step(step);
	}
}

void Tree::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE:
		case NOTIFICATION_THEME_CHANGED: _refresh_theme_cache(); break;
		case NOTIFICATION_DRAG_BEGIN:
			pointer.deferred_select_item = nullptr;
			// With a speed of zero _scroll_by_drag would add nothing to the scroll, so physics
			// frames aren't asked for.
			if (cache.scroll_speed > 0) {
				pointer.drag_scrolling = true;
				set_physics_process_internal(true);
			}
			break;
		case NOTIFICATION_DRAG_END:
			drop_mode_flags = 0;
			pointer.drag_scrolling = false;
			set_physics_process_internal(false);
			update();
			break;
		case NOTIFICATION_INTERNAL_PHYSICS_PROCESS: {
			// Moving a scroll bar tells handlers, who may free the tree during the touch step. The
			// drag step would then read members that are gone.
			const ObjectGuard guard(this);
			if (pointer.touch_dragging && pointer.touch_decelerating) {
				_scroll_by_touch(get_physics_process_delta_time());
			}
			if (guard) {
				_scroll_by_drag(get_physics_process_delta_time());
			}
			break;
		}
		case NOTIFICATION_DRAW: _draw(); break;
		// Nobody tells that the pointer leaves what is hidden, nor that buttons go up when the control has left the tree.
		case NOTIFICATION_VISIBILITY_CHANGED:
			pointer.touch_dragging = false;
			_forget_hovered();
			break;
		case NOTIFICATION_EXIT_TREE:
			_end_range_drag();
			pointer.holds_editor_cell = pointer.touch_dragging = false;
			pointer.press_kind = PRESS_NOTHING;
			_forget_hovered();
			break;
		case NOTIFICATION_RESIZED:
		// Open editors are placed through the tree's global transform, so they have to follow when
		// it moves or changes size.
		case NOTIFICATION_TRANSFORM_CHANGED: _place_editors(); break;
		case NOTIFICATION_MOUSE_EXIT: _forget_hovered(); break;
		case NOTIFICATION_FOCUS_ENTER:
			if (is_inside_tree()) {
				// _press_cell compares this serial with the current one to learn whether the click
				// it handles is also the one that gave the focus.
				pointer.focus_event_id = get_tree()->get_input_event_serial();
			}
			break;
	}
}

// Lets a released touch run out, each axis by itself. The speed loses 1000 a second: at -300 and a
// step of 0.02 seconds the bar moves by -6 and the speed becomes -280. An axis has stopped when
// its speed is used up or its target lies outside the bar's range, and the touch ends once both
// have stopped in the same step.
void Tree::_scroll_by_touch(float p_delta) {
	constexpr float BRAKE = 1000;
	bool all_stopped = true;
	const ObjectGuard guard(this);
	for (int i = 0; i < 2; ++i) {
		float &speed = pointer.touch_speed[i];
		const float left = ABS(speed) - BRAKE * p_delta;
		bool stopped = left < 0;
		if (Range *bar = _get_bar(i)) {
			const double target = bar->get_value() + speed * p_delta;
			const double end = bar->get_max() - bar->get_page();
			stopped |= target < 0 || target > end;
			if (bar->is_visible_in_tree()) {
				bar->set_value(MIN(MAX(target, 0.0), end));
			}
			// `speed` refers to a member, so it must not be written once a handler of the bar has
			// freed the tree.
			if (!guard) {
				return;
			}
		}
		speed = speed < 0 ? -left : left;
		all_stopped &= stopped;
	}
	if (all_stopped) {
		_end_touch();
	}
}

// Scrolls while the dragging mouse is near an edge, the faster the further it goes outwards. With
// a border of 20, a speed of 12 and 0.02 seconds, a mouse at 5 has a reach of -15 and scrolls by
// -3.6; at -5 the reach is -25 and the scroll -6. Further outside than the border nothing moves.
void Tree::_scroll_by_drag(float p_delta) {
	if (!pointer.drag_scrolling || pointer.press_kind == PRESS_BUTTON || !holds_mouse_focus()) {
		return;
	}
	const Point2 mouse = get_local_mouse_position();
	const float border = cache.scroll_border;
	if (!Rect2(Point2(), get_size()).grow(border).has_point(mouse)) {
		return;
	}
	Vector2 target = get_scroll();
	for (int i = 0; i < 2; ++i) {
		const float to_begin = ABS(mouse[i]);
		// The nearer edge wins, so in a control narrower than two borders the mouse isn't drawn
		// both ways.
		const float to_end = ABS(mouse[i] - get_size()[i]);
		const float reach = to_end > to_begin && border > to_begin ? mouse[i] - border
				: border > to_end								   ? mouse[i] - (get_size()[i] - border)
																   : 0;
		target[i] += reach * cache.scroll_speed * p_delta;
	}
	// Setting the horizontal bar may free the tree, and `v_scroll` with it, so the vertical one is
	// copied to the stack first.
	const ChildPart<VScrollBar> vertical = v_scroll;
	h_scroll.call<&HScrollBar::set_value>(target.x);
	vertical.call<&VScrollBar::set_value>(target.y);
}

// Compares with the position stored when the editors were opened or last moved, so a notification
// that leaves them where they are causes no calls. Without an open editor, or with one of the two
// gone, there is nothing to place.
void Tree::_place_editors() {
	const LineEdit *text = text_editor.get();
	if (!editor_item || !text || !value_editor.get()) {
		return;
	}
	const Point2 position = _get_editor_position(*text, _get_editor_rect(editor_item, editor_column));
	if (position != editor_position) {
		editor_position = position;
		// The slider goes below the text field as it appears on screen: a height of 24 at a scale
		// of 1.5 puts it 36 lower.
		const Point2 below = position + Point2(0, to_pixels(text->get_size().y * text->get_scale().y));
		const ChildPart<HSlider> slider = value_editor;
		text_editor.call<&Control::set_position>(position, false);
		slider.call<&Control::set_position>(below, false);
	}
}

void Tree::_draw() {
	const ObjectGuard guard(this);
	_refresh_theme_cache();
	update_scroll_bars();
	if (!guard) {
		return;
	}
	const Rect2 whole(Point2(), get_size());
	draw_box(cache.bg, this, whole);
	if (has_focus()) {
		// The focus box may reach beyond the control, so clipping is suspended for this box and
		// resumed before the rows are drawn.
		VisualServer::get_singleton()->canvas_item_add_clip_ignore(get_canvas_item(), true);
		draw_box(get_stylebox("bg_focus"_name), this, whole);
		VisualServer::get_singleton()->canvas_item_add_clip_ignore(get_canvas_item(), false);
	}
	const int titles = _get_title_button_height();
	if (root && cache.font.is_valid()) {
		// The shift leads from row coordinates to the control's. With content from 4, titles 24
		// high and a scroll of 100 it is -72, so a row at 100 is drawn at 28, right below the
		// titles. The parts are turned into whole pixels one by one, as _get_editor_rect does too,
		// so that an editor lies exactly on its cell.
		_draw_rows(to_pixels(_get_content_begin()) + Point2i(0, titles) - to_pixels(scroll_offset));
		if (!guard) {
			return;
		}
	}
	if (column_titles_visible) {
		_draw_titles(titles);
	}
}

// Titles follow the horizontal scroll but not the vertical one. `x` adds up widths without the
// scroll, which is subtracted just for the rectangle.
void Tree::_draw_titles(int p_height) {
	int x = to_pixels(get_box_margin(cache.bg, MARGIN_LEFT));
	const Ref<Font> font = cache.title_button_font;
	for (int i = 0; i < columns.size(); ++i) {
		const Ref<StyleBox> box = pointer.press_kind == PRESS_TITLE && pointer.pressed_title == i ? cache.title_button_pressed
				: pointer.hovered_title == i													  ? cache.title_button_hover
																								  : cache.title_button;
		const int width = get_column_width(i);
		const Rect2 rect(x - scroll_offset.x, get_box_margin(cache.bg, MARGIN_TOP), width, p_height);
		draw_box(box, this, rect);
		x += width;
		if (font.is_valid()) {
			// Text is drawn from its baseline: a font 20 high with an ascent of 15 in a title 30
			// high gets 15 + 5 = 20.
			const int baseline = to_pixels(font->get_ascent() + (p_height - font->get_height()) * 0.5f);
			const int left = box.is_valid() ? to_pixels(box->get_offset().x) : 0;
			font->draw_halign(get_canvas_item(), rect.position + Point2(left, baseline), HALIGN_CENTER,
					to_pixels(width - get_box_size(box).x), std::as_const(columns)[i].title, cache.title_button_color);
		}
	}
}

void Tree::_draw_rows(const Point2i &p_shift) {
	const int bottom = to_pixels(get_size().y);
	const uint32_t count = _count_rows();
	// Looks up the row at the control's upper edge, which is where the shift gives zero. If there
	// is none, `first` becomes the count, so the main loop is skipped and the custom rows are
	// still called.
	const Row *top = _find_row(-p_shift.y);
	const uint32_t first = top ? uint32_t(top - rows.begin()) : count;
	if (!_draw_custom_rows(0, first, p_shift)) {
		return;
	}
	uint32_t at = first;
	const TreeItem *last = nullptr;
	// Callbacks may fold items and change heights.
	for (; at < _count_rows() && rows[at].y + p_shift.y < bottom; ++at) {
		// Pictures may have got another size.
		_update_row(rows[at].item);
		_count_rows();
		// A copy, because a callback in _draw_row may have the row list rebuilt while the position
		// is still needed for the arrow.
		const Row row = rows[at];
		TreeItem *item = row.item;
		last = item;
		if (_is_hidden(item)) {
			continue;
		}
		_draw_relationship(item, p_shift);
		if (!_draw_row(row, p_shift, true)) {
			return;
		}
		if (item->children && !item->disable_folding && !hide_folding) {
			const Ref<Texture> &picture = item->collapsed ? cache.arrow_collapsed : cache.arrow;
			draw_picture(picture, this,
					Point2(row.x + p_shift.x, row.y + p_shift.y + (row.height - to_pixels(get_picture_size(picture).y)) / 2));
		}
	}
	// Lines that begin in sight.
	for (; last; last = last->parent) {
		// The next sibling of the last row, or of one of its ancestors, comes after the rows drawn
		// so far. Its vertical line starts at the sibling before it and may therefore cross the
		// visible part, although its own row doesn't.
		if (last->next) {
			_draw_relationship(last->next, p_shift);
		}
	}
	// Their "__focus_rect" follows them out of sight, too.
	for (TreeItem *item : { selected_item, editor_item }) {
		// Rows from `first` up to `at` have been handled above, and custom ones are left to
		// _draw_custom_rows, which would otherwise call their callbacks twice.
		if (item && _is_measured(item) && !_is_hidden(item) && (item->row < first || item->row >= at) && !rows[item->row].is_custom) {
			_draw_row(Row(rows[item->row]), p_shift, false);
		}
	}
	_draw_custom_rows(at, UINT32_MAX, p_shift);
}

bool Tree::_draw_custom_rows(uint32_t p_from, uint32_t p_to, const Point2i &p_shift) {
	// `custom_rows` has to be sorted by row index for this search. The range excludes its end:
	// with 2, 7 and 30 in the list, 0 to 7 calls row 2 and 20 to UINT32_MAX calls row 30. Indices
	// and rows are read anew in each round, and a false from _draw_row ends the loop at once.
	uint32_t i = uint32_t(std::lower_bound(custom_rows.begin(), custom_rows.end(), p_from) - custom_rows.begin());
	for (; i < custom_rows.size() && custom_rows[i] < p_to; ++i) {
		const Row row = rows[custom_rows[i]];
		if (!_is_hidden(row.item) && !_draw_row(row, p_shift, false)) {
			return false;
		}
	}
	return true;
}

// To the parent, and up to where the line of the child before ends.
void Tree::_draw_relationship(const TreeItem *p_item, const Point2i &p_shift) {
	const TreeItem *parent = p_item->parent;
	if (cache.draw_relationship_lines <= 0 || !parent || _is_hidden(parent) || !_is_measured(p_item)) {
		return;
	}
	const Row &row = rows[p_item->row];
	const Row &above = rows[parent->row];
	const int middle = above.height / 2;
	const int margin = parent->disable_folding || hide_folding ? cache.hseparation : cache.item_margin;
	const int arrow = to_pixels(get_picture_size(cache.arrow).x);
	const float y = row.y + middle + p_shift.y;
	// A first child's line begins at the lower end of the parent's row, a later one's at the
	// middle of the sibling before. With rows 20 high and the parent at 0, the child at 20 gets a
	// line from 20 to 30 and the one at 40 a line from 30 to 50, so the pieces join.
	const float begin = (p_item->prev ? rows[p_item->prev->row].y + middle : above.get_end()) + p_shift.y;
	// An item with children has its own arrow here, so the horizontal line ends before it.
	const float x = row.x + margin + p_shift.x - (p_item->children ? arrow : 0);
	const float parent_x = row.x - cache.item_margin + margin - arrow / 2 + p_shift.x;
	if (y + 1 >= 0 && begin <= get_size().y) {
		draw_line(Point2(x, y), Point2(parent_x, y), cache.relationship_line_color);
		draw_line(Point2(parent_x, y), Point2(parent_x, begin), cache.relationship_line_color);
	}
}

// Walks the columns from left to right and passes on false as soon as a cell reports that the tree
// has changed or is gone. For a row out of sight it visits just the cells that may need a
// "__focus_rect" or a callback; the others merely add their width.
bool Tree::_draw_row(const Row &p_row, const Point2i &p_shift, bool p_visible) {
	TreeItem *const item = p_row.item;
	int x = 0;
	for (int i = 0; i < columns.size(); ++i) {
		// Kept because _get_cell_rect moves `i` on to the last vacant column that the cell covers,
		// while the contents still belong to this one.
		const int column = i;
		const TreeItem::Cell &cell = std::as_const(item->cells)[i];
		if (!p_visible && !cell.selected && cell.mode != TreeItem::CELL_MODE_CUSTOM && select_mode != SELECT_ROW) {
			x += get_column_width(i);
			continue;
		}
		Rect2i rect = _get_cell_rect(p_row, x, i);
		// Taken before the shift, since `x` counts from where the rows begin. With columns 100
		// wide and an indent of 20 the first cell is 80 wide and `x` becomes 100; if it covers the
		// next column, it is 180 wide and `x` becomes 200.
		x = rect.position.x + rect.size.x;
		if (column == 0 && rect.size.x == 0) {
			continue;
		}
		rect.position += p_shift;
		// The width is handed over as the result too, so what remains of `rect` is the room left
		// of the buttons. _draw_buttons reads just the position through `p_rect`, so the shared
		// width does no harm.
		_draw_buttons(p_row, column, rect, p_visible, rect.size.x);
		Rect2i box = rect;
		if (column > 0) {
			cut_left(box, -cache.hseparation);
		}
		if (!_draw_cell(p_row, column, rect, box, p_visible)) {
			return false;
		}
	}
	return true;
}

// From where the rows begin, `p_begin` being where the column does. The cell reaches over vacant ones; `r_column` becomes the last of them.
Rect2i Tree::_get_cell_rect(const Row &p_row, int p_begin, int &r_column) const {
	const TreeItem *item = p_row.item;
	const bool is_expanding = item->cells[r_column].expand_right;
	int indent = cache.hseparation;
	if (r_column == 0) {
		indent = p_row.x + (item->disable_folding || hide_folding ? cache.hseparation : cache.item_margin);
	}
	int width = get_column_width(r_column) - indent;
	// The indent leaves nothing of the column. At 30 wide and an indent of 40 the width is -10,
	// and 40 - 10 gives 30, the column's end, so that _draw_row goes on at the right place.
	if (r_column == 0 && width <= 0) {
		return Rect2i(indent + width, p_row.y, 0, p_row.height);
	}
	while (is_expanding && r_column + 1 < columns.size() && item->cells[r_column + 1].is_vacant()) {
		width += get_column_width(++r_column);
	}
	return Rect2i(p_begin + indent, p_row.y, width, p_row.height);
}

// Leaves the part that belongs to the text. With a check picture of 16, a separation of 4 and an
// icon of 16, a box at 50 with a width of 100 becomes 86 and 64. A cell without text keeps its
// whole box, pictures included.
Rect2i Tree::_cut_pictures(const TreeItem::Cell &p_cell, Rect2i p_box) const {
	if (p_cell.text.empty()) {
		return p_box;
	}
	if (p_cell.mode == TreeItem::CELL_MODE_CHECK) {
		cut_left(p_box, to_pixels(get_picture_size(cache.checked).x) + cache.hseparation);
	}
	cut_left(p_box, p_cell.get_shown_icon_size().x);
	return p_box;
}

// Of the cell's text, in the control, once the cursor's row has scrolled into view. Empty for what is folded away.
Rect2 Tree::_get_editor_rect(const TreeItem *p_item, int p_column) const {
	get_item_offset(p_item);
	if (!_is_measured(p_item) || p_column >= columns.size()) {
		return Rect2();
	}
	const Row &row = rows[p_item->row];
	int last_column = p_column;
	Rect2i rect = _get_cell_rect(row, _get_columns_width(p_column), last_column);
	// Only tells what they leave.
	_draw_buttons(row, p_column, rect, false, rect.size.x);
	if (p_column > 0) {
		cut_left(rect, -cache.hseparation);
	}
	const Vector2 scroll = p_item == selected_item ? _get_cursor_scroll() : get_scroll();
	rect.position += to_pixels(_get_content_begin()) + Point2i(0, _get_title_button_height()) - to_pixels(scroll);
	return to_rect(_cut_pictures(p_item->cells[p_column], rect));
}

// Goes from the last button to the first, since they are lined up from the right end. With a width
// of 200, pictures of 16, a frame of 4 and a margin of 2, the last lies at 180 and the one before
// at 158, leaving 156. When invisible it paints nothing but reduces `r_width` alike, which
// _get_editor_rect relies on.
void Tree::_draw_buttons(const Row &p_row, int p_column, const Rect2i &p_rect, bool p_visible, int &r_width) const {
	const Vector<TreeItem::Cell::Button> &buttons = std::as_const(p_row.item->cells)[p_column].buttons;
	const Size2 frame = get_box_size(cache.button_pressed);
	for (int i = buttons.size() - 1; i >= 0; --i) {
		const TreeItem::Cell::Button &button = buttons[i];
		const Size2 picture = button.texture->get_size();
		const Size2 size(picture.x + frame.x, MAX(float(p_row.height), picture.y + frame.y));
		const Point2 place(to_pixels(p_rect.position.x + r_width - size.x), p_rect.position.y);
		if (p_visible) {
			if (pointer.press_kind == PRESS_BUTTON && pointer.button_item == p_row.item && pointer.button_column == p_column &&
					pointer.button_index == i && !button.disabled) {
				draw_box(cache.button_pressed, this, Rect2(place, size));
			}
			const Point2 offset = cache.button_pressed.is_valid() ? cache.button_pressed->get_offset() : Point2();
			button.texture->draw(get_canvas_item(), Point2(place.x + to_pixels(offset.x), centre(int(place.y), p_row.height, picture.y)),
					Color(1, 1, 1, button.disabled ? 0.5f : 1));
		}
		r_width = to_pixels(r_width - cache.button_margin - size.x);
	}
}

void Tree::_draw_selection(TreeItem *p_item, int p_column, const Rect2i &p_rect, const Rect2i &p_box, bool p_visible) {
	const TreeItem::Cell &cell = std::as_const(p_item->cells)[p_column];
	const Ref<StyleBox> &look = has_focus() ? cache.selected_focus : cache.selected;
	const int check_width = cell.mode == TreeItem::CELL_MODE_CHECK ? to_pixels(get_picture_size(cache.checked).x) + cache.hseparation : 0;
	const int icon_width = cell.get_shown_icon_size().x;
	// In row mode one box spans the control's whole width. It is painted with the first column, so
	// the cells to the right come on top of it.
	if (p_visible && p_column == 0 && cell.selected && select_mode == SELECT_ROW) {
		draw_box(look, this,
				Rect2(to_pixels(get_box_margin(cache.bg, MARGIN_LEFT)), p_rect.position.y,
						to_pixels(get_size().x - get_box_size(cache.bg).x), p_rect.size.y));
	}
	if (cell.selected || (select_mode == SELECT_ROW && p_item == selected_item)) {
		const Rect2i box = _cut_pictures(cell, p_box);
		// Stored for rows out of sight too, in the control's coordinates, so it has to be renewed
		// whenever scrolling moves the row.
		p_item->set_meta("__focus_rect", to_rect(box));
		if (cell.selected && p_visible) {
			draw_box(look, this, to_rect(box));
		}
	}
	if (p_visible && p_item == pointer.hovered_item && !cell.selected) {
		Rect2i box = p_box;
		cut_left(box, check_width + icon_width);
		if (check_width > 0) {
			box.size.y = MAX(box.size.y, cache.item_min_height + cache.vseparation);
		}
		draw_box(cache.hover, this, to_rect(box));
	}
}

// A negative section marks the upper edge, a positive one the lower edge, and zero meets both
// outer conditions as well as the middle one, which makes a full frame.
void Tree::_draw_drop_marks(const Rect2 &p_rect) const {
	const auto mark = [this](float p_x, float p_y, float p_width, float p_height) {
		VisualServer::get_singleton()->canvas_item_add_rect(
				get_canvas_item(), Rect2(p_x, p_y, p_width, p_height), cache.drop_position_color);
	};
	const Point2 begin = p_rect.position;
	const Point2 end = begin + p_rect.size;
	if (pointer.drop_target_section <= 0) {
		mark(begin.x, begin.y, p_rect.size.x, 1);
	}
	if (pointer.drop_target_section == 0) {
		mark(begin.x, begin.y, 1, p_rect.size.y);
		mark(end.x - 1, begin.y, 1, p_rect.size.y);
	}
	if (pointer.drop_target_section >= 0) {
		mark(begin.x, end.y, p_rect.size.x, 1);
	}
}

// A cell with text is a choice among options parted by commas; one without shows its number. For
// "Low,High:5,Max" the values are 0, 5 and 2, so a value of 5 shows "High" and one of 3 shows
// "(Other)". Options that can't be edited get just the background.
void Tree::_draw_range(const TreeItem::Cell &p_cell, const Rect2i &p_rect, const Rect2i &p_box, const Color &p_color) const {
	draw_box(cache.item_mode_range_bg, this, Rect2(p_box.position.x + 1, p_box.position.y + 1, p_box.size.x - 2, p_box.size.y - 2));
	const bool has_options = !p_cell.text.empty();
	String label;
	if (!has_options) {
		label = get_number_text(p_cell.val, p_cell.step);
	} else if (p_cell.editable) {
		label = tr("(Other)");
		const Vector<String> options = p_cell.text.split(",");
		for (int i = 0; i < options.size(); ++i) {
			if (get_option_value(options[i], i) == to_pixels(p_cell.val)) {
				label = options[i].get_slicec(':', 0);
				break;
			}
		}
	} else {
		return;
	}
	const Ref<Texture> &arrow = has_options ? cache.select_arrow : cache.updown;
	const Size2 size = get_picture_size(arrow);
	const int baseline = to_pixels(centre(p_rect.position.y, p_rect.size.y, cache.font->get_height()) + cache.font->get_ascent());
	// The font is used untested, since _draw goes on to the rows only with a valid one.
	cache.font->draw(get_canvas_item(), Point2(p_rect.position.x, baseline), label, p_color, MAX(to_pixels(p_rect.size.x - size.x), 0));
	if (p_cell.editable) {
		draw_picture(arrow, this, Point2(p_rect.position.x + p_rect.size.x - size.x, centre(p_rect.position.y, p_rect.size.y, size.y)));
	}
}

// Paints in layers: guide, selection, the cell's own background, drop marks, the custom callback,
// then the contents. The order matters, as a filled background covers the selection below it.
// False means that the callback has freed or changed the tree, and the caller must not go on with
// its rows.
bool Tree::_draw_cell(const Row &p_row, int p_column, Rect2i p_rect, const Rect2i &p_box, bool p_visible) {
	TreeItem *const item = p_row.item;
	if (p_visible && cache.draw_guides) {
		const Rect2 box = to_rect(p_box);
		draw_line(box.position + Point2(0, box.size.y), box.position + box.size, cache.guide_color);
	}
	_draw_selection(item, p_column, p_rect, p_box, p_visible);
	// A copy: callbacks may change the cell.
	const TreeItem::Cell cell = std::as_const(item->cells)[p_column];
	if (p_visible && cell.custom_bg_color) {
		Rect2 box = to_rect(p_box);
		if (p_column == 0) {
			const float begin = to_pixels(_get_content_begin().x);
			// Stretches the box to the left over the indent while its right edge stays: x 40 and
			// width 60 with content from 4 become 4 and 96. The width has to be computed first, as
			// it needs the old position.
			box.size.x += box.position.x - begin;
			box.position.x = begin;
		} else {
			box.position.x -= cache.hseparation;
			box.size.x += cache.hseparation;
		}
		draw_rect(box, cell.bg_color, !cell.custom_bg_outline);
	}
	if (p_visible && drop_mode_flags && item == pointer.drop_target_item) {
		_draw_drop_marks(to_rect(p_box));
	}
	if (cell.mode == TreeItem::CELL_MODE_CUSTOM) {
		if (Object *drawer = ObjectDB::get_instance(cell.custom_draw_obj)) {
			// Kept outside the tree, because after the call `this` may be gone. The lookup below
			// therefore comes before `changes`, which is a member and may be read only if the tree
			// still exists.
			const ObjectID id = get_instance_id();
			const uint32_t before = changes;
			drawer->call(cell.custom_draw_callback, item, to_rect(p_rect));
			if (!ObjectDB::get_instance(id) || changes != before) {
				return false;
			}
		}
	}
	// Out of sight just the focus rectangle and the callback count; from here on there is nothing
	// but painting.
	if (!p_visible) {
		return true;
	}
	Color color = cell.custom_color ? cell.color : cell.selected ? cache.font_color_selected : cache.font_color;
	switch (cell.mode) {
		case TreeItem::CELL_MODE_STRING: draw_item_rect(cell, p_rect, color, cell.icon_color); break;
		case TreeItem::CELL_MODE_CHECK: {
			const Size2 size = get_picture_size(cache.checked);
			draw_picture(cell.checked ? cache.checked : cache.unchecked, this,
					Point2(p_rect.position.x, centre(p_rect.position.y, p_rect.size.y, size.y)));
			cut_left(p_rect, to_pixels(size.x) + cache.hseparation);
			draw_item_rect(cell, p_rect, color, cell.icon_color);
			break;
		}
		case TreeItem::CELL_MODE_RANGE: _draw_range(cell, p_rect, p_box, color); break;
		case TreeItem::CELL_MODE_ICON:
			if (cell.icon.is_valid()) {
				const Size2i size = cell.get_shown_icon_size();
				const Point2i place = p_rect.position + Point2i((p_rect.size.x - size.x) / 2, (p_rect.size.y - size.y) / 2);
				cell.draw_icon(get_canvas_item(), Point2(place.x, place.y), Size2(size.x, size.y), cell.icon_color);
			}
			break;
		case TreeItem::CELL_MODE_CUSTOM: {
			if (!cell.editable) {
				draw_item_rect(cell, p_rect, color, cell.icon_color);
				break;
			}
			const Size2 arrow = get_picture_size(cache.select_arrow);
			const Point2 place(p_rect.position.x + p_rect.size.x - to_pixels(arrow.x), centre(p_rect.position.y, p_rect.size.y, arrow.y));
			p_rect.size.x -= to_pixels(arrow.x);
			if (cell.custom_button) {
				const bool is_hovered = item == pointer.hovered_item && p_column == pointer.hovered_column;
				// The held look needs the mouse over this cell as well as the button down, so a
				// press that wanders off shows the normal look again.
				const bool is_held = is_hovered && Input::get_singleton()->is_mouse_button_pressed(BUTTON_LEFT);
				draw_box(is_held			 ? cache.custom_button_pressed
								: is_hovered ? cache.custom_button_hover
											 : cache.custom_button,
						this, to_rect(p_rect));
				if (is_hovered && !is_held) {
					color = cache.custom_button_font_highlight;
				}
				if (cache.custom_button.is_valid()) {
					// Moves the contents inside the frame of the button, which has just been
					// painted over the full rectangle.
					p_rect.position += to_pixels(cache.custom_button->get_offset());
					p_rect.size -= to_pixels(cache.custom_button->get_minimum_size());
				}
			}
			draw_item_rect(cell, p_rect, color, cell.icon_color);
			draw_picture(cache.select_arrow, this, place);
			break;
		}
	}
	return true;
}

void Tree::draw_item_rect(const TreeItem::Cell &p_cell, Rect2i p_rect, const Color &p_color, const Color &p_icon_color) const {
	FAIL_IF(cache.font.is_null());
	const String &text = translation && !p_cell.x_label.empty() ? p_cell.x_label : p_cell.text;
	const Size2i icon = p_cell.get_shown_icon_size();
	const int icon_width = p_cell.icon.is_valid() ? icon.x + cache.hseparation : 0;
	// What icon and text leave free: 200 wide with 20 for the icon and 80 for the text leaves 100,
	// so centred contents move by 50 and right-aligned ones by 100. If nothing is left, they start
	// at the left and the text is cut there.
	const int room = p_rect.size.x - to_pixels(icon_width + cache.font->get_string_size(text).x);
	if (room > 0 && p_cell.text_align != TreeItem::ALIGN_LEFT) {
		p_rect.position.x += p_cell.text_align == TreeItem::ALIGN_CENTER ? room / 2 : room;
	}
	if (p_cell.icon.is_valid()) {
		p_cell.draw_icon(get_canvas_item(), Point2(p_rect.position.x, centre(p_rect.position.y, p_rect.size.y, icon.y)),
				Size2(icon.x, icon.y), p_icon_color);
		cut_left(p_rect, icon_width);
	}
	const int baseline = to_pixels(centre(p_rect.position.y, p_rect.size.y, cache.font->get_height()) + cache.font->get_ascent());
	// A negative width would mean no limit.
	cache.font->draw(get_canvas_item(), Point2(p_rect.position.x, baseline), text, p_color, MAX(p_rect.size.x, 0));
}

void TreeItem::Cell::draw_icon(const RID &p_canvas_item, const Point2 &p_position, const Size2 &p_size, const Color &p_modulate) const {
	if (icon.is_null()) {
		return;
	}
	// A size of zero stands for the texture's own size, and an empty region below for the whole
	// texture.
	const Size2i size = ::to_pixels(p_size == Size2() ? icon->get_size() : p_size);
	const Rect2 source = icon_region == Rect2i() ? Rect2(Point2(), icon->get_size()) : to_rect(icon_region);
	icon->draw_rect_region(p_canvas_item, Rect2(p_position, Size2(size.x, size.y)), source, p_modulate);
}
