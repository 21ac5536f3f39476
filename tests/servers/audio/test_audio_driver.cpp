/*
 * Checks the dummy driver's pace, the choice among drivers, the buffer of captured samples, the
 * times reported to a profiler and the release of sample data. The dummy runs against the real
 * clock and calls back from outside the test's thread, hence the semaphore. The profiling test
 * sets a fake clock instead, so its times can be compared exactly.
 */
#include "core/engine/project_settings.h"
#include "core/script/script_debugger.h"
#include "servers/audio/audio_driver_dummy.h"
#include "servers/audio/effects/audio_effect_amplify.h"
#include "tests/headless_os.h"
#include "tests/reports.h"
#include "tests/test_audio.h"

#include <gtest/gtest.h>
#include <semaphore>

TEST(AudioDriver, TheDummyMixesAtThePaceOfADevice) {
	// The frames of the latency are rounded to the nearest power of two: 20 ms at 48000 Hz are 960
	// and give 1024, and 15 ms at 44100 Hz are 661 and give 512. The 768 frames of 16 ms lie
	// halfway and go up. No latency gives 0.
	struct {
		int latency_msec;
		int mix_rate;
		uint32_t frames;
	} const cases[] = { { 15, 44100, 512 }, { 10, 48000, 512 }, { 20, 48000, 1024 }, { 16, 48000, 1024 }, { 0, 48000, 0 } };
	for (const auto &test : cases) {
		EXPECT_EQ(AudioDriverDummy::get_buffer_frames(test.latency_msec, test.mix_rate), test.frames);
	}

	// The dummy is the last in the list.
	AudioDriverManager::initialize(AudioDriverManager::get_driver_count() - 1);
	ASSERT_STREQ(AudioDriver::get_singleton()->get_name(), "Dummy");
	AudioServer *server = memnew(AudioServer);
	server->init();
	std::counting_semaphore<> blocks(0);
	// Without captures the lambda converts to a plain function pointer, so the semaphore travels
	// as the user data. Removal takes the same pair.
	const auto count = [](void *p_blocks) { static_cast<std::counting_semaphore<> *>(p_blocks)->release(); };
	const uint64_t begin = OS::get_singleton()->get_ticks_usec();
	server->add_callback(count, &blocks);
	for (int i = 0; i < 3; ++i) {
		blocks.acquire();
	}
	// Two blocks of 1024 frames lie between the first and the third, give or take a buffer.
	EXPECT_GE(OS::get_singleton()->get_ticks_usec() - begin, 3 * 11609u);
	EXPECT_LT(server->get_time_since_last_mix(), 5);
	server->remove_callback(count, &blocks);
	server->finish();
	memdelete(server);
}

TEST(AudioDriver, TheFirstThatWorksIsTaken) {
	class Broken : public TestAudioDriver {
		Error init() override { return ERR_CANT_OPEN; }
	};
	// The manager is handed plain pointers, so these drivers have to outlast the test.
	static Broken broken[10];
	Reports reports;
	const Silence silence;
	TestAudio audio;
	// The dummy stays last.
	while (AudioDriverManager::get_driver_count() < 10) {
		// The count doubles as the index, so each added driver is a different object.
		AudioDriverManager::add_driver(&broken[AudioDriverManager::get_driver_count()]);
	}
	EXPECT_TRUE(reports.empty());
	AudioDriverManager::add_driver(&broken[0]);
	EXPECT_EQ(reports.take(), "AudioDriverManager::add_driver: Condition \"driver_count >= MAX_DRIVERS\" is true.");
	EXPECT_STREQ(AudioDriverManager::get_driver(9)->get_name(), "Dummy");
	EXPECT_EQ(AudioDriverManager::get_driver(10), nullptr);
	EXPECT_EQ(reports.take(), "AudioDriverManager::get_driver: Index p_driver = 10 is out of bounds (driver_count = 10).");
	// Whether the wanted number is out of range or not, the search ends at the driver that can be
	// initialized, and without a report.
	for (const int wanted : { -1, 5, 99 }) {
		AudioDriverManager::initialize(wanted);
		EXPECT_EQ(AudioDriver::get_singleton(), audio.driver);
	}
	EXPECT_TRUE(reports.empty());
}

TEST(AudioDriver, KeepsTheLatestCapturedSamples) {
	TestAudioDriver driver;
	Reports reports;
	const Silence silence;
	// Before input_buffer_init there is no room, so the write is refused.
	driver.input_buffer_write(1);
	EXPECT_EQ(reports.take(), "AudioDriver::input_buffer_write: input_buffer_write: Invalid input_position=0 input_buffer.size()=0");
	driver.input_buffer_init(1);
	// The buffer has 8 places. Samples 0 to 7 fill it, then 8, 9 and 10 replace the first three,
	// which leaves the position at 3 and the size at 8.
	for (int i = 0; i < 11; ++i) {
		driver.input_buffer_write(i);
	}
	EXPECT_EQ(driver.get_input_buffer(), Vector<int32_t>({ 8, 9, 10, 3, 4, 5, 6, 7 }));
	EXPECT_EQ(driver.get_input_position(), 3u);
	EXPECT_EQ(driver.get_input_size(), 8u);
	EXPECT_EQ(TestAudioDriver::speaker_mode_by_total_channels(6), AudioServer::SPEAKER_SURROUND_51);
	// Three channels fall back to stereo.
	EXPECT_EQ(TestAudioDriver::speaker_mode_by_total_channels(3), AudioServer::SPEAKER_MODE_STEREO);
}

// Times, with a clock that only the mixed effects move.
class SlowEffect : public AudioEffect {
	class Instance : public AudioEffectInstance {
		void process(const AudioFrame *p_src_frames, AudioFrame *p_dst_frames, int p_frame_count) override {
			std::copy_n(p_src_frames, p_frame_count, p_dst_frames);
			// Each processed block costs 2 ms of the fake clock.
			HeadlessOS::get()->delay_usec(2000);
		}
		// Nothing is played in the test, and an effect that doesn't ask for silence may be
		// skipped, which would leave the clock still.
		bool process_silence() const override { return true; }
	};

	Ref<AudioEffectInstance> instance() override { return memnew(Instance); }
};

class ProfilingDebugger : public ScriptDebugger {
public:
	String name;
	Array data;

	void debug(ScriptLanguage *p_script, bool p_can_continue, bool p_is_error_breakpoint) override {}
	void send_message(const String &p_message, const Array &p_args) override {}
	void send_error(const String &p_func, const String &p_file, int p_line, const String &p_err, const String &p_descr, ErrorType p_type,
			const Vector<ScriptLanguage::StackInfo> &p_stack_info) override {}
	// Makes the server hand over its times, of which the latest name and data are kept.
	bool is_profiling() const override { return true; }
	void add_profiling_frame_data(const StringName &p_name, const Array &p_data) override {
		name = p_name;
		data = p_data;
	}
	void profiling_start() override {}
	void profiling_end() override {}
	void profiling_set_frame_times(float p_frame_time, float p_idle_time, float p_physics_time, float p_physics_frame_time) override {}
};

TEST(AudioServer, TellsHowLongMixingTook) {
	TestAudio audio;
	HeadlessOS::get()->fake_ticks = 1000000;
	ProfilingDebugger debugger;
	const Ref<AudioEffect> effect(memnew(SlowEffect));
	effect->set_name("Slow");
	audio.server->add_bus_effect(0, effect);
	audio.mix(441);
	// 441 frames are 10 ms at 44100 Hz. The effect used up 2 ms of them while mixing, so 8 ms
	// remain until the next mix.
	EXPECT_NEAR(audio.server->get_time_since_last_mix(), 0.002, 1e-9);
	EXPECT_NEAR(audio.server->get_time_to_next_mix(), 0.008, 1e-9);
	// The driver had taken a part of the block before.
	audio.mix(441);
	EXPECT_NEAR(audio.server->get_time_since_last_mix(), 0.01, 1e-9);
	// The second update has no mix before it and reports zeros: times are cleared once they are
	// told.
	for (const double seconds : { 0.002, 0.0 }) {
		audio.server->update();
		EXPECT_TRUE(debugger.name == "audio_thread");
		// What is left when the effects are taken away is never 0.
		EXPECT_TRUE(Variant(debugger.data) == Variant(Array{ "MasterSlow", seconds, "audio_server", seconds, "audio_driver", 0.0 }));
	}
	// The OS object outlives the test, so the fake clock is put back.
	HeadlessOS::get()->fake_ticks = 0;
}

TEST(AudioServer, CountsSampleData) {
	TestAudio audio;
	Reports reports;
	const Silence silence;
	const uint8_t bytes[] = { 1, 2, 3 };
	void *data = audio.server->audio_data_alloc(3, bytes);
	// The server copies the bytes into its own memory.
	EXPECT_EQ(memcmp(data, bytes, 3), 0);
	audio.server->audio_data_free(data);
	EXPECT_TRUE(reports.empty());
	// The server knows what it has handed out, so a second release of the same pointer is refused
	// with a report.
	audio.server->audio_data_free(data);
	EXPECT_EQ(reports.take(), "AudioServer::audio_data_free: Method failed.");
}
