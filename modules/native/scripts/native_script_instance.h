// What a `NativeScript` keeps for one object: the library's data for it. Passes what the object is asked on to the functions of the
// script's class and its base classes in the library, derived classes first.
#pragma once

#include "modules/native/scripts/library_instance.h"
#include "modules/native/scripts/native_script.h"

class NativeScriptInstance : public LibraryInstance {
	const NativeScriptResource *const script;
	void *userdata = nullptr;
	// The method that runs, to be named when the program crashes.
	std::atomic<const StringName *> current_call = nullptr;

	Variant _run(const NativeScriptDesc::Method &p_method, const Variant **p_args, int p_argcount) const;

protected:
	void end(Object *p_last_owner) override;

public:
	NativeScriptInstance(Object *p_owner, NativeScriptResource *p_script);
	// Has the library make its data; false when that has freed the owner.
	bool create(const NativeScriptDesc &p_desc);
	void *get_userdata() const { return userdata; }

	bool set(const StringName &p_name, const Variant &p_value) override;
	bool get(const StringName &p_name, Variant &r_ret) const override;
	void get_property_list(List<PropertyInfo> *p_properties) const override;
	Variant::Type get_property_type(const StringName &p_name, bool *r_is_valid = nullptr) const override;
	void get_method_list(List<MethodInfo> *p_list) const override { script->get_script_method_list(p_list); }
	bool has_method(const StringName &p_method) const override { return script->has_method(p_method); }
	using ScriptInstance::call;
	Variant call(const StringName &p_method, const Variant **p_args, int p_argcount, Variant::CallError &r_error) override;
	using ScriptInstance::call_multilevel;
	void call_multilevel(const StringName &p_method, const Variant **p_args, int p_argcount) override;
	void call_multilevel_reversed(const StringName &p_method, const Variant **p_args, int p_argcount) override;
	void notification(int p_notification) override;
	String to_string(bool *r_valid) override;
	void refcount_incremented() override;
	bool refcount_decremented() override;
	RPCMode get_rpc_mode(const StringName &p_method) const override;
	RPCMode get_rset_mode(const StringName &p_variable) const override;
	ScriptLanguage *get_language() override { return script->get_language(); }
};
