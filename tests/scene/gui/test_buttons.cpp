/*
 * Checks how buttons measure, place and draw their content, and which points count as hits. A
 * stage gives each button a font of fixed character size and boxes with margins of 4, so the
 * expected numbers can be worked out by hand. A test changes a property, forces a redraw, then
 * reads either the recorded canvas commands or the place where the font was first asked to draw.
 * Later checks in a test build on the properties set earlier, so their order matters.
 */
#include "scene/gui/buttons/check_box.h"
#include "scene/gui/buttons/link_button.h"
#include "scene/gui/buttons/texture_button.h"
#include "tests/reports.h"
#include "tests/scene/gui/drawn_control.h"

struct ButtonLookStage : public ActionStage {
	const Ref<BlockFont> font{ memnew(BlockFont) };

	template <typename T>
	T *add_button(const Size2 &p_size) {
		T *button = add<T>();
		button->add_font_override("font", font);
		for (const char *name : { "normal", "pressed", "hover", "disabled" }) {
			button->add_stylebox_override(name, make_box(4));
		}
		button->add_constant_override("hseparation", 3);
		button->set_size(p_size);
		return button;
	}
	// Zeroing the count makes the font note the next first character. The redraw is wanted only
	// for that, and without text the old pen is returned.
	Vector2 get_pen(Control *p_button) {
		font->char_count = 0;
		get_drawn<DrawnRect>(p_button);
		return font->pen;
	}
};

TEST(Button, LaysOutItsContent) {
	ButtonLookStage stage;
	Button *button = stage.add_button<Button>(Size2(100, 40));
	button->set_text("ab");
	// Two characters of 10 plus margins of 4 and 4 make 28; the line height of 20 plus 8 makes 28
	// too.
	EXPECT_EQ(button->get_minimum_size(), Size2(28, 28));
	button->set_button_icon(make_picture(10, 10));
	// The icon adds its 10 and the separation of 3.
	EXPECT_EQ(button->get_minimum_size(), Size2(41, 28));
	const struct {
		Button::TextAlign align;
		bool expand;
		// The text's room starts at 4 + 10 + 3 = 17 and ends at 96. Centred, 17 + (79 - 20) / 2 =
		// 46.5 loses its half. The baseline is (40 - 20) / 2 + 15 = 25. An expanded icon fills the
		// inner height of 32, so the room starts at 39.
		Vector2 pen;
		Rect2 icon;
	} cases[] = {
		{ Button::ALIGN_LEFT, false, Vector2(17, 25), Rect2(4, 15, 10, 10) },
		{ Button::ALIGN_CENTER, false, Vector2(46, 25), Rect2(4, 15, 10, 10) },
		{ Button::ALIGN_RIGHT, false, Vector2(76, 25), Rect2(4, 15, 10, 10) },
		{ Button::ALIGN_CENTER, true, Vector2(57, 25), Rect2(4, 4, 32, 32) },
	};
	for (const auto &[align, expand, pen, icon] : cases) {
		button->set_text_align(align);
		button->set_expand_icon(expand);
		EXPECT_EQ(stage.get_pen(button), pen) << align;
		EXPECT_EQ(get_drawn<DrawnRect>(button)[0].rect, icon) << align;
	}
	// The last case left the icon expanding, so it no longer counts towards the minimum.
	EXPECT_EQ(button->get_minimum_size(), Size2(28, 28));

	// Cut off where the room ends.
	button->set_button_icon(Ref<Texture>());
	button->set_text("abcdefghijklmnop");
	button->set_clip_text(true);
	stage.get_pen(button);
	// Of 160 pixels of text 92 fit, which is nine whole characters.
	EXPECT_EQ(stage.font->char_count, 9);
	EXPECT_EQ(button->get_minimum_size().x, 8);
	for (const Button::TextAlign align : { Button::ALIGN_LEFT, Button::ALIGN_CENTER, Button::ALIGN_RIGHT }) {
		button->set_text_align(align);
		// Text wider than its room starts at the left margin whatever the alignment.
		EXPECT_EQ(stage.get_pen(button).x, 4) << align;
	}
	button->set_button_icon(make_picture(0, 0));
	button->set_expand_icon(true);
	EXPECT_TRUE(get_drawn<DrawnRect>(button).empty());
}

TEST(CheckBox, KeepsRoomForItsMark) {
	ButtonLookStage stage;
	CheckBox *box = stage.add_button<CheckBox>(Size2(100, 40));
	CheckButton *button = stage.add_button<CheckButton>(Size2(100, 40));
	for (const char *name : { "checked", "unchecked", "radio_checked" }) {
		box->add_icon_override(name, make_picture(10, 11));
	}
	box->add_icon_override("radio_unchecked", make_picture(12, 5));
	for (const char *name : { "on", "off" }) {
		button->add_icon_override(name, make_picture(20, 11));
	}
	box->add_constant_override("check_vadjust", 0);
	button->add_constant_override("check_vadjust", 0);
	// The widest mark, 12, sets the width even though another is shown.
	EXPECT_EQ(box->get_minimum_size(), Size2(20, 28));
	box->set_text("a");
	button->set_text("a");
	// 4 + 12 + 3 + 10 + 4 = 33.
	EXPECT_EQ(box->get_minimum_size(), Size2(33, 28));
	EXPECT_EQ(stage.get_pen(box), Vector2(19, 25));
	EXPECT_EQ(stage.get_pen(button), Vector2(4, 25));
	// Only the switch lies between pixels.
	EXPECT_EQ(get_drawn<DrawnRect>(box)[0].rect, Rect2(4, 14, 10, 11));
	// The switch sits at the right end, 100 - 4 - 20 = 76, so its text starts at the margin.
	EXPECT_EQ(get_drawn<DrawnRect>(button)[0].rect, Rect2(76, 14.5, 20, 11));

	const Ref<ButtonGroup> group(memnew(ButtonGroup));
	box->set_button_group(group);
	// In a group the box shows its radio mark.
	EXPECT_EQ(get_drawn<DrawnRect>(box)[0].rect.size, Size2(12, 5));
	stage.click(Vector2(50, 20));
	EXPECT_TRUE(button->is_pressed());
}

TEST(TextureButton, IsHitWhereItsMaskSays) {
	ActionStage stage;
	TextureButton *button = stage.add<TextureButton>();
	const Ref<BitMap> mask(memnew(BitMap));
	mask->create(Size2(32, 32));
	mask->set_bit(Point2(8, 10), true);
	button->set_click_mask(mask);
	EXPECT_EQ(button->get_minimum_size(), Size2(32, 32));
	EXPECT_TRUE(button->has_point(Point2(8.9, 10)));
	EXPECT_FALSE(button->has_point(Point2(40, 10)));

	button->set_normal_texture(make_picture(32, 32));
	button->set_expand(true);
	EXPECT_EQ(button->get_minimum_size(), Size2());
	button->set_size(Size2(64, 32));
	const struct {
		// The one set bit is (8, 10). Tiled, 40 wraps to 8. Scaled, 17 is halved to 8.5. Centred,
		// the picture starts at 16. Covering doubles it and cuts 16 off the top, so 5 becomes (5 +
		// 16) / 2 = 10.5.
		TextureButton::StretchMode mode;
		Point2 hit, missed;
	} cases[] = {
		{ TextureButton::STRETCH_TILE, Point2(40, 10), Point2(70, 10) },
		{ TextureButton::STRETCH_SCALE, Point2(17, 10), Point2(8, 10) },
		{ TextureButton::STRETCH_KEEP_CENTERED, Point2(24, 10), Point2(8, 10) },
		{ TextureButton::STRETCH_KEEP_ASPECT_COVERED, Point2(17, 5), Point2(17, 10) },
	};
	for (const auto &[mode, hit, missed] : cases) {
		button->set_stretch_mode(mode);
		get_drawn<DrawnRect>(button);
		EXPECT_TRUE(button->has_point(hit)) << mode;
		EXPECT_FALSE(button->has_point(missed)) << mode;
	}
	// Without a size there is nothing to hit.
	button->set_stretch_mode(TextureButton::STRETCH_TILE);
	// This bitmap was not given a size by create; with the old mask (8, 10) would be a hit.
	button->set_click_mask(Ref<BitMap>(memnew(BitMap)));
	get_drawn<DrawnRect>(button);
	EXPECT_FALSE(button->has_point(Point2(8, 10)));
}

TEST(LinkButton, IsUnderlined) {
	ButtonLookStage stage;
	LinkButton *link = stage.add_button<LinkButton>(Size2(100, 40));
	link->add_constant_override("underline_spacing", 2);
	link->set_text("ab");
	using Line = RasterizerCanvas::Item::CommandLine;
	const std::vector<Line> lines = get_drawn<Line>(link);
	ASSERT_EQ(lines.size(), 1u);
	// The line ends after two characters, at the ascent of 15 plus the spacing of 2.
	EXPECT_EQ(lines[0].to, Vector2(20, 17));
	link->set_underline_mode(LinkButton::UNDERLINE_MODE_ON_HOVER);
	EXPECT_TRUE(get_drawn<Line>(link).empty());
	stage.move(Vector2(5, 5));
	EXPECT_EQ(get_drawn<Line>(link).size(), 1u);
}
