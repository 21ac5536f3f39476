/*
 * Answers what the engine asks of an object's script: properties, methods, notifications and
 * remote modes. Lookups start at the object's own class and follow `base_ptr`, so the nearest
 * definition wins, while the multilevel calls run the functions of several classes in turn. Script
 * code that is called from here may free the object, replace its script or compile the class
 * again, so the loops that call more than one function check the attachment between calls. Release
 * and class changes work under the language's lock, and keep old values for calls that still run.
 */
#include "modules/zbscript/zbscript_instance.h"

#include "core/object/class_db.h"
#include "core/object/core_string_names.h"
#include "core/object/object_guard.h"
#include "modules/zbscript/runtime/zbscript_interpreter.h"
#include "modules/zbscript/zbscript_language.h"
#include "scene/tree/node.h"

void ZBScriptInstance::release() {
	if (_is_running()) {
		// Declared before the lock, and so destroyed after it is unlocked: what the ended calls
		// held goes away outside the lock.
		ZBScriptFunctionState::EndedCalls ended;
		const MutexLock lock(ZBScriptLanguage::lock);
		ZBScriptInterpreter::forget_instance(this);
		// Asked again because `forget_instance` has dealt with the calls of this thread. What
		// still counts now runs on other threads, and deleting the instance would pull the members
		// away from under them.
		if (_is_running()) {
			ended.take(suspended_function_states);
			ZBScriptLanguage::get_singleton()->released_instances.push_back(this);
			// The language's lock is already held here. Code that needs both must take them in
			// this order, or two threads could wait for each other.
			const MutexLock list_lock(script->instances_lock);
			script_entry.remove_from_list();
			script->released_instances.add(&script_entry);
			return;
		}
		// The calls of this thread may still look at the members and at what the script knows.
		ZBScriptInterpreter::retire({ std::move(members), script });
	}
	// Reached with the language's lock given up, since its block has ended; the destructor takes
	// that lock itself if it needs it.
	memdelete(this);
}

ZBScriptInstance::~ZBScriptInstance() {
	if (has_suspended) {
		ZBScriptFunctionState::EndedCalls ended;
		const MutexLock lock(ZBScriptLanguage::lock);
		ended.take(suspended_function_states);
	}
	// One lock guards both lists of the script, so it doesn't matter which of them the entry is
	// in. `script` is a member and is let go of only after this body, when the lock has been
	// unlocked.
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

// Whether the instance is still its object's. What its functions call may free both, or give the object another script.
class ZBScriptInstance::Attachment {
	const ZBScriptInstance *const instance;
	Object *const object;
	// A plain object may also be freed by another thread, which only its id tells. That of a dying `Reference` leads nowhere any more.
	const ObjectID plain_id;
	const ObjectGuard guard;

public:
	explicit Attachment(const ZBScriptInstance &p_instance) :
			instance(&p_instance), object(p_instance.owner), plain_id(p_instance.owner_is_reference ? 0 : object->get_instance_id()),
			guard(object) {}

	explicit operator bool() const {
		// The order of the tests matters: `object` is read only after the guard, and for a plain
		// object its id, have shown that it still exists. A reference has the id 0 here and relies
		// on the guard alone. `instance` is only compared, never followed, so it may already be
		// deleted.
		const ObjectHolder holder(plain_id);
		return guard && (!plain_id || holder) && object->get_script_instance() == instance;
	}
	// And whether this is still one of its classes.
	bool has_class(const QNRScript *p_script) const { return bool(*this) && instance->script->is_or_extends(p_script); }
};

// The derived class's function first, then those of its bases, until `p_is_enough` says so of a result or the script is gone.
template <typename IsEnough>
void ZBScriptInstance::_call_each(const StringName &p_method, const Variant **p_args, int p_argcount, IsEnough p_is_enough) {
	ZBScriptFunction *function = nullptr;
	// Gives two results: the class that has the method is returned, and its function is left in
	// `function`. At the end of the chain it returns null and `function` keeps its old value, so
	// the class must be tested first.
	const auto find = [&](QNRScript *p_script) {
		for (; p_script; p_script = p_script->base_ptr) {
			if (const auto *found = p_script->functions.find(p_method)) {
				function = found->value();
				break;
			}
		}
		return p_script;
	};
	QNRScript *first = find(script.ptr());
	if (!first) {
		return;
	}
	const Attachment attachment(*this);
	// The reference keeps the class alive while its function runs. The next class is looked for
	// only after the call, along the bases as they are then. If C extends B and B extends A, and
	// only C and A have the method, C's runs and then A's.
	for (Ref<QNRScript> running(first); running.is_valid(); running = Ref<QNRScript>(find(running->base_ptr))) {
		Variant::CallError error;
		const Variant result = function->call(this, p_args, p_argcount, error);
		// A failed call is never enough, so the search goes on at the base. It ends early when the
		// class that just ran is no longer one of the instance's, because its bases then have no
		// claim on this object either.
		if ((error.error == Variant::CallError::CALL_OK && p_is_enough(result)) || !running->base_ptr ||
				!attachment.has_class(running.ptr())) {
			return;
		}
	}
}

// Properties.

bool ZBScriptInstance::set(const StringName &p_name, const Variant &p_value) {
	const Variant *args[] = { &p_value, nullptr };
	Variant::CallError error;
	if (const auto *found = script->member_indices.find(p_name)) {
		const QNRScript::MemberInfo &member = found->value();
		// A setter takes over entirely: nothing is stored or converted here, and the name counts
		// as handled even if the call fails.
		if (!member.setter.empty()) {
			call(member.setter, args, 1, error);
			return true;
		}
		if (member.data_type.accepts(p_value)) {
			members.write[member.index] = p_value;
			return true;
		}
		// The value doesn't fit the declared type as it is, so a new one is constructed from it.
		// If that fails, the member keeps what it had and `_set` isn't asked.
		const Variant converted = Variant::construct(member.data_type.builtin_type, args, 1, error);
		if (error.error != Variant::CallError::CALL_OK) {
			return false;
		}
		members.write[member.index] = converted;
		return true;
	}
	// Most scripts have none, and don't need the name as a text.
	const StringName &method = ZBScriptLanguage::get_singleton()->strings._set;
	if (!_find_function(method)) {
		return false;
	}
	const Variant name = p_name;
	args[0] = &name;
	args[1] = &p_value;
	bool is_handled = false;
	// Only a real `true` counts as handled. After a function that returns 1 or nothing, the base's
	// `_set` gets its turn.
	_call_each(method, args, 2, [&](const Variant &p_handled) {
		is_handled = p_handled.get_type() == Variant::BOOL && p_handled;
		return is_handled;
	});
	return is_handled;
}

bool ZBScriptInstance::get(const StringName &p_name, Variant &r_ret) const {
	ZBScriptInstance *self = const_cast<ZBScriptInstance *>(this);
	Variant::CallError error;
	if (const auto *found = script->member_indices.find(p_name)) {
		const QNRScript::MemberInfo &member = found->value();
		if (!member.getter.empty()) {
			// Kept apart from `r_ret`, so that a failed getter leaves no trace there and the
			// stored value below is used instead.
			const Variant value = self->call(member.getter, nullptr, 0, error);
			if (error.error == Variant::CallError::CALL_OK) {
				r_ret = value;
				return true;
			}
		}
		r_ret = members[member.index];
		return true;
	}
	// Constants can be read like properties but have no counterpart in `set`, where such a name
	// goes on to `_set`.
	for (const QNRScript *sptr = script.ptr(); sptr; sptr = sptr->base_ptr) {
		if (const auto *constant = sptr->constants.find(p_name)) {
			r_ret = constant->value();
			return true;
		}
	}
	const StringName &method = ZBScriptLanguage::get_singleton()->strings._get;
	if (!_find_function(method)) {
		return false;
	}
	const Variant name = p_name;
	const Variant *args[] = { &name };
	bool is_found = false;
	// Null means that the function doesn't know the name, so the base's `_get` is asked next.
	// `r_ret` is written only once a value was found.
	self->_call_each(method, args, 1, [&](const Variant &p_value) {
		is_found = p_value.get_type() != Variant::NIL;
		if (is_found) {
			r_ret = p_value;
		}
		return is_found;
	});
	return is_found;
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
	// The flag is what tells an unknown name from a property whose recorded type is `NIL`; both
	// return `NIL`.
	if (r_is_valid) {
		*r_is_valid = false;
	}
	return Variant::NIL;
}

// The declared members come first, then what the functions add, the derived class's before its base's.
void ZBScriptInstance::get_property_list(List<PropertyInfo> *p_properties) const {
	// Its own script's functions may take it away from the object.
	const Ref<QNRScript> described = script;
	// Collected apart because the functions run first, although their properties are listed last.
	List<PropertyInfo> added;
	const auto add = [&](const Variant &p_list) {
		if (ZBScriptInterpreter::is_ending()) {
			return false;
		}
		// The `true` returned here ends the walk, so the bases are not asked after a result of the
		// wrong type. What was collected before stays, and the declared members are still listed.
		FAIL_IF_V(p_list.get_type() != Variant::ARRAY, true, "Wrong type for _get_property_list, must be an array of dictionaries.");
		for (const Variant &element : p_list.operator Array()) {
			const Dictionary d = element;
			PropertyInfo pinfo;
			CONTINUE_IF(!d.has("name"));
			CONTINUE_IF(!d.has("type"));
			pinfo.type = Variant::Type(int(d.get_valid("type")));
			// The number comes from script code and may be anything; only 0 up to `VARIANT_MAX` -
			// 1 are types. A bad entry is skipped alone, and the rest of the array still counts.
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
		return false;
	};
	const_cast<ZBScriptInstance *>(this)->_call_each(ZBScriptLanguage::get_singleton()->strings._get_property_list, nullptr, 0, add);
	described->get_script_property_list(p_properties);
	for (const PropertyInfo &property : added) {
		p_properties->push_back(property);
	}
}

// Methods.

void ZBScriptInstance::get_method_list(List<MethodInfo> *p_list) const {
	// A method that a derived class overrides is listed once for each class that has it, the
	// derived one first.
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

// Inherited functions count too, unlike in the script's own `has_method`, which looks only at its
// own table.
bool ZBScriptInstance::has_method(const StringName &p_method) const { return _find_function(p_method) != nullptr; }

Variant ZBScriptInstance::call(const StringName &p_method, const Variant **p_args, int p_argcount, Variant::CallError &r_error) {
	if (ZBScriptFunction *function = _find_function(p_method)) {
		return function->call(this, p_args, p_argcount, r_error);
	}
	r_error.error = Variant::CallError::CALL_ERROR_INVALID_METHOD;
	return Variant();
}

void ZBScriptInstance::call_multilevel(const StringName &p_method, const Variant **p_args, int p_argcount) {
	// For these names a node can refuse the call as a whole, before any class runs. An owner that
	// is no node can't refuse.
	for (const StringName &name : ZBScriptLanguage::get_singleton()->strings.node_functions) {
		if (p_method == name) {
			const Node *node = Object::cast_to<Node>(owner);
			if (node && !node->hvk_get_function_property_enable()) {
				return;
			}
		}
	}
	// No result is ever enough, so each class's function runs, the derived one's first.
	_call_each(p_method, p_args, p_argcount, [](const Variant &) { return false; });
}

void ZBScriptInstance::call_multilevel_reversed(const StringName &p_method, const Variant **p_args, int p_argcount) {
	// Gathered before anything runs, and held by references, because the functions may change the
	// chain. For C extends B extends A, all with the method, the list is C, B, A, and walking it
	// backwards runs A first.
	LocalVector<Ref<QNRScript>> scripts;
	for (QNRScript *sptr = script.ptr(); sptr; sptr = sptr->base_ptr) {
		if (sptr->functions.has(p_method)) {
			scripts.push_back(Ref<QNRScript>(sptr));
		}
	}
	if (scripts.empty()) {
		return;
	}
	const Attachment attachment(*this);
	for (uint32_t i = scripts.size(); i > 0; --i) {
		// One that ran before may have compiled the script again.
		if (const auto *found = scripts[i - 1]->functions.find(p_method)) {
			Variant::CallError error;
			found->value()->call(this, p_args, p_argcount, error);
			// Looks at the class that comes next, not at the one that just ran: after A, at index
			// 2, it asks whether B, at index 1, still belongs to the instance. Where no function
			// was found nothing ran, so there is nothing new to check.
			if (i > 1 && !attachment.has_class(scripts[i - 2].ptr())) {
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
	const StringName &handler = ZBScriptLanguage::get_singleton()->strings._notification;
	if (unlikely(p_notification == Object::NOTIFICATION_PREDELETE)) {
		// Must live until the call below has returned, hence the block of its own.
		const ZBScriptInterpreter::LastWords last_words;
		call_multilevel(handler, args, 1);
	} else {
		call_multilevel(handler, args, 1);
	}
}

String ZBScriptInstance::to_string(bool *r_valid) {
	const StringName &_to_string = CoreNames::get_singleton()->_to_string;
	bool is_valid = false;
	String text;
	if (has_method(_to_string)) {
		Variant::CallError error;
		const Variant ret = call(_to_string, nullptr, 0, error);
		// While scripts are ending, the result isn't judged, so no wrong type is reported for a
		// call that was cut short.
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
		// A function without a mode doesn't hide the one of its base: if an override has none, the
		// mode that the base declares still holds.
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

void ZBScriptInstance::follow_class(ZBScriptFunctionState::EndedCalls &r_ended) {
	for (SelfList<ZBScriptFunctionState> *entry = suspended_function_states.first(); entry;) {
		ZBScriptFunctionState *state = entry->self();
		// Moved on before the state may be taken, because taking it can unlink it from this list.
		entry = entry->next();
		if (!script->is_or_extends(state->suspended_call.script)) {
			r_ended.take(state);
		}
	}
	// Asked before the layouts are compared, so that it happens even when they agree. If it finds
	// any, the members are replaced as well.
	const bool has_former_methods = _is_running() && ZBScriptInterpreter::forget_former_methods(this);
	if (member_layout == script->member_layout && !has_former_methods) {
		return;
	}
	Vector<Variant> new_members;
	new_members.resize(script->member_layout.size());
	for (int i = 0; i < new_members.size(); ++i) {
		// Matched by name. From the layout `hp`, `speed` to `speed`, `armor`, slot 0 gets the old
		// slot 1, slot 1 stays null, and the value of `hp` remains only in the old array. No
		// initializer runs here.
		const int old_index = member_layout.find(script->member_layout[i]);
		if (old_index >= 0) {
			// Copied, not moved: the old array must stay whole for functions that still use it.
			new_members.write[i] = members[old_index];
		}
	}
	// Functions that still run were compiled for the old places.
	ZBScriptLanguage::get_singleton()->remains.push_back({ std::move(members), script });
	members = new_members;
	// Has to change together with `members`; otherwise the next comparison would look for values
	// in the wrong slots.
	member_layout = script->member_layout;
}
