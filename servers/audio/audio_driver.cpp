/*
 * Holds what drivers share and picks the one that plays. The manager tries drivers until the init
 * of one works, and that one becomes the singleton. From then on audio_server_process passes the
 * driver's buffer on to the server, while captured samples go one by one into a ring that
 * input_buffer_init must have sized before.
 */
#include "servers/audio/audio_driver.h"

#include "core/engine/os.h"
#include "core/engine/project_settings.h"
#include "servers/audio/audio_driver_dummy.h"

AudioDriver *AudioDriver::singleton = nullptr;

// Another driver may be the current one, and it stays so.
AudioDriver::~AudioDriver() {
	if (singleton == this) {
		singleton = nullptr;
	}
}

void AudioDriver::audio_server_process(int p_frames, int32_t *p_buffer, bool p_update_mix_time) {
	if (p_update_mix_time) {
		last_mix_frames = p_frames;
		if (OS::get_singleton()) {
			last_mix_time = OS::get_singleton()->get_ticks_usec();
		}
	}
	// Without a server the buffer keeps what was in it.
	if (AudioServer::get_singleton()) {
		AudioServer::get_singleton()->driver_process(p_frames, p_buffer);
	}
}

void AudioDriver::input_buffer_init(int p_driver_buffer_frames) {
	constexpr int CHANNELS = 2;
	constexpr int BUFFERS = 4;
	// A device buffer of 512 frames gives 512 * 2 * 4 = 4096 samples.
	input_buffer.resize(p_driver_buffer_frames * CHANNELS * BUFFERS);
	input_position = 0;
	input_size = 0;
}

void AudioDriver::input_buffer_write(int32_t p_sample) {
	const uint32_t length = input_buffer.size();
	// Also catches a ring that was never sized, whose length of 0 would make the remainder below a
	// division by zero.
	if (input_position >= length) {
		PRINT_WARNING("input_buffer_write: Invalid input_position=" + itos(input_position) + " input_buffer.size()=" + itos(length));
		return;
	}
	input_buffer.ptrw()[input_position] = p_sample;
	input_position = (input_position + 1) % length;
	// Once the ring is full the size stays, and each new sample replaces the oldest.
	input_size = MIN(input_size + 1, length);
}

AudioServer::SpeakerMode AudioDriver::speaker_mode_by_total_channels(int p_channels) {
	switch (p_channels) {
		case 4: return AudioServer::SPEAKER_SURROUND_31;
		case 6: return AudioServer::SPEAKER_SURROUND_51;
		case 8: return AudioServer::SPEAKER_SURROUND_71;
		default: return AudioServer::SPEAKER_MODE_STEREO;
	}
}

static Array _list_default_device() {
	Array devices;
	devices.push_back("Default");
	return devices;
}

Array AudioDriver::get_device_list() { return _list_default_device(); }

Array AudioDriver::capture_get_device_list() { return _list_default_device(); }

static AudioDriverDummy dummy_driver;

AudioDriver *AudioDriverManager::drivers[MAX_DRIVERS] = { &dummy_driver };
int AudioDriverManager::driver_count = 1;

void AudioDriverManager::add_driver(AudioDriver *p_driver) {
	FAIL_IF(driver_count >= MAX_DRIVERS);
	// The new driver takes the dummy's place and the dummy moves up one, so 9 can be added before
	// the table is full.
	drivers[driver_count - 1] = p_driver;
	drivers[driver_count++] = &dummy_driver;
}

AudioDriver *AudioDriverManager::get_driver(int p_driver) {
	FAIL_INDEX_V(p_driver, driver_count, nullptr);
	return drivers[p_driver];
}

void AudioDriverManager::initialize(int p_driver) {
	// These come before any driver is tried, as the dummy's init, for one, reads them.
	global_def("audio/enable_audio_input", false, true);
	global_def("audio/mix_rate", AudioDriverDummy::DEFAULT_MIX_RATE, true);
	global_def("audio/output_latency", 15, true);
	global_def("audio/output_latency.web", 50, true);

	const auto try_driver = [](AudioDriver *p_tried) {
		const bool works = p_tried->init() == OK;
		AudioDriver::singleton = works ? p_tried : AudioDriver::singleton;
		return works;
	};
	AudioDriver *chosen = p_driver >= 0 && p_driver < driver_count ? drivers[p_driver] : nullptr;
	if (chosen && try_driver(chosen)) {
		return;
	}
	for (int i = 0; i < driver_count; ++i) {
		// The chosen one has failed already.
		if (drivers[i] != chosen && try_driver(drivers[i])) {
			break;
		}
	}
	// Choosing the dummy returns above, so this warns only when it was the last resort.
	if (driver_count > 1 && AudioDriver::singleton == &dummy_driver) {
		PRINT_WARNING("All audio drivers failed, falling back to the dummy driver.");
	}
}
