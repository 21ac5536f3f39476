/*
 * Runs the GoogleTest suite inside one set of core objects that the tests share: defaults for
 * sockets, addresses and files, the core types, the OS, the engine and the project settings.
 */
#include "core/engine/engine.h"
#include "core/engine/project_settings.h"
#include "core/files/dir_access.h"
#include "core/register_core_types.h"
#include "drivers/unix/ip_unix.h"
#include "drivers/unix/net_socket_posix.h"
#include "drivers/windows/dir_access_windows.h"
#include "drivers/windows/file_access_windows.h"
#include "tests/headless_os.h"

#include <cstdlib>
#include <gtest/gtest.h>

int main(int p_argc, char **p_argv) {
	// The threads of software OpenGL crash or hang once in very many viewports.
	setenv("LP_NUM_THREADS", "0", 1);
	testing::InitGoogleTest(&p_argc, p_argv);
	NetSocketPosix::make_default();
	IP_Unix::make_default();
	register_core_types();
	HeadlessOS *os = memnew(HeadlessOS);
	FileAccess::make_default<FileAccessWindows>();
	DirAccess::make_default<DirAccessWindows>();
	Engine *engine = memnew(Engine);
	memnew(ProjectSettings);

	const int result = RUN_ALL_TESTS();

	memdelete(ProjectSettings::get_singleton());
	memdelete(engine);
	// Registered before the OS was made, yet unregistered while it still exists, so this is not a
	// plain reversal.
	unregister_core_types();
	memdelete(os);
	return result;
}
