/*
 * Mixes buses into blocks of `buffer_size` frames and hands these to the driver in portions of any
 * size. `driver_process` calls `mix_step` whenever a block is used up: the callbacks run and may
 * add sound through `thread_get_channel_mix_buffer`, then the buses go from last to first through
 * their effects and volume into the bus they send to. Bus 0 ends up as the output, so it must
 * exist before a driver starts. The driver's lock guards what other threads share with the mix,
 * and the profiling times are atomic counters beside it.
 */
#include "servers/audio/audio_server.h"

#include "core/engine/os.h"
#include "core/engine/project_settings.h"
#include "core/math/math_funcs.h"
#include "core/math/truncation.h"
#include "core/object/class_db.h"
#include "core/script/script_debugger.h"
#include "servers/audio/audio_bus_layout.h"
#include "servers/audio/audio_driver.h"
#include "servers/audio/audio_effect.h"

#include <mutex>

AudioServer *AudioServer::singleton = nullptr;
// Counts the locks that the current thread holds, so `unlock` can tell whether there is one to
// give back.
thread_local int AudioServer::lock_depth = 0;

// Life.

AudioServer::AudioServer() {
	// The first server made stays the singleton; the destructor resets the pointer only for that
	// one.
	if (!singleton) {
		singleton = this;
	}
}

AudioServer::~AudioServer() {
	if (singleton == this) {
		singleton = nullptr;
	}
}

void AudioServer::init() {
	const Variant threshold = global_def("audio/channel_disable_threshold_db", -60.0, true);
	const Variant disable_time = global_def("audio/channel_disable_time", 2.0, true);
	ProjectSettings::get_singleton()->set_custom_property_info("audio/channel_disable_time",
			PropertyInfo(Variant::REAL, "audio/channel_disable_time", PROPERTY_HINT_RANGE, "0,5,0.01,or_greater"));
	channel_disable_threshold_db = threshold;
	// Seconds become frames, as `_send_bus` measures silence in `mix_frames`: 2 s at 44100 Hz are
	// 88200. A negative time counts as 0.
	channel_disable_frames = uint32_t(MAX(truncate_to_int(get_mix_rate() * double(disable_time)), 0));

	buffer_size = 1024;
	init_channels_and_buffers();
	set_bus_count(1);
	set_bus_name(0, "Master");
	// Started last, because mixing reads bus 0 and its buffers.
	if (AudioDriver::get_singleton()) {
		AudioDriver::get_singleton()->start();
	}
	global_def("audio/video_delay_compensation_ms", 0, true);
}

void AudioServer::finish() {
	// Drivers end before the buses go: a mix that still ran would use deleted buses.
	for (int i = 0; i < AudioDriverManager::get_driver_count(); ++i) {
		AudioDriverManager::get_driver(i)->finish();
	}
	for (Bus *bus : buses) {
		memdelete(bus);
	}
	buses.clear();
	bus_map.clear();
}

void AudioServer::update() {
	const uint64_t driver_time = AudioDriver::get_singleton()->take_profiling_time();
	// Reads and resets in one step, so that time added by the mixing thread in between isn't lost.
	const uint64_t server_time = prof_time.exchange(0);
	if (ScriptDebugger::get_singleton() && ScriptDebugger::get_singleton()->is_profiling()) {
		_send_profiling_frame(driver_time, server_time);
	}
	// The effects' times start again even without a profiler; otherwise its first frame would show
	// everything since the start.
	for (Bus *bus : buses) {
		for (int i = 0; i < bus->effects.size() && !bus->bypass; ++i) {
			if (bus->effects[i].enabled) {
				std::atomic_ref(bus->effects.write[i].prof_time) = 0;
			}
		}
	}
}

void AudioServer::_send_profiling_frame(uint64_t p_driver_time, uint64_t p_server_time) const {
	const auto to_seconds = [](uint64_t p_usec) { return p_usec / 1000000.0; };
	// What the driver does beside mixing.
	if (p_driver_time > p_server_time) {
		p_driver_time -= p_server_time;
	}
	// Names and seconds alternate: a pair for each enabled effect of the buses that aren't
	// bypassed, in the order of mixing, then one for the server and one for the driver.
	Array values;
	for (int i = buses.size() - 1; i >= 0; --i) {
		const Bus *bus = buses[i];
		for (int j = 0; j < bus->effects.size() && !bus->bypass; ++j) {
			const Bus::Effect &effect = bus->effects[j];
			if (!effect.enabled) {
				continue;
			}
			values.push_back(String(bus->name) + effect.effect->get_name());
			values.push_back(to_seconds(effect.prof_time));
			p_driver_time -= effect.prof_time < p_driver_time ? effect.prof_time : 0;
			// Leaves the server's own share: 900 µs with 300 µs spent in an effect become 600. A
			// larger effect time is not taken off, as the unsigned value would wrap.
			p_server_time -= effect.prof_time < p_server_time ? effect.prof_time : 0;
		}
	}
	values.push_back("audio_server");
	values.push_back(to_seconds(p_server_time));
	values.push_back("audio_driver");
	values.push_back(to_seconds(p_driver_time));
	ScriptDebugger::get_singleton()->add_profiling_frame_data("audio_thread", values);
}

void AudioServer::lock() {
	AudioDriver::get_singleton()->lock();
	++lock_depth;
}

void AudioServer::unlock() {
	// Does nothing for a thread that holds no lock. Scripts can call this method in any order, and
	// a mutex must not be released by a thread that doesn't own it.
	if (lock_depth > 0) {
		--lock_depth;
		AudioDriver::get_singleton()->unlock();
	}
}

void AudioServer::add_callback(AudioCallback p_callback, void *p_userdata) {
	// `mix_step` walks through this set on the driver's thread, so it may change only under the
	// lock.
	const std::lock_guard guard(*this);
	callbacks.insert({ p_callback, p_userdata });
}

void AudioServer::remove_callback(AudioCallback p_callback, void *p_userdata) {
	const std::lock_guard guard(*this);
	// Needs the same function and userdata that were given to `add_callback`.
	callbacks.erase(CallbackItem{ p_callback, p_userdata });
}

// The driver.

AudioServer::SpeakerMode AudioServer::get_speaker_mode() const { return AudioDriver::get_singleton()->get_speaker_mode(); }

float AudioServer::get_mix_rate() const { return AudioDriver::get_singleton()->get_mix_rate(); }

double AudioServer::get_output_latency() const { return AudioDriver::get_singleton()->get_latency(); }

double AudioServer::get_time_since_last_mix() const {
	AudioDriver *driver = AudioDriver::get_singleton();
	// The time, the frame count and `to_mix` have to come from the same mix.
	driver->lock();
	const uint64_t last_mix_time = driver->get_last_mix_time();
	// Playbacks move on by whole blocks, of which the driver may have taken a part before.
	const int64_t frames_before = int64_t(buffer_size) - to_mix - int64_t(driver->get_last_mix_frames());
	driver->unlock();
	// With blocks of 1024 frames, 512 of them not handed out yet and 256 taken last, 1024 - 512 -
	// 256 = 256 frames went out before. At 44100 Hz they add 5.8 ms to the time passed. The count
	// is signed, since a driver may take more than a block at once.
	return frames_before / double(get_mix_rate()) + (OS::get_singleton()->get_ticks_usec() - last_mix_time) / 1000000.0;
}

double AudioServer::get_time_to_next_mix() const {
	AudioDriver *driver = AudioDriver::get_singleton();
	driver->lock();
	const uint64_t last_mix_time = driver->get_last_mix_time();
	const uint64_t last_mix_frames = driver->get_last_mix_frames();
	driver->unlock();
	// The length of the last portion less the time since: 512 frames at 44100 Hz last 11.6 ms, so
	// 4 ms later 7.6 ms remain. Below zero when the next mix is overdue.
	return last_mix_frames / double(get_mix_rate()) - (OS::get_singleton()->get_ticks_usec() - last_mix_time) / 1000000.0;
}

int AudioServer::get_channel_count() const {
	// A channel here is a pair of speakers: 5.1 sound has 6 speakers and so 3 channels, each a
	// buffer of stereo frames.
	switch (get_speaker_mode()) {
		case SPEAKER_MODE_STEREO: return 1;
		case SPEAKER_SURROUND_31: return 2;
		case SPEAKER_SURROUND_51: return 3;
		case SPEAKER_SURROUND_71: return 4;
	}
	FAIL_NOW_V(1);
}

Array AudioServer::get_device_list() { return AudioDriver::get_singleton()->get_device_list(); }

String AudioServer::get_device() { return AudioDriver::get_singleton()->get_device(); }

void AudioServer::set_device(const String &p_device) { AudioDriver::get_singleton()->set_device(p_device); }

Array AudioServer::capture_get_device_list() { return AudioDriver::get_singleton()->capture_get_device_list(); }

String AudioServer::capture_get_device() { return AudioDriver::get_singleton()->capture_get_device(); }

void AudioServer::capture_set_device(const String &p_name) { AudioDriver::get_singleton()->capture_set_device(p_name); }

void AudioServer::set_global_rate_scale(float p_scale) {
	FAIL_IF(p_scale <= 0);
	global_rate_scale = p_scale;
}

// Sample data.

void *AudioServer::audio_data_alloc(uint32_t p_data_len, const uint8_t *p_from_data) {
	void *ad = Memory::alloc_static(p_data_len);
	FAIL_IF_V(!ad, 0);
	if (p_from_data) {
		memcpy(ad, p_from_data, p_data_len);
	}
	// The lock covers only the bookkeeping; the copy is made before, so long samples don't hold up
	// other threads here.
	const MutexLock guard(audio_data_lock);
	audio_data[ad] = p_data_len;
	audio_data_total_mem += p_data_len;
	// The highest total so far; freeing doesn't lower it.
	audio_data_max_mem = MAX(audio_data_total_mem, audio_data_max_mem);
	return ad;
}

void AudioServer::audio_data_free(void *p_data) {
	{
		const MutexLock guard(audio_data_lock);
		// Frees only what `audio_data_alloc` has handed out and what is still registered. Null, a
		// foreign pointer or one freed before isn't found and ends in the failure below.
		if (const Map<void *, uint32_t>::Element *E = audio_data.find(p_data)) {
			audio_data_total_mem -= E->get();
			audio_data.erase(p_data);
			Memory::free_static(p_data);
			return;
		}
	}
	FAIL_NOW();
}

// Mixing, on the driver's thread.

static void _clear(Vector<AudioFrame> &r_buffer) { std::fill_n(r_buffer.ptrw(), r_buffer.size(), AudioFrame()); }

static float _db_to_linear(float p_db) { return float(Math::db2linear(p_db)); }

// A peak of nothing is -200 dB.
static float _peak_to_db(float p_peak) { return float(std::log(p_peak + 1e-10f) * 8.685889638065037); }

void AudioServer::driver_process(int p_frames, int32_t *p_buffer) {
	const uint64_t begin = OS::get_singleton()->get_ticks_usec();
	// The driver can come to another speaker mode while it runs. Buffers must match before mixing,
	// because the output is laid out by the channels of bus 0.
	if (get_channel_count() != channel_count) {
		init_channels_and_buffers();
	}
	while (p_frames > 0) {
		if (to_mix == 0) {
			mix_step();
		}
		// A request need not fit the blocks: when 1500 frames are wanted and nothing is left over,
		// 1024 come from one block and 476 from the next, whose other 548 wait for the next call.
		const int count = MIN(to_mix, p_frames);
		_write_output(p_buffer, count);
		// The output is interleaved, with two samples per channel in each frame.
		p_buffer += count * 2 * buses[0]->channels.size();
		p_frames -= count;
		to_mix -= count;
	}
	prof_time += OS::get_singleton()->get_ticks_usec() - begin;
}

static int32_t _to_sample(float p_value) {
	constexpr float FULL_SCALE = (1 << 20) - 1;
	// The top 21 of 32 bits.
	constexpr int32_t UNIT = 1 << 11;
	// Louder sound is clipped: 1 and all above give 1048575 * 2048 = 2147481600, just within 32
	// bits. Infinity and values that are no number become silence, as converting the latter to an
	// integer is undefined.
	return std::isfinite(p_value) ? int32_t(CLAMP(p_value, -1.0f, 1.0f) * FULL_SCALE) * UNIT : 0;
}

void AudioServer::_write_output(int32_t *p_output, int p_frames) const {
	const Vector<Bus::Channel> &channels = buses[0]->channels;
	const int stride = channels.size() * 2;
	for (int i = 0; i < channels.size(); ++i) {
		// `to_mix` frames are left at the end of the block, so reading goes on where the last
		// portion stopped.
		const AudioFrame *frames = channels[i].buffer.ptr() + buffer_size - to_mix;
		// Each channel fills its own two places in every frame: with 3 channels the stride is 6,
		// and channel 1 writes samples 2 and 3, then 8 and 9.
		int32_t *output = p_output + i * 2;
		for (int j = 0; j < p_frames; ++j, output += stride) {
			output[0] = channels[i].active ? _to_sample(frames[j].l) : 0;
			output[1] = channels[i].active ? _to_sample(frames[j].r) : 0;
		}
	}
}

void AudioServer::mix_step() {
	for (Bus *bus : buses) {
		for (Bus::Channel *channel = bus->channels.ptrw(), *end = channel + bus->channels.size(); channel != end; ++channel) {
			// Has to come before the callbacks: the first request for a buffer in this block
			// clears it, and `used` tells which one is the first.
			channel->used = false;
		}
	}
	const bool is_any_soloed = _update_soloed_buses();
	for (const Set<CallbackItem>::Element *E = callbacks.front(); E;) {
		// The callback may remove itself.
		const CallbackItem item = E->get();
		E = E->next();
		item.callback(item.userdata);
	}
	// A bus sends only to one with a lower index, so going backwards each bus has received all its
	// sound before its effects run.
	for (int i = buses.size() - 1; i >= 0; --i) {
		_process_effects(buses[i]);
		_send_bus(buses[i], is_any_soloed);
	}
	// The clock for switching off silent channels; it advances by whole blocks, after all buses
	// are done.
	mix_frames += buffer_size;
	to_mix = int(buffer_size);
}

AudioServer::Bus *AudioServer::_get_send_target(const Bus *p_bus) const {
	// Bus 0 sends nowhere, which ends every chain of sends.
	if (p_bus->index_cache == 0) {
		return nullptr;
	}
	// Damaged layouts have buses without a name.
	const Map<StringName, Bus *>::Element *E = p_bus->send.empty() ? nullptr : bus_map.find(p_bus->send);
	// An unknown name, the bus itself or a later one falls back to bus 0. As the index always
	// falls, sends can't form a loop.
	return E && E->get()->index_cache < p_bus->index_cache ? E->get() : buses[0];
}

bool AudioServer::_update_soloed_buses() {
	bool is_any_soloed = false;
	// Buses send to those before them, which have been reset already.
	for (Bus *bus : buses) {
		bus->soloed = false;
		if (bus->solo) {
			is_any_soloed = true;
			// The whole way to bus 0 has to stay open for a soloed bus to be heard. If bus 3 is
			// soloed and sends to bus 1, then 3, 1 and 0 are marked and 2 is not. Buses that send
			// into a soloed one aren't marked by it.
			for (Bus *heard = bus; heard; heard = _get_send_target(heard)) {
				heard->soloed = true;
			}
		}
	}
	return is_any_soloed;
}

void AudioServer::_process_effects(Bus *p_bus) {
	Bus::Channel *channels = p_bus->channels.ptrw();
	const int count = p_bus->channels.size();
	for (int i = 0; i < count; ++i) {
		// Nothing was added in this block, so the buffer still holds the last one. Without
		// clearing, the effects would get that sound again instead of silence to fade out on.
		if (channels[i].active && !channels[i].used) {
			_clear(channels[i].buffer);
		}
	}
	if (p_bus->bypass || p_bus->effects.empty()) {
		return;
	}
	Vector<AudioFrame> *results = temp_buffer.ptrw();
	Bus::Effect *effects = p_bus->effects.ptrw();
	for (int i = 0; i < p_bus->effects.size(); ++i) {
		if (!effects[i].enabled) {
			continue;
		}
		const uint64_t begin = OS::get_singleton()->get_ticks_usec();
		for (int j = 0; j < count; ++j) {
			// Instances have the same index as their effects. One that couldn't be made is empty,
			// and the sound passes unchanged.
			AudioEffectInstance *instance = channels[j].effect_instances[i].ptr();
			if (instance && (channels[j].active || instance->process_silence())) {
				instance->process(channels[j].buffer.ptr(), results[j].ptrw(), int(buffer_size));
				// The result becomes the channel's buffer, and the old buffer takes the next
				// result. This saves a copy, but a pointer to a channel's buffer doesn't stay
				// valid as such across an effect.
				SWAP(channels[j].buffer, results[j]);
			}
		}
		// The sum over all channels of the bus; `update` resets it from another thread.
		std::atomic_ref(effects[i].prof_time) += OS::get_singleton()->get_ticks_usec() - begin;
	}
}

void AudioServer::_send_bus(Bus *p_bus, bool p_is_any_soloed) {
	const Bus *target = _get_send_target(p_bus);
	// While any bus is soloed, `mute` has no say: a muted bus on a soloed path is heard, and the
	// others are silent.
	const bool is_heard = p_is_any_soloed ? p_bus->soloed : !p_bus->mute;
	const float gain = is_heard ? _db_to_linear(p_bus->volume_db) : 0;
	Bus::Channel *channels = p_bus->channels.ptrw();
	for (int i = 0; i < p_bus->channels.size(); ++i) {
		Bus::Channel &channel = channels[i];
		if (!channel.active) {
			channel.peak_volume = AudioFrame(-200, -200);
			continue;
		}
		AudioFrame *frames = channel.buffer.ptrw();
		AudioFrame peak;
		for (uint32_t j = 0; j < buffer_size; ++j) {
			// Volume comes after the effects, and peaks are measured after the volume, so a bus
			// that isn't heard shows -200 dB.
			frames[j] *= gain;
			peak.l = MAX(std::abs(frames[j].l), peak.l);
			peak.r = MAX(std::abs(frames[j].r), peak.r);
		}
		channel.peak_volume = AudioFrame(_peak_to_db(peak.l), _peak_to_db(peak.r));

		if (!channel.used) {
			// Only what the bus's effects still give.
			if (MAX(peak.l, peak.r) > _db_to_linear(channel_disable_threshold_db)) {
				channel.last_mix_with_audio = mix_frames;
			} else if (mix_frames - channel.last_mix_with_audio > channel_disable_frames) {
				// With the limit at 88200 frames and blocks of 1024, this happens in the 87th
				// quiet block in a row: 87 * 1024 = 89088. From then on the channel costs no
				// mixing until someone asks for its buffer again.
				channel.active = false;
				// Effects that also run on silence are to find it here.
				_clear(channel.buffer);
				continue;
			}
		}
		if (target) {
			// The first sender of a block finds the buffer cleared, and the request marks the
			// target's channel as used and active.
			AudioFrame *sum = thread_get_channel_mix_buffer(target->index_cache, i);
			for (uint32_t j = 0; j < buffer_size; ++j) {
				sum[j] += frames[j];
			}
		}
	}
}

AudioFrame *AudioServer::thread_get_channel_mix_buffer(int p_bus, int p_buffer) {
	FAIL_INDEX_V(p_bus, buses.size(), nullptr);
	FAIL_INDEX_V(p_buffer, buses[p_bus]->channels.size(), nullptr);
	Bus::Channel &channel = buses[p_bus]->channels.write[p_buffer];
	// Only the first request in a block clears the buffer, so callers have to add to what they
	// find; writing over it would drop the sound of others. The request alone keeps the channel
	// active, even if only silence is added.
	if (!channel.used) {
		channel.used = true;
		channel.active = true;
		channel.last_mix_with_audio = mix_frames;
		_clear(channel.buffer);
	}
	return channel.buffer.ptrw();
}

bool AudioServer::thread_has_channel_mix_buffer(int p_bus, int p_buffer) const {
	// The same range check as above, for callers to ask before they request a buffer; it changes
	// nothing.
	return p_bus >= 0 && p_bus < buses.size() && p_buffer >= 0 && p_buffer < buses[p_bus]->channels.size();
}

bool AudioServer::thread_is_channel_buffer(int p_bus, int p_buffer, const AudioFrame *p_frames) const {
	// Compares addresses, so the answer can change once an effect of the bus swaps buffers.
	return thread_has_channel_mix_buffer(p_bus, p_buffer) && buses[p_bus]->channels[p_buffer].buffer.ptr() == p_frames;
}

void AudioServer::_bind_methods() {
	ClassDB::bind_method({ "set_bus_count", "amount" }, &AudioServer::set_bus_count);
	ClassDB::bind_method({ "get_bus_count" }, &AudioServer::get_bus_count);
	ClassDB::bind_method({ "remove_bus", "index" }, &AudioServer::remove_bus);
	// Values after the method are defaults for its last arguments, here -1 for `at_position`.
	ClassDB::bind_method({ "add_bus", "at_position" }, &AudioServer::add_bus, -1);
	ClassDB::bind_method({ "move_bus", "index", "to_index" }, &AudioServer::move_bus);
	ClassDB::bind_method({ "set_bus_name", "bus_idx", "name" }, &AudioServer::set_bus_name);
	ClassDB::bind_method({ "get_bus_name", "bus_idx" }, &AudioServer::get_bus_name);
	ClassDB::bind_method({ "get_bus_index", "bus_name" }, &AudioServer::get_bus_index);
	ClassDB::bind_method({ "get_bus_channels", "bus_idx" }, &AudioServer::get_bus_channels);
	ClassDB::bind_method({ "set_bus_volume_db", "bus_idx", "volume_db" }, &AudioServer::set_bus_volume_db);
	ClassDB::bind_method({ "get_bus_volume_db", "bus_idx" }, &AudioServer::get_bus_volume_db);
	ClassDB::bind_method({ "set_bus_send", "bus_idx", "send" }, &AudioServer::set_bus_send);
	ClassDB::bind_method({ "get_bus_send", "bus_idx" }, &AudioServer::get_bus_send);
	ClassDB::bind_method({ "set_bus_solo", "bus_idx", "enable" }, &AudioServer::set_bus_solo);
	ClassDB::bind_method({ "is_bus_solo", "bus_idx" }, &AudioServer::is_bus_solo);
	ClassDB::bind_method({ "set_bus_mute", "bus_idx", "enable" }, &AudioServer::set_bus_mute);
	ClassDB::bind_method({ "is_bus_mute", "bus_idx" }, &AudioServer::is_bus_mute);
	ClassDB::bind_method({ "set_bus_bypass_effects", "bus_idx", "enable" }, &AudioServer::set_bus_bypass_effects);
	ClassDB::bind_method({ "is_bus_bypassing_effects", "bus_idx" }, &AudioServer::is_bus_bypassing_effects);
	ClassDB::bind_method({ "add_bus_effect", "bus_idx", "effect", "at_position" }, &AudioServer::add_bus_effect, -1);
	ClassDB::bind_method({ "remove_bus_effect", "bus_idx", "effect_idx" }, &AudioServer::remove_bus_effect);
	ClassDB::bind_method({ "get_bus_effect_count", "bus_idx" }, &AudioServer::get_bus_effect_count);
	ClassDB::bind_method({ "get_bus_effect", "bus_idx", "effect_idx" }, &AudioServer::get_bus_effect);
	ClassDB::bind_method({ "get_bus_effect_instance", "bus_idx", "effect_idx", "channel" }, &AudioServer::get_bus_effect_instance, 0);
	ClassDB::bind_method({ "swap_bus_effects", "bus_idx", "effect_idx", "by_effect_idx" }, &AudioServer::swap_bus_effects);
	ClassDB::bind_method({ "set_bus_effect_enabled", "bus_idx", "effect_idx", "enabled" }, &AudioServer::set_bus_effect_enabled);
	ClassDB::bind_method({ "is_bus_effect_enabled", "bus_idx", "effect_idx" }, &AudioServer::is_bus_effect_enabled);
	ClassDB::bind_method({ "get_bus_peak_volume_left_db", "bus_idx", "channel" }, &AudioServer::get_bus_peak_volume_left_db);
	ClassDB::bind_method({ "get_bus_peak_volume_right_db", "bus_idx", "channel" }, &AudioServer::get_bus_peak_volume_right_db);
	ClassDB::bind_method({ "set_global_rate_scale", "scale" }, &AudioServer::set_global_rate_scale);
	ClassDB::bind_method({ "get_global_rate_scale" }, &AudioServer::get_global_rate_scale);
	// Takes the driver's lock, so a script has to call `unlock` on the same thread, once for each
	// `lock`.
	ClassDB::bind_method({ "lock" }, &AudioServer::lock);
	ClassDB::bind_method({ "unlock" }, &AudioServer::unlock);
	ClassDB::bind_method({ "get_speaker_mode" }, &AudioServer::get_speaker_mode);
	ClassDB::bind_method({ "get_mix_rate" }, &AudioServer::get_mix_rate);
	ClassDB::bind_method({ "get_device_list" }, &AudioServer::get_device_list);
	ClassDB::bind_method({ "get_device" }, &AudioServer::get_device);
	ClassDB::bind_method({ "set_device", "device" }, &AudioServer::set_device);
	ClassDB::bind_method({ "get_time_to_next_mix" }, &AudioServer::get_time_to_next_mix);
	ClassDB::bind_method({ "get_time_since_last_mix" }, &AudioServer::get_time_since_last_mix);
	ClassDB::bind_method({ "get_output_latency" }, &AudioServer::get_output_latency);
	ClassDB::bind_method({ "capture_get_device_list" }, &AudioServer::capture_get_device_list);
	ClassDB::bind_method({ "capture_get_device" }, &AudioServer::capture_get_device);
	ClassDB::bind_method({ "capture_set_device", "name" }, &AudioServer::capture_set_device);
	ClassDB::bind_method({ "set_bus_layout", "bus_layout" }, &AudioServer::set_bus_layout);
	ClassDB::bind_method({ "generate_bus_layout" }, &AudioServer::generate_bus_layout);

	// Properties refer to their methods by the names bound above; a name changed there has to
	// change here too.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "bus_count"), "set_bus_count", "get_bus_count");
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "device"), "set_device", "get_device");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "global_rate_scale"), "set_global_rate_scale", "get_global_rate_scale");

	BIND_SIGNAL(MethodInfo("bus_layout_changed"));

	BIND_ENUM_CONSTANT(SPEAKER_MODE_STEREO);
	BIND_ENUM_CONSTANT(SPEAKER_SURROUND_31);
	BIND_ENUM_CONSTANT(SPEAKER_SURROUND_51);
	BIND_ENUM_CONSTANT(SPEAKER_SURROUND_71);
}
