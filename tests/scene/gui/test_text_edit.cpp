/*
 * Drives a TextEdit with keys, clicks and direct calls, and compares its text, caret, selection,
 * signals, scrolling and drawn rectangles with expected ones. An EditorStage holds one focused
 * editor and a log of its signals; set_text() and shown() share a notation that keeps a whole text
 * on one line. Signals for text and caret wait in the message queue until changes() or frame()
 * flushes it, whereas those for breakpoints come at once. Besides tables of cases there is a long
 * run of random edits against a plain string, and a test in which handlers free the editor.
 */
#include "core/engine/os.h"
#include "scene/gui/text/text_edit.h"
#include "tests/headless_os.h"
#include "tests/reports.h"
#include "tests/scene/gui/drawn_control.h"
#include "tests/scene/gui/signal_log.h"
#include "tests/scene/gui/typed_key.h"

#include <random>

// Letters are ten wide, rows 20 high. The text begins at (5, 5); there is room for ten rows.
struct EditorStage : public ActionStage {
	SignalLog *log = add<SignalLog>();
	TextEdit *editor = add<TextEdit>();

	EditorStage() {
		editor->add_font_override("font", Ref<Font>(memnew(BlockFont)));
		editor->add_stylebox_override("normal", make_box(5));
		editor->add_stylebox_override("read_only", make_box(5));
		editor->add_constant_override("line_spacing", 0);
		// Without margins 205 pixels remain, ten rows of 20 and a quarter of one.
		editor->set_size(Size2(300, 215));
		editor->grab_focus();
		log->listen(editor, "text_changed", false, "text");
		log->listen(editor, "cursor_changed", false, "caret");
		// The flag makes the log add the signal's argument, as in "break:2".
		log->listen(editor, "breakpoint_toggled", true, "break");
		frame();
		// Drops what the setup has caused, so that tests begin with an empty log.
		log->take();
	}
	void frame() {
		// This merely asks for a redraw, which the flush carries out along with other deferred
		// calls.
		editor->update();
		MessageQueue::get_singleton()->flush();
	}
	std::string changes() {
		MessageQueue::get_singleton()->flush();
		return log->take();
	}
	void keys(const std::string &p_keys) {
		// Names are divided by blanks. The events go through the GUI to whatever has the focus,
		// and the queue is not flushed afterwards.
		std::istringstream stream(p_keys);
		for (std::string name; stream >> name;) {
			gui()._gui_input_event(make_key(name));
		}
	}
	// Lines are divided by "/", tabs are ">" and blanks "_".
	void set_text(const std::string &p_text) {
		std::string text = p_text;
		std::replace(text.begin(), text.end(), '/', '\n');
		std::replace(text.begin(), text.end(), '>', '\t');
		std::replace(text.begin(), text.end(), '_', ' ');
		editor->set_text(text.c_str());
	}
	// The caret is "|".
	std::string shown(bool p_caret = true) {
		std::string text;
		for (int i = 0; i < editor->get_line_count(); ++i) {
			std::string line = editor->get_line(i).utf8().get_data();
			if (p_caret && i == editor->cursor_get_line()) {
				// Goes in before the signs are exchanged. The column counts characters but the
				// string holds bytes, so lines with a caret have to be ASCII.
				line.insert(size_t(editor->cursor_get_column()), "|");
			}
			text += (i ? "/" : "") + line;
		}
		std::replace(text.begin(), text.end(), '\t', '>');
		std::replace(text.begin(), text.end(), ' ', '_');
		return text;
	}
	std::string selected() {
		std::string text = editor->get_selection_text().utf8().get_data();
		std::replace(text.begin(), text.end(), '\n', '/');
		return text;
	}
	// Takes a row on the screen, not a line of the text, which differ after scrolling, folding or
	// wrapping. The point is two pixels into the column and halfway down the row: row 1, column 2
	// is (27, 35).
	Point2 place(int p_line, int p_column) { return Point2(5 + 10 * p_column + 2, 15 + 20 * p_line); }
};

TEST(TextEdit, FollowsKeys) {
	// Some rules behind the results: a new line takes over the indent, written in tabs, so a tab
	// and four blanks become two tabs. A line where the selection ends at column 0 is not
	// indented. Without a selection, cutting and copying take the whole line, and pasting puts it
	// above the caret's. Typing over a selection is undone in one step.
	const struct {
		const char *text, *keys, *result;
	} cases[] = {
		{ "", "a enter b left c", "a/c|b" },
		{ "a/b", "down back x del", "ax|" },
		{ "a/b", "end del del del", "a|" },
		{ ">____ab", "end enter x", ">____ab/>>x|" },
		{ ">a", "end C-enter", ">a/>|" },
		{ ">a/b", "down C-S-enter", ">a/|/b" },
		{ ">a", "end C-S-enter x", "x|/>a" },
		{ "a", "tab S-tab S-tab", "|a" },
		{ "______a", "end left S-tab", "____|a" },
		{ "a/b/", "C-a tab", ">a/>b/|" },
		{ "a/b/c", "S-down S-down tab S-tab S-tab", "a/b/|c" },
		{ "foo__bar_(", "end C-back", "foo__bar_|" },
		{ "foo_bar", "end C-back C-back", "|" },
		{ "foo_bar", "C-del C-del", "|" },
		{ "__foo.bar", "C-del C-right C-right C-left", "foo.|bar" },
		{ "abc/d/efg", "end down down back", "abc/d/ef|" },
		{ "__a", "home home home", "__|a" },
		{ "abc", "ins x y ins z", "xyz|c" },
		{ "abc", "C-a x", "x|" },
		{ "abc", "S-right S-right back", "|c" },
		{ "abc", "S-right C-S-c A-left C-A-x S-right x", "x|c" },
		{ "a/b/c", "C-x C-v", "a/|b/c" },
		{ "a/b/c", "down C-x", "a/c|" },
		{ "a/b/c", "C-end C-x", "a/b|" },
		{ "a/b/c", "C-c C-end C-v", "a/b/a/|c" },
		{ "a/b", "C-a C-ins del S-ins S-ins", "a/ba/b|" },
		{ "a", "end b c C-z C-z C-z", "|" },
		{ "a", "end b c back back C-z C-z C-y C-S-z", "a|" },
		{ "abc", "C-a x C-z", "abc|" },
		{ "abc", "C-a x C-z C-z C-y", "abc|" },
		{ "abc", "kp7 C-end kp7 x", "x|abc" },
	};
	for (const auto &[text, keys, result] : cases) {
		// A new editor for each case, so that neither insert mode nor history reaches the next.
		EditorStage stage;
		// This can be undone, too: in "a" with "end b c", the third C-z takes away the text
		// itself.
		stage.set_text(text);
		stage.keys(keys);
		EXPECT_EQ(stage.shown(), result) << text << ": " << keys;
	}
}

// Random edits, compared with one long string. Undoing all of it leads back to the start, redoing it to the end.
TEST(TextEdit, FollowsAPlainText) {
	for (uint32_t seed = 0; seed < 6; ++seed) {
		EditorStage stage;
		TextEdit *editor = stage.editor;
		std::mt19937 random(seed);
		// The generator's numbers are fixed by the standard and the remainder adds nothing of a
		// platform's own, so a failing seed fails again.
		const auto below = [&](int p_end) { return int(random() % uint32_t(p_end)); };
		// Seeds 0 to 3 go through the four combinations of hiding and wrapping; 4 and 5 repeat the
		// first two with other edits.
		editor->set_hiding_enabled(seed & 1);
		editor->set_wrap_enabled(seed & 2);
		editor->set_text("one\n\ttwo\n\tthree\nfour");
		// Otherwise undoing would go on past the starting text.
		editor->clear_undo_history();
		const String start = editor->get_text();
		String model = start;
		const auto get_offset = [&](int p_line, int p_column) {
			int offset = p_column;
			for (int i = 0; i < p_line; ++i) {
				offset += editor->get_line(i).length() + 1;
			}
			return offset;
		};
		for (int step = 0; step < 400; ++step) {
			const int action = below(12);
			// Places have to be taken before the edit, while the model and the editor still agree.
			int from = get_offset(editor->cursor_get_line(), editor->cursor_get_column());
			int to = from;
			if (action < 3) {
				const int line = below(editor->get_line_count());
				// The columns may lie past the end of a line, so what was really selected is asked
				// from the editor below. Later actions may still find this selection.
				editor->select(line, below(5), MIN(line + below(3), editor->get_line_count() - 1), below(9));
			}
			if (editor->is_selection_active()) {
				from = get_offset(editor->get_selection_from_line(), editor->get_selection_from_column());
				to = get_offset(editor->get_selection_to_line(), editor->get_selection_to_column());
			}
			// Captures by reference, so the cases below can widen the range by one before they
			// call it.
			const auto replace = [&](const String &p_text) { model = model.substr(0, from) + p_text + model.substr(to); };
			switch (action) {
				case 0:
				case 3:
				case 4: {
					const std::string letter(1, char('a' + below(3)));
					stage.keys(letter);
					replace(letter.c_str());
					break;
				}
				case 1:
					stage.keys("C-x");
					if (to > from) {
						replace("");
					} else {
						// A whole line was cut, which the model does not imitate; it takes over
						// the result.
						model = editor->get_text();
					}
					break;
				case 2:
				case 5:
					stage.keys("C-v");
					if (to > from) {
						replace(OS::get_singleton()->get_clipboard());
					} else {
						// The clipboard may hold a whole line, which does not go in at the caret,
						// so the result is taken over here as well.
						model = editor->get_text();
					}
					break;
				case 6:
				case 7:
					// Without a selection the character before the caret goes. At the very
					// beginning the range stays empty and the model unchanged.
					from -= to == from && from > 0 ? 1 : 0;
					stage.keys("back");
					replace("");
					break;
				case 8:
					to += to == from && to < model.length() ? 1 : 0;
					stage.keys("del");
					replace("");
					break;
				case 9:
					editor->insert_text_at_cursor("x\r\n  \ny");
					// The carriage return is dropped on the way in.
					replace("x\n  \ny");
					break;
				case 10:
					stage.keys(below(2) ? "C-z" : "C-y");
					model = editor->get_text();
					break;
				case 11:
					// Moves and folds must leave the text alone, so the model stays as it is.
					editor->cursor_set_line(below(editor->get_line_count()));
					editor->cursor_set_column(below(7));
					editor->deselect();
					editor->toggle_fold_line(below(editor->get_line_count()));
					break;
			}
			ASSERT_STREQ(editor->get_text().utf8().get_data(), model.utf8().get_data()) << seed << " " << step << " " << action;
			ASSERT_LE(editor->cursor_get_column(), editor->get_line(editor->cursor_get_line()).length());
		}
		// Drops what was undone last.
		stage.keys("a");
		model = editor->get_text();
		// Steps that just undo, redo, move or fold record nothing new, so 400 calls are plenty,
		// and those left over must change nothing.
		for (int i = 0; i < 400; ++i) {
			editor->undo();
		}
		EXPECT_STREQ(editor->get_text().utf8().get_data(), start.utf8().get_data()) << seed;
		for (int i = 0; i < 400; ++i) {
			editor->redo();
		}
		EXPECT_STREQ(editor->get_text().utf8().get_data(), model.utf8().get_data());
	}
}

TEST(TextEdit, TellsWhatChanged) {
	EditorStage stage;
	TextEdit *editor = stage.editor;
	stage.set_text("a/b/c");
	// Setting the text reports the caret but no edit.
	EXPECT_EQ(stage.changes(), "caret");
	editor->insert_text_at_cursor("x");
	editor->insert_text_at_cursor("y");
	// Nothing is told before the queue runs, and then the two edits are told as one.
	EXPECT_EQ(stage.log->take(), "");
	EXPECT_EQ(stage.changes(), "text caret");
	// The menu's "Clear" is an edit like any other.
	editor->menu_option(TextEdit::MENU_CLEAR);
	EXPECT_EQ(stage.changes(), "text caret");
	editor->undo();
	EXPECT_EQ(stage.shown(false), "xya/b/c");
	editor->deselect();
	stage.changes();

	// A breakpoint goes with its line. The handler finds everything done, and may edit.
	editor->set_line_as_breakpoint(1, true);
	stage.log->on_signal = [&](const String &p_signal) {
		if (p_signal == "break:2") {
			stage.log->on_signal = nullptr;
			EXPECT_EQ(stage.shown(), "xya//|b/c");
			editor->set_text("d/e");
		}
	};
	editor->cursor_set_line(1);
	editor->cursor_set_column(0);
	stage.keys("enter");
	// The line is pushed from 1 to 2: the first loses the mark and the second gains it. The last
	// "break:2" comes from the handler, whose new text takes the mark away.
	EXPECT_EQ(stage.log->take(), "break:1 break:2 break:2");
	EXPECT_EQ(stage.shown(), "|d/e");
	// The text set by the handler is a step of its own, so one undo leads back to what the key had
	// done.
	stage.keys("C-z");
	EXPECT_EQ(stage.shown(false), "xya//b/c");

	stage.set_text("a/b/c/d");
	editor->set_line_as_breakpoint(2, true);
	editor->set_line_as_breakpoint(3, true);
	stage.changes();
	editor->cursor_set_line(2);
	stage.keys("home back");
	EXPECT_EQ(stage.log->take(), "break:1 break:3");
	EXPECT_EQ(editor->get_breakpoints().size(), 2);
	editor->set_line(0, "");
	editor->set_line_as_breakpoint(0, true);
	// An empty line takes no breakpoint.
	EXPECT_FALSE(editor->is_line_set_as_breakpoint(0));
}

TEST(TextEdit, FoldsWhatIsIndented) {
	EditorStage stage;
	TextEdit *editor = stage.editor;
	editor->add_color_region("#", "", Color(), true);
	stage.set_text("a/____b//____c//d/>#e");
	// Nothing can be folded until hiding is enabled.
	EXPECT_FALSE(editor->can_fold(0));
	editor->set_hiding_enabled(true);
	editor->select(1, 1, 5, 1);
	editor->cursor_set_line(3);
	editor->fold_line(0);
	const auto hidden = [&] {
		std::string lines;
		for (int i = 0; i < editor->get_line_count(); ++i) {
			lines += editor->is_line_hidden(i) ? "-" : "+";
		}
		return lines;
	};
	EXPECT_EQ(hidden(), "+---+++");
	EXPECT_EQ(editor->get_selection_from_line(), 0);
	EXPECT_EQ(editor->get_selection_from_column(), 1);
	EXPECT_EQ(editor->cursor_get_line(), 0);
	EXPECT_TRUE(editor->is_folded(0));
	EXPECT_FALSE(editor->can_fold(5));
	editor->deselect();
	// Moving by letters, rows or words has to step over the hidden lines, from 0 to 4 and back.
	stage.keys("end right");
	EXPECT_EQ(editor->cursor_get_line(), 4);
	stage.keys("up up down");
	EXPECT_EQ(editor->cursor_get_line(), 4);
	stage.keys("home C-left");
	EXPECT_EQ(editor->cursor_get_line(), 0);
	stage.keys("C-right");
	EXPECT_EQ(editor->cursor_get_line(), 4);
	editor->unfold_line(2);
	EXPECT_EQ(hidden(), "+++++++");
	editor->fold_all_lines();
	// When only the first line is left, the caret goes there.
	stage.set_text("a/>b");
	editor->fold_line(0);
	stage.click(stage.place(5, 0));
	EXPECT_EQ(editor->cursor_get_line(), 0);
	editor->set_hiding_enabled(false);
	EXPECT_EQ(hidden(), "++");
}

TEST(TextEdit, MovesThroughRows) {
	EditorStage stage;
	TextEdit *editor = stage.editor;
	stage.log->listen(editor, "draw");
	editor->set_wrap_enabled(true);
	EXPECT_EQ(stage.changes(), "draw");
	editor->set_size(Size2(70, 215));
	stage.frame();
	// Rows of five.
	stage.set_text("abcdefghijkl/>mnopq/r");
	const auto moved = [&](const char *p_keys) {
		stage.keys(p_keys);
		return std::to_string(editor->cursor_get_line()) + ":" + std::to_string(editor->cursor_get_column());
	};
	// The same place one row below: 2 + 5 = 7.
	EXPECT_EQ(moved("right right down"), "0:7");
	EXPECT_EQ(moved("home"), "0:5");
	// Column 10 would already be shown in the next row, so the row ends at 9. Pressed again, the
	// key goes on to the end of the line.
	EXPECT_EQ(moved("end"), "0:9");
	EXPECT_EQ(moved("end"), "0:12");
	// From the first row there is no way up but to the beginning of the text.
	EXPECT_EQ(moved("home home home right right up up"), "0:0");
	EXPECT_EQ(moved("down down down"), "1:0");
	EXPECT_EQ(moved("C-end up"), "1:3");
	EXPECT_EQ(moved("C-home end end end up"), "0:7");
	// The caret comes from 20 pixels, inside a tab 40 wide, and lands behind it.
	EXPECT_EQ(moved("end end down"), "1:1");
	stage.click(stage.place(1, 1));
	EXPECT_EQ(moved(""), "0:6");
	stage.click(stage.place(1, 5));
	EXPECT_EQ(moved(""), "0:9");
}

TEST(TextEdit, KeepsTheCaretInView) {
	EditorStage stage;
	TextEdit *editor = stage.editor;
	editor->set_text(String("a\n").repeat(100));
	stage.frame();
	editor->cursor_set_line(50);
	// Ten and a quarter rows: the caret's is the last whole one.
	EXPECT_EQ(editor->get_v_scroll(), 41);
	// Scrolls by two rows without moving the caret by itself. Rows 39 to 48 are then whole, so it
	// is pulled from 50 to 48.
	stage.keys("C-up C-up");
	EXPECT_EQ(editor->get_v_scroll(), 39);
	EXPECT_EQ(editor->cursor_get_line(), 48);
	stage.keys("pgup pgdn");
	EXPECT_EQ(editor->get_v_scroll(), 39);
	stage.keys("C-end");
	// The last of the 101 lines is 100, and 100 - 9 = 91. Centering cannot scroll any further.
	EXPECT_EQ(editor->get_v_scroll(), 91);
	editor->center_viewport_to_cursor();
	EXPECT_EQ(editor->get_v_scroll(), 91);
	// What is deleted below the view brings it back.
	editor->select(20, 0, 100, 0);
	stage.keys("del");
	EXPECT_EQ(editor->get_v_scroll(), 11);
	stage.click(stage.place(0, 0));
	EXPECT_EQ(editor->cursor_get_line(), 11);

	editor->insert_text_at_cursor(String("b").repeat(50));
	// Fifty letters take 500 pixels, and the editor has 290.
	EXPECT_GT(editor->get_h_scroll(), 200);
	stage.keys("home");
	EXPECT_EQ(editor->get_h_scroll(), 0);

	// The view keeps its line when what is above changes its height.
	editor->set_hiding_enabled(true);
	editor->set_text("a\n\tb\n\tc\n" + String("d\n").repeat(100));
	stage.frame();
	editor->set_v_scroll(20);
	editor->fold_line(0);
	EXPECT_EQ(editor->get_v_scroll(), 18);
	stage.click(stage.place(0, 0));
	EXPECT_EQ(editor->cursor_get_line(), 20);
	// What is no number is the beginning.
	editor->set_v_scroll(NAN);
	stage.click(stage.place(0, 0));
	EXPECT_EQ(editor->cursor_get_line(), 0);
}

TEST(TextEdit, ScrollsSmoothly) {
	EditorStage stage;
	TextEdit *editor = stage.editor;
	editor->set_text(String("a\n").repeat(100));
	editor->set_smooth_scroll_enable(true);
	stage.frame();
	stage.pointer = stage.place(3, 0);
	for (int i = 0; i < 3; ++i) {
		stage.button(BUTTON_WHEEL_DOWN, true);
	}
	// The wheel just sets a target; the steps below do the moving.
	EXPECT_EQ(editor->get_v_scroll(), 0);
	// Speed is given per second, so this makes 4 rows a step. Three turns of three rows want 9,
	// reached by 4, 8 and 9.
	editor->set_v_scroll_speed(4 / editor->get_physics_process_delta_time());
	int steps = 0;
	// Processing stops at the target; the limit ends the loop should it not.
	for (; editor->is_physics_processing_internal() && steps < 1000; ++steps) {
		editor->notification(Node::NOTIFICATION_INTERNAL_PHYSICS_PROCESS);
	}
	EXPECT_EQ(editor->get_v_scroll(), 9);
	EXPECT_EQ(steps, 3);
}

TEST(TextEdit, FindsText) {
	EditorStage stage;
	const TextEdit *editor = stage.editor;
	constexpr int BACK = TextEdit::SEARCH_BACKWARDS, WORDS = TextEdit::SEARCH_WHOLE_WORDS, CASE = TextEdit::SEARCH_MATCH_CASE;
	// A search comes round at either end of the text, and backwards a match that begins at the
	// starting place counts. Matches do not overlap: in "aaa" the "aa" at 0 leaves none at 1, so a
	// search from 1 comes back to 0. Without a match, line and column are -1.
	const struct {
		const char *text, *key;
		int flags, line, column;
		const char *found;
	} cases[] = {
		{ "xxab", "ab", 0, 0, 0, "0:2" },
		{ "xxab", "AB", 0, 0, 3, "0:2" },
		{ "xxab", "AB", CASE, 0, 3, "-1:-1" },
		{ "aaa", "aa", 0, 0, 1, "0:0" },
		{ "a/b/xxxxab", "ab", BACK, 2, 0, "2:4" },
		{ "ab/ab/ab", "ab", BACK, 1, 1, "1:0" },
		{ "ab/ab/ab", "ab", BACK, 0, 0, "0:0" },
		{ "ab/b/ab", "ab", 0, 0, 1, "2:0" },
		{ "cats_concat_Cat.", "cat", WORDS, 0, 0, "0:12" },
		{ "cat_cats", "cat", WORDS | BACK, 0, 8, "0:0" },
	};
	for (const auto &[text, key, flags, from_line, from_column, found] : cases) {
		stage.set_text(text);
		int line = 0, column = 0;
		editor->search(key, uint32_t(flags), from_line, from_column, line, column);
		EXPECT_EQ(std::to_string(line) + ":" + std::to_string(column), found) << text << " " << key << " " << flags;
	}
	EXPECT_EQ(editor->_search("", 0, 0, 0).size(), 0);
	const Silence silence;
	Reports reports;
	// The column lies past the end of the line, which is reported instead of being cut.
	EXPECT_EQ(editor->_search("cat", 0, 0, 99).size(), 0);
	EXPECT_TRUE(reports.has("p_from_column"));
}

TEST(TextEdit, WorksWithTheMouse) {
	EditorStage stage;
	TextEdit *editor = stage.editor;
	editor->set_breakpoint_gutter_enabled(true);
	editor->set_hiding_enabled(true);
	editor->set_draw_fold_gutter(true);
	stage.set_text("foo_bar.x/>b/c");
	stage.frame();
	// Each gutter is 11 wide.
	EXPECT_EQ(editor->get_cursor_shape(Point2(12, 10)), Control::CURSOR_POINTING_HAND);
	EXPECT_EQ(editor->get_cursor_shape(Point2(18, 50)), Control::CURSOR_ARROW);
	EXPECT_EQ(editor->get_cursor_shape(Point2(50, 50)), Control::CURSOR_IBEAM);
	stage.changes();
	stage.click(Point2(10, 55));
	EXPECT_EQ(stage.log->take(), "break:2");
	stage.click(Point2(20, 10));
	EXPECT_TRUE(editor->is_folded(0));
	stage.click(Point2(20, 10));
	EXPECT_FALSE(editor->is_folded(0));

	editor->set_breakpoint_gutter_enabled(false);
	editor->set_draw_fold_gutter(false);
	// With the gutters gone the text begins at 5 again, as place() expects.
	stage.frame();
	stage.click(stage.place(0, 5));
	// Made by hand to carry shift. The caret's place is kept as the other end, so columns 1 to 5
	// are selected.
	const Ref<InputEventMouseButton> press(memnew(InputEventMouseButton));
	press->set_button_index(BUTTON_LEFT);
	press->set_pressed(true);
	press->set_position(stage.place(0, 1));
	press->set_shift(true);
	stage.gui()._gui_input_event(press);
	EXPECT_EQ(stage.selected(), "oo b");
	stage.button(BUTTON_LEFT, false);
	// Another control takes the focus, to see that a right click brings it back. A click inside
	// the selection keeps it; one outside drops it and moves the caret.
	stage.add<TextEdit>()->grab_focus();
	stage.click(stage.place(0, 2), BUTTON_RIGHT);
	EXPECT_EQ(stage.selected(), "oo b");
	EXPECT_TRUE(editor->get_menu()->is_visible());
	editor->get_menu()->hide();
	EXPECT_TRUE(editor->has_focus());
	stage.click(stage.place(2, 1), BUTTON_RIGHT);
	EXPECT_EQ(stage.selected(), "");
	EXPECT_EQ(editor->cursor_get_line(), 2);
}

TEST(TextEdit, DrawsSelectionAndCaret) {
	EditorStage stage;
	TextEdit *editor = stage.editor;
	// Writes x, y and width in the order of drawing. The caret is the one that is 2 wide.
	const auto rects = [&] {
		std::string text;
		for (const DrawnRect &rect : get_drawn<DrawnRect>(editor)) {
			text += std::to_string(int(rect.rect.position.x)) + "," + std::to_string(int(rect.rect.position.y)) + "+" +
					std::to_string(int(rect.rect.size.x)) + " ";
		}
		return text;
	};
	stage.set_text("abcd//ef_ab/ab");
	EXPECT_EQ(rects(), "5,2+2 ");
	// An empty line shows one blank.
	editor->select(0, 2, 2, 1);
	EXPECT_EQ(rects(), "25,2+20 5,2+2 5,22+10 5,42+10 ");
	editor->set_highlight_all_occurrences(true);
	editor->select(3, 0, 3, 2);
	// The "ab" in "abcd" is left out, since only whole words are marked. The selected one is drawn
	// twice, as an occurrence and as the selection.
	EXPECT_EQ(rects(), "5,2+2 35,42+20 5,62+20 5,62+20 ");
	editor->deselect();
	editor->set_highlight_current_line(true);
	editor->cursor_set_line(2);
	// The current line is marked in the margin and over the width of the text, before the caret. A
	// read-only editor keeps the mark but shows no caret.
	EXPECT_EQ(rects(), "0,42+5 5,42+290 5,42+2 ");
	editor->set_readonly(true);
	EXPECT_EQ(rects(), "0,42+5 5,42+290 ");
}

TEST(TextEdit, HasAMenu) {
	EditorStage stage;
	TextEdit *editor = stage.editor;
	const auto items = [&] {
		std::string ids;
		for (int i = 0; i < editor->get_menu()->get_item_count(); ++i) {
			ids += (i ? " " : "") + std::to_string(editor->get_menu()->get_item_id(i));
		}
		return ids;
	};
	EXPECT_EQ(items(), "5 6 -1 0 1 2 -1 4 3");
	editor->set_readonly(true);
	EXPECT_EQ(items(), "1 -1 4");
	stage.set_text("a/b");
	// Of these keys just the last two have an effect, selecting and copying the whole text.
	stage.keys("x C-v back enter tab S-tab del C-x C-z C-a C-c");
	EXPECT_EQ(stage.shown(), "a/b|");
	EXPECT_EQ(OS::get_singleton()->get_clipboard(), "a\nb");
	editor->set_readonly(false);
	editor->set_selecting_enabled(false);
	// Without selecting there is no entry 4.
	EXPECT_EQ(items(), "0 1 2 -1 3 -1 5 6");
}

TEST(TextEdit, MayBeFreedByHandlers) {
	const Silence silence;
	for (const char *signal : { "text", "caret", "break:1", "break:2", "scroll:1", "scroll:22" }) {
		EditorStage stage;
		TextEdit *editor = stage.editor;
		stage.log->listen(editor->get_child(1), "value_changed", true, "scroll");
		editor->set_text(String("a\n").repeat(30));
		editor->set_line_as_breakpoint(1, true);
		stage.frame();
		bool is_alive = true;
		stage.log->on_signal = [&](const String &p_signal) {
			if (p_signal == signal && is_alive) {
				// Set before the editor goes, so that a signal sent meanwhile does not free it
				// again.
				is_alive = false;
				memdelete(editor);
			}
		};
		for (const char *key : { "down", "enter", "x", "C-down", "C-end", "C-a", "back", "C-z" }) {
			if (is_alive) {
				stage.keys(key);
				MessageQueue::get_singleton()->flush();
			}
		}
		// Fails when the signal did not come at all, so a case cannot pass unnoticed.
		EXPECT_FALSE(is_alive) << signal;
	}
	// Parts that scripts took away are not missed.
	EditorStage stage;
	// Takes away the children, such as the one whose value_changed was heard above. What follows
	// has no expectations but has to run through.
	while (stage.editor->get_child_count() > 0) {
		memdelete(stage.editor->get_child(0));
	}
	stage.editor->set_text(String("a\n").repeat(30));
	stage.frame();
	stage.keys("C-end x C-z menu pgup");
	stage.click(stage.place(1, 1), BUTTON_RIGHT);
	stage.click(stage.place(1, 1));
	stage.editor->set_readonly(true);
}
