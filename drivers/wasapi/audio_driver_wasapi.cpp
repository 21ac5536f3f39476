#include "drivers/wasapi/audio_driver_wasapi.h"

#include "core/engine/os.h"
#include "core/engine/project_settings.h"
#include "core/text/print_string.h"

#include <SDL2/SDL.h>
#include <dlfcn.h>
#include <mutex>
#include <pulse/introspect.h>
#include <string>
#include <thread>

namespace {

// Of the mix; SDL converts to what a device takes.
constexpr SDL_AudioFormat SAMPLE_FORMAT = AUDIO_S32SYS;
constexpr int BUFFER_FRAMES = 512;
constexpr int MAX_LATE_BUFFERS = 8;
constexpr int CAPTURE_CHANNELS = 2;
constexpr uint64_t RETRY_USEC = 500000;
// How long the system may keep us waiting.
constexpr int PATIENCE_MSEC = 1000;

// Whether SDL may be asked for devices.
std::atomic<bool> is_ready = false;
std::atomic<int> busy_threads = 0;

// For what the system may never finish. The thread may outlive the driver, even the engine.
template <typename Task>
void run_apart(Task p_task) {
	++busy_threads;
	std::thread([task = std::move(p_task)]() mutable {
		task();
		// SDL keeps its errors by thread, and knows only its own threads' ends.
		SDL_TLSCleanup();
		--busy_threads;
	}).detach();
}

template <typename Condition>
void wait_until(Condition p_is_done) {
	for (int i = 0; i < PATIENCE_MSEC && !p_is_done(); ++i) {
		OS::get_singleton()->delay_usec(1000);
	}
}

int count_devices(bool p_capture) { return is_ready ? SDL_GetNumAudioDevices(p_capture) : 0; }

// The number in SDL's list, or -1 for the default device and those that are not there.
int find_device(const String &p_name, bool p_capture) {
	for (int i = count_devices(p_capture) - 1; i >= 0; --i) {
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

struct ServerInfoRequest {
	pa_server_info_cb_t callback;
	void *userdata;
};

void pass_server_info(pa_context *p_context, const pa_server_info *p_info, void *p_request) {
	const std::unique_ptr<ServerInfoRequest> request(static_cast<ServerInfoRequest *>(p_request));
	pa_server_info info = p_info ? *p_info : pa_server_info{};
	for (const char **name : { &info.default_sink_name, &info.default_source_name }) {
		*name = *name ? *name : "";
	}
	request->callback(p_context, &info, request->userdata);
}

} // namespace

// Stands before the sound server's own function. SDL asks for the names of the default devices whenever something is plugged in or out,
// and copies them without looking whether there are any.
extern "C" __attribute__((visibility("default"), used)) pa_operation *pa_context_get_server_info(
		pa_context *p_context, pa_server_info_cb_t p_callback, void *p_userdata) {
	static const auto get_server_info =
			reinterpret_cast<decltype(&pa_context_get_server_info)>(dlsym(RTLD_NEXT, "pa_context_get_server_info"));
	return get_server_info(p_context, pass_server_info, new ServerInfoRequest{ p_callback, p_userdata });
}

// Whoever lets go of it last closes it: the thread that opens it, or the one that the driver starts to that end.
struct AudioDriverWASAPI::SystemDevice {
	const int channels;
	std::atomic<bool> is_settled = false;
	// 0 when it can't be opened.
	SDL_AudioDeviceID id = 0;

	explicit SystemDevice(int p_channels) : channels(p_channels) {}
	~SystemDevice() {
		if (id) {
			SDL_CloseAudioDevice(id);
		}
	}

	void open(const std::string &p_name, bool p_capture, const SDL_AudioSpec &p_format) {
		// Two that are opened at once could get the same number.
		static std::mutex mutex;
		const std::lock_guard guard(mutex);
		id = SDL_OpenAudioDevice(p_name.empty() ? nullptr : p_name.c_str(), p_capture, &p_format, nullptr, 0);
		is_settled = true;
	}
};

Array AudioDriverWASAPI::audio_device_get_list(bool p_capture) {
	Array names;
	names.push_back("Default");
	const int count = count_devices(p_capture);
	for (int i = 0; i < count; ++i) {
		names.push_back(String::utf8(SDL_GetAudioDeviceName(i, p_capture)));
	}
	return names;
}

void AudioDriverWASAPI::_tell_failure(AudioDeviceWASAPI &r_device) {
	if (std::exchange(r_device.tells_failure, false)) {
		PRINT_ERROR(r_device.is_capture ? "WASAPI: init_capture_device error" : "WASAPI: init_render_device error");
	}
}

bool AudioDriverWASAPI::_begin_to_open(AudioDeviceWASAPI &r_device) {
	// Trying all the same would fill the console with what the system thinks of it.
	if (count_devices(r_device.is_capture) == 0) {
		_tell_failure(r_device);
		return false;
	}
	const int index = r_device.device_name == "Default" ? -1 : find_device(r_device.device_name, r_device.is_capture);
	SDL_AudioSpec format = {};
	format.freq = mix_rate;
	format.format = SAMPLE_FORMAT;
	format.channels = Uint8(r_device.is_capture ? CAPTURE_CHANNELS : get_output_channels(index));
	format.samples = BUFFER_FRAMES;
	r_device.system_device = std::make_shared<SystemDevice>(format.channels);
	const std::string name = index >= 0 ? SDL_GetAudioDeviceName(index, r_device.is_capture) : "";
	run_apart([device = r_device.system_device, name, is_capture = r_device.is_capture, format]() mutable {
		device->open(name, is_capture, format);
		device.reset();
	});
	return true;
}

void AudioDriverWASAPI::_take_opened(AudioDeviceWASAPI &r_device) {
	if (r_device.id || !r_device.system_device || !r_device.system_device->is_settled) {
		return;
	}
	r_device.id = r_device.system_device->id;
	if (!r_device.id) {
		r_device.system_device.reset();
		_tell_failure(r_device);
		return;
	}
	r_device.tells_failure = false;
	r_device.channels = r_device.system_device->channels;
	if (!r_device.is_capture) {
		samples_in.resize(BUFFER_FRAMES * r_device.channels);
		print_verbose("WASAPI: detected " + itos(r_device.channels) + " channels");
		print_verbose("WASAPI: audio buffer frames: " + itos(BUFFER_FRAMES) +
				" calculated latency: " + itos(BUFFER_FRAMES * 1000 / mix_rate) + "ms");
	}
	if (r_device.active) {
		SDL_PauseAudioDevice(r_device.id, false);
	}
}

void AudioDriverWASAPI::_close_device(AudioDeviceWASAPI &r_device) {
	r_device.id = 0;
	if (r_device.system_device) {
		run_apart([device = std::exchange(r_device.system_device, nullptr)]() mutable { device.reset(); });
	}
}

Error AudioDriverWASAPI::init() {
	// The platform answers signals itself.
	SDL_SetHint(SDL_HINT_NO_SIGNAL_HANDLERS, "1");
	run_apart([] { is_ready = SDL_InitSubSystem(SDL_INIT_AUDIO) == 0; });
	wait_until([] { return busy_threads == 0; });
	if (busy_threads == 0 && !is_ready) {
		return ERR_CANT_OPEN;
	}
	// Settings of a project may hold anything, kHz among them.
	constexpr int DEFAULT_MIX_RATE = 44100;
	constexpr int MIN_MIX_RATE = 4000;
	constexpr int MAX_MIX_RATE = 384000;
	const int rate = ProjectSettings::get_singleton()->get("audio/mix_rate");
	mix_rate = rate >= MIN_MIX_RATE && rate <= MAX_MIX_RATE ? rate : DEFAULT_MIX_RATE;
	samples_in.resize(BUFFER_FRAMES * audio_output.channels);
	if (_begin_to_open(audio_output)) {
		// The server wants to know the number of channels.
		wait_until([this] { return audio_output.system_device->is_settled.load(); });
		_take_opened(audio_output);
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
	// A device that doesn't let go is left to the end of the process, and so are SDL's own threads, which take their time, too.
	wait_until([] { return busy_threads == 0; });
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
	_take_opened(r_device);
	if (const uint64_t ticks = OS::get_singleton()->get_ticks_usec(); !r_device.system_device && ticks >= r_device.next_try) {
		r_device.next_try = ticks + RETRY_USEC;
		_begin_to_open(r_device);
	}
}

bool AudioDriverWASAPI::_write_output() {
	if (!audio_output.active) {
		return false;
	}
	const uint32_t buffer_size = samples_in.size() * sizeof(int32_t);
	const uint64_t ticks = OS::get_singleton()->get_ticks_usec();
	const bool has_room = audio_output.id && SDL_GetQueuedAudioSize(audio_output.id) < 2 * buffer_size;
	last_room_time = has_room ? ticks : last_room_time;
	const bool is_taking = audio_output.id && ticks - last_room_time < PATIENCE_MSEC * 1000;
	const uint64_t buffer_usec = BUFFER_FRAMES * uint64_t(1000000) / mix_rate;
	if (is_taking ? !has_room : ticks - last_due_time < buffer_usec) {
		return false;
	}
	// Without a device a late buffer doesn't delay those after it, but what a standstill left out isn't made up for.
	const uint64_t due_time = last_due_time + buffer_usec;
	last_due_time = !is_taking && ticks - due_time < MAX_LATE_BUFFERS * buffer_usec ? due_time : ticks;
	prof_ticks = ticks;
	audio_server_process(BUFFER_FRAMES, samples_in.ptrw());
	if (has_room) {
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
	audio_input.tells_failure = true;
	if (!_begin_to_open(audio_input)) {
		return ERR_CANT_OPEN;
	}
	// A second of sound may wait to be read, and more.
	input_buffer_init(mix_rate);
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
