/*
 * Opens the popups of OptionButton and MenuButton with simulated clicks and checks what the
 * buttons show, emit and keep. Both tests work on a MenuButtonStage, whose press() performs a
 * whole click and then draws a frame, so that the next click can close the popup again. The signal
 * log is emptied by take(), so each check covers what happened since the one before.
 */
#include "core/input/keyboard.h"
#include "scene/gui/buttons/menu_button.h"
#include "scene/gui/buttons/option_button.h"
#include "tests/reports.h"
#include "tests/scene/gui/drawn_control.h"
#include "tests/scene/gui/signal_log.h"

struct MenuButtonStage : public ActionStage {
	SignalLog *log = add<SignalLog>();

	// Ends with a frame, before which a click closes nothing.
	void press(Control *p_button) {
		// Two pixels inside the corner, so that the click hits the button and not its edge.
		pointer = p_button->get_global_position() + Vector2(2, 2);
		button(BUTTON_LEFT, true);
		MessageQueue::get_singleton()->flush();
		button(BUTTON_LEFT, false);
		Main::draw_frame();
	}
};

TEST(OptionButton, ShowsTheChoice) {
	MenuButtonStage stage;
	OptionButton *button = stage.add<OptionButton>();
	stage.log->listen(button, "item_selected", true);
	EXPECT_EQ(button->get_selected(), -1);
	EXPECT_EQ(button->get_selected_id(), 0);
	button->set_text("Choose");
	// A button without items keeps a text of its own when it is copied; the missing choice must
	// not blank it.
	Node *early_copy = button->duplicate();
	EXPECT_EQ(Object::cast_to<OptionButton>(early_copy)->get_text(), "Choose");
	memdelete(early_copy);
	button->add_item("A", 10);
	button->add_item("B", 20);
	// The first item is chosen at once and replaces "Choose".
	EXPECT_EQ(button->get_text(), "A");
	button->set_position(Vector2(10, 20));
	button->set_size(Size2(120, 30));
	// The second round picks B again: the popup closes as before, but no signal comes because the
	// choice is the same.
	for (const bool is_new : { true, false }) {
		stage.press(button);
		EXPECT_TRUE(button->is_pressed());
		// The popup hangs from the lower edge, at 20 + 30 = 50, and is at least as wide as the
		// button.
		EXPECT_EQ(button->get_popup()->get_position(), Point2(10, 50));
		EXPECT_GE(button->get_popup()->get_size().x, 120);
		button->get_popup()->activate_item(1);
		EXPECT_FALSE(button->is_pressed());
		EXPECT_EQ(stage.log->take(), is_new ? "item_selected:1" : "");
	}
	EXPECT_EQ(button->get_text(), "B");
	// The click that closes it doesn't open it again.
	stage.press(button);
	stage.press(button);
	EXPECT_FALSE(button->get_popup()->is_visible());

	const Array items = button->get("items");
	// The array is flat, with five entries for each of the two items.
	EXPECT_EQ(items.size(), 10);
	OptionButton *copy = stage.add<OptionButton>();
	copy->set("items", items);
	// Set after the items, since the number has to refer to one of them.
	copy->set("selected", 1);
	EXPECT_EQ(copy->get_selected_id(), 20);
	copy->set_item_text(1, "C");
	EXPECT_EQ(copy->get_text(), "C");
	copy->remove_item(0);
	// Removing an item doesn't move the choice, so 1 points past the only item left until D is
	// added.
	EXPECT_EQ(copy->get_selected(), 1);
	// Another item has this number now.
	copy->add_item("D");
	// The number is the same as before, yet the text has to be read anew.
	copy->select(1);
	EXPECT_EQ(copy->get_text(), "D");
	copy->clear();
	EXPECT_EQ(copy->get_selected(), -1);
	EXPECT_EQ(stage.log->take(), "");
	const Silence silence;
	Reports reports;
	button->select(5);
	EXPECT_TRUE(reports.has("popup->get_item_count()"));
	// Scripts can reach it.
	memdelete(button->get_popup());
	EXPECT_EQ(button->get_item_count(), 0);
	stage.press(button);
}

TEST(MenuButton, OpensAndSwitches) {
	MenuButtonStage stage;
	Control *bar = stage.add<Control>();
	MenuButton *buttons[2];
	for (int i = 0; i < 2; ++i) {
		buttons[i] = stage.add<MenuButton>(bar);
		buttons[i]->set_position(Vector2(10 + i * 100, 5));
		buttons[i]->set_size(Size2(100, 30));
		// The id of -1 asks for a default, which is the index: the signal below reports 0.
		buttons[i]->get_popup()->add_item("Save", -1, uint32_t(KEY_MASK_CTRL) | KEY_S);
	}
	stage.log->listen(buttons[0], "about_to_show", false, "button");
	stage.log->listen(buttons[0]->get_popup(), "about_to_show", false, "menu");
	stage.log->listen(buttons[0]->get_popup(), "id_pressed", true);
	stage.press(buttons[0]);
	EXPECT_EQ(stage.log->take(), "button menu");
	EXPECT_EQ(buttons[0]->get_popup()->get_position(), Point2(10, 35));
	EXPECT_TRUE(buttons[0]->is_pressed());
	stage.press(buttons[0]);
	EXPECT_FALSE(buttons[0]->is_pressed());
	stage.press(buttons[0]);
	stage.log->take();
	// The second button covers 110 to 210. While one menu is open, passing over a neighbour
	// switches to it without a click.
	stage.move(Vector2(120, 10));
	EXPECT_FALSE(buttons[0]->is_pressed());
	EXPECT_TRUE(buttons[1]->is_pressed() && buttons[1]->get_popup()->is_visible());
	buttons[1]->hide();
	EXPECT_FALSE(buttons[1]->get_popup()->is_visible());

	const Ref<InputEventKey> key(memnew(InputEventKey));
	key->set_scancode(KEY_S);
	key->set_control(true);
	key->set_pressed(true);
	// The popup is closed here; the button passes the shortcut on to it.
	buttons[0]->call("_unhandled_key_input", key);
	EXPECT_EQ(stage.log->take(), "id_pressed:0");
	key->set_echo(true);
	buttons[0]->call("_unhandled_key_input", key);
	key->set_echo(false);
	buttons[0]->set_disable_shortcuts(true);
	buttons[0]->call("_unhandled_key_input", key);
	// One check for two keys: neither an echo nor a key with shortcuts disabled may press the
	// item.
	EXPECT_EQ(stage.log->take(), "");
}
