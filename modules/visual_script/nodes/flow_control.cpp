/*
 * Steers the order in which a graph runs: it ends functions, branches, loops, takes exits in turn
 * and tests types. Each node makes a runtime object with a copy of the settings it needs. Its
 * `step` returns the number of the exit to follow, and adds STEP_PUSH_STACK_BIT when it wants to
 * be stepped again after that branch has ended. That later call comes with
 * START_MODE_CONTINUE_SEQUENCE, and loops find their place again in working memory.
 */
#include "modules/visual_script/nodes/flow_control.h"

#include "core/resources/resource_loader.h"
#include "core/translation/translation.h"
#include "modules/visual_script/visual_script_language.h"
#include "modules/visual_script/visual_script_node_helpers.h"

// Return

class VisualScriptNodeInstanceReturn : public VisualScriptNodeInstance {
public:
	bool return_enabled;

	// The slot in which the returned value is handed over, as this `step` writes to no output.
	int get_working_memory_size() const override { return 1; }
	int step(const Variant **p_inputs, Variant **, StartMode, Variant *p_working_memory, Variant::CallError &, String &) override {
		// Without a value to return, neither the input nor the working memory is touched.
		if (!return_enabled) {
			return 0;
		}
		*p_working_memory = *p_inputs[0];
		// The value has to be in working memory by now, because this bit ends the function.
		return STEP_EXIT_FUNCTION_BIT;
	}
};

VisualScriptNodeInstance *QNRVisualScriptReturn::create_node_instance(VisualScriptInstance *p_instance) {
	VisualScriptNodeInstanceReturn *instance = memnew(VisualScriptNodeInstanceReturn);
	instance->return_enabled = return_enabled;
	return instance;
}

void QNRVisualScriptReturn::set_return_type(Variant::Type p_type) {
	if (p_type != return_type) {
		return_type = to_variant_type(p_type);
		ports_changed_notify();
	}
}

void QNRVisualScriptReturn::set_enable_return_value(bool p_enable) {
	if (p_enable != return_enabled) {
		return_enabled = p_enable;
		ports_changed_notify();
	}
}

void QNRVisualScriptReturn::_bind_methods() {
	ClassDB::bind_method({ "set_return_type", "type" }, &QNRVisualScriptReturn::set_return_type);
	ClassDB::bind_method({ "get_return_type" }, &QNRVisualScriptReturn::get_return_type);
	ClassDB::bind_method({ "set_enable_return_value", "enable" }, &QNRVisualScriptReturn::set_enable_return_value);
	ClassDB::bind_method({ "is_return_value_enabled" }, &QNRVisualScriptReturn::is_return_value_enabled);
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "return_enabled"), "set_enable_return_value", "is_return_value_enabled");
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "return_type", PROPERTY_HINT_ENUM, get_type_choices("Any")), "set_return_type", "get_return_type");
}

// Condition

class VisualScriptNodeInstanceCondition : public VisualScriptNodeInstance {
public:
	int step(const Variant **p_inputs, Variant **, StartMode p_start_mode, Variant *, Variant::CallError &, String &) override {
		// The chosen branch has ended. Exit 2 is what follows both branches, and it is taken
		// without the bit, so the node is done. The input isn't read again, so it doesn't matter
		// if the branch changed it.
		if (p_start_mode == START_MODE_CONTINUE_SEQUENCE) {
			return 2;
		}
		// True takes exit 0 and false exit 1. Both come back here afterwards.
		return (bool(*p_inputs[0]) ? 0 : 1) | STEP_PUSH_STACK_BIT;
	}
};

VisualScriptNodeInstance *QNRVisualScriptCondition::create_node_instance(VisualScriptInstance *p_instance) {
	return memnew(VisualScriptNodeInstanceCondition);
}

// While

class VisualScriptNodeInstanceWhile : public VisualScriptNodeInstance {
public:
	int step(const Variant **p_inputs, Variant **, StartMode, Variant *, Variant::CallError &, String &) override {
		// The start mode doesn't matter, since the input is tested afresh on the first call and
		// after each round. True runs the body at exit 0 and comes back, and false leaves through
		// exit 1 for good. If it is false at once, the body never runs.
		return bool(*p_inputs[0]) ? 0 | STEP_PUSH_STACK_BIT : 1;
	}
};

VisualScriptNodeInstance *QNRVisualScriptWhile::create_node_instance(VisualScriptInstance *p_instance) {
	return memnew(VisualScriptNodeInstanceWhile);
}

// Iterator

class VisualScriptNodeInstanceIterator : public VisualScriptNodeInstance {
public:
	// The container and where the loop is in it.
	int get_working_memory_size() const override { return 2; }
	int step(const Variant **p_inputs, Variant **p_outputs, StartMode p_start_mode, Variant *p_working_memory, Variant::CallError &r_error,
			String &r_error_text) override {
		Variant &container = p_working_memory[0];
		Variant &state = p_working_memory[1];
		const bool is_start = p_start_mode == START_MODE_BEGIN_SEQUENCE;
		if (is_start) {
			// Later rounds use this copy, so the loop stays with its container even if the input
			// gets another value. The state is cleared so that nothing is left from an earlier
			// run.
			container = *p_inputs[0];
			state = Variant();
		}
		bool is_valid = false;
		// An array of two elements gives the first on `iter_init` and the second on `iter_next`.
		// The next call finds no more and the loop ends.
		const bool has_element = is_start ? container.iter_init(state, is_valid) : container.iter_next(state, is_valid);
		// Comes before the test for an element: a type that can't be iterated is an error, not an
		// empty container.
		if (!is_valid) {
			return fail_step(r_error, r_error_text,
					tr(is_start ? "Input type not iterable: " : "Iterator became invalid: ") +
							Variant::get_type_name(p_inputs[0]->get_type()));
		}
		if (!has_element) {
			// Also the way out for an empty container, whose body never runs. Without the bit the
			// node isn't stepped again.
			return 1;
		}
		*p_outputs[0] = container.iter_get(state, is_valid);
		// `iter_get` reports anew whether it worked, so the earlier check doesn't cover it.
		if (!is_valid) {
			return fail_step(r_error, r_error_text, tr("Iterator became invalid"));
		}
		return 0 | STEP_PUSH_STACK_BIT;
	}
};

VisualScriptNodeInstance *QNRVisualScriptIterator::create_node_instance(VisualScriptInstance *p_instance) {
	return memnew(VisualScriptNodeInstanceIterator);
}

// Sequence

class VisualScriptNodeInstanceSequence : public VisualScriptNodeInstance {
public:
	int steps;

	// Holds the number of the step that comes next.
	int get_working_memory_size() const override { return 1; }
	int step(const Variant **, Variant **p_outputs, StartMode p_start_mode, Variant *p_working_memory, Variant::CallError &,
			String &) override {
		// The slot is read only when continuing, as at the start it may hold something from
		// before.
		const int current = p_start_mode == START_MODE_BEGIN_SEQUENCE ? 0 : int(*p_working_memory);
		*p_outputs[0] = current;
		*p_working_memory = current + 1;
		// With 3 steps the calls return 0 and 1 with the bit, then 2 without it. The last exit
		// needs no return, as nothing is left to do.
		return current + 1 >= steps ? current : current | STEP_PUSH_STACK_BIT;
	}
};

VisualScriptNodeInstance *QNRVisualScriptSequence::create_node_instance(VisualScriptInstance *p_instance) {
	VisualScriptNodeInstanceSequence *instance = memnew(VisualScriptNodeInstanceSequence);
	// Nothing can follow later ones.
	instance->steps = MIN(steps, 1 << 16);
	return instance;
}

void QNRVisualScriptSequence::set_steps(int p_steps) {
	// `step` begins with exit 0 whatever the count, so there must be at least one.
	FAIL_IF(p_steps < 1);
	if (p_steps != steps) {
		steps = p_steps;
		ports_changed_notify();
	}
}

void QNRVisualScriptSequence::_bind_methods() {
	ClassDB::bind_method({ "set_steps", "steps" }, &QNRVisualScriptSequence::set_steps);
	ClassDB::bind_method({ "get_steps" }, &QNRVisualScriptSequence::get_steps);
	BIND_PROPERTY(PropertyInfo(Variant::INT, "steps", PROPERTY_HINT_RANGE, "1,64,1"), "set_steps", "get_steps");
}

// Switch

class VisualScriptNodeInstanceSwitch : public VisualScriptNodeInstance {
public:
	// Has three uses: the number of cases, the input that holds the value to compare, and the exit
	// that follows the switch.
	int case_count;

	int step(const Variant **p_inputs, Variant **, StartMode p_start_mode, Variant *, Variant::CallError &, String &) override {
		// With 3 cases, inputs 0 to 2 are the case values and input 3 is compared with them. If
		// the second case matches, exit 1 is taken with the bit, and the call after it skips the
		// search and leaves through exit 3.
		if (p_start_mode != START_MODE_CONTINUE_SEQUENCE) {
			for (int i = 0; i < case_count; ++i) {
				// The first match wins, so a later case with an equal value is never reached.
				if (*p_inputs[i] == *p_inputs[case_count]) {
					return i | STEP_PUSH_STACK_BIT;
				}
			}
		}
		// Reached after a case has run and also when none matched.
		return case_count;
	}
};

VisualScriptNodeInstance *QNRVisualScriptSwitch::create_node_instance(VisualScriptInstance *p_instance) {
	VisualScriptNodeInstanceSwitch *instance = memnew(VisualScriptNodeInstanceSwitch);
	instance->case_count = case_values.size();
	return instance;
}

PropertyInfo QNRVisualScriptSwitch::get_input_value_port_info(int p_idx) const {
	// The port after the cases is the value to compare, which may have any type.
	return p_idx >= 0 && p_idx < case_values.size() ? PropertyInfo(case_values[p_idx].type, " =") : PropertyInfo(Variant::NIL, "input");
}

QNRVisualScriptNode::MovedPort QNRVisualScriptSwitch::get_moved_port() const {
	// The compared value is always the last input, so it moves with the number of cases: from 2 to
	// 3 cases, port 2 becomes port 3. With equal counts nothing has moved.
	return previous_case_count != case_values.size() ? MovedPort{ previous_case_count, case_values.size() } : MovedPort();
}

bool QNRVisualScriptSwitch::_set(const StringName &p_name, const Variant &p_value) {
	if (p_name == "case_count") {
		const int count = p_value;
		// One port is kept free for the compared value. A count that is too high changes nothing,
		// yet the property still counts as handled.
		FAIL_IF_V(count >= MAX_PORTS, true, "A switch has at most " + itos(MAX_PORTS - 1) + " cases.");
		case_values.resize(count);
	} else if (String(p_name).begins_with("case/")) {
		const int idx = String(p_name).get_slice("/", 1).to_int();
		// A case must exist before its type can be set, so `case_count` has to come first.
		FAIL_INDEX_V(idx, case_values.size(), false);
		case_values.write[idx].type = to_variant_type(p_value);
	} else {
		return false;
	}
	ports_changed_notify();
	// Updated only after the notice, during which `get_moved_port` needs the old count beside the
	// new one. From here on it reports no move.
	previous_case_count = case_values.size();
	return true;
}

bool QNRVisualScriptSwitch::_get(const StringName &p_name, Variant &r_value) const {
	if (p_name == "case_count") {
		r_value = case_values.size();
		return true;
	}
	if (!String(p_name).begins_with("case/")) {
		return false;
	}
	const int idx = String(p_name).get_slice("/", 1).to_int();
	FAIL_INDEX_V(idx, case_values.size(), false);
	r_value = case_values[idx].type;
	return true;
}

void QNRVisualScriptSwitch::_get_property_list(List<PropertyInfo> *p_list) const {
	// First in the list, so that the cases exist before their types are restored.
	p_list->push_back(PropertyInfo(Variant::INT, "case_count", PROPERTY_HINT_RANGE, "0,128"));
	const String types = get_type_choices("Any");
	for (int i = 0; i < case_values.size(); ++i) {
		p_list->push_back(PropertyInfo(Variant::INT, "case/" + itos(i), PROPERTY_HINT_ENUM, types));
	}
}

// Type cast

class VisualScriptNodeInstanceTypeCast : public VisualScriptNodeInstance {
public:
	// Used only while `base_script` is empty. Otherwise the script alone decides.
	StringName base_type;
	String base_script;

	int step(const Variant **p_inputs, Variant **p_outputs, StartMode, Variant *, Variant::CallError &r_error,
			String &r_error_text) override {
		// The output may be what the input reads.
		const Variant instance = *p_inputs[0];
		const Object *object = instance;
		*p_outputs[0] = Variant();
		// Null is an error and not a "no". The output has been cleared by now, so no failure
		// leaves an old object in it.
		if (!object) {
			return fail_step(r_error, r_error_text, "Instance is null");
		}
		bool is_one = false;
		if (base_script.empty()) {
			// The class itself counts as well as those it inherits from.
			is_one = ClassDB::is_parent_class(object->get_class_name(), base_type);
		} else {
			Ref<Script> script(object->get_script());
			// An object can't have a script that isn't loaded.
			const Ref<Resource> cached = script.is_valid() ? ResourceCache::get(base_script) : Ref<Resource>();
			// Covers two cases: the object has no script, or the wanted one isn't loaded. Both
			// mean "no", so exit 1 is taken without an error.
			if (cached.is_null()) {
				return 1;
			}
			if (!Object::cast_to<Script>(cached.ptr())) {
				fail_step(r_error, r_error_text, "Script path is not a script: " + base_script);
				return 1;
			}
			// Goes up the chain of base scripts and compares the objects themselves, not their
			// paths. If B extends A, an object with B passes a test for A in the second round.
			for (; script.is_valid() && !is_one; script = script->get_base_script()) {
				is_one = script.ptr() == cached.ptr();
			}
		}
		if (!is_one) {
			// Exit 1 is "no" and leaves the output null. Exit 0 is "yes" and passes the object on.
			return 1;
		}
		*p_outputs[0] = instance;
		return 0;
	}
};

VisualScriptNodeInstance *QNRVisualScriptTypeCast::create_node_instance(VisualScriptInstance *p_instance) {
	VisualScriptNodeInstanceTypeCast *instance = memnew(VisualScriptNodeInstanceTypeCast);
	instance->base_type = base_type;
	instance->base_script = base_script;
	return instance;
}

PropertyInfo QNRVisualScriptTypeCast::get_output_value_port_info(int p_idx) const {
	// Names the class even when a script is set. The script is added by `estimate_output_type`.
	return PropertyInfo(Variant::OBJECT, "", PropertyHint(VISUAL_SCRIPT_HINT_CLASS), base_type);
}

String QNRVisualScriptTypeCast::get_text() const {
	return "Is " + (base_script.empty() ? String(base_type) : base_script.get_file()) + "?";
}

QNRVisualScriptNode::OutputTypeEstimate QNRVisualScriptTypeCast::estimate_output_type(
		const OutputTypeEstimate *p_inputs, int p_output) const {
	OutputTypeEstimate estimate;
	estimate.type = Variant::OBJECT;
	if (!base_script.empty()) {
		// Loads the script if need be, unlike `step`, which only looks among the resources already
		// loaded.
		estimate.script = ResourceLoader::load(base_script);
	}
	return estimate;
}

void QNRVisualScriptTypeCast::set_base_type(const StringName &p_type) {
	if (p_type != base_type) {
		base_type = p_type;
		ports_changed_notify();
	}
}

void QNRVisualScriptTypeCast::set_base_script(const String &p_path) {
	if (p_path != base_script) {
		base_script = p_path;
		ports_changed_notify();
	}
}

void QNRVisualScriptTypeCast::_bind_methods() {
	ClassDB::bind_method({ "set_base_type", "type" }, &QNRVisualScriptTypeCast::set_base_type);
	ClassDB::bind_method({ "get_base_type" }, &QNRVisualScriptTypeCast::get_base_type);
	ClassDB::bind_method({ "set_base_script", "path" }, &QNRVisualScriptTypeCast::set_base_script);
	ClassDB::bind_method({ "get_base_script" }, &QNRVisualScriptTypeCast::get_base_script);
	BIND_PROPERTY(
			PropertyInfo(Variant::STRING, "base_type", PropertyHint(VISUAL_SCRIPT_HINT_CLASS), "Object"), "set_base_type", "get_base_type");
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "base_script", PROPERTY_HINT_FILE, get_script_file_choices("*.")), "set_base_script",
			"get_base_script");
}

void register_visual_script_flow_control_nodes() {
	VisualScriptLanguage *language = VisualScriptLanguage::singleton;
	language->add_node_class<QNRVisualScriptReturn>("flow_control/return");
	// Not a class of its own but a return node that starts with its value enabled. The name passed
	// in isn't needed.
	language->add_register_func("flow_control/return_with_value", [](const String &) {
		Ref<QNRVisualScriptReturn> node;
		node.instance();
		node->set_enable_return_value(true);
		return Ref<QNRVisualScriptNode>(node);
	});
	language->add_node_class<QNRVisualScriptCondition>("flow_control/condition");
	language->add_node_class<QNRVisualScriptWhile>("flow_control/while");
	language->add_node_class<QNRVisualScriptIterator>("flow_control/iterator");
	language->add_node_class<QNRVisualScriptSequence>("flow_control/sequence");
	language->add_node_class<QNRVisualScriptSwitch>("flow_control/switch");
	language->add_node_class<QNRVisualScriptTypeCast>("flow_control/type_cast");
}
