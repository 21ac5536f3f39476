/*
 * Checks what the registration at start-up leaves behind: parents of classes, whether they can be
 * instanced, a default setting and the singletons.
 */
#include "core/engine/engine.h"
#include "core/engine/project_settings.h"
#include "core/object/class_db.h"
#include "core/register_core_types.h"
#include "tests/core/text/text_cases.h"

// Registered when the test program starts.
TEST(RegisterCoreTypes, Classes) {
	// An empty parent marks the root. Where can_instance is false, the class is known but can't be
	// made by name.
	const struct {
		const char *name, *parent;
		bool can_instance;
	} cases[] = {
		{ "Object", "", true },
		{ "Script", "Resource", false },
		{ "InputEventMouse", "InputEventWithModifiers", false },
		{ "InputEventKey", "InputEventWithModifiers", true },
		{ "PHashTranslation", "Translation", true },
		{ "PackedDataContainerRef", "Reference", false },
		{ "AStar2D", "Reference", true },
	};
	for (const auto &c : cases) {
		EXPECT_EQ(plain(ClassDB::get_parent_class(c.name)), c.parent);
		EXPECT_EQ(ClassDB::can_instance(c.name), c.can_instance) << c.name;
	}
}

TEST(RegisterCoreTypes, SettingsAndSingletons) {
	register_core_settings();
	EXPECT_EQ(int(ProjectSettings::get_singleton()->get("network/limits/tcp/connect_timeout_seconds")), 30);
	register_core_singletons();
	// ProjectSettings existed before, as the line with the timeout shows. What is checked here is
	// that Engine finds the same object by name.
	EXPECT_EQ(Engine::get_singleton()->get_singleton_object("ProjectSettings"), ProjectSettings::get_singleton());
	EXPECT_TRUE(ClassDB::can_instance("Expression"));
}
