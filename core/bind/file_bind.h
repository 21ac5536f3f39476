// What scripts know as `File`: at most one open file at a time, plain, encrypted or compressed, and questions about paths. Dropping
// it closes the file. It is used by one thread at a time.
#pragma once

#include "core/files/file_access.h"
#include "core/object/reference.h"

class _File : public Reference {
	OBJECT_CLASS(_File, Reference);

public:
	// Scripts may pass any number.
	enum ModeFlags : int32_t {
		READ = FileAccess::READ,
		WRITE = FileAccess::WRITE,
		READ_WRITE = FileAccess::READ_WRITE,
		WRITE_READ = FileAccess::WRITE_READ,
	};

	enum CompressionMode : int32_t {
		COMPRESSION_FASTLZ,
		COMPRESSION_DEFLATE,
		COMPRESSION_ZSTD,
		COMPRESSION_GZIP,
	};

private:
	FileAccessRef f;
	// For every plain file that is opened; an encrypted one is only built on such a file.
	bool endian_swap = false;
	// What went wrong with the last file. Much is written only when a file is closed.
	Error close_error = ERR_UNCONFIGURED;

	void _close_for_next();

protected:
	static void _bind_methods();

public:
	Error open_encrypted(const String &p_path, ModeFlags p_mode_flags, const Vector<uint8_t> &p_key);
	Error open_encrypted_with_pass(const String &p_path, ModeFlags p_mode_flags, const String &p_pass);
	Error open_compressed(const String &p_path, ModeFlags p_mode_flags, CompressionMode p_compression_mode = COMPRESSION_FASTLZ);
	Error open(const String &p_path, ModeFlags p_mode_flags);
	void flush();
	void close();
	String get_path() const;
	String get_path_absolute() const;
	bool is_open() const { return bool(f); }

	void seek(int64_t p_position);
	void seek_end(int64_t p_position = 0);
	int64_t get_position() const;
	int64_t get_len() const;
	bool eof_reached() const;

	uint8_t get_8() const;
	uint16_t get_16() const;
	uint32_t get_32() const;
	uint64_t get_64() const;
	float get_float() const;
	double get_double() const;
	real_t get_real() const;
	// Fewer bytes at the end of the file.
	PoolByteArray get_buffer(int64_t p_length) const;
	String get_line() const;
	Vector<String> get_csv_line(const String &p_delim = ",") const;
	// The whole file, without its carriage returns.
	String get_as_text() const;
	String get_md5(const String &p_path) const { return FileAccess::get_md5(p_path); }
	String get_sha256(const String &p_path) const { return FileAccess::get_sha256(p_path); }

	bool get_endian_swap() { return endian_swap; }
	void set_endian_swap(bool p_enable);
	// ERR_UNCONFIGURED when no file is open and the last one was closed without a failure.
	Error get_error() const { return f ? f->get_error() : close_error; }
	// Values are kept as their length and their binary form.
	Variant get_var(bool p_allow_objects = false) const;

	void store_8(uint8_t p_value);
	void store_16(uint16_t p_value);
	void store_32(uint32_t p_value);
	void store_64(uint64_t p_value);
	void store_float(float p_value);
	void store_double(double p_value);
	void store_real(real_t p_value);
	void store_buffer(const PoolByteArray &p_buffer);
	void store_line(const String &p_line);
	void store_csv_line(const Vector<String> &p_values, const String &p_delim = ",");
	void store_string(const String &p_string);
	void store_var(const Variant &p_value, bool p_full_objects = false);
	virtual void store_pascal_string(const String &p_string);
	virtual String get_pascal_string();

	bool file_exists(const String &p_path) const { return FileAccess::exists(p_path); }
	uint64_t get_modified_time(const String &p_file) const { return FileAccess::get_modified_time(p_file); }
	Error unzip_file(const String &p_local_file_path, const String &p_save_dir_path = "", bool p_delete_zip_file = true);
};
