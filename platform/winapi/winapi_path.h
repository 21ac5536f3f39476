// Between the UTF-16 texts of the Windows calls and the bytes that POSIX has: UTF-8, or whatever a file is named.
#pragma once

#include "platform/winapi/winapi.h"

#include <string>

std::string native_text(LPCWSTR p_text);
std::u16string wide_text(const char *p_bytes);
// Slashes turn forward, and the prefix that Windows wants for long paths goes.
std::string native_path(LPCWSTR p_path);

// Sets the thread's last error from `errno`.
void set_last_error_from_errno();
