/*
 * Turns a script's graph into the flat tables that calls run from: a step for each node, slot
 * numbers for the values of a call, and step indices for the flow. Each function passes through
 * fixed stages: nodes, data connections, sequence connections, unconnected ports, negated inputs,
 * order of the data nodes, and sweeps. The stages share one Function whose value_count grows
 * whenever a slot is reserved, so it is final only near the end. A function is entered in the
 * tables after its last stage. Broken connections are reported and skipped, and the rest is still
 * built.
 */
#include "modules/visual_script/visual_script_wiring.h"

#include "modules/visual_script/visual_script_function.h"
#include "modules/visual_script/visual_script_language.h"

// Files and scripts may say anything; these keep what a call takes within reason.
static constexpr int MAX_FLOW_DEPTH = 100000;
// Holds for a single node, not for the function's total.
static constexpr int MAX_WORKING_MEMORY = 100000;
// Counted over all functions of a script together.
static constexpr uint32_t MAX_PREREQUISITES = 1 << 22;

void VisualScriptWiring::release() {
	// True for the last user only; after that the object is gone, so a caller must not touch it
	// once it has released it.
	if (users.unref()) {
		memdelete(this);
	}
}

class VisualScriptWiring::Builder {
	VisualScriptWiring &wiring;
	QNRVisualScript *script;
	VisualScriptInstance *script_instance;
	LocalVector<VisualScriptNodeInstance *> &node_instances;

	// Of the function that is being built.
	const QNRVisualScript::Function *graph = nullptr;
	// A working copy, added to the wiring's list only when every stage has succeeded.
	Function function;
	// From a node's id to its index in wiring.steps, which spans all functions.
	HashMap<int, int> instances;
	// The data nodes that each node reads, by its ordinal.
	LocalVector<LocalVector<int>> sources;
	// Unlike the fields above, this isn't reset for each function.
	uint32_t prerequisite_count = 0;

	// Check instances.has first, because the lookup would add an entry for an unknown id. The
	// pointer holds only while no steps are added, so it is for the stages after _make_nodes.
	VisualScriptStep *_get_step(int p_node_id) { return &wiring.steps[instances[p_node_id]]; }
	String _in_file(const String &p_text) const { return script->get_path().empty() ? p_text : script->get_path() + ": " + p_text; }
	// What is wrong with a connection; the node isn't there, or lacks the port.
	template <typename C>
	String _describe_loose_end(const C &p_connection, int p_node, const char *p_port_kind = nullptr, int p_port = 0) const;
	bool _make_nodes();
	void _connect_data();
	void _connect_sequences();
	void _fill_unconnected();
	bool _order_prerequisites();
	void _prepare_inputs(VisualScriptStep &r_step);
	void _find_sweep_steps();
	void _build_function(const StringName &p_name);

public:
	Builder(VisualScriptWiring &r_wiring, QNRVisualScript *p_script, VisualScriptInstance *p_instance,
			LocalVector<VisualScriptNodeInstance *> &r_nodes) :
			wiring(r_wiring),
			script(p_script), script_instance(p_instance), node_instances(r_nodes) {}
	void build();
};

bool VisualScriptWiring::Builder::_make_nodes() {
	HashMap<int, int> used_outputs;
	for (const QNRVisualScript::SequenceConnection &connection : graph->sequence_connections) {
		if (graph->nodes.has(connection.get_to_node())) {
			// The highest connected output plus one: connections from outputs 0 and 4 give 5, and
			// a node with 2 outputs is then asked to grow to 5. Connections to nodes that don't
			// exist don't count.
			int &count = used_outputs[connection.get_from_node()];
			count = MAX(count, connection.get_from_output() + 1);
		}
	}
	HashMap<String, int> local_variables;
	for (const auto &[id, data] : graph->nodes) {
		QNRVisualScriptNode *node = const_cast<QNRVisualScriptNode *>(data.node.ptr());
		const int *used = used_outputs.getptr(id);
		if (used && *used > node->get_output_sequence_port_count()) {
			node->grow_sequence_outputs(*used);
		}
		// Made after the outputs have grown, because an instance copies its settings from the
		// node.
		VisualScriptNodeInstance *instance = node->create_node_instance(script_instance);
		FAIL_IF_V(!instance, false);
		const int memory_size = MAX(instance->get_working_memory_size(), 0);
		if (memory_size > MAX_WORKING_MEMORY) {
			// The instance isn't in node_instances yet, so nobody else would delete it.
			memdelete(instance);
			FAIL_NOW_V(false, "A node wants too much working memory.");
		}
		// Noted before the step is added, so it is that step's index. Steps and instances get one
		// entry each per node, in the same order.
		instances[id] = wiring.steps.size();
		node_instances.push_back(instance);

		VisualScriptStep step;
		step.source_node = data.node;
		step.node_id = id;
		// Counts from 0 within the function: first_step plus this is the step's index.
		step.sequence_ordinal = function.instance_count++;
		step.task_kind = instance->get_task_kind();
		step.input_port_count = VisualScriptStep::get_port_count(node->get_input_value_port_count());
		step.output_port_count = VisualScriptStep::get_port_count(node->get_output_value_port_count());
		// More can't be connected.
		step.sequence_output_count = CLAMP(node->get_output_sequence_port_count(), 0, 1 << 16);
		step.input_slots.resize(step.input_port_count);
		step.output_slots.resize(step.output_port_count);
		// Means not connected; _connect_data replaces some of these and _fill_unconnected the
		// rest.
		std::fill(step.input_slots.begin(), step.input_slots.end(), -1);
		std::fill(step.output_slots.begin(), step.output_slots.end(), -1);

		String variable;
		step.working_memory_size = memory_size;
		if (node->get_local_variable_name(variable)) {
			// Names that differ only in outer spaces mean the same variable. The first node with a
			// name reserves the slot and later ones reuse it.
			variable = variable.strip_edges();
			if (!local_variables.has(variable)) {
				local_variables[variable] = function.value_count++;
			}
			step.working_memory_index = local_variables[variable];
		} else if (step.working_memory_size > 0) {
			// A block of consecutive slots: with value_count at 2 and a size of 3, the node gets
			// slots 2 to 4 and the next free one is 5.
			step.working_memory_index = function.value_count;
			function.value_count += step.working_memory_size;
		}
		function.has_triggers = function.has_triggers || step.task_kind == VisualScriptNodeInstance::TASK_KIND_TRIGGER ||
				step.task_kind == VisualScriptNodeInstance::TASK_KIND_MOUSE;
		// Set for the whole wiring, so it stays on for functions built after this one.
		wiring.needs_frame_sweep = wiring.needs_frame_sweep || step.task_kind == VisualScriptNodeInstance::TASK_KIND_ANIMATION ||
				step.task_kind == VisualScriptNodeInstance::TASK_KIND_TIMER;
		function.max_inputs = MAX(function.max_inputs, step.input_port_count);
		function.max_outputs = MAX(function.max_outputs, step.output_port_count);
		wiring.steps.push_back(std::move(step));
	}
	return true;
}

template <typename C>
String VisualScriptWiring::Builder::_describe_loose_end(const C &p_connection, int p_node, const char *p_port_kind, int p_port) const {
	// Without a port kind the text says that the node is missing, otherwise that it lacks the
	// port.
	const String nodes = "In function '" + function.name + "' nodes " + itos(p_connection.from_node) + " and " +
			itos(p_connection.to_node) + " are connected, but ";
	return _in_file(nodes +
			(p_port_kind ? "node " + itos(p_node) + " has no " + p_port_kind + " " + itos(p_port) + "."
						 : "there is no node " + itos(p_node) + "."));
}

void VisualScriptWiring::Builder::_connect_data() {
	for (const QNRVisualScript::DataConnection &connection : graph->data_connections) {
		const struct {
			int from_node, from_port, to_node, to_port;
		} dc = { connection.get_from_node(), connection.get_from_port(), connection.get_to_node(), connection.get_to_port() };
		// The nodes are checked before _get_step is used, and the ports before the slot arrays are
		// indexed.
		CONTINUE_IF(!instances.has(dc.from_node), _describe_loose_end(dc, dc.from_node));
		CONTINUE_IF(!instances.has(dc.to_node), _describe_loose_end(dc, dc.to_node));
		VisualScriptStep *from = _get_step(dc.from_node);
		VisualScriptStep *to = _get_step(dc.to_node);
		CONTINUE_IF(dc.from_port >= from->output_port_count, _describe_loose_end(dc, dc.from_node, "output", dc.from_port));
		CONTINUE_IF(dc.to_port >= to->input_port_count, _describe_loose_end(dc, dc.to_node, "input", dc.to_port));
		int &slot = from->output_slots[dc.from_port];
		// An output gets its slot with its first connection. If value_count is 7, that is slot 7,
		// and further inputs connected to the same output read slot 7 too.
		if (slot == -1) {
			slot = function.value_count++;
		}
		// When an input has several connections, the last one in the list decides what it reads.
		to->input_slots[dc.to_port] = slot;
		LocalVector<int> &read = sources[to->sequence_ordinal];
		// Only nodes without sequence outputs are noted as sources to run before the reader. Each
		// is listed once, however many of its outputs are read.
		if (from->sequence_output_count == 0 && read.find(from->sequence_ordinal) < 0) {
			read.push_back(from->sequence_ordinal);
		}
	}
}

void VisualScriptWiring::Builder::_connect_sequences() {
	for (const QNRVisualScript::SequenceConnection &connection : graph->sequence_connections) {
		const struct {
			int from_node, from_output, to_node;
		} sc = { connection.get_from_node(), connection.get_from_output(), connection.get_to_node() };
		CONTINUE_IF(!instances.has(sc.from_node), _describe_loose_end(sc, sc.from_node));
		CONTINUE_IF(!instances.has(sc.to_node), _describe_loose_end(sc, sc.to_node));
		VisualScriptStep *from = _get_step(sc.from_node);
		CONTINUE_IF(
				sc.from_output >= from->sequence_output_count, _describe_loose_end(sc, sc.from_node, "sequence output", sc.from_output));
		// Only as far as something is connected.
		while (int(from->sequence_targets.size()) <= sc.from_output) {
			// Gaps are -1: if output 2 is connected first, the list becomes -1, -1 and then the
			// target.
			from->sequence_targets.push_back(-1);
		}
		from->sequence_targets[sc.from_output] = instances[sc.to_node];
		// Nodes without sequence outputs, at which a flow ends, are known to be in the flow only
		// through this mark.
		_get_step(sc.to_node)->is_in_flow = true;
	}
}

void VisualScriptWiring::Builder::_fill_unconnected() {
	for (int i = function.first_step; i < function.first_step + function.instance_count; ++i) {
		VisualScriptStep &step = wiring.steps[i];
		for (int port = 0; port < step.input_port_count; ++port) {
			if (step.input_slots[port] == -1) {
				// The bit tells an index into default_inputs from a slot number. With 4 entries
				// there already, the port gets 4 with the bit set.
				step.input_slots[port] = int(wiring.default_inputs.size()) | VisualScriptStep::INPUT_FROM_DEFAULT_BIT;
				// Names the step and the port, not the value, so changing a default value leaves
				// the tables valid.
				wiring.default_inputs.push_back({ i, port });
			}
		}
		for (int &slot : step.output_slots) {
			if (slot == -1) {
				// All outputs that nobody reads share one slot, so each output has a place to
				// write to and no input is connected to it.
				slot = function.discard_index;
			}
		}
	}
}

// Each data node once, after those that it reads itself. A ring of them is cut where the walk comes back to it.
bool VisualScriptWiring::Builder::_order_prerequisites() {
	// A place in the walk: the node and which of its sources comes next. The walk keeps its own
	// stack, so a long chain of data nodes can't exhaust the native one.
	struct Visit {
		int ordinal;
		uint32_t next;
	};
	LocalVector<Visit> path;
	// For each node, the last step whose walk reached it. Comparing with the current step saves
	// clearing the list between walks.
	LocalVector<int> visited_for;
	visited_for.resize(function.instance_count);
	std::fill(visited_for.begin(), visited_for.end(), -1);
	for (int i = 0; i < function.instance_count; ++i) {
		VisualScriptStep &step = wiring.steps[function.first_step + i];
		// The entry is left out, as its inputs are the function's arguments.
		if (!step.is_in_flow || function.first_step + i == function.entry) {
			continue;
		}
		path.push_back({ i, 0 });
		while (!path.empty()) {
			// Not to be used after push_back, which may move the elements; that is why next is
			// advanced first.
			Visit &visit = path[path.size() - 1];
			const LocalVector<int> &read = sources[visit.ordinal];
			if (visit.next < read.size()) {
				const int source = read[visit.next++];
				if (visited_for[source] != i) {
					visited_for[source] = i;
					path.push_back({ source, 0 });
				}
				continue;
			}
			if (path.size() > 1) {
				// A node is added once all its sources are done. If a step reads A and A reads B,
				// the path grows to step, A, B, and the list becomes B, A. The bottom of the path
				// is the step itself and isn't added.
				step.prerequisites.push_back(function.first_step + visit.ordinal);
				// A data node counts again for each step that needs it, so many readers of one
				// long chain can reach the limit.
				FAIL_IF_V(++prerequisite_count > MAX_PREREQUISITES, false, "The script has too many data connections.");
			}
			path.resize(path.size() - 1);
		}
	}
	return true;
}

void VisualScriptWiring::Builder::_prepare_inputs(VisualScriptStep &r_step) {
	const QNRVisualScriptNode *node = r_step.source_node.ptr();
	const Array flags = node->port_bool_negation_flags;
	for (int i = 0; i < r_step.input_port_count; ++i) {
		// Relies on the default bit, so _fill_unconnected must have run. The port's name decides;
		// a connected input of that name isn't listed.
		if ((r_step.input_slots[i] & VisualScriptStep::INPUT_FROM_DEFAULT_BIT) && node->get_input_value_port_info(i).name == "angle") {
			r_step.angle_inputs.push_back(i);
		}
		// The flags may be fewer than the ports, or more.
		if (i < flags.size() && bool(flags[i])) {
			// Each negated input gets a slot of its own, so value_count still grows here.
			r_step.negated_inputs.push_back({ i, function.value_count++ });
		}
	}
}

void VisualScriptWiring::Builder::_find_sweep_steps() {
	LocalVector<bool> visited;
	visited.resize(function.instance_count);
	LocalVector<int> pending;
	pending.push_back(function.entry);
	visited[wiring.steps[function.entry].sequence_ordinal] = true;
	while (!pending.empty()) {
		const int index = pending[pending.size() - 1];
		pending.resize(pending.size() - 1);
		const VisualScriptStep &step = wiring.steps[index];
		if (step.task_kind == VisualScriptNodeInstance::TASK_KIND_ANIMATION ||
				step.task_kind == VisualScriptNodeInstance::TASK_KIND_TIMER) {
			function.sweep_steps.push_back(index);
		}
		// Pushed from the last output to the first, so that output 0 is taken from the stack first
		// and its branch is followed before the others.
		for (uint32_t i = step.sequence_targets.size(); i-- > 0;) {
			const int target = step.sequence_targets[i];
			if (target >= 0 && !visited[wiring.steps[target].sequence_ordinal]) {
				visited[wiring.steps[target].sequence_ordinal] = true;
				pending.push_back(target);
			}
		}
	}
}

void VisualScriptWiring::Builder::_build_function(const StringName &p_name) {
	const QNRVisualScriptFunction *entry = graph->get_entry();
	function = Function();
	function.name = p_name;
	function.first_step = wiring.steps.size();
	// Arguments come first: with 2 of them they are slots 0 and 1. Working memory and local
	// variables follow, then the discard slot, connected outputs and negated inputs.
	function.arg_count = function.value_count = entry->get_argument_count();
	function.flow_depth = entry->is_stackless() ? 0 : CLAMP(entry->get_stack_size(), 0, MAX_FLOW_DEPTH);
	// The entry takes the arguments as its inputs, so room for them is needed even if no node has
	// that many ports.
	function.max_inputs = function.arg_count;
	instances.clear();
	if (!_make_nodes()) {
		return;
	}
	function.entry = instances[graph->function_id];
	// Reserved before _fill_unconnected, which hands it out.
	function.discard_index = function.value_count++;
	sources.clear();
	sources.resize(function.instance_count);
	_connect_data();
	_connect_sequences();
	_fill_unconnected();
	VisualScriptStep &first = wiring.steps[function.entry];
	first.is_in_flow = true;
	// The entry reads the function's arguments.
	for (int i = 0; i < function.arg_count; ++i) {
		first.input_slots.push_back(i);
	}
	for (int i = function.first_step; i < function.first_step + function.instance_count; ++i) {
		VisualScriptStep &step = wiring.steps[i];
		// A node with sequence outputs counts as in the flow even if nothing leads to it, so its
		// inputs and prerequisites are prepared too.
		step.is_in_flow = step.is_in_flow || step.sequence_output_count > 0;
		if (step.is_in_flow && i != function.entry) {
			_prepare_inputs(step);
		}
	}
	if (!_order_prerequisites()) {
		return;
	}
	// An animation or timer in this function has set the flag by now. One in an earlier function
	// sets it too, and then the walk may find nothing.
	if (wiring.needs_frame_sweep) {
		_find_sweep_steps();
	}
	// Taken before the push, so it is the index of the new entry. Functions that gave up above
	// never get a name here.
	wiring.function_indices[p_name] = wiring.functions.size();
	wiring.functions.push_back(function);
}

void VisualScriptWiring::Builder::build() {
	for (const auto &[name, candidate] : script->functions) {
		if (name == QNRVisualScript::HOLDING_FUNCTION) {
			continue;
		}
		const struct { int node; } function = { candidate.function_id };
		if (function.node < 0) {
			const String text = "No start node in function: " + name;
			VisualScriptLanguage::singleton->debug_break_parse_error(script->get_path(), 0, text);
			CONTINUE_IF(function.node < 0, _in_file(text));
		}
		const Ref<QNRVisualScriptFunction> func_node(const_cast<QNRVisualScriptFunction *>(candidate.get_entry()));
		if (!func_node.is_valid()) {
			const String text = "No VisualScriptFunction typed start node in function: " + name;
			VisualScriptLanguage::singleton->debug_break_parse_error(script->get_path(), 0, text);
			CONTINUE_IF(!func_node.is_valid(), _in_file(text));
		}
		graph = &candidate;
		// The steps of one that fails stay, and nobody comes to them.
		_build_function(name);
	}
	// Looked up only after the loop, when all functions that could be built are in the table.
	wiring.notification = wiring.find_function(VisualScriptLanguage::singleton->notification_name);
	Map<int, int> swept;
	for (uint32_t i = 0; i < wiring.functions.size(); ++i) {
		const Function &built = wiring.functions[i];
		if (!built.sweep_steps.empty()) {
			// The map sorts by the entry's node id: entries with ids 7 and 3 are swept as 3, then
			// 7, whatever order the functions were built in.
			swept[wiring.steps[built.entry].node_id] = i;
		}
	}
	for (const auto &[id, index] : swept) {
		wiring.swept_functions.push_back(index);
	}
}

VisualScriptWiring *VisualScriptWiring::create(
		QNRVisualScript *p_script, VisualScriptInstance *p_instance, LocalVector<VisualScriptNodeInstance *> &r_nodes) {
	VisualScriptWiring *wiring = memnew(VisualScriptWiring);
	wiring->users.init();
	// The list receives the instances of functions that failed as well, so its owner has to delete
	// all of them.
	Builder(*wiring, p_script, p_instance, r_nodes).build();
	return wiring;
}
