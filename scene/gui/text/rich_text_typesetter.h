// Puts the items of a line in their places. Measuring, drawing and finding what lies under a point all go the same way, so that they agree.
#pragma once

#include "core/object/object_guard.h"
#include "scene/gui/text/rich_text_items.h"

class RichTextLabel::Typesetter {
	class LineSetter;
	struct RunState;
	struct Glyph;

public:
	enum Mode {
		// Widths only, for the columns of tables.
		MEASURE,
		// All that the line remembers.
		CACHE,
		DRAW,
		FIND,
	};

private:
	RichTextLabel &label;
	const Mode mode;
	const Point2 point;
	const ObjectGuard guard;
	const uint32_t version;
	const RID item;
	const float control_height;
	const Ref<Font> base_font;
	const int line_separation;
	const Vector2 cell_separation;
	Color base_color;
	Color shadow_color;
	bool shadow_as_outline = false;
	Vector2 shadow_offset;
	Color selected_color;
	Color selection_color;

	bool _apply_effects(RunState &r_run, Glyph &r_glyph);
	void _draw_glyph(RunState &r_run, const Glyph &p_glyph, CharType p_next, const Point2 &p_position, bool p_is_selected);

public:
	Place found;
	// Something was found, or a script has changed the text: no item may be touched any more.
	bool is_done = false;
	int visible_rows = 0;

	Typesetter(RichTextLabel &p_label, Mode p_mode, const Point2 &p_point = Point2());

	// From `p_y` below the origin. Where the next line begins.
	int set_line(Mode p_mode, ItemFrame &p_frame, const Point2 &p_origin, int p_y, int p_width, uint32_t p_line, int64_t p_character,
			int p_depth);
};
