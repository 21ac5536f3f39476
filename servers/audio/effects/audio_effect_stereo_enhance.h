// Widens or narrows the distance between the sides, and can make them differ in time.
#pragma once

#include "core/containers/vector.h"
#include "servers/audio/audio_effect.h"

class AudioEffectStereoEnhance : public AudioEffect {
	OBJECT_CLASS(AudioEffectStereoEnhance, AudioEffect);

	friend class AudioEffectStereoEnhanceInstance;

	// 0 is mono, 1 leaves the sides as they are.
	float pan_pullout = 1;
	// How late the right side is, or the middle that surrounds, in milliseconds.
	float time_pullout = 0;
	// How much of the middle is added to one side and taken from the other, instead of delaying a side.
	float surround = 0;

protected:
	static void _bind_methods();

public:
	void set_pan_pullout(float p_amount) { pan_pullout = p_amount; }
	float get_pan_pullout() const { return pan_pullout; }
	void set_time_pullout(float p_amount) { time_pullout = p_amount; }
	float get_time_pullout() const { return time_pullout; }
	void set_surround(float p_amount) { surround = p_amount; }
	float get_surround() const { return surround; }

	Ref<AudioEffectInstance> instance() override;
};

class AudioEffectStereoEnhanceInstance : public AudioEffectInstance {
	OBJECT_CLASS(AudioEffectStereoEnhanceInstance, AudioEffectInstance);

	friend class AudioEffectStereoEnhance;

	Ref<AudioEffectStereoEnhance> base;
	// A ring of the right side, or of the middle.
	Vector<float> delay_line;
	// Only ever grows, and wraps.
	uint32_t delay_pos = 0;
	uint32_t delay_mask = 0;

public:
	void process(const AudioFrame *p_src_frames, AudioFrame *p_dst_frames, int p_frame_count) override;
};
