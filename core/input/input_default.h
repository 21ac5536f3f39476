// The state of the input devices and the road of every input event: buffered until the run loop flushes, then parsed, matched
// against the actions and given to the main loop.
//
// The platform makes the one object and owns it. Joypads and trackers report what they read, on whatever thread, and their readings
// become events. Events are parsed on the main thread: those of other threads wait for the next flush, though what is held down is
// known at once. Questions may come from any thread. What the main loop does with an event happens inside its parsing and may call
// back.
#pragma once

#include "core/base/mutex.h"
#include "core/containers/local_vector.h"
#include "core/containers/map.h"
#include "core/containers/set.h"
#include "core/input/device_input.h"
#include "core/input/input.h"
#include "core/input/input_codes.h"
#include "core/input/joypad_mapping.h"

#include <bitset>

class MainLoop;

class InputDefault : public Input, public DeviceInput {
	OBJECT_CLASS(InputDefault, Input);

	struct FrameStamp {
		static constexpr uint64_t NEVER = UINT64_MAX;
		uint64_t physics_frame = NEVER;
		uint64_t idle_frame = NEVER;

		static FrameStamp make_now();
		bool is_of_this_frame() const;
	};

	struct Action {
		// What is pressed and let go between two frames has both.
		FrameStamp last_press;
		FrameStamp last_release;
		bool pressed = false;
		float strength = 0;
	};

	// A key, a button or an axis. Events that name an action themselves, as scripts send them, come from none.
	struct InputSource {
		enum Kind { NONE, KEY, MOUSE_BUTTON, JOY_BUTTON, JOY_AXIS };
		Kind kind = NONE;
		int device = 0;
		int number = 0;

		static InputSource get(const Ref<InputEvent> &p_event);
		bool operator==(const InputSource &p_other) const = default;
	};

	// An action is pressed until the last input that holds it is let go.
	struct ActionHold {
		InputSource source;
		StringName action;
		float strength = 0;
	};

	// Speed in units a second, smoothed over 0.3 s.
	class SpeedTrack {
		uint64_t last_tick_usec;
		// Not yet part of the speed.
		Vector2 pending_motion;
		float pending_time = 0;

	public:
		Vector2 speed;

		SpeedTrack() { reset(); }
		void update(const Vector2 &p_delta);
		void reset();
	};

	static constexpr int DEVICE_COUNT = 16;
	static constexpr int RAW_BUTTON_COUNT = 128;

	// What a pad reported last, in its own numbers.
	struct Joypad {
		StringName name;
		StringName guid;
		bool connected = false;
		std::bitset<RAW_BUTTON_COUNT> button_states;
		float axis_values[JOY_AXIS_MAX] = {};
		// As in `joy_hat`.
		int hat_state = 0;
		// One without reports its own numbers.
		bool is_mapped = false;
		JoyDeviceMapping mapping;
	};

	struct VibrationInfo {
		float weak_magnitude = 0;
		float strong_magnitude = 0;
		// In seconds, 0 for no end.
		float duration = 0;
		// When it was asked for.
		uint64_t timestamp = 0;
	};

	// Joypad buttons and axes are kept by index and device in one number.
	static int combined_key(int p_index, int p_device) { return p_index | p_device << 20; }

	// Guards the state, and is free when an event is passed on or a signal goes out: who gets that may wait for a thread that asks
	// something here.
	Mutex lock;
	MainLoop *main_loop = nullptr;
	RID main_window;
	Set<int> pressed_keys;
	Set<int> pressed_joy_buttons;
	Map<int, float> joy_axis_values;
	Map<StringName, Action> action_states;
	// Only of pressed actions.
	LocalVector<ActionHold> action_holds;
	Set<String> local_trigger_inputs;
	Set<String> remote_trigger_inputs;
	// Asked at each call of a visual script.
	std::atomic<bool> has_remote_triggers = false;

	Map<int, Joypad> joy_names;
	Map<int, VibrationInfo> joy_vibrations;
	Vector<JoyDeviceMapping> mapping_db;
	Set<int> connected_trackers;

	int mouse_button_mask = 0;
	// Pressed since the end of the last frame.
	int frame_button_press_mask = 0;
	Vector2 mouse_position;
	SpeedTrack mouse_speed_track;
	Map<int, SpeedTrack> touch_speed_tracks;
	bool touch_from_mouse = false;
	bool mouse_from_touch = false;
	// The finger that plays the mouse, -1 for none.
	int mouse_from_touch_index = -1;
	CursorShape default_cursor_shape = CURSOR_ARROW;

	List<Ref<InputEvent>> accumulated_events;
	bool use_accumulated_input = true;
	struct ThreadEvent {
		Ref<InputEvent> event;
		bool is_stored = false;
	};
	// What other threads sent since the last flush.
	Vector<ThreadEvent> thread_events;

	void _parse_input_event_impl(const Ref<InputEvent> &p_event, bool p_is_emulated);
	// False for events of other devices.
	bool _store_joy_state(const Ref<InputEvent> &p_event);
	void _pass_on(const Ref<InputEvent> &p_event);
	void _parse_mouse_button(const Ref<InputEventMouseButton> &p_button, bool p_is_emulated);
	void _parse_mouse_motion(const Ref<InputEventMouseMotion> &p_motion, bool p_is_emulated);
	void _parse_touch(const Ref<InputEventScreenTouch> &p_touch);
	void _parse_drag(const Ref<InputEventScreenDrag> &p_drag);
	void _send_emulated_button(const Vector2 &p_position, bool p_pressed);
	void _update_actions(const Ref<InputEvent> &p_event);
	void _drop_holds(const StringName &p_action);
	static bool _is_heard(bool p_background_only) { return !p_background_only || is_background_focused(); }
	// False for one that was never pressed; reports those that the input map lacks.
	bool _find_action(const StringName &p_action, Action *r_action) const;

	bool parse_mapping(const String &p_mapping);
	void _release_joypad(int p_device);
	void _send_joy_button_event(int p_device, int p_button, bool p_pressed);
	void _send_joy_axis_event(int p_device, int p_axis, float p_value);
	VibrationInfo _get_joy_vibration(int p_device) const;

public:
	// Whether no control has the keyboard focus. Set by the GUI.
	static inline bool (*is_background_focused)() = [] { return true; };

	InputDefault();

	bool is_key_pressed(int p_scancode, bool p_background_only = false) const override;
	bool is_mouse_button_pressed(int p_button, bool p_background_only = false) const override;
	bool is_joy_button_pressed(int p_device, int p_button, bool p_background_only = false) const override;
	bool is_action_pressed(const StringName &p_action, bool p_background_only = false) const override;
	bool is_action_just_pressed(const StringName &p_action, bool p_background_only = false) const override;
	bool is_action_just_released(const StringName &p_action, bool p_background_only = false) const override;
	float get_action_strength(const StringName &p_action, bool p_background_only = false) const override;

	bool has_local_trigger_input() const override;
	void set_local_trigger_input(const String &p_trigger_node_path) override;
	void clear_recent_local_trigger_input() override;
	String get_recent_local_trigger_input() override;
	bool has_remote_trigger_input() const override;
	void set_remote_trigger_input(const String &p_trigger_node_path) override;
	String get_recent_remote_trigger_input() override;

	float get_joy_axis(int p_device, int p_axis) const override;
	String get_joy_name(int p_device) override;
	Array get_connected_joypads() override;
	// Emits "joy_connection_changed". A pad without a GUID is known by its name.
	void joy_connection_changed(int p_device, bool p_connected, const String &p_name, const String &p_guid) override;
	// A pad that is connected gets it only with `p_update_existing`.
	void add_joy_mapping(const String &p_mapping, bool p_update_existing = false) override;
	void remove_joy_mapping(const String &p_guid) override;
	bool is_joy_known(int p_device) override;
	String get_joy_guid(int p_device) const override;
	Vector2 get_joy_vibration_strength(int p_device) override;
	float get_joy_vibration_duration(int p_device) override { return _get_joy_vibration(p_device).duration; }
	uint64_t get_joy_vibration_timestamp(int p_device) override { return _get_joy_vibration(p_device).timestamp; }
	void start_joy_vibration(int p_device, float p_weak_magnitude, float p_strong_magnitude, float p_duration = 0) override;
	void stop_joy_vibration(int p_device) override;
	void vibrate_handheld(int p_duration_ms = 500) override;
	String get_joy_button_string(int p_button_index) override;
	String get_joy_axis_string(int p_axis_index) override;
	int get_joy_button_index_from_string(const String &p_button) override;
	int get_joy_axis_index_from_string(const String &p_axis) override;

	int get_unused_joy_id() const override;
	void joy_button(int p_device, int p_button, bool p_pressed) override;
	void joy_axis(int p_device, int p_axis, const JoyAxisReading &p_reading) override;
	// The mask has 1 for up, 2 for right, 4 for down and 8 for left.
	void joy_hat(int p_device, int p_hat_mask);

	int get_unused_tracker_id() const override;
	void tracker_connection_changed(int p_id, bool p_connected, const String &p_name) override;
	void set_tracker_transform(int p_id, int p_kind, const Basis &p_basis, const Vector3 &p_origin) {
		set_tracker_transform_with_velocity(p_id, p_kind, p_basis, p_origin, Vector3(), Vector3());
	}
	void set_tracker_transform_with_velocity(int p_id, int p_kind, const Basis &p_basis, const Vector3 &p_origin,
			const Vector3 &p_angular_velocity, const Vector3 &p_linear_velocity) {
		set_tracker_transform_with_velocity_with_press(p_id, p_kind, p_basis, p_origin, p_angular_velocity, p_linear_velocity, -1);
	}
	void set_tracker_transform_with_velocity_with_press(int p_id, int p_kind, const Basis &p_basis, const Vector3 &p_origin,
			const Vector3 &p_angular_velocity, const Vector3 &p_linear_velocity, float p_press_value) {
		set_tracker_transform_with_velocity_with_press_with_tracktype(
				p_id, p_kind, p_basis, p_origin, p_angular_velocity, p_linear_velocity, p_press_value, -1);
	}
	void set_tracker_transform_with_velocity_with_press_with_tracktype(int p_id, int p_kind, const Basis &p_basis, const Vector3 &p_origin,
			const Vector3 &p_angular_velocity, const Vector3 &p_linear_velocity, float p_press_value, int p_tracking_type) override;

	Point2 get_mouse_position() const override { return mouse_position; }
	Point2 get_last_mouse_speed() const override { return mouse_speed_track.speed; }
	int get_mouse_button_mask() const override { return mouse_button_mask; }
	int get_frame_mouse_button_mask() const override { return frame_button_press_mask; }
	void clear_frame_mouse_button_mask() override { frame_button_press_mask = 0; }
	void update_mouse_position(const Vector2 &p_position);
	void warp_mouse_position(const Vector2 &p_to) override;
	Point2i wrap_mouse_motion(const Ref<InputEventMouseMotion> &p_motion, const Rect2 &p_rect) override;

	// There are no sensors here.
	Vector3 get_gravity() const override { return Vector3(); }
	Vector3 get_accelerometer() const override { return Vector3(); }
	Vector3 get_magnetometer() const override { return Vector3(); }
	Vector3 get_gyroscope() const override { return Vector3(); }

	void action_press(const StringName &p_action, float p_strength = 1) override;
	void action_release(const StringName &p_action) override;

	bool is_touch_from_mouse_emulated() const override { return touch_from_mouse; }
	void set_touch_from_mouse_emulation(bool p_enabled) { touch_from_mouse = p_enabled; }
	bool is_mouse_from_touch_emulated() const override { return mouse_from_touch; }
	void set_mouse_from_touch_emulation(bool p_enabled) { mouse_from_touch = p_enabled; }
	// Lets go of the mouse that a finger plays.
	void release_touch_emulated_mouse();

	CursorShape get_default_cursor_shape() const override { return default_cursor_shape; }
	void set_default_cursor_shape(CursorShape p_shape) override;
	CursorShape get_current_cursor_shape() const override;
	void set_custom_mouse_cursor(
			const Ref<Resource> &p_image, CursorShape p_shape = CURSOR_ARROW, const Vector2 &p_hotspot = Vector2()) override;

	void parse_input_event(const Ref<InputEvent> &p_event) override;
	void accumulate_input_event(const Ref<InputEvent> &p_event) override;
	void flush_buffered_events() override;
	void set_use_accumulated_input(bool p_enable) override { use_accumulated_input = p_enable; }
	// For a window that loses the focus. Nothing is sent but what waits.
	virtual void release_held_inputs();
	void forget_pressed_key(int p_scancode);

	// Not owned; null ends the delivery.
	// The window is where events of scripts come from.
	void attach_main_loop(MainLoop *p_main_loop, const RID &p_main_window = RID()) {
		main_loop = p_main_loop;
		main_window = p_main_window;
	}
};
