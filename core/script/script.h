// One file of a script language: its source, what it declares, and the factory of the instances that objects carry.
#pragma once

#include "core/object/resource.h"
#include "core/script/script_language.h"

class Script : public Resource {
	OBJECT_CLASS(Script, Resource);

	Array _get_script_property_list_bind();
	Array _get_script_method_list_bind();
	Array _get_script_signal_list_bind();
	Dictionary _get_script_constant_map_bind();
	Variant _get_property_default_value_bind(const StringName &p_property);

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	virtual bool can_instance() const = 0;
	// The script that this one extends.
	virtual Ref<Script> get_base_script() const = 0;
	// The native class that its instances attach to.
	virtual StringName get_instance_base_type() const = 0;
	// The instance belongs to the object.
	virtual ScriptInstance *instance_create(Object *p_this) = 0;
	virtual bool instance_has(const Object *p_this) const = 0;

	virtual bool has_source_code() const = 0;
	virtual String get_source_code() const = 0;
	virtual void set_source_code(const String &p_code) = 0;
	// Compiles the source; the instances keep their values when `p_keep_state` is set.
	virtual Error reload(bool p_keep_state = false) = 0;

	virtual bool has_method(const StringName &p_method) const = 0;
	virtual MethodInfo get_method_info(const StringName &p_method) const = 0;
	virtual bool is_tool() const = 0;
	virtual bool is_valid() const = 0;
	virtual ScriptLanguage *get_language() const = 0;

	virtual bool has_script_signal(const StringName &p_signal) const = 0;
	virtual void get_script_signal_list(List<MethodInfo> *r_signals) const = 0;
	virtual bool get_property_default_value(const StringName &p_property, Variant &r_value) const = 0;
	virtual void get_script_method_list(List<MethodInfo> *p_list) const = 0;
	virtual void get_script_property_list(List<PropertyInfo> *p_list) const = 0;
	virtual void get_constants(HashMap<StringName, Variant> *p_constants) {}
	virtual void get_members(Set<StringName> *p_members) {}
	// Whether execution can stop on that line; if not, it stops on the next one.
	virtual bool is_line_breakable(int p_line) const { return true; }
};
