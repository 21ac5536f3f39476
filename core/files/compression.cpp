/*
 * Compresses and unpacks whole buffers in single calls, with FastLZ, zlib or Zstandard depending
 * on the mode. `compress` and `decompress` check the sizes and then call FastLZ directly or go
 * through a helper for the other libraries. The levels are static members read at each call, so a
 * change affects the next buffer. A caller asks `get_max_compressed_buffer_size` for the room it
 * must provide, and `deflate_buffer` tells zlib the same number, so the two have to agree. Neither
 * the mode nor the original size is added to the output, so the caller has to keep both.
 */
#include "core/files/compression.h"

#include "core/base/error_macros.h"
#include "libraries/misc/fastlz/fastlz.h"

#include <algorithm>
#include <climits>
#include <memory>
#include <zlib.h>
#include <zstd.h>

int Compression::zlib_level = Z_DEFAULT_COMPRESSION;
int Compression::gzip_level = Z_DEFAULT_COMPRESSION;
int Compression::zstd_level = 3;
bool Compression::zstd_long_distance_matching = false;
int Compression::zstd_window_log_size = 27;

// Shorter buffers are padded with zeros.
static constexpr int FASTLZ_MIN_SIZE = 16;

// 16 more ask zlib for the gzip format.
static int get_window_bits(Compression::Mode p_mode) { return p_mode == Compression::MODE_GZIP ? 15 + 16 : 15; }

static int deflate_buffer(uint8_t *p_dst, const uint8_t *p_src, int p_src_size, Compression::Mode p_mode, int p_level) {
	const int capacity = Compression::get_max_compressed_buffer_size(p_src_size, p_mode);
	// Zeroed fields make zlib use its own memory functions.
	z_stream strm = {};
	if (deflateInit2(&strm, p_level, Z_DEFLATED, get_window_bits(p_mode), 8, Z_DEFAULT_STRATEGY) != Z_OK) {
		return -1;
	}
	strm.next_in = const_cast<uint8_t *>(p_src);
	strm.avail_in = p_src_size;
	strm.next_out = p_dst;
	strm.avail_out = capacity;
	// One call is enough, because the output has room for the worst case.
	deflate(&strm, Z_FINISH);
	deflateEnd(&strm);
	return capacity - int(strm.avail_out);
}

static int inflate_buffer(uint8_t *p_dst, int p_dst_max_size, const uint8_t *p_src, int p_src_size, Compression::Mode p_mode) {
	z_stream strm = {};
	int err = inflateInit2(&strm, get_window_bits(p_mode));
	FAIL_IF_V(err != 0, -1);
	strm.next_in = const_cast<uint8_t *>(p_src);
	strm.avail_in = p_src_size;
	strm.next_out = p_dst;
	strm.avail_out = p_dst_max_size;
	// The whole stream must fit in one go. If `p_dst` is too small, zlib doesn't reach the end of
	// the stream, and the result is -1 rather than a partial size.
	err = inflate(&strm, Z_FINISH);
	// Comes before the check so that zlib's memory is freed on failure too.
	inflateEnd(&strm);
	// Anything but Z_STREAM_END.
	FAIL_IF_V(err != 1, -1);
	return int(strm.total_out);
}

static int zstd_compress(uint8_t *p_dst, const uint8_t *p_src, int p_src_size) {
	ZSTD_CCtx *cctx = ZSTD_createCCtx();
	FAIL_NULL_V(cctx, -1);
	ZSTD_CCtx_setParameter(cctx, ZSTD_c_compressionLevel, Compression::zstd_level);
	if (Compression::zstd_long_distance_matching) {
		ZSTD_CCtx_setParameter(cctx, ZSTD_c_enableLongDistanceMatching, 1);
		ZSTD_CCtx_setParameter(cctx, ZSTD_c_windowLog, Compression::zstd_window_log_size);
	}
	const size_t size = ZSTD_compress2(cctx, p_dst, ZSTD_compressBound(p_src_size), p_src, p_src_size);
	ZSTD_freeCCtx(cctx);
	// Zstandard reports an error as a negated code in a size_t. The cast turns it into a small
	// negative int: code 70 arrives as -70.
	return int(size);
}

// Each thread keeps its own: making one takes longer than unpacking a small block.
static int zstd_decompress(uint8_t *p_dst, int p_dst_max_size, const uint8_t *p_src, int p_src_size) {
	// Freed when its thread ends.
	static thread_local const std::unique_ptr<ZSTD_DCtx, size_t (*)(ZSTD_DCtx *)> context(ZSTD_createDCtx(), ZSTD_freeDCtx);
	FAIL_IF_V(!context, -1);
	return int(ZSTD_decompressDCtx(context.get(), p_dst, p_dst_max_size, p_src, p_src_size));
}

int Compression::compress(uint8_t *p_dst, const uint8_t *p_src, int p_src_size, Mode p_mode) {
	FAIL_IF_V(p_src_size < 0, -1);
	switch (p_mode) {
		case MODE_FASTLZ: {
			if (p_src_size >= FASTLZ_MIN_SIZE) {
				return fastlz_compress(p_src, p_src_size, p_dst);
			}
			// FastLZ needs at least 16 bytes of input. Five bytes are followed by 11 zeros, and
			// nothing in the output tells that they were added.
			uint8_t padded[FASTLZ_MIN_SIZE] = {};
			std::copy_n(p_src, p_src_size, padded);
			return fastlz_compress(padded, FASTLZ_MIN_SIZE, p_dst);
		}
		case MODE_DEFLATE: return deflate_buffer(p_dst, p_src, p_src_size, p_mode, zlib_level);
		case MODE_GZIP: return deflate_buffer(p_dst, p_src, p_src_size, p_mode, gzip_level);
		case MODE_ZSTD: return zstd_compress(p_dst, p_src, p_src_size);
	}
	FAIL_NOW_V(-1);
}

int Compression::decompress(uint8_t *p_dst, int p_dst_max_size, const uint8_t *p_src, int p_src_size, Mode p_mode) {
	FAIL_IF_V(p_dst_max_size < 0 || p_src_size < 0, -1);
	switch (p_mode) {
		case MODE_FASTLZ: {
			if (p_dst_max_size >= FASTLZ_MIN_SIZE) {
				return fastlz_decompress(p_src, p_src_size, p_dst, p_dst_max_size);
			}
			// A short target can't take the padding, so the data is unpacked here and just the
			// wanted part is copied. For a target of 5 bytes the result is still 16: it isn't the
			// number of bytes put into `p_dst`.
			uint8_t padded[FASTLZ_MIN_SIZE] = {};
			const int size = fastlz_decompress(p_src, p_src_size, padded, FASTLZ_MIN_SIZE);
			std::copy_n(padded, p_dst_max_size, p_dst);
			return size;
		}
		case MODE_DEFLATE:
		case MODE_GZIP: return inflate_buffer(p_dst, p_dst_max_size, p_src, p_src_size, p_mode);
		case MODE_ZSTD: return zstd_decompress(p_dst, p_dst_max_size, p_src, p_src_size);
	}
	FAIL_NOW_V(-1);
}

int Compression::get_max_compressed_buffer_size(int p_src_size, Mode p_mode) {
	FAIL_IF_V(p_src_size < 0, -1);
	int64_t size = 0;
	switch (p_mode) {
		// FastLZ may enlarge data by 6 percent and needs at least 66 bytes: 1000 bytes ask for
		// 1060, and 16 bytes for 66. The product is taken in 64 bits because six times the size
		// passes the range of int from about 358 million bytes on.
		case MODE_FASTLZ: size = MAX<int64_t>(p_src_size + int64_t(p_src_size) * 6 / 100, 66); break;
		case MODE_DEFLATE: size = compressBound(p_src_size); break;
		// Header and trailer of a gzip stream are 12 bytes longer.
		case MODE_GZIP: size = compressBound(p_src_size) + 12; break;
		case MODE_ZSTD: size = ZSTD_compressBound(p_src_size); break;
		default: FAIL_NOW_V(-1);
	}
	// A source just below 2 GB fits an int, but its bound doesn't, and then the answer is -1.
	FAIL_IF_V(size > INT_MAX, -1);
	return int(size);
}
