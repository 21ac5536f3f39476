/*
 * Makes a pressed key event from a short name such as "C-left" by stripping the modifiers from the
 * front and looking up the rest, or taking it as a character.
 */
#pragma once

#include "core/input/input_event.h"
#include "core/input/keyboard.h"

#include <map>
#include <string>

// "C-" is Control, "S-" Shift, "A-" Alt; one letter types itself.
inline Ref<InputEventKey> make_key(const std::string &p_key) {
	static const std::map<std::string, uint32_t> keys = { { "left", KEY_LEFT }, { "right", KEY_RIGHT }, { "up", KEY_UP },
		{ "down", KEY_DOWN }, { "home", KEY_HOME }, { "end", KEY_END }, { "pgup", KEY_PAGEUP }, { "pgdn", KEY_PAGEDOWN },
		{ "back", KEY_BACKSPACE }, { "del", KEY_DELETE }, { "ins", KEY_INSERT }, { "enter", KEY_ENTER }, { "tab", KEY_TAB },
		{ "menu", KEY_MENU }, { "kp7", KEY_KP_7 } };
	const Ref<InputEventKey> event(memnew(InputEventKey));
	event->set_pressed(true);
	std::string name = p_key;
	// Something must remain after a prefix, so "C--" is Control with the minus sign. Modifiers add
	// up over the passes: "C-S-left" sets both.
	for (; name.size() > 2 && name[1] == '-'; name = name.substr(2)) {
		event->set_control(event->get_control() || name[0] == 'C');
		event->set_shift(event->get_shift() || name[0] == 'S');
		event->set_alt(event->get_alt() || name[0] == 'A');
	}
	if (const auto found = keys.find(name); found != keys.end()) {
		event->set_scancode(found->second);
	} else {
		// The scancode is the same for "a" and "A"; only the unicode value keeps the case.
		event->set_scancode(uint32_t(toupper(name[0])));
		event->set_unicode(event->get_control() ? 0 : uint32_t(name[0]));
	}
	return event;
}
