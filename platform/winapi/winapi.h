// The Windows types, constants and calls that the engine makes, under their real names, on POSIX. Where the system is Windows its
// own headers take this one's place.
//
// Only what is used is here, and only the flags that are used are obeyed. Texts are UTF-16. Paths may use either slash; names
// that are no valid UTF-8 on disk survive the way through these calls.
#pragma once

#include <cstdint>
#include <cstdio>

using BOOL = int;
using BYTE = uint8_t;
using DWORD = uint32_t;
using WCHAR = char16_t;
using LPCWSTR = const WCHAR *;
using LPWSTR = WCHAR *;
using HANDLE = void *;
using errno_t = int;

union ULARGE_INTEGER {
	uint64_t QuadPart;
};

constexpr BOOL FALSE = 0;
constexpr BOOL TRUE = 1;
constexpr int MAX_PATH = 260;
inline const HANDLE INVALID_HANDLE_VALUE = HANDLE(intptr_t(-1));

// Errors, by thread.
constexpr DWORD ERROR_SUCCESS = 0;
constexpr DWORD ERROR_FILE_NOT_FOUND = 2;
constexpr DWORD ERROR_ACCESS_DENIED = 5;
constexpr DWORD ERROR_GEN_FAILURE = 31;
constexpr DWORD ERROR_DISK_FULL = 112;
constexpr DWORD ERROR_ALREADY_EXISTS = 183;
DWORD GetLastError();
void SetLastError(DWORD dwErrCode);

// Files and directories.
constexpr DWORD FILE_ATTRIBUTE_HIDDEN = 0x2;
constexpr DWORD FILE_ATTRIBUTE_DIRECTORY = 0x10;
constexpr DWORD FILE_ATTRIBUTE_NORMAL = 0x80;
constexpr DWORD FILE_ATTRIBUTE_REPARSE_POINT = 0x400;
constexpr DWORD INVALID_FILE_ATTRIBUTES = DWORD(-1);
constexpr DWORD MOVEFILE_REPLACE_EXISTING = 1;
constexpr DWORD REPLACEFILE_IGNORE_MERGE_ERRORS = 2;
constexpr DWORD REPLACEFILE_IGNORE_ACL_ERRORS = 4;

struct WIN32_FIND_DATAW {
	DWORD dwFileAttributes;
	WCHAR cFileName[MAX_PATH];
};

// Lists the directory of a path that ends in "\*", sorted by name.
HANDLE FindFirstFileW(LPCWSTR lpFileName, WIN32_FIND_DATAW *lpFindFileData);
BOOL FindNextFileW(HANDLE hFindFile, WIN32_FIND_DATAW *lpFindFileData);
BOOL FindClose(HANDLE hFindFile);
// A symbolic link to a directory is a directory and a reparse point.
DWORD GetFileAttributesW(LPCWSTR lpFileName);
BOOL CreateDirectoryW(LPCWSTR lpPathName, void *lpSecurityAttributes);
BOOL RemoveDirectoryW(LPCWSTR lpPathName);
BOOL DeleteFileW(LPCWSTR lpFileName);
BOOL MoveFileExW(LPCWSTR lpExistingFileName, LPCWSTR lpNewFileName, DWORD dwFlags);
// The new file takes over the permissions of the old one, and its place at the end of a symbolic link.
BOOL ReplaceFileW(LPCWSTR lpReplacedFileName, LPCWSTR lpReplacementFileName, LPCWSTR lpBackupFileName, DWORD dwReplaceFlags,
		void *lpExclude, void *lpReserved);
DWORD GetCurrentDirectoryW(DWORD nBufferLength, LPWSTR lpBuffer);
// There are no drives: 0.
DWORD GetLogicalDrives();
BOOL GetDiskFreeSpaceExW(LPCWSTR lpDirectoryName, ULARGE_INTEGER *lpFreeBytesAvailableToCaller, ULARGE_INTEGER *lpTotalNumberOfBytes,
		ULARGE_INTEGER *lpTotalNumberOfFreeBytes);
// Only the file system's name; the others may be null.
BOOL GetVolumeInformationW(LPCWSTR lpRootPathName, LPWSTR lpVolumeNameBuffer, DWORD nVolumeNameSize, DWORD *lpVolumeSerialNumber,
		DWORD *lpMaximumComponentLength, DWORD *lpFileSystemFlags, LPWSTR lpFileSystemNameBuffer, DWORD nFileSystemNameSize);

// The C runtime's streams.
struct __stat64 {
	unsigned short st_mode;
	int64_t st_size;
	int64_t st_mtime64;
};
constexpr unsigned short _S_IFREG = 0x8000;
constexpr unsigned short _S_IFDIR = 0x4000;
int _wstat64(const WCHAR *path, __stat64 *buffer);
errno_t _wfopen_s(FILE **pFile, const WCHAR *filename, const WCHAR *mode);
int _fseeki64(FILE *stream, int64_t offset, int origin);
int64_t _ftelli64(FILE *stream);
int64_t _filelengthi64(int fd);
int _fileno(FILE *stream);
// Brings what was written to the disk.
int _commit(int fd);
inline int _fgetc_nolock(FILE *stream) { return getc_unlocked(stream); }
inline size_t _fread_nolock(void *buffer, size_t size, size_t count, FILE *stream) { return fread_unlocked(buffer, size, count, stream); }
inline int _fputc_nolock(int c, FILE *stream) { return putc_unlocked(c, stream); }
