// The input actions that every project has until it says otherwise.
#include "core/engine/project_settings.h"
#include "core/input/input_codes.h"
#include "core/input/input_event.h"
#include "core/input/keyboard.h"

// Builds each action from a row of the table and registers it with `global_def`. The value has the
// same two entries, "deadzone" and "events", that `upgrade_settings` gives to older actions.
void ProjectSettings::_define_input_actions() {
	static constexpr int NO_BUTTON = JOY_INVALID_OPTION;
	// Rows may stop early, and the fields left out take the defaults below. "ui_focus_prev" has to
	// spell out its missing button and second key just to reach `with_shift`.
	static constexpr struct {
		const char *name;
		KeyList key;
		int joy_button = NO_BUTTON;
		KeyList other_key = KeyList(0);
		bool with_shift = false;
	} ACTIONS[] = {
		{ "input/ui_accept", KEY_ENTER, JOY_BUTTON_0, KEY_KP_ENTER },
		{ "input/ui_select", KEY_SPACE, JOY_BUTTON_3 },
		{ "input/ui_cancel", KEY_ESCAPE, JOY_BUTTON_1 },
		{ "input/ui_focus_next", KEY_TAB },
		{ "input/ui_focus_prev", KEY_TAB, NO_BUTTON, KeyList(0), true },
		{ "input/ui_left", KEY_LEFT, JOY_DPAD_LEFT },
		{ "input/ui_right", KEY_RIGHT, JOY_DPAD_RIGHT },
		{ "input/ui_up", KEY_UP, JOY_DPAD_UP },
		{ "input/ui_down", KEY_DOWN, JOY_DPAD_DOWN },
		{ "input/ui_page_up", KEY_PAGEUP },
		{ "input/ui_page_down", KEY_PAGEDOWN },
		{ "input/ui_home", KEY_HOME },
		{ "input/ui_end", KEY_END },
		{ "input/move_forward", KEY_W },
		{ "input/move_backward", KEY_S },
		{ "input/move_left", KEY_A },
		{ "input/move_right", KEY_D },
		{ "input/move_up", KEY_E },
		{ "input/move_down", KEY_Q },
		{ "input/run", KEY_SHIFT },
		{ "input/jump", KEY_SPACE },
	};
	for (const auto &action : ACTIONS) {
		// Must be a new array in each round: copies of an Array share their contents, so a reused
		// one would collect the events of all actions.
		Array events;
		for (const KeyList code : { action.key, action.other_key }) {
			// A code of 0 means that there is no second key. "ui_accept" gets three events, two
			// keys and a button, while "run" gets one.
			if (code != 0) {
				const Ref<InputEventKey> key(memnew(InputEventKey));
				key->set_scancode(code);
				key->set_shift(action.with_shift);
				events.push_back(key);
			}
		}
		if (action.joy_button != NO_BUTTON) {
			const Ref<InputEventJoypadButton> button(memnew(InputEventJoypadButton));
			button->set_button_index(action.joy_button);
			events.push_back(button);
		}
		Dictionary setting;
		setting["deadzone"] = 0.5;
		setting["events"] = events;
		global_def(action.name, setting);
	}
}
