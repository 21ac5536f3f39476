// Louder or quieter. A new volume is reached over one block.
#pragma once

#include "servers/audio/audio_effect.h"

class AudioEffectAmplify : public AudioEffect {
	OBJECT_CLASS(AudioEffectAmplify, AudioEffect);

	friend class AudioEffectAmplifyInstance;

	float volume_db = 0;

protected:
	static void _bind_methods();

public:
	void set_volume_db(float p_volume) { volume_db = p_volume; }
	float get_volume_db() const { return volume_db; }

	Ref<AudioEffectInstance> instance() override;
};

class AudioEffectAmplifyInstance : public AudioEffectInstance {
	OBJECT_CLASS(AudioEffectAmplifyInstance, AudioEffectInstance);

	friend class AudioEffectAmplify;

	Ref<AudioEffectAmplify> base;
	// At the end of the last block.
	float mix_volume_db = 0;

public:
	void process(const AudioFrame *p_src_frames, AudioFrame *p_dst_frames, int p_frame_count) override;
};
