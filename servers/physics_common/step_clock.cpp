#include "servers/physics_common/step_clock.h"

#include "core/engine/os.h"
#include "core/script/script_debugger.h"

void StepClock::begin_step() { stage_start = OS::get_singleton()->get_ticks_usec(); }

void StepClock::end_stage(Stage p_stage) {
	const uint64_t now = OS::get_singleton()->get_ticks_usec();
	stage_usec[p_stage] = now - stage_start;
	stage_start = now;
}

void StepClock::_send(const char *p_name, uint64_t p_flush_start) const {
	ScriptDebugger *debugger = ScriptDebugger::get_singleton();
	if (!debugger || !debugger->is_profiling()) {
		return;
	}
	static constexpr const char *stage_names[STAGE_MAX] = { "integrate_forces", "generate_islands", "setup_constraints",
		"solve_constraints", "integrate_velocities" };
	Array values;
	for (int i = 0; i < STAGE_MAX; ++i) {
		values.push_back(stage_names[i]);
		values.push_back(double(stage_usec[i]) / 1e6);
	}
	values.push_back("flush_queries");
	values.push_back(double(OS::get_singleton()->get_ticks_usec() - p_flush_start) / 1e6);
	debugger->add_profiling_frame_data(p_name, values);
}
