/*
 * Tests Range and ProgressBar by the numbers they keep, and BaseButton by the signals it sends.
 * The buttons of a ButtonStage write into one common string, so the order of entries is checked
 * across buttons as well, and take() reads and empties it between steps. Mouse events enter
 * through the stage and have to find the button under the pointer, while shortcut keys are handed
 * straight to _unhandled_input. Ranges and buttons are reused from step to step and keep their
 * state, so the steps and the rows of the tables can't be reordered freely.
 */
#include "core/input/input_map.h"
#include "core/input/keyboard.h"
#include "scene/gui/controls/base_button.h"
#include "scene/gui/controls/progress_bar.h"
#include "scene/gui/popups/popup.h"
#include "scene/gui/short_cut.h"
#include "scene/scenes/packed_scene.h"
#include "tests/reports.h"
#include "tests/scene/gui/drawn_control.h"

TEST(Range, KeepsItsValueWithinBounds) {
	GUIStage stage;
	Range *range = stage.add<ProgressBar>();
	const struct {
		double min, max, step, page, value;
		double kept;
	} cases[] = {
		{ 0, 100, 0.1, 0, 0.25, 0.30000000000000004 },
		{ 0, 100, 0, 0, 0.25, 0.25 },
		{ -10, 100, 1, 0, -2.5, -3 },
		{ 0, 100, 1, 20, 99, 80 },
		{ 10, 5, 1, 0, 7, 10 },
	};
	// Ties are rounded away from zero, and steps count from zero, not from the minimum: -2.5
	// becomes -3, where counting from -10 would give -2. In the same way 0.25 / 0.1 = 2.5 becomes
	// 3 steps, and 3 * 0.1 isn't quite 0.3 in binary. A page of 20 leaves 100 - 20 = 80 as the
	// highest value, and a maximum below the minimum gives way to it.
	for (const auto &[min, max, step, page, value, kept] : cases) {
		range->set_min(min);
		range->set_max(max);
		range->set_step(step);
		range->set_page(page);
		range->set_value(value);
		EXPECT_EQ(range->get_value(), kept) << value;
	}

	const struct {
		double min, max, value;
		bool exponential;
		double ratio;
	} ratios[] = {
		{ 0, 100, 25, false, 0.25 },
		{ 5, 5, 5, false, 1 },
		{ 1, 16, 4, true, 0.5 },
		{ 0, 16, 1, true, 0 },
		// No logarithms to go by.
		{ 0, 1, 0.5, true, 0.5 },
		{ 0, 0.5, 0.1, true, 0.2 },
		{ -4, 4, 0, true, 0.5 },
		{ 0, 0, 0, true, 1 },
	};
	range->set_page(0);
	// The last case left a step of 1, which would round values like 0.5 away before a ratio could
	// be taken.
	range->set_step(0);
	for (const auto &[min, max, value, exponential, ratio] : ratios) {
		range->set_exp_ratio(exponential);
		range->set_min(min);
		range->set_max(max);
		range->set_value(value);
		EXPECT_NEAR(range->get_as_ratio(), ratio, 1e-6) << min << " " << max;
		// The way back has to give the same value. From 1 to 16, the value 4 is half of the
		// exponents. With a minimum of 0 they start at 0, so a ratio of 0 leads to 1 and not to 0.
		range->set_as_ratio(ratio);
		EXPECT_DOUBLE_EQ(range->get_value(), value) << min << " " << max;
	}

	range->set_max(100);
	// Has to come before the value, or 150 would be cut to the maximum of 100. The copy must keep
	// that order too, or it would lose the 50.
	range->set_allow_greater(true);
	range->set_value(150);
	Node *copy = range->duplicate();
	EXPECT_EQ(Object::cast_to<Range>(copy)->get_value(), 150);
	memdelete(copy);
	// The maximum is now below the minimum, and both values lie above it. Packing and instancing
	// must not push them back into bounds.
	range->set_max(-5);
	for (const int value : { 0, 3 }) {
		range->set_value(value);
		const Ref<PackedScene> scene(memnew(PackedScene));
		scene->pack(range);
		copy = scene->instance();
		EXPECT_EQ(Object::cast_to<Range>(copy)->get_value(), value);
		memdelete(copy);
	}
	range->set_value(NAN);
	EXPECT_EQ(range->get_as_ratio(), 0);

	// Two that follow each other come to rest with any value.
	Range *follower = stage.add<Range>();
	range->connect("value_changed", follower, "set_value");
	follower->connect("value_changed", range, "set_value");
	range->set_value(7);
	// NaN differs from itself, so a plain comparison would see a change each time, and the two
	// would call each other without end.
	range->set_value(NAN);
	EXPECT_TRUE(Math::is_nan(follower->get_value()));
}

TEST(ProgressBar, TellsPercentages) {
	GUIStage stage;
	ProgressBar *bar = stage.add<ProgressBar>();
	const Ref<BlockFont> font(memnew(BlockFont));
	bar->add_font_override("font", font);
	bar->set_size(Size2(100, 20));
	bar->set_step(0);
	for (const float max : { 1.0f, 100.0f }) {
		bar->set_max(max);
		for (int percent = 0; percent <= 100; ++percent) {
			// Some of these floats fall just short of their percentage: 29 / 100 is stored as
			// about 0.28999999, which would show as 28% if it were simply cut off.
			bar->set_value(max * percent / 100);
			get_drawn<DrawnRect>(bar);
			// Emptied with each check, so that the next text doesn't follow on this one.
			EXPECT_EQ(std::exchange(font->drawn, ""), std::to_string(percent) + "%");
		}
	}
	// The tolerance for small errors must not turn into rounding up: the bar isn't full yet.
	bar->set_value(99.9);
	get_drawn<DrawnRect>(bar);
	EXPECT_EQ(font->drawn, "99%");
	// Letters between two pixels would lose some of theirs.
	bar->set_size(Size2(100, 23));
	font->char_count = 0;
	get_drawn<DrawnRect>(bar);
	// Centring leaves (23 - 20) / 2 = 1.5 above the text, and the baseline is 15 further down. The
	// 16.5 has to become a whole pixel.
	EXPECT_EQ(font->pen.y, 16);
}

// Counts how often the hook runs, which the value alone doesn't tell.
class ToldRange : public Range {
	void _value_changed(double) override { ++changes; }

public:
	int changes = 0;
};

TEST(Range, SharesItsValue) {
	GUIStage stage;
	ToldRange *a = stage.add<ToldRange>();
	ToldRange *b = stage.add<ToldRange>();
	// Stays outside the tree on purpose, and so has to be freed by hand at the end.
	ToldRange *outside = memnew(ToldRange);
	a->share(b);
	a->share(outside);
	a->changes = b->changes = outside->changes = 0;
	b->set_value(7);
	b->set_value(7);
	EXPECT_EQ(a->get_value(), 7);
	EXPECT_EQ(outside->get_value(), 7);
	// The second 7 changes nothing, so a and b have each been told once.
	EXPECT_EQ(a->changes + b->changes, 2);
	// Who is not in the tree hears nothing.
	EXPECT_EQ(outside->changes, 0);
	// Takes the value along into a separate copy. From here on b no longer moves the others.
	b->unshare();
	b->set_value(8);
	EXPECT_EQ(a->get_value(), 7);
	// What is shared belongs to no single range: it has to last as long as one of them still uses
	// it.
	memdelete(a);
	EXPECT_EQ(outside->get_value(), 7);
	memdelete(outside);
}

// Writes down its signals and hooks.
class ToldButton : public BaseButton {
	OBJECT_CLASS(ToldButton, BaseButton);

	void _tell(const String &p_signal) {
		*log += (log->empty() ? "" : ", ") + label + " " + p_signal.utf8().get_data();
		// Comes last, since the handler may free this button, and no member may be touched after
		// that.
		if (on_told) {
			on_told(p_signal);
		}
	}
	void _toggled(bool p_pressed) { _tell(p_pressed ? "on" : "off"); }

protected:
	static void _bind_methods() {
		ClassDB::bind_method({ "_tell" }, &ToldButton::_tell);
		ClassDB::bind_method({ "_toggled" }, &ToldButton::_toggled);
	}

public:
	std::string label;
	std::string *log = nullptr;
	std::function<void(const String &)> on_told;

	void listen() {
		for (const char *signal : { "button_down", "button_up", "pressed" }) {
			// The name is bound as an argument, as the signals don't say which one they are. The
			// toggled signal brings its own bool and needs none.
			connect(signal, this, "_tell", { signal });
		}
		connect("toggled", this, "_toggled");
	}
	using BaseButton::_unhandled_input;
};

struct ButtonStage : public GUIStage {
	InputMap *input_map = memnew(InputMap);
	std::string told;

	// The action has to be known before a button gets its first event.
	ButtonStage() { input_map->add_action("ui_accept"); }
	~ButtonStage() { memdelete(input_map); }
	ToldButton *add_button(const char *p_label, float p_x, Node *p_parent = nullptr) {
		ToldButton *button = add<ToldButton>(p_parent);
		button->label = p_label;
		button->log = &told;
		button->set_position(Point2(p_x, 0));
		button->set_size(Size2(50, 50));
		button->listen();
		return button;
	}
	std::string take() { return std::exchange(told, std::string()); }
};

TEST(BaseButton, TurnsClicksIntoSignals) {
	ButtonStage stage;
	ToldButton *a = stage.add_button("a", 0);
	stage.move(Vector2(10, 10));
	EXPECT_EQ(a->get_draw_mode(), BaseButton::DRAW_HOVER);
	stage.button(BUTTON_LEFT, true);
	EXPECT_EQ(a->get_draw_mode(), BaseButton::DRAW_PRESSED);
	stage.move(Vector2(100, 10));
	EXPECT_EQ(a->get_draw_mode(), BaseButton::DRAW_NORMAL);
	// Let go outside: the press ends, but it doesn't count as a click.
	stage.button(BUTTON_LEFT, false);
	EXPECT_EQ(stage.take(), "a button_down, a button_up");
	stage.click(Vector2(10, 10));
	// When the release is inside, pressed comes before button_up.
	EXPECT_EQ(stage.take(), "a button_down, a pressed, a button_up");
	// When the mouse is taken from it, nobody has let go of the button.
	for (const bool is_hidden : { true, false }) {
		stage.button(BUTTON_LEFT, true);
		if (is_hidden) {
			a->hide();
			a->show();
		} else {
			stage.tree->get_root()->notification(Node::NOTIFICATION_WM_FOCUS_OUT);
		}
		// The press was already over when the button lost the mouse, so this release adds nothing,
		// neither pressed nor a second button_up.
		stage.button(BUTTON_LEFT, false);
		EXPECT_EQ(stage.take(), "a button_down, a button_up");
	}
	a->set_action_mode(BaseButton::ACTION_MODE_BUTTON_PRESS);
	// The log reads the same as in the other mode, since pressed comes between down and up in
	// both.
	stage.click(Vector2(10, 10));
	EXPECT_EQ(stage.take(), "a button_down, a pressed, a button_up");
	stage.click(Vector2(10, 10), BUTTON_RIGHT);
	stage.click(Vector2(10, 10), 99);
	EXPECT_EQ(stage.take(), "");
	a->set_disabled(true);
	stage.click(Vector2(10, 10));
	EXPECT_EQ(stage.take(), "");

	ToldButton *b = stage.add_button("b", 100);
	ToldButton *c = stage.add_button("c", 200);
	const Ref<ButtonGroup> group(memnew(ButtonGroup));
	for (ToldButton *button : { b, c }) {
		button->set_toggle_mode(true);
		button->set_button_group(group);
	}
	b->set_pressed(true);
	EXPECT_EQ(stage.take(), "b on");
	stage.click(Vector2(210, 10));
	// The old choice goes off before the new one comes on. A handler never finds two buttons of
	// the group pressed.
	EXPECT_EQ(stage.take(), "c button_down, b off, c on, c pressed, c button_up");
	stage.click(Vector2(210, 10));
	// A click on the chosen button can't release it, but it still reports "on" again.
	EXPECT_EQ(stage.take(), "c button_down, c on, c pressed, c button_up");
	EXPECT_EQ(group->get_pressed_button(), c);

	const Ref<InputEventKey> key(memnew(InputEventKey));
	key->set_scancode(KEY_F);
	key->set_pressed(true);
	const Ref<ShortCut> shortcut(memnew(ShortCut));
	shortcut->set_name("Find");
	shortcut->set_shortcut(key);
	b->set_shortcut(shortcut);
	b->set_tooltip("find");
	// The name and the key of the shortcut come first. The tooltip differs from the name only in
	// case, so it isn't repeated.
	EXPECT_EQ(b->get_tooltip(), "Find (F)");
	b->set_action_mode(BaseButton::ACTION_MODE_BUTTON_PRESS);
	b->_unhandled_input(key);
	// No button_up yet: in this mode the key press alone chooses, and the key hasn't been
	// released.
	EXPECT_EQ(stage.take(), "b button_down, c off, b on, b pressed");
}

TEST(BaseButton, FollowsTheKeyOfItsShortcut) {
	ButtonStage stage;
	ToldButton *a = stage.add_button("a", 0);
	const auto make_key = [](bool p_pressed, bool p_control) {
		const Ref<InputEventKey> key(memnew(InputEventKey));
		key->set_scancode(KEY_S);
		key->set_pressed(p_pressed);
		key->set_control(p_control);
		return key;
	};
	const Ref<ShortCut> shortcut(memnew(ShortCut));
	shortcut->set_shortcut(make_key(true, true));
	a->set_shortcut(shortcut);
	const struct {
		bool pressed, control;
		const char *told;
	} cases[] = {
		{ true, true, "a button_down" },
		{ false, false, "a pressed, a button_up" },
		{ true, false, "" },
		{ false, false, "" },
		// The first release went to another window.
		{ true, true, "a button_down" },
		{ true, false, "" },
		{ false, false, "" },
	};
	// One button goes through all the rows. The second shows that the release counts without Ctrl,
	// as that may be let go first. In the last three, a plain S tells that the earlier press is
	// over, and its release must not finish the click.
	for (const auto &[pressed, control, told] : cases) {
		a->_unhandled_input(make_key(pressed, control));
		EXPECT_EQ(stage.take(), told);
	}
	a->_unhandled_input(make_key(true, true));
	// With a popup in front, the release ends the press without a choice.
	stage.add<Popup>()->popup();
	a->_unhandled_input(make_key(false, true));
	EXPECT_EQ(stage.take(), "a button_down, a button_up");
	EXPECT_FALSE(a->is_pressed());
}

TEST(BaseButton, OutlivesItsHandlers) {
	for (const char *moment : { "button_down", "pressed", "button_up", "on", "off" }) {
		SCOPED_TRACE(moment);
		const Silence silence;
		ButtonStage stage;
		Control *dialog = stage.add<Control>();
		// After the handler has run, the pointer can't be asked any more. The id can still be
		// looked up.
		const ObjectID dialog_id = dialog->get_instance_id();
		const Ref<ButtonGroup> group(memnew(ButtonGroup));
		for (int i = 0; i < 3; ++i) {
			ToldButton *button = stage.add_button("a", 100 * i, dialog);
			button->set_toggle_mode(true);
			button->set_button_group(group);
			button->on_told = [=](const String &p_signal) {
				if (p_signal == moment) {
					// Frees all three buttons at once, including the one that is sending and those
					// its group would still go through.
					memdelete(dialog);
				}
			};
		}
		stage.click(Vector2(10, 10));
		// Needed for "off", which only comes when the second button takes over from the first. For
		// the other moments the dialog is already gone, and this click meets nothing.
		stage.click(Vector2(110, 10));
		EXPECT_EQ(ObjectDB::get_instance(dialog_id), nullptr);
	}
}
