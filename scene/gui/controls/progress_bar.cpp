/*
 * Draws a bar in layers: the background box, then the filling cut to the ratio that `Range`
 * reports, then the percentage as text. Boxes, font and colour are looked up in the theme at each
 * use, and a missing box or font is skipped.
 */
#include "scene/gui/controls/progress_bar.h"

#include "core/object/class_db.h"
#include "scene/gui/controls/look.h"

ProgressBar::ProgressBar() {
	set_v_size_flags(0);
	// Finer than the 1 that `Range` starts with, so that a bar from 0 to 1 has 100 steps and not
	// one.
	set_step(0.01);
}

Size2 ProgressBar::get_minimum_size() const {
	const Size2 background = get_box_size(get_stylebox("bg"_name));
	const Size2 filling = get_box_size(get_stylebox("fg"_name));
	Size2 size(MAX(background.x, filling.x), MAX(background.y, filling.y));
	if (!percent_visible) {
		return Size2(MAX(size.x, 1.0f), MAX(size.y, 1.0f));
	}
	// The text needs the height of the font within the background's margins.
	if (const Ref<Font> font = get_font("font"_name); font.is_valid()) {
		size.y = MAX(size.y, font->get_height() + background.y);
	}
	return size;
}

void ProgressBar::_notification(int p_what) {
	if (p_what != NOTIFICATION_DRAW) {
		return;
	}
	const RID item = get_canvas_item();
	const Size2 size = get_size();
	if (const Ref<StyleBox> background = get_stylebox("bg"_name); background.is_valid()) {
		background->draw(item, Rect2(Point2(), size));
	}
	if (const Ref<StyleBox> filling = get_stylebox("fg"_name); filling.is_valid()) {
		const float ratio = get_as_ratio();
		const float ends = filling->get_minimum_size().x;
		// The ends of the box are drawn at any length, so only the rest of the width follows the
		// ratio. With a width of 200 and ends of 10, half is 95 + 10 = 105 and full is 190 + 10 =
		// 200. At a length of 0 nothing is drawn, or the ends would show.
		const int length = to_pixels((size.x - to_pixels(ends)) * ratio);
		if (length > 0) {
			filling->draw(item, Rect2(0, 0, length + ends, size.y));
		}
	}
	if (const Ref<Font> font = get_font("font"_name); percent_visible && font.is_valid()) {
		// Text is placed by its baseline: at a height of 30, a font of height 20 and ascent 15
		// starts at 15 + 5 = 20.
		const Point2 start(0, Math::floor(font->get_ascent() + (size.y - font->get_height()) * 0.5));
		// Of 29 in 100 the ratio leaves 28.999..., which is 29%, too.
		const int percent = int(get_as_ratio() * 100 + 1e-5);
		font->draw_halign(item, start, HALIGN_CENTER, size.x, itos(percent) + "%", get_color("font_color"_name));
	}
}

void ProgressBar::set_percent_visible(bool p_visible) {
	percent_visible = p_visible;
	update();
}

void ProgressBar::_bind_methods() {
	ClassDB::bind_method({ "set_percent_visible", "visible" }, &ProgressBar::set_percent_visible);
	ClassDB::bind_method({ "is_percent_visible" }, &ProgressBar::is_percent_visible);

	BIND_GROUP("Percent", "percent_");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "percent_visible"), "set_percent_visible", "is_percent_visible");
}
