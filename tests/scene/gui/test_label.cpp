/*
 * Lays out text in a Label and checks where the characters land. The fixture puts the label into a
 * real SceneTree with a font of fixed cells, and since that font writes down the calls it gets,
 * the tests compare strings of positions instead of pixels. A drawing goes from update() through
 * the message queue into the font's record, which draw() hands out and empties and read() reduces
 * to letters and line breaks.
 */
#include "core/object/message_queue.h"
#include "scene/fonts/font.h"
#include "scene/gui/controls/container.h"
#include "scene/gui/controls/label.h"
#include "scene/gui/styles/style_box.h"
#include "scene/gui/theme.h"
#include "scene/tree/scene_tree.h"
#include "scene/viewport/viewport.h"
#include "servers/visual/rasterizer/rasterizer_headless.h"
#include "servers/visual/visual_server_raster.h"
#include "tests/reports.h"
#include "tests/scene/fonts/fresh_letters.h"
#include "tests/scene/scene_types.h"

// Ten pixels wide, with lines of 20. Writes down what it draws.
class GridFont : public Font {
	OBJECT_CLASS(GridFont, Font);

public:
	// Mutable because draw_char() is const yet has to add to it.
	mutable std::string drawn;
	float height = 20;

	float get_height() const override { return height; }
	// Without an ascent the y that reaches draw_char() is the top of a line, so the first line is
	// recorded at 0.
	float get_ascent() const override { return 0; }
	float get_descent() const override { return height; }
	Size2 get_char_size(CharType, CharType) const override { return Size2(10, height); }
	bool is_distance_field_hint() const override { return false; }
	float draw_char(const RID &, const Vector2 &p_position, CharType p_char, CharType, const Color &, bool) const override {
		drawn += std::to_string(int(p_position.x)) + "," + std::to_string(int(p_position.y)) + char(p_char) + " ";
		return 10;
	}
};

class Labels : public testing::Test {
	// Members are initialised in the order of their declaration, so the headless rasterizer is
	// current before the server below is constructed.
	const bool made_current = (RasterizerHeadless::make_current(), true);

protected:
	MessageQueue message_queue;
	VisualServerRaster server;
	SceneTree *tree = memnew(SceneTree);
	const Ref<GridFont> font{ memnew(GridFont) };
	Label *const label = memnew(Label);

	void SetUp() override {
		tree->init();
		const Ref<Theme> theme(memnew(Theme));
		theme->set_font("font", "Label", font);
		theme->set_stylebox("normal", "Label", Ref<StyleBoxEmpty>(memnew(StyleBoxEmpty)));
		theme->set_color("font_color", "Label", Color(1, 1, 1));
		theme->set_color("font_color_shadow", "Label", Color(0, 0, 0, 0));
		theme->set_constant("line_spacing", "Label", 0);
		label->set_theme(theme);
		// From here on the tree owns the label, which is why TearDown() deletes only the tree.
		tree->get_root()->add_child(label);
	}
	void TearDown() override {
		tree->finish();
		memdelete(tree);
		forget_letters();
	}

	// Characters with their places.
	std::string draw() {
		label->update();
		// update() only queues the drawing; without the flush the record would still be empty.
		message_queue.flush();
		return std::exchange(font->drawn, "");
	}
	// Only the characters, with a slash between lines.
	std::string read() {
		std::string lines;
		int row = 0;
		std::stringstream places(draw());
		for (std::string place; places >> place;) {
			// std::stoi stops at the letter: "20,40d" gives 40. A digit in the text would be taken
			// for part of y.
			const int y = std::stoi(place.substr(place.find(',') + 1));
			// A step from y 0 to 40 gives two slashes, which is how an empty line shows up. MAX
			// keeps a step upwards from asking for a negative count.
			lines += std::string(MAX((y - row) / 20, 0), '/') + place.back();
			row = y;
		}
		return lines;
	}
};

TEST_F(Labels, BreakLines) {
	struct {
		const char16_t *text;
		int width;
		const char *lines;
		int count;
	} const cases[] = {
		{ u"aa bb cc", 60, "aabb/cc", 2 },
		{ u"aa  bb", 45, "aa/bb", 2 },
		{ u"aa\n\n bb", 100, "aa//bb", 3 },
		{ u"abcdefgh", 35, "abc/def/gh", 3 },
		{ u"a\tb", 100, "ab", 1 },
	};
	// With cells of 10, "aa bb" takes 50 of the 60 and " cc" would make it 80, so cc wraps. A word
	// wider than the label is cut: 35 holds three letters, hence abc/def/gh.
	label->set_autowrap(true);
	for (const auto &[text, width, lines, count] : cases) {
		label->set_text(text);
		label->set_size(Size2(width, 200));
		EXPECT_EQ(read(), lines);
		EXPECT_EQ(label->get_line_count(), count) << lines;
	}
	EXPECT_EQ(label->get_total_character_count(), 3);
	EXPECT_EQ(label->get_minimum_size(), Size2(1, 20));
	label->set_autowrap(false);
	label->set_text("longest line\nshort");
	// Without wrapping the longest line decides: 12 characters make 120, two lines make 40.
	EXPECT_EQ(label->get_minimum_size(), Size2(120, 40));
	EXPECT_EQ(label->get_combined_minimum_size(), Size2(120, 40));
	// The size follows at once.
	label->set_max_lines_visible(1);
	EXPECT_EQ(label->get_combined_minimum_size(), Size2(120, 20));
	label->set_max_lines_visible(-1);
	label->set_text("short\nline");
	EXPECT_EQ(label->get_combined_minimum_size(), Size2(50, 40));
	label->set_autowrap(true);
	label->set_size(Size2(45, 20));
	EXPECT_EQ(label->get_size().x, 45);
	// Scripts without blanks.
	label->set_autowrap(true);
	label->set_text(u"\u4f60\u597d\u4e16\u754c");
	label->set_size(Size2(25, 200));
	EXPECT_EQ(label->get_line_count(), 2);
}

TEST_F(Labels, AskForNoLinesBeforeTheyHaveAPlace) {
	label->set_autowrap(true);
	label->set_text("a text that is longer than its panel");
	// Wrapped at 30, the text has far more lines than at the panel's width. A minimum height taken
	// from the former width would stretch the panel beyond 80.
	for (const float former_width : { 0, 30 }) {
		label->get_parent()->remove_child(label);
		label->set_size(Size2(former_width, 20));
		PanelContainer *panel = memnew(PanelContainer);
		panel->set_size(Size2(200, 30));
		panel->add_child(label);
		tree->get_root()->add_child(panel);
		message_queue.flush();
		// "a text that is" takes 140, "longer than its" 150, and "panel" is left for the third
		// line.
		EXPECT_EQ(label->get_line_count(), 3);
		EXPECT_LE(panel->get_size().y, 80) << former_width;
	}
}

TEST_F(Labels, PlaceLines) {
	// A wide label first: a narrow one grows for its lines.
	label->set_size(Size2(100, 60));
	label->set_autowrap(true);
	label->set_text("a b c d");
	label->set_size(Size2(45, 60));
	struct {
		Label::Align align;
		Label::VAlign valign;
		const char *drawn;
	} const cases[] = {
		{ Label::ALIGN_LEFT, Label::VALIGN_TOP, "0,0a 20,0b 0,20c 20,20d " },
		{ Label::ALIGN_CENTER, Label::VALIGN_BOTTOM, "7,20a 27,20b 7,40c 27,40d " },
		{ Label::ALIGN_RIGHT, Label::VALIGN_CENTER, "15,10a 35,10b 15,30c 35,30d " },
		{ Label::ALIGN_FILL, Label::VALIGN_FILL, "0,0a 35,0b 0,40c 20,40d " },
	};
	// 45 holds "a b" but not "a b c", which gives two lines of 30, together 40 high out of 60.
	// Centred they start at 7.5, recorded as 7. ALIGN_FILL puts the spare 15 into the blank, so b
	// moves from 20 to 35, but leaves the last line alone. VALIGN_FILL puts the spare 20 between
	// the lines.
	for (const auto &[align, valign, drawn] : cases) {
		label->set_align(align);
		label->set_valign(valign);
		EXPECT_EQ(draw(), drawn);
	}
	label->set_align(Label::ALIGN_LEFT);
	label->set_valign(Label::VALIGN_TOP);
	label->set_lines_skipped(1);
	EXPECT_EQ(draw(), "0,0c 20,0d ");
	label->set_lines_skipped(0);
	// Even a maximum of 0 leaves the first line.
	label->set_max_lines_visible(0);
	EXPECT_EQ(draw(), "0,0a 20,0b ");
}

TEST_F(Labels, ShowTextBitByBit) {
	label->set_text("ab cd");
	label->set_size(Size2(100, 20));
	label->set_visible_characters(3);
	EXPECT_EQ(read(), "abc");
	// Blanks don't count: 3 of 4 letters are shown.
	EXPECT_FLOAT_EQ(label->get_percent_visible(), 0.75f);
	label->set_percent_visible(0.5f);
	label->set_text("abcdef");
	EXPECT_EQ(label->get_visible_characters(), 3);
	label->set_visible_characters(-1);
	label->set_text("ab");
	EXPECT_EQ(read(), "ab");
	// As a stored scene sets both. 1 of 49, times 49, is less than 1.
	label->set_text(String("a").repeat(49));
	label->set_visible_characters(1);
	label->set_percent_visible(label->get_percent_visible());
	EXPECT_EQ(label->get_visible_characters(), 1);
	label->set_percent_visible(1);
	label->set_uppercase(true);
	label->add_color_override("font_color_shadow", Color(0, 0, 0));
	label->add_constant_override("shadow_offset_x", 2);
	label->set_text("a");
	// The shadow comes first, so that the text lies on top of it.
	EXPECT_EQ(draw(), "2,1A 0,0A ");
}

TEST_F(Labels, BearAnyLook) {
	label->set_text("a b\nc");
	// Adding the line height of 20 to this goes beyond an int. The draws in this test have no
	// expected result; they only need to return.
	label->add_constant_override("line_spacing", INT32_MAX);
	draw();
	EXPECT_EQ(label->call("get_constant", "line_spacing"), Variant(INT32_MAX));
	font->height = 0;
	label->add_constant_override("line_spacing", -5);
	label->set_size(Size2(1e30f, 1e30f));
	// Lines of 0 with a spacing of -5 have a negative step, and both still count as visible.
	EXPECT_EQ(label->get_visible_line_count(), 2);
	draw();
	label->set_size(Size2(-5, 0));
	draw();
	label->set_end(Point2(NAN, NAN));
	EXPECT_EQ(label->get_size(), label->get_combined_minimum_size());
	draw();
	const Ref<Theme> empty(memnew(Theme));
	label->set_theme(empty);
	label->set_text("no font");
	draw();
	label->get_minimum_size();
}
