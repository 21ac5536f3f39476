// A file, wherever it comes from: the disk, a mounted pack, memory, a compressed, encrypted or remote file.
//
//	FileAccessRef file = FileAccess::open("user://scores.txt", FileAccess::READ);
//	if (file) ... file->get_line() ...
//
// Paths begin with "res://" for the project's own files and "user://" for what it keeps; anything else is a path of the file
// system. The platform registers a creator for each of these three kinds at start-up. Whoever opens a file deletes it, which
// closes it. A file is used by one thread at a time.
//
// Numbers are little-endian unless `set_endian_swap` says otherwise. Text is UTF-8.
#pragma once

#include "core/base/scoped_ptr.h"
#include "core/text/ustring.h"

class FileAccess {
public:
	enum AccessKind : int {
		ACCESS_RESOURCES,
		ACCESS_USERDATA,
		ACCESS_FILESYSTEM,
		ACCESS_MAX,
	};

	enum ModeFlags : int {
		READ = 1,
		WRITE = 2,
		// Of an existing file.
		READ_WRITE = 3,
		// Of a new or emptied file.
		WRITE_READ = 7,
	};

	using CreateFunc = FileAccess *(*)();

private:
	static CreateFunc create_func[ACCESS_MAX];
	static bool use_save_and_swap;
	static void (*close_fail_notify)(const String &p_path);

	AccessKind access_kind = ACCESS_FILESYSTEM;

	template <typename T>
	static FileAccess *_create() {
		return memnew(T);
	}
	template <typename T>
	T _get_number() const;
	template <typename T>
	void _store_number(T p_value);

protected:
	bool endian_swap = false;
	bool real_is_double = false;
	// The new content replaces the old file when the file is closed, and only if all of it was written.
	bool save_and_swap = false;
	// Closing doesn't wait for the disk.
	bool is_download = false;
	// Nobody else on the machine may read the new file.
	bool is_secret = false;

	String to_os_path(const String &p_path) const;

	virtual uint32_t _get_unix_permissions(const String &p_path) = 0;
	virtual Error _set_unix_permissions(const String &p_path, uint32_t p_permissions) = 0;
	// In seconds since 1970; 0 on failure.
	virtual uint64_t _get_modified_time(const String &p_path) = 0;

	static bool is_save_and_swap_used() { return use_save_and_swap; }
	static void notify_close_failure(const String &p_path);

public:
	virtual ~FileAccess() = default;
	FileAccess() = default;
	FileAccess(const FileAccess &) = delete;
	FileAccess &operator=(const FileAccess &) = delete;

	virtual Error _open(const String &p_path, int p_mode_flags) = 0;
	virtual Error open_again(const String &p_path, int p_mode_flags) { return _open(p_path, p_mode_flags); }
	// Another reader of this very file, whatever has its path by now; null where only the path leads to it. Other threads may ask for one
	// meanwhile.
	virtual FileAccess *open_twin() const { return nullptr; }
	virtual void set_access_kind(AccessKind p_kind) { access_kind = p_kind; }
	virtual void close() = 0;
	// Closes a file opened by `open_to_replace` and leaves the old one in place.
	virtual void abandon() { close(); }
	virtual bool is_open() const = 0;
	virtual String get_path() const { return ""; }
	virtual String get_path_absolute() const { return ""; }

	virtual void seek(uint64_t p_position) = 0;
	// Counted from the end.
	virtual void seek_end(int64_t p_position = 0) = 0;
	virtual uint64_t get_position() const = 0;
	virtual uint64_t get_len() const = 0;
	// True once a read went past the end.
	virtual bool eof_reached() const = 0;
	// Of what was stored so far, and after `close` whether everything was written.
	virtual Error get_error() const = 0;
	virtual bool file_exists(const String &p_path) = 0;

	virtual uint8_t get_8() const = 0;
	virtual uint16_t get_16() const;
	virtual uint32_t get_32() const;
	virtual uint64_t get_64() const;
	virtual float get_float() const;
	virtual double get_double() const;
	virtual real_t get_real() const;
	// The number of bytes read; -1 for bad arguments.
	virtual int get_buffer(uint8_t *p_dst, int p_length) const;
	// Ends at a line feed or a zero; carriage returns are dropped.
	virtual String get_line() const;
	// Up to the next blank.
	virtual String get_word() const;
	virtual Vector<String> get_csv_line(const String &p_delim = ",") const;
	virtual String get_pascal_string();
	// The whole file.
	virtual String get_as_utf8_string() const;

	virtual void set_endian_swap(bool p_swap) { endian_swap = p_swap; }
	bool get_endian_swap() const { return endian_swap; }
	void set_real_is_double(bool p_double) { real_is_double = p_double; }

	virtual void flush() = 0;
	virtual void store_8(uint8_t p_dest) = 0;
	virtual void store_16(uint16_t p_dest);
	virtual void store_32(uint32_t p_dest);
	virtual void store_64(uint64_t p_dest);
	virtual void store_float(float p_dest);
	virtual void store_double(double p_dest);
	virtual void store_real(real_t p_real) { store_float(p_real); }
	virtual void store_buffer(const uint8_t *p_src, int p_length);
	virtual void store_string(const String &p_string);
	virtual void store_line(const String &p_line);
	virtual void store_csv_line(const Vector<String> &p_values, const String &p_delim = ",");
	virtual void store_pascal_string(const String &p_string);

	// Opening. Null on failure, with the reason in `r_error`.
	static FileAccess *open(const String &p_path, int p_mode_flags, Error *r_error = nullptr);
	// The same, but past the mounted packs.
	static FileAccess *open_unpacked(const String &p_path, int p_mode_flags, Error *r_error = nullptr);
	// For writing a file anew without ever losing the old one: it stays as it is until `close` puts the new one in its place.
	// One that may not be written isn't replaced either.
	//
	//	file->store_...; file->close(); return file->get_error();
	//
	// A secret is only for the user who runs the program, unless it replaces a file, whose rights it takes over.
	static FileAccess *open_to_replace(const String &p_path, Error *r_error = nullptr, bool p_is_secret = false);
	// The same for what can be fetched again: after a power cut both may be gone.
	static FileAccess *open_for_download(const String &p_path, Error *r_error = nullptr);
	static FileAccess *create(AccessKind p_kind);
	static FileAccess *create_for_path(const String &p_path);
	static AccessKind get_access_kind(const String &p_path);
	static CreateFunc get_create_func(AccessKind p_kind) { return create_func[p_kind]; }
	static void set_create_func(AccessKind p_kind, CreateFunc p_func) { create_func[p_kind] = p_func; }
	// Registers T for every kind of path.
	template <typename T>
	static void make_default() {
		for (CreateFunc &func : create_func) {
			func = &_create<T>;
		}
	}

	// Where "res://" or "user://" lies on disk; empty for other kinds, and for a project that runs from a pack.
	static String get_root_path(AccessKind p_kind);
	static const char *get_root_string(AccessKind p_kind);
	// Turns a "res://" or "user://" path into one of the file system; others stay as they are.
	static String globalize_path(const String &p_path);

	static bool exists(const String &p_path);
	static uint64_t get_modified_time(const String &p_path);
	static Error set_unix_permissions(const String &p_path, uint32_t p_permissions);
	// Reports a failure only when there is no `r_error` to tell it.
	static Vector<uint8_t> get_file_as_array(const String &p_path, Error *r_error = nullptr);
	// In lower-case hexadecimal digits; empty when the file can't be opened.
	static String get_md5(const String &p_path);
	static String get_sha256(const String &p_path);

	// Writes every file as `open_to_replace` does.
	static void set_use_save_and_swap(bool p_enable) { use_save_and_swap = p_enable; }
	static void set_close_fail_notify_callback(void (*p_callback)(const String &p_path)) { close_fail_notify = p_callback; }
};

using FileAccessRef = ScopedPtr<FileAccess>;
