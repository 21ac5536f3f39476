/*
 * Makes both regex classes known to ClassDB, matches before expressions.
 */
#include "modules/regex/register_types.h"

#include "core/object/class_db.h"
#include "modules/regex/regex.h"

void register_regex_types() {
	ClassDB::register_class<RegExMatch>();
	ClassDB::register_class<RegEx>();
}

void unregister_regex_types() {}
