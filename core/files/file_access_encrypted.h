// A file whose content is kept encrypted in another one. All of it is in memory while this is open: reading decrypts it at
// once, writing encrypts it when this is closed.
//
//	FileAccessRef file = FileAccessEncrypted::open_encrypted(path, key, FileAccessEncrypted::MODE_READ, &err);
//
// The other file holds a magic number, the mode, the MD5 digest of the plain content and its length, then the content in
// AES-256 blocks. A wrong key shows in the digest.
#pragma once

#include "core/files/file_access.h"

class FileAccessEncrypted : public FileAccess {
public:
	enum Mode : int {
		MODE_READ,
		MODE_WRITE_AES256,
		MODE_MAX,
	};

	static constexpr int KEY_SIZE = 32;

private:
	static constexpr uint32_t MAGIC = 0x4345425A;

	// Owned while this is open.
	FileAccess *file = nullptr;
	Vector<uint8_t> cipher_key;
	Vector<uint8_t> data;
	bool writing = false;
	mutable int position = 0;
	mutable bool past_end = false;
	// What became of what was written.
	Error close_error = OK;

	uint32_t _get_unix_permissions(const String &p_path) override { return 0; }
	Error _set_unix_permissions(const String &p_path, uint32_t p_permissions) override;
	uint64_t _get_modified_time(const String &p_path) override { return 0; }

	Error _decrypt(FileAccess *p_base);
	Error _encrypt();

public:
	~FileAccessEncrypted() override { close(); }

	// The 32 bytes that a password stands for.
	static Vector<uint8_t> get_password_key(const String &p_password);
	// Writing leaves the old file in place until this is closed. Null on failure.
	static FileAccess *open_encrypted(const String &p_path, const Vector<uint8_t> &p_key, Mode p_mode, Error *r_error);

	// Takes the open file over when it succeeds.
	Error open_and_parse(FileAccess *p_base, const Vector<uint8_t> &p_key, Mode p_mode);
	Error open_and_parse_password(FileAccess *p_base, const String &p_password, Mode p_mode) {
		return open_and_parse(p_base, get_password_key(p_password), p_mode);
	}
	// An encrypted file is opened on another file, never by itself.
	Error _open(const String &p_path, int p_mode_flags) override { return OK; }
	void close() override;
	void abandon() override;
	bool is_open() const override { return file != nullptr; }
	String get_path() const override { return file ? file->get_path() : String(); }
	String get_path_absolute() const override { return file ? file->get_path_absolute() : String(); }

	void seek(uint64_t p_position) override;
	void seek_end(int64_t p_position = 0) override { seek(data.size() + uint64_t(MAX<int64_t>(p_position, -data.size()))); }
	uint64_t get_position() const override { return position; }
	uint64_t get_len() const override { return data.size(); }
	bool eof_reached() const override { return past_end; }
	Error get_error() const override { return past_end ? ERR_FILE_EOF : close_error; }
	bool file_exists(const String &p_path) override { return bool(FileAccessRef(FileAccess::open(p_path, READ))); }

	uint8_t get_8() const override;
	int get_buffer(uint8_t *p_dst, int p_length) const override;
	void flush() override { FAIL_IF(!writing, "File has not been opened in write mode."); }
	void store_8(uint8_t p_byte) override { store_buffer(&p_byte, 1); }
	void store_buffer(const uint8_t *p_src, int p_length) override;
};
