// Where the time goes, frame by frame.
#include "core/engine/engine.h"
#include "core/engine/os.h"
#include "core/engine/project_settings.h"
#include "scene/debugger/script_debugger_remote.h"
#include "scene/tree/scene_tree.h"

// True, and from now on false again, once that many milliseconds have passed.
static bool is_due(uint64_t &r_last_msec, uint64_t p_interval_msec) {
	const uint64_t now = OS::get_singleton()->get_ticks_msec();
	if (now - r_last_msec <= p_interval_msec) {
		return false;
	}
	// Counts on from now: with an interval of 1000 from 0, a first call at 1300 makes the next one
	// due at 2301, so delays aren't made up for.
	r_last_msec = now;
	return true;
}

// At least 1, as the senders make their buffers this long. It is read only while a buffer is still
// empty, so a later change of the setting doesn't resize it.
static int get_max_functions() { return MAX(int(ProjectSettings::get_singleton()->get("debug/settings/profiler/max_functions")), 1); }

void ScriptDebuggerRemote::idle_poll() {
	_flush_output();
	if (std::exchange(quit_requested, false)) {
		link.send("kill_me");
	}
	// While the link lags, measurements are left out, not queued. is_due isn't asked then, so its
	// clocks don't restart and the next figures go soon after the link has caught up.
	if (link.is_connected() && !link.is_behind()) {
		if (is_due(last_perf_msec, 1000)) {
			_send_performance();
		}
		// `profiling` is tested first, so a skip asked for while nothing is profiled stays until
		// the first profiled frame.
		if (profiling && !std::exchange(skip_next_profile_frame, false)) {
			_send_script_profile(true);
		}
		if (network_profiling) {
			if (is_due(last_net_bandwidth_msec, 200)) {
				_send_network_bandwidth_usage();
			}
			if (is_due(last_net_profile_msec, 100)) {
				_send_network_profiling_data();
			}
		}
	}
	// Reset before the reload, so a request made while scripts reload waits for the next poll
	// instead of being lost.
	if (std::exchange(reload_scripts_pending, false)) {
		for (int i = 0; i < ScriptServer::get_language_count(); ++i) {
			ScriptServer::get_language(i)->reload_all_scripts();
		}
	}
	_poll_events();
}

void ScriptDebuggerRemote::_send_performance() {
	if (!Engine::get_singleton()->has_singleton("Performance")) {
		return;
	}
	Object *performance = Engine::get_singleton()->get_singleton_object("Performance");
	const int count = performance->get("MONITOR_MAX");
	Array monitors;
	for (int i = 0; i < count; ++i) {
		monitors.push_back(performance->call("get_monitor", i));
	}
	Array values;
	values.push_back(monitors);
	link.send("performance", values);
}

// Scripts.

void ScriptDebuggerRemote::_start_profiling(int p_function_limit) {
	for (int i = 0; i < ScriptServer::get_language_count(); ++i) {
		ScriptServer::get_language(i)->profiling_start();
	}
	// With 0, or a negative limit, profiles carry the times but no functions.
	frame_function_limit = MAX(p_function_limit, 0);
	// Ids start at 0 again, and each signature is sent anew before its first use.
	profiler_signatures.clear();
	profiling = true;
	profiling_set_frame_times(0, 0, 0, 0);
	print_line("PROFILING ALRIGHT!");
}

void ScriptDebuggerRemote::_stop_profiling() {
	for (int i = 0; i < ScriptServer::get_language_count(); ++i) {
		ScriptServer::get_language(i)->profiling_stop();
	}
	profiling = false;
	// The flag is down before the totals go out, so idle_poll sends no frame profile after them.
	_send_script_profile(false);
	print_line("PROFILING END!");
}

void ScriptDebuggerRemote::profiling_set_frame_times(
		float p_frame_time, float p_idle_time, float p_physics_time, float p_physics_frame_time) {
	frame_time = p_frame_time;
	idle_time = p_idle_time;
	physics_time = p_physics_time;
	physics_frame_time = p_physics_frame_time;
}

// A name occurs once: new data for it take the place of the old. Entries gather until the next
// frame profile sends and clears them.
void ScriptDebuggerRemote::add_profiling_frame_data(const StringName &p_name, const Array &p_data) {
	for (int i = 0; i < frame_data.size(); ++i) {
		if (frame_data[i].name == p_name) {
			frame_data.set(i, { p_name, p_data });
			return;
		}
	}
	frame_data.push_back({ p_name, p_data });
}

// Collects records from the languages in one buffer, keeps the slowest functions and sends them
// behind the times. The message is eight numbers, then a name and data for each entry, then four
// values a function: two entries and three functions make 8 + 4 + 12 = 24.
void ScriptDebuggerRemote::_send_script_profile(bool p_for_frame) {
	if (profile_info.empty()) {
		profile_info.resize(get_max_functions());
	}
	ScriptLanguage::ProfilingInfo *records = profile_info.ptrw();
	int count = 0;
	for (int i = 0; i < ScriptServer::get_language_count() && count < profile_info.size(); ++i) {
		ScriptLanguage *language = ScriptServer::get_language(i);
		const int room = profile_info.size() - count;
		count += p_for_frame ? language->profiling_get_frame_data(records + count, room)
							 : language->profiling_get_accumulated_data(records + count, room);
	}
	struct ShortestFirst {
		bool operator()(const ScriptLanguage::ProfilingInfo &p_a, const ScriptLanguage::ProfilingInfo &p_b) const {
			return p_a.total_time < p_b.total_time;
		}
	};
	SortArray<ScriptLanguage::ProfilingInfo, ShortestFirst>().sort(records, count);
	// Shortest first, so the ones to keep stand at the end. With 5 records and a limit of 3 the
	// pointer moves on by 2; with a limit above the count it stays.
	records += MAX(count - frame_function_limit, 0);
	count = MIN(count, frame_function_limit);

	uint64_t script_usec = 0;
	Array functions;
	for (int i = 0; i < count; ++i) {
		const ScriptLanguage::ProfilingInfo &info = records[i];
		if (!profiler_signatures.has(info.signature)) {
			// Read before the insertion, which would change it: the first signature gets 0. The id
			// goes out ahead of the profile that uses it.
			const int id = profiler_signatures.size();
			profiler_signatures[info.signature] = id;
			link.send("profile_sig", { String(info.signature), id });
		}
		script_usec += info.self_time;
		functions.push_back(profiler_signatures[info.signature]);
		functions.push_back(info.call_count);
		// From microseconds to seconds: 2500 becomes 0.0025.
		functions.push_back(info.total_time / 1000000.0);
		functions.push_back(info.self_time / 1000000.0);
	}

	Array values = { Engine::get_singleton()->get_idle_frames(), frame_time, idle_time, physics_time, physics_frame_time,
		script_usec / 1000000.0, p_for_frame ? frame_data.size() : 0, count };
	if (p_for_frame) {
		for (const FrameData &entry : frame_data) {
			values.push_back(String(entry.name));
			values.push_back(entry.data);
		}
		frame_data.clear();
	}
	values.append_array(functions);
	link.send(p_for_frame ? "profile_frame" : "profile_total", values);
}

// Remote calls.

void ScriptDebuggerRemote::_start_network_profiling() {
	const SceneTree *tree = SceneTree::get_singleton();
	if (!tree) {
		return;
	}
	// Ends a profile that still runs on the former multiplayer object, before the handle to it is
	// replaced.
	_stop_network_profiling();
	multiplayer = tree->get_multiplayer();
	multiplayer->begin_network_profile();
	network_profiling = true;
}

void ScriptDebuggerRemote::_stop_network_profiling() {
	network_profiling = false;
	if (multiplayer.is_valid()) {
		multiplayer->end_network_profile();
		multiplayer.unref();
	}
}

void ScriptDebuggerRemote::_send_network_bandwidth_usage() {
	FAIL_IF(multiplayer.is_null());
	link.send("network_bandwidth", { multiplayer->get_incoming_bandwidth(), multiplayer->get_outgoing_bandwidth() });
}

void ScriptDebuggerRemote::_send_network_profiling_data() {
	FAIL_IF(multiplayer.is_null());
	if (network_profile_info.empty()) {
		network_profile_info.resize(get_max_functions());
	}
	const int count = multiplayer->take_profiling_frame(network_profile_info.ptrw(), network_profile_info.size());
	Array values;
	for (int i = 0; i < count; ++i) {
		const MultiplayerAPI::ProfilingInfo &info = network_profile_info[i];
		values.append_array({ info.node_id, info.node_path, info.rpc_in, info.rset_in, info.rpc_out, info.rset_out });
	}
	link.send("network_profile", values);
}
