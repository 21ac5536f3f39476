/*
 * Measures, hit-tests and paints the rows of the menu, all from theme values read anew at each
 * call. Drawing walks the items from top to bottom with a pen, and the hit test repeats that walk
 * with the same row heights, so the two have to change together. The minimum size is summed up on
 * its own and has to leave room for the same columns. Drawing also stores the top of each row in
 * its item, where the code that scrolls the menu and places submenus finds it.
 */
#include "scene/gui/controls/look.h"
#include "scene/gui/popups/popup_menu.h"

// What the theme has for all rows.
struct PopupMenu::Look {
	Ref<StyleBox> panel;
	Ref<Font> font;
	float font_height;
	Size2 size;
	// Where the panel's content ends.
	float right;
};

static float get_height(const Ref<Font> &p_font) { return p_font.is_valid() ? p_font->get_height() : 0; }

// Separators ignore min_item_height. With a font 14 high, an icon 16 high and a minimum of 20, an
// item gets 20 and a separator 16.
float PopupMenu::_get_row_height(const Item &p_item, float p_font_height) const {
	const float height = MAX(get_picture_size(p_item.icon).y, p_font_height);
	return p_item.separator ? height : MAX(height, float(min_item_height));
}

int PopupMenu::_item_index_at(const Point2 &p_point) const {
	// has_point() also accepts places beside the menu, such as the hide zones, and those belong to
	// no row.
	if (p_point.x < 0 || p_point.x >= get_size().x) {
		return -1;
	}
	const Ref<StyleBox> panel = get_stylebox("panel"_name);
	const int separation = get_constant("vseparation"_name);
	const float font_height = get_height(get_font("font"_name));
	float bottom = panel.is_valid() ? panel->get_offset().y : 0;
	if (bottom > p_point.y) {
		return -1;
	}
	// The separation is added after the first row, too, so the gap below a row belongs to that
	// row. With an offset of 4, a separation of 4 and rows of 20, row 0 is drawn from 4 to 24 but
	// is hit from 4 up to 28, where row 1 begins.
	for (uint32_t i = 0; i < items.size(); ++i) {
		bottom += separation + _get_row_height(items[i], font_height);
		if (p_point.y < bottom) {
			return int(i);
		}
	}
	return -1;
}

// The widest icon, text and accelerator may come from different rows: each column has one width
// for the whole menu, and the three are added up at the end.
Size2 PopupMenu::get_minimum_size() const {
	const int vseparation = get_constant("vseparation"_name);
	const int hseparation = get_constant("hseparation"_name);
	const Ref<Font> font = get_font("font"_name);
	const int font_height = to_pixels(get_height(font));
	const float submenu_width = get_picture_size(get_icon("submenu"_name)).x;
	Size2 size = get_box_size(get_stylebox("panel"_name));
	float text_width = 0;
	float icon_width = 0;
	int accel_width = 0;
	bool has_checks = false;
	for (uint32_t i = 0; i < items.size(); ++i) {
		const Item &item = items[i];
		float height = font_height;
		if (item.icon.is_valid()) {
			const Size2 icon = item.icon->get_size();
			height = MAX(MAX(icon.y, height), float(min_item_height));
			icon_width = MAX(icon_width, hseparation + icon.x);
		}
		has_checks |= item.check_type != CHECK_NONE;
		if (!item.separator) {
			height = MAX(height, float(min_item_height));
		}
		size.y += height + (i > 0 ? vseparation : 0);
		if (item.shows_accel()) {
			accel_width = MAX(accel_width, to_pixels(2 * hseparation + get_text_size(font, _get_accel_text(int(i))).x));
		}
		// The submenu arrow counts as part of its own row's text, so it widens the menu only if
		// that row becomes the widest.
		const float width = get_text_size(font, item.translated_text).x + (item.submenu.empty() ? 0 : submenu_width);
		text_width = MAX(text_width, width);
	}
	size.x += icon_width + text_width + accel_width;
	// Only the pictures of the checked state are measured, so checking an item does not change the
	// width.
	if (has_checks) {
		size.x += MAX(get_picture_size(get_icon("checked"_name)).x, get_picture_size(get_icon("radio_checked"_name)).x) + hseparation;
	}
	return size;
}

void PopupMenu::_draw_separator(const Look &p_look, const Item &p_item, const Point2 &p_position, float p_height) const {
	const Ref<StyleBox> line = get_stylebox("separator"_name);
	const int thickness = to_pixels(get_whole_box_size(line).y);
	const float y = p_position.y + Math::floor((p_height - thickness) / 2);
	if (p_item.translated_text.empty()) {
		draw_box(line, this, Rect2(p_position.x, y, p_look.size.x - get_box_size(p_look.panel).x, thickness));
		return;
	}
	// A label splits the line in two around the centre of the menu. In a menu 200 wide, a label of
	// 60 leaves a gap from 70 to 130.
	const int text_width = to_pixels(get_text_size(p_look.font, p_item.translated_text).x);
	const int centre = to_pixels(p_look.size.x / 2);
	const float left_end = centre - text_width / 2;
	const float right_begin = centre + text_width / 2;
	// A label as wide as the content leaves no room for a line, and the width would be zero or
	// negative.
	if (left_end > p_position.x) {
		draw_box(get_stylebox("labeled_separator_left"_name), this, Rect2(p_position.x, y, left_end - p_position.x, thickness));
	}
	if (right_begin < p_look.right) {
		draw_box(get_stylebox("labeled_separator_right"_name), this, Rect2(right_begin, y, p_look.right - right_begin, thickness));
	}
}

void PopupMenu::_draw() {
	Look look;
	look.panel = get_stylebox("panel"_name);
	look.font = get_font("font"_name);
	look.font_height = get_height(look.font);
	look.size = get_size();
	look.right = look.size.x - get_box_margin(look.panel, MARGIN_RIGHT);
	const Ref<StyleBox> hover = get_stylebox("hover"_name);
	const Ref<Texture> submenu = get_icon("submenu"_name);
	// By type and state.
	const Ref<Texture> marks[2][2] = { { get_icon("unchecked"_name), get_icon("checked"_name) },
		{ get_icon("radio_unchecked"_name), get_icon("radio_checked"_name) } };
	const int vseparation = get_constant("vseparation"_name);
	const int hseparation = get_constant("hseparation"_name);
	const Color color = get_color("font_color"_name);
	const Color color_disabled = get_color("font_color_disabled"_name);
	const Color color_hover = get_color("font_color_hover"_name);
	const Color color_accel = get_color("font_color_accel"_name);
	const Color color_separator = get_color("font_color_separator"_name);
	const float ascent = look.font.is_valid() ? look.font->get_ascent() : 0;
	const float panel_width = get_box_size(look.panel).x;
	const RID canvas_item = get_canvas_item();

	float icon_width = 0;
	bool has_checks = false;
	// Text begins at the same x in all rows, so the columns are measured before the first row is
	// drawn. Check marks 16 wide, icons 24 wide and an hseparation of 4 give an indent of 20 + 28
	// = 48.
	for (const Item &item : items) {
		icon_width = MAX(icon_width, get_picture_size(item.icon).x);
		has_checks |= item.check_type != CHECK_NONE;
	}
	const float check_width = has_checks ? MAX(get_picture_size(marks[0][1]).x, get_picture_size(marks[1][1]).x) + hseparation : 0;
	const float text_indent = check_width + (icon_width > 0 ? icon_width + hseparation : 0);

	draw_box(look.panel, this, Rect2(Point2(), look.size));
	Point2 pen = look.panel.is_valid() ? look.panel->get_offset() : Point2();
	for (uint32_t i = 0; i < items.size(); ++i) {
		Item &item = items[i];
		const bool is_current = int(i) == current_index;
		pen.y += i > 0 ? vseparation : 0;
		const float height = _get_row_height(item, look.font_height);
		if (is_current) {
			// The box covers half of the gap on either side of the row: with a vseparation of 4, a
			// row of 20 gets a box of 24 that begins 2 above it.
			draw_box(hover, this,
					Rect2(pen.x - hseparation, pen.y - vseparation / 2, look.size.x - panel_width + 2 * hseparation, height + vseparation));
		}
		if (item.separator) {
			_draw_separator(look, item, pen, height);
		}
		const Color picture_color(1, 1, 1, item.disabled ? 0.5f : 1);
		const auto draw_centred = [&](const Ref<Texture> &p_picture, float p_x) {
			if (p_picture.is_valid()) {
				p_picture->draw(
						canvas_item, Point2(p_x, pen.y + Math::floor((height - double(p_picture->get_height())) / 2)), picture_color);
			}
		};
		if (item.check_type != CHECK_NONE) {
			// The comparison and the flag serve as indices: the first picks box or radio, the
			// second unchecked or checked.
			draw_centred(marks[item.check_type == CHECK_RADIO][item.checked], pen.x);
		}
		draw_centred(item.icon, pen.x + check_width);
		if (!item.submenu.empty() && submenu.is_valid()) {
			const Size2 size = submenu->get_size();
			submenu->draw(canvas_item, Point2(look.right - size.x, pen.y + Math::floor(height - double(size.y)) / 2), picture_color);
		}

		// Without a font only the texts are left out; the pen still moves on and the offsets are
		// stored.
		if (look.font.is_valid()) {
			const float baseline = pen.y + ascent + Math::floor((height - double(look.font_height)) / 2);
			const String &text = item.translated_text;
			if (!item.separator) {
				// Disabled goes before highlighted, as typing can highlight a disabled item.
				look.font->draw(canvas_item, Point2(pen.x + text_indent, baseline), text,
						item.disabled		 ? color_disabled
								: is_current ? color_hover
											 : color);
			} else if (!text.empty()) {
				// Centred in the whole menu, not in the panel's content, to match the gap that
				// _draw_separator() leaves.
				const int x = to_pixels((look.size.x - look.font->get_string_size(text).x) / 2);
				look.font->draw(canvas_item, Point2(x, baseline), text, color_separator);
			}
			if (item.shows_accel()) {
				const String accel = _get_accel_text(int(i));
				look.font->draw(canvas_item, Point2(look.right - look.font->get_string_size(accel).x, baseline), accel,
						is_current ? color_hover : color_accel);
			}
		}
		// In the menu's own coordinates, without its scale. _move_into_view() and
		// _activate_submenu() rely on it, so until the first drawing they find 0.
		item.y_offset = to_pixels(pen.y);
		pen.y += height;
	}
}
