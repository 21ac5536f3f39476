// What running a visual script needs to know of its graph, worked out once for all objects that have the script: where inputs and
// outputs lie among the values of a call, which data nodes run before a node, and what follows it. It never changes; whoever uses it
// counts as a user.
//
// The values of a call: its arguments, the working memories and local variables, a place for outputs that nobody reads, those that
// somebody reads, and the opposites of inputs that toggle a property.
#pragma once

#include "core/base/safe_refcount.h"
#include "core/containers/hash_map.h"
#include "core/containers/local_vector.h"
#include "modules/visual_script/visual_script.h"

// One node.
struct VisualScriptStep {
	// In `input_slots`: the value is a default of the script instance, not one of the call.
	static constexpr int INPUT_FROM_DEFAULT_BIT = 1 << 30;
	static constexpr int INPUT_INDEX_MASK = INPUT_FROM_DEFAULT_BIT - 1;

	// What of a node's answer can be connected.
	static int get_port_count(int p_answer) { return CLAMP(p_answer, 0, QNRVisualScriptNode::MAX_PORTS); }

	Ref<QNRVisualScriptNode> source_node;
	int node_id = -1;
	// Within its function.
	int sequence_ordinal = 0;
	// -1 without any.
	int working_memory_index = -1;
	int working_memory_size = 0;
	VisualScriptNodeInstance::TaskKind task_kind = VisualScriptNodeInstance::TASK_KIND_NONE;
	// Whether the flow can reach the node. What follows is there for such nodes only.
	bool is_in_flow = false;

	int input_port_count = 0;
	int output_port_count = 0;
	int sequence_output_count = 0;
	LocalVector<int> input_slots;
	LocalVector<int> output_slots;

	// Steps of the same function, or -1.
	LocalVector<int> sequence_targets;
	// The data nodes that run before this one, in their order.
	LocalVector<int> prerequisites;
	// Ports whose default is in degrees.
	LocalVector<int> angle_inputs;
	struct NegatedInput {
		int port;
		int slot;
	};
	LocalVector<NegatedInput> negated_inputs;
};

struct VisualScriptWiring {
	struct Function {
		StringName name;
		// Steps. The entry is one of them.
		int first_step = 0;
		int instance_count = 0;
		int entry = -1;
		int arg_count = 0;
		int value_count = 0;
		int discard_index = 0;
		// 0 for a function without a flow stack.
		int flow_depth = 0;
		int max_inputs = 0;
		int max_outputs = 0;
		bool has_triggers = false;
		// Animations and timers that can be reached from the entry, in the order in which a sweep runs them.
		LocalVector<int> sweep_steps;
	};

	struct DefaultInput {
		int step;
		int port;
	};

	LocalVector<VisualScriptStep> steps;
	LocalVector<Function> functions;
	HashMap<StringName, int> function_indices;
	// Null when there is none.
	const Function *notification = nullptr;
	// Functions with something to sweep, by the ids of their entries.
	LocalVector<int> swept_functions;
	// Whether there is an animation or a timer at all.
	bool needs_frame_sweep = false;
	// What fills a script instance's table of default values.
	LocalVector<DefaultInput> default_inputs;

	// Makes the node instances on the way, since they know the sizes of their working memories. The caller is the first user.
	static VisualScriptWiring *create(
			QNRVisualScript *p_script, VisualScriptInstance *p_instance, LocalVector<VisualScriptNodeInstance *> &r_nodes);
	void hold() { users.ref(); }
	void release();

	const Function *find_function(const StringName &p_name) const {
		const int *index = function_indices.getptr(p_name);
		return index ? &functions[*index] : nullptr;
	}

private:
	class Builder;

	SafeRefCount users;
};
