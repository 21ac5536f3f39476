// Counts down while it is inside the tree, and emits "timeout" each time it runs out. What a frame takes too long is missing from
// the next round, so a repeating timer keeps its pace.
//
// A frame brings one timeout at most: one that waits for less than a frame falls behind and fires every frame.
#pragma once

#include "scene/tree/node.h"

class Timer : public Node {
	OBJECT_CLASS(Timer, Node);

public:
	enum TimerProcessMode : int {
		TIMER_PROCESS_PHYSICS,
		TIMER_PROCESS_IDLE,
	};

private:
	// In seconds.
	float wait_time = 1;
	double time_left = -1;
	TimerProcessMode process_mode = TIMER_PROCESS_IDLE;
	bool one_shot = false;
	bool autostart = false;
	// It began by itself, and nobody has stopped it since.
	bool has_autostarted = false;
	// True even while paused.
	bool counting = false;
	bool paused = false;

	void _set_counting(bool p_counting);
	void _advance(double p_delta);

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	// From the next round on.
	void set_wait_time(float p_time);
	float get_wait_time() const { return wait_time; }
	void set_one_shot(bool p_one_shot) { one_shot = p_one_shot; }
	bool is_one_shot() const { return one_shot; }
	// Starts when the node is ready; the flag is gone then, but what is stored has it.
	void set_autostart(bool p_autostart) {
		autostart = p_autostart;
		has_autostarted = false;
	}
	bool has_autostart() const { return autostart; }

	// A time above 0 becomes the wait time.
	void start(float p_time = -1);
	void stop();
	// Keeps the time left.
	void set_paused(bool p_paused);
	bool is_paused() const { return paused; }
	bool is_stopped() const { return get_time_left() <= 0; }
	float get_time_left() const { return MAX(time_left, 0.0); }

	void set_timer_process_mode(TimerProcessMode p_mode);
	TimerProcessMode get_timer_process_mode() const { return process_mode; }

	Variant get_stored_value(const StringName &p_property, Receiver p_receiver) const override;
};
