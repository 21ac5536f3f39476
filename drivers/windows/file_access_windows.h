// Files on disk.
#pragma once

#include "core/files/file_access.h"

#include <cstdio>

class FileAccessWindows : public FileAccess {
	FILE *f = nullptr;
	int flags = 0;
	// A stream that both reads and writes must be told when its direction changes.
	enum Operation : int { OPERATION_NONE, OPERATION_READ, OPERATION_WRITE };
	mutable Operation prev_op = OPERATION_NONE;
	// Why it couldn't be opened, or ERR_FILE_EOF.
	mutable Error last_error = OK;
	// Some of what was stored is lost, whatever happens later.
	mutable bool has_write_failed = false;
	// As opened, and as given by the caller.
	String path;
	String path_src;
	// Where the new content belongs while it is kept apart from the old one: in the file `path`, or, when both are the same, in one
	// without a name.
	String save_path;

	void check_errors() const;
	void _switch_to(Operation p_operation) const;
	void _set_write_error() const;
	void _write_out() const;
	bool _write_over(FILE *p_content) const;
	bool _move_into_place() const;
	void _delete_content() const;

protected:
	uint32_t _get_unix_permissions(const String &p_file) override { return 0; }
	Error _set_unix_permissions(const String &p_file, uint32_t p_permissions) override { return ERR_UNAVAILABLE; }
	uint64_t _get_modified_time(const String &p_file) override;

public:
	~FileAccessWindows() override { close(); }

	Error _open(const String &p_path, int p_mode_flags) override;
	FileAccess *open_twin() const override;
	void close() override;
	void abandon() override;
	bool is_open() const override { return f != nullptr; }
	String get_path() const override { return path_src; }
	String get_path_absolute() const override { return path; }

	void seek(uint64_t p_position) override;
	void seek_end(int64_t p_position = 0) override;
	uint64_t get_position() const override;
	uint64_t get_len() const override;
	bool eof_reached() const override;
	Error get_error() const override;
	bool file_exists(const String &p_name) override;

	uint8_t get_8() const override;
	int get_buffer(uint8_t *p_dst, int p_length) const override;
	void flush() override;
	void store_8(uint8_t p_dest) override;
	void store_buffer(const uint8_t *p_src, int p_length) override;
};
