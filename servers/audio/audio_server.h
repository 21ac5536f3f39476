// The mixer. Players add their frames to the channels of buses; a bus runs its effects, applies its volume and is added to the bus
// that it sends to, until everything arrives in bus 0, "Master", from which the driver takes it.
//
//	server->add_callback(mix, this);
//
//	void Player::mix(void *p_player) {         // on the mixing thread, once for every block
//		AudioServer *server = AudioServer::get_singleton();
//		AudioFrame *frames = server->thread_get_channel_mix_buffer(server->find_bus_index(bus), 0);
//		for (int i = 0; i < server->thread_get_mix_buffer_size(); ++i) {
//			frames[i] += ...
//
// Made once `AudioDriverManager` has chosen a driver. The driver's thread mixes while it holds the driver's lock. `lock` takes the
// same one: so does everything that changes the list of buses, their effects, their sends or the callbacks. Volumes and switches
// are plain values that the next block reads. All other calls belong to the main thread, unless their name says "thread".
#pragma once

#include "core/base/mutex.h"
#include "core/containers/map.h"
#include "core/containers/set.h"
#include "core/object/reference.h"
#include "servers/audio/audio_frame.h"

#include <atomic>
#include <functional>

class AudioBusLayout;
class AudioEffect;
class AudioEffectInstance;

class AudioServer : public Object {
	OBJECT_CLASS(AudioServer, Object);

public:
	// A mode has one pair of speakers more than the one before.
	enum SpeakerMode : int {
		SPEAKER_MODE_STEREO,
		SPEAKER_SURROUND_31,
		SPEAKER_SURROUND_51,
		SPEAKER_SURROUND_71,
	};

	using AudioCallback = void (*)(void *p_userdata);

private:
	struct Bus {
		// One pair of speakers.
		struct Channel {
			// Whether something was written during this block.
			bool used = false;
			// Takes part in mixing; others cost nothing.
			bool active = false;
			// Of the last block, in dB.
			AudioFrame peak_volume{ -200, -200 };
			Vector<AudioFrame> buffer;
			// One for each of the bus's effects; some may be empty.
			Vector<Ref<AudioEffectInstance>> effect_instances;
			// `mix_frames` of the last block that carried sound.
			uint64_t last_mix_with_audio = 0;
		};
		struct Effect {
			Ref<AudioEffect> effect;
			bool enabled = false;
			// Microseconds since the last `update`.
			alignas(std::atomic_ref<uint64_t>::required_alignment) uint64_t prof_time = 0;
		};

		StringName name;
		// These may change while it mixes.
		std::atomic<bool> solo = false;
		std::atomic<bool> mute = false;
		// Leaves the effects out.
		std::atomic<bool> bypass = false;
		std::atomic<float> volume_db = 0;
		// Whether a bus with `solo` is heard through this one, or is this one.
		bool soloed = false;
		Vector<Channel> channels;
		Vector<Effect> effects;
		StringName send;
		// The bus's place in `buses`.
		int index_cache = 0;
	};

	struct CallbackItem {
		AudioCallback callback;
		void *userdata;
		bool operator<(const CallbackItem &p_item) const {
			return callback == p_item.callback ? userdata < p_item.userdata : std::less()(callback, p_item.callback);
		}
	};

	static AudioServer *singleton;
	// How often the calling thread holds the lock.
	static thread_local int lock_depth;

	// Frames of a block.
	uint32_t buffer_size = 0;
	// Since the start.
	uint64_t mix_frames = 0;
	// Microseconds of mixing since the last `update`.
	std::atomic<uint64_t> prof_time = 0;
	float channel_disable_threshold_db = 0;
	// How long a channel must have been silent.
	uint32_t channel_disable_frames = 0;
	int channel_count = 0;
	// Frames of the current block that the driver hasn't taken yet.
	int to_mix = 0;
	float global_rate_scale = 1;
	// What the effects write to; a buffer for each channel.
	Vector<Vector<AudioFrame>> temp_buffer;
	Vector<Bus *> buses;
	// When two buses have one name, the one that got it last.
	Map<StringName, Bus *> bus_map;

	// The size of each block of sample data.
	Map<void *, uint32_t> audio_data;
	uint64_t audio_data_total_mem = 0;
	uint64_t audio_data_max_mem = 0;
	Mutex audio_data_lock;

	Set<CallbackItem> callbacks;

	void init_channels_and_buffers();
	void _resize_channels(Bus *p_bus);
	// Channels before the first one keep their instances.
	void _rebuild_effect_instances(int p_bus, int p_first_channel = 0);
	static void _forget_echoes(const Bus *p_bus, int p_effect);
	void _update_bus_indices();
	void _destroy_bus(Bus *p_bus);
	// The name itself, or with the first free number from 2 on, among the first buses.
	StringName _get_free_name(const String &p_name, int p_bus_count) const;
	Bus *_create_bus(const StringName &p_name, const StringName &p_send);

	// Null for the first bus.
	Bus *_get_send_target(const Bus *p_bus) const;
	bool _update_soloed_buses();
	void _process_effects(Bus *p_bus);
	void _send_bus(Bus *p_bus, bool p_is_any_soloed);
	void mix_step();
	void _write_output(int32_t *p_output, int p_frames) const;
	void _send_profiling_frame(uint64_t p_driver_time, uint64_t p_server_time) const;

protected:
	static void _bind_methods();

public:
	static AudioServer *get_singleton() { return singleton; }

	// The first one is the server; the class registry makes others, to look at their defaults.
	AudioServer();
	~AudioServer() override;

	// Starts the driver.
	virtual void init();
	// Ends all drivers.
	virtual void finish();
	// Once a frame.
	virtual void update();
	virtual void load_default_bus_layout();

	// May be nested. Unlocking what the thread doesn't hold does nothing.
	virtual void lock();
	virtual void unlock();

	virtual SpeakerMode get_speaker_mode() const;
	virtual float get_mix_rate() const;
	virtual float read_output_peak_db() const { return 0; }
	// In seconds.
	virtual double get_output_latency() const;
	virtual double get_time_to_next_mix() const;
	virtual double get_time_since_last_mix() const;
	// Pairs of speakers.
	int get_channel_count() const;

	// The driver asks for this many frames, with 2 samples for every channel.
	void driver_process(int p_frames, int32_t *p_buffer);

	// For mix callbacks and effects. The buffer holds what others have added already.
	AudioFrame *thread_get_channel_mix_buffer(int p_bus, int p_buffer);
	bool thread_has_channel_mix_buffer(int p_bus, int p_buffer) const;
	// For effects: whether these frames, which they were given, are that buffer.
	bool thread_is_channel_buffer(int p_bus, int p_buffer, const AudioFrame *p_frames) const;
	int thread_get_mix_buffer_size() const { return int(buffer_size); }
	// The first bus when none has the name. While mixing, or on the main thread.
	int find_bus_index(const StringName &p_name) const;

	// Called at the start of every block; adding one twice is the same as once.
	void add_callback(AudioCallback p_callback, void *p_userdata);
	void remove_callback(AudioCallback p_callback, void *p_userdata);

	// Memory for sample data, which is counted. Any thread but the mixing one.
	void *audio_data_alloc(uint32_t p_data_len, const uint8_t *p_from_data = nullptr);
	void audio_data_free(void *p_data);

	// Buses. All indices are places in the list; new and moved ones never come first.
	void set_bus_count(int p_count);
	int get_bus_count() const { return buses.size(); }
	void add_bus(int p_at_position = -1);
	void remove_bus(int p_index);
	// The bus lands before the one that is at that place now; -1 is the end.
	void move_bus(int p_bus, int p_to_pos);
	void set_bus_name(int p_bus, const String &p_name);
	String get_bus_name(int p_bus) const;
	// -1 when none has the name.
	int get_bus_index(const StringName &p_bus_name) const;
	int get_bus_channels(int p_bus) const;
	void set_bus_volume_db(int p_bus, float p_volume_db);
	float get_bus_volume_db(int p_bus) const;
	// A bus can only send to one before it; otherwise it sends to the first.
	void set_bus_send(int p_bus, const StringName &p_send);
	StringName get_bus_send(int p_bus) const;
	void set_bus_solo(int p_bus, bool p_enable);
	bool is_bus_solo(int p_bus) const;
	void set_bus_mute(int p_bus, bool p_enable);
	bool is_bus_mute(int p_bus) const;
	void set_bus_bypass_effects(int p_bus, bool p_enable);
	bool is_bus_bypassing_effects(int p_bus) const;

	// The bus's other effects go on.
	void add_bus_effect(int p_bus, const Ref<AudioEffect> &p_effect, int p_at_position = -1);
	void remove_bus_effect(int p_bus, int p_effect);
	// Starts all effects of the bus anew.
	void swap_bus_effects(int p_bus, int p_effect, int p_by_effect);
	int get_bus_effect_count(int p_bus);
	Ref<AudioEffect> get_bus_effect(int p_bus, int p_effect);
	Ref<AudioEffectInstance> get_bus_effect_instance(int p_bus, int p_effect, int p_channel = 0);
	void set_bus_effect_enabled(int p_bus, int p_effect, bool p_enabled);
	bool is_bus_effect_enabled(int p_bus, int p_effect) const;

	float get_bus_peak_volume_left_db(int p_bus, int p_channel) const;
	float get_bus_peak_volume_right_db(int p_bus, int p_channel) const;

	void set_bus_layout(const Ref<AudioBusLayout> &p_bus_layout);
	Ref<AudioBusLayout> generate_bus_layout() const;

	// Slows all playbacks down by this factor.
	void set_global_rate_scale(float p_scale);
	float get_global_rate_scale() const { return global_rate_scale; }

	// Of the driver.
	Array get_device_list();
	String get_device();
	void set_device(const String &p_device);
	Array capture_get_device_list();
	String capture_get_device();
	void capture_set_device(const String &p_name);
};
