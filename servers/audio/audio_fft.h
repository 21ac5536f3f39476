// The fast Fourier transform of up to 8192 complex values: real and imaginary parts in turn, in place, not scaled. The inverse of
// a transform gives the values times their count.
#pragma once

#include <complex>

namespace AudioFFT {

constexpr int MAX_COUNT = 8192;

enum Direction : int {
	FORWARD = -1,
	INVERSE = 1,
};

// The count is a power of two.
void transform(std::complex<float> *r_values, int p_count, Direction p_direction = FORWARD);

}
