/*
 * Runs the node that calls a method, and works out its ports and editor properties. At run time
 * step finds the target for the call mode, then _call_object or _call_value makes the call or
 * sends it over the network and fills the outputs. While editing, the ports come from the engine's
 * method binding, from Variant's tables for basic types, or from argument_cache for methods known
 * only to scripts. The setters refresh that cache before they announce changed ports.
 * create_node_instance copies the settings, so later changes to the node do not reach an instance
 * that exists already.
 */
#include "modules/visual_script/nodes/function_call.h"

#include "core/engine/engine.h"
#include "modules/visual_script/visual_script_language.h"
#include "scene/tree/node.h"

// Inputs come in a fixed order: the object or value to call on, if the mode has one, then the peer
// id, if the RPC mode has one, then the arguments. The methods below step over the front ones by
// moving the pointer, so this order must match get_input_value_port_info.
class VisualScriptNodeInstanceFunctionCall : public VisualScriptNodeInstance {
	// Expects the peer id, if any, at the front of p_inputs. A target that is not a Node is passed
	// over without an error, since rpcp belongs to Node.
	void _send(Object *p_target, const Variant **p_inputs, int p_count) const {
		Node *node = Object::cast_to<Node>(p_target);
		if (!node) {
			return;
		}
		// Relies on the enum order: both modes with a peer id come after RPC_UNRELIABLE, which
		// _has_peer_input counts on too. The count is checked because the first input is read
		// next.
		const bool is_to_one = rpc_call_mode > QNRVisualScriptFunctionCall::RPC_UNRELIABLE && p_count > 0;
		const bool is_unreliable = rpc_call_mode == QNRVisualScriptFunctionCall::RPC_UNRELIABLE ||
				rpc_call_mode == QNRVisualScriptFunctionCall::RPC_UNRELIABLE_TO_ID;
		// The bool serves as an offset of 0 or 1. With inputs (7, "a") and a mode with a peer id,
		// the call goes to peer 7 with one argument, "a"; in the other modes the peer is 0 and
		// both inputs are arguments.
		node->rpcp(is_to_one ? int(*p_inputs[0]) : 0, is_unreliable, function, p_inputs + is_to_one, p_count - is_to_one);
	}

	void _call_object(
			Object *p_target, const Variant **p_inputs, Variant **p_outputs, Variant::CallError &r_error, String &r_error_text) const {
		// Sending yields no result, so this path leaves the outputs and r_error as they were.
		if (rpc_call_mode != QNRVisualScriptFunctionCall::RPC_DISABLED) {
			_send(p_target, p_inputs, get_input_port_count());
			return;
		}
		// Arguments without an input are simply not passed, which leaves them to the method's own
		// defaults. A method with three arguments and use_default_args at 1 is called with two.
		Variant result = p_target->call(function, p_inputs, get_input_port_count(), r_error);
		if (unlikely(r_error.error != Variant::CallError::CALL_OK)) {
			r_error_text = "On call to '" + function + "':";
		}
		// A method without a return value has no output here, so the count must be checked before
		// output 0 is touched.
		if (get_output_port_count() > 0) {
			*p_outputs[0] = std::move(result);
		}
	}

	void _call_value(const Variant **p_inputs, Variant **p_outputs, Variant::CallError &r_error, String &r_error_text) const {
		const bool is_instance = call_mode == QNRVisualScriptFunctionCall::CALL_MODE_INSTANCE;
		// The inputs are const, and a method may change the value it is called on, so the call
		// works on a copy.
		Variant value = *p_inputs[0];
		if (rpc_call_mode != QNRVisualScriptFunctionCall::RPC_DISABLED) {
			_send(value, p_inputs + 1, get_input_port_count() - 1);
		} else {
			Variant result = value.call(function, p_inputs + 1, get_input_port_count() - 1, r_error);
			if (unlikely(r_error.error != Variant::CallError::CALL_OK)) {
				r_error_text = "On call to '" + function + "' in base '" + Variant::get_type_name(value.get_type()) + "':";
			}
			// In instance mode output 0 is taken by the instance, so the result goes to output 1
			// and needs a count above 1. For a basic type it goes to output 0 and a count of 1 is
			// enough.
			if (get_output_port_count() > is_instance) {
				*p_outputs[is_instance] = std::move(result);
			}
		}
		// Done last, because the call and its error text still need the value, and so that changes
		// made by the call are passed on. It happens after an RPC as well.
		if (is_instance) {
			*p_outputs[0] = std::move(value);
		}
	}

public:
	// The pointers, enums and the flag have no defaults; create_node_instance must fill them in
	// before the first step.
	VisualScriptInstance *script_instance;
	QNRVisualScriptFunctionCall::CallMode call_mode;
	QNRVisualScriptFunctionCall::RPCCallMode rpc_call_mode;
	bool validate;
	StringName function;
	NodePath node_path;
	String singleton;
	// Null when there is none yet. They stay for good.
	Object *singleton_object;

	int step(const Variant **p_inputs, Variant **p_outputs, StartMode, Variant *, Variant::CallError &r_error,
			String &r_error_text) override {
		// Stays null in the two modes that work on an input value, as _call_value finishes the job
		// for them. The early returns below skip the reset at the end, so a missing target is
		// handled the same with validate on or off.
		Object *target = nullptr;
		switch (call_mode) {
			case QNRVisualScriptFunctionCall::CALL_MODE_SELF:
				target = script_instance->get_owner();
				if (!target) {
					r_error.error = Variant::CallError::CALL_ERROR_INSTANCE_IS_NULL;
					return 0;
				}
				break;
			case QNRVisualScriptFunctionCall::CALL_MODE_NODE_PATH:
				target = find_node(script_instance, node_path, r_error, r_error_text);
				if (!target) {
					return 0;
				}
				break;
			case QNRVisualScriptFunctionCall::CALL_MODE_SINGLETON:
				// A singleton that was registered after this instance was made is picked up here.
				// The lookup is repeated on each step until it succeeds, and then the pointer is
				// kept.
				if (!singleton_object) {
					singleton_object = Engine::get_singleton()->get_singleton_object(singleton);
				}
				target = singleton_object;
				if (!target) {
					return fail_step(r_error, r_error_text, "Invalid singleton name: '" + singleton + "'");
				}
				break;
			case QNRVisualScriptFunctionCall::CALL_MODE_INSTANCE:
			case QNRVisualScriptFunctionCall::CALL_MODE_BASIC_TYPE: _call_value(p_inputs, p_outputs, r_error, r_error_text); break;
		}
		if (target) {
			_call_object(target, p_inputs, p_outputs, r_error, r_error_text);
		}
		// Turns a failed call into a successful step, so the function goes on. The error text is
		// cleared with the code so that no stale message is left behind.
		if (!validate) {
			r_error.error = Variant::CallError::CALL_OK;
			r_error_text = String();
		}
		return 0;
	}
};

VisualScriptNodeInstance *QNRVisualScriptFunctionCall::create_node_instance(VisualScriptInstance *p_instance) {
	VisualScriptNodeInstanceFunctionCall *instance = memnew(VisualScriptNodeInstanceFunctionCall);
	instance->script_instance = p_instance;
	instance->call_mode = get_call_mode();
	instance->rpc_call_mode = rpc_call_mode;
	instance->validate = validate;
	instance->function = function;
	instance->node_path = base_path;
	instance->singleton = singleton;
	// This runs in every call mode, so a name that is not registered is no error here. It gives
	// null, and step tries again if the mode needs it.
	instance->singleton_object =
			Engine::get_singleton()->has_singleton(singleton) ? Engine::get_singleton()->get_singleton_object(singleton) : nullptr;
	return instance;
}

// Ports

bool QNRVisualScriptFunctionCall::_is_pure() const {
	// Decides whether the node has sequence ports at all. A const method called on the script's
	// own object has none, while the same method in instance mode keeps them. For basic types
	// Variant is asked, since their methods have no MethodBind.
	return ((argument_cache.flags & METHOD_FLAG_CONST) && call_mode != CALL_MODE_INSTANCE) ||
			(call_mode == CALL_MODE_BASIC_TYPE && Variant::is_method_const(basic_type, function));
}

int QNRVisualScriptFunctionCall::get_input_value_port_count() const {
	const int other_inputs = int(_has_target_input()) + int(_has_peer_input());
	if (call_mode == CALL_MODE_BASIC_TYPE) {
		return other_inputs + Variant::get_method_argument_types(basic_type, function).size();
	}
	// A method bound in the engine wins over the cache, which is the fallback for methods that
	// just a script knows.
	const MethodBind *method = _get_method();
	const int count = method ? method->get_argument_count() : argument_cache.args.size();
	// use_default_args can be larger than the present method allows, so it is clamped. With 3
	// arguments and a setting of 5, all 3 are left out and the count does not fall below
	// other_inputs.
	return other_inputs + count - CLAMP(use_default_args, 0, count);
}

PropertyInfo QNRVisualScriptFunctionCall::get_input_value_port_info(int p_idx) const {
	int idx = p_idx;
	// Each test uses up one index only if its port exists. With both a target and a peer id, index
	// 0 is the target, index 1 reaches the next test as 0 and is the peer id, and index 2 ends up
	// as argument 0.
	if (_has_target_input() && idx-- == 0) {
		return _get_target_port_info();
	}
	if (_has_peer_input() && idx-- == 0) {
		return PropertyInfo(Variant::INT, "peer_id");
	}
	if (call_mode == CALL_MODE_BASIC_TYPE) {
		const Vector<Variant::Type> types = Variant::get_method_argument_types(basic_type, function);
		const Vector<StringName> names = Variant::get_method_argument_names(basic_type, function);
		// Types and names are separate lists, so the index is checked against both; outside of
		// them an empty PropertyInfo is returned.
		return idx >= 0 && idx < types.size() && idx < names.size() ? PropertyInfo(types[idx], names[idx]) : PropertyInfo();
	}
	if (const MethodBind *method = _get_method()) {
		return idx >= 0 && idx < method->get_argument_count() ? method->get_argument_info(idx) : PropertyInfo();
	}
	return idx >= 0 && idx < argument_cache.args.size() ? argument_cache.args[idx] : PropertyInfo();
}

int QNRVisualScriptFunctionCall::get_output_value_port_count() const {
	if (call_mode == CALL_MODE_BASIC_TYPE) {
		bool has_return = false;
		Variant::get_method_return_type(basic_type, function, &has_return);
		return has_return ? 1 : 0;
	}
	const MethodBind *method = _get_method();
	// Without a MethodBind it is not known whether the method returns something, so an output is
	// provided. In instance mode such a method has two: the instance and the result.
	return int(!method || method->has_return()) + int(call_mode == CALL_MODE_INSTANCE);
}

PropertyInfo QNRVisualScriptFunctionCall::get_output_value_port_info(int p_idx) const {
	if (call_mode == CALL_MODE_BASIC_TYPE) {
		return PropertyInfo(Variant::get_method_return_type(basic_type, function), "");
	}
	if (call_mode == CALL_MODE_INSTANCE && p_idx == 0) {
		return _get_pass_port_info();
	}
	// A copy, so that renaming the port leaves the cache alone. The name "return" sets it apart
	// from the passed instance, which exists in instance mode only.
	PropertyInfo info = argument_cache.return_value;
	info.name = call_mode == CALL_MODE_INSTANCE ? "return" : "";
	return info;
}

String QNRVisualScriptFunctionCall::get_caption() const {
	const String call = String(function) + "()";
	switch (call_mode) {
		case CALL_MODE_SELF: return "  " + call;
		case CALL_MODE_SINGLETON: return String(singleton) + ":" + call;
		case CALL_MODE_BASIC_TYPE: return Variant::get_type_name(basic_type) + "." + call;
		case CALL_MODE_NODE_PATH: return " [" + String(base_path.simplified()) + "]." + call;
		default: return "  " + String(base_type) + "." + call;
	}
}

// Settings

void QNRVisualScriptFunctionCall::update_argument_cache() {
	// If neither an engine method nor a script method is found, the cache and use_default_args
	// stay as they were. Ports thus survive while a script cannot be asked.
	StringName type;
	Ref<Script> script;
	if (call_mode == CALL_MODE_SELF) {
		script = get_visual_script();
		if (script.is_valid()) {
			// In self mode base_type is not a free choice: it is overwritten with the base of the
			// script that holds this node.
			type = base_type = script->get_instance_base_type();
		}
	} else if (call_mode == CALL_MODE_INSTANCE) {
		type = base_type;
		// A script that is not loaded yet is not loaded for this; the cache that is already there
		// goes on describing the method.
		if (!base_script.empty() && !ResourceCache::has(base_script)) {
			return;
		}
		script = _get_loaded_base_script();
	} else if (call_mode == CALL_MODE_SINGLETON) {
		if (const Object *object = Engine::get_singleton()->get_singleton_object(singleton)) {
			type = object->get_class_name();
			script = Ref<Script>(object->get_script());
		}
	}
	// The engine's method is looked up first, so it takes precedence over a script method of the
	// same name.
	if (const MethodBind *method = type != StringName() ? ClassDB::get_method(type, function) : nullptr) {
		// Leaves out every argument that has a default, replacing an amount set earlier. A method
		// with 4 arguments, 1 of them with a default, starts with 3 argument inputs.
		use_default_args = method->get_default_argument_count();
		// Starts from an empty record, as the loop appends and would otherwise add to the
		// arguments of the previous method.
		argument_cache = MethodInfo();
		for (int i = 0; i < method->get_argument_count(); ++i) {
			argument_cache.args.push_back(method->get_argument_info(i));
		}
		// _is_pure reads this flag, so without it a const engine method would get sequence ports.
		if (method->is_const()) {
			argument_cache.flags |= METHOD_FLAG_CONST;
		}
		argument_cache.return_value = method->get_return_info();
	} else if (script.is_valid() && script->has_method(function)) {
		argument_cache = script->get_method_info(function);
		use_default_args = argument_cache.default_args.size();
	}
}

void QNRVisualScriptFunctionCall::_set_argument_cache(const Dictionary &p_cache) {
	argument_cache = MethodInfo::from_dict(p_cache);
	forget_wiring();
}

void QNRVisualScriptFunctionCall::set_singleton(const StringName &p_singleton) {
	if (p_singleton == singleton) {
		return;
	}
	singleton = p_singleton;
	// Keeps the class name as well, so that the method list can still be offered by class when the
	// singleton is absent.
	if (const Object *object = Engine::get_singleton()->get_singleton_object(singleton)) {
		base_type = object->get_class_name();
	}
	ports_changed_notify();
}

void QNRVisualScriptFunctionCall::set_function(const StringName &p_function) {
	if (p_function == function) {
		return;
	}
	function = p_function;
	if (call_mode == CALL_MODE_BASIC_TYPE) {
		use_default_args = Variant::get_method_default_arguments(basic_type, function).size();
	} else {
		update_argument_cache();
	}
	// Comes after the cache and the default amount are updated, because the port counts are
	// computed from them.
	ports_changed_notify();
}

void QNRVisualScriptFunctionCall::validate_property_info(PropertyInfo &r_property) const {
	VisualScriptTargetNode::validate_property_info(r_property);
	if (r_property.name == "singleton") {
		if (call_mode != CALL_MODE_SINGLETON) {
			// A usage of 0 removes the property altogether in the other modes, whereas
			// PROPERTY_USAGE_NOEDITOR would still store it.
			r_property.usage = 0;
			return;
		}
		List<Engine::Singleton> singletons;
		Engine::get_singleton()->get_singletons(&singletons);
		r_property.hint = PROPERTY_HINT_ENUM;
		r_property.hint_string = String();
		for (const Engine::Singleton &entry : singletons) {
			r_property.hint_string += (r_property.hint_string.empty() ? "" : ",") + String(entry.name);
		}
	} else if (r_property.name == "function") {
		_offer_members(r_property, VISUAL_SCRIPT_HINT_METHOD_OF_TYPE);
		// Replaces the hint that _offer_members has just set. A singleton that exists is named by
		// its instance id, so its actual methods can be listed; otherwise base_type has to do.
		if (call_mode == CALL_MODE_SINGLETON) {
			const Object *object = Engine::get_singleton()->get_singleton_object(singleton);
			r_property.hint = PropertyHint(object ? VISUAL_SCRIPT_HINT_METHOD_OF_INSTANCE : VISUAL_SCRIPT_HINT_METHOD_OF_CLASS);
			r_property.hint_string = object ? itos(object->get_instance_id()) : String(base_type);
		}
	} else if (r_property.name == "use_default_args") {
		int count = 0;
		if (call_mode == CALL_MODE_BASIC_TYPE) {
			count = Variant::get_method_default_arguments(basic_type, function).size();
		} else if (const MethodBind *method = _get_method()) {
			count = method->get_default_argument_count();
		}
		// The upper limit is the number of defaults: a method with two gives "0,2,1", the last
		// number being the step.
		r_property.hint = PROPERTY_HINT_RANGE;
		r_property.hint_string = "0," + itos(count) + ",1";
		if (count == 0) {
			// Defaults of a script's method are known only while the script is loaded.
			r_property.usage = use_default_args == 0 ? 0 : PROPERTY_USAGE_NOEDITOR;
		}
	} else if (r_property.name == "rpc_call_mode" && call_mode == CALL_MODE_BASIC_TYPE) {
		r_property.usage = 0;
	}
}

void QNRVisualScriptFunctionCall::_bind_methods() {
	using Call = QNRVisualScriptFunctionCall;
	_bind_bases<Call>();
	ClassDB::bind_method({ "set_singleton", "singleton" }, &Call::set_singleton);
	ClassDB::bind_method({ "get_singleton" }, &Call::get_singleton);
	ClassDB::bind_method({ "set_function", "function" }, &Call::set_function);
	ClassDB::bind_method({ "get_function" }, &Call::get_function);
	_bind_mode_and_path<Call>();
	ClassDB::bind_method({ "set_use_default_args", "amount" }, &Call::set_use_default_args);
	ClassDB::bind_method({ "get_use_default_args" }, &Call::get_use_default_args);
	ClassDB::bind_method({ "_set_argument_cache", "argument_cache" }, &Call::_set_argument_cache);
	ClassDB::bind_method({ "_get_argument_cache" }, &Call::_get_argument_cache);
	ClassDB::bind_method({ "set_rpc_call_mode", "mode" }, &Call::set_rpc_call_mode);
	ClassDB::bind_method({ "get_rpc_call_mode" }, &Call::get_rpc_call_mode);
	ClassDB::bind_method({ "set_validate", "enable" }, &Call::set_validate);
	ClassDB::bind_method({ "get_validate" }, &Call::get_validate);
	bind_unknown_flag<Call>();

	// The names are matched to CallMode by position, so both lists must keep the same order:
	// "Basic Type" is fourth and stands for CALL_MODE_BASIC_TYPE, which is 3.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "call_mode", PROPERTY_HINT_ENUM, "Self,Node Path,Instance,Basic Type,Singleton"),
			"set_call_mode", "get_call_mode");
	BIND_PROPERTY(
			PropertyInfo(Variant::STRING, "base_type", PropertyHint(VISUAL_SCRIPT_HINT_CLASS), "Object"), "set_base_type", "get_base_type");
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "base_script", PROPERTY_HINT_FILE, get_script_file_choices("*.")), "set_base_script",
			"get_base_script");
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "singleton"), "set_singleton", "get_singleton");
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "basic_type", PROPERTY_HINT_ENUM, get_type_choices("Nil")), "set_basic_type", "get_basic_type");
	BIND_PROPERTY(
			PropertyInfo(Variant::NODE_PATH, "node_path", PropertyHint(VISUAL_SCRIPT_HINT_NODE_PATH)), "set_base_path", "get_base_path");
	// Stored but not shown in the editor, so the ports of a script's method can be restored before
	// that script is loaded.
	BIND_PROPERTY(PropertyInfo(Variant::DICTIONARY, "argument_cache", PROPERTY_HINT_NONE, "",
						  PROPERTY_USAGE_NOEDITOR | PROPERTY_USAGE_ENGINE_INTERNAL),
			"_set_argument_cache", "_get_argument_cache");
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "function"), "set_function", "get_function");
	// Bound after "function" because set_function overwrites the amount. Set in the opposite
	// order, a chosen amount would be lost to the method's number of defaults.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "use_default_args"), "set_use_default_args", "get_use_default_args");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "validate"), "set_validate", "get_validate");
	// Also matched by position, here to RPCCallMode: "ReliableToID" is index 3, as is
	// RPC_RELIABLE_TO_ID.
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "rpc_call_mode", PROPERTY_HINT_ENUM, "Disabled,Reliable,Unreliable,ReliableToID,UnreliableToID"),
			"set_rpc_call_mode", "get_rpc_call_mode");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "hvk_unknown", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR), "hvk_set_unknown",
			"hvk_get_unknown");

	BIND_ENUM_CONSTANT(CALL_MODE_SELF);
	BIND_ENUM_CONSTANT(CALL_MODE_NODE_PATH);
	BIND_ENUM_CONSTANT(CALL_MODE_INSTANCE);
	BIND_ENUM_CONSTANT(CALL_MODE_BASIC_TYPE);
	BIND_ENUM_CONSTANT(CALL_MODE_SINGLETON);
	BIND_ENUM_CONSTANT(RPC_DISABLED);
	BIND_ENUM_CONSTANT(RPC_RELIABLE);
	BIND_ENUM_CONSTANT(RPC_UNRELIABLE);
	BIND_ENUM_CONSTANT(RPC_RELIABLE_TO_ID);
	BIND_ENUM_CONSTANT(RPC_UNRELIABLE_TO_ID);
}

// Kinds by name

// "functions/by_type/Vector2/length"
static Ref<QNRVisualScriptNode> create_basic_type_call_node(const String &p_kind) {
	const Vector<String> path = p_kind.split("/");
	// The example above splits into four parts, with the type at index 2 and the method at index
	// 3. A shorter name gives a null reference.
	FAIL_IF_V(path.size() < 4, Ref<QNRVisualScriptNode>());
	int type = 0;
	// Searches the types by name; reaching VARIANT_MAX means that no type is called so.
	while (type < Variant::VARIANT_MAX && Variant::get_type_name(Variant::Type(type)) != path[2]) {
		++type;
	}
	FAIL_IF_V(type == Variant::VARIANT_MAX, Ref<QNRVisualScriptNode>());
	Ref<QNRVisualScriptFunctionCall> node;
	node.instance();
	// The mode and type must be set before the function, since set_function reads both to find the
	// number of default arguments.
	node->set_call_mode(QNRVisualScriptFunctionCall::CALL_MODE_BASIC_TYPE);
	node->set_basic_type(Variant::Type(type));
	node->set_function(path[3]);
	return node;
}

// Needs VisualScriptLanguage::singleton to exist. The general node is registered as a class, the
// typed ones through a function that gets the full name and builds the node from it.
void register_function_call_nodes() {
	VisualScriptLanguage::singleton->add_node_class<QNRVisualScriptFunctionCall>("functions/call");
	// One for each method of each type.
	VisualScriptLanguage::singleton->add_register_func("functions/by_type/", create_basic_type_call_node);
}
