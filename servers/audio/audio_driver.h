// What owns the sound device: a driver runs a thread of its own that asks the `AudioServer` for sound whenever the device needs
// more, and may record from another device.
//
//	lock();
//	prof_ticks = OS::get_singleton()->get_ticks_usec();
//	audio_server_process(buffer_frames, samples);
//	prof_time += OS::get_singleton()->get_ticks_usec() - prof_ticks;
//	unlock();
//
// The lock of the current driver is the one that keeps others away from what is being mixed; it can be taken again by the thread
// that holds it.
#pragma once

#include "servers/audio/audio_server.h"

#include <atomic>

class AudioDriver {
	friend class AudioDriverManager;

	static AudioDriver *singleton;

	// Of the last mix that was asked for; guarded by the driver's lock.
	uint64_t last_mix_time = 0;
	uint64_t last_mix_frames = 0;

protected:
	// When the current mix began, in microseconds.
	uint64_t prof_ticks = 0;
	// Microseconds of mixing since the server last asked.
	std::atomic<uint64_t> prof_time = 0;

	// The ring of captured samples, left and right in turn; guarded by the driver's lock.
	Vector<int32_t> input_buffer;
	uint32_t input_position = 0;
	uint32_t input_size = 0;

	// Has the server mix into the buffer, which takes 2 samples a frame for every pair of speakers.
	void audio_server_process(int p_frames, int32_t *p_buffer, bool p_update_mix_time = true);
	// The ring holds four buffers of the capturing device.
	void input_buffer_init(int p_driver_buffer_frames);
	void input_buffer_write(int32_t p_sample);
	static AudioServer::SpeakerMode speaker_mode_by_total_channels(int p_channels);

public:
	// The one in use; null until `AudioDriverManager::initialize`.
	static AudioDriver *get_singleton() { return singleton; }

	AudioDriver() = default;
	virtual ~AudioDriver();
	AudioDriver(const AudioDriver &) = delete;
	AudioDriver &operator=(const AudioDriver &) = delete;

	virtual const char *get_name() const = 0;
	// Fails when there is no device to play on, so that another driver gets its turn.
	virtual Error init() = 0;
	// From here on the server is asked for sound.
	virtual void start() = 0;
	virtual int get_mix_rate() const = 0;
	virtual AudioServer::SpeakerMode get_speaker_mode() const = 0;
	virtual Array get_device_list();
	virtual String get_device() { return "Default"; }
	virtual void set_device(const String &p_device) {}
	virtual void lock() = 0;
	virtual void unlock() = 0;
	// Called even when the driver was never used.
	virtual void finish() = 0;

	virtual Error capture_start() { return FAILED; }
	virtual Error capture_stop() { return FAILED; }
	virtual void capture_set_device(const String &p_name) {}
	virtual String capture_get_device() { return "Default"; }
	virtual Array capture_get_device_list();

	// In seconds.
	virtual float get_latency() { return 0; }

	uint64_t get_last_mix_time() const { return last_mix_time; }
	uint64_t get_last_mix_frames() const { return last_mix_frames; }
	// Starts to count anew.
	uint64_t take_profiling_time() { return prof_time.exchange(0); }

	const Vector<int32_t> &get_input_buffer() const { return input_buffer; }
	uint32_t get_input_position() const { return input_position; }
	uint32_t get_input_size() const { return input_size; }
};

// The drivers that the platform offers, in the order in which they are tried. The dummy is always there, and last.
class AudioDriverManager {
	static constexpr int MAX_DRIVERS = 10;

	static AudioDriver *drivers[MAX_DRIVERS];
	static int driver_count;

public:
	// The platform keeps the driver, until after `AudioServer::finish`.
	static void add_driver(AudioDriver *p_driver);
	// Picks the driver that is asked for, or the first other one that works. Defines the settings of sound devices.
	static void initialize(int p_driver);
	static int get_driver_count() { return driver_count; }
	static AudioDriver *get_driver(int p_driver);
};
