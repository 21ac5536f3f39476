// Between the UTF-16 paths of the Windows calls and the bytes that POSIX names files with.
#pragma once

#include "platform/winapi/winapi.h"

#include <string>

// Slashes turn forward, and the prefix that Windows wants for long paths goes.
std::string native_path(LPCWSTR p_path);
std::u16string wide_text(const char *p_bytes);

// Sets the thread's last error from `errno`.
void set_last_error_from_errno();
