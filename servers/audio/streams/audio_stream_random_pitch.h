// Plays another stream, at a pitch that is drawn anew at each start: steps and shots that don't all sound the same.
#pragma once

#include "core/algorithms/random_pcg.h"
#include "core/containers/set.h"
#include "servers/audio/streams/audio_stream.h"

#include <atomic>

class AudioStreamPlaybackRandomPitch;

class AudioStreamRandomPitch : public AudioStream {
	OBJECT_CLASS(AudioStreamRandomPitch, AudioStream);

	friend class AudioStreamPlaybackRandomPitch;

	Ref<AudioStream> audio_stream;
	float random_pitch = 1.1;
	// Playbacks that live; guarded by the server's lock.
	Set<AudioStreamPlaybackRandomPitch *> playbacks;

protected:
	static void _bind_methods();

public:
	// What sounds already goes on until its next start.
	void set_audio_stream(const Ref<AudioStream> &p_audio_stream);
	Ref<AudioStream> get_audio_stream() const { return audio_stream; }
	// The highest factor, 1 or more; the lowest is its reciprocal.
	void set_random_pitch(float p_pitch) { random_pitch = MAX(p_pitch, 1.0f); }
	float get_random_pitch() const { return random_pitch; }

	Ref<AudioStreamPlayback> instance_playback() override;
	String get_stream_name() const override;
	float get_length() const override { return audio_stream.is_valid() ? audio_stream->get_length() : 0; }
};

class AudioStreamPlaybackRandomPitch : public AudioStreamPlayback {
	OBJECT_CLASS(AudioStreamPlaybackRandomPitch, AudioStreamPlayback);

	friend class AudioStreamRandomPitch;

	Ref<AudioStreamRandomPitch> random_pitch_stream;
	// What the next start plays, and what plays now. Guarded by the server's lock.
	Ref<AudioStreamPlayback> playback;
	Ref<AudioStreamPlayback> playing;
	// What played before another stream was set. It waits here for the main thread, as the mixer frees nothing.
	Ref<AudioStreamPlayback> retired;
	std::atomic<float> position = 0;
	float pitch_scale = 1;
	// The engine's own generator belongs to the main thread.
	PcgGenerator random;

public:
	~AudioStreamPlaybackRandomPitch() override;

	void start(float p_from_pos) override;
	void stop() override;
	bool is_playing() const override { return playing.is_valid() && playing->is_playing(); }
	int get_loop_count() const override { return playing.is_valid() ? playing->get_loop_count() : 0; }
	float get_playback_position() const override { return position; }
	void seek(float p_time) override;
	void mix(AudioFrame *p_buffer, float p_rate_scale, int p_frames) override;
};
