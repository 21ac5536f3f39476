// Other programs: started directly, never through a shell, so that arguments are just arguments.
#include "core/engine/project_settings.h"
#include "core/files/dir_access.h"
#include "core/files/file_access.h"
#include "core/text/string_builder.h"
#include "core/text/ustring.h"
#include "platform/windows/os_windows.h"
#include "servers/visual/companion_memory.h"

#include <csignal>
#include <fcntl.h>
#include <spawn.h>
#include <string>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

// Returns the process id, or -1 when the program can't start. Its output goes to `p_output`, if that is a descriptor. Without a path
// the first argument names the program.
int OS_Windows::_start_process(const String &p_path, const List<String> &p_arguments, int p_output, bool p_with_errors) const {
	std::vector<std::string> texts;
	if (!p_path.empty() || p_arguments.empty()) {
		texts.emplace_back(p_path.utf8().get_data());
	}
	for (const String &argument : p_arguments) {
		texts.emplace_back(argument.utf8().get_data());
	}
	std::vector<char *> arguments;
	for (std::string &text : texts) {
		arguments.push_back(text.data());
	}
	arguments.push_back(nullptr);

	posix_spawn_file_actions_t actions;
	posix_spawn_file_actions_init(&actions);
	if (p_output != -1) {
		posix_spawn_file_actions_adddup2(&actions, p_output, STDOUT_FILENO);
		if (p_with_errors) {
			posix_spawn_file_actions_adddup2(&actions, p_output, STDERR_FILENO);
		}
	}
	// The project's files and connections are none of its business.
	posix_spawn_file_actions_addclosefrom_np(&actions, STDERR_FILENO + 1);
	// It would inherit that this program ignores closed pipes.
	posix_spawnattr_t attributes;
	posix_spawnattr_init(&attributes);
	sigset_t pipe_signal;
	sigemptyset(&pipe_signal);
	sigaddset(&pipe_signal, SIGPIPE);
	posix_spawnattr_setsigdefault(&attributes, &pipe_signal);
	posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGDEF);
	pid_t pid;
	environment_lock.read_lock();
	const int error = posix_spawnp(&pid, arguments[0], &actions, &attributes, arguments.data(), environ);
	environment_lock.read_unlock();
	posix_spawnattr_destroy(&attributes);
	posix_spawn_file_actions_destroy(&actions);
	return error ? -1 : pid;
}

static int wait_for_process(pid_t p_pid) {
	int status = 0;
	while (waitpid(p_pid, &status, 0) == -1 && errno == EINTR) {
	}
	// As shells report it.
	return WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
}

// Each line by itself, so that one with odd bytes doesn't spoil the others. What can't stand in a text becomes a blank.
static String decode_output(std::string p_output) {
	std::replace(p_output.begin(), p_output.end(), '\0', ' ');
	StringBuilder text;
	for (size_t from = 0; from < p_output.size();) {
		const size_t end = MIN(p_output.find('\n', from), p_output.size() - 1) + 1;
		text.append_string(OS::get_singleton()->string_from_native(p_output.substr(from, end - from).c_str()));
		from = end;
	}
	return text.build();
}

static std::string read_all(int p_descriptor) {
	std::string text;
	char buffer[4096];
	ssize_t count;
	while ((count = read(p_descriptor, buffer, sizeof(buffer))) > 0 || (count == -1 && errno == EINTR)) {
		text.append(buffer, MAX<ssize_t>(count, 0));
	}
	return text;
}

Error OS_Windows::execute(const String &p_path, const List<String> &p_arguments, bool p_blocking, int64_t *r_child_id, String *r_pipe,
		int *r_exitcode, bool p_read_stderr) {
	if (!p_blocking) {
		const pid_t pid = _start_process(p_path, p_arguments);
		FAIL_IF_V(pid == -1, ERR_CANT_FORK, "Can't start program: " + p_path + ".");
		MutexLock lock(children_mutex);
		// Those that have ended meanwhile are done with.
		for (Set<int64_t>::Element *E = children.front(); E;) {
			Set<int64_t>::Element *next = E->next();
			if (waitpid(pid_t(E->get()), nullptr, WNOHANG) != 0) {
				children.erase(E);
			}
			E = next;
		}
		children.insert(pid);
		if (r_child_id) {
			*r_child_id = pid;
		}
		return OK;
	}

	int ends[2] = { -1, -1 };
	FAIL_IF_V(r_pipe && pipe2(ends, O_CLOEXEC) != 0, ERR_CANT_OPEN);
	const pid_t pid = _start_process(p_path, p_arguments, ends[1], p_read_stderr);
	if (r_pipe) {
		close(ends[1]);
		*r_pipe += decode_output(read_all(ends[0]));
		close(ends[0]);
	}
	FAIL_IF_V(pid == -1 && !r_pipe, ERR_CANT_FORK, "Can't start program: " + p_path + ".");
	FAIL_IF_V(pid == -1, ERR_CANT_OPEN, "Can't start program: " + p_path + ".");
	const int exit_code = wait_for_process(pid);
	if (r_exitcode) {
		*r_exitcode = exit_code;
	}
	return OK;
}

Error OS_Windows::kill(int64_t p_pid) {
	if (p_pid == getpid()) {
		_exit(0);
	}
	MutexLock lock(children_mutex);
	FAIL_IF_V(!children.erase(p_pid), FAILED, "This program has started no such process, or it has ended.");
	// The id stays taken until it has been waited for, so it can't be another program's by now.
	const bool is_killed = ::kill(pid_t(p_pid), SIGKILL) == 0;
	wait_for_process(pid_t(p_pid));
	if (get_xr_mode()) {
		TanoruSharedMemory::get_singleton()->write_closed_status();
	}
	return is_killed ? OK : FAILED;
}

int OS_Windows::get_process_id() const { return getpid(); }

Error OS_Windows::shell_open(const String &p_uri) {
	List<String> arguments;
	arguments.push_back(p_uri);
	return execute("xdg-open", arguments, false) == OK ? OK : FAILED;
}

void OS_Windows::hvk_check_for_update(bool p_back_update) {
	const String directory = get_executable_path().get_base_dir();
	const String updater = directory.get_base_dir().get_base_dir().plus_file("Update.exe");
	// Players bring newer updaters with them.
	const String new_updater = directory.plus_file("Update.exe");
	const DirAccessRef dir(DirAccess::create(DirAccess::ACCESS_FILESYSTEM));
	const bool has_updater = dir->file_exists(updater);
	const bool has_new_updater = dir->file_exists(new_updater);
	FAIL_IF(!has_updater && !has_new_updater, "update file is missing!" + updater);
	const String server = global_def("application/config/update_server", "");
	FAIL_IF(server.empty(), "There is no server to update from: \"application/config/update_server\" is empty.");

	if (has_new_updater && (!has_updater || FileAccess::get_md5(new_updater) != FileAccess::get_md5(updater))) {
		if (dir->copy(new_updater, updater) == OK && chmod(updater.utf8().get_data(), 0755) == 0) {
			dir->remove(new_updater);
		} else {
			PRINT_ERROR("Can't replace " + updater + ".");
		}
	}
	List<String> arguments;
	arguments.push_back(p_back_update ? "--backUpdate" : "--updateHVK");
	arguments.push_back(server.plus_file("orvane/update/"));
	arguments.push_back("QNR2023/express/");
	arguments.push_back(itos(get_process_id()));
	execute(updater, arguments, false);
}
