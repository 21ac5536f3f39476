#include "drivers/wasapi/audio_driver_wasapi.h"

#include "core/engine/os.h"
#include "core/engine/project_settings.h"
#include "core/text/print_string.h"

#include <SDL2/SDL.h>

namespace {

// Of the mix; SDL converts to what a device takes.
constexpr SDL_AudioFormat SAMPLE_FORMAT = AUDIO_S32SYS;
constexpr int BUFFER_FRAMES = 512;
constexpr int CAPTURE_CHANNELS = 2;
constexpr uint64_t RETRY_USEC = 500000;

// The number in SDL's list, or -1 for the default device and those that are not there.
int find_device(const String &p_name, bool p_capture) {
	for (int i = SDL_GetNumAudioDevices(p_capture) - 1; i >= 0; --i) {
		if (p_name == String::utf8(SDL_GetAudioDeviceName(i, p_capture))) {
			return i;
		}
	}
	return -1;
}

// As many as the mix can have too.
int get_output_channels(int p_device) {
	SDL_AudioSpec preferred = {};
	if (p_device >= 0) {
		SDL_GetAudioDeviceSpec(p_device, false, &preferred);
	} else {
		SDL_GetDefaultAudioInfo(nullptr, &preferred, false);
	}
	const int channels = preferred.channels;
	if (channels == 2 || channels == 4 || channels == 6 || channels == 8) {
		return channels;
	}
	// Not every system tells.
	if (channels != 0) {
		PRINT_WARNING("WASAPI: Unsupported number of channels: " + itos(channels));
	}
	return 2;
}

} // namespace

Array AudioDriverWASAPI::audio_device_get_list(bool p_capture) {
	Array names;
	names.push_back("Default");
	const int count = SDL_GetNumAudioDevices(p_capture);
	for (int i = 0; i < count; ++i) {
		names.push_back(String::utf8(SDL_GetAudioDeviceName(i, p_capture)));
	}
	return names;
}

bool AudioDriverWASAPI::_open_device(AudioDeviceWASAPI &r_device) {
	// Trying all the same would fill the console with what the system thinks of it.
	if (SDL_GetNumAudioDevices(r_device.is_capture) == 0) {
		return false;
	}
	const int index = r_device.device_name == "Default" ? -1 : find_device(r_device.device_name, r_device.is_capture);
	const int channels = r_device.is_capture ? CAPTURE_CHANNELS : get_output_channels(index);
	SDL_AudioSpec format = {};
	format.freq = mix_rate;
	format.format = SAMPLE_FORMAT;
	format.channels = Uint8(channels);
	format.samples = BUFFER_FRAMES;
	const char *name = index >= 0 ? SDL_GetAudioDeviceName(index, r_device.is_capture) : nullptr;
	r_device.id = SDL_OpenAudioDevice(name, r_device.is_capture, &format, nullptr, 0);
	if (!r_device.id) {
		return false;
	}
	r_device.channels = channels;
	if (!r_device.is_capture) {
		samples_in.resize(BUFFER_FRAMES * channels);
		print_verbose("WASAPI: detected " + itos(channels) + " channels");
		print_verbose("WASAPI: audio buffer frames: " + itos(BUFFER_FRAMES) +
				" calculated latency: " + itos(BUFFER_FRAMES * 1000 / mix_rate) + "ms");
	}
	return true;
}

void AudioDriverWASAPI::_close_device(AudioDeviceWASAPI &r_device) {
	if (r_device.id) {
		SDL_CloseAudioDevice(std::exchange(r_device.id, 0));
	}
}

Error AudioDriverWASAPI::init() {
	// Interrupts end the program, as without sound.
	SDL_SetHint(SDL_HINT_NO_SIGNAL_HANDLERS, "1");
	if (SDL_InitSubSystem(SDL_INIT_AUDIO) != 0) {
		return ERR_CANT_OPEN;
	}
	is_initialized = true;
	// Settings of a project may hold anything.
	constexpr int DEFAULT_MIX_RATE = 44100;
	constexpr int MAX_MIX_RATE = 384000;
	const int rate = ProjectSettings::get_singleton()->get("audio/mix_rate");
	mix_rate = rate > 0 && rate <= MAX_MIX_RATE ? rate : DEFAULT_MIX_RATE;
	if (!_open_device(audio_output)) {
		PRINT_ERROR("WASAPI: init_render_device error");
		samples_in.resize(BUFFER_FRAMES * audio_output.channels);
	}
	exit_thread = false;
	thread.start(thread_func, this);
	return OK;
}

void AudioDriverWASAPI::lock() {
	++waiting_count;
	mutex.lock();
	--waiting_count;
}

void AudioDriverWASAPI::start() {
	const std::lock_guard guard(*this);
	audio_output.active = true;
	if (audio_output.id) {
		SDL_PauseAudioDevice(audio_output.id, false);
	}
}

void AudioDriverWASAPI::finish() {
	if (thread.is_started()) {
		exit_thread = true;
		thread.wait_to_finish();
	}
	for (AudioDeviceWASAPI *device : { &audio_output, &audio_input }) {
		_close_device(*device);
		device->active = false;
	}
	if (std::exchange(is_initialized, false)) {
		SDL_QuitSubSystem(SDL_INIT_AUDIO);
	}
}

void AudioDriverWASAPI::thread_func(void *p_driver) {
	AudioDriverWASAPI *driver = static_cast<AudioDriverWASAPI *>(p_driver);
	while (!driver->exit_thread) {
		driver->mutex.lock();
		driver->_follow_device(driver->audio_output);
		driver->_follow_device(driver->audio_input);
		const bool has_written = driver->_write_output();
		const bool has_read = driver->_read_input();
		driver->mutex.unlock();
		if ((!has_written && !has_read) || driver->waiting_count > 0) {
			OS::get_singleton()->delay_usec(1000);
		}
	}
	// SDL keeps its errors by thread, and knows only its own threads' ends.
	SDL_TLSCleanup();
}

void AudioDriverWASAPI::_follow_device(AudioDeviceWASAPI &r_device) {
	if (!r_device.active) {
		return;
	}
	if (r_device.id && SDL_GetAudioDeviceStatus(r_device.id) == SDL_AUDIO_STOPPED) {
		PRINT_WARNING("WASAPI: Current device invalidated, closing device");
		_close_device(r_device);
		r_device.next_try = 0;
	}
	if (r_device.device_name != r_device.new_device) {
		r_device.device_name = r_device.new_device;
		_close_device(r_device);
		r_device.next_try = 0;
	}
	if (const uint64_t ticks = OS::get_singleton()->get_ticks_usec(); !r_device.id && ticks >= r_device.next_try) {
		r_device.next_try = ticks + RETRY_USEC;
		if (_open_device(r_device)) {
			SDL_PauseAudioDevice(r_device.id, false);
		}
	}
}

bool AudioDriverWASAPI::_write_output() {
	if (!audio_output.active) {
		return false;
	}
	const uint32_t buffer_size = samples_in.size() * sizeof(int32_t);
	const uint64_t ticks = OS::get_singleton()->get_ticks_usec();
	const bool is_due = audio_output.id ? SDL_GetQueuedAudioSize(audio_output.id) < 2 * buffer_size
										: ticks - get_last_mix_time() >= BUFFER_FRAMES * uint64_t(1000000) / mix_rate;
	if (!is_due) {
		return false;
	}
	prof_ticks = ticks;
	audio_server_process(BUFFER_FRAMES, samples_in.ptrw());
	if (audio_output.id) {
		SDL_QueueAudio(audio_output.id, samples_in.ptr(), buffer_size);
	}
	prof_time += OS::get_singleton()->get_ticks_usec() - prof_ticks;
	return true;
}

bool AudioDriverWASAPI::_read_input() {
	if (!audio_input.active || !audio_input.id) {
		return false;
	}
	int32_t samples[BUFFER_FRAMES * CAPTURE_CHANNELS];
	const uint32_t size = SDL_DequeueAudio(audio_input.id, samples, sizeof(samples));
	for (uint32_t i = 0; i < size / sizeof(int32_t); ++i) {
		input_buffer_write(samples[i]);
	}
	return size > 0;
}

String AudioDriverWASAPI::get_device() {
	const std::lock_guard guard(*this);
	return audio_output.device_name;
}

void AudioDriverWASAPI::set_device(const String &p_device) {
	const std::lock_guard guard(*this);
	audio_output.new_device = p_device;
}

Error AudioDriverWASAPI::capture_start() {
	const std::lock_guard guard(*this);
	if (audio_input.active) {
		return FAILED;
	}
	audio_input.device_name = audio_input.new_device;
	if (!_open_device(audio_input)) {
		PRINT_ERROR("WASAPI: init_capture_device error");
		return ERR_CANT_OPEN;
	}
	// A second of sound may wait to be read, and more.
	input_buffer_init(mix_rate);
	SDL_PauseAudioDevice(audio_input.id, false);
	audio_input.active = true;
	return OK;
}

Error AudioDriverWASAPI::capture_stop() {
	const std::lock_guard guard(*this);
	if (!audio_input.active) {
		return FAILED;
	}
	// Nobody likes a microphone that stays on.
	_close_device(audio_input);
	audio_input.active = false;
	return OK;
}

String AudioDriverWASAPI::capture_get_device() {
	const std::lock_guard guard(*this);
	return audio_input.device_name;
}

void AudioDriverWASAPI::capture_set_device(const String &p_name) {
	const std::lock_guard guard(*this);
	audio_input.new_device = p_name;
}
