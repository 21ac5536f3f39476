// One running call. It lies on the native stack, and so does everything that it points to.
#pragma once

#include "modules/visual_script/visual_script_instance.h"

struct VisualScriptFrame {
	// In `flow`, beside the number of a step: the node has pushed, and is stepped again when what it leads to has ended.
	static constexpr int PUSHED_BIT = 1 << 30;
	static constexpr int STEP_MASK = PUSHED_BIT - 1;

	VisualScriptInstance *instance;
	const VisualScriptWiring::Function *function;
	int kind;
	Variant *values;
	const Variant **inputs;
	Variant **outputs;
	// The nodes on the way to the current one, from the bottom up.
	int *flow;
	// Whether a node has a pushed entry there, by its ordinal.
	bool *pushed;
	int flow_position = 0;
	// From here up the flow was stepped since the call began or went on.
	int first_recorded_position = 0;
	// The node that runs now; after an error the one that failed.
	const VisualScriptStep *step;
	Variant::CallError error;
	String error_text;
	// Of the calls that had failed on this thread before the current step.
	uint32_t failures_before_step = 0;
	Variant result;
	bool is_suspended = false;
	LocalVector<VisualScriptNodeInstance *> stepped_splits;

	bool fail(const String &p_text) {
		error.error = Variant::CallError::CALL_ERROR_INVALID_METHOD;
		error_text = p_text;
		return false;
	}
};
