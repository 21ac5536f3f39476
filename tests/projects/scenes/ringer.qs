# What a node of the graph does: rings as often as its input says, one stroke a step.
extends QNRVisualScriptCustomNode

func _get_caption(): return "Ring"
func _has_input_sequence_port(): return true
func _get_output_sequence_port_count(): return 2
func _get_output_sequence_port_text(port): return ["each stroke", "end"][port]
func _get_input_value_port_count(): return 1
func _get_input_value_port_name(_port): return "times"
func _get_output_value_port_count(): return 1
func _get_working_memory_size(): return 1

func _step(inputs, outputs, start_mode, memory):
	if not inputs[0] is int:
		return "I can only count."
	if start_mode == START_MODE_BEGIN_SEQUENCE:
		memory[0] = 0
	if memory[0] == inputs[0]:
		return 1
	memory[0] += 1
	outputs[0] = memory[0]
	return 0 | STEP_PUSH_STACK_BIT
