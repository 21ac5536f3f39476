// Plays nowhere, at the pace of a real device: where there is none, players still advance and end.
#pragma once

#include "core/base/mutex.h"
#include "core/base/thread.h"
#include "servers/audio/audio_driver.h"

class AudioDriverDummy : public AudioDriver {
	static constexpr int CHANNELS = 2;

	Thread thread;
	Mutex mutex;
	// One buffer, mixed and forgotten.
	Vector<int32_t> samples_in;
	uint32_t buffer_frames = 0;
	int mix_rate = DEFAULT_MIX_RATE;
	std::atomic<bool> active = false;
	std::atomic<bool> exit_thread = false;

	static void _thread_func(void *p_driver);

public:
	static constexpr int DEFAULT_MIX_RATE = 44100;

	// The power of two that is closest to the latency; the larger one of two.
	static uint32_t get_buffer_frames(int p_latency_msec, int p_mix_rate);

	const char *get_name() const override { return "Dummy"; }
	Error init() override;
	void start() override { active = true; }
	int get_mix_rate() const override { return mix_rate; }
	AudioServer::SpeakerMode get_speaker_mode() const override { return AudioServer::SPEAKER_MODE_STEREO; }
	void lock() override { mutex.lock(); }
	void unlock() override { mutex.unlock(); }
	void finish() override;
};
