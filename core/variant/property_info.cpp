/*
 * Turns property and method records into dictionaries and back. A method's dictionary nests one
 * property dictionary for each argument and one for the result, so `MethodInfo` builds on the
 * `PropertyInfo` conversions in both directions. Reading starts from a default record and
 * overwrites only what the dictionary has.
 */
#include "core/variant/property_info.h"

PropertyInfo::PropertyInfo(Variant::Type p_type, const String &p_name, PropertyHint p_hint, const String &p_hint_string, uint32_t p_usage,
		const StringName &p_class_name) :
		type(p_type),
		name(p_name), class_name(p_hint == PROPERTY_HINT_RESOURCE_TYPE ? StringName(p_hint_string) : p_class_name), hint(p_hint),
		hint_string(p_hint_string), usage(p_usage) {}

PropertyInfo::operator Dictionary() const {
	Dictionary dict;
	dict["name"] = name;
	dict["class_name"] = class_name;
	dict["type"] = type;
	dict["hint"] = hint;
	dict["hint_string"] = hint_string;
	dict["usage"] = usage;
	return dict;
}

PropertyInfo PropertyInfo::from_dict(const Dictionary &p_dict) {
	PropertyInfo info;
	// An absent key keeps the member's default: an empty dictionary gives type nil and usage 1 | 2
	// | 4 = 7. The class name is not derived from the hint string here.
	if (const Variant *value = p_dict.getptr("type")) {
		info.type = Variant::Type(int(*value));
	}
	if (const Variant *value = p_dict.getptr("name")) {
		info.name = *value;
	}
	if (const Variant *value = p_dict.getptr("class_name")) {
		info.class_name = *value;
	}
	if (const Variant *value = p_dict.getptr("hint")) {
		info.hint = PropertyHint(int(*value));
	}
	if (const Variant *value = p_dict.getptr("hint_string")) {
		info.hint_string = *value;
	}
	if (const Variant *value = p_dict.getptr("usage")) {
		info.usage = *value;
	}
	return info;
}

MethodInfo::operator Dictionary() const {
	Array arguments;
	for (const PropertyInfo &argument : args) {
		// The conversion is spelled out because C++ won't chain two user-defined ones, to
		// `Dictionary` and then to `Variant`.
		arguments.push_back(Dictionary(argument));
	}
	Array defaults;
	for (const Variant &value : default_args) {
		defaults.push_back(value);
	}
	Dictionary dict;
	dict["name"] = name;
	dict["args"] = arguments;
	dict["default_args"] = defaults;
	dict["flags"] = flags;
	dict["id"] = id;
	dict["return"] = Dictionary(return_value);
	return dict;
}

MethodInfo MethodInfo::from_dict(const Dictionary &p_dict) {
	MethodInfo info;
	if (const Variant *value = p_dict.getptr("name")) {
		info.name = *value;
	}
	if (const Variant *value = p_dict.getptr("args")) {
		// The loop keeps the converted array alive. An element that is no dictionary converts to
		// an empty one and still adds a default argument.
		for (const Variant &argument : value->operator Array()) {
			info.args.push_back(PropertyInfo::from_dict(argument));
		}
	}
	if (const Variant *value = p_dict.getptr("default_args")) {
		for (const Variant &argument : value->operator Array()) {
			info.default_args.push_back(argument);
		}
	}
	if (const Variant *value = p_dict.getptr("return")) {
		info.return_value = PropertyInfo::from_dict(*value);
	}
	if (const Variant *value = p_dict.getptr("flags")) {
		info.flags = *value;
	}
	return info;
}

bool MethodInfo::operator<(const MethodInfo &p_info) const { return id == p_info.id ? name < p_info.name : id < p_info.id; }
