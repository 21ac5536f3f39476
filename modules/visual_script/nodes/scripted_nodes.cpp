/*
 * Runs nodes whose behaviour comes from a script attached to the node. A custom node asks its
 * script for ports, texts and sizes through _ask() and its two typed wrappers, while a sub-call
 * node reads its ports from the signature of one method. On instantiation both record their counts
 * in a runtime object, and step() relies on these counts rather than asking again. A custom step
 * passes arrays to the script and copies the results back; a sub-call hands its inputs straight to
 * the method.
 */
#include "modules/visual_script/nodes/scripted_nodes.h"

#include "core/script/script_language.h"
#include "core/translation/translation.h"
#include "modules/visual_script/visual_script_language.h"

// Custom node

class VisualScriptNodeInstanceCustomNode : public VisualScriptNodeInstance {
public:
	// The wiring of the script keeps it.
	QNRVisualScriptCustomNode *node;
	// The counts are taken once, in create_node_instance(). The loops in step() trust them as the
	// lengths of the raw pointer arrays.
	int input_count;
	int output_count;
	int working_memory_size;

	int get_working_memory_size() const override { return working_memory_size; }

	int step(const Variant **p_inputs, Variant **p_outputs, StartMode p_start_mode, Variant *p_working_memory, Variant::CallError &r_error,
			String &r_error_text) override {
		// Without a script the step does nothing: it reports no error, leaves the outputs alone
		// and takes sequence output 0.
		const ScriptInstance *script = node->get_script_instance();
		if (!script) {
			return 0;
		}
		const StringName &step_name = VisualScriptLanguage::singleton->step_name;
		if (!script->has_method(step_name)) {
			return fail_step(r_error, r_error_text, tr("Custom node has no _step() method, can't process graph."));
		}
		// The script cannot work on raw pointers, so the values travel in arrays. An Array is
		// shared by reference, so what the script writes into its arguments shows up in these
		// locals after the call.
		Array inputs, outputs, working_memory;
		inputs.resize(input_count);
		for (int i = 0; i < input_count; ++i) {
			inputs[i] = *p_inputs[i];
		}
		outputs.resize(output_count);
		working_memory.resize(working_memory_size);
		for (int i = 0; i < working_memory_size; ++i) {
			working_memory[i] = p_working_memory[i];
		}

		const Variant args[] = { inputs, outputs, p_start_mode, working_memory };
		const Variant *arg_pointers[] = { &args[0], &args[1], &args[2], &args[3] };
		// The arguments are inputs, outputs, start mode and working memory, in this order. A
		// failed call leaves its reason in r_error, and nothing is copied back.
		const Variant result = node->call(step_name, arg_pointers, 4, r_error);
		if (r_error.error != Variant::CallError::CALL_OK) {
			return 0;
		}
		// A returned string is the script's way to report an error, so it must be tested before
		// the check for a number.
		if (result.get_type() == Variant::STRING) {
			return fail_step(r_error, r_error_text, result);
		}
		if (!result.is_num()) {
			return fail_step(r_error, r_error_text, tr("Invalid return value from _step(), must be integer (seq out), or string (error)."));
		}
		// The script may have resized the shared arrays, so the smaller count limits the copy.
		// With output_count 3 and an array cut to 2, the third output keeps its old value.
		for (int i = 0; i < MIN(output_count, outputs.size()); ++i) {
			*p_outputs[i] = outputs[i];
		}
		// Copying back is what lets the script find its state again in a later step, for example
		// after a yield.
		for (int i = 0; i < MIN(working_memory_size, working_memory.size()); ++i) {
			p_working_memory[i] = working_memory[i];
		}
		// The number goes back as the step result: a sequence port, possibly combined with the
		// STEP_ bits that _bind_methods() gives to scripts. A float is cut to an integer.
		return result;
	}
};

VisualScriptNodeInstance *QNRVisualScriptCustomNode::create_node_instance(VisualScriptInstance *p_instance) {
	VisualScriptNodeInstanceCustomNode *instance = memnew(VisualScriptNodeInstanceCustomNode);
	instance->node = this;
	instance->input_count = get_input_value_port_count();
	instance->output_count = get_output_value_port_count();
	// Asked once and stored, so that the size reported to the caller and the copy loops in step()
	// agree even if the script would later answer differently.
	instance->working_memory_size = _ask_count("_get_working_memory_size", MAX_WORKING_MEMORY);
	return instance;
}

// Calls an optional method of the script, with the port index as its one argument if p_index is
// given. The wrappers turn the nil of a missing method into a default.
Variant QNRVisualScriptCustomNode::_ask(const char *p_callback, const Variant *p_index) const {
	ScriptInstance *script = get_script_instance();
	const StringName callback = p_callback;
	if (!script || !script->has_method(callback)) {
		return Variant();
	}
	Variant::CallError error;
	// The call is not const, but the port queries that end here are, hence the cast. With no index
	// the argument count is 0, so the null pointer in the list is not read.
	return const_cast<QNRVisualScriptCustomNode *>(this)->call(callback, &p_index, p_index ? 1 : 0, error);
}

// A method that exists but returns nothing also yields nil, and so gets the default too.
String QNRVisualScriptCustomNode::_ask_text(const char *p_callback, const char *p_default, const Variant *p_index) const {
	const Variant text = _ask(p_callback, p_index);
	return text.get_type() == Variant::NIL ? String(p_default) : String(text);
}

// Too large an answer is reported and becomes 0; it is not cut down to the limit. With a limit of
// 16384, 20000 gives 0, 16384 stays, and -3 gives 0. A missing method gives 0 as well.
int QNRVisualScriptCustomNode::_ask_count(const char *p_callback, int p_limit) const {
	const int count = _ask(p_callback);
	FAIL_IF_V(count > p_limit, 0, String(p_callback) + " gives more than " + itos(p_limit) + ".");
	return MAX(count, 0);
}

int QNRVisualScriptCustomNode::get_output_sequence_port_count() const { return _ask_count("_get_output_sequence_port_count", 1 << 16); }

// Nil converts to false, so a script without this method gets no sequence input.
bool QNRVisualScriptCustomNode::has_input_sequence_port() const { return _ask("_has_input_sequence_port"); }

String QNRVisualScriptCustomNode::get_output_sequence_port_text(int p_port) const {
	const Variant index = p_port;
	return _ask_text("_get_output_sequence_port_text", "", &index);
}

int QNRVisualScriptCustomNode::get_input_value_port_count() const { return _ask_count("_get_input_value_port_count", MAX_PORTS); }

int QNRVisualScriptCustomNode::get_output_value_port_count() const { return _ask_count("_get_output_value_port_count", MAX_PORTS); }

PropertyInfo QNRVisualScriptCustomNode::get_input_value_port_info(int p_idx) const {
	const Variant index = p_idx;
	PropertyInfo port(to_variant_type(_ask("_get_input_value_port_type", &index)), _ask_text("_get_input_value_port_name", "", &index));
	// The range is checked before the cast, so a number outside the enum leaves the port's default
	// hint in place. A missing method gives 0, which is no hint.
	const int hint = _ask("_get_input_value_port_hint", &index);
	if (hint >= 0 && hint <= PROPERTY_HINT_NODE_PATH_SCENE_TREE_EDITOR_COLLAPSE_LEVEL) {
		port.hint = PropertyHint(hint);
	}
	port.hint_string = _ask_text("_get_input_value_port_hint_string", "", &index);
	return port;
}

PropertyInfo QNRVisualScriptCustomNode::get_output_value_port_info(int p_idx) const {
	const Variant index = p_idx;
	return PropertyInfo(to_variant_type(_ask("_get_output_value_port_type", &index)), _ask_text("_get_output_value_port_name", "", &index));
}

String QNRVisualScriptCustomNode::get_caption() const { return _ask_text("_get_caption", "CustomNode"); }
String QNRVisualScriptCustomNode::get_text() const { return _ask_text("_get_text", ""); }
String QNRVisualScriptCustomNode::get_category() const { return _ask_text("_get_category", "Custom"); }

// Whoever sets the script may still want to do more with the node.
void QNRVisualScriptCustomNode::_script_changed() { call_deferred("ports_changed_notify"); }

// Signals connect to methods by name, which is why _bind_methods() has to bind "_script_changed".
QNRVisualScriptCustomNode::QNRVisualScriptCustomNode() { connect("script_changed", this, "_script_changed"); }

void QNRVisualScriptCustomNode::_bind_methods() {
	// The binding macro uses the text of its argument as the constant's name. These local copies
	// let scripts see the plain names without the class prefix.
	constexpr int STEP_PUSH_STACK_BIT = VisualScriptNodeInstance::STEP_PUSH_STACK_BIT;
	constexpr int STEP_GO_BACK_BIT = VisualScriptNodeInstance::STEP_GO_BACK_BIT;
	constexpr int STEP_NO_ADVANCE_BIT = VisualScriptNodeInstance::STEP_NO_ADVANCE_BIT;
	constexpr int STEP_EXIT_FUNCTION_BIT = VisualScriptNodeInstance::STEP_EXIT_FUNCTION_BIT;
	constexpr int STEP_YIELD_BIT = VisualScriptNodeInstance::STEP_YIELD_BIT;
	ClassDB::bind_method({ "_script_changed" }, &QNRVisualScriptCustomNode::_script_changed);
	BIND_ENUM_CONSTANT(START_MODE_BEGIN_SEQUENCE);
	BIND_ENUM_CONSTANT(START_MODE_CONTINUE_SEQUENCE);
	BIND_ENUM_CONSTANT(START_MODE_RESUME_YIELD);
	BIND_CONSTANT(STEP_PUSH_STACK_BIT);
	BIND_CONSTANT(STEP_GO_BACK_BIT);
	BIND_CONSTANT(STEP_NO_ADVANCE_BIT);
	BIND_CONSTANT(STEP_EXIT_FUNCTION_BIT);
	BIND_CONSTANT(STEP_YIELD_BIT);
}

// Sub-call

class VisualScriptNodeInstanceSubCall : public VisualScriptNodeInstance {
public:
	// The wiring of the script keeps it.
	QNRVisualScriptSubCall *node;
	// Both values are settled in create_node_instance(). If no method was found, valid is false
	// and step() fails before making a call.
	bool valid;
	int argument_count;

	int step(const Variant **p_inputs, Variant **p_outputs, StartMode, Variant *, Variant::CallError &r_error,
			String &r_error_text) override {
		if (!valid) {
			return fail_step(r_error, r_error_text, "Node requires a script with a _subcall(<args>) method to work.");
		}
		*p_outputs[0] = node->call(VisualScriptLanguage::singleton->subcall_name, p_inputs, argument_count, r_error);
		// There is one sequence output, so the result is 0 even if the call failed; the failure
		// itself is in r_error.
		return 0;
	}
};

VisualScriptNodeInstance *QNRVisualScriptSubCall::create_node_instance(VisualScriptInstance *p_instance) {
	VisualScriptNodeInstanceSubCall *instance = memnew(VisualScriptNodeInstanceSubCall);
	MethodInfo method;
	instance->node = this;
	instance->valid = _find_method(method);
	// The same limit as in get_input_value_port_count(), so the call passes as many arguments as
	// there are input ports.
	instance->argument_count = MIN(method.args.size(), MAX_PORTS);
	return instance;
}

// Leaves r_method untouched on failure. The port queries ignore the result and rely on that: an
// empty MethodInfo gives no inputs and an untyped output.
bool QNRVisualScriptSubCall::_find_method(MethodInfo &r_method) const {
	const Ref<Script> script(get_script());
	const StringName &subcall_name = VisualScriptLanguage::singleton->subcall_name;
	if (script.is_null() || !script->has_method(subcall_name)) {
		return false;
	}
	r_method = script->get_method_info(subcall_name);
	return true;
}

int QNRVisualScriptSubCall::get_input_value_port_count() const {
	MethodInfo method;
	_find_method(method);
	return MIN(method.args.size(), MAX_PORTS);
}

PropertyInfo QNRVisualScriptSubCall::get_input_value_port_info(int p_idx) const {
	MethodInfo method;
	_find_method(method);
	return p_idx >= 0 && p_idx < method.args.size() ? method.args[p_idx] : PropertyInfo();
}

PropertyInfo QNRVisualScriptSubCall::get_output_value_port_info(int p_idx) const {
	MethodInfo method;
	_find_method(method);
	return method.return_value;
}

String QNRVisualScriptSubCall::get_text() const {
	const Ref<Script> script(get_script());
	if (script.is_null()) {
		return String();
	}
	if (!script->get_name().empty()) {
		return script->get_name();
	}
	return script->get_path().is_resource_file() ? script->get_path().get_file() : script->get_class();
}
