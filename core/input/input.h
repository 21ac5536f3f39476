// The state of all input devices, and the way that every input event takes.
//
// The platform makes one object of the class that implements this, feeds it events with `accumulate_input_event` and flushes them
// once a frame. Everybody else asks it: which keys, buttons and actions are down, where the mouse is, which joypads there are.
//
// Questions with `p_background_only` answer "no" while a control of the GUI has the keyboard focus. Devices, buttons and axes have
// the numbers that input events carry. Positions are pixels of the window.
#pragma once

#include "core/input/input_event.h"

class Input : public Object {
	OBJECT_CLASS(Input, Object);

	static Input *singleton;

protected:
	static void _bind_methods();

public:
	// The values of these two are those of the `OS`.
	enum MouseMode : int32_t {
		MOUSE_MODE_VISIBLE,
		MOUSE_MODE_HIDDEN,
		MOUSE_MODE_CAPTURED,
		MOUSE_MODE_CONFINED,
	};

	enum CursorShape : int32_t {
		CURSOR_ARROW,
		CURSOR_IBEAM,
		CURSOR_POINTING_HAND,
		CURSOR_CROSS,
		CURSOR_WAIT,
		CURSOR_BUSY,
		CURSOR_DRAG,
		CURSOR_CAN_DROP,
		CURSOR_FORBIDDEN,
		CURSOR_VSIZE,
		CURSOR_HSIZE,
		CURSOR_BDIAGSIZE,
		CURSOR_FDIAGSIZE,
		CURSOR_MOVE,
		CURSOR_VSPLIT,
		CURSOR_HSPLIT,
		CURSOR_HELP,
	};

	static Input *get_singleton() { return singleton; }

	Input() { singleton = this; }
	~Input() override;

	void set_mouse_mode(MouseMode p_mode);
	MouseMode get_mouse_mode() const;

	// What is held down now.
	virtual bool is_key_pressed(int p_scancode, bool p_background_only = false) const = 0;
	virtual bool is_mouse_button_pressed(int p_button, bool p_background_only = false) const = 0;
	virtual bool is_joy_button_pressed(int p_device, int p_button, bool p_background_only = false) const = 0;
	virtual bool is_action_pressed(const StringName &p_action, bool p_background_only = false) const = 0;
	// Since the last physics step when asked in one, else since the last frame.
	virtual bool is_action_just_pressed(const StringName &p_action, bool p_background_only = false) const = 0;
	virtual bool is_action_just_released(const StringName &p_action, bool p_background_only = false) const = 0;
	virtual float get_action_strength(const StringName &p_action, bool p_background_only = false) const = 0;

	// Two sets of texts that name the sources of triggers. Taking one gives the alphabetically first; empty when there is none.
	virtual bool has_local_trigger_input() const = 0;
	virtual void set_local_trigger_input(const String &p_trigger_node_path) = 0;
	virtual void clear_recent_local_trigger_input() = 0;
	virtual String get_recent_local_trigger_input() = 0;
	virtual bool has_remote_trigger_input() const = 0;
	virtual void set_remote_trigger_input(const String &p_trigger_node_path) = 0;
	virtual String get_recent_remote_trigger_input() = 0;

	// Joypads. Unknown ones have no name and stand at 0.
	virtual float get_joy_axis(int p_device, int p_axis) const = 0;
	virtual String get_joy_name(int p_device) = 0;
	virtual Array get_connected_joypads() = 0;
	virtual void joy_connection_changed(int p_device, bool p_connected, const String &p_name, const String &p_guid) = 0;
	virtual void add_joy_mapping(const String &p_mapping, bool p_update_existing = false) = 0;
	virtual void remove_joy_mapping(const String &p_guid) = 0;
	virtual bool is_joy_known(int p_device) = 0;
	virtual String get_joy_guid(int p_device) const = 0;
	// Of the last request: weak and strong magnitude, seconds, and microseconds of `OS::get_ticks_usec`.
	virtual Vector2 get_joy_vibration_strength(int p_device) = 0;
	virtual float get_joy_vibration_duration(int p_device) = 0;
	virtual uint64_t get_joy_vibration_timestamp(int p_device) = 0;
	// Magnitudes from 0 to 1.
	virtual void start_joy_vibration(int p_device, float p_weak_magnitude, float p_strong_magnitude, float p_duration = 0) = 0;
	virtual void stop_joy_vibration(int p_device) = 0;
	virtual void vibrate_handheld(int p_duration_ms = 500) = 0;

	// The mouse. Masks have a bit for each button, the lowest for the left one.
	virtual Point2 get_mouse_position() const = 0;
	virtual Point2 get_last_mouse_speed() const = 0;
	virtual int get_mouse_button_mask() const = 0;
	// Buttons pressed since the end of the last frame, released or not.
	virtual int get_frame_mouse_button_mask() const = 0;
	virtual void clear_frame_mouse_button_mask() = 0;
	virtual void warp_mouse_position(const Vector2 &p_to) = 0;
	// Keeps the pointer inside the rectangle by letting it in again on the other side. Returns the motion without that jump.
	virtual Point2i wrap_mouse_motion(const Ref<InputEventMouseMotion> &p_motion, const Rect2 &p_rect) = 0;

	// Sensors; zero where there are none.
	virtual Vector3 get_gravity() const = 0;
	virtual Vector3 get_accelerometer() const = 0;
	virtual Vector3 get_magnetometer() const = 0;
	virtual Vector3 get_gyroscope() const = 0;

	virtual void action_press(const StringName &p_action, float p_strength = 1) = 0;
	virtual void action_release(const StringName &p_action) = 0;

	virtual bool is_touch_from_mouse_emulated() const = 0;
	virtual bool is_mouse_from_touch_emulated() const = 0;

	virtual CursorShape get_default_cursor_shape() const = 0;
	virtual void set_default_cursor_shape(CursorShape p_shape) = 0;
	virtual CursorShape get_current_cursor_shape() const = 0;
	virtual void set_custom_mouse_cursor(
			const Ref<Resource> &p_image, CursorShape p_shape = CURSOR_ARROW, const Vector2 &p_hotspot = Vector2()) = 0;

	virtual String get_joy_button_string(int p_button_index) = 0;
	virtual String get_joy_axis_string(int p_axis_index) = 0;
	// -1 for an unknown name.
	virtual int get_joy_button_index_from_string(const String &p_button) = 0;
	virtual int get_joy_axis_index_from_string(const String &p_axis) = 0;

	// Updates the state and passes the event on to the main loop at once.
	virtual void parse_input_event(const Ref<InputEvent> &p_event) = 0;
	// Keeps the event for the next flush; motions of the mouse that follow each other become one.
	virtual void accumulate_input_event(const Ref<InputEvent> &p_event) = 0;
	virtual void flush_buffered_events() = 0;
	virtual void set_use_accumulated_input(bool p_enable) = 0;
};
