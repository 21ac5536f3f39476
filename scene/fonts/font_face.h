// The face that a font file holds, opened at one size: its metrics and the pictures of its glyphs, in the pixels that they are drawn
// with. One thread at a time.
//
// This is the engine's only contact with FreeType.
#pragma once

#include "core/image/image.h"

class FontFace {
	struct Handles;
	Handles *handles = nullptr;
	// From the size that a face of pictures has to the one that was asked for.
	float scale = 1;
	float ascent = 0;
	float descent = 0;

public:
	struct GlyphStyle {
		// Width of a line along the outline, drawn in place of what it surrounds; 0 for none.
		float stroke = 0;
		enum Hinting : int {
			HINTING_NONE,
			HINTING_LIGHT,
			HINTING_NORMAL,
		} hinting = HINTING_NORMAL;
		bool antialiased = true;
		bool force_autohint = false;
	};

	struct Glyph {
		// White and transparent, or coloured. None for what leaves no mark.
		Ref<Image> image;
		// From the pen on the baseline to the picture's left upper corner.
		Point2i offset;
		float advance = 0;
	};

	// Larger pictures are refused.
	static constexpr int MAX_GLYPH_SIDE = 4094;

	FontFace() = default;
	~FontFace();

	// The caller keeps the bytes alive. Reports what fails.
	Error open(const uint8_t *p_bytes, int p_length, float p_size);
	// Above and below the baseline.
	float get_ascent() const { return ascent; }
	float get_descent() const { return descent; }
	// By which pictures and what else is told of a glyph have to be stretched.
	float get_scale() const { return scale; }
	// Glyphs that bring their own colours.
	bool has_color() const;
	String get_available_chars() const;
	// False when there is no such glyph.
	bool draw_glyph(CharType p_char, const GlyphStyle &p_style, Glyph &r_glyph) const;
};
