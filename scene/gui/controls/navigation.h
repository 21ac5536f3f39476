// How lists, trees and menus hear of the actions that move through them.
#pragma once

#include "core/input/input.h"
#include "core/input/input_event.h"

// Presses count, and keys that repeat while they are held. A stick tells each bit of its way: only where it begins the action counts.
inline bool is_step(const Ref<InputEvent> &p_event, const StringName &p_action) {
	return p_event->is_action_pressed(p_action, true) &&
			(!Object::cast_to<InputEventJoypadMotion>(p_event.ptr()) || Input::get_singleton()->is_action_just_pressed(p_action));
}
