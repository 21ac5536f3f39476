/*
 * Turns what an object is asked into calls of functions that a native library registered. Lookups
 * start at the description of the script's own class and follow base_desc, so a derived class
 * comes before its bases, and a script without a description gets the defaults. The library is
 * given the owner, the data it registered with the function, and userdata, which create has to
 * obtain first. Library code may free the object, so the loops that go on after a call test owner
 * before they do.
 */
#include "modules/native/scripts/native_script_instance.h"

#include "core/containers/local_vector.h"
#include "core/engine/main_loop.h"
#include "core/object/object_guard.h"
#include "modules/native/adapters.h"

NativeScriptInstance::NativeScriptInstance(Object *p_owner, NativeScriptResource *p_script) :
		LibraryInstance(p_owner, p_script), script(p_script) {}

// The guard watches the object while the library makes its data, since the create function may
// free it. Owner is then cleared here, before anything can use the dangling pointer.
bool NativeScriptInstance::create(const NativeScriptDesc &p_desc) {
	const ObjectGuard guard(owner);
	userdata = p_desc.create_callback.create_func(as_block(owner), p_desc.create_callback.method_data);
	if (!guard) {
		owner = nullptr;
	}
	return owner;
}

// The object comes as an argument because owner may be null by now. Only the script's own class is
// asked, as in create, and without a description nothing is called.
void NativeScriptInstance::end(Object *p_last_owner) {
	if (const NativeScriptDesc *desc = script->get_script_desc()) {
		desc->destroy_callback.destroy_func(as_block(p_last_owner), desc->destroy_callback.method_data, userdata);
	}
}

Variant NativeScriptInstance::_run(const NativeScriptDesc::Method &p_method, const Variant **p_args, int p_argcount) const {
	// The library's signature has no const, so the casts hand it the caller's own Variants rather
	// than copies.
	quenra_variant **args = reinterpret_cast<quenra_variant **>(const_cast<Variant **>(p_args));
	return from_block<Variant>(p_method.method.method(as_block(owner), p_method.method.method_data, userdata, p_argcount, args));
}

// Properties.

bool NativeScriptInstance::set(const StringName &p_name, const Variant &p_value) {
	// Within one class a registered property goes before _set, but a derived _set goes before a
	// property of the base. If B derives from A, A registers speed and B has _set, then B's _set
	// is asked first, and A's setter runs only when that returns false.
	for (const NativeScriptDesc *desc = script->get_script_desc(); desc; desc = desc->base_desc) {
		if (const NativeScriptDesc::Property *property = desc->properties.getptr(p_name)) {
			const Run run(this);
			const quenra_property_set_func &setter = property->setter;
			setter.set_func(as_block(owner), setter.method_data, userdata, as_block(const_cast<Variant *>(&p_value)));
			return true;
		}
		if (desc->set_fallback) {
			const Run run(this);
			const Variant name = p_name;
			const Variant *args[] = { &name, &p_value };
			const bool is_handled = _run(*desc->set_fallback, args, 2);
			// A null owner ends the walk even if nothing was handled, for the base's functions
			// would have no object to work on.
			if (is_handled || !owner) {
				return is_handled;
			}
		}
	}
	return false;
}

// Same order as in set. A registered getter settles the matter whatever it returns, even nil.
bool NativeScriptInstance::get(const StringName &p_name, Variant &r_ret) const {
	for (const NativeScriptDesc *desc = script->get_script_desc(); desc; desc = desc->base_desc) {
		if (const NativeScriptDesc::Property *property = desc->properties.getptr(p_name)) {
			const Run run(this);
			const quenra_property_get_func &getter = property->getter;
			r_ret = from_block<Variant>(getter.get_func(as_block(owner), getter.method_data, userdata));
			return true;
		}
		if (desc->get_fallback) {
			const Run run(this);
			const Variant name = p_name;
			const Variant *args[] = { &name };
			r_ret = _run(*desc->get_fallback, args, 1);
			// Nil from _get means that the class doesn't know the name, so a property whose value
			// is nil can't be told from a missing one here.
			const bool is_handled = r_ret.get_type() != Variant::NIL;
			if (is_handled || !owner) {
				return is_handled;
			}
		}
	}
	return false;
}

// Registered properties come first, then those that each class with its own _get_property_list
// adds, derived classes first.
void NativeScriptInstance::get_property_list(List<PropertyInfo> *p_properties) const {
	script->get_script_property_list(p_properties);
	static const StringName method_name = "_get_property_list";
	for (const NativeScriptDesc *desc = script->get_script_desc(); desc; desc = desc->base_desc) {
		const NativeScriptDesc::Method *method = desc->methods.getptr(method_name);
		if (!method) {
			continue;
		}
		const Run run(this);
		const Variant res = _run(*method, nullptr, 0);
		// A result of the wrong type ends the whole listing, so base classes aren't asked; what
		// was added before stays in the list. A bad element further down costs only itself.
		FAIL_IF(res.get_type() != Variant::ARRAY, "_get_property_list must return an array of dictionaries.");
		for (const Variant &element : Array(res)) {
			const Dictionary d = element;
			CONTINUE_IF(!d.has("name"));
			CONTINUE_IF(!d.has("type"));
			PropertyInfo info;
			info.type = Variant::Type(int(d.get_valid("type")));
			// The number comes from the library, so it must be within the enum before anyone uses
			// it as a type.
			CONTINUE_IF(info.type < 0 || info.type >= Variant::VARIANT_MAX);
			info.name = d.get_valid("name");
			CONTINUE_IF(info.name == "");
			if (d.has("hint")) {
				info.hint = PropertyHint(int(d.get_valid("hint")));
			}
			if (d.has("hint_string")) {
				info.hint_string = d.get_valid("hint_string");
			}
			if (d.has("usage")) {
				info.usage = d.get_valid("usage");
			}
			p_properties->push_back(info);
		}
		if (!owner) {
			return;
		}
	}
}

// Knows registered properties only: those that a class offers through _get or _get_property_list
// aren't looked for.
Variant::Type NativeScriptInstance::get_property_type(const StringName &p_name, bool *r_is_valid) const {
	for (const NativeScriptDesc *desc = script->get_script_desc(); desc; desc = desc->base_desc) {
		if (const NativeScriptDesc::Property *property = desc->properties.getptr(p_name)) {
			if (r_is_valid) {
				*r_is_valid = true;
			}
			return property->info.type;
		}
	}
	return Variant::NIL;
}

// Methods.

Variant NativeScriptInstance::call(const StringName &p_method, const Variant **p_args, int p_argcount, Variant::CallError &r_error) {
	for (const NativeScriptDesc *desc = script->get_script_desc(); desc; desc = desc->base_desc) {
		if (const NativeScriptDesc::Method *method = desc->methods.getptr(p_method)) {
			const Run run(this);
			// Holds the address of the caller's name, not a copy, so it has to be cleared before
			// this method returns.
			current_call.store(&p_method, std::memory_order_relaxed);
			Variant result = _run(*method, p_args, p_argcount);
			current_call.store(nullptr, std::memory_order_relaxed);
			// Says only that the method was found. The argument count goes to the library
			// unchecked.
			r_error.error = Variant::CallError::CALL_OK;
			return result;
		}
	}
	r_error.error = Variant::CallError::CALL_ERROR_INVALID_METHOD;
	return Variant();
}

// Runs the method in each class of the chain that registers it, derived first, and drops the
// results.
void NativeScriptInstance::call_multilevel(const StringName &p_method, const Variant **p_args, int p_argcount) {
	for (const NativeScriptDesc *desc = script->get_script_desc(); desc; desc = desc->base_desc) {
		if (const NativeScriptDesc::Method *method = desc->methods.getptr(p_method)) {
			const Run run(this);
			_run(*method, p_args, p_argcount);
			if (!owner) {
				return;
			}
		}
	}
}

void NativeScriptInstance::call_multilevel_reversed(const StringName &p_method, const Variant **p_args, int p_argcount) {
	// A description links only to its base, so the methods are gathered on the way up and then run
	// from the end, base first.
	LocalVector<const NativeScriptDesc::Method *> methods;
	for (const NativeScriptDesc *desc = script->get_script_desc(); desc; desc = desc->base_desc) {
		if (const NativeScriptDesc::Method *method = desc->methods.getptr(p_method)) {
			methods.push_back(method);
		}
	}
	const Run run(this);
	// The signed index lets the loop end below zero; with no methods it starts at -1 and nothing
	// runs.
	for (int i = int(methods.size()) - 1; i >= 0 && owner; --i) {
		_run(*methods[i], p_args, p_argcount);
	}
}

void NativeScriptInstance::notification(int p_notification) {
	if (unlikely(p_notification == MainLoop::NOTIFICATION_CRASH)) {
		// The exchange takes the name out, so one running call is reported once. The crash
		// notification then goes on to the classes like any other.
		if (const StringName *method = current_call.exchange(nullptr)) {
			const String name = get_native_names(script->get_twin()).script_class;
			PRINT_ERROR(name + "Instance detected crash on method: " + *method);
		}
	}
	for (const NativeScriptDesc *desc = script->get_script_desc(); desc; desc = desc->base_desc) {
		if (desc->notification) {
			const Run run(this);
			const Variant value = p_notification;
			const Variant *args[] = { &value };
			_run(*desc->notification, args, 1);
			if (!owner) {
				return;
			}
		}
	}
}

String NativeScriptInstance::to_string(bool *r_valid) {
	static const StringName method_name = "_to_string";
	Variant::CallError error;
	const Variant result = call(method_name, nullptr, 0, error);
	const bool is_valid = error.error == Variant::CallError::CALL_OK && result.get_type() == Variant::STRING;
	if (r_valid) {
		*r_valid = is_valid;
	}
	// A missing _to_string is no error and gives an empty string. Only a method that ran and
	// returned another type is reported.
	FAIL_IF_V(!is_valid && error.error == Variant::CallError::CALL_OK, String(), "Wrong type for _to_string, must be a String.");
	return is_valid ? String(result) : String();
}

// Any thread that has a reference may come here.
void NativeScriptInstance::refcount_incremented() {
	// Only the nearest class that has the function is called, unlike notification, which goes
	// through the whole chain.
	for (const NativeScriptDesc *desc = script->get_script_desc(); desc; desc = desc->base_desc) {
		if (desc->refcount_incremented) {
			const Run run(this);
			_run(*desc->refcount_incremented, nullptr, 0);
			return;
		}
	}
}

bool NativeScriptInstance::refcount_decremented() {
	for (const NativeScriptDesc *desc = script->get_script_desc(); desc; desc = desc->base_desc) {
		if (desc->refcount_decremented) {
			const Run run(this);
			return _run(*desc->refcount_decremented, nullptr, 0);
		}
	}
	// With no function to ask, the library has no objection.
	return true;
}

// Remote calls.

static RPCMode to_rpc_mode(int p_mode) {
	// The mode is a plain number from the library; one outside the enum's range, such as one past
	// RPC_MODE_PUPPETSYNC, disables remote calls.
	return p_mode > RPC_MODE_DISABLED && p_mode <= RPC_MODE_PUPPETSYNC ? RPCMode(p_mode) : RPC_MODE_DISABLED;
}

// The nearest class with the method decides, even if its mode is disabled and a base class allows
// more.
RPCMode NativeScriptInstance::get_rpc_mode(const StringName &p_method) const {
	for (const NativeScriptDesc *desc = script->get_script_desc(); desc; desc = desc->base_desc) {
		if (const NativeScriptDesc::Method *method = desc->methods.getptr(p_method)) {
			return to_rpc_mode(method->rpc_mode);
		}
	}
	return RPC_MODE_DISABLED;
}

RPCMode NativeScriptInstance::get_rset_mode(const StringName &p_variable) const {
	for (const NativeScriptDesc *desc = script->get_script_desc(); desc; desc = desc->base_desc) {
		if (const NativeScriptDesc::Property *property = desc->properties.getptr(p_variable)) {
			return to_rpc_mode(property->rset_mode);
		}
	}
	return RPC_MODE_DISABLED;
}
