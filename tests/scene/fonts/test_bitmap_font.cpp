/*
 * Checks fonts made of pictures, read from a text description or built by calls, and then what the
 * Font base class does with strings. Tables are compared as rows of whole numbers turned into
 * text, so a mismatch prints the whole table. A DrawnItem has to exist before such a font draws,
 * as it holds the rendering server, and its take() hands over what was drawn. The base class is
 * tested without a server, through a small font of fixed sizes that writes down each call.
 */
#include "scene/fonts/bitmap_font.h"
#include "tests/reports.h"
#include "tests/scene/drawn_item.h"
#include "tests/scene/scene_types.h"
#include "tests/temporary_dir.h"

static std::string to_text(const PoolIntArray &p_numbers) {
	std::string text;
	for (int i = 0; i < p_numbers.size(); ++i) {
		text += (i ? " " : "") + std::to_string(p_numbers[i]);
	}
	return text;
}

TEST(BitmapFont, ComesFromATextFile) {
	DrawnItem item;
	const TemporaryDir dir;
	const String path = dir.path("test.FNT");
	// Lines may end in either way. The indented char line isn't read, 65601 is cut to 16 bits and
	// becomes 65, and the open quote swallows id=87. Without xadvance the width of 10 serves.
	dir.write("test.FNT",
			"info face=\"Two words\" size=12\r\n"
			"common lineHeight=20 base=16\n"
			"page id=0 file=\"missing.png\"\n"
			" char id=64 width=9\n"
			"char id=65601   x=1 y=2 width=10 height=12 xoffset=-1 yoffset=3 page=-1\n"
			"char id=86 width=8 height=5 xadvance=7 page=4 lost=\"no end id=87\n"
			"kerning first=65 second=86 amount=-2");
	Reports reports;
	const Silence silence;
	const Ref<BitmapFont> font = ResourceLoader::load(path);
	ASSERT_TRUE(font.is_valid());
	EXPECT_TRUE(reports.has("Can't load font texture!"));
	EXPECT_EQ(font->get_name(), "Two words");
	EXPECT_EQ(font->get_descent(), 4);
	EXPECT_EQ(to_text(font->get("chars")), "65 -1 1 2 10 12 -1 3 10 86 4 0 0 8 5 0 0 7");
	// The pair lies closer together.
	EXPECT_EQ(font->get_kerning_pair('A', 'V'), 2);
	// A takes 10 less the 2 of the pair, V takes 7.
	EXPECT_EQ(font->get_string_size("AV"), Size2(8 + 7, 20));

	reports.take();
	EXPECT_EQ(font->draw_char(item.rid, Point2(), 'V'), 0);
	EXPECT_TRUE(reports.has("c->texture_idx < -1 || c->texture_idx >= textures.size()"));
	EXPECT_EQ(font->create_from_fnt(dir.path("none.fnt")), ERR_FILE_NOT_FOUND);
	EXPECT_EQ(font->get_height(), 20);
	// A line that leaves a size out keeps the last one, however large.
	dir.write("tall.fnt", "common lineHeight=2147483647\ncommon base=1");
	EXPECT_EQ(font->create_from_fnt(dir.path("tall.fnt")), OK);
	// The largest int has no float of its own and rounds up to 2^31.
	EXPECT_EQ(font->get_height(), 2147483648.f);
}

TEST(BitmapFont, KeepsTables) {
	DrawnItem item;
	const Ref<BitmapFont> font(memnew(BitmapFont));
	const Ref<ImageTexture> texture(memnew(ImageTexture));
	texture->create(64, 64, Image::FORMAT_LA8);
	font->add_char('a', 0, Rect2(1.5f, 2.7f, 10.9f, 12.2f), Vector2(-0.5f, 3.9f), 11.8f);
	// The table drops fractions (11.8 becomes 11, -0.5 becomes 0), while drawing below still uses
	// them.
	EXPECT_EQ(to_text(font->get("chars")), "97 0 1 2 10 12 0 3 11");
	font->add_kerning_pair(5, 9, 1);
	font->add_kerning_pair(7, 2, 0);
	EXPECT_EQ(to_text(font->get("kernings")), "7 2 0 5 9 1");
	// A kerning of 0 is stored for a new pair, but takes out one that is there.
	font->add_kerning_pair(7, 2, 0);
	EXPECT_EQ(to_text(font->get("kernings")), "5 9 1");

	Reports reports;
	const Silence silence;
	Array textures;
	textures.push_back(texture);
	textures.push_back(Variant());
	textures.push_back(texture);
	font->set("textures", textures);
	EXPECT_EQ(font->get_texture_count(), 2);
	PoolIntArray broken;
	broken.resize(10);
	// Ten numbers aren't whole rows of nine. The old table stays, as the 'a' drawn below shows.
	font->set("chars", broken);
	EXPECT_TRUE(reports.has("Condition \"len % 9\" is true."));

	// The fallback draws what is missing, and chains have an end.
	const Ref<BitmapFont> other(memnew(BitmapFont));
	other->set_fallback(font);
	// This would close a ring, so it is refused and font keeps no fallback.
	font->set_fallback(other);
	EXPECT_TRUE(font->get_fallback().is_null());
	font->set_ascent(10);
	EXPECT_FLOAT_EQ(other->draw_char(item.rid, Point2(100, 100), 'a'), 11.8f);
	EXPECT_EQ(other->draw_char(item.rid, Point2(100, 100), 'b'), 0);
	const auto drawn = item.take<RasterizerCanvas::Item::CommandRect>();
	ASSERT_EQ(drawn.size(), 1u);
	// x is 100 - 0.5, and y is 100 less the ascent of 10 plus 3.9.
	EXPECT_EQ(drawn[0].rect, Rect2(99.5f, 93.9f, 10.9f, 12.2f));
}

// Ten pixels for each character, and an outline.
class TenPixelFont : public Font {
	OBJECT_CLASS(TenPixelFont, Font);

public:
	mutable std::string drawn;

	float get_height() const override { return 12; }
	float get_ascent() const override { return 10; }
	float get_descent() const override { return 2; }
	// One less before another character, like a kerned pair: "abc" is 9 + 9 + 10 = 28. draw_char
	// steps by 10 all the same.
	Size2 get_char_size(CharType, CharType p_next) const override { return Size2(p_next ? 9 : 10, 12); }
	bool is_distance_field_hint() const override { return false; }
	bool has_outline() const override { return true; }
	float draw_char(const RID &, const Vector2 &p_position, CharType p_char, CharType, const Color &, bool p_outline) const override {
		drawn += std::to_string(int(p_position.x)) + char(p_char) + (p_outline ? "o " : " ");
		return 10;
	}
};

TEST(Font, MeasuresAndDrawsStrings) {
	const Ref<TenPixelFont> font(memnew(TenPixelFont));
	EXPECT_EQ(font->get_string_size(""), Size2(0, 12));
	EXPECT_EQ(font->get_string_size("abc"), Size2(28, 12));
	// A word that is too long for its line counts twice.
	struct {
		const char *text;
		int lines;
	} const texts[] = { { "", 1 }, { "a\n\nb", 3 }, { "a\n", 2 }, { "aaaaaa", 2 }, { "aa bb", 2 }, { "a b", 1 }, { "a  b", 1 },
		{ "a   b", 2 } };
	for (const auto &[text, lines] : texts) {
		EXPECT_EQ(font->get_wordwrap_string_size(text, 40), Size2(40, 12 * lines)) << text;
	}

	// c would end at 30, past the limit of 20. Outlines go first so that none covers a letter.
	font->draw(RID(), Point2(), "abc", Color(), 20);
	EXPECT_EQ(std::exchange(font->drawn, ""), "0ao 10bo 0a 10b ");
	// "ab" measures 19, so it starts at (24 - 19) / 2 = 2.5, logged as 2. At width 15 the start
	// would be -4; it is held at 0, and b no longer fits.
	font->draw_halign(RID(), Point2(), HALIGN_CENTER, 24, "ab");
	EXPECT_EQ(std::exchange(font->drawn, ""), "2ao 12bo 2a 12b ");
	font->draw_halign(RID(), Point2(), HALIGN_RIGHT, 15, "ab");
	EXPECT_EQ(std::exchange(font->drawn, ""), "0ao 0a ");
}
