// Graphs of nodes whose steps a test writes as functions:
//
//	Graph graph("f", 2); // a function with two arguments; its entry is node 0
//	const int sum = graph.data(2, [](Step &s) { s.out(0) = int(s.in(0)) + int(s.in(1)); });
//	graph.feed({ 0, 0 }, { sum, 0 }).feed({ 0, 1 }, { sum, 1 }).chain({ 0, graph.give({ sum, 0 }) });
//	graph.attach()->call("f", 1, 2);
#pragma once

#include "core/object/class_db.h"
#include "modules/visual_script/visual_script_function.h"
#include "modules/visual_script/visual_script_function_state.h"
#include "modules/visual_script/visual_script_language.h"
#include "modules/visual_script/visual_script_node_helpers.h"

#include <functional>

using StepMode = VisualScriptNodeInstance::StartMode;

// Bundles the arguments of one step() call for a test's function. It holds pointers and references
// into the caller's data, so it must not be kept after the step returns. Ports are not checked
// against the node's counts, and memory may be used just as far as the node's memory_size reaches.
struct Step {
	const Variant **inputs;
	Variant **outputs;
	StepMode mode;
	Variant *memory;
	Variant::CallError &error;
	String &error_text;
	VisualScriptInstance *instance;

	const Variant &in(int p_port) const { return *inputs[p_port]; }
	Variant &out(int p_port) const { return *outputs[p_port]; }
};

// A node whose ports and behaviour are plain fields. Port counts and types are read from the node,
// while what happens at run time is copied into an Instance when the script is instanced, so a
// later change to run or memory_size does not reach instances that exist already.
class StepNode : public QNRVisualScriptNode {
	OBJECT_CLASS(StepNode, QNRVisualScriptNode);

	struct Instance : VisualScriptNodeInstance {
		std::function<int(Step &)> run;
		VisualScriptInstance *instance = nullptr;
		int memory_size = 0;
		TaskKind task_kind = TASK_KIND_NONE;
		std::function<void()> on_restart;
		Object *negated_object = nullptr;

		int get_working_memory_size() const override { return memory_size; }
		TaskKind get_task_kind() const override { return task_kind; }
		void restart() override {
			// Calling an empty std::function throws, and most nodes set none.
			if (on_restart) {
				on_restart();
			}
		}
		// The path is left as the caller passed it. The object is null unless a test sets it on
		// the instance itself, since create_node_instance() does not copy one.
		void get_negation_source(StringName &r_property, Object *&r_object, NodePath &r_path) const override {
			r_property = "editor_description";
			r_object = negated_object;
		}
		int step(const Variant **p_inputs, Variant **p_outputs, StartMode p_mode, Variant *p_memory, Variant::CallError &r_error,
				String &r_text) override {
			Step step{ p_inputs, p_outputs, p_mode, p_memory, r_error, r_text, instance };
			// The function's result is handed on unchanged: the number of the sequence output to
			// follow, or one of the STEP_ bits.
			return run(step);
		}
	};

public:
	std::function<int(Step &)> run = [](Step &) { return 0; };
	std::function<void()> on_restart;
	int inputs = 0;
	int outputs = 0;
	int sequence_outputs = 0;
	bool is_sequenced = false;
	int memory_size = 0;
	Variant::Type input_type = Variant::NIL;
	String input_name;
	String local_variable;
	VisualScriptNodeInstance::TaskKind task_kind = VisualScriptNodeInstance::TASK_KIND_NONE;
	MovedPort moved_port;

	int get_output_sequence_port_count() const override { return sequence_outputs; }
	bool has_input_sequence_port() const override { return is_sequenced; }
	String get_output_sequence_port_text(int) const override { return String(); }
	int get_input_value_port_count() const override { return inputs; }
	int get_output_value_port_count() const override { return outputs; }
	PropertyInfo get_input_value_port_info(int) const override { return PropertyInfo(input_type, input_name); }
	PropertyInfo get_output_value_port_info(int) const override { return PropertyInfo(); }
	String get_caption() const override { return String(); }
	String get_category() const override { return String(); }
	// The name is written even when it is empty; the result tells whether there is one.
	bool get_local_variable_name(String &r_name) const override {
		r_name = local_variable;
		return !local_variable.empty();
	}
	MovedPort get_moved_port() const override { return moved_port; }
	VisualScriptNodeInstance *create_node_instance(VisualScriptInstance *p_instance) override {
		Instance *instance = memnew(Instance);
		instance->run = run;
		instance->instance = p_instance;
		instance->memory_size = memory_size;
		instance->task_kind = task_kind;
		instance->on_restart = on_restart;
		return instance;
	}
};

// Builds a script function by function. The calls that add or connect nodes work on the function
// added last, and they pass node ids around as plain numbers.
struct Graph {
	struct Port {
		int node;
		int port;
	};

	Ref<QNRVisualScript> script;
	Ref<QNRVisualScriptFunction> entry;
	StringName function;
	// Ids run on through the whole script and do not start again with a new function. If "f" has
	// an entry and one more node, 0 and 1, the entry of the next function is 2, which
	// add_function() returns.
	int next_id = 0;

	explicit Graph(const char *p_function = "f", int p_arguments = 0) {
		script.instance();
		add_function(p_function, p_arguments);
	}

	// What follows goes into this one.
	int add_function(const char *p_function, int p_arguments = 0) {
		function = p_function;
		script->add_function(function);
		entry.instance();
		entry->set("argument_count", p_arguments);
		return add(entry);
	}
	int add(const Ref<QNRVisualScriptNode> &p_node) {
		script->add_node(function, next_id, p_node);
		return next_id++;
	}
	Ref<StepNode> make(int p_inputs, int p_outputs, int p_sequence_outputs, std::function<int(Step &)> p_run) {
		Ref<StepNode> node;
		node.instance();
		node->inputs = p_inputs;
		node->outputs = p_outputs;
		node->sequence_outputs = p_sequence_outputs;
		// Without sequence outputs a node is taken for a pure data node, which runs when another
		// node needs its value.
		node->is_sequenced = p_sequence_outputs > 0;
		node->run = p_run;
		return node;
	}
	// A node without flow and with one output.
	int data(int p_inputs, std::function<void(Step &)> p_run) {
		// The function is captured by value because it runs long after data() has returned. The 0
		// it gives back has no meaning here, as there is no sequence output to choose.
		return add(make(p_inputs, 1, 0, [p_run](Step &s) {
			p_run(s);
			return 0;
		}));
	}
	// A node in the flow, with some sequence outputs and one value output.
	int flow(int p_inputs, int p_sequence_outputs, std::function<int(Step &)> p_run) {
		return add(make(p_inputs, 1, p_sequence_outputs, p_run));
	}
	// Ends the function with a value.
	int give(Port p_value) {
		// The value to return goes into the first slot of the working memory, and the exit bit
		// ends the function there. That is why memory_size has to be 1.
		Ref<StepNode> node = make(1, 0, 0, [](Step &s) -> int {
			*s.memory = s.in(0);
			return VisualScriptNodeInstance::STEP_EXIT_FUNCTION_BIT;
		});
		// make() took the node for a data node, as it has no sequence outputs, but chain() must be
		// able to lead the flow into it.
		node->is_sequenced = true;
		node->memory_size = 1;
		const int id = add(node);
		feed(p_value, { id, 0 });
		return id;
	}
	Graph &feed(Port p_from, Port p_to) {
		script->data_connect(function, p_from.node, p_from.port, p_to.node, p_to.port);
		return *this;
	}
	Graph &then(Port p_from, int p_to) {
		script->sequence_connect(function, p_from.node, p_from.port, p_to);
		return *this;
	}
	// One after the other, by their first outputs.
	Graph &chain(std::initializer_list<int> p_nodes) {
		// Joins neighbours: { 0, 3, 5 } connects 0 to 3 and 3 to 5. A single id connects nothing.
		for (const int *node = p_nodes.begin(); node + 1 < p_nodes.end(); ++node) {
			then({ node[0], 0 }, node[1]);
		}
		return *this;
	}
	// Each call makes a new object, and the objects share the one script.
	Ref<Reference> attach() const {
		Ref<Reference> object;
		object.instance();
		object->set_script(script);
		return object;
	}
};
