/*
 * Lays out the rows of a `Tree` lazily and answers questions about positions from them.
 * `_measure_next_row` walks the items from the root and appends to `rows`, with `custom_rows` and
 * `all_rows_measured` kept in step; lookups by height or by item measure as far as they must,
 * while the content size needs the whole tree. When an item's height changes, the rows from it
 * onward are dropped and measured again on demand. Mouse positions pass through `_to_rows`, which
 * takes off the titles and adds the scroll, before `find_item_at` picks row and column. The scroll
 * bars get their range from the same measurements, and as their handlers may free the tree, guards
 * are checked before members are used again.
 */
#include "core/object/object_guard.h"
#include "scene/gui/controls/look.h"
#include "scene/gui/tree/tree.h"

// A hidden item still gets a row, but with height 0, so the next row starts at the same y and a
// lookup by y passes over it. The separation added here comes on top of the one in
// `compute_item_height`: with a minimum of 24 and a separation of 4, a plain row with a small font
// is 16 + 4 + 4 = 24 high.
Tree::Row Tree::_measure_row(TreeItem *p_item, int p_x, int p_y) const {
	Row row = { p_item, p_x, p_y, _is_hidden(p_item) ? 0 : compute_item_height(p_item) + cache.vseparation, false };
	for (const TreeItem::Cell &cell : std::as_const(p_item->cells)) {
		row.is_custom |= cell.mode == TreeItem::CELL_MODE_CUSTOM;
	}
	return row;
}

// Needs no state besides the last row: item, indent and end are enough to go on from there. That
// is why dropping the tail of `rows` suffices to have it measured anew. Returns false once nothing
// is left.
bool Tree::_measure_next_row() const {
	if (all_rows_measured) {
		return false;
	}
	TreeItem *item = root;
	int x = 0;
	int y = 0;
	if (!rows.empty()) {
		const Row &last = rows[rows.size() - 1];
		item = last.item;
		x = last.x;
		y = to_pixels(last.get_end());
		// Children of a folded item get no rows, so the walk goes on with its next sibling.
		if (item->children && !item->collapsed) {
			x += _is_hidden(item) ? 0 : cache.item_margin;
			item = item->children;
		} else {
			// Climbs until an ancestor has a next sibling, taking back one indent per level. With
			// a margin of 16, going from a grandchild at 32 to its parent's sibling gives 16. A
			// hidden parent added no indent, so none is taken off.
			while (item && !item->next) {
				item = item->parent;
				x -= !item || _is_hidden(item) ? 0 : cache.item_margin;
			}
			item = item ? item->next : nullptr;
		}
	}
	if (!item) {
		all_rows_measured = true;
		return false;
	}
	// Must be set before the push, while the size is still the index of the new row.
	item->row = rows.size();
	rows.push_back(_measure_row(item, x, y));
	if (rows[item->row].is_custom) {
		custom_rows.push_back(item->row);
	}
	return true;
}

uint32_t Tree::_count_rows() const {
	while (_measure_next_row()) {
	}
	return rows.size();
}

// The first row that ends below `p_y`, or null if the rows end before it. Measures no further than
// needed.
const Tree::Row *Tree::_find_row(float p_y) const {
	while (rows.empty() || rows[rows.size() - 1].get_end() <= p_y) {
		if (!_measure_next_row()) {
			return nullptr;
		}
	}
	// A binary search works because the ends never decrease from row to row.
	return std::partition_point(rows.begin(), rows.end(), [p_y](const Row &p_row) { return p_row.get_end() <= p_y; });
}

void Tree::_drop_rows(uint32_t p_from) {
	all_rows_measured = false;
	if (p_from < rows.size()) {
		rows.resize(p_from);
	}
	// The indices in `custom_rows` ascend, so the stale ones are all at its end.
	while (!custom_rows.empty() && custom_rows[custom_rows.size() - 1] >= p_from) {
		custom_rows.resize(custom_rows.size() - 1);
	}
}

void Tree::_update_row(TreeItem *p_item) {
	if (_is_measured(p_item)) {
		const Row &row = rows[p_item->row];
		const Row now = _measure_row(p_item, row.x, row.y);
		// A changed height shifts all rows below, so they go too. If height and kind are the same,
		// the measured rows stay valid and nothing is lost.
		if (now.height != row.height || now.is_custom != row.is_custom) {
			_drop_rows(p_item->row);
		}
	}
}

Size2 TreeItem::Cell::get_icon_size() const {
	if (icon.is_null()) {
		return Size2();
	}
	return icon_region == Rect2i() ? icon->get_size() : Size2(icon_region.size.x, icon_region.size.y);
}

Size2i TreeItem::Cell::get_shown_icon_size() const {
	const Size2 size = get_icon_size();
	Size2i shown(to_pixels(size.x), to_pixels(size.y));
	if (icon_max_w > 0 && shown.x > icon_max_w) {
		// The height has to be scaled before the width is overwritten. A 64x32 icon with a maximum
		// width of 16 becomes 16x8; narrower icons are not enlarged. The 64-bit product cannot
		// overflow.
		shown.y = int(int64_t(shown.y) * icon_max_w / shown.x);
		shown.x = icon_max_w;
	}
	return shown;
}

int Tree::compute_item_height(const TreeItem *p_item) const {
	if (_is_hidden(p_item)) {
		return 0;
	}
	FAIL_IF_V(cache.font.is_null(), 0);
	// Both separations are taken off the minimum since they are added back later, one below and
	// one in `_measure_row`.
	int height = MAX(to_pixels(cache.font->get_height()), cache.item_min_height - 2 * cache.vseparation);
	for (const TreeItem::Cell &cell : p_item->cells) {
		for (const TreeItem::Cell::Button &button : cell.buttons) {
			height = MAX(height, to_pixels(button.texture->get_size().y));
		}
		// For a range the icon has no say in the height, but its buttons, handled above, do.
		if (cell.mode == TreeItem::CELL_MODE_RANGE) {
			continue;
		}
		if (cell.mode == TreeItem::CELL_MODE_CHECK) {
			height = MAX(height, to_pixels(get_picture_size(cache.checked).y));
		}
		height = MAX(height, cell.get_shown_icon_size().y);
		if (cell.mode == TreeItem::CELL_MODE_CUSTOM && cell.custom_button) {
			height = to_pixels(height + get_box_size(cache.custom_button).y);
		}
	}
	return to_pixels(MAX(height, p_item->custom_min_height)) + cache.vseparation;
}

// Includes the height of the titles but not the scroll. An item that gets no row, such as one
// under a folded parent, costs a walk to the end and yields 0.
int Tree::get_item_offset(const TreeItem *p_item) const {
	while (!_is_measured(p_item)) {
		if (!_measure_next_row()) {
			return 0;
		}
	}
	return rows[p_item->row].y + _get_title_button_height();
}

Point2 Tree::_get_content_begin() const { return cache.bg.is_valid() ? cache.bg->get_offset() : Point2(); }

// Uses the minimum widths of the columns, not the stretched ones, which themselves depend on
// whether the vertical bar is visible. The titles are not counted.
Size2 Tree::get_content_size() const {
	const Point2 begin = _get_content_begin();
	Size2 size(to_pixels(begin.x), to_pixels(begin.y));
	for (const ColumnInfo &column : columns) {
		size.x += column.min_width;
	}
	const uint32_t count = _count_rows();
	size.y += (count ? rows[count - 1].get_end() : 0) + (root && hide_root ? cache.vseparation : 0);
	return size;
}

// Whoever listens to the bar may free it at each step. Returns where it stands.
template <typename T>
static float set_up_bar(const ChildPart<T> p_bar, const Rect2 &p_rect, float p_length, float p_view, float p_page) {
	p_bar.template call<&Control::set_position>(p_rect.position, false);
	p_bar.template call<&Control::set_size>(p_rect.size, false);
	const bool is_shown = p_length >= p_view;
	p_bar.template call<&CanvasItem::set_visible>(is_shown);
	if (!is_shown) {
		return 0;
	}
	p_bar.template call<&Range::set_max>(p_length);
	p_bar.template call<&Range::set_page>(p_page);
	// Read last, since the new maximum and page may have moved the value.
	return p_bar.template call<&Range::get_value>();
}

void Tree::update_scroll_bars() {
	// Reset first, so that leaving early or losing the tree's bars does not keep an old offset.
	scroll_offset = Point2();
	if (!h_scroll.get() || !v_scroll.get()) {
		return;
	}
	const Size2 size = get_size();
	const float height = h_scroll.call<&Control::get_combined_minimum_size>().y;
	const float width = v_scroll.call<&Control::get_combined_minimum_size>().x;
	const float top = get_box_margin(cache.bg, MARGIN_TOP);
	const Rect2 right(size.x - width, top, width, size.y - 2 * top - get_box_margin(cache.bg, MARGIN_BOTTOM));
	const Rect2 bottom(0, size.y - height, size.x - width, height);
	const Size2 content = get_content_size();
	const Size2 view = size - Size2(width, height);
	const int titles = column_titles_visible ? _get_title_button_height() : 0;

	// All sizes are worked out above because the calls below may free the tree. For the same
	// reason `h` is a local copy: `h_scroll` could be gone after the first bar is set up.
	const ObjectGuard guard(this);
	const ChildPart<HScrollBar> h = h_scroll;
	// The titles do not scroll, so they shorten the page of the vertical bar.
	const float y = set_up_bar(v_scroll, right, content.y, view.y, view.y - titles);
	const float x = set_up_bar(h, bottom, content.x, view.x, view.x);
	if (guard) {
		scroll_offset = Point2(x, y);
	}
}

int Tree::get_column_width(int p_column) const {
	FAIL_INDEX_V(p_column, columns.size(), -1);
	const ColumnInfo &info = columns[p_column];
	if (!info.expand) {
		return info.min_width;
	}
	int64_t area = to_pixels(get_size().x);
	area = to_pixels(area - get_box_margin(cache.bg, MARGIN_LEFT) - get_box_margin(cache.bg, MARGIN_RIGHT));
	const VScrollBar *v = v_scroll.get();
	if (v && v->is_visible_in_tree()) {
		area = to_pixels(area - v->get_combined_minimum_size().x);
	}
	// Fixed columns take their width out of the area, and expanding ones share the rest in
	// proportion to their minimum widths. With 300 left and minimums of 50 and 100 they get 100
	// and 200. If the rest is less than the minimums together, they keep their minimums.
	int64_t total = 0;
	for (const ColumnInfo &column : columns) {
		(column.expand ? total : area) += column.expand ? column.min_width : -column.min_width;
	}
	return area < total ? info.min_width : int(area * info.min_width / total);
}

int Tree::_get_columns_width(int p_count) const {
	int width = 0;
	for (int i = 0; i < p_count; ++i) {
		width += get_column_width(i);
	}
	return width;
}

int Tree::_get_title_button_height() const {
	FAIL_IF_V(cache.font.is_null() || cache.title_button.is_null(), 0);
	return column_titles_visible ? to_pixels(cache.font->get_height() + get_box_size(cache.title_button).y) : 0;
}

// Without the titles: above the first row y is negative.
Point2 Tree::_to_rows(const Point2 &p_position) const {
	const Point2 point = p_position - _get_content_begin() - Point2(0, _get_title_button_height());
	return point.y < 0 ? point : point + get_scroll();
}

// Takes a point from `_to_rows`. `r_column` is set only when an item is returned, but `r_section`
// may be written even when the result is null, so check the result first.
TreeItem *Tree::find_item_at(const Point2 &p_point, int &r_column, int &r_section) const {
	if (p_point.y < 0) {
		return nullptr;
	}
	const Row *row = _find_row(p_point.y);
	if (!row) {
		return nullptr;
	}
	const float y = p_point.y - row->y;
	if (drop_mode_flags == DROP_MODE_ON_ITEM) {
		r_section = 0;
	} else if (drop_mode_flags == DROP_MODE_INBETWEEN) {
		r_section = y < row->height / 2 ? -1 : 1;
	} else {
		// The outer quarters mean before and after, the middle half means on the item. In a row of
		// height 20, y below 5 gives -1, from 15 on gives 1, and between them 0.
		r_section = y < row->height / 4 ? -1 : int(y >= 3 * row->height / 4);
	}
	float x = p_point.x;
	for (int i = 0; i < columns.size(); ++i) {
		const int width = get_column_width(i);
		if (x < width) {
			r_column = i;
			return row->item;
		}
		x -= width;
	}
	return nullptr;
}

TreeItem *Tree::get_item_at_position(const Point2 &p_position) const {
	int column, section;
	return root ? find_item_at(_to_rows(p_position), column, section) : nullptr;
}

int Tree::get_column_at_position(const Point2 &p_position) const {
	int column, section;
	return root && find_item_at(_to_rows(p_position), column, section) ? column : -1;
}

int Tree::get_drop_section_at_position(const Point2 &p_position) const {
	int column, section;
	// -1 is a valid section, so a miss needs a different number.
	return root && find_item_at(_to_rows(p_position), column, section) ? section : -100;
}

Rect2 Tree::get_item_rect(const TreeItem *p_item, int p_column) const {
	FAIL_NULL_V(p_item, Rect2());
	FAIL_IF_V(p_item->tree != this, Rect2());
	if (p_column != -1) {
		FAIL_INDEX_V(p_column, columns.size(), Rect2());
	}
	const int y = get_item_offset(p_item);
	const int height = compute_item_height(p_item);
	return p_column == -1 ? Rect2(0, y, get_size().x, height) : Rect2(_get_columns_width(p_column), y, get_column_width(p_column), height);
}

void Tree::scroll_to_item(const TreeItem *p_item) {
	if (!is_visible_in_tree()) {
		return;
	}
	const ObjectGuard guard(this);
	update_scroll_bars();
	VScrollBar *v = guard ? v_scroll.get() : nullptr;
	if (!v) {
		return;
	}
	const Rect2 rect = get_item_rect(p_item);
	const float top = rect.position.y - _get_title_button_height();
	const float bottom = rect.position.y + rect.size.y + 2 * cache.vseparation;
	if (top < v->get_value()) {
		v->set_value(top);
	} else if (bottom > v->get_value() + get_size().y) {
		v->set_value(bottom - get_size().y);
	}
}

// A span that is too long or starts before the view is aligned at its start, otherwise one that
// ends beyond it is aligned at its end. With a view of 100 at value 0, a span from 90 to 110
// scrolls to 10.
static void show_span(Range *p_bar, int p_begin, int p_length, int p_view) {
	if (p_length > p_view || p_bar->get_value() > p_begin) {
		p_bar->set_value(p_begin);
	} else if (p_begin + p_length > p_bar->get_value() + p_view) {
		// The bar's range may grow with the next drawing.
		p_bar->call_deferred("set_value"_name, p_begin + p_length - p_view);
	}
}

void Tree::ensure_cursor_is_visible() {
	HScrollBar *h = h_scroll.get();
	VScrollBar *v = v_scroll.get();
	if (!is_inside_tree() || !selected_item || selected_column < 0 || !h || !v) {
		return;
	}
	const Size2 bars(v->get_combined_minimum_size().x, h->get_combined_minimum_size().y);
	const Size2 view = get_size() - get_box_size(cache.bg) - bars;
	const int titles = _get_title_button_height();
	const ObjectGuard guard(this);
	const ObjectGuard h_guard(h);
	show_span(
			v, get_item_offset(selected_item) - titles, compute_item_height(selected_item) + cache.vseparation, to_pixels(view.y - titles));
	// Handlers of the vertical bar may have freed the tree or the other bar, or cleared the
	// selection, so all of it is checked again.
	if (guard && h_guard && select_mode != SELECT_ROW && selected_column >= 0) {
		show_span(h, _get_columns_width(selected_column), get_column_width(selected_column), to_pixels(view.x));
	}
}

// What `get_scroll` will be when the bars have followed `ensure_cursor_is_visible`.
Vector2 Tree::_get_cursor_scroll() const {
	const HScrollBar *h = h_scroll.get();
	const VScrollBar *v = v_scroll.get();
	Vector2 scroll = get_scroll();
	if (!is_inside_tree() || !selected_item || selected_column < 0 || !h || !v) {
		return scroll;
	}
	const int titles = _get_title_button_height();
	const Size2 page = get_size() - Size2(v->get_combined_minimum_size().x, h->get_combined_minimum_size().y + titles);
	const Size2 view = page - get_box_size(cache.bg);
	// The highest values the bars can reach, content less page, which limit the prediction below.
	const Size2 last = get_content_size() - page;
	const int height = compute_item_height(selected_item) + cache.vseparation;
	const int bottom = get_item_offset(selected_item) - titles + height;
	// Covers just the deferred case of `show_span`; an immediate change is already in the bar's
	// value. The conditions and rounding here must stay the same as there.
	if (height <= to_pixels(view.y) && bottom > v->get_value() + to_pixels(view.y)) {
		scroll.y = MIN(float(bottom - to_pixels(view.y)), last.y);
	}
	const int width = get_column_width(selected_column);
	const int right = _get_columns_width(selected_column) + width;
	if (select_mode != SELECT_ROW && width <= to_pixels(view.x) && right > h->get_value() + to_pixels(view.x)) {
		scroll.x = MIN(float(right - to_pixels(view.x)), MAX(last.x, 0.0f));
	}
	return scroll;
}

Vector2 Tree::get_scroll() const {
	const HScrollBar *h = h_scroll.get();
	const VScrollBar *v = v_scroll.get();
	// A bar that is not visible counts as 0, whatever value it still holds.
	return Vector2(h && h->is_visible_in_tree() ? h->get_value() : 0, v && v->is_visible_in_tree() ? v->get_value() : 0);
}

String Tree::get_tooltip(const Point2 &p_at_position) const {
	const Point2 point = _to_rows(p_at_position);
	int column, section;
	const TreeItem *item = root ? find_item_at(point, column, section) : nullptr;
	if (!item) {
		return Control::get_tooltip(p_at_position);
	}
	const TreeItem::Cell &cell = item->cells[column];
	const float x = point.x - _get_columns_width(column);
	int right = get_column_width(column);
	// Buttons are laid out from the right edge, the last one outermost. In a column 100 wide, two
	// buttons of 20 take 80 to 100 and 60 to 80.
	for (int i = cell.buttons.size() - 1; i >= 0; --i) {
		const TreeItem::Cell::Button &button = cell.buttons[i];
		const float width = button.texture->get_size().x + get_box_size(cache.button_pressed).x;
		if (x > right - width && !button.tooltip.empty()) {
			return button.tooltip;
		}
		right = to_pixels(right - width);
	}
	return cell.tooltip.empty() ? cell.text : cell.tooltip;
}
