#include "modules/visual_script/visual_script_language.h"

#include "core/base/thread.h"
#include "core/engine/project_settings.h"
#include "core/script/script_debugger.h"
#include "modules/visual_script/visual_script_interpreter.h"

VisualScriptLanguage *VisualScriptLanguage::singleton = nullptr;

VisualScriptLanguage::VisualScriptLanguage() {
	singleton = this;
	const char *const setting = "debug/settings/visual_script/max_call_stack";
	const int limit = global_def(setting, 1024);
	ProjectSettings::get_singleton()->set_custom_property_info(
			setting, PropertyInfo(Variant::INT, setting, PROPERTY_HINT_RANGE, "1024,4096,1,or_greater"));
	if (ScriptDebugger::get_singleton()) {
		call_level_limit = MAX(limit, 0);
	}
}

VisualScriptLanguage::~VisualScriptLanguage() { singleton = nullptr; }

void VisualScriptLanguage::add_register_func(const String &p_name, NodeCreationFunction p_func) {
	FAIL_IF(register_funcs.has(p_name));
	register_funcs[p_name] = p_func;
}

Ref<QNRVisualScriptNode> VisualScriptLanguage::create_node(const String &p_name) const {
	const auto *kind = register_funcs.find(p_name);
	for (int end = p_name.length(); !kind && end > 0; --end) {
		kind = p_name[end - 1] == '/' ? register_funcs.find(p_name.substr(0, end)) : nullptr;
	}
	return kind ? kind->get()(p_name) : Ref<QNRVisualScriptNode>();
}

Ref<Script> VisualScriptLanguage::get_template(const String &p_class_name, const String &p_base_class_name) const {
	Ref<QNRVisualScript> script;
	script.instance();
	script->set_instance_base_type(p_base_class_name);
	return script;
}

void VisualScriptLanguage::make_template(const String &p_class_name, const String &p_base_class_name, Ref<Script> &p_script) {
	if (QNRVisualScript *script = Object::cast_to<QNRVisualScript>(p_script.ptr())) {
		script->set_instance_base_type(p_base_class_name);
	}
}

Script *VisualScriptLanguage::create_script() const { return memnew(QNRVisualScript); }

// What runs.

static ScriptDebugger *get_debugger_here() { return Thread::is_main_thread() ? ScriptDebugger::get_singleton() : nullptr; }

static void follow_depth(ScriptDebugger *p_debugger, int p_change) {
	if (p_debugger->get_lines_left() > 0 && p_debugger->get_depth() >= 0) {
		p_debugger->set_depth(p_debugger->get_depth() + p_change);
	}
}

void VisualScriptLanguage::debug_push_call_level(const VisualScriptFrame *p_frame) {
	ScriptDebugger *debugger = get_debugger_here();
	if (!debugger) {
		return;
	}
	follow_depth(debugger, 1);
	if (call_stack.size() < call_level_limit) {
		call_stack.push_back(p_frame);
		return;
	}
	++unrecorded_levels;
	debugger_error_text = "Stack Overflow (Stack Size: " + itos(call_level_limit) + ")";
	debugger->debug(this);
}

void VisualScriptLanguage::debug_pop_call_level() {
	ScriptDebugger *debugger = get_debugger_here();
	if (!debugger) {
		return;
	}
	follow_depth(debugger, -1);
	if (unrecorded_levels > 0) {
		--unrecorded_levels;
	} else if (!call_stack.empty()) {
		call_stack.resize(call_stack.size() - 1);
	} else {
		debugger_error_text = "Stack Underflow (Engine Bug)";
		debugger->debug(this);
	}
}

bool VisualScriptLanguage::debug_break_execution(const String &p_error, bool p_allow_continue) {
	ScriptDebugger *debugger = get_debugger_here();
	if (!debugger) {
		return false;
	}
	pending_error_node = -1;
	pending_error_path = "";
	debugger_error_text = p_error;
	debugger->debug(this, p_allow_continue, !p_allow_continue);
	return true;
}

bool VisualScriptLanguage::debug_break_parse_error(const String &p_file, int p_node, const String &p_error) {
	ScriptDebugger *debugger = get_debugger_here();
	if (!debugger) {
		return false;
	}
	pending_error_node = p_node;
	pending_error_path = p_file;
	debugger_error_text = p_error;
	debugger->debug(this, false, true);
	// Who stops the game later wants to see where it is then.
	pending_error_node = -1;
	return true;
}

// What the debugger shows. Level 0 is the innermost call.

const VisualScriptFrame *VisualScriptLanguage::_get_level(int p_level) const {
	const int _debug_call_stack_pos = call_stack.size();
	FAIL_INDEX_V(p_level, _debug_call_stack_pos, nullptr);
	return call_stack[_debug_call_stack_pos - p_level - 1];
}

int VisualScriptLanguage::debug_get_stack_level_line(int p_level) const {
	if (pending_error_node >= 0) {
		return pending_error_node;
	}
	const VisualScriptFrame *frame = _get_level(p_level);
	return frame ? frame->step->node_id : -1;
}

String VisualScriptLanguage::debug_get_stack_level_function(int p_level) const {
	const VisualScriptFrame *frame = pending_error_node < 0 ? _get_level(p_level) : nullptr;
	return frame ? String(frame->function->name) : String();
}

String VisualScriptLanguage::debug_get_stack_level_source(int p_level) const {
	if (pending_error_node >= 0) {
		return pending_error_path;
	}
	const VisualScriptFrame *frame = _get_level(p_level);
	return frame ? frame->instance->script_resource->get_path() : String();
}

void VisualScriptLanguage::debug_get_stack_level_locals(
		int p_level, List<String> *p_locals, List<Variant> *p_values, int p_max_subitems, int p_max_depth) {
	const VisualScriptFrame *frame = pending_error_node < 0 ? _get_level(p_level) : nullptr;
	if (!frame) {
		return;
	}
	const auto add = [&](const String &p_name, const Variant &p_value) {
		p_locals->push_back(p_name);
		p_values->push_back(p_value);
	};
	const VisualScriptStep &step = *frame->step;
	const QNRVisualScriptNode *node = step.source_node.ptr();
	add("node_name", node->get_text());
	for (int i = 0; i < step.input_port_count; ++i) {
		const String name = node->get_input_value_port_info(i).name;
		const int slot = step.input_slots[i];
		add("input/" + (name.empty() ? "in_" + itos(i) : name),
				(slot & VisualScriptStep::INPUT_FROM_DEFAULT_BIT)
						? frame->instance->default_table[slot & VisualScriptStep::INPUT_INDEX_MASK]
						: frame->values[slot]);
	}
	for (int i = 0; i < step.output_port_count; ++i) {
		const String name = node->get_output_value_port_info(i).name;
		add("output/" + (name.empty() ? "out_" + itos(i) : name), frame->values[step.output_slots[i]]);
	}
	for (int i = 0; i < step.working_memory_size; ++i) {
		add("working_mem/mem_" + itos(i), frame->values[step.working_memory_index + i]);
	}
}

void VisualScriptLanguage::debug_get_stack_level_members(
		int p_level, List<String> *p_members, List<Variant> *p_values, int p_max_subitems, int p_max_depth) {
	const VisualScriptFrame *frame = pending_error_node < 0 ? _get_level(p_level) : nullptr;
	if (!frame) {
		return;
	}
	List<StringName> names;
	frame->instance->script_resource->collect_variable_names(&names);
	for (const StringName &name : names) {
		if (const auto *found = frame->instance->variable_values.find(name)) {
			p_members->push_back("variables/" + name);
			p_values->push_back(found->value());
		}
	}
}
