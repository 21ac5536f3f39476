#include "core/class_db.h"
#include "core/core_string_names.h"

#include <gtest/gtest.h>

int main(int p_argc, char **p_argv) {
	testing::InitGoogleTest(&p_argc, p_argv);
	StringName::setup();
	CoreNames::create();
	register_builtin_methods();

	const int result = RUN_ALL_TESTS();

	ClassDB::clear_property_defaults();
	ObjectDB::cleanup();
	ClassDB::cleanup();
	unregister_builtin_methods();
	CoreNames::release();
	StringName::cleanup();
	return result;
}
