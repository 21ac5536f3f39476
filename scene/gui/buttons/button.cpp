/*
 * Draws a button in two steps: `_draw_state` picks the box and colours for the draw mode and
 * paints the box and the focus frame, then `_draw_content` lays out icon and text over them.
 * `text` keeps what was set, while `xl_text` is what gets measured and drawn. Setters that change
 * the needed room announce a new minimum size as well as a redraw. Reserved margins move the
 * content but aren't part of the minimum size here, so a subclass that uses them has to add that
 * room itself.
 */
#include "scene/gui/buttons/button.h"

#include "core/object/class_db.h"
#include "scene/gui/controls/look.h"

Button::Button(const String &p_text) {
	set_mouse_filter(MOUSE_FILTER_STOP);
	set_text(p_text);
}

Ref<Texture> Button::_get_shown_icon() const { return icon.is_null() && has_icon("icon"_name) ? get_icon("icon"_name) : icon; }

// A flat button gets its box in the result too, though it isn't painted: `_draw_content` takes its
// margins from there, so the layout is the same with and without it.
Button::StateLook Button::_draw_state() {
	StateLook look;
	// An empty name stands for a colour that the theme need not have.
	const auto take = [&](const StringName &p_box, const StringName &p_text_color, const StringName &p_icon_color) {
		look.box = get_stylebox(p_box);
		look.text_color = get_color(p_text_color);
		// Without such a colour the icon keeps the white of `StateLook`, which leaves the
		// picture's own colours unchanged.
		if (has_color(p_icon_color)) {
			look.icon_color = get_color(p_icon_color);
		}
		if (!flat) {
			draw_box(look.box, this, Rect2(Point2(), get_size()));
		}
	};
	// For the two pressed states a theme may leave out the text colour; hover and disabled ask for
	// theirs directly.
	const auto or_normal = [&](const StringName &p_color) { return has_color(p_color) ? p_color : "font_color"_name; };
	switch (get_draw_mode()) {
		case DRAW_NORMAL: take("normal"_name, "font_color"_name, "icon_color_normal"_name); break;
		case DRAW_HOVER_PRESSED:
			// Only for buttons that were given such a box themselves.
			if (has_stylebox_override("hover_pressed"_name)) {
				take("hover_pressed"_name, or_normal("font_color_hover_pressed"_name), "icon_color_hover_pressed"_name);
				break;
			}
			// Without an override, a hovered pressed button takes box, text colour and icon colour
			// from the pressed state.
			[[fallthrough]];
		case DRAW_PRESSED: take("pressed"_name, or_normal("font_color_pressed"_name), "icon_color_pressed"_name); break;
		case DRAW_HOVER: take("hover"_name, "font_color_hover"_name, "icon_color_hover"_name); break;
		case DRAW_DISABLED: take("disabled"_name, "font_color_disabled"_name, "icon_color_disabled"_name); break;
	}
	// Painted over the state's box but under icon and text, and for flat buttons as well.
	if (has_focus()) {
		draw_box(get_stylebox("focus"_name), this, Rect2(Point2(), get_size()));
	}
	return look;
}

// Gives the icon's rectangle in the button's coordinates, to the right of a reserved left margin.
// An icon that isn't expanded keeps its size: in a button 40 high whose box takes 8, a 16 high
// icon has 32 of room and starts 8 below the box's offset.
Rect2 Button::_place_icon(const Ref<Texture> &p_icon, const Ref<StyleBox> &p_box, const Ref<Font> &p_font) const {
	const Size2 picture = p_icon->get_size();
	const Point2 offset = p_box.is_valid() ? p_box->get_offset() : Point2();
	const float left = reserved_margins[MARGIN_LEFT];
	const float start = left > 0 ? left + get_constant("hseparation"_name) : 0;
	if (!expand_icon) {
		const int room = to_pixels(get_size().y - get_box_size(p_box).y);
		return Rect2(offset.x + start, offset.y + Math::floor((room - double(picture.y)) / 2), picture.x, picture.y);
	}
	// Both sizes are divisors below. The empty rectangle makes `_draw_content` skip the picture.
	if (picture.x <= 0 || picture.y <= 0) {
		return Rect2();
	}
	Size2 room = get_size() - offset * 2;
	// Text that isn't clipped comes first and the icon gets the rest; clipped text can give way,
	// so its width isn't taken off.
	room.x -= get_constant("hseparation"_name) + start + (clip_text ? 0 : get_text_size(p_font, xl_text).x);
	// Fills the height first and falls back to the width, keeping the proportions: a 64 x 32
	// picture in a room of 100 x 40 becomes 80 x 40, in one of 60 x 40 it becomes 60 x 30.
	Size2 size(picture.x * room.y / picture.y, room.y);
	if (size.x > room.x) {
		size = Size2(room.x, picture.y * room.x / picture.x);
	}
	return Rect2(offset.x + start, offset.y + (room.y - size.y) * 0.5, size.x, size.y);
}

void Button::_draw_content(const StateLook &p_look) {
	const Ref<Font> font = get_font("font"_name);
	const Ref<Texture> picture = _get_shown_icon();
	const Size2 size = get_size();
	const Size2 frame = get_box_size(p_look.box);
	const Point2 offset = p_look.box.is_valid() ? p_look.box->get_offset() : Point2();
	const int separation = get_constant("hseparation"_name);
	const float left = reserved_margins[MARGIN_LEFT];
	const float right = reserved_margins[MARGIN_RIGHT];

	Rect2 icon_region;
	float icon_advance = 0;
	if (picture.is_valid()) {
		icon_region = _place_icon(picture, p_look.box, font);
		icon_advance = icon_region.size.x + separation;
	}

	if (font.is_valid()) {
		// The width left for the text, used only with `clip_text`. A button 200 wide with a frame
		// of 16, an icon of 24, a separation of 4 and a left margin of 20 leaves 200 - 16 - 28 -
		// 24 = 132.
		int clip = to_pixels(size.x - frame.x - icon_advance);
		if (left > 0) {
			clip = to_pixels(clip - (separation + left));
		}
		if (right > 0) {
			clip = to_pixels(clip - (separation + right));
		}
		const Size2 text_size = font->get_string_size(xl_text);
		const float start = get_box_margin(p_look.box, MARGIN_LEFT) + icon_advance + (left > 0 ? left + separation : 0);
		// For centred text `pen.x` is the gap left of the text, still without icon and box offset.
		// A left margin of 20 moves the text by half of that, 10.
		Point2 pen((size.x - frame.x - icon_advance - text_size.x - (right - left)) * 0.5, (size.y - frame.y - text_size.y) * 0.5);
		switch (align) {
			case ALIGN_LEFT:
				// `start` is counted from the button's edge and includes the box's margin, so only
				// y still needs the offset.
				pen.x = start;
				pen.y += offset.y;
				break;
			// Text wider than its room has a negative gap; the limit of 0 keeps it from running
			// back over the icon.
			case ALIGN_CENTER: pen = Point2(MAX(pen.x, 0.0f) + icon_advance, pen.y) + offset; break;
			case ALIGN_RIGHT:
				pen.x = size.x - get_box_margin(p_look.box, MARGIN_RIGHT) - text_size.x - (right > 0 ? right + separation : 0);
				pen.y += offset.y;
				break;
		}
		if (clip_text) {
			// What is too long loses its end, not its beginning.
			pen.x = MAX(pen.x, start);
		}
		// Up to here y is the top of the text, but the font draws from the baseline.
		pen.y += font->get_ascent();
		font->draw(get_canvas_item(), pen.floor(), xl_text, p_look.text_color, clip_text ? clip : -1);
	}

	// The width is 0 for an empty picture and can be negative for an expanded one when the text
	// leaves no room.
	if (icon_region.size.x > 0) {
		Color color = p_look.icon_color;
		if (is_disabled()) {
			// Replaces the alpha of the theme's icon colour rather than scaling it.
			color.a = 0.4f;
		}
		draw_texture_rect_region(picture, icon_region, Rect2(Point2(), picture->get_size()), color, false, Ref<Texture>(), false);
	}
}

void Button::_notification(int p_what) {
	// Of no class; whoever sends it wants the text gone.
	constexpr int NOTIFICATION_CLEAR = 28;

	switch (p_what) {
		case NOTIFICATION_TRANSLATION_CHANGED:
			// Derived from `text` again, so a text put there by `reset_xl_text` is lost when the
			// language changes.
			xl_text = tr(text);
			minimum_size_changed();
			update();
			break;
		case NOTIFICATION_DRAW: _draw_content(_draw_state()); break;
		case NOTIFICATION_CLEAR: set_text(""); break;
	}
}

// Uses the "normal" box in every state, so hovering or pressing doesn't change the size. Text of
// 50 x 14, an icon of 16 x 16, a separation of 4 and a box of 12 x 8 make 82 x 24.
Size2 Button::get_minimum_size() const {
	Size2 size = get_text_size(get_font("font"_name), xl_text);
	if (clip_text) {
		// Clipped text asks for no width, but its height still counts.
		size.x = 0;
	}
	if (!expand_icon) {
		if (const Ref<Texture> picture = _get_shown_icon(); picture.is_valid()) {
			size.y = MAX(size.y, float(picture->get_height()));
			size.x += picture->get_width() + (xl_text.empty() ? 0 : get_constant("hseparation"_name));
		}
	}
	return get_box_size(get_stylebox("normal"_name)) + size;
}

void Button::_set_reserved_margin(Margin p_margin, float p_value) {
	FAIL_INDEX((int)p_margin, 4);
	reserved_margins[p_margin] = p_value;
}

void Button::set_text(const String &p_text) {
	// Setting the same text again changes nothing, not even a text shown through `reset_xl_text`.
	if (text == p_text) {
		return;
	}
	text = p_text;
	xl_text = tr(p_text);
	update();
	minimum_size_changed();
}

void Button::set_button_icon(const Ref<Texture> &p_icon) {
	if (icon == p_icon) {
		return;
	}
	icon = p_icon;
	update();
	minimum_size_changed();
}

void Button::set_expand_icon(bool p_enabled) {
	expand_icon = p_enabled;
	update();
	minimum_size_changed();
}

void Button::set_flat(bool p_enabled) {
	// The box counts in the minimum size whether it is painted or not, so a redraw is enough.
	flat = p_enabled;
	update();
}

void Button::set_clip_text(bool p_enabled) {
	clip_text = p_enabled;
	update();
	minimum_size_changed();
}

void Button::set_text_align(TextAlign p_align) {
	align = p_align;
	update();
}

void Button::_bind_methods() {
	ClassDB::bind_method({ "set_text", "text" }, &Button::set_text);
	ClassDB::bind_method({ "get_text" }, &Button::get_text);
	ClassDB::bind_method({ "reset_xl_text" }, &Button::reset_xl_text);
	ClassDB::bind_method({ "set_button_icon", "texture" }, &Button::set_button_icon);
	ClassDB::bind_method({ "get_button_icon" }, &Button::get_button_icon);
	ClassDB::bind_method({ "set_expand_icon" }, &Button::set_expand_icon);
	ClassDB::bind_method({ "is_expand_icon" }, &Button::is_expand_icon);
	ClassDB::bind_method({ "set_flat", "enabled" }, &Button::set_flat);
	ClassDB::bind_method({ "is_flat" }, &Button::is_flat);
	ClassDB::bind_method({ "set_clip_text", "enabled" }, &Button::set_clip_text);
	ClassDB::bind_method({ "get_clip_text" }, &Button::get_clip_text);
	ClassDB::bind_method({ "set_text_align", "align" }, &Button::set_text_align);
	ClassDB::bind_method({ "get_text_align" }, &Button::get_text_align);

	BIND_ENUM_CONSTANT(ALIGN_LEFT);
	BIND_ENUM_CONSTANT(ALIGN_CENTER);
	BIND_ENUM_CONSTANT(ALIGN_RIGHT);

	BIND_PROPERTY(PropertyInfo(Variant::STRING, "text", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_DEFAULT_INTL), "set_text", "get_text");
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "icon", PROPERTY_HINT_RESOURCE_TYPE, "Texture"), "set_button_icon", "get_button_icon");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "flat"), "set_flat", "is_flat");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "clip_text"), "set_clip_text", "get_clip_text");
	// The property holds the number, so the names in the hint must keep the order of `TextAlign`.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "align", PROPERTY_HINT_ENUM, "Left,Center,Right"), "set_text_align", "get_text_align");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "expand_icon"), "set_expand_icon", "is_expand_icon");
}
