#include "drivers/windows/file_access_windows.h"

#include "core/engine/os.h"
#include "platform/winapi/winapi.h"

#include <atomic>
#include <cerrno>

static bool _is_regular_file(const String &p_path) {
	struct __stat64 status;
	return _wstat64(LPCWSTR(p_path.c_str()), &status) == 0 && status.st_mode & _S_IFREG;
}

// Each file that is being written has a name of its own: other threads and other players may replace the same one.
static String _get_temporary_name(const String &p_path) {
	static std::atomic<uint32_t> count = 0;
	return p_path + "." + itos(GetCurrentProcessId()) + "-" + itos(++count) + ".tmp";
}

Error FileAccessWindows::_open(const String &p_path, int p_mode_flags) {
	close();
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
	if (_wstat64(LPCWSTR(path.c_str()), &status) == 0 && !(status.st_mode & _S_IFREG)) {
		return ERR_FILE_CANT_OPEN;
	}

	if (p_mode_flags == WRITE && (save_and_swap || is_save_and_swap_used())) {
		save_path = path;
		path = save_and_swap ? _get_temporary_name(path) : path + ".tmp";
	}
	const errno_t err = _wfopen_s(&f, LPCWSTR(path.c_str()), mode);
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

FileAccess *FileAccessWindows::open_twin() const {
	WCHAR name[MAX_PATH];
	const HANDLE handle = f ? HANDLE(_get_osfhandle(_fileno(f))) : INVALID_HANDLE_VALUE;
	const DWORD length = GetFinalPathNameByHandleW(handle, name, MAX_PATH, 0);
	return length > 0 && length < MAX_PATH ? open_unpacked(name, READ) : nullptr;
}

void FileAccessWindows::_set_write_error() {
	if (last_error != ERR_FILE_CANT_WRITE) {
		last_error = ERR_FILE_CANT_WRITE;
		PRINT_ERROR("Can't write file '" + path + "'. The disk may be full.");
	}
}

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
		// A virus scanner may hold the new file for a moment.
		OS::get_singleton()->delay_usec(100000);
	}
	return false;
}

void FileAccessWindows::close() {
	if (!f) {
		return;
	}
	if (flags & WRITE && (fflush(f) != 0 || (!save_path.empty() && _commit(_fileno(f)) != 0))) {
		_set_write_error();
	}
	if (fclose(f) != 0 && flags & WRITE) {
		_set_write_error();
	}
	f = nullptr;
	if (save_path.empty()) {
		return;
	}

	if (last_error == ERR_FILE_CANT_WRITE) {
		DeleteFileW(LPCWSTR(path.c_str()));
	} else if (!_move_into_place()) {
		last_error = ERR_FILE_CANT_WRITE;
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
		fclose(f);
		f = nullptr;
		DeleteFileW(LPCWSTR(path.c_str()));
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

void FileAccessWindows::_switch_to(Operation p_operation) const {
	if (flags != READ_WRITE && flags != WRITE_READ) {
		return;
	}
	if (p_operation == OPERATION_READ && prev_op == OPERATION_WRITE) {
		fflush(f);
	} else if (p_operation == OPERATION_WRITE && prev_op == OPERATION_READ) {
		_fseeki64(f, 0, SEEK_CUR);
	}
	prev_op = p_operation;
}

void FileAccessWindows::seek(uint64_t p_position) {
	FAIL_IF(!f);
	last_error = OK;
	if (_fseeki64(f, int64_t(p_position), SEEK_SET) != 0) {
		check_errors();
	}
	prev_op = OPERATION_NONE;
}

void FileAccessWindows::seek_end(int64_t p_position) {
	FAIL_IF(!f);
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
	if (flags & WRITE) {
		fflush(f);
	}
	return uint64_t(MAX<int64_t>(_filelengthi64(_fileno(f)), 0));
}

bool FileAccessWindows::eof_reached() const {
	check_errors();
	return last_error == ERR_FILE_EOF;
}

uint8_t FileAccessWindows::get_8() const {
	FAIL_IF_V(!f, 0);
	_switch_to(OPERATION_READ);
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
	if (file.ends_with("/") && file != "/") {
		file = file.left(file.length() - 1);
	}
	struct __stat64 status;
	if (_wstat64(LPCWSTR(file.c_str()), &status) != 0) {
		FAIL_NOW_V(0, "Failed to get modified time for: " + p_file + ".");
	}
	return uint64_t(status.st_mtime64);
}
