// Changes the pitch of one channel and not its speed: takes overlapping frames apart into frequencies, moves these, and puts the
// sound together again, which comes out later by a frame less a step.
#pragma once

#include <complex>

class PitchShifter {
public:
	static constexpr int MAX_FRAME_LENGTH = 4096;

private:
	static constexpr int MAX_BINS = MAX_FRAME_LENGTH / 2 + 1;

	// A power of two.
	int frame_length = 0;
	float window[MAX_FRAME_LENGTH];
	// The latest frame of input; the next sample goes to `rover`.
	float input_queue[MAX_FRAME_LENGTH] = {};
	int rover = 0;
	// The finished step, and the sums of frames that are still to get others added.
	float output_queue[MAX_FRAME_LENGTH] = {};
	float output_accumulator[MAX_FRAME_LENGTH] = {};

	std::complex<float> workspace[MAX_FRAME_LENGTH];
	// Of each bin, in the last frame that came in and the last that went out. Between -pi and pi.
	float last_phase[MAX_BINS] = {};
	float phase_sum[MAX_BINS] = {};
	// After the shift; frequencies are in bins.
	float magnitudes[MAX_BINS];
	float frequencies[MAX_BINS];

	void _process_frame(float p_pitch_scale, int p_step, int p_oversampling);

public:
	// Once, before the first sample.
	void set_frame_length(int p_frame_length);
	// Begins anew with frames of the same length.
	void forget() {
		const int length = frame_length;
		*this = PitchShifter();
		set_frame_length(length);
	}
	// The oversampling is the number of frames that overlap. The samples lie p_stride apart.
	void shift(float p_pitch_scale, int p_oversampling, const float *p_src, float *r_dst, int p_count, int p_stride);
};
