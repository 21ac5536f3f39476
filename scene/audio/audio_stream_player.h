// Plays a sound as it is, without a place in the world: music, interface sounds. "finished" tells that it has ended or was stopped.
//
//	player->set_stream(stream);
//	player->play();
//
// All methods belong to the main thread. They leave requests that the mixer carries out with its next block: only the mixer starts,
// stops and reads the playback.
#pragma once

#include "scene/tree/node.h"
#include "servers/audio/streams/audio_stream.h"

#include <atomic>

class AudioStreamPlayer : public Node {
	OBJECT_CLASS(AudioStreamPlayer, Node);

public:
	// Which pairs of speakers sound.
	enum MixTarget : int {
		MIX_TARGET_STEREO,
		MIX_TARGET_SURROUND,
		MIX_TARGET_CENTER,
	};

private:
	static constexpr int REPLACED_STREAM_FADE_FRAMES = 512;

	// What the mixer has yet to do, in this order. One word, so that both sides always see the whole of it.
	struct alignas(8) Request {
		enum : uint32_t {
			STOP = 1,
			// No `play` came after the stop: nothing starts.
			STAY_SILENT = 2,
		};

		uint32_t flags = 0;
		// Where to start, in seconds; negative for nowhere.
		float start_position = -1;
	};

	// These change under the server's lock only.
	Ref<AudioStreamPlayback> stream_playback;
	Ref<AudioStream> stream;
	StringName bus;
	Vector<AudioFrame> mix_frames;
	// The end of a stream that was replaced while it played.
	AudioFrame fade_frames[REPLACED_STREAM_FADE_FRAMES];
	bool fade_frames_pending = false;
	float fade_frames_db = 0;
	// Where the last block ended.
	float ramp_volume_db = 0;
	// The mixer has stopped the playback and not started it since. It may still hold frames.
	bool is_stopped = true;

	std::atomic<Request> request;
	// Set by `play`, cleared by the process step that finds the playback ended.
	std::atomic<bool> active = false;
	// There was a `stop` since the last `play`.
	bool was_stopped = false;
	std::atomic<float> pitch_scale = 1;
	std::atomic<float> volume_db = 0;
	std::atomic<bool> stream_paused = false;
	std::atomic<bool> pause_fade_pending = false;
	std::atomic<MixTarget> mix_target = MIX_TARGET_STEREO;
	bool autoplay = false;
	bool loop = false;

	template <typename Change>
	void _change_request(Change p_change);
	// Whether the playback runs, or will with the next block.
	bool _is_sounding() const;
	void _check_end();

	static void _mix_player(void *p_player);
	void _mix();
	void _fade_and_mix(bool p_fade_out);
	void _add_to_bus(const AudioFrame *p_frames, int p_count, float p_from_db, float p_to_db) const;

	void _set_playing(bool p_enable);
	bool _is_active() const { return active; }
	void _bus_layout_changed() {}

protected:
	static void _bind_methods();
	void _notification(int p_what);
	uint32_t get_switched_functions() const override { return SWITCHES_PLAYING; }
	void validate_property_info(PropertyInfo &r_property) const override;

public:
	AudioStreamPlayer();

	// What sounds fades out; nothing starts.
	void set_stream(const Ref<AudioStream> &p_stream);
	Ref<AudioStream> get_stream() const { return stream; }
	void set_volume_db(float p_volume_db) { volume_db = p_volume_db; }
	float get_volume_db() const { return volume_db; }
	void set_pitch_scale(float p_pitch_scale);
	float get_pitch_scale() const { return pitch_scale; }

	// Positions are in seconds.
	void play(float p_from_position = 0);
	void seek(float p_to_position);
	void stop();
	bool is_playing() const;
	float get_playback_position() const;

	// An unknown bus is the first one.
	void set_bus(const StringName &p_bus);
	StringName get_bus() const;
	// Plays whenever the node enters the tree.
	void set_autoplay(bool p_enable) { autoplay = p_enable; }
	bool is_autoplay_enabled() const { return autoplay; }
	// Plays again after each "finished".
	void set_loop(bool p_enable) { loop = p_enable; }
	bool get_loop() const { return loop; }
	void set_mix_target(MixTarget p_mix_target) { mix_target = p_mix_target; }
	MixTarget get_mix_target() const { return mix_target; }
	// The pause of the tree sets and clears this, too.
	void set_stream_paused(bool p_pause);
	bool get_stream_paused() const { return stream_paused; }
	Ref<AudioStreamPlayback> get_stream_playback() const { return stream_playback; }
};
