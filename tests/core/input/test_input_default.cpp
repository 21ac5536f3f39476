#include "core/engine/engine.h"
#include "core/engine/main_loop.h"
#include "core/input/input_codes.h"
#include "core/input/input_default.h"
#include "core/input/input_map.h"
#include "core/input/keyboard.h"
#include "tests/headless_os.h"
#include "tests/reports.h"

#include <functional>
#include <future>
#include <gtest/gtest.h>

namespace {

class Receiver : public MainLoop {
	OBJECT_CLASS(Receiver, MainLoop);

public:
	// Class and pressed state of each event, without "InputEvent".
	std::string events;
	std::function<void()> handler;

	void input_event(const Ref<InputEvent> &p_event) override {
		if (handler) {
			handler();
		}
		events += std::string(p_event->get_class().substr(10).utf8().get_data()) + (p_event->is_pressed() ? "+ " : " ");
	}
};

class InputState : public testing::Test {
protected:
	InputMap map;
	InputDefault input;
	Receiver loop;

	InputState() { input.attach_main_loop(&loop); }

	std::string take_events() { return std::exchange(loop.events, std::string()); }

	void press_key(int p_key, bool p_pressed, bool p_echo = false) {
		Ref<InputEventKey> key(memnew(InputEventKey));
		key->set_scancode(p_key);
		key->set_pressed(p_pressed);
		key->set_echo(p_echo);
		input.parse_input_event(key);
	}
	void press_button(int p_button, bool p_pressed) {
		Ref<InputEventMouseButton> button(memnew(InputEventMouseButton));
		button->set_button_index(p_button);
		button->set_pressed(p_pressed);
		input.parse_input_event(button);
	}
	void move_axis(float p_value) {
		Ref<InputEventJoypadMotion> motion(memnew(InputEventJoypadMotion));
		motion->set_axis_value(p_value);
		input.parse_input_event(motion);
	}
	void touch(int p_finger, bool p_pressed) {
		Ref<InputEventScreenTouch> event(memnew(InputEventScreenTouch));
		event->set_index(p_finger);
		event->set_pressed(p_pressed);
		input.parse_input_event(event);
	}
	static Ref<InputEventMouseMotion> make_motion(const Vector2 &p_relative, const Vector2 &p_position = Vector2()) {
		Ref<InputEventMouseMotion> motion(memnew(InputEventMouseMotion));
		motion->set_relative(p_relative);
		motion->set_global_position(p_position);
		return motion;
	}
};

TEST_F(InputState, follows_keys_and_actions) {
	Ref<InputEventKey> space(memnew(InputEventKey));
	space->set_scancode(KEY_SPACE);
	map.add_action("jump");
	map.action_add_event("jump", space);

	press_key(KEY_SPACE, true, true);
	EXPECT_FALSE(input.is_key_pressed(KEY_SPACE));
	EXPECT_FALSE(input.is_action_pressed("jump"));
	EXPECT_EQ(input.get_action_strength("jump"), 1);
	press_key(KEY_SPACE, true);
	EXPECT_TRUE(input.is_key_pressed(KEY_SPACE));
	EXPECT_TRUE(input.is_action_just_pressed("jump"));
	input.release_held_inputs();
	EXPECT_FALSE(input.is_key_pressed(KEY_SPACE));
	EXPECT_FALSE(input.is_action_pressed("jump"));
	EXPECT_TRUE(input.is_action_just_released("jump"));

	Reports reports;
	Silence silence;
	EXPECT_FALSE(input.is_action_pressed("fly"));
	EXPECT_TRUE(reports.has("Request for nonexistent InputMap action 'fly'."));
}

TEST_F(InputState, keeps_an_action_until_its_last_input_is_let_go) {
	map.add_action("left", 0.5f);
	for (const int code : { KEY_A, KEY_LEFT }) {
		Ref<InputEventKey> key(memnew(InputEventKey));
		key->set_scancode(code);
		map.action_add_event("left", key);
	}
	Ref<InputEventJoypadMotion> stick(memnew(InputEventJoypadMotion));
	stick->set_axis_value(-1);
	map.action_add_event("left", stick);

	press_key(KEY_A, true);
	press_key(KEY_LEFT, true);
	press_key(KEY_LEFT, false);
	move_axis(0.003f);
	EXPECT_TRUE(input.is_action_pressed("left"));
	EXPECT_FALSE(input.is_action_just_released("left"));
	move_axis(-0.75f);
	EXPECT_EQ(input.get_action_strength("left"), 1);
	press_key(KEY_A, false);
	EXPECT_EQ(input.get_action_strength("left"), 0.5f);
	move_axis(0);
	EXPECT_FALSE(input.is_action_pressed("left"));
	// Both happened within this frame.
	EXPECT_TRUE(input.is_action_just_pressed("left"));
	EXPECT_TRUE(input.is_action_just_released("left"));

	// Scripts have the last word, and a stick at rest has none.
	press_key(KEY_A, true);
	input.action_release("left");
	EXPECT_FALSE(input.is_action_just_pressed("left"));
	press_key(KEY_LEFT, true);
	press_key(KEY_LEFT, false);
	EXPECT_FALSE(input.is_action_pressed("left"));
	input.action_press("left", 0.25f);
	move_axis(0.003f);
	EXPECT_EQ(input.get_action_strength("left"), 0.25f);

	// A key that isn't mapped to it any more doesn't hold it for ever.
	press_key(KEY_A, true);
	map.action_erase_events("left");
	press_key(KEY_A, false);
	EXPECT_FALSE(input.is_action_pressed("left"));
	map.action_add_event("left", stick);
	move_axis(-1);
	move_axis(0);
	EXPECT_FALSE(input.is_action_pressed("left"));
}

TEST_F(InputState, remembers_wheel_steps_for_a_frame) {
	press_button(BUTTON_WHEEL_UP, true);
	press_button(BUTTON_WHEEL_UP, false);
	press_button(40, true);
	EXPECT_EQ(input.get_mouse_button_mask(), 0);
	EXPECT_EQ(input.get_frame_mouse_button_mask(), 8);
	EXPECT_FALSE(input.is_mouse_button_pressed(40));
	input.clear_frame_mouse_button_mask();
	EXPECT_EQ(input.get_frame_mouse_button_mask(), 0);
}

TEST_F(InputState, lets_mouse_and_touches_stand_in_for_each_other) {
	input.set_touch_from_mouse_emulation(true);
	press_button(BUTTON_LEFT, true);
	press_button(BUTTON_RIGHT, true);
	press_button(BUTTON_LEFT, false);
	EXPECT_EQ(take_events(), "ScreenTouch+ MouseButton+ MouseButton+ ScreenTouch MouseButton ");
	input.set_touch_from_mouse_emulation(false);

	// One finger at a time plays the mouse.
	input.set_mouse_from_touch_emulation(true);
	touch(1, true);
	touch(2, true);
	touch(2, false);
	touch(1, false);
	touch(2, true);
	EXPECT_EQ(take_events(), "MouseButton+ ScreenTouch+ ScreenTouch+ ScreenTouch MouseButton ScreenTouch MouseButton+ ScreenTouch+ ");
	input.release_touch_emulated_mouse();
	EXPECT_EQ(take_events(), "MouseButton ");
	EXPECT_EQ(input.get_mouse_button_mask(), BUTTON_MASK_RIGHT);
}

TEST_F(InputState, merges_waiting_motions_of_a_window) {
	const Ref<InputEventMouseMotion> first = make_motion(Vector2(1, 2));
	input.accumulate_input_event(first);
	input.accumulate_input_event(make_motion(Vector2(3, 4)));
	RID_Data data;
	RID_Owner<RID_Data> windows;
	const Ref<InputEventMouseMotion> elsewhere = make_motion(Vector2(5, 6));
	elsewhere->hvk_set_win_rid(windows.make_rid(&data));
	input.accumulate_input_event(elsewhere);
	EXPECT_EQ(take_events(), "");
	input.flush_buffered_events();
	EXPECT_EQ(take_events(), "MouseMotion MouseMotion ");
	EXPECT_EQ(first->get_relative(), Vector2(4, 6));
	input.set_use_accumulated_input(false);
	input.accumulate_input_event(make_motion(Vector2(1, 2)));
	EXPECT_EQ(take_events(), "MouseMotion ");
}

// Only the platform means something by naming none.
TEST_F(InputState, takes_events_of_scripts_as_the_main_windows) {
	RID_Data data;
	RID_Owner<RID_Data> windows;
	const RID window = windows.make_rid(&data);
	input.attach_main_loop(&loop, window);
	const Ref<InputEventMouseMotion> from_script = make_motion(Vector2(1, 2));
	input.parse_input_event(from_script);
	EXPECT_EQ(from_script->hvk_get_win_rid(), window);
	const Ref<InputEventMouseMotion> from_platform = make_motion(Vector2(1, 2));
	input.accumulate_input_event(from_platform);
	input.flush_buffered_events();
	EXPECT_FALSE(from_platform->hvk_get_win_rid().is_valid());
}

TEST_F(InputState, answers_threads_that_a_handler_waits_for) {
	std::future<bool> answer;
	bool is_answered = false;
	loop.handler = [&] {
		answer = std::async(std::launch::async, [this] { return input.is_key_pressed(KEY_SPACE); });
		is_answered = answer.wait_for(std::chrono::seconds(20)) == std::future_status::ready;
	};
	press_key(KEY_SPACE, true);
	EXPECT_TRUE(is_answered);
	EXPECT_TRUE(answer.get());
}

TEST_F(InputState, wraps_motion_in_a_rectangle) {
	const Rect2 rect(10, 10, 100, 100);
	EXPECT_EQ(input.wrap_mouse_motion(make_motion(Vector2(80, 0), Vector2(50, 50)), rect), Point2i(-20, 0));
	EXPECT_EQ(input.wrap_mouse_motion(make_motion(Vector2(-5, 49), Vector2(5, 50)), rect), Point2i(-5, 49));
	EXPECT_EQ(input.wrap_mouse_motion(make_motion(Vector2(80, 3)), Rect2()), Point2i(80, 3));
}

TEST_F(InputState, smooths_the_speed_of_the_mouse) {
	HeadlessOS::get()->fake_ticks = 1000000;
	for (int i = 0; i < 40; ++i) {
		HeadlessOS::get()->fake_ticks += 100000;
		input.update_mouse_position(input.get_mouse_position() + Vector2(20, 0));
	}
	HeadlessOS::get()->fake_ticks = 0;
	EXPECT_NEAR(input.get_last_mouse_speed().x, 200, 1);
}

TEST_F(InputState, hands_out_triggers_in_the_order_of_their_texts) {
	for (const char *trigger : { "b", "a", "b" }) {
		input.set_local_trigger_input(trigger);
	}
	EXPECT_EQ(input.get_recent_local_trigger_input(), "a");
	EXPECT_EQ(input.get_recent_local_trigger_input(), "b");
	EXPECT_FALSE(input.has_local_trigger_input());
	EXPECT_EQ(input.get_recent_remote_trigger_input(), "");
}

} // namespace
