// The process entry: runs a project, or a script on its own.
#include "core/os/main_loop.h"
#include "main/console_os.h"
#include "main/main.h"

int main(int p_argc, char **p_argv) {
	OS *os = memnew(ConsoleOS);
	const Error err = Main::setup(p_argv[0], p_argc - 1, p_argv + 1);
	if (err == OK && Main::start()) {
		os->get_main_loop()->init();
		while (!Main::iteration()) {
		}
		os->get_main_loop()->finish();
	} else if (!os->is_exit_code_set()) {
		os->set_exit_code(err == OK ? 1 : 255);
	}
	Main::cleanup();
	const int exit_code = os->get_exit_code();
	memdelete(os);
	return exit_code;
}
