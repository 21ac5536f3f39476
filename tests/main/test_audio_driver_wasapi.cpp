// Sound devices. SDL's disk driver stands in for them: it plays into a file and records from one, at the pace of a device.
#include "core/engine/project_settings.h"
#include "drivers/wasapi/audio_driver_wasapi.h"
#include "tests/reports.h"
#include "tests/temporary_dir.h"

#include <SDL2/SDL_log.h>
#include <chrono>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <thread>

namespace {

constexpr int32_t RECORDED = 123 << 16;

// Without end: how long it takes says more of the machine than of the driver.
template <typename F>
void wait_until(F p_is_done) {
	while (!p_is_done()) {
		std::this_thread::sleep_for(std::chrono::milliseconds(1));
	}
}

TEST(AudioDriverWASAPI, plays_and_records) {
	static AudioDriverWASAPI driver;
	// SDL finds it alarming.
	SDL_LogSetOutputFunction([](void *, int, SDL_LogPriority, const char *) {}, nullptr);
	TemporaryDir dir;
	dir.write("recorded", std::string(reinterpret_cast<const char *>(std::vector<int32_t>(200000, RECORDED).data()), 800000));
	setenv("SDL_DISKAUDIOFILE", dir.native("played").c_str(), 1);
	setenv("SDL_DISKAUDIOFILEIN", dir.native("recorded").c_str(), 1);
	AudioDriverManager::add_driver(&driver);

	// Without a device the dummy takes over.
	setenv("SDL_AUDIODRIVER", "none", 1);
	Reports reports;
	{
		Silence silence;
		AudioDriverManager::initialize(0);
	}
	EXPECT_TRUE(reports.has("falling back to the dummy driver"));
	EXPECT_STREQ(AudioDriver::get_singleton()->get_name(), "Dummy");
	AudioDriver::get_singleton()->finish();
	reports.take();

	setenv("SDL_AUDIODRIVER", "disk", 1);
	// Meant as kHz.
	ProjectSettings::get_singleton()->set("audio/mix_rate", 44);
	AudioDriverManager::initialize(0);
	ProjectSettings::get_singleton()->set("audio/mix_rate", 44100);
	ASSERT_EQ(AudioDriver::get_singleton(), &driver);
	EXPECT_EQ(driver.get_mix_rate(), 44100);
	EXPECT_EQ(driver.get_speaker_mode(), AudioServer::SPEAKER_MODE_STEREO);
	EXPECT_EQ(driver.get_device_list()[0], Variant("Default"));
	EXPECT_GE(driver.get_device_list().size(), 2);

	AudioServer *server = memnew(AudioServer);
	const auto begin = std::chrono::steady_clock::now();
	const auto hum = [](void *p_server) {
		AudioServer *server = static_cast<AudioServer *>(p_server);
		AudioFrame *frames = server->thread_get_channel_mix_buffer(0, 0);
		std::fill_n(frames, server->thread_get_mix_buffer_size(), AudioFrame(0.5f, -0.5f));
	};
	server->add_callback(hum, server);
	server->init();

	// A name that no device has gives the default one.
	driver.set_device("Unplugged");
	wait_until([] { return driver.get_device() == "Unplugged"; });

	EXPECT_EQ(driver.capture_stop(), FAILED);
	EXPECT_EQ(driver.capture_start(), OK);
	EXPECT_EQ(driver.capture_start(), FAILED);
	wait_until([] {
		const std::lock_guard guard(driver);
		return driver.get_input_size() > 1000;
	});
	EXPECT_EQ(driver.capture_stop(), OK);
	EXPECT_EQ(driver.get_input_buffer()[999], RECORDED);

	wait_until([&dir] { return dir.read("played").size() > 16384; });
	server->finish();
	memdelete(server);
	const std::string played = dir.read("played");
	// The sound of this time and a bit more, as the device's clock isn't exact.
	const double seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count();
	EXPECT_LT(played.size(), (seconds * 1.5 + 1) * 44100 * 2 * sizeof(int32_t));
	const int32_t *samples = reinterpret_cast<const int32_t *>(played.data());
	const int32_t *first = std::find_if(samples, samples + played.size() / 4, [](int32_t sample) { return sample != 0; });
	ASSERT_LT(first, samples + played.size() / 4 - 1);
	EXPECT_NEAR(first[0], 1 << 30, 1 << 12);
	EXPECT_NEAR(first[1], -(1 << 30), 1 << 12);
	EXPECT_TRUE(reports.empty()) << reports.take();
}

// A full pipe that nobody reads keeps its writer for ever.
TEST(AudioDriverWASAPI, goes_on_without_a_device_that_hangs) {
	TemporaryDir dir;
	const std::string path = dir.native("device");
	ASSERT_EQ(mkfifo(path.c_str(), 0600), 0);
	const int pipe = open(path.c_str(), O_RDWR | O_NONBLOCK);
	char bytes[4096] = {};
	while (write(pipe, bytes, sizeof(bytes)) > 0) {
	}
	setenv("SDL_DISKAUDIOFILE", path.c_str(), 1);
	setenv("SDL_AUDIODRIVER", "disk", 1);
	AudioDriverWASAPI driver;
	ASSERT_EQ(driver.init(), OK);
	driver.start();
	// More than the device takes before it hangs.
	for (uint64_t last_time = 0, count = 0; count < 20; ++count) {
		wait_until([&] {
			const std::lock_guard guard(driver);
			return driver.get_last_mix_time() != std::exchange(last_time, driver.get_last_mix_time());
		});
	}
	driver.set_device("Another");
	wait_until([&driver] { return driver.get_device() == "Another"; });
	driver.finish();

	// The device's thread holds a file, which would keep this program from ending.
	fcntl(pipe, F_SETFL, 0);
	std::thread([pipe] {
		char bytes[4096];
		while (read(pipe, bytes, sizeof(bytes)) > 0) {
		}
	}).detach();
}

} // namespace
