// Measures the stages of a space's step for the profiler of whoever debugs the project. Each space has one.
#pragma once

#include "core/base/typedefs.h"

class StepClock {
	uint64_t stage_start = 0;

public:
	enum Stage : int {
		STAGE_INTEGRATE_FORCES,
		STAGE_GENERATE_ISLANDS,
		STAGE_SETUP_CONSTRAINTS,
		STAGE_SOLVE_CONSTRAINTS,
		STAGE_INTEGRATE_VELOCITIES,
		STAGE_MAX,
	};

	// Microseconds that each stage of the last step took.
	uint64_t stage_usec[STAGE_MAX] = {};

	void begin_step();
	void end_stage(Stage p_stage);

	// Sends what all spaces took together and how long the queries have been flushed. Does nothing while nobody profiles.
	template <typename Spaces>
	static void profile_frame(const char *p_name, const Spaces &p_spaces, uint64_t p_flush_start) {
		StepClock total;
		for (const auto *space : p_spaces) {
			for (int i = 0; i < STAGE_MAX; ++i) {
				total.stage_usec[i] += space->clock.stage_usec[i];
			}
		}
		total._send(p_name, p_flush_start);
	}

private:
	void _send(const char *p_name, uint64_t p_flush_start) const;
};
