#include "scene/gui/buttons/round_button.h"

#include "scene/gui/controls/look.h"

void RoundButton::_notification(int p_what) {
	// Of no class; whoever sends it wants the theme to be read again.
	constexpr int NOTIFICATION_RESTYLE = 10000;

	if (p_what != NOTIFICATION_ENTER_TREE && p_what != NOTIFICATION_RESTYLE) {
		return;
	}
	const StringName &type = "Button"_name;
	if (!has_stylebox("normal_round"_name, type)) {
		// The theme has no round look, so this looks like any button.
		return;
	}
	add_stylebox_override("normal"_name, get_stylebox("normal_round"_name, type));
	add_stylebox_override("hover"_name, get_stylebox("hover_round"_name, type));
	add_stylebox_override("pressed"_name, get_stylebox("pressed_round"_name, type));
	add_stylebox_override("focus"_name, get_stylebox("focus_round"_name, type));
	add_stylebox_override("disabled"_name, get_stylebox("normal_round"_name, type));
}
