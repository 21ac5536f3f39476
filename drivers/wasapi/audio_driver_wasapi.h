// Plays on the system's sound devices and records from them, through SDL; settings and scripts know it as "WASAPI". The platform owns the
// one object.
//
// One thread mixes whenever the device has less than two buffers left, takes in what was recorded, and has devices opened again that
// were lost or exchanged. With no device, or one that takes nothing, it mixes at the same pace, so that players advance and end, and it
// takes the first that is plugged in. Opening and closing lasts as long as the system likes, for ever when its sound server hangs:
// threads of their own do it, without the driver's lock.
#pragma once

#include "core/base/mutex.h"
#include "core/base/thread.h"
#include "servers/audio/audio_driver.h"

#include <memory>

class AudioDriverWASAPI : public AudioDriver {
	struct SystemDevice;

	// One direction of sound. "Default" is the device that the system prefers.
	struct AudioDeviceWASAPI {
		const bool is_capture;
		// Null while none is open or being opened.
		std::shared_ptr<SystemDevice> system_device;
		// 0 while none is open.
		uint32_t id = 0;
		// That it can't be opened is told once, not with every try.
		bool tells_failure = true;
		bool active = false;
		int channels = 2;
		String device_name = "Default";
		// What was asked for; the thread makes the change.
		String new_device = "Default";
		// When a device that can't be opened is tried again, in microseconds.
		uint64_t next_try = 0;
	};

	AudioDeviceWASAPI audio_output = { false };
	AudioDeviceWASAPI audio_input = { true };
	// Guards both devices and what is being mixed.
	Mutex mutex;
	Thread thread;
	std::atomic<bool> exit_thread = false;
	// Who waits for the lock. When mixing can't keep up, the thread would otherwise take it again before they wake.
	std::atomic<int> waiting_count = 0;
	// One buffer of the mix.
	Vector<int32_t> samples_in;
	int mix_rate = 0;
	// When the output last had room for a buffer, in microseconds.
	uint64_t last_room_time = 0;
	// When the last buffer should have been mixed, in microseconds.
	uint64_t last_due_time = 0;

	static void _tell_failure(AudioDeviceWASAPI &r_device);
	// False when there is nothing to open. `_take_opened` has the device once it is there.
	bool _begin_to_open(AudioDeviceWASAPI &r_device);
	void _take_opened(AudioDeviceWASAPI &r_device);
	void _close_device(AudioDeviceWASAPI &r_device);
	void _follow_device(AudioDeviceWASAPI &r_device);
	// Whether there was something to do.
	bool _write_output();
	bool _read_input();
	static void thread_func(void *p_driver);
	static Array audio_device_get_list(bool p_capture);

public:
	const char *get_name() const override { return "WASAPI"; }
	Error init() override;
	void start() override;
	int get_mix_rate() const override { return mix_rate; }
	AudioServer::SpeakerMode get_speaker_mode() const override { return speaker_mode_by_total_channels(audio_output.channels); }
	Array get_device_list() override { return audio_device_get_list(false); }
	String get_device() override;
	void set_device(const String &p_device) override;
	void lock() override;
	void unlock() override { mutex.unlock(); }
	void finish() override;

	Error capture_start() override;
	Error capture_stop() override;
	Array capture_get_device_list() override { return audio_device_get_list(true); }
	String capture_get_device() override;
	void capture_set_device(const String &p_name) override;
};
