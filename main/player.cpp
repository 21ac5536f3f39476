// The process entry: runs a project, or a script on its own.
#include "core/base/memory.h"
#include "main/main.h"
#include "platform/windows/os_windows.h"

#include <clocale>

// Laptops with two graphics chips look for these names and take the faster one.
extern "C" {
__attribute__((visibility("default"), used)) uint32_t NvOptimusEnablement = 1;
__attribute__((visibility("default"), used)) uint32_t AmdPowerXpressRequestHighPerformance = 1;
}

int main(int p_argc, char **p_argv) {
	OS_Windows::settle_standard_files();
	OS_Windows *os = memnew(OS_Windows);
	setlocale(LC_CTYPE, "");
	// Whatever the command line calls the program.
	const CharString executable = os->get_executable_path().utf8();
	const Error err = Main::setup(executable.get_data(), p_argc - 1, p_argv + 1);
	if (err == OK && Main::start()) {
		os->run();
	} else if (!os->is_exit_code_set()) {
		os->set_exit_code(err == OK ? 1 : 255);
	}
	Main::cleanup();
	const int exit_code = os->get_exit_code();
	memdelete(os);
	return exit_code;
}
