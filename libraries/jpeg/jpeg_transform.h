// The inverse cosine transform of a block of 8 x 8 coefficients, in rows, to samples.
#pragma once

#include <cstdint>

namespace jpgd {

inline uint8_t clamp(int p_value) { return uint8_t(p_value < 0 ? 0 : p_value > 255 ? 255 : p_value); }

void transform_16(const int16_t *p_block, uint8_t *r_samples);
void transform_32(const int16_t *p_block, uint8_t *r_samples);

} // namespace jpgd
