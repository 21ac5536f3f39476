// Turns measured time into the time of an idle step and a number of physics steps of fixed length.
//
// A display's frames seldom fit the physics steps. Counting steps by the clock alone would make a frame now and then run one
// too many or too few, which shows as jerks; so the number of steps follows what was usual in the last frames as long as the
// game's time stays close to the clock's. Belongs to `Main`, and is used by the main thread only.
#pragma once

#include <cstdint>

struct MainFrameTime {
	// In seconds of game time.
	float idle_step = 0;
	int physics_steps = 0;
	// How much of the next physics step has passed already.
	float interpolation_fraction = 0;

	void clamp_idle(float p_min, float p_max);
};

class MainTimerSync {
	static constexpr int CONTROL_STEPS = 12;

	uint64_t last_cpu_ticks_usec = 0;
	uint64_t current_cpu_ticks_usec = 0;
	// Game time that no physics step has used yet.
	float time_accum = 0;
	// What the clock is ahead of the idle steps.
	float time_deficit = 0;
	// Entry i is the number of physics steps in the last i + 1 frames, and what it usually is: that or one more.
	int accumulated_physics_steps[CONTROL_STEPS];
	int typical_physics_steps[CONTROL_STEPS];
	int fixed_fps = 0;

	// Returns for how many frames the limits agree with what was usual.
	int get_average_physics_steps(float &r_min, float &r_max) const;
	MainFrameTime advance_core(float p_frame_slice, int p_iterations_per_second, float p_idle_step);
	MainFrameTime advance_clamped(float p_frame_slice, int p_iterations_per_second, float p_idle_step);

public:
	MainTimerSync();

	void init(uint64_t p_cpu_ticks_usec) { last_cpu_ticks_usec = current_cpu_ticks_usec = p_cpu_ticks_usec; }
	void set_cpu_ticks_usec(uint64_t p_cpu_ticks_usec) { current_cpu_ticks_usec = p_cpu_ticks_usec; }
	// -1 to go by the clock.
	void set_fixed_fps(int p_fixed_fps) { fixed_fps = p_fixed_fps; }
	// Once a frame. `p_frame_slice` is the length of a physics step.
	MainFrameTime advance(float p_frame_slice, int p_iterations_per_second);
};
