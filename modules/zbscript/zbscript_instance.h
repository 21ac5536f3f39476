// The members of one object's script. Made by the script, and deleted when the object lets go of it.
#pragma once

#include "core/base/thread.h"
#include "modules/zbscript/zbscript.h"

class ZBScriptInstance : public ScriptInstance {
	friend class QNRScript;
	friend class ZBScriptFunctionState;
	friend class ZBScriptInterpreter;
	friend struct ZBScriptFrame;

	Object *owner = nullptr;
	Ref<QNRScript> script;
	SelfList<ZBScriptInstance> script_entry{ this };
	// The script's layout when `members` was filled.
	Vector<StringName> member_layout;
	Vector<Variant> members;
	bool owner_is_reference = false;
	// How often calls from outside have entered that have not returned yet: on the main thread, which counts without a lock, and on others.
	std::atomic<int> main_thread_entries = 0;
	std::atomic<int> other_thread_entries = 0;
	// Whether one of its calls has ever been suspended.
	bool has_suspended = false;
	SelfList<ZBScriptFunctionState>::List suspended_function_states;

	class Attachment;

	bool _is_running() const { return main_thread_entries > 0 || other_thread_entries > 0; }

	ZBScriptFunction *_find_function(const StringName &p_name) const;
	template <typename IsEnough>
	void _call_each(const StringName &p_method, const Variant **p_args, int p_argcount, IsEnough p_is_enough);

	// The table of virtual functions that all instances of this class share, and no others.
	static inline std::atomic<const void *> own_functions = nullptr;
	static const void *_get_functions(const ScriptInstance &p_instance) { return *reinterpret_cast<const void *const *>(&p_instance); }

public:
	ZBScriptInstance() { own_functions.store(_get_functions(*this), std::memory_order_relaxed); }
	~ZBScriptInstance();
	// Whether an instance belongs to this language. Asked at each call, where `get_language` would cost another one.
	static bool is_own(const ScriptInstance &p_instance) {
		return _get_functions(p_instance) == own_functions.load(std::memory_order_relaxed);
	}

	// One value for each entry of the script's `member_indices`.
	Variant *get_members() { return members.ptrw(); }

	void count_entry(int p_change) {
		if (Thread::is_main_thread()) {
			main_thread_entries.store(main_thread_entries.load(std::memory_order_relaxed) + p_change, std::memory_order_relaxed);
		} else {
			other_thread_entries += p_change;
		}
	}

	bool set(const StringName &p_name, const Variant &p_value) override;
	bool get(const StringName &p_name, Variant &r_ret) const override;
	void get_property_list(List<PropertyInfo> *p_properties) const override;
	Variant::Type get_property_type(const StringName &p_name, bool *r_is_valid = nullptr) const override;
	Object *get_owner() override { return owner; }
	void get_method_list(List<MethodInfo> *p_list) const override;
	bool has_method(const StringName &p_method) const override;
	using ScriptInstance::call;
	Variant call(const StringName &p_method, const Variant **p_args, int p_argcount, Variant::CallError &r_error) override;
	using ScriptInstance::call_multilevel;
	void call_multilevel(const StringName &p_method, const Variant **p_args, int p_argcount) override;
	void call_multilevel_reversed(const StringName &p_method, const Variant **p_args, int p_argcount) override;
	void notification(int p_notification) override;
	String to_string(bool *r_valid) override;
	Ref<Script> get_script() const override;
	RPCMode get_rpc_mode(const StringName &p_method) const override;
	RPCMode get_rset_mode(const StringName &p_variable) const override;
	ScriptLanguage *get_language() override;
	// While other threads run its methods, the instance stays for them.
	void release() override;

	// When its class has changed. The values move by their names, and what belongs to former bases ends. Expects the language's lock.
	void follow_class(ZBScriptFunctionState::EndedCalls &r_ended);
};
