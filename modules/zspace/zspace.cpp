/*
 * Turns script calls into numbered calls to the display library, and the library's events into
 * signals. initialize() comes first: it opens a context and gets from it the handles of the pen
 * and the display, which _close() drops together. Questions to the pen go through _ask_target()
 * and those to the mouse emulation through _ask_emulation(); both fall back to a default when
 * nothing is open. Events arrive in on_event(), which emits at once on the main thread and
 * otherwise leaves it to the message queue.
 */
#include "modules/zspace/zspace.h"

#include "core/base/thread.h"
#include "core/object/class_db.h"
#include "core/object/message_queue.h"
#include "core/text/print_string.h"

namespace {

// These numbers go to the library as they are. A name without a value is one more than the name
// before it, so IS_BUTTON_PRESSED is 177 and GET_BUTTON_MAPPING 217; a name put in between would
// shift those behind it.
enum Operation : int {
	UPDATE = 1,
	GET_DISPLAY_BY_TYPE = 21,
	GET_DISPLAY_SIZE = 27,
	GET_DISPLAY_ANGLE = 30,
	GET_FIRST_DERIVED = 64,
	GET_SECOND_DERIVED = 96,
	GET_TARGET_BY_TYPE = 148,
	GET_TARGET_POSE = 155,
	GET_BUTTON_COUNT = 176,
	IS_BUTTON_PRESSED,
	SET_LED_ENABLED,
	IS_LED_ENABLED,
	SET_LED_COLOR = 181,
	GET_LED_COLOR,
	SET_VIBRATION_ENABLED,
	IS_VIBRATION_ENABLED,
	IS_VIBRATING,
	START_VIBRATION,
	STOP_VIBRATION = 188,
	IS_TAP_PRESSED,
	SET_TAP_HOLD_THRESHOLD,
	GET_TAP_HOLD_THRESHOLD,
	ADD_EVENT_HANDLER = 194,
	SET_EMULATION_ENABLED = 208,
	IS_EMULATION_ENABLED,
	SET_EMULATION_TARGET,
	SET_MOVEMENT_MODE = 212,
	GET_MOVEMENT_MODE,
	SET_MAX_DISTANCE,
	GET_MAX_DISTANCE,
	SET_BUTTON_MAPPING,
	GET_BUTTON_MAPPING,
};

constexpr int32_t DISPLAY_TYPE = 1;
constexpr int32_t STYLUS_TYPE = 1;

// As the library fills them.
struct Pose {
	double timestamp;
	float matrix[16];
};

struct Event {
	int64_t unused;
	Pose pose;
	int32_t button_id;
};
// 8 bytes of unused, 8 of timestamp and 16 floats of 4 bytes make 80. A field moved or resized
// here would have on_event() read the wrong bytes.
static_assert(offsetof(Event, button_id) == 80);

struct EventKind {
	int32_t type;
	const char *signal;
};

// A row's place is the template argument of on_event(), which is how a handler knows its signal. A
// new row gets its handler and its signal's declaration without further code.
constexpr EventKind EVENTS[] = {
	{ 0x101, "trancker_move" },
	{ 0x201, "trancker_button_press" },
	{ 0x202, "trancker_button_release" },
	{ 0x301, "trancker_tap_press" },
	{ 0x302, "trancker_tap_release" },
	{ 0x303, "trancker_tap_hold" },
	{ 0x304, "trancker_tap_single" },
	{ 0x305, "trancker_tap_double" },
};

// Columns are axes, the last one is the place.
Transform to_transform(const float (&m)[16]) {
	// Basis takes its numbers row by row while the matrix holds them column by column, hence the
	// steps of 4. An identity matrix with 5 in m[12] becomes an unturned transform at (5, 0, 0).
	// m[3], m[7], m[11] and m[15] are left out.
	return Transform(Basis(m[0], m[4], m[8], m[1], m[5], m[9], m[2], m[6], m[10]), Vector3(m[12], m[13], m[14]));
}

// What the library calls, on whichever thread; an event doesn't say in words that we read which kind it is.
template <size_t Index>
void on_event(void *, const Event *p_event, void *p_instance_id) {
	// This is an object's id in the shape of a pointer, not an address, so the direct path below
	// can find out that the object is gone.
	const ObjectID id = ObjectID(reinterpret_cast<uintptr_t>(p_instance_id));
	const Variant arguments[] = { EVENTS[Index].signal, p_event->pose.timestamp, to_transform(p_event->pose.matrix), p_event->button_id };
	// The queued call is to emit_signal itself, so here the signal's name must be the first
	// argument.
	if (!Thread::is_main_thread()) {
		const Variant *pointers[] = { &arguments[0], &arguments[1], &arguments[2], &arguments[3] };
		MessageQueue::get_singleton()->push_call(id, "emit_signal", pointers, 4);
	} else if (Object *object = ObjectDB::get_instance(id)) {
		object->emit_signal(EVENTS[Index].signal, arguments[1], arguments[2], arguments[3]);
	}
}

// Makes one library call per row of EVENTS, in row order. With 8-byte pointers the block holds the
// target at 0, the type at 8, the handler at 16 and the id at 24.
template <size_t... Index>
void add_event_handlers(ZSpaceRuntime::Handle p_target, ObjectID p_id, std::index_sequence<Index...>) {
	(ZSpaceRuntime::call(ADD_EVENT_HANDLER, p_target, EVENTS[Index].type, &on_event<Index>, reinterpret_cast<void *>(uintptr_t(p_id))),
			...);
}

// Prints a failure and lets the caller go on, so getters still return a value.
void report(int32_t p_result) {
	if (p_result != ZSpaceRuntime::OKAY) {
		print_line(vformat("err code: %d", p_result));
	}
}

} // namespace

bool HVKZSpace::_is_open(const char *p_message) const {
	if (!context) {
		print_line(p_message);
	}
	return context;
}

void HVKZSpace::_close() {
	if (context) {
		// context is null before the library is called, so a second _close() does nothing. The
		// other two handles came from this context and must go with it, as some methods test them
		// instead of context.
		ZSpaceRuntime::close_context(std::exchange(context, nullptr));
		stylus_handle = nullptr;
		display_handle = nullptr;
	}
}

Error HVKZSpace::initialize() {
	_close();
	int32_t result = ZSpaceRuntime::open_context(context);
	// The library wants these two to be asked for.
	Handle parent = nullptr;
	Handle child = nullptr;
	// Each step runs only if those before it succeeded, so the text printed below belongs to the
	// first failure. GET_SECOND_DERIVED needs parent from the step before it; child is filled but
	// not used further.
	if (result == ZSpaceRuntime::OKAY) {
		result = ZSpaceRuntime::call(GET_FIRST_DERIVED, context, &parent);
	}
	if (result == ZSpaceRuntime::OKAY) {
		result = ZSpaceRuntime::call(GET_SECOND_DERIVED, parent, &child);
	}
	if (result == ZSpaceRuntime::OKAY) {
		result = ZSpaceRuntime::call(GET_TARGET_BY_TYPE, context, STYLUS_TYPE, int32_t(0), &stylus_handle);
	}
	if (result == ZSpaceRuntime::OKAY) {
		result = ZSpaceRuntime::call(GET_DISPLAY_BY_TYPE, context, DISPLAY_TYPE, int32_t(0), &display_handle);
	}
	if (result != ZSpaceRuntime::OKAY) {
		print_line(ZSpaceRuntime::get_result_text(result));
		return FAILED;
	}
	// This waits until a successful call has set stylus_handle. The sequence runs from 0 to 7 for
	// the eight rows.
	add_event_handlers(stylus_handle, get_instance_id(), std::make_index_sequence<std::size(EVENTS)>());
	return OK;
}

// Each call runs an update of its own, so asking for head and pen in one frame updates twice, and
// signals may be emitted from within either call. The target is looked up anew, as no handle is
// kept for the head.
Transform HVKZSpace::_get_pose(int p_target_type) {
	if (!_is_open()) {
		return Transform();
	}
	// Events come with the update, and their receivers may drop this object.
	const Ref<HVKZSpace> self(this);
	ZSpaceRuntime::call(UPDATE, context);
	Handle target = nullptr;
	// The matrix starts as identity, with ones at 0, 5, 10 and 15, so a target that isn't found
	// gives the same transform as a closed context.
	Pose pose = { 0, { 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1 } };
	if (ZSpaceRuntime::call(GET_TARGET_BY_TYPE, context, int32_t(p_target_type), int32_t(0), &target) == ZSpaceRuntime::OKAY) {
		ZSpaceRuntime::call(GET_TARGET_POSE, target, &pose);
	}
	return to_transform(pose.matrix);
}

// p_default is both the fallback and the place the library writes to; its address goes last, after
// any arguments. T must therefore have the width the library writes, which is why callers pass
// int32_t(0), uint8_t(0) or 0.f. With 8-byte pointers, is_target_button_pressed(STYLUS, 2) sends
// stylus_handle at 0, the 2 at 8 and the address at 16. With a context open, a p_handle other than
// STYLUS gets the default without a message.
template <typename T, typename... Args>
T HVKZSpace::_ask_target(int p_operation, ZSpaceHandle p_handle, T p_default, Args... p_args) const {
	if (_has(p_handle)) {
		ZSpaceRuntime::call(p_operation, stylus_handle, p_args..., &p_default);
	}
	return p_default;
}

// Works like _ask_target(), but asks the context and prints failures.
template <typename T, typename... Args>
T HVKZSpace::_ask_emulation(int p_operation, T p_default, Args... p_args) const {
	if (_is_open()) {
		report(ZSpaceRuntime::call(p_operation, context, p_args..., &p_default));
	}
	return p_default;
}

Vector2 HVKZSpace::get_display_size() const {
	float width = 0;
	float height = 0;
	// This handle is null before initialize() and after _close(), so the test covers a closed
	// context too.
	if (!display_handle) {
		print_line("zspace not initialize or displayer handle is null\n");
	} else {
		report(ZSpaceRuntime::call(GET_DISPLAY_SIZE, display_handle, &width, &height));
	}
	return Vector2(width, height);
}

Vector3 HVKZSpace::get_display_angle() const {
	float x = 0;
	float y = 0;
	float z = 0;
	if (!display_handle) {
		print_line("zspace not initialize or display handle is null\n");
	} else {
		report(ZSpaceRuntime::call(GET_DISPLAY_ANGLE, display_handle, &x, &y, &z));
	}
	return Vector3(x, y, z);
}

int HVKZSpace::get_num_target_buttons(ZSpaceHandle p_handle) const { return _ask_target(GET_BUTTON_COUNT, p_handle, int32_t(0)); }

// The library's truth values are bytes, of which any but 0 is true.
bool HVKZSpace::is_target_button_pressed(ZSpaceHandle p_handle, int p_button_id) const {
	return _ask_target(IS_BUTTON_PRESSED, p_handle, uint8_t(0), int32_t(p_button_id));
}

void HVKZSpace::set_target_led_enabled(ZSpaceHandle p_handle, bool p_enabled) {
	if (_has(p_handle)) {
		ZSpaceRuntime::call(SET_LED_ENABLED, stylus_handle, p_enabled);
	}
}

bool HVKZSpace::is_target_led_enabled(ZSpaceHandle p_handle) const { return _ask_target(IS_LED_ENABLED, p_handle, uint8_t(0)); }

// Only red, green and blue are sent; the alpha of p_color has no effect.
void HVKZSpace::set_target_led_color(ZSpaceHandle p_handle, const Color &p_color) {
	if (_has(p_handle)) {
		ZSpaceRuntime::call(SET_LED_COLOR, stylus_handle, p_color.r, p_color.g, p_color.b);
	}
}

Color HVKZSpace::get_target_led_color(ZSpaceHandle p_handle) const {
	Color color(0, 0, 0);
	if (_has(p_handle)) {
		ZSpaceRuntime::call(GET_LED_COLOR, stylus_handle, &color.r, &color.g, &color.b);
	}
	return color;
}

void HVKZSpace::set_target_vibration_enabled(ZSpaceHandle p_handle, bool p_enabled) {
	if (_has(p_handle)) {
		ZSpaceRuntime::call(SET_VIBRATION_ENABLED, stylus_handle, p_enabled);
	}
}

bool HVKZSpace::is_target_vibration_enabled(ZSpaceHandle p_handle) const { return _ask_target(IS_VIBRATION_ENABLED, p_handle, uint8_t(0)); }

bool HVKZSpace::is_target_vibrating(ZSpaceHandle p_handle) const { return _ask_target(IS_VIBRATING, p_handle, uint8_t(0)); }

void HVKZSpace::start_target_vibration(ZSpaceHandle p_handle, float p_on_period, float p_off_period, int p_times, float p_intensity) {
	if (_has(p_handle)) {
		// Order and width make the block: with 8-byte pointers the handle is at 0, the periods at
		// 8 and 12, the count at 16 and the intensity at 20.
		ZSpaceRuntime::call(START_VIBRATION, stylus_handle, p_on_period, p_off_period, int32_t(p_times), p_intensity);
	}
}

void HVKZSpace::stop_target_vibration(ZSpaceHandle p_handle) {
	if (_has(p_handle)) {
		ZSpaceRuntime::call(STOP_VIBRATION, stylus_handle);
	}
}

bool HVKZSpace::is_target_tap_pressed(ZSpaceHandle p_handle) const { return _ask_target(IS_TAP_PRESSED, p_handle, uint8_t(0)); }

void HVKZSpace::set_target_tap_hold_threshold(ZSpaceHandle p_handle, float p_seconds) {
	if (_has(p_handle)) {
		ZSpaceRuntime::call(SET_TAP_HOLD_THRESHOLD, stylus_handle, p_seconds);
	}
}

float HVKZSpace::get_target_tap_hold_threshold(ZSpaceHandle p_handle) const { return _ask_target(GET_TAP_HOLD_THRESHOLD, p_handle, 0.f); }

void HVKZSpace::set_mouse_emulation_enabled(bool p_enabled) {
	if (_is_open()) {
		report(ZSpaceRuntime::call(SET_EMULATION_ENABLED, context, p_enabled));
	}
}

bool HVKZSpace::is_mouse_emulation_enabled() const { return _ask_emulation(IS_EMULATION_ENABLED, uint8_t(0)); }

void HVKZSpace::set_stylus_as_mouse_emulation_target() {
	// stylus_handle is set only while a context is open and cleared with it, so here context needs
	// no test of its own.
	if (!stylus_handle) {
		print_line("zspace not initialize or stylus handle is null\n");
	} else {
		report(ZSpaceRuntime::call(SET_EMULATION_TARGET, context, stylus_handle));
	}
}

void HVKZSpace::set_mouse_emulation_movement_mode(EmulationMouseMovementMode p_mode) {
	if (_is_open()) {
		report(ZSpaceRuntime::call(SET_MOVEMENT_MODE, context, int32_t(p_mode)));
	}
}

HVKZSpace::EmulationMouseMovementMode HVKZSpace::get_mouse_emulation_movement_mode() const {
	return EmulationMouseMovementMode(_ask_emulation(GET_MOVEMENT_MODE, int32_t(MOUSE_MOVEMENT_MODE_ABSOLUTE)));
}

void HVKZSpace::set_mouse_emulation_max_distance(float p_distance) {
	if (_is_open()) {
		report(ZSpaceRuntime::call(SET_MAX_DISTANCE, context, p_distance));
	}
}

float HVKZSpace::get_mouse_emulation_max_distance() const { return _ask_emulation(GET_MAX_DISTANCE, 0.f); }

void HVKZSpace::set_mouse_emulation_button_mapping(int p_button_id, EmulationMouseButton p_mouse_button) {
	if (_is_open()) {
		report(ZSpaceRuntime::call(SET_BUTTON_MAPPING, context, int32_t(p_button_id), int32_t(p_mouse_button)));
	}
}

HVKZSpace::EmulationMouseButton HVKZSpace::get_mouse_emulation_button_mapping(int p_button_id) const {
	// The button's id comes after the fallback here, but before the answer's address in the block.
	return EmulationMouseButton(_ask_emulation(GET_BUTTON_MAPPING, int32_t(MOUSE_BUTTON_UNKNOWN), int32_t(p_button_id)));
}

// The first string in each binding is the name scripts call, so changing it breaks them.
void HVKZSpace::_bind_methods() {
	ClassDB::bind_method({ "initialize" }, &HVKZSpace::initialize);
	ClassDB::bind_method({ "get_head_pose" }, &HVKZSpace::get_head_pose);
	ClassDB::bind_method({ "get_stylus_pose" }, &HVKZSpace::get_stylus_pose);
	ClassDB::bind_method({ "get_num_target_buttons", "handle" }, &HVKZSpace::get_num_target_buttons);
	ClassDB::bind_method({ "is_target_button_pressed", "handle", "button_id" }, &HVKZSpace::is_target_button_pressed);
	ClassDB::bind_method({ "set_target_led_enabled", "handle", "is_led_enabled" }, &HVKZSpace::set_target_led_enabled);
	ClassDB::bind_method({ "is_target_led_enabled", "handle" }, &HVKZSpace::is_target_led_enabled);
	// A second script name for the same method.
	ClassDB::bind_method({ "is_target_led_on", "handle" }, &HVKZSpace::is_target_led_enabled);
	ClassDB::bind_method({ "set_target_led_color", "handle", "color" }, &HVKZSpace::set_target_led_color);
	ClassDB::bind_method({ "get_target_led_color", "handle" }, &HVKZSpace::get_target_led_color);
	ClassDB::bind_method({ "set_target_vibration_enabled", "handle", "is_vibration_enabled" }, &HVKZSpace::set_target_vibration_enabled);
	ClassDB::bind_method({ "is_target_vibration_enabled", "handle" }, &HVKZSpace::is_target_vibration_enabled);
	ClassDB::bind_method({ "is_target_vibrating", "handle" }, &HVKZSpace::is_target_vibrating);
	ClassDB::bind_method(
			{ "start_target_vibration", "handle", "onPeriod", "offPeriod", "numTimes", "intensity" }, &HVKZSpace::start_target_vibration);
	ClassDB::bind_method({ "stop_target_vibration", "handle" }, &HVKZSpace::stop_target_vibration);
	ClassDB::bind_method({ "is_target_tap_pressed", "handle" }, &HVKZSpace::is_target_tap_pressed);
	ClassDB::bind_method({ "set_target_tap_hold_threshold", "handle", "seconds" }, &HVKZSpace::set_target_tap_hold_threshold);
	ClassDB::bind_method({ "get_target_tap_hold_threshold", "handle" }, &HVKZSpace::get_target_tap_hold_threshold);
	ClassDB::bind_method({ "set_mouse_emulation_enabled", "is_emulation" }, &HVKZSpace::set_mouse_emulation_enabled);
	ClassDB::bind_method({ "is_mouse_emulation_enabled" }, &HVKZSpace::is_mouse_emulation_enabled);
	ClassDB::bind_method({ "set_stylus_as_mouse_emulation_target" }, &HVKZSpace::set_stylus_as_mouse_emulation_target);
	ClassDB::bind_method({ "set_mouse_emulation_movement_mode", "mode" }, &HVKZSpace::set_mouse_emulation_movement_mode);
	ClassDB::bind_method({ "get_mouse_emulation_movement_mode" }, &HVKZSpace::get_mouse_emulation_movement_mode);
	ClassDB::bind_method({ "set_mouse_emulation_max_distance", "max_distance" }, &HVKZSpace::set_mouse_emulation_max_distance);
	ClassDB::bind_method({ "get_mouse_emulation_max_distance" }, &HVKZSpace::get_mouse_emulation_max_distance);
	ClassDB::bind_method(
			{ "set_mouse_emulation_button_mapping", "button_id", "mouse_button" }, &HVKZSpace::set_mouse_emulation_button_mapping);
	ClassDB::bind_method({ "get_mouse_emulation_button_mapping", "button_id" }, &HVKZSpace::get_mouse_emulation_button_mapping);
	ClassDB::bind_method({ "get_display_size" }, &HVKZSpace::get_display_size);
	ClassDB::bind_method({ "get_display_angle" }, &HVKZSpace::get_display_angle);

	// Declares what on_event() emits from the same table; the three arguments must keep the order
	// used there.
	for (const EventKind &event : EVENTS) {
		BIND_SIGNAL(MethodInfo(event.signal, PropertyInfo(Variant::REAL, "timestamp"), PropertyInfo(Variant::TRANSFORM, "pose_transform"),
				PropertyInfo(Variant::INT, "button_id")));
	}

	BIND_ENUM_CONSTANT(STYLUS);
	BIND_ENUM_CONSTANT(ZSPACEHANDLE_MAX);
	BIND_ENUM_CONSTANT(MOUSE_MOVEMENT_MODE_ABSOLUTE);
	BIND_ENUM_CONSTANT(MOUSE_MOVEMENT_MODE_RELATIVE);
	BIND_ENUM_CONSTANT(MOUSE_BUTTON_UNKNOWN);
	BIND_ENUM_CONSTANT(MOUSE_BUTTON_LEFT);
	BIND_ENUM_CONSTANT(MOUSE_BUTTON_RIGHT);
	BIND_ENUM_CONSTANT(MOUSE_BUTTON_CENTER);
}
