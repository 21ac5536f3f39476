/*
 * Implements the nodes that put out a constant: a free value, a resource, or a global, class,
 * built-in type or math constant. Each create_node_instance settles the value once and hands it to
 * a VisualScriptNodeInstanceConstant, so later edits of the node don't reach that instance's
 * choice. Where a constant is looked up by index or name and doesn't exist, the instance gets an
 * error text as well. The setters here end in ports_changed_notify, because what the node shows
 * depends on the choice.
 */
#include "modules/visual_script/nodes/constants.h"

#include "core/object/global_constants.h"

#include <limits>

// What is offered for a type or class: the constant that was chosen, or the first.
template <typename T>
static StringName choose_constant(const List<T> &p_names, const StringName &p_chosen) {
	// Names are compared as StringName because T is String for classes and StringName for built-in
	// types. From A and B, a chosen B stays B, a chosen C becomes A, and an empty list gives an
	// empty name.
	for (const T &name : p_names) {
		if (p_chosen == StringName(name)) {
			return p_chosen;
		}
	}
	return p_names.empty() ? StringName() : StringName(p_names.front()->get());
}

// Object with CONNECT_DEFERRED reads "Object.CONNECT_DEFERRED"; without a constant the owner's
// name stands alone.
static String get_constant_text(const String &p_of, const StringName &p_constant) {
	return p_constant == StringName() ? p_of : p_of + "." + p_constant;
}

// Constant

VisualScriptNodeInstance *QNRVisualScriptConstant::create_node_instance(VisualScriptInstance *p_instance) {
	// The graph may change what is in an array; the node stays as it was drawn.
	return memnew(VisualScriptNodeInstanceConstant(value.duplicate(true)));
}

// An unchanged type returns early and so keeps the value. Any other replaces it with the new
// type's default: 5 under INT becomes Vector2(0, 0) under VECTOR2.
void QNRVisualScriptConstant::set_constant_type(Variant::Type p_type) {
	if (p_type == type) {
		return;
	}
	type = p_type;
	Variant::CallError error;
	value = Variant::construct(type, nullptr, 0, error);
	ports_changed_notify();
}

void QNRVisualScriptConstant::validate_property_info(PropertyInfo &r_property) const {
	// The property is bound without a fixed type, so the current one is filled in here for the
	// editor. NIL has no value to edit, and usage 0 drops the property.
	if (r_property.name == "value") {
		r_property.type = to_variant_type(type);
		if (r_property.type == Variant::NIL) {
			r_property.usage = 0;
		}
	}
}

void QNRVisualScriptConstant::_bind_methods() {
	ClassDB::bind_method({ "set_constant_type", "type" }, &QNRVisualScriptConstant::set_constant_type);
	ClassDB::bind_method({ "get_constant_type" }, &QNRVisualScriptConstant::get_constant_type);
	ClassDB::bind_method({ "set_constant_value", "value" }, &QNRVisualScriptConstant::set_constant_value);
	ClassDB::bind_method({ "get_constant_value" }, &QNRVisualScriptConstant::get_constant_value);
	// In this order: a new type resets the value.
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "type", PROPERTY_HINT_ENUM, get_type_choices("Null")), "set_constant_type", "get_constant_type");
	BIND_PROPERTY(PropertyInfo(Variant::NIL, "value", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_DEFAULT | PROPERTY_USAGE_ANY_TYPE),
			"set_constant_value", "get_constant_value");
}

// Preload

VisualScriptNodeInstance *QNRVisualScriptPreload::create_node_instance(VisualScriptInstance *p_instance) {
	// Passes the reference on without duplicating it, so the graph and the node share one
	// resource.
	return memnew(VisualScriptNodeInstanceConstant(preload));
}

// The port is named after the resource's path if that is a file of its own, otherwise after the
// resource's name, and failing that after its class. An unnamed resource embedded in a scene thus
// shows its class.
PropertyInfo QNRVisualScriptPreload::get_output_value_port_info(int p_port) const {
	if (preload.is_null()) {
		return PropertyInfo(Variant::OBJECT, "<empty>");
	}
	PropertyInfo port(Variant::OBJECT, preload->get_path());
	port.hint = PROPERTY_HINT_RESOURCE_TYPE;
	// Has to be set before the name is chosen, which may fall back on it.
	port.hint_string = preload->get_class();
	if (!port.name.is_resource_file()) {
		port.name = preload->get_name().empty() ? port.hint_string : preload->get_name();
	}
	return port;
}

// Moves the path_changed connection along with the resource: the old one is disconnected while
// preload still holds it, then the new one is connected. Without this order the node would go on
// hearing from a resource it no longer shows.
void QNRVisualScriptPreload::set_preload(const Ref<Resource> &p_resource) {
	if (p_resource == preload) {
		return;
	}
	// The argument may be what only this node holds.
	const Ref<Resource> resource = p_resource;
	// Disconnecting a signal that isn't connected is an error in the engine, as is connecting one
	// twice, so both calls ask first.
	if (preload.is_valid() && preload->is_connected("path_changed", this, "hvk_preload_resource_path_changed")) {
		preload->disconnect("path_changed", this, "hvk_preload_resource_path_changed");
	}
	preload = resource;
	if (preload.is_valid() && !preload->is_connected("path_changed", this, "hvk_preload_resource_path_changed")) {
		preload->connect("path_changed", this, "hvk_preload_resource_path_changed");
	}
	ports_changed_notify();
}

void QNRVisualScriptPreload::hvk_preload_resource_path_changed() {
	// A resource whose path has become empty is let go, and set_preload drops this connection with
	// it. For any other change the port is just announced again, since its name comes from the
	// path.
	if (preload.is_valid() && preload->get_path().empty()) {
		set_preload(Ref<Resource>());
	}
	ports_changed_notify();
}

void QNRVisualScriptPreload::_bind_methods() {
	ClassDB::bind_method({ "set_preload", "resource" }, &QNRVisualScriptPreload::set_preload);
	ClassDB::bind_method({ "get_preload" }, &QNRVisualScriptPreload::get_preload);
	// Bound because the signal reaches the method by name; the strings in set_preload must match
	// this one.
	ClassDB::bind_method({ "hvk_preload_resource_path_changed" }, &QNRVisualScriptPreload::hvk_preload_resource_path_changed);
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "resource", PROPERTY_HINT_RESOURCE_TYPE, "Resource"), "set_preload", "get_preload");
}

// Global constant

static bool is_global_constant(int p_index) { return p_index >= 0 && p_index < GlobalConstants::get_global_constant_count(); }

// The setter takes any index, so the range is tested at each use. With 10 constants, 0 to 9 give a
// value, while -1 and 10 give 0 and the error text.
VisualScriptNodeInstance *QNRVisualScriptGlobalConstant::create_node_instance(VisualScriptInstance *p_instance) {
	return is_global_constant(index) ? memnew(VisualScriptNodeInstanceConstant(GlobalConstants::get_global_constant_value(index)))
									 : memnew(VisualScriptNodeInstanceConstant(0, "Invalid constant index, pick a valid global constant."));
}

// The type stays INT for an invalid index too; the port merely has no name.
PropertyInfo QNRVisualScriptGlobalConstant::get_output_value_port_info(int p_port) const {
	return PropertyInfo(Variant::INT, is_global_constant(index) ? GlobalConstants::get_global_constant_name(index) : "");
}

void QNRVisualScriptGlobalConstant::set_global_constant(int p_index) {
	index = p_index;
	ports_changed_notify();
}

void QNRVisualScriptGlobalConstant::_bind_methods() {
	ClassDB::bind_method({ "set_global_constant", "index" }, &QNRVisualScriptGlobalConstant::set_global_constant);
	ClassDB::bind_method({ "get_global_constant" }, &QNRVisualScriptGlobalConstant::get_global_constant);
	List<String> names;
	// An enumeration hint numbers its entries from 0, so adding the names by index makes a choice
	// equal to the index. That number is what gets stored, so a new order of the global constants
	// changes what stored graphs refer to.
	for (int i = 0; i < GlobalConstants::get_global_constant_count(); ++i) {
		names.push_back(GlobalConstants::get_global_constant_name(i));
	}
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "constant", PROPERTY_HINT_ENUM, join_names(names)), "set_global_constant", "get_global_constant");
}

// Class constant

VisualScriptNodeInstance *QNRVisualScriptClassConstant::create_node_instance(VisualScriptInstance *p_instance) {
	bool is_valid = false;
	const int value = ClassDB::get_integer_constant(base_type, constant, &is_valid);
	// A null text means that the value counts; otherwise the instance carries the message for the
	// user.
	return memnew(VisualScriptNodeInstanceConstant(value, is_valid ? nullptr : "Invalid constant name, pick a valid class constant."));
}

PropertyInfo QNRVisualScriptClassConstant::get_output_value_port_info(int p_port) const {
	return PropertyInfo(Variant::INT, get_constant_text(base_type, constant));
}

// The name isn't checked against base_type here. An unknown one is kept and turns into the error
// text when an instance is created.
void QNRVisualScriptClassConstant::set_class_constant(const StringName &p_name) {
	constant = p_name;
	ports_changed_notify();
}

void QNRVisualScriptClassConstant::set_base_type(const StringName &p_name) {
	base_type = p_name;
	List<String> names;
	// The last argument leaves out inherited constants, so the choice is among those that the
	// class itself declares. A constant that isn't in this list is replaced by the first one.
	ClassDB::get_integer_constant_list(base_type, &names, true);
	constant = choose_constant(names, constant);
	ports_changed_notify();
}

void QNRVisualScriptClassConstant::validate_property_info(PropertyInfo &r_property) const {
	// The names depend on base_type, which can change after binding, so the list is built anew at
	// each request.
	if (r_property.name == "constant") {
		List<String> names;
		ClassDB::get_integer_constant_list(base_type, &names, true);
		r_property.hint_string = join_names(names);
	}
}

void QNRVisualScriptClassConstant::_bind_methods() {
	ClassDB::bind_method({ "set_class_constant", "name" }, &QNRVisualScriptClassConstant::set_class_constant);
	ClassDB::bind_method({ "get_class_constant" }, &QNRVisualScriptClassConstant::get_class_constant);
	ClassDB::bind_method({ "set_base_type", "name" }, &QNRVisualScriptClassConstant::set_base_type);
	ClassDB::bind_method({ "get_base_type" }, &QNRVisualScriptClassConstant::get_base_type);
	// base_type comes first because its setter may replace the constant. Restored in this order,
	// the stored constant is set last and holds.
	BIND_PROPERTY(
			PropertyInfo(Variant::STRING, "base_type", PropertyHint(VISUAL_SCRIPT_HINT_CLASS), "Object"), "set_base_type", "get_base_type");
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "constant", PROPERTY_HINT_ENUM), "set_class_constant", "get_class_constant");
}

// Basic type constant

VisualScriptNodeInstance *QNRVisualScriptBasicTypeConstant::create_node_instance(VisualScriptInstance *p_instance) {
	bool is_valid = false;
	// Kept as a Variant, unlike a class constant's int, because a built-in type's constants can be
	// of other types: Vector2.ZERO is a Vector2.
	const Variant value = Variant::get_constant_value(to_variant_type(basic_type), constant, &is_valid);
	return memnew(VisualScriptNodeInstanceConstant(value, is_valid ? nullptr : "Invalid constant name, pick a valid basic type constant."));
}

String QNRVisualScriptBasicTypeConstant::get_text() const {
	return get_constant_text(Variant::get_type_name(to_variant_type(basic_type)), constant);
}

// Any name is accepted, as for a class constant; the lookup in create_node_instance decides
// whether it exists.
void QNRVisualScriptBasicTypeConstant::set_basic_type_constant(const StringName &p_name) {
	constant = p_name;
	ports_changed_notify();
}

void QNRVisualScriptBasicTypeConstant::set_basic_type(Variant::Type p_type) {
	basic_type = p_type;
	List<StringName> names;
	Variant::get_constants_for_type(to_variant_type(basic_type), &names);
	// From Vector2 to Vector3 a chosen ZERO stays, as both types have it. A type without
	// constants, such as BOOL, leaves the name empty.
	constant = choose_constant(names, constant);
	ports_changed_notify();
}

void QNRVisualScriptBasicTypeConstant::validate_property_info(PropertyInfo &r_property) const {
	if (r_property.name == "constant") {
		List<StringName> names;
		Variant::get_constants_for_type(to_variant_type(basic_type), &names);
		// Without names there is nothing to choose, so the property is dropped. The class
		// constant's property stays in that case, with an empty list.
		if (names.empty()) {
			r_property.usage = 0;
		} else {
			r_property.hint_string = join_names(names);
		}
	}
}

void QNRVisualScriptBasicTypeConstant::_bind_methods() {
	ClassDB::bind_method({ "set_basic_type", "name" }, &QNRVisualScriptBasicTypeConstant::set_basic_type);
	ClassDB::bind_method({ "get_basic_type" }, &QNRVisualScriptBasicTypeConstant::get_basic_type);
	ClassDB::bind_method({ "set_basic_type_constant", "name" }, &QNRVisualScriptBasicTypeConstant::set_basic_type_constant);
	ClassDB::bind_method({ "get_basic_type_constant" }, &QNRVisualScriptBasicTypeConstant::get_basic_type_constant);
	// The type precedes the constant for the same reason as above: set_basic_type may choose
	// another name, which the stored one then overrides.
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "basic_type", PROPERTY_HINT_ENUM, get_type_choices("Null")), "set_basic_type", "get_basic_type");
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "constant", PROPERTY_HINT_ENUM), "set_basic_type_constant", "get_basic_type_constant");
}

// Math constant

static constexpr struct {
	// Used both as the port's name and as the entry in the editor's list. The table is indexed by
	// the chosen constant, so its rows must keep the order of the enumeration.
	const char *name;
	// Graphs get them in single precision.
	float value;
} MATH_CONSTANTS[QNRVisualScriptMathConstant::MATH_CONSTANT_MAX] = {
	{ "One", 1 },
	{ "PI", 3.141592653589793 },
	{ "PI/2", 1.5707963267948966 },
	{ "TAU", 6.283185307179586 },
	{ "E", 2.718281828459045 },
	{ "Sqrt2", 1.4142135623730951 },
	{ "INF", std::numeric_limits<float>::infinity() },
	{ "NAN", -std::numeric_limits<float>::quiet_NaN() },
};

VisualScriptNodeInstance *QNRVisualScriptMathConstant::create_node_instance(VisualScriptInstance *p_instance) {
	// The setter stores any number, so the range is tested before the table is read;
	// MATH_CONSTANT_MAX is the count and already lies outside. PI comes out as about 3.14159274
	// because the table holds floats. The fallback is 0.0 rather than 0 to stay a REAL.
	return constant >= 0 && constant < MATH_CONSTANT_MAX
			? memnew(VisualScriptNodeInstanceConstant(MATH_CONSTANTS[constant].value))
			: memnew(VisualScriptNodeInstanceConstant(0.0, "Invalid constant index, pick a valid math constant."));
}

PropertyInfo QNRVisualScriptMathConstant::get_output_value_port_info(int p_port) const {
	// Needs the same range test, as ports are described for an invalid choice too.
	return PropertyInfo(Variant::REAL, constant >= 0 && constant < MATH_CONSTANT_MAX ? MATH_CONSTANTS[constant].name : "");
}

void QNRVisualScriptMathConstant::set_math_constant(MathConstant p_which) {
	constant = p_which;
	ports_changed_notify();
}

void QNRVisualScriptMathConstant::_bind_methods() {
	ClassDB::bind_method({ "set_math_constant", "which" }, &QNRVisualScriptMathConstant::set_math_constant);
	ClassDB::bind_method({ "get_math_constant" }, &QNRVisualScriptMathConstant::get_math_constant);
	List<String> names;
	// Follows the table's order, so the position picked in the editor is the index into
	// MATH_CONSTANTS.
	for (const auto &entry : MATH_CONSTANTS) {
		names.push_back(entry.name);
	}
	BIND_PROPERTY(PropertyInfo(Variant::INT, "constant", PROPERTY_HINT_ENUM, join_names(names)), "set_math_constant", "get_math_constant");
	BIND_ENUM_CONSTANT(MATH_CONSTANT_ONE);
	BIND_ENUM_CONSTANT(MATH_CONSTANT_PI);
	BIND_ENUM_CONSTANT(MATH_CONSTANT_HALF_PI);
	BIND_ENUM_CONSTANT(MATH_CONSTANT_TAU);
	BIND_ENUM_CONSTANT(MATH_CONSTANT_E);
	BIND_ENUM_CONSTANT(MATH_CONSTANT_SQRT2);
	BIND_ENUM_CONSTANT(MATH_CONSTANT_INF);
	BIND_ENUM_CONSTANT(MATH_CONSTANT_NAN);
	BIND_ENUM_CONSTANT(MATH_CONSTANT_MAX);
}
