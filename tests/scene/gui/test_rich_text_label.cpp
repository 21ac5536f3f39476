/*
 * Checks RichTextLabel by what it draws and tells. PlottingFont notes each character with its
 * place and colour, and RichStage::show() sets the markup, forces a drawing and turns the notes
 * into rows such as "a|...bcd". Mouse events go straight to the label in its own coordinates, so
 * with letters of 10 by 20 and no margins, (25, 10) is the third letter of the first row. Links
 * report to the log. Drawing, sizes and layout are settled late, so helpers flush the message
 * queue before anything is compared.
 */
#include "core/input/keyboard.h"
#include "scene/gui/text/rich_text_effect.h"
#include "scene/gui/text/rich_text_label.h"
#include "tests/reports.h"
#include "tests/scene/gui/drawn_control.h"
#include "tests/scene/gui/signal_log.h"

// Writes down where each character went, and in which colour.
class PlottingFont : public BlockFont {
	OBJECT_CLASS(PlottingFont, BlockFont);

public:
	struct Mark {
		char character;
		Vector2 position;
		Color color;
	};
	// Mutable because fonts draw through const methods.
	mutable std::vector<Mark> marks;

	float draw_char(const RID &, const Vector2 &p_position, CharType p_char, CharType, const Color &p_color, bool) const override {
		marks.push_back({ char(p_char), p_position, p_color });
		// The advance has to agree with the width the label measures, or the letters would drift
		// away from their columns.
		return 10;
	}
};

// Characters are ten wide and rows 20 high; there is room for ten of them in five rows.
struct RichStage : public ActionStage {
	SignalLog *log = add<SignalLog>();
	RichTextLabel *label = add<RichTextLabel>();
	Ref<PlottingFont> font = Ref<PlottingFont>(memnew(PlottingFont));

	RichStage() {
		for (const char *name : { "normal_font", "bold_font", "italics_font", "bold_italics_font", "mono_font" }) {
			label->add_font_override(name, font);
		}
		label->add_stylebox_override("normal", make_box(0));
		for (const char *name : { "line_separation", "table_hseparation", "table_vseparation" }) {
			label->add_constant_override(name, 0);
		}
		// A visible shadow would draw its letters as well, and the marks would hold characters
		// twice.
		label->add_color_override("font_color_shadow", Color(0, 0, 0, 0));
		label->add_color_override("default_color", Color(1, 1, 1));
		label->set_size(Size2(100, 100));
		label->set_use_bbcode(true);
		for (const char *name : { "meta_clicked", "meta_hover_started", "meta_hover_ended" }) {
			// The name from its sixth letter on, without "meta_", is what the log shows:
			// "clicked:x".
			log->listen(label, name, true, name + 5);
		}
		// The size and the theme changes take effect before the first test step.
		MessageQueue::get_singleton()->flush();
	}
	void draw() {
		// Without this, marks of earlier drawings would mix with the new ones.
		font->marks.clear();
		label->update();
		MessageQueue::get_singleton()->flush();
	}
	// Rows as they are seen, with dots where nothing is.
	std::string show(const char *p_markup = nullptr) {
		if (p_markup) {
			label->set_bbcode(p_markup);
		}
		draw();
		std::vector<std::string> rows;
		for (const PlottingFont::Mark &mark : font->marks) {
			// The pen is at the baseline, 15 below the top of its row: 35 gives (35 - 15) / 20 =
			// 1. Negative results are raised to 0, as they can't be turned into a size_t.
			const size_t row = size_t(MAX(0.0f, (mark.position.y - 15) / 20));
			const size_t column = size_t(MAX(0.0f, mark.position.x / 10));
			// Letters may come in any order, so rows and columns grow to wherever the mark is, and
			// the gaps fill with dots.
			rows.resize(MAX(rows.size(), row + 1));
			rows[row].resize(MAX(rows[row].size(), column + 1), '.');
			rows[row][column] = mark.character == ' ' ? '_' : mark.character;
		}
		std::string text;
		for (const std::string &row : rows) {
			// Empty rows above the first letter leave no bar, those below it do.
			text += (text.empty() ? "" : "|") + row;
		}
		return text;
	}
	void mouse(const Vector2 &p_at, bool p_pressed, bool p_double = false) {
		const Ref<InputEventMouseButton> event(memnew(InputEventMouseButton));
		event->set_button_index(BUTTON_LEFT);
		event->set_pressed(p_pressed);
		event->set_doubleclick(p_double);
		event->set_position(p_at);
		label->call("_gui_input", event);
	}
	void move(const Vector2 &p_at) {
		const Ref<InputEventMouseMotion> event(memnew(InputEventMouseMotion));
		event->set_position(p_at);
		label->call("_gui_input", event);
	}
};

TEST(RichTextLabel, PlacesText) {
	RichStage stage;
	const struct {
		const char *markup;
		const char *shown;
	} cases[] = {
		{ "one two three", "one_two_|three" },
		{ "abcdefghijklm", "abcdefghij|klm" },
		{ "a\nb", "a|b" },
		{ "a[center]bcd[/center]", "a|...bcd" },
		{ "[right]bcd", ".......bcd" },
		{ "[fill]aa bb cccccc", "aa_....bb_|cccccc" },
		{ "[b][fill]aa bb cccccc", "aa_....bb_|cccccc" },
		{ "[indent]abcdefgh", "....abcdef|....gh" },
		{ "[ul]a\nb[/ul]", "a|b" },
		{ "[table=2][cell]a[/cell][cell]bb[/cell][cell]c[/cell][cell]d[/cell][/table]", "abb|cd" },
		{ "[table=1][cell][table=2][cell]ab[/cell][cell]cd[/cell][/table][/cell][/table]", "abcd" },
		// What is damaged shows.
		{ "a[b", "a[b" },
		{ "[][ ]", "[][_]" },
		{ "[b]x[/i]y[/b]", "x[/i]y" },
		{ "[/b]", "[/b]" },
		{ "[foo]", "[foo]" },
		{ "[b]a[/b]b\n[i]c[/i]\nd[center]e[/center]f", "ab|c|d|....ef" },
	};
	for (const auto &test : cases) {
		// Three centred letters start at (100 - 30) / 2 = 35, so in column 3. In a filled row the
		// 40 left over goes into the gap between the words, and the trailing space keeps the last
		// column. An indent is four columns wide, also for the rows it wraps into.
		EXPECT_EQ(stage.show(test.markup), test.shown) << test.markup;
		// Letter by letter it comes to the same.
		const String markup = test.markup;
		// This passes through every tag cut short, such as "[cen". None of them may leave anything
		// behind that changes the complete text in the last round.
		for (int i = 0; i <= markup.length(); ++i) {
			stage.label->set_bbcode(markup.left(i));
			stage.draw();
		}
		EXPECT_EQ(stage.show(), test.shown) << test.markup;
	}
	stage.show("a[color=red]b[color=#00ff00]c[/color][/color]d[color=Red]e");
	const Color colors[] = { Color(1, 1, 1), Color(1, 0, 0), Color(0, 1, 0), Color(1, 1, 1), Color(1, 1, 1) };
	ASSERT_EQ(stage.font->marks.size(), 5u);
	for (int i = 0; i < 5; ++i) {
		// Closing the inner colour returns to red, closing the outer one to the default. Names are
		// matched in lower case, so "Red" changes nothing.
		EXPECT_EQ(stage.font->marks[size_t(i)].color, colors[i]) << i;
	}
	// A new text takes the fonts that the theme has by then.
	stage.show("a[b]b[/b]");
	stage.label->add_font_override("bold_font", Ref<PlottingFont>(memnew(PlottingFont)));
	// The new font keeps its own marks. The bold letter is therefore missing from stage.font and
	// leaves a dot in its place.
	EXPECT_EQ(stage.show("a[b]b[/b]c"), "a.c");
}

TEST(RichTextLabel, ComesBackAsItWas) {
	RichStage stage;
	RichTextLabel *label = stage.label;
	Node *parent = label->get_parent();
	// The change happens while the label is outside the tree. Entering it again must neither bring
	// back old markup nor drop what was added.
	const auto come_back = [&](const std::function<void()> &p_change) {
		parent->remove_child(label);
		p_change();
		parent->add_child(label);
		return label->get_text();
	};
	label->set_bbcode("[b]a[/b]");
	label->append_bbcode("[i]b[/i]");
	EXPECT_EQ(come_back([] {}), "ab");
	EXPECT_EQ(come_back([&] { label->clear(); }), "");
	EXPECT_EQ(come_back([&] { label->set_bbcode("[b]c[/b]"); }), "c");
	// Plain text alone replaces the markup from an earlier absence. Only when both are set during
	// the same absence, as in load(), does the markup win.
	EXPECT_EQ(come_back([&] { label->set_text("d"); }), "d");
	// Scenes set both, and the markup counts.
	const auto load = [&] {
		label->set_bbcode("[b]e[/b]");
		EXPECT_EQ(label->get_total_character_count(), 1);
		label->set_text("f");
	};
	EXPECT_EQ(come_back(load), "e");
	// Text that is added afterwards belongs to what is shown and isn't dropped along with the "f".
	EXPECT_EQ(come_back([&] { load(), label->add_text("g"); }), "eg");
}

TEST(RichTextLabel, ShowsAPartThatWasSetBeforeTheFirstDrawing) {
	RichStage stage;
	stage.label->set_bbcode("abcdef");
	stage.label->set_percent_visible(0.5);
	EXPECT_EQ(stage.show(), "abc");
	EXPECT_EQ(stage.label->get_visible_characters(), 3);
	// Each negative number means everything, not just -1.
	stage.label->set_visible_characters(-2);
	EXPECT_EQ(stage.label->get_percent_visible(), 1);
	stage.label->set_visible_characters(2);
	stage.label->set_size(Size2(30, 100));
	EXPECT_EQ(stage.show(), "ab");
	// The whole is known at once.
	stage.label->set_bbcode("Hello [b]world[/b]");
	EXPECT_EQ(stage.label->get_total_character_count(), 11);
	// At a width of 30 the rows are "Hel", "lo ", "wor" and "ld", so 4 * 20. Neither this nor the
	// count waits for a drawing.
	EXPECT_EQ(stage.label->get_content_height(), 80);
	stage.label->set_text("abcdefgh");
	stage.label->set_visible_characters(2);
	// Derived from the new text: 2 of 8. The other way round, half of 4 gives 2 below.
	EXPECT_EQ(stage.label->get_percent_visible(), 0.25);
	stage.label->set_text("abcd");
	stage.label->set_percent_visible(0.5);
	EXPECT_EQ(stage.label->get_visible_characters(), 2);
}

TEST(RichTextLabel, UnderlinesWhatIsVisible) {
	RichStage stage;
	stage.label->set_bbcode("a[u]bcd[/u]");
	for (const int visible : { -1, 0, 1, 3 }) {
		stage.label->set_visible_characters(visible);
		const std::vector<RasterizerCanvas::Item::CommandLine> lines = get_drawn<RasterizerCanvas::Item::CommandLine>(stage.label);
		// With 0 or 1 visible, only the "a" can show, and a line of no length must not be drawn at
		// all. With 3, it ends after the "c", at 30.
		ASSERT_EQ(lines.size(), visible < 0 || visible > 1 ? 1u : 0u) << visible;
		if (!lines.empty()) {
			EXPECT_EQ(lines[0].from.x, 10);
			EXPECT_EQ(lines[0].to.x, visible < 0 ? 40 : 30);
		}
	}
}

TEST(RichTextLabel, KeepsLinesAndImages) {
	RichStage stage;
	stage.label->set_text("a\nb\nc");
	// Lines count from 0.
	EXPECT_TRUE(stage.label->remove_line(1));
	EXPECT_EQ(stage.show(), "a|c");
	EXPECT_EQ(stage.label->get_text(), "a\nc");
	EXPECT_FALSE(stage.label->remove_line(5));
	// A scope over several lines keeps the others.
	stage.show("[color=red]a\nb\nc[/color]d");
	// The colour begins in the line that goes. It has to pass to "b" and "c" and still end before
	// "d".
	EXPECT_TRUE(stage.label->remove_line(0));
	EXPECT_EQ(stage.show(), "b|cd");
	EXPECT_EQ(stage.font->marks[0].color, Color(1, 0, 0));
	EXPECT_EQ(stage.font->marks[2].color, Color(1, 1, 1));
	EXPECT_TRUE(stage.label->remove_line(1));
	EXPECT_TRUE(stage.label->remove_line(0));
	EXPECT_EQ(stage.label->get_text(), "");
	// An emptied label must still have a line to write into.
	stage.label->add_text("x");
	EXPECT_EQ(stage.show(), "x");

	// The line above stays where it is, also when the scope below is still open.
	const auto lay_out_again = [&] {
		// Setting the tab size makes the label lay out all lines anew, even when the value is the
		// same. Positions left over from before the removal can't hide a mistake then.
		stage.label->set_tab_size(4);
		return stage.show();
	};
	stage.show("left\n[center]first\nsecond[/center]");
	EXPECT_TRUE(stage.label->remove_line(1));
	// Centring began in the removed line and still holds for "second": (100 - 60) / 2 = 20, so two
	// dots. It must not spread to "left".
	EXPECT_EQ(lay_out_again(), "left|..second");
	stage.show("left\n[center]first\n");
	EXPECT_TRUE(stage.label->remove_line(1));
	stage.label->add_text("next");
	EXPECT_EQ(lay_out_again(), "left|...next");

	// The last line can be replaced, also by text that brings a break of its own.
	for (const char *text : { "a\nb", "a\n[right]b", "[i]a\n[/i]b", "a\n" }) {
		stage.show(text);
		// The first round adds bare text, the second one text that starts with a break. Both have
		// to end as "a\nc", without an empty line between.
		for (int i = 0; i < 2; ++i) {
			EXPECT_TRUE(stage.label->remove_line(1));
			EXPECT_EQ(stage.label->get_line_count(), 1);
			stage.label->add_text(i == 0 ? "c" : "\nc");
			EXPECT_EQ(stage.label->get_text(), "a\nc");
			// Only the markup with an opening tag right after the break leaves its alignment open,
			// so "c" goes to the right end. For "a\n", index 2 is the closing zero of the string.
			EXPECT_EQ(lay_out_again(), text[2] == '[' ? "a|.........c" : "a|c");
		}
	}

	// The first line begins with a scope that holds nothing but the second.
	stage.show("[center][indent]x[/indent][/center]y");
	// Taking away the second line must not leave the first with scopes that hold nothing.
	EXPECT_TRUE(stage.label->remove_line(1));
	EXPECT_EQ(stage.show(), "");

	stage.label->clear();
	stage.label->add_image(make_picture(64, 128), 32);
	stage.label->add_image(make_picture(100, 30), 7);
	const std::vector<DrawnRect> images = get_drawn<DrawnRect>(stage.label);
	ASSERT_EQ(images.size(), 2u);
	EXPECT_EQ(images[0].rect, Rect2(0, 0, 32, 64));
	// With only a width given, the height keeps the proportion: 30 * 7 / 100 = 2.1 becomes 2. Both
	// images stand on the same line, so the small one starts at 64 - 2 = 62.
	EXPECT_EQ(images[1].rect, Rect2(32, 62, 7, 2));
}

TEST(RichTextLabel, TellsAboutLinks) {
	RichStage stage;
	stage.show("ab[url=x]cd[/url][url=y]ef[/url]");
	stage.move(Vector2(25, 10));
	EXPECT_EQ(stage.label->get_cursor_shape(Vector2(25, 10)), Control::CURSOR_POINTING_HAND);
	stage.move(Vector2(45, 10));
	stage.move(Vector2(5, 10));
	// Going straight from one link to the next ends the first before the second starts.
	EXPECT_EQ(stage.log->take(), "hover_started:x hover_ended:x hover_started:y hover_ended:y");
	stage.mouse(Vector2(25, 10), true);
	stage.mouse(Vector2(25, 10), false);
	EXPECT_EQ(stage.log->take(), "clicked:x");
	stage.label->set_selection_enabled(true);
	const struct {
		float from, to;
		const char *told;
	} drags[] = { { 5, 35, "" }, { 55, 25, "" }, { 25, 38, "clicked:x" }, { 5, 5, "" }, { 25, 25, "clicked:x" } };
	// A drag that begins or ends outside a link, or goes from one to another, is a selection and
	// no click. From 25 to 38 it stays within "cd", and the click counts although letters were
	// selected.
	for (const auto &[from, to, told] : drags) {
		stage.mouse(Vector2(from, 10), true);
		stage.move(Vector2(to, 10));
		// Drops the hover signals of the move, so that only the release is checked.
		stage.log->take();
		stage.mouse(Vector2(to, 10), false);
		EXPECT_EQ(stage.log->take(), told) << from << " to " << to;
	}

	// Whoever is told may clear the label, or free it.
	stage.move(Vector2(25, 10));
	stage.log->on_signal = [&](const String &) { stage.label->clear(); };
	// Leaving the first link clears the label, so the second link, found before that, is gone when
	// its turn comes.
	stage.move(Vector2(45, 10));
	stage.show("[url=x]cd[/url]");
	const Silence silence;
	stage.log->on_signal = [&](const String &) { memdelete(stage.label); };
	stage.mouse(Vector2(5, 10), true);
	// The click is told on release, so the label is freed in here and the pointer must not be used
	// afterwards.
	stage.mouse(Vector2(5, 10), false);
}

TEST(RichTextLabel, Selects) {
	RichStage stage;
	stage.label->set_selection_enabled(true);
	stage.show("one two\nthree");
	stage.mouse(Vector2(57, 10), true);
	stage.move(Vector2(18, 30));
	// Dragged backwards, from "w" in column 5 to "h" in column 1 of the next row. Both end letters
	// belong to the selection, whichever came first.
	EXPECT_EQ(stage.label->get_selection_text(), "wo\nth");
	stage.mouse(Vector2(18, 30), false);
	stage.mouse(Vector2(52, 10), true, true);
	EXPECT_EQ(stage.label->get_selection_text(), "two");
	stage.mouse(Vector2(2, 30), true);
	// Beyond the end of the row, the last letter is taken.
	stage.move(Vector2(200, 30));
	EXPECT_EQ(stage.label->get_selection_text(), "three");
	stage.mouse(Vector2(200, 30), false);
	// The selection was in the other line, but removing any line shifts what it refers to, so it
	// is dropped.
	stage.label->remove_line(0);
	EXPECT_EQ(stage.label->get_selection_text(), "");
}

// Lines that still fit are not laid out again, which nobody must see.
TEST(RichTextLabel, FollowsItsWidth) {
	RichStage stage;
	stage.show("ab cd\n\nabcdef gh\n[right]x[/right]\n[center]y[/center]\n[fill]a b c d e f[/fill]\n"
			   "[indent]in[/indent]\n[table=2][cell]t t[/cell][cell]u[/cell][/table]");
	// Widths go up and down in turn, so that a line which fitted before has to break and one that
	// was broken has to join again.
	for (const int width : { 60, 100, 30, 50, 200, 10, 100 }) {
		SCOPED_TRACE(width);
		stage.label->set_size(Size2(width, 1000));
		const std::string seen = stage.show();
		const int height = stage.label->get_content_height();
		// The second drawing starts from a fresh layout. It has to match the one that kept lines
		// from the width before.
		stage.label->set_tab_size(4);
		EXPECT_EQ(seen, stage.show());
		EXPECT_EQ(height, stage.label->get_content_height());
	}

	// What has grown for lines that were too narrow stays as high.
	stage.label->set_fit_content_height(true);
	stage.label->set_bbcode("ab cd");
	// Without any width the text isn't broken and needs one row. At 30 it becomes "ab " and "cd",
	// two rows of 20.
	for (const auto &[width, height] : { std::pair(0, 20), std::pair(30, 40) }) {
		stage.label->set_size(Size2(width, 0));
		MessageQueue::get_singleton()->flush();
		EXPECT_EQ(stage.label->get_size(), Size2(width, height));
	}
	stage.label->set_bbcode("ab cd ef gh");
	stage.label->set_custom_minimum_size(Size2(120, 0));
	MessageQueue::get_singleton()->flush();
	// At 30 this text would take four rows. The new minimum makes room for all 110 in one, and the
	// height has to come down to it.
	EXPECT_EQ(stage.label->get_size(), Size2(120, 20));
}

TEST(RichTextLabel, Scrolls) {
	RichStage stage;
	stage.label->set_scroll_follow(true);
	for (int i = 0; i < 20; ++i) {
		stage.label->add_text(String::chr(CharType('a' + i)) + (i < 19 ? "\n" : ""));
	}
	EXPECT_EQ(stage.show(), "p|q|r|s|t");
	EXPECT_EQ(stage.label->get_visible_line_count(), 5);
	stage.label->scroll_to_line(2);
	stage.label->add_text("\nx");
	// Following only holds while the view is at the end. Scrolled away, it stays at "c" when text
	// is added.
	EXPECT_EQ(stage.show(), "c|d|e|f|g");
	// Each key starts from where the one before it stopped, so the order matters. A page is the
	// five visible rows: from "d" to "i".
	for (const auto &[key, rows] : { std::pair(KEY_DOWN, "d|e|f|g|h"), std::pair(KEY_PAGEDOWN, "i|j|k|l|m"), std::pair(KEY_UP, "h|i|j|k|l"),
				 std::pair(KEY_HOME, "a|b|c|d|e"), std::pair(KEY_END, "q|r|s|t|x") }) {
		const Ref<InputEventKey> event(memnew(InputEventKey));
		event->set_scancode(key);
		event->set_pressed(true);
		stage.label->call("_gui_input", event);
		EXPECT_EQ(stage.show(), rows);
	}
	// Wheel events come through the stage and need the pointer over the label.
	stage.pointer = Vector2(50, 50);
	const double end = stage.label->get_v_scroll()->get_value();
	stage.button(BUTTON_WHEEL_UP, true);
	stage.button(BUTTON_WHEEL_UP, false);
	EXPECT_LT(stage.label->get_v_scroll()->get_value(), end);
	Reports reports;
	// With "x" there are 21 lines, 0 to 20, so this is the first number out of range.
	stage.label->scroll_to_line(21);
	EXPECT_TRUE(reports.has("p_line"));
}

// Text from others takes neither the stack nor the memory nor forever.
TEST(RichTextLabel, EnduresHostileMarkup) {
	RichStage stage;
	const auto repeat = [](const char *p_text, int p_times) {
		std::string text;
		for (int i = 0; i < p_times; ++i) {
			text += p_text;
		}
		return text;
	};
	const Silence silence;
	// Nesting this deep would use up the stack if scopes were opened, laid out or freed by
	// recursion.
	stage.show((repeat("[b]", 100000) + "x").c_str());
	stage.show((repeat("[table=1][cell]", 10000) + "x").c_str());
	// A column count taken at its word would ask for memory for two billion columns, a thousand
	// times over.
	stage.show((repeat("[table=2000000000]", 1000) + "x").c_str());
	// Each bracket looks for its end and finds none. Searching the whole rest again every time
	// would take quadratic time.
	stage.show(repeat("[", 100000).c_str());
	// Zero lengths and rates end up where an effect may divide by them.
	stage.show("[fade start=0 length=0]abc[/fade][shake rate=0]x[/shake]");
	// After all that, the label still has to work as usual.
	EXPECT_EQ(stage.show("ok"), "ok");
}
