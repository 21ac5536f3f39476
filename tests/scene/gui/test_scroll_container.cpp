/*
 * Checks how a scroll container decides on its bars, lays out its content and moves it by call,
 * wheel or focus. The stage fixes a view of 100 x 100 with bars 10 thick, so the expected numbers
 * can be worked out by hand. Tests change a size or a setting, let the queued layout run through
 * settle() or an idle frame, and then read bars, positions and scroll values. Reading a size
 * without that wait could give the layout from before the change.
 */
#include "core/engine/os.h"
#include "scene/gui/containers/margin_container.h"
#include "scene/gui/containers/scroll_container.h"
#include "scene/gui/controls/scroll_bar.h"
#include "scene/gui/text/rich_text_label.h"
#include "tests/reports.h"
#include "tests/scene/gui/drawn_control.h"

struct ScrollContainerStage : public ActionStage {
	ScrollContainer *scroll = add<ScrollContainer>();
	Control *content = nullptr;

	// With bars that are 10 thick.
	ScrollContainerStage() {
		// The icons give the bars their thickness; the empty boxes below keep margins from adding
		// to it.
		for (const char *name : { "decrement", "increment" }) {
			scroll->get_h_scrollbar()->add_icon_override(name, make_picture(10, 10));
			scroll->get_v_scrollbar()->add_icon_override(name, make_picture(10, 10));
		}
		for (const char *name : { "scroll", "grabber" }) {
			scroll->get_h_scrollbar()->add_stylebox_override(name, make_box(0));
			scroll->get_v_scrollbar()->add_stylebox_override(name, make_box(0));
		}
		scroll->add_stylebox_override("bg", make_box(0));
		scroll->set_size(Size2(100, 100));
		content = add<Control>(scroll);
		// The width follows the room that is left, so a vertical bar shows up as a content width
		// of 90.
		content->set_h_size_flags(Control::SIZE_EXPAND_FILL);
	}
	// Layouts and drawings follow each other until nothing changes.
	void settle() {
		// One pass can queue another, since a bar that appears changes the content's room. The
		// fixed count ends the wait even if the layout keeps changing.
		for (int i = 0; i < 4; ++i) {
			MessageQueue::get_singleton()->flush();
		}
	}
	void set_content_size(const Size2 &p_size) {
		content->set_custom_minimum_size(p_size);
		settle();
	}
	// Gives "", "h", "v" or "hv". Both bars must still exist, so this can't be called once one of
	// them is deleted.
	std::string get_bars() const {
		return std::string(scroll->get_h_scrollbar()->is_visible() ? "h" : "") + (scroll->get_v_scrollbar()->is_visible() ? "v" : "");
	}
};

TEST(ScrollContainer, ShowsTheBarsThatItNeeds) {
	ScrollContainerStage stage;
	// A content of exactly the view's size needs no bar.
	stage.set_content_size(Size2(100, 100));
	EXPECT_EQ(stage.get_bars(), "");
	stage.set_content_size(Size2(50, 300));
	EXPECT_EQ(stage.get_bars(), "v");
	EXPECT_EQ(stage.content->get_rect(), Rect2(0, 0, 90, 300));
	// Each bar takes 10 from the other axis, so the page is 100 - 10 = 90 and the vertical bar
	// ends above the corner.
	stage.set_content_size(Size2(200, 300));
	EXPECT_EQ(stage.get_bars(), "hv");
	EXPECT_EQ(stage.scroll->get_v_scrollbar()->get_page(), 90);
	EXPECT_EQ(stage.scroll->get_v_scrollbar()->get_rect(), Rect2(90, 0, 10, 90));

	// The value stops at the content's height less the page: 300 - 90 = 210.
	stage.scroll->set_v_scroll(1000);
	stage.settle();
	EXPECT_EQ(stage.scroll->get_v_scroll(), 210);
	EXPECT_EQ(stage.content->get_position(), Point2(0, -210));
	// Content that can't scroll sideways has to fit: its 200 and the bar's 10 make a minimum width
	// of 210. The height still scrolls and asks for nothing.
	stage.scroll->set_enable_h_scroll(false);
	stage.settle();
	EXPECT_EQ(stage.get_bars(), "v");
	EXPECT_EQ(stage.scroll->get_minimum_size(), Size2(210, 0));

	// An axis whose bar is gone stays where it is.
	memdelete(stage.scroll->get_v_scrollbar());
	stage.settle();
	EXPECT_EQ(stage.scroll->get_v_scrollbar(), nullptr);
	EXPECT_EQ(stage.content->get_position(), Point2());
	stage.click(Vector2(50, 50), BUTTON_WHEEL_DOWN);
	EXPECT_EQ(stage.scroll->get_v_scroll(), 0);
}

// Beside a bar it would need more rows than fit.
TEST(ScrollContainer, GivesTextItsWholeWidth) {
	// Three rows in 60 make 20 each. At a width of 90 each line would break in two, and six rows
	// need 120 of the 100 there are, so a bar once shown would justify itself. The box puts the
	// same text one level deeper, where its height must pass through another container.
	for (const bool is_in_a_box : { false, true }) {
		ScrollContainerStage stage;
		RichTextLabel *text = memnew(RichTextLabel);
		text->add_font_override("normal_font", Ref<Font>(memnew(BlockFont)));
		text->add_stylebox_override("normal", make_box(0));
		text->add_constant_override("line_separation", 0);
		text->set_h_size_flags(Control::SIZE_EXPAND_FILL);
		text->set_fit_content_height(true);
		text->set_text("1234 67890\n1234 67890\n1234 67890");
		if (is_in_a_box) {
			MarginContainer *box = memnew(MarginContainer);
			box->set_h_size_flags(Control::SIZE_EXPAND_FILL);
			box->add_child(text);
			stage.scroll->add_child(box);
		} else {
			stage.scroll->add_child(text);
		}
		stage.settle();
		EXPECT_EQ(stage.get_bars(), "") << is_in_a_box;
		EXPECT_EQ(text->get_size(), Size2(100, 60)) << is_in_a_box;
	}
}

// The center container gives its child no more than its minimum size, which here comes from the
// bars alone. Content of 5 x 5 would fit into 10 x 10 without them, but hiding them would take
// that room away and call for them again. They go when the content has no size.
TEST(ScrollContainer, KeepsBarsThatMakeItsRoom) {
	ScrollContainerStage stage;
	CenterContainer *center = stage.add<CenterContainer>();
	stage.scroll->get_parent()->remove_child(stage.scroll);
	center->add_child(stage.scroll);
	stage.set_content_size(Size2(5, 5));
	EXPECT_EQ(stage.get_bars(), "hv");
	EXPECT_EQ(stage.scroll->get_size(), Size2(10, 10));
	stage.set_content_size(Size2());
	EXPECT_EQ(stage.get_bars(), "");
	EXPECT_EQ(stage.scroll->get_size(), Size2());
}

TEST(ScrollContainer, FollowsWheelAndFocus) {
	ScrollContainerStage stage;
	stage.set_content_size(Size2(200, 300));
	stage.scroll->get_v_scrollbar()->set_step(0);
	// The content covers the pointer, so it must let the wheel through to the container.
	stage.content->set_mouse_filter(Control::MOUSE_FILTER_IGNORE);
	// A notch moves by an eighth of the page, 90 / 8 = 11.25, which get_v_scroll() later gives as
	// 11.
	stage.click(Vector2(50, 50), BUTTON_WHEEL_DOWN);
	EXPECT_EQ(stage.scroll->get_v_scrollbar()->get_value(), 90 / 8.0);
	stage.click(Vector2(50, 50), BUTTON_WHEEL_RIGHT);
	EXPECT_EQ(stage.scroll->get_h_scrollbar()->get_value(), 90 / 8.0);

	Control *field = stage.add<Control>(stage.content);
	field->set_position(Vector2(0, 200));
	field->set_size(Size2(20, 20));
	field->set_focus_mode(Control::FOCUS_ALL);
	field->grab_focus();
	EXPECT_EQ(stage.scroll->get_v_scroll(), 11);
	// Focus has to be let go first, or grabbing it again would be no change to follow.
	field->release_focus();
	stage.scroll->set_follow_focus(true);
	stage.settle();
	// The field ends at 220, so a page of 90 has to start near 130 to show it. It also begins left
	// of the view, which brings the horizontal scroll back to 0.
	field->grab_focus();
	stage.settle();
	EXPECT_EQ(stage.scroll->get_v_scroll(), 129);
	EXPECT_EQ(stage.scroll->get_h_scroll(), 0);
}

TEST(ScrollContainer, OpensAtWhatHasTheFocus) {
	ScrollContainerStage stage;
	stage.scroll->set_follow_focus(true);
	stage.scroll->hide();
	stage.content->set_custom_minimum_size(Size2(50, 300));
	const auto add_field = [&](float p_y) {
		Control *field = stage.add<Control>(stage.content);
		field->set_position(Vector2(0, p_y));
		field->set_size(Size2(20, 20));
		field->set_focus_mode(Control::FOCUS_ALL);
		return field;
	};
	// Showing and focusing happen before the layout knows the content's height, so the scroll must
	// wait for it: 200 + 20 - 100 = 120.
	stage.scroll->show();
	add_field(200)->grab_focus();
	stage.tree->idle(0);
	EXPECT_EQ(stage.scroll->get_v_scroll(), 120);

	// The distance counts in the container's own units, whatever its scale: 280 + 20 - 100 = 200.
	stage.scroll->set_scale(Size2(0.5, 0.5));
	add_field(280)->grab_focus();
	EXPECT_EQ(stage.scroll->get_v_scroll(), 200);
	// What is set afterwards counts.
	add_field(250)->grab_focus();
	stage.scroll->set_v_scroll(0);
	stage.tree->idle(0);
	EXPECT_EQ(stage.scroll->get_v_scroll(), 0);
	// Popups stay where they are.
	Control *popup = add_field(250);
	popup->set_as_toplevel(true);
	popup->grab_focus();
	stage.tree->idle(0);
	EXPECT_EQ(stage.scroll->get_v_scroll(), 0);
}
