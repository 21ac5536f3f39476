#include "modules/zbscript/zbscript_instance.h"

#include "core/object/class_db.h"
#include "core/object/core_string_names.h"
#include "core/object/object_guard.h"
#include "modules/zbscript/runtime/zbscript_interpreter.h"
#include "modules/zbscript/zbscript_language.h"
#include "scene/tree/node.h"

#include <optional>

namespace {

// What an instance needs to know before it goes on after a call of its script: the object may have gone, or have got another script.
class Presence : ObjectGuard {
	Object *const _owner;
	const ScriptInstance *const _instance;

public:
	explicit Presence(Object *p_owner) : ObjectGuard(p_owner), _owner(p_owner), _instance(p_owner->get_script_instance()) {}
	explicit operator bool() const { return get() && _owner->get_script_instance() == _instance; }
};

}

ZBScriptInstance::~ZBScriptInstance() {
	const bool is_running = main_thread_entries > 0 || other_thread_entries > 0;
	if (is_running || has_suspended) {
		ZBScriptFunctionState::EndedCalls ended;
		const MutexLock lock(ZBScriptLanguage::lock);
		if (is_running) {
			// The instance goes while its own methods run, which may still look at the members.
			ZBScriptInterpreter::forget_instance(this);
			ZBScriptLanguage::get_singleton()->retired_members.push_back(std::move(members));
		}
		ended.take(suspended_function_states);
	}
	const MutexLock lock(script->instances_lock);
	script_entry.remove_from_list();
}

ZBScriptFunction *ZBScriptInstance::_find_function(const StringName &p_name) const {
	for (const QNRScript *sptr = script.ptr(); sptr; sptr = sptr->base_ptr) {
		if (const auto *found = sptr->functions.find(p_name)) {
			return found->value();
		}
	}
	return nullptr;
}

// Properties.

bool ZBScriptInstance::set(const StringName &p_name, const Variant &p_value) {
	const Variant *args[] = { &p_value, nullptr };
	Variant::CallError error;
	if (const auto *found = script->member_indices.find(p_name)) {
		const QNRScript::MemberInfo &member = found->value();
		if (!member.setter.empty()) {
			call(member.setter, args, 1, error);
			return true;
		}
		if (member.data_type.accepts(p_value)) {
			members.write[member.index] = p_value;
			return true;
		}
		const Variant converted = Variant::construct(member.data_type.builtin_type, args, 1, error);
		if (error.error != Variant::CallError::CALL_OK) {
			return false;
		}
		members.write[member.index] = converted;
		return true;
	}
	const StringName &_set = ZBScriptLanguage::get_singleton()->strings._set;
	for (const QNRScript *sptr = script.ptr(); sptr; sptr = sptr->base_ptr) {
		if (const auto *found = sptr->functions.find(_set)) {
			const Presence presence(owner);
			const Variant name = p_name;
			args[0] = &name;
			args[1] = &p_value;
			const Variant handled = found->value()->call(this, args, 2, error);
			if (!presence || (error.error == Variant::CallError::CALL_OK && handled.get_type() == Variant::BOOL && handled)) {
				return true;
			}
		}
	}
	return false;
}

bool ZBScriptInstance::get(const StringName &p_name, Variant &r_ret) const {
	ZBScriptInstance *self = const_cast<ZBScriptInstance *>(this);
	Variant::CallError error;
	if (const auto *found = script->member_indices.find(p_name)) {
		const QNRScript::MemberInfo &member = found->value();
		if (!member.getter.empty()) {
			const Variant value = self->call(member.getter, nullptr, 0, error);
			if (error.error == Variant::CallError::CALL_OK) {
				r_ret = value;
				return true;
			}
		}
		r_ret = members[member.index];
		return true;
	}
	for (const QNRScript *sptr = script.ptr(); sptr; sptr = sptr->base_ptr) {
		if (const auto *constant = sptr->constants.find(p_name)) {
			r_ret = constant->value();
			return true;
		}
	}
	const StringName &_get = ZBScriptLanguage::get_singleton()->strings._get;
	for (const QNRScript *sptr = script.ptr(); sptr; sptr = sptr->base_ptr) {
		if (const auto *found = sptr->functions.find(_get)) {
			const Presence presence(owner);
			const Variant name = p_name;
			const Variant *args[] = { &name };
			const Variant value = found->value()->call(self, args, 1, error);
			if (!presence || (error.error == Variant::CallError::CALL_OK && value.get_type() != Variant::NIL)) {
				r_ret = value;
				return true;
			}
		}
	}
	return false;
}

Variant::Type ZBScriptInstance::get_property_type(const StringName &p_name, bool *r_is_valid) const {
	for (const QNRScript *sptr = script.ptr(); sptr; sptr = sptr->base_ptr) {
		if (const auto *property = sptr->member_properties.find(p_name)) {
			if (r_is_valid) {
				*r_is_valid = true;
			}
			return property->value().type;
		}
	}
	if (r_is_valid) {
		*r_is_valid = false;
	}
	return Variant::NIL;
}

// The declared members come first, then what the functions add, the derived class's before its base's.
void ZBScriptInstance::get_property_list(List<PropertyInfo> *p_properties) const {
	List<PropertyInfo> added;
	const StringName &_get_property_list = ZBScriptLanguage::get_singleton()->strings._get_property_list;
	for (const QNRScript *sptr = script.ptr(); sptr; sptr = sptr->base_ptr) {
		const auto *found = sptr->functions.find(_get_property_list);
		if (!found) {
			continue;
		}
		const Presence presence(owner);
		Variant::CallError error;
		const Variant ret = found->value()->call(const_cast<ZBScriptInstance *>(this), nullptr, 0, error);
		if (!presence) {
			return;
		}
		if (error.error != Variant::CallError::CALL_OK || ZBScriptInterpreter::is_ending()) {
			continue;
		}
		FAIL_IF(ret.get_type() != Variant::ARRAY, "Wrong type for _get_property_list, must be an array of dictionaries.");
		for (const Variant &element : ret.operator Array()) {
			const Dictionary d = element;
			PropertyInfo pinfo;
			CONTINUE_IF(!d.has("name"));
			CONTINUE_IF(!d.has("type"));
			pinfo.type = Variant::Type(int(d.get_valid("type")));
			CONTINUE_IF(pinfo.type < 0 || pinfo.type >= Variant::VARIANT_MAX);
			pinfo.name = d.get_valid("name");
			CONTINUE_IF(pinfo.name == "");
			if (d.has("hint")) {
				pinfo.hint = PropertyHint(int(d.get_valid("hint")));
			}
			if (d.has("hint_string")) {
				pinfo.hint_string = d.get_valid("hint_string");
			}
			if (d.has("usage")) {
				pinfo.usage = d.get_valid("usage");
			}
			added.push_back(pinfo);
		}
	}
	script->get_script_property_list(p_properties);
	for (const PropertyInfo &property : added) {
		p_properties->push_back(property);
	}
}

// Methods.

void ZBScriptInstance::get_method_list(List<MethodInfo> *p_list) const {
	for (const QNRScript *sptr = script.ptr(); sptr; sptr = sptr->base_ptr) {
		for (const auto &[name, function] : sptr->functions) {
			MethodInfo info;
			info.name = name;
			info.flags = METHOD_FLAG_NORMAL | METHOD_FLAG_FROM_SCRIPT;
			for (int i = 0; i < function->get_argument_count(); ++i) {
				info.args.push_back(PropertyInfo(Variant::NIL, "arg" + itos(i)));
			}
			p_list->push_back(info);
		}
	}
}

bool ZBScriptInstance::has_method(const StringName &p_method) const { return _find_function(p_method) != nullptr; }

Variant ZBScriptInstance::call(const StringName &p_method, const Variant **p_args, int p_argcount, Variant::CallError &r_error) {
	if (ZBScriptFunction *function = _find_function(p_method)) {
		return function->call(this, p_args, p_argcount, r_error);
	}
	r_error.error = Variant::CallError::CALL_ERROR_INVALID_METHOD;
	return Variant();
}

void ZBScriptInstance::call_multilevel(const StringName &p_method, const Variant **p_args, int p_argcount) {
	for (const StringName &name : ZBScriptLanguage::get_singleton()->strings.node_functions) {
		if (p_method == name) {
			const Node *node = Object::cast_to<Node>(owner);
			if (node && !node->hvk_get_function_property_enable()) {
				return;
			}
		}
	}
	// The script may be replaced, or the instance may go, while its functions run.
	const Ref<QNRScript> running = script;
	const ObjectID owner_id = owner->get_instance_id();
	for (const QNRScript *sptr = running.ptr(); sptr; sptr = sptr->base_ptr) {
		if (const auto *found = sptr->functions.find(p_method)) {
			Variant::CallError error;
			found->value()->call(this, p_args, p_argcount, error);
			if (sptr->base_ptr) {
				const ObjectHolder holder(owner_id);
				if (!holder || holder->get_script_instance() != this) {
					return;
				}
			}
		}
	}
}

void ZBScriptInstance::call_multilevel_reversed(const StringName &p_method, const Variant **p_args, int p_argcount) {
	const Ref<QNRScript> running = script;
	const ObjectID owner_id = owner->get_instance_id();
	LocalVector<ZBScriptFunction *> functions;
	for (const QNRScript *sptr = running.ptr(); sptr; sptr = sptr->base_ptr) {
		if (const auto *found = sptr->functions.find(p_method)) {
			functions.push_back(found->value());
		}
	}
	for (uint32_t i = functions.size(); i > 0; --i) {
		Variant::CallError error;
		functions[i - 1]->call(this, p_args, p_argcount, error);
		if (i > 1) {
			const ObjectHolder holder(owner_id);
			if (!holder || holder->get_script_instance() != this) {
				return;
			}
		}
	}
}

void ZBScriptInstance::notification(int p_notification) {
	if (!ZBScriptLanguage::get_singleton()) {
		// The object has outlived the language.
		return;
	}
	if (!script->has_notifications()) {
		return;
	}
	const Variant what = p_notification;
	const Variant *args[] = { &what };
	std::optional<ZBScriptInterpreter::LastWords> last_words;
	if (p_notification == Object::NOTIFICATION_PREDELETE) {
		last_words.emplace();
	}
	call_multilevel(ZBScriptLanguage::get_singleton()->strings._notification, args, 1);
}

String ZBScriptInstance::to_string(bool *r_valid) {
	const StringName &_to_string = CoreNames::get_singleton()->_to_string;
	bool is_valid = false;
	String text;
	if (has_method(_to_string)) {
		Variant::CallError error;
		const Variant ret = call(_to_string, nullptr, 0, error);
		if (error.error == Variant::CallError::CALL_OK && !ZBScriptInterpreter::is_ending()) {
			is_valid = ret.get_type() == Variant::STRING;
			if (!is_valid) {
				PRINT_ERROR("Wrong type for " + _to_string + ", must be a String.");
			} else {
				text = ret;
			}
		}
	}
	if (r_valid) {
		*r_valid = is_valid;
	}
	return text;
}

Ref<Script> ZBScriptInstance::get_script() const { return script; }

ScriptLanguage *ZBScriptInstance::get_language() { return ZBScriptLanguage::get_singleton(); }

RPCMode ZBScriptInstance::get_rpc_mode(const StringName &p_method) const {
	for (const QNRScript *sptr = script.ptr(); sptr; sptr = sptr->base_ptr) {
		const auto *found = sptr->functions.find(p_method);
		if (found && found->value()->get_rpc_mode() != RPC_MODE_DISABLED) {
			return found->value()->get_rpc_mode();
		}
	}
	return RPC_MODE_DISABLED;
}

RPCMode ZBScriptInstance::get_rset_mode(const StringName &p_variable) const {
	for (const QNRScript *sptr = script.ptr(); sptr; sptr = sptr->base_ptr) {
		const auto *found = sptr->member_indices.find(p_variable);
		if (found && found->value().rpc_mode != RPC_MODE_DISABLED) {
			return found->value().rpc_mode;
		}
	}
	return RPC_MODE_DISABLED;
}

void ZBScriptInstance::reload_members() {
	Vector<Variant> new_members;
	new_members.resize(script->member_layout.size());
	for (int i = 0; i < new_members.size(); ++i) {
		const int old_index = member_layout.find(script->member_layout[i]);
		if (old_index >= 0) {
			new_members.write[i] = members[old_index];
		}
	}
	// Functions that still run were compiled for the old places.
	ZBScriptLanguage::get_singleton()->retired_members.push_back(std::move(members));
	members = new_members;
	member_layout = script->member_layout;
}
