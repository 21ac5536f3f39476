// Bends the sound's lower part; what lies above `keep_hf_hz` stays clean.
#pragma once

#include "servers/audio/audio_effect.h"

class AudioEffectDistortion : public AudioEffect {
	OBJECT_CLASS(AudioEffectDistortion, AudioEffect);

	friend class AudioEffectDistortionInstance;

public:
	enum Mode : int {
		MODE_CLIP,
		MODE_ATAN,
		MODE_LOFI,
		MODE_OVERDRIVE,
		MODE_WAVESHAPE,
	};

private:
	Mode mode = MODE_CLIP;
	// In dB, before and after the bending.
	float pre_gain = 0;
	float post_gain = 0;
	float keep_hf_hz = 16000;
	// From 0 to 1.
	float drive = 0;

protected:
	static void _bind_methods();

public:
	// Any other mode bends nothing.
	void set_mode(Mode p_mode) { mode = p_mode; }
	Mode get_mode() const { return mode; }
	void set_pre_gain(float p_pre_gain) { pre_gain = p_pre_gain; }
	float get_pre_gain() const { return pre_gain; }
	void set_keep_hf_hz(float p_keep_hf_hz) { keep_hf_hz = p_keep_hf_hz; }
	float get_keep_hf_hz() const { return keep_hf_hz; }
	void set_drive(float p_drive) { drive = p_drive; }
	float get_drive() const { return drive; }
	void set_post_gain(float p_post_gain) { post_gain = p_post_gain; }
	float get_post_gain() const { return post_gain; }

	Ref<AudioEffectInstance> instance() override;
};

class AudioEffectDistortionInstance : public AudioEffectInstance {
	OBJECT_CLASS(AudioEffectDistortionInstance, AudioEffectInstance);

	friend class AudioEffectDistortion;

	Ref<AudioEffectDistortion> base;
	// The lower part of the last frame.
	AudioFrame lowpass_memory;

	template <typename TCurve>
	void _process(const AudioFrame *p_src_frames, AudioFrame *p_dst_frames, int p_frame_count, const TCurve &p_curve);

public:
	void process(const AudioFrame *p_src_frames, AudioFrame *p_dst_frames, int p_frame_count) override;
};
