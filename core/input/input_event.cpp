/*
 * Gives input events their behaviour: matching against actions and shortcuts, moving into another
 * coordinate space, merging mouse motions, printing as text and binding to scripts. The action
 * queries hand the event to InputMap and interpret the pressed state and strength that come back.
 * In action_match and shortcut_match the event the method is called on is the pattern, and the
 * argument is the input being tested. The xformed_by overrides leave the original alone and return
 * a new event started by copy_common. Trackers stand apart: update_tracker_pose derives their
 * poses from stored tracking values and has to run before the poses are read.
 */
#include "core/input/input_event.h"

#include "core/input/input_codes.h"
#include "core/input/input_map.h"
#include "core/input/keyboard.h"
#include "core/object/class_db.h"

// A new event of the same class with all that every event and every class with modifiers has. Events without modifiers also leave
// their window behind.
template <typename T>
static Ref<T> copy_common(const T &p_event) {
	// The Ref is const but the event behind it is not, so callers can go on filling in the copy.
	// They have to: the local position and whatever else belongs to the concrete class are not
	// copied here.
	const Ref<T> copy(memnew(T));
	copy->set_device(p_event.get_device());
	// if constexpr drops the branch at compile time. With a plain if, an event class without
	// modifiers would not compile, because the members used inside do not exist there.
	if constexpr (std::is_base_of_v<InputEventWithModifiers, T>) {
		copy->hvk_set_win_rid(p_event.hvk_get_win_rid());
		copy->set_modifiers_from_event(p_event);
	}
	if constexpr (std::is_base_of_v<InputEventMouse, T>) {
		// The global position is carried over untransformed: it stays in its original space while
		// xformed_by computes a new local position.
		copy->set_global_position(p_event.get_global_position());
		copy->set_button_mask(p_event.get_button_mask());
	}
	return copy;
}

// The outputs of a match for events that are either pressed or not.
static void write_pressed(bool p_pressed, bool *r_pressed, float *r_strength) {
	// Either output may be null when the caller does not want it.
	if (r_pressed) {
		*r_pressed = p_pressed;
	}
	// The strength is all or nothing, with no values in between. It is 1 only if r_pressed was
	// passed too, so a caller that wants the strength has to ask for the pressed state as well.
	if (r_strength) {
		*r_strength = r_pressed && p_pressed ? 1 : 0;
	}
}

static String bool_text(bool p_value) { return p_value ? "true" : "false"; }

bool InputEvent::is_action(const StringName &p_action) const {
	// Ref takes a non-const pointer, hence the cast. The temporary Ref counts as an owner, so the
	// event must already be held by another Ref; otherwise dropping the temporary would free the
	// event. The three queries below depend on the same rule.
	return InputMap::get_singleton()->event_is_action(Ref<InputEvent>(const_cast<InputEvent *>(this)), p_action);
}

// The event must belong to the action, the action must read as down, and the event must not be an
// echo unless p_allow_echo is set. The status call has to stay first, because it fills is_down,
// which the next operand reads.
bool InputEvent::is_action_pressed(const StringName &p_action, bool p_allow_echo) const {
	bool is_down = false;
	const Ref<InputEvent> event(const_cast<InputEvent *>(this));
	return InputMap::get_singleton()->event_get_action_status(event, p_action, &is_down) && is_down && (p_allow_echo || !is_echo());
}

// Not the negation of is_action_pressed: an event that does not belong to the action gives false
// in both. So does an echo of a held key when echoes are not allowed.
bool InputEvent::is_action_released(const StringName &p_action) const {
	bool is_down = false;
	const Ref<InputEvent> event(const_cast<InputEvent *>(this));
	return InputMap::get_singleton()->event_get_action_status(event, p_action, &is_down) && !is_down;
}

// An event outside the action gives 0. is_down is not read here, but write_pressed reports a
// strength of 1 only to callers that also pass a place for the pressed state, so leaving it out
// could turn a press into 0.
float InputEvent::get_action_strength(const StringName &p_action) const {
	bool is_down = false;
	float strength = 0;
	const Ref<InputEvent> event(const_cast<InputEvent *>(this));
	return InputMap::get_singleton()->event_get_action_status(event, p_action, &is_down, &strength) ? strength : 0;
}

// The base version hands back the same object, not a copy, for events that have nothing to
// transform. Code that changes the result may therefore be changing the original event.
Ref<InputEvent> InputEvent::xformed_by(const Transform2D &p_xform, const Vector2 &p_local_ofs) const {
	return Ref<InputEvent>(const_cast<InputEvent *>(this));
}

void InputEvent::_bind_methods() {
	ClassDB::bind_method({ "set_device", "device" }, &InputEvent::set_device);
	ClassDB::bind_method({ "get_device" }, &InputEvent::get_device);
	ClassDB::bind_method({ "hvk_set_win_rid", "hvk_win_rid" }, &InputEvent::hvk_set_win_rid);
	ClassDB::bind_method({ "hvk_get_win_rid" }, &InputEvent::hvk_get_win_rid);
	ClassDB::bind_method({ "is_action", "action" }, &InputEvent::is_action);
	// The value after the method pointer is the default for the last parameter: scripts may leave
	// out allow_echo and get false, just as they may leave out local_ofs in xformed_by below and
	// get a zero offset.
	ClassDB::bind_method({ "is_action_pressed", "action", "allow_echo" }, &InputEvent::is_action_pressed, false);
	ClassDB::bind_method({ "is_action_released", "action" }, &InputEvent::is_action_released);
	ClassDB::bind_method({ "get_action_strength", "action" }, &InputEvent::get_action_strength);
	ClassDB::bind_method({ "is_pressed" }, &InputEvent::is_pressed);
	ClassDB::bind_method({ "is_echo" }, &InputEvent::is_echo);
	ClassDB::bind_method({ "as_text" }, &InputEvent::as_text);
	ClassDB::bind_method({ "shortcut_match", "event" }, &InputEvent::shortcut_match);
	ClassDB::bind_method({ "is_action_type" }, &InputEvent::is_action_type);
	ClassDB::bind_method({ "accumulate", "with_event" }, &InputEvent::accumulate);
	ClassDB::bind_method({ "xformed_by", "xform", "local_ofs" }, &InputEvent::xformed_by, Vector2());

	// Properties find their accessors by the names given to bind_method above, so renaming a bound
	// method means changing the string here too.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "device"), "set_device", "get_device");
	BIND_PROPERTY(PropertyInfo(Variant::_RID, "hvk_win_rid"), "hvk_set_win_rid", "hvk_get_win_rid");
}

// Overwrites the flags instead of adding to them: a modifier held here but not in p_event ends up
// cleared.
void InputEventWithModifiers::set_modifiers_from_event(const InputEventWithModifiers &p_event) {
	shift = p_event.shift;
	alt = p_event.alt;
	control = p_event.control;
	meta = p_event.meta;
}

// The whole sets have to agree, so Shift differs from Shift+Alt even though one contains the
// other.
bool InputEventWithModifiers::has_same_modifiers(const InputEventWithModifiers &p_event) const {
	return get_modifier_mask() == p_event.get_modifier_mask();
}

// Each held modifier adds its own bit: Shift with Ctrl gives KEY_MASK_SHIFT | KEY_MASK_CTRL, and
// no modifier gives 0. That lets has_same_modifiers compare two sets with one test.
uint32_t InputEventWithModifiers::get_modifier_mask() const {
	return (shift ? KEY_MASK_SHIFT : 0) | (alt ? KEY_MASK_ALT : 0) | (meta ? KEY_MASK_META : 0) | (control ? KEY_MASK_CTRL : 0);
}

void InputEventWithModifiers::_bind_methods() {
	ClassDB::bind_method({ "set_alt", "enable" }, &InputEventWithModifiers::set_alt);
	ClassDB::bind_method({ "get_alt" }, &InputEventWithModifiers::get_alt);
	ClassDB::bind_method({ "set_shift", "enable" }, &InputEventWithModifiers::set_shift);
	ClassDB::bind_method({ "get_shift" }, &InputEventWithModifiers::get_shift);
	ClassDB::bind_method({ "set_control", "enable" }, &InputEventWithModifiers::set_control);
	ClassDB::bind_method({ "get_control" }, &InputEventWithModifiers::get_control);
	ClassDB::bind_method({ "set_metakey", "enable" }, &InputEventWithModifiers::set_metakey);
	ClassDB::bind_method({ "get_metakey" }, &InputEventWithModifiers::get_metakey);
	ClassDB::bind_method({ "set_command", "enable" }, &InputEventWithModifiers::set_command);
	ClassDB::bind_method({ "get_command" }, &InputEventWithModifiers::get_command);

	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "alt"), "set_alt", "get_alt");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "shift"), "set_shift", "get_shift");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "control"), "set_control", "get_control");
	// Object already has set_meta and get_meta for its metadata, so the accessors go by
	// set_metakey and get_metakey to keep clear of them, while the property itself is still called
	// meta.
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "meta"), "set_metakey", "get_metakey");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "command"), "set_command", "get_command");
}

String InputEventKey::as_text() const {
	String text = scancode_get_string(int32_t(scancode));
	// A key without a name gives an empty text, without the held modifiers either, so an empty
	// result tells the caller that there is nothing to show.
	if (text.empty()) {
		return text;
	}
	// Names are put in front one at a time, so the last entry of this table comes first in the
	// text. With Shift and Control held on A, the text grows from A to Shift+A to Control+Shift+A.
	// Reordering the table changes the text.
	const struct {
		bool is_held;
		int32_t key;
	} modifiers[] = { { get_metakey(), KEY_META }, { get_alt(), KEY_ALT }, { get_shift(), KEY_SHIFT }, { get_control(), KEY_CONTROL } };
	for (const auto &modifier : modifiers) {
		if (modifier.is_held) {
			text = String(find_scancode_name(modifier.key)) + "+" + text;
		}
	}
	return text;
}

bool InputEventKey::action_match(const Ref<InputEvent> &p_event, bool *r_pressed, float *r_strength, float p_deadzone) const {
	// Assigning to a Ref of another class casts, and leaves it null if the event is of a different
	// kind. The null test below thus covers both a missing event and one of the wrong type; the
	// other matchers work the same way.
	const Ref<InputEventKey> key = p_event;
	if (key.is_null() || key->scancode != scancode) {
		return false;
	}
	// A modifier may be let go before the key.
	const uint32_t code = get_scancode_with_modifiers();
	// On a press, the modifiers of this event must be held, but extra ones do no harm: a Ctrl+S
	// pattern matches Ctrl+Shift+S and rejects plain S. The scancodes are already known to be
	// equal, so only the modifiers can decide here.
	if (key->pressed && (key->get_scancode_with_modifiers() & code) != code) {
		return false;
	}
	write_pressed(key->pressed, r_pressed, r_strength);
	return true;
}

// Stricter than action_match: the modifiers must be exactly the same, so Ctrl+S does not match
// Ctrl+Shift+S. The pressed state is not looked at, so a release matches as well as a press, and a
// caller that wants only one of them has to check for it.
bool InputEventKey::shortcut_match(const Ref<InputEvent> &p_event) const {
	const Ref<InputEventKey> key = p_event;
	return key.is_valid() && key->get_scancode_with_modifiers() == get_scancode_with_modifiers();
}

void InputEventKey::_bind_methods() {
	ClassDB::bind_method({ "set_pressed", "pressed" }, &InputEventKey::set_pressed);
	ClassDB::bind_method({ "set_scancode", "scancode" }, &InputEventKey::set_scancode);
	ClassDB::bind_method({ "get_scancode" }, &InputEventKey::get_scancode);
	ClassDB::bind_method({ "set_unicode", "unicode" }, &InputEventKey::set_unicode);
	ClassDB::bind_method({ "get_unicode" }, &InputEventKey::get_unicode);
	ClassDB::bind_method({ "set_echo", "echo" }, &InputEventKey::set_echo);
	ClassDB::bind_method({ "get_scancode_with_modifiers" }, &InputEventKey::get_scancode_with_modifiers);

	// Only the setter is bound in this class. The getters is_pressed and is_echo named by these
	// properties are bound by InputEvent, and the other events with a pressed property rely on
	// that too.
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "pressed"), "set_pressed", "is_pressed");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "scancode"), "set_scancode", "get_scancode");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "unicode"), "set_unicode", "get_unicode");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "echo"), "set_echo", "is_echo");
}

// Mouse buttons and mouse motions inherit these bindings, so their own _bind_methods list only
// what they add.
void InputEventMouse::_bind_methods() {
	ClassDB::bind_method({ "set_button_mask", "button_mask" }, &InputEventMouse::set_button_mask);
	ClassDB::bind_method({ "get_button_mask" }, &InputEventMouse::get_button_mask);
	ClassDB::bind_method({ "set_position", "position" }, &InputEventMouse::set_position);
	ClassDB::bind_method({ "get_position" }, &InputEventMouse::get_position);
	ClassDB::bind_method({ "set_global_position", "global_position" }, &InputEventMouse::set_global_position);
	ClassDB::bind_method({ "get_global_position" }, &InputEventMouse::get_global_position);

	BIND_PROPERTY(PropertyInfo(Variant::INT, "button_mask"), "set_button_mask", "get_button_mask");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "position"), "set_position", "get_position");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "global_position"), "set_global_position", "get_global_position");
}

String InputEventMouseButton::as_text() const {
	// Indexed by the distance from BUTTON_LEFT, so the names must stay in the order of the button
	// codes and run without a gap up to BUTTON_XBUTTON2. A new button code in that range needs its
	// name at the same place.
	static constexpr const char *NAMES[] = { "BUTTON_LEFT", "BUTTON_RIGHT", "BUTTON_MIDDLE", "BUTTON_WHEEL_UP", "BUTTON_WHEEL_DOWN",
		"BUTTON_WHEEL_LEFT", "BUTTON_WHEEL_RIGHT", "BUTTON_XBUTTON1", "BUTTON_XBUTTON2" };
	// An index outside the table is printed as a number instead of being used to read past either
	// end.
	const bool has_name = button_index >= BUTTON_LEFT && button_index <= BUTTON_XBUTTON2;
	return "InputEventMouseButton : button_index=" + (has_name ? String(NAMES[button_index - BUTTON_LEFT]) : itos(button_index)) +
			", pressed=" + bool_text(pressed) + ", position=(" + String(get_position()) + "), button_mask=" + itos(get_button_mask()) +
			", doubleclick=" + bool_text(doubleclick);
}

Ref<InputEvent> InputEventMouseButton::xformed_by(const Transform2D &p_xform, const Vector2 &p_local_ofs) const {
	const Ref<InputEventMouseButton> copy = copy_common(*this);
	// The offset is added before the transform, so it is measured in the original space. With
	// position (10, 5), offset (2, 3) and a transform that scales by 2, the sum (12, 8) becomes
	// (24, 16).
	copy->set_position(p_xform.xform(get_position() + p_local_ofs));
	copy->pressed = pressed;
	copy->doubleclick = doubleclick;
	copy->factor = factor;
	copy->button_index = button_index;
	return copy;
}

// Only the button index is compared; modifiers, position and double clicks make no difference. The
// deadzone has no use for a button that is either up or down.
bool InputEventMouseButton::action_match(const Ref<InputEvent> &p_event, bool *r_pressed, float *r_strength, float p_deadzone) const {
	const Ref<InputEventMouseButton> button = p_event;
	if (button.is_null() || button->button_index != button_index) {
		return false;
	}
	write_pressed(button->pressed, r_pressed, r_strength);
	return true;
}

void InputEventMouseButton::_bind_methods() {
	ClassDB::bind_method({ "set_factor", "factor" }, &InputEventMouseButton::set_factor);
	ClassDB::bind_method({ "get_factor" }, &InputEventMouseButton::get_factor);
	ClassDB::bind_method({ "set_button_index", "button_index" }, &InputEventMouseButton::set_button_index);
	ClassDB::bind_method({ "get_button_index" }, &InputEventMouseButton::get_button_index);
	ClassDB::bind_method({ "set_pressed", "pressed" }, &InputEventMouseButton::set_pressed);
	ClassDB::bind_method({ "set_doubleclick", "doubleclick" }, &InputEventMouseButton::set_doubleclick);
	ClassDB::bind_method({ "is_doubleclick" }, &InputEventMouseButton::is_doubleclick);

	BIND_PROPERTY(PropertyInfo(Variant::REAL, "factor"), "set_factor", "get_factor");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "button_index"), "set_button_index", "get_button_index");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "pressed"), "set_pressed", "is_pressed");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "doubleclick"), "set_doubleclick", "is_doubleclick");
}

String InputEventMouseMotion::as_text() const {
	String mask;
	// The cases cover a single held button. Left and right together equal none of them, so such a
	// combination, like an empty mask, is printed as a number.
	switch (get_button_mask()) {
		case BUTTON_MASK_LEFT: mask = "BUTTON_MASK_LEFT"; break;
		case BUTTON_MASK_RIGHT: mask = "BUTTON_MASK_RIGHT"; break;
		case BUTTON_MASK_MIDDLE: mask = "BUTTON_MASK_MIDDLE"; break;
		case BUTTON_MASK_XBUTTON1: mask = "BUTTON_MASK_XBUTTON1"; break;
		case BUTTON_MASK_XBUTTON2: mask = "BUTTON_MASK_XBUTTON2"; break;
		default: mask = itos(get_button_mask()); break;
	}
	return "InputEventMouseMotion : button_mask=" + mask + ", position=(" + String(get_position()) + "), relative=(" + String(relative) +
			"), speed=(" + String(speed) + "), pressure=(" + rtos(pressure) + "), tilt=(" + String(tilt) + ")";
}

Ref<InputEvent> InputEventMouseMotion::xformed_by(const Transform2D &p_xform, const Vector2 &p_local_ofs) const {
	const Ref<InputEventMouseMotion> copy = copy_common(*this);
	copy->set_position(p_xform.xform(get_position() + p_local_ofs));
	copy->pressure = pressure;
	copy->tilt = tilt;
	// Movement and speed are differences, not points, so only the basis applies and the origin of
	// the transform must stay out. With a scale of 2 and an origin of (100, 0), position (10, 5)
	// becomes (120, 10) when the offset is zero, but relative (3, 1) becomes (6, 2).
	copy->relative = p_xform.basis_xform(relative);
	copy->speed = p_xform.basis_xform(speed);
	return copy;
}

// Folds a later motion into this one, so that a run of motions can be delivered as a single event.
// It refuses, and changes nothing, if the other event is no mouse motion or if the pressed state,
// buttons or modifiers differ, since merging would then hide that change. After false the caller
// still has to deliver the other event itself.
bool InputEventMouseMotion::accumulate(const Ref<InputEvent> &p_with_event) {
	const Ref<InputEventMouseMotion> motion = p_with_event;
	if (motion.is_null() || motion->is_pressed() != is_pressed() || motion->get_button_mask() != get_button_mask() ||
			!motion->has_same_modifiers(*this)) {
		return false;
	}
	// Position and speed take the latest values, while pressure and tilt keep those of this event.
	set_position(motion->get_position());
	set_global_position(motion->get_global_position());
	speed = motion->speed;
	// Summed, not replaced, so no movement is lost: (3, 1) followed by (2, -4) gives (5, -3).
	relative += motion->relative;
	return true;
}

void InputEventMouseMotion::_bind_methods() {
	ClassDB::bind_method({ "set_tilt", "tilt" }, &InputEventMouseMotion::set_tilt);
	ClassDB::bind_method({ "get_tilt" }, &InputEventMouseMotion::get_tilt);
	ClassDB::bind_method({ "set_pressure", "pressure" }, &InputEventMouseMotion::set_pressure);
	ClassDB::bind_method({ "get_pressure" }, &InputEventMouseMotion::get_pressure);
	ClassDB::bind_method({ "set_relative", "relative" }, &InputEventMouseMotion::set_relative);
	ClassDB::bind_method({ "get_relative" }, &InputEventMouseMotion::get_relative);
	ClassDB::bind_method({ "set_speed", "speed" }, &InputEventMouseMotion::set_speed);
	ClassDB::bind_method({ "get_speed" }, &InputEventMouseMotion::get_speed);

	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "tilt"), "set_tilt", "get_tilt");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "pressure"), "set_pressure", "get_pressure");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "relative"), "set_relative", "get_relative");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "speed"), "set_speed", "get_speed");
}

// While the tracker is inactive nothing is written, so the poses from the last active update stay
// readable. Changes to m_rotation or position show up in the poses only after this call.
void InputTrackerMotion::update_tracker_pose() {
	if (is_active) {
		q_rotation = m_rotation.get_rotation_quat();
		pose = Transform(m_rotation, position);
		// Starts afresh from the tracked pose and drops any scale that
		// get_tracker_pose_combine_scale has put into combined_pose since the last update.
		combined_pose = pose;
	}
}

// Scales the stored combined_pose, not a copy, so calls between two updates multiply: scaling by 2
// twice returns a basis scaled by 4. The origin is left as tracked.
Transform InputTrackerMotion::get_tracker_pose_combine_scale(const Vector3 &p_scale_in) {
	combined_pose.basis.scale(p_scale_in);
	return combined_pose;
}

// Only the scale of the given transform counts; its rotation and origin are ignored. The result
// builds on the same stored pose as get_tracker_pose_combine_scale, so calls to either one add to
// the other's effect.
Transform InputTrackerMotion::get_tracker_pose_combine_transform(const Transform &p_trans_in) {
	return get_tracker_pose_combine_scale(p_trans_in.basis.get_scale());
}

// Starts from pose as the last update left it and computes the result anew on each call, keeping
// it in pelto_pose_aligned. Trackers other than the legs and the waist get pose back unchanged.
Transform InputTrackerMotion::get_pelto_pose_aligned() {
	pelto_pose_aligned = pose;
	const bool is_leg = tracker_type == GEN_TRACKER_LEFT_LEG || tracker_type == GEN_TRACKER_RIGHT_LEG;
	if (!is_leg && tracker_type != GEN_TRACKER_WAIST) {
		return pelto_pose_aligned;
	}

	// Turned back about X, Y and Z one after the other; legs turn on about Y.
	const Basis &m = pose.basis;
	// The basis is read as turns about X, Y and Z multiplied in that order. Then m[0].z is sin(y),
	// m[1].z is -sin(x)cos(y), m[2].z is cos(x)cos(y), m[0].x is cos(y)cos(z) and m[0].y is
	// -cos(y)sin(z). This holds only for a basis without scale.
	const double sine_y = m[0].z;
	// Rounding can push sine_y slightly past 1 and the difference below zero; MAX keeps the square
	// root from giving NaN. Taking the positive root limits the Y angle to between -90 and 90
	// degrees.
	const double cosine_y = std::sqrt(MAX(0.0, 1 - sine_y * sine_y));
	// The minus turns the angle back, and the division by 2 is there because a quaternion is built
	// from half angles. cos(y) is a factor of both arguments and cancels out in atan2. A turn of
	// 60 degrees about X gives x = -30 degrees.
	const double x = -std::atan2(-double(m[1].z), double(m[2].z)) / 2;
	// Without a turn about X or Z, m[2].x is -sin(y), so for legs the two minus signs cancel. At
	// 30 degrees about Y, sine_y is 0.5 and cosine_y about 0.866: the waist gets a half angle of
	// -15 degrees, a leg one of +15.
	const double y = -std::atan2(is_leg ? double(m[2].x) : sine_y, cosine_y) / 2;
	const double z = -std::atan2(-double(m[0].y), double(m[0].x)) / 2;
	const double sx = std::sin(x), cx = std::cos(x);
	const double sy = std::sin(y), cy = std::cos(y);
	const double sz = std::sin(z), cz = std::cos(z);
	// The product of the X, Y and Z quaternions in that order, written out. The order has to match
	// the one in which the angles were read from the basis. With only x nonzero it shrinks to (sx,
	// 0, 0, cx).
	const Quat turn(sx * cy * cz + cx * sy * sz, cx * sy * cz - sx * cy * sz, cx * cy * sz + sx * sy * cz, cx * cy * cz - sx * sy * sz);
	// Negating X and Z of the origin is a half turn about the Y axis: (1, 2, 3) becomes (-1, 2,
	// -3).
	pelto_pose_aligned = Transform(Basis(turn), Vector3(-pose.origin.x, pose.origin.y, -pose.origin.z));
	return pelto_pose_aligned;
}

void InputTrackerMotion::_bind_methods() {
	BIND_ENUM_CONSTANT(GEN_TRACKER_UNKNOWN);
	BIND_ENUM_CONSTANT(GEN_TRACKER_HEAD);
	BIND_ENUM_CONSTANT(GEN_TRACKER_LEFT_HAND);
	BIND_ENUM_CONSTANT(GEN_TRACKER_RIGHT_HAND);
	BIND_ENUM_CONSTANT(GEN_TRACKER_LEFT_LEG);
	BIND_ENUM_CONSTANT(GEN_TRACKER_RIGHT_LEG);
	BIND_ENUM_CONSTANT(GEN_TRACKER_WAIST);
	BIND_ENUM_CONSTANT(GEN_TRACKER_OTHER_ONE);
	BIND_ENUM_CONSTANT(GEN_TRACKER_OTHER_TWO);

	// update_tracker_pose is not bound here, so scripts read whatever poses native code last
	// refreshed.
	ClassDB::bind_method({ "get_tracker_type" }, &InputTrackerMotion::get_tracker_type);
	ClassDB::bind_method({ "get_state" }, &InputTrackerMotion::get_state);
	ClassDB::bind_method({ "get_position" }, &InputTrackerMotion::get_position);
	ClassDB::bind_method({ "get_quat_rotation" }, &InputTrackerMotion::get_quat_rotation);
	ClassDB::bind_method({ "get_mat_rotation" }, &InputTrackerMotion::get_mat_rotation);
	ClassDB::bind_method({ "get_tracker_pose" }, &InputTrackerMotion::get_tracker_pose);
	ClassDB::bind_method({ "get_tracker_pose_combine_transform", "trans_in" }, &InputTrackerMotion::get_tracker_pose_combine_transform);
	ClassDB::bind_method({ "get_tracker_pose_combine_scale", "scale_in" }, &InputTrackerMotion::get_tracker_pose_combine_scale);
	ClassDB::bind_method({ "get_linear_velocity" }, &InputTrackerMotion::get_linear_velocity);
	ClassDB::bind_method({ "get_angular_velocity" }, &InputTrackerMotion::get_angular_velocity);
	ClassDB::bind_method({ "get_pelto_hand_interation" }, &InputTrackerMotion::get_pelto_hand_interation);
	ClassDB::bind_method({ "get_tracker_tracking_type" }, &InputTrackerMotion::get_tracker_tracking_type);
	ClassDB::bind_method({ "get_pelto_pose_aligned" }, &InputTrackerMotion::get_pelto_pose_aligned);

	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "is_active"), "", "get_state");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "press_val"), "", "get_pelto_hand_interation");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "tracking_type"), "", "get_tracker_tracking_type");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR3, "position"), "", "get_position");
	BIND_PROPERTY(PropertyInfo(Variant::QUAT, "q_rotation"), "", "get_quat_rotation");
	BIND_PROPERTY(PropertyInfo(Variant::BASIS, "m_rotation"), "", "get_mat_rotation");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR3, "linear_velocity"), "", "get_linear_velocity");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR3, "angular_velocity"), "", "get_angular_velocity");
	BIND_PROPERTY(PropertyInfo(Variant::TRANSFORM, "pose"), "", "get_tracker_pose");
	// Reading this property runs the whole computation in get_pelto_pose_aligned instead of
	// fetching a stored value.
	BIND_PROPERTY(PropertyInfo(Variant::TRANSFORM, "pelto_pose_aligned"), "", "get_pelto_pose_aligned");
}

String InputEventJoypadButton::as_text() const {
	return "InputEventJoypadButton : button_index=" + itos(button_index) + ", pressed=" + bool_text(pressed) +
			", pressure=" + rtos(pressure);
}

// The strength follows the pressed flag and not the pressure: a pressed button with a pressure of
// 0.3 still reports 1.
bool InputEventJoypadButton::action_match(const Ref<InputEvent> &p_event, bool *r_pressed, float *r_strength, float p_deadzone) const {
	const Ref<InputEventJoypadButton> button = p_event;
	if (button.is_null() || button->button_index != button_index) {
		return false;
	}
	write_pressed(button->pressed, r_pressed, r_strength);
	return true;
}

// Compares the button index alone, so press and release both match, as they do for keys.
bool InputEventJoypadButton::shortcut_match(const Ref<InputEvent> &p_event) const {
	const Ref<InputEventJoypadButton> button = p_event;
	return button.is_valid() && button->button_index == button_index;
}

void InputEventJoypadButton::_bind_methods() {
	ClassDB::bind_method({ "set_button_index", "button_index" }, &InputEventJoypadButton::set_button_index);
	ClassDB::bind_method({ "get_button_index" }, &InputEventJoypadButton::get_button_index);
	ClassDB::bind_method({ "set_pressure", "pressure" }, &InputEventJoypadButton::set_pressure);
	ClassDB::bind_method({ "get_pressure" }, &InputEventJoypadButton::get_pressure);
	ClassDB::bind_method({ "set_pressed", "pressed" }, &InputEventJoypadButton::set_pressed);

	BIND_PROPERTY(PropertyInfo(Variant::INT, "button_index"), "set_button_index", "get_button_index");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "pressure"), "set_pressure", "get_pressure");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "pressed"), "set_pressed", "is_pressed");
}

String InputEventJoypadMotion::as_text() const {
	return "InputEventJoypadMotion : axis=" + itos(axis) + ", axis_value=" + rtos(axis_value);
}

// Matches in both directions: the opposite one releases the action.
bool InputEventJoypadMotion::action_match(const Ref<InputEvent> &p_event, bool *r_pressed, float *r_strength, float p_deadzone) const {
	const Ref<InputEventJoypadMotion> motion = p_event;
	if (motion.is_null() || motion->axis != axis) {
		return false;
	}
	// Size and direction are judged apart, so one positive deadzone serves both halves of the
	// axis.
	const float value = ABS(motion->axis_value);
	// The sign of this event's axis_value says which half of the axis is meant. A pattern of -1
	// takes -0.7 as its own direction and 0.7 as the opposite one. A centred axis has no
	// direction; without the last test, 0 would count as positive and go only with positive
	// patterns.
	const bool is_same_direction = (axis_value < 0) == (motion->axis_value < 0) || motion->axis_value == 0;
	const bool is_down = is_same_direction && value >= p_deadzone;
	if (r_pressed) {
		*r_pressed = is_down;
	}
	// Stretches the range from the deadzone to 1 over 0 to 1, so the strength starts at 0 instead
	// of jumping: with a deadzone of 0.2, a value of 0.6 gives 0.4 / 0.8 = 0.5. A deadzone of 1 is
	// handled apart because it would divide by zero. The clamp caps axis values beyond 1.
	if (r_strength) {
		*r_strength = !is_down ? 0 : p_deadzone == 1 ? 1 : CLAMP((value - p_deadzone) / (1 - p_deadzone), 0.0f, 1.0f);
	}
	return true;
}

void InputEventJoypadMotion::_bind_methods() {
	ClassDB::bind_method({ "set_axis", "axis" }, &InputEventJoypadMotion::set_axis);
	ClassDB::bind_method({ "get_axis" }, &InputEventJoypadMotion::get_axis);
	ClassDB::bind_method({ "set_axis_value", "axis_value" }, &InputEventJoypadMotion::set_axis_value);
	ClassDB::bind_method({ "get_axis_value" }, &InputEventJoypadMotion::get_axis_value);

	BIND_PROPERTY(PropertyInfo(Variant::INT, "axis"), "set_axis", "get_axis");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "axis_value"), "set_axis_value", "get_axis_value");
}

String InputEventScreenDrag::as_text() const {
	return "InputEventScreenDrag : index=" + itos(index) + ", position=(" + String(position) + "), relative=(" + String(relative) +
			"), speed=(" + String(speed) + ")";
}

Ref<InputEvent> InputEventScreenDrag::xformed_by(const Transform2D &p_xform, const Vector2 &p_local_ofs) const {
	const Ref<InputEventScreenDrag> copy = copy_common(*this);
	// The index is kept, so the transformed drag can still be paired with the touch it belongs to.
	copy->index = index;
	copy->position = p_xform.xform(position + p_local_ofs);
	copy->relative = p_xform.basis_xform(relative);
	copy->speed = p_xform.basis_xform(speed);
	return copy;
}

void InputEventScreenDrag::_bind_methods() {
	ClassDB::bind_method({ "set_index", "index" }, &InputEventScreenDrag::set_index);
	ClassDB::bind_method({ "get_index" }, &InputEventScreenDrag::get_index);
	ClassDB::bind_method({ "set_position", "position" }, &InputEventScreenDrag::set_position);
	ClassDB::bind_method({ "get_position" }, &InputEventScreenDrag::get_position);
	ClassDB::bind_method({ "set_relative", "relative" }, &InputEventScreenDrag::set_relative);
	ClassDB::bind_method({ "get_relative" }, &InputEventScreenDrag::get_relative);
	ClassDB::bind_method({ "set_speed", "speed" }, &InputEventScreenDrag::set_speed);
	ClassDB::bind_method({ "get_speed" }, &InputEventScreenDrag::get_speed);

	BIND_PROPERTY(PropertyInfo(Variant::INT, "index"), "set_index", "get_index");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "position"), "set_position", "get_position");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "relative"), "set_relative", "get_relative");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "speed"), "set_speed", "get_speed");
}

String InputEventScreenTouch::as_text() const {
	return "InputEventScreenTouch : index=" + itos(index) + ", pressed=" + bool_text(pressed) + ", position=(" + String(position) + ")";
}

Ref<InputEvent> InputEventScreenTouch::xformed_by(const Transform2D &p_xform, const Vector2 &p_local_ofs) const {
	const Ref<InputEventScreenTouch> copy = copy_common(*this);
	copy->index = index;
	// The position is the only touch value set here that depends on the coordinate space; index
	// and pressed are carried over as they are.
	copy->position = p_xform.xform(position + p_local_ofs);
	copy->pressed = pressed;
	return copy;
}

void InputEventScreenTouch::_bind_methods() {
	ClassDB::bind_method({ "set_index", "index" }, &InputEventScreenTouch::set_index);
	ClassDB::bind_method({ "get_index" }, &InputEventScreenTouch::get_index);
	ClassDB::bind_method({ "set_position", "position" }, &InputEventScreenTouch::set_position);
	ClassDB::bind_method({ "get_position" }, &InputEventScreenTouch::get_position);
	ClassDB::bind_method({ "set_pressed", "pressed" }, &InputEventScreenTouch::set_pressed);

	BIND_PROPERTY(PropertyInfo(Variant::INT, "index"), "set_index", "get_index");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "position"), "set_position", "get_position");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "pressed"), "set_pressed", "is_pressed");
}

String InputEventAction::as_text() const { return "InputEventAction : action=" + action + ", pressed=(" + bool_text(pressed) + ")"; }

// Compares the action names directly, without asking InputMap, so only another InputEventAction
// can match. Its strength field is not consulted: a press reports 1 whatever was set there.
bool InputEventAction::action_match(const Ref<InputEvent> &p_event, bool *r_pressed, float *r_strength, float p_deadzone) const {
	const Ref<InputEventAction> event = p_event;
	if (event.is_null() || event->action != action) {
		return false;
	}
	write_pressed(event->pressed, r_pressed, r_strength);
	return true;
}

// Wider than action_match: an event of another class, such as a key, matches too if is_action
// finds that it belongs to this action. That lookup goes through InputMap, so the answer changes
// with the bindings.
bool InputEventAction::shortcut_match(const Ref<InputEvent> &p_event) const { return p_event.is_valid() && p_event->is_action(action); }

void InputEventAction::_bind_methods() {
	ClassDB::bind_method({ "set_action", "action" }, &InputEventAction::set_action);
	ClassDB::bind_method({ "get_action" }, &InputEventAction::get_action);
	ClassDB::bind_method({ "set_pressed", "pressed" }, &InputEventAction::set_pressed);
	ClassDB::bind_method({ "set_strength", "strength" }, &InputEventAction::set_strength);
	ClassDB::bind_method({ "get_strength" }, &InputEventAction::get_strength);

	BIND_PROPERTY(PropertyInfo(Variant::STRING, "action"), "set_action", "get_action");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "pressed"), "set_pressed", "is_pressed");
	// The hint gives the editor a range of 0 to 1 in steps of 0.01. It does not limit values that
	// are set from code.
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "strength", PROPERTY_HINT_RANGE, "0,1,0.01"), "set_strength", "get_strength");
}

// The magnify and pan gestures inherit the position from here and bind only the value they add.
void InputEventGesture::_bind_methods() {
	ClassDB::bind_method({ "set_position", "position" }, &InputEventGesture::set_position);
	ClassDB::bind_method({ "get_position" }, &InputEventGesture::get_position);

	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "position"), "set_position", "get_position");
}

String InputEventMagnifyGesture::as_text() const {
	return "InputEventMagnifyGesture : factor=" + rtos(factor) + ", position=(" + String(get_position()) + ")";
}

Ref<InputEvent> InputEventMagnifyGesture::xformed_by(const Transform2D &p_xform, const Vector2 &p_local_ofs) const {
	const Ref<InputEventMagnifyGesture> copy = copy_common(*this);
	copy->set_position(p_xform.xform(get_position() + p_local_ofs));
	// The zoom factor has no position or direction, so the transform does not touch it.
	copy->factor = factor;
	return copy;
}

void InputEventMagnifyGesture::_bind_methods() {
	ClassDB::bind_method({ "set_factor", "factor" }, &InputEventMagnifyGesture::set_factor);
	ClassDB::bind_method({ "get_factor" }, &InputEventMagnifyGesture::get_factor);

	BIND_PROPERTY(PropertyInfo(Variant::REAL, "factor"), "set_factor", "get_factor");
}

String InputEventPanGesture::as_text() const {
	return "InputEventPanGesture : delta=(" + String(delta) + "), position=(" + String(get_position()) + ")";
}

Ref<InputEvent> InputEventPanGesture::xformed_by(const Transform2D &p_xform, const Vector2 &p_local_ofs) const {
	const Ref<InputEventPanGesture> copy = copy_common(*this);
	copy->set_position(p_xform.xform(get_position() + p_local_ofs));
	// Unlike the relative movement of a drag, delta is carried over without applying the basis, so
	// it keeps its original scale and direction.
	copy->delta = delta;
	return copy;
}

void InputEventPanGesture::_bind_methods() {
	ClassDB::bind_method({ "set_delta", "delta" }, &InputEventPanGesture::set_delta);
	ClassDB::bind_method({ "get_delta" }, &InputEventPanGesture::get_delta);

	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "delta"), "set_delta", "get_delta");
}

// Prints only the channel and the message; pitch, velocity and the other values have to be read
// through their getters.
String InputEventMIDI::as_text() const { return "InputEventMIDI : channel=(" + itos(channel) + "), message=(" + itos(message) + ")"; }

void InputEventMIDI::_bind_methods() {
	ClassDB::bind_method({ "set_channel", "channel" }, &InputEventMIDI::set_channel);
	ClassDB::bind_method({ "get_channel" }, &InputEventMIDI::get_channel);
	ClassDB::bind_method({ "set_message", "message" }, &InputEventMIDI::set_message);
	ClassDB::bind_method({ "get_message" }, &InputEventMIDI::get_message);
	ClassDB::bind_method({ "set_pitch", "pitch" }, &InputEventMIDI::set_pitch);
	ClassDB::bind_method({ "get_pitch" }, &InputEventMIDI::get_pitch);
	ClassDB::bind_method({ "set_velocity", "velocity" }, &InputEventMIDI::set_velocity);
	ClassDB::bind_method({ "get_velocity" }, &InputEventMIDI::get_velocity);
	ClassDB::bind_method({ "set_instrument", "instrument" }, &InputEventMIDI::set_instrument);
	ClassDB::bind_method({ "get_instrument" }, &InputEventMIDI::get_instrument);
	ClassDB::bind_method({ "set_pressure", "pressure" }, &InputEventMIDI::set_pressure);
	ClassDB::bind_method({ "get_pressure" }, &InputEventMIDI::get_pressure);
	ClassDB::bind_method({ "set_controller_number", "controller_number" }, &InputEventMIDI::set_controller_number);
	ClassDB::bind_method({ "get_controller_number" }, &InputEventMIDI::get_controller_number);
	ClassDB::bind_method({ "set_controller_value", "controller_value" }, &InputEventMIDI::set_controller_value);
	ClassDB::bind_method({ "get_controller_value" }, &InputEventMIDI::get_controller_value);

	BIND_PROPERTY(PropertyInfo(Variant::INT, "channel"), "set_channel", "get_channel");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "message"), "set_message", "get_message");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "pitch"), "set_pitch", "get_pitch");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "velocity"), "set_velocity", "get_velocity");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "instrument"), "set_instrument", "get_instrument");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "pressure"), "set_pressure", "get_pressure");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "controller_number"), "set_controller_number", "get_controller_number");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "controller_value"), "set_controller_value", "get_controller_value");
}
