// How text is measured and drawn. A font knows single characters; what is done with whole strings is the same for all of them.
//
// Positions are those of the pen: the left end of the baseline. Characters are units of `String`; the one that follows decides about
// kerning and is 0 at the end.
#pragma once

#include "core/base/alignment.h"
#include "core/math/color.h"
#include "core/math/vector2.h"
#include "core/object/resource.h"

class Font : public Resource {
	OBJECT_CLASS(Font, Resource);

protected:
	static void _bind_methods();

public:
	// Of a line.
	virtual float get_height() const = 0;
	virtual float get_ascent() const = 0;
	virtual float get_descent() const = 0;
	// How far the next character is, and the height of the glyph.
	virtual Size2 get_char_size(CharType p_char, CharType p_next = 0) const = 0;
	// Whether the glyphs' pictures are distance fields.
	virtual bool is_distance_field_hint() const = 0;
	// Whether outlines are drawn, before anything else of a string.
	virtual bool has_outline() const { return false; }
	// Returns how far the next character is.
	virtual float draw_char(const RID &p_canvas_item, const Vector2 &p_position, CharType p_char, CharType p_next = 0,
			const Color &p_modulate = Color(1, 1, 1), bool p_outline = false) const = 0;

	// In one line.
	virtual Size2 get_string_size(const String &p_string) const;
	// In lines of this width, which break at blanks.
	Size2 get_wordwrap_string_size(const String &p_string, float p_width) const;
	// With a `p_clip_w` of 0 or more the text ends before it gets wider.
	void draw(const RID &p_canvas_item, const Vector2 &p_position, const String &p_string, const Color &p_modulate = Color(1, 1, 1),
			int p_clip_w = -1, const Color &p_outline_modulate = Color(1, 1, 1)) const;
	void draw_halign(const RID &p_canvas_item, const Vector2 &p_position, HAlign p_align, float p_width, const String &p_string,
			const Color &p_modulate = Color(1, 1, 1), const Color &p_outline_modulate = Color(1, 1, 1)) const;

	// Tells whoever uses the font.
	void update_changes() { emit_changed(); }
};
