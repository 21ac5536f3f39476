// The display's library is the one in tests/zspace/.
#include "core/base/thread.h"
#include "core/object/class_db.h"
#include "core/object/message_queue.h"
#include "modules/zspace/zspace.h"
#include "platform/winapi/winapi.h"
#include "tests/modules/heard_signals.h"
#include "tests/reports.h"

#include <gtest/gtest.h>

namespace {

// Holds the library open beside the object under test. Windows gives the same module for a name
// already loaded, so the functions fetched here share their log and settings with the calls the
// object makes.
struct ZSpace : testing::Test {
	const HMODULE library = LoadLibraryW(u"zSpace64.dll");
	const Silence silence;
	HeardSignals signals;
	Ref<HVKZSpace> zspace{ memnew(HVKZSpace) };

	// Calls one of the library's functions by name. The parameter types are taken from the
	// arguments as written and nothing converts them, so they must match the function's own. A
	// misspelt name gives a null pointer and the call crashes.
	template <typename... Args>
	void tell(const char *p_function, Args... p_args) const {
		reinterpret_cast<void (*)(Args...)>(GetProcAddress(library, p_function))(p_args...);
	}
	std::string take_log() const { return reinterpret_cast<const char *(*)()>(GetProcAddress(library, "take_log"))(); }

	// The log lives in the library and may hold entries from before this test, so it is emptied
	// first.
	ZSpace() { take_log(); }
	~ZSpace() override {
		// Members are destroyed after this body, so without the explicit unref the object would
		// still be alive when the library is let go.
		zspace.unref();
		FreeLibrary(library);
	}
};

} // namespace

TEST_F(ZSpace, AsksTheDisplay) {
	ASSERT_EQ(zspace->initialize(), OK);
	EXPECT_EQ(take_log(), "0 64 96 148 21 194 194 194 194 194 194 194 194");
	// The display's matrix lies column after column: numbers 0, 4 and 8 make the first row of the
	// basis, and 12, 13 and 14 the origin. The stylus's origin is 100 higher, which tells the two
	// poses apart.
	const Transform head(Basis(0, 4, 8, 1, 5, 9, 2, 6, 10), Vector3(12, 13, 14));
	EXPECT_EQ(zspace->get_head_pose(), head);
	EXPECT_EQ(zspace->get_stylus_pose().origin, Vector3(112, 113, 114));
	// The same three calls appear twice, so each pose is asked for afresh and not kept from the
	// last time.
	EXPECT_EQ(take_log(), "1 148 155 1 148 155");
	EXPECT_EQ(zspace->get_display_size(), Vector2(0.5, 0.25));
	EXPECT_EQ(zspace->get_display_angle(), Vector3(1, 2, 3));

	constexpr auto PEN = HVKZSpace::STYLUS;
	EXPECT_EQ(zspace->get_num_target_buttons(PEN), 3);
	EXPECT_TRUE(zspace->is_target_button_pressed(PEN, 2));
	EXPECT_FALSE(zspace->is_target_button_pressed(PEN, 1));
	EXPECT_TRUE(zspace->is_target_led_enabled(PEN));
	EXPECT_EQ(zspace->get_target_led_color(PEN), Color(0.25, 0.5, 0.75, 1));
	EXPECT_TRUE(zspace->is_target_vibration_enabled(PEN) && zspace->is_target_vibrating(PEN) && zspace->is_target_tap_pressed(PEN));
	EXPECT_EQ(zspace->get_target_tap_hold_threshold(PEN), 1.5);
	EXPECT_TRUE(zspace->is_mouse_emulation_enabled());
	EXPECT_EQ(zspace->get_mouse_emulation_movement_mode(), HVKZSpace::MOUSE_MOVEMENT_MODE_RELATIVE);
	EXPECT_EQ(zspace->get_mouse_emulation_max_distance(), 1.5);
	EXPECT_EQ(zspace->get_mouse_emulation_button_mapping(1), HVKZSpace::MOUSE_BUTTON_CENTER);

	// Drops what the getters above have logged, so that the next log holds the setters alone.
	take_log();
	zspace->set_target_led_enabled(PEN, true);
	zspace->set_target_led_color(PEN, Color(1, 0.5, 0, 0));
	zspace->set_target_vibration_enabled(PEN, false);
	zspace->start_target_vibration(PEN, 0.5, 0.25, 3, 0.75);
	zspace->stop_target_vibration(PEN);
	zspace->set_target_tap_hold_threshold(PEN, 2.5);
	zspace->set_mouse_emulation_enabled(true);
	zspace->set_stylus_as_mouse_emulation_target();
	zspace->set_mouse_emulation_movement_mode(HVKZSpace::MOUSE_MOVEMENT_MODE_RELATIVE);
	zspace->set_mouse_emulation_max_distance(4);
	zspace->set_mouse_emulation_button_mapping(2, HVKZSpace::MOUSE_BUTTON_UNKNOWN);
	EXPECT_EQ(take_log(), "178(1) 181(1,0.5,0) 183(0) 186(0.5,0.25,3,0.75) 188 190(2.5) 208(1) 210(pen) 212(1) 214(4) 216(2,-1)");

	// Nothing else has buttons.
	constexpr auto OTHER = HVKZSpace::ZSPACEHANDLE_MAX;
	EXPECT_EQ(zspace->get_num_target_buttons(OTHER), 0);
	EXPECT_EQ(zspace->get_target_led_color(OTHER), Color(0, 0, 0, 1));
	zspace->stop_target_vibration(OTHER);
	// The calls for another target give defaults without reaching the library at all.
	EXPECT_EQ(take_log(), "");
}

TEST_F(ZSpace, BearsAFailingLibrary) {
	// Once the context is open, it stays so.
	tell("fail_at", 0, 11);
	EXPECT_EQ(zspace->initialize(), FAILED);
	EXPECT_EQ(zspace->get_head_pose(), Transform());
	tell("fail_at", 148, 12);
	EXPECT_EQ(zspace->initialize(), FAILED);
	EXPECT_EQ(zspace->get_display_size(), Vector2());
	EXPECT_TRUE(zspace->is_mouse_emulation_enabled());
	// The first 0 is the attempt that failed at once, and the pose asked for after it made no
	// call. The next attempt got as far as 148. The display size then came back empty without a
	// call, while the mouse question, 209, did go through.
	EXPECT_EQ(take_log(), "0 0 64 96 148 209");
	// The old one is closed first.
	EXPECT_EQ(zspace->initialize(), OK);
	EXPECT_EQ(take_log().substr(0, 6), "2 0 64");
	tell("fail_at", 217, 4);
	EXPECT_EQ(zspace->get_mouse_emulation_button_mapping(0), HVKZSpace::MOUSE_BUTTON_UNKNOWN);
	tell("fail_at", 155, 4);
	EXPECT_EQ(zspace->get_head_pose(), Transform());

	EXPECT_EQ(ZSpaceRuntime::get_result_text(8), "Runtime Not Found");
	EXPECT_EQ(ZSpaceRuntime::get_result_text(17), "Invalid Attribute");
	// A result without a text of its own is given by its number.
	EXPECT_EQ(ZSpaceRuntime::get_result_text(18), "err code: 18");
}

TEST_F(ZSpace, TellsWhatThePenDoes) {
	constexpr std::pair<int32_t, const char *> EVENTS[] = { { 0x101, "trancker_move" }, { 0x201, "trancker_button_press" },
		{ 0x202, "trancker_button_release" }, { 0x301, "trancker_tap_press" }, { 0x302, "trancker_tap_release" },
		{ 0x303, "trancker_tap_hold" }, { 0x304, "trancker_tap_single" }, { 0x305, "trancker_tap_double" } };
	ClassDB::register_class<HVKZSpace>();
	// The signal carries three values: 12.5, a transform written as nine basis numbers, a dash and
	// its origin, and 2.
	const std::string carried = "(12.5, 0, 4, 8, 1, 5, 9, 2, 6, 10 - 0.5, 0.25, 3, 2)";
	zspace->initialize();
	for (const auto &[type, signal] : EVENTS) {
		signals.listen(zspace.ptr(), signal);
		tell("send_event", type);
		EXPECT_EQ(signals.take(), signal + carried);
	}

	// From a thread of the library's own it waits for the main thread.
	MessageQueue queue;
	Thread thread;
	thread.start([](void *p_self) { static_cast<ZSpace *>(p_self)->tell("send_event", 0x201); }, this);
	// The thread must be done before the signals are looked at, or finding none would prove
	// nothing.
	thread.wait_to_finish();
	EXPECT_EQ(signals.take(), "");
	queue.flush();
	EXPECT_EQ(signals.take(), "trancker_button_press" + carried);

	// A receiver may drop the object in the middle of a call, and later events find nobody.
	const Ref<HVKZSpace> other(memnew(HVKZSpace));
	other->initialize();
	tell("set_event_in_update", 0x101);
	// This runs while get_stylus_pose() is still at work and gives up the test's reference to the
	// object, so the call has to get to its end without relying on that reference.
	signals.then = [this] { zspace.unref(); };
	zspace.ptr()->get_stylus_pose();
	tell("set_event_in_update", 0);
	EXPECT_TRUE(zspace.is_null());
	signals.take();
	tell("send_event", 0x101);
	EXPECT_EQ(signals.take(), "");
	// The second object keeps working after the first has gone.
	EXPECT_EQ(other->get_num_target_buttons(HVKZSpace::STYLUS), 3);
}
