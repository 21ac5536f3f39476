/*
 * Turns an SDL-style mapping line into a list of bindings, then translates raw joypad readings
 * through that list. `parse` fills `bindings`; `map_button`, `map_axis` and `map_hat` scan it in
 * order and change nothing in the mapping. For a button or an axis the first binding that fits
 * decides, while for a hat a later binding of the same direction overwrites an earlier one.
 */
#include "core/input/joypad_mapping.h"

// By their index.
static constexpr const char *BUTTON_OUTPUTS[] = { "a", "b", "x", "y", "leftshoulder", "rightshoulder", "lefttrigger", "righttrigger",
	"leftstick", "rightstick", "back", "start", "dpup", "dpdown", "dpleft", "dpright", "guide", "misc1", "paddle1", "paddle2", "paddle3",
	"paddle4", "touchpad" };
static constexpr const char *AXIS_OUTPUTS[] = { "leftx", "lefty", "rightx", "righty" };

// Takes the sign of half an axis off.
static JoyDeviceMapping::Range take_range(String *r_text) {
	if (r_text->begins_with("+") || r_text->begins_with("-")) {
		const bool is_positive = r_text->begins_with("+");
		*r_text = r_text->substr(1);
		return is_positive ? JoyDeviceMapping::RANGE_POSITIVE_HALF : JoyDeviceMapping::RANGE_NEGATIVE_HALF;
	}
	return JoyDeviceMapping::RANGE_FULL;
}

// A false return leaves the target untouched. Otherwise new bindings are appended to those it
// already holds.
bool JoyDeviceMapping::parse(const String &p_text, JoyDeviceMapping *r_mapping) {
	const Vector<String> pieces = p_text.split(",");
	if (pieces.size() < 2) {
		return false;
	}
	r_mapping->guid = pieces[0];
	r_mapping->name = pieces[1];
	for (int i = 2; i < pieces.size(); ++i) {
		const String &piece = pieces[i];
		if (piece.empty()) {
			continue;
		}
		String output = piece.get_slicec(':', 0).replace(" ", "");
		String input = piece.get_slicec(':', 1).replace(" ", "");
		CONTINUE_IF(output.length() < 1 || input.length() < 2, piece + "\nInvalid device mapping entry: " + piece);
		if (output == "platform" || output == "hint") {
			continue;
		}

		JoyBinding binding;
		// The sign has to come off before the lookup, as the name tables hold bare names: "+leftx"
		// becomes "leftx" with the positive half.
		binding.output_range = take_range(&output);
		CONTINUE_IF(output.empty(), piece + "\nInvalid output: " + piece);
		const int output_button = find_joy_name(BUTTON_OUTPUTS, output);
		const int output_axis = find_joy_name(AXIS_OUTPUTS, output);
		CONTINUE_IF(output_button == JOY_INVALID_OPTION && output_axis == JOY_INVALID_OPTION,
				piece + "\nUnrecognised output string: " + output);
		// No name is in both tables, so at most one of the two lookups succeeds.
		binding.output_kind = output_button != JOY_INVALID_OPTION ? BINDING_BUTTON : BINDING_AXIS;
		binding.output_index = output_button != JOY_INVALID_OPTION ? output_button : output_axis;

		binding.input_range = take_range(&input);
		// The sign in front is already gone here, so "-a2~" ends as the negative half of axis 2,
		// inverted.
		if (input.ends_with("~")) {
			binding.input_invert = true;
			input = input.substr(0, input.length() - 1);
		}
		// Checked a second time because "+a" passes the first length test but leaves "a", which
		// has no index.
		CONTINUE_IF(input.length() < 2, piece + "\nInvalid device mapping entry: " + piece);
		binding.input_index = input.substr(1).to_int();
		if (input[0] == 'b') {
			binding.input_kind = BINDING_BUTTON;
		} else if (input[0] == 'a') {
			binding.input_kind = BINDING_AXIS;
		} else if (input[0] == 'h') {
			// Hat and mask are one digit each: "h0.4" gives hat 0 and mask 4.
			CONTINUE_IF(input.length() != 4 || input[2] != '.', piece + "\nInvalid hat input: " + input);
			binding.input_kind = BINDING_HAT;
			binding.input_index = input.substr(1, 1).to_int();
			binding.hat_mask = input.substr(3, 1).to_int();
		} else {
			CONTINUE_IF(true, piece + "\nUnrecognised input string: " + input);
		}
		r_mapping->bindings.push_back(binding);
	}
	return true;
}

JoyDeviceMapping::Output JoyDeviceMapping::map_button(int p_button) const {
	for (const JoyBinding &binding : bindings) {
		if (binding.input_kind == BINDING_BUTTON && binding.input_index == p_button) {
			return { binding.output_kind, binding.output_index, binding.output_range == RANGE_NEGATIVE_HALF ? -1.0f : 1.0f };
		}
	}
	return {};
}

JoyDeviceMapping::Output JoyDeviceMapping::map_axis(int p_axis, float p_value) const {
	for (const JoyBinding &binding : bindings) {
		if (binding.input_kind != BINDING_AXIS || binding.input_index != p_axis) {
			continue;
		}
		// Inversion comes before the range test, so the flipped value picks the half: -0.3 read
		// through "+a1~" counts as 0.3 and fits.
		const float value = binding.input_invert ? -p_value : p_value;
		// A value of 0 lies in neither half, so bindings of the two halves of an axis can't both
		// fit.
		if (binding.input_range != RANGE_FULL && !(value * int(binding.input_range) > 0)) {
			continue;
		}
		// How far it is from one end of the range to the other.
		const float share = binding.input_range == RANGE_FULL ? (value + 1) / 2
				: binding.input_range == RANGE_POSITIVE_HALF  ? value
															  : value + 1;
		float result = value;
		if (binding.output_kind == BINDING_BUTTON) {
			// A button wants a positive amount of travel: -0.8 in the negative half has share 0.2
			// and gives 0.8, above the 0.5 that counts as pressed.
			result = binding.input_range == RANGE_NEGATIVE_HALF ? 1 - share : value;
		} else if (binding.output_range != binding.input_range) {
			// The share is stretched over the output range. A full axis at 0 has share 0.5, which
			// is 0.5 on a positive half and -0.5 on a negative one; 0.25 of a positive half
			// becomes -0.5 on a full axis.
			result = binding.output_range == RANGE_FULL ? 2 * share - 1 : binding.output_range == RANGE_POSITIVE_HALF ? share : share - 1;
		}
		return { binding.output_kind, binding.output_index, result };
	}
	return {};
}

void JoyDeviceMapping::map_hat(int p_hat, Output (&r_outputs)[HAT_DIRECTIONS]) const {
	for (const JoyBinding &binding : bindings) {
		if (binding.input_kind != BINDING_HAT || binding.input_index != p_hat) {
			continue;
		}
		int direction = 0;
		// Looks for the single bit that equals the mask: 4 stops at direction 2. A mask of several
		// bits, such as 3, equals none and runs to `HAT_DIRECTIONS`.
		while (direction < HAT_DIRECTIONS && binding.hat_mask != 1 << direction) {
			++direction;
		}
		if (direction == HAT_DIRECTIONS) {
			static bool is_reported = false;
			if (!is_reported) {
				is_reported = true;
				PRINT_ERROR("Joypad button mapping error.");
			}
			continue;
		}
		r_outputs[direction] = { binding.output_kind, binding.output_index, binding.output_range == RANGE_NEGATIVE_HALF ? -1.0f : 1.0f };
	}
}
