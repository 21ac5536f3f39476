/*
 * Keeps breakpoints as a map from line to sources, so the query made for each running line looks
 * up the line first.
 */
#include "core/script/script_debugger.h"

ScriptDebugger *ScriptDebugger::singleton = nullptr;

void ScriptDebugger::insert_breakpoint(int p_line, const StringName &p_source) { breakpoints[p_line].insert(p_source); }

void ScriptDebugger::remove_breakpoint(int p_line, const StringName &p_source) {
	if (Map<int, Set<StringName>>::Element *E = breakpoints.find(p_line)) {
		E->get().erase(p_source);
		// Dropping an emptied line lets `is_breakpoint` skip the lookup again once no breakpoints
		// remain.
		if (E->get().empty()) {
			breakpoints.erase(E);
		}
	}
}

bool ScriptDebugger::_has_breakpoint(int p_line, const StringName &p_source) const {
	const Map<int, Set<StringName>>::Element *E = breakpoints.find(p_line);
	return E && E->get().has(p_source);
}
