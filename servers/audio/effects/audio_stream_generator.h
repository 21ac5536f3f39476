// Sound that the project makes while it runs: what is pushed into a playback is what it plays.
//
//	AudioStreamGeneratorPlayback *playback = ...                    the player's
//	while (playback->get_frames_available() > 0) {
//		playback->push_frame(Vector2(left, right));
//
// One thread pushes, usually the main one, while the mixer takes out, at the generator's own rate.
#pragma once

#include "core/containers/pool_vector.h"
#include "core/containers/ring_buffer.h"
#include "servers/audio/streams/audio_stream.h"

class AudioStreamGenerator : public AudioStream {
	OBJECT_CLASS(AudioStreamGenerator, AudioStream);

	std::atomic<float> mix_rate = 44100;
	float buffer_length = 0.5;

protected:
	static void _bind_methods();

public:
	// In frames a second.
	void set_mix_rate(float p_hz) { mix_rate = p_hz; }
	float get_mix_rate() const { return mix_rate; }
	// How many seconds a playback can hold. For those made from now on.
	void set_buffer_length(float p_seconds) { buffer_length = p_seconds; }
	float get_buffer_length() const { return buffer_length; }

	Ref<AudioStreamPlayback> instance_playback() override;
	String get_stream_name() const override { return "UserFeed"; }
	float get_length() const override { return 0; }
};

class AudioStreamGeneratorPlayback : public AudioStreamPlaybackResampled {
	OBJECT_CLASS(AudioStreamGeneratorPlayback, AudioStreamPlaybackResampled);

	friend class AudioStreamGenerator;

	RingBuffer<AudioFrame> buffer;
	std::atomic<int> skips = 0;
	std::atomic<bool> active = false;
	// Seconds that were taken out since the start, with the silence that stood in for missing frames.
	std::atomic<double> mixed_time = 0;
	Ref<AudioStreamGenerator> generator;

protected:
	static void _bind_methods();

	void _mix_internal(AudioFrame *p_buffer, int p_frames) override;
	float get_stream_sampling_rate() const override { return generator->get_mix_rate(); }

public:
	bool push_frame(const Vector2 &p_frame);
	// All of them or none.
	bool push_buffer(const PoolVector<Vector2> &p_frames);
	bool can_push_buffer(int p_amount) const { return buffer.space_left() >= p_amount; }
	// How many more can be pushed.
	int get_frames_available() const { return buffer.space_left(); }
	// How often there was too little to play since the start.
	int get_skips() const { return skips; }
	// Only while it is stopped.
	void clear_buffer();

	// Always goes on with the oldest frame.
	void start(float p_from_pos = 0) override;
	void stop() override { active = false; }
	bool is_playing() const override { return active; }
	int get_loop_count() const override { return 0; }
	float get_playback_position() const override { return float(mixed_time); }
	void seek(float p_time) override {}
};
