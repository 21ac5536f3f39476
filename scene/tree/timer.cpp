/*
 * Turns the frame callbacks of the node into a countdown. Starting, stopping and pausing all go
 * through _set_counting, which switches on the callback of the current process mode only while the
 * timer counts and isn't paused. Each such frame reaches _advance, which takes off the frame's
 * time and emits the signal below zero. Autostart is spent when the node becomes ready, and a
 * separate flag remembers it for storage.
 */
#include "scene/tree/timer.h"

#include "core/object/class_db.h"

void Timer::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_READY:
			if (autostart) {
				start();
				set_autostart(false);
				// Has to come last, because set_autostart clears this flag.
				has_autostarted = true;
			}
			break;
		case NOTIFICATION_INTERNAL_PROCESS:
			// Only the callback of the chosen mode counts, so no time is taken off twice.
			if (process_mode != TIMER_PROCESS_PHYSICS && is_processing_internal()) {
				_advance(get_process_delta_time());
			}
			break;
		case NOTIFICATION_INTERNAL_PHYSICS_PROCESS:
			if (process_mode != TIMER_PROCESS_IDLE && is_physics_processing_internal()) {
				_advance(get_physics_process_delta_time());
			}
			break;
	}
}

void Timer::_advance(double p_delta) {
	if (!counting) {
		return;
	}
	time_left -= p_delta;
	// Exactly 0 still waits for the next frame.
	if (time_left >= 0) {
		return;
	}
	// Before the signal, whose receivers may start the timer again or free it.
	if (one_shot) {
		stop();
	} else {
		// Adding instead of assigning carries the overshoot on: with 0.01 left, a frame of 0.016
		// and a wait of 1, the next round starts at 0.994.
		time_left += wait_time;
	}
	emit_signal("timeout");
}

void Timer::_set_counting(bool p_counting) {
	counting = p_counting;
	if (process_mode == TIMER_PROCESS_PHYSICS) {
		// A paused timer stays counting but gets no callbacks, so its time left stands still.
		set_physics_process_internal(counting && !paused);
	} else if (process_mode == TIMER_PROCESS_IDLE) {
		set_process_internal(counting && !paused);
	}
}

void Timer::set_wait_time(float p_time) {
	// With zero or less, a repeating timer could never get back above zero.
	FAIL_IF(p_time <= 0, "Time should be greater than zero.");
	wait_time = p_time;
}

void Timer::start(float p_time) {
	FAIL_IF(!is_inside_tree(), "Timer was not added to the SceneTree. Either add it or set autostart to true.");
	// The default of -1 keeps the wait time set before. Starting a running timer begins a full
	// round again.
	if (p_time > 0) {
		set_wait_time(p_time);
	}
	time_left = wait_time;
	_set_counting(true);
}

void Timer::stop() {
	time_left = -1;
	_set_counting(false);
	// Stopping before the node is ready also cancels the automatic start, and later it makes the
	// stored value follow the real flag.
	set_autostart(false);
}

void Timer::set_paused(bool p_paused) {
	if (paused != p_paused) {
		paused = p_paused;
		// The same counting state is applied again, now with the new pause.
		_set_counting(counting);
	}
}

void Timer::set_timer_process_mode(TimerProcessMode p_mode) {
	if (process_mode == p_mode) {
		return;
	}
	// A running countdown moves to the other callback with its time left. If it is stopped or
	// paused neither callback is on, and the next _set_counting uses the new mode.
	if (process_mode == TIMER_PROCESS_IDLE && is_processing_internal()) {
		set_process_internal(false);
		set_physics_process_internal(true);
	} else if (process_mode == TIMER_PROCESS_PHYSICS && is_physics_processing_internal()) {
		set_physics_process_internal(false);
		set_process_internal(true);
	}
	process_mode = p_mode;
}

Variant Timer::get_stored_value(const StringName &p_property, Receiver p_receiver) const {
	// The flag itself is false once the timer has started, so storing a running scene would
	// otherwise lose the autostart.
	return has_autostarted && p_property == "autostart" ? Variant(true) : Node::get_stored_value(p_property, p_receiver);
}

void Timer::_bind_methods() {
	ClassDB::bind_method({ "set_wait_time", "time_sec" }, &Timer::set_wait_time);
	ClassDB::bind_method({ "get_wait_time" }, &Timer::get_wait_time);
	ClassDB::bind_method({ "set_one_shot", "enable" }, &Timer::set_one_shot);
	ClassDB::bind_method({ "is_one_shot" }, &Timer::is_one_shot);
	ClassDB::bind_method({ "set_autostart", "enable" }, &Timer::set_autostart);
	ClassDB::bind_method({ "has_autostart" }, &Timer::has_autostart);
	ClassDB::bind_method({ "start", "time_sec" }, &Timer::start, -1);
	ClassDB::bind_method({ "stop" }, &Timer::stop);
	ClassDB::bind_method({ "set_paused", "paused" }, &Timer::set_paused);
	ClassDB::bind_method({ "is_paused" }, &Timer::is_paused);
	ClassDB::bind_method({ "is_stopped" }, &Timer::is_stopped);
	ClassDB::bind_method({ "get_time_left" }, &Timer::get_time_left);
	ClassDB::bind_method({ "set_timer_process_mode", "mode" }, &Timer::set_timer_process_mode);
	ClassDB::bind_method({ "get_timer_process_mode" }, &Timer::get_timer_process_mode);

	// The names follow the order of the enum, whose values are their indices.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "process_mode", PROPERTY_HINT_ENUM, "Physics,Idle"), "set_timer_process_mode",
			"get_timer_process_mode");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "wait_time", PROPERTY_HINT_EXP_RANGE, "0.001,4096,0.001,or_greater"), "set_wait_time",
			"get_wait_time");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "one_shot"), "set_one_shot", "is_one_shot");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "autostart"), "set_autostart", "has_autostart");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "paused", PROPERTY_HINT_NONE, "", 0), "set_paused", "is_paused");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "time_left", PROPERTY_HINT_NONE, "", 0), "", "get_time_left");

	BIND_SIGNAL(MethodInfo("timeout"));

	BIND_ENUM_CONSTANT(TIMER_PROCESS_PHYSICS);
	BIND_ENUM_CONSTANT(TIMER_PROCESS_IDLE);
}
