// Zip archives as packs: their members are files of "res://". Start-up hands a `ZipArchive` to `PackedData`.
//
// An archive is read through `FileAccess`: it may lie on disk, in a pack, or far away. Each open member has the archive open for
// itself.
#pragma once

#include "core/files/file_access_pack.h"

// Opens an archive with minizip ("unzip.h"), whose `unzClose` closes the file too. Null when it can't be opened or is no archive.
using unzFile = void *;
unzFile open_zip(const String &p_path);
// The same with a file that is open already, or null; it is taken over.
unzFile open_zip(FileAccess *p_file, const String &p_path);

class ZipArchive : public PackSource {
public:
	bool try_open_pack(const String &p_path, bool p_replace_files, uint64_t p_offset) override;
	FileAccess *get_file(const String &p_path, const PackedData::PackedFile &p_file) override;
};

class FileAccessZip : public FileAccess {
	// The archive with the member open for reading; null when closed.
	unzFile zfile;
	const PackedData::PackedFile member;
	const uint64_t length = member.size;
	mutable uint64_t position = 0;
	mutable bool at_eof = false;
	// Damaged content; the checksum is compared when the last byte has been read.
	mutable Error error = OK;

	uint32_t _get_unix_permissions(const String &p_file) override { return 0; }
	Error _set_unix_permissions(const String &p_file, uint32_t p_permissions) override { return FAILED; }
	uint64_t _get_modified_time(const String &p_file) override { return 0; }

public:
	// Takes the archive over.
	FileAccessZip(unzFile p_zfile, const PackedData::PackedFile &p_member) : zfile(p_zfile), member(p_member) {}
	~FileAccessZip() override { close(); }

	Error _open(const String &p_path, int p_mode_flags) override { FAIL_NOW_V(ERR_UNAVAILABLE); }
	FileAccess *open_twin() const override { return member.src->get_file("", member); }
	void close() override;
	bool is_open() const override { return zfile != nullptr; }

	// Backwards it begins anew, forwards it reads what lies between.
	void seek(uint64_t p_position) override;
	void seek_end(int64_t p_position = 0) override { seek(length + p_position); }
	uint64_t get_position() const override { return position; }
	uint64_t get_len() const override { return length; }
	bool eof_reached() const override { return at_eof; }
	Error get_error() const override { return !zfile ? ERR_UNCONFIGURED : error != OK ? error : at_eof ? ERR_FILE_EOF : OK; }
	bool file_exists(const String &p_name) override { return false; }

	uint8_t get_8() const override;
	int get_buffer(uint8_t *p_dst, int p_length) const override;
	void flush() override { FAIL_NOW(); }
	void store_8(uint8_t p_dest) override { FAIL_NOW(); }
	void store_buffer(const uint8_t *p_src, int p_length) override { FAIL_NOW(); }
};
