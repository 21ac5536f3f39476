// The sound of a room, or of something larger.
#pragma once

#include "servers/audio/audio_effect.h"
#include "servers/audio/effects/reverb_processor.h"

class AudioEffectReverb : public AudioEffect {
	OBJECT_CLASS(AudioEffectReverb, AudioEffect);

	friend class AudioEffectReverbInstance;

	// An echo before the room answers, and how much of it is repeated.
	float predelay = 150;
	float predelay_feedback = 0.4;
	// 0 is off, 1 filters below 6000 Hz.
	float hpf = 0;
	// From 0 to 1.
	float room_size = 0.8;
	float damping = 0.5;
	// How much the sides differ.
	float spread = 1;
	// Gains of the sound itself and of the room.
	float dry = 1;
	float wet = 0.5;

protected:
	static void _bind_methods();

public:
	void set_predelay_msec(float p_msec) { predelay = p_msec; }
	float get_predelay_msec() const { return predelay; }
	void set_predelay_feedback(float p_feedback);
	float get_predelay_feedback() const { return predelay_feedback; }
	void set_room_size(float p_size) { room_size = p_size; }
	float get_room_size() const { return room_size; }
	void set_damping(float p_amount) { damping = p_amount; }
	float get_damping() const { return damping; }
	void set_spread(float p_amount) { spread = p_amount; }
	float get_spread() const { return spread; }
	void set_dry(float p_amount) { dry = p_amount; }
	float get_dry() const { return dry; }
	void set_wet(float p_amount) { wet = p_amount; }
	float get_wet() const { return wet; }
	void set_hpf(float p_amount) { hpf = p_amount; }
	float get_hpf() const { return hpf; }

	Ref<AudioEffectInstance> instance() override;
};

class AudioEffectReverbInstance : public AudioEffectInstance {
	OBJECT_CLASS(AudioEffectReverbInstance, AudioEffectInstance);

	friend class AudioEffectReverb;

	Ref<AudioEffectReverb> base;
	float input[ReverbProcessor::BLOCK_CAPACITY];
	float output[ReverbProcessor::BLOCK_CAPACITY];
	// Of the left and the right side.
	ReverbProcessor processors[2];

	void _process_side(ReverbProcessor &r_processor, float AudioFrame::*p_sample, const AudioFrame *p_src_frames, AudioFrame *p_dst_frames,
			int p_frame_count);

public:
	AudioEffectReverbInstance();

	void process(const AudioFrame *p_src_frames, AudioFrame *p_dst_frames, int p_frame_count) override;
	void forget() override;
};
