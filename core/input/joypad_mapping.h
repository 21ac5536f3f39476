// How the buttons, axes and hats of one kind of joypad become those of the standard layout.
//
// Mappings are written as SDL writes them: the pad's GUID, its name, and entries like "dpup:h0.1" or "+leftx:b3", the standard name
// in front of what the pad reports, with commas between all.
#pragma once

#include "core/input/input_codes.h"
#include "core/text/ustring.h"

// The place of a name in a list, `JOY_INVALID_OPTION` when it isn't there.
template <int N>
int find_joy_name(const char *const (&p_names)[N], const String &p_name) {
	for (int i = 0; i < N; ++i) {
		if (p_name == p_names[i]) {
			return i;
		}
	}
	return JOY_INVALID_OPTION;
}

struct JoyDeviceMapping {
	enum Kind : int {
		BINDING_BUTTON,
		BINDING_AXIS,
		BINDING_HAT,
		BINDING_NONE,
	};

	enum Range : int {
		RANGE_NEGATIVE_HALF = -1,
		RANGE_FULL,
		RANGE_POSITIVE_HALF,
	};

	struct JoyBinding {
		Kind input_kind = BINDING_BUTTON;
		int input_index = 0;
		// Of an axis.
		Range input_range = RANGE_FULL;
		bool input_invert = false;
		// Of a hat: 1 up, 2 right, 4 down, 8 left.
		int hat_mask = 0;

		// A button or an axis.
		Kind output_kind = BINDING_BUTTON;
		int output_index = 0;
		Range output_range = RANGE_FULL;
	};

	// What a reading means: a button of `JoystickList` that is pressed when the value is above 0.5, an axis at the value, or nothing.
	struct Output {
		Kind kind = BINDING_NONE;
		int index = 0;
		float value = 0;
	};

	// In the order of the bits of a hat's mask.
	enum { HAT_UP, HAT_RIGHT, HAT_DOWN, HAT_LEFT, HAT_DIRECTIONS };

	String guid;
	String name;
	Vector<JoyBinding> bindings;

	// False for a text without a name. Entries that say nothing are reported and left out.
	static bool parse(const String &p_text, JoyDeviceMapping *r_mapping);

	// Of a button that is pressed.
	Output map_button(int p_button) const;
	// The value runs from -1 to 1.
	Output map_axis(int p_axis, float p_value) const;
	// Of each direction that is pressed; those that nothing is bound to stay as they are.
	void map_hat(int p_hat, Output (&r_outputs)[HAT_DIRECTIONS]) const;
};
