#include "drivers/windows/dir_access_windows.h"

#include "platform/winapi/winapi.h"

struct DirAccessWindows::Listing {
	HANDLE h;
	// What `get_next` will return next.
	WIN32_FIND_DATAW fu;
};

static String _get_process_dir() {
	WCHAR path[4096];
	const DWORD length = GetCurrentDirectoryW(4096, path);
	return length < 4096 ? String((const CharType *)path, int(length)).replace("\\", "/") : String("/");
}

static String _make_absolute(const String &p_path) {
	return (p_path.is_rel_path() ? _get_process_dir().plus_file(p_path) : p_path).simplify_path();
}

// By whole names: "/game2" is not inside "/game".
static bool _is_inside(const String &p_path, const String &p_root) { return p_path.plus_file("").begins_with(p_root.plus_file("")); }

DirAccessWindows::DirAccessWindows() { current_dir = _get_process_dir(); }

String DirAccessWindows::_get_dir() const {
	const String root = get_root_path();
	// Until it is first changed, the current directory may lie outside.
	return root.empty() || _is_inside(current_dir, _make_absolute(root)) ? current_dir : _make_absolute(root);
}

String DirAccessWindows::_resolve(const String &p_path) const {
	const String path = to_os_path(p_path).replace("\\", "/");
	if (path.is_rel_path() && !(!get_root_string().empty() && p_path.begins_with(get_root_string()))) {
		return _get_dir().plus_file(path).simplify_path();
	}
	return _make_absolute(path);
}

static DWORD _get_attributes(const String &p_path) { return GetFileAttributesW(LPCWSTR(p_path.c_str())); }

Error DirAccessWindows::list_dir_begin() {
	list_dir_end();
	_cisdir = _cishidden = cislink = false;
	const String pattern = _get_dir().plus_file("*");
	listing = memnew(Listing);
	listing->h = FindFirstFileW(LPCWSTR(pattern.c_str()), &listing->fu);
	if (listing->h == INVALID_HANDLE_VALUE) {
		memdelete(std::exchange(listing, nullptr));
		return ERR_CANT_OPEN;
	}
	return OK;
}

String DirAccessWindows::get_next() {
	if (!listing) {
		return "";
	}
	const DWORD attributes = listing->fu.dwFileAttributes;
	_cisdir = attributes & FILE_ATTRIBUTE_DIRECTORY;
	_cishidden = attributes & FILE_ATTRIBUTE_HIDDEN;
	cislink = attributes & FILE_ATTRIBUTE_REPARSE_POINT;
	const String name = (const CharType *)listing->fu.cFileName;
	if (!FindNextFileW(listing->h, &listing->fu)) {
		list_dir_end();
	}
	return name;
}

void DirAccessWindows::list_dir_end() {
	if (listing) {
		FindClose(listing->h);
		memdelete(std::exchange(listing, nullptr));
	}
}

int DirAccessWindows::get_drive_count() { return __builtin_popcount(GetLogicalDrives()); }

String DirAccessWindows::get_drive(int p_drive) {
	const DWORD drives = GetLogicalDrives();
	for (int letter = 0; letter < 26; ++letter) {
		if (drives >> letter & 1 && p_drive-- == 0) {
			return String::chr('A' + letter) + ":";
		}
	}
	return "";
}

Error DirAccessWindows::change_dir(const String &p_dir) {
	const String dir = _resolve(p_dir);
	const DWORD attributes = _get_attributes(dir);
	const String root = get_root_path();
	if (attributes == INVALID_FILE_ATTRIBUTES || !(attributes & FILE_ATTRIBUTE_DIRECTORY) ||
			(!root.empty() && !_is_inside(dir, _make_absolute(root)))) {
		return ERR_INVALID_PARAMETER;
	}
	current_dir = dir;
	return OK;
}

String DirAccessWindows::get_current_dir() {
	const String root = get_root_path();
	if (root.empty()) {
		return current_dir;
	}
	return get_root_string() + _get_dir().right(_make_absolute(root).plus_file("").length());
}

String DirAccessWindows::get_current_dir_no_drive() {
	const String dir = get_current_dir();
	const int drive_end = get_root_string().empty() ? dir.find(":") : -1;
	return drive_end < 0 ? dir : dir.right(drive_end + 1);
}

Error DirAccessWindows::make_dir(const String &p_dir) {
	// The prefix lifts the limit on the path's length.
	const String path = "\\\\?\\" + _resolve(p_dir).replace("/", "\\");
	if (CreateDirectoryW(LPCWSTR(path.c_str()), nullptr)) {
		return OK;
	}
	const DWORD err = GetLastError();
	return err == ERROR_ALREADY_EXISTS || err == ERROR_ACCESS_DENIED ? ERR_ALREADY_EXISTS : ERR_CANT_CREATE;
}

bool DirAccessWindows::file_exists(const String &p_file) {
	const DWORD attributes = _get_attributes(_resolve(p_file));
	return attributes != INVALID_FILE_ATTRIBUTES && !(attributes & FILE_ATTRIBUTE_DIRECTORY);
}

bool DirAccessWindows::dir_exists(const String &p_dir) {
	const DWORD attributes = _get_attributes(_resolve(p_dir));
	return attributes != INVALID_FILE_ATTRIBUTES && attributes & FILE_ATTRIBUTE_DIRECTORY;
}

uint64_t DirAccessWindows::get_space_left() {
	ULARGE_INTEGER bytes;
	return GetDiskFreeSpaceExW(LPCWSTR(_get_dir().c_str()), &bytes, nullptr, nullptr) ? bytes.QuadPart : 0;
}

Error DirAccessWindows::rename(const String &p_path, const String &p_new_path) {
	const String path = _resolve(p_path);
	const String new_path = _resolve(p_new_path);
	return MoveFileExW(LPCWSTR(path.c_str()), LPCWSTR(new_path.c_str()), MOVEFILE_REPLACE_EXISTING) ? OK : FAILED;
}

Error DirAccessWindows::remove(const String &p_path) {
	const String path = _resolve(p_path);
	const DWORD attributes = _get_attributes(path);
	if (attributes == INVALID_FILE_ATTRIBUTES) {
		return FAILED;
	}
	const LPCWSTR name = LPCWSTR(path.c_str());
	return (attributes & FILE_ATTRIBUTE_DIRECTORY ? RemoveDirectoryW(name) : DeleteFileW(name)) ? OK : FAILED;
}

String DirAccessWindows::get_filesystem_type() const {
	const String dir = _get_dir();
	const String volume = dir.left(dir.find(":") + 1) + "\\";
	WCHAR name[16];
	FAIL_IF_V(!GetVolumeInformationW(LPCWSTR(volume.c_str()), nullptr, 0, nullptr, nullptr, nullptr, name, 16), "");
	return (const CharType *)name;
}
