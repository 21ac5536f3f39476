// Compresses whole buffers. Holds no state of its own: any thread may call it.
#pragma once

#include "core/base/typedefs.h"

class Compression {
public:
	// Stored in files.
	enum Mode : int32_t {
		MODE_FASTLZ,
		MODE_DEFLATE,
		MODE_ZSTD,
		MODE_GZIP,
	};

	// Set from the project's settings at start-up.
	static int zlib_level;
	static int gzip_level;
	static int zstd_level;
	static bool zstd_long_distance_matching;
	static int zstd_window_log_size;

	// The bytes written, negative on failure. `p_dst` must have room for `get_max_compressed_buffer_size` bytes.
	static int compress(uint8_t *p_dst, const uint8_t *p_src, int p_src_size, Mode p_mode);
	// The same; FastLZ answers 0 to damaged data, and never less than 16 otherwise: it pads shorter buffers before it compresses
	// them. No more than `p_dst_max_size` bytes are written.
	static int decompress(uint8_t *p_dst, int p_dst_max_size, const uint8_t *p_src, int p_src_size, Mode p_mode);
	static int get_max_compressed_buffer_size(int p_src_size, Mode p_mode);
};
