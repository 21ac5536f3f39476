// What the console shows of failures.
#include "core/engine/main_loop.h"
#include "platform/windows/crash_handler.h"
#include "platform/windows/windows_terminal_logger.h"
#include "tests/headless_os.h"

#include <csignal>
#include <gtest/gtest.h>
#include <pty.h>
#include <unistd.h>

namespace {

// Volatile, as linkers refuse calls to a fixed place.
int *volatile NOWHERE = reinterpret_cast<int *>(16);

// Kept out of line so that it has a stack frame of its own; the first pattern wants its name at
// entry 0.
[[gnu::noinline]] void write_to(int *p_place) { *p_place = 1; }

// The sanitizer would look at the function first.
__attribute__((no_sanitize("undefined"))) void call_nowhere() { reinterpret_cast<void (*)()>(NOWHERE)(); }

// It is started with 1 and counts up, so the stack runs out before 0 could come. The addition
// after the call keeps the recursion from becoming a loop, and the volatile array makes each level
// take at least 4 KiB.
[[gnu::noinline]] int recurse(int p_depth) {
	volatile char room[4096] = {};
	return p_depth == 0 ? 0 : recurse(p_depth + 1) + room[p_depth % sizeof(room)];
}

class LastWords : public MainLoop {
	OBJECT_CLASS(LastWords, MainLoop);

protected:
	void _notification(int p_what) {
		if (p_what == NOTIFICATION_CRASH) {
			fputs("The main loop knows.\n", stderr);
			// The second crash is the last.
			write_to(NOWHERE);
		}
	}
};

// Runs in the child process that EXPECT_EXIT makes, so the signal actions, the guard and the main
// loop don't reach other tests. The default actions have to be set before install(), or they would
// undo handlers that it has set.
void crash(void (*p_crash)(), bool p_disabled = false) {
	// A sanitizer would have its own say in the end.
	for (const int number : { SIGSEGV, SIGABRT }) {
		signal(number, SIG_DFL);
	}
	static CrashGuard guard;
	guard.set_message("Tell us.");
	guard.install();
	if (p_disabled) {
		guard.disable();
	}
	HeadlessOS::get()->set_main_loop(memnew(LastWords));
	p_crash();
}

TEST(CrashHandlerDeathTest, prints_a_backtrace_and_ends_by_the_same_signal) {
	const auto write_to_nowhere = [] { write_to(NOWHERE); };
	// An emulator has a last word.
	const std::string end = "(qemu: .*)?$";
	EXPECT_EXIT(crash(write_to_nowhere), testing::KilledBySignal(SIGSEGV),
			"^CrashHandlerException: Program crashed\nDumping the backtrace. Tell us.\n"
			"\\[0\\] .*write_to\\(int\\*\\) \\(.*test_crash_handler.cpp:[0-9]+\\)\n"
			"\\[1\\] .*test_crash_handler.cpp.*main.*-- END OF BACKTRACE --\n.*The main loop knows.\n" +
					end);
	// No function lies at address 16, so entry 0 has no name and the caller comes at entry 1.
	EXPECT_EXIT(crash(call_nowhere), testing::KilledBySignal(SIGSEGV),
			"\\[0\\] <couldn't map PC to fn name>\n\\[1\\] .*crash_handler.cpp.*main");
	EXPECT_EXIT(crash([] { recurse(1); }), testing::KilledBySignal(SIGSEGV), "\\[255\\] .*recurse.*\n-- END OF BACKTRACE --\n");
	EXPECT_EXIT(crash(abort), testing::KilledBySignal(SIGABRT), "abort.*-- END OF BACKTRACE --\n");
	// The end follows the start directly here: with the guard disabled neither a backtrace nor the
	// main loop's line may appear.
	EXPECT_EXIT(crash(write_to_nowhere, true), testing::KilledBySignal(SIGSEGV), "^" + end);
}

TEST(WindowsTerminalLogger, colours_reports_on_a_terminal_only) {
	// Puts p_output in the place of stderr for one report, then reads that report from the other
	// end. The duplicate brings the real stderr back.
	const auto log_to = [](int p_output, int p_input, const char *p_rationale, ErrorType p_type) {
		const int previous = dup(STDERR_FILENO);
		dup2(p_output, STDERR_FILENO);
		WindowsTerminalLogger().log_error("Lamp::light", "lamp.cpp", 7, "Condition is true.", p_rationale, p_type);
		dup2(previous, STDERR_FILENO);
		close(previous);
		char text[1024] = {};
		EXPECT_GT(read(p_input, text, sizeof(text) - 1), 0);
		return std::string(text);
	};
	int terminal[2];
	ASSERT_EQ(openpty(&terminal[0], &terminal[1], nullptr, nullptr, nullptr), 0);
	int pipe_ends[2];
	ASSERT_EQ(pipe(pipe_ends), 0);
	// The terminal itself turns each line feed into "\r\n"; the pipe below passes it on as it is.
	EXPECT_EQ(log_to(terminal[1], terminal[0], "Too dark.", ERROR_TYPE_ERROR),
			"\x1b[1;31mERROR: \x1b[0;1mToo dark.\r\n\x1b[0;31m   At: \x1b[0mlamp.cpp:7\r\n");
	EXPECT_EQ(log_to(terminal[1], terminal[0], "", ERROR_TYPE_WARNING),
			"\x1b[1;33mWARNING: Lamp::light: \x1b[0;1mCondition is true.\r\n\x1b[0;33m     At: \x1b[0mlamp.cpp:7\r\n");
	EXPECT_EQ(log_to(pipe_ends[1], pipe_ends[0], "Too dark.", ERROR_TYPE_ERROR),
			"**ERROR**: Too dark.\n   At: lamp.cpp:7:Lamp::light() - Condition is true.\n");
	for (const int end : { terminal[0], terminal[1], pipe_ends[0], pipe_ends[1] }) {
		close(end);
	}
}

} // namespace
