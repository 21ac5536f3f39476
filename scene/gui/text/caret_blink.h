// Whether the caret of a text field is seen just now. The field owns it, connects the timer's "timeout" to what calls `toggle`, and tells
// what happens to the focus.
#pragma once

#include "scene/gui/controls/child_part.h"
#include "scene/gui/controls/control.h"
#include "scene/tree/timer.h"

class CaretBlink {
	ChildPart<Timer> timer;
	bool enabled = false;

	void _run(bool p_run) {
		Timer *clock = timer.get();
		if (clock && clock->is_inside_tree()) {
			p_run ? clock->start() : clock->stop();
		}
	}

public:
	bool visible = true;
	bool window_focused = true;

	void create_timer(Control *p_field, const StringName &p_on_timeout) {
		Timer *clock = memnew(Timer);
		p_field->add_child(clock);
		clock->set_wait_time(0.65f);
		clock->connect("timeout", p_field, p_on_timeout);
		timer = ChildPart<Timer>(clock);
	}

	void set_enabled(const Control *p_field, bool p_enabled) {
		enabled = p_enabled;
		if (p_field->has_focus()) {
			_run(p_enabled);
		}
		visible = true;
	}
	bool is_enabled() const { return enabled; }
	// In seconds.
	void set_speed(float p_speed) {
		FAIL_IF(p_speed <= 0);
		if (Timer *clock = timer.get()) {
			clock->set_wait_time(p_speed);
		}
	}
	float get_speed() const { return timer.call<&Timer::get_wait_time>(); }

	void focus_changed(bool p_has_focus) {
		visible = visible || p_has_focus;
		if (enabled) {
			_run(p_has_focus);
		}
	}
	void window_focus_changed(Control *p_field, bool p_has_focus) {
		window_focused = visible = p_has_focus;
		p_field->update();
	}
	void toggle(Control *p_field) {
		visible = !visible;
		if (window_focused && p_field->has_focus() && p_field->is_visible_in_tree()) {
			p_field->update();
		}
	}
	// Keeps the caret in sight while it moves.
	void restart(Control *p_field) {
		if (enabled) {
			visible = true;
			if (p_field->has_focus()) {
				_run(true);
				p_field->update();
			}
		}
	}
};
