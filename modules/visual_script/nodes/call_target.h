// What the nodes that call methods and use properties have in common: on whom they do it.
#pragma once

#include "modules/visual_script/visual_script_node_helpers.h"

// Not registered: the classes below it bind its methods as their own.
class VisualScriptTargetNode : public QNRVisualScriptNode {
protected:
	// The values of the classes' own enumerations. Files may hold any other number.
	enum Target : int {
		TARGET_SELF,
		TARGET_NODE_PATH,
		TARGET_INSTANCE,
		TARGET_BASIC_TYPE,
		TARGET_SINGLETON,
	};

	int call_mode = TARGET_SELF;
	// The class of objects that aren't known yet.
	StringName base_type = "Object";
	String base_script;
	Variant::Type basic_type = Variant::NIL;
	NodePath base_path;

	// Whether the first input is what the node works on.
	bool _has_target_input() const { return call_mode == TARGET_INSTANCE || call_mode == TARGET_BASIC_TYPE; }
	PropertyInfo _get_target_port_info() const;
	PropertyInfo _get_pass_port_info() const;
	// Empty unless it is loaded.
	Ref<Script> _get_loaded_base_script() const;
	StringName resolve_base_type() const;
	// Says where the names of members are found; `p_of_type` is the first hint of their kind.
	void _offer_members(PropertyInfo &r_property, VisualScriptHint p_of_type) const;

	// What else changes with them, before the ports are told.
	virtual void _call_mode_changed() {}
	virtual void _base_script_changed() {}
	virtual void _basic_type_changed() {}
	virtual void _base_path_changed() {}

	void _set_call_mode(int p_mode) { _change(call_mode, p_mode, &VisualScriptTargetNode::_call_mode_changed); }
	template <typename V>
	void _change(V &r_member, const V &p_value, void (VisualScriptTargetNode::*p_changed)() = nullptr) {
		if (r_member != p_value) {
			r_member = p_value;
			if (p_changed) {
				(this->*p_changed)();
			}
			ports_changed_notify();
		}
	}

	template <typename T>
	static void _bind_bases() {
		bind_base_method<T>({ "set_base_type", "base_type" }, &T::set_base_type);
		bind_base_method<T>({ "get_base_type" }, &T::get_base_type);
		bind_base_method<T>({ "set_base_script", "base_script" }, &T::set_base_script);
		bind_base_method<T>({ "get_base_script" }, &T::get_base_script);
		bind_base_method<T>({ "set_basic_type", "basic_type" }, &T::set_basic_type);
		bind_base_method<T>({ "get_basic_type" }, &T::get_basic_type);
	}
	template <typename T>
	static void _bind_mode_and_path() {
		ClassDB::bind_method({ "set_call_mode", "mode" }, &T::set_call_mode);
		ClassDB::bind_method({ "get_call_mode" }, &T::get_call_mode);
		bind_base_method<T>({ "set_base_path", "base_path" }, &T::set_base_path);
		bind_base_method<T>({ "get_base_path" }, &T::get_base_path);
	}

public:
	void set_base_type(const StringName &p_type) { _change(base_type, p_type); }
	StringName get_base_type() const { return base_type; }
	void set_base_script(const String &p_path) { _change(base_script, p_path, &VisualScriptTargetNode::_base_script_changed); }
	String get_base_script() const { return base_script; }
	void set_basic_type(Variant::Type p_type) {
		_change(basic_type, to_variant_type(p_type), &VisualScriptTargetNode::_basic_type_changed);
	}
	Variant::Type get_basic_type() const { return basic_type; }
	void set_base_path(const NodePath &p_path) { _change(base_path, p_path, &VisualScriptTargetNode::_base_path_changed); }
	NodePath get_base_path() const { return base_path; }

	String get_output_sequence_port_text(int p_port) const override { return String(); }
	String get_category() const override { return "functions"; }
	OutputTypeEstimate estimate_output_type(const OutputTypeEstimate *p_inputs, int p_output) const override;
	void validate_property_info(PropertyInfo &r_property) const override;
};
