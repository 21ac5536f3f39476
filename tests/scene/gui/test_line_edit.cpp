/*
 * Drives a LineEdit with keys, mouse and direct calls, and compares its text, caret, signals,
 * clipboard and drawn rectangles with expected values. TextHistory is checked first on its own,
 * against a plain list of states. The other tests build a FieldStage, which holds one focused
 * field of known measures and a log of its signals; keys() feeds input, shown() gives text and
 * caret as one string, and changes() flushes the message queue before it reads the log. Several
 * tests go on from the state that their earlier steps left, so the order of the steps matters.
 */
#include "core/engine/os.h"
#include "scene/gui/text/line_edit.h"
#include "tests/headless_os.h"
#include "tests/reports.h"
#include "tests/scene/gui/drawn_control.h"
#include "tests/scene/gui/signal_log.h"
#include "tests/scene/gui/typed_key.h"

// Characters are ten wide; the text begins at 5. There is room for ten of them.
TEST(TextHistory, KeepsEveryState) {
	TextHistory history;
	std::vector<String> model;
	// Index of the present state in the model; -1 stands for the empty text before the first push.
	int current = -1;
	uint32_t seed = 1;
	// The fixed seed makes each run the same. The product wraps as an unsigned number, and the
	// shift leaves at most 65535, so the int is never negative.
	const auto random = [&](int p_below) { return int((seed = seed * 1664525 + 1013904223) >> 16) % p_below; };
	for (int i = 0; i < 3000; ++i) {
		const int action = random(4);
		// undo() and redo() return false at the ends of the history, and then the model has to
		// stay where it is too.
		if (action == 0 && history.undo()) {
			--current;
		} else if (action == 1 && history.redo()) {
			++current;
		} else if (action > 1) {
			String text = current < 0 ? String() : model[current];
			const int at = random(text.length() + 1);
			text = text.substr(0, at) + String::chr(CharType('a' + random(2))) + text.substr(MIN(at + random(4), text.length()));
			// A push drops the states that could have been redone. At index 1 of four states,
			// current becomes 2, the first two states remain, and the new text lands at index 2.
			model.resize(++current);
			model.push_back(text);
			history.push(text, {});
		}
		ASSERT_EQ(history.get_text(), current < 0 ? String() : model[current]);
	}
}

struct FieldStage : public ActionStage {
	SignalLog *log = add<SignalLog>();
	LineEdit *field = add<LineEdit>();

	FieldStage() {
		field->add_font_override("font", Ref<Font>(memnew(BlockFont)));
		field->add_stylebox_override("normal", make_box(5));
		field->add_stylebox_override("read_only", make_box(5));
		field->add_constant_override("minimum_spaces", 1);
		field->set_size(Size2(110, 30));
		field->grab_focus();
		log->listen(field, "text_changed", true, "=");
		log->listen(field, "text_change_rejected", false, "rejected");
		log->listen(field, "text_entered", true, "entered");
		MessageQueue::get_singleton()->flush();
	}
	void key(const std::string &p_key) { gui()._gui_input_event(make_key(p_key)); }
	void keys(const std::string &p_keys) {
		std::istringstream stream(p_keys);
		for (std::string name; stream >> name;) {
			key(name);
		}
	}
	// With the caret as "|".
	std::string shown() {
		std::string text = field->get_text().utf8().get_data();
		// The caret counts characters while insert() counts bytes, so this works for ASCII texts
		// only.
		text.insert(size_t(field->get_cursor_position()), "|");
		return text;
	}
	std::string changes() {
		// Changes made by calls such as delete_text() are announced through the message queue;
		// without the flush the log would miss them.
		MessageQueue::get_singleton()->flush();
		return log->take();
	}
};

TEST(LineEdit, FollowsKeys) {
	const struct {
		const char *text, *keys, *result;
	} cases[] = {
		{ "", "a b left c", "ac|b" },
		{ "foo bar ", "end C-back", "foo |" },
		{ " foo bar", "C-del", "| bar" },
		{ "a_b.c", "end C-left", "a_b.|c" },
		{ "abcd", "right S-right S-right x", "ax|d" },
		{ "abcd", "end S-home del", "|" },
		{ "abcd", "right right C-k", "ab|" },
		{ "abcd", "right right C-u", "|cd" },
		{ "abcd", "down back", "abc|" },
		{ "abcd", "down up del", "|bcd" },
		{ "abcd", "end kp7", "|abcd" },
		{ "abcd", "C-a C-x C-v C-v", "abcdabcd|" },
		{ "abcd", "right A-back A-del A-left", "a|bcd" },
		{ "abcd", "end S-left C-c home C-y", "d|abcd" },
		{ "b", "end c d C-z C-z", "b|" },
		{ "b", "end c d C-z C-S-z", "bcd|" },
		{ "b", "end c d C-z e C-S-z", "bce|" },
	};
	// A new stage for each row keeps carets, selections and undo steps apart. In "right S-right
	// S-right x" the caret goes to 1, the selection covers "bc", and x replaces it: "ax|d". Keys
	// with Alt change nothing, and C-y pastes. In the last row, typing e after an undo discards
	// the undone d, so the redo finds nothing and "bce" stays.
	for (const auto &[text, keys, result] : cases) {
		FieldStage stage;
		stage.field->set_text(text);
		stage.keys(keys);
		EXPECT_EQ(stage.shown(), result) << text << " " << keys;
	}
}

TEST(LineEdit, TellsWhatChanged) {
	FieldStage stage;
	LineEdit *field = stage.field;
	field->set_text("abcd");
	// set_text() is silent; the signal is for edits.
	EXPECT_EQ(stage.changes(), "");
	field->delete_text(1, 3);
	// Not announced yet: the signal still waits in the queue.
	EXPECT_EQ(stage.log->take(), "");
	EXPECT_EQ(stage.changes(), "=:ad");
	stage.keys("end x enter");
	EXPECT_EQ(stage.changes(), "=:adx entered:adx");
	field->clear();
	field->undo();
	EXPECT_EQ(stage.changes(), "=: =:adx");

	field->set_max_length(4);
	stage.keys("home y z");
	// "adx" has room for one more character, so y fits and z is refused.
	EXPECT_EQ(stage.changes(), "=:yadx rejected");
	// A refused paste doesn't swallow what follows.
	OS::get_singleton()->set_clipboard("a\tb\nc");
	// Tab and line break are left out, which makes "abc" of the clipboard. Four characters plus
	// three exceed the maximum of 4, so the whole paste is refused instead of being cut.
	field->paste_clipboard();
	field->delete_text(0, 3);
	EXPECT_EQ(stage.changes(), "rejected =:x");
	field->paste_clipboard();
	EXPECT_EQ(stage.changes(), "=:abcx");
	// Nor does it cost what is selected.
	field->select(0, 1);
	// Replacing one of four characters with three would give six. The check has to come before the
	// selection is deleted, or "a" would be lost.
	field->paste_clipboard();
	EXPECT_EQ(stage.changes(), "rejected");
	EXPECT_EQ(field->get_text(), "abcx");
	// A text that is too long for a new maximum is cleared, not shortened.
	field->set_max_length(2);
	EXPECT_EQ(stage.changes(), "rejected");
	EXPECT_EQ(field->get_text(), "");

	const Silence silence;
	Reports reports;
	field->delete_text(2, 1);
	EXPECT_TRUE(reports.has("Positional parameters (from: 2, to: 1) are inverted or outside the text length (0)."));
	field->set_secret_character("ab");
	EXPECT_TRUE(reports.has("Secret character must be exactly one character long (2 characters given)."));
	EXPECT_EQ(field->get_secret_character(), "*");
}

TEST(LineEdit, SelectsWithTheMouse) {
	FieldStage stage;
	LineEdit *field = stage.field;
	field->set_text("abcdefghijklmno");
	// (34 - 5) / 10 is 2.9, and the caret goes before the character that was hit, to 2. The drag
	// to 61 ends at 5, which selects "cde".
	stage.click(Vector2(34, 10));
	EXPECT_EQ(field->get_cursor_position(), 2);
	stage.button(BUTTON_LEFT, true);
	stage.move(Vector2(61, 10));
	stage.button(BUTTON_LEFT, false);
	field->copy_selection();
	EXPECT_EQ(OS::get_singleton()->get_clipboard(), "cde");
	// The caret stays in view.
	stage.key("end");
	// Ten of the 15 characters fit, so the first five are scrolled out and a click at the left
	// edge hits number 5.
	EXPECT_EQ(field->get_scroll_offset(), 5);
	stage.click(Vector2(6, 10));
	EXPECT_EQ(field->get_cursor_position(), 5);
	field->set_align(LineEdit::ALIGN_RIGHT);
	stage.key("end");
	stage.click(Vector2(6, 10));
	EXPECT_EQ(field->get_cursor_position(), 5);
	field->set_text("ab");
	// Aligned to the right, "ab" begins at 105 - 20 = 85, so 96 lies in the second character.
	stage.click(Vector2(96, 10));
	EXPECT_EQ(field->get_cursor_position(), 1);

	// An empty field has nothing to select.
	field->set_text("");
	stage.button(BUTTON_LEFT, true, true);
	stage.button(BUTTON_LEFT, false);
	// Copying without a selection leaves the clipboard as it was.
	field->copy_selection();
	EXPECT_EQ(OS::get_singleton()->get_clipboard(), "cde");

	// A selection never reaches beyond the text.
	field->set_text("abcd");
	field->select_all();
	field->delete_text(0, 3);
	field->copy_selection();
	EXPECT_EQ(OS::get_singleton()->get_clipboard(), "d");

	field->set_clear_button_enabled(true);
	field->add_icon_override("clear", make_picture(16, 16));
	stage.pointer = Vector2(100, 10);
	// The icon of 16 ends at 105, so 100 hits it. A press there clears the text only if the
	// release hits it too.
	stage.button(BUTTON_LEFT, true);
	stage.move(Vector2(50, 10));
	stage.button(BUTTON_LEFT, false);
	EXPECT_EQ(field->get_text(), "d");
	stage.click(Vector2(100, 10));
	EXPECT_EQ(field->get_text(), "");
}

TEST(LineEdit, MovesDraggedText) {
	FieldStage stage;
	LineEdit *field = stage.field;
	field->set_text("abcdef");
	field->select(1, 3);
	// The selected "bc" covers 15 to 35. A press inside it starts a drag instead of a new
	// selection.
	stage.pointer = Vector2(20, 10);
	stage.button(BUTTON_LEFT, true);
	stage.move(Vector2(45, 10));
	EXPECT_TRUE(stage.gui().gui_is_dragging());
	// 56 is position 5, before f. Taking out "bc" moves that place to 3, and after the insertion
	// the caret is at 5 again. The move counts as one change: one signal, and one undo restores
	// it.
	stage.move(Vector2(56, 10));
	stage.button(BUTTON_LEFT, false);
	EXPECT_EQ(stage.shown(), "adebc|f");
	EXPECT_EQ(stage.changes(), "=:adebcf");
	field->undo();
	EXPECT_EQ(field->get_text(), "abcdef");

	// What doesn't fit costs nothing, nor does what isn't meant to be written.
	field->set_max_length(6);
	field->set_text("abcdef");
	field->select(0, 2);
	field->drop_data(Point2(), "too long");
	EXPECT_EQ(field->get_text(), "abcdef");
	field->set_editable(false);
	EXPECT_FALSE(field->can_drop_data(Point2(), "a"));
	// Called without asking can_drop_data() first, so drop_data() has to refuse by itself.
	field->drop_data(Point2(), "a");
	EXPECT_EQ(field->get_text(), "abcdef");
	field->set_editable(true);

	field->set_secret(true);
	field->select_all();
	stage.pointer = Vector2(20, 10);
	stage.button(BUTTON_LEFT, true);
	stage.move(Vector2(60, 10));
	// Dragging would carry the hidden text out of the field.
	EXPECT_FALSE(stage.gui().gui_is_dragging());
	stage.button(BUTTON_LEFT, false);
}

TEST(LineEdit, DrawsCaretAndSelection) {
	FieldStage stage;
	LineEdit *field = stage.field;
	field->set_text("abcd");
	field->set_cursor_position(2);
	const auto rects = [&] {
		std::string text;
		for (const DrawnRect &rect : get_drawn<DrawnRect>(field)) {
			text += std::to_string(int(rect.rect.position.x)) + "+" + std::to_string(int(rect.rect.size.x)) + " ";
		}
		return text;
	};
	// Position and width of each rectangle: the caret stands at 5 + 2 * 10.
	EXPECT_EQ(rects(), "25+1 ");
	// Input methods have their place below the end of the text, in pixels of the window.
	Viewport *root = stage.tree->get_root();
	EXPECT_EQ(HeadlessOS::get()->ime_position, Vector2(45, 25));
	root->set_canvas_transform(Transform2D(1, 0, 0, 1, 200, 100));
	root->set_attach_to_screen_rect(Rect2(Vector2(30, 40), root->get_size() / 2));
	rects();
	// The canvas shifts (45, 25) to (245, 125). The root is then shown at half its size from (30,
	// 40), so the place is halved before that corner is added.
	EXPECT_EQ(HeadlessOS::get()->ime_position, Vector2(30 + 245 / 2.0f, 40 + 125 / 2.0f));
	field->select(2, 4);
	// The selection is drawn character by character, and the caret comes between its two parts
	// because it stands at 2.
	EXPECT_EQ(rects(), "25+10 25+1 35+10 ");
	field->set_editable(false);
	EXPECT_EQ(rects(), "25+10 35+10 ");
	field->set_editable(true);
	field->set_text("");
	field->set_align(LineEdit::ALIGN_CENTER);
	field->set_placeholder("name");
	EXPECT_EQ(rects(), "52+1 ");
	field->set_expand_to_text_length(true);
	field->set_text("abcd");
	// 40 for the text, 10 for the sides of the box and 10 to spare.
	EXPECT_EQ(field->get_minimum_size(), Size2(60, 30));
	field->release_focus();
	EXPECT_EQ(rects(), "");
}

TEST(LineEdit, HasAMenu) {
	FieldStage stage;
	LineEdit *field = stage.field;
	field->set_text("abcd");
	LineEdit *former = stage.add<LineEdit>();
	former->set_position(Vector2(0, 200));
	former->grab_focus();
	field->select(1, 3);
	// The click falls on the selected b. It takes the focus from the other field but must keep the
	// selection, which the copy below relies on.
	stage.click(Vector2(20, 10), BUTTON_RIGHT);
	EXPECT_TRUE(field->get_menu()->is_visible());
	field->get_menu()->hide();
	EXPECT_TRUE(field->has_focus());
	field->menu_option(LineEdit::MENU_COPY);
	EXPECT_EQ(OS::get_singleton()->get_clipboard(), "bc");
	EXPECT_EQ(field->get_menu()->get_item_count(), 9);
	field->get_menu()->activate_item(field->get_menu()->get_item_index(LineEdit::MENU_SELECT_ALL));
	field->menu_option(LineEdit::MENU_CUT);
	EXPECT_EQ(field->get_text(), "");
	field->set_editable(false);
	EXPECT_EQ(field->get_menu()->get_item_count(), 3);
	// Scripts can reach it.
	memdelete(field->get_menu());
	// The menu is gone by now, so the click, the switch to editable and the redraw all have to do
	// without it.
	stage.click(Vector2(20, 10), BUTTON_RIGHT);
	field->set_editable(true);
	field->update();
	MessageQueue::get_singleton()->flush();
}

TEST(LineEdit, MayBeFreedByHandlers) {
	const Silence silence;
	for (const char *signal : { "=:a", "=:", "entered:a", "rejected", "=:ab" }) {
		FieldStage stage;
		bool is_alive = true;
		// The handler deletes the field while the field is still emitting, so its code must not
		// touch members after a signal without checking. is_alive keeps the test from using the
		// pointer afterwards.
		stage.log->on_signal = [&](const String &p_signal) {
			if (p_signal == signal && is_alive) {
				is_alive = false;
				memdelete(stage.field);
			}
		};
		for (const char *key : { "a", "enter", "b", "C-z", "C-u", "back", "a", "S-home", "x", "back" }) {
			if (is_alive) {
				stage.key(key);
			}
		}
		// No maximum is set while the keys are typed, so "rejected" comes from here: "a" fills the
		// maximum of 1 and "b" doesn't fit.
		if (is_alive) {
			stage.field->set_text("a");
			stage.field->set_max_length(1);
			stage.field->append_at_cursor("b");
		}
		EXPECT_FALSE(is_alive) << signal;
	}
}
