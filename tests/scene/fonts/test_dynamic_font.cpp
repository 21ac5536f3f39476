/*
 * Draws with fonts from real files and reads the result back: the rectangles put on a canvas item
 * and, where shapes matter, the pixels behind them. The fixture gives each test its own rendering
 * server and font, and its draw() places text at 100, 100, so that positions can be compared
 * between calls. Expected sizes are shares of the font size with some room for rounding. The
 * resolution for stretched canvases is a global value, so the test that raises it sets it back.
 */
#include "core/object/class_db.h"
#include "scene/fonts/dynamic_font.h"
#include "scene/fonts/dynamic_font_at_size.h"
#include "scene/gui/default_theme/theme_fonts.h"
#include "tests/reports.h"
#include "tests/scene/drawn_item.h"
#include "tests/scene/scene_types.h"
#include "tests/scene/signal_counter.h"
#include "tests/temporary_dir.h"

using CommandRect = RasterizerCanvas::Item::CommandRect;

static constexpr char FONT_FILE[] = "/usr/share/fonts/truetype/hack/Hack-Regular.ttf";
// A Hebrew letter that the font above lacks.
static constexpr CharType ALEPH = 0x5d0;

// GoogleTest makes a new one for each test. item comes first because the server has to be there
// before fonts are loaded and has to outlive them; members go in reverse order. TearDown runs
// before that, while the server still stands.
class DynamicFonts : public testing::Test {
protected:
	DrawnItem item;
	const Ref<DynamicFontData> data = ResourceLoader::load(FONT_FILE);
	const Ref<DynamicFont> font{ memnew(DynamicFont) };

	void SetUp() override { font->set_font_data(data); }
	void TearDown() override { DynamicFont::hvk_clear_shared_font_data(); }

	// take() also empties the item, so each call returns just its own rectangles.
	std::vector<CommandRect> draw(const String &p_text) {
		font->draw(item.rid, Point2(100, 100), p_text);
		return item.take<CommandRect>();
	}
	// Columns and rows of the glyph that are covered by more than half.
	Rect2 get_ink(const CommandRect &p_glyph) {
		const Ref<Image> image = item.server.texture_get_data(p_glyph.texture)->get_rect(p_glyph.source);
		image->lock();
		Rect2 ink;
		for (int i = 0; i < image->get_width() * image->get_height(); ++i) {
			const Point2 at(i % image->get_width(), i / image->get_width());
			if (image->get_pixelv(at).a > 0.5f) {
				// The first pixel starts the rectangle; merging it with an empty one would pull in
				// the corner at 0, 0.
				ink = ink.has_no_area() ? Rect2(at, Size2(1, 1)) : ink.merge(Rect2(at, Size2(1, 1)));
			}
		}
		image->unlock();
		return ink;
	}
};

TEST_F(DynamicFonts, DrawGlyphsOfAFile) {
	font->set_size(40);
	// Capitals stand on the baseline, and every character of this font is as wide as the others.
	const std::vector<CommandRect> drawn = draw("H .");
	ASSERT_EQ(drawn.size(), 2u);
	const CommandRect &h = drawn[0], &dot = drawn[1];
	EXPECT_EQ(h.rect.position.y + h.rect.size.y, 100);
	EXPECT_NEAR(h.rect.size.y, 40 * 0.73, 1.5);
	EXPECT_GT(get_ink(h).size.y, 28);
	EXPECT_LT(get_ink(dot).size.y, 10);
	const float advance = font->get_char_size('H').x;
	EXPECT_NEAR(advance, 40 * 0.602, 1);
	EXPECT_EQ(font->get_string_size("H ."), Size2(advance * 3, font->get_ascent() + font->get_descent()));
	// The space leaves no rectangle but still moves the dot on, past two advances.
	EXPECT_GT(dot.rect.position.x, 100 + advance * 2);

	// What has an outline is drawn over it, and nothing moves.
	font->set_outline_size(3);
	font->set_outline_color(Color(1, 0, 0, 0.5f));
	// Both outlines come first, then both letters, so 0 belongs with 2 and 1 with 3. An outline of
	// 3 adds 3 on each side, 6 in all.
	const std::vector<CommandRect> outlined = draw("HH");
	ASSERT_EQ(outlined.size(), 4u);
	EXPECT_EQ(outlined[0].modulate, Color(1, 0, 0, 0.5f));
	EXPECT_EQ(outlined[2].rect, h.rect);
	EXPECT_NEAR(get_ink(outlined[0]).size.x, get_ink(outlined[2]).size.x + 6, 1);
	EXPECT_EQ(outlined[3].rect.position.x, h.rect.position.x + advance);

	font->set_use_mipmaps(true);
	const CommandRect smooth = draw("H").at(1);
	EXPECT_EQ(smooth.rect, h.rect);
	EXPECT_TRUE(item.server.texture_get_flags(smooth.texture) & VisualServer::TEXTURE_FLAG_MIPMAPS);
}

TEST_F(DynamicFonts, StaySharpOnStretchedCanvases) {
	const Size2 size = font->get_string_size("Stretched");
	const CommandRect plain = draw("H").at(0);
	SignalCounter *changes = memnew(SignalCounter);
	font->connect("changed", changes, "count");
	DynamicFontAtSize::global_oversampling = 2;
	DynamicFont::apply_oversampling();
	EXPECT_EQ(changes->take(), 1);
	memdelete(changes);
	const CommandRect fine = draw("H").at(0);
	const Size2 fine_size = font->get_string_size("Stretched");
	// Set back before the checks, as the value is shared by all dynamic fonts and would reach
	// later tests.
	DynamicFontAtSize::global_oversampling = 1;
	DynamicFont::apply_oversampling();
	EXPECT_NEAR(fine.source.size.y, plain.source.size.y * 2, 1);
	EXPECT_NEAR(fine.rect.size.y, plain.rect.size.y, 1);
	// Right between two pixels it would lose a row.
	const Point2 half_pixels = fine.rect.position * 4;
	// At twice the resolution a pixel is 0.5 wide, so its edges and its middle lie on multiples of
	// 0.25. Times 4 those are whole numbers, which the position has to keep clear of.
	EXPECT_GT(std::abs(half_pixels.x - std::round(half_pixels.x)), 0.01f);
	EXPECT_GT(std::abs(half_pixels.y - std::round(half_pixels.y)), 0.01f);
	EXPECT_NEAR(fine_size.x, size.x, 5);
	EXPECT_EQ(font->get_string_size("Stretched"), size);
}

TEST_F(DynamicFonts, TakeWhatTheyLackFromOthers) {
	EXPECT_EQ(font->get_char_size(ALEPH).x, 0);
	const Ref<DynamicFont> all = default_theme::theme_dynamic_font(16);
	// Setting the index just past the end appends. An index further on, such as 5 below, is
	// refused, and null takes the entry out.
	font->set("fallback/0", all->get_fallback(4));
	EXPECT_EQ(font->get_fallback_count(), 1);
	EXPECT_GT(font->get_char_size(ALEPH).x, 5);
	EXPECT_EQ(font->get_char_size(ALEPH).y, font->get_char_size('a').y);
	EXPECT_NE(draw("a").at(0).texture, draw(String::chr(ALEPH)).at(0).texture);
	const String chars = font->get_available_chars();
	EXPECT_EQ(chars.count("a"), 1);
	EXPECT_EQ(chars.count(String::chr(ALEPH)), 1);

	bool valid = true;
	font->set("fallback/5", data, &valid);
	EXPECT_FALSE(valid);
	font->set("fallback/0", Variant());
	EXPECT_EQ(font->get_fallback_count(), 0);
	font->add_fallback(data);
	// Without its main data the font reports no fallbacks, though one was just added, and measures
	// 1 by 1.
	font->set_font_data(Ref<DynamicFontData>());
	EXPECT_EQ(font->get_fallback_count(), 0);
	EXPECT_EQ(font->get_char_size('a'), Size2(1, 1));
	EXPECT_EQ(font->get_height(), 1);
}

TEST_F(DynamicFonts, DrawNoOutlineAroundPictures) {
	static constexpr CharType PICTURE = 0xefff;
	const TemporaryDir dir;
	// A bitmap font in BDF text under another extension; FreeType goes by the content. Its one
	// character, 61439, is 0xefff: two pixels square, with no curves to draw an outline from.
	dir.write("pictures.ttf", R"(STARTFONT 2.1
FONT -x-pictures-medium-r-normal--16-160-75-75-c-80-iso10646-1
SIZE 16 75 75
FONTBOUNDINGBOX 8 16 0 -4
STARTPROPERTIES 4
FONT_ASCENT 12
FONT_DESCENT 4
CHARSET_REGISTRY "ISO10646"
CHARSET_ENCODING "1"
ENDPROPERTIES
CHARS 1
STARTCHAR square
ENCODING 61439
SWIDTH 500 0
DWIDTH 8 0
BBX 2 2 0 0
BITMAP
C0
C0
ENDCHAR
ENDFONT
)");
	// This one has the sign for what no font has.
	font->set_font_data(ResourceLoader::load("/usr/share/fonts/truetype/noto/NotoSans-Regular.ttf"));
	font->add_fallback(ResourceLoader::load(dir.path("pictures.ttf")));
	font->set_outline_size(1);
	// Neither font has this one, so the sign for that is drawn with its outline: two rectangles.
	EXPECT_EQ(draw(String::chr(PICTURE - 1)).size(), 2u);
	const std::vector<CommandRect> drawn = draw(String::chr(PICTURE));
	ASSERT_EQ(drawn.size(), 1u);
	EXPECT_EQ(drawn[0].rect.size, Size2(2, 2));
}

TEST_F(DynamicFonts, SetCharactersApart) {
	const float a = font->get_char_size('a').x;
	font->set("extra_spacing_char", 2);
	font->set("extra_spacing_space", 3);
	font->set("extra_spacing_top", 4);
	// Spacing counts between characters, so a lone 'a' keeps its width. A space gets both, 2 + 3,
	// even with nothing after it.
	EXPECT_EQ(font->get_char_size('a').x, a);
	EXPECT_EQ(font->get_char_size('a', 'b').x, a + 2);
	EXPECT_EQ(font->get_char_size(' ').x, a + 5);
	EXPECT_EQ(font->draw_char(item.rid, Point2(), 'a'), a + 2);
	EXPECT_EQ(font->get_height(), font->get_char_size('a').y + 4);
}

TEST_F(DynamicFonts, BearWhatSettingsAndFilesSay) {
	const TemporaryDir dir;
	std::ifstream file(FONT_FILE, std::ios::binary);
	const std::string bytes{ std::istreambuf_iterator<char>(file), {} };
	dir.write("empty.ttf", "");
	dir.write("text.ttf", "no font");
	dir.write("short.ttf", bytes.substr(0, bytes.size() / 2));
	Reports reports;
	const Silence silence;
	// No result is compared here; loading, measuring and drawing just have to come back.
	for (const char *name : { "none.ttf", "empty.ttf", "text.ttf", "short.ttf" }) {
		const Ref<DynamicFontData> broken = ResourceLoader::load(dir.path(name));
		font->set_font_data(broken);
		font->get_string_size("abc");
		draw("abc");
	}
	EXPECT_TRUE(reports.has("Cannot open font file '"));
	EXPECT_TRUE(reports.has("Unknown font format."));

	// Letters that no texture can hold are left out before they take memory.
	font->set_font_data(data);
	font->set_size(30000);
	EXPECT_TRUE(draw("W").empty());
	reports.take();
	// Sizes wrap at 65536, so 65556 becomes 20; outlines wrap at 256, so 256 below becomes 0.
	font->set_size(65536 + 20);
	EXPECT_EQ(font->get_size(), 20);
	font->set_size(0);
	EXPECT_TRUE(reports.has("Condition \"cache_id.size < 1\" is true."));
	EXPECT_EQ(draw("W").size(), 1u);
	font->set_outline_size(256);
	EXPECT_EQ(font->get_outline_size(), 0);
}
