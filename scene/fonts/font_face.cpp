/*
 * Opens a font in memory with FreeType and turns its characters into images. open() chooses the
 * size and stores the metrics; the methods that read the face need it to have succeeded.
 * draw_glyph() loads a character into the face's one glyph slot, which the next load overwrites,
 * and renders it there or lets draw_stroke() work on a copy. Both ways end in take_bitmap(), which
 * has FreeType's pixels copied into an Image. Sizes are checked on the outline before rendering
 * and again on the finished bitmap.
 */
#include "scene/fonts/font_face.h"

#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_GLYPH_H
#include FT_OUTLINE_H
#include FT_STROKER_H

// A library of its own for each face, so that they need no common lock.
struct FontFace::Handles {
	FT_Library library = nullptr;
	FT_Face face = nullptr;

	// FT_Done_FreeType also frees the faces opened from the library, so the face needs no call of
	// its own.
	~Handles() {
		if (library) {
			FT_Done_FreeType(library);
		}
	}
};

FontFace::~FontFace() { memdelete(handles); }

Error FontFace::open(const uint8_t *p_bytes, int p_length, float p_size) {
	handles = memnew(Handles);
	FT_Error error = FT_Init_FreeType(&handles->library);
	FAIL_IF_V(error != 0, ERR_CANT_CREATE, "Error initializing FreeType.");
	error = FT_New_Memory_Face(handles->library, p_bytes, p_length, 0, &handles->face);
	if (error == FT_Err_Unknown_File_Format) {
		FAIL_NOW_V(ERR_FILE_CANT_OPEN, "Unknown font format.");
	}
	if (error) {
		FAIL_NOW_V(ERR_FILE_CANT_OPEN, "Error loading font.");
	}

	const FT_Face face = handles->face;
	// Stays -1 for faces without colour, which are set to a pixel size below. With widths of 109
	// and 136 and a wish for 128, the differences are 19 and 8, so 136 wins and scale becomes 128
	// / 136, about 0.94.
	int nearest = -1;
	float least = 0;
	for (int i = 0; has_color() && i < face->num_fixed_sizes; ++i) {
		const float difference = std::abs(p_size - face->available_sizes[i].width);
		// A width of 0 is passed over because the scale is divided by it.
		if (face->available_sizes[i].width > 0 && (nearest == -1 || difference < least)) {
			nearest = i;
			least = difference;
		}
	}
	if (nearest == -1) {
		FT_Set_Pixel_Sizes(face, 0, FT_UInt(p_size));
	} else {
		scale = p_size / face->available_sizes[nearest].width;
		FT_Select_Size(face, nearest);
	}
	// FreeType counts in 1/64 pixel, and its descender is negative below the baseline: -256
	// becomes 4. Neither value contains the scale.
	ascent = face->size->metrics.ascender / 64.0f;
	descent = face->size->metrics.descender / -64.0f;
	return OK;
}

bool FontFace::has_color() const { return FT_HAS_COLOR(handles->face); }

String FontFace::get_available_chars() const {
	String chars;
	FT_UInt glyph = 0;
	// The glyph index becomes 0 after the last character, which ends the loop.
	for (FT_ULong c = FT_Get_First_Char(handles->face, &glyph); glyph; c = FT_Get_Next_Char(handles->face, c, &glyph)) {
		if (c) {
			chars += CharType(c);
		}
	}
	return chars;
}

// The size of an outline is known before its pixels take any memory.
static bool is_too_large(const FT_BBox &p_box) {
	// The box is in 1/64 pixel, and the division drops fractions.
	return (p_box.xMax - p_box.xMin) / 64 > FontFace::MAX_GLYPH_SIDE || (p_box.yMax - p_box.yMin) / 64 > FontFace::MAX_GLYPH_SIDE;
}

// Empty when the library drew what we don't know.
static Ref<Image> make_image(const FT_Bitmap &p_bitmap) {
	const int width = int(p_bitmap.width), height = int(p_bitmap.rows);
	const bool is_colored = p_bitmap.pixel_mode == FT_PIXEL_MODE_BGRA;
	if (!is_colored && p_bitmap.pixel_mode != FT_PIXEL_MODE_GRAY && p_bitmap.pixel_mode != FT_PIXEL_MODE_MONO) {
		FAIL_NOW_V(Ref<Image>(), "Font uses unsupported pixel format: " + itos(p_bitmap.pixel_mode) + ".");
	}
	PoolVector<uint8_t> pixels;
	pixels.resize(width * height * (is_colored ? 4 : 2));
	PoolVector<uint8_t>::Write write = pixels.write();
	uint8_t *out = write.ptr();
	for (int y = 0; y < height; ++y) {
		const uint8_t *row = p_bitmap.buffer + ptrdiff_t(y) * p_bitmap.pitch;
		for (int x = 0; x < width; ++x) {
			// BGRA is reordered to RGBA. Otherwise the colour is white and the coverage becomes
			// alpha. Mono rows pack eight pixels into a byte, the leftmost in the highest bit: x =
			// 10 reads bit 5 of byte 1.
			if (is_colored) {
				*out++ = row[x * 4 + 2];
				*out++ = row[x * 4 + 1];
				*out++ = row[x * 4];
				*out++ = row[x * 4 + 3];
			} else {
				*out++ = 255;
				*out++ = p_bitmap.pixel_mode == FT_PIXEL_MODE_GRAY ? row[x] : (row[x / 8] >> (7 - x % 8) & 1) * 255;
			}
		}
	}
	write.release();
	return Ref<Image>(memnew(Image(width, height, false, is_colored ? Image::FORMAT_RGBA8 : Image::FORMAT_LA8, pixels)));
}

static bool take_bitmap(const FT_Bitmap &p_bitmap, int p_left, int p_top, FontFace::Glyph &r_glyph) {
	// FreeType measures the top upwards from the baseline, while the offset grows downwards, hence
	// the sign.
	r_glyph.offset = Point2i(p_left, -p_top);
	if (p_bitmap.width == 0 || p_bitmap.rows == 0) {
		r_glyph.image = Ref<Image>();
		return true;
	}
	if (p_bitmap.width > FontFace::MAX_GLYPH_SIDE || p_bitmap.rows > FontFace::MAX_GLYPH_SIDE) {
		return false;
	}
	r_glyph.image = make_image(p_bitmap);
	return r_glyph.image.is_valid();
}

// Of the glyph that was loaded last.
static bool draw_stroke(const FT_GlyphSlot p_slot, float p_width, FT_Render_Mode p_mode, FontFace::Glyph &r_glyph) {
	FT_Stroker stroker = nullptr;
	if (FT_Stroker_New(p_slot->library, &stroker) != 0) {
		return false;
	}
	// The stroker takes a radius in 1/64 pixel: 2 becomes 128 and reaches two pixels to either
	// side of the outline.
	FT_Stroker_Set(stroker, FT_Fixed(p_width * 64), FT_STROKER_LINECAP_BUTT, FT_STROKER_LINEJOIN_ROUND, 0);
	bool is_drawn = false;
	FT_Glyph glyph = nullptr;
	if (FT_Get_Glyph(p_slot, &glyph) == 0) {
		// Stroking and rendering replace the glyph and free the old one, so a single FT_Done_Glyph
		// suffices however far the steps get.
		if (FT_Glyph_Stroke(&glyph, stroker, true) == 0) {
			FT_BBox box;
			FT_Glyph_Get_CBox(glyph, FT_GLYPH_BBOX_UNSCALED, &box);
			if (!is_too_large(box) && FT_Glyph_To_Bitmap(&glyph, p_mode, nullptr, true) == 0) {
				const FT_BitmapGlyph drawn = reinterpret_cast<FT_BitmapGlyph>(glyph);
				is_drawn = take_bitmap(drawn->bitmap, drawn->left, drawn->top, r_glyph);
				// A glyph's advance has 16 fractional bits, unlike the slot's advance in
				// draw_glyph(), which has 6.
				r_glyph.advance = glyph->advance.x / 65536.0f;
			}
		}
		FT_Done_Glyph(glyph);
	}
	FT_Stroker_Done(stroker);
	return is_drawn;
}

bool FontFace::draw_glyph(CharType p_char, const GlyphStyle &p_style, Glyph &r_glyph) const {
	const FT_Face face = handles->face;
	if (!FT_Get_Char_Index(face, p_char)) {
		return false;
	}
	if (p_style.stroke > 0 && !FT_IS_SCALABLE(face)) {
		// Pictures have no outline to draw along.
		return true;
	}
	int flags = 0;
	if (p_style.stroke > 0) {
		// Embedded bitmaps would leave the stroker without an outline.
		flags = FT_LOAD_NO_BITMAP;
	} else if (has_color()) {
		flags = FT_LOAD_COLOR;
	} else if (p_style.hinting == GlyphStyle::HINTING_NONE) {
		flags = FT_LOAD_NO_HINTING;
	} else if (p_style.hinting == GlyphStyle::HINTING_LIGHT) {
		flags = FT_LOAD_TARGET_LIGHT;
	}
	if (p_style.force_autohint && flags != FT_LOAD_COLOR) {
		flags |= FT_LOAD_FORCE_AUTOHINT;
	}
	if (FT_Load_Char(face, p_char, flags) != 0) {
		return false;
	}

	const FT_GlyphSlot slot = face->glyph;
	const FT_Render_Mode mode = p_style.antialiased ? FT_RENDER_MODE_NORMAL : FT_RENDER_MODE_MONO;
	if (p_style.stroke > 0) {
		return draw_stroke(slot, p_style.stroke, mode, r_glyph);
	}
	if (slot->format == FT_GLYPH_FORMAT_OUTLINE) {
		FT_BBox box;
		FT_Outline_Get_CBox(&slot->outline, &box);
		if (is_too_large(box)) {
			return false;
		}
	}
	// Does nothing to a slot that already holds a bitmap; its size is checked in take_bitmap().
	if (FT_Render_Glyph(slot, mode) != 0) {
		return false;
	}
	r_glyph.advance = slot->advance.x / 64.0f;
	return take_bitmap(slot->bitmap, slot->bitmap_left, slot->bitmap_top, r_glyph);
}
