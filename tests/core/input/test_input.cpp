#include "core/engine/project_settings.h"
#include "core/formats/variant_parser.h"
#include "core/input/input.h"
#include "core/input/input_codes.h"
#include "core/input/input_map.h"
#include "core/input/keyboard.h"
#include "core/input/midi_driver.h"
#include "core/object/class_db.h"
#include "tests/reports.h"

#include <gtest/gtest.h>

namespace {

constexpr int SHIFT = KEY_MASK_SHIFT;
constexpr int CTRL = KEY_MASK_CTRL;

template <typename T>
Ref<T> make(std::initializer_list<std::pair<const char *, Variant>> p_properties = {}) {
	const Ref<T> event(memnew(T));
	for (const auto &[name, value] : p_properties) {
		bool valid = false;
		event->set(name, value, &valid);
		EXPECT_TRUE(valid) << name;
	}
	return event;
}

Ref<InputEvent> make_key(int p_code, bool p_pressed = true) {
	return make<InputEventKey>({ { "scancode", p_code & KEY_CODE_MASK }, { "pressed", p_pressed },
			{ "shift", (p_code & KEY_MASK_SHIFT) != 0 }, { "alt", (p_code & KEY_MASK_ALT) != 0 },
			{ "control", (p_code & KEY_MASK_CTRL) != 0 }, { "meta", (p_code & KEY_MASK_META) != 0 } });
}

// "pressed strength", or "no" when the events don't match.
std::string match(const Ref<InputEvent> &p_stored, const Ref<InputEvent> &p_incoming, float p_deadzone = 0.5) {
	bool is_pressed = false;
	float strength = -1;
	if (!p_stored->action_match(p_incoming, &is_pressed, &strength, p_deadzone)) {
		return strength == -1 ? "no" : "written";
	}
	char text[32];
	snprintf(text, sizeof(text), "%d %g", is_pressed, strength);
	return text;
}

class InputTest : public testing::Test {
protected:
	Reports reports;
	InputMap *map = memnew(InputMap);

	~InputTest() override { memdelete(map); }

	static void SetUpTestSuite() {
		ClassDB::register_virtual_class<InputEvent>();
		ClassDB::register_virtual_class<InputEventWithModifiers>();
		ClassDB::register_class<InputEventKey>();
		ClassDB::register_virtual_class<InputEventMouse>();
		ClassDB::register_class<InputEventMouseButton>();
		ClassDB::register_class<InputEventMouseMotion>();
		ClassDB::register_class<InputTrackerMotion>();
		ClassDB::register_class<InputEventJoypadButton>();
		ClassDB::register_class<InputEventJoypadMotion>();
		ClassDB::register_class<InputEventAction>();
		ClassDB::register_class<InputMap>();
		ClassDB::register_virtual_class<Input>();
	}
};

} // namespace

TEST_F(InputTest, EventsHaveTheirPropertiesAndDefaults) {
	const Ref<InputEventAction> action = make<InputEventAction>({ { "strength", 1.5 }, { "action", "jump" } });
	EXPECT_EQ(action->get_strength(), 1);
	action->set_strength(-2);
	EXPECT_EQ(action->get_strength(), 0);
	EXPECT_EQ(make<InputEventMouseButton>()->get_factor(), 1);
	const Ref<InputEventKey> key = make<InputEventKey>({ { "command", true }, { "meta", true } });
	EXPECT_TRUE(key->get_control() && key->get_metakey());
	EXPECT_EQ(key->call("is_pressed"), Variant(false));

	// Abstract ones can't be made by name.
	EXPECT_FALSE(ClassDB::can_instance("InputEvent"));
	EXPECT_TRUE(ClassDB::can_instance("InputEventKey"));
	EXPECT_EQ(ClassDB::get_integer_constant_enum("Input", "CURSOR_HELP"), StringName("CursorShape"));
	EXPECT_EQ(ClassDB::get_method("Input", "set_mouse_mode")->get_argument_info(0).class_name, StringName("Input.MouseMode"));
	EXPECT_EQ(reports.take(), "");
}

TEST_F(InputTest, KeysAndButtonsMatchWhatActionsHold) {
	const int ctrl_s = CTRL | KEY_S;
	const Ref<InputEvent> stored_key = make_key(ctrl_s, false);
	const auto axis = [](float p_value, int p_axis = 1) {
		return make<InputEventJoypadMotion>({ { "axis", p_axis }, { "axis_value", p_value } });
	};
	const auto button = [](int p_index, bool p_pressed) {
		return make<InputEventJoypadButton>({ { "button_index", p_index }, { "pressed", p_pressed } });
	};
	const struct {
		Ref<InputEvent> stored;
		Ref<InputEvent> incoming;
		float deadzone;
		const char *result;
	} cases[] = {
		{ stored_key, make_key(ctrl_s | KEY_MASK_SHIFT), 0.5, "1 1" },
		{ stored_key, make_key(KEY_S), 0.5, "no" },
		// The modifier was let go first.
		{ stored_key, make_key(KEY_S, false), 0.5, "0 0" },
		{ stored_key, make_key(CTRL | KEY_A), 0.5, "no" },
		{ stored_key, button(KEY_S, true), 0.5, "no" },
		{ stored_key, Ref<InputEvent>(), 0.5, "no" },
		{ button(3, false), button(3, true), 0.5, "1 1" },
		{ button(3, false), button(4, true), 0.5, "no" },
		{ axis(1), axis(0.75), 0.5, "1 0.5" },
		{ axis(1), axis(0.25), 0.5, "0 0" },
		{ axis(1), axis(-0.9), 0.5, "0 0" },
		{ axis(-1), axis(-1), 0.5, "1 1" },
		{ axis(-1), axis(0), 0, "1 0" },
		{ axis(0), axis(-1), 0.5, "0 0" },
		{ axis(1), axis(1), 1, "1 1" },
		{ axis(1), axis(0.999), 1, "0 0" },
		{ axis(1), axis(1, 2), 0.5, "no" },
	};
	for (const auto &test : cases) {
		EXPECT_EQ(match(test.stored, test.incoming, test.deadzone), test.result)
				<< test.stored->as_text().utf8().get_data() << " / " << (&test - cases);
	}
	float strength = -1;
	EXPECT_TRUE(button(3, false)->action_match(button(3, true), nullptr, &strength, 0.5));
	EXPECT_EQ(strength, 0);

	EXPECT_FALSE(stored_key->shortcut_match(make_key(ctrl_s | KEY_MASK_SHIFT)));
	EXPECT_TRUE(stored_key->shortcut_match(make_key(ctrl_s, false)));
	EXPECT_TRUE(axis(-0.5)->is_pressed());
	EXPECT_FALSE(axis(0.49)->is_pressed());
}

TEST_F(InputTest, EventsMoveToOtherSpacesAsCopies) {
	const Transform2D twice(2, 0, 0, 2, 5, 5);
	const Ref<InputEventMouseMotion> motion = make<InputEventMouseMotion>({ { "position", Vector2(10, 20) },
			{ "global_position", Vector2(1, 2) }, { "relative", Vector2(3, 4) }, { "shift", true }, { "device", 7 }, { "pressure", 0.5 } });
	const Ref<InputEventMouseMotion> moved = motion->xformed_by(twice, Vector2(1, 1));
	EXPECT_EQ(moved->get_position(), Vector2(27, 47));
	EXPECT_EQ(moved->get_global_position(), Vector2(1, 2));
	EXPECT_EQ(moved->get_relative(), Vector2(6, 8));
	EXPECT_EQ(moved->get_pressure(), 0.5f);
	EXPECT_EQ(moved->get_device(), 7);
	EXPECT_TRUE(moved->get_shift());
	EXPECT_EQ(motion->get_position(), Vector2(10, 20));

	const Ref<InputEventPanGesture> pan = make<InputEventPanGesture>({ { "delta", Vector2(1, 1) } });
	EXPECT_EQ(Ref<InputEventPanGesture>(pan->xformed_by(twice))->get_delta(), Vector2(1, 1));
	const Ref<InputEvent> key = make_key(KEY_A);
	EXPECT_TRUE(key->xformed_by(twice) == key);
}

TEST_F(InputTest, MotionsThatFollowEachOtherBecomeOne) {
	const auto motion = [](float p_x, bool p_shift) {
		return make<InputEventMouseMotion>({ { "position", Vector2(p_x, 0) }, { "relative", Vector2(p_x, 1) }, { "shift", p_shift } });
	};
	const Ref<InputEventMouseMotion> first = motion(1, false);
	EXPECT_TRUE(first->accumulate(motion(3, false)));
	EXPECT_FALSE(first->accumulate(motion(5, true)));
	EXPECT_FALSE(first->accumulate(make_key(KEY_A)));
	EXPECT_EQ(first->get_relative(), Vector2(4, 2));
	EXPECT_EQ(first->get_position(), Vector2(3, 0));
}

TEST_F(InputTest, EventsDescribeThemselves) {
	const struct {
		Ref<InputEvent> event;
		const char *text;
	} cases[] = {
		{ make_key(KEY_A | CTRL | SHIFT), "Control+Shift+A" },
		{ make_key(KEY_MASK_META | KEY_MASK_ALT | KEY_A), "Alt+Meta+A" },
		{ make<InputEventKey>({ { "scancode", KEY_A | SHIFT }, { "shift", true } }), "Shift+Shift+A" },
		{ make_key(KEY_MASK_CTRL), "" },
		{ make<InputEventMouseButton>(
				  { { "button_index", 1 }, { "pressed", true }, { "position", Vector2(10, 20.5) }, { "button_mask", 1 } }),
				"InputEventMouseButton : button_index=BUTTON_LEFT, pressed=true, position=(10, 20.5), button_mask=1, doubleclick=false" },
		{ make<InputEventMouseButton>({ { "button_index", 10 } }),
				"InputEventMouseButton : button_index=10, pressed=false, position=(0, 0), button_mask=0, doubleclick=false" },
		{ make<InputEventMouseMotion>({ { "button_mask", 256 }, { "pressure", 0.0000004 } }),
				"InputEventMouseMotion : button_mask=BUTTON_MASK_XBUTTON2, position=(0, 0), relative=(0, 0), speed=(0, 0), pressure=(0), "
				"tilt=(0, 0)" },
		{ make<InputEventJoypadButton>({ { "pressure", 1 } }), "InputEventJoypadButton : button_index=0, pressed=false, pressure=1" },
		{ make<InputEventJoypadMotion>({ { "axis", 1 }, { "axis_value", -0.25 } }), "InputEventJoypadMotion : axis=1, axis_value=-0.25" },
		{ make<InputEventScreenDrag>(), "InputEventScreenDrag : index=0, position=(0, 0), relative=(0, 0), speed=(0, 0)" },
		{ make<InputEventScreenTouch>(), "InputEventScreenTouch : index=0, pressed=false, position=(0, 0)" },
		{ make<InputEventAction>({ { "action", "jump" } }), "InputEventAction : action=jump, pressed=(false)" },
		{ make<InputEventMagnifyGesture>(), "InputEventMagnifyGesture : factor=1, position=(0, 0)" },
		{ make<InputEventPanGesture>(), "InputEventPanGesture : delta=(0, 0), position=(0, 0)" },
		{ make<InputEventMIDI>({ { "message", 9 } }), "InputEventMIDI : channel=(0), message=(9)" },
		{ make<InputTrackerMotion>(), "" },
	};
	for (const auto &test : cases) {
		EXPECT_STREQ(test.event->as_text().utf8().get_data(), test.text);
	}
}

TEST_F(InputTest, TrackersAlignTheirPose) {
	const Basis quarter(Vector3(0, 1, 0), 0.5);
	const Ref<InputTrackerMotion> tracker = make<InputTrackerMotion>();
	tracker->set_position(Vector3(1, 2, 3));
	tracker->set_mat_rotation(quarter);
	tracker->update_tracker_pose();
	EXPECT_EQ(tracker->get_tracker_pose(), Transform());
	tracker->set_state(true);
	tracker->update_tracker_pose();
	EXPECT_EQ(tracker->get_tracker_pose(), Transform(quarter, Vector3(1, 2, 3)));
	EXPECT_TRUE(tracker->get_quat_rotation().is_equal_approx(Quat(Vector3(0, 1, 0), 0.5)));
	EXPECT_EQ(tracker->get_pelto_pose_aligned(), tracker->get_tracker_pose());

	tracker->get_tracker_pose_combine_scale(Vector3(2, 1, 1));
	EXPECT_EQ(tracker->get_tracker_pose_combine_transform(Transform(Basis(2, 0, 0, 0, 1, 0, 0, 0, 1))).basis[0], quarter[0] * 4);

	tracker->set_tracker_type(InputTrackerMotion::GEN_TRACKER_WAIST);
	EXPECT_TRUE(tracker->get_pelto_pose_aligned().is_equal_approx(Transform(Basis(Vector3(0, 1, 0), -0.5), Vector3(-1, 2, -3))));
	tracker->set_tracker_type(InputTrackerMotion::GEN_TRACKER_LEFT_LEG);
	EXPECT_TRUE(tracker->get_pelto_pose_aligned().basis.is_equal_approx(quarter));
	// A scaled basis still gives a rotation.
	tracker->set_mat_rotation(quarter.scaled(Vector3(4, 4, 4)));
	tracker->update_tracker_pose();
	EXPECT_TRUE(tracker->get_pelto_pose_aligned().basis.is_rotation());
}

TEST_F(InputTest, ActionsAnswerForTheirEvents) {
	map->add_action("jump", 0.25);
	map->add_action("run");
	map->add_action("jump");
	EXPECT_EQ(
			reports.take(), "InputMap::add_action: Condition \"input_map.has(p_action)\" is true.: InputMap already has action \"jump\".");
	EXPECT_EQ(map->get_action_entries()["jump"].id + 1, map->get_action_entries()["run"].id);

	const Ref<InputEventJoypadMotion> stored = make<InputEventJoypadMotion>({ { "axis_value", 1 }, { "device", -1 } });
	map->action_add_event("jump", stored);
	map->action_add_event("jump", make<InputEventJoypadMotion>({ { "axis_value", -1 }, { "device", 2 } }));
	EXPECT_EQ(map->get_action_entries()["jump"].events.size(), 1);
	const Ref<InputEventJoypadMotion> incoming = make<InputEventJoypadMotion>({ { "axis_value", 0.625 }, { "device", 5 } });
	EXPECT_TRUE(incoming->is_action_pressed("jump"));
	EXPECT_EQ(incoming->get_action_strength("jump"), 0.5f);
	EXPECT_FALSE(incoming->is_action("run"));
	stored->set_device(0);
	EXPECT_FALSE(incoming->is_action("jump"));

	const Ref<InputEventAction> named = make<InputEventAction>({ { "action", "jump" }, { "pressed", true }, { "strength", 0.3 } });
	EXPECT_EQ(static_cast<InputEvent *>(named.ptr())->get_action_strength("jump"), 0.3f);
	EXPECT_EQ(named->get_action_strength("run"), 0);
	EXPECT_TRUE(make<InputEventAction>({ { "action", "jump" } })->shortcut_match(named));

	const Ref<InputEventKey> key = make_key(KEY_A);
	map->action_add_event("run", key);
	key->set_echo(true);
	EXPECT_FALSE(key->is_action_pressed("run"));
	EXPECT_TRUE(key->is_action_pressed("run", true));
	EXPECT_FALSE(key->is_action_released("run"));
	map->action_erase_event("run", key);
	EXPECT_FALSE(map->action_has_event("run", key));
	EXPECT_EQ(reports.take(), "");

	map->load_builtin_actions();
	EXPECT_FALSE(key->is_action("ui_acept"));
	EXPECT_EQ(reports.take(),
			"InputMap::event_get_action_status: Condition \"!E\" is true. Returned: false: "
			"The InputMap action \"ui_acept\" doesn't exist. Did you mean \"ui_accept\"?");
	map->erase_action("x");
	EXPECT_EQ(reports.take(),
			"InputMap::erase_action: Condition \"!input_map.has(p_action)\" is true.: The InputMap action \"x\" doesn't exist.");
	map->action_add_event("x", Ref<InputEvent>());
	EXPECT_TRUE(reports.has("It's not a reference to a valid InputEvent object."));
}

TEST_F(InputTest, ActionsComeFromTheProject) {
	ProjectSettings *settings = ProjectSettings::get_singleton();
	EXPECT_EQ(settings->get_order("input/ui_accept"), 11);
	EXPECT_EQ(settings->get_order("input/jump"), 31);
	Dictionary odd;
	Array events;
	for (const Variant &entry : { Variant(make_key(KEY_X)), Variant("text"), Variant(5), Variant() }) {
		events.push_back(entry);
	}
	odd["events"] = events;
	settings->set_setting("input/odd/name", odd);
	settings->set_setting("input/none", 7);
	map->add_action("old");
	map->load_from_globals();
	settings->set_setting("input/odd/name", Variant());
	settings->set_setting("input/none", Variant());
	EXPECT_EQ(reports.take(), "");

	EXPECT_FALSE(map->has_action("old"));
	EXPECT_EQ(map->get_action_entries()["odd/name"].events.size(), 1);
	EXPECT_EQ(map->get_action_entries()["none"].deadzone, 0.5f);
	EXPECT_TRUE(map->event_is_action(make_key(KEY_KP_ENTER), "ui_accept"));
	EXPECT_TRUE(map->event_is_action(make<InputEventJoypadButton>({ { "button_index", JOY_DPAD_UP } }), "ui_up"));
	EXPECT_FALSE(map->event_is_action(make_key(KEY_TAB), "ui_focus_prev"));
	EXPECT_TRUE(map->event_is_action(make_key(KEY_TAB | SHIFT), "ui_focus_prev"));
}

TEST_F(InputTest, OldProjectsHoldEventsAsText) {
	const struct {
		const char *text;
		const char *event;
	} cases[] = {
		{ "InputEvent(KEY,Escape)", "Escape" },
		{ "InputEvent(KEY,65,cams)", "Control+Shift+Alt+Meta+A" },
		{ "InputEvent(MBUTTON,2)",
				"InputEventMouseButton : button_index=BUTTON_RIGHT, pressed=false, position=(0, 0), button_mask=0, doubleclick=false" },
		{ "InputEvent(JBUTTON,3)", "InputEventJoypadButton : button_index=3, pressed=false, pressure=0" },
		{ "InputEvent(JAXIS,1,-1.5)", "InputEventJoypadMotion : axis=1, axis_value=-1.5" },
		{ "Object(InputEventKey,\"scancode\":65,\"alt\":true)", "Alt+A" },
	};
	for (const auto &test : cases) {
		VariantParser::StreamString stream;
		stream.text = test.text;
		Variant value;
		String error;
		int line = 1;
		EXPECT_EQ(VariantParser::parse(&stream, value, error, line), OK) << test.text;
		const Ref<InputEvent> event = value;
		ASSERT_TRUE(event.is_valid()) << test.text;
		EXPECT_STREQ(event->as_text().utf8().get_data(), test.event);
	}
}
