// Values that stand in the graph itself, and named constants: of the engine, of classes, of built-in types and of mathematics.
#pragma once

#include "modules/visual_script/visual_script_node_helpers.h"

// The type and the value are two separate settings. The port is announced with `type`, while the
// value is handed out as it stands, so nothing in this class makes sure that the two agree.
class QNRVisualScriptConstant : public VisualScriptValueNode {
	OBJECT_CLASS(QNRVisualScriptConstant, QNRVisualScriptNode);

	// Only says what the value should be.
	Variant::Type type = Variant::NIL;
	// Holds nil until it is set. `set_constant_value` passes the new value on without looking at
	// `type`.
	Variant value;

protected:
	static void _bind_methods();

public:
	// The port takes its name from the value's text, so a constant of 5 has a port called "5".
	// `p_port` makes no difference.
	PropertyInfo get_output_value_port_info(int p_port) const override { return PropertyInfo(to_variant_type(type), String(value)); }
	String get_caption() const override { return "Constant"; }
	String get_category() const override { return "constants"; }
	VisualScriptNodeInstance *create_node_instance(VisualScriptInstance *p_instance) override;
	void validate_property_info(PropertyInfo &r_property) const override;

	// Another type brings its default value.
	void set_constant_type(Variant::Type p_type);
	Variant::Type get_constant_type() const { return type; }
	// The port's name is made from the value, so a new value changes the port as well as the data.
	// That is why the node itself goes to the helper along with the field.
	void set_constant_value(const Variant &p_value) { change_setting(this, value, p_value); }
	Variant get_constant_value() const { return value; }
};

// A resource that is loaded with the script.
class QNRVisualScriptPreload : public VisualScriptValueNode {
	OBJECT_CLASS(QNRVisualScriptPreload, QNRVisualScriptNode);

	// The counted reference keeps the resource alive for as long as the node holds it. It is null
	// until one is set.
	Ref<Resource> preload;

protected:
	static void _bind_methods();

public:
	PropertyInfo get_output_value_port_info(int p_port) const override;
	String get_caption() const override { return "Preload"; }
	String get_category() const override { return "data"; }
	VisualScriptNodeInstance *create_node_instance(VisualScriptInstance *p_instance) override;

	void set_preload(const Ref<Resource> &p_resource);
	Ref<Resource> get_preload() const { return preload; }
	// The port is named after the path. A resource that loses it is let go.
	void hvk_preload_resource_path_changed();
};

// Keeps a position in a table instead of a name, so its meaning depends on the order of that
// table.
class QNRVisualScriptGlobalConstant : public VisualScriptValueNode {
	OBJECT_CLASS(QNRVisualScriptGlobalConstant, QNRVisualScriptNode);

	// In the table of global constants.
	int index = 0;

protected:
	static void _bind_methods();

public:
	PropertyInfo get_output_value_port_info(int p_port) const override;
	String get_caption() const override { return "Global Constant"; }
	String get_category() const override { return "constants"; }
	VisualScriptNodeInstance *create_node_instance(VisualScriptInstance *p_instance) override;

	// Takes the position, not the constant's own value: 3 means the entry at position 3, whatever
	// number that entry stands for.
	void set_global_constant(int p_index);
	int get_global_constant() { return index; }
};

// Keeps two names and not the number behind them, so the value has to be looked up from both.
class QNRVisualScriptClassConstant : public VisualScriptValueNode {
	OBJECT_CLASS(QNRVisualScriptClassConstant, QNRVisualScriptNode);

	// A new node starts with a real class, while its constant is still empty.
	StringName base_type = "Object";
	// Means something only together with `base_type`, as two classes may use one name for
	// different values.
	StringName constant;

protected:
	static void _bind_methods();

public:
	PropertyInfo get_output_value_port_info(int p_port) const override;
	String get_caption() const override { return "Class Constant"; }
	String get_category() const override { return "constants"; }
	VisualScriptNodeInstance *create_node_instance(VisualScriptInstance *p_instance) override;
	void validate_property_info(PropertyInfo &r_property) const override;

	// Set the class first. `set_base_type` replaces a constant that the new class doesn't have, so
	// a name set before it can be lost.
	void set_class_constant(const StringName &p_name);
	StringName get_class_constant() { return constant; }
	// Keeps the constant when the class has one of that name, else takes its first.
	void set_base_type(const StringName &p_name);
	StringName get_base_type() { return base_type; }
};

class QNRVisualScriptBasicTypeConstant : public VisualScriptValueNode {
	OBJECT_CLASS(QNRVisualScriptBasicTypeConstant, QNRVisualScriptNode);

	// Serves both as the type whose constants can be chosen and as the type of the output port.
	Variant::Type basic_type = Variant::NIL;
	StringName constant;

protected:
	static void _bind_methods();

public:
	PropertyInfo get_output_value_port_info(int p_port) const override { return PropertyInfo(to_variant_type(basic_type), "value"); }
	String get_caption() const override { return "Basic Constant"; }
	String get_text() const override;
	String get_category() const override { return "constants"; }
	VisualScriptNodeInstance *create_node_instance(VisualScriptInstance *p_instance) override;
	void validate_property_info(PropertyInfo &r_property) const override;

	void set_basic_type_constant(const StringName &p_name);
	StringName get_basic_type_constant() const { return constant; }
	// As `set_base_type` does.
	void set_basic_type(Variant::Type p_type);
	Variant::Type get_basic_type() const { return basic_type; }
};

class QNRVisualScriptMathConstant : public VisualScriptValueNode {
	OBJECT_CLASS(QNRVisualScriptMathConstant, QNRVisualScriptNode);

public:
	// The numbers run on from 0, so a new constant in the middle would shift those after it. As
	// the underlying type is fixed to int, a cast can bring in numbers that none of the names has.
	enum MathConstant : int {
		MATH_CONSTANT_ONE,
		MATH_CONSTANT_PI,
		MATH_CONSTANT_HALF_PI,
		MATH_CONSTANT_TAU,
		MATH_CONSTANT_E,
		MATH_CONSTANT_SQRT2,
		MATH_CONSTANT_INF,
		MATH_CONSTANT_NAN,
		// Not a constant but their count, which is 8: a usable value is at least 0 and below this.
		MATH_CONSTANT_MAX,
	};

private:
	MathConstant constant = MATH_CONSTANT_ONE;

protected:
	static void _bind_methods();

public:
	PropertyInfo get_output_value_port_info(int p_port) const override;
	String get_caption() const override { return "Math Constant"; }
	String get_category() const override { return "constants"; }
	VisualScriptNodeInstance *create_node_instance(VisualScriptInstance *p_instance) override;

	void set_math_constant(MathConstant p_which);
	MathConstant get_math_constant() { return constant; }
};
