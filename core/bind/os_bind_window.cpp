// What scripts ask of the window, the screen and the keyboard.
#include "core/bind/os_bind.h"
#include "core/math/rect2.h"

String _OS::get_video_driver_name(VideoDriver p_driver) const { return OS::get_singleton()->get_video_driver_name(p_driver); }

_OS::VideoDriver _OS::get_current_video_driver() const { return VideoDriver(OS::get_singleton()->get_current_video_driver()); }

String _OS::get_audio_driver_name(int p_driver) const { return OS::get_singleton()->get_audio_driver_name(p_driver); }

// Scripts get the handle as a plain 64-bit number.
int64_t _OS::get_native_handle(HandleType p_handle_type) { return int64_t(OS::get_singleton()->get_native_handle(p_handle_type)); }

void _OS::set_screen_orientation(ScreenOrientation p_orientation) {
	// The cast keeps the number, so both enums need the same order.
	OS::get_singleton()->set_screen_orientation(OS::ScreenOrientation(p_orientation));
}

_OS::ScreenOrientation _OS::get_screen_orientation() const { return ScreenOrientation(OS::get_singleton()->get_screen_orientation()); }

void _OS::show_virtual_keyboard(const String &p_existing_text, bool p_multiline) {
	// Scripts can't say where the text field is, so `OS` gets an empty rectangle.
	OS::get_singleton()->show_virtual_keyboard(p_existing_text, Rect2(), p_multiline);
}

String _OS::get_latin_keyboard_variant() const {
	static constexpr const char *NAMES[] = { "QWERTY", "QWERTZ", "AZERTY", "QZERTY", "DVORAK", "NEO", "COLEMAK" };
	// Unsigned, so that a negative number also fails the comparison below. The names stand in the
	// order of the numbers from `OS`: 0 gives "QWERTY", 6 gives "COLEMAK", and 7 or more gives
	// "ERROR".
	const unsigned variant = OS::get_singleton()->get_latin_keyboard_variant();
	return variant < std::size(NAMES) ? NAMES[variant] : "ERROR";
}
