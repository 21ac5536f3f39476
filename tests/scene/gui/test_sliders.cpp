/*
 * Drives sliders and scroll bars with pointer, wheel and action events and compares the values
 * they end at. Sizes are chosen so that the grabber's way is 100 pixels for a range of 100, which
 * makes one pixel one unit. Most checks read the value right after the event, while smooth
 * scrolling needs physics steps in between. The last tests let a signal free the bar's owner in
 * the middle of its work and look it up by its id, as the pointer no longer holds.
 */
#include "scene/gui/controls/scroll_bar.h"
#include "scene/gui/controls/slider.h"
#include "scene/gui/lists/item_list.h"
#include "scene/gui/text/rich_text_label.h"
#include "scene/gui/text/text_edit.h"
#include "scene/gui/tree/tree.h"
#include "tests/reports.h"
#include "tests/scene/gui/drawn_control.h"

// The event is pressed, and tests hand it straight to the bar's input method, so the bar needs no
// focus.
static Ref<InputEvent> make_action(const char *p_action) {
	const Ref<InputEventAction> event(memnew(InputEventAction));
	event->set_action(p_action);
	event->set_pressed(true);
	return event;
}

// Grabbers of 10 x 10.
static void add_grabbers(Slider *p_slider) {
	// All states share one size, so the grabber's way stays the same when it is highlighted or
	// disabled.
	for (const char *name : { "grabber", "grabber_highlight", "grabber_disabled" }) {
		p_slider->add_icon_override(name, make_picture(10, 10));
	}
}

TEST(Slider, FollowsThePointer) {
	ActionStage stage;
	HSlider *slider = stage.add<HSlider>();
	add_grabbers(slider);
	slider->set_size(Size2(110, 10));
	// The grabber's middle goes to the pointer: 55 less half of 10 is 50.
	stage.pointer = Vector2(55, 5);
	stage.button(BUTTON_LEFT, true);
	EXPECT_EQ(slider->get_value(), 50);
	// A drag goes on outside the slider; only the x of 75 counts and gives 70.
	stage.move(Vector2(75, 100));
	EXPECT_EQ(slider->get_value(), 70);
	// What no longer is editable has to let go all the same.
	slider->set_editable(false);
	// If this release were ignored, the move below would still drag and give 25.
	stage.button(BUTTON_LEFT, false);
	slider->set_editable(true);
	stage.move(Vector2(30, 5));
	EXPECT_EQ(slider->get_value(), 70);
	stage.click(Vector2(30, 5), BUTTON_WHEEL_UP);
	EXPECT_EQ(slider->get_value(), 71);
	slider->set_scrollable(false);
	stage.click(Vector2(30, 5), BUTTON_WHEEL_DOWN);
	EXPECT_EQ(slider->get_value(), 71);

	// Nowhere to go.
	slider->set_custom_minimum_size(Size2());
	// A grabber as long as the slider leaves a way of 0 to divide by, so the value must stay.
	slider->add_icon_override("grabber_highlight", make_picture(110, 10));
	stage.click(Vector2(55, 5));
	EXPECT_EQ(slider->get_value(), 71);

	VSlider *upright = stage.add<VSlider>();
	add_grabbers(upright);
	upright->set_position(Vector2(200, 0));
	upright->set_size(Size2(10, 110));
	// An upright slider has its maximum at the top: 25 - 5 = 20 down from it gives 80.
	stage.click(Vector2(205, 25));
	EXPECT_EQ(upright->get_value(), 80);
}

TEST(Slider, DrawsTicks) {
	ActionStage stage;
	HSlider *slider = stage.add<HSlider>();
	add_grabbers(slider);
	slider->add_icon_override("tick", make_picture(2, 4));
	slider->add_stylebox_override("slider", make_box(2));
	slider->set_size(Size2(110, 12));
	slider->set_value(25);
	slider->set_ticks(5);
	// Lists the places in the order of drawing, so the text also tells what lies on top.
	const auto get_places = [&] {
		std::string places;
		for (const DrawnRect &rect : get_drawn<DrawnRect>(slider)) {
			places += std::to_string(int(rect.rect.position.x)) + "," + std::to_string(int(rect.rect.position.y)) + " ";
		}
		return places;
	};
	// The grabber lies over them.
	EXPECT_EQ(get_places(), "29,4 54,4 79,4 25,1 ");
	slider->set_ticks_on_borders(true);
	EXPECT_EQ(get_places(), "4,4 29,4 54,4 79,4 104,4 25,1 ");
	slider->set_ticks(1);
	EXPECT_EQ(get_places(), "25,1 ");
}

// Between its buttons the bar has 120 - 20 = 100 for its range. At 40 the grabber covers 50 to 70,
// which the places in the tests rely on. The panel serves as a parent that the bar can be taken
// from or freed with.
struct ScrollStage : public ActionStage {
	VScrollBar *bar = nullptr;

	// Buttons of 10, and a grabber that is as long as its page.
	ScrollStage() {
		Control *panel = add<Control>();
		bar = add<VScrollBar>(panel);
		for (const char *name : { "decrement", "increment", "decrement_highlight", "increment_highlight" }) {
			bar->add_icon_override(name, make_picture(10, 10));
		}
		for (const char *name : { "grabber", "grabber_highlight", "grabber_pressed", "scroll", "scroll_focus" }) {
			bar->add_stylebox_override(name, make_box(0));
		}
		bar->set_size(Size2(10, 120));
		bar->set_page(20);
		bar->set_value(40);
	}
};

TEST(ScrollBar, ScrollsByItsParts) {
	ScrollStage stage;
	VScrollBar *bar = stage.bar;
	// Places 5 and 115 are the buttons, 20 and 100 the track on either side of the grabber, and 55
	// the grabber itself. A custom step of 5 sets what a button moves, and 0 moves nothing. The
	// track moves by the page of 20, the wheel by 5.
	const struct {
		float custom_step;
		int place, button;
		double value;
	} cases[] = {
		{ 5, 5, BUTTON_LEFT, 35 },
		{ 5, 115, BUTTON_LEFT, 45 },
		{ 0, 5, BUTTON_LEFT, 40 },
		{ -1, 5, BUTTON_LEFT, 40 },
		{ -1, 20, BUTTON_LEFT, 20 },
		{ -1, 100, BUTTON_LEFT, 60 },
		{ -1, 55, BUTTON_LEFT, 40 },
		{ -1, 55, BUTTON_WHEEL_DOWN, 45 },
		{ -1, 55, BUTTON_WHEEL_UP, 35 },
	};
	for (const auto &[custom_step, place, button, value] : cases) {
		// Each case starts from 40 again, so none depends on the one before.
		bar->set_value(40);
		bar->set_custom_step(custom_step);
		stage.click(Vector2(5, place), button);
		EXPECT_EQ(bar->get_value(), value) << place;
	}
	bar->set_value(40);
	stage.pointer = Vector2(5, 55);
	stage.button(BUTTON_LEFT, true);
	// 15 pixels down add 15. Further on, the value stops at the range less the page, 100 - 20 =
	// 80.
	stage.move(Vector2(5, 70));
	EXPECT_FLOAT_EQ(bar->get_value(), 55);
	stage.move(Vector2(5, 500));
	EXPECT_EQ(bar->get_value(), 80);
	// Out of the tree it hears of no release.
	Node *parent = bar->get_parent();
	// The release has to come while the bar is out, so that its drag must end by leaving the tree.
	// Otherwise the move to 30 would scroll it.
	parent->remove_child(bar);
	stage.button(BUTTON_LEFT, false);
	parent->add_child(bar);
	stage.move(Vector2(5, 30));
	EXPECT_EQ(bar->get_value(), 80);

	bar->set_custom_step(3);
	const struct {
		const char *action;
		double value;
	} keys[] = { { "ui_up", 37 }, { "ui_down", 43 }, { "ui_left", 40 }, { "ui_home", 0 }, { "ui_end", 80 } };
	for (const auto &[action, value] : keys) {
		bar->set_value(40);
		bar->call("_gui_input", make_action(action));
		EXPECT_EQ(bar->get_value(), value) << action;
	}
}

TEST(ScrollBar, MovesSmoothly) {
	ScrollStage stage;
	VScrollBar *bar = stage.bar;
	bar->set_smooth_scrolling(true);
	// The second click adds its page to the target, not to the value that is still 40: 40 + 20 +
	// 20 = 80.
	stage.click(Vector2(5, 100));
	stage.click(Vector2(5, 100));
	EXPECT_EQ(bar->get_value(), 40);
	// It moves 500 units a second in steps of a sixtieth, so five steps cover the 40. The ten
	// below leave some to spare, and it must stop on 80 exactly and end its processing.
	stage.step();
	EXPECT_NEAR(bar->get_value(), 40 + 500 / 60.0, 1e-4);
	for (int i = 0; i < 10; ++i) {
		stage.step();
	}
	EXPECT_EQ(bar->get_value(), 80);
	EXPECT_FALSE(bar->is_physics_processing_internal());
	// Its owner may go while it tells that it is worked.
	bar->connect("scrolling", bar->get_parent(), "free");
	const ObjectID id = bar->get_instance_id();
	const Silence silence;
	stage.click(Vector2(5, 20));
	EXPECT_EQ(ObjectDB::get_instance(id), nullptr);
}

// Controls place their bars when they draw.
TEST(ScrollBar, FreesWhoPlacesIt) {
	const Silence silence;
	// Puts the control under a holder of its own, then lets the bar's signal free that holder and
	// with it the control and the bar. The size is set last, so the flush has to place the bars
	// anew.
	const auto test = [](GUIStage &p_stage, Control *p_control, const char *p_signal) {
		SCOPED_TRACE(std::string(p_control->get_class().utf8().get_data()) + " " + p_signal);
		Control *holder = p_stage.add<Control>();
		holder->add_child(p_control);
		for (int i = 0; i < p_control->get_child_count(); ++i) {
			if (ScrollBar *bar = Object::cast_to<ScrollBar>(p_control->get_child(i))) {
				bar->connect(p_signal, holder, "free");
			}
		}
		const ObjectID id = p_control->get_instance_id();
		p_control->set_size(Size2(300, 200));
		MessageQueue::get_singleton()->flush();
		EXPECT_EQ(ObjectDB::get_instance(id), nullptr);
	};
	for (const char *signal : { "resized", "changed", "visibility_changed" }) {
		ActionStage stage;
		ItemList *list = memnew(ItemList);
		Tree *tree = memnew(Tree);
		TextEdit *edit = memnew(TextEdit);
		RichTextLabel *label = memnew(RichTextLabel);
		tree->create_item();
		// 99 rows don't fit into a height of 200, so each control needs its vertical bar.
		for (int i = 0; i < 99; ++i) {
			list->add_item("item");
			tree->create_item();
			edit->insert_text_at_cursor("line\n");
			label->add_text("line\n");
		}
		test(stage, list, signal);
		test(stage, tree, signal);
		test(stage, edit, signal);
		test(stage, label, signal);
	}
}
