/*
 * Builds the measuring, wrapping, aligning and drawing of strings on the virtual calls for single
 * characters. Each step moves the pen by the advance that the font returns and passes the
 * following character along. `draw_halign` measures the string first, then leaves the drawing and
 * clipping to `draw`.
 */
#include "scene/fonts/font.h"

#include "core/object/class_db.h"

Size2 Font::get_string_size(const String &p_string) const {
	float width = 0;
	// The last round reads one past the final character, which gives the 0 that marks the end.
	for (int i = 0; i < p_string.length(); ++i) {
		width += get_char_size(p_string[i], p_string[i + 1]).x;
	}
	return Size2(width, get_height());
}

Size2 Font::get_wordwrap_string_size(const String &p_string, float p_width) const {
	FAIL_IF_V(p_width <= 0, Vector2(0, get_height()));
	if (p_string.empty()) {
		return Size2(p_width, get_height());
	}
	const float blank = get_char_size(' ').x;
	float height = 0;
	for (const String &line : p_string.split("\n")) {
		height += get_height();
		float line_width = 0;
		// With a width of 100 and blanks of 5, words of 40 and 50 reach 95 and share a line; one
		// of 30 then starts the next.
		for (const String &word : line.split(" ")) {
			const float word_width = get_string_size(word).x;
			line_width += word_width;
			if (line_width > p_width) {
				height += get_height();
				line_width = word_width;
			} else {
				line_width += blank;
			}
		}
	}
	return Size2(p_width, height);
}

// Outlines are drawn in a pass of their own, as they would otherwise cover the neighbour drawn
// before. That pass also settles how many characters fit, and the second keeps to `drawn`.
void Font::draw(const RID &p_canvas_item, const Vector2 &p_position, const String &p_string, const Color &p_modulate, int p_clip_w,
		const Color &p_outline_modulate) const {
	const bool outline = has_outline();
	float offset = 0;
	int drawn = 0;
	for (; drawn < p_string.length(); ++drawn) {
		// The advance is cut to whole pixels: at offset 24 with a clip of 30, a character of 6.9
		// still fits and one of 7 doesn't.
		if (p_clip_w >= 0 && offset + int(get_char_size(p_string[drawn]).x) > p_clip_w) {
			break;
		}
		offset += draw_char(p_canvas_item, Vector2(p_position.x + offset, p_position.y), p_string[drawn], p_string[drawn + 1],
				outline ? p_outline_modulate : p_modulate, outline);
	}
	if (outline) {
		offset = 0;
		for (int i = 0; i < drawn; ++i) {
			offset +=
					draw_char(p_canvas_item, Vector2(p_position.x + offset, p_position.y), p_string[i], p_string[i + 1], p_modulate, false);
		}
	}
}

void Font::draw_halign(const RID &p_canvas_item, const Vector2 &p_position, HAlign p_align, float p_width, const String &p_string,
		const Color &p_modulate, const Color &p_outline_modulate) const {
	const float length = get_string_size(p_string).x;
	float offset = 0;
	// Text that is too wide starts at the left whatever the alignment, and is clipped there.
	if (length < p_width) {
		switch (p_align) {
			case HALIGN_LEFT: break;
			case HALIGN_CENTER: offset = float(std::floor((p_width - length) * 0.5)); break;
			case HALIGN_RIGHT: offset = p_width - length; break;
			default: PRINT_ERROR("Unknown halignment type");
		}
	}
	// A width of -1 or less turns clipping off; the upper limit keeps the value within an `int`.
	draw(p_canvas_item, Vector2(p_position.x + offset, p_position.y), p_string, p_modulate, int(CLAMP(p_width, -1.0f, 1e9f)),
			p_outline_modulate);
}

void Font::_bind_methods() {
	ClassDB::bind_method({ "draw", "canvas_item", "position", "string", "modulate", "clip_w", "outline_modulate" }, &Font::draw,
			Color(1, 1, 1), -1, Color(1, 1, 1));
	ClassDB::bind_method({ "get_ascent" }, &Font::get_ascent);
	ClassDB::bind_method({ "get_descent" }, &Font::get_descent);
	ClassDB::bind_method({ "get_height" }, &Font::get_height);
	ClassDB::bind_method({ "is_distance_field_hint" }, &Font::is_distance_field_hint);
	ClassDB::bind_method({ "get_char_size", "char", "next" }, &Font::get_char_size, 0);
	ClassDB::bind_method({ "get_string_size", "string" }, &Font::get_string_size);
	ClassDB::bind_method({ "get_wordwrap_string_size", "string", "width" }, &Font::get_wordwrap_string_size);
	ClassDB::bind_method({ "has_outline" }, &Font::has_outline);
	ClassDB::bind_method(
			{ "draw_char", "canvas_item", "position", "char", "next", "modulate", "outline" }, &Font::draw_char, -1, Color(1, 1, 1), false);
	ClassDB::bind_method({ "update_changes" }, &Font::update_changes);
}
