/*
 * Checks an item list for its order, selection, keys, typing, layout and scrolling, and for
 * handlers that empty or free it. ListStage sets the theme's gaps to 0 and uses a font of fixed
 * size, so that an item's place follows from its index. Input goes either through the stage's
 * pointer or straight into the list's handler, and the log then tells which signals came in which
 * order. The layout is worked out while drawing, so draw() has to follow a change before positions
 * are asked for.
 */
#include "scene/gui/lists/item_list.h"
#include "scene/gui/styles/style_box_texture.h"
#include "tests/reports.h"
#include "tests/scene/gui/drawn_control.h"
#include "tests/scene/gui/signal_log.h"

// 200 pixels wide, with rows of 20 and no gaps.
struct ListStage : public ActionStage {
	SignalLog *log = add<SignalLog>();
	ItemList *list = add<ItemList>();

	ListStage(std::initializer_list<const char *> p_texts = { "Ant", "bee", "Bell", "cat", "Berry" }) {
		list->add_font_override("font", Ref<Font>(memnew(BlockFont)));
		for (const char *box : { "bg", "bg_focus", "selected", "selected_focus", "cursor", "cursor_unfocused" }) {
			list->add_stylebox_override(box, make_box(0));
		}
		for (const char *constant : { "hseparation", "vseparation", "icon_margin", "line_separation" }) {
			list->add_constant_override(constant, 0);
		}
		list->set_size(Size2(200, 100));
		for (const char *text : p_texts) {
			list->add_item(text);
		}
		for (const char *signal : { "item_selected", "item_activated", "item_download_asset" }) {
			log->listen(list, signal, true);
		}
		log->listen(list, "nothing_selected");
		// This signal carries an index and a state, which the log joins as in
		// "multi_selected:2,True".
		log->listen_pair(list, "multi_selected");
		draw();
	}
	void draw() {
		list->update();
		MessageQueue::get_singleton()->flush();
	}
	void act(const char *p_action) {
		const Ref<InputEventAction> event(memnew(InputEventAction));
		event->set_action(p_action);
		event->set_pressed(true);
		list->call("_gui_input", event);
	}
	void type(char p_letter) {
		const Ref<InputEventKey> event(memnew(InputEventKey));
		event->set_unicode(uint32_t(p_letter));
		event->set_pressed(true);
		list->call("_gui_input", event);
	}
	// Hands the event to the list directly, with a position inside the list; a call with p_pressed
	// false is the release that belongs to an earlier press.
	void press(const Vector2 &p_at, bool p_shift = false, bool p_control = false, bool p_pressed = true, int p_button = BUTTON_LEFT) {
		const Ref<InputEventMouseButton> event(memnew(InputEventMouseButton));
		event->set_button_index(p_button);
		event->set_pressed(p_pressed);
		event->set_position(p_at);
		event->set_shift(p_shift);
		event->set_control(p_control);
		event->set_factor(1);
		list->call("_gui_input", event);
	}
	// Joins the indices without a gap: "13" means items 1 and 3, which is clear as long as there
	// are no more than ten items.
	std::string selected() {
		std::string text;
		const Vector<int> indices = list->get_selected_items();
		for (const int index : indices) {
			text += std::to_string(index);
		}
		return text;
	}
	std::string texts() {
		std::string text;
		for (int i = 0; i < list->get_item_count(); ++i) {
			text += list->get_item_text(i).utf8().get_data();
		}
		return text;
	}
};

TEST(ItemList, MovesSortsAndStoresItems) {
	ListStage stage({ "A", "B", "C", "D" });
	ItemList *list = stage.list;
	list->select(0);
	// Taking out "A" and putting it at index 2 gives B, C, A, D, and the current index goes along.
	list->move_item(0, 2);
	EXPECT_EQ(stage.texts(), "BCAD");
	EXPECT_EQ(list->get_current(), 2);
	list->set_item_text(3, "a");
	list->sort_items_by_text();
	// Capitals come before small letters, so "a" is last.
	EXPECT_EQ(stage.texts(), "ABCa");
	EXPECT_EQ(stage.selected(), "0");
	list->set_item_disabled(1, true);
	// Writing back what was read keeps texts and disabled items but not the selection.
	list->set("items", list->get("items"));
	EXPECT_EQ(stage.texts(), "ABCa");
	EXPECT_TRUE(list->is_item_disabled(1));
	EXPECT_FALSE(list->is_anything_selected());
	// Parts of a pixel are cut towards zero, so -1.7 becomes -1 and a height of 0.5 becomes 0.
	list->set_item_icon_region(0, Rect2(1.7f, -1.7f, 2.9f, 0.5f));
	EXPECT_EQ(list->get_item_icon_region(0), Rect2(1, -1, 2, 0));
}

TEST(ItemList, KeepsTheCurrentItem) {
	ListStage stage({ "D", "B", "C", "A" });
	ItemList *list = stage.list;
	list->set_select_mode(ItemList::SELECT_MULTI);
	// The current item is "C" throughout. The moves give BCAD, DBCA and CDBA, sorting gives ABCD,
	// and removing "A" leaves it at 1 until it is removed itself.
	list->set_current(2);
	list->move_item(0, 3);
	EXPECT_EQ(list->get_current(), 1);
	list->move_item(3, 0);
	EXPECT_EQ(list->get_current(), 2);
	list->move_item(2, 0);
	EXPECT_EQ(list->get_current(), 0);
	list->sort_items_by_text();
	EXPECT_EQ(list->get_current(), 2);
	list->remove_item(0);
	EXPECT_EQ(list->get_current(), 1);
	list->remove_item(1);
	EXPECT_EQ(list->get_current(), -1);
}

TEST(ItemList, RefusesWhatIsOutOfRange) {
	ListStage stage;
	Silence silence;
	Reports reports;
	// The nearest indices outside of the five items.
	for (const int index : { -1, 5 }) {
		stage.list->select(index);
		stage.list->remove_item(index);
		stage.list->move_item(0, index);
		EXPECT_EQ(stage.list->get_item_custom_bg_color(index), Color(0, 0, 0, 1));
		EXPECT_TRUE(reports.has("p_to_idx"));
		reports.take();
	}
	stage.list->set_max_text_lines(0);
	stage.list->set_icon_mode(ItemList::IconMode(2));
	Array odd;
	// Items are stored as three values each, so an array of one is refused before the old items
	// are cleared.
	odd.push_back("x");
	stage.list->set("items", odd);
	EXPECT_TRUE(reports.has("p_items.size() % 3"));
	EXPECT_EQ(stage.list->get_item_count(), 5);
	EXPECT_EQ(stage.list->get_icon_mode(), ItemList::ICON_MODE_LEFT);
}

TEST(ItemList, SelectsWithTheMouse) {
	ListStage stage({ "a", "b", "c", "d" });
	stage.click(Vector2(150, 30));
	EXPECT_EQ(stage.log->take(), "item_selected:1");
	stage.click(Vector2(150, 30));
	// The second click on the same item told nothing. The four rows end at 80, so this one hits no
	// item and leaves the selection alone.
	stage.click(Vector2(5, 90));
	EXPECT_EQ(stage.log->take(), "nothing_selected");
	EXPECT_EQ(stage.selected(), "1");

	stage.list->set_select_mode(ItemList::SELECT_MULTI);
	// Shift selects from the current item 1 to item 3. Item 1 was selected before and is not told
	// again.
	stage.press(Vector2(5, 70), true);
	EXPECT_EQ(stage.selected(), "123");
	EXPECT_EQ(stage.log->take(), "multi_selected:2,True multi_selected:3,True");
	stage.press(Vector2(5, 50), false, true);
	EXPECT_EQ(stage.selected(), "13");
	// One of several is selected alone when the button is let go, unless it was dragged.
	stage.press(Vector2(5, 70));
	stage.move(Vector2(6, 70));
	stage.press(Vector2(5, 70), false, false, false);
	EXPECT_EQ(stage.selected(), "13");
	stage.press(Vector2(5, 70));
	stage.press(Vector2(5, 70), false, false, false);
	EXPECT_EQ(stage.selected(), "3");
	stage.log->take();

	// Nobody hears of presses on a disabled item. One without a mark may be a button.
	stage.list->set_item_disabled(0, true);
	// An item that can't be selected is still told when it is pressed, in the way of either mode.
	stage.list->set_item_selectable(1, false);
	for (const ItemList::SelectMode mode : { ItemList::SELECT_MULTI, ItemList::SELECT_SINGLE }) {
		stage.list->set_select_mode(mode);
		stage.press(Vector2(5, 10));
		stage.press(Vector2(5, 30));
	}
	EXPECT_EQ(stage.log->take(), "multi_selected:1,True item_selected:1");
}

TEST(ItemList, MarksWhatThePointerIsOver) {
	ListStage stage;
	const Ref<StyleBoxTexture> box(memnew(StyleBoxTexture));
	box->set_texture(make_picture(4, 4));
	// The stage's other boxes have no texture, so the nine-patches drawn are the marks.
	stage.list->add_stylebox_override("selected_focus", box);
	const auto count_marks = [&] {
		MessageQueue::get_singleton()->flush();
		return get_drawn<DrawnNinePatch>(stage.list).size();
	};
	stage.move(Vector2(50, 30));
	EXPECT_EQ(count_marks(), 1u);
	stage.list->hide();
	stage.list->show();
	// The list forgets the pointer when it is hidden and waits for the next motion.
	EXPECT_EQ(count_marks(), 0u);
}

TEST(ItemList, MovesByKeysAndTyping) {
	ListStage stage;
	stage.act("ui_down");
	stage.act("ui_down");
	stage.act("ui_up");
	stage.act("ui_accept");
	EXPECT_EQ(stage.log->take(), "item_selected:0 item_selected:1 item_selected:0 item_activated:0");
	// A repeated letter goes on to the next match, from "bee" to "Bell". With "e" the text is
	// "be", which "Bell" fits already, so nothing is told; "ber" then leads to "Berry".
	for (const char letter : { 'b', 'b', 'e', 'r' }) {
		stage.type(letter);
	}
	EXPECT_EQ(stage.log->take(), "item_selected:1 item_selected:2 item_selected:4");
	// To what was typed, and to any other item where there is no more of that.
	stage.act("ui_up");
	stage.act("ui_cancel");
	stage.type('b');
	// With "b" typed the way up is 4, 2, 1, passing "cat". Above that no other item fits, so the
	// last step goes to 0.
	for (int i = 0; i < 3; ++i) {
		stage.act("ui_up");
	}
	EXPECT_EQ(stage.log->take(), "item_selected:3 item_selected:4 item_selected:2 item_selected:1 item_selected:0");
	stage.act("ui_page_up");
	EXPECT_EQ(stage.selected(), "0");
	// Keys pass what can't be selected.
	stage.log->take();
	for (const int locked : { 1, 3, 4 }) {
		stage.list->set_item_disabled(locked, true);
	}
	// Items 0 and 2 are left. The second step down finds nothing below 2, and "c" fits just the
	// disabled "cat", so neither is told.
	for (const char *action : { "ui_down", "ui_down", "ui_up", "ui_page_down" }) {
		stage.act(action);
	}
	stage.type('c');
	EXPECT_EQ(stage.log->take(), "item_selected:2 item_selected:0 item_selected:2");
}

TEST(ItemList, LaysOutColumns) {
	ListStage stage({ "aaaa", "bbbb", "cccc", "dddd", "eeee", "ffff", "gggg" });
	const int bar = int(stage.list->get_v_scroll()->get_minimum_size().x);
	// Leaves 130 beside the bar, enough for three columns of four letters at 10 each.
	stage.list->set_size(Size2(130 + bar, 100));
	stage.list->set_max_columns(0);
	stage.draw();
	EXPECT_EQ(stage.list->get_item_at_position(Vector2(45, 25), true), 4);
	// To the right of a full row is its last item.
	EXPECT_EQ(stage.list->get_item_at_position(Vector2(128, 25), true), 5);
	// The last row holds item 6 alone, and an exact question finds nothing beside it. Without
	// "exact" the nearest item is given.
	EXPECT_EQ(stage.list->get_item_at_position(Vector2(100, 45), true), -1);
	EXPECT_EQ(stage.list->get_item_at_position(Vector2(0, 90)), 6);
	stage.list->select(0);
	stage.act("ui_right");
	stage.act("ui_down");
	EXPECT_EQ(stage.selected(), "4");
	stage.list->set_auto_height(true);
	stage.draw();
	EXPECT_EQ(stage.list->get_minimum_size(), Size2(0, 60));

	// A text ends with its column where another one follows.
	stage.list->clear();
	stage.list->add_item("aaaa", make_picture(20, 10));
	stage.list->set_fixed_column_width(40);
	const Ref<BlockFont> font(memnew(BlockFont));
	stage.list->add_font_override("font", font);
	stage.draw();
	// The icon takes 20 of the column's 40, which leaves room for two letters.
	EXPECT_EQ(font->drawn, "aa");
	stage.list->set_max_columns(1);
	font->drawn.clear();
	stage.draw();
	EXPECT_EQ(font->drawn, "aaaa");
}

// Only what lies below a change is laid out again.
TEST(ItemList, FollowsEachChange) {
	ListStage stage;
	const auto get_rows = [&] {
		stage.draw();
		std::string rows;
		// Asks every 10 pixels, so a row of 20 shows up as two digits and a gap as a dot.
		for (int y = 5; y < 200; y += 10) {
			const int item = stage.list->get_item_at_position(Vector2(5, y), true);
			rows += item < 0 ? "." : std::to_string(item);
		}
		// With nothing but dots the search gives npos, and adding 1 wraps to 0, which makes the
		// text empty.
		return rows.substr(0, rows.find_last_not_of('.') + 1);
	};
	ASSERT_EQ(get_rows(), "0011223344");
	stage.list->set_item_icon(1, make_picture(10, 40));
	EXPECT_EQ(get_rows(), "001111223344");
	stage.list->add_item("new");
	EXPECT_EQ(get_rows(), "00111122334455");
	stage.list->remove_item(0);
	EXPECT_EQ(get_rows(), "000011223344");
	stage.list->set_icon_scale(2);
	// The icon of 40 is now 80 high, which makes eight digits.
	EXPECT_EQ(get_rows(), "0000000011223344");
	stage.list->set_item_icon(4, make_picture(10, 20));
	EXPECT_EQ(get_rows(), "000000001122334444");
	stage.list->add_constant_override("vseparation", 10);
	// Each item answers for 10 more pixels and is followed by 10 that belong to none. The last
	// asked position, 195, is still within item 3.
	EXPECT_EQ(get_rows(), "000000000.111.222.33");
}

TEST(ItemList, ScrollsToTheCurrentItem) {
	ListStage stage;
	for (int i = 0; i < 15; ++i) {
		stage.list->add_item("more");
	}
	stage.draw();
	VScrollBar *bar = stage.list->get_v_scroll();
	EXPECT_TRUE(bar->is_visible());
	stage.list->select(10);
	stage.list->ensure_current_is_visible();
	stage.draw();
	// Item 10 ends at 11 * 20 = 220, and the view is 100 high, so 120 is the least that shows all
	// of it. The first row in view is then 120 / 20 = 6.
	EXPECT_EQ(bar->get_value(), 120);
	EXPECT_EQ(stage.list->get_item_at_position(Vector2(5, 5), true), 6);
	stage.press(Vector2(5, 5), false, false, true, BUTTON_WHEEL_DOWN);
	EXPECT_GT(bar->get_value(), 120);
	stage.list->clear();
	stage.draw();
	EXPECT_FALSE(bar->is_visible());
	EXPECT_EQ(bar->get_value(), 0);
}

TEST(ItemList, AsksForAssetsOnce) {
	ListStage stage({});
	stage.list->add_item("far", make_picture(40, 40), true, false, "id7");
	stage.list->add_item("empty", make_picture(40, 40));
	stage.list->set_fixed_icon_size(Size2(40, 40));
	stage.draw();
	stage.press(Vector2(20, 20));
	// A second press on the same item neither selects it again nor asks for its asset again.
	stage.press(Vector2(20, 20));
	EXPECT_EQ(stage.log->take(), "item_selected:0 item_download_asset:id7");
	for (const ItemList::IconMode mode : { ItemList::ICON_MODE_TOP, ItemList::ICON_MODE_LEFT }) {
		stage.list->set_icon_mode(mode);
		// So many lines times a line's height would not fit an int.
		stage.list->set_max_text_lines(std::numeric_limits<int>::max());
		EXPECT_EQ(get_drawn<DrawnRect>(stage.list).empty(), false);
	}
}

TEST(ItemList, SurvivesItsHandlers) {
	Silence silence;
	for (const bool frees : { false, true }) {
		for (int way = 0; way < 4; ++way) {
			ListStage stage;
			stage.list->set_select_mode(way == 3 ? ItemList::SELECT_MULTI : ItemList::SELECT_SINGLE);
			// Starts at item 0 so that each way below changes the selection and sends a signal.
			stage.list->set_current(0);
			stage.log->on_signal = [&](const String &) {
				// Takes itself off, so it acts once even where a range sends several signals. That
				// it is gone afterwards shows that it was called.
				stage.log->on_signal = nullptr;
				if (frees) {
					memdelete(stage.list);
				} else {
					stage.list->clear();
				}
			};
			switch (way) {
				case 0: stage.press(Vector2(5, 30)); break;
				case 1: stage.act("ui_down"); break;
				case 2: stage.type('b'); break;
				case 3: stage.press(Vector2(5, 70), true); break;
			}
			MessageQueue::get_singleton()->flush();
			EXPECT_FALSE(stage.log->on_signal);
			// The first half keeps a freed list from being touched.
			EXPECT_TRUE(frees || stage.list->get_item_count() == 0);
		}
	}
}
