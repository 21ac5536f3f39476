#include "core/class_db.h"
#include "core/core_string_names.h"
#include "core/engine.h"
#include "core/message_queue.h"
#include "core/os/dir_access.h"
#include "core/project_settings.h"
#include "drivers/windows/dir_access_windows.h"
#include "drivers/windows/file_access_windows.h"
#include "tests/headless_os.h"

#include <gtest/gtest.h>

int main(int p_argc, char **p_argv) {
	testing::InitGoogleTest(&p_argc, p_argv);
	StringName::setup();
	CoreNames::create();
	register_builtin_methods();
	HeadlessOS *os = memnew(HeadlessOS);
	FileAccess::make_default<FileAccessWindows>();
	DirAccess::make_default<DirAccessWindows>();
	Engine *engine = memnew(Engine);
	memnew(ProjectSettings);

	const int result = RUN_ALL_TESTS();

	memdelete(ProjectSettings::get_singleton());
	memdelete(engine);
	ClassDB::clear_property_defaults();
	ObjectDB::cleanup();
	ClassDB::cleanup();
	memdelete(os);
	unregister_builtin_methods();
	CoreNames::release();
	StringName::cleanup();
	return result;
}
