#include "core/string_name.h"

#include <gtest/gtest.h>

int main(int p_argc, char **p_argv) {
	testing::InitGoogleTest(&p_argc, p_argv);
	StringName::setup();
	return RUN_ALL_TESTS();
}
