/*
 * Checks the services around the main loop: names, text and time from the OS, frame pacing,
 * console dialogs, rotating logs, MIDI packets, thread ids and the engine's rates. The OS is one
 * headless object shared by the tests, with a clock, time zone and typed input set by hand.
 * Results are therefore exact, but a test that changes these or the frame rate has to put them
 * back.
 */
#include "core/base/main_thread.h"
#include "core/base/thread.h"
#include "core/engine/engine.h"
#include "core/files/logger.h"
#include "core/input/midi_driver.h"
#include "tests/headless_os.h"
#include "tests/reports.h"
#include "tests/temporary_dir.h"

#include <gtest/gtest.h>

TEST(OS, SafeDirectoryNames) {
	const struct {
		// The name, its form as a single directory, and its form when a path is allowed. In a path
		// both kinds of slash separate, and a ".." part becomes "-" so that it can't lead upwards.
		const char *name, *single, *path;
	} cases[] = {
		{ " My: Game? ", "My- Game-", "My- Game-" },
		{ "a/b\\c", "a-b-c", "a/b/c" },
		{ "../up", "..-up", "-/up" },
		{ "\"<|>*\"", "------", "------" },
	};
	for (const auto &test : cases) {
		EXPECT_EQ(OS::get_singleton()->get_safe_dir_name(test.name), test.single);
		EXPECT_EQ(OS::get_singleton()->get_safe_dir_name(test.name, true), test.path);
	}
}

// True needs at least one complete sequence of several bytes and no broken one, so plain ASCII
// gives false. The false cases at the end are a continuation byte alone, a lead byte cut short,
// one followed by "(", and a byte that begins no sequence.
TEST(OS, TellsUtf8FromOtherText) {
	const struct {
		const char *text;
		bool is_utf8;
	} cases[] = { { "", false }, { "plain", false }, { "\xC3\xA9", true }, { "a\xE4\xBD\xA0", true }, { "\x80", false }, { "\xC3", false },
		{ "\xC3(", false }, { "\xFE\x80", false } };
	for (const auto &test : cases) {
		EXPECT_EQ(OS::is_utf8_text(test.text, int(strlen(test.text))), test.is_utf8) << test.text;
	}
}

TEST(OS, LocalTimeNamesItsOffset) {
	HeadlessOS *os = HeadlessOS::get();
	EXPECT_EQ(os->get_iso_date_time(true), "2024-01-02T03:04:05Z");
	// The bias is in minutes: 90 is 1 h 30 min, so "+0130". At -30 the hours are 0, and the sign
	// must still come out.
	for (const auto &[bias, text] : std::map<int, const char *>{ { 0, "+0000" }, { 90, "+0130" }, { -210, "-0330" }, { -30, "-0030" } }) {
		os->time_zone_bias = bias;
		EXPECT_EQ(os->get_iso_date_time(), String("2024-01-02T03:04:05") + text);
	}
	os->time_zone_bias = 0;
}

TEST(OS, FramesKeepTheirPace) {
	HeadlessOS *os = HeadlessOS::get();
	os->fake_ticks = 1000000;
	// Without a target rate there is no wait at all.
	os->add_frame_delay(true);
	EXPECT_EQ(os->fake_ticks, 1000000u);

	// 100 frames a second make 10000 ticks a frame, as a tick is a microsecond.
	Engine::get_singleton()->set_target_fps(100);
	// Lets the pace settle, so that the measurement starts at the end of a frame.
	os->add_frame_delay(true);
	os->add_frame_delay(true);
	const uint64_t start = os->fake_ticks;
	int answers = 0;
	// Counts how often the main thread serves its duties while it waits.
	const MainThread::Duty answer = [](void *p_answers) { ++*static_cast<int *>(p_answers); };
	MainThread::add_duty(answer, &answers);
	// Frames of different lengths still end every 10 ms.
	for (const int work : { 2000, 9000, 0, 5000 }) {
		os->fake_ticks += work;
		os->add_frame_delay(true);
	}
	// The waits fill up the work: 2000 + 8000, 9000 + 1000, 0 + 10000 and 5000 + 5000.
	EXPECT_EQ(os->fake_ticks - start, 40000u);
	// Other threads don't wait that long.
	MainThread::remove_duty(answer, &answers);
	EXPECT_GT(answers, 0);
	// After a long one, no more than one goes without sleep.
	os->fake_ticks += 100000;
	// The delay is worth ten frames. If all were caught up, the third call here would return
	// without moving the clock.
	os->add_frame_delay(true);
	os->add_frame_delay(true);
	const uint64_t late = os->fake_ticks;
	os->add_frame_delay(true);
	EXPECT_GT(os->fake_ticks, late);
	Engine::get_singleton()->set_target_fps(0);
	os->fake_ticks = 0;
}

TEST(OS, AConsoleQuestionEndsWithItsInput) {
	HeadlessOS *os = HeadlessOS::get();
	// With two buttons only 1 and 2 are answers. The first four lines are passed over and "2" ends
	// the question, which leaves nothing typed for the next one.
	for (const char *line : { "0", "3", "x", "", "2" }) {
		os->typed.push_back(line);
	}
	EXPECT_EQ(os->dialog_show("Title", "Question", { "A", "B" }, nullptr, ""), OK);
	EXPECT_TRUE(os->typed.empty());
	EXPECT_EQ(os->dialog_show("Title", "Question", { "A", "B" }, nullptr, ""), FAILED);
	EXPECT_EQ(os->dialog_show("Title", "Question", {}, nullptr, ""), FAILED);
}

TEST(Logger, EveryRunHasItsFile) {
	TemporaryDir dir;
	// The last two are the user's own.
	for (const char *name : { "run_2020-01-01_00.00.00.log", "run_2021-01-01_00.00.00_2.log", "run_2022-01-01_00.00.00.log",
				 "run_2019-01-01_me.log", "runner1.log" }) {
		dir.write(name, "old");
	}
	dir.write("run.log", "last");
	{
		// The limit of 3 counts run.log itself. The old run.log is renamed after the clock, so of
		// the earlier ones only the newest, from 2022, may stay.
		RotatedFileLogger logger(dir.path("run.log"), 3);
		logger.logf("%s %d\n", std::string(600, 'x').c_str(), 5);
		// With the text after the code left empty, the code also serves as the message.
		logger.log_error("function", "file.cpp", 7, "code", "", ERROR_TYPE_WARNING);
	}
	EXPECT_EQ(dir.list(), "run.log run_2019-01-01_me.log run_2022-01-01_00.00.00.log run_2024-01-02_03.04.05.log runner1.log");
	EXPECT_EQ(dir.read("run_2024-01-02_03.04.05.log"), "last");
	// The 600 characters must arrive uncut. The logger is destroyed by now, so its file is
	// complete.
	EXPECT_EQ(dir.read("run.log"), std::string(600, 'x') + " 5\n**WARNING**: code\n   At: file.cpp:7:function() - code\n");
}

TEST(Logger, ProgramsThatRunAtOnceKeepTheirLines) {
	TemporaryDir dir;
	{
		RotatedFileLogger first(dir.path("run.log"), 5);
		first.logf("one ");
		// A newcomer moves run.log aside, and whoever had it open goes on writing to it under its
		// new name. The clock stands still, so the second file moved gets "_2".
		RotatedFileLogger second(dir.path("run.log"), 5), third(dir.path("run.log"), 5);
		for (RotatedFileLogger *logger : { &third, &second, &first }) {
			logger->logf("more");
		}
	}
	EXPECT_EQ(dir.list(), "run.log run_2024-01-02_03.04.05.log run_2024-01-02_03.04.05_2.log");
	EXPECT_EQ(dir.read("run_2024-01-02_03.04.05.log"), "one more");
	EXPECT_EQ(dir.read("run_2024-01-02_03.04.05_2.log"), "more");
	EXPECT_EQ(dir.read("run.log"), "more");
}

TEST(MIDIDriver, PacketsAndRunningStatus) {
	struct Case {
		std::vector<uint8_t> packet;
		// Fields that a case leaves out are 0. Their order must be that of MIDIDriver::Message,
		// since the comparison is by bytes.
		int channel, message, pitch, velocity, instrument, pressure, number, value;
	};
	// The order matters, as a packet without a status byte takes the last one. { 0x3C, 0x00 }
	// follows 0x90 despite the 0xF8 between them, and a note-on with velocity 0 becomes message 8,
	// note-off. For 0xE1 the value is 0x40 << 7 = 8192.
	const Case cases[] = {
		{ { 0x90, 0x3C, 0x40 }, 0, 9, 60, 64 },
		{ { 0xF8 }, 0, 0xF8 },
		{ { 0x3C, 0x00 }, 0, 8, 60 },
		{ { 0xE1, 0x00, 0x40 }, 1, 14, 8192 },
		{ { 0xC5, 0x07 }, 5, 12, 0, 0, 7 },
		{ { 0xB2, 0x07, 0x64 }, 2, 11, 0, 0, 0, 0, 7, 100 },
		{ { 0xA0, 0x3C, 0x11 }, 0, 10, 60, 0, 0, 17 },
		{ { 0x90, 0x3C }, 0, 9 },
		{ {}, 0, 0 },
	};
	for (const Case &test : cases) {
		const MIDIDriver::Message message = MIDIDriver::parse_packet(test.packet.data(), test.packet.size());
		const int expected[] = { test.channel, test.message, test.pitch, test.velocity, test.instrument, test.pressure, test.number,
			test.value };
		EXPECT_EQ(memcmp(&message, expected, sizeof(expected)), 0) << int(test.packet.empty() ? 0 : test.packet[0]);
	}
}

TEST(Thread, KnowsItsIdFromTheStart) {
	EXPECT_EQ(Thread::UNASSIGNED_ID, 0x4d25767f9dce13f5u);
	const Thread::ID main_id = Thread::get_caller_id();
	EXPECT_EQ(Thread::get_caller_id(), main_id);

	Thread thread;
	// Waiting for a thread that was never started must return.
	thread.wait_to_finish();
	Thread::ID seen = 0;
	for (int i = 0; i < 100; ++i) {
		thread.start([](void *p_seen) { *static_cast<Thread::ID *>(p_seen) = Thread::get_caller_id(); }, &seen);
		// Asked at once, perhaps before the new thread has run, so the id must be known when
		// start() returns.
		const Thread::ID id = thread.get_id();
		// Needed before seen is read and before the thread is started again.
		thread.wait_to_finish();
		EXPECT_EQ(seen, id);
		EXPECT_NE(seen, main_id);
	}
	EXPECT_FALSE(thread.is_started());
}

TEST(Engine, RefusesUselessRates) {
	Engine *engine = Engine::get_singleton();
	Reports reports;
	engine->set_iterations_per_second(0);
	EXPECT_NE(reports.take().find("greater than 0"), std::string::npos);
	// The refused 0 leaves the old rate, while a negative frame rate below is taken as 0.
	EXPECT_EQ(engine->get_iterations_per_second(), 60);
	engine->set_target_fps(-10);
	EXPECT_EQ(engine->get_target_fps(), 0);
	EXPECT_EQ(engine->get_singleton_object("Nobody"), nullptr);
	EXPECT_NE(reports.take().find("'Nobody'"), std::string::npos);
	EXPECT_EQ(engine->get_version_info()["string"], Variant("3.3-stable (custom_build)"));
}
