/*
 * Opens dialogs, presses their buttons and compares the signals in the order of their arrival;
 * other tests check sizes, the title bar and the frame. DialogStage::open() connects the log
 * before it shows the dialog, then draws a frame and flushes. Only after that do the buttons have
 * their places, which press() needs because it clicks at their centers.
 */
#include "scene/gui/popups/accept_dialog.h"
#include "scene/gui/text/line_edit.h"
#include "tests/reports.h"
#include "tests/scene/gui/drawn_control.h"
#include "tests/scene/gui/signal_log.h"

struct DialogStage : public ActionStage {
	SignalLog *log = add<SignalLog>();

	template <typename T>
	T *open() {
		T *dialog = add<T>();
		for (const char *signal : { "popup_hide", "confirmed" }) {
			log->listen(dialog, signal);
		}
		log->listen(dialog, "custom_action", true, "action");
		dialog->popup_centered(Size2(300, 150));
		Main::draw_frame();
		MessageQueue::get_singleton()->flush();
		return dialog;
	}
	void press(Control *p_button) { click(p_button->get_global_position() + p_button->get_size() / 2); }
};

TEST(AcceptDialog, Answers) {
	DialogStage stage;
	ConfirmationDialog *dialog = stage.open<ConfirmationDialog>();
	EXPECT_TRUE(dialog->get_ok()->has_focus());
	stage.press(dialog->get_ok());
	EXPECT_EQ(stage.log->take(), "popup_hide confirmed");
	// The list needs one common type, hence the casts. Either button hides the dialog without
	// confirming.
	for (Control *closing : { static_cast<Control *>(dialog->get_cancel()), static_cast<Control *>(dialog->get_close_button()) }) {
		dialog->popup();
		Main::draw_frame();
		stage.press(closing);
		EXPECT_EQ(stage.log->take(), "popup_hide");
	}

	// With this off, a text entered in the registered field confirms like OK but leaves the dialog
	// open.
	dialog->set_hide_on_ok(false);
	Button *custom = dialog->add_button("More", true, "more");
	LineEdit *field = stage.add<LineEdit>(dialog);
	dialog->register_text_enter(field);
	dialog->popup(Rect2(10, 30, 380, 200));
	Main::draw_frame();
	MessageQueue::get_singleton()->flush();
	stage.press(custom);
	field->emit_signal("text_entered", "a");
	EXPECT_EQ(stage.log->take(), "action:more confirmed");
	EXPECT_TRUE(dialog->is_visible());
	// The content fills what the buttons leave.
	const Rect2 content = field->get_rect();
	EXPECT_EQ(content.position, Point2(8, 8));
	EXPECT_EQ(content.size.x, 380 - 16);
	EXPECT_EQ(content.position.y + content.size.y + 8, custom->get_global_position().y - dialog->get_position().y);

	const Silence silence;
	// The dialog is deleted from within its own signal, once for each of the two that OK sends, so
	// what follows in its code must not touch it any more.
	for (const char *moment : { "popup_hide", "confirmed" }) {
		AcceptDialog *victim = stage.open<AcceptDialog>();
		stage.log->on_signal = [&](const String &p_signal) {
			if (p_signal == moment) {
				stage.log->on_signal = nullptr;
				memdelete(victim);
			}
		};
		victim->get_ok()->emit_signal("pressed");
		EXPECT_FALSE(stage.log->on_signal);
	}
}

TEST(AcceptDialog, OpensAsHighAsItsWrappedTextNeeds) {
	DialogStage stage;
	for (const bool has_minimum : { false, true }) {
		AcceptDialog *dialog = stage.add<AcceptDialog>();
		dialog->set_autowrap(true);
		dialog->set_text(String("a few words ").repeat(12));
		MessageQueue::get_singleton()->flush();
		has_minimum ? dialog->popup_centered_minsize(Size2(400, 150)) : dialog->popup_centered(Size2(400, 150));
		// Either way the height stays at 150, so the text has to be measured at the width of 400
		// and not at a narrower one from before.
		EXPECT_EQ(dialog->get_size(), Size2(400, 150));
	}
}

TEST(WindowDialog, HasATitleBarAboveIt) {
	DialogStage stage;
	WindowDialog *dialog = stage.add<WindowDialog>();
	dialog->set_size(Size2(100, 50));
	EXPECT_TRUE(dialog->has_point(Point2(5, -20)));
	EXPECT_FALSE(dialog->has_point(Point2(5, -21)));
	EXPECT_EQ(dialog->get_minimum_size().y, 1);
	dialog->popup();
	MessageQueue::get_singleton()->flush();
	// The title bar lies above the control's own rectangle, so the canvas item's bounds have to
	// reach 20 further up to include it.
	EXPECT_LE(VSG::canvas->canvas_item_owner.getornull(dialog->get_canvas_item())->get_rect().position.y, -20);
	dialog->set_resizable(true);
	EXPECT_TRUE(dialog->has_point(Point2(-4, -24)));
	// get_cursor_shape() is asked without a position, so a motion event has to tell the dialog
	// first where the pointer is.
	const auto get_cursor = [&](const Point2 &p_at) {
		const Ref<InputEventMouseMotion> motion(memnew(InputEventMouseMotion));
		motion->set_position(p_at);
		dialog->call("_gui_input", motion);
		return dialog->get_cursor_shape();
	};
	EXPECT_EQ(get_cursor(Point2(50, -22)), Control::CURSOR_VSIZE);
	EXPECT_EQ(get_cursor(Point2(50, -10)), Control::CURSOR_ARROW);
	EXPECT_EQ(get_cursor(Point2(101, 51)), Control::CURSOR_FDIAGSIZE);
	EXPECT_EQ(get_cursor(Point2(-1, 51)), Control::CURSOR_BDIAGSIZE);
	// The frame stays on the screen, too.
	dialog->popup(Rect2(0, 0, 1000, 1000));
	// The dialog is cut down to the 400 by 300 screen, with 8 left at either side and 24 above.
	// When the screen shrinks, it follows at once, without a flush.
	EXPECT_EQ(dialog->get_rect(), Rect2(8, 24, 400 - 16, 300 - 30));
	stage.tree->get_root()->set_size(Size2(200, 150));
	EXPECT_EQ(dialog->get_rect(), Rect2(8, 24, 200 - 16, 150 - 30));
}
