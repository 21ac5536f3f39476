/*
 * Packs bytes into literal runs and copies of earlier output, and unpacks them again. Packing
 * hashes three bytes at a time to find an earlier place with the same bytes, then writes the
 * waiting literals followed by the copy. The size picks level 1 or 2 as a template argument;
 * unpacking reads it back from the first control byte. Unpacking checks each instruction against
 * both buffers before it copies, and gives 0 as soon as one doesn't fit.
 */
#include "libraries/misc/fastlz/fastlz.h"

#include <algorithm>
#include <bit>
#include <cstring>

static constexpr int HASH_BITS = 13;
static constexpr int MAX_LITERALS = 32;
static constexpr int LEVEL_2_MIN_SIZE = 65536;
// What fits into 13 bits; level 2 marks longer ones with the last value.
static constexpr int MAX_NEAR_DISTANCE[] = { 0, 8192, 8191 };
static constexpr int MAX_DISTANCE[] = { 0, 8192, 8192 + 65535 };

static uint32_t read_3(const uint8_t *p_from) { return p_from[0] | p_from[1] << 8 | p_from[2] << 16; }

static int count_equal(const uint8_t *p_a, const uint8_t *p_b, const uint8_t *p_b_end) {
	const uint8_t *const b = p_b;
	while (p_b_end - p_b >= 8) {
		uint64_t x, y;
		memcpy(&x, p_a, 8);
		memcpy(&y, p_b, 8);
		if (x != y) {
			// The lowest set bit lies in the first byte that differs, given little-endian order:
			// bit 16 means two equal bytes.
			return p_b - b + std::countr_zero(x ^ y) / 8;
		}
		p_a += 8;
		p_b += 8;
	}
	while (p_b < p_b_end && *p_a == *p_b) {
		++p_a;
		++p_b;
	}
	return p_b - b;
}

// Seventy bytes become runs of 32, 32 and 6 with control bytes 31, 31 and 5; an empty range writes
// nothing.
static uint8_t *write_literals(uint8_t *r_dst, const uint8_t *p_from, const uint8_t *p_end) {
	while (p_from < p_end) {
		const int count = std::min<int64_t>(p_end - p_from, MAX_LITERALS);
		*r_dst++ = count - 1;
		memcpy(r_dst, p_from, count);
		r_dst += count;
		p_from += count;
	}
	return r_dst;
}

template <int LEVEL>
static uint8_t *write_match(uint8_t *r_dst, int p_length, int p_distance) {
	const bool is_far = p_distance > MAX_NEAR_DISTANCE[LEVEL];
	const int near = is_far ? 0x1fff : p_distance - 1;
	if (p_length < 9) {
		*r_dst++ = (p_length - 2) << 5 | near >> 8;
	} else {
		*r_dst++ = 7 << 5 | near >> 8;
		int rest = p_length - 9;
		// Level 2 closes with a byte below 255, even when that is 0: length 264 gives 255 and 0.
		for (; LEVEL == 2 && rest >= 255; rest -= 255) {
			*r_dst++ = 255;
		}
		*r_dst++ = rest;
	}
	*r_dst++ = near;
	if (is_far) {
		*r_dst++ = (p_distance - 8192) >> 8;
		*r_dst++ = p_distance - 8192;
	}
	return r_dst;
}

template <int LEVEL>
static int compress(const uint8_t *p_src, int p_size, uint8_t *r_dst) {
	// Where each hash of three bytes was last seen.
	uint32_t positions[1 << HASH_BITS] = {};
	const uint8_t *const end = p_src + p_size;
	const uint8_t *literals = p_src;
	// Two leading literals make the first control byte less than 32, which leaves its upper bits
	// free for the level.
	const uint8_t *from = p_src + 2;
	uint8_t *dst = r_dst;

	// The stream begins and ends with literals.
	while (end - from > 4) {
		const uint32_t bytes = read_3(from);
		uint32_t &position = positions[bytes * 0x9E3779B1u >> (32 - HASH_BITS)];
		const uint8_t *match = p_src + position;
		position = from - p_src;
		const int distance = from - match;
		// An unused table entry points at the start and different bytes can share a hash, so the
		// bytes themselves must be compared.
		if (distance <= MAX_DISTANCE[LEVEL] && read_3(match) == bytes) {
			int length = 3 + count_equal(match + 3, from + 3, end - 2);
			// A far copy takes at least four bytes, so it must replace five or more.
			if (distance <= MAX_NEAR_DISTANCE[LEVEL] || length >= 5) {
				dst = write_literals(dst, literals, from);
				from += length;
				literals = from;
				// One instruction of level 1 can't copy more than 264 bytes.
				for (; LEVEL == 1 && length > 264; length -= 261) {
					// Taking 261 rather than 264 leaves at least 4: 265 splits into 261 and 4,
					// where a rest of 1 could not be encoded.
					dst = write_match<LEVEL>(dst, 261, distance);
				}
				dst = write_match<LEVEL>(dst, length, distance);
				continue;
			}
		}
		// Where nothing repeats, look less and less often.
		from += 1 + ((from - literals) >> 6);
	}
	dst = write_literals(dst, literals, end);
	*r_dst |= (LEVEL - 1) << 5;
	return dst - r_dst;
}

int fastlz_compress(const uint8_t *p_src, int p_size, uint8_t *r_dst) {
	if (p_size < 4) {
		return write_literals(r_dst, p_src, p_src + p_size) - r_dst;
	}
	return p_size < LEVEL_2_MIN_SIZE ? compress<1>(p_src, p_size, r_dst) : compress<2>(p_src, p_size, r_dst);
}

template <int LEVEL>
static int decompress(const uint8_t *p_src, int p_size, uint8_t *r_dst, int p_max_size) {
	const uint8_t *src = p_src;
	const uint8_t *const src_end = p_src + p_size;
	uint8_t *dst = r_dst;
	uint8_t *const dst_end = r_dst + p_max_size;

	int control = *src++ & 31;
	while (true) {
		if (control < MAX_LITERALS) {
			const int count = control + 1;
			if (count > dst_end - dst || count > src_end - src) {
				return 0;
			}
			memcpy(dst, src, count);
			dst += count;
			src += count;
		} else {
			// 64 bits, because a long row of 255s could overflow an int.
			int64_t length = (control >> 5) + 2;
			if (length == 9) {
				int more;
				do {
					// One byte for the length and one for the distance that must follow.
					if (src_end - src < 2) {
						return 0;
					}
					more = *src++;
					length += more;
				} while (LEVEL == 2 && more == 255);
			}
			if (src == src_end) {
				return 0;
			}
			int distance = ((control & 31) << 8 | *src++) + 1;
			if (LEVEL == 2 && distance == 8192) {
				if (src_end - src < 2) {
					return 0;
				}
				distance += src[0] << 8 | src[1];
				src += 2;
			}
			if (distance > dst - r_dst || length > dst_end - dst) {
				return 0;
			}
			// The copy may read what it has just written.
			const uint8_t *from = dst - distance;
			if (distance >= length) {
				memcpy(dst, from, length);
				dst += length;
			} else {
				// Distance 1 with length 5 repeats the last byte five times, which a memcpy of
				// overlapping ranges can't do.
				for (uint8_t *const copy_end = dst + length; dst != copy_end;) {
					*dst++ = *from++;
				}
			}
		}
		if (src == src_end) {
			return dst - r_dst;
		}
		control = *src++;
	}
}

int fastlz_decompress(const uint8_t *p_src, int p_size, uint8_t *r_dst, int p_max_size) {
	if (p_size <= 0) {
		return 0;
	}
	switch (*p_src >> 5) {
		case 0: return decompress<1>(p_src, p_size, r_dst, p_max_size);
		case 1: return decompress<2>(p_src, p_size, r_dst, p_max_size);
		default: return 0;
	}
}
