/*
 * Checks how StartupOptions reads a command line: which arguments make it give up, which it takes
 * over, and which it drops with a warning. Each case builds a Parsed, whose constructor runs the
 * parser while standard output is captured, so that the result, the options and the printed text
 * can be compared afterwards. The time scale goes to the Engine singleton instead and outlives the
 * Parsed, so a test that changes it has to put it back to 1 for the tests that follow.
 */
#include "core/engine/engine.h"
#include "main/startup_options.h"
#include "tests/headless_os.h"

#include <gtest/gtest.h>

namespace {

struct Parsed {
	StartupOptions options;
	bool is_understood = false;
	std::string printed;

	explicit Parsed(std::vector<const char *> p_arguments) {
		testing::internal::CaptureStdout();
		is_understood = options.parse(int(p_arguments.size()), const_cast<char **>(p_arguments.data()));
		// Text that still waits in the C buffer has to reach the captured stream before that is
		// read back.
		fflush(stdout);
		printed = testing::internal::GetCapturedStdout();
	}

	// The brackets keep the borders visible: one argument with a space gives "[level one.tscn]",
	// while two would give "[level][one.tscn]".
	std::string get_leftover() const {
		std::string text;
		for (const String &argument : options.leftover_arguments) {
			text += "[" + std::string(argument.utf8().get_data()) + "]";
		}
		return text;
	}
};

}

TEST(StartupOptions, RefuseWhatMakesNoSense) {
	const struct {
		std::vector<const char *> arguments;
		const char *message;
	} CASES[] = {
		{ { "scene.tscn", "--path" }, "Missing relative or absolute path, aborting.\n" },
		{ { "-b" }, "Missing list of breakpoints, aborting.\n" },
		{ { "--remote-debug", "localhost" }, "Invalid debug host address, it should be of the form <host/IP>:<port>.\n" },
		{ { "--resolution", "1280X720" }, "Invalid resolution '1280X720', it should be e.g. '1280x720'.\n" },
		{ { "--resolution", "0x720" }, "Invalid resolution '0x720', width and height must be above 0.\n" },
		{ { "--position", "80" }, "Invalid position '80', it should be e.g. '80,128'.\n" },
		{ { "--position", "left,top" }, "Invalid position 'left,top', it should be e.g. '80,128'.\n" },
		{ { "--video-driver", "gles3" }, "Unknown video driver 'gles3', aborting.\nValid options are 'GLES3' and 'GLES2'.\n" },
		{ { "--tablet-driver", "paper" }, "Unknown tablet driver 'paper', aborting.\n" },
	};
	for (const auto &c : CASES) {
		const Parsed parsed(c.arguments);
		EXPECT_FALSE(parsed.is_understood);
		// The whole text is compared, so an additional message fails the test as well.
		EXPECT_EQ(parsed.printed, c.message);
	}
}

TEST(StartupOptions, TakeValuesAndLeaveTheRest) {
	// Spaces around "-m" do no harm, the third number of "800x600x4" is dropped, and "--path"
	// takes whatever comes next as its value, even "--quit".
	const Parsed parsed({ "level%20one.tscn", " -m ", "--resolution", "800x600x4", "--position", "-5,7", "--render-thread", "loud",
			"--path", "--quit", "--frame-delay", "often", "--breakpoints", "a.qs:3,,b.qs", "--time-scale", "2.5", "--Quit" });
	const StartupOptions &options = parsed.options;
	EXPECT_TRUE(parsed.is_understood);
	// "%20" is decoded to a space. "--Quit" stays because the case of letters matters.
	EXPECT_EQ(parsed.get_leftover(), "[level one.tscn][--Quit]");
	EXPECT_TRUE(options.maximized);
	EXPECT_EQ(Vector2(options.width, options.height), Vector2(800, 600));
	EXPECT_EQ(options.position, Vector2(-5, 7));
	// -1 is what remains when the mode is not understood. The word "loud" is used up all the same,
	// as it is not among the leftovers.
	EXPECT_EQ(options.render_thread_mode, -1);
	EXPECT_EQ(options.project_location, "--quit");
	EXPECT_FALSE(options.quit_after_first_iteration);
	EXPECT_EQ(options.frame_delay_msec, 0);
	// The empty entry between the two commas counts too.
	EXPECT_EQ(options.breakpoints.size(), 3);
	EXPECT_EQ(Engine::get_singleton()->get_time_scale(), 2.5f);
	Engine::get_singleton()->set_time_scale(1);

	EXPECT_EQ(Parsed({ "--render-thread", "separate" }).options.render_thread_mode, OS::RENDER_SEPARATE_THREAD);
	// Backslashes become slashes and the name of the project file is cut off. Where no folder is
	// left, as in the next line, the location is ".".
	EXPECT_EQ(Parsed({ "games\\tag/project.quenra" }).options.project_location, "games/tag");
	EXPECT_EQ(Parsed({ "project.quenra", "-u" }).options.project_location, ".");
	// The last one counts.
	EXPECT_EQ(Parsed({ "-d", "--remote-debug", "::1:6007" }).options.remote_debugger_address, "::1:6007");
	// The later "-d" empties the address that was set before it.
	EXPECT_EQ(Parsed({ "--remote-debug", "::1:6007", "-d" }).options.remote_debugger_address, "");
	// Nothing after a request for help counts.
	const Parsed help({ "/?", "--path" });
	// On its own, "--path" without a value makes the parser fail, as the first test shows.
	EXPECT_TRUE(help.is_understood && help.options.show_help);
}

TEST(StartupOptions, TellWhatTheyIgnore) {
	const struct {
		std::vector<const char *> arguments;
		const char *message;
	} CASES[] = {
		{ { "--time-scale", "fast" }, "Invalid time scale 'fast', it should be a number. It is ignored.\n" },
		{ { "--frame-delay", "often" }, "Invalid frame delay 'often', it should be a number of milliseconds. It is ignored.\n" },
		{ { "--fixed-fps", "0" }, "Invalid fixed-fps '0', it should be above 0. It is ignored.\n" },
		{ { "--render-thread", "loud" },
				"Invalid render thread mode 'loud', it should be 'unsafe', 'safe' or 'separate'. It is ignored.\n" },
		{ { "--check-only", "--script" },
				"'--script' does nothing without the path of a script.\n'--check-only' does nothing without '--script'.\n" },
		{ { "--breakpoints", "a.qs:3" }, "'--breakpoints' does nothing without '--debug' or '--remote-debug'.\n" },
		{ { "--breakpoints", "a.qs:3", "-d", "--check-only", "-s", "a.qs" }, "" },
	};
	for (const auto &c : CASES) {
		const Parsed parsed(c.arguments);
		EXPECT_TRUE(parsed.is_understood);
		EXPECT_EQ(parsed.printed, c.message);
	}
	// "fast" must leave the scale as it was.
	EXPECT_EQ(Engine::get_singleton()->get_time_scale(), 1);
}
