/*
 * Keeps the scroll bars, the first shown row and the caret in step. The vertical bar counts in
 * rows, and its fraction is the part of the first row that is scrolled out; _apply_v_scroll turns
 * its value into top_line and top_wrap. Scrolling goes through set_v_scroll, either at once or in
 * steps towards scroll_target. While _update_scrollbars changes the bars, syncing_scrollbars makes
 * _scroll_moved ignore them, and the final value is applied at the end. Setting a bar can run code
 * that frees it or the control, which is why bars are fetched again and guards are tested.
 */
#include "core/object/object_guard.h"
#include "scene/gui/controls/look.h"
#include "scene/gui/text/text_edit.h"

// In rows a second, after a click on the map.
static constexpr double MINIMAP_SCROLL_SPEED = 3000;
// The caret keeps this far from the right edge.
static constexpr int CARET_MARGIN = 20;

int TextEdit::get_text_row_height() const {
	// At least 1, because other methods divide by it.
	return MAX(to_pixels(cache.line_spacing + (cache.font.is_valid() ? cache.font->get_height() : 0)), 1);
}

int TextEdit::text_area_height() const {
	const HScrollBar *bar = h_scroll.get();
	const float height = to_pixels(get_size().y) - get_box_size(cache.normal).y;
	return MAX(to_pixels(height - (bar && bar->is_visible_in_tree() ? bar->get_size().y : 0)), 0);
}

// How much of the last row is cut off.
double TextEdit::visible_rows_fraction() const {
	const double rows = double(text_area_height()) / get_text_row_height();
	// For 310 pixels and rows of 20 there are 15.5 rows, which gives 0.5. An exact fit gives 1,
	// not 0.
	return CLAMP(1 - (rows - Math::floor(rows)), 0.001, 1.0);
}

// How much of the first row is scrolled out.
double TextEdit::get_v_scroll_fraction() const {
	const double value = get_v_scroll();
	return std::isfinite(value) ? value - Math::floor(value) : 0;
}

int TextEdit::last_unhidden_line() const {
	int line = text.size() - 1;
	while (line > 0 && text.is_hidden(line)) {
		--line;
	}
	return line;
}

// The line itself when there is none.
int TextEdit::_find_next_shown_line(int p_line, int p_direction) const {
	int line = p_line + p_direction;
	// The direction must be 1 or -1, as 0 would never leave a hidden line.
	while (line >= 0 && line < text.size() && text.is_hidden(line)) {
		line += p_direction;
	}
	return line < 0 || line >= text.size() ? p_line : line;
}

void TextEdit::_apply_v_scroll() {
	const VScrollBar *bar = v_scroll.get();
	if (bar && bar->is_visible_in_tree()) {
		// Remembered so that _update_scrollbars can tell whether the bar has been moved since.
		shown_v_scroll = bar->get_value();
		cursor.top_line = text.find_line_at_row(to_pixels(Math::floor(shown_v_scroll)), cursor.top_wrap);
	}
}

void TextEdit::_scroll_moved(double) {
	if (syncing_scrollbars) {
		return;
	}
	const HScrollBar *bar = h_scroll.get();
	if (bar && bar->is_visible_in_tree()) {
		cursor.scroll_x = to_pixels(bar->get_value());
	}
	_apply_v_scroll();
	update();
}

void TextEdit::set_v_scroll(double p_value) {
	const ObjectGuard guard(this);
	if (VScrollBar *bar = v_scroll.get()) {
		bar->set_value(p_value);
	}
	if (guard) {
		// Called even if the bar kept its value, so the view is matched to it in any case.
		_scroll_moved();
	}
}

void TextEdit::set_h_scroll(int p_value) {
	if (HScrollBar *bar = h_scroll.get()) {
		bar->set_value(MAX(p_value, 0));
	}
}

void TextEdit::set_smooth_scroll_enable(bool p_enable) {
	smooth_scrolling = p_enable;
	if (VScrollBar *bar = v_scroll.get()) {
		bar->set_smooth_scrolling(p_enable);
	}
}

void TextEdit::_stop_scrolling() {
	scroll_animating = false;
	minimap_click_scrolling = false;
}

void TextEdit::_scroll_rows(double p_delta) {
	const VScrollBar *bar = v_scroll.get();
	if (!bar) {
		return;
	}
	const double value = bar->get_value();
	// Turning round gives up the rest of the way. At 10 with target 16, a step of -3 leads to 7,
	// while one of 3 leads to 19.
	if (scroll_animating && smooth_scrolling && (scroll_target < value) != (p_delta < 0)) {
		_stop_scrolling();
	}
	scroll_target = (scroll_animating ? scroll_target : value) + p_delta;
	if (!smooth_scrolling) {
		set_v_scroll(scroll_target);
		return;
	}
	// The range ends one page before the maximum, so the last page stays filled.
	scroll_target = CLAMP(scroll_target, 0.0, MAX(Math::round(bar->get_max() - bar->get_page()), 0.0));
	if (ABS(scroll_target - value) < 1) {
		set_v_scroll(scroll_target);
	} else {
		scroll_animating = true;
		set_physics_process_internal(true);
	}
}

// A step of each physics frame.
void TextEdit::_scroll_smoothly() {
	const double value = get_v_scroll();
	const double distance = scroll_target - value;
	if (scroll_animating && distance != 0) {
		const double step = (minimap_click_scrolling ? MINIMAP_SCROLL_SPEED : v_scroll_speed) * get_physics_process_delta_time();
		// At 60 frames a second, a click on the map moves 50 rows a frame. A distance no longer
		// than one step ends exactly on the target below.
		if (ABS(distance) > step) {
			set_v_scroll(value + SIGN(distance) * step);
			return;
		}
	}
	// Read before _stop_scrolling clears it. The bar is set last, when nothing of this object is
	// needed any more.
	const bool is_due = scroll_animating;
	_stop_scrolling();
	set_physics_process_internal(false);
	if (is_due) {
		set_v_scroll(scroll_target);
	}
}

void TextEdit::_scroll_to_column() {
	const VScrollBar *bar = v_scroll.get();
	const float used = geometry.numbers_width + geometry.breakpoints_width + geometry.fold_width + geometry.minimap_reserved;
	int room = to_pixels(get_size().x - get_box_size(cache.normal).x - used);
	if (bar && bar->is_visible_in_tree()) {
		room -= to_pixels(bar->get_combined_minimum_size().x);
	}
	// Wrapped rows fit the width, so there is nothing to scroll sideways.
	if (is_wrap_enabled()) {
		cursor.scroll_x = 0;
	} else {
		const int x = column_x_offset(text[cursor.line], 0, cursor.column);
		if (x > cursor.scroll_x + room - CARET_MARGIN) {
			// With room for 300 pixels and the caret at 290, the offset becomes 290 - 300 + 21 =
			// 11, which shows the caret at 279.
			cursor.scroll_x = x - room + CARET_MARGIN + 1;
		}
		// A caret to the left of the view pulls the view back to it.
		cursor.scroll_x = MIN(cursor.scroll_x, x);
	}
	update();
	set_h_scroll(cursor.scroll_x);
}

void TextEdit::scroll_to_cursor() {
	// The first drawing comes back to this.
	if (!is_inside_tree()) {
		return;
	}
	_stop_scrolling();
	const ObjectGuard guard(this);
	const int row = _get_caret_row();
	const int visible = get_visible_row_count();
	const int top = _get_top_row();
	if (row < top) {
		set_v_scroll(row);
	} else if (row > top + visible - 1) {
		// The last one, and all of it: a bar that steps in whole rows must not go back.
		const double value = row - visible + visible_rows_fraction();
		// For row 30 with 15 visible and a fraction of 0.5 the value is 15.5; whole steps make it
		// 16, and smooth scrolling keeps it, as its steps are quarters.
		set_v_scroll(smooth_scrolling ? Math::ceil(value * 4) / 4 : Math::ceil(value));
	}
	if (guard) {
		_scroll_to_column();
	}
}

void TextEdit::center_viewport_to_cursor() {
	_stop_scrolling();
	const ObjectGuard guard(this);
	// The line must be shown first, since the row to centre on is looked up afterwards.
	if (text.is_hidden(cursor.line)) {
		unfold_line(cursor.line);
	}
	if (guard) {
		set_v_scroll(_get_caret_row() - MAX(get_visible_row_count() / 2 - 1, 0));
	}
	if (guard) {
		_scroll_to_column();
	}
}

void TextEdit::_place_scrollbars() {
	// Copied, like the sizes below, so that the second bar can be placed without touching this
	// object after the first one has been moved.
	const ChildPart<HScrollBar> horizontal = h_scroll;
	const Size2 size = get_size();
	const float width = v_scroll.call<&Control::get_combined_minimum_size>().x;
	const float height = h_scroll.call<&Control::get_combined_minimum_size>().y;
	const float top = get_box_margin(cache.normal, MARGIN_TOP);
	const auto place = [](const auto p_bar, const Rect2 &p_rect) {
		if (p_bar.template call<&Control::get_rect>() != p_rect) {
			p_bar.template call<&Control::set_position>(p_rect.position, false);
			p_bar.template call<&Control::set_size>(p_rect.size, false);
		}
	};
	place(v_scroll, Rect2(size.x - width, top, width, size.y - 2 * top - get_box_margin(cache.normal, MARGIN_BOTTOM)));
	place(horizontal, Rect2(0, size.y - height, size.x - width, height));
}

// Who listens to the bar may free it at each step.
template <typename T>
static void set_bar(const ChildPart<T> p_bar, bool p_visible, double p_max = 100, double p_page = 0, double p_value = 0) {
	const auto set = [&](auto p_get, auto p_set, auto p_wanted) {
		T *bar = p_bar.get();
		// Unchanged values are not set again, which spares listeners a call.
		if (bar && (bar->*p_get)() != p_wanted) {
			(bar->*p_set)(p_wanted);
		}
	};
	// The range is set before the value, because a bar clips its value to the range it has at that
	// moment. A bar that gets hidden keeps its range and goes back to 0.
	if (p_visible) {
		set(&T::get_max, &T::set_max, p_max);
		set(&T::get_page, &T::set_page, p_page);
	}
	set(&T::get_value, &T::set_value, p_value);
	set(&T::is_visible, &T::set_visible, p_visible);
}

void TextEdit::_update_scrollbars() {
	const ObjectGuard guard(this);
	_place_scrollbars();
	if (!guard) {
		return;
	}
	syncing_scrollbars = true;

	const int room = to_pixels(get_size().x - get_box_size(cache.normal).x);
	bool shows_bar = false;
	// The horizontal bar comes first: when it is shown, text_area_height shrinks, and the vertical
	// range depends on that.
	if (!is_wrap_enabled()) {
		const VScrollBar *bar = v_scroll.get();
		const int width = text.get_widest_line() + (bar ? to_pixels(bar->get_combined_minimum_size().x) : 0) + geometry.breakpoints_width +
				geometry.fold_width + geometry.minimap_reserved + (show_line_numbers ? geometry.numbers_width : 0);
		shows_bar = width > room;
		// With 620 pixels of content and room for 500, the offset can be 120 at most; if all fits,
		// it is 0.
		cursor.scroll_x = shows_bar ? MIN(cursor.scroll_x, width - room) : 0;
		set_bar(h_scroll, shows_bar, width, room, cursor.scroll_x);
	} else {
		cursor.scroll_x = 0;
		set_bar(h_scroll, false);
	}
	if (!guard) {
		return;
	}

	const int rows = text.get_row_count();
	const int visible = get_visible_row_count();
	if (rows > visible) {
		VScrollBar *bar = v_scroll.get();
		if (bar && bar->get_step() != (smooth_scrolling ? 0.25 : 1)) {
			bar->set_step(smooth_scrolling ? 0.25 : 1);
		}
		if (!guard) {
			return;
		}
		// The view keeps its first line when rows above it come or go, unless somebody has moved the bar.
		double value = get_v_scroll();
		// If the bar stands at 40.25 and 5 rows appear above the first line, the value becomes
		// 45.25 and the same text stays in view.
		if (value == shown_v_scroll) {
			value = _get_top_row() + get_v_scroll_fraction();
		}
		const double fraction = visible_rows_fraction();
		// The fraction is added to both the maximum and the page, so the last position is rows -
		// visible: 200.5 - 15.5 = 185.
		set_bar(v_scroll, true, rows + fraction, visible + fraction, value);
	} else {
		// All rows fit, so the view returns to the very top.
		cursor.top_line = 0;
		cursor.top_wrap = 0;
		shown_v_scroll = 0;
		set_bar(v_scroll, false);
	}
	if (guard) {
		// Cleared before the final value is applied, as later moves of the bar must count again.
		syncing_scrollbars = false;
		_apply_v_scroll();
	}
}
