// Another program that a test talks to. It ends with this object.
#pragma once

#include <csignal>
#include <string>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>
#include <utility>
#include <vector>

class Process {
	pid_t _pid = -1;
	// The program's input and output.
	int _socket = -1;

public:
	explicit Process(const std::vector<std::string> &p_command) {
		std::vector<char *> arguments;
		for (const std::string &argument : p_command) {
			arguments.push_back(const_cast<char *>(argument.c_str()));
		}
		arguments.push_back(nullptr);
		int ends[2];
		if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) {
			return;
		}
		_socket = ends[0];
		_pid = fork();
		if (_pid == 0) {
			// It may wait for this program for ever when that is stopped from outside.
			prctl(PR_SET_PDEATHSIG, SIGKILL);
			for (const int descriptor : { STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO }) {
				dup2(ends[1], descriptor);
			}
			execvp(arguments[0], arguments.data());
			_exit(127);
		}
		close(ends[1]);
	}
	~Process() {
		if (_pid > 0) {
			kill(_pid, SIGKILL);
			waitpid(_pid, nullptr, 0);
		}
		close(_socket);
	}
	Process(const Process &) = delete;
	Process &operator=(const Process &) = delete;

	// Lost when the program has ended.
	void write(const std::string &p_text) { send(_socket, p_text.data(), p_text.size(), MSG_NOSIGNAL); }
	// What the program says until it has said this, or until it ends. Nothing is read beyond.
	std::string read_until(const std::string &p_end) {
		std::string text;
		char byte;
		while (!text.ends_with(p_end) && read(_socket, &byte, 1) == 1) {
			text += byte;
		}
		return text;
	}
	std::string read_all() { return read_until(std::string(1, '\0')); }
	// Waits for the end and says how the program went: its exit code, or -1 when something else ended it.
	int wait() {
		int status = 0;
		waitpid(std::exchange(_pid, -1), &status, 0);
		return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
	}

	static bool exists(const std::string &p_program) { return system(("command -v " + p_program + " >/dev/null").c_str()) == 0; }
};
