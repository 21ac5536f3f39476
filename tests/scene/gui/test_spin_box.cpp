/*
 * Checks how a spin box turns typed text into a value and the value back into text, and how its
 * arrows and the wheel change it. Typed text goes into the inner field and counts once it is
 * applied, by call, by enter or by a step. The value is then limited and written back to the
 * field, so tests compare both sides.
 */
#include "scene/gui/text/spin_box.h"
#include "tests/scene/gui/drawn_control.h"
#include "tests/scene/gui/signal_log.h"
#include "tests/scene/gui/typed_key.h"

TEST(SpinBox, WorksOutWhatIsTyped) {
	ActionStage stage;
	SpinBox *box = stage.add<SpinBox>();
	LineEdit *field = box->get_line_edit();
	EXPECT_EQ(field->get_text(), "0");
	box->set_prefix("$");
	box->set_suffix("each");
	const struct {
		const char *typed, *shown;
		double value;
	} cases[] = {
		{ "2*3", "$ 6 each", 6 },
		{ "$ 7 each", "$ 7 each", 7 },
		{ "500", "$ 100 each", 100 },
		{ "2 +", "2 +", 100 },
		{ "1.0/0.0", "$ 100 each", 100 },
		{ "null", "$ 100 each", 100 },
	};
	for (const auto &[typed, shown, value] : cases) {
		field->set_text(typed);
		box->apply();
		EXPECT_EQ(field->get_text(), shown) << typed;
		EXPECT_EQ(box->get_value(), value) << typed;
	}
	box->set_prefix("");
	box->set_suffix("");
	const struct {
		double step, value;
		const char *shown;
	} steps[] = { { 0.05, 2.5, "2.5" }, { 0.25, 0.75, "0.75" }, { 0.125, 0.375, "0.375" }, { 0.1f, 0.3, "0.3" }, { 1.0 / 3, 1, "1" },
		{ 1.0 / 3, 0.3, "0.33333333" }, { 0, 1.1, "1.1" } };
	for (const auto &[step, value, shown] : steps) {
		box->set_step(step);
		box->set_value(value);
		EXPECT_EQ(field->get_text(), shown) << step;
	}
}

TEST(SpinBox, HasItsValueWhenEnterIsTold) {
	ActionStage stage;
	SignalLog *log = stage.add<SignalLog>();
	SpinBox *box = stage.add<SpinBox>();
	LineEdit *field = box->get_line_edit();
	// The box must apply the text before this listener runs, so that it reads 5, and must not
	// write over the 1 that the listener sets. The signal still carries the text as typed.
	log->listen(field, "text_entered", true);
	double told = 0;
	log->on_signal = [&](const String &) {
		told = box->get_value();
		box->set_value(1);
	};
	field->grab_focus();
	field->set_text("2+3");
	stage.gui()._gui_input_event(make_key("enter"));
	MessageQueue::get_singleton()->flush();
	EXPECT_EQ(log->take(), "text_entered:2+3");
	EXPECT_EQ(told, 5);
	EXPECT_EQ(field->get_text(), "1");
}

TEST(SpinBox, StepsByItsArrows) {
	ActionStage stage;
	SpinBox *box = stage.add<SpinBox>();
	box->add_icon_override("updown", make_picture(16, 16));
	box->set_size(Size2(200, 40));
	MessageQueue::get_singleton()->flush();
	// The icon takes 16 of the 200, so the arrows lie right of 184.
	EXPECT_EQ(box->get_line_edit()->get_size().x, 184);
	stage.click(Vector2(190, 5));
	EXPECT_EQ(box->get_value(), 1);
	// A step first applies what is typed: 50 becomes 51, and below 2 becomes 1.
	box->get_line_edit()->set_text("50");
	stage.click(Vector2(190, 5));
	EXPECT_EQ(box->get_value(), 51);
	box->get_line_edit()->set_text("2");
	stage.click(Vector2(190, 5), BUTTON_WHEEL_DOWN);
	EXPECT_EQ(box->get_value(), 1);
	// Half of the height of 40 is 20, and that row already belongs to the lower arrow.
	stage.click(Vector2(190, 20));
	EXPECT_EQ(box->get_value(), 0);
	// The right button goes all the way to the limit.
	stage.click(Vector2(190, 5), BUTTON_RIGHT);
	EXPECT_EQ(box->get_value(), 100);
	stage.click(Vector2(190, 5), BUTTON_WHEEL_DOWN);
	EXPECT_EQ(box->get_value(), 99);
	// The wheel counts only while the field has the focus.
	box->get_line_edit()->release_focus();
	stage.click(Vector2(190, 5), BUTTON_WHEEL_DOWN);
	EXPECT_EQ(box->get_value(), 99);
	box->set_editable(false);
	stage.click(Vector2(190, 5), BUTTON_RIGHT);
	stage.click(Vector2(190, 30));
	EXPECT_EQ(box->get_value(), 99);
	// Scripts can reach them.
	memdelete(box->get_line_edit());
	box->set_value(5);
	box->apply();
	stage.click(Vector2(190, 30));
}
