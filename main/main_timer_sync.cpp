/*
 * Splits measured time into a frame's idle step and a whole number of physics steps. `advance`
 * measures the time since the last frame, `advance_clamped` adds what earlier frames still owe,
 * and `advance_core` picks the number of steps with the help of the two histories. The idle step
 * is then bent towards the usual rate, and the difference is carried over in `time_accum` and
 * `time_deficit`. The clock value has to be set before `advance`, or the frame measures zero.
 */
#include "main/main_timer_sync.h"

#include "core/engine/engine.h"
#include "core/math/truncation.h"

#include <cmath>

void MainFrameTime::clamp_idle(float p_min, float p_max) {
	if (idle_step < p_min) {
		idle_step = p_min;
	} else if (idle_step > p_max) {
		idle_step = p_max;
	}
}

MainTimerSync::MainTimerSync() {
	for (int i = 0; i < CONTROL_STEPS; ++i) {
		accumulated_physics_steps[i] = typical_physics_steps[i] = i;
	}
}

// Entry i allows between typical / (i + 1) and (typical + 1) / (i + 1) steps per frame, and the
// limits are where these ranges overlap. Typical 0, 0, 1 gives 0 to 1, 0 to 1/2 and 1/3 to 2/3, so
// 1/3 to 1/2. The first entry that doesn't overlap ends the search and leaves the limits as they
// were.
int MainTimerSync::get_average_physics_steps(float &r_min, float &r_max) const {
	r_min = typical_physics_steps[0];
	r_max = r_min + 1;
	for (int i = 1; i < CONTROL_STEPS; ++i) {
		const float current_min = typical_physics_steps[i] / float(i + 1);
		if (current_min > r_max) {
			return i;
		}
		r_min = MAX(r_min, current_min);
		const float current_max = (typical_physics_steps[i] + 1) / float(i + 1);
		if (current_max < r_min) {
			return i;
		}
		r_max = MIN(r_max, current_max);
	}
	return CONTROL_STEPS;
}

MainFrameTime MainTimerSync::advance_core(float p_frame_slice, int p_iterations_per_second, float p_idle_step) {
	const float jitter_fix = Engine::get_singleton()->get_physics_jitter_fix();
	MainFrameTime time;
	time.idle_step = p_idle_step;
	time_accum += p_idle_step;
	time.physics_steps = truncate_to_int(std::floor(time_accum * p_iterations_per_second));

	// Between what numbers of steps would this frame be like the ones before?
	int min_typical = typical_physics_steps[0];
	int max_typical = min_typical + 1;
	bool update_typical = false;
	for (int i = 0; i < CONTROL_STEPS - 1; ++i) {
		// What this frame must add for the last i + 2 frames to reach their usual total; one more
		// also fits.
		const int steps_left = typical_physics_steps[i + 1] - accumulated_physics_steps[i];
		if (steps_left > max_typical || steps_left + 1 < min_typical) {
			update_typical = true;
			break;
		}
		min_typical = MAX(min_typical, steps_left);
		max_typical = MIN(max_typical, steps_left + 1);
	}

	// Keep to them unless the clock is too far away.
	if (time.physics_steps < min_typical) {
		// With 0.8 steps due, a usual minimum of 1 and a jitter fix of 0.5, floor(1.3) permits 1
		// step. `time_accum` then goes below zero until `advance_clamped` corrects it.
		const int possible = truncate_to_int(std::floor(time_accum * p_iterations_per_second + jitter_fix));
		update_typical |= possible < min_typical;
		time.physics_steps = MIN(possible, min_typical);
	} else if (time.physics_steps > max_typical) {
		const int possible = truncate_to_int(std::floor(time_accum * p_iterations_per_second - jitter_fix));
		update_typical |= possible > max_typical;
		time.physics_steps = MAX(possible, max_typical);
	}
	time_accum -= time.physics_steps * p_frame_slice;

	// From the end down, since each entry needs its neighbour's value from before this frame.
	for (int i = CONTROL_STEPS - 2; i >= 0; --i) {
		accumulated_physics_steps[i + 1] = accumulated_physics_steps[i] + time.physics_steps;
	}
	accumulated_physics_steps[0] = time.physics_steps;
	if (update_typical) {
		for (int i = 0; i < CONTROL_STEPS; ++i) {
			typical_physics_steps[i] = CLAMP(typical_physics_steps[i], accumulated_physics_steps[i] - 1, accumulated_physics_steps[i]);
		}
	}
	return time;
}

MainFrameTime MainTimerSync::advance_clamped(float p_frame_slice, int p_iterations_per_second, float p_idle_step) {
	const float idle_step = (fixed_fps == -1 ? p_idle_step : float(1.0 / fixed_fps)) + time_deficit;
	MainFrameTime time = advance_core(p_frame_slice, p_iterations_per_second, idle_step);
	// Game time at the last physics step, seen from the last frame.
	const double idle_minus_accum = time.idle_step - time_accum;

	float min_steps;
	float max_steps;
	if (get_average_physics_steps(min_steps, max_steps) > 3) {
		time.clamp_idle(min_steps * p_frame_slice, max_steps * p_frame_slice);
	}
	const float max_deviation = Engine::get_singleton()->get_physics_jitter_fix() * p_frame_slice;
	// The later limits win: staying near the clock matters more than the average, and keeping
	// `time_accum` between zero and one physics step matters more than both.
	time.clamp_idle(idle_step - max_deviation, idle_step + max_deviation);
	time.clamp_idle(float(idle_minus_accum), float(idle_minus_accum + p_frame_slice));
	// After a hitch the time that was given out too early is taken back from several frames.
	time.idle_step = MAX(time.idle_step, 0.0f);

	// Moves by as much as the clamps moved the idle step, so both still describe the same last
	// physics step.
	time_accum = float(time.idle_step - idle_minus_accum);
	time_deficit = idle_step - time.idle_step;
	time.interpolation_fraction = time_accum / p_frame_slice;
	return time;
}

MainFrameTime MainTimerSync::advance(float p_frame_slice, int p_iterations_per_second) {
	const float cpu_idle_step = float((current_cpu_ticks_usec - last_cpu_ticks_usec) / 1000000.0);
	last_cpu_ticks_usec = current_cpu_ticks_usec;
	return advance_clamped(p_frame_slice, p_iterations_per_second, cpu_idle_step);
}
