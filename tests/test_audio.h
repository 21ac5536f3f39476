// A sound server whose driver mixes when the test asks for it, at 44100 Hz unless it says otherwise.
//
//	TestAudio audio;
//	audio.server->add_bus_effect(0, effect);
//	const std::vector<int32_t> samples = audio.mix(1024);
#pragma once

#include "servers/audio/audio_driver.h"

#include <vector>

class TestAudioDriver : public AudioDriver {
	Mutex mutex;

public:
	bool is_there = true;
	int mix_rate = 44100;
	// How many have started to capture and not stopped.
	int capture_count = 0;
	AudioServer::SpeakerMode speaker_mode = AudioServer::SPEAKER_MODE_STEREO;

	const char *get_name() const override { return "Test"; }
	Error init() override { return is_there ? OK : ERR_UNAVAILABLE; }
	void start() override {}
	int get_mix_rate() const override { return mix_rate; }
	AudioServer::SpeakerMode get_speaker_mode() const override { return speaker_mode; }
	void lock() override { mutex.lock(); }
	void unlock() override { mutex.unlock(); }
	void finish() override {}
	Error capture_start() override {
		++capture_count;
		return OK;
	}
	Error capture_stop() override {
		--capture_count;
		return OK;
	}

	// Whether the calling thread could have the lock at once.
	bool is_lock_free() {
		const bool is_free = mutex.try_lock();
		if (is_free) {
			mutex.unlock();
		}
		return is_free;
	}
	// As a device's thread does it.
	void mix(int p_frames, int32_t *p_samples) {
		lock();
		audio_server_process(p_frames, p_samples);
		unlock();
	}

	using AudioDriver::input_buffer_init;
	using AudioDriver::input_buffer_write;
	using AudioDriver::speaker_mode_by_total_channels;
};

class TestAudio {
	// The first of the registered drivers, for all tests.
	static TestAudioDriver *_get_driver() {
		static TestAudioDriver *driver = [] {
			static TestAudioDriver made;
			// Other tests look for real devices.
			made.is_there = false;
			AudioDriverManager::add_driver(&made);
			return &made;
		}();
		return driver;
	}

public:
	TestAudioDriver *const driver = _get_driver();
	AudioServer *server = nullptr;

	explicit TestAudio(AudioServer::SpeakerMode p_speaker_mode = AudioServer::SPEAKER_MODE_STEREO, int p_mix_rate = 44100) {
		driver->speaker_mode = p_speaker_mode;
		driver->mix_rate = p_mix_rate;
		driver->is_there = true;
		AudioDriverManager::initialize(0);
		server = memnew(AudioServer);
		server->init();
	}
	~TestAudio() {
		server->finish();
		memdelete(server);
		driver->is_there = false;
	}
	TestAudio(const TestAudio &) = delete;
	TestAudio &operator=(const TestAudio &) = delete;

	// What a device would get: for each frame, left and right of every pair of speakers.
	std::vector<int32_t> mix(int p_frames) {
		std::vector<int32_t> samples(size_t(p_frames) * 2 * server->get_channel_count(), 123456);
		driver->mix(p_frames, samples.data());
		return samples;
	}
};
