/*
 * Converts between the UTF-16 of the Windows calls and the bytes that POSIX calls take, and keeps
 * a last error for each thread. A text that wide_text made comes back from native_text byte for
 * byte, even where the bytes were no valid UTF-8, so a file with such a name can still be reached.
 */
#include "platform/winapi/winapi_path.h"

#include <algorithm>
#include <cerrno>

static thread_local DWORD last_error = ERROR_SUCCESS;

DWORD GetLastError() { return last_error; }

void SetLastError(DWORD dwErrCode) { last_error = dwErrCode; }

// Call it straight after the failed call, before another one can change `errno`.
void set_last_error_from_errno() {
	switch (errno) {
		case ENOENT:
		case ENOTDIR: last_error = ERROR_FILE_NOT_FOUND; break;
		case EACCES:
		case EPERM:
		case EROFS: last_error = ERROR_ACCESS_DENIED; break;
		case EEXIST: last_error = ERROR_ALREADY_EXISTS; break;
		case ENOSPC:
		case EDQUOT: last_error = ERROR_DISK_FULL; break;
		default: last_error = ERROR_GEN_FAILURE; break;
	}
}

// A byte that belongs to no UTF-8 sequence becomes a low surrogate of its own, and turns back into that byte.
static constexpr char16_t STRAY_BYTE = 0xDC00;

std::string native_text(LPCWSTR p_text) {
	const std::u16string_view text = p_text;
	std::string bytes;
	bytes.reserve(text.size());
	for (size_t i = 0; i < text.size(); ++i) {
		uint32_t c = text[i];
		// D83D DE00 gives 0x10000 + 0xF400 + 0x200 = 0x1F600, written as F0 9F 98 80. A high
		// surrogate without its partner falls through to the three-byte case.
		if (c >= 0xD800 && c < 0xDC00 && i + 1 < text.size() && text[i + 1] >= 0xDC00 && text[i + 1] < 0xE000) {
			c = 0x10000 + ((c - 0xD800) << 10) + (text[++i] - 0xDC00);
			bytes += char(0xF0 | c >> 18);
			bytes += char(0x80 | (c >> 12 & 0x3F));
			bytes += char(0x80 | (c >> 6 & 0x3F));
			bytes += char(0x80 | (c & 0x3F));
		} else if (c >= STRAY_BYTE + 0x80 && c <= STRAY_BYTE + 0xFF) {
			bytes += char(c - STRAY_BYTE);
		} else if (c >= 0x800) {
			bytes += char(0xE0 | c >> 12);
			bytes += char(0x80 | (c >> 6 & 0x3F));
			bytes += char(0x80 | (c & 0x3F));
		} else if (c >= 0x80) {
			bytes += char(0xC0 | c >> 6);
			bytes += char(0x80 | (c & 0x3F));
		} else {
			bytes += char(c);
		}
	}
	return bytes;
}

std::string native_path(LPCWSTR p_path) {
	static constexpr std::u16string_view LONG_PATH_PREFIX = u"\\\\?\\";
	const bool has_prefix = std::u16string_view(p_path).starts_with(LONG_PATH_PREFIX);
	std::string path = native_text(has_prefix ? p_path + LONG_PATH_PREFIX.size() : p_path);
	std::replace(path.begin(), path.end(), '\\', '/');
	return path;
}

std::u16string wide_text(const char *p_bytes) {
	std::u16string text;
	for (const uint8_t *byte = reinterpret_cast<const uint8_t *>(p_bytes); *byte;) {
		// Continuation bytes and the leads C0 and C1 get 0. F5 and above get 3 here and are
		// refused below.
		const int length = *byte < 0x80 ? 1 : *byte >= 0xF0 && *byte < 0xF5 ? 4 : *byte >= 0xE0 ? 3 : *byte >= 0xC2 ? 2 : 0;
		uint32_t c = length == 1 ? *byte : *byte & 0xFF >> (length + 1);
		int read = 1;
		// The closing zero is no continuation byte, so a sequence that is cut short stops the loop
		// there.
		while (read < length && (byte[read] & 0xC0) == 0x80) {
			c = c << 6 | (byte[read++] & 0x3F);
		}
		// Overlong forms and surrogates are refused. If ED B2 80 passed as U+DC80, native_text
		// would turn it into the single byte 80.
		const bool is_valid = length > 0 && read == length && *byte < 0xF5 &&
				!(length == 3 && (c < 0x800 || (c >= 0xD800 && c < 0xE000))) && !(length == 4 && (c < 0x10000 || c > 0x10FFFF));
		if (!is_valid) {
			text += char16_t(STRAY_BYTE + *byte++);
			continue;
		}
		byte += length;
		if (c >= 0x10000) {
			text += char16_t(0xD800 + ((c - 0x10000) >> 10));
			text += char16_t(0xDC00 + ((c - 0x10000) & 0x3FF));
		} else {
			text += char16_t(c);
		}
	}
	return text;
}
