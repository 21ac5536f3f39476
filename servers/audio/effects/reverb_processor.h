// The sound of a room for one channel: an echo that repeats itself, then filters that feed on their own delayed output, side by
// side, then others in a row that spread what they get in time.
#pragma once

#include "core/containers/vector.h"

class ReverbProcessor {
public:
	// The most frames of one `process`.
	static constexpr int BLOCK_CAPACITY = 1024;

private:
	static constexpr int COMB_COUNT = 8;
	static constexpr int ALLPASS_COUNT = 4;

	struct DelayLine {
		Vector<float> buffer;
		int32_t pos = 0;
		// How much of the length comes from the extra spread.
		int32_t extra_spread_frames = 0;

		void build(float p_frames, float p_extra_spread_frames);
		int get_limit(float p_extra_spread) const;
	};
	struct Comb : DelayLine {
		// The last output of its low-pass.
		float lowpass_memory = 0;
	};

	struct Parameters {
		float room_size = 0.8;
		float damp = 0.5;
		float wet = 0;
		float dry = 1;
		float mix_rate = 44100;
		// Seconds that all lines are longer, and the share of them in use.
		float extra_spread_base = 0;
		float extra_spread = 1;
		// In milliseconds.
		float predelay = 150;
		float predelay_feedback = 0.4;
		// 0 is off, 1 filters below 6000 Hz.
		float highpass = 0;
	} parameters;

	Comb combs[COMB_COUNT];
	DelayLine allpasses[ALLPASS_COUNT];
	// The same for all combs.
	float comb_feedback = 0;
	float comb_damping = 0;
	// What the combs get.
	float input[BLOCK_CAPACITY];
	Vector<float> echo;
	int32_t echo_pos = 0;
	float highpass_last_input = 0;
	float highpass_last_output = 0;

	void _build_lines();
	void _update_combs();
	void _process_predelay(const float *p_src, int p_frame_count);
	void _process_highpass(int p_frame_count);
	void _process_comb(Comb &r_comb, float *r_dst, int p_frame_count);
	void _process_allpass(DelayLine &r_line, float *r_dst, int p_frame_count);

public:
	ReverbProcessor();

	// These two build the lines anew.
	void set_mix_rate(float p_mix_rate);
	void set_extra_spread_base(float p_seconds);

	void set_room_size(float p_size);
	void set_damp(float p_damp);
	void set_wet(float p_wet) { parameters.wet = p_wet; }
	void set_dry(float p_dry) { parameters.dry = p_dry; }
	void set_predelay(float p_msec) { parameters.predelay = p_msec; }
	void set_predelay_feedback(float p_feedback) { parameters.predelay_feedback = p_feedback; }
	void set_highpass(float p_highpass);
	void set_extra_spread(float p_spread) { parameters.extra_spread = p_spread; }

	void process(const float *p_src, float *r_dst, int p_frame_count);
	void forget();
};
