// Moves the sound to one side. What one side loses the other gains.
#pragma once

#include "servers/audio/audio_effect.h"

class AudioEffectPanner : public AudioEffect {
	OBJECT_CLASS(AudioEffectPanner, AudioEffect);

	friend class AudioEffectPannerInstance;

	float pan = 0;

protected:
	static void _bind_methods();

public:
	// -1 is all on the left, 1 all on the right.
	void set_pan(float p_pan) { pan = p_pan; }
	float get_pan() const { return pan; }

	Ref<AudioEffectInstance> instance() override;
};

class AudioEffectPannerInstance : public AudioEffectInstance {
	OBJECT_CLASS(AudioEffectPannerInstance, AudioEffectInstance);

	friend class AudioEffectPanner;

	Ref<AudioEffectPanner> base;

public:
	void process(const AudioFrame *p_src_frames, AudioFrame *p_dst_frames, int p_frame_count) override;
};
