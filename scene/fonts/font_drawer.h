// Draws text character by character. With a font that has outlines it keeps the characters back until its end, so that no outline
// covers a neighbour.
#pragma once

#include "core/containers/local_vector.h"
#include "scene/fonts/font.h"

class FontDrawer {
	struct PendingDraw {
		RID canvas_item;
		Point2 position;
		CharType character;
		CharType next;
		Color modulate;
	};

	const Ref<Font> &font;
	const Color outline_color;
	const bool has_outline;
	LocalVector<PendingDraw> pending;

public:
	// The font must live longer.
	FontDrawer(const Ref<Font> &p_font, const Color &p_outline_color) :
			font(p_font), outline_color(p_outline_color), has_outline(p_font->has_outline()) {}
	~FontDrawer() {
		for (const PendingDraw &draw : pending) {
			font->draw_char(draw.canvas_item, draw.position, draw.character, draw.next, draw.modulate, false);
		}
	}
	FontDrawer(const FontDrawer &) = delete;
	FontDrawer &operator=(const FontDrawer &) = delete;

	// Returns how far the next character is.
	float draw_char(const RID &p_canvas_item, const Point2 &p_position, CharType p_char, CharType p_next = 0,
			const Color &p_modulate = Color(1, 1, 1)) {
		if (has_outline) {
			pending.push_back({ p_canvas_item, p_position, p_char, p_next, p_modulate });
		}
		return font->draw_char(p_canvas_item, p_position, p_char, p_next, has_outline ? outline_color : p_modulate, has_outline);
	}
};
