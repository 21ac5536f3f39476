/*
 * Shows a text in the manner of a link, without a box for its states. The draw mode decides the
 * colour and, together with `underline_mode`, whether there is a line below; the focus frame, the
 * text and the line are then painted in this order. The size asked for is that of the text alone.
 */
#include "scene/gui/buttons/link_button.h"

#include "core/object/class_db.h"
#include "scene/gui/controls/look.h"

LinkButton::LinkButton() {
	// The focus frame in `_draw` therefore matters only for links that are given another focus
	// mode later.
	set_focus_mode(FOCUS_NONE);
	set_default_cursor_shape(CURSOR_POINTING_HAND);
}

Size2 LinkButton::get_minimum_size() const { return get_text_size(get_font("font"_name), text); }

void LinkButton::_draw() {
	Color color(0, 0, 0);
	bool is_underlined = false;
	// A link underlined on hover has its line while it is hovered or pressed; a disabled one
	// counts as not hovered.
	switch (get_draw_mode()) {
		case DRAW_NORMAL:
			color = get_color("font_color"_name);
			is_underlined = underline_mode == UNDERLINE_MODE_ALWAYS;
			break;
		case DRAW_PRESSED:
		case DRAW_HOVER_PRESSED:
			// The pressed colour is optional in a theme; the normal one stands in for it.
			color = get_color(has_color("font_color_pressed"_name) ? "font_color_pressed"_name : "font_color"_name);
			is_underlined = underline_mode != UNDERLINE_MODE_NEVER;
			break;
		case DRAW_HOVER:
			color = get_color("font_color_hover"_name);
			is_underlined = underline_mode != UNDERLINE_MODE_NEVER;
			break;
		case DRAW_DISABLED:
			color = get_color("font_color_disabled"_name);
			is_underlined = underline_mode == UNDERLINE_MODE_ALWAYS;
			break;
	}
	if (has_focus()) {
		draw_box(get_stylebox("focus"_name), this, Rect2(Point2(), get_size()));
	}
	const Ref<Font> font = get_font("font"_name);
	// Without a font there is no ascent to place the text by, so only the focus frame is shown.
	if (font.is_null()) {
		return;
	}
	draw_string(font, Vector2(0, font->get_ascent()), text, color);
	if (is_underlined) {
		// Measured from the baseline: an ascent of 12 and a spacing of 2 put the line at 14.
		const int y = to_pixels(font->get_ascent() + get_constant("underline_spacing"_name));
		draw_line(Vector2(0, y), Vector2(to_pixels(font->get_string_size(text).x), y), color);
	}
}

void LinkButton::_notification(int p_what) {
	if (p_what == NOTIFICATION_DRAW) {
		_draw();
	}
}

void LinkButton::set_text(const String &p_text) {
	text = p_text;
	update();
	minimum_size_changed();
}

void LinkButton::set_underline_mode(UnderlineMode p_mode) {
	underline_mode = p_mode;
	// The line isn't part of the minimum size, so no new size is announced.
	update();
}

void LinkButton::_bind_methods() {
	ClassDB::bind_method({ "set_text", "text" }, &LinkButton::set_text);
	ClassDB::bind_method({ "get_text" }, &LinkButton::get_text);
	ClassDB::bind_method({ "set_underline_mode", "underline_mode" }, &LinkButton::set_underline_mode);
	ClassDB::bind_method({ "get_underline_mode" }, &LinkButton::get_underline_mode);

	BIND_ENUM_CONSTANT(UNDERLINE_MODE_ALWAYS);
	BIND_ENUM_CONSTANT(UNDERLINE_MODE_ON_HOVER);
	BIND_ENUM_CONSTANT(UNDERLINE_MODE_NEVER);

	BIND_PROPERTY(PropertyInfo(Variant::STRING, "text"), "set_text", "get_text");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "underline", PROPERTY_HINT_ENUM, "Always,On Hover,Never"), "set_underline_mode",
			"get_underline_mode");
}
