// How controls hear of the actions that keys and joypads stand for. A stick or trigger tells each bit of its way, but an action begins and
// ends only once.
#pragma once

#include "core/input/input.h"
#include "core/input/input_event.h"

// For lists, trees and menus: presses count, and keys that repeat while they are held.
inline bool is_step(const Ref<InputEvent> &p_event, const StringName &p_action) {
	return p_event->is_action_pressed(p_action, true) &&
			(!Object::cast_to<InputEventJoypadMotion>(p_event.ptr()) || Input::get_singleton()->is_action_just_pressed(p_action));
}

// For buttons: presses and releases.
inline bool is_change(const Ref<InputEvent> &p_event, const StringName &p_action) {
	const Input *input = Input::get_singleton();
	return p_event->is_action(p_action) &&
			(!Object::cast_to<InputEventJoypadMotion>(p_event.ptr()) || input->is_action_just_pressed(p_action) ||
					input->is_action_just_released(p_action));
}
