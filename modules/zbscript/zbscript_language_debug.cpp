/*
 * Mirrors the running calls for the debugger and keeps profiling counts per function.
 * enter_function() and exit_function() must come in pairs, as they push and pop the levels of
 * call_stack. A level holds pointers into the running call, so the debug_get_* methods read the
 * line and the instance as they are when asked. A stop first stores its reason in _debug_error and
 * then calls the debugger's debug(). The profiles hang on the functions in function_list and are
 * reached under `lock`; frame() closes the counts of one frame and also frees held files.
 */
#include "core/base/thread.h"
#include "core/engine/engine.h"
#include "core/object/class_db.h"
#include "core/object/global_constants.h"
#include "core/script/script_debugger.h"
#include "modules/zbscript/runtime/zbscript_interpreter.h"
#include "modules/zbscript/zbscript_instance.h"
#include "modules/zbscript/zbscript_language.h"

// The debugger's view of running scripts. Only the main thread is followed.

bool ZBScriptLanguage::_is_debugged_here() const { return ScriptDebugger::get_singleton() && Thread::is_main_thread(); }

// Shifts the debugger's depth by one call while it steps through lines, so entering and leaving
// cancel out. Leaving a function at depth 0 gives -1, and a negative depth is not changed here any
// more. Both callers make sure first that a debugger exists.
static void follow_depth(int p_change) {
	ScriptDebugger *debugger = ScriptDebugger::get_singleton();
	if (debugger->get_lines_left() > 0 && debugger->get_depth() >= 0) {
		debugger->set_depth(debugger->get_depth() + p_change);
	}
}

// What p_instance, p_ip and p_line point to has to stay valid until the matching exit_function(),
// since only the pointers are stored.
void ZBScriptLanguage::enter_function(
		ZBScriptInstance *const *p_instance, ZBScriptFunction *p_function, Variant *p_stack, int *p_ip, int *p_line) {
	if (!_is_debugged_here()) {
		return;
	}
	// Comes before the check for a full stack, because exit_function() also takes the depth back
	// for calls that were not stored.
	follow_depth(1);
	if (_debug_call_stack_pos >= _debug_max_call_stack) {
		// Stopping once is enough, however deep the calls go on.
		if (++_debug_unfollowed_calls == 1) {
			_debug_error = "Stack Overflow (Stack Size: " + itos(_debug_max_call_stack) + ")";
			ScriptDebugger::get_singleton()->debug(this);
		}
		return;
	}
	call_stack[_debug_call_stack_pos++] = { p_stack, p_function, p_instance, p_ip, p_line };
}

void ZBScriptLanguage::exit_function() {
	if (!_is_debugged_here()) {
		return;
	}
	follow_depth(-1);
	// Calls beyond the limit were entered last and so leave first. With a limit of 4 and 6 calls
	// open, two exits lower this counter and only the third pops a level.
	if (_debug_unfollowed_calls > 0) {
		--_debug_unfollowed_calls;
		return;
	}
	// An exit without a stored level stops here, or the position would become negative.
	if (_debug_call_stack_pos == 0) {
		_debug_error = "Stack Underflow (Engine Bug)";
		ScriptDebugger::get_singleton()->debug(this);
		return;
	}
	--_debug_call_stack_pos;
}

bool ZBScriptLanguage::debug_break(const String &p_error, bool p_allow_continue) {
	if (!_is_debugged_here()) {
		return false;
	}
	// A line of -1 makes the stack queries below answer from call_stack and not from a parse
	// error.
	_debug_parse_error_line = -1;
	_debug_parse_error_file = "";
	_debug_error = p_error;
	ScriptDebugger::get_singleton()->debug(this, p_allow_continue, p_error != "Breakpoint");
	return true;
}

bool ZBScriptLanguage::debug_break_parse(const String &p_file, int p_line, const String &p_error) {
	if (!_is_debugged_here()) {
		return false;
	}
	// These are set before debug() is called, because the queries made during the stop read them.
	// A line of 0 or more is what switches them to the broken text.
	_debug_parse_error_line = p_line;
	_debug_parse_error_file = p_file;
	_debug_error = p_error;
	ScriptDebugger::get_singleton()->debug(this, false, true);
	// From now on a stop shows the running code again.
	_debug_parse_error_line = -1;
	return true;
}

String ZBScriptLanguage::debug_get_error() const { return _debug_error; }

// The levels of the call stack. While the debugger shows a text that does not parse, that text is the only level.

int ZBScriptLanguage::debug_get_stack_level_count() const { return _debug_parse_error_line >= 0 ? 1 : _debug_call_stack_pos; }

// Level 0 is the innermost call, which is stored last: with 3 levels on the stack, level 0 reads
// index 2 and level 2 reads index 0.
int ZBScriptLanguage::debug_get_stack_level_line(int p_level) const {
	if (_debug_parse_error_line >= 0) {
		return _debug_parse_error_line;
	}
	FAIL_INDEX_V(p_level, _debug_call_stack_pos, -1);
	return *call_stack[_debug_call_stack_pos - p_level - 1].line;
}

String ZBScriptLanguage::debug_get_stack_level_function(int p_level) const {
	if (_debug_parse_error_line >= 0) {
		return "";
	}
	FAIL_INDEX_V(p_level, _debug_call_stack_pos, "");
	return call_stack[_debug_call_stack_pos - p_level - 1].function->get_function_name();
}

String ZBScriptLanguage::debug_get_stack_level_source(int p_level) const {
	if (_debug_parse_error_line >= 0) {
		return _debug_parse_error_file;
	}
	FAIL_INDEX_V(p_level, _debug_call_stack_pos, "");
	return call_stack[_debug_call_stack_pos - p_level - 1].function->get_source();
}

void ZBScriptLanguage::debug_get_stack_level_locals(
		int p_level, List<String> *p_locals, List<Variant> *p_values, int p_max_subitems, int p_max_depth) {
	if (_debug_parse_error_line >= 0) {
		return;
	}
	FAIL_INDEX(p_level, _debug_call_stack_pos);
	const CallLevel &level = call_stack[_debug_call_stack_pos - p_level - 1];
	List<ZBScriptFunction::StackDebug> locals;
	level.function->debug_get_stack_member_state(*level.line, &locals);
	// Tells how far the call has come. A local with value_word 12 is shown as null while this is
	// 9, and with its slot's value from 12 on.
	const int word = ZBScriptInterpreter::find_word(level.stack);
	for (const ZBScriptFunction::StackDebug &local : locals) {
		p_locals->push_back(local.identifier);
		// Before that there are leftovers of others.
		p_values->push_back(word >= local.value_word ? level.stack[local.stack_slot] : Variant());
	}
}

void ZBScriptLanguage::debug_get_stack_level_members(
		int p_level, List<String> *p_members, List<Variant> *p_values, int p_max_subitems, int p_max_depth) {
	if (_debug_parse_error_line >= 0) {
		return;
	}
	FAIL_INDEX(p_level, _debug_call_stack_pos);
	// A call without an instance has a null here and shows no members.
	ZBScriptInstance *instance = *call_stack[_debug_call_stack_pos - p_level - 1].instance;
	if (!instance) {
		return;
	}
	const Ref<QNRScript> script = instance->get_script();
	FAIL_IF(script.is_null());
	for (const auto &[name, member] : script->get_member_indices()) {
		p_members->push_back(name);
		p_values->push_back(instance->get_members()[member.index]);
	}
}

ScriptInstance *ZBScriptLanguage::debug_get_stack_level_instance(int p_level) {
	if (_debug_parse_error_line >= 0) {
		return nullptr;
	}
	FAIL_INDEX_V(p_level, _debug_call_stack_pos, nullptr);
	return *call_stack[_debug_call_stack_pos - p_level - 1].instance;
}

void ZBScriptLanguage::debug_get_globals(List<String> *p_globals, List<Variant> *p_values, int p_max_subitems, int p_max_depth) {
	// Constants of the language are left out: every script has them.
	Set<String> known;
	List<Pair<String, Variant>> constants;
	get_public_constants(&constants);
	for (const Pair<String, Variant> &constant : constants) {
		known.insert(constant.first);
	}
	for (int i = 0; i < GlobalConstants::get_global_constant_count(); ++i) {
		known.insert(GlobalConstants::get_global_constant_name(i));
	}
	for (const auto &[name, index] : globals) {
		const Variant &value = global_array[index];
		// The cast also catches native classes that are stored under a name ClassDB does not know.
		if (ClassDB::class_exists(name) || Engine::get_singleton()->has_singleton(name) || known.has(name) ||
				(value.is_ref() && Object::cast_to<ZBScriptNativeClass>(value.operator Object *()))) {
			continue;
		}
		p_globals->push_back(name);
		p_values->push_back(value);
	}
}

Vector<ScriptLanguage::StackInfo> ZBScriptLanguage::debug_get_current_stack_info() {
	Vector<StackInfo> levels;
	if (_is_debugged_here()) {
		// Walks down from the top, so the innermost call comes first, as with the levels above.
		for (int i = _debug_call_stack_pos - 1; i >= 0; --i) {
			const CallLevel &level = call_stack[i];
			levels.push_back({ level.function->get_script()->get_path(), level.function->get_function_name(), *level.line });
		}
	}
	return levels;
}

// Profiling.

void ZBScriptLanguage::profiling_start() {
	const MutexLock guard(lock);
	for (SelfList<ZBScriptFunction> *entry = function_list.first(); entry; entry = entry->next()) {
		ZBScriptFunction::Profile &profile = entry->self()->profile;
		// The signature names the function in the results, so it has to survive the reset of the
		// counters.
		const StringName signature = profile.signature;
		profile = ZBScriptFunction::Profile();
		profile.signature = signature;
	}
	profiling = true;
}

void ZBScriptLanguage::profiling_stop() {
	const MutexLock guard(lock);
	profiling = false;
}

int ZBScriptLanguage::profiling_get_accumulated_data(ProfilingInfo *p_info_arr, int p_info_max) {
	const MutexLock guard(lock);
	int count = 0;
	for (SelfList<ZBScriptFunction> *entry = function_list.first(); entry && count < p_info_max; entry = entry->next()) {
		const ZBScriptFunction::Profile &profile = entry->self()->profile;
		p_info_arr[count++] = { profile.signature, profile.call_count, profile.total_time, profile.self_time };
	}
	return count;
}

// Functions that were not called in the last closed frame are passed over and take no place in the
// array.
int ZBScriptLanguage::profiling_get_frame_data(ProfilingInfo *p_info_arr, int p_info_max) {
	const MutexLock guard(lock);
	int count = 0;
	for (SelfList<ZBScriptFunction> *entry = function_list.first(); entry && count < p_info_max; entry = entry->next()) {
		const ZBScriptFunction::Profile &profile = entry->self()->profile;
		if (profile.last_frame_call_count > 0) {
			p_info_arr[count++] = { profile.signature, profile.last_frame_call_count, profile.last_frame_total_time,
				profile.last_frame_self_time };
		}
	}
	return count;
}

void ZBScriptLanguage::frame() {
	// Declared ahead of both guards and so destroyed after them: if this is the last reference,
	// the script is freed without the lock held.
	Ref<QNRScript> unused;
	if (const MutexLock guard(lock); !held_files.empty()) {
		// Looks at one held file per frame, in turn: with 3 files, index 2 is followed by 0.
		next_held_file = (next_held_file + 1) % held_files.size();
		unused = _take_unused_file(next_held_file);
	}
	_free_retired();
	if (!profiling) {
		return;
	}
	const MutexLock guard(lock);
	for (SelfList<ZBScriptFunction> *entry = function_list.first(); entry; entry = entry->next()) {
		ZBScriptFunction::Profile &profile = entry->self()->profile;
		// Moves the running counts aside and starts again from zero, so profiling_get_frame_data()
		// reads a finished frame.
		profile.last_frame_call_count = std::exchange(profile.frame_call_count, 0);
		profile.last_frame_self_time = std::exchange(profile.frame_self_time, 0);
		profile.last_frame_total_time = std::exchange(profile.frame_total_time, 0);
	}
}
