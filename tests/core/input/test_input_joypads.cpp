// What becomes of the readings of joypads and trackers.
#include "core/base/thread.h"
#include "core/engine/main_loop.h"
#include "core/input/input_default.h"
#include "core/input/input_map.h"
#include "tests/headless_os.h"
#include "tests/reports.h"

#include <gtest/gtest.h>

namespace {

class Receiver : public MainLoop {
	OBJECT_CLASS(Receiver, MainLoop);

public:
	std::string events;
	Ref<InputTrackerMotion> tracker;
	// Once true it stays true, so one look at the end covers the events of a whole test.
	bool is_called_by_others = false;

	// "b3+" is a press of button 3, "a1=0.5" a motion of axis 1.
	void input_event(const Ref<InputEvent> &p_event) override {
		is_called_by_others |= !Thread::is_main_thread();
		String text;
		if (const Ref<InputEventJoypadButton> button = p_event; button.is_valid()) {
			text = vformat("b%d%s", button->get_button_index(), button->is_pressed() ? "+" : "-");
		} else if (const Ref<InputEventJoypadMotion> motion = p_event; motion.is_valid()) {
			text = vformat("a%d=%s", motion->get_axis(), String::num(motion->get_axis_value(), 2));
		} else {
			// What is neither a button nor a motion is taken for a tracker's event and kept, so
			// that a test can read its fields after the delivery.
			tracker = p_event;
			text = "tracker";
		}
		events += (events.empty() ? "" : " ") + std::string(text.utf8().get_data());
	}
};

class Joypads : public testing::Test {
protected:
	InputMap map;
	InputDefault input;
	Receiver loop;

	Joypads() { input.attach_main_loop(&loop); }

	// Hands out the text and leaves it empty, so an expectation sees just what arrived since the
	// previous call.
	std::string take_events() { return std::exchange(loop.events, std::string()); }
	// Puts the id "pad" and the name "Pad" before the entries. The mapping goes in first: added
	// after the connection without the update flag, it would not reach the joypad.
	void connect(const char *p_entries) {
		input.add_joy_mapping(String("pad,Pad,") + p_entries);
		input.joy_connection_changed(0, true, "", "pad");
	}
	// With p_min at -1 the readings go from -1 to 1, with 0 they go from 0 to 1. The events of all
	// values come back as one text.
	std::string move(int p_axis, std::initializer_list<float> p_values, int p_min = -1) {
		for (const float value : p_values) {
			input.joy_axis(0, p_axis, { p_min, value });
		}
		return take_events();
	}
};

TEST_F(Joypads, bring_buttons_into_the_standard_layout) {
	connect("a:b2,lefttrigger:b3,-leftx:b4,+leftx:b5,platform:Windows,");
	// Button 3 feeds a trigger, which answers with a motion of axis 6 and a press of button 6.
	// Buttons 4 and 5 push one axis to -1 and to 1, and 6 has no entry and stays silent.
	const std::pair<int, const char *> CASES[] = { { 2, "b0+ b0-" }, { 3, "a6=1 b6+ a6=0 b6-" }, { 4, "a0=-1 a0=0" }, { 5, "a0=1 a0=0" },
		{ 6, "" } };
	for (const auto &[button, events] : CASES) {
		// The repeated press must not show up: three calls for button 2 give just "b0+ b0-".
		for (const bool is_pressed : { true, true, false }) {
			input.joy_button(0, button, is_pressed);
		}
		EXPECT_EQ(take_events(), events) << button;
	}
	Reports reports;
	Silence silence;
	input.joy_button(0, 127, true);
	input.joy_button(0, 128, true);
	EXPECT_TRUE(reports.has("Index p_button = 128 is out of bounds"));
}

TEST_F(Joypads, press_buttons_by_axes) {
	connect("dpdown:+a1,dpup:-a1,lefttrigger:a2,righttrigger:a3~,rightx:a0,leftx:+a4,");
	// 0.4 is too little for a press, 0.8 presses, and 0.9 finds the button already down.
	EXPECT_EQ(move(1, { 0.4f, 0.8f, 0.9f }), "b13+");
	// On the way to the other side the first one is let go.
	EXPECT_EQ(move(1, { -0.8f }), "b13- b12+");
	EXPECT_EQ(move(1, { 0 }), "b12-");

	// A reading that jumps across the middle of the range from 0 to 1 gets a step in between: 0.1
	// to 0.9 passes 0.4. On the way back 0.8 to 0.1 passes 0.6, where the button is let go.
	EXPECT_EQ(move(2, { 0.1f, 0.9f }, 0), "a6=0.1 a6=0.4 a6=0.9 b6+");
	EXPECT_EQ(move(2, { 0.8f, 0.1f }, 0), "a6=0.8 a6=0.6 b6- a6=0.1");
	EXPECT_EQ(move(3, { -0.8f }), "a7=0.1 b7+");
	EXPECT_EQ(move(0, { 0.3f, 0.3f, -0.5f }), "a2=0.3 a2=-0.5");
	// "+a4" spreads the upper half of the axis over the whole output: 0.75 * 2 - 1 = 0.5.
	EXPECT_EQ(move(4, { 0.75f }), "a0=0.5");

	Reports reports;
	Silence silence;
	move(10, { 1 });
	EXPECT_TRUE(reports.has("Index p_axis = 10 is out of bounds"));
}

TEST_F(Joypads, let_go_of_the_opposite_direction) {
	connect("dpdown:a1,dpup:a2,");
	EXPECT_EQ(move(2, { 0.8f }), "b12+");
	// Axis 2 has not moved and would still hold up, yet pressing down releases it. Here the press
	// is reported before the release.
	EXPECT_EQ(move(1, { 0.8f }), "b13+ b12-");
}

TEST_F(Joypads, map_hats) {
	connect("+leftx:h0.2,-lefty:h0.1,a:h0.8,b:h0.3,");
	Silence silence;
	// The mask is a sum of directions and is compared with the one before. From 3 to 4 the
	// directions 1 and 2 are let go, which brings both axes back to 0, and 4 arrives as button 13
	// though no entry names it. "h0.3" would join two directions and yields nothing: b1 is missing
	// even for mask 3.
	const std::pair<int, const char *> CASES[] = { { 1, "a1=-1" }, { 3, "a0=1" }, { 3, "" }, { 4, "a1=0 a0=0 b13+" }, { 8, "b13- b0+" },
		{ 0, "b0-" } };
	for (const auto &[mask, events] : CASES) {
		input.joy_hat(0, mask);
		EXPECT_EQ(take_events(), events) << mask;
	}
}

TEST_F(Joypads, without_mapping_report_their_own_numbers) {
	input.joy_connection_changed(0, true, "Pad", "");
	// Without an id the joypad gets one made from its name: P, a and d are 50, 61 and 64 in
	// hexadecimal.
	EXPECT_EQ(input.get_joy_guid(0), "506164");
	EXPECT_EQ(input.get_joy_name(0), "Pad");
	EXPECT_FALSE(input.is_joy_known(0));
	input.joy_button(0, 30, true);
	// 9 is 1 + 8, two directions at once, reported as buttons 12 and 14.
	input.joy_hat(0, 9);
	EXPECT_EQ(take_events(), "b30+ b12+ b14+");
	// A range that starts at 0 is stretched to -1 to 1: 0.25 * 2 - 1 = -0.5.
	EXPECT_EQ(move(5, { 0.25f }, 0), "a5=-0.5");

	// It lets go of what it held.
	input.joy_connection_changed(0, false, "", "");
	EXPECT_FALSE(input.is_joy_button_pressed(0, 30));
	EXPECT_EQ(input.get_joy_axis(0, 5), 0);
	EXPECT_EQ(take_events(), "b12- b14- b30- a5=0");
	EXPECT_TRUE(input.get_connected_joypads().empty());
}

TEST_F(Joypads, refuse_entries_that_say_nothing) {
	// An empty report means that the mapping must pass without a word.
	const struct {
		const char *mapping;
		const char *report;
	} CASES[] = {
		{ "pad,Pad,a", "Invalid device mapping entry: a" },
		{ "pad,Pad,a:b", "Invalid device mapping entry: a:b" },
		{ "pad,Pad,a:+~", "Invalid device mapping entry: a:+~" },
		{ "pad,Pad,+:b1", "Invalid output: +:b1" },
		{ "pad,Pad,jump:b1", "Unrecognised output string: jump" },
		{ "pad,Pad,a:h01", "Invalid hat input: h01" },
		{ "pad,Pad,a:c1", "Unrecognised input string: c1" },
		{ "pad,Pad,,hint:something,platform:Windows, a : b1 ,", "" },
		{ "pad", "" },
	};
	for (const auto &test : CASES) {
		Reports reports;
		Silence silence;
		input.add_joy_mapping(test.mapping);
		EXPECT_TRUE(*test.report ? reports.has(test.report) : reports.empty()) << test.mapping << ": " << reports.take();
	}
	// The last one counts.
	input.joy_connection_changed(0, true, "", "pad");
	// The press arrives as button 0, so " a : b1 " was read despite its blanks, the empty entry
	// and the hint beside it.
	input.joy_button(0, 1, true);
	EXPECT_EQ(take_events(), "b0+");
}

TEST_F(Joypads, keep_their_mapping_whatever_becomes_of_others) {
	input.add_joy_mapping("one,One,a:b1");
	input.add_joy_mapping("two,Two,b:b1");
	input.joy_connection_changed(0, true, "", "one");
	input.joy_connection_changed(1, true, "", "two");
	EXPECT_EQ(input.get_joy_name(1), "Two");
	// Joypad 1 must keep "two" although the mapping added before it goes away.
	input.remove_joy_mapping("one");
	EXPECT_FALSE(input.is_joy_known(0));
	input.joy_button(1, 1, true);
	input.add_joy_mapping("one", true);
	EXPECT_FALSE(input.is_joy_known(0));
	// Without the update flag a connected joypad stays as it is, so its press below is still the
	// bare b1+. With the flag the release goes through "y" and becomes b3-.
	input.add_joy_mapping("one,One,x:b1");
	input.joy_button(0, 1, true);
	input.add_joy_mapping("one,One,y:b1", true);
	input.joy_button(0, 1, false);
	EXPECT_EQ(take_events(), "b1+ b1+ b3-");
}

TEST_F(Joypads, take_mappings_from_the_environment) {
	// The variable has to be set before the object is built, since the constructor reads it. The
	// blank line between the two mappings is passed over.
	OS::get_singleton()->set_environment("SDL_GAMECONTROLLERCONFIG", "first,First,a:b0\n\nsecond,Second,a:b0");
	InputDefault other;
	unsetenv("SDL_GAMECONTROLLERCONFIG");
	other.joy_connection_changed(3, true, "", "second");
	EXPECT_EQ(other.get_joy_name(3), "Second");
}

TEST_F(Joypads, have_sixteen_ids) {
	for (int i = 0; i < 16; ++i) {
		EXPECT_EQ(input.get_unused_joy_id(), i);
		input.joy_connection_changed(i, true, "Pad", "");
		// Trackers are counted apart from joypads: joypad i is connected by now, and i is still
		// free for a tracker.
		EXPECT_EQ(input.get_unused_tracker_id(), i);
		input.tracker_connection_changed(i, true, "Hand");
	}
	EXPECT_EQ(input.get_unused_joy_id(), -1);
	EXPECT_EQ(input.get_unused_tracker_id(), -1);
	input.joy_connection_changed(7, false, "", "");
	input.tracker_connection_changed(8, false, "");
	EXPECT_EQ(input.get_unused_joy_id(), 7);
	EXPECT_EQ(input.get_unused_tracker_id(), 8);
}

TEST_F(Joypads, name_buttons_and_axes) {
	EXPECT_EQ(input.get_joy_button_string(JOY_BUTTON_MAX - 1), "Touchpad");
	EXPECT_EQ(input.get_joy_button_index_from_string("L2"), JOY_L2);
	EXPECT_EQ(input.get_joy_axis_index_from_string(""), 4);
	Silence silence;
	EXPECT_EQ(input.get_joy_axis_string(-1), "");
	EXPECT_EQ(input.get_joy_axis_index_from_string("Wheel"), -1);
}

TEST_F(Joypads, keep_the_last_vibration_that_makes_sense) {
	input.start_joy_vibration(2, 0.5f, 1, 3);
	const uint64_t requested = input.get_joy_vibration_timestamp(2);
	// 1.1 lies beyond the greatest strength of 1. The request is refused as a whole, so strength,
	// duration and timestamp stay those of the first one.
	input.start_joy_vibration(2, 0.5f, 1.1f, 4);
	EXPECT_EQ(input.get_joy_vibration_strength(2), Vector2(0.5f, 1));
	EXPECT_EQ(input.get_joy_vibration_duration(2), 3);
	EXPECT_EQ(input.get_joy_vibration_timestamp(2), requested);
	input.stop_joy_vibration(2);
	EXPECT_EQ(input.get_joy_vibration_strength(2), Vector2());
	EXPECT_EQ(input.get_joy_vibration_timestamp(3), 0);
}

TEST_F(Joypads, and_trackers_of_other_threads_wait_for_the_flush) {
	connect("a:+a0,");
	// The thread takes a plain function, which a lambda can be only without captures, so the
	// object is reached through a static pointer.
	static InputDefault *target;
	target = &input;
	Thread thread;
	thread.start(
			[](void *) {
				// A button that is pressed and let go before anybody looks.
				target->joy_axis(0, 0, { -1, 0.9f });
				target->joy_axis(0, 0, { -1, 0.2f });
				target->set_tracker_transform_with_velocity(
						4, InputTrackerMotion::GEN_TRACKER_HEAD, Basis(), Vector3(1, 2, 3), Vector3(0, 1, 0), Vector3(1, 0, 0));
			},
			nullptr);
	thread.wait_to_finish();
	// The thread has ended, so nothing can still be under way: its events are held back until the
	// flush delivers them on this thread, in their order and without merging press and release.
	EXPECT_EQ(take_events(), "");
	input.flush_buffered_events();
	EXPECT_EQ(take_events(), "b0+ b0- tracker");
	EXPECT_FALSE(loop.is_called_by_others);
	EXPECT_EQ(loop.tracker->get_device(), 4);
	EXPECT_EQ(loop.tracker->get_tracker_pose().origin, Vector3(1, 2, 3));
	EXPECT_EQ(loop.tracker->get_linear_velocity(), Vector3(1, 0, 0));
	EXPECT_EQ(loop.tracker->get_pelto_hand_interation(), -1);
}

} // namespace
