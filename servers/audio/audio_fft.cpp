/*
 * An in-place radix-2 transform. The values are first put into bit-reversed order, then stages
 * combine partners at distances 1, 2, 4 and so on up to half the count, with factors from a table
 * filled at static initialization.
 */
#include "servers/audio/audio_fft.h"

#include "core/math/math_defs.h"

#include <cmath>

namespace {

// The factors of the stage whose partners lie n values apart begin at n.
struct Factors {
	std::complex<float> values[AudioFFT::MAX_COUNT];

	Factors() {
		for (int distance = 1; distance < AudioFFT::MAX_COUNT; distance *= 2) {
			for (int i = 0; i < distance; ++i) {
				values[distance + i] = std::complex<float>(std::polar(1.0, Math_PI * i / distance));
			}
		}
	}
};

}

// Made before anything mixes.
static const Factors factors;

static void _reverse_bits(std::complex<float> *r_values, int p_count) {
	for (int i = 1, reversed = 0; i < p_count; ++i) {
		// Adds one from the top bit down, carrying to the right: for 8 values `reversed` runs 4,
		// 2, 6, 1, 5, 3, 7.
		int bit = p_count / 2;
		for (; reversed & bit; bit /= 2) {
			reversed ^= bit;
		}
		reversed ^= bit;
		// Swaps a pair once; a second swap would undo it.
		if (i < reversed) {
			std::swap(r_values[i], r_values[reversed]);
		}
	}
}

void AudioFFT::transform(std::complex<float> *r_values, int p_count, Direction p_direction) {
	_reverse_bits(r_values, p_count);
	const float sign = float(p_direction);
	for (int distance = 1; distance < p_count; distance *= 2) {
		const std::complex<float> *stage = factors.values + distance;
		for (int begin = 0; begin < p_count; begin += distance * 2) {
			std::complex<float> *first = r_values + begin, *second = first + distance;
			for (int i = 0; i < distance; ++i) {
				// The table holds angles for the inverse; the sign mirrors them for `FORWARD`.
				const float real = stage[i].real(), imaginary = stage[i].imag() * sign;
				const std::complex<float> turned(
						second[i].real() * real - second[i].imag() * imaginary, second[i].real() * imaginary + second[i].imag() * real);
				second[i] = first[i] - turned;
				first[i] += turned;
			}
		}
	}
}
