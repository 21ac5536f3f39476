/*
 * Turns the settings of a filter into the five coefficients that a section runs, and carries them
 * over to it, at once or little by little. Each mode fills in factors for the inputs (b) and the
 * outputs (a); the last step divides by a0, so that running a sample needs no division. A section
 * reads its filter only in refresh_coefficients, so a changed setting is not heard before the next
 * call.
 */
#include "servers/audio/audio_biquad_filter.h"

#include "core/math/math_defs.h"

#include <cmath>
#include <numbers>

void AudioBiquadFilter::compute_coefficients(BiquadCoefficients &r_coefficients) const {
	const float highest = float(int(sampling_rate * 0.5f + 512));
	// What is no number is left behind by these comparisons, too.
	const double frequency = MAX(double(highest < cutoff ? highest : cutoff), 1.0);
	const double omega = Math_TAU * frequency / sampling_rate;
	// Above half the sampling rate the sine is negative, with which a filter feeds on itself until nothing but noise is left.
	const double sine = std::abs(std::sin(omega)), cosine = std::cos(omega);

	// Alpha divides by q, so zero, negative values and what is no number become a tiny positive
	// one.
	double q = resonance > 0 ? resonance : 0.0001;
	if (mode == MODE_BAND_PASS) {
		q *= 2;
	} else if (mode == MODE_PEAK) {
		q *= 3;
	}
	double amplitude = MAX(double(gain), 0.001);
	if (stages > 1) {
		// Sections in a row multiply their resonance: a q of 4 over 2 stages becomes 2 for each. A
		// q of 1 or less stays as it is.
		if (q > 1) {
			q = std::pow(q, 1.0 / stages);
		}
		amplitude = std::pow(amplitude, 1.0 / (stages + 1));
	}

	const double alpha = sine / (2 * q);
	double a0 = 1 + alpha, a1 = -2 * cosine, a2 = 1 - alpha;
	double b0 = 0, b1 = 0, b2 = 0;
	// Of the shelves.
	const double root_q = std::sqrt(q);
	const double slope = std::sqrt(amplitude) / (root_q > 0 ? root_q : 0.001) * sine;
	const double up = amplitude + 1, down = amplitude - 1;

	switch (mode) {
		case MODE_BAND_PASS:
			b0 = alpha * std::sqrt(q + 1);
			b2 = -b0;
			break;
		case MODE_HIGH_PASS:
			b0 = b2 = (1 + cosine) / 2;
			b1 = -(1 + cosine);
			break;
		case MODE_LOW_PASS:
			// The b values add up to 2 * (1 - cosine), as do the a values, so a constant input
			// passes unchanged.
			b0 = b2 = (1 - cosine) / 2;
			b1 = 1 - cosine;
			break;
		case MODE_NOTCH:
			b0 = b2 = 1;
			b1 = -2 * cosine;
			break;
		case MODE_PEAK:
			b0 = 1 + alpha * amplitude;
			b1 = -2 * cosine;
			b2 = 1 - alpha * amplitude;
			a2 = 1 - alpha / amplitude;
			break;
		case MODE_BAND_LIMIT: {
			const float lower = resonance > 0 ? resonance : 0.0001f;
			const double middle = double(cutoff + lower) / 2;
			const double omega_middle = Math_TAU * middle / sampling_rate;
			const double sine_middle = std::sin(omega_middle);
			// In octaves: a cutoff of 3000 and a lower limit of 1000 have their middle at 2000, 1
			// octave above the lower limit.
			const double bandwidth = (std::log(middle) - std::log(double(lower))) / std::numbers::ln2;
			const double alpha_middle = sine_middle * std::sinh(std::numbers::ln2 / 2 * bandwidth * omega_middle / sine_middle);
			// Nothing lies between a lower limit and a cutoff that is not above it.
			if (!(alpha_middle > 0 && std::isfinite(alpha_middle))) {
				// All zeros, so the section falls silent.
				r_coefficients = BiquadCoefficients();
				return;
			}
			a0 = 1 + alpha_middle;
			a1 = -2 * std::cos(omega_middle);
			a2 = 1 - alpha_middle;
			b0 = alpha_middle;
			b2 = -alpha_middle;
		} break;
		case MODE_LOW_SHELF:
			a0 = up + down * cosine + slope;
			a1 = -2 * (down + up * cosine);
			a2 = up + down * cosine - slope;
			b0 = amplitude * (up - down * cosine + slope);
			b1 = 2 * amplitude * (down - up * cosine);
			b2 = amplitude * (up - down * cosine - slope);
			break;
		case MODE_HIGH_SHELF:
			a0 = up - down * cosine + slope;
			a1 = 2 * (down - up * cosine);
			a2 = up - down * cosine - slope;
			b0 = amplitude * (up + down * cosine + slope);
			b1 = -2 * amplitude * (down + up * cosine);
			b2 = amplitude * (up + down * cosine - slope);
			break;
	}

	// Single precision before the division, too.
	const auto normalize = [a0](double p_value, int p_sign) { return float(double(float(p_value)) / (p_sign * a0)); };
	r_coefficients = { normalize(a1, -1), normalize(a2, -1), normalize(b0, 1), normalize(b1, 1), normalize(b2, 1) };
}

// The coefficients stay as they were until they are refreshed.
void BiquadSection::attach(const AudioBiquadFilter *p_filter, bool p_clear_history) {
	filter = p_filter;
	if (p_clear_history) {
		y1 = y2 = x1 = x2 = 0;
	}
}

void BiquadSection::refresh_coefficients(int p_interpolation_frames) {
	if (!filter) {
		return;
	}
	if (p_interpolation_frames == 0) {
		filter->compute_coefficients(coefficients);
		return;
	}
	BiquadCoefficients target;
	filter->compute_coefficients(target);
	// With 4 frames, a b0 that goes from 0.2 to 0.6 grows by 0.1 a sample. Nothing stops it at the
	// target, so the caller must run just as many interpolated samples as it named here.
	const auto get_increment = [count = float(p_interpolation_frames)](float p_from, float p_to) { return (p_to - p_from) / count; };
	increments.a1 = get_increment(coefficients.a1, target.a1);
	increments.a2 = get_increment(coefficients.a2, target.a2);
	increments.b0 = get_increment(coefficients.b0, target.b0);
	increments.b1 = get_increment(coefficients.b1, target.b1);
	increments.b2 = get_increment(coefficients.b2, target.b2);
}

// Outputs feed back into the next ones, so a broken value could go round forever; inputs are gone
// after two samples.
void BiquadSection::settle() {
	for (float *value : { &y1, &y2, &x1, &x2 }) {
		*value = AudioMath::settle(*value);
	}
}
