// A buffer of the caller's as a file, for readers that want one. It can't grow, and must outlive the file.
#pragma once

#include "core/files/file_access.h"

class FileAccessMemory : public FileAccess {
	uint8_t *data = nullptr;
	int length = 0;
	mutable int64_t pos = 0;

	uint32_t _get_unix_permissions(const String &p_file) override { return 0; }
	Error _set_unix_permissions(const String &p_file, uint32_t p_permissions) override { return FAILED; }
	uint64_t _get_modified_time(const String &p_file) override { return 0; }

	// How much of a request lies inside of the buffer; the position moves by all of it.
	int _advance(int p_length) const;

public:
	Error open_custom(const uint8_t *p_data, int p_len);
	// Files in memory have no names.
	Error _open(const String &p_path, int p_mode_flags) override { return ERR_FILE_NOT_FOUND; }
	void close() override { data = nullptr; }
	bool is_open() const override { return data != nullptr; }

	void seek(uint64_t p_position) override;
	void seek_end(int64_t p_position = 0) override;
	uint64_t get_position() const override;
	uint64_t get_len() const override;
	bool eof_reached() const override { return pos > length; }
	Error get_error() const override { return pos < length ? OK : ERR_FILE_EOF; }
	bool file_exists(const String &p_name) override { return false; }

	uint8_t get_8() const override;
	int get_buffer(uint8_t *p_dst, int p_length) const override;
	void flush() override { FAIL_IF(!data); }
	void store_8(uint8_t p_byte) override;
	void store_buffer(const uint8_t *p_src, int p_length) override;
};
