/*
 * Turns a block of 64 coefficients into 64 samples with one pass over the rows and a second over
 * the columns of their results. It does so in two independent ways: transform_16 clips its
 * intermediate values to 16 bits, while transform_32 lets transform_line work modulo 2^32 in both
 * passes. Both keep extra fractional bits between the passes, then round, add 128 and clamp to a
 * byte. They share no state and leave the input as it was.
 */
#include "libraries/jpeg/jpeg_transform.h"

namespace jpgd {

// Each table holds the factors of x[0] and x[2] for four outputs, then those of x[4] and x[6],
// x[1] and x[3], x[5] and x[7]. Apart from rounding the tables differ only in scale: the second is
// 22725 / 16384, about 1.387 times the first. The column pass counts on these scales, so neither
// can change alone.
static const int16_t row_tables[4][32] = {
	{ 16384, 21407, 16384, 8867, 16384, -8867, 16384, -21407, 16384, 8867, -16384, -21407, -16384, 21407, 16384, -8867, 22725, 19266, 19266,
			-4520, 12873, -22725, 4520, -12873, 12873, 4520, -22725, -12873, 4520, 19266, 19266, -22725 },
	{ 22725, 29692, 22725, 12299, 22725, -12299, 22725, -29692, 22725, 12299, -22725, -29692, -22725, 29692, 22725, -12299, 31521, 26722,
			26722, -6270, 17855, -31521, 6270, -17855, 17855, 6270, -31521, -17855, 6270, 26722, 26722, -31521 },
	{ 21407, 27969, 21407, 11585, 21407, -11585, 21407, -27969, 21407, 11585, -21407, -27969, -21407, 27969, 21407, -11585, 29692, 25172,
			25172, -5906, 16819, -29692, 5906, -16819, 16819, 5906, -29692, -16819, 5906, 25172, 25172, -29692 },
	{ 19266, 25172, 19266, 10426, 19266, -10426, 19266, -25172, 19266, 10426, -19266, -25172, -19266, 25172, 19266, -10426, 26722, 22654,
			22654, -5315, 15137, -26722, 5315, -15137, 15137, 5315, -26722, -15137, 5315, 22654, 22654, -26722 },
};
// Rows that lie equally far from row 4 share a scale: 1 and 7, 2 and 6, 3 and 5.
static const uint8_t table_of_row[8] = { 0, 1, 2, 3, 0, 3, 2, 1 };

static int saturate(int p_value) { return p_value < -32768 ? -32768 : p_value > 32767 ? 32767 : p_value; }

static int add(int p_a, int p_b) { return saturate(p_a + p_b); }

static int sub(int p_a, int p_b) { return saturate(p_a - p_b); }

// Rounds down, so mulhi(1, -19195) is -1. Both factors must fit 16 bits to keep the product within
// an int, which the saturated rows ensure.
static int mulhi(int p_a, int p_b) { return p_a * p_b >> 16; }

void transform_16(const int16_t *p_block, uint8_t *r_samples) {
	int rows[8][8];
	for (int row = 0; row < 8; row++) {
		const int16_t *x = p_block + row * 8, *t = row_tables[table_of_row[row]];
		for (int j = 0; j < 4; j++) {
			// Extreme coefficients wrap around.
			const uint32_t even = uint32_t(x[0] * t[2 * j]) + uint32_t(x[2] * t[2 * j + 1]) + uint32_t(x[4] * t[8 + 2 * j]) +
					uint32_t(x[6] * t[9 + 2 * j]) + 2048;
			// Outputs j and 7 - j differ only in the sign of this sum. That is why the rounding
			// term 2048, half of 1 << 12, sits in the even part, where it serves both.
			const uint32_t odd = uint32_t(x[1] * t[16 + 2 * j]) + uint32_t(x[3] * t[17 + 2 * j]) + uint32_t(x[5] * t[24 + 2 * j]) +
					uint32_t(x[7] * t[25 + 2 * j]);
			rows[row][j] = saturate(int32_t(even + odd) >> 12);
			rows[row][7 - j] = saturate(int32_t(even - odd) >> 12);
		}
	}
	for (int c = 0; c < 8; c++) {
		const int r0 = rows[0][c], r1 = rows[1][c], r2 = rows[2][c], r3 = rows[3][c];
		const int r4 = rows[4][c], r5 = rows[5][c], r6 = rows[6][c], r7 = rows[7][c];
		const int t17p = add(r1, mulhi(r7, 13036)), t17m = sub(mulhi(r1, 13036), r7);
		// Adding r3 back makes the factor (65536 - 21746) / 65536, about 0.668.
		const int u3 = add(r3, mulhi(r3, -21746)), u5 = add(r5, mulhi(r5, -21746));
		const int t35p = add(u5, r3), t35m = sub(r5, u3);
		const int t26p = add(r2, mulhi(r6, 27146)), t26m = sub(mulhi(r2, 27146), r6);
		const int t04p = add(r4, r0), t04m = sub(r0, r4);
		// Saturating sums depend on their order, so regrouping them changes the samples of extreme
		// blocks. The 16 and 15 round the final shift by 5.
		const int e[4] = { add(add(t26p, t04p), 16), add(add(t04m, t26m), 16), add(sub(t04m, t26m), 15), add(sub(t04p, t26p), 15) };
		const int a = add(sub(t17m, t35m), 1), b = sub(t17p, t35p), s = add(a, b), d = sub(b, a);
		const int o[4] = { add(add(t17p, t35p), 1), add(s, mulhi(s, -19195)) | 1, add(d, mulhi(d, -19195)) | 1, add(t17m, t35m) };
		for (int i = 0; i < 4; i++) {
			// If only p_block[0] is set, to 8, the first row becomes (8 * 16384 + 2048) >> 12 =
			// 32, e is 48 or 47, and the shift leaves 1: each sample is 129.
			r_samples[i * 8 + c] = clamp((add(e[i], o[i]) >> 5) + 128);
			r_samples[(7 - i) * 8 + c] = clamp((sub(e[i], o[i]) >> 5) + 128);
		}
	}
}

// In 13 fractional bits. Unsigned, as extreme coefficients wrap around.
static void transform_line(const int32_t *p_in, int p_step, uint32_t *r_out) {
	const auto x = [=](int p_index) { return uint32_t(p_in[p_index * p_step]); };
	// The shared product saves a multiplication: x(6) ends up with 4433 - 15137 in t2, x(2) with
	// 4433 + 6270 in t3.
	uint32_t z1 = (x(2) + x(6)) * 4433;
	const uint32_t t2 = z1 - x(6) * 15137, t3 = z1 + x(2) * 6270;
	const uint32_t t0 = (x(0) + x(4)) * 8192, t1 = (x(0) - x(4)) * 8192;
	const uint32_t e[4] = { t0 + t3, t1 + t2, t1 - t2, t0 - t3 };

	const uint32_t z5 = (x(7) + x(3) + x(5) + x(1)) * 9633;
	// A negative factor made unsigned still multiplies correctly modulo 2^32; the callers' cast to
	// int32_t brings the sign back before they shift.
	z1 = (x(7) + x(1)) * uint32_t(-7373);
	const uint32_t z2 = (x(5) + x(3)) * uint32_t(-20995);
	const uint32_t z3 = (x(7) + x(3)) * uint32_t(-16069) + z5;
	const uint32_t z4 = (x(5) + x(1)) * uint32_t(-3196) + z5;
	const uint32_t o[4] = { x(1) * 12299 + z1 + z4, x(3) * 25172 + z2 + z3, x(5) * 16819 + z2 + z4, x(7) * 2446 + z1 + z3 };
	for (int i = 0; i < 4; i++) {
		r_out[i] = e[i] + o[i];
		r_out[7 - i] = e[i] - o[i];
	}
}

void transform_32(const int16_t *p_block, uint8_t *r_samples) {
	int32_t rows[64];
	uint32_t out[8];
	for (int row = 0; row < 8; row++) {
		int32_t in[8];
		for (int i = 0; i < 8; i++) {
			in[i] = p_block[row * 8 + i];
		}
		transform_line(in, 1, out);
		for (int i = 0; i < 8; i++) {
			// Keeps 2 of the 13 fractional bits for the column pass.
			rows[row * 8 + i] = int32_t(out[i] + 1024) >> 11;
		}
	}
	for (int column = 0; column < 8; column++) {
		transform_line(rows + column, 8, out);
		for (int i = 0; i < 8; i++) {
			// The 18 bits are 2 from the rows, 13 from this pass and 3 for the factor of 8 that
			// the two passes leave in. A lone first coefficient of 8 gives 32 in the rows, then 32
			// * 8192 = 1 << 18, hence 129.
			r_samples[i * 8 + column] = clamp(int32_t(out[i] + (1 << 17) + (128 << 18)) >> 18);
		}
	}
}

} // namespace jpgd
