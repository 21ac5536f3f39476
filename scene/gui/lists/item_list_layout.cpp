/*
 * Lays out the items of a list in rows and columns, draws them and finds the item under a point. A
 * drawing first collects the theme's values in a Look, then lays out if layout_dirty is set,
 * scrolls to the current item if asked, and paints what lies in view. The layout measures the
 * items from the first changed one on, places them, and then sets up the scroll bar. Drawing and
 * hit testing share its results: the items' layout_rect, column_count and guide_positions. Setting
 * the bar can run foreign code, so guards are asked before the list is touched again.
 */
#include "core/object/object_guard.h"
#include "scene/fonts/font_drawer.h"
#include "scene/gui/controls/look.h"
#include "scene/gui/lists/item_list.h"
#include "servers/visual/visual_server.h"

// What is the same for all items of a drawing.
struct ItemList::Look {
	Ref<StyleBox> background;
	Ref<StyleBox> selected;
	Ref<StyleBox> hover;
	Ref<StyleBox> cursor;
	Ref<Font> font;
	// Stays 0 without a font. The layout reserves lines of text by it, and _draw_text_lines spaces
	// them by it, so both must use the same value.
	int font_height;
	int hseparation;
	int vseparation;
	int icon_margin;
	int line_separation;
	Color font_color;
	Color font_color_selected;
	// Where the content begins, in the control's coordinates.
	Point2 origin;
};

// Only the alpha is halved, so a disabled item with alpha 0.8 is drawn with 0.4 and keeps its hue.
static Color dim(const Color &p_color, bool p_disabled) {
	Color color = p_color;
	color.a *= p_disabled ? 0.5f : 1;
	return color;
}

// The size as it appears on screen, before scaling. A region may have negative sides, hence abs(),
// and a transposed icon swaps them: a region of 32 x -16 gives 16 x 32.
Size2 ItemList::Item::get_icon_size() const {
	if (icon.is_null()) {
		return Size2();
	}
	const Size2 size = has_region() ? icon_region.size.abs() : icon->get_size();
	return icon_transposed ? Size2(size.y, size.x) : size;
}

// Measuring and drawing both ask here, so the room reserved for an icon matches the room it is
// drawn in. A fixed size replaces the item's own, and the scale applies to either.
Size2 ItemList::_get_shown_icon_size(const Item &p_item) const {
	return (_has_fixed_icon_size() ? fixed_icon_size : p_item.get_icon_size()) * icon_scale;
}

// A negative width marks a text as not measured. This does not ask for a layout by itself; the
// theme notification calls _items_changed() afterwards.
void ItemList::_forget_text_sizes() {
	for (Item &item : items) {
		item.text_size = Size2(-1, -1);
	}
	first_changed = 0;
}

// What each item needs by itself. Returns the greatest width, without separations.
float ItemList::_measure_items(const Look &p_look, int p_from) {
	// Items before p_from are not looked at, so the result covers the whole list only if p_from is
	// 0. _layout() sees to that when same_column_width needs the greatest width.
	float widest = 0;
	for (int i = p_from; i < get_item_count(); ++i) {
		Item &item = items[i];
		Size2 need;
		if (item.icon.is_valid()) {
			need = _get_shown_icon_size(item);
			if (!item.text.empty()) {
				(icon_mode == ICON_MODE_TOP ? need.y : need.x) += p_look.icon_margin;
			}
		}
		if (!item.text.empty()) {
			// Measuring text is kept for items that are new to it or were reset by
			// _forget_text_sizes().
			if (item.text_size.x < 0) {
				item.text_size = get_text_size(p_look.font, item.text);
			}
			const Size2 text = item.text_size;
			if (icon_mode == ICON_MODE_TOP) {
				need.x = MAX(need.x, text.x);
				// Room for max_text_lines lines is reserved however short the text is. A font
				// height of 14 with a line separation of 2 and two lines takes 32 pixels.
				need.y += float(p_look.font_height + p_look.line_separation) * max_text_lines;
			} else {
				need.x += text.x;
				need.y = MAX(need.y, text.y);
			}
		}
		// A fixed width overrides icon and text alike, even if they need more.
		if (fixed_column_width > 0) {
			need.x = fixed_column_width;
		}
		widest = MAX(widest, need.x);
		item.content_rect.size = need + Size2(p_look.hseparation, p_look.vseparation);
		// Only layout_rect is stretched later by _place_items(). content_rect keeps the item's own
		// need, and _draw_icon() uses the difference between the heights.
		item.layout_rect.size = item.content_rect.size;
	}
	return widest;
}

// Tries with fewer columns until all rows fit. Returns where the content ends below.
Size2 ItemList::_place_items(const Look &p_look, int p_from, float p_widest, int p_width) {
	const int count = get_item_count();
	// Without a limit the first try puts everything in one row, and the width then cuts it down.
	column_count = max_columns > 0 ? max_columns : std::numeric_limits<int>::max();
	while (true) {
		// A start above 0 occurs only in a single column, where each item but the last has one
		// guide below it. Keeping p_from guides therefore keeps just those of the items that stay.
		guide_positions.resize(p_from);
		Point2 next;
		if (p_from > 0) {
			const Rect2 &before = items[p_from - 1].layout_rect;
			next.y = before.position.y + before.size.y + p_look.vseparation;
		}
		int in_row = 0;
		int row_height = 0;
		bool fits = true;
		// Gives the items of the row that ends before p_end the height of its tallest one. It
		// reads in_row and row_height by reference, so it must run before they are reset.
		const auto level_row = [&](int p_end) {
			for (int i = p_end - in_row; i < p_end; ++i) {
				items[i].layout_rect.size.y = row_height;
			}
		};
		for (int i = p_from; i < count; ++i) {
			Rect2 &rect = items[i].layout_rect;
			// The row overflows, so the items it holds so far become the new column count and the
			// placing starts over. With a width of 300, items 90 wide and a separation of 4, the
			// fourth would end at 282 + 90 = 372, which leaves three columns. in_row is below
			// column_count here, so the count shrinks with each try, and a single column is
			// accepted however wide it is.
			if (column_count > 1 && next.x + rect.size.x > p_width) {
				column_count = MAX(in_row, 1);
				fits = false;
				break;
			}
			if (same_column_width) {
				rect.size.x = p_widest;
			}
			rect.position = next;
			row_height = MAX(row_height, to_pixels(rect.size.y));
			next.x += rect.size.x + p_look.hseparation;
			if (++in_row == column_count) {
				// The guide runs through the middle of the gap, and none follows the last item. A
				// row at 0 that is 20 high, with a separation of 4, has its guide at 22 and the
				// next row at 24.
				if (i < count - 1) {
					guide_positions.push_back(to_pixels(next.y + row_height + p_look.vseparation / 2));
				}
				level_row(i + 1);
				next = Point2(0, next.y + row_height + p_look.vseparation);
				in_row = 0;
				row_height = 0;
			}
		}
		if (fits) {
			// Levels a last row that is not full. After a full one in_row is 0 and nothing
			// happens.
			level_row(count);
			return Size2(0, next.y + row_height);
		}
	}
}

// Listeners of the scroll bar may change the items, or free the list.
void ItemList::_layout(const Look &p_look) {
	// Cleared before any listener can run, so that a change made by one can mark the layout again.
	layout_dirty = false;
	const Size2 margins = get_box_size(p_look.background);
	// The bar's width is taken off even while the bar is hidden. Otherwise showing it would narrow
	// the rows, which could change whether it is needed.
	const float bar_width = to_pixels(v_scroll.call<&VScrollBar::get_minimum_size>().x);
	const float font_height = p_look.font.is_valid() ? p_look.font->get_height() : 0;
	// The height is compared as well, because the same font object can change its size.
	if (measured_font != p_look.font || measured_height != font_height) {
		measured_font = p_look.font;
		measured_height = font_height;
		_forget_text_sizes();
	}
	// In a single column nothing moves above the first change. The one before it gets a line below.
	const int first = max_columns == 1 && column_count == 1 && !same_column_width ? MAX(MIN(first_changed, get_item_count()) - 1, 0) : 0;
	// The greatest integer means that nothing has changed. With 10 items and a first change at 7,
	// a single column starts again at 6; without a change it redoes only the last item.
	first_changed = std::numeric_limits<int>::max();
	const float widest = _measure_items(p_look, first);
	const float height = _place_items(p_look, first, widest, to_pixels(get_size().x - margins.x - bar_width)).y;
	if (auto_height) {
		fitted_height = height + margins.y;
	}
	// Comes after fitted_height is set, since get_minimum_size() answers with it.
	minimum_size_changed();

	const float page = MAX(0.0f, get_size().y - margins.y);
	// Never less than the page, so short content gives a range with nothing to scroll.
	const float total = MAX(page, height);
	// Looks the bar up anew for each step, because a listener of the step before may have freed
	// it.
	const auto with_bar = [this](auto p_do) {
		if (VScrollBar *bar = v_scroll.get()) {
			p_do(bar);
		}
	};
	const ObjectGuard guard(this);
	with_bar([&](VScrollBar *p_bar) { p_bar->set_max(total); });
	if (guard) {
		with_bar([&](VScrollBar *p_bar) { p_bar->set_page(page); });
	}
	if (guard && total <= page) {
		with_bar([](VScrollBar *p_bar) { p_bar->set_value(0); });
	}
	if (guard) {
		with_bar([&](VScrollBar *p_bar) { p_bar->set_visible(total > page); });
	}
}

void ItemList::_scroll_to_current() {
	VScrollBar *bar = v_scroll.get();
	// The request is used up even if there is no item or bar to scroll.
	if (!std::exchange(ensure_current_visible, false) || !_is_item(current) || !bar) {
		return;
	}
	const Rect2 rect = items[current].layout_rect;
	const int top = to_pixels(bar->get_value());
	const int bottom = to_pixels(top + bar->get_page());
	if (top > rect.position.y) {
		bar->set_value(rect.position.y);
	} else if (rect.position.y + rect.size.y > bottom) {
		// Scrolls just far enough to show the item's end. With a page of 80 at 0, an item from 100
		// to 120 gives 120 - 80 = 40.
		bar->set_value(rect.position.y + rect.size.y - (bottom - top));
	}
}

void ItemList::_draw() {
	const bool focused = has_focus();
	const Size2 size = get_size();
	Look look;
	look.background = get_stylebox("bg"_name);
	look.selected = focused ? get_stylebox("selected_focus"_name) : get_stylebox("selected"_name);
	look.hover = get_stylebox("selected_focus"_name);
	look.cursor = focused ? get_stylebox("cursor"_name) : get_stylebox("cursor_unfocused"_name);
	look.font = get_font("font"_name);
	look.font_height = look.font.is_valid() ? to_pixels(look.font->get_height()) : 0;
	look.hseparation = get_constant("hseparation"_name);
	look.vseparation = get_constant("vseparation"_name);
	look.icon_margin = get_constant("icon_margin"_name);
	look.line_separation = get_constant("line_separation"_name);
	look.font_color = get_color("font_color"_name);
	look.font_color_selected = get_color("font_color_selected"_name);

	const ObjectGuard guard(this);
	int content_width = to_pixels(size.x - get_box_size(look.background).x);
	if (VScrollBar *bar = v_scroll.get()) {
		const int bar_width = to_pixels(bar->get_minimum_size().x);
		content_width -= bar->is_visible() ? bar_width : 0;
		// Indexed by Margin, in the order left, top, right, bottom. All sides but the top are
		// anchored to the far edge, so a bar 12 wide takes the last 12 pixels of the list.
		const float margins[] = { float(-bar_width), get_box_margin(look.background, MARGIN_TOP), 0,
			-get_box_margin(look.background, MARGIN_BOTTOM) };
		const ObjectGuard bar_guard(bar);
		for (const Margin side : { MARGIN_LEFT, MARGIN_RIGHT, MARGIN_TOP, MARGIN_BOTTOM }) {
			if (bar_guard) {
				bar->set_anchor_and_margin(side, side == MARGIN_TOP ? 0 : 1, margins[side], true);
			}
		}
	}
	if (!guard) {
		return;
	}
	draw_box(look.background, this, Rect2(Point2(), size));
	if (focused) {
		VisualServer *server = VisualServer::get_singleton();
		// Lets the focus box reach beyond the clipped area. It is switched back before the items
		// are drawn, which must stay inside.
		server->canvas_item_add_clip_ignore(get_canvas_item(), true);
		draw_box(get_stylebox("bg_focus"_name), this, Rect2(Point2(), size));
		server->canvas_item_add_clip_ignore(get_canvas_item(), false);
	}

	// Must come before the scrolling, which reads the items' rectangles and the bar's page.
	if (layout_dirty) {
		_layout(look);
	}
	if (guard) {
		_scroll_to_current();
	}
	if (!guard) {
		return;
	}

	look.origin = look.background.is_valid() ? look.background->get_offset() : Point2();
	// The scroll position is read only now, after the layout and _scroll_to_current() may have
	// moved it.
	look.origin.y -= to_pixels(_get_scroll());
	// The visible part in layout coordinates. With a background offset of 4 and a scroll of 100,
	// the origin lies at -96 and the view begins at 96.
	const Rect2 view(-look.origin, size);
	const float view_end = view.position.y + view.size.y;
	// Rows follow each other downwards, and the items of a row are equally high.
	const Item *first = std::partition_point(items.begin(), items.end(),
			[&](const Item &p_item) { return p_item.layout_rect.position.y + p_item.layout_rect.size.y < view.position.y; });
	for (int i = int(first - items.begin()); i < get_item_count() && items[i].layout_rect.position.y <= view_end; ++i) {
		Rect2 cell = items[i].layout_rect;
		if (cell.intersects(view)) {
			// In a single column the selection and hover boxes span the whole content width, not
			// just the item's own.
			if (column_count == 1) {
				cell.size.x = content_width - cell.position.x;
			}
			_draw_item(i, look, cell);
		}
	}

	const Color guide_color = get_color("guide_color"_name);
	const float left = get_box_margin(look.background, MARGIN_LEFT);
	// Guides are stored from top to bottom, which the binary search and the early end of the loop
	// rely on.
	for (const int *guide = std::lower_bound(guide_positions.begin(), guide_positions.end(), view.position.y);
			guide != guide_positions.end() && *guide <= view_end; ++guide) {
		const int y = to_pixels(look.origin.y + *guide);
		draw_line(Point2(left, y), Point2(content_width, y), guide_color);
	}
}

// The order of the calls is the order of the layers: selection, hover, the item's own background,
// icon, text and last the cursor.
void ItemList::_draw_item(int p_index, const Look &p_look, const Rect2 &p_cell) {
	Item &item = items[p_index];
	const Vector2 gap(p_look.hseparation, p_look.vseparation);
	// The box takes half of the gap on each side. Separations of 4 and 2 move it by 2 and 1 and
	// enlarge it by 4 and 2.
	const Rect2 box(p_cell.position + p_look.origin - Vector2(p_look.hseparation / 2, p_look.vseparation / 2), p_cell.size + gap);
	if (item.selected) {
		draw_box(p_look.selected, this, box);
	}
	if (p_index == hovered_item) {
		draw_box(p_look.hover, this, box);
	}
	if (double(item.custom_bg_color.a) > 0.001) {
		draw_rect(box, item.custom_bg_color);
	}
	const Vector2 text_offset = item.icon.is_valid() ? _draw_icon(item, p_look) : Vector2();
	if (!item.text.empty() && p_look.font.is_valid()) {
		_draw_text(item, p_look, text_offset);
	}
	if (select_mode == SELECT_MULTI && p_index == current) {
		draw_box(p_look.cursor, this, box);
	}
}

// Into the middle of the box, as large as it fits.
static Rect2 fit(const Size2 &p_size, const Rect2 &p_box) {
	// An empty size would divide by zero below.
	if (p_size.x <= 0 || p_size.y <= 0) {
		return Rect2(p_box.position, Size2());
	}
	// Tries the full height first and falls back to the full width. A size of 200 x 100 in a box
	// of 64 x 64 would be 128 wide, so it becomes 64 x 32 with 16 pixels above.
	int width = to_pixels(p_size.x * p_box.size.y / p_size.y);
	int height = to_pixels(p_box.size.y);
	if (width > p_box.size.x) {
		width = to_pixels(p_box.size.x);
		height = to_pixels(p_size.y * width / p_size.x);
	}
	const Vector2 margin(to_pixels((p_box.size.x - width) * 0.5f), to_pixels((p_box.size.y - height) * 0.5f));
	return Rect2(p_box.position + margin, Size2(width, height));
}

// Returns where the text begins in the item.
Vector2 ItemList::_draw_icon(Item &r_item, const Look &p_look) {
	const Size2 cell = r_item.layout_rect.size;
	const Size2 size = _get_shown_icon_size(r_item);
	Point2 position = r_item.layout_rect.position + p_look.origin;
	Vector2 text_offset;
	if (icon_mode == ICON_MODE_TOP) {
		// What the row is higher than this item needs. The icon moves down by no more than that,
		// and the text by all of it, so that the text still ends within the cell.
		const float spare = cell.y - r_item.content_rect.size.y;
		position.x += Math::floor((cell.x - size.x) * 0.5f);
		position.y += MIN(Math::floor((cell.y - size.y) * 0.5f), spare);
		text_offset.y = size.y + p_look.icon_margin + spare;
	} else {
		position.y += Math::floor((cell.y - size.y) * 0.5f);
		text_offset.x = size.x + p_look.icon_margin;
	}
	Rect2 rect(position, size);
	if (_has_fixed_icon_size()) {
		// The fixed size is only a frame here; the icon keeps its proportions inside it. The text
		// offset still counts the whole frame, so texts line up.
		rect = fit(r_item.get_icon_size() * icon_scale, rect);
	}
	// get_icon_size() has already swapped the sides. They are swapped back because the draw call
	// gets the transpose flag as well.
	if (r_item.icon_transposed) {
		SWAP(rect.size.x, rect.size.y);
	}
	const Rect2 source = r_item.has_region() ? r_item.icon_region : Rect2(Point2(), r_item.icon->get_size());
	draw_texture_rect_region(
			r_item.icon, rect, source, dim(r_item.icon_modulate, r_item.disabled), r_item.icon_transposed, Ref<Texture>(), false);

	if (select_mode != SELECT_SINGLE || r_item.download_state > 0) {
		return text_offset;
	}
	const Ref<StyleBox> cover = get_stylebox("undownload"_name);
	if (r_item.download_state < 0) {
		draw_box(cover, this, rect);
		// The middle half of the icon: for 40 x 40 at (10, 10) it is 20 x 20 at (20, 20). It
		// includes the scroll position, so it holds only for the latest drawing of this item.
		r_item.download_button_rect = Rect2(rect.position + rect.size * 0.25f, rect.size * 0.5f);
		const Ref<Texture> button = get_icon("undownload_icon"_name);
		if (button.is_valid()) {
			draw_texture_rect(button, r_item.download_button_rect, false);
		}
	} else {
		// The cover shrinks from the top. At a progress of 0.25 an icon 40 high is uncovered for
		// 10 pixels and covered for the lower 30.
		const float done = rect.size.y * r_item.download_progress;
		draw_box(cover, this, Rect2(rect.position + Vector2(0, done), rect.size - Size2(0, done)));
		if (p_look.font.is_valid()) {
			const String label = itos(to_pixels(r_item.download_progress * 100)) + "%";
			const Size2 text = p_look.font->get_string_size(label);
			draw_string(p_look.font, rect.position + rect.size * 0.5f + Vector2(-text.x * 0.5f, text.y * 0.6f), label);
		}
	}
	return text_offset;
}

void ItemList::_draw_text(const Item &p_item, const Look &p_look, const Vector2 &p_offset) {
	const Size2 text = p_look.font->get_string_size(p_item.text);
	// Where another column follows, an icon on the left takes its part of a fixed width.
	const int room = fixed_column_width > 0 ? MAX(to_pixels(fixed_column_width - (column_count > 1 ? p_offset.x : 0)), 0)
											: to_pixels(same_column_width ? p_item.layout_rect.size.x : text.x);
	// Opaque black means that the item has no colour of its own. The colour of a selection goes
	// before both.
	const bool has_own_color = p_item.custom_fg_color != Color(0, 0, 0, 1);
	const Color color = dim(p_item.selected ? p_look.font_color_selected
					: has_own_color			? p_item.custom_fg_color
											: p_look.font_color,
			p_item.disabled);
	// Strings are drawn from their baseline, so the ascent is added to the top of the text.
	Vector2 offset = p_offset + Vector2(0, p_look.font->get_ascent());
	if (icon_mode == ICON_MODE_LEFT) {
		offset.y += (p_item.layout_rect.size.y - text.y) * 0.5f;
	}
	const Point2 position = offset.floor() + p_look.origin + p_item.layout_rect.position;
	if (icon_mode == ICON_MODE_LEFT) {
		// The sum is made in 64 bits, since one more than the greatest integer would overflow.
		draw_string(p_look.font, position, p_item.text, color, int(MIN(int64_t(room) + 1, int64_t(std::numeric_limits<int>::max()))));
	} else {
		_draw_text_lines(p_item, p_look, position, room, color);
	}
}

// Broken between any two characters, each line in the middle.
void ItemList::_draw_text_lines(const Item &p_item, const Look &p_look, const Point2 &p_position, int p_room, const Color &p_color) {
	const String &text = p_item.text;
	const int length = text.length();
	// The following character matters for kerning; 0 stands for the end of the text.
	const auto get_next = [&](int p_at) { return p_at + 1 < length ? text[p_at + 1] : CharType(0); };
	FontDrawer drawer(p_look.font, Color(1, 1, 1, 1));
	int at = 0;
	// The next line goes on where the last one stopped, and what is left after max_text_lines is
	// not drawn. With a room of 50 and characters 20 wide, five of them make lines of 2, 2 and 1,
	// and the full ones begin at 5.
	for (int line = 0; line < max_text_lines && at < length; ++line) {
		int end = at;
		int width = 0;
		for (; end < length; ++end) {
			const int advance = to_pixels(p_look.font->get_char_size(text[end], get_next(end)).x);
			// One that is wider than the room has a line to itself, but not the first.
			if (width + advance > p_room && (end > at || line == 0)) {
				break;
			}
			width += advance;
		}
		float x = (p_room - width) / 2;
		const float y = float(line) * (p_look.font_height + p_look.line_separation);
		for (; at < end; ++at) {
			x += drawer.draw_char(get_canvas_item(), p_position + Vector2(x, y).floor(), text[at], get_next(at), p_color);
		}
	}
}

// Items in the last column reach to the edge of the list.
Rect2 ItemList::_get_hit_rect(int p_index) const {
	Rect2 rect = items[p_index].layout_rect;
	// With three columns these are the items 2, 5, 8 and so on; with one column it is each item.
	// column_count must not be 0.
	if (p_index % column_count == column_count - 1) {
		rect.size.x = get_size().x - rect.position.x;
	}
	return rect;
}

int ItemList::get_item_at_position(const Point2 &p_position, bool p_exact) const {
	const Ref<StyleBox> background = get_stylebox("bg"_name);
	// From the control's coordinates into those of the layout, the reverse of the origin used for
	// drawing.
	Point2 position = p_position - (background.is_valid() ? background->get_offset() : Point2());
	position.y = float(position.y + _get_scroll());
	// The binary search needs rectangles in order, which only a finished layout ensures. Until
	// then the loop below checks the items one by one.
	if (!layout_dirty) {
		// Rows follow each other downwards.
		const Item *item = std::partition_point(items.begin(), items.end(),
				[&](const Item &p_item) { return p_item.layout_rect.position.y + p_item.layout_rect.size.y <= position.y; });
		for (; item != items.end() && item->layout_rect.position.y <= position.y; ++item) {
			if (_get_hit_rect(int(item - items.begin())).has_point(position)) {
				return int(item - items.begin());
			}
		}
		if (p_exact) {
			return -1;
		}
	}
	int closest = -1;
	int closest_distance = std::numeric_limits<int>::max();
	for (int i = 0; i < get_item_count(); ++i) {
		const Rect2 rect = _get_hit_rect(i);
		if (rect.has_point(position)) {
			return i;
		}
		if (p_exact) {
			continue;
		}
		// By how much each side is missed; the ends are outside.
		const Vector2 before = rect.position - position;
		const Vector2 behind = position - rect.position - rect.size;
		float distance = std::numeric_limits<float>::max();
		// A side that is not missed counts as -1 and is passed over; the smallest real miss is the
		// distance. A point 10 to the right of an item and 5 below it has a distance of 5.
		for (const float missed : { before.x > 0 ? before.x : -1, before.y > 0 ? before.y : -1, behind.x, behind.y }) {
			distance = missed >= 0 ? MIN(distance, missed) : distance;
		}
		if (distance < float(closest_distance)) {
			closest = i;
			closest_distance = to_pixels(distance);
		}
	}
	return closest;
}

// An item's tooltip goes before its text, and an item with neither leaves the answer to Control.
// Disabling the tooltip gives an empty one without asking Control.
String ItemList::get_tooltip(const Point2 &p_at_position) const {
	const int index = get_item_at_position(p_at_position, true);
	if (index >= 0) {
		const Item &item = items[index];
		if (!item.tooltip_enabled) {
			return String();
		}
		if (!item.tooltip.empty() || !item.text.empty()) {
			return item.tooltip.empty() ? item.text : item.tooltip;
		}
	}
	return Control::get_tooltip(p_at_position);
}

// Comes from the latest layout, so it lags behind changes until the next drawing.
Size2 ItemList::get_minimum_size() const { return auto_height ? Size2(0, fitted_height) : Size2(); }

void ItemList::_notification(int p_what) {
	switch (p_what) {
		// Nobody tells of a size that was set outside of the tree.
		case NOTIFICATION_ENTER_TREE:
		case NOTIFICATION_RESIZED: _items_changed(); break;
		case NOTIFICATION_THEME_CHANGED:
			_forget_text_sizes();
			_items_changed();
			break;
		case NOTIFICATION_DRAW: _draw(); break;
		case NOTIFICATION_EXIT_TREE:
		// A selection still waiting is dropped here, while the mouse leaving clears only the
		// hover.
		case NOTIFICATION_VISIBILITY_CHANGED: pending_select = -1; [[fallthrough]];
		case NOTIFICATION_MOUSE_EXIT:
			if (hovered_item != -1) {
				hovered_item = -1;
				update();
			}
			break;
	}
}
