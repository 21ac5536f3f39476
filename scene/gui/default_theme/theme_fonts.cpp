/*
 * Makes the two fonts of the theme from font files built into the program. The dynamic one chains
 * several files, with fallbacks for further scripts. The bitmap one draws the characters of one
 * file onto a single sheet when it is made, placing them in rows around a few whose places are
 * fixed, and takes the dynamic font as its substitute for other characters.
 */
#include "scene/gui/default_theme/theme_fonts.h"

#include "core/base/include_file.h"
#include "scene/fonts/font_face.h"

INCLUDE_FILE(noto_sans, FONT_DIR "/NotoSans-Regular.ttf")
INCLUDE_FILE(droid_sans_fallback, FONT_DIR "/DroidSansFallback.ttf")
INCLUDE_FILE(noto_naskh_arabic, FONT_DIR "/NotoNaskhArabicUI-Regular.ttf")
INCLUDE_FILE(noto_sans_hebrew, FONT_DIR "/NotoSansHebrew-Regular.ttf")
INCLUDE_FILE(noto_sans_thai, FONT_DIR "/NotoSansThaiUI-Regular.ttf")
INCLUDE_FILE(noto_sans_devanagari, FONT_DIR "/NotoSansDevanagariUI-Regular.ttf")
INCLUDE_FILE(hack, FONT_DIR "/Hack-Regular.ttf")

namespace default_theme {

static Ref<DynamicFontData> make_data(const uint8_t *p_begin, const uint8_t *p_end) {
	const Ref<DynamicFontData> data(memnew(DynamicFontData));
	data->set_font_bytes(p_begin, int(p_end - p_begin));
	data->set_force_autohint(true);
	return data;
}

Ref<DynamicFont> theme_dynamic_font(int p_size) {
	const Ref<DynamicFont> font(memnew(DynamicFont));
	font->set_size(p_size);
	// Kept in a variable because the same data is entered again as the last fallback.
	const Ref<DynamicFontData> main = make_data(hack_begin, hack_end);
	font->set_font_data(main);
	font->add_fallback(make_data(noto_sans_begin, noto_sans_end));
	// Chinese and Japanese.
	const Ref<DynamicFontData> droid = make_data(droid_sans_fallback_begin, droid_sans_fallback_end);
	font->add_fallback(droid);
	font->add_fallback(droid);
	font->add_fallback(make_data(noto_naskh_arabic_begin, noto_naskh_arabic_end));
	font->add_fallback(make_data(noto_sans_hebrew_begin, noto_sans_hebrew_end));
	font->add_fallback(make_data(noto_sans_thai_begin, noto_sans_thai_end));
	font->add_fallback(make_data(noto_sans_devanagari_begin, noto_sans_devanagari_end));
	font->add_fallback(main);
	return font;
}

// The offset runs from the top of the line to the rectangle, in pixels. For 'A' it is 2, and 2 +
// 17 rows end at 19, the ascent, so the letter stands on the baseline.
struct SheetChar {
	CharType code;
	Rect2i rect;
	Point2i offset;
	int advance;
};

// Characters whose places on the sheet others may know.
static constexpr SheetChar FIXED_CHARS[] = {
	{ ' ', { 0, 0, 0, 0 }, { 0, 19 }, 6 },
	{ 'A', { 163, 23, 16, 17 }, { -1, 2 }, 15 },
	{ 'g', { 159, 67, 13, 19 }, { 0, 6 }, 13 },
};

Ref<BitmapFont> theme_bitmap_font() {
	constexpr int HEIGHT = 25, ASCENT = 19, FONT_SIZE = 24, SHEET_WIDTH = 256, SHEET_HEIGHT = 512, ROW_HEIGHT = 28;
	const Ref<BitmapFont> font(memnew(BitmapFont));
	FontFace face;
	// A file that can't be opened gives a font without characters, height or substitute.
	if (face.open(noto_sans_begin, int(noto_sans_end - noto_sans_begin), FONT_SIZE) != OK) {
		return font;
	}
	FontFace::GlyphStyle style;
	style.force_autohint = true;

	const Ref<Image> sheet(memnew(Image(SHEET_WIDTH, SHEET_HEIGHT, false, Image::FORMAT_RGBA8)));
	sheet->fill(Color(1, 1, 1, 0));
	Point2i next;
	for (int code = 32; code < 256; ++code) {
		FontFace::Glyph glyph;
		// 127 to 159 are control characters. What the face can't draw is left out as well.
		if ((code > 126 && code < 160) || !face.draw_glyph(CharType(code), style, glyph)) {
			continue;
		}
		SheetChar c{ CharType(code), {}, glyph.offset + Point2i(0, ASCENT), int(std::round(glyph.advance)) };
		const SheetChar *fixed = std::find_if(
				std::begin(FIXED_CHARS), std::end(FIXED_CHARS), [code](const SheetChar &p_char) { return p_char.code == code; });
		if (fixed != std::end(FIXED_CHARS)) {
			// The table also replaces the measured offset and advance.
			c = *fixed;
		} else if (glyph.image.is_valid()) {
			c.rect.size = Size2i(glyph.image->get_width(), glyph.image->get_height());
			// Rows from left to right, around what has its place already.
			for (bool is_free = false; !is_free;) {
				// A hit moves the character just past the fixed one, behind 'A' to 163 + 16 + 1 =
				// 180, and the loop runs again, as the new place may cross the right edge. The
				// empty rectangle of the space counts too: the first character starts at x = 1.
				if (next.x + c.rect.size.x > SHEET_WIDTH) {
					next = Point2i(0, next.y + ROW_HEIGHT);
				}
				c.rect.position = next;
				is_free = true;
				for (const SheetChar &other : FIXED_CHARS) {
					if (Rect2(other.rect).grow(1).intersects(c.rect)) {
						next.x = other.rect.position.x + other.rect.size.x + 1;
						is_free = false;
					}
				}
			}
			next.x += c.rect.size.x + 1;
		}
		// Blitting needs equal formats. The shift is zero unless the character is a fixed one.
		if (glyph.image.is_valid()) {
			glyph.image->convert(Image::FORMAT_RGBA8);
			// From the character's rectangle to the glyph, which may reach beyond it.
			const Point2i shift = glyph.offset + Point2i(0, ASCENT) - c.offset;
			sheet->blit_rect(glyph.image, Rect2(-shift, c.rect.size), c.rect.position);
		}
		// 0 is the index of the sheet, which is added after the loop; -1 means no picture.
		font->add_char(c.code, glyph.image.is_valid() ? 0 : -1, c.rect, c.offset, c.advance);
	}
	const Ref<ImageTexture> texture(memnew(ImageTexture));
	texture->create_from_image(sheet);
	font->add_texture(texture);
	font->set_height(HEIGHT);
	font->set_ascent(ASCENT);
	font->set_substitute(theme_dynamic_font(26));
	return font;
}

} // namespace default_theme
