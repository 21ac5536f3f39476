// Sweeps notches through the sound: adds a copy whose phases are turned by filters that an oscillator moves.
#pragma once

#include "servers/audio/audio_effect.h"

class AudioEffectPhaser : public AudioEffect {
	OBJECT_CLASS(AudioEffectPhaser, AudioEffect);

	friend class AudioEffectPhaserInstance;

	// The ends of the sweep.
	float range_min_hz = 440;
	float range_max_hz = 1600;
	// Of the oscillator.
	float rate_hz = 0.5;
	// How much of the copy runs through the filters again.
	float feedback = 0.7;
	// How much of the copy is heard.
	float depth = 1;

protected:
	static void _bind_methods();

public:
	void set_range_min_hz(float p_hz) { range_min_hz = p_hz; }
	float get_range_min_hz() const { return range_min_hz; }
	void set_range_max_hz(float p_hz) { range_max_hz = p_hz; }
	float get_range_max_hz() const { return range_max_hz; }
	void set_rate_hz(float p_hz) { rate_hz = p_hz; }
	float get_rate_hz() const { return rate_hz; }
	void set_feedback(float p_fbk) { feedback = p_fbk; }
	float get_feedback() const { return feedback; }
	void set_depth(float p_depth) { depth = p_depth; }
	float get_depth() const { return depth; }

	Ref<AudioEffectInstance> instance() override;
};

class AudioEffectPhaserInstance : public AudioEffectInstance {
	OBJECT_CLASS(AudioEffectPhaserInstance, AudioEffectInstance);

	friend class AudioEffectPhaser;

	struct AllpassStage {
		float memory = 0;

		float process_sample(float p_sample, float p_coefficient) {
			const float output = memory - p_coefficient * p_sample;
			memory = p_coefficient * output + p_sample;
			return output;
		}
	};

	Ref<AudioEffectPhaser> base;
	// Of the oscillator, in radians.
	float phase = 0;
	// The copy's last frame.
	AudioFrame last_output;
	// Of the left and the right side.
	AllpassStage allpass[2][6];

public:
	void process(const AudioFrame *p_src_frames, AudioFrame *p_dst_frames, int p_frame_count) override;
};
