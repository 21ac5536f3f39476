/*
 * Drives a colour picker, and the button that opens one, through simulated pointer input and
 * direct calls. The stage holds a log that collects signals as text; taking the text empties it,
 * so each check sees only what was told since the last one. Parts of the picker are reached by
 * their place among its children, so a change to that layout breaks the helpers. Queued calls have
 * to be flushed before sizes and positions are read. Colours set by code are expected to stay
 * silent, while those chosen by a user are told.
 */
#include "scene/gui/pickers/color_picker.h"
#include "scene/gui/pickers/color_picker_button.h"
#include "scene/gui/popups/popup.h"
#include "tests/reports.h"
#include "tests/scene/gui/drawn_control.h"
#include "tests/scene/gui/signal_log.h"

struct PickerStage : public ActionStage {
	// The base is constructed before this initializer runs, so the node can already be added.
	SignalLog *log = add<SignalLog>();

	PickerStage() { tree->get_root()->set_size(Vector2(800, 800)); }

	ColorPicker *add_picker() {
		ColorPicker *picker = add<ColorPicker>();
		log->listen(picker, "color_changed");
		flush();
		return picker;
	}
	static void flush() { MessageQueue::get_singleton()->flush(); }
	// The children of a type below a node, in their order.
	template <typename T>
	static std::vector<T *> find_all(Node *p_in) {
		std::vector<T *> found;
		for (int i = 0; i < p_in->get_child_count(); ++i) {
			if (T *node = Object::cast_to<T>(p_in->get_child(i))) {
				found.push_back(node);
			}
			for (T *node : find_all<T>(p_in->get_child(i))) {
				found.push_back(node);
			}
		}
		return found;
	}
	// Writes value/maximum and a space for each slider, so the expected strings end in a space.
	// Hidden sliders would be listed as well.
	static std::string get_channels(Node *p_picker) {
		std::string text;
		for (const HSlider *slider : find_all<HSlider>(p_picker)) {
			text += std::string(String(Variant(slider->get_value())).utf8().get_data()) + "/" +
					String(Variant(slider->get_max())).utf8().get_data() + " ";
		}
		return text;
	}
	// These casts give null if the child at that place is of another type.
	static Control *get_square(Node *p_picker) { return Object::cast_to<Control>(p_picker->get_child(0)->get_child(0)); }
	static Control *get_strip(Node *p_picker) { return Object::cast_to<Control>(p_picker->get_child(0)->get_child(1)); }
	static Control *get_swatches(Node *p_picker) { return Object::cast_to<Control>(p_picker->get_child(6)->get_child(0)); }
	static LineEdit *get_field(const ColorPicker *p_picker) { return p_picker->get_text_field(); }
	// The place is relative to the control and is worked out before the click. The control isn't
	// touched afterwards, so a handler may free it.
	void press_at(Control *p_control, const Vector2 &p_place, int p_index = BUTTON_LEFT) {
		click(p_control->get_global_position() + p_place, p_index);
		flush();
	}
};

TEST(ColorPicker, ShowsChannelsAndText) {
	PickerStage stage;
	ColorPicker *picker = stage.add_picker();
	enum Mode { RGB, HSV, RAW };
	const struct {
		Mode mode;
		Color color;
		// 2 * 255 = 510 raises that slider's limit to 511, and an alpha of 0.5 rounds from 127.5
		// to 128, hex 80, which stands first in the text. A null text means that the field must be
		// hidden.
		const char *channels, *text;
	} cases[] = {
		{ RGB, Color(1, 1, 1), "255/255 255/255 255/255 255/255 ", "ffffff" },
		{ RGB, Color(2, 0, 0, 0.5), "510/511 0/255 0/255 128/255 ", nullptr },
		{ RGB, Color(0, 0, 1, 0.5), "0/255 0/255 255/255 128/255 ", "800000ff" },
		{ HSV, Color(1, 1, 1), "0/359 0/100 100/100 255/255 ", "ffffff" },
		{ HSV, Color(1, 0, 0), "0/359 100/100 100/100 255/255 ", "ff0000" },
		{ RAW, Color(2.5, 0.25, 0), "2.5/100 0.25/100 0/100 1/1 ", nullptr },
	};
	for (const auto &[mode, color, channels, text] : cases) {
		// HSV can't be turned on while raw mode is on. The first call turns it off before raw is
		// asked for; the second takes effect if raw was still on at the first.
		picker->set_hsv_mode(mode == HSV);
		picker->set_raw_mode(mode == RAW);
		picker->set_hsv_mode(mode == HSV);
		picker->set_pick_color(color);
		EXPECT_EQ(stage.get_channels(picker), channels);
		EXPECT_EQ(stage.get_field(picker)->is_visible(), text != nullptr);
		if (text) {
			EXPECT_EQ(stage.get_field(picker)->get_text(), text);
		}
	}
	// Raw mode is still on from the last case, so this is refused.
	picker->set_hsv_mode(true);
	EXPECT_FALSE(picker->is_hsv_mode());
	EXPECT_EQ(stage.log->take(), "");

	// Typed numbers and the sliders write back, each once.
	stage.find_all<SpinBox>(picker)[1]->set_value(0.75);
	EXPECT_EQ(picker->get_pick_color(), Color(2.5, 0.75, 0));
	EXPECT_EQ(stage.log->take(), "color_changed");
	// Switches the field from hex to constructor text; the second call switches back, as the typed
	// codes below need hex.
	picker->call("_text_type_toggled");
	EXPECT_EQ(stage.get_field(picker)->get_text(), "Color(2.5, 0.75, 0)");
	picker->call("_text_type_toggled");

	picker->set_raw_mode(false);
	picker->set_pick_color(Color(0, 0, 0, 0.3));
	// With alpha editing off, the 80 typed below is ignored and 0.3 stays. A code that can't be
	// read gives black, and is still told as a change.
	picker->set_edit_alpha(false);
	const struct {
		const char *text;
		Color color;
	} texts[] = { { "#00f", Color(0, 0, 1, 0.3) }, { "80ff0000", Color(1, 0, 0, 0.3) }, { "zz", Color(0, 0, 0, 0.3) } };
	const Silence silence;
	Reports reports;
	for (const auto &[text, color] : texts) {
		stage.get_field(picker)->emit_signal("text_entered", text);
		EXPECT_EQ(picker->get_pick_color(), color);
		EXPECT_EQ(stage.log->take(), "color_changed");
	}
	EXPECT_TRUE(reports.has("Invalid color code: zz."));
	// Leaving the field doesn't round the colour to what it shows.
	const Color exact(0.123f, 0.456f, 0.789f);
	picker->set_pick_color(exact);
	stage.get_field(picker)->grab_focus();
	stage.get_field(picker)->release_focus();
	EXPECT_EQ(picker->get_pick_color(), exact);
}

TEST(ColorPicker, FollowsThePointer) {
	PickerStage stage;
	ColorPicker *picker = stage.add_picker();
	Control *square = stage.get_square(picker);
	Control *strip = stage.get_strip(picker);
	picker->set_pick_color(Color(0, 0, 1));
	const Size2 size = square->get_size();
	EXPECT_GT(size.x, 200);

	// The top left corner is white, the bottom black and the top right the pure hue. Places
	// outside are clamped to the edge, so getting blue back at the end shows that the hue outlived
	// white and black.
	stage.pointer = square->get_global_position();
	stage.button(BUTTON_LEFT, true);
	EXPECT_EQ(picker->get_pick_color(), Color(1, 1, 1));
	// Black and grey keep the hue.
	stage.move(stage.pointer + Vector2(30, 2000));
	EXPECT_EQ(picker->get_pick_color(), Color(0, 0, 0));
	stage.move(square->get_global_position() + Vector2(2000, -5));
	EXPECT_EQ(picker->get_pick_color(), Color(0, 0, 1));
	stage.button(BUTTON_LEFT, false);
	stage.move(stage.pointer + Vector2(-100, 50));
	EXPECT_EQ(picker->get_pick_color(), Color(0, 0, 1));
	// One for the press and one for each move while held; the release and the move after it add
	// none.
	EXPECT_EQ(stage.log->take(), "color_changed color_changed color_changed");

	// In deferred mode a drag is told once, on release.
	picker->set_deferred_mode(true);
	for (Control *surface : { square, strip }) {
		stage.pointer = surface->get_global_position() + Vector2(3, 5);
		stage.button(BUTTON_LEFT, true);
		stage.move(stage.pointer + Vector2(1, size.y / 3 - 5));
		EXPECT_EQ(stage.log->take(), "");
		stage.button(BUTTON_LEFT, false);
		EXPECT_EQ(stage.log->take(), "color_changed");
	}
	picker->set_deferred_mode(false);
	picker->set_pick_color(Color(1, 0, 0));
	stage.press_at(strip, Vector2(2, size.y / 2));
	// Halfway down the strip is the hue opposite red. The comparison is approximate because the
	// colour comes from a hue.
	EXPECT_TRUE(picker->get_pick_color().is_equal_approx(Color(0, 1, 1)));
	stage.log->take();
	stage.press_at(strip, Vector2(2, 2), BUTTON_WHEEL_UP);
	EXPECT_EQ(stage.log->take(), "color_changed color_changed");
	EXPECT_EQ(get_drawn<DrawnPolygon>(square).size(), 2u);

	// Whoever is told may take it away.
	const Silence silence;
	// Deleting this parent from the signal handler frees the picker while it is still handling the
	// click. The id is kept because the pointer can't be used afterwards.
	Node *holder = stage.add<Control>();
	stage.tree->get_root()->remove_child(picker);
	holder->add_child(picker);
	stage.flush();
	const ObjectID id = picker->get_instance_id();
	stage.log->on_signal = [&](const String &) { memdelete(holder); };
	stage.press_at(square, Vector2(9, 9));
	EXPECT_EQ(ObjectDB::get_instance(id), nullptr);
}

TEST(ColorPicker, StaysInPlaceWhenItMovesToAnotherParent) {
	PickerStage stage;
	ColorPicker *picker = stage.add_picker();
	Control *parent = stage.add<Control>();
	EXPECT_EQ(picker->get_position(), Vector2(4, 4));
	picker->get_parent()->remove_child(picker);
	parent->add_child(picker);
	// An offset applied again on entering the tree would give (8, 8).
	EXPECT_EQ(picker->get_position(), Vector2(4, 4));
}

TEST(ColorPicker, KeepsPresets) {
	PickerStage stage;
	ColorPicker *picker = stage.add_picker();
	stage.log->listen(picker, "preset_added", true);
	stage.log->listen(picker, "preset_removed", true);
	// The button in the eighth child adds the current colour, here white.
	stage.press_at(Object::cast_to<Control>(picker->get_child(7)->get_child(0)), Vector2(3, 3));
	EXPECT_EQ(stage.log->take(), "preset_added:1,1,1,1");
	for (int i = 0; i < 10; ++i) {
		picker->add_preset(Color(0, 0, i * 0.1f));
	}
	// Adding a colour that is already there moves it to the end, and erasing an unknown one does
	// nothing. So the ten blues hold 0 to 9 and white holds 10.
	picker->add_preset(Color(1, 1, 1));
	picker->erase_preset(Color(0.5, 0.5, 0.5));
	EXPECT_EQ(picker->get_presets().size(), 11);
	EXPECT_EQ(picker->get_presets()[10], Color(1, 1, 1));
	Control *swatches = stage.get_swatches(picker);
	EXPECT_EQ(get_drawn<DrawnRect>(swatches).size(), 11u);
	stage.flush();
	const Size2 cell = Object::cast_to<Control>(picker->get_child(7)->get_child(0))->get_size();
	// Ten swatches fit in a row, so the eleventh starts a second.
	EXPECT_EQ(swatches->get_size(), Size2(cell.x * 10, cell.y * 2));

	stage.press_at(swatches, cell * Vector2(3.5, 0.5));
	// Column 3 of the first row is index 3. The same float product as in the loop allows an exact
	// comparison.
	EXPECT_EQ(picker->get_pick_color(), Color(0, 0, 3 * 0.1f));
	EXPECT_EQ(stage.log->take(), "color_changed");
	// Both right clicks land on index 10. Only one removal is told, so the disabled one did
	// nothing.
	picker->set_presets_enabled(false);
	stage.press_at(swatches, cell * Vector2(0.5, 1.5), BUTTON_RIGHT);
	picker->set_presets_enabled(true);
	stage.press_at(swatches, cell * Vector2(0.5, 1.5), BUTTON_RIGHT);
	EXPECT_EQ(stage.log->take(), "preset_removed:1,1,1,1");
	stage.move(swatches->get_global_position() + cell * Vector2(9.5, 0.5));
	// Index 9 has a blue of 0.9 * 255 = 229.5, rounded to 230, hex e6.
	EXPECT_EQ(swatches->get_tooltip(), "Color: #0000e6\nLMB: Set color\nRMB: Remove preset");
}

TEST(ColorPicker, TakesColorsFromTheScreen) {
	PickerStage stage;
	ColorPicker *picker = stage.add_picker();
	Viewport *root = stage.tree->get_root();
	BaseButton *button = stage.find_all<ToolButton>(picker)[0];
	// The pass that frees the picker has to come last, as picker and button are gone after it.
	for (const bool is_left : { false, true }) {
		const int count = root->get_child_count();
		stage.press_at(button, Vector2(4, 4));
		// The first press adds an overlay to the root; the second uses it again.
		EXPECT_EQ(root->get_child_count(), count + !is_left);
		Control *overlay = Object::cast_to<Control>(root->get_child(root->get_child_count() - 1));
		EXPECT_TRUE(overlay->is_visible() && button->is_pressed());
		EXPECT_EQ(overlay->get_size(), Size2(800, 800));
		if (is_left) {
			// Nothing may stay over the window.
			const ObjectID id = overlay->get_instance_id();
			memdelete(picker);
			// The overlay hides at once but is freed only by the next step.
			EXPECT_FALSE(overlay->is_visible());
			stage.step();
			EXPECT_EQ(ObjectDB::get_instance(id), nullptr);
		} else {
			stage.move(Vector2(700, 700));
			stage.click(Vector2(700, 700));
			EXPECT_EQ(stage.log->take(), "color_changed");
			EXPECT_FALSE(overlay->is_visible() || button->is_pressed());
		}
	}
}

TEST(ColorPickerButton, OpensAPicker) {
	PickerStage stage;
	ColorPickerButton *button = stage.add<ColorPickerButton>();
	for (const char *signal : { "picker_created", "popup_closed", "color_changed" }) {
		stage.log->listen(button, signal);
	}
	button->set_position(Vector2(500, 700));
	button->set_size(Size2(60, 30));
	button->set_pick_color(Color(0, 1, 0));
	// The popup and picker are made at the first press.
	EXPECT_EQ(button->get_child_count(), 0);
	stage.press_at(button, Vector2(40, 20));
	EXPECT_EQ(stage.log->take(), "picker_created");
	ColorPicker *picker = button->get_picker();
	PopupPanel *popup = button->get_popup();
	EXPECT_EQ(picker->get_pick_color(), Color(0, 1, 0));
	EXPECT_TRUE(popup->is_visible() && button->is_pressed());
	EXPECT_TRUE(picker->get_text_field()->has_focus());
	// The button's lower edge is at 730 of 800, so the popup has to be placed to stay within the
	// window.
	EXPECT_TRUE(Rect2(0, 0, 800, 800).encloses(popup->get_global_rect()));

	picker->set_pick_color(Color(0, 0, 1));
	EXPECT_EQ(stage.log->take(), "");
	// A click inside the picker reaches the button's own colour and is told by the button, unlike
	// the change made by code just before.
	stage.press_at(stage.get_square(picker), Vector2(0, 0));
	EXPECT_EQ(button->get_pick_color(), Color(1, 1, 1));
	EXPECT_EQ(stage.log->take(), "color_changed");
	Main::draw_frame();
	stage.press_at(popup, Vector2(-50, -50));
	EXPECT_FALSE(popup->is_visible() || button->is_pressed());
	// Other signals may be in the log as well, so it is searched for this one.
	EXPECT_NE(stage.log->take().find("popup_closed"), std::string::npos);

	stage.press_at(button, Vector2(40, 20));
	Main::draw_frame();
	// A press on the button while its popup is open closes it and must not open it again.
	stage.press_at(button, Vector2(40, 20));
	EXPECT_FALSE(popup->is_visible() || button->is_pressed());
	stage.press_at(button, Vector2(40, 20));
	EXPECT_TRUE(popup->is_visible());
	button->hide();
	EXPECT_FALSE(popup->is_visible() || button->is_pressed());
	button->show();
	// Scripts reach the parts and may free them.
	memdelete(picker);
	// The next press makes a new picker, which takes the white that the button kept. The popup is
	// asked for again instead of using the old pointer.
	stage.press_at(button, Vector2(40, 20));
	EXPECT_TRUE(button->get_popup()->is_visible());
	EXPECT_EQ(button->get_picker()->get_pick_color(), Color(1, 1, 1));
}
