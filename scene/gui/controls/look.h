// What every control does with items of its theme, any of which may be missing: then it has no size and draws nothing.
#pragma once

#include "core/text/name_literal.h"
#include "scene/2d/canvas_item.h"
#include "scene/fonts/font.h"
#include "scene/gui/styles/style_box.h"
#include "scene/textures/texture.h"

#include <limits>

// Without the fraction. What is too long is cut so that an int holds the sum of a few lengths, and what is no number becomes 0.
inline int to_pixels(double p_length) {
	constexpr double LIMIT = std::numeric_limits<int>::max() / 8;
	return std::isnan(p_length) ? 0 : int(CLAMP(p_length, -LIMIT, LIMIT));
}

// The size of the box's margins.
inline Size2 get_box_size(const Ref<StyleBox> &p_box) { return p_box.is_valid() ? p_box->get_minimum_size() : Size2(); }
// With what lies between them.
inline Size2 get_whole_box_size(const Ref<StyleBox> &p_box) {
	return p_box.is_valid() ? p_box->get_minimum_size() + p_box->get_center_size() : Size2();
}
inline float get_box_margin(const Ref<StyleBox> &p_box, Margin p_margin) { return p_box.is_valid() ? p_box->get_margin(p_margin) : 0; }
inline Size2 get_picture_size(const Ref<Texture> &p_picture) { return p_picture.is_valid() ? p_picture->get_size() : Size2(); }
inline Size2 get_text_size(const Ref<Font> &p_font, const String &p_text) {
	return p_font.is_valid() ? p_font->get_string_size(p_text) : Size2();
}

inline void draw_box(const Ref<StyleBox> &p_box, const CanvasItem *p_item, const Rect2 &p_rect) {
	if (p_box.is_valid()) {
		p_box->draw(p_item->get_canvas_item(), p_rect);
	}
}
inline void draw_picture(const Ref<Texture> &p_picture, const CanvasItem *p_item, const Point2 &p_position) {
	if (p_picture.is_valid()) {
		p_picture->draw(p_item->get_canvas_item(), p_position);
	}
}
