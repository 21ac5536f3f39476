#include "benchmarks/benchmark.h"
#include "core/files/file_access.h"
#include "core/files/file_access_compressed.h"
#include "core/files/file_access_pack.h"
#include "drivers/windows/file_access_windows.h"

#include <cstdio>
#include <string>
#include <zstd.h>

static constexpr int FILE_SIZE = 16 << 20;

// A pack with one file: its head, then the contents.
static void _write_pack(const char *p_path, const char *p_name, const std::string &p_contents) {
	FileAccessRef file = FileAccess::open(p_path, FileAccess::WRITE);
	for (const uint32_t word : { PackedSourcePCK::MAGIC, PackedSourcePCK::FORMAT_VERSION, 3u, 3u, 0u }) {
		file->store_32(word);
	}
	// Together with the five words above, these sixteen make a head of 21 * 4 = 84 bytes.
	for (int i = 0; i < 15 + 1; ++i) {
		file->store_32(0);
	}
	file->store_32(1);
	file->store_pascal_string(p_name);
	// The contents start after the rest of this entry: this offset, the size and two zero fields,
	// 8 bytes each, make 32. The position is taken before the offset itself is written, so a
	// change to the fields from here on must change the 32 too.
	file->store_64(file->get_position() + 32);
	file->store_64(p_contents.size());
	file->store_64(0);
	file->store_64(0);
	file->store_buffer(reinterpret_cast<const uint8_t *>(p_contents.data()), int(p_contents.size()));
}

BENCHMARK(files) {
	FileAccess::make_default<FileAccessWindows>();
	const char *disk_path = "/tmp/quenra-benchmark.bin";
	const char *pack_path = "/tmp/quenra-benchmark.pck";
	std::string contents(FILE_SIZE, ' ');
	for (int i = 0; i < FILE_SIZE; ++i) {
		// Runs through 1 to 251 and starts again. As 251 is a prime and the blocks are powers of
		// two, successive blocks start with different bytes.
		contents[i] = char(i % 251 + 1);
	}
	FileAccessRef(FileAccess::open(disk_path, FileAccess::WRITE))->store_buffer((const uint8_t *)contents.data(), FILE_SIZE);
	_write_pack(pack_path, "res://data.bin", contents);
	PackedData packs;
	packs.add_pack(pack_path, false, 0);

	const auto read_blocks = [](const char *p_path, int p_block) {
		// Static, as 1 MiB is much for a stack. p_block must not exceed it.
		static uint8_t block[1 << 20];
		FileAccessRef file = FileAccess::open(p_path, FileAccess::READ);
		uint64_t sum = 0;
		// Stops at the first short read. The file's size is a multiple of each block size used
		// below, so no bytes are left over.
		while (file->get_buffer(block, p_block) == p_block) {
			sum += block[0];
		}
		keep(sum);
	};
	const auto fread_blocks = [disk_path](int p_block) {
		static uint8_t block[1 << 20];
		FILE *file = fopen(disk_path, "rb");
		uint64_t sum = 0;
		while (fread(block, 1, p_block, file) == size_t(p_block)) {
			sum += block[0];
		}
		fclose(file);
		keep(sum);
	};
	for (const int block : { 1 << 20, 4096, 16 }) {
		const std::string size = std::to_string(block) + " bytes at a time";
		compare(("read a file " + size).c_str(), 1.1, [&] { read_blocks(disk_path, block); }, [&] { fread_blocks(block); });
		// The yardstick still reads the plain file, so the ratio shows what the pack costs.
		compare(("read a packed file " + size).c_str(), 1.1, [&] { read_blocks("res://data.bin", block); }, [&] { fread_blocks(block); });
	}
	compare(
			"read single bytes", 0,
			[&] {
				FileAccessRef file = FileAccess::open(disk_path, FileAccess::READ);
				uint64_t sum = 0;
				for (int i = 0; i < FILE_SIZE; ++i) {
					sum += file->get_8();
				}
				keep(sum);
			},
			[&] {
				FILE *file = fopen(disk_path, "rb");
				uint64_t sum = 0;
				for (int i = 0; i < FILE_SIZE; ++i) {
					sum += getc(file);
				}
				fclose(file);
				keep(sum);
			});

	// Against the library alone, with the same blocks of words.
	uint32_t random = 1;
	for (int i = 0; i < FILE_SIZE; i += 8) {
		// The top three bits pick one of eight pieces of 8 bytes: a value of 5 copies from offset
		// 40. The low bits of such a generator repeat after few steps, so they would choose
		// poorly.
		random = random * 1664525 + 1013904223;
		memcpy(&contents[i], "position rotation material resource texture  animation_node    " + (random >> 29) * 8, 8);
	}
	const char *compressed_path = "/tmp/quenra-benchmark.zst";
	static constexpr int BLOCK = 4096;
	{
		// The scope ends the writer's life before the file is read back.
		FileAccessCompressed file;
		file.setup_format("TEST", Compression::MODE_ZSTD, BLOCK);
		file._open(compressed_path, FileAccess::WRITE);
		file.store_buffer((const uint8_t *)contents.data(), FILE_SIZE);
	}
	const Vector<uint8_t> compressed = FileAccess::get_file_as_array(compressed_path);
	compare(
			"read a compressed file", 1.2,
			[&] {
				// Opening the file and reading its head count here, while the yardstick finds the
				// compressed bytes already in memory.
				FileAccessCompressed file;
				file.setup_format("TEST", Compression::MODE_ZSTD, BLOCK);
				file._open(compressed_path, FileAccess::READ);
				static uint8_t block[1 << 16];
				uint64_t sum = 0;
				while (file.get_buffer(block, sizeof(block)) > 0) {
					sum += block[0];
				}
				keep(sum);
			},
			[&] {
				ZSTD_DCtx *context = ZSTD_createDCtx();
				const uint32_t *sizes = reinterpret_cast<const uint32_t *>(compressed.ptr() + 16);
				// After 16 bytes comes a table of 32-bit block sizes with 16 MiB / 4096 + 1 = 4097
				// entries, so the first block starts at byte 16 + 16388 = 16404. The loop takes
				// the first 4096 blocks, which hold the whole contents.
				const uint8_t *from = compressed.ptr() + 16 + (FILE_SIZE / BLOCK + 1) * 4;
				static uint8_t block[BLOCK];
				uint64_t sum = 0;
				for (int i = 0; i < FILE_SIZE / BLOCK; ++i) {
					ZSTD_decompressDCtx(context, block, BLOCK, from, sizes[i]);
					// Blocks lie end to end, so the compressed size of one leads to the next.
					from += sizes[i];
					sum += block[0];
				}
				ZSTD_freeDCtx(context);
				keep(sum);
			});
	remove(disk_path);
	remove(pack_path);
	remove(compressed_path);
}
