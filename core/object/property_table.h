// Long lists of properties as data, for classes with so many that a table reads better than calls:
//
//	static constexpr PropertyRow PROPERTIES[] = {
//		property_group("Lamp", "lamp_"),
//		{ Variant::REAL, "lamp_energy", "set_energy", "get_energy" },
//	};
//	bind_properties(get_class_static(), PROPERTIES);
//
// Their accessors are bound first.
#pragma once

#include "core/object/class_db.h"

struct PropertyRow {
	// Nil for a group.
	Variant::Type type;
	const char *name;
	const char *setter;
	const char *getter;
	uint32_t usage = PROPERTY_USAGE_DEFAULT;
	PropertyHint hint = PROPERTY_HINT_NONE;
	const char *hint_string = "";
	// What the accessors take first, unless it is -1.
	int index = -1;
};

constexpr PropertyRow property_group(const char *p_title, const char *p_prefix) {
	return { Variant::NIL, p_title, "", "", PROPERTY_USAGE_GROUP, PROPERTY_HINT_NONE, p_prefix };
}

template <size_t N>
void bind_properties(const StringName &p_class, const PropertyRow (&p_rows)[N]) {
	for (const PropertyRow &row : p_rows) {
		if (row.type == Variant::NIL) {
			ClassDB::add_property_group(p_class, row.name, row.hint_string);
		} else {
			ClassDB::add_property(
					p_class, PropertyInfo(row.type, row.name, row.hint, row.hint_string, row.usage), row.setter, row.getter, row.index);
		}
	}
}
