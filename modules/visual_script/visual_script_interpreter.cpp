/*
 * Runs the functions of a visual script by stepping from node to node along the wiring. _call and
 * _sweep keep the instance alive with an Entry and hand over to _execute, which checks the native
 * stack, lays out a frame on it and starts _run at the entry, at a yielded step or at each task of
 * a sweep. _run then follows the sequence outputs until the flow ends, a node yields or exits, or
 * an error is left in the frame. Node instances and the default table are shared by the calls of
 * an instance, while values and flow belong to the frame.
 */
#include "modules/visual_script/visual_script_interpreter.h"

#include "core/base/native_stack.h"
#include "core/base/thread.h"
#include "core/input/input.h"
#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "core/script/script_debugger.h"
#include "modules/visual_script/visual_script_function_state.h"
#include "modules/visual_script/visual_script_language.h"
#include "scene/tree/node.h"
#include "scene/tree/scene_tree.h"

#include <optional>

using StartMode = VisualScriptNodeInstance::StartMode;

static constinit thread_local NativeStack native_stack;
// How many calls have failed on this thread, each after a report.
static constinit thread_local uint32_t failed_calls = 0;

// Guards one run: without the extra use, a graph that drops its own script would free the instance
// under the loop in _run.
class VisualScriptInstance::Entry {
	VisualScriptInstance *const instance;
	// The owner can't be freed by name meanwhile.
	std::optional<Object::CallLock> lock;

public:
	explicit Entry(VisualScriptInstance *p_instance) : instance(p_instance) {
		++instance->use_count;
		if (Object *owner = instance->get_owner()) {
			lock.emplace(owner);
		}
	}
	~Entry() {
		lock.reset();
		instance->_end_use();
	}
	Entry(const Entry &) = delete;
	Entry &operator=(const Entry &) = delete;
};

// Runs the function and, if it has neither yielded nor failed, the tasks that wait in the swept
// functions. The Entry spans all of it, since the wiring and the owner are still needed after the
// function has returned.
Variant VisualScriptInstance::_call(const VisualScriptWiring::Function &p_function, const Variant **p_args,
		VisualScriptFunctionState *p_state, Variant::CallError &r_error) {
	const Entry entry(this);
	bool is_suspended = false;
	Variant result = _execute(p_function, RUN_CALL, p_args, p_state, r_error, is_suspended);
	if (unlikely(!wiring->swept_functions.empty()) && !is_suspended && r_error.error == Variant::CallError::CALL_OK) {
		_sweep(RUN_SWEEP_AFTER_CALL);
	}
	if (unlikely(r_error.error != Variant::CallError::CALL_OK) && !get_owner()) {
		// Whoever hears of an error looks at the object next, which the graph has outlived.
		r_error.error = Variant::CallError::CALL_OK;
	}
	return result;
}

// What a sweep calls doesn't sweep again: a timer that calls a function would never come to an end.
void VisualScriptInstance::_sweep(RunKind p_kind) {
	if (is_sweeping || is_released) {
		return;
	}
	const Entry entry(this);
	is_sweeping = true;
	Variant::CallError error;
	for (uint32_t i = 0; i < wiring->swept_functions.size() && !is_released && error.error == Variant::CallError::CALL_OK; ++i) {
		bool is_suspended;
		_execute(wiring->functions[wiring->swept_functions[i]], p_kind, nullptr, nullptr, error, is_suspended);
	}
	is_sweeping = false;
}

Variant VisualScriptInstance::_execute(const VisualScriptWiring::Function &p_function, RunKind p_kind, const Variant **p_args,
		VisualScriptFunctionState *p_state, Variant::CallError &r_error, bool &r_is_suspended) {
	if (unlikely(!native_stack.limit)) {
		native_stack.measure();
	}
	const int value_count = p_function.value_count;
	// Ordered by falling alignment, so the arrays can follow each other without gaps: 10 values, 3
	// inputs, 2 outputs, a flow depth of 4 and 6 steps need 10 Variants, 5 pointers, 4 ints and 6
	// bools.
	const int64_t bytes = value_count * int64_t(sizeof(Variant)) +
			(p_function.max_inputs + p_function.max_outputs) * int64_t(sizeof(void *)) + p_function.flow_depth * int64_t(sizeof(int)) +
			p_function.instance_count;
	VisualScriptFrame frame;
	frame.instance = this;
	frame.function = &p_function;
	frame.kind = p_kind;
	frame.step = &wiring->steps[p_function.entry];
	// The stack grows downwards, so the difference is what is left. It has to be checked before
	// the block is taken, because alloca can't report a failure.
	if (unlikely(static_cast<char *>(__builtin_frame_address(0)) - native_stack.limit < bytes)) {
		frame.fail("Stack Overflow (Stack Size: " + uitos(native_stack.size) + ")");
		// Reporting needs some of what is left.
		char *limit = std::exchange(native_stack.limit, native_stack.limit - NativeStack::RESERVE / 2);
		_report_error(frame);
		native_stack.limit = limit;
		r_error = frame.error;
		return Variant();
	}
	// Lives until this method returns; whoever needs the values longer, such as a yielded call,
	// has to move them out.
	char *block = static_cast<char *>(__builtin_alloca(bytes));
	frame.values = reinterpret_cast<Variant *>(block);
	frame.inputs = reinterpret_cast<const Variant **>(frame.values + value_count);
	frame.outputs = const_cast<Variant **>(frame.inputs + p_function.max_inputs);
	frame.flow = reinterpret_cast<int *>(frame.outputs + p_function.max_outputs);
	frame.pushed = reinterpret_cast<bool *>(frame.flow + p_function.flow_depth);
	memset(frame.pushed, 0, p_function.instance_count);
	int filled = 0;
	if (unlikely(p_state)) {
		for (; filled < value_count; ++filled) {
			new (&frame.values[filled]) Variant(std::move(p_state->values[filled]));
		}
		for (uint32_t i = 0; i < p_state->flow.size(); ++i) {
			// The flags aren't stored in the state but follow from the pushed bits of the flow.
			const int entry = frame.flow[i] = p_state->flow[i];
			if (entry & VisualScriptFrame::PUSHED_BIT) {
				frame.pushed[wiring->steps[entry & VisualScriptFrame::STEP_MASK].sequence_ordinal] = true;
			}
		}
		// Points at the node that yielded: 3 entries give 2. An empty flow, as a function without
		// a flow stack has, gives 0.
		frame.flow_position = MAX(int(p_state->flow.size()) - 1, 0);
	} else if (p_args) {
		// Arguments take the first value slots, as copies.
		for (; filled < p_function.arg_count; ++filled) {
			new (&frame.values[filled]) Variant(*p_args[filled]);
		}
	}
	// The block is raw memory: each slot has to hold a Variant before a node reads it or the loop
	// at the end destroys it.
	for (; filled < value_count; ++filled) {
		new (&frame.values[filled]) Variant();
	}
	const bool is_debugged = ScriptDebugger::get_singleton() != nullptr;
	if (unlikely(is_debugged)) {
		VisualScriptLanguage::singleton->debug_push_call_level(&frame);
	}

	if (unlikely(p_state)) {
		_run(frame, p_state->resume_step, VisualScriptNodeInstance::START_MODE_RESUME_YIELD);
	} else if (likely(p_kind == RUN_CALL)) {
		int start = p_function.entry;
		const Input *input = Input::get_singleton();
		if (input && unlikely(input->has_remote_trigger_input())) {
			start = _find_remote_trigger_start(frame);
		}
		_run(frame, start, VisualScriptNodeInstance::START_MODE_BEGIN_SEQUENCE);
	} else {
		_run_tasks(frame);
	}

	if (unlikely(frame.error.error != Variant::CallError::CALL_OK) && p_kind == RUN_CALL) {
		_report_error(frame);
		if (frame.step != &wiring->steps[p_function.entry]) {
			// Only the entry speaks of the caller's arguments.
			frame.error = { Variant::CallError::CALL_ERROR_INVALID_METHOD };
		}
	}
	if (unlikely(is_debugged)) {
		VisualScriptLanguage::singleton->debug_pop_call_level();
	}
	// Values that a yield has moved out are still constructed and have to be destroyed, too.
	for (int i = 0; i < value_count; ++i) {
		frame.values[i].~Variant();
	}
	r_error = frame.error;
	r_is_suspended = frame.is_suspended;
	return std::move(frame.result);
}

// What goes wrong behind a task is reported here: the call before it has succeeded.
void VisualScriptInstance::_run_tasks(VisualScriptFrame &p_frame) {
	for (const int index : p_frame.function->sweep_steps) {
		const VisualScriptStep &task = wiring->steps[index];
		// Each task is a flow of its own and starts at the bottom with nothing pushed; the values
		// aren't reset.
		memset(p_frame.pushed, 0, p_frame.function->instance_count);
		p_frame.flow_position = p_frame.first_recorded_position = 0;
		StartMode mode = VisualScriptNodeInstance::START_MODE_SWEEP_TIMER;
		if (task.task_kind == VisualScriptNodeInstance::TASK_KIND_ANIMATION) {
			mode = node_instances[index]->is_looped() ? VisualScriptNodeInstance::START_MODE_SWEEP_LOOPED_ANIMATION
													  : VisualScriptNodeInstance::START_MODE_SWEEP_ANIMATION;
		}
		_run(p_frame, index, mode);
		if (p_frame.error.error != Variant::CallError::CALL_OK) {
			// A task that can't run itself would say so in each frame.
			const int failed = int(p_frame.step - wiring->steps.ptr());
			if (failed != index && task.prerequisites.find(failed) < 0) {
				_report_error(p_frame);
			}
			return;
		}
		if (is_released) {
			return;
		}
		p_frame.result = Variant();
		p_frame.is_suspended = false;
	}
}

static inline void point_to_values(VisualScriptFrame &p_frame, const VisualScriptStep &p_step, const Variant *p_defaults) {
	const int *inputs = p_step.input_slots.ptr();
	// A slot with the default bit and index 3 leads to default_table[3], a plain slot 7 to
	// values[7]. The pointer arrays are shared by all steps of the frame, so this has to run right
	// before each step.
	for (uint32_t i = 0; i < p_step.input_slots.size(); ++i) {
		const int slot = inputs[i];
		p_frame.inputs[i] = (slot & VisualScriptStep::INPUT_FROM_DEFAULT_BIT) ? &p_defaults[slot & VisualScriptStep::INPUT_INDEX_MASK]
																			  : &p_frame.values[slot];
	}
	const int *outputs = p_step.output_slots.ptr();
	for (uint32_t i = 0; i < p_step.output_slots.size(); ++i) {
		p_frame.outputs[i] = &p_frame.values[outputs[i]];
	}
}

// Back to a node that is waiting for its branch: it starts anew, and what lies above it is dropped.
bool VisualScriptInstance::_return_to_pushed(VisualScriptFrame &p_frame, int p_step) const {
	const int *flow = p_frame.flow;
	int target = 0;
	while (target <= p_frame.flow_position && (flow[target] & VisualScriptFrame::STEP_MASK) != p_step) {
		++target;
	}
	if (target > p_frame.flow_position) {
		p_frame.fail("Found sequence bit but not the node in the stack, report bug!");
		return false;
	}
	// With a flow of 2, 5 (pushed), 7, 8 and a jump to 5, the flags of 5, 7 and 8 are cleared and
	// the position becomes 1; 2 stays below.
	for (int i = target; i <= p_frame.flow_position; ++i) {
		p_frame.pushed[wiring->steps[flow[i] & VisualScriptFrame::STEP_MASK].sequence_ordinal] = false;
	}
	p_frame.flow_position = target;
	return true;
}

void VisualScriptInstance::_run(VisualScriptFrame &p_frame, int p_step, StartMode p_mode) {
	const VisualScriptStep *steps = wiring->steps.ptr();
	VisualScriptNodeInstance *const *nodes = node_instances.ptr();
	const Variant *defaults = default_table.ptr();
	const VisualScriptWiring::Function &function = *p_frame.function;
	const bool is_debugged = ScriptDebugger::get_singleton() != nullptr;
	int *const flow = p_frame.flow;
	bool *const pushed = p_frame.pushed;
	int &position = p_frame.flow_position;
	p_frame.first_recorded_position = position;
	// A resumed flow already ends with the step that yielded. With a depth of 0 there is no array
	// to write to.
	if (function.flow_depth > 0 && p_mode != VisualScriptNodeInstance::START_MODE_RESUME_YIELD) {
		flow[position] = p_step;
	}

	const auto run_node = [&](int p_index, StartMode p_node_mode) {
		const VisualScriptStep &step = steps[p_index];
		Variant *working_memory = step.working_memory_index >= 0 ? &p_frame.values[step.working_memory_index] : nullptr;
		p_frame.failures_before_step = failed_calls;
		return nodes[p_index]->step(p_frame.inputs, p_frame.outputs, p_node_mode, working_memory, p_frame.error, p_frame.error_text);
	};

	while (true) {
		const VisualScriptStep &step = steps[p_step];
		// The nodes that supply values run anew before each step in the flow, also when it is
		// continued or resumed; their outputs aren't taken from an earlier pass.
		for (const int index : step.prerequisites) {
			p_frame.step = &steps[index];
			point_to_values(p_frame, steps[index], defaults);
			run_node(index, VisualScriptNodeInstance::START_MODE_BEGIN_SEQUENCE);
			if (unlikely(p_frame.error.error != Variant::CallError::CALL_OK)) {
				return;
			}
		}
		p_frame.step = &step;
		// Comes after the prerequisites, which have used the same pointer arrays.
		point_to_values(p_frame, step, defaults);
		if (unlikely(!step.angle_inputs.empty())) {
			_convert_angles(step);
		}
		if (unlikely(!step.negated_inputs.empty()) && p_mode != VisualScriptNodeInstance::START_MODE_CONTINUE_SEQUENCE) {
			_negate_inputs(p_frame, p_step);
		}
		const int ret = run_node(p_step, p_mode);

		// The lowest position of this run. A flow resumed at 4 records nothing for that step,
		// whose predecessor ran before the yield, but may do so at 5. It also ensures that
		// _record_trigger finds an entry at the position below.
		p_frame.first_recorded_position = MIN(p_frame.first_recorded_position, position);
		// A trigger counts when the node behind it goes on by an output. Yielding, coming back and ending are bits far above 10.
		if (unlikely(function.has_triggers) && position > p_frame.first_recorded_position && ret >= 0 && ret < 10) {
			_record_trigger(p_frame, step);
		}
		if (unlikely(p_frame.error.error != Variant::CallError::CALL_OK)) {
			return;
		}
		// Each split is noted once. Only a node that exits the function restarts them; a flow that
		// just runs out doesn't.
		if (unlikely(step.task_kind == VisualScriptNodeInstance::TASK_KIND_SPLIT) && p_frame.kind != RUN_SWEEP_IN_FRAME &&
				!p_frame.stepped_splits.has(nodes[p_step])) {
			p_frame.stepped_splits.push_back(nodes[p_step]);
		}
		if (unlikely(ret & VisualScriptNodeInstance::STEP_YIELD_BIT)) {
			_suspend(p_frame, p_step);
			return;
		}
		if (unlikely(is_debugged)) {
			_follow_debugger(p_frame);
		}
		const bool is_pushed = ret & VisualScriptNodeInstance::STEP_PUSH_STACK_BIT;
		if (ret & VisualScriptNodeInstance::STEP_EXIT_FUNCTION_BIT) {
			if (step.working_memory_index >= 0) {
				p_frame.result = p_frame.values[step.working_memory_index];
			} else {
				p_frame.fail("Return value must be assigned to first element of node working memory! Fix your node please.");
			}
			for (VisualScriptNodeInstance *split : p_frame.stepped_splits) {
				split->restart();
			}
			return;
		}

		const int output = ret & VisualScriptNodeInstance::STEP_OUTPUT_MASK;
		int next = -1;
		if ((ret == output || is_pushed) && step.sequence_output_count > 0) {
			if (unlikely(output >= step.sequence_output_count)) {
				p_frame.fail("Node returned an invalid sequence output: " + itos(output));
				return;
			}
			// Targets may be fewer than outputs: with 3 outputs and 2 targets, output 2 is merely
			// unconnected and gives -1, while output 3 is an error.
			next = output < int(step.sequence_targets.size()) ? step.sequence_targets.ptr()[output] : -1;
			if (next >= 0 && unlikely(steps[next].task_kind == VisualScriptNodeInstance::TASK_KIND_ANIMATION) &&
					p_frame.kind != RUN_SWEEP_IN_FRAME) {
				nodes[next]->restart();
			}
		}
		p_mode = VisualScriptNodeInstance::START_MODE_BEGIN_SEQUENCE;
		// There is no stack to keep here: the pushed and go-back bits lead nowhere, and the run
		// ends where no step follows.
		if (function.flow_depth == 0) {
			if (next < 0) {
				return;
			}
			p_step = next;
			continue;
		}

		// The bit stays with the entry for unwinding and suspending; the flag answers without a
		// search whether a step is waiting.
		flow[position] = is_pushed ? p_step | VisualScriptFrame::PUSHED_BIT : p_step;
		pushed[step.sequence_ordinal] = is_pushed;
		if (unlikely(ret & VisualScriptNodeInstance::STEP_GO_BACK_BIT)) {
			pushed[step.sequence_ordinal] = false;
			if (position == 0) {
				return;
			}
			// In a flow of 2, 5 (pushed), 7, going back from 7 continues 5. A step that hasn't
			// pushed is begun anew instead.
			--position;
		} else if (next >= 0) {
			if (likely(!pushed[steps[next].sequence_ordinal])) {
				// Steps that haven't pushed take a place, too, so a cycle of them ends here once
				// the depth is used up: a depth of 4 allows positions 0 to 3.
				if (unlikely(position + 1 >= function.flow_depth)) {
					p_frame.fail("Stack overflow with stack depth: " + itos(function.flow_depth));
					return;
				}
				++position;
			} else if (!_return_to_pushed(p_frame, next)) {
				return;
			}
			flow[position] = next;
			p_step = next;
			continue;
		} else {
			// Unwinds to the nearest waiting step: from 2, 5 (pushed), 7, 8 the entries 8 and 7
			// are dropped and 5 continues. A step that has just pushed with nothing behind its
			// output is continued at once.
			while (!(flow[position] & VisualScriptFrame::PUSHED_BIT)) {
				if (position == 0) {
					return;
				}
				--position;
			}
		}
		p_step = flow[position] & VisualScriptFrame::STEP_MASK;
		if (flow[position] & VisualScriptFrame::PUSHED_BIT) {
			p_mode = VisualScriptNodeInstance::START_MODE_CONTINUE_SEQUENCE;
		}
	}
}

// Defaults of angles are stored in degrees.
void VisualScriptInstance::_convert_angles(const VisualScriptStep &p_step) {
	// Read from the source node, not from the table, so converting again at the next pass starts
	// from degrees: 180 gives about 3.14 each time. Listed ports must read the default table, as
	// their slot is used as its index.
	const Array defaults = p_step.source_node->default_input_values;
	for (const int port : p_step.angle_inputs) {
		if (port < defaults.size()) {
			default_table[p_step.input_slots[port] & VisualScriptStep::INPUT_INDEX_MASK] = float(float(defaults[port]) * Math_PI / 180.0);
		}
	}
}

// Only the type of the input counts: a bool is replaced by the opposite of the property's present
// value, so a property that is true gives false whatever the input held.
void VisualScriptInstance::_negate_inputs(VisualScriptFrame &p_frame, int p_step) {
	for (const VisualScriptStep::NegatedInput &input : wiring->steps[p_step].negated_inputs) {
		if (p_frame.inputs[input.port]->get_type() != Variant::BOOL) {
			continue;
		}
		StringName property;
		Object *object = nullptr;
		NodePath path;
		node_instances[p_step]->get_negation_source(property, object, path);
		Node *node = Object::cast_to<Node>(object);
		if (!node) {
			continue;
		}
		if (Node *found = path.is_empty() ? nullptr : node->get_node_or_null(path)) {
			node = found;
		}
		Variant value;
		if (!ClassDB::get_property(node, property, value)) {
			value = node->get(property);
		}
		// A place of its own: others may read the input, too.
		p_frame.values[input.slot] = !bool(value);
		p_frame.inputs[input.port] = &p_frame.values[input.slot];
	}
}

// Yields.

void VisualScriptInstance::_suspend(VisualScriptFrame &p_frame, int p_step) {
	const VisualScriptStep &step = wiring->steps[p_step];
	if (step.working_memory_size == 0) {
		p_frame.fail("A node yielded without working memory, please read the docs on how to yield properly!");
		return;
	}
	Variant &memory = p_frame.values[step.working_memory_index];
	const Ref<VisualScriptFunctionState> state(memory);
	if (state.is_null() || state->is_valid()) {
		p_frame.fail("Node yielded, but did not return a function state in the first working memory.");
		return;
	}
	// Else the state would hold itself.
	memory = Variant();
	state->instance_id = owner_id;
	state->script_id = script_resource->get_instance_id();
	state->function = p_frame.function->name;
	state->resume_step = p_step;
	state->resume_working_memory_index = step.working_memory_index;
	// Once the script is gone the state gets no values and isn't linked, so _resume finds no
	// instance and refuses.
	if (!is_released) {
		const MutexLock lock(VisualScriptLanguage::instances_lock);
		state->script_instance = this;
		suspended_states.add(&state->instance_link);
		state->values.reserve(p_frame.function->value_count);
		for (int i = 0; i < p_frame.function->value_count; ++i) {
			state->values.push_back(std::move(p_frame.values[i]));
		}
		for (int i = 0; i <= p_frame.flow_position && i < p_frame.function->flow_depth; ++i) {
			state->flow.push_back(p_frame.flow[i]);
		}
	}
	p_frame.result = state;
	p_frame.is_suspended = true;
}

// What other players learn of the flow, and what they say.

void VisualScriptInstance::_record_trigger(const VisualScriptFrame &p_frame, const VisualScriptStep &p_step) {
	if (p_frame.kind == RUN_SWEEP_IN_FRAME || p_frame.function->flow_depth == 0) {
		return;
	}
	const VisualScriptStep &previous = wiring->steps[p_frame.flow[p_frame.flow_position - 1] & VisualScriptFrame::STEP_MASK];
	const bool is_mouse = previous.task_kind == VisualScriptNodeInstance::TASK_KIND_MOUSE;
	if (!is_mouse && previous.task_kind != VisualScriptNodeInstance::TASK_KIND_TRIGGER) {
		return;
	}
	// The key is the path of the step that follows the trigger. For a mouse node with a clicked
	// node at output 3, the paths of those two come after it, joined by "@";
	// _find_remote_trigger_start splits them in this order.
	String key = p_step.source_node->get_path();
	if (is_mouse && previous.output_port_count > 3) {
		if (const Node *clicked = Object::cast_to<Node>(p_frame.values[previous.output_slots[3]].operator Object *())) {
			key += "@" + previous.source_node->get_path() + "@" + String(clicked->get_path());
		}
	}
	Input::get_singleton()->set_local_trigger_input(key);
}

int VisualScriptInstance::_find_remote_trigger_start(const VisualScriptFrame &p_frame) {
	const VisualScriptWiring::Function &function = *p_frame.function;
	const Vector<String> parts = Input::get_singleton()->get_recent_remote_trigger_input().split("@");
	// Only in the function that runs: the values of the others aren't here.
	const auto find = [&](const String &p_path) -> const VisualScriptStep * {
		for (int i = 0; !p_path.empty() && i < function.instance_count; ++i) {
			const VisualScriptStep &step = wiring->steps[function.first_step + i];
			if (step.source_node->get_path() == p_path) {
				return &step;
			}
		}
		return nullptr;
	};
	if (parts.size() > 2) {
		const VisualScriptStep *mouse = find(parts[1]);
		const SceneTree *tree = SceneTree::get_singleton();
		if (mouse && mouse->output_port_count > 3 && tree && tree->get_current_scene()) {
			// Written straight into the value slot, since the mouse node itself is skipped and the
			// steps behind it read its output there.
			p_frame.values[mouse->output_slots[3]] = tree->get_current_scene()->get_node_or_null(NodePath(parts[2]));
		}
	}
	const VisualScriptStep *start = parts.empty() ? nullptr : find(parts[0]);
	// A step outside the flow can't start a run; then, or when nothing is found, the function
	// starts at its entry.
	return start && start->is_in_flow ? function.first_step + start->sequence_ordinal : function.entry;
}

// Errors and the debugger.

void VisualScriptInstance::_report_error(const VisualScriptFrame &p_frame) {
	const Variant::CallError &error = p_frame.error;
	String text = p_frame.error_text;
	// A text such as "On call to 'x':" only says where.
	const bool has_reason = error.error == Variant::CallError::CALL_ERROR_INVALID_METHOD && !text.empty() && !text.ends_with(":");
	if (!has_reason && failed_calls != p_frame.failures_before_step) {
		// The node has called another graph, which has told the reason.
		return;
	}
	// Counted so that callers stay quiet: if a node calls a graph that reports, the count goes
	// from 4 to 5, and the outer frame, which noted 4, adds nothing unless it has a reason of its
	// own.
	++failed_calls;
	if (!has_reason) {
		if (!text.empty()) {
			text += " ";
		}
		switch (error.error) {
			case Variant::CallError::CALL_ERROR_INVALID_ARGUMENT:
				// Arguments count from 0, messages from 1.
				text += "Cannot convert argument " + itos(error.argument + 1) + " to " + Variant::get_type_name(error.expected) + ".";
				break;
			case Variant::CallError::CALL_ERROR_TOO_MANY_ARGUMENTS:
			case Variant::CallError::CALL_ERROR_TOO_FEW_ARGUMENTS: text += "Expected " + itos(error.argument) + " arguments."; break;
			case Variant::CallError::CALL_ERROR_INVALID_METHOD: text += "Invalid Call."; break;
			case Variant::CallError::CALL_ERROR_INSTANCE_IS_NULL: text += "Base Instance is null"; break;
			case Variant::CallError::CALL_OK: break;
		}
	}
	if (!VisualScriptLanguage::singleton->debug_break_execution(text, false)) {
		err_print_error(String(p_frame.function->name).utf8().get_data(), script_resource->get_path().utf8().get_data(),
				p_frame.step->node_id, text.utf8().get_data(), "");
	}
}

void VisualScriptInstance::_follow_debugger(const VisualScriptFrame &p_frame) {
	if (!Thread::is_main_thread()) {
		return;
	}
	ScriptDebugger *debugger = ScriptDebugger::get_singleton();
	bool is_stopping = false;
	if (debugger->get_lines_left() > 0) {
		// With 1 line left at depth 0 the count falls to 0 and the run stops, after the node has
		// run. At a depth above 0 the count stands still.
		if (debugger->get_depth() <= 0) {
			debugger->set_lines_left(debugger->get_lines_left() - 1);
		}
		is_stopping = debugger->get_lines_left() <= 0;
	}
	if (is_stopping || debugger->is_breakpoint(p_frame.step->node_id, source_path)) {
		VisualScriptLanguage::singleton->debug_break_execution("Breakpoint", true);
	}
	debugger->line_poll();
}
