// Makes the sound louder by the distance between the threshold and the ceiling, and lets nothing pass the ceiling.
#pragma once

#include "servers/audio/audio_effect.h"

class AudioEffectLimiter : public AudioEffect {
	OBJECT_CLASS(AudioEffectLimiter, AudioEffect);

	friend class AudioEffectLimiterInstance;

	float threshold_db = 0;
	float ceiling_db = -0.1;
	// Samples are bent from so far below 0 dB on.
	float soft_clip_db = 2;
	// Stored with the effect, but without influence on the sound.
	float soft_clip_ratio = 10;

protected:
	static void _bind_methods();

public:
	void set_ceiling_db(float p_ceiling) { ceiling_db = p_ceiling; }
	float get_ceiling_db() const { return ceiling_db; }
	void set_threshold_db(float p_threshold) { threshold_db = p_threshold; }
	float get_threshold_db() const { return threshold_db; }
	void set_soft_clip_db(float p_soft_clip) { soft_clip_db = p_soft_clip; }
	float get_soft_clip_db() const { return soft_clip_db; }
	void set_soft_clip_ratio(float p_soft_clip) { soft_clip_ratio = p_soft_clip; }
	float get_soft_clip_ratio() const { return soft_clip_ratio; }

	Ref<AudioEffectInstance> instance() override;
};

class AudioEffectLimiterInstance : public AudioEffectInstance {
	OBJECT_CLASS(AudioEffectLimiterInstance, AudioEffectInstance);

	friend class AudioEffectLimiter;

	Ref<AudioEffectLimiter> base;

public:
	void process(const AudioFrame *p_src_frames, AudioFrame *p_dst_frames, int p_frame_count) override;
};
