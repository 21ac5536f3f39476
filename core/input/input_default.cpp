/*
 * Turns raw events into state that can be asked for, then hands them to the main loop. On the main
 * thread an event is parsed at once: it updates keys, buttons or axes, may produce an emulated
 * touch or mouse event, then updates the actions and goes on. Events from other threads wait in a
 * queue until flush_buffered_events, followed there by the accumulated ones, which have no lock
 * and belong to one thread. The shared state is guarded by a lock that must be recursive, since
 * methods holding it call others that take it; it is let go before the main loop is called.
 */
#include "core/input/input_default.h"

#include "core/base/thread.h"
#include "core/engine/engine.h"
#include "core/engine/main_loop.h"
#include "core/engine/os.h"
#include "core/input/input_codes.h"
#include "core/input/input_map.h"

#include <cmath>
#include <utility>

// Cuts the motion into slices of 0.1 s and moves the speed two thirds of the way to that of each
// slice. From rest, 50 pixels in 0.25 s make two slices of 20 pixels, and the speed goes to 133
// and then 178 pixels a second; 10 pixels and 0.05 s wait for the next call. After a pause at most
// 3 s count, which bounds the loop.
void InputDefault::SpeedTrack::update(const Vector2 &p_delta) {
	static constexpr float STEP_TIME = 0.1f;
	static constexpr float HISTORY_TIME = 0.3f;
	const uint64_t now = OS::get_singleton()->get_ticks_usec();
	const float elapsed = uint32_t(now - last_tick_usec) / 1000000.0;
	last_tick_usec = now;
	pending_motion += p_delta;
	pending_time = MIN(pending_time + elapsed, 10 * HISTORY_TIME);
	while (pending_time >= STEP_TIME) {
		const Vector2 slice = pending_motion * (STEP_TIME / pending_time);
		pending_motion -= slice;
		pending_time -= STEP_TIME;
		speed = (slice / STEP_TIME).linear_interpolate(speed, STEP_TIME / HISTORY_TIME);
	}
}

void InputDefault::SpeedTrack::reset() {
	// Starts the clock now, so that the time before the touch doesn't count towards its first
	// movement.
	last_tick_usec = OS::get_singleton()->get_ticks_usec();
	speed = Vector2();
	pending_time = 0;
}

// Buttons beyond the mask have no bit in it.
static int get_button_bit(int p_button) { return p_button >= 1 && p_button <= 32 ? int(1u << (p_button - 1)) : 0; }

// Questions. Those about the background are answered with "no" while a control has the keyboard.

bool InputDefault::is_key_pressed(int p_scancode, bool p_background_only) const {
	MutexLock guard(lock);
	return _is_heard(p_background_only) && pressed_keys.has(p_scancode);
}

bool InputDefault::is_mouse_button_pressed(int p_button, bool p_background_only) const {
	MutexLock guard(lock);
	// A button without a bit gives a mask of 0 and so counts as not pressed.
	return _is_heard(p_background_only) && mouse_button_mask & get_button_bit(p_button);
}

// Copies the state, so the caller can read it after the lock is gone. Returns false also for an
// action that exists but has had no press or release yet; r_action then keeps the values it came
// with.
bool InputDefault::_find_action(const StringName &p_action, Action *r_action) const {
	const bool has_action = InputMap::get_singleton()->has_action(p_action);
	FAIL_IF_V(!has_action, false, "Request for nonexistent InputMap action '" + String(p_action) + "'.");
	MutexLock guard(lock);
	const Map<StringName, Action>::Element *state = action_states.find(p_action);
	if (state) {
		*r_action = state->get();
	}
	return state;
}

bool InputDefault::is_action_pressed(const StringName &p_action, bool p_background_only) const {
	Action action;
	return _is_heard(p_background_only) && _find_action(p_action, &action) && action.pressed;
}

// Notes both counters, because it isn't known yet where the question will be asked. A stamp of
// physics frame 250 and idle frame 100 is compared with the first inside a physics step and with
// the second elsewhere.
InputDefault::FrameStamp InputDefault::FrameStamp::make_now() {
	return { Engine::get_singleton()->get_physics_frames(), Engine::get_singleton()->get_idle_frames() };
}

bool InputDefault::FrameStamp::is_of_this_frame() const {
	const Engine *engine = Engine::get_singleton();
	return engine->is_in_physics_frame() ? physics_frame == engine->get_physics_frames() : idle_frame == engine->get_idle_frames();
}

bool InputDefault::is_action_just_pressed(const StringName &p_action, bool p_background_only) const {
	Action action;
	// An event that releases the action leaves last_press alone, so a press and release within one
	// frame still count as just pressed.
	return _is_heard(p_background_only) && _find_action(p_action, &action) && action.last_press.is_of_this_frame();
}

bool InputDefault::is_action_just_released(const StringName &p_action, bool p_background_only) const {
	Action action;
	return _is_heard(p_background_only) && _find_action(p_action, &action) && action.last_release.is_of_this_frame();
}

float InputDefault::get_action_strength(const StringName &p_action, bool p_background_only) const {
	Action action;
	return _is_heard(p_background_only) && _find_action(p_action, &action) ? action.strength : 0;
}

// Stamps a new press with every call, even if the action is pressed already. No hold is recorded,
// so when a key mapped to the action is released, the action ends unless another input holds it.
void InputDefault::action_press(const StringName &p_action, float p_strength) {
	MutexLock guard(lock);
	action_states[p_action] = { FrameStamp::make_now(), FrameStamp(), true, p_strength };
}

void InputDefault::action_release(const StringName &p_action) {
	MutexLock guard(lock);
	// Otherwise the next event for this action would find the old holds and press it again.
	_drop_holds(p_action);
	action_states[p_action] = { FrameStamp(), FrameStamp::make_now(), false, 0 };
}

void InputDefault::_drop_holds(const StringName &p_action) {
	// Goes backwards because remove_unordered fills the gap with the last element, which has been
	// checked by then. The caller holds the lock.
	for (uint32_t i = action_holds.size(); i-- > 0;) {
		if (action_holds[i].action == p_action) {
			action_holds.remove_unordered(i);
		}
	}
}

// Triggers.

static String take_first(Set<String> &r_texts) {
	if (r_texts.empty()) {
		return "";
	}
	// The set is sorted, so its front is the smallest text. It is copied before erase destroys the
	// element.
	const String first = r_texts.front()->get();
	r_texts.erase(first);
	return first;
}

bool InputDefault::has_local_trigger_input() const {
	MutexLock guard(lock);
	return !local_trigger_inputs.empty();
}

void InputDefault::set_local_trigger_input(const String &p_trigger_node_path) {
	MutexLock guard(lock);
	local_trigger_inputs.insert(p_trigger_node_path);
}

void InputDefault::clear_recent_local_trigger_input() {
	MutexLock guard(lock);
	local_trigger_inputs.clear();
}

String InputDefault::get_recent_local_trigger_input() {
	MutexLock guard(lock);
	return take_first(local_trigger_inputs);
}

// Reads an atomic flag, so asking doesn't have to wait for the lock. The methods that change the
// set update the flag while they hold it.
bool InputDefault::has_remote_trigger_input() const { return has_remote_triggers.load(std::memory_order_acquire); }

void InputDefault::set_remote_trigger_input(const String &p_trigger_node_path) {
	MutexLock guard(lock);
	remote_trigger_inputs.insert(p_trigger_node_path);
	has_remote_triggers = true;
}

String InputDefault::get_recent_remote_trigger_input() {
	MutexLock guard(lock);
	const String first = take_first(remote_trigger_inputs);
	has_remote_triggers = !remote_trigger_inputs.empty();
	return first;
}

// The mouse.

void InputDefault::update_mouse_position(const Vector2 &p_position) {
	// Has to come first, as the motion is the difference from the old position.
	mouse_speed_track.update(p_position - mouse_position);
	mouse_position = p_position;
}

void InputDefault::warp_mouse_position(const Vector2 &p_to) { OS::get_singleton()->warp_mouse_position(p_to); }

Point2i InputDefault::wrap_mouse_motion(const Ref<InputEventMouseMotion> &p_motion, const Rect2 &p_rect) {
	const Vector2 motion = p_motion->get_relative();
	// An empty rectangle has no other side, and the remainders below would divide by 0.
	if (p_rect.size.x <= 0 || p_rect.size.y <= 0) {
		return Point2i(motion);
	}
	// A jump of more than half the rectangle is what an earlier one to its other side has caused.
	const auto fold = [](float p_motion, float p_size) {
		// With a size of 100, a motion of 98 gives 148 mod 100 - 50 = -2, and one of -98 gives 2.
		// A motion of 10 comes out as 10.
		const float margin = (p_motion >= 0 ? 1 : -1) * int(p_size * 0.5f);
		return int(std::fmod(p_motion + margin, p_size) - margin);
	};
	const Point2i local(p_motion->get_global_position() - p_rect.position);
	const Point2i wrapped(int(Math::fposmod(float(local.x), p_rect.size.x)), int(Math::fposmod(float(local.y), p_rect.size.y)));
	// Warps only when the pointer has left the rectangle. If that starts at x = 200 and is 100
	// wide, a pointer at 305 is at 105 inside it, wraps to 5 and goes to 205.
	if (wrapped != local) {
		warp_mouse_position(wrapped + Point2i(p_rect.position));
	}
	return Point2i(fold(motion.x, p_rect.size.x), fold(motion.y, p_rect.size.y));
}

void InputDefault::set_default_cursor_shape(CursorShape p_shape) {
	if (default_cursor_shape == p_shape) {
		return;
	}
	default_cursor_shape = p_shape;
	// Whoever is below the pointer chooses the cursor anew.
	Ref<InputEventMouseMotion> motion(memnew(InputEventMouseMotion));
	motion->set_position(mouse_position);
	motion->set_global_position(mouse_position);
	parse_input_event(motion);
}

Input::CursorShape InputDefault::get_current_cursor_shape() const { return CursorShape(OS::get_singleton()->get_cursor_shape()); }

void InputDefault::set_custom_mouse_cursor(const Ref<Resource> &p_image, CursorShape p_shape, const Vector2 &p_hotspot) {
	// The shape is cast to the enum of OS. Comparing the last constants catches a shape added to
	// only one of the two.
	static_assert(int(CURSOR_HELP) == int(OS::CURSOR_HELP));
	OS::get_singleton()->set_custom_mouse_cursor(p_image.get_ref_ptr(), OS::CursorShape(p_shape), p_hotspot);
}

// Events.

void InputDefault::accumulate_input_event(const Ref<InputEvent> &p_event) {
	FAIL_IF(p_event.is_null());
	if (!use_accumulated_input) {
		_parse_input_event_impl(p_event, false);
		return;
	}
	// Motions in different windows have nothing in common.
	if (!accumulated_events.empty()) {
		// Merges with the last event only, so a click between two motions keeps its place between
		// them.
		const Ref<InputEvent> &last = accumulated_events.back()->get();
		if (last->hvk_get_win_rid() == p_event->hvk_get_win_rid() && last->accumulate(p_event)) {
			return;
		}
	}
	accumulated_events.push_back(p_event);
}

// Must run on the main thread, or parse_input_event would put the events back into the queue. The
// queue is swapped out under the lock and worked off without it, so other threads can go on
// adding; what they add waits for the next flush.
void InputDefault::flush_buffered_events() {
	Vector<ThreadEvent> from_threads;
	{
		MutexLock guard(lock);
		from_threads = std::exchange(thread_events, Vector<ThreadEvent>());
	}
	for (const ThreadEvent &event : from_threads) {
		// The pad's state was stored when the event came in and may be newer by now. Parsing the
		// event again would set it back.
		if (event.is_stored) {
			_pass_on(event.event);
		} else {
			parse_input_event(event.event);
		}
	}
	while (!accumulated_events.empty()) {
		// Taken out first: whoever receives it may flush again.
		const Ref<InputEvent> event = accumulated_events.front()->get();
		accumulated_events.pop_front();
		_parse_input_event_impl(event, false);
	}
}

// Flushes first, or a waiting press would arrive after the clearing and stay held. Actions are
// released one by one, which drops their holds and stamps the release; the entries stay in the
// map, so the loop can go on.
void InputDefault::release_held_inputs() {
	flush_buffered_events();
	MutexLock guard(lock);
	pressed_keys.clear();
	pressed_joy_buttons.clear();
	joy_axis_values.clear();
	for (Map<StringName, Action>::Element *E = action_states.front(); E; E = E->next()) {
		if (E->get().pressed) {
			action_release(E->key());
		}
	}
}

// Sends no event and leaves the actions alone, even those that the key holds.
void InputDefault::forget_pressed_key(int p_scancode) {
	MutexLock guard(lock);
	pressed_keys.erase(p_scancode);
}

void InputDefault::release_touch_emulated_mouse() {
	if (mouse_from_touch_index != -1) {
		// Cleared before the event goes out, so a receiver that calls this again doesn't release
		// twice.
		mouse_from_touch_index = -1;
		_send_emulated_button(mouse_position, false);
	}
}

// The mask is worked out here because mouse_button_mask changes only when the event is parsed:
// with the right button held, a press carries 2 | 1 = 3. Being marked as emulated, the event isn't
// turned into a touch again.
void InputDefault::_send_emulated_button(const Vector2 &p_position, bool p_pressed) {
	Ref<InputEventMouseButton> button(memnew(InputEventMouseButton));
	button->set_device(-1);
	button->set_position(p_position);
	button->set_global_position(p_position);
	button->set_pressed(p_pressed);
	button->set_button_index(BUTTON_LEFT);
	button->set_button_mask(p_pressed ? mouse_button_mask | BUTTON_MASK_LEFT : mouse_button_mask & ~BUTTON_MASK_LEFT);
	_parse_input_event_impl(button, true);
}

void InputDefault::parse_input_event(const Ref<InputEvent> &p_event) {
	FAIL_IF(p_event.is_null());
	if (Thread::is_main_thread()) {
		// Scripts don't know of windows.
		if (!p_event->hvk_get_win_rid().is_valid() && Object::cast_to<InputEventWithModifiers>(p_event.ptr())) {
			p_event->hvk_set_win_rid(main_window);
		}
		_parse_input_event_impl(p_event, false);
		return;
	}
	// The next reading of the pad is compared with its state.
	const bool is_stored = _store_joy_state(p_event);
	MutexLock guard(lock);
	thread_events.push_back({ p_event, is_stored });
}

bool InputDefault::_store_joy_state(const Ref<InputEvent> &p_event) {
	if (const Ref<InputEventJoypadButton> joy_button = p_event; joy_button.is_valid()) {
		MutexLock guard(lock);
		// The device is part of the key, so the same button on two pads makes two entries.
		const int button = combined_key(joy_button->get_button_index(), joy_button->get_device());
		if (joy_button->is_pressed()) {
			pressed_joy_buttons.insert(button);
		} else {
			pressed_joy_buttons.erase(button);
		}
		return true;
	}
	if (const Ref<InputEventJoypadMotion> joy_motion = p_event; joy_motion.is_valid()) {
		MutexLock guard(lock);
		joy_axis_values[combined_key(joy_motion->get_axis(), joy_motion->get_device())] = joy_motion->get_axis_value();
		return true;
	}
	return false;
}

void InputDefault::_parse_input_event_impl(const Ref<InputEvent> &p_event, bool p_is_emulated) {
	if (const Ref<InputEventKey> key = p_event; key.is_valid()) {
		// Echoes change nothing about what is held. Keys without a scancode would all share the
		// entry 0.
		if (!key->is_echo() && key->get_scancode() != 0) {
			MutexLock guard(lock);
			if (key->is_pressed()) {
				pressed_keys.insert(key->get_scancode());
			} else {
				pressed_keys.erase(key->get_scancode());
			}
		}
	} else if (const Ref<InputTrackerMotion> tracker = p_event; tracker.is_valid()) {
		// Poses go straight to the main loop, past the actions.
		if (main_loop) {
			main_loop->input_event(p_event);
			return;
		}
	} else if (const Ref<InputEventMouseButton> mouse_button = p_event; mouse_button.is_valid()) {
		_parse_mouse_button(mouse_button, p_is_emulated);
	} else if (const Ref<InputEventMouseMotion> mouse_motion = p_event; mouse_motion.is_valid()) {
		_parse_mouse_motion(mouse_motion, p_is_emulated);
	} else if (const Ref<InputEventScreenTouch> touch = p_event; touch.is_valid()) {
		_parse_touch(touch);
	} else if (const Ref<InputEventScreenDrag> drag = p_event; drag.is_valid()) {
		_parse_drag(drag);
	} else if (const Ref<InputEventGesture> gesture = p_event; gesture.is_valid() && main_loop) {
		// Gestures arrive twice; projects may count on it.
		main_loop->input_event(p_event);
	} else {
		_store_joy_state(p_event);
	}
	// An emulated event has gone through by now, so receivers see it before the one it was made
	// from.
	_pass_on(p_event);
}

void InputDefault::_pass_on(const Ref<InputEvent> &p_event) {
	// Comes first, so that a receiver asking about an action gets the answer with this event
	// counted in.
	_update_actions(p_event);
	if (main_loop) {
		main_loop->input_event(p_event);
	}
}

void InputDefault::_parse_mouse_button(const Ref<InputEventMouseButton> &p_button, bool p_is_emulated) {
	{
		MutexLock guard(lock);
		const int bit = get_button_bit(p_button->get_button_index());
		if (p_button->is_pressed()) {
			mouse_button_mask |= bit;
			// Not cleared on release, so a click shorter than a frame can still be seen.
			frame_button_press_mask |= bit;
		} else {
			mouse_button_mask &= ~bit;
		}
	}
	if (p_button->get_global_position() != mouse_position) {
		update_mouse_position(p_button->get_global_position());
	}
	// The touch goes directly to the main loop and not through _parse_touch, which could make a
	// mouse button of it again. The test for emulated buttons closes the circle from the other
	// side.
	if (main_loop && touch_from_mouse && !p_is_emulated && p_button->get_button_index() == BUTTON_LEFT) {
		Ref<InputEventScreenTouch> touch(memnew(InputEventScreenTouch));
		touch->hvk_set_win_rid(p_button->hvk_get_win_rid());
		touch->set_pressed(p_button->is_pressed());
		touch->set_position(p_button->get_position());
		main_loop->input_event(touch);
	}
}

void InputDefault::_parse_mouse_motion(const Ref<InputEventMouseMotion> &p_motion, bool p_is_emulated) {
	if (p_motion->get_global_position() != mouse_position) {
		update_mouse_position(p_motion->get_global_position());
	}
	if (main_loop && touch_from_mouse && !p_is_emulated && p_motion->get_button_mask() & BUTTON_MASK_LEFT) {
		Ref<InputEventScreenDrag> drag(memnew(InputEventScreenDrag));
		drag->hvk_set_win_rid(p_motion->hvk_get_win_rid());
		drag->set_position(p_motion->get_position());
		drag->set_relative(p_motion->get_relative());
		drag->set_speed(p_motion->get_speed());
		main_loop->input_event(drag);
	}
}

void InputDefault::_parse_touch(const Ref<InputEventScreenTouch> &p_touch) {
	const int index = p_touch->get_index();
	if (p_touch->is_pressed()) {
		touch_speed_tracks[index].reset();
	} else {
		touch_speed_tracks.erase(index);
	}
	// The first finger down becomes the mouse and stays it until it is lifted. If finger 1 comes
	// down and goes up while finger 0 is down, the index is 0 both times, and neither matches.
	if (mouse_from_touch && mouse_from_touch_index == (p_touch->is_pressed() ? -1 : index)) {
		mouse_from_touch_index = p_touch->is_pressed() ? index : -1;
		_send_emulated_button(p_touch->get_position(), p_touch->is_pressed());
	}
}

void InputDefault::_parse_drag(const Ref<InputEventScreenDrag> &p_drag) {
	SpeedTrack &track = touch_speed_tracks[p_drag->get_index()];
	track.update(p_drag->get_relative());
	// Written into the event itself, so everyone who gets it afterwards sees the speed.
	p_drag->set_speed(track.speed);
	if (mouse_from_touch && p_drag->get_index() == mouse_from_touch_index) {
		Ref<InputEventMouseMotion> motion(memnew(InputEventMouseMotion));
		motion->set_device(-1);
		motion->set_position(p_drag->get_position());
		motion->set_global_position(p_drag->get_position());
		motion->set_relative(p_drag->get_relative());
		motion->set_speed(p_drag->get_speed());
		motion->set_button_mask(mouse_button_mask);
		_parse_input_event_impl(motion, true);
	}
}

// Names the physical input behind an event, so that its release can be matched with its press.
// Other events give an empty source, which _update_actions treats as having nothing to hold with.
InputDefault::InputSource InputDefault::InputSource::get(const Ref<InputEvent> &p_event) {
	const int device = p_event->get_device();
	if (const Ref<InputEventKey> key = p_event; key.is_valid()) {
		return { KEY, device, int(key->get_scancode()) };
	}
	if (const Ref<InputEventMouseButton> mouse_button = p_event; mouse_button.is_valid()) {
		return { MOUSE_BUTTON, device, mouse_button->get_button_index() };
	}
	if (const Ref<InputEventJoypadButton> joy_button = p_event; joy_button.is_valid()) {
		return { JOY_BUTTON, device, joy_button->get_button_index() };
	}
	if (const Ref<InputEventJoypadMotion> joy_motion = p_event; joy_motion.is_valid()) {
		return { JOY_AXIS, device, joy_motion->get_axis() };
	}
	return {};
}

// An action stays pressed as long as at least one input holds it. The old holds of this input are
// taken out first and put back only where the event still presses the action. The lock of the map
// is taken inside this one's; code that needs both has to keep that order.
void InputDefault::_update_actions(const Ref<InputEvent> &p_event) {
	MutexLock guard(lock);
	const InputSource source = InputSource::get(p_event);
	const bool is_echo = p_event->is_echo();
	// What the input has held so far. Where it isn't mapped to it any more, it can't go on holding it.
	LocalVector<StringName> let_go;
	for (uint32_t i = action_holds.size(); i-- > 0 && !is_echo;) {
		if (action_holds[i].source == source) {
			let_go.push_back(action_holds[i].action);
			action_holds.remove_unordered(i);
		}
	}

	// If two keys hold an action and one is released, the hold of the other keeps it pressed. The
	// strength is the largest among the event and the remaining holds.
	const auto update_action = [&](const StringName &p_name, bool p_pressed, float p_strength) {
		bool is_held = p_pressed;
		float strength = p_strength;
		for (const ActionHold &hold : action_holds) {
			if (hold.action == p_name) {
				is_held = true;
				strength = MAX(strength, hold.strength);
			}
		}
		Action &action = action_states[p_name];
		action.strength = strength;
		// Only a change gets a stamp, so a second key for an action already held doesn't make it
		// just pressed again.
		if (!is_echo && action.pressed != is_held) {
			action.pressed = is_held;
			(is_held ? action.last_press : action.last_release) = FrameStamp::make_now();
		}
	};

	const InputMap *map = InputMap::get_singleton();
	const MutexLock map_guard(map->get_lock());
	for (const auto *E = map->get_action_entries().front(); E; E = E->next()) {
		const StringName &name = E->key();
		bool pressed = false;
		float strength = 0;
		if (!map->event_get_action_status(p_event, name, &pressed, &strength)) {
			continue;
		}
		if (!pressed && source.kind == InputSource::JOY_AXIS && let_go.find(name) < 0) {
			// A stick trembles also when nobody touches it.
			continue;
		}
		// Dealt with by this match. What stays in let_go was held by the input but doesn't match
		// the event any more.
		let_go.erase(name);
		if (source.kind == InputSource::NONE) {
			if (!pressed) {
				// Such an event has no hold of its own to give up, so its release ends those of
				// all inputs.
				_drop_holds(name);
			}
		} else if (pressed && !is_echo) {
			// The earlier hold of this input was removed above, so moving a stick further replaces
			// the strength and doesn't add a second hold.
			action_holds.push_back({ source, name, strength });
		}
		update_action(name, pressed, strength);
	}
	for (const StringName &name : let_go) {
		// Passing false doesn't release the action outright: a hold by another input still keeps
		// it pressed.
		update_action(name, false, 0);
	}
}
