/*
 * Keeps a row of tabs, measures and draws it, and offers it to scripts. Text widths are cached in
 * the tabs and measured again only when marked with -1; _refresh_layout_cache derives widths and
 * offsets from them. Drawing refreshes this cache first, then fixes the final offsets, the close
 * buttons' rectangles and whether arrows are shown. Changes to the row update the state and queue
 * a redraw, so some setters leave the cached layout as it is until then. The current tab
 * influences widths through its box and its close button.
 */
#include "scene/gui/containers/tabs.h"

#include "core/input/input_event.h"
#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "scene/gui/controls/look.h"

// The handler is connected by name, so it must stay bound in _bind_methods.
Tabs::Tabs() { connect("mouse_exited"_name, this, "_on_mouse_exited"_name); }

bool Tabs::_has_close_button(int p_idx) const {
	return close_display_policy == CLOSE_BUTTON_SHOW_ALWAYS ||
			(close_display_policy == CLOSE_BUTTON_SHOW_ACTIVE_ONLY && p_idx == current_tab);
}

// Disabled wins over current. get_tab_width chooses in the same order, so the width fits the box
// that is drawn.
Ref<StyleBox> Tabs::_get_tab_box(int p_idx) const {
	return get_stylebox(tabs[p_idx].disabled ? "tab_disabled"_name : p_idx == current_tab ? "tab_fg"_name : "tab_bg"_name);
}

static int measure_title(const Ref<Font> &p_font, const String &p_title) { return to_pixels(std::ceil(get_text_size(p_font, p_title).x)); }

Tabs::TabLook Tabs::_get_tab_look() const {
	TabLook look;
	look.font = get_font("font"_name);
	look.box = get_box_size(get_stylebox("tab_bg"_name)).x;
	look.current_box = get_box_size(get_stylebox("tab_fg"_name)).x;
	look.disabled_box = get_box_size(get_stylebox("tab_disabled"_name)).x;
	look.separation = get_constant("hseparation"_name);
	// The gap before the button is included here, so a tab adds one number or nothing.
	look.close_button = get_picture_size(get_icon("close"_name)).x + look.separation;
	return look;
}

// Needs a measured text_width, as -1 would be added like any other number. Text 40, icon 16, gap 4
// and box 12 make 72, and a close button of 12 with its gap makes 84.
int Tabs::get_tab_width(int p_idx, const TabLook &p_look) const {
	const Tab &tab = tabs[p_idx];
	double width = tab.text_width;
	if (tab.icon.is_valid()) {
		width += tab.icon->get_width() + (tab.title.empty() ? 0 : p_look.separation);
	}
	width = to_pixels(width + (tab.disabled ? p_look.disabled_box : p_idx == current_tab ? p_look.current_box : p_look.box));
	return to_pixels(width + (_has_close_button(p_idx) ? p_look.close_button : 0));
}

void Tabs::_refresh_layout_cache() {
	const TabLook look = _get_tab_look();
	// One writable pointer for the whole loop, instead of going through the vector's write access
	// for each tab.
	Tab *all = tabs.ptrw();
	int x = 0;
	for (int i = 0; i < tabs.size(); ++i) {
		Tab &tab = all[i];
		if (tab.text_width < 0) {
			tab.text_width = measure_title(look.font, tab.translated_title);
		}
		// Offsets start over at the first shown tab. Widths 50, 60 and 70 with a first tab of 1
		// get the offsets 0, 0 and 60. The alignment is added only in _draw.
		if (i == first_shown_tab) {
			x = 0;
		}
		// Comes after the measuring above, on which it depends.
		tab.width = get_tab_width(i, look);
		tab.x_offset = x;
		x = to_pixels(double(x) + tab.width);
	}
}

void Tabs::_forget_text_widths() {
	for (int i = 0; i < tabs.size(); ++i) {
		tabs.write[i].text_width = -1;
	}
}

// Sums the cached widths of all tabs, the scrolled-out ones included, so the cache must be fresh.
int Tabs::_get_total_width() const {
	double width = 0;
	for (int i = 0; i < tabs.size(); ++i) {
		width += tabs[i].width;
	}
	return to_pixels(width);
}

int Tabs::_get_arrow_limit() const {
	return to_pixels(get_size().x - get_picture_size(get_icon("increment"_name)).x - get_picture_size(get_icon("decrement"_name)).x);
}

// A row that fits as a whole needs no arrows.
int Tabs::_get_row_end(int p_first) const {
	// In a bar of 300 with two arrows of 20, tabs adding up to 290 may use all 300, while 310 must
	// end at 260. Once the row is scrolled, the arrows are needed in any case and the limit is 260
	// too.
	const int width = to_pixels(get_size().x);
	return p_first == 0 && _get_total_width() <= width ? width : _get_arrow_limit();
}

int Tabs::_get_row_start() const {
	// Negative when the tabs don't fit, and the row then starts at 0. With 100 to spare it starts
	// at 50 when centered and at 100 when aligned right.
	const float spare = get_size().x - _get_total_width();
	switch (tab_align) {
		case ALIGN_CENTER: return MAX(to_pixels(spare * 0.5), 0);
		case ALIGN_RIGHT: return MAX(to_pixels(spare), 0);
		default: return 0;
	}
}

void Tabs::_draw() {
	// The inner MAX keeps the range valid for an empty bar, where the first tab becomes 0.
	first_shown_tab = CLAMP(first_shown_tab, 0, MAX(tabs.size() - 1, 0));
	// Must precede the next calls, for the end and the start of the row are both computed from
	// cached widths.
	_refresh_layout_cache();
	const int end = _get_row_end(first_shown_tab);
	more_tabs_right = false;
	int x = _get_row_start();
	for (int i = first_shown_tab; i < tabs.size(); ++i) {
		tabs.write[i].x_offset = x;
		// Only whole tabs are drawn. Widths 100, 100 and 110 in a bar of 300 with 40 for arrows
		// end at 260, so the third, which would reach 310, stops the loop. The sum is a double so
		// that it cannot overflow.
		if (double(x) + tabs[i].width > end) {
			more_tabs_right = true;
			break;
		}
		x = _draw_tab(i, x);
	}
	// Known only after the loop, which finds out whether tabs are left over on the right.
	arrows_shown = first_shown_tab > 0 || more_tabs_right;
	if (arrows_shown) {
		_draw_arrows();
	}
}

// Returns where the next one begins.
int Tabs::_draw_tab(int p_idx, int p_x) {
	const int height = to_pixels(get_size().y);
	const int separation = get_constant("hseparation"_name);
	const Ref<StyleBox> box = _get_tab_box(p_idx);
	Tab &tab = tabs.write[p_idx];
	draw_box(box, this, Rect2(p_x, 0, tab.width, height));

	const int margins = to_pixels(get_box_size(box).y);
	// Centers something of the given height between the box's margins. Height 30, margins of 4
	// above and 6 below and an icon of 16 give 4 + (30 - 10 - 16) / 2 = 6.
	const auto center = [&](float p_height) { return get_box_margin(box, MARGIN_TOP) + (height - margins - p_height) * 0.5f; };
	int x = to_pixels(p_x + get_box_margin(box, MARGIN_LEFT));
	if (tab.icon.is_valid()) {
		draw_picture(tab.icon, this, Point2(x, to_pixels(center(tab.icon->get_height()))));
		x += tab.icon->get_width() + (tab.title.empty() ? 0 : separation);
	}
	if (const Ref<Font> font = get_font("font"_name); font.is_valid()) {
		const Color color = get_color(tab.disabled ? "font_color_disabled"_name
						: p_idx == current_tab	   ? "font_color_fg"_name
												   : "font_color_bg"_name);
		font->draw(get_canvas_item(), Point2(x, to_pixels(center(font->get_height()) + font->get_ascent())), tab.translated_title, color,
				tab.text_width);
	}
	// Advances by the measured width even without a font, to stay in step with get_tab_width.
	x += tab.text_width;

	// Emptied first, so a tab that has lost its close button keeps no rectangle from an earlier
	// drawing.
	tab.close_rect = Rect2();
	if (_has_close_button(p_idx)) {
		const Ref<StyleBox> frame = get_stylebox("button"_name);
		const Ref<Texture> close = get_icon("close"_name);
		const Size2 size = get_box_size(frame) + get_picture_size(close);
		tab.close_rect = Rect2(Point2(x + separation, center(size.y)), size);
		// The frame appears only under the pointer and never on a disabled tab, while the icon
		// below is drawn in each case.
		if (!tab.disabled && hovered_close == p_idx) {
			draw_box(close_pressing ? get_stylebox("button_pressed"_name) : frame, this, tab.close_rect);
		}
		draw_picture(close, this,
				Point2(to_pixels(get_box_margin(frame, MARGIN_LEFT) + tab.close_rect.position.x),
						to_pixels(get_box_margin(frame, MARGIN_TOP) + tab.close_rect.position.y)));
	}
	return to_pixels(double(p_x) + tab.width);
}

void Tabs::_draw_arrows() {
	const Ref<Texture> decrement = get_icon("decrement"_name);
	const Ref<Texture> increment = get_icon("increment"_name);
	const int y = to_pixels((get_size().y - get_picture_size(increment).y) * 0.5);
	// Tabs end at this limit whenever arrows are shown, so the two don't overlap. In a bar of 300
	// with arrows of 20, decrement is at 260 and increment at 280.
	const int limit = _get_arrow_limit();
	// p_number is compared with highlighted_arrow, so 0 and 1 must keep their meaning. An arrow
	// that has nowhere to go is drawn at half opacity and is not highlighted.
	const auto draw_arrow = [&](bool p_works, const Ref<Texture> &p_arrow, const Ref<Texture> &p_highlight, int p_number, float p_x) {
		const Ref<Texture> &arrow = p_works && highlighted_arrow == p_number ? p_highlight : p_arrow;
		if (arrow.is_valid()) {
			draw_texture(arrow, Point2(p_x, y), Color(1, 1, 1, p_works ? 1 : 0.5));
		}
	};
	draw_arrow(first_shown_tab > 0, decrement, get_icon("decrement_highlight"_name), 0, limit);
	draw_arrow(more_tabs_right, increment, get_icon("increment_highlight"_name), 1, limit + get_picture_size(decrement).x);
}

void Tabs::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_DRAW: _draw(); break;
		case NOTIFICATION_RESIZED:
			_refresh_layout_cache();
			_pull_back_first_shown_tab();
			// Both bounds matter: the number is -1 after the last tab was removed, but 0 in a new
			// bar that has no tabs yet.
			if (current_tab >= 0 && current_tab < tabs.size()) {
				ensure_tab_visible(current_tab);
			}
			break;
		case NOTIFICATION_THEME_CHANGED: _forget_text_widths(); break;
		case NOTIFICATION_TRANSLATION_CHANGED:
			for (int i = 0; i < tabs.size(); ++i) {
				// Translated from the title as it was set, never from an earlier translation. The
				// new text has another width, so the measured ones are dropped below.
				tabs.write[i].translated_title = tr(tabs[i].title);
			}
			_forget_text_widths();
			minimum_size_changed();
			update();
			break;
	}
}

Size2 Tabs::get_minimum_size() const {
	const float background = get_box_size(get_stylebox("tab_bg"_name)).y;
	// The tallest of the three boxes counts, whichever are in use, so a tab that becomes disabled
	// or current doesn't change it. Boxes of 8, 10 and 8 with a font of 14 give 24, and an icon of
	// 32 raises that to 32.
	float height = MAX(background, MAX(get_box_size(get_stylebox("tab_fg"_name)).y, get_box_size(get_stylebox("tab_disabled"_name)).y));
	if (const Ref<Font> font = get_font("font"_name); font.is_valid()) {
		height += font->get_height();
	}
	const float close = get_picture_size(get_icon("close"_name)).y + background;
	for (int i = 0; i < tabs.size(); ++i) {
		height = MAX(height, MAX(get_picture_size(tabs[i].icon).y, _has_close_button(i) ? close : 0));
	}
	// No minimum width, since tabs that don't fit are scrolled.
	return Size2(0, height);
}

// In a new bar current_tab is already 0, so the first tab added is the current one without a
// "tab_changed" signal.
void Tabs::add_tab(const String &p_title, const Ref<Texture> &p_icon) {
	Tab tab;
	tab.title = p_title;
	tab.translated_title = tr(p_title);
	tab.icon = p_icon;
	tabs.push_back(tab);
	_refresh_layout_cache();
	_queue_hover_update();
	update();
	minimum_size_changed();
}

void Tabs::remove_tab(int p_idx) {
	FAIL_INDEX(p_idx, tabs.size());
	tabs.remove(p_idx);
	// Keeps the same tab current when an earlier one goes: current 2 becomes 1 after tab 1 is
	// removed. When the current tab itself goes, its left neighbour follows, or the new first tab
	// if there is none on the left. No signal is sent.
	if (current_tab >= p_idx) {
		--current_tab;
	}
	if (current_tab < 0) {
		current_tab = previous_tab = 0;
	}
	// Only matters when the bar has become empty: the size less one is then -1, which stands for
	// no current tab.
	current_tab = MIN(current_tab, tabs.size() - 1);
	_refresh_layout_cache();
	_queue_hover_update();
	update();
	minimum_size_changed();
	_pull_back_first_shown_tab();
}

void Tabs::move_tab(int from, int to) {
	if (from == to) {
		return;
	}
	FAIL_INDEX(from, tabs.size());
	FAIL_INDEX(to, tabs.size());
	// A copy, as the removal destroys the original. "to" is the index after the move: A, B, C, D
	// from 0 to 2 gives B, C, A, D.
	const Tab tab = tabs[from];
	tabs.remove(from);
	tabs.insert(to, tab);
	_refresh_layout_cache();
	update();
}

void Tabs::set_current_tab(int p_current) {
	// Comes before the range check, so setting -1 again on an empty bar is no error.
	if (current_tab == p_current) {
		return;
	}
	FAIL_INDEX(p_current, get_tab_count());
	previous_tab = current_tab;
	current_tab = p_current;
	_refresh_layout_cache();
	update();
	// Sent last, when the state and the layout already are the new ones, so handlers can query the
	// bar and nothing here depends on what they do.
	emit_signal("tab_changed"_name, p_current);
}

void Tabs::set_tab_title(int p_tab, const String &p_title) {
	FAIL_INDEX(p_tab, tabs.size());
	Tab &tab = tabs.write[p_tab];
	tab.title = p_title;
	tab.translated_title = tr(p_title);
	// Makes the next refresh measure the new text. Until then the cached width and offset still
	// describe the old title.
	tab.text_width = -1;
	update();
	minimum_size_changed();
}

String Tabs::get_tab_title(int p_tab) const {
	FAIL_INDEX_V(p_tab, tabs.size(), "");
	// The title as it was set, not the translation that is drawn.
	return tabs[p_tab].title;
}

void Tabs::set_tab_icon(int p_tab, const Ref<Texture> &p_icon) {
	FAIL_INDEX(p_tab, tabs.size());
	tabs.write[p_tab].icon = p_icon;
	update();
	minimum_size_changed();
}

Ref<Texture> Tabs::get_tab_icon(int p_tab) const {
	FAIL_INDEX_V(p_tab, tabs.size(), Ref<Texture>());
	return tabs[p_tab].icon;
}

void Tabs::set_tab_disabled(int p_tab, bool p_disabled) {
	FAIL_INDEX(p_tab, tabs.size());
	tabs.write[p_tab].disabled = p_disabled;
	// The minimum size needs no update, as its height takes in the disabled box at all times.
	update();
}

bool Tabs::get_tab_disabled(int p_tab) const {
	FAIL_INDEX_V(p_tab, tabs.size(), false);
	return tabs[p_tab].disabled;
}

Rect2 Tabs::get_tab_rect(int p_tab) const {
	FAIL_INDEX_V(p_tab, tabs.size(), Rect2());
	// Reads the cache without refreshing it, so after a change of title or icon the old rectangle
	// is returned until the next layout.
	return Rect2(tabs[p_tab].x_offset, 0, tabs[p_tab].width, get_size().y);
}

void Tabs::set_tab_align(TabAlign p_align) {
	// ALIGN_MAX is only the count, so it is refused like any other number outside the enum.
	FAIL_INDEX(p_align, ALIGN_MAX);
	tab_align = p_align;
	update();
}

void Tabs::set_tab_close_display_policy(CloseButtonDisplayPolicy p_policy) {
	FAIL_INDEX(p_policy, CLOSE_BUTTON_MAX);
	close_display_policy = p_policy;
	update();
}

void Tabs::_bind_methods() {
	ClassDB::bind_method({ "_gui_input" }, &Tabs::_gui_input);
	ClassDB::bind_method({ "_update_hover" }, &Tabs::_update_hover);
	ClassDB::bind_method({ "_on_mouse_exited" }, &Tabs::_on_mouse_exited);
	ClassDB::bind_method({ "get_tab_count" }, &Tabs::get_tab_count);
	ClassDB::bind_method({ "set_current_tab", "tab_idx" }, &Tabs::set_current_tab);
	ClassDB::bind_method({ "get_current_tab" }, &Tabs::get_current_tab);
	ClassDB::bind_method({ "get_previous_tab" }, &Tabs::get_previous_tab);
	ClassDB::bind_method({ "set_tab_title", "tab_idx", "title" }, &Tabs::set_tab_title);
	ClassDB::bind_method({ "get_tab_title", "tab_idx" }, &Tabs::get_tab_title);
	ClassDB::bind_method({ "set_tab_icon", "tab_idx", "icon" }, &Tabs::set_tab_icon);
	ClassDB::bind_method({ "get_tab_icon", "tab_idx" }, &Tabs::get_tab_icon);
	ClassDB::bind_method({ "set_tab_disabled", "tab_idx", "disabled" }, &Tabs::set_tab_disabled);
	ClassDB::bind_method({ "get_tab_disabled", "tab_idx" }, &Tabs::get_tab_disabled);
	ClassDB::bind_method({ "remove_tab", "tab_idx" }, &Tabs::remove_tab);
	ClassDB::bind_method({ "add_tab", "title", "icon" }, &Tabs::add_tab, "", Ref<Texture>());
	ClassDB::bind_method({ "set_tab_align", "align" }, &Tabs::set_tab_align);
	ClassDB::bind_method({ "get_tab_align" }, &Tabs::get_tab_align);
	ClassDB::bind_method({ "get_tab_offset" }, &Tabs::get_tab_offset);
	ClassDB::bind_method({ "get_offset_buttons_visible" }, &Tabs::get_offset_buttons_visible);
	ClassDB::bind_method({ "ensure_tab_visible", "idx" }, &Tabs::ensure_tab_visible);
	ClassDB::bind_method({ "get_tab_rect", "tab_idx" }, &Tabs::get_tab_rect);
	ClassDB::bind_method({ "move_tab", "from", "to" }, &Tabs::move_tab);
	ClassDB::bind_method({ "set_tab_close_display_policy", "policy" }, &Tabs::set_tab_close_display_policy);
	ClassDB::bind_method({ "get_tab_close_display_policy" }, &Tabs::get_tab_close_display_policy);
	ClassDB::bind_method({ "set_scrolling_enabled", "enabled" }, &Tabs::set_scrolling_enabled);
	ClassDB::bind_method({ "get_scrolling_enabled" }, &Tabs::get_scrolling_enabled);
	ClassDB::bind_method({ "set_drag_to_rearrange_enabled", "enabled" }, &Tabs::set_drag_to_rearrange_enabled);
	ClassDB::bind_method({ "get_drag_to_rearrange_enabled" }, &Tabs::get_drag_to_rearrange_enabled);
	ClassDB::bind_method({ "set_tabs_rearrange_group", "group_id" }, &Tabs::set_tabs_rearrange_group);
	ClassDB::bind_method({ "get_tabs_rearrange_group" }, &Tabs::get_tabs_rearrange_group);
	ClassDB::bind_method({ "set_select_with_rmb", "enabled" }, &Tabs::set_select_with_rmb);
	ClassDB::bind_method({ "get_select_with_rmb" }, &Tabs::get_select_with_rmb);

	for (const char *name : { "tab_changed", "right_button_pressed", "tab_close", "tab_hover" }) {
		BIND_SIGNAL(MethodInfo(name, PropertyInfo(Variant::INT, "tab")));
	}
	BIND_SIGNAL(MethodInfo("reposition_active_tab_request", PropertyInfo(Variant::INT, "idx_to")));
	BIND_SIGNAL(MethodInfo("tab_clicked", PropertyInfo(Variant::INT, "tab")));

	// The range begins at -1 for a bar without a current tab. The usage shows the property in the
	// editor but doesn't store it.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "current_tab", PROPERTY_HINT_RANGE, "-1,4096,1", PROPERTY_USAGE_EDITOR), "set_current_tab",
			"get_current_tab");
	// The names in an enum hint stand for 0, 1, 2 in turn, so they must follow the order of the
	// enum in the header.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "tab_align", PROPERTY_HINT_ENUM, "Left,Center,Right"), "set_tab_align", "get_tab_align");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "tab_close_display_policy", PROPERTY_HINT_ENUM, "Show Never,Show Active Only,Show Always"),
			"set_tab_close_display_policy", "get_tab_close_display_policy");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "scrolling_enabled"), "set_scrolling_enabled", "get_scrolling_enabled");
	BIND_PROPERTY(
			PropertyInfo(Variant::BOOL, "drag_to_rearrange_enabled"), "set_drag_to_rearrange_enabled", "get_drag_to_rearrange_enabled");

	BIND_ENUM_CONSTANT(ALIGN_LEFT);
	BIND_ENUM_CONSTANT(ALIGN_CENTER);
	BIND_ENUM_CONSTANT(ALIGN_RIGHT);
	BIND_ENUM_CONSTANT(ALIGN_MAX);
	BIND_ENUM_CONSTANT(CLOSE_BUTTON_SHOW_NEVER);
	BIND_ENUM_CONSTANT(CLOSE_BUTTON_SHOW_ACTIVE_ONLY);
	BIND_ENUM_CONSTANT(CLOSE_BUTTON_SHOW_ALWAYS);
	BIND_ENUM_CONSTANT(CLOSE_BUTTON_MAX);
}
