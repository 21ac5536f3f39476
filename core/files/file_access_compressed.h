// A file whose content is kept compressed in another one, in blocks that can be read one by one. What is written stays in memory
// until this is closed.
//
//	FileAccessCompressed *file = memnew(FileAccessCompressed);
//	file->setup_format("GCPF", Compression::MODE_ZSTD);
//	Error err = file->_open(path, FileAccess::READ);
//
// The other file holds four letters, the mode, the size of a block, the size of the whole content, and the compressed size of
// each block; then the blocks, and the four letters again. The last block is the rest, and may be empty.
#pragma once

#include "core/files/compression.h"
#include "core/files/file_access.h"

class FileAccessCompressed : public FileAccess {
	static constexpr uint32_t DEFAULT_BLOCK_SIZE = 4096;

	struct ReadBlock {
		uint32_t csize;
		uint64_t offset;
	};

	// Owned while this is open.
	FileAccess *f = nullptr;
	String magic = "GCMP";
	Compression::Mode cmode = Compression::MODE_ZSTD;
	uint32_t block_size = DEFAULT_BLOCK_SIZE;
	bool writing = false;
	mutable uint32_t position = 0;
	mutable bool past_end = false;
	// What went wrong: a damaged block, or a file that could not be written.
	mutable Error error = OK;

	// While writing the whole content, while reading one block of it.
	mutable Vector<uint8_t> data;

	// Reading.
	uint32_t read_total = 0;
	Vector<ReadBlock> block_table;
	mutable Vector<uint8_t> compressed_block;
	// The block in `data`, and the part of the content that it is. -1 and nothing when there is none.
	mutable int block_index = -1;
	mutable uint32_t block_start = 0;
	mutable uint32_t block_fill = 0;

	uint32_t _get_unix_permissions(const String &p_path) override { return 0; }
	Error _set_unix_permissions(const String &p_path, uint32_t p_permissions) override;
	uint64_t _get_modified_time(const String &p_path) override { return f ? FileAccess::get_modified_time(p_path) : 0; }

	uint32_t _get_block_fill(int p_block) const;
	// Into `data`, or else to where the caller wants a whole block.
	bool _read_block(int p_block, uint8_t *r_to = nullptr) const;
	Error _write_blocks();
	void _release();

public:
	~FileAccessCompressed() override { close(); }

	// Before opening. The magic is four letters: longer ones are cut, shorter ones padded.
	void setup_format(const String &p_magic, Compression::Mode p_mode, uint32_t p_block_size = DEFAULT_BLOCK_SIZE);
	// Takes over an open file whose magic has been read, when it succeeds.
	Error open_after_magic(FileAccess *p_base);

	// For reading or for writing, never for both. Writing leaves the old file in place until this is closed.
	Error _open(const String &p_path, int p_mode_flags) override;
	void close() override;
	void abandon() override;
	bool is_open() const override { return f != nullptr; }

	void seek(uint64_t p_position) override;
	void seek_end(int64_t p_position = 0) override { seek(get_len() + p_position); }
	uint64_t get_position() const override;
	uint64_t get_len() const override;
	bool eof_reached() const override;
	Error get_error() const override { return error != OK ? error : past_end ? ERR_FILE_EOF : OK; }
	bool file_exists(const String &p_path) override { return FileAccess::exists(p_path); }

	uint8_t get_8() const override;
	int get_buffer(uint8_t *p_dst, int p_length) const override;
	void flush() override;
	void store_8(uint8_t p_byte) override { store_buffer(&p_byte, 1); }
	void store_buffer(const uint8_t *p_src, int p_length) override;
};
