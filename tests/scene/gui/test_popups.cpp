/*
 * Runs Popup, PopupPanel and PopupMenu in a fresh scene tree for each test. MenuStage::open() puts
 * a menu at (100, 100) and empties the log. After that, press() and type() hand events straight to
 * the menu, while moves and clicks enter at window positions and have to find it. The signals are
 * read back with log->take(), which also empties the log, so each check covers what came since the
 * last one. Expected positions follow from the font, the box margins and the gaps set in
 * add_menu(), so changing one of those shifts numbers in several tests.
 */
#include "core/input/keyboard.h"
#include "scene/gui/popups/popup_menu.h"
#include "scene/gui/popups/window_dialog.h"
#include "tests/reports.h"
#include "tests/scene/gui/drawn_control.h"
#include "tests/scene/gui/signal_log.h"

// With rows of 20 and gaps of 4: their tops are at 5, 29, 53...
struct MenuStage : public ActionStage {
	// Has to stay above menu: members are initialised in this order, and add_menu() already
	// connects the new menu to the log.
	SignalLog *log = add<SignalLog>();
	PopupMenu *menu = add_menu();

	MenuStage() { tree->get_root()->set_size(Vector2(1024, 600)); }

	PopupMenu *add_menu(Node *p_parent = nullptr) {
		PopupMenu *added = add<PopupMenu>(p_parent);
		added->add_font_override("font", Ref<Font>(memnew(BlockFont)));
		added->add_stylebox_override("panel", make_box(5));
		added->add_constant_override("vseparation", 4);
		added->add_constant_override("hseparation", 4);
		for (const char *signal : { "id_focused", "id_pressed", "index_pressed" }) {
			log->listen(added, signal, true);
		}
		return added;
	}
	// As a script would, so that the release of the opening click isn't waited for.
	void open(PopupMenu *p_menu) {
		// Pending size changes are settled before the menu is placed, and settled again after the
		// move, so that clicks at fixed positions meet rows that are already laid out.
		MessageQueue::get_singleton()->flush();
		p_menu->popup_centered();
		p_menu->set_position(Vector2(100, 100));
		MessageQueue::get_singleton()->flush();
		Main::draw_frame();
		log->take();
	}
	// Goes to whichever menu the member points at, even a hidden one, without passing through the
	// viewport. A test that wants keys in another menu has to change that member.
	void press(const char *p_action) {
		const Ref<InputEventAction> event(memnew(InputEventAction));
		event->set_action(p_action);
		event->set_pressed(true);
		menu->call("_gui_input", event);
	}
	void type(char p_letter) {
		// Carries only a character and no key code, so it can reach the search but no action or
		// shortcut.
		const Ref<InputEventKey> event(memnew(InputEventKey));
		event->set_unicode(uint32_t(p_letter));
		event->set_pressed(true);
		menu->call("_gui_input", event);
	}
};

TEST(Popup, OpensWhereItFits) {
	GUIStage stage;
	stage.tree->get_root()->set_size(Vector2(1024, 600));
	Popup *popup = stage.add<Popup>();
	popup->set_size(Size2(100, 50));
	popup->popup_centered();
	EXPECT_EQ(popup->get_rect(), Rect2(462, 275, 100, 50));
	// Without an argument the ratio is 0.75: 1024 * 0.75 = 768 and 600 * 0.75 = 450, with the rest
	// split evenly around it.
	popup->popup_centered_ratio();
	EXPECT_EQ(popup->get_rect(), Rect2(128, 75, 768, 450));
	// Each side is limited by itself. The 2000 is cut to three quarters of the width, 768, while
	// the 100 is small enough to stay.
	popup->popup_centered_clamped(Size2(2000, 100));
	EXPECT_EQ(popup->get_rect(), Rect2(128, 250, 768, 100));
	popup->popup(Rect2(1000, 10, 100, 50));
	EXPECT_EQ(popup->get_rect(), Rect2(924, 10, 100, 50));
	// A rectangle without an area counts as none at all: even its position is ignored, and the
	// popup stays where the last call left it.
	popup->popup(Rect2(1, 1, 0, 100));
	EXPECT_EQ(popup->get_rect(), Rect2(924, 10, 100, 50));
	// Only a centred one grows to both sides.
	popup->set_custom_minimum_size(Size2(121, 50));
	// The minimum of 121 beats the 100 that is asked for. Centred, (1024 - 121) / 2 = 451.5 ends
	// up as 452, whereas the call below keeps its left edge at 10.
	popup->popup_centered(Size2(100, 50));
	EXPECT_EQ(popup->get_rect(), Rect2(452, 275, 121, 50));
	popup->popup(Rect2(10, 10, 100, 50));
	EXPECT_EQ(popup->get_rect(), Rect2(10, 10, 121, 50));
}

TEST(Popup, OpensWhereItIsSeen) {
	MenuStage stage;
	// As with a camera: this shows (50, -20, 512, 300).
	stage.tree->get_root()->set_canvas_transform(Transform2D(2, 0, 0, 2, -100, 40));
	Popup *popup = stage.add<Popup>();
	popup->popup_centered(Size2(100, 50));
	// The middle is that of the visible part: 50 + (512 - 100) / 2 = 256 and -20 + (300 - 50) / 2
	// = 105.
	EXPECT_EQ(popup->get_rect(), Rect2(256, 105, 100, 50));
	popup->popup_centered_ratio();
	EXPECT_EQ(popup->get_rect(), Rect2(114, 17, 384, 225));
	popup->popup_centered_clamped(Size2(2000, 50));
	EXPECT_EQ(popup->get_rect(), Rect2(114, 105, 384, 50));
	popup->popup(Rect2(2000, -2000, 100, 50));
	EXPECT_EQ(popup->get_rect(), Rect2(462, -20, 100, 50));
	WindowDialog *dialog = stage.add<WindowDialog>();
	dialog->add_stylebox_override("panel", make_box(0));
	dialog->set_resizable(true);
	// Wider than what is seen, the dialog shrinks to 512 and starts at 50. Its height fits, so it
	// only moves up, to -20 + 300 - 50 = 230.
	dialog->popup(Rect2(-2000, 2000, 1000, 50));
	EXPECT_EQ(dialog->get_rect(), Rect2(50, 230, 512, 50));

	// With a menu that is higher than the viewport.
	for (int i = 0; i < 40; ++i) {
		stage.menu->add_item("Cherry", i);
	}
	// Forty rows take 10 + 40 * 20 + 39 * 4 = 966, more than the 300 in view, so the menu settles
	// with its top at the upper edge instead of its end at the lower one.
	stage.menu->popup(Rect2(60, 0, 50, 50));
	EXPECT_EQ(stage.menu->get_position(), Point2(60, -20));
	stage.press("ui_up");
	EXPECT_EQ(stage.menu->get_rect().get_end().y, 280);
	stage.press("ui_down");
	EXPECT_EQ(stage.menu->get_position().y, -20);
	// In the canvas this is ((40 + 100) / 2, (200 - 40) / 2) = (70, 80), which is 100 below the
	// top of the menu and so in row 3, from 77 to 97.
	stage.move(Vector2(40, 200));
	const int pointed = stage.menu->get_current_index();
	stage.click(Vector2(40, 200), BUTTON_WHEEL_DOWN);
	// A notch of the wheel shifts the menu by three rows of 24. The pointer stays where it is, so
	// the highlight has to go on by three items.
	EXPECT_EQ(stage.menu->get_position().y, -20 - 3 * 24);
	EXPECT_EQ(stage.menu->get_current_index(), pointed + 3);
}

TEST(Popup, TellsWhenItComesAndGoes) {
	GUIStage stage;
	SignalLog *log = stage.add<SignalLog>();
	Control *owner = stage.add<Control>();
	Popup *popup = stage.add<Popup>(owner);
	log->listen(popup, "about_to_show");
	log->listen(popup, "popup_hide");
	popup->hide();
	EXPECT_EQ(log->take(), "");
	popup->popup(Rect2(10, 10, 50, 50));
	// Opening what is already open sends about_to_show again and then a popup_hide.
	popup->popup();
	EXPECT_EQ(log->take(), "about_to_show about_to_show popup_hide");
	// Becoming invisible along with a parent isn't a closing, so it stays quiet. Leaving the tree
	// is one.
	owner->hide();
	EXPECT_EQ(log->take(), "");
	owner->remove_child(popup);
	EXPECT_EQ(log->take(), "popup_hide");
	// One that was stored while it was open starts hidden.
	popup->show();
	owner->add_child(popup);
	EXPECT_FALSE(popup->is_visible());

	// Whatever moment a handler frees it.
	const Silence silence;
	for (const char *moment : { "about_to_show", "popup_hide" }) {
		Popup *victim = stage.add<Popup>();
		log->listen(victim, "about_to_show");
		log->listen(victim, "popup_hide");
		// Open already, the victim sends both signals during the second popup() below, so the same
		// call reaches either moment.
		victim->popup();
		log->on_signal = [&](const String &p_signal) {
			if (p_signal == moment) {
				log->on_signal = nullptr;
				memdelete(victim);
			}
		};
		victim->popup();
	}
	// While it leaves the tree, nodes above its parent stay there.
	Control *top = stage.add<Control>();
	Control *parent = stage.add<Control>(top);
	Popup *leaving = stage.add<Popup>(parent);
	log->listen(leaving, "popup_hide");
	log->on_signal = [&](const String &) {
		top->get_parent()->remove_child(top);
		memdelete(top);
	};
	leaving->popup();
	// The handler runs inside this call, while the parent is still busy with its children. Taking
	// top out and freeing it there must both come to nothing, or the parent would vanish in the
	// middle of its own work.
	parent->remove_child(leaving);
	EXPECT_TRUE(top->is_inside_tree());
	// No longer in the tree, it wouldn't be freed together with the stage.
	memdelete(leaving);
}

TEST(PopupPanel, FramesItsChildren) {
	GUIStage stage;
	PopupPanel *panel = stage.add<PopupPanel>();
	panel->add_stylebox_override("panel", make_box(4));
	Control *child = stage.add<Control>(panel);
	child->set_custom_minimum_size(Size2(50, 20));
	// The box adds its margin of 4 on both sides: 50 + 8 and 20 + 8. The same 8 goes off the
	// panel's size to give the child 92 by 52.
	EXPECT_EQ(panel->get_minimum_size(), Size2(58, 28));
	panel->set_size(Size2(100, 60));
	EXPECT_EQ(child->get_rect(), Rect2(4, 4, 92, 52));
}

TEST(PopupMenu, KeepsItsItems) {
	MenuStage stage;
	PopupMenu *menu = stage.menu;
	menu->add_item("a", -1, uint32_t(KEY_MASK_CTRL) | KEY_S);
	menu->add_radio_check_item("b", -2);
	menu->add_separator("c");
	menu->add_submenu_item("d", "sub");
	menu->set_item_metadata(0, 7);
	menu->set_item_checked(1, true);
	const Array stored = menu->get("items");
	// The items are stored as one flat list with ten entries for each, so four items make 40.
	EXPECT_EQ(stored.size(), 40);
	PopupMenu *copy = stage.add_menu();
	copy->set("items", stored);
	EXPECT_EQ(Array(copy->get("items")).hash(), stored.hash());
	EXPECT_TRUE(copy->is_item_radio_checkable(1));
	EXPECT_EQ(copy->get_item_id(2), -1);
	// A negative id stands for the position of the item, here 3. Separators are the exception and
	// keep -1.
	EXPECT_EQ(copy->get_item_id(3), 3);

	Array old = stored.duplicate();
	// Entry 12 is number 2 of item 1, which holds how the item can be checked. A plain true there
	// is read as an ordinary check box. The duplicate above is needed because arrays share their
	// contents when assigned.
	old[12] = true;
	copy->set("items", old);
	EXPECT_TRUE(copy->is_item_checkable(1) && !copy->is_item_radio_checkable(1));
	{
		const Silence silence;
		Reports reports;
		// The 39 entries left can't be split into items. The list is refused as a whole, and the
		// four items from before stay.
		old.pop_back();
		copy->set("items", old);
		EXPECT_TRUE(reports.has("Condition \"p_items.size() % 10\" is true."));
		EXPECT_EQ(copy->get_item_count(), 4);
		copy->add_shortcut(Ref<ShortCut>());
		EXPECT_TRUE(reports.has("Cannot add item with invalid ShortCut."));
	}

	const Ref<ShortCut> shortcut(memnew(ShortCut));
	menu->add_shortcut(shortcut);
	menu->add_shortcut(shortcut);
	// Two items share the shortcut but only one connection. It has to last until the second of
	// them goes, which clear() sees to.
	menu->remove_item(5);
	EXPECT_TRUE(shortcut->is_connected("changed", menu, "update"));
	menu->clear();
	EXPECT_FALSE(shortcut->is_connected("changed", menu, "update"));
}

TEST(PopupMenu, LaysOutItsRows) {
	MenuStage stage;
	PopupMenu *menu = stage.menu;
	EXPECT_EQ(menu->get_minimum_size(), Size2(10, 10));
	menu->add_item("abc");
	menu->add_item("ab");
	menu->add_item("a");
	// The widest text gives 3 * 10 plus margins of 5 on both sides. The first row takes 20 and
	// each further one 20 plus the gap of 4.
	EXPECT_EQ(menu->get_minimum_size(), Size2(40, 10 + 20 + 24 + 24));
	menu->set_item_icon(1, make_picture(32, 32));
	menu->set_item_tooltip(0, "first");
	menu->set_item_tooltip(1, "second");
	// Icons get a column of their own, 32 wide plus a gap of 4, which is added to the widest text
	// although that is in another row. The second row grows to 32 + 4 = 36.
	EXPECT_EQ(menu->get_minimum_size(), Size2(40 + 36, 10 + 20 + 36 + 24));
	menu->set_size(Size2());
	// The gap belongs to the row above.
	EXPECT_EQ(menu->get_tooltip(Point2(5, 28)), "first");
	EXPECT_EQ(menu->get_tooltip(Point2(5, 29)), "second");
	EXPECT_EQ(menu->get_tooltip(Point2(-1, 29)), "");
	menu->set_min_item_height(23);
	menu->add_separator();
	// The least height raises both text rows to 23 but not the separator, which stays at 20 + 4.
	// The icon row is higher anyway.
	EXPECT_EQ(menu->get_minimum_size().y, 10 + 23 + 36 + 27 + 24);
	menu->add_check_item("b", -1, KEY_A);
	menu->add_icon_override("checked", make_picture(16, 16));
	menu->add_icon_override("radio_checked", make_picture(10, 10));
	// The key's letter takes 10 with a gap of 4 on either side, so 18. The check column takes the
	// wider of the two pictures and one gap: 16 + 4 = 20.
	EXPECT_EQ(menu->get_minimum_size().x, 40 + 36 + 18 + 20);
}

TEST(PopupMenu, IsWorkedWithKeys) {
	MenuStage stage;
	PopupMenu *menu = stage.menu;
	// Keys in an empty menu have no row to go to and must simply do nothing.
	stage.press("ui_down");
	stage.press("ui_up");
	menu->add_item("Apple", 10);
	menu->add_item("Banana", 20);
	menu->add_item("Avocado", 30);
	menu->set_item_disabled(1, true);
	stage.open(menu);
	// Item 1 is disabled and skipped, and both ends wrap around: 0, 2, 0, then back up to 2. Note
	// that id_focused carries the index here, while id_pressed carries the id, 30.
	for (const char *action : { "ui_down", "ui_down", "ui_down", "ui_up", "ui_accept" }) {
		stage.press(action);
	}
	EXPECT_EQ(stage.log->take(), "id_focused:0 id_focused:2 id_focused:0 id_focused:2 id_pressed:30 index_pressed:2");
	EXPECT_FALSE(menu->is_visible());

	menu->set_allow_search(true);
	stage.open(menu);
	stage.type('a');
	stage.type('A');
	EXPECT_EQ(stage.log->take(), "id_focused:0");
	// What is highlighted may be disabled: then nothing chooses it.
	menu->set_item_disabled(0, true);
	stage.press("ui_accept");
	EXPECT_EQ(stage.log->take(), "");
	menu->set_item_disabled(0, false);
	menu->set_allow_search(false);
	stage.type('b');
	EXPECT_EQ(stage.log->take(), "");
	// What is highlighted may go.
	menu->set_allow_search(true);
	stage.press("ui_up");
	// The highlighted item is the one that goes. The index must not linger, since the next letter
	// and the next key both start from it.
	menu->remove_item(2);
	EXPECT_EQ(menu->get_current_index(), -1);
	stage.type('z');
	stage.press("ui_up");

	// A menu without room for all of its items moves to the chosen one.
	for (int i = 0; i < 40; ++i) {
		menu->add_item("Cherry", 40 + i);
	}
	// There are 42 items by now, 10 + 42 * 20 + 41 * 4 = 1014 high in a window of 600. Going up
	// wraps to the last one and lines up the lower edges, going down wraps to the first and lines
	// up the upper ones.
	stage.open(menu);
	stage.press("ui_up");
	EXPECT_EQ(menu->get_position().y + menu->get_size().y, 600);
	stage.press("ui_down");
	EXPECT_EQ(menu->get_position().y, 0);
}

TEST(PopupMenu, TakesClicks) {
	MenuStage stage;
	PopupMenu *menu = stage.menu;
	menu->add_item("abcdef");
	menu->add_check_item("b", -5);
	stage.open(menu);
	// With the menu at 100, the second row starts at 129. Its id of -5 was replaced by its index,
	// 1.
	stage.click(Vector2(110, 130));
	EXPECT_EQ(stage.log->take(), "id_pressed:1 index_pressed:1");
	EXPECT_FALSE(menu->is_visible());

	// The click that opens it chooses nothing, unless the pointer has moved.
	menu->set_hide_on_item_selection(false);
	menu->popup();
	Main::draw_frame();
	stage.click(Vector2(110, 110));
	EXPECT_EQ(stage.log->take(), "");
	menu->popup();
	// The way is measured anew after each popup(). The 4 from 110 to 114 still count as holding
	// still, the 5 from 114 to 119 don't.
	stage.move(Vector2(114, 110));
	stage.button(BUTTON_LEFT, false);
	stage.click(Vector2(114, 110));
	EXPECT_EQ(stage.log->take(), "");
	menu->popup();
	stage.move(Vector2(119, 110));
	stage.click(Vector2(119, 110));
	EXPECT_EQ(stage.log->take(), "id_pressed:0 index_pressed:0");
	EXPECT_TRUE(menu->is_visible());
	stage.click(Vector2(119, 110), BUTTON_RIGHT);
	EXPECT_EQ(stage.log->take(), "");
	Main::draw_frame();
	// Staying open after a choice doesn't keep a menu open when the click lands outside it.
	stage.click(Vector2(500, 500));
	EXPECT_FALSE(menu->is_visible());
}

TEST(PopupMenu, OpensSubmenus) {
	MenuStage stage;
	PopupMenu *menu = stage.menu;
	PopupMenu *submenu = stage.add_menu(menu);
	submenu->set_name("sub");
	submenu->add_check_item("inner", 7, uint32_t(KEY_MASK_CTRL) | KEY_S);
	menu->add_item("first");
	menu->add_submenu_item("more", "sub");
	menu->add_item("last");
	stage.open(menu);
	get_drawn<DrawnRect>(menu);
	// This is in the row of "more", from 129 to 149. A submenu opens only after the pointer has
	// rested there for a while, hence the steps below.
	stage.move(Vector2(110, 135));
	EXPECT_FALSE(submenu->is_visible());
	for (int i = 0; i < 20; ++i) {
		stage.step();
	}
	EXPECT_TRUE(submenu->is_visible());
	// The height is 100 + 29 - 5: the submenu goes up by its own margin, so that its first row is
	// level with the item that opened it.
	EXPECT_EQ(submenu->get_position(), Point2(100 + menu->get_size().x, 124));
	// Another item of the parent closes it.
	stage.move(Vector2(110, 110));
	MessageQueue::get_singleton()->flush();
	EXPECT_FALSE(submenu->is_visible());

	// To the left of a larger menu at the right edge, too, however much has come in while it was hidden.
	submenu->add_item("a longer one");
	menu->set_scale(Vector2(2, 2));
	menu->set_position(Vector2(1000, 100));
	menu->popup();
	// At 1000 the menu would stick out, so popup() moves it left until it ends at 1024. Its size
	// is counted twice because of the scale.
	const float left = 1024 - menu->get_size().x * 2;
	stage.press("ui_down");
	stage.press("ui_down");
	stage.press("ui_right");
	// There is no room on the right. The submenu is a child and scaled along, so its width counts
	// twice too, and the height is 100 + (29 - 5) * 2.
	EXPECT_EQ(submenu->get_position(), Point2(left - submenu->get_size().x * 2, 148));
	stage.move(Vector2(left + 10, 120));
	MessageQueue::get_singleton()->flush();
	EXPECT_FALSE(submenu->is_visible());
	menu->set_scale(Vector2(1, 1));

	// The whole chain closes, as far as its menus want.
	for (const bool hides : { true, false }) {
		// Set on the parent alone: the submenu closes by its own setting in both rounds, and the
		// parent decides for itself whether to follow.
		menu->set_hide_on_checkable_item_selection(hides);
		stage.open(menu);
		stage.press("ui_down");
		stage.press("ui_down");
		stage.press("ui_right");
		EXPECT_TRUE(submenu->is_visible());
		stage.log->take();
		submenu->activate_item(0);
		EXPECT_EQ(stage.log->take(), "id_pressed:7 index_pressed:0");
		EXPECT_FALSE(submenu->is_visible());
		EXPECT_EQ(menu->is_visible(), !hides);
	}

	const Ref<InputEventKey> key(memnew(InputEventKey));
	key->set_scancode(KEY_S);
	key->set_control(true);
	key->set_pressed(true);
	// The item with this key is in the submenu, so the search has to descend into it.
	EXPECT_TRUE(menu->activate_item_for_event(key));
	// Paths in circles end.
	submenu->add_submenu_item("back", "..");
	menu->add_submenu_item("again", ".");
	key->set_scancode(KEY_A);
	// No item has this key, so the search has to visit everything. It would go round forever
	// between the two menus if it entered one a second time.
	EXPECT_FALSE(menu->activate_item_for_event(key));
	const Silence silence;
	Reports reports;
	menu->set_item_submenu(1, "nobody");
	menu->popup();
	stage.press("ui_down");
	stage.press("ui_down");
	stage.press("ui_accept");
	EXPECT_TRUE(reports.has("Item subnode does not exist: nobody."));
}

TEST(PopupMenu, MayBeFreedByItsChoice) {
	const Silence silence;
	for (const char *moment : { "id_pressed:0", "index_pressed:0", "id_focused:0" }) {
		MenuStage stage;
		PopupMenu *submenu = stage.add_menu(stage.menu);
		submenu->add_item("a");
		submenu->popup();
		// From here on the keys go to the submenu, while the handler frees its parent and thereby
		// both of them.
		PopupMenu *menu = std::exchange(stage.menu, submenu);
		stage.log->on_signal = [&](const String &p_signal) {
			if (p_signal == moment) {
				memdelete(menu);
				stage.menu = nullptr;
			}
		};
		stage.press("ui_down");
		// When the focus signal was the chosen moment, the first key has already freed the menus,
		// and there is nothing left to press.
		if (stage.menu) {
			stage.press("ui_accept");
		}
		EXPECT_EQ(stage.menu, nullptr);
	}
}
