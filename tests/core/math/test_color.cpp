/*
 * Checks how colors are read from text and names, packed into integers, converted to and from hue,
 * saturation and value, and mixed. Reading and writing are mostly tested against each other or
 * against tables of expected values. Failing input has to give the default color together with an
 * exact report, which the tests collect in a Reports object and empty with take() between cases.
 */
#include "core/math/color_names.h"
#include "core/text/ustring.h"
#include "tests/reports.h"

#include <algorithm>
#include <gtest/gtest.h>

// Four floats and nothing else: a further member or a virtual method would break code that relies
// on this size.
static_assert(sizeof(Color) == 16);

TEST(Color, Html) {
	// Eight digits carry alpha first in the text but last in the number: "80ff0000" is 0xff000080.
	// Short forms double their digits, so "8f00" has alpha 88 and red ff. An empty text is opaque
	// black.
	const struct {
		const char *text;
		uint32_t rgba;
	} cases[] = { { "", 0x000000ff }, { "#fff", 0xffffffff }, { "ffffff", 0xffffffff }, { "80ff0000", 0xff000080 }, { "8f00", 0xff000088 },
		{ "#FF00AA", 0xff00aaff }, { "#ff00aa", 0xff00aaff } };
	for (const auto &c : cases) {
		EXPECT_EQ(Color::html(c.text), Color::hex(c.rgba)) << c.text;
		EXPECT_EQ(Color::html(c.text).to_rgba32(), c.rgba) << c.text;
	}
	EXPECT_TRUE(Color::html_is_valid("#ffffff") && Color::html_is_valid("80ff0000"));
	for (const char *text : { "", "#", "#fff", "gg0000", "##fffff" }) {
		EXPECT_FALSE(Color::html_is_valid(text)) << text;
	}

	EXPECT_TRUE(Color(1, 0.5, 0, 1).to_html() == "ffff8000");
	// Here channels are clamped: 7 and infinity end as ff, -3 and NAN as 00.
	EXPECT_TRUE(Color(7, -3, NAN, INFINITY).to_html() == "ffff0000");
	EXPECT_TRUE(Color(1, 0.5, 0, 1).to_html(false) == "ff8000");
}

TEST(Color, HtmlNamesTheBadPart) {
	const struct {
		const char *text, *error;
	} cases[] = { { "#", "Method failed. Returning: Color()" }, { "fffff", "Method failed. Returning: Color()" },
		{ "#gg0000", "Condition \"r < 0\" is true. Returned: Color()" }, { "g0000000", "Condition \"a < 0\" is true. Returned: Color()" },
		{ "00x", "Condition \"b < 0\" is true. Returned: Color()" } };
	Reports reports;
	for (const auto &c : cases) {
		EXPECT_EQ(Color::html(c.text), Color());
		EXPECT_EQ(reports.take(), std::string("Color::html: ") + c.error + ": Invalid color code: " + c.text + ".");
	}
}

TEST(Color, Packing) {
	// Halves round up: 0.5 * 255 = 127.5 becomes 0x80, and 0.2 * 255 = 51 is 0x33.
	const Color color(1, 0.5, 0, 0.2);
	EXPECT_EQ(color.to_rgba32(), 0xff800033u);
	EXPECT_EQ(color.to_argb32(), 0x33ff8000u);
	EXPECT_EQ(color.to_abgr32(), 0x330080ffu);
	EXPECT_EQ(color.to_rgba64(), 0xffff800000003333u);
	EXPECT_EQ(color.to_argb64(), 0x3333ffff80000000u);
	EXPECT_EQ(color.to_abgr64(), 0x333300008000ffffu);
	// Channels wrap, they are not clamped.
	EXPECT_EQ(Color(1.5, 0, 0, 1).to_rgba32(), 0x7f0000ffu);
	EXPECT_EQ(Color(INFINITY, NAN, 0, 1).to_rgba32(), 0x000000ffu);
	// The shared exponent 24 makes the factor 2^(24 - 15 - 9) = 1, so the 9-bit parts are the
	// channels themselves. Exponent 0 below gives 2^-24.
	EXPECT_EQ(Color::from_rgbe9995(24u << 27 | 3u << 18 | 2u << 9 | 1u), Color(1, 2, 3));
	EXPECT_EQ(Color::from_rgbe9995(511), Color(511.0 / (1 << 24), 0, 0));
}

TEST(Color, HueSaturationValue) {
	EXPECT_EQ(Color(0.3, 0.3, 0.3).get_h(), 0);
	EXPECT_FLOAT_EQ(Color(0, 0, 1).get_h(), 4.0 / 6);
	// Between magenta and red the raw hue is negative and is wrapped by adding 1.
	EXPECT_FLOAT_EQ(Color(1, 0, 0.5).get_h(), 1 - 0.5 / 6);
	EXPECT_EQ(Color::from_hsv(1, 1, 1), Color(1, 0, 0));
	EXPECT_EQ(Color::from_hsv(0.3, 0, 0.4, 0.5), Color(0.4, 0.4, 0.4, 0.5));
	for (int sector = 0; sector < 6; ++sector) {
		const Color color = Color::from_hsv((sector + 0.25) / 6, 0.5, 0.8);
		EXPECT_NEAR(color.get_h(), (sector + 0.25) / 6, 1e-6);
		EXPECT_NEAR(color.get_s(), 0.5, 1e-6);
		EXPECT_NEAR(color.get_v(), 0.8, 1e-6);
	}
}

TEST(Color, Mixing) {
	const Color color(0.25, 0.75, 1, 1);
	EXPECT_EQ(-color, Color(0.75, 0.25, 0, 0));
	EXPECT_EQ(color.inverted(), Color(0.75, 0.25, 0, 1));
	// Each color channel moves by 0.5 and wraps at 1: 1 becomes 0.5.
	EXPECT_EQ(color.contrasted(), Color(0.75, 0.25, 0.5, 1));
	EXPECT_EQ(Color(1, 1, 1, 0).blend(Color(1, 0, 0, 0)), Color(0, 0, 0, 0));
	EXPECT_EQ(Color(1, 1, 1, 0.5).blend(color), color);
	EXPECT_EQ(Color(1, 0, 0, 1).blend(Color(0, 1, 0, 0.25)), Color(0.75, 0.25, 0, 1));

	Reports reports;
	EXPECT_FLOAT_EQ(color.gray(), 2 / 3.0);
	// The second call must not warn again, so the text stays a single line.
	color.gray();
	const std::string text = reports.take();
	EXPECT_EQ(std::count(text.begin(), text.end(), '\n'), 0);
	EXPECT_TRUE(text.starts_with("Color::gray: This method has been deprecated and will be removed in the future.: 'Color.gray()'"));
}

TEST(Color, Names) {
	EXPECT_EQ(std::size(NAMED_COLORS), 146u);
	// Strictly rising names also rule out duplicates.
	for (size_t i = 1; i < std::size(NAMED_COLORS); ++i) {
		EXPECT_LT(strcmp(NAMED_COLORS[i - 1].name, NAMED_COLORS[i].name), 0);
	}
	for (const NamedColor &entry : NAMED_COLORS) {
		EXPECT_EQ(Color::named(entry.name), entry.color) << entry.name;
	}
	// The lookup ignores case, blanks, dots, underscores, hyphens and apostrophes.
	EXPECT_EQ(Color::named("Dark.Olive_'GREEN - "), Color(0.33, 0.42, 0.18));
	EXPECT_EQ(Color::named("transparent"), Color(1, 1, 1, 0));
	EXPECT_EQ(Color::named("webgray"), Color(0.5, 0.5, 0.5));

	Reports reports;
	for (const char *name : { "", "Navy", "cornflowerblue", "aaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaa" }) {
		EXPECT_EQ(Color::named(name), Color());
		EXPECT_EQ(reports.take(), std::string("Color::named: Parameter \"color\" is null.: Invalid color name: ") + name + ".");
	}
}
