// Raises or lowers the pitch without changing the speed.
#pragma once

#include "servers/audio/audio_effect.h"
#include "servers/audio/effects/pitch_shifter.h"

class AudioEffectPitchShift : public AudioEffect {
	OBJECT_CLASS(AudioEffectPitchShift, AudioEffect);

	friend class AudioEffectPitchShiftInstance;

public:
	enum FFT_Size : int {
		FFT_SIZE_256,
		FFT_SIZE_512,
		FFT_SIZE_1024,
		FFT_SIZE_2048,
		FFT_SIZE_4096,
		FFT_SIZE_MAX,
	};

private:
	// 2 is an octave higher.
	float pitch_scale = 1;
	// How many frames overlap: more sound better and take longer.
	int oversampling = 4;
	// Samples of a frame. Instances keep the one that they were made with.
	FFT_Size fft_size = FFT_SIZE_2048;

protected:
	static void _bind_methods();

public:
	void set_pitch_scale(float p_pitch_scale);
	float get_pitch_scale() const { return pitch_scale; }
	void set_oversampling(int p_oversampling);
	int get_oversampling() const { return oversampling; }
	void set_fft_size(FFT_Size p_fft_size);
	FFT_Size get_fft_size() const { return fft_size; }

	Ref<AudioEffectInstance> instance() override;
};

class AudioEffectPitchShiftInstance : public AudioEffectInstance {
	OBJECT_CLASS(AudioEffectPitchShiftInstance, AudioEffectInstance);

	friend class AudioEffectPitchShift;

	Ref<AudioEffectPitchShift> base;
	PitchShifter left;
	PitchShifter right;

public:
	void process(const AudioFrame *p_src_frames, AudioFrame *p_dst_frames, int p_frame_count) override;
	void forget() override;
};
