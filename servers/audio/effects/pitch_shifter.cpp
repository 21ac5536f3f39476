#include "servers/audio/effects/pitch_shifter.h"

#include "servers/audio/audio_fft.h"
#include "servers/audio/audio_math.h"

// The same angle between -pi and pi.
static double _wrap(double p_phase) { return p_phase - Math_TAU * std::rint(p_phase / Math_TAU); }

void PitchShifter::set_frame_length(int p_frame_length) {
	frame_length = p_frame_length;
	for (int i = 0; i < frame_length; ++i) {
		window[i] = float(0.5 - 0.5 * std::cos(Math_TAU * i / frame_length));
	}
}

void PitchShifter::shift(float p_pitch_scale, int p_oversampling, const float *p_src, float *r_dst, int p_count, int p_stride) {
	const int step = frame_length / p_oversampling, latency = frame_length - step;
	if (rover == 0) {
		rover = latency;
	}
	for (int i = 0; i < p_count; ++i) {
		input_queue[rover] = AudioMath::settle(p_src[i * p_stride]);
		// The place lies behind the output while a larger oversampling sets in.
		r_dst[i * p_stride] = rover >= latency ? output_queue[rover - latency] : 0;
		if (++rover == frame_length) {
			rover = latency;
			_process_frame(p_pitch_scale, step, p_oversampling);
		}
	}
}

void PitchShifter::_process_frame(float p_pitch_scale, int p_step, int p_oversampling) {
	const int half = frame_length / 2;
	// Of a tone in the middle of the first bin, over a step.
	const double expected_advance = Math_TAU * p_step / frame_length;

	for (int i = 0; i < frame_length; ++i) {
		workspace[i] = input_queue[i] * window[i];
	}
	AudioFFT::transform(workspace, frame_length);

	std::fill_n(magnitudes, half + 1, 0.0f);
	std::fill_n(frequencies, half + 1, 0.0f);
	for (int i = 0; i <= half; ++i) {
		const float phase = std::arg(workspace[i]);
		// How far the tone lies from the middle of its bin shows in how far its phase went.
		const double deviation = _wrap(double(phase) - last_phase[i] - i * expected_advance) * p_oversampling / Math_TAU;
		last_phase[i] = phase;

		const float target = i * p_pitch_scale;
		if (target < half + 1) {
			magnitudes[int(target)] += 2 * std::abs(workspace[i]);
			frequencies[int(target)] = float(i + deviation) * p_pitch_scale;
		}
	}

	for (int i = 0; i <= half; ++i) {
		const double advance = Math_TAU * (frequencies[i] - i) / p_oversampling + i * expected_advance;
		// Without the whole turns, in which the precision would drown after minutes. A tone that isn't shifted has the phase with which it
		// came in: what another scale has left in the sum would make the sound hollow for good.
		phase_sum[i] = AudioMath::settle(p_pitch_scale == 1 ? last_phase[i] : float(_wrap(phase_sum[i] + advance)));
		workspace[i] = std::complex<float>(std::cos(phase_sum[i]), std::sin(phase_sum[i])) * magnitudes[i];
	}
	std::fill(workspace + half + 1, workspace + frame_length, 0.0f);
	AudioFFT::transform(workspace, frame_length, AudioFFT::INVERSE);

	const double scale = 2.0 / (double(half) * p_oversampling);
	for (int i = 0; i < frame_length; ++i) {
		output_accumulator[i] += float(scale * window[i] * workspace[i].real());
	}
	std::copy_n(output_accumulator, p_step, output_queue);
	std::copy(output_accumulator + p_step, output_accumulator + frame_length, output_accumulator);
	std::fill(output_accumulator + frame_length - p_step, output_accumulator + frame_length, 0.0f);
	std::copy(input_queue + p_step, input_queue + frame_length, input_queue);
}
