/*
 * Answers the Windows calls for files, folders and volumes with POSIX ones. Wide paths pass
 * native_path on their way in, and names pass wide_text on their way out. The Win32 functions
 * leave the error of a failed system call with set_last_error_from_errno, whereas those of the C
 * runtime return errno or -1. A search is a Listing: FindFirstFileW fills it and has FindNextFileW
 * deliver the first match, later calls walk on from there, and FindClose frees it, after which its
 * handle must not be used.
 */
#include "platform/winapi/winapi_path.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstdlib>
#include <dirent.h>
#include <fcntl.h>
#include <linux/magic.h>
#include <strings.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/vfs.h>
#include <unistd.h>
#include <vector>

// Has to get the result straight from the system call, for errno is read here.
static BOOL _succeeded(int p_result) {
	if (p_result == 0) {
		return TRUE;
	}
	set_last_error_from_errno();
	return FALSE;
}

// Returns its length; the size that the buffer would need when it is too small.
static DWORD _copy_path(const char *p_path, LPWSTR r_buffer, DWORD p_size) {
	const std::u16string path = wide_text(p_path);
	// Equal sizes are too small as well, because of the closing zero: for the 5 units of /home a
	// size of 5 returns 6 and leaves the buffer alone, while a size of 6 copies and returns 5. A
	// result below p_size tells the caller that the path was copied.
	if (path.size() >= p_size) {
		return DWORD(path.size() + 1);
	}
	r_buffer[path.copy(r_buffer, path.size())] = 0;
	return DWORD(path.size());
}

static DWORD _get_attributes(int p_dir, const char *p_name) {
	struct stat status;
	if (fstatat(p_dir, p_name, &status, AT_SYMLINK_NOFOLLOW) != 0) {
		set_last_error_from_errno();
		return INVALID_FILE_ATTRIBUTES;
	}
	DWORD attributes = 0;
	if (S_ISLNK(status.st_mode)) {
		attributes = FILE_ATTRIBUTE_REPARSE_POINT;
		// This time the link is followed, so that a link to a folder has both attributes. A link
		// that leads nowhere keeps the reparse point alone and is no error.
		if (fstatat(p_dir, p_name, &status, 0) != 0) {
			return attributes;
		}
	}
	if (S_ISDIR(status.st_mode)) {
		attributes |= FILE_ATTRIBUTE_DIRECTORY;
	}
	// The normal attribute is valid only by itself, so it stands in for an empty set.
	return attributes ? attributes : FILE_ATTRIBUTE_NORMAL;
}

namespace {

struct Listing {
	// Stays open as long as the search does, since FindNextFileW looks the names up relative to
	// it.
	DIR *dir;
	std::vector<std::string> names;
	size_t next = 0;
};

}

HANDLE FindFirstFileW(LPCWSTR lpFileName, WIN32_FIND_DATAW *lpFindFileData) {
	const std::string path = native_path(lpFileName);
	// Without a slash rfind gives npos, which wraps to 0 when 1 is added, and the current
	// directory is searched. For saves/slot*.dat name is 6 and asterisk is 10, which leaves slot
	// as the start and .dat as the end.
	const size_t name = path.rfind('/') + 1, asterisk = path.rfind('*');
	const std::string start = path.substr(name, asterisk - name), end = path.substr(asterisk + 1);
	DIR *dir = opendir(name ? path.substr(0, name).c_str() : ".");
	if (!dir) {
		set_last_error_from_errno();
		return INVALID_HANDLE_VALUE;
	}
	Listing *listing = new Listing{ dir, {} };
	while (const dirent *entry = readdir(dir)) {
		const std::string_view found = entry->d_name;
		// The sizes are compared so that start and end can't share characters: aba must not match
		// ab*ba.
		if (found.size() >= start.size() + end.size() && found.starts_with(start) && found.ends_with(end)) {
			listing->names.emplace_back(found);
		}
	}
	// readdir promises no order. Names that differ only in case are told apart by their bytes, so
	// that the result is the same each time.
	std::sort(listing->names.begin(), listing->names.end(), [](const std::string &p_a, const std::string &p_b) {
		const int order = strcasecmp(p_a.c_str(), p_b.c_str());
		return order ? order < 0 : p_a < p_b;
	});
	if (!FindNextFileW(listing, lpFindFileData)) {
		FindClose(listing);
		return INVALID_HANDLE_VALUE;
	}
	return listing;
}

BOOL FindNextFileW(HANDLE hFindFile, WIN32_FIND_DATAW *lpFindFileData) {
	Listing *listing = static_cast<Listing *>(hFindFile);
	while (listing->next < listing->names.size()) {
		// Counts on before the lookup, so that a vanished name is passed over and not tried again.
		const std::string &name = listing->names[listing->next++];
		const DWORD attributes = _get_attributes(dirfd(listing->dir), name.c_str());
		if (attributes == INVALID_FILE_ATTRIBUTES) {
			// Gone since the listing began.
			continue;
		}
		const bool is_hidden = name[0] == '.' && name != "." && name != "..";
		// The normal attribute has to go as soon as another one joins it.
		lpFindFileData->dwFileAttributes = is_hidden ? (attributes & ~FILE_ATTRIBUTE_NORMAL) | FILE_ATTRIBUTE_HIDDEN : attributes;
		const std::u16string wide_name = wide_text(name.c_str());
		lpFindFileData->cFileName[wide_name.copy(lpFindFileData->cFileName, MAX_PATH - 1)] = 0;
		return TRUE;
	}
	return FALSE;
}

BOOL FindClose(HANDLE hFindFile) {
	Listing *listing = static_cast<Listing *>(hFindFile);
	closedir(listing->dir);
	delete listing;
	return TRUE;
}

DWORD GetFileAttributesW(LPCWSTR lpFileName) { return _get_attributes(AT_FDCWD, native_path(lpFileName).c_str()); }

BOOL CreateDirectoryW(LPCWSTR lpPathName, void *lpSecurityAttributes) { return _succeeded(mkdir(native_path(lpPathName).c_str(), 0777)); }

BOOL RemoveDirectoryW(LPCWSTR lpPathName) {
	const std::string path = native_path(lpPathName);
	// Of a link to a directory only the link goes.
	const DWORD attributes = _get_attributes(AT_FDCWD, path.c_str());
	const bool is_link = attributes != INVALID_FILE_ATTRIBUTES && attributes & FILE_ATTRIBUTE_REPARSE_POINT;
	// rmdir refuses links. When the lookup above failed, rmdir fails in its turn and its error is
	// the one reported.
	return _succeeded(is_link ? unlink(path.c_str()) : rmdir(path.c_str()));
}

BOOL DeleteFileW(LPCWSTR lpFileName) { return _succeeded(unlink(native_path(lpFileName).c_str())); }

BOOL MoveFileExW(LPCWSTR lpExistingFileName, LPCWSTR lpNewFileName, DWORD dwFlags) {
	const std::string from = native_path(lpExistingFileName);
	const std::string to = native_path(lpNewFileName);
	struct stat status;
	// rename would replace an existing file without asking, so the target is looked at first, by
	// lstat, which also finds a link that leads nowhere. A folder is refused even with the flag,
	// and a path that is moved onto itself passes.
	if (lstat(to.c_str(), &status) == 0 && from != to && (S_ISDIR(status.st_mode) || !(dwFlags & MOVEFILE_REPLACE_EXISTING))) {
		SetLastError(S_ISDIR(status.st_mode) ? ERROR_ACCESS_DENIED : ERROR_ALREADY_EXISTS);
		return FALSE;
	}
	return _succeeded(rename(from.c_str(), to.c_str()));
}

BOOL ReplaceFileW(LPCWSTR lpReplacedFileName, LPCWSTR lpReplacementFileName, LPCWSTR lpBackupFileName, DWORD dwReplaceFlags,
		void *lpExclude, void *lpReserved) {
	char replaced[PATH_MAX];
	struct stat status;
	// The file behind a link is the one replaced, so that the link stays a link.
	if (!realpath(native_path(lpReplacedFileName).c_str(), replaced) || stat(replaced, &status) != 0) {
		set_last_error_from_errno();
		return FALSE;
	}
	const std::string replacement = native_path(lpReplacementFileName);
	// The new file takes over the permissions before the rename, so that it doesn't appear under
	// the old name with different ones.
	if (!_succeeded(chmod(replacement.c_str(), status.st_mode & 07777))) {
		return FALSE;
	}
	if (rename(replacement.c_str(), replaced) != 0) {
		// Kept here because the next call may change errno.
		const int error = errno;
		set_last_error_from_errno();
		if (error == EBUSY || error == EXDEV || error == EPERM || error == EACCES) {
			SetLastError(ERROR_NOT_SUPPORTED);
		}
		return FALSE;
	}
	return TRUE;
}

DWORD GetCurrentDirectoryW(DWORD nBufferLength, LPWSTR lpBuffer) {
	char path[PATH_MAX];
	if (!getcwd(path, sizeof(path))) {
		set_last_error_from_errno();
		return 0;
	}
	return _copy_path(path, lpBuffer, nBufferLength);
}

DWORD GetLogicalDrives() { return 0; }

BOOL GetDiskFreeSpaceExW(LPCWSTR lpDirectoryName, ULARGE_INTEGER *lpFreeBytesAvailableToCaller, ULARGE_INTEGER *lpTotalNumberOfBytes,
		ULARGE_INTEGER *lpTotalNumberOfFreeBytes) {
	struct statvfs status;
	if (statvfs(native_path(lpDirectoryName).c_str(), &status) != 0) {
		set_last_error_from_errno();
		return FALSE;
	}
	// The block counts are in units of f_frsize: 1000 blocks of 4096 bytes make 4096000. A null
	// pointer stands for a number that the caller doesn't want.
	const auto set = [&](ULARGE_INTEGER *r_bytes, uint64_t p_blocks) {
		if (r_bytes) {
			r_bytes->QuadPart = p_blocks * status.f_frsize;
		}
	};
	set(lpFreeBytesAvailableToCaller, status.f_bavail);
	set(lpTotalNumberOfBytes, status.f_blocks);
	set(lpTotalNumberOfFreeBytes, status.f_bfree);
	return TRUE;
}

BOOL GetVolumeInformationW(LPCWSTR lpRootPathName, LPWSTR lpVolumeNameBuffer, DWORD nVolumeNameSize, DWORD *lpVolumeSerialNumber,
		DWORD *lpMaximumComponentLength, DWORD *lpFileSystemFlags, LPWSTR lpFileSystemNameBuffer, DWORD nFileSystemNameSize) {
	struct statfs status;
	if (statfs(native_path(lpRootPathName).c_str(), &status) != 0) {
		set_last_error_from_errno();
		return FALSE;
	}
	const char *name = "unknown";
	switch (uint32_t(status.f_type)) {
		case EXT4_SUPER_MAGIC: name = "ext4"; break;
		case BTRFS_SUPER_MAGIC: name = "btrfs"; break;
		case XFS_SUPER_MAGIC: name = "xfs"; break;
		case TMPFS_MAGIC: name = "tmpfs"; break;
		case OVERLAYFS_SUPER_MAGIC: name = "overlay"; break;
		default: break;
	}
	lpFileSystemNameBuffer[wide_text(name).copy(lpFileSystemNameBuffer, nFileSystemNameSize - 1)] = 0;
	return TRUE;
}

int _wstat64(const WCHAR *path, __stat64 *buffer) {
	struct stat status;
	if (stat(native_path(path).c_str(), &status) != 0) {
		return -1;
	}
	buffer->st_mode = S_ISREG(status.st_mode) ? _S_IFREG : S_ISDIR(status.st_mode) ? _S_IFDIR : 0;
	buffer->st_size = status.st_size;
	buffer->st_mtime64 = status.st_mtime;
	return 0;
}

int _waccess(const WCHAR *path, int mode) { return faccessat(AT_FDCWD, native_path(path).c_str(), mode & 2 ? W_OK : F_OK, AT_EACCESS); }

errno_t _wfopen_s(FILE **pFile, const WCHAR *filename, const WCHAR *mode) {
	std::string native_mode;
	// Modes are plain ASCII, so narrowing loses nothing: rb reaches fopen as rbe.
	for (; *mode; ++mode) {
		native_mode += char(*mode);
	}
	// Child processes have no business with our files.
	*pFile = fopen(native_path(filename).c_str(), (native_mode + 'e').c_str());
	return *pFile ? 0 : errno;
}

errno_t _wsopen_s(int *pfh, const WCHAR *filename, int oflag, int shflag, int pmode) {
	const int flags = (oflag & _O_WRONLY ? O_WRONLY : O_RDONLY) | (oflag & _O_CREAT ? O_CREAT : 0) | (oflag & _O_EXCL ? O_EXCL : 0);
	*pfh = open(native_path(filename).c_str(), flags | O_CLOEXEC, pmode & (_S_IREAD | _S_IWRITE));
	return *pfh < 0 ? errno : 0;
}

int _fseeki64(FILE *stream, int64_t offset, int origin) { return fseeko(stream, offset, origin); }

int64_t _ftelli64(FILE *stream) { return ftello(stream); }

int64_t _filelengthi64(int fd) {
	struct stat status;
	return fstat(fd, &status) == 0 ? int64_t(status.st_size) : -1;
}

int _fileno(FILE *stream) { return fileno(stream); }

DWORD GetFinalPathNameByHandleW(HANDLE hFile, LPWSTR lpszFilePath, DWORD cchFilePath, DWORD dwFlags) {
	const std::string path = "/proc/self/fd/" + std::to_string(intptr_t(hFile));
	if (access(path.c_str(), R_OK) != 0) {
		set_last_error_from_errno();
		return 0;
	}
	return _copy_path(path.c_str(), lpszFilePath, cchFilePath);
}

int _commit(int fd) { return fsync(fd); }

errno_t _chsize_s(int fd, int64_t size) {
	const int64_t old_size = _filelengthi64(fd);
	// Growing reserves the space, so that a full disk shows here and not at a later write. From
	// 100 to 150 bytes it reserves 50 from offset 100. posix_fallocate returns its error number
	// itself and doesn't set errno.
	if (size > old_size) {
		return posix_fallocate(fd, old_size, size - old_size);
	}
	return ftruncate(fd, size) == 0 ? 0 : errno;
}
