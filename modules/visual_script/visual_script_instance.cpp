/*
 * Binds a script to one object: creates the instance, keeps its variables, answers what the engine
 * asks of it, and ends it. Creation copies the variables' defaults, then takes over the wiring
 * that the script shares among its instances or has a new one made, with one node instance per
 * step. Calls find their function in the wiring and go on to _call in the interpreter. The object
 * counts as one use and each running call as another, so release only ends the object's share. The
 * script's instance map and the list of suspended states are touched here under the language's
 * lock.
 */
#include "modules/visual_script/visual_script_instance.h"

#include "core/object/core_string_names.h"
#include "modules/visual_script/visual_script_function.h"
#include "modules/visual_script/visual_script_function_state.h"
#include "modules/visual_script/visual_script_language.h"
#include "scene/tree/node.h"

// Life.

ScriptInstance *QNRVisualScript::instance_create(Object *p_this) {
	VisualScriptInstance *instance = memnew(VisualScriptInstance);
	{
		const MutexLock lock(VisualScriptLanguage::instances_lock);
		// From here on the graph stands still, whatever its nodes call while they are asked.
		instances[p_this] = instance;
	}
	instance->_create(Ref<QNRVisualScript>(this), p_this);
	return instance;
}

void VisualScriptInstance::_create(const Ref<QNRVisualScript> &p_script, Object *p_owner) {
	script_resource = p_script;
	owner_object = p_owner;
	owner_id = p_owner->get_instance_id();
	source_path = p_script->get_path();
	if (Node *node = Object::cast_to<Node>(p_owner)) {
		static constexpr struct {
			const char *function;
			void (Node::*enable)(bool);
		} CALLBACKS[] = {
			{ "_process", &Node::set_process },
			{ "_physics_process", &Node::set_physics_process },
			{ "_input", &Node::set_process_input },
			{ "_unhandled_input", &Node::set_process_unhandled_input },
			{ "_unhandled_key_input", &Node::set_process_unhandled_key_input },
		};
		for (const auto &callback : CALLBACKS) {
			if (p_script->has_function(callback.function)) {
				(node->*callback.enable)(true);
			}
		}
	}
	for (const auto &[name, variable] : p_script->variables) {
		// Arrays and dictionaries, too: what one object puts into them is nobody else's.
		variable_values[name] = variable.default_value.duplicate(true);
	}

	{
		const MutexLock lock(VisualScriptLanguage::instances_lock);
		wiring = p_script->wiring;
		if (wiring) {
			wiring->hold();
		}
	}
	// The shared wiring only fits if every node still has the ports, memory and task kind it was
	// made for; otherwise the nodes made so far go, and a new wiring is built below.
	if (wiring && !_make_nodes(*wiring)) {
		_free_nodes();
		std::exchange(wiring, nullptr)->release();
	}
	if (!wiring) {
		VisualScriptWiring *made = VisualScriptWiring::create(p_script.ptr(), this, node_instances);
		// Two holds are in play, the instance's and the script's. If the script has got a wiring
		// meanwhile, the second is given back below and this instance keeps its own.
		made->hold();
		p_script->_forget_wiring();
		const MutexLock lock(VisualScriptLanguage::instances_lock);
		wiring = made;
		if (p_script->wiring) {
			// Another thread was as fast.
			made->release();
		} else {
			p_script->wiring = made;
		}
	}
	for (uint32_t i = 0; i < node_instances.size(); ++i) {
		const VisualScriptStep &step = wiring->steps[i];
		node_instances[i]->input_port_count = step.input_port_count;
		node_instances[i]->output_port_count = step.output_port_count;
	}
	default_table.reserve(wiring->default_inputs.size());
	for (const VisualScriptWiring::DefaultInput &input : wiring->default_inputs) {
		// Pushed in the order of default_inputs, since input slots with the default bit index this
		// table. Deep copies keep one object's changes from the others.
		default_table.push_back(wiring->steps[input.step].source_node->get_default_input_value(input.port).duplicate(true));
	}
}

// Makes one node instance per step, in the order of the steps, so that one index serves both
// lists.
bool VisualScriptInstance::_make_nodes(const VisualScriptWiring &p_wiring) {
	for (const VisualScriptStep &step : p_wiring.steps) {
		QNRVisualScriptNode *node = const_cast<QNRVisualScriptNode *>(step.source_node.ptr());
		VisualScriptNodeInstance *instance = node->create_node_instance(this);
		if (!instance) {
			return false;
		}
		// Added before the check, so that _free_nodes finds it, too, when the answer is false.
		node_instances.push_back(instance);
		// Some are scripts, which may answer as they like.
		if (MAX(instance->get_working_memory_size(), 0) != step.working_memory_size || instance->get_task_kind() != step.task_kind ||
				VisualScriptStep::get_port_count(node->get_input_value_port_count()) != step.input_port_count ||
				VisualScriptStep::get_port_count(node->get_output_value_port_count()) != step.output_port_count) {
			return false;
		}
	}
	return true;
}

void VisualScriptInstance::_free_nodes() {
	for (VisualScriptNodeInstance *instance : node_instances) {
		memdelete(instance);
	}
	node_instances.clear();
}

// The object lets go of the script: first the suspended states go, one per pass, then the script's
// map entry, and last the object's use. Running calls keep the instance until they return.
void VisualScriptInstance::release() {
	while (true) {
		// Freed without the lock: with the values goes what they hold.
		LocalVector<Variant> values;
		// Declared after the values, so it ends first and each pass frees them with the lock open.
		const MutexLock lock(VisualScriptLanguage::instances_lock);
		SelfList<VisualScriptFunctionState> *suspended = suspended_states.first();
		if (!suspended) {
			const auto *entry = script_resource->instances.find(owner_object);
			// The object may have got another instance by now, whose entry must stay.
			if (entry && entry->value() == this) {
				script_resource->instances.erase(owner_object);
			}
			break;
		}
		suspended_states.remove(suspended);
		suspended->self()->script_instance = nullptr;
		values = std::move(suspended->self()->values);
	}
	is_released = true;
	_end_use();
}

void VisualScriptInstance::_end_use() {
	// Nothing of the instance may be touched after this, as it may be freed here.
	if (--use_count == 0) {
		memdelete(this);
	}
}

VisualScriptInstance::~VisualScriptInstance() {
	_free_nodes();
	if (wiring) {
		wiring->release();
	}
}

// After release the pointer may dangle, so the object is looked up by its id, which gives null
// once it has died.
Object *VisualScriptInstance::get_owner() { return likely(!is_released) ? owner_object : ObjectDB::get_instance(owner_id); }

ScriptLanguage *VisualScriptInstance::get_language() { return VisualScriptLanguage::singleton; }

// Variables.

bool VisualScriptInstance::set(const StringName &p_name, const Variant &p_value) {
	auto *found = variable_values.find(p_name);
	if (found) {
		found->value() = p_value;
	}
	return found != nullptr;
}

bool VisualScriptInstance::get(const StringName &p_name, Variant &r_ret) const {
	const auto *found = variable_values.find(p_name);
	if (found) {
		r_ret = found->value();
	}
	return found != nullptr;
}

void VisualScriptInstance::get_property_list(List<PropertyInfo> *p_properties) const {
	for (const auto &[name, variable] : script_resource->variables) {
		if (variable.exported) {
			PropertyInfo info = variable.property_info;
			info.name = name;
			info.usage |= PROPERTY_USAGE_SCRIPT_VARIABLE;
			p_properties->push_back(info);
		}
	}
}

Variant::Type VisualScriptInstance::get_property_type(const StringName &p_name, bool *r_is_valid) const {
	const auto *found = script_resource->variables.find(p_name);
	if (r_is_valid) {
		*r_is_valid = found != nullptr;
	}
	if (!found) {
		FAIL_NOW_V(Variant::NIL);
	}
	return found->value().property_info.type;
}

// Methods.

void VisualScriptInstance::get_method_list(List<MethodInfo> *p_list) const {
	for (const auto &[name, function] : script_resource->functions) {
		if (name != QNRVisualScript::HOLDING_FUNCTION) {
			p_list->push_back(script_resource->get_method_info(name));
		}
	}
}

bool VisualScriptInstance::has_method(const StringName &p_method) const {
	return script_resource->functions.has(p_method) && p_method != QNRVisualScript::HOLDING_FUNCTION;
}

Variant VisualScriptInstance::call(const StringName &p_method, const Variant **p_args, int p_argcount, Variant::CallError &r_error) {
	const VisualScriptWiring::Function *function = wiring->find_function(p_method);
	if (!function) {
		r_error.error = Variant::CallError::CALL_ERROR_INVALID_METHOD;
		return Variant();
	}
	// The count must match exactly. With 2 arguments expected and 3 given, the error is
	// TOO_MANY_ARGUMENTS and its argument is 2, the expected count.
	if (p_argcount != function->arg_count) {
		r_error.error = p_argcount < function->arg_count ? Variant::CallError::CALL_ERROR_TOO_FEW_ARGUMENTS
														 : Variant::CallError::CALL_ERROR_TOO_MANY_ARGUMENTS;
		r_error.argument = function->arg_count;
		return Variant();
	}
	return _call(*function, p_args, nullptr, r_error);
}

void VisualScriptInstance::notification(int p_notification) {
	const VisualScriptWiring::Function *function = wiring->notification;
	// A handler with another number of arguments is passed over silently. The error needs no look
	// here: _execute has dealt with the report.
	if (function && function->arg_count == 1) {
		const Variant what = p_notification;
		const Variant *args[] = { &what };
		Variant::CallError error;
		_call(*function, args, nullptr, error);
	}
}

String VisualScriptInstance::to_string(bool *r_valid) {
	const StringName &method = CoreNames::get_singleton()->_to_string;
	// Stays false unless the method ran without an error and gave a String.
	if (r_valid) {
		*r_valid = false;
	}
	if (has_method(method)) {
		Variant::CallError error;
		const Variant text = call(method, nullptr, 0, error);
		if (error.error == Variant::CallError::CALL_OK) {
			if (text.get_type() != Variant::STRING) {
				FAIL_NOW_V(String(), "Wrong type for " + method + ", must be a String.");
			}
			if (r_valid) {
				*r_valid = true;
			}
			return text;
		}
	}
	return String();
}

RPCMode VisualScriptInstance::get_rpc_mode(const StringName &p_method) const {
	// Goes through has_method, so the holding function counts as missing and gives
	// RPC_MODE_DISABLED.
	const auto *found = has_method(p_method) ? script_resource->functions.find(p_method) : nullptr;
	const QNRVisualScriptFunction *entry = found ? found->value().get_entry() : nullptr;
	return entry ? RPCMode(entry->get_rpc_mode()) : RPC_MODE_DISABLED;
}
