#include "core/engine/engine.h"
#include "main/main_timer_sync.h"

#include <gtest/gtest.h>

static constexpr float SLICE = 1.0 / 60;

// Runs frames that take turns with these lengths, and returns the steps of the last ones as digits.
static std::string run_frames(MainTimerSync &r_timer, std::initializer_list<int> p_usec, int p_frames, int p_shown, double &r_game_time) {
	std::string steps;
	uint64_t ticks = 1000;
	r_timer.init(ticks);
	for (int i = 0; i < p_frames; ++i) {
		ticks += p_usec.begin()[i % p_usec.size()];
		r_timer.set_cpu_ticks_usec(ticks);
		const MainFrameTime time = r_timer.advance(SLICE, 60);
		r_game_time += time.idle_step;
		EXPECT_GE(time.idle_step, 0);
		EXPECT_GE(time.interpolation_fraction, -0.001);
		EXPECT_LE(time.interpolation_fraction, 1.001);
		if (i >= p_frames - p_shown) {
			steps += char('0' + time.physics_steps);
		}
	}
	return steps;
}

TEST(MainTimerSync, keeps_to_a_steady_pattern_of_steps) {
	double seconds = 0;
	MainTimerSync even;
	even.set_fixed_fps(-1);
	// A 60 Hz display whose frames come too early and too late.
	EXPECT_EQ(run_frames(even, { 15000, 18334, 16000, 17333 }, 600, 24, seconds), std::string(24, '1'));
	EXPECT_NEAR(seconds, 10, 0.02);

	seconds = 0;
	MainTimerSync fast;
	fast.set_fixed_fps(-1);
	const std::string steps = run_frames(fast, { 6944 }, 1440, 24, seconds);
	EXPECT_EQ(std::count(steps.begin(), steps.end(), '1'), 10) << steps;
	EXPECT_EQ(steps.substr(0, 12), steps.substr(12));
	EXPECT_NEAR(seconds, 10, 0.02);
}

TEST(MainTimerSync, catches_up_after_a_stall_and_follows_a_fixed_rate) {
	double seconds = 0;
	MainTimerSync stalled;
	stalled.set_fixed_fps(-1);
	// All of the second but half a step, which the next frame may still need.
	EXPECT_EQ(run_frames(stalled, { 1000000 }, 1, 1, seconds), std::string(1, '0' + 59));

	// Without waiting for the display.
	seconds = 0;
	MainTimerSync hitching;
	hitching.set_fixed_fps(-1);
	run_frames(hitching, { 2000, 2000, 2000, 2000, 2000, 60000 }, 858, 1, seconds);
	EXPECT_NEAR(seconds, 10, 0.02);

	seconds = 0;
	MainTimerSync fixed;
	fixed.set_fixed_fps(30);
	EXPECT_EQ(run_frames(fixed, { 100 }, 30, 10, seconds), std::string(10, '2'));
	EXPECT_NEAR(seconds, 1, 0.01);
}
