/*
 * Builds the default theme in normal and in double size and compares a sample of its items with
 * fixed numbers. The test parameter picks the size, and expected values are multiplied by scale
 * where the theme scales them. Since the default theme is shared, TearDown() releases the one
 * under test and then builds a fresh one in normal size.
 */
#include "scene/gui/default_theme/default_theme.h"
#include "scene/gui/styles/style_box_texture.h"
#include "scene/gui/theme.h"
#include "tests/scene/drawn_item.h"
#include "tests/scene/scene_types.h"

class DefaultTheme : public testing::TestWithParam<bool> {
protected:
	DrawnItem item;
	void SetUp() override { build_default_theme(GetParam(), Ref<Font>()); }
	// Other tests find one that nobody has asked for yet.
	void TearDown() override {
		release_default_theme();
		build_default_theme(false, Ref<Font>());
	}
};
INSTANTIATE_TEST_SUITE_P(BothSizes, DefaultTheme, testing::Bool());

TEST_P(DefaultTheme, HasItems) {
	const int scale = GetParam() ? 2 : 1;
	// Counted before anything is looked up, as default items are made on request: only the Theme
	// itself may add an object.
	const int objects = ObjectDB::get_object_count();
	const Ref<Theme> theme(memnew(Theme));
	EXPECT_EQ(ObjectDB::get_object_count(), objects + 1) << "Something is made that nobody has asked for";
	const Ref<Font> font = theme->get_font("font", "Label");
	ASSERT_TRUE(font.is_valid());
	const Ref<Theme> defaults = Theme::get_default();
	EXPECT_EQ(defaults->get_font("title_font", "WindowDialog"), font);
	if (GetParam()) {
		EXPECT_EQ(font->get_height(), 25);
		// The widths of the two letters and the space add up to 34.
		EXPECT_EQ(font->get_string_size("Ag "), Size2(15 + 13 + 6, 25));
		EXPECT_GT(font->get_string_size(u"\u4f60").x, 20) << "Most languages have other letters";
	}

	const Ref<StyleBoxTexture> normal = defaults->get_stylebox("normal", "Button");
	ASSERT_TRUE(normal.is_valid());
	EXPECT_EQ(normal->get_margin_size(MARGIN_TOP), 4 * scale);
	EXPECT_EQ(normal->get_offset(), Point2(6, 3) * scale);
	EXPECT_EQ(normal->get_expand_margin_size(MARGIN_LEFT), 2 * scale);
	EXPECT_EQ(defaults->get_stylebox("normal", "MenuButton"), normal);
	EXPECT_EQ(defaults->get_stylebox("cursor", "Tree"), defaults->get_stylebox("focus", "LinkButton"));
	EXPECT_LT(defaults->get_stylebox("normal", "Label")->get_default_margin(MARGIN_LEFT), 0);
	EXPECT_EQ(defaults->get_icon("checked", "CheckBox")->get_size(), Size2(16, 16) * scale);
	EXPECT_EQ(defaults->get_icon("increment", "HScrollBar"), defaults->get_icon("decrement", "VScrollBar"));
	EXPECT_EQ(defaults->get_constant("hseparation", "Button"), 2 * scale);
	// Not multiplied by scale: this one is 3 in both sizes.
	EXPECT_EQ(defaults->get_constant("hseparation", "ToolButton"), 3);
	EXPECT_EQ(defaults->get_color("font_color", "Button"), Color(0.88f, 0.88f, 0.88f));
	EXPECT_EQ(theme->get_icon("none", "None")->get_size(), Size2(16, 16) * scale);
}
