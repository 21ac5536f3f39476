// A script in a language that a native library brings. The library compiles the source and says what the script declares.
//
// Not registered itself: `PluginScript` and `QNRPluginScript` derive from this class and bind its methods as their own. So
// `Object::cast_to` can't look for it: `of` does.
#pragma once

#include "core/object/class_db.h"
#include "modules/native/scripts/library_instance.h"
#include "modules/native/scripts/plugin_script_language.h"

class PluginScriptResource : public Script {
	friend class PluginScriptInstance;

	struct Method {
		MethodInfo info;
		RPCMode rpc_mode = RPC_MODE_DISABLED;
	};
	struct Property {
		PropertyInfo info;
		RPCMode rset_mode = RPC_MODE_DISABLED;
	};

	const NativeTwin twin;
	// Null for a script that none has made, or that has outlived its language.
	PluginScriptLanguage *_language = nullptr;
	SelfList<PluginScriptResource> script_list_item;
	// The library's; null unless it is valid.
	void *_data = nullptr;
	bool valid = false;
	bool tool = false;
	Ref<Script> ref_base_parent;
	StringName native_parent;
	// What one compilation has declared stays, also when a later one doesn't.
	HashMap<StringName, Method> methods_info;
	HashMap<StringName, Property> properties_info;
	HashMap<StringName, MethodInfo> signals_info;
	std::atomic<int> instance_count = 0;
	String _source;
	String path;

	// Null without a language that still runs.
	const quenra_pluginscript_script_desc *_get_desc() const { return _language ? _language->get_script_desc() : nullptr; }
	bool _check(const char *p_function, const char *p_result) const;
	void _release_data();
	bool _set_base(const StringName &p_base);
	// Under the name of the class that scripts see.
	void _report(
			const char *p_function, const String &p_error, const String &p_message = String(), ErrorType p_type = ERROR_TYPE_ERROR) const;
	ScriptInstance *_create_instance(const Variant **p_args, int p_argcount, Object *p_owner, Variant::CallError &r_error);

protected:
	template <typename T>
	static void bind_methods_of() {
		ClassDB::bind_vararg_method<T>(METHOD_FLAGS_DEFAULT, "new", &T::_new, MethodInfo("new"));
	}

public:
	explicit PluginScriptResource(NativeTwin p_twin) : twin(p_twin), script_list_item(this) {}
	~PluginScriptResource() override;
	// Null for an object of another class, or of the other module's.
	static PluginScriptResource *of(Object *p_object, NativeTwin p_twin);
	// Once, for a new script.
	void init(PluginScriptLanguage *p_language);
	// The language goes.
	void forget_language();

	// Reads the file; `reload` compiles it.
	Error load_source_code(const String &p_path);
	Variant _new(const Variant **p_args, int p_argcount, Variant::CallError &r_error);

	bool can_instance() const override { return valid || (!tool && !ScriptServer::is_scripting_enabled()); }
	Ref<Script> get_base_script() const override;
	StringName get_instance_base_type() const override;
	ScriptInstance *instance_create(Object *p_this) override;
	bool instance_has(const Object *p_this) const override;
	bool has_source_code() const override { return !_source.empty(); }
	String get_source_code() const override { return _source; }
	void set_source_code(const String &p_code) override { _source = p_code; }
	Error reload(bool p_keep_state = false) override;

	bool has_method(const StringName &p_method) const override;
	MethodInfo get_method_info(const StringName &p_method) const override;
	bool has_property(const StringName &p_property) const;
	PropertyInfo get_property_info(const StringName &p_property) const;
	RPCMode get_rpc_mode(const StringName &p_method) const;
	RPCMode get_rset_mode(const StringName &p_property) const;
	bool is_tool() const override { return tool; }
	bool is_valid() const override { return valid; }
	ScriptLanguage *get_language() const override { return _language; }
	bool has_script_signal(const StringName &p_signal) const override;
	void get_script_signal_list(List<MethodInfo> *r_signals) const override;
	// The library keeps the default values to itself.
	bool get_property_default_value(const StringName &p_property, Variant &r_value) const override;
	void get_script_method_list(List<MethodInfo> *p_list) const override;
	void get_script_property_list(List<PropertyInfo> *p_list) const override;
};

// What such a script keeps for one object: the library's data, to whose functions everything goes.
class PluginScriptInstance : public LibraryInstance {
	PluginScriptResource *const _script;
	void *_data = nullptr;

	// Null once the language has finished.
	const quenra_pluginscript_instance_desc *_get_desc() const {
		const quenra_pluginscript_script_desc *desc = _script->_get_desc();
		return desc ? &desc->instance_desc : nullptr;
	}

protected:
	void end(Object *p_last_owner) override;

public:
	PluginScriptInstance(Object *p_owner, PluginScriptResource *p_script);
	// Attaches it to the owner unless the library fails.
	bool init();

	bool set(const StringName &p_name, const Variant &p_value) override;
	bool get(const StringName &p_name, Variant &r_ret) const override;
	void get_property_list(List<PropertyInfo> *p_properties) const override { _script->get_script_property_list(p_properties); }
	Variant::Type get_property_type(const StringName &p_name, bool *r_is_valid = nullptr) const override;
	Object *get_owner() override { return owner; }
	void get_method_list(List<MethodInfo> *p_list) const override { _script->get_script_method_list(p_list); }
	bool has_method(const StringName &p_method) const override { return _script->has_method(p_method); }
	using ScriptInstance::call;
	Variant call(const StringName &p_method, const Variant **p_args, int p_argcount, Variant::CallError &r_error) override;
	void notification(int p_notification) override;
	void refcount_incremented() override;
	bool refcount_decremented() override;
	RPCMode get_rpc_mode(const StringName &p_method) const override { return _script->get_rpc_mode(p_method); }
	RPCMode get_rset_mode(const StringName &p_variable) const override { return _script->get_rset_mode(p_variable); }
	ScriptLanguage *get_language() override { return _script->get_language(); }
};
