// Second-order filters: `AudioBiquadFilter` turns settings into coefficients, `BiquadSection` runs them over the samples of one
// channel. Several sections in a row share one filter. Plain values without locks, for the mixing thread.
#pragma once

#include "servers/audio/audio_math.h"

struct BiquadCoefficients {
	// Of the previous outputs, with the sign that lets them be added.
	float a1 = 0;
	float a2 = 0;
	// Of the inputs.
	float b0 = 0;
	float b1 = 0;
	float b2 = 0;
};

class AudioBiquadFilter {
public:
	enum Mode : int {
		MODE_BAND_PASS,
		MODE_HIGH_PASS,
		MODE_LOW_PASS,
		MODE_NOTCH,
		MODE_PEAK,
		// Passes the band between the cutoff and the resonance, which is a frequency here.
		MODE_BAND_LIMIT,
		MODE_LOW_SHELF,
		MODE_HIGH_SHELF,
	};

private:
	// In Hz.
	float cutoff = 5000;
	float resonance = 0.5;
	// Linear; for the peak and the shelves.
	float gain = 1;
	float sampling_rate = 44100;
	// How many sections the caller runs in a row.
	int32_t stages = 1;
	Mode mode = MODE_LOW_PASS;

public:
	// Any value is kept; `compute_coefficients` makes the best of it.
	void set_cutoff(float p_cutoff) { cutoff = p_cutoff; }
	void set_resonance(float p_resonance) { resonance = p_resonance; }
	void set_gain(float p_gain) { gain = p_gain; }
	void set_sampling_rate(float p_sampling_rate) { sampling_rate = p_sampling_rate; }
	void set_stages(int p_stages) { stages = p_stages; }
	void set_mode(Mode p_mode) { mode = p_mode; }

	void compute_coefficients(BiquadCoefficients &r_coefficients) const;
};

class BiquadSection {
	// Kept alive by whoever attached it.
	const AudioBiquadFilter *filter = nullptr;
	BiquadCoefficients coefficients;
	// The last two outputs and inputs, the latest first.
	float y1 = 0;
	float y2 = 0;
	float x1 = 0;
	float x2 = 0;
	// What a gliding section adds to its coefficients after each sample.
	BiquadCoefficients increments;

public:
	void attach(const AudioBiquadFilter *p_filter, bool p_clear_history = true);
	// Takes over the filter's settings: at once, or over the next samples that `process_sample_interpolated` gets. A section is
	// silent until the first call.
	void refresh_coefficients(int p_interpolation_frames = 0);
	// Once a block, so that neither a tail that has faded nor a broken sample lives on.
	void settle();

	ALWAYS_INLINE void process_sample(float &r_sample) {
		const float output =
				r_sample * coefficients.b0 + x1 * coefficients.b1 + x2 * coefficients.b2 + y1 * coefficients.a1 + y2 * coefficients.a2;
		x2 = x1;
		x1 = r_sample;
		y2 = y1;
		y1 = output;
		r_sample = output;
	}
	ALWAYS_INLINE void process_sample_interpolated(float &r_sample) {
		process_sample(r_sample);
		coefficients.b0 += increments.b0;
		coefficients.b1 += increments.b1;
		coefficients.b2 += increments.b2;
		coefficients.a1 += increments.a1;
		coefficients.a2 += increments.a2;
	}
};
