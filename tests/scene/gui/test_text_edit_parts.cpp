/*
 * Tries the parts behind a text editor without the editor itself: the store of lines, the undo
 * history and the colours. The store goes through random edits beside a plain vector, whose totals
 * are counted anew after each step. The history is stepped back and forth to count what it has
 * kept. The colours read their text from a store and are told when a line changes, which
 * ColoredLines does in one call.
 */
#include "scene/gui/text/text_edit_colors.h"
#include "scene/gui/text/text_edit_history.h"
#include "tests/scene/gui/drawn_control.h"

#include <random>

// Characters are ten pixels wide, and with them rows of 50 pixels hold five.
struct MeasuredLines : public TextEditLines {
	MeasuredLines() { set_font(Ref<Font>(memnew(BlockFont))); }
};

TEST(TextEditLines, FollowAPlainList) {
	struct Model {
		String text;
		bool is_hidden;
		bool has_breakpoint;
	};
	std::mt19937 random(7);
	const auto below = [&](size_t p_end) { return int(random() % p_end); };
	MeasuredLines lines;
	lines.set_wrap_width(50);
	// A new store holds one empty line, and so does the model.
	std::vector<Model> model(1);
	for (int step = 0; step < 1500; ++step) {
		const int at = below(model.size());
		switch (below(7)) {
			case 0:
			case 1: {
				// Sometimes many, so that blocks are divided.
				std::vector<String> texts(size_t(below(20) == 0 ? 1200 : 1 + below(3)));
				for (String &text : texts) {
					// Up to 12 letters, so a line takes one to three rows when wrapped.
					text = String("x").repeat(below(13));
				}
				// New lines go in behind the chosen one, without marks.
				lines.insert_lines(at + 1, texts.data(), int(texts.size()));
				std::vector<Model> added;
				for (const String &text : texts) {
					added.push_back({ text, false, false });
				}
				model.insert(model.begin() + at + 1, added.begin(), added.end());
				break;
			}
			case 2: {
				const int count = MIN(below(below(15) == 0 ? 1500 : 4), int(model.size()) - at);
				// At least one line has to stay, so a removal of the whole text is skipped.
				if (count < int(model.size())) {
					lines.remove_lines(at, count);
					model.erase(model.begin() + at, model.begin() + at + count);
				}
				break;
			}
			case 3:
				model[size_t(at)].text = String("y").repeat(below(13));
				lines.set(at, model[size_t(at)].text);
				break;
			case 4:
				model[size_t(at)].is_hidden = below(2);
				lines.set_mark(at, TextEditLines::MARK_HIDDEN, model[size_t(at)].is_hidden);
				break;
			case 5:
				model[size_t(at)].has_breakpoint = below(2);
				lines.set_mark(at, TextEditLines::MARK_BREAKPOINT, model[size_t(at)].has_breakpoint);
				break;
			case 6: lines.set_wrap_enabled(below(2)); break;
		}
		ASSERT_EQ(lines.size(), int(model.size()));
		const int line = below(model.size());
		ASSERT_EQ(lines[line], model[size_t(line)].text);
		int rows = 0;
		int widest = 0;
		int row_of_line = -1;
		size_t breakpoints = 0;
		for (size_t i = 0; i < model.size(); ++i) {
			// The rows above the line, which a hidden line has as well.
			row_of_line = int(i) == line ? rows : row_of_line;
			const int length = model[i].text.length();
			// Rounds up, with one row for an empty line: 12 letters give 16 / 5 = 3, five give 1.
			// Hidden lines have no rows.
			rows += model[i].is_hidden ? 0 : lines.is_wrap_enabled() ? MAX((length + 4) / 5, 1) : 1;
			// The full width counts even while lines are wrapped, but not that of hidden lines.
			widest = MAX(widest, model[i].is_hidden ? 0 : length * 10);
			breakpoints += model[i].has_breakpoint;
		}
		ASSERT_EQ(lines.get_row_count(), rows);
		ASSERT_EQ(lines.get_widest_line(), widest);
		ASSERT_EQ(lines.get_row_of_line(line), row_of_line);
		ASSERT_EQ(lines.find_marked(TextEditLines::MARK_BREAKPOINT).size(), breakpoints);
		// A hidden line has no row to be found by. For others the last row is tried: three rows
		// from row 4 on end at 6, which has to lead back to the line with a wrap of 2.
		if (!model[size_t(line)].is_hidden) {
			int wrap;
			ASSERT_EQ(lines.find_line_at_row(row_of_line + lines.get_line_wrap_amount(line), wrap), line);
			ASSERT_EQ(wrap, lines.get_line_wrap_amount(line));
		}
	}
	// Makes sure that the run really got to long texts.
	EXPECT_GT(model.size(), 1000u);
}

TEST(TextEditLines, MeasureTabsAndRows) {
	MeasuredLines lines;
	// Tabs reach to the next multiple of 40: from 10 it is 30 away, and from 40 a full 40.
	for (const auto &[x, advance] : { std::pair(0, 40), { 10, 30 }, { 40, 40 } }) {
		EXPECT_EQ(lines.char_advance('\t', 0, x), advance) << x;
	}
	lines.set_wrap_enabled(true);
	lines.set_wrap_width(50);
	// Ends are columns, counted from the start of the line. In "a\tb\tcd" the first tab stops at
	// 40 and b fills the row, so it ends at 3; the next tab starts anew at 0. Later rows keep the
	// indent: two blanks leave room for three letters, hence 5, 8 and 9.
	const struct {
		const char *text;
		std::vector<int> ends;
	} cases[] = { { "", { 0 } }, { "abcde", { 5 } }, { "abcdefghijkl", { 5, 10, 12 } }, { "a\tb\tcd", { 3, 5, 6 } },
		{ "  abcdefg", { 5, 8, 9 } } };
	for (const auto &[text, ends] : cases) {
		lines.set(0, text);
		const LocalVector<int> &found = lines.get_row_ends(0);
		EXPECT_EQ(std::vector<int>(found.begin(), found.end()), ends) << text;
	}
	// A letter that has no room gets a row of its own, after an empty one.
	lines.set_wrap_width(5);
	lines.set(0, "ab");
	// Three rows: the empty one and one for each letter.
	EXPECT_EQ(lines.get_line_wrap_amount(0), 2);
	EXPECT_EQ(lines.get_row_ends(0)[0], 0);
	// Without a font nothing has a width.
	lines.set_font(Ref<Font>());
	lines.set(0, "\ta");
	EXPECT_EQ(lines.get_line_width(0), 0);
}

TEST(TextEditHistory, ForgetsWholeGroups) {
	using Operation = TextEditHistory::TextOperation;
	// Keeps three steps.
	TextEditHistory history(3);
	const auto insert = [&](int p_line) {
		Operation operation;
		operation.type = Operation::TYPE_INSERT;
		operation.from_line = operation.to_line = p_line;
		operation.to_column = 1;
		operation.text = "a";
		history.add(operation);
	};
	const auto insert_group = [&](int p_from, int p_count) {
		history.start_complex_operation();
		for (int i = 0; i < p_count; ++i) {
			insert(p_from + i);
		}
		history.end_complex_operation();
	};
	const auto count_undone = [&] {
		int count = 0;
		// Operations come back one by one, so a group counts as many as it holds. Afterwards the
		// history stands at its beginning, with everything undone.
		while (history.step_back()) {
			++count;
		}
		return count;
	};
	insert_group(0, 2);
	insert_group(10, 2);
	EXPECT_EQ(count_undone(), 4);
	// The limit is one of steps, whatever they hold.
	history.clear();
	insert_group(0, 5);
	EXPECT_EQ(count_undone(), 5);
	for (int i = 0; i < 4; ++i) {
		insert_group(10 * i, 2);
	}
	// The undone five are dropped by the first new operation. Of the four groups the oldest is
	// forgotten, and three of two remain.
	EXPECT_EQ(count_undone(), 6);
	history.clear();
	// An empty one leaves what was before alone.
	insert(20);
	history.start_complex_operation();
	history.end_complex_operation();
	const Operation *last = history.step_back();
	ASSERT_TRUE(last);
	// The empty group must not mark the insertion before it as its end, or undoing would take that
	// for part of a group.
	EXPECT_FALSE(last->closes_group);
	EXPECT_EQ(history.step_forward(), last);
	EXPECT_FALSE(history.step_forward());
}

// Colours: f font, m member, c called, s symbol, n number, k keyword, 0 to 2 regions.
struct ColoredLines {
	MeasuredLines lines;
	// Holds on to the lines, so they have to be declared first.
	TextEditColors colors{ lines };
	static constexpr const char *NAMES = "fmcsnk012";

	// Gives each name a red of its own, 0.1 for f up to 0.9 for 2, so that show() can find the
	// name again. A letter outside NAMES is not allowed.
	static Color get_color(char p_name) { return Color(0.1f * float(strchr(NAMES, p_name) - NAMES + 1), 0, 0); }
	ColoredLines() {
		colors.set_palette({ get_color('f'), get_color('m'), get_color('c'), get_color('s'), get_color('n') });
		colors.add_keyword("if", get_color('k'));
		colors.add_color_region({ "'", "'", get_color('0'), false });
		colors.add_color_region({ "/*", "*/", get_color('1'), false });
		colors.add_color_region({ "#", "", get_color('2'), false });
	}
	void set(int p_line, const char *p_text) {
		lines.set(p_line, p_text);
		// Has to come after the line has changed, as the colours are worked out from the stored
		// text.
		colors.line_changed(p_line);
	}
	// A name where the colour changes.
	std::string show(int p_line) {
		std::string shown(size_t(lines[p_line].length()), ' ');
		for (const TextEditColors::HighlighterInfo &entry : colors.get_line_colors(p_line)) {
			for (const char *name = NAMES; *name; ++name) {
				if (entry.color == get_color(*name)) {
					shown[size_t(entry.column)] = *name;
				}
			}
		}
		return shown;
	}
};

TEST(TextEditColors, FollowTheRules) {
	// Blanks count as symbols. A name is called even with a blank before the bracket, and that
	// goes before being a member; so does a keyword. After a dot, 5 is a member and no number. An
	// escaped quote does not end its region.
	const struct {
		const char *text, *colors;
	} cases[] = {
		{ "a 'bc' d", "fs0   sf" },
		{ "'a\\'b' c", "0     sf" },
		{ "a = 0x1F;", "fs  n   s" },
		{ "0x1Fg a1", "n   fsf " },
		{ "1.5e3f", "n     " },
		{ "x.5", "fsm" },
		{ "if ifx _if if(", "k sf  sf  sk s" },
		{ "x.if", "fsk " },
		{ "foo (a.b.c(d))", "c  s fsmscsfs " },
		{ "a # 'b", "fs2   " },
		{ "", "" },
	};
	ColoredLines text;
	for (const auto &[line, expected] : cases) {
		text.set(0, line);
		EXPECT_EQ(text.show(0), expected) << line;
	}
}

TEST(TextEditColors, CarryRegionsOverLines) {
	ColoredLines text;
	const String lines[] = { "b", "c */ d", "e" };
	text.lines.insert_lines(1, lines, 3);
	text.set(0, "a /* '");
	EXPECT_EQ(text.show(3), "f");
	EXPECT_EQ(text.show(1), "1");
	EXPECT_EQ(text.show(2), "1   sf");
	text.set(2, "c");
	EXPECT_EQ(text.show(3), "1");
	// Rules count for the lines that were coloured already.
	text.set(0, "a <!");
	EXPECT_EQ(text.show(1), "f");
	text.colors.add_color_region({ "<!", "!>", ColoredLines::get_color('0'), false });
	EXPECT_EQ(text.show(1), "0");
	text.colors.clear();
	EXPECT_EQ(text.show(1), "f");
	EXPECT_FALSE(text.colors.has_keyword("if"));
}
