// One class of a script file; inner classes are scripts of their own.
#pragma once

#include "core/base/spin_lock.h"
#include "core/containers/hash_map.h"
#include "core/script/script.h"
#include "modules/zbscript/parser/zbscript_parser.h"
#include "modules/zbscript/runtime/zbscript_function.h"
#include "modules/zbscript/zbscript_native_class.h"

struct ZBScriptBinding;

class QNRScript : public Script {
	OBJECT_CLASS(QNRScript, Script);

public:
	struct MemberInfo {
		// Slot in an instance; a derived class goes on after its base.
		int index = 0;
		StringName setter;
		StringName getter;
		RPCMode rpc_mode = RPC_MODE_DISABLED;
		ZBScriptDataType data_type;
	};

private:
	friend class ZBScriptCompiler;
	friend class ZBScriptFunctionState;
	friend class ZBScriptInstance;
	friend class ZBScriptInterpreter;
	friend class ZBScriptLanguage;

	bool tool = false;
	bool valid = false;
	// The engine class that the chain of bases ends at. Set on the last script of the chain only.
	Ref<ZBScriptNativeClass> native;
	Ref<QNRScript> base;
	QNRScript *base_ptr = nullptr;
	// The class that declares this inner class; null once it is gone.
	QNRScript *owner_class = nullptr;
	// The same once that declares it no more: objects that are left go on using what it knows.
	Ref<QNRScript> former_owner_class;
	// References to this inner class within its own file.
	int own_holder_count = 0;
	Set<StringName> member_names;
	HashMap<StringName, Variant> constants;
	HashMap<StringName, ZBScriptFunction *> functions;
	// The slots of all members, inherited ones included.
	HashMap<StringName, MemberInfo> member_indices;
	HashMap<StringName, Ref<QNRScript>> subclasses;
	HashMap<StringName, Vector<Pair<StringName, ZBScriptParser::DataType>>> signals;
	HashMap<StringName, PropertyInfo> member_properties;
	ZBScriptFunction *init_function = nullptr;
	// The same as code, once an instance was made, when that takes no more than a plain `Reference`.
	std::atomic<const ZBScriptCode *> constructor = nullptr;
	// Names of the members, by their slots.
	Vector<StringName> member_layout;
	// Objects of exactly this class, not of derived ones.
	SelfList<ZBScriptInstance>::List instances;
	// Those that their objects have let go of while other threads ran their methods.
	SelfList<ZBScriptInstance>::List released_instances;
	// For both.
	SpinLock instances_lock;
	String source;
	String script_path;
	String name;
	// Identifies the class across reloads of its file.
	String qualified_name;
	SelfList<QNRScript> language_list_entry;
	SelfList<ZBScriptFunctionState>::List suspended_function_states;
	Map<ObjectID, List<Pair<StringName, Variant>>> saved_reload_state;
	Map<int, String> source_line_texts;
	// What names stand for here, as far as code has asked. Guarded by the language's lock.
	HashMap<StringName, ZBScriptBinding *> bindings;
	// That of `_notification`, once an instance was notified.
	std::atomic<const ZBScriptBinding *> notification_binding = nullptr;

	NEVER_INLINE const ZBScriptCode *_find_constructor();
	bool _is_bound_to(const QNRScript *p_script) const;
	void _set_base(const Ref<QNRScript> &p_base);
	// Lets go of the functions and of everything that was found in them.
	void _retire_functions();
	void _retire_functions(ZBScriptFunctionState::EndedCalls &r_ended);
	// Moves the values of its objects to where the class has them now.
	void _move_members(ZBScriptFunctionState::EndedCalls &r_ended);
	// Code runs only on members that it was compiled for. A class whose base has other ones now goes without functions of its own until
	// it is compiled again, and its objects have what the base knows.
	void _follow_base(ZBScriptFunctionState::EndedCalls &r_ended, bool p_with_derived);
	// All classes of this file. Those that derive from them are compiled again before, if they can be: they may need each other.
	void _follow_new_members(bool p_with_derived);
	// Compiles this file again, and the scripts that extend it. Those in files of their own may be left to the caller.
	Error reload(bool p_keep_state, bool p_with_files);
	void _reload_derived(bool p_with_files);
	void _report_error(const char *p_function, const String &p_text, int p_line) const;
	// Without running anything.
	ZBScriptInstance *_attach_instance(Object *p_owner, bool p_isref);
	ZBScriptInstance *_create_instance(const Variant **p_args, int p_argcount, Object *p_owner, bool p_isref, Variant::CallError &r_error);
	void _save_orphaned_subclasses();
	// How often this file holds each of its inner classes. Once it is compiled.
	void _count_own_holders();
	// Whether anything outside this file holds one of its inner classes.
	bool _has_used_subclass() const;
	// Lets go of all other scripts but the base; nothing of this one can run any more.
	void _release_classes();
	static void _apply_path_to_subclasses(const Ref<QNRScript> &p_script, const String &p_path);

protected:
	bool _get(const StringName &p_name, Variant &r_ret) const;
	bool _set(const StringName &p_name, const Variant &p_value);
	void _get_property_list(List<PropertyInfo> *p_properties) const;
	static void _bind_methods();

public:
	QNRScript();
	~QNRScript();

	const HashMap<StringName, Ref<QNRScript>> &get_subclasses() const { return subclasses; }
	const HashMap<StringName, Variant> &get_constant_map() const { return constants; }
	const Set<StringName> &get_member_names() const { return member_names; }
	const ZBScriptDataType &get_member_type(const StringName &p_member) const;
	const HashMap<StringName, ZBScriptFunction *> &get_member_functions() const { return functions; }
	const HashMap<StringName, MemberInfo> &get_member_indices() const { return member_indices; }
	const Ref<ZBScriptNativeClass> &get_native() const { return native; }
	const QNRScript *get_owner_class() const { return owner_class; }
	// The engine class at the end of the chain of bases; null before a compile.
	const ZBScriptNativeClass *get_native_base() const;
	// Null when instances are no plain references, or can't be made.
	const ZBScriptCode *get_constructor() {
		const ZBScriptCode *known = constructor.load(std::memory_order_acquire);
		return likely(known && valid) ? known : _find_constructor();
	}
	const ZBScriptBinding *get_binding(const StringName &p_name);
	bool is_or_extends(const QNRScript *p_script) const;
	// Whether it or a base has a function for them.
	bool has_notifications();
	const String &get_script_class_name() const { return name; }
	const String &get_script_path() const { return script_path; }
	void set_script_path(const String &p_path) { script_path = p_path; }

	bool can_instance() const override { return valid; }
	Ref<Script> get_base_script() const override;
	StringName get_instance_base_type() const override;
	ScriptInstance *instance_create(Object *p_this) override;
	bool instance_has(const Object *p_this) const override;
	bool has_source_code() const override { return !source.empty(); }
	String get_source_code() const override { return source; }
	void set_source_code(const String &p_code) override;
	Error reload(bool p_keep_state = false) override { return reload(p_keep_state, true); }
	bool has_method(const StringName &p_method) const override { return functions.has(p_method); }
	MethodInfo get_method_info(const StringName &p_method) const override;
	bool is_tool() const override { return tool; }
	bool is_valid() const override { return valid; }
	ScriptLanguage *get_language() const override;
	bool has_script_signal(const StringName &p_signal) const override;
	void get_script_signal_list(List<MethodInfo> *r_signals) const override;
	bool get_property_default_value(const StringName &p_property, Variant &r_value) const override { return false; }
	void get_script_method_list(List<MethodInfo> *p_list) const override;
	void get_script_property_list(List<PropertyInfo> *p_list) const override;
	void get_constants(HashMap<StringName, Variant> *p_constants) override;
	void get_members(Set<StringName> *p_members) override;
	bool is_line_breakable(int p_line) const override;

	Variant call(const StringName &p_method, const Variant **p_args, int p_argcount, Variant::CallError &r_error) override;
	using Object::call;
	Variant _new(const Variant **p_args, int p_argcount, Variant::CallError &r_error);

	Error load_source_code(const String &p_path);
	Error load_byte_code(const String &p_path);
	Vector<uint8_t> get_as_byte_code() const;
};

// What an instance has let go of while code may still run on it.
struct ZBScriptRemains {
	Vector<Variant> members;
	Ref<QNRScript> script;
};
