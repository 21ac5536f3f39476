// Joypads, and trackers of heads and hands.
#include "core/engine/os.h"
#include "core/input/input_default.h"
#include "core/input/joypad_mappings.h"
#include "core/math/math_funcs.h"

#include <iterator>

// Turns what joypads report in their own numbers into events, and keeps the pads, their mappings,
// the vibration requests and the tracker ids. A reading is compared with the pad's last one, goes
// through its mapping if it has one, and is sent with `parse_input_event`. A pad therefore has two
// states: the raw one in `joy_names`, and the one after mapping, which `is_joy_button_pressed` and
// `get_joy_axis` answer from. The lock is held in short blocks that end before an event or a
// signal goes out.
static constexpr const char *JOY_BUTTON_NAMES[] = { "Face Button Bottom", "Face Button Right", "Face Button Left", "Face Button Top", "L",
	"R", "L2", "R2", "L3", "R3", "Select", "Start", "DPAD Up", "DPAD Down", "DPAD Left", "DPAD Right", "Misc 1", "Paddle 1", "Paddle 2",
	"Paddle 3", "Paddle 4", "Touchpad" };
static constexpr const char *JOY_AXIS_NAMES[] = { "Left Stick X", "Left Stick Y", "Right Stick X", "Right Stick Y", "", "", "L2", "R2", "",
	"" };
// Catches a name left out, or two strings joined by a missing comma. It does not see a wrong
// order: a name's place in the table has to equal its constant.
static_assert(std::size(JOY_BUTTON_NAMES) == JOY_BUTTON_MAX && std::size(JOY_AXIS_NAMES) == JOY_AXIS_MAX);

InputDefault::InputDefault() {
	// The built-in mappings go in before the user's. `joy_connection_changed` searches from the
	// end, so for the same GUID the user's wins.
	for (const char *mapping : JOYPAD_MAPPINGS) {
		parse_mapping(mapping);
	}
	// The user's own.
	for (const String &mapping : OS::get_singleton()->get_environment("SDL_GAMECONTROLLERCONFIG").split("\n", false)) {
		// The result is ignored: a line that does not parse is skipped and the rest still count.
		parse_mapping(mapping);
	}
}

// Which pads there are, and their mappings.

bool InputDefault::parse_mapping(const String &p_mapping) {
	JoyDeviceMapping mapping;
	if (!JoyDeviceMapping::parse(p_mapping, &mapping)) {
		return false;
	}
	MutexLock guard(lock);
	mapping_db.push_back(mapping);
	return true;
}

// The lock is held from the parsing to the last pad, so the entry at the end of `mapping_db` is
// surely the one just added. `parse_mapping` takes the same lock again, which needs a recursive
// mutex.
void InputDefault::add_joy_mapping(const String &p_mapping, bool p_update_existing) {
	MutexLock guard(lock);
	if (!parse_mapping(p_mapping) || !p_update_existing) {
		return;
	}
	const JoyDeviceMapping &mapping = mapping_db[mapping_db.size() - 1];
	for (Map<int, Joypad>::Element *E = joy_names.front(); E; E = E->next()) {
		if (E->get().guid == mapping.guid) {
			E->get().is_mapped = true;
			E->get().mapping = mapping;
		}
	}
}

void InputDefault::remove_joy_mapping(const String &p_guid) {
	MutexLock guard(lock);
	// Runs backwards, as a removal shifts the entries behind it. It does not stop at the first
	// match, since the same GUID may have been added several times.
	for (int i = mapping_db.size() - 1; i >= 0; --i) {
		if (mapping_db[i].guid == p_guid) {
			mapping_db.remove(i);
		}
	}
	for (Map<int, Joypad>::Element *E = joy_names.front(); E; E = E->next()) {
		if (E->get().guid == p_guid) {
			// The pad stays connected and reports its own numbers from now on.
			E->get().is_mapped = false;
			E->get().mapping = JoyDeviceMapping();
		}
	}
}

// Gives the lowest free id, or -1 when all 16 are taken. A pad that left keeps its entry with
// `connected` false, so its id is given out again. Nothing is reserved: until a pad is connected
// under the id, the next call returns the same one.
int InputDefault::get_unused_joy_id() const {
	MutexLock guard(lock);
	for (int i = 0; i < DEVICE_COUNT; ++i) {
		const Map<int, Joypad>::Element *joypad = joy_names.find(i);
		if (!joypad || !joypad->get().connected) {
			return i;
		}
	}
	return -1;
}

void InputDefault::joy_connection_changed(int p_device, bool p_connected, const String &p_name, const String &p_guid) {
	Joypad joypad;
	joypad.connected = p_connected;
	if (p_connected) {
		joypad.name = p_name;
		String guid = p_guid;
		// Writes the low byte of up to 16 characters as two hex digits each: a pad named "Pad"
		// gets "506164". With a GUID given, the loop does not run.
		for (int i = 0; p_guid.empty() && i < MIN(p_name.length(), 16); ++i) {
			guid += vformat("%02x", p_name[i] & 0xFF);
		}
		joypad.guid = guid;
		MutexLock guard(lock);
		// From the newest mapping to the oldest, stopping at the first match, so a later one
		// overrides an earlier one. The mapping's name replaces the reported one.
		for (int i = mapping_db.size() - 1; i >= 0 && !joypad.is_mapped; --i) {
			if (mapping_db[i].guid == guid) {
				joypad.is_mapped = true;
				joypad.mapping = mapping_db[i];
				joypad.name = mapping_db[i].name;
			}
		}
	} else {
		// Has to come before the entry is replaced, and without the lock, because it sends events.
		_release_joypad(p_device);
	}
	{
		MutexLock guard(lock);
		// Replaces the whole entry, so the raw buttons, axes and hat start from rest. For a pad
		// that left, the name, GUID and mapping are gone too.
		joy_names[p_device] = joypad;
	}
	emit_signal("joy_connection_changed", p_device, p_connected);
}

// A pad that goes lets go of what it held.
void InputDefault::_release_joypad(int p_device) {
	// Goes through the numbers after mapping, not `button_states`: raw button 3 may be holding
	// button 0. The range is the raw one, because a pad without a mapping sends its own numbers up
	// to 127.
	for (int i = 0; i < RAW_BUTTON_COUNT; ++i) {
		if (is_joy_button_pressed(p_device, i)) {
			_send_joy_button_event(p_device, i, false);
		}
	}
	for (int i = 0; i < JOY_AXIS_MAX; ++i) {
		if (get_joy_axis(p_device, i) != 0) {
			_send_joy_axis_event(p_device, i, 0);
		}
	}
}

Array InputDefault::get_connected_joypads() {
	MutexLock guard(lock);
	Array joypads;
	for (const Map<int, Joypad>::Element *E = joy_names.front(); E; E = E->next()) {
		if (E->get().connected) {
			joypads.push_back(E->key());
		}
	}
	return joypads;
}

String InputDefault::get_joy_name(int p_device) {
	MutexLock guard(lock);
	const Map<int, Joypad>::Element *joypad = joy_names.find(p_device);
	return joypad ? String(joypad->get().name) : String();
}

String InputDefault::get_joy_guid(int p_device) const {
	MutexLock guard(lock);
	// Only an id that never had an entry fails here. A pad that left still has one, with an empty
	// GUID.
	FAIL_IF_V(!joy_names.has(p_device), "");
	return joy_names[p_device].guid;
}

bool InputDefault::is_joy_known(int p_device) {
	MutexLock guard(lock);
	const Map<int, Joypad>::Element *joypad = joy_names.find(p_device);
	return joypad && joypad->get().is_mapped;
}

// What they report. An event may run scripts that connect or disconnect pads: nothing is kept across one.

void InputDefault::_send_joy_button_event(int p_device, int p_button, bool p_pressed) {
	Ref<InputEventJoypadButton> event(memnew(InputEventJoypadButton));
	event->set_device(p_device);
	event->set_button_index(p_button);
	event->set_pressed(p_pressed);
	parse_input_event(event);
}

void InputDefault::_send_joy_axis_event(int p_device, int p_axis, float p_value) {
	Ref<InputEventJoypadMotion> event(memnew(InputEventJoypadMotion));
	event->set_device(p_device);
	event->set_axis(p_axis);
	event->set_axis_value(p_value);
	parse_input_event(event);
}

// The triggers are buttons that also have an axis.
static int get_trigger_axis(int p_button) { return p_button == JOY_L2 ? JOY_ANALOG_L2 : p_button == JOY_R2 ? JOY_ANALOG_R2 : -1; }

void InputDefault::joy_button(int p_device, int p_button, bool p_pressed) {
	FAIL_INDEX(p_button, RAW_BUTTON_COUNT);
	bool is_mapped;
	JoyDeviceMapping::Output output;
	{
		MutexLock guard(lock);
		Joypad &joypad = joy_names[p_device];
		// Drivers may report the same state again; only a change goes on.
		if (joypad.button_states[p_button] == p_pressed) {
			return;
		}
		joypad.button_states[p_button] = p_pressed;
		is_mapped = joypad.is_mapped;
		// Copied under the lock, since the mapping may be replaced as soon as the lock is free.
		output = joypad.mapping.map_button(p_button);
	}
	if (!is_mapped) {
		_send_joy_button_event(p_device, p_button, p_pressed);
		return;
	}
	if (output.kind == JoyDeviceMapping::BINDING_BUTTON) {
		// The axis goes first, so whoever handles the button event already finds the trigger at 1
		// or 0.
		if (const int axis = get_trigger_axis(output.index); axis != -1) {
			_send_joy_axis_event(p_device, axis, p_pressed ? 1 : 0);
		}
		_send_joy_button_event(p_device, output.index, p_pressed);
	} else if (output.kind == JoyDeviceMapping::BINDING_AXIS) {
		_send_joy_axis_event(p_device, output.index, p_pressed ? output.value : 0);
	}
}

void InputDefault::joy_axis(int p_device, int p_axis, const JoyAxisReading &p_reading) {
	FAIL_INDEX(p_axis, JOY_AXIS_MAX);
	const float value = p_reading.value;
	// A minimum of 0 means a reading from 0 to 1 with its middle at 0.5. Others have their middle
	// at 0.
	const bool is_one_sided = p_reading.min == 0;
	float last;
	{
		MutexLock guard(lock);
		last = joy_names[p_device].axis_values[p_axis];
	}
	if (last == value) {
		return;
	}
	// An axis that jumps from one side to the other was in the middle meanwhile: what it held down there is let go first.
	if (is_one_sided && (last < 0.25f || last > 0.75f) && (value - 0.5f) * (last - 0.5f) < 0) {
		// From 0.9 to 0.1, a reading of 0.6 is put in between. It lies on the old side of 0.5, so
		// the inner call does not call itself again.
		joy_axis(p_device, p_axis, { 0, value < 0.5f ? 0.6f : 0.4f });
	} else if (Math::abs(last) > 0.5f && value * last <= 0) {
		// From 0.8 to -0.9, a reading of 0.1 comes first. It keeps the old sign, so it still
		// counts for the old side but is too small to hold a button there.
		joy_axis(p_device, p_axis, { p_reading.min, last > 0 ? 0.1f : -0.1f });
	}

	// What a pad without a mapping sends: the same axis, with a one-sided value spread from -1 to
	// 1, so 0 becomes -1 and 0.75 becomes 0.5.
	JoyDeviceMapping::Output output = { JoyDeviceMapping::BINDING_AXIS, p_axis, is_one_sided ? 2 * value - 1 : value };
	{
		MutexLock guard(lock);
		Joypad &joypad = joy_names[p_device];
		// Written after the step in between, which has stored its own value here.
		joypad.axis_values[p_axis] = value;
		if (joypad.is_mapped) {
			output = joypad.mapping.map_axis(p_axis, output.value);
		}
	}
	if (output.kind == JoyDeviceMapping::BINDING_AXIS) {
		_send_joy_axis_event(p_device, output.index, output.value);
		return;
	}
	if (output.kind != JoyDeviceMapping::BINDING_BUTTON) {
		return;
	}
	if (const int axis = get_trigger_axis(output.index); axis != -1) {
		// Trigger axes run from 0 to 1, so a two-sided reading is squeezed: -1 gives 0 and 0 gives
		// 0.5. This is sent at each change, even when the button below stays as it is.
		_send_joy_axis_event(p_device, axis, is_one_sided ? value : value * 0.5f + 0.5f);
	}
	const bool is_pressed = output.value > 0.5f;
	// An axis reports many values while it is held, and only crossing 0.5 makes a button event.
	if (is_pressed == is_joy_button_pressed(p_device, output.index)) {
		return;
	}
	_send_joy_button_event(p_device, output.index, is_pressed);
	// Nobody can press both sides of a directional pad.
	static constexpr int OPPOSITES[] = { JOY_DPAD_DOWN, JOY_DPAD_UP, JOY_DPAD_RIGHT, JOY_DPAD_LEFT };
	if (output.index >= JOY_DPAD_UP && output.index <= JOY_DPAD_RIGHT) {
		const int opposite = OPPOSITES[output.index - JOY_DPAD_UP];
		// Asked after the event above, whose handlers may have changed it. `OPPOSITES` follows the
		// order up, down, left, right of the constants.
		if (is_joy_button_pressed(p_device, opposite)) {
			_send_joy_button_event(p_device, opposite, false);
		}
	}
}

void InputDefault::joy_hat(int p_device, int p_hat_mask) {
	JoyDeviceMapping::Output outputs[JoyDeviceMapping::HAT_DIRECTIONS];
	// In the order of the mask's bits, which differs from that of the constants.
	static constexpr int DIRECTIONS[] = { JOY_DPAD_UP, JOY_DPAD_RIGHT, JOY_DPAD_DOWN, JOY_DPAD_LEFT };
	for (int i = 0; i < JoyDeviceMapping::HAT_DIRECTIONS; ++i) {
		outputs[i] = { JoyDeviceMapping::BINDING_BUTTON, DIRECTIONS[i], 0 };
	}
	int changed;
	{
		MutexLock guard(lock);
		Joypad &joypad = joy_names[p_device];
		// The bits that differ: from 1 (up) to 3 (up and right) leaves 2, so only right is sent
		// and up stays held.
		changed = joypad.hat_state ^ p_hat_mask;
		joypad.hat_state = p_hat_mask;
		if (joypad.is_mapped) {
			joypad.mapping.map_hat(0, outputs);
		}
	}
	for (int i = 0; i < JoyDeviceMapping::HAT_DIRECTIONS; ++i) {
		const bool is_pressed = p_hat_mask & 1 << i;
		if (!(changed & 1 << i)) {
			continue;
		}
		if (outputs[i].kind == JoyDeviceMapping::BINDING_BUTTON) {
			_send_joy_button_event(p_device, outputs[i].index, is_pressed);
		} else {
			_send_joy_axis_event(p_device, outputs[i].index, is_pressed ? outputs[i].value : 0);
		}
	}
}

float InputDefault::get_joy_axis(int p_device, int p_axis) const {
	MutexLock guard(lock);
	const Map<int, float>::Element *value = joy_axis_values.find(combined_key(p_axis, p_device));
	// An axis that has sent nothing yet, or an unknown device, reads as 0.
	return value ? value->get() : 0;
}

bool InputDefault::is_joy_button_pressed(int p_device, int p_button, bool p_background_only) const {
	MutexLock guard(lock);
	return _is_heard(p_background_only) && pressed_joy_buttons.has(combined_key(p_button, p_device));
}

// Names of buttons and axes.

String InputDefault::get_joy_button_string(int p_button) {
	FAIL_INDEX_V(p_button, JOY_BUTTON_MAX, "");
	return JOY_BUTTON_NAMES[p_button];
}

String InputDefault::get_joy_axis_string(int p_axis) {
	FAIL_INDEX_V(p_axis, JOY_AXIS_MAX, "");
	return JOY_AXIS_NAMES[p_axis];
}

int InputDefault::get_joy_button_index_from_string(const String &p_button) {
	const int index = find_joy_name(JOY_BUTTON_NAMES, p_button);
	if (index == JOY_INVALID_OPTION) {
		FAIL_NOW_V(-1);
	}
	return index;
}

int InputDefault::get_joy_axis_index_from_string(const String &p_axis) {
	const int index = find_joy_name(JOY_AXIS_NAMES, p_axis);
	if (index == JOY_INVALID_OPTION) {
		FAIL_NOW_V(-1);
	}
	return index;
}

// Vibration. A request stays when it is over: whoever drives the pad sees by its time whether it is new.

void InputDefault::start_joy_vibration(int p_device, float p_weak_magnitude, float p_strong_magnitude, float p_duration) {
	// A strength outside 0 to 1 drops the whole request, and the one before stays in force.
	if (p_weak_magnitude >= 0 && p_weak_magnitude <= 1 && p_strong_magnitude >= 0 && p_strong_magnitude <= 1) {
		MutexLock guard(lock);
		joy_vibrations[p_device] = { p_weak_magnitude, p_strong_magnitude, p_duration, OS::get_singleton()->get_ticks_usec() };
	}
}

// Stopping is a request of its own with zero strengths. Its new timestamp is what tells the driver
// of the pad about it.
void InputDefault::stop_joy_vibration(int p_device) { start_joy_vibration(p_device, 0, 0, 0); }

InputDefault::VibrationInfo InputDefault::_get_joy_vibration(int p_device) const {
	MutexLock guard(lock);
	const Map<int, VibrationInfo>::Element *vibration = joy_vibrations.find(p_device);
	return vibration ? vibration->get() : VibrationInfo();
}

Vector2 InputDefault::get_joy_vibration_strength(int p_device) {
	const VibrationInfo vibration = _get_joy_vibration(p_device);
	return Vector2(vibration.weak_magnitude, vibration.strong_magnitude);
}

void InputDefault::vibrate_handheld(int p_duration_ms) { OS::get_singleton()->vibrate_handheld(p_duration_ms); }

// Trackers.

int InputDefault::get_unused_tracker_id() const {
	MutexLock guard(lock);
	for (int i = 0; i < DEVICE_COUNT; ++i) {
		if (!connected_trackers.has(i)) {
			return i;
		}
	}
	return -1;
}

// Only marks the id as taken or free for `get_unused_tracker_id`; no signal goes out.
void InputDefault::tracker_connection_changed(int p_id, bool p_connected, const String &p_name) {
	MutexLock guard(lock);
	if (p_connected) {
		connected_trackers.insert(p_id);
	} else {
		connected_trackers.erase(p_id);
	}
}

// The shorter forms end here, with -1 for a press value or tracking type they do not have. Unlike
// the joypad readings, nothing is compared with the last one: each call makes an event, even for a
// tracker that did not move. The event is filled in completely before it is parsed, as its
// handlers may run at once.
void InputDefault::set_tracker_transform_with_velocity_with_press_with_tracktype(int p_id, int p_kind, const Basis &p_basis,
		const Vector3 &p_origin, const Vector3 &p_angular_velocity, const Vector3 &p_linear_velocity, float p_press_value,
		int p_tracking_type) {
	Ref<InputTrackerMotion> motion(memnew(InputTrackerMotion));
	motion->set_device(p_id);
	motion->set_state(true);
	motion->set_tracker_type(InputTrackerMotion::TrackerGeneric(p_kind));
	motion->set_position(p_origin);
	motion->set_mat_rotation(p_basis);
	motion->set_angular_velocity(p_angular_velocity);
	motion->set_linear_velocity(p_linear_velocity);
	motion->set_pelto_hand_interation(p_press_value);
	motion->set_tracker_tracking_type(p_tracking_type);
	motion->update_tracker_pose();
	parse_input_event(motion);
}
