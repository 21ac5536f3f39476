/*
 * Round-trips buffers through the four compression modes, checks the bytes of the FastLZ and gzip
 * formats, and gives the decoders cut and altered input. The tests share two helpers: one makes a
 * buffer from a size and a seed, the other compresses it into a buffer that shrinks to the bytes
 * written. The seeds are fixed, so the same build meets the same data in each run.
 */
#include "core/files/compression.h"

#include <gtest/gtest.h>
#include <random>

using Bytes = std::vector<uint8_t>;

static Bytes compress(const Bytes &p_bytes, Compression::Mode p_mode) {
	// The buffer starts at the largest size the mode may need. If compress returned -1, the resize
	// would see a huge unsigned size and throw, so a failure can't pass as data.
	Bytes compressed(Compression::get_max_compressed_buffer_size(p_bytes.size(), p_mode));
	compressed.resize(Compression::compress(compressed.data(), p_bytes.data(), p_bytes.size(), p_mode));
	return compressed;
}

// Runs, repeats near and far, and noise, in proportions that the seed decides.
static Bytes make_bytes(size_t p_size, uint32_t p_seed) {
	std::mt19937 random(p_seed);
	Bytes bytes;
	while (bytes.size() < p_size) {
		const int length = 1 + random() % (random() % 8 ? 20 : 2000);
		// Half of the distances go up to 80000, more than 16 bits can hold.
		const size_t distance = 1 + random() % (random() % 2 ? 100 : 80000);
		const bool is_repeat = distance <= bytes.size() && random() % 4;
		for (int i = 0; i < length; ++i) {
			// The distance counts from the growing end, so a repeat may overlap itself: distance 1
			// copies the last byte for the whole run.
			bytes.push_back(is_repeat ? bytes[bytes.size() - distance] : random());
		}
	}
	bytes.resize(p_size);
	return bytes;
}

TEST(Compression, BringsEveryBufferBack) {
	for (int mode = 0; mode < 4; ++mode) {
		for (const int size : { 0, 1, 15, 16, 17, 300, 8200, 65535, 65536, 300000 }) {
			for (uint32_t seed = 0; seed < 5; ++seed) {
				const Bytes bytes = make_bytes(size, seed);
				const Bytes compressed = compress(bytes, Compression::Mode(mode));
				// One byte more: zlib refuses to write nowhere.
				Bytes back(size + 1);
				const int written =
						Compression::decompress(back.data(), back.size(), compressed.data(), compressed.size(), Compression::Mode(mode));
				// FastLZ reports at least 16 bytes. For size 1 that is 16 although the buffer
				// holds 2, so the count must not be taken as the filled length.
				EXPECT_EQ(written, mode == Compression::MODE_FASTLZ ? std::max(size, 16) : size) << mode << " " << size;
				back.resize(size);
				EXPECT_TRUE(back == bytes) << mode << " " << size << " " << seed;
			}
		}
	}
}

TEST(Compression, WritesTheKnownFormats) {
	// The top three bits of the first byte hold the level less one; level 2 begins at 65536 bytes.
	EXPECT_EQ(compress(make_bytes(65535, 0), Compression::MODE_FASTLZ)[0] >> 5, 0);
	EXPECT_EQ(compress(make_bytes(65536, 0), Compression::MODE_FASTLZ)[0] >> 5, 1);
	const Bytes gzip = compress(make_bytes(100, 0), Compression::MODE_GZIP);
	EXPECT_TRUE(gzip[0] == 0x1f && gzip[1] == 0x8b);

	// Made by hand. Level 1: three literals, 5 bytes from 3 back, 11 bytes from 1 back. Level 2: one literal, 9 + 255 + 1 bytes.
	const Bytes level_1 = { 2, 'a', 'b', 'c', 3 << 5, 2, 7 << 5, 2, 0 };
	const Bytes level_2 = { 1 << 5, 'x', 7 << 5, 255, 1, 0 };
	char text[300] = {};
	uint8_t *dst = reinterpret_cast<uint8_t *>(text);
	// 2 means 2 + 1 literals, 3 << 5 a length of 3 + 2, and 7 << 5 with 2 a length of 7 + 2 + 2: 3
	// + 5 + 11 = 19.
	EXPECT_EQ(Compression::decompress(dst, 300, level_1.data(), level_1.size(), Compression::MODE_FASTLZ), 19);
	EXPECT_STREQ(text, "abcabcabbbbbbbbbbbb");
	EXPECT_EQ(Compression::decompress(dst, 300, level_2.data(), level_2.size(), Compression::MODE_FASTLZ), 266);
	EXPECT_EQ(std::string(text), std::string(266, 'x'));
}

TEST(Compression, TakesDamagedData) {
	std::mt19937 random(1);
	Bytes back(70000);
	for (int mode = 0; mode < 4; ++mode) {
		for (const int size : { 300, 70000 }) {
			const Bytes compressed = compress(make_bytes(size, mode), Compression::Mode(mode));
			for (int i = 0; i < 200; ++i) {
				Bytes damaged(compressed.begin(), compressed.begin() + random() % compressed.size());
				for (int changes = random() % 5; changes > 0 && !damaged.empty(); --changes) {
					damaged[random() % damaged.size()] = random();
				}
				testing::internal::CaptureStderr();
				const int written = Compression::decompress(back.data(), size, damaged.data(), damaged.size(), Compression::Mode(mode));
				testing::internal::GetCapturedStderr();
				// Damaged data may still decode to something, so only the upper limit is certain.
				// A negative result passes too.
				EXPECT_LE(written, size);
			}
		}
	}
	EXPECT_EQ(Compression::get_max_compressed_buffer_size(10, Compression::Mode(4)), -1);
	EXPECT_EQ(Compression::compress(back.data(), back.data(), 10, Compression::Mode(4)), -1);
	EXPECT_EQ(Compression::decompress(back.data(), 10, back.data(), 10, Compression::Mode(4)), -1);
}
