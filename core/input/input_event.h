// One input occurrence on its way from the platform to the main loop: a key, a mouse button, a motion, a touch, a gesture.
//
// Whoever makes an event fills it before passing it on; from then on it is a value that several receivers share. They change a
// copy (`xformed_by`), never the event. Positions are pixels of the window, or of the space that `xformed_by` took them to.
//
// Events are stored in projects by their properties: names and types must stay as they are. Main thread only.
#pragma once

#include "core/math/transform.h"
#include "core/math/transform_2d.h"
#include "core/object/resource.h"

class InputEvent : public Resource {
	OBJECT_CLASS(InputEvent, Resource);

	static inline bool gui_mouse_capture = false;

	int device = 0;
	// The window that it came from.
	RID hvk_win_rid;

protected:
	static void _bind_methods();

public:
	// Set by the GUI while the pointer is over a control that wants the mouse captured by every button; the platform's windows
	// ask for it.
	static void set_gui_mouse_capture(bool p_enabled) { gui_mouse_capture = p_enabled; }
	static bool is_gui_mouse_capture_enabled() { return gui_mouse_capture; }

	// The number of a joypad. -1 marks mouse events made from touches, and in the input map stands for every device.
	void set_device(int p_device) { device = p_device; }
	int get_device() const { return device; }
	void hvk_set_win_rid(const RID &p_rid) { hvk_win_rid = p_rid; }
	RID hvk_get_win_rid() const { return hvk_win_rid; }

	// What the event means to the input map.
	bool is_action(const StringName &p_action) const;
	bool is_action_pressed(const StringName &p_action, bool p_allow_echo = false) const;
	bool is_action_released(const StringName &p_action) const;
	float get_action_strength(const StringName &p_action) const;

	virtual bool is_pressed() const { return false; }
	virtual bool is_echo() const { return false; }
	virtual String as_text() const { return ""; }
	// The event with its positions, moved by the offset first, in another space; itself when it has none.
	virtual Ref<InputEvent> xformed_by(const Transform2D &p_xform, const Vector2 &p_local_ofs = Vector2()) const;
	// Whether an incoming event triggers an action that holds this one. The outputs may be null and are only written then; the
	// strength is 0 unless `r_pressed` is asked for too.
	virtual bool action_match(const Ref<InputEvent> &p_event, bool *r_pressed, float *r_strength, float p_deadzone) const { return false; }
	virtual bool shortcut_match(const Ref<InputEvent> &p_event) const { return false; }
	// Whether such events can be mapped to actions at all.
	virtual bool is_action_type() const { return false; }
	// Takes a newer event into this one, where that loses nothing.
	virtual bool accumulate(const Ref<InputEvent> &p_with_event) { return false; }
};

class InputEventWithModifiers : public InputEvent {
	OBJECT_CLASS(InputEventWithModifiers, InputEvent);

	bool shift = false;
	bool alt = false;
	bool control = false;
	bool meta = false;

protected:
	static void _bind_methods();

public:
	void set_shift(bool p_enabled) { shift = p_enabled; }
	bool get_shift() const { return shift; }
	void set_alt(bool p_enabled) { alt = p_enabled; }
	bool get_alt() const { return alt; }
	void set_control(bool p_enabled) { control = p_enabled; }
	bool get_control() const { return control; }
	void set_metakey(bool p_enabled) { meta = p_enabled; }
	bool get_metakey() const { return meta; }
	// The modifier of shortcuts, which is Control.
	void set_command(bool p_enabled) { control = p_enabled; }
	bool get_command() const { return control; }

	void set_modifiers_from_event(const InputEventWithModifiers &p_event);
	bool has_same_modifiers(const InputEventWithModifiers &p_event) const;
	// `KEY_MASK_*` of the modifiers held.
	uint32_t get_modifier_mask() const;
};

class InputEventKey : public InputEventWithModifiers {
	OBJECT_CLASS(InputEventKey, InputEventWithModifiers);

	bool pressed = false;
	// `KeyList`.
	uint32_t scancode = 0;
	// The character produced; 0 for none.
	uint32_t unicode = 0;
	// Repeated because the key is held.
	bool echo = false;

protected:
	static void _bind_methods();

public:
	void set_pressed(bool p_pressed) { pressed = p_pressed; }
	bool is_pressed() const override { return pressed; }
	void set_scancode(uint32_t p_scancode) { scancode = p_scancode; }
	uint32_t get_scancode() const { return scancode; }
	void set_unicode(uint32_t p_unicode) { unicode = p_unicode; }
	uint32_t get_unicode() const { return unicode; }
	void set_echo(bool p_enable) { echo = p_enable; }
	bool is_echo() const override { return echo; }
	uint32_t get_scancode_with_modifiers() const { return scancode | get_modifier_mask(); }

	String as_text() const override;
	bool action_match(const Ref<InputEvent> &p_event, bool *r_pressed, float *r_strength, float p_deadzone) const override;
	bool shortcut_match(const Ref<InputEvent> &p_event) const override;
	bool is_action_type() const override { return true; }
};

class InputEventMouse : public InputEventWithModifiers {
	OBJECT_CLASS(InputEventMouse, InputEventWithModifiers);

	// Buttons held: `BUTTON_MASK_*`.
	int button_mask = 0;
	Vector2 position;
	// In the window, whatever space the event is taken to.
	Vector2 global_position;

protected:
	static void _bind_methods();

public:
	void set_button_mask(int p_mask) { button_mask = p_mask; }
	int get_button_mask() const { return button_mask; }
	void set_position(const Vector2 &p_position) { position = p_position; }
	Vector2 get_position() const { return position; }
	void set_global_position(const Vector2 &p_global_position) { global_position = p_global_position; }
	Vector2 get_global_position() const { return global_position; }
};

class InputEventMouseButton : public InputEventMouse {
	OBJECT_CLASS(InputEventMouseButton, InputEventMouse);

	// Of a wheel, in notches.
	float factor = 1;
	// `ButtonList`.
	int button_index = 0;
	bool pressed = false;
	bool doubleclick = false;

protected:
	static void _bind_methods();

public:
	void set_factor(float p_factor) { factor = p_factor; }
	float get_factor() const { return factor; }
	void set_button_index(int p_index) { button_index = p_index; }
	int get_button_index() const { return button_index; }
	void set_pressed(bool p_pressed) { pressed = p_pressed; }
	bool is_pressed() const override { return pressed; }
	void set_doubleclick(bool p_doubleclick) { doubleclick = p_doubleclick; }
	bool is_doubleclick() const { return doubleclick; }

	String as_text() const override;
	Ref<InputEvent> xformed_by(const Transform2D &p_xform, const Vector2 &p_local_ofs = Vector2()) const override;
	bool action_match(const Ref<InputEvent> &p_event, bool *r_pressed, float *r_strength, float p_deadzone) const override;
	bool is_action_type() const override { return true; }
};

class InputEventMouseMotion : public InputEventMouse {
	OBJECT_CLASS(InputEventMouseMotion, InputEventMouse);

	// Of a pen.
	Vector2 tilt;
	float pressure = 0;
	// Since the previous motion.
	Vector2 relative;
	// In pixels a second.
	Vector2 speed;

protected:
	static void _bind_methods();

public:
	void set_tilt(const Vector2 &p_tilt) { tilt = p_tilt; }
	Vector2 get_tilt() const { return tilt; }
	void set_pressure(float p_pressure) { pressure = p_pressure; }
	float get_pressure() const { return pressure; }
	void set_relative(const Vector2 &p_relative) { relative = p_relative; }
	Vector2 get_relative() const { return relative; }
	void set_speed(const Vector2 &p_speed) { speed = p_speed; }
	Vector2 get_speed() const { return speed; }

	String as_text() const override;
	Ref<InputEvent> xformed_by(const Transform2D &p_xform, const Vector2 &p_local_ofs = Vector2()) const override;
	bool accumulate(const Ref<InputEvent> &p_with_event) override;
};

// A new pose of a tracked device: headset, hand controller, body tracker. The producer sets the fields that its report carries
// and calls `update_tracker_pose`.
class InputTrackerMotion : public InputEvent {
	OBJECT_CLASS(InputTrackerMotion, InputEvent);

public:
	enum TrackerGeneric : int {
		GEN_TRACKER_UNKNOWN,
		GEN_TRACKER_HEAD,
		GEN_TRACKER_LEFT_HAND,
		GEN_TRACKER_RIGHT_HAND,
		GEN_TRACKER_LEFT_LEG,
		GEN_TRACKER_RIGHT_LEG,
		GEN_TRACKER_WAIST,
		GEN_TRACKER_OTHER_ONE,
		GEN_TRACKER_OTHER_TWO,
	};

private:
	TrackerGeneric tracker_type = GEN_TRACKER_UNKNOWN;
	bool is_active = false;
	// -1 when the report carries none, as of `tracking_type`.
	float press_val = -1;
	int tracking_type = -1;
	Vector3 position;
	Quat q_rotation;
	Basis m_rotation;
	Vector3 linear_velocity;
	Vector3 angular_velocity;
	Transform pose;
	Transform pelto_pose_aligned;
	// The pose with every scale since the last update.
	Transform combined_pose;

protected:
	static void _bind_methods();

public:
	void set_tracker_type(TrackerGeneric p_type) { tracker_type = p_type; }
	TrackerGeneric get_tracker_type() { return tracker_type; }
	void set_state(bool p_active) { is_active = p_active; }
	bool get_state() { return is_active; }
	void set_position(const Vector3 &p_position) { position = p_position; }
	Vector3 get_position() { return position; }
	void set_mat_rotation(const Basis &p_rotation) { m_rotation = p_rotation; }
	Basis get_mat_rotation() { return m_rotation; }
	Quat get_quat_rotation() { return q_rotation; }
	void set_linear_velocity(const Vector3 &p_velocity) { linear_velocity = p_velocity; }
	Vector3 get_linear_velocity() { return linear_velocity; }
	void set_angular_velocity(const Vector3 &p_velocity) { angular_velocity = p_velocity; }
	Vector3 get_angular_velocity() { return angular_velocity; }
	void set_pelto_hand_interation(float p_value) { press_val = p_value; }
	float get_pelto_hand_interation() { return press_val; }
	void set_tracker_tracking_type(int p_type) { tracking_type = p_type; }
	int get_tracker_tracking_type() { return tracking_type; }

	// Derives the pose from rotation and position; an inactive tracker keeps its old one.
	void update_tracker_pose();
	Transform get_tracker_pose() { return pose; }
	// These two scale the combined pose for good: calls add up until the next update.
	Transform get_tracker_pose_combine_transform(const Transform &p_trans_in);
	Transform get_tracker_pose_combine_scale(const Vector3 &p_scale_in);
	// Trackers on legs and waist look the other way than the body they are strapped to.
	Transform get_pelto_pose_aligned();
};

class InputEventJoypadButton : public InputEvent {
	OBJECT_CLASS(InputEventJoypadButton, InputEvent);

	// `JoystickList`.
	int button_index = 0;
	bool pressed = false;
	float pressure = 0;

protected:
	static void _bind_methods();

public:
	void set_button_index(int p_index) { button_index = p_index; }
	int get_button_index() const { return button_index; }
	void set_pressed(bool p_pressed) { pressed = p_pressed; }
	bool is_pressed() const override { return pressed; }
	void set_pressure(float p_pressure) { pressure = p_pressure; }
	float get_pressure() const { return pressure; }

	String as_text() const override;
	bool action_match(const Ref<InputEvent> &p_event, bool *r_pressed, float *r_strength, float p_deadzone) const override;
	bool shortcut_match(const Ref<InputEvent> &p_event) const override;
	bool is_action_type() const override { return true; }
};

class InputEventJoypadMotion : public InputEvent {
	OBJECT_CLASS(InputEventJoypadMotion, InputEvent);

	// `JoystickList`.
	int axis = 0;
	// -1 to 1.
	float axis_value = 0;

protected:
	static void _bind_methods();

public:
	void set_axis(int p_axis) { axis = p_axis; }
	int get_axis() const { return axis; }
	void set_axis_value(float p_value) { axis_value = p_value; }
	float get_axis_value() const { return axis_value; }
	// Past half of its way, whatever the dead zones of actions are.
	bool is_pressed() const override { return ABS(axis_value) >= 0.5f; }

	String as_text() const override;
	bool action_match(const Ref<InputEvent> &p_event, bool *r_pressed, float *r_strength, float p_deadzone) const override;
	bool is_action_type() const override { return true; }
};

class InputEventScreenDrag : public InputEvent {
	OBJECT_CLASS(InputEventScreenDrag, InputEvent);

	// Of the finger.
	int index = 0;
	Vector2 position;
	// Since the previous drag.
	Vector2 relative;
	// In pixels a second.
	Vector2 speed;

protected:
	static void _bind_methods();

public:
	void set_index(int p_index) { index = p_index; }
	int get_index() const { return index; }
	void set_position(const Vector2 &p_position) { position = p_position; }
	Vector2 get_position() const { return position; }
	void set_relative(const Vector2 &p_relative) { relative = p_relative; }
	Vector2 get_relative() const { return relative; }
	void set_speed(const Vector2 &p_speed) { speed = p_speed; }
	Vector2 get_speed() const { return speed; }

	String as_text() const override;
	Ref<InputEvent> xformed_by(const Transform2D &p_xform, const Vector2 &p_local_ofs = Vector2()) const override;
};

class InputEventScreenTouch : public InputEvent {
	OBJECT_CLASS(InputEventScreenTouch, InputEvent);

	// Of the finger.
	int index = 0;
	Vector2 position;
	bool pressed = false;

protected:
	static void _bind_methods();

public:
	void set_index(int p_index) { index = p_index; }
	int get_index() const { return index; }
	void set_position(const Vector2 &p_position) { position = p_position; }
	Vector2 get_position() const { return position; }
	void set_pressed(bool p_pressed) { pressed = p_pressed; }
	bool is_pressed() const override { return pressed; }

	String as_text() const override;
	Ref<InputEvent> xformed_by(const Transform2D &p_xform, const Vector2 &p_local_ofs = Vector2()) const override;
};

// Triggers an action of the input map by its name.
class InputEventAction : public InputEvent {
	OBJECT_CLASS(InputEventAction, InputEvent);

	StringName action;
	bool pressed = false;
	// 0 to 1.
	float strength = 1;

protected:
	static void _bind_methods();

public:
	void set_action(const StringName &p_action) { action = p_action; }
	StringName get_action() const { return action; }
	void set_pressed(bool p_pressed) { pressed = p_pressed; }
	bool is_pressed() const override { return pressed; }
	void set_strength(float p_strength) { strength = CLAMP(p_strength, 0.0f, 1.0f); }
	float get_strength() const { return strength; }

	// By name alone, without the input map.
	virtual bool is_action(const StringName &p_action) const { return action == p_action; }

	String as_text() const override;
	bool action_match(const Ref<InputEvent> &p_event, bool *r_pressed, float *r_strength, float p_deadzone) const override;
	bool shortcut_match(const Ref<InputEvent> &p_event) const override;
	bool is_action_type() const override { return true; }
};

class InputEventGesture : public InputEventWithModifiers {
	OBJECT_CLASS(InputEventGesture, InputEventWithModifiers);

	Vector2 position;

protected:
	static void _bind_methods();

public:
	void set_position(const Vector2 &p_position) { position = p_position; }
	Vector2 get_position() const { return position; }
};

class InputEventMagnifyGesture : public InputEventGesture {
	OBJECT_CLASS(InputEventMagnifyGesture, InputEventGesture);

	float factor = 1;

protected:
	static void _bind_methods();

public:
	void set_factor(float p_factor) { factor = p_factor; }
	float get_factor() const { return factor; }

	String as_text() const override;
	Ref<InputEvent> xformed_by(const Transform2D &p_xform, const Vector2 &p_local_ofs = Vector2()) const override;
};

class InputEventPanGesture : public InputEventGesture {
	OBJECT_CLASS(InputEventPanGesture, InputEventGesture);

	Vector2 delta;

protected:
	static void _bind_methods();

public:
	void set_delta(const Vector2 &p_delta) { delta = p_delta; }
	Vector2 get_delta() const { return delta; }

	String as_text() const override;
	Ref<InputEvent> xformed_by(const Transform2D &p_xform, const Vector2 &p_local_ofs = Vector2()) const override;
};

// One message as `MIDIDriver::parse_packet` reads it.
class InputEventMIDI : public InputEvent {
	OBJECT_CLASS(InputEventMIDI, InputEvent);

	int channel = 0;
	int message = 0;
	int pitch = 0;
	int velocity = 0;
	int instrument = 0;
	int pressure = 0;
	int controller_number = 0;
	int controller_value = 0;

protected:
	static void _bind_methods();

public:
	void set_channel(int p_channel) { channel = p_channel; }
	int get_channel() const { return channel; }
	void set_message(int p_message) { message = p_message; }
	int get_message() const { return message; }
	void set_pitch(int p_pitch) { pitch = p_pitch; }
	int get_pitch() const { return pitch; }
	void set_velocity(int p_velocity) { velocity = p_velocity; }
	int get_velocity() const { return velocity; }
	void set_instrument(int p_instrument) { instrument = p_instrument; }
	int get_instrument() const { return instrument; }
	void set_pressure(int p_pressure) { pressure = p_pressure; }
	int get_pressure() const { return pressure; }
	void set_controller_number(int p_number) { controller_number = p_number; }
	int get_controller_number() const { return controller_number; }
	void set_controller_value(int p_value) { controller_value = p_value; }
	int get_controller_value() const { return controller_value; }

	String as_text() const override;
};
