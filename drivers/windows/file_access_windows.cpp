/*
 * Reads and writes files on disk through one C stream, `f`. A plain open works on the file itself;
 * a WRITE open under save-and-swap sends the data to a separate file, and `close()` puts it in the
 * target's place. `save_path` names that target and is empty otherwise; when `path` equals it, the
 * data lies in a nameless temporary file. Write failures are remembered in `has_write_failed`
 * until the next open, and `close()` then leaves the old file as it was. Modes with both
 * directions pass each read and write through `_switch_to()`.
 */
#include "drivers/windows/file_access_windows.h"

#include "core/base/mutex.h"
#include "core/containers/hash_map.h"
#include "core/engine/os.h"
#include "platform/winapi/winapi.h"

#include <atomic>
#include <cerrno>

static bool _is_regular_file(const String &p_path) {
	struct __stat64 status;
	return _wstat64(LPCWSTR(p_path.c_str()), &status) == 0 && status.st_mode & _S_IFREG;
}

// Each file that is being written has a name of its own: other threads and other players may replace the same one.
static String _get_temporary_name(const String &p_path, int64_t p_process, int64_t p_number) {
	// For "a/b.cfg", process 120 and number 3 this gives "a/b.cfg.120-3.tmp". `_find_leftovers()`
	// takes such names apart, so both must change together.
	return p_path + "." + itos(p_process) + "-" + itos(p_number) + ".tmp";
}

// Being refused access proves that the process exists. Other failures to open it count as not
// running.
static bool _is_running(int64_t p_process) {
	const HANDLE process = OpenProcess(SYNCHRONIZE, FALSE, DWORD(p_process));
	if (process) {
		CloseHandle(process);
	}
	return process || GetLastError() == ERROR_ACCESS_DENIED;
}

// Returns the leftovers of every file in the folder, as bare names; `_delete_leftovers()` picks
// out those of the file about to be written.
static Vector<String> _find_leftovers(const String &p_folder) {
	Vector<String> leftovers;
	WIN32_FIND_DATAW found;
	const HANDLE listing = FindFirstFileW(LPCWSTR(p_folder.plus_file("*.tmp").c_str()), &found);
	if (listing == INVALID_HANDLE_VALUE) {
		return leftovers;
	}
	do {
		const String name = (const CharType *)found.cFileName;
		// From "b.cfg.120-3.tmp" this takes "120-3". The name is then built again from its parts
		// and compared, so foreign .tmp files, whose names don't come out the same, are left
		// alone.
		const String id = name.get_basename().get_extension();
		const int64_t process = id.get_slice("-", 0).to_int64(), number = id.get_slice("-", 1).to_int64();
		// In a container each run of the player may have the same number.
		if (name == _get_temporary_name(name.get_basename().get_basename(), process, number) &&
				(process == GetCurrentProcessId() || !_is_running(process))) {
			leftovers.push_back(name);
		}
	} while (FindNextFileW(listing, &found));
	FindClose(listing);
	return leftovers;
}

// Players that were killed while they saved the file have left what they had written of it. A folder is searched once, before this
// player writes there.
static void _delete_leftovers(const String &p_path) {
	// The list of a folder is kept because a second search would also match files that this
	// process is writing at that moment. The lock covers the search, the list and the deletion,
	// since several threads may save at once.
	static Mutex mutex;
	static HashMap<String, Vector<String>> leftovers_by_folder;
	const MutexLock lock(mutex);
	const String folder = p_path.get_base_dir();
	if (!leftovers_by_folder.has(folder)) {
		leftovers_by_folder.set(folder, _find_leftovers(folder));
	}
	Vector<String> &leftovers = leftovers_by_folder[folder];
	// From the end, since removing an entry moves those behind it.
	for (int i = leftovers.size() - 1; i >= 0; --i) {
		if (leftovers[i].get_basename().get_basename() == p_path.get_file()) {
			DeleteFileW(LPCWSTR(folder.plus_file(leftovers[i]).c_str()));
			leftovers.remove(i);
		}
	}
}

static errno_t _open_secret(const String &p_path, FILE *&r_file) {
	// One that is there already may be open elsewhere.
	DeleteFileW(LPCWSTR(p_path.c_str()));
	// _O_EXCL makes this fail if the name still exists or has come back since the deletion, so the
	// data goes only into a file created here.
	int descriptor;
	const errno_t err =
			_wsopen_s(&descriptor, LPCWSTR(p_path.c_str()), _O_WRONLY | _O_CREAT | _O_EXCL | _O_BINARY, _SH_DENYNO, _S_IREAD | _S_IWRITE);
	if (err == 0) {
		r_file = _fdopen(descriptor, "wb");
	}
	return err;
}

Error FileAccessWindows::_open(const String &p_path, int p_mode_flags) {
	// Finishes the save of the file opened before, which still needs the old `path` and
	// `save_path`.
	close();
	has_write_failed = false;
	path_src = p_path;
	path = to_os_path(p_path);

	LPCWSTR mode;
	switch (p_mode_flags) {
		case READ: mode = LPCWSTR(u"rb"); break;
		case WRITE: mode = LPCWSTR(u"wb"); break;
		case READ_WRITE: mode = LPCWSTR(u"rb+"); break;
		case WRITE_READ: mode = LPCWSTR(u"wb+"); break;
		default: return ERR_INVALID_PARAMETER;
	}
	// A directory would open for reading, a pipe would wait for its other end.
	struct __stat64 status;
	const bool is_there = _wstat64(LPCWSTR(path.c_str()), &status) == 0;
	if (is_there && !(status.st_mode & _S_IFREG)) {
		return ERR_FILE_CANT_OPEN;
	}

	// Only WRITE goes to a separate file; modes that also read work on the file itself.
	if (p_mode_flags == WRITE && (save_and_swap || is_save_and_swap_used())) {
		// The folder alone decides whether another file may take its place.
		constexpr int TO_WRITE = 2;
		if (is_there && _waccess(LPCWSTR(path.c_str()), TO_WRITE) != 0) {
			return ERR_FILE_CANT_OPEN;
		}
		save_path = path;
		if (save_and_swap) {
			static std::atomic<uint32_t> count = 0;
			// Must come before the new file is created: an earlier run with the same process
			// number may have left exactly the name that is chosen next.
			_delete_leftovers(save_path);
			path = _get_temporary_name(save_path, GetCurrentProcessId(), ++count);
		} else {
			path += ".tmp";
		}
	}
	const errno_t err = save_and_swap && is_secret ? _open_secret(path, f) : _wfopen_s(&f, LPCWSTR(path.c_str()), mode);
	if (!f && is_there && !save_path.empty() && (err == EACCES || err == EPERM || err == EROFS)) {
		// The file may be written, but nothing be added to its folder.
		path = save_path;
		// With `path` equal to `save_path`, `close()` knows that the content has no name and
		// copies it with `_write_over()`. tmpfile() opens for reading too, which that copy needs.
		f = tmpfile();
	}
	if (!f) {
		save_path = String();
		last_error = err == ENOENT ? ERR_FILE_NOT_FOUND : ERR_FILE_CANT_OPEN;
		return last_error;
	}
	last_error = OK;
	flags = p_mode_flags;
	prev_op = OPERATION_NONE;
	return OK;
}

// Asks the system for the name behind the open handle, so the twin reads the file that is really
// being used, even a temporary one. The length is 0 on failure and at least MAX_PATH when the name
// doesn't fit; both give null.
FileAccess *FileAccessWindows::open_twin() const {
	WCHAR name[MAX_PATH];
	const HANDLE handle = f ? HANDLE(_get_osfhandle(_fileno(f))) : INVALID_HANDLE_VALUE;
	const DWORD length = GetFinalPathNameByHandleW(handle, name, MAX_PATH, 0);
	return length > 0 && length < MAX_PATH ? open_unpacked(name, READ) : nullptr;
}

// Reports only the first failure of each opened file. The flag stays set after `close()`, so
// `get_error()` can still tell the caller that the save failed.
void FileAccessWindows::_set_write_error() const {
	if (!has_write_failed) {
		has_write_failed = true;
		PRINT_ERROR("Can't write file '" + path + "'. The disk may be full.");
	}
}

// Whatever makes the stream write its buffer empties it, even when that fails, so the failure shows only there.
void FileAccessWindows::_write_out() const {
	// After a read nothing waits to be written, because `_switch_to()` has flushed before it, and
	// C doesn't define flushing a stream that was last read.
	if (!f || !(flags & WRITE) || prev_op == OPERATION_READ) {
		return;
	}
	if (fflush(f) != 0) {
		_set_write_error();
	}
	prev_op = OPERATION_NONE;
}

Error FileAccessWindows::get_error() const {
	// Without this a full disk would go unnoticed while the data is still in the buffer. A write
	// failure then outranks `last_error`.
	_write_out();
	return has_write_failed ? ERR_FILE_CANT_WRITE : last_error;
}

// Puts the new content into the old file itself.
bool FileAccessWindows::_write_over(FILE *p_content) const {
	FILE *target = nullptr;
	// "rb+" keeps the old content until there is known to be room; "wb" would empty the file at
	// once.
	if (_wfopen_s(&target, LPCWSTR(save_path.c_str()), LPCWSTR(u"rb+")) != 0) {
		return false;
	}
	const int fd = _fileno(target);
	// The new length is taken from the file, so the caller must have flushed `p_content`. With 100
	// old bytes and 300 new ones the target first grows to 300, and goes back to 100 if that
	// fails. With 300 old and 100 new it is cut only after the copy.
	const int64_t old_length = _filelengthi64(fd), length = _filelengthi64(_fileno(p_content));
	// A full disk must show before anything is overwritten.
	bool is_written = _chsize_s(fd, MAX(old_length, length)) == 0;
	if (is_written) {
		uint8_t block[32768];
		rewind(p_content);
		while (const size_t count = fread(block, 1, sizeof(block), p_content)) {
			is_written = is_written && fwrite(block, 1, count, target) == count;
		}
		// fread() returns 0 both at the end and on an error, hence ferror(). The buffer must be
		// flushed before the file is cut to its length, and _commit() comes last so that it covers
		// both.
		is_written = is_written && !ferror(p_content) && fflush(target) == 0 && _chsize_s(fd, length) == 0 && _commit(fd) == 0;
	} else {
		_chsize_s(fd, old_length);
	}
	return fclose(target) == 0 && is_written;
}

// Makes up to four attempts, 0.1 seconds apart, and looks at the target anew each time.
// ReplaceFileW() needs an existing target and carries over its attributes; MoveFileExW() serves
// when there is none.
bool FileAccessWindows::_move_into_place() const {
	const LPCWSTR target = LPCWSTR(save_path.c_str());
	const LPCWSTR source = LPCWSTR(path.c_str());
	for (int attempt = 0; attempt < 4; ++attempt) {
		if (GetFileAttributesW(target) != INVALID_FILE_ATTRIBUTES
						? ReplaceFileW(target, source, nullptr, REPLACEFILE_IGNORE_MERGE_ERRORS | REPLACEFILE_IGNORE_ACL_ERRORS, nullptr,
								  nullptr)
						: MoveFileExW(source, target, MOVEFILE_REPLACE_EXISTING)) {
			return true;
		}
		if (GetLastError() == ERROR_NOT_SUPPORTED) {
			// Only the old file's content can change.
			FILE *content = nullptr;
			if (_wfopen_s(&content, source, LPCWSTR(u"rb")) != 0) {
				return false;
			}
			// The separate file goes only after a complete copy. When the copy breaks off, it may
			// be the only whole version left.
			const bool is_written = _write_over(content);
			fclose(content);
			if (is_written) {
				_delete_content();
			}
			return is_written;
		}
		// A virus scanner may hold the new file for a moment.
		OS::get_singleton()->delay_usec(100000);
	}
	return false;
}

void FileAccessWindows::_delete_content() const {
	// For nameless content `path` is the target itself, which must not be deleted.
	if (path != save_path) {
		DeleteFileW(LPCWSTR(path.c_str()));
	}
}

void FileAccessWindows::close() {
	if (!f) {
		return;
	}
	_write_out();
	// The data must reach the disk before the new file takes the old name, or a crash could leave
	// that name with incomplete content. Downloads skip this wait.
	if (!save_path.empty() && !is_download && _commit(_fileno(f)) != 0) {
		_set_write_error();
	}
	// Without a name it is gone when it is closed; with one it can't be moved before.
	const bool has_name = path != save_path;
	const bool is_in_place = !has_name && !has_write_failed && _write_over(f);
	if (fclose(f) != 0 && flags & WRITE) {
		_set_write_error();
	}
	f = nullptr;
	if (save_path.empty()) {
		return;
	}

	// After a write failure the new content is dropped and the old file stays. A failure of the
	// last step alone is also passed to `notify_close_failure()`.
	if (has_write_failed) {
		_delete_content();
	} else if (has_name ? !_move_into_place() : !is_in_place) {
		has_write_failed = true;
		notify_close_failure(save_path);
		PRINT_ERROR(
				"Safe save failed. This may be a permissions problem, but also may happen because you are running a paranoid antivirus. "
				"If this is the case, please switch to Windows Defender or disable the 'safe save' option in editor settings. This makes "
				"it work, but increases the risk of file corruption in a crash. File: '" +
				save_path + "'.");
	}
	save_path = String();
}

void FileAccessWindows::abandon() {
	if (f && !save_path.empty()) {
		// The file must be closed before it can be deleted. With `f` and `save_path` cleared, the
		// `close()` below has nothing left to do; for a file without a separate copy it closes as
		// usual.
		fclose(f);
		f = nullptr;
		_delete_content();
		save_path = String();
	}
	close();
}

void FileAccessWindows::check_errors() const {
	FAIL_IF(!f);
	if (feof(f)) {
		last_error = ERR_FILE_EOF;
	}
}

// C demands a flush or a seek between writing and reading on one stream. Streams with one
// direction skip this, so their `prev_op` stays OPERATION_NONE.
void FileAccessWindows::_switch_to(Operation p_operation) const {
	if (flags != READ_WRITE && flags != WRITE_READ) {
		return;
	}
	if (p_operation == OPERATION_READ && prev_op == OPERATION_WRITE) {
		_write_out();
	} else if (p_operation == OPERATION_WRITE && prev_op == OPERATION_READ) {
		// Moves nowhere, but allows the stream to change its direction.
		_fseeki64(f, 0, SEEK_CUR);
	}
	prev_op = p_operation;
}

void FileAccessWindows::seek(uint64_t p_position) {
	FAIL_IF(!f);
	last_error = OK;
	// Flushes first, so that a failed write is noticed here and not lost in the seek. After a seek
	// either direction may follow, hence OPERATION_NONE below.
	_write_out();
	if (_fseeki64(f, int64_t(p_position), SEEK_SET) != 0) {
		check_errors();
	}
	prev_op = OPERATION_NONE;
}

void FileAccessWindows::seek_end(int64_t p_position) {
	FAIL_IF(!f);
	_write_out();
	if (_fseeki64(f, p_position, SEEK_END) != 0) {
		check_errors();
	}
	prev_op = OPERATION_NONE;
}

uint64_t FileAccessWindows::get_position() const {
	FAIL_IF_V(!f, 0);
	return uint64_t(MAX<int64_t>(_ftelli64(f), 0));
}

uint64_t FileAccessWindows::get_len() const {
	FAIL_IF_V(!f, 0);
	// The system doesn't count bytes that are still in the stream's buffer.
	_write_out();
	return uint64_t(MAX<int64_t>(_filelengthi64(_fileno(f)), 0));
}

// Becomes true only when a read has run past the end: after reading all 10 bytes of a file one by
// one it is still false, after the eleventh attempt it is true.
bool FileAccessWindows::eof_reached() const {
	check_errors();
	return last_error == ERR_FILE_EOF;
}

uint8_t FileAccessWindows::get_8() const {
	FAIL_IF_V(!f, 0);
	_switch_to(OPERATION_READ);
	// Takes no lock on the stream, so two threads must not use the same object at once. At the end
	// 0 is returned, which only `eof_reached()` tells from a stored zero.
	const int byte = _fgetc_nolock(f);
	if (byte == EOF) {
		check_errors();
		return 0;
	}
	return uint8_t(byte);
}

int FileAccessWindows::get_buffer(uint8_t *p_dst, int p_length) const {
	FAIL_IF_V(!p_dst && p_length > 0, -1);
	FAIL_IF_V(p_length < 0, -1);
	FAIL_IF_V(!f, -1);
	_switch_to(OPERATION_READ);
	const int count = int(_fread_nolock(p_dst, 1, p_length, f));
	if (count < p_length) {
		check_errors();
	}
	return count;
}

void FileAccessWindows::flush() {
	FAIL_IF(!f);
	if (fflush(f) != 0) {
		_set_write_error();
	}
	// After a read `prev_op` is kept, so that the next write still makes the seek it needs.
	if (prev_op == OPERATION_WRITE) {
		prev_op = OPERATION_NONE;
	}
}

void FileAccessWindows::store_8(uint8_t p_dest) {
	FAIL_IF(!f);
	_switch_to(OPERATION_WRITE);
	if (_fputc_nolock(p_dest, f) == EOF) {
		_set_write_error();
	}
}

void FileAccessWindows::store_buffer(const uint8_t *p_src, int p_length) {
	FAIL_IF(!f);
	FAIL_IF(!p_src && p_length > 0);
	_switch_to(OPERATION_WRITE);
	if (p_length > 0 && fwrite(p_src, 1, p_length, f) != size_t(p_length)) {
		_set_write_error();
	}
}

bool FileAccessWindows::file_exists(const String &p_name) { return _is_regular_file(to_os_path(p_name)); }

uint64_t FileAccessWindows::_get_modified_time(const String &p_file) {
	String file = to_os_path(p_file);
	// _wstat64() doesn't accept a folder with a slash at its end, so "C:/a/" is looked up as
	// "C:/a".
	if (file.ends_with("/") && file != "/") {
		file = file.left(file.length() - 1);
	}
	struct __stat64 status;
	if (_wstat64(LPCWSTR(file.c_str()), &status) != 0) {
		FAIL_NOW_V(0, "Failed to get modified time for: " + p_file + ".");
	}
	return uint64_t(status.st_mtime64);
}
