// Sound at 4 bits a sample, by the IMA ADPCM standard: each nibble says how far the next sample lies from the last one, in steps
// that grow and shrink with what was said before. An encoder keeps in step by decoding what it writes.
#pragma once

#include "core/base/typedefs.h"

#include <cstdlib>

struct ImaAdpcmState {
	static constexpr int16_t STEP_SIZES[89] = { 7, 8, 9, 10, 11, 12, 13, 14, 16, 17, 19, 21, 23, 25, 28, 31, 34, 37, 41, 45, 50, 55, 60, 66,
		73, 80, 88, 97, 107, 118, 130, 143, 157, 173, 190, 209, 230, 253, 279, 307, 337, 371, 408, 449, 494, 544, 598, 658, 724, 796, 876,
		963, 1060, 1166, 1282, 1411, 1552, 1707, 1878, 2066, 2272, 2499, 2749, 3024, 3327, 3660, 4026, 4428, 4871, 5358, 5894, 6484, 7132,
		7845, 8630, 9493, 10442, 11487, 12635, 13899, 15289, 16818, 18500, 20350, 22385, 24623, 27086, 29794, 32767 };
	// By the three bits that tell the size.
	static constexpr int8_t INDEX_STEPS[8] = { -1, -1, -1, -1, 2, 4, 6, 8 };

	int step_index = 0;
	// The last sample, of 16 bits.
	int predictor = 0;

	void decode(int p_nibble) {
		const int step = STEP_SIZES[step_index];
		step_index = CLAMP(step_index + INDEX_STEPS[p_nibble & 7], 0, 88);
		const int difference = (step >> 3) + (p_nibble & 1 ? step >> 2 : 0) + (p_nibble & 2 ? step >> 1 : 0) + (p_nibble & 4 ? step : 0);
		predictor = CLAMP(predictor + (p_nibble & 8 ? -difference : difference), -32768, 32767);
	}

	// The nibble that comes closest to the sample.
	int encode(int p_sample) {
		int nibble = p_sample < predictor ? 8 : 0;
		int difference = std::abs(p_sample - predictor);
		int step = STEP_SIZES[step_index];
		for (int bit = 4; bit > 0; bit >>= 1, step >>= 1) {
			if (difference >= step) {
				nibble |= bit;
				difference -= step;
			}
		}
		decode(nibble);
		return nibble;
	}
};
