/*
 * Lays out and draws the row of tabs above a container's pages and turns pointer input on it into
 * actions. Each drawing collects the pages anew, measures them and lets _place_tabs settle the
 * arrows, the first tab and tabs_offset, after which last_shown_tab is recorded. The pointer code
 * reads these fields, so a press refers to the last placement. Scrolling only changes
 * first_shown_tab and asks for a redraw, which clamps it. A dragged tab travels as an index and a
 * path, which the receiving container resolves to a page on the drop.
 */
#include "core/input/input_codes.h"
#include "core/input/input_event.h"
#include "core/object/object_guard.h"
#include "scene/gui/containers/tab_container.h"
#include "scene/gui/containers/tabs.h"
#include "scene/gui/controls/look.h"
#include "scene/gui/popups/popup.h"

// A "_tab_name" meta wins over the node's name, and either goes through tr(). Measuring and
// drawing both take the title from here, so they agree on its width.
String TabContainer::_get_shown_title(const Control *p_page) const {
	return tr(p_page->has_meta("_tab_name") ? String(p_page->get_meta("_tab_name")) : String(p_page->get_name()));
}

int TabContainer::_get_tab_width(const Control *p_page, bool p_is_current) const {
	// Width 0 marks a page that has no tab but keeps its index. Drawing and hit testing pass over
	// it without renumbering the others.
	if (p_page->is_set_as_toplevel() || _has_flag(p_page, "_tab_hidden")) {
		return 0;
	}
	const String title = _get_shown_title(p_page);
	double width = to_pixels(get_text_size(get_font("font"_name), title).x);
	if (const Ref<Texture> icon = _get_page_icon(p_page); icon.is_valid()) {
		// The gap counts only between an icon and a title. Title 40, icon 16, gap 4 and box 12
		// make 72, but without a title it is 28. _draw_one_tab advances by the same amounts.
		width += icon->get_width() + (title.empty() ? 0 : get_constant("hseparation"_name));
	}
	// Disabled wins over current, in the same order as in _draw. The boxes may differ in width, so
	// a different order there would draw a tab with the wrong size.
	const StringName &box = _has_flag(p_page, "_tab_disabled") ? "tab_disabled"_name : p_is_current ? "tab_fg"_name : "tab_bg"_name;
	return to_pixels(width + get_box_size(get_stylebox(box)).x);
}

LocalVector<int> TabContainer::_get_tab_widths(const Pages &p_pages) const {
	LocalVector<int> widths;
	widths.reserve(p_pages.size());
	for (uint32_t i = 0; i < p_pages.size(); ++i) {
		widths.push_back(_get_tab_width(p_pages[i], int(i) == current_tab));
	}
	return widths;
}

// The width left for tabs. With a size of 300 and side margins of 8 it is 284. A menu icon 20 wide
// makes it 300 - 16 - 20 + 8 = 272, so tabs that start at 8 may reach 280, where the menu begins.
// It reads arrows_shown, which must be settled before the call.
int TabContainer::_get_header_room() const {
	const int side_margin = get_constant("side_margin"_name);
	double room = to_pixels(get_size().x - 2 * double(side_margin));
	const bool has_menu = get_popup() != nullptr;
	if (has_menu) {
		room -= get_picture_size(get_icon("menu"_name)).x;
	}
	if (arrows_shown) {
		room -= get_picture_size(get_icon("increment"_name)).x + get_picture_size(get_icon("decrement"_name)).x;
	}
	// The buttons reach to the edge.
	return to_pixels(has_menu || arrows_shown ? room + side_margin : room);
}

// Shows tabs again that were scrolled out, as far as there is room for them now.
void TabContainer::_show_tabs_before() {
	const LocalVector<int> widths = _get_tab_widths(_collect_tabs());
	first_shown_tab = MIN(first_shown_tab, MAX(int(widths.size()) - 1, 0));
	const int room = _get_header_room();
	int64_t sum = 0;
	for (uint32_t i = first_shown_tab; i < widths.size(); ++i) {
		sum += widths[i];
	}
	// With room 200, widths 80, 60, 70, 50 and a first tab of 2, the sum starts at 120. Tab 1 fits
	// with 180, tab 0 would need 260, so the row begins at 1.
	while (first_shown_tab > 0 && sum + widths[first_shown_tab - 1] <= room) {
		sum += widths[--first_shown_tab];
	}
}

// Returns the index after the last tab to draw, and sets arrows_shown, first_shown_tab and
// tabs_offset on the way.
int TabContainer::_place_tabs(const LocalVector<int> &p_widths) {
	const int side_margin = get_constant("side_margin"_name);
	int64_t total = 0;
	for (const int width : p_widths) {
		total += width;
	}
	// Cleared first, because _get_header_room() would otherwise take off the arrows of the
	// previous placement.
	arrows_shown = false;
	// The lower bound of 0 keeps arrows away from a row without any width. Arrows therefore imply
	// at least one tab, which the clamp below needs for a valid range.
	arrows_shown = total > MAX(_get_header_room() - (get_popup() ? side_margin : 0), 0);
	first_shown_tab = arrows_shown ? CLAMP(first_shown_tab, 0, int(p_widths.size()) - 1) : 0;

	// Asked again, since the arrows just decided on take their share.
	const int room = _get_header_room();
	int64_t row = 0;
	int end = first_shown_tab;
	// One tab is always shown, whatever its width.
	while (end < int(p_widths.size()) && (row == 0 || row + p_widths[end] <= room)) {
		// Hidden tabs leave the row at 0, so the exemption goes to the first tab that has a width:
		// widths 0, 400 and 50 in a room of 200 give an end of 2.
		row += p_widths[end++];
	}
	// With margin 8, room 200 and a row of 100, the tabs start at 8, 58 or 108.
	switch (tab_align) {
		case ALIGN_LEFT: tabs_offset = side_margin; break;
		case ALIGN_CENTER: tabs_offset = side_margin + room / 2 - to_pixels(row) / 2; break;
		case ALIGN_RIGHT: tabs_offset = side_margin + room - to_pixels(row); break;
	}
	return end;
}

void TabContainer::_draw() {
	const Size2 size = get_size();
	const Ref<StyleBox> panel = get_stylebox("panel"_name);
	if (!tabs_visible) {
		draw_box(panel, this, Rect2(Point2(), size));
		return;
	}
	const int header_height = _get_header_height();
	const Rect2 page_area(0, header_height, size.x, size.y - header_height);
	const Pages pages = _collect_tabs();
	const LocalVector<int> widths = _get_tab_widths(pages);
	const int end = _place_tabs(widths);

	// The panel's place in the drawing order decides what it covers. Drawn here, it lies under all
	// tabs; drawn after the loop, it covers the lower edge of the others where they overlap, and
	// only the current tab lies above it.
	if (all_tabs_in_front) {
		draw_box(panel, this, page_area);
	}
	int x = tabs_offset;
	int current_x = 0;
	bool is_current_in_front = false;
	last_shown_tab = first_shown_tab;
	for (int i = first_shown_tab; i < end; ++i) {
		if (widths[i] == 0) {
			continue;
		}
		// Tested before the current tab, so a disabled current page is drawn in its turn and is
		// not raised above the panel.
		if (_has_flag(pages[i], "_tab_disabled")) {
			_draw_one_tab("tab_disabled"_name, "font_color_disabled"_name, pages[i], x, widths[i]);
		} else if (i == current_tab) {
			is_current_in_front = true;
			current_x = x;
		} else {
			_draw_one_tab("tab_bg"_name, "font_color_bg"_name, pages[i], x, widths[i]);
		}
		x += widths[i];
		last_shown_tab = i;
	}
	if (!all_tabs_in_front) {
		draw_box(panel, this, page_area);
	}
	if (is_current_in_front) {
		_draw_one_tab("tab_fg"_name, "font_color_fg"_name, pages[current_tab], current_x, widths[current_tab]);
	}
	_draw_buttons(pages.size());
}

void TabContainer::_draw_one_tab(const StringName &p_box, const StringName &p_color, const Control *p_page, int p_x, int p_width) {
	const int height = _get_header_height();
	const Ref<StyleBox> box = get_stylebox(p_box);
	draw_box(box, this, Rect2(p_x, 0, p_width, height));

	const String title = _get_shown_title(p_page);
	int x = to_pixels(get_box_margin(box, MARGIN_LEFT) + p_x);
	// The vertical middle of the area inside the box. Height 30 with margins of 4 above and 6
	// below gives 4 + 20 / 2 = 14.
	const int middle = to_pixels(to_pixels(get_box_margin(box, MARGIN_TOP)) + (height - get_box_size(box).y) * 0.5);
	if (const Ref<Texture> icon = _get_page_icon(p_page); icon.is_valid()) {
		draw_picture(icon, this, Point2(x, middle - icon->get_height() / 2));
		if (!title.empty()) {
			x += icon->get_width() + get_constant("hseparation"_name);
		}
	}
	if (const Ref<Font> font = get_font("font"_name); font.is_valid()) {
		// Text is placed by its baseline: with middle 14, font height 14 and ascent 11 it is 14 -
		// 7 + 11 = 18.
		const int baseline = to_pixels(middle - font->get_height() * 0.5 + font->get_ascent());
		font->draw(get_canvas_item(), Point2(x, baseline), title, get_color(p_color));
	}
}

void TabContainer::_draw_buttons(int p_tab_count) {
	int x = to_pixels(get_size().x);
	const int height = _get_header_height();
	// Each call moves x to the left by the plain icon's width, so buttons are laid from the right
	// edge inwards. The highlighted picture takes the plain one's place and cannot shift its
	// neighbours.
	const auto draw_button = [&](HeaderButton p_button, bool p_works, const StringName &p_icon, const StringName &p_highlight) {
		const Ref<Texture> plain = get_icon(p_icon);
		const Ref<Texture> picture = p_works && highlighted_button == p_button ? get_icon(p_highlight) : plain;
		const Size2 size = get_picture_size(plain);
		x -= to_pixels(size.x);
		if (picture.is_valid()) {
			draw_texture(picture, Point2(x, (height - to_pixels(size.y)) / 2), Color(1, 1, 1, p_works ? 1 : 0.5));
		}
	};
	if (get_popup()) {
		draw_button(BUTTON_MENU, true, "menu"_name, "menu_highlight"_name);
	}
	if (arrows_shown) {
		draw_button(BUTTON_INCREMENT, last_shown_tab < p_tab_count - 1, "increment"_name, "increment_highlight"_name);
		draw_button(BUTTON_DECREMENT, first_shown_tab > 0, "decrement"_name, "decrement_highlight"_name);
	}
}

// Walks the buttons in the order of _draw_buttons. With a size of 300 and icons of 20, 16 and 16,
// the menu begins at 280, increment at 264 and decrement at 248. p_with_border tells whether x =
// 280 itself belongs to the menu.
TabContainer::HeaderButton TabContainer::_get_button_at(float p_x, bool p_with_border) const {
	float edge = get_size().x;
	// Moves the edge as a side effect, so it must be called only for buttons that are shown. The
	// conditions below see to that by testing for the button first.
	const auto is_hit = [&](const StringName &p_icon) {
		edge -= get_picture_size(get_icon(p_icon)).x;
		return p_with_border ? p_x >= edge : p_x > edge;
	};
	if (get_popup() && is_hit("menu"_name)) {
		return BUTTON_MENU;
	}
	if (arrows_shown && is_hit("increment"_name)) {
		return BUTTON_INCREMENT;
	}
	return arrows_shown && is_hit("decrement"_name) ? BUTTON_DECREMENT : BUTTON_NONE;
}

int TabContainer::_find_tab_at_point(const Point2 &p_point) const {
	if (p_point.x < tabs_offset || p_point.y > _get_header_height() || _get_button_at(p_point.x, false) != BUTTON_NONE) {
		return -1;
	}
	// Pages may have gone since the last drawing.
	const Pages pages = _collect_tabs();
	double x = p_point.x - tabs_offset;
	for (int i = first_shown_tab; i <= last_shown_tab && i < int(pages.size()); ++i) {
		const int width = _get_tab_width(pages[i], i == current_tab);
		// A tab owns its left edge but not its right one: with offset 8 and widths 50 and 40, x =
		// 58 is in the second. x is never negative here, so a tab of width 0 cannot match.
		if (x < width) {
			return i;
		}
		x -= width;
	}
	return -1;
}

void TabContainer::_highlight(HeaderButton p_button) {
	if (highlighted_button != p_button) {
		highlighted_button = p_button;
		update();
	}
}

// Opens the menu with its right edge below the button.
void TabContainer::_open_popup() {
	// Handlers of the signal may delete this container or change the menu, so the popup is looked
	// up only afterwards.
	const ObjectGuard guard(this);
	emit_signal("pre_popup_pressed"_name);
	Popup *popup = guard ? get_popup() : nullptr;
	if (!popup) {
		return;
	}
	const Vector2 scale = get_global_transform().get_scale();
	const float width = MAX(popup->get_size().x, popup->get_combined_minimum_size().x);
	Point2 place = get_global_position();
	// Sizes are local and the place is global, hence the scales. At x 100 with size 300, scale 1
	// and a menu 120 wide, it opens at 280 and ends at 400.
	place.x += get_size().x * scale.x - width * popup->get_global_transform().get_scale().x;
	place.y += get_picture_size(get_icon("menu"_name)).y * scale.y;
	const ObjectGuard popup_guard(popup);
	popup->set_global_position(place);
	if (popup_guard) {
		popup->popup();
	}
}

void TabContainer::_press(const Point2 &p_position) {
	if (p_position.x < tabs_offset || p_position.y > _get_header_height()) {
		return;
	}
	switch (_get_button_at(p_position.x, false)) {
		case BUTTON_MENU: _open_popup(); break;
		case BUTTON_INCREMENT:
			// Both arrows stop at the ends of the row, under the same conditions by which
			// _draw_buttons dims them.
			if (last_shown_tab < get_tab_count() - 1) {
				++first_shown_tab;
				update();
			}
			break;
		case BUTTON_DECREMENT:
			if (first_shown_tab > 0) {
				--first_shown_tab;
				update();
			}
			break;
		case BUTTON_NONE:
			if (const int tab = _find_tab_at_point(p_position); tab >= 0 && !get_tab_disabled(tab)) {
				set_current_tab(tab);
			}
			break;
	}
}

void TabContainer::_gui_input(const Ref<InputEvent> &p_event) {
	FAIL_IF(p_event.is_null());
	if (const InputEventMouseButton *button = cast_to<InputEventMouseButton>(p_event.ptr())) {
		if (button->is_pressed() && button->get_button_index() == BUTTON_LEFT) {
			_press(button->get_position());
		}
	} else if (const InputEventMouseMotion *motion = cast_to<InputEventMouseMotion>(p_event.ptr())) {
		const Point2 place = motion->get_position();
		const bool is_in_header = place.x >= tabs_offset && place.y <= _get_header_height();
		_highlight(is_in_header ? _get_button_at(place.x, true) : BUTTON_NONE);
	}
}

Variant TabContainer::get_drag_data(const Point2 &p_position) {
	// Without dragging enabled, or away from a tab, the index is -1 and the empty Variant means
	// that there is nothing to drag.
	const int tab = drag_to_rearrange_enabled ? _find_tab_at_point(p_position) : -1;
	if (tab < 0) {
		return Variant();
	}
	set_drag_preview(Tabs::make_drag_preview(get_tab_icon(tab), get_tab_title(tab)));
	Dictionary data;
	data["type"] = "tabc_element";
	data["tabc_element"] = tab;
	data["from_path"] = get_path();
	return data;
}

// The container that the page comes from, when it may come here.
TabContainer *TabContainer::_find_drag_source(const Dictionary &p_data) const {
	// Moves within the same container need no group. Between two containers both must have the
	// same one, and -1 stands for none, so two containers left at -1 exchange nothing.
	if (!drag_to_rearrange_enabled || String(p_data.get("type", "")) != "tabc_element") {
		return nullptr;
	}
	const NodePath path = p_data.get("from_path", NodePath());
	if (path == get_path()) {
		return const_cast<TabContainer *>(this);
	}
	TabContainer *source = rearrange_group != -1 ? cast_to<TabContainer>(get_node(path)) : nullptr;
	return source && source->rearrange_group == rearrange_group ? source : nullptr;
}

bool TabContainer::can_drop_data(const Point2 &p_position, const Variant &p_data) const { return _find_drag_source(p_data) != nullptr; }

void TabContainer::drop_data(const Point2 &p_position, const Variant &p_data) {
	const Dictionary data = p_data;
	TabContainer *source = _find_drag_source(data);
	Control *page = source ? source->get_tab_control(data.get("tabc_element", -1)) : nullptr;
	if (!page) {
		return;
	}
	// Looked up before the page moves, while the tabs still are as the user saw them.
	int target = _find_tab_at_point(p_position);
	const ObjectGuard guard(this);
	const ObjectGuard page_guard(page);
	if (source != this) {
		source->remove_child(page);
		if (guard && page_guard) {
			add_child(page);
		}
	}
	// Removing and adding run foreign code through notifications, so the page may be gone or have
	// another parent by now.
	if (!guard || !page_guard || page->get_parent() != this) {
		return;
	}
	// Tabs are counted anew, for there may be other children between the pages.
	const Pages pages = _collect_tabs();
	// A drop beside the tabs goes to the end. Otherwise the page takes the target's number: A
	// dropped on C in A, B, C gives B, C, A.
	target = target < 0 ? int(pages.size()) - 1 : MIN(target, int(pages.size()) - 1);
	move_child(page, pages[target]->get_position_in_parent());
	if (guard) {
		set_current_tab(target);
	}
	if (guard && source != this) {
		emit_signal("tab_changed"_name, target);
	}
	if (guard) {
		update();
	}
}
