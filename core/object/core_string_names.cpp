/*
 * Makes and destroys the one set of names behind `CoreNames::get_singleton`.
 */
#include "core/object/core_string_names.h"

CoreNames *CoreNames::singleton = nullptr;

void CoreNames::create() {
	FAIL_IF(singleton);
	singleton = memnew(CoreNames);
}

void CoreNames::release() {
	memdelete(singleton);
	singleton = nullptr;
}
