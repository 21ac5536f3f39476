// Lets scripts read the sound that passes through a bus, while it plays on unchanged.
//
//	if (capture->can_get_buffer(1024)) {
//		const PoolVector<Vector2> frames = capture->get_buffer(1024); // x is left, y is right
//
// The mixing thread writes into a ring that the main thread reads; all instances of the effect share it.
#pragma once

#include "core/containers/pool_vector.h"
#include "core/containers/ring_buffer.h"
#include "servers/audio/audio_effect.h"

class AudioEffectCapture : public AudioEffect {
	OBJECT_CLASS(AudioEffectCapture, AudioEffect);

	friend class AudioEffectCaptureInstance;

	RingBuffer<AudioFrame> buffer;
	// Written by the mixing thread.
	std::atomic<int64_t> discarded_frames = 0;
	std::atomic<int64_t> pushed_frames = 0;
	float buffer_length_seconds = 0.1;
	// The first instance gives the ring its size, for good.
	bool buffer_initialized = false;

protected:
	static void _bind_methods();

public:
	void set_buffer_length(float p_seconds) { buffer_length_seconds = p_seconds; }
	float get_buffer_length() const { return buffer_length_seconds; }

	bool can_get_buffer(int p_frames) const { return buffer.data_left() >= p_frames; }
	// Takes out the oldest frames; nothing when there are not enough.
	PoolVector<Vector2> get_buffer(int p_frames);
	void clear_buffer() { buffer.advance_read(buffer.data_left()); }

	// How many can be read now.
	int get_frames_available() const;
	// Of blocks that found no room.
	int64_t get_discarded_frames() const { return discarded_frames; }
	int64_t get_pushed_frames() const { return pushed_frames; }
	int get_buffer_length_frames() const;

	Ref<AudioEffectInstance> instance() override;
};

class AudioEffectCaptureInstance : public AudioEffectInstance {
	OBJECT_CLASS(AudioEffectCaptureInstance, AudioEffectInstance);

	friend class AudioEffectCapture;

	Ref<AudioEffectCapture> base;

public:
	void process(const AudioFrame *p_src_frames, AudioFrame *p_dst_frames, int p_frame_count) override;
	bool process_silence() const override { return true; }
};
